/*
 * Keeps the frames that an XMP packet draws around parts of a picture in place when the picture is
 * turned or cut. Move takes the text of two properties from the packet, parses the numbers
 * together with their positions, maps the frames through the canvases of a path and replaces just
 * the digits that changed. fWritten holds the lists and path to start from, fPresent those of the
 * last move. Each move is computed from fWritten, so rounding doesn't add up, and a packet that
 * differs from fPresent starts anew.
 */
#include "bitmap/metadata/xmp_frames.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include <QRectF>

#include "bitmap/metadata/xmp_properties.h"
#include "foundation/definitions/orientation.h"

namespace pixolan {

namespace {

// The index is also that in TLists. Move looks at the first list to find out how the frames are
// counted.
constexpr std::array<const char*, 2> Properties = {"mwg-rs:Regions", "MP:RegionInfo"};

// A number with its place in the list's text, so that it can be replaced there without touching
// anything around it.
struct TNumber {
    qsizetype Start = 0, End = 0; // 0 when it is missing
    double Value = 0;

    TNumber() = default;
    TNumber(const QString& list, qsizetype start, qsizetype end)
        : Start(start), End(end), Value(list.mid(start, end - start).toDouble()) {
        constexpr double Believed = 1e6;
        // Written with a negation so that NaN, for which each comparison is false, becomes 0 too.
        if (!(std::abs(Value) < Believed))
            Value = 0;
        // Leading blanks stay outside the range and so survive a replacement.
        while (Start < End && list[Start].isSpace())
            ++Start;
    }
};

// A frame as its list describes it.
struct TFrame {
    qsizetype Start = 0, End = 0;     // in its list
    std::array<TNumber, 4> Numbers{}; // x, y, width and height; a point has no size
    bool CountsFromMiddle = true;

    void Take(const QString& list, const TXmpPart& part) {
        // The position in "xywh" is the index in Numbers, so "w" fills Numbers[2].
        const qsizetype index = part.Name.size() == 1 ? QStringView(u"xywh").indexOf(part.Name) : -1;
        if (index >= 0)
            Numbers[size_t(index)] = TNumber(list, part.TextStart, part.TextEnd);
        if (part.Name != u"Rectangle")
            return;
        // This form gives the top left corner instead of the middle, as four numbers with commas:
        // "0.1, 0.2, 0.3, 0.4" has its x at 0.1 and its height at 0.4.
        CountsFromMiddle = false;
        qsizetype start = part.TextStart;
        for (TNumber& number : Numbers) {
            const qsizetype comma = QStringView(list).first(part.TextEnd).indexOf(',', start),
                            end = comma < 0 ? part.TextEnd : comma;
            // After the last comma, start lies beyond the text. The minimum then makes an empty
            // number at its end.
            number = TNumber(list, std::min(start, end), end);
            start = end + 1;
        }
    }

    QRectF Box() const {
        const QSizeF size(Numbers[2].Value, Numbers[3].Value);
        const QRectF box(QPointF(Numbers[0].Value, Numbers[1].Value), size);
        return CountsFromMiddle ? box.translated(-size.width() / 2, -size.height() / 2) : box;
    }

    // The reverse of Box: turns a box back into the numbers of the form that the frame was read
    // from.
    std::array<double, 4> ValuesFor(const QRectF& box) const {
        const QPointF place = CountsFromMiddle ? box.center() : box.topLeft();
        return {place.x(), place.y(), box.width(), box.height()};
    }
};

// Moves both corners to the nearest point inside the edges. A frame wholly outside shrinks to no
// width or height at the border.
QRectF Within(const QRectF& edges, const QRectF& frame) {
    const auto within = [&](QPointF point) {
        return QPointF(std::clamp(point.x(), edges.left(), edges.right()),
                       std::clamp(point.y(), edges.top(), edges.bottom()));
    };
    return {within(frame.topLeft()), within(frame.bottomRight())};
}

// The format has only upright frames: in a picture that is turned by a few degrees they keep their shape, and
// only their middle is in the right place.
QRectF Turned(const QRectF& frame, const QTransform& way) {
    const QPointF middle = frame.center(), now = way.map(middle);
    const auto side = [&](QPointF half) { return way.map(middle + half) - way.map(middle - half); };
    const QPointF across = side({frame.width() / 2, 0}), down = side({0, frame.height() / 2});
    QPointF half(std::hypot(across.x(), across.y()) / 2, std::hypot(down.x(), down.y()) / 2);
    // On its side, a frame swaps width and height: 40 by 20 becomes 20 by 40 after a quarter turn.
    // Both sides are tested, because a side of length 0 has no direction.
    if (std::abs(across.y()) > std::abs(across.x()) || std::abs(down.x()) > std::abs(down.y()))
        half = half.transposed();
    return {now - half, now + half};
}

// Moves a frame in a picture of the given size. Returns nothing when no part of the frame is left: what one
// canvas has cut off doesn't come back on the next.
std::optional<QRectF> Moved(const QRectF& written, TSize picture, const TPXPath& path) {
    // Frames are written as fractions of the picture, but turning needs pixels, as width and
    // height have different scales.
    QRectF frame = QTransform::fromScale(picture.Width, picture.Height).mapRect(written), moved;
    for (const TPXPlace& canvas : path) {
        const QRectF edges(0, 0, canvas.Size.Width, canvas.Size.Height);
        // Cuts the frame to what this canvas shows. It stays in the pixels of the first picture,
        // from which the way of each canvas leads, so the cuts add up from canvas to canvas.
        frame = Within(canvas.Way.inverted().mapRect(edges), frame);
        moved = Turned(frame, canvas.Way);
        // A frame has to reach at least half a pixel into the canvas to be kept.
        constexpr double Seen = 0.5;
        if (std::min(moved.right(), moved.bottom()) < Seen || moved.left() > edges.right() - Seen ||
            moved.top() > edges.bottom() - Seen)
            return std::nullopt;
        moved = QTransform::fromScale(1 / edges.width(), 1 / edges.height()).mapRect(Within(edges, moved));
    }
    return moved;
}

struct TEdit {
    qsizetype Start, End;
    QString Text;
};

// An unchanged value keeps its digits.
void Write(const TNumber& number, double value, std::vector<TEdit>& edits) {
    constexpr int Digits = 6;
    // Skips missing numbers and changes of less than half of the last digit written.
    if (number.End == 0 || std::abs(number.Value - value) < 0.5e-6)
        return;
    QString text = QString::number(value, 'f', Digits);
    // 0.250000 becomes "0.25". For 1920.000000 the zeros go first and then the point, which leaves
    // "1920".
    while (text.endsWith('0'))
        text.chop(1);
    edits.push_back({number.Start, number.End, text.endsWith('.') ? text.chopped(1) : text});
}

struct TFrameList {
    TFrame Picture; // has the picture's size, in pixels
    std::vector<TFrame> Frames;

    explicit TFrameList(const QString& list) {
        const std::vector<TXmpPart> parts = XmpParts(list);
        for (size_t i = 0; i < parts.size();) {
            const TXmpPart& entry = parts[i];
            if (entry.Name != u"li") {
                // Parts outside the list entries describe the picture as a whole.
                Picture.Take(list, parts[i++]);
                continue;
            }
            TFrame& frame = Frames.emplace_back(TFrame{entry.Start, entry.End});
            // Starts with the entry itself and takes the parts that begin before its end. This
            // relies on the parts being in the order of their starts.
            for (; i < parts.size() && parts[i].Start < entry.End; ++i)
                frame.Take(list, parts[i]);
        }
    }
};

QString Moved(const QString& list, TSize picture, const TPXPath& path) {
    const TFrameList found(list);
    std::vector<TEdit> edits;
    Write(found.Picture.Numbers[2], path.back().Size.Width, edits);
    Write(found.Picture.Numbers[3], path.back().Size.Height, edits);
    for (const TFrame& frame : found.Frames)
        if (frame.Numbers[0].Start == frame.Numbers[0].End) {
            continue; // has no place
        } else if (const std::optional<QRectF> box = Moved(frame.Box(), picture, path)) {
            const std::array<double, 4> values = frame.ValuesFor(*box);
            for (size_t i = 0; i < values.size(); ++i)
                Write(frame.Numbers[i], values[i], edits);
        } else {
            // A frame that is no longer in the picture loses its whole entry.
            edits.push_back({frame.Start, frame.End, QString()});
        }
    // Positions refer to the old text, so the edits are applied from front to back, with the
    // unchanged text between them copied.
    std::ranges::sort(edits, {}, &TEdit::Start);
    QString moved;
    qsizetype at = 0;
    for (const TEdit& edit : edits) {
        moved += list.sliced(at, edit.Start - at) + edit.Text;
        at = edit.End;
    }
    return moved + list.sliced(at);
}

// Some programs count from the picture as it is stored, others from the picture as they show it. The size
// that they write beside the frames tells which, if one of the two is upright and the other isn't.
bool CountsFromUpright(const QString& list, TSize stored, int orientation) {
    const TFrame told = TFrameList(list).Picture;
    const double width = told.Numbers[2].Value, height = told.Numbers[3].Value;
    // The product is negative when one size is wide and the other tall: stored as 4000 by 3000 and
    // told as 3000 by 4000 gives 1000 times -1000. A missing or square size gives no sign, and the
    // frames count from the stored picture.
    return LiesOnItsSide(orientation) && (width - height) * (stored.Width - stored.Height) < 0;
}

}

// Leads from the stored picture, whose size is `before`, to the upright one. With orientation 6
// and 400 by 300 pixels, x becomes 300 - y and y becomes x, so the top left corner goes to the top
// right. Values outside 2 to 8 change nothing.
QTransform TXmpFrames::WayOfOrientation(int orientation, TSize before) {
    const double w = before.Width, h = before.Height;
    switch (orientation) {
    case 2:
        return {-1, 0, 0, 1, w, 0};
    case 3:
        return {-1, 0, 0, -1, w, h};
    case 4:
        return {1, 0, 0, -1, 0, h};
    case 5:
        return {0, 1, 1, 0, 0, 0};
    case 6:
        return {0, 1, -1, 0, h, 0};
    case 7:
        return {0, -1, -1, 0, h, w};
    case 8:
        return {0, -1, 1, 0, 0, w};
    default:
        return {};
    }
}

TXmpFrames::TLists TXmpFrames::ListsOf(const QByteArray& packet) {
    constexpr qsizetype Longest = 500'000; // a thousand faces; more would make each turn slow
    TLists lists;
    // A list that is too long stays empty here, and SetLists then leaves it in the packet as it
    // is.
    for (size_t i = 0; i < lists.size(); ++i)
        if (QString list = XmpElement(packet, Properties[i]); list.size() <= Longest)
            lists[i] = std::move(list);
    // Pages with the same lists share them.
    static thread_local TLists last;
    if (last != lists)
        last = std::move(lists);
    return last;
}

void TXmpFrames::SetLists(const TLists& lists, QByteArray& packet) {
    for (size_t i = 0; i < lists.size(); ++i)
        if (!lists[i].isEmpty())
            SetXmpElement(packet, Properties[i], lists[i]);
}

void TXmpFrames::Move(QByteArray& packet, const TPXPath& before, const TPXPath& now, int orientation) {
    const TLists lists = ListsOf(packet);
    const TSize from = before.back().Size, to = now.back().Size;
    if (lists == TLists() || std::min({from.Width, from.Height, to.Width, to.Height}) < 1)
        return;
    const auto moved = [](TLists all, TSize picture, const TPXPath& path) {
        for (QString& list : all)
            list = Moved(list, picture, path);
        return all;
    };
    // Something other than the last move has changed the packet or the path, so this state becomes
    // the new start. Only different lists count as a change of the frames.
    if (lists != fPresent.Lists || before != fPresent.Path) {
        fIsChanged |= lists != fPresent.Lists;
        fWritten = {before, lists};
        // Turns frames that count from the upright picture back to the stored one, so that the
        // paths apply to them.
        if (CountsFromUpright(lists[0], from, orientation))
            fWritten.Lists = moved(lists, {from.Height, from.Width},
                                   {{WayOfOrientation(orientation, from).inverted(), from}});
    }
    // Back at the starting path, the lists are taken as they were, digit for digit, and entries
    // removed on the way return.
    fPresent = {now, now == fWritten.Path
                         ? fWritten.Lists
                         : moved(fWritten.Lists, fWritten.Path.back().Size, PathSince(fWritten.Path, now))};
    SetLists(fPresent.Lists, packet);
}

void TXmpFrames::TakeAsRead(const QByteArray& packet) {
    fPresent.Lists = ListsOf(packet);
    fIsChanged = false;
}

// Puts the lists of `file` into the packet if moves alone have changed its frames since
// TakeAsRead. Otherwise the packet keeps its own, and the result is false.
bool TXmpFrames::KeepThoseOf(const QByteArray& file, QByteArray& packet) const {
    if (fIsChanged || ListsOf(packet) != fPresent.Lists)
        return false;
    SetLists(ListsOf(file), packet);
    return true;
}

}
