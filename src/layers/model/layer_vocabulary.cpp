// Reads and writes the properties of layers as lines of text such as "PXLP_Name=Sky". One table serves both
// directions; property_names.h documents its keys.
#include <functional>
#include <type_traits>

#include <QRandomGenerator>

#include "foundation/colors/color_spaces.h"
#include "foundation/text/numbers.h"
#include "foundation/text/texts.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/kinds/text_place.h"
#include "layers/model/layer_limits.h"
#include "layers/model/property_names.h"
#include "platform/graphics/color_names.h"

namespace pixolan {

namespace {

// A property must stay on one line of the list, since SetProperties takes each entry as one
// property. ToText therefore puts this mark in place of line breaks, and FromText turns it back
// into them.
const QLatin1String LineBreak("/**/"); // stands for a line break in a value

[[noreturn]] void RaiseMalformed(const QString& text) {
    throw EPXException(QLatin1String("Not a valid value: ") + text);
}

// Removes blanks and control characters at both ends.
QString Trimmed(QStringView text) {
    // Blanks are told by their code: whatever is not above the space (32), so tabs and line ends
    // go as well, while a no-break space (160) stays. Values pass through here too, so a text
    // loses the blanks at its ends when it is set.
    while (!text.isEmpty() && text.front() <= u' ')
        text = text.mid(1);
    while (!text.isEmpty() && text.back() <= u' ')
        text.chop(1);
    return text.toString();
}

// Values and their texts

int ToInteger(const QString& text) {
    bool isNumber = false;
    // A leading "$" marks a hexadecimal number: "$FF" gives 255. It is read as unsigned and then
    // converted, so "$FFFFFFFF" is accepted and gives -1, whereas a decimal number has to fit into
    // an int.
    const int value = text.startsWith(u'$') ? int(text.mid(1).toUInt(&isNumber, 16)) : text.toInt(&isNumber);
    if (!isNumber)
        RaiseMalformed(text);
    return value;
}

// The type picks the form of the text, and FromText has a matching branch for each type, so the
// two must be changed together. Types without a branch of their own, enumerations among them, are
// written as whole numbers. The pair of carriage return and line feed is replaced before the
// single characters, or it would become two breaks.
template <typename T>
QString ToText(const T& value) {
    if constexpr (std::is_same_v<T, bool>)
        return QLatin1String(value ? "True" : "False");
    else if constexpr (std::is_same_v<T, double>)
        return FloatToStrDot(value);
    else if constexpr (std::is_same_v<T, TColor>)
        return ColorToString(value);
    else if constexpr (std::is_same_v<T, TRGB>)
        return ColorToString(TRGBToColor(value));
    else if constexpr (std::is_same_v<T, QUuid>)
        return GUIDToAnsiStr(value, "{", "-", "}");
    else if constexpr (std::is_same_v<T, QString>)
        return QString(value)
            .replace(QLatin1String("\r\n"), LineBreak)
            .replace(u'\n', LineBreak)
            .replace(u'\r', LineBreak);
    else
        return QString::number(int(value));
}

// Raises for a malformed text.
template <typename T>
T FromText(const QString& text) {
    if constexpr (std::is_same_v<T, bool>) {
        return TextToBoolDef(text, false);
    } else if constexpr (std::is_same_v<T, double>) {
        const double value = StrToFloatAnySep(text);
        // Infinity and NaN are refused here, so neither reaches a field of a layer. AtMost relies
        // on this too: a comparison with NaN is false, so its limit would let NaN pass.
        if (!std::isfinite(value))
            RaiseMalformed(text);
        return value;
    } else if constexpr (std::is_same_v<T, TColor>) {
        return StrToLayerColor(text);
    } else if constexpr (std::is_same_v<T, TRGB>) {
        return ColorToTRGB(StrToLayerColor(text));
    } else if constexpr (std::is_same_v<T, QUuid>) {
        const std::optional<QUuid> guid = TextToGUID(text);
        if (!guid)
            RaiseMalformed(text);
        return *guid;
    } else if constexpr (std::is_same_v<T, QString>) {
        return QString(text).replace(LineBreak, QLatin1String("\r\n"));
    } else if constexpr (std::is_enum_v<T>) {
        // The number is checked before the conversion, so an ordinal outside the enumeration
        // raises instead of becoming a value that no switch expects.
        if (!IsOrdinalOf<T>(ToInteger(text)))
            RaiseMalformed(text);
        return T(ToInteger(text));
    } else {
        return ToInteger(text);
    }
}

// The coordinates of all points form one flat list: the points (1,2) and (3,4) become "1,2,3,4".
// PointsFromText expects the same order, x before y.
template <typename Points>
QString PointsToText(const Points& points) {
    QStringList values;
    for (const TDPoint point : points)
        values << PointValueToStr(point.ToPoint().X) << PointValueToStr(point.ToPoint().Y);
    return values.join(u',');
}

// Further values are ignored.
template <size_t Count>
std::array<TPoint, Count> PointsFromText(const QString& text) {
    const QStringList values = text.split(u',');
    std::array<TPoint, Count> points;
    // QStringList::value gives an empty string past the end of the list, and ToInteger raises for
    // that. Too few values are thus refused: with two points wanted, "10,20,30" fails at the
    // missing fourth number.
    for (qsizetype i = 0; i < qsizetype(Count); ++i)
        points[size_t(i)] = {ToInteger(values.value(2 * i)), ToInteger(values.value(2 * i + 1))};
    return points;
}

// Returns the value of the first line with this key.
std::optional<QString> ValueIn(const QStringList& lines, const char* key) {
    const QString name = LayerPropertyPrefix + QLatin1String(key);
    // The name ends at the first equals sign, so further signs belong to the value. The name is
    // compared without regard to case and has to carry the prefix.
    for (const QString& line : lines)
        if (const qsizetype sign = line.indexOf(u'=');
            sign >= 0 && Trimmed(line.left(sign)).compare(name, Qt::CaseInsensitive) == 0)
            return Trimmed(line.mid(sign + 1));
    return std::nullopt;
}

// Keys

using TKinds = TSet<TPXLayerKind>;
// Most keys are registered for this set or for this set less one kind. A kind that is not listed
// here gets none of them.
constexpr TKinds AllKinds{pxlkImage, pxlkShape, pxlkLine, pxlkPolyline, pxlkText, pxlkAngle};

}

// One entry of the table. The same name may occur in several entries, such as "BorderColor" for
// lines and for the other kinds, but their Kinds must not overlap: SetProperties stops at the
// first entry that fits. Read and Write may only be called for a layer whose kind is in Kinds,
// because they cast the layer to a class without a check at run time.
struct TLayerKey {
    const char* Name; // without the prefix
    TSet<TPXLayerKind> Kinds;
    std::function<QString(TPXLayer&)> Read; // empty for a key that can only be set
    std::function<void(TPXLayer&, const QString&)> Write;
};

namespace {

// Adds keys for layers of the class `Layer`. An accessor is a member or a function of the layer.
template <typename Layer>
class TKeysOf {
public:
    TKeysOf(std::vector<TLayerKey>& keys, TKinds kinds) : fKeys(keys), fKinds(kinds) {}

    // Adds a field that is changed directly, without a setter.
    template <typename Accessor>
    TKeysOf& Field(const char* name, Accessor field) {
        using T = std::remove_reference_t<std::invoke_result_t<Accessor, Layer&>>;
        // The accessor has to yield a reference to the field, as the same accessor serves for
        // reading and for the assignment. The type of the field decides how its text is read and
        // written.
        return Property(name, field,
                        [field](Layer& layer, const T& value) { std::invoke(field, layer) = value; });
    }
    // Adds a field of an object that belongs to the layer.
    template <typename Accessor, typename Part, typename T>
    TKeysOf& Field(const char* name, Accessor part, T Part::*field) {
        // The return type T& is spelled out because a lambda would otherwise return a copy, and
        // the assignment would not reach the layer.
        return Field(name, [=](Layer& layer) -> T& { return std::invoke(part, layer).*field; });
    }

    template <typename Getter, typename Setter>
    TKeysOf& Property(const char* name, Getter get, Setter set) {
        // The type of the value comes from the getter, without const and reference, and the setter
        // has to accept it. Command appends the entry with its Write, and the next statement adds
        // Read to this last entry, so nothing may be added in between.
        Command<std::remove_cvref_t<std::invoke_result_t<Getter, Layer&>>>(name, set);
        fKeys.back().Read = [get](TPXLayer& layer) {
            return ToText(std::invoke(get, static_cast<Layer&>(layer)));
        };
        return *this;
    }
    template <typename Accessor, typename Getter, typename Setter>
    TKeysOf& Property(const char* name, Accessor part, Getter get, Setter set) {
        // Reading and writing fetch the part from the layer anew each time. The table is shared by
        // all layers and so holds no pointer to a part of one of them.
        return Property(
            name, [=](Layer& layer) { return std::invoke(get, std::invoke(part, layer)); },
            [=](Layer& layer, const auto& value) { std::invoke(set, std::invoke(part, layer), value); });
    }

    // Adds a key that can only be set. It takes a value of the type T, or none.
    template <typename T = void, typename Action>
    TKeysOf& Command(const char* name, Action act) {
        // Read stays empty, which keeps the key out of GetProperties. The cast to Layer holds
        // because SetProperties compares the kind first. Without a type T the text is not looked
        // at, so it can't be malformed.
        fKeys.push_back({name, fKinds, {}, [act](TPXLayer& layer, [[maybe_unused]] const QString& text) {
                             if constexpr (std::is_void_v<T>)
                                 std::invoke(act, static_cast<Layer&>(layer));
                             else
                                 std::invoke(act, static_cast<Layer&>(layer), FromText<T>(text));
                         }});
        return *this;
    }

    // Limits the absolute value for the key that was added last. Records have the same limits.
    TKeysOf& AtMost(double limit) {
        // The former Write is wrapped, so this has to follow directly the key that it limits. The
        // check comes first, and a refused value changes nothing. With a limit of 100, "-100"
        // passes and "-101" raises. Hexadecimal numbers go through ToInteger, the others are
        // compared as floating-point numbers, even if the key itself takes only whole ones.
        fKeys.back().Write = [limit, write = fKeys.back().Write](TPXLayer& layer, const QString& text) {
            if (std::abs(text.startsWith(u'$') ? ToInteger(text) : FromText<double>(text)) > limit)
                RaiseMalformed(text);
            write(layer, text);
        };
        return *this;
    }

private:
    std::vector<TLayerKey>& fKeys;
    TKinds fKinds;
};

}

// All keys, in the order in which they are written.
class TPXLayerVocabulary {
public:
    static const std::vector<TLayerKey>& Keys() {
        // The table is built at the first call and then kept for the rest of the program. Nothing
        // changes it afterwards, so references to its entries stay valid.
        static const TPXLayerVocabulary vocabulary;
        return vocabulary.fKeys;
    }

private:
    // The order of these calls, and of the keys within them, is the order of the lines from
    // GetProperties. SetProperties applies lines in the order given, so a list that is read and
    // set again depends on it: the box comes before the locks, and "Text" before "RichText".
    TPXLayerVocabulary() {
        AddBox();
        AddCommon();
        AddEffects();
        AddImageAndShape();
        AddLine();
        AddPolyline();
        AddAngle();
        AddText();
    }

    template <typename Layer = TPXLayer>
    TKeysOf<Layer> For(TKinds kinds) {
        // The returned object refers to fKeys and appends to it with each call in the chain, so
        // the entries are in the table at once and need no closing call.
        return {fKeys, kinds};
    }

    void AddBox() {
        using L = TPXLayer;
        // Angles are left out because their box is worked out from their points; AddInnerBox adds
        // the same four names for them.
        For(AllKinds - TKinds{pxlkAngle})
            .Property("Width", &L::Width, &L::SetWidth)
            .AtMost(LargestSide)
            .Property("Height", &L::Height, &L::SetHeight)
            .AtMost(LargestSide)
            .Property("PosX", &L::PosX, &L::SetPosX)
            .Property("PosY", &L::PosY, &L::SetPosY);
        using F = TPXAngleLayerFields;
        AddInnerBox("Width", &F::fRealWidth);
        AddInnerBox("Height", &F::fRealHeight);
        AddInnerBox("PosX", &F::fRealPosX);
        AddInnerBox("PosY", &F::fRealPosY);
    }

    // The size and position of an angle are those of the box around its points.
    void AddInnerBox(const char* name, double TPXAngleLayerFields::*field) {
        const auto get = [field](TPXAngleLayer& angle) { return RoundCoordinate(angle.Fields().*field); };
        // SetInnerBox takes a whole rectangle, so a copy of the fields supplies the three values
        // that are not being set. For a box at 10,20 of 100 by 50, a width of 200 gives the
        // corners 10,20 and 210,70, provided that UsableCoordinate leaves 200 as it is. Sides
        // below 1 count as 1, so the rectangle is never empty.
        const auto set = [field](TPXAngleLayer& angle, int value) {
            TPXAngleLayerFields box = angle.Fields();
            box.*field = UsableCoordinate(value);
            angle.SetInnerBox({box.fRealPosX, box.fRealPosY, box.fRealPosX + std::max(box.fRealWidth, 1.0),
                               box.fRealPosY + std::max(box.fRealHeight, 1.0)});
        };
        For<TPXAngleLayer>({pxlkAngle}).Property(name, get, set);
    }

    void AddCommon() {
        using L = TPXLayer;
        // Plain fields are assigned directly, and SetProperties reports the change after the
        // assignment. Keys added with Property or Command go through a method of the layer
        // instead.
        For(AllKinds)
            .Field("Visible", &L::fVisible)
            .Field("VisibleBox", &L::fVisibleBox)
            .Field("Selectable", &L::fSelectable)
            .Field("Transparency", &L::fTransparency)
            .Field("Opacity", &L::fOpacity)
            .Field("FillOpacity", &L::fFillOpacity)
            .Field("Cropped", &L::fCropped)
            .Field("Locked", &L::fLocked)
            .Field("Operation", &L::fOperation)
            .Field("Name", &L::fName)
            .Field("Tag", &L::fTag)
            .Field("Guid", &L::fGuid)
            .Field("Hint", &L::fHint)
            .Field("URL", &L::fURL)
            .Property("IsMask", &L::IsMask, &L::SetIsMask)
            .Property("MaskInverted", &L::MaskInverted, &L::SetMaskInverted) // inverts a picture, too
            .Field("DrawOuter", &L::fDrawOuter)
            .Field("AlphaEdgeFeathering", &L::fAlphaEdgeFeathering)
            .AtMost(LargestBlur)
            .Field("GroupIndex", &L::fGroupIndex)
            .Field("Selected", &L::fSelected)
            .Property("AspectRatioLocked", &L::AspectRatioLocked, &L::SetAspectRatioLocked)
            .Field("RulerMode", &L::fRulerMode)
            .Field("RulerUnits", &L::fRulerUnits);
        // A line takes these two names through setters, which AddLine registers as keys that can
        // only be set.
        For(AllKinds - TKinds{pxlkLine})
            .Field("BorderColor", &L::fBorderColor)
            .Field("BorderWidth", &L::fBorderWidth)
            .AtMost(LargestDetail);
        For(AllKinds)
            .Field("FillColor", &L::fFillColor)
            .Field("FillColor2", &L::fFillColor2)
            .Field("FillGradient", &L::fFillGradient)
            .Field("AntiAlias", &L::fAntiAlias)
            .Property("Rotate", &L::Rotate, &L::SetRotate);
        // For pictures the centre is a plain field and appears in the list. The other kinds take
        // it through a setter and don't list it, so a list read from them doesn't set it again.
        For({pxlkImage})
            .Field("RotateCenterX", &L::fRotateCenterX)
            .AtMost(LargestBlur)
            .Field("RotateCenterY", &L::fRotateCenterY)
            .AtMost(LargestBlur);
        For(AllKinds - TKinds{pxlkImage})
            .Command<double>("RotateCenterX", &L::SetRotateCenterX)
            .AtMost(LargestBlur)
            .Command<double>("RotateCenterY", &L::SetRotateCenterY)
            .AtMost(LargestBlur);
        For(AllKinds)
            .Field("Flip", &L::fFlip)
            .Command("LAYER_CACHE_CLEAR", &L::InvalidateCache)
            .Command("RestorePreferredAspectRatio", [](L& layer) { layer.RestoreAspectRatio(true); })
            .Command("RestoreAspectRatio", [](L& layer) { layer.RestoreAspectRatio(false); })
            .Command<bool>("IsRuler", &L::SetIsRuler);
    }

    void AddEffects() {
        using S = TPXVSoftShadow;
        using T = TPXCanvasTextStyling;
        // Shadow and glow are objects of the same class, so both groups of keys use the same
        // members and differ only in the accessor that picks the object.
        const auto shadow = &TPXLayer::SoftShadow, glow = &TPXLayer::InnerGlow;
        // The accessor dereferences what Font returns, so Font has to give an object for each kind
        // that the font keys below are registered for: lines, texts and angles.
        const auto font = [](TPXLayer& layer) -> TFont& { return *layer.Font(); };
        const auto styling = &TPXLayer::TextStyling;
        For(AllKinds)
            .Field("SoftShadowEnabled", shadow, &S::Enabled)
            .Field("SoftShadowRadius", shadow, &S::Radius)
            .Property("SoftShadowOffsetX", shadow, &S::OffsetX, &S::SetOffsetX)
            .Property("SoftShadowOffsetY", shadow, &S::OffsetY, &S::SetOffsetY)
            .Field("SoftShadowIntensity", shadow, &S::Intensity)
            .Field("SoftShadowColor", shadow, &S::ShadowColor)
            .Field("InnerGlowEnabled", glow, &S::Enabled)
            .Field("InnerGlowRadius", glow, &S::Radius)
            .Property("InnerGlowOffsetX", glow, &S::OffsetX, &S::SetOffsetX)
            .Property("InnerGlowOffsetY", glow, &S::OffsetY, &S::SetOffsetY)
            .Field("InnerGlowColor", glow, &S::ShadowColor);
        For({pxlkLine, pxlkText, pxlkAngle})
            .Property("FontName", font, &TFont::Name, &TFont::SetName)
            .Property("FontSize", font, &TFont::Size, &TFont::SetSize)
            .AtMost(LargestDetail)
            .Property("FontColor", font, &TFont::Color, &TFont::SetColor);
        For(AllKinds)
            .Property("TextBorderWidth", styling, &T::BorderWidth, &T::SetBorderWidth)
            .AtMost(LargestDetail)
            .Field("TextBorderColor", styling, &T::BorderColor)
            .Field("TextBorderLineJoin", styling, &T::BorderLineJoin)
            .Field("TextFillTransparency1", styling, &T::FillTransparency1)
            .Field("TextFillTransparency2", styling, &T::FillTransparency2)
            .Field("TextFillColor2", styling, &T::FillColor2)
            .Field("TextFillGradient", styling, &T::FillGradient);
    }

    void AddImageAndShape() {
        // From here on, keys name the class of their layer, and the set has to hold just the kind
        // that belongs to this class, as the cast in TKeysOf relies on it.
        For<TPXImageLayer>({pxlkImage})
            .Field("ImageResampleFilter", &TPXImageLayer::fResampleFilter)
            .Field("ImageUseResampleFilter", &TPXImageLayer::fUseResampleFilter)
            .Command("RestoreSize", &TPXImageLayer::RestoreSize);
        using F = TPXShapeLayerFields;
        const auto own = &TPXShapeLayer::Fields;
        For<TPXShapeLayer>({pxlkShape})
            .Field("Shape", own, &F::fShape)
            .Field("ShapeModifier", own, &F::fShapeModifier)
            .Field("AutoCurving", own, &F::fAutoCurving)
            .AtMost(LargestCurving);
    }

    void AddLine() {
        using L = TPXLineLayer;
        using F = TPXLineLayerFields;
        // Fields has to return a reference to the layer's own record, because the Field keys write
        // into what it returns.
        const auto own = &L::Fields;
        // Some names differ from their fields: "BorderShape" and the margins belong to the label
        // here, while AddText gives the same names to the text itself. The points are read as
        // bitmap coordinates, and two of them are needed. The last three keys can only be set.
        For<L>({pxlkLine})
            .Field("LineColor", own, &F::fLineColor)
            .Field("LineWidth", own, &F::fLineWidth)
            .AtMost(LargestDetail)
            .Field("LineStyle", own, &F::fLineStyle)
            .Field("LineFillColor", own, &F::fLineFillColor)
            .Field("LabelText", own, &F::fLabelText)
            .Field("LabelAlignment", own, &F::fLabelAlignment)
            .Field("LabelPosition", own, &F::fLabelPosition)
            .Property("LabelColor", &L::LabelBorderColor, &L::SetLabelBorderColor)
            .Property("LabelWidth", &L::LabelBorderWidth, &L::SetLabelBorderWidth)
            .AtMost(LargestDetail)
            .Field("BorderShape", own, &F::fLabelShape)
            .Field("ReadOnly", own, &F::fReadOnly)
            .Field("TextOverflow", own, &F::fTextOverflow)
            .Field("HorzMargin", own, &F::fLabelHorzMargin)
            .AtMost(LargestFraction)
            .Field("VertMargin", own, &F::fLabelVertMargin)
            .AtMost(LargestFraction)
            .Property("LineEndShape", &L::EndShape, &L::SetEndShape)
            .Property("LineShapeSize", &L::ShapeSize, &L::SetShapeSize)
            .AtMost(LargestDetail)
            .Property("LineStartShape", &L::StartShape, &L::SetStartShape)
            .Property("LineCurve", &L::Curve, &L::SetCurve)
            .Property(
                "LinePoints", [](L& line) { return PointsToText(line.GetPoints(pxpbBitmap)); },
                [](L& line, const QString& text) { line.SetPoints(PointsFromText<2>(text)); })
            .Command<TColor>("BorderColor", &L::SetBorderColor)
            .Command<int>("BorderWidth", &L::SetBorderWidth)
            .AtMost(LargestDetail)
            .Command<int>("LineLength", &L::SetLineLength)
            .AtMost(LargestSide);
    }

    void AddPolyline() {
        using L = TPXPolylineLayer;
        using F = TPXPolylineLayerFields;
        const auto own = &L::Fields;
        // SetPoints gets the text itself and so takes any number of points, unlike PointsFromText
        // with its fixed count. It is given the closed state that the layer has at that moment; in
        // a complete list, "PolylineClosed" follows and sets the field afterwards.
        For<L>({pxlkPolyline})
            .Property(
                "PolylinePoints", [](L& line) { return PointsToText(line.GetPoints(pxpbRange)); },
                [](L& line, const QString& text) { line.SetPoints(text, line.PolylineClosed(), false); })
            .Field("PolylineClosed", own, &F::fPolylineClosed)
            .Field("AutoSize", own, &F::fAutoSize)
            .Field("LineStyle", own, &F::fLineStyle)
            .Field("AutoCurving", own, &F::fAutoCurving)
            .AtMost(LargestCurving);
    }

    void AddAngle() {
        using L = TPXAngleLayer;
        // The points are read and set in the same coordinates, pxpbRange. In a complete list they
        // follow the keys of the box, so they are applied to a box that has already been set.
        // IncreaseAngle and DecreaseAngle work on the present sweep: from 30 degrees, an increase
        // by 15 asks for 45, and a negative number turns the direction round.
        For<L>({pxlkAngle})
            .Property(
                "AnglePoints", [](L& angle) { return PointsToText(angle.GetPoints(pxpbRange)); },
                [](L& angle, const QString& text) { angle.SetPoints(PointsFromText<3>(text), pxpbRange); })
            .Field("LabelText", &L::Fields, &TPXAngleLayerFields::fLabelText)
            .Property("AngleMode", &L::AngleMode, &L::SetAngleMode)
            .Command<double>("StartAngle", &L::SetStartAngle)
            .Command<double>("EndAngle", &L::SetEndAngle)
            .Command("InvertAngle", &L::InvertAngle)
            .Command<int>("IncreaseAngle",
                          [](L& angle, int by) { angle.SetSweepAngle(angle.SweepAngle() + by); })
            .Command<int>("DecreaseAngle",
                          [](L& angle, int by) { angle.SetSweepAngle(angle.SweepAngle() - by); });
    }

    void AddText() {
        using L = TPXTextLayer;
        using F = TPXTextLayerFields;
        const auto own = &L::Fields;
        For<L>({pxlkText})
            .Field("BorderShape", own, &F::fBorderShape)
            .Property("Text", &L::Text,
                      [](L& layer, const QString& text) {
                          // The formatted text would hide the new one. A complete list sets it again in its
                          // next line.
                          layer.fRichText.clear();
                          // The text goes into the field directly. SetProperties calls
                          // ContentChanged afterwards, which code that uses this field by itself
                          // would have to do as well.
                          layer.fText = text;
                      })
            .Property("RichText", &L::RichText,
                      [](L& layer, const QString& rtf) {
                          // The plain text is kept before SetRichText is called and put back after
                          // it, so a text set by the line before survives. If it was empty,
                          // whatever SetRichText left in the field stays.
                          const QString text = layer.fText;
                          layer.SetRichText(rtf);
                          if (!text.isEmpty()) // a complete list has already set the plain text
                              layer.fText = text;
                      })
            .Field("EnableFormatting", own, &F::fEnableFormatting)
            .Property("AutoSize", &L::AutoSize, &L::SetAutoSize)
            .Field("ReadOnly", own, &F::fReadOnly)
            .Field("TextOverflow", own, &F::fTextOverflow)
            .Field("TextAlignment", own, &F::fAlignment)
            .Field("TextLayout", own, &F::fLayout)
            .Field("WordWrap", own, &F::fWordWrap)
            .Field("HorzMargin", own, &F::fHorzMargin)
            .AtMost(LargestFraction)
            .Field("VertMargin", own, &F::fVertMargin)
            .AtMost(LargestFraction)
            .Field("BorderRotate", own, &F::fBorderRotate)
            .Field("TextOffsetX", own, &F::fTextOffsetX)
            .AtMost(LargestFraction)
            .Field("TextOffsetY", own, &F::fTextOffsetY)
            .AtMost(LargestFraction)
            .Field("MaxWidth", own, &F::fMaxWidth)
            .Command("SizeToFit", [](L& layer) {
                // The place has to be recorded before SizeToText changes the box, since Restore
                // works from what was recorded.
                const TTextPlace place(layer);
                layer.SizeToText();
                place.Restore(layer);
            });
    }

    std::vector<TLayerKey> fKeys;
};

TColor StrToLayerColor(const QString& text) {
    if (text == u"-1" || text == u"-2") {
        // "-1" and "-2" ask for a random colour, a new one at each call. The upper bound is
        // exclusive, so each channel lies between 0 and 254 for "-1" and between 105 and 254 for
        // "-2", which leaves out dark colours.
        const int darkest = text == u"-1" ? 0 : 105;
        const auto channel = [darkest] { return QRandomGenerator::global()->bounded(darkest, 255); };
        return RGB(channel(), channel(), channel());
    }
    // For a text that isn't a colour, the result is the given default.
    const TColor color = StringToColorDef(text, clBlack);
    // Unreadable text yields black from one call and white from the other, and the difference
    // reveals it. A real black or white gives the same result twice and is accepted.
    if (color != StringToColorDef(text, clWhite))
        RaiseMalformed(text);
    return color;
}

void TPXLayer::GetProperties(QStringList& lines) {
    // Settle comes before the first Read, so the values are taken from the settled layer. The
    // former content of the list is dropped.
    Settle();
    lines.clear();
    for (const TLayerKey& key : TPXLayerVocabulary::Keys())
        if (key.Read && key.Kinds.Has(fKind))
            lines << LayerPropertyPrefix + QLatin1String(key.Name) + u'=' + key.Read(*this);
}

void TPXLayer::SetProperties(const QStringList& lines) {
    // Lists contain the size before AspectRatioLocked and AutoSize. If these are to be turned off, that has
    // to happen first, or they would change the new size.
    if (ValueIn(lines, "Width") && ValueIn(lines, "Height")) {
        Settle();
        // True only if the list has the key and its value reads as False. A missing key leaves the
        // present state alone.
        const auto turnsOff = [&](const char* key) {
            const std::optional<QString> value = ValueIn(lines, key);
            return value && !FromText<bool>(*value);
        };
        if (turnsOff("AspectRatioLocked"))
            fAspectRatioLocked = false;
        if (auto* text = dynamic_cast<TPXTextLayer*>(this)) {
            if (turnsOff("AutoSize"))
                text->SetAutoSize(false);
            // The locked proportions affect the size of a text, but have no key. They are taken from the new
            // box.
            const TSize size{ValueIn(lines, "Width")->toInt(), ValueIn(lines, "Height")->toInt()};
            // The proportions are taken over only if the list locks them and the size is usable,
            // which also rules out a division by zero: 200 by 100 gives 2.0. If the layer is
            // already locked and has this very size, its stored proportions stay, as those from a
            // rounded size could be less exact.
            if (ValueIn(lines, "AspectRatioLocked") && !turnsOff("AspectRatioLocked") &&
                std::min(size.Width, size.Height) > 0 && std::max(size.Width, size.Height) <= LargestSide &&
                (!fAspectRatioLocked || size != TSize{Width(), Height()})) {
                fAspectRatioLocked = true;
                fOriginalAspectRatio = double(size.Width) / size.Height;
            }
        }
    }
    // Lines are applied one by one in their order, so a later line can override an earlier one.
    // Lines without an equals sign are skipped. Only the first sign separates: "PXLP_Name=a=b"
    // sets the name "a=b".
    for (const QString& line : lines)
        if (const qsizetype sign = line.indexOf(u'='); sign >= 0)
            SetProperties(line.left(sign), line.mid(sign + 1));
}

void TPXLayer::SetProperties(const QString& propertyName, const QString& value) {
    const QString name = Trimmed(propertyName);
    if (name.isEmpty())
        return;
    // The view points into `name`, which has to live until the loop ends. Without the prefix the
    // view is empty and matches no key, since none has an empty name.
    const QStringView wanted = name.startsWith(LayerPropertyPrefix, Qt::CaseInsensitive)
                                   ? QStringView(name).mid(LayerPropertyPrefix.size())
                                   : QStringView();
    for (const TLayerKey& key : TPXLayerVocabulary::Keys()) {
        if (!key.Kinds.Has(fKind) || wanted.compare(QLatin1String(key.Name), Qt::CaseInsensitive) != 0)
            continue;
        // A refused value ends the call before ContentChanged and LayerChanged, so nobody is told
        // of a change. Exceptions of other types pass through to the caller.
        try {
            key.Write(*this, Trimmed(value));
        } catch (const EPlatformError&) {
            return;
        }
        ContentChanged(); // fields are set without updating the box
        break;
    }
    LayerChanged(true, true);
}

}
