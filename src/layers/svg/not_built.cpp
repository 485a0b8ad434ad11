// Layers to and from SVG elements.
#include "platform/not_built.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"

namespace pixolan {

// These definitions give the layer classes their SVG members without any conversion: each one does
// nothing but pass its own name to NotBuilt.
void TPXLayer::SetAsSVG(const QString&) {
    NotBuilt("TPXLayer::SetAsSVG");
}

// No return follows the call, so NotBuilt must not come back: running off the end of a function
// that returns a QString is undefined behaviour. The same holds for the other GetAsSVG methods
// below.
QString TPXImageLayer::GetAsSVG() {
    NotBuilt("TPXImageLayer::GetAsSVG");
}

// The parameters are unnamed because nothing reads them.
void TPXImageLayer::LoadFromSVGTag(const TPXSVGTag&, double, double) {
    NotBuilt("TPXImageLayer::LoadFromSVGTag");
}

QString TPXShapeLayer::GetAsSVG() {
    NotBuilt("TPXShapeLayer::GetAsSVG");
}

void TPXShapeLayer::LoadFromSVGTag(const TPXSVGTag&, double, double) {
    NotBuilt("TPXShapeLayer::LoadFromSVGTag");
}

QString TPXLineLayer::GetAsSVG() {
    NotBuilt("TPXLineLayer::GetAsSVG");
}

void TPXLineLayer::LoadFromSVGTag(const TPXSVGTag&, double, double) {
    NotBuilt("TPXLineLayer::LoadFromSVGTag");
}

QString TPXPolylineLayer::GetAsSVG() {
    NotBuilt("TPXPolylineLayer::GetAsSVG");
}

void TPXPolylineLayer::LoadFromSVGTag(const TPXSVGTag&, double, double) {
    NotBuilt("TPXPolylineLayer::LoadFromSVGTag");
}

QString TPXAngleLayer::GetAsSVG() {
    NotBuilt("TPXAngleLayer::GetAsSVG");
}

void TPXAngleLayer::LoadFromSVGTag(const TPXSVGTag&, double, double) {
    NotBuilt("TPXAngleLayer::LoadFromSVGTag");
}

QString TPXTextLayer::GetAsSVG() {
    NotBuilt("TPXTextLayer::GetAsSVG");
}

void TPXTextLayer::LoadFromSVGTag(const TPXSVGTag&, double, double) {
    NotBuilt("TPXTextLayer::LoadFromSVGTag");
}

}
