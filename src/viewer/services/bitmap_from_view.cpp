// TPXBitmap: a rectangle of what a view shows.
#include "bitmap/pxxBitmaps.h"
#include "viewer/pxview.h"

namespace pixolan {

void TPXBitmap::AssignRect(TPXView& source, const TRect& sourceRect, bool assignParams) {
    if (const TPXBitmap* image = source.GetPXBitmap())
        AssignRect(*image, sourceRect, assignParams);
}

}
