#include "bitmap/metadata/xmp_frames.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include <QRectF>

#include "bitmap/metadata/xmp_properties.h"

namespace pixolan {

namespace {

constexpr std::array<const char*, 2> Properties = {"mwg-rs:Regions", "MP:RegionInfo"};

struct TNumber {
    qsizetype Start = 0, End = 0; // nowhere
    double Value = 0;

    TNumber() = default;
    TNumber(const QString& list, qsizetype start, qsizetype end)
        : Start(start), End(end), Value(list.mid(start, end - start).toDouble()) {
        constexpr double Believed = 1e6;
        if (!(std::abs(Value) < Believed))
            Value = 0;
        while (Start < End && list[Start].isSpace())
            ++Start;
    }
};

// Where a frame says how it lies.
struct TFrame {
    qsizetype Start = 0, End = 0;     // in its list
    std::array<TNumber, 4> Numbers{}; // x, y, width and height; a point has no size
    bool CountsFromMiddle = true;

    void Take(const QString& list, const TXmpPart& part) {
        const qsizetype index = part.Name.size() == 1 ? QStringView(u"xywh").indexOf(part.Name) : -1;
        if (index >= 0)
            Numbers[size_t(index)] = TNumber(list, part.TextStart, part.TextEnd);
        if (part.Name != u"Rectangle")
            return;
        CountsFromMiddle = false;
        qsizetype start = part.TextStart;
        for (TNumber& number : Numbers) {
            const qsizetype comma = QStringView(list).first(part.TextEnd).indexOf(',', start),
                            end = comma < 0 ? part.TextEnd : comma;
            number = TNumber(list, std::min(start, end), end);
            start = end + 1;
        }
    }

    QRectF Box() const {
        const QSizeF size(Numbers[2].Value, Numbers[3].Value);
        const QRectF box(QPointF(Numbers[0].Value, Numbers[1].Value), size);
        return CountsFromMiddle ? box.translated(-size.width() / 2, -size.height() / 2) : box;
    }

    std::array<double, 4> ValuesFor(const QRectF& box) const {
        const QPointF place = CountsFromMiddle ? box.center() : box.topLeft();
        return {place.x(), place.y(), box.width(), box.height()};
    }
};

// Nothing where no part of it is seen any more. Their format knows upright frames alone: in a picture that is
// turned by a few degrees they keep their shape, and their middle is in its place.
std::optional<QRectF> Moved(const QRectF& frame, const QTransform& way, TSize picture) {
    const QTransform toPixels = way * QTransform::fromScale(picture.Width, picture.Height);
    const QPointF middle = frame.center(), now = toPixels.map(middle);
    const auto side = [&](QPointF half) { return toPixels.map(middle + half) - toPixels.map(middle - half); };
    const QPointF across = side({frame.width() / 2, 0}), down = side({0, frame.height() / 2});
    QPointF half(std::hypot(across.x(), across.y()) / 2, std::hypot(down.x(), down.y()) / 2);
    if (std::abs(across.y()) > std::abs(across.x()) || std::abs(down.x()) > std::abs(down.y()))
        half = half.transposed();
    const QPointF start = now - half, end = now + half;
    constexpr double Seen = 0.5;
    if (std::min(end.x(), end.y()) < Seen || start.x() > picture.Width - Seen ||
        start.y() > picture.Height - Seen)
        return std::nullopt;
    const auto within = [&](QPointF point) {
        return QPointF(std::clamp(point.x() / picture.Width, 0.0, 1.0),
                       std::clamp(point.y() / picture.Height, 0.0, 1.0));
    };
    return QRectF(within(start), within(end));
}

struct TEdit {
    qsizetype Start, End;
    QString Text;
};

// What has stayed the same keeps its digits.
void Write(const TNumber& number, double value, std::vector<TEdit>& edits) {
    constexpr int Digits = 6;
    if (number.End == 0 || std::abs(number.Value - value) < 0.5e-6)
        return;
    QString text = QString::number(value, 'f', Digits);
    while (text.endsWith('0'))
        text.chop(1);
    edits.push_back({number.Start, number.End, text.endsWith('.') ? text.chopped(1) : text});
}

struct TFrameList {
    TFrame Picture; // has its size, in pixels
    std::vector<TFrame> Frames;

    explicit TFrameList(const QString& list) {
        const std::vector<TXmpPart> parts = XmpParts(list);
        for (size_t i = 0; i < parts.size();) {
            const TXmpPart& entry = parts[i];
            if (entry.Name != u"li") {
                Picture.Take(list, parts[i++]);
                continue;
            }
            TFrame& frame = Frames.emplace_back(TFrame{entry.Start, entry.End});
            for (; i < parts.size() && parts[i].Start < entry.End; ++i)
                frame.Take(list, parts[i]);
        }
    }
};

QString Moved(const QString& list, const QTransform& way, TSize picture) {
    const TFrameList found(list);
    std::vector<TEdit> edits;
    Write(found.Picture.Numbers[2], picture.Width, edits);
    Write(found.Picture.Numbers[3], picture.Height, edits);
    for (const TFrame& frame : found.Frames)
        if (frame.Numbers[0].Start == frame.Numbers[0].End) {
            continue; // it tells no place
        } else if (const std::optional<QRectF> box = Moved(frame.Box(), way, picture)) {
            const std::array<double, 4> values = frame.ValuesFor(*box);
            for (size_t i = 0; i < values.size(); ++i)
                Write(frame.Numbers[i], values[i], edits);
        } else {
            edits.push_back({frame.Start, frame.End, QString()});
        }
    std::ranges::sort(edits, {}, &TEdit::Start);
    QString moved;
    qsizetype at = 0;
    for (const TEdit& edit : edits) {
        moved += list.sliced(at, edit.Start - at) + edit.Text;
        at = edit.End;
    }
    return moved + list.sliced(at);
}

// Some programs count from the picture as it is stored, others from that which they show. The size that they
// write beside the frames tells which, where the two differ in theirs.
bool CountsFromUpright(const QString& list, const TXmpFrames::TPicture& picture) {
    constexpr int FirstOnItsSide = 5;
    const TFrame told = TFrameList(list).Picture;
    const double width = told.Numbers[2].Value, height = told.Numbers[3].Value;
    return picture.Orientation >= FirstOnItsSide &&
           (width - height) * (picture.Size.Width - picture.Size.Height) < 0;
}

}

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
    for (size_t i = 0; i < lists.size(); ++i)
        if (QString list = XmpElement(packet, Properties[i]); list.size() <= Longest)
            lists[i] = std::move(list);
    return lists;
}

void TXmpFrames::SetLists(const TLists& lists, QByteArray& packet) {
    for (size_t i = 0; i < lists.size(); ++i)
        if (!lists[i].isEmpty())
            SetXmpElement(packet, Properties[i], lists[i]);
}

bool TXmpFrames::TPlace::IsSame(const QTransform& way, TSize picture) const {
    const auto parts = [](const QTransform& t) {
        return std::array{t.m11(), t.m12(), t.m21(), t.m22(), t.dx(), t.dy()};
    };
    constexpr double Rounding = 1e-6;
    return Picture == picture && std::ranges::equal(parts(way), parts(Way), [](double one, double other) {
               return std::abs(one - other) < Rounding;
           });
}

void TXmpFrames::Move(QByteArray& packet, const TPicture& before, const QTransform& way, TSize now) {
    const TLists lists = ListsOf(packet);
    if (lists == TLists() || std::min({before.Size.Width, before.Size.Height, now.Width, now.Height}) < 1)
        return;
    const QTransform toPixels = QTransform::fromScale(before.Size.Width, before.Size.Height);
    const auto go = [&](const QTransform& step, TSize picture) {
        fWay *= step;
        const auto known =
            std::ranges::find_if(fPlaces, [&](const TPlace& place) { return place.IsSame(fWay, picture); });
        const size_t next = size_t(known - fPlaces.begin());
        if (known == fPlaces.end()) {
            TPlace place{fWay, picture, {}};
            for (size_t i = 0; i < lists.size(); ++i)
                place.Lists[i] = Moved(fPlaces[fPresent].Lists[i], step, picture);
            fPlaces.push_back(std::move(place));
        }
        fPresent = next;
    };
    if (fPlaces.empty() || lists != fPlaces[fPresent].Lists) {
        fPlaces = {{{}, before.Size, lists}};
        fPresent = 0;
        fWay = {};
        if (CountsFromUpright(lists[0], before))
            go(QTransform::fromScale(before.Size.Height, before.Size.Width) *
                   WayOfOrientation(before.Orientation, before.Size).inverted() * toPixels.inverted(),
               before.Size);
    }
    go(toPixels * way * QTransform::fromScale(now.Width, now.Height).inverted(), now);
    SetLists(fPlaces[fPresent].Lists, packet);
}

void TXmpFrames::KeepThoseOf(const QByteArray& file, QByteArray& packet) const {
    if (!fPlaces.empty() && ListsOf(packet) == fPlaces[fPresent].Lists)
        SetLists(ListsOf(file), packet);
}

}
