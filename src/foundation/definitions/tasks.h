// What a component is busy with, for whoever shows its progress.
#pragma once

#include <cstdint>

namespace pixolan {

enum TPXTask : uint8_t {
    pxtUnknown,
    pxtLoading,
    pxtSaving,
    pxtProcessing,
    pxtAnalysis,
    pxtAcquisition,
    pxtPrinting,
    pxtOtherIO,
    pxtResampling,
    pxtRotating,
    pxtLayers,
};

}
