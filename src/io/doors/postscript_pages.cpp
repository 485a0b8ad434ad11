// Writes a PostScript document page by page.
#include "bitmap/pxxBitmaps.h"
#include "codecs/simple/postscript.h"
#include "io/picture/written_picture.h"
#include "io/pixolanio.h"
#include "params/buffered_streams.h"
#include "platform/files/files.h"

namespace pixolan {

// Replaces the old file when it is closed, if it has pages and none of them has failed.
struct TPSFile {
    TPSFile(const QString& fileName, TIOParams& params)
        : File(fileName), Stream(std::in_place, File.Stream(), 65536),
          Document(BeginPSFile(*Stream, params)) {}
    ~TPSFile() {
        try {
            Close();
        } catch (const std::exception&) {
            // Failures are only reported when the program calls `ClosePSFile`.
        }
    }

    bool Close() {
        if (!Document || Document->PageCount == 0)
            return false;
        EndPSFile(std::move(Document), *Stream);
        if (!Stream->Flush())
            return false;
        Stream.reset();
        File.Commit();
        return true;
    }

    TFileReplacement File;
    std::optional<TPXBufferedWriteStream> Stream;
    std::unique_ptr<TPSDocument> Document; // null after a failure
};

void TPixolanIO::CreatePSFile(const QString& fileName) {
    RunOperation([&] {
        fPSFile.reset();
        fPSFile = std::make_shared<TPSFile>(fileName, Params());
    });
}

void TPixolanIO::SaveToPS() {
    RunWork(pxftBeforeSave, [&] {
        if (!fPSFile || !fPSFile->Document)
            return SetAborting(true);
        std::unique_ptr<TPSDocument> document = std::move(fPSFile->Document);
        TWrittenPicture page(*PXBitmap(), Params(), ioPS);
        TProgressRec progress = ProgressRecord();
        AddPSPage(*document, *fPSFile->Stream, page.Bitmap(), page.Params(), progress);
        if (!Aborting())
            fPSFile->Document = std::move(document);
    });
}

void TPixolanIO::ClosePSFile() {
    RunOperation([&] {
        if (const std::shared_ptr<TPSFile> file = std::move(fPSFile); file && !file->Close())
            SetAborting(true);
    });
}

}
