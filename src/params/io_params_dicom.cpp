// The DICOM tag list of the parameters, and the values that are stored in it.
#include <QUuid>

#include "bitmap/metadata/dicom_tags.h"
#include "foundation/text/numbers.h"
#include "params/dicom_uid.h"
#include "params/io_params.h"

namespace pixolan {

// In the order of TPXDicomCompression.
static constexpr const char* TransferSyntaxes[] = {
    "1.2.840.10008.1.2",      "1.2.840.10008.1.2.1",    "1.2.840.10008.1.2.2",    "1.2.840.10008.1.2.5",
    "1.2.840.10008.1.2.4.57", "1.2.840.10008.1.2.4.70", "1.2.840.10008.1.2.4.50", "1.2.840.10008.1.2.4.51",
    "1.2.840.10008.1.2.4.91", "1.2.840.10008.1.2.4.90", "1.2.840.10008.1.2.4.100"};

const char* DicomTransferSyntax(TPXDicomCompression compression) {
    return TransferSyntaxes[compression <= pxdcMPEG ? compression : pxdcUncompressed];
}

std::optional<TPXDicomCompression> FindDicomCompression(const QString& transferSyntax) {
    for (int i = 0; i <= pxdcMPEG; ++i)
        if (transferSyntax.trimmed() == QLatin1String(TransferSyntaxes[i]))
            return TPXDicomCompression(i);
    return std::nullopt;
}

TPXDicomTags& TIOParams::DICOM_Tags() {
    if (!fDicomTags) {
        fDicomTags = std::make_unique<TPXDicomTags>();
        SetDICOM_Compression(fDicomCompression);
    }
    return *fDicomTags;
}

TPXDicomCompression TIOParams::DICOM_Compression() const {
    if (!fDicomTags)
        return fDicomCompression;
    return FindDicomCompression(fDicomTags->GetTagString(0x0002, 0x0010)).value_or(fDicomCompression);
}

void TIOParams::SetDICOM_Compression(TPXDicomCompression value) {
    fDicomCompression = value;
    if (fDicomTags)
        fDicomTags->SetTagString(0x0002, 0x0010, DicomTransferSyntax(value));
}

bool TIOParams::HasDICOM_PixelSpacing() const {
    return fDicomTags && (fDicomTags->HasNestedTag(0x0028, 0x0030) ||
                          fDicomTags->HasNestedTag(0x0018, 0x1164)); // spacing at the detector
}

QString TIOParams::DicomInstance() const {
    return fDicomTags ? fDicomTags->GetTagString(0x0008, 0x0018) : QString();
}

QString ToDicomUID(const QUuid& uuid) {
    QByteArray number = uuid.toRfc4122();
    QString digits;
    while (number.count('\0') < number.size()) {
        int rest = 0;
        for (char& byte : number) {
            const int value = rest << 8 | uint8_t(byte);
            byte = char(value / 10);
            rest = value % 10;
        }
        digits.prepend(QString::number(rest));
    }
    return "2.25." + digits;
}

void TIOParams::RenewDICOM_Instance() {
    TPXDicomTags& tags = DICOM_Tags();
    if (const QString present = DicomInstance(); present.isEmpty() || present == fDicomInstance)
        tags.SetTagString(0x0008, 0x0018, ToDicomUID(QUuid::createUuid()));
    fDicomInstance = DicomInstance();
    tags.SetTagString(0x0002, 0x0003, fDicomInstance); // the file's meta information repeats it
}

// Frames per second: the cine rate, and the rate that is recommended for display.
static constexpr std::pair<uint16_t, uint16_t> FrameRateTags[] = {{0x0018, 0x0040}, {0x0008, 0x2144}};

double TIOParams::DICOM_FrameTime() {
    const TPXDicomTags& tags = DICOM_Tags();
    for (const auto& [group, element] : FrameRateTags)
        if (const int rate = tags.GetTagString(group, element).toInt(); rate > 0)
            return 1000.0 / rate;
    return StrToFloatAnySepDef(tags.GetTagString(0x0018, 0x1063).trimmed(), 0);
}

void TIOParams::SetDICOM_FrameTime(double value) {
    TPXDicomTags& tags = DICOM_Tags();
    for (const auto& [group, element] : FrameRateTags)
        if (tags.GetTagString(group, element).toInt() > 0)
            tags.SetTagString(group, element, QString::number(value > 0 ? RoundCoordinate(1000 / value) : 0));
    tags.SetTagString(0x0018, 0x1063, FloatToStrDot(value));
}

}
