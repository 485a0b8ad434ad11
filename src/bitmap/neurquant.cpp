#include "bitmap/neurquant.h"

#include "platform/not_built.h"

namespace pixolan {

class TPXQuantizer::TExactTable {};
class TPXQuantizer::TNeuralNetwork {};
class TPXQuantizer::TMedianCut {};

TPXQuantizer::TPXQuantizer(const TPXBitmap& image, std::span<TRGB>, bool) : fImage(image) {
    NotBuilt("TPXQuantizer::TPXQuantizer");
}

TPXQuantizer::~TPXQuantizer() = default;

int TPXQuantizer::GetRGBIndex(TRGB) const {
    NotBuilt("TPXQuantizer::GetRGBIndex");
}

}
