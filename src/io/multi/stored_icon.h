// The images of an icon file, which are copied into another one as they are stored
#pragma once

#include <memory>

#include <QByteArray>

#include "io/multi/multi_formats.h"

namespace pixolan {

// Makes the picture of a list's entry.
struct TStoredIcon {
    std::shared_ptr<const QByteArray> File; // its bytes
    int Index;
    bool NativePixelFormat;

    std::unique_ptr<TPXBitmap> operator()(TIOParams& read) const;
    // Whether an icon file with these parameters can hold the image as it is stored.
    bool IsMeantBy(const TIOParams& params) const;
};

// The method `PagesOf` of TPXMultiFormatMethods for icons
TPXPagesOfFile IconPagesOf(TPixolanMIO& io, const QString& fileName);

}
