// The text fields of forms whose files have no picture of them.
#pragma once

#include <memory>
#include <vector>

class QPainter;
class QRectF;

namespace pixolan {

class IPdfStructure;
struct TPdfFormText;

// In user space.
void PaintFormText(QPainter& painter, const TPdfFormText& field);
// See `TPdfFormPainter`.
std::unique_ptr<IPdfStructure> PaintFormTexts(const QRectF& area, const std::vector<TPdfFormText>& texts);

}
