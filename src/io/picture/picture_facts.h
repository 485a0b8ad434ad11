// What an IO component knows of its picture.
#pragma once

#include "bitmap/color_profile/icc.h"
#include "io/pixolanio.h"
#include "params/io_params.h"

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
    // What else is said of the picture stays.
    void GiveColorProfileTo(TIOParams& params) {
        params.ResetInfo({pxrICC});
        if (fParams.InputICCProfile_Assigned())
            params.InputICCProfile().Assign(fParams.InputICCProfile());
    }

private:
    TIOParams fParams;
    const TPixolanIO::TPictureSource fSource;
};

// Not one that has come to where its own was.
inline bool IsFileOfPicture(TPixolanIO& io, const QString& fileName) {
    return !fileName.isEmpty() && fileName == io.Params().Filename && fileName != io.PictureSource.OtherFile;
}

// What comes next is in no file, and nothing that was said of the last picture is true of it.
inline void ForgetFile(TPixolanIO& io) {
    io.Params().ForgetLastFile({});
    io.PictureSource = {};
}

// The program itself has changed a file: if it is the picture's, it still is.
inline void NoteOwnChange(TPixolanIO& io, const QString& fileName) {
    if (TFileStamp& holder = io.PictureSource.Holder; holder.Name == fileName)
        holder = StampOfNew(fileName);
}

}
