// What an IO component knows about its picture
#pragma once

#include "bitmap/color_profile/icc.h"
#include "io/pixolanio.h"
#include "params/io_params.h"

namespace pixolan {

// A copy of the parameters and of the picture's source. Restores them after a load that has failed, or passes
// them to another component together with the picture.
class TPictureFacts {
public:
    explicit TPictureFacts(TPixolanIO& io) : fSource(io.PictureSource) {
        fParams.AssignWithPicture(io.Params());
    }
    void GiveTo(TPixolanIO& io) const {
        io.Params().AssignWithPicture(fParams);
        io.PictureSource = fSource;
    }
    // Restores only the colour profile.
    void GiveColorProfileTo(TIOParams& params) {
        params.ResetInfo({pxrICC});
        if (fParams.InputICCProfile_Assigned())
            params.InputICCProfile().Assign(fParams.InputICCProfile());
    }

private:
    TIOParams fParams;
    const TPixolanIO::TPictureSource fSource;
};

// Whether the file is the picture's own, and not another one that has its name now
inline bool IsFileOfPicture(TPixolanIO& io, const QString& fileName) {
    return !fileName.isEmpty() && fileName == io.Params().Filename && fileName != io.PictureSource.OtherFile;
}

// Forgets everything that is known about the last picture. The next one doesn't come from a file.
inline void ForgetFile(TPixolanIO& io) {
    io.Params().ForgetLastFile({});
    io.PictureSource = {};
}

// Called when the program itself has changed a file. If it is the picture's file, it still counts as
// unchanged.
inline void NoteOwnChange(TPixolanIO& io, const QString& fileName) {
    if (TFileStamp& holder = io.PictureSource.Holder; holder.Name == fileName)
        holder = StampOfNew(fileName);
}

}
