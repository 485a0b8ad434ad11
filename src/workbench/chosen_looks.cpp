/*
 * Remembers, for each kind of layer, the look of the last visible change, and puts it on other
 * layers of that kind. Follow compares a layer with its state at the previous call, and Dress
 * applies what Follow has stored, scaled from the unit of then to that of now.
 */
#include "workbench/chosen_looks.h"

#include <algorithm>

#include <QRegularExpression>

#include "layers/kinds/line_layer.h"
#include "layers/kinds/text_layer.h"

namespace pixolan {

TChosenLooks::TLook TChosenLooks::LookOf(TPXLayer& layer) {
    static const QRegularExpression look(
        "^PXLP_(Transparency|Opacity|FillOpacity|Operation|AlphaEdgeFeathering|Shape(Modifier)?|"
        "AutoCurving|BorderShape|(Border|Line)(Color|Width)|(Line)?FillColor2?|FillGradient|"
        "Line(Style|(Start|End)Shape|ShapeSize)|(SoftShadow|InnerGlow|TextBorder|TextFill)\\w+)=");
    // Numbers are in the middle of their circles. Other texts begin where the user clicks.
    static const QRegularExpression place("^PXLP_Text(Alignment|Layout)=");
    QStringList properties;
    layer.GetProperties(properties);
    const auto* text = dynamic_cast<TPXTextLayer*>(&layer);
    const bool isInCircle = text && text->HasFrame() && text->BorderShape() == pxsEllipse;
    return {properties.filter(look) + (isInCircle ? properties.filter(place) : QStringList()),
            layer.Font() ? *layer.Font() : TFont()};
}

// An invisible look isn't kept. A figure may have lost its line and not have its new colour yet.
static bool IsSeen(const TPXLayer& layer) {
    const bool hasLine = layer.BorderWidth() > 0 && layer.BorderColor() != clNone;
    return layer.CombinedOpacity() > 0 && (hasLine || layer.Kind() == pxlkText ||
                                           (layer.Kind() == pxlkShape && layer.FillColor() != clNone));
}

void TChosenLooks::Follow(TPXLayer& selected, int unit) {
    const auto [seen, isFirst] = fSeen.try_emplace(selected.Guid());
    // An unchanged date spares listing and filtering all properties.
    if (!isFirst && seen->second.Date == selected.ModifiedDate())
        return;
    const TLook look = LookOf(selected);
    // The first sight of a layer only gives the look for later comparisons.
    if (!isFirst && look != seen->second.Look && IsSeen(selected))
        fChosen.insert_or_assign(selected.Kind(), TChosen{look, unit});
    // Also recorded if the look wasn't kept, so the next call compares with this state.
    seen->second = {selected.ModifiedDate(), look};
}

void TChosenLooks::Dress(TPXLayer& layer, int unit) const {
    const auto found = fChosen.find(layer.Kind());
    if (found == fChosen.end())
        return;
    const auto& [look, unitThen] = found->second;
    // Sizes follow that of the picture, but remain large enough to be seen.
    const auto inUnits = [&](int size, int least) {
        // A width of 4 chosen at unit 10 becomes 2 at unit 5. At unit 1, 0.4 rounds to 0, so the
        // least size 1 applies. A size of 0 stays 0.
        return std::max(qRound(double(size) * unit / unitThen), std::min(size, least));
    };
    // Must come first, as the sizes scaled below are read back from the layer.
    layer.SetProperties(look.Properties);
    layer.SetBorderWidth(inUnits(layer.BorderWidth(), 1));
    if (auto* line = dynamic_cast<TPXLineLayer*>(&layer))
        line->SetShapeSize(inUnits(line->ShapeSize(), 6));
    if (TFont* font = layer.Font()) {
        *font = look.Font;
        font->SetHeight(-inUnits(std::abs(font->Height()), 12));
    }
}

}
