// Reads the groups of an RTF file.
#include <unordered_map>
#include <unordered_set>

#include <QRegularExpression>

#include "foundation/definitions/temporarily.h"
#include "layers/rich_text/list_markers.h"
#include "layers/rich_text/rich_text.h"
#include "layers/rtf/rtf.h"
#include "layers/rtf/rtf_formats.h"
#include "layers/rtf/rtf_tables.h"
#include "layers/rtf/rtf_words.h"

namespace pixolan {

namespace {

// Each open group holds its own copy of all formats, so the depth must have a limit. Deeper groups
// are skipped with their text.
constexpr size_t DeepestGroup = 200;
constexpr int LettersOfParagraph = 30, LettersOfCell = 200; // letters that take as long to lay out

// What a group's text is for.
enum class TTarget : uint8_t {
    Text,
    Note,     // a footnote, which is put in brackets into the text, as there are no pages
    Nothing,  // but inner groups may have a target
    Settings, // its words format the group around it
    Numbering,
    NumberSigns,
    ListMarker,
    FieldCode,
    Picture,
    Object,
    ObjectClass,
    ObjectData,
    NestedRow
};

// TakeWord searches here before it skips groups with \*, so that \*\fldinst is still read.
const std::unordered_map<std::string_view, TTarget>& Targets() {
    using enum TTarget;
    static const std::unordered_map<std::string_view, TTarget> targets{{"footnote", Note},
                                                                       {"shpinst", Nothing},
                                                                       {"shppict", Nothing},
                                                                       {"shptxt", Text},
                                                                       {"ud", Text},
                                                                       {"upr", Nothing},
                                                                       {"pxformat", Settings},
                                                                       {"pn", Numbering},
                                                                       {"pntxta", NumberSigns},
                                                                       {"pntxtb", NumberSigns},
                                                                       {"pntext", ListMarker},
                                                                       {"listtext", ListMarker},
                                                                       {"fldinst", FieldCode},
                                                                       {"pict", Picture},
                                                                       {"object", Object},
                                                                       {"objclass", ObjectClass},
                                                                       {"objdata", ObjectData},
                                                                       {"nesttableprops", NestedRow}};
    return targets;
}

// Groups that aren't text although they don't begin with \*.
bool IsLeftOut(std::string_view name) {
    static const std::unordered_set<std::string_view> names{
        "info",    "header",  "headerl",    "headerr",      "headerf", "footer",   "footerl",    "footerr",
        "footerf", "ftnsep",  "ftnsepc",    "ftncn",        "aftnsep", "aftnsepc", "aftncn",     "xe",
        "tc",      "shprslt", "nonshppict", "nonesttables", "revtbl",  "pnseclvl", "annotation", "filetbl"};
    return names.contains(name);
}

// Returns 0 if the word is no character. The signs ~, - and _ are the no-break space, the soft
// hyphen and the no-break hyphen.
char16_t CharacterOf(std::string_view name) {
    static const std::unordered_map<std::string_view, char16_t> characters{
        {"tab", u'\t'},   {"line", 0x2028}, {"~", 0xA0},         {"-", 0xAD},         {"_", 0x2011},
        {"emdash", u'—'}, {"endash", u'–'}, {"emspace", 0x2003}, {"enspace", 0x2002}, {"qmspace", 0x2005},
        {"bullet", u'•'}, {"lquote", u'‘'}, {"rquote", u'’'},    {"ldblquote", u'“'}, {"rdblquote", u'”'},
        {"zwj", 0x200D},  {"zwnj", 0x200C}, {"ltrmark", 0x200E}, {"rtlmark", 0x200F}};
    const auto found = characters.find(name);
    return found == characters.end() ? 0 : found->second;
}

// HYPERLINK "address" \l "place in it", where a backslash of the address is doubled.
std::optional<QString> AddressOf(const QString& code) {
    // An address without quotes must not begin with a backslash, or \l would be taken for one.
    // Just one of the first two captures can have text, so they are simply joined below.
    static const QRegularExpression pattern(
        QStringLiteral(R"re(^\s*HYPERLINK\s*(?:"([^"]*)"|([^\s\\]\S*))?\s*(?:\\l\s*"([^"]*)")?)re"));
    const QRegularExpressionMatch match = pattern.match(code);
    // Other fields, such as page numbers, have no address, and their result stays ordinary text.
    if (!match.hasMatch())
        return std::nullopt;
    QString address =
        QString(match.captured(1) + match.captured(2)).replace(QLatin1String("\\\\"), QLatin1String("\\"));
    // HYPERLINK "manual" \l "start" gives manual#start, and without the first part #start.
    return match.capturedLength(3) ? address + u'#' + match.captured(3) : address;
}

// What the words of a picture say, collected until its group ends. `Extent` is the picture's own
// size, `Goal` the wanted one in twips, and `Scale` is in percent. A picture whose kind stays
// unset is left out.
struct TPictureFacts {
    std::optional<TPXPictureKind> Kind;
    TSize Extent;
    TSize Goal;
    TSize Scale{100, 100};
    bool FixedSize = false;
};

// Goes through the tokens once, with a stack of groups. A group begins as a copy of the one around
// it, so its formats end with it, and Close passes on the few results that must outlive it. Text
// is collected in `fBytes`, decoded, and split by script into `fRuns`. EndParagraph makes a block
// of the runs, and `fTables` puts the blocks into cells and rows. Read uses all this up, so a
// reader serves for one file.
class TRtfReader {
public:
    TRtfReader(QByteArrayView bytes, const TPXCharStyle& plain, int64_t mostLetters)
        : fTokens(bytes), fPlain{.Style = plain}, fLetters(mostLetters) {
        // Stands for the space around the file's outermost group, so that Group() has an element
        // from the start. Text before the first brace is dropped.
        fGroups.push_back({.Letters = fPlain, .Target = TTarget::Nothing});
    }

    TPXTextContent Read() {
        TRtfToken token = fTokens.Next();
        for (; token.Kind != TRtfToken::End; token = fTokens.Next()) {
            // With two groups left, this brace ends the document, and whatever follows it is
            // ignored. The group isn't closed, as the last paragraph still needs its formats.
            if ((token.Kind == TRtfToken::Close && fGroups.size() <= 2) || fLetters.IsSpent())
                break;
            Take(token);
        }
        // No word or brace follows that would flush the last text. This must come before `fRuns`
        // is examined.
        FlushBytes();
        // After a final \par there is nothing left to end. A file without text still gets one
        // empty paragraph, since no paragraph has been ended.
        const bool endsParagraph = fRuns.empty() && fEndedParagraph;
        if (!endsParagraph)
            EndParagraph(Group().Paragraph.TableDepth);
        // The third value is false if the bytes ran out before the closing brace.
        return {fTables.Finish(), endsParagraph, token.Kind != TRtfToken::End, fLetters.IsSpent()};
    }

private:
    // Inner groups inherit all fields but `BeginsTarget`. This is how a field's address reaches
    // its result: Close stores it in the group around the code, and the group with \fldrslt,
    // opened next, copies it.
    struct TGroup {
        TRtfLetters Letters;
        TRtfParagraph Paragraph;
        TTarget Target = TTarget::Text;
        // True in the group that chose the target, but not in groups inside it. Close acts on a
        // target only there, so that a picture with inner groups ends once.
        bool BeginsTarget = false;
        int FallbackLength = 1; // of the text after a \u, which is for readers that don't know \u
        std::optional<QString> FieldAddress;
    };

    TGroup& Group() { return fGroups.back(); }
    bool IsText() { return Group().Target == TTarget::Text || Group().Target == TTarget::Note; }

    void Take(TRtfToken token) {
        // \* concerns just the token after it.
        const bool ignorable = std::exchange(fIgnorable, false);
        if (token.Kind == TRtfToken::Open || token.Kind == TRtfToken::Close) {
            fFallbackLeft = 0;
        } else if (fFallbackLeft > 0) {
            const size_t skipped =
                token.Kind == TRtfToken::Text ? std::min(size_t(fFallbackLeft), token.Chars.size()) : 1;
            fFallbackLeft -= int(skipped);
            if (token.Kind != TRtfToken::Text)
                return;
            token.Chars.remove_prefix(skipped);
        }
        const QByteArrayView bytes(token.Chars.data(), qsizetype(token.Chars.size()));
        // The hexadecimal digits of pictures and objects arrive as text, too, and must not be
        // decoded as letters. Binary data is turned into digits, so that both forms end in the
        // same buffer. All tokens that add to neither buffer first flush the text, which thus gets
        // the formats from before the word or brace.
        const bool takesData = Group().Target == TTarget::Picture || Group().Target == TTarget::ObjectData;
        if (token.Kind == TRtfToken::Text)
            (takesData ? fHex : fBytes).append(bytes);
        else if (token.Kind == TRtfToken::Byte)
            fBytes += char(token.Number);
        else if (token.Kind == TRtfToken::Binary && takesData)
            fHex += bytes.toByteArray().toHex();
        else if (FlushBytes(); token.Kind == TRtfToken::Open)
            Open();
        else if (token.Kind == TRtfToken::Close)
            Close();
        else if (token.Kind == TRtfToken::Word)
            TakeWord(token, ignorable);
    }

    // Groups

    void Open() {
        // Reads up to the closing brace, so the stack stays in step with the braces.
        if (fGroups.size() > DeepestGroup)
            return fTokens.SkipGroup();
        fGroups.push_back(Group());
        Group().BeginsTarget = false;
        // The group around the file has no target for text, so the outermost group must get one
        // here.
        if (fGroups.size() == 2)
            Group().Target = TTarget::Text;
    }

    // For a group whose end has already been read.
    void Leave() {
        // Doesn't go through Close, as such a group has no result to pass on. The first element
        // must remain, because Group() relies on it.
        if (fGroups.size() > 1)
            fGroups.pop_back();
    }

    void Begin(TTarget target, std::string_view name) {
        // A picture in a shape belongs to the text, but inside an object it belongs to the object.
        if (Group().BeginsTarget || (name == "shppict" && Group().Target == TTarget::Object))
            return;
        // Must be read before the target changes. A footnote inside something that isn't text is
        // dropped, without leaving brackets.
        const bool wasText = IsText();
        Group().Target = target == TTarget::Note && !wasText ? TTarget::Nothing : target;
        Group().BeginsTarget = true;
        if (Group().Target == TTarget::Note)
            AddBracket(QStringLiteral(" ["));
        else if (target == TTarget::Object)
            fObject = TPXTextObject{.Kind = TPXObjectKind::Embedded};
        else if (target == TTarget::Picture)
            fPicture = {};
        // The buffers are shared by all groups, so remains of an earlier one are removed. \pntxtb
        // and \pntxta don't clear: both add to what \pn has begun, and their signs are judged
        // together.
        if (target == TTarget::Picture || target == TTarget::ObjectData)
            fHex.clear();
        else if (target == TTarget::Numbering || target == TTarget::FieldCode ||
                 target == TTarget::ObjectClass)
            fCollected.clear();
    }

    void Close() {
        // From here on, Group() is the group around the closed one, which gets the results. Read
        // stops before a brace that would leave no such group.
        const TGroup closed = std::move(Group());
        fGroups.pop_back();
        // Groups that only inherited their target end without effect.
        switch (closed.BeginsTarget ? closed.Target : TTarget::Nothing) {
        case TTarget::Note:
            AddBracket(QStringLiteral("]"));
            break;
        case TTarget::Settings:
            // Unlike other groups, this one exists to format what comes after it, so its formats
            // move outwards.
            Group().Letters = closed.Letters;
            Group().Paragraph = closed.Paragraph;
            break;
        case TTarget::Numbering:
            // Hands over the paragraph but not the letters, as those describe the number. With "("
            // before and ")" after it, the number is enclosed.
            Group().Paragraph = closed.Paragraph;
            Group().Paragraph.Style.NumberingStyle = NumberingStyleOf(fCollected.toLatin1());
            break;
        case TTarget::FieldCode:
            // Replaces an earlier address even if this field has none, so that its result doesn't
            // become a link.
            Group().FieldAddress = AddressOf(fCollected);
            break;
        case TTarget::Picture:
            EndPicture();
            break;
        case TTarget::ObjectClass:
            if (fObject)
                fObject->Class = fCollected.trimmed();
            break;
        case TTarget::ObjectData:
            if (fObject)
                fObject->Data = QByteArray::fromHex(std::exchange(fHex, {}));
            break;
        case TTarget::Object:
            // `fObject` is emptied first, so that later pictures belong to the text again.
            if (fObject)
                AddObject(*std::exchange(fObject, std::nullopt));
            break;
        default:
            break;
        }
    }

    // Words

    void TakeWord(const TRtfToken& word, bool ignorable) {
        // The order of the tests matters. Formats come first, but not after \*, where the word
        // names a group. Targets and tables come before the skipping, as they are read even after
        // \*. Characters, pictures, paragraph ends and rows follow, and the rest goes to
        // TakeOtherWord.
        const std::string_view name = word.Chars;
        if (name == "*") {
            fIgnorable = true;
        } else if (!ignorable &&
                   (Group().Letters.Take(word, fHeader) || Group().Paragraph.Take(word, fHeader))) {
        } else if (name == "u") {
            // Numbers above 32767 are written as negative ones, and the cast restores them: -3913
            // becomes 0xF0B7. A rare letter arrives as two such words, one for each surrogate.
            AddText(QChar(char16_t(word.Number)));
            fFallbackLeft = Group().FallbackLength;
        } else if (const auto target = Targets().find(name); target != Targets().end()) {
            Begin(target->second, name);
        } else if (TakeHeaderTable(name)) {
            // The table's reader has consumed the closing brace, so Close won't be called for this
            // group.
            Leave();
        } else if (ignorable || IsLeftOut(name)) {
            // Some writers put \* before words that begin no group, such as a character style.
            if (name == "cs")
                return;
            // Skips the rest of the group together with its brace, hence the Leave.
            fTokens.SkipGroup();
            Leave();
        } else if (const char16_t character = CharacterOf(name)) {
            AddText(QChar(character));
        } else if (Group().Target == TTarget::Picture) {
            TakePictureWord(word);
        } else if (!TakeEnd(name) && !fRows[Group().Target == TTarget::NestedRow].Take(word, fHeader)) {
            TakeOtherWord(word);
        }
    }

    bool TakeHeaderTable(std::string_view name) {
        if (name == "fonttbl") {
            fHeader.ReadFonts(fTokens);
            // From now on, \plain means 12 points in the file's default font, and no longer the
            // caller's style. \deff stands before the table, so its number is known, but the font
            // can be looked up only after the table is read.
            fPlain = {.Style = {.Size = 12 * TwipsPerPoint}};
            fPlain.SetFont(fDefaultFont, fHeader);
            // The last group is that of the table and is about to be dropped, so the new style
            // goes to the one around it.
            if (fGroups.size() > 1)
                fGroups[fGroups.size() - 2].Letters = fPlain;
        } else if (name == "colortbl") {
            fHeader.ReadColors(fTokens);
        } else if (name == "stylesheet") {
            fHeader.ReadStyles(fTokens);
        } else if (name == "listtable") {
            fHeader.ReadLists(fTokens);
        } else if (name == "listoverridetable") {
            fHeader.ReadListUses(fTokens);
        } else {
            return false;
        }
        return true;
    }

    void TakeOtherWord(const TRtfToken& word) {
        const std::string_view name = word.Chars;
        TRtfLetters& letters = Group().Letters;
        if (name == "plain") {
            // A link belongs to the field and not to the formats, so it outlasts \plain. A link
            // without an address ends here.
            const TPXCharStyle old = std::exchange(letters, fPlain).Style;
            letters.Style.URL = old.URL;
            letters.Style.Link = !old.URL.isEmpty();
        } else if (name == "uc") {
            Group().FallbackLength = std::clamp(word.Number, 0, 10);
        } else if (name == "fldrslt" && Group().FieldAddress) {
            // Applies to the rest of this group and the groups inside it, and ends with its brace.
            letters.Style.Link = true;
            letters.Style.URL = *std::exchange(Group().FieldAddress, std::nullopt);
        } else if (name == "deff") {
            // Takes effect when the table of fonts is read.
            fDefaultFont = word.Number;
        } else if (name == "ansicpg") {
            fHeader.CodePage = word.Number;
        } else if (name == "mac" || name == "pc" || name == "pca") {
            // These older words name the code page without a number.
            fHeader.CodePage = name == "mac" ? 10000 : name == "pc" ? 437 : 850;
        } else if (fObject && (name == "objlink" || name == "objautlink")) {
            fObject->Kind = TPXObjectKind::Linked;
        } else if (fObject && (name == "objw" || name == "objh")) {
            (name == "objw" ? fObject->Size.Width : fObject->Size.Height) =
                std::clamp(word.Number, 0, LongestTwips);
        }
    }

    // Text

    void FlushBytes() {
        if (fBytes.isEmpty())
            return;
        const auto font = fHeader.Fonts.find(Group().Letters.Font);
        // The code of a field is decoded without the font, as a symbol font would turn its letters
        // into signs.
        const bool hasFont = font != fHeader.Fonts.end() && Group().Target != TTarget::FieldCode;
        AddText(fHeader.Decode(fBytes, hasFont ? &font->second : nullptr));
        // Unlike clear(), this keeps the memory for the next piece of text.
        fBytes.resize(0);
    }

    void AddText(QString text) {
        const TTarget target = Group().Target;
        // The marker is kept apart from the text until EndParagraph knows whether the list was
        // understood.
        if (target == TTarget::ListMarker)
            fListMarker += text;
        else if (target == TTarget::FieldCode || target == TTarget::NumberSigns ||
                 target == TTarget::ObjectClass)
            fCollected += text;
        if (!IsText())
            return;
        text = WithoutStructure(std::move(text));
        // A paragraph separator inside a run would split the paragraph, and control characters
        // other than the tab have no meaning here. \line gives U+2028, which passes this filter.
        text.removeIf([](QChar c) { return (c < u' ' && c != u'\t') || c == QChar::ParagraphSeparator; });
        // The letters themselves are changed, before they are counted, since capitals can be
        // longer: ß becomes SS.
        if (Group().Letters.AllCapitals)
            text = text.toUpper();
        // Text that exceeds the budget is dropped as a whole.
        if (text.isEmpty() || !fLetters.Take(text.size()))
            return;
        const TRtfLetters& letters = Group().Letters;
        const auto scriptOf = [&](QChar c) {
            // A low surrogate follows its other half, so that a pair isn't torn apart. A sign
            // takes the script that the words give it or else that of the letter before, even if
            // that was in an earlier call.
            return c.isLowSurrogate() ? fScript : ScriptOf(c).value_or(letters.Signs.value_or(fScript));
        };
        // Makes one run for each stretch of a script. In "abc, " followed by Hebrew letters, the
        // comma and the blank stay with abc. The character at `from` matches its own script, so
        // each round advances.
        for (qsizetype from = 0, to = 0; from < text.size(); from = to) {
            fScript = scriptOf(text[from]);
            while (to < text.size() && scriptOf(text[to]) == fScript)
                ++to;
            AddRun(letters.StyleOf(fScript), text.mid(from, to - from));
        }
    }

    void AddRun(const TPXCharStyle& style, const QString& text) {
        // Joins pieces of the same style, as words and escaped characters cut the text into many.
        // An object keeps a run of its own.
        if (!fRuns.empty() && !fRuns.back().Object && fRuns.back().Style == style)
            fRuns.back().Text += text;
        else
            fRuns.push_back({style, text, nullptr});
    }

    // Adds a bracket around a footnote, without the superscript that its reference usually has.
    void AddBracket(const QString& text) {
        const TTemporarily level(Group().Letters.Style.Subscript, sbNone);
        AddText(text);
    }

    bool TakeEnd(std::string_view name) {
        const int depth = Group().Paragraph.TableDepth;
        if (name == "nestrow") {
            // Comes before the test of the target, as this word stands in the group of
            // \nesttableprops, which isn't text. The depth is that of the last nested cell.
            fTables.EndRow(fNestedDepth, fRows[1].Style());
        } else if (Group().Target != TTarget::Text) {
            // In a footnote, a paragraph end becomes a blank, as the note continues within its
            // paragraph. For other targets, AddText ignores it.
            if (name == "par")
                AddText(QStringLiteral(" "));
            return name == "par";
        } else if (name == "par" ||
                   ((name == "sect" || name == "page" || name == "column") && !fRuns.empty())) {
            // Breaks of pages, columns and sections get here only if the paragraph has content.
            // Right after a \par, they add no empty paragraph.
            EndParagraph(depth);
        } else if (name == "cell" || name == "nestcell") {
            // \cell belongs to the outermost table, whatever the depth. \nestcell is at least at
            // depth 2, and its depth is remembered for \nestrow.
            const int cellDepth = name == "cell" ? 1 : fNestedDepth = std::max(depth, 2);
            // The last paragraph of a cell has no \par, so the cell's end must end it. An empty
            // cell thus takes 30 + 200 letters from the budget.
            EndParagraph(cellDepth);
            fLetters.Take(LettersOfCell);
            fTables.EndCell(cellDepth);
        } else if (name == "row") {
            fTables.EndRow(1, fRows[0].Style());
        } else {
            return false;
        }
        return true;
    }

    void EndParagraph(int depth) {
        fLetters.Take(LettersOfParagraph);
        // ParagraphStyle advances the counters of lists, so it must be called exactly once for
        // each paragraph. The mark gets the formats that hold at the paragraph's end.
        TPXTextBlock block{
            .Style = ParagraphStyle(), .MarkStyle = Group().Letters.Style, .Runs = std::exchange(fRuns, {})};
        // Looks at the text, so the block must have its runs by now.
        block.Style = Undirected(block.Style, TextOf(block));
        // If the list wasn't understood, the paragraph gets the marker for readers without lists.
        if (const QString marker = std::exchange(fListMarker, {});
            block.Style.Numbering == nbNone && !marker.isEmpty())
            block.Runs.insert(block.Runs.begin(), {block.MarkStyle, WithoutStructure(marker), nullptr});
        fTables.AddParagraph(std::move(block), depth);
        fEndedParagraph = true;
        // Signs at the start of the next paragraph must not take the script of this one.
        fScript = TRtfScript::Western;
    }

    TPXParaStyle ParagraphStyle() {
        // A copy, so that the values of the list don't stay in the group when it leaves the list.
        TRtfParagraph paragraph = Group().Paragraph;
        const TRtfListLevel* level = fHeader.ListLevel(paragraph.ListUse, paragraph.ListLevel);
        if (level) {
            // Indents of the paragraph itself win over those of the list. They must be settled
            // before Resolved, which computes the style's indents from them.
            paragraph.Left = paragraph.Left.value_or(level->Left);
            paragraph.First = paragraph.First.value_or(level->First);
            paragraph.Style.Numbering = level->Numbering;
            paragraph.Style.NumberingStyle = level->Numbering == nbBullet ? nsParenthesis : level->Style;
        }
        TPXParaStyle style = paragraph.Resolved();
        // Lists in the file go on counting after other paragraphs. Ours need a new start number for that.
        if (level && style.Numbering != nbBullet) {
            // Counted by the list and not by its use, so that several uses of a list go on with
            // the same numbers.
            std::vector<TCount>& counts = fCounts[fHeader.ListUses[paragraph.ListUse]];
            // Also cuts off the deeper levels. After items at levels 0, 1, 1 and 0, the next one
            // at level 1 begins anew.
            counts.resize(size_t(paragraph.ListLevel) + 1);
            TCount& count = counts.back();
            // The number that the file means: with a start of 1 and two earlier items, 3.
            const int number = level->Start + count.Items;
            style.NumberingStart = count.Items++ == 0 ? number : count.Start;
            // Tries on a copy which number our own counting would give. If items 1 and 2 are
            // followed by other text and the third would begin again at 1, its start becomes 3.
            if (TPXListCounter(fListCounter).Next(style) != number)
                style.NumberingStart = number;
            // Later items repeat this start, so that they continue from here and don't begin a
            // list each.
            count.Start = style.NumberingStart;
        }
        // The counter must see every paragraph, even those without a list, or the trial above
        // would miss the interruptions.
        fListCounter.Next(style);
        return style;
    }

    // Pictures

    void TakePictureWord(const TRtfToken& word) {
        // The values are references, so the loop writes straight into `fPicture`.
        const std::pair<std::string_view, int&> numbers[] = {
            {"picw", fPicture.Extent.Width},     {"pich", fPicture.Extent.Height},
            {"picwgoal", fPicture.Goal.Width},   {"pichgoal", fPicture.Goal.Height},
            {"picscalex", fPicture.Scale.Width}, {"picscaley", fPicture.Scale.Height}};
        for (const auto& [name, value] : numbers)
            if (word.Chars == name)
                value = std::clamp(word.Number, 0, 1'000'000);
        if (const auto kind = IndexOfWord(RtfPictureKinds, word.Chars))
            fPicture.Kind = TPXPictureKind(*kind);
        // Every word of the picture passes here, so the flag is only ever added to and not
        // overwritten.
        fPicture.FixedSize |= word.Chars == "pxfixedsize";
    }

    void EndPicture() {
        // The format isn't supported. The digits stay in `fHex` until the next picture or object
        // clears them.
        if (!fPicture.Kind)
            return;
        // A metafile's extent is in hundredths of a millimetre, that of the others in pixels.
        const bool isMetafile = fPicture.Kind == TPXPictureKind::EMF || fPicture.Kind == TPXPictureKind::WMF;
        // A metafile with \picw2540 is an inch wide, which is 1440 twips, and \picscalex50 makes
        // it 720. A goal of 0 falls back to the picture's own size, and a scale of 0 to 100
        // percent.
        const auto side = [&](int TSize::*which) {
            const double own = fPicture.Extent.*which * (isMetafile ? 1440.0 / 2540 : TwipsPerPixel);
            const double goal = fPicture.Goal.*which > 0 ? fPicture.Goal.*which : own;
            return RoundCoordinate(goal * (fPicture.Scale.*which > 0 ? fPicture.Scale.*which : 100) / 100);
        };
        TPXTextObject picture;
        // Inside an object, the picture shows what the object looks like. It is stored there, and
        // the object enters the text when its own group closes.
        TPXTextObject& object = fObject ? *fObject : picture;
        object.PictureKind = *fPicture.Kind;
        object.Picture = QByteArray::fromHex(std::exchange(fHex, {}));
        object.Size = {side(&TSize::Width), side(&TSize::Height)};
        object.FixedSize = fPicture.FixedSize;
        if (!fObject)
            AddObject(std::move(picture));
    }

    void AddObject(TPXTextObject object) {
        // The run has no text, but it keeps the style, so that a picture in a link stays a link.
        fRuns.push_back({Group().Letters.Style, {}, std::make_shared<TPXTextObject>(std::move(object))});
    }

    // `Items` are those so far at one level of a list, and `Start` is the start number that the
    // last of them was given.
    struct TCount {
        int Items = 0;
        int Start = 1;
    };

    TRtfTokens fTokens;
    TRtfHeader fHeader;
    // What \plain goes back to. It begins as the caller's style, and the table of fonts replaces
    // it.
    TRtfLetters fPlain;
    TBudget fLetters;
    int fDefaultFont = 0;
    std::vector<TGroup> fGroups;
    bool fIgnorable = false;
    int fFallbackLeft = 0;
    QByteArray fBytes; // of text, up to the next word or brace, as a letter may have several
    QByteArray fHex;
    // The code of a field, the class of an object or the signs around a number.
    QString fCollected;
    QString fListMarker;
    // Of the paragraph that hasn't ended yet.
    std::vector<TPXTextRun> fRuns;
    bool fEndedParagraph = false;
    TRtfScript fScript = TRtfScript::Western; // of the last letter
    TRtfTables fTables;
    TRtfRowDefinition fRows[2]; // outermost and nested
    int fNestedDepth = 2;
    TPictureFacts fPicture;
    // Set from \object until its group closes. Meanwhile, pictures go into it and not into the
    // text.
    std::optional<TPXTextObject> fObject;
    std::map<int, std::vector<TCount>> fCounts; // by list and level
    // Counts as the finished text will, to find where it would differ from the file.
    TPXListCounter fListCounter;
};

}

TPXTextContent ReadRTF(QByteArrayView bytes, const TPXCharStyle& plain, int64_t mostLetters) {
    return TRtfReader(bytes, plain, mostLetters).Read();
}

}
