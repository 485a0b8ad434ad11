// A button of a toolbar that shows a value: a colour, a number, a font.
#pragma once

#include <functional>

#include <QAbstractButton>

#include "platform/graphics/colors.h"

namespace pixolan {

struct TBoxFace {
    enum TKind : uint8_t { Nothing, Swatch, OneText, TwoTexts };

    TKind Kind = Nothing;
    TColor Color = clNone;
    QString Text = {};
    QString Size = {}; // the second text, in a small field of its own
};

class TPaintedBox : public QAbstractButton {
public:
    explicit TPaintedBox(double scale);

    // Called whenever the box is painted.
    std::function<TBoxFace()> Face;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    double fScale;
};

// Returns the text, shortened and with "..." at the end if it doesn't fit.
QString ShortenedToFit(QString text, const QFontMetrics& metrics, int room);

}
