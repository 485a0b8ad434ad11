#include "platform/engines/pdf_engine.h"

#include <QBuffer>
#include <QPdfDocument>
#include <QPdfSelection>

namespace pixolan {

namespace {

class TQtPdfDisplay final : public IPdfDisplay {
public:
    TQtPdfDisplay(const QByteArray& document, const QString& password) {
        fBuffer.setData(document);
        fBuffer.open(QIODevice::ReadOnly);
        fDocument.setPassword(password);
        fDocument.load(&fBuffer);
        if (fDocument.error() == QPdfDocument::Error::IncorrectPassword)
            throw EPdfPassword(QStringLiteral("The PDF document needs a password"));
        if (fDocument.status() != QPdfDocument::Status::Ready)
            throw EPdfError(QStringLiteral("The file is no PDF document, or it is damaged"));
    }

    int PageCount() override { return fDocument.pageCount(); }
    QSizeF PageSize(int page) override { return fDocument.pagePointSize(page); }

    QImage Render(int page, QSize size, const QRect& part, const TPdfRenderOptions& options) override {
        using TFlag = QPdfDocumentRenderOptions::RenderFlag;
        QPdfDocumentRenderOptions::RenderFlags flags;
        flags.setFlag(TFlag::Annotations, options.Annotations);
        flags.setFlag(TFlag::OptimizedForLcd, options.OptimizeForLCD);
        QPdfDocumentRenderOptions wanted;
        wanted.setRenderFlags(flags);
        if (part.size() != size) {
            wanted.setScaledSize(size);
            // The library takes the distance from the first to the last pixel for the width, and would
            // shrink the page by it.
            wanted.setScaledClipRect(part.adjusted(0, 0, 1, 1));
        }
        const QImage image = fDocument.render(page, part.size(), wanted);
        if (image.isNull())
            throw EPdfError(QStringLiteral("Page %1 of the PDF document can't be read").arg(page + 1));
        return image.convertToFormat(QImage::Format_ARGB32);
    }

    TPdfText Text(int page, int first, int count) override {
        const QPdfSelection found =
            count < 0 ? fDocument.getAllText(page) : fDocument.getSelectionAtIndex(page, first, count);
        TPdfText text{found.text(), {}};
        const QTransform flip = Flip(page);
        for (const QPolygonF& box : found.bounds())
            text.Boxes.push_back(flip.mapRect(box.boundingRect()));
        return text;
    }

    int LettersBefore(int page, QPointF start, QPointF point) override {
        const QTransform flip = Flip(page);
        const QPdfSelection found = fDocument.getSelection(page, flip.map(start), flip.map(point));
        return found.isValid() ? found.endIndex() : 0;
    }

private:
    // The library's text lies in user space, with y counted down from the height of the turned page.
    QTransform Flip(int page) { return {1, 0, 0, -1, 0, PageSize(page).height()}; }

    QBuffer fBuffer;
    QPdfDocument fDocument;
};

class TQtPdfEngine final : public IPdfDisplayEngine {
public:
    QString Version() const override { return QString::fromLatin1(qVersion()); }

    std::unique_ptr<IPdfDisplay> Open(const QByteArray& document, const QString& password) override {
        return std::make_unique<TQtPdfDisplay>(document, password);
    }

private:
    // The library starts up for its first document and shuts down behind the last one, which costs more than
    // a page does.
    QPdfDocument fKeepsItRunning;
};

}

}

PIXOLAN_ENGINE(pixolan::TQtPdfEngine)
