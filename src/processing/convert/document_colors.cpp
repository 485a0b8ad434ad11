/*
 * Converts colours between the profile of a document and sRGB. The constructor makes a pair of
 * profiles or shares the last one made, and keeps none if the document looks like sRGB; the
 * conversions then leave colours as they are. FromScreen goes from sRGB to the document, ToScreen
 * the other way, and both work in place on a single colour or on the rows of a bitmap.
 */
#include "processing/convert/document_colors.h"

#include <mutex>

#include "bitmap/color_profile/icc.h"
#include "processing/rows/bands.h"

namespace pixolan {

struct TDocumentColors::TProfiles {
    explicit TProfiles(const TPXICC& document) {
        Document.Assign(document);
        Screen.Assign_sRGBProfile();
        AreAlike = Document.LooksLike(Screen);
    }
    static void Convert(TPXICC& from, const TPXICC& to, TRGB* row, int count) {
        from.Transform(to, pxcmsBGR, pxcmsBGR, row, row, count);
    }
    static void Convert(TPXICC& from, const TPXICC& to, TPXBitmap& bitmap, const TRect& part) {
        if (!part.IsEmpty())
            ForEachRow(part, {},
                       [&](int y) { Convert(from, to, bitmap.Row<TRGB>(y) + part.Left, part.Width()); });
    }

    TPXICC Document, Screen; // each keeps its colour transform to the other
    bool AreAlike;
};

// Keeps the profiles of the last document, as colour transforms take time to make.
TDocumentColors::TDocumentColors(const TPXICC* profile) {
    if (!profile)
        return;
    // Guards `last`, which objects made on different threads share.
    static std::mutex lock;
    static std::shared_ptr<TProfiles> last;
    const std::lock_guard guard(lock);
    if (!last || last->Document.Raw() != profile->WithColors().Raw())
        last = std::make_shared<TProfiles>(profile->WithColors());
    // A pair that looks alike still stays in `last`, so the next object for this document needn't
    // compare the profiles again.
    if (!last->AreAlike)
        fProfiles = last;
}

TRGB TDocumentColors::FromScreen(TRGB color) const {
    if (fProfiles)
        TProfiles::Convert(fProfiles->Screen, fProfiles->Document, &color, 1);
    return color;
}

TRGB TDocumentColors::ToScreen(TRGB pixel) const {
    if (fProfiles)
        TProfiles::Convert(fProfiles->Document, fProfiles->Screen, &pixel, 1);
    return pixel;
}

void TDocumentColors::FromScreen(TPXBitmap& bitmap, const TRect& part) const {
    if (fProfiles)
        TProfiles::Convert(fProfiles->Screen, fProfiles->Document, bitmap, part);
}

void TDocumentColors::ToScreen(TPXBitmap& bitmap, const TRect& part) const {
    if (fProfiles)
        TProfiles::Convert(fProfiles->Document, fProfiles->Screen, bitmap, part);
}

void TDocumentColors::FromScreen(TPXBitmap& picture) const {
    if (!fProfiles)
        return;
    FromScreen(picture, WholeBitmap(picture));
    // Assigned only after the pixels are converted, so that the profile describes them.
    picture.ColorProfile().Assign(fProfiles->Document);
}

bool operator==(const TDocumentColors& one, const TDocumentColors& other) {
    // Two objects for one document can hold different pairs if another document came in between,
    // so the profiles' data decides. Two objects without a pair are equal.
    return one.fProfiles == other.fProfiles ||
           (one.fProfiles && other.fProfiles &&
            one.fProfiles->Document.Raw() == other.fProfiles->Document.Raw());
}

}
