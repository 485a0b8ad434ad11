// Edits the pages and tags of classic TIFF files without decoding pictures.
//
//   files and pages     tiff_handler.cpp
//   tags                tiff_handler_tags.cpp, their names: tiff_tag_names.cpp
#pragma once

#include <QVariant>

#include "codecs/tiff/tiff_tree.h"
#include "foundation/pxxDefs.h"
#include "io/component/io_types.h"
#include "platform/events.h"

namespace pixolan {

class TBitmap;
class TPixolanIO;
class TPixolanView;
class TPXBitmap;

// Numbered as in the file
enum TPXTagType : uint16_t {
    ttUnknown,
    ttByte,
    ttAscii,
    ttShort,
    ttLong,
    ttRational,
    ttSByte,
    ttUndefined,
    ttSShort,
    ttSLong,
    ttSRational,
    ttFloat,
    ttDouble,
    ttLongOffset
};

// Holds everything in memory, so the streams that were read aren't needed any more. A file begins at its
// stream's position, and its offsets count from there. An index that doesn't exist raises EPXException,
// unless a comment says otherwise.
class TPXTIFFHandler : public TEventSource {
public:
    TPXTIFFHandler() = default;
    explicit TPXTIFFHandler(const QString& fileName) { ReadFile(fileName); }
    explicit TPXTIFFHandler(TStream& stream) { ReadStream(stream); }

    TPXProgressEvent OnProgress;
    TNotifyEvent OnFinishWork;

    bool LittleEndian() const { return fTree.LittleEndian; }
    uint16_t Version() const { return fTree.Version; }
    void SetVersion(uint16_t value) { fTree.Version = value; }

    // ---- Files ----
    //
    // Return False for a file that doesn't exist or isn't a TIFF. BigTIFF raises, and so do pages whose byte
    // order differs from that of the existing ones. Parts of a damaged file that can't be read are left out.

    bool ReadFile(const QString& fileName);
    bool ReadStream(TStream& stream);
    // Insert all pages of the file. An index outside the pages appends them.
    bool InsertTIFFFile(const QString& fileName, int pageIndex);
    bool InsertTIFFStream(TStream& stream, int pageIndex);
    // Insert a picture of any format, which is coded again.
    bool InsertPageAsFile(const QString& fileName, int pageIndex);
    bool InsertPageAsStream(TStream& stream, int pageIndex);
    bool InsertPageAsImage(TPXBitmap& bitmap, int pageIndex);
    bool InsertPageAsImage(TPixolanIO& io, int pageIndex);
    bool InsertPageAsImage(TPixolanView& view, int pageIndex); // defined with the view

    // Write one page, or all pages when the index is outside. Raise, without writing anything, when a part of
    // them couldn't be read. A file is only replaced when the new one is complete.
    void WriteFile(const QString& fileName, int page = -1);
    void WriteStream(TStream& stream, int page = -1);
    // Return False when the page can't be decoded.
    bool GetPageBitmap(TPXBitmap& dest, int page);
    bool GetPageBitmap(TBitmap& dest, int page);

    // ---- Pages ----

    void Clear();
    int PageCount() const { return int(fTree.Pages.size()); }
    int GetPagesCount() const { return PageCount(); }
    // Insert an empty page or a copy of one, and return its index. An index outside the pages appends it.
    int InsertPage(int pageIndex);
    int InsertPage(int pageIndex, const TPXTIFFHandler& sourceHandler, int sourcePage);
    void DeletePage(int pageIndex);
    void ExchangePage(int index1, int index2);
    void MovePage(int curIndex, int newIndex);

    // ---- Tags, by their place in the page ----

    // Return 0, -1 or ttUnknown for a page that doesn't exist.
    int GetTagsCount(int pageIndex) const;
    int FindTag(int pageIndex, int tagCode) const;
    int GetTagCode(int pageIndex, int tagIndex) const;
    TPXTagType GetTagType(int pageIndex, int tagIndex) const;
    int64_t GetTagLength(int pageIndex, int tagIndex) const; // number of values
    int64_t GetTagLengthInBytes(int pageIndex, int tagIndex) const;
    QByteArray GetTagDescription(int pageIndex, int tagIndex) const;

    // Return 0 for a tag of another type, and after its last value.
    int GetInteger(int pageIndex, int tagIndex, int arrayIndex = 0) const;
    double GetFloat(int pageIndex, int tagIndex, int arrayIndex = 0) const;
    // Returns the text without the zeros at its end, or an empty one for a negative tag index.
    QByteArray GetString(int pageIndex, int tagIndex) const;
    // Returns a text, double or int, depending on the type of the tag. Invalid for other types.
    QVariant GetValue(int pageIndex, int tagIndex, int arrayIndex = 0) const;
    // Returns the value in the byte order of the file. The pointer is valid until the page changes.
    uint8_t* GetValueRAW(int pageIndex, int tagIndex, int arrayIndex = 0);

    // Both replace a tag of the same code. Without `buffer` the values are 0.
    void SetValue(int pageIndex, int tagCode, TPXTagType tagType, const QVariant& value);
    void SetValueRAW(int pageIndex, int tagCode, TPXTagType tagType, int dataNum, const void* buffer);
    void DeleteTag(int pageIndex, int tagIndex);
    // Does nothing for tags that point to pixels or directories.
    void ChangeTagCode(int pageIndex, int tagIndex, int newCode);
    // Copies the tag with everything that it points to. Does nothing when the byte orders differ, or when a
    // page or the tag is missing.
    void CopyTag(int srcPageIndex, int srcTagIndex, const TPXTIFFHandler& source, int dstPageIndex);
    // Saves the values of the tag, or the strips, tiles or directory that it points to. Does nothing for a
    // negative tag index.
    void SaveTagToFile(int pageIndex, int tagIndex, const QString& fileName) const;

private:
    bool Insert(TStream& stream, int pageIndex, bool reportsProgress);
    bool HasPage(int index) const { return index >= 0 && index < PageCount(); }
    std::span<const TTIFFDirectory> PagesToWrite(int page) const;
    TTIFFDirectory& Page(int index);
    TTIFFEntry& Entry(int pageIndex, int tagIndex);
    const TTIFFEntry& Entry(int pageIndex, int tagIndex) const {
        return const_cast<TPXTIFFHandler*>(this)->Entry(pageIndex, tagIndex);
    }

    TTIFFTree fTree;
};

}
