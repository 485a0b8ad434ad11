// The effect editor's tabs for a 3 x 3 filter and for frequencies.
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QPainter>
#include <QPushButton>

#include "dialogs/effects/effect_page.h"
#include "dialogs/forms/dialog_form.h"
#include "dialogs/forms/number_field.h"
#include "platform/graphics/bitmap.h"
#include "processing/filters/convolution.h"
#include "processing/pxfft.h"

namespace pixolan {

namespace {

// Edits the nine values and the divisor of a filter, with presets and files as shortcuts. They all
// change the effect's UserFilt_Values through Edit, so after a preset or a file the number fields
// follow by way of Fill.
class TUserFilterPage : public TEffectPage {
public:
    TUserFilterPage(IEffectPageOwner& owner, const TEffectRow& row) : TEffectPage(owner, row) {
        TPXCaptions& captions = owner.Captions();
        auto* grid = new QGridLayout;
        grid->addWidget(captions.NewLabel({PXMsg_FilterValues, ":"}), 0, 0, 1, 3);
        // Row 0 of the grid holds the label, so the values begin in row 1. The first index of
        // Values is the row.
        for (size_t y = 0; y < 3; ++y)
            for (size_t x = 0; x < 3; ++x)
                grid->addWidget(NewField([x, y](TGraphFilter& filter) { return &filter.Values[y][x]; }),
                                int(y) + 1, int(x));
        grid->addWidget(captions.NewLabel({PXMsg_Divisor, ":"}), 4, 0, 1, 2, Qt::AlignRight);
        grid->addWidget(NewField([](TGraphFilter& filter) { return &filter.Divisor; }), 4, 2);
        // The empty row below the divisor takes the spare height and keeps the fields together at
        // the top.
        grid->setRowStretch(5, 1);
        fColumns->insertLayout(0, grid);

        AddBelow(captions.NewLabel({PXMsg_Presets, ":"}));
        AddBelow(NewPresets());
        AddFileButton(PXMsg_LoadFilter, QFileDialog::AcceptOpen, PXMsg_Filter, "flt",
                      [this](const QString& name) { Load(name); });
        AddFileButton(PXMsg_SaveFilter, QFileDialog::AcceptSave, PXMsg_Filter, "flt",
                      [this](const QString& name) { SaveGraphFilterToFile(name, Effect().UserFilt_Values); });
    }

private:
    // `place` returns the address of one number within the filter it is given. It is called anew
    // for each change and each Fill, so no pointer into the effect is kept.
    QSpinBox* NewField(const std::function<int32_t*(TGraphFilter&)>& place) {
        QSpinBox* field = NewSpinBox(-9999, 9999);
        connect(field, &QSpinBox::valueChanged, this, [=, this](int value) {
            Edit([&](TPXImageEffect& effect) { *place(effect.UserFilt_Values) = value; });
        });
        OnFill([=, this] {
            // An equal value is not set again, as that could replace the text while the user is
            // typing.
            if (const int value = *place(Effect().UserFilt_Values); value != field->value())
                field->setValue(value);
        });
        return field;
    }

    QComboBox* NewPresets() {
        auto* list = new QComboBox;
        for (int i = 0; i < GetFilterPresetCount(); ++i)
            list->addItem(GetFilterPresetName(i));
        // Connected after the items are added, because a combo box selects its first item by
        // itself and would report that as the user's choice.
        connect(list, &QComboBox::currentIndexChanged, this, [this](int index) {
            Edit([=](TPXImageEffect& effect) { effect.UserFilt_Values = GetFilterPreset(index); });
        });
        // Searches from the last preset down to the first. If none equals the effect's filter,
        // `found` ends at -1 and the list shows no name. The signal this sends is ignored during
        // Fill, so GetFilterPreset is not asked for preset -1.
        OnFill([=, this] {
            int found = list->count() - 1;
            while (found >= 0 && GetFilterPreset(found) != Effect().UserFilt_Values)
                --found;
            list->setCurrentIndex(found);
        });
        return list;
    }

    void Load(const QString& name) {
        // Loads into a filter of its own, so a file that can't be read leaves the effect
        // unchanged. One Edit then replaces the values and the divisor together.
        if (TGraphFilter filter; LoadGraphFilterFromFile(name, filter))
            Edit([&](TPXImageEffect& effect) { effect.UserFilt_Values = filter; });
        else
            ShowErrorMessage(this, LookupMsgWord(PXMsg_ThisIsNotAFilterFile) + '\n' + name);
    }
};

// Reduces a spectrum to `side` pixels. Where several frequencies fall on one pixel, the lightest is shown:
// stripes are often a single point.
static QImage WithLightestPoints(const QImage& spectrum, int side) {
    // The picture is not enlarged here: a side of 600 leaves a spectrum of 512 x 512 as it is.
    // Before there is a spectrum both lengths are 0, the loops don't run and nothing is divided by
    // 0.
    const int width = std::min(spectrum.width(), side), height = std::min(spectrum.height(), side);
    QImage reduced(width, height, QImage::Format_Grayscale8);
    reduced.fill(Qt::black);
    for (int y = 0; y < spectrum.height(); ++y) {
        const uint8_t* from = spectrum.constScanLine(y);
        // The result stays below `height`: from 512 rows to 300, row 511 goes to 511 * 300 / 512 =
        // 299, and rows 0 and 1 share row 0.
        uint8_t* to = reduced.scanLine(y * height / spectrum.height());
        for (int x = 0; x < spectrum.width(); ++x) {
            uint8_t& lightest = to[x * width / spectrum.width()];
            lightest = std::max(lightest, from[x]);
        }
    }
    return reduced;
}

// A spectrum with the zones that are cleared. Each drag adds one.
class TSpectrum : public QWidget {
public:
    // Must have one byte per pixel, as WithLightestPoints reads it that way.
    QImage Picture; // in greys
    // In fractions of the spectrum's side, from -0.5 to 0.5 with the origin in the centre. A copy
    // of the effect's zones that Fill renews.
    std::vector<QRectF> Zones;
    // `isNew` is true for the first move of a drag. Later moves pass the same zone at its new
    // size.
    std::function<void(const QRectF& zone, bool isNew)> TakeZone;

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        painter.setTransform(FrequenciesToPixels());
        painter.drawImage(QRectF(-0.5, -0.5, 1, 1),
                          WithLightestPoints(Picture, qRound(Side() * devicePixelRatioF())));
        // A pen of width 0 is drawn one pixel wide whatever the scale; a width of 1 would cover
        // the whole spectrum.
        painter.setPen(QPen(Qt::red, 0));
        painter.setBrush(Qt::black);
        for (const QRectF& zone : Zones) {
            painter.drawRect(zone);
            // The spectrum of a picture is symmetric about its centre, so the zone also appears
            // mirrored: one from (0.1, 0.2) to (0.3, 0.4) again from (-0.3, -0.4) to (-0.1, -0.2).
            painter.drawRect(QRectF(-zone.bottomRight(), zone.size()));
        }
    }
    void mousePressEvent(QMouseEvent* event) override {
        fFrom = FrequencyAt(*event);
        // The zone begins with the first move, so a mere click adds none.
        fHasZone = false;
    }
    void mouseMoveEvent(QMouseEvent* event) override {
        if (event->buttons() & Qt::LeftButton)
            TakeZone(QRectF(fFrom, FrequencyAt(*event)).normalized(), !std::exchange(fHasZone, true));
    }

private:
    // At least 1, since a scale of 0 could not be inverted in FrequencyAt.
    int Side() const { return std::max(std::min(width(), height()), 1); }
    QTransform FrequenciesToPixels() const {
        // Points are scaled first and then moved. In a widget of 400 x 300 the side is 300, and
        // (0.5, -0.5) lands on (350, 0).
        return QTransform::fromTranslate(width() / 2.0, height() / 2.0).scale(Side(), Side());
    }
    QPointF FrequencyAt(const QMouseEvent& event) const {
        const QPointF at = FrequenciesToPixels().inverted().map(event.position());
        return {std::clamp(at.x(), -0.5, 0.5), std::clamp(at.y(), -0.5, 0.5)};
    }

    QPointF fFrom;
    bool fHasZone = false;
};

// Lets the user clear parts of the spectrum, which takes the place of the source picture. The
// zones live in the effect; the widget just reports drags and draws its copy.
class TFrequencyPage : public TEffectPage {
public:
    TFrequencyPage(IEffectPageOwner& owner, const TEffectRow& row) : TEffectPage(owner, row) {
        TPXCaptions& captions = owner.Captions();
        QPushButton* undo = captions.NewButton(PXMsg_Undo);
        undo->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
        AddBelow(captions.NewLabel(PXMsg_SelectTheRegionToClear));
        AddBelow(undo);
        captions.Caption(fSpectrum, PXMsg_FrequencyDomainImage)->setCursor(Qt::CrossCursor);
        fSpectrum->TakeZone = [this](const QRectF& zone, bool isNew) {
            Edit([&](TPXImageEffect& effect) {
                // The zones may have been emptied during a drag, for instance by a reset. Then
                // there is no last zone to replace, and back() on an empty vector is undefined.
                if (isNew || effect.FFT_Zones.empty())
                    effect.FFT_Zones.emplace_back();
                effect.FFT_Zones.back() = zone;
            });
        };
        connect(undo, &QPushButton::clicked, this,
                [this] { Edit([](TPXImageEffect& effect) { effect.FFT_Zones.pop_back(); }); });
        OnFill([=, this] {
            // With no zones left the button is disabled, which keeps its pop_back away from an
            // empty vector.
            undo->setEnabled(!Effect().FFT_Zones.empty());
            fSpectrum->Zones = Effect().FFT_Zones;
            fSpectrum->update();
        });
    }

    QWidget* Stage() override { return fSpectrum; }

    // The spectrum is that of the picture's middle at full resolution: a reduced copy has lost the fine
    // patterns that users want to remove.
    void Enter() override {
        // The transform is computed on the first visit and then kept. The form calls Fill after
        // Enter, and that repaints the widget.
        if (!fSpectrum->Picture.isNull())
            return;
        constexpr int Side = 512;
        const TSize full = SourceSize(), size{std::min(full.Width, Side), std::min(full.Height, Side)};
        const TPoint corner{(full.Width - size.Width) / 2, (full.Height - size.Height) / 2};
        // The last column and row are inclusive. From a picture of 2000 x 1000 this takes 512 x
        // 512 pixels, from (744, 244) to (1255, 755).
        const TPXBitmap middle(Source(),
                               {corner.X, corner.Y, corner.X + size.Width - 1, corner.Y + size.Height - 1});
        TPXFtImage transform;
        transform.BuildFT(middle, pxitGrayscale);
        TPXBitmap spectrum;
        transform.GetFTImage(spectrum);
        fSpectrum->Picture = spectrum.VclBitmap().AsImage().convertToFormat(QImage::Format_Grayscale8);
    }

private:
    TSpectrum* fSpectrum = new TSpectrum;
};

}

TEffectPage* NewFilterPage(IEffectPageOwner& owner, const TEffectRow& row) {
    // A null result tells the caller to try the other kinds of page.
    if (row.Operation == peUserFilt)
        return new TUserFilterPage(owner, row);
    return row.Operation == peFFT ? new TFrequencyPage(owner, row) : nullptr;
}

}
