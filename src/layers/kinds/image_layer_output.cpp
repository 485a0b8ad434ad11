// Image layers in SVG and PDF documents.
#include "layers/pxxLayers.h"
#include "platform/not_built.h"

namespace pixolan {

// There is no return statement here, so this relies on NotBuilt not coming back; the same goes for
// AddToPDF.
QString TPXImageLayer::GetAsSVG() {
    NotBuilt("TPXImageLayer::GetAsSVG");
}

void TPXImageLayer::LoadFromSVGTag(const TPXSVGTag&, double, double) {
    NotBuilt("TPXImageLayer::LoadFromSVGTag");
}

bool TPXImageLayer::AddToPDF(TPXPDFBuilder&) {
    NotBuilt("TPXImageLayer::AddToPDF");
}

}
