// Changes what the commands of menus, buttons and keys do in this window: before the library's own work,
// instead of it, and after it.
#include <algorithm>

#include <QClipboard>
#include <QLabel>
#include <QMimeData>
#include <QStatusBar>
#include <QTextEdit>
#include <QToolBar>

#include "actions/commands/action_list.h"
#include "actions/commands/editor.h"
#include "actions/menus/button_icons.h"
#include "actions/pxxActions.h"
#include "actions/pxxActionsLayers.h"
#include "actions/pxxActionsMulti.h"
#include "actions/pxxActionsRichEdit.h"
#include "actions/pxxMenus.h"
#include "actions/pxxToolbars.h"
#include "actions/toolbars/special_controls.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/clipboard_files.h"
#include "foundation/desktop/file_names.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxwords.h"
#include "io/component/bitmap_clipboard.h"
#include "io/formats/file_formats.h"
#include "layers/kinds/line_layer.h"
#include "params/exif/resolution_unit.h"
#include "pdf/pdf_viewer.h"
#include "platform/desktop/message_box.h"
#include "platform/text/text.h"
#include "processing/pixolanproc.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/services/layer_clipboard.h"
#include "viewer/tools/crop_tool.h"
#include "viewer/tools/tool_support.h"
#include "workbench/editor_window.h"

namespace pixolan {

template <typename... Kinds>
static bool Is(const QObject& command) {
    return (dynamic_cast<const Kinds*>(&command) || ...);
}

// ---- What commands apply to -------------------------------------------------------------------------------

// A figure has no pixels, so commands that rotate, resize, paint or brighten apply to the picture.
bool TEditorWindow::IsFigureSelected() {
    return fView.LayersCurrent() > 0 && fView.CurrentLayer()->Kind() != pxlkImage &&
           !fView.IsPdfViewerEnabled();
}

bool TEditorWindow::LacksPixels() {
    constexpr TPXMouseInteract tools{miCropTool,  miTransformTool, miRotateTool, miBrushTool,
                                     miCloneTool, miRetouchTool,   miColorFill,  miAlphaFill};
    return IsFigureSelected() && !(fView.MouseInteractGeneral() * tools).IsEmpty();
}

bool TEditorWindow::MeansPicture(const TPXAction& command) {
    constexpr int groups[] = {idSelect, idMeasure, idRetouch, idAdjustColors};
    const auto* onView = dynamic_cast<const TBasePXViewAction*>(&command);
    const TPXActionProperties needs = onView ? onView->ActionProperties() : TPXActionProperties();
    return IsFigureSelected() && ((needs.Has(iapRequiresImage) && !needs.Has(iapRequiresSelection)) ||
                                  std::ranges::count(groups, command.Tag) > 0);
}

void TEditorWindow::SelectPicture() {
    fView.FinishEditing();
    fView.SetLayersCurrentEx(0, true, true, true);
}

// Selects a pasted picture that was selected together with the figure, or else the background.
void TEditorWindow::LeaveFigure() {
    fView.FinishEditing();
    const auto isPicture = [this](int index) {
        TPXLayer& layer = fView.GetLayer(index);
        return layer.Kind() == pxlkImage && !layer.IsMask();
    };
    const TPXArrayOfInteger selected = fView.LayersSelectedList();
    const auto picture = std::ranges::find_if(selected, isPicture);
    fView.SetLayersCurrentEx(picture == selected.end() ? 0 : *picture, true, true, true);
}

// Whether the command goes to another file, as the picture has no other frames.
bool TEditorWindow::SeeksInFolder(const TPXAction& command) {
    return Is<TPixolanViewBaseSeek>(command) && command.FindTarget() == &fView &&
           !fView.IsPdfViewerEnabled() && fView.IO().Params().ImageCount() <= 1;
}

// Names the command after its destination. The words for the first, the previous, the next and the last one
// have successive numbers.
void TEditorWindow::NameSeek(TPXAction& seek) {
    const bool isPicture = SeeksInFolder(seek);
    if (!isPicture && !fView.IsPdfViewerEnabled())
        return seek.UpdateLanguage(); // a frame of this image
    const int which = Is<TPixolanViewSeekFirst>(seek)   ? 0
                      : Is<TPixolanViewSeekPrior>(seek) ? 1
                      : Is<TPixolanViewSeekNext>(seek)  ? 2
                                                        : 3;
    const auto word = [=](TMsgLanguageWords first) {
        return LookupMsgWord(TMsgLanguageWords(first + which));
    };
    seek.SetCaption(word(isPicture ? PXMsg_FirstPicture : PXMsg_FirstPage));
    seek.SetHint(word(isPicture ? PXMsg_DisplayTheFirstPictureInTheFolder : PXMsg_DisplayTheFirstPage));
}

// Returns the tool for which a drop-down button stands: the one that was last chosen, in its menu or
// elsewhere.
TPXAction* TEditorWindow::ToolOf(const TPXAction& button) {
    const auto tool = fButtonTools.find(button.Tag);
    return Is<TViewDropDown>(button) && tool != fButtonTools.end() ? tool->second : nullptr;
}

static void ShowTool(TPXAction& button, const TPXAction& tool) {
    const QString keys = button.text().section('\n', 1); // keys to hold down
    const QString hint = keys.isEmpty() ? tool.Hint() : tool.Hint() + '\n' + keys;
    if (button.Hint() == hint)
        return;
    button.SetHint(hint);
    button.setCheckable(true);
    const auto& toolbar = static_cast<QToolBar&>(*button.parent());
    button.setIcon(ButtonIcon(ImageIndexOf(tool.data().toInt()), toolbar, toolbar.iconSize().width(), 0));
}

// ---- Pasting ----------------------------------------------------------------------------------------------

// A copied file doesn't count, as its text is only its name.
static bool ClipboardHasWords() {
    static constexpr char question = 0;
    return TActionList::Instance().OncePerClipboard(&question, 0, [] {
        const QMimeData* offered = QGuiApplication::clipboard()->mimeData();
        return offered && TPXRichEdit::HasWords(*offered) && !offered->hasUrls();
    });
}

// Pictures and layers have priority over text.
static bool ClipboardHasOnlyWords(TPixolanView& view) {
    static constexpr char question = 0;
    return TActionList::Instance().OncePerClipboard(&question, view.IsPdfViewerEnabled(), [&] {
        return ClipboardHasWords() && !view.Proc().CanPasteFromClipboard(pxcpLayer);
    });
}

// Returns the file of a picture that was copied in another program. Empty if there are several, or if
// something else can be pasted.
static QString CopiedPicture(TPixolanView& view) {
    const QStringList files = PasteFilesFromClipboard().value_or(TPXPastedFiles()).Files;
    const bool isPicture = files.size() == 1 && GetFileTypeByFileName(files.front()) != 0;
    return isPicture && !view.Proc().CanPasteFromClipboard(pxcpLayer) ? files.front() : QString();
}

// New layers lie near the corner of the picture, and copies beside their original. If that is out of sight,
// this moves them to the middle of the visible part, beside layers that were put there before. A new text is
// wrapped there.
static void BringIntoSight(TPixolanView& view, bool isNewText = false) {
    const TPXArrayOfInteger layers = view.LayersSelectedList();
    const TRect sight = Intersection(view.VisibleBitmapRect(), view.GetLayer(0).LayerRect());
    TRect box = RectangleToRect(view.LayersRect(/*selectedOnly=*/true, /*excludeLayer0=*/true));
    if (layers.empty() || sight.IsEmpty() || !Intersection(box, sight).IsEmpty())
        return;
    TPXLayer& first = view.GetLayer(layers.front());
    if (const int room = sight.Width() * 3 / 4; isNewText && box.Width() > room) {
        box.Right = box.Left + room;
        first.SetWidth(room);
    }
    // A large layer begins in the visible part.
    TPoint way{std::max((sight.Left + sight.Right - box.Left - box.Right) / 2, sight.Left - box.Left),
               std::max((sight.Top + sight.Bottom - box.Top - box.Bottom) / 2, sight.Top - box.Top)};
    const auto isTaken = [&] {
        for (int i = 1; i < layers.front(); ++i)
            if (const TPXLayer& other = view.GetLayer(i);
                other.PosX() == first.PosX() + way.X && other.PosY() == first.PosY() + way.Y)
                return true;
        return false;
    };
    const int step = std::max(qRound(2000 / view.Zoom()), 1); // 20 pixels of the screen
    while (isTaken())
        way = {way.X + step, way.Y + step};
    for (const int layer : layers)
        view.GetLayer(layer).MoveTo(view.GetLayer(layer).PosXD() + way.X,
                                    view.GetLayer(layer).PosYD() + way.Y);
}

// Reduces a photograph that is larger than the open picture, as its grips would be out of sight.
static void FitPicture(TPixolanView& view) {
    TPXLayer& picture = *view.CurrentLayer();
    const QSizeF size(picture.Width(), picture.Height()),
        room(view.GetLayer(0).Width(), view.GetLayer(0).Height());
    if (size.boundedTo(room) == size)
        return;
    const QSizeF fitted = size.scaled(room, Qt::KeepAspectRatio);
    picture.SetWidth(std::max(qRound(fitted.width()), 1));
    picture.SetHeight(std::max(qRound(fitted.height()), 1));
}

// Pastes text on the picture, as if the user had written it there.
void TEditorWindow::PasteWords() {
    EditLayers();
    const auto editor = [this] { return dynamic_cast<TPXRichEdit*>(fView.LayersTextEditor()); };
    TSelectionMouse::GiveUpSelection(fView);
    fView.SetLayersCurrentEx(fView.LayersCount() - 1, true, true, true); // the text is added above it
    {
        const TControlScope unreported = fView.Temporarily(fView.OnActionExecute, {});
        TPixolanViewTextLayersAdd newText;
        newText.SetPixolanView(&fView);
        newText.Execute();
    }
    BringIntoSight(fView, /*isNewText=*/true);
    const TControlScope oneStep = WithoutAutoUndo(fView);
    fView.LayersActivateTextEditor(fView.LayersCurrent());
    if (editor())
        editor()->PasteAsPlainText(); // in a size for the picture, not that of its page
    fView.LayersCancelEditor(true);   // further typing is an undo step of its own
    fView.LayersActivateTextEditor(fView.LayersCurrent());
}

bool TEditorWindow::MayPasteLayers() {
    const bool isEmpty = fFolder.ShownFile().isEmpty() && !fView.Modified();
    return !isEmpty && !fView.IsPdfViewerEnabled();
}

void TEditorWindow::PasteFile() {
    fView.FinishEditing();
    if (!MayPasteLayers()) // there was only an empty text
        return;
    const QString name = CopiedPicture(fView);
    TPXBitmap picture;
    TIOParams file;
    if (!fView.ReadFromElsewhere(name, picture, file))
        return statusBar()->showMessage(
            FormatText(LookupMsgWord(PXMsg_XCantBeOpened), ExtractFileName(name)));
    TSelectionMouse::GiveUpSelection(fView);
    fView.LayersAddEx({.SrcBitmap = &picture, .DoSaveUndo = true, .PixelHeight = file.PixelHeightOnScreen()});
    FitPicture(fView);
    BringIntoSight(fView);
    EditLayers();
}

// Otherwise, the next of several screenshots could only be put on the one that was saved before it.
void TEditorWindow::PasteAsNewPicture() {
    if (!ClipboardHasBitmap() || !MayDiscardPicture())
        return;
    ShowNothing();
    Run<TPixolanViewPasteFromClipboard>();
}

bool TEditorWindow::HasCopiedSelection() {
    return fView.Selected() && fView.SelectedRect() == fCopied;
}

// ---- Before a command, and in its place -------------------------------------------------------------------

// What the editor does instead of a command.
struct TInstead {
    std::function<void()> Run;
    bool Enabled = true;
    bool Checked = false;
};

// While the user writes a note, the name of a file or a text on the picture, commands apply to that, and not
// to the selection in the picture. But a picture without words is pasted on the open picture, and undoing
// before the first word changes the picture.
static std::optional<TInstead> OnWords(TPixolanView& view, const TPXAction& command) {
    QWidget* const focused = TActionList::Instance().FocusedControl();
    QWidget* const open = focused && TEditor::IsEditor(*focused) ? focused : view.LayersTextEditor();
    if (!open)
        return {};
    const TEditor text(*open);
    const bool isOnPicture = open == view.LayersTextEditor();
    if (Is<TPixolanViewCutToClipboard>(command))
        return TInstead{[=] { text.Cut(); }, text.HasSelection()};
    if (Is<TPixolanViewCopyToClipboard>(command))
        return TInstead{[=] { text.Copy(); }, text.HasSelection()};
    if (Is<TPixolanViewPasteFromClipboard>(command) && (isOnPicture ? ClipboardHasWords() : text.CanPaste()))
        return TInstead{[=] { text.Paste(); }};
    // Pressing the key too often in a note doesn't change the picture.
    const bool staysThere = !isOnPicture && (text.CanUndo() || text.CanRedo());
    if (Is<TPixolanViewUndo>(command) && (text.CanUndo() || staysThere))
        return TInstead{[=] { text.Undo(); }, text.CanUndo()};
    if (Is<TPixolanViewRedo>(command) && (text.CanRedo() || staysThere))
        return TInstead{[=] { text.Redo(); }, text.CanRedo()};
    return {};
}

// Returns the selected line if its label is visible, but still empty.
static TPXLineLayer* LineToLabel(TPixolanView& view) {
    auto* line = dynamic_cast<TPXLineLayer*>(view.CurrentLayer());
    return line && line->LabelPosition() != pxlpHide && line->LabelText().trimmed().isEmpty() ? line
                                                                                              : nullptr;
}

// Ends the editing of a text on the picture, so that its words are undone and redone as one step. Returns
// true if nothing else is to be undone: a text without words disappears when its editing ends, and can't be
// redone.
static bool UndoWords(TPixolanView& view) {
    if (!view.LayersTextEditor())
        return false;
    const TEditor text(*view.LayersTextEditor());
    while (text.CanRedo() && !text.ReadOnly())
        text.Redo();
    const int before = view.LayersCount();
    const bool isNewLabel = !text.CanUndo() && LineToLabel(view);
    view.FinishEditing();
    return view.LayersCount() < before || isNewLabel;
}

// Saves, and then goes on editing the text or the label.
void TEditorWindow::SaveWhileWriting() {
    const int text = fView.TextEditingLayer(), layers = fView.LayersCount();
    const auto words = [this] { return dynamic_cast<TPXRichEdit*>(fView.LayersTextEditor()); };
    const auto label = [this] { return dynamic_cast<QTextEdit*>(fView.LayersTextEditor()); };
    const QTextCursor place = label() ? label()->textCursor() : QTextCursor();
    const TCharRange selected =
        words() ? words()->GetSelection() : TCharRange{place.anchor(), place.position()};
    fView.FinishEditing();
    Save();
    if (fView.LayersCount() != layers || fView.LayersCurrent() != text) // it was still empty
        return;
    fView.LayersActivateTextEditor(text);
    if (words()) {
        words()->SetSelection(selected.cpMin, selected.cpMax, false);
    } else if (label()) {
        QTextCursor cursor = label()->textCursor();
        cursor.setPosition(selected.cpMin);
        cursor.setPosition(selected.cpMax, QTextCursor::KeepAnchor);
        label()->setTextCursor(cursor);
    }
}

std::optional<TInstead> TEditorWindow::InsteadOf(const TPXAction& command) {
    if (TPXAction* tool = ToolOf(command)) {
        tool->Update();
        return TInstead{[=] { tool->Execute(); }, tool->isEnabled(), tool->Checked()};
    }
    if (Is<TPixolanViewCopyToClipboard>(command) && fUse.hasFocus() && fUse.hasSelectedText())
        return TInstead{[this] { QGuiApplication::clipboard()->setText(fUse.selectedText()); }};
    // If the user has changed the picture by a button while writing a note, that change is undone first.
    const TPixolanProc& picture = fView.Proc();
    const bool isTurn =
        (Is<TPixolanViewUndo>(command) && picture.GetUndoInfo(0).Id > fStepBeforeNote) ||
        (Is<TPixolanViewRedo>(command) && !fNotes.CanRedo() && picture.GetRedoInfo(0).Id > fStepBeforeNote);
    if (!fNotes.hasFocus() || !isTurn)
        if (const std::optional<TInstead> onWords = OnWords(fView, command))
            return onWords;
    // The frame of the crop tool looks like a selection, but the library doesn't count it as one.
    if (Is<TPixolanViewCrop>(command) && fView.InteractionState() == pxisCropping)
        return TInstead{[this] { fView.CropTool().Crop(); }};
    if (SeeksInFolder(command)) {
        const int entry = fFolder.PictureFor(command);
        return TInstead{[=, this] { fFolder.Choose(entry); }, entry >= 0 && entry != fFolder.SelectedImage()};
    }
    // In an empty window, there is nothing to put a picture on, so it is opened.
    if (Is<TPixolanViewImageLayersAdd>(command) && !fFolder.ShowsPicture())
        return TInstead{[this] { AskAndOpen(); }};
    if (!Is<TPixolanViewPasteFromClipboard>(command) || !MayPasteLayers())
        return {};
    if (ClipboardHasOnlyWords(fView))
        return TInstead{[this] { PasteWords(); }};
    const auto isFile = [this] { return !CopiedPicture(fView).isEmpty(); };
    if (TActionList::Instance().OncePerClipboard(this, 0, isFile))
        return TInstead{[this] { PasteFile(); }};
    return {};
}

// Handles all commands, whether the user chooses them by a menu, a button or a key.
void TEditorWindow::SteerCommands() {
    const QClipboard* const clipboard = QGuiApplication::clipboard();
    connect(clipboard, &QClipboard::dataChanged, this, [=, this] {
        fCopied = clipboard->ownsClipboard() && fView.Selected() ? fView.SelectedRect() : TPXRectangle();
        fCopiedNote = clipboard->ownsClipboard() && fNotes.hasFocus();
    });
    TActionList& commands = TActionList::Instance();
    commands.OnUpdate = [this](TPXAction& command, bool& handled) {
        // Pictures from the clipboard are put on the open picture, and don't replace it. If there is a
        // selection, they are fitted into it, unless it has just been copied itself. In an empty window,
        // copied layers become a picture.
        if (auto* paste = dynamic_cast<TPixolanViewPasteFromClipboard*>(&command)) {
            paste->PasteDest = fView.IsPdfViewerEnabled()                  ? pxcpAuto
                               : !MayPasteLayers()                         ? pxcpFullImage
                               : HasCopiedSelection() || !fView.Selected() ? pxcpLayer
                                                                           : pxcpAuto;
            fPasteNew.setEnabled(TActionList::Instance().OncePerClipboard(&fPasteNew, 0, ClipboardHasBitmap));
        }
        if (Is<TPixolanViewBaseSeek>(command))
            NameSeek(command);
        if (Is<TPXRichEditPromptToOpen>(command)) // its key opens a picture, also from within the notes
            command.setShortcuts(QList<QKeySequence>());
        if (const TPXAction* tool = ToolOf(command))
            ShowTool(command, *tool);
        const std::optional<TInstead> instead = InsteadOf(command);
        if ((handled = instead || MeansPicture(command))) {
            command.setEnabled(!instead || instead->Enabled);
            command.setChecked(instead && instead->Checked); // tools for pixels aren't checked
        }
    };
    commands.OnExecute = [this](TPXAction& command, bool& handled) {
        if (const std::optional<TInstead> instead = InsteadOf(command)) {
            instead->Run();
            handled = true;
            return;
        }
        if (MeansPicture(command))
            LeaveFigure();
        if (Is<TPixolanViewUndo>(command)) {
            handled = UndoWords(fView);
        } else if (Is<TPixolanViewPasteFromClipboard>(command)) {
            if (MayPasteLayers()) // a picture would hide the text that is being edited
                fView.FinishEditing();
            if (HasCopiedSelection())
                TSelectionMouse::GiveUpSelection(fView);
        } else if (Is<TPixolanViewMouseInteractLayers>(command)) {
            // Texts and figures can also be started on a selected layer. If their tool is chosen once more,
            // it stays on.
            const bool isOn = command.Checked();
            if (!Is<TPixolanViewMouseEditLayers>(command)) {
                SelectPicture();
                handled = isOn;
            }
            // Switches the previous tool off first. Otherwise, after drawing a line, the user could only move
            // its points, and not rotate it.
            if (!isOn)
                fView.SetMouseInteractLayers({});
        } else if (Is<TPixolanMViewProcAction>(command)) {
            // The folder's menu rotates files, including that of the open picture. Unsaved changes are saved
            // to it first, or discarded, and the window then shows the result.
            auto* turn = dynamic_cast<TPixolanMViewTurnAction*>(&command);
            handled = (fFolder.SelectedFilenames().contains(fFolder.ShownFile()) && !OpenAgain()) ||
                      (turn && fFolder.TurnSelected(*turn));
        } else if (Is<TPXPdfViewerDeletePage>(command)) {
            const int page = fView.PdfViewer().PageIndex() + 1;
            handled = ShowMessageBox(this, QMessageBox::Question, "Workbench",
                                     FormatText(LookupMsgWord(PXMsg_DeletePageXForGood), page),
                                     QMessageBox::Yes | QMessageBox::No) != QMessageBox::Yes;
        } else if (Is<TPixolanViewBaseSeek>(command)) {
            fView.SetPlaying(false);
        } else if ((handled = Is<TPixolanViewLayersSave>(command) && fView.TextEditingLayer() > 0 &&
                              !fNotes.hasFocus())) {
            SaveWhileWriting();
        } else if (auto* print = dynamic_cast<TPixolanViewDoPrintPreviewDialog*>(&command)) {
            print->PrintTitle = ExtractFileName(fFolder.ShownFile());
            // All pages of a fax are printed, like those of a document.
            const TIOParams& file = fView.IO().Params();
            if ((handled = file.ImageCount() > 1 && (file.FileType == ioTIFF || file.FileType == ioDCX)))
                PrintPages(/*asThumbnails=*/false);
        } else if (auto* saveAs = dynamic_cast<TPixolanViewLayersPromptToSave*>(&command)) {
            saveAs->OffersOwnType = true; // a photograph with a text on it keeps its file type
        }
    };
    fView.SetOnProgress([this](void* worker, int percent) { ShowWork(worker, percent); });
    fView.OnActionExecute = [this](TPXView&, QObject& command, int) { FollowCommand(command); };
}

// ---- While it works ---------------------------------------------------------------------------------------

// Raised when the user cancels. Everything is left as it was, as after any failure, but no message is shown.
struct ECalledOff : std::exception, EControlDestroyed {};

// Shows the progress of any command, dialog or tool that takes long to change the picture, and lets the user
// cancel it. Nothing is shown while a mouse button is held down, as a new window would end the drag. Opening
// and saving files have their own progress.
void TEditorWindow::ShowWork(void* worker, int percent) {
    if (fShowsWork || percent >= 100 || fView.MouseCapture() || worker == &fView.IO())
        return;
    if (!fWork)
        fWork.emplace(this, LookupMsgWord(PXMsg_WorkingOnThePicture));
    const TTemporarily atWork(fShowsWork, true);
    if (fWork->GoesOn(percent))
        return;
    fWork.reset();
    throw ECalledOff();
}

// ---- After it ---------------------------------------------------------------------------------------------

static bool ChoosesTool(const QObject& command) {
    return Is<TPixolanViewMouseInteract, TPixolanViewMouseInteractLayers, TPixolanViewToolAction>(command);
}

// Shows the hint of the tool's command, however the tool was chosen. `fTools` has all these commands, as
// toolbars create those of their groups only when they drop down.
void TEditorWindow::TellUseOfTool() {
    if (fTools.isEmpty())
        for (const int group : {idSelect, idMeasure, idAddLayers, idRetouch, idNewLayer})
            AddDropDownActions(fTools, group, [this](TPXAction& tool) {
                tool.BindTo(&fView);
                if (!Is<TPixolanViewMouseCreateImageLayers>(tool)) // its button begins with shapes
                    fButtonTools.try_emplace(tool.Tag, &tool);
            });
    fUse.setText(fCropTool.isChecked() ? fCropTool.statusTip() : QString());
    for (const QPointer<TPXAction>& tool : TActionList::Instance().Actions())
        if (tool && ChoosesTool(*tool)) {
            tool->Update();
            if (!tool || !tool->Checked())
                continue;
            fUse.setText(QString(tool->Hint()).replace('\n', ". "));
            if (tool->parent() == &fTools && !Is<TPixolanViewMouseCreateTextLayers>(*tool)) // has a button
                fButtonTools[tool->Tag] = tool;
        }
    fAwaitsLine = fAwaitsLine && fView.MouseInteractGeneral().Has(miMeasureLength);
    if (fAwaitsLine)
        fUse.setText(LookupMsgWord(PXMsg_HowToSetScale));
    else if (fView.MouseInteractLayers().Has(mlCreateTextLayers)) // the library's hint describes a drag
        fUse.setText(LookupMsgWord(PXMsg_HowToBeginAText));
    else if (fView.MouseInteractGeneral().Has(miCloneTool))
        fUse.setText(LookupMsgWord(PXMsg_HowToClone));
}

void TEditorWindow::EditLayers() {
    RestMouse();
    Run<TPixolanViewMouseEditLayers>();
}

// The label begins with its first word. So the undo step of the command is removed.
static void BeginLabel(TPixolanView& view) {
    const TPXLineLabelPos position = LineToLabel(view)->LabelPosition();
    view.Proc().CallOff(view.Proc().GetUndoInfo(0).Id);
    if (auto* line = dynamic_cast<TPXLineLayer*>(view.CurrentLayer()))
        line->SetLabelPosition(position);
}

void TEditorWindow::FollowCommand(QObject& command) {
    const bool pastes = Is<TPixolanViewPasteFromClipboard>(command),
               adds = Is<TPixolanViewLayersAdd>(command);
    if (ChoosesTool(command)) // two brushes may have the same modes
        fShownModes.reset();
    // When a tool is switched off, the library returns to the previous one, which the user wouldn't expect.
    if (auto* tool = dynamic_cast<TPixolanViewToolAction*>(&command)) {
        tool->Update();
        if (!tool->Checked())
            RestMouse();
    }
    // After pasting or adding something, the user goes on with that, and can move it to its place or remove
    // it. This also applies after a click in the folder, where Delete would mean the file, and to a selected
    // figure that a command has changed or brought back.
    if (pastes || adds || (fFolder.hasFocus() && fView.LayersCurrent() > 0))
        fView.setFocus();
    // The resolution of a new picture from the clipboard isn't known, so it is measured in pixels.
    if (int& unit = fView.IO().Params().EXIF_ResolutionUnit;
        pastes && fFolder.ShownFile().isEmpty() && unit == ruToldElsewhere)
        unit = ruNone;
    if ((pastes || adds) && fView.LayersCurrent() > 0) {
        if (pastes ? !fView.Selected() && !ClipboardHasLayers() : Is<TPixolanViewImageLayersAdd>(command))
            FitPicture(fView);
        if (!fView.Selected()) // otherwise pixels were pasted into the selection
            BringIntoSight(fView, Is<TPixolanViewTextLayersAdd>(command));
        EditLayers();
    }
    // New texts and empty labels are edited at once.
    const bool isLabel = Is<TPXLineLayerShowLabel>(command) && LineToLabel(fView);
    if (isLabel)
        BeginLabel(fView);
    if (isLabel || Is<TPixolanViewTextLayersAdd>(command))
        fView.LayersActivateTextEditor(fView.LayersCurrent());
}

}
