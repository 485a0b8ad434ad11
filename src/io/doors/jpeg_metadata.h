// Puts the metadata of the parameters into the markers with which a JPEG is written.
#pragma once

namespace pixolan {

class TIOParams;

// Updates the resolution that image editors store beside the file's own, the IPTC records, the EXIF block,
// the XMP packet and the annotations. Raises EImageDataError when IPTC, EXIF or annotations don't fit into a
// marker.
void UpdateJpegMarkers(TIOParams& params);

}
