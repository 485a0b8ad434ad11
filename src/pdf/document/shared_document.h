// A document whose pages are loaded one by one, each by a component of its own: for thumbnails, say.
#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include <QString>

namespace pixolan {

class TPdfDocument;
class TStream;

// To open a scanned book takes seconds, and several times its size in memory. So the last long file stays
// open for a moment, and its pages are read in turns. When the thread whose turn it is waits for somebody
// else, the next one opens the file for itself.
class TSharedDocument {
public:
    // Raises what TPdfDocument::LoadFromStream raises. `goesOn` is asked as long as this lives.
    TSharedDocument(TStream& stream, const QString& password, const QString& fileName,
                    std::function<bool()> goesOn);
    ~TSharedDocument();
    TSharedDocument(const TSharedDocument&) = delete;
    TSharedDocument& operator=(const TSharedDocument&) = delete;

    const TPdfDocument& operator*() const;

    // Before the library stops.
    static void CloseLast();

private:
    struct TOpenFile;
    class TLastFile;

    std::shared_ptr<TOpenFile> fFile;
    std::unique_lock<std::timed_mutex> fTurn;
};

}
