// The frames around named faces, which photo managers write into the XMP packet, in parts of the picture's
// width and height.
#pragma once

#include <array>

#include <QString>

#include "bitmap/pixels/turns.h"

namespace pixolan {

class TXmpFrames {
public:
    // Where the points of a picture of that size go when it is turned upright.
    static QTransform WayOfOrientation(int orientation, TSize before);

    // Each frame stays on its face, and goes with it where that is cut off. All go the whole way from where
    // they were written at once: back there, they are as they were. Its file has that orientation, in EXIF's
    // numbers.
    void Move(QByteArray& packet, const TPXPath& before, const TPXPath& now, int orientation);
    // They have come from a file as they are.
    void TakeAsRead(const QByteArray& packet);
    // Those that nobody has changed since stay as they are in the file, wherever its picture has gone. False,
    // and the packet as it was, where somebody has.
    bool KeepThoseOf(const QByteArray& file, QByteArray& packet) const;

private:
    // By the way in which they are written.
    using TLists = std::array<QString, 2>;
    static TLists ListsOf(const QByteArray& packet);
    static void SetLists(const TLists& lists, QByteArray& packet);

    struct TState {
        TPXPath Path;
        TLists Lists;
    };
    TState fWritten, fPresent;
    bool fIsChanged = false; // by others since they were read, as a move has found
};

}
