/*
 * Replaces content in two steps: a callback writes the new bytes to a separate place, and only
 * when it succeeds do they take the place of the old ones. RewriteFile works through a replacement
 * file, RewriteStream through a work stream in memory or on disk that is copied back. Attempt
 * turns exceptions from either into false.
 */
#include "codecs/rewriting.h"

#include <memory>

#include "codecs/guard.h"
#include "foundation/pxsettings.h"
#include "platform/files/files.h"

namespace pixolan {

// Returns false after an exception, whose text is reported.
static bool Attempt(const std::function<bool()>& change) {
    bool isDone = false;
    TProgressRec unwatched;
    RunCodec(unwatched, [&] { isDone = change(); });
    return isDone;
}

bool RewriteFile(const QString& fileName, const TRewrite& rewrite, const QString& newName) {
    // Opened outside Attempt, so a failure here reaches the caller as an exception.
    TFileStream source(fileName, fmOpenRead);
    return Attempt([&] {
        TFileReplacement target(newName.isEmpty() ? fileName : newName);
        if (!rewrite(source, target.Stream()))
            return false;
        target.Commit();
        return true;
    });
}

static std::unique_ptr<TStream> WorkStream(int64_t size) {
    constexpr int64_t MostInMemory = 100 << 20;
    // Decided by the length of the old content, as that of the new one isn't known yet.
    if (size < MostInMemory)
        return std::make_unique<TMemoryStream>();
    auto file = std::make_unique<TTemporaryFile>(PXGlobalSettings().TempPath(), "DTIF");
    file->Unlink();
    return file;
}

static bool ReplaceContent(TStream& stream, int64_t start, const TRewrite& rewrite) {
    const int64_t oldSize = stream.Size();
    const std::unique_ptr<TStream> work = WorkStream(oldSize - start);
    if (!rewrite(stream, *work))
        return false;
    // The space is allocated before the first old byte is overwritten, as the disk may be full.
    const int64_t newSize = start + work->Size();
    try {
        if (newSize > oldSize)
            stream.SetSize(newSize);
    } catch (const std::exception&) {
        // A failed growth may have lengthened the stream in part.
        if (stream.Size() != oldSize)
            stream.SetSize(oldSize);
        throw;
    }
    stream.SetPosition(start);
    stream.CopyFrom(*work);
    if (newSize < oldSize)
        stream.SetSize(newSize);
    return true;
}

bool RewriteStream(TStream& stream, const TRewrite& rewrite) {
    const int64_t start = stream.Position();
    const bool isDone = Attempt([&] { return ReplaceContent(stream, start, rewrite); });
    if (!isDone)
        stream.SetPosition(start);
    return isDone;
}

}
