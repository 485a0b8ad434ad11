// TPixolanProc: the frames of a transition, one by one.
#include "foundation/geometry/fitting.h"
#include "platform/graphics/bitmap.h"
#include "processing/pixolanproc.h"
#include "processing/transitions/transitions.h"

namespace pixolan {

// Centres the picture on a new frame filled with the background. An empty picture gives a plain
// frame. If the space left over is odd, the additional pixel goes to the right or bottom.
std::unique_ptr<TPXBitmap> PictureInFrame(const TPXBitmap& picture, TSize size, TColor background,
                                          bool canStretch, TResampleFilter filter) {
    auto frame = std::make_unique<TPXBitmap>(size.Width, size.Height, ColorToRGB(background));
    if (picture.IsEmpty() || frame->IsEmpty())
        return frame;
    const TSize fitted = CalcFitSize({picture.Width(), picture.Height()}, size, false, canStretch);
    TPXRenderOptions options;
    // A picture that already has the fitted size is drawn without resampling.
    options.Filter = picture.IsSize(fitted.Width, fitted.Height) ? rfNone : filter;
    picture.RenderToTPXBitmap(
        *frame,
        {(size.Width - fitted.Width) / 2, (size.Height - fitted.Height) / 2, fitted.Width, fitted.Height},
        {0, 0, picture.Width(), picture.Height()}, options);
    return frame;
}

void TPixolanProc::PrepareTransitionBitmaps(const TPXBitmap* start, const TPXBitmap* end,
                                            TPXTransitionType effect, const TTransitionImages& images,
                                            const TPXTransitionParams& params) {
    const bool panZoom = effect == pxttPanZoom;
    if (!start)
        throw EPXException("StartBitmap not assigned");
    if (!end && !panZoom)
        throw EPXException("EndBitmap not assigned");
    // Panning and zooming happen within one picture, so `end` is replaced even if the caller
    // passed one.
    if (panZoom)
        end = start;
    TSize size = images.Size;
    // Without a usable size, the larger width and the larger height are taken separately: 800 x
    // 600 and 600 x 900 give 800 x 900.
    if (size.Width < 1 || size.Height < 1)
        size = {std::max(start->Width(), end->Width()), std::max(start->Height(), end->Height())};
    if (size.Width < 1 || size.Height < 1)
        throw EPXException("StartBitmap is empty");

    // The engine is set up apart and handed over in the last step, so a failure on the way keeps
    // the transition prepared before.
    auto engine = std::make_shared<TPXTransitionEffects>();
    engine->Transition = effect;
    engine->Params = params;
    engine->Background = images.Background == pxBackgroundColor ? Background() : images.Background;
    // Both rectangles refer to the start picture, and an empty one stands for all of it. The
    // second check for emptiness keeps an empty picture away from the aspect calculation.
    const auto seen = [&](const TRect& given) {
        const TSize full{start->Width(), start->Height()};
        const TRect rect = given.IsEmpty() ? TRect{0, 0, full.Width, full.Height} : given;
        return images.MaintainAspectRatio && !rect.IsEmpty() ? AdjustRectToAspect(rect, full, size, amOutside)
                                                             : rect;
    };
    engine->StartRect = seen(images.StartRect);
    engine->EndRect = seen(images.EndRect);
    const auto framed = [&](const TPXBitmap& picture) {
        return PictureInFrame(picture, size, engine->Background, images.StretchSmall, images.Filter);
    };
    // `framed` reads the background from the engine, so that must be set by now. Both frames are
    // destroyed at the end of this statement.
    engine->PrepareBitmap(*framed(*start), *framed(*end));
    // The zoom also gets the picture in its own size, as the frames are already scaled to `size`.
    if (panZoom)
        engine->SetFullImage(*start);
    fTransition = std::move(engine);
}

void TPixolanProc::PrepareTransitionBitmaps(const TPXBitmap* start, const TPXBitmap* end,
                                            TPXTransitionType effect, const TTransitionImages& images,
                                            int smoothing, TPXTransitionTiming timing) {
    PrepareTransitionBitmaps(start, end, effect, images,
                             TPXTransitionParams{timing, smoothing, images.Filter});
}

void TPixolanProc::PrepareTransitionBitmapsEx(TBitmap* start, TBitmap* end, TPXTransitionType effect,
                                              const TTransitionImages& images, int smoothing,
                                              TPXTransitionTiming timing) {
    // A missing bitmap stays null, so the checks in PrepareTransitionBitmaps report it. The copies
    // live until that call returns.
    const auto copy = [](TBitmap* bitmap) { return bitmap ? std::make_unique<TPXBitmap>(*bitmap) : nullptr; };
    PrepareTransitionBitmaps(copy(start).get(), copy(end).get(), effect, images, smoothing, timing);
}

void TPixolanProc::CreateTransitionBitmap(float progress, TPXBitmap& target) {
    if (!fTransition)
        throw EPXException("Transition has not been prepared!");
    fTransition->CreateBitmap(progress, target);
    // The owner is told only after the frame has been drawn.
    target.UpdateOwner(pxurImageEdited);
}

void TPixolanProc::CreateTransitionBitmap(float progress, TBitmap& target) {
    // The frame is made in a bitmap of its own, so `target` is untouched if no transition has been
    // prepared.
    TPXBitmap frame;
    CreateTransitionBitmap(progress, frame);
    frame.CopyToTBitmap(target);
}

}
