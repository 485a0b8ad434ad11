// What a thumbnail view keeps for one entry of its list. The entry owns it, so it moves with the entry.
#pragma once

#include <memory>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/soft_shadow.h"
#include "foundation/desktop/file_stamp.h"

namespace pixolan {

struct TPXCell {
    // Returns a number that no cell has had before. For the GUI thread only.
    static uint64_t NewSerial() {
        static uint64_t last = 0;
        return ++last;
    }

    // Identifies the current picture of the entry. Results of work that began under another number are
    // dropped.
    uint64_t Serial = NewSerial();
    int Index = 0; // the last known place in the list
    bool IsSelected = false;

    // ---- From the file ----

    enum class TParams : uint8_t {
        Unread,
        Facts,       // only size and date are known; the header is read again for anything else
        Preliminary, // from the header or from a reduced picture
        Final
    };
    TParams Params = TParams::Unread;
    TFileStamp ReadFrom{}; // the file from which the parameters were read
    bool HasFileFacts = false;
    bool IsUnreadable = false;
    bool NeedsGuiThread = false;
    // The pixels in the list are those of the file, and may be dropped.
    bool IsAsInFile = false;
    TFileStamp File{}; // the state of the file when it was read
    int Loans = 0;     // how often the pixels are lent out
    // The state of the picture when it was last read from the file for editing, or written there.
    size_t LookInFile = 0; // `HashOfLook`; 0: not known
    int NumberInFile = 0;  // `PictureNumber`: its orientation

    // ---- The thumbnail ----

    std::unique_ptr<TPXBitmap> Thumbnail;
    uint64_t ThumbnailSerial = 0;
    TSize ThumbnailBox;
    bool ThumbnailIsWhole = false;   // a larger box would show no more
    bool ThumbnailIsStandIn = false; // replaced by the true one when scrolling ends
    bool IsCounted = false;          // in the list of those that the view may drop
    uint64_t LastPainted = 0;
    std::vector<std::unique_ptr<TPXBitmap>> LentThumbnails; // copies

    // The thumbnail as it was last painted, if it had to be changed for that.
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
