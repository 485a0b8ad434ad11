// The controls of the main window and their layout.
#include <QApplication>
#include <QCheckBox>
#include <QGridLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMenuBar>
#include <QPushButton>
#include <QScreen>
#include <QShortcut>
#include <QSpinBox>
#include <QStatusBar>
#include <QStyle>
#include <QToolButton>
#include <QVBoxLayout>

#include "demo/color_box.h"
#include "demo/uMain.h"
#include "platform/graphics/graphics.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Without the automatic fill, a plain child widget wouldn't paint its Window colour. Only the
// height is fixed; the width comes from the layout.
QFrame* MaroonStrip(QWidget* parent) {
    auto* strip = new QFrame(parent);
    strip->setFixedHeight(5);
    strip->setAutoFillBackground(true);
    QPalette palette = strip->palette();
    palette.setColor(QPalette::Window, ToQColor(clMaroon));
    strip->setPalette(palette);
    return strip;
}

// The keys only work while the control has the focus.
void OnKeys(QWidget* control, const QList<QKeySequence>& keys, const std::function<void()>& action) {
    // As a child of the control, the shortcut is deleted together with it.
    auto* shortcut = new QShortcut(control);
    shortcut->setKeys(keys);
    shortcut->setContext(Qt::WidgetShortcut);
    QObject::connect(shortcut, &QShortcut::activated, control, action);
}

// Has no parent at first; the grid it is added to provides one. The wrapping lets long texts fit
// into the panel's fixed width.
QLabel* Explanation(const QString& text) {
    auto* label = new QLabel(text);
    label->setWordWrap(true);
    return label;
}

}

// The order of the building steps counts: BuildMenus needs ScreenCapture1 from BuildPanel1, and
// BuildStatusBar needs PixolanView1 from BuildViewArea.
TForm1::TForm1() {
    setWindowTitle(fTitle);
    TFont font;
    font.SetName(QStringLiteral("Segoe UI"));
    font.SetHeight(-12);
    setFont(ToQFont(font));

    auto* center = new QWidget(this);
    auto* rows = new QVBoxLayout(center);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(0);
    rows->addWidget(MaroonStrip(center));
    auto* columns = new QHBoxLayout;
    columns->setSpacing(0);
    columns->addWidget(BuildPanel1());
    // With the only stretch in the row, the view area takes all the width that the panel of fixed
    // width leaves.
    columns->addWidget(BuildViewArea(), 1);
    rows->addLayout(columns, 1);
    rows->addWidget(MaroonStrip(center));
    setCentralWidget(center);
    BuildMenus();
    BuildStatusBar();

    // The menu bar takes its height from the window, so it is added to leave 396 pixels for the
    // rest. Nothing is laid out yet, hence the size hint.
    resize(735, 396 + menuBar()->sizeHint().height());
    const QRect screen = QApplication::primaryScreen()->availableGeometry();
    // Puts the middle of the window on that of the free screen area. With 1920 pixels from 0 on,
    // the centre is 959, that of a window 735 wide is 367, and its left edge comes to 592.
    move(screen.center() - rect().center());
    // Return then opens the file dialog right after the start, through the shortcut that
    // BuildPanel1 gives the button.
    Open1->setFocus();
    PixolanView1->SetChessboardStyle(8, bsSolid, clNone, clNone);
}

QWidget* TForm1::BuildPanel1() {
    auto* Panel1 = new QWidget;
    Panel1->setFixedWidth(263);
    auto* grid = new QGridLayout(Panel1);
    grid->setContentsMargins(10, 8, 10, 8);
    grid->setVerticalSpacing(6);

    Fit1 = new QCheckBox(QStringLiteral("Fit"));
    ShowCrosshairs1 = new QCheckBox(QStringLiteral("Show Crosshairs"));
    ShowCrosshairs1->setChecked(true);
    UseDash1 = new QCheckBox(QStringLiteral("Use Dash"));
    UseOnMouseMove1 = new QCheckBox(QStringLiteral("Use OnMouseMove"));
    UseOnMouseMove1->setChecked(true);
    auto* Label1 = new QLabel(QStringLiteral("Crosshair Width"));
    // Only the arrows of the spin box are visible. They write into the edit, which takes any text.
    EditCrossharWidth1 = new QLineEdit(QStringLiteral("3"));
    EditCrossharWidth1->setFixedWidth(40);
    auto* UpDown1 = new QSpinBox;
    UpDown1->setRange(1, 10);
    UpDown1->setValue(3);
    UpDown1->setFixedWidth(18);
    // A click on the arrows thus leaves the focus in the edit, which has shortcuts of its own for
    // Up and Down.
    UpDown1->setFocusPolicy(Qt::NoFocus);
    ColorBox1 = new TColorBox;
    // Red is one of the named colours, so this selects its entry and leaves the custom one alone.
    ColorBox1->SetSelected(clRed);
    Open1 = new QPushButton(style()->standardIcon(QStyle::SP_DialogOpenButton), QStringLiteral("Open"));
    Open1->setToolTip(QStringLiteral("Open a singleframe image"));
    ScreenCapture1 = new QToolButton;
    ScreenCapture1->setText(QStringLiteral("Capture"));
    ScreenCapture1->setIcon(style()->standardIcon(QStyle::SP_DesktopIcon));
    ScreenCapture1->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    // A click on the button itself captures the screen, and only its arrow opens the menu. Both
    // are connected in BuildMenus.
    ScreenCapture1->setPopupMode(QToolButton::MenuButtonPopup);
    ScreenCapture1->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    ScreenCapture1->setToolTip(
        QStringLiteral("Capture the Screen, Foreground Window and  Foreground Window Client"));

    auto* width = new QHBoxLayout;
    width->setSpacing(0);
    width->addWidget(EditCrossharWidth1);
    width->addWidget(UpDown1);
    // Keeps the edit and the arrows side by side on the left.
    width->addStretch();
    grid->addWidget(Open1, 0, 0);
    grid->addWidget(ScreenCapture1, 0, 1);
    grid->addWidget(Fit1, 1, 0);
    grid->addWidget(ShowCrosshairs1, 1, 1);
    grid->addWidget(UseDash1, 2, 0);
    grid->addWidget(UseOnMouseMove1, 2, 1);
    grid->addWidget(Label1, 3, 0);
    grid->addLayout(width, 3, 1);
    grid->addWidget(ColorBox1, 4, 0, 1, 2);
    grid->addWidget(
        Explanation(QStringLiteral("This demo shows how to use the PixolanView.OnDrawBackBuffer event If "
                                   "ShowCrosshairs is checked - draw "
                                   "horzontal and vertical lines at the cursor position.  If ShowCrossHairs "
                                   "is not checked then you can "
                                   "draw a red line (like for measuring) with MouseDown and MouseDragging.")),
        5, 0, 1, 2);
    grid->addWidget(Explanation(QStringLiteral(
                        "If Use OnMouseMove is checked then the crosshairs move with the cursor.  If Use "
                        "OnMouseMove is not checked the crosshair poistion moves with a mouse click.")),
                    6, 0, 1, 2);
    // The empty row below the texts takes the spare height, so that the controls stay together at
    // the top.
    grid->setRowStretch(7, 1);

    // PixolanView1 doesn't exist yet. The handlers read it only when they run, and the starting
    // values above were set before anything was connected, so none runs during construction.
    connect(Fit1, &QCheckBox::clicked, this, [this] { Fit1Click(); });
    connect(ShowCrosshairs1, &QCheckBox::clicked, this, [this] { PixolanView1->Update(); });
    connect(UseDash1, &QCheckBox::clicked, this, [this] { PixolanView1->Update(); });
    connect(EditCrossharWidth1, &QLineEdit::textChanged, this, [this, UpDown1](const QString& text) {
        // Without the blocker, the spin box would write its limited value back while the user
        // types. With "50" it goes to 10 and the edit keeps 50; an empty text counts as 0, which
        // sets the spin box to 1 and leaves the edit empty.
        const QSignalBlocker quiet(UpDown1);
        UpDown1->setValue(text.toInt());
        PixolanView1->Update();
    });
    // The repaint comes by way of the edit: a step from 3 to 4 sets its text, and textChanged then
    // updates the view. The spin box already has the 4 by then, so the two don't go on calling
    // each other.
    connect(UpDown1, &QSpinBox::valueChanged, this,
            [this](int value) { EditCrossharWidth1->setText(QString::number(value)); });
    // TColorBox connected its own handler to this signal in its constructor. Slots run in the
    // order of connection, so a custom colour has been chosen by the time of this repaint.
    connect(ColorBox1, &QComboBox::activated, this, [this] { PixolanView1->Update(); });
    connect(Open1, &QPushButton::clicked, this, [this] { Open1Click(); });
    // Outside of dialogs, a push button reacts to the space bar but not to these keys. Key_Enter
    // is the one on the number pad.
    OnKeys(Open1, {Qt::Key_Return, Qt::Key_Enter}, [this] { Open1->click(); });
    // Steps through the spin box keep to its range from 1 to 10, whatever number was typed into
    // the edit before.
    OnKeys(EditCrossharWidth1, {Qt::Key_Up}, [UpDown1] { UpDown1->stepUp(); });
    OnKeys(EditCrossharWidth1, {Qt::Key_Down}, [UpDown1] { UpDown1->stepDown(); });
    OnKeys(ScreenCapture1, {Qt::Key_Return, Qt::Key_Enter}, [this] { ScreenCapture1->click(); });
    OnKeys(ScreenCapture1, {Qt::Key_Down, Qt::ALT | Qt::Key_Down, Qt::Key_F4},
           [this] { ScreenCapture1->showMenu(); });
    return Panel1;
}

QWidget* TForm1::BuildViewArea() {
    auto* area = new QWidget;
    auto* grid = new QGridLayout(area);
    grid->setContentsMargins(4, 4, 8, 4);
    PixolanView1 = new TPixolanView;
    PixolanView1->SetCursor(crArrow);
    PixolanView1->SetBackgroundStyle(pxbsChessboard);
    PixolanView1->SetLegacyBitmap(true);
    PixolanView1->SetMouseInteractGeneral({miScroll});
    ShapeColor1 = new QFrame;
    ShapeColor1->setFixedSize(25, 25);
    ShapeColor1->setFrameShape(QFrame::Box);
    ShapeColor1->setAutoFillBackground(true);
    Exit2 = new QPushButton(style()->standardIcon(QStyle::SP_DialogCloseButton), QStringLiteral("Exit"));
    grid->addWidget(PixolanView1, 0, 0, 1, 2);
    grid->addWidget(ShapeColor1, 1, 0, Qt::AlignLeft);
    grid->addWidget(Exit2, 1, 1, Qt::AlignRight);
    grid->setRowStretch(0, 1);

    // The view's events are passed on with only those arguments that the form's handlers use.
    PixolanView1->OnMouseDown = [this](TMouseButton button, TShiftState, int x, int y) {
        PixolanView1MouseDown(button, x, y);
    };
    PixolanView1->OnMouseMove = [this](TShiftState shift, int x, int y) {
        PixolanView1MouseMove(shift, x, y);
    };
    PixolanView1->OnMouseUp = [this](TMouseButton, TShiftState, int, int) { PixolanView1MouseUp(); };
    PixolanView1->OnDrawBackBuffer = [this](TPixolanView&) { PixolanView1DrawBackBuffer(); };
    connect(Exit2, &QPushButton::clicked, this, &QWidget::close);
    OnKeys(Exit2, {Qt::Key_Return, Qt::Key_Enter}, [this] { close(); });
    return area;
}

void TForm1::BuildMenus() {
    QMenu* File1 = menuBar()->addMenu(QStringLiteral("&File"));
    File1->addAction(QStringLiteral("&Open..."), this, [this] { Open1Click(); });
    File1->addSeparator();
    File1->addAction(QStringLiteral("E&xit"), this, &QWidget::close);

    // Shared by the first menu entry and the button itself, so that both do the same.
    const auto screen = [this] { Capture(pxcsScreen, QStringLiteral("Desktop Capture.png")); };
    auto* PopupMenu1 = new QMenu(this);
    PopupMenu1->addAction(QStringLiteral("Capture the Screen"), this, screen);
    PopupMenu1->addAction(QStringLiteral("Capture the Foreground Window"), this, [this] {
        Capture(pxcsForegroundWindow, QStringLiteral("Foreground Window Capture.png"));
    });
    PopupMenu1->addAction(QStringLiteral("Capture the Foreground Window Client"), this, [this] {
        Capture(pxcsForegroundWindowClient, QStringLiteral("Foreground Window Client Capture.png"));
    });
    // The button doesn't take ownership of the menu, which therefore has the window as its parent.
    ScreenCapture1->setMenu(PopupMenu1);
    connect(ScreenCapture1, &QToolButton::clicked, this, screen);
}

void TForm1::BuildStatusBar() {
    // One width for each entry of StatusPanels. The first two have to agree with FolderWidth and
    // FileNameWidth, to which ShowFileName shortens its texts.
    static constexpr int Widths[] = {300, 150, 100, 100, 100, 50};
    auto* StatusBar1 = new QStatusBar;
    for (size_t i = 0; i < StatusPanels.size(); ++i) {
        StatusPanels[i] = new QLabel;
        // Otherwise a label could take a file name with something like a tag in it for rich text
        // and not show it as it is.
        StatusPanels[i]->setTextFormat(Qt::PlainText);
        StatusPanels[i]->setFixedWidth(Widths[i]);
        StatusBar1->addWidget(StatusPanels[i], i == 0 ? 1000 : 1);
    }
    // In a narrow window, the empty panel shrinks first, and then the folder, so that names and numbers stay
    // complete.
    for (QLabel* yielding : {StatusPanels.front(), StatusPanels.back()}) {
        // This lifts only the lower limit. The upper one from setFixedWidth stays, so the panels
        // can shrink but not grow beyond 300 and 50 pixels. The Ignored policy keeps the length of
        // a text from holding them open.
        yielding->setMinimumWidth(0);
        yielding->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    }
    setStatusBar(StatusBar1);
    PixolanView1->DelayZoomFilter = true; // while the picture moves, it is drawn quickly
    PixolanView1->DelayZoomTime = 1;
    PixolanView1->OnViewChange = [this](TPXView&, int) {
        // The filter keeps letters and thin lines even. At a higher zoom, single pixels must be visible.
        const TResampleFilter filter = PixolanView1->Zoom() < 200 ? rfWICCubicHQ : rfNone;
        // Sets the filter only when the limit is crossed: from 150 to 180 nothing changes, while
        // from 180 to 200 it becomes rfNone.
        if (PixolanView1->ZoomFilter() != filter)
            PixolanView1->SetZoomFilter(filter);
        ShowPixelUnderMouse();
    };
}

}
