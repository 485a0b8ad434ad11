#include "viewer/layers/layer_scaling.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "foundation/geometry/measuring.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "layers/rich_text/text_content.h"
#include "layers/rtf/rtf.h"

namespace pixolan {

namespace {

void ScaleText(TPXTextBlocks& blocks, double factor) {
    for (TPXTextBlock& block : blocks) {
        TPXParaStyle& style = block.Style;
        for (int* length : {&style.FirstIndent, &style.LeftIndent, &style.RightIndent, &style.SpaceBefore,
                            &style.SpaceAfter, &block.MarkStyle.Size})
            *length = RoundCoordinate(*length * factor);
        for (TPXTextRun& run : block.Runs)
            run.Style.Size = RoundCoordinate(run.Style.Size * factor);
        for (TPXTableRow& row : block.Rows) {
            for (int* length : {&row.Style.Left, &row.Style.Height, &row.Style.CellMargin})
                *length = RoundCoordinate(*length * factor);
            for (TPXCellStyle& cell : row.Style.Cells)
                cell.Right = RoundCoordinate(cell.Right * factor);
            for (TPXTextBlocks& cell : row.Cells)
                ScaleText(cell, factor);
        }
    }
}

// The font and the text of a layer before it is scaled.
struct TLetters {
    explicit TLetters(TPXLayer& before) : Font(*before.Font()) {
        if (const auto* text = dynamic_cast<TPXTextLayer*>(&before))
            RichText = text->RichText();
    }

    QString ScaledRTF(double factor) const {
        TPXCharStyle plain;
        plain.SetFont(Font);
        TPXTextContent content = ReadRTF(RTFBytes(RichText), plain);
        ScaleText(content.Blocks, factor);
        return QString::fromLatin1(WriteRTF(content));
    }
    void ScaleTo(TPXLayer& layer, double factor) const {
        if (!RichText.isEmpty())
            static_cast<TPXTextLayer&>(layer).SetRichText(ScaledRTF(factor));
        // The height is rounded down, or the last word might no longer fit into its line.
        const int height = Font.Height();
        layer.Font()->SetHeight(std::max(int(std::abs(height) * factor + 1e-6), 1) * (height < 0 ? -1 : 1));
    }

    TFont Font;
    QString RichText;
};

// Whether a word has moved to another line, which has pushed the last line out of the box.
bool LacksLine(TPXTextLayer& text) {
    return text.SizeOfText(/*lengthenOnly=*/true).Height >
           text.Height() + std::abs(text.Font()->Height()) / 2;
}

// The widths of letters are whole pixels. When a line has become too short for its last word, the letters get
// a little smaller.
void KeepWhole(TPXTextLayer& text, const TLetters& letters, double factor) {
    constexpr double Step = 0.97, Smallest = 0.85;
    for (double part = Step; part > Smallest && LacksLine(text); part *= Step)
        letters.ScaleTo(text, factor * part);
    text.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
}

// Scales everything else that a layer measures in pixels of the picture: its lines, fonts and effects.
void ScaleDetails(TPXLayer& layer, TPXLayer& before, double factor) {
    const auto scaled = [factor](int pixels) {
        return pixels == 0 ? 0
                           : std::max(RoundCoordinate(std::abs(pixels) * factor), 1) * (pixels < 0 ? -1 : 1);
    };
    if (auto* line = dynamic_cast<TPXLineLayer*>(&layer)) { // its label has a border of its own
        const auto& lineBefore = static_cast<TPXLineLayer&>(before);
        line->SetLineWidth(scaled(lineBefore.LineWidth()));
        line->SetLabelBorderWidth(scaled(lineBefore.LabelBorderWidth()));
        line->SetShapeSize(scaled(lineBefore.ShapeSize()));
    } else {
        layer.SetBorderWidth(scaled(before.BorderWidth()));
    }
    if (before.AlphaEdgeFeathering() > 0)
        layer.SetAlphaEdgeFeathering(scaled(before.AlphaEdgeFeathering()));
    for (TPXVSoftShadow TPXLayer::*effect : {&TPXLayer::SoftShadow, &TPXLayer::InnerGlow}) {
        const TPXVSoftShadow& effectBefore = before.*effect;
        (layer.*effect).SetOffsetX(effectBefore.ExactOffsetX() * factor);
        (layer.*effect).SetOffsetY(effectBefore.ExactOffsetY() * factor);
        (layer.*effect).Radius = effectBefore.Radius * factor;
    }
    if (!layer.Font())
        return;
    if (auto* text = dynamic_cast<TPXTextLayer*>(&layer))
        if (const int width = static_cast<TPXTextLayer&>(before).MaxWidth(); width != -1)
            text->SetMaxWidth(scaled(width));
    layer.TextStyling().SetBorderWidth(scaled(before.TextStyling().BorderWidth()));
    TLetters(before).ScaleTo(layer, factor);
}

// Puts the visible part of a turned picture between the two points. A picture that lies on its side gets
// wider when its visible part gets higher.
void StretchTurned(TPXLayer& picture, TDPoint from, TDPoint to) {
    const TRect before = CoveredRect(picture);
    const double across = (to.X - from.X) / before.Width(), down = (to.Y - from.Y) / before.Height(),
                 cosine = std::cos(DegreesToRadians(picture.Rotate())),
                 sine = std::sin(DegreesToRadians(picture.Rotate()));
    picture.SetBounds(picture.PosXD(), picture.PosYD(),
                      std::max(picture.WidthD() * std::hypot(across * cosine, down * sine), 1.0),
                      std::max(picture.HeightD() * std::hypot(down * cosine, across * sine), 1.0));
    const TRect now = CoveredRect(picture);
    picture.MoveTo(picture.PosXD() + std::nearbyint((from.X + to.X - now.Left - now.Right) / 2),
                   picture.PosYD() + std::nearbyint((from.Y + to.Y - now.Top - now.Bottom) / 2));
}

struct TScaling {
    double Across, Down;
    TDPoint From, To; // a point, and its new place
    bool IsRounded = false;

    bool KeepsAngles() const { return IsRounded || std::abs(Across / Down - 1) < 1e-9; }
    TDPoint Exact(TDPoint point) const {
        return {To.X + (point.X - From.X) * Across, To.Y + (point.Y - From.Y) * Down};
    }
    TDPoint operator()(TDPoint point) const {
        const TDPoint exact = Exact(point);
        return {std::nearbyint(exact.X), std::nearbyint(exact.Y)};
    }
};

// `before` may be the layer itself.
void ScaleLayer(TPXLayer& layer, TPXLayer& before, const TScaling& scaled) {
    const double factor = std::min(scaled.Across, scaled.Down);
    // Lines and angles are scaled by their points: their boxes also hold labels and arcs, which don't follow
    // the points.
    if (auto* line = dynamic_cast<TPXLineLayer*>(&layer)) {
        TPXLinePoints points = static_cast<TPXLineLayer&>(before).GetPoints(pxpbBitmap);
        for (TDPoint& point : points) // a ruler also measures parts of a pixel
            point = layer.IsRuler() ? scaled.Exact(point) : scaled(point);
        ScaleDetails(layer, before, factor);
        line->SetPointsD(points, pxpbBitmap);
        return;
    }
    auto* angle = dynamic_cast<TPXAngleLayer*>(&layer);
    if (angle && angle->PointCount() == 3) {
        auto& angleBefore = static_cast<TPXAngleLayer&>(before);
        TPXDPointArray points = angleBefore.LeadingPoints();
        for (TDPoint& point : points)
            point = scaled.Exact(point);
        ScaleDetails(layer, before, factor);
        angle->SetPointsD(points,
                          scaled.KeepsAngles() ? std::optional(angleBefore.SweepAngle()) : std::nullopt);
        return;
    }
    // The box of a polygon or path also holds its line, which is rarely scaled exactly. Its area may be
    // measured.
    auto* polygon = dynamic_cast<TPXPolylineLayer*>(&layer);
    if (polygon && polygon->AutoSize() && polygon->Rotate() == 0) {
        // The path of a drawing is drawn exactly where its points are, and these are the middles of pixels.
        const double middle = polygon->FirstPoint() > 0 ? PixelMiddle : 0;
        ScaleDetails(layer, before, factor);
        polygon->SetPointsOf(static_cast<TPXPolylineLayer&>(before), [&](TDPoint point) {
            const TDPoint moved = scaled.Exact({point.X + middle, point.Y + middle});
            return TDPoint(moved.X - middle, moved.Y - middle);
        });
        return;
    }
    if (layer.Kind() == pxlkImage && layer.Rotate() != 0) {
        layer.SetBounds(before.PosXD(), before.PosYD(), before.WidthD(), before.HeightD());
        const TRect seen = CoveredRect(layer);
        ScaleDetails(layer, before, factor);
        StretchTurned(layer, scaled(TDPoint(seen.Left, seen.Top)), scaled(TDPoint(seen.Right, seen.Bottom)));
        return;
    }
    const TDPoint place(before.PosXD(), before.PosYD()),
        from = scaled(place), to = scaled({place.X + before.WidthD(), place.Y + before.HeightD()});
    auto* text = dynamic_cast<TPXTextLayer*>(&before);
    const bool isWhole = text && text->WordWrap() && !LacksLine(*text);
    const std::optional<TLetters> letters = isWhole ? std::optional<TLetters>(before) : std::nullopt;
    ScaleDetails(layer, before, factor);
    // The size follows from both corners, so that a layer that ends at the picture's edge still ends there.
    layer.SetBounds(from.X, from.Y, std::max(to.X - from.X, 1.0), std::max(to.Y - from.Y, 1.0));
    if (letters)
        KeepWhole(static_cast<TPXTextLayer&>(layer), *letters, factor);
}

}

void ScaleLayer(TPXLayer& layer, double across, double down, TDPoint about, bool isRounded) {
    ScaleLayer(layer, layer, {across, down, about, about, isRounded});
}

std::shared_ptr<TPXLayer> CopyToScaleFrom(TPXLayer& layer) {
    std::shared_ptr<TPXLayer> copy = CreateLayer(layer.Kind(), nullptr);
    if (layer.Kind() == pxlkImage) { // a layer of another kind leaves the pixels out
        TPXShapeLayer properties(nullptr);
        properties.Assign(layer);
        copy->Assign(properties);
    } else {
        copy->Assign(layer);
    }
    return copy;
}

void ScaleLayer(TPXLayer& layer, TPXLayer& before, const TDRect& box) {
    ScaleLayer(layer, before,
               {box.Width() / std::max(before.WidthD(), 1.0),
                box.Height() / std::max(before.HeightD(), 1.0),
                {before.PosXD(), before.PosYD()},
                box.TopLeft()});
}

}
