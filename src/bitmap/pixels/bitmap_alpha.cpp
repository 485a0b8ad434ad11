/*
 * Manages the opacity of a bitmap, which is held either in a separate px8g channel or in the
 * fourth bytes of px32RGB pixels. SetAlphaLocation switches between the two and leaves the copying
 * of values to SynchronizeRGBA. GetAlphaChannel goes through that switch, so merely asking for the
 * channel can move the opacity out of the pixels. SyncFull recomputes fFull, the flag by which a
 * completely opaque channel is recognised.
 */
#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/storage/bits.h"
#include "foundation/tasks/occupancy.h"

namespace pixolan {

// The new channel is filled with 255, so it is opaque. A width or height of 0 gives an empty px8g
// channel, while a failed allocation throws.
std::unique_ptr<TPXBitmap> TPXBitmap::CreateAsAlphaChannel(int width, int height, TPXLocation location) {
    auto channel = std::make_unique<TPXBitmap>();
    channel->fIsAlpha = true;
    channel->fLocation = location == pxTBitmap ? pxMemory : location;
    channel->fPixelFormat = px8g;
    if (width > 0 && height > 0 && !channel->Allocate(width, height, px8g, 255))
        throw std::bad_alloc();
    channel->fModified = false;
    return channel;
}

// Creates an opaque channel on first use, and the bitmap keeps ownership. A bitmap that is itself
// an alpha channel gets none, so the result can be null.
TPXBitmap* TPXBitmap::GetAlphaChannel() {
    SetAlphaLocation(iaAlphaChannel);
    if (!fAlphaChannel && !fIsAlpha) {
        fAlphaChannel = CreateAsAlphaChannel(Width(), Height(), fLocation);
        fAlphaChannel->SetOrigin(fOrigin);
    }
    return fAlphaChannel.get();
}

// A channel that already fits is returned without an owner, so that pointer is valid only while
// this bitmap keeps its channel. Otherwise the caller owns a fitted copy and the stored channel
// stays as it is.
std::shared_ptr<const TPXBitmap> TPXBitmap::FittedAlphaChannel() const {
    const TPXBitmap* channel = AlphaChannelOpt();
    if (!channel || channel->IsSize(Width(), Height(), px8g))
        return {std::shared_ptr<void>(), channel}; // borrowed
    auto copy = std::make_shared<TPXBitmap>(*channel);
    copy->SetPixelFormat(px8g);
    copy->Resample(Width(), Height(), rfBicubic);
    return copy;
}

// Validation can destroy the channel, so pointers obtained earlier must not be used after it.
bool TPXBitmap::HasAlphaChannel(bool validate) {
    // An operation that is working on the bitmap may still need the channel, even if it is fully opaque.
    if (validate && fAlphaChannel && !IsRefused(this) && fAlphaChannel->SyncFull())
        fAlphaChannel.reset();
    return HasAlphaChannel();
}

void TPXBitmap::ReplaceAlphaChannel(std::unique_ptr<TPXBitmap> value) {
    if (fIsAlpha)
        return;
    CheckFree(this);
    fAlphaChannel = std::move(value);
    if (fAlphaChannel)
        fAlphaChannel->fIsAlpha = true;
    Changed();
}

std::unique_ptr<TPXBitmap> TPXBitmap::DetachAlphaChannel(bool createIfNotExists) {
    CheckFree(this);
    if (createIfNotExists)
        AlphaChannel();
    std::unique_ptr<TPXBitmap> channel = std::move(fAlphaChannel);
    if (channel)
        Changed();
    return channel;
}

void TPXBitmap::RemoveAlphaChannel(bool merge, TColor backgroundColor) {
    if (fIsAlpha || !fAlphaChannel)
        return;
    CheckFree(this);
    // Merging needs the opacity, so it has to come before the channel is destroyed.
    if (merge)
        ComposeOnto(backgroundColor);
    fAlphaChannel.reset();
    Changed();
}

// Both limits are included: 0 and 0 recolour just the fully transparent pixels. Formats other than
// px24RGB are left alone.
void TPXBitmap::SetColorFromAlpha(int minAlpha, int maxAlpha, TRGB color) {
    if (PixelFormat() != px24RGB || !fAlphaChannel)
        return;
    const TPXBitmap& channel = fAlphaChannel->GetAtSize(fWidth, fHeight, px8g);
    for (int y = 0; y < fHeight; ++y) {
        TRGB* pixels = Row<TRGB>(y);
        const uint8_t* alpha = channel.Scanline(y);
        for (int x = 0; x < fWidth; ++x)
            if (alpha[x] >= minAlpha && alpha[x] <= maxAlpha)
                pixels[x] = color;
    }
}

void TPXBitmap::SetColorFromAlpha(int minAlpha, int maxAlpha, TColor color) {
    SetColorFromAlpha(minAlpha, maxAlpha, ColorToTRGB(color));
}

void TPXBitmap::SyncAlphaChannel(bool antiAlias, bool clearHiddenContent) {
    if (fIsAlpha)
        return;
    if (fAlphaChannel || AlphaLocation() == iaRGBA) {
        TPXBitmap& channel = *AlphaChannel();
        channel.SetPixelFormat(px8g);
        if (!channel.IsSize(Width(), Height()))
            channel.Resample(Width(), Height(), antiAlias ? rfBicubic : rfNone);
        // The resampling may have changed the values, so the flag is computed after it.
        channel.SyncFull();
        if (clearHiddenContent)
            SetColorFromAlpha(0, 0, TRGB{});
    } else if (!clearHiddenContent) {
        AlphaChannel();
    }
}

void TPXBitmap::SetAlphaLocation(TPXAlphaLocation value) {
    if (fIsAlpha || value == AlphaLocation())
        return;
    if (value == iaAlphaChannel) {
        SynchronizeRGBA(true, false);
    } else {
        // The pixels need their fourth bytes before the opacity can be written into them.
        SetPixelFormat(px32RGB);
        if (fAlphaChannel && !fAlphaChannel->SyncFull())
            SynchronizeRGBA(false, false);
    }
    fAlphaLocation = value;
}

void TPXBitmap::SynchronizeRGBA(bool rgbaToAlpha, bool updatePixelFormat) {
    if (fIsAlpha)
        return;
    CheckFree(this);
    if (rgbaToAlpha && PixelFormat() == px32RGB) {
        // Set before the call of SetPixelFormat below, whose own SetAlphaLocation then finds
        // nothing to do instead of coming back here.
        fAlphaLocation = iaAlphaChannel;
        if (!fAlphaChannel || !fAlphaChannel->IsSize(Width(), Height(), px8g))
            fAlphaChannel = CreateAsAlphaChannel(Width(), Height(), fLocation);
        bool isOpaque = true;
        for (int y = 0; y < fHeight; ++y) {
            const TRGBA* pixels = Row<TRGBA>(y);
            uint8_t* alpha = fAlphaChannel->Scanline(y);
            for (int x = 0; x < fWidth; ++x) {
                alpha[x] = pixels[x].a;
                // Collected during the copy, which saves a second pass by SyncFull.
                isOpaque &= alpha[x] == 255;
            }
        }
        fAlphaChannel->fFull = isOpaque;
        if (updatePixelFormat)
            SetPixelFormat(px24RGB);
    } else if (!rgbaToAlpha) {
        if (updatePixelFormat)
            SetPixelFormat(px32RGB);
        if (PixelFormat() == px32RGB) {
            if (!fAlphaChannel)
                fAlphaChannel = CreateAsAlphaChannel(Width(), Height(), fLocation);
            const TPXBitmap& channel = fAlphaChannel->GetAtSize(fWidth, fHeight, px8g);
            for (int y = 0; y < fHeight; ++y) {
                TRGBA* pixels = Row<TRGBA>(y);
                const uint8_t* alpha = channel.Scanline(y);
                for (int x = 0; x < fWidth; ++x)
                    pixels[x].a = alpha[x];
            }
        }
    }
    Changed();
}

bool TPXBitmap::SyncFull() {
    int64_t bytes = CalcRowLength(Width(), BitCount(), 8);
    // An empty bitmap doesn't count as full. The flag also ends the loop at the first row with a
    // byte below 255.
    fFull = !IsEmpty();
    for (int y = 0; y < fHeight && fFull; ++y) {
        const uint8_t* row = Scanline(y);
        fFull = std::all_of(row, row + bytes, [](uint8_t byte) { return byte == 255; });
    }
    return fFull;
}

}
