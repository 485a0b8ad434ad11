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
    // In a file whose picture has gone another way, those that nobody has changed stay as they are.
    void KeepThoseOf(const QByteArray& file, QByteArray& packet) const;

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
};

}
