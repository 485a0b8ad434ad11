// Chooses the writer by type or by extension.
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/formats/format_methods.h"
#include "io/pixolanio.h"
#include "platform/files/files.h"

namespace pixolan {

// These are made of a view's layers or document, which may be there without a bitmap.
static bool NeedsBitmap(TIOFileType fileType) {
    return fileType != ioPDF && fileType != ioPXN && fileType != ioSVG;
}

static TIOFileType TypeOrDefault(TIOFileType fileType, TPixolanIO& io) {
    if (fileType != 0)
        return fileType;
    // What is in line may be about to change it.
    io.WaitThreads(false);
    return io.Params().FileType != 0 ? io.Params().FileType : ioJPEG;
}

void TPixolanIO::SaveToFile(const QString& fileName, TIOFileType imageFormat) {
    if (fileName.isEmpty())
        return;
    if (imageFormat < 1)
        imageFormat = GetBuiltinFileTypeByExtension(fileName, elWithRegistry);
    if (imageFormat == ioWEBP && PXGlobalSettings().PlugInAvailable({pxpiImageMagick}))
        imageFormat = ioPlugInWebP;
    imageFormat = TypeOrDefault(imageFormat, *this);
    if (NeedsBitmap(imageFormat))
        CheckBitmapAvailable(true);

    const TPXFormatMethods* methods = FindFormatMethods(imageFormat);
    if (methods && methods->SaveToFile) {
        methods->SaveToFile(*this, fileName);
        return;
    }
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(imageFormat);
    if (!format || format->InternalFormat || !format->WriteFunction) {
        fAborting = true;
        return;
    }
    if (Queued([=, this] { SaveToFile(fileName, imageFormat); }))
        return;
    RunWork(pxftBeforeSave, [&] {
        TFileReplacement file(fileName);
        SavePlugInFormat(*format, file.Stream());
        if (file.Stream().Size() == 0)
            fAborting = true;
        if (fAborting)
            return;
        file.Commit();
        Params().Filename = fileName;
        Params().FileType = imageFormat;
    });
}

void TPixolanIO::SavePlugInFormat(const TPXFileFormatInfo& format, TStream& stream) {
    std::unique_ptr<TPXBitmap> copy;
    if (fPXBitmap->PixelFormat() != px1g && fPXBitmap->PixelFormat() != px24RGB) {
        copy = std::make_unique<TPXBitmap>(*fPXBitmap);
        copy->SetPixelFormat(px24RGB);
    }
    TPXBitmap& bitmap = copy ? *copy : *fPXBitmap;
    if (PXGlobalSettings().AutoSetBitDepth())
        Params().UpdateBitDepth(bitmap.PixelFormat(), format.FileType);
    TProgressRec progress = ProgressRecord();
    format.WriteFunction(stream, bitmap, Params(), progress);
}

void TPixolanIO::SaveToStream(TStream& stream, TIOFileType fileType) {
    fileType = TypeOrDefault(fileType, *this);
    if (NeedsBitmap(fileType))
        CheckBitmapAvailable(true);
    const TPXFormatMethods* methods = FindFormatMethods(fileType);
    if (methods && methods->SaveToStream) {
        methods->SaveToStream(*this, stream);
        return;
    }
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(fileType);
    if (!format || format->InternalFormat || !format->WriteFunction) {
        fAborting = true;
        return;
    }
    if (Queued([=, this, &stream] { SaveToStream(stream, fileType); }))
        return;
    RunWork(pxftBeforeSave, [&] {
        Params().FileType = fileType;
        SavePlugInFormat(*format, stream);
    });
}

}
