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

// Returns the six texts in the parameters, without dates.
TPdfInfo PdfInfoOf(const TIOParams& params);

// Any thread may use a builder, but only one at a time. Raises EEngineMissing if the engine is missing, and
// EPXException for drawing without a page.
class TPXPDFBuilder final : public TPXPDFCanvas {
public:
    // Creates a new document without pages.
    TPXPDFBuilder();
    // Draws over a page of a document that the caller owns. The page changes only in `FinishPage`. `toPage`
    // converts the coordinates of the drawing to page points.
    TPXPDFBuilder(IPdfStructure& document, int page, const QTransform& toPage);
    ~TPXPDFBuilder() override;

    // Makes the new page the current one, and returns its index. An index of -1 appends.
    int AddPage(TSize points, int insertIndex = -1);
    // The parameters determine layout and compression. If `progress` was told to stop, adds no page and
    // returns -1.
    int AddPageWithImage(const TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress,
                         int insertIndex = -1);
    int AddPageWithLayers(TPXLayerHost& layers, const TIOParams& params, TProgressRec& progress,
                          int insertIndex = -1);
    int PageCount() const { return fDocument.PageCount(); }
    // Ignores a layer that is hidden, empty, or the mask of another one.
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
    // The lines of the text are no longer than `width`.
    void AddTextOnBaseline(TDPoint start, double width, const TPXPDFText& text);

    // If `info` has no creation date, the document is created now; otherwise it is modified now. Raises for a
    // document without pages, which would be invalid.
    void SaveToStream(TStream& stream, TPdfInfo info);

private:
    // Something to be drawn on the page: a picture, one text, a layer that fades or blends as a whole, or the
    // shapes between those.
    struct TRun {
        void Draw(QPainter& painter) const;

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
