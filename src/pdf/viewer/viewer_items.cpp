// The objects and annotations of the current page. The selected item is framed by the view's own selection,
// which the user can move and resize as usual. The item follows when the mouse is released.
#include "foundation/geometry/rectangles.h"
#include "pdf/document/page_space.h"
#include "pdf/pdf_viewer.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

template <typename T>
std::optional<T> ItemOf(const std::vector<T>& items, int index) {
    // The index must not be negative, which ObjectOf and AnnotationOf ensure. An index past the
    // end, as after a deletion, gives nothing.
    return index < std::ssize(items) ? std::optional(items[size_t(index)]) : std::nullopt;
}

// For the user, links and form fields are part of the page, and a pop-up belongs to its note.
bool CanBePicked(const TPdfAnnotation& annotation) {
    const TPdfAnnotationType type = annotation.AnnotType();
    return type != patLink && type != patPopup && type != patWidget;
}

}

// An item's number is its position in the list of the current page plus the first number of its
// kind. It loses its meaning when the page or the list changes, so the item is looked up anew each
// time.
std::optional<TPdfObject> TPXPdfViewer::ObjectOf(int item) {
    if (!DocValid() || item < FirstPdfObject || item >= FirstPdfAnnotation)
        return std::nullopt;
    return ItemOf(fDocument->Objects(fPageIndex), item - FirstPdfObject);
}

std::optional<TPdfAnnotation> TPXPdfViewer::AnnotationOf(int item) {
    if (!DocValid() || item < FirstPdfAnnotation)
        return std::nullopt;
    return ItemOf(fDocument->Annotations(fPageIndex), item - FirstPdfAnnotation);
}

// In page points. The number ranges of objects and annotations don't overlap, so at most one of
// the two lookups succeeds.
std::optional<QRectF> TPXPdfViewer::BoundsOf(int item) {
    if (const auto object = ObjectOf(item))
        return ToQRect(object->GetBoundsEx());
    const auto annotation = AnnotationOf(item);
    return annotation ? std::optional(ToQRect(annotation->GetBounds())) : std::nullopt;
}

// Selecting

bool TPXPdfViewer::PicksItems() const {
    // The product is the set of modes that both sides have in common, so one of the two is enough.
    return !(fParent.MouseInteractGeneral() * TPXMouseInteract{miPdfSelectObject, miPdfSelectAnnotation})
                .IsEmpty();
}

// Returns an item that covers the others, else the smallest one at this point, as a large one would hide
// those inside it.
int TPXPdfViewer::ItemAt(TPoint client) {
    const QPointF point = ScreenToPage(fPageIndex, client);
    int found = -1;
    // The worst possible rank, so that the first item at this point replaces it.
    std::pair best(true, double(INFINITY));
    const auto offer = [&](int item, const TDRect& bounds, bool covers) {
        // False sorts before true, so covering decides first and the area second. A covering
        // annotation of 20000 square points beats a word of 300, but among items that don't cover,
        // 300 beats 5000. With equal ranks the later one in the list wins.
        const std::pair rank(!covers, bounds.Width() * bounds.Height());
        // The two points around the box make thin lines, whose box may have no height at all,
        // possible to hit.
        if (ToQRect(bounds).adjusted(-2, -2, 2, 2).contains(point) && rank <= best) {
            found = item;
            best = rank;
        }
    };
    if (int item = FirstPdfObject; fParent.MouseInteractGeneral().Has(miPdfSelectObject))
        for (const TPdfObject& object : fDocument->Objects(fPageIndex))
            offer(item++, object.GetBoundsEx(), false);
    // The count includes annotations that can't be picked, because the number must match the
    // position that AnnotationOf looks up.
    if (int item = FirstPdfAnnotation; fParent.MouseInteractGeneral().Has(miPdfSelectAnnotation))
        for (const TPdfAnnotation& annotation : fDocument->Annotations(fPageIndex))
            if (const int current = item++; CanBePicked(annotation))
                offer(current, annotation.GetBounds(), annotation.CoversText());
    return found;
}

// If there is no such item, the view's selection is removed, whatever it was for.
void TPXPdfViewer::FrameItem(int item) {
    // Reset first, so that each early return below leaves no item selected.
    fItem = -1;
    if (!fEnabled || !DocValid())
        return;
    if (fParent.Selected())
        fParent.Deselect();
    const std::optional<QRectF> bounds = BoundsOf(item);
    if (!bounds)
        return;
    // Rounded outwards, so that the frame encloses the whole item: 10.2 to 19.6 becomes 10 to 20.
    const QRect box = PageToPixels().mapRect(*bounds).toAlignedRect();
    // The box is in unzoomed pixels of the page, so the view must read it as such whatever base is
    // set. The old base returns at the end of the scope.
    const TControlScope base = fParent.Temporarily(fParent.SelectionBase, pxsbBitmap);
    fParent.Select(Bounds(box.left(), box.top(), box.width(), box.height()));
    // Read back from the view, not taken from the box, since SelectionEdited compares with it to
    // tell whether the user has changed the frame.
    fItemRect = RectangleToRect(fParent.SelectedRect());
    fItem = fParent.Selected() ? item : -1;
}

void TPXPdfViewer::SelectItem(int item) {
    // Text and a framed item aren't selected together, as copying has to know which one is meant.
    SelectText({}, {});
    FrameItem(item);
    // Nothing is reported when the frame was only removed, as both numbers are negative then.
    if (SelectedObject() >= 0)
        DoUserInteraction(pxiPDFObjectSelected, SelectedObject());
    else if (SelectedAnnotation() >= 0)
        DoUserInteraction(pxiPDFAnnotationSelected, SelectedAnnotation());
}

bool TPXPdfViewer::IsSelectedItemLocked() {
    const auto annotation = AnnotationOf(fItem);
    return annotation && annotation->Locked();
}

// Changing

void TPXPdfViewer::SelectionEdited() {
    if (!fParent.Selected())
        fItem = -1;
    else if (fItem < 0)
        SelectText({}, {}); // only the latest selection is copied
    const TRect now = RectangleToRect(fParent.SelectedRect());
    const std::optional<QRectF> bounds = BoundsOf(fItem);
    // Stops for a plain region, which has no item, and for a frame that is still where FrameItem
    // put it.
    if (!bounds || now == fItemRect)
        return;
    // Needed to the end, while FrameItem below resets fItem.
    const int item = fItem;
    // A move keeps both lengths, so a difference in either one means that the item was resized.
    const bool sized = now.Width() != fItemRect.Width() || now.Height() != fItemRect.Height();
    // Goes from page points to pixels, from the old frame onto the new one, and back. At 144 DPI a
    // frame dragged 50 pixels moves its item by 25 points on an unturned page. The change is
    // applied to the exact bounds, so the rounding of the frame doesn't make the item grow with
    // each drag.
    const QTransform change =
        PageToPixels() * RectOnto(fItemRect.ToQt(), now.ToQt()) * PageToPixels().inverted();
    if (const auto object = ObjectOf(item)) {
        object->SetBounds(ToDRect(change.mapRect(*bounds)));
    } else {
        AnnotationOf(item)->SetBounds(ToDRect(change.mapRect(*bounds)));
        fPastedUpon.insert(fDocument->PageNumber(fPageIndex)); // a pasted picture may now hide something else
    }
    // Renews fItemRect. With the old one, the next call would apply the same change again.
    FrameItem(item);
    if (item < FirstPdfAnnotation)
        DoUserInteraction(sized ? pxiPDFObjectSized : pxiPDFObjectMoved, item - FirstPdfObject);
    else
        DoUserInteraction(sized ? pxiPDFAnnotationSized : pxiPDFAnnotationMoved, item - FirstPdfAnnotation);
}

// Editable are objects whose text has a single style, text notes and free text. For anything else
// there is nothing to edit.
std::optional<TPXViewDocument::TItemText> TPXPdfViewer::ItemText(int item) {
    TItemText edited;
    if (const auto object = ObjectOf(item); object && object->HasOneStyle()) {
        edited = {object->GetText(), object->GetTextFont(), {}};
    } else if (const auto note = AnnotationOf(item);
               note && (note->AnnotType() == patText || note->AnnotType() == patFreeText)) {
        edited.Text = note->GetText();
        if (note->AnnotType() == patFreeText)
            edited.Font = note->GetTextFont();
    } else {
        return std::nullopt;
    }
    // The height is scaled from 96 DPI to the page's resolution and then by the zoom: -16 at 144
    // DPI and 200 % becomes -48.
    const double height = edited.Font.Height() * fSettings.DPI / 96.0 * fParent.ZoomY() / 100;
    // The height stays negative, so -6 is the smallest and -4000 the largest size.
    edited.Font.SetHeight(RoundCoordinate(std::clamp(height, -4000.0, -6.0)));
    // The item was found above, so its bounds exist.
    edited.ClientBox = ToDRect(PageToScreen(fPageIndex).mapRect(*BoundsOf(item))).ToRect();
    return edited;
}

void TPXPdfViewer::SetItemText(int item, const QString& text) {
    if (const auto object = ObjectOf(item))
        object->SetText(text);
    else if (const auto annotation = AnnotationOf(item))
        annotation->SetText(text);
}

}
