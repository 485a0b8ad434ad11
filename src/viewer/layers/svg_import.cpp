#include "viewer/layers/svg_import.h"

#include <algorithm>
#include <functional>
#include <memory>

#include <QScopedValueRollback>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxwords.h"
#include "io/pixolanio.h"
#include "layers/pxxSVG.h"
#include "layers/svg/svg_values.h"
#include "params/io_params.h"
#include "processing/pixolanproc.h"
#include "viewer/layers/svg_figures.h"
#include "viewer/pixolanview.h"

namespace pixolan {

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
    return layer || !IsSVGFigure(tag.TagType);
}

static void StartEmpty(TPixolanView& view, QSizeF page, TColor background) {
    view.LayersClear(false);
    view.Blank(/*keepsFile=*/true);
    view.IO().Params().ResetInfo({pxrICC}); // that of the picture that was there
    view.GetLayer(0).Bitmap()->Allocate(std::max(RoundCoordinate(page.width()), 1),
                                        std::max(RoundCoordinate(page.height()), 1),
                                        background == clNone ? clWhite : ColorToRGB(background));
}

int TPXSVGParser::ParseSVG(const QString& content, TPXView& destination, bool append, bool improveLayout) {
    auto* view = dynamic_cast<TPixolanView*>(&destination);
    if (!view)
        return -1;
    const TControlScope lock = view->LockedUpdate();
    QSizeF page;

    // Without a record of the caller, the view's component shows the progress and can call the import off.
    // The view changes only when the last figure has been read.
    const std::weak_ptr<const void> alive = view->Life();
    TPixolanIO& io = view->IO();
    TFigureCollector collector(*view);
    const auto prepare = [&] {
        page = LimitSVGPage({SvgWidth(), SvgHeight()});
        collector.Begin(page, content.size());
        return page;
    };
    bool isWhole = false;
    io.RunOperation([&] {
        io.FinishWith(pxftAfterOther);
        TProgressRec progress = io.ProgressRecord();
        const QScopedValueRollback reporting(Progress, Progress ? Progress : &progress);
        isWhole =
            DoParse(content, {.Prepare = prepare,
                              .Take = std::bind_front(&TFigureCollector::Take, &collector),
                              .BeginGroup = std::bind_front(&TFigureCollector::BeginGroup, &collector),
                              .EndGroup = std::bind_front(&TFigureCollector::EndGroup, &collector),
                              .TakePicture = std::bind_front(&TFigureCollector::TakePicture, &collector)});
    });
    if (alive.expired() || !isWhole)
        return -1;
    if (view->WantsLayersUndo(loAutoUndoChangesByCode))
        view->Proc().SaveUndo(LookupMsgWord(PXMsg_AddLayers), pxuObjectsAndLayers);
    if (!append)
        StartEmpty(*view, page, SvgBackground());
    const int countBefore = view->LayersCount();
    for (const std::unique_ptr<TPXLayer>& figure : collector.Figures()) {
        view->BringFromElsewhere(*figure);
        AddOnTop(*view, *figure);
    }
    if (improveLayout)
        view->SetLayersCropped(true);
    view->Update();
    view->ImageChange();
    return view->LayersCount() - countBefore;
}

int TPXSVGParser::ParseSVG(const QString& fileName, TStream* stream, TPXView& view, bool append,
                           bool improveLayout) {
    return ParseSVG(ReadText(fileName, stream), view, append, improveLayout);
}

}
