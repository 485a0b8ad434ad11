// Where qpdf finds a contradiction in itself, it raises std::logic_error.
#include "platform/engines/pdf_engine.h"

#include <algorithm>
#include <exception>
#include <map>
#include <set>
#include <tuple>

#include <QRegularExpression>

#include "platform/adapters/pdf_structure/belongings.h"
#include "platform/adapters/pdf_structure/form_fields.h"
#include "platform/adapters/pdf_structure/letter_codes.h"
#include "platform/adapters/pdf_structure/page_traces.h"
#include "platform/adapters/pdf_structure/stand_ins.h"
#include "platform/adapters/pdf_structure/text_part.h"
#include "platform/adapters/pdf_structure/told_words.h"
#include "platform/adapters/pdf_structure/unseen_notes.h"
#include "platform/desktop/gui_application.h"
#include "platform/memory.h"

#include <qpdf/QPDFPageDocumentHelper.hh>
#include <qpdf/QPDFPageLabelDocumentHelper.hh>
#include <qpdf/QPDFWriter.hh>
#include <qpdf/QUtil.hh>

namespace pixolan {

namespace {

// Marks a form that holds one text. The value has the font's name, its size, the colour and the baseline.
constexpr const char* TextStyleKey = "/PixolanText";

// Ties each key of the trailer's /Info dictionary to the member that holds its text, so that
// Info() and SetInfo() run through the same table. Another text needs a member in TPdfInfo and a
// row here, and nothing else.
const std::pair<const char*, QString TPdfInfo::*> InfoKeys[] = {{"/Title", &TPdfInfo::Title},
                                                                {"/Author", &TPdfInfo::Author},
                                                                {"/Subject", &TPdfInfo::Subject},
                                                                {"/Keywords", &TPdfInfo::Keywords},
                                                                {"/Creator", &TPdfInfo::Creator},
                                                                {"/Producer", &TPdfInfo::Producer},
                                                                {"/CreationDate", &TPdfInfo::CreationDate},
                                                                {"/ModDate", &TPdfInfo::ModDate}};

// Converts the library's exceptions to those of this engine.
template <typename F>
auto Guarded(F&& body) {
    // The order of the handlers matters: QPDFExc is itself a std::exception, so if the last
    // handler came first, the error code would be lost. The result of `body` is returned by value.
    try {
        return body();
    } catch (const QPDFExc& error) {
        // A password that is missing or wrong gets a type of its own, so that a caller can tell it
        // from a broken file.
        if (error.getErrorCode() == qpdf_e_password)
            throw EPdfPassword();
        if (error.getErrorCode() == qpdf_e_damaged_pdf)
            throw EPdfError(QStringLiteral("The file isn't a PDF document, or it is damaged"));
        // The detail is the bare message, without the file name and the position that what() would
        // add.
        throw EPdfError(QString::fromStdString(error.getMessageDetail()));
    } catch (const ENoGuiApplication&) {
        // Passed on as it is; the next handler could otherwise turn it into an error of the
        // document.
        throw;
    } catch (const std::exception& error) {
        // Also catches the std::out_of_range that Page() and Annotation() raise for a bad index,
        // so callers see an EPdfError for that too.
        throw EPdfError(QString::fromUtf8(error.what()));
    }
}

// Form fields are left out, as they have their own painter.
std::vector<TObject> AnnotationsWithoutLook(TObject page) {
    // Collects the annotations that WriteFlattened() has to put back. A highlight without /AP
    // stays in the list; one with /AP is removed from it, because flattening draws it into the
    // page.
    std::vector<TObject> annotations = Items(page.getKey("/Annots"));
    std::erase_if(annotations, [](TObject annotation) {
        return !annotation.isDictionary() || NameOf(Key(annotation, "/Subtype")) == "/Widget" ||
               !Key(annotation, "/AP").isNull();
    });
    return annotations;
}

// Returns nothing for more than `most` bytes.
std::optional<QByteArray> ContentOf(TObject page, int64_t most) {
    // The library keeps a whole unpacked stream in memory before it passes on the first byte.
    TLengthCheck length(most);
    // The first pass only measures. It has to finish before TBytesPipeline collects anything, or a
    // small stream that unpacks to gigabytes would already be in memory when the limit is checked.
    for (TObject& stream : page.getPageContents())
        stream.pipeStreamData(&length, 0, qpdf_dl_generalized, true);
    if (!length.IsPassed())
        return std::nullopt;
    // The second pass joins the streams. An operator may stand in another stream than its
    // operands, so callers need the content as one piece.
    TBytesPipeline bytes;
    page.pipePageContents(&bytes);
    return bytes.Bytes;
}

// ---- A document ----

class TQpdfStructure final : public IPdfStructure {
public:
    // Makes a document without pages, source bytes or password. Besides Create(), TextContent()
    // uses it to own a stream for parsing, and WriteVariants() to gather its pages.
    TQpdfStructure() {
        Prepare();
        fPdf.emptyPDF();
    }

    // Not guarded, so the library's QPDFExc leaves it unchanged. TQpdfEngine::Open() reads the
    // error code to decide whether to try another spelling of the password, and NeedsPassword()
    // catches the same type.
    TQpdfStructure(const QByteArray& document, const QByteArray& password)
        : fBytes(document), fPassword(password) {
        // Must come before the document is read, as reading can already raise warnings.
        Prepare();
        // The library keeps this pointer and makes no copy. fBytes is declared before fPdf and so
        // is destroyed after it; keep that order, and don't change fBytes later.
        fPdf.processMemoryFile("document", fBytes.constData(), size_t(fBytes.size()), fPassword.constData());
    }

    QString FileVersion() override { return QString::fromStdString(fPdf.getPDFVersion()); }

    TPdfInfo Info() override {
        return Guarded([&] {
            TPdfInfo info;
            for (const auto& [key, text] : InfoKeys)
                info.*text = TextOf(Key(Key(fPdf.getTrailer(), "/Info"), key));
            return info;
        });
    }

    void SetInfo(const TPdfInfo& info) override {
        Guarded([&] {
            // The newer form of the metadata has the same texts, and takes precedence.
            const TPdfInfo old = Info();
            // Only these four texts decide. A new date or producer alone leaves /Metadata in
            // place, so a plain save with the same title keeps it. The old texts must be read
            // before the loop below overwrites them.
            if (std::tie(old.Title, old.Author, old.Subject, old.Keywords) !=
                std::tie(info.Title, info.Author, info.Subject, info.Keywords))
                fPdf.getRoot().removeKey("/Metadata");
            TObject trailer = fPdf.getTrailer(), dictionary = OwnDictionary(trailer, "/Info");
            // Replacing a key with null removes it, so an empty text leaves no empty entry behind.
            for (const auto& [key, text] : InfoKeys)
                dictionary.replaceKey(key, (info.*text).isEmpty() ? TObject::newNull() : NewText(info.*text));
            // The format wants /Info to be a reference, so the dictionary becomes an object with
            // its own number.
            trailer.replaceKey("/Info", fPdf.makeIndirectObject(dictionary));
        });
    }

    // Finishes the work that waits until all edits are done, namely labels, traces of pages and
    // signatures, and then writes. These steps change fPdf itself, so they must come before the
    // writer is made.
    QByteArray Write() override {
        return Guarded([&] {
            // fLabels is empty unless pages were reordered in a document that has labels.
            // Otherwise the labels of the file stay as they are.
            if (!fLabels.empty())
                WriteLabels();
            fTraces.CleanUp();
            // Removes signatures but keeps what they look like, as an invalid signature would pass for a
            // forgery.
            if (IsSigned()) {
                // Without /V the field still exists but counts as unsigned; its /AP isn't touched.
                for (TObject field : SignedFields(fPdf))
                    field.removeKey("/V");
                // Clears what the catalog and the form still say about signatures, such as /Perms
                // and /SigFlags. Readers would otherwise expect the signatures that the loop has
                // just taken out.
                fPdf.removeSecurityRestrictions();
            }
            TBytesPipeline output;
            // The output is mostly about as long as the source: for 80 MB, 90 MB are reserved. A
            // new document has no source and reserves nothing.
            output.Bytes.reserve(fBytes.size() + fBytes.size() / 8); // avoids many moves
            // Works on the block that was just reserved, so it must stay between reserve() and the
            // first byte of output.
            PreferLargePages(output.Bytes.data(), output.Bytes.capacity());
            QPDFWriter writer(fPdf);
            writer.setOutputPipeline(&output);
            // Streams are written as they are stored, neither unpacked nor packed again. So
            // whoever makes a large stream must compress it at once, as NewContent(), FormOf() and
            // NewImage() do with SetDeflated(). The short streams of Draw() stay plain.
            writer.setCompressStreams(false);
            writer.setDecodeLevel(qpdf_dl_none);
            // Some versions drop the protection of the document itself when they don't compress.
            if (IsProtected())
                writer.copyEncryptionParameters(fProtector ? fProtector->fPdf : fPdf);
            // Only a minimum: a document of version 1.3 becomes 1.4, while one of 1.7 stays 1.7.
            writer.setMinimumPDFVersion("1.4"); // needed for transparency
            writer.write();
            return output.Bytes;
        });
    }

    bool IsProtected() override { return fProtector || fPdf.isEncrypted(); }
    bool NeedsPassword() override {
        // With a protector, the output gets its encryption parameters, so its answer counts and
        // not that of this document's own source.
        if (fProtector)
            return fProtector->NeedsPassword();
        try {
            // Reads the same bytes again with an empty password, as fPdf was opened with fPassword
            // and can't tell whether that was necessary. A file that is encrypted merely to
            // restrict printing or copying opens here and needs none.
            if (fPdf.isEncrypted())
                TQpdfStructure(fBytes, {});
            return false;
        } catch (const QPDFExc&) {
            return true;
        }
    }
    // Keeps a pointer only, so `source` must outlive each later call of Write(), IsProtected() and
    // NeedsPassword(). It must also come from this engine, because the cast isn't checked.
    void ProtectAs(IPdfStructure& source) override { fProtector = &static_cast<TQpdfStructure&>(source); }

    // The range of bytes that a signature covers is never compressed, so it can be found in the file.
    bool IsSigned() override { return fHasForeignSignature || fBytes.contains("/ByteRange"); }

    bool HasForm() override {
        // A form without fields counts as none.
        return Guarded([&] { return !Items(Key(Key(fPdf.getRoot(), "/AcroForm"), "/Fields")).empty(); });
    }

    // Flattens a copy that is read back from the written bytes, so the open document keeps its
    // fields and annotations. Write() guards itself and may stand outside.
    QByteArray WriteFlattened(const TPdfFormPainter& paint) override {
        const QByteArray bytes = Write();
        return Guarded([&] {
            TQpdfStructure copy(bytes, fPassword);
            // The program's painter gets its turn before the library makes appearances for fields.
            copy.PaintTexts(paint);
            // Does something only if the form asks for it with /NeedAppearances. It has to precede
            // flattening, which draws appearances and can't draw a field that has none.
            QPDFAcroFormDocumentHelper(copy.fPdf).generateAppearancesIfNeeded();
            RunFilters(copy.fPdf);
            // Notes and highlights often have no appearance, and are drawn by the program that shows them.
            // The library would drop them.
            std::vector<std::vector<TObject>> unseen;
            // Must be gathered before flattening, which rewrites /Annots. The outer list has one
            // entry for each page, in page order.
            for (const TObject& page : copy.fPdf.getAllPages())
                unseen.push_back(AnnotationsWithoutLook(page));
            // The 0 says that no flag is required; the other flags exclude annotations that aren't
            // to be seen, which would otherwise become visible parts of the page.
            QPDFPageDocumentHelper(copy.fPdf).flattenAnnotations(0, an_invisible | an_hidden | an_no_view);
            // Flattening keeps the order of the pages, so entry i belongs to page i. The list
            // replaces what is left in /Annots; a page without such annotations gets an empty one.
            for (size_t i = 0; i < unseen.size(); ++i)
                copy.Page(int(i)).replaceKey("/Annots", TObject::newArray(unseen[i]));
            return copy.Write();
        });
    }

    // Pages

    int PageCount() override {
        // Counts the pages that the library finds in the tree, whatever number the file states.
        return Guarded([&] { return int(fPdf.getAllPages().size()); });
    }

    bool HasWholePageTree() override {
        return Guarded([&] {
            // Comes first on purpose: walking through the tree is what brings its warnings to
            // light for anyWarnings() below.
            const int count = PageCount();
            TObject stated = Key(Key(fPdf.getRoot(), "/Pages"), "/Count");
            // A tree that states 12 pages but yields 11 isn't whole. Any warning since the
            // document was opened counts as well, even if it concerns something other than the
            // pages.
            return count > 0 && stated.isInteger() && stated.getIntValue() == count && !fPdf.anyWarnings();
        });
    }

    TPdfPageFrame Frame(int page) override {
        return Guarded([&] {
            // The helper also finds attributes that the page inherits from the nodes above it.
            // With `false`, it doesn't copy them to the page, so asking changes nothing.
            QPDFPageObjectHelper helper(Page(page));
            QRectF box = BoxOf(helper.getAttribute("/MediaBox", false));
            // A missing or empty box becomes US Letter, 8.5 by 11 inches at 72 points each, so
            // callers needn't expect an empty frame from it.
            if (box.isEmpty())
                box = {0, 0, 612, 792};
            // Only the part within the media box counts. A crop from (100, 100) to (700, 700) on a
            // Letter page ends at x = 612. A crop that lies wholly outside is ignored, as the page
            // would have no area.
            if (const QRectF crop = BoxOf(helper.getAttribute("/CropBox", false)); crop.intersects(box))
                box &= crop;
            return TPdfPageFrame{box, QuartersOf(helper.getAttribute("/Rotate", false))};
        });
    }

    void SetRotation(int page, int quarters) override {
        // Written to the page itself, where it overrides an inherited value. So 0 is written too,
        // rather than removing the key; 3 quarters become 270.
        Guarded([&] { Page(page).replaceKey("/Rotate", TObject::newInteger(90 * quarters)); });
    }

    void InsertPage(int index, QSize size) override {
        Guarded([&] {
            // Comes before any insertion, as the labels are noted by the present order of the
            // pages.
            StartReordering();
            // The empty /Resources prevent the page from inheriting those of a node above it.
            TObject page = TObject::parse("<< /Type /Page /Resources << >> >>");
            page.replaceKey("/MediaBox", NewBox({{0, 0}, size}));
            Insert(fPdf.makeIndirectObject(page), index);
        });
    }

    // Copies the pages so that the first one gets the number `index`, which may be the page count
    // at most: Page(index) below has to find the copy. The steps build on each other: forms are
    // mended, originals collected, pages inserted one by one, and belongings brought when all
    // copies exist.
    void ImportPages(IPdfStructure& source, const std::vector<int>& pages, int index) override {
        Guarded([&] {
            auto& from = static_cast<TQpdfStructure&>(source);
            // Each document is mended at most once, however many imports follow. The flag is set
            // before MendForm() runs, so a failed attempt isn't repeated.
            for (TQpdfStructure* document : {this, &from})
                if (!std::exchange(document->fIsFormMended, true))
                    MendForm(document->fPdf);
            // IsSigned() searches fBytes, which don't change when pages are added. So the origin
            // has to be remembered, or Write() would leave the signatures of the copied pages in
            // place.
            fHasForeignSignature = fHasForeignSignature || from.IsSigned();
            // These helpers read the fields when they are made, so they must come after
            // MendForm().
            QPDFAcroFormDocumentHelper theirForm(from.fPdf), form(fPdf);
            StartReordering();
            std::vector<TImport::TPage> copies;
            // All originals are looked up before the first insertion. If `source` is this
            // document, an insertion would shift the numbers of the pages that are still to come.
            for (const int page : pages)
                copies.push_back({from.Page(page), {}});
            for (auto& [original, copy] : copies) {
                Insert(original, index);
                // The library makes a new object for a page of another document, so the copy must
                // be fetched by its number; `original` still belongs to the source.
                copy = Page(index++);
                if (from.HasForm())
                    try {
                        // The copied widgets still lack fields in this document's form. This call
                        // makes them from the fields of the original page.
                        form.fixCopiedAnnotations(copy, original, theirForm);
                    } catch (const std::exception&) {
                        // The form is too damaged to be filled in, but the look of its fields has been
                        // copied.
                    }
                fTraces.PageHasCome(copy, from.fTraces, original);
            }
            // Made after the loop, so that it knows each original together with its copy.
            TImport import(from.fPdf, from.fTraces, fPdf, fTraces, copies);
            BringBelongings(import);
        });
    }

    // `index` counts the pages that remain once the moved ones are taken out. Moving pages 0 and 1
    // of A B C D to index 1 leaves C D, then gives C A D and at last C A B D.
    void MovePages(const std::vector<int>& pages, int index) override {
        Guarded([&] {
            StartReordering();
            std::vector<TObject> moved;
            // The pages are looked up before the first removal, which would shift the numbers of
            // the others.
            for (const int page : pages)
                moved.push_back(Page(page));
            for (const TObject& page : moved)
                fPdf.removePage(page);
            for (const TObject& page : moved)
                Insert(page, index++);
        });
    }

    void DeletePage(int index) override {
        Guarded([&] {
            StartReordering();
            const TObject page = Page(index);
            // Told before the removal, while the page still has its place in the document.
            fTraces.PageWillGo(page);
            fPdf.removePage(page);
        });
    }

    // The page at `index` keeps its object and gets the contents of the other, which then leaves
    // the document. References to the page therefore still arrive, but the count drops by one, and
    // pages behind `lookIndex` move up.
    void ReplacePage(int index, int lookIndex) override {
        Guarded([&] {
            TObject page = Page(index), look = Page(lookIndex);
            fTraces.PageWillChange(page);
            // /Parent ties a page to its place in the tree, so it must not come from the other
            // page.
            const std::set<std::string> own{"/Type", "/Parent"};
            // Clears first, so that keys which the new look lacks, perhaps /Annots, don't survive
            // from the old one. getKeys() returns a set of its own, so removing keys doesn't
            // disturb the loop.
            for (const std::string& key : page.getKeys())
                if (!own.contains(key))
                    page.removeKey(key);
            for (const std::string& key : look.getKeys())
                if (!own.contains(key))
                    page.replaceKey(key, look.getKey(key));
            fPdf.removePage(look);
        });
    }

    void DropAttachments() override {
        Guarded([&] {
            TObject root = fPdf.getRoot();
            root.removeKey("/AF");
            root.removeKey("/Collection");
            // /Names also holds other lists, such as named destinations. So only the one entry
            // goes, and the dictionary is left alone if it has no such entry.
            if (Key(Key(root, "/Names"), "/EmbeddedFiles").isDictionary())
                OwnDictionary(root, "/Names").removeKey("/EmbeddedFiles");
        });
    }

    // Drawing

    void TellWords(const std::vector<std::vector<TDrawnText>>& texts) override {
        // The qualification is needed: within the class, the bare name would find this method and
        // not the function.
        Guarded([&] { pixolan::TellWords(fPdf, texts); });
    }

    void DrawImage(int page, const TPdfImage& image, const QTransform& place, double opacity) override {
        Guarded([&] {
            // Frames of an animation often repeat each other.
            if (fLastImage != image) {
                // The object is made before the image is noted. If NewImage() fails, the noted
                // image still matches the object beside it, and a later call can't draw the wrong
                // one.
                fLastImageObject = NewImage(image);
                fLastImage = image;
            }
            // Stays empty for an opaque image, which then needs no entry in the page's resources.
            std::string state;
            if (opacity < 1) {
                state = UseState(page, TObject::newDictionary({{"/ca", TObject::newReal(opacity, 3)}}));
            }
            Draw(page, fLastImageObject, place, state);
        });
    }

    void DrawPage(int page, IPdfStructure& source, int sourcePage, const QTransform& place,
                  const std::optional<TPdfTextStyle>& textStyle, const TPdfGroup& group) override {
        Guarded([&] {
            // FormOf() makes a new form for each call, so the style and the group below mark this
            // one drawing and no other. The style is written in the order in which TextFormStyle()
            // reads it. The mask drops the alpha of the colour: 0xFF336699 is stored as 0x336699.
            TObject form = FormOf(source, sourcePage);
            if (textStyle)
                form.getDict().replaceKey(
                    TextStyleKey,
                    TObject::newArray({NewText(textStyle->FontName), TObject::newReal(textStyle->Size, 3),
                                       TObject::newInteger(textStyle->Color & 0xFFFFFF),
                                       TObject::newFromMatrix(MatrixOf(textStyle->Baseline))}));
            std::string state;
            if (!group.BlendMode.isEmpty() || group.Opacity < 1) {
                // As a group, the form is composed first and then blended as a whole. Otherwise,
                // shapes that overlap within it would shine through each other at an opacity below
                // 1.
                form.getDict().replaceKey("/Group",
                                          TObject::parse("<< /S /Transparency /I true /CS /DeviceRGB >>"));
                // The mode becomes part of a PDF text that is parsed, so it must be the bare name,
                // such as Multiply, without a slash.
                const std::string mode = group.BlendMode.isEmpty() ? "Normal" : group.BlendMode.toStdString();
                TObject look = TObject::parse("<< /BM /" + mode + " >>");
                look.replaceKey("/ca", TObject::newReal(group.Opacity, 3));
                state = UseState(page, look);
            }
            Draw(page, form, place, state);
        });
    }

    // Content

    TPdfContent Content(int page, const std::function<bool()>& goesOn) override {
        constexpr int64_t MostBytes = 64 << 20;
        constexpr TDocumentCost Operations{2e6, 0}; // about a microsecond each
        // The caller gets the whole content with all its operations or an empty result, as a part
        // of the operations wouldn't match the bytes. TextContent() is more lenient and returns
        // the bytes even if parsing fails.
        return Guarded([&]() -> TPdfContent {
            const std::optional<QByteArray> bytes = ContentOf(Page(page), MostBytes);
            if (!bytes)
                return {};
            TWorkBudget work(Operations, 0, goesOn);
            TOperationReader reader(&work);
            try {
                Page(page).parsePageContents(&reader);
            } catch (const std::exception&) { // also raised for a number that is too long
                return {};
            }
            return {*bytes, std::move(reader.Operations)};
        });
    }

    TPdfTextContent TextContent(int page) override {
        constexpr TDocumentCost Operations{200e3, 0.2}; // about two microseconds each
        // The limit grows with the file: one of 10 MiB may have a page that unpacks to 64 + 200 =
        // 264 MiB.
        const int64_t mostBytes = (64 << 20) + 20 * fBytes.size();
        return Guarded([&] {
            const std::optional<QByteArray> all = ContentOf(Page(page), mostBytes);
            if (!all)
                throw EPdfError(QStringLiteral("Page %1 is too long to read its text").arg(page + 1));
            const TTextPart part = WithoutFigures(*all);
            // The last value is the number of bytes that were left out: when 2,000 of 5,000 bytes
            // remain, it is 3,000.
            TPdfTextContent content{part.Content, {}, all->size() - part.Content.size()};
            // The operations matter only for text that may be turned, so the costly parsing is
            // skipped for other pages and the list stays empty.
            if (!part.MayBeTurned)
                return content;
            // Parsing needs a stream object, and a stream needs a document. This one is thrown
            // away, so the shortened content doesn't end up in fPdf.
            TQpdfStructure owner;
            TWorkBudget work(Operations, fBytes.size());
            TOperationReader reader(&work);
            try {
                TObject::parseContentStream(owner.fPdf.newStream(part.Content.toStdString()), &reader);
                // Reached only when parsing got to the end; after an exception the list is still
                // empty, not half filled.
                content.Operations = std::move(reader.Operations);
            } catch (const std::exception&) { // also raised for a number that is too long
            }
            return content;
        });
    }

    void SetContent(int page, const QByteArray& content) override {
        Guarded([&] {
            TObject changed = Page(page);
            // Must be told while the page still has its old content.
            fTraces.TextWillChange(changed);
            changed.replaceKey("/Contents", NewContent(WithoutSpokenTexts(fPdf, changed, content)));
            // Looks for the names that the content uses, so it must follow the replacement; before
            // it, the resources of the old text would all count as used.
            QPDFPageObjectHelper(changed).removeUnreferencedResources();
        });
    }

    // Writes a new document with one page for each content, or with the page's own content if none
    // is given. All of them share the resources of the page. With `toUpright`, the content is
    // turned by a matrix instead of /Rotate, and pictures are left out.
    QByteArray WriteVariants(int page, const std::vector<QByteArray>& contents,
                             const std::optional<QTransform>& toUpright, bool usesStandIns) override {
        const TPdfPageFrame frame = Frame(page);
        return Guarded([&] {
            TQpdfStructure variants;
            TObject shared = Resources(page);
            // A copy, because /XObject may be replaced below and the page's own dictionary must
            // not notice. Only the top level is copied, so this costs little.
            shared = shared.isDictionary() ? shared.shallowCopy() : TObject::newDictionary();
            // Pages may share one list of all pictures in the document. Copying it for the text of each page
            // would take minutes.
            if (TObject drawn = Key(shared, "/XObject"); toUpright && drawn.isDictionary()) {
                TObject others = TObject::newDictionary();
                // Forms stay, as they can contain text.
                for (const auto& [name, object] : drawn.getDictAsMap())
                    if (NameOf(Key(object, "/Subtype")) != "/Image")
                        others.replaceKey(name, object);
                shared.replaceKey("/XObject", others);
            }
            // The library copies only indirect objects between documents, which is why the
            // dictionary is made one first. It is copied once, and the variants refer to the same
            // object.
            const TObject resources = variants.fPdf.copyForeignObject(fPdf.makeIndirectObject(shared));
            // These properties say which of the optional contents are hidden.
            if (TObject optional = Key(fPdf.getRoot(), "/OCProperties"); optional.isDictionary())
                variants.fPdf.getRoot().replaceKey(
                    "/OCProperties", variants.fPdf.copyForeignObject(fPdf.makeIndirectObject(optional)));
            TBytesPipeline own;
            if (contents.empty())
                Page(page).pipePageContents(&own);
            std::vector<QByteArray> shown = contents.empty() ? std::vector{own.Bytes} : contents;
            if (usesStandIns)
                shown = UseStandIns(variants.fPdf, Key(resources, "/Font"), shown);
            const QTransform place = toUpright.value_or(QTransform());
            // Readers only recognise which way a line runs if its coordinates are positive. Some lines may
            // lie below the page.
            QRectF box = place.mapRect(frame.Box);
            // In PDF, y grows upwards, so the top of this rectangle is the lower edge of the page.
            // A box that begins at y = 50 is extended down to 0; one that begins at -30 stays.
            if (toUpright)
                box.setTop(std::min(box.top(), 0.0));
            for (const QByteArray& content : shown) {
                // `place` already contains the turn if `toUpright` is given, so /Rotate must then
                // be 0, or the page would be turned twice.
                const TObject variant = TObject::newDictionary(
                    {{"/Type", TObject::newName("/Page")},
                     {"/MediaBox", NewBox(box)},
                     {"/Rotate", TObject::newInteger(toUpright ? 0 : 90 * frame.Quarters)},
                     {"/Resources", resources},
                     {"/Contents",
                      variants.fPdf.newStream(MatrixOf(place).unparse() + " cm\n" + content.toStdString())}});
                variants.fPdf.addPage(variants.fPdf.makeIndirectObject(variant), false);
            }
            // The new document has neither a protector nor encryption, so the result opens without
            // a password even if this document needs one.
            return variants.Write();
        });
    }

    QString FontName(int page, const QByteArray& font) override {
        return Guarded([&] {
            const TObject found = Resource(page, "/Font", font);
            // A font whose letters are drawings has no /BaseFont. Browsers name it in its descriptor, and TeX
            // doesn't name it at all.
            QByteArray name = NameOf(Key(found, "/BaseFont"));
            if (name.isEmpty())
                name = NameOf(Key(Key(found, "/FontDescriptor"), "/FontName"));
            // If the font has no name at all, the name of the resource serves. Both begin with a
            // slash, which mid(1) cuts off: /F1 becomes F1. The prefix of a partly embedded font,
            // as in ABCDEF+Serif, is kept.
            return QString::fromUtf8(name.isEmpty() ? font : name).mid(1);
        });
    }

    TPdfFontLetters FontLetters(int page, const QByteArray& name) override {
        constexpr int64_t MostBytes = 4 << 20;
        return Guarded([&] {
            const TObject font = Resource(page, "/Font", name);
            TPdfFontLetters letters = ReadWidths(font);
            TObject table = Key(font, "/ToUnicode");
            if (!table.isStream()) {
                // Without a table, the code 32 is taken for the space, as in the usual encodings.
                letters.Blank = ' ';
                return letters;
            }
            TLengthCheck length(MostBytes);
            try {
                // Measures the unpacked table before BytesOf() fetches it. If several codes stand
                // for a space, the last one in the table's order wins; if none does, Blank keeps
                // the value from ReadWidths().
                if (table.pipeStreamData(&length, 0, qpdf_dl_generalized, true) && length.IsPassed())
                    for (const auto& [shape, text] : ReadTable(BytesOf(table)))
                        if (text == u" ")
                            letters.Blank = shape;
            } catch (const std::exception&) { // a damaged or too long table tells nothing
            }
            return letters;
        });
    }

    bool IsImage(int page, const QByteArray& object) override {
        return Guarded(
            [&] { return NameOf(Key(Resource(page, "/XObject", object), "/Subtype")) == "/Image"; });
    }

    std::optional<TPdfTextStyle> TextFormStyle(int page, const QByteArray& form) override {
        return Guarded([&]() -> std::optional<TPdfTextStyle> {
            const std::vector<TObject> style = Items(Key(Resource(page, "/XObject", form), TextStyleKey));
            // Only forms that DrawPage() has marked pass this test. The number of items must match
            // what is written there, so a new part of the style has to be added in both places.
            if (style.size() != 4 || !TObject(style[3]).isMatrix())
                return std::nullopt;
            const TObject::Matrix m = TObject(style[3]).getArrayAsMatrix();
            // The number comes from the file and may be anything. It is limited before the
            // conversion, as turning a double that is out of range into an integer is undefined.
            return TPdfTextStyle{TextOf(style[0]),
                                 NumberOf(style[1]),
                                 QRgb(std::clamp(NumberOf(style[2]), 0.0, double(0xFFFFFF))),
                                 {m.a, m.b, -m.c, -m.d, m.e, m.f}}; // stored with y downwards
        });
    }

    // Annotations

    std::vector<TPdfAnnotationData> Annotations(int page) override {
        return Guarded([&] {
            std::vector<TPdfAnnotationData> all;
            // Keeps an entry for every item, even for one that is no proper annotation. The
            // position in the result is the index that TransformAnnotation(), RemoveAnnotation()
            // and the others expect.
            for (const TObject& annotation : Items(Page(page).getKey("/Annots")))
                all.push_back(AnnotationData(page, annotation));
            return all;
        });
    }

    std::vector<TPdfUnseenNote> UnseenNotes(int page) override {
        return Guarded([&] {
            std::vector<TPdfUnseenNote> notes;
            if (std::ranges::none_of(Items(Key(FindPage(fPdf, page), "/Annots")), IsUnseenNote))
                return notes;
            qsizetype room = 1 << 14; // in letters, as a hostile file repeats long texts
            for (const TObject& annotation : Items(Page(page).getKey("/Annots"))) {
                if (!IsUnseenNote(annotation))
                    continue;
                TPdfUnseenNote note = UnseenNote(annotation, AnnotationData(page, annotation));
                const QString& text = note.Text.Text;
                // A note of 99 letters and a line break has 100 characters in 2 lines. With 10
                // points it costs 100 + 32 + 40 = 172, so 95 such notes fit into 16,384.
                const qsizetype lines = 1 + text.count(u'\n') + text.count(u'\r');
                // Lines and points count for as many letters as take the same time to draw.
                room -= text.size() + 16 * lines + 4 * note.Line.size();
                // Ends the list at the first note that doesn't fit, even if a shorter one follows.
                if (room < 0)
                    break;
                notes.push_back(std::move(note));
            }
            return notes;
        });
    }

    // Appends the annotation, so the indexes of the others stay valid and the new one is the last.
    // Only the kind and the box are stored, and for a note the size of its letters and its turn;
    // the text comes with SetAnnotationText().
    void AddAnnotation(int page, const TPdfAnnotationData& data) override {
        Guarded([&] {
            TObject added =
                TObject::newDictionary({{"/Type", TObject::newName("/Annot")},
                                        {"/Subtype", TObject::newName(data.Subtype.toStdString())},
                                        {"/F", TObject::newInteger(an_print)},
                                        {"/P", Page(page)},
                                        {"/Rect", NewBox(data.Box)}});
            if (data.Subtype == "/FreeText") {
                // Black letters: size 12 gives "0 g /Helv 12 Tf", which TransformAnnotation() can
                // find again with its pattern.
                added.replaceKey("/DA", NewText(QString("0 g /Helv %1 Tf").arg(data.Style.Size)));
                added.replaceKey("/Rotate", TObject::newInteger(90 * data.Quarters));
                // States that there is no frame, as a note without an appearance would otherwise
                // get one.
                added.replaceKey("/BS", TObject::parse("<< /W 0 >>"));
            }
            std::vector<TObject> annotations = Items(Page(page).getKey("/Annots"));
            annotations.push_back(fPdf.makeIndirectObject(added));
            // Replaces the list instead of extending it, so another page that refers to the same
            // array isn't changed.
            Page(page).replaceKey("/Annots", TObject::newArray(annotations));
        });
    }

    void TransformAnnotation(int page, int index, const QTransform& change) override {
        Guarded([&] {
            TObject annotation = Annotation(page, index);
            // These keys hold coordinates of the page. The appearance isn't among them, because
            // readers fit it into /Rect themselves.
            for (const char* key : {"/Rect", "/QuadPoints", "/Vertices", "/InkList", "/L", "/CL"})
                if (annotation.getKey(key).isArray())
                    annotation.replaceKey(key, TransformedPoints(annotation.getKey(key), change));
            // Scales the size of the letters with the box, so that they keep it when the text changes.
            QString style = TextOf(annotation.getKey("/DA"));
            if (const auto size = QRegularExpression(R"(([\d.]+)\s+Tf)").match(style); size.hasMatch()) {
                // Expects a change that scales and moves but doesn't turn, as only then m11 and
                // m22 are the scales. The smaller one counts, so that the text still fits: 12
                // points scaled by 1.5 and 2 become 18.00.
                const double scaled = size.captured(1).toDouble() * std::min(change.m11(), change.m22());
                style.replace(size.capturedStart(1), size.capturedLength(1), QString::number(scaled, 'f', 2));
                annotation.replaceKey("/DA", NewText(style));
            }
        });
    }

    void SetAnnotationText(int page, int index, const QString& text) override {
        Guarded([&] {
            TObject annotation = Annotation(page, index);
            annotation.replaceKey("/Contents", NewText(text));
            // Readers may prefer this text to /Contents. An existing appearance also shows the old
            // text until SetAnnotationLook() replaces it.
            annotation.removeKey("/RC"); // the old text, with formatting
        });
    }

    void SetAnnotationLook(int page, int index, IPdfStructure& look, const QRectF& box,
                           int quarters) override {
        Guarded([&] {
            // The look is the first page of a document made by this engine.
            TObject annotation = Annotation(page, index), form = FormOf(look, 0);
            // A note without an appearance has a frame unless the file denies it. With an appearance, the
            // frame must be stated.
            if (IsUnseenNote(annotation) && !annotation.getKey("/BS").isDictionary())
                OwnDictionary(annotation, "/BS")
                    .replaceKey("/W", TObject::newReal(LineWidthOf(annotation), 3));
            // Only turns the form. It needn't be moved back into place, as readers fit the turned
            // box into /Rect.
            form.getDict().replaceKey("/Matrix",
                                      TObject::newFromMatrix(MatrixOf(QTransform().rotate(90 * quarters))));
            // Replaces the whole dictionary, so old looks for a pressed or touched annotation go
            // too. It must follow the test for an unseen note, which depends on the lack of an
            // appearance.
            annotation.replaceKey("/AP", TObject::newDictionary({{"/N", form}}));
            annotation.replaceKey("/Rect", NewBox(box));
        });
    }

    void RemoveAnnotation(int page, int index) override {
        Guarded([&] {
            std::vector<TObject> annotations = Items(Page(page).getKey("/Annots"));
            // at() checks the index before erase() relies on it.
            TObject removed = annotations.at(size_t(index));
            TObject popup = Key(removed, "/Popup");
            annotations.erase(annotations.begin() + index);
            // The popup window of a note is an annotation in the same list and would be left
            // without its note. So the list may shrink by two, and callers must fetch their
            // indexes anew.
            std::erase_if(annotations, [&](const TObject& other) { return other.isSameObjectAs(popup); });
            Page(page).replaceKey("/Annots", TObject::newArray(annotations));
            // Comes last, when the page no longer refers to the annotation.
            Forget(fPdf, removed);
        });
    }

private:
    void Prepare() {
        // Warnings are only kept from being printed. The library still collects them, and
        // HasWholePageTree() relies on that.
        fPdf.setSuppressWarnings(true);
        // Objects that are copied from this document may outlive it.
        fPdf.setImmediateCopyFrom(true);
    }

    // Returns a handle to the page itself, so changes through it change the document. A negative
    // index becomes a huge number by the cast and is refused by at() as well.
    TObject Page(int index) { return fPdf.getAllPages().at(size_t(index)); }
    TObject Annotation(int page, int index) { return Items(Page(page).getKey("/Annots")).at(size_t(index)); }

    TPdfAnnotationData AnnotationData(int page, const TObject& annotation) {
        TPdfAnnotationData data;
        data.Subtype = NameOf(Key(annotation, "/Subtype"));
        data.Box = BoxOf(Key(annotation, "/Rect"));
        data.Text = TextOf(Key(annotation, "/Contents"));
        TObject flags = Key(annotation, "/F");
        // Either flag is enough: one forbids moving and deleting, the other any interaction.
        data.Locked = flags.isInteger() && (flags.getIntValue() & (an_locked | an_read_only));
        if (data.Subtype == "/FreeText") {
            TObject turn = Key(annotation, "/Rotate");
            // Without a statement of its own, the note is taken to be upright on the page as it is
            // shown, so it has the turn of the page.
            data.Quarters = turn.isNull() ? Frame(page).Quarters : QuartersOf(turn);
            data.Style = DefaultStyle(fPdf, TextOf(Key(annotation, "/DA")).toStdString());
            // The box of a callout also contains what the callout points to.
            const bool isFramed = Key(annotation, "/CL").isNull();
            if (isFramed)
                data.BackColor = ColorOf(Key(annotation, "/C"));
            if (isFramed && (Key(annotation, "/BS").isDictionary() || IsUnseenNote(annotation)))
                data.LineWidth = LineWidthOf(annotation);
        } else if (data.Subtype == "/Link") {
            data.Address = TextOf(Key(Key(annotation, "/A"), "/URI"));
            // Gives -1 for a link that leads to no page of this document, such as one with an
            // address.
            data.TargetPage = IndexOf(fTraces.TargetOf(annotation));
        } else {
            data.BackColor = ColorOf(Key(annotation, "/IC"));
        }
        return data;
    }

    // The result may be inherited or shared with other pages, so it must not be changed.
    // AddResource() makes a copy before it adds something.
    TObject Resources(int page) { return QPDFPageObjectHelper(Page(page)).getAttribute("/Resources", false); }

    TObject Resource(int page, const char* kind, const QByteArray& name) {
        if (name.isEmpty())
            return TObject::newNull();
        // Parsing resolves escapes in the name as it stands in the content: /F#31 finds the
        // resource /F1.
        return Key(Key(Resources(page), kind), NameOf(TObject::parse(name.toStdString())).toStdString());
    }

    void Insert(const TObject& page, int index) {
        // An index at or past the end appends; otherwise the page goes before the one that has the
        // index now.
        if (index >= PageCount())
            fPdf.addPage(page, false);
        else
            fPdf.addPageAt(page, true, Page(index));
    }

    // Must be called before the order of the pages changes.
    void StartReordering() {
        // The library counts the pages itself, but refuses to move them when the file has another count.
        const int count = PageCount();
        fPdf.getRoot().getKey("/Pages").replaceKey("/Count", TObject::newInteger(count));
        NoteLabels();
    }

    // Notes the labels of all pages, as pages keep them when they are moved.
    void NoteLabels() {
        QPDFPageLabelDocumentHelper labels(fPdf);
        // Notes the labels once, before the first change. Later, the positions no longer match the
        // ranges in the file. A document without labels doesn't get any.
        if (!fLabels.empty() || !labels.hasPageLabels())
            return;
        // The right side is evaluated before the entry is added, so the size is the number of the
        // page: 0 for the first, 1 for the second. The key is the object, which stays the same
        // when a page moves.
        for (const TObject& page : fPdf.getAllPages())
            fLabels[page.getObjGen()] = labels.getLabelForPage(int64_t(fLabels.size()));
    }

    void WriteLabels() {
        std::vector<TObject> numbers;
        int index = 0;
        for (const TObject& page : fPdf.getAllPages()) {
            // Pages that were added later have no noted label, and are labelled with their
            // position. `index` has already been increased when /St is written: the third page has
            // the key 2 and shows 3.
            const auto known = fLabels.find(page.getObjGen());
            numbers.push_back(TObject::newInteger(index++));
            numbers.push_back(known != fLabels.end() && known->second.isDictionary()
                                  ? known->second
                                  : TObject::newDictionary({{"/S", TObject::newName("/D")},
                                                            {"/St", TObject::newInteger(index)}}));
        }
        fPdf.getRoot().replaceKey("/PageLabels",
                                  TObject::newDictionary({{"/Nums", TObject::newArray(numbers)}}));
    }

    // Returns -1 when `page` is no page of this document.
    int IndexOf(const TObject& page) {
        const QPDFObjGen wanted = page.getObjGen();
        const std::vector<TObject>& pages = fPdf.getAllPages();
        // A direct object has no number to compare, so the loop doesn't even start for it.
        for (size_t i = 0; i < pages.size() && wanted.isIndirect(); ++i)
            if (pages[i].getObjGen() == wanted)
                return int(i);
        return -1;
    }

    TObject NewContent(const QByteArray& content) {
        TObject stream = fPdf.newStream();
        SetDeflated(stream, content);
        return stream;
    }

    TObject NewImage(QSize size, const char* colorSpace, int bits) {
        TObject stream = fPdf.newStream();
        stream.replaceDict(TObject::newDictionary({{"/Type", TObject::newName("/XObject")},
                                                   {"/Subtype", TObject::newName("/Image")},
                                                   {"/Width", TObject::newInteger(size.width())},
                                                   {"/Height", TObject::newInteger(size.height())},
                                                   {"/ColorSpace", TObject::newName(colorSpace)},
                                                   {"/BitsPerComponent", TObject::newInteger(bits)}}));
        return stream;
    }

    TObject NewImage(const TPdfImage& image) {
        TObject stream =
            image.Bilevel ? NewImage(image.Size, "/DeviceGray", 1) : NewImage(image.Size, "/DeviceRGB", 8);
        // The data come already encoded, and the filter says how. An empty text means that there
        // is no filter or no parameters.
        const auto parsed = [](const QByteArray& text) {
            return text.isEmpty() ? TObject::newNull() : TObject::parse(text.toStdString());
        };
        SetData(stream, image.Data, parsed(image.Filter), parsed(image.Parameters));
        if (!image.Alpha.isEmpty()) {
            // The mask has the size of the picture and 8 bits for each pixel, so Alpha must hold
            // width times height bytes.
            TObject mask = NewImage(image.Size, "/DeviceGray", 8);
            SetDeflated(mask, image.Alpha);
            stream.getDict().replaceKey("/SMask", mask);
        }
        return stream;
    }

    TObject FormOf(IPdfStructure& source, int page) {
        auto& from = static_cast<TQpdfStructure&>(source);
        // With `false`, the turn of the page isn't built into the form; the caller's `place` has
        // to care for it. `source` must be another document, as the library refuses to copy an
        // object into its own.
        TObject form = QPDFPageObjectHelper(from.Page(page)).getFormXObjectForPage(false);
        TBytesPipeline content;
        from.Page(page).pipePageContents(&content);
        // Replaces the content by one compressed stream, as Write() doesn't compress anything.
        SetDeflated(form, content.Bytes);
        return fPdf.copyForeignObject(form);
    }

    // ---- Forms ----

    void PaintTexts(const TPdfFormPainter& paint) {
        QPDFAcroFormDocumentHelper form(fPdf);
        // Declared outside the loop, so that the pages share one allowance instead of each getting
        // a new one.
        qsizetype letters = 1 << 20; // a hostile form repeats a long text in many fields
        for (int page = 0; page < PageCount(); ++page) {
            const std::vector<TPdfFormText> texts = TakeUnseenTexts(form, Page(page), letters);
            if (texts.empty())
                continue;
            const QRectF area = Frame(page).Box;
            const std::unique_ptr<IPdfStructure> drawn = paint(area, texts);
            const double height = drawn->Frame(0).Box.height();
            // Puts the upper left corners together. For an area up to y = 792 and a drawing 800
            // high, it moves by -8, so that what is too much hangs out below. The copied form
            // stays valid when `drawn` is destroyed.
            DrawPage(page, *drawn, 0, QTransform::fromTranslate(area.left(), area.bottom() - height), {}, {});
        }
    }

    // Returns the name by which the page's content refers to the resource.
    std::string AddResource(int index, const char* kind, const TObject& resource) {
        TObject page = Page(index);
        // True for the first drawing on a page and after a change to another page. The resources
        // are then written to the page itself, even if they were inherited, and copied, so other
        // pages don't get the new names.
        if (!page.getKey("/Resources").isSameObjectAs(fOwnResources)) {
            page.replaceKey("/Resources", Resources(index));
            fOwnResources = OwnDictionary(page, "/Resources");
        }
        TObject known = fOwnResources.getKey(kind);
        // An indirect dictionary may belong to other pages too, so it is copied before an entry is
        // added.
        if (!known.isDictionary() || known.isIndirect())
            known = OwnDictionary(fOwnResources, kind);
        std::string name;
        // The counter runs on for the whole document. It starts at 0 after opening, so names from
        // an earlier save may be taken: if the page has /Px1 and /Px2, the loop ends with /Px3.
        do
            name = "/Px" + std::to_string(++fLastName);
        while (known.hasKey(name));
        known.replaceKey(name, resource);
        return name;
    }

    // Returns the operator that sets the graphics state.
    std::string UseState(int page, const TObject& state) {
        return AddResource(page, "/ExtGState", state) + " gs ";
    }

    void Draw(int index, const TObject& object, const QTransform& place, const std::string& state) {
        TObject page = Page(index);
        // The enclosing q and Q keep the state and the matrix of this drawing from the next one. A
        // complete piece reads like "q /Px1 gs 1 0 0 1 0 0 cm /Px2 Do Q".
        std::string content = "\nq " + state + MatrixOf(place).unparse() + " cm " +
                              AddResource(index, "/XObject", object) + " Do Q\n";
        // Encloses the old content, which may end in any graphics state.
        if (fEnclosed.insert(page.getObjGen()).second && !page.getPageContents().empty()) {
            // Happens once for each page: the q goes before the old content and the matching Q
            // before the first new drawing. Later drawings must add neither, or the pairs wouldn't
            // match.
            page.addPageContents(fPdf.newStream("q\n"), true);
            content = "\nQ" + content;
        }
        // The array is the one this method left on the page, so it can grow in place.
        // addPageContents() would build a new array from all streams for every picture.
        if (page.getKey("/Contents").isSameObjectAs(fOwnContents))
            return fOwnContents.appendItem(fPdf.newStream(content));
        page.addPageContents(fPdf.newStream(content), false);
        fOwnContents = page.getKey("/Contents");
    }

    QByteArray fBytes; // the library reads them as long as it lives
    QByteArray fPassword;
    QPDF fPdf;
    // Refers to fPdf, so it must be declared after it.
    TPageTraces fTraces{fPdf};
    TPdfImage fLastImage; // the last one that was drawn
    TObject fLastImageObject;
    std::set<QPDFObjGen> fEnclosed; // pages whose content restores the graphics state
    // Contents and resources of the page that was drawn on last. No other page shares them, so they aren't
    // copied for each of the page's thousands of pictures.
    TObject fOwnContents, fOwnResources;
    int fLastName = 0;
    bool fIsFormMended = false;
    bool fHasForeignSignature = false;     // a copied page came from a signed document
    std::map<QPDFObjGen, TObject> fLabels; // of all pages, once their order has changed
    // Not owned; set by ProtectAs(), and null while the document's own encryption counts.
    TQpdfStructure* fProtector = nullptr;
};

// Makes the documents of this engine. Their methods cast each IPdfStructure they are given to
// TQpdfStructure, so documents of another engine must not be mixed with them.
class TQpdfEngine final : public IPdfStructureEngine {
public:
    QString Version() const override { return QString::fromStdString(QPDF::QPDFVersion()); }

    std::unique_ptr<IPdfStructure> Create() override {
        return Guarded([] { return std::make_unique<TQpdfStructure>(); });
    }

    std::unique_ptr<IPdfStructure> Open(const QByteArray& document, const QByteArray& password) override {
        // Older encryption takes a letter as one byte, and doesn't say in which character set.
        const std::vector<std::string> spellings = QUtil::possible_repaired_encodings(password.toStdString());
        return Guarded([&] {
            for (size_t i = 0;; ++i)
                try {
                    return std::make_unique<TQpdfStructure>(document,
                                                            QByteArray::fromStdString(spellings[i]));
                } catch (const QPDFExc& error) {
                    // Only a refused password leads to the next spelling, as another one can't
                    // mend a damaged file. With two spellings, the second refusal is thrown on,
                    // and Guarded() turns it into EPdfPassword.
                    if (error.getErrorCode() != qpdf_e_password || i + 1 == spellings.size())
                        throw;
                }
        });
    }

    std::optional<int> CountPages(const QByteArray& document, const QByteArray& password) override {
        try {
            // Goes through Open(), so the other spellings of the password are tried here as well.
            // The document is closed again at once.
            return Open(document, password)->PageCount();
        } catch (const EPdfError&) {
            return std::nullopt;
        }
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TQpdfEngine)
