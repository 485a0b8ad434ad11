// Crops, mirrors and turns the pictures of a source reader.
#pragma once

#include <mutex>

#include "acquisition/video/video_samples.h"

namespace pixolan {

enum TPXMediaFoundationVideoProcessorMirror : uint8_t { mfpmNone, mfpmHorizontal, mfpmVertical };
// mfprNormal turns the picture against a display that is turned.
enum TPXMediaFoundationVideoProcessorRotation : uint8_t { mfprNone, mfprNormal };

// Size and subtype of the samples stay. The setters may be called while another thread processes.
class TPXMediaFoundationVideoProcessor {
public:
    bool IsAvailable() const;

    // An empty rectangle stands for the whole picture. Around the destination it is black.
    void SetSourceRectangle(const TRect& rect);
    void SetDestinationRectangle(const TRect& rect);
    void SetMirror(TPXMediaFoundationVideoProcessorMirror mirror);
    void SetRotation(TPXMediaFoundationVideoProcessorRotation rotation);

    // On the GUI thread, before capturing begins.
    void LookAtDisplay();
    void SetDisplayRotation(int degrees);
    // Gives the sample a buffer of its own. A compressed picture can't be processed: it is left empty.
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
