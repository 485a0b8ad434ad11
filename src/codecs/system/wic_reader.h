// Reads the frames of one file, and their tags, with a codec of the system.
#pragma once

#include <atomic>

#include <QVariant>

#include "codecs/system/wic_formats.h"

namespace pixolan {

class TPXWICReader {
public:
    TPXWICReader();

    static bool IsAvailable() { return IsWICAvailable(); }
    static std::optional<TWicCodec> DecoderInfo(TIOFileType fileFormat) { return FindWicCodec(fileFormat); }
    static std::optional<TWicCodec> DecoderInfo(TStream& stream); // doesn't change its position
    static std::optional<TWicCodec> DecoderInfo(const QString& fileName);

    // Keeps a copy of the data from the stream's position on. With type 0, the content determines the codec.
    // Returns false when no codec takes the data.
    bool Open(TStream& stream, TIOFileType fileType = 0);
    bool Open(const QString& fileName, TIOFileType fileType = 0); // raises EFileError
    void Close() { *this = {}; }
    int FrameCount() const { return fFrameCount; }

    // Without parameters, the bitmap gets the native pixel format. A failure sets `aborting`.
    bool GetFrame(int frameIndex, TPXBitmap* destBitmap, TIOParams* ioParams = nullptr,
                  std::atomic<bool>* aborting = nullptr, const TPXProgressEvent& onProgressFunc = {},
                  bool paramsOnly = false);

    // These functions describe the frame that was read last.
    int FrameWidth() const { return fFrameWidth; }
    int FrameHeight() const { return fFrameHeight; }
    double DpiX() const { return fDpiX; }
    double DpiY() const { return fDpiY; }
    // A query is like "/ifd/{ushort=271}"; "/exif", "/gps" or "/exif/interop" may follow "/ifd", and "/app1"
    // may precede it. Returns text as QString, untyped data as QByteArray, and several numbers as a list;
    // invalid when there is no such tag.
    QVariant QueryMetadata(const QString& query) const;

private:
    QByteArray fData;
    TIOFileType fFileType = 0;
    int fFrameCount = 0;
    int fFrameIndex = -1;
    int fFrameWidth = 0;
    int fFrameHeight = 0;
    double fDpiX, fDpiY;
};

}
