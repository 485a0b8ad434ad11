// The annotations of a file as layers of a view, and back.
#include <algorithm>

#include <QRegularExpression>

#include "bitmap/metadata/imaging_annot.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "io/pixolanio.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "platform/files/streams.h"
#include "platform/text/text.h"
#include "viewer/pixolanview.h"
#include "viewer/services/io_layers_file.h"

namespace pixolan {

namespace {

constexpr int BoldWeight = 700, NormalWeight = 400;

// A view passed in wins; `params` is consulted only when `view` is null. The cast gives null when
// something other than a TPixolanView is attached, so that case ends in the same exception as
// having no view at all.
TPixolanView& ViewOrDefault(TPixolanView* view, const TIOParams* params) {
    if (const TPixolanIO* io = !view && params ? params->PixolanIO() : nullptr)
        view = dynamic_cast<TPixolanView*>(io->AttachedPixolan());
    if (!view)
        throw EPXException("Target not a TPixolanView");
    return *view;
}

template <typename Annotations>
void DrawThroughView(const Annotations& annotations, TPXBitmap& target) {
    // The annotations become layers of a temporary view that starts with a copy of the target's
    // pixels, and the view's layers are then drawn back into the target. Passing `&view` keeps
    // ViewOrDefault from falling back to the attached view, so the user's layers stay as they are.
    TPixolanView view;
    view.Assign(target);
    annotations.CopyToTPixolanView(&view);
    view.SetLayersCropped(true); // a layer that reaches beyond the page would move all others
    view.LayersDrawTo(target, false);
    target.UpdateOwner(pxurImageEdited);
}

// Drops the fourth component of the stored colour. MarkColor, the way back, writes 0 there.
TColor ColorOf(TRGBA color) {
    return TRGB{color.b, color.g, color.r}.ToColor();
}

TRGBA MarkColor(TColor color) {
    const TRGB rgb = ColorToTRGB(color);
    return {rgb.b, rgb.g, rgb.r, 0};
}

// ---- Marks to layers ----

template <typename Layer>
Layer& AddLayer(TPixolanView& view, TPXLayerKind kind) {
    // The cast is unchecked, so `Layer` has to be the class that belongs to `kind`.
    return static_cast<Layer&>(view.GetLayer(view.LayersAddEx({.Kind = kind, .PosX = 0, .PosY = 0})));
}

// Files may hold any number, but no page is that large.
int Bounded(int64_t value) {
    // Takes 64 bits so that callers can add or multiply stored numbers before the limit applies:
    // 2,000,000,000 + 2,000,000,000 arrives here intact and becomes 1,000,000, where a sum in 32
    // bits would have overflowed.
    constexpr int64_t Farthest = 1'000'000;
    return int(std::clamp(value, -Farthest, Farthest));
}

TRect BoundsOf(const TPXImagingObject& mark) {
    const TRect& bounds = mark.attrib.lrBounds;
    return {Bounded(bounds.Left), Bounded(bounds.Top), Bounded(bounds.Right), Bounded(bounds.Bottom)};
}

int LineWidthOf(const TPXImagingObject& mark) {
    // A negative width from a file becomes 0, and one of 5000 becomes 1000.
    return std::clamp(mark.attrib.uLineSize, 0, 1000);
}

void AddImage(TPixolanView& view, const TPXImagingObject& mark) {
    auto& layer = AddLayer<TPXImageLayer>(view, pxlkImage);
    // Dereferences `mark.image`, so the caller must have checked it, as CopyToTPixolanView does.
    layer.Bitmap()->Assign(*mark.image);
    layer.SetLayerRect(BoundsOf(mark));
}

void AddLine(TPixolanView& view, const TPXImagingObject& mark) {
    std::vector<TPoint> points;
    // A mark stores its points relative to the top left corner of its bounds, while the layer
    // wants places on the bitmap. With Left = 100, a stored X of 30 becomes 130. TakeLine
    // subtracts the corner again.
    for (const TPoint& point : mark.points)
        points.push_back({Bounded(int64_t(mark.attrib.lrBounds.Left) + point.X),
                          Bounded(int64_t(mark.attrib.lrBounds.Top) + point.Y)});
    auto style = [&](auto& layer) {
        layer.SetLineColor(ColorOf(mark.attrib.rgbColor1));
        layer.SetLineWidth(LineWidthOf(mark));
        // 127 lies below the 200 under which TakeLine sets the highlighting flag again, and 255
        // above it.
        layer.SetTransparency(mark.attrib.bHighlighting ? 127 : 255);
    };
    // A straight line uses its first two points and ignores others; `first(2)` requires that there
    // are at least two, which CopyToTPixolanView checks. The other kinds of line hand over all
    // their points.
    if (mark.attrib.uType == pxmkLine) {
        auto& layer = AddLayer<TPXLineLayer>(view, pxlkLine);
        style(layer);
        layer.SetPoints(std::span<const TPoint>(points).first(2), pxpbBitmap);
    } else {
        auto& layer = AddLayer<TPXPolylineLayer>(view, pxlkPolyline);
        style(layer);
        layer.SetPoints(std::span<const TPoint>(points), false, pxpbBitmap);
    }
}

void AddRectangle(TPixolanView& view, const TPXImagingObject& mark) {
    auto& layer = AddLayer<TPXShapeLayer>(view, pxlkShape);
    // A mark has one colour for a rectangle, rgbColor1. It goes to the fill of a filled one and to
    // the border of a hollow one, and the other part gets clNone. TakeRectangle tells the two
    // apart by that.
    const bool isFilled = mark.attrib.uType == pxmkFilledRectangle;
    layer.SetShape(pxsRectangle);
    layer.SetLayerRect(BoundsOf(mark));
    layer.SetBorderColor(isFilled ? clNone : ColorOf(mark.attrib.rgbColor1));
    layer.SetFillColor(isFilled ? ColorOf(mark.attrib.rgbColor1) : clNone);
    if (!isFilled)
        layer.SetBorderWidth(LineWidthOf(mark));
    if (mark.attrib.bHighlighting)
        layer.SetOpacity(0.5);
}

TFont FontOf(const LOGFONTA& stored, TColor color) {
    TFont font;
    // The view covers the whole fixed-size field, so a name that fills it without a terminating
    // zero still has an end.
    font.SetName(
        AnsiFieldToText(QByteArrayView(stored.lfFaceName.data(), qsizetype(stored.lfFaceName.size()))));
    // Multiplies in 64 bits before dividing, as a large stored height times 1000 would overflow 32
    // bits. TakeText applies the inverse factor and sign.
    font.SetHeight(-Bounded(int64_t(stored.lfHeight) * 1000 / TPXImagingObject::FontScale));
    font.SetColor(color);
    TFontStyles style;
    // Bold is the only weight a layer's font style can express. A stored 600 is therefore shown as
    // normal, and TakeText would write it back as 400.
    for (const auto& [isSet, item] : {std::pair<bool, TFontStyle>{stored.lfWeight >= BoldWeight, fsBold},
                                      {stored.lfItalic, fsItalic},
                                      {stored.lfUnderline, fsUnderline},
                                      {stored.lfStrikeOut, fsStrikeOut}})
        if (isSet)
            style.Include(item);
    font.SetStyle(style);
    return font;
}

void AddText(TPixolanView& view, const TPXImagingObject& mark) {
    auto& layer = AddLayer<TPXTextLayer>(view, pxlkText);
    // A note has its background in rgbColor1 and its letters in rgbColor2; typed text has no
    // background, and its letters use rgbColor1.
    const bool isNote = mark.attrib.uType == pxmkNote;
    layer.SetFont(
        FontOf(mark.attrib.lfFont, ColorOf(isNote ? mark.attrib.rgbColor2 : mark.attrib.rgbColor1)));
    layer.SetBorderColor(clNone);
    layer.SetFillColor(isNote ? ColorOf(mark.attrib.rgbColor1) : clNone);
    layer.SetAlignment(pxjLeft);
    // AnsiToText reads both UTF-8 and the older code page.
    layer.SetText(mark.text.isEmpty() ? QStringLiteral(" ") : AnsiToText(mark.text));
    // Comes after font and text, so that the mark's bounds have the last word on the layer's box.
    layer.SetLayerRect(BoundsOf(mark));
}

// ---- Layers to marks ----

void TakeRectangle(TPXLayer& layer, TPXImagingObject& mark) {
    // The fill decides: a layer that has both fill and border is stored as a filled rectangle, and
    // the border's colour and width are dropped.
    const bool isFilled = layer.FillColor() != clNone;
    mark.attrib.uType = isFilled ? pxmkFilledRectangle : pxmkHollowRectangle;
    mark.attrib.rgbColor1 = MarkColor(isFilled ? layer.FillColor() : layer.BorderColor());
    mark.attrib.uLineSize = isFilled ? 0 : layer.BorderWidth();
    mark.attrib.bHighlighting = layer.Opacity() <= 0.5;
}

// `mark.attrib.lrBounds` must be final before the call, because the points are stored relative to
// its corner. A later change of the bounds would move the whole line.
void TakeLine(TPXLayer& layer, TPXImagingMarkKind kind, std::span<const TDPoint> points,
              TPXImagingObject& mark) {
    mark.attrib.uType = kind;
    mark.attrib.rgbColor1 = MarkColor(layer.BorderColor());
    mark.attrib.uLineSize = layer.BorderWidth();
    mark.attrib.bHighlighting = layer.Transparency() < 200;
    // Markers are entries in the list that aren't positions, so they are left out. With Left =
    // 100, a point at X = 130.4 is stored as 30.
    for (const TDPoint& point : points)
        if (!IsDPointPathMarker(point))
            mark.points.push_back({RoundCoordinate(point.X) - mark.attrib.lrBounds.Left,
                                   RoundCoordinate(point.Y) - mark.attrib.lrBounds.Top});
}

void TakeText(TPXTextLayer& layer, TPXImagingObject& mark) {
    const TFont& font = *layer.Font();
    // A background makes the text a note, the reverse of what AddText does. Only a note needs the
    // second colour.
    const bool isNote = layer.FillColor() != clNone;
    mark.attrib.uType = isNote ? pxmkNote : pxmkTypedText;
    mark.attrib.rgbColor1 = MarkColor(isNote ? layer.FillColor() : font.Color());
    if (isNote)
        mark.attrib.rgbColor2 = MarkColor(font.Color());
    LOGFONTA& stored = mark.attrib.lfFont;
    stored.lfHeight = int32_t(-int64_t(font.Height()) * TPXImagingObject::FontScale / 1000);
    // One byte less than the field holds, which leaves room for the terminating zero after a long
    // name.
    std::ranges::copy(TextToAnsiField(font.Name(), int(stored.lfFaceName.size()) - 1),
                      stored.lfFaceName.begin());
    stored.lfWeight = font.Style().Has(fsBold) ? BoldWeight : NormalWeight;
    stored.lfItalic = font.Style().Has(fsItalic);
    stored.lfUnderline = font.Style().Has(fsUnderline);
    stored.lfStrikeOut = font.Style().Has(fsStrikeOut);
    // The optional \r lets existing \r\n pairs match as a whole. Otherwise they would turn into
    // \r\r\n.
    const QString text = QString(layer.Text()).replace(QRegularExpression("\r?\n"), "\r\n");
    mark.text = PXGlobalSettings().UTF8EncodeImagingAnnot() ? text.toUtf8() : TextToAnsi(text);
}

// Sorts the corners, so that Left <= Right and Top <= Bottom whichever way a line was drawn: (50,
// 80) and (10, 20) give 10, 20, 50, 80.
TRect Spanning(TPoint a, TPoint b) {
    return {std::min(a.X, b.X), std::min(a.Y, b.Y), std::max(a.X, b.X), std::max(a.Y, b.Y)};
}

// Returns nothing for a kind of layer that has no counterpart among the marks, such as an angle
// layer; the caller then leaves it out.
std::optional<TPXImagingObject> MarkOf(TPXLayer& layer) {
    constexpr uint32_t AllPermissions = 0x000FF83F;
    TPXImagingObject mark;
    mark.attrib.dwReserved4 = AllPermissions;
    mark.attrib.bVisible = -1;
    const TRect box = layer.LayerRect();
    mark.attrib.lrBounds = Spanning({box.Left, box.Top}, {box.Right, box.Bottom});
    switch (layer.Kind()) {
    case pxlkImage:
        mark.attrib.uType = pxmkImage;
        // The mark gets a bitmap of its own, independent of the layer's further life.
        mark.image = std::make_shared<TPXBitmap>(*layer.Bitmap());
        return mark;
    case pxlkShape:
        TakeRectangle(layer, mark);
        return mark;
    case pxlkLine: {
        const TPXLinePoints ends = static_cast<TPXLineLayer&>(layer).GetPoints(pxpbBitmap);
        // Replaces the layer's box by the one between the two ends, and has to happen before
        // TakeLine, which measures from its corner.
        mark.attrib.lrBounds = Spanning(ends[0].ToPoint(), ends[1].ToPoint());
        TakeLine(layer, pxmkLine, ends, mark);
        return mark;
    }
    case pxlkPolyline:
        // Polylines come back as freehand lines, which AddLine turns into polylines again. Their
        // points are relative to the layer's box set above.
        TakeLine(layer, pxmkFreehandLine, static_cast<TPXPolylineLayer&>(layer).GetPoints(pxpbBitmap), mark);
        return mark;
    case pxlkText:
        TakeText(static_cast<TPXTextLayer&>(layer), mark);
        return mark;
    default:
        return std::nullopt;
    }
}

}

// Adds a layer for each usable mark, in stored order, on top of what the view already has. A mark
// that fits no branch, such as an image without a picture or a line with a single point, is
// skipped without an error.
void TPXImagingAnnot::CopyToTPixolanView(TPixolanView* target) const {
    TPixolanView& view = ViewOrDefault(target, Parent);
    for (const TPXImagingObject& mark : fObjects) {
        const TPXImagingMarkKind kind = mark.attrib.uType;
        if (kind == pxmkImage && mark.image)
            AddImage(view, mark);
        else if (mark.IsLine() && mark.points.size() >= 2)
            AddLine(view, mark);
        else if (kind == pxmkHollowRectangle || kind == pxmkFilledRectangle)
            AddRectangle(view, mark);
        else if (mark.IsText())
            AddText(view, mark);
    }
    view.Update();
}

void TPXImagingAnnot::CopyFromTPixolanView(TPixolanView* target) {
    TPixolanView& view = ViewOrDefault(target, Parent);
    // Comes after the view is found, so that an exception for a wrong target leaves the old
    // annotations in place.
    Clear();
    // Starts at 1, as layer 0 is the background and no annotation.
    for (int index = 1; index < view.LayersCount(); ++index)
        if (std::optional<TPXImagingObject> mark = MarkOf(view.GetLayer(index)))
            AddObject(std::move(*mark));
}

void TPXImagingAnnot::DrawToBitmap(TPXBitmap& target) const {
    DrawThroughView(*this, target);
}

void TPXPixolanAnnot::CopyToTPixolanView(TPixolanView* target) const {
    // Runs before the test for emptiness, so a missing view throws even if there is nothing to
    // copy.
    TPixolanView& view = ViewOrDefault(target, Parent);
    if (IsEmpty())
        return;
    if (fPXVectObjects)
        CopyToTPixolanVect();
    TMemoryStream content(fData);
    // The stored bytes are a stream of layers, as CopyFromTPixolanView writes it. A stream the
    // loader rejects ends in an exception.
    if (!LoadLayersKeepingParams(view, content, true))
        throw EPXException(FormatPXError(pxerStreamCorrupt));
}

void TPXPixolanAnnot::CopyFromTPixolanView(TPixolanView* target) {
    TPixolanView& view = ViewOrDefault(target, Parent);
    TMemoryStream content;
    view.LayersSaveToStream(content, -1, false, false, true, false, {});
    // The block must stay below 64 KB: 65535 bytes pass, 65536 don't. The test precedes Clear, so
    // the former annotations survive the exception.
    if (content.Size() >= 65536)
        throw EPXException("Annotation block too large");
    Clear();
    fPXVectObjects = false;
    fData = content.Bytes();
}

void TPXPixolanAnnot::DrawToBitmap(TPXBitmap& target) const {
    DrawThroughView(*this, target);
}

}
