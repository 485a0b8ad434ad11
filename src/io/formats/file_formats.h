// The registry of file formats: which types there are, their names and extensions, and what reads and writes
// them. It is filled at start-up and by plug-ins on the GUI thread; worker threads only read it.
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

// All of them work from the stream's position on, and report a failure through the progress record's abort
// flag. Without a bitmap a reader only fills the parameters.
using TPXReadImageStream =
    std::function<void(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress)>;
using TPXWriteImageStream =
    std::function<void(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress)>;
// Whether the data is of the format `tryingFormat`.
using TPXTryImageStream = std::function<bool(TStream& stream, TIOFileType tryingFormat)>;
using TPXCountImageStream = std::function<int(TStream& stream)>;

// One row of the registry.
struct TPXFileFormatInfo {
    TIOFileType FileType = 0;
    QString FullName;
    // Upper case, without dots, separated by semicolons, the preferred one first.
    QString Extensions;
    // The IO component reads and writes the type by methods of its own; the functions only say which of the
    // two it can do.
    bool InternalFormat = false;
    // The type of the library whose methods serve this one, too; 0 for none.
    TIOFileType ServedAs = 0;
    TPXReadImageStream ReadFunction;
    TPXWriteImageStream WriteFunction;
    TPXTryImageStream TryFunction;
    TPXCountImageStream CountFunction;

    // The first extension in lower case.
    QString SuitableExtension() const;
};

// Appends a row. A type that stands there already keeps its place, unless another one serves it: lookups
// give the first one.
void RegisterFileFormat(std::unique_ptr<TPXFileFormatInfo> info);
// Removes the first row of the type.
void UnregisterFileFormat(TIOFileType fileType);

// Called by the library's start and stop.
void RegisterBuiltinFileFormats();
void FreeFileFormats();

// The type whose methods serve a file of this one: mostly itself.
TIOFileType ServingType(TIOFileType fileType);
// Whether the type's own row has made way for one that it serves.
bool IsServedInAnotherRow(TIOFileType fileType);

// nullptr when there is none. The extension is taken with or without its dot, in any case.
TPXFileFormatInfo* GetFileFormatInfoByType(TIOFileType fileType);
TPXFileFormatInfo* GetFileFormatInfoByExtension(const QString& extension);

int GetFileFormatExtensionCount(TIOFileType fileType);
QString GetFileFormatExtension(TIOFileType fileType, int index);

// 0 when nothing is registered for it. Video extensions have types although they are never registered.
TIOFileType GetFileTypeByExtension(const QString& extension);
TIOFileType GetFileTypeByFileName(const QString& fileName);

// Judged by the extension alone. `videoResult` is the answer for videos.
bool CanReadFileExtension(const QString& fileName, bool videoResult);

// The name that a file gets when a user types a new one. A known extension stays, unless the typed one tells
// the file's type, too: folder views list files by it, and saving goes by it.
QString NameForFile(const QString& fileName, const QString& typed);

// The kinds of metadata that files of the type carry.
TPXMetaInfoItems GetFileMetaInfoSupport(TIOFileType fileType);

// The text of a file dialog's filter: descriptions and mask lists, separated by vertical bars.
// `defaultFileType` stands alone beside the entries for all files; `maxExtensions` limits how many masks a
// format adds to the entry for all images (0: no limit); `extendedFilters` is a filter text of the program's
// own.
QString BuildFileDialogFilter(bool forSave, TPXShowFormats showFormats, TIOFileType defaultFileType,
                              int maxExtensions, const QString& extendedFilters);

// Lists of wildcard masks in lower case, separated by semicolons.
QString GetFileFormatMasks(bool forRead, bool forWrite, bool includeVideo);
QString GetFileFormatExtensionMasks(TIOFileType fileType);
// The entry of a dialog's filter for a type (see platform/desktop/dialog_filter.h); 0 when the type has no
// extension.
int FindFilterIndexOfFileType(const QString& filter, TIOFileType fileType, bool ownEntry);

// Whether the multi-image component can read, and write, several pictures of the type in one file.
bool IsMIOReadableType(TIOFileType fileType);
bool IsMIOWritableType(TIOFileType fileType);

// Pages, frames or members of a file of any format; 0 when it is none.
int GetFileImageCount(const QString& fileName);
// Than this one, which it has, too.
bool HasOtherPictures(const QString& fileName, int index);

// Removes one picture from the file itself.
// False, and the file as it was, when it is of another format or damaged, has no such picture, or no other.
bool DeleteGIFFrameFromFile(const QString& fileName, int index);
bool DeleteTIFFPageFromFile(const QString& fileName, int index);

}
