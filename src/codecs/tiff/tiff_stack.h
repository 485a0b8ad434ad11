// What the pages of a stack have in common, and whether a description that speaks of all of them is true
#pragma once

#include <cstdint>
#include <vector>

#include <QByteArray>

namespace pixolan {

class TStream;
struct TTIFFPageTable;
struct TTIFFTree;

// What programs take from the first page of a stack for all of its pages. Python leaves out pages of another
// form.
struct TTIFFPlaneForm {
    int64_t Width, Height, Samples, Bits, SampleFormat, Photometric, FillOrder;
    int64_t Compression, Predictor;
    int64_t RowsPerStrip;          // the height at most
    int64_t TileWidth, TileLength; // 0 for strips
    bool HasPlanes;

    bool operator==(const TTIFFPlaneForm&) const = default;
};

// Returns the forms that a page may take on to be of one stack with the others: those of the first two pages,
// as one of them may be about to change, and of page `index`, each followed by those of its smaller copies.
// The file begins at the stream's position.
std::vector<TTIFFPlaneForm> FormsOfTIFFPages(TStream& stream, int index, TTIFFPageTable& pages);

// Whether the description of the first page is true for all pages, as laboratory programs trust it more than
// the tags. The planes of an ImageJ stack must all be alike. In an OME file, each page must be a plane of one
// of its pictures, and look as the text tells.
bool DescribesPages(const QByteArray& description, const TTIFFTree& file);
// Whether the description of an OME file has planes beyond this number of pages.
bool NamesMorePages(const QByteArray& omeDescription, int pages);

}
