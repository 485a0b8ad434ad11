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
    static std::optional<TWicCodec> DecoderInfo(TStream& stream); // its position stays
    static std::optional<TWicCodec> DecoderInfo(const QString& fileName);

    // Keeps a copy of all from the stream's position on. With type 0 the content chooses the codec. False
    // when none takes the data.
    bool Open(TStream& stream, TIOFileType fileType = 0);
    bool Open(const QString& fileName, TIOFileType fileType = 0); // raises EFileError
    void Close() { *this = {}; }
    int FrameCount() const { return fFrameCount; }

    // Without parameters the pixel format is the native one. A failure sets `aborting`.
    bool GetFrame(int frameIndex, TPXBitmap* destBitmap, TIOParams* ioParams = nullptr,
                  std::atomic<bool>* aborting = nullptr, const TPXProgressEvent& onProgressFunc = {},
                  bool paramsOnly = false);

    // Of the frame that was read last.
    int FrameWidth() const { return fFrameWidth; }
    int FrameHeight() const { return fFrameHeight; }
    double DpiX() const { return fDpiX; }
    double DpiY() const { return fDpiY; }
    // "/ifd/{ushort=271}"; "/exif", "/gps" or "/exif/interop" may follow "/ifd", and "/app1" may lead. Text
    // comes as QString, untyped data as QByteArray, several numbers as a list; invalid when there is none.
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
