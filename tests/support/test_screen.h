// A screen for tests that need real windows: Xvfb with a window manager. DISPLAY names it while the object
// lives.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include <QElapsedTimer>
#include <QProcess>
#include <QString>
#include <QThread>

#include <xcb/xcb.h>

#include "platform/geometry.h"

class TTestScreen {
public:
    TTestScreen(int width, int height) : fOldDisplay(qgetenv("DISPLAY")) {
        // -r: a key that stays down for a while on a busy machine isn't repeated.
        fServer.start("Xvfb",
                      {"-r", "-displayfd", "1", "-screen", "0", QString("%1x%2x24").arg(width).arg(height)});
        if (!fServer.waitForReadyRead(Patience))
            return;
        qputenv("DISPLAY", ":" + fServer.readLine().trimmed());
        fX = xcb_connect(nullptr, nullptr);
        if (xcb_connection_has_error(fX))
            return;
        fScreen = xcb_setup_roots_iterator(xcb_get_setup(fX)).data;
        // The window manager is on the screen before it begins to manage windows, so wait for its message.
        fManager.start("openbox", {"--sm-disable", "--startup", "echo ready"});
        for (QByteArray said; !fReady && fManager.waitForReadyRead(Patience); fReady = said.contains("ready"))
            said += fManager.readAllStandardOutput();
    }
    ~TTestScreen() {
        if (fX)
            xcb_disconnect(fX);
        for (QProcess* process : {&fManager, &fServer}) {
            process->terminate();
            process->waitForFinished(5000);
        }
        qputenv("DISPLAY", fOldDisplay);
    }

    bool IsReady() const { return fReady; }

    // Opens a window in one colour (0xRRGGBB) in the foreground, with the frame of the window manager.
    uint32_t ShowWindow(const pixolan::TRect& area, uint32_t color) {
        const uint32_t window = xcb_generate_id(fX);
        xcb_create_window(fX, XCB_COPY_FROM_PARENT, window, fScreen->root, int16_t(area.Left),
                          int16_t(area.Top), uint16_t(area.Width()), uint16_t(area.Height()), 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, fScreen->root_visual, XCB_CW_BACK_PIXEL, &color);
        // Window managers only keep a position that is marked as the user's choice.
        const uint32_t hints[18] = {1 | 2, uint32_t(area.Left), uint32_t(area.Top)};
        xcb_change_property(fX, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NORMAL_HINTS,
                            XCB_ATOM_WM_SIZE_HINTS, 32, 18, hints);
        xcb_map_window(fX, window);
        xcb_flush(fX);
        WaitFor([&] {
            auto active = Property(fScreen->root, "_NET_ACTIVE_WINDOW");
            return !active.empty() && active[0] == window;
        });
        AwaitManager();
        return window;
    }

private:
    static constexpr int Patience = 60'000; // milliseconds

    // The window manager handles requests in order. So when it answers how wide the frame of another window
    // would be, the last window already has its place and its frame.
    void AwaitManager() {
        const uint32_t window = xcb_generate_id(fX);
        xcb_create_window(fX, XCB_COPY_FROM_PARENT, window, fScreen->root, 0, 0, 1, 1, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, fScreen->root_visual, 0, nullptr);
        xcb_client_message_event_t question{.response_type = XCB_CLIENT_MESSAGE,
                                            .format = 32,
                                            .window = window,
                                            .type = Atom("_NET_REQUEST_FRAME_EXTENTS")};
        xcb_send_event(fX, false, fScreen->root,
                       XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                       reinterpret_cast<const char*>(&question));
        xcb_flush(fX);
        WaitFor([&] { return !Property(window, "_NET_FRAME_EXTENTS").empty(); });
        xcb_destroy_window(fX, window);
    }

    template <typename F>
    static bool WaitFor(F condition) {
        QElapsedTimer time;
        for (time.start(); time.elapsed() < Patience; QThread::msleep(5))
            if (condition())
                return true;
        return false;
    }

    xcb_atom_t Atom(const QByteArray& name) {
        std::unique_ptr<xcb_intern_atom_reply_t, decltype(&free)> atom(
            xcb_intern_atom_reply(fX, xcb_intern_atom(fX, false, uint16_t(name.size()), name.constData()),
                                  nullptr),
            free);
        return atom->atom;
    }

    std::vector<uint32_t> Property(xcb_window_t window, const QByteArray& name) {
        std::unique_ptr<xcb_get_property_reply_t, decltype(&free)> reply(
            xcb_get_property_reply(fX, xcb_get_property(fX, false, window, Atom(name), 0, 0, 64), nullptr),
            free);
        auto* values = static_cast<uint32_t*>(xcb_get_property_value(reply.get()));
        return {values, values + reply->value_len};
    }

    QByteArray fOldDisplay;
    QProcess fServer;
    QProcess fManager;
    xcb_connection_t* fX = nullptr;
    xcb_screen_t* fScreen = nullptr;
    bool fReady = false;
};
