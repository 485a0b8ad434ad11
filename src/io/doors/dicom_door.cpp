#include "codecs/dicom/dicom.h"
#include "io/doors/door.h"

namespace pixolan {

static void WriteFrame(TCodecSave& save, TPXBitmap& bitmap, TIOParams& params) {
    params.Width = bitmap.Width();
    params.Height = bitmap.Height();
    params.SetBitDepthFromPixelFormat(bitmap.PixelFormat());
    // A picture that was put into a report is saved with it, unless the caller only wants the tags.
    const bool hasPicture = params.DICOM_ContainsImage ||
                            (!bitmap.IsEmpty() && params.WantedByCaller(&TIOFileForm::DICOM_ContainsImage));
    auto context =
        BeginDicomWrite(save.Stream, params, hasPicture ? 1 : 0, true, save.Progress, bitmap.Turns());
    AddDicomWriteImage(*context, bitmap);
    EndDicomWrite(std::move(context));
}

static void WriteDicom(TCodecSave& save) {
    if (save.Params.DICOM_Range != pxdrSetBlackWhite || !save.Params.DICOM_ContainsImage) {
        WriteFrame(save, save.Bitmap, save.Params);
        return;
    }
    // The file gets the greys as the DICOM window shows them.
    TPXBitmap stretched(save.Bitmap);
    stretched.StretchValues();
    TIOParams params;
    params.Assign(save.Params);
    params.DICOM_Range = pxdrAdjust;
    WriteFrame(save, stretched, params);
}

static const TCodecFormat DICOMFormat = {
    .FileType = ioDICOM,
    .Read = [](TCodecLoad& load) { DicomReadStream(load.Stream, load.Bitmap, load.Params, load.Progress); },
    .Write = WriteDicom,
    .HasResolution = false,
};

PX_LOAD_METHODS(DICOM)
PX_SAVE_METHODS(DICOM)

void OpenDICOMDoor() {
    RegisterCodecFormat(DICOMFormat);
}

}
