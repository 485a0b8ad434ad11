// The codings of WebP.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include <QByteArray>

#include "platform/engines/engine.h"

namespace pixolan {

struct TWebPFacts {
    int Width;
    int Height;
    bool HasAlpha;
    bool IsAnimation = false;
};

// Blue, green, red, and with `HasAlpha` a fourth byte.
struct TWebPRows : TWebPFacts {
    uint8_t* Top;
    int Step; // from a row to the one below; may be negative
};

class IWebPEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"webp", "libwebp-dev"};

    // The first bytes of a file are enough. Returns nothing when they are no WebP.
    virtual std::optional<TWebPFacts> Identify(QByteArrayView head) = 0;
    // Decodes the picture, or the first frame of an animation. `onPercent` returns false to stop. The result
    // is the number of complete rows.
    virtual int Decode(QByteArrayView file, const TWebPRows& rows,
                       const std::function<bool(int)>& onPercent) = 0;
    // `quality` goes from 0 to 100; without one the coding is lossless. The result is empty when it fails or
    // is stopped.
    virtual QByteArray Encode(const TWebPRows& rows, std::optional<float> quality,
                              const std::function<bool(int)>& onPercent) = 0;
};

}
