// The transfer of pages from the source to the program.
#include "platform/scanners/scan_dialog.h"
#include "platform/scanners/source_manager.h"

namespace pixolan {

// Offered while the page isn't known yet, and the least size that is recommended later.
static constexpr uint32_t UsualBufferSize = 256 * 1024;

// The job calls this while it waits for the scanner, so it also moves the progress bar and watches
// for silence.
bool TSourceManager::IsStopped() {
    if (fDialog && fJob)
        fDialog->SetPercent(fJob->Percent());
    // `exchange` stores the new count and returns the old one. If 120 rows became 128, the timer
    // restarts; if the count is still 128 at the next call, it runs on.
    if (fJob && std::exchange(fRowsHeard, fJob->RowsRead()) != fJob->RowsRead())
        fSilence.start();
    // Throws instead of returning true, so that the program gets TWCC_CHECKDEVICEONLINE and not
    // TWRC_CANCEL.
    if (TimeOut > 0 && fSilence.hasExpired(TimeOut))
        throw EScanError(TScanFault::NoAnswer, "The scanner doesn't answer");
    return (fDialog && fDialog->IsCancelled()) || (ShouldStop && ShouldStop());
}

// The first page starts when the program first asks about it.
TScanJob& TSourceManager::Job() {
    // Without this, a call after an error would go on with the broken job or start a new one.
    // EndBatch clears the fault.
    if (fFault)
        throw *fFault;
    if (!fJob) {
        fJob = std::make_unique<TScanJob>(*fScanner, [this] { return IsStopped(); });
        // Called only once fJob is set, as IsStopped reads the progress from there.
        fJob->StartPage();
    }
    return *fJob;
}

// The user can remove a jam, fill the feeder or close the lid, so the dialog shows the error and stays open.
void TSourceManager::EndBatch() {
    fJob.reset();
    // After a batch without errors this also clears the fault of an earlier one.
    fLastFault = std::exchange(fFault, {});
    fState = 5;
    // Without a dialog nobody can start another batch, so the program is asked to close the
    // source. With one, no event is posted, and the user may scan again from state 5.
    if (!fDialog)
        return Post(MSG_CLOSEDSREQ);
    fDialog->SetBusy(false);
    if (fLastFault)
        fDialog->ShowFault(*fLastFault);
}

std::optional<TScanFault> TSourceManager::FaultInDialog() const {
    return fDialog && fLastFault ? std::optional(fLastFault->Fault) : std::nullopt;
}

TTwainResult TSourceManager::GetImageInfo(TTwainImageInfo& info) {
    return InState(6, 7, [&] {
        const TScanPage& page = Job().Page();
        info = {.XResolution = page.DpiX,
                .YResolution = page.DpiY,
                .ImageWidth = page.Width,
                .ImageLength = page.Height,
                .SamplesPerPixel = page.Samples,
                .BitsPerPixel = page.Samples * page.Depth,
                .PixelType = page.Samples == 3 ? TWPT_RGB : (page.Depth == 1 ? TWPT_BW : TWPT_GRAY)};
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::GetMemorySetup(TTwainBufferSizes& sizes) {
    return InState(4, 6, [&] {
        // Only state 6 has a page to ask about, and asking starts it. If it needs 300000 bytes,
        // both the minimum and the preferred size are 300000; if it needs 1000, the minimum is
        // 1000 and the preferred size stays 262144.
        const uint32_t least = fState == 6 ? uint32_t(Job().SmallestBuffer()) : UsualBufferSize;
        sizes = {least, UINT32_MAX, std::max(least, UsualBufferSize)};
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::GetFileSetup(TTwainFileSetup& setup) {
    return InState(4, 6, [&] {
        setup = fFileSetup;
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::SetFileSetup(const TTwainFileSetup& setup) {
    return InState(4, 6, [&] {
        // TransferFile can write nothing but a BMP. A refused setup leaves the earlier one in
        // force.
        if (setup.Format != TWFF_BMP)
            return Fail(TWCC_BADVALUE);
        fFileSetup = setup;
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::TransferNative(QByteArray& dib) {
    return InState(6, 6, [&] {
        dib = Job().ReadDIB();
        fState = 7;
        return TWRC_XFERDONE;
    });
}

TTwainResult TSourceManager::TransferFile() {
    return InState(6, 6, [&] {
        // The page is read in full before the file is opened, so a scanner error leaves the file
        // untouched.
        const QByteArray dib = Job().ReadDIB();
        try {
            TFileStream file(fFileSetup.FileName, fmOpenReadWrite);
            file.WriteBytes(BmpFileHeaderFor(dib));
            file.WriteBytes(dib);
        } catch (const EStreamError&) {
            return Fail(TWCC_FILEWRITEERROR);
        }
        fState = 7;
        return TWRC_XFERDONE;
    });
}

TTwainResult TSourceManager::TransferMemory(TTwainStrip& strip) {
    return InState(6, 7, [&] {
        TScanJob& job = Job();
        if (job.HasPageEnded())
            return Fail(TWCC_SEQERROR);
        if (int64_t(strip.Memory.size()) < job.SmallestBuffer())
            return Fail(TWCC_BADVALUE);
        // Taken before ReadRows moves the count on: after 100 rows, the next strip starts at row
        // 100.
        const auto top = uint32_t(job.RowsRead());
        const auto rows = uint32_t(job.ReadRows(strip.Memory));
        const auto bytesPerRow = uint32_t(job.Page().BytesPerRow());
        strip = {strip.Memory, TWCP_NONE, bytesPerRow, uint32_t(job.Page().Width),
                 rows,         0,         top,         rows * bytesPerRow};
        fState = 7;
        return job.HasPageEnded() ? TWRC_XFERDONE : TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::EndTransfer(int& pending) {
    return InState(6, 7, [&] {
        ++fPagesDone;
        // Only a page read to its end can be followed by another. With fTransferCount 3, the next
        // page is tried after pages 1 and 2, but not after the third, as 3 < 3 is false.
        bool hasMore =
            !fFault && fJob && fJob->HasPageEnded() && (fTransferCount < 0 || fPagesDone < fTransferCount);
        try {
            // If this throws, the assignment is skipped and hasMore stays true. The program then
            // sees -1 and state 6, and its next call gets the fault from Job().
            hasMore = hasMore && fJob->StartNextPage();
        } catch (const EScanError& error) {
            // A jam or a cancel belongs to the next page, so the operation that asks for this page reports
            // it.
            fFault = error;
        }
        pending = hasMore ? -1 : 0;
        fState = 6;
        if (!hasMore)
            EndBatch();
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::ResetTransfers() {
    return InState(6, 6, [&] {
        EndBatch();
        return TWRC_SUCCESS;
    });
}

}
