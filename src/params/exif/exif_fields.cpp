/*
 * Offers the stored EXIF fields in handier forms: dates as numbers of days, and map positions as
 * signed decimal degrees. The stored texts and the degrees, minutes and seconds remain the only
 * state; getters convert them at each call, and setters write them back. It also keeps the list of
 * tags to be written, and judges from typical fields whether an image has EXIF data.
 */
#include "params/exif/exif_fields.h"

#include <algorithm>
#include <cmath>

#include <QDateTime>

#include "foundation/desktop/file_names.h"
#include "foundation/text/texts.h"
#include "platform/text/text.h"

namespace pixolan {

void TIOExifFields::AddEXIF_Tag(uint16_t tag) {
    // Each tag is listed once, in the order of adding. A tag that was removed and is added again
    // goes to the end.
    if (std::ranges::find(fTags, tag) == fTags.end())
        fTags.push_back(tag);
}

void TIOExifFields::CheckHasEXIFData() {
    // The flag is only ever set here, never cleared, even if the fields have been emptied since.
    if (EXIF_HasEXIFData)
        return;
    // Absent numbers are 0 for some fields and -1 for others, so both count as missing.
    auto isSet = [](double value) { return value != 0 && value != -1; };
    // Focal length and position are reduced to whole numbers first, so a latitude of 0.7 becomes 0
    // and counts as missing.
    const bool present[] = {
        !EXIF_Make.isEmpty(),
        !EXIF_Model.isEmpty(),
        !EXIF_Software.isEmpty(),
        !EXIF_LensMake.isEmpty(),
        !EXIF_LensModel.isEmpty(),
        !EXIF_LensSerialNumber.isEmpty(),
        isSet(EXIF_FocalLengthIn35mmFilm),
        isSet(fMeteringMode),
        isSet(std::nearbyint(fFocalLength)),
        !EXIF_DateTime.isEmpty(),
        !EXIF_Artist.isEmpty(),
        isSet(std::trunc(EXIF_GPSLatitude())),
        isSet(std::trunc(EXIF_GPSLongitude())),
        !EXIF_MaxApertureValue2().isEmpty(),
        !EXIF_ApertureValue2().isEmpty(),
    };
    // Make, model, software and date are four and not enough; a metering mode as well makes five.
    EXIF_HasEXIFData = std::ranges::count(present, true) > 4;
}

// ---- Dates ----

double ExifStrToDateTime(const QString& text) {
    // Some cameras write other separators: only the digits count.
    auto number = [&](int at, int length) {
        // A part that is missing or no number becomes -1, which makes the QDate or QTime invalid
        // instead of passing for a real 0.
        bool isNumber = false;
        const int value = text.mid(at, length).toInt(&isNumber);
        return isNumber ? value : -1;
    };
    // The parts are found by their place. In "2024:05:01 13:30:00" the month is at 5, the day at
    // 8, the hour at 11, the minute at 14 and the second at 17. A blank or zero year means that
    // there is no date.
    const int year = number(0, 4);
    return year < 1 ? 0
                    : ClockTimeToDays({QDate(year, number(5, 2), number(8, 2)),
                                       QTime(number(11, 2), number(14, 2), number(17, 2))});
}

QString DateTimeToExifStr(double value) {
    const TClockTime time = DaysToClockTime(value);
    return time.Date.isValid() ? time.Date.toString("yyyy:MM:dd ") + time.Time.toString("HH:mm:ss")
                               : QString();
}

double TIOExifFields::EXIF_DateTime2() const {
    return ExifStrToDateTime(AnsiToText(EXIF_DateTime));
}
void TIOExifFields::SetEXIF_DateTime2(double value) {
    // The value 0 has no date text, so setting it empties the field.
    EXIF_DateTime = TextToAnsi(DateTimeToExifStr(value));
}
double TIOExifFields::EXIF_DateTimeOriginal2() const {
    return ExifStrToDateTime(AnsiToText(EXIF_DateTimeOriginal));
}
void TIOExifFields::SetEXIF_DateTimeOriginal2(double value) {
    EXIF_DateTimeOriginal = TextToAnsi(DateTimeToExifStr(value));
}
double TIOExifFields::EXIF_DateTimeDigitized2() const {
    return ExifStrToDateTime(AnsiToText(EXIF_DateTimeDigitized));
}
void TIOExifFields::SetEXIF_DateTimeDigitized2(double value) {
    EXIF_DateTimeDigitized = TextToAnsi(DateTimeToExifStr(value));
}

// ---- Position ----

static constexpr const char* LatitudeLetters = "SN";
// In both pairs the letter of the negative direction comes first, matching the sign of the decimal
// degrees.
static constexpr const char* LongitudeLetters = "WE";

static TPXGPSCoordinate Coordinate(double degrees, double minutes, double seconds, const QByteArray& ref) {
    return {degrees, minutes, seconds, AnsiToText(ref)};
}

static void SetCoordinate(double value, const char* letters, double& degrees, double& minutes,
                          double& seconds, QByteArray& ref) {
    TPXGPSCoordinate coordinate = DecimalDegreesToGPS(value, letters);
    degrees = coordinate.Degrees;
    minutes = coordinate.Minutes;
    seconds = coordinate.Seconds;
    ref = TextToAnsi(coordinate.Ref);
}

double TIOExifFields::EXIF_GPSLatitude() const {
    return GPSToDecimalDegrees(Coordinate(EXIF_GPSLatitudeDegrees, EXIF_GPSLatitudeMinutes,
                                          EXIF_GPSLatitudeSeconds, EXIF_GPSLatitudeRef));
}

double TIOExifFields::EXIF_GPSLongitude() const {
    return GPSToDecimalDegrees(Coordinate(EXIF_GPSLongitudeDegrees, EXIF_GPSLongitudeMinutes,
                                          EXIF_GPSLongitudeSeconds, EXIF_GPSLongitudeRef));
}

void TIOExifFields::SetEXIF_GPSLatitude(double value) {
    SetCoordinate(value, LatitudeLetters, EXIF_GPSLatitudeDegrees, EXIF_GPSLatitudeMinutes,
                  EXIF_GPSLatitudeSeconds, EXIF_GPSLatitudeRef);
    // A position needs a GPS version beside it, but one that is already there is kept. The value 0
    // doesn't add one, as it is also what absent fields hold.
    if (value != 0 && EXIF_GPSVersionID.isEmpty())
        EXIF_GPSVersionID = "2.2.0.0";
}

void TIOExifFields::SetEXIF_GPSLongitude(double value) {
    SetCoordinate(value, LongitudeLetters, EXIF_GPSLongitudeDegrees, EXIF_GPSLongitudeMinutes,
                  EXIF_GPSLongitudeSeconds, EXIF_GPSLongitudeRef);
    if (value != 0 && EXIF_GPSVersionID.isEmpty())
        EXIF_GPSVersionID = "2.2.0.0";
}

QString TIOExifFields::EXIF_GPSLatitude_Str() const {
    // Uses the stored parts directly, without the detour over decimal degrees that could bring
    // rounding errors.
    return FormatGPSCoordinate(Coordinate(EXIF_GPSLatitudeDegrees, EXIF_GPSLatitudeMinutes,
                                          EXIF_GPSLatitudeSeconds, EXIF_GPSLatitudeRef));
}

QString TIOExifFields::EXIF_GPSLongitude_Str() const {
    return FormatGPSCoordinate(Coordinate(EXIF_GPSLongitudeDegrees, EXIF_GPSLongitudeMinutes,
                                          EXIF_GPSLongitudeSeconds, EXIF_GPSLongitudeRef));
}

void TIOExifFields::AdjustGPSCoordinates() {
    auto adjust = [](const char* letters, double& degrees, double& minutes, double& seconds,
                     QByteArray& ref) {
        // The decimal value is computed before SetCoordinate starts to write, so the same fields
        // can be source and target. For example, 48 degrees and 75 minutes are 49.25 degrees,
        // which come back as 49 degrees and 15 minutes.
        SetCoordinate(GPSToDecimalDegrees(Coordinate(degrees, minutes, seconds, ref)), letters, degrees,
                      minutes, seconds, ref);
    };
    adjust(LatitudeLetters, EXIF_GPSLatitudeDegrees, EXIF_GPSLatitudeMinutes, EXIF_GPSLatitudeSeconds,
           EXIF_GPSLatitudeRef);
    adjust(LongitudeLetters, EXIF_GPSLongitudeDegrees, EXIF_GPSLongitudeMinutes, EXIF_GPSLongitudeSeconds,
           EXIF_GPSLongitudeRef);
    // The destination has the same form as the position and is normalised in the same way.
    adjust(LatitudeLetters, EXIF_GPSDestLatitudeDegrees, EXIF_GPSDestLatitudeMinutes,
           EXIF_GPSDestLatitudeSeconds, EXIF_GPSDestLatitudeRef);
    adjust(LongitudeLetters, EXIF_GPSDestLongitudeDegrees, EXIF_GPSDestLongitudeMinutes,
           EXIF_GPSDestLongitudeSeconds, EXIF_GPSDestLongitudeRef);
}

}
