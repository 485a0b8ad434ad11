// Writes PDF documents of pictures, shapes and text.
//
//   pages, drawing      files/pdf_builder.cpp
//   coding pictures     files/image_coding.cpp
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include <QTransform>

#include "layers/pdf/pdf_canvas.h"
#include "platform/engines/pdf_engine.h"

class QPainter;

namespace pixolan {

class TPXLayer;
class TPXLayerHost;
class TStream;

// The six texts of the parameters, without dates.
TPdfInfo PdfInfoOf(const TIOParams& params);

// For any thread, one at a time. Raises EEngineMissing without its engine, and EPXException for drawing
// before there is a page.
class TPXPDFBuilder final : public TPXPDFCanvas {
public:
    // A new document without pages.
    TPXPDFBuilder();
    // Draws over a page of a document that stays the caller's, once `FinishPage` is called. `toPage` leads
    // from the coordinates of what is drawn to page points.
    TPXPDFBuilder(IPdfStructure& document, int page, const QTransform& toPage);
    ~TPXPDFBuilder() override;

    // The new page becomes the current one, and its index is the answer. An index of -1 appends.
    int AddPage(TSize points, int insertIndex = -1);
    // Laid out and compressed as the parameters say. -1, and no page, when `progress` was told to stop.
    int AddPageWithImage(const TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress,
                         int insertIndex = -1);
    int AddPageWithLayers(TPXLayerHost& layers, const TIOParams& params, TProgressRec& progress,
                          int insertIndex = -1);
    int PageCount() const { return fDocument.PageCount(); }
    // Nothing for one that is hidden, empty, or the mask of another.
    void AddLayer(TPXLayer& layer);
    void FinishPage();
    IPdfStructure& Document() { return fDocument; }

    void AddImage(const TDRect& place, const TPXBitmap& bitmap, double rotation, double opacity,
                  const TIOParams& params) override;
    void AddPath(const QPainterPath& path, const TPXPDFPaint& paint) override;
    // `angle` turns it clockwise within the box, as GetShapePoints does.
    void AddShape(const TDRect& box, TPXShape shape, int angle, const TPXPDFPaint& paint);
    void AddEllipse(const TDRect& box, const TPXPDFPaint& paint);
    // Markers separate sub-paths, which are filled by the even-odd rule.
    void AddLinePath(std::span<const TPoint> points, bool closed, const TPXPDFPaint& paint);
    void AddText(const TRect& box, const TPXPDFText& text) override;
    void AddDrawing(const std::function<void(QPainter&)>& draw) override;
    void AddText(TDPoint anchor, const TPXPDFText& text) override;
    // Its lines are no longer than `width`.
    void AddTextOnBaseline(TDPoint start, double width, const TPXPDFText& text);

    // Without a creation date in `info` it is now, else the document was changed now. Raises for one without
    // pages, which is none.
    void SaveToStream(TStream& stream, TPdfInfo info);

private:
    // What is waiting to go onto the page: a picture, one text, a layer that fades or blends as one, or the
    // shapes between those.
    struct TRun {
        std::vector<std::function<void(QPainter&)>> Drawing = {};
        std::optional<TPdfTextStyle> TextStyle = {};
        std::optional<TPdfImage> Image = {};
        QTransform ImagePlace = {};
        double ImageOpacity = 1;
        std::unique_ptr<IPdfStructure> Whole = {}; // a page of its own
        TPdfGroup Group = {};
    };

    TRun& NewRun();
    void AddCodedImage(const TDRect& place, TPdfImage image, double rotation, double opacity);
    void AddAsGroup(TPXLayer& layer, const TPdfGroup& group);
    QSize DrawingSize() const;
    void AddTextRun(const QRectF& box, bool onBaseline, const TPXPDFText& text);
    std::unique_ptr<IPdfStructure> DrawRuns(const std::vector<TRun>& runs, QSize size);

    std::unique_ptr<IPdfStructure> fOwnDocument;
    IPdfStructure& fDocument;
    int fPage = -1;
    QTransform fToPage;
    std::vector<TRun> fRuns;
};

}
