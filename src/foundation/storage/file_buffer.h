// Bulk data outside the heap: a growable store in a temporary file, read and written through views.
#pragma once

#include <memory>
#include <vector>

#include "foundation/storage/memory_blocks.h"
#include "platform/files/files.h"
#include "platform/set.h"

namespace pixolan {

// Returns the folder of the settings' TempPath, or the system's when that is empty.
QString TemporaryFolder();

// Returns a name that no file has at the moment: prefix ("~pxtemp" when empty), "-", eight hexadecimal
// digits, extension (".tmp" when empty). Another program may take the name before the caller does, so create
// the file with fmCreateNew or as a TPXTemporaryFileStream. If the name doesn't matter, use a TTemporaryFile.
QString MakeTempFileName(const QString& prefix = {}, const QString& folder = {},
                         const QString& extension = {});

// A new file under a name that must be free; only its owner can read it. Raises EFileError "Unable to create
// ...".
class TPXTemporaryFileStream : public TFileStream {
public:
    // With `autoDelete` the name is removed at once, and the bytes are freed with the stream, however the
    // program ends.
    TPXTemporaryFileStream(const QString& fileName, bool autoDelete);
};

enum TPXDataAccessItem : uint8_t {
    pxdRead,  // fill the view from the store when it is opened
    pxdWrite, // write it back when it is closed
};
using TPXDataAccess = TSet<TPXDataAccessItem, uint8_t>;

// Views are copies: a change through one is seen only by views that are opened after it was closed.
class TPXFileBuffer {
public:
    TPXFileBuffer() = default;
    ~TPXFileBuffer();
    TPXFileBuffer(const TPXFileBuffer&) = delete;
    TPXFileBuffer& operator=(const TPXFileBuffer&) = delete;

    bool IsAllocated() const { return fStore != nullptr; }
    int64_t Size() const { return fStore ? fStore->Size() : 0; }

    // Begins a new store of `size` zero bytes, in a temporary file or in memory; an earlier one is freed.
    // Returns false, with nothing allocated, when disk or memory lack the space.
    bool AllocateFile(int64_t size, const QString& descriptor, bool useDisk);
    // Keeps the bytes up to the smaller size. Raises EStreamError when the space is missing.
    void ReAllocateFile(int64_t newSize);
    void DeAllocate();

    // Returns memory for a range of the store, to be closed by UnMap, or null when there isn't enough. With
    // pxdRead it holds the bytes of the store, and zeros behind its end; without pxdRead its contents are
    // undefined.
    uint8_t* Map(int64_t position, int64_t size, TPXDataAccess access);
    // Ignores null. Raises EStreamError when the bytes can't be written back; the view is closed
    // nevertheless.
    void UnMap(const void* view);
    // Closes the views from the last opened to the first.
    void UnMapAll();

    // Both overloads close all views first. This one copies to the same position in the other buffer.
    void CopyTo(TPXFileBuffer& destination, int64_t position, int64_t size);
    // `size` -1 copies up to the end, 0 the whole store from its beginning.
    void CopyTo(TStream& destination, int64_t position, int64_t size);
    // Writes into the store itself; open views don't see the change.
    void CopyFrom(int64_t position, const void* source, int64_t size);

private:
    struct TView {
        int64_t Position;
        int64_t Size;
        TPXMemBlock Memory;
        TPXDataAccess Access;
    };
    void Close(size_t index);

    std::unique_ptr<TStream> fStore;
    std::vector<TView> fViews;
};

}
