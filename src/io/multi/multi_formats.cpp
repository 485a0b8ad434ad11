/*
 * Keeps one table from file type to loading and saving methods, and hands out copies of its
 * entries.
 */
#include "io/multi/multi_formats.h"

#include <map>

namespace pixolan {

static std::map<TIOFileType, TPXMultiFormatMethods>& Registered() {
    static std::map<TIOFileType, TPXMultiFormatMethods> methods;
    return methods;
}

void RegisterMultiFormatMethods(TIOFileType fileType, const TPXMultiFormatMethods& methods) {
    Registered()[fileType] = methods;
}

TPXMultiFormatMethods MultiMethodsOf(TIOFileType fileType) {
    // Both plug-in types look up the entry of `ioPDF`, so methods registered under their own types
    // are never found.
    const bool isPlugInPDF = fileType == ioPlugInPDF || fileType == ioPlugInPDFReader;
    const auto found = Registered().find(isPlugInPDF ? ioPDF : fileType);
    return found != Registered().end() ? found->second : TPXMultiFormatMethods();
}

}
