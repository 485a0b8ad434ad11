// How a picture is laid out on paper. Lengths are in inches.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include <QString>

#include "platform/geometry.h"
#include "platform/graphics/colors.h"

namespace pixolan {

class TFont;
class TPXBitmap;

enum TPXVerticalPos : uint8_t { pxvpTop, pxvpCenter, pxvpBottom };
enum TPXHorizontalPos : uint8_t { pxhpLeft, pxhpCenter, pxhpRight };
enum TPXSize : uint8_t {
    pxsNormal, // at the picture's own resolution
    pxsFitToPage,
    pxsFitToPageStretch,
    pxsFillPage,
    pxsSpecifiedSize,
    pxsMultiplePages, // SpecWidth pages across, SpecHeight down
};

struct TPXPrintMargins {
    double Left = 1;
    double Top = 1;
    double Right = 1;
    double Bottom = 1;
};

struct TPXPrintLayout {
    TPXPrintMargins Margins;
    TPXVerticalPos VerticalPos = pxvpCenter;
    TPXHorizontalPos HorizontalPos = pxhpCenter;
    TPXSize Size = pxsFitToPage;
    double SpecWidth = 0;
    double SpecHeight = 0;
    double GammaCorrection = 1;
};

struct TPXPrintRectangle {
    double X = 0;
    double Y = 0;
    double Width = 0;
    double Height = 0;
};

// What is printed besides the bitmap's own pixels.
struct TPXPrintContent {
    bool Annotations = false;
    bool Layers = false;
    // Merged layers get no more pixels than the picture. Needed for lists, which know no other size.
    bool KeepsPixels = false;
};

// What is printed. If layers were merged for it, the bitmap may have more pixels than the picture, so that
// letters are sharp.
struct TPXPrintPicture {
    TPXPrintPicture(const TPXBitmap& bitmap); // which must outlive this object
    TPXPrintPicture(std::shared_ptr<const TPXBitmap> bitmap, TSize size)
        : Bitmap(std::move(bitmap)), Size(size) {}

    std::shared_ptr<const TPXBitmap> Bitmap;
    TSize Size; // of the picture in its own pixels, whose resolution is known
};

struct TPXPrintHeading {
    QString Text;
    int Height = 5; // percent of the page's height
    TColor Color = clBlack;
};

// -1 stands for the value of the device.
struct TPXPrintPage {
    int DpiX = -1;
    int DpiY = -1;
    double Width = -1;
    double Height = -1;
};

// What `OnPrintPage` is told about the page that is about to be drawn. The handler may change the heading and
// its font.
struct TPXPrintPageInfo {
    int Index = 0;
    bool ThumbnailPrinting = false;
    int DpiX = 0;
    int DpiY = 0;
    double PrintWidth = 0;
    double PrintHeight = 0;
};
using TPXPrintPageEvent =
    std::function<void(void* Sender, const TPXPrintPageInfo& page, QString& heading, TFont& headingFont)>;

}
