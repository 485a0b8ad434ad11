// Turns, mirrors and crops JPEG files without loss. This can only move whole blocks of a picture, so turning
// or mirroring cuts off rows or columns at the edges, usually up to 15, unless the options say
// `KeepsWholePicture`.
#pragma once

#include <QString>

#include "codecs/jpeg/jpeg_transform.h"

namespace pixolan {

class TStream;
struct TProgressRec;

// With `updateEXIF` the result gets a new thumbnail, its new size and, unless it was only cropped, the
// orientation 1. The data after the picture in its file are kept: films as they are, previews and gain maps
// turned or cropped like the picture. A picture that is cut off or damaged is refused, and nothing is written
// to the output.

// Sets the abort flag on failure.
void CropJpegLossless(TStream& input, TStream& output, TProgressRec& progress,
                      const TJpegTransformOptions& options, bool updateEXIF);
bool JpegTransformStream(TStream& input, TStream& output, const TJpegTransformOptions& options,
                         bool updateEXIF);
// The output file is only replaced when the new one is complete. It may be the input file.
bool JpegTransformFile(const QString& inFileName, const QString& outFileName,
                       const TJpegTransformOptions& options, bool updateEXIF);
// With `force` this also changes a write-protected file, which stays write-protected.
bool JpegTransformFileInPlace(const QString& fileName, const TJpegTransformOptions& options, bool updateEXIF,
                              bool force);

}
