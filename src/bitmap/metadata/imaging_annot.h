// The annotations that document scanning programs keep in TIFF tag 32932: lines, rectangles, notes and
// pictures over the page.
//
// imaging_annot.cpp: the block in the file. imaging_annot_moves.cpp: marks on a page that is turned or cut.
// viewer/layers/annotation_layers.cpp: marks as layers.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include <QByteArray>

#include "bitmap/pixels/turns.h"
#include "foundation/pxxDefs.h"
#include "platform/geometry.h"

namespace pixolan {

class TIOParams;
class TPixolanView;
class TPXBitmap;

inline constexpr uint16_t ImagingAnnotTIFFTag = 32932;

enum TPXImagingMarkKind : int32_t {
    pxmkImage = 1,
    pxmkImageReference = 2,
    pxmkLine = 3,
    pxmkFreehandLine = 4,
    pxmkHollowRectangle = 5,
    pxmkFilledRectangle = 6,
    pxmkTypedText = 7,
    pxmkTextFromFile = 8,
    pxmkTextStamp = 9,
    pxmkNote = 10,
    pxmkForm = 12,
    pxmkOCRRegion = 13,
};

struct LOGFONTA {
    int32_t lfHeight, lfWidth, lfEscapement, lfOrientation, lfWeight;
    uint8_t lfItalic, lfUnderline, lfStrikeOut, lfCharSet;
    uint8_t lfOutPrecision, lfClipPrecision, lfQuality, lfPitchAndFamily;
    std::array<char, 32> lfFaceName;
};

// The attributes as the file has them. Truth values are 0 or any other number; the colours' fourth bytes are
// unused.
struct OIAN_MARK_ATTRIBUTES {
    TPXImagingMarkKind uType;
    TRect lrBounds;
    TRGBA rgbColor1;
    TRGBA rgbColor2; // for a note's text
    int32_t bHighlighting;
    int32_t bTransparent;
    int32_t uLineSize;
    uint32_t uReserved1, uReserved2;
    LOGFONTA lfFont; // the height is in pixels times FontScale / 1000, and positive
    uint32_t bReserved3;
    int32_t Time;
    int32_t bVisible;
    uint32_t dwReserved4; // permissions
    std::array<int32_t, 10> lReserved;
};
static_assert(sizeof(OIAN_MARK_ATTRIBUTES) == 164);

// One mark.
struct TPXImagingObject {
    static constexpr int FontScale = 7500;

    OIAN_MARK_ATTRIBUTES attrib{};
    std::vector<TPoint> points; // for lines; counted from the top left of the bounds
    QByteArray text;
    std::shared_ptr<const TPXBitmap> image;

    bool IsLine() const { return attrib.uType == pxmkLine || attrib.uType == pxmkFreehandLine; }
    bool IsText() const { return attrib.uType >= pxmkTypedText && attrib.uType <= pxmkNote; }
};

class TPXImagingAnnot {
public:
    // The parameters that own this object; borrowed.
    TIOParams* Parent = nullptr;
    bool UserChanged = false;

    int ObjectsCount() const { return int(fObjects.size()); }
    const TPXImagingObject& GetObject(int index) const { return fObjects.at(size_t(index)); }
    void AddObject(TPXImagingObject mark) {
        fObjects.push_back(std::move(mark));
        fPresent.clear();
    }
    void Clear() {
        fObjects.clear();
        fPresent.clear();
    }
    void Assign(const TPXImagingAnnot& source) {
        fObjects = source.fObjects;
        fUnmoved = source.fUnmoved;
        fWritten = source.fWritten;
        fPresent = source.fPresent;
    }
    // Each mark stays on its part of the page, and disappears when that part is cut off. When the page is
    // back in its old state, all marks are as they were.
    void Move(const TPXPath& before, const TPXPath& now);

    // Appends the marks up to the first entry that doesn't fit into the block.
    void LoadFromStandardBuffer(const QByteArray& buffer);
    // Returns an empty buffer when there are no marks.
    QByteArray SaveToStandardBuffer() const;

    // Without `target`, these use the view of the IO component that the parent belongs to; when there is
    // none, they raise EPXException.
    void CopyToTPixolanView(TPixolanView* target = nullptr) const;
    void CopyFromTPixolanView(TPixolanView* target = nullptr);
    void DrawToBitmap(TPXBitmap& target) const;
    // The library has no component for vector objects, so both raise EPXException.
    [[noreturn]] void CopyToTPixolanVect() const;
    [[noreturn]] void CopyFromTPixolanVect();

private:
    std::vector<TPXImagingObject> fObjects;
    std::vector<TPXImagingObject> fUnmoved; // as they were when the page lay as in `fWritten`
    TPXPath fWritten, fPresent;
};

}
