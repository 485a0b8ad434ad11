// What the parameters say about a picture, put into the markers that its JPEG is written with.
#pragma once

namespace pixolan {

class TIOParams;

// The resolution that image editors keep beside the file's own, the IPTC records and the XMP packet.
void UpdateJpegMarkers(TIOParams& params);

}
