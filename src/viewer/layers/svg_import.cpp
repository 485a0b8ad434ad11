/*
 * Turns SVG text into layers of a view in two stages. While DoParse reads, its hooks feed a
 * TFigureCollector, whose layers are in no stack, so a document that fails leaves the stack alone.
 * If the collector raises ESVGBeyondLayers before it is too late, the whole document becomes one
 * picture instead. After that the stack is cleared unless the caller appends, and AddOnTop puts in
 * the figures from bottom to top. SVGTagToLayer takes the same last step for a single tag.
 */
#include "viewer/layers/svg_import.h"

#include <algorithm>
#include <functional>
#include <memory>

#include <QRegularExpression>
#include <QScopeGuard>
#include <QScopedValueRollback>

#include "bitmap/pxxBitmaps.h"
#include "codecs/failure_reasons.h"
#include "foundation/pxwords.h"
#include "io/component/operation.h"
#include "io/pixolanio.h"
#include "layers/kinds/shape_layer.h"
#include "layers/pxxSVG.h"
#include "layers/svg/svg_values.h"
#include "params/io_params.h"
#include "processing/pixolanproc.h"
#include "viewer/layers/svg_figures.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Adds a placeholder of the same kind, 1 by 1 and without defaults, and swaps the finished layer
// into its place. The kind is read before the swap because the caller's object is left with the
// placeholder's contents.
static void AddOnTop(TPixolanView& view, TPXLayer& layer) {
    const TPXLayerKind kind = layer.Kind();
    const int index = view.LayersAddEx({.Kind = kind,
                                        .PosX = 0,
                                        .PosY = 0,
                                        .Width = 1,
                                        .Height = 1,
                                        .AssignDefaults = false,
                                        .SelLayer = false});
    view.GetLayer(index).Swap(layer);
    view.SetLayersCurrentEx(index, false, true, true);
    view.DoNewLayer(index, kind);
}

bool SVGTagToLayer(TPixolanView& view, const TPXSVGTag& tag, const TSVGContext& context) {
    const std::unique_ptr<TPXLayer> layer = LayerOfSVGTag(view, tag, context);
    if (layer)
        AddOnTop(view, *layer);
    // A null layer alone doesn't tell failure from a tag that draws nothing. Only a figure without
    // a layer gives false; a tag that isn't a figure gives true.
    return layer || !IsSVGFigure(tag.TagType);
}

// The declaration names the file's encoding, which no longer applies to the text.
static QByteArray AsFile(const QString& document) {
    // A declaration of UTF-16, for example, would misdescribe the UTF-8 bytes made here. The
    // pattern is tied to the start, so only white space may come before the declaration, and text
    // without one passes unchanged.
    const QRegularExpression declaration(QStringLiteral("^\\s*<\\?xml[^>]*>"));
    return QString(document).remove(declaration).toUtf8();
}

// Returns the document as it looks when it is opened as a picture, or null when it can't be opened.
static std::unique_ptr<TPXLayer> PictureOf(TPixolanView& view, const QByteArray& document) {
    auto bitmap = std::make_unique<TPXBitmap>();
    {
        // The reader works on the bitmap by reference, so this block ends it before the bitmap is
        // moved into the layer.
        TPixolanIO reader(*bitmap);
        reader.OnProgress = ProgressOfPart(view.IO(), reader);
        TMemoryStream file(document);
        if (!reader.LoadFromStream(file, ioSVG))
            return nullptr;
    }
    auto picture = std::make_unique<TPXImageLayer>(&view, std::move(bitmap));
    picture->SetBounds(0, 0, 0, 0);
    return picture;
}

// Accepts only what a single colour can replace without loss. A border counts as absent when it
// has no colour or when its width is 0; one of the two is enough.
static bool IsPlain(const TPXLayer& figure) {
    const auto* const shape = dynamic_cast<const TPXShapeLayer*>(&figure);
    return shape && shape->Shape() == pxsRectangle && shape->FillColor() != clNone &&
           shape->FillOpacity() == 1 && (shape->BorderColor() == clNone || shape->BorderWidth() == 0);
}

// Whether the document begins with its paper, as this library writes the background: a picture of the page,
// or a rectangle in one colour.
static bool IsPaper(const TPXLayer& figure, const TRect& page) {
    // The pixels are later copied one for one, so the picture's own size must match the page, not
    // just the size at which it is shown. The background takes over pixels and name only, so a
    // figure with a turn, a flip, opacity, a blend mode or a link must stay a layer.
    const bool isPicture = figure.Kind() == pxlkImage && figure.OriginalWidth() == page.Width() &&
                           figure.OriginalHeight() == page.Height();
    return (IsPlain(figure) || isPicture) && figure.LayerRect() == page && figure.Rotate() == 0 &&
           figure.Flip() == fdNone && figure.Opacity() == 1 && figure.Operation() == pxlNormal &&
           figure.URL().isEmpty();
}

// Each side of the page is rounded and raised to at least 1, so a page of 0.3 by 200.4 becomes 1
// by 200. clNone is passed on as it is, since it stands for no colour and has no RGB value.
static void StartEmpty(TPixolanView& view, QSizeF page, TColor background) {
    view.LayersClear(false);
    view.Blank(/*keepsFile=*/true);
    view.IO().Params().ResetInfo({pxrICC}); // the profile of the previous picture
    view.GetLayer(0).Bitmap()->Allocate(std::max(RoundCoordinate(page.width()), 1),
                                        std::max(RoundCoordinate(page.height()), 1),
                                        background == clNone ? background : ColorToRGB(background));
}

// Returns the number of layers that the document gave, or -1 when the destination isn't a
// TPixolanView, the view was closed meanwhile or the document couldn't be read whole.
int TPXSVGParser::ParseSVG(const QString& content, TPXView& destination, bool append, bool improveLayout) {
    auto* view = dynamic_cast<TPixolanView*>(&destination);
    if (!view)
        return -1;
    const TControlScope lock = view->LockedUpdate();
    QSizeF page;

    // If the caller has no progress record, the view's component shows the progress and can call the import
    // off. The view changes only when the last figure has been read.
    const std::weak_ptr<const void> alive = view->Life();
    TPixolanIO& io = view->IO();
    TFigureCollector collector(*view);
    std::vector<std::unique_ptr<TPXLayer>> figures;
    const auto prepare = [&] {
        // Begin must run before the collector's other methods, which is why it sits in the Prepare
        // hook. The page is also kept outside the hook, because StartEmpty needs it after the
        // reading.
        page = LimitSVGPage({SvgWidth(), SvgHeight()});
        collector.Begin(page, CountedSize(content));
        return page;
    };
    bool isWhole = false;
    io.RunOperation([&] {
        io.FinishWith(pxftAfterOther);
        TProgressRec progress = io.ProgressRecord();
        // Progress may point to the local record only while this operation runs. The rollback
        // restores the old pointer on each way out, also when an exception passes.
        const QScopedValueRollback reporting(Progress, Progress ? Progress : &progress);
        try {
            isWhole = DoParse(content,
                              {.Prepare = prepare,
                               .Take = std::bind_front(&TFigureCollector::Take, &collector),
                               .BeginGroup = std::bind_front(&TFigureCollector::BeginGroup, &collector),
                               .EndGroup = std::bind_front(&TFigureCollector::EndGroup, &collector),
                               .TakePicture = std::bind_front(&TFigureCollector::TakePicture, &collector)});
            figures = collector.Release();
        } catch (const ESVGBeyondLayers& error) {
            // The exception came before isWhole was set, so it is still false and the import ends
            // with -1.
            if (error.IsLate)
                return ReportFailureReason(error.Text());
            collector.Release(); // makes room for the picture
            figures.push_back(PictureOf(*view, fPacked.isEmpty() ? AsFile(content) : fPacked));
            // A picture that couldn't be opened leaves a null in the list. isWhole is then false,
            // and the method returns before the list is used.
            isWhole = figures.front() != nullptr;
        }
    });
    // A progress handler may have closed the view during the reading, so this test comes before
    // the view or its io is used again.
    if (alive.expired() || !isWhole)
        return -1;
    if (view->WantsLayersUndo(loAutoUndoChangesByCode))
        view->Proc().SaveUndo(LookupMsgWord(PXMsg_AddLayers), pxuObjectsAndLayers);
    // With append, 3 old layers and 4 figures give 7 - 3 = 4. Otherwise the new background is left
    // out of the count: 5 - 1 = 4. If the first of the 4 figures becomes the background, the count
    // includes it: 4 - 0 = 4.
    int countBefore = view->LayersCount();
    if (!append) {
        StartEmpty(*view, page, SvgBackground());
        io.Params().SVG_Title = SvgTitle();
        io.Params().SVG_TagCount = SvgTagCount();
        countBefore = 1;
        TPXLayer& background = view->GetLayer(0);
        if (!figures.empty() && IsPaper(*figures.front(), background.LayerRect())) {
            TPXLayer& paper = *figures.front();
            TPXBitmap& pixels = *background.Bitmap();
            if (IsPlain(paper)) // drawing it would take three times its memory
                pixels.Allocate(pixels.Width(), pixels.Height(), ColorToRGB(paper.FillColor()));
            else
                pixels.Assign(*paper.Bitmap());
            // paper refers to the first figure, which the erase below destroys, so the name and
            // pixels must be taken before it.
            background.SetName(paper.Name());
            figures.erase(figures.begin());
            countBefore = 0;
        }
    }
    for (const std::unique_ptr<TPXLayer>& figure : figures) {
        view->BringFromElsewhere(*figure);
        AddOnTop(*view, *figure);
    }
    if (improveLayout)
        view->SetLayersCropped(true);
    view->UpdateChanged(pxicReplaced);
    return view->LayersCount() - countBefore;
}

int TPXSVGParser::ParseSVG(const QString& fileName, TStream* stream, TPXView& view, bool append,
                           bool improveLayout) {
    const QString content = ReadText(fileName, stream);
    // ParseSVG may read fPacked, so it is cleared only after that call, also if the call raises.
    // Bytes that stayed behind would be opened in place of the text of a later import.
    const auto forget = qScopeGuard([&] { fPacked.clear(); });
    return ParseSVG(content, view, append, improveLayout);
}

}
