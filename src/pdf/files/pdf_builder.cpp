// Qt's writer has no fax codings, and the structure engine has no fonts. Pictures are therefore added as our
// encoders wrote them, and drawings are made as pages of a second document, which become forms.
#include "pdf/pxpdf.h"

#include <algorithm>
#include <cmath>

#include <QBuffer>
#include <QDateTime>
#include <QPainter>
#include <QPdfWriter>

#include "bitmap/canvas/text_align.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/geometry/geometry.h"
#include "foundation/tasks/progress.h"
#include "layers/model/layer_export.h"
#include "layers/model/layer_host.h"
#include "layers/model/layer_look.h"
#include "layers/pxxLayers.h"
#include "params/io_params.h"
#include "pdf/document/page_space.h"
#include "pdf/files/image_coding.h"
#include "platform/graphics/paper_painting.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

namespace {

constexpr int Resolution = 72; // in which drawings are made, so that their unit is the point

// Being a TTextKeeper too, the writer carries TextsOfPages, from which DrawRuns tells the finished
// document its words.
class TPdfWriter final : public QPdfWriter, public TTextKeeper {
public:
    using QPdfWriter::QPdfWriter;
};

// A paper size counts only if both sides are set. Otherwise the paper is the picture plus a margin
// on each side: 2 by 1 inches with a margin of 18 give 144 + 36 by 72 + 36, so 180 by 108 points.
TSize PaperFor(TSize pixels, const TIOParams& params) {
    if (params.PDF_PaperWidth > 0 && params.PDF_PaperHeight > 0)
        return {params.PDF_PaperWidth, params.PDF_PaperHeight};
    const TSize points = InchesToPDFPoints(params.InchesOf(pixels));
    const int margins = 2 * params.PDF_PageMargin;
    return {std::max(points.Width + margins, 1), std::max(points.Height + margins, 1)};
}

// On paper that follows the picture, the picture fills the room between the margins. On a fixed
// paper it is fitted in with its proportions kept: 2 by 1 inches on 595 by 842 points with margins
// of 20 have a room of 555 by 802 and become 555 by 277.5.
TDRect PlaceOnPaper(TSize pixels, TSize paper, const TIOParams& params) {
    const int margin = params.PDF_PageMargin;
    const QSizeF room(std::max(paper.Width - 2 * margin, 1), std::max(paper.Height - 2 * margin, 1));
    const bool followsPicture = params.PDF_PaperWidth <= 0 || params.PDF_PaperHeight <= 0;
    const QSizeF inches = params.InchesOf(pixels);
    QSizeF size = followsPicture ? room : inches.scaled(room, Qt::KeepAspectRatio);
    const TSize points = InchesToPDFPoints(inches);
    const QSizeF natural(points.Width, points.Height);
    // Comparing the widths is enough, as both sizes have the proportions of the picture. The
    // example above would go back to 144 by 72.
    if (params.PDF_ImageOptions.Has(pxpioShrinkOnly) && size.width() > natural.width())
        size = natural;
    QRectF place(QPointF(margin, margin), size);
    if (params.PDF_ImageOptions.Has(pxpioCentered))
        place.moveCenter(QPointF(paper.Width, paper.Height) / 2);
    return ToDRect(place);
}

// Markers among the points end a part of the path, and the next real point starts a new one. A
// part is closed if `closed` is set or if its marker says PathClose, so an open path can contain
// closed parts. The last part needs no marker, which is why it is closed after the loop.
template <typename TPoints>
QPainterPath PathOf(const TPoints& points, bool closed) {
    QPainterPath path;
    bool open = false;
    for (const TDPoint point : points) {
        const bool marker = IsDPointPathMarker(point);
        if (marker && open && (closed || point.X == PathClose))
            path.closeSubpath();
        else if (!marker)
            open ? path.lineTo(point.X, point.Y) : path.moveTo(point.X, point.Y);
        open = !marker;
    }
    if (open && closed)
        path.closeSubpath();
    return path;
}

QColor Translucent(TColor color, double opacity) {
    return ToQColor(color, RoundCoordinate(255 * std::clamp(opacity, 0.0, 1.0)));
}

// Aborting may be null, which means that nobody can stop the work.
bool IsStopped(const TProgressRec& progress) {
    return progress.Aborting && *progress.Aborting;
}

}

// The last two fields stay empty, so that SaveToStream can tell whether a creation date was given.
TPdfInfo PdfInfoOf(const TIOParams& params) {
    return {params.PDF_Title,
            params.PDF_Author,
            params.PDF_Subject,
            params.PDF_Keywords,
            params.PDF_Creator,
            params.PDF_Producer,
            {},
            {}};
}

// fDocument refers to what fOwnDocument holds, so fOwnDocument must be declared first in the
// class.
TPXPDFBuilder::TPXPDFBuilder()
    : fOwnDocument(Engine<IPdfStructureEngine>().Create()), fDocument(*fOwnDocument) {}

// The document is only referred to and must outlive the builder. A page of -1 means that none is
// chosen yet, so drawing fails until AddPage is called.
TPXPDFBuilder::TPXPDFBuilder(IPdfStructure& document, int page, const QTransform& toPage)
    : fDocument(document), fPage(page), fToPage(toPage) {}

TPXPDFBuilder::~TPXPDFBuilder() = default;

// Pages

int TPXPDFBuilder::AddPage(TSize points, int insertIndex) {
    // The runs collected so far belong to the old fPage, whose index may shift once a page is
    // inserted.
    FinishPage();
    // A negative index appends, and one that is too large is cut: with 3 pages, -1 and 9 both
    // become 3.
    const int index = insertIndex < 0 ? PageCount() : std::min(insertIndex, PageCount());
    fDocument.InsertPage(index, QSize(points.Width, points.Height).expandedTo({1, 1}));
    return fPage = index;
}

int TPXPDFBuilder::AddPageWithImage(const TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress,
                                    int insertIndex) {
    // Coding comes before AddPage, so stopping it leaves the document unchanged.
    TPdfImage image = CodePdfImage(bitmap, params, progress);
    if (IsStopped(progress))
        return -1;
    const TSize pixels{bitmap.Width(), bitmap.Height()};
    const TSize paper = PaperFor(pixels, params);
    AddPage(paper, insertIndex);
    AddCodedImage(PlaceOnPaper(pixels, paper, params), std::move(image), 0, 1);
    // The destructor writes nothing, so a builder that is made just for this call would lose the
    // picture without this.
    FinishPage();
    return fPage;
}

int TPXPDFBuilder::AddPageWithLayers(TPXLayerHost& layers, const TIOParams& params, TProgressRec& progress,
                                     int insertIndex) {
    // Layers are positioned by the paper in their owner's parameters.
    const TTemporarily<TIOPDFGroup> settings(layers.LayersIOParams(), params);
    const TPXRectangle all = layers.LayersRect(false, false);
    const TSize paper = PaperFor({all.width, all.height}, params);
    // Layers assume square pixels, so their drawing for a fax is stretched as a whole.
    const double stretch = params.PixelHeight();
    const int margin = params.PDF_PageMargin;
    // The layers get a paper whose room is lower by the stretch, and fToPage stretches it back
    // while the top margin stays in place. With a height of 842, margins of 20 and a stretch of 2,
    // the drawn height is 802 / 2 + 40 = 441. The room then ends at 421, which fToPage takes to 2
    // * 421 + 20 - 40 = 822, the lower margin of the real paper.
    TIOPDFPaper drawn = params;
    drawn.PDF_PaperWidth = paper.Width;
    drawn.PDF_PaperHeight = RoundCoordinate((paper.Height - 2 * margin) / stretch) + 2 * margin;
    const TTemporarily<TIOPDFPaper> place(layers.LayersIOParams(), drawn);
    const TTemporarily toPage(fToPage, QTransform(1, 0, 0, stretch, 0, margin - margin * stretch));
    AddPage(paper, insertIndex);
    for (int i = 0; i < layers.LayersCount(); ++i) {
        if (!NotifyProgress(progress, 100 * i / layers.LayersCount())) {
            // The runs must go with the page. Otherwise the next FinishPage would try to write
            // them to a page that is gone.
            fRuns.clear();
            fDocument.DeletePage(std::exchange(fPage, -1));
            return -1;
        }
        if (TPXLayer& layer = layers.GetLayer(i); !IsEmptyBackground(layer))
            AddLayer(layer);
    }
    // Must happen before the return, while fToPage still holds the stretch.
    FinishPage();
    return fPage;
}

void TPXPDFBuilder::AddLayer(TPXLayer& layer) {
    const bool isEmpty = layer.Kind() == pxlkImage && layer.Bitmap()->IsEmpty();
    if (!layer.Visible() || layer.IsMask() || isEmpty)
        return;
    NameDocumentProfile(layer);
    // The bottom layer has nothing below it to blend with, so its mode is ignored. A null mode
    // means that no blending is needed.
    const TBlendModeName* mode = layer.LayerIndex() > 0 ? BlendModeName(layer.Operation()) : nullptr;
    const double opacity = std::clamp(layer.CombinedOpacity(), 0.0, 1.0);
    if (mode || opacity < 1)
        AddAsGroup(layer, {mode ? mode->Pdf : "", opacity});
    else
        layer.AddToPDF(*this);
}

// The parts of a layer must fade and blend as a whole, so they become one form. A single text remains a text
// that can be searched.
void TPXPDFBuilder::AddAsGroup(TPXLayer& layer, const TPdfGroup& group) {
    // With fRuns set aside, everything the layer adds ends up in `parts`, and AddDrawing can't
    // append to a run of the layers below.
    std::vector<TRun> below = std::exchange(fRuns, {});
    layer.AddToPDF(*this);
    std::vector<TRun> parts = std::exchange(fRuns, std::move(below));
    if (parts.empty())
        return;
    if (parts.size() == 1 && parts[0].TextStyle) {
        parts[0].Group = group;
        fRuns.push_back(std::move(parts[0]));
        return;
    }
    // Opacity alone can be given to the image itself, but a blend mode needs the form made below.
    if (parts.size() == 1 && parts[0].Image && group.BlendMode.isEmpty()) {
        parts[0].ImageOpacity = group.Opacity;
        fRuns.push_back(std::move(parts[0]));
        return;
    }
    // The page of the separate document has the size of the drawing, so the parts keep their
    // coordinates. FinishPage must write them into it before fOwnDocument is moved to the run.
    const QSize size = DrawingSize();
    TPXPDFBuilder alone;
    alone.AddPage({size.width(), size.height()});
    alone.fRuns = std::move(parts);
    alone.FinishPage();
    TRun& run = NewRun();
    run.Whole = std::move(alone.fOwnDocument);
    run.Group = group;
}

// Each drawing starts with a fresh painter state, so the clipping and transformation of a text
// don't affect what follows.
void TPXPDFBuilder::TRun::Draw(QPainter& painter) const {
    for (const auto& draw : Drawing) {
        painter.save();
        draw(painter);
        painter.restore();
    }
}

// Makes one page for each run that has drawings and skips the others, so page numbers count only
// drawn runs. FinishPage counts in the same way. Returns null if there is nothing to draw.
std::unique_ptr<IPdfStructure> TPXPDFBuilder::DrawRuns(const std::vector<TRun>& runs, QSize size) {
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    TPdfWriter writer(&buffer);
    writer.setResolution(Resolution);
    writer.setPageSize(QPageSize(size, {}, QPageSize::ExactMatch));
    writer.setPageMargins({});
    const TPaperPainter painter(new QPainter);
    for (const TRun& run : runs) {
        if (run.Drawing.empty())
            continue;
        RequireMemoryForPage();
        // Beginning opens the first page by itself, so newPage is called only from the second run
        // on.
        if (!(painter->isActive() ? writer.newPage() : painter->begin(&writer)))
            throw EPdfError(QStringLiteral("A page of the PDF document can't be drawn"));
        // One entry per page keeps the list in step with the pages. It must exist before the run
        // is drawn.
        writer.TextsOfPages.emplace_back();
        run.Draw(*painter);
    }
    if (!painter->isActive())
        return nullptr;
    RequireMemoryForPage();
    // Qt completes the file only when painting ends, so the buffer can't be opened earlier.
    painter->end();
    std::unique_ptr<IPdfStructure> document = Engine<IPdfStructureEngine>().Open(buffer.data(), {});
    document->TellWords(writer.TextsOfPages);
    return document;
}

// Returns the size of the page in the coordinates of the drawing.
QSize TPXPDFBuilder::DrawingSize() const {
    // The page is taken as it is seen, after its quarter turns, and brought back through fToPage.
    // Fractions are rounded outwards so that nothing at the edge is lost.
    const TPdfPageFrame frame = fDocument.Frame(fPage);
    const QRectF page({}, TurnedSize(frame.Quarters, frame.Box.size()));
    return fToPage.inverted().mapRect(page).toAlignedRect().size();
}

void TPXPDFBuilder::FinishPage() {
    // Taking the runs out makes a second call do nothing, so the methods can finish a page without
    // asking whether it was done before.
    std::vector<TRun> runs = std::exchange(fRuns, {});
    if (runs.empty())
        return;
    const TPdfPageFrame frame = fDocument.Frame(fPage);
    // Products of QTransform apply the left factor first: from the drawing to the visible page,
    // then to the user space of the PDF page.
    const QTransform drawingToUser = fToPage * UserToPage(frame).inverted();
    const auto isDrawn = [](const TRun& run) { return !run.Drawing.empty(); };
    const auto drawn = std::ranges::any_of(runs, isDrawn) ? DrawRuns(runs, DrawingSize()) : nullptr;
    // Advances only for runs with drawings: for a picture, a path and a text, the path is page 0
    // of `drawn` and the text is page 1. The runs are written in their order, as later ones cover
    // earlier ones.
    int drawnPage = 0;
    for (TRun& run : runs) {
        if (run.Image) {
            fDocument.DrawImage(fPage, *run.Image, run.ImagePlace * drawingToUser, run.ImageOpacity);
            continue;
        }
        if (run.Whole) {
            const QTransform formToDrawing = UserToPage(run.Whole->Frame(0));
            fDocument.DrawPage(fPage, *run.Whole, 0, formToDrawing * drawingToUser, {}, run.Group);
            continue;
        }
        const QTransform formToDrawing = UserToPage(drawn->Frame(drawnPage));
        // The baseline was set in coordinates of the drawing, but the style belongs to the form,
        // so it is converted to the form's own space.
        if (run.TextStyle)
            run.TextStyle->Baseline *= formToDrawing.inverted();
        fDocument.DrawPage(fPage, *drawn, drawnPage++, formToDrawing * drawingToUser, run.TextStyle,
                           run.Group);
    }
}

// Runs still waiting are written first. The current time in UTC becomes the creation date if
// `info` has none, and the modification date otherwise.
void TPXPDFBuilder::SaveToStream(TStream& stream, TPdfInfo info) {
    FinishPage();
    if (PageCount() == 0)
        throw EPXException("The PDF document has no pages");
    (info.CreationDate.isEmpty() ? info.CreationDate : info.ModDate) =
        QDateTime::currentDateTimeUtc().toString(QStringLiteral("'D:'yyyyMMddHHmmss'Z'"));
    fDocument.SetInfo(info);
    stream.WriteBytes(fDocument.Write());
}

// Drawing

TPXPDFBuilder::TRun& TPXPDFBuilder::NewRun() {
    // The caller must fill the new run at once, as FinishPage takes a run without picture or form
    // for a drawing. The reference holds only until the next run is added, which may move the
    // others.
    if (fPage < 0)
        throw EPXException("The PDF document has no pages");
    return fRuns.emplace_back();
}

void TPXPDFBuilder::AddImage(const TDRect& place, const TPXBitmap& bitmap, double rotation, double opacity,
                             const TIOParams& params) {
    TSilentProgress progress;
    TPdfImage image = CodePdfImage(bitmap, params, progress);
    if (progress.HasFailed)
        throw EPXException("The picture can't be compressed for the PDF document");
    AddCodedImage(place, std::move(image), rotation, opacity);
}

// QTransform applies the last step first: the unit square is centred on the origin, scaled and
// flipped, turned, and moved to the centre of the box. For a box at 100, 50 of 200 by 80, the
// corner (0, 1) becomes (-0.5, 0.5), then (-100, -40), then (100, 50), the upper left. A positive
// rotation turns counterclockwise, as y points down.
void TPXPDFBuilder::AddCodedImage(const TDRect& place, TPdfImage image, double rotation, double opacity) {
    const QRectF box = ToQRect(place);
    TRun& run = NewRun();
    run.Image = std::move(image);
    run.ImageOpacity = std::clamp(opacity, 0.0, 1.0);
    // An image fills the unit square, its first row at y = 1.
    run.ImagePlace.translate(box.center().x(), box.center().y())
        .rotate(-rotation)
        .scale(box.width(), -box.height())
        .translate(-0.5, -0.5);
}

void TPXPDFBuilder::AddDrawing(const std::function<void(QPainter&)>& draw) {
    // Neighbouring drawings share one run and so one form. After a picture, a form or a text a new
    // run is needed, to keep the stacking order and to leave the text alone in its form.
    const bool goesOn = !fRuns.empty() && !fRuns.back().Drawing.empty() && !fRuns.back().TextStyle;
    (goesOn ? fRuns.back() : NewRun()).Drawing.push_back(draw);
}

void TPXPDFBuilder::AddPath(const QPainterPath& path, const TPXPDFPaint& paint) {
    // Path and paint are copied, as the drawing is run only when the page is finished. The line
    // comes after the filling and covers its edge.
    AddDrawing([=](QPainter& painter) {
        if (paint.FillColor != clNone)
            painter.fillPath(path, Translucent(paint.FillColor, paint.FillOpacity));
        if (paint.LineColor == clNone || paint.LineWidth <= 0)
            return;
        QPen pen(Translucent(paint.LineColor, paint.LineOpacity), paint.LineWidth, Qt::SolidLine, Qt::FlatCap,
                 paint.RoundCorners ? Qt::RoundJoin : Qt::SvgMiterJoin);
        pen.setMiterLimit(4); // as in the window
        painter.strokePath(path, pen);
    });
}

// A box of 100 by 50 is outlined at 2000 by 1000 and mapped back. The lower limit of 1 for the
// longer side prevents a division by zero, and a box so thin that its large version is empty adds
// nothing.
void TPXPDFBuilder::AddShape(const TDRect& box, TPXShape shape, int angle, const TPXPDFPaint& paint) {
    // Outlines have whole pixels as coordinates, so a large one is made and scaled down.
    const double scale = 2000 / std::max({box.Width(), box.Height(), 1.0});
    const TRect large = TDRect(0, 0, box.Width() * scale, box.Height() * scale).ToRect();
    if (large.IsEmpty())
        return;
    const QPainterPath outline = PathOf(GetShapePoints(shape, large, {.Angle = angle}), true);
    AddPath(RectOnto(large.ToQt(), ToQRect(box)).map(outline), paint);
}

void TPXPDFBuilder::AddEllipse(const TDRect& box, const TPXPDFPaint& paint) {
    QPainterPath path;
    path.addEllipse(ToQRect(box));
    AddPath(path, paint);
}

void TPXPDFBuilder::AddLinePath(std::span<const TPoint> points, bool closed, const TPXPDFPaint& paint) {
    AddPath(PathOf(points, closed), paint);
}

// The width is at least 1, because a width of 0 would turn off wrapping.
void TPXPDFBuilder::AddText(const TRect& box, const TPXPDFText& text) {
    AddTextRun(QRectF(box.Left, box.Top, std::max(box.Width(), 1), box.Height()), false, text);
}

// With a box of no height, the layout places the text relative to the anchor: below it for pxlTop,
// around it for pxlCenter and above it otherwise.
void TPXPDFBuilder::AddText(TDPoint anchor, const TPXPDFText& text) {
    AddTextRun(QRectF(anchor.X, anchor.Y, 0, 0), false, text);
}

void TPXPDFBuilder::AddTextOnBaseline(TDPoint start, double width, const TPXPDFText& text) {
    AddTextRun(QRectF(start.X, start.Y, width, 0), true, text);
}

// Each text is a form of its own, so that it can be selected and changed later. If the box has no width,
// lines are not wrapped.
void TPXPDFBuilder::AddTextRun(const QRectF& box, bool onBaseline, const TPXPDFText& text) {
    // Blank or colourless text adds no run at all.
    if (text.Text.trimmed().isEmpty() || text.Font.Color() == clNone)
        return;
    // Without a size in points, the pixels of the font are converted at 96 per inch: 16 pixels are
    // 12 points.
    const double size = text.FontSize > 0 ? text.FontSize : ToQFont(text.Font).pixelSize() * 72 / 96.0;
    // Font sizes are whole pixels, so text is laid out in a similar size and then scaled. With a much larger
    // font, many readers would take small words below each other for one line.
    const int layoutSize = int(std::round(std::clamp(size, 4.0, 100.0)));
    TFont sized = text.Font;
    sized.SetHeight(-layoutSize);
    const QFont font = ToQFont(sized);
    // A size of 250 is laid out at 100 and scaled by 2.5, one of 2 is laid out at 4 and scaled by
    // 0.5. The width for wrapping is divided by the scale to match.
    const double scale = size / layoutSize;
    const auto lines =
        std::make_shared<TTextLayout>(text.Text, font, box.width() / scale, ToTextAlign(text.Alignment));
    const double ascent = lines->Baseline();
    // Negative if the text is higher than the box, which then sticks out at both ends when
    // centred, or at the top when set to the bottom.
    const double spare = box.height() - lines->Size().height() * scale;
    const double top = text.Layout == pxlTop ? 0 : text.Layout == pxlCenter ? spare / 2 : spare;
    // The text turns about the upper left corner of the box, or about its start on the baseline,
    // and only then moves down to its first baseline.
    QTransform baseline = QTransform::fromTranslate(box.left(), box.top());
    baseline.rotate(-text.Rotation).translate(0, onBaseline ? 0 : top + ascent * scale);

    const QColor color = Translucent(text.Font.Color(), text.Opacity);
    TRun& run = NewRun();
    run.TextStyle =
        TPdfTextStyle{text.Font.Name() + (font.bold() ? "-Bold" : "-") + (font.italic() ? "Italic" : ""),
                      size, color.rgb(), baseline};
    // The drawing keeps its own copy of `baseline`, so the change that FinishPage makes to the
    // style doesn't move it. The layout is shared and lives as long as the run.
    run.Drawing.push_back([=, cut = text.Cut](QPainter& painter) {
        if (cut)
            painter.setClipRect(ToQRect(*cut));
        // Set after the clipping, so that Cut stays in coordinates of the drawing and isn't turned
        // or scaled with the text.
        painter.setTransform(QTransform::fromScale(scale, scale) * baseline);
        painter.setPen(color);
        // Moving up by the ascent puts the first baseline at the origin, which the transformation
        // takes to its place.
        lines->Draw(painter, {0, -ascent});
    });
}

}
