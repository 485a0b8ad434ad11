// Pictures from files that become layers.
#include <algorithm>

#include "codecs/metadata_blocks.h"
#include "foundation/definitions/records.h"
#include "foundation/tasks/questions.h"
#include "io/formats/detection.h"
#include "io/picture/deep_colors.h"
#include "io/picture/image_index.h"
#include "params/io_params.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Asks the reader of a drawing or a page for the pixels that its size on paper needs in the resolution of the
// picture, but for no more than the picture has. Otherwise the reader gives as many as a screen needs.
static void AskForSizeOnPaper(const QString& fileName, const TIOParams& picture, TSize room,
                              TIOParams& params) {
    constexpr double ScreenDpi = 96;
    constexpr TIOFileType drawings[] = {ioPDF, ioSVG, ioWMF, ioEMF};
    const TIOFileType type = DetectFileFormat(SplitFileNameAndIndex(fileName).Name, dmContentThenExtension);
    // Without an answer, a protected document keeps the size for a screen. Its password is asked for later.
    const TTemporarily<std::function<std::optional<QString>(const TPXQuestion&)>> unasked(
        QuestionsOfThisThread(), [](const TPXQuestion&) { return std::optional<QString>(); });
    TIOParams drawing;
    if (!HasDpiToWrite(picture) || picture.IsOfMicroscope() || std::ranges::count(drawings, type) == 0 ||
        !ReadParamsOfPicture(fileName, drawing) || drawing.Width < 1 || drawing.Height < 1)
        return;
    const double growth =
        std::min({picture.ExactDpiX() / (HasDpiToWrite(drawing) ? drawing.ExactDpiX() : ScreenDpi),
                  double(room.Width) / drawing.Width, double(room.Height) / drawing.Height});
    if (growth <= 1)
        return;
    params.AutoScaleImport = true;
    params.LoadToWidth = RoundCoordinate(drawing.Width * growth);
    params.LoadToHeight = RoundCoordinate(drawing.Height * growth);
}

bool TPixolanView::ReadFromElsewhere(const QString& fileName, TPXBitmap& picture, TIOParams& params) {
    const TIndexedFileName file = SplitFileNameAndIndex(fileName);
    params.NativePixelFormat = HasDeepColors(file.Name, file.Index.value_or(0));
    AskForSizeOnPaper(fileName, IO().Params(), {LayerAt(0).Width(), LayerAt(0).Height()}, params);
    bool isRead = false;
    Fire(std::function([&] { isRead = picture.Read(fileName, &params); })); // may ask for a password
    if (!isRead)
        return false;
    if (picture.PixelFormat() == px16g)
        picture.SetPixelFormat(px48RGB); // the user may paint on it in colours
    BringFromElsewhere(picture);
    return true;
}

}
