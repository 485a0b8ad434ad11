#include <array>

#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/dicom_tags.h"
#include "bitmap/metadata/imaging_annot.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "bitmap/pxxBitmaps.h"
#include "params/exif/maker_note.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "platform/files/streams.h"

namespace pixolan {

static constexpr uint8_t App1 = 0xE1, App2 = 0xE2; // EXIF and XMP; colour profile

void TIOParams::ResetInfo(TPXMetaInfoItems items) {
    if (items.IsEmpty())
        items = TPXMetaInfoItems::FromBits(0x1FF);

    if (items.Has(pxrIPTC))
        fIPTCInfo->Clear();
    if (items.Has(pxrAnnotations)) {
        fImagingAnnot->Clear();
        fPixolanAnnot->Clear();
    }
    if (items.Has(pxrJPEGMarkers)) {
        if (items.Has(pxrICC))
            fMarkerList->Clear();
        else
            fMarkerList->ClearExcept(std::array{App2});
    }
    if (items.Has(pxrEXIF)) {
        const int unit = EXIF_ResolutionUnit;
        ResetEXIF();
        if (unit == ruNone)
            EXIF_ResolutionUnit = unit; // the picture still has no resolution of its own
    }
    if (items.Has(pxrDicomTags)) {
        fDicomTags.reset();
        DICOM_RescaleIntercept = 0;
        DICOM_RescaleSlope = 1.0;
        DICOM_WindowCenter = DICOM_WindowWidth = 0;
    }
    if (items.Has(pxrOtherTextMeta)) {
        for (QStringList* list : {&GIF_Comments, &PNG_TextKeys, &PNG_TextValues, &PNG_Chunks, &PXM_Comments})
            list->clear();
        J2000_XmlBoxes.clear();
        for (QByteArray* text : {&TIFF_DocumentName, &TIFF_PageName, &TGA_Descriptor, &TGA_Author,
                                 &TGA_ImageName, &PS_Title, &RAW_Camera})
            text->clear();
        if (!EXIF_HasEXIFData)
            TIFF_ImageDescription().clear();
        for (QString* text :
             {&QZN_Description, &SVG_Title, &PDF_Title, &PDF_Author, &PDF_Subject, &PDF_Keywords,
              &PDF_Creator, &PDF_Producer, &PDF_CreateDate, &PDF_ModifyDate, &PDF_FileVersion})
            text->clear();
        WIC_CodecInfo.Empty();
    }
    if (items.Has(pxrXMP))
        SetXMP_Info({});
    if (items.Has(pxrICC))
        fInputICCProfile.reset();
    if (items.Has(pxrOtherResources)) {
        TIFF_PhotoshopImageResources.clear();
        fPhotoshopImageSourceData.reset();
    }
}

TPXMetaInfoItems TIOParams::ContainsInfo() const {
    TPXMetaInfoItems items;
    if (fDicomTags && fDicomTags->Count() >= 2) // the transfer syntax is always there
        items.Include(pxrDicomTags);
    if (fImagingAnnot->ObjectsCount() > 0 || !fPixolanAnnot->IsEmpty())
        items.Include(pxrAnnotations);
    if (EXIF_HasEXIFData)
        items.Include(pxrEXIF);
    if (fInputICCProfile)
        items.Include(pxrICC);
    if (fIPTCInfo->Count() > 0)
        items.Include(pxrIPTC);
    if (fMarkerList->Count() > 1 || (fMarkerList->Count() == 1 && fMarkerList->GetMarkerType(0) != App2))
        items.Include(pxrJPEGMarkers);
    if (!fXMPInfo.isEmpty())
        items.Include(pxrXMP);
    if (!TIFF_PhotoshopImageResources.isEmpty() && fPhotoshopImageSourceData)
        items.Include(pxrOtherResources);

    bool hasText;
    if (FileType == ioPDF)
        hasText =
            !(PDF_Title + PDF_Author + PDF_Subject + PDF_Keywords + PDF_Creator + PDF_Producer).isEmpty();
    else
        hasText =
            !(GIF_Comments + PNG_TextKeys + PNG_TextValues + PNG_Chunks + PXM_Comments).isEmpty() ||
            !(TIFF_DocumentName + TIFF_PageName + TGA_Descriptor + TGA_Author + TGA_ImageName).isEmpty() ||
            (!EXIF_HasEXIFData && !EXIF_ImageDescription.isEmpty()) || !QZN_Description.isEmpty();
    if (hasText)
        items.Include(pxrOtherTextMeta);
    return items;
}

void TIOParams::ResetEXIF() {
    static_cast<TIOExifFields&>(*this) = TIOExifFields();
    fExifBitmap.reset();
    fMakerNote->Clear();
    for (int i = 0; i < fMarkerList->Count(); ++i)
        if (fMarkerList->GetMarkerType(i) == App1 &&
            fMarkerList->GetMarkerData(i).startsWith(QByteArrayView("Exif\0", 5))) {
            fMarkerList->DeleteMarker(i);
            break;
        }
}

}
