// How the IO component loads and saves each of the types that it has methods of its own for.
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

// What is missing can't be done with the type. `size` is the wanted size of drawings and documents, -1 for a
// side that they choose themselves.
struct TPXFormatMethods {
    std::function<bool(TPixolanIO&, const QString& fileName, TSize size)> LoadFromFile = {};
    std::function<bool(TPixolanIO&, TStream&, TSize size)> LoadFromStream = {};
    std::function<void(TPixolanIO&, const QString& fileName)> SaveToFile = {};
    std::function<void(TPixolanIO&, TStream&)> SaveToStream = {};
    // Loading and saving may run on the component's own thread.
    bool AnyThread = true;
    // Whether the next load may not, although others do.
    bool (*LoadsOnGuiThread)(TPixolanIO&) = nullptr;
    // Reads the parameters without the picture.
    const TCodecFormat* Codec = nullptr;
};

// Gives a type its methods and lists it among the formats, where it can be found by extension from then on.
// Called by the start of the folder that has the methods.
void RegisterFormatMethods(TIOFileType fileType, const TPXFormatMethods& methods);
// Those that do no more than run the frame of codec_frame.h with the record.
TPXFormatMethods MethodsThroughFrame(const TCodecFormat& format);
// Registers the formats that have a codec in the library.
void RegisterCodecFormats();
// nullptr for a type without any.
const TPXFormatMethods* FindFormatMethods(TIOFileType fileType);
// Those that loading and saving by type use: the above, or a plug-in's. All are missing for an unknown type.
TPXFormatMethods MethodsOf(TIOFileType fileType);
// Whether the component's next load of that type may run beside the GUI thread.
bool LoadsOnAnyThread(TPixolanIO& io, TIOFileType fileType);

}
