// Makes a JPEG file from the coefficients of another one or, if these can't be moved, from its samples.
#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_engine.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "processing/geometry/exif_orientation.h"

namespace pixolan {

// Must run before the header is read, because the library keeps only the markers that were
// requested by then. Comments are kept unless nothing is wanted, and the sixteen kinds of APP
// segments only for jcAll.
static void JCopyMarkersSetup(TPXGenericJPEG& engine, TJpegCopyMarkers wanted) {
    if (wanted != jcNone)
        engine.Decomp_SaveMarkers(jmCOM);
    if (wanted == jcAll)
        for (int marker = jmAPP0; marker <= jmAPP0 + 15; ++marker)
            engine.Decomp_SaveMarkers(marker);
}

static void JCopyMarkersExecute(TPXGenericJPEG& engine) {
    for (engine.Decomp_GetMarkerList(); engine.HasMarkers(); engine.GetMarkerNext()) {
        const QByteArrayView data(engine.GetMarkerData(), engine.GetMarkerLength());
        const uint8_t marker = engine.GetMarkerID();
        // The library writes these two headers itself when its settings say so, and a copy would
        // put them into the file twice. Without that setting, the old one is copied like any other
        // marker.
        const bool isWritten =
            (marker == jmAPP0 && data.startsWith(QByteArrayView("JFIF\0", 5)) &&
             engine.Comp_GetWriteJFIFHeader()) ||
            (marker == jmAPP14 && data.startsWith("Adobe") && engine.Comp_GetWriteAdobeMarker());
        if (!isWritten)
            engine.Comp_WriteMarker(marker, engine.GetMarkerData(), engine.GetMarkerLength());
    }
}

// Returns an engine that is ready to read the coefficients.
static std::unique_ptr<TPXGenericJPEG> OpenJPEG(TStream& input, const TJpegTransformOptions& options,
                                                std::atomic<bool>* aborting) {
    const int64_t start = FindJpegStart(input);
    if (start < 0)
        throw EImageDataError("JPEG", "there is no start marker");
    input.SetPosition(start);
    // Measured from the start marker, so that bytes in front of the picture don't count in the
    // size check.
    const int64_t dataBytes = BytesLeft(input);

    std::unique_ptr<TPXGenericJPEG> engine = CreateNativeJPEG();
    // The error manager comes first, because creating the decompressor can already report an
    // error.
    engine->CreateErrorManager(aborting);
    engine->Decomp_CreateDecompress();
    engine->Decomp_SetupReadStream(input, aborting);
    JCopyMarkersSetup(*engine, options.CopyMarkers);
    engine->Decomp_ReadHeader(true);
    // The dimensions are compared with the amount of data before memory is requested for them.
    // Arithmetic coding can shrink even areas much further than Huffman codes, so it has no limit
    // of expansion.
    CheckImageSize("JPEG", engine->Decomp_GetImageWidth(), engine->Decomp_GetImageHeight(), px24RGB,
                   {dataBytes, 8, engine->Decomp_GetArithmeticCode() ? ExpansionUnlimited : ExpansionJPEG});
    // The workspace depends on the dimensions from the header, and has to be requested before the
    // coefficients are read.
    engine->JTransformRequestWorkspace(options);
    return engine;
}

bool IsWholeJPEG(TStream& stream) {
    return PeekStream(stream, false, [&] {
        std::atomic<bool> aborting = false;
        // The flag is tested after the reading, which may have set it. No markers are saved, as
        // only the coefficients matter.
        return OpenJPEG(stream, {.CopyMarkers = jcNone}, &aborting)->ReadCoefficients() && !aborting;
    });
}

static void CheckIsWhole(TPXGenericJPEG& engine) {
    // The result would look intact, and nobody could find the damage any more.
    if (engine.HasLostData())
        throw EImageDataError("JPEG", "the picture is cut off or damaged");
}

// Begins a file with the tables and the sampling of the old one.
static void BeginResult(TPXGenericJPEG& engine, TStream& output, TJpegPacking packing,
                        std::atomic<bool>* aborting) {
    engine.Comp_CreateCompress();
    engine.Comp_SetupWriteStream(output, aborting);
    // The copied parameters describe the old picture, so the header must have been read. The
    // adjustment for the transformation has to follow, or the copy would overwrite it.
    engine.CopyCritialParameters();
    engine.JTransformAdjustParameters();
    engine.Comp_SetOptimizeCoding(packing != TJpegPacking::Usual);
    if (packing == TJpegPacking::Progressive)
        engine.Comp_SimpleProgression();
}

static void TransformBlocks(TPXGenericJPEG& engine, TStream& output, TJpegPacking packing,
                            std::atomic<bool>* aborting) {
    engine.ReadCoefficients();
    // Damage shows only once all coefficients are read. Checking before BeginResult means that a
    // damaged picture leaves the output untouched.
    CheckIsWhole(engine);
    BeginResult(engine, output, packing, aborting);
    // This starts the file, markers follow its header, and the blocks are rearranged last. The
    // coefficients themselves are written when the caller finishes the compression.
    engine.WriteCoefficients();
    JCopyMarkersExecute(engine);
    engine.JTransformExecuteTransformation();
}

// Reads the samples as the file stores them, without a conversion of colours.
static void ReadSamples(TPXGenericJPEG& engine, TPXBitmap& samples) {
    // Equal colour spaces on both sides avoid the rounding of a conversion; TransformSamples does
    // the same for writing.
    engine.Decomp_SetOutColorSpace(engine.Decomp_GetJpegColorSpace());
    engine.Decomp_StartDecompress();
    // The index is the number of components, and the format only provides room for as many bytes:
    // px24RGB may hold YCbCr here. Counts of 0, 2 and more than 4 are refused.
    constexpr TPXPixelFormat formats[] = {pxNull, px8g, pxNull, px24RGB, pxCMYK};
    const auto count = size_t(engine.Decomp_GetOutputComponents());
    if (count >= std::size(formats) || formats[count] == pxNull)
        throw EImageDataError("JPEG", "the kind of colours isn't known");
    if (!samples.Allocate(engine.Decomp_GetOutputWidth(), engine.Decomp_GetOutputHeight(), formats[count]))
        throw std::bad_alloc();
    for (int y = 0; y < samples.Height(); ++y) {
        uint8_t* row = samples.Scanline(y);
        engine.Decomp_ReadScanlines(&row, 1);
    }
}

static void TransformSamples(TPXGenericJPEG& engine, TStream& output, const TJpegTransformOptions& options,
                             std::atomic<bool>* aborting) {
    TPXBitmap samples;
    ReadSamples(engine, samples);
    CheckIsWhole(engine);
    // The samples are turned in memory, so the rows below are written in their new order, and with
    // the new height.
    ApplyExifOrientation(samples, OrientationOf(options.Transform));
    BeginResult(engine, output, options.Packing, aborting);
    // Has to come after BeginResult, which sets up the compressor's parameters, and before
    // compression starts.
    engine.Comp_SetInColorSpace(engine.Decomp_GetJpegColorSpace());
    engine.Comp_StartCompress(true);
    // Markers can be written only between the start of the compression and the first row.
    JCopyMarkersExecute(engine);
    for (int y = 0; y < samples.Height(); ++y) {
        uint8_t* row = samples.Scanline(y);
        engine.Comp_WriteScanlines(&row, 1);
    }
}

bool TransformJpegCoefficients(TStream& input, TStream& output, const TJpegTransformOptions& options,
                               TProgressRec& progress) {
    return RunCodec(progress, [&] {
        // Declared before the engine, which holds a pointer to it and is destroyed first. It
        // stands in when the caller has no flag.
        std::atomic<bool> ownFlag = false;
        std::atomic<bool>* aborting = progress.Aborting ? progress.Aborting : &ownFlag;
        const std::unique_ptr<TPXGenericJPEG> engine = OpenJPEG(input, options, aborting);
        if (engine->JTransformNeedsPixels())
            TransformSamples(*engine, output, options, aborting);
        else
            TransformBlocks(*engine, output, options.Packing, aborting);
        engine->Comp_FinishCompress();
        // Tested after finishing, since the last data is written there. An interrupted result thus
        // counts as an error, not as a complete file.
        if (*aborting)
            throw EImageDataError("JPEG", "the result was not written");
    });
}

}
