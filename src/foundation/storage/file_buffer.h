// Bulk data outside the heap: a growable store in a temporary file, read and written through views.
#pragma once

#include <memory>
#include <vector>

#include "foundation/storage/memory_blocks.h"
#include "platform/files/files.h"
#include "platform/set.h"

namespace pixolan {

// The folder of the settings' TempPath, or the system's when that is empty.
QString TemporaryFolder();

// A name that no file has at the moment: prefix ("~pxtemp" when empty), "-", eight hexadecimal digits,
// extension
// (".tmp"). Another program may take it before the caller does, so create the file with fmCreateNew or as a
// TPXTemporaryFileStream; who needs no certain name takes a TTemporaryFile.
QString MakeTempFileName(const QString& prefix = {}, const QString& folder = {},
                         const QString& extension = {});

// A new file under a name that must be free; only its owner can read it. Raises EFileError "Unable to create
// ...".
class TPXTemporaryFileStream : public TFileStream {
public:
    // With `autoDelete` the name is gone at once and the bytes are when the stream goes, however the program
    // ends.
    TPXTemporaryFileStream(const QString& fileName, bool autoDelete);
};

enum TPXDataAccessItem : uint8_t {
    pxdRead,  // fill the view from the store when it is opened
    pxdWrite, // write it back when it is closed
};
using TPXDataAccess = TSet<TPXDataAccessItem, uint8_t>;

// Views are copies: what is written through one is seen by others that are opened after it was closed.
class TPXFileBuffer {
public:
    TPXFileBuffer() = default;
    ~TPXFileBuffer();
    TPXFileBuffer(const TPXFileBuffer&) = delete;
    TPXFileBuffer& operator=(const TPXFileBuffer&) = delete;

    bool IsAllocated() const { return fStore != nullptr; }
    int64_t Size() const { return fStore ? fStore->Size() : 0; }

    // Begins a new store of `size` zero bytes, in a temporary file or in memory; an earlier one is freed.
    // False, and nothing allocated, when disk or memory lack the space.
    bool AllocateFile(int64_t size, const QString& descriptor, bool useDisk);
    // The bytes up to the smaller size survive. Raises EStreamError when the space is missing.
    void ReAllocateFile(int64_t newSize);
    void DeAllocate();

    // Memory for a range of the store, to be closed by UnMap; null when there is none. With pxdRead it holds
    // the bytes of the store and zeros behind its end, without it anything.
    uint8_t* Map(int64_t position, int64_t size, TPXDataAccess access);
    // Nothing for null. Raises EStreamError when the bytes can't be written back; the view is closed all the
    // same.
    void UnMap(const void* view);
    // From the last opened to the first.
    void UnMapAll();

    // Both close all views first. Between buffers the position is the same in both.
    void CopyTo(TPXFileBuffer& destination, int64_t position, int64_t size);
    // `size` -1: up to the end. 0: the whole store from its beginning.
    void CopyTo(TStream& destination, int64_t position, int64_t size);
    // Writes into the store itself; open views don't see it.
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
