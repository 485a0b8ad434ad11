// A page and the canvas that it is drawn on, which is the printer's own or a smaller one for a preview
#pragma once

#include <optional>

#include "foundation/pxxDefs.h"
#include "foundation/text/texts.h"
#include "io/printing/printing_types.h"
#include "platform/geometry.h"

namespace pixolan {

class TBitmap;
class TCanvas;
class TPrinter;

struct TPXPrintSheet {
    TCanvas& Canvas;
    // Pixels of the canvas per inch
    double DpiX;
    double DpiY;
    // In inches
    double Width;
    double Height;

    // Takes the values that `page` leaves open from the canvas, which has 96 pixels per inch unless it is a
    // printer's.
    static TPXPrintSheet On(TCanvas& canvas, const TPXPrintPage& page = {});
    // Makes `destination` an empty page of the printer, reduced to fit `maximum` with 5 pixels to spare.
    // Returns nothing when an inch would be less than a pixel.
    static std::optional<TPXPrintSheet> Preview(TBitmap& destination, TSize maximum, const TPrinter& printer);

    // Raises EPXException when the layout leaves no room for any picture. Must be called before a job begins,
    // as a spooler prints the empty page of an abandoned job.
    void RequireRoomFor(const TPXPrintLayout& layout) const;
    TRect ToPixels(const TPXPrintRectangle& rect) const;
    // Draws the dotted frame of a preview.
    void OutlineMargins(const TPXPrintMargins& margins) const;

    // Sets the font of the canvas for the heading, lets `onPrintPage` change the font and the text, and
    // returns the text shortened to fit between the margins. Only the index and the kind are taken from
    // `info`.
    QString PrepareHeading(const TPXPrintHeading& heading, const TPXPrintMargins& margins,
                           TPXShortenSide side, const TPXPrintPageEvent& onPrintPage, void* sender,
                           TPXPrintPageInfo info) const;
    // Draws the text in the font of the canvas, centred below the top margin.
    void DrawHeading(const QString& text, const TPXPrintMargins& margins) const;
};

EPXException NoRoomForImage();

}
