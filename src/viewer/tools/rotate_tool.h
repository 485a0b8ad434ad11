// Turns the picture with the mouse or the arrow keys. Every turn starts from the picture, and the layers upon
// it, as they were before the first, so that many of them cost no more quality than one.
#pragma once

#include <memory>
#include <optional>

#include "platform/controls/timer.h"
#include "viewer/layers/fax.h"
#include "viewer/pxxUserInteractions.h"
#include "viewer/tools/tool_support.h"

namespace pixolan {

struct TPXTurn;

class TPXRotateToolInteraction : public TPXUserInteraction {
public:
    explicit TPXRotateToolInteraction(TPixolanView& parent);
    ~TPXRotateToolInteraction() override;

    // Degrees. A step below 1 switches its way of turning off.
    int KeyboardRotateStep = 90;
    int MouseRotateStep = 1;
    int MouseRotateShiftStep = 15;
    double MouseSensitivity = 1; // for a pixel of the mouse
    bool AutoCrop = false;       // the empty corners are cut away
    TPXCropAlgorithm CropAlgorithm = pxcaAngledPhoto;
    TPXAntialiasMode AntialiasMode = pxrNone;
    TColor BackgroundColor = TColor(-1); // of the corners; -1: the view's
    // During a drag: whether a picture that is shown small is turned small, and whether it is smoothed. The
    // view holds that draft until the mouse button goes up. A program that changes another layer ends the
    // drag. What a handler of the turn changes there goes with the next one, whose handlers may do it again.
    bool FastPreview = false;
    bool UseAntialiasOnPreview = false;

    bool Active() const { return fActive; }           // the mouse is turning it
    int Rotation() const { return fCurrentRotation; } // -180 to 180
    void SetRotation(int angle);
    bool Flipped() const { return fFlipped; } // upside down, before it is turned
    void SetFlipped(bool flipped);

    void SetEnabled(bool enabled) override;
    bool MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    bool MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) override;
    bool MouseUpExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    void VirtualKey(uint32_t key, uint32_t keyData, bool keyDown, bool& handled) override;
    void ImageChanged(int changeSource) override;
    void Cancel() override; // back to the picture before the first turn
    // As if the mouse button went up. A program that changes the pixels itself should call it first.
    void MakeWay() override;
    void Reset() override; // the picture as it is now becomes that one
    TPXInteractionState InteractionState() const override { return fActive ? pxisRotatingImage : pxisNone; }

private:
    enum class TQuality : uint8_t { Preview, Full };

    void Drag(TShiftState shift, TPoint point);
    bool MustWait() const;
    void UpdateImage(TQuality quality);
    void TurnImage(TQuality quality);
    void Turn(TPXBitmap& picture, const TPXTurn& turn, TPXAntialiasMode smoothing);
    void KeepOriginal();
    void PutSourceIntoView(TQuality quality);
    void RestoreZoom();
    bool HasDraft() const { return fIsDraft || fShownRotation != fCurrentRotation; }
    void FinishDraft();
    void PutOriginalBack();
    void LeaveLayer();
    void TakeBack();
    void TakeBackAndTell();
    void Forget();

    bool fActive = false;
    bool fHaveRotated = false; // during this drag
    TPoint fMouseDownPos;      // of the last move
    double fCurrentRotationRaw = 0;
    int fCurrentRotation = 0;
    bool fFlipped = false;
    TTimer fUpdateTimer;

    TLayerRef fLayer;
    std::unique_ptr<TPXBitmap> fOriginalBitmap;
    TFax fFax;                                 // below it
    std::optional<TPXOperation> fUndoStep;     // that was saved with it
    QByteArray fLayers;                        // all of them: the others go with a background
    QByteArray fSelected;                      // layers, and the part of the picture
    std::unique_ptr<TPXBitmap> fPreviewBitmap; // the same at the size at which it was shown
    int fShownRotation = 0;                    // what the view holds, while the mouse goes on
    bool fIsDraft = false;                     // and how
    std::optional<double> fActualZoom;         // while the view shows the small one
};

}
