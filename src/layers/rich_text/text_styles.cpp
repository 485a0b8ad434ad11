/*
 * Converts the plain style values of letters and paragraphs into Qt text formats and back. Each
 * ToFormat writes a value twice where Qt can't hold it exactly: once as the Qt property that makes
 * it visible, and once as a user property that CharStyleOf or ParaStyleOf reads back. The user
 * properties are mostly left out when they are zero, because a missing integer property reads as
 * zero. Formats that didn't come from ToFormat, such as those of HTML, are read from Qt's own
 * properties instead. Directed and Undirected add and remove the alignment and direction that
 * follow from a paragraph's text.
 */
#include "layers/rich_text/text_styles.h"

#include <algorithm>

#include <QImage>
#include <QRegularExpression>
#include <QTextBlock>
#include <QTextList>

#include "foundation/pxxDefs.h"

namespace pixolan {

namespace {

// Bits that share the one property pxtpEffects. A hidden and disabled letter stores 1 + 4 = 5.
enum TEffect { efHidden = 1, efProtected = 2, efDisabled = 4 };

constexpr TColor LinkColor = RGB(0, 0, 238);
// For smaller letters, the system opens all of its fonts, one after the other, and finds none that works.
constexpr double LeastPoints = 0.75;

// The resolution is that of a fresh image and is read once, on the first call. At 96 dpi the
// factor is 96 / 1440, so 15 twips make one layout unit.
double LayoutPerTwip() {
    static const double factor = QImage(1, 1, QImage::Format_Mono).logicalDpiY() / 1440.0;
    return factor;
}

// Keeps lengths within the largest page. `least` must not exceed LongestTwips, as std::clamp
// requires ordered bounds.
int Clamped(int twips, int least = 0) {
    return std::clamp(twips, least, LongestTwips);
}

// Returns the font's name and its replacements.
QStringList FamiliesOf(const QString& name) {
    TFont font;
    font.SetName(name);
    return ToQFont(font).families();
}

// The order decides when several effects meet: hidden wins over disabled, and disabled over the
// link colour. A link turns blue only if its colour is the automatic one; a colour that was chosen
// for it stays.
QColor ShownColor(const TPXCharStyle& style) {
    if (style.Hidden)
        return Qt::transparent;
    if (style.Disabled)
        return ToQColor(clGrayText);
    return ToQColor(style.Link && style.Color == clWindowText ? LinkColor : style.Color);
}

// The other kinds are drawn with the decorations.
QTextCharFormat::UnderlineStyle ShownUnderline(const TPXCharStyle& style) {
    switch (style.Underline) {
    case utNone:
        // This line under a link is only for show. The stored type remains utNone, so the style
        // reads back without an underline.
        return style.Link ? QTextCharFormat::SingleUnderline : QTextCharFormat::NoUnderline;
    case utSolid:
        return QTextCharFormat::SingleUnderline;
    case utDotted:
        return QTextCharFormat::DotLine;
    case utDash:
        return QTextCharFormat::DashUnderline;
    case utDashDot:
        return QTextCharFormat::DashDotLine;
    case utDashDotDot:
        return QTextCharFormat::DashDotDotLine;
    default:
        return QTextCharFormat::NoUnderline;
    }
}

// Text that came as HTML has Qt's properties only.
void ReadForeignFormat(const QTextCharFormat& format, TPXCharStyle& style) {
    const int pixels = format.intProperty(QTextFormat::FontPixelSize);
    // A pixel size wins over a point size, and 12 points stand in if neither is set. 16 pixels
    // give 12 points, which are stored as 240 twips.
    double points = pixels > 0 ? pixels * 0.75 : format.fontPointSize() > 0 ? format.fontPointSize() : 12;
    constexpr double headingFactors[] = {0.7, 0.8, 1, 1.2, 1.5, 2, 2.4};
    // The adjustment is relative, with 0 for normal text at index 2. An adjustment of 3 takes
    // index 5 and doubles 12 points to 24. Values beyond the table use its first or last factor.
    if (format.hasProperty(QTextFormat::FontSizeAdjustment))
        points *= headingFactors[std::clamp(format.intProperty(QTextFormat::FontSizeAdjustment) + 2, 0, 6)];
    style.Size = Clamped(RoundCoordinate(points * TwipsPerPoint), 1);
    if (format.foreground().style() != Qt::NoBrush)
        style.Color = FromQRgb(format.foreground().color().rgb());
    style.Underline = format.fontUnderline() ? utSolid : utNone;
}

void ReadForeignList(const QTextListFormat& list, TPXParaStyle& style) {
    constexpr int step = 360;
    // Qt numbers its list styles downwards from ListDecimal at -4 to ListUpperRoman at -8, in the
    // same sequence as TPXNumbering from nbArabicNumbers on. ListLowerAlpha, -5, gives 1 and so
    // nbLowerCaseLetter. Discs, circles and squares give negative numbers and become bullets.
    const int kind = QTextListFormat::ListDecimal - list.style();
    style.Numbering = kind >= 0 && kind <= 4 ? TPXNumbering(nbArabicNumbers + kind) : nbBullet;
    style.NumberingStyle = nsPeriod;
    // The level of nesting becomes the distance from the edge: level 2 gives 720 twips, with the
    // text another 360 further in.
    style.FirstIndent = std::clamp(list.indent(), 0, 20) * step;
    style.LeftIndent = step;
}

std::optional<TPXParaAlignment> AlignmentOf(Qt::Alignment alignment) {
    if (alignment & Qt::AlignJustify)
        return paJustify;
    if (alignment & Qt::AlignHCenter)
        return paCenter;
    if (alignment & Qt::AlignRight)
        return paRightJustify;
    // Left alone is also what Qt reports when no alignment is set, so it counts as left only
    // together with AlignAbsolute, which ToFormat adds. Otherwise the alignment stays open and
    // follows the direction.
    return alignment & Qt::AlignAbsolute ? std::optional(paLeftJustify) : std::nullopt;
}

Qt::LayoutDirection DirectionOf(const QString& text) {
    return text.isRightToLeft() ? Qt::RightToLeft : Qt::LeftToRight;
}

TPXParaAlignment StartOf(Qt::LayoutDirection direction) {
    return direction == Qt::RightToLeft ? paRightJustify : paLeftJustify;
}

// Qt has one line height for each paragraph, so the rules compete for it, and the least row height
// gets its turn only if no earlier branch applies. If that is zero too, nothing is set and the
// font decides. For lsMultiple, 20 twentieths times 5 are 100 %, and 30 are 150 %.
void SetLineHeight(QTextBlockFormat& format, const TPXParaStyle& style) {
    const int spacing = Clamped(style.LineSpacing);
    if (style.LineSpacingRule == lsOneAndHalf || style.LineSpacingRule == lsDouble)
        format.setLineHeight(style.LineSpacingRule == lsDouble ? 200 : 150,
                             QTextBlockFormat::ProportionalHeight);
    else if (style.LineSpacingRule == lsMultiple && spacing > 0)
        format.setLineHeight(std::min(spacing * 5, 10000), QTextBlockFormat::ProportionalHeight);
    else if (style.LineSpacingRule == lsSpecified && spacing > 0)
        format.setLineHeight(TwipsToLayout(spacing), QTextBlockFormat::FixedHeight);
    else if (const int least =
                 std::max(style.LineSpacingRule == lsSpecifiedOrMore ? spacing : 0, Clamped(style.RowHeight)))
        format.setLineHeight(TwipsToLayout(least), QTextBlockFormat::MinimumHeight);
}

void SetTabStops(QTextBlockFormat& format, const std::vector<TPXTabStop>& stops) {
    constexpr QTextOption::TabType types[] = {QTextOption::LeftTab, QTextOption::CenterTab,
                                              QTextOption::RightTab, QTextOption::DelimiterTab};
    QList<QTextOption::Tab> tabs;
    QVariantList packed;
    for (const TPXTabStop& stop : stops) {
        // A position is at most 31680 and fits into the lower 16 bits; the alignment takes the
        // four bits above it, and the leader the next four. A right tab at 720 with dots is 720 +
        // (2 << 16) + (1 << 20) = 1180368. TabStopsOf must use the same layout.
        packed << (Clamped(stop.Position) | stop.Alignment << 16 | stop.Leader << 20);
        // Vertical tabs have no counterpart in Qt and no entry in `types`, so they exist in the
        // packed list only.
        if (stop.Alignment != tbVertical)
            tabs << QTextOption::Tab(TwipsToLayout(Clamped(stop.Position)), types[stop.Alignment], u'.');
    }
    // Qt gets the stops by rising position, while the packed list keeps the order of the style.
    std::sort(tabs.begin(), tabs.end(), [](const auto& a, const auto& b) { return a.position < b.position; });
    format.setTabPositions(tabs);
    format.setProperty(pxtpTabs, packed);
}

}

double TwipsToLayout(int twips) {
    return twips * LayoutPerTwip();
}

int LayoutToTwips(double length) {
    // Negative results are allowed, because hanging indents are computed from negative lengths.
    return std::clamp(RoundCoordinate(length / LayoutPerTwip()), -4 * LongestTwips, 4 * LongestTwips);
}

double TwipsToIndent(int twips) {
    return double(twips) / TwipsPerPixel;
}

int IndentToTwips(double indent) {
    // The two factors of the layout cancel out, so an indent of 48 gives 720 twips. The detour
    // shares the rounding and the limits of LayoutToTwips.
    return LayoutToTwips(indent * TwipsPerPixel * LayoutPerTwip());
}

// Letters

TFontStyles TPXCharStyle::Styles() const {
    return TFontStyles::FromBits(uint8_t(Bold << fsBold | Italic << fsItalic |
                                         (Underline != utNone) << fsUnderline | StrikeOut << fsStrikeOut));
}

void TPXCharStyle::SetStyles(TFontStyles styles) {
    Bold = styles.Has(fsBold);
    Italic = styles.Has(fsItalic);
    StrikeOut = styles.Has(fsStrikeOut);
    // Changes the underline only if its presence changes. A wavy or dotted line therefore survives
    // when a font that is merely underlined is applied.
    if (styles.Has(fsUnderline) != (Underline != utNone))
        Underline = styles.Has(fsUnderline) ? utSolid : utNone;
}

TFont TPXCharStyle::Font() const {
    TFont font;
    font.SetColor(Color);
    font.SetName(Name);
    font.SetCharset(Charset);
    font.SetStyle(Styles());
    // The division drops fractions of a point: 210 twips, or 10.5 points, become 10. Passing a
    // style through Font and SetFont thus loses half points.
    font.SetSize(std::max(Size / TwipsPerPoint, 1));
    font.SetPitch(Pitch);
    return font;
}

void TPXCharStyle::SetFont(const TFont& font) {
    Name = font.Name().left(31);
    Size = std::clamp(std::abs(font.Size()), 1, LongestTwips / TwipsPerPoint) * TwipsPerPoint;
    // Both system colours stand for automatic. Others are resolved to fixed RGB values.
    Color =
        font.Color() == clWindowText || font.Color() == clDefault ? clWindowText : ColorToRGB(font.Color());
    Charset = font.Charset();
    Pitch = font.Pitch();
    SetStyles(font.Style());
}

TColor UnderlineColorValue(TPXUnderlineColor color) {
    constexpr TColor colors[] = {clBlack, clBlue, clAqua,  clLime,   clFuchsia, clRed,   clYellow, clWhite,
                                 clNavy,  clTeal, clGreen, clPurple, clMaroon,  clOlive, clGray,   clSilver};
    // The table follows the order of TPXUnderlineColor. The mask keeps a value read from a format
    // within its 16 entries.
    return colors[color & 15];
}

// The last character of a match can't be punctuation or a closing bracket, so the full stop after
// an address at the end of a sentence isn't taken along. The pattern is built once and shared.
const QRegularExpression& AddressPattern() {
    static const QRegularExpression pattern(
        QStringLiteral(R"(\b(?:(?:https?|ftp|file)://|mailto:|www\.)[^\s<>"]*[^\s<>".,;:!?)\]'])"),
        QRegularExpression::CaseInsensitiveOption);
    return pattern;
}

bool IsTableMark(const QTextCharFormat& format) {
    return format.isTableCellFormat() || format.objectIndex() >= 0 ||
           format.hasProperty(QTextFormat::TableCellLeftPadding);
}

TPXCharStyle CharStyleOf(const QTextCharFormat& format) {
    TPXCharStyle style;
    // ToFormat stores the replacements of a font as well; the first family is the font's name.
    if (const QStringList families = format.fontFamilies().toStringList(); !families.isEmpty())
        style.Name = families.first();
    style.Bold = format.fontWeight() >= QFont::DemiBold;
    style.Italic = format.fontItalic();
    style.StrikeOut = format.fontStrikeOut();
    // The background of a table mark belongs to the cell, and must not become the background of
    // letters.
    if (format.background().style() != Qt::NoBrush && format.background().color().alpha() > 0 &&
        !IsTableMark(format))
        style.BackColor = FromQRgb(format.background().color().rgb());
    style.Subscript = format.verticalAlignment() == QTextCharFormat::AlignSubScript     ? sbSubscript
                      : format.verticalAlignment() == QTextCharFormat::AlignSuperScript ? sbSuperscript
                                                                                        : sbNone;
    style.URL = format.anchorHref();
    // ToFormat always sets pxtpSize, to at least 1, so its absence shows that the format came from
    // elsewhere.
    if (!format.hasProperty(pxtpSize)) {
        style.Link = !style.URL.isEmpty();
        ReadForeignFormat(format, style);
        return style;
    }
    // The anchor flag decides here, not the address, because one of our links may have an empty
    // URL.
    style.Link = format.isAnchor();
    // Replaces the value found above, since ToFormat leaves out Qt's vertical alignment for very
    // small letters.
    style.Subscript = TPXSubscriptStyle(format.intProperty(pxtpSubscript));
    // The font's point size wouldn't do, as hidden letters are shown at LeastPoints whatever their
    // size. The colour is read from its own property for a similar reason: links and disabled
    // letters are shown in another one.
    style.Size = format.intProperty(pxtpSize);
    style.Color = TColor(format.intProperty(pxtpColor));
    style.Charset = TFontCharset(format.intProperty(pxtpCharset));
    style.Pitch = TFontPitch(format.intProperty(pxtpPitch));
    style.Offset = format.intProperty(pxtpOffset);
    style.Underline = TPXUnderlineType(format.intProperty(pxtpUnderlineType));
    style.UnderlineColor = TPXUnderlineColor(format.intProperty(pxtpUnderlineColor));
    const int effects = format.intProperty(pxtpEffects);
    style.Hidden = effects & efHidden;
    style.Protected = effects & efProtected;
    style.Disabled = effects & efDisabled;
    return style;
}

QTextCharFormat ToFormat(const TPXCharStyle& style) {
    QTextCharFormat format;
    const auto setUnlessZero = [&](TPXTextProperty property, int value) {
        if (value != 0)
            format.setProperty(property, value);
    };
    const int size = Clamped(style.Size, 1), offset = Clamped(style.Offset, -LongestTwips);
    format.setFontFamilies(FamiliesOf(style.Name));
    format.setFontPointSize(std::max(style.Hidden ? 0 : double(size) / TwipsPerPoint, LeastPoints));
    if (style.Hidden)
        format.setFontLetterSpacing(-0.02); // takes away the width; 0 % would mean that nothing is set
    format.setProperty(pxtpSize, size);
    // Black letters take the text colour of the palette, which is black on paper and in pictures.
    if (const QColor color = ShownColor(style); color != Qt::black)
        format.setForeground(color);
    setUnlessZero(pxtpColor, int(style.Color));
    setUnlessZero(pxtpCharset, style.Charset);
    setUnlessZero(pxtpPitch, style.Pitch);
    setUnlessZero(pxtpOffset, offset);
    setUnlessZero(pxtpUnderlineType, style.Underline);
    // The colour of a missing underline isn't kept, and reads back as ucBlack.
    setUnlessZero(pxtpUnderlineColor, style.Underline == utNone ? 0 : style.UnderlineColor);
    setUnlessZero(pxtpEffects,
                  style.Hidden * efHidden | style.Protected * efProtected | style.Disabled * efDisabled);
    if (style.Bold)
        format.setFontWeight(QFont::Bold);
    if (style.Italic)
        format.setFontItalic(true);
    if (style.StrikeOut)
        format.setFontStrikeOut(true);
    if (style.BackColor != clWindow)
        format.setBackground(ToQColor(style.BackColor));
    setUnlessZero(pxtpSubscript, style.Subscript);
    if (style.Subscript != sbNone && format.fontPointSize() >= 2) // smaller letters would have no size
        format.setVerticalAlignment(style.Subscript == sbSubscript ? QTextCharFormat::AlignSubScript
                                                                   : QTextCharFormat::AlignSuperScript);
    if (offset != 0) {
        constexpr double linePerEm = 1.15;
        // Qt expects a percentage of the font's height, which is estimated from the size. An
        // offset of 60 twips at a size of 240 gives 6000 / 276, about 21.7 %.
        format.setBaselineOffset(100.0 * offset / (size * linePerEm));
    }
    if (ShownUnderline(style) != QTextCharFormat::NoUnderline)
        format.setUnderlineStyle(ShownUnderline(style));
    if (style.Underline != utNone && style.UnderlineColor != ucBlack)
        format.setUnderlineColor(ToQColor(UnderlineColorValue(style.UnderlineColor)));
    if (style.Link) {
        format.setAnchor(true);
        format.setAnchorHref(style.URL);
    }
    return format;
}

// Paragraphs

std::vector<TPXTabStop> TabStopsOf(const QTextBlockFormat& format) {
    // Reads only the packed property, so the leaders and vertical tabs are kept, and positions
    // needn't be converted back from the layout.
    std::vector<TPXTabStop> stops;
    for (const QVariant& entry : format.property(pxtpTabs).toList()) {
        const int packed = entry.toInt();
        stops.push_back(
            {packed & 0xFFFF, TPXTabAlignment(packed >> 16 & 15), TPXTabLeader(packed >> 20 & 15)});
    }
    return stops;
}

TPXParaStyle ParaStyleOf(const QTextBlock& block) {
    const QTextBlockFormat format = block.blockFormat();
    // Undoes the arithmetic of ToFormat, where the margin is first plus hanging indent and the
    // text indent is the negative hanging one. With 360 twips each, a margin of 48 and a text
    // indent of -24 give 24 and 24, which is 360 twips again.
    TPXParaStyle style{.Alignment = AlignmentOf(format.alignment()),
                       .Direction = format.layoutDirection(),
                       .FirstIndent = IndentToTwips(format.leftMargin() + format.textIndent()),
                       .LeftIndent = IndentToTwips(-format.textIndent()),
                       .RightIndent = IndentToTwips(format.rightMargin()),
                       .SpaceBefore = LayoutToTwips(format.topMargin()),
                       .SpaceAfter = LayoutToTwips(format.bottomMargin()),
                       .LineSpacingRule = TPXLineSpacing(format.intProperty(pxtpLineSpacingRule)),
                       .LineSpacing = format.intProperty(pxtpLineSpacing),
                       .Numbering = TPXNumbering(format.intProperty(pxtpNumbering)),
                       .NumberingStyle = TPXNumberingStyle(format.intProperty(pxtpNumberingStyle)),
                       .NumberingStart = format.intProperty(pxtpNumberingStart) + 1,
                       .NumberingTab = format.intProperty(pxtpNumberingTab),
                       .HeadingStyle = format.headingLevel() + format.intProperty(pxtpHeadingStyle),
                       .TableStyle = TPXParaTableStyle(format.intProperty(pxtpTableStyle)),
                       .Tabs = TabStopsOf(format),
                       .RowHeight = format.intProperty(pxtpRowHeight)};
    // In numbered paragraphs the text indent depends on the width of the number, so the indents
    // come from the margin and pxtpLeftIndent instead. Lists without our numbering are taken from
    // Qt's list format.
    if (style.Numbering != nbNone) {
        style.LeftIndent = format.intProperty(pxtpLeftIndent);
        style.FirstIndent = IndentToTwips(format.leftMargin()) - style.LeftIndent;
    } else if (const QTextList* list = block.textList()) {
        ReadForeignList(list->format(), style);
    }
    return style;
}

// The direction has to be settled first, because the alignment is derived from it. Values that are
// already set stay. Empty text counts as read from the left.
TPXParaStyle Directed(TPXParaStyle style, const QString& text) {
    if (style.Direction == Qt::LayoutDirectionAuto)
        style.Direction = DirectionOf(text);
    if (!style.Alignment)
        style.Alignment = StartOf(style.Direction);
    return style;
}

TPXParaStyle Undirected(TPXParaStyle style, const QString& text) {
    // Filling in both values first makes the comparisons below work on definite ones. A Hebrew
    // paragraph aligned right loses both values; one aligned left keeps its alignment.
    style = Directed(std::move(style), text);
    // Must come before the direction is reset, as StartOf needs the real one.
    if (style.Alignment == StartOf(style.Direction))
        style.Alignment.reset();
    if (style.Direction == DirectionOf(text))
        style.Direction = Qt::LayoutDirectionAuto;
    return style;
}

TPXParaAlignment SeenAlignmentOf(const QTextBlock& paragraph) {
    // Directed always sets an alignment, so the optional can be read without a test.
    return *Directed(ParaStyleOf(paragraph), paragraph.text()).Alignment;
}

QTextBlockFormat ToFormat(const TPXParaStyle& style) {
    QTextBlockFormat format;
    const auto setUnlessZero = [&](TPXTextProperty property, int value) {
        if (value != 0)
            format.setProperty(property, value);
    };
    // In the order of TPXParaAlignment, whose value is the index.
    constexpr Qt::AlignmentFlag alignments[] = {Qt::AlignLeft, Qt::AlignRight, Qt::AlignHCenter,
                                                Qt::AlignJustify};
    if (style.Alignment)
        format.setAlignment(alignments[*style.Alignment & 3]);
    // Without this, Qt exchanges left and right in paragraphs that are read from the right.
    if (style.Alignment && style.Alignment != paJustify)
        format.setAlignment(format.alignment() | Qt::AlignAbsolute);
    if (style.Direction != Qt::LayoutDirectionAuto)
        format.setLayoutDirection(style.Direction);
    // A negative hanging indent can take back no more than the first indent, so the left margin
    // never falls below zero: 360 and -500 become 360 and -360, which is a margin of 0.
    const int first = Clamped(style.FirstIndent), hanging = Clamped(style.LeftIndent, -first);
    format.setLeftMargin(TwipsToIndent(first + hanging));
    // The number stands where the first line would begin; FitListMarkers indents that line as far as needed.
    if (style.Numbering == nbNone)
        format.setTextIndent(TwipsToIndent(-hanging));
    else
        setUnlessZero(pxtpLeftIndent, hanging);
    format.setRightMargin(TwipsToIndent(Clamped(style.RightIndent)));
    format.setTopMargin(TwipsToLayout(Clamped(style.SpaceBefore)));
    format.setBottomMargin(TwipsToLayout(Clamped(style.SpaceAfter)));
    SetLineHeight(format, style);
    // The rule and spacing are stored beside Qt's line height, from which they couldn't be told
    // apart: 200 % may be lsDouble or lsMultiple.
    setUnlessZero(pxtpLineSpacingRule, style.LineSpacingRule);
    setUnlessZero(pxtpLineSpacing, Clamped(style.LineSpacing));
    setUnlessZero(pxtpNumbering, style.Numbering);
    setUnlessZero(pxtpNumberingStyle, style.NumberingStyle);
    // Stored less one, so that the usual start at 1 needs no property. ParaStyleOf adds it again.
    setUnlessZero(pxtpNumberingStart, style.NumberingStart - 1);
    setUnlessZero(pxtpNumberingTab, Clamped(style.NumberingTab));
    // Qt's own heading level isn't set here. ParaStyleOf can therefore add the two, as a level
    // from HTML comes without this property.
    setUnlessZero(pxtpHeadingStyle, style.HeadingStyle);
    setUnlessZero(pxtpTableStyle, style.TableStyle);
    setUnlessZero(pxtpRowHeight, Clamped(style.RowHeight));
    if (!style.Tabs.empty())
        SetTabStops(format, style.Tabs);
    return format;
}

}
