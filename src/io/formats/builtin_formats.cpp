// Registers the formats of the library itself and their methods.
#include <map>

#include "foundation/pxsettings.h"
#include "io/archives/archive_pictures.h"
#include "io/formats/file_formats.h"
#include "io/formats/format_methods.h"
#include "io/multi/multi_formats.h"
#include "params/format_table.h"

namespace pixolan {

// Keeps two registries in step: a map from file types to their methods, and the global list of
// formats, which is sorted like the table of formats. A registration fills both, so the global
// list must exist before the first one. Freeing empties both.
static std::map<TIOFileType, TPXFormatMethods>& Registered() {
    static std::map<TIOFileType, TPXFormatMethods> methods;
    return methods;
}

// Formats of plug-ins come after the whole table.
static ptrdiff_t PlaceInTable(TIOFileType fileType) {
    // A type without a row gives the size of the table, which is larger than the place of any row.
    return std::ranges::find(FormatTable(), fileType, &TFormatRow::FileType) - FormatTable().begin();
}

void RegisterFormatMethods(TIOFileType fileType, const TPXFormatMethods& methods) {
    const ptrdiff_t place = PlaceInTable(fileType);
    if (place == std::ssize(FormatTable()))
        throw EPXException(
            QStringLiteral("The file type %1 has no row in the table of formats").arg(fileType));
    const TFormatRow& format = FormatRow(fileType);
    Registered()[fileType] = methods;

    auto info = std::make_unique<TPXFileFormatInfo>();
    info->FileType = fileType;
    info->FullName = format.FullName;
    info->Extensions = format.Extensions;
    info->InternalFormat = true;
    // These functions do nothing. Being set, they show that the format can be read or written,
    // while the work is done by the registered methods.
    if (methods.LoadFromFile)
        info->ReadFunction = [](TStream&, TPXBitmap*, TIOParams&, TProgressRec&) {};
    if (methods.SaveToFile)
        info->WriteFunction = [](TStream&, TPXBitmap&, TIOParams&, TProgressRec&) {};

    // Comes before the search, since a removal could invalidate the iterator found there.
    UnregisterFileFormat(fileType);
    TPXFileFormatList& formats = *PXGlobalSettings().FileFormats();
    // With places 0, 2 and 5 in the list, a format with place 3 goes before 5. Plug-ins stay
    // behind.
    auto next = std::find_if(formats.begin(), formats.end(),
                             [=](const auto& other) { return PlaceInTable(other->FileType) > place; });
    formats.insert(next, std::move(info));
}

// The pointer stays valid until FreeFileFormats clears the map. Registering the type again changes
// what it points to.
const TPXFormatMethods* FindFormatMethods(TIOFileType fileType) {
    const auto found = Registered().find(fileType);
    return found != Registered().end() ? &found->second : nullptr;
}

void RegisterBuiltinFileFormats() {
    PXGlobalSettings().SetFileFormats(new TPXFileFormatList);
    RegisterCodecFormats();
    RegisterMultiFormats();
    RegisterArchiveFormat();
}

void FreeFileFormats() {
    delete PXGlobalSettings().FileFormats();
    PXGlobalSettings().SetFileFormats(nullptr);
    Registered().clear();
}

}
