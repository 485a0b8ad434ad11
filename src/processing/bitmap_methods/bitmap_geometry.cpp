// TPXBitmap: size of the canvas, cropping, turning, resampling, and the copies that a bitmap keeps.

#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/fitting.h"
#include "processing/geometry/cropping.h"
#include "processing/geometry/rotation.h"
#include "processing/geometry/turning.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

TPercentEvent PercentFor(void* sender, const TPXProgressEvent& onProgress) {
    if (!onProgress)
        return {};
    return [sender, &onProgress](int percent) { onProgress(sender, percent); };
}

// Where the old content begins in the new width or height; negative when its beginning is cut off.
int AlignedOffset(int oldLength, int newLength, int align) {
    return align == 0 ? 0 : align == 1 ? (newLength - oldLength) / 2 : newLength - oldLength;
}

// Puts `image` at a place of a canvas of another size.
void ChangeCanvas(TPXBitmap& image, TSize size, TPoint place, double background) {
    TPXBitmap canvas;
    canvas.SetMinFileSize(image.MinFileSize());
    canvas.SetBitAlignment(image.BitAlignment());
    canvas.SetPaletteUsed(image.PaletteUsed());
    AllocateBitmap(canvas, size.Width, size.Height, image.PixelFormat());
    image.CopyPaletteTo(canvas);
    bool covered = place.X <= 0 && place.Y <= 0 && place.X + image.Width() >= size.Width &&
                   place.Y + image.Height() >= size.Height;
    if (!covered)
        canvas.Fill(background);
    image.CopyRectTo(canvas, std::max(0, -place.X), std::max(0, -place.Y), std::max(0, place.X),
                     std::max(0, place.Y), size.Width, size.Height);
    image.TakePixels(canvas);
}

}

void TPXBitmap::Resize(int newWidth, int newHeight, double backgroundValue, int fillAlpha,
                       TPXHAlign horizAlign, TPXVAlign vertAlign) {
    if (newWidth < 0 || newHeight < 0)
        throw EPXException(QStringLiteral("Invalid size"));
    int width = Width(), height = Height();
    if (newWidth == width && newHeight == height)
        return;
    if (fIsVirtual || newWidth == 0 || newHeight == 0)
        return SetSize(newWidth, newHeight);
    if (backgroundValue == clNone)
        fillAlpha = 0;
    if (IsEmpty()) {
        if (PixelFormat() == pxNull)
            SetPixelFormat(px24RGB);
        SetSize(newWidth, newHeight);
        Fill(backgroundValue);
        if (!fIsAlpha && (fillAlpha < 255 || fAlphaChannel))
            AlphaChannel()->Fill(fillAlpha);
        return;
    }
    bool showsThrough = fillAlpha < 255 && (newWidth > width || newHeight > height);
    TPXBitmap* alpha = showsThrough ? AlphaChannel() : AlphaChannelOpt();
    bool staysFull = alpha && alpha->Full() && !showsThrough;

    TSize size{newWidth, newHeight};
    TPoint place{AlignedOffset(width, newWidth, horizAlign), AlignedOffset(height, newHeight, vertAlign)};
    ChangeCanvas(*this, size, place, backgroundValue);
    if (alpha) {
        ChangeCanvas(*alpha, size, place, fillAlpha);
        alpha->SetFull(staysFull);
    }
    Changed();
}

void TPXBitmap::ResizeBorders(int addLeft, int addTop, int addRight, int addBottom, double backgroundValue,
                              int fillAlpha) {
    int width = Width(), height = Height();
    int64_t newWidth = int64_t(addLeft) + width + addRight, newHeight = int64_t(addTop) + height + addBottom;
    if (std::min(newWidth, newHeight) < 0 || std::max(newWidth, newHeight) > INT32_MAX)
        throw EPXException(QStringLiteral("Invalid size"));
    if (backgroundValue == clNone)
        fillAlpha = 0;
    if (fillAlpha < 255)
        AlphaChannel();
    if (-addLeft < width && -addTop < height) {
        if (addLeft != 0 || addTop != 0)
            Resize(width + addLeft, height + addTop, backgroundValue, fillAlpha, pxhRight, pxvBottom);
        if (addRight != 0 || addBottom != 0)
            Resize(Width() + addRight, Height() + addBottom, backgroundValue, fillAlpha);
        return;
    }
    // Nothing is left of the old content.
    if (!Allocate(int(newWidth), int(newHeight), PixelFormat(), backgroundValue, fillAlpha))
        Clear();
}

void TPXBitmap::Crop(int x1, int y1, int x2, int y2, TColor fillColor) {
    int width = Width(), height = Height();
    bool whole = x1 == 0 && y1 == 0 && x2 == width - 1 && y2 == height - 1;
    if (whole || x1 > x2 || y1 > y2 || IsEmpty())
        return;
    bool beyond = x1 < 0 || y1 < 0 || x2 >= width || y2 >= height;
    bool unfilled = beyond && fillColor == clNone;
    TPXBitmap* alpha = unfilled ? AlphaChannel() : AlphaChannelOpt();
    TSize size{x2 - x1 + 1, y2 - y1 + 1};
    ChangeCanvas(*this, size, {-x1, -y1}, unfilled ? 0 : fillColor);
    if (alpha) {
        bool staysFull = alpha->Full() && !unfilled;
        ChangeCanvas(*alpha, size, {-x1, -y1}, unfilled ? 0 : 255);
        alpha->SetFull(staysFull);
    }
    Changed();
}

void TPXBitmap::Crop(const TRect& rect, TColor fillColor) {
    Crop(rect.Left, rect.Top, rect.Right, rect.Bottom, fillColor);
}

void TPXBitmap::Crop(const TRect& rect, double rotation, TPXAntialiasMode antialiasMode) {
    CropRotatedRect(*this, rect, rotation, antialiasMode);
    Changed();
}

void TPXBitmap::Crop(std::span<const TDPoint> quadrilateral) {
    if (quadrilateral.size() < 4)
        return;
    CropQuadrilateral(*this, quadrilateral.first<4>());
    Changed();
}

bool TPXBitmap::CropAlpha(int maxAlpha, TRect* cropRect) {
    TRect rect = GetAlphaBoundingRect(*this, maxAlpha);
    if (cropRect)
        *cropRect = rect;
    if (rect.Right < 0 || rect.Bottom < 0)
        return false;
    Crop(rect);
    return true;
}

TRect TPXBitmap::AutoCrop(int tolerance, TColor background, double cropThreshold) {
    TRect rect = background == clNone
                     ? GetAlphaBoundingRect(*this, tolerance)
                     : FindAutoCropBounds(*this, ColorToTRGB(background), tolerance, cropThreshold);
    if (rect.Right >= 0 && rect.Bottom >= 0)
        Crop(rect);
    return rect;
}

void TPXBitmap::MoveRegion(int x1, int y1, int x2, int y2, int dstX, int dstY, double backgroundValue,
                           bool fillSource) {
    if (x2 < x1 || y2 < y1)
        return;
    TPXBitmap moved(*this, TRect{x1, y1, x2, y2});
    if (fillSource)
        FillRect(x1, y1, x2, y2, backgroundValue);
    moved.CopyRectTo(*this, 0, 0, dstX, dstY, moved.Width(), moved.Height());
}

void TPXBitmap::Flip(TFlipDir direction) {
    if (direction == fdNone)
        return;
    FlipBitmap(*this, direction);
    Changed();
}

void TPXBitmap::Rotate(double angle, TPXAntialiasMode antialiasMode, TColor backgroundColor) {
    RotateEx(angle, antialiasMode, backgroundColor, OnProgress);
}

void TPXBitmap::RotateEx(double angle, TPXAntialiasMode mode, TColor background,
                         const TPXProgressEvent& onProgress) {
    if (angle == 0 || IsEmpty())
        return;
    TPXBitmap* alpha = background == clNone ? AlphaChannel() : AlphaChannelOpt();
    TPXPixelFormat format = PixelFormat();
    bool quarters = QuarterTurnsOf(angle) >= 0;
    TPercentEvent onPercent = PercentFor(this, onProgress);

    // The alpha channel always takes the route that gives the image's new size. Its uncovered corners are
    // transparent.
    if (mode == pxrNone || (format != px24RGB && format != px1g)) {
        RotateBitmapResized(*this, angle, background, onPercent);
        if (alpha)
            RotateBitmapResized(*alpha, angle, 0);
    } else if (format == px1g) {
        ShearRotateBitmap(*this, angle, true, ColorToTRGB(background), onPercent);
        if (alpha)
            RotateGray8Nearest(*alpha, angle, 0);
    } else if (mode == pxrFast || quarters) {
        ShearRotateBitmap(*this, angle, true, ColorToTRGB(background), onPercent);
        if (alpha)
            ShearRotateGray8(*alpha, angle, true, 0);
    } else {
        RotateBitmapInPlace(*this, angle, mode, background, onPercent);
        if (alpha)
            RotateBitmap8InPlace(*alpha, angle, mode, 0);
    }
    if (alpha)
        alpha->SyncFull();
    Changed();
}

void TPXBitmap::Resample(int newWidth, int newHeight, TResampleFilter filter, bool maintainAspectRatio,
                         bool shrinkOnly) {
    if (IsEmpty() || (newWidth == Width() && newHeight == Height()) || (newWidth < 0 && newHeight < 0))
        return;
    TSize size = CalcResampleSize({newWidth, newHeight}, {Width(), Height()}, maintainAspectRatio);
    if (!shrinkOnly || (size.Width < Width() && size.Height < Height())) {
        std::shared_ptr<TPXICC> profile = fColorProfile; // the colours stay what they were
        ResampleBitmapInPlace(*this, size, filter, PercentFor(this, OnProgress));
        fColorProfile = profile;
    }
    Changed();
}

void TPXBitmap::Resample(double scaleBy, TResampleFilter filter) {
    if (!IsEmpty() && scaleBy > 0)
        Resample(RoundCoordinate(Width() * scaleBy), RoundCoordinate(Height() * scaleBy), filter);
}

TPXBitmap& TPXBitmap::GetAtSize(int width, int height, TPXPixelFormat format, bool recreate,
                                bool applyFilter) {
    if (IsSize(width, height, format))
        return *this;
    if (recreate || !fTempPXBitmap || !fTempPXBitmap->IsSize(width, height, format)) {
        auto copy = std::make_unique<TPXBitmap>();
        copy->AssignEx(*this, false);
        if (format != pxNull)
            copy->SetPixelFormat(format);
        copy->Resample(width, height,
                       !applyFilter                  ? rfNone
                       : copy->PixelFormat() == px8g ? rfBicubic
                                                     : rfFastLinear);
        fTempPXBitmap = std::move(copy);
    }
    return *fTempPXBitmap;
}

TBitmap& TPXBitmap::GetAsTempBitmap(int id, int maxWidth, int maxHeight, double scale) {
    if (id != fTempBitmapID)
        fTempBitmap.reset();
    TSize fitted{Width(), Height()};
    if (maxWidth > 0 && maxHeight > 0)
        fitted = CalcFitSize(fitted, {maxWidth, maxHeight}, false, false);
    TSize size{RoundCoordinate(Width() * scale), RoundCoordinate(Height() * scale)};
    if (size.Width >= fitted.Width)
        size = fitted;
    size = {std::max(1, size.Width), std::max(1, size.Height)};
    if (fTempBitmap && fTempBitmap->Width() == size.Width && fTempBitmap->Height() == size.Height)
        return *fTempBitmap;

    auto copy = std::make_shared<TBitmap>();
    AssignTo(*copy, -size.Width, -size.Height, rfNone);
    if (copy->PixelFormat() != pf24bit && copy->PixelFormat() != pf32bit)
        copy->SetPixelFormat(pf24bit);
    fTempBitmap = std::move(copy);
    fTempBitmapID = id;
    return *fTempBitmap;
}

}
