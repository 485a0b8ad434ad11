// Qt thickens small letters of fonts with PostScript outlines, such as those of Japanese and Chinese, and
// makes up for it when it blends them with an opaque background. On a transparent one they would be bold.
// Where a font has no bold letters, Qt thickens its usual ones. Shrunk by a painter, these would be blots.
#pragma once

#include <functional>

#include <QFont>
#include <QGlyphRun>
#include <QHash>
#include <QPoint>
#include <QRawFont>

class QPainter;
class QTextLayout;

namespace pixolan {

// Whether the painter draws on a picture that may be transparent.
bool MakesLettersBold(const QPainter& painter);

// Where a font has no bold letters, Qt makes them only up to 63 pixels. Returns a font that has them, also
// when it is enlarged. `found` is the font that Qt has found for letters in `font`.
QRawFont WithBoldLetters(const QRawFont& found, QFont font);

// Letters of one font, by the place where they begin. Their positions are counted from there.
using TLettersByPlace = QHash<QPoint, QGlyphRun>;

// Returns the letters that Qt thickens in a text that is drawn at `corner`. Where others begin, there is an
// empty entry. Without any thick letters, there are no entries.
TLettersByPlace ThickLetters(const QTextLayout& text, QPointF corner);

// Calls `draw` with a painter that passes everything on, but draws these letters as thick as they are in
// large sizes. `painter` must be one that makes letters bold.
void DrawWithoutBoldness(QPainter& painter, const TLettersByPlace& letters,
                         const std::function<void(QPainter&)>& draw);

}
