// How the IO component loads and saves each of the types that it has methods of its own for.
#pragma once

#include <QString>

#include "foundation/definitions/file_types.h"
#include "platform/geometry.h"

namespace pixolan {

class TPixolanIO;
class TStream;

// What is missing can't be done with the type. `size` is the wanted size of drawings and documents, -1 for a
// side that they choose themselves.
struct TPXFormatMethods {
    bool (*LoadFromFile)(TPixolanIO&, const QString& fileName, TSize size) = nullptr;
    bool (*LoadFromStream)(TPixolanIO&, TStream&, TSize size) = nullptr;
    void (*SaveToFile)(TPixolanIO&, const QString& fileName) = nullptr;
    void (*SaveToStream)(TPixolanIO&, TStream&) = nullptr;
    // Loading and saving may run on the component's own thread.
    bool AnyThread = true;
};

// Gives a type its methods and lists it among the formats, where it can be found by extension from then on.
// Called by the start of the folder that has the methods.
void RegisterFormatMethods(TIOFileType fileType, const TPXFormatMethods& methods);
// Does so for the formats that have a codec in the library.
void RegisterCodecFormats();
// nullptr for a type without any.
const TPXFormatMethods* FindFormatMethods(TIOFileType fileType);

}
