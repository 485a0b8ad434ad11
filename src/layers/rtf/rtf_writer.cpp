// Every run and paragraph contains all its formats, which any reader understands. Formats without a word in
// RTF are written in groups {\*\pxformat ...}, which other programs ignore.
#include <algorithm>
#include <map>

#include <QRegularExpression>

#include "layers/rich_text/list_markers.h"
#include "layers/rtf/rtf.h"
#include "layers/rtf/rtf_formats.h"
#include "layers/rtf/rtf_header.h"
#include "layers/rtf/rtf_words.h"

namespace pixolan {

namespace {

class TRtfOutput {
public:
    TRtfOutput& operator<<(std::string_view text) {
        fBytes.append(text.data(), qsizetype(text.size()));
        return *this;
    }
    TRtfOutput& operator<<(const TRtfOutput& other) {
        fBytes += other.fBytes;
        return *this;
    }
    TRtfOutput& Word(std::string_view name) { return *this << "\\" << name; }
    TRtfOutput& Word(std::string_view name, int number) { return Word(name) << std::to_string(number); }
    TRtfOutput& WordIf(bool condition, std::string_view name) { return condition ? Word(name) : *this; }
    TRtfOutput& NumberIf(std::string_view name, int number) {
        return number != 0 ? Word(name, number) : *this;
    }

    TRtfOutput& Text(const QString& text) {
        for (const QChar c : text) {
            if (c == u'\t' || c == QChar::LineSeparator)
                Word(c == u'\t' ? "tab " : "line ");
            else if (c < u' ' || c > u'~')
                Word("u", int16_t(c.unicode())) << "\\'3f"; // after a plain "?", some readers skip a letter
            else if (c == u'\\' || c == u'{' || c == u'}')
                fBytes.append('\\').append(c.toLatin1());
            else
                fBytes += c.toLatin1();
        }
        return *this;
    }

    TRtfOutput& Hex(const QByteArray& data) {
        constexpr qsizetype perLine = 64;
        for (qsizetype at = 0; at < data.size(); at += perLine)
            fBytes.append('\n').append(data.mid(at, perLine).toHex());
        return *this;
    }

    const QByteArray& Bytes() const { return fBytes; }

private:
    QByteArray fBytes;
};

// Other programs need an address for each link. A link without one gets the address in its text.
QString AddressOf(const TPXTextRun& run) {
    if (!run.Style.Link || !run.Style.URL.isEmpty())
        return run.Style.Link ? run.Style.URL : QString();
    const QString address = AddressPattern().match(run.Text).captured();
    return address.startsWith(u"www.", Qt::CaseInsensitive) ? "http://" + address : address;
}

class TRtfWriter {
public:
    QByteArray Write(const TPXTextContent& content) {
        WriteBlocks(content.Blocks, 0, content.EndsParagraph ? "\\par\n" : "");
        TRtfOutput file;
        file << "{\\rtf1\\ansi\\ansicpg1252\\deff0\\uc1{\\fonttbl" << fFontTable << "}\n{\\colortbl;"
             << fColorTable << "}\n";
        if (fListCount > 0)
            file << "{\\*\\listtable" << fListTable << "}\n{\\*\\listoverridetable" << fListUses << "}\n";
        return (file << fBody << "}\n").Bytes();
    }

private:
    // The tables of the header

    int FontNumber(const TPXCharStyle& style) {
        const auto [entry, isNew] =
            fFonts.try_emplace({style.Name, style.Charset, style.Pitch}, int(fFonts.size()));
        if (isNew) {
            (fFontTable << "{").Word("f", entry->second).Word(style.Pitch == fpFixed ? "fmodern" : "fnil");
            fFontTable.Word("fcharset", style.Charset)
                    .NumberIf("fprq", style.Pitch == fpFixed      ? 1
                                      : style.Pitch == fpVariable ? 2
                                                                  : 0)
                << " ";
            fFontTable.Text(QString(style.Name).remove(u';')) << ";}";
        }
        return entry->second;
    }

    int ColorNumber(TColor color) {
        if (color > 0xFFFFFF)
            return 0;
        const auto [entry, isNew] = fColors.try_emplace(color, int(fColors.size()) + 1);
        if (isNew)
            fColorTable.Word("red", color & 255)
                    .Word("green", color >> 8 & 255)
                    .Word("blue", int(color >> 16))
                << ";";
        return entry->second;
    }

    int ListNumber(const TPXParaStyle& style, bool begins) {
        int& list = fListAtIndent[style.FirstIndent];
        if (!begins)
            return list;
        list = ++fListCount;
        // The length of the pattern, its signs with byte 0 for the number, and the position of that byte.
        constexpr std::string_view patterns[] = {
            "\\'02\\'00);}{\\levelnumbers\\'01", "\\'02\\'00.;}{\\levelnumbers\\'01",
            "\\'03(\\'00);}{\\levelnumbers\\'02", "\\'01\\'00;}{\\levelnumbers\\'01"};
        (fListTable << "\n{\\list").Word("listtemplateid", list) << "\\listsimple{\\listlevel";
        fListTable.Word("levelnfc", RtfNumberFormats[style.Numbering])
                .Word("levelstartat", style.NumberingStart)
            << "\\levelfollow0{\\leveltext"
            << (style.Numbering == nbBullet ? "\\'01\\u8226 ?;}{\\levelnumbers"
                                            : patterns[style.NumberingStyle])
            << ";}}";
        fListTable.Word("listid", list) << "}";
        (fListUses << "{\\listoverride").Word("listid", list).Word("listoverridecount", 0).Word("ls", list)
            << "}";
        return list;
    }

    // The text

    // `lastEnd` is the mark after the last paragraph.
    void WriteBlocks(const TPXTextBlocks& blocks, int depth, std::string_view lastEnd) {
        TPXListCounter counter;
        for (const TPXTextBlock& block : blocks) {
            const int number = counter.Next(block.Style);
            for (const TPXTableRow& row : block.Rows)
                WriteRow(row, depth + 1);
            if (block.Rows.empty())
                WriteParagraph(block, number, depth, &block == &blocks.back() ? lastEnd : "\\par\n");
        }
        if (depth > 0 && (blocks.empty() || !blocks.back().Rows.empty()))
            WriteParagraph({}, 0, depth, lastEnd);
    }

    void WriteParagraph(const TPXTextBlock& block, int number, int depth, std::string_view end) {
        const QString text = TextOf(block);
        const auto has = [&](TRtfScript script) {
            return std::ranges::any_of(text, [=](QChar c) { return ScriptOf(c) == script; });
        };
        fHasComplex = has(TRtfScript::Complex);
        fHasAsian = has(TRtfScript::Asian);
        const TPXParaStyle style = Directed(block.Style, text);
        fBody.Word("pard").WordIf(depth > 0, "intbl").NumberIf("itap", depth > 1 ? depth : 0);
        WriteParagraphStyle(style);
        if (style.Numbering != nbNone) {
            fBody.Word("ls", ListNumber(style, number == style.NumberingStart)).Word("ilvl", 0)
                << "{\\listtext ";
            fBody.Text(ListMarker(style, number)) << "\\tab}";
        }
        for (const TPXTextRun& run : block.Runs)
            WriteRun(run);
        // The paragraph mark is never a link or a superscript: LibreOffice would take that for the mark of a
        // footnote.
        TPXCharStyle mark = block.Runs.empty() ? block.MarkStyle : block.Runs.back().Style;
        mark.Link = mark.Hidden = false;
        mark.Subscript = sbNone;
        fBody << "\\plain";
        WriteCharStyle(mark);
        fBody << end << (end.empty() ? "" : "\\plain");
    }

    void WriteParagraphStyle(const TPXParaStyle& style) {
        fBody.Word(RtfAlignments[*style.Alignment])
            .Word(style.Direction == Qt::RightToLeft ? "rtlpar" : "ltrpar");
        fBody.NumberIf("li", style.FirstIndent + style.LeftIndent).NumberIf("fi", -style.LeftIndent);
        fBody.NumberIf("ri", style.RightIndent)
            .NumberIf("sb", style.SpaceBefore)
            .NumberIf("sa", style.SpaceAfter);
        // For a multiple, 240 is one line. A negative length is exact.
        const int spacings[] = {0, 360, 480, style.LineSpacing, -style.LineSpacing, style.LineSpacing * 12};
        if (const int spacing = spacings[style.LineSpacingRule])
            fBody.Word("sl", spacing)
                .Word("slmult",
                      style.LineSpacingRule != lsSpecifiedOrMore && style.LineSpacingRule != lsSpecified);
        if (style.HeadingStyle > 0)
            fBody.Word("outlinelevel", style.HeadingStyle - 1);
        for (const TPXTabStop& stop : style.Tabs) {
            const bool isBar = stop.Alignment == tbVertical;
            if (!isBar && stop.Alignment != tbOrdinary)
                fBody.Word(RtfTabAlignments[stop.Alignment]);
            fBody.WordIf(stop.Leader != tlNone, RtfTabLeaders[stop.Leader])
                .Word(isBar ? "tb" : "tx", stop.Position);
        }
        if (style.NumberingTab != 0 || style.TableStyle != ptNone)
            (fBody << "{\\*\\pxformat")
                    .Word("pxnumberroom", style.NumberingTab)
                    .Word("pxtablestyle", style.TableStyle)
                << "}";
    }

    void WriteCharStyle(const TPXCharStyle& style) {
        const int offset = style.Offset / 10, back = ColorNumber(style.BackColor);
        const int font = FontNumber(style), size = std::max((style.Size + 5) / 10, 1);
        if (fHasComplex)
            fBody.Word("rtlch")
                .Word("af", font)
                .Word("afs", size)
                .WordIf(style.Bold, "ab")
                .WordIf(style.Italic, "ai")
                .Word("ltrch");
        if (fHasAsian)
            fBody.Word("dbch").Word("af", font).Word("loch");
        fBody.Word("f", font).Word("fs", size);
        fBody.WordIf(style.Bold, "b").WordIf(style.Italic, "i").WordIf(style.StrikeOut, "strike");
        fBody.WordIf(style.Hidden, "v").WordIf(style.Protected, "protect");
        fBody.NumberIf("cf", ColorNumber(style.Color)).NumberIf("chcbpat", back);
        fBody.NumberIf(offset < 0 ? "dn" : "up", std::abs(offset));
        fBody.WordIf(style.Subscript != sbNone, RtfSubscripts[style.Subscript]);
        if (style.Underline != utNone)
            fBody.Word(RtfUnderlines[style.Underline])
                .NumberIf("ulc", style.UnderlineColor == ucBlack
                                     ? 0
                                     : ColorNumber(UnderlineColorValue(style.UnderlineColor)));
        const bool isBareLink = style.Link && style.URL.isEmpty();
        if (isBareLink || style.Disabled)
            (fBody << "{\\*\\pxformat").WordIf(isBareLink, "pxlink").WordIf(style.Disabled, "pxdisabled")
                << "}";
        else
            fBody << " ";
    }

    void WriteRun(const TPXTextRun& run) {
        QString address = AddressOf(run);
        const bool isField = !address.isEmpty();
        if (isField) {
            address.replace(u'\\', QLatin1String("\\\\")).replace(u'"', QLatin1String("%22"));
            (fBody << "{\\field{\\*\\fldinst{HYPERLINK \"").Text(address) << "\"}}{\\fldrslt";
        }
        fBody << "{";
        WriteCharStyle(run.Style);
        if (run.Object)
            WriteObject(*run.Object);
        fBody.Text(run.Text) << (isField ? "}}}" : "}");
    }

    void WriteObject(const TPXTextObject& object) {
        if (object.Kind == TPXObjectKind::Picture)
            return WritePicture(object);
        (fBody << "{\\object").Word(object.Kind == TPXObjectKind::Linked ? "objlink" : "objemb");
        (fBody << "{\\*\\objclass ").Text(object.Class) << "}";
        fBody.Word("objw", object.Size.Width).Word("objh", object.Size.Height) << "{\\*\\objdata ";
        fBody.Hex(object.Data) << "}{\\result";
        if (!object.Picture.isEmpty())
            WritePicture(object);
        fBody << "}}";
    }

    void WritePicture(const TPXTextObject& object) {
        const TPXPictureKind kind = object.PictureKind;
        const auto extent = [&](int twips) {
            return kind == TPXPictureKind::EMF || kind == TPXPictureKind::WMF ? twips * 2540 / 1440
                                                                              : twips / TwipsPerPixel;
        };
        // The word is followed by the mapping mode of a Windows metafile, or by the type of a bitmap.
        (fBody << "{\\pict").Word(RtfPictureKinds[int(kind)]) << (kind == TPXPictureKind::WMF   ? "8"
                                                                  : kind == TPXPictureKind::DIB ? "0"
                                                                                                : "");
        fBody.NumberIf("picw", extent(object.Size.Width)).NumberIf("pich", extent(object.Size.Height));
        fBody.NumberIf("picwgoal", object.Size.Width).NumberIf("pichgoal", object.Size.Height);
        (fBody.WordIf(object.FixedSize, "pxfixedsize") << " ").Hex(object.Picture) << "}";
    }

    // Tables. The outermost rows are described before their cells, nested ones after them.

    void WriteRow(const TPXTableRow& row, int depth) {
        if (depth == 1)
            WriteRowStyle(row.Style);
        for (const TPXTextBlocks& cell : row.Cells)
            WriteBlocks(cell, depth, depth == 1 ? "\\cell\n" : "\\nestcell\n");
        if (depth == 1) {
            fBody << "\\row\n";
            return;
        }
        fBody << "{\\*\\nesttableprops";
        WriteRowStyle(row.Style);
        fBody << "\\nestrow}{\\nonesttables\\par}\n";
    }

    void WriteRowStyle(const TPXRowStyle& row) {
        fBody.Word("trowd").Word(RtfRowAlignments[row.Alignment]).Word("trgaph", row.CellMargin);
        fBody.Word("trleft", row.Left).NumberIf("trrh", row.Height);
        for (const TPXCellStyle& cell : row.Cells) {
            fBody.WordIf(cell.IsJoinedFromBelow, "clvmgf").WordIf(cell.JoinsAbove, "clvmrg");
            fBody.Word(RtfCellAlignments[cell.VertAlign]);
            for (int side = 0; side < 4; ++side)
                if (const TPXCellStyle::TBorder& border = cell.Borders[side]; border.Width > 0)
                    fBody.Word(RtfCellSides[side])
                        .Word("brdrs")
                        .Word("brdrw", border.Width)
                        .Word("brdrcf", ColorNumber(border.Color));
            fBody.NumberIf("clcbpat", ColorNumber(cell.Background)).Word("cellx", cell.Right) << "\n";
        }
    }

    TRtfOutput fBody, fFontTable, fColorTable, fListTable, fListUses;
    std::map<std::tuple<QString, TFontCharset, TFontPitch>, int> fFonts;
    std::map<TColor, int> fColors;
    std::map<int, int> fListAtIndent;
    int fListCount = 0;
    // The scripts of the paragraph. Word processors have fonts of their own for them, and for the signs
    // beside their letters.
    bool fHasComplex = false, fHasAsian = false;
};

}

QByteArray WriteRTF(const TPXTextContent& content) {
    return TRtfWriter().Write(content);
}

}
