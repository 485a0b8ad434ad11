// New layers.
#include <algorithm>

#include "foundation/colors/color_spaces.h"
#include "foundation/pxwords.h"
#include "io/picture/square_pixels.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "params/io_params.h"
#include "processing/pixolanproc.h"
#include "viewer/layers/layer_captions.h"
#include "viewer/layers/layers_undo.h"
#include "viewer/pixolanview.h"
#include "viewer/services/view_document.h"

namespace pixolan {

namespace {

// Makes a set-up for any layer from one for a certain kind.
template <typename TKind, typename SetUp>
auto As(SetUp setUp) {
    // The cast is unchecked, so TKind must be the class that belongs to the kind wanted in the
    // same call. The set-up is stored by copy, but whatever it captures by reference has to live
    // until the insertion is over.
    return [setUp](TPXLayer& layer) { setUp(static_cast<TKind&>(layer)); };
}

// clNone and a width of 0 or less mean "leave it", so the layer keeps what it got from
// fLayerDefaults, which InsertLayer applies before the set-up runs.
void SetColors(TPXLayer& layer, TColor lineColor, int lineWidth, TColor fillColor) {
    if (lineColor != clNone)
        layer.SetBorderColor(lineColor);
    if (lineWidth > 0)
        layer.SetBorderWidth(lineWidth);
    if (fillColor != clNone)
        layer.SetFillColor(fillColor);
}

// Serves callers that set DoCopyBitmap to false. The source is changed by this, its settings
// included, so they must not count on its former content afterwards.
std::unique_ptr<TPXBitmap> TakeOut(TPXBitmap& source) {
    auto bitmap = std::make_unique<TPXBitmap>();
    source.SwitchTo(*bitmap);
    bitmap->SwapSettings(source);
    return bitmap;
}

}

// The common way to insert a layer

// Returns null for an empty bitmap.
std::unique_ptr<TPXLayer> TPixolanView::CreateLayerFor(const TNewLayer& wanted) {
    TSize size{wanted.Width, wanted.Height};
    std::unique_ptr<TPXLayer> layer;
    // Rests on pxlkAngle being the highest kind: one added after it in the enumeration would be
    // refused here.
    if (wanted.Kind > pxlkAngle) {
        throw EPXException(QStringLiteral("Layer insertion error - Invalid Type: %1").arg(int(wanted.Kind)));
    } else if (wanted.Kind != pxlkImage) {
        layer = CreateLayer(wanted.Kind, this);
    } else if (wanted.SrcBitmap) {
        auto bitmap =
            wanted.DoCopyBitmap ? std::make_unique<TPXBitmap>(*wanted.SrcBitmap) : TakeOut(*wanted.SrcBitmap);
        // On null, InsertLayer returns -1 before it has begun an undo step. The test also keeps a
        // zero side out of the divisions below.
        if (bitmap->Width() < 1 || bitmap->Height() < 1)
            return nullptr;
        BringToDocumentColors(*bitmap);
        // A single given side determines the other in proportion: for a bitmap of 400 x 200,
        // Height 100 without a Width gives 400 * 100 / 200 = 200. With neither side given, both
        // stay unset and the layer keeps the size it was created with.
        if (size.Width <= 0 && size.Height > 0)
            size.Width = RoundCoordinate(double(bitmap->Width()) * size.Height / bitmap->Height());
        if (size.Height <= 0 && size.Width > 0)
            size.Height = RoundCoordinate(double(bitmap->Height()) * size.Width / bitmap->Width());
        layer = std::make_unique<TPXImageLayer>(this, std::move(bitmap));
    } else {
        // Both sides are needed to create the sheet in the wanted size. If only one is given, the
        // sheet starts from the document's picture or its measures, and the setters at the end
        // apply that one side. Whatever pixels it starts with are painted over by Fill.
        if (size.Width > 0 && size.Height > 0)
            layer = std::make_unique<TPXImageLayer>(this, size.Width, size.Height);
        else if (fPXBitmapValid)
            layer = std::make_unique<TPXImageLayer>(this, fPXBitmap);
        else
            layer = std::make_unique<TPXImageLayer>(this, PXBitmap_Width(), PXBitmap_Height());
        layer->Bitmap()->Fill(double(ColorToRGB(InDocument(LayerAt(0), fBackground))));
    }
    if (size.Width > 0)
        layer->SetWidth(size.Width);
    if (size.Height > 0)
        layer->SetHeight(size.Height);
    return layer;
}

// Puts each new layer a little further down and right, as long as it is on the picture there and can be seen.
void TPixolanView::CascadeLayer(TPXLayer& layer) {
    // The room is what the window and the picture leave beside the layer, taking the tightest
    // direction. The factors turn window pixels into picture pixels, so zooming in leaves less
    // room.
    constexpr int Step = 40, Margin = 50;
    const TSize client = ViewClientSize();
    double room =
        std::min(client.Width * f100DZoomX - layer.Width(), client.Height * f100DZoomY - layer.Height());
    if (const TPXLayer& picture = LayerAt(0); !IsEmptyBackground(picture))
        room = std::min(
            {room, double(picture.Width()) - layer.Width(), double(picture.Height()) - layer.Height()});
    // With 90 or less, even the first step would leave a margin of less than 50. The layer then
    // stays where it is, and the cascade does not advance.
    if (room <= Step + Margin)
        return;
    // With a room of 400, the positions run 40, 80 and so on up to 320. As 320 + 40 + 50 exceeds
    // 400, the next layer starts again at 40.
    fNextLayerPosition = fNextLayerPosition + Step + Margin > room ? Step : fNextLayerPosition + Step;
    layer.SetPosX(fNextLayerPosition);
    layer.SetPosY(fNextLayerPosition);
}

// Undo finds layers by their identity, so a layer that is inserted a second time needs a new one.
void TPixolanView::GiveOwnIdentity(TPXLayer& newcomer) {
    // The newcomer is not in fLayers yet, so it cannot be found equal to itself. InsertLayer calls
    // this after the set-up, which may have changed the identity by assigning another layer.
    if (std::any_of(fLayers.begin(), fLayers.end(),
                    [&](const auto& layer) { return layer->Guid() == newcomer.Guid(); }))
        newcomer.SetGuid(QUuid::createUuid());
}

// The layer is complete before it joins the stack, so that a failure leaves the stack as it was.
int TPixolanView::InsertLayer(int position, const TNewLayer& wanted, const TLayerSetUp& setUp) {
    WaitForImageReady();
    std::unique_ptr<TPXLayer> layer = CreateLayerFor(wanted);
    if (!layer)
        return -1;
    // The text that a new layer brings along must be noted here, before the defaults or the set-up
    // can replace it.
    if (const auto* text = dynamic_cast<const TPXTextLayer*>(layer.get()); text && !text->Text().isEmpty())
        fTextPlaceholder = text->Text();
    // A -1 in either direction hands both over to the cascade: PosX 10 with PosY -1 does not keep
    // the 10.
    const bool choosesPlace = wanted.PosX == -1 || wanted.PosY == -1;
    if (choosesPlace) {
        CascadeLayer(*layer);
    } else {
        layer->SetPosX(wanted.PosX);
        layer->SetPosY(wanted.PosY);
    }
    // The defaults come before the set-up, so that what a caller asks for explicitly wins over
    // them.
    if (wanted.AssignDefaults && !fLayerDefaults.isEmpty())
        layer->SetProperties(fLayerDefaults);
    if (setUp)
        setUp(*layer);
    GiveOwnIdentity(*layer);
    TPixolanProc::TUnfinished insertion =
        BeginLayersChange(*this, wanted.DoSaveUndo, NewLayerCaption(wanted.Kind), pxuObjectsAndLayers,
                          NewLayerOperation(wanted.Kind));
    // A blank sheet takes the document's pixel height whatever was wanted, and for a picture 0
    // means the same. The value is read before MakePixelsSquare, which may change fPixelHeight.
    const bool isNewSheet = wanted.Kind == pxlkImage && !wanted.SrcBitmap;
    const double pixelHeight = isNewSheet || wanted.PixelHeight == 0 ? fPixelHeight : wanted.PixelHeight;
    if (choosesPlace)
        MakePixelsSquare(wanted.Fax);
    // If the document had a pixel height of 2 and has just become square, pixelHeight is still 2
    // here, and the new bitmap is enlarged to match. In a document whose pixels are not square,
    // the bitmap stays as it is.
    if (pixelHeight != 1 && fPixelHeight == 1)
        EnlargeToSquarePixels(*layer->Bitmap(), pixelHeight);

    // Checked only now, because handlers may have changed the stack while the undo step was begun.
    // An index outside the stack means on top.
    if (!IsLayerIndex(position))
        position = LayersCount();
    // Nothing comes between a layer and its mask, and only a picture lies at the bottom.
    const auto splitsMask = [&] {
        return IsLayerIndex(position) && LayerAt(position).IsMask() && !layer->IsMask();
    };
    // One step down is enough, as a mask lies directly above its layer. With a picture at 0, a
    // shape at 1 and its mask at 2, a layer wanted at 2 goes to 1, below the pair.
    if (position > 0 && splitsMask())
        --position;
    // Here the search goes upwards, as there is no place below the bottom picture. If that picture
    // has a mask at 1, a text layer wanted at 0 or 1 ends up at 2.
    if (position == 0 && (layer->Kind() != pxlkImage || layer->IsMask()))
        for (position = 1; splitsMask();)
            ++position;
    if (position == 0) // the document's resolution stays
        layer->Bitmap()->SetTurns(LayerAt(0).Bitmap()->Turns());
    // Committed once the layer and its position are settled. An exception before this point leaves
    // the insertion uncommitted and fLayers without the newcomer.
    insertion.Commit();
    fLayers.insert(fLayers.begin() + position, std::move(layer));
    // The edited layer moves up by one if the newcomer goes in at or below it. A value of -1, for
    // no editing, fails the first test, and values from FirstPdfObject on are not positions in the
    // stack.
    if (position <= fTextEditingLayer && fTextEditingLayer < FirstPdfObject)
        ++fTextEditingLayer;
    LayersWillChange();
    // Without SelLayer the same layer stays current: if it was at 3, inserting at 2 makes it 4,
    // while inserting at 5 leaves it at 3.
    StackChanged(wanted.SelLayer ? position : fLayersCurrent + (position <= fLayersCurrent), true);
    Update();
    return position;
}

// Unlike InsertLayerAndTell, this keeps the caller's DoSaveUndo and does not call DoNewLayer.
int TPixolanView::LayersInsertEx(int position, const TNewLayer& wanted) {
    return InsertLayer(position, wanted, {});
}

int TPixolanView::LayersAddEx(const TNewLayer& wanted) {
    // An empty bitmap gives -1, which passes the check below and is returned without an exception.
    const int index = LayersInsertEx(LayersCount(), wanted);
    if (index >= LayersCount())
        throw EPXException(QStringLiteral("Failed to add layer #%1").arg(index));
    return index;
}

int TPixolanView::InsertLayerAndTell(int position, TPXLayerOption who, TNewLayer wanted,
                                     const TLayerSetUp& setUp) {
    // Replaces whatever the caller put into DoSaveUndo, in this function's own copy of the wishes.
    wanted.DoSaveUndo = WantsLayersUndo(who);
    const int index = InsertLayer(position, wanted, setUp);
    if (IsLayerIndex(index)) // a handler may have removed it
        DoNewLayer(index, wanted.Kind);
    return index;
}

// Any kind

int TPixolanView::LayersInsert(int position, TPXLayerKind kind, int posX, int posY, int width, int height) {
    return InsertLayerAndTell(position, loAutoUndoChangesByCode, {kind, posX, posY, width, height});
}

int TPixolanView::LayersInsert(int position, TPXLayerKind kind, const TRect& rect) {
    // A rectangle whose left or top is -1 is placed by the cascade, since InsertLayer reads -1 as
    // "no position given".
    return LayersInsert(position, kind, rect.Left, rect.Top, rect.Width(), rect.Height());
}

int TPixolanView::LayersInsert(int position, TPXLayer& source, int posX, int posY, int width, int height) {
    // The position 0, 0 and the size 1 x 1 are only a start that avoids the cascade; Assign brings
    // the real values. After it, a negative position or a size below 1 keeps what the source has.
    return InsertLayerAndTell(position, loAutoUndoChangesByCode, {source.Kind(), 0, 0, 1, 1},
                              [&](TPXLayer& layer) {
                                  layer.Assign(source);
                                  if (posX >= 0)
                                      layer.SetPosX(posX);
                                  if (posY >= 0)
                                      layer.SetPosY(posY);
                                  if (width > 0)
                                      layer.SetWidth(width);
                                  if (height > 0)
                                      layer.SetHeight(height);
                              });
}

// Pictures

int TPixolanView::LayersInsert(int position, TPXBitmap& bitmap, int posX, int posY, int width, int height,
                               bool doCopy) {
    return InsertLayerAndTell(position, loAutoUndoChangesByCode,
                              {pxlkImage, posX, posY, width, height, &bitmap, doCopy});
}

int TPixolanView::LayersInsert(int position, int width, int height, TPXPixelFormat format, int posX,
                               int posY) {
    // At least 1 x 1, because CreateLayerFor gives null for an empty bitmap and nothing would be
    // inserted.
    TPXBitmap bitmap(std::max(width, 1), std::max(height, 1), px24RGB, clWhite);
    bitmap.SetPixelFormat(format);
    return InsertLayerAndTell(
        position, loAutoUndoChangesByCode,
        {.PosX = posX, .PosY = posY, .SrcBitmap = &bitmap, .DoCopyBitmap = false, .PixelHeight = 0});
}

int TPixolanView::LayersInsert(int position, const QString& fileName, int posX, int posY, int width,
                               int height) {
    TPXBitmap bitmap;
    TIOParams params;
    // A failed reading ends here, before there is an undo step or an event.
    if (!ReadFromElsewhere(fileName, bitmap, params))
        return -1;
    return InsertLayerAndTell(position, loAutoUndoChangesByCode,
                              {.PosX = posX,
                               .PosY = posY,
                               .Width = width,
                               .Height = height,
                               .SrcBitmap = &bitmap,
                               .DoCopyBitmap = false,
                               .PixelHeight = params.PixelHeightOnScreen()});
}

// Figures and text

int TPixolanView::LayersInsert(int position, TPoint start, TPoint end, TColor lineColor, int lineWidth) {
    // The position 0, 0 keeps the cascade away, which would also call MakePixelsSquare. The end
    // points then decide where the line lies.
    return InsertLayerAndTell(position, loAutoUndoChangesByCode, {pxlkLine, 0, 0},
                              As<TPXLineLayer>([&](TPXLineLayer& line) {
                                  line.SetPoints(start.X, start.Y, end.X, end.Y);
                                  if (lineColor != clNone)
                                      line.SetLineColor(lineColor);
                                  if (lineWidth > 0)
                                      line.SetLineWidth(lineWidth);
                              }));
}

int TPixolanView::LayersInsert(int position, std::span<const TPoint> points, bool closePolygon,
                               TColor lineColor, int lineWidth, TColor fillColor) {
    return InsertLayerAndTell(position, loAutoUndoChangesByCode, {pxlkPolyline, 0, 0},
                              As<TPXPolylineLayer>([&](TPXPolylineLayer& polyline) {
                                  polyline.SetPoints(points, closePolygon, pxpbBitmap);
                                  SetColors(polyline, lineColor, lineWidth, fillColor);
                              }));
}

int TPixolanView::LayersInsert(int position, std::span<const int> coordinates, bool closePolygon,
                               TColor lineColor, int lineWidth, TColor fillColor) {
    return InsertLayerAndTell(position, loAutoUndoChangesByCode, {pxlkPolyline, 0, 0},
                              As<TPXPolylineLayer>([&](TPXPolylineLayer& polyline) {
                                  polyline.SetPoints(coordinates, closePolygon, pxpbBitmap);
                                  SetColors(polyline, lineColor, lineWidth, fillColor);
                              }));
}

int TPixolanView::LayersInsert(int position, TPXShape shape, int posX, int posY, int width, int height) {
    return InsertLayerAndTell(position, loAutoUndoChangesByCode, {pxlkShape, posX, posY, width, height},
                              As<TPXShapeLayer>([&](TPXShapeLayer& layer) { layer.SetShape(shape); }));
}

int TPixolanView::LayersInsert(int position, TPXShape shape, const TRect& rect, TColor borderColor,
                               int borderWidth, TColor fillColor) {
    return InsertLayerAndTell(position, loAutoUndoChangesByCode, {pxlkShape, 0, 0},
                              As<TPXShapeLayer>([&](TPXShapeLayer& layer) {
                                  layer.SetShape(shape);
                                  layer.SetLayerRect(rect);
                                  // Set without the tests of SetColors, so clNone and a width of 0
                                  // reach the layer as values instead of leaving its defaults.
                                  layer.SetBorderColor(borderColor);
                                  layer.SetBorderWidth(borderWidth);
                                  layer.SetFillColor(fillColor);
                              }));
}

int TPixolanView::LayersInsert(int position, const QString& text, int fontSize, TColor fontColor,
                               const QString& fontName, TFontStyles fontStyle, int posX, int posY) {
    const TPXLayer* made = nullptr;
    TSize fitted;
    const auto setUp = [&](TPXTextLayer& layer) {
        layer.SetText(text);
        TFont& font = *layer.Font();
        if (!fontName.isEmpty())
            font.SetName(fontName);
        if (fontSize > 0)
            font.SetSize(fontSize);
        if (fontColor != clNone)
            font.SetColor(fontColor);
        if (!fontStyle.IsEmpty())
            font.SetStyle(fontStyle);
        // Comes after the text and the font, as the box is measured from both.
        layer.SizeToText();
        // Lets the code after the event tell whether the layer at the index is still this one with
        // its fitted box. The address is compared before it is followed, since a handler may have
        // removed the layer.
        made = &layer;
        fitted = {layer.Width(), layer.Height()};
    };
    const int index = InsertLayerAndTell(position, loAutoUndoChangesByCode, {pxlkText, posX, posY},
                                         As<TPXTextLayer>(setUp));
    // A handler may have changed the font and not the box.
    if (IsLayerIndex(index) && &LayerAt(index) == made && made->Width() == fitted.Width &&
        made->Height() == fitted.Height)
        static_cast<TPXTextLayer&>(LayerAt(index)).SizeToText();
    return index;
}

// Masks

int TPixolanView::LayersInsert(int position, const TGradientMask& mask, int posX, int posY, int width,
                               int height) {
    // The layer that the mask will lie on. In a stack of three, position 2 means layer 1, position
    // 0 means layer 0, and an index outside the stack means the top layer, 2.
    const TRect below =
        LayerAt(IsLayerIndex(position) ? std::max(position - 1, 0) : LayersCount() - 1).LayerRect();
    // Each value falls back on its own. Over a layer at 10, 20 with 300 x 200 pixels, posX -1,
    // posY 50, width 0 and height 80 give a box at 10, 50 with 300 x 80.
    const TRect box = Bounds(posX == -1 ? below.Left : posX, posY == -1 ? below.Top : posY,
                             width < 1 ? below.Width() : width, height < 1 ? below.Height() : height);
    const auto grey = [](int opacity) {
        // Clamped before it is narrowed to a byte, where 300 would otherwise wrap round to 44.
        const auto level = uint8_t(std::clamp(opacity, 0, 255));
        return CreateColorRGB(level, level, level);
    };
    return InsertLayerAndTell(
        position, loAutoUndoChangesByCode, {pxlkShape, 0, 0}, As<TPXShapeLayer>([&](TPXShapeLayer& layer) {
            layer.SetShape(mask.Shape);
            layer.SetLayerRect(box);
            layer.SetFillGradient(mask.Gradient);
            // Inverted swaps the two ends in addition to setting the flag below: opacities from
            // 255 to 0 are then stored as black to white.
            layer.SetFillColor(grey(mask.Inverted ? mask.EndOpacity : mask.StartOpacity));
            layer.SetFillColor2(grey(mask.Inverted ? mask.StartOpacity : mask.EndOpacity));
            layer.SetBorderWidth(0);
            layer.SetMaskInverted(mask.Inverted);
            // Must be set before the layer joins the stack, because InsertLayer asks the newcomer
            // for it when it settles the position.
            layer.SetIsMask(true);
            layer.SetVisible(false);
        }));
}

int TPixolanView::LayersAdd(const TGradientMask& mask, int posX, int posY, int width, int height) {
    fInteractionList.LeaveTools();
    int position = LayersCount();
    // Finds the topmost picture, so that the mask goes directly above it: with pictures at 0 and 1
    // and text at 2 and 3, the position is 2. The search ends at the latest at the picture at the
    // bottom.
    while (LayerAt(position - 1).Kind() != pxlkImage)
        --position;
    return LayersInsert(position, mask, posX, posY, width, height);
}

}
