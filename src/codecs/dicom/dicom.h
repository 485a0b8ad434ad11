// DICOM medical images.
#pragma once

#include <memory>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXDicomTags;
class TPXDicomWriteContext;
class TStream;
struct TProgressRec;

bool DicomIsValidStream(TStream& stream);
int DicomImageCount(TStream& stream);
// Frame ImageIndex.
void DicomReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);

// A file is written in three steps: the tags, each frame, the end. Frames above `imagesCount` are ignored.
std::unique_ptr<TPXDicomWriteContext> BeginDicomWrite(TStream& stream, TIOParams& params, int imagesCount,
                                                      bool prepareTags, TProgressRec& progress);
void AddDicomWriteImage(TPXDicomWriteContext& context, TPXBitmap& bitmap);
void EndDicomWrite(std::unique_ptr<TPXDicomWriteContext> context);

// Copies the file with its tags replaced; nullptr keeps them.
bool DicomInjectTags(TStream& source, const TPXDicomTags* tags, TStream& destination);

}
