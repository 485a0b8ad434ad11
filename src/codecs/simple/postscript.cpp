/*
 * Writes pictures as the pages of a PostScript document. BeginPSFile writes the leading comments,
 * AddPSPage encodes a bitmap and keeps the result in the TPSDocument, RepeatPSPage writes the kept
 * page, and EndPSFile closes the document. Samples travel as ASCII85 text within the page, behind
 * the description of the filters that decode them. The TPSDocument also remembers where the page
 * count stands and where the next page begins, so the stream must allow seeking.
 */
#include "codecs/simple/postscript.h"

#include <QDateTime>
#include <QLocale>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/row_progress.h"
#include "codecs/tiff/ccitt.h"
#include "foundation/geometry/measuring.h"
#include "foundation/storage/bits.h"
#include "foundation/text/encoders.h"
#include "params/buffered_streams.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// How a page gets its pixels.
struct TPSImage {
    QStringList Sources; // the lines that tell where the samples come from
    const char* Operator;
    QByteArray Data = {}; // blocks of ASCII85 text
};

}

// The pattern is formatted, so a percent sign must be doubled: "%%%%Page" comes out as "%%Page".
// StreamWriteAnsiLine is given its text literally and gets just the two signs.
template <typename... Arguments>
static void WriteLine(TStream& stream, const QString& pattern, const Arguments&... arguments) {
    StreamWriteAnsiLine(stream, FormatTextDot(pattern, arguments...).toLatin1());
}

// The result only points into the array, which must outlive it.
static std::span<const uint8_t> AsBytes(const QByteArray& bytes) {
    return {reinterpret_cast<const uint8_t*>(bytes.constData()), size_t(bytes.size())};
}

// ---- Pixels ----

static QByteArray RunLengthBlock(std::span<const uint8_t> samples) {
    return Ascii85Encode(AsBytes(PackBitsEncode(samples)));
}

static TPSImage EncodeBilevelRuns(const TPXBitmap& bitmap, TProgressRec& progress) {
    // Rows are packed to whole bytes without further padding, as the image operator expects them,
    // and the whole picture forms one block.
    const int64_t rowSize = CalcRowLength(bitmap.Width(), 1, 8);
    std::vector<uint8_t> bits(size_t(rowSize * bitmap.Height()));
    TRowProgress rows(progress, bitmap.Height());
    for (int y = 0; y < bitmap.Height() && rows.Advance(); ++y)
        CopyPixels(bitmap.Scanline(y), bits.data() + y * rowSize, bitmap.Width(), 1);
    return {{"currentfile /ASCII85Decode filter /RunLengthDecode filter"}, "image", RunLengthBlock(bits)};
}

// White pixels are set bits: they are encoded as black runs, and BlackIs1 turns them into set bits again.
static TPSImage EncodeFax(const TPXBitmap& bitmap, bool isGroup4, TProgressRec& progress) {
    TMemoryStream coded;
    std::atomic<bool> failed = false;
    TCCITTEncoder encoder(isGroup4 ? TCCITTEncoder::Group4 : TCCITTEncoder::Group3_2D, bitmap.Width(), coded,
                          1, failed);
    TRowProgress rows(progress, bitmap.Height());
    for (int y = 0; y < bitmap.Height() && rows.Advance(); ++y)
        encoder.WriteRow(bitmap.Scanline(y));
    // The flag is read only after Finish, so that it also covers what the encoder writes at the
    // end.
    encoder.Finish();
    if (failed)
        throw std::bad_alloc();
    // A negative K means Group 4 and a positive one mixed one- and two-dimensional coding. No end
    // mark is expected, so Rows tells the filter where to stop.
    const QString source = FormatTextDot(
        "currentfile /ASCII85Decode filter << /K %d /BlackIs1 true /Columns %d /Rows %d /EndOfLine false "
        "/Uncompressed true /EncodedByteAlign false /EndOfBlock false >> /CCITTFaxDecode filter",
        isGroup4 ? -1 : 1, bitmap.Width(), bitmap.Height());
    return {{source}, "image", Ascii85Encode(AsBytes(coded.Bytes()))};
}

// Each channel of each row is a block, which one call of that channel's procedure reads.
static TPSImage EncodeColorRuns(const TPXBitmap& bitmap, TProgressRec& progress) {
    // The longest string that PostScript level 2 allows; each procedure reads a whole row into
    // one.
    constexpr int LongestString = 65535;
    if (bitmap.Width() > LongestString)
        throw EImageDataError("PostScript", FormatTextDot("a row can only have %d pixels", LongestString));
    TPSImage image{{}, "colorimage"};
    for (const char* name : {"rstr", "gstr", "bstr"})
        image.Sources << FormatTextDot("/%s %d string def", name, bitmap.Width());
    // Each call opens new filters on the file and reads one string, so a block must decode to
    // exactly one row of a channel. The pop removes the flag that readstring leaves.
    for (const char* name : {"rstr", "gstr", "bstr"})
        image.Sources << FormatTextDot(
            "{currentfile /ASCII85Decode filter /RunLengthDecode filter %s readstring pop}", name);
    // Tells colorimage that there are three separate sources. It calls them in turn, so the blocks
    // below must follow in the order red, green, blue for each row.
    image.Sources << "true 3";

    std::vector<uint8_t> samples(size_t(bitmap.Width()));
    TRowProgress rows(progress, bitmap.Height());
    for (int y = 0; y < bitmap.Height() && rows.Advance(); ++y) {
        const TRGB* pixels = bitmap.Row<TRGB>(y);
        for (uint8_t TRGB::*channel : {&TRGB::r, &TRGB::g, &TRGB::b}) {
            std::transform(pixels, pixels + bitmap.Width(), samples.begin(), std::mem_fn(channel));
            image.Data += RunLengthBlock(samples);
        }
    }
    return image;
}

static TPSImage EncodeJpeg(TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress) {
    // The page expects three channels, and PostScript level 2 doesn't support progressive data.
    TIOParams jpegParams;
    // The changes are made to a copy, so the caller's settings stay as they are.
    jpegParams.Assign(params);
    jpegParams.JPEG_MarkerList().Clear();
    jpegParams.JPEG_ColorSpace = ioJPEG_YCbCr;
    jpegParams.JPEG_Progressive = false;
    TMemoryStream coded;
    JpegWriteStream(coded, bitmap, jpegParams, progress);
    // Here "false 3" announces a single source with the three channels interleaved.
    return {{"currentfile /ASCII85Decode filter << >> /DCTDecode filter", "false 3"},
            "colorimage",
            Ascii85Encode(AsBytes(coded.Bytes()))};
}

// Uses run lengths instead of a compression that doesn't suit the picture.
static TPSImage Encode(TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress) {
    const TIOPSCompression coding = params.PS_Compression;
    if (bitmap.PixelFormat() == px1g)
        return coding == ioPS_G4FAX || coding == ioPS_G3FAX2D
                   ? EncodeFax(bitmap, coding == ioPS_G4FAX, progress)
                   : EncodeBilevelRuns(bitmap, progress);
    // The copy has 24 bits, so this calls itself only once, and the temporary lives until that
    // call returns.
    if (bitmap.PixelFormat() != px24RGB)
        return Encode(*CopyTo24Bit(bitmap), params, progress);
    return coding == ioPS_JPEG ? EncodeJpeg(bitmap, params, progress) : EncodeColorRuns(bitmap, progress);
}

// ---- The document ----

// The line always has the same length, so that it can be overwritten.
static void WritePageCount(TStream& stream, int count) {
    // The number is padded to six places, so the length holds up to 999999 pages.
    WriteLine(stream, "%%%%Pages: %-6d", count);
}

std::unique_ptr<TPSDocument> BeginPSFile(TStream& stream, TIOParams& params) {
    // Text after a line end would be run as a program.
    QByteArray title = params.PS_Title;
    std::replace_if(
        title.begin(), title.end(), [](uint8_t character) { return character < ' ' || character == 127; },
        ' ');
    const QString now = QLocale().toString(QDateTime::currentDateTime(), "ddd MMM dd HH:mm:ss yyyy");
    for (const QByteArray& line : std::initializer_list<QByteArray>{
             "%!PS-Adobe-3.0", "%%Creator: Pixolan", "%%Title: " + title,
             "%%CreationDate: " + TextToAnsi(now), "%%DocumentData: Clean7Bit", "%%LanguageLevel: 2"})
        StreamWriteAnsiLine(stream, line);

    auto document = std::make_unique<TPSDocument>();
    // Must be taken directly before the line is written, as RepeatPSPage returns to it to replace
    // the 0.
    document->PageCountPosition = stream.Position();
    WritePageCount(stream, 0);
    WriteLine(stream, "%%%%BoundingBox: 0 0 %d %d", params.PS_PaperWidth - 1, params.PS_PaperHeight - 1);
    StreamWriteAnsiLine(stream, "%%EndComments");
    document->NextPagePosition = stream.Position();
    return document;
}

// Line ends and the "~>" of each block don't count.
static int64_t CountDataCharacters(const QByteArray& data) {
    // A '~' occurs only in the closing "~>", and each '\n' is counted as part of a two-character
    // line end. Of 100 characters with two line ends and one block, 100 - 2 * 3 = 94 remain.
    return data.size() - 2 * (data.count('\n') + data.count('~'));
}

// Returns all that stands between the number of a page and its data.
static QByteArray HeadOfPage(TSize size, const TPSImage& image, const TIOParams& params) {
    const TSize placed =
        CalcProportionalFit(params.ShapeOf(size), {params.PS_PaperWidth, params.PS_PaperHeight});
    TMemoryStream head;
    // Moves the origin to the top left corner of the paper, and the negative scale makes y grow
    // downwards, so that the first row is at the top. On paper 842 high, a picture placed with a
    // height of 421 covers 842 down to 421.
    WriteLine(head, "0 %d translate", params.PS_PaperHeight);
    WriteLine(head, "%d -%d scale", placed.Width, placed.Height);
    WriteLine(head, "%d %d %d", size.Width, size.Height, params.BitsPerSample);
    WriteLine(head, "[ %d 0 0 %d 0 0 ]", size.Width, size.Height);
    for (const QString& line : image.Sources)
        StreamWriteAnsiLine(head, line.toLatin1());
    WriteLine(head, "%%%%BeginData:      %d ASCII Bytes", CountDataCharacters(image.Data));
    // The operator must be the last line of the head, since it starts reading the data right
    // behind itself.
    StreamWriteAnsiLine(head, image.Operator);
    return head.Bytes();
}

void AddPSPage(TPSDocument& document, TStream& stream, TPXBitmap& bitmap, TIOParams& params,
               TProgressRec& progress) {
    const bool isEncoded = RunCodec(progress, [&] {
        CheckWrittenSize("PostScript", bitmap);
        // Set before the call of HeadOfPage, which writes BitsPerSample into the page.
        params.BitsPerSample = bitmap.PixelFormat() == px1g ? 1 : 8;
        params.SamplesPerPixel = bitmap.PixelFormat() == px1g ? 1 : 3;
        const TPSImage image = Encode(bitmap, params, progress);
        document.Head = HeadOfPage({bitmap.Width(), bitmap.Height()}, image, params);
        document.Data = image.Data;
    });
    // If encoding fails, nothing is written and the page count stays the same.
    if (isEncoded)
        RepeatPSPage(document, stream, progress);
}

// Needs the Head and Data that AddPSPage has stored; calling it again adds the same page without
// encoding it anew.
void RepeatPSPage(TPSDocument& document, TStream& stream, TProgressRec& progress) {
    RunCodec(progress, [&] {
        stream.SetPosition(document.NextPagePosition);
        const int number = document.PageCount + 1;
        WriteLine(stream, "%%%%Page: %d %d", number, number);
        stream.WriteBytes(document.Head);
        stream.WriteBytes(document.Data);
        StreamWriteAnsiLine(stream, "%%EndData");
        StreamWriteAnsiLine(stream, "showpage");
        // Position and count move on only after the page is complete. If a write throws before
        // that, the next page starts at the old position and overwrites the partial one.
        document.NextPagePosition = stream.Position();
        stream.SetPosition(document.PageCountPosition);
        WritePageCount(stream, ++document.PageCount);
        stream.SetPosition(document.NextPagePosition);
    });
}

void EndPSFile(std::unique_ptr<TPSDocument> document, TStream& stream) {
    // Without a document there is nothing to close, and the stream stays untouched.
    if (!document)
        return;
    stream.SetPosition(document->NextPagePosition);
    StreamWriteAnsiLine(stream, "%%Trailer");
    StreamWriteAnsiLine(stream, "%%EOF");
}

void PsWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        std::unique_ptr<TPSDocument> document = BeginPSFile(stream, params);
        AddPSPage(*document, stream, bitmap, params, progress);
        EndPSFile(std::move(document), stream);
    });
}

}
