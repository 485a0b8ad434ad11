// The viewer's document, its current page, and changes to the pages.
#include "pdf/pdf_viewer.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>

#include "foundation/definitions/temporarily.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "io/pixolanio.h"
#include "pdf/document/page_space.h"
#include "pdf/pxpdf.h"
#include "pdf/viewer/find_dialog.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"

namespace pixolan {

// Whether an opaque part of the stamps is as high as a letter and has something below it. The stamps are
// shown on white and on black paper, where only opaque pixels are alike.
static bool HidesLetter(const TPXBitmap& below, const TPXBitmap& onWhite, const TPXBitmap& onBlack) {
    constexpr int LetterHeight = 6, PaperNoise = 16;
    const auto isPlain = [&](int right, int bottom) {
        const TRGB paper = below.Row<TRGB>(bottom)[right];
        for (int y = bottom - LetterHeight + 1; y <= bottom; ++y)
            for (const TRGB& pixel : std::span(below.Row<TRGB>(y) + right - LetterHeight + 1, LetterHeight))
                if (std::max({std::abs(pixel.r - paper.r), std::abs(pixel.g - paper.g),
                              std::abs(pixel.b - paper.b)}) > PaperNoise)
                    return false;
        return true;
    };
    // The sides of the largest opaque squares that end at the pixels of this row and of the one above.
    std::vector<int> sides(size_t(below.Width()) + 1), above = sides;
    for (int y = 0; y < below.Height(); ++y) {
        above.swap(sides);
        for (size_t x = 0; x + 1 < sides.size(); ++x) {
            const bool isOpaque = onWhite.Row<TRGB>(y)[x] == onBlack.Row<TRGB>(y)[x];
            sides[x + 1] = isOpaque ? 1 + std::min({sides[x], above[x], above[x + 1]}) : 0;
            if (sides[x + 1] >= LetterHeight && !isPlain(int(x), y))
                return true;
        }
    }
    return false;
}

TPXPdfViewer& TPixolanView::PdfViewer() {
    if (!fDocument) {
        ButtonParams(); // creates the buttons, which must get the mouse first
        auto viewer = std::make_unique<TPXPdfViewer>(*this);
        fDocument = viewer.get();
        fInteractionList.Add(std::move(viewer));
    }
    return static_cast<TPXPdfViewer&>(*fDocument);
}

TPXPdfViewer::TPXPdfViewer(TPixolanView& parent)
    : TPXViewDocument(parent), fDocument(std::make_unique<TPdfDocument>()),
      fSettings(PXGlobalSettings().PdfViewerDefaults()) {
    fPaintsLater.setSingleShot(true);
    QObject::connect(&fPaintsLater, &QTimer::timeout, &fParent, [&parent] { parent.Update(); });
}

TPXPdfViewer::~TPXPdfViewer() {
    delete fFindDialog;
}

void TPXPdfViewer::SetEnabled(bool enabled) {
    if (enabled == fEnabled)
        return;
    if (enabled)
        PDFiumAvailable(false, true);
    fParent.WaitForImageReady();
    ClearSelection();
    delete fFindDialog;
    // Otherwise the document would reappear later under the file name of another picture, and be saved in
    // place of that picture.
    if (!enabled && DocValid())
        fParent.Blank();
    fEnabled = enabled;
    ApplyMouseModes();
    Rearrange();
}

void TPXPdfViewer::SetSettings(const TPXPdfViewerDefaults& settings) {
    ClearSelection();
    if (settings.DPI != fSettings.DPI && !LeavePage())
        return;
    fSettings = settings;
    Rearrange();
}

void TPXPdfViewer::SetAllowLayers(bool allow) {
    if (!allow && !LeavePage())
        return;
    fAllowLayers = allow;
    ApplyMouseModes();
    fParent.Update();
}

// Sets the current modes again, so that the view drops those that a document doesn't allow.
void TPXPdfViewer::ApplyMouseModes() {
    if (fEnabled && !fAllowLayers)
        fParent.SetLayersCurrent(0);
    fParent.SetMouseInteractLayers(fParent.MouseInteractLayers());
    fParent.SetMouseInteractGeneral(fParent.MouseInteractGeneral());
}

void TPXPdfViewer::UpdateButtons() {
    const bool shown =
        fEnabled && fSettings.Options.Has(pxpoAutoButtons) && !fShowAllPages && PageCount() > 1;
    if (std::exchange(fShowsButtons, shown) == shown)
        return;
    constexpr TPXVButtons Paging{pxbtPrevious, pxbtNext};
    fParent.SetShowButtons(shown ? fParent.ShowButtons() + Paging : fParent.ShowButtons() - Paging);
}

// Called after any change to the places or pixels of the pages.
void TPXPdfViewer::Rearrange() {
    const TControlScope arranging = fParent.Temporarily(fArranging, true);
    fRendered.clear();
    fSynced = false;
    LayOutPages();
    UpdateButtons();
    fParent.Update();
}

// The document

// The user may close the view when asked for a password.
void TPXPdfViewer::Load(const std::function<void()>& load) {
    const QPointer<QObject> alive(&fParent);
    std::exception_ptr error;
    try {
        load();
    } catch (const std::exception&) {
        error = std::current_exception();
    }
    if (!alive)
        throw EControlDestroyed{error};
    if (error)
        std::rethrow_exception(error);
}

void TPXPdfViewer::LoadFromStream(TStream& stream, const QString& password) {
    auto document = std::make_unique<TPdfDocument>();
    Load([&] {
        document->LoadFromStream(stream, password);
        document->PrepareToShow();
    });
    ShowDocument(std::move(document));
}

void TPXPdfViewer::LoadFromFile(const QString& fileName, const QString& password) {
    auto document = std::make_unique<TPdfDocument>();
    Load([&] {
        document->LoadFromFile(fileName, password);
        document->PrepareToShow();
    });
    ShowDocument(std::move(document));
}

void TPXPdfViewer::ShowDocument(std::unique_ptr<TPdfDocument> document, int page,
                                const std::function<void()>& taken) {
    Close();
    if (fEnabled) {
        fParent.AbortTransition();
        fParent.BeginDocument();
        // Others can already uncover in the file what is hidden now.
        AboutLayers(fParent).CoveredFile = document->FileName();
        // There is no picture behind the pages. This change must not call any handler.
        fParent.PXBitmap()->Allocate(1, 1, px24RGB, ColorToRGB(fParent.Background()));
        fParent.PXBitmap()->RemoveAlphaChannel();
    }
    fDocument = std::move(document);
    fDocument->OnChange = std::bind_front(&TPXPdfViewer::DocumentChanged, this);
    // A handler that is told of the drawn notes may open another document.
    fDocument->OnPagesWillChange = [this, shown = fDocument.get()](bool& goesOn) {
        goesOn = LeavePage() && DocValid() && fDocument.get() == shown;
    };
    fPageIndex = std::max(std::min(page, PageCount() - 1), 0);
    Rearrange();
    ScrollToCurrentPage();
    if (taken)
        taken();
    if (fEnabled) {
        fParent.SetModified(false);
        fParent.PictureLoaded();
    }
    DoUserInteraction(pxiPdfDocLoaded, PageCount());
    DoUserInteraction(pxiPdfPageLoaded, fPageIndex);
}

void TPXPdfViewer::Close() {
    if (!DocValid())
        return;
    if (fParent.TextEditingLayer() >= FirstPdfObject)
        fParent.LayersCancelEditor(false);
    ClearSelection();
    fDragAnchor.reset();
    fDocument->Close();
    fPageIndex = 0;
    fViewRotation = pxprNormal; // the next document may not lie on its side
    fPageModified = fNotesStay = HidesForGood = false;
    fPartlyHidden.clear();
    fPastedUpon.clear();
    Rearrange();
}

void TPXPdfViewer::SaveToStream(TStream& stream) {
    fParent.LayersCancelEditor(true);
    const std::vector<int> hiding = HidesForGood ? HidingPages() : std::vector<int>();
    if (!HasNotes() && hiding.empty())
        return fDocument->SaveToStream(stream);
    const std::unique_ptr<TPdfDocument> copy = HasNotes() ? CopyWithNotes() : fDocument->Copy();
    copy->TurnIntoPictures(hiding);
    copy->SaveToStream(stream);
}

void TPXPdfViewer::ShowSavedPictures() {
    if (!HidesForGood)
        return;
    const std::vector<int> hiding = HidingPages();
    if (std::ranges::count(hiding, fPageIndex) > 0 && !LeavePage())
        return;
    if (!HidesForGood) // a handler has closed the document
        return;
    {
        const TTemporarily silence(fDocument->OnChange, {});
        fDocument->TurnIntoPictures(hiding);
        for (const int page : hiding)
            fPartlyHidden.erase(fDocument->PageNumber(page));
    }
    HidesForGood = false;
    ClearSelection();
    Rearrange();
    MarkSaved(fDocument->FileName());
    DoUserInteraction(pxiPdfDocChanged, fPageIndex);
}

std::vector<int> TPXPdfViewer::HidingPages() {
    std::vector<int> pages;
    TNotesApart apart;
    for (int page = 0; page < PageCount(); ++page)
        if (HidesPartOfPage(page, /*sinceSaved=*/false, apart) ||
            (page == fPageIndex && !HidingNotes().empty()))
            pages.push_back(page);
    return pages;
}

THidingLayers TPXPdfViewer::HidingNotes() {
    if (!HasNotes())
        return {};
    const TSize size{PageRect().Width(), PageRect().Height()};
    TPXBitmap below;
    fDocument->RenderPage(fPageIndex, RenderingAt(size), below);
    return HidingLayers(below, Bounds(0, 0, size.Width, size.Height), fParent);
}

bool TPXPdfViewer::HidesPartOfPage(int page, bool sinceSaved, TNotesApart& apart) {
    const int number = fDocument->PageNumber(page);
    return (!sinceSaved || fPastedUpon.contains(number)) &&
           (fPartlyHidden.contains(number) || DoesNoteHidePart(page, apart));
}

// Returns a copy in which pages with stamps or filled figures have either only these or everything else.
static std::unique_ptr<TPdfDocument> CopyWith(bool hiding, const TPdfDocument& document) {
    std::unique_ptr<TPdfDocument> copy = document.Copy();
    copy->DrawOnPage(0, [&](TPXPDFBuilder& builder) {
        IPdfStructure& changed = builder.Document();
        for (int page = 0; page < changed.PageCount(); ++page) {
            // The other pages are never looked at, and changing one that is full of drawings takes long.
            if (std::ranges::none_of(changed.Annotations(page), &TPdfAnnotationData::MayHidePage))
                continue;
            const auto remove = [&](const auto& isUnwanted) {
                const std::vector<TPdfAnnotationData> all = changed.Annotations(page);
                for (int i = int(all.size()) - 1; i >= 0; --i)
                    if (isUnwanted(all[size_t(i)]))
                        changed.RemoveAnnotation(page, i);
            };
            // Pop-ups come first, as an annotation is removed together with its own pop-up.
            remove([](const TPdfAnnotationData& note) { return note.Subtype == "/Popup"; });
            remove([=](const TPdfAnnotationData& note) { return note.MayHidePage() != hiding; });
            if (hiding)
                changed.SetContent(page, {});
        }
    });
    return copy;
}

// Compares the page without its stamps and filled figures to these alone. The thin lines of a signature hide
// nothing.
bool TPXPdfViewer::DoesNoteHidePart(int page, TNotesApart& apart) {
    if (std::ranges::none_of(fDocument->Annotations(page), &TPdfAnnotation::MayHidePage))
        return false;
    if (!apart.Below)
        apart = {CopyWith(true, *fDocument), CopyWith(false, *fDocument)};
    // A pixel for each point, so that letters are found on large plans, too.
    constexpr double LeastPixels = 500'000, MostPixels = 10'000'000;
    const QSizeF points = fDocument->PageSize(page);
    const double area = points.width() * points.height();
    const QSize size = (points * std::sqrt(std::clamp(area, LeastPixels, MostPixels) / area)).toSize();
    TPXBitmap below, onWhite, onBlack;
    const auto render = [&](const TPdfDocument& document, TColor paper, TPXBitmap& picture) {
        const TSize pixels{std::max(size.width(), 1), std::max(size.height(), 1)};
        document.RenderPage(page, {.Size = pixels, .Paper = paper}, picture);
    };
    render(*apart.Hiding, clWhite, onWhite);
    render(*apart.Hiding, clBlack, onBlack);
    render(*apart.Below, clWhite, below);
    return HidesLetter(below, onWhite, onBlack);
}

bool TPXPdfViewer::HidesPartOfPages(bool sinceSaved) {
    TNotesApart apart;
    for (int page = 0; page < PageCount(); ++page)
        if (HidesPartOfPage(page, sinceSaved, apart))
            return true;
    return false;
}

bool TPXPdfViewer::LosesSignature() {
    const bool willChange = HasNotes() || fParent.TextEditingLayer() >= FirstPdfObject;
    return fDocument->HasLostSignature() || (fDocument->IsSigned() && willChange);
}

void TPXPdfViewer::MarkSaved(const QString& fileName) {
    fDocument->NoteSaved(fileName);
    fPageModified = false;
    fPastedUpon.clear();
    // Layers that aren't shown haven't been saved.
    if (fParent.LayersCount() == 1 || fAllowLayers)
        fParent.SetModified(false);
}

void TPXPdfViewer::DocumentChanged(int page) {
    if (page >= 0)
        fPageModified = true;
    fPageIndex = std::min(fPageIndex, PageCount() - 1);
    LayOutPages();
    // The index of the edited item may now belong to another one.
    if (fParent.TextEditingLayer() >= FirstPdfObject)
        fParent.LayersCancelEditor(false);
    ClearSelection();
    Rearrange();
    if (page < 0 && fShowAllPages)
        ScrollToCurrentPage();
    if (page >= 0)
        fParent.SetModified(true);
    DoUserInteraction(pxiPdfDocChanged, page);
}

void TPXPdfViewer::SyncToBitmap() {
    if (!DocValid())
        return;
    TPXBitmap& bitmap = *fParent.GetLayer(0).Bitmap();
    const bool modified = bitmap.Modified();
    fDocument->RenderPage(fPageIndex, RenderingAt({PageRect().Width(), PageRect().Height()}), bitmap);
    bitmap.SetModified(modified);
    fSynced = true;
}

void TPXPdfViewer::RenderWithNotes(TSize size, TPXBitmap& picture) {
    const std::unique_ptr<TPdfDocument> withNotes = HasNotes() ? CopyWithNotes() : nullptr;
    (withNotes ? *withNotes : *fDocument).RenderPage(fPageIndex, RenderingAt(size), picture);
}

double TPXPdfViewer::MakePicture(TPXBitmap& picture) {
    const double scale = fDocument->ScaleOfPicture(fPageIndex, fSettings.DPI);
    const QSizeF points = TurnedSize(fViewRotation, fDocument->PageSize(fPageIndex));
    const QSize size = (points * scale).toSize().expandedTo({1, 1});
    RenderWithNotes({size.width(), size.height()}, picture);
    return scale * 72;
}

// Notes

bool TPXPdfViewer::HasNotes() const {
    return DocValid() && fEnabled && fAllowLayers && fParent.LayersCount() > 1;
}

// Layers are positioned by the paper in their owner's parameters. With this paper, a pixel of the view
// remains one pixel.
void TPXPdfViewer::DrawNotes(TPdfDocument& document) {
    TIOParams& params = fParent.IO().Params();
    const TPXRectangle all = fParent.LayersRect(false, false);
    const TTemporarily<TIOPDFPaper> paper(params, {all.width, all.height});
    const TTemporarily margin(params.PDF_PageMargin, 0);
    const auto draw = [this](TPXPDFBuilder& builder) {
        for (int i = 1; i < fParent.LayersCount(); ++i)
            builder.AddLayer(fParent.GetLayer(i));
    };
    document.DrawOnPage(fPageIndex, draw, PageToPixels().inverted());
}

// The view's own document stays without the notes, so that they can still be moved and undone.
std::unique_ptr<TPdfDocument> TPXPdfViewer::CopyWithNotes() {
    std::unique_ptr<TPdfDocument> copy = fDocument->Copy();
    DrawNotes(*copy);
    return copy;
}

// Finishes editing and draws the notes on the page, as they must not appear on the next one.
bool TPXPdfViewer::LeavePage() {
    fParent.LayersCancelEditor(true);
    FrameItem(-1);
    fNotesStay = false;
    if (!HasNotes())
        return true;
    const bool modified = fParent.Modified();
    try {
        const TTemporarily silence(fDocument->OnChange, {});
        const THidingLayers hiding = HidingNotes();
        DrawNotes(*fDocument);
        if (!hiding.empty())
            fPartlyHidden.insert(fDocument->PageNumber(fPageIndex));
        if (HidesMore(hiding, AboutLayers(fParent)))
            fPastedUpon.insert(fDocument->PageNumber(fPageIndex));
    } catch (const EPlatformError&) {
        fNotesStay = true;
        DoUserInteraction(pxiPdfError, 0);
        return false;
    }
    fParent.LayersClear(false);
    if (fParent.Proc().AutoUndo())
        fParent.Proc().ForgetSteps();
    fPageModified = fPageModified || modified;
    ClearSelection();
    Rearrange();
    fParent.SetModified(modified);
    DoUserInteraction(pxiPdfDocChanged, fPageIndex);
    return true;
}

// The current page

void TPXPdfViewer::MakeCurrent(int page) {
    if (page == fPageIndex || !LeavePage())
        return;
    fPageIndex = page;
    fSynced = false;
    if (fShowAllPages) {
        fParent.RulerParams().Update(true);
        fParent.UpdateAutoToolbar();
    } else {
        SelectText({}, {});
        Rearrange();
    }
    DoUserInteraction(pxiPdfPageChanged, page);
}

void TPXPdfViewer::ScrollToCurrentPage() {
    const TControlScope arranging = fParent.Temporarily(fArranging, true);
    if (fEnabled)
        fParent.SetViewY(RoundCoordinate(std::ceil(PageRect().Top * fParent.ZoomY() / 100)));
}

void TPXPdfViewer::SetPageIndex(int index) {
    if (!DocValid())
        return;
    index = std::clamp(index, 0, PageCount() - 1);
    if (index == fPageIndex && !fShowAllPages)
        return;
    MakeCurrent(index);
    ScrollToCurrentPage();
}

void TPXPdfViewer::TurnPage(int step) {
    const int before = fPageIndex;
    SetPageIndex(before + step);
    if (fPageIndex < before && !fShowAllPages)
        fParent.DoVertScroll(pxscBottom, 0);
}

// Whether a selected region or item, or a note, is visible. They don't move to another page.
bool TPXPdfViewer::IsWorkInSight() {
    const auto isSeen = [window = fParent.AreaInsideRulers()](const TRect& box) {
        return !Intersection(box, window).IsEmpty();
    };
    bool seen = fParent.Selected() && isSeen(fParent.RectBmp2Scr(RectangleToRect(fParent.SelectedRect())));
    for (int i = 1; HasNotes() && i < fParent.LayersCount(); ++i)
        seen = seen || isSeen(fParent.GetLayer(i).ClientAreaBox());
    return seen;
}

// Users who delete or turn a page mean the one that they see.
void TPXPdfViewer::SetPageToScrollPos(bool scrollingDown) {
    if (!fShowAllPages || fDragAnchor || fParent.IsEditingSelection() || fParent.IsLayerTransforming() ||
        (fNotesStay && HasNotes()))
        return;
    const TRect window = fParent.AreaInsideRulers();
    std::vector<int> seen = PagesIn(window);
    const auto heightSeen = [&](int page) { return Intersection(ScreenRectOfPage(page), window).Height(); };
    const bool isSeen = std::ranges::count(seen, fPageIndex) > 0;
    const bool isWhole = isSeen && heightSeen(fPageIndex) == ScreenRectOfPage(fPageIndex).Height();
    if (seen.empty() || isWhole || (isSeen && IsWorkInSight()))
        return;
    if (!scrollingDown)
        std::ranges::reverse(seen);
    const int most = *std::ranges::max_element(seen, {}, heightSeen);
    if (!isSeen || heightSeen(most) > heightSeen(fPageIndex))
        MakeCurrent(most);
}

void TPXPdfViewer::ViewChanged(int) {
    const int before = std::exchange(fLastViewY, fParent.ViewY());
    if (!fArranging && !fParent.IsInUpdate())
        SetPageToScrollPos(fLastViewY >= before);
}

// A note may extend beyond the edge of its page.
void TPXPdfViewer::PickPageAt(TPoint client) {
    const bool isNote = HasNotes() && (fParent.GetCurrentLayerGripAt(client.X, client.Y) != pxNone ||
                                       fParent.FindLayerAt(client.X, client.Y, true, false) > 0);
    if (!isNote)
        MakeCurrent(PageAt(client));
}

void TPXPdfViewer::SetShowAllPages(bool all) {
    if (all == fShowAllPages)
        return;
    ClearSelection();
    fShowAllPages = all;
    LayOutPages();
    ApplyMouseModes();
    Rearrange();
    ScrollToCurrentPage();
    DoUserInteraction(pxiPdfViewChanged, 0);
}

void TPXPdfViewer::SetViewRotation(TPXPdfPageRotation rotation) {
    if (rotation == fViewRotation || !LeavePage())
        return;
    fViewRotation = rotation;
    Rearrange();
    ScrollToCurrentPage();
    DoUserInteraction(pxiPdfViewChanged, 0);
}

// Changing the pages

void TPXPdfViewer::SetPageRotation(int page, TPXPdfPageRotation rotation) {
    fDocument->SetPageRotation(page, rotation);
}

void TPXPdfViewer::RotateCurrentPage(int clockwiseQuarters) {
    SetPageRotation(fPageIndex,
                    TPXPdfPageRotation((GetPageRotation(fPageIndex) + clockwiseQuarters % 4) & 3));
}

bool TPXPdfViewer::ImportPages(const QString& fileName, const QString& importRange, int insertIndex,
                               const QString& password) {
    TPdfDocument source;
    try {
        Load([&] { source.LoadFromFile(fileName, password); });
    } catch (const EPlatformError&) {
        DoUserInteraction(pxiPdfError, 0);
        return false;
    }
    return fDocument->ImportPages(source, importRange, insertIndex);
}

bool TPXPdfViewer::MovePages(const std::vector<int>& pages, int destIndex) {
    return fDocument->MovePages(pages, destIndex);
}

bool TPXPdfViewer::DeletePages(int page) {
    const int current = fPageIndex;
    if (!fDocument->DeletePages({page}))
        return false;
    SetPageIndex(current >= page ? current - 1 : current);
    return true;
}

}
