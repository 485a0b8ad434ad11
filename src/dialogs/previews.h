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

// Only the effect of the current tab is applied. The result is made from a copy that is reduced to about the
// size in which the source is shown; zooming into the source uses the picture's own pixels.
class TfPreviews : public TPXDialogForm, private IEffectPageOwner {
public:
    // Copies picture and mask. `region` is the box of the selection; its right and bottom are exclusive.
    TfPreviews(const TPXBitmap& picture, const TRect& region, const TPXMask* mask, QWidget* over = nullptr);
    ~TfPreviews() override;

    // Sets the same picture with all layers above it, for the tabs that resize and crop both together.
    void SetPictureWithLayers(const TPXBitmap& picture);

    TPreviewEffects PreviewEffects() const { return fEffects; }
    void SetPreviewEffects(TPreviewEffects effects);
    TPreviewEffect ActiveTab() const { return Page().Row.Operation; }
    // Does nothing if the effect isn't offered.
    void SetActiveTab(TPreviewEffect effect);

    // Copies the current effect and the parameters of all effects. The bounds in `effect` are kept.
    void ApplyTo(TPXImageEffect& effect) const;
    void ApplyTo(TPXBitmap& bitmap, const TRect& region, const TPXMask* mask) const;
    QString UndoCaption() const { return Chosen().Description(false); }
    QStringList OperationsLog() const { return {Chosen().Description(true)}; }

    // Makes the result now. Otherwise this waits until the user's input has been handled.
    void ShowResult();

    // Set these before the form is shown.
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

    // If there is a selection, the source is either its box or the whole picture. This is the other one.
    TPXBitmap fOtherSource;
    bool fShowsWhole = false;
    TPXBitmap fWithLayers; // while layers are shown, the whole picture without them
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
