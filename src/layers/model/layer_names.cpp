// Names and descriptions for a list of layers.
#include "bitmap/shapes/shapes.h"
#include "foundation/pxwords.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "layers/model/shortened_text.h"
#include "platform/text/text.h"

namespace pixolan {

// Builds the texts that present a layer in a list: its kind, a default name and a short
// description. GetDefaultName numbers the layer by its place in the stack, tries the DescribedName
// of the layer's class if asked, and otherwise can append KindStr. The table of words in KindStr
// is indexed by fKind, so its order must stay that of TPXLayerKind.
QString TPXLayer::KindStr() const {
    constexpr TMsgLanguageWords words[] = {PXMsg_Image,    PXMsg_Shape, PXMsg_Line,
                                           PXMsg_Polyline, PXMsg_Text,  PXMsg_Angle};
    const QString kind = LookupMsgWord(words[fKind]);
    if (!fIsMask)
        return kind;
    return OwnBitmap() ? LookupMsgWord(PXMsg_Mask) : FormatText("%s (%s)", LookupMsgWord(PXMsg_Mask), kind);
}

// The number follows the place in the stack, so a default name changes when layers are rearranged.
QString TPXLayer::GetDefaultName(bool mergeDescription, bool appendKind) {
    const int index = LayerIndex();
    if (index == 0)
        return LookupMsgWord(PXMsg_Background);
    const QString name = FormatText(LookupMsgWord(PXMsg_LayerX), index);
    // An empty DescribedName means that there is nothing better to show, and appendKind then
    // decides.
    if (const QString described = mergeDescription ? DescribedName(name) : QString(); !described.isEmpty())
        return described;
    return appendKind ? name + QLatin1String(": ") + KindStr() : name;
}

QString TPXShapeLayer::DescribedName(const QString& name) const {
    return name + QLatin1String(": ") + GetShapeName(fShape);
}

QString TPXTextLayer::DescribedName(const QString& name) const {
    // A text of up to four characters gives an empty result. The limit of 25 applies to the name
    // and the text together.
    return fText.size() > 4 ? Shortened(name + QLatin1String(": ") + fText, 25) : QString();
}

QString TPXImageLayer::GetDescription() {
    if (IsEmptyBackground(*this))
        return LookupMsgWord(PXMsg_Blank);
    return FormatText(LookupMsgWord(PXMsg_XxXPixels), OriginalWidth(), OriginalHeight());
}

QString TPXShapeLayer::GetDescription() {
    return GetShapeName(fShape);
}

QString TPXLineLayer::GetDescription() {
    return FormatText(QStringLiteral("%d %s %d°"), LineLength(), LookupMsgWord(PXMsg_Pixels),
                      RoundCoordinate(Rotate()));
}

QString TPXPolylineLayer::GetDescription() {
    // With 5 points of which the first counted one has index 1, this shows 4.
    return FormatText("%d %s", PointCount() - FirstPoint(), LookupMsgWord(PXMsg_Points));
}

QString TPXTextLayer::GetDescription() {
    return Shortened(fText, 50);
}

}
