// Fills a dictionary from JSON or XML text. Such text may come from image files, so nothing in it is trusted:
// nesting is limited, and each character is looked at a fixed number of times.
#include "foundation/containers/dictionary.h"
#include "foundation/containers/dictionary_quoting.h"
#include "foundation/text/numbers.h"

namespace pixolan {

namespace {

// Holds for both readers. The outermost level has depth 0, so depth 200 is still read and depth
// 201 aborts. Nested values are read by recursion, so without the limit deep input could use up
// the stack.
constexpr int MaxDepth = 200;

bool IsBlank(QChar c) {
    return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

// A cursor over the text for the JSON and the XML reader. An error sets a flag that nothing
// resets; the loops of the readers test it and unwind, and Parse turns it into its result.
class TReader {
public:
    explicit TReader(const QString& text) : fText(text) {}

    // The position can be one past the size, when ReadQuoted has found no closing quote, so a test
    // for equality would not do.
    bool AtEnd() const { return fPosition >= fText.size(); }
    bool Aborted() const { return fAborted; }
    void Abort() { fAborted = true; }

    void SkipBlanks() {
        while (!AtEnd() && IsBlank(fText[fPosition]))
            ++fPosition;
    }
    // Returns the next character that is no blank, or a blank at the end.
    QChar Peek() {
        SkipBlanks();
        // No caller expects a blank, so at the end of the text Expect aborts. This is how JSON
        // that is cut off gets noticed.
        return AtEnd() ? QChar(' ') : fText[fPosition];
    }
    QChar Next() {
        const QChar c = Peek();
        if (!AtEnd())
            ++fPosition;
        return c;
    }
    void Expect(char c) {
        if (Next() != QChar(c))
            Abort();
    }
    // Moves behind `word` and returns true if it comes next.
    bool Skip(const char* word) {
        if (!Rest().startsWith(QLatin1String(word)))
            return false;
        fPosition += qsizetype(qstrlen(word));
        return true;
    }
    // Returns the text before `end` and moves behind `end`. Without an `end`, returns all the remaining text.
    QStringView TakeUntil(const char* end) {
        const qsizetype found = fText.indexOf(QLatin1String(end), fPosition);
        const qsizetype stop = found < 0 ? fText.size() : found;
        const QStringView taken = QStringView(fText).mid(fPosition, stop - fPosition);
        fPosition = found < 0 ? stop : found + qsizetype(qstrlen(end));
        return taken;
    }
    // May return an empty text without moving, so a loop around it must consume something else or
    // abort.
    template <typename Predicate>
    QString TakeWhile(Predicate belongs) {
        const qsizetype start = fPosition;
        while (!AtEnd() && belongs(fText[fPosition]))
            ++fPosition;
        return fText.mid(start, fPosition - start);
    }
    QStringView Rest() const { return QStringView(fText).mid(fPosition); }

protected:
    // A reference, so the text must outlive the reader. The views from TakeUntil and Rest point
    // into it too.
    const QString& fText;
    qsizetype fPosition = 0;

private:
    bool fAborted = false;
};

class TJSONReader : public TReader {
public:
    using TReader::TReader;

    // Adds the pairs straight to `into`, which after an abort still holds those read before.
    void ReadObject(TPXDictionary& into, int depth) {
        Expect('{');
        if (depth > MaxDepth)
            Abort();
        while (!Aborted() && Peek() != '}') {
            const QString key = ReadQuoted();
            Expect(':');
            if (Aborted())
                return;
            into.Append(key, ReadValue(depth));
            EndOfItem('}');
        }
        if (!Aborted())
            Expect('}');
    }

private:
    // Leaves the closing character to the caller. After a comma the caller's loop tests for it
    // again, so [1,] reads like [1], while [1 2] aborts.
    void EndOfItem(char end) {
        if (Aborted() || Peek() == QChar(end))
            return;
        Expect(',');
    }

    // A backslash is an ordinary character here, except before a quote and in the code for a backslash at the
    // end (see dictionary_quoting.h).
    QString ReadQuoted() {
        const QChar quote = Next();
        if (quote != '"' && quote != '\'') {
            Abort();
            return {};
        }
        const qsizetype start = fPosition;
        // A quote behind a backslash belongs to the text: "a\"b" is taken as a\"b, and the
        // replacement in the last line makes it a"b.
        while (!AtEnd() && (fText[fPosition] != quote || (fPosition > start && fText[fPosition - 1] == '\\')))
            ++fPosition;
        QString text = fText.mid(start, fPosition - start);
        ++fPosition;
        if (text.endsWith(BackslashCode) && EndsInBackslash(text))
            text.chop(BackslashCode.size());
        return text.replace(QStringLiteral("\\\""), QStringLiteral("\""));
    }

    TPXDictionaryValue ReadValue(int depth) {
        // Peek leaves the character in place, because the method chosen here reads its own opening
        // character. Lists and objects count the same depth: in {"a":[[1]]} the inner list has
        // depth 2.
        const QChar first = Peek();
        if (first == '"')
            return ReadQuoted();
        if (first == '[')
            return ReadList(depth + 1);
        if (first == '{') {
            TPXDictionary dictionary;
            ReadObject(dictionary, depth + 1);
            return dictionary;
        }
        return ReadScalar();
    }

    TPXDictionaryValue ReadList(int depth) {
        TPXDictionaryList list;
        Expect('[');
        if (depth > MaxDepth)
            Abort();
        while (!Aborted() && Peek() != ']') {
            // A missing value reads as an empty scalar, which consumes nothing. EndOfItem then
            // takes a comma or aborts, so the loop can't stand still.
            TPXDictionaryValue value = ReadValue(depth);
            if (Aborted())
                break;
            list.push_back(std::move(value));
            EndOfItem(']');
        }
        if (!Aborted())
            Expect(']');
        return list;
    }

    TPXDictionaryValue ReadScalar() {
        const QString text =
            TakeWhile([](QChar c) { return !IsBlank(c) && !QStringLiteral("{}[]\":,").contains(c); });
        if (text == QStringLiteral("true") || text == QStringLiteral("false"))
            return text == QStringLiteral("true");
        // The dot decides the type: 1.0 takes this branch and 1 the next. There toInt gives 0 for
        // text that is no int, such as null or 3000000000.
        if (text.contains('.'))
            return StrToFloatAnySepDef(text, 0);
        return text.toInt();
    }
};

// Replaces the entities in `text` by their characters. Unknown entities stay as they are.
QString DecodeEntities(QString text) {
    static const std::pair<QString, QChar> Named[] = {{QStringLiteral("amp"), '&'},
                                                      {QStringLiteral("lt"), '<'},
                                                      {QStringLiteral("gt"), '>'},
                                                      {QStringLiteral("quot"), '"'},
                                                      {QStringLiteral("apos"), '\''}};
    // The semicolon must be among the 10 characters after the "&", which is enough for &#x10FFFF;.
    // Without this limit, many "&" and no semicolon would mean a search to the end of the text for
    // each of them.
    constexpr qsizetype Longest = 10;
    if (!text.contains('&'))
        return text;
    QString result;
    result.reserve(text.size());
    for (qsizetype i = 0; i < text.size(); ++i) {
        const qsizetype length = text[i] == '&' ? QStringView(text).mid(i + 1, Longest).indexOf(';') : -1;
        // A length of -1 becomes 0, because mid would take -1 as "all the rest". The empty name
        // matches nothing, and the character is copied as it is.
        const QStringView name = QStringView(text).mid(i + 1, std::max<qsizetype>(length, 0));
        QString decoded;
        for (const auto& [entity, character] : Named)
            if (name == entity)
                decoded = character;
        if (name.startsWith('#')) {
            const bool hexadecimal = name.mid(1).startsWith('x');
            const uint code = name.mid(hexadecimal ? 2 : 1).toUInt(nullptr, hexadecimal ? 16 : 10);
            // A code of 0 is also what toUInt returns for unreadable digits. Such entities,
            // surrogates and codes above the Unicode range stay as text.
            if (code > 0 && code <= 0x10FFFF && !QChar::isSurrogate(code)) {
                const char32_t character = code;
                decoded = QString::fromUcs4(&character, 1);
            }
        }
        if (decoded.isEmpty()) {
            result += text[i];
        } else {
            result += decoded;
            // Moves to the semicolon, and the loop steps over it: for &lt; the length is 2, so i
            // grows by 3 and then by 1. The result is not decoded again, so &amp;lt; becomes &lt;.
            i += length + 1;
        }
    }
    return result;
}

// ReadLevel and ReadElement call each other. An element a with the attribute x="1" and the text hi
// becomes an entry "a" that holds x and a "#content" dictionary, whose "#text" is hi.
class TXMLReader : public TReader {
public:
    using TReader::TReader;

    // Reads elements, instructions and text up to the enclosing end tag.
    void ReadLevel(TPXDictionary& into, int depth) {
        if (depth > MaxDepth)
            Abort();
        QString text;
        while (!AtEnd() && !Aborted()) {
            // Blanks are held back until it is clear what follows: they are kept before text and
            // CDATA and dropped before a tag or a comment.
            const QString blanks = TakeWhile(IsBlank);
            if (AtEnd())
                break;
            if (fText[fPosition] != '<') {
                text += blanks;
                text += DecodeEntities(TakeWhile([](QChar c) { return !IsBlank(c) && c != '<'; }));
            } else if (Rest().startsWith(QStringLiteral("</"))) {
                // Leaves the end tag to ReadElement. At depth 0 nothing reads it, so parsing ends
                // there without an abort.
                break;
            } else if (Skip("<!--")) {
                TakeUntil("-->");
            } else if (Skip("<![CDATA[")) {
                text += blanks;
                text += TakeUntil("]]>");
            } else if (Skip("<!")) {
                // Has to come after the two tests above, since "<!" also begins comments and
                // CDATA.
                TakeUntil(">");
            } else {
                ++fPosition;
                ReadElement(into, depth);
            }
        }
        text = Trimmed(text);
        if (!text.isEmpty())
            into.Insert(QStringLiteral("#text"), text);
    }

private:
    static QString Trimmed(const QString& text) {
        auto isKept = [](QChar c) { return c.unicode() >= 33; };
        const auto first = std::find_if(text.begin(), text.end(), isKept);
        const auto last = std::find_if(text.rbegin(), text.rend(), isKept).base();
        return first < last ? text.mid(first - text.begin(), last - first) : QString();
    }

    QString ReadName() {
        SkipBlanks();
        return TakeWhile([](QChar c) { return !IsBlank(c) && !QStringLiteral("<>/=?'\"").contains(c); });
    }

    TPXDictionary ReadAttributes() {
        TPXDictionary attributes;
        while (!Aborted()) {
            const QChar next = Peek();
            if (AtEnd() || next == '/' || next == '>' || next == '?')
                break;
            const QString name = ReadName();
            Expect('=');
            const QChar quote = Aborted() ? QChar(' ') : Next();
            if (quote != '"' && quote != '\'') {
                Abort();
                break;
            }
            // The value ends at the same kind of quote that opened it, so it can contain the other
            // kind.
            attributes.Insert(name, DecodeEntities(TakeUntil(quote == '"' ? "\"" : "'").toString()));
        }
        return attributes;
    }

    void ReadElement(TPXDictionary& into, int depth) {
        const bool isInstruction = Peek() == '?';
        if (isInstruction)
            Next();
        const QString name = ReadName();
        TPXDictionary element = ReadAttributes();
        if (isInstruction && !Aborted()) {
            Expect('?');
            Expect('>');
        } else if (!Aborted()) {
            const QChar next = Next();
            if (next == '/' && Peek() == '>') {
                Next();
            } else if (next == '>') {
                TPXDictionary content;
                ReadLevel(content, depth + 1);
                // Inserted even when empty. An element closed by "/>" has no "#content", so the
                // two forms can be told apart.
                element.Insert(QStringLiteral("#content"), std::move(content));
                // If the end tag has another name, its ">" becomes text of the enclosing element.
                if (!Aborted() && Skip("</") && ReadName() == name)
                    Next();
            }
        }
        into.Append(name, std::move(element));
    }
};

}

// Adds to the dictionary without emptying it first, and a failed parse leaves in it what was read
// so far. Empty text returns false, since Peek then gives a blank. In JSON, text behind the last
// brace is not looked at.
bool TPXDictionary::Parse(const QString& text) {
    TReader start(text);
    if (start.Peek() == '{') {
        TJSONReader reader(text);
        reader.ReadObject(*this, 0);
        return !reader.Aborted();
    }
    if (start.Peek() != '<')
        return false;
    TXMLReader reader(text);
    reader.ReadLevel(*this, 0);
    return !reader.Aborted();
}

}
