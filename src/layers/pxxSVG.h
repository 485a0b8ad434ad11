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
struct TSVGPictureLook;

// Gradients become one colour; clipping, masks, filters, patterns and markers are passed over. But among the
// layers of a view such figures are pictures, where the engine for drawings is installed, and so is a
// document that layers can't show, or only slowly.
//
// A figure that can't be read is left out. A damaged document, or one beyond the limits of the settings'
// SVGParams, is a failure, and what came before the damage stays in the destination. Only a file that can't
// be opened raises.
//
// The forms with a file name read the stream instead, from its position, when one is given.
class TPXSVGParser : public TEventSource {
public:
    TPXProgressEvent OnProgress;
    // Told of the progress too, and asked whether to stop; borrowed. Stopping is no failure.
    TProgressRec* Progress = nullptr;
    // Read style sheets, and gradients outside `defs`.
    bool ProcessDefines = false;
    // Draws the document in place of the parser's own painting, which serves where it answers nothing. For
    // bitmaps only. `page` is the document's size in the picture, which has whole pixels.
    std::function<QImage(QSize picture, QSizeF page)> DrawDocument;

    void Reset();

    // `convertTags` follows each `use` and splits texts into their spans.
    bool ParseSVG(const QString& content, TPXSVGTags& tags, bool convertTags);
    bool ParseSVG(const QString& fileName, TStream* stream, TPXSVGTags& tags, bool convertTags);

    // Of `importSize`, 0 keeps the document's side and a negative one follows the other.
    bool ParseSVG(const QString& content, TPXBitmap& bitmap, TSize importSize, bool maintainAR,
                  bool nativePixelFormat);
    // `paramsOnly` reads the properties below and leaves the bitmap alone.
    bool ParseSVG(const QString& fileName, TStream* stream, TPXBitmap& bitmap, TSize importSize,
                  bool maintainAR, bool nativePixelFormat, bool paramsOnly);

    // The number of layers that were added, or -1. `improveLayout` crops them to the background. Without
    // `append`, what fills the page below all others becomes the background, and counts.
    int ParseSVG(const QString& content, TPXView& view, bool append, bool improveLayout);
    int ParseSVG(const QString& fileName, TStream* stream, TPXView& view, bool append, bool improveLayout);

    // Of the last document. Position and size are pixels.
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
    // What its tags are read in. Good until the next document.
    TSVGContext Context() const { return {&fDefinitions, fViewBox.size()}; }

private:
    struct TDestination {
        // Called once the header is known. The document is fitted into the size that it answers; without it,
        // the tags stay in the document's units.
        std::function<QSizeF()> Prepare = {};
        std::function<void(const TPXSVGTag&, const TSVGContext&)> Take = {};
        bool ConvertTags = true;
        bool IsLimited = true; // by MaxTagCount
        // See TSVGWalk.
        std::function<bool(const TSVGGroup&)> BeginGroup = {};
        std::function<void()> EndGroup = {};
        // What only a picture can show, as it is in the place that `Prepare` answered. Without it, it is
        // taken as well as tags can say it.
        std::function<void(const QImage&, QPoint place, const TSVGPictureLook&)> TakePicture = {};
    };

    static QString ReadText(const QString& fileName, TStream* stream);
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
    TSVGDefinitions fDefinitions;
};

}
