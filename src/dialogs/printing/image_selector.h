// The left column of the forms for many images: their thumbnails, and which of them are wanted.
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
    // Milliseconds. A burst of changes becomes one preview.
    static constexpr int PreviewDelay = 750;
    static constexpr int MostCells = 100; // in a row or a column

    explicit TPXImageSelector(TPixolanMIO& io) : mio(io) {}

    // The column beside `preview`, for a layout to take over. `changed` is called when the preview is stale.
    QWidget* NewSelectorBeside(QWidget* preview, TPXCaptions& captions, const std::function<void()>& changed);
    static QComboBox* NewStyleList(TPXCaptions& captions);
    void FillSelector(const TIOPrintPreviewParams& params, bool showAnnotations);

    // As far as was known when the form opened: a file that fails later must not shift the cells of the
    // sheets that the user has seen.
    bool IsPicture(int idx) const { return std::ranges::binary_search(fPictures, idx); }
    // Indexes of the opener's list, without folders and other entries that are no pictures.
    std::vector<int> ChosenImages();
    // With what the column and the style decide.
    TPXContactSheet NewSheet(int style);
    // The opener's view is left with the images that were printed selected.
    void SelectInSource();

    TPixolanMIO& mio;

private:
    void AddThumbnail(int idx);
    void ShowSelection();
    // Nothing when all are meant.
    std::optional<std::vector<int>> Subset();

    std::vector<int> fPictures;
    bool fShowText = false;
};

}
