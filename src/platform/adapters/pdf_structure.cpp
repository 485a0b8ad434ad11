#include "platform/engines/pdf_engine.h"

#include <algorithm>
#include <exception>
#include <map>
#include <set>
#include <tuple>

#include <QColor>

// The library asks whoever includes it to say that its old pointer class is not needed.
#define POINTERHOLDER_TRANSITION 4
#include <qpdf/Pipeline.hh>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFAcroFormDocumentHelper.hh>
#include <qpdf/QPDFOutlineDocumentHelper.hh>
#include <qpdf/QPDFPageDocumentHelper.hh>
#include <qpdf/QPDFPageLabelDocumentHelper.hh>
#include <qpdf/QPDFWriter.hh>

#include "platform/memory.h"

namespace pixolan {

namespace {

using TObject = QPDFObjectHandle;

// Of a form that holds one text: the font's name, its size, the colour and the baseline.
constexpr const char* TextStyleKey = "/PixolanText";

const std::pair<const char*, QString TPdfInfo::*> InfoKeys[] = {{"/Title", &TPdfInfo::Title},
                                                                {"/Author", &TPdfInfo::Author},
                                                                {"/Subject", &TPdfInfo::Subject},
                                                                {"/Keywords", &TPdfInfo::Keywords},
                                                                {"/Creator", &TPdfInfo::Creator},
                                                                {"/Producer", &TPdfInfo::Producer},
                                                                {"/CreationDate", &TPdfInfo::CreationDate},
                                                                {"/ModDate", &TPdfInfo::ModDate}};

// The library's exceptions end here.
template <typename F>
auto Guarded(F&& body) {
    try {
        return body();
    } catch (const QPDFExc& error) {
        const QString text = QString::fromStdString(error.getMessageDetail());
        if (error.getErrorCode() == qpdf_e_password)
            throw EPdfPassword(text);
        throw EPdfError(text);
    } catch (const std::exception& error) {
        throw EPdfError(QString::fromUtf8(error.what()));
    }
}

// ---- Objects ----

// Null for what is no dictionary, so that a path of keys can be followed through a damaged file.
TObject Key(TObject object, const std::string& key) {
    if (object.isStream())
        object = object.getDict();
    return object.isDictionary() ? object.getKey(key) : TObject::newNull();
}

std::vector<TObject> Items(TObject array) {
    return array.isArray() ? array.getArrayAsVector() : std::vector<TObject>();
}

// So that what many share is looked at once.
bool IsNew(const TObject& object, std::set<QPDFObjGen>& seen) {
    return !object.isIndirect() || seen.insert(object.getObjGen()).second;
}

double NumberOf(TObject object) {
    return object.isNumber() ? object.getNumericValue() : 0;
}

QString TextOf(TObject object) {
    return object.isString() ? QString::fromStdString(object.getUTF8Value()) : QString();
}

QByteArray NameOf(TObject object) {
    return object.isName() ? QByteArray::fromStdString(object.getName()) : QByteArray();
}

QRectF BoxOf(TObject object) {
    if (!object.isRectangle())
        return {};
    const TObject::Rectangle box = object.getArrayAsRectangle();
    return QRectF(QPointF(box.llx, box.lly), QPointF(box.urx, box.ury)).normalized();
}

// Of grey, RGB or CMYK; none for others.
std::optional<QRgb> ColorOf(const std::vector<double>& values) {
    const auto at = [&](size_t i) { return float(std::clamp(values[i], 0.0, 1.0)); };
    if (values.size() == 1)
        return QColor::fromRgbF(at(0), at(0), at(0)).rgb();
    if (values.size() == 3)
        return QColor::fromRgbF(at(0), at(1), at(2)).rgb();
    if (values.size() == 4)
        return QColor::fromCmykF(at(0), at(1), at(2), at(3)).rgb();
    return std::nullopt;
}

std::optional<QRgb> ColorOf(const TObject& array) {
    std::vector<double> values;
    for (const TObject& value : Items(array))
        values.push_back(NumberOf(value));
    return ColorOf(values);
}

QByteArray BytesOf(TObject stream) {
    const std::shared_ptr<Buffer> data = stream.getStreamData();
    return QByteArray(reinterpret_cast<const char*>(data->getBuffer()), qsizetype(data->getSize()));
}

TObject NewText(const QString& text) {
    return TObject::newUnicodeString(text.toStdString());
}

TObject NewBox(const QRectF& box) {
    return TObject::newFromRectangle({box.left(), box.top(), box.right(), box.bottom()});
}

QPDFMatrix MatrixOf(const QTransform& m) {
    return {m.m11(), m.m12(), m.m21(), m.m22(), m.dx(), m.dy()};
}

// The dictionary under `key`, no longer shared with anybody.
TObject OwnDictionary(TObject parent, const std::string& key) {
    TObject old = parent.getKey(key);
    TObject own = old.isDictionary() ? old.shallowCopy() : TObject::newDictionary();
    parent.replaceKey(key, own);
    return own;
}

void SetData(TObject stream, const QByteArray& data, TObject filter, TObject parameters) {
    auto buffer = std::make_shared<Buffer>(size_t(data.size()));
    std::copy(data.begin(), data.end(), buffer->getBuffer());
    stream.replaceStreamData(buffer, filter, parameters);
}

void SetDeflated(TObject stream, const QByteArray& data) {
    if (data.isEmpty())
        return SetData(stream, data, TObject::newNull(), TObject::newNull());
    // Qt puts the length before the zlib stream.
    SetData(stream, qCompress(data).mid(4), TObject::newName("/FlateDecode"), TObject::newNull());
}

// Numbers that are x and y by turns, in arrays of any depth.
TObject TransformedPoints(TObject points, const QTransform& change, int depth = 0) {
    std::vector<TObject> items = Items(points);
    for (size_t i = 0; i < items.size(); ++i) {
        if (items[i].isArray() && depth == 0)
            items[i] = TransformedPoints(items[i], change, 1);
        else if (const double value = NumberOf(items[i]); i % 2 == 0)
            items[i] = TObject::newReal(change.map(QPointF(value, 0)).x(), 3);
        else
            items[i] = TObject::newReal(change.map(QPointF(0, value)).y(), 3);
    }
    return TObject::newArray(items);
}

class TBytesPipeline final : public Pipeline {
public:
    TBytesPipeline() : Pipeline("bytes", nullptr) {}
    void write(const unsigned char* data, size_t size) override {
        Bytes.append(reinterpret_cast<const char*>(data), qsizetype(size));
    }
    void finish() override {}

    QByteArray Bytes;
};

class TOperationReader final : public TObject::ParserCallbacks {
public:
    void handleObject(TObject object, size_t offset, size_t length) override {
        if (std::exchange(fAtStart, false))
            fNext.Start = qsizetype(offset);
        if (object.isNumber())
            fNext.Numbers.push_back(object.getNumericValue());
        else if (object.isName())
            fNext.Name = QByteArray::fromStdString(object.unparse());
        if (!object.isOperator())
            return;
        fNext.Operator = QByteArray::fromStdString(object.getOperatorValue());
        fNext.End = qsizetype(offset + length);
        Operations.push_back(std::exchange(fNext, {}));
        fAtStart = true;
    }
    void handleEOF() override {}

    std::vector<TPdfOperation> Operations;

private:
    TPdfOperation fNext;
    bool fAtStart = true;
};

// ---- A document ----

class TQpdfStructure final : public IPdfStructure {
public:
    TQpdfStructure() {
        Prepare();
        fPdf.emptyPDF();
    }

    TQpdfStructure(const QByteArray& document, const QByteArray& password)
        : fBytes(document), fPassword(password) {
        Prepare();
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
            // The same texts stand in the newer form of the metadata, which goes before.
            const TPdfInfo old = Info();
            if (std::tie(old.Title, old.Author, old.Subject, old.Keywords) !=
                std::tie(info.Title, info.Author, info.Subject, info.Keywords))
                fPdf.getRoot().removeKey("/Metadata");
            TObject trailer = fPdf.getTrailer(), dictionary = OwnDictionary(trailer, "/Info");
            for (const auto& [key, text] : InfoKeys)
                dictionary.replaceKey(key, (info.*text).isEmpty() ? TObject::newNull() : NewText(info.*text));
            trailer.replaceKey("/Info", fPdf.makeIndirectObject(dictionary));
        });
    }

    QByteArray Write() override {
        return Guarded([&] {
            if (!fLabels.empty())
                WriteLabels();
            if (!fLostPages.empty() || !fRedrawnPages.empty())
                ForgetLostPages();
            if (std::exchange(fHasStrayParts, false)) {
                RunFilters();
                DropUnusedResources();
                DropUnseenAnnotations();
            }
            TBytesPipeline output;
            output.Bytes.reserve(fBytes.size() + fBytes.size() / 8); // or it would be moved many times
            PreferLargePages(output.Bytes.data(), output.Bytes.capacity());
            QPDFWriter writer(fPdf);
            writer.setOutputPipeline(&output);
            writer.setCompressStreams(false);
            writer.setDecodeLevel(qpdf_dl_none);
            if (fProtector)
                writer.copyEncryptionParameters(fProtector->fPdf);
            writer.setMinimumPDFVersion("1.4"); // transparency
            writer.write();
            return output.Bytes;
        });
    }

    bool IsProtected() override { return fProtector || fPdf.isEncrypted(); }
    bool NeedsPassword() override {
        if (fProtector)
            return fProtector->NeedsPassword();
        try {
            if (fPdf.isEncrypted())
                TQpdfStructure(fBytes, {});
            return false;
        } catch (const QPDFExc&) {
            return true;
        }
    }
    void ProtectAs(IPdfStructure& source) override { fProtector = &static_cast<TQpdfStructure&>(source); }

    bool HasForm() override {
        return Guarded([&] { return !Items(Key(Key(fPdf.getRoot(), "/AcroForm"), "/Fields")).empty(); });
    }

    QByteArray WriteFlattened(const TPdfFormPainter& paint) override {
        const QByteArray bytes = Write();
        return Guarded([&] {
            TQpdfStructure copy(bytes, fPassword);
            copy.PaintTexts(paint);
            QPDFAcroFormDocumentHelper(copy.fPdf).generateAppearancesIfNeeded();
            copy.RunFilters();
            QPDFPageDocumentHelper(copy.fPdf).flattenAnnotations(0, an_invisible | an_hidden | an_no_view);
            return copy.Write();
        });
    }

    // Pages

    int PageCount() override {
        return Guarded([&] { return int(fPdf.getAllPages().size()); });
    }

    TPdfPageFrame Frame(int page) override {
        return Guarded([&] {
            QPDFPageObjectHelper helper(Page(page));
            QRectF box = BoxOf(helper.getAttribute("/MediaBox", false));
            if (box.isEmpty())
                box = {0, 0, 612, 792};
            if (const QRectF crop = BoxOf(helper.getAttribute("/CropBox", false)); crop.intersects(box))
                box &= crop;
            const double degrees = std::fmod(NumberOf(helper.getAttribute("/Rotate", false)), 360);
            return TPdfPageFrame{box, std::isfinite(degrees) ? (int(degrees) / 90 + 4) % 4 : 0};
        });
    }

    void SetRotation(int page, int quarters) override {
        Guarded([&] { Page(page).replaceKey("/Rotate", TObject::newInteger(90 * quarters)); });
    }

    void InsertPage(int index, QSize size) override {
        Guarded([&] {
            StartReordering();
            TObject page = TObject::parse("<< /Type /Page /Resources << >> >>");
            page.replaceKey("/MediaBox", NewBox({{0, 0}, size}));
            Insert(fPdf.makeIndirectObject(page), index);
        });
    }

    void ImportPages(IPdfStructure& source, const std::vector<int>& pages, int index) override {
        Guarded([&] {
            auto& from = static_cast<TQpdfStructure&>(source);
            QPDFAcroFormDocumentHelper form(from.fPdf);
            StartReordering();
            fHasStrayParts = true;
            for (const int page : pages) {
                Insert(from.Page(page), index);
                fImportedPages.insert(Page(index).getObjGen());
                if (from.HasForm())
                    QPDFAcroFormDocumentHelper(fPdf).fixCopiedAnnotations(Page(index), from.Page(page), form);
                ++index;
            }
        });
    }

    void MovePages(const std::vector<int>& pages, int index) override {
        Guarded([&] {
            StartReordering();
            std::vector<TObject> moved;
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
            TObject page = Page(index);
            LoseContent(page);
            fPdf.removePage(page);
            fLostPages.insert(page.getObjGen());
            fHasStrayParts = true;
        });
    }

    void ReplacePage(int index, int lookIndex) override {
        Guarded([&] {
            TObject page = Page(index), look = Page(lookIndex);
            LoseContent(page);
            const std::set<std::string> own{"/Type", "/Parent"};
            for (const std::string& key : page.getKeys())
                if (!own.contains(key))
                    page.removeKey(key);
            for (const std::string& key : look.getKeys())
                if (!own.contains(key))
                    page.replaceKey(key, look.getKey(key));
            fPdf.removePage(look);
            fRedrawnPages.insert(page.getObjGen());
            fHasStrayParts = true;
        });
    }

    void DropAttachments() override {
        Guarded([&] {
            TObject root = fPdf.getRoot();
            root.removeKey("/AF");
            root.removeKey("/Collection");
            if (Key(Key(root, "/Names"), "/EmbeddedFiles").isDictionary())
                OwnDictionary(root, "/Names").removeKey("/EmbeddedFiles");
        });
    }

    // Drawing

    void DrawImage(int page, const TPdfImage& image, const QTransform& place, double opacity) override {
        Guarded([&] {
            TObject stream = image.Bilevel ? NewImage(image.Size, "/DeviceGray", 1)
                                           : NewImage(image.Size, "/DeviceRGB", 8);
            const auto parsed = [](const QByteArray& text) {
                return text.isEmpty() ? TObject::newNull() : TObject::parse(text.toStdString());
            };
            SetData(stream, image.Data, parsed(image.Filter), parsed(image.Parameters));
            if (!image.Alpha.isEmpty()) {
                TObject mask = NewImage(image.Size, "/DeviceGray", 8);
                SetDeflated(mask, image.Alpha);
                stream.getDict().replaceKey("/SMask", mask);
            }
            std::string state;
            if (opacity < 1) {
                state = UseState(page, TObject::newDictionary({{"/ca", TObject::newReal(opacity, 3)}}));
            }
            Draw(page, stream, place, state);
        });
    }

    void DrawPage(int page, IPdfStructure& source, int sourcePage, const QTransform& place,
                  const std::optional<TPdfTextStyle>& textStyle, const TPdfGroup& group) override {
        Guarded([&] {
            TObject form = FormOf(source, sourcePage);
            if (textStyle)
                form.getDict().replaceKey(
                    TextStyleKey,
                    TObject::newArray({NewText(textStyle->FontName), TObject::newReal(textStyle->Size, 3),
                                       TObject::newInteger(textStyle->Color & 0xFFFFFF),
                                       TObject::newFromMatrix(MatrixOf(textStyle->Baseline))}));
            std::string state;
            if (!group.BlendMode.isEmpty() || group.Opacity < 1) {
                form.getDict().replaceKey("/Group",
                                          TObject::parse("<< /S /Transparency /I true /CS /DeviceRGB >>"));
                const std::string mode = group.BlendMode.isEmpty() ? "Normal" : group.BlendMode.toStdString();
                TObject look = TObject::parse("<< /BM /" + mode + " >>");
                look.replaceKey("/ca", TObject::newReal(group.Opacity, 3));
                state = UseState(page, look);
            }
            Draw(page, form, place, state);
        });
    }

    // Content

    TPdfContent Content(int page) override {
        return Guarded([&] {
            TBytesPipeline bytes;
            Page(page).pipePageContents(&bytes);
            TOperationReader reader;
            Page(page).parsePageContents(&reader);
            return TPdfContent{bytes.Bytes, std::move(reader.Operations)};
        });
    }

    void SetContent(int page, const QByteArray& content) override {
        Guarded([&] {
            Page(page).replaceKey("/Contents", NewContent(content));
            QPDFPageObjectHelper(Page(page)).removeUnreferencedResources();
        });
    }

    QByteArray WriteVariants(int page, const std::vector<QByteArray>& contents, bool upright) override {
        const TPdfPageFrame frame = Frame(page);
        return Guarded([&] {
            TQpdfStructure variants;
            TObject shared = Resources(page);
            shared = shared.isDictionary() ? shared.shallowCopy() : TObject::newDictionary();
            const TObject resources = variants.fPdf.copyForeignObject(fPdf.makeIndirectObject(shared));
            // Says which of the optional contents are hidden.
            if (TObject optional = Key(fPdf.getRoot(), "/OCProperties"); optional.isDictionary())
                variants.fPdf.getRoot().replaceKey(
                    "/OCProperties", variants.fPdf.copyForeignObject(fPdf.makeIndirectObject(optional)));
            for (const QByteArray& content : contents) {
                const TObject variant = TObject::newDictionary(
                    {{"/Type", TObject::newName("/Page")},
                     {"/MediaBox", NewBox(frame.Box)},
                     {"/Rotate", TObject::newInteger(upright ? 0 : 90 * frame.Quarters)},
                     {"/Resources", resources},
                     {"/Contents", variants.fPdf.newStream(content.toStdString())}});
                variants.fPdf.addPage(variants.fPdf.makeIndirectObject(variant), false);
            }
            return variants.Write();
        });
    }

    QString FontName(int page, const QByteArray& font) override {
        return Guarded([&] {
            return QString::fromUtf8(NameOf(Key(Resource(page, "/Font", font), "/BaseFont")).mid(1));
        });
    }

    bool IsImage(int page, const QByteArray& object) override {
        return Guarded(
            [&] { return NameOf(Key(Resource(page, "/XObject", object), "/Subtype")) == "/Image"; });
    }

    std::optional<TPdfTextStyle> TextFormStyle(int page, const QByteArray& form) override {
        return Guarded([&]() -> std::optional<TPdfTextStyle> {
            const std::vector<TObject> style = Items(Key(Resource(page, "/XObject", form), TextStyleKey));
            if (style.size() != 4 || !TObject(style[3]).isMatrix())
                return std::nullopt;
            const TObject::Matrix m = TObject(style[3]).getArrayAsMatrix();
            return TPdfTextStyle{TextOf(style[0]),
                                 NumberOf(style[1]),
                                 QRgb(std::clamp(NumberOf(style[2]), 0.0, double(0xFFFFFF))),
                                 {m.a, m.b, m.c, m.d, m.e, m.f}};
        });
    }

    // Annotations

    std::vector<TPdfAnnotationData> Annotations(int page) override {
        return Guarded([&] {
            std::vector<TPdfAnnotationData> all;
            for (const TObject& annotation : Items(Page(page).getKey("/Annots"))) {
                TPdfAnnotationData& data = all.emplace_back();
                data.Subtype = NameOf(Key(annotation, "/Subtype"));
                data.Box = BoxOf(Key(annotation, "/Rect"));
                data.Text = TextOf(Key(annotation, "/Contents"));
                TObject flags = Key(annotation, "/F");
                data.Locked = flags.isInteger() && (flags.getIntValue() & (an_locked | an_read_only));
                if (data.Subtype != "/Link")
                    continue;
                const TObject action = Key(annotation, "/A");
                data.Address = TextOf(Key(action, "/URI"));
                data.TargetPage = PageOfDestination(
                    NameOf(Key(action, "/S")) == "/GoTo" ? Key(action, "/D") : Key(annotation, "/Dest"));
            }
            return all;
        });
    }

    void TransformAnnotation(int page, int index, const QTransform& change) override {
        Guarded([&] {
            TObject annotation = Annotation(page, index);
            for (const char* key : {"/Rect", "/QuadPoints", "/Vertices", "/InkList", "/L", "/CL"})
                if (annotation.getKey(key).isArray())
                    annotation.replaceKey(key, TransformedPoints(annotation.getKey(key), change));
        });
    }

    void SetAnnotationText(int page, int index, const QString& text, IPdfStructure* look,
                           const QTransform& turn) override {
        Guarded([&] {
            TObject annotation = Annotation(page, index);
            annotation.replaceKey("/Contents", NewText(text));
            annotation.removeKey("/RC"); // the old text, with formatting
            if (!look)
                return;
            TObject form = FormOf(*look, 0);
            form.getDict().replaceKey("/Matrix", TObject::newFromMatrix(MatrixOf(turn)));
            annotation.replaceKey("/AP", TObject::newDictionary({{"/N", form}}));
        });
    }

    void RemoveAnnotation(int page, int index) override {
        Guarded([&] {
            std::vector<TObject> annotations = Items(Page(page).getKey("/Annots"));
            TObject removed = annotations.at(size_t(index));
            TObject popup = Key(removed, "/Popup");
            annotations.erase(annotations.begin() + index);
            std::erase_if(annotations, [&](const TObject& other) { return other.isSameObjectAs(popup); });
            Page(page).replaceKey("/Annots", TObject::newArray(annotations));
            Forget(removed);
        });
    }

private:
    void Prepare() {
        fPdf.setSuppressWarnings(true);
        // What is copied from this document outlives it.
        fPdf.setImmediateCopyFrom(true);
    }

    TObject Page(int index) { return fPdf.getAllPages().at(size_t(index)); }
    TObject Annotation(int page, int index) { return Items(Page(page).getKey("/Annots")).at(size_t(index)); }
    TObject Resources(int page) { return QPDFPageObjectHelper(Page(page)).getAttribute("/Resources", false); }

    TObject Resource(int page, const char* kind, const QByteArray& name) {
        if (name.isEmpty())
            return TObject::newNull();
        return Key(Key(Resources(page), kind), NameOf(TObject::parse(name.toStdString())).toStdString());
    }

    void Insert(const TObject& page, int index) {
        if (index >= PageCount())
            fPdf.addPage(page, false);
        else
            fPdf.addPageAt(page, true, Page(index));
    }

    // The library changes the looks of form fields by filters, which a writer that keeps every coding doesn't
    // run.
    void RunFilters() {
        for (TObject object : fPdf.getAllObjects())
            if (object.isStream() && object.isDataModified())
                object.replaceStreamData(object.getStreamData(), TObject::newNull(), TObject::newNull());
    }

    // Pages and the form may have resources in common, which would keep a deleted page's pictures. To find
    // out what a page uses takes long.
    void DropUnusedResources() {
        const auto isLost = [this](const QPDFObjGen& resource) { return fLostResources.contains(resource); };
        for (const TObject& page : fPdf.getAllPages())
            for (const TObject& part : PageWithLooks(page))
                if (fImportedPages.contains(page.getObjGen()) ||
                    std::ranges::any_of(SharedResources({part}), isLost))
                    QPDFPageObjectHelper(part).removeUnreferencedResources();
        fImportedPages.clear();
        fLostResources.clear();
        if (TObject form = Key(fPdf.getRoot(), "/AcroForm"); Key(Key(form, "/DR"), "/XObject").isDictionary())
            OwnDictionary(form, "/DR").removeKey("/XObject");
    }

    // The page, and the forms that its annotations look like.
    static std::vector<TObject> PageWithLooks(const TObject& page) {
        std::vector<TObject> parts{page};
        for (const TObject& annotation : Items(Key(page, "/Annots")))
            for (const char* kind : {"/N", "/R", "/D"}) {
                TObject look = Key(Key(annotation, "/AP"), kind);
                auto states =
                    look.isDictionary() ? look.getDictAsMap() : std::map<std::string, TObject>{{"", look}};
                for (auto& [state, form] : states)
                    if (form.isStream())
                        parts.push_back(form);
            }
        return parts;
    }

    // What other pages may have as well: dictionaries, pictures and forms, also within forms.
    static std::set<QPDFObjGen> SharedResources(std::vector<TObject> owners) {
        std::set<QPDFObjGen> found;
        while (!owners.empty()) {
            const TObject resources = Key(owners.back(), "/Resources");
            TObject objects = Key(resources, "/XObject");
            owners.pop_back();
            for (const TObject& dictionary : {resources, Key(resources, "/Font"), objects})
                if (dictionary.isIndirect())
                    found.insert(dictionary.getObjGen());
            if (objects.isDictionary())
                for (const auto& [name, object] : objects.getDictAsMap())
                    if (IsNew(object, found))
                        owners.push_back(object);
        }
        return found;
    }

    // Call it while the page is still there.
    void LoseContent(TObject page) {
        QPDFPageDocumentHelper(fPdf).pushInheritedAttributesToPage();
        fLostResources.merge(SharedResources(PageWithLooks(page)));
        for (const TObject& annotation : Items(page.getKey("/Annots")))
            if (annotation.isIndirect())
                fLostAnnotations.insert(annotation.getObjGen());
    }

    // And what was filled in on pages that aren't here. A page that stands twice shares its annotations with
    // itself, a field may have widgets on several pages, and one with a page here brings its whole family.
    void DropUnseenAnnotations() {
        // The list of a page may be the form's as well.
        std::set<QPDFObjGen> onPages, seenLists, seenFields;
        for (TObject page : fPdf.getAllPages())
            if (const TObject annotations = page.getKey("/Annots"); IsNew(annotations, seenLists))
                for (const TObject& annotation : Items(annotations))
                    onPages.insert(annotation.getObjGen());
        for (const QPDFObjGen lost : std::exchange(fLostAnnotations, {}))
            if (!onPages.contains(lost))
                fPdf.replaceObject(lost, TObject::newNull());
        if (TObject form = Key(fPdf.getRoot(), "/AcroForm"); Key(form, "/Fields").isArray())
            KeepSeenFields(form, "/Fields", onPages, seenFields);
    }

    // False when none of those under `key` is left.
    bool KeepSeenFields(TObject parent, const char* key, const std::set<QPDFObjGen>& widgets,
                        std::set<QPDFObjGen>& seen, int depth = 0) {
        constexpr int Deepest = 50;
        const TObject children = parent.getKey(key);
        if (depth == Deepest || !IsNew(parent, seen) || !IsNew(children, seen))
            return true;
        std::vector<TObject> fields = Items(children);
        const auto isUnseen = [&](TObject field) {
            const bool isSeen =
                Key(field, "/Kids").isArray() ? KeepSeenFields(field, "/Kids", widgets, seen, depth + 1)
                : NameOf(Key(field, "/Subtype")) == "/Widget" ? widgets.contains(field.getObjGen())
                                                              : field.isDictionary();
            if (!isSeen)
                Forget(field); // the order of calculation names it too
            return !isSeen;
        };
        if (std::erase_if(fields, isUnseen) == 0)
            return true;
        parent.replaceKey(key, TObject::newArray(fields));
        return !fields.empty();
    }

    // ---- What the document says of its pages elsewhere ----

    // Call it before the order of the pages changes.
    void StartReordering() {
        // The library counts the pages itself, but refuses to move them where the file counts otherwise.
        const int count = PageCount();
        fPdf.getRoot().getKey("/Pages").replaceKey("/Count", TObject::newInteger(count));
        NoteLabels();
    }

    // Pages keep their labels where they go.
    void NoteLabels() {
        QPDFPageLabelDocumentHelper labels(fPdf);
        if (!fLabels.empty() || !labels.hasPageLabels())
            return;
        for (const TObject& page : fPdf.getAllPages())
            fLabels[page.getObjGen()] = labels.getLabelForPage(int64_t(fLabels.size()));
    }

    void WriteLabels() {
        std::vector<TObject> numbers;
        int index = 0;
        for (const TObject& page : fPdf.getAllPages()) {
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

    void ForgetLostPages() {
        TObject root = fPdf.getRoot();
        std::set<QPDFObjGen> seen;
        if (!fLostPages.empty())
            PruneBookmarks(Key(root, "/Outlines"), seen);
        // The other description of a form has the texts of all pages, and what was filled in.
        if (TObject form = Key(root, "/AcroForm"); form.isDictionary())
            form.removeKey("/XFA");
        fRedrawnPages.insert(fLostPages.begin(), fLostPages.end());
        if (root.hasKey("/StructTreeRoot"))
            DropSpokenTexts(fRedrawnPages);
        fRedrawnPages.clear();
        fOutline.reset();
        for (const QPDFObjGen page : std::exchange(fLostPages, {}))
            fPdf.replaceObject(page, TObject::newNull());
    }

    // What is read aloud in place of the pages: also of a figure or a chapter that has only a part there.
    void DropSpokenTexts(const std::set<QPDFObjGen>& pages) {
        std::set<QPDFObjGen> done;
        const auto isThere = [&](const TObject& part) {
            return pages.contains(Key(part, "/Pg").getObjGen());
        };
        std::map<QPDFObjGen, bool> shared; // lists of parts
        const auto hasPartThere = [&](const TObject& parts) {
            const auto [known, isNew] = shared.try_emplace(parts.getObjGen());
            if (isNew || !parts.isIndirect())
                known->second = isThere(parts) || std::ranges::any_of(Items(parts), isThere);
            return known->second;
        };
        for (const TObject& object : fPdf.getAllObjects()) {
            if (!isThere(object) && !hasPartThere(Key(object, "/K")))
                continue;
            for (TObject element = object; element.isDictionary() && done.insert(element.getObjGen()).second;
                 element = element.getKey("/P"))
                for (const char* key : {"/ActualText", "/Alt", "/E", "/T"})
                    element.removeKey(key);
        }
    }

    TObject PageOfBookmark(const TObject& item) {
        const TObject action = Key(item, "/A");
        return PageObjectOf(NameOf(Key(action, "/S")) == "/GoTo" ? Key(action, "/D") : Key(item, "/Dest"));
    }

    // Takes out those of lost pages, unless others stand below them. Returns how many can be seen below
    // `parent`.
    int PruneBookmarks(TObject parent, std::set<QPDFObjGen>& seen, int depth = 0) {
        constexpr int Deepest = 50;
        if (depth == Deepest || !Key(parent, "/First").isDictionary())
            return 0;
        std::vector<TObject> kept;
        int visible = 0;
        for (TObject item = parent.getKey("/First");
             item.isDictionary() && seen.insert(item.getObjGen()).second; item = item.getKey("/Next")) {
            const int below = PruneBookmarks(item, seen, depth + 1);
            if (!item.hasKey("/First") && fLostPages.contains(PageOfBookmark(item).getObjGen()))
                continue;
            kept.push_back(item);
            visible += 1 + (NumberOf(Key(item, "/Count")) > 0 ? below : 0);
        }
        const auto at = [&](size_t i) { return i < kept.size() ? kept[i] : TObject::newNull(); };
        for (size_t i = 0; i < kept.size(); ++i) {
            kept[i].replaceKey("/Prev", at(i - 1));
            kept[i].replaceKey("/Next", at(i + 1));
        }
        parent.replaceKey("/First", at(0));
        parent.replaceKey("/Last", at(kept.size() - 1));
        const bool isClosed = NumberOf(Key(parent, "/Count")) < 0;
        parent.replaceKey("/Count", kept.empty() ? TObject::newNull()
                                                 : TObject::newInteger(isClosed ? -visible : visible));
        return visible;
    }

    // A link may still name it.
    void Forget(const TObject& object) {
        if (object.isIndirect())
            fPdf.replaceObject(object.getObjGen(), TObject::newNull());
    }

    TObject PageObjectOf(TObject destination) {
        if (destination.isName() || destination.isString()) {
            if (!fOutline)
                fOutline = std::make_unique<QPDFOutlineDocumentHelper>(fPdf);
            destination = fOutline->resolveNamedDest(destination);
        }
        const std::vector<TObject> place =
            Items(destination.isDictionary() ? destination.getKey("/D") : destination);
        return place.empty() ? TObject::newNull() : place.front();
    }

    int PageOfDestination(const TObject& destination) {
        const QPDFObjGen wanted = PageObjectOf(destination).getObjGen();
        const std::vector<TObject>& pages = fPdf.getAllPages();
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

    TObject FormOf(IPdfStructure& source, int page) {
        auto& from = static_cast<TQpdfStructure&>(source);
        TObject form = QPDFPageObjectHelper(from.Page(page)).getFormXObjectForPage(false);
        SetDeflated(form, from.Content(page).Bytes);
        return fPdf.copyForeignObject(form);
    }

    // ---- Forms ----

    // Draws what fields hold that have no look, or an old one that the library can't mend.
    void PaintTexts(const TPdfFormPainter& paint) {
        QPDFAcroFormDocumentHelper form(fPdf);
        const bool areOutdated = form.getNeedAppearances();
        qsizetype letters = 1 << 20; // a hostile form has a long text in many fields
        for (int page = 0; page < PageCount(); ++page) {
            std::vector<TPdfFormText> texts;
            for (QPDFAnnotationObjectHelper widget : form.getWidgetAnnotationsForPage(Page(page))) {
                QPDFFormFieldObjectHelper field = form.getFieldForAnnotation(widget);
                const QString value = ShownText(widget, field);
                TObject look = widget.getAppearanceStream("/N");
                if (value.isEmpty() || (widget.getFlags() & (an_invisible | an_hidden | an_no_view)) ||
                    (look.isStream() && (!areOutdated || IsMended(field, value, look))))
                    continue;
                if ((letters -= value.size()) < 0)
                    break;
                texts.push_back(FormText(widget.getObjectHandle(), field, value));
                widget.getObjectHandle().replaceKey("/F", TObject::newInteger(an_hidden));
            }
            if (texts.empty())
                continue;
            const QRectF area = Frame(page).Box;
            const std::unique_ptr<IPdfStructure> drawn = paint(area, texts);
            const double height = drawn->Frame(0).Box.height();
            DrawPage(page, *drawn, 0, QTransform::fromTranslate(area.left(), area.bottom() - height), {}, {});
        }
    }

    // It writes a single line, in the letters of English, in place of what stands between two marks.
    static bool IsMended(QPDFFormFieldObjectHelper field, const QString& value, const TObject& look) {
        constexpr int Others = ff_tx_multiline | ff_tx_password | ff_tx_comb;
        const auto isEnglish = [](QChar letter) { return letter >= ' ' && letter <= '~'; };
        return field.getFieldType() == "/Btn" ||
               (!(field.isText() && (field.getFlags() & Others)) && std::ranges::all_of(value, isEnglish) &&
                BytesOf(look).contains("BMC"));
    }

    static bool IsList(QPDFFormFieldObjectHelper field) {
        return field.isChoice() && !(field.getFlags() & ff_ch_combo);
    }

    // What a list shows, from the choice to which it was scrolled. `chosen` gets the numbers of those lines.
    static QStringList ListLines(QPDFFormFieldObjectHelper field, std::vector<int>* chosen = nullptr) {
        constexpr int Most = 1000;
        TObject value = field.getValue();
        QStringList wanted, lines;
        for (const TObject& name : value.isArray() ? Items(value) : std::vector{value})
            wanted << TextOf(name);
        const std::vector<TObject> options = Items(field.getInheritableFieldValue("/Opt"));
        const double first = std::max(NumberOf(field.getInheritableFieldValue("/TI")), 0.0);
        for (size_t i = size_t(std::min(first, double(options.size()))); i < options.size(); ++i) {
            if (lines.size() == Most)
                break;
            const std::vector<TObject> names = Items(options[i]);
            const QString name = TextOf(names.empty() ? options[i] : names.front());
            if (chosen && wanted.contains(name))
                chosen->push_back(int(lines.size()));
            lines << TextOf(names.empty() ? options[i] : names.back());
        }
        return lines;
    }

    // Empty for fields of other kinds, and buttons that are off.
    static QString ShownText(QPDFAnnotationObjectHelper widget, QPDFFormFieldObjectHelper field) {
        const QString value = TextOf(field.getValue());
        if (field.isText())
            return field.getFlags() & ff_tx_password ? QString(value.size(), '*') : value;
        if (IsList(field))
            return ListLines(field).join('\n');
        if (field.isChoice()) {
            // The file may keep another name than the one that is shown.
            for (const TObject& option : Items(field.getInheritableFieldValue("/Opt")))
                if (const std::vector<TObject> names = Items(option);
                    names.size() == 2 && TextOf(names[0]) == value)
                    return TextOf(names[1]);
            return value;
        }
        const std::string state = widget.getAppearanceState();
        if (!(field.isCheckbox() || field.isRadioButton()) || state.empty() || state == "/Off")
            return {};
        // By its letter in the font of signs.
        const QString sign = TextOf(Key(Key(widget.getObjectHandle(), "/MK"), "/CA"));
        const qsizetype known = QStringLiteral("8lnuH").indexOf(sign);
        return sign.size() == 1 && known >= 0 ? QStringLiteral("✗●■◆★").sliced(known, 1)
                                              : QStringLiteral("✓");
    }

    TPdfFormText FormText(TObject widget, QPDFFormFieldObjectHelper field, const QString& shown) {
        const int flags = field.isText() ? field.getFlags() : 0;
        TObject decoration = Key(widget, "/MK"), lineWidth = Key(Key(widget, "/BS"), "/W");
        TPdfFormText text{.Text = shown,
                          .Box = BoxOf(widget.getKey("/Rect")),
                          .Quarters = int(std::fmod(NumberOf(Key(decoration, "/R")), 360)) / 90,
                          .IsMultiline = (flags & ff_tx_multiline) != 0,
                          .BackColor = ColorOf(Key(decoration, "/BG")),
                          .LineColor = ColorOf(Key(decoration, "/BC")),
                          .LineWidth = lineWidth.isNull() ? 1 : NumberOf(lineWidth)};
        if ((text.IsList = IsList(field)))
            ListLines(field, &text.Chosen);
        if (flags & ff_tx_comb)
            text.Cells = int(std::clamp(NumberOf(field.getInheritableFieldValue("/MaxLen")), 0.0, 1000.0));
        const bool isCentered = field.getQuadding() == 1 || field.getFieldType() == "/Btn";
        text.Alignment = isCentered                 ? Qt::AlignHCenter
                         : field.getQuadding() == 2 ? Qt::AlignRight
                                                    : Qt::AlignLeft;

        TOperationReader style;
        fPdf.newStream(field.getDefaultAppearance()).parseAsContents(&style);
        for (const TPdfOperation& operation : style.Operations)
            if (operation.Operator == "Tf" && !operation.Numbers.empty()) {
                const TObject fonts = Key(Key(Key(fPdf.getRoot(), "/AcroForm"), "/DR"), "/Font");
                const QByteArray name = NameOf(Key(Key(fonts, operation.Name.toStdString()), "/BaseFont"));
                text.Style.FontName = QString::fromUtf8((name.isEmpty() ? operation.Name : name).mid(1));
                text.Style.Size = operation.Numbers.back();
            } else if (QByteArrayList{"g", "rg", "k"}.contains(operation.Operator)) {
                text.Style.Color = ColorOf(operation.Numbers).value_or(text.Style.Color);
            }
        return text;
    }

    // The name under which the page's content finds it.
    std::string AddResource(int index, const char* kind, const TObject& resource) {
        TObject page = Page(index);
        page.replaceKey("/Resources", Resources(index));
        TObject resources = OwnDictionary(OwnDictionary(page, "/Resources"), kind);
        std::string name;
        do
            name = "/Px" + std::to_string(++fLastName);
        while (resources.hasKey(name));
        resources.replaceKey(name, resource);
        return name;
    }

    // Puts the graphics state into force.
    std::string UseState(int page, const TObject& state) {
        return AddResource(page, "/ExtGState", state) + " gs ";
    }

    void Draw(int index, const TObject& object, const QTransform& place, const std::string& state) {
        TObject page = Page(index);
        std::string content = "\nq " + state + MatrixOf(place).unparse() + " cm " +
                              AddResource(index, "/XObject", object) + " Do Q\n";
        // The content of others may end in any state.
        if (fEnclosed.insert(page.getObjGen()).second && !page.getPageContents().empty()) {
            page.addPageContents(fPdf.newStream("q\n"), true);
            content = "\nQ" + content;
        }
        page.addPageContents(fPdf.newStream(content), false);
    }

    QByteArray fBytes; // the library reads from them as long as it lives
    QByteArray fPassword;
    QPDF fPdf;
    std::unique_ptr<QPDFOutlineDocumentHelper> fOutline;
    std::set<QPDFObjGen> fEnclosed; // pages whose content leaves the graphics state as it found it
    int fLastName = 0;
    std::map<QPDFObjGen, TObject> fLabels;          // of the pages, once their order has changed
    std::set<QPDFObjGen> fLostPages, fRedrawnPages; // whose texts still stand elsewhere
    std::set<QPDFObjGen> fLostAnnotations, fLostResources, fImportedPages;
    bool fHasStrayParts = false; // of pages that aren't here, or no longer
    TQpdfStructure* fProtector = nullptr;
};

class TQpdfEngine final : public IPdfStructureEngine {
public:
    QString Version() const override { return QString::fromStdString(QPDF::QPDFVersion()); }

    std::unique_ptr<IPdfStructure> Create() override {
        return Guarded([] { return std::make_unique<TQpdfStructure>(); });
    }

    std::unique_ptr<IPdfStructure> Open(const QByteArray& document, const QByteArray& password) override {
        return Guarded([&] { return std::make_unique<TQpdfStructure>(document, password); });
    }

    std::optional<int> CountPages(const QByteArray& document, const QByteArray& password) override {
        try {
            return Open(document, password)->PageCount();
        } catch (const EPdfError&) {
            return std::nullopt;
        }
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TQpdfEngine)
