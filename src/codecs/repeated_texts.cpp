/*
 * Keeps the copies of descriptive texts in XMP packets, IPTC records and PNG texts in step with
 * the EXIF fields. The table RepeatedFields tells, for each text, how to read it from EXIF and
 * where else it is stored. Repeat compares the earlier texts with the current ones and rewrites
 * the places that still hold the old text. AddTextsOfIptc uses the same table to go from the
 * records to a packet, and depends on the order of names and data sets in a row.
 */
#include "codecs/repeated_texts.h"

#include <array>

#include <QRegularExpression>
#include <QSet>

#include "bitmap/metadata/xmp_properties.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/metadata_blocks.h"
#include "params/io_params.h"
#include "params/metadata_texts.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// This function and the next one return an empty text for a missing value.
QString DateInXmp(const QByteArray& exif) {
    // EXIF has 2009:04:11 03:01:38 where XMP has 2009-04-11T03:01:38. Each replacement swaps one
    // character for one, so the later positions stay valid.
    const double date = ExifStrToDateTime(AnsiToText(exif));
    return date == 0 ? QString()
                     : DateTimeToExifStr(date).replace(4, 1, '-').replace(7, 1, '-').replace(10, 1, 'T');
}

QString PlaceInXmp(double degrees, QChar positive, QChar negative) {
    // The sign goes only into the letter: -33.5 degrees with N and S become 33,30.000000S. A
    // coordinate of exactly zero counts as missing.
    const double size = std::abs(degrees), whole = std::trunc(size);
    return degrees == 0 ? QString()
                        : FormatTextDot("%.0f,%.6f%s", whole, (size - whole) * 60,
                                        QString(degrees > 0 ? positive : negative));
}

// One text and the places that can repeat it. Unused entries are null names or data set 0, which
// every loop over these arrays has to skip.
struct TRepeatedField {
    QString (*Exif)(const TMetadataTexts& texts); // returns the text as XMP packets have it
    std::array<const char*, 3> Xmp;
    std::array<int, 2> Iptc = {};                           // data sets of record 2
    enum : uint8_t { Text, List, OnlyRemoved } Kind = Text; // the items of a list are separated by semicolons
    std::array<const char*, 2> Png = {};                    // keys of texts
};
// In a row, the data set of the date comes first and that of its time second. AddTextsOfIptc takes
// any row with a second data set for a date.
constexpr int DateCreated = 55, TimeCreated = 60, DateDigitized = 62, TimeDigitized = 63;

// The old and the new text are then both empty, so Repeat passes over these rows. They serve
// AddTextsOfIptc and DropChangedTexts.
QString NotInExif(const TMetadataTexts&) {
    return {};
}

constexpr std::array<TRepeatedField, 24> RepeatedFields = {{
    {[](const TMetadataTexts& texts) { return AnsiToText(texts.EXIF.EXIF_Artist); },
     {"dc:creator", "tiff:Artist"},
     {80},
     TRepeatedField::List,
     {"Artist", "Author"}},
    {[](const TMetadataTexts& texts) { return AnsiToText(texts.EXIF.EXIF_Copyright); },
     {"dc:rights", "tiff:Copyright"},
     {116},
     TRepeatedField::Text,
     {"Copyright"}},
    {[](const TMetadataTexts& texts) { return AnsiToText(texts.EXIF.EXIF_ImageDescription); },
     {"dc:description", "tiff:ImageDescription"},
     {120},
     TRepeatedField::Text,
     {"Description"}},
    {[](const TMetadataTexts& texts) { return texts.EXIF.EXIF_XPTitle; },
     {"dc:title"},
     {5},
     TRepeatedField::Text,
     {"Title"}},
    {[](const TMetadataTexts& texts) { return texts.EXIF.EXIF_XPKeywords; },
     {"dc:subject"},
     {25},
     TRepeatedField::List},
    {[](const TMetadataTexts& texts) {
         // A rating of 0 is a value of its own; only a negative one means that there is none.
         return texts.EXIF.EXIF_XPRating < 0 ? QString() : QString::number(texts.EXIF.EXIF_XPRating);
     },
     {"xmp:Rating"}},
    {[](const TMetadataTexts& texts) {
         constexpr const char* Percent[] = {"0", "1", "25", "50", "75", "99"};
         const int stars = texts.EXIF.EXIF_XPRating;
         return QString(stars < 0 || stars > 5 ? "" : Percent[stars]);
     },
     {"MicrosoftPhoto:Rating"}},
    {[](const TMetadataTexts& texts) { return DateInXmp(texts.EXIF.EXIF_DateTimeOriginal); },
     {"exif:DateTimeOriginal", "photoshop:DateCreated"},
     {DateCreated, TimeCreated}},
    {[](const TMetadataTexts& texts) { return DateInXmp(texts.EXIF.EXIF_DateTimeDigitized); },
     {"exif:DateTimeDigitized", "xmp:CreateDate"},
     {DateDigitized, TimeDigitized}},
    {[](const TMetadataTexts& texts) { return DateInXmp(texts.EXIF.EXIF_DateTime); },
     {"tiff:DateTime", "xmp:ModifyDate"}},
    {[](const TMetadataTexts& texts) { return PlaceInXmp(texts.EXIF.EXIF_GPSLatitude(), 'N', 'S'); },
     {"exif:GPSLatitude"}},
    {[](const TMetadataTexts& texts) { return PlaceInXmp(texts.EXIF.EXIF_GPSLongitude(), 'E', 'W'); },
     {"exif:GPSLongitude"}},
    // The resolution is only removed, as every format has a field of its own for it.
    {[](const TMetadataTexts& texts) { return FormatTextDot("%.1f %.1f", texts.DpiX, texts.DpiY); },
     {"tiff:XResolution", "tiff:YResolution", "tiff:ResolutionUnit"},
     {},
     TRepeatedField::OnlyRemoved},
    {NotInExif, {"photoshop:City"}, {90}},
    {NotInExif, {"Iptc4xmpCore:Location"}, {92}},
    {NotInExif, {"photoshop:State"}, {95}},
    {NotInExif, {"Iptc4xmpCore:CountryCode"}, {100}},
    {NotInExif, {"photoshop:Country"}, {101}},
    {NotInExif, {"photoshop:Headline"}, {105}},
    {NotInExif, {"photoshop:Credit"}, {110}},
    {NotInExif, {"photoshop:Source"}, {115}},
    {NotInExif, {"photoshop:Instructions"}, {40}},
    {NotInExif, {"photoshop:AuthorsPosition"}, {85}},
    {NotInExif, {"photoshop:CaptionWriter"}, {122}},
}};

// Turns the text of a field into the items to store: the list "Ann; Bob;" gives Ann and Bob, and
// an empty text gives no items at all.
QStringList ValuesOf(const TRepeatedField& field, const QString& text) {
    if (field.Kind == TRepeatedField::OnlyRemoved)
        return {};
    QStringList values = field.Kind == TRepeatedField::List ? text.split(';') : QStringList(text);
    for (QString& value : values)
        value = value.trimmed();
    values.removeAll(QString());
    return values;
}

// Returns the text without the elements around it, which each program nests in its own way.
QString WordsOf(const QByteArray& packet, const char* name) {
    // A tag becomes a space rather than nothing, so that neighbouring items such as Ann and Bob
    // don't merge into AnnBob. Runs of spaces are then reduced to one.
    static const QRegularExpression tag("<[^>]*>");
    return XmpProperty(packet, name).replace(tag, " ").simplified();
}

// ---- IPTC ----

constexpr int EditorialRecord = 2;

// Converts XMP texts to the form of a data set. From 2009-04-11T03:01:38 a date becomes 20090411
// and a time 030138, to which an old value of 030138+0200 adds its +0200.
QStringList ForIptc(int dataSet, const QStringList& texts, const QString& old) {
    if (texts.isEmpty())
        return texts;
    if (dataSet == DateCreated || dataSet == DateDigitized)
        return {texts[0].left(10).remove('-')};
    if (dataSet == TimeCreated || dataSet == TimeDigitized)
        return {texts[0].mid(11).remove(':') + old.mid(6)}; // keeps the old time zone
    return texts;
}

}

// Finds the texts to compare with: TextsOfFile if there are any, else those parsed from the EXIF
// block. Without either, the current texts are returned, so RepeatTexts finds no difference.
static TMetadataTexts TextsBefore(const TIOParams& params) {
    if (const TMetadataTexts* ofFile = params.TextsOfFile())
        return *ofFile;
    if (params.EXIF_Block.isEmpty()) // all texts come from the program
        return params.MetadataTexts();
    TIOParams before;
    ParseExifBlock(params.EXIF_Block, before, IsExifMarker(params.EXIF_Block));
    return before.MetadataTexts();
}

static void Repeat(const TIOParams& source, bool withEmptied, TIOParams& params) {
    if (params.XMP_Info().isEmpty() && params.IPTC_Info().Count() == 0 && params.PNG_TextKeys.isEmpty())
        return;
    // Both are copies taken before the first change, as source and params are the same object when
    // RepeatTexts calls.
    const TMetadataTexts before = TextsBefore(params), now = source.MetadataTexts();
    const QSet<QString> textsBefore(before.PNG.begin(), before.PNG.end());
    const QByteArray oldRest = RestOfXmpPacket(params);
    QByteArray packet = params.XMP_Info(), rest = oldRest;
    for (const TRepeatedField& field : RepeatedFields) {
        const QString text = field.Exif(now), oldText = field.Exif(before);
        // With withEmptied, a text that is now empty is carried over as well; otherwise the other
        // places keep theirs.
        if (text == oldText || (text.isEmpty() && !withEmptied))
            continue;
        const QStringList values = ValuesOf(field, text), old = ValuesOf(field, oldText);
        // Another program may nest the same text in other elements. The old values are therefore
        // written into a copy of the packet, and only the words of the two are compared.
        const auto isRepeated = [&](const char* name) {
            QByteArray asRepeated = packet;
            SetXmpProperty(asRepeated, name, old);
            return WordsOf(asRepeated, name) == WordsOf(packet, name);
        };
        for (const char* name : field.Xmp) {
            // Two tests tell whether the property is untouched: it equals the one in the earlier
            // packet, or it holds the old EXIF text in any nesting.
            if (name && (XmpProperty(packet, name) == XmpProperty(before.XMP, name) || isRepeated(name)))
                SetXmpProperty(packet, name, values);
            if (name && !rest.isEmpty())
                SetXmpProperty(rest, name, values);
        }
        // A data set is rewritten only where it already has a value. When the artist changes from
        // Ann to Bob, data set 80 becomes Bob if it holds Ann or is as it was before. Dates are
        // compared in the form that ForIptc gives them.
        for (const int dataSet : field.Iptc)
            if (const QStringList present = params.ReadIPTCFieldList(EditorialRecord, dataSet);
                dataSet != 0 && !present.isEmpty() &&
                (present == before.IPTC.TextsOf(EditorialRecord, dataSet) ||
                 present == ForIptc(dataSet, old, present[0])))
                params.WriteIPTCField(EditorialRecord, dataSet, ForIptc(dataSet, values, present[0]));
        // Keys and values are separate lists, so the shorter one sets the limit. PNG texts take
        // the whole EXIF text, even that of a list, without splitting it.
        for (qsizetype at = 0; at < std::min(params.PNG_TextKeys.size(), params.PNG_TextValues.size()); ++at)
            if (QString& value = params.PNG_TextValues[at]; value == oldText || textsBefore.contains(value))
                for (const char* key : field.Png)
                    if (key && params.PNG_TextKeys[at] == QLatin1String(key))
                        value = text;
    }
    // With an empty earlier packet, each listed property that the main packet has counts as
    // changed and is taken out of the rest.
    DropChangedTexts(rest, {}, packet); // a packet has no text twice
    params.SetXMP_Info(packet);
    if (rest != oldRest)
        SetRestOfXmpPacket(params, rest);
    params.TakeTextsOfFile();
}

void RepeatTexts(TIOParams& params) {
    // When the EXIF data is removed as a whole, the other places keep their texts.
    Repeat(params, !params.EXIF_Block.isEmpty() || params.EXIF_PixelHash != 0, params);
}

void RepeatTextsOf(const TIOParams& source, TIOParams& params) {
    Repeat(source, false, params);
}

TIOExifFields ExifForOtherFormat(const TIOParams& params) {
    QString author, title, rights, description, comment;
    const auto pngText = [&](const char* key) {
        // An absent key has index -1, for which value() returns an empty text, as it does when
        // there are fewer values than keys.
        return params.PNG_TextValues.value(params.PNG_TextKeys.indexOf(key));
    };
    switch (params.FileTypeAsRead()) {
    case ioPNG:
        author = pngText("Author");
        title = pngText("Title");
        rights = pngText("Copyright");
        description = pngText("Description");
        comment = pngText("Comment");
        break;
    case ioTGA:
        author = AnsiToText(params.TGA_Author);
        title = AnsiToText(params.TGA_ImageName);
        comment = AnsiToText(params.TGA_Descriptor);
        break;
    case ioGIF: {
        QStringList comments = params.GIF_Comments;
        comments.removeDuplicates(); // animations may have the same one for each picture
        comment = comments.join('\n');
        break;
    }
    case ioPXM:
        comment = params.PXM_Comments.join('\n');
        break;
    case ioJPEG:
        comment = AnsiToText(params.JPEG_MarkerList().DataOfAll(jmCOM).join('\n'));
        break;
    }
    TIOExifFields fields = params;
    // A text in the XMP packet also counts as present: with a dc:title there, the EXIF title stays
    // empty even if the PNG file has a Title.
    const auto isMissing = [&](const auto& field, const char* inXmp) {
        return field.isEmpty() && XmpProperty(params.XMP_Info(), inXmp).isEmpty();
    };
    if (isMissing(fields.EXIF_Artist, "dc:creator"))
        fields.EXIF_Artist = author.toUtf8();
    if (isMissing(fields.EXIF_Copyright, "dc:rights"))
        fields.EXIF_Copyright = rights.toUtf8();
    if (isMissing(fields.EXIF_ImageDescription, "dc:description"))
        fields.EXIF_ImageDescription = description.toUtf8();
    if (isMissing(fields.EXIF_XPTitle, "dc:title"))
        fields.EXIF_XPTitle = title;
    // Not the description, as many programs only leave their name in a comment.
    if (fields.EXIF_UserComment.isEmpty())
        fields.EXIF_UserComment = comment;
    return fields;
}

// Returns "2009-04-11T03:01:38+02:00" for "20090411" and "030138+0200".
static QString DateOfIptc(QString date, QString time) {
    // The caller drops the empty text that a date of any other length gives.
    if (date.size() != 8)
        return {};
    // Inserting from back to front keeps the earlier positions valid.
    date.insert(6, '-').insert(4, '-');
    if (time.size() == 11)
        time.insert(9, ':');
    // A time with fewer than six characters is left out, and the date stands alone. The colon of
    // the zone has gone in first, as it is furthest back.
    return time.size() < 6 ? date : date + 'T' + time.insert(4, ':').insert(2, ':');
}

void AddTextsOfIptc(const TIOParams& params, QByteArray& packet) {
    QByteArray elements;
    for (const TRepeatedField& field : RepeatedFields) {
        const auto [dataSet, timeDataSet] = field.Iptc;
        QStringList texts = dataSet == 0 ? QStringList() : params.ReadIPTCFieldList(EditorialRecord, dataSet);
        if (timeDataSet != 0 && !texts.isEmpty())
            texts = QStringList(DateOfIptc(texts[0], params.ReadIPTCField(EditorialRecord, timeDataSet)));
        texts.removeAll(QString());
        // The second name of a date is the one that belongs to the records.
        const QByteArray name = field.Xmp[timeDataSet != 0 ? 1 : 0];
        // Values already in the packet win; a record only fills a property that is empty there.
        if (texts.isEmpty() || !XmpProperty(packet, name.constData()).isEmpty())
            continue;
        // XMP prescribes the container: an unordered bag for subjects, an ordered sequence for
        // creators, and language alternatives for title, description and rights.
        const QByteArray list = name == "dc:subject"   ? "rdf:Bag"
                                : name == "dc:creator" ? "rdf:Seq"
                                                       : "rdf:Alt";
        QByteArray value;
        if (name.startsWith("dc:")) {
            for (const QString& text : texts)
                value += (list == "rdf:Alt" ? "<rdf:li xml:lang=\"x-default\">" : "<rdf:li>") +
                         text.toHtmlEscaped().toUtf8() + "</rdf:li>";
            value = '<' + list + '>' + value + "</" + list + '>';
        } else {
            value = texts[0].toHtmlEscaped().toUtf8();
        }
        elements += '<' + name + '>' + value + "</" + name + '>';
    }
    // These namespaces cover the prefixes of all names that rows with a data set yield here. A new
    // row with another prefix needs its namespace added, or the packet would use an undeclared
    // one.
    if (!elements.isEmpty())
        AddXmpDescription(packet,
                          " xmlns:dc=\"http://purl.org/dc/elements/1.1/\""
                          " xmlns:photoshop=\"http://ns.adobe.com/photoshop/1.0/\""
                          " xmlns:xmp=\"http://ns.adobe.com/xap/1.0/\""
                          " xmlns:Iptc4xmpCore=\"http://iptc.org/std/Iptc4xmpCore/1.0/xmlns/\"",
                          elements);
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
