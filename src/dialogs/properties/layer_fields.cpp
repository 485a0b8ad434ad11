/*
 * Ties the controls of the property frame to a layer through a table of fields, each with a
 * loader, a storer and the kinds of layer to which it applies. The constructor fills the table,
 * Load shows a layer, and Store writes only the fields that were edited. A changed control reaches
 * Edited, which marks its entries and tells the owner; after storing, the owner calls
 * ShowConsequences to refresh what the edit changed elsewhere. While fLoading is set, changes come
 * from the code and don't count as edits.
 */
#include "dialogs/properties/layer_fields.h"

#include <cmath>

#include <QCheckBox>
#include <QLineEdit>
#include <QListWidget>
#include <QScrollBar>
#include <QSlider>
#include <QSpinBox>
#include <QTabWidget>

#include "dialogs/forms/list_items.h"
#include "dialogs/properties/control_grid.h"
#include "dialogs/pxxColorButton.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/definitions/temporarily.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/pxxRichEdit.h"
#include "viewer/layers/layer_turning.h"

namespace pixolan {

namespace {

// The kinds of layer that can be treated as a Layer; without an entry of its own, a class gets all
// six. Add casts on the strength of this set without checking, so a derived class that is used
// there needs its own entry.
template <typename Layer>
constexpr TSet<TPXLayerKind> KindsOf{pxlkImage, pxlkShape, pxlkLine, pxlkPolyline, pxlkText, pxlkAngle};
template <>
constexpr TSet<TPXLayerKind> KindsOf<TPXShapeLayer>{pxlkShape};
template <>
constexpr TSet<TPXLayerKind> KindsOf<TPXLineLayer>{pxlkLine};
template <>
constexpr TSet<TPXLayerKind> KindsOf<TPXTextLayer>{pxlkText};
template <>
constexpr TSet<TPXLayerKind> KindsOf<TPXAngleLayer>{pxlkAngle};

// The value of each kind of control.

// clang-format off
bool ValueOf(const QCheckBox* box) { return box->isChecked(); }
int ValueOf(const QSpinBox* field) { return field->value(); }
int ValueOf(const QSlider* track) { return track->value(); }
int ValueOf(const QComboBox* list) { return list->currentIndex(); }
TColor ValueOf(const TPXColorButton* button) { return button->SelectedColor(); }
QString ValueOf(const QLineEdit* edit) { return edit->text(); }
QString ValueOf(const TPXMemo* memo) { return memo->Text(); }

void Show(QCheckBox* box, bool on) { box->setChecked(on); }
// Takes a double, so that whole and fractional properties can share it; the layer keeps its
// fraction as long as the field isn't edited.
void Show(QSpinBox* field, double number) { ShowNumber(*field, RoundCoordinate(number)); }
// Unlike the number field above, a slider limits the value to its range.
void Show(QSlider* track, double number) { track->setValue(RoundCoordinate(number)); }
void Show(QComboBox* list, int index) { list->setCurrentIndex(index); }
void Show(TPXColorButton* button, TColor color) { button->SetSelectedColor(color); }
void Show(TPXMemo* memo, const QString& text) { memo->SetText(text); }
// clang-format on

void Show(QLineEdit* edit, const QString& text) {
    if (edit->text() != text) // otherwise the caret would move
        edit->setText(text);
}

QStringList LinesOf(const TPXMemo& memo) {
    return memo.Text().split(QLatin1String("\r\n"));
}

// Truncates, but allows for rounding errors: 0.29 is slightly less than 29 hundredths.
int Percent(double fraction) {
    // 0.29 * 100 gives 28.999999999999996, which would be cut to 28; with the small addition it
    // becomes 29. A fraction of 0.299 still gives 29.
    return TruncCoordinate(fraction * 100 + 1e-6);
}

// The slider's value rises with the curvature, while the layer's value falls. Each is 10 divided by the
// other.
double OtherCurveMeasure(double curve) {
    // A curve of 2 is shown as 5, and 5 on the slider is stored as 2. Zero means a straight line
    // on both sides and must not be used as a divisor.
    return curve == 0 ? 0 : 10 / curve;
}

// A text layer has two rotations, that of its frame and that of the layer itself. The frame's is
// shown only if the view turns nothing but the shape.
double RotationOf(TPXLayer& layer) {
    const auto* text = dynamic_cast<TPXTextLayer*>(&layer);
    const bool isOfFrame = text && layer.Owner()->LayersTextRotateMode() == pxrmShapeOnly;
    return isOfFrame ? text->BorderRotate() : TurnOf(layer);
}

void SetRotation(TPXLayer& layer, double degrees) {
    auto* text = dynamic_cast<TPXTextLayer*>(&layer);
    // Other layers count as pxrmTextOnly, so `text` is used only where it isn't null. A mode that
    // is neither of the two named here turns both the frame and the layer.
    const TPXTextRotateMode mode = text ? layer.Owner()->LayersTextRotateMode() : pxrmTextOnly;
    if (mode != pxrmTextOnly)
        text->SetBorderRotate(degrees);
    if (mode != pxrmShapeOnly)
        TurnTo(layer, degrees);
}

bool IsDisplaced(const TPXVSoftShadow& shadow) {
    return shadow.OffsetX() != 0 || shadow.OffsetY() != 0;
}

void Displace(TPXVSoftShadow& shadow, int offset) {
    shadow.SetOffsetX(offset);
    shadow.SetOffsetY(offset);
}

std::array<double, 4> PlaceOf(const TPXLayer& layer) {
    return {layer.WidthD(), layer.HeightD(), layer.PosXD(), layer.PosYD()};
}

// Takes the place of a loader or storer if another entry, or the editor, does that part.
constexpr auto Nothing = [](TPXLayer&) {};

}

// Loading and storing

TLayerFields::TLayerFields(TPXBaseLayerPropsFrame& frame, TEditEvent onEdit)
    : fFrame(frame), fTellEdit(std::move(onEdit)) {
    // Load and Store go through the table in the order in which it is filled, so a later entry
    // finds the controls and the layer as the earlier ones left them.
    AddGeneral();
    AddPlace();
    AddStyle();
    AddEffects();
    AddFont({pxlkLine, pxlkText}, frame.updFontSize, frame.btnFontColor, frame.chkFontBold,
            frame.chkFontItalics);
    AddFont({pxlkAngle}, frame.updAngleFontSize, frame.btnAngleFontColor, frame.chkAngleFontBold,
            frame.chkAngleFontItalics);
    AddShape();
    AddLine();
    AddText();
    AddAngle();
}

// The returned entry is there to have its Kinds or FollowsOthers set right away, as adding another
// may move it. An entry with a null control takes part in loading but can't be marked as edited.
template <typename Layer, typename Loader, typename Storer>
TLayerFields::TField& TLayerFields::Add(QWidget* control, Loader load, Storer store) {
    Watch(control);
    fFields.push_back({control, KindsOf<Layer>, [load](TPXLayer& layer) { load(static_cast<Layer&>(layer)); },
                       [store](TPXLayer& layer) { store(static_cast<Layer&>(layer)); }});
    return fFields.back();
}

// The type of the property comes from the getter, and the control's value is converted to it for
// the setter. For an enum in a list, entry 2 becomes the enum value 2, so both must have the same
// order.
template <typename Layer, typename Control, typename Getter, typename Setter>
TLayerFields::TField& TLayerFields::Tie(Control* control, Getter get, Setter set) {
    using TValue = std::remove_cvref_t<std::invoke_result_t<Getter, Layer&>>;
    return Add<Layer>(
        control, [=](Layer& layer) { Show(control, std::invoke(get, layer)); },
        [=](Layer& layer) {
            // The index is -1 while nothing is chosen, and that must not reach the layer as an
            // enum value.
            if constexpr (std::is_enum_v<TValue> && std::is_base_of_v<QComboBox, Control>)
                if (ValueOf(control) < 0)
                    return;
            std::invoke(set, layer, TValue(ValueOf(control)));
        });
}

// The detail is loaded by the entry of its box. While the box is off, a changed detail stays in
// the control, and the box's own storer writes it when the box is switched on.
template <typename Control, typename Setter>
void TLayerFields::TieDetail(const QCheckBox* box, Control* control, Setter set) {
    Add(control, Nothing, [=](TPXLayer& layer) {
        if (box->isChecked())
            std::invoke(set, layer, ValueOf(control));
    });
}

template <typename Control, typename Signal>
void TLayerFields::Rule(Control* control, Signal signal, std::function<void()> rule) {
    // With the frame as context, the connection ends with the frame, which the editor deletes
    // before this object.
    QObject::connect(control, signal, &fFrame, [this, rule] {
        if (!fLoading)
            rule();
    });
}

void TLayerFields::Watch(QWidget* control) {
    // A control can have several entries: memText, for example, has one for lines and one for text
    // layers. A second connection would report each change twice.
    if (std::ranges::count(fWatched, control) > 0)
        return;
    fWatched.push_back(control);
    const auto chosen = [this, control] { Edited(control, false); };
    // Typed changes wait longer before they are stored. Number fields count as typed, with the
    // exception of updTextBorder.
    const auto typed = [this, control] { Edited(control, true); };
    if (auto* box = qobject_cast<QCheckBox*>(control))
        Rule(box, &QCheckBox::toggled, chosen);
    else if (auto* track = qobject_cast<QSlider*>(control))
        Rule(track, &QSlider::valueChanged, chosen);
    else if (auto* list = qobject_cast<QComboBox*>(control))
        Rule(list, &QComboBox::currentIndexChanged, chosen);
    else if (auto* button = dynamic_cast<TPXColorButton*>(control))
        button->OnChange = [chosen](TPXColorButton&) { chosen(); };
    else if (auto* number = qobject_cast<QSpinBox*>(control))
        number == fFrame.updTextBorder ? Rule(number, &QSpinBox::valueChanged, chosen)
                                       : Rule(number, &QSpinBox::valueChanged, typed);
    else if (auto* edit = qobject_cast<QLineEdit*>(control))
        Rule(edit, &QLineEdit::textChanged, typed);
    else if (auto* memo = qobject_cast<QPlainTextEdit*>(control))
        Rule(memo, &QPlainTextEdit::textChanged, typed);
}

void TLayerFields::Edited(const QWidget* control, bool isTyped) {
    // Rule has checked this for signals already, but the colour buttons and the editor of
    // formatted text call in directly.
    if (fLoading)
        return;
    // The kind decides between entries that share a control, so memText is stored as the label of
    // a line or as the text of a text layer, not as both.
    for (TField& field : fFields)
        field.IsEdited |= field.Control == control && field.Kinds.Has(fKind);
    fTellEdit(isTyped);
}

bool TLayerFields::HasEdits() const {
    return std::ranges::any_of(fFields, &TField::IsEdited);
}

void TLayerFields::DropEdits() {
    for (TField& field : fFields)
        field.IsEdited = false;
}

void TLayerFields::Load(TPXLayer* layer) {
    const TTemporarily loading(fLoading, true);
    DropEdits();
    // Without a layer, only the numbers for place and angle are cleared. The other controls keep
    // what they show, on pages that Update has disabled.
    if (!layer) {
        for (QSpinBox* field : {fFrame.updPosX, fFrame.updPosY, fFrame.updWidth, fFrame.updHeight,
                                fFrame.updStartAngle, fFrame.updSweepAngle})
            field->setValue(0);
        return;
    }
    fKind = layer->Kind();
    // The next typed size starts from the layer as it is now, and not from an older snapshot.
    fResizedBy = nullptr;
    for (const TField& field : fFields)
        if (field.Kinds.Has(fKind))
            field.Load(*layer);
    LoadPropertyLines(*layer);
    fFrame.UpdateControlStates(*layer);
}

void TLayerFields::Store(TPXLayer& layer) {
    // The mark is removed before the storer runs, so that an edit that comes up during storing
    // isn't wiped out. Entries that are skipped get WasJustStored reset, so it refers to the
    // latest pass only.
    for (TField& field : fFields)
        if ((field.WasJustStored = std::exchange(field.IsEdited, false)))
            field.Store(layer);
    // Any other edit ends the typing of a size.
    if (std::ranges::any_of(fFields, [this](const TField& field) {
            return field.WasJustStored && field.Control != fResizedBy;
        }))
        fResizedBy = nullptr;
}

// Typing "150" passes through 1 and 15, but a layer with a label or line ends can't become that small. Each
// step therefore starts from the layer as it was before the typing, unless it has been moved since.
void TLayerFields::StoreSize(TPXLayer& layer, const QSpinBox* side) {
    // With a layer of 200 by 100 and a locked ratio, a pause after "15" gives 15 by 7.5. When
    // "150" follows, the layer first returns to 200 by 100 and then becomes 150 by 75, without the
    // rounding or the limits of the small size.
    if (std::exchange(fResizedBy, side) == side && fSizedTo == PlaceOf(layer))
        fBeforeSize->Restore(layer);
    else
        fBeforeSize = std::make_unique<TLayerSnapshot>(layer);
    const bool isWidth = side == fFrame.updWidth;
    const TDPoint before{layer.WidthD(), layer.HeightD()};
    const double length = isWidth ? before.X : before.Y;
    // A side of length 0 has no ratio to keep and would lead to a division by zero, so then only
    // the typed side is set.
    const bool both = layer.AspectRatioLocked() && length > 0;
    // If 150 is typed for a width of 200, the scale is 0.75, and a height of 100 becomes 75. With
    // a scale of 1, the other side keeps its length.
    const double scale = both ? side->value() / length : 1;
    const TDPoint wanted{isWidth ? side->value() : before.X * scale,
                         isWidth ? before.Y * scale : side->value()};
    // The room for a label depends on the size, so the size may need several passes.
    constexpr int MostPasses = 5;
    const auto fits = [&] {
        return std::abs(layer.WidthD() - wanted.X) < 0.5 && std::abs(layer.HeightD() - wanted.Y) < 0.5;
    };
    // The first pass runs even if the size fits already, and further ones only while a side is off
    // by half a unit or more. The limit ends the loop for a layer that can't take the wanted size.
    for (int pass = 0; pass < MostPasses && (pass == 0 || !fits()); ++pass) {
        if (isWidth || both)
            layer.SetWidthD(wanted.X);
        if (!isWidth || both)
            layer.SetHeightD(wanted.Y);
    }
    // The lines of a text that was to grow beyond its box now end at the width that the user wants.
    if (auto* text = dynamic_cast<TPXTextLayer*>(&layer);
        text && isWidth && !text->AutoSize() && text->LineLimit() > 0)
        text->SetLineLimit(0);
    // This is the place that the layer really took, which may differ from the wanted one. The next
    // step compares with it to find out whether the layer was changed in between.
    fSizedTo = PlaceOf(layer);
}

// Fields that were just stored are left out, as the user may still be typing: 370 degrees, on the way to
// 3700, must not turn into 10.
void TLayerFields::ShowConsequences(TPXLayer& layer) {
    {
        // Showing the new values must not mark them as edits, or they would be written back in
        // rounded form.
        const TTemporarily loading(fLoading, true);
        for (const TField& field : fFields)
            if (field.FollowsOthers && !field.WasJustStored && field.Kinds.Has(fKind))
                field.Load(layer);
        // Once the user has changed the property lines, they are left alone until btnUpdateProps
        // stores them or a layer is loaded.
        if (LinesOf(*fFrame.memProps) == fPropertyLines)
            LoadPropertyLines(layer);
    }
    // Outside the scope above on purpose of the order: if this changes a control, it counts as an
    // edit, which ApplyWaitingEdits stores in its next round.
    fFrame.UpdateControlStates(layer);
}

// The Advanced tab

void TLayerFields::LoadPropertyLines(TPXLayer& layer) {
    QStringList lines;
    layer.GetProperties(lines);
    QScrollBar& bar = *fFrame.memProps->verticalScrollBar();
    // New text would scroll the memo back to the top, so the position is put back afterwards.
    const int firstLine = bar.value();
    fFrame.memProps->SetText(lines.join(QLatin1String("\r\n")));
    bar.setValue(firstLine);
    // Read back from the memo and not taken from the list, so that later comparisons are between
    // texts that have gone through the same control.
    fPropertyLines = LinesOf(*fFrame.memProps);
}

// Unchanged lines would round the values that they describe, and undo the effect of the changed ones.
void TLayerFields::StorePropertyLines(TPXLayer& layer) {
    QStringList lines = LinesOf(*fFrame.memProps);
    // A line is dropped if it equals any loaded line, wherever it stands now. Only new or altered
    // lines are passed on, so deleting a line doesn't change its property.
    lines.removeIf([this](const QString& line) { return fPropertyLines.contains(line); });
    layer.SetProperties(lines);
}

// The table

void TLayerFields::AddGeneral() {
    using L = TPXLayer;
    TPXBaseLayerPropsFrame& f = fFrame;
    Tie(f.edtName, &L::Name, &L::SetName);
    Tie(f.chkLayerCropped, &L::Cropped, &L::SetCropped);
    Tie(f.chkLayerLocked, &L::Locked, &L::SetLocked);
    Tie(f.chkIsMask, &L::IsMask, [](L& layer, bool isMask) {
        // Only a layer that becomes a mask through this box is marked as temporary; one that was a
        // mask before keeps its setting.
        if (isMask && !layer.IsMask())
            layer.SetMaskIsTemporary(true);
        layer.SetIsMask(isMask);
    });
    // A mask isn't shown as a layer, and only a mask can be inverted: switching the box on clears
    // chkLayerVisible, and switching it off clears chkMaskInverted. Both report their change
    // themselves and are stored as edits of their own.
    Rule(f.chkIsMask, &QCheckBox::toggled,
         [&f] { (f.chkIsMask->isChecked() ? f.chkLayerVisible : f.chkMaskInverted)->setChecked(false); });
    Tie(f.chkMaskInverted, &L::MaskInverted, &L::SetMaskInverted);
    Tie(f.chkLayerVisible, &L::Visible, &L::SetVisible);
    // These two are only loaded here, as the editor writes them at once.
    Add(
        nullptr,
        [&f](L& layer) {
            const auto* polyline = dynamic_cast<TPXPolylineLayer*>(&layer);
            Show(f.chkPolylineClosed, polyline && polyline->PolylineClosed());
            Show(f.chkAspectRatio, layer.AspectRatioLocked());
        },
        Nothing);
}

void TLayerFields::AddPlace() {
    using L = TPXLayer;
    // Place, size and rotation can change through other edits, such as the height when a width is
    // typed with a locked ratio. FollowsOthers makes ShowConsequences load them again.
    Tie(fFrame.updPosX, &L::PosX, &L::SetPosX).FollowsOthers = true;
    Tie(fFrame.updPosY, &L::PosY, &L::SetPosY).FollowsOthers = true;
    // The setter ignores the number that it is given, because StoreSize needs the control itself
    // to know which side is being typed.
    for (QSpinBox* side : {fFrame.updWidth, fFrame.updHeight})
        Tie(side, side == fFrame.updWidth ? &L::Width : &L::Height, [this, side](L& layer, int) {
            StoreSize(layer, side);
        }).FollowsOthers = true;
    Tie(fFrame.updRotate, RotationOf, SetRotation).FollowsOthers = true;
}

void TLayerFields::AddStyle() {
    using L = TPXLayer;
    TPXBaseLayerPropsFrame& f = fFrame;
    Add(
        f.chkBorder,
        [&f](L& layer) {
            // A border needs both a colour and a width. If either is missing, the controls offer
            // black and a width of 1 for the moment when the box is switched on.
            const bool has = layer.BorderColor() != clNone && layer.BorderWidth() > 0;
            Show(f.chkBorder, has);
            Show(f.btnBorderColor, has ? layer.BorderColor() : clBlack);
            Show(f.updBorderWidth, has ? layer.BorderWidth() : 1);
        },
        [&f](L& layer) {
            // Switching the border off only clears the colour; the width in the layer stays as it
            // was.
            layer.SetBorderColor(ValueOf(f.chkBorder) ? ValueOf(f.btnBorderColor) : clNone);
            if (ValueOf(f.chkBorder))
                layer.SetBorderWidth(ValueOf(f.updBorderWidth));
        });
    TieDetail(f.chkBorder, f.btnBorderColor, &L::SetBorderColor);
    TieDetail(f.chkBorder, f.updBorderWidth, &L::SetBorderWidth);

    Add(
        f.chkFill,
        [&f](L& layer) {
            // White is merely an offer while there is no fill, and it reaches the layer only when
            // the box is switched on.
            Show(f.chkFill, layer.FillColor() != clNone);
            Show(f.btnFillColor, layer.FillColor() != clNone ? layer.FillColor() : clWhite);
        },
        [&f](L& layer) { layer.SetFillColor(ValueOf(f.chkFill) ? ValueOf(f.btnFillColor) : clNone); });
    TieDetail(f.chkFill, f.btnFillColor, &L::SetFillColor);

    // The list and the colour button share this storer, as the second colour also tells whether
    // there is a gradient at all. A colour that is picked while the list shows none therefore
    // leaves clNone in the layer. The type of gradient isn't touched when the gradient is removed.
    const auto storeGradient = [&f](L& layer) {
        const bool has = ValueOf(f.cmbGradient) > gpgNone;
        layer.SetFillColor2(has ? ValueOf(f.btnFillColor2) : clNone);
        if (has)
            layer.SetFillGradient(TPXGDIPlusGradient(ValueOf(f.cmbGradient)));
    };
    Add(
        f.cmbGradient,
        [&f](L& layer) {
            const bool has = layer.FillColor2() != clNone;
            Show(f.cmbGradient, has ? layer.FillGradient() : gpgNone);
            Show(f.btnFillColor2, has ? layer.FillColor2() : clBlue);
        },
        storeGradient);
    Add(f.btnFillColor2, Nothing, storeGradient);

    // The layer holds a fraction: 29 on the track is stored as 0.29, which Percent turns into 29
    // again.
    Tie(
        f.trkFillOpacity, [](L& layer) { return Percent(layer.FillOpacity()); },
        [](L& layer, int percent) { layer.SetFillOpacity(percent / 100.0); });
    Tie(
        f.trkOpacity, [](L& layer) { return Percent(layer.Opacity()); },
        [](L& layer, int percent) { layer.SetOpacity(percent / 100.0); });
    Tie(f.cmbOperation, &L::Operation, &L::SetOperation);
}

void TLayerFields::AddEffects() {
    using L = TPXLayer;
    TPXBaseLayerPropsFrame& f = fFrame;
    const auto showGlow = [](const TPXVSoftShadow& glow, QSpinBox* size, TPXColorButton* color) {
        Show(size, glow.Radius);
        Show(color, TRGBToColor(glow.ShadowColor));
    };
    const auto storeGlow = [](TPXVSoftShadow& glow, const QSpinBox* size, const TPXColorButton* color) {
        glow.Radius = ValueOf(size);
        glow.ShadowColor = ColorToTRGB(ValueOf(color));
    };
    // The pointer to a member lets the inner and the outer glow share these entries. Each writes
    // one value, so changing the size leaves the stored colour alone.
    const auto tieGlowDetails = [this](TPXVSoftShadow L::*glow, QCheckBox* box, QSpinBox* size,
                                       TPXColorButton* color) {
        TieDetail(box, size, [glow](L& layer, int radius) { (layer.*glow).Radius = radius; });
        TieDetail(box, color, [glow](L& layer, TColor to) { (layer.*glow).ShadowColor = ColorToTRGB(to); });
    };

    Add(
        f.chkInnerGlow,
        [&f, showGlow](L& layer) {
            Show(f.chkInnerGlow, layer.InnerGlow.Enabled);
            // While the glow is off, its size and colour controls keep what they last showed.
            if (layer.InnerGlow.Enabled)
                showGlow(layer.InnerGlow, f.updInnerGlow, f.btnInnerGlowColor);
        },
        [&f, storeGlow](L& layer) {
            layer.InnerGlow.Enabled = ValueOf(f.chkInnerGlow);
            if (layer.InnerGlow.Enabled)
                storeGlow(layer.InnerGlow, f.updInnerGlow, f.btnInnerGlowColor);
        });
    tieGlowDetails(&L::InnerGlow, f.chkInnerGlow, f.updInnerGlow, f.btnInnerGlowColor);

    // An outer glow is a shadow directly below its layer, so a layer can have only one of them.
    const auto loadShadow = [&f, showGlow](L& layer) {
        const TPXVSoftShadow& shadow = layer.SoftShadow;
        // The offset alone tells the two apart: an enabled shadow at 0, 0 is shown as an outer
        // glow, one at 4, 4 as a soft shadow.
        Show(f.chkOuterGlow, shadow.Enabled && !IsDisplaced(shadow));
        Show(f.chkSoftShadow, shadow.Enabled && IsDisplaced(shadow));
        if (ValueOf(f.chkOuterGlow)) {
            showGlow(shadow, f.updOuterGlow, f.btnOuterGlowColor);
        } else if (ValueOf(f.chkSoftShadow)) {
            Show(f.updSoftShadow, shadow.OffsetX());
            Show(f.updSSIntensity, shadow.Intensity);
        }
    };
    // Both boxes write to the same shadow record, so each branch sets all of its values; otherwise
    // a new outer glow would keep the offset and intensity of the former soft shadow.
    const auto storeShadow = [&f, storeGlow](L& layer) {
        TPXVSoftShadow& shadow = layer.SoftShadow;
        shadow.Enabled = ValueOf(f.chkOuterGlow) || ValueOf(f.chkSoftShadow);
        if (ValueOf(f.chkOuterGlow)) {
            Displace(shadow, 0);
            storeGlow(shadow, f.updOuterGlow, f.btnOuterGlowColor);
            shadow.Intensity = 100;
        } else if (ValueOf(f.chkSoftShadow)) {
            // A single number serves for both directions. The radius of 3 and the black colour are
            // fixed, so storing the box replaces other values that the layer may have had.
            Displace(shadow, ValueOf(f.updSoftShadow));
            shadow.Radius = 3;
            shadow.ShadowColor = ColorToTRGB(clBlack);
            shadow.Intensity = ValueOf(f.updSSIntensity);
        }
    };
    Add(f.chkOuterGlow, loadShadow, storeShadow);
    // The entry for chkOuterGlow has loaded this box already.
    Add(f.chkSoftShadow, Nothing, storeShadow);
    const auto excludes = [this](QCheckBox* box, QCheckBox* other) {
        // Switching one box on clears the other, while switching it off leaves the other as it is.
        // The two rules can't chase each other: the box that was cleared is off, so its own rule
        // gives the first box the state that it already has.
        Rule(box, &QCheckBox::toggled, [=] { other->setChecked(other->isChecked() && !box->isChecked()); });
    };
    excludes(f.chkOuterGlow, f.chkSoftShadow);
    excludes(f.chkSoftShadow, f.chkOuterGlow);
    tieGlowDetails(&L::SoftShadow, f.chkOuterGlow, f.updOuterGlow, f.btnOuterGlowColor);
    TieDetail(f.chkSoftShadow, f.updSoftShadow, [](L& layer, int by) { Displace(layer.SoftShadow, by); });
    TieDetail(f.chkSoftShadow, f.updSSIntensity, [](L& layer, int to) { layer.SoftShadow.Intensity = to; });

    Add(
        f.chkFeather,
        [&f](L& layer) {
            // The layer has no switch for feathering, so a width of 0 stands for off, both here
            // and in the storer.
            Show(f.chkFeather, layer.AlphaEdgeFeathering() > 0);
            if (layer.AlphaEdgeFeathering() > 0)
                Show(f.updEdgeFeather, layer.AlphaEdgeFeathering());
        },
        [&f](L& layer) {
            layer.SetAlphaEdgeFeathering(ValueOf(f.chkFeather) ? ValueOf(f.updEdgeFeather) : 0);
        });
    TieDetail(f.chkFeather, f.updEdgeFeather, &L::SetAlphaEdgeFeathering);
}

// Called once for lines and text layers and once for angles, which have separate controls. The
// entries are made for TPXLayer and would apply to all six kinds, so their Kinds are narrowed
// here: Font() is used without a null check, while PromptForFont expects that it can be null.
void TLayerFields::AddFont(TKinds kinds, QSpinBox* size, TPXColorButton* color, QCheckBox* bold,
                           QCheckBox* italic) {
    using L = TPXLayer;
    const auto tie = [&](auto* control, auto get, auto set) {
        Tie(
            control, [get](L& layer) { return std::invoke(get, *layer.Font()); },
            [set](L& layer, auto value) { std::invoke(set, *layer.Font(), value); })
            .Kinds = kinds;
    };
    const auto tieStyle = [&](QCheckBox* box, TFontStyle style) {
        tie(
            box, [style](TFont& font) { return font.Style().Has(style); },
            [styles = TFontStyles{style}](TFont& font, bool on) {
                // Adds or removes a single style, so that the others in the set are kept.
                font.SetStyle(on ? font.Style() + styles : font.Style() - styles);
            });
    };
    tie(size, &TFont::Size, &TFont::SetSize);
    tie(color, &TFont::Color, &TFont::SetColor);
    tieStyle(bold, fsBold);
    tieStyle(italic, fsItalic);
}

void TLayerFields::AddShape() {
    using L = TPXShapeLayer;
    // The shape is only loaded here, as the editor writes it at once.
    Add<L>(
        nullptr, [list = fFrame.lbxShape](L& layer) { list->setCurrentRow(layer.Shape()); }, Nothing);
    Tie<L>(fFrame.updModifier, &L::ShapeModifier, &L::SetShapeModifier);
    Tie<L>(fFrame.trkAutoCurving, &L::AutoCurving, &L::SetAutoCurving);
}

void TLayerFields::AddLine() {
    using L = TPXLineLayer;
    TPXBaseLayerPropsFrame& f = fFrame;
    Tie<L>(f.cmbLabelPosition, &L::LabelPosition, &L::SetLabelPosition);
    Tie<L>(f.chkRulerMode, &L::IsRuler,
           [](L& layer, bool on) { layer.SetRulerMode(on ? pxrmLabel : pxrmNone); });
    Tie<L>(f.cmbStartShape, &L::StartShape, &L::SetStartShape);
    Tie<L>(f.cmbEndShape, &L::EndShape, &L::SetEndShape);
    Tie<L>(f.updShapeSize, &L::ShapeSize, &L::SetShapeSize);
    Tie<L>(f.cmbLineStyle, &L::LineStyle, &L::SetLineStyle);
    // The track alone represents the curve, and the box shows whether it is away from zero. Rules
    // don't run during loading, so the loader has to set both.
    Add<L>(
        f.trkLineCurve,
        [&f](L& layer) {
            Show(f.trkLineCurve, OtherCurveMeasure(layer.Curve()));
            Show(f.chkLineCurve, layer.Curve() != 0);
        },
        [&f](L& layer) { layer.SetCurve(OtherCurveMeasure(ValueOf(f.trkLineCurve))); });
    Rule(f.trkLineCurve, &QSlider::valueChanged,
         [&f] { Show(f.chkLineCurve, ValueOf(f.trkLineCurve) != 0); });
    // Clearing the box moves the track to 0, and the track's own change then stores the straight
    // line. The box has no entry in the table, so it isn't stored itself.
    Rule(f.chkLineCurve, &QCheckBox::toggled, [&f] {
        if (!ValueOf(f.chkLineCurve))
            Show(f.trkLineCurve, 0);
    });

    Tie<L>(f.memText, &L::LabelText, &L::SetLabelText);
    // Typing a label while the list stands at its first entry moves the list to pxlpAtStart, which
    // is stored as an edit of its own. The kind is checked because text layers use the same memo.
    Rule(f.memText, &QPlainTextEdit::textChanged, [this, &f] {
        if (fKind == pxlkLine && ValueOf(f.cmbLabelPosition) == 0 && !ValueOf(f.memText).isEmpty())
            Show(f.cmbLabelPosition, pxlpAtStart);
    });
    Tie<L>(f.cmbAlignment, &L::LabelAlignment, &L::SetLabelAlignment);
    Tie<L>(f.cmbTextShape, &L::LabelShape, &L::SetLabelShape);
    Tie<L>(f.chkReadOnly, &L::ReadOnly, &L::SetReadOnly);
}

void TLayerFields::AddText() {
    using L = TPXTextLayer;
    TPXBaseLayerPropsFrame& f = fFrame;
    // The text border and its colour belong to the styling that TPXLayer offers, so these two
    // entries apply to every kind in the table and not just to text layers.
    Tie(
        f.updTextBorder, [](TPXLayer& layer) { return layer.TextStyling().BorderWidth(); },
        [](TPXLayer& layer, int width) { layer.TextStyling().SetBorderWidth(width); });
    Tie(
        f.btnTextBorder, [](TPXLayer& layer) { return layer.TextStyling().BorderColor; },
        [](TPXLayer& layer, TColor color) { layer.TextStyling().BorderColor = color; });

    Tie<L>(f.memText, &L::Text, &L::SetText);
    // The tab represents the editor of formatted text, which doesn't exist yet.
    Add<L>(
        f.tabText, [this](L& layer) { LoadFormattedText(layer); },
        [&f](L& layer) { layer.SetTypedRichText(f.RichEditor->RTFText()); });
    Tie<L>(f.cmbAlignment, &L::AlignmentOfLines, [this](L& layer, TPXAlignment alignment) {
        layer.SetAlignment(alignment);
        // Replacing the content makes the editor of formatted text report a change, which must not
        // be taken for typing.
        const TTemporarily loading(fLoading, true);
        LoadFormattedText(layer); // its paragraphs have changed, too
    }).FollowsOthers = true;
    Tie<L>(f.cmbTextLayout, &L::Layout, &L::SetLayout);
    Tie<L>(f.cmbTextShape, &L::BorderShape, &L::SetBorderShape);
    Tie<L>(f.chkAutoSize, &L::AutoSize, &L::SetAutoSize);
    Tie<L>(f.chkReadOnly, &L::ReadOnly, &L::SetReadOnly);
    Tie<L>(f.chkWordWrap, &L::WordWrap, &L::SetWordWrap);
}

void TLayerFields::LoadFormattedText(TPXTextLayer& layer) {
    if (!layer.EnableFormatting())
        return;
    // Created for the first text layer that allows formatting. The storer of tabText uses the
    // editor without a null check, which works because that entry can be marked as edited only
    // through the callback set here.
    if (!fFrame.RichEditor) {
        fFrame.CreateRichEditor();
        fFrame.RichEditor->OnChange = [this](TPXRichEdit&) { Edited(fFrame.tabText, false); };
    }
    TPXRichEdit& editor = *fFrame.RichEditor;
    editor.SetAutoToolbar(layer.Owner()->LayerOptions().Has(loShowRichTextToolbar));
    if (layer.RichText() == editor.RTFText()) // keeps the caret
        return;
    editor.Clear();
    // The layer's font has to be in place before the text, as plain text has no font of its own. A
    // layer without formatted text gets its plain text and its alignment instead.
    editor.DefAttributes().Assign(*layer.Font());
    layer.RichText().isEmpty() ? editor.SetText(layer.Text(), TPXParaAlignment(layer.Alignment()))
                               : editor.SetRTFText(layer.RichText());
    // Otherwise Undo in the editor could bring back the text of the layer that was shown before.
    editor.ClearUndo();
}

void TLayerFields::AddAngle() {
    using L = TPXAngleLayer;
    // Both angles are loaded again after other edits, so a turned layer or a change to the other
    // angle doesn't leave an old number in the field.
    Tie<L>(fFrame.updStartAngle, &L::StartAngle, &L::SetStartAngle).FollowsOthers = true;
    Tie<L>(fFrame.updSweepAngle, &L::SweepAngle, &L::SetSweepAngle).FollowsOthers = true;
}

}
