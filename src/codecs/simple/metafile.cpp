/*
 * Recognizes EMF and WMF data by a few fields of their headers, without going through the records
 * that follow.
 */
#include "codecs/simple/metafile.h"

#include "bitmap/metafile/emf_records.h"
#include "bitmap/metafile/wmf_records.h"
#include "codecs/guard.h"

namespace pixolan {

bool IsEMFStream(TStream& stream) {
    return PeekStream(stream, false, [&] {
        return stream.ReadValue<TEmfFrame>().Type == emfHeader &&
               stream.ReadValue<TEmfHeader>().Signature == EmfSignature;
    });
}

bool IsWMFStream(TStream& stream) {
    return PeekStream(stream, false, [&] {
        const int64_t start = stream.Position();
        // The placeable header is optional in WMF, so without its key the same bytes are read
        // again as the plain header.
        if (stream.ReadValue<TWmfPlaceableHeader>().Key != WmfPlaceableKey)
            stream.SetPosition(start);
        const auto header = stream.ReadValue<TWmfHeader>();
        return header.Type == 1 && 2u * header.HeaderWords == sizeof header && header.Parameters == 0;
    });
}

}
