// Tests that the dialog for save options shows the file that will be written, and changes only what the user
// changes.
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QTabWidget>

#include "dialogs/hand.h"
#include "dialogs/iopreviews.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/text/numbers.h"
#include "io/pxmio.h"
#include "processing/pixolanproc.h"
#include "support/numbered_pictures.h"
#include "support/view_driver.h"

namespace pixolan {

namespace {

// Plays a user in the save options dialog and compares what the form showed with the parameters,
// the picture or the file that result. Edit opens a page and hands the form to a callback, in
// which Choose picks entries from its lists. The parameters of io are shared by the dialog and the
// tests, so a test sets them first, edits, and then reads them back or saves with them. Whatever
// is needed from the form has to be taken inside the callback.
class SaveOptions : public TDrivenView {
protected:
    SaveOptions() {
        TPXBitmap picture(120, 90, clWhite);
        // No two pixels are alike, as 2 * x reaches 238 and 2 * y reaches 178 without wrapping; x
        // * y does wrap. The 10800 colors make every reduction to a palette visible.
        for (int y = 0; y < 90; ++y)
            for (int x = 0; x < 120; ++x)
                picture.SetPixels(x, y, {uint8_t(2 * x), uint8_t(2 * y), uint8_t(x * y)});
        view.Assign(picture);
        io.SimplifiedParamsDialogs = false;
    }

    // The object user has to live until DoPreviews returns, hence the named variable. The result
    // is true if the work accepts the form, and false if it leaves it unconfirmed.
    bool Edit(TPreviewParam page, const std::function<void(TfIOPreviews&)>& work) {
        const hand::TInDialog<TfIOPreviews> user(work);
        return io.DoPreviews({page});
    }

    static void Choose(TfIOPreviews& form, const char* list, const QString& item) {
        auto* box = form.findChild<QComboBox*>(list);
        // A missing item would leave the list as it was without any error. The assertion leaves
        // just this function, so the caller still goes on.
        ASSERT_GE(box->findText(item), 0) << item.toStdString();
        box->setCurrentText(item);
        // Qt emits activated for a choice by the user but not for setCurrentText, so it is emitted
        // here to reach handlers of that signal.
        emit box->activated(box->currentIndex());
    }

    // The base class with its view is built first, so the reference is bound before the
    // constructor body uses it.
    TPixolanIO& io = view.IO();
};

}

TEST_F(SaveOptions, ShowTheSizeAndThePixelsOfTheFile) {
    // MostColors is the largest palette that the file may have; 0 means that more than 256 colors
    // must survive. The order of Choices counts: G4 Fax alone gives 2 colors, but 16M chosen after
    // it must win.
    const struct {
        TPreviewParam Page;
        TIOFileType Type;
        std::vector<std::pair<const char*, QString>> Choices;
        size_t MostColors;
    } cases[] = {{ppJPEG, ioJPEG, {{"cmbJpegPhotoM", "Gray Scale"}}, 256},
                 {ppPNG, ioPNG, {{"cmbPngColors", "256"}, {"cmbPngComp", "Max"}}, 256},
                 {ppGIF, ioGIF, {{"cmbGifColors", "8"}}, 8},
                 {ppBMP, ioBMP, {{"cmbBmpColors", "16"}, {"cmbBmpCompression", "RLE"}}, 16},
                 {ppTIFF, ioTIFF, {{"cmbTiffCompression", "G4 Fax"}}, 2},
                 {ppTIFF, ioTIFF, {{"cmbTiffCompression", "G4 Fax"}, {"cmbTiffColors", "16M"}}, 0},
                 {ppTIFF, ioTIFF, {{"cmbTiffCompression", "JPEG"}, {"cmbTiffColors", "16"}}, 16},
                 {ppJ2000, ioJP2, {{"cmbJ2000PhotoM", "Gray Scale"}}, 256}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.Choices.back().second.toStdString());
        // Without this, the choices of one case would carry over into the next, since io keeps its
        // parameters.
        io.Params().SetDefaultParams();
        QString size;
        TPXBitmap shown;
        ASSERT_TRUE(Edit(each.Page, [&](TfIOPreviews& form) {
            for (const auto& [list, item] : each.Choices)
                Choose(form, list, item);
            form.btnPreview->click();
            size = form.lblCompressedSize->text();
            // Copies the pixels while the form still exists; they are compared after it has
            // closed.
            shown.AssignEx(*form.qznPreview->PXBitmap(), false);
            form.accept();
        }));
        TMemoryStream file;
        // Saves with the parameters that the dialog left in io, so the size and pixels below are
        // those of a real file.
        io.SaveToStream(file, each.Type);
        EXPECT_EQ(size, FormatByteSize(file.Size()));
        // Writing left the position at the end, and reading has to begin at the start.
        file.SetPosition(0);
        TPXBitmap saved;
        ASSERT_TRUE(saved.Read(file, each.Type));
        std::set<TColor> colors;
        int differing = 0;
        for (int y = 0; y < 90; ++y)
            for (int x = 0; x < 120; ++x) {
                colors.insert(TRGBToColor(shown.Pixels(x, y)));
                // Counting gives one failure with a number instead of up to 10800 messages.
                differing += shown.Pixels(x, y) != saved.Pixels(x, y);
            }
        EXPECT_EQ(differing, 0);
        // Asking for more than one color keeps an empty preview from passing.
        EXPECT_TRUE(each.MostColors ? colors.size() > 1 && colors.size() <= each.MostColors
                                    : colors.size() > 256)
            << colors.size();
    }
}

TEST_F(SaveOptions, BothPicturesShowTheirPixelsWhenTheyAreEnlarged) {
    Edit(ppPNG, [](TfIOPreviews& form) {
        // Goes up to 400 and back to 100, so the filter must be switched off and on again. The
        // zoom is set on the source alone, yet the preview is checked as well.
        for (const double zoom : {400.0, 100.0}) {
            form.qznSource->SetZoom(zoom);
            for (const TPixolanView* shown : {form.qznSource, form.qznPreview})
                EXPECT_EQ(shown->ZoomFilter() == rfNone, zoom == 400);
        }
    });
}

TEST_F(SaveOptions, TheChosenColorSpaceIsThatOfTheTiffFile) {
    for (const auto& [item, written] : {std::pair("CMYK", ioTIFF_CMYK), {"CIELab", ioTIFF_CIELAB}})
        Edit(ppTIFF, [&, item = item, written = written](TfIOPreviews& form) {
            Choose(form, "cmbTiffPhotometric", item);
            form.btnPreview->click();
            // Looks at the parameters of the preview's own IO, as the form is never accepted here.
            EXPECT_EQ(form.qznPreview->IO().Params().TIFF_PhotometInterpret, written);
        });
}

TEST_F(SaveOptions, KeepWhatTheControlsCannotShow) {
    // Three pages are edited in turn on the same parameters, so a page that writes back more than
    // was changed would spoil a value set here.
    view.PXBitmap()->SetPixelFormat(px48RGB);
    TIOParams& params = io.Params();
    params.BitsPerSample = 16;
    params.TIFF_Compression = ioTIFF_DEFLATE;
    params.PNG_Filter = ioPNG_FILTER_UP;
    params.PDF_PageMargin = 100;
    params.PDF_PaperWidth = 333;
    params.EXIF_HasEXIFData = true;
    params.EXIF_ImageDescription = "A";
    EXPECT_TRUE(Edit(ppTIFF, [](TfIOPreviews& form) {
        EXPECT_EQ(form.findChild<QComboBox*>("cmbTiffCompression")->currentText(), "ZIP");
        form.findChild<QLineEdit*>("edtTiffPageName")->setText("Cover");
        auto* description = form.findChild<QLineEdit*>("edtTiffDescription");
        // Extends the text that the field shows, so "A lake" can result only if the field was
        // filled with "A" from the EXIF description.
        description->setText(description->text() + " lake");
        form.accept();
    }));
    EXPECT_TRUE(Edit(ppPNG, [](TfIOPreviews& form) {
        form.findChild<QCheckBox*>("chkPNGInterlaced")->click();
        form.accept();
    }));
    EXPECT_TRUE(Edit(ppPDF, [](TfIOPreviews& form) {
        form.findChild<QLineEdit*>("edtPdfTitle")->setText("Ω");
        form.accept();
    }));
    EXPECT_TRUE(params.TIFF_PageName == "Cover" && params.PNG_Interlaced && params.PDF_Title == "Ω");
    EXPECT_EQ(params.EXIF_ImageDescription, "A lake") << "which is that of a page with EXIF data";
    // The PDF page was the last one accepted.
    EXPECT_EQ(params.FileType, ioPDF);
    EXPECT_EQ(std::tuple(params.BitsPerSample, params.TIFF_Compression, params.PNG_Filter,
                         params.PDF_PageMargin, params.PDF_PaperWidth),
              std::tuple(16, ioTIFF_DEFLATE, ioPNG_FILTER_UP, 100, 333));
    EXPECT_EQ(view.PXBitmap()->PixelFormat(), px48RGB);
}

TEST_F(SaveOptions, CancelKeepsWhatWasAppliedAndAnotherPageDropsTheRest) {
    io.Params().FileType = ioTGA;
    // With ppAUTO the page follows from the file type; for TGA no dialog opens, so nobody has to
    // operate one.
    EXPECT_FALSE(io.DoPreviews({ppAUTO})) << "it has no page";
    io.Params().FileType = ioJPEG;
    io.PreviewsParams = {ioppApplyButton};
    EXPECT_FALSE(Edit(ppALL, [](TfIOPreviews& form) {
        auto* quality = form.findChild<QSpinBox*>("edtJPEGQuality");
        quality->setValue(31);
        form.btnApply->click();
        quality->setValue(77);
        // Turning the page and coming back drops the 77, which wasn't applied, and shows the
        // applied 31 again.
        form.PageControl1->setCurrentIndex(1);
        form.PageControl1->setCurrentIndex(0);
        EXPECT_EQ(quality->value(), 31);
        // The form isn't accepted after this, so 78 must not reach the parameters either.
        quality->setValue(78);
    }));
    EXPECT_EQ(io.Params().JPEG_Quality, 31);
}

TEST_F(SaveOptions, ThePictureGetsTheChosenDepthOnlyWhereTheSettingsAsk) {
    view.Proc().SetAutoUndo(true);
    for (const bool automatic : {false, true}) {
        PXGlobalSettings().SetAutoSetBitDepth(automatic);
        Edit(ppGIF, [](TfIOPreviews& form) {
            Choose(form, "cmbGifColors", "2");
            // The 2 chosen just before has a pixel format, so a depth remembered from it would
            // show as a change of the picture.
            Choose(form, "cmbGifColors", "16"); // no format has this number
            form.accept();
        });
        EXPECT_EQ(view.PXBitmap()->PixelFormat(), px24RGB);
        Edit(ppPNG, [](TfIOPreviews& form) {
            Choose(form, "cmbPngColors", "2");
            form.accept();
        });
        EXPECT_EQ(view.PXBitmap()->PixelFormat(), automatic ? px1g : px24RGB);
    }
    // The settings are global and outlive this test, so the change is taken back for those that
    // follow.
    PXGlobalSettings().SetAutoSetBitDepth(false);
    // Takes back the reduction to px1g from the second round, which is why automatic undo was
    // switched on above.
    view.Proc().Undo();
    EXPECT_EQ(view.PXBitmap()->PixelFormat(), px24RGB);
}

// This happens before a scan, when the file is chosen first.
TEST_F(SaveOptions, CanBeChosenBeforeThereIsAPicture) {
    TPixolanIO chooser;
    const hand::TInDialog<TfIOPreviews> user([&](TfIOPreviews& form) {
        for (int page = 0; page < form.PageControl1->count(); ++page) {
            form.PageControl1->setCurrentIndex(page);
            // A click on a disabled button does nothing in Qt, so the button is enabled even where
            // nothing has changed.
            form.btnApply->setEnabled(true);
            form.btnApply->click();
        }
        form.PageControl1->setCurrentIndex(0);
        Choose(form, "cmbTiffCompression", "LZW");
        form.accept();
    });
    EXPECT_TRUE(chooser.DoPreviews({ppALL}));
}

TEST_F(SaveOptions, GoToAllImagesAfterOKOnly) {
    TPXMultiBitmap pages;
    AppendNumbered(pages, {10, 20, 30});
    TPixolanMIO all(pages);
    all.Params(2)->TIFF_Compression = ioTIFF_PACKBITS;
    // The refusal has to come first: it expects the PackBits set above, which the confirmed round
    // overwrites. As an argument of done, false is 0 (rejected) and true is 1 (accepted).
    for (const bool confirms : {false, true}) {
        const hand::TInDialog<TfIOPreviews> user([&](TfIOPreviews& form) {
            Choose(form, "cmbTiffCompression", "LZW");
            form.done(confirms);
        });
        EXPECT_EQ(all.DoPreviews(AllImages, {ppTIFF}), confirms);
        EXPECT_EQ(all.Params(2)->TIFF_Compression, confirms ? ioTIFF_LZW : ioTIFF_PACKBITS);
    }
}

}
