// Whether a description that speaks of all pages of a file is true for them
#pragma once

#include <QByteArray>

namespace pixolan {

struct TTIFFTree;

// For the description of the first page, which programs of laboratories believe more than the tags. The
// planes of an ImageJ stack must all be alike. In an OME file, each page must be a plane of one of its
// pictures, and look as the text tells.
bool DescribesPages(const QByteArray& description, const TTIFFTree& file);
// Whether the description of an OME file has planes behind this number of pages.
bool NamesMorePages(const QByteArray& omeDescription, int pages);

}
