#include "platform/adapters/pdf_structure/page_traces.h"

#include <algorithm>
#include <map>

#include <qpdf/QPDFPageDocumentHelper.hh>
#include <qpdf/QPDFPageObjectHelper.hh>

namespace pixolan {

namespace {

// Returns the page and the appearances of its annotations.
std::vector<TObject> PageWithLooks(const TObject& page) {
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

// Returns the resources that other pages may use as well: dictionaries, pictures and forms, also within
// forms.
std::set<QPDFObjGen> SharedResources(std::vector<TObject> owners) {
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

// Removes the fields under `key` that aren't on any page. Returns false when none is left.
bool KeepSeenFields(QPDF& pdf, TObject parent, const char* key, const std::set<QPDFObjGen>& widgets,
                    std::set<QPDFObjGen>& seen, int depth = 0) {
    constexpr int Deepest = 50;
    const TObject children = parent.getKey(key);
    if (depth == Deepest || !IsNew(parent, seen) || !IsNew(children, seen))
        return true;
    std::vector<TObject> fields = Items(children);
    const auto isUnseen = [&](TObject field) {
        const bool isSeen =
            Key(field, "/Kids").isArray() ? KeepSeenFields(pdf, field, "/Kids", widgets, seen, depth + 1)
            : NameOf(Key(field, "/Subtype")) == "/Widget" ? widgets.contains(field.getObjGen())
                                                          : field.isDictionary();
        if (!isSeen)
            Forget(pdf, field); // the order of calculation refers to it too
        return !isSeen;
    };
    if (std::erase_if(fields, isUnseen) == 0)
        return true;
    parent.replaceKey(key, TObject::newArray(fields));
    return !fields.empty();
}

}

std::vector<TObject> TPageTraces::PlaceOf(const TObject& link) {
    const TObject action = Key(link, "/A");
    TObject place = NameOf(Key(action, "/S")) == "/GoTo" ? Key(action, "/D") : Key(link, "/Dest");
    if (place.isName() || place.isString()) {
        if (!fOutline)
            fOutline = std::make_unique<QPDFOutlineDocumentHelper>(fPdf);
        place = fOutline->resolveNamedDest(place);
    }
    return Items(place.isDictionary() ? place.getKey("/D") : place);
}

TObject TPageTraces::TargetOf(const TObject& link) {
    const std::vector<TObject> place = PlaceOf(link);
    return place.empty() ? TObject::newNull() : place.front();
}

// After the page, `place` only holds numbers and names.
static void LeadTo(const TObject& page, TObject link, std::vector<TObject> place) {
    place.front() = page;
    if (NameOf(Key(Key(link, "/A"), "/S")) == "/GoTo")
        OwnDictionary(link, "/A").replaceKey("/D", TObject::newArray(place));
    else
        link.replaceKey("/Dest", TObject::newArray(place));
}

void TPageTraces::LinkHasCome(TObject link, TPageTraces& source, const TObject& original) {
    std::vector<TObject> place = source.PlaceOf(original);
    if (place.empty() || !place.front().isDictionary() || !link.isDictionary())
        return;
    const TOriginal target{source.fPdf.getUniqueId(), place.front().getObjGen()};
    for (size_t i = 1; i < place.size(); ++i)
        place[i] = place[i].isScalar() ? TObject::parse(place[i].unparseResolved()) : TObject::newNull();
    if (const auto copy = fCopies.find(target); copy != fCopies.end())
        LeadTo(copy->second, link, place);
    else
        fOpenLinks.emplace(target, TOpenLink{link, place});
}

void TPageTraces::PageHasCome(const TObject& page, TPageTraces& source, const TObject& original) {
    fImportedPages.insert(page.getObjGen());
    const TOriginal own{source.fPdf.getUniqueId(), original.getObjGen()};
    fCopies[own] = page;
    const std::vector<TObject> links = Items(Key(page, "/Annots")), there = Items(Key(original, "/Annots"));
    for (size_t i = 0; i < std::min(links.size(), there.size()); ++i)
        LinkHasCome(links[i], source, there[i]);
    const auto [first, last] = fOpenLinks.equal_range(own);
    for (auto open = first; open != last; ++open)
        LeadTo(page, open->second.Link, open->second.Place);
    fOpenLinks.erase(first, last);
}

void TPageTraces::PageWillGo(const TObject& page) {
    LoseContent(page);
    fLostPages.insert(page.getObjGen());
}

void TPageTraces::PageWillChange(const TObject& page) {
    LoseContent(page);
    fRedrawnPages[page.getObjGen()];
}

void TPageTraces::TextWillChange(TObject page) {
    for (const char* copy : {"/PieceInfo", "/Thumb"})
        page.removeKey(copy);
    DropCopies();
}

// Drops the private data of drawing programs and the second description of the form. They contain the texts
// of all pages, and what was filled in.
void TPageTraces::DropCopies() {
    TObject root = fPdf.getRoot();
    root.removeKey("/PieceInfo");
    if (TObject form = Key(root, "/AcroForm"); form.isDictionary())
        form.removeKey("/XFA");
}

void TPageTraces::CleanUp() {
    const bool hasLost = !fLostPages.empty() || !fRedrawnPages.empty();
    if (hasLost)
        ForgetPages();
    if (hasLost || !fImportedPages.empty()) {
        RunFilters(fPdf);
        DropUnusedResources();
        DropUnseenAnnotations();
    }
}

void TPageTraces::LoseContent(TObject page) {
    QPDFPageDocumentHelper(fPdf).pushInheritedAttributesToPage();
    fLostResources.merge(SharedResources(PageWithLooks(page)));
    for (const TObject& annotation : Items(page.getKey("/Annots")))
        if (annotation.isIndirect())
            fLostAnnotations.insert(annotation.getObjGen());
}

void TPageTraces::ForgetPages() {
    TObject root = fPdf.getRoot();
    std::set<QPDFObjGen> seen;
    if (!fLostPages.empty())
        PruneBookmarks(Key(root, "/Outlines"), seen);
    DropCopies();
    for (const QPDFObjGen page : fLostPages)
        fRedrawnPages[page];
    if (root.hasKey("/StructTreeRoot"))
        DropSpokenTexts(fPdf, fRedrawnPages);
    fRedrawnPages.clear();
    fOutline.reset();
    for (const QPDFObjGen page : std::exchange(fLostPages, {}))
        fPdf.replaceObject(page, TObject::newNull());
}

void SetBookmarks(TObject parent, std::vector<TObject> bookmarks) {
    const auto at = [&](size_t i) { return i < bookmarks.size() ? bookmarks[i] : TObject::newNull(); };
    long long visible = 0;
    for (size_t i = 0; i < bookmarks.size(); ++i) {
        bookmarks[i].replaceKey("/Parent", parent);
        bookmarks[i].replaceKey("/Prev", at(i - 1));
        bookmarks[i].replaceKey("/Next", at(i + 1));
        visible += 1 + (long long)(std::clamp(NumberOf(Key(bookmarks[i], "/Count")), 0.0, 1e6));
    }
    parent.replaceKey("/First", at(0));
    parent.replaceKey("/Last", at(bookmarks.size() - 1));
    const bool isClosed = NumberOf(Key(parent, "/Count")) < 0;
    parent.replaceKey("/Count", bookmarks.empty() ? TObject::newNull()
                                                  : TObject::newInteger(isClosed ? -visible : visible));
}

// Removes the bookmarks of lost pages, unless they have others below them.
void TPageTraces::PruneBookmarks(TObject parent, std::set<QPDFObjGen>& seen, int depth) {
    constexpr int Deepest = 50;
    if (depth == Deepest || !Key(parent, "/First").isDictionary())
        return;
    std::vector<TObject> kept;
    for (TObject item = parent.getKey("/First"); item.isDictionary() && seen.insert(item.getObjGen()).second;
         item = item.getKey("/Next")) {
        PruneBookmarks(item, seen, depth + 1);
        if (item.hasKey("/First") || !fLostPages.contains(TargetOf(item).getObjGen()))
            kept.push_back(item);
    }
    SetBookmarks(parent, kept);
}

// Resources that are shared with other pages or the form would keep a deleted page's pictures. Only pages
// that may be concerned are searched, as it takes long to find out what a page uses.
void TPageTraces::DropUnusedResources() {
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

// Drops what was filled in on pages that aren't in this document. A page that occurs twice shares its
// annotations with itself, a field may have widgets on several pages, and a field with one widget here brings
// all its relatives.
void TPageTraces::DropUnseenAnnotations() {
    // Several pages may share one list of annotations, even with the form.
    std::set<QPDFObjGen> onPages, seenLists, seenFields;
    for (TObject page : fPdf.getAllPages())
        if (const TObject annotations = page.getKey("/Annots"); IsNew(annotations, seenLists))
            for (const TObject& annotation : Items(annotations))
                onPages.insert(annotation.getObjGen());
    for (const QPDFObjGen lost : std::exchange(fLostAnnotations, {}))
        if (!onPages.contains(lost))
            fPdf.replaceObject(lost, TObject::newNull());
    if (TObject form = Key(fPdf.getRoot(), "/AcroForm"); Key(form, "/Fields").isArray())
        KeepSeenFields(fPdf, form, "/Fields", onPages, seenFields);
}

}
