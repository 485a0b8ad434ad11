// An editor for the pages and tags of classic TIFF files, which decodes no picture.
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

// As the file numbers them.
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

// Holds everything in memory: the streams that were read may go. A file begins at its stream's position, and
// its offsets count from there. An index that doesn't exist raises EPXException where nothing else is said.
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
    // False for a file that doesn't exist or is no TIFF. BigTIFF raises, and so do pages of another byte
    // order than those that are there. What can't be read of a damaged file is left out.

    bool ReadFile(const QString& fileName);
    bool ReadStream(TStream& stream);
    // All pages of the file. An index outside the pages appends.
    bool InsertTIFFFile(const QString& fileName, int pageIndex);
    bool InsertTIFFStream(TStream& stream, int pageIndex);
    // A picture of any format, coded anew.
    bool InsertPageAsFile(const QString& fileName, int pageIndex);
    bool InsertPageAsStream(TStream& stream, int pageIndex);
    bool InsertPageAsImage(TPXBitmap& bitmap, int pageIndex);
    bool InsertPageAsImage(TPixolanIO& io, int pageIndex);
    bool InsertPageAsImage(TPixolanView& view, int pageIndex); // defined with the view

    // One page, or all for an index outside the pages. Raises, with nothing written, when something of them
    // was left out on reading. A file is replaced when the new one is complete.
    void WriteFile(const QString& fileName, int page = -1);
    void WriteStream(TStream& stream, int page = -1);
    // False when the page can't be decoded.
    bool GetPageBitmap(TPXBitmap& dest, int page);
    bool GetPageBitmap(TBitmap& dest, int page);

    // ---- Pages ----

    void Clear();
    int PageCount() const { return int(fTree.Pages.size()); }
    int GetPagesCount() const { return PageCount(); }
    // An empty page, or a copy of one. An index outside the pages appends; the result is the new page's.
    int InsertPage(int pageIndex);
    int InsertPage(int pageIndex, const TPXTIFFHandler& sourceHandler, int sourcePage);
    void DeletePage(int pageIndex);
    void ExchangePage(int index1, int index2);
    void MovePage(int curIndex, int newIndex);

    // ---- Tags, by their place in the page ----

    // For a page that doesn't exist these answer 0, -1 or ttUnknown.
    int GetTagsCount(int pageIndex) const;
    int FindTag(int pageIndex, int tagCode) const;
    int GetTagCode(int pageIndex, int tagIndex) const;
    TPXTagType GetTagType(int pageIndex, int tagIndex) const;
    int64_t GetTagLength(int pageIndex, int tagIndex) const; // values
    int64_t GetTagLengthInBytes(int pageIndex, int tagIndex) const;
    QByteArray GetTagDescription(int pageIndex, int tagIndex) const;

    // 0 for a tag of another type, and behind its last value.
    int GetInteger(int pageIndex, int tagIndex, int arrayIndex = 0) const;
    double GetFloat(int pageIndex, int tagIndex, int arrayIndex = 0) const;
    // Without the zeros at its end; empty for a negative tag index.
    QByteArray GetString(int pageIndex, int tagIndex) const;
    // Text, double or int, as the type is; invalid for the other types.
    QVariant GetValue(int pageIndex, int tagIndex, int arrayIndex = 0) const;
    // In the byte order of the file. Valid until the page changes.
    uint8_t* GetValueRAW(int pageIndex, int tagIndex, int arrayIndex = 0);

    // Both replace a tag of the same code. Without `buffer` the values are 0.
    void SetValue(int pageIndex, int tagCode, TPXTagType tagType, const QVariant& value);
    void SetValueRAW(int pageIndex, int tagCode, TPXTagType tagType, int dataNum, const void* buffer);
    void DeleteTag(int pageIndex, int tagIndex);
    // Tags that point to pixels or to directories keep their code.
    void ChangeTagCode(int pageIndex, int tagIndex, int newCode);
    // With all that it points to. Nothing happens when the byte orders differ, or a page or the tag is
    // missing.
    void CopyTag(int srcPageIndex, int srcTagIndex, const TPXTIFFHandler& source, int dstPageIndex);
    // Its values, or the strips, tiles or directory that it points to. Nothing for a negative tag index.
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
