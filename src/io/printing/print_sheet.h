// A page on the canvas that it is drawn on: the printer's own, or a reduced one for a preview.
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
    // Pixels of the canvas in an inch
    double DpiX;
    double DpiY;
    // Inches
    double Width;
    double Height;

    // With what `page` leaves open taken from the canvas, which has 96 pixels in an inch unless it is a
    // printer's.
    static TPXPrintSheet On(TCanvas& canvas, const TPXPrintPage& page = {});
    // Makes `destination` the printer's empty page, reduced to fit `maximum` with 5 pixels to spare. Nothing
    // when an inch would be less than a pixel.
    static std::optional<TPXPrintSheet> Preview(TBitmap& destination, TSize maximum, const TPrinter& printer);

    // Raises EPXException when no picture at all would find room. To be asked before a job begins: a spooler
    // prints the empty page of one that is given up.
    void RequireRoomFor(const TPXPrintLayout& layout) const;
    TRect ToPixels(const TPXPrintRectangle& rect) const;
    // The dotted frame of a preview.
    void OutlineMargins(const TPXPrintMargins& margins) const;

    // Gives the canvas the heading's font, lets `onPrintPage` change font and text, and answers the text as
    // it fits between the margins. Of `info` only the index and the kind are taken.
    QString PrepareHeading(const TPXPrintHeading& heading, const TPXPrintMargins& margins,
                           TPXShortenSide side, const TPXPrintPageEvent& onPrintPage, void* sender,
                           TPXPrintPageInfo info) const;
    // In the canvas's font, centred below the top margin.
    void DrawHeading(const QString& text, const TPXPrintMargins& margins) const;
};

EPXException NoRoomForImage();

}
