/*
 * Writes the EXIF fields of the parameters as TIFF entries. WriteExifFields fills the caller's
 * page directory, and from there WritePage descends into the EXIF and GPS directories, and
 * WriteExif into the interoperability directory. Each of these gets its own TFieldWriter and is
 * complete in the stream before its offset is entered in the directory above. Values too long for
 * an entry go into the stream at once, so the stream's position must stay behind everything
 * written so far. The page directory itself is left for the caller to write.
 */
#include "codecs/exif/exif_writer.h"

#include <algorithm>

#include "foundation/pxsettings.h"
#include "params/buffered_streams.h"
#include "params/exif/maker_note.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

// A directory lies before its values here, but its entries need the offsets of these values. So
// `addEntries` runs twice: the trial run sends its values to a scratch stream, and its directory
// merely takes up the space. The second run puts the values behind it, and the final directory
// then overwrites the trial. Both runs must add the same entries, or the final directory would
// have another size and could run into the values. Calls can be nested: for one EXIF directory,
// WriteInteroperability runs four times.
uint32_t WriteDirectoryAndValues(TStream& stream, std::atomic<bool>& aborting,
                                 const TAddEntries& addEntries) {
    TPXTIFFIFDWriter trial(aborting), directory(aborting);
    TMemoryStream scratch;
    addEntries(trial, scratch);
    const uint32_t position = trial.WriteDirectory(stream);
    addEntries(directory, stream);
    const int64_t end = stream.Position();
    stream.SetPosition(position);
    directory.WriteDirectory(stream);
    // Whatever the caller writes next must go behind the values, not over them.
    stream.SetPosition(end);
    return position;
}

// The zero at the end belongs to the text in TIFF and is part of its count. An empty text leaves
// no entry.
void WriteText(TPXTIFFIFDWriter& directory, TStream& stream, uint16_t tag, const QByteArray& text) {
    if (!text.isEmpty())
        directory.WriteArrayOfByte(stream, tag, tdAscii, text + '\0');
}

// TIFF defines the orientations 1 to 8. Anything else, such as 0, becomes 1, which means upright.
uint16_t OrientationToWrite(const TIOParams& params) {
    const int orientation = params.EXIF_Orientation();
    return uint16_t(orientation >= 1 && orientation <= 8 ? orientation : 1);
}

namespace {

// Turns "2.2" into 2, 2, 0, 0.
QByteArray GPSVersionFromString(const QByteArray& text) {
    // The parts become bytes with these numbers, not digits. Missing parts are filled with zeros,
    // and parts after the fourth are cut off.
    QByteArray version;
    for (const QByteArray& part : text.split('.'))
        version += char(part.toInt());
    return version.leftJustified(4, '\0', true);
}

// Adds the fields of one directory. All functions skip fields that are missing.
class TFieldWriter {
public:
    TFieldWriter(TPXTIFFIFDWriter& directory, TStream& stream, const TIOParams& params,
                 std::atomic<bool>& aborting)
        : fDirectory(directory), fStream(stream), fParams(params), fAborting(aborting) {}

    void WritePage();

private:
    void WriteExif();
    void WriteExposure();
    void WriteScene();
    void WriteUserComment();
    void WriteMakerNote();
    void WriteInteroperability();
    void WriteGPS();

    // Writes a directory of its own with the given method, and adds an entry with its offset to
    // this one.
    void Directory(uint16_t tag, void (TFieldWriter::*write)());
    void Text(uint16_t tag, const QByteArray& text) { WriteText(fDirectory, fStream, tag, text); }
    // The four digits count as bytes, not as a text.
    void Version(uint16_t tag, const QByteArray& digits) {
        fDirectory.WriteArrayOfByte(fStream, tag, tdUndefined, digits);
    }
    // For Short, Rational and Rationals, -1 means that the field is missing.
    void Short(uint16_t tag, int value);
    void Shorts(uint16_t tag, std::span<const int> values);
    void Rational(uint16_t tag, double value);
    void Rationals(uint16_t tag, std::span<const double> values);

    // Some fields have no number that could mean "missing", as 0 and -1 can be real values. For
    // these the list of tags tells whether they exist, and the Listed functions write whatever
    // value they find.
    bool IsListed(uint16_t tag) const { return std::ranges::count(fParams.EXIF_Tags(), tag) > 0; }
    void ListedShort(uint16_t tag, int value);
    void ListedSide(uint16_t tag, int pixels);
    void ListedRational(uint16_t tag, double value, TTIFFDataType type = tdRational);

    TPXTIFFIFDWriter& fDirectory;
    TStream& fStream;
    const TIOParams& fParams;
    std::atomic<bool>& fAborting;
};

// The lambda must use the directory and stream that it is given, not the members: in the trial run
// they are the scratch ones. That is why it makes a new TFieldWriter for each run.
void TFieldWriter::Directory(uint16_t tag, void (TFieldWriter::*write)()) {
    fDirectory.WriteSingleLong(
        tag, WriteDirectoryAndValues(fStream, fAborting, [&](TPXTIFFIFDWriter& directory, TStream& stream) {
            (TFieldWriter(directory, stream, fParams, fAborting).*write)();
        }));
}

void TFieldWriter::Short(uint16_t tag, int value) {
    if (value != -1)
        fDirectory.WriteSingleShort(tag, uint16_t(value));
}

// Numbers outside 16 bits go to the nearest limit, so 70000 becomes 65535 and -1 becomes 0.
// Callers therefore have to cut off missing values first. An empty span leaves no entry.
void TFieldWriter::Shorts(uint16_t tag, std::span<const int> values) {
    std::vector<uint16_t> shorts;
    for (int value : values)
        shorts.push_back(uint16_t(std::clamp(value, 0, 0xFFFF)));
    if (!shorts.empty())
        fDirectory.WriteMultiShort(fStream, tag, shorts);
}

void TFieldWriter::Rational(uint16_t tag, double value) {
    Rationals(tag, {&value, 1});
}

// The values stay together: one that isn't -1 is enough for all of them to be written, because
// readers expect the full count.
void TFieldWriter::Rationals(uint16_t tag, std::span<const double> values) {
    if (std::ranges::any_of(values, [](double value) { return value != -1; }))
        fDirectory.WriteMultiRational(fStream, tag, values);
}

void TFieldWriter::ListedShort(uint16_t tag, int value) {
    if (IsListed(tag))
        fDirectory.WriteSingleShort(tag, uint16_t(value));
}

// The standard allows short numbers too, but libtiff drops these with a warning.
void TFieldWriter::ListedSide(uint16_t tag, int pixels) {
    if (IsListed(tag))
        fDirectory.WriteSingleLong(tag, uint32_t(pixels));
}

void TFieldWriter::ListedRational(uint16_t tag, double value, TTIFFDataType type) {
    if (!IsListed(tag))
        return;
    fDirectory.WriteSingleRational(fStream, tag, value);
    // The entry just added is the last one. Signed and unsigned rationals are both two numbers of
    // 32 bits, so a change of the type leaves the layout of the value as it is.
    fDirectory.GetTag(fDirectory.Count() - 1).DataType = type;
}

void TFieldWriter::WritePage() {
    const TIOParams& p = fParams;
    constexpr int Inch = 2;
    Text(269, p.TIFF_DocumentName);
    Text(270, p.EXIF_ImageDescription);
    Text(285, p.TIFF_PageName);
    // Here 0 stands for a missing resolution, which Rational would write, since it leaves out only
    // -1.
    if (p.EXIF_XResolution() != 0)
        Rational(282, p.EXIF_XResolution());
    if (p.EXIF_YResolution() != 0)
        Rational(283, p.EXIF_YResolution());
    Short(274, OrientationToWrite(p));
    Short(296, Inch);
    Text(305, p.EXIF_Software);
    // Short would let other negative numbers through, and they would turn into large ratings.
    if (p.EXIF_XPRating >= 0)
        Short(18246, p.EXIF_XPRating);
    fDirectory.WriteWideString(fStream, 40091, p.EXIF_XPTitle);
    fDirectory.WriteWideString(fStream, 40092, p.EXIF_XPComment);
    fDirectory.WriteWideString(fStream, 40093, p.EXIF_XPAuthor);
    fDirectory.WriteWideString(fStream, 40094, p.EXIF_XPKeywords);
    fDirectory.WriteWideString(fStream, 40095, p.EXIF_XPSubject);
    Text(315, p.EXIF_Artist);
    Text(271, p.EXIF_Make);
    Text(272, p.EXIF_Model);
    Text(306, p.EXIF_DateTime);
    Rationals(318, p.EXIF_WhitePoint);
    if (p.EXIF_YCbCrPositioning != 0)
        Short(531, p.EXIF_YCbCrPositioning);
    Rationals(319, p.EXIF_PrimaryChromaticities);
    Rationals(529, p.EXIF_YCbCrCoefficients);
    Rationals(532, p.EXIF_ReferenceBlackWhite);
    Text(33432, p.EXIF_Copyright);
    // This directory is written even if the parameters have no EXIF fields, since it then still
    // holds the version.
    Directory(34665, &TFieldWriter::WriteExif);
    // The version decides about the whole GPS directory. Without it, positions in the parameters
    // are not written either.
    if (!p.EXIF_GPSVersionID.isEmpty())
        Directory(34853, &TFieldWriter::WriteGPS);
}

void TFieldWriter::WriteExif() {
    const TIOParams& p = fParams;
    Version(36864, p.EXIF_ExifVersion.isEmpty() ? "0232" : p.EXIF_ExifVersion); // all EXIF data needs one
    Version(40960, p.EXIF_FlashPixVersion);
    Text(36867, p.EXIF_DateTimeOriginal);
    Text(36868, p.EXIF_DateTimeDigitized);
    Text(37520, p.EXIF_SubsecTime);
    Text(37521, p.EXIF_SubsecTimeOriginal);
    Text(37522, p.EXIF_SubsecTimeDigitized);
    Text(40964, p.EXIF_RelatedSoundFile);
    Text(42016, p.EXIF_ImageUniqueID);
    Text(42032, p.EXIF_CameraOwnerName);
    Text(42033, p.EXIF_BodySerialNumber);
    Text(42035, p.EXIF_LensMake);
    Text(42036, p.EXIF_LensModel);
    Text(42037, p.EXIF_LensSerialNumber);

    ListedRational(37122, p.EXIF_CompressedBitsPerPixel());
    ListedShort(40961, p.EXIF_ColorSpace());
    ListedSide(40962, p.EXIF_ExifImageWidth());
    ListedSide(40963, p.EXIF_ExifImageHeight());
    ListedRational(41486, p.EXIF_FocalPlaneXResolution());
    ListedRational(41487, p.EXIF_FocalPlaneYResolution());
    ListedShort(41488, p.EXIF_FocalPlaneResolutionUnit());
    ListedShort(41495, p.EXIF_SensingMethod());
    // These two are single bytes of the undefined type. The function gets the list of tags itself,
    // so there is no call of IsListed here.
    fDirectory.WriteSingleUndefined(41728, uint8_t(p.EXIF_FileSource()), &p.EXIF_Tags());
    fDirectory.WriteSingleUndefined(41729, uint8_t(p.EXIF_SceneType()), &p.EXIF_Tags());
    Rational(42240, p.EXIF_Gamma);

    WriteExposure();
    WriteScene();
    WriteUserComment();
    WriteMakerNote();
    if (!p.EXIF_InteropIndex.isEmpty())
        Directory(40965, &TFieldWriter::WriteInteroperability);
}

void TFieldWriter::WriteExposure() {
    const TIOParams& p = fParams;
    // The copy has to outlive the span made from it below.
    const std::array<int, 2> speeds = p.EXIF_ISOSpeedRatings;
    ListedRational(33434, p.EXIF_ExposureTime());
    ListedRational(33437, p.EXIF_FNumber());
    ListedShort(34850, p.EXIF_ExposureProgram());
    // A speed of 0 is missing: {100, 0} gives one number, {100, 200} gives two, and {0, 0} gives
    // no entry.
    Shorts(34855, std::span(speeds).first(speeds[1] != 0 ? 2 : speeds[0] != 0 ? 1 : 0));
    // Shutter speed, brightness and bias are logarithmic and can be negative, hence the signed
    // type. An exposure of 2 seconds has the shutter speed value -1, so -1 can't mark a missing
    // field here.
    ListedRational(37377, p.EXIF_ShutterSpeedValue(), tdSRational);
    ListedRational(37378, p.EXIF_ApertureValue());
    ListedRational(37379, p.EXIF_BrightnessValue(), tdSRational);
    ListedRational(37380, p.EXIF_ExposureBiasValue(), tdSRational);
    ListedRational(37381, p.EXIF_MaxApertureValue());
    ListedShort(37383, p.EXIF_MeteringMode());
    ListedShort(37384, p.EXIF_LightSource());
    ListedShort(37385, p.EXIF_Flash());
    ListedRational(41493, p.EXIF_ExposureIndex());
    Short(41986, p.EXIF_ExposureMode);
    Short(41987, p.EXIF_WhiteBalance);
    Short(41991, p.EXIF_GainControl);
}

void TFieldWriter::WriteScene() {
    const TIOParams& p = fParams;
    const std::array<int, 4> area = p.EXIF_SubjectArea; // a point, a circle or a rectangle
    ListedRational(37382, p.EXIF_SubjectDistance());
    ListedRational(37386, p.EXIF_FocalLength());
    Rational(41988, p.EXIF_DigitalZoomRatio);
    Short(41989, p.EXIF_FocalLengthIn35mmFilm);
    Short(41990, p.EXIF_SceneCaptureType);
    Short(41992, p.EXIF_Contrast);
    Short(41993, p.EXIF_Saturation);
    Short(41994, p.EXIF_Sharpness);
    Short(41996, p.EXIF_SubjectDistanceRange);
    // The count of numbers tells readers the shape, so the missing ones at the end must go: {300,
    // 200, -1, -1} is written as the two numbers of a point. A first number alone gives no entry.
    Shorts(37396, std::span(area).first(area[3] != -1 ? 4 : area[2] != -1 ? 3 : area[1] != -1 ? 2 : 0));
    if (p.EXIF_SubjectLocationX != -1 && p.EXIF_SubjectLocationY != -1)
        Shorts(41492, std::array{p.EXIF_SubjectLocationX, p.EXIF_SubjectLocationY});
}

// Eight bytes tell the character code of the text that follows. Cameras leave an empty comment in ASCII, or
// without a code, neither of which can hold accented letters.
void TFieldWriter::WriteUserComment() {
    // The length is given because the code's last byte is a zero, which would otherwise be lost.
    const QByteArray unicode("UNICODE\0", 8);
    const QString& comment = fParams.EXIF_UserComment;
    QByteArray code = fParams.EXIF_UserCommentCode;
    const bool isAscii = std::ranges::all_of(comment, [](QChar letter) { return letter < QChar(0x80); });
    // A comment "Grün" with the ASCII code gets the Unicode code instead. Plain ASCII text keeps
    // the code it has, and JIS is kept for any text.
    if (code.isEmpty() || (!isAscii && !code.startsWith("JIS")))
        code = unicode;
    // Readers take the first eight bytes as the code, so one of another length would shift the
    // text.
    if (comment.isEmpty() || code.size() != unicode.size())
        return;
    // The UTF-16 text includes its final zero: "Grün" takes (4 + 1) * 2 = 10 bytes, and 18 with
    // the code.
    const QByteArray text =
        code == unicode ? QByteArray(reinterpret_cast<const char*>(comment.utf16()), (comment.size() + 1) * 2)
                        : TextToAnsi(comment) + '\0';
    fDirectory.WriteArrayOfByte(fStream, 37510, tdUndefined, code + text);
}

// The note is written either as the raw bytes that were read or from its parsed tags, as the
// global setting demands. With pxmhDecodeOrMaintainRaw the raw bytes serve when parsing gave no
// more than the size of one tag. If raw bytes are wanted but there are none, the parsed tags are
// used.
void TFieldWriter::WriteMakerNote() {
    const TPXTagsHandler& note = fParams.EXIF_MakerNote();
    const TPXEXIFMakerNotesHandling handling = PXGlobalSettings().EXIFMakerNotesHandling();
    const bool isParsed = note.Data().Size() > int64_t(sizeof(TTIFFTAG));
    const bool wantsRaw = handling == pxmhDecodeAndSaveRaw || handling == pxmhMaintainRawOnly ||
                          (handling == pxmhDecodeOrMaintainRaw && !isParsed);
    if (wantsRaw && note.UnparsedDataLength() > 0) {
        fDirectory.WriteArrayOfByte(fStream, 37500, tdUndefined, note.UnparsedData());
    } else if (isParsed) {
        // The parsed note goes directly into the stream, so its entry is added by hand. The
        // position must be taken after the pad byte and before the note. A size of 0 adds no
        // entry.
        const int64_t position = StreamWritePadByte(fStream, fAborting);
        if (const int size = note.WriteToStream(fStream, 0))
            fDirectory.AddTag(37500, tdUndefined, uint32_t(size), uint32_t(position));
    }
}

void TFieldWriter::WriteInteroperability() {
    Text(1, fParams.EXIF_InteropIndex);
    Version(2, fParams.EXIF_InteropVersion);
}

// Where the receiver has given no value, the parameters hold 0, and letters for a position of 0. If these
// were written, they would mean a place in the ocean, at midnight.
void TFieldWriter::WriteGPS() {
    const TIOParams& p = fParams;
    using TTriple = std::array<double, 3>;
    // Uses four tags in a row: from 1 on, 1 and 3 are the letters, 2 and 4 the angles. It gives up
    // only if both angles are 0, so a place on the equator is kept. An angle without its letter is
    // left out, as its side would be unknown.
    auto position = [&](uint16_t tag, const QByteArray& northOrSouth, TTriple latitude,
                        const QByteArray& eastOrWest, TTriple longitude) {
        if (latitude == TTriple{} && longitude == TTriple{})
            return;
        Text(tag, northOrSouth);
        if (!northOrSouth.isEmpty())
            Rationals(tag + 1, latitude);
        Text(tag + 2, eastOrWest);
        if (!eastOrWest.isEmpty())
            Rationals(tag + 3, longitude);
    };
    // The unit has the given tag and the value the next one, such as 12 and 13 for the speed.
    // Without a unit the number means nothing and is dropped, while a 0 with a unit is written.
    auto measure = [&](uint16_t tag, const QByteArray& unit, double value) {
        Text(tag, unit);
        if (!unit.isEmpty())
            Rational(tag + 1, value);
    };

    // Four bytes fit into the entry itself, so nothing goes into the stream.
    fDirectory.WriteMiniByteString(0, GPSVersionFromString(p.EXIF_GPSVersionID));
    position(1, p.EXIF_GPSLatitudeRef,
             {p.EXIF_GPSLatitudeDegrees, p.EXIF_GPSLatitudeMinutes, p.EXIF_GPSLatitudeSeconds},
             p.EXIF_GPSLongitudeRef,
             {p.EXIF_GPSLongitudeDegrees, p.EXIF_GPSLongitudeMinutes, p.EXIF_GPSLongitudeSeconds});
    // The reference is a number in a byte, unlike the letters of the other references: 0 is above
    // sea level and 1 below.
    if (!p.EXIF_GPSAltitudeRef.isEmpty()) {
        fDirectory.WriteSingleByte(5, uint8_t(p.EXIF_GPSAltitudeRef.toInt()));
        Rational(6, p.EXIF_GPSAltitude);
    }
    // A time of 0:00:00 counts as midnight if there is a date, and as missing if there is none.
    if (const TTriple time = {p.EXIF_GPSTimeStampHour, p.EXIF_GPSTimeStampMinute, p.EXIF_GPSTimeStampSecond};
        time != TTriple{} || !p.EXIF_GPSDateStamp.isEmpty())
        Rationals(7, time);
    Text(8, p.EXIF_GPSSatellites);
    Text(9, p.EXIF_GPSStatus);
    Text(10, p.EXIF_GPSMeasureMode);
    if (p.EXIF_GPSDOP != 0)
        Rational(11, p.EXIF_GPSDOP);
    measure(12, p.EXIF_GPSSpeedRef, p.EXIF_GPSSpeed);
    measure(14, p.EXIF_GPSTrackRef, p.EXIF_GPSTrack);
    measure(16, p.EXIF_GPSImgDirectionRef, p.EXIF_GPSImgDirection);
    Text(18, p.EXIF_GPSMapDatum);
    position(
        19, p.EXIF_GPSDestLatitudeRef,
        {p.EXIF_GPSDestLatitudeDegrees, p.EXIF_GPSDestLatitudeMinutes, p.EXIF_GPSDestLatitudeSeconds},
        p.EXIF_GPSDestLongitudeRef,
        {p.EXIF_GPSDestLongitudeDegrees, p.EXIF_GPSDestLongitudeMinutes, p.EXIF_GPSDestLongitudeSeconds});
    measure(23, p.EXIF_GPSDestBearingRef, p.EXIF_GPSDestBearing);
    measure(25, p.EXIF_GPSDestDistanceRef, p.EXIF_GPSDestDistance);
    Text(29, p.EXIF_GPSDateStamp);
}

}

// The stream must stand where values may be written. Once this returns, the caller can add more
// entries to `page` before writing it.
void WriteExifFields(TPXTIFFIFDWriter& page, TStream& stream, const TIOParams& params,
                     std::atomic<bool>& aborting) {
    TFieldWriter(page, stream, params, aborting).WritePage();
}

}
