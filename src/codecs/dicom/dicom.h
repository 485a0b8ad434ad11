// DICOM medical images.
#pragma once

#include <memory>

#include "codecs/dicom/dicom_writer.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXDicomTags;
class TStream;
struct TProgressRec;

bool DicomIsValidStream(TStream& stream);
int DicomImageCount(TStream& stream);
int DicomImageCountFile(const QString& fileName);
// Reads the frame ImageIndex. For several frames of one file, see dicom_reader.h.
void DicomReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);

// Removes the tags that tell how the picture lies in the patient if it has been turned, mirrored, cropped or
// resized since it was loaded. Other programs would take the patient's left for the right.
void ForgetOldPlaceInPatient(const TPXBitmap& bitmap, TIOParams& params);

// A file is written in three steps: the tags, each frame, the end. Frames beyond `imagesCount` are ignored.
// The parameters contain the size and depth of the frames; `prepareTags` puts these into the tags. All three
// functions raise EPXException for what can't be written.
std::unique_ptr<TPXDicomWriteContext> BeginDicomWrite(TStream& stream, TIOParams& params, int imagesCount,
                                                      bool prepareTags, TProgressRec& progress);
void AddDicomWriteImage(TPXDicomWriteContext& context, TPXBitmap& bitmap);
void EndDicomWrite(std::unique_ptr<TPXDicomWriteContext> context);

// Copies the file with its tags replaced; nullptr keeps them. Tags that describe the pixels are never
// replaced. Returns false when the source can't be read.
bool DicomInjectTags(TStream& source, const TPXDicomTags* tags, TStream& destination);

}
