// GIF pictures and animations.
#pragma once

#include <memory>

#include <QString>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXMask;
class TStream;
struct TProgressRec;

// Reads frame GIF_ImageIndex as it stands in the file, smaller than the screen where the file says so.
// `imageCount` receives the number of frames.
void GifReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   int& imageCount, std::unique_ptr<TPXMask>* alphaMask = nullptr);
void GifWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

// Insert the bitmap as frame GIF_ImageIndex; the result is the number of frames afterwards, 0 when the file
// is no GIF.
int GifInsertFrameFile(const QString& fileName, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);
int GifInsertFrameStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);
// The number of frames that stay; the file only changes with `save`.
int DeleteGIFFrame(const QString& fileName, int index, bool save);
void WriteGIFLoopExtension(const QString& fileName, int loopCount, int minWidth, int minHeight);

}
