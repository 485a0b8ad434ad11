// The library's exception and the fixed texts of its standard errors.
#pragma once

#include "platform/errors.h"

namespace pixolan {

// Every error that the library raises itself. The text is English and never goes through the word table.
class EPXException : public EPlatformError {
    using EPlatformError::EPlatformError;
};

// Kinds for FormatPXError.
enum TPXErrorKind : int {
    pxerRead = 0,
    pxerWrite = 1,
    pxerInvalidSource = 2,
    pxerInvalidDestination = 3,
    pxerIndexOutOfBounds = 4, // code: the index
    pxerBitmapUnavailable = 5,
    pxerImageLayersOnly = 6,
    pxerStreamCorrupt = 7,
    pxerGraphicsObject = 8,  // code: 21001 graphics, 21002 pen, 21003 to 21005 brushes
    pxerRepositionTable = 9, // code: the table
    pxerUnsupportedPixelFormat = 10,
    pxerUnexpected = 11, // code: five digits, one for each place that raises it
    pxerVectUnavailable = 12
};

// The text of a standard error, to be raised as an EPXException. Kinds that print no code ignore it; a kind
// without a text of its own reads as pxerUnexpected.
QString FormatPXError(int kind, int code = 999);

}
