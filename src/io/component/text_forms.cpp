// Pictures as text: source code, hexadecimal lists, Base64 and drawings made of characters.
#include "bitmap/pxxBitmaps.h"
#include "codecs/picture_form.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/occupancy.h"
#include "foundation/text/encoders.h"
#include "io/pixolanio.h"
#include "params/buffered_streams.h"
#include "platform/files/files.h"
#include "platform/text/text.h"

namespace pixolan {

// Writes the picture as text and reads Base64 back. Both kinds of SaveToText go through
// WriteAsText, which either draws the pixels as characters or lets SaveToStream encode the picture
// in memory and writes those bytes as a Pascal constant, hexadecimal list or Base64. Failure
// travels in the abort flag, which decides whether a file is committed. Loading decodes into
// memory and passes the bytes to LoadFromBuffer.
static constexpr int MaxLineLength = 70;
static constexpr int Base64LineLength = 76;

// Writes `prefix` before each byte, commas between the bytes, and `end` after the last one.
static void WriteByteList(TStream& stream, const QByteArray& bytes, const char* indent, const char* prefix,
                          const char* end) {
    // Without bytes nothing is written, not even `end`. WriteAsText returns before that can
    // happen.
    QByteArray line;
    for (qsizetype i = 0; i < bytes.size(); ++i) {
        const bool last = i == bytes.size() - 1;
        line += prefix + bytes.mid(i, 1).toHex().toUpper() + (last ? end : ",");
        // The limit is tested after a byte was added, so lines run slightly over it. With "$" a
        // byte takes 4 characters, and the line ends after 18 bytes with 72 characters, plus the
        // indent.
        if (last || line.size() > MaxLineLength) {
            StreamWriteAnsiLine(stream, indent + line);
            line.clear();
        }
    }
}

static void WriteAsPascal(TStream& stream, const QByteArray& bytes, const QString& fileName) {
    QByteArray name = TextToAnsi(ExtractFileName(fileName));
    if (qsizetype dot = name.indexOf('.'); dot >= 0)
        name[dot] = '_';
    // For photo.png the constants are called photo_png_Size and photo_png.
    const QByteArray size = name + "_Size";
    StreamWriteAnsiLine(stream, "const");
    StreamWriteAnsiLine(stream, "  " + size + " = " + QByteArray::number(bytes.size()) + ";");
    StreamWriteAnsiLine(stream, "  " + name + " : array [0.." + size + " - 1] of byte = (");
    WriteByteList(stream, bytes, "    ", "$", ");");
}

static void WriteAsHex(TStream& stream, const QByteArray& bytes) {
    StreamWriteAnsiLine(stream, "\\\\ Size=" + QByteArray::number(bytes.size()));
    WriteByteList(stream, bytes, "", "0x", "");
}

// Dark pixels get the characters with the most ink.
static void WriteAsDrawing(TStream& stream, const TPXBitmap& bitmap) {
    static constexpr char Inks[] = "W@#*+:.,  ";
    QByteArray line(bitmap.Width(), ' ');
    for (int y = 0; y < bitmap.Height(); ++y) {
        const TRGB* pixels = bitmap.Row<TRGB>(y);
        // Scales grey 0 to 255 to the ten places of Inks. Black gives place 0, "W", grey 128 gives
        // 1152 / 255 = 4, "+", and from grey 227 on the places are blank.
        for (int x = 0; x < bitmap.Width(); ++x)
            line[x] = Inks[PXGlobalSettings().RGBToGray(pixels[x]) * 9 / 255];
        StreamWriteAnsiLine(stream, line);
    }
}

// `fileName` gives the constants of source code their name.
static void WriteAsText(TPixolanIO& io, TStream& stream, TIOFileType imageFormat, TPXTextFormat textFormat,
                        const QString& fileName) {
    io.WaitThreads(false);
    if (textFormat == pxtfASCIIArt) {
        io.ClearAborting();
        // Flattening and converting happen on a copy, so the component keeps its transparency and
        // pixel format. WriteAsDrawing reads rows of TRGB and therefore needs 24 bits.
        TPXBitmap copy(*io.PXBitmap());
        LayOverWhite(copy);
        copy.SetPixelFormat(px24RGB);
        WriteAsDrawing(stream, copy);
        return;
    }
    TMemoryStream encoded;
    // The component may be gone when the operation returns, so it is touched afterwards only if
    // this pointer hasn't expired.
    const std::weak_ptr<const void> life = io.Life();
    const TPXUse kept = Keep(&io);
    // An operation that succeeds but writes no bytes also counts as failed. Setting the abort flag
    // tells SaveToText not to commit.
    if (!io.RunOperation([&] { io.SaveToStream(encoded, imageFormat); }) || encoded.Size() == 0) {
        if (!life.expired())
            io.SetAborting(true);
        return;
    }
    switch (textFormat) {
    case pxtfPascal:
        WriteAsPascal(stream, encoded.Bytes(), fileName);
        break;
    case pxtfHex:
        WriteAsHex(stream, encoded.Bytes());
        break;
    default:
        // Encoding left the position behind the written bytes, and Base64 has to start with the
        // first one.
        encoded.SetPosition(0);
        Base64EncodeStream(encoded, stream, Base64LineLength);
        break;
    }
}

void TPixolanIO::SaveToText(const QString& fileName, TIOFileType imageFormat, TPXTextFormat textFormat) {
    CheckBitmapAvailable(true);
    TFileReplacement file(fileName);
    const std::weak_ptr<const void> life = Life();
    const TPXUse kept = Keep(this);
    WriteAsText(*this, file.Stream(), imageFormat, textFormat, fileName);
    // Without the commit, an existing file of this name isn't replaced by incomplete text.
    if (!life.expired() && !Aborting())
        file.Commit();
}

void TPixolanIO::SaveToText(TStream& stream, TIOFileType imageFormat, TPXTextFormat textFormat) {
    CheckBitmapAvailable(true);
    // A stream has no name, so the constants are named after the picture's current file.
    WriteAsText(*this, stream, imageFormat, textFormat, Params().Filename);
}

bool TPixolanIO::LoadFromText(const QString& fileName, TPXTextFormat textFormat) {
    CheckBitmapAvailable(false);
    return RunOperation([&] {
        TFileStream file(fileName, fmOpenRead);
        LoadFromText(file, textFormat);
    });
}

bool TPixolanIO::LoadFromText(TStream& stream, TPXTextFormat textFormat) {
    CheckBitmapAvailable(false);
    // The other forms can only be written.
    if (textFormat != pxtfBase64)
        throw EPXException("Unsupported text format");
    TMemoryStream decoded;
    Base64DecodeStream(stream, decoded);
    return LoadFromBuffer(decoded.Memory(), decoded.Size(), 0);
}

}
