// The kinds of work whose progress a component reports.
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
