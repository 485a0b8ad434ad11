// A PDF document, whatever becomes of its file: its pages as pictures and as text, and changes to them.
//
//   opening, saving, pages      document/pdf_document.cpp
//   rendering                   document/page_rendering.cpp
//   a page in parts             parts/page_parts.cpp
//   text, searching             document/page_text.cpp
//   objects, annotations        parts/page_objects.cpp
//
// Places are page points: from the top left corner of the page as the document shows it.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include <QFile>
#include <QHash>
#include <QTransform>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxxDefs.h"
#include "platform/engines/pdf_engine.h"
#include "platform/graphics/graphics.h"

namespace pixolan {

class TIOParams;
class TPdfDocument;
class TPXPDFBuilder;
class TStream;

enum TPXPdfPageRotation : uint8_t { pxprNormal, pxpr90Clockwise, pxpr180, pxpr270Clockwise };
// The engines give no access to paths and pictures.
enum TPdfObjectType : uint8_t { ptText = 1 };
enum TPdfAnnotationType : uint8_t {
    patOther,
    patText,
    patLink,
    patFreeText,
    patStamp = 13,
    patPopup = 16,
    patWidget = 20
};

// Whether the engine that shows documents is there. The position of the stream stays.
bool PDFiumAvailable(bool useExeFolder = false, bool raiseError = false);
// Returns at once. Called while the user chooses a file, it saves him the time that the engines take to
// start.
void PreparePdfEngines();
bool IsPdfStream(TStream& stream);

// The indexes of the pages that "1,3,5-7" names, all for an empty text. Nothing when it can't be read, or
// names a page that isn't there.
std::optional<std::vector<int>> ParsePdfPageRange(const QString& range, int pageCount);

// Objects and annotations stand for what the page held when they were asked for: after any change of the
// document, ask again.
class TPdfObject {
public:
    TPdfObjectType ObjectType() const { return ptText; }
    const QString& GetText() const { return fText; } // lines end in CR LF
    // The nearest installed one, with its colour. The size is in points.
    TFont GetTextFont() const;
    double FontSize() const;
    // False where another font, size, colour or line follows in it, which a new text would lose.
    bool HasOneStyle() const { return fHasOneStyle; }
    TDRect GetBoundsEx() const;

    // Drawn anew in that font, as the page's last object. An empty text removes it.
    void SetText(const QString& text) const;
    void SetBounds(const TDRect& bounds) const;
    void Remove() const;

private:
    friend class TPdfDocument;

    TPdfDocument* fDocument = nullptr;
    int fPage = 0;
    size_t fBlock = 0;
    QString fText;
    QRectF fBounds;
    TPdfTextStyle fStyle; // the baseline in page points
    bool fHasOneStyle = true;
};

class TPdfAnnotation {
public:
    TPdfAnnotationType AnnotType() const;
    const QString& GetText() const { return fData.Text; }
    // Of free text, as TPdfObject's.
    TFont GetTextFont() const;
    TDRect GetBounds() const;
    bool Locked() const { return fData.Locked; }
    // Markers and frames leave the text below them in reach.
    bool CoversText() const;
    int TargetPage() const { return fData.TargetPage; } // -1 unless it is a link within the document
    const QString& Address() const { return fData.Address; }

    void SetText(const QString& text) const;
    void SetBounds(const TDRect& bounds) const;
    void Remove() const;

private:
    friend class TPdfDocument;

    double FontSize() const;
    void WriteText(IPdfStructure& structure, const QString& text) const;

    TPdfDocument* fDocument = nullptr;
    int fPage = 0;
    int fIndex = 0;
    TPdfAnnotationData fData; // the box in page points
};

// Letters of a page's text.
struct TPdfTextRange {
    int First = 0;
    int Count = 0;

    friend bool operator==(const TPdfTextRange&, const TPdfTextRange&) = default;
};

struct TPdfSearch {
    QString Text; // white space doesn't count: lines break anywhere on a turned page
    bool MatchCase = false;
    bool Backwards = false;
};

// For any thread, one at a time. Errors of the engines raise EPdfError, the index of a page that isn't there
// EPXException. A change that fails leaves the document as it was.
class TPdfDocument {
public:
    TPdfDocument();
    ~TPdfDocument();

    // From the stream's position to its end. A missing or wrong password is asked of the settings
    // (`RequestDocumentPassword`). When it fails, the document is what it was.
    void LoadFromStream(TStream& stream, const QString& password = {}, const QString& fileName = {});
    void LoadFromFile(const QString& fileName, const QString& password = {});
    void Close();
    bool Active() const { return fDisplay != nullptr; }
    // An unchanged document is written byte for byte as it came.
    void SaveToStream(TStream& stream) const;
    // Empty for a document that has no file.
    const QString& FileName() const { return fFileName; }
    void NoteSaved(const QString& fileName);
    // An electronic signature holds for a file's bytes: any change makes it void.
    bool IsSigned() const { return fIsSigned; }
    bool HasLostSignature() const { return fHasLostSignature; } // since it was read or saved
    const QString& Password() const { return fPassword; }
    std::unique_ptr<TPdfDocument> Copy() const;
    void CopyMetaDataToParams(TIOParams& params) const;

    // Pages are read in a process of its own. Asked while that takes long; false ends it with an error.
    void SetGoesOn(std::function<bool()> goesOn);
    // For painting: what takes longer than so many milliseconds raises EPdfBusy and goes on. Ask again later.
    void SetPatience(std::optional<int> milliseconds);
    // For a document that may not be looked at again: it does without that process until then.
    void Rest();

    // After each change: of what one page shows, or with -1 of the pages' order, number or rotation.
    std::function<void(int page)> OnChange;
    // Before a change of the second kind, when nothing else speaks against it.
    std::function<void(bool& goesOn)> OnPagesWillChange;

    // Pages
    int PageCount() const { return int(fPages.size()); }
    // Order, number or rotation. A page that was moved or turned back is as the file has it.
    bool ArePagesChanged() const { return fOrder != fOrderInFile; }
    void NotePagesSaved() { fOrderInFile = fOrder; }
    QSizeF PageSize(int page) const;
    TPXPdfPageRotation GetPageRotation(int page) const;
    void SetPageRotation(int page, TPXPdfPageRotation rotation);
    // These are false, and change nothing, for pages that aren't there. The last page can't be deleted.
    bool DeletePages(std::vector<int> pages);
    // So that they begin at `destIndex`.
    bool MovePages(const std::vector<int>& pages, int destIndex);
    // An index of -1 appends.
    bool ImportPages(TPdfDocument& source, const QString& range, int insertIndex);
    // For who takes pages from it: those that are taken stay in its memory. Raises where the two engines see
    // different pages.
    std::unique_ptr<IPdfStructure> CopyOfStructure() const;
    bool IsProtected() const { return Active() && fStructure->IsProtected(); }

    // `part` of the page, turned and `size` pixels large, on its paper; in Format_BGR888.
    struct TRendering {
        TSize Size;
        TPXPdfPageRotation Rotation = pxprNormal;
        TColor Paper = clWhite;
        TPdfRenderOptions Options = {};
    };
    QImage RenderPart(int page, const TRendering& rendering, const TRect& part) const;
    // All of it in pieces from top to bottom, for any size.
    void RenderInBands(int page, const TRendering& rendering,
                       const std::function<void(const QImage& band, int top)>& take) const;
    // All of it, in px24RGB. Raises for a size that can't be held.
    void RenderPage(int page, const TRendering& rendering, TPXBitmap& bitmap) const;

    // The texts and pictures of the page, each by itself, over all else on white paper: one above the other
    // they show what `RenderPage` does. A page that can't be taken apart is a single part.
    struct TPart {
        TPoint Place = {};
        std::unique_ptr<TPXBitmap> Picture = {};
        QString Text = {};
    };
    std::vector<TPart> RenderParts(int page, TSize size, bool withAnnotations) const;

    // Text. Boxes are page points.
    const TPdfText& PageText(int page) const;
    TPdfText TextOf(int page, TPdfTextRange range) const;
    // Turns page points so that the lines run across.
    QTransform PageToReading(int page) const;
    bool HasTextAt(int page, QPointF point) const;
    // How many letters come before the one that is nearest to the point.
    int CaretAt(int page, QPointF point) const;
    // The first hit that begins at `from` or later; backwards the last one that begins before it.
    std::optional<TPdfTextRange> Find(int page, const TPdfSearch& search, int from) const;

    // Finding the objects of a page takes some milliseconds for each.
    std::vector<TPdfObject> Objects(int page);
    std::vector<TPdfAnnotation> Annotations(int page);
    // A picture over the page that can be moved and removed later: its last annotation. It is upright where
    // the page is shown with that turn.
    void AddStamp(int page, const TDRect& bounds, const TPXBitmap& picture,
                  TPXPdfPageRotation viewRotation = pxprNormal);
    // The same with a text that begins at `corner`: black, and `fontSize` points high.
    void AddFreeText(int page, QPointF corner, const QString& text, double fontSize,
                     TPXPdfPageRotation viewRotation = pxprNormal);
    // What `draw` adds to the builder goes over the page, in page points or in what `toPage` leads from.
    void DrawOnPage(int page, const std::function<void(TPXPDFBuilder&)>& draw, const QTransform& toPage = {});

private:
    friend class TPdfObject;
    friend class TPdfAnnotation;

    // What has been found out about a page.
    struct TPage {
        std::optional<QSizeF> Size = {};
        std::optional<TPdfText> Text = {};
        bool Sideways = false; // the text, because the page is turned
        std::optional<std::vector<TPdfObject>> Objects = {};
        std::optional<std::vector<TPdfAnnotation>> Annotations = {};
        std::optional<std::vector<TPdfUnseenNote>> UnseenNotes = {};
        QHash<QByteArray, TPdfText> BlockTexts = {}; // by the content that shows a block alone
    };

    // A page keeps its number wherever it goes.
    struct TPlace {
        int Number;
        int Quarters = 0; // since it was read, clockwise

        friend bool operator==(const TPlace&, const TPlace&) = default;
    };
    using TOrder = std::vector<TPlace>;

    TOrder NewPages(int count);
    TPage& Page(int page) const;
    IPdfStructure& Structure() const;
    QTransform UserToPage(int page) const;
    void PaintNotes(int page, QSize size, QPoint corner, QImage& image) const;
    IPdfDisplay& Unturned() const;
    IPdfDisplay& TextSource(int page) const;
    TPdfText InPagePoints(int page, TPdfText text) const;
    // `page` as for `OnChange`; with -1 the pages get that order.
    void Change(int page, const std::function<void(IPdfStructure&)>& edit, const TOrder& order = {});
    bool ChangePages(const std::function<void(IPdfStructure&)>& edit, const TOrder& order);
    std::unique_ptr<IPdfDisplay> Show(const QByteArray& bytes, IPdfStructure& structure,
                                      const QString& password) const;

    std::unique_ptr<QFile> fFile; // with the bytes of a long document, which all below may refer to
    QByteArray fBytes;
    QString fPassword;
    QString fFileName;
    bool fIsSigned = false;
    bool fHasLostSignature = false;
    std::unique_ptr<IPdfStructure> fStructure;
    std::unique_ptr<IPdfDisplay> fDisplay;
    mutable std::unique_ptr<IPdfDisplay> fUnturned;
    std::function<bool()> fGoesOn;
    std::optional<int> fPatience;
    mutable std::vector<TPage> fPages;
    TOrder fOrder;
    TOrder fOrderInFile;
    int fLastNumber = 0;
};

// How large a page comes out.
struct TPdfPageRaster {
    TSize Size;
    double XRes = 0; // dots per inch
    double YRes = 0;
};
// As large as fits into `maxSize`. A side below 1 sets no limit; without any it is `PdfViewerDefaults.DPI`.
TPdfPageRaster CalcPdfPageRaster(QSizeF points, TSize maxSize);

// Without a bitmap the page is only measured. The parameters get its size, resolution and paper, and the
// document's metadata.
void RenderPdfPageToBitmap(TPXBitmap* bitmap, const TPdfDocument& document, int page, TSize maxSize,
                           TColor background, TIOParams& params);
// The number of pages; -1 after any error.
int RenderPdfStreamPageToBitmap(TStream& stream, int page, TPXBitmap* bitmap, TSize maxSize,
                                TColor background, const QString& password, TIOParams& params,
                                std::function<bool()> goesOn = {});

}
