// Loads the frames of a GIF file as the animation shows them.
#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "foundation/desktop/file_stamp.h"
#include "foundation/tasks/progress.h"
#include "io/component/codec_frame.h"
#include "io/doors/door.h"
#include "io/doors/gif_composition.h"
#include "io/picture/file_background.h"
#include "io/pxmio.h"
#include "platform/files/streams.h"

namespace pixolan {

// All frames of one file, decoded together. The stamp tells whether they still belong to the file
// that is asked for.
struct TGIFFrames {
    TFileStamp File;
    TPXMultiBitmap List;
};

bool KeepsAllGIFFrames(TPixolanIO& io) {
    return io.GIFFrameCaching == pxfcAllFrames && io.AttachedPixolan();
}

// The first call for a file decodes all its frames into the list. Later calls only copy one of
// them, as long as the stamp stays the same.
void TPixolanIO::TakeKeptGIFFrame(TCodecLoad& load) {
    const TFileStamp file = StampOf(load.Params.Filename);
    // An empty list counts as not loaded, so the file is read again after an attempt that gave no
    // frames.
    if (!fGIFFrames || fGIFFrames->File != file || fGIFFrames->List.Count() == 0) {
        fGIFFrames = std::make_shared<TGIFFrames>();
        fGIFFrames->File = file;
        TPixolanMIO reader(fGIFFrames->List);
        reader.NativePixelFormat = load.Params.NativePixelFormat;
        reader.OnProgress = [&](void*, int percent) {
            if (!NotifyProgress(load.Progress, percent))
                reader.SetAborting(true);
        };
        reader.LoadFromStreamGIF(load.Stream);
        // Frames from an aborted load must not stay behind, or the next call would take them for
        // the whole file.
        if (Aborting())
            return fGIFFrames.reset();
    }
    TPXMultiBitmap& frames = fGIFFrames->List;
    load.PageCount = frames.Count();
    if (frames.Count() == 0)
        return SetAborting(true);
    // The count is at least 1 here, which clamp needs for a valid range. With 10 frames, index 12
    // gives 9 and index -1 gives 0.
    const int index = std::clamp(load.Params.ImageIndex(), 0, frames.Count() - 1);
    frames.CopyToPXBitmap(index, *load.Bitmap);
    load.Params.Assign(*frames.Params(index));
    // The list only knows this when the frame's picture has been made.
    load.Params.GIF_FlagTranspColor = load.Bitmap->HasAlphaChannel();
    if (frames.GetImageInfo(index)->IsPartial)
        SetAborting(true);
}

// Keeps a bookmark, so that describing one frame after the other doesn't begin at the first frame each time.
static void DescribeGIFFrame(TCodecLoad& load, std::unique_ptr<TGIFComposition>& last) {
    TIOParams& params = load.Params;
    const TFileStamp file = StampOf(params.Filename);
    // Streams without a name can't be told apart, so they begin with a new bookmark each time.
    if (!last || last->File != file || file.Name.isEmpty()) {
        last = std::make_unique<TGIFComposition>();
        last->File = file;
    }
    GifReadStream(load.Stream, nullptr, params, load.Progress, load.PageCount, nullptr, &last->Bookmark);
    // A composed frame fills at least the animation's window: a frame of 40 x 30 in a window of
    // 100 x 80 is described as 100 x 80.
    if (load.PageCount > 1 && !params.GIF_RAWLoad) {
        params.Width = std::max(params.Width, params.GIF_WinWidth);
        params.Height = std::max(params.Height, params.GIF_WinHeight);
    }
}

void TPixolanIO::LoadGIFComposed(TCodecLoad& load) {
    TIOParams& params = load.Params;
    if (!load.Bitmap)
        return DescribeGIFFrame(load, fGIFComposition);
    if (params.GIF_RAWLoad)
        ReadGIFFrame(load.Stream, *load.Bitmap, params, load.Progress, load.PageCount);
    else if (KeepsAllGIFFrames(*this) && !params.Filename.isEmpty())
        TakeKeptGIFFrame(load);
    else
        ComposeGIF(load);
    if (load.Bitmap->IsEmpty())
        return;
    ShowFileBackground(
        *this, (params.GIF_FlagTranspColor ? params.GIF_TranspColor : params.GIF_Background).ToColor());
}

// Draws the frames one over the other up to the requested one, because a frame may hold only the
// changes to those before it.
void TPixolanIO::ComposeGIF(TCodecLoad& load) {
    TStream& stream = load.Stream;
    TIOParams& params = load.Params;
    TProgressRec& progress = load.Progress;
    int& frameCount = load.PageCount;
    const int64_t start = stream.Position();
    const int target = params.ImageIndex();
    // A composition is only kept for a named file, since its stamp is what identifies it later.
    const bool caching = !params.Filename.isEmpty() &&
                         (GIFFrameCaching >= pxfcAlways || (GIFFrameCaching == pxfcAuto && fSeeking));
    const TFileStamp file = caching ? StampOf(params.Filename) : TFileStamp();

    // The last frame shown can be used again, for itself and for later frames.
    std::unique_ptr<TGIFComposition> composition = std::move(fGIFComposition);
    // Drawing only goes forwards. A composition at frame 5 serves frame 5 and later ones, but
    // frame 3 needs a new start.
    const bool reuse = caching && composition && composition->File == file && composition->Index <= target;
    if (!reuse)
        composition = std::make_unique<TGIFComposition>();
    TProgressRec frameProgress = target == 0 ? progress : InitProgressRecNoEventPtr(progress.Aborting, false);

    // The picture is already there, so only the parameters and the frame count are read.
    if (composition->Index == target)
        GifReadStream(stream, nullptr, params, frameProgress, frameCount);
    // With a composition at frame 3 and a target of 5, only frames 4 and 5 are read and added.
    for (int index = composition->Index + 1; index <= target; ++index) {
        stream.SetPosition(start);
        params.SetImageIndex(index);
        TPXBitmap frame;
        ReadGIFFrame(stream, frame, params, frameProgress, frameCount, &composition->Bookmark);
        // The frames added before the failure are still shown below.
        if (frame.IsEmpty()) {
            SetAborting(true);
            break;
        }
        if (frameCount <= 1) {
            frame.SwitchTo(*load.Bitmap);
            return;
        }
        RunCodec(progress, [&] { composition->Add(frame, params, load.Length); });
        // There is nothing more to show after the last frame.
        if (!NotifyProgress(progress, index * 100 / frameCount) || index + 1 >= frameCount)
            break;
    }
    if (composition->Index < 0)
        return;

    composition->Show(*load.Bitmap);
    composition->Describe(params);
    // A composition that takes too much work is kept, too. Otherwise each later frame would be drawn from the
    // first one on, only to fail in the same way.
    if (caching && (!Aborting() || composition->IsTooMuch)) {
        // The stamp was taken before reading. If the file changes meanwhile, the stamps differ
        // next time and the frames are composed anew.
        composition->File = file;
        fGIFComposition = std::move(composition);
    }
}

}
