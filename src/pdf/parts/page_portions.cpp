#include "pdf/parts/page_portions.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "pdf/parts/content_state.h"
#include "platform/budget.h"

namespace pixolan {

namespace {

// Above these limits, a page takes too long, or has too many layers to be useful.
constexpr size_t MostPortions = 500;
constexpr size_t MostSettings = 1000; // at one level
constexpr size_t MostLevels = 1000;
constexpr qsizetype MostBytes = 64 << 20;
// Each operation may be compared with all settings at its level. In addition, it takes the time of 20
// comparisons.
constexpr TDocumentCost Comparisons{100e6, 0};
constexpr int64_t ComparisonsOfAnOperation = 20;

// The start of a line of text, in user space.
struct TTextLine {
    QTransform Place;
    double FontSize = 0;
};

// Whether `next` is the next line of the paragraph, or continues the same line.
bool Follows(const TTextLine& line, const TTextLine& next) {
    if (!line.Place.isInvertible())
        return false;
    const QTransform step = next.Place * line.Place.inverted();
    const double size = next.FontSize * std::hypot(step.m21(), step.m22());
    const auto [smaller, larger] = std::minmax(size, line.FontSize);
    const double down = -step.dy() / larger;
    const bool isParallel = std::abs(step.m12()) < 0.01 * std::abs(step.m11());
    return isParallel && (std::abs(down) < 0.5 || (down > 0 && down < 1.7 && larger < 1.2 * smaller));
}

double AreaOf(const QRectF& box) {
    return box.width() * box.height();
}

// Whether the two fill a rectangle side by side, or one covers the other. A photograph on a larger one stays
// separate.
bool FitTogether(const QRectF& one, const QRectF& other) {
    const auto [smaller, larger] = std::minmax({AreaOf(one), AreaOf(other)});
    return smaller > 0 && AreaOf(one | other) < 1.01 * (smaller + larger) &&
           (AreaOf(one & other) < 0.1 * smaller || smaller > 0.9 * larger);
}

// What has been set since the last `q`.
struct TLevel : TPdfContentState {
    using TSetting = std::pair<QByteArray, QByteArray>; // what is set, and the content that sets it

    std::vector<TSetting> Settings;

    // A later setting for the same thing replaces the earlier one. Settings with an empty `what` are all
    // kept.
    void Keep(const QByteArray& what, const QByteArray& how) {
        if (!what.isEmpty())
            if (const auto old =
                    std::ranges::find(Settings.rbegin(), Settings.rend(), what, &TSetting::first);
                old != Settings.rend())
                Settings.erase(old.base() - 1);
        Settings.emplace_back(what, how);
    }
};

class TPageCutter {
public:
    TPageCutter(IPdfStructure& document, int page, const std::function<bool()>& goesOn)
        : fDocument(document), fPage(page), fContent(document.Content(page, goesOn)),
          fWork(Comparisons, 0, goesOn) {}

    std::vector<TPdfPortion> Cut() {
        const std::vector<TPdfPortion> whole{{TPdfPortion::Drawing, fContent.Bytes}};
        try {
            for (fAt = 0; fAt < fContent.Operations.size(); ++fAt) {
                fWork.Take(int64_t(Now().Settings.size()) + ComparisonsOfAnOperation);
                Take(fContent.Operations[fAt]);
                if (fCuts.size() > MostPortions || fBytes > MostBytes || fLevels.size() > MostLevels ||
                    Now().Settings.size() > MostSettings)
                    return whole;
            }
        } catch (const EPlatformError&) {
            return whole;
        }
        std::vector<TPdfPortion> portions;
        for (size_t i = 0; i < fCuts.size(); ++i) {
            const qsizetype end = i + 1 < fCuts.size() ? fCuts[i + 1].Start : fContent.Bytes.size();
            portions.push_back(
                {fCuts[i].Kind, fCuts[i].State + fContent.Bytes.mid(fCuts[i].Start, end - fCuts[i].Start)});
        }
        return portions;
    }

private:
    struct TCut {
        TPdfPortion::TKind Kind = TPdfPortion::Drawing;
        qsizetype Start = 0;
        QByteArray State = {}; // content that restores the state at this place
    };

    TLevel& Now() { return fLevels.back(); }

    QByteArray BytesOf(size_t first, size_t last) const {
        const qsizetype start = fContent.Operations[first].Start;
        return fContent.Bytes.mid(start, fContent.Operations[last].End - start) + '\n';
    }

    void Take(const TPdfOperation& operation) {
        const QByteArray& name = operation.Operator;
        if (IsOneOf(name, {"m", "l", "c", "v", "y", "re", "h", "W", "W*", "BI", "ID"})) {
            fFigure = fFigure.value_or(fAt);
            fClips = fClips || name.startsWith('W');
        } else if (IsOneOf(name, {"f", "F", "f*", "B", "B*", "b", "b*", "S", "s", "n", "EI"})) {
            EndFigure(name);
        } else if (name == "sh") {
            Paint(TPdfPortion::Drawing, fAt, true);
        } else if (name == "Do") {
            PaintObject(operation.Name);
        } else if (ShowsText(operation)) {
            ShowText(operation);
        } else if (name == "q") {
            fLevels.push_back({Now(), {}});
        } else if (name == "Q") {
            if (fLevels.size() > 1)
                fLevels.pop_back();
            if (fLevels.size() < fClippedLevel)
                fClippedLevel = 0;
        } else if (IsOneOf(name, {"BMC", "BDC"})) {
            fMarks.push_back(BytesOf(fAt, fAt));
        } else if (name == "EMC") {
            if (!fMarks.empty())
                fMarks.pop_back();
        } else {
            Set(operation);
        }
    }

    void EndFigure(const QByteArray& name) {
        const size_t start = std::exchange(fFigure, std::nullopt).value_or(fAt);
        if (name == "EI")
            PaintPicture(start);
        else if (name != "n")
            Paint(IsPartOfText(start) ? TPdfPortion::Text : TPdfPortion::Drawing, start, true);
        if (std::exchange(fClips, false) && start < fAt)
            Now().Keep({}, BytesOf(start, fAt - 1) + "n\n");
    }

    // Whether the figure is a stroke under or through the last line.
    bool IsPartOfText(size_t start) const {
        if (fCuts.back().Kind != TPdfPortion::Text || !fLine.Place.isInvertible())
            return false;
        QPolygonF points;
        for (size_t i = start; i < fAt; ++i) {
            const std::vector<double>& numbers = fContent.Operations[i].Numbers;
            for (size_t k = 0; k + 1 < numbers.size(); k += 2)
                points << QPointF(numbers[k], numbers[k + 1]);
            if (fContent.Operations[i].Operator == "re" && numbers.size() == 4)
                points.back() += points[points.size() - 2];
        }
        const QRectF box = (fLevels.back().ToUser * fLine.Place.inverted()).map(points).boundingRect();
        return box.height() < 0.2 * fLine.FontSize && box.top() > -0.25 * fLine.FontSize &&
               box.bottom() < fLine.FontSize;
    }

    void PaintPicture(size_t start) {
        const QRectF box = Now().ToUser.mapRect(QRectF(0, 0, 1, 1));
        const bool continues = FitTogether(fPicture, box);
        Paint(TPdfPortion::Picture, start, continues);
        fPicture = continues ? fPicture | box : box;
    }

    void PaintObject(const QByteArray& name) {
        if (fDocument.IsImage(fPage, name))
            return PaintPicture(fAt);
        Paint(fDocument.TextFormStyle(fPage, name) ? TPdfPortion::Text : TPdfPortion::Picture, fAt, false);
        fPicture = {};
        fLine = {};
    }

    void ShowText(const TPdfOperation& operation) {
        TPdfContentState after = Now();
        after.Take(operation);
        const TTextLine line{after.Line * after.ToUser, after.FontSize};
        fLineBegins = fLineBegins || IsOneOf(operation.Operator, {"'", "\""});
        if (after.TextMode != after.Invisible)
            Paint(TPdfPortion::Text, fAt, Follows(fLine, line));
        if (after.TextMode >= after.FirstClipping && fClippedLevel == 0)
            fClippedLevel = fLevels.size();
        Move(operation);
        fLine = line;
        fLineBegins = false;
        static_cast<TPdfContentState&>(Now()) = after;
    }

    // Continues the current portion, or begins another one at `start`.
    void Paint(TPdfPortion::TKind kind, size_t start, bool continues) {
        if (!std::exchange(fHasPainted, true)) {
            fCuts.back().Kind = kind;
        } else if ((kind != fCuts.back().Kind || !continues) && fClippedLevel == 0 &&
                   (!fInText || fLineBegins)) {
            fCuts.push_back({kind, fContent.Operations[start].Start, Opening()});
            fBytes += fCuts.back().State.size();
        }
    }

    QByteArray Opening() const {
        QByteArray content = fMarks.join();
        for (const TLevel& level : fLevels) {
            if (&level != &fLevels.front())
                content += "q\n";
            for (const auto& setting : level.Settings)
                content += setting.second;
            content += level.TextCalls.values().join();
        }
        return fInText ? content + "BT\n" + fMoves : content;
    }

    void Move(const TPdfOperation& operation) {
        const QByteArray& name = operation.Operator;
        if (IsOneOf(name, {"T*", "'", "\""}))
            fMoves += "0 " + QByteArray::number(-Now().Leading, 'f', 9) + " Td\n";
        else if (IsOneOf(name, {"Td", "TD"}))
            fMoves += BytesOf(fAt, fAt).replace("TD", "Td"); // the leading is among the settings
        else if (name == "Tm")
            fMoves = BytesOf(fAt, fAt);
        else if (name == "BT")
            fMoves.clear();
    }

    void Set(const TPdfOperation& operation) {
        const QByteArray& name = operation.Operator;
        Move(operation);
        Now().Take(operation);
        if (IsOneOf(name, {"BT", "Td", "TD", "Tm", "T*", "ET"})) {
            fLineBegins = true;
            fInText = name != "ET";
        } else if (name == "cm") {
            Now().Keep({}, BytesOf(fAt, fAt));
        } else if (name == "gs") {
            // The matrix determines where a soft mask is.
            Now().Keep("gs" + operation.Name + ToOperands(Now().ToUser, 5), BytesOf(fAt, fAt));
        } else if (IsOneOf(name, {"g", "rg", "k", "cs"})) {
            Now().Keep("cs", BytesOf(fAt, fAt));
        } else if (IsOneOf(name, {"G", "RG", "K", "CS"})) {
            Now().Keep("CS", BytesOf(fAt, fAt));
        } else if (IsOneOf(name, {"sc", "scn"})) {
            Now().Keep("sc", BytesOf(fAt, fAt));
        } else if (IsOneOf(name, {"SC", "SCN"})) {
            Now().Keep("SC", BytesOf(fAt, fAt));
        } else if (IsOneOf(name, {"w", "J", "j", "M", "d", "ri", "i", "Tr"})) {
            Now().Keep(name, BytesOf(fAt, fAt));
        }
    }

    IPdfStructure& fDocument;
    const int fPage;
    const TPdfContent fContent;
    TWorkBudget fWork;
    size_t fAt = 0; // index of the current operation
    std::vector<TLevel> fLevels{TLevel()};
    QByteArrayList fMarks; // the open marks, between which optional content may be hidden
    std::vector<TCut> fCuts{TCut()};
    qsizetype fBytes = 0;
    bool fHasPainted = false;

    std::optional<size_t> fFigure; // start of the current path or picture
    bool fClips = false;           // the current path clips
    size_t fClippedLevel = 0;      // clipped by letters, to which the clipped content belongs; 0: none
    bool fInText = false;
    QByteArray fMoves;        // all steps from the start of the text to that of the line, as each is rounded
    bool fLineBegins = false; // no text has been shown on the line yet
    TTextLine fLine;          // the last one that was shown
    QRectF fPicture;          // box of the last pictures that fit together
};

}

std::vector<TPdfPortion> CutIntoPortions(IPdfStructure& document, int page,
                                         const std::function<bool()>& goesOn) {
    return TPageCutter(document, page, goesOn).Cut();
}

}
