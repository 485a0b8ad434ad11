// The formats of a rich editor's letters and paragraphs. Each setter changes one attribute and keeps the
// others, which may differ within the selection. Lengths are points.
#pragma once

#include <functional>

#include "layers/rich_text/text_styles.h"

class QTextCursor;

namespace pixolan {

class TPXRichEdit;

enum TPXAttributeType : uint8_t { atDefaultText, atSelected, atWord };
// clang-format off
enum TPXConsistentAttribute : uint8_t {
    caBold, caColor, caFace, caItalic, caSize, caStrikeOut, caUnderline, caProtected, caOffset, caHidden,
    caCharset, caLink, caBackColor, caDisabled, caWeight, caSubscript, caRevAuthor
};
// clang-format on
using TPXConsistentAttributes = TSet<TPXConsistentAttribute>;

// For a selection, the getters return the attributes of its first letter. Without one, the setters apply to
// the text that is typed next.
class TPXTextAttributes {
public:
    TPXTextAttributes(TPXRichEdit& owner, TPXAttributeType type) : fRichEdit(owner), fType(type) {}

    void Assign(const TFont& font);
    void Assign(const TPXTextAttributes& source); // only what is consistent in `source`
    void AssignTo(TFont& font) const;
    // The attributes that are the same in the whole selection; none for the default text.
    TPXConsistentAttributes ConsistentAttributes() const;

    QString Name() const { return Read().Name; }
    void SetName(const QString& name); // at most 31 characters
    int Size() const { return Read().Size / TwipsPerPoint; }
    void SetSize(int points); // the absolute value counts, at least 1
    int Height() const;       // pixels
    void SetHeight(int pixels);
    TFontCharset Charset() const { return Read().Charset; }
    void SetCharset(TFontCharset charset) { Write(&TPXCharStyle::Charset, charset); }
    TFontPitch Pitch() const { return Read().Pitch; }
    void SetPitch(TFontPitch pitch) { Write(&TPXCharStyle::Pitch, pitch); }
    TColor Color() const { return Read().Color; } // clWindowText: automatic
    void SetColor(TColor color);
    TColor BackColor() const { return Read().BackColor; } // clWindow: none
    void SetBackColor(TColor color);

    TFontStyles Style() const { return Read().Styles(); }
    void SetStyle(TFontStyles style);
    bool Bold() const { return Read().Bold; }
    void SetBold(bool on) { Write(&TPXCharStyle::Bold, on); }
    bool Italic() const { return Read().Italic; }
    void SetItalic(bool on) { Write(&TPXCharStyle::Italic, on); }
    bool StrikeOut() const { return Read().StrikeOut; }
    void SetStrikeOut(bool on) { Write(&TPXCharStyle::StrikeOut, on); }
    bool Underline() const { return Read().Underline != utNone; }
    void SetUnderline(bool on);
    TPXUnderlineType UnderlineType() const { return Read().Underline; }
    void SetUnderlineType(TPXUnderlineType type);
    TPXUnderlineColor UnderlineColor() const { return Read().UnderlineColor; }
    void SetUnderlineColor(TPXUnderlineColor color); // of underlined text only
    TPXSubscriptStyle SubscriptStyle() const { return Read().Subscript; }
    void SetSubscriptStyle(TPXSubscriptStyle style) { Write(&TPXCharStyle::Subscript, style); }
    int Offset() const { return Read().Offset / TwipsPerPoint; }
    void SetOffset(int points);

    bool Link() const { return Read().Link; }
    void SetLink(bool on);
    bool Hidden() const { return Read().Hidden; }
    void SetHidden(bool on) { Write(&TPXCharStyle::Hidden, on); }
    bool Protected() const { return Read().Protected; }
    void SetProtected(bool on) { Write(&TPXCharStyle::Protected, on); }
    bool Disabled() const { return Read().Disabled; }
    void SetDisabled(bool on) { Write(&TPXCharStyle::Disabled, on); }

    // These read or change all attributes at once. A change is one undo step.
    TPXCharStyle Read() const;
    void Change(const std::function<void(TPXCharStyle&)>& change);

private:
    template <typename T>
    void Write(T TPXCharStyle::*field, T value) {
        Change([&](TPXCharStyle& style) { style.*field = value; });
    }
    QTextCursor Scope() const;

    TPXRichEdit& fRichEdit;
    TPXAttributeType fType;
};

// The attributes of the paragraphs that the selection touches. The getters return those of the first one.
class TPXParaAttributes {
public:
    explicit TPXParaAttributes(TPXRichEdit& owner) : fRichEdit(owner) {}

    void Assign(const TPXParaAttributes& source);

    TPXParaAlignment Alignment() const;
    void SetAlignment(TPXParaAlignment alignment); // a right-to-left editor exchanges left and right
    int FirstIndent() const { return Read().FirstIndent / TwipsPerPoint; }
    void SetFirstIndent(int points) { WriteLength(&TPXParaStyle::FirstIndent, points); }
    int LeftIndent() const { return Read().LeftIndent / TwipsPerPoint; } // relative to the first line
    void SetLeftIndent(int points) { WriteLength(&TPXParaStyle::LeftIndent, points); }
    int RightIndent() const { return Read().RightIndent / TwipsPerPoint; }
    void SetRightIndent(int points) { WriteLength(&TPXParaStyle::RightIndent, points); }
    int SpaceBefore() const { return Read().SpaceBefore / TwipsPerPoint; }
    void SetSpaceBefore(int points) { WriteLength(&TPXParaStyle::SpaceBefore, points); }
    int SpaceAfter() const { return Read().SpaceAfter / TwipsPerPoint; }
    void SetSpaceAfter(int points) { WriteLength(&TPXParaStyle::SpaceAfter, points); }
    int LineSpacing() const { return Read().LineSpacing / TwipsPerPoint; } // with lsMultiple: lines
    void SetLineSpacing(int points) { WriteLength(&TPXParaStyle::LineSpacing, points); }
    TPXLineSpacing LineSpacingRule() const { return Read().LineSpacingRule; }
    void SetLineSpacingRule(TPXLineSpacing rule) { Write(&TPXParaStyle::LineSpacingRule, rule); }

    TPXNumbering Numbering() const { return Read().Numbering; }
    void SetNumbering(TPXNumbering numbering); // makes LeftIndent at least 10; nbNone makes it 0
    int NumberingStart() const { return Read().NumberingStart; }
    void SetNumberingStart(int start);
    TPXNumberingStyle NumberingStyle() const { return Read().NumberingStyle; }
    void SetNumberingStyle(TPXNumberingStyle style) { Write(&TPXParaStyle::NumberingStyle, style); }
    int NumberingTab() const { return Read().NumberingTab / TwipsPerPoint; }
    void SetNumberingTab(int points) { WriteLength(&TPXParaStyle::NumberingTab, points); }
    TPXHeadingStyle HeadingStyle() const { return Read().HeadingStyle; }
    void SetHeadingStyle(TPXHeadingStyle style);
    TPXParaTableStyle TableStyle() const { return Read().TableStyle; }
    void SetTableStyle(TPXParaTableStyle style) { Write(&TPXParaStyle::TableStyle, style); }

    // Indexes are 0 to 30. For others, the getters return 0 and the setters do nothing. Setting a stop after
    // the last one adds stops.
    int TabCount() const { return int(Read().Tabs.size()); }
    void SetTabCount(int count);
    int Tab(int index) const { return TabStop(index).Position / TwipsPerPoint; }
    void SetTab(int index, int points);
    TPXTabAlignment TabAlignment(int index) const { return TabStop(index).Alignment; }
    void SetTabAlignment(int index, TPXTabAlignment alignment);
    TPXTabLeader TabLeader(int index) const { return TabStop(index).Leader; }
    void SetTabLeader(int index, TPXTabLeader leader);

    TPXParaStyle Read() const;
    void Change(const std::function<void(TPXParaStyle&)>& change);

private:
    template <typename T>
    void Write(T TPXParaStyle::*field, T value) {
        Change([&](TPXParaStyle& style) { style.*field = value; });
    }
    void WriteLength(int TPXParaStyle::*field, int points);
    TPXTabStop TabStop(int index) const;
    void ChangeTab(int index, const std::function<void(TPXTabStop&)>& change);

    TPXRichEdit& fRichEdit;
};

}
