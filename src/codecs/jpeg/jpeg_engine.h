// The JPEG engine for the reader, the writer and the lossless transforms. Its operations correspond to those
// of the JPEG library; errors are raised as EPXJpegException. Rows in PXJCS_RGB are blue, green, red, as in
// bitmaps.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

#include "codecs/jpeg/jpeg_transform.h"
#include "foundation/definitions/errors.h"

namespace pixolan {

class TStream;

class EPXJpegException : public EPXException {
    using EPXException::EPXException;
};

enum PXJ_COLOR_SPACE : uint8_t {
    PXJCS_UNKNOWN,
    PXJCS_GRAYSCALE,
    PXJCS_RGB,
    PXJCS_YCbCr,
    PXJCS_CMYK,
    PXJCS_YCCK
};
enum PXJ_DCT_METHOD : uint8_t { PXJDCT_ISLOW, PXJDCT_IFAST, PXJDCT_FLOAT };

class TPXGenericJPEG {
public:
    virtual ~TPXGenericJPEG() = default;

    // ---- Errors ----
    virtual void CreateErrorManager(std::atomic<bool>* aborting) = 0;
    virtual void DisableAbortings() = 0; // later errors don't set the caller's flag
    virtual int GetNumWarnings() = 0;
    virtual int GetErrMsgCode() = 0;
    virtual bool HasLostData() = 0; // whether any of the picture was missing or damaged so far

    // ---- Decompressor ----
    virtual void Decomp_CreateDecompress() = 0;
    virtual void Decomp_DestroyDecompress() = 0;
    virtual void Decomp_SetupReadStream(TStream& stream, std::atomic<bool>* aborting) = 0;
    virtual void Decomp_CleanupReadStream() = 0;
    virtual void Decomp_SaveMarkers(int markerCode) = 0; // keeps them whole
    virtual void Decomp_ReadHeader(bool requireImage) = 0;
    // Reads all scans of a progressive picture, which can take long. `watch` is called again and again
    // meanwhile.
    virtual void Decomp_StartDecompress(const std::function<void()>& watch = {}) = 0;
    virtual uint32_t Decomp_ReadScanlines(uint8_t** scanlines, uint32_t maxLines) = 0;
    virtual void Decomp_FinishDecompress() = 0;
    virtual void Decomp_AbortDecompress() = 0; // ready for the next picture; keeps the tables
    virtual int Decomp_GetOutputWidth() = 0;
    virtual int Decomp_GetOutputHeight() = 0;
    virtual int Decomp_GetOutputComponents() = 0;
    virtual int Decomp_GetOutputScanline() = 0;
    virtual uint32_t Decomp_GetImageWidth() = 0;
    virtual uint32_t Decomp_GetImageHeight() = 0;
    virtual PXJ_COLOR_SPACE Decomp_GetJpegColorSpace() = 0;
    virtual PXJ_COLOR_SPACE Decomp_GetOutColorSpace() = 0;
    virtual void Decomp_SetOutColorSpace(PXJ_COLOR_SPACE colorSpace) = 0;
    virtual void Decomp_SetDCTMethod(PXJ_DCT_METHOD method) = 0;
    virtual void Decomp_SetScale(uint32_t numerator, uint32_t denominator) = 0;
    virtual uint8_t Decomp_GetDensityUnit() = 0;
    virtual uint16_t Decomp_GetXDensity() = 0;
    virtual uint16_t Decomp_GetYDensity() = 0;
    virtual bool Decomp_GetProgressiveMode() = 0;
    virtual bool Decomp_GetArithmeticCode() = 0;

    // ---- Saved markers, one after the other ----
    virtual void Decomp_GetMarkerList() = 0; // goes to the first marker
    virtual bool HasMarkers() = 0;           // false after the last marker
    virtual void GetMarkerNext() = 0;
    virtual uint8_t GetMarkerID() = 0;
    virtual const uint8_t* GetMarkerData() = 0;
    virtual uint32_t GetMarkerLength() = 0;

    // ---- Compressor ----
    virtual void Comp_CreateCompress() = 0;
    virtual void Comp_DestroyCompress() = 0;
    virtual void Comp_SetupWriteStream(TStream& stream, std::atomic<bool>* aborting) = 0;
    virtual void Comp_CleanupWriteStream() = 0;
    virtual void Comp_SetImageWidth(int width) = 0;
    virtual void Comp_SetImageHeight(int height) = 0;
    virtual void Comp_SetInputComponents(int components) = 0;
    virtual void Comp_SetInColorSpace(PXJ_COLOR_SPACE colorSpace) = 0;
    virtual void Comp_SetDefaults() = 0;
    virtual void Comp_SetColorSpace(PXJ_COLOR_SPACE colorSpace) = 0;
    virtual void Comp_SetDensityUnit(uint8_t unit) = 0;
    virtual void Comp_SetXDensity(uint16_t density) = 0;
    virtual void Comp_SetYDensity(uint16_t density) = 0;
    virtual void Comp_SetDCTMethod(PXJ_DCT_METHOD method) = 0;
    virtual void Comp_SetOptimizeCoding(bool optimize) = 0;
    virtual void Comp_SetSmoothingFactor(int factor) = 0;
    virtual void Comp_SetQuality(int quality, bool baseline) = 0;
    virtual void Comp_SetSampleFactor(int component, int horizontal, int vertical) = 0;
    virtual void Comp_SetWriteJFIFHeader(bool write) = 0;
    virtual void Comp_SimpleProgression() = 0;
    virtual void Comp_StartCompress(bool writeAllTables) = 0;
    virtual void Comp_WriteMarker(int marker, const uint8_t* data, uint32_t length) = 0;
    virtual uint32_t Comp_GetNextScanlineIndex() = 0;
    virtual uint32_t Comp_WriteScanlines(uint8_t** scanlines, uint32_t maxLines) = 0;
    virtual void Comp_FinishCompress() = 0;
    virtual bool Comp_GetWriteJFIFHeader() = 0;
    virtual bool Comp_GetWriteAdobeMarker() = 0;

    // ---- From the decompressor's coefficients to the compressor, in this order, after the header ----
    virtual void JTransformRequestWorkspace(const TJpegTransformOptions& options) = 0;
    // If true, the picture is decoded instead, and the adjusted parameters are for the turned one.
    virtual bool JTransformNeedsPixels() = 0;
    virtual bool ReadCoefficients() = 0; // false when some are missing or damaged
    virtual void CopyCritialParameters() = 0;
    virtual void JTransformAdjustParameters() = 0;
    virtual void WriteCoefficients() = 0; // the header only: markers may follow
    virtual void JTransformExecuteTransformation() = 0;
};

std::unique_ptr<TPXGenericJPEG> CreateNativeJPEG();

// Returns false for a picture that is cut off or damaged, even if a reader shows what is left of it.
bool IsWholeJPEG(TStream& stream);

}
