// The frames around named faces that photo managers write into the XMP packet, as fractions of the picture's
// width and height.
#pragma once

#include <array>

#include <QString>

#include "bitmap/pixels/turns.h"

namespace pixolan {

class TXmpFrames {
public:
    // Returns how the points of a picture of that size move when it is turned upright.
    static QTransform WayOfOrientation(int orientation, TSize before);

    // Each frame stays on its face, and disappears when that part is cut off. Frames are always moved from
    // where they were written, so they are unchanged when the picture is back there. `orientation` is that of
    // the picture's file, in EXIF's numbers.
    void Move(QByteArray& packet, const TPXPath& before, const TPXPath& now, int orientation);
    // Called when the frames have just come from a file.
    void TakeAsRead(const QByteArray& packet);
    // Gives `packet` the frames of `file`, wherever the picture has moved, unless something else has changed
    // the frames since they were read. Returns false in that case, with the packet unchanged.
    bool KeepThoseOf(const QByteArray& file, QByteArray& packet) const;

private:
    // One list for each of the two properties in which programs write frames.
    using TLists = std::array<QString, 2>;
    static TLists ListsOf(const QByteArray& packet);
    static void SetLists(const TLists& lists, QByteArray& packet);

    struct TState {
        TPXPath Path;
        TLists Lists;
    };
    TState fWritten, fPresent;
    bool fIsChanged = false; // by something else since they were read; noticed by Move
};

}
