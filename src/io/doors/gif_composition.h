// Composes what an animation shows at a frame: the frame, over what the frames before it have left behind.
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
    TPXGIFAction Action = ioGIF_None; // what happens to it before the next frame
    TRGB Background = {};
};

class TGIFComposer {
public:
    // Draws the next frame, whose alpha must be 0 or 255. The frame becomes px24RGB. `dataBytes` is the size
    // of the file, which limits the size of the screen.
    void Add(TPXBitmap& frame, const TGIFFrame& place, int64_t dataBytes);
    // Returns a px24RGB bitmap with an alpha channel.
    const TPXBitmap& Picture() const { return fPicture; }
    // Returns what the last frame leaves behind for the next one.
    const TPXBitmap& Ground();

private:
    void DisposeOfLast();
    void Enlarge(int width, int height, TRGB background, int64_t dataBytes);

    TPXBitmap fPicture;
    TPXBitmap fRestore; // what lies below a frame that will be removed
    TGIFFrame fLast;
    TRect fLastRect;
};

// The animation at the last frame that was shown, from which the next one is only a step away
struct TGIFComposition {
    // Draws the next frame. `params` must have been read with it. Raises when the frames up to this one have
    // too many pixels for a file of `dataBytes`.
    void Add(TPXBitmap& frame, const TIOParams& params, int64_t dataBytes);
    // Copies the whole screen.
    void Show(TPXBitmap& picture) const;
    // Describes the screen as a frame that doesn't depend on others.
    void Describe(TIOParams& params) const;

    TGIFComposer Composer;
    TFileStamp File;
    TGifBookmark Bookmark;
    int Index = -1;
    TPXPixelFormat PixelFormat = pxNull;
    int64_t Drawn = 0; // pixels of all frames
    bool IsTooMuch = false;
};

// Changes the parameters of a frame to those of the whole screen, which doesn't depend on other frames.
void DescribeWholeScreen(TIOParams& params, TSize screen);

// Reads frame ImageIndex as it is stored in the file, with its alpha.
void ReadGIFFrame(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                  int& frameCount, TGifBookmark* bookmark = nullptr);

}
