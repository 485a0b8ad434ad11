// The EXIF, GPS and interoperability fields of an image, as plain values. An absent field holds the value
// that is its default here.
#pragma once

#include <array>
#include <cstdint>
#include <type_traits>
#include <vector>

#include "foundation/definitions/errors.h"
#include <QByteArray>
#include <QString>

namespace pixolan {

// A field of several values. An index outside it raises EPXException.
template <typename T, size_t Count>
struct TIndexedField : std::array<T, Count> {
    T& operator[](size_t index) { return this->data()[Checked(index)]; }
    const T& operator[](size_t index) const { return this->data()[Checked(index)]; }

private:
    static size_t Checked(size_t index) {
        if (index >= Count)
            throw EPXException(FormatPXError(pxerIndexOutOfBounds, int(index)));
        return index;
    }
};

class TIOExifFields {
public:
    bool EXIF_HasEXIFData = false;
    // The EXIF data of the last file, bare or as a JPEG marker. Writers merge the fields into it, which keeps
    // tags that have no field here.
    QByteArray EXIF_Block;
    // Hash of the pixels that EXIF_Block, its thumbnail and the XMP packet were made for; 0: unknown.
    size_t EXIF_PixelHash = 0;
    // The orientation by which the reader has turned the picture upright; 1: it hasn't.
    int EXIF_TurnedFrom = 1;
    // The orientation in the file before a save reset it to 1, as the user had turned the picture.
    int EXIF_OrientationBeforeTurn = 1;
    // Whether the orientation of the pixels in the file is unknown: the parameters are new, or the picture
    // was turned since it was read. Metadata that is written into an existing file then keeps the file's
    // orientation.
    bool EXIF_OrientationIsOpen = true;
    // Whether the map position in EXIF_Block no longer fits the picture. Writers then omit it. It stays in
    // the block, as an undo may make it right again.
    bool EXIF_IsOffMap = false;
    // Whether the microscope scale in EXIF_Block no longer fits, as the picture was resized.
    bool EXIF_IsOffScale = false;

    QByteArray EXIF_ImageDescription;
    QByteArray EXIF_Make;
    QByteArray EXIF_Model;
    QByteArray EXIF_Software;
    QByteArray EXIF_Artist;
    QByteArray EXIF_DateTime;
    QByteArray EXIF_Copyright;
    QByteArray EXIF_ExifVersion;
    QByteArray EXIF_DateTimeOriginal;
    QByteArray EXIF_DateTimeDigitized;
    QByteArray EXIF_SubsecTime;
    QByteArray EXIF_SubsecTimeOriginal;
    QByteArray EXIF_SubsecTimeDigitized;
    QByteArray EXIF_FlashPixVersion;
    QByteArray EXIF_RelatedSoundFile;
    QByteArray EXIF_UserCommentCode;
    QByteArray EXIF_ImageUniqueID;
    QByteArray EXIF_InteropIndex;
    QByteArray EXIF_InteropVersion;
    QByteArray EXIF_CameraOwnerName;
    QByteArray EXIF_BodySerialNumber;
    QByteArray EXIF_LensMake;
    QByteArray EXIF_LensModel;
    QByteArray EXIF_LensSerialNumber;

    QString EXIF_UserComment;
    QString EXIF_XPTitle;
    QString EXIF_XPComment;
    QString EXIF_XPAuthor;
    QString EXIF_XPKeywords;
    QString EXIF_XPSubject;

    int EXIF_ResolutionUnit = 0;
    int EXIF_XPRating = -1;
    int EXIF_ExposureMode = -1;
    int EXIF_WhiteBalance = -1;
    int EXIF_FocalLengthIn35mmFilm = -1;
    int EXIF_SceneCaptureType = -1;
    int EXIF_GainControl = -1;
    int EXIF_Contrast = -1;
    int EXIF_Saturation = -1;
    int EXIF_Sharpness = -1;
    int EXIF_SubjectDistanceRange = -1;
    int EXIF_YCbCrPositioning = -1;
    int EXIF_SubjectLocationX = -1;
    int EXIF_SubjectLocationY = -1;
    double EXIF_DigitalZoomRatio = -1;
    double EXIF_Gamma = -1;

    TIndexedField<int, 2> EXIF_ISOSpeedRatings = {};
    TIndexedField<int, 4> EXIF_SubjectArea = {{-1, -1, -1, -1}};
    TIndexedField<double, 2> EXIF_WhitePoint = {{-1, -1}};
    TIndexedField<double, 6> EXIF_PrimaryChromaticities = {{-1, -1, -1, -1, -1, -1}};
    TIndexedField<double, 3> EXIF_YCbCrCoefficients = {{-1, -1, -1}};
    TIndexedField<double, 6> EXIF_ReferenceBlackWhite = {{-1, -1, -1, -1, -1, -1}};

    QByteArray EXIF_GPSVersionID;
    QByteArray EXIF_GPSLatitudeRef;
    QByteArray EXIF_GPSLongitudeRef;
    QByteArray EXIF_GPSAltitudeRef;
    QByteArray EXIF_GPSSatellites;
    QByteArray EXIF_GPSStatus;
    QByteArray EXIF_GPSMeasureMode;
    QByteArray EXIF_GPSSpeedRef;
    QByteArray EXIF_GPSTrackRef;
    QByteArray EXIF_GPSImgDirectionRef;
    QByteArray EXIF_GPSMapDatum;
    QByteArray EXIF_GPSDestLatitudeRef;
    QByteArray EXIF_GPSDestLongitudeRef;
    QByteArray EXIF_GPSDestBearingRef;
    QByteArray EXIF_GPSDestDistanceRef;
    QByteArray EXIF_GPSDateStamp;

    double EXIF_GPSLatitudeDegrees = 0;
    double EXIF_GPSLatitudeMinutes = 0;
    double EXIF_GPSLatitudeSeconds = 0;
    double EXIF_GPSLongitudeDegrees = 0;
    double EXIF_GPSLongitudeMinutes = 0;
    double EXIF_GPSLongitudeSeconds = 0;
    double EXIF_GPSDestLatitudeDegrees = 0;
    double EXIF_GPSDestLatitudeMinutes = 0;
    double EXIF_GPSDestLatitudeSeconds = 0;
    double EXIF_GPSDestLongitudeDegrees = 0;
    double EXIF_GPSDestLongitudeMinutes = 0;
    double EXIF_GPSDestLongitudeSeconds = 0;
    double EXIF_GPSAltitude = 0;
    double EXIF_GPSTimeStampHour = 0;
    double EXIF_GPSTimeStampMinute = 0;
    double EXIF_GPSTimeStampSecond = 0;
    double EXIF_GPSDOP = 0;
    double EXIF_GPSSpeed = 0;
    double EXIF_GPSTrack = 0;
    double EXIF_GPSImgDirection = 0;
    double EXIF_GPSDestBearing = 0;
    double EXIF_GPSDestDistance = 0;

    // The numbers of the tags below that a writer emits. Setting one of these fields adds its tag, or removes
    // it if the value stands for an absent field.
    const std::vector<uint16_t>& EXIF_Tags() const { return fTags; }
    void AddEXIF_Tag(uint16_t tag);

    double EXIF_ExposureTime() const { return fExposureTime; }
    double EXIF_FNumber() const { return fFNumber; }
    int EXIF_ExposureProgram() const { return fExposureProgram; }
    double EXIF_CompressedBitsPerPixel() const { return fCompressedBitsPerPixel; }
    double EXIF_ShutterSpeedValue() const { return fShutterSpeedValue; }
    double EXIF_ApertureValue() const { return fApertureValue; }
    double EXIF_BrightnessValue() const { return fBrightnessValue; }
    double EXIF_ExposureBiasValue() const { return fExposureBiasValue; }
    double EXIF_MaxApertureValue() const { return fMaxApertureValue; }
    double EXIF_SubjectDistance() const { return fSubjectDistance; }
    int EXIF_MeteringMode() const { return fMeteringMode; }
    int EXIF_LightSource() const { return fLightSource; }
    int EXIF_Flash() const { return fFlash; }
    double EXIF_FocalLength() const { return fFocalLength; }
    int EXIF_ColorSpace() const { return fColorSpace; }
    int EXIF_ExifImageWidth() const { return fExifImageWidth; }
    int EXIF_ExifImageHeight() const { return fExifImageHeight; }
    double EXIF_FocalPlaneXResolution() const { return fFocalPlaneXResolution; }
    double EXIF_FocalPlaneYResolution() const { return fFocalPlaneYResolution; }
    int EXIF_FocalPlaneResolutionUnit() const { return fFocalPlaneResolutionUnit; }
    double EXIF_ExposureIndex() const { return fExposureIndex; }
    int EXIF_SensingMethod() const { return fSensingMethod; }
    int EXIF_FileSource() const { return fFileSource; }
    int EXIF_SceneType() const { return fSceneType; }

    void SetEXIF_ExposureTime(double value) { SetTagged(fExposureTime, value, 0x829A, -1); }
    void SetEXIF_FNumber(double value) { SetTagged(fFNumber, value, 0x829D, -1); }
    void SetEXIF_ExposureProgram(int value) { SetTagged(fExposureProgram, value, 0x8822, -1); }
    void SetEXIF_CompressedBitsPerPixel(double value) {
        SetTagged(fCompressedBitsPerPixel, value, 0x9102, 0);
    }
    void SetEXIF_ShutterSpeedValue(double value) { SetTagged(fShutterSpeedValue, value, 0x9201, -1); }
    void SetEXIF_ApertureValue(double value) { SetTagged(fApertureValue, value, 0x9202, -1); }
    void SetEXIF_BrightnessValue(double value) { SetTagged(fBrightnessValue, value, 0x9203, -1000); }
    void SetEXIF_ExposureBiasValue(double value) { SetTagged(fExposureBiasValue, value, 0x9204, -1000); }
    void SetEXIF_MaxApertureValue(double value) { SetTagged(fMaxApertureValue, value, 0x9205, -1000); }
    void SetEXIF_SubjectDistance(double value) { SetTagged(fSubjectDistance, value, 0x9206, -1); }
    void SetEXIF_MeteringMode(int value) { SetTagged(fMeteringMode, value, 0x9207, -1); }
    void SetEXIF_LightSource(int value) { SetTagged(fLightSource, value, 0x9208, -1); }
    void SetEXIF_Flash(int value) { SetTagged(fFlash, value, 0x9209, -1); }
    void SetEXIF_FocalLength(double value) { SetTagged(fFocalLength, value, 0x920A, -1); }
    void SetEXIF_ColorSpace(int value) { SetTagged(fColorSpace, value, 0xA001, -1); }
    void SetEXIF_ExifImageWidth(int value) { SetTagged(fExifImageWidth, value, 0xA002, 0); }
    void SetEXIF_ExifImageHeight(int value) { SetTagged(fExifImageHeight, value, 0xA003, 0); }
    void SetEXIF_FocalPlaneXResolution(double value) { SetTagged(fFocalPlaneXResolution, value, 0xA20E, -1); }
    void SetEXIF_FocalPlaneYResolution(double value) { SetTagged(fFocalPlaneYResolution, value, 0xA20F, -1); }
    void SetEXIF_FocalPlaneResolutionUnit(int value) {
        SetTagged(fFocalPlaneResolutionUnit, value, 0xA210, -1);
    }
    void SetEXIF_ExposureIndex(double value) { SetTagged(fExposureIndex, value, 0xA215, -1); }
    void SetEXIF_SensingMethod(int value) { SetTagged(fSensingMethod, value, 0xA217, -1); }
    void SetEXIF_FileSource(int value) { SetTagged(fFileSource, value, 0xA300, -1); }
    void SetEXIF_SceneType(int value) { SetTagged(fSceneType, value, 0xA301, -1); }

    // Signed decimal degrees, negative in the south and west.
    double EXIF_GPSLatitude() const;
    void SetEXIF_GPSLatitude(double degrees);
    double EXIF_GPSLongitude() const;
    void SetEXIF_GPSLongitude(double degrees);
    // Degrees, minutes, seconds and the letter; empty when there is no position.
    QString EXIF_GPSLatitude_Str() const;
    QString EXIF_GPSLongitude_Str() const;
    // Normalises fractions of degrees, and minutes and seconds of 60 or more. Sets the letters of the
    // directions.
    void AdjustGPSCoordinates();

    // Days since 1899-12-30; 0 stands for no date.
    double EXIF_DateTime2() const;
    void SetEXIF_DateTime2(double value);
    double EXIF_DateTimeOriginal2() const;
    void SetEXIF_DateTimeOriginal2(double value);
    double EXIF_DateTimeDigitized2() const;
    void SetEXIF_DateTimeDigitized2(double value);

    // Texts such as "1/250" and "f/2.8". Reading never raises; writing raises EPXException for other text.
    QString EXIF_ExposureTime2() const;
    void SetEXIF_ExposureTime2(const QString& text);
    QString EXIF_FNumber2() const;
    void SetEXIF_FNumber2(const QString& text);
    QString EXIF_ShutterSpeedValue2() const;
    void SetEXIF_ShutterSpeedValue2(const QString& text);
    QString EXIF_ApertureValue2() const;
    void SetEXIF_ApertureValue2(const QString& text);
    QString EXIF_MaxApertureValue2() const;
    void SetEXIF_MaxApertureValue2(const QString& text);

    // Sets EXIF_HasEXIFData if more than four of the typical fields are present.
    void CheckHasEXIFData();

protected:
    int fOrientation = 0;
    double fXResolution = 0;
    double fYResolution = 0;

private:
    template <typename T>
    void SetTagged(T& field, T value, uint16_t tag, std::type_identity_t<T> absent) {
        field = value;
        if (value == absent)
            std::erase(fTags, tag);
        else
            AddEXIF_Tag(tag);
    }

    std::vector<uint16_t> fTags;

    double fExposureTime = -1;
    double fFNumber = -1;
    int fExposureProgram = -1;
    double fCompressedBitsPerPixel = 0;
    double fShutterSpeedValue = -1;
    double fApertureValue = -1;
    double fBrightnessValue = -1000;
    double fExposureBiasValue = -1000;
    double fMaxApertureValue = -1000;
    double fSubjectDistance = -1;
    int fMeteringMode = -1;
    int fLightSource = -1;
    int fFlash = -1;
    double fFocalLength = -1;
    int fColorSpace = -1;
    int fExifImageWidth = 0;
    int fExifImageHeight = 0;
    double fFocalPlaneXResolution = -1;
    double fFocalPlaneYResolution = -1;
    int fFocalPlaneResolutionUnit = -1;
    double fExposureIndex = -1;
    int fSensingMethod = -1;
    int fFileSource = -1;
    int fSceneType = -1;
};

// Convert between "yyyy:mm:dd hh:mm:ss", the form of all EXIF dates, and days since 1899-12-30. Text that is
// no date gives 0, and 0 gives an empty text.
double ExifStrToDateTime(const QString& text);
QString DateTimeToExifStr(double value);

}
