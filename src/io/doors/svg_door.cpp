// SVG documents, drawn into the picture.
#include "io/doors/door.h"
#include "layers/pxxSVG.h"
#include "params/io_params.h"

namespace pixolan {

static void ReadSVG(TCodecLoad& load, TSize size, bool maintainAR) {
    TPXSVGParser parser;
    parser.ProcessDefines = true;
    parser.Progress = &load.Progress;
    TPXBitmap unused;
    if (!parser.ParseSVG({}, &load.Stream, load.Bitmap ? *load.Bitmap : unused, size, maintainAR,
                         load.IO.NativePixelFormat(), !load.Bitmap))
        load.IO.SetAborting(true);
    TIOParams& params = load.Params;
    params.Width = params.OriginalWidth = RoundCoordinate(parser.SvgWidth());
    params.Height = params.OriginalHeight = RoundCoordinate(parser.SvgHeight());
    params.BitsPerSample = 8;
    params.SamplesPerPixel = 3;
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

void OpenSVGDoor() {
    static const TCodecFormat parameters = SVGFormat({-1, -1}, true);
    TPXFormatMethods methods{.Codec = &parameters};
    methods.LoadFromFile = [](TPixolanIO& io, const QString& fileName, TSize size) {
        return io.ImportFromFileSVG(fileName, size.Width, size.Height, true);
    };
    methods.LoadFromStream = [](TPixolanIO& io, TStream& stream, TSize size) {
        return io.ImportFromStreamSVG(stream, size.Width, size.Height, true);
    };
    RegisterFormatMethods(ioSVG, methods);
}

}
