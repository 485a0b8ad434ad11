// The engine that reads the structure of PDF documents.
#pragma once

#include <optional>

#include <QByteArray>

namespace pixolan {

// Nothing when the document is no PDF, is damaged beyond repair or wants another password.
std::optional<int> CountPdfPages(const QByteArray& document, const QByteArray& password);

}
