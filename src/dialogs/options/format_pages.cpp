/*
 * Defines the save options of seven file formats as pages of bound controls. Each constructor adds
 * its controls in display order and gives each one access to a parameter, either directly or
 * through functions that translate between a list index and the stored values. Choosing colours
 * also sets the depth in the parameters and tells the owner which pixel format follows from it.
 * The TIFF page goes further: a choice in one of its lists passes through Choose, which makes
 * compression, photometric interpretation and depth agree and updates all three lists.
 * NewFormatPages creates one page of each kind.
 */
#include "dialogs/options/format_pages.h"

#include <algorithm>
#include <cmath>

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>

#include "dialogs/forms/number_field.h"
#include "dialogs/pxxColorButton.h"
#include "foundation/pxsettings.h"
#include "foundation/text/numbers.h"

namespace pixolan {

namespace {

// Bits per sample, samples per pixel, and the pixel format they imply. Four bits give 2^4 = 16
// colours, for which pxNull says that no pixel format is required.
constexpr TColorDepth TwoColors{1, 1, px1g}, SixteenColors{4, 1, pxNull}, Palette{8, 1, px8p},
    TrueColor{8, 3, px24RGB};
constexpr int LastImageIndex = 1000;
// The largest number that fits in 16 bits, the size in which GIF stores positions and delays, and
// TIFF its page numbers.
constexpr int LargestWord = 65535;

// Every control here is bound through InTrueColor, so any change on this page also asks for three
// samples of 8 bits, even if the parameters came with a palette or two colours.
class TJpegPage : public TFormatPage {
public:
    TJpegPage(IFormatPageOwner& owner, TPXCaptions& captions)
        : TFormatPage(owner, captions, "JPEG", ppJPEG, ioJPEG) {
        AddTrack("edtJPEGQuality", PXMsg_Quality, 100, InTrueColor(As<int>(fParams.JPEG_Quality)));
        BeginAdvancedGroup();
        // The list index is cast to the enumeration and back, so the items must stay in the order
        // of its values. The same holds for the other lists that are bound with As<int>.
        AddList("cmbJpegDCT", PXMsg_DctMethod, {PXMsg_DctSlow, PXMsg_DctFast, "Float"},
                InTrueColor(As<int>(fParams.JPEG_DCTMethod)));
        AddRow(PXMsg_SmoothingFactor,
               {NewNumber("edtJpegSm", 0, 100, InTrueColor(As<int>(fParams.JPEG_Smooth)))});
        AddList("cmbJpegPhotoM", PXMsg_Photometric, {"RGB", PXMsg_GrayScale, "YCbCr", "CMYK", "YCbCrK"},
                InTrueColor(As<int>(fParams.JPEG_ColorSpace)));
        AddCheckBox("chkJpegOH", PXMsg_OptimalHuffman, InTrueColor(As<bool>(fParams.JPEG_OptimalHuffman)));
        AddCheckBox("chkJpegProg", PXMsg_Progressive, InTrueColor(As<bool>(fParams.JPEG_Progressive)));
    }

private:
    // Wraps access so that reading is unchanged, while writing also sets the depth. Both happen
    // within one Store, so the owner is told of a single edit.
    template <typename T>
    TAccess<T> InTrueColor(TAccess<T> access) {
        return {access.Get, [this, set = access.Set](T value) {
                    set(value);
                    // Only a change by the user gets here. Merely showing the page leaves the
                    // depth as it was.
                    SetDepth(TrueColor);
                }};
    }
};

// Offers three depths, though the parameters may hold others. Such a depth is shown as the nearest
// entry and kept until the user picks one.
class TPngPage : public TFormatPage {
public:
    TPngPage(IFormatPageOwner& owner, TPXCaptions& captions)
        : TFormatPage(owner, captions, "PNG", ppPNG, ioPNG) {
        // Anything but one sample counts as true colour. With one sample, 1 bit is entry 0 and all
        // other depths are entry 1, so 4 bits show as 256 colours.
        AddList("cmbPngColors", PXMsg_Colors, {"2", "256", PXMsg_16M},
                {[this] { return fParams.SamplesPerPixel != 1 ? 2
                                 : fParams.BitsPerSample == 1 ? 0
                                                              : 1; },
                 [this](int index) {
                     // The order of this array must match the items of the list above.
                     SetDepth(std::array{TwoColors, Palette, TrueColor}[index]);
                 }});
        Advanced(AddColor("btnPNGBackground", PXMsg_Background, fParams.PNG_Background));
        BeginAdvancedGroup();
        AddList("cmbPngFilter", PXMsg_Filter, {PXMsg_None, "Sub", "Paeth"}, As<int>(fParams.PNG_Filter));
        // The index is the compression level itself: 0 for none, 9 for the highest.
        AddList("cmbPngComp", PXMsg_Compression,
                {PXMsg_None, "1", "2", "3", "4", "5", "6", "7", "8", PXMsg_HighestCompression},
                As<int>(fParams.PNG_Compression));
        AddCheckBox("chkPNGInterlaced", PXMsg_Interlaced, As<bool>(fParams.PNG_Interlaced));
    }
};

// Not every compression supports every depth and colour space, so each list changes the others.
class TTiffPage : public TFormatPage {
public:
    TTiffPage(IFormatPageOwner& owner, TPXCaptions& captions)
        : TFormatPage(owner, captions, "TIFF", ppTIFF, ioTIFF) {
        // The constructor keeps the three lists that depend on each other, because Choose sets
        // them all. Their functions run only after construction, when all three pointers are set.
        fCompression = AddList(
            "cmbTiffCompression", PXMsg_Compression,
            {PXMsg_Uncompressed, "CCITT1D", "G3 Fax 1D", "G3 Fax 2D", "G4 Fax", "LZW", "JPEG", "Packbits",
             "ZIP"},
            {[this] { return ShownCompression(); }, [this](int index) { Compress(Compressions[index]); }});
        // The items follow the order of TIOTIFFPhotometInterpret, as the index is cast to it and
        // back.
        fPhotometric = Advanced(AddList("cmbTiffPhotometric", PXMsg_Photometric,
                                        {"WhiteIsZero/Gray", "BlackIsZero/Gray", "RGB", "RGBPalette",
                                         "TransPMask", "CMYK", "YCbCr", "CIELab"},
                                        {[this] { return int(fParams.TIFF_PhotometInterpret); },
                                         [this](int index) { Interpret(TIOTIFFPhotometInterpret(index)); }}));
        fColors =
            AddList("cmbTiffColors", PXMsg_Colors, {"2", "16", "256", FormatIntRounded(65536, 0), PXMsg_16M},
                    {[this] { return ShownColors(); }, [this](int index) { SetColors(TColors(index)); }});
        // The last argument says that the index affects neither the pixels nor the size, so the
        // owner needn't treat the result as changed.
        Advanced(AddRow(PXMsg_ImageIndex, {NewNumber("edtTiffIndex", 0, LastImageIndex,
                                                     {[this] { return fParams.TIFF_ImageIndex(); },
                                                      [this](int index) { fParams.SetImageIndex(index); }},
                                                     false)}));
        BeginAdvancedGroup(PXMsg_DocumentInfo);
        AddText("edtTiffName", PXMsg_Name, AsText(fParams.TIFF_DocumentName));
        AddText("edtTiffDescription", PXMsg_Description, AsText(fParams.TIFF_ImageDescription()));
        AddText("edtTiffPageName", PXMsg_PageName, AsText(fParams.TIFF_PageName));
        // -1 stands for a missing page number or count and is shown as a dash.
        AddRow(PXMsg_PageNumber, {NewNumber("edtPgNo", -1, LargestWord, As<int>(fParams.TIFF_PageNumber)),
                                  fCaptions.NewLabel(PXMsg_Of),
                                  NewNumber("edtPgCount", -1, LargestWord, As<int>(fParams.TIFF_PageCount))});
    }

private:
    // The values serve both as indexes of the colour list and as indexes of Depths, so all three
    // must keep the same order.
    enum TColors { Two, Sixteen, Byte, Word, True };
    static constexpr TColorDepth Depths[] = {TwoColors, SixteenColors, Palette, {16, 1, pxNull}, TrueColor};
    // In the order of the compression list. Translating through this table keeps the list
    // independent of the values of the enumeration.
    static constexpr TIOTIFFCompression Compressions[] = {
        ioTIFF_UNCOMPRESSED, ioTIFF_CCITT1D, ioTIFF_G3FAX1D,  ioTIFF_G3FAX2D, ioTIFF_G4FAX,
        ioTIFF_LZW,          ioTIFF_JPEG,    ioTIFF_PACKBITS, ioTIFF_ZIP};

    // Relies on the two grey interpretations coming first in the enumeration.
    static bool IsGray(TIOTIFFPhotometInterpret photometric) { return photometric <= ioTIFF_BLACKISZERO; }

    // Deflate has no entry of its own and shows as ZIP, but the parameter stays as it is until the
    // user picks a compression. A value that isn't in the table shows as the first entry,
    // uncompressed.
    int ShownCompression() const {
        const auto found = std::ranges::find(
            Compressions, fParams.TIFF_Compression == ioTIFF_DEFLATE ? ioTIFF_ZIP : fParams.TIFF_Compression);
        return found == std::end(Compressions) ? 0 : int(found - Compressions);
    }

    // Derives the entry from interpretation and depth together, as the bits alone are ambiguous: 8
    // bits with one sample are 256 colours for a palette or greys, but 8 bits with three samples
    // are true colour for RGB.
    int ShownColors() const {
        const int bits = fParams.BitsPerSample;
        // Greys have no entry for 16 levels, so 4 bit greys show as 256. With 16 bits and a single
        // sample they show as 65536.
        if (IsGray(fParams.TIFF_PhotometInterpret))
            return bits == 1 ? Two : bits == 16 && fParams.SamplesPerPixel == 1 ? Word : Byte;
        if (fParams.TIFF_PhotometInterpret >= ioTIFF_CMYK || fParams.SamplesPerPixel != 1 || bits == 1)
            return True;
        return bits <= 4 ? Sixteen : bits == 16 ? Word : Byte;
    }

    // Fax codings hold only black and white, and JPEG needs whole bytes, so these choices bring
    // their own colours. The compression must be stored before Choose, which checks it against the
    // new depth. The remaining compressions leave colours and interpretation alone.
    void Compress(TIOTIFFCompression compression) {
        fParams.TIFF_Compression = compression;
        if (IsFaxCoding(compression))
            Choose(Two, ioTIFF_BLACKISZERO);
        else if (compression == ioTIFF_JPEG)
            Choose(True, ioTIFF_YCBCR);
    }

    void Interpret(TIOTIFFPhotometInterpret photometric) {
        // Taken from the list rather than the parameters, so the interpretation chosen now is
        // judged against the colours that the user sees.
        const auto colors = TColors(fColors->currentIndex());
        // Greys keep two colours if these were chosen; anything else becomes 256. Going from RGB
        // with 16M to BlackIsZero thus gives 8 bits and one sample.
        if (IsGray(photometric))
            Choose(colors == Two ? Two : Byte, photometric);
        else
            Choose(photometric == ioTIFF_RGBPALETTE   ? Byte
                   : photometric == ioTIFF_TRANSPMASK ? colors
                                                      : True,
                   photometric);
    }

    // Keeps the present interpretation where the new number of colours allows it, and otherwise
    // takes the nearest that does. From greys, 256 keeps the greys, 16 switches to a palette, and
    // 16M switches to RGB.
    void SetColors(TColors colors) {
        const TIOTIFFPhotometInterpret present = fParams.TIFF_PhotometInterpret;
        if (colors == Two)
            Choose(colors, IsGray(present) ? present : ioTIFF_BLACKISZERO);
        else if (colors == Word)
            Choose(colors, ioTIFF_BLACKISZERO);
        else if (colors == True) // which neither greys nor a palette can hold
            Choose(colors, IsGray(present) || present == ioTIFF_RGBPALETTE ? ioTIFF_RGB : present);
        else
            Choose(colors, colors == Byte && IsGray(present) ? present : ioTIFF_RGBPALETTE);
    }

    // The common end of all three lists. The order matters: the depth is set first, then the
    // compression is checked against it, and the lists come last because they show the outcome.
    // Setting their index doesn't call back into this page.
    void Choose(TColors colors, TIOTIFFPhotometInterpret photometric) {
        fParams.TIFF_PhotometInterpret = photometric;
        // The writer converts three samples to inks. Four samples would look like the unchanged format of the
        // original file.
        SetDepth(photometric == ioTIFF_CMYK ? TColorDepth{8, 3, pxCMYK} : Depths[colors]);
        // SetDepth has just implied the palette format for 8 bits and one sample. Greys have the
        // same depth but another format, so this call must come second.
        if (colors == Byte && IsGray(photometric))
            fOwner.Imply(px8g);
        // JPEG works on samples of 8 bits that are intensities, not indexes into a palette. With
        // JPEG chosen, switching YCbCr to greys gives 8 bits and keeps JPEG, while picking 16
        // colours gives a palette of 4 bits and falls back to uncompressed.
        const bool hasBytes = fParams.BitsPerSample == 8 && photometric != ioTIFF_RGBPALETTE;
        if ((IsFaxCoding(fParams.TIFF_Compression) && colors != Two) ||
            (fParams.TIFF_Compression == ioTIFF_JPEG && !hasBytes))
            fParams.TIFF_Compression = ioTIFF_UNCOMPRESSED;
        fColors->setCurrentIndex(colors);
        fPhotometric->setCurrentIndex(photometric);
        fCompression->setCurrentIndex(ShownCompression());
    }

    QComboBox* fCompression;
    QComboBox* fPhotometric;
    QComboBox* fColors;
};

// GIF allows any palette size from 2 to 256 in powers of two, so the colour list works in bits
// rather than in fixed depths.
class TGifPage : public TFormatPage {
public:
    TGifPage(IFormatPageOwner& owner, TPXCaptions& captions)
        : TFormatPage(owner, captions, "GIF", ppGIF, ioGIF) {
        // Entry n stands for n + 1 bits: 3 bits are entry 2, which reads 8. Deeper pictures, such
        // as those with 16 bits, are limited to the last entry.
        AddList("cmbGifColors", PXMsg_Colors, {"2", "4", "8", "16", "32", "64", "128", "256"},
                {[this] { return std::min(fParams.BitsPerSample, 8) - 1; },
                 [this](int index) { SetBits(index + 1); }});
        QCheckBox* transparent = Advanced(
            AddCheckBox("chkGIFTransparent", PXMsg_Transparent, As<bool>(fParams.GIF_FlagTranspColor)));
        TPXColorButton* color =
            Advanced(AddColor("btnGIFTransColor", PXMsg_TransparentColor, fParams.GIF_TranspColor));
        // The box starts unchecked, and Fill causes a signal only if it checks it. The button must
        // therefore start disabled to match.
        color->setEnabled(false);
        // This connection bypasses Store, so it also follows the box while the page is being
        // filled.
        connect(transparent, &QCheckBox::toggled, color, &QWidget::setEnabled);
        Advanced(AddColor("btnGIFBackground", PXMsg_Background, fParams.GIF_Background));
        Advanced(AddCheckBox("chkGIFInterlaced", PXMsg_Interlaced, As<bool>(fParams.GIF_Interlaced)));
        BeginAdvancedGroup();
        AddRow(PXMsg_ImageIndex, {NewNumber("edtGifIndex", 0, LastImageIndex,
                                            {[this] { return fParams.GIF_ImageIndex(); },
                                             [this](int index) { fParams.SetImageIndex(index); }},
                                            false)});
        // Position and display time are only numbers in the file. They change neither pixels nor
        // size, hence the false.
        AddRow(PXMsg_Position,
               {fCaptions.Hint(NewNumber("edtGifPosX", 0, LargestWord, As<int>(fParams.GIF_XPos), false),
                               PXMsg_HorizontalPosition),
                new QLabel("x"),
                fCaptions.Hint(NewNumber("edtGifPosY", 0, LargestWord, As<int>(fParams.GIF_YPos), false),
                               PXMsg_VerticalPosition)});
        AddRow(PXMsg_DisplayTime,
               {NewNumber("edtGifDelay", 0, LargestWord, As<int>(fParams.GIF_DelayTime), false),
                new QLabel("1/100 s")});
    }

private:
    // Only 1 and 8 bits have a pixel format of their own. For 2 to 7 bits the owner gets pxNull.
    void SetBits(int bits) {
        fParams.AskForDepth(bits, 1);
        fOwner.Imply(bits == 1 ? px1g : bits == 8 ? px8p : pxNull);
    }
};

// The colour list offers a few fixed depths and stays empty for a picture that has another one.
class TBmpPage : public TFormatPage {
public:
    TBmpPage(IFormatPageOwner& owner, TPXCaptions& captions)
        : TFormatPage(owner, captions, "BMP", ppBMP, ioBMP) {
        AddList("cmbBmpCompression", PXMsg_Compression, {PXMsg_Uncompressed, "RLE"},
                As<int>(fParams.BMP_Compression));
        AddList("cmbBmpColors", PXMsg_Colors, {"2", "16", "256", PXMsg_16M, {PXMsg_16M, " (32bit)"}},
                {[this] { return ShownColors(); }, [this](int index) { SetDepth(Depths[index]); }});
    }

private:
    static constexpr TColorDepth Depths[] = {TwoColors, SixteenColors, Palette, TrueColor, TrueColor};

    // Returns -1 for a depth without an entry, such as 2 bits, which leaves the list blank instead
    // of showing a wrong choice. Three samples of 5 bits count as 16M, just as those of 8 bits do.
    int ShownColors() const {
        const int bits = fParams.BitsPerSample;
        if (fParams.SamplesPerPixel == 1)
            return bits == 1 ? 0 : bits == 4 ? 1 : bits == 8 ? 2 : -1;
        return fParams.SamplesPerPixel == 3 && (bits == 5 || bits == 8) ? 3 : -1;
    }
};

class TJpeg2000Page : public TFormatPage {
public:
    TJpeg2000Page(IFormatPageOwner& owner, TPXCaptions& captions)
        : TFormatPage(owner, captions, "JPEG2000", ppJ2000, ioJ2K) {
        // The rate is a fraction from 0 to 1, while the slider needs whole numbers, so it counts
        // thousandths: 0.25 shows as 250. Rounding keeps a product that falls just below a whole
        // number from losing one.
        AddTrack("edtJ2000Quality", PXMsg_Rate, 1000,
                 {[this] { return int(std::lround(fParams.J2000_Rate * 1000)); },
                  [this](int rate) { fParams.J2000_Rate = rate / 1000.0; }});
        Advanced(AddList("cmbJ2000PhotoM", PXMsg_Photometric, {PXMsg_GrayScale, "RGB", "YCbCr"},
                         {[this] { return int(fParams.J2000_ColorSpace); },
                          [this](int index) {
                              fParams.J2000_ColorSpace = TIOJ2000ColorSpace(index);
                              // Greys need one sample and the other two colour spaces three, so
                              // the depth has to follow the colour space. The comparison relies on
                              // the items being in the order of the enumeration.
                              SetDepth(index == ioJ2000_GRAYLEV ? TColorDepth{8, 1, px8g} : TrueColor);
                          }}));
    }
};

// Paper and margins stand in the first column, compression and document texts in the second. Paper
// size and orientation depend on each other, so both controls end in Turn.
class TPdfPage : public TFormatPage {
public:
    TPdfPage(IFormatPageOwner& owner, TPXCaptions& captions)
        : TFormatPage(owner, captions, "PDF", ppPDF, ioPDF) {
        AddList("cmbPDFPaperSize", PXMsg_Size,
                {"A0", "A1", "A2", "A3", "A4", "A5", "A6", "B5", "Letter", "Legal", "Ledger", "Tabloid",
                 PXMsg_PaperAuto},
                {[this] { return int(fParams.PDF_PaperSize()); },
                 [this](int index) {
                     fParams.SetPDF_PaperSize(TIOPDFPaperSize(index));
                     // Applies the orientation again after each change of size. fLandscape is
                     // assigned only below, but this function runs no earlier than the user's
                     // first choice.
                     Turn(fLandscape->isChecked()); // paper that follows the picture has no layout of its own
                 }});
        fLandscape = AddCheckBox("chkPDFLandscape", PXMsg_Landscape,
                                 {[this] { return fParams.PDF_PaperLayout() == pxlLandscape; },
                                  [this](bool landscape) { Turn(landscape); }});
        AddMargin();
        BeginColumn();
        // Reading and writing differ on purpose: the list shows the compression that will take
        // effect, while the parameter keeps what was chosen until the user picks another entry.
        AddList("cmbPDFCompression", PXMsg_Compression,
                {PXMsg_Uncompressed, "RLE", "G4FAX", "G3FAX2D", "JPEG", "LZW"},
                {[this] { return int(ShownCompression()); }, As<int>(fParams.PDF_Compression).Set});
        Advanced(AddText("edtPdfTitle", PXMsg_Title, As<QString>(fParams.PDF_Title)));
        Advanced(AddText("edtPdfAuthor", PXMsg_Author, As<QString>(fParams.PDF_Author)));
    }

private:
    void Turn(bool landscape) { fParams.SetPDF_PaperLayout(landscape ? pxlLandscape : pxlPortrait); }

    // The margin is stored in whole points, 72 to the inch, but shown in centimetres or inches.
    // The unit is read once, when the page is built.
    void AddMargin() {
        const TPXDialogsMeasureUnit unit = PXGlobalSettings().DialogMeasureUnit();
        const bool metric = unit == pxduCm || unit == pxduSelectableDefCm;
        // The size of a point in the shown unit: 2.54 / 72, about 0.035, for centimetres and 1 /
        // 72 for inches. A margin of 72 points thus shows as 2.54 cm or 1 inch.
        const double point = (metric ? 2.54 : 1) / 72;
        auto* field = new TPXNumberField;
        field->setObjectName("edtPdfMargins");
        field->setMaximum(10000);
        OnFill([=, this] { field->SetValueQuietly(fParams.PDF_PageMargin * point); });
        connect(field, &QDoubleSpinBox::valueChanged, this, [=, this](double margin) {
            // Rounds to the nearest point, so 1 cm is stored as 28 points, which are about 0.99 cm
            // when the page is filled again.
            Store([&] { fParams.PDF_PageMargin = int(std::lround(margin / point)); });
        });
        AddRow(PXMsg_Margins,
               {field, fCaptions.NewLabel(metric ? TPXWording(PXGlobalSettings().MeasureUnits(pxuCentimeters))
                                                 : PXMsg_Inches)});
    }

    // Returns the compression that the writer uses if the chosen one doesn't suit the picture.
    TIOPDFCompression ShownCompression() const {
        const TIOPDFCompression chosen = fParams.PDF_Compression;
        // Fax codings suit only two colours and JPEG only the others, so each is replaced by its
        // counterpart. A stored G4FAX shows as JPEG for a colour picture, but as itself for a px1g
        // one.
        if (fOwner.SourceFormat() == px1g)
            return chosen == ioPDF_JPEG ? ioPDF_G4FAX : chosen;
        return chosen == ioPDF_RLE                                ? ioPDF_UNCOMPRESSED
               : chosen == ioPDF_G4FAX || chosen == ioPDF_G3FAX2D ? ioPDF_JPEG
                                                                  : chosen;
    }

    QCheckBox* fLandscape;
};

}

// The pages are created without a parent widget, so the caller has to take ownership of them. The
// owner and the captions are kept by reference and must outlive the pages.
std::vector<TFormatPage*> NewFormatPages(IFormatPageOwner& owner, TPXCaptions& captions) {
    return {new TJpegPage(owner, captions), new TPngPage(owner, captions), new TTiffPage(owner, captions),
            new TGifPage(owner, captions),  new TBmpPage(owner, captions), new TJpeg2000Page(owner, captions),
            new TPdfPage(owner, captions)};
}

}
