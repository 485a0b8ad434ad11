// The colours of a document and those of the screen. A user sees and chooses colours in sRGB, but a document
// may have another profile.
#pragma once

#include <memory>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;
class TPXICC;

// Converts what is drawn into a document, and what is shown of it. Callable from any thread.
class TDocumentColors {
public:
    TDocumentColors() = default;                     // sRGB
    explicit TDocumentColors(const TPXICC* profile); // null stands for sRGB

    bool AreSRGB() const { return !fProfiles; }
    TRGB FromScreen(TRGB color) const;
    TRGB ToScreen(TRGB pixel) const;
    // These convert a part of a bitmap in px24RGB.
    void FromScreen(TPXBitmap& bitmap, const TRect& part) const;
    void ToScreen(TPXBitmap& bitmap, const TRect& part) const;
    // Converts a whole picture in px24RGB, and gives it the profile of the document.
    void FromScreen(TPXBitmap& picture) const;

    friend bool operator==(const TDocumentColors& one, const TDocumentColors& other);

private:
    struct TProfiles;
    std::shared_ptr<TProfiles> fProfiles; // null if the document looks like sRGB
};

}
