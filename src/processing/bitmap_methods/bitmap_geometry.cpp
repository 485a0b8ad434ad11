// TPXBitmap: size of the canvas, cropping, turning, resampling, and the copies that a bitmap keeps.

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/fitting.h"
#include "foundation/tasks/occupancy.h"
#include "processing/bitmap_methods/bitmap_progress.h"
#include "processing/geometry/cropping.h"
#include "processing/geometry/mixing.h"
#include "processing/geometry/rotation.h"
#include "processing/geometry/turning.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// The returned function keeps a reference to `onProgress`, so the event must outlive it. An unset
// event gives an empty function, so that nothing is reported.
TPercentEvent PercentFor(void* sender, const TPXProgressEvent& onProgress) {
    if (!onProgress)
        return {};
    return [sender, &onProgress](int percent) { CallHandler(onProgress, sender, percent); };
}

// Puts the pixels on a canvas of another size. `background` is a sample of their format.
void MovePixels(TPXBitmap& image, TSize size, TPoint place, double background) {
    TPXBitmap canvas;
    canvas.SetMinFileSize(image.MinFileSize());
    canvas.SetBitAlignment(image.BitAlignment());
    canvas.SetPaletteUsed(image.PaletteUsed());
    AllocateBitmap(canvas, size.Width, size.Height, image.PixelFormat());
    image.CopyPaletteTo(canvas);
    const bool isZeros = background == 0 && (image.PixelFormat() == px24RGB || image.PixelFormat() == px8g);
    if (background != pxNoFill && !isZeros) // the new memory holds zeros already
        canvas.Fill(background);
    // If the whole picture fits on the new canvas, its rows can be copied in parallel without
    // clipping; each band writes rows of its own. Bilevel pixels are excluded, as they don't begin
    // at whole bytes, and so are virtual bitmaps.
    const bool keepsAll = place.X >= 0 && place.Y >= 0 && place.X <= size.Width - image.Width() &&
                          place.Y <= size.Height - image.Height();
    if (keepsAll && !image.IsEmpty() && image.PixelFormat() != px1g && !image.IsVirtual()) {
        const int pixelSize = image.BitCount() / 8;
        const int bands = GetImageProcThreadCount(image.Width(), image.Height(), true);
        RunInBandCount(bands, image.Height(), [&](int, int first, int end) {
            for (int y = first; y < end; ++y)
                std::memcpy(canvas.Scanline(place.Y + y) + int64_t(place.X) * pixelSize,
                            std::as_const(image).Scanline(y), size_t(image.Width()) * pixelSize);
        });
        canvas.SetFull(false);
    } else {
        // A negative place skips pixels of the source, a positive one moves the target: at -10,
        // copying begins at source column 10 and goes to column 0; at 5, it begins at column 0 and
        // goes to column 5.
        image.CopyRectTo(canvas, std::max(0, -place.X), std::max(0, -place.Y), std::max(0, place.X),
                         std::max(0, place.Y), size.Width, size.Height);
    }
    image.TakePixels(canvas);
}

// Puts the picture on a canvas of another size. Uncovered places get the background with `fillAlpha`, which
// is 0 for clNone.
void ChangeCanvas(TPXBitmap& image, TSize size, TPoint place, TColor background, int fillAlpha) {
    if (background == clNone)
        fillAlpha = 0;
    // Tells whether the picture fills the new canvas completely, so that no background is needed.
    // A width of 100 placed at -20 reaches to 80 and covers a canvas of 50.
    const bool covers = place.X <= 0 && place.Y <= 0 && place.X + image.Width() >= size.Width &&
                        place.Y + image.Height() >= size.Height;
    const bool showsThrough = !covers && fillAlpha < 255;
    // An alpha channel is requested if uncovered places are to show through and the pixels hold no
    // alpha themselves. Otherwise an existing channel is used, if there is one.
    TPXBitmap* alpha =
        showsThrough && image.AlphaLocation() != iaRGBA ? image.AlphaChannel() : image.AlphaChannelOpt();
    // This has to be read before the alpha's pixels are replaced below. The channel stays full
    // only if no place is added that isn't opaque.
    const bool staysFull = alpha && alpha->Full() && !showsThrough;
    MovePixels(image, size, place, covers ? pxNoFill : BackgroundSample(image, background, fillAlpha));
    if (alpha) {
        // The alpha moves by the same size and place as the colours, or the two would no longer
        // match.
        MovePixels(*alpha, size, place, covers ? pxNoFill : fillAlpha);
        alpha->SetFull(staysFull);
    }
    TPXTurns turns = image.Turns();
    turns.PutOnCanvas(place, size);
    image.SetTurns(turns);
    image.Changed();
}

}

// Changes the canvas and not the scale: the picture keeps its pixels and is cut or surrounded by
// background, as the alignment says. Negative sizes throw, and an unchanged size does nothing.
void TPXBitmap::Resize(int newWidth, int newHeight, double backgroundValue, int fillAlpha,
                       TPXHAlign horizAlign, TPXVAlign vertAlign) {
    if (newWidth < 0 || newHeight < 0)
        throw EPXException(QStringLiteral("Invalid size"));
    if (newWidth == Width() && newHeight == Height())
        return;
    // There are no pixels to keep in these cases, or they aren't held here, so setting the size is
    // enough.
    if (fIsVirtual || newWidth == 0 || newHeight == 0)
        return SetSize(newWidth, newHeight);
    // A bitmap without a format needs one before a canvas can be made for it.
    if (PixelFormat() == pxNull)
        SetPixelFormat(px24RGB);
    const TSize size{newWidth, newHeight};
    ChangeCanvas(*this, size, PlaceOnCanvas(*this, size, horizAlign, vertAlign),
                 TColor(int64_t(backgroundValue)), fillAlpha);
}

// Negative amounts cut a side off. With a width of 100, -10 on the left and 20 on the right make a
// canvas of 110, on which the picture begins at -10.
void TPXBitmap::ResizeBorders(int addLeft, int addTop, int addRight, int addBottom, double backgroundValue,
                              int fillAlpha) {
    // The sums are made in 64 bits, so that large borders are refused below instead of
    // overflowing.
    int64_t newWidth = int64_t(addLeft) + Width() + addRight,
            newHeight = int64_t(addTop) + Height() + addBottom;
    if (std::min(newWidth, newHeight) < 0 || std::max(newWidth, newHeight) > INT32_MAX)
        throw EPXException(QStringLiteral("Invalid size"));
    if (newWidth == 0 || newHeight == 0)
        return Clear();
    ChangeCanvas(*this, {int(newWidth), int(newHeight)}, {addLeft, addTop}, TColor(int64_t(backgroundValue)),
                 fillAlpha);
}

// Both corners belong to the result: x1 = 10 and x2 = 19 keep ten columns. The corners may lie
// outside the picture; such places get `fillColor`, or become transparent with clNone. Reversed
// corners are ignored.
void TPXBitmap::Crop(int x1, int y1, int x2, int y2, TColor fillColor) {
    bool whole = x1 == 0 && y1 == 0 && x2 == Width() - 1 && y2 == Height() - 1;
    if (whole || x1 > x2 || y1 > y2 || IsEmpty())
        return;
    ChangeCanvas(*this, {x2 - x1 + 1, y2 - y1 + 1}, {-x1, -y1}, fillColor, 255);
}

// Right and Bottom are the last column and row that are kept, not the ones after them.
void TPXBitmap::Crop(const TRect& rect, TColor fillColor) {
    Crop(rect.Left, rect.Top, rect.Right, rect.Bottom, fillColor);
}

void TPXBitmap::Crop(const TRect& rect, double rotation, TPXAntialiasMode antialiasMode) {
    CropRotatedRect(*this, rect, rotation, antialiasMode);
    Changed();
}

// Fewer than four corners do nothing, and any beyond the fourth are ignored.
void TPXBitmap::Crop(std::span<const TDPoint> quadrilateral) {
    if (quadrilateral.size() < 4)
        return;
    CropQuadrilateral(*this, quadrilateral.first<4>());
    Changed();
}

bool TPXBitmap::CropAlpha(int maxAlpha, TRect* cropRect) {
    TRect rect = GetAlphaBoundingRect(*this, maxAlpha);
    // The rectangle is handed over even if the method returns false; a negative Right or Bottom
    // then tells that nothing was found.
    if (cropRect)
        *cropRect = rect;
    if (rect.Right < 0 || rect.Bottom < 0)
        return false;
    Crop(rect);
    return true;
}

// With clNone, the borders are found by alpha and `tolerance` is the limit for it; otherwise they
// are found by their likeness to the background colour. The rectangle refers to the picture before
// cropping. If its Right or Bottom is negative, nothing was cropped.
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
    // The region is copied before anything is written, so source and target may overlap. Filling
    // comes before pasting, or it would erase the part of the target that lies in the source.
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

// Turns the colours and a separate alpha channel alike, and then records the turn in fTurns. An
// angle of 0 and an empty bitmap are left alone without a call of Changed().
void TPXBitmap::RotateEx(double angle, TPXAntialiasMode mode, TColor background,
                         const TPXProgressEvent& onProgress) {
    if (angle == 0 || IsEmpty())
        return;
    const TPXPixelFormat format = PixelFormat();
    // This needs the size before turning, which the calls below change.
    const QTransform toMiddle = QTransform::fromTranslate(-Width() / 2.0, -Height() / 2.0);
    TPXUse use = Occupy(this);
    const TPercentEvent onPercent = PercentFor(this, onProgress);
    // Smoothing mixes neighbouring pixels. Quarter turns don't need it, as they map pixels onto
    // pixels, and neither bilevel samples nor palette indexes can hold a mixed colour.
    const bool isSmoothed = mode != pxrNone && QuarterTurnsOf(angle) < 0 && format != px1g && format != px8p;
    const bool hasAlpha = background == clNone || HasAlphaChannel() || AlphaLocation() == iaRGBA;

    if (isSmoothed) {
        RotateSmoothly(*this, angle, mode, {background, hasAlpha ? 0 : 255}, onPercent);
    } else {
        // The alpha channel is turned in the way that gives the image's new size. Its uncovered corners are
        // transparent.
        TPXBitmap* alpha =
            background == clNone && AlphaLocation() != iaRGBA ? AlphaChannel() : AlphaChannelOpt();
        const bool cutsSizes = format == px1g && mode != pxrNone;
        const TRGB ground = ColorToTRGB(background);
        // The corners of a bilevel image become white if no channel of the background is 0, else
        // black.
        if (cutsSizes)
            RotateBinaryNearest(*this, angle, ground.r && ground.g && ground.b, onPercent);
        else
            RotateBitmapResized(*this, angle, background, onPercent);
        if (alpha) {
            // The alpha must come out in exactly the same size as the image, so it takes the
            // counterpart of the method used above.
            cutsSizes ? RotateGray8Nearest(*alpha, angle, 0) : RotateBitmapResized(*alpha, angle, clBlack);
            alpha->SyncFull();
        }
    }
    // Records the nearest number of quarter turns: 270 becomes -90 and so -1, 80 becomes 1, and 30
    // becomes 0.
    fTurns.Turn(int(std::lround(std::remainder(angle, 360) / 90)));
    // Moves the old middle to the origin, turns, and moves on to the new middle; Width() and
    // Height() are the new ones by now. At 90 degrees, the corner 0, 0 of a 100 x 50 image goes to
    // 0, 100, the lower left of the 50 x 100 result.
    fTurns.Place *=
        toMiddle * QTransform().rotate(-angle) * QTransform::fromTranslate(Width() / 2.0, Height() / 2.0);
    // The use ends before Changed() is called.
    use.reset();
    Changed();
}

void TPXBitmap::Resample(int newWidth, int newHeight, TResampleFilter filter, bool maintainAspectRatio,
                         bool shrinkOnly) {
    // One negative side is let through to CalcResampleSize(); two are ignored.
    if (IsEmpty() || (newWidth == Width() && newHeight == Height()) || (newWidth < 0 && newHeight < 0))
        return;
    TSize size = CalcResampleSize({newWidth, newHeight}, {Width(), Height()}, maintainAspectRatio);
    // With `shrinkOnly`, both sides must become smaller: 100 x 80 isn't resampled to 90 x 80.
    if (!shrinkOnly || (size.Width < Width() && size.Height < Height())) {
        std::shared_ptr<TPXICC> profile = fColorProfile; // resampling keeps the colours
        ResampleBitmapInPlace(*this, size, filter, ReportTo(*this));
        fColorProfile = profile;
    }
    Changed();
}

void TPXBitmap::Resample(double scaleBy, TResampleFilter filter) {
    if (!IsEmpty() && scaleBy > 0)
        Resample(RoundCoordinate(Width() * scaleBy), RoundCoordinate(Height() * scaleBy), filter);
}

// Returns this bitmap itself if it fits, else a copy that it owns. The reference holds until a
// later call replaces the copy, and writing to it may change the original.
TPXBitmap& TPXBitmap::GetAtSize(int width, int height, TPXPixelFormat format, bool recreate,
                                bool applyFilter) {
    if (IsSize(width, height, format))
        return *this;
    // The kept copy is compared by size and format, not by content. `recreate` forces a new one.
    if (recreate || !fTempPXBitmap || !fTempPXBitmap->IsSize(width, height, format)) {
        auto copy = std::make_unique<TPXBitmap>();
        copy->AssignEx(*this, false);
        if (format != pxNull)
            copy->SetPixelFormat(format);
        copy->Resample(width, height,
                       !applyFilter                  ? rfNone
                       : copy->PixelFormat() == px8g ? rfBicubic
                                                     : rfFastLinear);
        // The copy is stored once it is finished, so an exception on the way leaves the old one in
        // place.
        fTempPXBitmap = std::move(copy);
    }
    return *fTempPXBitmap;
}

// Keeps one platform bitmap and fills it anew on each call. The reference is good until a call
// with another id replaces the bitmap; a call with the same id overwrites its content.
TBitmap& TPXBitmap::GetAsTempBitmap(int id, int maxWidth, int maxHeight, double scale) {
    TSize fitted{Width(), Height()};
    if (maxWidth > 0 && maxHeight > 0)
        fitted = CalcFitSize(fitted, {maxWidth, maxHeight}, false, false);
    TSize size{RoundCoordinate(Width() * scale), RoundCoordinate(Height() * scale)};
    // The scaled size is used while it is narrower than the fitted one. If 1000 x 500 is fitted to
    // 200 x 100, a scale of 0.1 gives 100 x 50, but 0.5 would give 500 x 250 and so gets 200 x
    // 100.
    if (size.Width >= fitted.Width)
        size = fitted;
    // Strong reduction can round a side to 0, so each is kept at one pixel or more.
    size = {std::max(1, size.Width), std::max(1, size.Height)};
    if (!fTempBitmap || id != fTempBitmapID)
        fTempBitmap = std::make_shared<TBitmap>();
    fTempBitmapID = id;
    // This is done on every call, as the picture may have changed.
    AssignTo(*fTempBitmap, -size.Width, -size.Height, rfNone);
    return *fTempBitmap;
}

}
