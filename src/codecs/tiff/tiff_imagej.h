// What ImageJ stores with a TIFF page beside its description: notes, the labels of slices, and figures that
// were drawn on them
//
// Tag 50839 has a list of the kinds of these items, and then the items. Tag 50838 has the length of the list
// and of each item. ImageJ reads all numbers and letters in the byte order of the file.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include <QByteArray>

namespace pixolan {

class TStream;
struct TTIFFDirectory;
struct TTIFFWrittenParts;

struct TImageJItems {
    bool LittleEndian = true;
    std::vector<std::pair<uint32_t, QByteArray>> Items = {}; // each with its kind
};

constexpr uint16_t ImageJItemsTag = 50839;
bool IsOfImageJ(uint16_t tag);
// Returns nothing if there are none, or if they are damaged.
std::optional<TImageJItems> ReadImageJItems(const TTIFFDirectory& page);
void RemoveImageJItems(TTIFFDirectory& page);
void PutImageJItems(TTIFFDirectory& page, const TImageJItems& items);
void SwapByteOrder(TImageJItems& items);
// Gives the items of a stack to the page that is its first one now.
void TakeImageJItems(TTIFFDirectory& page, const TTIFFDirectory& first);
// Puts the labels of slices into the order of the pages of `file`.
void FitLabelsOfImageJ(TTIFFDirectory& page, const TTIFFWrittenParts& file);

// Whether the user has drawn figures on the first picture of the file. ImageJ may not find them any more when
// the pages lie elsewhere in the file.
bool HasImageJFigures(const std::shared_ptr<TStream>& file);
// Returns whether there were any.
bool RemoveImageJFigures(TTIFFDirectory& page);

}
