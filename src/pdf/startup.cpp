#include "foundation/startup.h"

#include "foundation/pxvision.h"
#include "pdf/io_pdf.h"
#include "platform/engines/pdf_engine.h"

namespace pixolan {

static void StartPdf() {
    SetPlugInEngine(pxpiPDFium, EngineLoader<IPdfDisplayEngine>());
    RegisterPdfFormat();
    RegisterMultiPagePdfFormat();
}

void AddPdfStartUp() {
    AddStartStep(TPXStartPlace::Others, StartPdf, nullptr);
}

}
