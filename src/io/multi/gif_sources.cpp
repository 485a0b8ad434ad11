/*
 * Decides for frames of stored GIF files whether their blocks can be taken over, and draws those
 * that can't. All methods share one record per file in fSources, with its content, composition and
 * work budget. ContentFor reads the content only when it creates that record, so it has to be the
 * first call for a file. The composition only moves forward, so frames are asked for in rising
 * order.
 */
#include "io/multi/gif_sources.h"

#include "codecs/guard.h"
#include "params/io_params.h"

namespace pixolan {

// Whether the caller has set how the frame is to be written
static bool HasFormOfCaller(const TIOParams& params, const TGifFrameBlocks& stored) {
    constexpr int FlagsAt = 9, Interlaced = 0x40;
    using F = TIOFileForm;
    return params.WantedByCaller(&F::GIF_XPos) != 0 || params.WantedByCaller(&F::GIF_YPos) != 0 ||
           params.WantedByCaller(&F::GIF_FlagTranspColor) || params.GIF_RAWLoad ||
           params.GIF_Interlaced != bool(stored.Image[FlagsAt] & Interlaced) || params.IsDepthSetByCaller() ||
           params.PixelHeightOnScreen() != 1;
}

const TGifContent* TGifSources::ContentFor(const TStoredGIFFrame& frame, const TIOParams& params,
                                           TSize screen) {
    const auto [source, isNew] = fSources.try_emplace(frame.File);
    std::optional<TGifContent>& content = source->second.Content;
    if (isNew)
        content = frame.File->Content();
    // The blocks stay only if the screen is exactly the least one of the content and the caller
    // wants no other form.
    const bool mayStay = content && frame.Index < std::ssize(content->Frames) &&
                         content->LeastScreen == screen &&
                         !HasFormOfCaller(params, content->Frames[size_t(frame.Index)]);
    return mayStay ? &*content : nullptr;
}

const TPXBitmap* TGifSources::GroundOf(const TStoredGIFFrame& frame, const TGoesOn& goesOn) {
    std::optional<TGIFComposition>& drawn = fSources[frame.File].Drawn;
    TIOParams read;
    // If drawn->Index is 5, frame 5 gives null, as its ground has been drawn over; frame 6 can
    // still be served.
    const bool isDrawn =
        (!drawn || frame.Index > drawn->Index) && frame.File->DrawUpTo(frame.Index - 1, drawn, read, goesOn);
    return isDrawn ? &drawn->Composer.Ground() : nullptr;
}

bool TGifSources::Draw(const TStoredGIFFrame& frame, TPXBitmap& below, TPXBitmap& shown, TIOParams& params,
                       const TGoesOn& goesOn) {
    std::optional<TGIFComposition>& drawn = fSources[frame.File].Drawn;
    bool isDrawn = frame.File->DrawUpTo(frame.Index - 1, drawn, params, goesOn);
    if (isDrawn) {
        // Copied before the next step, which draws the frame itself into the same composition.
        below.AssignEx(drawn->Composer.Ground(), false);
        isDrawn = frame.File->DrawUpTo(frame.Index, drawn, params, goesOn);
    }
    if (isDrawn)
        shown.AssignEx(drawn->Composer.Picture(), false);
    else if (goesOn())
        throw EImageDataError("GIF", "a frame before the changed one can't be read");
    return isDrawn;
}

void TGifSources::TakeWorkFor(const TStoredGIFFrame& frame, TSize screen) {
    // Twenty million take a second. A real film has far more bytes for its pixels.
    constexpr TDocumentCost redrawnPixels{60e6, 200};
    std::optional<TWorkBudget>& work = fSources[frame.File].Work;
    if (!work)
        work.emplace(redrawnPixels, frame.File->Size());
    // Widened before multiplying: 50000 x 50000 pixels are 2.5 billion, too many for 32 bits.
    work->Take(int64_t(screen.Width) * screen.Height);
}

}
