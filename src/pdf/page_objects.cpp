// The texts and annotations of a page, one by one.
#include "pdf/pxxPdfiumCore.h"

#include <QLineF>

#include "params/io_params.h"
#include "pdf/nearest_font.h"
#include "pdf/page_space.h"
#include "pdf/pxpdf.h"
#include "pdf/text_blocks.h"

namespace pixolan {

constexpr double PaperMargin = 12; // points that many printers leave free

// Objects

// A copy of the page that shows one block alone tells its text and its box.
std::vector<TPdfObject> TPdfDocument::Objects(int page) {
    // A reference into the page's cache: what is stored in `Objects` and `BlockTexts` below serves
    // later calls.
    TPage& known = Page(page);
    if (known.Objects)
        return *known.Objects;
    const TPdfTextBlocks content(Structure(), page);
    // Texts are kept by the content of their block. When the list of objects is built anew, blocks
    // that haven't changed needn't be opened and read again.
    std::vector<QByteArray> unknown;
    for (const TPdfTextBlock& block : content.Blocks())
        if (!known.BlockTexts.contains(block.Alone))
            unknown.push_back(block.Alone);
    if (!unknown.empty()) {
        // Variant i shows `unknown[i]` alone, so the order of the two must stay the same.
        const auto variants =
            Engine<IPdfDisplayEngine>().Open(Structure().WriteVariants(page, unknown, true), {});
        // Should there be fewer pages than blocks, the rest get no entry. Their text is then read
        // as empty, and they are left out of the objects.
        for (int i = 0; i < std::min(variants->PageCount(), int(unknown.size())); ++i)
            known.BlockTexts.insert(unknown[size_t(i)], variants->Text(i));
    }
    std::vector<TPdfObject> objects;
    for (size_t i = 0; i < content.Blocks().size(); ++i) {
        const TPdfTextBlock& block = content.Blocks()[i];
        const TPdfText text = InPagePoints(page, known.BlockTexts.value(block.Alone));
        TPdfObject object;
        object.fDocument = this;
        object.fPage = page;
        // This is the index among all blocks, not among the objects. If the second of three blocks
        // is blank, the two objects have the indexes 0 and 2.
        object.fBlock = i;
        object.fText = text.Text;
        for (const QRectF& box : text.Boxes)
            object.fBounds |= box;
        object.fStyle = block.Style;
        object.fHasOneStyle = block.HasOneStyle;
        // From here on the baseline is in page points, like the bounds, while that of the block is
        // in user space.
        object.fStyle.Baseline *= UserToPage(page);
        if (!object.fBounds.isEmpty() && !object.fText.trimmed().isEmpty())
            objects.push_back(std::move(object));
    }
    return *(known.Objects = std::move(objects));
}

// The baseline's matrix may scale the text, so the size is the length of a mapped vertical line:
// size 12 under a scale of 2 gives 24. A rotation doesn't change it.
double TPdfObject::FontSize() const {
    return fStyle.Baseline.map(QLineF(0, 0, 0, fStyle.Size)).length();
}

TFont TPdfObject::GetTextFont() const {
    TFont font = NearestFont(fStyle);
    // A smaller size would round to 1 or 0, so the font keeps the one it has. Sizes above 4000 are
    // cut off.
    if (FontSize() >= 2)
        font.SetSize(RoundCoordinate(std::min(FontSize(), 4000.0)));
    return font;
}

TDRect TPdfObject::GetBoundsEx() const {
    return ToDRect(fBounds);
}

void TPdfObject::SetText(const QString& text) const {
    const TFont font = GetTextFont();
    // Its start is the origin of the text, and its angle the direction of writing.
    const QLineF baseline = fStyle.Baseline.map(QLineF(0, 0, 1, 0));
    // Over the page's edge, words would be neither seen nor printed.
    const QTransform line = QTransform::fromTranslate(baseline.x1(), baseline.y1()).rotate(-baseline.angle());
    // The page's right edge as seen along the baseline. On a page 600 wide, level text that starts
    // at 100 has 500 to the edge and 488 after the margin.
    const double room = line.inverted().mapRect(QRectF({}, fDocument->PageSize(fPage))).right() - PaperMargin;
    fDocument->DrawOnPage(fPage, [&](TPXPDFBuilder& builder) {
        // The blocks are read again from the document that is being changed. `fBlock` fits as long
        // as the page has the same blocks as when `Objects` listed them.
        const TPdfTextBlocks content(builder.Document(), fPage);
        builder.Document().SetContent(fPage, content.Without(content.Blocks().at(fBlock)));
        // Text that starts within the margin or beyond would have no room or less than none, so it
        // gets at least the width of one font size.
        builder.AddTextOnBaseline({baseline.x1(), baseline.y1()}, std::max(room, FontSize()),
                                  {text, font, FontSize(), baseline.angle()});
    });
}

void TPdfObject::SetBounds(const TDRect& bounds) const {
    const QTransform toPage = fDocument->UserToPage(fPage);
    // Matrices apply from left to right: from user space to the page, from the old box onto the
    // new one, and back to user space.
    const QTransform change = toPage * RectOnto(fBounds, ToQRect(bounds)) * toPage.inverted();
    // A box without width or height would flatten the text for good, as no later change could undo
    // it.
    if (!change.isInvertible())
        return;
    fDocument->Change(fPage, [&](IPdfStructure& structure) {
        const TPdfTextBlocks content(structure, fPage);
        structure.SetContent(fPage, content.WithTransformed(content.Blocks().at(fBlock), change));
    });
}

void TPdfObject::Remove() const {
    // An empty text takes the block out and puts nothing visible in its place.
    SetText({});
}

// Annotations

std::vector<TPdfAnnotation> TPdfDocument::Annotations(int page) {
    std::optional<std::vector<TPdfAnnotation>>& known = Page(page).Annotations;
    if (known)
        return *known;
    std::vector<TPdfAnnotation> all;
    for (const TPdfAnnotationData& data : Structure().Annotations(page)) {
        TPdfAnnotation& annotation = all.emplace_back();
        annotation.fDocument = this;
        annotation.fPage = page;
        // The position in the structure's own list, by which the changes below address the
        // annotation. The first one gets 0.
        annotation.fIndex = int(all.size()) - 1;
        annotation.fData = data;
        // `Box` is kept in page points, unlike the one in the structure, so whatever is written
        // back has to be mapped to user space first.
        annotation.fData.Box = UserToPage(page).mapRect(data.Box);
    }
    return *(known = std::move(all));
}

void TPdfDocument::AddStamp(int page, const TDRect& bounds, const TPXBitmap& picture,
                            TPXPdfPageRotation viewRotation) {
    // At least one pixel each way, so that even an empty box gets a page to draw on.
    const QSize upright = TurnedSize(viewRotation, ToQRect(bounds).size()).toSize().expandedTo({1, 1});
    const TSize size{upright.width(), upright.height()};
    TIOParams lossless;
    lossless.PDF_Compression = ioPDF_LZW;
    TPXPDFBuilder look;
    look.AddPage(size);
    look.AddImage({0, 0, double(size.Width), double(size.Height)}, picture, 0, 1, lossless);
    look.FinishPage();
    const QRectF box = UserToPage(page).inverted().mapRect(ToQRect(bounds));
    // Both rotations count quarter turns, so a page turned once in a view turned once gives 180
    // degrees.
    const QTransform turn = QTransform().rotate(90 * (GetPageRotation(page) + viewRotation));
    // The new stamp comes after the existing ones: with three annotations its index is 3. It has
    // to be counted before the stamp is added.
    const int index = int(Annotations(page).size());
    Change(page, [&](IPdfStructure& structure) {
        structure.AddStamp(page, box);
        structure.SetAnnotationText(page, index, {}, &look.Document(), turn);
    });
}

TPdfAnnotationType TPdfAnnotation::AnnotType() const {
    constexpr std::pair<const char*, TPdfAnnotationType> Types[] = {
        {"/Text", patText},   {"/Link", patLink},   {"/FreeText", patFreeText},
        {"/Stamp", patStamp}, {"/Popup", patPopup}, {"/Widget", patWidget}};
    for (const auto& [name, type] : Types)
        if (fData.Subtype == name)
            return type;
    return patOther;
}

TDRect TPdfAnnotation::GetBounds() const {
    return ToDRect(fData.Box);
}

// Free text is what its appearance shows, so that is drawn anew.
void TPdfAnnotation::SetText(const QString& text) const {
    // Stays empty for other types, for which no new appearance is passed on.
    std::optional<TPXPDFBuilder> look;
    if (AnnotType() == patFreeText) {
        const QSize size = fData.Box.size().toSize();
        TFont font;
        font.SetName(QStringLiteral("Arial"));
        look.emplace().AddPage({size.width(), size.height()});
        look->AddText(TRect{2, 2, size.width() - 2, size.height() - 2}, {text, font, 11});
        look->FinishPage();
    }
    const QTransform turn = QTransform().rotate(90 * fDocument->GetPageRotation(fPage));
    fDocument->Change(fPage, [&](IPdfStructure& structure) {
        structure.SetAnnotationText(fPage, fIndex, text, look ? &look->Document() : nullptr, turn);
    });
}

void TPdfAnnotation::SetBounds(const TDRect& bounds) const {
    const QTransform toUser = fDocument->UserToPage(fPage).inverted();
    // Both boxes go to user space before they are compared, since the structure knows nothing of
    // page points.
    const QTransform change = RectOnto(toUser.mapRect(fData.Box), toUser.mapRect(ToQRect(bounds)));
    fDocument->Change(
        fPage, [&](IPdfStructure& structure) { structure.TransformAnnotation(fPage, fIndex, change); });
}

void TPdfAnnotation::Remove() const {
    fDocument->Change(fPage, [&](IPdfStructure& structure) { structure.RemoveAnnotation(fPage, fIndex); });
}

}
