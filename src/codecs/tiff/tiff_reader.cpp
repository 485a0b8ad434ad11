/*
 * Reads one page of a TIFF into a bitmap, its parameters and an alpha mask, and answers smaller
 * questions about a file: how many pages it has, which pictures lie below a page, whether its
 * transparency is fine. TiffReadStream goes from OpenPage, which loads the directories, to the
 * tags, the places of the blocks, ReadPixels, and at last the orientation and the colour profile.
 * A TTIFFReaderContext carries the state from step to step, so the order matters: later steps use
 * fields that earlier ones have filled. Old-style JPEG takes its own way past ReadBlocks.
 */
#include <algorithm>
#include <cmath>
#include <functional>
#include <set>

#include "bitmap/color_profile/icc.h"
#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/exif/exif_block.h"
#include "codecs/guard.h"
#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_context.h"
#include "codecs/tiff/tiff_jpeg.h"
#include "codecs/tiff/tiff_pixels.h"
#include "foundation/tasks/progress.h"
#include "params/buffered_streams.h"
#include "params/io_params.h"
#include "params/shifted_stream.h"
#include "platform/text/text.h"

namespace pixolan {

static constexpr int LargestThumbnail = 1024;

// Follows the tag of a page that points to another directory.
static void ReadSubdirectory(const TPXTIFFIFDReader& parent, uint16_t tag, int64_t base,
                             TPXTIFFIFDReader& child) {
    const int64_t offset = parent.ReadInteger(tag, 0, 0);
    // Without the tag the child stays as it was, with no tags, which OpenPage takes as "no such
    // directory".
    if (offset <= 0)
        return;
    // LoadIFD needs the stream, the byte order and the entry sizes of the parent, so all of them
    // are copied before the call.
    child.Stream = parent.Stream;
    child.StreamBase = base;
    child.LittleEndian = parent.LittleEndian;
    child.IsBigTIFF = parent.IsBigTIFF;
    child.DataPosSize = parent.DataPosSize;
    child.LoadIFD(offset);
}

// Returns false when the page doesn't exist.
static bool OpenPage(TTIFFReaderContext& page, TStream& stream, const TTiffReadOptions& options,
                     int& pageCount) {
    TPXTIFFIFDReader& ifd = page.MainIFD;
    ifd.Stream = &stream;
    // Must be taken before ReadTIFFHeader, which may move the stream.
    ifd.StreamBase = options.OffsetsFromHere ? stream.Position() : 0;
    const std::optional<TTIFFLayout> layout = ReadTIFFHeader(stream, options.ProvidedHeader);
    if (!layout)
        throw EImageDataError("TIFF",
                              "the header or the list of pages is missing, so the file may be cut off");
    ifd.SetLayout(*layout);
    if (!ifd.ReadIFD(page.Params->TIFF_ImageIndex(), layout->FirstIFD, pageCount, page.Params->TIFF_Pages))
        return false;

    // A negative index means the page itself. Otherwise the directory of the sub-picture replaces
    // the one in `ifd`, so everything below, EXIF and GPS included, is looked up in the
    // sub-picture. If tag 330 has no such entry, the page stays loaded.
    if (page.Params->TIFF_SubIndex >= 0) {
        const int64_t offset = ifd.ReadInteger(330, page.Params->TIFF_SubIndex, 0);
        if (offset > 0 && !ifd.LoadIFD(offset))
            return false;
    }

    ReadSubdirectory(ifd, 34665, ifd.StreamBase, page.ExifIFD);
    ReadSubdirectory(ifd, 34853, ifd.StreamBase, page.GpsIFD);
    bool hasMetadata = page.ExifIFD.NumTags() > 0 || page.GpsIFD.NumTags() > 0;
    // These tags have no field in the parameters: two texts, and what scanners, maps and microscopes add.
    constexpr uint16_t HostComputer = 316, TargetPrinter = 337, FirstPrivate = 32768,
                       Known[] = {33432, 34665, 34853};
    for (int i = 0; i < ifd.NumTags(); ++i) {
        const uint16_t tag = ifd.GetTagID(i);
        // The pointers to EXIF and GPS are in Known because their directories have been counted
        // above: a pointer to an empty directory is no metadata.
        hasMetadata |= tag == HostComputer || tag == TargetPrinter ||
                       (tag >= FirstPrivate && !BelongsToPicture(tag) && std::ranges::count(Known, tag) == 0);
    }
    if (hasMetadata)
        page.Params->EXIF_HasEXIFData = true;
    // The tags of an EXIF block may lie directly in its first directory, which then serves as the
    // EXIF directory too. This has to happen before the interoperability directory is looked up in
    // it.
    if (page.ExifIFD.NumTags() == 0 && options.IsEXIFData)
        page.ExifIFD = ifd;
    ReadSubdirectory(page.ExifIFD, 40965, ifd.StreamBase, page.InteropIFD);
    return true;
}

// A null `alphaMask` means that the caller wants no mask. An existing mask is used again, and is
// made full if the page has no alpha.
static void PrepareAlpha(TTIFFReaderContext& page, std::unique_ptr<TPXMask>* alphaMask) {
    if (!alphaMask)
        return;
    if (!*alphaMask) {
        // The fourth sample of colours may have no meaning. The picture is opaque then, but gets a mask.
        if (page.AlphaSample() < 0 && !(page.PhotometricInterpretation == tpRGB && page.SamplesPerPixel == 4))
            return;
        *alphaMask = std::make_unique<TPXMask>();
    }
    (*alphaMask)->AllocateBits(page.ImageWidth, page.ImageHeight, 8, 255);
    (*alphaMask)->SetFull(page.AlphaSample() < 0);
    // Only borrowed: the caller's pointer still owns the mask.
    page.AlphaChannel = alphaMask->get();
}

static bool IsOldJPEG(const TTIFFReaderContext& page) {
    // The pointer to a JPEG stream is enough, even if the compression has another number, except
    // for LZW and new-style JPEG. JPEGProc 14, the lossless process, is not taken for old JPEG in
    // either case.
    const bool hasPointer =
        page.JPEGInterchangeFormat != 0 && page.Compression != tcLZW && page.Compression != tcJPEG;
    return (page.Compression == tcOldJPEG || hasPointer) && page.JPEGProc < 2;
}

// Checked before a picture is made for the page, as it would be black.
static void CheckCompression(const TTIFFReaderContext& page) {
    if (page.Params->TIFF_Compression == ioTIFF_UNKNOWN)
        throw EImageDataError("TIFF", FormatTextDot("compression %d is not known", page.Compression));
}

static void ReadBlocks(TTIFFReaderContext& page, TPXBitmap& bitmap, std::unique_ptr<TPXMask>* alphaMask,
                       TProgressRec& progress, const TTiffReadOptions& options) {
    // Thumbnails get here unchecked, since TiffReadStream lets them pass without a size.
    if (page.ImageWidth < 1 || page.ImageHeight < 1)
        throw EImageDataError("TIFF", "the page has no size");
    TIOParams& params = *page.Params;
    const TPXPixelFormat format = TIFFPixelFormat(page);
    const TImageData data = TIFFImageData(page);
    // Numbers with a fraction are first read into `numbers` and become colours at the end. Until
    // then `bitmap` is untouched, so if reading fails, TiffReadStream may find it empty and stop.
    const bool isFloatToColor = format == px32f && !params.NativePixelFormat;
    TPXBitmap numbers;
    TPXBitmap& target = isFloatToColor ? numbers : bitmap;
    AllocateImage(target, "TIFF", page.ImageWidth, page.ImageHeight, format, data,
                  options.IsExifThumb ? 0 : pxNoFill);
    PrepareAlpha(page, alphaMask);
    if (format == px8p) {
        for (int i = 0; i < std::min(params.ColorMapCount(), 256); ++i)
            target.SetPalette(i, params.ColorMap()[i]);
        // A page of 4 bits uses 16 entries, one of 8 bits uses 256.
        target.SetPaletteUsed(1 << page.BitsPerSample);
    }
    if (page.HasLongColors()) { // mostly counts, which would all be black
        // The blocks are read twice. The first pass finds the largest value, which becomes White
        // for the second pass, and that one writes the final pixels over the first ones.
        // LargestColor points to a local variable and must be cleared before the block ends.
        std::atomic<uint64_t> largest = 0;
        page.LargestColor = &largest;
        ReadTIFFBlocks(page, target, progress);
        page.LargestColor = nullptr;
        page.White = largest;
    }
    // The user is asked before such a page is saved back, as with a damaged JPEG.
    if (ReadTIFFBlocks(page, target, progress) > 0 && !options.IsExifThumb)
        params.JPEG_WarningTot = 1;
    // Must come before the conversion below, which would otherwise work on numbers of any range.
    if (format == px32f && params.TIFF_Normalize32fImages && !page.IsShownFrom0To1)
        target.Normalize();
    if (isFloatToColor) {
        AllocateImage(bitmap, "TIFF", page.ImageWidth, page.ImageHeight, px24RGB, data);
        bitmap.CopyAndConvertFormat(numbers);
    }
}

static void ReadPixels(TTIFFReaderContext& page, TPXBitmap& bitmap, std::unique_ptr<TPXMask>* alphaMask,
                       TProgressRec& progress, const TTiffReadOptions& options) {
    if (options.IsExifThumb && std::max(page.ImageWidth, page.ImageHeight) > LargestThumbnail)
        throw EImageDataError("TIFF", FormatTextDot("a thumbnail of %d x %d pixels, at most %d are possible",
                                                    page.ImageWidth, page.ImageHeight, LargestThumbnail));
    if (PXGlobalSettings().EnableCMS() || page.Params->InputICCProfile_Assigned())
        page.Params->OutputICCProfile(); // created on first use, which must be on one thread
    // The entries are converted in place, once for the whole page, instead of every pixel. With
    // NativePixelFormat they stay as they are in the file.
    if (page.PhotometricInterpretation == tpPalette && !page.ColorMap.empty() &&
        !page.Params->NativePixelFormat)
        ConvertColorRow(page.ColorMap.data(), pxcmsBGR, page.ColorMap.data(), pxcmsBGR,
                        int(page.ColorMap.size()), page.Params);
    // Must come before Compression is changed below, as IsOldJPEG depends on it. A page with a
    // JPEG in each strip goes on like the new style. The others never reach PrepareAlpha, so they
    // get no mask.
    if (IsOldJPEG(page) && !HasJPEGInEachStrip(page))
        return ReadTIFFOldJPEG(page, bitmap, progress, options.IsExifThumb ? LargestThumbnail : 0);
    CheckCompression(page);
    if (page.Compression == tcOldJPEG)
        page.Compression = tcJPEG; // some files use its number for the new style
    ReadBlocks(page, bitmap, alphaMask, progress, options);
}

void TiffReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                    int& pageCount, std::unique_ptr<TPXMask>* alphaMask, const TTiffReadOptions& options) {
    // Defined even if an exception comes before the pages are counted.
    pageCount = 0;
    RunCodec(progress, [&] {
        TTIFFReaderContext page;
        page.Params = &params;
        page.HasFineAlpha = options.HasFineAlpha;
        if (!OpenPage(page, stream, options, pageCount)) {
            // Editors leave EXIF blocks without a single tag, which is no error.
            if (options.IsEXIFData && progress.Aborting)
                return void(*progress.Aborting = true);
            // The index counts from 0, the message from 1: index 4 in a file of 3 pages gives
            // "there is no page 5, the file has 3".
            throw EImageDataError("TIFF", FormatTextDot("there is no page %d, the file has %d",
                                                        params.TIFF_ImageIndex() + 1, pageCount));
        }
        ReadTIFFTags(page);
        TIFFTagsToParams(page, pageCount);
        // Has to come before the checks of the size, as a block of EXIF data needs no picture.
        if (options.IsEXIFData && !bitmap)
            return;
        if ((page.ImageWidth < 1 || page.ImageHeight < 1) && !options.IsExifThumb)
            throw EImageDataError("TIFF", "the page has no size");
        if (page.BitsPerSample == 0)
            throw EImageDataError("TIFF", "the samples have different or impossible sizes");
        // Without a bitmap only the parameters are wanted, but a page with an impossible size or
        // depth has been refused by now.
        if (!bitmap)
            return;
        ReadTIFFBlockPlaces(page);

        // What is left of a damaged page is also turned upright and gets its colours.
        RunCodec(progress, [&] { ReadPixels(page, *bitmap, alphaMask, progress, options); });
        if (bitmap->IsEmpty())
            return;
        if (params.TIFF_EnableAdjustOrientation && page.Orientation > 1) {
            // The alpha must be turned with the picture.
            if (page.AlphaChannel) {
                // TurnUpright gets only the bitmap, so the mask moves into it. From here on the
                // caller's pointer is empty and the alpha is found in the bitmap.
                bitmap->AlphaChannel()->CopyFromTPXMask(page.AlphaChannel);
                alphaMask->reset();
            }
            TurnUpright(*bitmap, page.Orientation, params);
        }
        if (params.InputICCProfile_Assigned()) {
            TPXICC& profile = params.InputICCProfile();
            // The profile is attached only if it has no transform, so that the bitmap isn't marked
            // with a profile from which its colours were converted.
            if (profile.IsTransforming())
                profile.FreeTransform();
            else
                bitmap->ColorProfile().Assign(profile);
        }
    });
}

bool ReadTIFFTagsOf(TStream& stream, int index, TTIFFReaderContext& page) {
    int count = 0;
    if (!OpenTIFFPageIFD(stream, count, index, page.MainIFD))
        return false;
    ReadTIFFTags(page);
    return true;
}

bool HasFineTIFFTransparency(TStream& stream, int index) {
    return PeekStream(stream, false, [&] {
        TIOParams params;
        TTIFFReaderContext page;
        page.Params = &params;
        // The tags are enough to rule out most pages cheaply. Only 16-bit pages with alpha are
        // decoded in full, into a picture that is thrown away; `isFine` is all that is kept.
        if (!ReadTIFFTagsOf(stream, index, page) || page.AlphaSample() < 0 || page.BitsPerSample != 16)
            return false;
        int count = 0;
        TPXBitmap picture;
        std::unique_ptr<TPXMask> alpha;
        std::atomic<bool> isFine = false;
        TSilentProgress progress;
        params.SetImageIndex(index);
        // Reading the tags has moved the stream, and TiffReadStream expects the header at the
        // current position.
        stream.SetPosition(0);
        TiffReadStream(stream, &picture, params, progress, count, &alpha, {.HasFineAlpha = &isFine});
        return isFine.load();
    });
}

int TiffPageCount(TStream& stream) {
    return PeekStream(stream, 0, [&] {
        int count = 0;
        TPXTIFFIFDReader reader;
        // Offsets count from the current position, so a TIFF inside another file works too. The
        // result of OpenTIFFPageIFD isn't needed: without a header `count` stays 0.
        TShiftedStream file(stream, stream.Position());
        OpenTIFFPageIFD(file, count, 0, reader);
        return count;
    });
}

bool OpenTIFFPageIFD(TStream& stream, int& imageCount, int imageIndex, TPXTIFFIFDReader& reader,
                     TTIFFPageTable* pages) {
    reader.Stream = &stream;
    reader.StreamBase = 0;
    reader.Clear();
    const std::optional<TTIFFLayout> layout = ReadTIFFHeader(stream);
    // `imageCount` is not set in this case, so callers should start with 0.
    if (!layout)
        return false;
    reader.SetLayout(*layout);
    return pages ? reader.ReadIFD(imageIndex, layout->FirstIFD, imageCount, *pages)
                 : reader.ReadIFD(imageIndex, layout->FirstIFD, imageCount);
}

// The pictures may be listed, or linked like pages, or both.
TPicturesBelow PicturesBelowTIFFPage(TStream& stream, int index, TTIFFPageTable* pages) {
    return PeekStream(stream, TPicturesBelow{.HasOthers = true}, [&] {
        constexpr int Reduced = 1, HeaderSize = 8;
        constexpr size_t MostOfPyramid = 32;
        TPicturesBelow found;
        int count = 0;
        TPXTIFFIFDReader page;
        TShiftedStream file(stream, stream.Position());
        if (!OpenTIFFPageIFD(file, count, index, page, pages))
            return found;
        const auto sidesOf = [](const TPXTIFFIFDReader& picture) {
            // Sorted by length, so that a copy turned by 90 degrees still matches: 600 x 800 and
            // 800 x 600 both give (800, 600).
            const auto [shorter, longer] =
                std::minmax({picture.ReadInteger(256, 0, 0), picture.ReadInteger(257, 0, 0)});
            return TDPoint(double(longer), double(shorter));
        };
        const TDPoint whole = sidesOf(page);
        std::set<int64_t> known;
        // Each listed place may start a chain of linked directories. A place below 8 would lie in
        // the header, and 0 ends the chain. `known` stops loops and skips pictures that are both
        // listed and linked.
        for (int64_t place : page.ReadArrayIntegers(330))
            while (place >= HeaderSize && known.insert(place).second) {
                if (known.size() > MostOfPyramid) {
                    found.HasOthers = true;
                    return found;
                }
                TPXTIFFIFDReader below = page;
                below.LoadIFD(place);
                // The link to the next directory follows the entries, where LoadIFD has left the
                // stream. It must be read before other values of `below`, which may move the
                // stream.
                place = page.IsBigTIFF ? int64_t(StreamReadInt64Swap(file, !page.LittleEndian))
                                       : StreamReadDWordSwap(file, !page.LittleEndian);
                const TDPoint sides = sidesOf(below);
                const double scale = sides.X / std::max(whole.X, 1.0);
                // Sides may have been rounded.
                const bool isInProportion =
                    std::abs(sides.X * whole.Y - sides.Y * whole.X) <= whole.X + whole.Y;
                // Pictures without the flag, or not smaller than the page, count as others. Those
                // without a size have a scale of 0 and are ignored.
                if ((below.ReadInteger(254, 0, 0) & Reduced) != 0 && scale > 0 && scale < 1)
                    found.SmallerCopies.emplace_back(scale, isInProportion ? sides.Y / std::max(whole.Y, 1.0)
                                                                           : scale);
                else if (scale > 0)
                    found.HasOthers = true;
            }
        std::ranges::sort(found.SmallerCopies, std::greater(), &TDPoint::X);
        return found;
    });
}

}
