// The texts and annotations of a page, one by one.
#include "pdf/pxxPdfiumCore.h"

#include <cmath>

#include <QLineF>

#include "params/io_params.h"
#include "pdf/document/nearest_font.h"
#include "pdf/document/page_space.h"
#include "pdf/files/image_coding.h"
#include "pdf/parts/content_state.h"
#include "pdf/parts/text_blocks.h"
#include "pdf/pxpdf.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

constexpr double PaperMargin = 12; // points that many printers leave free

// Objects

// The text and the box of each block come from a copy of the page that shows only this block.
std::vector<TPdfObject> TPdfDocument::Objects(int page) {
    // Both the finished list and the texts of single blocks are cached here. The texts are found
    // by the content of their block, so unchanged blocks needn't be read again when the list is
    // rebuilt.
    TPage& known = Page(page);
    if (known.Objects)
        return *known.Objects;
    const TPdfTextBlocks content(Structure(), page);
    // These point into `content`, which must stay alive and unchanged while they are in use.
    std::vector<const TPdfTextBlock*> unknown;
    for (const TPdfTextBlock& block : content.Blocks())
        if (!known.BlockTexts.contains(block.Alone))
            unknown.push_back(&block);
    if (!unknown.empty()) {
        const QString shown = PageText(page).Text;
        const bool isFromRight = known.IsFromRight;
        // The engine may mistake the letters of a single line for lines that follow each other down the page.
        // Below the page it treats every line as level, so each text is turned level there.
        const QTransform toSource = known.Areas.FromUser[0];
        // `QRectF` calls the larger y its bottom, which is the upper edge here.
        const double top = toSource.mapRect(Structure().Frame(page).Box).bottom(); // y runs upwards
        // Moves the start of the line to the origin, turns the line level and puts it back at the
        // same x, but lower by the height of `top`. With `top` at 800, a line that starts at (100,
        // 700) goes to (100, -100).
        const auto place = [&](const TPdfTextBlock& block) {
            const QTransform line = block.Style.Baseline * toSource;
            return QTransform::fromTranslate(-line.dx(), -line.dy()) *
                   QTransform().rotateRadians(-std::atan2(line.m12(), line.m11())) *
                   QTransform::fromTranslate(line.dx(), line.dy() - top);
        };
        std::vector<QByteArray> contents;
        // `place` works in the source's space but `cm` in user space, hence the matrices around
        // it. The `cm` must precede the block's content to apply to all of it.
        for (const TPdfTextBlock* block : unknown)
            contents.push_back(ToOperands(toSource * place(*block) * toSource.inverted(), 5) + "cm\n" +
                               block->Alone);
        const auto variants = Engine<IPdfDisplayEngine>().Open(
            Structure().WriteVariants(page, contents, toSource, isFromRight), {});
        const QTransform toReading = SourceToReading(page);
        // Variant i belongs to `unknown[i]`. Blocks without a page get no entry and count as empty
        // below.
        for (int i = 0; i < std::min(variants->PageCount(), int(unknown.size())); ++i) {
            TPdfText text = isFromRight
                                ? ReadWithStandIns(*variants, i, int(unknown.size()), toReading, shown).first
                                : variants->Text(i, toReading);
            const TPdfTextBlock& block = *unknown[size_t(i)];
            // The boxes were found where the text had been moved to. The inverse takes them back
            // to where the block is on the page; for slanted text the result is the upright box
            // around it.
            for (QRectF& box : text.Boxes)
                box = place(block).inverted().mapRect(box);
            // Stored in page points, so entries are used below without conversion.
            known.BlockTexts.insert(block.Alone, InPagePoints(page, text));
        }
    }
    std::vector<TPdfObject> objects;
    for (size_t i = 0; i < content.Blocks().size(); ++i) {
        const TPdfTextBlock& block = content.Blocks()[i];
        const TPdfText text = known.BlockTexts.value(block.Alone);
        TPdfObject object;
        object.fDocument = this;
        object.fPage = page;
        // Counts all blocks, including those that are left out below. If the second of three is
        // blank, the objects have the indexes 0 and 2.
        object.fBlock = i;
        object.fText = text.Text;
        for (const QRectF& box : text.Boxes)
            object.fBounds |= box;
        object.fStyle = block.Style;
        object.fHasOneStyle = block.HasOneStyle;
        // The block's baseline is in user space, that of the object in page points.
        object.fStyle.Baseline *= UserToPage(page);
        // Blocks without visible text, such as lone blanks, offer nothing to select or edit.
        if (!object.fBounds.isEmpty() && !object.fText.trimmed().isEmpty())
            objects.push_back(std::move(object));
    }
    return *(known.Objects = std::move(objects));
}

double TPdfObject::FontSize() const {
    // Measured after the mapping, because the matrix may scale: size 12 under a scale of 2 gives
    // 24.
    return fStyle.Baseline.map(QLineF(0, 0, 0, fStyle.Size)).length();
}

TFont TPdfObject::GetTextFont() const {
    TFont font = NearestFont(fStyle);
    // Smaller sizes would round to 1 or 0, so the font keeps its own.
    if (FontSize() >= 2)
        font.SetSize(RoundCoordinate(std::min(FontSize(), 4000.0)));
    return font;
}

TDRect TPdfObject::GetBoundsEx() const {
    return ToDRect(fBounds);
}

void TPdfObject::SetText(const QString& text) const {
    const TFont font = GetTextFont();
    const QLineF baseline = fStyle.Baseline.map(QLineF(0, 0, 1, 0));
    // `QLineF` counts angles against the clock and `QTransform` with it where y runs down, hence
    // the minus.
    const QTransform line = QTransform::fromTranslate(baseline.x1(), baseline.y1()).rotate(-baseline.angle());
    // The page in the line's own coordinates: x runs along the baseline and is 0 where the old
    // text starts.
    const QRectF paper = line.inverted().mapRect(QRectF({}, fDocument->PageSize(fPage)));
    double start = 0;
    // When the direction changes, or the text runs from the left, the new text starts where the
    // old one did.
    if (fText.isRightToLeft() && text.isRightToLeft()) { // it begins at the right end
        constexpr int LaidOutAt = 100;                   // fonts have sizes in whole pixels
        TFont measured = font;
        measured.SetHeight(-LaidOutAt);
        // A width of 500 at the size of 100 makes 60 at font size 12.
        const double width = TTextLayout(text, ToQFont(measured)).Size().width() * FontSize() / LaidOutAt;
        // Keeps the right end in place: if the old text ended at 300 and the new one is 60 wide,
        // it starts at 240. A longer text grows to the left, but not into the margin.
        start = std::max(line.inverted().mapRect(fBounds).right() - width, paper.left() + PaperMargin);
    }
    // Words beyond the page's edge would be neither visible nor printed.
    const double room = paper.right() - PaperMargin - start;
    const QPointF place = line.map(QPointF(start, 0));
    fDocument->DrawOnPage(fPage, [&](TPXPDFBuilder& builder) {
        const TPdfTextBlocks content(builder.Document(), fPage);
        // The old block has to go before the new text is added, as `fBlock` refers to the blocks
        // as they were.
        builder.Document().SetContent(fPage, content.Without(content.Blocks().at(fBlock)));
        // At least one font size wide, even if the text starts within the margin or beyond the
        // edge.
        builder.AddTextOnBaseline({place.x(), place.y()}, std::max(room, FontSize()),
                                  {text, font, FontSize(), baseline.angle()});
    });
}

void TPdfObject::SetBounds(const TDRect& bounds) const {
    const QTransform toPage = fDocument->UserToPage(fPage);
    // Read from left to right: user space to page, old box onto new box, page back to user space.
    const QTransform change = toPage * RectOnto(fBounds, ToQRect(bounds)) * toPage.inverted();
    // A box without width or height would flatten the text, and no later change could bring it
    // back.
    if (!change.isInvertible())
        return;
    fDocument->Change(fPage, [&](IPdfStructure& structure) {
        const TPdfTextBlocks content(structure, fPage);
        structure.SetContent(fPage, content.WithTransformed(content.Blocks().at(fBlock), change));
    });
}

void TPdfObject::Remove() const {
    // Takes the block out, as for any new text, and adds an empty one.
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
        // The position in the structure's list, by which later changes address the annotation.
        annotation.fIndex = int(all.size()) - 1;
        annotation.fData = data;
        // In page points from here on; the structure itself keeps user space.
        annotation.fData.Box = UserToPage(page).mapRect(data.Box);
    }
    return *(known = std::move(all));
}

void TPdfDocument::AddStamp(int page, const TDRect& bounds, const TPXBitmap& picture,
                            TPXPdfPageRotation viewRotation) {
    // The look is drawn upright and turned later by `quarters`, so it needs the size of the box as
    // seen before turning, and at least one pixel each way.
    const QSize upright = TurnedSize(viewRotation, ToQRect(bounds).size()).toSize().expandedTo({1, 1});
    const TSize size{upright.width(), upright.height()};
    TIOParams lossless;
    lossless.PDF_Compression = DeflatedPdfImage;
    TPXPDFBuilder look;
    look.AddPage(size);
    look.AddImage({0, 0, double(size.Width), double(size.Height)}, picture, 0, 1, lossless);
    look.FinishPage();
    const QRectF box = UserToPage(page).inverted().mapRect(ToQRect(bounds));
    // The stamp is added behind the existing annotations: with three of them its index is 3. So
    // they are counted before the change.
    const int index = int(Annotations(page).size()), quarters = GetPageRotation(page) + viewRotation;
    Change(page, [&](IPdfStructure& structure) {
        structure.AddAnnotation(page, {.Subtype = "/Stamp", .Box = box});
        structure.SetAnnotationLook(page, index, look.Document(), box, quarters);
    });
}

void TPdfDocument::AddFreeText(int page, QPointF corner, const QString& text, double fontSize,
                               TPXPdfPageRotation viewRotation) {
    TPdfAnnotation added;
    added.fDocument = this;
    added.fPage = page;
    added.fIndex = int(Annotations(page).size());
    // The box has no size yet. `WriteText` makes it grow from the corner, which is in page points.
    // The rotations add up modulo 4: 3 and 2 quarters make 1.
    added.fData = {.Subtype = "/FreeText",
                   .Box = {corner, QSizeF(0, 0)},
                   .Style = {.Size = fontSize},
                   .Quarters = (GetPageRotation(page) + viewRotation) % 4};
    Change(page, [&](IPdfStructure& structure) {
        // The annotation must exist before `WriteText` addresses it by its index. Both happen
        // within one change.
        structure.AddAnnotation(page, added.fData);
        added.WriteText(structure, text);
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

bool TPdfAnnotation::CoversText() const {
    const TPdfAnnotationType type = AnnotType();
    return type == patStamp || type == patText || type == patFreeText;
}

double TPdfAnnotation::FontSize() const {
    // Without a size of its own the text gets 12. Others are limited to 1 to 1000, which also
    // keeps `scale` in `WriteText` above zero.
    return fData.Style.Size > 0 ? std::clamp(fData.Style.Size, 1.0, 1000.0) : 12;
}

TFont TPdfAnnotation::GetTextFont() const {
    TFont font = NearestFont(fData.Style);
    font.SetSize(RoundCoordinate(FontSize()));
    return font;
}

void TPdfAnnotation::SetText(const QString& text) const {
    fDocument->Change(fPage, [&](IPdfStructure& structure) { WriteText(structure, text); });
}

// Free text is displayed by its appearance, which is drawn again here. The box grows until the whole text
// fits.
void TPdfAnnotation::WriteText(IPdfStructure& structure, const QString& text) const {
    // The text is stored for every type, but the look is redrawn for free text alone.
    structure.SetAnnotationText(fPage, fIndex, text);
    if (AnnotType() != patFreeText)
        return;
    constexpr int LaidOutAt = 100; // fonts have sizes in whole pixels
    const double line = std::clamp(fData.LineWidth, 0.0, 100.0), margin = 1 + line;
    // Converts from the layout to the page: 0.12 at font size 12.
    const double fontSize = FontSize(), scale = fontSize / LaidOutAt;
    TFont font = NearestFont(fData.Style);
    font.SetHeight(-LaidOutAt);
    // Takes the width in points and lays out at the size of 100. A width of 0 means no wrapping.
    const auto laidOut = [&](const QString& words, double width) {
        return TTextLayout(words, ToQFont(font), width / scale);
    };

    // The page turned so that the annotation's text reads level. Box, wrapping and growth are all
    // worked out in this space and mapped back at the end.
    const TPdfPageFrame upright{structure.Frame(fPage).Box, fData.Quarters};
    const QTransform toUpright = fDocument->UserToPage(fPage).inverted() * pixolan::UserToPage(upright);
    QRectF box = toUpright.mapRect(fData.Box);
    // If the old text was wrapped by its box, so is the new one. Otherwise its lines may extend to the edge
    // of the page.
    const bool wasBroken = laidOut(fData.Text, 0).Size().width() * scale > box.width();
    const double edge = TurnedSize(upright.Quarters, upright.Box.size()).width() - PaperMargin;
    // With the edge at 588, a box from 100 to 150 and font size 12, unbroken text may use 488.
    // Near the edge it still gets the old width or three font sizes, whichever is more.
    const double room = wasBroken ? box.width() : std::max({edge - box.left(), box.width(), 3 * fontSize});
    const TTextLayout lines = laidOut(text, room - 2 * margin);
    const QSizeF needed = lines.Size() * scale + QSizeF(2 * margin, 2 * margin);
    // The box never shrinks by more than rounding. If the text needs 70.2 by 14.1 and the box is
    // 50 by 20, the new size is 71 by 20. Rounding up keeps the last letters from being cut off.
    const QSize size =
        box.size().toSize().expandedTo({int(std::ceil(needed.width())), int(std::ceil(needed.height()))});
    // The top left corner stays, so the box grows to the right and downwards as the text is read.
    box.setSize(size);

    TPXPDFBuilder look;
    look.AddPage({size.width(), size.height()});
    QPainterPath frame;
    // A stroke lies half on each side of its path, so the path is moved inwards by half the width
    // to stay within the look.
    frame.addRect(QRectF({}, size).adjusted(line / 2, line / 2, -line / 2, -line / 2));
    look.AddPath(frame, {.LineColor = font.Color(),
                         .LineWidth = line,
                         .FillColor = fData.BackColor ? FromQRgb(*fData.BackColor) : clNone});
    // The lines are passed as they were broken for measuring, so that they match the box.
    look.AddText(TDPoint{margin, margin}, {lines.Lines(), font, fontSize});
    look.FinishPage();
    const QRectF inUserSpace = pixolan::UserToPage(upright).inverted().mapRect(box);
    structure.SetAnnotationLook(fPage, fIndex, look.Document(), inUserSpace, upright.Quarters);
}

void TPdfAnnotation::SetBounds(const TDRect& bounds) const {
    const QTransform toUser = fDocument->UserToPage(fPage).inverted();
    // The structure works in user space, so both boxes are mapped there before the change between
    // them is derived.
    const QTransform change = RectOnto(toUser.mapRect(fData.Box), toUser.mapRect(ToQRect(bounds)));
    fDocument->Change(
        fPage, [&](IPdfStructure& structure) { structure.TransformAnnotation(fPage, fIndex, change); });
}

void TPdfAnnotation::Remove() const {
    fDocument->Change(fPage, [&](IPdfStructure& structure) { structure.RemoveAnnotation(fPage, fIndex); });
}

}
