// What the parameters say about a picture, put into the markers that its JPEG is written with.
#pragma once

namespace pixolan {

class TIOParams;

// The resolution that image editors keep beside the file's own, the IPTC records, the EXIF block and the XMP
// packet. Raises EImageDataError when no marker can hold the EXIF fields.
void UpdateJpegMarkers(TIOParams& params);

}
