/*
 * Assembles an SVG document from lines of markup, with either layers or one bitmap as the body.
 * The body is collected in full before the first byte goes to the stream, so an empty or
 * interrupted export leaves the stream untouched. In between, the body may be wrapped in a scaling
 * group that also changes the view box, so the header can only be written after that.
 */
#include "layers/svg/svg_writer.h"

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "foundation/text/numbers.h"
#include "layers/model/layer_export.h"
#include "layers/pxxLayers.h"
#include "params/io_params.h"
#include "platform/files/streams.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Comments have no entity references, and can contain neither control characters nor two successive hyphens.
QString Comment(QString text) {
    text.removeIf([](QChar c) { return c < u' '; });
    // One pass isn't enough for an odd run: "---" first becomes "- --", and only the second pass
    // gives "- - -".
    while (text.contains(u"--"))
        text.replace(QLatin1String("--"), QLatin1String("- -"));
    return FormatTextDot("<!-- %s -->", text);
}

}

// SVG has only square pixels.
static void GiveTrueShape(TSvgLayers& layers, const TIOParams& params) {
    TPXRectangle& box = layers.ViewBox;
    const TSize size{box.width, box.height}, shape = params.ShapeOnScreen(size);
    if (shape == size || layers.Lines.isEmpty())
        return;
    // A box of 100 x 100 that is shown as 200 x 100 gives x = 2 and y = 1. A left edge at 10 then
    // moves to 20, in step with the scaled elements.
    const double x = double(shape.Width) / size.Width, y = double(shape.Height) / size.Height;
    layers.Lines.prepend(FormatTextDot("<g transform=\"scale(%s %s)\">", FloatToStrDot(x), FloatToStrDot(y)));
    layers.Lines.append(QStringLiteral("</g>"));
    box = {RoundCoordinate(box.x * x), RoundCoordinate(box.y * y), shape.Width, shape.Height};
}

TSvgLayers SvgCollectLayers(TPXLayerHost& view, TProgressRec& progress) {
    TSvgLayers result;
    for (int i = 0; i < view.LayersCount(); ++i) {
        // Dropping the layers collected so far leaves no lines, which the caller treats like an
        // empty picture.
        if (!NotifyProgress(progress, RoundCoordinate(100.0 * i / view.LayersCount())))
            return {};
        TPXLayer& layer = view.GetLayer(i);
        if (!layer.Visible() || layer.IsMask() || IsEmptyBackground(layer))
            continue;
        if (const QString line = SvgLayer(layer); !line.isEmpty())
            result.Lines << line;
    }
    result.ViewBox = view.LayersRect(false, false);
    return result;
}

void SvgWriteStream(TStream& stream, TPXLayerHost* view, const TPXBitmap* bitmap, const TIOParams& params,
                    TProgressRec& progress) {
    TSvgLayers body;
    if (view) {
        body = SvgCollectLayers(*view, progress);
    } else if (bitmap && NotifyProgress(progress, 0)) {
        const double width = bitmap->Width(), height = bitmap->Height();
        body = {{SvgImage(*bitmap, params.SVG_ImageCompression, {0, 0, width, height}, {})},
                {0, 0, bitmap->Width(), bitmap->Height()}};
        // An empty element would still count as a line and pass the check below, giving a document
        // without content.
        body.Lines.removeAll(QString());
    }
    if (body.Lines.isEmpty()) {
        if (progress.Aborting)
            *progress.Aborting = true;
        return;
    }
    // Must precede the header, which takes its size and view box from the adjusted box.
    GiveTrueShape(body, params);
    const auto write = [&](const QString& line) { stream.WriteBytes(line.toUtf8() + "\r\n"); };
    const TPXRectangle& box = body.ViewBox;
    write(FormatTextDot(R"(<svg width="%dpx" height="%dpx" viewBox="%d %d %d %d" version="1.1" )"
                        R"(xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink">)",
                        box.width, box.height, box.x, box.y, box.width, box.height));
    if (const QString credit = PXGlobalSettings().AttributionStr(); !credit.isEmpty())
        write(Comment(credit));
    if (!params.SVG_Title.isEmpty())
        write(SvgTitle(params.SVG_Title));
    for (const QString& line : body.Lines)
        write(line);
    write(QStringLiteral("</svg>"));
    NotifyProgress(progress, 100);
}

}
