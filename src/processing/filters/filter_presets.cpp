// The named 3 x 3 filters, and filters as files and as text.

#include <deque>

#include "foundation/pxwords.h"
#include "platform/files/files.h"
#include "processing/filters/convolution.h"

namespace pixolan {

namespace {

// Name is kept untranslated; GetFilterPresetName translates it at each call.
struct TPreset {
    QString Name;
    TGraphFilter Filter;
};

// Adding an element to a deque moves no other, so references stay valid.
std::deque<TPreset>& Presets() {
    // The position in this list is the index that callers use, so inserting or reordering entries
    // changes what their indexes mean. Weights that add up to the divisor keep even areas as they
    // are. Low Pass 1 adds up to 9 but divides by 10, so an even 200 becomes 180.
    static std::deque<TPreset> presets{
        {"None", {{{{0, 0, 0}, {0, 1, 0}, {0, 0, 0}}}, 0}},
        {"Blur", {{{{1, 1, 1}, {1, 1, 1}, {1, 1, 1}}}, 9}},
        {"Edges", {{{{1, 1, 1}, {1, -8, 1}, {1, 1, 1}}}, 1}},
        {"Emboss", {{{{-1, 0, 1}, {-1, 1, 1}, {-1, 0, 1}}}, 1}},
        {"High Pass 1", {{{{0, -1, 0}, {-1, 5, -1}, {0, -1, 0}}}, 1}},
        {"High Pass 2", {{{{-1, -1, -1}, {-1, 9, -1}, {-1, -1, -1}}}, 1}},
        {"High Pass 3", {{{{1, -2, 1}, {-2, 5, -2}, {1, -2, 1}}}, 1}},
        {"Low Pass 1", {{{{1, 1, 1}, {1, 1, 1}, {1, 1, 1}}}, 10}},
        {"Low Pass 2", {{{{1, 2, 1}, {2, 4, 2}, {1, 2, 1}}}, 16}},
    };
    return presets;
}

const TPreset& PresetAt(TPXFilterPresets index) {
    if (index < 0 || index >= GetFilterPresetCount())
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, index));
    return Presets()[size_t(index)];
}

// The version, the width and the height; the record follows.
constexpr char FileHeader[] = "\1\3\3";
// Leaves out the zero that ends the literal, so 3 bytes are written and compared.
constexpr int FileHeaderSize = sizeof FileHeader - 1;

}

int GetFilterPresetCount() {
    return int(Presets().size());
}

const TGraphFilter& GetFilterPreset(TPXFilterPresets index) {
    return PresetAt(index).Filter;
}

QString GetFilterPresetName(TPXFilterPresets index) {
    return TranslateText(PresetAt(index).Name);
}

TPXFilterPresets AddFilterPreset(const TGraphFilter& filter, const QString& name) {
    Presets().push_back({name, filter});
    return GetFilterPresetCount() - 1;
}

bool LoadGraphFilterFromFile(const QString& fileName, TGraphFilter& filter) {
    TFileStream file(fileName, fmOpenRead);
    // Both checks come before `filter` is touched. Bytes after the record are ignored.
    if (file.Size() < FileHeaderSize + int64_t(sizeof filter) || file.ReadBytes(FileHeaderSize) != FileHeader)
        return false;
    filter = file.ReadValue<TGraphFilter>();
    return true;
}

void SaveGraphFilterToFile(const QString& fileName, const TGraphFilter& filter) {
    TFileReplacement file(fileName);
    file.Stream().WriteBuffer(FileHeader, FileHeaderSize);
    file.Stream().WriteValue(filter);
    // Comes after both writes, so an exception from either of them skips it.
    file.Commit();
}

QString FormatGraphFilter(const TGraphFilter& filter) {
    QString text;
    // Nothing separates the entries: Blur begins with 1/91/91/9.
    for (const auto& row : filter.Values)
        for (int32_t value : row)
            text += QString::number(value) + u'/' + QString::number(filter.Divisor);
    return text;
}

}
