// Renders a layer with its effects. The window, merging and all file formats use these functions.
#pragma once

#include <memory>
#include <optional>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/soft_shadow.h"
#include "processing/bitmap_methods/shown_part.h"
#include "processing/convert/document_colors.h"

class QTransform;

namespace pixolan {

class TPXICC;
class TPXLayer;

// A bitmap and its place in the picture. A bitmap that belongs to someone else is copied before its first
// change.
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
    // Doesn't copy the colours of a borrowed bitmap.
    void ReplaceAlpha(std::unique_ptr<TPXBitmap> alpha) {
        (fTaken ? fTaken->ReplaceAlphaChannel(std::move(alpha)) : void(fAlpha = std::move(alpha)));
    }
    bool IsBorrowed() const { return !fTaken; }
    std::unique_ptr<TPXBitmap> Release() { return std::move(fTaken); } // null for a borrowed bitmap
    // Changes the number of pixels, but not the place in the picture.
    void Stretch(double x, double y, TResampleFilter filter);

    // Paints the whole bitmap over `place`.
    void PaintTo(TPXBitmap& dest, const TPXRectangle& place, const TPXRenderOptions& options) const;
    // Keeps only the pixels that the last PaintTo has shown, in the resolution of the screen.
    void KeepShown();
    // Whether the remaining pixels are enough for this painting.
    bool CanPaintTo(const TPXBitmap& dest, const TPXRectangle& place, TResampleFilter filter) const;
    double PixelCount() const; // in memory

    // `Place` is the part of the picture that the layer covers, and `Own` the part of the bitmap that lies
    // there. A shadow reaches beyond both.
    TRect Place;
    TRect Own;

    // Returns the place of the whole bitmap if it has the pixels of the picture. `Seen` is what cropping
    // leaves of it.
    TRect Rect() const {
        return Bounds(Place.Left - Own.Left, Place.Top - Own.Top, fBitmap->Width(), fBitmap->Height());
    }
    TDRect Extent() const; // the same for any number of pixels
    TRect Seen() const { return fCrop ? Intersection(Rect(), *fCrop) : Rect(); }
    void Crop(const TRect& rect) { fCrop = rect; }

private:
    TShownPart PartAt(const TPXBitmap& dest, const TPXRectangle& place, TResampleFilter filter) const;

    const TPXBitmap* fBitmap;
    std::unique_ptr<TPXBitmap> fTaken;
    std::unique_ptr<TPXBitmap> fAlpha; // replaces that of a borrowed bitmap
    std::unique_ptr<TPXBitmap> fShown; // the pixels that KeepShown has kept
    mutable TShownPart fPainted;
    mutable bool fIsPaintedWithAlpha = true;
    std::optional<TRect> fCrop;
};

struct TLookOptions {
    TResampleFilter Filter = rfFastLinear;         // for resizing pictures that have no filter of their own
    TPXAntialiasMode RotationFilter = pxrBilinear; // for rotating pictures
    bool ForScreen = false;   // allows cached figures, and rotation while the bitmap is read
    bool EnableAlpha = true;  // drawn layers are transparent around their figure
    bool FastDrawing = false; // drawn layers may leave out their smoothing
    bool Feathers = true;
    bool Shades = true;          // inner glow, soft shadow, smoothed edges
    bool CastsShadow = true;     // has no effect on the background
    bool ShadowOnly = false;     // the soft shadow without the layer itself
    TDocumentColors Colors = {}; // of the document that will contain the look
    // The part of a drawn layer that is needed, in pixels of the picture from the layer's corner; the rest
    // may be missing. Empty if all of it is needed.
    std::optional<TDRect> Seen;

    friend bool operator==(const TLookOptions&, const TLookOptions&) = default;
};

// Everything that a look depends on besides the layer's own properties and pixels.
struct TLookOrigin {
    TDPoint Scale;
    TLookOptions Options;
    TPXVSoftShadow Shadow, Glow;
    int ShadowThreshold = 0;
    TColor Smoothing = clNone;
    size_t Mask = 0; // a hash of the mask's state; 0 without a mask
    TRect MaskPlace; // relative to the layer's position

    friend bool operator==(const TLookOrigin&, const TLookOrigin&) = default;
};

// A look that a layer keeps for its next painting. It stays valid when the layer is moved; other changes
// discard it.
struct TKeptLook {
    TLookOrigin Origin;
    TPlacedBitmap Look;
    TPoint Position; // of the layer, for which `Look.Place` is valid
};

// Returns the profile of the document that the layer belongs to, which is that of its lowest layer; null
// stands for sRGB. A layer without a view counts as the lowest.
const TPXICC* DocumentProfileOf(TPXLayer& layer);
TDocumentColors DocumentColorsOf(TPXLayer& layer);
// Stores the document's profile in the layer's picture, without converting its colours. Files need it, while
// in a view all pictures have the document's colours anyway.
void NameDocumentProfile(TPXLayer& layer);
// Converts a colour that the user has chosen to the colours of the layer's document.
TColor InDocument(TPXLayer& layer, TColor chosen);

// Renders the layer, seen through `mask` if there is one, with `scale` pixels for each pixel of the picture.
// Effects are measured in pixels of the picture and applied in this order: smoothed edges, the mask at its
// place in the picture, a picture's border, rotation, flipping, feathering, inner glow, soft shadow. Opacity
// and blending are left to the caller.
TPlacedBitmap LookOf(TPXLayer& layer, TPXLayer* mask, TDPoint scale, const TLookOptions& how);

// Returns the part of the upright figure that a look at this scale needs, in pixels of the look and from the
// corner of the layer's box.
TRect PartToDraw(TPXLayer& layer, TDPoint scale, const TLookOptions& how);

// Returns the transform from a bitmap of the size `pixels`, which shows the layer before rotation and
// flipping, to the picture. `detail` is the DetailInView with which a view draws a rotated picture.
QTransform ToPicture(const TPXLayer& layer, TSize pixels, double detail = 1);
// Returns the size of a picture after smooth rotation.
TSize TurnedPixels(const TPXLayer& picture, double detail);

// Whether the layer is the single pixel that a view has as background if there is no picture, or if it was
// removed from under the layers. This pixel is never painted. A pixel anywhere else, or one that is shown
// larger, counts as a picture.
bool IsEmptyBackground(const TPXLayer& layer);
// The same for the lowest layer of a stack, which may have no view. `isAlone`: the stack has no other layer.
bool IsEmptyBackground(const TPXLayer& lowest, bool isAlone);

// Returns how many pixels a view works with for each pixel of the document: more than one if the picture is
// seen enlarged and its bitmap has them. Effects then look the same at each zoom. The number is limited where
// it would take far more memory than the bitmap.
double DetailInView(const TPXLayer& picture);

// Whether this is the lowest layer of its view.
bool IsBackground(const TPXLayer& layer);
// Whether the layer is cropped to the background. The background itself never is, and an empty one crops
// nothing.
bool IsCropped(const TPXLayer& layer);
// Whether files describe the layer as cropped. If the view crops all layers, this is true only for those that
// lose something by it.
bool IsCroppedInFiles(const TPXLayer& layer);

// Returns the part of the picture that the layer covers without its effects: its box, or the box around a
// rotated picture.
TRect CoveredRect(const TPXLayer& layer);
// Returns the covered part, enlarged by letters that reach out of the box.
TRect DrawnRect(TPXLayer& layer);
// Returns the covered part, within `background` if this layer or every layer is cropped to it.
TRect CroppedRect(const TPXLayer& layer, const TRect& background, bool areAllCropped);
// Returns the area to which layers above `background` are cropped; nothing if the background is empty.
std::optional<TRect> CroppingRect(const TPXLayer& background);
// Returns the upright box that, rotated about its own middle, lies where the layer does. The layer's centre
// of rotation may be elsewhere.
TDRect BoxTurnedAboutItsMiddle(const TPXLayer& layer);
// Returns the place of a rotated picture of this size. Its middle is where rotation puts the middle of the
// layer.
TRect TurnedPlace(const TPXLayer& layer, TSize size);

// Whether the layer has a shadow, a glow or soft edges.
bool HasEffects(const TPXLayer& layer);
// Whether the layer shows its own bitmap without any changes.
bool ShowsPlainBitmap(const TPXLayer& layer);
// Returns a fast replacement for the filter `asked`. This is rfNone, except for an opaque `picture` that is
// shown reduced: averaging is fast there, and keeps the thin lines of a plan.
TResampleFilter QuickFilter(const TPXLayer& layer, const TPXBitmap& picture, TResampleFilter asked);

// Makes the bitmap transparent outside `area`. `corner` is the place of its first pixel.
void ShowOnly(TPXBitmap& bitmap, TPoint corner, const TRect& area);

// Returns the bitmap in px24RGB with its alpha. Settings for contrast and range are applied to the colours,
// as when it is painted.
std::unique_ptr<TPXBitmap> AsShown(const TPXBitmap& bitmap);

}
