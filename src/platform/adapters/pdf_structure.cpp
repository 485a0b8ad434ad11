#include "platform/engines/pdf_engine.h"

#include <exception>

// The library asks whoever includes it to say that its old pointer class is not needed.
#define POINTERHOLDER_TRANSITION 4
#include <qpdf/QPDF.hh>

namespace pixolan {

namespace {

class TQpdfEngine final : public IPdfStructureEngine {
public:
    QString Version() const override { return QString::fromStdString(QPDF::QPDFVersion()); }

    std::optional<int> CountPages(const QByteArray& document, const QByteArray& password) override {
        try {
            QPDF pdf;
            pdf.setSuppressWarnings(true);
            pdf.processMemoryFile("document", document.constData(), size_t(document.size()),
                                  password.constData());
            return int(pdf.getAllPages().size());
        } catch (const std::exception&) {
            return std::nullopt;
        }
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TQpdfEngine)
