// TPixolanProc: rotation and cropping.

#include <cmath>

#include <QScopedValueRollback>

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/fitting.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "platform/text/text.h"
#include "processing/analysis/statistics.h"
#include "processing/component/processed_view.h"
#include "processing/geometry/cropping.h"
#include "processing/geometry/mixing.h"
#include "processing/geometry/rotation.h"
#include "processing/geometry/turning.h"
#include "processing/pixolanproc.h"
#include "processing/rows/allocation.h"

namespace pixolan {

namespace {

// Returns a caption such as "Rotate -90°" for a turn to the left, as people count clockwise.
QString TurnCaption(TMsgLanguageWords word, double angle) {
    // The int() drops any fraction of the angle, which %d needs; the last argument is the degree
    // sign.
    return LookupMsgWord(word) + FormatText(QStringLiteral(" %d%s"), int(NegateAngleDeg(angle)), QChar(176));
}

// Deselects, as the selected part has moved or is gone.
void EndSelection(TPXProcessedView* view) {
    // The component may have no view, so null is accepted and nothing happens.
    if (view && view->Selected())
        view->Deselect();
}

// Returns the factors by which the picture has become wider and higher.
TDPoint MakePixelsSquare(TPXProcessedView& view, const TPXBitmap& picture) {
    // Taken first because squaring the pixels can resize the very bitmap that picture refers to. A
    // width that goes from 100 to 200 gives a factor of 2. Being doubles, the sides divide without
    // losing the fraction.
    const TDPoint before(picture.Width(), picture.Height());
    view.MakePixelsSquare();
    return {picture.Width() / before.X, picture.Height() / before.Y};
}

// Scales a rectangle, which includes its right and bottom. The point `about` stays where it is.
TRect Stretched(const TRect& pixels, TDPoint by, TDPoint about) {
    const auto across = [&](double edge) { return RoundCoordinate(about.X + (edge - about.X) * by.X); };
    const auto down = [&](double edge) { return RoundCoordinate(about.Y + (edge - about.Y) * by.Y); };
    // Adding 1 turns the last pixel into the outer edge, which is scaled and then turned back.
    // Doubled about 0, the pixels 10 to 19 become 20 to 39, so ten pixels become twenty; scaling
    // 19 itself would give 38.
    return {across(pixels.Left), down(pixels.Top), across(pixels.Right + 1.0) - 1,
            down(pixels.Bottom + 1.0) - 1};
}

}

// ---- Rotation ----

void TPixolanProc::Rotate(double angle) {
    Rotate(angle, PXGlobalSettings().DefaultRotateAntiAlias());
}

void TPixolanProc::Rotate(double angle, TPXAntialiasMode mode, TColor background) {
    // An infinite or undefined angle must stop here, before it is rounded to quarter turns below.
    if (angle == 0 || !std::isfinite(angle))
        return;
    // The view gets the first chance to turn the page itself; if it does, the pixels stay
    // untouched. It is given quarter turns with the sign reversed: 90 becomes -1, 180 becomes -2
    // and 30 becomes 0.
    if (fView && fView->RotatePage(-RoundCoordinate(angle / 90)))
        return;
    ProcessAmongLayers(
        TurnCaption(PXMsg_Rotate, angle), pxopRotate,
        [&](TPXBitmap& bitmap) {
            // The value pxBackgroundColor isn't painted as such but stands for the component's own
            // Background().
            bitmap.RotateEx(angle, mode, background == pxBackgroundColor ? Background() : background,
                            OwnProgress());
            EndSelection(fView.get());
        },
        TurnedBy({.Angle = angle}), pxtRotating);
}

void TPixolanProc::RotateAndCrop(double angle, TPXAntialiasMode mode, double rate,
                                 TPXCropAlgorithm algorithm) {
    // Unlike in Rotate, an angle of 0 goes on, so the crop is still carried out.
    if (!std::isfinite(angle))
        return;
    ProcessAmongLayers(
        TurnCaption(PXMsg_RotateAndCrop, angle), pxopRotateAndCrop,
        [&](TPXBitmap& bitmap) {
            RotateAndCropBitmap(bitmap, angle, mode, Background(), algorithm, rate, OwnProgress());
            EndSelection(fView.get());
        },
        [&](TPXProcessedView& view, const std::function<void()>& change) {
            // Lives until this lambda returns, so it spans both the squaring and the turn.
            const TControlScope silence = view.HeldNotices();
            // Squaring may change the size of the picture, so it has to happen before the change
            // is run, not after the crop has been worked out.
            if (NeedsSquareToCrop(angle, algorithm))
                view.MakePixelsSquare();
            // TurnedBy returns a function that takes the view and the change; it is called at once
            // here, as squaring had to be slipped in before it.
            TurnedBy({.Angle = angle})(view, change);
        },
        pxtRotating);
}

void TPixolanProc::Flip(TFlipDir direction) {
    // One lambda serves the three branches below, which differ in how the step is recorded and how
    // the view follows it.
    const auto flip = [&](TPXBitmap& bitmap) {
        FlipBitmap(bitmap, direction);
        EndSelection(fView.get());
    };
    // For fdNone the lambda still runs, and so still deselects, but under pxopNoUndo and without a
    // caption.
    if (direction == fdNone)
        ProcessWholeImage({}, {}, pxopNoUndo, flip);
    else if (direction == fdHorizontal)
        ProcessAmongLayers(PXMsg_FlipHorizontal, pxopFlipHorizontal, flip,
                           TurnedBy({.FlipHorizontal = true}));
    else
        ProcessAmongLayers(PXMsg_FlipVertical, pxopFlipVertical, flip, TurnedBy({.FlipVertical = true}));
}

// ---- Cropping ----

void TPixolanProc::Crop(int x1, int y1, int x2, int y2, TColor fillColor) {
    // The right and bottom are included, so for a picture of 100 by 50 the rectangle 0, 0, 99, 49
    // is the whole and nothing is done. PrepareProcBitmap is tested first, as the later tests read
    // fPXBitmap. Rectangles that reach outside the picture are let through; that is where the fill
    // colour matters.
    if (!PrepareProcBitmap({}) || x2 < x1 || y2 < y1 ||
        (x1 == 0 && y1 == 0 && x2 + 1 == fPXBitmap->Width() && y2 + 1 == fPXBitmap->Height()))
        return;
    ProcessAmongLayers(
        PXMsg_CropImage, pxopCrop,
        [&](TPXBitmap& bitmap) {
            bitmap.Crop(x1, y1, x2, y2, fillColor == pxBackgroundColor ? Background() : fillColor);
        },
        FramedAt({double(x1), double(y1)}));
}

void TPixolanProc::Crop(const TRect& rect, TColor fillColor) {
    Crop(rect.Left, rect.Top, rect.Right, rect.Bottom, fillColor);
}

void TPixolanProc::Crop(const TRect& rect, double rotation, TPXAntialiasMode mode) {
    CheckActiveLayerBitmap();
    // Equal edges pass, as they mean a frame one pixel wide or high.
    if (fPXBitmap->IsEmpty() || rect.Right < rect.Left || rect.Bottom < rect.Top)
        return;
    // Both lambdas below share this copy by reference. The second one adjusts it before it hands
    // on the change, so that CropRotatedRect cuts the adjusted frame.
    TRect frame = rect;
    ProcessAmongLayers(
        PXMsg_CropImage, pxopCrop, [&](TPXBitmap& bitmap) { CropRotatedRect(bitmap, frame, rotation, mode); },
        [&](TPXProcessedView& view, const std::function<void()>& change) {
            const TControlScope silence = view.HeldNotices();
            const int quarters = QuarterTurnsOf(rotation);
            const double height = view.PixelHeight();
            // With a pixel height of 2, the frame 0 to 99 across and 0 to 49 down becomes 25 to 74
            // across and -25 to 74 down, around the same centre. Other odd counts, negative ones
            // included, have the pixels squared instead and the frame scaled from the origin along
            // with the picture. Even counts leave the frame alone.
            if (quarters % 2 == 1 && height != 1) // a fax keeps its pixels in a quarter turn
                frame = Stretched(rect, {1 / height, height},
                                  {(rect.Left + rect.Right + 1.0) / 2, (rect.Top + rect.Bottom + 1.0) / 2});
            else if (quarters % 2 != 0)
                frame = Stretched(rect, MakePixelsSquare(view, *fPXBitmap), {});
            // Must come last, since it takes the corner of the adjusted frame and is handed the
            // change that reads it.
            view.FramePicture({double(frame.Left), double(frame.Top)}, rotation, change);
        });
}

void TPixolanProc::Crop(std::span<const TDPoint> quadrilateral) {
    CheckActiveLayerBitmap();
    // The count is tested first because first<4>() requires at least four points. Corners for
    // which no straightened size can be calculated are refused too.
    if (quadrilateral.size() < 4 || !CalcStraightenedSize(*fPXBitmap, quadrilateral.first<4>()))
        return;
    // Copied because the corners are scaled below, while the caller's points are read-only. The
    // crop refers to this array and so sees the scaled corners.
    std::array<TDPoint, 4> corners;
    std::ranges::copy(quadrilateral.first<4>(), corners.begin());
    ProcessAmongLayers(
        PXMsg_CropImage, pxopCrop, [&](TPXBitmap& bitmap) { CropQuadrilateral(bitmap, corners); },
        [&](TPXProcessedView& view, const std::function<void()>& change) {
            const TControlScope silence = view.HeldNotices();
            const TDPoint growth = MakePixelsSquare(view, *fPXBitmap);
            for (TDPoint& corner : corners)
                corner = {corner.X * growth.X, corner.Y * growth.Y};
            // Calculated anew, as both the picture and the corners may have changed since the test
            // at the start.
            const TSize size = CalcStraightenedSize(*fPXBitmap, corners).value_or(TSize{});
            // Starts at minus half the size and adds the mean of the corners. Corners at (10, 10),
            // (30, 10), (30, 20) and (10, 20) have their mean at (20, 15); with a size of 20 by 10
            // this gives (10, 10).
            TDPoint first(-size.Width / 2.0, -size.Height / 2.0); // the centre stays where it is
            for (const TDPoint& corner : corners)
                first = {first.X + corner.X / 4, first.Y + corner.Y / 4};
            view.FramePicture(first, 0, change);
        });
}

// Crops the image to the mask's box. What the mask leaves out becomes transparent, or gets the fill colour.
void TPixolanProc::CropToMask(const TPXMask& mask, TColor fillColor, bool withAlpha) {
    // The new picture is put together in cut, since fPXBitmap is still needed as the source for
    // the copy; only then does it take over the pixels.
    const double background = BackgroundSample(*fPXBitmap, Background());
    TPXBitmap cut(*fPXBitmap, mask.Box());
    // Without alpha nothing marks the pixels that the mask leaves out, so they get the background
    // before the copy.
    if (!withAlpha)
        cut.Fill(background);
    mask.CopyPXBitmap(cut, *fPXBitmap, true, false, withAlpha);
    // The alpha channel travels apart from the pixels: it is detached here, the old channel, which
    // belongs to the old size, is dropped, and this one is put back once the pixels are in place.
    std::unique_ptr<TPXBitmap> alpha = cut.DetachAlphaChannel();
    fPXBitmap->RemoveAlphaChannel();
    fPXBitmap->TakePixels(cut);
    fPXBitmap->SetTurns(cut.Turns());
    if (alpha)
        fPXBitmap->ReplaceAlphaChannel(std::move(alpha));
    // With clNone the transparency stays; with a colour the alpha channel is taken away and that
    // colour is passed along for it.
    if (fillColor == clNone)
        fPXBitmap->HasAlphaChannel(true);
    else
        fPXBitmap->RemoveAlphaChannel(true, fillColor == pxBackgroundColor ? Background() : fillColor);
}

void TPixolanProc::CropShape(const TRect& rect, TPXShape shape, TColor fillColor, bool adjustAspectRatio,
                             int angle, int shapeModifier, bool antiAlias) {
    if (!PrepareProcBitmap({}) || rect.Left > rect.Right || rect.Top > rect.Bottom)
        return;
    TPXMask mask;
    // The mask is as large as the picture, so the shape is placed in picture coordinates. Eight
    // bits leave room for partly covered pixels at an antialiased edge.
    mask.AllocateBits(fPXBitmap->Width(), fPXBitmap->Height(), 8);
    mask.SetShape(rect.Left, rect.Top, rect.Right, rect.Bottom, shape, adjustAspectRatio, angle,
                  shapeModifier, antiAlias);
    // Left before ProcessAmongLayers, so a shape that covers nothing doesn't crop the picture to
    // nothing.
    if (mask.IsEmpty())
        return;
    ProcessAmongLayers(
        PXMsg_CropImage, pxopCrop,
        [&](TPXBitmap& bitmap) {
            // Called for its effect, as the result is dropped: CropToMask is told below to copy
            // with alpha.
            bitmap.AlphaChannel();
            CropToMask(mask, fillColor, true);
            EndSelection(fView.get());
        },
        FramedAt({double(mask.X1), double(mask.Y1)}));
}

void TPixolanProc::CropSel(bool transparencyOnly, TColor fillColor) {
    PrepareProcBitmap({});
    const TSelection selection = GetReSel();
    if (!selection.Active || !selection.Mask)
        return DoFinishWork();
    // A reference into the local selection, which therefore has to last until the processing below
    // is done.
    TPXMask& mask = *selection.Mask;
    const auto crop = [&](TPXBitmap& bitmap) {
        // This branch keeps the size of the picture and turns the mask into its alpha channel. The
        // mask is first brought to the size of the bitmap, as the two are matched pixel by pixel.
        if (transparencyOnly) {
            mask.Resize(bitmap.Width(), bitmap.Height());
            bitmap.AlphaChannel()->CopyFromTPXMask(&mask);
            bitmap.AlphaChannel()->SyncFull();
        } else {
            bitmap.SetAlphaLocation(iaAlphaChannel);
            // CropToMask lays on a fill colour through the alpha channel, so the channel is asked
            // for before HasAlphaChannel() is read below.
            if (fillColor != clNone)
                bitmap.AlphaChannel();
            CropToMask(mask, fillColor, bitmap.HasAlphaChannel());
        }
        EndSelection(fView.get());
    };
    // Changing only the alpha moves no pixels, so no new frame is needed. In the other case the
    // frame starts at the corner of the mask, which is read here, before crop runs.
    if (transparencyOnly)
        ProcessWholeImage({}, PXMsg_CropToSelection, pxopCropSel, crop);
    else
        ProcessAmongLayers(PXMsg_CropToSelection, pxopCropSel, crop,
                           FramedAt({double(mask.X1), double(mask.Y1)}));
}

// The returned rectangle is in the coordinates of the uncropped picture, even if the crop has been
// made.
TRect TPixolanProc::AutoCrop(int tolerance, TRGB background, bool doCrop, bool innerCrop, double threshold) {
    if (!PrepareProcBitmap({}))
        return {};
    auto find = innerCrop ? FindInnerCropBounds : FindAutoCropBounds;
    TRect content = find(*fPXBitmap, background, tolerance, threshold);
    // Needs no test of its own, as Crop ignores a reversed rectangle and one that covers the whole
    // picture.
    if (doCrop)
        Crop(content);
    return content;
}

TRect TPixolanProc::AutoCrop(int tolerance, TColor background, bool doCrop, bool innerCrop,
                             double threshold) {
    if (!PrepareProcBitmap({}))
        return {};
    if (background != clNone)
        return AutoCrop(tolerance, ColorToTRGB(background), doCrop, innerCrop, threshold);
    // A transparent border has no visible colour to look for, so it is found by its alpha.
    const TRect whole{0, 0, fPXBitmap->Width() - 1, fPXBitmap->Height() - 1};
    const TRect content = GetAlphaBoundingRect(*fPXBitmap, 0);
    // Either no transparent border surrounds the picture or no visible pixel was found. In both
    // cases alpha gives no useful bounds, and the search goes by an estimated background colour
    // instead.
    if (content == whole || content.Right < 0)
        return AutoCrop(tolerance, EstimateBackgroundColor(*fPXBitmap), doCrop, innerCrop, threshold);
    if (doCrop)
        Crop(content);
    return content;
}

TRect TPixolanProc::AutoCrop2(double borderRate, bool doCrop) {
    if (!PrepareProcBitmap({}) || borderRate <= 0)
        return {};
    TRect content = FindBorderByProfiles(*fPXBitmap, borderRate);
    if (doCrop)
        Crop(content);
    return content;
}

TRect TPixolanProc::CropTransparentBorder() {
    if (!PrepareProcBitmap({}))
        return {};
    TRect content = GetAlphaBoundingRect(*fPXBitmap, 0);
    if (content.Right < 0 || content.Bottom < 0)
        return {0, 0, fPXBitmap->Width(), fPXBitmap->Height()};
    // Switches fAutoUndo off for the crop and restores its former value on leaving, even if an
    // exception is thrown.
    const QScopedValueRollback<bool> withoutUndo(fAutoUndo, false);
    Crop(content);
    return content;
}

}
