// Loading and saving for all formats that have a codec of their own. TCodecFormat describes what differs
// between them.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include <QString>

#include "bitmap/mask/mask.h"
#include "foundation/pxxDefs.h"
#include <functional>

namespace pixolan {

class TIOParams;
class TPixolanIO;
class TPXBitmap;
class TStream;

struct TCodecLoad {
    TPixolanIO& IO;
    TStream& Stream;
    TPXBitmap* Bitmap; // a new, empty one; nullptr when only the parameters are wanted
    TIOParams& Params;
    TProgressRec& Progress;
    bool HasHeader; // a stream header gives the picture's length, and other pictures may follow
    int64_t Length; // bytes of the picture, from the stream's position on
    int PageCount = 1;
    std::unique_ptr<TPXMask> AlphaMask = {}; // becomes the bitmap's alpha channel
};

struct TCodecSave {
    TPixolanIO& IO;
    TStream& Stream;
    TPXBitmap& Bitmap; // already in the form that the file gets (io/picture/written_picture.h)
    TIOParams& Params;
    TProgressRec& Progress;
    bool HasHeader = false; // a stream header precedes the picture
};

enum TStreamHeaderUse : uint8_t {
    shNone,
    shWhenAsked,  // written and expected with `StreamHeaders`
    shReadAlways, // written with `StreamHeaders`, but always optional when reading
};

struct TCodecFormat {
    TIOFileType FileType;
    std::function<void(TCodecLoad&)> Read = {};
    std::function<void(TCodecSave&)> Write = {};
    TStreamHeaderUse HeaderUse = shNone;
    const char* HeaderTag = "";
    bool HasResolution = true; // the pixels may be made square after a load
};

// Makes loading, saving and reading parameters by type use the format. The record must stay valid.
void RegisterCodecFormat(const TCodecFormat& format);
// Returns the format of a registered codec or of a plug-in, or nothing for other types.
std::optional<TCodecFormat> FindCodecFormat(TIOFileType fileType);

// The loading functions return the number of pages, or -1 on failure. They return nothing when the work was
// queued, with a copy of the record.
std::optional<int> LoadCodecFile(TPixolanIO& io, const TCodecFormat& format, const QString& fileName);
std::optional<int> LoadCodecStream(TPixolanIO& io, const TCodecFormat& format, TStream& stream);
void SaveCodecFile(TPixolanIO& io, const TCodecFormat& format, const QString& fileName);
void SaveCodecStream(TPixolanIO& io, const TCodecFormat& format, TStream& stream);

}
