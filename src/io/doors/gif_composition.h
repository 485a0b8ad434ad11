// What an animation shows while a frame is on: the frame over what the ones before have left behind.
#pragma once

#include <cstdint>

#include "bitmap/pxxBitmaps.h"
#include "codecs/gif/gif.h"
#include "foundation/desktop/file_stamp.h"
#include "params/io_enums.h"

namespace pixolan {

struct TGIFFrame {
    int X = 0; // its place on the screen
    int Y = 0;
    int ScreenWidth = 0;
    int ScreenHeight = 0;
    TPXGIFAction Action = ioGIF_None; // what becomes of it before the next frame
    TRGB Background = {};
};

class TGIFComposer {
public:
    // Draws the next frame, whose alpha is 0 or 255; it is px24RGB afterwards. `dataBytes` is the size of the
    // file, which no screen may exceed by too much.
    void Add(TPXBitmap& frame, const TGIFFrame& place, int64_t dataBytes);
    // px24RGB with an alpha channel.
    const TPXBitmap& Picture() const { return fPicture; }
    // What the last frame leaves behind for the next one.
    const TPXBitmap& Ground();

private:
    void DisposeOfLast();
    void Enlarge(int width, int height, TRGB background, int64_t dataBytes);

    TPXBitmap fPicture;
    TPXBitmap fRestore; // what lies below a frame that is to vanish
    TGIFFrame fLast;
    TRect fLastRect;
};

// The animation at the frame that was shown last, from where the next one is a single step.
struct TGIFComposition {
    // The next frame, with the parameters that were read with it.
    void Add(TPXBitmap& frame, const TIOParams& params, int64_t dataBytes);
    // The whole screen.
    void Show(TPXBitmap& picture) const;
    // The parameters then describe it as a frame that owes nothing to the others.
    void Describe(TIOParams& params) const;

    TGIFComposer Composer;
    TFileStamp File;
    TGifBookmark Bookmark;
    int Index = -1;
    TPXPixelFormat PixelFormat = pxNull;
};

// Frame ImageIndex as it stands in the file, with its alpha.
void ReadGIFFrame(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                  int& frameCount, TGifBookmark* bookmark = nullptr);

}
