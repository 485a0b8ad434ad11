// The viewer: shows one picture, or a stack of layers, and lets the user work with it.
//
// By subject, and the file of each:
//   construction, image access, messages     pixolanview.cpp
//   layout and `Update`                      layout/view_layout.cpp
//   zoom, fitting                            layout/view_zoom.cpp
//   scrolling, wheel                         layout/view_scroll.cpp
//   smooth zooming and scrolling             layout/view_smooth.cpp
//   screen and picture coordinates           layout/view_mapping.cpp
//   painting the window                      painting/view_paint.cpp, painting/view_overlays.cpp
//   painting the back buffer                 painting/view_render.cpp, painting/view_backdrop.cpp
//   which parts a change paints again        painting/view_changes.cpp
//   cursors                                  input/view_cursors.cpp
//   functions of mouse and keys              input/view_interaction.cpp
//   mouse                                    input/view_mouse.cpp
//   modifier keys of selecting               input/view_mouse_selecting.cpp
//   keys                                     input/view_keys.cpp, input/view_shortcuts.cpp
//   pen, touch                               input/view_pen.cpp, input/view_gestures.cpp
//   the tools, and which of them are on      tools/view_tools.cpp
//   the stack of layers                      layers/view_layers.cpp
//   inserting layers                         layers/view_layers_inserting.cpp
//   colours of layers                        layers/view_layers_colors.cpp
//   removing and arranging layers            layers/view_layers_editing.cpp
//   selecting and finding layers             layers/view_layers_selection.cpp
//   moving, sizing, aligning many layers     layers/view_layers_geometry.cpp
//   boxes and grips of layers                layers/view_layer_boxes.cpp
//   layers file, importing                   layers/view_layers_file.cpp
//   merging layers                           layers/view_layers_merge.cpp
//   converting layers                        layers/view_layers_convert.cpp
//   layers made from existing content        layers/view_layers_create.cpp
//   editing text in place                    layers/view_text_editor.cpp
//   selecting shapes                         selection/view_selection.cpp
//   selecting by content                     selection/view_selection_content.cpp
//   moving and resizing the selection        selection/view_selection_editing.cpp
//   measuring the selection                  selection/view_selection_measures.cpp
//   showing the selection                    selection/view_selection_outline.cpp
//   saving the selection                     selection/view_selection_files.cpp
//   alpha channel, the selected area         selection/view_alpha.cpp
//   rulers                                   rulers/view_rulers.cpp
//   IO and processing                        services/view_components.cpp
//   a document in place of the picture       services/view_document.cpp
//   transitions                              services/view_transitions.cpp
//   playing, post frames                     services/view_frames.cpp
//   video                                    services/view_video.cpp
//   state                                    services/view_state.cpp
//   navigator                                services/view_navigator.cpp
//   what undo steps keep besides the content services/view_undo.cpp
//   menus, toolbar, dialogs                  services/view_menus.cpp
//   hints, scale                             services/view_services.cpp
//
// A handler of an event may change the layers, and may destroy the view: see `platform/events.h`. Handlers
// that are called during painting (OnPaint, OnDraw...) must use `deleteLater` for that, as Qt needs the
// widget until it is painted.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include <QStringList>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/toolbar_events.h"
#include "io/component/attached_view.h"
#include "io/component/io_types.h"
#include "io/printing/printing_types.h"
#include "layers/model/layer_host.h"
#include "layers/pxxLayers.h"
#include "platform/controls/timer.h"
#include "processing/component/operation_codes.h"
#include "viewer/layout/coordinate_tables.h"
#include "viewer/layout/pinned_point.h"
#include "viewer/painting/shown_layers.h"
#include "viewer/pxview.h"
#include "viewer/pxxUserInteractions.h"

class QMenu;

namespace pixolan {

class TKeptBackground;
class TLayerMouse;
class TPixolanIO;
class TPXMediaFoundationSourceReader;
class TPixolanProc;
class TPixolanViewHoverToolbar;
class TPXBrushToolInteraction;
class TPXButtonInteraction;
class TPXCanvas;
class TPXCloneToolInteraction;
class TPXCropToolInteraction;
class TPXEdit;
class TPXRichEdit;
class TPXFileDragDrop;
class TPXFillToolInteraction;
class TPXLayerCreateInteraction;
class TPXLayerPointsInteraction;
class TPXMask;
class TPXPane;
class TPXPdfViewer;
class TPXRetouchToolInteraction;
class TPXRotateToolInteraction;
class TPXTransformToolInteraction;
class TPXTransitionEffects;
class TPXTransitionParams;
class TPXVectorizedSelection;
class TPXViewDocument;
class TPXViewRulerParams;
class TSelectionMouse;
class TStream;
struct TFax;
struct TPXBackground;
struct TPXPostFramesTarget;
struct TPXUndoEntry;
struct TMergeSettings;
struct TPausedPainting;
struct TStoredSelection;
struct TTypedText;
struct TViewTransition;
enum TPXUndoSource : uint8_t;
enum TPXTransitionType : uint8_t;
enum TPXPanZoomType : uint8_t;

// Coordinates of the mouse, events and selections are client pixels unless a method says otherwise; zooms are
// percent. Layer 0 is the picture itself. Layer indexes of many methods may also be one of these.
inline constexpr int pxliSelected = -2; // the selected layers, or the current one
inline constexpr int pxliAll = -3;

class TPixolanView : public TPXView, public TPXAttachedView, public TPXLayerHost, public IPXBitmapOwner {
public:
    explicit TPixolanView(QWidget* parent = nullptr);
    ~TPixolanView() override;

    // ---- Image access -------------------------------------------------------------------------------------

    // Returns the bitmap of the current layer, or of layer 0 when the current one isn't an image layer. Waits
    // for pictures that are being loaded.
    TPXBitmap* PXBitmap();
    bool IsPXBitmapValid(bool forceImage = false);
    // Returns the same bitmap as a TBitmap, and switches LegacyBitmap on.
    TBitmap* Bitmap();
    TBitmap* GetBitmap() override { return Bitmap(); }
    bool LegacyBitmap() const override { return fLegacyBitmap; }
    void SetLegacyBitmap(bool legacy);
    TPXBitmap* GetPXBitmap() override;
    // Makes the current layer show a bitmap that belongs to the caller. Null gives the layer a bitmap of its
    // own again.
    void SetExternalBitmap(TPXBitmap* bitmap);
    int PXBitmap_Width();
    int PXBitmap_Height();

    // Fills the picture with the background colour; `Blank` also makes it 1 x 1.
    void Clear();
    // Unless `keepsFile` is set, the next picture in the view belongs to no file. An undo step may lead back
    // to the file.
    void Blank(bool keepsFile = false);
    void ClearAll();
    bool IsEmpty(bool quickCheck = false);
    bool HasPicture() const override { return fImageHasContent; }
    void Assign(TPixolanView& source);
    void Assign(const TPXBitmap& source);
    void Assign(TBitmap& source);
    void Assign(const QImage& source);
    void MoveContentTo(TPixolanView& destination);
    bool Modified();
    void SetModified(bool modified) override;
    void FileMayHaveChanged() override { fSavedContent.reset(); }
    // `changeSource` is a TPXImageChange.
    void ImageChange(int changeSource) override;
    void ImageChange() override { ImageChange(pxicReplaced); }
    // Does the same as `Update` and `ImageChange`. A picture that a handler opens meanwhile doesn't count as
    // modified.
    void UpdateChanged(int changeSource, bool bringsPicture = true);
    void PictureLoaded() override;
    void PictureGone(); // like PictureLoaded, but without a new picture
    std::function<void(TPixolanView&)> OnImageChange;
    std::function<void(TPixolanView&, int changeSource)> OnImageChangeEx;

    TColor Background() override { return fBackground; }
    void SetBackground(TColor color) override;
    // The background outside the picture; clNone: the same as inside.
    TColor BackgroundOuter() const { return fBackgroundOuter; }
    void SetBackgroundOuter(TColor color);

    // ---- Cursors ------------------------------------------------------------------------------------------

    static constexpr TCursor DefaultCursor = 1785;
    TCursor Cursor() const { return fCursor; }
    void SetCursor(TCursor cursor);
    bool AutoCursors = true;
    // The cursor lasts until `RestoreCursor`. With `onMouseDown` it is shown on the whole screen.
    void SetTempCursor(TCursor cursor, bool onMouseDown);
    void SetTempCursor_Sizing(double gripAngle); // degrees, 0 is the top, clockwise
    void SetTempCursor_Rotation(int x, int y, int centerX, int centerY);
    void RestoreCursor();
    bool IsCursorCustom() const;
    // A shape around the mouse in place of a cursor.
    TPXCursorShape ZoneCursor() const { return fZoneCursor; }
    void SetZoneCursor(TPXCursorShape shape);
    int ZoneCursorSize() const; // width * 10000 + height when they differ
    void SetZoneCursorSize(int size);
    void SetZoneCursorBitmap(const TPXBitmap* bitmap);
    void SetTempZoneCursor(TPXCursorShape shape, int width, int height = 0);
    std::function<void(TPixolanView&, TCursor& cursor)> OnSetCursor;

    // ---- Layout -------------------------------------------------------------------------------------------

    void Update() override;
    void UpdateNoPaint();
    void UnlockUpdateEx(); // doesn't update the view
    // Locks updates until the end of the scope, and doesn't update the view then. Changes are reported by the
    // next update.
    [[nodiscard]] TControlScope HeldNotices();
    virtual void UpdateExtents();
    bool IsInUpdate() const { return fUpdating; }
    TPXHAlign ImageHorizAlignment() const { return fImageHorizAlignment; }
    void SetImageHorizAlignment(TPXHAlign alignment);
    TPXVAlign ImageVertAlignment() const { return fImageVertAlignment; }
    void SetImageVertAlignment(TPXVAlign alignment);
    bool Center() const { return fImageHorizAlignment == pxhCenter && fImageVertAlignment == pxvCenter; }
    void SetCenter(bool center);
    TPXDisplayOptions DisplayOptions{pxdoMaintainAROnZoomSelect};

    // The control's client area without margins and rulers.
    int ViewAreaWidth() const;
    int ViewAreaHeight() const;
    TSize ViewClientSize() const;
    TRect AreaInsideRulers() const;
    // The place of the picture in the client area, and the size of its visible part.
    int OffsetX() const override { return fOffX; }
    int OffsetY() const override { return fOffY; }
    int ExtentX() const { return fExtX; }
    int ExtentY() const { return fExtY; }
    int IdealComponentWidth();
    int IdealComponentHeight();
    int IdealImageWidth();
    int IdealImageHeight();

    // ---- Zoom ---------------------------------------------------------------------------------------------

    // The zoom of square pixels. Others are enlarged to squares, so that a fax at 100 % keeps its size when
    // it is turned.
    double Zoom() const override { return fZoomX / PixelShape().X; }
    void SetZoom(double percent) override;
    // With `resetViewY`, a document goes back to the top of its page.
    void ChangeZoom(double percent, bool resetViewY) { ChangeZoom(TAxis::Both, resetViewY, true, percent); }
    double ZoomX() const override { return fZoomX; }
    void SetZoomX(double percent);
    double ZoomY() const override { return fZoomY; }
    // Height / width of the picture's pixels: 2 in many faxes.
    double PixelHeight() const { return fPixelHeight; }
    void SetZoomY(double percent);
    // With `fitAndFullOnly`, the only steps are the fitting zoom and 100 %.
    void ZoomIn(bool fitAndFullOnly = false, int x = -1, int y = -1);
    void ZoomOut(bool fitAndFullOnly = false, int x = -1, int y = -1);
    // The point keeps its place, or moves to the centre if `center` is set.
    void ZoomAt(int x, int y, double zoom, bool center);
    void ZoomSelection(bool aspectRatio);
    TResampleFilter ZoomFilter() const { return fZoomFilter; }
    void SetZoomFilter(TResampleFilter filter);
    bool DelayZoomFilter = false;
    // The outline of the selection is only drawn when the view has come to rest.
    void RestartSelStable(bool settled);
    bool IsSelStable() const { return fSelStable == 0; }
    int DelayZoomTime = 4; // ticks of 210 ms until a moved picture is drawn with its filter

    void Fit(bool stretchSmall = true, double cropping = 0);
    void Stretch();
    void FitToWidth();
    void FitToHeight();
    double GetIdealZoom(double cropping = 0);
    TDPoint GetIdealZoomXY(bool ignoreScrollBars);
    double GetIdealZoom(bool canStretch, bool canShrink, TPXFitMode fitMode);
    // The next `Update` also fits a picture that is already shown.
    bool AutoFit() const { return fAutoShrink && fAutoStretch; }
    void SetAutoFit(bool fit);
    bool AutoShrink() const { return fAutoShrink; }
    void SetAutoShrink(bool shrink);
    bool AutoStretch() const { return fAutoStretch; }
    void SetAutoStretch(bool stretch);
    TPXFitMode FitMode() const { return fFitMode; }
    void SetFitMode(TPXFitMode mode);
    double FitCropping() const { return fFitCropping; }
    void SetFitCropping(double cropping);

    // ---- Scrolling ----------------------------------------------------------------------------------------

    // The origin, in pixels of the zoomed picture.
    int ViewX() const override { return fViewX; }
    int ViewY() const override { return fViewY; }
    void SetViewX(int x) override;
    void SetViewY(int y) override;
    void SetViewXY(int x, int y);
    TPoint GetMaxViewXY();
    TPoint GetMinViewXY(bool allowNegative);
    bool CanScroll();
    void CenterImage();
    TRect VisibleBitmapRect(); // pixels of the picture
    void SetVisibleBitmapRect(const TRect& rect);
    bool DoVertScroll(TPXScrollCommand command, int position);
    bool DoHorizScroll(TPXScrollCommand command, int position);
    void MouseWheelScroll(int direction, int x, int y) override;
    double MouseScrollRate = 1;

    // ---- Screen and picture coordinates -------------------------------------------------------------------
    //
    // With `currentLayer` the methods use pixels of the current layer's own bitmap, unless that is turned.
    // For any other layer, use the layer's own methods.

    int XScr2Bmp(int x, bool currentLayer = false) override;
    int YScr2Bmp(int y, bool currentLayer = false) override;
    int XBmp2Scr(int x, bool currentLayer = false) override;
    int YBmp2Scr(int y, bool currentLayer = false) override;
    TRect RectBmp2Scr(const TRect& rect);
    TRect RectScr2Bmp(const TRect& rect);
    // Returns the part of the picture that is shown (Src), and its place in the back buffer (Dst).
    TPXDrawingInfo GetRenderRectangles();
    void UpdateSourceAndTables();
    TRect GetViewAreaRect() const;
    // Returns the corner of the picture, or of all the pages of a document, in client pixels.
    TPoint TopLeftCorner() const;
    // Returns the corner of the picture, or of a document's current page, in client pixels.
    TDPoint PictureCorner() const override;

    // ---- Painting -----------------------------------------------------------------------------------------

    TBitmap& BackBuffer();
    // Called when the picture has been painted into the back buffer, before it reaches the window.
    std::function<void(TPixolanView&)> OnDrawBackBuffer;
    // The handler draws on the window, over the picture.
    std::function<void(TPixolanView&, TCanvas&, const TRect&)> OnDrawCanvas;
    std::function<void(TPixolanView&)> OnPaint;
    std::function<void(TPixolanView&, TCanvas&, const TRect&, bool& handled)> OnDrawBackground;
    std::function<void(TPixolanView&, TPXBitmap& dest, int layer, const TRect& box)> OnDrawLayer;
    // Isn't called again for a layer that keeps its rendering (see LayersCaching). When the handler is to
    // draw something else, call the layer's InvalidateCache.
    std::function<void(TPixolanView&, TPXBitmap& rendering, int layer)> OnBeforeDrawLayer;

    // Ms after which painting the window pauses, so that it answers while thousands of layers are painted.
    // The upper ones follow in further steps, until something changes. -1 (never) suits constant changes.
    int LongestPainting = 500;
    bool IsPaintingPaused() const { return fPausedPainting != nullptr; }

    void PaintRect(const TRect& rect);
    // `dest` has the client size. Without `updateRect` all of it is painted.
    virtual void PaintToEx(TPXBitmap& dest, const TRect* updateRect, bool drawBackground, bool drawGadgets);
    virtual void AfterLayerPaint(int /*layer*/, TPXBitmap& /*dest*/, const TRect* /*updateRect*/) {}
    // A size of -1 is that of the control.
    void DrawBackgroundToCanvas(TCanvas& canvas, int width = -1, int height = -1);
    // Draws the visible part of the picture.
    void DrawTo(TCanvas& canvas);
    void DrawTo(TPXBitmap& dest);
    TRect PaintZoneCursor(TCanvas& canvas, TPXCursorShape shape, TPoint center, TSize size, bool crossHair,
                          TPXBitmap* cursorBitmap);

    TPXGridKind DisplayGridKind() const { return fDisplayGridKind; }
    void SetDisplayGridKind(TPXGridKind kind);
    TPXGridKind EffectiveGridKind() const;
    int DisplayGridLyr() const { return fDisplayGridLyr; } // -1: the current layer
    void SetDisplayGridLyr(int layer);
    TPoint HighlightedPixel() const { return fHighlightedPixel; } // (-1, -1): none
    void SetHighlightedPixel(TPoint pixel);
    TColor HighlightedPixelColor = clRed;
    // How to show the parts of layers that lie outside layer 0.
    TPXSoftCropMode SoftCrop() const { return fSoftCrop; }
    void SetSoftCrop(TPXSoftCropMode mode);
    int SoftCropValue() const { return fSoftCropValue; }
    void SetSoftCropValue(int value);

    // ---- What the mouse and the keys do -------------------------------------------------------------------

    TPXMouseInteract MouseInteractGeneral() const { return fMouseInteractGeneral; }
    virtual void SetMouseInteractGeneral(TPXMouseInteract interact);
    TPXMouseInteractLayers MouseInteractLayers() const { return fMouseInteractLayers; }
    virtual void SetMouseInteractLayers(TPXMouseInteractLayers interact);
    void RestorePrevMouseInteract();
    TPXVKeyInteract KeyInteract() const { return fKeyInteract; }
    virtual void SetKeyInteract(TPXVKeyInteract interact) { fKeyInteract = interact; }
    virtual void ShiftMouseCoords(int dx, int dy);
    TPXShiftLock ShiftKeyLock; // keys that count as held
    bool ForceALTkey() const { return ShiftKeyLock.Has(pxssAlt_MaintainAR); }
    void SetForceALTkey(bool held) {
        held ? ShiftKeyLock.Include(pxssAlt_MaintainAR) : ShiftKeyLock.Exclude(pxssAlt_MaintainAR);
    }
    bool EnableShiftKey = true;
    TPXInteractionState InteractionState() override;
    // Scrolls one step, unless the last one was less than `scrollInterval` milliseconds ago. While the button
    // is held, the drag then goes on at that pace. Returns true when the view has scrolled.
    bool AutoScrollTowardCursor(int scrollInterval);
    static constexpr int AutoScrollInterval = 200;
    bool IsEditingSelection() const;
    bool IsPointInsideSelection(int x, int y);
    void LayersProcessKeyDown(uint16_t& key, TShiftState shift, bool allowDelete, bool allowArrange,
                              bool allowTextChanges);
    bool Seek(TPXIOSeekDestination destination, bool navigateLayers);
    bool CanSeek(TPXIOSeekDestination destination, bool navigateLayers);
    std::function<void(TPixolanView&, int charCode, TShiftState, bool& handled)> OnSpecialKey;
    std::function<void(TPixolanView&, uint32_t key, uint32_t keyData, bool keyDown)> OnVirtualKey;
    std::function<void(TPixolanView&, int x, int y, int layer, const QString& url)> OnClickLink;

    // ---- Tools --------------------------------------------------------------------------------------------
    //
    // Each tool is made on its first use. The headers of the tools are in tools/ and brushes/.

    TPXUserInteractionList& InteractionList() { return fInteractionList; }
    void CancelTools() { fInteractionList.CancelTools(); }
    bool EnactCurrentTool() { return fInteractionList.EnactCurrentTool(); }
    TPXCropToolInteraction& CropTool();
    TPXCropToolInteraction& CropToolInteraction() { return CropTool(); }
    TPXTransformToolInteraction& TransformTool();
    TPXBrushToolInteraction& BrushTool();
    TPXRetouchToolInteraction& RetouchTool();
    TPXCloneToolInteraction& CloneTool();
    TPXRotateToolInteraction& RotateTool();
    TPXFillToolInteraction& FillTool();
    TPXLayerCreateInteraction& LayerCreateTool();
    TPXLayerPointsInteraction& LayerPointsTool();
    TPXButtonInteraction& ButtonParams();
    TPXPdfViewer& PdfViewer(); // pdf/pdf_viewer.h
    bool IsAnyCursorToolEnabled() const;
    bool IsPdfViewerEnabled() const;
    bool BrushShowPropertiesDialog(bool applyAll);
    // The meaning of `info` depends on the event.
    std::function<void(TPixolanView&, TPXUserInteractionEvent, int info)> OnUserInteraction;
    // Called at every step of a measurement. The handler may choose other units.
    std::function<void(TPixolanView&, TPXMeasureType, TPXLayer&, double value, TPXUnits& units)> OnMeasure;
    // The handler applies the effect of pxrmCustom. The bitmap must keep its size.
    std::function<void(TPixolanView&, TPXBitmap&)> OnCustomRetouch;
    TPXVButtonClickEvent OnButtonClick;
    TPXVButtonStateEvent OnButtonState;

    // ---- The stack of layers ------------------------------------------------------------------------------

    int LayersCount() override { return int(fLayers.size()); }
    TPXLayer& GetLayer(int index) override;
    TPXLayer* CurrentLayer();
    int LayersCurrent() override { return fLayersCurrent; }
    void SetLayersCurrent(int index) { SetLayersCurrentEx(index, false, false, true); }
    bool SetLayersCurrentEx(int index, bool userAction, bool deselectOthers, bool doUpdate);
    TPXLayer& FirstSelectedLayer();
    bool IsLayerTransforming() const override;
    int LayersNameToIndex(const QString& name, bool matchCase);
    TDRect LayersRectD(bool selectedOnly, bool excludeLayer0);
    TPXRectangle LayersRect(bool selectedOnly, bool excludeLayer0) override;
    int MaxLayerWidth();
    int MaxLayerHeight();
    bool IsLayerEditingMode() override;
    bool LayerEditingMode() const override { return fLayerEditingMode; }
    void SetLayerEditingMode(bool editing);
    bool LayersFastDrawingActive();
    int LayerSnapPos(double position);
    void LayersCacheReset(int index);

    TPXLayerOptions LayerOptions() const override { return fLayerOptions; }
    void SetLayerOptions(TPXLayerOptions options);
    bool AutoFixRotationBorders() const { return fLayerOptions.Has(loAutoFixBorders); }
    void SetAutoFixRotationBorders(bool fix) {
        const TPXLayerOptions option{loAutoFixBorders};
        SetLayerOptions(fix ? fLayerOptions + option : fLayerOptions - option);
    }
    QStringList& LayerDefaults(); // for new layers: "PXLP_LineWidth=4" (layers/model/property_names.h)
    bool LayersCropped() const override { return fLayersCropped; }
    void SetLayersCropped(bool cropped);
    bool LayersDrawBox() const { return fLayersDrawBox; }
    void SetLayersDrawBox(bool draw);
    // How many layers, from the lowest up, always keep their rendering; -1: all. The others keep it while
    // there is plenty of memory, and while layers are dragged.
    int LayersCaching() const override { return fLayersCaching; }
    void SetLayersCaching(int caching);
    bool LayersFastOutput() const override { return fLayersFastOutput; }
    void SetLayersFastOutput(bool fast) { fLayersFastOutput = fast; }
    // Pictures that are smaller in both directions aren't shown.
    int MinBitmapSize() const { return fMinBitmapSize; }
    void SetMinBitmapSize(int size) { fMinBitmapSize = size; }
    bool ShowsLayer(const TPXLayer& layer) const override;
    int LayersRotateStep() const override { return fLayersRotateStep; } // degrees
    void SetLayersRotateStep(int step) { fLayersRotateStep = step; }
    TPXTextRotateMode LayersTextRotateMode() const override { return fLayersTextRotateMode; }
    void SetLayersTextRotateMode(TPXTextRotateMode mode) { fLayersTextRotateMode = mode; }
    bool LayersSelectConstrains = true;
    int LayersSnapDist = 10;
    TResampleFilter LayersMergeFilter = rfLanczos3;
    TPXAntialiasMode LayersRotationFilter = pxrFast;
    bool LayersRotationUseFilterOnPreview = true;
    TPXLayersResizeAspectRatio LayersResizeAspectRatio = pxarALTKey;
    TPXLayersFastDrawing LayersFastDrawing = pxfDelayed;
    TPXAutoClosePolylines LayersAutoClosePolylines = pxcmOnNearFinish;
    int LayersCurvePoints = 30;

    std::function<void(TPixolanView&, int layer, TPXLayerEvent)> OnLayerNotify;
    std::function<void(TPixolanView&, int layer, TPXLayerEvent)> OnLayerNotifyEx;
    std::function<void(TPixolanView&, int layer, TPXLayerKind)> OnNewLayer;
    std::function<void(TPixolanView&, TPXLayer*)> OnLayerSelectionChange;
    virtual void DoLayerNotify(int layer, TPXLayerEvent event);
    virtual void DoNewLayer(int layer, TPXLayerKind kind);

    // Adding, removing and arranging layers. Methods that insert return the new index, or -1 when a picture
    // is empty or can't be read.
    struct TNewLayer {
        TPXLayerKind Kind = pxlkImage;
        int PosX = -1; // -1: chosen by the view
        int PosY = -1;
        int Width = -1; // below 1: given by the bitmap or the kind
        int Height = -1;
        TPXBitmap* SrcBitmap = nullptr;
        bool DoCopyBitmap = true; // false: the layer takes the pixels, and the bitmap is then empty
        bool DoSaveUndo = false;
        bool AssignDefaults = true;
        bool SelLayer = true;
        double PixelHeight = 1; // height / width of the bitmap's pixels: 2 for a fax; 0: as in the picture
        TFax* Fax = nullptr;    // gets the old picture if the layer may be given up
    };
    int LayersInsertEx(int position, const TNewLayer& layer);
    int LayersAddEx(const TNewLayer& layer);
    int LayersInsert(int position, TPXLayerKind kind, int posX = -1, int posY = -1, int width = -1,
                     int height = -1);
    int LayersInsert(int position, TPXLayerKind kind, const TRect& rect);
    int LayersInsert(int position, int width, int height, TPXPixelFormat format, int posX = -1,
                     int posY = -1);
    int LayersInsert(int position, const QString& fileName, int posX = -1, int posY = -1, int width = -1,
                     int height = -1);
    // Without `doCopy` the layer takes the bitmap's pixels, and the bitmap is empty afterwards.
    int LayersInsert(int position, TPXBitmap& bitmap, int posX = -1, int posY = -1, int width = -1,
                     int height = -1, bool doCopy = true);
    int LayersInsert(int position, TPXLayer& layer, int posX = -1, int posY = -1, int width = -1,
                     int height = -1);
    int LayersInsert(int position, TPoint start, TPoint end, TColor lineColor, int lineWidth);
    int LayersInsert(int position, std::span<const TPoint> points, bool closePolygon, TColor lineColor,
                     int lineWidth, TColor fillColor);
    // `coordinates` are x0, y0, x1, y1, ...
    int LayersInsert(int position, std::span<const int> coordinates, bool closePolygon, TColor lineColor,
                     int lineWidth, TColor fillColor);
    int LayersInsert(int position, TPXShape shape, int posX = -1, int posY = -1, int width = -1,
                     int height = -1);
    int LayersInsert(int position, TPXShape shape, const TRect& rect, TColor borderColor, int borderWidth,
                     TColor fillColor);
    int LayersInsert(int position, const QString& text, int fontSize, TColor fontColor,
                     const QString& fontName, TFontStyles fontStyle, int posX = -1, int posY = -1);
    struct TGradientMask {
        int StartOpacity = 0;
        int EndOpacity = 255;
        TPXGDIPlusGradient Gradient = gpgHorizontal;
        TPXShape Shape = pxsRectangle;
        bool Inverted = false;
    };
    int LayersInsert(int position, const TGradientMask& mask, int posX = -1, int posY = -1, int width = -1,
                     int height = -1);
    // Inserts a layer on top. The arguments are those of LayersInsert after the position.
    template <typename First, typename... Rest>
    requires(!std::same_as<std::remove_cvref_t<First>, TGradientMask>) int LayersAdd(First&& first,
                                                                                     Rest&&... rest) {
        fInteractionList.LeaveTools();
        return LayersInsert(LayersCount(), std::forward<First>(first), std::forward<Rest>(rest)...);
    }
    int LayersAdd(const TGradientMask& mask, int posX = -1, int posY = -1, int width = -1, int height = -1);
    virtual void LayersRemove(int layer, bool swapBackgroundProps = false);
    void LayersRemoveEx(int layer, bool saveUndo, bool callLayerNotify, bool swapBackgroundProps,
                        bool updateSelection, int operation = pxopRemoveLayer);
    void LayersClear(bool clearLayer0); // stores no undo step
    // These numbers can be given as `newIndex`.
    static constexpr int ToBottom = -9, OneDown = -8, OneUp = -7, ToTop = -6;
    void LayersArrange(int layer, int newIndex, bool swapBackgroundProps) override;
    void LayersArrangeEx(int layer, int newIndex, bool saveUndo, bool callLayerNotify,
                         bool swapBackgroundProps);
    void LayersSetProperties(int layer, const QStringList& lines);
    void LayersSetProperties(int layer, const QString& name, const QString& value);
    void LayersSetPropertiesEx(int layer, const QStringList& lines, bool saveUndo, const QString& undoText);
    // Saves an undo step if `LayerOptions` has `who` and the processing component saves steps by itself.
    void SaveLayersUndo(TPXLayerOption who, TMsgLanguageWords caption, TPXUndoSource source,
                        TPXOperation operation);
    bool WantsLayersUndo(TPXLayerOption who);

    // Selecting and finding layers
    void LayersSelectAll(bool includeLocked);
    void LayersDeselectAll();
    void LayersSelectRange(const TRect& screenRect);
    int LayersSelCount(bool countBackgroundLayer);
    TPXArrayOfInteger LayersSelectedList();
    void SetLayersSelectedList(const TPXArrayOfInteger& layers);
    void LayersSelectByGroupIndex(int groupIndex, bool select, bool userAction) override;
    void LayersSelectMaskOfLayer(int layer, bool select, bool userAction);
    // Selects a layer as a click on it does. Returns the layer that is selected then, or -1.
    static constexpr int PreviousLayer = -9997, NextLayer = -9998;
    int SelectLayerByUser(int layer, TShiftState shift);
    void LayersGroup(bool selectedOnly);
    void LayersUngroup(bool selectedOnly);
    int FindLayer(const QString& propertyName, const QString& value, bool selectLayer);
    int FindLayerAt(int x, int y, bool selectablesOnly, bool selectTransparent);
    QString FindLayerHintAt(int x, int y);
    int FindLayerLinkAt(int x, int y, bool onlyIfClickable);
    struct TFoundPoint {
        int Layer = -1;
        int Point = -1;
        int PointBeforeLine = -1;
    };
    TFoundPoint FindLayerPointAt(int x, int y, int layer, bool checkIntraLines, bool checkInsideLayer);

    // Changing all layers, or all selected ones. LayersRepositionAll stores no undo step.
    void LayersRepositionAll(int moveX, int moveY, bool selectedOnly, bool sizing, bool keepRelativePos);
    void LayersRotateAll(double degrees, bool selectedOnly, bool fixRotations);
    void LayersSizeAll(double horizontal, double vertical, bool selectedOnly, bool fixSizes,
                       bool scalePosition);
    std::function<void(TPixolanView&, int layer, TPXLayerEvent, double& posX, double& posY, double& width,
                       double& height)>
        OnLayerMoveSize;

    // Boxes and grips of layers
    void SetLayersBoxStyle(TPenStyle style, TPenMode mode, int width, TColor color);
    TPXGripStyle LayersGripStyle() const { return fLayersGripStyle; }
    void SetLayersGripStyle(const TPXGripStyle& style);
    // The grips are in the order of TPXGrip, from pxTopLeft on. All edges of a rectangle belong to its grip.
    // When there is no rotation grip, the left and right of the last rectangle are -1.
    using TGripRects = std::array<TRect, 10>;
    TGripRects GetLayerGripRects(int layer);
    TPXGrip GetCurrentLayerGripAt(int x, int y);
    TPXGrip GetCurrentLayerSideAt(int x, int y);
    struct TFoundGrip {
        TPXGrip Grip = pxNone;
        int Layer = -1;
    };
    TFoundGrip FindGripOfAnySelLayer(int x, int y, bool inclPointLayers);
    struct TNearestGrip {
        TPXGrip Grip = pxNone;
        double Distance = INT32_MAX;
    };
    TNearestGrip NearestLayerGrip(int layer, int x, int y);
    void DrawLayerPoints(TCanvas& canvas, int layer);
    std::function<void(TPixolanView&, TCanvas&, int layer)> OnDrawLayerBox;
    std::function<void(TPixolanView&, TPXBitmap&, int layer, int grip, const TRect&)> OnDrawLayerGrip;

    // Layers files. `version` and `compressionFormat` have the same meaning as in the records of the layers.
    void LayersSaveToStream(TStream& stream, int compressionFormat, bool selectedOnly, bool excludeLayer0,
                            bool excludeImageLayers, bool saveThumbnail, const TPXProgressEvent& progress,
                            int version = 13600);
    bool LayersLoadFromStream(TStream& stream, bool append, const TPXProgressEvent& progress = {});
    void LayersSaveToFile(const QString& fileName, int compressionFormat = -1);
    bool LayersLoadFromFile(const QString& fileName, bool append);
    int LayersImport(const QString& fileName, bool append, int pdfPage = -1);
    int LayersImport(TStream& stream, TIOFileType format, bool append, int pdfPage = -1);

    // Merging and converting
    void LayersMerge(int layer1, int layer2, bool removeUpperLayer);
    void LayersMerge(const TPXArrayOfInteger& layers); // an empty list stands for all
    void LayersMergeSelected(bool includeBackground);
    void LayersMergeTo(int layer1, int layer2, TPXBitmap& destination);
    void LayersMergeAll(bool alphaCompositing);
    void LayersDrawTo(TPXBitmap& destination, bool adjustBitmap);
    // Keeps the layers alive during work that calls handlers, which may remove layers.
    std::vector<std::shared_ptr<TPXLayer>> SharedLayers() const { return fLayers; }
    // Merges everything that is shown, and leaves the stack unchanged. The result has its place in the
    // picture. `goesOn` gets the progress in percent and returns false to stop; the result is then null.
    // `scale` is the number of its pixels for each pixel of the picture.
    std::unique_ptr<TPXImageLayer>
    MergedStack(TColor background, const std::function<bool(int percent)>& goesOn = {}, double scale = 1);
    // Returns one layer as it is shown, through its mask. If the result is only for a thumbnail, `thumbnail`
    // is the box for that, and the result has fewer pixels.
    std::unique_ptr<TPXImageLayer> MergedAlone(int layer, TSize thumbnail = {});
    // `thumbnail` has the same meaning as in MergedAlone.
    bool LayersSaveMergedTo(TPXBitmap& destination, bool fastOutput,
                            const std::function<bool(int percent)>& goesOn = {}, TSize thumbnail = {});
    bool LayersSaveMergedTo(const QString& fileName, bool fastOutput);
    bool LayersSaveMergedTo(TStream& stream, TIOFileType fileType, bool fastOutput);
    // For other ways to save the merged picture: `save` gets a component that has it. The view's own
    // component keeps its name and parameters. It reports the progress of all three ways, and can call them
    // off.
    bool LayersSaveMerged(bool fastOutput, const std::function<void(TPixolanIO&)>& save);
    struct TLayerConversion {
        TPXLayerKind DestType = pxlkImage;
        double QualityFactor = 1;
        bool CropAlpha = true;
        bool ConvertImages = false;
        bool DoSaveUndo = false;
        bool SmoothEdges = false;
        bool MakePolygons = false;
    };
    void LayersConvertLayersEx(int layer, const TLayerConversion& conversion);
    void LayersConvertToImageLayers(int layer, double qualityFactor = 1, bool cropAlpha = true,
                                    bool convertImages = false);
    void LayersFixSizes(int layer); // these three store no undo step
    void LayersFixBorders(int layer);
    void LayersFixRotations(int layer);
    // Makes the current layer upright, as an upright frame on the screen doesn't match the pixels of a turned
    // layer. The selection stays on its part of the picture. A turn is an undo step of its own.
    void MakeCurrentLayerUpright();
    bool IsCurrentLayerUpright() const; // neither turned nor mirrored; a drawn layer always is

    // Creating layers from existing content. Index -1 stands for the top. The methods return -1 when nothing
    // was created.
    int LayersCreateFromSelection(int index = -1);
    int LayersCreatePolylineFromSelection(int index = -1, bool closePolygon = true);
    int LayersCreateFromClipboard();
    int LayersCreateFromFile(const QString& fileName, int index = -1);
    int LayersCreateFromEdge(int x, int y, int tolerance, bool maxFilter, int index, bool checkAlpha);
    struct TTextPicture {
        QString Text;
        QString FontName;
        int FontSize = 12;
        TColor FontColor = clBlack;
        TFontStyles Style;
        bool AddShadow = false;
        int BlurRadius = 0;
        int ShadowOffset = 0;
        int Angle = 0;
        bool AntiAlias = true;
    };
    int LayersCreateFromText(const TTextPicture& text);
    int LayersCreateFromAlpha();
    void LayersCopyToAlpha(int destLayer); // stores no undo step
    void LayersCropBackground(bool selectedOnly, int fillAlpha, bool allowReduce, bool allowEnlarge);
    void LayersAlign(TPXAlignLayers alignment, int layer);
    bool LayersShowPropertiesDialog(int layer);
    bool LayersNewLayerDialog(TPXLayerKind kind, bool promptForImage, int insertPos = -1);

    // Editing text in place
    void LayersActivateTextEditor(int layer) override;
    void LayersCancelEditor(bool saveChanges);
    // Ends typing and drawing before the picture is saved, so that their result belongs to it. Removes a text
    // that is still empty.
    void FinishEditing();
    QWidget* LayersTextEditor();
    void PositionTextEditor(bool setFont);
    int TextEditingLayer() const override { return fTextEditingLayer; }
    std::function<void(TPixolanView&, uint16_t& key, TShiftState)> OnTextEditorKeyDown;
    std::function<void(TPixolanView&, int layer, QWidget* editor)> OnActivateTextEditor;
    std::function<void(TPixolanView&, int layer, QWidget* editor)> OnDeactivateTextEditor;

    // ---- Selections ---------------------------------------------------------------------------------------

    bool Selected() const { return fSelected; }
    // The mask has the picture's size, even while nothing is selected.
    TPXMask& SelectionMask() { return *fSelectionMask; }
    // The selection's box in pixels of the picture, with its right column and bottom row.
    int SelX1();
    int SelY1();
    int SelX2();
    int SelY2();
    // Returns the whole picture when nothing is selected. The rectangle is set in client pixels, but returned
    // in pixels of the picture.
    TPXRectangle SelectedRect();
    void SetSelectedRect(const TPXRectangle& clientRect);
    TPXSelectionBase SelectionBase = pxsbClientArea;
    // Column `x2` and row `y2` aren't selected, unlike in `TPixolanProc::Crop`.
    virtual void Select(int x1, int y1, int x2, int y2, TPXSelOp op = pxspReplace);
    void Select(const TRect& rect, TPXSelOp op = pxspReplace);
    void SelectEllipse(int centerX, int centerY, int width, int height, TPXSelOp op = pxspReplace);
    void SelectRoundRect(const TRect& rect, int roundWidth, int roundHeight, TPXSelOp op = pxspReplace);
    void SelectShape(const TRect& rect, TPXShape shape, int angle, int modifier, TPXSelOp op = pxspReplace);
    void SelectMagicWand(int x, int y, TPXSelOp op = pxspReplace, bool checkAlpha = false);
    void SelectColors(TRGB startColor, TRGB endColor, TPXSelOp op = pxspReplace);
    void SelectColors(TRGB color, TPXSelOp op = pxspReplace);
    void SelectColorIndex(int colorIndex, TPXSelOp op = pxspReplace);
    void SelectNonAlpha(TPXSelOp op = pxspReplace);
    void SelectChromaKey(TPXSelOp op = pxspReplace);
    void SelectChromaKey(int keyPixelX, int keyPixelY, TPXSelOp op = pxspReplace);
    void SelectCustom(); // to be called when the caller has changed the mask
    virtual void AddSelPoint(int x, int y);
    void AddSelCurve(int endX, int endY, double radiusMult, int pointCount);
    void DelLastSelPoint();
    void AddSelBreak();
    void CloseOpenPolygon(); // the polygon that the user is drawing click by click
    virtual void BeginSelect();
    virtual void EndSelect();
    void Deselect();
    void InvertSelection();
    void MoveSelection(int moveX, int moveY, bool sizing);
    TPoint GetPolySel(int index);
    int PolySelCount();
    std::vector<TPoint> PolySelPoints();
    TPXGrip GetGripAt(int x, int y);
    TRect SelectionScreenBox(); // in client pixels
    // Returns 0 for a free selection, 1 rectangle, 2 ellipse, 3 rounded rectangle, 10 any other shape.
    int SelectionType();
    double CalcSelectionArea(TPXUnits units);
    double CalcSelectionLen(TPXUnits units);
    TPoint CalcSelectionCentroid();
    int SelectionMaskDepth() const { return fSelectionMaskDepth; }
    void SetSelectionMaskDepth(int depth);
    int SelectionIntensity() const { return fSelectionIntensity; }
    void SetSelectionIntensity(int intensity);
    void MakeSelectionFeather(double radius);
    void MakeSelectionAntiAliased(TResampleFilter filter);
    TPXSelectionOptions SelectionOptions() const { return fSelectionOptions; }
    void SetSelectionOptions(TPXSelectionOptions options);
    bool VisibleSelection() const { return fVisibleSelection; }
    void SetVisibleSelection(bool visible);
    virtual void DrawSelectionGrid(int x1, int y1, int x2, int y2);
    // -1: free, 0: a fixed size, -2: a smallest size, above 0: width / height as it is seen.
    double SelectionLockAspectRatio() const { return fSelectionLockAspectRatio; }
    void SetSelectionLockAspectRatio(double ratio);
    double SelectionAspectRatio() const; // height / width
    void SetSelectionAspectRatio(double ratio);
    int SelectionAbsWidth = 100;
    int SelectionAbsHeight = 100;
    int SelectionGridWidth = 1;
    int SelectionGridHeight = 1;
    int SelectionGridSize() const { return std::max(SelectionGridWidth, SelectionGridHeight); }
    void SetSelectionGridSize(int size) { SelectionGridWidth = SelectionGridHeight = size; }
    int SelectionRounding = 0;
    TPXShape SelectionShape = pxsRectangle;
    TColor SelColor1() const { return fSelColor1; }
    void SetSelColor1(TColor color);
    TColor SelColor2() const { return fSelColor2; }
    void SetSelColor2(TColor color);
    void SetSelectionMarkOuterStyle(int alpha, TColor color, bool liveUpdate);
    bool DelayDisplaySelection = true;
    // Above 0: the interval of the outline's timer in milliseconds. Below 0: the share of time for drawing
    // the outline, in percent.
    int DelayTimer() const { return fDelayTimer; }
    void SetDelayTimer(int value);
    bool MagicWandMaxFilter = false;
    TPXMagicWandMode MagicWandMode = pxwInclusive;
    int MagicWandTolerance = 15;
    int MagicWandSize = 1;
    TPXChromaKeyOptions ChromaKeyOptions;
    TPXGripStyle SelectionGripStyle() const { return fGripStyle; }
    void SetSelectionGripStyle(const TPXGripStyle& style);
    bool ExtendedGrips = true;
    std::function<void(TPixolanView&)> OnBeforeSelectionChange;
    std::function<void(TPixolanView&)> OnSelectionChanging;
    std::function<void(TPixolanView&)> OnSelectionChange;
    std::function<void(TPixolanView&)> OnMouseInSel;
    std::function<void(TPixolanView&, TPXGrip)> OnMouseInResizingGrip;
    std::function<void(TPixolanView&, int polygon, int point, TCanvas&, int x, int y)> OnDrawPolygon;

    // Saving selections: to a stream or file, and on a stack of the view.
    void SaveSelectionToStream(TStream& stream);
    bool LoadSelectionFromStream(TStream& stream, TPXRSOptions options = pxrsNone);
    bool MergeSelectionFromStream(TStream& stream);
    void SaveSelectionToFile(const QString& fileName);
    bool LoadSelectionFromFile(const QString& fileName, TPXRSOptions options = pxrsNone);
    bool MergeSelectionFromFile(const QString& fileName);
    void SaveSelection();
    bool RestoreSelection(bool remove, TPXRSOptions options = pxrsNone);
    bool DiscardSavedSelection();
    int SavedSelectionsCount() const;

    // ---- Alpha channel and selected area ------------------------------------------------------------------

    bool EnableAlphaChannel() const override { return fEnableAlphaChannel; }
    void SetEnableAlphaChannel(bool enable);
    TPXBitmap* AlphaChannel(); // null while the current layer isn't an image layer
    bool HasAlphaChannel(bool validate = false);
    void RemoveAlphaChannel(bool merge = false); // without an undo step, like all methods below
    void SetSelectedAreaAlpha(int alpha);
    void ApplyBitmapToSelection(TPXBitmap& source, bool mergeAlpha, bool maintainAspectRatio,
                                bool canStretch);
    void ApplyBitmapToSelection(TBitmap& source, bool maintainAspectRatio, bool canStretch);
    // Copies the selected area, or the whole picture when nothing is selected.
    void AssignSelTo(TPixolanView& dest);
    void AssignSelTo(TPXBitmap& dest);
    void AssignSelTo(TBitmap& dest);
    void CopySelectionToBitmap(TPXBitmap& dest, bool fillBackground = true);
    void CopySelectionToBitmap(TBitmap& dest, bool fillBackground = true);
    void CopySelectionToPXBitmap(TPXBitmap& dest, bool fillBackground = true) {
        CopySelectionToBitmap(dest, fillBackground);
    }
    void CopyToBitmapWithAlpha(TBitmap& dest, int x, int y);
    void SetSelectedPixelsColor(TRGB color);
    void SetAlphaRangePixelsColor(int alphaMin, int alphaMax, TRGB color);
    void CopyFromPolygon(TBitmap& source, std::span<const TPoint> polygon, TPoint position);
    void CopyToPolygon(TBitmap& dest, std::span<const TPoint> polygon, TPoint position);

    // ---- IO and processing --------------------------------------------------------------------------------
    //
    // Both components are made on first use and belong to the view.

    TPixolanIO& IO();
    TPixolanProc& Proc();
    // These handlers serve the view and its components.
    const TPXProgressEvent& OnProgress() const { return fOnProgress; }
    virtual void SetOnProgress(TPXProgressEvent handler);
    const TNotifyEvent& OnFinishWork() const { return fOnFinishWork; }
    virtual void SetOnFinishWork(TNotifyEvent handler);
    const TPXAcquireBitmapEvent& OnAcquireBitmap() const { return fOnAcquireBitmap; }
    virtual void SetOnAcquireBitmap(TPXAcquireBitmapEvent handler);
    const TPXPrintPageEvent& OnPrintPage() const { return fOnPrintPage; }
    virtual void SetOnPrintPage(TPXPrintPageEvent handler);
    using TSaveUndoEvent = std::function<void(TPixolanProc&, TPXUndoSource)>;
    const TSaveUndoEvent& OnSaveUndo() const { return fOnSaveUndo; }
    void SetOnSaveUndo(TSaveUndoEvent handler);
    using TUndoRedoEvent = std::function<void(TPixolanProc&, bool isUndo, TPXUndoEntry&, bool& handled)>;
    const TUndoRedoEvent& OnUndoRedo() const { return fOnUndoRedo; }
    void SetOnUndoRedo(TUndoRedoEvent handler);
    void DoIONotify(TPXIOWorkType workType) override;
    // With `AsyncLoading` this comes too late to save the old picture: a handler that asks for it gets the
    // new one.
    std::function<void(TPixolanView&)> OnBeforeLoadImage;
    std::function<void(TPixolanView&)> OnImageLoaded; // a picture from a grid only calls OnImageChange
    std::function<void(TPixolanIO&, TPXIOWorkType)> OnIONotify;
    std::function<void(TPixolanView&, TPXIOSeekDestination, const QString& fileName, int& newIndex)>
        OnImageSeek; // other layers stay above the next frame unless the handler calls LayersClear(false)
    // Loading returns at once, and the picture comes when it is ready.
    bool AsyncLoading() override;
    void SetAsyncLoading(bool async);
    void WaitForImageReady() override;
    TPXTask ProgressTask() const { return fProgressTask; }
    void SetProgressTask(TPXTask task) override { fProgressTask = task; }
    // Whether files can be dropped on the view. The first one is loaded.
    bool AllowDrop() const { return fAllowDrop; }
    void SetAllowDrop(bool allow);
    std::function<void(TPixolanView&, const QString& fileName, bool& allow)> OnDropFile;
    // Shows this view's picture in another view, again and again, `delay` milliseconds later.
    void BeginPostFrames(TPixolanView& target, int delay, int interval);
    void EndPostFrames(TPixolanView& target);
    std::function<void(TPixolanView&)> OnDShowNewFrame;
    std::function<void(TPixolanView&)> OnDShowEvent;
    std::function<void(TPixolanView&, TPXMediaFoundationSourceReader&, TPXMediaFountationNotifyType)>
        OnMediaFoundationNotify;

    // ---- Transitions, playing, smooth moves ---------------------------------------------------------------

    TPXTransitionType TransitionEffect{}; // shown after a load
    int TransitionDuration = 1000;
    TPXTransitionParams& TransitionParams();
    bool TransitionRunning() const;
    void PrepareTransition();
    void RunTransition(TPXTransitionType effect, int duration = -1);
    struct TPanZoom {
        TPXPanZoomType Effect{};
        int EffectZoom = 20;
        TRect StartRect; // both empty: chosen by the effect
        TRect EndRect;
        bool MaintainAspectRatio = true;
        int Smoothing = 100;
    };
    void RunTransition(const TPanZoom& panZoom, int duration = -1);
    void RunTransition(TPXTransitionType effect, const TPanZoom& panZoom, int duration = -1);
    void AbortTransition();
    // `step` runs from 0 to 1024. The handler may draw on a frame before it is shown.
    std::function<void(TPixolanView&, int step)> OnTransitionStep;
    std::function<void(TPixolanView&, TBitmap& frame, TPXTransitionType, int step)> OnTransitionPaint;
    std::function<void(TPixolanView&)> OnTransitionStop;
    // Playing continues with the next file that is opened, and ends at a frame that has been edited.
    bool Playing() const { return fPlaying; }
    void SetPlaying(bool playing);
    bool PlayLoop = true;
    double PlaySpeed = 1;
    std::function<void(TPixolanView&, int index, bool& showFrame)> OnPlayFrame;
    void SetViewXYSmooth(int x, int y);
    void SetZoomSmooth(double zoom, int x, int y);
    int SmoothScrollValue = 8;
    int SmoothZoomValue = 8;
    std::function<void(TPixolanView&, TPXSmoothTask)> OnFinishSmoothTask;

    // ---- State and navigator ------------------------------------------------------------------------------

    void SaveState(const QString& fileName);
    void SaveState(TStream& stream);
    bool LoadState(const QString& fileName);
    bool LoadState(TStream& stream);
    void ResetState();
    // Makes another view show the whole picture, with a frame around the part that this view shows.
    void SetNavigator(TPixolanView* navigator, TPXNavigatorOptions options = {});
    void UpdateNavigator();
    bool IsNavigator() const { return fIsNavigator; }

    // ---- Menus, toolbar, pen, hints, scale ----------------------------------------------------------------

    QMenu* PopupMenu = nullptr; // belongs to the caller; replaces the view's own
    TPXViewModes PopupMenus;
    TPXViewModes AutoToolbars() const { return fAutoToolbars; }
    void SetAutoToolbars(TPXViewModes modes);
    void UpdateAutoToolbar();
    TPixolanViewHoverToolbar* Toolbar(); // null until one is shown; defined in actions/
    std::function<void(TPixolanView&, TPixolanViewHoverToolbar&, TPXHoverToolbarEventType)> OnHoverToolbar;
    TPXVButtons ShowButtons();
    void SetShowButtons(TPXVButtons buttons);
    struct THintPlace {
        int X = 0;
        int Y = 0;
        QString MinText; // the box is at least as wide as this
        TPXHAlign Alignment = pxhLeft;
    };
    const QString& InteractionHint() const { return fInteractionHint; }
    void SetInteractionHint(const QString& text, const THintPlace& place);
    void SetInteractionHintEx(int operation, const QString& text, const THintPlace& place);
    bool EnableInteractionHints = true;
    std::function<void(TPixolanView&, int operation, QString& text, int& x, int& y)> OnInteractionHint;
    std::function<void(TPixolanView&, TPXPointerEventType, TMouseButton, TShiftState, int x, int y,
                       int pressure)>
        OnPointer;
    // Also called for events that bring nothing new. The tools get the event as the handler has changed it.
    std::function<void(TPixolanView&, TPXPointerEventType&, TMouseButton&, TShiftState&, int x, int y,
                       int pressure, TPXPointerFlags, const QTabletEvent& info)>
        OnPointerEx;
    int DpiX();
    int DpiY();
    TDPoint ExactDpi(); // used for all measurements
    virtual void SetDpiX(int dpi);
    virtual void SetDpiY(int dpi);
    void SetDPI(int dpiX, int dpiY);
    // Factors between the picture's resolution and what is measured.
    double ScaleX() const override { return fScaleX; }
    double ScaleY() const override { return fScaleY; }
    void SetScaleX(double scale);
    void SetScaleY(double scale);
    void SetScale(double pixels, double value, TPXUnits units);
    void SetScale(double pixelsX, double valueX, double pixelsY, double valueY, TPXUnits units);
    void ChangeResolution(int newDPI, TResampleFilter filter);
    // Gives a fax square pixels. Otherwise layers on it would be stretched like its pixels, and skewed when
    // they are turned. This is done when a layer is added, unless the program itself gives the layer's
    // position. It belongs to the newest undo step.
    void MakePixelsSquare(TFax* before = nullptr);
    // Restores the fax when the new layer has been removed. If handlers have changed something meanwhile,
    // that stays, and so do the square pixels.
    void TakeBackSquarePixels(const TFax& before);

    // ---- Rulers -------------------------------------------------------------------------------------------

    TRulerDirs ShowRulers() const { return fShowRulers; }
    void SetShowRulers(TRulerDirs rulers);
    TPXViewRulerParams& RulerParams() { return *fRulerParams; } // rulers/ruler_params.h
    void InvalidateRulers();
    TRulerGripPosChangeEvent OnRulerGripPosChange;
    TRulerGripClickEvent OnRulerGripClick;
    TRulerGripClickEvent OnRulerGripDblClick;
    TRulerClickEvent OnRulerClick;
    TRulerGetTextEvent OnRulerGetText;

    // ---- For the components, the layers and the tools -----------------------------------------------------

    TControlNumber MessageNumber() override;
    void* SubscribeBitmapChange(std::function<void(bool destroying)> handler) override;
    void UnsubscribeBitmapChange(void* subscription) override;
    TPXBitmap* FileBitmap() override { return fPXBitmap; }
    bool GetLookOfOnlyLayer(TPXBitmap& look) override;
    const TPXBitmap* BackgroundBelowFile() override;
    int ShownPicture() override;
    void MoveFileLayer(int x, int y) override;
    void BeginPicture() override;
    void BeginDocument() override;
    void UpdateAfterIO() override;
    void DoImageSeek(TPXIOSeekDestination destination, const QString& fileName, int& newIndex) override;
    TPXAttachedPdfViewer* AttachedPdfViewer() override;
    void BitmapUpdated(TPXUpdateReason reason) override;
    bool NativePixelFormat() const override;
    int ImageDpi() const override;
    void LayerSelectionChanged(TPXLayer& layer) override;
    void ReplaceCurrentBitmap(TPXBitmap& oldBitmap, TPXBitmap& newBitmap) override;
    bool ShowsDocumentWithLayers() override;
    void LayersWillChange() override {
        fPendingLayersChange = true;
        fPendingChangeIsSaved = false;
    }
    bool HasBeforeDrawLayer() const override { return bool(OnBeforeDrawLayer); }
    void DoBeforeDrawLayer(TPXBitmap& rendering, int layerIndex) override;
    QString ChooseImageFile() override;
    void LayerImageWillChange(TPXLayer& layer) override;
    bool ReadFromElsewhere(const QString& fileName, TPXBitmap& picture, TIOParams& params) override;
    // Converts the colours of a new picture to those of the document. Without a profile, the picture counts
    // as sRGB.
    void BringFromElsewhere(TPXBitmap& picture);
    void BringFromElsewhere(TPXLayer& layer);
    int LayersClientWidth() const override { return ClientWidth(); }
    TIOParams& LayersIOParams() override;
    void ConvertLayer(int index, TPXLayerKind kind, double qualityFactor, bool cropAlpha,
                      bool makePolygon) override;
    void SetPlainTextEditorFont(const TFont& font) override;
    bool SelectsTransparentPixels() const { return fSelectionOptions.Has(pxsoSelectTranspLayers); }
    bool IsSpaceBarScrolling() const { return !fCurrInteractGeneral.IsEmpty(); }
    // Stores which layers and which part of the picture are selected, and whether there is a picture at all.
    QByteArray SaveSelected();
    void LoadSelected(const QByteArray& selected);
    // Reads layers that replace the existing ones or are added to them. Everything else that the view shows
    // stays, such as the pages below the layers.
    bool ReadLayers(TStream& stream, bool append, const TPXProgressEvent& progress = {});
    // To be called before a change that can be undone. A later pxicUndone then finds out whether the view
    // holds the same as the file again.
    void RememberSaved();

protected:
    QSize sizeHint() const override { return {105, 105}; }

    // Messages that the view sends to itself.
    static constexpr uint32_t MsgUpdate = PXM_IO_UPDATE;
    static constexpr uint32_t MsgToolbar = 8025;

    void InitializeView() override;
    void WndProc(const TMessage& message) override;
    void Paint() override;
    void Resized() override;
    void FocusChanged(bool focused) override;
    void ScrollBarMoved(TScrollBarKind kind, TScrollCode code, int position) override;
    void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
    void MouseMove(TShiftState shift, int x, int y) override;
    void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
    void DblClick(TMouseButton button, TShiftState shift, int x, int y) override;
    void MouseLeave() override;
    bool ContextPopup(TPoint mousePos) override;
    void KeyDown(uint16_t& key, uint32_t keyData, TShiftState shift) override;
    void KeyUp(uint16_t& key, uint32_t keyData, TShiftState shift) override;
    void tabletEvent(QTabletEvent* event) override;
    void changeEvent(QEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void PinchZoom(TPoint center, double zoom) override;
    bool LayerGesture(const TPXGesture& gesture) override;
    void FollowGesture(TPXLayer& layer, const TPXGesture& gesture);
    void DoViewChange(int change) override;
    QStringList DebugLines(bool forOverlay) override;

private:
    enum class TAxis : uint8_t { Both, X, Y };
    struct TEdges {
        int Left, Top, Right, Bottom;
    };
    friend class TDraftLayer;
    friend class TLayerMouse;
    friend class TPXButtonInteraction;
    friend class TPXCursorToolInteraction;
    friend class TPXLayerCreateInteraction;
    friend class TPXLayerPointsInteraction;
    friend class TPXRotateToolInteraction;
    friend class TPXViewRulerParams;
    friend class TSelectionMouse;
    struct TZoneCursor {
        TPXCursorShape Shape = pxcsDefault;
        TSize Size{50, 50};
        std::unique_ptr<TPXBitmap> Bitmap;
        bool IsOfLayer = false; // the size is in the current layer's own pixels
    };
    TSize ZoneCursorOnScreen();
    // Layout
    TEdges CalcEdges(bool noVertSB, bool noHorizSB) const;
    // The thickness of the rulers on each side.
    TEdges RulerAreas() const;
    void StoreZoom(TAxis axis, double zoom);
    void ChangeZoom(TAxis axis, bool resetViewY, bool withEvents, double zoom);
    void ZoomAtCenter(TAxis axis, double zoom);
    void ApplyZoomStep(double zoom, int x, int y);
    void ZoomToSelection(bool aspectRatio, bool withEvent);
    double ZoomAfterWheel(const TPXMouseWheelParams& params, int direction);
    void SmoothScrollStep();
    void ZoomSmoothlyTo(double zoom);
    // Zooms so that the point `picture`, which counts from the first page, appears at `client`.
    void ZoomAbout(TDPoint picture, TPoint client, double zoom);
    void SmoothZoomStep();
    void EndSmoothTask(TPXSmoothTask task);
    void DoZoomIn(double& zoom);
    void DoZoomOut(double& zoom);
    double LargestZoom() const;
    TDPoint PixelShape() const;                      // the size of a picture pixel at 100 %
    TDPoint ZoomsFor(TAxis axis, double zoom) const; // across and down
    void FollowPixelShape();
    void MoveOrigin(std::optional<int> x, std::optional<int> y);
    void Unsettle(bool ignoreLayerCaching = false);
    void Settle();
    void DrawLayersFastForAWhile();
    void Tick();
    void UpdateLayers();
    void ApplyAutoFit();
    void FollowBitmapSize();
    void PullBackOrigin();
    void ArrangeScrollBars();
    bool UpdateLayersRect();
    bool Scroll(bool horizontal, TPXScrollCommand command, int position);
    void ScrollByWheel(const TPXMouseWheelParams& params, int direction, bool vertical);

    // Coordinates
    struct TSourceSpan {
        int First = 0;    // picture pixel
        int Count = 0;    // of picture pixels
        int Rendered = 0; // screen pixels
    };
    TZoomedAxis AxisX() const;
    TZoomedAxis AxisY() const;
    static TSourceSpan CalcSourceSpan(const TZoomedAxis& axis, int view, int extent);

    // Painting
    TPXBackground BackgroundSettings() const;
    void PaintImage();
    [[nodiscard]] TControlScope LimitedTo(TCanvas& canvas, const TRect* part);
    static TPen GridPen(int line);
    void PaintGuideLines();
    void PaintSnapPoints();
    // Paints the background around the picture and under it, or only under it.
    void PaintBackground(TPXBitmap& dest, TColor color, bool onlyUnderPicture = false);
    bool PictureCovers(const TPXBitmap& dest, bool transparent);
    void RebuildLiveBackground();
    void PaintLayer(int index, TPXBitmap& dest, const TRect* updateRect, bool drawBackground, bool first);
    void PausePainting(const TRect& area, int nextLayer, std::unique_ptr<TPXPane> pane);
    void FinishPainting();
    TResampleFilter FilterOf(TPXLayer& layer);
    void ApplySoftCrop(TPXBitmap& dest);
    void PaintPixelGrid(TPXBitmap& dest);
    void PaintGroupMarker(TPXBitmap& dest, int layer);
    void PaintLayerGadgets(TPXBitmap& dest);
    void DrawLayerBox(TCanvas& canvas, int layer);
    void DrawLayerSizeGrips(TPXBitmap& dest, int layer);
    void DrawLayerRotateGrip(TPXBitmap& dest, int layer);
    void DimOutsideLayer(TPXBitmap& dest, int layer);
    TRect GroupMarkerBox(const TRect& layerBox) const;
    TRect MarkedArea(int layer);
    bool DrawsInHaste(); // except for layers that are dragged
    bool DrawsInHaste(int layer);
    bool PaintsInParts();
    bool PaintsPixelsInPlace();
    TShownLayers ShownLayers();
    void InvalidateChangedLayers();
    TRect InteractionHintBox();
    void RenderAgain();

    // Cursors
    void LoadCursors();
    void ZoneCursorChanged();
    void ShowCursor(TCursor cursor);

    // Mouse. "Clamped" points are client pixels that were moved into the current layer's box.
    [[nodiscard]] TControlScope InClientPixels();
    [[nodiscard]] TControlScope InOwnersBase();
    TPoint ClampToCurrentLayer(int x, int y);
    TPoint DragStart(); // the pressed point where it is now, clamped
    bool PickLayerBeforeSelecting(TMouseButton button, TShiftState shift, int x, int y);
    bool IsOverLayerHandle(int x, int y);
    void RememberPress(int x, int y);
    void FollowMouse(TShiftState shift, int x, int y);
    bool RulersTakeMove(TShiftState shift, int x, int y);
    void Hover(TShiftState shift, TPoint point, TPoint& clamped);
    void Drag(TShiftState shift, TPoint& point, TPoint clamped);
    bool Release(TMouseButton button, TShiftState shift, int x, int y);
    void DragScroll(int x, int y);
    void ScrollByHovering(int x, int y);
    void AdjustBlackWhite(int x, int y);
    void ClickZoom(TMouseButton button, TShiftState shift, int x, int y);
    void DblClickLayer(TShiftState shift);
    void InvalidateZoneCursor(int x, int y);
    void ShowLayerHintOrLink(int x, int y);
    void AddPendingInvalidateRect(const TRect& rect);
    void FlushPendingInvalidate();

    // Selecting with the mouse: see input/selection_mouse.h
    bool HasAddModifier(TShiftState shift) const;
    bool HasSubtractModifier(TShiftState shift) const;
    bool HasAspectModifier(TShiftState shift) const;
    TPXSelOp SelOpOf(TShiftState shift) const;
    bool ShowModifierCursor(TShiftState shift);
    void DoSelectionChanging();
    void DoSelectionChange();

    // Keys
    void ApplyMouseInteract(TPXMouseInteract general, TPXMouseInteractLayers layers);
    void EnableTools(TPXMouseInteract general, TPXMouseInteractLayers layers);
    bool ToolsKey(uint16_t key, uint32_t keyData, bool keyDown);
    bool OwnerTakesSpecialKey(uint16_t key, TShiftState shift);
    void EndSpaceBarScrolling();
    void ProcessArrowKey(uint16_t key, TShiftState shift);
    void NudgeLayers(int dx, int dy, bool sizing);
    void FollowAltKey(uint16_t key, TShiftState shift);

    // Selection. Points and rectangles are pixels of the current layer. Only those called "given" are in the
    // coordinates that `SelectionBase` selects.
    bool PrepareSelecting();
    TSize SelectionSpace();
    TPoint ToSelectionPoint(int givenX, int givenY); // points lie between pixels
    TPoint ToSelectedPixel(int givenX, int givenY);
    TPoint SelectionPointToScreen(TPoint point);
    TSize Unzoomed(int width, int height);
    struct TSelectionShape {
        TPXShape Shape = pxsRectangle;
        int Angle = 0;
        int Modifier = 0;
        TSize Rounding;
        bool KeepInside = false;
        bool Square = false;
    };
    bool BuildSelectionShape(const TRect& given, const TSelectionShape& shape, TPXSelOp op);
    void SelectShapeEx(const TRect& given, const TSelectionShape& shape, TPXSelOp op);
    void StartSelectionPolygon(TPXSelOp op);
    void AddSelPointEx(TPoint point);
    void RebuildSelectionMask();
    void SelectInMask(TPXSelOp op, const std::function<void(int value)>& mark);
    void SelectionFollowsLayer(TPoint oldLayerPosition);
    void TakeSelection(TStoredSelection& stored, TPXRSOptions options);
    TRect SelectionBox();
    bool HasBoxGrips(bool forRectangle) const;
    // Resizing starts from `figure`, the selection as it was. Unless `exact`, the pixel at `point` belongs to
    // the result.
    void ResizeSelection(const TPXVectorizedSelection& figure, TPXGrip grip, TPoint point, bool keepAspect,
                         bool exact);
    void FitSelectionIntoBox(const TPXVectorizedSelection& figure, const TRect& box);
    void MoveSelectionBy(int dx, int dy, bool cut);
    TPXDrawingInfo SelectionMaskOnScreen();
    void DrawSelectionOutline();
    void MarchOutline();
    void DrawSelectionPolygons();
    void DrawSelectionGrips();
    std::vector<TRect> SelectionGripRects();
    void DrawRubberBand();
    void PaintSelectionMarks(TPXBitmap& dest);
    bool IsSelectionAnimated() const;
    void CheckImageLayer();

    // Layers
    using TLayers = std::vector<std::shared_ptr<TPXLayer>>; // shared, as work on a layer holds it too
    TPXLayer& LayerAt(int index) const { return *fLayers[size_t(index)]; }
    bool IsLayerIndex(int index) const { return index >= 0 && index < int(fLayers.size()); }
    // Returns the layers that an index, pxliSelected or pxliAll stands for, from the bottom up.
    std::vector<int> LayersOf(int index);
    std::unique_ptr<TPXLayer> CreateBackgroundLayer();
    std::unique_ptr<TPXLayer> CreateLayerFor(const TNewLayer& wanted);
    // Like `BringFromElsewhere`, but a picture without a profile has the document's colours already.
    void BringToDocumentColors(TPXBitmap& picture);
    void CascadeLayer(TPXLayer& layer);
    void GiveOwnIdentity(TPXLayer& newcomer);
    int NewGroupIndex() const;
    using TLayerSetUp = std::function<void(TPXLayer&)>;
    int InsertLayer(int position, const TNewLayer& wanted, const TLayerSetUp& setUp);
    int InsertLayerAndTell(int position, TPXLayerOption who, TNewLayer wanted, const TLayerSetUp& setUp = {});
    int InsertOutlineLayer(int position, std::span<const TDPoint> outline, bool closed);
    // Layers that were removed must live until this has run, as others may still point to their bitmaps.
    void StackChanged(int current, bool deselectOthers);
    void UseCurrentLayerBitmap();
    // Cropped layers end at `edge`, if there is one.
    TDRect BoxOfLayers(bool selectedOnly, bool excludeLayer0, const std::optional<TRect>& edge);
    TLayers TakeLayers(const std::vector<int>& indexes);
    void PutBlankBackgroundBelow();
    std::vector<int> WithMasks(std::vector<int> indexes) const;
    void ChangeLayers(int layer, const std::function<bool(int index, TPXLayer&)>& change);
    bool MarkLayer(int index, bool select, bool notify);
    void DoLayerSelectionChange();
    bool OnlyViewingByMouse() const;
    int PointGripSize() const { return (fLayersGripStyle.Size * 3 + 2) / 4; }
    TPXGrip GripOfLayerAt(int layer, int x, int y);
    void DrawAllOnBackground();
    void CropBackgroundTo(const TRect& wanted, int fillAlpha, bool allowReduce, bool allowEnlarge);
    void ResampleLayers(double factor, TResampleFilter filter);
    void ChangeUnlockedLayers(bool selectedOnly, const std::function<void(int index, TPXLayer&)>& change);
    // If `before`, a copy from before the change, is given, lines, fonts and effects are scaled too (see
    // ScaleLayer).
    TPXLayer* SetLayerBounds(int index, TPXLayerEvent event, double x, double y, double width, double height,
                             TPXLayer* before = nullptr);
    TMergeSettings MergeSettings() const;
    void MergeLayers(const std::vector<int>& indexes, bool removeUpper, bool isAll);
    void TakeLoadedLayers(std::vector<std::unique_ptr<TPXLayer>> layers, bool append, bool withBackground);
    bool IsOverLayerText(int layer, TPoint point);
    void TextEditorKeyDown(uint16_t& key, TShiftState shift);
    void TextEditorChange();
    bool IsTypingUndone() const;
    void TakeTypedText();
    void EndTextEditing(bool saveChanges);
    bool IsPlaceholder(const QString& text) const;
    void ActivateRichEditor(int layer);
    void PositionRichEditor(bool setZoom);

    // A document in place of the picture
    TPXViewDocument* ShownDocument() const;
    TPoint PageOrigin() const; // of the current page among the shown ones; (0, 0) for a picture
    TSize SizeToFit() const;
    TRect CurrentLayerBox();
    bool SelectsDocumentItem() const;
    TPXMouseInteract LimitedToDocument(TPXMouseInteract interact) const;
    bool ForbidsLayers() const;
    void EditDocumentText(int item);
    bool IsDocumentTextTyped() const;
    void PositionDocumentEditor(bool setFont);
    void EndDocumentEditing(bool saveChanges);

    // Transitions
    TViewTransition& Transition();
    bool PaintTransitionFrame();
    void RunPreparedTransition(TPXTransitionType effect, int duration);
    void FollowLoadWithTransition(TPXIOWorkType workType);

    // Undo
    size_t ContentHash(const QUuid& exceptLayer = {});
    void NoteSaved();
    bool NoteChange(int changeSource, bool bringsPicture);
    void TellImageChange(int changeSource);

    // Services
    void StartFrameTimer(int spent = 0);
    void PlayNextFrame();
    void ShareBitmapWithNavigator();
    double NavigatorScale();
    void NavigatorSelectionChanging();
    void NavigatorMouseWheel(int delta, TPoint mousePos);
    void PaintNavigatorFrame();
    void PaintVideo();
    bool HandleVideoMessage(const TMessage& message);
    std::optional<TPXViewMode> PopupMenuMode(TPoint point);
    std::optional<TPXViewMode> AutoToolbarMode();
    void AskForToolbarUpdate();

    // Image
    TLayers fLayers;
    int fLayersCurrent = 0;
    std::weak_ptr<TPXLayer> fSelectionLayer; // the layer on whose pixels the selection lies
    TPXBitmap* fPXBitmap = nullptr;          // the current layer's, or layer 0's
    bool fPXBitmapValid = false;             // the current layer is an image layer
    bool fLegacyBitmap = false;              // fPXBitmap keeps its pixels in a TBitmap
    TSize fBitmapSize;                       // seen by the last update
    bool fImageHasContent = false;
    bool fModified = false;
    bool fPendingLayersChange = false;  // to be reported by the next `Update`
    bool fPendingChangeIsSaved = false; // the file already has this change
    bool fPendingSelectionChange = false;
    std::optional<size_t> fSavedContent; // the hash of what the file holds, when that is known
    TColor fBackgroundOuter = clNone;

    // Layout
    double fZoomX = 100;
    double fZoomY = 100;
    double fPixelHeight = 1;
    double fZoomD100X = 1; // screen pixels per pixel of the picture
    double fZoomD100Y = 1;
    double f100DZoomX = 1; // pixels of the picture per screen pixel
    double f100DZoomY = 1;
    int fViewX = 0;
    int fViewY = 0;
    int fZZWW = 0; // size of the zoomed picture
    int fZZHH = 0;
    int fExtX = 0;
    int fExtY = 0;
    int fOffX = 0;
    int fOffY = 0;
    double fRXScroll = 1; // pixels per step of the scroll bar
    double fRYScroll = 1;
    TPXRectangle fLayersRect{0, 0, 1, 1};
    TPXHAlign fImageHorizAlignment = pxhCenter;
    TPXVAlign fImageVertAlignment = pxvCenter;
    bool fAutoShrink = false;
    bool fAutoStretch = false;
    bool fTempDisableAutoFit = false;
    TPXFitMode fFitMode = pxfmBoth;
    double fFitCropping = 0;
    TResampleFilter fZoomFilter = rfNone;
    TResampleFilter fActiveZoomFilter = rfNone; // none while the mouse drags
    int fViewStable = 0;                        // ticks until the view counts as settled
    int fSelStable = 0;
    bool fUpdating = false;
    bool fDrawingToBitmap = false;
    bool fUpdatingAgain = false; // because scroll bars came or went
    bool fBlockInvalidate = false;
    bool fDestroying = false;
    TTimer fSelectionTimer;
    int fDelayTimer = -20;
    TTimer fSmoothScrollTimer;
    TPoint fSmoothScrollDest;
    TTimer fSmoothZoomTimer;
    double fSmoothZoomDest = 100;
    TPinnedPoint fSmoothZoomPos; // the point that stays in its place

    // Coordinates: the part of the picture that is seen, and its size on the screen
    int fScX = 0;
    int fScY = 0;
    int fScW = 0;
    int fScH = 0;
    int fRW = 0;
    int fRH = 0;
    std::vector<int> fShownColumns; // the picture's column for each column of the window
    std::vector<int> fShownRows;

    // Painting
    bool fFullUpdateRequest = true;
    TShownLayers fShownLayers;      // as the last update has found them
    bool fOnlyLayersChange = false; // since the last update
    // Set for the next update if nothing but pixels of the current picture has changed. They show in this
    // area.
    std::optional<TRect> fOnlyAreaChanges;
    std::shared_ptr<TPausedPainting> fPausedPainting; // null: the back buffer is complete
    bool fLacksZoomFilter = false;  // the back buffer, which was painted as a whole while a button was held
    bool fIsPaintedInHaste = false; // the back buffer, except for dragged layers
    bool fEnableAlphaChannel = true;
    TPXSoftCropMode fSoftCrop = pxsfNone;
    int fSoftCropValue = 60;
    TPXGridKind fDisplayGridKind = pxdgNone;
    int fDisplayGridLyr = -1;
    TPoint fHighlightedPixel{-1, -1};
    std::unique_ptr<TPXBitmap> fLiveBackground;
    bool fNeedUpdateLiveBackground = true;
    std::unique_ptr<TKeptBackground> fKeptBackground; // for the styles that need it

    // Cursors
    TCursor fCursor = DefaultCursor;
    TCursor fCurrentCursor = DefaultCursor;
    std::optional<TCursor> fSavedScreenCursor;
    bool fFirstTimeSetCursor = true;
    TPXCursorShape fZoneCursor = pxcsDefault;
    TSize fZoneCursorSize{50, 50};
    TZoneCursor fCurrZoneCursor;
    TRect fLastZoneCursorRect;

    // Mouse and keys
    TPXMouseInteract fMouseInteractGeneral;
    TPXMouseInteractLayers fMouseInteractLayers;
    TPXMouseInteract fPrevMsInteractGeneral;
    TPXMouseInteractLayers fPrevMsInteractLayers;
    TPXVKeyInteract fKeyInteract{vkiScrollView,   vkiMoveSelection, vkiInteractiveTools,
                                 vkiLayerEditing, vkiPdfViewer,     vkiMiscellaneous};
    TPXMouseInteract fCurrInteractGeneral;               // the user's mode while the space bar scrolls
    std::optional<TPXSelectionBase> fSavedSelectionBase; // the owner's, while a mouse event is handled
    TPinnedPoint fPress;
    // Where dragging the view began. It begins again whenever something else has moved the view.
    struct TScrollDrag {
        TPoint Mouse;
        TPoint View;
        TPoint Reached;
    } fScrollDrag;
    TPoint fPred;        // the last move, clamped
    TPinnedPoint fPredL; // the last move, not clamped
    TPoint fLastMouseMove;
    TShiftState fLastShift;
    TTimer fAutoScrollTimer;
    double fBaseBlackValue = 0;
    double fBaseWhiteValue = 0;
    bool fDoubleClicking = false;
    bool fPointerDown = false;
    std::optional<std::array<int, 3>> fLastPen; // x, y, a tenth of the pressure
    TPoint fGestureBasePos;
    double fGestureBaseRotate = 0;
    bool fGestureChangesLayer = false;
    TRect fPendingInvalidateRect;
    TPXUserInteractionList fInteractionList;

    // Layers
    bool fLayerEditingMode = false;
    TPXLayerOptions fLayerOptions{
        loAllowMultiSelect, loAutoUndoChangesByUser, loAutoPromptForImage,  loAutoFixBorders,
        loDragSelection,    loSwapBackgroundProps,   loShowRichTextToolbar, loAllowReturnsInRichText,
        loShowRotationGrip, loCtrlClickToCopy,       loEdgeSmoothing,       loScaleMultipleLayersAsGroup};
    QStringList fLayerDefaults;
    bool fLayersCropped = false;
    bool fLayersDrawBox = false;
    int fLayersCaching = 0;
    bool fLayersFastOutput = false;
    int fMinBitmapSize = 1;
    int fLayersRotateStep = 45;
    TPXTextRotateMode fLayersTextRotateMode = pxrmTextOnly;
    int fTextEditingLayer = -1;
    std::shared_ptr<TTypedText> fTypedText; // exists from the first change in the editor on
    QString fTextPlaceholder;               // what the last new text layer began with
    int fNudgeStep = 0;                     // the undo step of the current run of arrow keys
    TPXGripStyle fGripStyle;
    TPXGripStyle fLayersGripStyle;
    TPen fLayerBoxPen;
    int fNextLayerPosition = 0;
    std::unique_ptr<TLayerMouse> fLayerMouse;
    TPXEdit* fTextEditor = nullptr;     // a child, made on first use
    TPXRichEdit* fRichEditor = nullptr; // likewise; only one of the two exists at a time

    // Selection
    bool fSelected = false;
    std::unique_ptr<TPXMask> fSelectionMask;
    // The polygons from which the mask was made. There are none when it was made in another way.
    std::unique_ptr<TPXVectorizedSelection> fVectorizedSelection;
    bool fPolygonsArePartial = false; // they are being added to a mask without polygons
    bool fInsideSelection = false;    // between BeginSelect and EndSelect
    std::unique_ptr<TSelectionMouse> fSelectionMouse;
    int fAniSelCounter = 0;
    std::vector<QByteArray> fSavedSelections;
    int fSelectionMaskDepth = 1;
    int fSelectionIntensity = 1;
    TPXSelectionOptions fSelectionOptions{pxsoAnimated,  pxsoSizeable,       pxsoMoveable,
                                          pxsoCanScroll, pxsoCircleSizeable, pxsoPolygonSizeable};
    bool fVisibleSelection = true;
    double fSelectionLockAspectRatio = -1;
    TColor fSelColor1 = clBlack;
    TColor fSelColor2 = clWhite;
    int fMarkOuterAlpha = -1;
    TColor fMarkOuterColor = clWhite;
    bool fMarkOuterLive = false;

    // Components, made on first use
    std::shared_ptr<TPixolanIO> fPixolanIO;
    std::shared_ptr<TPixolanProc> fPixolanProc;
    TPXProgressEvent fOnProgress;
    TNotifyEvent fOnFinishWork;
    TPXAcquireBitmapEvent fOnAcquireBitmap;
    TPXPrintPageEvent fOnPrintPage;
    TSaveUndoEvent fOnSaveUndo;
    TUndoRedoEvent fOnUndoRedo;
    std::atomic<TPXTask> fProgressTask = pxtUnknown;
    std::function<void(TPixolanProc&)> ProcFinished() const;
    bool fAsyncLoading = false;
    bool fAllowDrop = false;
    std::unique_ptr<TPXFileDragDrop> fDragDrop; // made when dropping is first allowed

    TPXViewDocument* fDocument = nullptr; // belongs to the list of tools
    TPXEdit* fDocumentEditor = nullptr;   // a child, made on first use
    QString fDocumentText;                // the text when its editing began
    bool fToldOfTyping = false;
    std::shared_ptr<TViewTransition> fTransition;

    bool fPlaying = false;
    TTimer fPlayTimer;
    std::vector<std::shared_ptr<TPXPostFramesTarget>> fPostFrames;
    QPointer<TPixolanView> fNavigator;
    QPointer<TPixolanView> fNavigatorSource; // the view that this one is the navigator of
    TPXNavigatorOptions fNavigatorOptions;   // also set in the navigator
    TPXBitmap* fNavigatorBitmap = nullptr;   // this view's bitmap that the navigator shows
    bool fNavigatorInside = false;
    bool fIsNavigator = false;
    QMenu* fPopup = nullptr; // a child
    bool fShowsToolbar = false;
    bool fToolbarUpdatePosted = false;
    TPXViewModes fAutoToolbars;
    TRulerDirs fShowRulers;
    std::unique_ptr<TPXViewRulerParams> fRulerParams;
    QString fInteractionHint;
    THintPlace fInteractionHintPlace;
    int fInteractionHintOp = 0;
    double fScaleX = 1;
    double fScaleY = 1;
};

}
