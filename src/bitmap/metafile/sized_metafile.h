#pragma once

#include "bitmap/pxgdiplus.h"

namespace pixolan {

// A metafile with a size of its own for drawing. It begins as the size of the file.
class TMetafile {
public:
    explicit TMetafile(const QString& fileName) : fPicture(fileName) {}
    explicit TMetafile(TStream& stream) : fPicture(stream) {}

    const TPXMetafile& Picture() const { return fPicture; }
    bool Enhanced() const { return fPicture.IsEmf() || fPicture.IsEmfPlus(); }
    int Width() const { return fWidth; }
    int Height() const { return fHeight; }
    void SetWidth(int width) { fWidth = width; }
    void SetHeight(int height) { fHeight = height; }

private:
    TPXMetafile fPicture;
    int fWidth = fPicture.Width();
    int fHeight = fPicture.Height();
};

}
