// ImageMagick, for the formats that the library has no codec of its own for.
//
// It gets bytes or an open file, and the name of the coder that must read them. It never gets a file name
// from outside, as it takes parts of names for commands. Without a coder's name it would choose one by the
// content, and some coders start programs.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include <QByteArray>

#include "platform/engines/engine.h"

namespace pixolan {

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

    // `monitor` is called in any thread with the percentage of the current step, and returns false to stop
    // the work.
    virtual void SetMonitor(std::function<bool(int percent)> monitor) = 0;
    virtual void SetOption(const QByteArray& key, const QByteArray& value) = 0;

    // ---- Reading ----

    // Makes the background of drawings transparent in place of white.
    virtual void SetTransparentBackground() = 0;
    // Selects the only page that the coder reads.
    virtual void SetScene(int scene) = 0;
    // Reads the facts without the pixels.
    virtual void Ping(const QByteArray& coder, const QByteArray& file) = 0;
    // Does the same for a whole file that is open for reading. The caller keeps its handle.
    virtual void Ping(const QByteArray& coder, int fileHandle) = 0;
    virtual void Read(const QByteArray& coder, const QByteArray& file) = 0;

    virtual int PageCount() = 0;
    virtual void SelectPage(int index) = 0;
    virtual TMagickFacts Facts() = 0;
    // Describes the page for the user, with all that its header tells.
    virtual QByteArray Identify() = 0;
    // Converts the page to sRGB and returns which colours its pixels need.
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
    static constexpr TEngineName EngineName{"magick", "libmagickwand-dev"};

    // All other calls must be made between these two. `Start` does nothing when the library runs already.
    virtual void Start() = 0;
    virtual void Stop() = 0;

    virtual std::unique_ptr<IMagickWand> NewWand() = 0;
    // Returns the coder that fits the first bytes of a file; empty when there is none.
    virtual QByteArray CoderOf(const QByteArray& head) = 0;
};

}
