// SVG documents, drawn into the picture, and written from it or from the layers of the view.
#include <optional>

#include "codecs/failure_reasons.h"
#include "codecs/written_picture.h"
#include "io/doors/door.h"
#include "layers/model/layer_host.h"
#include "layers/pxxSVG.h"
#include "layers/svg/svg_writer.h"
#include "params/io_params.h"
#include "platform/files/files.h"

namespace pixolan {

static void ReadSVG(TCodecLoad& load, TSize size, bool maintainAR) {
    TPXSVGParser parser;
    parser.ProcessDefines = true;
    parser.Progress = &load.Progress;
    TPXBitmap unused;
    if (!parser.ParseSVG({}, &load.Stream, load.Bitmap ? *load.Bitmap : unused, size, maintainAR,
                         load.IO.NativePixelFormat(), !load.Bitmap)) {
        ReportFailureReason("SVG: the drawing is damaged, or paints too much");
        load.IO.SetAborting(true);
    }
    TIOParams& params = load.Params;
    params.Width = params.OriginalWidth = RoundCoordinate(parser.SvgWidth());
    params.Height = params.OriginalHeight = RoundCoordinate(parser.SvgHeight());
    const TPXPixelFormat format = load.Bitmap ? load.Bitmap->PixelFormat() : px24RGB;
    params.BitsPerSample = format == px1g ? 1 : 8;
    params.SamplesPerPixel = format == px1g || format == px8g ? 1 : 3;
    params.SVG_TagCount = parser.SvgTagCount();
    params.SVG_Title = parser.SvgTitle();
    params.SetImageCount(1);
    params.UpdateDpi(dpiResetToDefault);
}

static TCodecFormat SVGFormat(TSize size, bool maintainAR) {
    return {.FileType = ioSVG,
            .Read = [=](TCodecLoad& load) { ReadSVG(load, size, maintainAR); },
            .HasResolution = false};
}

bool TPixolanIO::ImportFromFileSVG(const QString& fileName, int width, int height, bool maintainAR) {
    return LoadCodecFile(*this, SVGFormat({width, height}, maintainAR), fileName).value_or(0) >= 0;
}

bool TPixolanIO::ImportFromStreamSVG(TStream& stream, int width, int height, bool maintainAR) {
    return RunOperation([&] { LoadCodecStream(*this, SVGFormat({width, height}, maintainAR), stream); });
}

// Layers belong to the GUI thread, so this is never put in line; and the current one need not have a bitmap.
void TPixolanIO::SaveToStreamSVG(TStream& stream) {
    SaveView([&] {
        auto* view = dynamic_cast<TPXLayerHost*>(AttachedPixolan());
        TProgressRec progress = view ? ProgressOnView() : ProgressRecord();
        std::optional<TWrittenPicture> picture;
        if (!view && PrepareBitmap(true, {}, false))
            picture.emplace(*PXBitmap(), Params(), ioSVG);
        SvgWriteStream(stream, view, picture ? &picture->Bitmap() : nullptr, Params(), progress);
    });
}

void TPixolanIO::SaveToFileSVG(const QString& fileName) {
    SaveView([&] {
        TFileReplacement file(fileName);
        SaveToStreamSVG(file.Stream());
        if (Aborting())
            return;
        file.Commit();
        TakeNameOfSaved(fileName, ioSVG);
    });
}

void OpenSVGDoor() {
    static const TCodecFormat parameters = SVGFormat({-1, -1}, true);
    TPXFormatMethods methods{.Codec = &parameters};
    methods.LoadFromFile = [](TPixolanIO& io, const QString& fileName, TSize size) {
        return io.ImportFromFileSVG(fileName, size.Width, size.Height, true);
    };
    methods.LoadFromStream = [](TPixolanIO& io, TStream& stream, TSize size) {
        return io.ImportFromStreamSVG(stream, size.Width, size.Height, true);
    };
    methods.SaveToFile = &TPixolanIO::SaveToFileSVG;
    methods.SaveToStream = &TPixolanIO::SaveToStreamSVG;
    RegisterFormatMethods(ioSVG, methods);
}

}
