// Develops the raw data of camera sensors. Failures raise EPlatformError with the library's reason.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>

#include <QByteArray>

#include "platform/engines/engine.h"

namespace pixolan {

class TStream;

// The engine chooses the values that are empty. Methods and colour spaces have the numbers of TIOParams.
struct TRawSettings {
    int ImageIndex = 0;
    int Bits = 8; // or 16
    bool HalfSize = false;
    std::optional<int> Interpolation;
    bool FourColors = false;
    bool AutoWhiteBalance = false;
    bool CameraWhiteBalance = false;
    std::array<double, 4> Multipliers = {}; // all 0: not used
    double Brightness = 1;
    bool AutoBrightness = true;
    double Gamma = 2.222;
    double ToeSlope = 4.5;
    double RedScale = 1; // enlargement of the colour's layer, against colour fringes
    double BlueScale = 1;
    int ColorSpace = 1;
    int Highlight = 0;
    std::optional<int> Flip; // 0 none, 3 half a turn, 5 to the left, 6 to the right
    std::optional<int> BlackLevel;
    std::optional<int> SaturationLevel;
    double NoiseThreshold = 0;
    int MedianPasses = 0;
};

// Numbers that the file doesn't have are 0, modes -1.
struct TRawFacts {
    int Width, Height;                 // of the developed picture
    int OriginalWidth, OriginalHeight; // of the sensor
    int ImageCount;
    int Flip;
    QByteArray Make, Model, Software, Artist;
    QByteArray LensMake, LensModel, LensSerialNumber;
    double MaxAperture, Aperture; // f-numbers
    double FocalLength;           // millimetres
    int FocalLengthIn35mmFilm;
    double IsoSpeed;
    double Shutter;    // seconds
    int64_t Timestamp; // seconds since 1970
    int MeteringMode, ExposureMode, ExposureProgram;
    struct TPlace {
        std::array<float, 3> Latitude, Longitude; // degrees, minutes, seconds
        std::array<float, 3> Time;
        float Altitude;
        char LatitudeRef, LongitudeRef;
        bool IsBelowSea;
    };
    std::optional<TPlace> Place;
};

// Only valid during the callback that gets it.
struct TRawPicture {
    bool IsJpeg; // else rows of samples from the top, without gaps, red first
    int Width, Height, Colors, Bits;
    QByteArrayView Data;
};
using TTakeRawPicture = std::function<void(const TRawPicture&)>;

// Writes the rows of a picture from the top, `step` bytes apart.
using TCopyRawRows = std::function<void(uint8_t* firstRow, int step, bool blueFirst)>;
// The picture has no `Data`: the callback copies its rows straight to their destination.
using TTakeDevelopedPicture = std::function<void(const TRawPicture&, const TCopyRawRows&)>;

// Streams must begin with the file, and should be buffered.
class ICameraRawEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"camera_raw", "libraw-dev"};

    // Returns nothing for a file that the engine doesn't know.
    virtual std::optional<TRawFacts> Identify(TStream& file, const TRawSettings& settings) = 0;
    // Reads the picture that the camera has made itself. `take` is not called when there is none.
    virtual void Preview(TStream& file, const TTakeRawPicture& take) = 0;
    // `onStage` is called some fifteen times, and returns false to stop the work. If the data are damaged,
    // `take` gets the picture before the error is raised.
    virtual void Develop(QByteArrayView file, const TRawSettings& settings,
                         const std::function<bool()>& onStage, const TTakeDevelopedPicture& take) = 0;
};

}
