/*
 * Reads monitors, windows and pixels from an X11 server through xcb. A TScreenReader keeps one
 * connection for its whole life; its methods send requests and wait for the replies, where a null
 * reply means failure. Positions are dots of the whole screen, counted from the corner of the root
 * window. `CopyScreen` reads the root window, and so whatever is visible there. `CopyWindow` reads
 * the window's own pixmap if other windows may lie over it, and falls back on `CopyScreen` where
 * the server can't provide one. Both use `CopyPixels`, which converts the server's format to 24
 * bits per pixel.
 */
#include "platform/desktop/screen_capture.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>

#include <xcb/composite.h>
#include <xcb/randr.h>
#include <xcb/xcb.h>

namespace pixolan {

namespace {

// xcb allocates replies with malloc and leaves them to the caller, so they must be released with
// free, not delete. For a null reply the pointer is simply empty.
template <typename T>
using TReply = std::unique_ptr<T, decltype(&std::free)>;

template <typename T>
TReply<T> Own(T* reply) {
    return {reply, &std::free};
}

// The bits of one colour in a pixel.
struct TChannel {
    // The order of these fields matters: `Maximum` is computed from `Shift`, and members are
    // initialized as they are declared.
    uint32_t Mask = 0;
    int Shift = 0;
    uint32_t Maximum = 0;

    explicit TChannel(uint32_t mask)
        : Mask(mask), Shift(std::countr_zero(mask)), Maximum(mask ? mask >> Shift : 1) {}
    // Stretches the channel to 0 to 255. The mask 0xF800 gives the shift 11 and the maximum 31, so
    // the value 31 becomes 255, and 16 becomes 16 * 255 / 31 = 131.
    uint8_t Of(uint32_t pixel) const { return uint8_t(((pixel & Mask) >> Shift) * 255 / Maximum); }
};

}

struct TScreenReader::TConnection {
    xcb_connection_t* X = nullptr;
    xcb_screen_t* Screen = nullptr;

    // Also runs if the constructor of TScreenReader throws, as `fConnection` owns this object by
    // then. xcb wants even a failed connection to be released.
    ~TConnection() { xcb_disconnect(X); }

    // Passing true asks only for names that the server knows already. An unknown one gives
    // XCB_ATOM_NONE, for which `Property` then finds nothing.
    xcb_atom_t Atom(const char* name) {
        auto reply = Own(
            xcb_intern_atom_reply(X, xcb_intern_atom(X, true, uint16_t(std::strlen(name)), name), nullptr));
        return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
    }

    std::vector<uint32_t> Property(xcb_window_t window, const char* name) {
        auto reply = Own(xcb_get_property_reply(
            X, xcb_get_property(X, false, window, Atom(name), XCB_GET_PROPERTY_TYPE_ANY, 0, 1024), nullptr));
        // A property that doesn't exist has the format 0, so it gives an empty result like one of
        // another format. At most 1024 values are read.
        if (!reply || reply->format != 32)
            return {};
        auto* values = static_cast<uint32_t*>(xcb_get_property_value(reply.get()));
        return {values, values + reply->value_len};
    }

    xcb_window_t Parent(xcb_window_t window) {
        auto reply = Own(xcb_query_tree_reply(X, xcb_query_tree(X, window), nullptr));
        return reply ? reply->parent : XCB_NONE;
    }

    // The window itself or the frame that a window manager has put it into.
    xcb_window_t TopLevel(xcb_window_t window) {
        // Climbs until the next parent would be the root. If the window disappears meanwhile, the
        // query fails and the last window reached is returned.
        for (;;) {
            xcb_window_t parent = Parent(window);
            if (parent == XCB_NONE || parent == Screen->root)
                return window;
            window = parent;
        }
    }

    // Returns the window's area on the screen, without the border that the X server draws itself.
    TRect Area(xcb_window_t window, int* border = nullptr) {
        auto size = Own(xcb_get_geometry_reply(X, xcb_get_geometry(X, window), nullptr));
        // The geometry's own position is relative to the parent, which may be a frame. Translating
        // the point 0, 0 gives the place on the screen, inside the border.
        auto place = Own(xcb_translate_coordinates_reply(
            X, xcb_translate_coordinates(X, window, Screen->root, 0, 0), nullptr));
        if (!size || !place)
            throw EScreenError("There is no such window");
        if (border)
            *border = size->border_width;
        return Bounds(place->dst_x, place->dst_y, size->width, size->height);
    }

    void CopyPixels(xcb_drawable_t source, TPoint from, const TRect& part, TBitmap& target, TPoint to);
    // A compositing manager shows that it is running by owning this selection.
    bool IsComposited() {
        auto owner =
            Own(xcb_get_selection_owner_reply(X, xcb_get_selection_owner(X, Atom("_NET_WM_CM_S0")), nullptr));
        return owner && owner->owner != XCB_NONE;
    }
    bool IsCovered(xcb_window_t topLevel, const TRect& area);
};

// Copies `part` of the drawable, whose upper left corner lies at `from` on the screen.
void TScreenReader::TConnection::CopyPixels(xcb_drawable_t source, TPoint from, const TRect& part,
                                            TBitmap& target, TPoint to) {
    // Copies in strips, as an answer of the server is held in memory as a whole.
    constexpr int StripHeight = 256;
    // `part` must lie within the drawable, or the server refuses the request; the callers
    // intersect it first. A height of 600 is read as strips of 256, 256 and 88 rows.
    for (int top = part.Top; top < part.Bottom; top += StripHeight) {
        const int height = std::min(StripHeight, part.Bottom - top);
        auto image = Own(xcb_get_image_reply(X,
                                             xcb_get_image(X, XCB_IMAGE_FORMAT_Z_PIXMAP, source,
                                                           int16_t(part.Left - from.X), int16_t(top - from.Y),
                                                           uint16_t(part.Width()), uint16_t(height), ~0U),
                                             nullptr));
        if (!image)
            throw EScreenError("The pixels of the screen can't be read");

        const xcb_setup_t* setup = xcb_get_setup(X);
        // The depth alone doesn't tell how pixels are stored: those with 24 bits of colour usually
        // take 32. If no format matches, 0 remains and is refused below.
        int bitsPerPixel = 0, rowAlignment = 32;
        for (auto i = xcb_setup_pixmap_formats_iterator(setup); i.rem; xcb_format_next(&i))
            if (i.data->depth == image->depth) {
                bitsPerPixel = i.data->bits_per_pixel;
                rowAlignment = i.data->scanline_pad;
            }
        // Pixels are copied into integers without swapping bytes, so server and program must agree
        // on the order.
        const bool isOwnOrder = (setup->image_byte_order == XCB_IMAGE_ORDER_LSB_FIRST) ==
                                (std::endian::native == std::endian::little);
        if (!isOwnOrder || (bitsPerPixel != 32 && bitsPerPixel != 16))
            throw EScreenError("The screen has an unusual pixel format");
        // The usual order of the colours also applies to windows with transparency, which have 32 bits and a
        // visual other than the screen's own.
        TChannel red(0xFF0000), green(0xFF00), blue(0xFF);
        // An image from a pixmap names no visual, so the screen's own is taken. If none is found,
        // the usual masks stay.
        for (auto depth = xcb_screen_allowed_depths_iterator(Screen); depth.rem; xcb_depth_next(&depth))
            for (auto visual = xcb_depth_visuals_iterator(depth.data); visual.rem;
                 xcb_visualtype_next(&visual))
                if (visual.data->visual_id == (image->visual ? image->visual : Screen->root_visual)) {
                    red = TChannel(visual.data->red_mask);
                    green = TChannel(visual.data->green_mask);
                    blue = TChannel(visual.data->blue_mask);
                }

        // Rows are padded to a multiple of `rowAlignment` bits. Five pixels of 16 bits are 80
        // bits; with an alignment of 32 they are rounded up to 96, which makes 12 bytes.
        const int rowLength =
            (part.Width() * bitsPerPixel + rowAlignment - 1) / rowAlignment * rowAlignment / 8;
        // In little-endian memory such a pixel is blue, green, red and a fourth byte. The bitmap
        // has the same order, so three bytes can be copied without computing channels.
        const bool isUsual =
            bitsPerPixel == 32 && red.Mask == 0xFF0000 && green.Mask == 0xFF00 && blue.Mask == 0xFF;
        const uint8_t* row = xcb_get_image_data(image.get());
        for (int y = 0; y < height; ++y, row += rowLength) {
            uint8_t* pixel = target.ScanLine(top + y - to.Y) + (part.Left - to.X) * 3;
            if (isUsual) {
                for (int x = 0; x < part.Width(); ++x, pixel += 3)
                    std::memcpy(pixel, row + x * 4, 3);
                continue;
            }
            for (int x = 0; x < part.Width(); ++x, pixel += 3) {
                uint32_t value = 0;
                std::memcpy(&value, row + x * bitsPerPixel / 8, size_t(bitsPerPixel) / 8);
                pixel[0] = blue.Of(value);
                pixel[1] = green.Of(value);
                pixel[2] = red.Of(value);
            }
        }
    }
}

// Whether another window lies over the area, or the area reaches beyond the screen.
bool TScreenReader::TConnection::IsCovered(xcb_window_t topLevel, const TRect& area) {
    if (Intersection(area, {0, 0, Screen->width_in_pixels, Screen->height_in_pixels}) != area)
        return true;
    auto tree = Own(xcb_query_tree_reply(X, xcb_query_tree(X, Screen->root), nullptr));
    if (!tree)
        return false;
    const xcb_window_t* windows = xcb_query_tree_children(tree.get());
    // The server lists windows from the lowest to the highest, so this walks down from the top and
    // stops at the window itself; those below can't cover it.
    for (int i = tree->children_len - 1; i >= 0 && windows[i] != topLevel; --i) {
        auto state =
            Own(xcb_get_window_attributes_reply(X, xcb_get_window_attributes(X, windows[i]), nullptr));
        // Windows that aren't shown, or that only receive input, hide nothing.
        if (state && state->map_state == XCB_MAP_STATE_VIEWABLE &&
            state->_class != XCB_WINDOW_CLASS_INPUT_ONLY && !Intersection(Area(windows[i]), area).IsEmpty())
            return true;
    }
    return false;
}

TScreenReader::TScreenReader() : fConnection(std::make_unique<TConnection>()) {
    int screenNumber = 0;
    // With a null name, xcb takes the display from the environment. It doesn't return null on
    // failure, so the state must be asked for.
    fConnection->X = xcb_connect(nullptr, &screenNumber);
    if (xcb_connection_has_error(fConnection->X))
        throw EScreenError("There is no X11 screen to read");
    auto screen = xcb_setup_roots_iterator(xcb_get_setup(fConnection->X));
    // Steps to the screen that the display's name has chosen; the test of `rem` keeps it from
    // going past the last one.
    for (; screenNumber > 0 && screen.rem > 1; --screenNumber)
        xcb_screen_next(&screen);
    fConnection->Screen = screen.data;
}

TScreenReader::~TScreenReader() = default;

std::vector<TRect> TScreenReader::Monitors() {
    TConnection& c = *fConnection;
    auto reply =
        Own(xcb_randr_get_monitors_reply(c.X, xcb_randr_get_monitors(c.X, c.Screen->root, true), nullptr));
    std::vector<TRect> monitors;
    if (reply)
        for (auto i = xcb_randr_get_monitors_monitors_iterator(reply.get()); i.rem;
             xcb_randr_monitor_info_next(&i)) {
            auto name = Own(xcb_get_atom_name_reply(c.X, xcb_get_atom_name(c.X, i.data->name), nullptr));
            if (name &&
                std::string(xcb_get_atom_name_name(name.get()), xcb_get_atom_name_name_length(name.get()))
                    .starts_with("XWAYLAND"))
                throw EScreenError("Under Wayland no program can read the screen");
            TRect area = Bounds(i.data->x, i.data->y, i.data->width, i.data->height);
            // Puts the primary monitor first and keeps the order of the others: if the second of
            // A, B, C is primary, the result is B, A, C.
            monitors.insert(i.data->primary ? monitors.begin() : monitors.end(), area);
        }
    // Without an answer about monitors, the whole screen counts as one.
    if (monitors.empty())
        monitors.push_back({0, 0, c.Screen->width_in_pixels, c.Screen->height_in_pixels});
    return monitors;
}

QByteArray TScreenReader::MonitorProfile(int index) {
    TConnection& c = *fConnection;
    const QByteArray name =
        index == 0 ? QByteArray("_ICC_PROFILE") : "_ICC_PROFILE_" + QByteArray::number(index);
    // The length is counted in units of four bytes, so this allows 16 MB. `Property` can't be used
    // here, as a profile consists of single bytes and it takes only 32-bit values.
    constexpr uint32_t MostWords = 4 << 20;
    const auto reply = Own(xcb_get_property_reply(
        c.X,
        xcb_get_property(c.X, false, c.Screen->root, c.Atom(name), XCB_GET_PROPERTY_TYPE_ANY, 0, MostWords),
        nullptr));
    if (!reply || reply->format != 8)
        return {};
    return {static_cast<const char*>(xcb_get_property_value(reply.get())),
            xcb_get_property_value_length(reply.get())};
}

TPoint TScreenReader::MousePosition() {
    TConnection& c = *fConnection;
    auto pointer = Own(xcb_query_pointer_reply(c.X, xcb_query_pointer(c.X, c.Screen->root), nullptr));
    return pointer ? TPoint{pointer->root_x, pointer->root_y} : TPoint{};
}

uint32_t TScreenReader::ForegroundWindow() {
    TConnection& c = *fConnection;
    if (auto active = c.Property(c.Screen->root, "_NET_ACTIVE_WINDOW"); !active.empty())
        return active[0];
    // A window manager is running but names no active window, so there is none; the focus isn't
    // asked then.
    if (!c.Property(c.Screen->root, "_NET_SUPPORTING_WM_CHECK").empty())
        return 0;
    // Without a window manager, the window that receives the keys counts as active.
    auto focus = Own(xcb_get_input_focus_reply(c.X, xcb_get_input_focus(c.X), nullptr));
    // The lowest values stand for no focus and for focus following the pointer; they aren't
    // windows.
    if (!focus || focus->focus <= XCB_INPUT_FOCUS_POINTER_ROOT || focus->focus == c.Screen->root)
        return 0;
    // The focus may be on a child deep inside the window.
    return c.TopLevel(focus->focus);
}

TWindowPlace TScreenReader::PlaceOf(uint32_t window) {
    TConnection& c = *fConnection;
    TRect client = c.Area(window);
    // A window that draws its own frame declares how much around it is shadow.
    if (auto shadow = c.Property(window, "_GTK_FRAME_EXTENTS"); shadow.size() == 4) {
        // The values come as left, right, top, bottom, and here they shrink the area: from 100 to
        // 900 with 20 on both sides, 120 to 880 remains. Such a window has no other frame, so both
        // results are equal.
        client = {client.Left + int(shadow[0]), client.Top + int(shadow[2]), client.Right - int(shadow[1]),
                  client.Bottom - int(shadow[3])};
        return {client, client};
    }
    TRect frame = client;
    // The same order of values, but the frame lies around the window: a window at 100, 130 with 4
    // at the left and 30 at the top has its frame at 96, 100.
    if (auto extents = c.Property(window, "_NET_FRAME_EXTENTS"); extents.size() == 4)
        frame = {client.Left - int(extents[0]), client.Top - int(extents[2]), client.Right + int(extents[1]),
                 client.Bottom + int(extents[3])};
    return {frame, client};
}

TBitmap TScreenReader::CopyScreen(const TRect& area) {
    TConnection& c = *fConnection;
    TBitmap bitmap(area.Width(), area.Height(), pf24bit);
    const TRect part = Intersection(area, {0, 0, c.Screen->width_in_pixels, c.Screen->height_in_pixels});
    // The bitmap has the full size of `area`. What lies beyond the screen becomes black, and
    // clearing is needed only if there is such a part.
    if (part != area)
        for (int y = 0; y < bitmap.Height(); ++y)
            std::memset(bitmap.ScanLine(y), 0, size_t(bitmap.Width()) * 3);
    if (!part.IsEmpty())
        c.CopyPixels(c.Screen->root, {0, 0}, part, bitmap, {area.Left, area.Top});
    return bitmap;
}

// `area` is in screen coordinates and may reach beyond the window; the result has its size. The
// pixmap belongs to the top-level window, so a frame around `window` can be copied too.
TBitmap TScreenReader::CopyWindow(uint32_t window, const TRect& area) {
    TConnection& c = *fConnection;
    const xcb_window_t topLevel = c.TopLevel(window);
    auto state = Own(xcb_get_window_attributes_reply(c.X, xcb_get_window_attributes(c.X, window), nullptr));
    if (!state || state->map_state != XCB_MAP_STATE_VIEWABLE)
        throw EScreenError("The window is not on the screen");
    const bool composited = c.IsComposited();
    // Without a compositing manager and with nothing above it, the window's pixels are simply
    // those on the screen.
    if (!composited && !c.IsCovered(topLevel, area))
        return CopyScreen(area);

    // The Composite extension wants clients to negotiate the version before they use its other
    // requests.
    auto version =
        Own(xcb_composite_query_version_reply(c.X, xcb_composite_query_version(c.X, 0, 4), nullptr));
    if (!version)
        return CopyScreen(area);
    // Makes the server keep the whole window in memory of its own, covered parts included, while
    // still showing it on the screen. Without this there is no pixmap to name.
    if (!composited)
        xcb_composite_redirect_window(c.X, topLevel, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    const xcb_pixmap_t pixmap = xcb_generate_id(c.X);
    // The checked request waits for the server's verdict, so a refusal leads to the plain copy
    // here instead of failing later.
    auto error = Own(xcb_request_check(c.X, xcb_composite_name_window_pixmap_checked(c.X, topLevel, pixmap)));
    if (error)
        return CopyScreen(area);

    int border = 0;
    // The pixmap includes the border, while `Area` leaves it out. With a border of 2 and
    // `whole.Left` 100, the pixmap's first column is at 98 on the screen.
    const TRect whole = c.Area(topLevel, &border);
    const TRect part = Intersection(area, whole);
    auto copy = [&] {
        TBitmap bitmap(area.Width(), area.Height(), pf24bit);
        for (int y = 0; y < bitmap.Height(); ++y)
            std::memset(bitmap.ScanLine(y), 0, size_t(bitmap.Width()) * 3);
        if (!part.IsEmpty())
            c.CopyPixels(pixmap, {whole.Left - border, whole.Top - border}, part, bitmap,
                         {area.Left, area.Top});
        return bitmap;
    };
    TBitmap bitmap = copy();
    if (!composited) {
        // The window has just been asked to paint its covered parts. Waits for half a second, or until
        // nothing changes any more.
        using namespace std::chrono_literals;
        // Ends after 150 ms at the earliest, when three copies in a row equal the ones before; a
        // difference starts the count again. The newest copy is kept in either case.
        for (int i = 0, unchanged = 0; i < 10 && unchanged < 3; ++i) {
            std::this_thread::sleep_for(50ms);
            TBitmap next = copy();
            bool same = true;
            for (int y = 0; same && y < next.Height(); ++y)
                same = std::memcmp(next.ScanLine(y), bitmap.ScanLine(y), size_t(next.Width()) * 3) == 0;
            unchanged = same ? unchanged + 1 : 0;
            bitmap = next;
        }
    }
    xcb_free_pixmap(c.X, pixmap);
    return bitmap;
}

}
