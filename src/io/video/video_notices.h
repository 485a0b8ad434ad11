// How players and source readers, whose code belongs to a higher folder, send messages to a view from their
// threads.
#pragma once

#include "platform/controls/messages.h"
#include "platform/geometry.h"

namespace pixolan {

class TCanvas;
class TPXMediaFoundationSourceReader;

// LParam is the number of the sender, which may be gone when the message arrives.
inline constexpr uint32_t PXM_VIDEO_REPAINT = 8043;
inline constexpr uint32_t PXM_VIDEO_NEWFRAME = 8044;
inline constexpr uint32_t PXM_VIDEO_EVENT = 8045;
inline constexpr uint32_t PXM_VIDEO_READER = 8054; // WParam: TPXMediaFountationNotifyType

inline constexpr int EC_COMPLETE = 1;
inline constexpr int EC_ERRORABORT = 3;
inline constexpr int EC_STEP_COMPLETE = 0x24;

class TPXVideoSender {
public:
    virtual ~TPXVideoSender();
    TPXVideoSender(const TPXVideoSender&) = delete;
    TPXVideoSender& operator=(const TPXVideoSender&) = delete;

    // The number is never used again for another sender.
    intptr_t SenderNumber() const { return fNumber; }
    // Returns nullptr when the sender is gone.
    static TPXVideoSender* Find(intptr_t number);

    // Makes the sender post the messages above to that view.
    virtual void NotifyView(TControlNumber view) = 0;
    virtual TPXMediaFoundationSourceReader* AsSourceReader() { return nullptr; }

protected:
    TPXVideoSender();

private:
    intptr_t fNumber;
};

// The part of TPXDirectShow that a view needs
class IPXVideoPlayer : public TPXVideoSender {
public:
    virtual bool Connected() const = 0;
    virtual void SetAcceptNextFrame(bool accept) = 0;
    virtual bool GetEventCode(int& event) = 0;
    virtual void SetEndOfStream(bool ended) = 0;

    // Whether `RenderVideo` is on and the player isn't stopped
    virtual bool IsRendering() const = 0;
    // Allows PXM_VIDEO_REPAINT to be posted again.
    virtual void AcceptRepaint() = 0;
    virtual TSize GetVideoRenderNativeSize() const = 0;
    virtual void SetVideoRenderRect(const TRect& source, const TRect& dest) = 0;
    virtual void RepaintVideo(TCanvas& canvas) = 0;
};

}
