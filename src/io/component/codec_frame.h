// What all formats with a codec of their own have in common when they are loaded and saved, and a record of
// where each differs.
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
    bool HasHeader; // the picture's length is known, and others may follow it
    int64_t Length; // bytes from the stream's position on that belong to the picture
    int PageCount = 1;
    std::unique_ptr<TPXMask> AlphaMask = {}; // becomes the bitmap's alpha channel
};

struct TCodecSave {
    TPixolanIO& IO;
    TStream& Stream;
    TPXBitmap& Bitmap; // in the form that the file gets (io/picture/written_picture.h)
    TIOParams& Params;
    TProgressRec& Progress;
    bool HasHeader = false; // a stream header stands before the picture
};

enum TStreamHeaderUse : uint8_t {
    shNone,
    shWhenAsked,  // written and expected with `StreamHeaders`
    shReadAlways, // written with `StreamHeaders`, and expected never: a picture without one is read as well
};

struct TCodecFormat {
    TIOFileType FileType;
    std::function<void(TCodecLoad&)> Read = {};
    std::function<void(TCodecSave&)> Write = {};
    TStreamHeaderUse HeaderUse = shNone;
    const char* HeaderTag = "";
    bool HasResolution = true; // the pixels may be made square after a load
};

// Loading, saving and reading parameters by type find the format from now on. The record must stay.
void RegisterCodecFormat(const TCodecFormat& format);
// Of a registered codec or of a plug-in; nothing for other types.
std::optional<TCodecFormat> FindCodecFormat(TIOFileType fileType);

// The number of pages, -1 when it failed; nothing when it was put in line, with a copy of the record.
std::optional<int> LoadCodecFile(TPixolanIO& io, const TCodecFormat& format, const QString& fileName);
std::optional<int> LoadCodecStream(TPixolanIO& io, const TCodecFormat& format, TStream& stream);
void SaveCodecFile(TPixolanIO& io, const TCodecFormat& format, const QString& fileName);
void SaveCodecStream(TPixolanIO& io, const TCodecFormat& format, TStream& stream);

}
