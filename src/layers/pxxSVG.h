// Reads SVG documents: as a list of tags, into a bitmap, or as the layers of a view.
//
// svg/svg_parser.cpp: tags and bitmaps. viewer/layers/svg_import.cpp: layers. The writer is svg/svg_writer.h.
#pragma once

#include <functional>

#include <QImage>

#include "layers/svg/svg_tags.h"
#include "platform/events.h"

namespace pixolan {

class TPXView;
class TStream;
struct TSVGGroup;
struct TSVGPicture;
struct TSVGPictureLook;

// Gradients become one colour; clipping, masks, filters, patterns and markers are ignored. Among the layers
// of a view, however, figures that have them become pictures, if the engine for drawings is installed. So
// does a whole document that layers can't show, or only slowly.
//
// Figures that can't be read are left out. Parsing fails for a damaged document, and for one beyond the
// limits in SVGParams of the settings; the destination then keeps what comes before the damage. Only a file
// that can't be opened raises.
//
// If the overloads with a file name get a stream, they read that instead, from its position.
class TPXSVGParser : public TEventSource {
public:
    TPXProgressEvent OnProgress;
    // Also gets the progress, and can stop the parser, which then fails; borrowed.
    TProgressRec* Progress = nullptr;
    // Whether to read style sheets, and gradients outside `defs`.
    bool ProcessDefines = false;
    // Draws the document instead of the parser, which does it itself if this returns a null image. For
    // bitmaps only. `page` is the exact size of the document in the picture, which has whole pixels.
    std::function<QImage(QSize picture, QSizeF page)> DrawDocument;

    void Reset();

    // `convertTags` follows each `use` and splits texts into their spans.
    bool ParseSVG(const QString& content, TPXSVGTags& tags, bool convertTags);
    bool ParseSVG(const QString& fileName, TStream* stream, TPXSVGTags& tags, bool convertTags);

    // In `importSize`, 0 keeps a side of the document, and a negative side follows from the other one.
    bool ParseSVG(const QString& content, TPXBitmap& bitmap, TSize importSize, bool maintainAR,
                  bool nativePixelFormat);
    // With `paramsOnly`, this reads only the properties below and doesn't change the bitmap.
    bool ParseSVG(const QString& fileName, TStream* stream, TPXBitmap& bitmap, TSize importSize,
                  bool maintainAR, bool nativePixelFormat, bool paramsOnly);

    // Returns the number of layers that were added, or -1. `improveLayout` crops them to the background.
    // Without `append`, a figure below all others that fills the page becomes the background, and counts.
    int ParseSVG(const QString& content, TPXView& view, bool append, bool improveLayout);
    int ParseSVG(const QString& fileName, TStream* stream, TPXView& view, bool append, bool improveLayout);

    // The properties of the last document. Position and size are in pixels.
    double SvgX() const { return fPlace.x(); }
    double SvgY() const { return fPlace.y(); }
    double SvgWidth() const { return fPlace.width(); }
    double SvgHeight() const { return fPlace.height(); }
    bool SvgSizeUnspecified() const { return fSvgSizeUnspecified; }
    int SvgTagCount() const { return fSvgTagCount; }
    const QString& SvgTitle() const { return fSvgTitle; }
    TRect SvgViewBox() const;
    TColor SvgBackground() const { return fSvgBackground; }
    const QString& SvgRawContent() const { return fSvgRawFileContent; }
    const TSVGDefinitions& Definitions() const { return fDefinitions; }
    // The context for reading the document's tags. Valid until the next document is read.
    TSVGContext Context() const { return {&fDefinitions, fViewBox.size()}; }

private:
    struct TDestination {
        // Called once the header is known. The document is fitted into the returned size; without this
        // function, the tags keep the document's units.
        std::function<QSizeF()> Prepare = {};
        std::function<void(const TPXSVGTag&, const TSVGContext&)> Take = {};
        bool ConvertTags = true;
        bool IsLimited = true; // by MaxTagCount
        // See TSVGWalk.
        std::function<bool(const TSVGGroup&)> BeginGroup = {};
        std::function<void()> EndGroup = {};
        // Gets what only a picture can show, in pixels of the size that `Prepare` has returned. Without this
        // function, such parts are read as far as tags can describe them.
        std::function<void(const TSVGPicture&, const TSVGPictureLook&)> TakePicture = {};
    };

    QString ReadText(const QString& fileName, TStream* stream);
    int64_t CountedSize(const QString& content) const;
    bool DoParse(const QString& content, const TDestination& destination);
    void ReadHeader(const TSVGElement& svg);
    bool ReportProgress(int percent, int& lastPercent);
    bool IsCalledOff() const;

    QRectF fPlace;
    QRectF fViewBox;
    bool fSvgSizeUnspecified = false;
    int fSvgTagCount = 0;
    QString fSvgTitle;
    TColor fSvgBackground = clNone;
    QString fSvgRawFileContent;
    QByteArray fPacked; // the compressed file that is being read
    TSVGDefinitions fDefinitions;
};

}
