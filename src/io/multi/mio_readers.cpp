// Loads all images of a file into a list. What each format needs to find the next image is kept, so that the
// time grows with the number of images and not with its square.
#include <climits>

#include "bitmap/mask/mask.h"
#include "codecs/bmp/icon.h"
#include "codecs/color_conversion.h"
#include "codecs/dicom/dicom.h"
#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/simple/pcx.h"
#include "codecs/tiff/tiff.h"
#include "io/doors/gif_composition.h"
#include "io/multi/stored_dicom.h"
#include "io/multi/stored_gif.h"
#include "io/multi/stored_tiff.h"
#include "io/pxmio.h"
#include "platform/budget.h"

namespace pixolan {

namespace {

constexpr double DefaultDelayTime = 100; // milliseconds

using TReadImage = std::function<void(TPXImageRead&, std::unique_ptr<TPXMask>& alphaMask)>;

// `read` is called with the stream at the file's first byte.
bool LoadEach(TPixolanMIO& io, TIOFileType fileType, int count, TStream& stream, const TReadImage& read) {
    const int64_t start = stream.Position();
    const auto readNext = [&](TPXImageRead& image) {
        stream.SetPosition(start);
        std::unique_ptr<TPXMask> alphaMask;
        read(image, alphaMask);
        if (alphaMask && !image.Bitmap.IsEmpty())
            image.Bitmap.AlphaChannel()->CopyFromTPXMask(alphaMask.get());
    };
    return io.LoadImages(fileType, count, readNext, BytesLeft(stream));
}

}

bool TPixolanMIO::LoadFromStreamTIFF(TStream& stream) {
    // Pages that aren't changed are copied into another file as they are. A view shows the beginning of a
    // long document at once, and the other pages are decoded as they come into sight.
    const int decodedAtOnce = fMView ? 20 : INT_MAX;
    // Without a view, pages are only decoded later if a few bytes stand for a large page.
    constexpr double perByte = 500;
    TBudget pixelsAtOnce({DecodedPixels.AlwaysFree, fMView ? 0 : perByte}, BytesLeft(stream));
    // A single large picture isn't copied for a view, which finds it again in its file.
    constexpr int64_t LargePicture = 32 << 20;
    std::shared_ptr<TStoredTIFF> stored;
    const int64_t start = stream.Position();
    if (!AutoAdjustDPI && (!fMView || BytesLeft(stream) < LargePicture || TiffPageCount(stream) > 1)) {
        stored = TStoredTIFF::CopyOf(stream);
        stream.SetPosition(start);
    }
    TTIFFPageTable pages;
    return LoadEach(*this, ioTIFF, 1, stream, [&](TPXImageRead& page, std::unique_ptr<TPXMask>& alphaMask) {
        const TStoredTIFFPage later{stored, page.Index, NativePixelFormat, AllowMalformedPages,
                                    page.Params.TIFF_EnableAdjustOrientation};
        if (stored && stored->CanDecodeLater(page.Params)) {
            if (page.Index < decodedAtOnce && !page.IsTooMuch && !pixelsAtOnce.IsSpent()) {
                TIOParams read;
                const auto now = later(read);
                now ? now->SwitchTo(page.Bitmap) : SetAborting(true);
                FollowProfile(read, page.Params);
                pixelsAtOnce.Take(WorkOfTIFFPage(page.Bitmap));
            }
            page.Count = page.Params.ImageCount();
            page.Pending = later;
            return;
        }
        if (stored)
            page.Describe = [=, this](int idx) { List().GetImageInfo(idx)->MakeOriginal = later; };
        std::swap(page.Params.TIFF_Pages, pages);
        int count = 0;
        TiffReadStream(stream, &page.Bitmap, page.Params, page.Progress, count, &alphaMask,
                       {.OffsetsFromHere = true});
        std::swap(page.Params.TIFF_Pages, pages);
        page.Count = page.Index == 0 ? count : page.Count;
        if (page.Params.TIFF_Compression == ioTIFF_UNKNOWN)
            SetAborting(true);
        if (Aborting() && AllowMalformedPages && page.Count > 0) {
            SetAborting(false);
            // An empty page keeps its place, so that the others keep their numbers.
            if (page.Bitmap.IsEmpty()) {
                page.Bitmap.Allocate(1, 1, clWhite);
                alphaMask.reset();
            }
        }
    });
}

bool TPixolanMIO::LoadFromStreamGIF(TStream& stream) {
    const int64_t start = stream.Position(), length = BytesLeft(stream);
    TGifBookmark bookmark;
    TGIFComposition composition;
    std::shared_ptr<TStoredGIF> stored;
    // Showing a frame of one pixel takes the whole screen, however few bits its pixels have.
    TBudget screens({250e6, 100}, length);
    // Frames of a few bytes can all be as large as the screen. Then even the decoding has to wait.
    TBudget drawn({250e6, 1000}, length);
    // The pictures of a larger animation can be made again, so that a save copies those that haven't changed.
    // To code all of them anew would take many seconds.
    constexpr int64_t fewPixels = 100'000'000;
    double delayTime = DefaultDelayTime;
    const auto draw = [&](TPXImageRead& frame) {
        TIOParams& params = frame.Params;
        stream.SetPosition(start);
        ReadGIFFrame(stream, frame.Bitmap, params, frame.Progress, frame.Count, &bookmark);
        if (frame.Bitmap.IsEmpty())
            SetAborting(true);
        frame.IsPartial = Aborting() && !frame.Bitmap.IsBlank();
        drawn.Take(int64_t(frame.Bitmap.Width()) * frame.Bitmap.Height());
        if (frame.Count > 1 && (!Aborting() || frame.IsPartial))
            RunCodec(frame.Progress, [&] {
                composition.Add(frame.Bitmap, params, length);
                composition.Describe(params);
                // The frame's own colour table lacks the colours that show through the frame. If the picture
                // were saved with it, it would lose colours, and get holes where one equals the transparent
                // colour.
                params.BitsPerSample = composition.PixelFormat == px1g ? 1 : 8;
                params.GIF_FlagTranspColor = false;
                const int64_t screen = int64_t(params.Width) * params.Height;
                screens.Take(screen);
                if (!stored && (frame.IsTooMuch || screen * frame.Count > fewPixels)) {
                    stream.SetPosition(start);
                    stored = std::make_shared<TStoredGIF>(stream, NativePixelFormat);
                }
                if (stored && !frame.IsPartial)
                    frame.Pending = TStoredGIFFrame{stored, frame.Index};
                if (frame.Pending && (frame.IsTooMuch || screens.IsSpent())) {
                    frame.Bitmap.FreeImage(); // only a part of what is visible
                } else {
                    composition.Show(frame.Bitmap);
                    params.GIF_FlagTranspColor = frame.Bitmap.HasAlphaChannel(true);
                }
            });
    };
    const auto read = [&](TPXImageRead& frame) {
        TIOParams& params = frame.Params;
        if (!stored || !drawn.IsSpent())
            draw(frame);
        else if (stored->Describe(params))
            frame.Pending = TStoredGIFFrame{stored, frame.Index};
        else
            SetAborting(true);
        if (params.GIF_DelayTime >= 1)
            delayTime = params.GIF_DelayTime * 10;
        // The parameters keep the file's value, so that a frame without a delay is saved without one.
        frame.Describe = [this, delayTime](int idx) { List().GetImageInfo(idx)->DTime = delayTime; };
        frame.Background = params.GIF_Background.ToColor();
    };
    // Frames after the budget is spent are composed later, which is quick where a few bytes hold a frame.
    constexpr int64_t lessPerByte = 4;
    return LoadImages(ioGIF, 1, read, length / lessPerByte);
}

// Thousands of entries can refer to one picture. For entries with pictures of their own, the number of pixels
// per byte is limited.
static TBudget IconPixels(TStream& stream) {
    return {{DecodedPixels.AlwaysFree, ExpansionDeflate / 4}, BytesLeft(stream)};
}

static void CountIcon(TPXImageRead& icon, TBudget& pixels) {
    if (!pixels.Take(std::max(int64_t(icon.Bitmap.Width()) * icon.Bitmap.Height(), PixelsOfAnEntry)))
        icon.IsTooMuch = true;
}

bool TPixolanMIO::LoadFromStreamICO(TStream& stream) {
    TBudget pixels = IconPixels(stream);
    return LoadEach(*this, ioICO, GetICOImageCount(stream), stream, [&](TPXImageRead& icon, auto& alphaMask) {
        IcoReadStream(stream, &icon.Bitmap, icon.Params, icon.Progress, &alphaMask);
        CountIcon(icon, pixels);
    });
}

bool TPixolanMIO::LoadFromStreamCUR(TStream& stream) {
    TBudget pixels = IconPixels(stream);
    return LoadEach(*this, ioCUR, 1, stream, [&](TPXImageRead& cursor, auto& alphaMask) {
        CurReadStream(stream, &cursor.Bitmap, cursor.Params, cursor.Progress, &alphaMask);
        cursor.Count = cursor.Params.ImageCount();
        CountIcon(cursor, pixels);
    });
}

bool TPixolanMIO::LoadFromStreamDCX(TStream& stream) {
    return LoadEach(*this, ioDCX, DcxPageCount(stream), stream, [&](TPXImageRead& page, auto&) {
        DcxReadPage(stream, &page.Bitmap, page.Params, page.Progress);
    });
}

// Every frame gets the file's tags, as the first one may be deleted, or another one saved alone.
bool TPixolanMIO::LoadFromStreamDICOM(TStream& stream) {
    std::optional<TDicomFrames> file;
    const int64_t length = BytesLeft(stream), start = stream.Position();
    // Unchanged frames are copied into another file with their measured values.
    const std::shared_ptr<TStoredDICOM> stored = AutoAdjustDPI ? nullptr : TStoredDICOM::CopyOf(stream);
    stream.SetPosition(start);
    const auto read = [&](TPXImageRead& frame) {
        RunCodec(frame.Progress, [&] {
            if (!file)
                file.emplace(stream, frame.Params, frame.Progress);
            if (Aborting())
                return;
            file->Read(&frame.Bitmap, frame.Params);
            if (stored && !frame.Bitmap.IsEmpty())
                frame.Pending = TStoredDICOMFrame{stored, frame.Index};
            // The tags stay as they are in the file, so that the frames can share them.
            const double frameTime = file->FrameTime();
            frame.Describe = [this, time = frameTime > 0 ? frameTime : DefaultDelayTime](int idx) {
                List().GetImageInfo(idx)->DTime = time;
            };
        });
    };
    return LoadImages(ioDICOM, DicomImageCount(stream), read, length);
}

#define PX_FILE_READER(Name)                                                                                 \
    bool TPixolanMIO::LoadFromFile##Name(const QString& fileName) {                                          \
        return LoadFile(fileName, [this](TStream& file) { LoadFromStream##Name(file); });                    \
    }

PX_FILE_READER(CUR)
PX_FILE_READER(DCX)
PX_FILE_READER(DICOM)
PX_FILE_READER(GIF)
PX_FILE_READER(ICO)
PX_FILE_READER(TIFF)

}
