// What a thumbnail view keeps for one entry of its list. The entry owns it, so it goes wherever that goes.
#pragma once

#include <memory>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/soft_shadow.h"
#include "foundation/desktop/file_stamp.h"

namespace pixolan {

struct TPXCell {
    // A number that no cell has had before. GUI thread only.
    static uint64_t NewSerial() {
        static uint64_t last = 0;
        return ++last;
    }

    // Names the entry's picture as it is now: work that was begun under another number is dropped.
    uint64_t Serial = NewSerial();
    int Index = 0; // where it was seen last
    bool IsSelected = false;

    // ---- From the file ----

    enum class TParams : uint8_t {
        Unread,
        Facts,       // the entry has its size and date; whoever asks for the rest has the header read again
        Preliminary, // of the header or of a reduced picture
        Final
    };
    TParams Params = TParams::Unread;
    // What they were read from, and what they said then: another value has been set since.
    TFileStamp ReadFrom{};
    int DpiX = 0;
    int DpiY = 0;
    int Orientation = 0;
    bool HasFileFacts = false;
    bool IsUnreadable = false;
    bool NeedsGuiThread = false;
    // The pixels in the list are those of the file, and may be dropped.
    bool IsAsInFile = false;
    TFileStamp File{}; // as it was then
    int Loans = 0;     // of those pixels
    // The picture when it was last taken from the file to be edited, or written there.
    size_t LookInFile = 0; // `HashOfLook`; 0: not known
    int NumberInFile = 0;  // `PictureNumber`: how it lay

    // ---- The thumbnail ----

    std::unique_ptr<TPXBitmap> Thumbnail;
    uint64_t ThumbnailSerial = 0;
    TSize ThumbnailBox;
    bool ThumbnailIsWhole = false;   // no larger box would show more
    bool ThumbnailIsStandIn = false; // the true one comes when the user rests
    bool IsCounted = false;          // among those that the view may drop
    uint64_t LastPainted = 0;
    std::vector<std::unique_ptr<TPXBitmap>> LentThumbnails; // copies

    // The thumbnail as it was painted last, when that took work.
    struct TLook {
        TSize Size;
        TResampleFilter Filter = rfNone;
        TPXVSoftShadow Shadow;
        bool WithAlpha = true;

        friend bool operator==(const TLook&, const TLook&) = default;
    };
    std::unique_ptr<TPXBitmap> Shown;
    TLook ShownLook;
};

}
