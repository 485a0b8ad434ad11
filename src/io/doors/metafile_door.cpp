/*
 * Turns WMF and EMF drawings into pixels, as a new picture or drawn over the bitmap that is
 * already loaded. An import limits the size, fills a bitmap with the background or a key colour,
 * draws on it, and makes the pixels that still have the key transparent. A merge draws on a copy
 * of the covered area and writes back what changed. A drawing that can't be finished is kept as
 * far as it got, and `Aborting` is set.
 */
#include "io/doors/metafile_door.h"

#include <cmath>

#include "bitmap/metafile/sized_metafile.h"
#include "codecs/failure_reasons.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "io/doors/door.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

constexpr int LargestMerge = 16000;
// Pixels that still have this colour after drawing weren't painted. Smooth edges blend into it.
constexpr TColor LightKey = 0xFDFEFF, kDarkKey = 0x010203;

// Keeps the proportions and never returns a side below 1. With a limit of 16000, 32000 x 10
// becomes 16000 x 5, and 40000 x 1 becomes 16000 x 1 because the height would be rounded down to
// 0.
TSize WithLongerSideAtMost(TSize size, int limit) {
    const int64_t longer = std::max(size.Width, size.Height);
    if (longer > limit)
        size = {int(int64_t(size.Width) * limit / longer), int(int64_t(size.Height) * limit / longer)};
    return {std::max(size.Width, 1), std::max(size.Height, 1)};
}

TIOFileType TypeOf(const TPXMetafile& metafile) {
    return metafile.IsWmf() ? ioWMF : ioEMF;
}

TSize SizeOf(const TPXMetafile& metafile) {
    return {metafile.Width(), metafile.Height()};
}

bool HasArea(TSize size) {
    return size.Width > 0 && size.Height > 0;
}

// The original size is set to the given size, too. After an import this is the size of the raster,
// not that of the drawing.
void Describe(TIOParams& params, TSize size) {
    params.BitsPerSample = 8;
    params.SamplesPerPixel = 3;
    params.Width = params.OriginalWidth = size.Width;
    params.Height = params.OriginalHeight = size.Height;
    params.SetImageCount(1);
    params.UpdateDpi(dpiResetToDefault);
    params.FreeColorMap();
}

// Returns False when only a part could be drawn.
bool Draw(TPixolanIO& io, const TPXMetafile& metafile, TCanvas& canvas, const TRect& place, bool smooth) {
    TPXCanvas drawing(canvas, smooth);
    drawing.SetInterpolationMode(pxiiHighQuality);
    TProgressRec progress = io.ProgressRecord();
    // No percentage equals -1, so the first one counts as a change.
    int last = -1;
    return drawing.Draw(metafile, place.Left, place.Top, place.Width(), place.Height(),
                        [&](int percent) { return NotifyProgressIfChanged(progress, percent, last); });
}

// When only a part could be drawn, the picture is kept and `Aborting` is set.
void Rasterize(TPixolanIO& io, const TPXMetafile& metafile, TPXBitmap& picture, TSize size, TColor fill,
               bool smooth) {
    picture.SetLocation(pxTBitmap);
    if (!picture.Allocate(size.Width, size.Height, ColorToRGB(fill)))
        throw std::bad_alloc();
    if (!Draw(io, metafile, picture.Canvas(), {0, 0, size.Width, size.Height}, smooth)) {
        ReportFailureReason("The drawing is damaged or too complex: a part of it is missing");
        io.SetAborting(true);
    }
}

// Makes `picture` transparent where `keyed` has the key, and gives it the background colour there.
void KeyOut(TPXBitmap& picture, const TPXBitmap& keyed, TColor key, TColor background) {
    // `keyed` must be at least as large as `picture`, and may be the same bitmap: each pixel is
    // compared before its colour is replaced.
    const TRGB unpainted = ColorToTRGB(key), behind = ColorToTRGB(background);
    TPXBitmap& alpha = *picture.AlphaChannel();
    for (int y = 0; y < picture.Height(); ++y) {
        const TRGB* keys = keyed.Row<TRGB>(y);
        TRGB* colors = picture.Row<TRGB>(y);
        uint8_t* alphas = alpha.Scanline(y);
        for (int x = 0; x < picture.Width(); ++x) {
            // There are no values in between. An edge pixel that was blended with the key differs
            // from it and becomes opaque.
            alphas[x] = keys[x] == unpainted ? 0 : 255;
            if (alphas[x] == 0)
                colors[x] = behind;
        }
    }
    alpha.SyncFull();
}

// What the caller asked for. `Size` is the request, before proportions and limits are applied.
struct TImport {
    TSize Size;
    bool WithAlpha;
    TColor Background;
    bool MaintainAR;

    // clNone means that no colour is set. The caller's colour comes first, then the global
    // setting, then the background of `io`.
    TColor BackgroundIn(TPixolanIO& io) const {
        const TColor color = Background != clNone ? Background : PXGlobalSettings().EMFBackgroundColor();
        return color != clNone ? color : io.Background();
    }
};

void Import(TPixolanIO& io, const TPXMetafile& metafile, const TImport& import, TPXBitmap& picture) {
    // A drawing without an area leaves the picture as it is.
    if (!HasArea(SizeOf(metafile)))
        return;
    const TSize size = LimitMetafileRasterSize(SizeOf(metafile), import.Size, import.MaintainAR);
    const TColor background = import.BackgroundIn(io);
    Describe(io.Params(), size);
    // With alpha, the drawing is made on the key instead of the background, and KeyOut puts the
    // background colour into the unpainted pixels afterwards.
    Rasterize(io, metafile, picture, size, import.WithAlpha ? LightKey : background, true);
    if (!import.WithAlpha)
        return;
    KeyOut(picture, picture, LightKey, background);
    // Comes after KeyOut, which needs rows of TRGB and a separate alpha channel.
    if (io.NativePixelFormat())
        picture.SetAlphaLocation(iaRGBA);
}

// Reports the drawing's own size, without the limits that an import applies.
void ReadMetafileParams(TCodecLoad& load) {
    const TPXMetafile metafile(load.Stream);
    if (HasArea(SizeOf(metafile)))
        Describe(load.Params, SizeOf(metafile));
    else
        load.IO.SetAborting(true);
}

// A negative side follows from the other one. For a drawing of 200 x 100, a request of -1 x 50
// gives 100 x 50, and 300 x -1 gives 300 x 150. With two negative sides the own size is used.
// `own` must have an area, as its sides are divisors.
TSize MergedSize(TSize own, TSize request) {
    const auto follows = [](int64_t other, int ownSide, int ownOther) {
        return RoundCoordinate(double(other * ownSide / ownOther));
    };
    const TSize size =
        request.Width < 0 && request.Height < 0 ? own
        : request.Width < 0  ? TSize{follows(request.Height, own.Width, own.Height), request.Height}
        : request.Height < 0 ? TSize{request.Width, follows(request.Width, own.Height, own.Width)}
                             : request;
    return WithLongerSideAtMost(size, LargestMerge);
}

// Draws within `area`. This is done in 24 bits, and only changed pixels are written back, so that the others
// keep their depth.
bool DrawOver(TPixolanIO& io, TPXBitmap& bitmap, const TRect& area, const TPXMetafile& metafile,
              TRect place) {
    TPXBitmap part;
    part.SetLocation(pxTBitmap);
    // Comes before any change to the bitmap, so a failure here leaves it untouched.
    if (!part.Allocate(area.Width(), area.Height(), px24RGB))
        return false;
    if (bitmap.PixelFormat() == px1g || bitmap.PixelFormat() == px8p)
        bitmap.SetPixelFormat(px24RGB); // these formats have no room for the drawing's colours
    // The part starts with the present pixels, so the drawing lies over them, and unpainted pixels
    // compare as equal below.
    for (int y = 0; y < part.Height(); ++y) {
        TRGB* row = part.Row<TRGB>(y);
        for (int x = 0; x < part.Width(); ++x)
            row[x] = bitmap.Pixels(area.Left + x, area.Top + y);
    }
    // From the bitmap's coordinates to those of the part. With x = 30 the drawing begins at column
    // 0 of the part. With x = -10 the area begins at 0, so the drawing begins at -10 and loses its
    // first ten columns.
    place.Offset(-area.Left, -area.Top);
    const bool isWhole = Draw(io, metafile, part.Canvas(), place, false);
    for (int y = 0; y < part.Height(); ++y) {
        const TRGB* row = part.Row<TRGB>(y);
        for (int x = 0; x < part.Width(); ++x)
            if (row[x] != bitmap.Pixels(area.Left + x, area.Top + y))
                bitmap.SetPixels(area.Left + x, area.Top + y, row[x]);
    }
    bitmap.Changed();
    return isWhole;
}

}

// Limits the number of pixels first and the longer side after that.
TSize LimitMetafileRasterSize(TSize source, TSize request, bool maintainAR) {
    TSize size = CalcTargetSize(source, request, maintainAR);
    // The product is calculated as double because it can exceed an int, and the divisor is at
    // least 1 in case the setting is 0.
    const double excess =
        double(size.Width) * size.Height / std::max(PXGlobalSettings().MaxImageEMFMatrixSize(), 1);
    // The square root spreads the excess over both sides. With a limit of 1000000 pixels, 4000 x
    // 1000 has an excess of 4, so each side is halved to 2000 x 500.
    if (excess > 1)
        size = {int(size.Width / std::sqrt(excess)), int(size.Height / std::sqrt(excess))};
    return WithLongerSideAtMost(size, PXGlobalSettings().MaxImageEMFSize());
}

bool TPixolanIO::ImportMetafile(TPXMetafile& metafile, int width, int height, bool withAlpha,
                                TColor backgroundFill, bool maintainAR) {
    const TImport import{{width, height}, withAlpha, backgroundFill, maintainAR};
    return LoadPicture({}, TypeOf(metafile),
                       [&](TPXBitmap& picture) { Import(*this, metafile, import, picture); });
}

// Draws with hard edges, and then a second time to find out which pixels stay unpainted.
bool TPixolanIO::ImportMetafile(TMetafile& metafile, int width, int height, bool withAlpha,
                                TColor backgroundFill, bool maintainAR) {
    const TImport import{{width, height}, withAlpha, backgroundFill, maintainAR};
    return LoadPicture({}, TypeOf(metafile.Picture()), [&](TPXBitmap& picture) {
        if (!HasArea(SizeOf(metafile.Picture())) || !HasArea({metafile.Width(), metafile.Height()}))
            return;
        const TSize size =
            LimitMetafileRasterSize({metafile.Width(), metafile.Height()}, import.Size, maintainAR);
        // This changes the caller's object: it keeps the raster's size after the import.
        metafile.SetWidth(size.Width);
        metafile.SetHeight(size.Height);
        Describe(Params(), size);
        // Drawn on the final background at once. Without smoothing, no painted pixel is mixed with
        // the colour below it.
        Rasterize(*this, metafile.Picture(), picture, size, import.BackgroundIn(*this), false);
        if (!withAlpha)
            return;
        // Only serves to find the unpainted pixels. It must have the same size and hard edges as
        // the first drawing, so that the pixels match.
        TPXBitmap keyed;
        Rasterize(*this, metafile.Picture(), keyed, size, kDarkKey, false);
        KeyOut(picture, keyed, kDarkKey, import.BackgroundIn(*this));
    });
}

bool TPixolanIO::ImportMetafile(TStream& stream, int width, int height, bool withAlpha, TColor backgroundFill,
                                bool maintainAR) {
    TPXMetafile metafile(stream);
    return ImportMetafile(metafile, width, height, withAlpha, backgroundFill, maintainAR);
}

bool TPixolanIO::ImportMetafile(const QString& fileName, int width, int height, bool withAlpha,
                                TColor backgroundFill, bool maintainAR) {
    const TImport import{{width, height}, withAlpha, backgroundFill, maintainAR};
    // The queued call has its own copies of the arguments. True then only means that the import is
    // queued, not that it has succeeded.
    if (Queued([=, this] { ImportMetafile(fileName, width, height, withAlpha, backgroundFill, maintainAR); }))
        return true;
    return RunOperation([&] {
        FinishWith(pxftAfterLoad);
        TFileStream file(fileName, fmOpenRead);
        const TPXMetafile metafile(file);
        LoadPicture(fileName, TypeOf(metafile),
                    [&](TPXBitmap& picture) { Import(*this, metafile, import, picture); });
    });
}

// Without a global background colour the picture becomes transparent, with white behind the
// unpainted pixels. Otherwise it is opaque on that colour.
bool TPixolanIO::ImportMetafile(const QString& fileName, int width, int height, bool maintainAR) {
    const TColor background = PXGlobalSettings().EMFBackgroundColor();
    return ImportMetafile(fileName, width, height, background == clNone,
                          background == clNone ? clWhite : background, maintainAR);
}

// The position may be negative, and a negative width or height follows from the drawing's
// proportions.
void TPixolanIO::MergeMetafile(const QString& fileName, int x, int y, int width, int height) {
    if (width == 0 || height == 0)
        return;
    RunWork(pxftBeforeOther, [&] {
        TFileStream file(fileName, fmOpenRead);
        const TPXMetafile metafile(file);
        if (!HasArea(SizeOf(metafile)))
            return SetAborting(true);
        const TSize size = MergedSize(SizeOf(metafile), {width, height});
        TPXBitmap& bitmap = *PXBitmap();
        if (x >= bitmap.Width() || y >= bitmap.Height())
            return;
        // The last column and row of the drawing are left out.
        const TRect area{std::max(x, 0), std::max(y, 0), std::min(x + size.Width - 1, bitmap.Width()),
                         std::min(y + size.Height - 1, bitmap.Height())};
        // In a bitmap 100 wide, a drawing 50 wide at x = -20 covers columns 0 to 28. At x = -60
        // the right side is -11 and nothing is drawn. A drawing one pixel wide or high has no area
        // left either.
        if (area.Right <= area.Left || area.Bottom <= area.Top)
            return;
        // The place has the full size, so the drawing is cut off at the bitmap's borders and not
        // scaled to the area.
        if (!DrawOver(*this, bitmap, area, metafile, Bounds(x, y, size.Width, size.Height)))
            SetAborting(true);
        Update();
    });
}

void OpenMetafileDoor() {
    // Static, because the registration gets a pointer to it.
    static const TCodecFormat parameters{.FileType = ioEMF, .Read = ReadMetafileParams};
    // `source` is a file name or a stream, which selects the overload of ImportMetafile.
    const auto load = [](TPixolanIO& io, auto& source, TSize size) {
        const TColor background = PXGlobalSettings().EMFBackgroundColor();
        // Passes clNone on when no colour is set, so the background of `io` lies behind the
        // transparent pixels, and not white as in the overload without a colour.
        return io.ImportMetafile(source, size.Width, size.Height, background == clNone, background, true);
    };
    for (TIOFileType type : {ioWMF, ioEMF})
        RegisterFormatMethods(type, {.LoadFromFile = load, .LoadFromStream = load, .Codec = &parameters});
}

}
