// Loads and saves TIFF and PNG files, and saves WebP and HEIC, against libvips on as many threads.
#include "vips_race.h"

#include <QFileInfo>
#include <QTemporaryDir>

#include "bitmap/pxxBitmaps.h"
#include "codecs/bridges/webp.h"
#include "codecs/png/png.h"
#include "codecs/system/wic_formats.h"
#include "codecs/tiff/tiff.h"
#include "foundation/startup.h"
#include "foundation/tasks/progress.h"
#include "params/buffered_streams.h"
#include "params/io_params.h"

using namespace pixolan;

namespace {

using TPeerImage = std::unique_ptr<VipsImage, decltype(&g_object_unref)>;

// libvips reads little more than the header when it opens a file, so the copy to memory is what
// decodes the pixels within the measured time. The result is empty if the file can't be opened or
// decoded.
TPeerImage LoadWithPeer(const QString& fileName) {
    const TPeerImage file(
        vips_image_new_from_file(qPrintable(fileName), "access", VIPS_ACCESS_SEQUENTIAL, nullptr),
        g_object_unref);
    return {file ? vips_image_copy_memory(file.get()) : nullptr, g_object_unref};
}

// Calls a codec directly and chooses it by the name alone: whatever doesn't end in a lower-case
// ".png" goes to the TIFF reader. A benchmark of another format needs its own branch here.
void Load(const QString& fileName, TPXBitmap& bitmap) {
    TFileStream file(fileName, fmOpenRead);
    TPXBufferedReadStream stream(file, 65536, false);
    TIOParams params;
    params.NativePixelFormat = true;
    TProgressRec progress;
    int pages = 0;
    if (fileName.endsWith(".png"))
        PngReadStream(stream, &bitmap, params, progress);
    else
        TiffReadStream(stream, &bitmap, params, progress, pages);
}

// The photograph in a file written by the peer. `options` are those that the peer accepts after a file name.
struct TPhoto {
    // libvips accepts options in brackets after the name, as in "photo.tif[compression=lzw]".
    // FileName stays without them, so that both sides can open it and Saving can test its ending.
    // Nothing is written if the photograph couldn't be loaded, so users must test Peer first.
    TPhoto(const char* name, const char* options) : FileName(Folder.filePath(name)) {
        if (Peer)
            vips_image_write_to_file(Peer.get(), qPrintable(FileName + options), nullptr);
    }

    TPeerImage Peer = LoadWithPeer(RacePhoto());
    // Must be declared before FileName, because members are initialised in the order of their
    // declaration and the name is formed from this folder. The files vanish together with the
    // TPhoto.
    QTemporaryDir Folder;
    QString FileName;
};

void Loading(benchmark::State& state, const char* name, const char* options) {
    const TPhoto photo(name, options);
    if (!photo.Peer)
        return state.SkipWithError("the photograph is missing");
    Race(
        state,
        [&] {
            TPXBitmap bitmap;
            Load(photo.FileName, bitmap);
        },
        [&] { LoadWithPeer(photo.FileName); });
}

// `choose` has to request from our codec what `options` request from the peer, or the two would do
// different work. An empty `choose` leaves the defaults of TIOParams.
void Saving(benchmark::State& state, const char* name, const char* options, void (*choose)(TIOParams&)) {
    const TPhoto photo(name, options);
    if (!photo.Peer)
        return state.SkipWithError("the photograph is missing");
    TPXBitmap bitmap;
    const TPXLibrary library; // needed to save WebP and HEIC
    // PNG is lossless, so our bitmap gets its pixels from the same photograph that the peer holds
    // in memory. The size of this file doesn't count, so the fast level 1 will do.
    const TPhoto source("source.png", "[compression=1]");
    Load(source.FileName, bitmap);
    // The name differs from the peer's, so that both files still exist when their sizes are
    // compared. It needs no extension, since the codec is chosen by the ending of photo.FileName.
    const QString ours = photo.Folder.filePath("ours");
    Race(
        state,
        [&] {
            TFileStream file(ours, fmCreate);
            TIOParams params;
            choose(params);
            TProgressRec progress;
            if (photo.FileName.endsWith(".png"))
                PngWriteStream(file, bitmap, params, progress);
            else if (photo.FileName.endsWith(".webp"))
                WebPWriteStream(file, bitmap, params, progress);
            else if (photo.FileName.endsWith(".heic"))
                WicWriteStream(file, ioHEIF, bitmap, params, progress);
            else
                TiffWriteStream(file, false, bitmap, params, progress);
        },
        [&] { vips_image_write_to_file(photo.Peer.get(), qPrintable(photo.FileName + options), nullptr); });
    // A value above 1 means that our file is larger: 3 MB against the peer's 2 MB would give 1.5.
    state.counters["size_ratio"] = double(QFileInfo(ours).size()) / double(QFileInfo(photo.FileName).size());
}

// Reduces a gigabyte of grey pixels to the size of the screen, against vipsthumbnail.
void ShowingAHugeScan(benchmark::State& state) {
    constexpr int Side = 32000, Screen = 1920;
    QTemporaryDir folder;
    const QString fileName = folder.filePath("huge.tif");
    {
        // This block ends before the race, which closes the file and releases the 32000 * 32000 =
        // 1 024 000 000 bytes of the scan.
        TPXBitmap scan(Side, Side, px8g);
        for (int y = 0; y < Side; ++y)
            std::fill_n(scan.Scanline(y), Side, uint8_t(y));
        TFileStream file(fileName, fmCreate);
        TIOParams params;
        TProgressRec progress;
        TiffWriteStream(file, false, scan, params, progress);
    }
    Race(
        state,
        [&] {
            TPXBitmap bitmap;
            Load(fileName, bitmap);
            bitmap.Resample(Screen, Screen, rfLanczos3);
        },
        [&] {
            VipsImage* reduced = nullptr;
            vips_thumbnail(qPrintable(fileName), &reduced, Screen, nullptr);
            // libvips computes pixels on demand, so this copy makes it carry out the reduction
            // within the measured time.
            g_object_unref(vips_image_copy_memory(reduced));
            g_object_unref(reduced);
        });
}

// The arguments after the name follow the state in the call, and the case is listed as, for
// example, "Loading/lzw_tiff". Each of the three iterations is one round of both sides.
#define CASE(function, name, ...)                                                                            \
    BENCHMARK_CAPTURE(function, name, __VA_ARGS__)->Iterations(3)->Unit(benchmark::kMillisecond)

CASE(Loading, deflate_tiff, "photo.tif", "[compression=deflate]");
CASE(Loading, lzw_tiff, "photo.tif", "[compression=lzw]");
CASE(Loading, png, "photo.png", "");
CASE(Loading, filtered_png, "photo.png", "[filter=all]");
CASE(Saving, deflate_tiff, "photo.tif", "[compression=deflate,predictor=none]",
     [](TIOParams& params) { params.TIFF_Compression = ioTIFF_DEFLATE; });
CASE(Saving, lzw_tiff, "photo.tif", "[compression=lzw]",
     [](TIOParams& params) { params.TIFF_Compression = ioTIFF_LZW; });
CASE(Saving, png, "photo.png", "[compression=5]", [](TIOParams&) {});
CASE(Saving, filtered_png, "photo.png", "[compression=5,filter=all]",
     [](TIOParams& params) { params.PNG_Filter = ioPNG_FILTER_ALL; });
CASE(Saving, webp, "photo.webp", "[Q=80]", [](TIOParams&) {});
CASE(Saving, heic, "photo.heic", "[Q=50]", [](TIOParams&) {}); // our 80, which counts on JPEG's scale
BENCHMARK(ShowingAHugeScan)->Iterations(3)->Unit(benchmark::kMillisecond);

}
