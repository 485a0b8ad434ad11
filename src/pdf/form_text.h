// The text fields of forms whose files have no picture of them.
#pragma once

#include <memory>
#include <vector>

class QRectF;

namespace pixolan {

class IPdfStructure;
struct TPdfFormText;

// See `TPdfFormPainter`.
std::unique_ptr<IPdfStructure> PaintFormTexts(const QRectF& area, const std::vector<TPdfFormText>& texts);

}
