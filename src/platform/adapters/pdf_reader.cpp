// Runs in a separate process: see pdf_display.cpp.
#include <algorithm>
#include <cmath>
#include <utility>

#include <QBuffer>
#include <QPdfDocument>
#include <QPdfSelection>

#include "platform/adapters/pdf_questions.h"
#include "platform/engines/pdf_engine.h"
#include "platform/engines/reader_process.h"

namespace pixolan {

namespace {

class TPdfReader final : public IReader {
public:
    QByteArray Answer(const QByteArray& request) override {
        QDataStream stream(request);
        const auto question = Unpack<TQuestion>(stream);
        const int page = Unpack<int>(stream);
        switch (question) {
        case TQuestion::Open: {
            const QString password = Unpack<QString>(stream);
            const TOpened result = Open(request.mid(stream.device()->pos()), password);
            return Pack(result, fDocument.pageCount());
        }
        case TQuestion::PageSizes: {
            const int end = std::min(page + Unpack<int>(stream), fDocument.pageCount());
            QList<QSizeF> sizes;
            for (int next = page; next < end; ++next)
                sizes.append(fDocument.pagePointSize(next));
            return Pack(sizes);
        }
        case TQuestion::Render: {
            const QSize size = Unpack<QSize>(stream);
            const QRect part = Unpack<QRect>(stream);
            const bool annotations = Unpack<bool>(stream), forLCD = Unpack<bool>(stream);
            return Render(page, size, part, {annotations, forLCD});
        }
        case TQuestion::Text: {
            const QTransform places = Places(page, Unpack<QTransform>(stream));
            const int first = Unpack<int>(stream), count = Unpack<int>(stream);
            return Text(page, places, first, count);
        }
        case TQuestion::LettersBefore: {
            const QTransform places = Places(page, Unpack<QTransform>(stream));
            const QPointF start = Unpack<QPointF>(stream), point = Unpack<QPointF>(stream);
            const QPdfSelection found = fDocument.getSelection(page, places.map(start), places.map(point));
            const int end = found.isValid() ? found.endIndex() : 0;
            return Pack(HasLetterForEachShape(page) ? end : LettersFrom(page, 0) - LettersFrom(page, end));
        }
        }
        return {};
    }

    void WarmUp() override { GivesShownPlaces(); }

    bool Forget() override {
        fDocument.close();
        fBuffer.close();
        fBuffer.setData({});
        fRendered = {};
        fPlainPage = -1;
        return true;
    }

private:
    // Returns whether the library gives the places of texts on the page as it is shown, counted from its
    // corner. Older versions don't. The page of this test begins 9 points to the left of its only letter,
    // which also makes the library look for all fonts of the system.
    static bool TryShownPlaces() {
        QByteArray text = "%PDF-1.4\n"
                          "1 0 obj <</Type/Catalog /Pages 2 0 R>> endobj\n"
                          "2 0 obj <</Type/Pages /Kids[3 0 R] /Count 1>> endobj\n"
                          "3 0 obj <</Type/Page /Parent 2 0 R /MediaBox[-9 0 9 9] /Contents 4 0 R"
                          " /Resources<</Font<</F 5 0 R>>>>>> endobj\n"
                          "4 0 obj <</Length 22>> stream\nBT /F 9 Tf (a) Tj ET  \nendstream endobj\n"
                          "5 0 obj <</Type/Font /Subtype/Type1 /BaseFont/Serif>> endobj\n"
                          "trailer <</Root 1 0 R>>\n";
        QBuffer buffer(&text);
        buffer.open(QIODevice::ReadOnly);
        QPdfDocument document;
        document.load(&buffer);
        return document.getAllText(0).boundingRectangle().left() > 5;
    }
    static bool GivesShownPlaces() {
        static const bool answer = TryShownPlaces();
        return answer;
    }

    TOpened Open(const QByteArray& document, const QString& password) {
        fBuffer.setData(document);
        fBuffer.open(QIODevice::ReadOnly);
        fDocument.setPassword(password);
        fDocument.load(&fBuffer);
        return fDocument.error() == QPdfDocument::Error::IncorrectPassword ? TOpened::WrongPassword
               : fDocument.status() == QPdfDocument::Status::Ready         ? TOpened::Well
                                                                           : TOpened::Damaged;
    }

    // Returns the distance and the side that express most exactly how large the page must be. For a part of a
    // page, the library multiplies the scaled side by the distance between the first and the last pixel of
    // the clip. Then it divides by the part's side and by that of the page, which it cuts to whole points in
    // one place. So a short distance and a long side are best.
    static std::pair<int, int> ScaleOf(int size, int part, double points) {
        const double product = double(size) * part * points / std::max(std::floor(points), 1.0);
        const int distance = int(product / 1e9) + 1;
        return {distance, int(std::round(product / distance))};
    }

    // Returns the pixels alone; nothing when the page can't be read.
    QByteArray Render(int page, QSize size, const QRect& part, const TPdfRenderOptions& options) {
        using TFlag = QPdfDocumentRenderOptions::RenderFlag;
        QPdfDocumentRenderOptions::RenderFlags flags;
        flags.setFlag(TFlag::Annotations, options.Annotations);
        flags.setFlag(TFlag::OptimizedForLcd, options.OptimizeForLCD);
        QPdfDocumentRenderOptions wanted;
        wanted.setRenderFlags(flags);
        if (part.size() != size) {
            const QSizeF points = fDocument.pagePointSize(page);
            const auto [steps, side] = ScaleOf(size.width(), part.width(), points.width());
            const auto [rowSteps, rowSide] = ScaleOf(size.height(), part.height(), points.height());
            wanted.setScaledSize({side, rowSide});
            wanted.setScaledClipRect({part.topLeft(), QSize(steps, rowSteps) + QSize(1, 1)});
        }
        fRendered = fDocument.render(page, part.size(), wanted).convertToFormat(QImage::Format_ARGB32);
        return QByteArray::fromRawData(reinterpret_cast<const char*>(fRendered.constBits()),
                                       fRendered.sizeInBytes());
    }

    // The library swaps the halves of emoji and the like among words that are written from right to left.
    static QString WithWholeLetters(QString text) {
        for (qsizetype i = 0; i + 1 < text.size(); ++i) {
            if (!text[i].isSurrogate() || !text[i + 1].isSurrogate())
                continue;
            if (text[i].isLowSurrogate() && text[i + 1].isHighSurrogate())
                std::swap(text[i], text[i + 1]);
            ++i;
        }
        return text;
    }

    // The library counts all shapes of a page, but some of them have no letter in its text.
    int LettersFrom(int page, int shape) {
        constexpr int All = 1 << 20;
        return int(fDocument.getSelectionAtIndex(page, shape, All).text().size());
    }
    bool HasLetterForEachShape(int page) {
        if (fPlainPage != page && LettersFrom(page, LettersFrom(page, 0)) == 0)
            fPlainPage = page;
        return fPlainPage == page;
    }
    int ShapesBefore(int page, int letters) {
        if (HasLetterForEachShape(page))
            return letters;
        const int all = LettersFrom(page, 0), wanted = std::min(letters, all);
        int shapes = wanted;
        for (int missing = 1; missing > 0; shapes += missing)
            missing = wanted - (all - LettersFrom(page, shapes));
        return shapes;
    }
    QPdfSelection Find(int page, int first, int count) {
        const int start = ShapesBefore(page, first + 1) - 1;
        return fDocument.getSelectionAtIndex(page, start, ShapesBefore(page, first + count) - start);
    }

    QByteArray Text(int page, const QTransform& places, int first, int count) {
        const QPdfSelection found = count < 0 ? fDocument.getAllText(page) : Find(page, first, count);
        QList<QRectF> boxes;
        const QTransform toUser = places.inverted();
        for (const QPolygonF& box : found.bounds())
            boxes.push_back(toUser.mapRect(box.boundingRect()));
        return Pack(WithWholeLetters(found.text()), boxes);
    }

    // Returns the transform from user space to the places that the library gives for texts. Older versions
    // only change y, which they count down from the height of the turned page.
    QTransform Places(int page, const QTransform& toShown) {
        return GivesShownPlaces() ? toShown
                                  : QTransform(1, 0, 0, -1, 0, fDocument.pagePointSize(page).height());
    }

    QBuffer fBuffer;
    QPdfDocument fDocument;
    QImage fRendered;    // kept while it is sent
    int fPlainPage = -1; // the last one with a letter for each shape
};

}

}

PIXOLAN_READER(pixolan::TPdfReader)
