/*
 * Runs the effect editor: a list of effects, a tab for each, and the source picture beside a
 * preview of the result. A change in a tab leads to Edited, which refreshes the tab and starts a
 * timer; when it fires, ShowResult applies the effect to a reduced copy of the source and
 * PlaceResult aligns the two views. PageChanged exchanges the source where a tab needs the whole
 * picture or the layers. The tabs share their values in IPDialogParams. List rows, pages and table
 * rows have equal indices, and reactions to tabs and views wait until the first showEvent.
 */
#include "dialogs/previews.h"

#include <QAbstractSpinBox>
#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QScrollBar>
#include <QStackedWidget>

#include "bitmap/color_profile/icc.h"
#include "dialogs/forms/preview_view.h"
#include "io/picture/square_pixels.h"
#include "platform/text/direction_marks.h"
#include "platform/text/text.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// The minimum length of the reduced copy's longer side, at which small radii remain visible.
constexpr int ShortestReducedSide = 640;

// The first maker that knows the effect wins. A plain page with the controls of the table serves
// for the rest.
TEffectPage* NewPage(IEffectPageOwner& owner, const TEffectRow& row) {
    for (const auto make : {NewColorPage, NewFilterPage, NewGeometryPage})
        if (TEffectPage* page = make(owner, row))
            return page;
    return new TEffectPage(owner, row);
}

// Lets Tab go through the columns of a page from left to right, whichever was made first.
void OrderTabs(const QLayout& layout, QWidget*& last) {
    // `last` is a reference, so the chain continues from a nested layout into the next column.
    // Spacers have no widget, and sliders that take focus by click alone are left out.
    for (int i = 0; i < layout.count(); ++i) {
        QWidget* const next = layout.itemAt(i)->widget();
        if (const QLayout* inner = layout.itemAt(i)->layout())
            OrderTabs(*inner, last);
        else if (next && next->focusPolicy() & Qt::TabFocus)
            QWidget::setTabOrder(std::exchange(last, next), next);
    }
}

// Leaves a copy with 48 or 24 bits per pixel. An empty copy counts as a lack of memory, so an
// empty picture makes this throw as well.
void CopyForPreview(const TPXBitmap& picture, TPXBitmap& copy) {
    copy.AssignEx(picture, false);
    const bool isDeep = copy.PixelFormat() == px48RGB; // brightening needs all of its levels
    if (copy.IsEmpty() || (!isDeep && !copy.CheckFormat({px24RGB}, true)))
        throw std::bad_alloc();
}

QString Titled(TMsgLanguageWords word, TSize size) {
    const QString title = LookupMsgWord(word) + QLatin1Char(':');
    // The mark keeps the order of width and height in a text that runs from right to left. A size
    // of 0 leaves the title alone, which ShowResult uses for effects that don't change the size.
    return size.Width > 0 ? title + ' ' + LeftToRightMark + FormatText("%d × %d", size.Width, size.Height)
                          : title;
}

}

TfPreviews::TfPreviews(const TPXBitmap& picture, const TRect& region, const TPXMask* mask, QWidget* over)
    : TPXDialogForm(over), qznOrig(NewPreviewView()), qznPrev(NewPreviewView()), lstEffects(new QListWidget),
      PageControl1(new QStackedWidget), btnReset(fCaptions.NewButton(PXMsg_Reset)),
      chkActualSize(fCaptions.NewCheckBox(PXMsg_ActualSize)), fStages(new QStackedWidget),
      fSourceTitle(new QLabel), fResultTitle(new QLabel) {
    TPXBitmap& source = *qznOrig->PXBitmap();
    CopyForPreview(picture, source);
    const TRect box = ClipToBitmap(region, source);
    // If the region is a real part of the picture, the part becomes the source and the whole
    // picture waits in fOtherSource for the tabs that need it. The right and bottom edges of the
    // box are exclusive, while AssignRect gets the last column and row.
    if (!box.IsEmpty() && box != WholeBitmap(source)) {
        fOtherSource.AssignRect(source, {box.Left, box.Top, box.Right - 1, box.Bottom - 1}, false);
        source.Swap(fOtherSource);
    }
    if (mask && !mask->IsEmpty()) {
        fMask.AllocateBits(box.Width(), box.Height(), 8);
        for (int y = 0; y < box.Height(); ++y)
            for (int x = 0; x < box.Width(); ++x) {
                const int alpha = mask->GetPixel(box.Left + x, box.Top + y);
                // In a mask with 1 bit per pixel a set pixel reads as 1 and must become 255; other
                // values are copied, so 128 stays 128.
                fMask.GetScanline(y)[x] = uint8_t(alpha && mask->BitsPerPixel() == 1 ? 255 : alpha);
            }
        fMask.SyncRect();
    }
    qznOrig->Update();

    fCaptions.Caption(this, PXMsg_PreviewEffects);
    fStages->addWidget(qznOrig);
    // The pages come after the source is in place, as their constructors already call this form
    // for captions and the edited effect. Adding list items and pages in the order of the table is
    // what lets one index serve for all three.
    for (const TEffectRow& row : EffectTable()) {
        TEffectPage* page = NewPage(*this, row);
        PageControl1->addWidget(page);
        if (page->Stage())
            fStages->addWidget(page->Stage());
        auto* item = new QListWidgetItem(lstEffects);
        fCaptions.Add([item, &row] { item->setText(LookupMsgWord(row.Word)); });
    }
    // Done before the signals are connected, so it doesn't call PageChanged.
    lstEffects->setCurrentRow(0);
    LayOut();
    for (int i = 0; i < PageControl1->count(); ++i) {
        // Starts anew for each page, so that the pages are not chained to one another.
        QWidget* last = nullptr;
        OrderTabs(*PageControl1->widget(i)->layout(), last);
    }
    ConnectMouse();

    // Starting a timer that is already running begins it again, so several quick changes lead to
    // one result.
    fResultTimer.setSingleShot(true);
    connect(&fResultTimer, &QTimer::timeout, this, &TfPreviews::ShowResult);
    // Without this, a pending result could still be computed after the dialog has closed.
    connect(this, &QDialog::finished, &fResultTimer, &QTimer::stop);
    connect(lstEffects, &QListWidget::currentRowChanged, this, &TfPreviews::PageChanged);
    connect(btnReset, &QPushButton::clicked, this, &TfPreviews::ResetPage);
    // Listens to `clicked` and not to `toggled`, because SourceViewChanged sets the box as well
    // and that must not change the zoom.
    connect(chkActualSize, &QCheckBox::clicked, this, [this](bool actual) {
        if (actual)
            qznOrig->SetZoom(100);
        else
            FitSource();
    });
}

// The controls call members of the form, so they are destroyed first.
TfPreviews::~TfPreviews() {
    qznOrig->OnViewChange = nullptr;
    // The list lives on until the base class destroys it. Its signals would lead to PageChanged,
    // which needs the pages deleted below.
    lstEffects->disconnect(this);
    delete PageControl1;
}

// Call it before the dialog is shown. Later fWithLayers may hold the plain picture, while the one
// with layers is in the view.
void TfPreviews::SetPictureWithLayers(const TPXBitmap& picture) {
    CopyForPreview(picture, fWithLayers);
}

void TfPreviews::LayOut() {
    lstEffects->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    fResultTitle->setBuddy(qznPrev);
    for (TPixolanView* view : {qznOrig, qznPrev}) {
        view->setMinimumSize(160, 120);
        view->SetScrollBars(ssNone);
    }
    // The width of long titles and large pictures is ignored, so both halves stay equally wide.
    for (QWidget* half : std::initializer_list<QWidget*>{fStages, qznPrev, fSourceTitle, fResultTitle})
        half->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);

    auto* buttons = new QHBoxLayout;
    buttons->addWidget(btnReset);
    buttons->addWidget(chkActualSize);
    buttons->addWidget(NewButtons(), 1);

    auto* grid = new QGridLayout;
    grid->addWidget(fSourceTitle, 0, 0);
    grid->addWidget(fResultTitle, 0, 1);
    grid->addWidget(fStages, 1, 0);
    grid->addWidget(qznPrev, 1, 1);
    grid->addWidget(PageControl1, 2, 0, 1, 2);
    grid->addLayout(buttons, 3, 0, 1, 2);
    grid->setRowStretch(1, 1);
    grid->setColumnStretch(0, 1);
    grid->setColumnStretch(1, 1);
    auto* columns = new QHBoxLayout(this);
    columns->addWidget(lstEffects);
    columns->addLayout(grid, 1);
}

void TfPreviews::ConnectMouse() {
    // Converts a position in the view to a pixel of the source, which is what the pages expect.
    const auto pixel = [this](int x, int y) { return TPoint{qznOrig->XScr2Bmp(x), qznOrig->YScr2Bmp(y)}; };
    qznOrig->OnMouseDown = [=, this](TMouseButton button, TShiftState, int x, int y) {
        if (button == mbLeft)
            Page().Press(pixel(x, y));
    };
    // A move counts as a drag while the view holds the mouse.
    qznOrig->OnMouseMove = [=, this](TShiftState, int x, int y) {
        if (qznOrig->MouseCapture())
            Page().Drag(pixel(x, y));
    };
    qznOrig->OnDrawCanvas = [this](TPixolanView&, TCanvas& canvas, const TRect&) {
        Page().DrawMarks(canvas);
    };
    qznOrig->OnViewChange = [this](TPXView&, int) { SourceViewChanged(); };
    // While the effect uses the mouse on the source, the user can drag the result instead.
    qznPrev->SetMouseInteractGeneral({miScroll});
    // Just the user's own dragging moves the source. PlaceResult also changes this view, and
    // passing that on would send the two views round in a circle.
    qznPrev->OnViewChange = [this](TPXView&, int) {
        if (qznPrev->MouseCapture() && !TakesWholePicture(ActiveTab()))
            qznOrig->SetViewXY(qznPrev->ViewX(), qznPrev->ViewY());
    };
}

// The tabs

TEffectPage& TfPreviews::Page() const {
    // Goes by the list and not by the visible page, which PageChanged switches later. With no row
    // selected, currentRow is -1 and the first page serves.
    return static_cast<TEffectPage&>(*PageControl1->widget(std::max(lstEffects->currentRow(), 0)));
}

// Hides the effects that aren't wanted but keeps their rows and pages, so the indices still match
// the table. An empty set offers every effect.
void TfPreviews::SetPreviewEffects(TPreviewEffects effects) {
    fEffects = effects.IsEmpty() ? TPreviewEffects{peAll} : effects;
    std::vector<int> offered;
    for (int i = 0; i < lstEffects->count(); ++i) {
        const bool isOffered = fEffects.Has(peAll) || fEffects.Has(EffectTable()[size_t(i)].Operation);
        lstEffects->setRowHidden(i, !isOffered);
        // Otherwise Home and End could select a hidden effect.
        lstEffects->item(i)->setFlags(isOffered ? Qt::ItemIsEnabled | Qt::ItemIsSelectable : Qt::NoItemFlags);
        // Tabs that aren't offered take no room from the pictures.
        const auto policy = isOffered ? QSizePolicy::Preferred : QSizePolicy::Ignored;
        PageControl1->widget(i)->setSizePolicy(policy, policy);
        if (isOffered)
            offered.push_back(i);
    }
    lstEffects->setHidden(offered.size() < 2);
    // Leaves a row that has just been hidden. If none of the wanted effects is in the table, the
    // selection stays as it was.
    if (!offered.empty() && lstEffects->isRowHidden(lstEffects->currentRow()))
        lstEffects->setCurrentRow(offered.front());
    if (offered.size() == 1)
        fCaptions.Caption(this, EffectTable()[size_t(offered.front())].Word);
    // If there is no list, the focus begins in the first number field.
    if (auto* value = offered.size() == 1 ? Page().findChild<QAbstractSpinBox*>() : nullptr) {
        value->setFocus();
        value->selectAll();
    }
}

// An effect that isn't offered is ignored, so call this after SetPreviewEffects.
void TfPreviews::SetActiveTab(TPreviewEffect effect) {
    for (int i = 0; i < lstEffects->count(); ++i)
        if (EffectTable()[size_t(i)].Operation == effect && !lstEffects->isRowHidden(i))
            lstEffects->setCurrentRow(i);
}

void TfPreviews::PageChanged() {
    // showEvent calls this function itself once the views have their sizes.
    if (!fOpened)
        return;
    TEffectPage& page = Page();
    // Records the operation of the new tab along with the values.
    IPDialogParams = Chosen();
    const bool showsWhole = TakesWholePicture(ActiveTab());
    // A rotation shows no layers, as texts are not rotated with the picture.
    const bool showsLayers = ActiveTab() == peResize || ActiveTab() == peCrop;
    if (showsWhole != fShowsWhole || showsLayers != fShowsLayers) {
        // ReducedSource recognizes its copy by the size alone and would keep an outdated one if
        // both sources are equally large.
        fReduced.FreeImage();
        // An exchange swaps whatever is in the view, so the steps are undone in reverse order: the
        // layers go out first, then the region and the whole picture change places, and the layers
        // come in last. Otherwise a picture would end up waiting in the wrong bitmap.
        if (fShowsLayers)
            ExchangeSource(fWithLayers);
        if (std::exchange(fShowsWhole, showsWhole) != showsWhole)
            ExchangeSource(fOtherSource);
        fShowsLayers = showsLayers;
        if (fShowsLayers)
            ExchangeSource(fWithLayers);
        FitSource();
    }
    PageControl1->setCurrentWidget(&page);
    fStages->setCurrentWidget(page.Stage() ? page.Stage() : qznOrig);
    fSourceTitle->setText(page.Stage() ? page.Stage()->windowTitle() + QLatin1Char(':')
                                       : Titled(PXMsg_Source, SourceSize()));
    chkActualSize->setEnabled(!fShowsWhole);
    // Where the page takes the mouse, dragging must not scroll the source at the same time.
    qznOrig->SetMouseInteractGeneral(page.TakesMouse() ? TPXMouseInteract{} : TPXMouseInteract{miScroll});
    // Removes the marks of the previous tab.
    qznOrig->Invalidate();
    // On a plain background, transparent parts may look unchanged.
    qznPrev->SetBackgroundStyle(ActiveTab() == peTransparency ? pxbsChessboard : qznOrig->BackgroundStyle());
    // Follows the exchange above, as a page may read the source here. The frequency page computes
    // its spectrum from it.
    page.Enter();
    Edited();
}

// An empty bitmap means that there is no such picture, for example no region or no layers. The
// source then stays.
void TfPreviews::ExchangeSource(TPXBitmap& waiting) {
    if (waiting.IsEmpty())
        return;
    qznOrig->PXBitmap()->Swap(waiting);
    qznOrig->PXBitmap()->Changed();
    qznOrig->Update();
}

void TfPreviews::ResetPage() {
    // A hard reset returns to the defaults, otherwise to the values the dialog opened with. Just
    // the parameters in the current row are copied, so the other tabs keep theirs.
    const TPXImageEffect from = PreviewsParams.Has(prppHardReset) ? TPXImageEffect() : fAtOpening;
    for (const TEffectParameter& parameter : Page().Row.Parameters)
        parameter.Copy(from, IPDialogParams);
    Edited();
}

void TfPreviews::Edited() {
    // Controls that depend on the changed value, such as the other side of a resize, follow at
    // once. The result waits for the timer.
    Page().Fill();
    if (Page().TakesMouse())
        qznOrig->Invalidate();
    fResultTimer.start();
}

// What the user has chosen

TPXImageEffect TfPreviews::Chosen() const {
    TPXImageEffect effect = IPDialogParams;
    effect.Operation = ActiveTab();
    effect.Enabled = true;
    return effect;
}

// Copies the parameters of every effect, not just of the active one. Members of `effect` that the
// table doesn't list keep their values, apart from the two set below.
void TfPreviews::ApplyTo(TPXImageEffect& effect) const {
    for (const TEffectRow& row : EffectTable())
        for (const TEffectParameter& parameter : row.Parameters)
            parameter.Copy(IPDialogParams, effect);
    effect.Operation = ActiveTab();
    effect.Enabled = true;
}

// Works on the caller's bitmap with its own region and mask, not on the copies made for the
// preview.
void TfPreviews::ApplyTo(TPXBitmap& bitmap, const TRect& region, const TPXMask* mask) const {
    ApplyImageEffectWithin(bitmap, region, mask, Chosen(), Progress);
}

// The two pictures

TSize TfPreviews::SourceSize() const {
    return {qznOrig->PXBitmap()->Width(), qznOrig->PXBitmap()->Height()};
}

TSize TfPreviews::ReducedSize() const {
    const TSize full = SourceSize();
    const int longer = std::max(full.Width, full.Height);
    // The size is doubled, so that not every step of the mouse wheel needs a new copy.
    const double shown = longer * (fShowsWhole ? qznOrig->GetIdealZoom() : qznOrig->Zoom()) / 100;
    // A picture of 4000 x 3000 at a zoom of 20 percent is shown 800 pixels wide; 640 is too short,
    // so the side becomes 1280 and the copy 1280 x 960.
    double side = ShortestReducedSide;
    while (side < shown)
        side *= 2;
    // A picture smaller than that is not enlarged.
    const double scale = std::min(side / longer, 1.0);
    // At least one pixel: 10000 x 3 at a scale of 0.064 would otherwise have a height of 0.
    return {std::max(RoundCoordinate(full.Width * scale), 1),
            std::max(RoundCoordinate(full.Height * scale), 1)};
}

const TPXBitmap& TfPreviews::ReducedSource() {
    const TSize size = ReducedSize();
    // The size is the only test, so whoever exchanges the source must free this copy.
    if (fReduced.IsSize(size.Width, size.Height))
        return fReduced;
    if (size == SourceSize()) {
        fReduced.AssignEx(*qznOrig->PXBitmap(), false);
    } else {
        AllocateBitmap(fReduced, size.Width, size.Height, qznOrig->PXBitmap()->PixelFormat());
        ResampleBitmap(*qznOrig->PXBitmap(), fReduced, rfTriangle);
        fReduced.SetTurns(qznOrig->PXBitmap()->Turns());
    }
    // The mask always gets the size of the copy. It covers the region, so it doesn't apply while
    // the whole picture is shown.
    fReducedMask =
        fMask.IsEmpty() || fShowsWhole ? nullptr : fMask.CreateResampledMask(size.Width, size.Height);
    if (fReducedMask)
        fReducedMask->SetBox({0, 0, size.Width - 1, size.Height - 1});
    return fReduced;
}

void TfPreviews::ShowResult() {
    fResultTimer.stop();
    const TControlScope lock = qznPrev->LockedPaint();
    TSize size;
    if (ActiveTab() == peResize)
        size = ResizedSize(IPDialogParams, SourceSize());
    if (const TRect kept = CroppedRect(IPDialogParams, SourceSize()); ActiveTab() == peCrop)
        size = {kept.Width(), kept.Height()};
    fResultTitle->setText(Titled(PXMsg_Result, size));
    try {
        TPXBitmap result;
        // Works on a copy, since the reduced source serves again for the next change. This call
        // also renews fReducedMask, so it must come before the mask is used.
        result.AssignEx(ReducedSource(), false);
        if (ActiveTab() == peRotate)
            MakeSquareToTurn(result, qznOrig->PixelHeight(), IPDialogParams.Rotate_Angle);
        ApplyImageEffectWithin(result, WholeBitmap(result), fReducedMask.get(), Chosen(), {}, SourceSize());
        if (const TPXICC* const profile = qznOrig->PXBitmap()->ColorProfileOpt())
            result.ColorProfile().Assign(*profile); // the reduced source has no profile
        qznPrev->Assign(result);
        qznPrev->PXBitmap()->SetTurns(result.Turns()); // determines the shape of its pixels
        qznPrev->Update();
    } catch (const std::exception& error) {
        // A failure leaves the view blank with its message as the title, and the dialog stays
        // usable for another try.
        qznPrev->Blank();
        fResultTitle->setText(QString::fromUtf8(error.what()));
    }
    PlaceResult();
}

// Shows the result at the same size and position as the source.
void TfPreviews::PlaceResult() {
    const TControlScope lock = qznPrev->LockedPaint();
    const TPXBitmap& result = *qznPrev->PXBitmap();
    // A fitted result may have other proportions than the source, as after a crop, so it is fitted
    // by itself and not given the source's zoom.
    if (fFitted || fShowsWhole) {
        qznPrev->Fit();
    } else if (!result.IsEmpty() && !qznPrev->MouseCapture()) {
        // The zoom makes up for the reduction: a source 4000 pixels wide at 20 percent and a
        // result of 1280 give 62.5 percent, and both appear 800 pixels wide. While the user drags
        // the result, its position leads and is not set here.
        qznPrev->SetZoom(qznOrig->Zoom() * SourceSize().Width / result.Width());
        qznPrev->SetViewXY(qznOrig->ViewX(), qznOrig->ViewY());
    }
    // The pixels of a reduced copy aren't those of the picture, and so must not be visible.
    SetFilterForZoom(*qznPrev, std::min(qznOrig->Zoom(), qznPrev->Zoom()));
}

void TfPreviews::FitSource() {
    qznOrig->Fit();
    // Called directly, so the state is also right if fitting leaves the view as it was.
    SourceViewChanged();
}

void TfPreviews::SourceViewChanged() {
    if (!fOpened)
        return;
    // Zooming out further would show nothing more.
    if (qznOrig->Zoom() < 0.999 * std::min(qznOrig->GetIdealZoom(), 100.0))
        qznOrig->Fit();
    // Rounding is allowed for: at an ideal zoom of 40, one of 40.03 still counts as fitted. The
    // flag makes resizeEvent fit the picture again.
    fFitted = std::abs(qznOrig->Zoom() / qznOrig->GetIdealZoom() - 1) < 0.001;
    chkActualSize->setChecked(qznOrig->Zoom() == 100);
    SetFilterForZoom(*qznOrig, qznOrig->Zoom());
    PlaceResult();
    // Within one doubling of the size the copy remains good enough. For a source 4000 pixels wide,
    // going from 20 to 30 percent keeps 1280 pixels, while 33 percent shows 1320 and needs 2560.
    if (const TSize size = ReducedSize(); !fReduced.IsSize(size.Width, size.Height))
        fResultTimer.start();
}

// The window

void TfPreviews::showEvent(QShowEvent* event) {
    TPXDialogForm::showEvent(event);
    // The rest is for the first showing. The flag must be set before FitSource and PageChanged,
    // which do nothing without it.
    if (std::exchange(fOpened, true))
        return;
    // ResetPage returns to these values.
    fAtOpening = IPDialogParams;
    btnReset->setVisible(PreviewsParams.Has(prppShowResetButton));
    // Wide enough for the longest name, with room for a scroll bar.
    lstEffects->setFixedWidth(lstEffects->sizeHintForColumn(0) + 2 * lstEffects->frameWidth() +
                              lstEffects->verticalScrollBar()->sizeHint().width());
    // Gives the views their final sizes now, as FitSource derives the zoom from them.
    layout()->activate();
    FitSource();
    PageChanged();
}

void TfPreviews::resizeEvent(QResizeEvent* event) {
    TPXDialogForm::resizeEvent(event);
    // A zoom chosen by the user survives a change of the window's size.
    if (fFitted)
        FitSource();
}

}
