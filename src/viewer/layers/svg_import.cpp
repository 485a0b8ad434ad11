#include "viewer/layers/svg_import.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <memory>
#include <vector>

#include <QScopedValueRollback>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxwords.h"
#include "io/pixolanio.h"
#include "layers/model/layer_merge.h"
#include "layers/pxxSVG.h"
#include "layers/svg/svg_values.h"
#include "layers/svg/svg_walk.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Null for what is no figure, can't be read or is too large.
static std::unique_ptr<TPXLayer> LayerOfSVGTag(TPixolanView& view, const TPXSVGTag& tag,
                                               const TSVGContext& context) {
    if (!IsSVGFigure(tag.TagType))
        return nullptr;
    std::unique_ptr<TPXLayer> layer = CreateLayer(LayerKindOfSVGFigure(tag.TagType), &view);
    try {
        layer->SetBounds(0, 0, 1, 1);
        if (!view.LayerDefaults().isEmpty())
            layer->SetProperties(view.LayerDefaults());
        layer->LoadFromSVGTag(tag, context);
        layer->SetOperation(tag.BlendMode);
        return layer;
    } catch (const ESVGPointCount&) {
        throw; // such a figure is most of its drawing, which is nothing without it
    } catch (const std::exception&) {
        return nullptr;
    }
}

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

namespace {

using TFigures = std::vector<std::unique_ptr<TPXLayer>>;

// The figures of a document. Layers fade and blend one by one: so a group whose figures overlap becomes one
// picture.
class TFigureCollector {
public:
    explicit TFigureCollector(TPixolanView& view) : fView(view) {}

    void Take(const TPXSVGTag& tag, const TSVGContext& context) {
        CheckView();
        if (auto figure = LayerOfSVGTag(fView, tag, context))
            fFigures.push_back(std::move(figure));
    }
    bool BeginGroup(const TSVGGroup& group) {
        fGroups.push_back({group, std::ptrdiff_t(fFigures.size())});
        return true;
    }
    void EndGroup() {
        CheckView();
        const auto [look, first] = fGroups.back();
        fGroups.pop_back();
        const auto begin = fFigures.begin() + first;
        TFigures members(std::make_move_iterator(begin), std::make_move_iterator(fFigures.end()));
        fFigures.erase(begin, fFigures.end());
        if (Overlap(members) && IsSmallEnough(members))
            members = AsOne(members);
        for (std::unique_ptr<TPXLayer>& member : members) {
            member->SetOpacity(member->Opacity() * look.Opacity);
            member->SetOperation(look.BlendMode);
            fFigures.push_back(std::move(member));
        }
    }

    const TFigures& Figures() const { return fFigures; }

private:
    struct TGroup {
        TSVGGroup Look;
        std::ptrdiff_t First;
    };

    // Handlers of the progress may have closed it.
    void CheckView() const {
        if (fAlive.expired())
            throw EControlDestroyed();
    }

    static bool Overlap(const TFigures& figures) {
        for (size_t i = 0; i < figures.size(); ++i)
            for (size_t k = 0; k < i; ++k) {
                const TPXLayer &upper = *figures[i], &lower = *figures[k];
                // The boxes of two lines touch, their letters don't.
                const bool areTexts = upper.Kind() == pxlkText && lower.Kind() == pxlkText;
                if (!areTexts && !Intersection(CoveredRect(upper), CoveredRect(lower)).IsEmpty())
                    return true;
            }
        return false;
    }

    bool IsSmallEnough(const TFigures& figures) {
        constexpr double mostPixels = 1 << 26; // of all groups
        QRectF place;
        for (const auto& figure : figures) {
            const TRect covered = CoveredRect(*figure);
            place |= QRectF(covered.Left, covered.Top, covered.Width(), covered.Height());
        }
        fPixels += place.width() * place.height();
        return fPixels <= mostPixels;
    }

    TFigures AsOne(const TFigures& figures) {
        const auto common = [&](const QString& (TPXLayer::*text)() const) {
            const QString& first = (*figures.front().*text)();
            const bool haveAll =
                std::ranges::all_of(figures, [&](const auto& figure) { return (*figure.*text)() == first; });
            return haveAll ? first : QString();
        };
        TFigures whole;
        whole.push_back(MergedLayer(&fView, PairWithMasks(figures), false, {}));
        whole[0]->SetName(common(&TPXLayer::Name));
        whole[0]->SetURL(common(&TPXLayer::URL));
        return whole;
    }

    TPixolanView& fView;
    const std::weak_ptr<const void> fAlive = fView.Life();
    TFigures fFigures;
    std::vector<TGroup> fGroups;
    double fPixels = 0;
};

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
    QSizeF page;
    const auto prepare = [&] { return page = LimitSVGPage({SvgWidth(), SvgHeight()}); };

    // Without a record of the caller, the view's component shows the progress and can call the import off.
    // The view changes only when the last figure has been read.
    const std::weak_ptr<const void> alive = view->Life();
    TPixolanIO& io = view->IO();
    TFigureCollector collector(*view);
    bool isWhole = false;
    io.RunOperation([&] {
        io.FinishWith(pxftAfterOther);
        TProgressRec progress = io.ProgressRecord();
        const QScopedValueRollback reporting(Progress, Progress ? Progress : &progress);
        isWhole = DoParse(content, {.Prepare = prepare,
                                    .Take = std::bind_front(&TFigureCollector::Take, &collector),
                                    .BeginGroup = std::bind_front(&TFigureCollector::BeginGroup, &collector),
                                    .EndGroup = std::bind_front(&TFigureCollector::EndGroup, &collector)});
    });
    if (alive.expired() || !isWhole)
        return -1;
    if (view->WantsLayersUndo(loAutoUndoChangesByCode))
        view->Proc().SaveUndo(LookupMsgWord(PXMsg_AddLayers), pxuObjectsAndLayers);
    if (!append)
        StartEmpty(*view, page, SvgBackground());
    const int countBefore = view->LayersCount();
    for (const std::unique_ptr<TPXLayer>& figure : collector.Figures())
        AddOnTop(*view, *figure);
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
