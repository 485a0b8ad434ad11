// Keeps equal metadata of several pages in memory only once. The pages of a document mostly have the same
// metadata, and thousands can refer to the same bytes of their file.
#pragma once

#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "params/io_params.h"
#include "platform/budget.h"

namespace pixolan {

class TSharedMetadata {
public:
    // `fileBytes` is the size of the file that the pages are read from.
    explicit TSharedMetadata(int64_t fileBytes = INT64_MAX) : fWork(ReadingSteps, fileBytes) {}

    // Called for a page that was just read or is being written. Values that equal those of the page before
    // share their bytes, also in what is remembered of the file and in the page's picture. Returns false when
    // the pages up to this one have more metadata than a file of its size may.
    bool Share(TIOParams& page, TPXBitmap* picture = nullptr) {
        if (IsKnown(page.XMP_Info(), fXmp)) {
            page.SetXMP_Info({}); // otherwise the equal packet would be ignored
            page.SetXMP_Info(fXmp);
        }
        ShareValue(page.TIFF_PhotoshopImageResources, fResources);
        ShareValue(page.TIFF_DocumentName, fDocumentName);
        ShareValue(page.TIFF_PageName, fPageName);
        for (const auto text : Bytes)
            ShareValue(page.*text, fExif.*text);
        for (const auto text : Texts)
            ShareValue(page.*text, fExif.*text);
        if (page.InputICCProfile_Assigned()) {
            ShareProfile(page.InputICCProfile());
            if (picture && !picture->IsEmpty() && picture->ColorProfile().Raw() == fProfile.Raw())
                picture->ColorProfile().Assign(fProfile);
        }
        ShareRecords(page.IPTC_Info());
        page.TakeTextsOfFile();
        return !fWork.IsSpent();
    }

private:
    static constexpr int64_t BytesOfRecord = 75; // in memory, besides its text

    using F = TIOExifFields;
    // A damaged or hostile file may have a long text in any of these.
    static constexpr QByteArray F::*Bytes[] = {&F::EXIF_Block,
                                               &F::EXIF_ImageDescription,
                                               &F::EXIF_Make,
                                               &F::EXIF_Model,
                                               &F::EXIF_Software,
                                               &F::EXIF_Artist,
                                               &F::EXIF_DateTime,
                                               &F::EXIF_Copyright,
                                               &F::EXIF_ExifVersion,
                                               &F::EXIF_DateTimeOriginal,
                                               &F::EXIF_DateTimeDigitized,
                                               &F::EXIF_SubsecTime,
                                               &F::EXIF_SubsecTimeOriginal,
                                               &F::EXIF_SubsecTimeDigitized,
                                               &F::EXIF_FlashPixVersion,
                                               &F::EXIF_RelatedSoundFile,
                                               &F::EXIF_UserCommentCode,
                                               &F::EXIF_ImageUniqueID,
                                               &F::EXIF_InteropIndex,
                                               &F::EXIF_InteropVersion,
                                               &F::EXIF_CameraOwnerName,
                                               &F::EXIF_BodySerialNumber,
                                               &F::EXIF_LensMake,
                                               &F::EXIF_LensModel,
                                               &F::EXIF_LensSerialNumber,
                                               &F::EXIF_GPSVersionID,
                                               &F::EXIF_GPSLatitudeRef,
                                               &F::EXIF_GPSLongitudeRef,
                                               &F::EXIF_GPSAltitudeRef,
                                               &F::EXIF_GPSSatellites,
                                               &F::EXIF_GPSStatus,
                                               &F::EXIF_GPSMeasureMode,
                                               &F::EXIF_GPSSpeedRef,
                                               &F::EXIF_GPSTrackRef,
                                               &F::EXIF_GPSImgDirectionRef,
                                               &F::EXIF_GPSMapDatum,
                                               &F::EXIF_GPSDestLatitudeRef,
                                               &F::EXIF_GPSDestLongitudeRef,
                                               &F::EXIF_GPSDestBearingRef,
                                               &F::EXIF_GPSDestDistanceRef,
                                               &F::EXIF_GPSDateStamp};
    static constexpr QString F::*Texts[] = {&F::EXIF_UserComment, &F::EXIF_XPTitle,    &F::EXIF_XPComment,
                                            &F::EXIF_XPAuthor,    &F::EXIF_XPKeywords, &F::EXIF_XPSubject};

    // Values that are known don't take memory again. They were only read and compared.
    bool Count(int64_t bytes, bool isKnown) {
        fWork.Take(isKnown ? bytes / 5 : bytes);
        return isKnown;
    }

    template <typename T>
    bool IsKnown(const T& value, T& last, int readings = 1) {
        const bool isKnown = !value.isEmpty() && value == last;
        if (!isKnown)
            last = value;
        return Count(value.size() * readings, isKnown);
    }

    // Most of these are read for a field, read again for the block with all fields, and written into that. A
    // save compares the blocks of both files.
    template <typename T>
    void ShareValue(T& value, T& last) {
        constexpr int Readings = 10;
        if (IsKnown(value, last, Readings))
            value = last;
    }

    void ShareProfile(TPXICC& profile) {
        if (!Count(profile.RawLen(), profile.Raw() == fProfile.Raw()))
            return fProfile.Assign(profile);
        const bool isApplied = profile.IsApplied();
        profile.Assign(fProfile);
        profile.SetApplied(isApplied);
    }

    void ShareRecords(TPXIPTCInfoList& records) {
        if (!Count(records.Count() * BytesOfRecord, records.HasItemsOf(fRecords)))
            return fRecords.Assign(records);
        const bool isChanged = records.UserChanged();
        records.Assign(fRecords);
        records.SetUserChanged(isChanged);
    }

    TBudget fWork;
    QByteArray fXmp, fResources, fDocumentName, fPageName;
    TPXICC fProfile;
    TPXIPTCInfoList fRecords;
    TIOExifFields fExif;
};

}
