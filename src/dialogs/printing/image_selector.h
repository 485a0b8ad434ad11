// The left column of the forms for many images: their thumbnails, and which of them to print.
#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "dialogs/forms/captions.h"
#include "io/multi/contact_sheet.h"
#include "io/printing/preview_params.h"

class QLineEdit;

namespace pixolan {

class TPixolanMIO;
class TPixolanMView;

class TPXImageSelector {
public:
    enum TChoice { All, Selected, Specified };

    QComboBox* cmbPrintSelector = nullptr;
    QLineEdit* edtPrintCustom = nullptr;
    TPixolanMView* PixolanMView1 = nullptr;

protected:
    // In milliseconds. Several changes in a row cause only one preview.
    static constexpr int PreviewDelay = 750;
    static constexpr int MostCells = 100; // in a row or a column

    explicit TPXImageSelector(TPixolanMIO& io) : mio(io) {}

    // Creates the column and places it beside `preview`. The caller's layout takes ownership. `changed` is
    // called when the preview is outdated.
    QWidget* NewSelectorBeside(QWidget* preview, TPXCaptions& captions, const std::function<void()>& changed);
    static QComboBox* NewStyleList(TPXCaptions& captions);
    void FillSelector(const TIOPrintPreviewParams& params, bool showAnnotations);

    // Whether the entry was a picture when the form opened. A file that fails later must not shift the cells
    // on the sheets that the user has seen.
    bool IsPicture(int idx) const { return std::ranges::binary_search(fPictures, idx); }
    // Returns indexes in the opener's list, without folders and other entries that are no pictures.
    std::vector<int> ChosenImages();
    // Creates a sheet with the settings that depend on this column and the style.
    TPXContactSheet NewSheet(int style);
    // Runs a job for the chosen images, and then selects them in the opener's view. Returns whether the job
    // was done.
    bool RunJob(const std::function<void()>& job);

    TPixolanMIO& mio;

private:
    void AddThumbnail(int idx);
    void ShowSelection();
    // Returns nothing if all images are chosen.
    std::optional<std::vector<int>> Subset();

    std::vector<int> fPictures;
    bool fShowText = false;
};

}
