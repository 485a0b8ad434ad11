// What an IO component knows of its picture.
#pragma once

#include "io/pixolanio.h"

namespace pixolan {

// The parameters and where the picture came from, as they were: for a load that may still fail, and for a
// picture that goes to another component.
class TPictureFacts {
public:
    explicit TPictureFacts(TPixolanIO& io) : fSource(io.PictureSource) {
        fParams.AssignWithPicture(io.Params());
    }
    void GiveTo(TPixolanIO& io) const {
        io.Params().AssignWithPicture(fParams);
        io.PictureSource = fSource;
    }

private:
    TIOParams fParams;
    const TPixolanIO::TPictureSource fSource;
};

}
