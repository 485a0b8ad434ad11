// The component through which every operation on images runs, with its undo and redo.
//
// The operations by subject, with their files in component/:
//   what it works on                 proc_attachment.cpp
//   attaching a view                 viewer/services/proc_attachment.cpp
//   start and end of operations      proc_protocol.cpp
//   undo and redo                    proc_undo.cpp
//   what undo steps keep             proc_snapshots.cpp
//   size                             proc_size.cpp
//   rotation, cropping               proc_geometry.cpp
//   perspective, tiles, joins        proc_projection.cpp
//   pixel formats, black and white   proc_convert.cpp
//   transparency                     proc_transparency.cpp
//   tone                             proc_tone.cpp
//   levels, white balance, enhancing proc_levels.cpp
//   channels, colour ranges, cubes   proc_channels.cpp
//   hue and saturation               proc_hue_saturation.cpp
//   filters, noise, edges            proc_filters.cpp
//   Fourier transform                proc_fourier.cpp
//   painting                         proc_painting.cpp
//   text                             proc_text.cpp
//   clipboard                        viewer/services/proc_clipboard.cpp
//   layers on the clipboard          viewer/services/layer_clipboard.cpp
//   measuring and comparing          proc_analysis.cpp
//   distortion and other effects     proc_effects.cpp
//   hidden data, scrambling          proc_hidden_data.cpp
//   transitions                      processing/transitions/proc_transitions.cpp
//   effects by their record          effects/proc_effects.cpp
//   the effect editor                dialogs/effects/proc_previews.cpp
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include <QByteArray>
#include <QObject>
#include <QString>
#include <QStringList>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/tasks.h"
#include "foundation/pxxDefs.h"
#include "foundation/tasks/occupancy.h"
#include "platform/events.h"
#include "platform/graphics/graphics.h"
#include "processing/analysis/comparison.h"
#include "processing/analysis/statistics.h"
#include "processing/component/operation_codes.h"
#include "processing/component/undo.h"
#include "processing/convert/bilevel.h"
#include "processing/convert/color_reduction.h"
#include "processing/effects/scrambling.h"
#include "processing/filters/local_filters.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TImage;
class TImagePatch;
class TPX3DLutArray;
class TPXFtImage;
class TPXImageEffect;
class TPXProcessedView;
struct TPXTurn;
class TPXTransitionEffects;
class TPXTransitionParams;
class TPXView;
enum TPXTransitionTiming : uint8_t;
enum TPXTransitionType : uint8_t;

enum TPXCopyPasteType : uint8_t { pxcpAuto, pxcpFullImage, pxcpSelection, pxcpLayer };
enum TPXDeinterlaceMode : uint8_t { pxdDiscard, pxdIntelliMerge };
enum TPXFtImageType : uint8_t { pxitUnknown, pxitRGB, pxitGrayscale };

enum TPRPreviewsParam : uint8_t { prppShowResetButton, prppHardReset };
using TPRPreviewsParams = TSet<TPRPreviewsParam, uint8_t>;

// As a colour argument, -1 stands for the component's background, and clNone for transparency.
constexpr TColor pxBackgroundColor = TColor(-1);

// Works on one bitmap at a time: that of an attached view's current layer, one that the caller gives, or its
// own. All methods run on the GUI thread, unless the component works on a bitmap that no view shows. An
// operation does nothing, and stores no undo entry, if it neither takes the bitmap's pixel format nor can
// convert it. Without a bitmap, operations raise EPXException. Regions and points are in image coordinates.
class TPixolanProc : public QObject, public TEventSource {
public:
    // With an owner, all operations can be undone.
    explicit TPixolanProc(QObject* owner = nullptr);
    // Works on the caller's bitmap, without undo.
    explicit TPixolanProc(TPXBitmap& bitmap);
    explicit TPixolanProc(TBitmap& bitmap);
    ~TPixolanProc() override;

    // ---- What it works on ---------------------------------------------------------------------------------

    // Attaching one of these four objects detaches the others. The component doesn't take ownership. Only a
    // TBitmap stays attached when a view is attached, and then receives copies of the view's picture. nullptr
    // for a view gives the component an empty bitmap of its own; for the others it does nothing while another
    // object is attached.
    TPXView* AttachedPixolan() const;
    // Defined in the viewer. Raises EPXException for a grid, which has a component of its own.
    void SetAttachedPixolan(TPXView* view);
    void AttachView(std::unique_ptr<TPXProcessedView> view);
    TPXBitmap* AttachedPXBitmap() const { return fPXBitmap; }
    void SetAttachedPXBitmap(TPXBitmap* bitmap);
    TBitmap* AttachedBitmap() const { return fBitmap; }
    void SetAttachedBitmap(TBitmap* bitmap);
    TImage* AttachedTImage() const { return fImageControl; }
    void SetAttachedTImage(TImage* image);

    // Notifies everything that shows the bitmap of a change.
    void Update();

    TColor Background() const;
    void SetBackground(TColor color);
    // The view's selection. Without a view, it is a rectangle that the component keeps, which blurring,
    // gamma, white balance, flood fills, most distortions and some other operations ignore. Right and bottom
    // are excluded.
    bool Selected() const;
    void SetSelected(bool value) { fSelected = value; }
    TRect SelectedRect();
    void SetSelectedRect(const TRect& rect) { fSelectedRect = rect; }

    struct TSelection {
        bool Active = false;
        TRect Rect;                    // excludes right and bottom; the whole image if nothing is selected
        std::shared_ptr<TPXMask> Mask; // a copy, as handlers may deselect; nullptr if nothing is masked
    };
    virtual TSelection GetReSel();
    virtual TSelection GetReSel(std::vector<TPoint>& polygon);

    QString PixolanVersion() const;

    // ---- Start and end of operations ----------------------------------------------------------------------

    // The caption of an undo entry: a word of the library's texts, or any text.
    struct TCaption {
        TCaption() = default;
        TCaption(TMsgLanguageWords word);
        TCaption(QString text) : Text(std::move(text)) {}
        QString Text;
    };

    // A change that may still fail: a handler raises an exception, memory runs out, or something is refused.
    // Without `Commit`, the former state is restored and the undo step removed, even if undo is switched off.
    // If there was no room to keep the former state, the view is at least notified of a change.
    class TUnfinished {
    public:
        TUnfinished() = default;
        TUnfinished(TUnfinished&&) = default;
        TUnfinished& operator=(TUnfinished&&) = default;
        ~TUnfinished() { CallOff(); }

        void Commit();           // raises if the view has no room for the changed image
        void CallOff() noexcept; // restores the former state before the scope ends

    private:
        friend class TPixolanProc;
        struct TBefore {
            TPixolanProc& Proc;
            std::weak_ptr<const void> ProcLife;
            bool MayBeTorn;
            bool WasModified;
            TPXUndoStep Step; // in the undo list, or kept outside it
        };
        std::unique_ptr<TBefore> fBefore;
    };
    // AtOnce: everything is prepared, then `Commit` is called, and only then does anything change. InSteps:
    // the change is made bit by bit, so a failure may leave it half done.
    enum class TChanging : uint8_t { AtOnce, InSteps };
    // Raises EPXException while another operation works on a picture that the undo step would keep.
    TUnfinished BeginChange(const TCaption& caption, TPXUndoSource source, int operation, bool savesUndo,
                            TChanging changing);

    // An operation with the bitmap that it works on: the image itself, or a copy of the selection's box.
    // Without `Commit`, the end of the scope restores the image and ends the task.
    //
    // Until then the operation has exclusive use of the image and the component. Its handlers can't load,
    // undo or start another operation there (EPXException). A change of the current layer takes effect
    // afterwards. If the image or its view is removed, the operation fails.
    class TOperation {
    public:
        TOperation() = default;
        TOperation(TOperation&& other) noexcept;
        TOperation& operator=(TOperation&&) = delete;
        ~TOperation();

        explicit operator bool() const { return fBitmap != nullptr; }
        TPXBitmap& Bitmap() const { return *fBitmap; }
        const TRect& Region() const { return fRegion; } // in Bitmap; excludes right and bottom
        // The selection in the image when the operation began; nullptr if nothing was selected.
        TPXMask* Mask() const { return fMask.get(); }

        // Copies a selection's box back into the image, updates the view and reports the end.
        void Commit();

    private:
        friend class TPixolanProc;
        void WorkOn(std::unique_ptr<TPXBitmap> copy);

        TPixolanProc* fProc = nullptr;
        std::weak_ptr<const void> fProcLife;
        TPXUse fKeptProc; // keeps the component alive if its view is destroyed
        TPXUse fProcUse;
        TPXUse fImageUse;
        TPXBitmap* fBitmap = nullptr;
        std::unique_ptr<TPXBitmap> fCopy;
        TRect fRegion;
        std::shared_ptr<TPXMask> fMask; // the selection when the operation began
        TUnfinished fChange;
        bool fAnalysis = false;
    };

    // An operation that only measures. If the pixel format isn't allowed, a converted copy is measured.
    // Commit only reports the end. In a handler of another operation, measuring is allowed and reports
    // nothing.
    class TAnalysis : private TOperation {
    public:
        using TOperation::Commit, TOperation::Mask, TOperation::Region, TOperation::operator bool;
        const TPXBitmap& Bitmap() const { return TOperation::Bitmap(); }

    private:
        friend class TPixolanProc;
        TAnalysis() = default;
    };

    enum class TExtract : uint8_t { WholeImage, SelectionBox };

    // Runs a whole operation: `work` changes the bitmap within the region. Returns false, and does nothing,
    // if the pixel format is refused. An empty `allowed` accepts every format.
    bool Process(TPXPixelFormats allowed, const TCaption& caption, int operation,
                 const std::function<void(TPXBitmap&, const TRect& region)>& work,
                 TExtract extract = TExtract::SelectionBox);
    // Does the same for operations that spread the levels. `work` gets pictures with 16 bits per channel as
    // px48RGB, even if that isn't allowed; they are converted to an allowed format afterwards.
    bool ProcessLevels(TPXPixelFormats allowed, const TCaption& caption, int operation,
                       const std::function<void(TPXBitmap&, const TRect& region)>& work);
    // Does the same for operations on the whole image, whatever is selected.
    bool ProcessWholeImage(TPXPixelFormats allowed, const TCaption& caption, int operation,
                           const std::function<void(TPXBitmap&)>& work, TPXTask task = pxtProcessing,
                           TPXUndoSource source = pxuImage);

    // ProcessAmongLayers does the same for operations that change the size of the image. `place` lets the
    // view move and resize the layers, which the undo step then holds, too.
    using TPlacing = std::function<void(TPXProcessedView& view, const std::function<void()>& change)>;
    // `corner` is the pixel that becomes the first one, before the frame is turned about its centre.
    static TPlacing FramedAt(TDPoint corner, double rotation = 0);
    static TPlacing TurnedBy(const TPXTurn& turn);
    static TPlacing Resized();
    bool ProcessAmongLayers(const TCaption& caption, int operation,
                            const std::function<void(TPXBitmap&)>& work, const TPlacing& place,
                            TPXTask task = pxtProcessing);

    // For operations that have more to do between their start and their end. The result is false if the pixel
    // format is refused.
    TOperation BeginImageProcessing(TPXPixelFormats allowed, const TCaption& caption, int operation,
                                    TExtract extract = TExtract::SelectionBox);
    // With pxuFullLayer, the undo step also keeps the places of all layers.
    TOperation BeginWholeImageProcessing(TPXPixelFormats allowed, const TCaption& caption, int operation,
                                         TPXTask task = pxtProcessing, TPXUndoSource source = pxuImage);
    TAnalysis BeginImageAnalysis(TPXPixelFormats allowed);
    TAnalysis BeginWholeImageAnalysis(TPXPixelFormats allowed, TPXTask task = pxtAnalysis);
    // Returns the size of the bitmap that an operation on the selection's box would get, so that arguments
    // can be refused before an undo entry is stored. Raises EPXException if there is no bitmap.
    TSize WorkingSize();
    // Returns the mask of the view itself; nullptr if nothing is masked.
    const TPXMask* ViewMask() const;

    // Waits for the view, and checks the pixel format or converts it to an allowed one.
    bool PrepareProcBitmap(TPXPixelFormats allowed, bool checkLayer = true);
    // Raises EPXException if there is no bitmap.
    void CheckActiveLayerBitmap();
    void CheckLegacyBitmap(TPXPixelFormat newFormat);
    virtual void DoFinishWork();
    TPXTask ProgressTask() const { return fProgressTask; }
    void SetProgressTask(TPXTask task);
    // Returns a callback that passes percentages on to OnProgress.
    TPercentEvent OnPercent();

    bool AutoConvertFormat() const { return fAutoConvertFormat; }
    void SetAutoConvertFormat(bool value) { fAutoConvertFormat = value; }

    // A handler can cancel the operation by raising an exception, which reaches the operation's caller.
    TPXProgressEvent OnProgress;
    std::function<void(TPixolanProc&)> OnFinishWork;
    std::function<void(TPixolanProc&, TPXUndoSource)> OnSaveUndo;
    // The handler sets `handled` if it has restored the snapshot itself.
    std::function<void(TPixolanProc&, bool isUndo, TPXUndoEntry& entry, bool& handled)> OnUndoRedo;

    // ---- Undo and redo ------------------------------------------------------------------------------------
    //
    // Position 0 is the newest entry; positions outside the list are ignored. Before a snapshot is taken, the
    // oldest ones are dropped until all of them take no more than `UndoRoom`, and leave at least as much of
    // the disk or the memory free as they take. If there is nothing to keep, no snapshot is taken, and the
    // redo list isn't cleared.

    bool AutoUndo() const { return fAutoUndo; }
    void SetAutoUndo(bool value) { fAutoUndo = value; }
    int UndoLimit() const { return fUndoLimit; }
    void SetUndoLimit(int value) { fUndoLimit = value > 0 ? value : 0; } // 0: no undo
    int64_t UndoRoom() const { return fUndoRoom; }                       // bytes
    void SetUndoRoom(int64_t value) { fUndoRoom = value; }
    TPXLocation UndoLocation() const { return fUndoLocation; }
    void SetUndoLocation(TPXLocation value); // drops the newest entry
    int MViewIndex() const { return fMViewIndex; }
    void SetMViewIndex(int value) { fMViewIndex = value; }

    virtual bool CanUndo() const { return UndoCount() > 0; }
    virtual bool CanRedo() const { return RedoCount() > 0; }
    virtual int UndoCount() const { return fUndoList.Count(); }
    virtual int RedoCount() const { return fRedoList.Count(); }
    virtual QString UndoCaptions(int position) const;
    void SetUndoCaptions(int position, const QString& caption);
    virtual QString RedoCaptions(int position) const;
    virtual TPXUndoInfo GetUndoInfo(int position) const;
    virtual TPXUndoInfo GetRedoInfo(int position) const;

    // `undoBitmap` is the image before the change, if the present one has changed already. Returns nullptr if
    // no step was stored.
    virtual TPXUndoStep SaveUndo(const QString& caption, TPXUndoSource source, bool clearRedo = true,
                                 int operation = 0, const TPXBitmap* undoBitmap = nullptr);
    // Keeps only the image by default; pxuObjectsAndLayers keeps all layers.
    virtual void SaveUndo(TPXUndoSource source = pxuImage, bool clearRedo = true);
    void SaveUndoCaptioned(const QString& caption, TPXUndoSource source = pxuImage);
    // Saves a step for a stroke, which changes little of a large image. `before` is still empty. The caller
    // adds each part to it before changing that part for the first time.
    void SaveUndoOfStroke(const QString& caption, int operation, std::shared_ptr<TImagePatch> before);
    // Call this before changing the image without an undo step. The steps of strokes hold only changed parts
    // and need the present image for the rest, so the last one gets a copy of the whole image.
    void PrepareChangeWithoutUndo();
    virtual void SaveRedo(const QString& caption, TPXUndoSource source);
    virtual void SaveRedo(TPXUndoSource source = pxuImage);
    void SaveRedoCaptioned(const QString& caption, TPXUndoSource source = pxuImage);

    // With `autoUndoRedo`, the entries move to the other list. Otherwise both lists stay unchanged.
    virtual void Undo(bool autoUndoRedo = true) { UndoAt(0, autoUndoRedo); }
    virtual void UndoAt(int position, bool autoUndoRedo = true);
    virtual void Redo(bool autoUndoRedo = true) { RedoAt(0, autoUndoRedo); }
    virtual void RedoAt(int position, bool autoUndoRedo = true);
    // Restores a rectangle, including its right and bottom, from the newest step.
    void UndoRect(int x1, int y1, int x2, int y2);

    virtual void ClearUndo() { ClearUndoAt(0); }
    void ClearUndoAt(int position);
    virtual void ClearAllUndo() {
        fUndoList.ClearAll();
        fListsBefore = {};
    }
    virtual void ClearRedo() { ClearRedoAt(0); }
    virtual void ClearRedoAt(int position);
    virtual void ClearAllRedo() { fRedoList.ClearAll(); }
    // Call this when another picture is loaded. It drops all steps, even one that is in use, so that none
    // leads back to the former picture.
    void ForgetSteps();
    void ClearUndoOfLayer(int layerIndex); // drops the steps that hold only its image
    // Removes the step of a cancelled change, and brings back the steps that saving it pushed out of both
    // lists.
    void TakeBack(TPXUndoStep step);
    void TakeBackUndo(); // does this with the newest step
    // Restores the state before the newest step and removes the step, as if it had never been saved. Returns
    // false if `undoStep` is no longer the newest one.
    bool CallOff(int undoStep);

    // ---- Clipboard ----------------------------------------------------------------------------------------

    bool CanCopyToClipboard(TPXCopyPasteType source = pxcpAuto);
    bool CopyToClipboard(TPXCopyPasteType source = pxcpAuto);
    bool CanCutToClipboard(TPXCopyPasteType source = pxcpAuto);
    bool CutToClipboard(TPXCopyPasteType source = pxcpAuto, bool cutAlpha = false, bool deleteOnly = false);
    bool CanPasteFromClipboard(TPXCopyPasteType target = pxcpAuto, bool includeImagesAsLayers = true);
    bool PasteFromClipboard(TPXCopyPasteType target = pxcpAuto, bool mergeAlpha = true,
                            bool maintainAspectRatio = true, bool canStretch = false);
    bool PointPasteFromClip(int x, int y, bool mergeAlpha = true);
    bool SelCopyToClip();
    bool SelCutToClip(bool cutAlpha = false);
    bool SelPasteFromClip(bool mergeAlpha = true, bool maintainAspectRatio = true, bool canStretch = false);
    bool SelPasteFromClipStretch(bool mergeAlpha = true) { return SelPasteFromClip(mergeAlpha, false, true); }
    bool IsClipboardAvailable() { return CanPasteFromClipboard(pxcpAuto, true); }
    bool DoPasteFromClipboard();
    int PasteLayersFromClipboard(); // the new current layer, -1 for none
    // The resolution of copies on the clipboard: that of the view's picture, or the default one.
    int GetClipboardDpiX();
    int GetClipboardDpiY();

    // ---- Size ---------------------------------------------------------------------------------------------

    // A side of -1 is calculated from the other one, and 0 keeps the present length.
    void Resample(int newWidth, int newHeight, TResampleFilter filter, bool maintainAspectRatio = false);
    void Resample(double scaleBy, TResampleFilter filter);
    void ResampleTo(TPXBitmap& target, int targetWidth, int targetHeight, TResampleFilter filter,
                    bool maintainAspectRatio = false);
    // Changes the size of the canvas without scaling the image.
    void ImageResize(int newWidth, int newHeight, TPXHAlign horizAlign, TPXVAlign vertAlign,
                     int fillAlpha = 255, TColor background = pxBackgroundColor);
    void ImageResizeBorders(int addLeft, int addTop, int addRight, int addBottom, int fillAlpha = 255,
                            TColor background = pxBackgroundColor);

    // ---- Rotation and cropping ----------------------------------------------------------------------------

    // Angles are in degrees counter-clockwise. Without a mode, that of the settings applies.
    void Rotate(double angle);
    void Rotate(double angle, TPXAntialiasMode mode, TColor background = pxBackgroundColor);
    void RotateAndCrop(double angle, TPXAntialiasMode mode = pxrFast, double rate = -1,
                       TPXCropAlgorithm algorithm = pxcaSkewedDocument);
    void Flip(TFlipDir direction);

    // Rectangles include their right and bottom, in arguments and in results.
    void Crop(int x1, int y1, int x2, int y2, TColor fillColor = pxBackgroundColor);
    void Crop(const TRect& rect, TColor fillColor = pxBackgroundColor);
    void Crop(const TRect& rect, double rotation, TPXAntialiasMode mode);
    void Crop(std::span<const TDPoint> quadrilateral); // straightened to a rectangle
    // Here, right and bottom are excluded.
    void CropShape(const TRect& rect, TPXShape shape, TColor fillColor = clNone,
                   bool adjustAspectRatio = true, int angle = 0, int shapeModifier = 0,
                   bool antiAlias = true);
    // With clNone, the unselected parts become transparent if the picture has an alpha channel, which a call
    // of `AlphaChannel` adds. Otherwise they get the background colour.
    void CropSel(bool transparencyOnly = false, TColor fillColor = pxBackgroundColor);
    // Cuts off a border whose colour differs from `background` by up to `tolerance` levels. With clNone, cuts
    // off a transparent border, or one of whatever colour the border has.
    TRect AutoCrop(int tolerance, TRGB background, bool doCrop = true, bool innerCrop = false,
                   double threshold = 0);
    TRect AutoCrop(int tolerance, TColor background, bool doCrop = true, bool innerCrop = false,
                   double threshold = 0);
    TRect AutoCrop2(double borderRate, bool doCrop = true);
    TRect CropTransparentBorder(); // stores no undo step

    // ---- Perspective, tiles, joins ------------------------------------------------------------------------

    // The corners are in the order upper left, upper right, lower right, lower left. If both alphas are 0 or
    // more, the drawing fades from top to bottom.
    void PerspectiveDraw(const TPXBitmap& source, const TPXQuadCoords& corners, int alphaMin = -1,
                         int alphaMax = -1, bool mergeAlpha = true);
    TPXQuadCoords ProjectDraw(const TPXBitmap& source, TPoint center, TSize size, double depth,
                              TPoint translation, double rotateX, double rotateY, int alphaMin = -1,
                              int alphaMax = -1, bool mergeAlpha = true);
    TPXQuadCoords ProjectDraw(const TPXBitmap& source, TPoint center, double scale, double depth,
                              TPoint translation, double rotateX, double rotateY, int alphaMin = -1,
                              int alphaMax = -1, bool mergeAlpha = true);
    void MakeTile(int columns, int rows);
    // Returns the overlap in pixels.
    int JoinBitmaps(const TPXBitmap& source1, const TPXBitmap& source2, bool joinVertically,
                    TColor background = pxBackgroundColor, bool stripOverlap = false,
                    double minEquality = 0.9, bool exhaustive = false, double coverage = 0.5);

    // ---- Pixel formats, black and white -------------------------------------------------------------------

    void ConvertTo(int colorCount, TPXDitherMethod method);
    // Returns false if there is no such conversion. With `checkOnly`, nothing is converted.
    bool ConvertTo(TPXPixelFormat format, TPXPaletteType palette, TPXDitherType dither,
                   bool checkOnly = false);
    bool ConvertTo(TPXPixelFormat format, std::span<const TRGB> palette, TPXDitherType dither,
                   bool checkOnly = false);
    // `palette` receives the colours unless it is empty.
    void ConvertToPalette(int colorCount, std::span<TRGB> palette, TPXDitherMethod method);
    void ConvertTo24Bit();
    // Returns the number of colours found, or -1 if the pixel format is refused. The remaining entries become
    // white.
    int CalcImagePalette(std::span<TRGB> palette);
    void ConvertToBWOrdered();
    int ConvertToBWThreshold(int threshold);
    void ConvertToBW_FloydSteinberg();
    void ConvertToBWLocalThreshold(int windowSize, TPXThreshMode mode, int offset);

    // ---- Transparency -------------------------------------------------------------------------------------

    void SetTransparentColors(TRGB minColor, TRGB maxColor, int alpha);
    void SetTransparentColors(TColor minColor, TColor maxColor, int alpha);
    void SetTransparentColorsAround(TRGB color, int tolerance, int alpha);
    void RemoveChromaKey(int keyPixelX, int keyPixelY, double tolerance, int saturation, int featherEdges,
                         int hueReduction, bool removeNoise);
    void RemoveChromaKey(TRGB keyColor, double tolerance, int saturation, int featherEdges, int hueReduction,
                         bool removeNoise);
    TRGB GuessChromaKeyColor();
    TRGB GuessChromaKeyColor(double& tolerance);
    void FeatherAlphaEdges(int depth);

    // ---- Tone, levels, histograms -------------------------------------------------------------------------

    // Spreads each channel around its own mean, which shifts greys away from the picture's main colour. With
    // `keepsGrays`, all channels are spread around the same mean.
    void Contrast(double change, bool keepsGrays = false);
    void Contrast2(double amount);
    void Contrast3(int change, int midpoint, bool doRed = true, bool doGreen = true, bool doBlue = true);
    void AdjustBrightnessContrastSaturation(int brightness, int contrast, int saturation);
    void IntensityRGBAll(int red, int green, int blue);
    void Intensity(int lowLimit, int highLimit, int change, bool useAverageRGB, bool doRed = true,
                   bool doGreen = true, bool doBlue = true);
    void GammaCorrect(double gamma, TPXChannels channels);
    void Negative();
    void Negative(TPXChannels channels);
    void HistEqualize(TRGB lowThreshold, TRGB highThreshold);
    void HistAutoEqualize();
    void AdjustLevels(int shadow, int midTone, int highlight, int outShadow, int outHighlight);
    // Channels up to `downLimit` become `downValue`, and those above `upLimit` become `upValue`.
    void Threshold(TRGB downLimit, TRGB upLimit, TRGB downValue, TRGB upValue);
    // Raises black to `lowThreshold`, and scales the levels above it by `highThreshold` / 255.
    void Threshold(int lowThreshold, int highThreshold, bool red, bool green, bool blue);
    void Threshold2(int lowThreshold, int highThreshold, bool red, bool green, bool blue);
    void AdjustLumSatHistogram(double saturation, double luminance);

    // ---- White balance, channels --------------------------------------------------------------------------

    void WhiteBalance_Coef(double red, double green, double blue);
    void WhiteBalance_GrayWorld();
    void WhiteBalance_WhiteAt(int whiteX, int whiteY);
    void WhiteBalance_AutoWhite();
    void AdjustGainOffset();
    void AdjustTemperature(int kelvin);

    // These return single channels as grey px24RGB images, or nullptr if the pixel format is refused.
    std::unique_ptr<TPXBitmap> GetRGBChannel(TPXChannel channel, double* percentage = nullptr);
    std::unique_ptr<TPXBitmap> GetRGBChannel(int byteIndex); // 0 blue, 1 green, 2 red
    void GetRGBChannelAll(TPXBitmap& red, TPXBitmap& green, TPXBitmap& blue);
    void GetRGBChannel(TPXBitmap& red, TPXBitmap& green, TPXBitmap& blue) {
        GetRGBChannelAll(red, green, blue);
    }
    std::unique_ptr<TPXBitmap> GetHSVChannel(int channel);
    void GetHSVChannelAll(TPXBitmap& hue, TPXBitmap& saturation, TPXBitmap& value);
    void GetHSVChannel(TPXBitmap& hue, TPXBitmap& saturation, TPXBitmap& value) {
        GetHSVChannelAll(hue, saturation, value);
    }
    std::unique_ptr<TPXBitmap> GetCMYKChannels(int channel);
    void GetCMYKChannels(TPXBitmap& cyan, TPXBitmap& magenta, TPXBitmap& yellow, TPXBitmap& black);
    void SetFromRGBChannels(const TPXBitmap& red, const TPXBitmap& green, const TPXBitmap& blue);
    void DisposeChannels(const QString& order);
    void ShiftChannel(int offsetX, int offsetY, TPXChannel channel, int fillValue);
    void CastColorRange(TRGB beginColor, TRGB endColor, TRGB castColor);
    void CastColorRange(TColor beginColor, TColor endColor, TColor castColor);
    void CastColorRange(TRGB oldColor, TRGB newColor, int tolerance);
    // Returns the number of pixels in the range. Without `matchColor` these pixels stay unchanged, and
    // without `nonMatchColor` all others do.
    int MatchHSVRange(int hueBegin, int hueEnd, int satBegin, int satEnd, int valBegin, int valEnd,
                      std::optional<TRGB> matchColor, std::optional<TRGB> nonMatchColor);
    void MapGrayToColor(std::span<const TRGB> map);
    void RemoveRedEyes();
    void ApplyCubeLUT(const TPX3DLutArray& table, bool interpolate = true);
    void ApplyCubeLUT(const QString& fileName, bool interpolate = true);

    // ---- Hue and saturation -------------------------------------------------------------------------------

    void HSLvar(int hue, int saturation, int lightness);
    void HSVvar(int hue, int saturation, int value);
    void AdjustSaturation(int amount);
    void AdjustTint(int amount);
    void AdjustTint(int amount, TRGB fixedColorStart, TRGB fixedColorEnd);
    void AdjustTint(int amount, TPoint fixedColorPosition);
    void Colorize(int hue, int saturation, double luminosity);
    void ConvertToSepia(int depth);
    void ConvertToGray();

    // ---- Enhancement --------------------------------------------------------------------------------------

    void AutoImageEnhance1(int subsampledSize = 60, int slope = 20, int cut = 300, int neighbour = 2);
    void AutoImageEnhance2(int scaleCount = 3, int scaleCurve = 2, double variance = 1.8, int scaleHigh = 200,
                           bool luminance = false);
    void AutoImageEnhance3(double gamma = 0.35, int saturation = 130);

    // ---- Filters, noise, edges ----------------------------------------------------------------------------

    // Both sides of the kernel are odd. `kernel` holds its weights row by row.
    void Convolve(std::span<const double> kernel, int kernelWidth, int kernelHeight, double factor);
    void ApplyFilter(const TGraphFilter& filter);
    void ApplyFilterPreset(int preset);
    void Blur(double radius);
    void Sharpen(int intensity, int neighbourhood);
    void UnsharpMask(double radius, double amount, double threshold);
    void AutoSharp(int intensity, double rate);
    void MotionBlur(double angle, int radius, int sigma);
    void RemoveIsolatedPixels(int noiseColor, int pixelsCount, bool checkDiagonals = true);
    void RemoveNoise(int iterations, bool invertImage);
    void EdgeDetect_Sobel();
    void EdgeDetect_ShenCastan(double ratio, double smooth, int windowSize, int thinFactor,
                               bool doHysteresis);
    void MedianFilter(int windowX, int windowY, int brightness, int contrast, int multiplier, int threshold,
                      TPXMedFilType operation);
    void WallisFilter(int windowWidth, int windowHeight, int mean, int standardDeviation, int innerGain,
                      int edge, int limit, bool thresholding);
    // The window reaches `windowSize` pixels in every direction.
    void Maximum(int windowSize);
    void Minimum(int windowSize);
    void Opening(int windowSize);
    void Closing(int windowSize);
    void SymmetricNearestNeighbour(int radius);
    void Deinterlace(TPXDeinterlaceMode mode);

    // ---- Fourier transform --------------------------------------------------------------------------------

    // A negative side is calculated from the other one. If both are negative, the size stays unchanged.
    std::unique_ptr<TPXFtImage> FTCreateImage(TPXFtImageType imageType, int newWidth, int newHeight);
    void FTConvertFrom(TPXFtImage& transform);
    void FTDisplayFrom(TPXFtImage& transform);
    // The zone lies in the spectrum of a copy that has the size which TPXFtImage::CalcSuitableSourceSize
    // returns.
    void FTClearZone(int x1, int y1, int x2, int y2, bool grayScale);

    // ---- Painting and text --------------------------------------------------------------------------------

    void Clear();
    void ClearSel(bool clearAlpha, uint8_t alpha);
    void Fill(TRGB color, double opacity = 1);
    void Fill(TColor color, double opacity = 1);
    void GradientFill(TColor startColor, TColor endColor, TPXGradientDir direction);
    void GradientFill(TColor startColor, TColor endColor, TPXGDIPlusGradient direction);
    void AlphaFill(uint8_t value);
    void AlphaFill(uint8_t startValue, uint8_t endValue, TPXGradientDir direction);
    // Stretches the source over the selection. `percentage` is the share of the image that stays.
    void Merge(const TPXBitmap& source, int percentage);
    void Merge(TBitmap& source, int percentage);
    // `source` is px24RGB and `mask` is px8g, both of the size of the selection's box. A mask value of 255
    // takes the source's pixel.
    void Merge(const TPXBitmap& source, const TPXBitmap& mask);
    void PaintMark(int frequency, TRGB color);
    // Paints a dot that covers only pixels close to the background colour. Stores no undo step, ignores the
    // selection and fires no finish event.
    void PaintPenMarker(int x, int y, int width, TColor color, TColor background, int tolerance);
    // Flood fills. If there is a selection, the point is relative to the corner of its box. clNone keeps the
    // colours, and a negative alpha the transparency.
    void CastColor(int x, int y, TRGB newColor, int tolerance, int sampleSize = 1, bool maxFilter = false,
                   int newAlpha = 255);
    void CastColor(int x, int y, TColor newColor, int tolerance, int sampleSize = 1, bool maxFilter = false,
                   int newAlpha = 255);
    void CastAlpha(int x, int y, int newAlpha, int tolerance, int sampleSize = 1, bool maxFilter = false,
                   TColor colorFill = clNone);

    // Special values for x and y. NearStart and NearEnd keep a twentieth of the image free at the border.
    enum TTextPosition : int { NearStart = -901, Centered = -902, NearEnd = -903, AtEnd = -904 };
    TRect TextOut(int x, int y, const QString& text, const TFont& font, int angle = 0, bool antiAlias = true,
                  bool autoEnlarge = false, bool measureOnly = false);
    TRect TextOut(const TRect& rect, const QString& text, const TFont& font, int angle = 0,
                  bool measureOnly = false);
    // An empty font name or a size below 1 takes that of the image's canvas.
    TRect TextOut(int x, int y, const QString& text, const QString& fontName, int fontSize, TColor fontColor,
                  TFontStyles style, int angle = 0, bool antiAlias = true, bool autoEnlarge = false,
                  bool measureOnly = false);
    TRect TextOut(const TRect& rect, const QString& text, const QString& fontName, int fontSize,
                  TColor fontColor, TFontStyles style, int angle = 0, bool measureOnly = false);

    struct TTextStyle {
        TPXAlignment Align = pxjLeft;
        TPXLayout Layout = pxlTop;
        int BorderWidth = 0;
        TColor BorderColor = clBlack;
        int FillTransparency1 = 255;
        int FillTransparency2 = 255;
        TColor FillColor2 = clRed;
        TPXGDIPlusGradient FillGradient = gpgNone;
        double VertOffset = 0;
        bool WordWrap = false;
        bool AutoShrink = false;
        bool AntiAlias = true;
    };
    struct TTextFrame {
        TPXShape Shape = pxsRectangle;
        int Width = 0;
        TColor BorderColor = clBlack;
        TColor FillColor = clNone;
        TColor FillColor2 = clNone;
        TPXGDIPlusGradient FillGradient = gpgNone;
        double Margin = 0;
    };
    TSize TextOutEx(int x, int y, int width, int height, const QString& text, const TFont& font, int angle,
                    const TTextStyle& style, const TTextFrame& frame, bool calculateOnly = false);
    TSize TextOutEx(int x, int y, int width, int height, const QString& text, const TFont& font, int angle,
                    const TTextStyle& style, bool calculateOnly = false);

    // ---- Measuring and comparing --------------------------------------------------------------------------

    TRGB CalcAverageRGB(int sampleCount);
    double CalcStdDev();
    TPXHistogram GetHistogram(THistogramKind content); // 256 bins, 360 with hues; empty when refused
    int CalcImageNumColors();
    double CalcImageTransparency(uint8_t maxAlpha = 0); // percent
    // Scales the sums so that the largest one of the rows becomes `rowsMax`, and that of the columns
    // `columnsMax`.
    TDensityProfiles CalcDensityHistogram(int rowsMax, int columnsMax);

    TColorShare GetDominantColor(std::span<const TColor> excludeColors = {});
    std::vector<TColor> GetDominantColors(int count, double excludeLighterThan, double excludeDarkerThan);

    std::optional<TImageErrors> ComputeImageEquality(const TPXBitmap& second);
    // Returns 0 to 1, where 1 means equal images, or -1 if the pixel format is refused.
    double CompareWith(const TPXBitmap& second, const TCompareOptions& options);
    double CompareWith(const TRect& rect, const TPXBitmap& second, const TRect& secondRect,
                       const TCompareOptions& options);
    double CompareHistogramWith(const TPXBitmap& second, TPXCmpMode mode, bool grayScale);

    // Returns the angle with which `Rotate` straightens the page. With `edgeDetect`, a black block on the
    // page isn't mistaken for a line. The black margin of a scan is, so cut it off first.
    double SkewDetection(int resampleWidth = 600, int angleRange = 30, double precision = 0.1,
                         bool edgeDetect = true);
    double SkewDetectionFine(double startingAngle, double resolution, int range, bool maxQuality);
    int CalcOrientation(); // 0 for horizontal lines of text, else 90
    // These return boxes that include their right and bottom. Light pixels are the background unless its
    // colours are given.
    std::vector<TRect> SeparateObjects(int quality, bool mergeCommonAreas, int minSize);
    std::vector<TRect> SeparateObjects(int quality, bool mergeCommonAreas, TRGB backgroundBegin,
                                       TRGB backgroundEnd, int minSize);

    // ---- Distortion and other effects ---------------------------------------------------------------------

    void BumpMapping(int lightX, int lightY, int lampX, int lampY, int percentage, TRGB color);
    void Lens(int centerX, int centerY, int width, int height, double refraction);
    void Wave(int amplitude, int waveLength, int phase, bool reflective);
    void Swirl(double twists);
    void Swirl(int centerX, int centerY, int radius, double twists);
    void RadialStretch(double aRed, double bRed, double cRed, double dRed, double aGreen, double bGreen,
                       double cGreen, double dGreen, double aBlue, double bBlue, double cBlue, double dBlue);
    void RoundImage(int roundWidth, int roundHeight);
    void Warp(TPoint origin, TPoint target, int brushSize);
    void Warp(TPoint origin, int warpX, int warpY, int brushSize);
    void Reflection(int minAlpha, int maxAlpha, int percentage);
    void AddSoftShadow(double radius, int offsetX, int offsetY, bool adaptSize = true, TColor color = clBlack,
                       int intensity = 100, int alphaThreshold = 0);
    void AddSoftShadow(double radius, int offset, TPXShadowPosition position, bool adaptSize = true,
                       TColor color = clBlack, int intensity = 100, int alphaThreshold = 0);
    void AddInnerShadow(double radius, int offsetX, int offsetY, TColor color = clBlack);
    void PencilSketch(bool grayScale, int levelSteps, int maxTextures, int edgeBlurAmount, double edgeAmount,
                      double lineThickness, double darkeningFactor, double lineAlpha, double lineDensity,
                      double lightness, bool antialiasedLines);
    void Cartoonify(int radius, int removeNoiseSize, int thresholdWindowSize, int thresholdOffset,
                    int contrastLevel);
    void Cartoonify(TColor lineColor, bool overlay, int radius, int removeNoiseSize, int thresholdWindowSize,
                    int thresholdOffset, int contrastLevel);
    void Pixelize(double amount, bool amountIsPercentage);
    void Random(double mean, double standardDeviation);

    // ---- Hidden data, scrambling --------------------------------------------------------------------------

    // Writes data into the lowest bits of the pixels. Returns the number of bytes, or 0 without changing
    // anything if they don't fit.
    int WriteHiddenData(const QByteArray& data);
    int WriteHiddenText(const QByteArray& text) { return WriteHiddenData(text); }
    QByteArray ReadHiddenData();
    // Returns the stored length, even if the buffer is shorter.
    int ReadHiddenData(std::span<char> buffer);
    QByteArray ReadHiddenText() { return ReadHiddenData(); }
    int GetHiddenDataSpace();
    void ClearHiddenText();
    // Makes only the header invalid; ClearHiddenText also overwrites the data.
    void InvalidateHiddenData();
    // Scrambles the image, which is no protection: see effects/scrambling.h. The key is a pass phrase of any
    // length, or has 16 bytes; a shorter one raises EPXException.
    void Encrypt(std::span<const uint8_t> key, TPXEncryptionAlgorithm algorithm = pxeaTEA2);
    void Encrypt(const QByteArray& passphrase, TPXEncryptionAlgorithm algorithm = pxeaTEA2);
    void Decrypt(std::span<const uint8_t> key, TPXEncryptionAlgorithm algorithm = pxeaTEA2);
    void Decrypt(const QByteArray& passphrase, TPXEncryptionAlgorithm algorithm = pxeaTEA2);

    // ---- Previews, transitions ----------------------------------------------------------------------------

    // Returns false if the user cancelled. Bounds of -1 take those of the last time.
    bool DoPreviews(TPreviewEffects effects, bool resizeable = true, int formWidth = -1, int formHeight = -1,
                    int formLeft = -1, int formTop = -1);
    bool DoPreviews(TPreviewEffects effects, TPXImageEffect& target); // only chooses, the image stays
    // These return a description of what was applied, empty if nothing was.
    QString ApplyPreviews(TPXBitmap& target, const TPXImageEffect& effect);
    QString ApplyPreviews(TPXBitmap& target, const TPXImageEffectsList& effects, int minIndex, int maxIndex);
    TPRPreviewsParams PreviewsParams() const { return fPreviewsParams; }
    void SetPreviewsParams(TPRPreviewsParams value) { fPreviewsParams = value; }
    const TFont& PreviewFont() const { return fPreviewFont; }
    void SetPreviewFont(const TFont& font) { fPreviewFont = font; }
    bool PreviewFontEnabled() const { return fPreviewFontEnabled; }
    void SetPreviewFontEnabled(bool value) { fPreviewFontEnabled = value; }
    const QString& FiltersInitialDir() const { return fFiltersInitialDir; }
    void SetFiltersInitialDir(const QString& folder) { fFiltersInitialDir = folder; }
    TPXImageEffect& IPDialogParams();
    const QStringList& PreviewsLog() const { return fPreviewsLog; }
    // Called with the dialog before it is shown.
    std::function<void(TPixolanProc&, QWidget& form)> OnPreview;

    struct TTransitionImages {
        TRect StartRect; // all zeros: the whole image
        TRect EndRect;
        bool MaintainAspectRatio = true;
        TSize Size;
        bool StretchSmall = false;
        TColor Background = clBlack;
        TResampleFilter Filter = rfFastLinear;
    };
    void PrepareTransitionBitmaps(const TPXBitmap* start, const TPXBitmap* end, TPXTransitionType effect,
                                  const TTransitionImages& images, const TPXTransitionParams& params);
    void PrepareTransitionBitmaps(const TPXBitmap* start, const TPXBitmap* end, TPXTransitionType effect,
                                  const TTransitionImages& images, int smoothing, TPXTransitionTiming timing);
    void PrepareTransitionBitmapsEx(TBitmap* start, TBitmap* end, TPXTransitionType effect,
                                    const TTransitionImages& images, int smoothing = 255,
                                    TPXTransitionTiming timing = {});
    // `progress` is 0 to 100.
    void CreateTransitionBitmap(float progress, TPXBitmap& target);
    void CreateTransitionBitmap(float progress, TBitmap& target);

private:
    enum class TUndoDirection : uint8_t { Undo, Redo };

    bool HasAttachment() const { return fView || fImageControl; }
    void OwnEmptyBitmap();
    void DropAttachments();
    void CopyViewToBitmap();
    // Returns the bitmap to work on now. Since the last call, the view may have another current layer, or a
    // TBitmap another size.
    TPXBitmap* CurrentBitmap();
    bool AcceptsFormat(TPXPixelFormats allowed);
    void Open(TOperation& operation, TPXTask task);
    void NarrowToSelection(TOperation& operation, TExtract extract);
    TAnalysis BeginAnalysis(TPXPixelFormats allowed, TPXTask task, bool ofSelection);
    TUnfinished BeginImageChange(const TCaption& caption, int operation, TPXUndoSource source = pxuImage);
    bool ChangeHiddenData(qsizetype size, const std::function<void(TPXBitmap&)>& change);
    void PutBack(TPXBitmap& copy, const TPXMask& mask);
    void CropToMask(const TPXMask& mask, TColor fillColor, bool withAlpha);
    bool ConvertToFormat(TPXPixelFormat format, std::span<const TRGB> palette, TPXDitherType dither,
                         bool checkOnly, int code);

    bool ShowPreviews(TPreviewEffects effects, TPXImageEffect& effect, bool apply, bool resizeable,
                      const TRect& bounds);
    QString ApplyAsOneStep(TPXBitmap& target, const std::function<QString()>& apply);

    TPXProgressEvent OwnProgress(); // calls OnProgress with `this` as the sender
    void ReportProgress(int percent);
    void FollowView();

    TRect PaintText(TPoint position, TSize box, const QString& text, const TFont& font, int angle,
                    bool antiAlias, bool autoEnlarge, bool measureOnly);
    TFont CanvasFontWith(const QString& name, int size, TColor color, TFontStyles style);

    enum class TClipboardAction : uint8_t { Copy, Cut, Delete };
    bool CopyOrCutImage(TClipboardAction action);
    bool CopyOrCutSelection(TClipboardAction action, bool cutAlpha);
    bool CopyOrCutLayers(TClipboardAction action);
    bool PasteIntoSelection(bool mergeAlpha, bool maintainAspectRatio, bool canStretch);

    TPXUndoInfo UndoInfo(TPXUndoSource source, int operation, const QString& caption) const;
    void MakeRoomForStep(TPXUndoStore& store);
    bool DropOldestStep(TPXUndoStore& store);
    TPXUndoStep Store(TPXUndoStore& store, TPXUndoInfo info, const TPXBitmap* bitmap = nullptr,
                      std::shared_ptr<TImagePatch> parts = nullptr);
    TPXUndoStep SaveStep(const TPXUndoInfo& info, bool clearRedo, const TPXBitmap* bitmap = nullptr,
                         std::shared_ptr<TImagePatch> parts = nullptr);
    void Step(TUndoDirection direction, int position, bool moveEntries);
    bool StepOverRun(TUndoDirection direction, int target, int limit);
    void RestoreWithoutMoving(TUndoDirection direction, int index);
    bool LeadsNowhere(const TPXUndoEntry& entry) const;
    // HasGoneOn: the handler of OnUndoRedo has saved, undone or redone a step, opened another picture or
    // closed the view.
    enum class TAnswer : uint8_t { Restore, IsBack, HasGoneOn };
    TAnswer AskProgram(TPXUndoEntry& entry, TUndoDirection direction);
    [[nodiscard]] TControlScope HeldNotices(); // delays notifications until the scope ends
    void NoteRestored(const TPXUndoInfo& info);
    void TellEdited();
    void TellRestored();
    void Refresh();
    void CheckPicturesFree(const TPXUndoInfo& info) const;
    bool BringBack(const TPXUndoStep& step);
    void CallOff(const TUnfinished::TBefore& before);

    std::optional<TPXUndoEntry> TakeSnapshot(TPXUndoInfo info, const TPXBitmap* bitmap = nullptr,
                                             std::shared_ptr<TImagePatch> parts = nullptr);
    TPXUndoStep KeepBeside(TPXUndoInfo info);
    TPXUndoEntry PresentOf(const TPXUndoEntry& entry);
    std::unique_ptr<TPXBitmap> CopyForUndo(const TPXBitmap& bitmap) const;
    std::unique_ptr<TStream> StreamForUndo(TPXUndoSource source) const;
    void MakeLastStepWhole(const TPXBitmap& image);
    bool Exchange(TPXUndoEntry& entry, TPXUndoEntry present);
    void KeepInstead(TPXUndoEntry& entry, TPXUndoEntry present) const;
    bool ChangePlaces(TPXUndoEntry& entry);
    bool Restore(const TPXUndoEntry& entry);
    bool RestoreImage(const TPXUndoEntry& entry);
    void LoadRecordsAgain(TStream* records);
    void SelectAgain(const QByteArray& selected);
    TPXBitmap* BitmapOf(const TPXUndoInfo& info) const;
    bool LostItsLayer(const TPXUndoInfo& info) const;

    bool fHasMissedChange = false; // the view's bitmap was replaced during an operation
    std::unique_ptr<TPXProcessedView> fView;
    std::unique_ptr<TPXProcessedView> fLeavingView;
    void* fViewSubscription = nullptr;
    TPXBitmap* fPXBitmap = nullptr;
    std::unique_ptr<TPXBitmap> fOwnBitmap;
    TBitmap* fBitmap = nullptr;
    TImage* fImageControl = nullptr;

    TColor fBackground = clBlack;
    bool fSelected = false;
    TRect fSelectedRect;
    bool fAutoConvertFormat = true;
    TPXTask fProgressTask = pxtUnknown;

    bool fAutoUndo = false;
    int fUndoLimit = 1;
    int64_t fUndoRoom = int64_t(4) << 30;
    TPXLocation fUndoLocation = pxFile;
    int fMViewIndex = -1;
    int fLastUndoId = 0;
    int fForgottenId = 0;   // steps up to this Id are of former pictures
    bool fIsUntold = false; // a state was restored, and nobody was notified yet
    TPXUndoStore fUndoList;
    TPXUndoStore fRedoList;
    struct TListsBefore { // both lists before the newest step was saved
        TPXUndoStep Newest;
        TPXUndoStore Undo, Redo;
    };
    TListsBefore fListsBefore;

    // These classes are defined in higher layers. A shared_ptr can delete them without their definition.
    std::shared_ptr<TPXImageEffect> fIPDialogParams;
    std::shared_ptr<TPXTransitionEffects> fTransition;
    TPRPreviewsParams fPreviewsParams{prppShowResetButton, prppHardReset};
    TFont fPreviewFont;
    bool fPreviewFontEnabled = false;
    QString fFiltersInitialDir;
    QStringList fPreviewsLog;
};

}
