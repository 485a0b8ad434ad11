/*
 * Turns PDF objects into numbers, Qt values and bytes, and writes such values back. `Key`, `Items`
 * and `NumberOf` check the type of an object before they read it, and the page search, colours and
 * points build on them. A handle refers to an object that others may share, so what is replaced
 * through it changes the document itself. `OwnDictionary` therefore has to come before an edit
 * that is meant for one parent only.
 */
#include "platform/adapters/pdf_structure/pdf_objects.h"

#include <algorithm>
#include <cmath>

#include <QColor>

namespace pixolan {

TObject Key(TObject object, const std::string& key) {
    if (object.isStream())
        object = object.getDict();
    return object.isDictionary() ? object.getKey(key) : TObject::newNull();
}

std::vector<TObject> Items(TObject array) {
    return array.isArray() ? array.getArrayAsVector() : std::vector<TObject>();
}

// Direct objects have no number of their own, so they count as new each time and are never added
// to `seen`.
bool IsNew(const TObject& object, std::set<QPDFObjGen>& seen) {
    return !object.isIndirect() || seen.insert(object.getObjGen()).second;
}

// Walks down the page tree and skips whole branches by their /Count. For index 4 and two branches
// with 3 and 2 pages, the first is skipped, which leaves 1, and the second branch gives its kid 1.
TObject FindPage(QPDF& pdf, int index) {
    // Ends the walk in a damaged tree where a node is its own descendant.
    constexpr int Deepest = 100;
    const auto pagesBelow = [](const TObject& node) {
        // A node without /Kids is a page. A branch without /Count has 0 pages here and is skipped.
        return Key(node, "/Kids").isNull() ? 1 : NumberOf(Key(node, "/Count"));
    };
    TObject node = Key(pdf.getRoot(), "/Pages");
    double before = index;
    for (int depth = 0; depth < Deepest && Key(node, "/Kids").isArray(); ++depth) {
        TObject kids = Key(node, "/Kids"); // not copied, as a node can have thousands
        const int count = kids.getArrayNItems();
        int kid = 0;
        // `before` becomes 0, so that the loop below stays at the kid that was picked.
        if (pagesBelow(node) == count) // each kid is a page and needn't be read
            kid = int(std::exchange(before, 0));
        for (; kid < count && before >= pagesBelow(kids.getArrayItem(kid)); ++kid)
            before -= pagesBelow(kids.getArrayItem(kid));
        node = kid < count ? kids.getArrayItem(kid) : TObject::newNull();
    }
    return node;
}

double NumberOf(TObject object) {
    return object.isNumber() ? object.getNumericValue() : 0;
}

// Adding 4 keeps negative angles in range: -90 gives -1, then 3. Angles between quarters are cut
// towards 0.
int QuartersOf(const TObject& angle) {
    const double degrees = std::fmod(NumberOf(angle), 360);
    // Converting an infinite value or NaN to int would be undefined.
    return std::isfinite(degrees) ? (int(degrees) / 90 + 4) % 4 : 0;
}

QString TextOf(TObject object) {
    return object.isString() ? QString::fromStdString(object.getUTF8Value()) : QString();
}

// The name keeps its slash, as in "/Form".
QByteArray NameOf(TObject object) {
    return object.isName() ? QByteArray::fromStdString(object.getName()) : QByteArray();
}

QRectF BoxOf(TObject object) {
    if (!object.isRectangle())
        return {};
    const TObject::Rectangle box = object.getArrayAsRectangle();
    return QRectF(QPointF(box.llx, box.lly), QPointF(box.urx, box.ury)).normalized();
}

// The number of values alone decides the colour space. Values outside 0 to 1 are clamped.
std::optional<QRgb> ColorOf(const std::vector<double>& values) {
    const auto at = [&](size_t i) { return float(std::clamp(values[i], 0.0, 1.0)); };
    if (values.size() == 1)
        return QColor::fromRgbF(at(0), at(0), at(0)).rgb();
    if (values.size() == 3)
        return QColor::fromRgbF(at(0), at(1), at(2)).rgb();
    if (values.size() == 4)
        return QColor::fromCmykF(at(0), at(1), at(2), at(3)).rgb();
    return std::nullopt;
}

std::optional<QRgb> ColorOf(const TObject& array) {
    std::vector<double> values;
    for (const TObject& value : Items(array))
        values.push_back(NumberOf(value));
    return ColorOf(values);
}

// Returns a copy of the unpacked data. Throws if the library can't undo the filters of the stream.
QByteArray BytesOf(TObject stream) {
    const std::shared_ptr<Buffer> data = stream.getStreamData();
    return QByteArray(reinterpret_cast<const char*>(data->getBuffer()), qsizetype(data->getSize()));
}

TObject NewText(const QString& text) {
    return TObject::newUnicodeString(text.toStdString());
}

// In a PDF y grows upwards, so top() is the lower edge, just as `BoxOf` reads it.
TObject NewBox(const QRectF& box) {
    return TObject::newFromRectangle({box.left(), box.top(), box.right(), box.bottom()});
}

QPDFMatrix MatrixOf(const QTransform& m) {
    return {m.m11(), m.m12(), m.m21(), m.m22(), m.dx(), m.dy()};
}

// Only the top level is copied. For a deeper dictionary, call this again with the returned one as
// parent.
TObject OwnDictionary(TObject parent, const std::string& key) {
    TObject old = parent.getKey(key);
    TObject own = old.isDictionary() ? old.shallowCopy() : TObject::newDictionary();
    parent.replaceKey(key, own);
    return own;
}

// `filter` only states how `data` is coded already; nothing is packed here. Null means plain
// bytes.
void SetData(TObject stream, const QByteArray& data, TObject filter, TObject parameters) {
    auto buffer = std::make_shared<Buffer>(size_t(data.size()));
    std::copy(data.begin(), data.end(), buffer->getBuffer());
    stream.replaceStreamData(buffer, filter, parameters);
}

void SetDeflated(TObject stream, const QByteArray& data) {
    // For empty data qCompress returns no zlib stream, so it is stored without a filter.
    if (data.isEmpty())
        return SetData(stream, data, TObject::newNull(), TObject::newNull());
    // Qt puts the length before the zlib stream.
    SetData(stream, qCompress(data).mid(4), TObject::newName("/FlateDecode"), TObject::newNull());
}

// Maps x and y apart from each other, so `change` may scale and move but not rotate or shear.
// Scaled by 2 and moved by 10 and 5, the point 1 2 becomes 12 9. Arrays are followed one level
// deep, which also bounds the recursion.
TObject TransformedPoints(TObject points, const QTransform& change, int depth) {
    std::vector<TObject> items = Items(points);
    for (size_t i = 0; i < items.size(); ++i) {
        if (items[i].isArray() && depth == 0)
            items[i] = TransformedPoints(items[i], change, 1);
        else if (const double value = NumberOf(items[i]); i % 2 == 0)
            items[i] = TObject::newReal(change.map(QPointF(value, 0)).x(), 3);
        else
            items[i] = TObject::newReal(change.map(QPointF(0, value)).y(), 3);
    }
    return TObject::newArray(items);
}

// References to the number stay and then read as null. A direct object has no number and is left
// alone.
void Forget(QPDF& pdf, const TObject& object) {
    if (object.isIndirect())
        pdf.replaceObject(object.getObjGen(), TObject::newNull());
}

void RunFilters(QPDF& pdf) {
    // The data arrives unpacked, so null removes the old filter and its parameters, which no
    // longer fit.
    for (TObject object : pdf.getAllObjects())
        if (object.isStream() && object.isDataModified())
            object.replaceStreamData(object.getStreamData(), TObject::newNull(), TObject::newNull());
}

}
