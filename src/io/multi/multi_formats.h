// The methods with which the multi-image IO component loads and saves each type. Some of them belong to
// higher folders.
#pragma once

#include <functional>

#include <QString>

#include "bitmap/lists/image_info.h"
#include "foundation/definitions/file_types.h"

namespace pixolan {

class TIOParams;
class TPixolanMIO;
class TStream;

// Reads the parameters of the page that `page` names, and returns a function that makes its picture, whatever
// happens to the file. The function is empty for a page that can only be read at once.
using TPXPagesOfFile = std::function<TPXPictureMaker(TIOParams& page)>;

// A missing method means that the type doesn't support it. Failures are reported through the component's
// `Aborting`.
struct TPXMultiFormatMethods {
    std::function<void(TPixolanMIO&, const QString& fileName)> LoadFromFile = {};
    std::function<void(TPixolanMIO&, TStream&)> LoadFromStream = {};
    std::function<void(TPixolanMIO&, const QString& fileName, bool selectedOnly)> SaveToFile = {};
    std::function<void(TPixolanMIO&, TStream&, bool selectedOnly)> SaveToStream = {};
    // For types whose pages can be copied as they are, or are found sooner together than one by one
    std::function<TPXPagesOfFile(TPixolanMIO&, const QString& fileName)> PagesOf = {};
};

// Called when the folder that has the methods is started.
void RegisterMultiFormatMethods(TIOFileType fileType, const TPXMultiFormatMethods& methods);
// Registers the methods of this folder.
void RegisterMultiFormats();
// Returns the methods for a type. All are missing when the component has no methods of its own for it.
TPXMultiFormatMethods MultiMethodsOf(TIOFileType fileType);

}
