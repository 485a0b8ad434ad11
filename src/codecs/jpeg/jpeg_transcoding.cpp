// A JPEG made of another's coefficients.
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_engine.h"
#include "codecs/jpeg/jpeg_markers.h"

namespace pixolan {

static void JCopyMarkersSetup(TPXGenericJPEG& engine, TJpegCopyMarkers wanted) {
    constexpr uint32_t Whole = 0xFFFF;
    if (wanted != jcNone)
        engine.Decomp_SaveMarkers(jmCOM, Whole);
    if (wanted == jcAll)
        for (int marker = jmAPP0; marker <= jmAPP0 + 15; ++marker)
            engine.Decomp_SaveMarkers(marker, Whole);
}

static void JCopyMarkersExecute(TPXGenericJPEG& engine) {
    for (engine.Decomp_GetMarkerList(); engine.HasMarkers(); engine.GetMarkerNext()) {
        const QByteArrayView data(engine.GetMarkerData(), engine.GetMarkerLength());
        const uint8_t marker = engine.GetMarkerID();
        const bool isWritten =
            (marker == jmAPP0 && data.startsWith(QByteArrayView("JFIF\0", 5)) &&
             engine.Comp_GetWriteJFIFHeader()) ||
            (marker == jmAPP14 && data.startsWith("Adobe") && engine.Comp_GetWriteAdobeMarker());
        if (!isWritten)
            engine.Comp_WriteMarker(marker, engine.GetMarkerData(), engine.GetMarkerLength());
    }
}

// Ready to read the coefficients.
static std::unique_ptr<TPXGenericJPEG> OpenJPEG(TStream& input, const TJpegTransformOptions& options,
                                                std::atomic<bool>* aborting) {
    const int64_t start = FindJpegStart(input);
    if (start < 0)
        throw EImageDataError("JPEG", "there is no start marker");
    input.SetPosition(start);
    const int64_t dataBytes = BytesLeft(input);

    std::unique_ptr<TPXGenericJPEG> engine = CreateNativeJPEG();
    engine->CreateErrorManager(aborting);
    engine->Decomp_CreateDecompress();
    engine->Decomp_SetupReadStream(input, aborting);
    JCopyMarkersSetup(*engine, options.CopyMarkers);
    engine->Decomp_ReadHeader(true);
    CheckImageSize("JPEG", engine->Decomp_GetImageWidth(), engine->Decomp_GetImageHeight(), px24RGB,
                   {dataBytes, 8, engine->Decomp_GetArithmeticCode() ? ExpansionUnlimited : ExpansionJPEG});
    engine->JTransformRequestWorkspace(options);
    return engine;
}

bool IsWholeJPEG(TStream& stream) {
    return PeekStream(stream, false, [&] {
        std::atomic<bool> aborting = false;
        return OpenJPEG(stream, {.CopyMarkers = jcNone}, &aborting)->ReadCoefficients() && !aborting;
    });
}

bool TransformJpegCoefficients(TStream& input, TStream& output, const TJpegTransformOptions& options,
                               TProgressRec& progress) {
    return RunCodec(progress, [&] {
        std::atomic<bool> ownFlag = false;
        std::atomic<bool>* aborting = progress.Aborting ? progress.Aborting : &ownFlag;
        const std::unique_ptr<TPXGenericJPEG> engine = OpenJPEG(input, options, aborting);
        // The result would look whole, and the damage could never be told from the picture again.
        if (!engine->ReadCoefficients())
            throw EImageDataError("JPEG", "the picture is cut off or damaged");
        engine->Comp_CreateCompress();
        engine->Comp_SetupWriteStream(output, aborting);
        engine->CopyCritialParameters();
        engine->JTransformAdjustParameters();
        engine->WriteCoefficients();
        JCopyMarkersExecute(*engine);
        engine->JTransformExecuteTransformation();
        engine->Comp_FinishCompress();
        if (*aborting)
            throw EImageDataError("JPEG", "the result was not written");
    });
}

}
