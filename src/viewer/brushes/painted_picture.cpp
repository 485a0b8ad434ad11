/*
 * Translates between a picture of any pixel format and px24RGB pixels with a separate alpha
 * channel. Reading goes through ReadColors and ReadAlpha, which hide where the picture keeps its
 * transparency; ReadAreaBefore then lays the pixels saved in the patch over the current ones.
 * WriteArea saves and restores the area before it writes, so that new pixels are compared with the
 * original ones. Colours go before alpha, because WriteColors still needs the old alpha to
 * recognise hidden pixels.
 */
#include "viewer/brushes/painted_picture.h"

#include <algorithm>
#include <vector>

#include <QScopedValueRollback>

#include "foundation/pxsettings.h"
#include "processing/convert/color_reduction.h"
#include "processing/rows/allocation.h"

namespace pixolan {

namespace {

void WritePixel(TPXBitmap& picture, int x, int y, TRGB color) {
    if (picture.PixelFormat() == px1g) {
        picture.SetPixels_px1g(x, y, PXGlobalSettings().RGBToGray(color) >= 128);
    } else if (picture.PixelFormat() == px32RGB) {
        // The alpha in the pixel stays, as WriteAlpha sets it afterwards.
        TRGBA& pixel = picture.Row<TRGBA>(y)[x];
        pixel = {color.b, color.g, color.r, pixel.a};
    } else {
        picture.SetPixels(x, y, color);
    }
}

void WriteColors(TPXBitmap& picture, TPoint place, const TPXBitmap& pixels) {
    const int width = pixels.Width();
    const TPXBitmap* alpha = pixels.AlphaChannelOpt();
    const bool isOpaque = !picture.HasAlphaChannel() && picture.AlphaLocation() != iaRGBA;
    std::unique_ptr<TPXBitmap> indexes;
    // The whole area is matched to the palette at once, on a copy. The loop below then takes over
    // just the indexes of pixels that have changed.
    if (picture.PixelFormat() == px8p) {
        indexes = CopyPixelsOf(pixels);
        MatchPixelFormat(*indexes, picture, false);
    }
    std::vector<TRGB> old(static_cast<size_t>(width));
    std::vector<uint8_t> oldAlpha(old.size());
    for (int y = 0; y < pixels.Height(); ++y) {
        const TPoint start{place.X, place.Y + y};
        const TRGB* row = pixels.Row<TRGB>(y);
        if (isOpaque && picture.PixelFormat() == px24RGB) {
            std::copy_n(row, width, picture.Row<TRGB>(start.Y) + start.X);
            continue;
        }
        ReadColors(picture, start, width, old.data());
        ReadAlpha(picture, start, width, oldAlpha.data());
        for (int x = 0; x < width; ++x) {
            // A pixel that is fully transparent before and after keeps its hidden colour. Without
            // new alpha, the old one alone decides. Equal colours are skipped too, so a palette
            // that holds a colour twice keeps the index it had.
            const bool isHidden = oldAlpha[size_t(x)] == 0 && (!alpha || alpha->Scanline(y)[x] == 0);
            if (isHidden || row[x] == old[size_t(x)])
                continue;
            if (indexes)
                picture.Scanline(start.Y)[start.X + x] = indexes->Scanline(y)[x];
            else
                WritePixel(picture, start.X + x, start.Y, row[x]);
        }
    }
}

// An opaque picture gets an alpha channel only when it needs one.
void WriteAlpha(TPXBitmap& picture, TPoint place, const TPXBitmap& alpha) {
    const int width = alpha.Width();
    std::vector<uint8_t> old(static_cast<size_t>(width));
    bool changed = false, transparent = false;
    for (int y = 0; y < alpha.Height(); ++y) {
        const uint8_t* row = alpha.Scanline(y);
        ReadAlpha(picture, {place.X, place.Y + y}, width, old.data());
        // An opaque picture reads as 255 throughout, so writing opaque rows ends here and creates
        // no channel.
        if (std::equal(old.begin(), old.end(), row))
            continue;
        changed = true;
        transparent = transparent || *std::min_element(row, row + width) < 255;
        if (picture.AlphaLocation() == iaRGBA)
            for (int x = 0; x < width; ++x)
                picture.Row<TRGBA>(place.Y + y)[place.X + x].a = row[x];
        else
            std::copy_n(row, width, picture.AlphaChannel()->Scanline(place.Y + y) + place.X);
    }
    // One written value below 255 settles that the channel isn't full. Otherwise SyncFull has to
    // look, as transparent pixels may remain outside the area.
    if (TPXBitmap* channel = picture.AlphaChannelOpt(); channel && changed)
        channel->SetFull(!transparent && channel->SyncFull());
}

}

void ReadColors(const TPXBitmap& picture, TPoint start, int count, TRGB* colors) {
    if (picture.PixelFormat() == px24RGB)
        std::copy_n(reinterpret_cast<const TRGB*>(picture.GetSegment(start.Y, start.X, count)), count,
                    colors);
    else
        for (int i = 0; i < count; ++i)
            colors[i] = picture.Pixels(start.X + i, start.Y);
}

void ReadAlpha(const TPXBitmap& picture, TPoint start, int count, uint8_t* alpha) {
    if (picture.AlphaLocation() == iaRGBA)
        for (int i = 0; i < count; ++i)
            alpha[i] = picture.Pixels_px32RGB(start.X + i, start.Y).a;
    else if (const TPXBitmap* channel = picture.AlphaChannelOpt())
        std::copy_n(channel->GetSegment(start.Y, start.X, count), count, alpha);
    else
        std::fill_n(alpha, count, 255);
}

std::unique_ptr<TPXBitmap> ReadArea(const TPXBitmap& picture, const TRect& area) {
    auto pixels = NewBitmap(area.Width(), area.Height(), px24RGB);
    TPXBitmap& alpha = *pixels->AlphaChannel();
    for (int y = area.Top; y < area.Bottom; ++y) {
        ReadColors(picture, {area.Left, y}, area.Width(), pixels->Row<TRGB>(y - area.Top));
        ReadAlpha(picture, {area.Left, y}, area.Width(), alpha.Scanline(y - area.Top));
    }
    // The rows were filled directly, so the channel's full state has to be brought up to date.
    alpha.SyncFull();
    return pixels;
}

std::unique_ptr<TPXBitmap> ReadAreaBefore(const TPXBitmap& picture, const TImagePatch& before,
                                          const TRect& area) {
    std::unique_ptr<TPXBitmap> pixels = ReadArea(picture, area);
    before.ForEachPiece(area, [&](const TPXBitmap& piece, const TRect& place) {
        // A piece may stick out of the area, and each has its own origin. With a piece from column
        // 64 and an area from column 100, reading starts at column 36 of the piece and goes to
        // column 0 of the result.
        const TRect part = Intersection(place, area);
        const std::unique_ptr<TPXBitmap> old =
            ReadArea(piece, {part.Left - place.Left, part.Top - place.Top, part.Right - place.Left,
                             part.Bottom - place.Top});
        old->CopyRectTo(*pixels, 0, 0, part.Left - area.Left, part.Top - area.Top, part.Width(),
                        part.Height(), true);
    });
    pixels->AlphaChannel()->SyncFull();
    return pixels;
}

void WriteArea(TPXBitmap& picture, TImagePatch& before, TPoint place, const TPXBitmap& pixels) {
    // Takes the handler away until the method ends, even by an exception. The call of Changed at
    // the end therefore reaches no handler.
    const QScopedValueRollback silent(picture.OnChanged, {});
    const TRect area = Bounds(place.X, place.Y, pixels.Width(), pixels.Height());
    // The area has to be saved before anything in it changes. Putting it back removes what earlier
    // calls of the same stroke have written.
    before.Keep(picture, area);
    before.PutBack(picture, area);
    WriteColors(picture, place, pixels);
    if (const TPXBitmap* alpha = pixels.AlphaChannelOpt())
        WriteAlpha(picture, place, *alpha);
    picture.Changed();
}

}
