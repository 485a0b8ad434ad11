#include "platform/adapters/pdf_structure/page_traces.h"

#include <algorithm>
#include <map>

#include <qpdf/QPDFPageDocumentHelper.hh>
#include <qpdf/QPDFPageObjectHelper.hh>

namespace pixolan {

namespace {

// The page, and the forms that its annotations look like.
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

// What other pages may have as well: dictionaries, pictures and forms, also within forms.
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

// False when none of those under `key` is left.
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
            Forget(pdf, field); // the order of calculation names it too
        return !isSeen;
    };
    if (std::erase_if(fields, isUnseen) == 0)
        return true;
    parent.replaceKey(key, TObject::newArray(fields));
    return !fields.empty();
}

// What is read aloud in place of the pages: also of a figure or a chapter that has only a part there.
void DropSpokenTexts(QPDF& pdf, const std::set<QPDFObjGen>& pages) {
    std::set<QPDFObjGen> done;
    const auto isThere = [&](const TObject& part) { return pages.contains(Key(part, "/Pg").getObjGen()); };
    std::map<QPDFObjGen, bool> shared; // lists of parts
    const auto hasPartThere = [&](const TObject& parts) {
        const auto [known, isNew] = shared.try_emplace(parts.getObjGen());
        if (isNew || !parts.isIndirect())
            known->second = isThere(parts) || std::ranges::any_of(Items(parts), isThere);
        return known->second;
    };
    for (const TObject& object : pdf.getAllObjects()) {
        if (!isThere(object) && !hasPartThere(Key(object, "/K")))
            continue;
        for (TObject element = object; element.isDictionary() && done.insert(element.getObjGen()).second;
             element = element.getKey("/P"))
            for (const char* key : {"/ActualText", "/Alt", "/E", "/T"})
                element.removeKey(key);
    }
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

void TPageTraces::PageHasCome(const TObject& page, TPageTraces& source, const TObject& original) {
    fImportedPages.insert(page.getObjGen());
    const auto lead = [](TOpenLink& open, const TObject& copy) {
        open.Place.front() = copy;
        if (NameOf(Key(Key(open.Link, "/A"), "/S")) == "/GoTo")
            OwnDictionary(open.Link, "/A").replaceKey("/D", TObject::newArray(open.Place));
        else
            open.Link.replaceKey("/Dest", TObject::newArray(open.Place));
    };
    const TOriginal own{source.fPdf.getUniqueId(), original.getObjGen()};
    fCopies[own] = page;
    std::vector<TObject> links = Items(Key(page, "/Annots")), there = Items(Key(original, "/Annots"));
    for (size_t i = 0; i < std::min(links.size(), there.size()); ++i) {
        TOpenLink open{links[i], source.PlaceOf(there[i])};
        if (open.Place.empty() || !open.Place.front().isDictionary() || !open.Link.isDictionary())
            continue;
        const TOriginal target{own.first, open.Place.front().getObjGen()};
        for (size_t k = 1; k < open.Place.size(); ++k)
            open.Place[k] = open.Place[k].isScalar() ? TObject::parse(open.Place[k].unparseResolved())
                                                     : TObject::newNull();
        if (const auto copy = fCopies.find(target); copy != fCopies.end())
            lead(open, copy->second);
        else
            fOpenLinks.emplace(target, std::move(open));
    }
    const auto [first, last] = fOpenLinks.equal_range(own);
    for (auto open = first; open != last; ++open)
        lead(open->second, page);
    fOpenLinks.erase(first, last);
}

void TPageTraces::PageWillGo(const TObject& page) {
    LoseContent(page);
    fLostPages.insert(page.getObjGen());
}

void TPageTraces::PageWillChange(const TObject& page) {
    LoseContent(page);
    fRedrawnPages.insert(page.getObjGen());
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
    // The other description of a form has the texts of all pages, and what was filled in.
    if (TObject form = Key(root, "/AcroForm"); form.isDictionary())
        form.removeKey("/XFA");
    fRedrawnPages.insert(fLostPages.begin(), fLostPages.end());
    if (root.hasKey("/StructTreeRoot"))
        DropSpokenTexts(fPdf, fRedrawnPages);
    fRedrawnPages.clear();
    fOutline.reset();
    for (const QPDFObjGen page : std::exchange(fLostPages, {}))
        fPdf.replaceObject(page, TObject::newNull());
}

// Takes out those of lost pages, unless others stand below them. Returns how many can be seen below
// `parent`.
int TPageTraces::PruneBookmarks(TObject parent, std::set<QPDFObjGen>& seen, int depth) {
    constexpr int Deepest = 50;
    if (depth == Deepest || !Key(parent, "/First").isDictionary())
        return 0;
    std::vector<TObject> kept;
    int visible = 0;
    for (TObject item = parent.getKey("/First"); item.isDictionary() && seen.insert(item.getObjGen()).second;
         item = item.getKey("/Next")) {
        const int below = PruneBookmarks(item, seen, depth + 1);
        if (!item.hasKey("/First") && fLostPages.contains(TargetOf(item).getObjGen()))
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
    parent.replaceKey("/Count",
                      kept.empty() ? TObject::newNull() : TObject::newInteger(isClosed ? -visible : visible));
    return visible;
}

// Pages and the form may have resources in common, which would keep a deleted page's pictures. To find
// out what a page uses takes long.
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

// What was filled in on pages that aren't here. A page that stands twice shares its annotations with
// itself, a field may have widgets on several pages, and one with a page here brings its whole family.
void TPageTraces::DropUnseenAnnotations() {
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
        KeepSeenFields(fPdf, form, "/Fields", onPages, seenFields);
}

}
