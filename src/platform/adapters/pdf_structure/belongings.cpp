/*
 * Carries document-wide parts along when pages of one PDF have been copied into another: layers,
 * attached files, scripts, form calculation order, bookmarks and tags. The page copies must exist
 * before a TImport is built, because its constructor walks page pairs to map source objects to
 * their copies. CopyOf reads that map, and Bring copies what the map doesn't cover through qpdf.
 * BringBelongings then runs the steps in turn; they share the one TImport and write into the
 * catalog of the receiving document.
 */
#include "platform/adapters/pdf_structure/belongings.h"

#include <algorithm>
#include <exception>

#include "platform/adapters/pdf_structure/tags.h"

#include <qpdf/QPDFNameTreeObjectHelper.hh>

namespace pixolan {

namespace {

// Compares identity, not content: two layers with equal dictionaries still count as different.
bool Contains(const std::vector<TObject>& objects, const TObject& wanted) {
    return std::ranges::any_of(objects, [&](TObject object) { return object.isSameObjectAs(wanted); });
}

// The owner is a handle, so replacing the key changes the dictionary the caller sees. With nothing
// to add, the key stays untouched and no empty array appears.
void Append(TObject owner, const std::string& key, const std::vector<TObject>& added) {
    std::vector<TObject> all = Items(Key(owner, key));
    all.insert(all.end(), added.begin(), added.end());
    if (!added.empty())
        owner.replaceKey(key, TObject::newArray(all));
}

// ---- Layers ----

// The copied layers look as before. Each is named as shown or hidden, as the other document may have another
// rule for layers that aren't named.
void BringLayers(TImport& import) {
    if (!Key(import.From.getRoot(), "/OCProperties").isDictionary())
        return;
    // qpdf remembers what it has copied from a document, so indirect layers that came earlier from
    // the same source resolve to the same copies here. That is what lets the filter below
    // recognise them by identity.
    const TObject theirs = import.Bring(import.From.getRoot().getKey("/OCProperties"));
    const TObject theirLook = Key(theirs, "/D");
    TObject root = import.To.getRoot(), ours = OwnDictionary(root, "/OCProperties"),
            look = OwnDictionary(ours, "/D");
    std::vector<TObject> added = Items(Key(theirs, "/OCGs"));
    std::erase_if(
        added, [known = Items(Key(ours, "/OCGs"))](const TObject& layer) { return Contains(known, layer); });
    const bool areHiddenUnlessNamed = NameOf(Key(theirLook, "/BaseState")) == "/OFF";
    const std::vector<TObject> on = Items(Key(theirLook, "/ON")), off = Items(Key(theirLook, "/OFF"));
    std::vector<TObject> shown, hidden;
    // Being named in /OFF wins over /ON. With /BaseState /OFF and only A in /ON, A is shown and an
    // unnamed B is hidden; with another base state, B is shown.
    for (const TObject& layer : added)
        (Contains(off, layer) || (areHiddenUnlessNamed && !Contains(on, layer)) ? hidden : shown)
            .push_back(layer);
    Append(ours, "/OCGs", added);
    Append(look, "/ON", shown);
    Append(look, "/OFF", hidden);
    // Skipped when no layer is new, as a repeated import would otherwise append the same entries
    // again.
    if (!added.empty())
        for (const char* key : {"/Order", "/AS", "/RBGroups", "/Locked"})
            Append(look, key, Items(Key(theirLook, key)));
}

// ---- Names ----

// Returns the content of an attached file or a script.
QByteArray ContentOf(const TObject& value) {
    // An attached file is compared by its embedded stream, a script by its /JS, which may be a
    // stream or a string; a string is compared in its written PDF form.
    TObject content = Key(Key(value, "/EF"), "/F");
    if (content.isNull())
        content = Key(value, "/JS");
    return content.isStream() ? BytesOf(content) : QByteArray::fromStdString(content.unparseResolved());
}

// Two different files may have the same name, but the same file is only copied once.
void BringNamed(TImport& import, const char* kind) {
    TObject theirs = Key(Key(import.From.getRoot(), "/Names"), kind);
    if (!theirs.isDictionary())
        return;
    TObject root = import.To.getRoot(), names = OwnDictionary(root, "/Names");
    if (!names.getKey(kind).isDictionary())
        names.replaceKey(kind, QPDFNameTreeObjectHelper::newEmpty(import.To).getObjectHandle());
    QPDFNameTreeObjectHelper ours(names.getKey(kind), import.To);
    for (const auto& [name, value] : QPDFNameTreeObjectHelper(theirs, import.From).getAsMap()) {
        std::string freeName = name;
        TObject known;
        // If "a.txt" is taken by other content, this tries "a.txt (2)", then "a.txt (3)", until a
        // name is free or holds the same content. In the latter case known stays set, and nothing
        // is inserted.
        for (int number = 2; ours.findObject(freeName, known); ++number) {
            if (ContentOf(known) == ContentOf(value))
                break;
            freeName = name + " (" + std::to_string(number) + ')';
            // A failed lookup leaves known as it was, so without this reset the previous file
            // would look like a match and the new one would be lost.
            known = TObject::newNull();
        }
        if (!known.isInitialized() || known.isNull())
            ours.insert(freeName, import.Bring(value));
    }
}

void BringFiles(TImport& import) {
    BringNamed(import, "/EmbeddedFiles");
    // This list tells the role of attached files, such as those of an invoice.
    TObject root = import.To.getRoot();
    std::vector<TObject> added;
    for (const TObject& file : Items(import.From.getRoot().getKey("/AF")))
        if (std::ranges::none_of(Items(root.getKey("/AF")),
                                 [&](const TObject& known) { return ContentOf(known) == ContentOf(file); }))
            added.push_back(import.Bring(file));
    Append(root, "/AF", added);
}

// Fields may call these scripts.
void BringScripts(TImport& import) {
    BringNamed(import, "/JavaScript");
}

// ---- Form ----

// The fields themselves were copied with their pages.
void BringOrderOfCalculation(TImport& import) {
    std::vector<TObject> order;
    // A field has a copy only if the constructor reached it from an annotation of a copied page;
    // others drop out, and the rest keep their order.
    for (const TObject& field : Items(Key(Key(import.From.getRoot(), "/AcroForm"), "/CO")))
        if (TObject copy = import.CopyOf(field); !copy.isNull())
            order.push_back(copy);
    if (!order.empty())
        Append(import.To.getRoot().getKey("/AcroForm"), "/CO", order);
}

// ---- Bookmarks ----

// Returns the bookmarks that lead to a copied page or out of the document, and those above them.
std::vector<TObject> BookmarksBelow(TImport& import, const TObject& parent, std::set<QPDFObjGen>& seen,
                                    int depth = 0) {
    // Bounds the recursion; bookmarks nested deeper are left out.
    constexpr int Deepest = 50;
    std::vector<TObject> all;
    // The set is shared by all levels, so a /Next or /First that leads back to a visited bookmark
    // ends the walk instead of looping.
    for (TObject theirs = Key(parent, "/First");
         depth < Deepest && theirs.isDictionary() && seen.insert(theirs.getObjGen()).second;
         theirs = theirs.getKey("/Next")) {
        const std::vector<TObject> below = BookmarksBelow(import, theirs, seen, depth + 1);
        TObject target = import.FromTraces.TargetOf(theirs);
        const bool hasCome = !import.CopyOf(target).isNull();
        // A bookmark whose page wasn't copied still stays if something below it does. It then gets
        // neither branch of the link code below and serves as a plain heading.
        if (!hasCome && below.empty() && (target.isDictionary() || !theirs.hasKey("/A")))
            continue;
        TObject ours = import.To.makeIndirectObject(TObject::newDictionary());
        for (const char* key : {"/Title", "/C", "/F"})
            if (theirs.hasKey(key))
                ours.replaceKey(key, import.Bring(theirs.getKey(key)));
        if (hasCome)
            import.ToTraces.LinkHasCome(ours, import.FromTraces, theirs);
        else if (!target.isDictionary() && theirs.hasKey("/A"))
            ours.replaceKey("/A", import.Bring(theirs.getKey("/A")));
        // Only the sign is kept, as a negative count marks a closed bookmark: -7 becomes -1 and 4
        // becomes 1. The old number may no longer fit, since some children can be missing.
        ours.replaceKey("/Count", TObject::newInteger(NumberOf(theirs.getKey("/Count")) < 0 ? -1 : 1));
        SetBookmarks(ours, below);
        all.push_back(ours);
    }
    return all;
}

void BringBookmarks(TImport& import) {
    std::set<QPDFObjGen> seen;
    const std::vector<TObject> added = BookmarksBelow(import, Key(import.From.getRoot(), "/Outlines"), seen);
    if (added.empty())
        return;
    TObject root = import.To.getRoot();
    if (!root.getKey("/Outlines").isDictionary())
        root.replaceKey("/Outlines", import.To.makeIndirectObject(TObject::newDictionary()));
    TObject outlines = root.getKey("/Outlines");
    std::vector<TObject> all;
    // Object numbers of the two documents can coincide, so leftovers from the source would cut
    // this walk short.
    seen.clear();
    for (TObject item = outlines.getKey("/First");
         item.isDictionary() && seen.insert(item.getObjGen()).second; item = item.getKey("/Next"))
        all.push_back(item);
    // Inserts the new bookmarks before the first one that leads to a page after the copied pages.
    std::set<QPDFObjGen> behind;
    const std::vector<TObject>& pages = import.To.getAllPages();
    // Goes backwards from the last page to the last copy. If the copies are pages 4 to 6 of 10,
    // pages 7 to 10 are collected. Pages must not be empty, and its last entry must be the last
    // copy in page order.
    for (auto page = pages.rbegin(); page != pages.rend() && !page->isSameObjectAs(import.Pages.back().Copy);
         ++page)
        behind.insert(page->getObjGen());
    const auto next = std::ranges::find_if(all, [&](const TObject& item) {
        return behind.contains(import.ToTraces.TargetOf(item).getObjGen());
    });
    // If no top-level bookmark leads behind the copies, next is the end and the new ones are
    // appended.
    all.insert(next, added.begin(), added.end());
    SetBookmarks(outlines, all);
}

}

TImport::TImport(QPDF& from, TPageTraces& fromTraces, QPDF& to, TPageTraces& toTraces,
                 std::vector<TPage> pages)
    : From(from), To(to), FromTraces(fromTraces), ToTraces(toTraces), Pages(std::move(pages)) {
    for (const auto& [original, copy] : Pages) {
        Copies.try_emplace(original.getObjGen(), copy);
        // Annotations are paired by position, so the copy must hold them in the same order as the
        // original.
        const std::vector<TObject> theirs = Items(Key(original, "/Annots")),
                                   ours = Items(Key(copy, "/Annots"));
        // Climbs from a widget through its parent fields in both documents at once and stops at
        // the first one already mapped. Of two buttons under one parent, the first maps itself and
        // the parent, the second only itself. This also ends circular parent chains.
        for (size_t i = 0; i < std::min(theirs.size(), ours.size()); ++i)
            for (TObject field = theirs[i], brought = ours[i];
                 field.isIndirect() && brought.isDictionary() &&
                 Copies.try_emplace(field.getObjGen(), brought).second;
                 field = Key(field, "/Parent"), brought = Key(brought, "/Parent")) {
            }
    }
}

// Direct objects share one empty object number, so they must not be looked up by it; they give
// null, like objects without a copy.
TObject TImport::CopyOf(const TObject& original) const {
    const auto copy = Copies.find(original.getObjGen());
    return original.isIndirect() && copy != Copies.end() ? copy->second : TObject::newNull();
}

TObject TImport::Bring(TObject original) const {
    if (original.isScalar())
        return original.shallowCopy();
    if (&From == &To)
        return original;
    if (original.isPageObject() || original.isPagesObject()) // the library would copy everything in it
        return CopyOf(original);
    // qpdf refuses to copy a direct object from another document, so it is first made indirect in
    // the source, which gains an object by this.
    return To.copyForeignObject(original.isIndirect() ? original : From.makeIndirectObject(original));
}

void BringBelongings(TImport& import) {
    // Runs even within a single document, where the other belongings are already in place. It
    // stands outside the try, so its exceptions reach the caller.
    UntagPages(import);
    if (&import.From == &import.To)
        return;
    // All else, such as the metadata and how the window opens, stays as in the document that gets the pages.
    for (const auto bring :
         {BringLayers, BringFiles, BringScripts, BringOrderOfCalculation, BringBookmarks, BringTags})
        try {
            // A step that throws isn't rolled back: what it had already written stays, and the
            // next step starts from there.
            bring(import);
        } catch (const std::exception&) {
            // Damaged parts are left out, and don't prevent others from being copied.
        }
}

}
