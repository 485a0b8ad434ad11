/*
 * Computes the rectangle that a picture takes up on paper, and how many pages a poster needs.
 * LayOutPicture takes margins and heading off the page, sizes the picture by the chosen mode and
 * then spreads the free space over the grid of pages. PictureOnPage later shifts that one
 * rectangle for each page, so the parts of a poster join without being computed separately.
 */
#include "io/printing/page_layout.h"

#include <algorithm>
#include <cmath>

namespace pixolan {

namespace {

// In one direction. More pages are a typing error, and would take days to print.
constexpr double MaxPosterPages = 1000;

// Also refuses NaN and the infinite sizes that come from dividing by an empty picture.
bool HasArea(const TPXPrintRectangle& rect) {
    return rect.Width > 0 && rect.Height > 0 && std::isfinite(rect.Width) && std::isfinite(rect.Height);
}

// An excess due to rounding gets no page of its own.
int PagesFor(double length, double perPage) {
    // 2.3 pages give 2.79999, rounded to 3, while 2.000005 stay 2.
    return std::max(int(std::nearbyint(length / perPage + 0.49999)), 1);
}

}

TPXPrintRectangle TPXPicturePlacement::PictureOnPage(int page) const {
    // With 3 pages across, page 4 has column 1 and row 1, so the picture moves left and up by one
    // area.
    const int column = page % Across, row = page / Across;
    return {Picture.X - column * Area.Width, Picture.Y - row * Area.Height, Picture.Width, Picture.Height};
}

std::optional<TPXPicturePlacement> LayOutPicture(QSizeF picture, double pageWidth, double pageHeight,
                                                 double headingHeight, const TPXPrintLayout& layout,
                                                 bool maintainAR) {
    const TPXPrintMargins& margins = layout.Margins;
    TPXPicturePlacement result{.Area = {margins.Left, margins.Top + headingHeight,
                                        pageWidth - (margins.Left + margins.Right),
                                        pageHeight - (margins.Top + headingHeight + margins.Bottom)}};
    const TPXPrintRectangle& area = result.Area;
    if (!HasArea(area))
        return std::nullopt;

    auto sized = [](double width, double height) { return TPXPrintRectangle{0, 0, width, height}; };
    auto scaled = [&](double scale) { return sized(picture.width() * scale, picture.height() * scale); };
    auto fitted = [&](double width, double height) {
        return scaled(std::min(width / picture.width(), height / picture.height()));
    };
    TPXPrintRectangle& place = result.Picture;
    switch (layout.Size) {
    case pxsNormal:
        place = scaled(1);
        break;
    case pxsFitToPage:
        place = fitted(area.Width, area.Height);
        break;
    case pxsFitToPageStretch:
        place = sized(area.Width, area.Height);
        break;
    case pxsFillPage:
        // The larger scale covers the area, and the picture extends beyond it in the other
        // direction.
        place = scaled(std::max(area.Width / picture.width(), area.Height / picture.height()));
        break;
    case pxsSpecifiedSize:
        place = maintainAR ? fitted(layout.SpecWidth, layout.SpecHeight)
                           : sized(layout.SpecWidth, layout.SpecHeight);
        break;
    case pxsMultiplePages:
        place =
            fitted(area.Width * std::trunc(layout.SpecWidth), area.Height * std::trunc(layout.SpecHeight));
        // Checked before PagesFor, whose conversion to int needs a limited value.
        if (!HasArea(place) ||
            std::max(place.Width / area.Width, place.Height / area.Height) > MaxPosterPages)
            return std::nullopt;
        // A wide picture can need fewer rows than were asked for.
        result.Across = PagesFor(place.Width, area.Width);
        result.Down = PagesFor(place.Height, area.Height);
        break;
    }
    if (!HasArea(place))
        return std::nullopt;

    // The positions have the values 0, 1 and 2, which put none, half or all of the free space before the
    // picture.
    place.X = area.X + (area.Width * result.Across - place.Width) * int(layout.HorizontalPos) / 2;
    // With 4 inches free, position 1 puts 2 above. An oversized picture has negative space and
    // starts before the area.
    place.Y = area.Y + (area.Height * result.Down - place.Height) * int(layout.VerticalPos) / 2;
    return result;
}

}
