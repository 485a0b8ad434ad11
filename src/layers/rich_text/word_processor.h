// Converts Word documents and PDF with LibreOffice, if it is installed. A conversion takes seconds. On the
// GUI thread, windows are still painted meanwhile, but take no input.
#pragma once

#include <optional>

#include <QByteArray>
#include <QString>

namespace pixolan {

bool IsWordProcessorAvailable();
// Returns the document as RTF. For a PDF, it returns only the text, which needs no word processor.
std::optional<QByteArray> ImportWordDocument(const QString& fileName);
// Writes PDF or DOC if the name has that extension, otherwise DOCX. If it returns false, an existing file is
// unchanged.
bool ExportWordDocument(const QByteArray& rtf, const QString& fileName);

}
