/*
 * Carries the structure tree of a PDF along when its pages are copied into another one, and
 * removes texts read aloud in place of content that a page no longer shows. For a copy, the tree
 * of the other document is walked from the top, and only branches that end on copied pages are
 * rebuilt. The walk also notes which element owns each piece and annotation, and the reverse
 * lookup in `/ParentTree` is written from these notes afterwards. When a page gets new content,
 * the marks of the old and the new content are compared. What differs decides which texts go from
 * the tree, the content and the page's resources.
 */
#include "platform/adapters/pdf_structure/tags.h"

#include <algorithm>
#include <tuple>

#include "platform/adapters/pdf_structure/belongings.h"

#include <qpdf/QPDFNumberTreeObjectHelper.hh>
#include <qpdf/QPDFPageObjectHelper.hh>

namespace pixolan {

namespace {

// Each of these describes an element or a mark as a whole, so it turns wrong as soon as a part of
// that content is gone.
constexpr const char* SpokenTexts[] = {"/ActualText", "/Alt", "/E", "/T"};

// `/K` may hold a list, a single part without a list, or nothing. Callers get a list in each case,
// which is empty for nothing.
std::vector<TObject> PartsOf(const TObject& element) {
    TObject parts = Key(element, "/K");
    return parts.isArray() ? Items(parts) : parts.isNull() ? std::vector<TObject>() : std::vector{parts};
}

int NumberOr(TObject object, int otherwise) {
    return object.isInteger() ? object.getIntValueAsInt() : otherwise;
}

// ---- Copying from another document ----

void Untag(TObject object) {
    if (object.isStream())
        object = object.getDict();
    if (object.isDictionary())
        for (const char* key : {"/StructParents", "/StructParent"})
            object.removeKey(key);
}

bool IsTagged(QPDF& pdf) {
    TObject mark = Key(Key(pdf.getRoot(), "/MarkInfo"), "/Marked");
    return mark.isBool() && mark.getBoolValue();
}

// `Bring` has to run before `WriteOwners`, as it fills `fContents` and `fAnnotations`, from which
// the owners are written.
class TTagImport {
public:
    TTagImport(TImport& import, TObject tree)
        : fImport(import), fTree(tree), fTheirs(import.From.getRoot().getKey("/StructTreeRoot")) {}

    // Returns copies of the chapters that have a part on the copied pages.
    std::vector<TObject> Bring() {
        std::vector<TObject> elements;
        for (const TObject& element : PartsOf(fTheirs))
            if (TObject ours = BringPart(element, fTree, TObject::newNull(), 0); !ours.isNull())
                elements.push_back(ours);
        // Names that this document knows already keep their meaning here, and `RoleOf` deals with
        // roles that differ. Without copied elements, the maps stay as they are.
        for (const char* names : {"/RoleMap", "/ClassMap"})
            if (TObject known = Key(fTheirs, names); known.isDictionary() && !elements.empty()) {
                TObject ours = OwnDictionary(fTree, names);
                for (const auto& [name, meaning] : known.getDictAsMap())
                    if (!ours.hasKey(name))
                        ours.replaceKey(name, fImport.Bring(meaning));
            }
        return elements;
    }

    // Writes to which element each piece and each annotation belongs.
    void WriteOwners() {
        if (!Key(fTree, "/ParentTree").isDictionary())
            fTree.replaceKey("/ParentTree",
                             QPDFNumberTreeObjectHelper::newEmpty(fImport.To).getObjectHandle());
        QPDFNumberTreeObjectHelper owners(fTree.getKey("/ParentTree"), fImport.To);
        // New numbers start behind the highest one in use. If the tree ends at 4 but a page holds
        // `/StructParents 9`, the first new number is 10, since a new entry 9 would give that page
        // the elements of another one. An empty tree has no highest number, so it begins with 0.
        long long next = owners.begin() == owners.end() ? 0 : owners.getMax() + 1;
        for (const TObject& page : fImport.To.getAllPages()) // counts numbers without a meaning too
            next = std::max(next, NumberOr(Key(page, "/StructParents"), -1) + 1LL);
        for (const auto& [annotation, element] : fAnnotations) {
            TObject(annotation).replaceKey("/StructParent", TObject::newInteger(next));
            owners.insert(next++, element);
        }
        for (auto& [id, content] : fContents) {
            // The entry of a page or form is a list in which a piece's number is its index. Pieces
            // 0 and 3 give four places, with null at 1 and 2. `Pieces` has at least one entry
            // here, because `TakePiece` adds one whenever it creates a `TContent`.
            std::vector<TObject> elements(size_t(content.Pieces.rbegin()->first) + 1, TObject::newNull());
            for (const auto& [number, element] : content.Pieces)
                elements[size_t(number)] = element;
            // A form is a stream, whose keys are in its dictionary, while a page is a dictionary
            // itself.
            TObject owner = content.Owner.isStream() ? content.Owner.getDict() : content.Owner;
            owner.replaceKey("/StructParents", TObject::newInteger(next));
            owners.insert(next++, TObject::newArray(elements));
        }
        fTree.replaceKey("/ParentTreeNextKey", TObject::newInteger(next));
    }

private:
    struct TContent {
        TObject Owner; // a page or a form
        std::map<int, TObject> Pieces;
    };

    // Notes that the piece belongs to `element`. Returns false if the page or form is null, if the
    // number is out of range, or if another part has already claimed the piece, so that no piece
    // gets two owners.
    bool TakePiece(TObject owner, const TObject& number, const TObject& element) {
        // `WriteOwners` makes a list as long as the highest number, so one huge number would take
        // a huge amount of memory.
        constexpr int Most = 1 << 20;
        const int piece = NumberOr(number, -1);
        if (owner.isNull() || piece < 0 || piece > Most)
            return false;
        TContent& content = fContents[owner.getObjGen()];
        content.Owner = owner;
        return content.Pieces.try_emplace(piece, element).second;
    }

    // Returns null when nothing of the part was copied. `page` is the original page of the element above.
    TObject BringPart(TObject part, TObject above, TObject page, int depth) {
        TObject ours = NewPart(part, above, page, depth);
        fLeftThere += ours.isNull();
        return ours;
    }

    // Handles the four kinds of parts: a plain piece number, a reference to a piece (`/MCR`), a
    // reference to an annotation (`/OBJR`), and an element with parts of its own, for which it
    // calls `BringPart` again.
    TObject NewPart(TObject part, TObject above, TObject page, int depth) {
        if (!part.isDictionary())
            return TakePiece(fImport.CopyOf(page), part, above) ? part.shallowCopy() : TObject::newNull();
        // A part without a page of its own lies on that of the nearest element above that names
        // one.
        if (part.hasKey("/Pg"))
            page = part.getKey("/Pg");
        TObject ourPage = fImport.CopyOf(page);
        TObject ours = TObject::newDictionary();
        if (!ourPage.isNull())
            ours.replaceKey("/Pg", ourPage);
        const QByteArray type = NameOf(part.getKey("/Type"));
        if (type == "/MCR") {
            TObject owner = ourPage;
            // Pieces inside a form are numbered on their own, so the form owns them instead of the
            // page.
            if (!ourPage.isNull() && part.getKey("/Stm").isStream())
                ours.replaceKey("/Stm", owner = fImport.Bring(part.getKey("/Stm")));
            ours.replaceKey("/MCID", part.getKey("/MCID").shallowCopy());
            ours.replaceKey("/Type", TObject::newName("/MCR"));
            return TakePiece(owner, part.getKey("/MCID"), above) ? ours : TObject::newNull();
        }
        if (type == "/OBJR") {
            TObject annotation = fImport.CopyOf(part.getKey("/Obj"));
            if (annotation.isNull())
                return annotation;
            fAnnotations.emplace_back(annotation, above);
            ours.replaceKey("/Obj", annotation);
            ours.replaceKey("/Type", TObject::newName("/OBJR"));
            return ours;
        }
        constexpr int Deepest = 500;
        // Ends the walk in trees that are very deep or lead back to themselves, and keeps an
        // element that is listed twice from being copied twice.
        if (depth == Deepest || !IsNew(part, fSeen))
            return TObject::newNull();
        // The parts below refer to this element through `/P`, and the owners are noted with it, so
        // it must be an object of the document before they are copied.
        ours = fImport.To.makeIndirectObject(ours);
        // `BringPart` counts at each level, so a higher number after the loop means that something
        // below is missing, however deep it lies.
        const int leftBefore = fLeftThere;
        std::vector<TObject> parts;
        for (const TObject& each : PartsOf(part))
            if (TObject brought = BringPart(each, ours, page, depth + 1); !brought.isNull())
                parts.push_back(brought);
        // No note can refer to the element dropped here: whenever a piece or an annotation is
        // noted, its part is returned, and then `parts` isn't empty.
        if (parts.empty())
            return TObject::newNull();
        ours.replaceKey("/K", TObject::newArray(parts));
        ours.replaceKey("/P", above);
        ours.replaceKey("/S", RoleOf(part));
        for (const char* key : {"/ID", "/A", "/C", "/R", "/Lang", "/NS"})
            if (part.hasKey(key))
                ours.replaceKey(key, fImport.Bring(part.getKey(key)));
        // Elements take the language from above, and at the top from the document. Here that would
        // be another document, so the original language is written to the topmost elements that
        // name none.
        if (TObject language = fImport.From.getRoot().getKey("/Lang");
            depth == 0 && !part.hasKey("/Lang") && language.isString())
            ours.replaceKey("/Lang", language.shallowCopy());
        // These texts may describe parts that weren't copied.
        if (fLeftThere == leftBefore)
            for (const char* key : SpokenTexts)
                if (part.hasKey(key))
                    ours.replaceKey(key, fImport.Bring(part.getKey(key)));
        return ours;
    }

    // Returns the element's role. If this document gives another meaning to the role's name, the standard
    // name is used.
    TObject RoleOf(TObject element) {
        TObject role = element.getKey("/S");
        const std::string name = NameOf(role).toStdString();
        // If `/Head` means `/H1` there but `/P` here, the element gets `/H1`. If `/Head` is
        // unknown here, the name stays, and `Bring` adds its meaning later.
        TObject theirs = Key(Key(fTheirs, "/RoleMap"), name), ours = Key(Key(fTree, "/RoleMap"), name);
        return (theirs.isName() && ours.isName() && NameOf(theirs) != NameOf(ours) ? theirs : role)
            .shallowCopy();
    }

    TImport& fImport;
    TObject fTree, fTheirs;
    int fLeftThere = 0; // the number of parts that weren't copied
    std::set<QPDFObjGen> fSeen;
    // By the copied page or form. Several elements may own pieces of one page, so these are
    // gathered before its single list is written.
    std::map<QPDFObjGen, TContent> fContents;
    std::vector<std::pair<TObject, TObject>> fAnnotations; // each with its element
};

// ---- Content that changes ----

// A part of a page's content between two marks. The first mark lies between `Start` and `End`.
struct TMarkedContent {
    size_t Start = 0, End = 0;
    TObject Kind, Properties; // the properties are a dictionary, or its name
    std::string Text;         // the properties and all that is shown
};

class TMarkReader final : public TObject::ParserCallbacks {
public:
    // Operands come before their operator, so they are kept until it arrives. `fStart` is where
    // the first of them begins, which makes a mark's range cover its operands too.
    void handleObject(TObject object, size_t offset, size_t length) override {
        constexpr size_t Deepest = 50;
        if (fOperands.empty())
            fStart = offset;
        if (!object.isOperator()) {
            fOperands.push_back(object);
            return;
        }
        const std::string name = object.getOperatorValue();
        if (name == "BDC" || name == "BMC") {
            fOpen.push_back(Marks.size());
            // `BMC` has no properties, so null takes their place.
            fOperands.resize(2, TObject::newNull());
            Marks.push_back(
                {fStart, offset + length, fOperands[0], fOperands[1], fOperands[1].unparse() + ' '});
        } else if (name == "EMC" && !fOpen.empty()) {
            fOpen.pop_back();
        } else if (name == "Tj" || name == "TJ" || name == "'" || name == "\"" || name == "Do") {
            // What is shown counts for all open marks up to the depth limit, not just the
            // innermost. So a change inside an inner mark also changes the text of those around
            // it.
            for (size_t i = 0; i < std::min(fOpen.size(), Deepest); ++i)
                for (TObject& operand : fOperands)
                    Marks[fOpen[i]].Text += operand.unparse();
        }
        fOperands.clear();
    }
    void handleEOF() override {}

    std::set<std::string> Texts() const {
        std::set<std::string> texts;
        for (const TMarkedContent& mark : Marks)
            texts.insert(mark.Text);
        return texts;
    }

    std::vector<TMarkedContent> Marks;

private:
    std::vector<TObject> fOperands;
    std::vector<size_t> fOpen;
    size_t fStart = 0;
};

}

// Has to come before `BringTags`, which writes new numbers under the same keys.
void UntagPages(TImport& import) {
    for (const auto& [original, copy] : import.Pages) {
        Untag(copy);
        for (const TObject& annotation : Items(Key(copy, "/Annots")))
            Untag(annotation);
    }
}

void BringTags(TImport& import) {
    TObject root = import.To.getRoot(), tree = root.getKey("/StructTreeRoot");
    // When some pages have no tags, the document must not count as tagged: programs that read by the tags
    // would skip these pages without a word.
    if (!IsTagged(import.From) && root.getKey("/MarkInfo").isDictionary())
        OwnDictionary(root, "/MarkInfo").removeKey("/Marked");
    if (!tree.isDictionary())
        tree = import.To.makeIndirectObject(TObject::parse("<< /Type /StructTreeRoot >>"));
    TTagImport tags(import, tree);
    // A new tree is only linked to the document further below, so a document without tags stays
    // without a tree if nothing was brought.
    const std::vector<TObject> added = tags.Bring();
    if (added.empty())
        return;
    tags.WriteOwners();
    // Chapters are read aloud in this order.
    std::vector<TObject> all = PartsOf(tree);
    // The new chapters go to the front only if the copied pages begin the document. Otherwise they
    // go to the end, even if the pages were put in the middle.
    const bool isFirst = import.To.getAllPages().front().isSameObjectAs(import.Pages.front().Copy);
    all.insert(isFirst ? all.begin() : all.end(), added.begin(), added.end());
    tree.replaceKey("/K", TObject::newArray(all));
    root.replaceKey("/StructTreeRoot", tree);
}

void DropSpokenTexts(QPDF& pdf, const TPieces& pieces) {
    // `page` is the page of the element that contains the part.
    const auto isThere = [&](TObject part, TObject page) {
        if (TObject own = Key(part, "/Pg"); !own.isNull())
            page = own;
        const auto lost = pieces.find(page.getObjGen());
        if (lost == pieces.end())
            return false;
        // An element has no `/MCID` and gives -1, so by itself it only matches when the whole page
        // is meant.
        const int piece = NumberOr(part.isDictionary() ? part.getKey("/MCID") : part, -1);
        return lost->second.empty() || lost->second.contains(piece);
    };
    std::map<std::pair<QPDFObjGen, QPDFObjGen>, bool> shared; // lists of parts, and the page of their element
    const auto hasPartThere = [&](const TObject& element) {
        const TObject parts = Key(element, "/K"), page = Key(element, "/Pg");
        const auto [known, isNew] = shared.try_emplace({parts.getObjGen(), page.getObjGen()});
        // Many elements may share one list, which is then searched once for each page. Lists that
        // aren't objects of their own all have the same empty id, so their result can't be reused
        // and is found anew.
        if (isNew || !parts.isIndirect())
            known->second = std::ranges::any_of(PartsOf(element),
                                                [&](const TObject& part) { return isThere(part, page); });
        return known->second;
    };
    std::set<QPDFObjGen> done;
    for (const TObject& object : pdf.getAllObjects()) {
        if (!isThere(object, TObject::newNull()) && !hasPartThere(object))
            continue;
        // Goes up to the top, as the texts of all elements above cover the lost piece too. It can
        // stop at an element that is done, because everything above that was done with it. This
        // also ends circles.
        for (TObject element = object; element.isDictionary() && done.insert(element.getObjGen()).second;
             element = element.getKey("/P"))
            for (const char* key : SpokenTexts)
                element.removeKey(key);
    }
}

QByteArray WithoutSpokenTexts(QPDF& pdf, TObject page, const QByteArray& content) {
    TMarkReader before, after;
    page.parsePageContents(&before);
    pdf.newStream(content.toStdString()).parseAsContents(&after);
    const std::set<std::string> textsBefore = before.Texts(), textsAfter = after.Texts();
    TObject resources = QPDFPageObjectHelper(page).getAttribute("/Resources", false),
            names = Key(resources, "/Properties");
    const auto propertiesOf = [&](TMarkedContent& mark) {
        return mark.Properties.isName() ? Key(names, mark.Properties.getName()) : mark.Properties;
    };
    const auto isSpoken = [](const TObject& properties) {
        return std::ranges::any_of(SpokenTexts,
                                   [&](const char* key) { return !Key(properties, key).isNull(); });
    };

    std::set<int> lost;
    // A piece counts as lost even if only some of it is gone: when `(ab) Tj` becomes `(a) Tj`
    // inside piece 3, the text of the mark differs, and 3 is added.
    for (TMarkedContent& mark : before.Marks)
        if (const int piece = NumberOr(Key(propertiesOf(mark), "/MCID"), -1);
            piece >= 0 && !textsAfter.contains(mark.Text))
            lost.insert(piece);
    // The check for an empty set is essential, since `DropSpokenTexts` would take that for the
    // whole page.
    if (!lost.empty() && pdf.getRoot().hasKey("/StructTreeRoot"))
        DropSpokenTexts(pdf, {{page.getObjGen(), lost}});

    QByteArray rest = content;
    std::set<std::string> used;
    // Runs from the last mark to the first, so that a replacement of another length doesn't shift
    // the places of marks still to come.
    for (auto mark = after.Marks.rbegin(); mark != after.Marks.rend(); ++mark) {
        const TObject properties = propertiesOf(*mark);
        if (textsBefore.contains(mark->Text) || !isSpoken(properties)) {
            used.insert(mark->Properties.unparse());
            continue;
        }
        // Only the opening mark is rewritten, so its `EMC` still fits. The number stays, as the
        // tree finds the piece by it: `/Span << /MCID 3 /ActualText (x) >> BDC` becomes `/Span <<
        // /MCID 3 >> BDC`.
        const int piece = NumberOr(Key(properties, "/MCID"), -1);
        const std::string number = piece < 0 ? " BMC" : " << /MCID " + std::to_string(piece) + " >> BDC";
        rest.replace(qsizetype(mark->Start), qsizetype(mark->End - mark->Start),
                     QByteArray::fromStdString(mark->Kind.unparse() + number));
    }
    // A named list of properties still holds its text after the marks have stopped using it. It is
    // removed unless a mark that was kept refers to it.
    if (names.isDictionary())
        for (const auto& [name, properties] : names.getDictAsMap())
            if (isSpoken(properties) && !used.contains(name)) {
                // The resources may be inherited from above the page, so they are set on the page
                // itself before the list is taken out.
                page.replaceKey("/Resources", resources);
                OwnDictionary(OwnDictionary(page, "/Resources"), "/Properties").removeKey(name);
            }
    return rest;
}

}
