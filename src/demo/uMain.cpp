/*
 * Does the work behind the main window: opens pictures, captures the screen, draws lines over the
 * picture and describes the pixel under the mouse. The mouse handlers only store points and ask
 * for a repaint; PixolanView1DrawBackBuffer then draws from fPressed and fMoved. fMouse is kept
 * apart from these, so that the status bar can follow the mouse while the lines stay. Opening and
 * capturing both end in ShowFileName and in a repaint when they succeed.
 */
#include "demo/uMain.h"

#include <QApplication>
#include <QCheckBox>
#include <QDir>
#include <QEventLoop>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QStandardPaths>
#include <QTimer>
#include <QToolButton>

#include "bitmap/pxxBitmaps.h"
#include "demo/color_box.h"
#include "demo/file_dialog_filter.h"
#include "demo/open_picture_dialog.h"
#include "demo/path_texts.h"
#include "dialogs/files/file_cancel.h"
#include "foundation/desktop/file_names.h"
#include "foundation/text/texts.h"
#include "io/formats/detection.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "pdf/pdf_viewer.h"
#include "platform/desktop/message_box.h"
#include "platform/desktop/windows.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

namespace pixolan {

namespace {

// Indices into StatusPanels, in the order in which BuildStatusBar adds the labels. The last label
// has no name here, as it stays empty.
enum TStatusPanel : size_t { spFolder, spFileName, spRow, spColumn, spAlpha };

constexpr int FolderWidth = 300;
constexpr int FileNameWidth = 150;
constexpr int DefaultLineWidth = 3;

}

// Opening

void TForm1::ShowLoadError(const QString& reason) {
    QApplication::beep();
    ShowMessageBox(this, QMessageBox::Critical, QApplication::applicationDisplayName(),
                   NotLoadedText(reason));
}

int TForm1::TextWidth(const QString& text) const {
    return fontMetrics().horizontalAdvance(text);
}

void TForm1::ShowFileName(const QString& path) {
    const QFileInfo info(path);
    const auto width = [this](const QString& text) { return TextWidth(text); };
    // The path has no slash at its end, so its last folder counts as the name and is kept: "/a/b"
    // can become "/.../b".
    StatusPanels[spFolder]->setText(ShortenPathToWidth(info.path(), width, FolderWidth));
    QString name = info.fileName();
    if (TextWidth(name) > FileNameWidth) {
        // Leaves room for the dots too. A name that just fits without them never gets here and
        // stays whole.
        while (!name.isEmpty() && TextWidth(name + QStringLiteral("...")) > FileNameWidth)
            name.chop(1);
        name += QStringLiteral("...");
    }
    StatusPanels[spFileName]->setText(name);
}

void TForm1::Open1Click() {
    TOpenPictureDialog dialog(this);
    const QStringList filters = OpenPictureFilters();
    dialog.setNameFilters(filters);
    dialog.setDefaultSuffix(QStringLiteral("png"));
    dialog.selectNameFilter(filters[PreselectedFilter]);
    if (ExecuteModal(dialog) && !dialog.selectedFiles().isEmpty())
        OpenFile(dialog.selectedFiles().front());
}

bool TForm1::OpenFile(const QString& fileName) {
    if (!CheckFileExists(fileName))
        return false;
    TIOParams& params = PixolanView1->IO().Params();
    params.ICO_Background = params.PNG_Background = {};
    // A document's pages can be turned, and are sharp at every zoom.
    TPXPdfViewer& pdf = PixolanView1->PdfViewer();
    // Switched on before loading for what looks like a PDF. After loading, DocValid decides
    // instead, so the viewer doesn't stay on for a picture or a failed document.
    if (DetectFileFormat(fileName, dmContentThenExtension) == ioPDF && PDFiumAvailable())
        pdf.SetEnabled(true);
    bool opened = false, calledOff = false;
    const QPointer<TForm1> alive(this);
    {
        // Exists only while the file loads, so WasUsed has to be read before the block ends.
        const TFileCancel cancel(*PixolanView1);
        opened = OpenPicture(*PixolanView1, {fileName});
        calledOff = cancel.WasUsed();
    }
    if (!alive)
        return false;
    pdf.SetEnabled(pdf.DocValid());
    PixolanView1->Update();
    if (!opened) {
        // Loading that the user called off fails without a message.
        if (!calledOff)
            ShowLoadError(PixolanView1->IO().FailureText());
        return false;
    }
    if (pdf.DocValid())
        PixolanView1->setFocus(); // for the keys that turn pages
    PixolanView1->SetEnableAlphaChannel(true);
    PixolanView1->IO().Params().BMP_HandleTransparency = true;
    // Removes the title that a capture may have left.
    setWindowTitle(fTitle);
    ShowFileName(fileName);
    return true;
}

void TForm1::Fit1Click() {
    PixolanView1->SetAutoShrink(Fit1->isChecked());
    if (Fit1->isChecked()) {
        // Fits at once; SetAutoShrink above only changes the setting. Without the check mark, the
        // picture returns to 100 and to the view position 0, 0.
        PixolanView1->Fit(true, 0);
    } else {
        PixolanView1->SetZoom(100);
        PixolanView1->SetViewX(0);
        PixolanView1->SetViewY(0);
    }
    PixolanView1->Update();
}

// Capturing

void TForm1::Capture(TPXCSSource source, const QString& fileName) {
    // Without a window manager, a window can't be minimised and must be hidden.
    struct TAway {
        TForm1& Form;
        explicit TAway(TForm1& form) : Form(form) {
            Form.showMinimized();
            // Waits in an event loop, not in a sleep, so that the window's own events are still
            // handled. After 200 ms the state shows whether minimising worked; the other 800 ms
            // give the screen time to change.
            QEventLoop wait;
            QTimer::singleShot(200, &wait, &QEventLoop::quit);
            wait.exec();
            if (!(Form.windowState() & Qt::WindowMinimized))
                Form.hide();
            QTimer::singleShot(800, &wait, &QEventLoop::quit);
            wait.exec();
        }
        // Also runs when the exception below is thrown, so the window comes back in that case too.
        ~TAway() {
            Form.showNormal();
            Form.activateWindow();
        }
    };
    bool captured = false;
    {
        // The block ends before a failure is reported, so the window is back by the time the
        // message appears.
        const TAway away(*this);
        PixolanView1->SetLayersCurrent(0);
        captured = PixolanView1->IO().CaptureFromScreen(source);
        if (captured) {
            PixolanView1->BeginDocument();
            const QString desktop = QStandardPaths::writableLocation(QStandardPaths::DesktopLocation);
            if (desktop.isEmpty())
                throw EPXException(QStringLiteral("Could not find Documents folder location."));
            // No file is written: the name only shows what was captured.
            const QString name = QDir(desktop).filePath(fileName), notSaved = QStringLiteral(" (not saved)");
            setWindowTitle(name + notSaved);
            ShowFileName(name);
            StatusPanels[spFolder]->setText(StatusPanels[spFolder]->text() + notSaved);
        }
        PixolanView1->Update();
    }
    if (!captured)
        ShowLoadError(PixolanView1->IO().CaptureError());
}

// Lines over the picture

void TForm1::SetUpPen(TCanvas& canvas) {
    TPen& pen = canvas.Pen();
    // Drops whatever style or width the pen had from earlier drawing.
    pen = {};
    pen.SetColor(ColorBox1->Selected());
    if (UseDash1->isChecked()) {
        pen.SetStyle(psDash);
        pen.SetWidth(1);
        // A new text sends textChanged, which asks for one more repaint. That one finds "1"
        // already there, so no further signal follows.
        EditCrossharWidth1->setText(QStringLiteral("1"));
    } else {
        bool isNumber = false;
        const int width = EditCrossharWidth1->text().toInt(&isNumber);
        // An empty edit or one with letters gives the default of 3.
        pen.SetWidth(isNumber ? width : DefaultLineWidth);
    }
    canvas.Brush().SetStyle(bsClear);
}

void TForm1::PixolanView1DrawBackBuffer() {
    TCanvas& canvas = PixolanView1->BackBuffer().Canvas();
    if (ShowCrosshairs1->isChecked()) {
        DrawCrosshairs(canvas);
        return;
    }
    SetUpPen(canvas);
    // This is the measuring line, from where the button went down to where the mouse was dragged.
    // Releasing the button puts both ends at -1, -1.
    canvas.MoveTo(fPressed.X, fPressed.Y);
    canvas.LineTo(fMoved.X, fMoved.Y);
}

// The lines go through the pixel under the mouse, from edge to edge of the visible picture.
void TForm1::DrawCrosshairs(TCanvas& canvas) {
    TPixolanView& view = *PixolanView1;
    const int column = view.XScr2Bmp(fMoved.X);
    const int row = view.YScr2Bmp(fMoved.Y);
    const TPXBitmap& picture = *view.PXBitmap();
    if (column < 0 || row < 0 || column >= picture.Width() || row >= picture.Height())
        return;
    SetUpPen(canvas);
    // `next` is where the following pixel begins. If a pixel starts at 80 and the next at 88, the
    // line is at 80 + 7 / 2 = 83. When zoomed out, both can start at the same place; the maximum
    // then gives 0 and the line stays at `first`.
    const auto middle = [](int first, int next) { return first + std::max(next - first - 1, 0) / 2; };
    const int x = middle(view.XBmp2Scr(column), view.XBmp2Scr(column + 1));
    const int y = middle(view.YBmp2Scr(row), view.YBmp2Scr(row + 1));
    const TPXDrawingInfo shown = view.GetRenderRectangles();
    canvas.MoveTo(shown.XDst, y);
    canvas.LineTo(shown.XDst + shown.WidthDst, y);
    canvas.MoveTo(x, shown.YDst);
    canvas.LineTo(x, shown.YDst + shown.HeightDst);
}

void TForm1::PixolanView1MouseDown(TMouseButton button, int x, int y) {
    // Both ends start at the same point, so a new measuring line has no length until the mouse is
    // dragged.
    if (button == mbLeft)
        fPressed = fMoved = {x, y};
}

void TForm1::PixolanView1MouseMove(TShiftState shift, int x, int y) {
    fMouse = {x, y};
    // Without the left button only fMouse follows, so the lines keep their place while the status
    // bar changes.
    if (shift.Has(ssLeft))
        fMoved = {x, y};
    ShowPixelUnderMouse();
    if (shift.Has(ssLeft) && UseOnMouseMove1->isChecked()) // otherwise the lines stay where they are
        PixolanView1->Update();
}

// Also called when the picture has moved, but not the mouse.
void TForm1::ShowPixelUnderMouse() {
    TPixolanView& view = *PixolanView1;
    if (fMouse == TPoint{-1, -1})
        return;
    try {
        // The colour below is read from the bitmap, so a page that is waiting for its sync has to
        // be brought there first.
        if (view.IsPdfViewerEnabled() && view.PdfViewer().NeedSync())
            view.PdfViewer().SyncToBitmap();
    } catch (const EPdfError&) {
        return; // a damaged page has no pixels
    }
    TPXBitmap& picture = *view.PXBitmap();
    const auto [column, row] = view.CurrentLayer()->PixelAt(fMouse);
    // Outside the picture, the panels and the colour field keep their last values.
    if (column >= 0 && row >= 0 && column < picture.Width() && row < picture.Height()) {
        // Shown counting from 1: the pixel at 0, 0 is in row 1 and column 1.
        StatusPanels[spRow]->setText(QStringLiteral("Row: ") + IntToStrThousands(row + 1));
        StatusPanels[spColumn]->setText(QStringLiteral("Column: ") + IntToStrThousands(column + 1));
        const TRGB color = picture.Pixels(column, row);
        QPalette palette = ShapeColor1->palette();
        palette.setColor(QPalette::Window, QColor(color.r, color.g, color.b));
        ShapeColor1->setPalette(palette);
        // A picture without an alpha channel counts as fully opaque.
        const int alpha = picture.HasAlphaChannel() ? picture.Alpha(column, row) : 255;
        StatusPanels[spAlpha]->setText(QStringLiteral("Alpha: %1").arg(alpha));
    }
}

void TForm1::PixolanView1MouseUp() {
    // Without crosshairs, the repaint removes the measuring line. With crosshairs that follow the
    // mouse, the moves have already repainted them. Otherwise this repaint is what brings them to
    // the place of the click.
    if (!ShowCrosshairs1->isChecked())
        fPressed = fMoved = {-1, -1};
    else if (UseOnMouseMove1->isChecked())
        return;
    PixolanView1->Update();
}

}
