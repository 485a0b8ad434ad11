// The effect editor's tabs that show colours, histograms and curves.
#include <QComboBox>
#include <QFileDialog>
#include <QGridLayout>
#include <QLabel>

#include "dialogs/effects/effect_page.h"
#include "dialogs/histogrambox.h"
#include "dialogs/hsvbox.h"
#include "dialogs/pxxColorCurve.h"
#include "foundation/pxsettings.h"

namespace pixolan {

namespace {

// A point outside the picture gives the nearest pixel at its edge. The picture must have at least
// one pixel.
TRGB ColorNear(const TPXBitmap& picture, TPoint at) {
    return picture.Pixels(ClampInt(at.X, 0, picture.Width() - 1), ClampInt(at.Y, 0, picture.Height() - 1));
}

// Shows how the effect changes one colour, which the user picks by a click on the picture. Choosing another
// new colour sets the sliders.
class THuePage : public TEffectPage {
public:
    THuePage(IEffectPageOwner& owner, const TEffectRow& row) : TEffectPage(owner, row) {
        auto* boxes = new QGridLayout;
        for (THSVBox* box : {fBase, fNew}) {
            box->setFixedSize(92, 92);
            box->SetHueBarWidth(14);
            // The comparison serves as an index: 0 for the base colour and 1 for the new one, both
            // for the grid column and for the swatch.
            boxes->addWidget(owner.Captions().NewLabel(box == fBase ? PXMsg_BaseColor : PXMsg_NewColor), 0,
                             box == fNew);
            boxes->addWidget(box, 1, box == fNew);
            QLabel* swatch = fSwatches[box == fNew] = new QLabel;
            swatch->setAutoFillBackground(true);
            swatch->setFrameShape(QFrame::Box);
            boxes->addWidget(swatch, 2, box == fNew);
        }
        boxes->setRowStretch(3, 1);
        fColumns->insertLayout(0, boxes);
        fBase->SetColor(RGB(200, 90, 60));
        // A new base colour leaves the effect alone and only shows its result again. A new target
        // colour changes the effect.
        fBase->OnChange = [this](THSVBox&) { Fill(); };
        fNew->OnChange = [this](THSVBox&) {
            Edit([this](TPXImageEffect& effect) { LeadToNewColor(effect); });
        };
        OnFill([this] { ShowNewColor(); });
    }

    bool TakesMouse() const override { return true; }
    void Drag(TPoint to) override {
        // SetColor does not fire OnChange, so the page has to be filled explicitly.
        fBase->SetColor(TRGBToColor(ColorNear(Source(), to)));
        Fill();
    }

private:
    void ShowNewColor() {
        // Runs the real effect on a single pixel, so the colour shown is the one the effect
        // produces.
        TPXBitmap dot(1, 1, fBase->Color());
        ApplyImageEffect(dot, Effect());
        const TColor colors[] = {fBase->Color(), TRGBToColor(dot.Pixels(0, 0))};
        // While the mouse drags the marker, rounding would pull it away.
        if (!fNew->MouseCapture())
            fNew->SetColor(colors[1]);
        for (size_t i = 0; i < fSwatches.size(); ++i)
            fSwatches[i]->setPalette(ToQColor(colors[i]));
    }

    void LeadToNewColor(TPXImageEffect& effect) const {
        // The shorter way round the colour circle, from -180 to 179. From hue 10 to hue 350 it is
        // 880 % 360 - 180 = -20. Adding 540 keeps the dividend positive even for a difference of
        // -359.
        const int turn = (fNew->Hue() - fBase->Hue() + 540) % 360 - 180;
        if (Row.Operation == peHSV) {
            effect.HSV_Hue = turn;
            effect.HSV_Saturation = fNew->Sat() - fBase->Sat();
            effect.HSV_Value = fNew->Val() - fBase->Val();
        } else {
            const THSL from = ColorToHSL(fBase->Color()), to = ColorToHSL(fNew->Color());
            // HSV and HSL share the same hue, so the turn between the two boxes fits both effects.
            // Saturation and lightness are fractions here: going from 0.5 to 0.65 sets 15.
            effect.HSL_Hue = turn;
            effect.HSL_Saturation = RoundCoordinate((to.S - from.S) * 100);
            effect.HSL_Luminosity = RoundCoordinate((to.L - from.L) * 100);
        }
    }

    THSVBox* fBase = new THSVBox;
    THSVBox* fNew = new THSVBox;
    std::array<QLabel*, 2> fSwatches{};
};

// The source's histogram, in which the darkest and the lightest level can be dragged.
class THistogramPage : public TEffectPage {
public:
    // `low` and `high` name the two fields of the effect that the ends of the selection stand for,
    // which lets one page serve several operations.
    THistogramPage(IEffectPageOwner& owner, const TEffectRow& row, int TPXImageEffect::*low,
                   int TPXImageEffect::*high)
        : TEffectPage(owner, row) {
        fBox->SetHistogramKind({hkGray});
        fBox->SetScale(PXGlobalSettings().DefaultPreviewHistogramScale());
        fBox->SetLabels({});
        fBox->setMinimumSize(170, 100);
        fBox->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
        fColumns->insertWidget(0, fBox, 2);
        // The lambdas capture `low` and `high` by value, because they outlive the constructor's
        // parameters. A negative end means that nothing is selected, and then the effect stays as
        // it is.
        fBox->OnSelectionChanging = fBox->OnSelectionChanged = [=, this](THistogramBox& box) {
            const int levels[] = {box.MinSelected(), box.MaxSelected()};
            if (levels[0] >= 0 && levels[1] >= 0)
                Edit([&](TPXImageEffect& effect) {
                    // Writes the smaller level to `low` in any case. std::minmax returns
                    // references, so the levels must be variables that last until the assignment
                    // is done.
                    std::tie(effect.*low, effect.*high) = std::minmax(levels[0], levels[1]);
                });
        };
        OnFill([=, this] {
            // While the user drags an end, writing the effect's values back would interfere with
            // the drag.
            if (fBox->MouseCapture())
                return;
            // Automatic equalizing uses no chosen levels, so the selection is removed and the
            // mouse is switched off.
            const bool automatic = Row.Operation == peEqualize && Effect().Equalize_Method == pxemAutomatic;
            fBox->SetMouseInteract(automatic ? mhNone : mhSelectRange);
            fBox->SetMinSelected(automatic ? -1 : std::min(Effect().*low, Effect().*high));
            fBox->SetMaxSelected(automatic ? -1 : std::max(Effect().*low, Effect().*high));
        });
    }

    void Enter() override { fBox->UpdateFromBitmap(fOwner.ReducedSource()); }

private:
    THistogramBox* fBox = new THistogramBox;
};

// Edits the colour curves, which the effect stores as text. TakeCurves writes the control's curves
// to the effect, and the fill function reads them back when they differ.
class TCurvePage : public TEffectPage {
public:
    TCurvePage(IEffectPageOwner& owner, const TEffectRow& row) : TEffectPage(owner, row) {
        TPXCaptions& captions = owner.Captions();
        fCurve->setMinimumSize(200, 140);
        fCurve->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
        fColumns->insertWidget(0, fCurve, 6);
        QComboBox* channels = captions.NewList({PXMsg_RGB, PXMsg_Red, PXMsg_Green, PXMsg_Blue});
        AddBelow(channels);
        AddFileButton(PXMsg_Load, QFileDialog::AcceptOpen, PXMsg_ColorCurve, "acv",
                      [this](const QString& name) {
                          fCurve->LoadCurveFromFile(name);
                          // Puts the loaded curves into the effect as well, without relying on the
                          // control to report the change.
                          TakeCurves();
                      });
        AddFileButton(PXMsg_Save, QFileDialog::AcceptSave, PXMsg_ColorCurve, "acv",
                      [this](const QString& name) { fCurve->SaveCurveToFile(name); });

        connect(channels, &QComboBox::currentIndexChanged, this,
                [this](int index) { fCurve->SetChannel(TPXCurveChannel(index)); });
        fCurve->OnChange = [this](TPXColorCurve&) { TakeCurves(); };
        OnFill([this] {
            // After an edit of the control itself, both texts are equal. Returning here avoids
            // resetting and reading the curve that is just being edited.
            if (Effect().ColorCurve_Points == Points())
                return;
            // Removes the old curves first, since an effect without points has nothing to read
            // that would replace them.
            fCurve->ResetAllCurves();
            if (!Effect().ColorCurve_Points.isEmpty())
                fCurve->ReadCurveFromStr(Effect().ColorCurve_Points);
        });
    }

    void Enter() override { fCurve->AssignSource(fOwner.ReducedSource()); }

private:
    QString Points() const { return fCurve->CurveSpecified() ? fCurve->WriteCurveToStr() : QString(); }
    void TakeCurves() {
        Edit([this](TPXImageEffect& effect) { effect.ColorCurve_Points = Points(); });
    }

    TPXColorCurve* fCurve = new TPXColorCurve;
};

// A click on the picture selects the colour that becomes transparent, and the point from which it is filled.
class TTransparencyPage : public TEffectPage {
public:
    TTransparencyPage(IEffectPageOwner& owner, const TEffectRow& row) : TEffectPage(owner, row) {
        AddBelow(owner.Captions().NewLabel(PXMsg_ClickTheImageToSelect));
    }

    bool TakesMouse() const override { return true; }
    void Drag(TPoint to) override {
        const auto middleOf = [](int pixel, int side) {
            // The centre of the pixel as a percentage of the side, so the point does not depend on
            // the picture's size. For a side of 200, pixel 0 gives 0.25 and pixel 199 gives 99.75.
            return (ClampInt(pixel, 0, side - 1) + 0.5) * 100 / side;
        };
        Edit([&](TPXImageEffect& effect) {
            effect.Transparency_Color = TRGBToColor(ColorNear(Source(), to));
            effect.Transparency_Left = middleOf(to.X, Source().Width());
            effect.Transparency_Top = middleOf(to.Y, Source().Height());
        });
    }
};

}

// Chooses the page by the row's operation. Callers must expect null, the result for each operation
// that has no page here.
TEffectPage* NewColorPage(IEffectPageOwner& owner, const TEffectRow& row) {
    switch (row.Operation) {
    case peHSV:
    case peHSL:
        return new THuePage(owner, row);
    case peEqualize:
        return new THistogramPage(owner, row, &TPXImageEffect::Equalize_Low, &TPXImageEffect::Equalize_High);
    case peLevels:
        return new THistogramPage(owner, row, &TPXImageEffect::Levels_Shadow,
                                  &TPXImageEffect::Levels_Highlight);
    case peColorCurve:
        return new TCurvePage(owner, row);
    case peTransparency:
        return new TTransparencyPage(owner, row);
    default:
        return nullptr;
    }
}

}
