// A fax as it was before it got square pixels. It comes back when the new layer on it is given up.
#pragma once

#include <memory>

#include <QByteArray>
#include <QUuid>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

struct TFax {
    QUuid Newcomer;                     // the new layer on the fax, if it exists already
    std::unique_ptr<TPXBitmap> Picture; // nullptr: it wasn't a fax
    QByteArray Layers;
    size_t SquareContent = 0; // the hash with square pixels, without the newcomer
};

}
