// The registry of file formats: their types, names and extensions, and the functions that read and write
// them. It is filled by the library and by plug-ins on the GUI thread; worker threads only read it.
#pragma once

#include <functional>
#include <memory>

#include <QString>

#include "foundation/pxxDefs.h"
#include "params/io_enums.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;

// All these functions start at the stream's position, and report a failure through the abort flag of the
// progress record. Without a bitmap, a reader only fills the parameters.
using TPXReadImageStream =
    std::function<void(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress)>;
using TPXWriteImageStream =
    std::function<void(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress)>;
// Whether the data is of the format `tryingFormat`.
using TPXTryImageStream = std::function<bool(TStream& stream, TIOFileType tryingFormat)>;
using TPXCountImageStream = std::function<int(TStream& stream)>;

// A row of the registry
struct TPXFileFormatInfo {
    TIOFileType FileType = 0;
    QString FullName;
    // Upper case, without dots, separated by semicolons, the preferred one first.
    QString Extensions;
    // The IO component reads and writes the type with methods of its own. The functions below only tell which
    // of the two is possible.
    bool InternalFormat = false;
    // The library's type whose methods are also used for this one; 0: none
    TIOFileType ServedAs = 0;
    TPXReadImageStream ReadFunction;
    TPXWriteImageStream WriteFunction;
    TPXTryImageStream TryFunction;
    TPXCountImageStream CountFunction;

    // Returns the first extension in lower case.
    QString SuitableExtension() const;
};

// Appends a row. Lookups return the first row of a type, so an existing one takes precedence, unless it is
// served by another type.
void RegisterFileFormat(std::unique_ptr<TPXFileFormatInfo> info);
// Removes the first row of the type.
void UnregisterFileFormat(TIOFileType fileType);

// Called when the library starts and stops.
void RegisterBuiltinFileFormats();
void FreeFileFormats();

// Returns the type whose methods are used for files of this type, usually the type itself.
TIOFileType ServingType(TIOFileType fileType);
// Whether the type serves the type of another row, which has replaced its own row
bool IsServedInAnotherRow(TIOFileType fileType);

// Return nullptr when there is no such format. The extension may have a dot, and any case.
TPXFileFormatInfo* GetFileFormatInfoByType(TIOFileType fileType);
TPXFileFormatInfo* GetFileFormatInfoByExtension(const QString& extension);

int GetFileFormatExtensionCount(TIOFileType fileType);
QString GetFileFormatExtension(TIOFileType fileType, int index);

// Return 0 when no format is registered for the extension. Video extensions have types although they are
// never registered.
TIOFileType GetFileTypeByExtension(const QString& extension);
TIOFileType GetFileTypeByFileName(const QString& fileName);

// Checks the extension only. Returns `videoResult` for videos.
bool CanReadFileExtension(const QString& fileName, bool videoResult);

// Returns the name that a file gets when the user types a new one. A known extension is kept, unless the
// typed one matches the file's type as well: folder views list files by their extension, and saving chooses
// the format by it.
QString NameForFile(const QString& fileName, const QString& typed);

// Returns the kinds of metadata that files of the type can have.
TPXMetaInfoItems GetFileMetaInfoSupport(TIOFileType fileType);

// Returns the filter text of a file dialog: descriptions and lists of masks, separated by vertical bars. With
// `defaultFileType` only that type is listed besides the entries for all files. `maxExtensions` limits how
// many masks a format adds to the entry for all images (0: no limit). `extendedFilters` is a filter text that
// the program adds.
QString BuildFileDialogFilter(bool forSave, TPXShowFormats showFormats, TIOFileType defaultFileType,
                              int maxExtensions, const QString& extendedFilters);

// Return lists of wildcard masks in lower case, separated by semicolons.
QString GetFileFormatMasks(bool forRead, bool forWrite, bool includeVideo);
QString GetFileFormatExtensionMasks(TIOFileType fileType);
// Returns the index of the filter's entry for a type (see platform/desktop/dialog_filter.h), or 0 when the
// type has no extension.
int FindFilterIndexOfFileType(const QString& filter, TIOFileType fileType, bool ownEntry);

// Whether the multi-image component can read or write several pictures of the type in one file
bool IsMIOReadableType(TIOFileType fileType);
bool IsMIOWritableType(TIOFileType fileType);

// Returns the number of pages, frames or members of a file of any format, or 0 when it has none.
int GetFileImageCount(const QString& fileName);
// Whether the file has the picture `index`, and others besides it
bool HasOtherPictures(const QString& fileName, int index);

// Removes one picture from the file itself. Returns False, and leaves the file as it was, when it is of
// another format or damaged, has no such picture, or has no other.
bool DeleteGIFFrameFromFile(const QString& fileName, int index);
bool DeleteTIFFPageFromFile(const QString& fileName, int index);

}
