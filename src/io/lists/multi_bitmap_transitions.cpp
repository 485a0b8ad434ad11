// Inserts frames that lead from one image to the next.
#include "bitmap/lists/multi_bitmap.h"
#include "processing/pixolanproc.h"
#include "processing/transitions/transitions.h"

namespace pixolan {

// Puts the frames in front of entry idx, leading from the image before it to the image at idx. At
// index 0 there is no start image and at Count() no end image, so the bitmap for that side stays
// empty.
void TPXCustomMultiBitmap::InsertTransitionFrames(int idx, int frameCount, TPXTransitionType effect,
                                                  const TTransitionFrames& frames,
                                                  const TPXTransitionParams* params) {
    if (IsVirtual() || frameCount < 1)
        return;
    // An empty list is refused even for index 0, so isFirst and isLast can't both be true below.
    if (idx < 0 || idx > Count() || Count() == 0)
        throw EPXException(QStringLiteral("Index out of bounds (%1)").arg(idx));
    const bool panZoom = effect == pxttPanZoom, isFirst = idx == 0, isLast = idx == Count();
    if (isFirst && panZoom)
        throw EPXException(QStringLiteral("Invalid index for pxttPanZoom"));

    TPixolanProc proc;
    TPXBitmap from, to;
    if (!isFirst)
        CopyToPXBitmap(idx - 1, from);
    if (!isLast && !panZoom)
        CopyToPXBitmap(idx, to);
    // An empty bitmap becomes a frame of the background colour.
    proc.PrepareTransitionBitmaps(&from, &to, effect,
                                  {frames.StartRect,
                                   frames.EndRect,
                                   frames.RectMaintainAspectRatio,
                                   {frames.Width, frames.Height},
                                   frames.StretchSmall,
                                   frames.BackgroundColor,
                                   frames.ResamplingFilter},
                                  params ? *params : TPXTransitionParams());

    // If no image of the list shows the start or the end, it is one of the frames.
    const int withStart = isFirst || panZoom, withEnd = isLast || panZoom;
    // Four frames between two images get the step 100 / 5 = 20 and stand at 20, 40, 60 and 80. At
    // index 0 the step is 100 / 4 = 25, from 0 to 75; for pxttPanZoom it is 100 / 3, from 0 to
    // 100. A single pan frame would divide by 0 without the lower limit of 1.
    const double step = 100.0 / std::max<int64_t>(int64_t(frameCount) - withStart - withEnd + 1, 1);
    TPXBitmap frame;
    for (int i = 0; i < frameCount; ++i) {
        proc.CreateTransitionBitmap(float((i + 1 - withStart) * step), frame);
        // Each insertion moves the later entries up by one, so idx + i keeps the frames in order.
        InsertImage(idx + i, frame);
    }
}

void TPXCustomMultiBitmap::InsertTransitionFrames(int idx, int frameCount, TPXTransitionType effect,
                                                  const TTransitionFrames& frames, int smoothing,
                                                  TPXTransitionTiming timing) {
    const TPXTransitionParams params{timing, smoothing, frames.ResamplingFilter};
    InsertTransitionFrames(idx, frameCount, effect, frames, &params);
}

}
