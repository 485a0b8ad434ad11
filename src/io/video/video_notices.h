// How players and source readers, which stand above, reach a view from their threads.
#pragma once

#include "platform/controls/messages.h"
#include "platform/geometry.h"

namespace pixolan {

class TCanvas;
class TPXMediaFoundationSourceReader;

// LParam is the sender's number: it may be gone when the message arrives.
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

    // Never used twice.
    intptr_t SenderNumber() const { return fNumber; }
    // nullptr when it is gone.
    static TPXVideoSender* Find(intptr_t number);

    // Sends the messages above to that view from now on.
    virtual void NotifyView(TControlNumber view) = 0;
    virtual TPXMediaFoundationSourceReader* AsSourceReader() { return nullptr; }

protected:
    TPXVideoSender();

private:
    intptr_t fNumber;
};

// What a view needs of a TPXDirectShow.
class IPXVideoPlayer : public TPXVideoSender {
public:
    virtual bool Connected() const = 0;
    virtual void SetAcceptNextFrame(bool accept) = 0;
    virtual bool GetEventCode(int& event) = 0;
    virtual void SetEndOfStream(bool ended) = 0;

    // `RenderVideo` is on, and it is not stopped.
    virtual bool IsRendering() const = 0;
    // PXM_VIDEO_REPAINT is posted again only after this.
    virtual void AcceptRepaint() = 0;
    virtual TSize GetVideoRenderNativeSize() const = 0;
    virtual void SetVideoRenderRect(const TRect& source, const TRect& dest) = 0;
    virtual void RepaintVideo(TCanvas& canvas) = 0;
};

}
