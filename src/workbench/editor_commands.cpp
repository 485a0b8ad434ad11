// What the commands of menus, buttons and keys do in this window: before the library's own work, in its place
// and after it.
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
#include "actions/pxxMenus.h"
#include "actions/pxxToolbars.h"
#include "actions/toolbars/special_controls.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/clipboard_files.h"
#include "foundation/desktop/file_names.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxwords.h"
#include "io/formats/file_formats.h"
#include "layers/kinds/line_layer.h"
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

// ---- What is meant ----------------------------------------------------------------------------------------

// It has no pixels. Who turns, sizes, paints or brightens meanwhile goes on with the picture.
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

// A pasted picture that is selected with it is meant rather than the one below all.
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

// A photograph has no other frames. Who looks for the next one means the next file.
bool TEditorWindow::SeeksInFolder(const TPXAction& command) {
    return Is<TPixolanViewBaseSeek>(command) && command.FindTarget() == &fView &&
           !fView.IsPdfViewerEnabled() && fView.IO().Params().ImageCount() <= 1;
}

// By what it leads to. The words for the first, the previous, the next and the last one follow each other.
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

// A drop-down button of a toolbar stands for the tool that was chosen last from its menu, or elsewhere.
TPXAction* TEditorWindow::ToolOf(const TPXAction& button) {
    const auto tool = fButtonTools.find(button.Tag);
    return Is<TViewDropDown>(button) && tool != fButtonTools.end() ? tool->second : nullptr;
}

static void ShowTool(TPXAction& button, const TPXAction& tool) {
    const QString keys = button.text().section('\n', 1); // to hold down
    const QString hint = keys.isEmpty() ? tool.Hint() : tool.Hint() + '\n' + keys;
    if (button.Hint() == hint)
        return;
    button.SetHint(hint);
    button.setCheckable(true);
    const auto& toolbar = static_cast<QToolBar&>(*button.parent());
    button.setIcon(ButtonIcon(ImageIndexOf(tool.data().toInt()), toolbar, toolbar.iconSize().width(), 0));
}

// ---- Pasting ----------------------------------------------------------------------------------------------

// A copied file only brings its name.
static bool ClipboardHasWords() {
    static constexpr char question = 0;
    return TActionList::Instance().OncePerClipboard(&question, 0, [] {
        const QMimeData* offered = QGuiApplication::clipboard()->mimeData();
        return offered && offered->hasText() && !offered->hasUrls();
    });
}

// A picture or layers go before them.
static bool ClipboardHasOnlyWords(TPixolanView& view) {
    static constexpr char question = 0;
    return TActionList::Instance().OncePerClipboard(&question, view.IsPdfViewerEnabled(), [&] {
        return ClipboardHasWords() && !view.Proc().CanPasteFromClipboard(pxcpLayer);
    });
}

// The file of a picture that was copied in another program. Nothing when there are several, or when something
// else can be pasted.
static QString CopiedPicture(TPixolanView& view) {
    const QStringList files = PasteFilesFromClipboard().value_or(TPXPastedFiles()).Files;
    const bool isPicture = files.size() == 1 && GetFileTypeByFileName(files.front()) != 0;
    return isPicture && !view.Proc().CanPasteFromClipboard(pxcpLayer) ? files.front() : QString();
}

// What is new lies near the corner of the picture, and a copy beside its original. Whoever looks at another
// part wants it there: in the middle, and beside what has come there before. New words wrap there.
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
    // A large one begins in sight.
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

// The grips of a photograph that is larger than the open picture would lie out of sight.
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

// Upon the picture, as if the user had written them there.
void TEditorWindow::PasteWords() {
    EditLayers();
    const auto editor = [this] { return dynamic_cast<TPXRichEdit*>(fView.LayersTextEditor()); };
    TSelectionMouse::GiveUpSelection(fView);
    fView.SetLayersCurrentEx(fView.LayersCount() - 1, true, true, true); // it comes to lie above that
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
        editor()->PasteAsPlainText(); // as large as the picture needs it, not as its page had it
    fView.LayersCancelEditor(true);   // what is typed from now on is a step of its own
    fView.LayersActivateTextEditor(fView.LayersCurrent());
}

bool TEditorWindow::MayPasteLayers() {
    const bool isEmpty = fFolder.ShownFile().isEmpty() && !fView.Modified();
    return !isEmpty && !fView.IsPdfViewerEnabled();
}

void TEditorWindow::PasteFile() {
    fView.FinishEditing();
    if (!MayPasteLayers()) // there was only a text without a word
        return;
    const QString name = CopiedPicture(fView);
    TPXBitmap picture;
    TIOParams file;
    if (!picture.Read(name, &file))
        return statusBar()->showMessage(
            FormatText(LookupMsgWord(PXMsg_XCantBeOpened), ExtractFileName(name)));
    fView.BringFromElsewhere(picture);
    TSelectionMouse::GiveUpSelection(fView);
    fView.LayersAddEx({.SrcBitmap = &picture, .DoSaveUndo = true, .PixelHeight = file.PixelHeightOnScreen()});
    FitPicture(fView);
    BringIntoSight(fView);
    EditLayers();
}

bool TEditorWindow::HasCopiedSelection() {
    return fView.Selected() && fView.SelectedRect() == fCopied;
}

// ---- Before a command, and in its place -------------------------------------------------------------------

// What the editor does in place of a command.
struct TInstead {
    std::function<void()> Run;
    bool Enabled = true;
    bool Checked = false;
};

// Whoever writes a note, the name of a file or a text upon the picture means that, and not what is selected
// in the picture. But a picture that comes without words is pasted upon the picture, and what was done before
// the first word is undone there.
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
    // Too many presses in a note don't change the picture.
    const bool staysThere = !isOnPicture && (text.CanUndo() || text.CanRedo());
    if (Is<TPixolanViewUndo>(command) && (text.CanUndo() || staysThere))
        return TInstead{[=] { text.Undo(); }, text.CanUndo()};
    if (Is<TPixolanViewRedo>(command) && (text.CanRedo() || staysThere))
        return TInstead{[=] { text.Redo(); }, text.CanRedo()};
    return {};
}

// The selected line, when its label waits for the first word.
static TPXLineLayer* LineToLabel(TPixolanView& view) {
    auto* line = dynamic_cast<TPXLineLayer*>(view.CurrentLayer());
    return line && line->LabelPosition() != pxlpHide && line->LabelText().trimmed().isEmpty() ? line
                                                                                              : nullptr;
}

// The words of a text upon the picture go and come back as one step. True when that was all: a text without a
// word goes at its end, and no redo brings it back.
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

// Whoever does it out of habit goes on with his text, or with the label of a line.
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
    // Who turns the picture by a button while he writes a note takes back that first.
    const TPixolanProc& picture = fView.Proc();
    const bool isTurn =
        (Is<TPixolanViewUndo>(command) && picture.GetUndoInfo(0).Id > fStepBeforeNote) ||
        (Is<TPixolanViewRedo>(command) && !fNotes.CanRedo() && picture.GetRedoInfo(0).Id > fStepBeforeNote);
    if (!fNotes.hasFocus() || !isTurn)
        if (const std::optional<TInstead> onWords = OnWords(fView, command))
            return onWords;
    // The frame of that tool is no selection to the library, but it looks like one.
    if (Is<TPixolanViewCrop>(command) && fView.InteractionState() == pxisCropping)
        return TInstead{[this] { fView.CropTool().Crop(); }};
    if (SeeksInFolder(command)) {
        const int entry = fFolder.PictureFor(command);
        return TInstead{[=, this] { fFolder.Choose(entry); }, entry >= 0 && entry != fFolder.SelectedImage()};
    }
    if (!Is<TPixolanViewPasteFromClipboard>(command) || !MayPasteLayers())
        return {};
    if (ClipboardHasOnlyWords(fView))
        return TInstead{[this] { PasteWords(); }};
    const auto isFile = [this] { return !CopiedPicture(fView).isEmpty(); };
    if (TActionList::Instance().OncePerClipboard(this, 0, isFile))
        return TInstead{[this] { PasteFile(); }};
    return {};
}

// Whichever menu, button or key the user takes.
void TEditorWindow::SteerCommands() {
    const QClipboard* const clipboard = QGuiApplication::clipboard();
    connect(clipboard, &QClipboard::dataChanged, this, [=, this] {
        fCopied = clipboard->ownsClipboard() && fView.Selected() ? fView.SelectedRect() : TPXRectangle();
        fCopiedNote = clipboard->ownsClipboard() && fNotes.hasFocus();
    });
    TActionList& commands = TActionList::Instance();
    commands.OnUpdate = [this](TPXAction& command, bool& handled) {
        // What comes from the clipboard is put upon the open picture, and not in its place. But whoever has
        // just copied what is selected wants it elsewhere, and other pictures are fitted into the frame.
        if (auto* paste = dynamic_cast<TPixolanViewPasteFromClipboard*>(&command))
            paste->PasteDest =
                MayPasteLayers() && (HasCopiedSelection() || !fView.Selected()) ? pxcpLayer : pxcpAuto;
        if (Is<TPixolanViewBaseSeek>(command))
            NameSeek(command);
        if (const TPXAction* tool = ToolOf(command))
            ShowTool(command, *tool);
        const std::optional<TInstead> instead = InsteadOf(command);
        if ((handled = instead || MeansPicture(command))) {
            command.setEnabled(!instead || instead->Enabled);
            command.setChecked(instead && instead->Checked); // but no tool for pixels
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
            if (MayPasteLayers()) // a picture would hide the text that is being written
                fView.FinishEditing();
            if (HasCopiedSelection())
                TSelectionMouse::GiveUpSelection(fView);
        } else if (Is<TPixolanViewMouseEditLayers>(command)) {
            // Who has just drawn a line would go on with its points, and couldn't turn it.
            if (!command.Checked())
                fView.SetMouseInteractLayers({});
        } else if (Is<TPixolanViewMouseInteractLayers>(command)) {
            // Texts and figures are also begun upon what is selected. Whoever chooses their tool once more
            // goes on with it.
            SelectPicture();
            handled = command.Checked();
        } else if (Is<TPixolanMViewProcAction>(command)) {
            // The folder's menu turns files, also that of the open picture. Unsaved changes go there first,
            // or the user gives them up, and the window then shows what has been done.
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
            // A fax is printed whole, as a document is.
            const TIOParams& file = fView.IO().Params();
            if ((handled = file.ImageCount() > 1 && (file.FileType == ioTIFF || file.FileType == ioDCX)))
                PrintPages(/*asThumbnails=*/false);
        } else if (auto* saveAs = dynamic_cast<TPixolanViewLayersPromptToSave*>(&command)) {
            saveAs->OffersOwnType = true; // a photograph with a text upon it is still one
        }
    };
    fView.SetOnProgress([this](void* worker, int percent) { ShowWork(worker, percent); });
    fView.OnActionExecute = [this](TPXView&, QObject& command, int) { FollowCommand(command); };
}

// ---- While it works ---------------------------------------------------------------------------------------

// Leaves all as it was, like any failure. But nobody needs to be told what he has chosen himself.
struct ECalledOff : std::exception, EControlDestroyed {};

// Whatever changes the picture, be it a command, a dialog or a tool, shows itself when it takes long, and can
// be called off until its last report. Not while a button of the mouse is held down: a window would take the
// drag away. Files are seen to where they are opened and saved.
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

// The hint of its command, however it was chosen. The groups of the toolbars make theirs only when they drop
// down.
void TEditorWindow::TellUseOfTool() {
    if (fTools.isEmpty())
        for (const int group : {idSelect, idMeasure, idAddLayers, idRetouch, idNewLayer})
            AddDropDownActions(fTools, group, [this](TPXAction& tool) {
                tool.BindTo(&fView);
                if (!Is<TPixolanViewMouseCreateImageLayers>(tool)) // that button begins with shapes
                    fButtonTools.try_emplace(tool.Tag, &tool);
            });
    fUse.setText(fCropTool.isChecked() ? fCropTool.statusTip() : QString());
    for (const QPointer<TPXAction>& tool : TActionList::Instance().Actions())
        if (tool && ChoosesTool(*tool)) {
            tool->Update();
            if (!tool || !tool->Checked())
                continue;
            fUse.setText(QString(tool->Hint()).replace('\n', ". "));
            if (tool->parent() == &fTools && !Is<TPixolanViewMouseCreateTextLayers>(*tool)) // has its own
                fButtonTools[tool->Tag] = tool;
        }
    if (fView.MouseInteractLayers().Has(mlCreateTextLayers)) // the library's own needs a drag
        fUse.setText(LookupMsgWord(PXMsg_HowToBeginAText));
    else if (fView.MouseInteractGeneral().Has(miCloneTool))
        fUse.setText(LookupMsgWord(PXMsg_HowToClone));
}

void TEditorWindow::EditLayers() {
    RestMouse();
    Run<TPixolanViewMouseEditLayers>();
}

// The first word makes the label, and not the command, whose step is taken back.
static void BeginLabel(TPixolanView& view) {
    const TPXLineLabelPos position = LineToLabel(view)->LabelPosition();
    view.Proc().CallOff(view.Proc().GetUndoInfo(0).Id);
    if (auto* line = dynamic_cast<TPXLineLayer*>(view.CurrentLayer()))
        line->SetLabelPosition(position);
}

void TEditorWindow::FollowCommand(QObject& command) {
    const bool pastes = Is<TPixolanViewPasteFromClipboard>(command);
    if (ChoosesTool(command)) // of two brushes, say
        fShownModes.reset();
    // The library takes the tool before it up again. Nobody who puts a brush away expects an eraser.
    if (auto* tool = dynamic_cast<TPixolanViewToolAction*>(&command)) {
        tool->Update();
        if (!tool->Checked())
            RestMouse();
    }
    // Who pastes or adds something goes on with that, also right after a click in the folder, and wants to
    // move it to its place.
    if (pastes)
        fView.setFocus();
    if ((pastes || Is<TPixolanViewLayersAdd>(command)) && fView.LayersCurrent() > 0) {
        if (pastes ? !fView.Selected() && !ClipboardHasLayers() : Is<TPixolanViewImageLayersAdd>(command))
            FitPicture(fView);
        if (!fView.Selected()) // else pixels have come into the frame
            BringIntoSight(fView, Is<TPixolanViewTextLayersAdd>(command));
        EditLayers();
    }
    // What waits for its words.
    const bool isLabel = Is<TPXLineLayerShowLabel>(command) && LineToLabel(fView);
    if (isLabel)
        BeginLabel(fView);
    if (isLabel || Is<TPixolanViewTextLayersAdd>(command))
        fView.LayersActivateTextEditor(fView.LayersCurrent());
}

}
