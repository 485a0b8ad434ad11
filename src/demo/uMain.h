// The program's main window: one picture, and lines drawn over it.
#pragma once

#include <array>

#include <QMainWindow>

#include "io/component/io_types.h"
#include "platform/controls/input.h"
#include "platform/geometry.h"

class QCheckBox;
class QFrame;
class QLabel;
class QLineEdit;
class QPushButton;
class QToolButton;

namespace pixolan {

class TCanvas;
class TColorBox;
class TPixolanView;

class TForm1 : public QMainWindow {
public:
    TForm1();

    // Shows the picture. Returns false, after a message, if it can't be loaded.
    bool OpenFile(const QString& fileName);

    QCheckBox* Fit1;
    QCheckBox* ShowCrosshairs1;
    QCheckBox* UseDash1;
    QCheckBox* UseOnMouseMove1;
    QLineEdit* EditCrossharWidth1;
    TColorBox* ColorBox1;
    QPushButton* Open1;
    QToolButton* ScreenCapture1;
    TPixolanView* PixolanView1;
    QFrame* ShapeColor1;
    QPushButton* Exit2;
    // Show the folder, file name, row, column and alpha. The last one stays empty.
    std::array<QLabel*, 6> StatusPanels;

private:
    QWidget* BuildPanel1();
    QWidget* BuildViewArea();
    void BuildMenus();
    void BuildStatusBar();

    void Open1Click();
    void Fit1Click();
    void Capture(TPXCSSource source, const QString& fileName);
    void ShowLoadError(const QString& reason);
    void ShowFileName(const QString& path);
    int TextWidth(const QString& text) const;

    void PixolanView1DrawBackBuffer();
    void PixolanView1MouseDown(TMouseButton button, int x, int y);
    void PixolanView1MouseMove(TShiftState shift, int x, int y);
    void ShowPixelUnderMouse(); // in the status bar
    void PixolanView1MouseUp();
    void SetUpPen(TCanvas& canvas);
    void DrawCrosshairs(TCanvas& canvas);

    const QString fTitle = QStringLiteral("PixolanViewDrawBackBuffer"); // replaced while a capture is shown
    // Client pixels of the view: where the left button went down, and where it was moved to last.
    TPoint fPressed;
    TPoint fMouse{-1, -1}; // (-1, -1): not seen yet
    TPoint fMoved;
};

}
