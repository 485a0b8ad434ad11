/*
 * Inverts the chosen channels of the whole bitmap or turns it gray, in place and with progress
 * reports, and then announces the change through `Changed`.
 */
#include "bitmap/pxxBitmaps.h"
#include "processing/bitmap_methods/bitmap_progress.h"
#include "processing/tone/hue_saturation.h"
#include "processing/tone/tone.h"

namespace pixolan {

void TPXBitmap::Negative() {
    Negative({});
}

void TPXBitmap::Negative(TPXChannels channels) {
    InvertBitmapColors(*this, {0, 0, Width(), Height()}, channels, ReportTo(*this));
    SyncFull();
    Changed();
}

void TPXBitmap::ConvertToGray() {
    ConvertRectToGray(*this, {0, 0, Width(), Height()}, ReportTo(*this));
    Changed();
}

}
