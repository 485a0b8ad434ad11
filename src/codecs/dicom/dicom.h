// DICOM medical images.
#pragma once

#include <functional>
#include <memory>
#include <span>

#include "bitmap/pixels/turns.h"
#include "codecs/dicom/dicom_writer.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXDicomTags;
class TStream;
class TFileCopy;
struct TProgressRec;

bool DicomIsValidStream(TStream& stream);
int DicomImageCount(TStream& stream);
int DicomImageCountFile(const QString& fileName);
// Reads the frame ImageIndex. For several frames of one file, see dicom_reader.h.
void DicomReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);

// A file is written in three steps: the tags, each frame, the end. Frames beyond `imagesCount` are ignored.
// The parameters contain the size and depth of the frames; `prepareTags` puts these into the tags. `turns`
// are those of the pictures since the tags were read. All three functions raise EPXException for what can't
// be written.
std::unique_ptr<TPXDicomWriteContext> BeginDicomWrite(TStream& stream, TIOParams& params, int imagesCount,
                                                      bool prepareTags, TProgressRec& progress,
                                                      const TPXTurns& turns = {});
void AddDicomWriteImage(TPXDicomWriteContext& context, TPXBitmap& bitmap);
void EndDicomWrite(std::unique_ptr<TPXDicomWriteContext> context);

// Copies the file with its tags replaced; nullptr keeps them. Tags that describe the pixels are never
// replaced. Returns false when the source can't be read.
bool DicomInjectTags(TStream& source, const TPXDicomTags* tags, TStream& destination);

struct TDicomStoredFrame {
    std::shared_ptr<const TFileCopy> File;
    int Index;
};
// Copies frames of one or several files as they are stored, into a file with the tags of `params`. `goesOn`
// is called for each frame, and returns False to stop. Returns False, and writes nothing, when a tag depends
// on a frame that would be missing, when the frames can't be separated, or when the pixels of the files
// differ in their meaning. Without a destination, only checks whether the frames can be copied.
bool DicomCopyFrames(std::span<const TDicomStoredFrame> frames, TIOParams& params, TStream* destination,
                     const std::function<bool()>& goesOn = {});

}
