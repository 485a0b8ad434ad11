/*
 * Keeps bulk bytes in a stream, either a temporary file or memory, and hands out ranges of it as
 * separately allocated copies. Map fills such a copy from the store, and Close, reached through
 * UnMap or UnMapAll, writes it back if it was opened for writing. All transfers share the store's
 * single position, so each one sets it first. The copying methods between stores and streams close
 * the open views beforehand, so that pending changes are included.
 */
#include "foundation/storage/file_buffer.h"

#include <cstring>

#include <QDir>
#include <QFile>

#include "foundation/definitions/errors.h"
#include "foundation/pxsettings.h"
#include "foundation/storage/stored_text.h"

namespace pixolan {

static constexpr char UsualPrefix[] = "~pxtemp";

QString TemporaryFolder() {
    QString folder = PXGlobalSettings().TempPath();
    return folder.isEmpty() ? SystemTemporaryFolder() : folder;
}

QString MakeTempFileName(const QString& prefix, const QString& folder, const QString& extension) {
    QDir place(folder.isEmpty() ? TemporaryFolder() : folder);
    for (;;) {
        QString name = place.filePath(RandomFileName(prefix.isEmpty() ? UsualPrefix : prefix,
                                                     extension.isEmpty() ? ".tmp" : extension));
        if (!QFileInfo::exists(name))
            return name;
    }
}

// The base class is constructed before the body runs, so only a try around the whole constructor
// can catch its error and replace the message.
TPXTemporaryFileStream::TPXTemporaryFileStream(const QString& fileName, bool autoDelete) try
    : TFileStream(fileName, fmCreateNew) {
    // An open file outlives its name on Linux, so the stream stays usable.
    if (autoDelete)
        QFile::remove(fileName);
} catch (const EFileError&) {
    throw EFileError("Unable to create " + fileName);
}

TPXFileBuffer::~TPXFileBuffer() = default;

bool TPXFileBuffer::AllocateFile(int64_t size, const QString& descriptor, bool useDisk) {
    DeAllocate();
    try {
        std::unique_ptr<TStream> store;
        if (useDisk) {
            auto file = std::make_unique<TTemporaryFile>(TemporaryFolder(),
                                                         descriptor.isEmpty() ? UsualPrefix : descriptor);
            file->Unlink();
            store = std::move(file);
        } else {
            store = std::make_unique<TMemoryStream>();
        }
        // The size is set while the store is still local. If that raises, the local store is freed
        // and fStore stays null, as DeAllocate left it.
        store->SetSize(size);
        fStore = std::move(store);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

void TPXFileBuffer::ReAllocateFile(int64_t newSize) {
    if (!fStore)
        throw EPXException(FormatPXError(pxerInvalidDestination));
    fStore->SetSize(newSize);
}

void TPXFileBuffer::DeAllocate() {
    // Views are dropped here without being written back, and the pointers from Map become invalid.
    fViews.clear();
    fStore.reset();
}

uint8_t* TPXFileBuffer::Map(int64_t position, int64_t size, TPXDataAccess access) {
    TPXMemBlock memory(static_cast<uint8_t*>(AllocMemBlock(size)));
    if (!memory)
        return nullptr;
    if (fStore && access.Has(pxdRead)) {
        fStore->SetPosition(position);
        int64_t got = fStore->Read(memory.get(), size);
        // If 20 of 50 bytes could be read, the last 30 are cleared.
        memset(memory.get() + got, 0, size_t(size - got));
    }
    // Growing the vector moves the owning pointers but not the blocks, so addresses handed out
    // earlier stay valid.
    fViews.push_back({position, size, std::move(memory), access});
    return fViews.back().Memory.get();
}

void TPXFileBuffer::Close(size_t index) {
    // The view leaves the list before the write. If WriteBuffer raises, its memory is still freed
    // and the view can't be closed twice.
    TView view = std::move(fViews[index]);
    fViews.erase(fViews.begin() + ptrdiff_t(index));
    if (fStore && view.Access.Has(pxdWrite)) {
        fStore->SetPosition(view.Position);
        fStore->WriteBuffer(view.Memory.get(), view.Size);
    }
}

void TPXFileBuffer::UnMap(const void* view) {
    if (!view)
        return;
    // Searches from the end, because most views are closed soon after they were opened.
    for (size_t i = fViews.size(); i-- > 0;)
        if (fViews[i].Memory.get() == view)
            return Close(i);
    // Reached for a pointer that isn't the start of an open view, for example one that was closed
    // already.
    throw EPXException(FormatPXError(pxerIndexOutOfBounds, -1));
}

void TPXFileBuffer::UnMapAll() {
    while (fStore && !fViews.empty())
        Close(fViews.size() - 1);
}

void TPXFileBuffer::CopyTo(TPXFileBuffer& destination, int64_t position, int64_t size) {
    if (!fStore || !destination.fStore || &destination == this)
        return;
    UnMapAll();
    destination.UnMapAll();
    // The positions are set after the views are closed, because closing them moves both.
    fStore->SetPosition(position);
    destination.fStore->SetPosition(position);
    destination.fStore->CopyFrom(*fStore, size);
}

void TPXFileBuffer::CopyTo(TStream& destination, int64_t position, int64_t size) {
    if (!fStore)
        return;
    UnMapAll();
    fStore->SetPosition(position);
    CopyStreamWithProgress(destination, *fStore, size);
}

void TPXFileBuffer::CopyFrom(int64_t position, const void* source, int64_t size) {
    if (!fStore)
        return;
    // A writable view of the same range that is closed later puts its older copy over these bytes.
    fStore->SetPosition(position);
    fStore->WriteBuffer(source, size);
}

}
