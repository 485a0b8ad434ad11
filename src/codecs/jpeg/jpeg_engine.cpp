/*
 * Drives the JPEG library as one object that decodes, encodes, or moves coefficients without
 * decoding them. The library calls plain functions here for input, output, errors and progress,
 * and these cast the pointer they get back to their own record. An error jumps out of the library
 * into Guarded, which turns it into an exception. An object is created first, then gets its
 * stream, then its parameters. For moved coefficients, the target arrays are requested between
 * reading the header and reading the coefficients, because the library allocates all arrays in
 * that last step.
 */
#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstring>

#include <QScopeGuard>
#include <jpeglib.h>

#include <jerror.h>

#include "codecs/guard.h"
#include "codecs/jpeg/jpeg_block_memory.h"
#include "codecs/jpeg/jpeg_engine.h"
#include "platform/files/streams.h"
#include "platform/text/text.h"
#include <optional>
#include <vector>

namespace pixolan {

namespace {

constexpr int BufferSize = 65536;
// Returns more scans than any encoder writes. Each takes the time of a whole picture, so a large picture may
// have fewer.
int MostScans(const jpeg_decompress_struct& info) {
    // `mostPixels` counts those of all scans together, which take some three seconds.
    constexpr double most = 500, always = 20, mostPixels = 6e9;
    // 24 million pixels allow 250 scans. Up to 12 million pixels the limit is 500, and from 300
    // million on it is 20. The maximum with 1 avoids a division by zero.
    const double pixels = double(info.image_width) * info.image_height;
    return int(std::clamp(mostPixels / std::max(pixels, 1.0), always, most));
}

// The library passes the first member of these records to its callbacks.

struct TErrors {
    jpeg_error_mgr Base;
    // Becomes true on an error. Null if nobody wants to know.
    std::atomic<bool>* Aborting;
    bool LostData; // a warning has said that the picture is not as it was written
    // Filled anew by each call of Guarded, and valid only until that call returns.
    jmp_buf Jump;
};

struct TSource {
    jpeg_source_mgr Base;
    TStream* Stream;
    std::atomic<bool>* Aborting;
    // Tells an empty stream from one that breaks off later.
    bool AtStart;
    bool HasEnded;                    // only end markers come from now on
    jpeg_saved_marker_ptr LastMarker; // the last one that was kept
    // An exception can't pass through the library's C functions, so it waits here until
    // RaiseFailure throws it again.
    std::exception_ptr ReadError;
    // Belongs to the caller, and is set only while Decomp_StartDecompress runs.
    const std::function<void()>* Watch;
    JOCTET Buffer[BufferSize];
};

struct TDestination {
    jpeg_destination_mgr Base;
    TStream* Stream;
    std::atomic<bool>* Aborting;
    JOCTET Buffer[BufferSize];
};

void SetFlag(std::atomic<bool>* flag) {
    if (flag)
        *flag = true;
}

// ---- Errors ----

void JpegErrorExit(j_common_ptr info) {
    auto* errors = reinterpret_cast<TErrors*>(info->err);
    SetFlag(errors->Aborting);
    // The library relies on this function not returning. The jump ends at the setjmp in Guarded.
    longjmp(errors->Jump, 1);
}

// Whether the bytes that were skipped before a marker were data of the picture. Cameras pad it with equal
// bytes. But if a damaged part decodes to more blocks than before, some real data is left over.
bool IsRestOfScan(const jpeg_decompress_struct& input, int count) {
    // The skipped bytes lie just before the next input byte. If some of them were in an earlier
    // buffer, only those still in this one are compared.
    const JOCTET *buffer = reinterpret_cast<const TSource*>(input.src)->Buffer,
                 *end = input.src->next_input_byte, *begin = end - std::min<ptrdiff_t>(count, end - buffer);
    // Before the first scan, skipped bytes can't belong to the picture. After that, 00 00 00
    // counts as padding, but 00 00 5A as data.
    return input.input_scan_number > 0 &&
           !std::all_of(begin, end, [&](JOCTET byte) { return byte == *begin; });
}

void JpegEmitMessage(j_common_ptr info, int level) {
    // Warnings have a negative level; the others are trace messages.
    if (level >= 0)
        return;
    info->err->num_warnings++;
    const int code = info->err->msg_code;
    // The code is tested first, because only a decompressor reports skipped bytes and the cast
    // needs one.
    const bool isHarmlessRest =
        code == JWRN_EXTRANEOUS_DATA &&
        !IsRestOfScan(*reinterpret_cast<j_decompress_ptr>(info), info->err->msg_parm.i[0]);
    if (!isHarmlessRest && code != JWRN_JFIF_MAJOR && code != JWRN_ADOBE_XFORM && code != JWRN_NOT_SEQUENTIAL)
        reinterpret_cast<TErrors*>(info->err)->LostData = true;
}

// The library's own routine would print to the standard error output.
void JpegDropMessage(j_common_ptr) {}

void JpegResetErrors(j_common_ptr info) {
    // LostData is left alone. Compressor and decompressor share this record, and the library also
    // calls this function when compression starts, which thus doesn't hide a loss in the input.
    info->err->num_warnings = 0;
    info->err->msg_code = 0;
}

QString ErrorText(int code) {
    if (code == JERR_OUT_OF_MEMORY)
        return QStringLiteral("JPEG: there is no memory for the picture");
    if (code == JERR_SOF_UNSUPPORTED)
        return FormatTextDot("Unsupported JPEG process (#%d)", code + 1);
    // To find the message in the library's list of codes, subtract one from the number shown.
    return FormatTextDot("JPEG Corrupted (#%d)", code + 1);
}

// ---- Input ----

void JpegInitSource(j_decompress_ptr info) {
    reinterpret_cast<TSource*>(info->src)->AtStart = true;
}

// A stream that ends early ends the picture there, as if its end marker had come.
boolean JpegFillInput(j_decompress_ptr info) {
    auto* source = reinterpret_cast<TSource*>(info->src);
    // Once the end was reached or declared, the stream isn't read again.
    int64_t count =
        source->HasEnded ? 0 : ReadOrNothing(*source->Stream, source->Buffer, BufferSize, source->ReadError);
    if (source->ReadError)
        JpegErrorExit(j_common_ptr(info));
    if (count <= 0) {
        // Only a stream without a single byte sets the flag. One that breaks off later still gives
        // a picture, with its last part missing.
        if (source->AtStart)
            SetFlag(source->Aborting);
        source->Buffer[0] = 0xFF;
        source->Buffer[1] = JPEG_EOI;
        count = 2;
        source->HasEnded = true;
    }
    source->Base.next_input_byte = source->Buffer;
    source->Base.bytes_in_buffer = size_t(count);
    source->AtStart = false;
    // FALSE would suspend the decoder. TRUE promises at least one byte, which the end marker
    // provides even when nothing was read.
    return TRUE;
}

void JpegSkipInput(j_decompress_ptr info, long count) {
    auto* source = reinterpret_cast<TSource*>(info->src);
    // To skip 100 bytes with 30 in the buffer, the loop drops these and the last step takes 70
    // from the next buffer. Without the test for the end, a large count would be worked off two
    // bytes at a time.
    while (count > long(source->Base.bytes_in_buffer) && !source->HasEnded) {
        count -= long(source->Base.bytes_in_buffer);
        JpegFillInput(info);
    }
    // A negative count skips nothing, and a count beyond the end takes no more than the buffer
    // holds.
    const size_t skipped = std::min(size_t(std::max(count, 0L)), source->Base.bytes_in_buffer);
    source->Base.next_input_byte += skipped;
    source->Base.bytes_in_buffer -= skipped;
}

// There is nothing to release, and the stream isn't moved back: it may stand behind the last byte
// that the decoder has used, since whole buffers are read.
void JpegEndSource(j_decompress_ptr) {}

// Behind the end of the stream this yields FF and D9 in turn, so callers needn't test for the end.
int NextByte(j_decompress_ptr info) {
    if (info->src->bytes_in_buffer == 0)
        JpegFillInput(info);
    --info->src->bytes_in_buffer;
    return *info->src->next_input_byte++;
}

// Stores the contents of these two kinds of marker, as the library's own routine would.
void TakeFacts(j_decompress_ptr info, const jpeg_marker_struct& marker) {
    const JOCTET* data = marker.data;
    // 14 bytes are the name with its zero, the version, the unit, two densities and the size of a
    // thumbnail. The comparison includes the zero.
    if (marker.marker == JPEG_APP0 && marker.data_length >= 14 && std::memcmp(data, "JFIF", 5) == 0) {
        info->saw_JFIF_marker = TRUE;
        info->JFIF_major_version = data[5];
        info->JFIF_minor_version = data[6];
        info->density_unit = data[7];
        // The high byte comes first: 01 2C is 300.
        info->X_density = uint16_t(data[8] << 8 | data[9]);
        info->Y_density = uint16_t(data[10] << 8 | data[11]);
        if (info->JFIF_major_version != 1)
            WARNMS2(info, JWRN_JFIF_MAJOR, info->JFIF_major_version, info->JFIF_minor_version);
    } else if (marker.marker == JPEG_APP0 + 14 && marker.data_length >= 12 &&
               std::memcmp(data, "Adobe", 5) == 0) {
        info->saw_Adobe_marker = TRUE;
        // The library uses this value when it decides on the colour space of the file, so it must
        // be known before the header is complete.
        info->Adobe_transform = data[11];
    }
}

// Replaces the library's own routine, which goes through all markers that it has kept for each new one: that
// takes minutes for a quarter of a million empty comments.
boolean KeepMarker(j_decompress_ptr info) {
    constexpr int LengthBytes = 2;
    // Two statements, as the order of two calls within one expression isn't defined.
    int length = NextByte(info) << 8;
    // The stored length includes its own two bytes: 5 means 3 bytes of data. A damaged length of 0
    // or 1 counts as no data.
    length = std::max((length | NextByte(info)) - LengthBytes, 0);
    auto* marker = static_cast<jpeg_saved_marker_ptr>(
        info->mem->alloc_large(j_common_ptr(info), JPOOL_IMAGE, sizeof(jpeg_marker_struct) + size_t(length)));
    // The data follows the record in the same allocation, which the library releases with the
    // picture.
    auto* data = reinterpret_cast<JOCTET*>(marker + 1);
    *marker = {nullptr, uint8_t(info->unread_marker), unsigned(length), unsigned(length), data};
    std::generate_n(data, length, [info] { return JOCTET(NextByte(info)); });
    // The library's list decides whether this is the first marker. The library clears it for a new
    // picture, while LastMarker may still point to a released record of the previous one.
    auto*& last = reinterpret_cast<TSource*>(info->src)->LastMarker;
    (info->marker_list ? last->next : info->marker_list) = marker;
    last = marker;
    TakeFacts(info, *marker);
    info->unread_marker = 0;
    return TRUE;
}

// Called again and again while the scans are read. Ends the data when there are too many scans, or when the
// caller wants to stop.
void JpegWatchScans(j_common_ptr info) {
    if (!info->is_decompressor)
        return;
    auto* decompressor = reinterpret_cast<j_decompress_ptr>(info);
    auto* source = reinterpret_cast<TSource*>(decompressor->src);
    // An exception must be caught here, since the caller is a C function.
    try {
        if (source->Watch && *source->Watch)
            (*source->Watch)();
    } catch (...) {
        source->ReadError = std::current_exception(); // raised by the next read
        // With an empty buffer, the library has to call JpegFillInput, which finds the error and
        // jumps.
        source->Base.bytes_in_buffer = 0;
    }
    const bool isStopped = source->Aborting && *source->Aborting;
    // At the limit of 250 scans, scan 251 ends the data. The next read then gets an end marker,
    // and the picture is made from the scans so far. HasLostData reports this as a loss.
    if (!source->HasEnded && (decompressor->input_scan_number > MostScans(*decompressor) || isStopped)) {
        source->HasEnded = true;
        source->Base.bytes_in_buffer = 0;
    }
}

// ---- Output ----

void WriteBuffer(TDestination& destination, int64_t count) noexcept {
    // A failed write doesn't stop the library, which goes on encoding. The caller learns of it
    // from the flag alone.
    if (WriteOrNothing(*destination.Stream, destination.Buffer, count) != count)
        SetFlag(destination.Aborting);
}

void JpegInitDestination(j_compress_ptr info) {
    auto* destination = reinterpret_cast<TDestination*>(info->dest);
    destination->Base.next_output_byte = destination->Buffer;
    destination->Base.free_in_buffer = BufferSize;
}

boolean JpegEmptyOutput(j_compress_ptr info) {
    // The library calls this when the buffer is full, and its count of free bytes needn't be up to
    // date then. So the whole buffer is written.
    WriteBuffer(*reinterpret_cast<TDestination*>(info->dest), BufferSize);
    JpegInitDestination(info);
    return TRUE;
}

void JpegEndDestination(j_compress_ptr info) {
    auto* destination = reinterpret_cast<TDestination*>(info->dest);
    // With 60,000 bytes free, the last 5,536 are written.
    const int64_t rest = BufferSize - int64_t(destination->Base.free_in_buffer);
    if (rest > 0)
        WriteBuffer(*destination, rest);
}

// ---- The engine ----

class TPXNativeJPEG final : public TPXGenericJPEG {
public:
    TPXNativeJPEG();
    ~TPXNativeJPEG() override;

    // The constructor has already set up the error manager; this only connects the flag.
    void CreateErrorManager(std::atomic<bool>* aborting) override { fErrors.Aborting = aborting; }
    void DisableAbortings() override { fErrors.Aborting = nullptr; }
    int GetNumWarnings() override { return int(fErrors.Base.num_warnings); }
    int GetErrMsgCode() override { return fErrors.Base.msg_code; }
    // An early end counts as a loss even without a warning. Needs the source, so it must be called
    // before Decomp_CleanupReadStream.
    bool HasLostData() override { return fErrors.LostData || fSource->HasEnded; }

    void Decomp_CreateDecompress() override;
    void Decomp_DestroyDecompress() override { jpeg_destroy_decompress(&fInput); }
    void Decomp_SetupReadStream(TStream& stream, std::atomic<bool>* aborting) override;
    void Decomp_CleanupReadStream() override;
    void Decomp_SaveMarkers(int markerCode) override;
    void Decomp_ReadHeader(bool requireImage) override;
    void Decomp_StartDecompress(const std::function<void()>& watch) override;
    uint32_t Decomp_ReadScanlines(uint8_t** scanlines, uint32_t maxLines) override;
    void Decomp_FinishDecompress() override;
    void Decomp_AbortDecompress() override { jpeg_abort_decompress(&fInput); }
    int Decomp_GetOutputWidth() override { return int(fInput.output_width); }
    int Decomp_GetOutputHeight() override { return int(fInput.output_height); }
    int Decomp_GetOutputComponents() override { return fInput.output_components; }
    int Decomp_GetOutputScanline() override { return int(fInput.output_scanline); }
    uint32_t Decomp_GetImageWidth() override { return fInput.image_width; }
    uint32_t Decomp_GetImageHeight() override { return fInput.image_height; }
    PXJ_COLOR_SPACE Decomp_GetJpegColorSpace() override { return PXJ_COLOR_SPACE(fInput.jpeg_color_space); }
    PXJ_COLOR_SPACE Decomp_GetOutColorSpace() override;
    void Decomp_SetOutColorSpace(PXJ_COLOR_SPACE colorSpace) override;
    void Decomp_SetDCTMethod(PXJ_DCT_METHOD method) override { fInput.dct_method = J_DCT_METHOD(method); }
    void Decomp_SetScale(uint32_t numerator, uint32_t denominator) override;
    uint8_t Decomp_GetDensityUnit() override { return fInput.density_unit; }
    uint16_t Decomp_GetXDensity() override { return fInput.X_density; }
    uint16_t Decomp_GetYDensity() override { return fInput.Y_density; }
    bool Decomp_GetProgressiveMode() override { return fInput.progressive_mode; }
    bool Decomp_GetArithmeticCode() override { return fInput.arith_code; }

    // Starts a walk through the kept markers. The functions below may be called only while
    // HasMarkers returns true.
    void Decomp_GetMarkerList() override { fMarker = fInput.marker_list; }
    bool HasMarkers() override { return fMarker != nullptr; }
    void GetMarkerNext() override { fMarker = fMarker->next; }
    uint8_t GetMarkerID() override { return fMarker->marker; }
    const uint8_t* GetMarkerData() override { return fMarker->data; }
    uint32_t GetMarkerLength() override { return fMarker->data_length; }

    void Comp_CreateCompress() override;
    void Comp_DestroyCompress() override { jpeg_destroy_compress(&fOutput); }
    void Comp_SetupWriteStream(TStream& stream, std::atomic<bool>* aborting) override;
    void Comp_CleanupWriteStream() override;
    void Comp_SetImageWidth(int width) override { fOutput.image_width = JDIMENSION(width); }
    void Comp_SetImageHeight(int height) override { fOutput.image_height = JDIMENSION(height); }
    void Comp_SetInputComponents(int components) override { fOutput.input_components = components; }
    void Comp_SetInColorSpace(PXJ_COLOR_SPACE colorSpace) override;
    void Comp_SetDefaults() override;
    void Comp_SetColorSpace(PXJ_COLOR_SPACE colorSpace) override;
    void Comp_SetDensityUnit(uint8_t unit) override { fOutput.density_unit = unit; }
    void Comp_SetXDensity(uint16_t density) override { fOutput.X_density = density; }
    void Comp_SetYDensity(uint16_t density) override { fOutput.Y_density = density; }
    void Comp_SetDCTMethod(PXJ_DCT_METHOD method) override { fOutput.dct_method = J_DCT_METHOD(method); }
    void Comp_SetOptimizeCoding(bool optimize) override { fOutput.optimize_coding = optimize; }
    void Comp_SetSmoothingFactor(int factor) override { fOutput.smoothing_factor = factor; }
    void Comp_SetQuality(int quality, bool baseline) override;
    void Comp_SetSampleFactor(int component, int horizontal, int vertical) override;
    void Comp_SetWriteJFIFHeader(bool write) override { fOutput.write_JFIF_header = write; }
    void Comp_SimpleProgression() override;
    void Comp_StartCompress(bool writeAllTables) override;
    void Comp_WriteMarker(int marker, const uint8_t* data, uint32_t length) override;
    uint32_t Comp_GetNextScanlineIndex() override { return fOutput.next_scanline; }
    uint32_t Comp_WriteScanlines(uint8_t** scanlines, uint32_t maxLines) override;
    void Comp_FinishCompress() override;
    bool Comp_GetWriteJFIFHeader() override { return fOutput.write_JFIF_header; }
    bool Comp_GetWriteAdobeMarker() override { return fOutput.write_Adobe_marker; }

    void JTransformRequestWorkspace(const TJpegTransformOptions& options) override;
    // Valid only after JTransformRequestWorkspace, which creates the mover.
    bool JTransformNeedsPixels() override { return fMover->NeedsPixels(); }
    bool ReadCoefficients() override;
    void CopyCritialParameters() override;
    void JTransformAdjustParameters() override;
    void WriteCoefficients() override;
    void JTransformExecuteTransformation() override;

private:
    [[noreturn]] void RaiseFailure() const {
        // Comes first, because a failed read jumps without setting a message code.
        if (fSource && fSource->ReadError)
            std::rethrow_exception(fSource->ReadError);
        throw EPXJpegException(ErrorText(fErrors.Base.msg_code));
    }
    TSize TargetSampling(int component) const;
    std::vector<TJpegBlock*> BlockRows(jvirt_barray_ptr blocks, int rows, bool forWriting);

    // On an error, the library leaves its functions by a jump, which skips destructors. So `calls` works on
    // plain values.
    template <typename F>
    void Guarded(F&& calls) {
        // The second return comes from JpegErrorExit, when the library's functions have been left
        // and throwing is possible. Calls must not be nested: the inner one would overwrite the
        // place to jump to.
        if (setjmp(fErrors.Jump))
            RaiseFailure();
        calls();
    }

    // The library's objects point to this record and to fWatch, so the engine must stay at its
    // address.
    TErrors fErrors = {};
    // Zeros mean that there is no memory manager yet, which is how the library knows that there is
    // nothing to destroy.
    jpeg_decompress_struct fInput = {};
    jpeg_compress_struct fOutput = {};
    jpeg_progress_mgr fWatch = {};
    // Carries the result out of Guarded, which returns nothing.
    uint32_t fRowsDone = 0;
    jpeg_saved_marker_ptr fMarker = nullptr;
    std::unique_ptr<TSource> fSource;
    std::unique_ptr<TDestination> fDestination;

    std::optional<TJpegBlockMover> fMover;
    int fTargetComponents = 0;
    jvirt_barray_ptr* fSourceBlocks = nullptr;
    // Arrays of their own, or the source's arrays if the mover works in place. Either way they
    // belong to the decompressor's memory.
    jvirt_barray_ptr fTargetBlocks[MAX_COMPONENTS] = {};
};

}

TPXNativeJPEG::TPXNativeJPEG() {
    // Fills in all methods and the message texts, so it must come before the replacements.
    jpeg_std_error(&fErrors.Base);
    fErrors.Base.error_exit = JpegErrorExit;
    fErrors.Base.emit_message = JpegEmitMessage;
    fErrors.Base.output_message = JpegDropMessage;
    fErrors.Base.reset_error_mgr = JpegResetErrors;
    fWatch.progress_monitor = JpegWatchScans;
}

// Destroying what was never created, or was destroyed already, does nothing.
TPXNativeJPEG::~TPXNativeJPEG() {
    jpeg_destroy_decompress(&fInput);
    jpeg_destroy_compress(&fOutput);
}

// Rows of bitmaps are blue, green, red.
static J_COLOR_SPACE RowColorSpace(PXJ_COLOR_SPACE colorSpace) {
    // The other values are passed on as they are, so both enumerations must use the same numbers
    // for them.
    return colorSpace == PXJCS_RGB ? JCS_EXT_BGR : J_COLOR_SPACE(colorSpace);
}

// ---- Decompressor ----

void TPXNativeJPEG::Decomp_CreateDecompress() {
    // Set before the object is created, since creating it can already fail.
    fInput.err = &fErrors.Base;
    Guarded([this] {
        jpeg_create_decompress(&fInput);
        UseLargePagesForBlocks(*j_common_ptr(&fInput));
    });
    // Must follow the creation, which clears this field.
    fInput.progress = &fWatch;
}

void TPXNativeJPEG::Decomp_SetupReadStream(TStream& stream, std::atomic<bool>* aborting) {
    if (!fSource)
        fSource = std::make_unique<TSource>();
    fSource->Base.init_source = JpegInitSource;
    fSource->Base.fill_input_buffer = JpegFillInput;
    fSource->Base.skip_input_data = JpegSkipInput;
    fSource->Base.resync_to_restart = jpeg_resync_to_restart;
    fSource->Base.term_source = JpegEndSource;
    fSource->Base.next_input_byte = nullptr;
    // An empty buffer makes the library ask for the first bytes as soon as it needs them.
    fSource->Base.bytes_in_buffer = 0;
    fSource->Stream = &stream;
    fSource->Aborting = aborting;
    fSource->HasEnded = false;
    fSource->ReadError = nullptr;
    fSource->Watch = nullptr;
    fInput.src = &fSource->Base;
}

void TPXNativeJPEG::Decomp_CleanupReadStream() {
    fInput.src = nullptr;
    fSource.reset();
}

void TPXNativeJPEG::Decomp_SaveMarkers(int markerCode) {
    // To be called before the header is read, as markers that have gone by aren't kept. The
    // library accepts only application markers and comments here.
    Guarded([=, this] { jpeg_set_marker_processor(&fInput, markerCode, KeepMarker); });
}

void TPXNativeJPEG::Decomp_ReadHeader(bool requireImage) {
    // Without requireImage, a stream with nothing but tables is accepted, and the tables remain
    // for the pictures that follow. TIFF files store them in this way.
    Guarded([=, this] { jpeg_read_header(&fInput, requireImage); });
}

void TPXNativeJPEG::Decomp_StartDecompress(const std::function<void()>& watch) {
    fSource->Watch = &watch;
    // Stands outside Guarded, so it also runs when the exception is thrown. For files with several
    // scans, the library reads all of them in the call below, which is why the watch is needed
    // here.
    const QScopeGuard forget([this] { fSource->Watch = nullptr; });
    Guarded([this] { jpeg_start_decompress(&fInput); });
}

uint32_t TPXNativeJPEG::Decomp_ReadScanlines(uint8_t** scanlines, uint32_t maxLines) {
    // The library may return fewer rows than were asked for, so callers have to repeat the call.
    Guarded([=, this] { fRowsDone = jpeg_read_scanlines(&fInput, scanlines, maxLines); });
    return fRowsDone;
}

// Rows that haven't been read aren't decoded.
void TPXNativeJPEG::Decomp_FinishDecompress() {
    // The library treats finishing with rows left as an error, so aborting takes its place then.
    // Both leave the object ready for another picture.
    Guarded([this] {
        if (fInput.output_scanline < fInput.output_height)
            jpeg_abort_decompress(&fInput);
        else
            jpeg_finish_decompress(&fInput);
    });
}

PXJ_COLOR_SPACE TPXNativeJPEG::Decomp_GetOutColorSpace() {
    return fInput.out_color_space == JCS_EXT_BGR ? PXJCS_RGB : PXJ_COLOR_SPACE(fInput.out_color_space);
}

void TPXNativeJPEG::Decomp_SetOutColorSpace(PXJ_COLOR_SPACE colorSpace) {
    // Reading the header resets the colour space, the DCT method and the scale. These must
    // therefore be set after it, and before decoding starts.
    fInput.out_color_space = RowColorSpace(colorSpace);
}

void TPXNativeJPEG::Decomp_SetScale(uint32_t numerator, uint32_t denominator) {
    // The library rounds sizes up: at 1/4, a width of 1001 becomes 251.
    fInput.scale_num = numerator;
    fInput.scale_denom = denominator;
}

// ---- Compressor ----

void TPXNativeJPEG::Comp_CreateCompress() {
    fOutput.err = &fErrors.Base;
    Guarded([this] {
        jpeg_create_compress(&fOutput);
        UseLargePagesForBlocks(*j_common_ptr(&fOutput));
    });
}

void TPXNativeJPEG::Comp_SetupWriteStream(TStream& stream, std::atomic<bool>* aborting) {
    fDestination = std::make_unique<TDestination>();
    fDestination->Base.init_destination = JpegInitDestination;
    fDestination->Base.empty_output_buffer = JpegEmptyOutput;
    fDestination->Base.term_destination = JpegEndDestination;
    fDestination->Stream = &stream;
    fDestination->Aborting = aborting;
    fOutput.dest = &fDestination->Base;
}

void TPXNativeJPEG::Comp_CleanupWriteStream() {
    // The pointer is cleared before the record goes, as the compressor may live on.
    fOutput.dest = nullptr;
    fDestination.reset();
}

void TPXNativeJPEG::Comp_SetInColorSpace(PXJ_COLOR_SPACE colorSpace) {
    // Must be set before Comp_SetDefaults, which derives the colour space of the file from it.
    fOutput.in_color_space = RowColorSpace(colorSpace);
}

void TPXNativeJPEG::Comp_SetDefaults() {
    // Overwrites quality, sampling, density and most other parameters, so their setters come
    // later. It also allocates the records of the components.
    Guarded([this] { jpeg_set_defaults(&fOutput); });
}

void TPXNativeJPEG::Comp_SetColorSpace(PXJ_COLOR_SPACE colorSpace) {
    // Resets the sampling and table numbers of all components, and decides anew which of the JFIF
    // and Adobe markers are written.
    Guarded([=, this] { jpeg_set_colorspace(&fOutput, J_COLOR_SPACE(colorSpace)); });
}

void TPXNativeJPEG::Comp_SetQuality(int quality, bool baseline) {
    // With baseline, the entries of the tables are limited to 255, which fit into one byte.
    Guarded([=, this] { jpeg_set_quality(&fOutput, quality, baseline); });
}

void TPXNativeJPEG::Comp_SetSampleFactor(int component, int horizontal, int vertical) {
    // Factors of 2 and 2 for the first component and 1 and 1 for the others halve the colours in
    // both directions. The records exist only once the defaults are set or the parameters copied.
    fOutput.comp_info[component].h_samp_factor = horizontal;
    fOutput.comp_info[component].v_samp_factor = vertical;
}

void TPXNativeJPEG::Comp_SimpleProgression() {
    // The list of scans depends on the colour space and the number of components, so these must be
    // final.
    Guarded([this] { jpeg_simple_progression(&fOutput); });
}

void TPXNativeJPEG::Comp_StartCompress(bool writeAllTables) {
    // The tables of a damaged file may contain zeros, by which the library would divide.
    for (JQUANT_TBL* table : fOutput.quant_tbl_ptrs)
        if (table)
            std::ranges::replace(table->quantval, 0, 1);
    // Without writeAllTables, tables that are marked as sent are left out, for streams whose
    // tables are stored elsewhere.
    Guarded([=, this] { jpeg_start_compress(&fOutput, writeAllTables); });
}

void TPXNativeJPEG::Comp_WriteMarker(int marker, const uint8_t* data, uint32_t length) {
    // Possible only between the start of compression and the first row. A marker holds at most
    // 65,533 bytes.
    Guarded([=, this] { jpeg_write_marker(&fOutput, marker, data, length); });
}

uint32_t TPXNativeJPEG::Comp_WriteScanlines(uint8_t** scanlines, uint32_t maxLines) {
    Guarded([=, this] { fRowsDone = jpeg_write_scanlines(&fOutput, scanlines, maxLines); });
    return fRowsDone;
}

void TPXNativeJPEG::Comp_FinishCompress() {
    // Also writes what is left in the buffer, so it must come before Comp_CleanupWriteStream.
    // Missing rows are an error.
    Guarded([this] { jpeg_finish_compress(&fOutput); });
}

// ---- Coefficients ----

// A single component has one block per unit, whatever the file says.
TSize TPXNativeJPEG::TargetSampling(int component) const {
    const jpeg_component_info& source = fInput.comp_info[component];
    if (fTargetComponents == 1)
        return {1, 1};
    // When width and height change places, so do the factors: 2 by 1 becomes 1 by 2.
    return fMover->Transposes() ? TSize{source.v_samp_factor, source.h_samp_factor}
                                : TSize{source.h_samp_factor, source.v_samp_factor};
}

void TPXNativeJPEG::JTransformRequestWorkspace(const TJpegTransformOptions& options) {
    // Grey output keeps the blocks of the first component as they are. So this must be the
    // luminance, and no other component may have a higher resolution.
    const bool hasWholeLuminance =
        (fInput.jpeg_color_space == JCS_YCbCr || fInput.jpeg_color_space == JCS_GRAYSCALE) &&
        fInput.comp_info[0].h_samp_factor == fInput.max_h_samp_factor &&
        fInput.comp_info[0].v_samp_factor == fInput.max_v_samp_factor;
    if (options.GrayScale && !hasWholeLuminance)
        throw EPXJpegException(ErrorText(JERR_CONVERSION_NOTIMPL));
    fTargetComponents = options.GrayScale ? 1 : fInput.num_components;
    // The smallest area that can be moved as a whole: 16 by 16 pixels if the colours are halved in
    // both directions, 8 by 8 for a single component.
    const TSize unit = fTargetComponents == 1
                           ? TSize{DCTSIZE, DCTSIZE}
                           : TSize{fInput.max_h_samp_factor * DCTSIZE, fInput.max_v_samp_factor * DCTSIZE};
    fMover.emplace(options, TSize{int(fInput.image_width), int(fInput.image_height)}, unit);
    if (fMover->WorksInPlace() || fMover->NeedsPixels())
        return;
    for (int component = 0; component < fTargetComponents; ++component) {
        // With 252 by 189 units, a component sampled 2 by 2 gets 504 by 378 blocks. The request
        // goes to the decompressor's memory, which is realized in ReadCoefficients; a later
        // request would get no blocks.
        const TSize units = fMover->Units(), sampling = TargetSampling(component);
        Guarded([=, this] {
            fTargetBlocks[component] = fInput.mem->request_virt_barray(
                j_common_ptr(&fInput), JPOOL_IMAGE, FALSE, JDIMENSION(units.Width * sampling.Width),
                JDIMENSION(units.Height * sampling.Height), JDIMENSION(sampling.Height));
        });
    }
}

bool TPXNativeJPEG::ReadCoefficients() {
    Guarded([this] { fSourceBlocks = jpeg_read_coefficients(&fInput); });
    // The mover then writes into the arrays it reads from. For grey output only the first one is
    // passed on.
    if (fMover->WorksInPlace())
        std::copy_n(fSourceBlocks, fTargetComponents, fTargetBlocks);
    return !HasLostData();
}

void TPXNativeJPEG::CopyCritialParameters() {
    // Copies size, colour space, sampling and tables of the source, so JTransformAdjustParameters
    // must come afterwards.
    Guarded([this] { jpeg_copy_critical_parameters(&fInput, &fOutput); });
}

void TPXNativeJPEG::JTransformAdjustParameters() {
    if (fTargetComponents < fInput.num_components) {
        // Setting the colour space resets the table number to 0, but the blocks were quantized
        // with the table that the file names.
        const int table = fOutput.comp_info[0].quant_tbl_no;
        Comp_SetColorSpace(PXJCS_GRAYSCALE);
        fOutput.comp_info[0].quant_tbl_no = table;
    }
    Comp_SetImageWidth(fMover->Size().Width);
    Comp_SetImageHeight(fMover->Size().Height);
    for (int component = 0; component < fTargetComponents; ++component)
        Comp_SetSampleFactor(component, TargetSampling(component).Width, TargetSampling(component).Height);
    if (!fMover->Transposes())
        return;
    // A picture with 300 by 150 dots per inch has 150 by 300 after its sides have changed places.
    std::swap(fOutput.X_density, fOutput.Y_density);
    // Each coefficient moves from its row and column to the mirrored place, and its divisor has to
    // follow: entry 1 changes places with entry 8. Going through tables, not components, swaps a
    // shared table just once.
    for (JQUANT_TBL* table : fOutput.quant_tbl_ptrs)
        for (int row = 0; table && row < DCTSIZE; ++row)
            for (int column = 0; column < row; ++column)
                std::swap(table->quantval[row * DCTSIZE + column], table->quantval[column * DCTSIZE + row]);
}

void TPXNativeJPEG::WriteCoefficients() {
    // Writes only the beginning of the file and remembers the arrays; the blocks are encoded in
    // Comp_FinishCompress. Markers and the transformation can come in between, and the
    // decompressor must keep its memory until then.
    Guarded([this] { jpeg_write_coefficients(&fOutput, fTargetBlocks); });
}

// The library keeps all rows in memory, so their addresses stay valid.
std::vector<TJpegBlock*> TPXNativeJPEG::BlockRows(jvirt_barray_ptr blocks, int rows, bool forWriting) {
    static_assert(sizeof(TJpegBlock) == sizeof(JBLOCK));
    // Created outside Guarded, so that a jump can't skip its destructor.
    std::vector<TJpegBlock*> addresses(static_cast<size_t>(rows));
    Guarded([&] {
        for (JDIMENSION row = 0; row < addresses.size(); ++row)
            addresses[row] = reinterpret_cast<TJpegBlock*>(
                *fInput.mem->access_virt_barray(j_common_ptr(&fInput), blocks, row, 1, forWriting));
    });
    return addresses;
}

void TPXNativeJPEG::JTransformExecuteTransformation() {
    for (int component = 0; component < fTargetComponents; ++component) {
        const jpeg_component_info& source = fInput.comp_info[component];
        // The library's arrays hold whole units, so the rows are rounded up: 375 rows of blocks
        // with a factor of 2 make 376.
        const int sourceRows = (int(source.height_in_blocks) + source.v_samp_factor - 1) /
                               source.v_samp_factor * source.v_samp_factor;
        const TSize sampling = TargetSampling(component);
        // Source and target rows are the same addresses when the mover works in place. The
        // coefficients must have been read by now.
        fMover->Move(BlockRows(fSourceBlocks[component], sourceRows, false),
                     BlockRows(fTargetBlocks[component], fMover->Units().Height * sampling.Height, true),
                     sampling);
    }
}

std::unique_ptr<TPXGenericJPEG> CreateNativeJPEG() {
    return std::make_unique<TPXNativeJPEG>();
}

}
