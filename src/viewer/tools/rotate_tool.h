// Turns the picture with the mouse or the arrow keys. Every turn starts from the picture and its layers as
// they were before the first turn, so that many turns cost no more quality than one.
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

    // Degrees. A step below 1 disables turning by the keyboard or by the mouse.
    int KeyboardRotateStep = 90;
    int MouseRotateStep = 1;
    int MouseRotateShiftStep = 15;
    double MouseSensitivity = 1; // degrees for each pixel that the mouse moves
    bool AutoCrop = false;       // cuts the empty corners away
    TPXCropAlgorithm CropAlgorithm = pxcaAngledPhoto;
    TPXAntialiasMode AntialiasMode = pxrNone;
    TColor BackgroundColor = TColor(-1); // of the corners; -1: the view's background
    // During a drag the view holds a draft. With `FastPreview` a picture that is shown small is also turned
    // small, and `UseAntialiasOnPreview` smooths the draft. A program that changes another layer ends the
    // drag. If a handler of the turn changes other layers, the next turn discards these changes, and its
    // handlers may make them again.
    bool FastPreview = false;
    bool UseAntialiasOnPreview = false;

    bool Active() const { return fActive; }           // the mouse is turning the picture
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
    void Cancel() override; // restores the picture from before the first turn
    // Ends a drag as if the mouse button was released. A program should call this before it changes the
    // pixels.
    void MakeWay() override;
    void Reset() override; // makes later turns start from the current picture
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
    TPoint fMouseDownPos;      // of the mouse at its last move
    double fCurrentRotationRaw = 0;
    int fCurrentRotation = 0;
    bool fFlipped = false;
    TTimer fUpdateTimer;

    TLayerRef fLayer;
    std::unique_ptr<TPXBitmap> fOriginalBitmap;
    TFax fFax;                                 // a fax below the layer
    std::optional<TPXOperation> fUndoStep;     // the undo step from before the first turn
    QByteArray fLayers;                        // all layers, as the others turn with a background
    QByteArray fSelected;                      // the selected layers and part of the picture
    std::unique_ptr<TPXBitmap> fPreviewBitmap; // the original at the size at which it was shown
    int fShownRotation = 0;                    // of the picture in the view; the mouse may be further
    bool fIsDraft = false;                     // the view holds a draft
    std::optional<double> fActualZoom;         // the zoom to return to from the small picture
};

}
