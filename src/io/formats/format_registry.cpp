// The list of formats and its lookups.
#include <mutex>

#include <QStringTokenizer>

#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "io/formats/file_formats.h"
#include "io/formats/video_masks.h"
#include "params/format_table.h"

namespace pixolan {

// When the settings have no list, `none` stands in for it, so callers can go through the rows
// without checking for null.
static TPXFileFormatList& Formats() {
    static TPXFileFormatList none;
    TPXFileFormatList* formats = PXGlobalSettings().FileFormats();
    return formats ? *formats : none;
}

// The extensions of the system's decoders are a setting, which may change at any time. As many threads look
// them up at once, they are only written when they have changed.
static TPXFileFormatInfo* WithCurrentExtensions(TPXFileFormatInfo* info) {
    static std::mutex mutex;
    if (info->FileType != ioOtherWIC)
        return info;
    // Brings the setting into the form of the registry: "*.abc;*.def" becomes "ABC;DEF".
    const QString extensions = PXGlobalSettings().WICFileTypes().toUpper().remove('*').remove('.');
    const std::lock_guard lock(mutex);
    if (info->Extensions != extensions)
        info->Extensions = extensions;
    return info;
}

QString TPXFileFormatInfo::SuitableExtension() const {
    return Extensions.section(';', 0, 0).toLower();
}

void RegisterFileFormat(std::unique_ptr<TPXFileFormatInfo> info) {
    TPXFileFormatList& formats = Formats();
    // Looks for a row of the same type that is served by another type. The new row goes in front
    // of it and is then the one that lookups find. Without such a row `place` is the end, and the
    // new row is appended.
    const auto place = std::ranges::find_if(formats, [&](const auto& other) {
        return other->ServedAs != 0 && other->FileType == info->FileType;
    });
    formats.insert(place, std::move(info));
}

// A second row of the type, such as a served one that was hidden behind the first, takes effect
// again. Pointers to the removed row that lookups returned earlier must not be used any more.
void UnregisterFileFormat(TIOFileType fileType) {
    auto& formats = Formats();
    auto found = std::find_if(formats.begin(), formats.end(),
                              [=](const auto& info) { return info->FileType == fileType; });
    if (found != formats.end())
        formats.erase(found);
}

TPXFileFormatInfo* GetFileFormatInfoByType(TIOFileType fileType) {
    for (const auto& info : Formats())
        if (info->FileType == fileType)
            return WithCurrentExtensions(info.get());
    return nullptr;
}

TIOFileType ServingType(TIOFileType fileType) {
    // A type that isn't registered, or is served by none, is returned unchanged.
    const TPXFileFormatInfo* info = GetFileFormatInfoByType(fileType);
    return info && info->ServedAs != 0 ? info->ServedAs : fileType;
}

bool IsServedInAnotherRow(TIOFileType fileType) {
    return std::ranges::any_of(Formats(), [=](const auto& info) { return info->ServedAs == fileType; });
}

TPXFileFormatInfo* GetFileFormatInfoByExtension(const QString& extension) {
    const QString name = extension.startsWith('.') ? extension.mid(1) : extension;
    if (name.isEmpty())
        return nullptr;
    // The setting goes before the registry: an extension listed there belongs to the system's
    // decoders even when another format has it too.
    if (ExtMatchesMask(name, PXGlobalSettings().WICFileTypes()))
        return GetFileFormatInfoByType(ioOtherWIC);
    for (const auto& info : Formats()) {
        // The setting has already been checked above, and this row's text is only a copy of it
        // that may be out of date.
        if (info->FileType == ioOtherWIC)
            continue;
        // Compares whole extensions, so "TIF" doesn't match "TIFF". When several rows have the
        // same one, the first row wins.
        for (const QStringView listed : qTokenize(info->Extensions, u';'))
            if (listed.compare(name, Qt::CaseInsensitive) == 0)
                return info.get();
    }
    return nullptr;
}

int GetFileFormatExtensionCount(TIOFileType fileType) {
    const TPXFileFormatInfo* info = GetFileFormatInfoByType(fileType);
    // Empty parts are skipped because splitting an empty text would otherwise count as one
    // extension.
    return info ? int(info->Extensions.split(';', Qt::SkipEmptyParts).size()) : 0;
}

QString GetFileFormatExtension(TIOFileType fileType, int index) {
    const TPXFileFormatInfo* info = GetFileFormatInfoByType(fileType);
    // `section` counts negative indexes from the end, so -1 would give the last extension if it
    // weren't excluded. An index past the end gives an empty text.
    return info && index >= 0 ? info->Extensions.section(';', index, index) : QString();
}

TIOFileType GetFileTypeByExtension(const QString& extension) {
    if (const TPXFileFormatInfo* info = GetFileFormatInfoByExtension(extension))
        return info->FileType;
    // Reached for videos, which have no row, and for unknown extensions.
    return MediaTypeOfExtension(extension);
}

TIOFileType GetFileTypeByFileName(const QString& fileName) {
    return GetFileTypeByExtension(GetFileExtLower(fileName, true));
}

bool CanReadFileExtension(const QString& fileName, bool videoResult) {
    QString extension = GetFileExtLower(fileName, true);
    // Videos are handled before the registry is asked, so the caller's `videoResult` decides for
    // them.
    if (ExtMatchesMask(extension, VideoMasks()))
        return videoResult;
    const TPXFileFormatInfo* info = GetFileFormatInfoByExtension(extension);
    // PDF can be read only while an engine is active, whatever functions its row has.
    if (info && info->FileType == ioPDF)
        return PXGlobalSettings().ActivePDFEngine(true) != pxenNone;
    return info && info->ReadFunction;
}

TPXMetaInfoItems GetFileMetaInfoSupport(TIOFileType fileType) {
    // The answer comes from the fixed table of formats and doesn't depend on whether the type is
    // registered.
    return FormatRow(fileType).Metadata;
}

}
