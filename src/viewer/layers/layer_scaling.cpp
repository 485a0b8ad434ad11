#include "viewer/layers/layer_scaling.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "foundation/geometry/measuring.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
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

// As they were before.
struct TLetters {
    explicit TLetters(TPXLayer& layer) : Font(*layer.Font()) {
        if (const auto* text = dynamic_cast<TPXTextLayer*>(&layer))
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
        // Never more than that: the last word would no longer fit into the line.
        const int height = Font.Height();
        layer.Font()->SetHeight(std::max(int(std::abs(height) * factor + 1e-6), 1) * (height < 0 ? -1 : 1));
    }

    TFont Font;
    QString RichText;
};

// A word has come to stand on another line, and the last line below the box.
bool LacksLine(TPXTextLayer& text) {
    return text.SizeOfText(/*lengthenOnly=*/true).Height >
           text.Height() + std::abs(text.Font()->Height()) / 2;
}

// Letters are as wide as whole pixels. Where a line has become too short for its last word, they get a little
// smaller.
void KeepWhole(TPXTextLayer& text, const TLetters& letters, double factor) {
    constexpr double Step = 0.97, Smallest = 0.85;
    for (double part = Step; part > Smallest && LacksLine(text); part *= Step)
        letters.ScaleTo(text, factor * part);
    text.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
}

// What else a layer measures in pixels of the picture: its lines, fonts and effects.
void ScaleDetails(TPXLayer& layer, double factor) {
    const auto scaled = [factor](int pixels) {
        return pixels == 0 ? 0
                           : std::max(RoundCoordinate(std::abs(pixels) * factor), 1) * (pixels < 0 ? -1 : 1);
    };
    if (auto* line = dynamic_cast<TPXLineLayer*>(&layer)) { // its label has a border of its own
        line->SetLineWidth(scaled(line->LineWidth()));
        line->SetLabelBorderWidth(scaled(line->LabelBorderWidth()));
        line->SetShapeSize(scaled(line->ShapeSize()));
    } else {
        layer.SetBorderWidth(scaled(layer.BorderWidth()));
    }
    if (layer.AlphaEdgeFeathering() > 0)
        layer.SetAlphaEdgeFeathering(scaled(layer.AlphaEdgeFeathering()));
    for (TPXVSoftShadow* effect : {&layer.SoftShadow, &layer.InnerGlow}) {
        effect->SetOffsetX(effect->ExactOffsetX() * factor);
        effect->SetOffsetY(effect->ExactOffsetY() * factor);
        effect->Radius *= factor;
    }
    if (!layer.Font())
        return;
    if (auto* text = dynamic_cast<TPXTextLayer*>(&layer); text && text->KeepsLines() && text->MaxWidth() > 0)
        text->SetMaxWidth(scaled(text->MaxWidth()));
    layer.TextStyling().SetBorderWidth(scaled(layer.TextStyling().BorderWidth()));
    TLetters(layer).ScaleTo(layer, factor);
}

// What is seen of it comes to lie between both points. One that lies on its side becomes wider for that when
// the picture becomes higher.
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

}

void ScaleLayer(TPXLayer& layer, double across, double down, TDPoint about) {
    const auto scaled = [&](TDPoint point) {
        return TDPoint(std::nearbyint(about.X + (point.X - about.X) * across),
                       std::nearbyint(about.Y + (point.Y - about.Y) * down));
    };
    // The boxes of lines and angles hold their labels and arcs, too, which don't follow their points.
    if (auto* line = dynamic_cast<TPXLineLayer*>(&layer)) {
        TPXLinePoints points = line->GetPoints(pxpbBitmap);
        std::ranges::transform(points, points.begin(), scaled);
        ScaleDetails(layer, std::min(across, down));
        line->SetPointsD(points, pxpbBitmap);
        return;
    }
    auto* angle = dynamic_cast<TPXAngleLayer*>(&layer);
    if (angle && angle->PointCount() == 3) {
        TPXAnglePoints points = angle->GetPoints(pxpbBitmap);
        for (TPoint& point : points)
            point = scaled(TDPoint(point.X, point.Y)).ToPoint();
        ScaleDetails(layer, std::min(across, down));
        angle->SetPoints(points, pxpbBitmap);
        return;
    }
    if (layer.Kind() == pxlkImage && layer.Rotate() != 0) {
        const TRect seen = CoveredRect(layer);
        ScaleDetails(layer, std::min(across, down));
        StretchTurned(layer, scaled(TDPoint(seen.Left, seen.Top)), scaled(TDPoint(seen.Right, seen.Bottom)));
        return;
    }
    const TDPoint place(layer.PosXD(), layer.PosYD()),
        from = scaled(place), to = scaled({place.X + layer.WidthD(), place.Y + layer.HeightD()});
    const double factor = std::min(across, down);
    auto* text = dynamic_cast<TPXTextLayer*>(&layer);
    const bool isWhole = text && text->WordWrap() && !LacksLine(*text);
    const std::optional<TLetters> letters = isWhole ? std::optional<TLetters>(layer) : std::nullopt;
    ScaleDetails(layer, factor);
    // Not by its rounded size: what ends at the picture's edge still ends there.
    layer.SetBounds(from.X, from.Y, std::max(to.X - from.X, 1.0), std::max(to.Y - from.Y, 1.0));
    if (letters)
        KeepWhole(*text, *letters, factor);
}

}
