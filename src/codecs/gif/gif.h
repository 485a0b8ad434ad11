// GIF pictures and animations.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include <QStringList>

#include "params/io_enums.h"
#include "platform/geometry.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXMask;
class TStream;
struct TPXTurns;
struct TProgressRec;

// Where a read has ended. With it the next frame is found without a walk through the whole file.
struct TGifBookmark {
    int NextFrame = 0; // 0: nothing is known yet
    int64_t Position = 0;
    int FrameCount = 0;
    int LoopCount = -1; // as TIOParams::GIF_LoopCount
    QStringList Comments;
    QByteArray Xmp;
};

// What stands in front of an XMP packet. That is no chain of blocks; who takes it for one, and its bytes for
// their lengths, comes to the end all the same: behind it stand 1 and all lengths down to 0.
inline constexpr QByteArrayView GifXmpName("XMP DataXMP"), GifXmpEnd("\x01\xFF\xFE\xFD");

// Reads frame GIF_ImageIndex as it stands in the file, smaller than the screen where the file says so.
// `imageCount` receives the number of frames.
void GifReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   int& imageCount, std::unique_ptr<TPXMask>* alphaMask = nullptr,
                   TGifBookmark* bookmark = nullptr);
void GifWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);
// The same for a picture that others will follow.
void GifWriteFirstFrame(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

// What shows the bitmap as a frame with a colour table of its own.
struct TGifFrameBlocks {
    QByteArray Control;
    QByteArray Image;
};
// `bitsOfOthers` are those of the file's colour table; 0 for a frame that is alone.
TGifFrameBlocks EncodeGIFFrame(TPXBitmap& bitmap, TIOParams& params, int bitsOfOthers = 8);
// Empty where there is nothing to write.
QByteArray EncodeGIFComments(const QStringList& comments);
QByteArray EncodeGIFXmp(const QByteArray& packet);

// A new file of many frames, on a screen that has room for them all.
class TGifAnimation {
public:
    void Add(TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress, bool hasOthers = true);
    void RepeatLast();
    // `loopCount` 0 repeats for ever; without one the file doesn't say.
    void Write(TStream& stream, std::optional<int> loopCount) const;

private:
    QByteArray fFirst; // a whole file
    QByteArray fOthers;
    TGifFrameBlocks fLast; // of the others
    int fWidth = 0;
    int fHeight = 0;
};

// ---- Changes without decoding ----
//
// What is no GIF, has blocks of wrong lengths, or is cut off in a part that is to stay, is refused and left
// as it is. The others become files of version 89a.

// Insert the bitmap as frame GIF_ImageIndex, or behind the last one. The result is the number of frames
// afterwards; 0, with the abort flag set, when nothing was done.
int GifInsertFrameFile(const QString& fileName, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);
int GifInsertFrameStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

// The number of frames that stay, 0 when refused; the file only changes with `save`.
int DeleteGIFFrame(const QString& fileName, int index, bool save);
// Has room for each frame, whatever the header says.
TSize LeastGIFScreen(TStream& stream);
std::optional<int> CopyGIFWithoutFrame(TStream& source, TStream& target, int index);

struct TGifFrameChange {
    int Index = 0;
    TPXGIFAction Action = ioGIF_None; // what becomes of the frame before the next one
    TGifFrameBlocks Frame = {};       // takes its place; empty for the frame as it is
};
bool CopyGIFWithChanges(TStream& source, TStream& target, const std::vector<TGifFrameChange>& changes);
// The comments and the XMP packet, which belong to all frames together, where they differ from `old`.
bool CopyGIFWithTexts(TStream& source, TStream& target, const TIOParams& old, const TIOParams& params);

// All frames, which become no larger by it and keep their colours. Raises for a damaged file, and when
// `goesOn`, which is asked while a large frame is read or written, answers False.
void TurnGIF(TStream& source, TStream& target, const TPXTurns& turn,
             const std::function<bool()>& goesOn = {});

// How often the animation repeats, 0 for ever, and the least size of its screen. False when refused.
bool WriteGIFLoopExtension(const QString& fileName, int loopCount, int minWidth, int minHeight);
// It repeats as it did. One that was a picture before does so for ever, unless it says how often.
bool CopyGIFWithRoom(TStream& source, TStream& target, int minWidth, int minHeight, bool wasPicture);

}
