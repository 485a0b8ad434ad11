// Keeps equal metadata of several pages in memory only once. The pages of a document mostly have the same
// metadata, and thousands can refer to the same bytes of their file.
#pragma once

#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/meta_lists.h"
#include "params/io_params.h"

namespace pixolan {

class TSharedMetadata {
public:
    // Called for a page that was just read or is being written. Values that equal those of the page before
    // share their bytes, also in what is remembered of the file.
    void Share(TIOParams& page) {
        if (IsKnown(page.XMP_Info(), fXmp)) {
            page.SetXMP_Info({}); // otherwise the equal packet would be ignored
            page.SetXMP_Info(fXmp);
        }
        if (IsKnown(page.TIFF_PhotoshopImageResources, fResources))
            page.TIFF_PhotoshopImageResources = fResources;
        for (const auto text : Bytes)
            if (IsKnown(page.*text, fExif.*text))
                page.*text = fExif.*text;
        for (const auto text : Texts)
            if (IsKnown(page.*text, fExif.*text))
                page.*text = fExif.*text;
        if (page.InputICCProfile_Assigned())
            ShareProfile(page.InputICCProfile());
        ShareRecords(page.IPTC_Info());
        page.TakeTextsOfFile();
    }

private:
    // Fields that may be long
    static constexpr QByteArray TIOExifFields::*Bytes[] = {
        &TIOExifFields::EXIF_Block, &TIOExifFields::EXIF_ImageDescription, &TIOExifFields::EXIF_Artist,
        &TIOExifFields::EXIF_Copyright};
    static constexpr QString TIOExifFields::*Texts[] = {
        &TIOExifFields::EXIF_UserComment, &TIOExifFields::EXIF_XPTitle,    &TIOExifFields::EXIF_XPComment,
        &TIOExifFields::EXIF_XPAuthor,    &TIOExifFields::EXIF_XPKeywords, &TIOExifFields::EXIF_XPSubject};

    template <typename T>
    static bool IsKnown(const T& value, T& last) {
        const bool isKnown = !value.isEmpty() && value == last;
        if (!isKnown)
            last = value;
        return isKnown;
    }

    void ShareProfile(TPXICC& profile) {
        if (profile.Raw() != fProfile.Raw())
            return fProfile.Assign(profile);
        const bool isApplied = profile.IsApplied();
        profile.Assign(fProfile);
        profile.SetApplied(isApplied);
    }

    void ShareRecords(TPXIPTCInfoList& records) {
        if (!records.HasItemsOf(fRecords))
            return fRecords.Assign(records);
        const bool isChanged = records.UserChanged();
        records.Assign(fRecords);
        records.SetUserChanged(isChanged);
    }

    QByteArray fXmp, fResources;
    TPXICC fProfile;
    TPXIPTCInfoList fRecords;
    TIOExifFields fExif;
};

}
