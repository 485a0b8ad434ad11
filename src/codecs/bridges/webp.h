// WebP pictures.
#pragma once

#include <QString>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool IsWebPStream(TStream& stream);
// Reads px24RGB with an alpha channel or, with NativePixelFormat, px32RGB with alpha in the fourth byte. Of
// an animation, reads the first frame.
void WebPReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
// Writes the picture without loss, or with ImageQuality. Raises EPXException when it fails.
void WebPWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);
// Copies the file with the metadata of the parameters. The picture isn't encoded again.
void WebPCopyWithTexts(TStream& source, TStream& target, TIOParams& params);

// The engine is the plug-in pxpiWebP. These functions load it; with `raiseError` a missing one raises
// EPXException.
bool WebPLibAvailable(bool useExeFolder = false, bool raiseError = false);
bool WebPLibAvailableIn(const QString& folder, bool raiseError = false);
QString GetWebPLibVersion();
void RegisterWebPPlugIn();

}
