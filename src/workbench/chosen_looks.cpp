#include "workbench/chosen_looks.h"

#include <QRegularExpression>

#include "layers/kinds/line_layer.h"

namespace pixolan {

TChosenLooks::TLook TChosenLooks::LookOf(TPXLayer& layer) {
    static const QRegularExpression look(
        "^PXLP_(Transparency|Opacity|FillOpacity|Operation|Shape(Modifier)?|AutoCurving|BorderShape|"
        "(Border|Line)(Color|Width)|(Line)?FillColor2?|FillGradient|Line(Style|(Start|End)Shape|ShapeSize)|"
        "(SoftShadow|InnerGlow|TextBorder|TextFill)\\w+)=");
    QStringList properties;
    layer.GetProperties(properties);
    return {properties.filter(look), layer.Font() ? *layer.Font() : TFont()};
}

// Or the next figure would be invisible, too, after this one has lost its line and before it gets a colour.
static bool IsSeen(const TPXLayer& layer) {
    const bool hasLine = layer.BorderWidth() > 0 && layer.BorderColor() != clNone;
    return layer.CombinedOpacity() > 0 && (hasLine || layer.Kind() == pxlkText ||
                                           (layer.Kind() == pxlkShape && layer.FillColor() != clNone));
}

void TChosenLooks::Follow(TPXLayer& selected, int unit) {
    if (selected.Guid() == fLayer && selected.ModifiedDate() == fDate)
        return;
    TLook look = LookOf(selected);
    if (selected.Guid() == fLayer && look != fLook && IsSeen(selected))
        fChosen.insert_or_assign(selected.Kind(), TChosen{look, unit});
    fLayer = selected.Guid();
    fDate = selected.ModifiedDate();
    fLook = std::move(look);
}

void TChosenLooks::Dress(TPXLayer& layer, int unit) const {
    const auto found = fChosen.find(layer.Kind());
    if (found == fChosen.end())
        return;
    const auto& [look, unitThen] = found->second;
    const auto inUnits = [&](int size) { return qRound(double(size) * unit / unitThen); };
    layer.SetProperties(look.Properties);
    layer.SetBorderWidth(inUnits(layer.BorderWidth()));
    if (auto* line = dynamic_cast<TPXLineLayer*>(&layer))
        line->SetShapeSize(inUnits(line->ShapeSize()));
    if (TFont* font = layer.Font()) {
        *font = look.Font;
        font->SetHeight(inUnits(font->Height()));
    }
}

}
