/*
 * Reads one frame of a GIF, chosen by GIF_ImageIndex, and gathers facts about the whole file: the
 * number of frames, comments, loop count and XMP. Read takes the screen description and then walks
 * through the blocks. A graphic control extension fills fControl, which the next frame uses and
 * clears, so the order of the blocks matters. The wanted frame is described in fParams and, given
 * a bitmap, decoded row by row through StoreRow; other frames are stepped over. A TGifBookmark
 * carries the position behind the frame and the gathered facts to a later call, which can then go
 * on from there.
 */
#include <algorithm>
#include <array>

#include <QtEndian>

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/gif/gif.h"
#include "codecs/gif/gif_lzw.h"
#include "codecs/guard.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

enum TBlockType : uint8_t { btImage = 0x2C, btExtension = 0x21, btTrailer = 0x3B };
enum TExtensionType : uint8_t { etGraphicControl = 0xF9, etComment = 0xFE, etApplication = 0xFF };

struct TColorTable {
    std::array<TRGB, 256> Colors = {}; // black where the file has none
    int Bits = 0;                      // 0 without a table
};

// How the next frame is shown.
struct TGraphicControl {
    bool IsTransparent = false;
    uint8_t TransparentIndex = 0;
    int Delay = 0;
    TPXGIFAction Action = ioGIF_None;
};

struct TFrame {
    int Left, Top, Width, Height;
    bool IsInterlaced;
};

class TGifReader {
public:
    TGifReader(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
               std::unique_ptr<TPXMask>* alphaMask, TGifBookmark& bookmark)
        : fStream(stream), fBitmap(bitmap), fParams(params), fProgress(progress), fAlphaMask(alphaMask),
          fBookmark(bookmark) {}

    void Read();
    int FrameCount() const { return fFrameCount; }

private:
    void ReadScreen();
    TColorTable ReadColorTable(uint8_t flags);
    QByteArray ReadDataBlock();
    void SkipDataBlocks();
    void ReadExtension();
    void ReadXmp();
    void ReadFrame();
    void DescribeFrame(const TFrame& frame, const TColorTable& table);
    void ReadPixels(const TFrame& frame, const TColorTable& table);
    void StoreRow(int y, const uint8_t* pixels, const TColorTable& table);
    void ReadBlocks(bool toTheEnd);

    TStream& fStream;
    TPXBitmap* fBitmap;
    TIOParams& fParams;
    TProgressRec& fProgress;
    std::unique_ptr<TPXMask>* fAlphaMask;
    TGifBookmark& fBookmark;
    TColorTable fGlobalTable;
    TGraphicControl fControl;
    int fFrameCount = 0;
    bool fIsDone = false;
    // Kept until the end of Read, so that fParams and the bookmark are filled in before the
    // exception.
    bool fIsDamaged = false;
};

}

// Whether the table has just the two colours of a px1g bitmap, in their order.
static bool IsBilevel(const TColorTable& table) {
    // The order matters because StoreRow writes a px1g pixel as index != 0; a table with white
    // first is stored as px8p or px24RGB.
    return table.Bits == 1 && table.Colors[0] == TRGB{0, 0, 0} && table.Colors[1] == TRGB{255, 255, 255};
}

// For files without a colour table, which leave the colours to the reader.
static TColorTable GrayTable(int bits) {
    TColorTable table;
    table.Bits = bits;
    const int last = (1 << bits) - 1;
    // Two bits give 0, 85, 170 and 255. A table here has at least one bit, so `last` is not zero.
    for (int i = 0; i <= last; ++i)
        table.Colors[size_t(i)] = {uint8_t(i * 255 / last), uint8_t(i * 255 / last), uint8_t(i * 255 / last)};
    return table;
}

TColorTable TGifReader::ReadColorTable(uint8_t flags) {
    TColorTable table;
    if (!(flags & 0x80))
        return table;
    // Flags of 0x91 give 2 bits, hence 4 colours in 12 bytes.
    table.Bits = (flags & 7) + 1;
    const QByteArray bytes = ReadExactly(fStream, int64_t(3) << table.Bits, "GIF");
    // The file stores red first, and TRGB takes blue first.
    for (qsizetype i = 0; i < bytes.size() / 3; ++i)
        table.Colors[size_t(i)] = {uint8_t(bytes[3 * i + 2]), uint8_t(bytes[3 * i + 1]),
                                   uint8_t(bytes[3 * i])};
    return table;
}

void TGifReader::ReadScreen() {
    const QByteArray header = ReadExactly(fStream, 13, "GIF");
    if (!header.startsWith("GIF"))
        throw EImageDataError("GIF", "the file doesn't begin with its signature");
    const auto flags = uint8_t(header[10]);
    fParams.GIF_Version = header.left(6);
    fParams.GIF_WinWidth = qFromLittleEndian<uint16_t>(header.constData() + 6);
    fParams.GIF_WinHeight = qFromLittleEndian<uint16_t>(header.constData() + 8);
    fParams.GIF_Ratio = uint8_t(header[12]);
    // ReadExtension appends to the comments, so those of an earlier read must go.
    fParams.GIF_Comments.clear();
    fParams.UpdateDpi(dpiResetToDefault);
    fParams.SamplesPerPixel = 1;
    fGlobalTable = ReadColorTable(flags);
    // In both branches fGlobalTable ends up with at least one bit, so a frame without its own
    // table can rely on it.
    if (fGlobalTable.Bits > 0)
        fParams.GIF_Background = fGlobalTable.Colors[uint8_t(header[11])];
    else
        fGlobalTable = GrayTable((flags & 7) + 1);
}

// Returns an empty array after the last block.
QByteArray TGifReader::ReadDataBlock() {
    uint8_t size = 0;
    return fStream.TryReadValue(size) ? fStream.ReadBytes(size) : QByteArray();
}

void TGifReader::SkipDataBlocks() {
    uint8_t size = 0;
    // Must begin at a size byte. After an end block has been read, another call would take the
    // file's next block for data, hence the early returns in ReadExtension.
    while (fStream.TryReadValue(size) && size > 0)
        fStream.Seek(size, soCurrent);
}

void TGifReader::ReadXmp() {
    QByteArray packet;
    uint8_t length = 0;
    // The packet is not cut into blocks: the bytes taken as sizes are characters of the text, so
    // they are put back. What follows from the last GifXmpEnd on is dropped; without that mark the
    // parameters stay as they are.
    while (fStream.TryReadValue(length) && length > 0)
        packet += char(length) + fStream.ReadBytes(length);
    if (const qsizetype end = packet.lastIndexOf(GifXmpEnd); end > 0)
        fParams.SetXMP_Info(packet.left(end));
}

void TGifReader::ReadExtension() {
    const auto type = fStream.ReadValue<uint8_t>();
    if (type == etGraphicControl) {
        const QByteArray control = ReadDataBlock();
        if (control.size() >= 4) {
            // A first byte of 9 gives action 2 and sets the transparency. Values beyond
            // ioGIF_RestorePrev count as no action.
            const int action = uint8_t(control[0]) >> 2 & 7;
            fControl.IsTransparent = control[0] & 1;
            fControl.TransparentIndex = uint8_t(control[3]);
            fControl.Delay = qFromLittleEndian<uint16_t>(control.constData() + 1);
            fControl.Action = action <= ioGIF_RestorePrev ? TPXGIFAction(action) : ioGIF_None;
        }
        if (control.isEmpty())
            return;
    } else if (type == etComment) {
        for (QByteArray text = ReadDataBlock(); !text.isEmpty(); text = ReadDataBlock())
            fParams.GIF_Comments += AnsiToText(text);
        return;
    } else if (type == etApplication) {
        // For other applications `data` is the name itself, so that the test for an empty block
        // below covers both cases.
        const QByteArray name = ReadDataBlock(), data = name == "NETSCAPE2.0" ? ReadDataBlock() : name;
        if (name == GifXmpName && fParams.GetMetaData)
            return ReadXmp();
        if (data.size() == 3 && data[0] == 1)
            fBookmark.LoopCount = qFromLittleEndian<uint16_t>(data.constData() + 1);
        if (data.isEmpty())
            return;
    }
    SkipDataBlocks();
}

void TGifReader::ReadFrame() {
    const QByteArray fields = ReadExactly(fStream, 9, "GIF");
    auto number = [&](int offset) { return int(qFromLittleEndian<uint16_t>(fields.constData() + offset)); };
    const auto flags = uint8_t(fields[8]);
    const TFrame frame = {number(0), number(2), number(4), number(6), bool(flags & 0x40)};
    const TColorTable localTable = ReadColorTable(flags);
    const bool isWanted = fFrameCount++ == fParams.GIF_ImageIndex();
    const TColorTable& table = localTable.Bits > 0 ? localTable : fGlobalTable;
    if (isWanted)
        DescribeFrame(frame, table);
    if (isWanted && fBitmap && NotifyProgress(fProgress, 30)) {
        ReadPixels(frame, table);
    } else {
        fStream.ReadValue<uint8_t>(); // size of the first codes
        SkipDataBlocks();
    }
    if (isWanted) {
        fIsDone = true;
        // Both point behind this frame: after the frame with index 2, NextFrame is 3 and a later
        // call can begin there.
        fBookmark.NextFrame = fFrameCount;
        fBookmark.Position = fStream.Position();
    }
    // The control holds for one frame, so the next must not inherit it.
    fControl = {};
}

void TGifReader::DescribeFrame(const TFrame& frame, const TColorTable& table) {
    fParams.GIF_TranspColor = table.Colors[fControl.TransparentIndex];
    fParams.GIF_FlagTranspColor = fControl.IsTransparent;
    fParams.GIF_DelayTime = fControl.Delay;
    fParams.GIF_Action = fControl.Action;
    fParams.GIF_XPos = frame.Left;
    fParams.GIF_YPos = frame.Top;
    fParams.GIF_Interlaced = frame.IsInterlaced;
    fParams.Width = fParams.OriginalWidth = frame.Width;
    fParams.Height = fParams.OriginalHeight = frame.Height;
    fParams.BitsPerSample = table.Bits;
    fParams.InitColorMap(1 << table.Bits, table.Colors.data());
}

static TPXPixelFormat BitmapFormat(const TColorTable& table, bool isNative) {
    return IsBilevel(table) ? px1g : isNative ? px8p : px24RGB;
}

void TGifReader::ReadPixels(const TFrame& frame, const TColorTable& table) {
    // The transparency takes a byte per pixel, whatever the bitmap's format.
    const TImageData data(BytesLeft(fStream), 8, ExpansionLZW);
    CheckImageSize("GIF", frame.Width, frame.Height, px8g, data);
    AllocateImage(*fBitmap, "GIF", frame.Width, frame.Height, BitmapFormat(table, fParams.NativePixelFormat),
                  data);
    if (fBitmap->PixelFormat() == px8p) {
        fBitmap->SetPaletteEntries(table.Colors);
        fBitmap->SetPaletteUsed(1 << table.Bits);
    }
    std::unique_ptr<TPXMask> alpha;
    if (fAlphaMask && fControl.IsTransparent) {
        alpha = std::make_unique<TPXMask>();
        alpha->AllocateBits(frame.Width, frame.Height, 8, 255);
    }
    int done = 0, percent = 30;
    bool goesOn = true;
    const auto store = [&](int y, const uint8_t* pixels) {
        StoreRow(y, pixels, table);
        if (alpha)
            std::transform(pixels, pixels + frame.Width, alpha->GetScanline(y),
                           [this](uint8_t index) { return index == fControl.TransparentIndex ? 0 : 255; });
        // The pixels take the last 70 percent: with 200 rows, 100 of them give 65.
        const int now = 30 + int(int64_t(++done) * 70 / frame.Height);
        // DecodeGIFLZW returns false both when stopped and for bad data; goesOn keeps the two
        // apart, so that a cancelled read isn't taken for a damaged picture.
        return goesOn = NotifyProgressIfChanged(fProgress, now, percent);
    };
    // Pixels that the data leaves out are transparent, if that is possible.
    const uint8_t missing = fControl.IsTransparent ? fControl.TransparentIndex : 0;
    const bool isWhole =
        DecodeGIFLZW(fStream, {frame.Width, frame.Height, frame.IsInterlaced}, missing, store);
    fIsDamaged = goesOn && !isWhole;
    // A mask for which SyncFull returns true is dropped, as is that of a stopped read; *fAlphaMask
    // is then left alone.
    if (goesOn && alpha && !alpha->SyncFull())
        *fAlphaMask = std::move(alpha);
}

void TGifReader::StoreRow(int y, const uint8_t* pixels, const TColorTable& table) {
    // In a px1g bitmap all indices but 0 set the pixel, also those above 1, which the codes can
    // yield although the table has just two colours.
    const int width = fBitmap->Width();
    if (fBitmap->PixelFormat() == px8p)
        std::copy_n(pixels, width, fBitmap->Scanline(y));
    else if (fBitmap->PixelFormat() == px24RGB)
        std::transform(pixels, pixels + width, fBitmap->Row<TRGB>(y),
                       [&](uint8_t index) { return table.Colors[index]; });
    else
        for (int x = 0; x < width; ++x)
            fBitmap->SetPixels_px1g(x, y, pixels[x] != 0);
}

void TGifReader::ReadBlocks(bool toTheEnd) {
    uint8_t type = 0;
    // Bytes of other types are skipped one at a time, and the end of a file without a trailer ends
    // the loop as well.
    while ((toTheEnd || !fIsDone) && fStream.TryReadValue(type) && type != btTrailer) {
        if (type == btExtension)
            ReadExtension();
        else if (type == btImage)
            ReadFrame();
        if (fProgress.Aborting && *fProgress.Aborting)
            return;
    }
}

void TGifReader::Read() {
    if (!NotifyProgress(fProgress, 0))
        return;
    ReadScreen();
    // With NextFrame 3, frame 3 or a later one can be reached from the bookmark, but frame 2 needs
    // a start from the beginning. ReadScreen runs in both cases, as the frame may need the global
    // table.
    const bool goesOn = fBookmark.NextFrame > 0 && fBookmark.NextFrame <= fParams.GIF_ImageIndex();
    if (goesOn) {
        fStream.SetPosition(fBookmark.Position);
        fFrameCount = fBookmark.NextFrame;
    }
    try {
        // A read from the beginning goes on to the trailer to count the frames and collect the
        // comments; a resumed one stops behind the wanted frame and takes those facts from the
        // bookmark.
        ReadBlocks(!goesOn);
    } catch (const EFileError&) {
        throw;
    } catch (const EPlatformError&) {
        // Frames after the wanted one may be damaged.
        if (!fIsDone)
            throw;
    }
    if (goesOn) {
        fFrameCount = fBookmark.FrameCount;
        fParams.GIF_Comments = fBookmark.Comments;
        fParams.SetXMP_Info(fBookmark.Xmp);
    } else {
        fBookmark.FrameCount = fFrameCount;
        fBookmark.Comments = fParams.GIF_Comments;
        fBookmark.Xmp = fParams.XMP_Info();
    }
    fParams.SetImageCount(fFrameCount);
    fParams.GIF_LoopCount = fFrameCount > 1 ? fBookmark.LoopCount : 0;
    if (!fIsDone)
        throw EImageDataError("GIF", FormatTextDot("there is no frame %d, the file has %d",
                                                   fParams.GIF_ImageIndex() + 1, fFrameCount));
    if (fIsDamaged)
        throw EImageDataError("GIF", "the picture's data is damaged or missing");
    NotifyProgress(fProgress, 100);
}

void GifReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   int& imageCount, std::unique_ptr<TPXMask>* alphaMask, TGifBookmark* bookmark) {
    // Used when the caller passes no bookmark. The reader keeps a reference to it, so it must be
    // declared first.
    TGifBookmark unused;
    TGifReader reader(stream, bitmap, params, progress, alphaMask, bookmark ? *bookmark : unused);
    RunCodec(progress, [&] { reader.Read(); });
    imageCount = reader.FrameCount();
}

}
