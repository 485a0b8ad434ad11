// ImageMagick, for the formats that the library has no codec of its own for.
//
// It is given bytes or an open file and the name of the coder that is to read them, never a name that came
// from outside: it takes parts of a name for orders, and left to itself it chooses a coder by the content,
// among them some that start programs.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include <QByteArray>

#include "platform/engines/engine.h"

namespace pixolan {

// Of one page.
struct TMagickFacts {
    int64_t Width = 0;
    int64_t Height = 0;
    int Depth = 0; // bits of a sample
    bool IsGray = false;
    bool HasAlpha = false;
    double DpiX = 0; // 0 unknown
    double DpiY = 0;
};

enum class TMagickColors : uint8_t { BlackAndWhite, Grays, Any };

// What a row holds for each pixel.
enum class TMagickPixels : uint8_t { Gray8, Gray16, BGR, Alpha };

// The pages of one file. Failures raise EPlatformError with the library's reason.
class IMagickWand {
public:
    virtual ~IMagickWand() = default;

    // Called on any thread with the percentage of the present step; false stops the work.
    virtual void SetMonitor(std::function<bool(int percent)> monitor) = 0;
    virtual void SetOption(const QByteArray& key, const QByteArray& value) = 0;

    // ---- Reading ----

    // Behind drawings, in place of white.
    virtual void SetTransparentBackground() = 0;
    // The one page that the coder is to make.
    virtual void SetScene(int scene) = 0;
    // Without pixels.
    virtual void Ping(const QByteArray& coder, const QByteArray& file) = 0;
    // The same for a whole file that is open for reading. Its handle stays the caller's.
    virtual void Ping(const QByteArray& coder, int fileHandle) = 0;
    virtual void Read(const QByteArray& coder, const QByteArray& file) = 0;

    virtual int PageCount() = 0;
    virtual void SelectPage(int index) = 0;
    virtual TMagickFacts Facts() = 0;
    // What the header tells of the page, for people.
    virtual QByteArray Identify() = 0;
    // Brings the page into sRGB and tells what its pixels need.
    virtual TMagickColors Normalize() = 0;
    virtual void ExportRow(int y, TMagickPixels pixels, void* row) = 0;

    // ---- Writing ----

    virtual void NewPage(const TMagickFacts& facts) = 0;
    virtual void ImportRow(int y, TMagickPixels pixels, const void* row) = 0;
    // 1 to 100.
    virtual void SetQuality(int quality) = 0;
    virtual QByteArray Write(const QByteArray& coder) = 0;
};

class IMagickEngine : public IEngine {
public:
    static constexpr TEngineName cName{"magick", "libmagickwand-dev"};

    // Everything else works between these two; Start does nothing when the library runs already.
    virtual void Start() = 0;
    virtual void Stop() = 0;

    virtual std::unique_ptr<IMagickWand> NewWand() = 0;
    // The coder that the first bytes of a file speak for; empty when there is none.
    virtual QByteArray CoderOf(const QByteArray& head) = 0;
};

}
