// The objects of a PDF document, read and made in the library's own terms. What a damaged file lacks reads as
// null, nothing or 0.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

// The library asks whoever includes it to say that its old pointer class is not needed.
#define POINTERHOLDER_TRANSITION 4
#include <qpdf/Pipeline.hh>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFMatrix.hh>

#include "platform/engines/pdf_engine.h"

namespace pixolan {

using TObject = QPDFObjectHandle;

// Null for what is no dictionary, so that a path of keys can be followed through a damaged file.
TObject Key(TObject object, const std::string& key);
std::vector<TObject> Items(TObject array);
// So that what many share is looked at once.
bool IsNew(const TObject& object, std::set<QPDFObjGen>& seen);

// Null for one that isn't there. The library itself reads all pages first, which takes seconds for thousands.
TObject FindPage(QPDF& pdf, int index);

double NumberOf(TObject object);
int QuartersOf(const TObject& angle); // 0 to 3
QString TextOf(TObject object);
QByteArray NameOf(TObject object);
QRectF BoxOf(TObject object);
// Of grey, RGB or CMYK; none for others.
std::optional<QRgb> ColorOf(const std::vector<double>& values);
std::optional<QRgb> ColorOf(const TObject& array);

TObject NewText(const QString& text);
TObject NewBox(const QRectF& box);
QPDFMatrix MatrixOf(const QTransform& m);
// Numbers that are x and y by turns, in an array or in arrays within one.
TObject TransformedPoints(TObject points, const QTransform& change, int depth = 0);

// The dictionary under `key`, no longer shared with anybody.
TObject OwnDictionary(TObject parent, const std::string& key);
// Links may name an object that has gone.
void Forget(QPDF& pdf, const TObject& object);

QByteArray BytesOf(TObject stream);
void SetData(TObject stream, const QByteArray& data, TObject filter, TObject parameters);
void SetDeflated(TObject stream, const QByteArray& data);
// The library changes the looks of form fields by filters, which a writer that keeps every coding doesn't
// run.
void RunFilters(QPDF& pdf);

// Gathers what a stream gives.
class TBytesPipeline final : public Pipeline {
public:
    TBytesPipeline() : Pipeline("bytes", nullptr) {}
    void write(const unsigned char* data, size_t size) override {
        Bytes.append(reinterpret_cast<const char*>(data), qsizetype(size));
    }
    void finish() override {}

    QByteArray Bytes;
};

// The operators of a page's content, or of a style.
class TOperationReader final : public TObject::ParserCallbacks {
public:
    void handleObject(TObject object, size_t offset, size_t length) override {
        if (std::exchange(fAtStart, false))
            fNext.Start = qsizetype(offset);
        if (object.isNumber())
            fNext.Numbers.push_back(object.getNumericValue());
        else if (object.isName())
            fNext.Name = QByteArray::fromStdString(object.unparse());
        if (!object.isOperator())
            return;
        fNext.Operator = QByteArray::fromStdString(object.getOperatorValue());
        fNext.End = qsizetype(offset + length);
        Operations.push_back(std::exchange(fNext, {}));
        fAtStart = true;
    }
    void handleEOF() override {}

    std::vector<TPdfOperation> Operations;

private:
    TPdfOperation fNext;
    bool fAtStart = true;
};

}
