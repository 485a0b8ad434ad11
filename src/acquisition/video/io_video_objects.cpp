// The player and the source reader of an IO component.
#include "acquisition/pxds.h"
#include "acquisition/pxmmf.h"
#include "io/pixolanio.h"
#include "io/video/video_state.h"

namespace pixolan {

TPXDirectShow& TPixolanIO::DShowParams() {
    TPXVideoState& state = VideoState();
    if (!state.Player)
        state.Player = std::make_unique<TPXDirectShow>();
    auto& player = static_cast<TPXDirectShow&>(*state.Player);
    if (player.NotifyWindow() == 0 && fPixolanView)
        player.NotifyView(fPixolanView->MessageNumber());
    return player;
}

TPXMediaFoundationSourceReader& TPixolanIO::MediaFoundationSourceReader() {
    TPXVideoState& state = VideoState();
    if (!state.SourceReader) {
        state.SourceReader = std::make_unique<TPXMediaFoundationSourceReader>();
        if (fPixolanView)
            state.SourceReader->NotifyView(fPixolanView->MessageNumber());
    }
    return *state.SourceReader->AsSourceReader();
}

}
