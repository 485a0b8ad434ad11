// The methods with which a list of images loads and saves itself
#include "bitmap/lists/multi_bitmap.h"
#include "foundation/pxsettings.h"
#include "io/formats/file_formats.h"
#include "io/pxmio.h"

namespace pixolan {

// The list has parameters for each of its images, however many `params` has.
static bool RunWithComponent(TPXMultiBitmap& list, TIOMultiParams* params,
                             const std::function<void(TPixolanMIO&)>& work) {
    // Surplus parameters are ignored, and images without a counterpart keep what they have: 2
    // parameters for 5 images change the first two.
    for (int idx = 0; params && idx < std::min(params->Count(), list.Count()); ++idx)
        list.Params(idx)->Assign(*params->GetParams(idx));
    TPixolanMIO io(list);
    io.AutoAdjustDPI = PXGlobalSettings().AutoAdjustDPI();
    io.OnProgress = list.Firing(list.OnProgress);
    const std::weak_ptr<const void> life = list.Life();
    work(io);
    // An exception instead of a result keeps callers from going on with a list that is gone:
    // ReadInto reads its parameters right after this.
    if (life.expired())
        throw EControlDestroyed();
    // The result is false only if the work was aborted.
    return !io.Aborting();
}

static bool ReadInto(TPXMultiBitmap& list, TIOMultiParams* params,
                     const std::function<void(TPixolanMIO&)>& load) {
    const bool isLoaded = RunWithComponent(list, params, load);
    // `params` works in both directions: its values go into the list before loading, and the
    // list's parameters replace them afterwards, even if the loading was aborted.
    if (params)
        params->Assign(list.ParamsList());
    list.Update();
    return isLoaded;
}

TPXMultiBitmap::TPXMultiBitmap(const QString& fileName) {
    Read(fileName);
}

bool TPXMultiBitmap::Read(const QString& fileName, TIOMultiParams* params, bool checkUnknown, bool onDemand) {
    RefuseVirtual();
    if (!onDemand)
        return ReadInto(*this, params, [&](TPixolanMIO& io) { io.LoadFromFile(fileName, checkUnknown); });
    // On demand, the file is just asked for its number of images. The pictures are read when an
    // entry is first needed.
    const int count = GetFileImageCount(fileName);
    for (int idx = 0; idx < count; ++idx) {
        // The entries go in front of those already there. With 3 images, a.tif gives a.tif::0 to
        // a.tif::2, and the suffix tells the later load which image to read.
        InsertImage(idx);
        SetImageFileName(idx, fileName + "::" + QString::number(idx));
    }
    Update();
    // A file in which no images are counted adds nothing and gives false.
    return count > 0;
}

bool TPXMultiBitmap::Read(TStream& stream, TIOFileType fileType, TIOMultiParams* params) {
    RefuseVirtual();
    return ReadInto(*this, params, [&](TPixolanMIO& io) { io.LoadFromStream(stream, fileType); });
}

bool TPXMultiBitmap::Read(const void* buffer, int64_t bufferSize, TIOFileType fileType,
                          TIOMultiParams* params) {
    RefuseVirtual();
    return ReadInto(*this, params, [&](TPixolanMIO& io) { io.LoadFromBuffer(buffer, bufferSize, fileType); });
}

bool TPXMultiBitmap::LoadFromFile(const QString& fileName, bool checkUnknown, bool onDemand) {
    return Read(fileName, nullptr, checkUnknown, onDemand);
}

bool TPXMultiBitmap::LoadFromStream(TStream& stream, TIOFileType imageFormat) {
    return Read(stream, imageFormat);
}

bool TPXMultiBitmap::LoadFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType imageFormat) {
    return Read(buffer, bufferSize, imageFormat);
}

bool TPXMultiBitmap::Write(const QString& fileName, TIOFileType fileType, TIOMultiParams* params) {
    // The given parameters are assigned to those of the list before saving and stay there
    // afterwards.
    return RunWithComponent(*this, params,
                            [&](TPixolanMIO& io) { io.SaveToFile(fileName, fileType, false); });
}

bool TPXMultiBitmap::Write(const QString& fileName, TIOMultiParams* params) {
    return Write(fileName, 0, params);
}

bool TPXMultiBitmap::Write(TStream& stream, TIOFileType fileType, TIOMultiParams* params) {
    return RunWithComponent(*this, params,
                            [&](TPixolanMIO& io) { io.SaveToStream(stream, fileType, false); });
}

bool TPXMultiBitmap::SaveToFile(const QString& fileName, TIOFileType imageFormat) {
    return Write(fileName, imageFormat);
}

bool TPXMultiBitmap::SaveToStream(TStream& stream, TIOFileType imageFormat) {
    return Write(stream, imageFormat);
}

}
