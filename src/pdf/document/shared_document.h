// A document whose pages are loaded one by one by different components, for example for thumbnails.
#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include <QString>

namespace pixolan {

class TPdfDocument;
class TStream;

// Opening a scanned book takes seconds, and several times its size in memory. The last long file therefore
// stays open for a moment, and threads take turns to read its pages. If the thread whose turn it is waits for
// something else, the next one opens the file for itself.
class TSharedDocument {
public:
    // Raises what TPdfDocument::LoadFromStream raises. `goesOn` may be called during the lifetime of this
    // object.
    TSharedDocument(TStream& stream, const QString& password, const QString& fileName,
                    std::function<bool()> goesOn);
    ~TSharedDocument();
    TSharedDocument(const TSharedDocument&) = delete;
    TSharedDocument& operator=(const TSharedDocument&) = delete;

    const TPdfDocument& operator*() const;

    // Must be called before the library stops.
    static void CloseLast();

private:
    struct TOpenFile;
    class TLastFile;

    std::shared_ptr<TOpenFile> fFile;
    std::unique_lock<std::timed_mutex> fTurn;
};

}
