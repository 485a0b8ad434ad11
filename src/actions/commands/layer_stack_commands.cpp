// Adding, merging, arranging and aligning layers.
#include <algorithm>

#include <QApplication>

#include "actions/commands/prompts.h"
#include "actions/pxxActionsLayers.h"
#include "foundation/pxsettings.h"
#include "io/pixolanio.h"
#include "viewer/layers/layers_undo.h"

namespace pixolan {

namespace {

// Changes the stack of layers in a view: it inserts, merges, removes, reorders, groups and aligns
// them, and crops the background to the selection. Most commands are just a row that pairs a test
// for enabling with a call on the view, and the row also asks for undo and names the change to
// report. Adding and cropping have a Run of their own, which opens the undo step and sends the
// events itself, then returns false so that they aren't sent twice. Aligning also has its own Run,
// but returns whether something really changed.
bool HasOption(const TPixolanView& view, TPXLayerOption option) {
    return view.LayerOptions().Has(option);
}

// Merging, grouping and aligning make no sense for a single layer.
bool SelectsSeveral(TPixolanView& view) {
    return view.LayersSelCount(true) > 1;
}

// Only a picture can become the background.
bool CanSendBack(TPixolanView& view) {
    // The lowest index the layer may reach is 1 if it must stay above the background, otherwise 0.
    // A text layer at index 1 therefore can't go back, while a picture at index 1 can, unless the
    // background is protected.
    const bool staysAbove = view.CurrentLayer()->Kind() != pxlkImage || HasOption(view, loProtectBackground);
    return view.LayersSelCount(true) > 0 && view.LayersCurrent() > (staysAbove ? 1 : 0);
}

// The top layer has index LayersCount() - 1, so in a stack of 4 the layer at index 3 can't go any
// further.
bool CanBringForward(TPixolanView& view) {
    return view.LayersSelCount(true) > 0 && view.LayersCurrent() < view.LayersCount() - 1;
}

// Merges the selected layers with the background. Returns false if none was, as the current layer may be
// unselected.
bool MergeDown(TPXAction&, TPixolanView& view) {
    // The count is taken before merging, as a drop in the number of layers is the sign that
    // something was merged.
    const int count = view.LayersCount();
    view.LayersMergeSelected(true);
    return view.LayersCount() < count;
}

// The index is either a real position or one of the view's constants such as OneUp. Undo is
// requested here through the layer option, which is why the rows that call this don't set
// autoUndo.
void Arrange(TPixolanView& view, int newIndex) {
    view.LayersArrangeEx(pxliSelected, newIndex, HasOption(view, loAutoUndoChangesByUser), true,
                         HasOption(view, loSwapBackgroundProps));
}

}

// ---- Adding -----------------------------------------------------------------------------------------------

void TPixolanViewLayersAdd::SetLayerKind(TPXLayerKind kind) {
    // The rows are compared by address. Only the general command, which uses this class's own row,
    // can change its kind; a command with another row, such as the one for text layers, ignores
    // the call.
    if (&fRow == &Row)
        fLayerKind = kind;
}

bool TPixolanViewLayersAdd::Run(TPixolanView& view) {
    view.FinishEditing(); // so that the new layer isn't placed above a ruler or an empty text
    if (UseNewLayerDialog) {
        AddByDialog(view);
        return false;
    }
    QString fileName;
    // Only image layers ask for a file, and only if the view's options say so. Cancelling leaves
    // before the undo step is opened, so it neither changes the image nor leaves an undo entry.
    if (fLayerKind == pxlkImage && HasOption(view, loAutoPromptForImage)) {
        fileName = AskFile(*this, view,
                           {.DefaultFileType = -1, .LimitToFileType = -1, .ShowFormats = pxsfImagesOnly})
                       .Name;
        if (fileName.isEmpty())
            return false;
    }
    // The undo step must be open before the insertion and stays open until Run returns, so it also
    // spans the change of selection below.
    const TControlScope undo = BeginAutoUndo(view);
    const int index = Guarded(view, [&] { return Insert(view, fileName); });
    // A negative index means that the layer could not be inserted. The selection is then left as
    // it was, and the user is told instead of an event being sent.
    if (index >= 0) {
        view.Deselect(); // not before, so that undoing selects it again
        NotifyLayerChange(view, pxlCreated, index);
    } else {
        TellNotLoaded();
    }
    return false; // the events have been sent, with the new layer's index
}

// A new layer takes its shape and text from the settings. They also tell the view that a text is only a
// placeholder.
TControlScope TPixolanViewLayersAdd::SetLayerDefaults() {
    TPXGlobalSettings& settings = PXGlobalSettings();
    // The old values are copied before either setting is changed, as the settings are shared by
    // the whole program.
    const TPXShape shape = settings.DefaultLayerShape();
    const QString text = settings.DefaultLayerText();
    if (fLayerKind == pxlkShape)
        settings.SetDefaultLayerShape(Shape);
    if (fLayerKind == pxlkText)
        settings.SetDefaultLayerText(TranslateText(DefaultText));
    // The caller has to keep the returned scope in a variable for as long as the defaults are
    // needed, as its end puts the old values back. Both are restored whatever the kind, which does
    // no harm to the one that wasn't changed. The copies are captured by value because this
    // function's locals are gone by then.
    return {*qApp, [&settings, shape, text] {
                settings.SetDefaultLayerShape(shape);
                settings.SetDefaultLayerText(text);
            }};
}

void TPixolanViewLayersAdd::AddByDialog(TPixolanView& view) {
    // The scope must outlive the dialog call, or the dialog would see the user's usual shape and
    // text.
    const TControlScope defaults = SetLayerDefaults();
    view.LayersNewLayerDialog(fLayerKind, HasOption(view, loAutoPromptForImage));
}

int TPixolanViewLayersAdd::Insert(TPixolanView& view, const QString& fileName) {
    const TControlScope defaults = SetLayerDefaults();
    // The new layer goes directly above the current one. With 3 layers and the current one at
    // index 1 it gets index 2; with the current one at index 2 it gets index 3, which is the new
    // top.
    const int position = std::min(view.LayersCurrent() + 1, view.LayersCount());
    if (fLayerKind == pxlkShape)
        return view.LayersInsert(position, Shape);
    // The text passed here must be the same as the one SetLayerDefaults has put in the settings,
    // since that is how the view knows it for a placeholder.
    if (fLayerKind == pxlkText)
        return view.LayersInsert(position, TranslateText(DefaultText), 0, clNone, QString(), TFontStyles());
    // This covers image layers added without a prompt as well as kinds that have no file at all,
    // such as lines and angles.
    if (fileName.isEmpty())
        return view.LayersInsert(position, fLayerKind);
    const int index = view.LayersInsert(position, fileName);
    // The index has to be checked first, as a file that failed to load leaves no layer to fetch.
    // The negative index is passed on to Run, which reports the failure.
    if (index >= 0)
        view.GetLayer(index).RestoreAspectRatio(true);
    return index;
}

// The address of this row is what SetLayerKind checks for, so a command that should let its kind
// be changed must use this very row.
constinit const TViewCommand TPixolanViewLayersAdd::Row{
    .image = 44, .caption = PXMsg_NewLayer, .hint = PXMsg_AddANewLayerToThisImage, .value = pxlkImage};

constinit const TViewCommand TPixolanViewImageLayersAdd::Row{
    .image = 166, .caption = PXMsg_NewImageLayer, .hint = PXMsg_AddANewLayerToThisImage, .value = pxlkImage};

constinit const TViewCommand TPixolanViewShapeLayersAdd::Row{
    .image = 167, .caption = PXMsg_NewShapeLayer, .hint = PXMsg_AddANewLayerToThisImage, .value = pxlkShape};

constinit const TViewCommand TPixolanViewLineLayersAdd::Row{
    .image = 168, .caption = PXMsg_NewLineLayer, .hint = PXMsg_AddANewLayerToThisImage, .value = pxlkLine};

constinit const TViewCommand TPixolanViewPolylineLayersAdd::Row{.image = 169,
                                                                .caption = PXMsg_NewPolylineLayer,
                                                                .hint = PXMsg_AddANewLayerToThisImage,
                                                                .value = pxlkPolyline};

constinit const TViewCommand TPixolanViewAngleLayersAdd::Row{
    .image = 193, .caption = PXMsg_NewAngleLayer, .hint = PXMsg_AddANewLayerToThisImage, .value = pxlkAngle};

constinit const TViewCommand TPixolanViewTextLayersAdd::Row{
    .image = 170, .caption = PXMsg_NewTextLayer, .hint = PXMsg_AddANewLayerToThisImage, .value = pxlkText};

// ---- Merging, removing, arranging, grouping ---------------------------------------------------------------

constinit const TViewCommand TPixolanViewLayersMerge::Row{
    .image = 123,
    .needs = {iapRequiresSelectedLayer},
    .caption = PXMsg_MergeLayers,
    .hint = PXMsg_MergeSelectedLayersIntoASingleLayer,
    .enabled = SelectsSeveral,
    .autoUndo = true,
    .notify = pxlMerged,
    .execute = [](TPixolanView& view) { view.LayersMergeSelected(false); }};

// This uses attempt rather than execute because the merge can turn out to do nothing: the test
// looks at the current layer, but the merge works on the selected ones.
constinit const TViewCommand TPixolanViewLayersMergeToBackground::Row{
    .image = 204,
    .caption = PXMsg_MergeToBackground,
    .hint = PXMsg_MergeTheSelectedLayerWithTheBackgroundImage,
    .enabled = [](TPixolanView& view) { return view.LayersCurrent() > 0; },
    .autoUndo = true,
    .notify = pxlMerged,
    .attempt = MergeDown};

constinit const TViewCommand TPixolanViewLayersMergeAll::Row{
    .image = 46,
    .caption = PXMsg_MergeAllLayers,
    .hint = PXMsg_MergeAllLayersOfTheImageIntoASingleOne,
    .enabled = [](TPixolanView& view) { return view.LayersCount() > 1; },
    .autoUndo = true,
    .notify = pxlMerged,
    .execute = [](TPixolanView& view) { view.LayersMergeAll(true); }};

constinit const TViewCommand TPixolanViewLayersRemoveCurrent::Row{
    .image = 45,
    .caption = PXMsg_RemoveLayer,
    .hint = PXMsg_RemoveTheSelectedLayersFromTheImage,
    .enabled =
        [](TPixolanView& view) {
            return view.LayersSelCount(false) > 0 && !HasOption(view, loPreventLayerDelete);
        },
    .execute =
        [](TPixolanView& view) {
            // Undo is passed to the view as an argument, so the row doesn't set autoUndo as well.
            view.LayersRemoveEx(pxliSelected, HasOption(view, loAutoUndoChangesByUser), true,
                                HasOption(view, loSwapBackgroundProps), true);
        }};

constinit const TViewCommand TPixolanViewLayersMoveSendToBack::Row{
    .image = 91,
    .caption = PXMsg_SendToBack,
    .hint = PXMsg_PositionTheSelectedLayerBehindAllOthers,
    .enabled = CanSendBack,
    .execute = [](TPixolanView& view) {
        // A protected background keeps index 0, so the furthest back a layer can go is index 1.
        Arrange(view, HasOption(view, loProtectBackground) ? 1 : TPixolanView::ToBottom);
    }};

// Sharing CanSendBack matters here: with a protected background it refuses a current layer at
// index 1, which one step down would otherwise put in the background's place.
constinit const TViewCommand TPixolanViewLayersMoveSendBackward::Row{
    .image = 92,
    .caption = PXMsg_SendBackward,
    .hint = PXMsg_MoveTheSelectedLayerBackward,
    .enabled = CanSendBack,
    .execute = [](TPixolanView& view) { Arrange(view, TPixolanView::OneDown); }};

constinit const TViewCommand TPixolanViewLayersMoveBringForward::Row{
    .image = 93,
    .caption = PXMsg_BringForward,
    .hint = PXMsg_MoveTheSelectedLayerForward,
    .enabled = CanBringForward,
    .execute = [](TPixolanView& view) { Arrange(view, TPixolanView::OneUp); }};

constinit const TViewCommand TPixolanViewLayersMoveBringToFront::Row{
    .image = 94,
    .caption = PXMsg_BringToFront,
    .hint = PXMsg_BringTheSelectedLayerToTheFrontOfAllOthers,
    .enabled = CanBringForward,
    .execute = [](TPixolanView& view) { Arrange(view, TPixolanView::ToTop); }};

constinit const TViewCommand TPixolanViewLayersSelectAll::Row{
    .image = 124,
    .caption = PXMsg_SelectAll,
    .hint = PXMsg_SelectAllLayersOfTheImage,
    .enabled = [](TPixolanView& view) { return view.LayersCount() > 1; },
    .notify = pxlSelected,
    .execute = [](TPixolanView& view) { view.LayersSelectAll(true); }};

constinit const TViewCommand TPixolanViewLayersGroup::Row{
    .image = 126,
    .caption = PXMsg_GroupLayers,
    .hint = PXMsg_AddSelectedLayersToASelectionGroup,
    .enabled = SelectsSeveral,
    .autoUndo = true,
    .notify = pxlGrouped,
    .execute = [](TPixolanView& view) { view.LayersGroup(true); }};

// A group index of 0 means that the layer belongs to no group, so there is nothing to undo.
constinit const TViewCommand TPixolanViewLayersUngroup::Row{
    .image = 127,
    .needs = {iapRequiresSelectedLayer},
    .caption = PXMsg_UngroupLayers,
    .hint = PXMsg_RemoveSelectedLayersFromSelectionGroup,
    .enabled = [](TPixolanView& view) { return TargetLayer(view)->GroupIndex() > 0; },
    .autoUndo = true,
    .notify = pxlGrouped,
    .execute = [](TPixolanView& view) { view.LayersUngroup(true); }};

// There is no execute here, as the class's own Run does the work.
constinit const TViewCommand TPixolanViewLayersCropBackground::Row{
    .image = 154,
    .caption = PXMsg_CropBackgroundToSelection,
    .hint = PXMsg_CropTheBackgroundImageToMatchSelectedLayers,
    .enabled = [](TPixolanView& view) { return view.LayersSelCount(false) > 0; }};

bool TPixolanViewLayersCropBackground::Run(TPixolanView& view) {
    // Ending the edit can change what is selected, so the test that enabled the command is made
    // again afterwards.
    view.FinishEditing();
    if (!CanRun(view)) // only a ruler was selected
        return false;
    Guarded(view, [&] {
        // The undo scope lives inside the guarded call, so it has ended by the time the event is
        // sent.
        const TControlScope undo = BeginAutoUndo(view);
        view.LayersCropBackground(true, FillAlpha, AllowReduce, AllowEnlarge);
    });
    NotifyLayerChange(view, pxlResized, 0);
    return false; // the events have been sent, for layer 0
}

// ---- Aligning ---------------------------------------------------------------------------------------------

bool TPixolanViewLayersAlign::CanRun(TPixolanView& view) {
    return SelectsSeveral(view);
}

bool TPixolanViewLayersAlign::Run(TPixolanView& view) {
    // Layers that are already aligned would give an event without a change. Comparing the saved
    // records from before and after catches this, and Run then returns false.
    const QByteArray before = SaveLayerRecords(view);
    // The row's value is cast straight to the alignment type, so each aligning row must hold one
    // of its constants.
    view.LayersAlign(TPXAlignLayers(fRow.value), pxliSelected);
    return SaveLayerRecords(view) != before;
}

constinit const TViewCommand TPixolanViewLayersAlignLeftEdges::Row{
    .image = 146,
    .caption = PXMsg_AlignLeftEdges,
    .hint = PXMsg_AlignSelectedLayersToTheEdgeOfTheLeftmostLayer,
    .value = ilaAlignLeftEdges,
    .autoUndo = true,
    .notify = pxlMoved};

constinit const TViewCommand TPixolanViewLayersAlignRightEdges::Row{
    .image = 147,
    .caption = PXMsg_AlignRightEdges,
    .hint = PXMsg_AlignSelectedLayersToTheEdgeOfTheRightmostLayer,
    .value = ilaAlignRightEdges,
    .autoUndo = true,
    .notify = pxlMoved};

constinit const TViewCommand TPixolanViewLayersAlignTopEdges::Row{
    .image = 148,
    .caption = PXMsg_AlignTopEdges,
    .hint = PXMsg_AlignSelectedLayersToTheEdgeOfTheTopmostLayer,
    .value = ilaAlignTopEdges,
    .autoUndo = true,
    .notify = pxlMoved};

constinit const TViewCommand TPixolanViewLayersAlignBottomEdges::Row{
    .image = 149,
    .caption = PXMsg_AlignBottomEdges,
    .hint = PXMsg_AlignSelectedLayersToTheEdgeOfTheBottommostLayer,
    .value = ilaAlignBottomEdges,
    .autoUndo = true,
    .notify = pxlMoved};

constinit const TViewCommand TPixolanViewLayersAlignHorizontalCenters::Row{
    .image = 150,
    .caption = PXMsg_AlignHorizontalCenters,
    .hint = PXMsg_AlignSelectedLayersToHaveTheSameHorizontalCenter,
    .value = ilaAlignHorizontalCenters,
    .autoUndo = true,
    .notify = pxlMoved};

constinit const TViewCommand TPixolanViewLayersAlignVerticalCenters::Row{
    .image = 151,
    .caption = PXMsg_AlignVerticalCenters,
    .hint = PXMsg_AlignSelectedLayersToHaveTheSameVerticalCenter,
    .value = ilaAlignVerticalCenters,
    .autoUndo = true,
    .notify = pxlMoved};

// Matching sizes goes through the same Run as aligning edges, but it changes the layers'
// dimensions, so it is reported as a resize and not as a move.
constinit const TViewCommand TPixolanViewLayersMatchWidth::Row{
    .image = 152,
    .caption = PXMsg_MatchWidth,
    .hint = PXMsg_ResizeAllSelectedLayersToTheWidthOfTheWidestLayer,
    .value = ilaMatchWidth,
    .autoUndo = true,
    .notify = pxlResized};

constinit const TViewCommand TPixolanViewLayersMatchHeight::Row{
    .image = 153,
    .caption = PXMsg_MatchHeight,
    .hint = PXMsg_ResizeAllSelectedLayersToTheHeightOfTheTallestLayer,
    .value = ilaMatchHeight,
    .autoUndo = true,
    .notify = pxlResized};

}
