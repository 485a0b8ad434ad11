#include "codecs/repeated_texts.h"

#include <array>

#include "bitmap/metadata/meta_lists.h"
#include "codecs/metadata_blocks.h"
#include "codecs/xmp_properties.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Empty when there is none, also below.
QString DateInXmp(const QByteArray& exif) {
    const double date = ExifStrToDateTime(AnsiToText(exif));
    return date == 0 ? QString()
                     : DateTimeToExifStr(date).replace(4, 1, '-').replace(7, 1, '-').replace(10, 1, 'T');
}

QString PlaceInXmp(double degrees, QChar positive, QChar negative) {
    const double size = std::abs(degrees), whole = std::trunc(size);
    return degrees == 0 ? QString()
                        : FormatTextDot("%.0f,%.6f%s", whole, (size - whole) * 60,
                                        QString(degrees > 0 ? positive : negative));
}

struct TRepeatedField {
    QString (*Exif)(const TIOExifFields& fields); // as an XMP packet has it
    std::array<const char*, 2> Xmp;
    std::array<int, 2> Iptc = {}; // data sets of record 2
    bool IsList = false;          // with semicolons
};
constexpr int DateCreated = 55, TimeCreated = 60, DateDigitized = 62, TimeDigitized = 63;

constexpr std::array<TRepeatedField, 12> RepeatedFields = {{
    {[](const TIOExifFields& exif) { return AnsiToText(exif.EXIF_Artist); },
     {"dc:creator", "tiff:Artist"},
     {80},
     true},
    {[](const TIOExifFields& exif) { return AnsiToText(exif.EXIF_Copyright); },
     {"dc:rights", "tiff:Copyright"},
     {116}},
    {[](const TIOExifFields& exif) { return AnsiToText(exif.EXIF_ImageDescription); },
     {"dc:description", "tiff:ImageDescription"},
     {120}},
    {[](const TIOExifFields& exif) { return exif.EXIF_XPTitle; }, {"dc:title"}, {5}},
    {[](const TIOExifFields& exif) { return exif.EXIF_XPKeywords; }, {"dc:subject"}, {25}, true},
    {[](const TIOExifFields& exif) {
         return exif.EXIF_XPRating < 0 ? QString() : QString::number(exif.EXIF_XPRating);
     },
     {"xmp:Rating"}},
    {[](const TIOExifFields& exif) {
         constexpr const char* Percent[] = {"0", "1", "25", "50", "75", "99"};
         const int stars = exif.EXIF_XPRating;
         return QString(stars < 0 || stars > 5 ? "" : Percent[stars]);
     },
     {"MicrosoftPhoto:Rating"}},
    {[](const TIOExifFields& exif) { return DateInXmp(exif.EXIF_DateTimeOriginal); },
     {"exif:DateTimeOriginal", "photoshop:DateCreated"},
     {DateCreated, TimeCreated}},
    {[](const TIOExifFields& exif) { return DateInXmp(exif.EXIF_DateTimeDigitized); },
     {"exif:DateTimeDigitized", "xmp:CreateDate"},
     {DateDigitized, TimeDigitized}},
    {[](const TIOExifFields& exif) { return DateInXmp(exif.EXIF_DateTime); },
     {"tiff:DateTime", "xmp:ModifyDate"}},
    {[](const TIOExifFields& exif) { return PlaceInXmp(exif.EXIF_GPSLatitude(), 'N', 'S'); },
     {"exif:GPSLatitude"}},
    {[](const TIOExifFields& exif) { return PlaceInXmp(exif.EXIF_GPSLongitude(), 'E', 'W'); },
     {"exif:GPSLongitude"}},
}};

// ---- IPTC ----

QStringList ForIptc(int dataSet, const QStringList& texts, const QString& old) {
    if (texts.isEmpty())
        return texts;
    if (dataSet == DateCreated || dataSet == DateDigitized)
        return {texts[0].left(10).remove('-')};
    if (dataSet == TimeCreated || dataSet == TimeDigitized)
        return {texts[0].mid(11).remove(':') + old.mid(6)}; // with the zone that it had
    return texts;
}

}

void RepeatTexts(const TIOParams& before, const TIOExifFields& source, bool withEmptied, TIOParams& params) {
    constexpr int Record = 2;
    const QByteArray oldRest = RestOfXmpPacket(params);
    QByteArray packet = params.XMP_Info(), rest = oldRest;
    for (const TRepeatedField& field : RepeatedFields) {
        const QString text = field.Exif(source);
        if (text == field.Exif(before) || (text.isEmpty() && !withEmptied))
            continue;
        QStringList values = field.IsList ? text.split(';') : QStringList(text);
        for (QString& value : values)
            value = value.trimmed();
        values.removeAll(QString());
        for (const char* name : field.Xmp) {
            if (name && XmpProperty(packet, name) == XmpProperty(before.XMP_Info(), name))
                SetXmpProperty(packet, name, values);
            if (name && !rest.isEmpty())
                SetXmpProperty(rest, name, values);
        }
        for (const int dataSet : field.Iptc)
            if (const QStringList old = params.ReadIPTCFieldList(Record, dataSet);
                dataSet != 0 && !old.isEmpty() && old == before.ReadIPTCFieldList(Record, dataSet))
                params.WriteIPTCField(Record, dataSet, ForIptc(dataSet, values, old[0]));
    }
    DropChangedTexts(rest, {}, packet); // which has no text twice
    params.SetXMP_Info(packet);
    if (rest != oldRest)
        SetRestOfXmpPacket(params, rest);
}

void DropChangedTexts(QByteArray& second, const QByteArray& before, const QByteArray& now) {
    if (second.isEmpty() || before == now)
        return;
    for (const TRepeatedField& field : RepeatedFields)
        for (const char* name : field.Xmp)
            if (name && XmpProperty(before, name) != XmpProperty(now, name))
                SetXmpProperty(second, name, {});
}

}
