// Whether a page has annotations, without reading the rest of it.
#include "bitmap/metadata/pixolan_annot.h"
#include "codecs/guard.h"
#include "codecs/tiff/tiff.h"
#include "foundation/pxsettings.h"
#include "params/tiff/tiff_container.h"

namespace pixolan {

bool TPXPixolanAnnot::TIFFContainsPixolanAnnot(TStream& stream, int imageIndex) {
    return PeekStream(stream, false, [&] {
        TPXTIFFIFDReader page;
        int pageCount = 0;
        // The reader is only usable once the page has been opened, so this order matters; a page
        // that can't be opened counts as having no annotations. The tag comes from the global
        // settings, so annotations stored under a different number aren't found.
        return OpenTIFFPageIFD(stream, pageCount, imageIndex, page) &&
               BufferContainsPixolanAnnot(page.ReadRawData(uint16_t(PXGlobalSettings().ObjectsTIFFTag())));
    });
}

bool TPXPixolanAnnot::TIFFContainsPixolanAnnot(const QString& fileName, int imageIndex) {
    TFileStream file(fileName, fmOpenRead);
    return TIFFContainsPixolanAnnot(file, imageIndex);
}

}
