// Saving, loading, moving and resetting everything that a view holds.
#include <cmath>

#include "io/picture/picture_facts.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "platform/files/files.h"
#include "processing/pixolanproc.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/stored_selection.h"

namespace pixolan {

namespace {

constexpr QByteArrayView Magic = "PIXOLANVIEWSTATE";
// ReadSettings decides by this number which fields a stream has. A new field needs a higher
// version, and a branch at the place where SaveState writes it.
constexpr int32_t Version = 86;

// The part of the stream between the selection and the layers. A number that doesn't belong to its
// enumeration leaves the default.
struct TStoredSettings {
    // The zoom without the shape of the picture's pixels, which LoadState multiplies in again.
    TDPoint Zoom;
    TPoint View;
    bool LegacyBitmap = false;
    TPXHAlign HorizAlignment = pxhCenter;
    TPXVAlign VertAlignment = pxvCenter;
    TResampleFilter ZoomFilter = rfNone;
    TPXBackgroundStyle BackgroundStyle = pxbsSolid;
    TPXGridKind GridKind = pxdgNone;
    bool AutoStretch = false;
    bool AutoShrink = false;
    TPXSelectionOptions SelectionOptions;
    TMouseMode Mouse;
    bool ScrollBarsAlwaysVisible = false;
    bool EnableAlphaChannel = true;
    TScrollStyle ScrollBars = ssBoth;
    // Empty for streams up to version 3; the view then keeps its own options.
    std::optional<TPXDisplayOptions> DisplayOptions;
};

// Reads the values in the order in which SaveState writes them. Each one must be consumed even if
// it is not used, or all that follow, the layers included, would be read from the wrong place.
TStoredSettings ReadSettings(TStream& stream, int version) {
    const auto flag = [&] { return stream.ReadValue<uint8_t>() != 0; };
    const auto ordinal = [&]<typename E>(E& value, E last) {
        if (const uint8_t stored = stream.ReadValue<uint8_t>(); stored <= last)
            value = E(stored);
    };
    // Keeps the bits 0 to `last` and drops unknown ones: a last member of 2 gives the mask (2 <<
    // 2) - 1 = 7. For 63 the shift leaves 0, and subtracting 1 sets all 64 bits.
    const auto set = [&]<typename E, typename Bits>(TSet<E, Bits>& value, E last) {
        value = value.FromBits(Bits(stream.ReadValue<Bits>() & ((uint64_t(2) << last) - 1)));
    };
    TStoredSettings settings;
    settings.Zoom = stream.ReadValue<TDPoint>();
    settings.View = stream.ReadValue<TPoint>();
    settings.LegacyBitmap = flag();
    if (version >= 2) {
        ordinal(settings.HorizAlignment, pxhRight);
        ordinal(settings.VertAlignment, pxvBottom);
    } else if (!flag()) {
        // Version 1 has one flag for both directions: set means centred, which is the default, and
        // clear means the top left corner.
        settings.HorizAlignment = pxhLeft;
        settings.VertAlignment = pxvTop;
    }
    ordinal(settings.ZoomFilter, rfWICCubicHQ);
    ordinal(settings.BackgroundStyle, pxbsMetal);
    // Up to version 2, a number above pxdgNone is read but leaves the default.
    ordinal(settings.GridKind, version > 2 ? pxdgAuto : pxdgNone);
    // The version is tested first, so that newer streams, which lack this byte, don't lose the
    // next one.
    const bool autoFit = version < 86 && flag();
    // flag() must stand on the left: after a set autoFit, the other order would skip the call and
    // leave its byte unread.
    settings.AutoStretch = flag() || autoFit;
    settings.AutoShrink = flag() || autoFit;
    set(settings.SelectionOptions, pxsoSelectOnlyImageLayers);
    set(settings.Mouse.General, miSpaceBarToScroll);
    if (version >= 86)
        set(settings.Mouse.Layers, mlEditLayerPoints);
    settings.ScrollBarsAlwaysVisible = flag();
    settings.EnableAlphaChannel = flag();
    ordinal(settings.ScrollBars, ssBoth);
    if (version > 3)
        set(settings.DisplayOptions.emplace(), pxdoPaintWhenOffScreen);
    // The layers follow directly after these sizes, so they have to be read although they are
    // dropped.
    stream.ReadValue<std::array<TSize, 2>>(); // sizes of client area and control, which keeps its own
    return settings;
}

}

// The types of the values written here fix the layout of the stream. Another type or order for a
// field needs a matching change in ReadSettings.
void TPixolanView::SaveState(TStream& stream) {
    stream.WriteBytes(Magic.toByteArray());
    stream.WriteValue(Version);
    SaveSelectionToStream(stream);
    // A zoom of 200 with a shape of 2 is stored as 100, and LoadState multiplies it by the shape
    // of the picture it has loaded.
    const TDPoint shape = PixelShape();
    // The fold over the comma operator writes the arguments from left to right.
    [&](auto... values) {
        (stream.WriteValue(values), ...);
    }(fZoomX / shape.X, fZoomY / shape.Y, fViewX, fViewY, fLegacyBitmap, fImageHorizAlignment,
      fImageVertAlignment, fZoomFilter, fBackgroundStyle, fDisplayGridKind, fAutoStretch, fAutoShrink,
      fSelectionOptions, fMouseInteractGeneral, fMouseInteractLayers, fScrollBarsAlwaysVisible,
      fEnableAlphaChannel, fScrollBars, DisplayOptions, ViewClientSize(), TSize{Width(), Height()});
    LayersSaveToStream(stream, -1, false, false, false, false, {});
}

void TPixolanView::SaveState(const QString& fileName) {
    TFileReplacement file(fileName);
    SaveState(file.Stream());
    // An exception while writing leaves the function before this commit.
    file.Commit();
}

// The view changes only when the layers, which come last, have been read.
bool TPixolanView::LoadState(TStream& stream) {
    const QByteArray magic = stream.ReadBytes(Magic.size());
    int32_t version = 0;
    // A stream that ends too early, or starts with something else, is refused before the view is
    // touched.
    if (!stream.TryReadValue(version) || magic != Magic || version <= 0)
        return false;
    // The selection comes before the layers in the stream, but is applied only after they have
    // been loaded.
    const std::unique_ptr<TStoredSelection> selection = ReadSelection(stream);
    if (!selection)
        return false;
    const TStoredSettings settings = ReadSettings(stream, version);
    const TControlScope lock = LockedPaint();
    if (!LayersLoadFromStream(stream, false))
        return false;
    IO().Params().SetEXIF_Orientation(1); // the pixels were saved as they were shown

    SetLegacyBitmap(settings.LegacyBitmap);
    SetImageHorizAlignment(settings.HorizAlignment);
    SetImageVertAlignment(settings.VertAlignment);
    SetScrollBars(settings.ScrollBars);
    SetScrollBarsAlwaysVisible(settings.ScrollBarsAlwaysVisible);
    // Automatic fitting is off while the stored zoom is set, so that it can't replace it. The
    // stored flags are set further down.
    fAutoStretch = fAutoShrink = false;
    // The shape is asked for only now, as it must be that of the loaded picture.
    const TDPoint shape = PixelShape();
    SetZoomX(std::isfinite(settings.Zoom.X) ? settings.Zoom.X * shape.X : 0);
    SetZoomY(std::isfinite(settings.Zoom.Y) ? settings.Zoom.Y * shape.Y : 0);
    // The position counts zoomed pixels, so the zoom has to be set before it.
    SetViewXY(settings.View.X, settings.View.Y);
    SetZoomFilter(settings.ZoomFilter);
    SetBackgroundStyle(settings.BackgroundStyle);
    SetDisplayGridKind(settings.GridKind);
    SetAutoStretch(settings.AutoStretch);
    SetAutoShrink(settings.AutoShrink);
    SetSelectionOptions(settings.SelectionOptions);
    SetEnableAlphaChannel(settings.EnableAlphaChannel);
    DisplayOptions = settings.DisplayOptions.value_or(DisplayOptions);
    TakeSelection(*selection, pxrsMoveToAdapt);
    // The old layer modes go first, so that the stored general modes are not set beside them.
    SetMouseInteractLayers({});
    SetMouseInteractGeneral(settings.Mouse.General);
    SetMouseInteractLayers(settings.Mouse.Layers);
    return true;
}

bool TPixolanView::LoadState(const QString& fileName) {
    TFileStream file(fileName, fmOpenRead);
    return LoadState(file);
}

void TPixolanView::ResetState() {
    const TControlScope lock = LockedUpdate();
    // Playing stops first, or the timer could later ask for another frame in the emptied view.
    SetPlaying(false);
    Deselect();
    LayersClear(true);
    Blank();
    IO().Params().SetDefaultParams();
    SetZoom(100);
    SetViewXY(0, 0);
    SetCenter(true);
    // Steps are forgotten after the clearing above, so that any it has saved go too.
    Proc().ForgetSteps();
    if (!fLegacyBitmap)
        fPXBitmap->SetLocation(pxMemory);
    // This comes last, as the calls above may mark the picture as modified.
    SetModified(false);
}

// Hands the layers themselves to the destination instead of copying them. This view is left with a
// new background layer, and the undo steps of both are lost.
void TPixolanView::MoveContentTo(TPixolanView& destination) {
    if (&destination == this)
        return;
    for (TPixolanView* view : {this, &destination}) {
        view->WaitForImageReady();
        view->LayersCancelEditor(view == this);
        // The undo steps lead back to what is no longer there.
        view->Proc().ForgetSteps();
    }
    // A navigator has only borrowed its picture.
    for (TPixolanView* view : {this, &destination})
        if (TPixolanView* source = view->fNavigatorSource) {
            // SetNavigator(nullptr) takes the borrowed bitmap back, so the picture is copied
            // before that and then put into the view's own bitmap.
            const TPXBitmap shown(*view->fPXBitmap);
            source->SetNavigator(nullptr);
            view->fPXBitmap->Assign(shown);
        }
    // The facts must be handed over before ForgetFile clears them here.
    TPictureFacts(IO()).GiveTo(destination.IO());
    ForgetFile(IO());
    const TControlScope ownLock = LockedUpdate(), otherLock = destination.LockedUpdate();
    // The inner exchange empties this view's stack and the outer one puts it into the destination.
    // The destination's old layers live on in `gone` until its StackChanged has run.
    const TLayers gone = std::exchange(destination.fLayers, std::exchange(fLayers, {}));
    // Other methods ask for LayerAt(0), so the emptied stack gets a background at once.
    fLayers.push_back(CreateBackgroundLayer());
    for (const std::shared_ptr<TPXLayer>& layer : destination.fLayers) {
        layer->SetOwner(&destination);
        // A bitmap that still named this view as its owner would refer to the wrong view after the
        // move.
        if (layer->Kind() == pxlkImage && layer->Bitmap()->Owner() == this)
            layer->Bitmap()->SetOwner(nullptr);
    }
    destination.fImageHasContent = std::exchange(fImageHasContent, false);
    // Neither view may be seen with the other's index. The destination must also follow when a handler
    // destroys this view.
    destination.fLayersCurrent = 0;
    const TControlScope follow = destination.AtEnd([&] { destination.StackChanged(0, true); });
    // This view follows first. The destination's call runs when `follow` is destroyed, which also
    // happens if this one raises.
    StackChanged(0, true);
}

}
