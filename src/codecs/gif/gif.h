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

// The place where reading has ended. It allows the next frame to be found without going through the whole
// file.
struct TGifBookmark {
    int NextFrame = 0; // 0 if nothing is known yet
    int64_t Position = 0;
    int FrameCount = 0;
    int LoopCount = -1; // as TIOParams::GIF_LoopCount
    QStringList Comments;
    QByteArray Xmp;
};

// What precedes and follows an XMP packet, which isn't divided into blocks. Readers that take its bytes for
// the lengths of blocks still find the end: the packet is followed by 1 and all lengths from 255 down to 0.
inline constexpr QByteArrayView GifXmpName("XMP DataXMP"), GifXmpEnd("\x01\xFF\xFE\xFD");

// Reads frame GIF_ImageIndex as the file stores it, which may be smaller than the screen. `imageCount`
// receives the number of frames.
void GifReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   int& imageCount, std::unique_ptr<TPXMask>* alphaMask = nullptr,
                   TGifBookmark* bookmark = nullptr);
void GifWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);
// Writes a picture that other frames will follow.
void GifWriteFirstFrame(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

// The blocks that show a bitmap as a frame with a colour table of its own.
struct TGifFrameBlocks {
    QByteArray Control;
    QByteArray Image;
};
// `bitsOfOthers` is the number of bits in the file's colour table; 0 for a frame that is alone.
TGifFrameBlocks EncodeGIFFrame(TPXBitmap& bitmap, TIOParams& params, int bitsOfOthers = 8);
// Both functions return an empty array when there is nothing to write.
QByteArray EncodeGIFComments(const QStringList& comments);
QByteArray EncodeGIFXmp(const QByteArray& packet);

// The frames of a file as they are stored
struct TGifContent {
    QByteArray Screen; // the header, and the colour table for frames without one of their own
    TSize LeastScreen; // has room for each frame, whatever the header says
    std::vector<TGifFrameBlocks> Frames;
};
// Returns nothing for a damaged file, and for one that lacks the colours of a frame.
std::optional<TGifContent> ReadGIFContent(TStream& stream);

// Makes a new file of many frames, on a screen that has room for all of them.
class TGifAnimation {
public:
    void Add(TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress, bool hasOthers = true);
    // Adds a frame of a file as it is stored there, with the time that `params` tell.
    void Copy(const TGifContent& source, int frame, const TIOParams& params);
    void RepeatLast();
    // With `loopCount` 0 the animation repeats for ever; without a value the file doesn't tell.
    void Write(TStream& stream, std::optional<int> loopCount) const;

private:
    QByteArray fFirst; // a complete file
    QByteArray fOthers;
    TGifFrameBlocks fLast;      // the frame to repeat
    bool fIsTableTaken = false; // by frames that were copied without a colour table of their own
    int fWidth = 0;
    int fHeight = 0;
};

// ---- Changes without decoding ----
//
// These functions refuse a file that is no GIF, has blocks of wrong lengths, or is cut off in a part that is
// to stay, and leave it as it is. Other files get version 89a.

// Insert the bitmap as frame GIF_ImageIndex, or after the last one. Return the number of frames afterwards;
// 0, with the abort flag set, when nothing was done.
int GifInsertFrameFile(const QString& fileName, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);
int GifInsertFrameStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

// Returns the number of frames that stay, 0 when refused. The file only changes with `save`.
int DeleteGIFFrame(const QString& fileName, int index, bool save);
// Returns the size of a screen that has room for each frame, whatever the header says.
TSize LeastGIFScreen(TStream& stream);
std::optional<int> CopyGIFWithoutFrame(TStream& source, TStream& target, int index);

struct TGifFrameChange {
    int Index = 0;
    TPXGIFAction Action = ioGIF_None; // what happens to the frame before the next one is shown
    TGifFrameBlocks Frame = {};       // replaces the frame; empty to keep it
};
bool CopyGIFWithChanges(TStream& source, TStream& target, const std::vector<TGifFrameChange>& changes);
// Replaces the comments and the XMP packet, which belong to the whole file, where they differ from `old`.
bool CopyGIFWithTexts(TStream& source, TStream& target, const TIOParams& old, const TIOParams& params);

// Turns all frames, which stay as small as they are and keep their colours. Raises EImageDataError for a
// damaged file, and when `goesOn`, which is called while a large frame is read or written, returns false.
void TurnGIF(TStream& source, TStream& target, const TPXTurns& turn,
             const std::function<bool()>& goesOn = {});

// Sets how often the animation repeats, 0 for ever, and the least size of its screen. Returns false when
// refused.
bool WriteGIFLoopExtension(const QString& fileName, int loopCount, int minWidth, int minHeight);
// Enlarges the screen to at least this size. If the file was a single picture before, the animation repeats
// for ever, unless the file already tells how often.
bool CopyGIFWithRoom(TStream& source, TStream& target, int minWidth, int minHeight, bool wasPicture);

}
