// Whole images from one bitmap to another.
#include <algorithm>
#include <new>

#include "bitmap/color_profile/icc.h"
#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/fitting.h"
#include "foundation/tasks/occupancy.h"
#include "foundation/tasks/thread_pool.h"

namespace pixolan {

// Copies raw bytes, so both bitmaps need the same pixel format. With different sizes only the
// common rows and the shorter row length are copied, which keeps it within both.
static void CopyRows(const TPXBaseBitmap& source, TPXBaseBitmap& target) {
    size_t length = size_t(std::min(source.RowLen(), target.RowLen()));
    for (int y = 0, rows = std::min(source.Height(), target.Height()); y < rows; ++y)
        memcpy(target.Scanline(y), source.Scanline(y), length);
}

// Makes a separate copy, so later changes to one profile don't reach the other. An empty profile
// becomes null.
static void CopyProfile(const std::shared_ptr<TPXICC>& source, std::shared_ptr<TPXICC>& target) {
    target.reset();
    if (source && source->RawLen() > 0) {
        target = std::make_shared<TPXICC>();
        target->Assign(*source);
    }
}

// Returns a copy in a format that a TBitmap has, or null when the source has such a format. Used where the
// pixels have to stay in a caller's TBitmap.
static std::unique_ptr<TPXBitmap> FitForTBitmap(const TPXBitmap& source) {
    const TPXPixelFormat format = source.PixelFormat();
    if (!TPXPixelFormats{px16g, px32f, px48RGB, pxCMYK, pxCIELab}.Has(format))
        return nullptr;
    auto copy = std::make_unique<TPXBitmap>(source);
    // px16g stays grey, and the others become colour.
    copy->SetPixelFormat(format == px16g ? px8g : px24RGB);
    return copy;
}

// Makes this bitmap a full copy, with alpha channel, profile, palette and settings. The channel is
// copied into a local first and put in place only after the pixels. With assignParams the
// parameters are copied too, if the source has them.
void TPXBitmap::AssignEx(const TPXBitmap& source, bool assignParams) {
    if (&source == this || (fLocation == pxTBitmap && source.IsEmpty()))
        return;
    CheckFree(this);
    // The fitted copy has a format for which FitForTBitmap returns null, so this repeats only
    // once.
    if (const auto fitted = fEncapsulatedFromTBitmap ? FitForTBitmap(source) : nullptr)
        return AssignEx(*fitted, assignParams);
    // The source would be destroyed when the channel is replaced below, so a copy stands in for
    // it.
    if (&source == fAlphaChannel.get())
        return AssignEx(TPXBitmap(source), assignParams);
    std::unique_ptr<TPXBitmap> alpha;
    if (const TPXBitmap* channel = fIsAlpha ? nullptr : source.AlphaChannelOpt()) {
        alpha = std::make_unique<TPXBitmap>();
        // As a channel it looks for no channel of its own, so the nested call goes no deeper.
        alpha->fIsAlpha = true;
        alpha->AssignEx(*channel, false);
    }
    // Reuses the memory, since fresh memory costs several times as much as the copying.
    bool hasRoom = IsSize(source.Width(), source.Height(), source.PixelFormat()) &&
                   fBitAlignment == source.fBitAlignment && fOrigin == source.fOrigin && !fStore.IsEmpty() &&
                   !fIsVirtual && !fEncapsulatedFromMemory;
    if (!hasRoom)
        MakeRoomForCopy(source.Layout(), source.fPixelFormat);
    constexpr int64_t bytesForThreads = 2 << 20; // less is copied before other threads have started
    // A px24RGB image of 1000 by 600 has about 1.8 million bytes, less than the limit of 2097152,
    // and is copied by one thread. Virtual sources are computed while being read and also get one
    // thread.
    const bool isAlone = source.IsVirtual() || int64_t(source.RowLen()) * fHeight < bytesForThreads;
    if (fStore.IsEmpty())
        CopyRows(source, *this);
    else if (!source.IsEmpty())
        RunInBandCount(isAlone ? 1 : GetImageProcThreadCount(fWidth, fHeight), fHeight,
                       [&](int, int first, int end) {
                           for (int y = first; y < end; ++y)
                               fStore.WriteRow(y, source.Scanline(y), std::min(fRowLen, source.RowLen()));
                       });
    fFull = source.fFull;
    fAlphaLocation = source.AlphaLocation();

    if (!fIsAlpha)
        fAlphaChannel = std::move(alpha);
    CopyAttributes(source, {0, 0, source.Width(), source.Height()}, assignParams);
    Changed();
}

// Makes `copy`, which shows the part `src`, paint as this image does. The tones are offsets, contrast and
// window.
void TPXBitmap::CarrySettings(TPXBitmap& copy, const TPXRectangle& src, bool withTones) const {
    std::shared_ptr<TPXMask> mask;
    if (fAdjustmentsMask && !fAdjustmentsMask->IsEmpty()) {
        // The mask is moved so that the corner of the part becomes its origin, then cut to the
        // part and scaled to the copy. For a part at x = 100, mask column 130 ends up at 30 before
        // scaling.
        TPXMask inPart;
        inPart.Assign(fAdjustmentsMask.get());
        inPart.TranslateBitmap(-src.x, -src.y, true);
        inPart.Resize(src.width, src.height);
        mask = inPart.CreateResampledMask(copy.Width(), copy.Height());
    }
    // An empty mask counts as no mask, which would spread the adjustments over the whole copy. If
    // the mask doesn't touch the part, the settings are therefore reset to neutral.
    const bool isAdjusted = !mask || !mask->IsEmpty(), hasTones = isAdjusted && withTones;
    copy.fAdjustmentsMask = std::move(mask);
    copy.fColorMap = isAdjusted ? fColorMap : TPXArrayOfTRGB();
    copy.fChannelOffset = hasTones ? fChannelOffset : std::array<int, 3>{};
    copy.fEnableChannelOffset = hasTones && fEnableChannelOffset;
    copy.fContrast = hasTones ? fContrast : 0;
    copy.fBlackValue = hasTones ? fBlackValue : 0;
    copy.fWhiteValue = hasTones ? fWhiteValue : 0;
}

// The part is in coordinates of the source, because the mask of the source is cut by it.
void TPXBitmap::CopyAttributes(const TPXBitmap& source, const TPXRectangle& part, bool assignParams) {
    source.CopyPaletteTo(*this);
    CopyProfile(source.fColorProfile, fColorProfile);
    fDefaultDitherMethod = source.fDefaultDitherMethod;
    fTurns = source.fTurns;
    source.CarrySettings(*this, part, true);
    if (assignParams && source.fIOParams)
        CopyParams(source);
}

// Adapts the alpha channel of a picture of another size to this size.
static std::unique_ptr<TPXBitmap> AdaptChannel(std::unique_ptr<TPXBitmap> channel, TSize size) {
    if (!channel || channel->IsEmpty())
        return nullptr;
    if (channel->IsSize(size.Width, size.Height))
        return channel;
    // An opaque channel is simply made anew in the right size, which spares the resampling.
    if (channel->Full())
        return TPXBitmap::CreateAsAlphaChannel(size.Width, size.Height);
    channel->SetPixelFormat(px8g);
    channel->Resample(size.Width, size.Height, rfBicubic);
    return channel;
}

// The channel is kept through the change of size so that it can be fitted to the new one
// afterwards.
void TPXBitmap::TakeSizeOf(const TPXBaseBitmap& source) {
    MakeRoomForCopy(LayoutAt(source.Width(), source.Height()), source.PixelFormat(), /*keepsAlpha=*/true);
    fAlphaChannel = AdaptChannel(std::move(fAlphaChannel), {Width(), Height()});
}

void TPXBitmap::AssignImage(TPXBaseBitmap& source) {
    // A TPXBitmap goes to the overload below, which also takes over the profile and the place of
    // the alpha values.
    if (auto* bitmap = dynamic_cast<TPXBitmap*>(&source)) {
        AssignImage(std::as_const(*bitmap));
    } else if (source.Width() > 0 && source.Height() > 0) {
        if (source.PixelFormat() != px32RGB)
            SetAlphaLocation(iaAlphaChannel);
        TakeSizeOf(source);
        CopyRows(source, *this);
        source.CopyPaletteTo(*this);
        Changed();
    }
}

// Replaces the picture but, unlike AssignEx, keeps this bitmap's own alpha channel, scaled to the
// new size. Adjustments and parameters aren't copied.
void TPXBitmap::AssignImage(const TPXBitmap& source) {
    if (&source == this || source.IsEmpty())
        return;
    if (const auto fitted = fEncapsulatedFromTBitmap ? FitForTBitmap(source) : nullptr)
        return AssignImage(*fitted);
    if (source.AlphaLocation() != iaRGBA)
        SetAlphaLocation(iaAlphaChannel); // the fourth bytes are overwritten
    TakeSizeOf(source);
    CopyRows(source, *this);
    fAlphaLocation = source.AlphaLocation();
    source.CopyPaletteTo(*this);
    CopyProfile(source.fColorProfile, fColorProfile);
    Changed();
}

void TPXBitmap::AssignRect(const TPXBitmap& source, const TRect& rect, bool assignParams) {
    // Right and Bottom belong to the rectangle, so 10 to 19 is 10 wide. The 64 bit sums can't
    // overflow for extreme coordinates, and sizes beyond an int are refused.
    int64_t width = int64_t(rect.Right) - rect.Left + 1, height = int64_t(rect.Bottom) - rect.Top + 1;
    if (width < 1 || height < 1 || width > INT32_MAX || height > INT32_MAX)
        return;
    // Making room would overwrite the source, and resetting the channel would destroy it, so a
    // copy is cut instead.
    if (&source == this || &source == fAlphaChannel.get()) {
        TPXBitmap copy(source);
        AssignRect(copy, rect, assignParams);
        return;
    }
    MakeRoomForCopy(LayoutAt(int(width), int(height)), source.PixelFormat());
    source.CopyRectTo(*this, rect.Left, rect.Top, 0, 0, int(width), int(height));
    if (!fIsAlpha) {
        fAlphaChannel.reset();
        if (const TPXBitmap* channel = source.AlphaChannelOpt()) {
            fAlphaChannel = std::make_unique<TPXBitmap>();
            fAlphaChannel->fIsAlpha = true;
            fAlphaChannel->AssignRect(*channel, rect, false);
            // The part may be opaque although the whole channel isn't, so the flag is computed
            // again.
            fAlphaChannel->SyncFull();
        }
        fAlphaLocation = source.AlphaLocation();
    }
    CopyAttributes(source, {rect.Left, rect.Top, int(width), int(height)}, assignParams);
    // CopyAttributes has just set fTurns to that of the source, so the shift to the corner of the
    // part must follow it.
    fTurns.PutOnCanvas({-rect.Left, -rect.Top}, {int(width), int(height)});
    Changed();
}

void TPXBitmap::AssignRect(TBitmap& source, const TRect& rect) {
    TPXBitmap wrapper;
    wrapper.EncapsulateTBitmap(&source);
    AssignRect(wrapper, rect, false);
}

// rowLen is the distance between rows in the buffer, in bytes, and may differ from this bitmap's
// own; the shorter one is copied. The buffer has to hold height rows of that length.
void TPXBitmap::CopyFromMemory(const void* buffer, int width, int height, TPXPixelFormat format,
                               TPXBitmapOrigin origin, int64_t rowLen) {
    if (IsEmpty() || width != Width() || height != Height() || format != fPixelFormat)
        MakeRoomForCopy(LayoutAt(width, height), format);
    if (IsEmpty())
        return;
    size_t length = size_t(std::min(rowLen, RowLen()));
    for (int y = 0; y < height; ++y) {
        // The buffer may begin with the bottom row: with 4 rows, y = 0 then reads row 3.
        int64_t row = origin == pxboTOPLEFT ? y : height - 1 - y;
        memcpy(Scanline(y), static_cast<const uint8_t*>(buffer) + row * rowLen, length);
    }
    fFull = false;
    Changed();
}

// ---- Into others, at another size ----

TSize TPXBitmap::SizeFor(int maxWidth, int maxHeight) const {
    // Two negative values are an exact size, so -300 and -200 give 300 by 200. Otherwise a value
    // below 1 means the size of this image, and two positive ones are limits to fit into.
    if (maxWidth < 0 && maxHeight < 0)
        return {-maxWidth, -maxHeight};
    if (maxWidth < 1 || maxHeight < 1)
        return {Width(), Height()};
    return CalcFitSize({Width(), Height()}, {maxWidth, maxHeight}, false, false);
}

void TPXBitmap::AssignTo(TBitmap& dest, int maxWidth, int maxHeight, TResampleFilter filter) const {
    // The destination holds the pixels of this very bitmap, and resizing it would destroy them
    // before they are drawn.
    if (&dest == fStore.Bitmap().get())
        return TPXBitmap(*this).AssignTo(dest, maxWidth, maxHeight, filter);
    TSize size = SizeFor(maxWidth, maxHeight);
    // Equal black and white values mean that no window is set.
    const bool isAdjusted = fBlackValue != fWhiteValue || fContrast != 0 || GetChannelOffset(pxcRed) != 0 ||
                            GetChannelOffset(pxcGreen) != 0 || GetChannelOffset(pxcBlue) != 0;
    const bool isRendered =
        isAdjusted || fPixelFormat == pxCMYK || fPixelFormat == px48RGB || fPixelFormat == pxCIELab;
    // Plain pixels of the right size are copied directly. Adjustments and the formats listed above
    // have to go through rendering even when the size is the same.
    if (size == TSize{Width(), Height()} && !isRendered) {
        CopyToTBitmap(dest);
        dest.SetPixelFormat(pf24bit);
        return;
    }
    dest.SetPixelFormat(pf24bit);
    dest.SetSize(size.Width, size.Height);
    RenderToTBitmap(dest, {0, 0, size.Width, size.Height}, {0, 0, Width(), Height()},
                    {.EnableAlpha = false, .Filter = filter});
}

void TPXBitmap::AssignTo(TPXBitmap& dest, int maxWidth, int maxHeight, TResampleFilter filter) const {
    if (&dest == this)
        return TPXBitmap(*this).AssignTo(dest, maxWidth, maxHeight, filter);
    TSize size = SizeFor(maxWidth, maxHeight);
    // At the same size the copy is complete, with its format and settings. At another size the
    // result is px24RGB.
    if (size == TSize{Width(), Height()}) {
        dest.AssignEx(*this);
        return;
    }
    // Colour and alpha are scaled separately, so that the picture isn't mixed with what was there.
    if (!dest.Allocate(size.Width, size.Height, px24RGB, 0))
        throw std::bad_alloc();
    TPXRectangle whole{0, 0, size.Width, size.Height};
    if (HasAlphaChannel() || AlphaLocation() == iaRGBA)
        StretchRectTo(dest, whole, {0, 0, Width(), Height()}, filter);
    else
        RenderToTPXBitmap(dest, whole, {0, 0, Width(), Height()}, {.Filter = filter});
}

void TPXBitmap::AssignToScaled(TBitmap& dest, double scale, TResampleFilter filter) const {
    // The negative sign asks SizeFor for exactly this size: 1000 by 600 at a scale of 0.5 passes
    // -500 and -300, which gives 500 by 300.
    AssignTo(dest, -RoundCoordinate(Width() * scale), -RoundCoordinate(Height() * scale), filter);
}

void TPXBitmap::AssignToScaled(TPXBitmap& dest, double scale, TResampleFilter filter) const {
    AssignTo(dest, -RoundCoordinate(Width() * scale), -RoundCoordinate(Height() * scale), filter);
}

}
