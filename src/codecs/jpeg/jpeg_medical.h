// The kinds of JPEG that only medical images have. The bitmap gets the samples as they are, unscaled: px8g or
// px24RGB up to 8 bits, else px16g or px48RGB. Damage raises EImageDataError; the rows before it stay.
#pragma once

namespace pixolan {

class TJpegScans;
class TPXBitmap;
struct TProgressRec;

// Both functions return the number of rows, 0 when the caller has stopped the work.

// Three components aren't converted; the first one gets the place of red.
int DicomDecodeLosslessJpeg(TJpegScans& scans, TPXBitmap& bitmap, TProgressRec& progress);
// Decodes sequential data with 12 bits. With `isYCbCr`, the components are converted to red, green and blue.
int DecodeExtendedJpeg(TJpegScans& scans, bool isYCbCr, TPXBitmap& bitmap, TProgressRec& progress);

}
