// What the parameters say about a picture, put into the markers that its JPEG is written with.
#pragma once

namespace pixolan {

class TIOParams;

// The resolution that image editors keep beside the file's own, the IPTC records, the EXIF block, the XMP
// packet and the annotations. Raises EImageDataError when no marker can hold IPTC, EXIF or annotations.
void UpdateJpegMarkers(TIOParams& params);

}
