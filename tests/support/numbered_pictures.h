// Small pictures that can be distinguished by a number, however they are reordered
#pragma once

#include <vector>

#include "bitmap/lists/multi_bitmap.h"

// The picture has one shade of grey, which is the number.
inline pixolan::TPXBitmap NumberedPicture(int number, int width = 6, int height = 4) {
    return pixolan::TPXBitmap(width, height, pixolan::px24RGB, number * 0x010101);
}

inline void AppendNumbered(pixolan::TPXCustomMultiBitmap& list, const std::vector<int>& numbers) {
    for (int number : numbers)
        list.AppendImage(NumberedPicture(number));
}

// Returns -1 for an entry without pixels.
inline std::vector<int> NumbersOf(pixolan::TPXCustomMultiBitmap& list) {
    std::vector<int> numbers;
    for (int idx = 0; idx < list.Count(); ++idx)
        numbers.push_back(list.ImageWidth(idx) > 0 ? pixolan::TPXLentImage(list, idx)->Pixels(0, 0).g : -1);
    return numbers;
}
