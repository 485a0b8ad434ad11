#include "viewer/layers/svg_import.h"

#include <QScopedValueRollback>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxwords.h"
#include "io/pixolanio.h"
#include "layers/pxxSVG.h"
#include "layers/svg/svg_values.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

bool SVGTagToLayer(TPixolanView& view, const TPXSVGTag& tag, const TSVGContext& context) {
    if (!IsSVGFigure(tag.TagType))
        return true;
    const TPXLayerKind kind = LayerKindOfSVGFigure(tag.TagType);
    const int index = view.LayersAddEx({.Kind = kind, .PosX = 0, .PosY = 0, .Width = 1, .Height = 1});
    if (index < 0)
        return false;
    try {
        view.GetLayer(index).LoadFromSVGTag(tag, context);
        view.GetLayer(index).SetOperation(tag.BlendMode);
    } catch (const std::exception& error) {
        view.LayersRemoveEx(index, false, false, false, true);
        // Such a figure is most of its drawing, which is nothing without it.
        if (dynamic_cast<const ESVGPointCount*>(&error))
            throw;
        return false;
    }
    view.DoNewLayer(index, kind);
    return true;
}

static void StartEmpty(TPixolanView& view, QSizeF page, TColor background) {
    view.ClearAll();
    view.GetLayer(0).Bitmap()->Allocate(std::max(RoundCoordinate(page.width()), 1),
                                        std::max(RoundCoordinate(page.height()), 1),
                                        background == clNone ? clWhite : ColorToRGB(background));
}

int TPXSVGParser::ParseSVG(const QString& content, TPXView& destination, bool append, bool improveLayout) {
    auto* view = dynamic_cast<TPixolanView*>(&destination);
    if (!view)
        return -1;
    const TControlScope lock = view->LockedUpdate();
    std::optional<int> countBefore;
    const auto prepare = [&] {
        if (view->WantsLayersUndo(loAutoUndoChangesByCode))
            view->Proc().SaveUndo(LookupMsgWord(PXMsg_AddLayers), pxuObjectsAndLayers);
        const QSizeF page = LimitSVGPage({SvgWidth(), SvgHeight()});
        if (!append)
            StartEmpty(*view, page, SvgBackground());
        countBefore = view->LayersCount();
        return page;
    };

    // Without a record of the caller, the view's component shows the progress and can call the import off.
    const std::weak_ptr<const void> alive = view->Life();
    TPixolanIO& io = view->IO();
    bool isWhole = false;
    io.RunOperation([&] {
        io.FinishWith(pxftAfterOther);
        TProgressRec progress = io.ProgressRecord();
        const QScopedValueRollback reporting(Progress, Progress ? Progress : &progress);
        isWhole = DoParse(content, {prepare, [&](const TPXSVGTag& tag, const TSVGContext& context) {
                                        if (alive.expired())
                                            throw EControlDestroyed();
                                        SVGTagToLayer(*view, tag, context);
                                    }});
    });
    if (alive.expired() || !countBefore)
        return -1;
    if (improveLayout)
        view->SetLayersCropped(true);
    view->Update();
    view->ImageChange();
    return isWhole ? view->LayersCount() - *countBefore : -1;
}

int TPXSVGParser::ParseSVG(const QString& fileName, TStream* stream, TPXView& view, bool append,
                           bool improveLayout) {
    return ParseSVG(ReadText(fileName, stream), view, append, improveLayout);
}

}
