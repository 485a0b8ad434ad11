// Video in the view: the messages of its sources, and the picture of a player.
#include "io/pixolanio.h"
#include "io/video/video_notices.h"
#include "viewer/pixolanview.h"

#include <QScopeGuard>

namespace pixolan {

// Messages carry a number instead of a pointer, so one that arrives after its sender is gone finds
// nothing. The result is also null if the number belongs to a sender that isn't a player.
static IPXVideoPlayer* FindPlayer(intptr_t number) {
    return dynamic_cast<IPXVideoPlayer*>(TPXVideoSender::Find(number));
}

bool TPixolanView::HandleVideoMessage(const TMessage& message) {
    IPXVideoPlayer* player = nullptr;
    switch (message.Msg) {
    case PXM_VIDEO_REPAINT:
        // A missing player only skips this part. The view is repainted and the message counts as
        // handled all the same.
        if ((player = FindPlayer(message.LParam))) {
            player->AcceptRepaint();
            // PaintVideo shows the video only in an image layer, so the view goes back to layer 0
            // if another kind is current.
            if (player->IsRendering() && CurrentLayer() && CurrentLayer()->Kind() != pxlkImage)
                SetLayersCurrent(0);
        }
        fUpdateBackBuffer = fFullUpdateRequest = true;
        Invalidate();
        return true;
    case PXM_VIDEO_NEWFRAME:
        if ((player = FindPlayer(message.LParam))) {
            // No further frame is accepted while the handler deals with this one.
            player->SetAcceptNextFrame(false);
            // The handler may destroy the player.
            const QScopeGuard accept([number = message.LParam] {
                if (IPXVideoPlayer* living = FindPlayer(number))
                    living->SetAcceptNextFrame(true);
            });
            if (player->Connected())
                Fire(OnDShowNewFrame, *this);
        }
        return true;
    case PXM_VIDEO_EVENT:
        if ((player = FindPlayer(message.LParam)) && player->Connected()) {
            // A handler takes over the events completely. Without one, a single event code is
            // fetched here, and only EC_COMPLETE has an effect.
            if (OnDShowEvent)
                Fire(OnDShowEvent, *this);
            else if (int event = 0; player->GetEventCode(event) && event == EC_COMPLETE)
                player->SetEndOfStream(true);
        }
        return true;
    case PXM_VIDEO_READER:
        if (TPXVideoSender* sender = TPXVideoSender::Find(message.LParam); sender && sender->AsSourceReader())
            Fire(OnMediaFoundationNotify, *this, *sender->AsSourceReader(),
                 TPXMediaFountationNotifyType(message.WParam));
        return true;
    default:
        return false;
    }
}

// Paints the video in place of the current layer's picture. It goes into the back buffer, so that nothing
// flickers and the owner can draw over it.
void TPixolanView::PaintVideo() {
    if (!fPixolanIO)
        return;
    fPixolanIO->UpdateMediaNotifyTarget();
    IPXVideoPlayer* player = fPixolanIO->VideoPlayerOpt();
    TPXLayer* layer = CurrentLayer();
    if (!player || !player->IsRendering() || !layer || layer->Kind() != pxlkImage)
        return;
    const TSize video = player->GetVideoRenderNativeSize();
    const TPXBitmap& bitmap = *layer->Bitmap();
    if (video.Width <= 0 || video.Height <= 0 || bitmap.Width() <= 0 || bitmap.Height() <= 0)
        return;
    // The drawing info counts in pixels of the layer's bitmap, the player in those of the video.
    // With a bitmap 960 wide and a video 1920 wide, 100 becomes 200. The product is formed in 64
    // bits, as 50000 * 50000 would overflow an int.
    auto across = [&](int x) { return int(int64_t(x) * video.Width / bitmap.Width()); };
    auto down = [&](int y) { return int(int64_t(y) * video.Height / bitmap.Height()); };
    const TPXDrawingInfo& shown = layer->DrawingInfo();
    // Rounding down can turn a narrow part into nothing: 1 pixel of a bitmap 1920 wide is 0 pixels
    // of a video 640 wide. The minimum of 1 keeps the source from being empty.
    player->SetVideoRenderRect(Bounds(across(shown.XSrc), down(shown.YSrc),
                                      std::max(across(shown.WidthSrc), 1),
                                      std::max(down(shown.HeightSrc), 1)),
                               Bounds(shown.XDst, shown.YDst, shown.WidthDst, shown.HeightDst));
    player->RepaintVideo(fBackBuffer->Canvas());
}

}
