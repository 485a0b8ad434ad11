// GIF pictures as an animation shows them.
#include <algorithm>

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/gif/gif.h"
#include "foundation/work/progress.h"
#include "io/doors/gif_composition.h"
#include "io/pixolanio.h"
#include "params/buffered_streams.h"
#include "platform/files/streams.h"

namespace pixolan {

int TPixolanIO::LoadFromFileGIF(const QString& fileName) {
    CheckBitmapAvailable(false);
    if (Queued([=, this] { LoadFromFileGIF(fileName); }))
        return -1;
    fAborting = true;
    TFileStream file(fileName, fmOpenRead);
    return LoadGIFComposed(file, fileName);
}

int TPixolanIO::LoadFromStreamGIF(TStream& stream) {
    CheckBitmapAvailable(false);
    if (Queued([=, this, &stream] { LoadFromStreamGIF(stream); }))
        return -1;
    return LoadGIFComposed(stream, {});
}

static void ReadGIFFrame(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                         int& frameCount) {
    std::unique_ptr<TPXMask> mask;
    GifReadStream(stream, &bitmap, params, progress, frameCount, &mask);
    if (mask && !bitmap.IsEmpty())
        bitmap.AlphaChannel()->CopyFromTPXMask(mask.get());
}

int TPixolanIO::LoadGIFComposed(TStream& file, const QString& fileName) {
    int frameCount = 0;
    TPXBufferedReadStream stream(file, 65536, false);
    RunWork(pxftBeforeLoad, [&] {
        TIOParams& params = Params();
        params.ResetInfo({});
        fPXBitmap->RemoveAlphaChannel();
        TProgressRec progress = ProgressRecord();
        if (params.GIF_RAWLoad) {
            ReadGIFFrame(stream, *fPXBitmap, params, progress, frameCount);
            if (fPixolanView)
                TellView(PXM_IO_MOVELAYER, params.GIF_XPos, params.GIF_YPos);
        } else {
            frameCount = ComposeGIF(stream, fileName, progress);
        }
        if (AutoAdjustDPI)
            AdjustDPI();
        SetBackground(
            (params.GIF_FlagTranspColor ? params.GIF_TranspColor : params.GIF_Background).ToColor());
        params.FileType = ioGIF;
        params.Filename = fileName;
        Update();
        ClearModified(false);
    });
    return fAborting ? -1 : frameCount;
}

int TPixolanIO::ComposeGIF(TStream& stream, const QString& fileName, TProgressRec& progress) {
    TIOParams& params = Params();
    const int64_t start = stream.Position();
    const int target = params.ImageIndex();
    const bool caching =
        !fileName.isEmpty() && (GIFFrameCaching >= pxfcAlways || (GIFFrameCaching == pxfcAuto && fSeeking));

    // The frame shown last is the way to itself and to the next one.
    std::unique_ptr<TGIFComposition> composition = std::move(fGIFComposition);
    const bool reuse = caching && composition && composition->FileName == fileName &&
                       (composition->Index == target || composition->Index == target - 1);
    if (!reuse)
        composition = std::make_unique<TGIFComposition>();
    TProgressRec frameProgress = target == 0 ? progress : InitProgressRecNoEvent(fAborting, false);

    int frameCount = 0;
    if (composition->Index == target)
        GifReadStream(stream, nullptr, params, frameProgress, frameCount);
    for (int index = composition->Index + 1; index <= target; ++index) {
        stream.SetPosition(start);
        params.SetImageIndex(index);
        TPXBitmap frame;
        ReadGIFFrame(stream, frame, params, frameProgress, frameCount);
        if (frame.IsEmpty()) {
            fAborting = true;
            break;
        }
        if (frameCount <= 1) {
            frame.SwitchTo(*fPXBitmap);
            return frameCount;
        }
        composition->PixelFormat = std::max(composition->PixelFormat, frame.PixelFormat());
        composition->Composer.Add(frame,
                                  {params.GIF_XPos, params.GIF_YPos, params.GIF_WinWidth,
                                   params.GIF_WinHeight, params.GIF_Action, params.GIF_Background},
                                  stream.Size() - start);
        composition->Index = index;
        // Behind the last frame there is nothing more to show.
        if (!NotifyProgress(progress, index * 100 / frameCount) || index + 1 >= frameCount)
            break;
    }
    if (composition->Index < 0)
        return frameCount;

    const TPXBitmap& picture = composition->Composer.Picture();
    fPXBitmap->AssignEx(picture, false);
    fPXBitmap->SetPixelFormat(composition->PixelFormat);
    params.SetImageIndex(composition->Index);
    params.GIF_XPos = 0;
    params.GIF_YPos = 0;
    params.GIF_Action = ioGIF_DrawBackground;
    params.Width = picture.Width();
    params.Height = picture.Height();
    if (caching && !fAborting) {
        composition->FileName = fileName;
        fGIFComposition = std::move(composition);
    }
    return frameCount;
}

}
