/*
 * Connects the camera raw codec with the component. Read first tries to develop the file and may
 * then make a second attempt for the stored preview. The record has no writer, so raw files get
 * load methods only.
 */
#include "codecs/camera_raw/camera_raw.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/pxsettings.h"
#include "io/doors/door.h"

namespace pixolan {

// If the caller asked for the thumbnail or the preview itself, a second attempt for the preview is
// ruled out.
static bool MayFallBack(const TIOParams& params) {
    const TPXImagingEngine engine = PXGlobalSettings().ActiveCameraRawEngine(false);
    return params.RAW_FallbackToEmbeddedJpeg && (engine == pxenDLL || engine == pxenWIC) &&
           !params.RAW_GetExifThumbnail && !params.RAW_GetEmbeddedJpeg;
}

// If the file can't be developed, the preview that the camera has stored is loaded, provided it is large
// enough.
static void Read(TCodecLoad& load) {
    const int64_t start = load.Stream.Position();
    if (CameraRawReadStream(load.Stream, load.Bitmap, load.Params, load.Progress) == roFailed &&
        load.Bitmap && MayFallBack(load.Params)) {
        // An abort flag left by the first attempt must not stop the second.
        load.IO.ClearAborting();
        const TTemporarily preview(load.Params.RAW_GetEmbeddedJpeg, true);
        // The first attempt has moved the stream, and the preview has to be sought from the start
        // of the file.
        load.Stream.SetPosition(start);
        CameraRawReadStream(load.Stream, load.Bitmap, load.Params, load.Progress,
                            TRawPreviewSize::EnoughInOne);
    }
    load.Params.UpdateDpi(dpiCheckValidity);
}

static const TCodecFormat RAWFormat = {.FileType = ioRAW, .Read = Read};

PX_LOAD_METHODS(RAW)

bool TPixolanIO::LoadJpegFromFileCRW(const QString& fileName) {
    return !fileName.isEmpty() && LoadPicture(fileName, ioRAW, [&](TPXBitmap& picture) {
        TFileStream file(fileName, fmOpenRead);
        TProgressRec progress = ProgressRecord();
        CrwReadEmbeddedJpeg(file, picture, progress);
    });
}

void OpenCameraRawDoor() {
    RegisterCodecFormat(RAWFormat);
}

}
