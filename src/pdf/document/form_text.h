// The text fields of forms for which the file has no appearance.
#pragma once

#include <memory>
#include <vector>

class QPainter;
class QRectF;

namespace pixolan {

class IPdfStructure;
struct TPdfFormText;

// Paints in user space.
void PaintFormText(QPainter& painter, const TPdfFormText& field);
// See `TPdfFormPainter`.
std::unique_ptr<IPdfStructure> PaintFormTexts(const QRectF& area, const std::vector<TPdfFormText>& texts);

}
