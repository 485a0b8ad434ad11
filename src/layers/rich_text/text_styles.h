// The formats of letters and paragraphs as plain values, and their conversion to those of a QTextDocument.
// Lengths are in twips, 20 to a point and 15 to a pixel.
#pragma once

#include <optional>
#include <vector>

#include <QTextFormat>

#include "platform/graphics/graphics.h"

class QRegularExpression;
class QTextBlock;

namespace pixolan {

// clang-format off
enum TPXSubscriptStyle : uint8_t { sbNone, sbSubscript, sbSuperscript };
enum TPXUnderlineType : uint8_t {
    utNone, utSolid, utWord, utDouble, utDotted, utDash, utDashDot, utDashDotDot, utWave, utThick
};
// ucBlack is the colour of the text.
enum TPXUnderlineColor : uint8_t {
    ucBlack, ucBlue, ucAqua, ucLime, ucFuchsia, ucRed, ucYellow, ucWhite, ucNavy, ucTeal, ucGreen, ucPurple,
    ucMaroon, ucOlive, ucGray, ucSilver
};
enum TPXParaAlignment : uint8_t { paLeftJustify, paRightJustify, paCenter, paJustify };
using TPXHeadingStyle = int; // 0 to 9
enum TPXLineSpacing : uint8_t { lsSingle, lsOneAndHalf, lsDouble, lsSpecifiedOrMore, lsSpecified, lsMultiple };
enum TPXNumbering : uint8_t {
    nbNone, nbBullet, nbArabicNumbers, nbLowerCaseLetter, nbUpperCaseLetter, nbLowerCaseRoman, nbUpperCaseRoman
};
enum TPXNumberingStyle : uint8_t { nsParenthesis, nsPeriod, nsEnclosed, nsSimple }; // 1)  1.  (1)  1
enum TPXParaTableStyle : uint8_t { ptNone, ptTableRow, ptTableCellEnd, ptTableCell };
enum TPXTabAlignment : uint8_t { tbOrdinary, tbCenter, tbRight, tbDecimal, tbVertical };
enum TPXTabLeader : uint8_t { tlNone, tlDotted, tlDashed, tlUnderlined, tlThick, tlDouble };

// Properties that Qt's formats don't have.
enum TPXTextProperty {
    pxtpSize = QTextFormat::UserProperty, pxtpColor, pxtpCharset, pxtpPitch, pxtpOffset, pxtpEffects,
    pxtpSubscript, pxtpUnderlineType, pxtpUnderlineColor,
    pxtpLeftIndent, pxtpLineSpacingRule, pxtpLineSpacing, pxtpNumbering, pxtpNumberingStyle, pxtpNumberingStart,
    pxtpNumberingTab, pxtpHeadingStyle, pxtpTableStyle, pxtpTabs, pxtpRowHeight,
    pxtpPictureKind, pxtpPictureData, pxtpFixedSize, pxtpObjectKind, pxtpObjectClass, pxtpObjectData
};
// clang-format on

inline constexpr int TwipsPerPoint = 20;
inline constexpr int TwipsPerPixel = 15;
inline constexpr int LongestTwips = 31680; // 22 inches, the largest page
inline constexpr int MostTabs = 31;

// Qt scales the lengths of a format from the screen's resolution to that of the layout. These functions
// compensate for that.
double TwipsToLayout(int twips);
int LayoutToTwips(double length);
// Qt doesn't scale the left, right and first indent of a paragraph.
double TwipsToIndent(int twips);
int IndentToTwips(double indent);

struct TPXCharStyle {
    QString Name = QStringLiteral("Tahoma");
    int Size = 8 * TwipsPerPoint;
    bool Bold = false;
    bool Italic = false;
    bool StrikeOut = false;
    TColor Color = clWindowText; // automatic
    TColor BackColor = clWindow; // none
    TFontCharset Charset = 1;
    TFontPitch Pitch = fpDefault;
    int Offset = 0; // upwards
    TPXSubscriptStyle Subscript = sbNone;
    TPXUnderlineType Underline = utNone;
    TPXUnderlineColor UnderlineColor = ucBlack;
    bool Hidden = false;
    bool Protected = false;
    bool Disabled = false;
    bool Link = false;
    QString URL; // of a link; if it is empty, the text is the address

    TFontStyles Styles() const;
    void SetStyles(TFontStyles styles);
    TFont Font() const;
    void SetFont(const TFont& font);
    friend bool operator==(const TPXCharStyle&, const TPXCharStyle&) = default;
};

// Whether this is the format of a mark before the first paragraph of a cell, or before that after a table.
// Such a mark also contains the look of the cell.
bool IsTableMark(const QTextCharFormat& format);
TPXCharStyle CharStyleOf(const QTextCharFormat& format);
QTextCharFormat ToFormat(const TPXCharStyle& style);
TColor UnderlineColorValue(TPXUnderlineColor color);
// Matches the addresses in a text.
const QRegularExpression& AddressPattern();

struct TPXTabStop {
    int Position = 0;
    TPXTabAlignment Alignment = tbOrdinary;
    TPXTabLeader Leader = tlNone;
    friend bool operator==(const TPXTabStop&, const TPXTabStop&) = default;
};

struct TPXParaStyle {
    std::optional<TPXParaAlignment> Alignment;               // if not set, at the edge where a line begins
    Qt::LayoutDirection Direction = Qt::LayoutDirectionAuto; // that of the first letter
    int FirstIndent = 0;                                     // of the first line, from the edge
    int LeftIndent = 0;                                      // of the other lines, relative to the first
    int RightIndent = 0;
    int SpaceBefore = 0;
    int SpaceAfter = 0;
    TPXLineSpacing LineSpacingRule = lsSingle;
    int LineSpacing = 0; // with lsMultiple in twentieths of a line
    TPXNumbering Numbering = nbNone;
    TPXNumberingStyle NumberingStyle = nsParenthesis;
    int NumberingStart = 1;
    int NumberingTab = 0; // the least room for the number
    TPXHeadingStyle HeadingStyle = 0;
    TPXParaTableStyle TableStyle = ptNone;
    std::vector<TPXTabStop> Tabs;
    int RowHeight = 0; // the least height of the table row that begins with this paragraph

    friend bool operator==(const TPXParaStyle&, const TPXParaStyle&) = default;
};

TPXParaStyle ParaStyleOf(const QTextBlock& block);
// Most paragraphs follow their first letter: Arabic and Hebrew are read from the right edge, and begin there.
// `Directed` fills in the alignment and direction that a paragraph gets from its text, for files and
// toolbars. `Undirected` removes values that follow from the text, so that the paragraph, and the next one,
// adapt when the words change.
TPXParaStyle Directed(TPXParaStyle style, const QString& text);
TPXParaStyle Undirected(TPXParaStyle style, const QString& text);
TPXParaAlignment SeenAlignmentOf(const QTextBlock& paragraph);
QTextBlockFormat ToFormat(const TPXParaStyle& style);
std::vector<TPXTabStop> TabStopsOf(const QTextBlockFormat& format);

}
