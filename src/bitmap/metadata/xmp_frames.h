// The frames around named faces, which photo managers write into the XMP packet, in parts of the picture's
// width and height.
#pragma once

#include <array>
#include <vector>

#include <QString>
#include <QTransform>

#include "platform/geometry.h"

namespace pixolan {

class TXmpFrames {
public:
    struct TPicture {
        TSize Size;
        int Orientation = 1; // that its file has, in EXIF's numbers
    };
    // Where the points of a picture of that size go when it is turned upright.
    static QTransform WayOfOrientation(int orientation, TSize before);

    // The points of the picture have gone that way, and it has this size now. Each frame stays on its face,
    // and goes with it where that is cut off. Where the picture lies as it did before, they are as they were.
    void Move(QByteArray& packet, const TPicture& before, const QTransform& way, TSize now);
    // In a file whose picture has gone another way, those that nobody has changed stay as they are.
    void KeepThoseOf(const QByteArray& file, QByteArray& packet) const;

private:
    // By the way in which they are written.
    using TLists = std::array<QString, 2>;
    static TLists ListsOf(const QByteArray& packet);
    static void SetLists(const TLists& lists, QByteArray& packet);

    struct TPlace {
        QTransform Way; // from the first one, of a picture whose sides count as 1
        TSize Picture;
        TLists Lists;

        bool IsSame(const QTransform& way, TSize picture) const;
    };

    std::vector<TPlace> fPlaces; // that the picture has had; first, as the frames were written
    size_t fPresent = 0;
    QTransform fWay; // from the first place to the present one
};

}
