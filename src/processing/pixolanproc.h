// The component through which every operation on images runs, with its undo and redo.
//
// By subject, and the file of each in component/:
//   what it works on                 proc_attachment.cpp
//   attaching a view                 viewer/services/proc_attachment.cpp
//   begin and end of operations      proc_protocol.cpp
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

// Colours: -1 (TColor(-1)) stands for the component's background, clNone for transparency.
constexpr TColor pxBackgroundColor = TColor(-1);

// Works on one bitmap at a time: that of an attached view's current layer, one that the caller gives, or its
// own. All methods run on the GUI thread unless the component stands on a bitmap that no view shows. An
// operation does nothing, and stores no undo entry, when the bitmap's pixel format isn't one of those it
// takes and can't be converted. Without a bitmap operations raise EPXException. Regions and points are those
// of the image.
class TPixolanProc : public QObject, public TEventSource {
public:
    // With an owner every operation can be undone.
    explicit TPixolanProc(QObject* owner = nullptr);
    // On a bitmap of the caller, without undo.
    explicit TPixolanProc(TPXBitmap& bitmap);
    explicit TPixolanProc(TBitmap& bitmap);
    ~TPixolanProc() override;

    // ---- What it works on ---------------------------------------------------------------------------------

    // Setting one of the four drops the others; the attached object stays its owner's. Only a TBitmap stays
    // when a view is attached, and receives the view's picture. nullptr for a view gives the component an
    // empty bitmap of its own, for the others it does nothing while something else is attached.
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

    // Tells whoever shows the bitmap that it was changed.
    void Update();

    TColor Background() const;
    void SetBackground(TColor color);
    // The view's selection. Without a view a rectangle that is kept here, which blurring, gamma, white
    // balance, flood fills, most distortions and some others pass over. Without right and bottom.
    bool Selected() const;
    void SetSelected(bool value) { fSelected = value; }
    TRect SelectedRect();
    void SetSelectedRect(const TRect& rect) { fSelectedRect = rect; }

    struct TSelection {
        bool Active = false;
        TRect Rect;                    // without right and bottom; the whole image when nothing is selected
        std::shared_ptr<TPXMask> Mask; // a copy, as handlers may deselect; nullptr when nothing is masked
    };
    virtual TSelection GetReSel();
    virtual TSelection GetReSel(std::vector<TPoint>& polygon);

    QString PixolanVersion() const;

    // ---- Begin and end of operations ----------------------------------------------------------------------

    // What an undo entry says: a word of the library, or a text.
    struct TCaption {
        TCaption() = default;
        TCaption(TMsgLanguageWords word);
        TCaption(QString text) : Text(std::move(text)) {}
        QString Text;
    };

    // A change that may still end early: a handler raises, the memory is full, something is refused. Without
    // `Commit` all is then as it was, with undo or without, and its step is gone. Where there was no room to
    // keep what was before, the view at least hears of a change.
    class TUnfinished {
    public:
        TUnfinished() = default;
        TUnfinished(TUnfinished&&) = default;
        TUnfinished& operator=(TUnfinished&&) = default;
        ~TUnfinished() { CallOff(); }

        void Commit();           // raises where the view has no room for the changed image
        void CallOff() noexcept; // before the end of the scope

    private:
        friend class TPixolanProc;
        struct TBefore {
            TPixolanProc& Proc;
            std::weak_ptr<const void> ProcLife;
            bool MayBeTorn;
            bool WasModified;
            TPXUndoStep Step; // in the list, or beside it
        };
        std::unique_ptr<TBefore> fBefore;
    };
    // AtOnce: nothing changes before all is ready, and `Commit` comes between the two. InSteps: one thing
    // changes after the other.
    enum class TChanging : uint8_t { AtOnce, InSteps };
    // Raises EPXException while another operation works on a picture that would be kept.
    TUnfinished BeginChange(const TCaption& caption, TPXUndoSource source, int operation, bool savesUndo,
                            TChanging changing);

    // The bitmap to work on: the image itself, or a copy of the selection's box. Going out of scope without
    // `Commit` brings the image back, and ends the task.
    //
    // Until then the operation has the image and the component for itself, whatever its handlers do: they
    // can't load, undo or start another operation there (EPXException), another current layer waits for the
    // end, and the operation ends when the image or its view is taken away.
    class TOperation {
    public:
        TOperation() = default;
        TOperation(TOperation&& other) noexcept;
        TOperation& operator=(TOperation&&) = delete;
        ~TOperation();

        explicit operator bool() const { return fBitmap != nullptr; }
        TPXBitmap& Bitmap() const { return *fBitmap; }
        const TRect& Region() const { return fRegion; } // of Bitmap, without right and bottom
        // Of the image, as it was at the beginning; nullptr when nothing is selected.
        TPXMask* Mask() const { return fMask.get(); }

        // Puts a copy back into the image where the selection is, updates the view and reports the end.
        void Commit();

    private:
        friend class TPixolanProc;
        void WorkOn(std::unique_ptr<TPXBitmap> copy);

        TPixolanProc* fProc = nullptr;
        std::weak_ptr<const void> fProcLife;
        TPXUse fKeptProc; // that of a view outlives it here
        TPXUse fProcUse;
        TPXUse fImageUse;
        TPXBitmap* fBitmap = nullptr;
        std::unique_ptr<TPXBitmap> fCopy;
        TRect fRegion;
        std::shared_ptr<TPXMask> fMask; // the selection as it was at the beginning
        TUnfinished fChange;
        bool fAnalysis = false;
    };

    // The same for measuring. An image that has another pixel format than the allowed ones is measured on a
    // copy. Commit only reports the end. In the handlers of others nothing is refused, and nothing reported.
    class TAnalysis : private TOperation {
    public:
        using TOperation::Commit, TOperation::Mask, TOperation::Region, TOperation::operator bool;
        const TPXBitmap& Bitmap() const { return TOperation::Bitmap(); }

    private:
        friend class TPixolanProc;
        TAnalysis() = default;
    };

    enum class TExtract : uint8_t { WholeImage, SelectionBox };

    // A whole operation: `work` changes the bitmap within the region. False, and nothing done, for a pixel
    // format that is refused; `allowed` empty takes every format.
    bool Process(TPXPixelFormats allowed, const TCaption& caption, int operation,
                 const std::function<void(TPXBitmap&, const TRect& region)>& work,
                 TExtract extract = TExtract::SelectionBox);
    // The same for what spreads the levels. It gets a picture of 16 bits a channel as px48RGB, also where
    // that isn't allowed, and the image has an allowed format only afterwards.
    bool ProcessLevels(TPXPixelFormats allowed, const TCaption& caption, int operation,
                       const std::function<void(TPXBitmap&, const TRect& region)>& work);
    // The same for operations that take the whole image, whatever is selected.
    bool ProcessWholeImage(TPXPixelFormats allowed, const TCaption& caption, int operation,
                           const std::function<void(TPXBitmap&)>& work, TPXTask task = pxtProcessing,
                           TPXUndoSource source = pxuImage);

    // The same for what gives the image another size. `place` lets the view move and size the layers, which
    // the undo step then holds, too.
    using TPlacing = std::function<void(TPXProcessedView& view, const std::function<void()>& change)>;
    // The pixel that becomes the first one, before the frame is turned about its middle.
    static TPlacing FramedAt(TDPoint corner, double rotation = 0);
    static TPlacing TurnedBy(const TPXTurn& turn);
    static TPlacing Resized();
    bool ProcessAmongLayers(const TCaption& caption, int operation,
                            const std::function<void(TPXBitmap&)>& work, const TPlacing& place,
                            TPXTask task = pxtProcessing);

    // For operations that have more to do between their begin and their end. False for a format that is
    // refused.
    TOperation BeginImageProcessing(TPXPixelFormats allowed, const TCaption& caption, int operation,
                                    TExtract extract = TExtract::SelectionBox);
    // pxuFullLayer keeps the places of all layers with the image.
    TOperation BeginWholeImageProcessing(TPXPixelFormats allowed, const TCaption& caption, int operation,
                                         TPXTask task = pxtProcessing, TPXUndoSource source = pxuImage);
    TAnalysis BeginImageAnalysis(TPXPixelFormats allowed);
    TAnalysis BeginWholeImageAnalysis(TPXPixelFormats allowed, TPXTask task = pxtAnalysis);
    // The size of the bitmap that an operation on the selection's box would get, for refusing arguments
    // before an undo entry is stored. Raises EPXException when there is no bitmap.
    TSize WorkingSize();
    // The view's own, to look at; nullptr when nothing is masked.
    const TPXMask* ViewMask() const;

    // Waits for the view, checks the format or converts to one that is allowed.
    bool PrepareProcBitmap(TPXPixelFormats allowed, bool checkLayer = true);
    // Raises EPXException when there is no bitmap.
    void CheckActiveLayerBitmap();
    void CheckLegacyBitmap(TPXPixelFormat newFormat);
    virtual void DoFinishWork();
    TPXTask ProgressTask() const { return fProgressTask; }
    void SetProgressTask(TPXTask task);
    // OnProgress for a worker.
    TPercentEvent OnPercent();

    bool AutoConvertFormat() const { return fAutoConvertFormat; }
    void SetAutoConvertFormat(bool value) { fAutoConvertFormat = value; }

    // A handler calls the operation off by raising an exception, which reaches the operation's caller.
    TPXProgressEvent OnProgress;
    std::function<void(TPixolanProc&)> OnFinishWork;
    std::function<void(TPixolanProc&, TPXUndoSource)> OnSaveUndo;
    // Sets the last argument when it has restored the snapshot itself.
    std::function<void(TPixolanProc&, bool isUndo, TPXUndoEntry& entry, bool& handled)> OnUndoRedo;

    // ---- Undo and redo ------------------------------------------------------------------------------------
    //
    // Position 0 is the newest entry; others outside the list do nothing. Before a snapshot is taken, the
    // oldest ones go until all hold no more than `UndoRoom`, and no more of the disk or the memory than they
    // leave free there. Where there is nothing to keep, none is taken, and nothing else is lost for it.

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

    // `undoBitmap`: the image before the change, when that isn't the present one. nullptr when there is no
    // step.
    virtual TPXUndoStep SaveUndo(const QString& caption, TPXUndoSource source, bool clearRedo = true,
                                 int operation = 0, const TPXBitmap* undoBitmap = nullptr);
    // Without a source it keeps the image alone; pxuObjectsAndLayers keeps all layers.
    virtual void SaveUndo(TPXUndoSource source = pxuImage, bool clearRedo = true);
    void SaveUndoCaptioned(const QString& caption, TPXUndoSource source = pxuImage);
    // For strokes, which change little of a large image. `before` is still empty, and gets each part before
    // that is changed for the first time.
    void SaveUndoOfStroke(const QString& caption, int operation, std::shared_ptr<TImagePatch> before);
    // Before the image is changed without a step of its own. The steps of strokes lead back to the present
    // image but for what they have changed: the last one gets the whole of it.
    void PrepareChangeWithoutUndo();
    virtual void SaveRedo(const QString& caption, TPXUndoSource source);
    virtual void SaveRedo(TPXUndoSource source = pxuImage);
    void SaveRedoCaptioned(const QString& caption, TPXUndoSource source = pxuImage);

    // `autoUndoRedo` moves the entries to the other list; else both stay as they are.
    virtual void Undo(bool autoUndoRedo = true) { UndoAt(0, autoUndoRedo); }
    virtual void UndoAt(int position, bool autoUndoRedo = true);
    virtual void Redo(bool autoUndoRedo = true) { RedoAt(0, autoUndoRedo); }
    virtual void RedoAt(int position, bool autoUndoRedo = true);
    // Brings a rectangle, right and bottom included, back from the newest image.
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
    // When another picture comes: no step may lead back to the one before, not even one that is at work.
    void ForgetSteps();
    void ClearUndoOfLayer(int layerIndex); // the steps that hold nothing but its image
    // For what was called off: the step goes, and what saving it has pushed out of both lists returns.
    void TakeBack(TPXUndoStep step);
    void TakeBackUndo(); // the newest one
    // Makes all what it was before the newest step, which goes, as if it had never been saved. False when it
    // isn't that one any more, because somebody has gone on from there.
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
    // The resolution that copies carry: that of the view's picture, else the default one.
    int GetClipboardDpiX();
    int GetClipboardDpiY();

    // ---- Size ---------------------------------------------------------------------------------------------

    // A side of -1 follows from the other one, 0 keeps the present one.
    void Resample(int newWidth, int newHeight, TResampleFilter filter, bool maintainAspectRatio = false);
    void Resample(double scaleBy, TResampleFilter filter);
    void ResampleTo(TPXBitmap& target, int targetWidth, int targetHeight, TResampleFilter filter,
                    bool maintainAspectRatio = false);
    // The canvas, without scaling.
    void ImageResize(int newWidth, int newHeight, TPXHAlign horizAlign, TPXVAlign vertAlign,
                     int fillAlpha = 255, TColor background = pxBackgroundColor);
    void ImageResizeBorders(int addLeft, int addTop, int addRight, int addBottom, int fillAlpha = 255,
                            TColor background = pxBackgroundColor);

    // ---- Rotation and cropping ----------------------------------------------------------------------------

    // Degrees counter-clockwise. Without a mode, that of the settings applies.
    void Rotate(double angle);
    void Rotate(double angle, TPXAntialiasMode mode, TColor background = pxBackgroundColor);
    void RotateAndCrop(double angle, TPXAntialiasMode mode = pxrFast, double rate = -1,
                       TPXCropAlgorithm algorithm = pxcaSkewedDocument);
    void Flip(TFlipDir direction);

    // Right and bottom are included here and in the results.
    void Crop(int x1, int y1, int x2, int y2, TColor fillColor = pxBackgroundColor);
    void Crop(const TRect& rect, TColor fillColor = pxBackgroundColor);
    void Crop(const TRect& rect, double rotation, TPXAntialiasMode mode);
    void Crop(std::span<const TDPoint> quadrilateral); // becomes a rectangle
    void CropShape(const TRect& rect, TPXShape shape, TColor fillColor = clNone,
                   bool adjustAspectRatio = true, int angle = 0, int shapeModifier = 0,
                   bool antiAlias = true);
    void CropSel(bool transparencyOnly = false, TColor fillColor = pxBackgroundColor);
    // Cuts off a border of that colour, or one that differs by up to `tolerance` levels. clNone: whatever
    // colour the border has, or a transparent one.
    TRect AutoCrop(int tolerance, TRGB background, bool doCrop = true, bool innerCrop = false,
                   double threshold = 0);
    TRect AutoCrop(int tolerance, TColor background, bool doCrop = true, bool innerCrop = false,
                   double threshold = 0);
    TRect AutoCrop2(double borderRate, bool doCrop = true);
    TRect CropTransparentBorder(); // stores no undo step

    // ---- Perspective, tiles, joins ------------------------------------------------------------------------

    // Corners in the order upper left, upper right, lower right, lower left. Both alphas 0 or more: fades
    // downwards.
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
    // False when there is no such conversion. `checkOnly` converts nothing.
    bool ConvertTo(TPXPixelFormat format, TPXPaletteType palette, TPXDitherType dither,
                   bool checkOnly = false);
    bool ConvertTo(TPXPixelFormat format, std::span<const TRGB> palette, TPXDitherType dither,
                   bool checkOnly = false);
    // `palette`, when it isn't empty, receives the colours.
    void ConvertToPalette(int colorCount, std::span<TRGB> palette, TPXDitherMethod method);
    void ConvertTo24Bit();
    // The number of colours found, -1 when the format is refused. Entries behind them become white.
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

    void Contrast(double change);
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
    void Threshold(TRGB downLimit, TRGB upLimit, TRGB downValue, TRGB upValue);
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

    // Grey px24RGB images of single channels; nullptr when the format is refused.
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
    // The number of pixels in the range. Without a colour they, or the others, stay as they are.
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

    // Both sides are odd, and the kernel holds their product of weights, row by row.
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
    // The window reaches `windowSize` pixels to every side.
    void Maximum(int windowSize);
    void Minimum(int windowSize);
    void Opening(int windowSize);
    void Closing(int windowSize);
    void SymmetricNearestNeighbour(int radius);
    void Deinterlace(TPXDeinterlaceMode mode);

    // ---- Fourier transform --------------------------------------------------------------------------------

    // A negative side follows from the other one; two keep the size.
    std::unique_ptr<TPXFtImage> FTCreateImage(TPXFtImageType imageType, int newWidth, int newHeight);
    void FTConvertFrom(TPXFtImage& transform);
    void FTDisplayFrom(TPXFtImage& transform);
    // The zone is one of the spectrum of a copy in the size that TPXFtImage::CalcSuitableSourceSize gives.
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
    // The source is stretched over the selection. `percentage` is what stays of the image.
    void Merge(const TPXBitmap& source, int percentage);
    void Merge(TBitmap& source, int percentage);
    // px24RGB and px8g, both of the size of the selection's box; 255 in the mask takes the source.
    void Merge(const TPXBitmap& source, const TPXBitmap& mask);
    void PaintMark(int frequency, TRGB color);
    // A dot that covers only what is near the background colour. Without undo, selection and finish event.
    void PaintPenMarker(int x, int y, int width, TColor color, TColor background, int tolerance);
    // Flood fills. With a selection the point counts from the corner of its box. clNone keeps the colours, a
    // negative alpha the transparency.
    void CastColor(int x, int y, TRGB newColor, int tolerance, int sampleSize = 1, bool maxFilter = false,
                   int newAlpha = 255);
    void CastColor(int x, int y, TColor newColor, int tolerance, int sampleSize = 1, bool maxFilter = false,
                   int newAlpha = 255);
    void CastAlpha(int x, int y, int newAlpha, int tolerance, int sampleSize = 1, bool maxFilter = false,
                   TColor colorFill = clNone);

    // x and y also take these: the distance from a border is a twentieth of the image.
    enum TTextPosition : int { NearStart = -901, Centered = -902, NearEnd = -903, AtEnd = -904 };
    TRect TextOut(int x, int y, const QString& text, const TFont& font, int angle = 0, bool antiAlias = true,
                  bool autoEnlarge = false, bool measureOnly = false);
    TRect TextOut(const TRect& rect, const QString& text, const TFont& font, int angle = 0,
                  bool measureOnly = false);
    // An empty name and a size below 1 keep those of the image's canvas.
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
    // The largest sum of rows becomes `rowsMax`, that of columns `columnsMax`.
    TDensityProfiles CalcDensityHistogram(int rowsMax, int columnsMax);

    TColorShare GetDominantColor(std::span<const TColor> excludeColors = {});
    std::vector<TColor> GetDominantColors(int count, double excludeLighterThan, double excludeDarkerThan);

    std::optional<TImageErrors> ComputeImageEquality(const TPXBitmap& second);
    // 0 to 1, 1 for equal images; -1 when the format is refused.
    double CompareWith(const TPXBitmap& second, const TCompareOptions& options);
    double CompareWith(const TRect& rect, const TPXBitmap& second, const TRect& secondRect,
                       const TCompareOptions& options);
    double CompareHistogramWith(const TPXBitmap& second, TPXCmpMode mode, bool grayScale);

    // The angle that `Rotate` straightens the page with. By edges a black block on the page isn't taken for a
    // line, but the black margin of a scanner is: that has to be cut off before.
    double SkewDetection(int resampleWidth = 600, int angleRange = 30, double precision = 0.1,
                         bool edgeDetect = true);
    double SkewDetectionFine(double startingAngle, double resolution, int range, bool maxQuality);
    int CalcOrientation(); // 0 for lines that run across, else 90
    // Boxes that include their right and bottom.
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

    // In the lowest bits of the pixels. The number of bytes; 0, and nothing is changed, when they don't fit.
    int WriteHiddenData(const QByteArray& data);
    int WriteHiddenText(const QByteArray& text) { return WriteHiddenData(text); }
    QByteArray ReadHiddenData();
    // The stored length, also when the buffer is shorter.
    int ReadHiddenData(std::span<char> buffer);
    QByteArray ReadHiddenText() { return ReadHiddenData(); }
    int GetHiddenDataSpace();
    void ClearHiddenText();
    // Spoils just the header; ClearHiddenText overwrites the data.
    void InvalidateHiddenData();
    // Scrambling, which is no protection: see effects/scrambling.h. By a pass phrase of any length, or by a
    // key of 16 bytes; a shorter one raises EPXException.
    void Encrypt(std::span<const uint8_t> key, TPXEncryptionAlgorithm algorithm = pxeaTEA2);
    void Encrypt(const QByteArray& passphrase, TPXEncryptionAlgorithm algorithm = pxeaTEA2);
    void Decrypt(std::span<const uint8_t> key, TPXEncryptionAlgorithm algorithm = pxeaTEA2);
    void Decrypt(const QByteArray& passphrase, TPXEncryptionAlgorithm algorithm = pxeaTEA2);

    // ---- Previews, transitions ----------------------------------------------------------------------------

    // False when the user cancelled. Bounds of -1 are those of the last time.
    bool DoPreviews(TPreviewEffects effects, bool resizeable = true, int formWidth = -1, int formHeight = -1,
                    int formLeft = -1, int formTop = -1);
    bool DoPreviews(TPreviewEffects effects, TPXImageEffect& target); // chooses, and leaves the image alone
    // Say what was applied; empty for nothing.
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
    // `progress` from 0 to 100.
    void CreateTransitionBitmap(float progress, TPXBitmap& target);
    void CreateTransitionBitmap(float progress, TBitmap& target);

private:
    enum class TUndoDirection : uint8_t { Undo, Redo };

    bool HasAttachment() const { return fView || fImageControl; }
    void OwnEmptyBitmap();
    void DropAttachments();
    void CopyViewToBitmap();
    // The bitmap to work on now: the view's current layer may have changed, and a TBitmap its size.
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

    TPXProgressEvent OwnProgress(); // OnProgress with this as the sender, whoever calls it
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
    // HasGoneOn: OnUndoRedo has saved, undone or redone a step, opened another picture or ended the view.
    enum class TAnswer : uint8_t { Restore, IsBack, HasGoneOn };
    TAnswer AskProgram(TPXUndoEntry& entry, TUndoDirection direction);
    [[nodiscard]] TControlScope HeldNotices(); // nobody hears of a change before the end of the scope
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

    bool fHasMissedChange = false; // the view has had another bitmap since an operation began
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
    int fForgottenId = 0;   // steps up to this one were of other pictures
    bool fIsUntold = false; // something has come back, and nobody has heard of it
    TPXUndoStore fUndoList;
    TPXUndoStore fRedoList;
    struct TListsBefore { // as they were before the newest step was saved
        TPXUndoStep Newest;
        TPXUndoStore Undo, Redo;
    };
    TListsBefore fListsBefore;

    // Their classes live higher up; the pointers know how to delete them.
    std::shared_ptr<TPXImageEffect> fIPDialogParams;
    std::shared_ptr<TPXTransitionEffects> fTransition;
    TPRPreviewsParams fPreviewsParams{prppShowResetButton, prppHardReset};
    TFont fPreviewFont;
    bool fPreviewFontEnabled = false;
    QString fFiltersInitialDir;
    QStringList fPreviewsLog;
};

}
