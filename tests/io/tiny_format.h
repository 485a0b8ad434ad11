// A format for the tests: "TINY", a byte each for width and height, and pixels in red, green and blue. Data
// after the pixels controls the reader.
#pragma once

#include <atomic>
#include <functional>

#include <QByteArray>
#include <QString>

#include "bitmap/pxxBitmaps.h"
#include "foundation/tasks/progress.h"
#include "io/formats/file_formats.h"
#include "platform/files/streams.h"
#include "support/read_file.h"

namespace pixolan {

constexpr TIOFileType ioTINY = 5000;

// A file is 6 + width * height * 3 bytes long, so 2 x 1 pixels take 12. Both sizes must lie
// between 0 and 255, since each has to fit into one byte.
inline QByteArray TinyFile(int width, int height, TRGB color) {
    QByteArray file = "TINY";
    file += char(width);
    file += char(height);
    for (int i = 0; i < width * height; ++i) {
        file += char(color.r);
        file += char(color.g);
        file += char(color.b);
    }
    return file;
}

// Registers the format while the object lives.
class TTinyFormat {
public:
    // The lambdas for reading and writing capture `this`, so the object must stay at its address
    // until the destructor takes the format out again. That is why it can't be copied.
    TTinyFormat() {
        auto info = std::make_unique<TPXFileFormatInfo>();
        info->FileType = ioTINY;
        info->FullName = "Tiny";
        info->Extensions = "TNY";
        info->TryFunction = [](TStream& stream, TIOFileType) { return stream.ReadBytes(4) == "TINY"; };
        info->ReadFunction = [this](TStream& stream, TPXBitmap* bitmap, TIOParams&, TProgressRec& progress) {
            Read(stream, *bitmap, progress);
        };
        info->WriteFunction = [this](TStream& stream, TPXBitmap& bitmap, TIOParams&, TProgressRec& progress) {
            Write(stream, bitmap, progress);
        };
        RegisterFileFormat(std::move(info));
    }
    ~TTinyFormat() { UnregisterFileFormat(ioTINY); }
    TTinyFormat(const TTinyFormat&) = delete;
    TTinyFormat& operator=(const TTinyFormat&) = delete;

    // Called for each row that is read or written.
    std::function<void(int row)> OnRow;

private:
    // Expects the stream at the start of the file, as it checks the signature again by itself.
    void Read(TStream& stream, TPXBitmap& bitmap, TProgressRec& progress) {
        if (stream.ReadBytes(4) != "TINY") {
            *progress.Aborting = true;
            return;
        }
        const int width = stream.ReadValue<uint8_t>();
        const int height = stream.ReadValue<uint8_t>();
        bitmap.Allocate(width, height, px24RGB);
        for (int y = 0; y < height; ++y) {
            // Runs before the row's pixels are read, so a callback can act between two rows.
            if (OnRow)
                OnRow(y);
            for (int x = 0; x < width; ++x) {
                uint8_t rgb[3];
                stream.ReadBuffer(rgb, 3);
                // TRGB is filled with blue first, while the file has red first.
                bitmap.Row<TRGB>(y)[x] = {rgb[2], rgb[1], rgb[0]};
            }
            // With three rows this reports 33, 66 and 100. A height of 0 never gets here, so
            // nothing is divided by it.
            if (!NotifyProgress(progress, (y + 1) * 100 / height))
                return;
        }
    }

    void Write(TStream& stream, TPXBitmap& bitmap, TProgressRec& progress) {
        // The whole file is built in memory first, so a write that is cancelled between rows puts
        // nothing into the stream.
        QByteArray file = TinyFile(bitmap.Width(), bitmap.Height(), {});
        for (int y = 0; y < bitmap.Height(); ++y) {
            if (OnRow)
                OnRow(y);
            for (int x = 0; x < bitmap.Width(); ++x) {
                const TRGB pixel = bitmap.Row<TRGB>(y)[x];
                // Skips the 6 bytes of the header: with a width of 4, the pixel at x = 1, y = 2
                // starts at 6 + 9 * 3 = 33.
                char* target = file.data() + 6 + (y * bitmap.Width() + x) * 3;
                target[0] = char(pixel.r);
                target[1] = char(pixel.g);
                target[2] = char(pixel.b);
            }
            if (!NotifyProgress(progress, (y + 1) * 100 / bitmap.Height()))
                return;
        }
        if (stream.Write(file.constData(), file.size()) != file.size())
            *progress.Aborting = true;
    }
};

inline void WriteFile(const QString& name, const QByteArray& bytes) {
    TFileStream(name, fmCreate).WriteBytes(bytes);
}

}
