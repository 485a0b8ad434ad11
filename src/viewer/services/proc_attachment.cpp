// The view as the processing component sees it.
#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "foundation/geometry/rectangles.h"
#include "io/pixolanio.h"
#include "layers/model/layer_look.h"
#include "layers/records/layer_record.h"
#include "params/io_params.h"
#include "platform/files/streams.h"
#include "processing/component/processed_view.h"
#include "processing/geometry/turning.h"
#include "processing/pixolanproc.h"
#include "viewer/layers/layer_pixels.h"
#include "viewer/layers/layer_scaling.h"
#include "viewer/layers/layer_turning.h"
#include "viewer/layers/layers_undo.h"
#include "viewer/pixolanview.h"
#include "viewer/services/io_layers_file.h"
#include "viewer/services/view_document.h"
#include "viewer/tools/draft_layer.h"

namespace pixolan {

namespace {

// Lets the processing component work on a view: simple questions and commands go straight to the
// view, which this object only refers to and which has to outlive it. Turning, framing and
// resizing take the pixel work as a callback. They measure the current layer first, run the
// callback, and then fit the layer and, if it is the background, the layers above it. Saving and
// loading of layers, records and selections go through streams that have to be read in the order
// they were written; unreadable layers or selections raise.
class TProcessedPixolanView : public TPXProcessedView {
public:
    explicit TProcessedPixolanView(TPixolanView& view) : fView(view) {}

    TPXView* View() override { return &fView; }
    TPXBitmap* GetPXBitmap() override { return fView.GetPXBitmap(); }
    void* SubscribeBitmapChange(std::function<void(bool destroying)> handler) override {
        return fView.SubscribeBitmapChange(std::move(handler));
    }
    void UnsubscribeBitmapChange(void* subscription) override { fView.UnsubscribeBitmapChange(subscription); }
    bool IsBlank() override { return fView.IsEmpty(); }
    void WaitForImageReady() override { fView.WaitForImageReady(); }
    void ImageEdited() override {
        fView.SetUpdateReason(pxurImageEdited);
        fView.UpdateChanged(pxicProcessed);
    }
    void StepBegins() override {
        fView.InteractionList().MakeWay();
        fView.RememberSaved();
    }
    void EndEditing() override { fView.LayersCancelEditor(true); }
    void EndSelecting() override { fView.CloseOpenPolygon(); }
    TControlScope HeldNotices() override { return fView.HeldNotices(); }
    void UndoneOrRedone() override { fView.UpdateChanged(pxicUndone); }
    // Announced like an undone step, whatever the argument says.
    void CalledOff(bool) override { UndoneOrRedone(); }
    // `center` and `radius` count the layer's own pixels. The larger zoom and the larger stretch
    // serve both axes, so that the square also covers a layer that is rotated or stretched
    // unevenly. With a zoom of 200, a stretch of 1.5 and a radius of 4, the reach is 2 * 1.5 * 5 =
    // 15, which repaints 31 x 31 screen pixels.
    void RepaintAround(TPoint center, int radius) override {
        const TPXLayer& layer = *fView.CurrentLayer();
        const auto [x, y] = layer.BitmapToScreen(center);
        const TDPoint stretch = layer.Stretch();
        const int reach = RoundCoordinate(std::max(fView.ZoomX(), fView.ZoomY()) / 100 *
                                          std::max(stretch.X, stretch.Y) * (radius + 1.0));
        fView.UpdateRect({x - reach, y - reach, x + reach + 1, y + reach + 1}, false);
    }
    void SetProgressTask(TPXTask task) override { fView.SetProgressTask(task); }
    TColor Background() override { return InDocument(fView.GetLayer(0), fView.Background()); }
    void SetBackground(TColor color) override { fView.SetBackground(color); }
    void LeaveLegacyBitmap() override { fView.SetLegacyBitmap(false); }
    // Returns false if no document is attached; nothing has been turned then.
    bool RotatePage(int clockwiseQuarters) override {
        if (Document())
            Document()->RotateCurrentPage(clockwiseQuarters);
        return Document() != nullptr;
    }
    // Pixels that aren't square count as well, even if the layer itself doesn't lie among others.
    bool LiesAmongLayers() override { return fView.CurrentLayer()->LiesAmongLayers() || PixelHeight() != 1; }
    // Asks the parameters, as the view's own value follows only when all is done.
    double PixelHeight() override {
        const TIOParams* params = PictureParams();
        return params ? params->PixelHeightOnScreen() : 1;
    }
    void MakePixelsSquare() override {
        fView.MakePixelsSquare();
        if (auto* layer = dynamic_cast<TPXImageLayer*>(fView.CurrentLayer()))
            FixLayerStretch(*layer);
    }
    // All measures are taken before `change`, because it replaces the pixels that they come from.
    // `before` must not be used after it; the layer is asked from `turned` again, and may be gone.
    void TurnPicture(const TPXTurn& turn, const std::function<void()>& change) override {
        // Held until the method returns, so that no notice goes out while the pixels are turned
        // but the layers don't fit them yet.
        const TControlScope silence = HeldNotices();
        const TLayerRef turned(fView, fView.LayersCurrent());
        const TPXLayer& before = *turned.Layer();
        const bool isScaled = !before.IsOriginalSize();
        const TDPoint scale = before.Stretch();
        const TDPoint middle(before.PosXD() + before.WidthD() / 2, before.PosYD() + before.HeightD() / 2);
        const TRect whole = CoveredRect(before);
        // Has to be asked before the change. An empty background has no place of its own to
        // restore, so only the callback runs for it.
        const bool isEmpty = IsEmptyBackground(before);
        change();
        TPXLayer* layer = turned.Layer();
        if (!layer || isEmpty)
            return;
        KeepTurnAsSeen(*layer, turn);
        // A quarter turn exchanges the scales of the two axes.
        const double along = std::cos(DegreesToRadians(turn.Angle)),
                     across = std::sin(DegreesToRadians(turn.Angle));
        // `pixels` is a side after the turn, `own` the former scale of its axis and `other` that
        // of the other axis. A picture of 300 x 100 pixels with the scales 2 and 1 covers 600 x
        // 100. After 90 degrees it has 100 x 300 pixels: the width is 100 * 1 = 100 and the height
        // 300 * 2 = 600.
        const auto scaled = [&](int pixels, double own, double other) {
            return pixels * std::hypot(own * along, other * across);
        };
        const double width = scaled(layer->OriginalWidth(), scale.X, scale.Y),
                     height = scaled(layer->OriginalHeight(), scale.Y, scale.X);
        // The background keeps its top left corner, and other layers keep their middle.
        const bool isBackground = turned.Index() == 0;
        // A layer that wasn't scaled gets 0 for both sides rather than a fixed size, so that it
        // isn't taken for a scaled one later.
        layer->SetBounds(isBackground ? layer->PosXD() : middle.X - width / 2,
                         isBackground ? layer->PosYD() : middle.Y - height / 2, isScaled ? width : 0,
                         isScaled ? height : 0);
        if (isBackground)
            fLayersOnTurned.Follow(turn, whole, CoveredRect(*layer));
    }
    // `corner` is where the frame begins, in pixels of the bitmap before the change. Layers above
    // the background are moved so that this point stays where it was in the picture. If the
    // background is framed, it goes to the origin instead, and the others make up the difference.
    void FramePicture(TDPoint corner, double rotation, const std::function<void()>& change) override {
        const TControlScope silence = HeldNotices();
        const TLayerRef framed(fView, fView.LayersCurrent());
        const TPXLayer& before = *framed.Layer();
        const bool isScaled = !before.IsOriginalSize();
        const TDPoint stretch = before.Stretch();
        // Not const, as a turned frame changes both this point and `whole` below. For a layer at
        // (100, 50) that is cropped from pixel (30, 20), it is (130, 70) at a stretch of 1.
        TDPoint kept = before.BitmapToPicture(corner);
        TRect whole = CoveredRect(before);
        change();
        TPXLayer* layer = framed.Layer();
        if (!layer)
            return;
        if (isScaled)
            layer->SetBounds(layer->PosXD(), layer->PosYD(), stretch.X * layer->OriginalWidth(),
                             stretch.Y * layer->OriginalHeight());
        // The same pixel before and after: `kept` is its old place and `shown` its present one.
        // Their difference is the whole move, however the layer is scaled or rotated.
        if (const TDPoint shown = layer->BitmapToPicture({}); framed.Index() > 0) {
            layer->MoveTo(layer->PosXD() + kept.X - shown.X, layer->PosYD() + kept.Y - shown.Y);
            return;
        }
        // The background moves to the picture's origin. All others move with it, even locked ones. Layers
        // that were within the background are cropped to its new edge.
        layer->MoveTo(0, 0);
        // Has to be asked after the move to the origin. It needn't be (0, 0), since the layer may
        // mirror or rotate its bitmap.
        const TDPoint shown = layer->BitmapToPicture({});
        if (rotation != 0)
            TurnAllWithFrame(*layer, rotation, kept, whole);
        // Comes after the turn, which has changed `kept`. With a frame that begins at (30, 20) and
        // no rotation, this gives -30 and -20, so a layer at (50, 60) goes to (20, 40).
        const int right = RoundCoordinate(shown.X - kept.X), down = RoundCoordinate(shown.Y - kept.Y);
        const TRect now = CoveredRect(*layer);
        TRect former = whole;
        former.Offset(right, down);
        for (int i = 1; i < fView.LayersCount(); ++i) {
            TPXLayer& each = fView.GetLayer(i);
            // Asked before the move, as `whole` is still in the coordinates from before the cut,
            // while `former` is the same place in the new ones.
            const bool wasUponIt = IsUpon(each, whole);
            each.MoveTo(each.PosXD() + right, each.PosYD() + down);
            // Layers beside the picture are cropped too, if the frame reaches into them.
            const TRect framed = Intersection(CoveredRect(each), now);
            // Take a picture that was 400 wide and a layer from 380 to 450 that isn't upon it. A
            // frame that ends at 420 shows the layer from 380 to 420, and the old picture covers
            // that only up to 400, so the condition holds. With an end at 390 it covers all that
            // is shown, and the layer keeps its overhang.
            EndAtPicture(each, wasUponIt || Intersection(framed, former) != framed, now);
        }
    }
    // Other layers follow only if the background was resized. Any other current layer is changed
    // by the callback alone.
    void ResizePicture(const std::function<void()>& change) override {
        const TControlScope silence = HeldNotices();
        const TLayerRef resized(fView, fView.LayersCurrent());
        const TDPoint before(resized.Layer()->Width(), resized.Layer()->Height());
        const TRect whole = CoveredRect(*resized.Layer());
        const bool isEmpty = IsEmptyBackground(*resized.Layer());
        change();
        TPXLayer* layer = resized.Layer();
        if (!layer || resized.Index() != 0 || isEmpty)
            return;
        // The divisors can't come from an empty background, which has returned above. From 1000 x
        // 667 to 500 x 333 the factors differ slightly, but |500 * 667 - 333 * 1000| = 500 is
        // below 1000, so this counts as rounding. 500 x 667 gives 333500 and counts as stretching.
        const double across = layer->Width() / before.X, down = layer->Height() / before.Y;
        // Whether the shorter side is within a pixel of what the longer one's factor gives.
        const bool isRounded =
            std::abs(layer->Width() * before.Y - layer->Height() * before.X) < std::max(before.X, before.Y);
        bool isMeasured = false;
        for (int i = 1; i < fView.LayersCount() && (across != 1 || down != 1); ++i) {
            TPXLayer& each = fView.GetLayer(i);
            // Rulers that show pixels don't count, as their values don't depend on the resolution.
            isMeasured |= each.IsRuler() && each.MeasuredUnits() != pxuPixels;
            const bool wasUponIt = IsUpon(each, whole);
            ScaleLayer(each, across, down, TDPoint(layer->PosX(), layer->PosY()), isRounded);
            if (wasUponIt) // a text may have grown by some pixels
                MoveOnto(CoveredRect(*layer), each, CoveredRect(each));
            EndAtPicture(each, wasUponIt, CoveredRect(*layer));
        }
        // If there are rulers, the resolution follows the size, so that rulers and a microscope's resolution
        // still show true lengths. A picture that was clearly stretched is meant to look stretched.
        if (!isMeasured || std::max(across / down, down / across) >= TIOParams::NoticedPixelHeight)
            return;
        TPXTurns turns = layer->Bitmap()->Turns();
        // Multiplied, not set, so that several resizings add up: doubling and then halving leads
        // back to the former growth.
        turns.DpiGrowth = {turns.DpiGrowth.X * across, turns.DpiGrowth.Y * down};
        layer->Bitmap()->SetTurns(turns);
    }
    TPXDocumentClipboard* DocumentClipboard() override { return Document(); }
    bool Selected() override { return fView.Selected(); }
    TPXMask* SelectionMask() override { return &fView.SelectionMask(); }
    bool HasLayers() override { return true; }
    int LayersCurrent() override { return fView.LayersCurrent(); }
    // An index out of range gives a null identity, not an exception.
    QUuid LayerIdentity(int index) override {
        return index >= 0 && index < fView.LayersCount() ? fView.GetLayer(index).Guid() : QUuid();
    }
    bool HasLayer(const QUuid& guid) override { return FindLayer(fView, guid) != nullptr; }
    // Returns null both for a layer that no longer exists and for one that isn't an image.
    TPXBitmap* LayerBitmap(const QUuid& guid) override {
        TPXLayer* layer = FindLayer(fView, guid);
        return layer && layer->Kind() == pxlkImage ? layer->Bitmap() : nullptr;
    }
    void Deselect() override { fView.Deselect(); }
    std::vector<TPoint> SelectionPolygon() override { return fView.PolySelPoints(); }
    void SaveSelection(TStream& stream) override { fView.SaveSelectionToStream(stream); }
    void LoadSelection(TStream& stream) override {
        if (!fView.LoadSelectionFromStream(stream))
            TPXLayerRecord::RaiseCorrupt();
    }
    // While a draft layer exists, the selection that it has kept from before is saved in place of
    // the view's present one.
    QByteArray SaveSelected() override {
        const TDraftLayer* draft = FindDraft(fView);
        return draft ? draft->SelectedBefore() : fView.SaveSelected();
    }
    void LoadSelected(const QByteArray& selected) override { fView.LoadSelected(selected); }
    void SaveLayerRecords(TStream& stream) override { stream.WriteBytes(pixolan::SaveLayerRecords(fView)); }
    // Takes everything up to the end of the stream, so the records have to be the last part in it.
    // `loadMore` runs only once they are loaded.
    void LoadLayerRecords(TStream& stream, const std::function<void()>& loadMore) override {
        pixolan::LoadLayerRecords(fView, stream.ReadBytes(stream.Size() - stream.Position()));
        if (loadMore)
            loadMore();
    }
    // `LoadLayers` reads the same three parts in this order: resolution, unit, layers. Without
    // parameters the resolution is written as zero, which `LoadLayers` takes as none to restore.
    void SaveLayers(TStream& stream) override {
        const TIOParams* params = PictureParams();
        stream.WriteValue(params ? TDPoint(params->ExactDpiX(), params->ExactDpiY()) : TDPoint());
        stream.WriteValue(params ? params->EXIF_ResolutionUnit : 0);
        fView.LayersSaveToStream(stream, Uncompressed, false, false, false, false, {}, MemoryLayerVersion);
    }
    void LoadLayers(TStream& stream, int operation) override {
        const auto dpi = stream.ReadValue<TDPoint>();
        const auto unit = stream.ReadValue<int>();
        // The size before the load tells whether the step had changed the number of pixels.
        // Undoing a crop does, so the resolution comes back too; after undoing a step that kept
        // the size, the present resolution usually stays.
        const TSize before = PictureSize();
        if (!LoadLayersKeepingParams(fView, stream, false))
            TPXLayerRecord::RaiseCorrupt();
        // A resolution is restored with the pixels that it counts; that of an X-ray restores itself. Without
        // a background picture it counts the pixels of all layers, whose number changes only with the
        // resolution.
        const bool countsOthers =
            PictureSize() != before || (operation == pxopResample && IsEmptyBackground(fView.GetLayer(0)));
        if (TIOParams* params = PictureParams();
            params && dpi != TDPoint() && countsOthers && !params->HasDICOM_PixelSpacing()) {
            params->SetExactDpi(dpi.X, dpi.Y);
            params->EXIF_ResolutionUnit = unit;
        }
    }

private:
    static constexpr int Uncompressed = -2;

    // Turns all layers as if the picture were first turned about the frame's middle, and then cut. `cut` is
    // the layer after the cut, `corner` is where the frame begins in the picture, and `whole` is the
    // picture's place.
    void TurnAllWithFrame(const TPXLayer& cut, double rotation, TDPoint& corner, TRect& whole) {
        const TDPoint begin = cut.BitmapToPicture({}),
                      center = cut.BitmapToPicture({cut.OriginalWidth() / 2.0, cut.OriginalHeight() / 2.0});
        // The frame's middle in the coordinates of the uncut picture: the way from the cut layer's
        // first pixel to its middle, added to the frame's corner.
        const TDPoint pivot(corner.X + center.X - begin.X, corner.Y + center.Y - begin.Y);
        const double angle = cut.Flip() == fdNone ? -rotation : rotation;
        // Where the middle of the whole picture goes when it is turned about the frame's middle.
        const TDPoint middle = RotateDPointXY(
            {(whole.Left + whole.Right) / 2.0, (whole.Top + whole.Bottom) / 2.0}, pivot, angle);
        const TSize size = CalcRotatedExtent(whole.Width(), whole.Height(), angle);
        const TRect turned{0, 0, size.Width, size.Height};
        fLayersOnTurned.Follow({.Angle = angle}, whole, turned);
        // Moves the corner into coordinates that begin at the turned picture's top left. A picture
        // of 400 x 200 is turned by 90 degrees about (100, 100), and its middle (200, 100) goes to
        // (100, 200). The new size is 200 x 400, so a corner at (50, 60) becomes (50 + 100 - 100,
        // 60 + 200 - 200) and stays there.
        corner = {corner.X + size.Width / 2.0 - middle.X, corner.Y + size.Height / 2.0 - middle.Y};
        whole = turned;
    }

    TSize PictureSize() {
        const TPXBitmap& picture = *fView.GetLayer(0).Bitmap();
        return {picture.Width(), picture.Height()};
    }
    TIOParams* PictureParams() { return fView.IO().ParamsOf(*fView.GetLayer(0).Bitmap()); }

    // Moves the layer so that `part` of it lies on the picture, as far as there is room.
    static void MoveOnto(const TRect& picture, TPXLayer& layer, const TRect& part) {
        const TDPoint way = ShiftInto(part, picture);
        layer.MoveTo(layer.PosXD() + way.X, layer.PosYD() + way.Y);
    }

    // The layer's pixels have been turned, but the layer itself still turns and mirrors them. This adapts its
    // rotation, so that the picture on the screen turns as requested.
    static void KeepTurnAsSeen(TPXLayer& layer, const TPXTurn& turn) {
        // Mirroring along both axes is a half turn and keeps the sense of rotation; only a single
        // one reverses it. In a mirrored layer, turned pixels appear to turn the other way, hence
        // twice the angle: a rotation of 30 stays 30 after a quarter turn without mirroring, but
        // becomes -150 with it.
        const bool isMirrored = turn.FlipHorizontal != turn.FlipVertical;
        layer.SetRotate((isMirrored ? -layer.Rotate() : layer.Rotate()) -
                        (layer.Flip() == fdNone ? 0 : 2 * turn.Angle));
    }

    // Unchecked cast: whatever is attached to the view there has to be a `TPXViewDocument`. Null
    // stays null.
    TPXViewDocument* Document() { return static_cast<TPXViewDocument*>(fView.AttachedPdfViewer()); }

    TPixolanView& fView;
    // Has to be declared after `fView`, as members are initialised in this order.
    TLayersOnTurned fLayersOnTurned{fView};
};

}

// Null detaches the present view. A view of another kind raises before `AttachView` is reached, so
// the former attachment stays.
void TPixolanProc::SetAttachedPixolan(TPXView* view) {
    auto* viewer = dynamic_cast<TPixolanView*>(view);
    if (view && !viewer)
        throw EPXException(
            QStringLiteral("Only a view of one picture can be attached: a grid has a Proc of its own"));
    AttachView(viewer ? std::make_unique<TProcessedPixolanView>(*viewer) : nullptr);
}

}
