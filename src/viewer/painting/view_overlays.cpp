// Texts that a view draws over its picture for developers.
#include <QFile>
#include <QStringList>

#include "foundation/pxsettings.h"
#include "viewer/pxview.h"

namespace pixolan {

namespace {

// Linux gives the process number of an attached debugger in this file, and 0 when there is none.
// If the file can't be opened, the answer is no.
bool IsDebuggerAttached() {
    QFile status(QStringLiteral("/proc/self/status"));
    return status.open(QIODevice::ReadOnly) && !status.readAll().contains("TracerPid:\t0\n");
}

TFont BoldFont(int height, TColor color) {
    TFont font;
    font.SetName(QStringLiteral("Arial"));
    font.SetStyle({fsBold});
    font.SetHeight(height);
    font.SetColor(color);
    return font;
}

// Uses the font and colour set on the canvas, so the caller sets them first. The opacity is
// limited to 0 to 1, as callers may pass more.
void DrawFaded(TCanvas& canvas, int x, int y, const QString& text, double opacity) {
    const TSize size = canvas.TextExtent(text);
    TPainting painter(canvas, QRect(x, y, size.Width, size.Height));
    painter->setFont(ToQFont(canvas.Font()));
    painter->setPen(ToQColor(canvas.Font().Color(), int(std::clamp(opacity, 0.0, 1.0) * 255)));
    painter->drawText(QRect(x, y, size.Width + 1, size.Height),
                      Qt::AlignLeft | Qt::AlignTop | Qt::TextSingleLine, text);
}

}

void TPXView::SetDrawDebugInfo(TPXDrawDebugInfo when) {
    // Repaints only on a real change, unlike the two setters below.
    if (std::exchange(fDrawDebugInfo, when) != when)
        Invalidate();
}

void TPXView::SetDrawVersion(bool draw) {
    fDrawVersion = draw;
    Invalidate();
}

void TPXView::SetDrawTextProperties(int fontSize, TColor fontColor, double fontOpacity) {
    fDrawFontSize = fontSize;
    fDrawFontColor = fontColor;
    fDrawFontOpacity = fontOpacity;
    Invalidate();
}

QString TPXView::GetDebugInfo() {
    QString text;
    // The lines "a" and "b" become " a; b;".
    for (const QString& line : DebugLines(false))
        text += QLatin1Char(' ') + line + QLatin1Char(';');
    return text;
}

void TPXView::PaintDebugInfo(int margin) {
    // With diUnderDebugger the check runs at every painting, so a debugger attached later is
    // noticed.
    if (fDrawDebugInfo != diAlways && !(fDrawDebugInfo == diUnderDebugger && IsDebuggerAttached()))
        return;
    TCanvas& canvas = Canvas();
    canvas.Font() = BoldFont(fDrawFontSize, fDrawFontColor);
    // The width of this sample sets where the column of values starts, so it grows with the font.
    const TSize sample = canvas.TextExtent(QStringLiteral("Xy").repeated(8));
    const int left = margin + 8;
    int y = margin + 8;
    QStringList lines = DebugLines(true);
    for (int i = 0; i <= 12; ++i) {
        // An empty line before entries 1 and 7 sets the groups apart; it still takes up a line's
        // height below.
        if (i == 1 || i == 7)
            lines << QString();
        lines << PXGlobalSettings().GetDebugStr(i);
    }
    for (const QString& line : lines) {
        const int colon = int(line.indexOf(QLatin1Char(':')));
        // "Zoom: 50" is split at the first colon into "Zoom:" and "50". Without a colon, indexOf
        // gives -1, `colon + 1` is 0 and the whole line goes into the left column.
        DrawFaded(canvas, left, y, line.left(colon + 1 ? colon + 1 : line.size()), fDrawFontOpacity);
        if (colon >= 0)
            DrawFaded(canvas, left + sample.Width, y, line.mid(colon + 1).trimmed(), fDrawFontOpacity);
        y += sample.Height + 4;
    }
}

void TPXView::PaintVersionText(int margin) {
    if (!fDrawVersion)
        return;
    TCanvas& canvas = Canvas();
    canvas.Font() = BoldFont(fDrawFontSize + 2, fDrawFontColor);
    const QString text = QStringLiteral(" Pixolan v%1 - %2/%3/%4 ")
                             .arg(PixolanVersion())
                             .arg(TPXVersion::Day)
                             .arg(TPXVersion::Month)
                             .arg(TPXVersion::Year);
    // Measured after the font is set, because the text is placed back from the bottom right corner
    // by its size.
    const TSize size = canvas.TextExtent(text);
    // An opacity of 0.9 becomes 1.125 here, which DrawFaded cuts to 1.
    DrawFaded(canvas, ClientWidth() - margin - 8 - size.Width, ClientHeight() - margin - 8 - size.Height,
              text, fDrawFontOpacity * 1.25);
}

}
