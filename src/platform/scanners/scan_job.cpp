/*
 * Drives a scanner through a page and turns the rows it sends into the layout of TScanPage, or
 * into a complete DIB. StartPage checks the frame and opens the page; ReadRows then delivers rows
 * until the page has ended, either straight from the scanner or from memory. Pages whose colours
 * arrive in separate frames or as single bits are first collected there in full. ReadDIB is built
 * on ReadRows and continues from the rows already read, so it belongs directly after the start of
 * a page.
 */
#include "platform/scanners/scan_job.h"

#include <QtEndian>

#include "platform/scanners/scan_settings.h"

namespace pixolan {

// Seven metres at 1200 dpi: a driver that sends more will never end.
static constexpr int LongestSide = 330'000;
static constexpr int64_t BlockSize = 1 << 20;
static constexpr int InfoHeaderSize = 40;

[[noreturn]] static void Fail(const char* text) {
    throw EScanError(TScanFault::DeviceError, text);
}

static EScanError TooLarge() {
    return {TScanFault::NoMemory, "The page is too large for the memory"};
}

// Holds as many whole rows as fit into BlockSize, but at least one: rows of 3000 bytes give 349
// rows or 1,047,000 bytes. The row length must not be 0.
static std::vector<uint8_t> BlockFor(int64_t bytesPerRow) {
    return std::vector<uint8_t>(size_t(std::max<int64_t>(BlockSize / bytesPerRow, 1) * bytesPerRow));
}

TScanJob::TScanJob(TScanner& scanner, TShouldStop shouldStop)
    : fScanner(scanner), fShouldStop(std::move(shouldStop)) {}

// Starts a frame and rejects sizes on which the later arithmetic can't rely. A negative height
// passes, as it means an unknown length.
TScanFrame TScanJob::StartFrame() {
    const TScanFrame frame = fScanner.Start(fShouldStop);
    const int samples = frame.Channels == TScanChannels::Color ? 3 : 1;
    // Bits are packed for each channel separately: 10 pixels take 2 bytes, or 6 in colour.
    // Requiring at least this many bytes in a row keeps the conversions from reading past its end.
    const int64_t needed = frame.Depth == 1 ? (int64_t(frame.Width) + 7) / 8 * samples
                                            : int64_t(frame.Width) * samples * (frame.Depth / 8);
    if ((frame.Depth != 1 && frame.Depth != 8 && frame.Depth != 16) || frame.Width < 1 ||
        frame.Width > LongestSide || frame.Height == 0 || frame.Height > LongestSide ||
        frame.BytesPerRow < needed || frame.BytesPerRow > LongestSide * 8)
        Fail("The scanner describes an impossible page");
    return frame;
}

void TScanJob::StartPage() {
    // Resets the page before the scanner starts, as `fShouldStop` may ask for Percent meanwhile
    // and must not get that of the last page.
    fPage = {.Height = -1};
    fRowsRead = 0;
    fCollected.reset();
    const TScanFrame frame = StartFrame();
    fPage = {.Width = frame.Width,
             .Height = std::max(frame.Height, -1),
             .Samples = frame.Channels == TScanChannels::Gray ? 1 : 3,
             .Depth = frame.Depth,
             .DpiX = CurrentResolution(fScanner.Options(), Qt::Horizontal),
             .DpiY = CurrentResolution(fScanner.Options(), Qt::Vertical)};
    fRowStep = frame.BytesPerRow;
    // Only rows that already hold red, green and blue side by side in whole samples can be passed
    // on as they arrive.
    if (fPage.Samples == 3 && (frame.Channels != TScanChannels::Color || frame.Depth == 1))
        CollectColors(frame);
    // Comes last, so that a first page that fails to start still counts as ended and ReadRows
    // returns 0.
    fHasEnded = false;
}

bool TScanJob::StartNextPage() {
    if (!PaperHandling(fScanner.Options()).UsesFeeder)
        return false;
    // Asks before the sheet is drawn in, as a cancel between two pages would waste it.
    if (fShouldStop && fShouldStop())
        throw EScanError(TScanFault::Cancelled, "The scan was cancelled");
    try {
        StartPage();
    } catch (const EScanError& error) {
        // No paper is the normal end of a stack of sheets; other faults go on to the caller.
        if (error.Fault != TScanFault::NoPaper)
            throw;
        return false;
    }
    return true;
}

// Writes the channels of a frame into a row of colours. Samples of one bit become bytes: they come as eight
// pixels of red, then of green, then of blue.
static void SpreadRow(const uint8_t* source, const TScanFrame& frame, uint8_t* target) {
    const bool hasAll = frame.Channels == TScanChannels::Color;
    // The place of a single channel within the pixel, counted from red.
    const int first = hasAll ? 0 : int(frame.Channels) - int(TScanChannels::Red);
    const int count = hasAll ? 3 : 1;
    const int size = frame.Depth / 8;
    // For one-bit colour, green of pixel 10 is in byte 10 / 8 * 3 + 1 = 4 under the mask 0x80 >> 2
    // = 0x20, and goes to byte 31 of the target. Deeper samples come from frames of a single
    // channel, so each pixel copies one sample and leaves the other two places to the other
    // frames.
    for (int x = 0; x < frame.Width; ++x)
        for (int channel = 0; channel < count; ++channel)
            if (frame.Depth == 1)
                target[x * 3 + first + channel] = source[x / 8 * count + channel] & 0x80 >> x % 8 ? 255 : 0;
            else
                std::memcpy(target + (x * 3 + first) * size, source + x * size, size_t(size));
}

void TScanJob::CollectColors(TScanFrame frame) try {
    const int depth = frame.Depth;
    // One-bit samples grow to bytes. From here on `fRowStep` describes the collected rows, not the
    // arriving ones: 10 pixels of one-bit colour arrive in 6 bytes and are stored in 30.
    fPage.Depth = std::max(depth, 8);
    fRowStep = fPage.BytesPerRow();
    TMemoryStream& page = fCollected.emplace();
    for (int frames = 1;; ++frames) {
        std::vector<uint8_t> block = BlockFor(frame.BytesPerRow);
        int64_t row = 0;
        for (TScanner::TRead read; !read.HasEnded;) {
            read = fScanner.Read(block, frame.BytesPerRow, fShouldStop);
            const int64_t end = row + read.Count / frame.BytesPerRow;
            if (end > LongestSide)
                Fail("The page is too long");
            // Grows but never shrinks the page: a later frame fills its channel into rows that
            // exist already, and a longer one adds rows.
            page.SetSize(std::max(page.Size(), end * fRowStep));
            for (const uint8_t* source = block.data(); row < end; ++row, source += frame.BytesPerRow)
                SpreadRow(source, frame, page.Memory() + row * fRowStep);
        }
        if (frame.IsLast)
            break;
        frame = StartFrame();
        // Later frames must be single channels of the same width and depth, or they would not fit
        // the rows laid out for the first. A fourth frame is refused too.
        if (frames == 3 || frame.Channels < TScanChannels::Red || frame.Width != fPage.Width ||
            frame.Depth != depth)
            Fail("The colours of the page don't match");
    }
    if (page.Size() == 0)
        Fail("The scanner sent nothing");
    // Replaces the announced height, which may have been -1, by the number of rows collected.
    fPage.Height = int(page.Size() / fRowStep);
} catch (const std::bad_alloc&) {
    throw TooLarge();
}

int TScanJob::Percent() const {
    // The announced height can be too small: 3300 rows read of 3000 give 100, not 110.
    return fPage.Height > 0 ? int(std::min<int64_t>(int64_t(fRowsRead) * 100 / fPage.Height, 100)) : -1;
}

int TScanJob::ReadRows(std::span<uint8_t> buffer) {
    if (fHasEnded)
        return 0;
    // Cuts the buffer to whole arriving rows: 10,000 bytes at 3000 a row become 9000. A buffer
    // shorter than one row would end up empty, hence SmallestBuffer.
    buffer = buffer.first(buffer.size() - buffer.size() % size_t(fRowStep));
    TScanner::TRead read;
    if (fCollected) {
        read.Count = fCollected->Read(buffer.data(), int64_t(buffer.size()));
        read.HasEnded = fCollected->Position() == fCollected->Size();
    } else {
        read = fScanner.Read(buffer, fRowStep, fShouldStop);
    }
    const int rows = int(read.Count / fRowStep);
    if (fRowsRead + rows > LongestSide)
        Fail("The page is too long");

    // Closes the gaps between padded rows in place. With 2998 of 3000 bytes in use, row 1 moves
    // from 3000 to 2998. Going upwards is essential, as each row may overwrite only what has been
    // moved already; the overlap calls for `memmove`.
    const int64_t length = fPage.BytesPerRow();
    if (length != fRowStep)
        for (int row = 1; row < rows; ++row)
            std::memmove(buffer.data() + row * length, buffer.data() + row * fRowStep, size_t(length));
    // Bilevel rows arrive with 1 for black, while TScanPage promises 1 for white.
    if (fPage.Depth == 1)
        for (uint8_t& bits : buffer.first(size_t(rows * length)))
            bits = uint8_t(~bits);

    fRowsRead += rows;
    fHasEnded = read.HasEnded;
    if (fHasEnded && fRowsRead == 0)
        Fail("The scanner sent nothing");
    if (fHasEnded)
        fPage.Height = fRowsRead;
    return rows;
}

// Reverses the samples of each pixel, as a DIB stores blue first: pixel 0 reads the indexes 2, 1,
// 0. Of 16 bits only the high byte is kept, so 0xABCD becomes 0xAB. Grey of 16 bits takes the same
// path with one sample.
static void ToDIBRow(const uint8_t* source, const TScanPage& page, uint8_t* target) {
    if (page.Samples == 1 && page.Depth < 16)
        return void(std::memcpy(target, source, size_t(page.BytesPerRow())));
    const auto sample = [&](int index) {
        return page.Depth == 8 ? source[index] : uint8_t(qFromUnaligned<uint16_t>(source + index * 2) >> 8);
    };
    for (int x = 0; x < page.Width; ++x)
        for (int channel = 0; channel < page.Samples; ++channel)
            *target++ = sample((x + 1) * page.Samples - 1 - channel);
}

QByteArray TScanJob::ReadDIB() try {
    const int bits = fPage.Depth == 1 ? 1 : fPage.Samples * 8;
    // DIB rows are padded to multiples of 4 bytes: 10 pixels of 24 bits need 30 bytes and get 32.
    const int64_t step = (int64_t(fPage.Width) * bits + 31) / 32 * 4;
    TMemoryStream dib;
    // Holds the place for the final header. Its length depends on the bits alone, so the real one,
    // written when the number of rows is known, fits exactly.
    dib.WriteBytes(DIBHeader(0, 0, bits, 0, 0));
    const int64_t start = dib.Size();
    std::vector<uint8_t> block = BlockFor(SmallestBuffer()), line(static_cast<size_t>(step));
    while (!fHasEnded) {
        const int rows = ReadRows(block);
        for (int i = 0; i < rows; ++i) {
            ToDIBRow(block.data() + i * fPage.BytesPerRow(), fPage, line.data());
            dib.WriteBuffer(line.data(), step);
        }
    }
    // Reverses the rows, as a DIB begins with the last one, which is known only now.
    for (uint8_t *top = dib.Memory() + start, *bottom = top + (fRowsRead - 1) * step; top < bottom;
         top += step, bottom -= step) {
        std::copy_n(top, step, line.data());
        std::copy_n(bottom, step, top);
        std::copy_n(line.data(), step, bottom);
    }

    dib.SetPosition(0);
    dib.WriteBytes(DIBHeader(fPage.Width, fRowsRead, bits, fPage.DpiX, fPage.DpiY));
    return dib.Bytes();
} catch (const std::bad_alloc&) {
    throw TooLarge();
}

// Resolutions are stored per metre, so 300 dpi becomes 11811. Planes and bits are two fields of 16
// bits written as one number: 24 bits give 0x00180001.
QByteArray DIBHeader(int width, int height, int bits, double dpiX, double dpiY) {
    const auto perMetre = [](double dpi) { return int32_t(std::nearbyint(dpi / 0.0254)); };
    const int32_t planesAndBits = 1 | bits << 16;
    const int colors = bits <= 8 ? 1 << bits : 0;
    TMemoryStream header;
    for (const int32_t field :
         {InfoHeaderSize, width, height, planesAndBits, 0, 0, perMetre(dpiX), perMetre(dpiY), colors, 0})
        header.WriteValue(field);
    // Spreads the greys evenly from black to white: 0 and 0xFFFFFF for one bit, which matches 1 as
    // white, and 0x808080 for entry 128 of 256.
    for (int color = 0; color < colors; ++color)
        header.WriteValue(int32_t(color * 255 / (colors - 1) * 0x010101));
    return header.Bytes();
}

QByteArray BmpFileHeaderFor(const QByteArray& dib) {
    constexpr uint32_t HeaderSize = 14;
    // Reads the palette's size from the DIB's own header, since the pixels begin behind the
    // palette: at 14 + 40 + 256 * 4 = 1078 for 8 bits, at 54 for 24.
    const auto colors = qFromLittleEndian<uint32_t>(dib.constData() + 32);
    TMemoryStream header;
    header.WriteBytes("BM");
    for (const uint32_t field :
         {HeaderSize + uint32_t(dib.size()), 0u, HeaderSize + InfoHeaderSize + colors * 4})
        header.WriteValue(field);
    return header.Bytes();
}

}
