// How the multi-image IO component loads and saves each type. Some of the methods stand in higher folders.
#pragma once

#include <functional>

#include <QString>

#include "bitmap/lists/image_info.h"
#include "foundation/definitions/file_types.h"

namespace pixolan {

class TIOParams;
class TPixolanMIO;
class TStream;

// Reads what the file says of the page that the parameters name, and answers with how its picture is made,
// whatever becomes of the file. Empty for one that can only be read at once.
using TPXPagesOfFile = std::function<TPXPictureMaker(TIOParams& page)>;

// What is missing can't be done with the type. Failures are told through the component's `Aborting`.
struct TPXMultiFormatMethods {
    std::function<void(TPixolanMIO&, const QString& fileName)> LoadFromFile = {};
    std::function<void(TPixolanMIO&, TStream&)> LoadFromStream = {};
    std::function<void(TPixolanMIO&, const QString& fileName, bool selectedOnly)> SaveToFile = {};
    std::function<void(TPixolanMIO&, TStream&, bool selectedOnly)> SaveToStream = {};
    // For types whose pages can go from one file into another as they are.
    std::function<TPXPagesOfFile(TPixolanMIO&, const QString& fileName)> PagesOf = {};
};

// Called by the start of the folder that has the methods.
void RegisterMultiFormatMethods(TIOFileType fileType, const TPXMultiFormatMethods& methods);
// Registers those of this folder.
void RegisterMultiFormats();
// All are missing for a type that the component has no methods of its own for.
TPXMultiFormatMethods MultiMethodsOf(TIOFileType fileType);

}
