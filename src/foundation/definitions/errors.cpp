#include "foundation/definitions/errors.h"

namespace pixolan {

QString FormatPXError(int kind, int code) {
    switch (kind) {
    case pxerRead:
        return QStringLiteral("Read Error");
    case pxerWrite:
        return QStringLiteral("Write Error");
    case pxerInvalidSource:
        return QStringLiteral("Invalid Source");
    case pxerInvalidDestination:
        return QStringLiteral("Invalid Destination");
    case pxerIndexOutOfBounds:
        return QStringLiteral("Index out of bounds (%1)").arg(code);
    case pxerBitmapUnavailable:
        return QStringLiteral("Bitmap is unavailable");
    case pxerImageLayersOnly:
        return QStringLiteral("Method only supported for image layers");
    case pxerStreamCorrupt:
        return QStringLiteral("File stream is corrupt");
    case pxerGraphicsObject:
        return QStringLiteral("Error creating GDI+ object (#%1)").arg(code);
    case pxerRepositionTable:
        return QStringLiteral("Unable to reposition table (%1)").arg(code);
    case pxerUnsupportedPixelFormat:
        return QStringLiteral("Unsupported pixel format");
    case pxerVectUnavailable:
        return QStringLiteral("PXVect is Unavailable");
    default:
        return QStringLiteral("Unexpected Error (#%1)").arg(code);
    }
}

}
