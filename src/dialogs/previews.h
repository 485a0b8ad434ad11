// The effect editor: the source, the result, and a tab for each effect.
#pragma once

#include <QTimer>

#include "bitmap/mask/mask.h"
#include "dialogs/effects/effect_page.h"
#include "dialogs/forms/dialog_form.h"
#include "processing/pixolanproc.h"

class QListWidget;
class QStackedWidget;

namespace pixolan {

// Only the tab in front counts. The result is made of a copy that is reduced to about the size in which the
// source is shown; zooming into the source brings the picture's own pixels.
class TfPreviews : public TPXDialogForm, private IEffectPageOwner {
public:
    // Picture and mask are copied. `region`, without right and bottom, is the box of what is selected.
    TfPreviews(const TPXBitmap& picture, const TRect& region, const TPXMask* mask, QWidget* over = nullptr);
    ~TfPreviews() override;

    // The same picture with all that lies upon it, for the tabs that size and cut both together.
    void SetPictureWithLayers(const TPXBitmap& picture);

    TPreviewEffects PreviewEffects() const { return fEffects; }
    void SetPreviewEffects(TPreviewEffects effects);
    TPreviewEffect ActiveTab() const { return Page().Row.Operation; }
    // One that isn't offered changes nothing.
    void SetActiveTab(TPreviewEffect effect);

    // The effect in front, and the parameters of all. The bounds of `effect` stay.
    void ApplyTo(TPXImageEffect& effect) const;
    void ApplyTo(TPXBitmap& bitmap, const TRect& region, const TPXMask* mask) const;
    QString UndoCaption() const { return Chosen().Description(false); }
    QStringList OperationsLog() const { return {Chosen().Description(true)}; }

    // Makes the result now, which else waits until the user's input has been handled.
    void ShowResult();

    // To be set before the form is shown.
    TPXImageEffect IPDialogParams;
    TPRPreviewsParams PreviewsParams;
    QString FiltersInitialDir;
    TProgressRec Progress;

    TPixolanView* qznOrig;
    TPixolanView* qznPrev;
    QListWidget* lstEffects;
    QStackedWidget* PageControl1;
    QPushButton* btnReset;
    QCheckBox* chkActualSize;

protected:
    void showEvent(QShowEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    TPXImageEffect& EditedEffect() override { return IPDialogParams; }
    void Edited() override;
    TPXCaptions& Captions() override { return fCaptions; }
    TPixolanView& SourceView() override { return *qznOrig; }
    const TPXBitmap& ReducedSource() override;
    QString& FiltersFolder() override { return FiltersInitialDir; }

    void LayOut();
    void ConnectMouse();
    TEffectPage& Page() const;
    TPXImageEffect Chosen() const;
    void PageChanged();
    void ExchangeSource(TPXBitmap& waiting);
    void ResetPage();
    TSize SourceSize() const;
    TSize ReducedSize() const;
    void FitSource();
    void SourceViewChanged();
    void PlaceResult();

    TPreviewEffects fEffects{peAll};
    TPXImageEffect fAtOpening;
    bool fOpened = false;

    // With a selection the source is either its box or the whole picture, and the other one waits here.
    TPXBitmap fOtherSource;
    bool fShowsWhole = false;
    TPXBitmap fWithLayers; // or the whole picture without them, as long as they are shown
    bool fShowsLayers = false;
    TPXMask fMask; // of the box; empty when all of it is selected
    TPXBitmap fReduced;
    std::unique_ptr<TPXMask> fReducedMask;
    bool fFitted = true; // the user hasn't zoomed in
    QTimer fResultTimer;

    QStackedWidget* fStages;
    QLabel* fSourceTitle;
    QLabel* fResultTitle;
};

}
