/*
 * Walks the element tree depth first and hands flat tags to the callbacks of a `TSVGWalk`. `Visit`
 * decides about each element: it skips it, offers it as a picture, descends into it, or emits it
 * as one tag. What containers pass on travels down as a `TScope`, which is derived anew for each
 * container, so siblings don't affect each other. The walker itself holds what concerns the whole
 * walk: the chain of `use` targets being expanded, the remaining budget, the depth and the stop
 * flag. A walk ends early either by that flag or by an exception.
 */
#include "layers/svg/svg_walk.h"

#include <algorithm>
#include <cmath>

#include <QScopedValueRollback>

#include "foundation/pxsettings.h"
#include "layers/model/layer_export.h"
#include "layers/svg/svg_path.h"
#include "layers/svg/svg_values.h"

namespace pixolan {

namespace {

// The limit for elements that are reached through `use`, in multiples of MaxTagCount. Long elements count as
// several.
constexpr int UseBudget = 50;
// `OwnCost` adds one for each full 2000 characters, and one for each 8 blanks in the `class`
// attribute.
constexpr qsizetype CharactersOfOneElement = 2000;
constexpr qsizetype ClassesOfOneElement = 8;

// The properties that a container passes on to its children.
struct TScope {
    TSVGStyle Style;
    QTransform Transform;
    QString Link;
    // Set by the nearest `use` around; a side that it doesn't give is 0.
    QSizeF UseSize{0, 0};
    QSizeF Viewport{0, 0}; // of the `svg` or symbol around it

    // Returns a tag with the properties of the container. All tags in it share these texts.
    const TPXSVGTag& Pattern() const {
        // Built on the first call and then kept, also in copies of the scope. Style, transform,
        // link and `UseSize` must therefore be final before the first tag is emitted with this
        // scope; later changes would have no effect.
        if (!CachedPattern)
            CachedPattern = {pxstOther, {}, NormalizeSVGStyle(Style), SVGTransformText(Transform),
                             Link,      {}, UseSize.width(),          UseSize.height()};
        return *CachedPattern;
    }
    mutable std::optional<TPXSVGTag> CachedPattern = {};
};

// These types end the search in `VisitChoice`. Other children, such as a title, are visited
// without ending it.
bool CanBeChosen(TPXSVGTagType type) {
    return IsSVGFigure(type) || type == pxstGroup || type == pxstLink || type == pxstUse ||
           type == pxstSwitch || type == pxstSVG;
}

// Whether a side is 0, and not just absent.
bool IsFlat(const TSVGElement& element) {
    // An absent side takes the fallback of 1, and "50%" is 0.5, but "0" and "0%" give 0.
    const auto isNothing = [&](QStringView side) {
        return ParseSVGLength(element.Attribute(side), 1, 1) == 0;
    };
    return isNothing(u"width") || isNothing(u"height");
}

// An element without the attribute suits every language.
bool IsInOurLanguage(const TSVGElement& element) {
    const QStringView language = element.Attribute(u"systemLanguage");
    return language.isEmpty() || language == u"en" || language.compare(u"en-us", Qt::CaseInsensitive) == 0;
}

class TWalker {
public:
    explicit TWalker(const TSVGWalk& walk) : fWalk(walk) {}

    void Run() {
        TScope top{.Transform = fWalk.Origin, .Viewport = fWalk.Context.ViewBox};
        if (fWalk.TakePicture) // the default of the engine for drawings
            top.Style.Set(u"font-size", u"12px");
        for (const TSVGElement& node : fWalk.Document.Nodes())
            Visit(node, top);
    }

private:
    void Visit(const TSVGElement& element, const TScope& outer) {
        if (element.Name.isEmpty() || fStopped)
            return;
        // Restores the depth on each of the returns below, and when an exception passes.
        const QScopedValueRollback deeper(fDepth, fDepth + 1);
        // The target of a `use` may be anywhere in the document, so progress stands still while
        // one is expanded; the budget is charged instead. Outside, an element that ends at
        // character 500 of 2000 reports 25.
        if (fExpanding.empty() && element.End > 0)
            fPercent = int(100 * element.End / fWalk.Document.Length());
        else if (!fExpanding.empty())
            fBudget -= OwnCost(element);
        if (fBudget < 0 || fDepth > DeepestSVGElement)
            throw EPXException("Max tag count exceeded");
        // Once this is set, each further `Visit` returns at once. The recursion unwinds normally,
        // so groups that were begun still get their `EndGroup`.
        fStopped = !fWalk.TellProgress(fPercent);

        const TPXSVGTagType type = SVGTagTypeOf(element.Name);
        const TSVGStyle style = outer.Style.For(element);
        const bool isDefinition =
            type == pxstStyle || type == pxstLinearGradient || type == pxstRadialGradient;
        // `Hides` drops an element with all its content. An invisible style drops only a figure:
        // containers and texts with spans are still entered, because their parts may have a
        // visible style of their own.
        if (fStopped || style.Hides() || type == pxstTitle || type == pxstDefine ||
            (isDefinition && fWalk.ProcessDefines) ||
            (style.IsInvisible() && IsSVGFigure(type) && !HasSpans(element)))
            return;
        // If the picture is taken, its children aren't walked. Copies made by `use` are never
        // offered.
        if (element.IsPicture && fExpanding.empty() && fWalk.TakePicture &&
            fWalk.TakePicture(element, PictureLookOf(element, style, outer.Link)))
            return;
        // True only for the target itself, not for elements inside it. A symbol is entered only in
        // this case; elsewhere it is emitted as a plain tag.
        const bool isUsed = !fExpanding.empty() && fExpanding.back() == &element;
        if (type == pxstGroup || type == pxstLink || type == pxstSVG || (type == pxstSymbol && isUsed))
            VisitGroup(element, Inside(element, style, outer), isUsed);
        else if (type == pxstSwitch)
            VisitChoice(element, Inside(element, style, outer));
        else if (type == pxstUse && fWalk.ConvertTags)
            VisitUse(element, Inside(element, style, outer));
        else if (type == pxstText && fWalk.ConvertTags && HasSpans(element))
            VisitSpans(element, Inside(element, style, outer));
        else
            Emit(type, outer, style, [&](TPXSVGTag& tag) {
                tag.Content = fWalk.Document.Content(element);
                tag.Title = type == pxstComment ? element.Text.trimmed() : element.Title();
            });
    }

    // The picture must have at least one child. With a single child, its title and blend mode
    // describe the whole picture; with several there is no common answer, so only the link is
    // passed.
    static TSVGPictureLook PictureLookOf(const TSVGElement& picture, const TSVGStyle& style,
                                         const QString& link) {
        const TSVGElement& first = picture.Children.front();
        if (picture.Children.size() > 1)
            return {{}, link};
        return {first.Title(), link, OperationOfSVGBlendMode(style.For(first)[TSVGStyle::BlendMode])};
    }

    void VisitGroup(const TSVGElement& element, TScope scope, bool isUsed) {
        // Read before the group is begun, because opacity and blend mode are then removed from the
        // scope.
        TSVGGroup group{scope.Style.WholeOpacity(),
                        OperationOfSVGBlendMode(scope.Style[TSVGStyle::BlendMode])};
        if (element.Name == u"svg")
            Emit(pxstSVG, {}, {}, [&](TPXSVGTag& tag) { tag.Content = fWalk.Document.StartTag(element); });
        // The outermost `svg` is left out, as its viewport and transform were already set in
        // `Run`.
        if ((element.Name == u"svg" && &element != &fWalk.Document.Root()) || element.Name == u"symbol") {
            // A side of 0 hides the content, unless a `use` gives both sides and so replaces it.
            if ((!isUsed || scope.UseSize.isEmpty()) && IsFlat(element))
                return;
            group.Clip = EnterViewport(element, scope, isUsed);
        }
        const auto isPart = [](const TSVGElement& child) {
            return !child.Name.isEmpty() && child.Name != u"title" && child.Name != u"desc";
        };
        // A single child fades, or blends, by itself.
        const bool needsGroup =
            !group.Clip.isEmpty() || (group.IsApart() && std::ranges::count_if(element.Children, isPart) > 1);
        // Only asked if a group makes a difference: if there is a clip, or if several parts have
        // to fade or blend together.
        const bool isGroup = needsGroup && fWalk.BeginGroup && fWalk.BeginGroup(group);
        if (isGroup) {
            // The group applies these as a whole now. If its tags kept them too, an opacity of 0.5
            // would show as 0.25.
            scope.Style.Take(TSVGStyle::Opacity, {});
            scope.Style.Take(TSVGStyle::BlendMode, {});
        }
        VisitChildren(element, scope);
        if (isGroup)
            fWalk.EndGroup();
    }

    static bool HasSpans(const TSVGElement& text) {
        return text.Child(u"tspan") || text.Child(u"textPath") || text.Child(u"a");
    }

    // The transform of the element applies first and that of its containers after it. `UseSize`
    // and `Viewport` pass through unchanged until a `use`, an inner `svg` or a symbol replaces
    // them.
    static TScope Inside(const TSVGElement& element, const TSVGStyle& style, const TScope& outer) {
        return {style, ApplySVGTransformList(element.Attribute(u"transform"), outer.Transform),
                element.Name == u"a" ? element.Href().toString() : outer.Link, outer.UseSize, outer.Viewport};
    }

    // `describe` writes content and title.
    template <typename F>
    void Emit(TPXSVGTagType type, const TScope& scope, const TSVGStyle& style, F&& describe) {
        // Comes before the test for `TakeTag`, so a walk that only counts gets the same number
        // without building any texts.
        fWalk.CountTag();
        if (!fWalk.TakeTag)
            return;
        // A copy, as the pattern serves all tags of the scope. Of `style`, only the blend mode is
        // used here.
        TPXSVGTag tag = scope.Pattern();
        tag.BlendMode = OperationOfSVGBlendMode(style[TSVGStyle::BlendMode]);
        tag.TagType = type;
        describe(tag);
        // All the text of a tag counts, as an element that is used repeatedly is read again each time.
        constexpr int stepsOfLetter = 5;
        fWalk.Document.Work().Take(stepsOfLetter *
                                   (tag.Content.size() + tag.Title.size() + tag.InheritedStyles.size()));
        fWalk.TakeTag(tag, scope.Viewport);
    }

    void VisitChildren(const TSVGElement& container, const TScope& scope) {
        for (const TSVGElement& child : container.Children)
            Visit(child, scope);
    }

    // Groups are chosen whatever their language.
    void VisitChoice(const TSVGElement& choice, const TScope& scope) {
        // With a title, a figure for "de" and a figure for "en", the title is visited, the first
        // figure skipped, and the second one ends the choice. The type alone decides this, so a
        // chosen child ends it even if it turns out to be hidden.
        for (const TSVGElement& child : choice.Children) {
            const TPXSVGTagType type = SVGTagTypeOf(child.Name);
            if (type != pxstGroup && !IsInOurLanguage(child))
                continue;
            Visit(child, scope);
            if (CanBeChosen(type))
                return;
        }
    }

    // Enters an inner `svg` or a symbol, and fits its view box into its place. Returns the area to which its
    // content is clipped, or nothing if it isn't.
    QPolygonF EnterViewport(const TSVGElement& element, TScope& scope, bool isUsed) const {
        // Copied, because `scope.Viewport` is replaced below while percentages still refer to the
        // area outside.
        const QSizeF whole = scope.Viewport;
        const QRectF place = ReadSVGBounds(element, whole);
        // The size of the `use` comes first, then that of the element, then the whole area. A
        // symbol 100 wide is 50 wide in a `use` of width 50, and stays 100 if the `use` has no
        // width.
        const auto side = [&](double used, double own, double all) {
            return isUsed && used > 0 ? used : own > 0 ? own : all;
        };
        const QSizeF size(side(scope.UseSize.width(), place.width(), whole.width()),
                          side(scope.UseSize.height(), place.height(), whole.height()));
        scope.Viewport = size;
        scope.Transform.translate(place.x(), place.y());
        // Taken before the view box changes the transform, because the clip is measured in the
        // units of `size`.
        const QTransform shown =
            scope.Transform * QTransform::fromScale(fWalk.Context.ScaleX, fWalk.Context.ScaleY);
        // An empty box is ignored, as its sides are divisors. A box of "10 10 50 50" in a place of
        // 100 x 100 is scaled by 2, so (10, 10) lands at the corner of the place and (60, 60) at
        // the opposite one. From then on, percentages inside refer to the box.
        if (const auto box = ParseSVGViewBox(element.Attribute(u"viewBox")); box && !box->isEmpty()) {
            const QRectF fitted = FitSVGViewBox(box->size(), size, element.Attribute(u"preserveAspectRatio"));
            scope.Viewport = box->size();
            scope.Transform.translate(fitted.x(), fitted.y())
                .scale(fitted.width() / box->width(), fitted.height() / box->height())
                .translate(-box->x(), -box->y());
        }
        // Has the four corners in order and the first one again at the end, or no points at all if
        // overflow is shown.
        QPolygonF seen;
        if (!scope.Style.ShowsOverflow())
            for (const QPointF corner : QPolygonF(QRectF({0, 0}, size))) {
                const TDPoint point = TransformSVGPoint(corner, shown);
                seen << QPointF(point.X, point.Y);
            }
        return seen;
    }

    void VisitSpans(const TSVGElement& text, const TScope& scope) {
        const QTransform shown =
            scope.Transform * QTransform::fromScale(fWalk.Context.ScaleX, fWalk.Context.ScaleY);
        const double layerScale = fWalk.TakePicture ? GetSVGTransformScale(shown).Mean() : 0;
        // Each span gets a scope of its own, since its style differs and a cached pattern would be
        // wrong for the next one. The title is that of the whole text.
        for (const TSVGSpan& span : SplitSVGText(text, scope.Style, fWalk.Context, layerScale))
            if (!span.Style.IsInvisible())
                Emit(pxstText, {span.Style, scope.Transform, scope.Link, scope.UseSize, scope.Viewport},
                     span.Style, [&](TPXSVGTag& tag) {
                         tag.Content = span.Content;
                         tag.Title = text.Title();
                     });
    }

    // Takes a copy of the scope, as position and size concern only this reference. A target that
    // is already being expanded is skipped, which ends circular references.
    void VisitUse(const TSVGElement& use, TScope scope) {
        const TSVGElement* target = fWalk.Document.TargetOf(use);
        const bool isSized = target && (target->Name == u"svg" || target->Name == u"symbol");
        if (!target || (isSized && IsFlat(use)) || int(fExpanding.size()) >= DeepestSVGUse ||
            std::count(fExpanding.begin(), fExpanding.end(), target))
            return;
        // This is checked before the first element is drawn.
        if (CostOf(*target, fDepth) > fBudget)
            throw EPXException("Max tag count exceeded");
        const QRectF place = ReadSVGBounds(use, scope.Viewport);
        scope.Transform.translate(place.x(), place.y());
        // Also replaces the size of an outer `use`, which must not reach this target.
        scope.UseSize = place.size();
        // `Visit` recognizes the target by the last entry, and charges the budget as long as there
        // is one.
        fExpanding.push_back(target);
        Visit(*target, scope);
        fExpanding.pop_back();
    }

    // An element of 4500 characters costs 1 + 2. If it is a text with 400 letters, another 100 are
    // added.
    static int64_t OwnCost(const TSVGElement& element) {
        // Each letter is a figure, too.
        return 1 + element.Characters() / CharactersOfOneElement +
               element.Attribute(u"class").count(u' ') / ClassesOfOneElement +
               (element.Name == u"text" ? element.InnerText().size() / 4 : 0);
    }

    // Returns the cost of the element with everything that it contains and refers to. Circular references
    // cost nothing.
    int64_t CostOf(const TSVGElement& element, int depth) {
        if (element.Name.isEmpty() || element.Name == u"defs" || depth > DeepestSVGElement)
            return 0;
        // Each element is counted once, however often it is referred to. Thirty levels that each
        // use the next one twice stand for about a billion elements, but take only thirty steps.
        if (const auto known = fCosts.constFind(&element); known != fCosts.cend())
            return *known;
        // Has to precede the recursion: a circular reference finds this 0 instead of descending
        // forever.
        fCosts.insert(&element, 0);
        int64_t cost = OwnCost(element);
        for (const TSVGElement& child : element.Children)
            cost += CostOf(child, depth + 1);
        if (const TSVGElement* target = element.Name == u"use" ? fWalk.Document.TargetOf(element) : nullptr)
            cost += CostOf(*target, depth + 1);
        // The cap keeps the sums from overflowing. As the budget only falls, a capped cost stays
        // above it and can be kept. The entry is looked up again, since the recursion may have
        // moved the table.
        return fCosts[&element] = std::min(cost, fBudget + 1);
    }

    const TSVGWalk& fWalk;
    // The targets of the `use` elements around the current element, outermost first; empty outside
    // of any.
    std::vector<const TSVGElement*> fExpanding;
    QHash<const TSVGElement*, int64_t> fCosts;
    // For a MaxTagCount of 1000 this is 50000. The multiplication is done in 64 bits, and a
    // negative setting counts as 0.
    int64_t fBudget = UseBudget * int64_t(std::max(PXGlobalSettings().SVGParams().MaxTagCount, 0));
    int fDepth = 0;
    int fPercent = 0;
    bool fStopped = false;
};

}

bool TSVGGroup::IsClipUpright() const {
    // Needs a clip with at least three points. Two adjacent sides are tested, so a quarter turn
    // still counts as upright, while a skewed clip with one level side doesn't.
    const auto isLevel = [](QPointF side) { return std::min(std::abs(side.x()), std::abs(side.y())) < 1e-6; };
    return isLevel(Clip[1] - Clip[0]) && isLevel(Clip[2] - Clip[1]);
}

// Each call has a new walker, so budget, costs and stop flag never carry over.
void WalkSVGDocument(const TSVGWalk& walk) {
    TWalker(walk).Run();
}

}
