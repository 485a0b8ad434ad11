// What a layer looks like: the one answer for the window, for a merge and for every kind of file.
#pragma once

#include <memory>
#include <optional>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/soft_shadow.h"
#include "processing/bitmap_methods/shown_part.h"

class QTransform;

namespace pixolan {

class TPXLayer;

// Pixels and their place in the picture. What belongs to somebody else is borrowed until the first change.
class TPlacedBitmap {
public:
    TPlacedBitmap(const TPXBitmap& bitmap, const TRect& place)
        : Place(place), Own(Bounds(0, 0, bitmap.Width(), bitmap.Height())), fBitmap(&bitmap) {}
    TPlacedBitmap(std::unique_ptr<TPXBitmap> bitmap, const TRect& place) : TPlacedBitmap(*bitmap, place) {
        fTaken = std::move(bitmap);
    }

    const TPXBitmap& operator*() const { return *fBitmap; }
    const TPXBitmap* operator->() const { return fBitmap; }
    const TPXBitmap* Alpha() const { return fAlpha ? fAlpha.get() : fBitmap->AlphaChannelOpt(); }
    TPXBitmap& Change() {
        if (!fTaken || fTaken->IsVirtual()) {
            auto copy = std::make_unique<TPXBitmap>(*fBitmap);
            if (fAlpha)
                copy->ReplaceAlphaChannel(std::move(fAlpha));
            Take(std::move(copy));
        }
        return *fTaken;
    }
    void Take(std::unique_ptr<TPXBitmap> bitmap) {
        fBitmap = bitmap.get();
        fTaken = std::move(bitmap);
        fAlpha.reset();
    }
    // Needs no copy of the colours.
    void ReplaceAlpha(std::unique_ptr<TPXBitmap> alpha) {
        (fTaken ? fTaken->ReplaceAlphaChannel(std::move(alpha)) : void(fAlpha = std::move(alpha)));
    }
    bool IsBorrowed() const { return !fTaken; }
    std::unique_ptr<TPXBitmap> Release() { return std::move(fTaken); } // null for a borrowed bitmap
    // Changes the number of pixels, not the place.
    void Stretch(double x, double y, TResampleFilter filter);

    // The whole bitmap, over `place`.
    void PaintTo(TPXBitmap& dest, const TPXRectangle& place, const TPXRenderOptions& options) const;
    // After that: gives up all pixels but those that were seen there, as many as the screen has.
    void KeepShown();
    // Whether the pixels that are left are enough for this painting.
    bool CanPaintTo(const TPXBitmap& dest, const TPXRectangle& place, TResampleFilter filter) const;
    double PixelCount() const; // in memory

    // The part of the picture that the layer covers, and the part of the bitmap that lies there. A shadow
    // reaches beyond both.
    TRect Place;
    TRect Own;

    // Where the whole bitmap lies when it has as many pixels as its place, and what is left of that when it
    // is cropped.
    TRect Rect() const {
        return Bounds(Place.Left - Own.Left, Place.Top - Own.Top, fBitmap->Width(), fBitmap->Height());
    }
    TDRect Extent() const; // whatever the number of its pixels
    TRect Seen() const { return fCrop ? Intersection(Rect(), *fCrop) : Rect(); }
    void Crop(const TRect& rect) { fCrop = rect; }

private:
    TShownPart PartAt(const TPXBitmap& dest, const TPXRectangle& place, TResampleFilter filter) const;

    const TPXBitmap* fBitmap;
    std::unique_ptr<TPXBitmap> fTaken;
    std::unique_ptr<TPXBitmap> fAlpha; // in place of a borrowed bitmap's own
    std::unique_ptr<TPXBitmap> fShown; // all that is left of the bitmap besides its size
    mutable TShownPart fPainted;
    mutable bool fIsPaintedWithAlpha = true;
    std::optional<TRect> fCrop;
};

struct TLookOptions {
    TResampleFilter Filter = rfFastLinear; // brings pictures to their size, unless they have their own
    TPXAntialiasMode RotationFilter = pxrBilinear; // turns pictures
    bool ForScreen = false;   // to be painted: the layer may keep its drawing, and be turned as it is read
    bool EnableAlpha = true;  // drawn layers are transparent around their figure
    bool FastDrawing = false; // drawn layers may leave out their smoothing
    bool Feathers = true;
    bool Shades = true;      // inner glow, soft shadow, smoothed edges
    bool CastsShadow = true; // the background never does
    bool ShadowOnly = false; // the soft shadow, without what casts it
    // All that is looked at of a drawn layer, in pixels of the picture from its corner: the rest may be
    // missing. Without it, the look is whole.
    std::optional<TDRect> Seen;

    friend bool operator==(const TLookOptions&, const TLookOptions&) = default;
};

// All that a look is made of besides the layer's own properties and pixels.
struct TLookOrigin {
    TDPoint Scale;
    TLookOptions Options;
    TPXVSoftShadow Shadow, Glow;
    int ShadowThreshold = 0;
    TColor Smoothing = clNone;
    size_t Mask = 0; // a hash of all that it is made of; 0 without one
    TRect MaskPlace; // from the layer's position

    friend bool operator==(const TLookOrigin&, const TLookOrigin&) = default;
};

// A look that a layer keeps for its next painting, wherever it has moved by then. Changes of the layer drop
// it.
struct TKeptLook {
    TLookOrigin Origin;
    TPlacedBitmap Look;
    TPoint Position; // the layer's, that the look's place goes with
};

// The layer, seen through `mask` when there is one, with `scale` pixels for each pixel of the picture. All
// that is given to it is measured in pixels of the picture, and applied in this order: smoothed edges, the
// mask at its place in the picture, a picture's border, turning, flipping, feathering, inner glow, soft
// shadow. Opacity and blending are left to whoever lays it over something.
TPlacedBitmap LookOf(TPXLayer& layer, TPXLayer* mask, TDPoint scale, const TLookOptions& how);

// The part of the upright figure that a look at this scale is made of, in its pixels.
TRect PartToDraw(const TPXLayer& layer, TDPoint scale, const TLookOptions& how);

// From the `pixels` of a layer that is neither turned nor flipped yet to the points of the picture where they
// are shown, by a view that draws a turned picture with so much `detail`.
QTransform ToPicture(const TPXLayer& layer, TSize pixels, double detail = 1);
// As many as a picture has when it has been turned smoothly.
TSize TurnedPixels(const TPXLayer& picture, double detail);

// The single pixel that a view has for a background where nobody has put a picture, or taken it away from
// under the layers. It is never seen. Everywhere else, and wherever it is shown larger, a pixel is a picture.
bool IsEmptyBackground(const TPXLayer& layer);
// The same of the lowest layer of a stack that may belong to no view.
bool IsEmptyBackground(const TPXLayer& lowest, bool isAlone);

// A picture in a view has its pixels in the document, or those that its bitmap has more when it is seen
// enlarged: so many for each one of the document. What is done to it then looks the same at each zoom, unless
// it would take far more memory than the bitmap.
double DetailInView(const TPXLayer& picture);

// The lowest layer of its view.
bool IsBackground(const TPXLayer& layer);
// To the background, which is whole itself, also when it is turned. An empty one cuts nothing off.
bool IsCropped(const TPXLayer& layer);
// What a file says of the layer. Where its view crops all of them, that is so of those which are cut.
bool IsCroppedInFiles(const TPXLayer& layer);

// The part of the picture that the layer covers, effects aside: its box, and that of a turned picture.
TRect CoveredRect(const TPXLayer& layer);
// The part in which a layer above `background` can be seen, where it, or every layer, is cropped to that.
TRect CoveredRect(const TPXLayer& layer, const std::optional<TRect>& background, bool areAllCropped);
// What the layers above `background` are cropped to. An empty one cuts nothing off.
std::optional<TRect> CroppingRect(const TPXLayer& background);
// The box from which the layer comes to its place when it is turned about the middle of that, wherever its
// own centre of rotation is.
TDRect BoxTurnedAboutItsMiddle(const TPXLayer& layer);
// A turned picture of this size is shown around the point that the layer's middle has come to.
TRect TurnedPlace(const TPXLayer& layer, TSize size);

// The layer has more than its figure or its picture: a shadow, a glow or soft edges.
bool HasEffects(const TPXLayer& layer);
// Nothing of all that has to be done: the layer shows its own bitmap as it is.
bool ShowsPlainBitmap(const TPXLayer& layer);
// Stands in for the filter `asked` while there is no time for it. Pixels are picked then; but the means of an
// opaque `picture` that is shown smaller are quickly made, and a plan keeps its thin lines.
TResampleFilter QuickFilter(const TPXLayer& layer, const TPXBitmap& picture, TResampleFilter asked);

// The bitmap, whose first pixel lies at `corner`, becomes transparent outside `area`.
void ShowOnly(TPXBitmap& bitmap, TPoint corner, const TRect& area);

// The bitmap's colours as they are painted, whatever its format and its settings for contrast and range, in
// px24RGB; with its alpha.
std::unique_ptr<TPXBitmap> AsShown(const TPXBitmap& bitmap);

}
