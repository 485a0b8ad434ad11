// What a list of images knows about an entry besides its pixels.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include <QByteArray>
#include <QString>

#include "bitmap/lists/image_cache.h"
#include "foundation/containers/dictionary.h"
#include "foundation/desktop/file_stamp.h"

namespace pixolan {

class TIOParams;
class TPXCustomMultiBitmap;
struct TPXCell;

// Makes the pixels of an entry. `read` receives what is known only with the pixels: whether their profile has
// been applied.
using TPXPictureMaker = std::function<std::unique_ptr<TPXBitmap>(TIOParams& read)>;

enum TPXSourceType : uint8_t { pxstDefault, pxstFileIcon, pxstFolderIcon, pxstDeviceIcon, pxstCustomImage };

// Where a list has loaded the pixels of an entry from.
struct TPXPixelSource {
    TFileStamp File{};
    int Index = 0;          // of the picture in the file
    bool IsChanged = false; // the pixels have been changed since
};

// Some parameters of an entry as its file gave them. If they differ now, the program has set them.
struct TPXParamsAsRead {
    int DpiX = 0; // 0: the file couldn't be read
    int DpiY = 0;
    int Orientation = 0;
    TFileStamp File{};
};

class TPXImageInfo {
public:
    static constexpr uint8_t StreamVersion = 133;

    explicit TPXImageInfo(TPXCustomMultiBitmap* owner) : parent(owner) {}

    // A stream holds indices in `images` instead of handles, and also indices in `caches` when that is given.
    // Reading raises EPXException or EStreamError for data that are no record of that version.
    static std::unique_ptr<TPXImageInfo> CreateFromStream(TPXCustomMultiBitmap* owner, TStream& stream,
                                                          int version, TPXVirtualImageList& images,
                                                          TPXVirtualImageList* caches = nullptr);
    void SaveToStream(TStream& stream, TPXVirtualImageList& images,
                      TPXVirtualImageList* caches = nullptr) const;

    // Whether there is a file name that pixels may be fetched from, or written back to.
    bool HasLoadableFile() const;
    // Whether the list has the pixels, or can make them without the file.
    bool HasPixels() const { return image || Make; }

    TPXCustomMultiBitmap* parent;
    TPXVirtualImageList::THandle image = nullptr; // in the owner's store; null while it is not loaded
    // Makes the pixels when they are needed and missing, from data that nothing else can change. Returns null
    // when that fails. Empty when the entry has other pixels, or was changed.
    TPXPictureMaker Make;
    TSize MadeSize; // the size of the made pixels; 0 x 0 until they are made for the first time
    // Makes the original pixels even after a change, so that the entry can be written back as a part of its
    // old document.
    TPXPictureMaker MakeOriginal;
    std::optional<TPXPixelSource> Source;
    std::optional<TPXParamsAsRead> ParamsAsRead; // empty until the parameters were read from the file
    TColor Background = clWhite;
    QString Filename;   // may end in "::" and the number of the image in the file
    int ID = -1;        // for an owner that fetches images by number; -1: none
    double DTime = 100; // how long an animation shows it, in milliseconds
    QString TopText;
    QString BottomText;
    QString InfoText;
    int Tag = 0;                 // for the program's use
    void* userPointer = nullptr; // for the program's use
    std::unique_ptr<TPXDictionary> userDict;
    TPXSourceType SourceType = pxstDefault;
    bool IsArchive = false; // a file that opens as a folder
    bool Checked = false;
    double CreateDate = 0; // days since 1899-12-30
    double EditDate = 0;
    int64_t FileSize = 0;
    int FileTypeIndex = 0;
    bool IsPartial = false;     // the rest of the picture is damaged in its file
    QByteArray Hash;            // of the pixels; empty until it is asked for
    int ImageOriginalWidth = 0; // in its source; 0: not known
    int ImageOriginalHeight = 0;
    bool OnDemand = false;
    // The name came from a stream, whose author must not be able to make this machine fetch an address.
    bool LocalOnly = false;
    // The name is a path within an archive, and must not be used to read or write a file of this machine.
    bool IsArchiveMember = false;

    // Used by the view that shows the list.
    std::shared_ptr<TPXCell> Cell;
    TPXVirtualImageList::THandle cacheImage = nullptr;
    int X = 0;
    int Y = 0;
    int row = 0;
    int col = 0;
    TRect InternalRect;
    bool Filtered = false;
};

}
