// A fax as it was before it got square pixels, for what is put on it and may still be given up.
#pragma once

#include <memory>

#include <QByteArray>
#include <QUuid>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

struct TFax {
    QUuid Newcomer;                     // the layer that is put on it, when that is there already
    std::unique_ptr<TPXBitmap> Picture; // nullptr: it was no fax
    QByteArray Layers;
    size_t SquareContent = 0; // the hash of what it became, without the newcomer
};

}
