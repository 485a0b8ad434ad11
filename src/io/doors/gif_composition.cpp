/*
 * Builds up an animation picture by drawing each frame over what the earlier ones left. What a
 * frame wants done after it was shown is only noted in fLast and fLastRect, and carried out when
 * the next frame arrives or Ground() is called, so Picture() shows the last frame until then.
 * TGIFComposer::Add therefore has a fixed order: remove the last frame, enlarge the picture, save
 * what will be covered, draw. TGIFComposition wraps this with a work limit and remembers the
 * deepest pixel format for Show.
 */
#include "io/doors/gif_composition.h"

#include <algorithm>
#include <new>

#include "bitmap/mask/mask.h"
#include "codecs/guard.h"
#include "params/io_params.h"
#include "platform/budget.h"
#include "platform/text/text.h"
#include "processing/convert/bilevel.h"

namespace pixolan {

// Right and Bottom are exclusive. The pixels still get a colour under their zero alpha, so code
// that ignores the alpha sees the background.
static void FillTransparent(TPXBitmap& picture, const TRect& rect, TRGB color) {
    for (int y = rect.Top; y < rect.Bottom; ++y) {
        std::fill_n(picture.Row<TRGB>(y) + rect.Left, rect.Width(), color);
        std::fill_n(picture.AlphaChannel()->Scanline(y) + rect.Left, rect.Width(), uint8_t(0));
    }
}

// fRestore holds just the covered rectangle, so it is copied from its own corner 0, 0 back to the
// place of the frame. Other actions leave the picture as it is.
void TGIFComposer::DisposeOfLast() {
    if (fLast.Action == ioGIF_RestorePrev)
        fRestore.CopyRectTo(fPicture, 0, 0, fLastRect.Left, fLastRect.Top, fLastRect.Width(),
                            fLastRect.Height(), true); // empty for a frame outside the picture
    else if (fLast.Action == ioGIF_DrawBackground)
        FillTransparent(fPicture, fLastRect, fLast.Background);
}

const TPXBitmap& TGIFComposer::Ground() {
    if (!fPicture.IsEmpty())
        DisposeOfLast();
    // The removal is done, so the next Add must not repeat it. Until then Picture() returns this
    // ground too, no longer the last frame.
    fLast.Action = ioGIF_None;
    return fPicture;
}

// Never shrinks: a 100 x 50 picture asked for 80 x 60 becomes 100 x 60. The old pixels keep their
// place at the top left, and the new space is transparent.
void TGIFComposer::Enlarge(int width, int height, TRGB background, int64_t dataBytes) {
    if (width <= fPicture.Width() && height <= fPicture.Height())
        return;
    TPXBitmap larger;
    AllocateImage(larger, "GIF", std::max(width, fPicture.Width()), std::max(height, fPicture.Height()),
                  px24RGB, {dataBytes, 8}); // a byte in the file for each pixel
    FillTransparent(larger, {0, 0, larger.Width(), larger.Height()}, background);
    larger.AlphaChannel()->SetFull(false);
    if (!fPicture.IsEmpty())
        fPicture.CopyRectTo(larger, 0, 0, 0, 0, fPicture.Width(), fPicture.Height(), true);
    larger.SwitchTo(fPicture);
}

void TGIFComposer::Add(TPXBitmap& frame, const TGIFFrame& place, int64_t dataBytes) {
    if (!fPicture.IsEmpty())
        DisposeOfLast();
    // The position of the frame isn't counted. On a picture 100 pixels wide, a frame of width 100
    // at X = 10 covers columns 10 to 99, and its last 10 columns are cut off by the intersection
    // below.
    Enlarge(std::max(place.ScreenWidth, frame.Width()), std::max(place.ScreenHeight, frame.Height()),
            place.Background, dataBytes);
    frame.SetPixelFormat(px24RGB);
    const TPXBitmap* frameAlpha = frame.AlphaChannelOpt();
    TPXBitmap& alpha = *fPicture.AlphaChannel();
    const TRect covered = Intersection(Bounds(place.X, place.Y, frame.Width(), frame.Height()),
                                       {0, 0, fPicture.Width(), fPicture.Height()});
    // Copied after the previous frame was removed, so that a series of vanishing frames doesn't pile up.
    if (place.Action == ioGIF_RestorePrev && !covered.IsEmpty()) {
        // Reuses the memory of the last copy, as getting new memory takes longer than copying.
        if (!fRestore.IsSize(covered.Width(), covered.Height(), px24RGB) &&
            !fRestore.Allocate(covered.Width(), covered.Height(), px24RGB))
            throw std::bad_alloc();
        fPicture.CopyRectTo(fRestore, covered.Left, covered.Top, 0, 0, covered.Width(), covered.Height(),
                            true);
    }
    fLast = place;
    fLastRect = covered;
    for (int y = fLastRect.Top; y < fLastRect.Bottom; ++y) {
        // Shifted by the position, so that one x serves both the frame and the screen: with X =
        // 10, x = 12 reads column 2 of the frame.
        const TRGB* source = frame.Row<TRGB>(y - place.Y) - place.X;
        const uint8_t* sourceAlpha = frameAlpha ? frameAlpha->Scanline(y - place.Y) - place.X : nullptr;
        TRGB* target = fPicture.Row<TRGB>(y);
        uint8_t* targetAlpha = alpha.Scanline(y);
        if (!sourceAlpha) {
            std::copy_n(source + fLastRect.Left, fLastRect.Width(), target + fLastRect.Left);
            std::fill_n(targetAlpha + fLastRect.Left, fLastRect.Width(), 255);
            continue;
        }
        for (int x = fLastRect.Left; x < fLastRect.Right; ++x)
            if (sourceAlpha[x] != 0) {
                target[x] = source[x];
                targetAlpha[x] = 255;
            }
    }
}

void TGIFComposition::Add(TPXBitmap& frame, const TIOParams& params, int64_t dataBytes) {
    // A frame whose data ends after a few bytes can still be as large as the screen, and the last frame needs
    // all frames before it. Complete frames never exceed this limit.
    constexpr TDocumentCost drawnPixels{500e6, ExpansionLZW};
    Drawn += int64_t(frame.Width()) * frame.Height();
    // The budget is new on each call, so it is charged with the total of all frames so far, not
    // with this frame alone. The result is stored before raising, so it can still be seen after
    // the exception.
    IsTooMuch = !TBudget(drawnPixels, dataBytes).Take(Drawn);
    // Index still belongs to the frame before. If it is 3, the frame being added is the fifth when
    // counting from one, hence the + 2.
    if (IsTooMuch)
        throw EImageDataError("GIF",
                              FormatTextDot("the frames before frame %d take too much work for a file of "
                                            "%d bytes",
                                            Index + 2, dataBytes));
    // Has to come before the drawing, which turns the frame into px24RGB and would hide its own
    // format from Show.
    PixelFormat = std::max(PixelFormat, frame.PixelFormat());
    Composer.Add(frame,
                 {params.GIF_XPos, params.GIF_YPos, params.GIF_WinWidth, params.GIF_WinHeight,
                  params.GIF_Action, params.GIF_Background},
                 dataBytes);
    // Counted after the drawing, so if that raises, Index still names the last frame that was
    // drawn completely.
    ++Index;
}

void TGIFComposition::Show(TPXBitmap& picture) const {
    picture.AssignEx(Composer.Picture(), false);
    if (PixelFormat != px1g)
        return picture.SetPixelFormat(PixelFormat);
    // All frames are black and white, so no threshold has to be determined.
    constexpr int middle = 128;
    TPXBitmap bits;
    if (!bits.Allocate(picture.Width(), picture.Height(), px1g))
        throw std::bad_alloc();
    ThresholdToBilevel(picture, bits, middle);
    picture.TakePixels(bits);
}

void TGIFComposition::Describe(TIOParams& params) const {
    params.SetImageIndex(Index);
    DescribeWholeScreen(params, {Composer.Picture().Width(), Composer.Picture().Height()});
}

void DescribeWholeScreen(TIOParams& params, TSize screen) {
    params.GIF_XPos = 0;
    params.GIF_YPos = 0;
    params.GIF_Action = ioGIF_DrawBackground;
    params.Width = screen.Width;
    params.Height = screen.Height;
}

void ReadGIFFrame(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                  int& frameCount, TGifBookmark* bookmark) {
    std::unique_ptr<TPXMask> mask;
    // Only a mask overwrites the alpha below, so a frame without one would otherwise inherit the
    // old transparency.
    bitmap.ReplaceAlphaChannel(nullptr); // of the previous frame
    GifReadStream(stream, &bitmap, params, progress, frameCount, &mask, bookmark);
    if (mask && !bitmap.IsEmpty())
        bitmap.AlphaChannel()->CopyFromTPXMask(mask.get());
}

}
