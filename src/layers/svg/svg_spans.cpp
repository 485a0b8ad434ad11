// Texts of several spans. Each begins where the last one ended, unless it has a position of its own, and may
// be raised or lowered.
#include <algorithm>
#include <functional>
#include <set>

#include "foundation/geometry/geometry.h"
#include "layers/svg/svg_values.h"
#include "layers/svg/svg_walk.h"
#include "platform/budget.h"

namespace pixolan {

namespace {

// Read walks through the nested spans and moves a pen along; Add turns their characters into runs
// at the pen's place. The runs collect in fLine until a new position or the end of the text, when
// EndLine puts them in visual order and writes each out as a `text` element of its own. An object
// serves for one text, and the context must outlive it.
class TSpanSplitter {
public:
    TSpanSplitter(const TSVGContext& context, double layerScale)
        : fContext(context), fLayerScale(layerScale) {}

    std::vector<TSVGSpan> Split(const TSVGElement& text, const TSVGStyle& style) {
        Read(text, style);
        EndLine();
        return std::move(fSpans);
    }

private:
    struct TRun {
        QString Text;
        TSVGStyle Style;
        QPointF Start;
        double Width;
    };

    void Read(const TSVGElement& element, const TSVGStyle& style) {
        const auto length = [&](QStringView name, double whole, double absent) {
            return ParseSVGLength(FirstOfSVGList(element.Attribute(name)), whole, absent, style.FontPixels());
        };
        // The runs so far have to be finished before the pen jumps, as anchor and direction apply
        // to them alone.
        if (!element.Attribute(u"x").isEmpty() || !element.Attribute(u"y").isEmpty())
            EndLine();
        const QSizeF whole = fContext.ViewBox;
        // Without a position of its own the element goes on at the pen, and `dx` and `dy` are
        // added in both cases. With the pen at 50, a `dx` of 5 leads to 55; together with an `x`
        // of 10 it leads to 15.
        fPen = {length(u"x", whole.width(), fPen.x()) + length(u"dx", whole.width(), 0),
                length(u"y", whole.height(), fPen.y()) + length(u"dy", whole.height(), 0)};
        for (const TSVGElement& child : element.Children) {
            // Children without a name hold the characters between the tags.
            if (child.Name.isEmpty()) {
                Add(SVGBlanks(child.Text, style), style);
            } else if (child.Name == u"tspan" || child.Name == u"textPath" || child.Name == u"a") {
                const TSVGStyle inner = style.For(child);
                if (inner.Hides())
                    continue;
                const double raised = Raised(inner, style.FontPixels());
                // Up is negative. Only this shift is taken back afterwards, so a `dy` inside the
                // span goes on applying to the text that follows.
                fPen.ry() -= raised;
                Read(child, inner);
                fPen.ry() += raised;
            }
        }
    }

    // Returns the `baseline-shift` in pixels. `em` is the font size of the text around.
    static double Raised(const TSVGStyle& span, double em) {
        const QString& shift = span[TSVGStyle::BaselineShift];
        // In text of 20 pixels, `super` raises by 8 and `sub` lowers by 4.
        return shift == u"super" ? 0.4 * em : shift == u"sub" ? -0.2 * em : ParseSVGLength(shift, em, 0, em);
    }

    void Add(const QString& characters, const TSVGStyle& style) {
        TSVGTextStyle font;
        ReadSVGTextStyle(style, fContext, font);
        // The system takes about a millisecond to find each font in each size.
        constexpr int64_t findingFont = 250'000;
        // Charged once for each pair of family and size.
        if (fContext.Work && fFonts.emplace(font.FontFamily, font.FontSize).second)
            fContext.Work->Take(findingFont);
        // The letters of a layer are as large as whole pixels.
        if (fLayerScale > 0)
            font.FontSize = std::max(RoundCoordinate(font.FontSize * fLayerScale), 1) / fLayerScale;
        const auto passBlank = [&] {
            // A blank moves the pen once, even if one run ends with it and the next begins with
            // another, and not at all at the start of a line.
            if (!fLine.empty() && !std::exchange(fAfterBlank, true))
                fPen.rx() += SVGTextWidth(QStringLiteral(" "), font);
        };
        const bool keepsBlanks = style.KeepsBlanks();
        if (characters.startsWith(u' ') && !keepsBlanks)
            passBlank();
        // The run begins at its first letter, as blanks around it exist only as gaps between
        // positions. Where blanks are kept, they stay in the text and count in its width.
        if (const QString words = keepsBlanks ? characters : characters.trimmed(); !words.isEmpty()) {
            fLine.push_back({words, style, fPen, SVGTextWidth(words, font)});
            fPen.rx() += fLine.back().Width;
            fAfterBlank = false;
        }
        if (characters.endsWith(u' ') && !keepsBlanks)
            passBlank();
    }

    // Reverses the order of successive runs for which `isPart` is true.
    void Mirror(const std::function<bool(const TRun&)>& isPart) {
        for (auto run = fLine.begin(); (run = std::find_if(run, fLine.end(), isPart)) != fLine.end();) {
            const auto end = std::find_if_not(run, fLine.end(), isPart);
            // Each run is reflected within the stretch from `left` to `right`, so gaps survive.
            // Runs of width 10 at 0 and 30 at 10 move to 30 and 0. Their order in fLine stays the
            // same.
            double left = run->Start.x(), right = left;
            for (const TRun& part : std::ranges::subrange(run, end)) {
                left = std::min(left, part.Start.x());
                right = std::max(right, part.Start.x() + part.Width);
            }
            for (; run != end; ++run)
                run->Start.setX(left + right - run->Start.x() - run->Width);
        }
    }

    // The anchor of the first run applies to the whole line.
    void EndLine() {
        if (fLine.empty())
            return;
        // Measured before Mirror is called, while the last run is still the one farthest along.
        const double width = fLine.back().Start.x() + fLine.back().Width - fLine.front().Start.x();
        const double shift = fLine.front().Style.AnchorIn(width);
        const auto isToRight = [](const TRun& run) { return !run.Text.isRightToLeft(); };
        if (fLine.front().Style.IsRightToLeft()) {
            // Runs that read to the right are mirrored twice and so keep their order among
            // themselves. With widths of 10, one run to the left and two to the right at 0, 10 and
            // 20 end up at 20, 0 and 10.
            Mirror(isToRight);
            Mirror([](const TRun&) { return true; });
        } else {
            Mirror(std::not_fn(isToRight));
        }
        for (TRun& run : fLine) {
            // Start.x is the left edge of the run, and in a style from right to left that is the
            // side called `end`.
            run.Style.Set(u"text-anchor", run.Style.IsRightToLeft() ? u"end" : u"start");
            fSpans.push_back({QStringLiteral("<text x=\"%1\" y=\"%2\">%3</text>")
                                  .arg(QString::number(run.Start.x() - shift, 'g', 12),
                                       QString::number(run.Start.y(), 'g', 12), run.Text.toHtmlEscaped()),
                              run.Style});
        }
        fLine.clear();
    }

    const TSVGContext& fContext;
    const double fLayerScale;
    std::vector<TSVGSpan> fSpans;
    std::vector<TRun> fLine;                     // since the last position
    std::set<std::pair<QString, double>> fFonts; // fonts that were used before
    QPointF fPen;
    bool fAfterBlank = false;
};

}

std::vector<TSVGSpan> SplitSVGText(const TSVGElement& text, const TSVGStyle& style,
                                   const TSVGContext& context, double layerScale) {
    return TSpanSplitter(context, layerScale).Split(text, style);
}

}
