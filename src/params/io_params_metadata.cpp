#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/containers/dictionary.h"
#include "params/io_params.h"
#include "params/metadata_texts.h"
#include "platform/files/streams.h"
#include "platform/text/text.h"

namespace pixolan {

static constexpr int ApplicationRecord = 2, Keywords = 25;

// ---- IPTC ----

QStringList TIOParams::ReadIPTCFieldList(int record, int dataset) const {
    return fIPTCInfo->TextsOf(record, dataset);
}

QString TIOParams::ReadIPTCField(int record, int dataset) const {
    QStringList texts = ReadIPTCFieldList(record, dataset);
    if (record == ApplicationRecord && dataset == Keywords)
        return texts.join(", ");
    return texts.value(0);
}

void TIOParams::WriteIPTCField(int record, int dataset, const QString& value) {
    if (record == ApplicationRecord && dataset == Keywords) {
        QStringList keywords = value.split(',');
        for (QString& keyword : keywords)
            keyword = keyword.trimmed();
        WriteIPTCField(record, dataset, keywords);
        return;
    }
    int index = fIPTCInfo->IndexOf(record, dataset);
    if (index < 0) {
        if (!value.isEmpty())
            fIPTCInfo->AddStringItem(record, dataset, value);
    } else if (value.isEmpty()) {
        fIPTCInfo->DeleteItem(index);
    } else if (fIPTCInfo->Strings(index) != value) {
        fIPTCInfo->SetStrings(index, value);
    }
}

void TIOParams::WriteIPTCField(int record, int dataset, const QStringList& values) {
    ClearIPTCField(record, dataset);
    for (const QString& value : values)
        if (!value.isEmpty())
            fIPTCInfo->AddStringItem(record, dataset, value);
}

void TIOParams::ClearIPTCField(int record, int dataset) {
    for (int index; (index = fIPTCInfo->IndexOf(record, dataset)) >= 0;)
        fIPTCInfo->DeleteItem(index);
}

// ---- Texts that are stored in several places ----

TMetadataTexts TIOParams::MetadataTexts() const {
    return {*this, ExactDpiX(), ExactDpiY(), fXMPInfo, *fIPTCInfo, PNG_TextValues};
}

void TIOParams::TakeTextsOfFile() {
    const bool isRepeated = !fXMPInfo.isEmpty() || fIPTCInfo->Count() > 0 || !PNG_TextKeys.isEmpty();
    fTextsOfFile = isRepeated ? std::make_shared<const TMetadataTexts>(MetadataTexts()) : nullptr;
}

// ---- XMP ----

void TIOParams::SetXMP_Info(const QByteArray& packet) {
    if (packet == fXMPInfo)
        return;
    fXMPInfo = packet;
    fXMPWaits = !packet.isEmpty();
    if (packet.isEmpty() && fDict->HasKey("XMP"))
        fDict->Insert("XMP", TPXDictionary());
}

void TIOParams::MoveFrames(const TPXPath& before, const TPXPath& now) {
    QByteArray packet = fXMPInfo;
    fXmpFrames.Move(packet, before, now, fOrientation);
    SetXMP_Info(packet);
}

void TIOParams::TieFramesToFile() {
    if (fPictureOfDpi)
        fPictureInFile = fPictureOfDpi->PathTo(fPictureSize);
}

void TIOParams::FitFramesTo(const TIOParams& file) {
    QByteArray packet = fXMPInfo;
    if (fXmpFrames.KeepThoseOf(file.fXMPInfo, packet))
        return SetXMP_Info(packet);
    if (fPictureInFile.empty())
        return; // the program has set the frames for the file itself
    // The stored picture may be larger than the loaded one, and may lie on its side.
    const TSize stored{file.OriginalWidth, file.OriginalHeight};
    const QTransform toUpright =
        TXmpFrames::WayOfOrientation(fEnableAdjustOrientation ? file.fOrientation : 1, stored);
    const QRectF upright = toUpright.mapRect(QRectF(0, 0, stored.Width, stored.Height));
    TPXPath there = fPictureInFile;
    auto& [way, size] = there.back();
    way *= QTransform::fromScale(upright.width() / size.Width, upright.height() / size.Height) *
           toUpright.inverted();
    size = stored;
    // Without a loaded picture, the frames are still where they were in the file.
    MoveFrames(fPictureSize.Width > 0 ? fPictureOfDpi->PathTo(fPictureSize) : fPictureInFile, there);
}

TPXDictionary& TIOParams::Dict() {
    if (fXMPWaits) {
        fXMPWaits = false;
        TPXDictionary packet;
        packet.Parse(AnsiToText(fXMPInfo));
        if (!packet.IsEmpty())
            fDict->Insert("XMP", std::move(packet));
    }
    return *fDict;
}

// ---- Profiles and thumbnail ----

static TPXICC& CreatedOnUse(std::unique_ptr<TPXICC>& profile) {
    if (!profile)
        profile = std::make_unique<TPXICC>();
    return *profile;
}

TPXICC& TIOParams::InputICCProfile() {
    return CreatedOnUse(fInputICCProfile);
}

TPXICC& TIOParams::OutputICCProfile() {
    if (!fOutputICCProfile)
        CreatedOnUse(fOutputICCProfile).Assign_sRGBProfile();
    return *fOutputICCProfile;
}

TPXICC& TIOParams::DefaultICCProfile() {
    return CreatedOnUse(fDefaultICCProfile);
}

void TIOParams::SetEXIF_Bitmap(std::unique_ptr<TPXBitmap> thumbnail) {
    fExifBitmap = std::move(thumbnail);
}

}
