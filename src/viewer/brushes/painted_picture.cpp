#include "viewer/brushes/painted_picture.h"

#include <algorithm>
#include <vector>

#include "foundation/pxsettings.h"
#include "processing/rows/allocation.h"

namespace pixolan {

namespace {

void WritePixel(TPXBitmap& picture, int x, int y, TRGB color) {
    if (picture.PixelFormat() == px1g) {
        picture.SetPixels_px1g(x, y, PXGlobalSettings().RGBToGray(color) >= 128);
    } else if (picture.PixelFormat() == px32RGB) {
        TRGBA& pixel = picture.Row<TRGBA>(y)[x];
        pixel = {color.b, color.g, color.r, pixel.a};
    } else {
        picture.SetPixels(x, y, color);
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
    alpha.SyncFull();
    return pixels;
}

void TPictureChanges::Keep(const TPXBitmap& picture, const TRect& area) {
    if (fWithPalette)
        return;
    if (fTiles.empty())
        fHadAlpha = picture.HasAlphaChannel();
    for (int top = area.Top / TileSize * TileSize; top < area.Bottom; top += TileSize)
        for (int left = area.Left / TileSize * TileSize; left < area.Right; left += TileSize)
            if (std::unique_ptr<TPXBitmap>& tile = fTiles[{left, top}]; !tile) {
                tile = std::make_unique<TPXBitmap>();
                tile->AssignRect(picture,
                                 {left, top, std::min(left + TileSize, picture.Width()) - 1,
                                  std::min(top + TileSize, picture.Height()) - 1},
                                 false);
            }
}

void TPictureChanges::Write(TPXBitmap& picture, TPoint place, const TPXBitmap& pixels) {
    WriteColors(picture, place, pixels);
    if (const TPXBitmap* alpha = pixels.AlphaChannelOpt())
        WriteAlpha(picture, place, *alpha);
    picture.Changed();
}

void TPictureChanges::WriteColors(TPXBitmap& picture, TPoint place, const TPXBitmap& pixels) {
    for (int y = 0; y < pixels.Height(); ++y) {
        const TRGB* row = pixels.Row<TRGB>(y);
        if (picture.PixelFormat() == px24RGB) {
            std::copy_n(row, pixels.Width(), picture.Row<TRGB>(place.Y + y) + place.X);
            continue;
        }
        for (int x = 0; x < pixels.Width(); ++x) {
            if (row[x] == picture.Pixels(place.X + x, place.Y + y))
                continue;
            if (picture.PixelFormat() == px8p) {
                fWithPalette = std::make_unique<TPXBitmap>(picture);
                picture.SetPixelFormat(px24RGB);
            }
            WritePixel(picture, place.X + x, place.Y + y, row[x]);
        }
    }
}

void TPictureChanges::Finish(TPXBitmap& picture) {
    if (std::exchange(fWithPalette, nullptr))
        picture.SetPixelFormat(px8p);
    fTiles.clear();
}

bool TPictureChanges::Revert(TPXBitmap& picture) {
    if (fTiles.empty())
        return false;
    if (fWithPalette)
        picture.AssignEx(*std::exchange(fWithPalette, nullptr), false);
    for (const auto& [place, tile] : std::exchange(fTiles, {}))
        tile->CopyRectTo(picture, 0, 0, place.first, place.second, tile->Width(), tile->Height(), true);
    if (!fHadAlpha)
        picture.RemoveAlphaChannel();
    else if (TPXBitmap* channel = picture.AlphaChannelOpt())
        channel->SyncFull();
    return true;
}

}
