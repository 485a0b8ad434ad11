// Converts the pictures of a film to bitmaps.
#pragma once

#include "platform/video/film_files.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;

// The bitmap becomes px24RGB in the picture's size. If it already is, it keeps its storage.
bool CopyPictureToBitmap(const IVideoPicture& picture, TPXBitmap& bitmap);

// Also returns null for a file whose header has no frame rate.
std::unique_ptr<TFilmFrames> OpenAVIFrames(const QString& fileName);
// Returns a text that names the package without which no film can be opened, or an empty one if it is
// installed.
QString MissingForFilms();
// Reports why a frame can't be shown. `frames` is null when no film is open.
void ReportMissingFrame(const TFilmFrames* frames, int index);
// The bitmap becomes px1g for a film of one bit per pixel, otherwise px24RGB. The parameters get size, depth
// and resolution. Returns false and reports the reason when there is no such frame.
bool ReadFilmFrame(TFilmFrames& frames, int index, TPXBitmap& bitmap, TIOParams& params);
void SetFrameSize(TIOParams& params, TSize size);
// Sets the default resolution. The pixels of most DVDs are wider than high, which is expressed by two
// different resolutions, as in a fax.
void SetFrameResolution(TIOParams& params, const TFilmFrames& frames);

}
