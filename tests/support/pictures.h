// Measures how much two pictures differ.
#pragma once

#include <algorithm>
#include <cstdlib>

#include <QImage>

struct TDifference {
    double Mean = 255; // difference of all channels, 0 to 255
    double Share = 1;  // of pixels with a channel that is off by more than 32
    int Most = 255;    // largest difference of any channel
};

// If the sizes differ, all pixels count as different.
inline TDifference Difference(const QImage& a, const QImage& b) {
    if (a.isNull() || a.size() != b.size())
        return {};
    double sum = 0;
    int far = 0, most = 0;
    for (int y = 0; y < a.height(); ++y)
        for (int x = 0; x < a.width(); ++x) {
            QRgb p = a.pixel(x, y), q = b.pixel(x, y);
            int red = std::abs(qRed(p) - qRed(q)), green = std::abs(qGreen(p) - qGreen(q)),
                blue = std::abs(qBlue(p) - qBlue(q));
            sum += red + green + blue;
            far += std::max({red, green, blue}) > 32;
            most = std::max({most, red, green, blue});
        }
    double pixels = double(a.width()) * a.height();
    return {sum / 3 / pixels, far / pixels, most};
}

// Returns the share of the pixels in `a` for which `b` has no similar one at the same place or beside it,
// since two programs smooth the same edge in different ways.
inline double ShareWithoutLike(const QImage& a, const QImage& b) {
    if (a.isNull() || a.size() != b.size())
        return 1;
    const auto isLike = [](QRgb p, QRgb q) {
        return std::max({std::abs(qRed(p) - qRed(q)), std::abs(qGreen(p) - qGreen(q)),
                         std::abs(qBlue(p) - qBlue(q))}) <= 32;
    };
    int without = 0;
    for (int y = 0; y < a.height(); ++y)
        for (int x = 0; x < a.width(); ++x) {
            bool found = false;
            for (int v = std::max(y - 1, 0); v <= std::min(y + 1, b.height() - 1); ++v)
                for (int u = std::max(x - 1, 0); u <= std::min(x + 1, b.width() - 1); ++u)
                    found |= isLike(a.pixel(x, y), b.pixel(u, v));
            without += !found;
        }
    return double(without) / a.width() / a.height();
}
