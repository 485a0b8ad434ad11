// Reads the file of an entry: its header, a thumbnail of it, or all its pixels.
#pragma once

#include <atomic>
#include <memory>

#include "foundation/desktop/file_names.h"
#include "io/archives/archive_folders.h"
#include "io/pixolanio.h"

namespace pixolan {

struct TEntryRequest {
    uint64_t Serial = 0;
    QString FileName; // may end in "::" and the number of a frame
    TSize Box;        // that a thumbnail must fit; empty for the whole picture
    TResampleFilter Filter = rfFastLinear;
    bool TakeEmbedded = false;
    bool AdjustDPI = false;
    bool FilteredAdjustDPI = false;
};

struct TEntryRead {
    uint64_t Serial = 0;
    TSize Box;
    std::unique_ptr<TPXBitmap> Picture; // null when it can't be read
    std::unique_ptr<TIOParams> Params;  // null too for a thumbnail that the desktop has made
    TSize Size;                         // of the whole picture
    bool WasReduced = false;            // by the codec: the parameters are not quite those of the picture
    bool IsPartial = false;             // the rest of the picture is damaged
    bool IsStandIn = false;             // the small picture that the file carries, which may be out of date
    bool IsForCell = false;             // the header has the parameters whenever somebody asks for them
    bool NeedsGuiThread = false;        // nothing was tried

    TSize ShownSize() const { return Params ? Params->ShapeOnScreen(Size) : Size; }
    static TEntryRead OfHeader(std::unique_ptr<TIOParams> params);
};

// For one thread at a time. It stays on a file with several frames: the next one is then found at once.
class TEntryReader {
public:
    // `stop` ends a read at its next step.
    explicit TEntryReader(const std::atomic<bool>* stop = nullptr) : fStop(stop) {}

    TEntryRead Read(const TEntryRequest& request);
    // No file stays open, as one does after a member of an archive.
    void Rest() { fMembers.Close(); }
    // Nothing for a member of an archive, which would have to be unpacked. What `options` say and the file
    // doesn't stays in the result.
    static TEntryRead ReadHeader(const QString& fileName, const TIOParams* options = nullptr);
    // Whether it can be read alone. Pictures in archives, on cameras and at addresses have none, nor have the
    // frames of some films.
    static bool HasHeader(const QString& fileName);

private:
    void Load(const TEntryRequest& request, TEntryRead& read);
    TPixolanIO& ComponentFor(const QString& fileName);

    const std::atomic<bool>* fStop;
    std::unique_ptr<TPixolanIO> fIO;
    QString fFileName;
    std::optional<TPXFileFacts> fFile;
    TMemberReader fMembers;
};

// The picture as it fits the box, never enlarged, in 24 bits with an alpha channel of its own, and in the
// colours of the screen. `params` tell the shape of its pixels, which aren't square in a fax, and its
// profile.
std::unique_ptr<TPXBitmap> ReduceToThumbnail(const TPXBitmap& picture, TSize box, TResampleFilter filter,
                                             TIOParams* params = nullptr);
// That are painted over the picture.
bool HasAnnotations(const TIOParams& params);
// At least one pixel each way.
TSize FitThumbnail(TSize picture, TSize box, bool canStretch);

}
