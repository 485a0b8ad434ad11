// Painting a ruler. Everything is laid out along and across the ruler, and swapped for a vertical one.
#include <algorithm>
#include <cmath>
#include <tuple>

#include <QFontInfo>

#include "bitmap/pxgdiplus.h"
#include "foundation/pxsettings.h"
#include "foundation/pxxThemes.h"
#include "foundation/text/numbers.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler.h"

namespace pixolan {

// QFontInfo describes the font that Qt really uses, sized in pixels of the widget's screen. The
// factor 96 / dpi takes the screen's scale out again: 24 pixels at 192 dpi give a height of -12.
// GetLabelFont multiplies by SizeScale later, so a scaled size here would count the scale twice.
// The height is negative, which is why GetBandSize takes its absolute value.
TFont FontOfWidget(const QWidget& widget) {
    const QFontInfo info(widget.font());
    TFont font;
    font.SetName(info.family());
    font.SetHeight(-RoundCoordinate(info.pixelSize() * 96.0 / widget.logicalDpiY()));
    TFontStyles style;
    if (info.bold())
        style.Include(fsBold);
    if (info.italic())
        style.Include(fsItalic);
    font.SetStyle(style);
    return font;
}

// Colours and sizes

TColor TPXRuler::Themed(TStyleElement element, int role, TColor color) const {
    return StyleElements.Has(element) ? GetThemedColor(fOwner.palette(), role, color) : color;
}

// Most colours pass through Themed, which keeps the plain colour when the element is missing from
// StyleElements. GripOutline leaves the switch and gets its colour from the last line.
TColor TPXRuler::ElementColor(TElement element) const {
    switch (element) {
    case TElement::Band: {
        const TColor band = Themed(seClient, LegacyStyle ? tcrToolBarEnd : tcrToolBarBase, RulerColor);
        // Grey numbers can't be read on clBtnShadow, which only stands for the theme's colour.
        const bool isThemed = StyleElements.Has(seClient) && PXGlobalSettings().EnableTheming();
        return band == clBtnShadow && isThemed ? TColor(clWindow) : band;
    }
    // The order of the tests is the order of precedence: a ruler box, then the legacy look, then
    // an explicit Background, and the view's own background last.
    case TElement::GripRow:
        if (fInBox)
            return Themed(seClient, tcrSystemColor, clBtnFace);
        if (LegacyStyle)
            return Themed(seClient, tcrToolBarBase, clBtnFace);
        if (Background != clNone)
            return Themed(seClient, tcrToolBarEnd, Background);
        // The view's panel colour is looked up directly, so seClient in StyleElements has no say
        // in it.
        return fView ? GetThemedColor(fView->palette(), tcrPanel, fView->Background())
                     : Themed(seClient, tcrToolBarEnd, clBtnFace);
    case TElement::Text:
        return LegacyStyle ? Themed(seFont, tcrText, GetLabelFont().Color())
                           : Themed(seFont, tcrGrayText2, TextColor);
    case TElement::InvalidText:
        return LegacyStyle ? Themed(seFont, tcrGrayText2, clGrayText)
                           : Themed(seFont, tcr3DLight, InvalidTextColor);
    case TElement::Border:
        return Themed(seBorder, tcrBorder2, clBtnShadow);
    case TElement::GripOutline:
        break;
    }
    return Themed(seBorder, tcrText2, GripPenColor);
}

// Greying applies to pxnvDisabled alone. With pxnvTicksOnly the invalid ticks keep the normal text
// colour and merely lose their numbers in PaintLabels.
TColor TPXRuler::MarkColor(const TMark& mark) const {
    const bool greyed = !mark.Valid && DisplayNegativeValues == pxnvDisabled;
    return ElementColor(greyed ? TElement::InvalidText : TElement::Text);
}

TFont TPXRuler::GetLabelFont() const {
    const QWidget* parent = ParentFont ? fOwner.parentWidget() : nullptr;
    TFont font = parent ? FontOfWidget(*parent) : fFont;
    // The stored height is meant for 96 dpi, so the screen's scale comes in here. The result is
    // cut off, not rounded: -11 at a scale of 1.5 becomes -16.
    font.SetHeight(TruncCoordinate(SizeScale() * font.Height()));
    return font;
}

// Returns the band's depth across the ruler. Ticks, labels and grips are all placed by it, so a
// change here moves them together.
int TPXRuler::GetBandSize() const {
    if (!ShowRuler)
        return 0;
    const int besideGrips = Thickness() - Scaled(MaxGripHeight);
    const int text = std::abs(GetLabelFont().Height());
    // Outside a view a horizontal band depends on the text alone: 12 pixels of text at scale 1
    // give 18 + 3 = 21, whatever the thickness. A vertical band takes what the grips leave over.
    if (!fView)
        return IsHorizontal() ? text * 3 / 2 + Scaled(3) : std::max(besideGrips, 0);
    const int band = std::max(besideGrips, RoundCoordinate(text + 3 + 3 * SizeScale()));
    // The band gives way so that 3 pixels remain for the grips. At scale 1 with text 11 and
    // MaxGripHeight 15, a thickness of 20 gives max(5, 17) = 17, and a thickness of 10 gives 7.
    // Without grips the band isn't cut.
    return MaxGripHeight > 0 ? std::clamp(Thickness() - 3, 0, band) : band;
}

TPoint TPXRuler::PointAt(int along, int across) const {
    return IsHorizontal() ? TPoint{along, across} : TPoint{across, along};
}

// Returns the ruler's whole length between two depths, measured from the band's outer edge.
TRect TPXRuler::RectAcross(int from, int to) const {
    // Depth 0 is the band's outer edge on either side. With a thickness of 30, depths 0 to 20
    // become 0 to 20 for gdUp, and 10 to 30 for gdDown.
    const TPoint first = PointAt(0, GripsDir == gdUp ? from : Thickness() - to);
    const TPoint last = PointAt(Length(), GripsDir == gdUp ? to : Thickness() - from);
    return {first.X, first.Y, last.X, last.Y};
}

// The whole ruler

void TPXRuler::DrawToCanvas(TCanvas& canvas, int x, int y) {
    // While updates are locked the old bitmap is shown, though it may be out of date. An empty one
    // is painted even then, as there would be nothing to show.
    if (fStale && (fLockUpdateCount == 0 || fBitmap.Empty()))
        PaintBitmap();
    if (!fBitmap.Empty())
        canvas.Draw(x + Corner().X, y + Corner().Y, fBitmap);
}

void TPXRuler::PaintBitmap() {
    // Cleared before the work starts: if a handler called from LabelText leads to the flag being
    // set again, that request survives. It also keeps a ruler without a size from trying again at
    // each drawing.
    fStale = false;
    fBitmap.SetSize(fSize.Width, fSize.Height);
    if (fBitmap.Empty())
        return;
    TCanvas& canvas = fBitmap.Canvas();
    canvas.Brush().SetColor(ElementColor(TElement::GripRow));
    canvas.FillRect(RectAcross(0, Thickness()));
    // PaintScale fills the whole band, so a grip inside the band is visible only when the grips
    // are painted after it.
    if (fBandOverGrips) {
        PaintGrips();
        PaintScale();
    } else {
        PaintScale();
        PaintGrips();
    }
    if (ShowBorder || LegacyStyle)
        PaintBorder();
}

// The border is a single line at the greatest depth, on the side of the grips. GetGripPoints keeps
// grips other than lines one pixel further away when there is a border.
void TPXRuler::PaintBorder() {
    TCanvas& canvas = fBitmap.Canvas();
    canvas.Brush().SetColor(ElementColor(TElement::Border));
    canvas.FillRect(RectAcross(Thickness() - 1, Thickness()));
}

// The band

void TPXRuler::PaintScale() {
    if (!ShowRuler)
        return;
    TCanvas& canvas = fBitmap.Canvas();
    canvas.Brush().SetColor(ElementColor(TElement::Band));
    canvas.FillRect(RectAcross(0, GetBandSize()));
    const std::vector<TMark> labels = LabelMarks();
    PaintTicks(labels, 2);
    PaintLabels(labels);
    PaintTicks(Marks(Frequency * StepFactor()), 4);
}

// Draws ticks from the band's inner edge, as long as the band's depth divided by `divisor`.
void TPXRuler::PaintTicks(const std::vector<TMark>& marks, int divisor) {
    const int band = GetBandSize();
    // Example for a horizontal ruler with gdUp and a band of 20: long ticks get 20 / 2 - 2 = 8
    // pixels, short ones 20 / 4 - 2 = 3. In a very thin band the next line still leaves one pixel.
    const int size = band / divisor - (!IsHorizontal() ? 0 : GripsDir == gdUp ? 2 : 1);
    const TRect row = RectAcross(band - std::max(size, 1), band);
    // MarkColor reads nothing but Valid, so the two zeros are fillers. Both colours are looked up
    // once, not for every tick.
    const TColor valid = MarkColor({0, 0, true}), invalid = MarkColor({0, 0, false});
    TPainting painting(fBitmap.Canvas());
    for (const TMark& mark : marks)
        painting->fillRect(IsHorizontal() ? QRect(mark.Pixel, row.Top, 1, row.Height())
                                          : QRect(row.Left, mark.Pixel, row.Width(), 1),
                           ToQColor(mark.Valid ? valid : invalid));
}

QString TPXRuler::LabelText(double value) {
    QString text;
    if (HexLabels) {
        // The limit of 1e19 still fits into 64 bits; converting a larger double to an integer
        // would be undefined. The fraction is dropped and the sign is put back below: -26.7
        // becomes -1A.
        text = QString::number(qulonglong(std::min(std::abs(value), 1e19)), 16).toUpper();
        if (value < 0)
            text.prepend(u'-');
    } else {
        text = FormatFloatPlaces(value, LabelPrecision, true);
    }
    fOwner.Fire(OnRulerGetText, fOwner, RulerDir, value, text);
    return text;
}

// Works in two passes, because the spacing depends on the widest text: the first formats and
// measures the labels, the second draws those that fit.
void TPXRuler::PaintLabels(const std::vector<TMark>& marks) {
    if (marks.empty())
        return;
    TCanvas& canvas = fBitmap.Canvas();
    canvas.Font() = GetLabelFont();
    canvas.Brush().SetStyle(bsClear);
    std::vector<std::tuple<TMark, QString, TSize>> labels;
    int widest = 0;
    for (const TMark& mark : marks) {
        if (!mark.Valid && DisplayNegativeValues == pxnvTicksOnly)
            continue;
        const QString text = LabelText(mark.Value);
        const TSize size = canvas.TextExtent(text);
        labels.emplace_back(mark, text, size);
        widest = std::max(widest, size.Width);
    }
    // When numbers would run into each other, only every second or fourth tick gets one.
    double step = LabelFrequency * StepFactor();
    // With ticks 40 pixels apart and a widest text of 50, 40 < 52 doubles the step once, to 80
    // pixels. Doubling makes sure that the remaining labels still stand at long ticks.
    while (step * DotPerUnit() < widest + 2)
        step *= 2;

    for (const auto& [mark, text, size] : labels) {
        const int start = mark.Pixel - size.Width / 2;
        // A label that would touch or cross the ruler's start is left out. The remainder is the
        // distance to the nearest multiple of the step: with a step of 80, value 80 gives 0 and is
        // drawn, 40 gives 0.5 and is skipped. The tolerance absorbs rounding errors of fractional
        // steps.
        if (start <= 0 || std::abs(std::remainder(mark.Value / step, 1)) > 1e-6)
            continue;
        // On a vertical ruler the top of the text faces outwards.
        QTransform place;
        // Translating first sets the point around which the text is then turned. For a mark at 100
        // and a text 30 wide, -90 degrees starts at 115 and runs up to 85, while 90 degrees starts
        // at 85 and runs down to 115.
        if (IsHorizontal())
            place.translate(start, GripsDir == gdUp ? 0 : Thickness() - size.Height);
        else if (GripsDir == gdUp)
            place.translate(0, mark.Pixel + size.Width / 2).rotate(-90);
        else
            place.translate(Thickness(), start).rotate(90);
        canvas.Font().SetColor(MarkColor(mark));
        canvas.SetTransform(place);
        canvas.TextOut(0, 0, text);
    }
    // The short ticks and possibly the grips are painted next, in plain bitmap coordinates, so the
    // last label's transform must not stay.
    canvas.SetTransform({});
}

// Grips

// Returns no points for a hidden grip, and the corners of the box for a circle.
std::vector<TPoint> TPXRuler::GetGripPoints(int index) const {
    const TPXRulerGrip grip = Grip(index);
    if (MaxGripHeight == 0 || grip.Pos == HiddenGripPos || !HasScale())
        return {};
    const int border = (ShowBorder || LegacyStyle) && grip.Kind != gkLine;
    const int band = GetBandSize(), thickness = Thickness();
    const bool inner = index == 0 && CursorGripInner && !LegacyStyle, up = GripsDir == gdUp;
    // The base is the grip's wide end, the tip points at the band. With a thickness of 30, a band
    // of 17 and no border, gdUp gives base 28, tip 17 and middle 22; gdDown gives 1, 12 and 6.
    int base = up ? thickness - border - 2 : border + 1;
    int tip = up ? band : thickness - 1 - band;
    // An inner cursor grip spans the band itself, from its inner edge to the ruler's outer edge.
    if (inner) {
        base = up ? band - 1 : thickness - band;
        tip = up ? 0 : thickness - 1;
    }
    const int middle = up ? tip + (base - tip) / 2 : base + (tip - base) / 2;
    const int width = Scaled(GripBaseDim), half = width / 2, stem = width / 4, rod = width / 5;
    const int rodTip = Inverted ? tip - 1 : tip + 1, circleTip = Inverted ? tip : tip + 2;

    // X is the distance from the grip's pixel along the ruler, Y the depth across it.
    std::vector<TPoint> points;
    switch (grip.Kind) {
    case gkTriangle:
        points = {{-half, base}, {half, base}, {0, tip}};
        break;
    case gkLeftTriangle:
        points = {{-half, base}, {0, base}, {0, tip}};
        break;
    case gkRightTriangle:
        points = {{0, base}, {half, base}, {0, tip}};
        break;
    case gkArrow:
        points = {{-stem, base}, {stem, base},    {stem, middle}, {half, middle},
                  {0, tip},      {-half, middle}, {-stem, middle}};
        break;
    case gkArrow2:
        points = {{-half, base}, {half, base}, {half, middle}, {0, tip}, {-half, middle}};
        break;
    case gkLine:
        points = {{0, base}, {0, tip}};
        break;
    case gkRod:
        points = {{-rod, base}, {rod, base}, {rod, rodTip}, {-rod, rodTip}};
        break;
    case gkDiamond:
        points = {{0, base}, {half, middle}, {0, tip}, {-half, middle}};
        break;
    case gkCircle:
        // PaintGrips takes points 0 and 2 as opposite corners of the circle's box, so their order
        // matters.
        points = {{-half, base}, {half, base}, {half, circleTip}, {-half, circleTip}};
        break;
    case gkNone:
        break;
    }
    // The shapes are built around 0 and moved to the value's pixel at the end, where PointAt also
    // swaps the axes for a vertical ruler.
    const int pixel = PixelOf(grip.Pos);
    for (TPoint& point : points)
        point = PointAt(pixel + point.X, point.Y);
    return points;
}

void TPXRuler::PaintGrips() {
    TPXCanvas canvas(fBitmap.Canvas());
    canvas.Brush().SetStyle(bsSolid);
    canvas.Pen().SetColor(ElementColor(TElement::GripOutline));
    for (int i = 0; i < GripsCount(); ++i) {
        const std::vector<TPoint> points = GetGripPoints(i);
        if (points.empty())
            continue;
        const TPXRulerGrip grip = Grip(i);
        // The comparison is by colour, so a grip that was explicitly given the default colour
        // follows the theme too. Other colours stay as they are.
        canvas.Brush().SetColor(grip.Color == fGripColorDefault ? Themed(seClient, tcrButton, grip.Color)
                                                                : grip.Color);
        // For a line, which has two points, the second index becomes 1. A base may lie above or
        // below its tip, hence the sorting of the circle's corners.
        const TPoint a = points[0], b = points[std::min<size_t>(2, points.size() - 1)];
        if (grip.Kind == gkCircle)
            canvas.Ellipse(std::min(a.X, b.X), std::min(a.Y, b.Y), std::max(a.X, b.X), std::max(a.Y, b.Y));
        else if (grip.Kind == gkLine)
            canvas.DrawLine(a.X, a.Y, b.X, b.Y);
        else
            canvas.Polygon(points);
    }
}

}
