// Crops, mirrors and turns the pictures of a source reader.
#pragma once

#include <mutex>

#include "acquisition/video/video_samples.h"

namespace pixolan {

enum TPXMediaFoundationVideoProcessorMirror : uint8_t { mfpmNone, mfpmHorizontal, mfpmVertical };
// mfprNormal compensates for a rotated display.
enum TPXMediaFoundationVideoProcessorRotation : uint8_t { mfprNone, mfprNormal };

// Samples keep their size and subtype. The setters may be called while another thread processes samples.
class TPXMediaFoundationVideoProcessor {
public:
    bool IsAvailable() const;

    // An empty rectangle stands for the whole picture. The area around the destination becomes black.
    void SetSourceRectangle(const TRect& rect);
    void SetDestinationRectangle(const TRect& rect);
    void SetMirror(TPXMediaFoundationVideoProcessorMirror mirror);
    void SetRotation(TPXMediaFoundationVideoProcessorRotation rotation);

    // Reads the rotation of the display. Call this on the GUI thread before capturing begins.
    void LookAtDisplay();
    void SetDisplayRotation(int degrees);
    // The sample gets a buffer of its own. It becomes empty if the picture is compressed and so can't be
    // processed.
    void Process(TPXMFReceivedSample& sample) const;

private:
    struct TSettings {
        TRect Source;
        TRect Destination;
        TPXMediaFoundationVideoProcessorMirror Mirror = mfpmNone;
        TPXMediaFoundationVideoProcessorRotation Rotation = mfprNone;
        int DisplayRotation = 0;
    };

    mutable std::mutex fLock;
    TSettings fSettings;
};

}
