// Ready-made commands for the viewer. A command in a menu or a toolbar finds its view, unless `BindTo` names
// one:
//
//   menu->addAction(new TPixolanViewZoomIn(menu));
//
// Commands by subject, with their source files in commands/:
//   the base                          view_action.cpp
//   fitting, zoom, selection          view_commands.cpp
//   mouse modes                       mouse_commands.cpp
//   changing the picture              image_commands.cpp
//   clipboard, undo, print, frames    edit_commands.cpp
//   opening and saving                file_commands.cpp
//   painting tools                    tool_commands.cpp
//   PDF                               pdf_commands.cpp
#pragma once

#include "actions/commands/target_action.h"
#include "io/pixolanio.h"
#include "processing/pixolanproc.h"
#include "viewer/brushes/retouch_tool.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

namespace pixolan {

// While a view shows a PDF document, only commands with one of the last two are enabled.
enum TPXActionProperty : uint8_t {
    iapRequiresImage,
    iapRequiresBaseImage, // in the current layer or in layer 0
    iapRequiresSelection,
    iapRequiresSelectedLayer,
    iapRequiresPdfViewer,
    iapSupportsPdfViewer
};
using TPXActionProperties = TSet<TPXActionProperty, uint8_t>;
using TViewCommand = TCommand<TPixolanView&, TPXActionProperty>;

class TBasePXViewAction : public TTargetAction<TPixolanView, TPXActionProperty> {
public:
    TPXActionProperties ActionProperties() const { return fRow.needs; }
    void UpdateTarget(QObject* target) override;
    void ExecuteTarget(QObject* target) override;

protected:
    using TTargetAction::TTargetAction;
    bool MeetsNeeds(TPixolanView& view) const override;

    // For a disabled view these methods return false, null or 0.
    static bool ViewEnabled(const TPixolanView& view) { return view.isEnabled(); }
    static bool HasImage(TPixolanView& view, bool allowBaseLayer);
    static bool HasSelection(const TPixolanView& view) { return ViewEnabled(view) && view.Selected(); }
    static TPXLayer* TargetLayer(TPixolanView& view);
    static int TargetLayerCount(TPixolanView& view, bool countBackgroundLayer);
    // Calls DoLayerNotify and then OnActionExecute. A `layerIndex` of -1 means the current layer.
    void NotifyLayerChange(TPixolanView& view, TPXLayerEvent event, int layerIndex = -1);
    // Sends the same events, with pxlAction, but doesn't mark the picture as modified.
    void NotifyWithoutChange(TPixolanView& view);
    // Until the scope ends, a view that saves undo steps for the user's changes also saves them for changes
    // by code.
    [[nodiscard]] static TControlScope BeginAutoUndo(TPixolanView& view);
    static void SaveUndoIfAuto(TPixolanView& view, const QString& caption, TPXUndoSource source,
                               int operation);
    // Called after another picture has been loaded. Otherwise an undo step would restore the old picture
    // under the name of the new one.
    static void ForgetUndoSteps(TPixolanView& view);
};

class TBasePixolanViewAction : public TBasePXViewAction {
public:
    explicit TBasePixolanViewAction(QObject* owner = nullptr) : TBasePXViewAction(NoRow, owner) {}
    TPixolanView* PixolanView() const { return static_cast<TPixolanView*>(Bound()); }
    void SetPixolanView(TPixolanView* view) { BindTo(view); }

protected:
    TBasePixolanViewAction(const TRow& row, QObject* owner) : TBasePXViewAction(row, owner) {}
};

// ---- Fitting, zoom, selection -----------------------------------------------------------------------------

PX_ACTION(TPixolanViewAutoFit, TBasePixolanViewAction);
PX_ACTION(TPixolanViewAutoFitToWidth, TBasePixolanViewAction);
PX_ACTION(TPixolanViewViewFullSize, TBasePixolanViewAction);
PX_ACTION(TPixolanViewFitToWidth, TBasePixolanViewAction);
PX_ACTION(TPixolanViewZoomIn, TBasePixolanViewAction);
PX_ACTION(TPixolanViewZoomOut, TBasePixolanViewAction);
PX_ACTION(TPixolanViewZoomFullSize, TBasePixolanViewAction);
PX_ACTION(TPixolanViewInvertSelection, TBasePixolanViewAction);

class TPixolanViewDeselect : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewDeselect, TBasePixolanViewAction);

    bool MeetsNeeds(TPixolanView& view) const override;
};

// ---- Mouse modes ------------------------------------------------------------------------------------------

class TPixolanViewMouseInteract : public TBasePixolanViewAction {
public:
    bool Exclusive;            // switching on also ends modes that could stay on
    bool AllowDeselect = true; // a second click switches it off

protected:
    TPixolanViewMouseInteract(const TRow& row, QObject* owner);
    bool CanRun(TPixolanView& view) override;
    bool IsOn(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;
    virtual void PrepareRectangles(TPixolanView& view);

private:
    TPXMouseInteractItem Item() const { return TPXMouseInteractItem(fRow.value); }
    TPXMouseInteract Items() const;
};

class TPixolanViewMouseSelect : public TPixolanViewMouseInteract {
    PX_ACTION_ROW(TPixolanViewMouseSelect, TPixolanViewMouseInteract);

    void PrepareRectangles(TPixolanView& view) override;

public:
    TPXShape Shape = pxsRectangle;
};

PX_ACTION(TPixolanViewMouseSelectCircle, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMouseSelectLasso, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMouseSelectMagicWand, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMouseSelectPolygon, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMouseSelectZoom, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMouseZoomAndScroll, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewColorFillTool, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMouseColorPicker, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMouseMeasureLength, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMouseMeasureRect, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMouseMeasureEllipse, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMouseMeasurePath, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMouseMeasureAngle, TPixolanViewMouseInteract);
PX_ACTION(TPixolanViewMousePdfSelect, TPixolanViewMouseInteract);

// ---- Changing the picture ---------------------------------------------------------------------------------

PX_ACTION(TPixolanViewDoAdjustPreviews, TBasePixolanViewAction);
PX_ACTION(TPixolanViewDoEffectPreviews, TBasePixolanViewAction);
PX_ACTION(TPixolanViewDoEditPreviews, TBasePixolanViewAction);
PX_ACTION(TPixolanViewConvertToGray, TBasePixolanViewAction);
PX_ACTION(TPixolanViewHistAutoEqualize, TBasePixolanViewAction);
PX_ACTION(TPixolanViewNegative, TBasePixolanViewAction);
PX_ACTION(TPixolanViewFlipHorizontal, TBasePixolanViewAction);
PX_ACTION(TPixolanViewFlipVertical, TBasePixolanViewAction);
PX_ACTION(TPixolanViewRotateRight, TBasePixolanViewAction);
PX_ACTION(TPixolanViewRotateLeft, TBasePixolanViewAction);
PX_ACTION(TPixolanViewCrop, TBasePixolanViewAction);

class TPixolanViewAutoSharp : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewAutoSharp, TBasePixolanViewAction);

    bool Run(TPixolanView& view) override;

public:
    int Intensity = 68;
    double Rate = 0.035;
};

class TPixolanViewAutoImageEnhance : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewAutoImageEnhance, TBasePixolanViewAction);

    bool Run(TPixolanView& view) override;

public:
    int SubsampledSize = 60;
    int Slope = 20;
    int Cut = 25;
    int Neighbour = 2;
    // 1 tone mapping, 2 gain and offset, 3 Wallis filter, 4 white balance; any other value uses the members
    // above.
    int AutoEnhanceMethod = 0;
};

// ---- Clipboard, undo, print, frames -----------------------------------------------------------------------

class TPixolanViewCutToClipboard : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewCutToClipboard, TBasePixolanViewAction);

    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;

public:
    TPXCopyPasteType CutSource = pxcpAuto;
};

class TPixolanViewCopyToClipboard : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewCopyToClipboard, TBasePixolanViewAction);

    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;

public:
    TPXCopyPasteType CopySource = pxcpAuto;
};

class TPixolanViewPasteFromClipboard : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewPasteFromClipboard, TBasePixolanViewAction);

    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;

public:
    TPXCopyPasteType PasteDest = pxcpAuto;
};

class TPixolanViewUndo : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewUndo, TBasePixolanViewAction);

public:
    void UpdateTarget(QObject* target) override;
    bool ShowUndoAction = false; // the caption names the step
};

class TPixolanViewRedo : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewRedo, TBasePixolanViewAction);

public:
    void UpdateTarget(QObject* target) override;
    bool ShowRedoAction = false;
};

class TPixolanViewDoPrintPreviewDialog : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewDoPrintPreviewDialog, TBasePixolanViewAction);

    bool Run(TPixolanView& view) override;

public:
    TPXDialogType DialogType = pxdtDialog;
    QString PrintTitle;
};

class TPixolanViewBaseSeek : public TBasePixolanViewAction {
protected:
    TPixolanViewBaseSeek(const TRow& row, QObject* owner) : TBasePixolanViewAction(row, owner) {}
    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;
};

PX_ACTION(TPixolanViewSeekFirst, TPixolanViewBaseSeek);
PX_ACTION(TPixolanViewSeekPrior, TPixolanViewBaseSeek);
PX_ACTION(TPixolanViewSeekNext, TPixolanViewBaseSeek);
PX_ACTION(TPixolanViewSeekLast, TPixolanViewBaseSeek);

// ---- Opening and saving -----------------------------------------------------------------------------------

// A failure is reported to the user, and leaves the picture, undo steps, `Modified` and the file unchanged.
class TPixolanViewFileAction : public TBasePixolanViewAction {
public:
    // The file that was last opened or saved by this command.
    const QString& Filename() const { return fFilename; }

protected:
    TPixolanViewFileAction(const TRow& row, QObject* owner) : TBasePixolanViewAction(row, owner) {}
    // If the view works in the background, these methods return at once, and the steps that follow a success
    // wait for the end of the work.
    void Open(TPixolanView& view, const TPictureToOpen& picture);
    static bool HasSomethingToSave(TPixolanView& view);
    // Whether layers are merged for a file that can't hold them, and transparent parts become white for a
    // file without transparency.
    enum class TMerging : uint8_t { Never, IfAgreed, Always };
    // Returns false if the user cancels. The view stays modified if layers are neither saved nor merged. The
    // dialog proposes the quality of the picture's file. `allPages` also saves the other pages of the
    // picture's TIFF file.
    bool SaveAs(TPixolanView& view, TPixolanIO::TFileDialogOptions options, TMerging merging,
                bool allPages = false);
    // Saves to the picture's own file. If that would damage its other contents, asks the user for another
    // file.
    bool SaveBack(TPixolanView& view, TPixolanIO::TFileDialogOptions options, TMerging merging);

private:
    TFileWorkEnded AfterSaving(TPixolanView& view, const QString& fileName);

    QString fFilename;
};

class TPixolanViewPromptToOpen : public TPixolanViewFileAction {
    PX_ACTION_ROW(TPixolanViewPromptToOpen, TPixolanViewFileAction);

    bool Run(TPixolanView& view) override;

public:
    QString DialogTitle;
    TIOFileType DefaultFilter = -1;
    TIOFileType LimitToFileType = -1;
};

// In a file with several pages, replaces the visible page, or asks for another name if that is impossible.
// Doesn't ask if the type of the file can't hold everything that the view shows: layers are merged, and
// transparent parts become white. `TPixolanViewLayersSave` does ask; a program that uses this command can
// check `LosesTransparency` and `LosesTranslucentParts`.
class TPixolanViewSave : public TPixolanViewFileAction {
    PX_ACTION_ROW(TPixolanViewSave, TPixolanViewFileAction);

    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;

public:
    bool EnableOnlyWhenChanged = true;
};

class TPixolanViewPromptToSave : public TPixolanViewFileAction {
    PX_ACTION_ROW(TPixolanViewPromptToSave, TPixolanViewFileAction);

    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;

public:
    QString DialogTitle;
    TIOFileType DefaultFilter = -1;
    TIOFileType LimitToFileType = -1;
};

// ---- Painting tools ---------------------------------------------------------------------------------------

// Switches a tool on. A second click restores the previous mouse modes.
class TPixolanViewToolAction : public TBasePixolanViewAction {
protected:
    TPixolanViewToolAction(const TRow& row, QObject* owner, TPXMouseInteractItem mode)
        : TBasePixolanViewAction(row, owner), fMode(mode) {}
    bool IsOn(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;
    virtual bool IsSetUp(TPixolanView&) { return true; }
    virtual void SetUp(TPixolanView&) {}
    virtual void TearDown(TPixolanView&) {}

private:
    TPXMouseInteractItem fMode;
    TPXMouseInteract fFormerGeneral{miZoom};
    TPXMouseInteractLayers fFormerLayers;
};

class TPixolanViewBaseBrushTool : public TPixolanViewToolAction {
public:
    TPXBrushFill BrushFill() const { return fBrushFill; }
    void SetBrushFill(TPXBrushFill fill); // also changes caption and hint
    TPXCursorShape BrushShape = pxcsCircle;
    int EraserOpacity; // percent
    void UpdateLanguage() override;

protected:
    TPixolanViewBaseBrushTool(const TRow& row, QObject* owner);
    bool IsSetUp(TPixolanView& view) override;
    void SetUp(TPixolanView& view) override;

private:
    TPXBrushFill fBrushFill;
};

PX_ACTION(TPixolanViewBrushTool, TPixolanViewBaseBrushTool);
PX_ACTION(TPixolanViewSprayTool, TPixolanViewBaseBrushTool);
PX_ACTION(TPixolanViewEraserTool, TPixolanViewBaseBrushTool);
PX_ACTION(TPixolanViewBackgroundEraserTool, TPixolanViewBaseBrushTool);

class TPixolanViewBaseRetouchTool : public TPixolanViewToolAction {
public:
    TPXRetouchMode RetouchMode;
    void UpdateLanguage() override;

protected:
    TPixolanViewBaseRetouchTool(const TRow& row, QObject* owner);
    bool IsSetUp(TPixolanView& view) override;
    void SetUp(TPixolanView& view) override;
};

PX_ACTION(TPixolanViewSmudgeTool, TPixolanViewBaseRetouchTool);
PX_ACTION(TPixolanViewBlurTool, TPixolanViewBaseRetouchTool);
PX_ACTION(TPixolanViewMotionBlurTool, TPixolanViewBaseRetouchTool);
PX_ACTION(TPixolanViewPixelizeTool, TPixolanViewBaseRetouchTool);
PX_ACTION(TPixolanViewBrightnessTool, TPixolanViewBaseRetouchTool);
PX_ACTION(TPixolanViewInpaintTool, TPixolanViewBaseRetouchTool);
PX_ACTION(TPixolanViewWarpTool, TPixolanViewBaseRetouchTool);

class TPixolanViewSmoothTool : public TPixolanViewBaseRetouchTool {
    PX_ACTION_ROW(TPixolanViewSmoothTool, TPixolanViewBaseRetouchTool);

public:
    bool UsePXVision() const { return RetouchMode == pxrmPXVisionSmooth; }
    void SetUsePXVision(bool use) { RetouchMode = use ? pxrmPXVisionSmooth : pxrmSmooth; }
};

class TPixolanViewCloneTool : public TPixolanViewToolAction {
public:
    explicit TPixolanViewCloneTool(QObject* owner = nullptr)
        : TPixolanViewToolAction(Row, owner, miCloneTool) {}

private:
    static const TRow Row;
};

class TPixolanViewRotateTool : public TPixolanViewToolAction {
public:
    explicit TPixolanViewRotateTool(QObject* owner = nullptr)
        : TPixolanViewToolAction(Row, owner, miRotateTool) {}
    TColor BackgroundColor = pxBackgroundColor;
    bool ShowGuidelines = false;

private:
    static const TRow Row;
    bool IsSetUp(TPixolanView& view) override;
    void SetUp(TPixolanView& view) override;
    void TearDown(TPixolanView& view) override;

    TPXGridKind fFormerGrid = pxdgNone;
    TPXGridKind fGuides = pxdgNone; // the guides that this tool shows while it is on
};

class TPixolanViewPromptForColor : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewPromptForColor, TBasePixolanViewAction);

    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;

public:
    TPXColorSelectActions ColorSelectActions{pxccBrushColor, pxccFillColor, pxccLayerFill};
    TColor SelectedColor = clWhite;
};

class TPixolanViewBrushSize : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewBrushSize, TBasePixolanViewAction);

    bool Run(TPixolanView& view) override;
};

// ---- PDF --------------------------------------------------------------------------------------------------

PX_ACTION(TPXPdfViewerShowAllPages, TBasePixolanViewAction);
PX_ACTION(TPXPdfViewerPromotePage, TBasePixolanViewAction);
PX_ACTION(TPXPdfViewerDemotePage, TBasePixolanViewAction);
PX_ACTION(TPXPdfViewerDeletePage, TBasePixolanViewAction);

class TPXPdfViewerBaseRotateView : public TBasePixolanViewAction {
protected:
    TPXPdfViewerBaseRotateView(const TRow& row, QObject* owner) : TBasePixolanViewAction(row, owner) {}
    bool IsOn(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;
};

PX_ACTION(TPXPdfViewerRotateViewNormal, TPXPdfViewerBaseRotateView);
PX_ACTION(TPXPdfViewerRotateView90, TPXPdfViewerBaseRotateView);
PX_ACTION(TPXPdfViewerRotateView180, TPXPdfViewerBaseRotateView);
PX_ACTION(TPXPdfViewerRotateView270, TPXPdfViewerBaseRotateView);

class TPXPdfViewerFindDialog : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPXPdfViewerFindDialog, TBasePixolanViewAction);

    bool Run(TPixolanView& view) override;

public:
    bool AllPages = true;
};

class TPXPdfViewerImportPages : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPXPdfViewerImportPages, TBasePixolanViewAction);

    bool Run(TPixolanView& view) override;

public:
    bool AppendToEnd = false;
    QString PageRange; // "1,3,5-7"; empty: all
};

}
