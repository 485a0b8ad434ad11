// A small image editor made of the library's parts, to try them by hand or by script.
//
//   workbench [--hover] [--zoom PERCENT] [--sample-layers] [--navigator] [--play] [--alive] [FILE | FOLDER]
//   workbench --bare | --mode NAME... [...]
//
// The second form shows the view alone. Modes are named as in the code: miSelect, mlMoveLayers... There
// Ctrl+Z undoes, Ctrl+Y redoes, Ctrl+D deselects. After each change of the selection or of a layer by the
// user a line about it goes to the standard output.
#include <QCommandLineParser>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QShortcut>
#include <QTextStream>

#include "foundation/desktop/file_names.h"
#include "foundation/startup.h"
#include "io/pixolanio.h"
#include "platform/controls/application.h"
#include "processing/pixolanproc.h"
#include "workbench/editor_window.h"

using namespace pixolan;

namespace {

// In the order of their ordinals.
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
const QStringList LayerModes =
    QString(
        "mlMoveLayers mlResizeLayers mlRotateLayers mlCreateImageLayers mlCreateShapeLayers "
        "mlCreateLineLayers "
        "mlCreatePolylineLayers mlCreateAngleLayers mlCreateTextLayers mlClickCreateLineLayers "
        "mlClickCreatePolylineLayers mlDrawCreatePolylineLayers mlClickCreateAngleLayers mlEditLayerPoints")
        .split(' ');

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
    tile.FillRect(0, 0, 59, 39, clYellow);
    view.LayersAdd(tile, 40, 40);
    view.LayersAdd(pxsEllipse, TRect{220, 40, 340, 140}, clNavy, 3, clAqua);
    view.LayersAdd(TPoint{40, 200}, TPoint{180, 260}, clRed, 4);
    view.LayersAdd(QStringLiteral("Text layer"), 24, clBlack, QStringLiteral("Arial"), TFontStyles{}, 220,
                   200);
}

void ReportChanges(TPixolanView& view) {
    view.OnSelectionChange = [](TPixolanView& sender) {
        const TPXRectangle box = sender.SelectedRect();
        QTextStream(stdout)
            << QString("selection %1 %2 %3 %4").arg(box.x).arg(box.y).arg(box.width).arg(box.height)
            << Qt::endl;
    };
    view.OnLayerNotify = [before = view.OnLayerNotify](TPixolanView& sender, int index, TPXLayerEvent event) {
        if (before)
            before(sender, index, event);
        if (event != pxlMoved && event != pxlResized && event != pxlRotated)
            return;
        const TPXLayer& layer = sender.GetLayer(index);
        QTextStream(stdout) << "layer " << index << ' ' << layer.PosX() << ' ' << layer.PosY() << ' '
                            << layer.Width() << ' ' << layer.Height() << ' ' << layer.Rotate() << Qt::endl;
    };
}

void AddKeys(QWidget& window, TPixolanView& view) {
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
    arguments.addOptions({{"bare", "Shows the view alone."},
                          {"mode", "What the mouse does; implies --bare.", "name"},
                          {"hover", "Lets a toolbar hover over the view and the notes at all times."},
                          {"zoom", "The zoom to begin with.", "percent", "100"},
                          {"sample-layers", "Adds a few layers."},
                          {"navigator", "Shows a navigator."},
                          {"rulers", "Shows rulers; their menu has the units."},
                          {"play", "Plays the frames of the file."},
                          {"alive", "Lets the user go on while an operation reports its progress."}});
    arguments.addPositionalArgument("file", "The picture, or a folder.", "[FILE]");
    arguments.process(application);
    const bool bare = arguments.isSet("bare") || arguments.isSet("mode");
    const QString given = arguments.positionalArguments().value(0, ".");
    const QString path = QFileInfo::exists(given) ? QFileInfo(given).absoluteFilePath() : given;

    if (!bare)
        SetEditorDefaults();

    std::unique_ptr<QWidget> window = std::make_unique<QWidget>();
    window->setWindowTitle("Workbench");
    window->resize(800, 600);
    auto* columns = new QHBoxLayout(window.get());
    columns->setContentsMargins({});
    auto& view = *new TPixolanView;
    columns->addWidget(&view, 1);

    view.Assign(TPXBitmap(640, 480, clWhite));
    view.SetModified(false);
    if (bare) {
        AddKeys(*window, view);
        if (!IsDirectoryPath(path) && !ShowFile(view, path))
            return 1;
    } else {
        auto editor = std::make_unique<TEditorWindow>(view, *window.release());
        if (!IsDirectoryPath(path))
            editor->Open(path);
        editor->Browse(path);
        editor->Notes().SetAutoToolbar(arguments.isSet("hover"));
        window = std::move(editor);
    }
    if (arguments.isSet("sample-layers"))
        AddSampleLayers(view);
    if (arguments.isSet("mode") && !SetModes(view, arguments.values("mode")))
        arguments.showHelp(2);
    if (arguments.isSet("navigator")) {
        auto* navigator = new TPixolanView;
        navigator->setFixedSize(200, 150);
        columns->addWidget(navigator, 0, Qt::AlignTop);
        view.SetNavigator(navigator);
    }
    if (arguments.isSet("rulers"))
        view.SetShowRulers({rdHorizontal, rdVertical});
    if (bare || arguments.isSet("zoom"))
        view.SetZoom(arguments.value("zoom").toDouble());
    view.SetPlaying(arguments.isSet("play"));
    if (arguments.isSet("alive"))
        view.SetOnProgress([](void*, int) { QCoreApplication::processEvents(); });
    KeepUndoSteps(view);
    view.Update();
    view.SetModified(false);
    ReportChanges(view);
    if (arguments.isSet("hover"))
        view.SetAutoToolbars({pxvEditing, pxvSelection, pxvLayerSelection, pxvPdfEditing});
    window->show();
    view.setFocus();
    return application.exec();
}
