// The engine that reads the structure of PDF documents.
#pragma once

#include <optional>

#include <QByteArray>

#include "platform/engines/engine.h"

namespace pixolan {

class IPdfStructureEngine : public IEngine {
public:
    static constexpr TEngineName cName{"pdf_structure", "libqpdf29"};

    // Nothing when the document is no PDF, is damaged beyond repair or wants another password.
    virtual std::optional<int> CountPages(const QByteArray& document, const QByteArray& password) = 0;
};

}
