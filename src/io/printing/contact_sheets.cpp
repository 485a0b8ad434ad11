// Draws many images on a page: on paper, in a preview, in a bitmap or in files.
#include <QScopeGuard>

#include "foundation/desktop/file_names.h"
#include "foundation/pxwords.h"
#include "foundation/text/texts.h"
#include "io/printing/print_sheet.h"
#include "io/pxmio.h"
#include "platform/desktop/printer.h"
#include "platform/graphics/bitmap.h"
#include "platform/text/text.h"
#include "processing/pixolanproc.h"

namespace pixolan {

namespace {

constexpr double ScreenDpi = 96;

// Becomes the flag that PictureOf passes to AccessImageBitmap. Printing and files ask for Whole,
// the preview and PrintImagesToBitmap for Thumbnails.
enum class TPictures : uint8_t { Whole, Thumbnails };

// Divides a page into equal cells and draws one page for each call of Draw. The list of images is
// taken once, in the constructor, so the page count stays the same even if a handler changes the
// list of `fIO` meanwhile. DrawCaption therefore checks each index again. `fIO` is held by
// reference and must outlive the object.
class TContactSheets {
public:
    // `textScale` is only used without a view: pixels of the canvas per pixel of the screen.
    TContactSheets(TPixolanMIO& io, const TPXPrintSheet& paper, const TPXContactSheet& layout,
                   TPictures pictures, double textScale)
        : fIO(io), fPaper(paper), fLayout(layout), fPictures(pictures), fTextScale(textScale),
          fImages(layout.Images.value_or(io.ImagesToWrite(layout.SelectedOnly))) {
        // The painter is an object of its own, so the filter chosen for `fIO` has to be carried
        // over.
        fPainter.PrintingFilterOnSubsampling = io.PrintingFilterOnSubsampling;
    }

    int Count() const { return fLayout.PagesFor(int(fImages.size())); }
    // Returns False without drawing anything when the layout leaves no room for the images. `begin` is called
    // before the first stroke.
    bool Draw(int page, const std::function<void()>& begin = {});

private:
    QString PrepareHeading(int page);
    void DrawCell(int idx, const TPXPrintRectangle& cell);
    double DrawCaption(int idx, TPXTextPos position, const TPXPrintRectangle& cell, double taken);
    TPXBitmap PictureOf(int idx);
    void AddShadow(TPXBitmap& picture, const TPXPrintRectangle& cell) const;
    void Outline(const TPXPrintRectangle& rect);
    TPXShortenSide TruncSide() const {
        return fIO.AttachedMView() ? fIO.AttachedMView()->TextTruncSide() : pxshEnd;
    }

    TPixolanMIO& fIO;
    const TPXPrintSheet fPaper;
    const TPXContactSheet fLayout;
    TPictures fPictures;
    double fTextScale;
    std::vector<int> fImages;
    TPixolanIO fPainter;
};

QString TContactSheets::PrepareHeading(int page) {
    TPXPrintHeading heading = fLayout.Heading;
    // The first page drops the placeholder; page index 1 gets a space and the text for number 2.
    heading.Text.replace("###",
                         page == 0 ? QString() : ' ' + FormatText(LookupMsgWord(PXMsg_PageX), page + 1));
    // After an earlier page, the canvas still has the font of its last caption.
    fPaper.Canvas.Font() = {};
    return fPaper.PrepareHeading(heading, fLayout.Margins, TruncSide(), fIO.Firing(fIO.OnPrintPage), &fIO,
                                 {.Index = page, .ThumbnailPrinting = true});
}

// True means that the layout was usable, not that the page is complete: an abort ends the loop
// early and still returns True. Callers have to ask Aborting() as well.
bool TContactSheets::Draw(int page, const std::function<void()>& begin) {
    const auto& [left, top, right, bottom] = fLayout.Margins;
    const int columns = fLayout.Columns, rows = fLayout.Rows;
    if (columns < 1 || rows < 1)
        return false;
    const QString heading = PrepareHeading(page);
    const double band =
        heading.isEmpty() ? 0 : fPaper.Canvas.TextHeight(heading) / fPaper.DpiY + fLayout.HorizSpace;
    // Spaces lie between the cells only, hence one less than there are columns. With 8 inches of
    // paper, margins of 0.5, four columns and spaces of 0.2, a cell is (8 - 1 - 0.6) / 4 = 1.6
    // inches wide.
    const double width = (fPaper.Width - left - right - (columns - 1) * fLayout.HorizSpace) / columns;
    const double height = (fPaper.Height - top - band - bottom - (rows - 1) * fLayout.VertSpace) / rows;
    // Written as a negation so that NaN is refused, too.
    if (!(width > 0 && height > 0))
        return false;

    // PrintImages starts its job or a new page here. Doing so before the checks above would put
    // out an empty page for an unusable layout.
    if (begin)
        begin();
    fPaper.DrawHeading(heading, fLayout.Margins);
    const int64_t perPage = int64_t(columns) * rows, count = int64_t(fImages.size());
    // A page behind the last one starts at `count`, so it shows the heading without images. With
    // 20 images in 3 columns and 4 rows, page index 1 covers the images 12 to 19.
    const int64_t first = page < Count() ? page * perPage : count;
    for (int64_t k = first; k < std::min(first + perPage, count) && !fIO.Aborting(); ++k) {
        const int64_t column = (k - first) % columns, row = (k - first) / columns;
        DrawCell(fImages[size_t(k)],
                 {left + double(column) * (width + fLayout.HorizSpace),
                  top + band + double(row) * (height + fLayout.VertSpace), width, height});
        // Counts through the images of all pages, not of this one: image 12 of 20 reports 60.
        fIO.DoProgress(int(k * 100 / count));
    }
    return true;
}

// `taken` is the height of the caption between this one and the edge of the cell. Returns the height of this
// caption.
double TContactSheets::DrawCaption(int idx, TPXTextPos position, const TPXPrintRectangle& cell,
                                   double taken) {
    TPXAttachedMView* view = fIO.AttachedMView();
    if (!fIO.HasImageList() || !fIO.PXMBitmap()->HasIndex(idx))
        throw EPXException(FormatPXError(pxerBitmapUnavailable)); // a handler has cleared the list
    const TPXImageInfo& info = *fIO.PXMBitmap()->GetImageInfo(idx);
    QString text = view                     ? view->GetDefaultText(idx, position)
                   : position == pxtpTop    ? info.TopText
                   : position == pxtpBottom ? info.BottomText
                                            : info.InfoText;
    // A height of 0 leaves the space to the picture.
    if (!fLayout.ShowText || text.isEmpty())
        return 0;
    // Letters grow with the cells, but not to headlines where only one or two pictures are on a page.
    const double scale =
        !view ? fTextScale
              : std::min(cell.Height * fPaper.DpiY / view->ThumbHeight(),
                         std::min(cell.Width, fPaper.Width / 4) * fPaper.DpiX / view->ThumbWidth());
    TCanvas& canvas = fPaper.Canvas;
    canvas.Font() = view ? view->TextFont(position) : TFont();
    const auto setHeight = [&](double height) {
        const int rounded = RoundCoordinate(height);
        // A tiny cell could round the height to 0, which is no small size but none at all.
        canvas.Font().SetHeight(rounded != 0 ? rounded : -1);
    };
    // With a view, a cell 2 inches high at 300 dpi and thumbnails 120 pixels high allow a scale of
    // 600 / 120 = 5, if the width allows as much. A font height of -12 then becomes -60.
    const double fontHeight = canvas.Font().Height() * scale;
    setHeight(fontHeight);
    const int room = RoundCoordinate(cell.Width * fPaper.DpiX);
    // Large letters are meant for the screen. On a sheet they are reduced until the whole name fits, but not
    // below the usual size.
    if (const int wanted = canvas.TextExtent(text).Width; view && wanted > room) {
        constexpr double UsualThumbnail = 100;
        const double usual = TFont().Height() * scale * view->ThumbWidth() / UsualThumbnail;
        // If the letters are twice the usual size, the first ratio is 0.5. A text of 800 dots in a
        // room of 600 is then reduced to 0.75 and fits; one of 2000 dots stops at 0.5 and is
        // shortened below. The limit of 1.0 keeps a font that is already smaller than usual from
        // growing.
        setHeight(fontHeight * std::min(std::max(std::abs(usual / fontHeight), double(room) / wanted), 1.0));
    }
    text = ShortenTextToWidth(text, TruncSide(), canvas, room);
    // Measured again, as both the font and the text may have changed.
    const TSize extent = canvas.TextExtent(text);
    const double height = extent.Height / fPaper.DpiY;
    const double y = position == pxtpTop ? cell.Y : cell.Y + cell.Height - taken - height;
    canvas.Brush().SetStyle(bsClear);
    canvas.TextOut(TruncCoordinate((cell.X + cell.Width / 2) * fPaper.DpiX - extent.Width / 2.0),
                   TruncCoordinate(y * fPaper.DpiY), text);
    return height;
}

// Returns a copy that DrawCell can alter without touching the image of `fIO`. An empty bitmap
// stands for an unreadable image that the layout tolerates; an index that is no longer in the list
// throws even then.
TPXBitmap TContactSheets::PictureOf(int idx) {
    const TPXBitmap* lent = fIO.AccessImageBitmap(idx, fPictures == TPictures::Whole);
    if (!lent) {
        const bool isEntry = fIO.HasImageList() && fIO.PXMBitmap()->HasIndex(idx);
        if (isEntry && fLayout.AllowUnreadable)
            return TPXBitmap();
        const QString name = isEntry ? fIO.PXMBitmap()->GetImageInfo(idx)->Filename : QString();
        throw EPXException(JoinWithSeparator(name, FormatPXError(pxerBitmapUnavailable), ": "));
    }
    // Runs after the copy has been made, and also when copying throws, so the loan is returned
    // either way.
    const QScopeGuard giveBack([&] { fIO.ReleaseImageBitmap(idx, false); });
    return TPXBitmap(*lent);
}

// The shadow grows with the picture: the three pixels that the preview shows around a thumbnail would be
// invisible around a photograph on the sheet.
void TContactSheets::AddShadow(TPXBitmap& picture, const TPXPrintRectangle& cell) const {
    constexpr double ThumbnailSide = 150, ThumbnailShadow = 3;
    // A function, because the size is needed again after resampling.
    const auto side = [&] { return double(std::max(picture.Width(), picture.Height())); };
    // Twice the dots of the cell are kept at most, so that a huge photograph doesn't slow down the
    // shadow. A cell of 2 by 2 inches at 300 dpi gives a limit of 1200 pixels.
    const double enough =
        std::max({2 * cell.Width * fPaper.DpiX, 2 * cell.Height * fPaper.DpiY, ThumbnailSide});
    if (side() > enough)
        picture.Resample(RoundCoordinate(enough), RoundCoordinate(enough), fIO.PrintingFilterOnSubsampling,
                         true);
    // This is 2% of the longer side, but at least 3 pixels: 1200 / 150 * 3 = 24.
    const int size = RoundCoordinate(ThumbnailShadow * std::max(side() / ThumbnailSide, 1.0));
    TPixolanProc(picture).AddSoftShadow(size, size, size, true, clBlack, 100, 128);
}

void TContactSheets::DrawCell(int idx, const TPXPrintRectangle& cell) {
    TPXBitmap picture = PictureOf(idx);
    fIO.Params(idx)->FollowTurns(picture);
    if (!picture.IsEmpty() && (fLayout.DropShadow || picture.HasAlphaChannel())) {
        picture.SetPixelFormat(px24RGB);
        // The shadow has to come before the alpha channel is merged with the background color.
        if (fLayout.DropShadow)
            AddShadow(picture, cell);
        picture.RemoveAlphaChannel(true, fLayout.BackgroundColor);
    }
    // Captions are drawn first, since the picture gets the height that they leave. The info text
    // is placed above the bottom one, whose height it receives as `taken`.
    const double above = DrawCaption(idx, pxtpTop, cell, 0);
    double below = DrawCaption(idx, pxtpBottom, cell, 0);
    below += DrawCaption(idx, pxtpInfo, cell, below);

    const double room = cell.Height - above - below;
    const TSize shape = fIO.Params(idx)->ShapeOf({picture.Width(), picture.Height()});
    const double ownWidth = shape.Width / fPaper.DpiX, ownHeight = shape.Height / fPaper.DpiY;
    if (room > 0 && !picture.IsEmpty()) {
        // The tighter direction decides, and small pictures are enlarged as well. A picture of 5
        // by 3 inches in a room of 2 by 1.5 gets min(0.5, 0.4) = 0.4, thus 2 by 1.2 inches, with
        // 0.15 inches free above and below.
        const double scale = std::min(room / ownHeight, cell.Width / ownWidth);
        const double width = ownWidth * scale, height = ownHeight * scale;
        const TPXPrintRectangle place{cell.X + (cell.Width - width) / 2, cell.Y + above + (room - height) / 2,
                                      width, height};
        fPainter.PrintImagePosEx(picture, fPaper.Canvas, fPaper.DpiX, fPaper.DpiY, place, 1, false);
        if (fLayout.ImageBorder)
            Outline(place);
    }
    // Cells without a picture get their frame, too.
    if (fLayout.CellBorder)
        Outline(cell);
}

// Draws a frame one pixel outside the rectangle.
void TContactSheets::Outline(const TPXPrintRectangle& rect) {
    TCanvas& canvas = fPaper.Canvas;
    canvas.Pen() = {};
    canvas.Pen().SetColor(fLayout.BorderColor);
    // A filled rectangle would cover the picture or captions just drawn.
    canvas.Brush().SetStyle(bsClear);
    canvas.Rectangle({TruncCoordinate(rect.X * fPaper.DpiX) - 1, TruncCoordinate(rect.Y * fPaper.DpiY) - 1,
                      TruncCoordinate((rect.X + rect.Width) * fPaper.DpiX) + 1,
                      TruncCoordinate((rect.Y + rect.Height) * fPaper.DpiY) + 1});
}

// Thrown when printing or saving to files; the preview and PrintImagesToBitmap abort instead.
EPXException NoRoom() {
    return EPXException("The margins, columns and rows leave no room for the images");
}

// Transparent parts and shadows have to blend into the paper, whatever color the layout has for
// bitmaps.
TPXContactSheet OnPaper(TPXContactSheet layout) {
    layout.BackgroundColor = clWhite;
    return layout;
}

// The lengths in `layout` are pixels.
bool DrawIntoBitmap(TPixolanMIO& io, TPXBitmap& bitmap, TSize size, TPXContactSheet layout, int page,
                    TPictures pictures) {
    // Without a resolution, 1 dpi makes an inch equal to a pixel. At 300 dpi, a margin of 30
    // pixels becomes 0.1 inches below, and drawing multiplies it by 300 again.
    const double dpiX = bitmap.ParamsEnabled() ? std::max(bitmap.Params().DpiX(), 1) : 1;
    const double dpiY = bitmap.ParamsEnabled() ? std::max(bitmap.Params().DpiY(), 1) : 1;
    if (size.Width < 1 || size.Height < 1)
        return false;
    bitmap.RemoveAlphaChannel();
    if (!bitmap.Allocate(size.Width, size.Height, ColorToRGB(layout.BackgroundColor)))
        throw std::bad_alloc();
    bitmap.Fill(ColorToRGB(layout.BackgroundColor));
    for (double* length : {&layout.HorizSpace, &layout.Margins.Left, &layout.Margins.Right})
        *length /= dpiX;
    for (double* length : {&layout.VertSpace, &layout.Margins.Top, &layout.Margins.Bottom})
        *length /= dpiY;
    const TPXPrintSheet paper{bitmap.Canvas(), dpiX, dpiY, size.Width / dpiX, size.Height / dpiY};
    return TContactSheets(io, paper, layout, pictures, 1).Draw(page);
}

// Has to choose the images just as the constructor of TContactSheets does, or the callers report a
// wrong number of pages.
int CountPages(const TPixolanMIO& io, const TPXContactSheet& layout) {
    return layout.PagesFor(int(layout.Images.value_or(io.ImagesToWrite(layout.SelectedOnly)).size()));
}

}

int TPXContactSheet::PagesFor(int imageCount) const {
    const int64_t perPage = int64_t(Columns) * Rows;
    // Rounds up: 20 images at 12 per page give 31 / 12 = 2 pages, and no images give 0. An
    // unusable grid also gives 0, before the division, so PagesFor(1) == 0 serves as a test for
    // it.
    return Columns < 1 || Rows < 1 ? 0 : int((imageCount + perPage - 1) / perPage);
}

// The third page of "sheet.png" becomes "sheet_3.png".
QString ContactSheetFileName(const QString& fileName, int page) {
    const qsizetype extension = fileName.size() - GetFileExtLower(fileName, true).size();
    return page == 0 ? fileName : QString(fileName).insert(extension, QStringLiteral("_%1").arg(page + 1));
}

void TPixolanMIO::PrintImages(TCanvas* canvas, const TPXContactSheet& sheet) {
    RunOperation(pxtPrinting, [&] {
        const TPXPrintSheet paper = TPXPrintSheet::On(canvas ? *canvas : Printer().Canvas());
        TContactSheets sheets(*this, paper, OnPaper(sheet), TPictures::Whole, paper.DpiY / ScreenDpi);
        // Tested apart from the page count, which is also 0 without images. That case is no error,
        // but aborts before a job is started.
        if (sheet.PagesFor(1) == 0)
            throw NoRoom();
        SetAborting(sheets.Count() == 0);
        TPrinter* const ofCanvas = TPrinter::OfCanvas(paper.Canvas);
        // Stays empty if the caller has passed a canvas: then the job is the caller's to start and
        // finish.
        std::optional<TPrintJob> job;
        for (int page = 0; page < sheets.Count() && !Aborting(); ++page) {
            const auto beginPage = [&] {
                if (page > 0)
                    (ofCanvas ? *ofCanvas : Printer()).NewPage();
                else if (!canvas)
                    job.emplace(Printer());
            };
            if (!sheets.Draw(page, beginPage))
                throw NoRoom();
        }
        // After an abort or an exception, the job goes out of scope without Finish.
        if (job && !Aborting())
            job->Finish();
    });
}

int TPixolanMIO::PreviewPrintImages(TBitmap& destination, TSize maximum, TPrinter* printer,
                                    const TPXContactSheet& sheet, int pageNo) {
    const bool isDrawn = RunOperation(pxtPrinting, [&] {
        const auto paper = TPXPrintSheet::Preview(destination, maximum, printer ? *printer : Printer());
        if (!paper)
            return SetAborting(true);
        TContactSheets sheets(*this, *paper, OnPaper(sheet), TPictures::Thumbnails, paper->DpiY / ScreenDpi);
        if (!sheets.Draw(std::max(pageNo, 0)))
            SetAborting(true);
        paper->OutlineMargins(sheet.Margins);
    });
    return isDrawn ? CountPages(*this, sheet) : 0;
}

int TPixolanMIO::PrintImagesToBitmap(TPXBitmap* destination, TSize size, const TPXContactSheet& sheet,
                                     int pageNo) {
    const auto draw = [&] {
        if (!DrawIntoBitmap(*this, *destination, size, sheet, std::max(pageNo, 0), TPictures::Thumbnails))
            SetAborting(true);
    };
    // Without a destination, just the pages are counted and no operation is run.
    return !destination || RunOperation(pxtPrinting, draw) ? CountPages(*this, sheet) : 0;
}

void TPixolanMIO::PrintImagesToFile(const QString& fileName, int jpegQuality, TSize size,
                                    const TPXContactSheet& sheet, int pageNo) {
    TIOParams coding;
    coding.JPEG_Quality = jpegQuality;
    PrintImagesToFile(fileName, coding, size, sheet, pageNo);
}

void TPixolanMIO::PrintImagesToFile(const QString& fileName, const TIOParams& coding, TSize size,
                                    const TPXContactSheet& sheet, int pageNo) {
    RunOperation(pxtPrinting, [&] {
        if (sheet.PagesFor(1) == 0)
            throw NoRoom();
        // A negative number means all pages, any other just that one.
        const int first = std::max(pageNo, 0), count = pageNo < 0 ? CountPages(*this, sheet) : 1;
        SetAborting(count == 0);
        for (int i = 0; i < count && !Aborting(); ++i) {
            TPXBitmap bitmap;
            if (!DrawIntoBitmap(*this, bitmap, size, sheet, first + i, TPictures::Whole))
                throw NoRoom();
            // Draw also returns True after an abort, and half a page must not be saved.
            if (Aborting())
                return;
            // Numbered by the files written, not by the page: a single page keeps the given name,
            // whatever its number.
            const QString name = ContactSheetFileName(fileName, i);
            TPixolanIO io(bitmap);
            io.Params().AssignCompressionInfo(coding, true);
            io.SaveToFile(name, 0);
            // `io` has its own abort state, which would otherwise be lost here.
            if (io.Aborting())
                throw EPXException(FormatTextDot("Unable to save to %s", name));
        }
    });
}

}
