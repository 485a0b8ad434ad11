// Shows a view alone, in any of its modes, to try them by hand or by script.
//
//   view [--mode NAME...] [--zoom PERCENT] [--sample-layers] [--hover] [--navigator] [--rulers] [--play]
//        [--alive] FILE
//
// Modes have the names that they have in the code: miSelect, mlMoveLayers... Ctrl+Z undoes, Ctrl+Y redoes,
// Ctrl+D deselects. Each time the user changes the selection or a layer, a line about it is written to the
// standard output.
#include <QCommandLineParser>
#include <QHBoxLayout>
#include <QShortcut>
#include <QTextStream>

#include "foundation/startup.h"
#include "io/pixolanio.h"
#include "platform/controls/application.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;

namespace {

// Must have the order of the enumeration.
const QStringList GeneralModes =
    QString("miZoom miScroll miMovingScroll miSelect miSelectPolygon miSelectCircle miSelectZoom "
            "miSelectMagicWand "
            "miSelectLasso miSelectChromaKey miCropTool miBrushTool miCloneTool miRotateTool miColorFill "
            "miAlphaFill "
            "miMeasureLength miMeasureRect miMeasureEllipse miMeasurePath miMeasureAngle miColorPicker "
            "miRetouchTool "
            "miSmoothZoom miAdjustBlackWhite miPdfSelectText miPdfSelectRgn miDblClickZoom miTransformTool "
            "miPdfSelectObject miPdfSelectAnnotation miSpaceBarToScroll")
        .split(' ');
// The position in the list is turned into the enumerator, as above: mlRotateLayers is at index 2
// and becomes the item with the value 2. A name in the wrong place would silently switch on
// another mode.
const QStringList LayerModes =
    QString(
        "mlMoveLayers mlResizeLayers mlRotateLayers mlCreateImageLayers mlCreateShapeLayers "
        "mlCreateLineLayers "
        "mlCreatePolylineLayers mlCreateAngleLayers mlCreateTextLayers mlClickCreateLineLayers "
        "mlClickCreatePolylineLayers mlDrawCreatePolylineLayers mlClickCreateAngleLayers mlEditLayerPoints")
        .split(' ');

// Collects the modes first and changes the view after the last name, so an unknown name returns
// false and leaves the view as it was. Names of both kinds can be mixed: miSelect is found at
// index 3 of the general modes, mlMoveLayers at index 0 of the others. An empty list clears both
// sets, so without --mode the mouse has no mode.
bool SetModes(TPixolanView& view, const QStringList& names) {
    TPXMouseInteract general;
    TPXMouseInteractLayers layers;
    for (const QString& name : names) {
        if (GeneralModes.contains(name))
            general.Include(TPXMouseInteractItem(GeneralModes.indexOf(name)));
        else if (LayerModes.contains(name))
            layers.Include(TPXMouseInteractLayerItem(LayerModes.indexOf(name)));
        else
            return false;
    }
    view.SetMouseInteractGeneral(general);
    view.SetMouseInteractLayers(layers);
    return true;
}

void AddSampleLayers(TPixolanView& view) {
    TPXBitmap tile(120, 80, clTeal);
    // The yellow corner shows which way up the tile is after it has been rotated or flipped.
    tile.FillRect(0, 0, 59, 39, clYellow);
    view.LayersAdd(tile, 40, 40);
    view.LayersAdd(pxsEllipse, TRect{220, 40, 340, 140}, clNavy, 3, clAqua);
    view.LayersAdd(TPoint{40, 200}, TPoint{180, 260}, clRed, 4);
    view.LayersAdd(QStringLiteral("Text layer"), 24, clBlack, QStringLiteral("Arial"), TFontStyles{}, 220,
                   200);
}

void ReportChanges(TPixolanView& view) {
    view.OnSelectionChange = [](TPixolanView& sender) {
        // The rectangle is read from the view at the time of the event, so the line has the
        // selection as it is after the change.
        const TPXRectangle box = sender.SelectedRect();
        QTextStream(stdout)
            << QString("selection %1 %2 %3 %4").arg(box.x).arg(box.y).arg(box.width).arg(box.height)
            << Qt::endl;
    };
    view.OnLayerNotify = [](TPixolanView& sender, int index, TPXLayerEvent event) {
        // Other events of layers are dropped, so that the output has just the changes of place,
        // size and angle.
        if (event != pxlMoved && event != pxlResized && event != pxlRotated)
            return;
        const TPXLayer& layer = sender.GetLayer(index);
        // A line has the index, the position, the size and the angle, in this order and separated
        // by spaces, for a script to split.
        QTextStream(stdout) << "layer " << index << ' ' << layer.PosX() << ' ' << layer.PosY() << ' '
                            << layer.Width() << ' ' << layer.Height() << ' ' << layer.Rotate() << Qt::endl;
    };
}

void AddKeys(QWidget& window, TPixolanView& view) {
    // The shortcuts are children of the window and work wherever the focus is within it. They keep
    // a reference to the view, which therefore has to live as long as the window.
    new QShortcut(QKeySequence("Ctrl+Z"), &window, [&] { view.Proc().Undo(true); });
    new QShortcut(QKeySequence("Ctrl+Y"), &window, [&] { view.Proc().Redo(true); });
    new QShortcut(QKeySequence("Ctrl+D"), &window, [&] { view.Deselect(); });
}

}

int main(int argc, char** argv) {
    TApplication application(argc, argv);
    const TPXLibrary library;
    QCommandLineParser arguments;
    arguments.addHelpOption();
    arguments.addOptions({{"mode", "What the mouse does.", "name"},
                          {"zoom", "The zoom to begin with.", "percent", "100"},
                          {"sample-layers", "Adds a few layers."},
                          {"hover", "Lets toolbars hover over the view."},
                          {"navigator", "Shows a navigator."},
                          {"rulers", "Shows rulers; their menu has the units."},
                          {"play", "Plays the frames of the file."},
                          {"alive", "Lets the user go on while an operation reports its progress."}});
    arguments.addPositionalArgument("file", "The picture.");
    // Ends the program by itself after --help or an option that it doesn't know.
    arguments.process(application);

    QWidget window;
    window.resize(800, 600);
    auto* columns = new QHBoxLayout(&window);
    columns->setContentsMargins({});
    auto& view = *new TPixolanView;
    columns->addWidget(&view, 1);
    AddKeys(window, view);
    // Without a file the name is empty. If the picture can't be opened, the program ends here with
    // 1, before the modes are checked.
    if (!OpenPicture(view, {arguments.positionalArguments().value(0)}))
        return 1;
    if (arguments.isSet("sample-layers"))
        AddSampleLayers(view);
    // showHelp ends the process with the code 2 and doesn't return, so an unknown mode never
    // reaches the lines below.
    if (!SetModes(view, arguments.values("mode")))
        arguments.showHelp(2);
    if (arguments.isSet("hover"))
        view.SetAutoToolbars({pxvEditing, pxvSelection, pxvLayerSelection, pxvPdfEditing});
    if (arguments.isSet("navigator")) {
        auto* navigator = new TPixolanView;
        // The fixed size and the stretch of 0 leave the rest of the width to the main view, which
        // has a stretch of 1.
        navigator->setFixedSize(200, 150);
        columns->addWidget(navigator, 0, Qt::AlignTop);
        view.SetNavigator(navigator);
    }
    if (arguments.isSet("rulers"))
        view.SetShowRulers({rdHorizontal, rdVertical});
    // Without the option the parser returns its default of 100. Text that isn't a number becomes
    // 0.
    view.SetZoom(arguments.value("zoom").toDouble());
    view.SetPlaying(arguments.isSet("play"));
    // Handles events from within the running operation, so the user's clicks and keys are carried
    // out before it has finished. Without this the window stands still until the operation
    // returns, unless the library handles events itself.
    if (arguments.isSet("alive"))
        view.SetOnProgress([](void*, int) { QCoreApplication::processEvents(); });
    view.Proc().SetAutoUndo(true);
    view.Proc().SetUndoLimit(100);
    // Adds to the options that the view already has; assigning the new one alone would switch off
    // the others.
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByUser});
    view.Update();
    // The sample layers and settings above may count as changes. From here on, the flag tells
    // about the user's changes alone.
    view.SetModified(false);
    // Connected after the setup, so that the sample layers and the first settings don't write
    // lines to the output.
    ReportChanges(view);
    window.show();
    // Keys go to the view from the start, without a click on it first.
    view.setFocus();
    return application.exec();
}
