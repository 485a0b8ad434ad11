// Reads the file of an entry: its header, a thumbnail of it, or all its pixels.
#pragma once

#include <atomic>
#include <memory>

#include "bitmap/pxxBitmaps.h"
#include "foundation/desktop/file_names.h"
#include "io/archives/archive_folders.h"
#include "io/pixolanio.h"

namespace pixolan {

struct TEntryRequest {
    uint64_t Serial = 0;
    QString FileName; // may end in "::" and the number of a frame
    TSize Box;        // the box for a thumbnail; empty for the whole picture
    TResampleFilter Filter = rfWICCubicHQ;
    bool TakeEmbedded = false;
    bool AdjustDPI = false;
    bool FilteredAdjustDPI = false;
};

struct TEntryRead {
    uint64_t Serial = 0;
    TSize Box;
    std::unique_ptr<TPXBitmap> Picture; // null if it can't be read
    std::unique_ptr<TIOParams> Params;  // also null for a thumbnail made by the desktop
    TSize Size;                         // of the whole picture
    bool WasReduced = false;            // by the codec: the parameters are not quite those of the picture
    bool IsPartial = false;             // the rest of the picture is damaged
    bool IsStandIn = false;             // the small picture that the file carries, which may be out of date
    bool IsForCell = false;             // the parameters needn't be kept, as the header has them

    TSize ShownSize() const { return Params ? Params->ShapeOnScreen(Size) : Size; }
    static TEntryRead OfHeader(std::unique_ptr<TIOParams> params);
};

// Only one thread at a time may use a reader. It keeps its position in a file with several frames, so that
// the next frame is found at once.
class TEntryReader {
public:
    // `stop` ends a read at its next step.
    explicit TEntryReader(const std::atomic<bool>* stop = nullptr) : fStop(stop) {}

    TEntryRead Read(const TEntryRequest& request);
    // Closes what stays open after a read: the archive of a member, or a file with several pictures.
    void Rest();
    // Returns nothing for a member of an archive, which would have to be unpacked. Values in `options` that
    // the file doesn't contain are kept in the result.
    static TEntryRead ReadHeader(const QString& fileName, const TIOParams* options = nullptr);
    // Returns the size and the date for a cell, also of a member of an archive.
    TEntryRead ReadFacts(const QString& fileName);
    // Returns the place of a member in its archive, and 0 for other files. In another order, some archives
    // would have to be unpacked again for each member.
    int PlaceToRead(const QString& fileName);
    // Whether the header can be read without the picture. That is impossible in archives, on cameras, at
    // network addresses, and for the frames of some films.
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

// Returns the picture reduced to fit the box, but never enlarged, in 24 bits with a separate alpha channel
// and in the colours of the screen. `params` have its colour profile and the shape of its pixels, which
// aren't square in a fax.
std::unique_ptr<TPXBitmap> ReduceToThumbnail(const TPXBitmap& picture, TSize box, TResampleFilter filter,
                                             TIOParams* params = nullptr);
// Whether there are annotations to paint over the picture.
bool HasAnnotations(const TIOParams& params);
// Returns at least one pixel in each direction.
TSize FitThumbnail(TSize picture, TSize box, bool canStretch);

}
