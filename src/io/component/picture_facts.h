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

// The program itself has changed a file: if it is the picture's, it still is.
inline void NoteOwnChange(TPixolanIO& io, const QString& fileName) {
    if (TFileStamp& holder = io.PictureSource.Holder; holder.Name == fileName)
        holder = StampOf(fileName);
}

}
