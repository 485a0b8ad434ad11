// What toolbars and editors may offer for each kind of layer, and what they do to its text.
#include <algorithm>

#include "bitmap/shapes/shapes.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/pxwords.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/kinds/text_place.h"
#include "layers/model/layer_limits.h"
#include "layers/rich_edit/text_ranges.h"
#include "layers/rich_text/rich_text.h"

namespace pixolan {

namespace {

// Border and rotation are accepted for each kind that asks here, so the kinds list only what they
// have beyond these.
bool IsAmong(TPXLayerFeatures feature, TSet<TPXLayerFeatures> own) {
    return feature == pxlfBorder || feature == pxlfRotation || own.Has(feature);
}

bool IsFilled(TPXLineEndShape shape) {
    return shape == pxesArrow || shape == pxesCircle || shape == pxesDiamond || shape == pxesReverseArrow;
}

// Unpacks a place on the screen, whose coordinates are packed into one number. 0 stands for no place.
TDialogPlace UnpackedPlace(int value) {
    if (value == 0)
        return std::nullopt;
    // The packed number is (y + 16000) * 32767 + x + 16000. The place 100, 200 is packed as
    // 530841500: the remainder 16100 gives 100, and the quotient 16200 gives 200.
    return TPoint{value % 32767 - 16000, value / 32767 - 16000};
}

void PromptForFontSize(TFont& font) {
    const QString title = LookupMsgWord(PXMsg_FontSize);
    const int shown = std::abs(font.Size());
    const std::optional<QString> answer = ExecuteInputDialog(title, title + u':', QString::number(shown));
    // Cancelling, text that isn't a number and 0 all leave the font alone. So does confirming the
    // number shown, which lets a size of -12, shown as 12, keep its sign.
    if (const int size = answer ? answer->trimmed().toInt() : 0; size != 0 && size != shown)
        font.SetSize(size);
}

// The meaning of value depends on adjust: a size, a difference, the ordinal of a style or a packed
// place for a dialog. Adjustments without a branch here, such as alignment, leave the font as it
// is. Without mayPrompt no dialog opens.
void AdjustFont(TFont& font, TPXTextAdjustment adjust, int value, bool mayPrompt) {
    if (adjust == pxtaSetFontSize) {
        font.SetSize(value);
    } else if (adjust == pxtaAdjustFontSize) {
        // A negative size is a height in pixels, and has to fall to make the font larger.
        const int size = font.Size() + (font.Size() < 0 ? -value : value);
        // Raising -12 by 2 gives -14, which is larger. Lowering 2 by 2 would give 0, which is
        // replaced by 1.
        font.SetSize(size == 0 ? 1 : size);
    } else if (adjust == pxtaToggleStyle && value >= fsBold && value <= fsStrikeOut) {
        // The range was checked before this cast, since value may be any number.
        const TFontStyles style{TFontStyle(value)};
        font.SetStyle(font.Style().Has(TFontStyle(value)) ? font.Style() - style : font.Style() + style);
    } else if (adjust == pxtaPromptForFont && mayPrompt) {
        ExecuteFontDialog(font, UnpackedPlace(value));
    } else if (adjust == pxtaPromptForColor && mayPrompt) {
        if (TColor color = font.Color(); ExecuteColorDialog(color, UnpackedPlace(value)))
            font.SetColor(color);
    } else if (adjust == pxtaPromptForFontSize && mayPrompt) {
        PromptForFontSize(font);
    }
}

// Changes all letters in the way in which `change` changes the font of the first one. Letters that are larger
// or bolder than others remain so.
template <typename Change>
void AdjustLetters(TPXTextLayer& layer, Change change) {
    TPXRichText text;
    TPXCharStyle old;
    old.SetFont(*layer.Font());
    text.SetDefaultStyle(old);
    text.SetRTFText(layer.RichText());
    TFont font = CharStyleOf(FormatAt(text.Document(), 0)).Font();
    // Both styles are made from a font in the same way, so that they differ only by what change
    // does to it.
    old.SetFont(font);
    change(font);
    TPXCharStyle wanted = old;
    wanted.SetFont(font);
    // Nothing has changed, for example after a cancelled dialog, so the text isn't written back.
    if (wanted == old)
        return;
    RestyleRange(text.Document(), 0, text.Length(), [&](TPXCharStyle& style) {
        // Adds the difference instead of setting the size. If the first letter grows from 10 to 12
        // points, one of 20 points gets 22. The clamp keeps small letters at one point or more.
        style.Size = std::clamp(style.Size + wanted.Size - old.Size, TwipsPerPoint, LongestTwips);
        style.Name = wanted.Name != old.Name ? wanted.Name : style.Name;
        style.Color = wanted.Color != old.Color ? wanted.Color : style.Color;
        // Takes away the styles that the first letter has lost and adds those it has gained. If it
        // loses bold, all letters lose bold, but italic ones stay italic.
        style.SetStyles(style.Styles() - (old.Styles() - wanted.Styles()) + (wanted.Styles() - old.Styles()));
    });
    layer.SetRichText(text.RTFText());
}

}

// Features. pxlfAspectRatio says whether restoring the proportions would change anything.

bool AspectRatiosDiffer(double a, double b) {
    // Compares in steps of a fiftieth, so that sizes rounded to whole pixels don't count as
    // distorted. 1.5 and 1.505 both give 75 and are equal, while 1.52 gives 76.
    return RoundCoordinate(a * 50) != RoundCoordinate(b * 50);
}

bool TPXLayer::DiffersFromAspectRatio(double ratio) const {
    // A ratio of 0, the default of fOriginalAspectRatio, means that there are no proportions to
    // restore.
    return ratio != 0 && AspectRatiosDiffer(double(Width()) / Height(), ratio);
}

bool TPXImageLayer::SupportsFeature(TPXLayerFeatures feature) {
    // The checks come first because both heights are divisors. A picture that hasn't been resized
    // has a fResizedHeight of 0 and reports no difference.
    if (feature == pxlfAspectRatio)
        return OriginalHeight() > 0 && fResizedHeight > 0 &&
               AspectRatiosDiffer(WidthD() / fResizedHeight, double(OriginalWidth()) / OriginalHeight());
    return IsAmong(feature, {pxlfMoveRotationCenter});
}

bool TPXShapeLayer::SupportsFeature(TPXLayerFeatures feature) {
    if (feature == pxlfAspectRatio)
        return DiffersFromAspectRatio(fOriginalAspectRatio) ||
               DiffersFromAspectRatio(GetShapeAspectRatio(fShape));
    return IsAmong(feature, {pxlfFill, pxlfGradient, pxlfShape});
}

bool TPXLineLayer::SupportsFeature(TPXLayerFeatures feature) {
    // The box of a label at an end of the line can be filled, have a gradient and take a shape.
    // Line ends that are closed figures only add the plain fill.
    const bool labelBox = HasLabelText() && LabelIsAtAnEnd();
    const bool labelDrawn = LabelRect().Left != 0 || LabelRect().Right != 0;
    switch (feature) {
    case pxlfFill:
        return labelBox || IsFilled(fStartShape) || IsFilled(fEndShape);
    case pxlfGradient:
    case pxlfShape:
        return labelBox;
    case pxlfTextEditing:
        return labelDrawn && !fReadOnly && !IsRuler();
    case pxlfFont:
        return labelDrawn;
    default:
        return IsAmong(feature, {pxlfPointEditing});
    }
}

bool TPXPolylineLayer::SupportsFeature(TPXLayerFeatures feature) {
    if (feature == pxlfAspectRatio)
        return DiffersFromAspectRatio(fOriginalAspectRatio);
    if (feature == pxlfFill || feature == pxlfGradient)
        return fPolylineClosed || EnableComplexPath(); // a path is filled even if it is open
    return IsAmong(feature, {pxlfPointEditing});
}

bool TPXTextLayer::SupportsFeature(TPXLayerFeatures feature) {
    // The original proportions count only while they are locked, those of the border shape in
    // either case.
    if (feature == pxlfAspectRatio)
        return (fAspectRatioLocked && DiffersFromAspectRatio(fOriginalAspectRatio)) ||
               DiffersFromAspectRatio(GetShapeAspectRatio(fBorderShape));
    if (feature == pxlfTextEditing)
        return !fReadOnly && !IsRuler();
    return IsAmong(feature, {pxlfFill, pxlfGradient, pxlfShape, pxlfFont});
}

bool TPXAngleLayer::SupportsFeature(TPXLayerFeatures feature) {
    return IsAmong(feature, {pxlfPointEditing, pxlfFont});
}

// Text. The font itself notifies the layer of its changes.

void TPXLayer::SetTextProperties(TPXTextAdjustment adjust, int value) {
    if (!fFont)
        return;
    AdjustFont(*fFont, adjust, value, fOwner != nullptr);
    // If this layer's text is being edited, the open editor has to follow the new font. An index
    // of 0 or less counts as no editing.
    if (!fOwner || fOwner->TextEditingLayer() <= 0 || fOwner->TextEditingLayer() != LayerIndex())
        return;
    // The editor gets a copy at the size seen on the screen, so the layer's own font remains
    // unzoomed. At a zoom of 150, a height of 20 becomes 30, unless pxslFont keeps the font from
    // scaling.
    TFont zoomed = *fFont;
    if (!fScaleLocking.Has(pxslFont))
        zoomed.SetHeight(RoundCoordinate(fOwner->ZoomX() / 100 * fFont->Height()));
    fOwner->SetPlainTextEditorFont(zoomed);
}

void TPXLineLayer::SetTextProperties(TPXTextAdjustment adjust, int value) {
    // The value is checked before the cast. The call below still follows, but AdjustFont has no
    // branch for alignment.
    if (adjust == pxtaSetAlignment && IsOrdinalOf<TPXAlignment>(value))
        SetLabelAlignment(TPXAlignment(value));
    TPXLayer::SetTextProperties(adjust, value);
}

void TPXTextLayer::SetTextProperties(TPXTextAdjustment adjust, int value) {
    // Has to be taken before the text changes, as it is needed to put a box that sizes itself back
    // in place at the end.
    const TTextPlace place(*this);
    if (adjust == pxtaSetAlignment && IsOrdinalOf<TPXAlignment>(value))
        SetAlignment(TPXAlignment(value));
    else if (adjust == pxtaSetLayout && IsOrdinalOf<TPXLayout>(value))
        SetLayout(TPXLayout(value));
    else if (adjust == pxtaRemoveFormatting) {
        // Read while the lines still have their formatting, which the next call switches off. The
        // test of IsFormatted below then sees the new state.
        SetAlignment(AlignmentOfLines());
        SetEnableFormatting(false);
    }
    if (IsFormatted())
        AdjustLetters(*this, [&](TFont& font) { AdjustFont(font, adjust, value, fOwner != nullptr); });
    else
        TPXLayer::SetTextProperties(adjust, value);
    if (fAutoSize) // the box has grown from its corner
        place.Restore(*this);
}

// Converting

void TPXLayer::ConvertToImageLayer(double qualityFactor, bool cropAlpha) {
    if (fOwner)
        fOwner->ConvertLayer(LayerIndex(), pxlkImage, qualityFactor, cropAlpha, false);
}

void TPXLayer::ConvertToPolylineLayer(bool makePolygon) {
    // Tested before the owner, so that an image layer throws even if it has none.
    if (OwnBitmap())
        throw EPXException("Image layers cannot be converted");
    if (fOwner)
        fOwner->ConvertLayer(LayerIndex(), pxlkPolyline, 1, true, makePolygon);
}

}
