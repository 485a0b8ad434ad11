// The methods with which the IO component loads and saves the types that it supports itself
#pragma once

#include <QString>

#include "foundation/definitions/file_types.h"
#include "platform/geometry.h"
#include <functional>
#include <optional>

namespace pixolan {

class TPixolanIO;
class TStream;
struct TCodecFormat;

// A missing method means that the type doesn't support it. `size` is the wanted size of drawings and
// documents; -1 leaves a side to the drawing itself.
struct TPXFormatMethods {
    std::function<bool(TPixolanIO&, const QString& fileName, TSize size)> LoadFromFile = {};
    std::function<bool(TPixolanIO&, TStream&, TSize size)> LoadFromStream = {};
    std::function<void(TPixolanIO&, const QString& fileName)> SaveToFile = {};
    std::function<void(TPixolanIO&, TStream&)> SaveToStream = {};
    // Returns whether the next load must run on the GUI thread, and not on the component's own.
    bool (*LoadsOnGuiThread)(TPixolanIO&) = nullptr;
    // Used to read the parameters without the picture
    const TCodecFormat* Codec = nullptr;
};

// Sets the methods of a type, and adds it to the formats, so that it can be found by its extension. Called
// when the folder that has the methods is started.
void RegisterFormatMethods(TIOFileType fileType, const TPXFormatMethods& methods);
// Returns methods that only run the frame of codec_frame.h with the record.
TPXFormatMethods MethodsThroughFrame(const TCodecFormat& format);
// Registers the formats that have a codec in the library.
void RegisterCodecFormats();
// Returns nullptr for a type without methods.
const TPXFormatMethods* FindFormatMethods(TIOFileType fileType);
// Returns the methods for loading and saving by type, which are the registered ones or a plug-in's. All are
// missing for an unknown type.
TPXFormatMethods MethodsOf(TIOFileType fileType);
// Whether the component's next load of that type may run on a worker thread
bool LoadsOnAnyThread(TPixolanIO& io, TIOFileType fileType);

}
