// The library's exception and the fixed texts of its standard errors.
#pragma once

#include "platform/errors.h"

namespace pixolan {

// The exception for all errors that the library raises itself. Its text is English and never translated.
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
    pxerUnexpected = 11, // code: a number of five digits for the place that raises it
    pxerVectUnavailable = 12
};

// Returns the text of a standard error, for an EPXException. Some kinds ignore `code`; an unknown kind gives
// the text of pxerUnexpected.
QString FormatPXError(int kind, int code = 999);

}
