#include "viewer/layers/svg_import.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <memory>
#include <numeric>
#include <vector>

#include <QPainter>
#include <QScopedValueRollback>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxwords.h"
#include "io/pixolanio.h"
#include "layers/model/layer_merge.h"
#include "layers/pxxSVG.h"
#include "layers/svg/svg_tags.h"
#include "layers/svg/svg_values.h"
#include "layers/svg/svg_walk.h"
#include "platform/memory.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Null for what is no figure, can't be read or is too large.
static std::unique_ptr<TPXLayer> LayerOfSVGTag(TPixolanView& view, const TPXSVGTag& tag,
                                               const TSVGContext& context) {
    if (!IsSVGFigure(tag.TagType))
        return nullptr;
    try {
        std::unique_ptr<TPXLayer> layer = CreateLayer(LayerKindOfSVGTag(tag, context), &view);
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

// White where the group shows something, as far as `area`.
std::unique_ptr<TPXImageLayer> MaskOf(const TSVGGroup& group, const QRect& area) {
    QImage image(area.size(), QImage::Format_Grayscale8);
    image.fill(Qt::black);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing, !group.IsClipUpright());
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::white);
    painter.drawPolygon(group.Clip.translated(-area.topLeft()));
    painter.end();
    auto values = std::make_unique<TPXBitmap>();
    values->Assign(image);
    auto mask = std::make_unique<TPXImageLayer>(nullptr, std::move(values));
    mask->SetBounds(area.x(), area.y(), 0, 0);
    return mask;
}

int64_t SumOfAlpha(const TPlacedBitmap& look) {
    const TPXBitmap* alpha = look.Alpha();
    if (!alpha)
        return int64_t(look->Width()) * look->Height() * 255;
    int64_t sum = 0;
    for (int y = 0; y < alpha->Height(); ++y)
        sum = std::accumulate(alpha->Scanline(y), alpha->Scanline(y) + alpha->Width(), sum);
    return sum;
}

// The figures of a document. What layers can't show by themselves becomes a picture: they fade and blend one
// by one, and nothing cuts them off.
class TFigureCollector {
public:
    explicit TFigureCollector(TPixolanView& view) : fView(view) {}

    void Take(const TPXSVGTag& tag, const TSVGContext& context) {
        CheckView();
        const auto style = ReadSVGTagStyle(tag, context);
        if (!style || style->StrokeOpacity == 1)
            return Add(tag, context);
        // The filling shines through the outline. A layer's border hides it: so each becomes a layer.
        TPXSVGTag figure = tag;
        BeginGroup({style->Opacity, std::exchange(figure.BlendMode, pxlNormal)});
        for (const auto part : {TSVGContext::Filling, TSVGContext::Outline}) {
            TSVGContext inner = context;
            inner.Part = part;
            Add(figure, inner);
        }
        EndGroup();
    }
    bool BeginGroup(const TSVGGroup& group) {
        fGroups.push_back({group, std::ptrdiff_t(fFigures.size())});
        return true;
    }
    void EndGroup() {
        CheckView();
        const auto [group, first] = std::move(fGroups.back());
        fGroups.pop_back();
        const auto begin = fFigures.begin() + first;
        TFigures members(std::make_move_iterator(begin), std::make_move_iterator(fFigures.end()));
        fFigures.erase(begin, fFigures.end());
        if (group.IsApart() && Overlap(members))
            JoinIfSmallEnough(members);
        for (std::unique_ptr<TPXLayer>& member : members) {
            if (!group.Clip.isEmpty() && !(member = SeenThrough(group, std::move(member))))
                continue;
            member->SetOpacity(member->Opacity() * group.Opacity);
            if (group.BlendMode != pxlNormal)
                member->SetOperation(group.BlendMode);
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

    void Add(const TPXSVGTag& tag, const TSVGContext& context) {
        if (auto figure = LayerOfSVGTag(fView, tag, context))
            fFigures.push_back(std::move(figure));
    }

    static QRectF BoxOf(const TPXLayer& figure) {
        const TRect covered = CoveredRect(figure);
        return QRectF(covered.Left, covered.Top, covered.Width(), covered.Height());
    }

    static bool Overlap(const TFigures& figures) {
        std::vector<std::pair<QRectF, bool>> earlier;
        return std::ranges::any_of(figures, [&](const auto& figure) {
            const QRectF box = BoxOf(*figure);
            const bool isText = figure->Kind() == pxlkText;
            earlier.emplace_back(box, isText);
            // The boxes of two lines touch, their letters don't.
            return std::any_of(earlier.begin(), earlier.end() - 1, [&](const auto& other) {
                return !(isText && other.second) && other.first.intersects(box);
            });
        });
    }

    // What it takes to make one picture of `place`. Small files may ask for any number of large ones.
    bool CanAfford(const QRectF& place) {
        constexpr double mostPixels = 1 << 29, bytesOfPixel = 8;
        constexpr double leastPixels = 50'000; // a small figure takes as long as so many
        const double pixels = std::max(place.width() * place.height(), leastPixels);
        if (fPixels + pixels > mostPixels || !IsMemoryAvailable(int64_t(pixels * bytesOfPixel)))
            return false;
        fPixels += pixels;
        return true;
    }

    void JoinIfSmallEnough(TFigures& figures) {
        constexpr double mostPainted = 1 << 27; // pixels of all figures: some seconds
        QRectF place;
        double painted = fPainted;
        for (const auto& figure : figures) {
            const QRectF box = BoxOf(*figure);
            place |= box;
            painted += box.width() * box.height();
        }
        if (painted > mostPainted || !CanAfford(place))
            return;
        fPainted = painted;
        const auto common = [&](const QString& (TPXLayer::*text)() const) {
            const QString& first = (*figures.front().*text)();
            const bool haveAll =
                std::ranges::all_of(figures, [&](const auto& figure) { return (*figure.*text)() == first; });
            return haveAll ? first : QString();
        };
        std::unique_ptr<TPXImageLayer> whole;
        try {
            whole = MergedLayer(&fView, PairWithMasks(figures), false, {});
        } catch (const EPXException&) {
            return; // they lie too far apart for one picture
        }
        whole->SetName(common(&TPXLayer::Name));
        whole->SetURL(common(&TPXLayer::URL));
        figures.clear();
        figures.push_back(std::move(whole));
    }

    // Null when nothing of the figure can be seen.
    std::unique_ptr<TPXLayer> SeenThrough(const TSVGGroup& group, std::unique_ptr<TPXLayer> figure) {
        const QRectF box = BoxOf(*figure), opening = group.Clip.boundingRect();
        const QRect seen = (box & opening).toAlignedRect();
        if (seen.isEmpty())
            return nullptr;
        if ((group.IsClipUpright() && opening.toAlignedRect().contains(box.toRect())) || !CanAfford(box))
            return figure;
        // A text has room around its letters.
        const auto mask = MaskOf(group, seen);
        TPlacedBitmap cut = LookOf(*figure, mask.get(), {1, 1}, {});
        const int64_t left = SumOfAlpha(cut);
        if (left == 0)
            return nullptr;
        if (left == SumOfAlpha(LookOf(*figure, nullptr, {1, 1}, {})))
            return figure;
        const TRect whole = cut.Rect();
        cut.Change().Crop(seen.x() - whole.Left, seen.y() - whole.Top, seen.right() - whole.Left,
                          seen.bottom() - whole.Top);
        auto picture = std::make_unique<TPXImageLayer>(&fView, cut.Release());
        picture->SetBounds(seen.x(), seen.y(), 0, 0);
        picture->SetOpacity(figure->Opacity());
        picture->SetOperation(figure->Operation());
        picture->SetName(figure->Name());
        picture->SetURL(figure->URL());
        return picture;
    }

    TPixolanView& fView;
    const std::weak_ptr<const void> fAlive = fView.Life();
    TFigures fFigures;
    std::vector<TGroup> fGroups;
    double fPixels = 0;  // of the merged pictures
    double fPainted = 0; // of their figures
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
