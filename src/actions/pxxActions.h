// Ready-made commands for the viewer. Put one into a menu or a toolbar and it finds its view, or name one:
//
//   menu->addAction(new TPixolanViewZoomIn(menu));
//
// By subject, and the file of each in commands/:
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

    // A disabled view answers false, null and 0.
    static bool ViewEnabled(const TPixolanView& view) { return view.isEnabled(); }
    static bool HasImage(TPixolanView& view, bool allowBaseLayer);
    static bool HasSelection(const TPixolanView& view) { return ViewEnabled(view) && view.Selected(); }
    static TPXLayer* TargetLayer(TPixolanView& view);
    static int TargetLayerCount(TPixolanView& view, bool countBackgroundLayer);
    // Layer -1 is the current one. OnActionExecute follows.
    void NotifyLayerChange(TPixolanView& view, TPXLayerEvent event, int layerIndex = -1);
    // The same with pxlAction, where that leaves nothing to be saved.
    void NotifyWithoutChange(TPixolanView& view);
    // Until the scope ends, a view that keeps undo steps for the user's changes does so for the program's.
    [[nodiscard]] static TControlScope BeginAutoUndo(TPixolanView& view);
    static void SaveUndoIfAuto(TPixolanView& view, const QString& caption, TPXUndoSource source,
                               int operation);
    // When another picture has come: a step of the former one would put its pixels under the new one's name.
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
    bool Exclusive;            // switching on ends all other modes, also those that could go with it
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
    // 1 tone mapping, 2 gain and offset, 3 Wallis filter, 4 white balance; else by the four values above.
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

// What fails is told to the user, and leaves picture, undo steps, `Modified` and the file as they were.
class TPixolanViewFileAction : public TBasePixolanViewAction {
public:
    // The file that was last opened or saved by this command.
    const QString& Filename() const { return fFilename; }

protected:
    TPixolanViewFileAction(const TRow& row, QObject* owner) : TBasePixolanViewAction(row, owner) {}
    // When the view works in the background these return at once, and what follows a success waits for the
    // end of the work.
    void Open(TPixolanView& view, const TPictureToOpen& picture);
    static bool HasSomethingToSave(TPixolanView& view);
    // In a file that can't hold layers they become one picture, and in one without transparency white shows.
    enum class TMerging : uint8_t { Never, IfAgreed, Always };
    // False when the user cancels. The view stays modified when layers are neither written nor merged. The
    // dialog proposes the quality of the picture's file. `allPages`: the others of its TIFF file go with it.
    bool SaveAs(TPixolanView& view, TPixolanIO::TFileDialogOptions options, TMerging merging,
                bool allPages = false);
    // To the picture's own file. Where that would harm what else is in it, the user is asked for another.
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

// Of a file with many pages it replaces the one that is shown, or else asks for another name. It doesn't ask
// when the file's type holds less than the view shows: layers become one picture, and what is transparent
// becomes white. `TPixolanViewLayersSave` asks; a program with this command can do so by `LosesTransparency`
// and `LosesTranslucentParts`.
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

// Switches a tool on, and at the second click goes back to the mouse modes that it found.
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
    void SetBrushFill(TPXBrushFill fill); // the words follow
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
    TPXGridKind fGuides = pxdgNone; // its own, until it is switched off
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
