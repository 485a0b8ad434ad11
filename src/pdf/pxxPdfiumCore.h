// A PDF document, which doesn't depend on its file: its pages as pictures and as text, and changes to them.
//
//   opening, saving, pages      document/pdf_document.cpp
//   rendering                   document/page_rendering.cpp
//   a page in parts             parts/page_parts.cpp
//   text, searching             document/page_text.cpp
//   objects, annotations        parts/page_objects.cpp
//
// Positions are in page points, from the top left corner of the page as the document shows it.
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
#include "pdf/document/reading_order.h"
#include "pdf/parts/text_direction.h"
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

// Whether the engine that displays documents is available.
bool PDFiumAvailable(bool useExeFolder = false, bool raiseError = false);
// Starts the engines in the background. Called while the user is choosing a file, this hides the time that
// they take to start.
void PreparePdfEngines();
// Keeps the position of the stream.
bool IsPdfStream(TStream& stream);

// Returns the indexes of the pages that a text such as "1,3,5-7" names, or of all pages if it is empty.
// Returns nothing if the text is invalid or names a page that doesn't exist.
std::optional<std::vector<int>> ParsePdfPageRange(const QString& range, int pageCount);

// Objects and annotations describe the page as it was when they were requested. Request them again after any
// change of the document.
class TPdfObject {
public:
    TPdfObjectType ObjectType() const { return ptText; }
    const QString& GetText() const { return fText; } // lines end in CR LF
    // Returns the most similar installed font, with the text's colour. The size is in points.
    TFont GetTextFont() const;
    double FontSize() const;
    // False if the text has several fonts, sizes, colours or lines, which a new text would lose.
    bool HasOneStyle() const { return fHasOneStyle; }
    TDRect GetBoundsEx() const;

    // Draws a new text in that font, as the page's last object. An empty text removes the object.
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
    // For free text; the same as in TPdfObject.
    TFont GetTextFont() const;
    TDRect GetBounds() const;
    bool Locked() const { return fData.Locked; }
    // False for markers and frames, through which the text below can be selected.
    bool CoversText() const;
    bool MayHidePage() const { return fData.MayHidePage(); }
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

// A range of letters in a page's text.
struct TPdfTextRange {
    int First = 0;
    int Count = 0;

    friend bool operator==(const TPdfTextRange&, const TPdfTextRange&) = default;
};

struct TPdfSearch {
    QString Text; // white space is ignored: lines break anywhere on a turned page
    bool MatchCase = false;
    bool Backwards = false;
};

// Any thread may use a document, but only one at a time. Errors of the engines raise EPdfError, an invalid
// page index raises EPXException. If a change fails, the document stays as it was.
class TPdfDocument {
public:
    TPdfDocument();
    ~TPdfDocument();

    // Reads from the stream's position to its end. If the password is missing or wrong, asks for it through
    // the settings (`RequestDocumentPassword`). On failure, the document stays as it was.
    void LoadFromStream(TStream& stream, const QString& password = {}, const QString& fileName = {});
    void LoadFromFile(const QString& fileName, const QString& password = {});
    // Loading only reads the structure. This also opens the pages for showing them, which otherwise happens
    // with the first one that is rendered or whose text is read. Raises if they can't be shown.
    void PrepareToShow() { Display(); }
    void Close();
    bool Active() const { return fStructure != nullptr; }
    // Writes an unchanged document byte for byte as it was read.
    void SaveToStream(TStream& stream) const;
    // Empty for a document that has no file.
    const QString& FileName() const { return fFileName; }
    void NoteSaved(const QString& fileName);
    // An electronic signature applies to the bytes of a file, so any change invalidates it.
    bool IsSigned() const { return fIsSigned; }
    bool HasLostSignature() const { return fHasLostSignature; } // since it was read or saved
    std::unique_ptr<TPdfDocument> Copy() const;
    void CopyMetaDataToParams(TIOParams& params) const;

    // Pages are read in a separate process. `goesOn` is called while that takes long; returning false ends
    // the read with an error.
    void SetGoesOn(std::function<bool()> goesOn);
    // For painting: a call that takes longer than this raises EPdfBusy, while the work continues. Repeat the
    // call later.
    void SetPatience(std::optional<int> milliseconds);
    // Ends the separate process until the document is needed again.
    void Rest();

    // Called after each change to the contents of a page, or, with -1, to the order, number or rotation of
    // the pages.
    std::function<void(int page)> OnChange;
    // Called before a change to the order, number or rotation of the pages, if nothing else prevents it.
    std::function<void(bool& goesOn)> OnPagesWillChange;

    // Pages
    int PageCount() const { return int(fPages.size()); }
    // Whether order, number or rotation differ from the file. Moving or turning a page back undoes its
    // change.
    bool ArePagesChanged() const { return fOrder != fOrderInFile; }
    void NotePagesSaved() { fOrderInFile = fOrder; }
    // Returns a number that the page keeps when it is moved.
    int PageNumber(int page) const { return fOrder.at(size_t(page)).Number; }
    QSizeF PageSize(int page) const;
    TPXPdfPageRotation GetPageRotation(int page) const;
    void SetPageRotation(int page, TPXPdfPageRotation rotation);
    // These return false and change nothing if a page doesn't exist. The only page can't be deleted.
    bool DeletePages(std::vector<int> pages);
    // Moves the pages so that the first one gets the index `destIndex`.
    bool MovePages(const std::vector<int>& pages, int destIndex);
    // An index of -1 appends.
    bool ImportPages(TPdfDocument& source, const QString& range, int insertIndex);
    // Returns a copy from which pages can be taken. The taken pages remain in the memory of the copy. Raises
    // if the two engines see different pages.
    std::unique_ptr<IPdfStructure> CopyOfStructure() const;
    bool IsProtected() const { return Active() && fStructure->IsProtected(); }

    // `RenderPart` renders `part` of a page whose whole size is `Size` in pixels after the rotation, in
    // Format_BGR888.
    struct TRendering {
        TSize Size;
        TPXPdfPageRotation Rotation = pxprNormal;
        TColor Paper = clWhite;
        TPdfRenderOptions Options = {};
    };
    QImage RenderPart(int page, const TRendering& rendering, const TRect& part) const;
    // Renders the whole page in bands that overlap, from top to bottom, for any size.
    void RenderInBands(int page, const TRendering& rendering,
                       const std::function<void(const QImage& band, int top)>& take) const;
    // Renders the whole page in px24RGB. Raises if the size is too large for a bitmap.
    void RenderPage(int page, const TRendering& rendering, TPXBitmap& bitmap) const;

    // Returns the texts and pictures of the page as separate parts, above a first one with everything else on
    // white paper. Together they look like the result of `RenderPage`. A page that can't be taken apart is a
    // single part.
    struct TPart {
        TPoint Place = {};
        std::unique_ptr<TPXBitmap> Picture = {};
        QString Text = {};
    };
    std::vector<TPart> RenderParts(int page, TSize size, bool withAnnotations) const;

    // Text. Boxes are in page points. Dots and vowel marks may lie outside them, so a bar that hides a word
    // must be higher.
    const TPdfText& PageText(int page) const;
    TPdfText TextOf(int page, TPdfTextRange range) const;
    // Turns page points so that the lines run horizontally.
    QTransform PageToReading(int page) const;
    bool HasTextAt(int page, QPointF point) const;
    // Returns the number of letters before the place that is nearest to the point.
    int CaretAt(int page, QPointF point) const;
    // Returns the first match that begins at `from` or later. When searching backwards, returns the last one
    // that begins before it.
    std::optional<TPdfTextRange> Find(int page, const TPdfSearch& search, int from) const;

    // Finding the objects of a page takes some milliseconds per object.
    std::vector<TPdfObject> Objects(int page);
    std::vector<TPdfAnnotation> Annotations(int page);
    // Adds a picture as the page's last annotation, so that it can be moved and removed later. It is upright
    // when the page is shown with this rotation.
    void AddStamp(int page, const TDRect& bounds, const TPXBitmap& picture,
                  TPXPdfPageRotation viewRotation = pxprNormal);
    // Adds a black text in the same way. It begins at `corner` and is `fontSize` points high.
    void AddFreeText(int page, QPointF corner, const QString& text, double fontSize,
                     TPXPdfPageRotation viewRotation = pxprNormal);
    // Draws over the page what `draw` adds to the builder, in page points or in the coordinates that `toPage`
    // converts to them.
    void DrawOnPage(int page, const std::function<void(TPXPDFBuilder&)>& draw, const QTransform& toPage = {});
    // Returns the pixels per point with which a page becomes a picture that the user goes on to edit: those
    // of a scan, or more for a higher `dpi`, as long as the memory has room for them.
    double ScaleOfPicture(int page, double dpi = 0) const;
    // Turns everything that these pages show into pictures, so that nobody can uncover what was hidden.
    void TurnIntoPictures(const std::vector<int>& pages);

private:
    friend class TPdfObject;
    friend class TPdfAnnotation;
    class TKnownPassword;

    // What is known about a page so far.
    struct TPage {
        std::optional<QSizeF> Size = {};
        std::optional<TPdfText> Text = {};
        std::vector<QRectF> BoxesInSource = {}; // the boxes of the text in user space of `TextSource`
        TTextAreas Areas = {};                  // in the same space
        bool IsPlain = false;                   // the document itself has its text; known after reading it
        bool IsFromRight = false;               // some letters are written from right to left
        TReadingOrder Order = {};
        std::optional<std::vector<TPdfObject>> Objects = {};
        std::optional<std::vector<TPdfAnnotation>> Annotations = {};
        std::optional<std::vector<TPdfUnseenNote>> UnseenNotes = {};
        QHash<QByteArray, TPdfText> BlockTexts = {}; // by the content that shows a block alone
    };

    // A page keeps its number when it is moved.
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
    IPdfDisplay& Display() const;
    // Returns the document that the text of the page is read from, and the page's index there.
    std::pair<IPdfDisplay&, int> TextSource(int page) const;
    // Converts from user space of this source to its page as shown, on which the text is upright.
    QTransform SourceToReading(int page) const;
    TPdfText InPagePoints(int page, TPdfText text) const;
    // `page` has the same meaning as for `OnChange`. With -1, the pages get the order `order`.
    void Change(int page, const std::function<void(IPdfStructure&)>& edit, const TOrder& order = {});
    bool ChangePages(const std::function<void(IPdfStructure&)>& edit, const TOrder& order);
    std::unique_ptr<IPdfDisplay> Show(const QByteArray& bytes, IPdfStructure& structure,
                                      const QString& password) const;

    std::unique_ptr<QFile> fFile; // the bytes of a long document, to which the members below may refer
    QByteArray fBytes;
    QString fPassword;
    QString fFileName;
    std::unique_ptr<const TKnownPassword> fKnownPassword; // null while no document is open
    bool fIsSigned = false;
    bool fHasLostSignature = false;
    std::unique_ptr<IPdfStructure> fStructure;
    mutable std::unique_ptr<IPdfDisplay> fDisplay;     // null until a page is shown
    mutable std::unique_ptr<IPdfDisplay> fCopyForText; // of one page
    mutable int fCopiedPage = 0;
    mutable std::unique_ptr<IPdfStructure> fWithForm; // for these copies, with the form fields on the pages
    std::function<bool()> fGoesOn;
    std::optional<int> fPatience;
    mutable std::vector<TPage> fPages;
    TOrder fOrder;
    TOrder fOrderInFile;
    int fLastNumber = 0;
};

// The size and resolution of a rendered page.
struct TPdfPageRaster {
    TSize Size;
    double XRes = 0; // dots per inch
    double YRes = 0;
};
// Returns the largest size that fits into `maxSize`. A side below 1 means no limit; without any limit, the
// resolution is `PdfViewerDefaults.DPI`.
TPdfPageRaster CalcPdfPageRaster(QSizeF points, TSize maxSize);

// Without a bitmap, only measures the page. The parameters get its size, resolution and paper, and the
// document's metadata.
void RenderPdfPageToBitmap(TPXBitmap* bitmap, const TPdfDocument& document, int page, TSize maxSize,
                           TColor background, TIOParams& params);
// Returns the number of pages, or -1 after any error.
int RenderPdfStreamPageToBitmap(TStream& stream, int page, TPXBitmap* bitmap, TSize maxSize,
                                TColor background, const QString& password, TIOParams& params,
                                std::function<bool()> goesOn = {});

}
