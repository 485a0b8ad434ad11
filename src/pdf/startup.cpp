/*
 * Plugs PDF support into the program: a start step hands over the display engine's loader and
 * registers the formats, and warms up the engines early if the command line names a document.
 */
#include "foundation/startup.h"

#include <algorithm>

#include <QCoreApplication>

#include "foundation/pxvision.h"
#include "pdf/document/shared_document.h"
#include "pdf/files/io_pdf.h"
#include "pdf/parts/page_layers.h"
#include "pdf/pxxPdfiumCore.h"
#include "platform/engines/pdf_engine.h"

namespace pixolan {

// Only the ending of an argument counts, in either case, so `A.PDF` matches even if no such file
// exists.
static bool IsDocumentGiven() {
    return std::ranges::any_of(QCoreApplication::arguments(), [](const QString& argument) {
        return argument.endsWith(".pdf", Qt::CaseInsensitive);
    });
}

static void StartPdf() {
    SetPlugInEngine(pxpiPDFium, EngineLoader<IPdfDisplayEngine>());
    RegisterPdfFormat();
    RegisterMultiPagePdfFormat();
    OfferPagesAsLayers();
    // The program opens the document as soon as its window exists.
    if (IsDocumentGiven())
        PreparePdfEngines();
}

void AddPdfStartUp() {
    AddStartStep(TPXStartPlace::Others, StartPdf, &TSharedDocument::CloseLast);
}

}
