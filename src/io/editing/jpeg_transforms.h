// Turning, mirroring and cropping JPEG files without loss. Only whole blocks of a picture can be moved so: a
// turn or a mirror cuts off up to 15 rows or columns at the edges, unless the options say
// `KeepsWholePicture`.
#pragma once

#include <QString>

#include "codecs/jpeg/jpeg_transform.h"

namespace pixolan {

class TStream;
struct TProgressRec;

// With `updateEXIF` the result gets a new thumbnail and its new size, and unless it was only cropped, the
// orientation 1. What follows the picture in its file comes along: films as they are, previews and gain maps
// turned or cut like it. A picture that is cut off or damaged is refused, and the output gets nothing.

// Failure is the abort flag.
void CropJpegLossless(TStream& input, TStream& output, TProgressRec& progress,
                      const TJpegTransformOptions& options, bool updateEXIF);
bool JpegTransformStream(TStream& input, TStream& output, const TJpegTransformOptions& options,
                         bool updateEXIF);
// The output file is replaced when the new one is complete; it may be the input.
bool JpegTransformFile(const QString& inFileName, const QString& outFileName,
                       const TJpegTransformOptions& options, bool updateEXIF);
// With `force` also a file that is write-protected, which it stays.
bool JpegTransformFileInPlace(const QString& fileName, const TJpegTransformOptions& options, bool updateEXIF,
                              bool force);

}
