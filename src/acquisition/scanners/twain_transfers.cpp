// Fetching pages from a source that is ready: whole, in strips, or through a file.
#include <QScopeGuard>

#include "acquisition/scanners/twain_capabilities.h"
#include "acquisition/scanners/twain_log.h"
#include "acquisition/scanners/twain_run.h"
#include "acquisition/scanners/twain_strips.h"
#include "foundation/pxsettings.h"
#include "foundation/storage/file_buffer.h"
#include "foundation/tasks/progress.h"
#include "io/formats/detection.h"
#include "params/io_params.h"
#include "platform/files/native_names.h"
#include "platform/memory.h"
#include "processing/convert/dib.h"
#include "processing/tone/tone.h"

namespace pixolan {

namespace {

// Takes the first name whose native form fits the field. The last resort is a bare name, relative
// to the current directory.
QString MakeTwainTransferFileName() {
    constexpr int LongestName = 254; // the size of the field in the standard
    for (const QString& name :
         {MakeTempFileName({}, {}, ".bmp"), PXGlobalSettings().TempPath() + "~pxtwain.bmp"})
        if (NativeName(name).size() <= LongestName)
            return name;
    return "~pxtwain.bmp";
}

// Transfers one page into a bitmap of its own. The destination is changed only after the page has arrived.
class TPageTransfer {
public:
    TPageTransfer(TGrec& run, const char* tag) : fRun(run), fTag(tag) {}

    // Leaves the run in state 6 or 7. On failure it sets `fAborting` and returns false.
    bool Receive() {
        bool hasArrived = false;
        if (!ImageInfo()) {
            Log("ABORTED, image info not available!");
        } else {
            if (IsDelayed())
                Log("DelayImageInfo = True");
            // Read only after `ImageInfo`, which may have switched the run to native transfer.
            const TTwainTransferMode mode = fRun.TransferMode;
            hasArrived = mode == tmFile       ? ReceiveFile()
                         : mode == tmBuffered ? ReceiveStrips()
                                              : ReceiveNative();
        }
        // An abort that was already set also rejects a page that has arrived. `transferDone`, once
        // set, survives the failure of a later page.
        fRun.fAborting |= !hasArrived;
        fRun.transferDone |= !fRun.fAborting;
        return !fRun.fAborting;
    }

    void Describe(TIOParams& params) const {
        params.SamplesPerPixel = fInfo.SamplesPerPixel;
        // A colour page of 24 bits with 3 samples gives 8. The lower bound of 1 prevents a
        // division by zero when the source reports no samples.
        params.BitsPerSample = fInfo.BitsPerPixel / std::max(fInfo.SamplesPerPixel, 1);
        params.TakeFormAsRead();
        // A handler that has made the pixels square has also set the new resolution.
        if (Bitmap.Width() == fSize.width() && Bitmap.Height() == fSize.height())
            params.UpdateDpi(DpiX(), DpiY());
        params.Width = Bitmap.Width();
        params.Height = Bitmap.Height();
        params.OriginalWidth = fSize.width();
        params.OriginalHeight = fSize.height();
        params.FreeColorMap();
        params.Filename = fCaption;
    }

    int DpiX() const { return int(std::nearbyint(fInfo.XResolution)); }
    int DpiY() const { return int(std::nearbyint(fInfo.YResolution)); }

    TPXBitmap Bitmap;

private:
    void Log(const QString& text) const { TwainLogWrite(fTag, text); }
    // A negative size means that the source doesn't know it before the page has been scanned.
    bool IsDelayed() const { return fInfo.ImageWidth < 0 || fInfo.ImageLength < 0; }

    // Reports an error that the program, not the source, has met.
    bool Fail(TTwainCondition condition) {
        // The parameters are null once a modeless run has been closed, so the error is then
        // dropped. The state of the run is left as it is.
        if (fRun.TWParams)
            fRun.TWParams->SetLastError(TWRC_FAILURE, ConditionCodeText(condition));
        return false;
    }

    // Enters the state that the source's last answer implies, and returns whether the page is complete.
    bool IsDone() {
        // Judges `rc`, so it must follow the transfer call with no other call to the source in
        // between. A cancelled transfer also counts as state 7, because the source still waits for
        // the transfer to be ended.
        const bool isDone = fRun.rc == TWRC_XFERDONE;
        Log(isDone ? "TWRC_XFERDONE" : fRun.rc == TWRC_CANCEL ? "TWRC_CANCEL" : "TWRC_FAILURE");
        fRun.nState = isDone || fRun.rc == TWRC_CANCEL ? 7 : 6;
        return isDone;
    }

    // Keeps the size before a handler can change the bitmap; `Describe` compares the two later.
    bool Arrived() {
        fSize = {Bitmap.Width(), Bitmap.Height()};
        return true;
    }

    // Runs before each transfer, and again after the strips of a page whose size was unknown or
    // too small. Only a size of zero is refused, so a negative one passes and leads to a delayed
    // page.
    bool ImageInfo() {
        if (!PXTW_DS(fRun, DG_IMAGE, DAT_IMAGEINFO, MSG_GET,
                     [&](auto& source) { return source.GetImageInfo(fInfo); }))
            return IsDone();
        // Palette, planar and compressed data can't be put together from strips by `CopyBuffer`,
        // so the run changes to native transfer.
        if (fRun.TransferMode != tmFile &&
            (fInfo.PixelType > TWPT_RGB || fInfo.Planar || fInfo.Compression != TWCP_NONE))
            fRun.TransferMode = tmNative;
        return fInfo.ImageWidth != 0 && fInfo.ImageLength != 0;
    }

    bool ReceiveNative() {
        Log("Native transfer mode");
        QByteArray dib;
        // The result is ignored because it is true only for TWRC_SUCCESS, while a finished
        // transfer answers TWRC_XFERDONE. `IsDone` looks at that code instead.
        PXTW_DS(fRun, DG_IMAGE, DAT_IMAGENATIVEXFER, MSG_GET,
                [&](auto& source) { return source.TransferNative(dib); });
        if (!IsDone())
            return false;
        const std::span bytes(reinterpret_cast<const uint8_t*>(dib.constData()), size_t(dib.size()));
        return CopyDIBToBitmap(bytes, Bitmap) != 0 ? Arrived() : Fail(TWCC_LOWMEMORY);
    }

    bool ReceiveFile() {
        Log("File transfer mode");
        TTwainFileSetup setup;
        PXTW_DS(fRun, DG_CONTROL, DAT_SETUPFILEXFER, MSG_GET,
                [&](auto& source) { return source.GetFileSetup(setup); });
        // The setup was read from the source first, so that the fields not changed here go back
        // with the source's own values.
        setup.FileName = MakeTwainTransferFileName();
        if (setup.Format != TWFF_TIFF && setup.Format != TWFF_JFIF && setup.Format != TWFF_PNG)
            setup.Format = TWFF_BMP;
        std::optional<TFileStream> file;
        try {
            // Creates the file before the source is told its name. If that fails, no transfer has
            // begun and the run stays in state 6.
            file.emplace(setup.FileName, fmCreateNew);
        } catch (const EFileError&) {
            return Fail(TWCC_DENIED);
        }
        // From here on, the file is removed on each way out, whether the page was read or not.
        const QScopeGuard remove([&] { std::remove(NativeName(setup.FileName).constData()); });
        PXTW_DS(fRun, DG_CONTROL, DAT_SETUPFILEXFER, MSG_SET,
                [&](auto& source) { return source.SetFileSetup(setup); });
        PXTW_DS(fRun, DG_IMAGE, DAT_IMAGEFILEXFER, MSG_GET, &TSourceManager::TransferFile);
        if (!IsDone())
            return false;
        // The format is detected from the content, so it need not be the one that was requested in
        // the setup.
        return Bitmap.Read(*file, DetectStreamFormat(*file)) ? Arrived() : Fail(TWCC_BUMMER);
    }

    bool Allocate() {
        const TPXPixelFormat format = PixelFormatFor(fInfo, fRun.Destination.NativePixelFormat);
        return Bitmap.Allocate(fInfo.ImageWidth, fInfo.ImageLength, format) || Fail(TWCC_LOWMEMORY);
    }

    void Copy(const TTwainStrip& strip) {
        const TRect area = CopyBuffer(strip, fInfo.BitsPerPixel, Bitmap);
        // Grows to the rectangle around all copied areas, so gaps between strips don't show in it.
        // The exclusive right edge becomes a width: 0 to 100 gives a width of 100, and
        // `QRect::right()` is then 99.
        fReceived |= QRect(area.Left, area.Top, area.Right - area.Left, area.Bottom - area.Top);
    }

    bool ReceiveStrips() {
        Log("Buffered transfer mode");
        // A delayed page gets its bitmap only in `MakeRoomForKept`, after the last strip.
        if (!IsDelayed() && !Allocate())
            return false;
        TTwainBufferSizes sizes;
        Log(PXTW_DS(fRun, DG_CONTROL, DAT_SETUPMEMXFER, MSG_GET,
                    [&](auto& source) { return source.GetMemorySetup(sizes); })
                ? "DAT_SETUPMEMXFER Ok"
                : "DAT_SETUPMEMXFER FAILED!");
        std::vector<uint8_t> buffer(std::max(sizes.Preferred, PXGlobalSettings().TwainTransferBufferSize()));
        std::optional<uint32_t> firstRow;
        int lastPercent = -1;
        do {
            // Made anew in each round, because the buffer may have been resized and the source
            // overwrites the fields.
            TTwainStrip strip{buffer};
            PXTW_DS(fRun, DG_IMAGE, DAT_IMAGEMEMXFER, MSG_GET,
                    [&](auto& source) { return source.TransferMemory(strip); });
            // The source has refused the size of the buffer, so it gets exactly the size it
            // prefers. The comparison allows this only once. `continue` goes to the loop
            // condition, which holds because `rc` is still TWRC_FAILURE.
            if (fRun.rc == TWRC_FAILURE && fRun.condition == TWCC_BADVALUE &&
                buffer.size() != sizes.Preferred) {
                Log("try to realloc");
                buffer.resize(sizes.Preferred);
                continue;
            }
            if (fRun.rc != TWRC_SUCCESS && fRun.rc != TWRC_XFERDONE)
                return IsDone();
            // Data has arrived, so the transfer must now be ended or aborted even if the page is
            // given up.
            fRun.nState = 7;
            // Some sources go on counting rows through a whole batch.
            firstRow = firstRow.value_or(fRun.gmulti ? strip.YOffset : 0);
            // If the first strip of a later page starts at row 3300 and the next at 3428, they
            // become rows 0 and 128. Single runs subtract 0.
            strip.YOffset -= *firstRow;
            if (!Take(strip))
                return false;
            const int64_t end = int64_t(strip.YOffset) + strip.Rows;
            // With 825 of 3300 rows this reports 25 percent. The test of `end` skips rows beyond
            // the announced length, and also delayed pages, whose negative length can't be used as
            // a divisor.
            if (fRun.rc == TWRC_SUCCESS && fRun.Progress && end <= fInfo.ImageLength)
                NotifyProgressIfChanged(*fRun.Progress, int(end * 100 / fInfo.ImageLength), lastPercent);
            // Checked after each strip, so that a long page can be stopped midway. `Receive` turns
            // the false result into an abort.
            if (fRun.ShouldStop())
                return false;
        } while (fRun.rc != TWRC_XFERDONE);
        return FinishStrips();
    }

    // Copies a strip into the bitmap. Strips that don't fit yet are kept for later, because the size is
    // unknown or the source sends more rows than announced.
    bool Take(TTwainStrip strip) {
        if (IsTwainLogOn())
            Log(QString::asprintf(
                "Comp=%d BytesPerRow=%u Cols=%u Rows=%u XOff=%u YOff=%u BytesWrt=%u BitsPerPx=%u",
                strip.Compression, strip.BytesPerRow, strip.Columns, strip.Rows, strip.XOffset, strip.YOffset,
                strip.BytesWritten, fInfo.BitsPerPixel));
        // With 3300 rows announced, a strip of 128 rows at 3300 ends at 3428 and is kept.
        if (!IsDelayed() && int64_t(strip.YOffset) + strip.Rows <= fInfo.ImageLength) {
            Copy(strip);
            return true;
        }
        const std::span written =
            strip.Memory.first(std::min<size_t>(strip.BytesWritten, strip.Memory.size()));
        fKeptBytes += int64_t(written.size());
        // The bytes are copied because the next transfer reuses the buffer. The `Memory` of the
        // kept strip still points to that buffer until `FinishStrips` redirects it.
        fKept.push_back({strip, {written.begin(), written.end()}});
        return IsMemoryAvailable(fKeptBytes) || Fail(TWCC_LOWMEMORY);
    }

    // The source knows the size at the end of the page.
    bool MakeRoomForKept() {
        // This asks the source again and overwrites `fInfo`. A size that is still unknown now
        // makes the page fail.
        if (!ImageInfo() || IsDelayed())
            return false;
        if (Bitmap.IsEmpty())
            return Allocate();
        // The bitmap exists but the source sent more rows than announced, so its height is set to
        // the new length. The corners are inclusive. Kept rows beyond the new length are clipped
        // by `CopyBuffer`.
        Bitmap.Crop(0, 0, Bitmap.Width() - 1, fInfo.ImageLength - 1, clWhite);
        return true;
    }

    bool FinishStrips() {
        Log("TWRC_XFERDONE");
        if ((IsDelayed() || !fKept.empty()) && !MakeRoomForKept())
            return false;
        for (auto& [strip, bytes] : fKept) {
            strip.Memory = bytes;
            Copy(strip);
            // Assigning an empty vector frees the bytes at once, so the kept strips shrink while
            // the bitmap fills.
            bytes = std::vector<uint8_t>();
        }
        // The source may report a complete page although no strip had a usable row.
        if (fReceived.isEmpty())
            return Fail(TWCC_BUMMER);
        if (fRun.gmulti)
            fCaption = GetOneString(fRun, CAP_CAPTION).value_or(QString());
        // Must come before `FixBitmapSize`, which fills missing rows with 0xFF. Inverted
        // afterwards, those white rows would turn black.
        if (Bitmap.PixelFormat() == px1g && fRun.BWToInvert)
            InvertBitmapBits(Bitmap);
        FixBitmapSize();
        return Arrived();
    }

    // A feeder stops at the end of the sheet, which may be shorter than the area.
    void FixBitmapSize() {
        if (fReceived == QRect(0, 0, Bitmap.Width(), Bitmap.Height()))
            return;
        // `QRect` gives inclusive right and bottom edges, as `Crop` expects. If 2000 of 3300 rows
        // arrived, the last row is 1999 and the bitmap becomes 2000 rows high.
        if (HasTwainOption(pxtcCropBufferedTransferImage))
            return Bitmap.Crop(fReceived.left(), fReceived.top(), fReceived.right(), fReceived.bottom(),
                               clWhite);
        // Without the option the page keeps its full size, and the rows below the received area
        // become white.
        for (int row = fReceived.bottom() + 1; row < Bitmap.Height(); ++row)
            std::memset(Bitmap.Scanline(row), 0xFF, size_t(Bitmap.RowLen()));
    }

    TGrec& fRun;
    const char* fTag;
    TTwainImageInfo fInfo;
    QSize fSize; // of the page as it arrived
    QRect fReceived;
    std::vector<std::pair<TTwainStrip, std::vector<uint8_t>>> fKept;
    int64_t fKeptBytes = 0;
    QString fCaption;
};

}

void PXTW_XferReady(TGrec& run) {
    TwainLogWrite(__func__, "begin");
    // `Describe` reads the size of the page's bitmap, so it runs before that bitmap is handed
    // over.
    if (TPageTransfer page(run, __func__); page.Receive()) {
        if (run.Destination.Params)
            page.Describe(*run.Destination.Params);
        if (run.Destination.Bitmap)
            HandOverPage(page.Bitmap, *run.Destination.Bitmap);
    }
    // Runs after success and failure alike, so that further pending pages are dropped and the run
    // leaves the transfer states.
    PXTW_AbortAllPendingXfers(run);
    TwainLogWrite(__func__, "end");
}

void PXTW_XferReadyMulti(TGrec& run) {
    TwainLogWrite(__func__, "begin");
    // `EndTransfer` leaves state 6 only if another page is pending, which makes the state the
    // loop's counter.
    while (run.nState == 6 && !run.ShouldStop()) {
        TwainLogWrite(__func__, "Getting another image");
        TPageTransfer page(run, __func__);
        if (!page.Receive())
            break;
        // Reset for each page, as the last handler may have set this to the parameters of another image.
        TIOParams* params = run.Destination.Params;
        // The handler may close the run, which destroys the handler and possibly the parameters.
        if (const TPXMultiCallBack onPage = run.Destination.TakePage)
            onPage(page.Bitmap, params, page.DpiX(), page.DpiY());
        // Comes after the handler, so that the parameters describe the bitmap as the handler left
        // it. Once the run is closing, they may no longer exist.
        if (params && !run.closing)
            page.Describe(*params);
        // A page that failed never gets here; its transfer is ended by the abort after the loop.
        EndTransfer(run);
    }
    run.fAborting = run.ShouldStop();
    PXTW_AbortAllPendingXfers(run);
    TwainLogWrite(__func__, "end");
}

}
