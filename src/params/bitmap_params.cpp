// The parameters that a bitmap may have of its own.
#include "bitmap/pxxBitmaps.h"
#include "params/io_params.h"

namespace pixolan {

void TPXBitmap::SetParamsEnabled(bool value) {
    if (value == ParamsEnabled())
        return;
    // Disabling releases this bitmap's reference to its parameters; enabling again starts with new
    // ones.
    fIOParams = value ? std::make_shared<TIOParams>(this) : nullptr;
}

TIOParams& TPXBitmap::Params() {
    SetParamsEnabled(true);
    fIOParams->FollowTurns(*this);
    return *fIOParams;
}

void TPXBitmap::CopyParams(const TPXBitmap& source) {
    // The source must already have parameters, as only this bitmap's are created on demand.
    Params().AssignWithPicture(*source.fIOParams);
}

bool TPXBitmap::KeepsNativePixelFormat() const {
    // With an owner, the bitmap's own setting is ignored.
    if (fOwner)
        return fOwner->NativePixelFormat();
    return fIOParams && fIOParams->NativePixelFormat;
}

}
