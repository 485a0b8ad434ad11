#include "bitmap/pxxBitmaps.h"
#include "processing/tone/hue_saturation.h"
#include "processing/tone/tone.h"

namespace pixolan {

static TPercentEvent Report(TPXBitmap& bitmap) {
    if (!bitmap.OnProgress)
        return {};
    return [&bitmap](int percent) { bitmap.OnProgress(&bitmap, percent); };
}

void TPXBitmap::Negative() {
    Negative({});
}

void TPXBitmap::Negative(TPXChannels channels) {
    InvertBitmapColors(*this, {0, 0, Width(), Height()}, channels, Report(*this));
    SyncFull();
    Changed();
}

void TPXBitmap::ConvertToGray() {
    ConvertRectToGray(*this, {0, 0, Width(), Height()}, Report(*this));
    Changed();
}

}
