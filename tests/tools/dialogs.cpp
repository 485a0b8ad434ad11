// Shows one of the library's dialogs or controls on a picture, to try it by hand or by script.
//
//   dialogs NAME [FILE]
//
// Without a name it lists them. The user's choices are written to the standard output.
#include <QDir>
#include <QHBoxLayout>
#include <QTextStream>

#include "dialogs/files/preview_window.h"
#include "dialogs/histogrambox.h"
#include "dialogs/hsvbox.h"
#include "dialogs/pxgradientbar.h"
#include "dialogs/pxxColorButton.h"
#include "dialogs/pxxColorCurve.h"
#include "dialogs/pxxLayerProps.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "foundation/startup.h"
#include "io/pxmio.h"
#include "multiview/pxxFolderMView.h"
#include "platform/controls/application.h"
#include "processing/pixolanproc.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/retouch_tool.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// Looks up the name from the command line in a table of functions and runs the one it finds on a
// stage, which is a view with a picture and a column beside it. Functions for controls add them to
// the column and return at once; callbacks then print what the user does. Functions for dialogs
// return when the user has finished, and most print the outcome themselves. Afterwards main looks
// at the column: if it is empty the program ends, otherwise the event loop keeps the controls
// alive. Each line is flushed, so a script can read it while the program runs.
void Say(const QString& line) {
    QTextStream(stdout) << line << Qt::endl;
}

// Controls are placed at the left of the view; dialogs open over it.
struct TStage {
    TPixolanView& View;
    QBoxLayout& Column;

    template <typename Control>
    Control& Add() {
        // The control has no parent yet. The layout makes it a child of the window, which deletes
        // it. Adding it also tells main that the program has to stay open.
        auto* control = new Control;
        Column.addWidget(control);
        return *control;
    }
};

void ColorButtons(TStage stage) {
    for (int i = 0; i < 2; ++i) {
        auto& button = stage.Add<TPXColorButton>();
        button.SetEnableTransparency(true);
        button.OnSelectColor = [](TPXColorButton& sender) { Say(ColorToHtml(sender.SelectedColor(), true)); };
    }
}

void HSVBox(TStage stage) {
    stage.Add<THSVBox>().OnChange = [](THSVBox& box) {
        Say(QString("%1 %2 %3 %4")
                .arg(box.Hue())
                .arg(box.Sat())
                .arg(box.Val())
                .arg(ColorToHtml(box.Color(), false)));
    };
}

void GradientBar(TStage stage) {
    stage.Add<TPXGradientBar>().OnChange = [](TPXGradientBar& bar) {
        Say(QString::number(bar.ColorIndex()));
    };
}

void Histograms(TStage stage) {
    const std::pair<THistogramKind, THistogramStyle> looks[] = {
        {{hkGray}, hsBars}, {{hkRed, hkGreen, hkBlue}, hsLines}, {{hkHue}, hsFilledLines}};
    for (const auto& [kind, style] : looks) {
        auto& box = stage.Add<THistogramBox>();
        box.SetHistogramKind(kind);
        box.SetHistogramStyle(style);
        box.SetMouseInteract(mhSelectRange);
        // The boxes are attached to the same processor, that of the view, so they show the same
        // picture in different looks.
        box.SetAttachedPixolanProc(&stage.View.Proc());
        box.OnSelectionChanged = [](THistogramBox& sender) {
            Say(QString("%1 %2").arg(sender.MinSelected()).arg(sender.MaxSelected()));
        };
    }
}

void Curve(TStage stage) {
    auto& curve = stage.Add<TPXColorCurve>();
    curve.AssignSource(*stage.View.PXBitmap());
    curve.SetPreviewPixolanView(&stage.View);
    curve.OnChange = [](TPXColorCurve& sender) { Say(sender.WriteCurveToStr()); };
}

void SaveOptions(TStage stage) {
    TPixolanIO& io = stage.View.IO();
    io.SimplifiedParamsDialogs = false;
    io.PreviewsParams = {ioppDefaultLockPreview, ioppApplyButton};
    Say(io.DoPreviews({ppALL}) ? io.Params().FileTypeStr() : "cancelled");
}

void Effects(TStage stage) {
    TPixolanProc& proc = stage.View.Proc();
    // The dialog comes back after each accepted round, so effects add up on the picture until the
    // user cancels.
    while (proc.DoPreviews({peAll}))
        Say(proc.PreviewsLog().join(", "));
}

// The type is a template parameter so that each instance has the plain signature that the table of
// exhibits needs.
template <TPXDialogType Type>
void Print(TStage stage) {
    PXGlobalSettings().SetDialogMeasureUnit(pxduSelectableDefCm);
    Say(stage.View.IO().DoPrintPreviewDialog(Type) ? "printed" : "cancelled");
}

// Prints the pictures in the folder of the file, or the one that is shown.
template <bool Saves>
void PrintMany(TStage stage) {
    TPixolanFolderMView list;
    // A picture that was made here instead of loaded has no file name and so no folder; then the
    // list gets just that picture.
    if (const QString folder = ExtractFilePath(stage.View.IO().Params().Filename); !folder.isEmpty())
        list.SetFolder(folder);
    else
        list.AppendImage(*stage.View.PXBitmap());
    const bool isDone =
        Saves ? list.MIO().DoSavePreviewDialog({}, "Heading") : list.MIO().DoPrintPreviewDialog();
    Say(isDone ? "done" : "cancelled");
}

void Open(TStage stage) {
    const QString name = stage.View.IO().ExecuteOpenDialog({.InitialDir = QDir::currentPath()});
    Say(QString("%1 %2").arg(name).arg(stage.View.IO().Params().ImageIndex()));
}

void Save(TStage stage) {
    const QString name = stage.View.IO().ExecuteSaveDialog({.InitialDir = QDir::currentPath()});
    // An empty name means that no file was chosen. Nothing is saved then, but the empty line is
    // still written.
    if (!name.isEmpty())
        stage.View.IO().SaveToFile(name, 0);
    Say(name);
}

void PreviewWindow(TStage stage) {
    ShowBitmapPreviewForm(stage.View.PXBitmap(), {.ShowButtons = true});
}

// Adds a layer of each kind. The last one is selected.
void AddLayers(TPixolanView& view) {
    TPXBitmap picture(120, 90, clWhite);
    picture.GradientFill(clRed, clWhite, gdVertical);
    view.LayersAddEx({.Kind = pxlkImage, .SrcBitmap = &picture});
    // The order is relied on below. The image has become layer 1, so these are layers 2 to 7: the
    // polyline is 4, the first text 5 and the second text 7. This holds for a view that had no
    // layers but layer 0 before.
    for (const TPXLayerKind kind : {pxlkShape, pxlkLine, pxlkPolyline, pxlkText, pxlkAngle, pxlkText})
        view.LayersAddEx({.Kind = kind});
    view.GetLayer(4).SetProperties("PXLP_PolylinePoints", "0,1000,300,0,600,800,1000,100");
    view.GetLayer(5).SetProperties("PXLP_Text", "Plain text");
    view.GetLayer(7).SetProperties(
        {"PXLP_EnableFormatting=True", R"(PXLP_RichText={\rtf1\fs28 Some {\b bold} and {\i slanted} text})"});
    // Starts after layer 0, which is there from the beginning. The others form a grid with three
    // in a row: layer 5 has column 4 % 3 = 1 and row 4 / 3 = 1, so it is placed at (190, 170).
    for (int i = 1; i < view.LayersCount(); ++i)
        view.GetLayer(i).SetBounds(20 + (i - 1) % 3 * 170, 20 + (i - 1) / 3 * 150, 120, 90);
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers});
    view.Update();
}

void LayerEditor(TStage stage) {
    AddLayers(stage.View);
    auto& editor = stage.Add<TPXLayerProps>();
    editor.SetShowAdvanced(true);
    editor.SetAttachedPixolanView(&stage.View);
}

// Opens the dialog for one layer after the other, until the user cancels.
void LayerDialogs(TStage stage) {
    AddLayers(stage.View);
    // The dialog is part of the condition, so a cancelled one ends the loop before its layer's
    // name is written.
    for (int i = 1; i < stage.View.LayersCount() && stage.View.LayersShowPropertiesDialog(i); ++i)
        Say(stage.View.GetLayer(i).Name());
}

// Opens the dialog for each fill, the clone tool and each way of retouching, until the user cancels.
void BrushDialogs(TStage stage) {
    TPixolanView& view = stage.View;
    // Gives the brush an image, so that a fill which uses one has something to paint with.
    view.BrushTool().BrushImage().Assign(*view.PXBitmap());
    // Chooses the tool first, then opens the dialog for it. The result is false when the user
    // cancels, which ends the whole series.
    const auto show = [&](TPXMouseInteract tool) {
        view.SetMouseInteractGeneral(tool);
        return view.BrushShowPropertiesDialog(false);
    };
    // Counts through the enumeration, including both ends. A fill that is added outside these two
    // values isn't shown.
    for (int fill = pxbfSolid; fill <= pxbfSmartEraser; ++fill) {
        view.BrushTool().BrushGradient = gpgVertical;
        view.BrushTool().SetBrushFill(TPXBrushFill(fill));
        if (!show({miBrushTool}))
            return;
    }
    if (!show({miCloneTool}))
        return;
    // As with the fills, the loop covers the values between the two names, so their order in the
    // enumeration matters.
    for (int mode = pxrmSmudge; mode <= pxrmCustom; ++mode) {
        view.RetouchTool().SetRetouchMode(TPXRetouchMode(mode));
        if (!show({miRetouchTool}))
            return;
    }
}

// The map sorts by name, so the usage text lists the names alphabetically and not in the groups
// below.
const std::map<QString, std::function<void(TStage)>> Exhibits = {
    // Controls
    {"color-button", ColorButtons},
    {"curve", Curve},
    {"gradient-bar", GradientBar},
    {"histogram", Histograms},
    {"hsv-box", HSVBox},
    // Properties
    {"brush", BrushDialogs},
    {"layer", LayerDialogs},
    {"layer-editor", LayerEditor},
    // Effects
    {"effects", Effects},
    // Files
    {"open", Open},
    {"preview-window", PreviewWindow},
    {"save", Save},
    {"save-options", SaveOptions},
    // Printing
    {"contact-sheets", PrintMany<true>},
    {"print", Print<pxdtDialog>},
    {"print-large", Print<pxdtMaxi>},
    {"print-many", PrintMany<false>},
};

}

int main(int argc, char** argv) {
    TApplication application(argc, argv);
    const TPXLibrary library;
    const QStringList arguments = QApplication::arguments();
    // Without an argument, value(1) is an empty string, which isn't in the table. A missing name
    // and a wrong one thus both lead to the list and the exit code 2.
    const auto exhibit = Exhibits.find(arguments.value(1));
    if (exhibit == Exhibits.end()) {
        Say("Usage: dialogs NAME [FILE], where NAME is one of");
        for (const auto& [name, show] : Exhibits)
            Say("  " + name);
        return 2;
    }

    QWidget window;
    window.setWindowTitle("Gallery");
    window.resize(900, 560);
    // The layouts and the view become the window's through the calls below and are deleted with
    // it. The window is declared after the library and the application, so it goes before them.
    auto* columns = new QHBoxLayout(&window);
    auto& controls = *new QVBoxLayout;
    auto& view = *new TPixolanView;
    columns->addLayout(&controls);
    columns->addWidget(&view, 1);
    view.SetAutoShrink(true);
    if (arguments.size() < 3) {
        view.Assign(TPXBitmap(640, 480, clWhite));
        view.PXBitmap()->GradientFill(clNavy, clYellow, gdHorizontal);
    } else if (!view.IO().LoadFromFile(arguments[2], true)) {
        return 1;
    }
    window.show();
    // Lets the window appear first, as a dialog may block inside the next call.
    QApplication::processEvents();
    exhibit->second({view, controls});
    // If there are no controls, a dialog has been shown and closed by now.
    return controls.count() == 0 ? 0 : application.exec();
}
