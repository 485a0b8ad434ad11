// Reads and makes the objects of a PDF document, in the library's own terms. Whatever is missing in a damaged
// file reads as null, nothing or 0.
#pragma once

#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

// The library warns unless this says that its old pointer class is not needed.
#define POINTERHOLDER_TRANSITION 4
#include <qpdf/Pipeline.hh>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFMatrix.hh>

#include "platform/budget.h"
#include "platform/engines/pdf_engine.h"

namespace pixolan {

using TObject = QPDFObjectHandle;

// Returns null when `object` is no dictionary, so that a path of keys can be followed through a damaged file.
TObject Key(TObject object, const std::string& key);
std::vector<TObject> Items(TObject array);
// Whether `object` wasn't in `seen`, to which it is added. So shared objects are only looked at once.
bool IsNew(const TObject& object, std::set<QPDFObjGen>& seen);

// Returns null for a page that doesn't exist. The library's own function first reads all pages, which takes
// seconds for thousands.
TObject FindPage(QPDF& pdf, int index);

double NumberOf(TObject object);
int QuartersOf(const TObject& angle); // 0 to 3
QString TextOf(TObject object);
QByteArray NameOf(TObject object);
QRectF BoxOf(TObject object);
// Converts grey, RGB and CMYK; returns nothing for other colours.
std::optional<QRgb> ColorOf(const std::vector<double>& values);
std::optional<QRgb> ColorOf(const TObject& array);

TObject NewText(const QString& text);
TObject NewBox(const QRectF& box);
QPDFMatrix MatrixOf(const QTransform& m);
// `points` holds x and y by turns, in one array or in several within it.
TObject TransformedPoints(TObject points, const QTransform& change, int depth = 0);

// Replaces the dictionary under `key` by a copy that no other object shares, and returns it.
TObject OwnDictionary(TObject parent, const std::string& key);
// Removes an object from the document, even if links still refer to it.
void Forget(QPDF& pdf, const TObject& object);

QByteArray BytesOf(TObject stream);
void SetData(TObject stream, const QByteArray& data, TObject filter, TObject parameters);
void SetDeflated(TObject stream, const QByteArray& data);
// Applies the changes that the library makes to form fields. It makes them by filters, which don't run when
// the writer keeps the coding of streams.
void RunFilters(QPDF& pdf);

// Collects the bytes of a stream.
class TBytesPipeline final : public Pipeline {
public:
    TBytesPipeline() : Pipeline("bytes", nullptr) {}
    void write(const unsigned char* data, size_t size) override {
        Bytes.append(reinterpret_cast<const char*>(data), qsizetype(size));
    }
    void finish() override {}

    QByteArray Bytes;
};

// Finds out whether streams have at most `most` bytes together. Unpacking ends as soon as they have more.
class TLengthCheck final : public Pipeline {
public:
    explicit TLengthCheck(int64_t most) : Pipeline("length", nullptr), fRoom(most) {}
    void write(const unsigned char*, size_t size) override {
        if (!fRoom.Take(int64_t(size)))
            throw std::length_error("the stream is too long");
    }
    void finish() override {}
    bool IsPassed() const { return !fRoom.IsSpent(); }

private:
    TBudget fRoom;
};

// Reads the operators of a page's content, or of a default appearance.
class TOperationReader final : public TObject::ParserCallbacks {
public:
    // Each operation takes one unit of the budget, which is borrowed.
    explicit TOperationReader(TWorkBudget* work = nullptr) : fWork(work) {}

    void handleObject(TObject object, size_t offset, size_t length) override {
        if (std::exchange(fAtStart, false))
            fNext.Start = qsizetype(offset);
        if (object.isNumber())
            fNext.Numbers.push_back(object.getNumericValue());
        else if (object.isName())
            fNext.Name = QByteArray::fromStdString(object.unparse());
        else if (object.isString())
            fNext.Text = QByteArray::fromStdString(object.getStringValue());
        for (TObject& item : Items(object)) {
            fNext.Tightening += NumberOf(item);
            if (item.isString())
                fNext.Text += QByteArray::fromStdString(item.getStringValue());
        }
        if (!object.isOperator())
            return;
        if (fWork)
            fWork->Take(1);
        fNext.Operator = QByteArray::fromStdString(object.getOperatorValue());
        fNext.End = qsizetype(offset + length);
        Operations.push_back(std::exchange(fNext, {}));
        fAtStart = true;
    }
    void handleEOF() override {}

    std::vector<TPdfOperation> Operations;

private:
    TWorkBudget* fWork;
    TPdfOperation fNext;
    bool fAtStart = true;
};

}
