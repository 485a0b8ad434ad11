// Word documents and PDF, converted by LibreOffice where it is installed. A conversion takes seconds. On the
// GUI thread windows go on painting meanwhile, but take no input.
#pragma once

#include <optional>

#include <QByteArray>
#include <QString>

namespace pixolan {

bool IsWordProcessorAvailable();
// The document as RTF. Of a PDF only the words, which needs no word processor.
std::optional<QByteArray> ImportWordDocument(const QString& fileName);
// PDF for a name that ends so, ".doc" likewise, else DOCX. False leaves an old file as it was.
bool ExportWordDocument(const QByteArray& rtf, const QString& fileName);

}
