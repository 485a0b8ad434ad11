// From the pictures of a film to bitmaps.
#pragma once

#include "platform/video/film_files.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;

// The bitmap becomes px24RGB in the picture's size; one that is so already keeps its storage.
bool CopyPictureToBitmap(const IVideoPicture& picture, TPXBitmap& bitmap);

// Null also for a file whose header has no frame rate.
std::unique_ptr<TFilmFrames> OpenAVIFrames(const QString& fileName);
// Names the package without which no film opens; empty where it is installed.
QString MissingForFilms();
// px1g for a film of one bit a pixel, else px24RGB. The parameters get size, depth and resolution.
bool ReadFilmFrame(TFilmFrames& frames, int index, TPXBitmap& bitmap, TIOParams& params);
void SetFrameSize(TIOParams& params, TSize size);
// The default one. The pixels of most DVDs are wider than high, which two resolutions tell, as in a fax.
void SetFrameResolution(TIOParams& params, const TFilmFrames& frames);
// In milliseconds.
double FrameDelay(const TFilmFrames& frames);

}
