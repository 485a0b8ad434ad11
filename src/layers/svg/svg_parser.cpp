/*
 * Reads an SVG document and passes its figures on, either as a list of tags for layers or painted
 * into one bitmap. Both ways go through DoParse, which builds the document, applies style sheets,
 * reads the header and then walks the elements, while the callbacks in a TDestination decide what
 * becomes of each figure. Size, view box, title, background and tag count are kept in fields,
 * which each run resets and fills anew. The overloads that take a file or stream unpack it first
 * and keep the packed bytes until the parse is over, as the limits on work depend on them.
 */
#include <functional>

#include <QElapsedTimer>
#include <QPainter>
#include <QScopeGuard>

#include "bitmap/canvas/painting_budget.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "layers/pxxSVG.h"
#include "layers/rich_text/rich_text.h"
#include "layers/svg/svg_document.h"
#include "layers/svg/svg_drawing.h"
#include "layers/svg/svg_drawing_levels.h"
#include "layers/svg/svg_pictures.h"
#include "layers/svg/svg_values.h"
#include "layers/svg/svg_walk.h"
#include "platform/budget.h"
#include "platform/desktop/gui_application.h"
#include "platform/engines/svg_engine.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

// Used for both sides if neither the size nor the view box tells one. The bitmap is cropped to its
// content afterwards.
constexpr double UnspecifiedSize = 600;

// Whether a side follows from the document's proportions.
bool KeepsProportions(TSize request, bool maintainAR) {
    const auto [width, height] = request;
    // The product is negative if just one side is, as in 200 × -1, which leaves the other side to
    // be derived. With 200 × 0 the product is 0 and the answer is false.
    return width > 0 && height > 0 ? maintainAR : width * height < 0;
}

// Fits the exact size, as the rounded size of an icon has slightly different proportions.
QSizeF FitExactly(QSizeF size, TSize request) {
    // Stands for a side that sets no limit: a size of 30 × 20 fitted to 200 × -1 becomes 200 ×
    // 133.33.
    constexpr double any = 1e9;
    return size.scaled(request.Width > 0 ? request.Width : any, request.Height > 0 ? request.Height : any,
                       Qt::KeepAspectRatio);
}

}

// Runs at the start of DoParse, so a failed parse leaves no values of an earlier document. fPacked
// is left alone, since ReadText has set it just before for the document now being parsed.
void TPXSVGParser::Reset() {
    fPlace = fViewBox = {};
    fSvgSizeUnspecified = false;
    fSvgTagCount = 0;
    fSvgTitle.clear();
    fSvgBackground = clNone;
    fDefinitions = {};
}

TRect TPXSVGParser::SvgViewBox() const {
    // Limits before rounding, so that huge values in a document don't overflow an integer.
    const auto whole = [](double value) { return RoundCoordinate(LimitSVGCoordinate(value)); };
    return Bounds(whole(fViewBox.x()), whole(fViewBox.y()), whole(fViewBox.width()),
                  whole(fViewBox.height()));
}

QString TPXSVGParser::ReadText(const QString& fileName, TStream* stream) {
    if (!stream) {
        // Without a stream the file is opened here and the method calls itself with it, so both
        // cases share the code below.
        TFileStream file(fileName, fmOpenRead);
        return ReadText(fileName, &file);
    }
    // Reads from the current position of the stream, not from its start.
    const QByteArray file = stream->ReadBytes(stream->Size() - stream->Position()), text = UnpackSVG(file);
    // The same data pointer means that UnpackSVG gave the bytes back as they were, so nothing was
    // packed and there is nothing to keep.
    fPacked = text.constData() == file.constData() ? QByteArray() : file;
    return DecodeTextFile(text);
}

// Sets the limits for the document's work, for painting and for time. It relies on fPacked, so it
// must be called before the overloads for files clear that field.
int64_t TPXSVGParser::CountedSize(const QString& content) const {
    return CountedSVGSize(fPacked, content.size());
}

void TPXSVGParser::ReadHeader(const TSVGElement& svg) {
    const TColor forced = PXGlobalSettings().SVGParams().ForceBackground;
    // A background forced by the settings wins over the one in the style of the root element.
    fSvgBackground =
        forced != clNone ? forced : ParseSVGColor(TSVGStyle().For(svg)[TSVGStyle::BackgroundColor], clNone);
    if (const TSVGElement* title = svg.Child(u"title"))
        fSvgTitle = title->InnerText();

    fPlace = ReadSVGBounds(svg, {0, 0});
    const std::optional<QRectF> viewBox = ParseSVGViewBox(svg.Attribute(u"viewBox"));
    QSizeF size = fPlace.size();
    // A side below 1 counts as not given and is taken from the view box.
    if (viewBox)
        size = {size.width() < 1 ? viewBox->width() : size.width(),
                size.height() < 1 ? viewBox->height() : size.height()};
    fSvgSizeUnspecified = size.width() < 1 && size.height() < 1;
    // A single known side is used for both: 300 × 0 without a view box becomes 300 × 300. From
    // here on both sides are at least 1, so the division by the longer one below is sound.
    if (size.width() < 1)
        size.setWidth(fSvgSizeUnspecified ? UnspecifiedSize : size.height());
    if (size.height() < 1)
        size.setHeight(size.width());
    // Without a view box one unit of the drawing is one unit of the size.
    fViewBox = viewBox.value_or(QRectF({0, 0}, size));
    // Both sides are multiplied by the same factor, so a size cut down to the limit keeps its
    // proportions.
    const double longer = std::max(size.width(), size.height());
    fPlace.setSize(size * (LimitSVGCoordinate(longer) / longer));
}

bool TPXSVGParser::ReportProgress(int percent, int& lastPercent) {
    if (percent != lastPercent)
        Fire(OnProgress, this, percent);
    // Needs the previous percentage for its comparison, so lastPercent may only be updated
    // afterwards.
    const bool goesOn = !Progress || NotifyProgressIfChanged(*Progress, percent, lastPercent);
    lastPercent = percent;
    return goesOn;
}

bool TPXSVGParser::IsCalledOff() const {
    // Only looks at the flag and reports nothing, so it can be asked at any time, also without a
    // Progress.
    return Progress && Progress->Aborting && *Progress->Aborting;
}

// Tells `pictures` what `walk` will find. Creating layers is slow, so too many of them are refused before the
// first is made.
static void ExpectPictures(TSVGPictures& pictures, const TSVGWalk& walk, int mostTags) {
    int all = 0;
    // Figures and pictures count alike. Exactly mostTags of them pass, and the next one throws.
    const auto count = [&] {
        if (++all > mostTags)
            throw EPXException("Max tag count exceeded");
    };
    // A trial walk with the same document, context and conversions as the real one, so that it
    // meets the same elements. It hands out no tags and reports no progress.
    WalkSVGDocument({.Document = walk.Document,
                     .Context = walk.Context,
                     .Origin = {},
                     .ConvertTags = walk.ConvertTags,
                     .ProcessDefines = walk.ProcessDefines,
                     .CountTag = count,
                     .TellProgress = [](int) { return true; },
                     .TakePicture =
                         [&](const TSVGElement& element, const auto&) {
                             pictures.Expect(element);
                             count();
                             return true;
                         }});
}

// Returns false for content that isn't SVG, for a cancelled run and for most errors. Two kinds of
// exceptions are passed on to the caller, who has to handle them. The destination may already have
// received figures when the result is false.
bool TPXSVGParser::DoParse(const QString& content, const TDestination& destination) {
    fSvgRawFileContent = content;
    Reset();
    std::optional<TSVGPictures> pictures;
    try {
        TSVGDocument document(
            content, [&] { return !Progress || NotifyProgress(*Progress, 0); }, CountedSize(content));
        if (document.Root().Name != u"svg" || IsCalledOff())
            return false;
        // Comes before the definitions and the header are read, so that both see the styled
        // elements.
        if (ProcessDefines)
            document.ApplyStyleSheets();
        fDefinitions = TSVGDefinitions(document, ProcessDefines);
        ReadHeader(document.Root());
        // The scales below divide by the width and height of the view box.
        if (fViewBox.isEmpty())
            return false;

        TSVGContext context = Context();
        context.Work = &document.Work();
        // Moves the top left corner of the view box to the origin.
        QPointF origin = -fViewBox.topLeft();
        QSizeF place;
        if (destination.Prepare) {
            // Needs the header, since it works out the page from the size found there.
            place = destination.Prepare();
            const QRectF shown =
                FitSVGViewBox(fViewBox.size(), place, document.Root().Attribute(u"preserveAspectRatio"));
            context.ScaleX = shown.width() / fViewBox.width();
            context.ScaleY = shown.height() / fViewBox.height();
            // The origin is in units of the drawing, so the offset on the page is divided by the
            // scale. A view box of 100 × 100 centred on a page of 400 × 200 is shown 200 × 200 at
            // x = 100, with a scale of 2, which adds 50.
            origin += QPointF(shown.x() / context.ScaleX, shown.y() / context.ScaleY);
        }
        const int mostTags = PXGlobalSettings().SVGParams().MaxTagCount;
        const auto count = [&] {
            if (destination.IsLimited && fSvgTagCount >= mostTags)
                throw EPXException("Max tag count exceeded");
            ++fSvgTagCount;
        };
        const auto take = [&](const TPXSVGTag& tag, QSizeF viewport) {
            // A copy for each tag, so that one tag's viewport doesn't carry over to the next.
            TSVGContext inner = context;
            inner.ViewBox = viewport;
            destination.Take(tag, inner);
        };
        int lastPercent = -1;
        if (destination.TakePicture)
            pictures.emplace(document, fDefinitions, fViewBox, place, [&] {
                // lastPercent is -1 until the walk has reported something, which isn't a
                // percentage to show.
                return !Progress || NotifyProgress(*Progress, std::max(lastPercent, 0));
            });
        const auto takePicture = [&](const TSVGElement& element, const TSVGPictureLook& look) {
            TSVGPicture picture;
            try {
                picture = pictures->Draw(element);
            } catch (const EEngineMissing&) {
                // Only a missing engine lets the walk go on with the element's own parts. The
                // other errors below give up the layers as a whole.
                return false; // the part is then shown as well as layers can
            } catch (const ESvgWithoutEnd& error) {
                throw ESVGBeyondLayers(error.Text(), error.IsLate);
            } catch (const EPlatformError& error) {
                throw ESVGBeyondLayers(error.Text());
            }
            destination.TakePicture(picture, look);
            // Counted without a check against the limit, as ExpectPictures has already counted the
            // pictures.
            ++fSvgTagCount;
            return true;
        };
        // Set by TellProgress during the walk, so that a stop by the user can be told from a
        // regular end.
        bool goesOn = true;
        const TSVGWalk walk{
            .Document = document,
            .Context = context,
            .Origin = QTransform::fromTranslate(origin.x(), origin.y()),
            .ConvertTags = destination.ConvertTags,
            .ProcessDefines = ProcessDefines,
            .CountTag = count,
            .TakeTag = destination.Take ? std::function(take) : nullptr,
            .TellProgress = [&](int percent) { return goesOn = ReportProgress(percent, lastPercent); },
            .BeginGroup = destination.BeginGroup,
            .EndGroup = destination.EndGroup,
            .TakePicture = pictures ? std::function(takePicture) : nullptr};
        // Must come before the real walk, which starts to create layers.
        if (pictures)
            ExpectPictures(*pictures, walk, mostTags);
        WalkSVGDocument(walk);
        return goesOn && document.Error().isEmpty();
    } catch (const ENoGuiApplication&) {
        // Handlers are tried in order, so the exceptions to be passed on stand before the general
        // handler, which turns the rest into false.
        throw;
    } catch (const ESVGBeyondLayers&) { // for layers only
        // If there is no time left to draw the whole either, the error is replaced by one marked
        // as late.
        if (pictures && !pictures->HasTimeForWhole())
            throw ESVGBeyondLayers("SVG: the drawing takes too long", true);
        throw;
    } catch (const std::exception&) {
        return false;
    }
}

bool TPXSVGParser::ParseSVG(const QString& content, TPXSVGTags& tags, bool convertTags) {
    tags.clear();
    return DoParse(content, {.Take = [&](const TPXSVGTag& tag, const TSVGContext&) { tags.push_back(tag); },
                             .ConvertTags = convertTags});
}

bool TPXSVGParser::ParseSVG(const QString& fileName, TStream* stream, TPXSVGTags& tags, bool convertTags) {
    const QString content = ReadText(fileName, stream);
    // Clears the packed bytes on an exception too. Otherwise the next parse of plain content would
    // be measured by this file.
    const auto forget = qScopeGuard([&] { fPacked.clear(); });
    return ParseSVG(content, tags, convertTags);
}

// Paints the document into a bitmap. DoParse calls prepare once the header is known, and only then
// do the drawing, the budget and the clock exist that take relies on. If DrawDocument delivers the
// whole image, the figures found by the walk are not painted again.
bool TPXSVGParser::ParseSVG(const QString& content, TPXBitmap& bitmap, TSize importSize, bool maintainAR,
                            bool nativePixelFormat) {
    TDrawingLevels drawing;
    std::optional<TPaintingBudget> painted;
    double secondsToPaint = 0;
    std::optional<TWorkClock> painting; // on several cores for large pages
    QSize wanted;
    TDestination destination;
    bool isDrawn = false; // by `DrawDocument`
    bool isBlank = true;
    // A page that is too large to be painted may hold a single picture, which is then taken as it is.
    bool mayBeOnePicture = false;
    std::optional<std::pair<TPXSVGTag, TSVGContext>> onlyPicture;
    const auto prepare = [&] {
        const TSize own{std::max(RoundCoordinate(SvgWidth()), 1), std::max(RoundCoordinate(SvgHeight()), 1)};
        TSize target = CalcTargetSize(own, importSize, maintainAR);
        // Keeps the fraction of the document's own size: 24.4 wide is drawn 24.4 wide, although
        // the target has whole pixels.
        QSizeF page = target == own ? fPlace.size() : QSizeF(target.Width, target.Height);
        if (DrawDocument && KeepsProportions(importSize, maintainAR)) {
            page = FitExactly(fPlace.size(), importSize);
            // Rounds up so that no edge is lost: 133.33 gives 134. The small deduction keeps
            // 133.0004, an inexact 133, from becoming 134.
            target = {int(std::ceil(page.width() - 0.001)), int(std::ceil(page.height() - 0.001))};
        }
        drawing.Begin(target, fSvgBackground);
        // The drawing may be smaller than the target. If it is 1000 wide instead of 4000, the page
        // shrinks to a quarter.
        page *= double(drawing.Size().width()) / target.Width;
        QElapsedTimer sinceStart;
        sinceStart.start();
        QImage whole = DrawDocument ? DrawDocument(drawing.Size(), page) : QImage();
        isDrawn = !whole.isNull();
        if (isDrawn && fSvgBackground == clNone)
            drawing.Replace(std::move(whole)); // a copy would take as long as a simple drawing
        else if (isDrawn)
            drawing.Painter().drawImage(QPoint(), whole);
        painted.emplace(QRect({}, drawing.Size()), CountedSize(content));
        // The time that `DrawDocument` has used is subtracted, but `least` is always left. It is enough for
        // most single figures.
        constexpr double most = 3, least = 0.3, bytesOfSecond = 1e6;
        // Example with 500,000 bytes: after 1 second in DrawDocument, 3 - 1 + 0.5 = 2.5 seconds
        // are left. After 5 seconds it is the least value, 0.3 + 0.5 = 0.8.
        secondsToPaint = std::max(most - double(sinceStart.elapsed()) / 1000, least) +
                         double(CountedSize(content)) / bytesOfSecond;
        painting.emplace(CLOCK_PROCESS_CPUTIME_ID);
        wanted = {target.Width, target.Height};
        mayBeOnePicture = drawing.Size() != wanted;
        // DoParse looks at Take only after Prepare has returned, so clearing it here spares the
        // conversion into tags that nobody needs.
        if (isDrawn && !mayBeOnePicture)
            destination.Take = nullptr;
        return QSizeF(drawing.Size());
    };
    const auto paint = [&](const TPXSVGTag& tag, TSVGContext context) {
        if (isDrawn)
            return;
        // BeginGroup may refuse, and EndGroup may only follow a group that was really begun.
        const bool blends = tag.BlendMode != pxlNormal && drawing.BeginGroup({.BlendMode = tag.BlendMode});
        context.Painted = &*painted;
        context.Covered = &drawing.Covered();
        DrawSVGTag(drawing.Painter(), tag, context);
        // Stays true until a figure has covered something. A broken document is given up only if
        // nothing was painted.
        isBlank = isBlank && drawing.Covered().isEmpty();
        if (blends)
            drawing.EndGroup();
    };
    // Paints the picture held back, if there is one. It must run before anything else is painted,
    // or the picture would end up above figures that belong over it.
    const auto paintWaiting = [&] {
        mayBeOnePicture = false;
        if (const auto picture = std::exchange(onlyPicture, {}))
            paint(picture->first, picture->second);
    };
    const auto take = [&](const TPXSVGTag& tag, const TSVGContext& context) {
        if (!IsSVGFigure(tag.TagType))
            return;
        // The first image on an oversized page is only remembered. Any further figure or group
        // shows that it isn't alone, and it is then painted first.
        if (mayBeOnePicture && tag.TagType == pxstImage && !onlyPicture) {
            onlyPicture.emplace(tag, context);
            return;
        }
        paintWaiting();
        paint(tag, context);
        if (painted->IsSpent())
            throw EPXException("SVG: the drawing paints over the whole picture too often");
        if (painting->Seconds() > secondsToPaint)
            throw EPXException("SVG: the drawing takes too long");
    };
    const auto beginGroup = [&](const TSVGGroup& group) {
        paintWaiting();
        // If the whole image is already there, no group is opened, as nothing will be painted into
        // it.
        return !isDrawn && drawing.BeginGroup(group);
    };
    destination = {.Prepare = prepare,
                   .Take = take,
                   .IsLimited = false,
                   .BeginGroup = beginGroup,
                   .EndGroup = std::bind_front(&TDrawingLevels::EndGroup, &drawing)};
    const bool isWhole = DoParse(content, destination);
    if (IsCalledOff())
        return false; // without making a large picture of what was drawn so far
    // Only a complete walk proves that no other figure follows the picture.
    if (isWhole && onlyPicture &&
        ReadPageOfOnePicture(onlyPicture->first, onlyPicture->second, drawing.Size(), wanted, bitmap))
        return true;
    paintWaiting();
    // The drawing isn't begun if DoParse failed before it called prepare.
    if (!drawing.IsBegun() || (!isWhole && !isDrawn && isBlank))
        return false;
    const QImage image = drawing.Take();
    // Cropping needs an alpha channel.
    if (!CopyPremultiplied(image, image.rect(), bitmap, nativePixelFormat && !fSvgSizeUnspecified))
        return false;
    if (fSvgSizeUnspecified) {
        bitmap.AutoCrop(0, fSvgBackground, 0);
        // The native format was held back when copying and is set now that the cropping is done.
        if (nativePixelFormat)
            bitmap.SetAlphaLocation(iaRGBA);
    }
    // An image from DrawDocument counts as success even if the walk failed. Otherwise a partial
    // drawing gives false, although the bitmap holds what was painted.
    return isDrawn || isWhole;
}

bool TPXSVGParser::ParseSVG(const QString& fileName, TStream* stream, TPXBitmap& bitmap, TSize importSize,
                            bool maintainAR, bool nativePixelFormat, bool paramsOnly) {
    const QString content = ReadText(fileName, stream);
    const auto forget = qScopeGuard([&] { fPacked.clear(); });
    // With paramsOnly the walk has no receiver: it fills the fields for size, title and tag count,
    // without a limit on the tags, and leaves the bitmap untouched.
    return paramsOnly ? DoParse(content, {.ConvertTags = false, .IsLimited = false})
                      : ParseSVG(content, bitmap, importSize, maintainAR, nativePixelFormat);
}

}
