// Cube files: lines with a keyword, then one line of red, green and blue for each point of the grid. Red
// changes fastest. "#" begins a comment.
#include <algorithm>
#include <cmath>

#include <QTextStream>

#include "foundation/pxxDefs.h"
#include "foundation/text/numbers.h"
#include "platform/files/streams.h"
#include "processing/tone/color_cubes.h"

namespace pixolan {

namespace {

// The largest cube has 16,777,216 colours, which still fits an int.
constexpr int SmallestCube = 2, LargestCube = 256;
constexpr int64_t ShortestLine = 6; // "0 0 0" and its end
constexpr char InvalidFile[] = "Invalid Cube File";

bool BeginsNumber(QChar c) {
    return (c >= u'0' && c <= u'9') || c == u'.' || c == u'-' || c == u'+';
}

// Takes a number, and the separator after it, off the text.
double TakeNumber(QStringView& text) {
    // The number ends at the first character that can't belong to it. "0.5 0.25 1" gives 0.5 and
    // leaves "0.25 1", and after the last number the text is empty.
    const auto end = std::find_if_not(text.begin(), text.end(),
                                      [](QChar c) { return BeginsNumber(c) || c == u'e' || c == u'E'; });
    const QStringView digits(text.begin(), end);
    text = text.mid(digits.size() + 1).trimmed();
    bool isNumber = false;
    const double value = digits.toDouble(&isNumber);
    return isNumber ? value : StrToFloatAnySep(digits.toString()); // raises an exception
}

// Takes the lines of a file in their order. The size has to come before the first colour, and the
// number of colours read so far tells where the next one belongs.
class TCubeReader {
public:
    explicit TCubeReader(int64_t fileSize) : fFileSize(fileSize) {}

    void ReadLine(QStringView line) {
        // The size counts only before the first colour, since the table and the indexes of its
        // entries depend on it. Text that isn't a number gives 0, so the colours are ignored and
        // `TakeTable` raises.
        if (fRead == 0 && TakeKeyword(line, u"LUT_3D_SIZE"))
            fSize = line.toInt();
        else if (TakeKeyword(line, u"LUT_1D_SIZE"))
            throw EPXException("1D Cube files are unsupported!");
        else if (TakeKeyword(line, u"DOMAIN_MIN"))
            ExpectRange(line, {0, 0, 0});
        else if (TakeKeyword(line, u"DOMAIN_MAX"))
            ExpectRange(line, {1, 1, 1});
        else if (TakeKeyword(line, u"LUT_3D_INPUT_RANGE"))
            ExpectRange(line, {0, 1});
        else if (!line.isEmpty() && BeginsNumber(line[0]) && fSize != 0 && !IsComplete())
            ReadColor(line);
    }

    // Moves the table out, so it can be called only once, after the last line.
    TPX3DLutArray TakeTable() {
        if (!IsComplete())
            throw EPXException(InvalidFile);
        return std::move(fTable);
    }

private:
    // Changes the line only if the keyword matches, so that the next keyword can be tried on the
    // same line.
    static bool TakeKeyword(QStringView& line, QStringView keyword) {
        if (!line.startsWith(keyword))
            return false;
        line = line.sliced(keyword.size()).trimmed();
        return true;
    }

    // Too few numbers raise the same exception as other limits.
    static void ExpectRange(QStringView text, std::initializer_list<double> limits) {
        for (double limit : limits)
            if (text.isEmpty() || TakeNumber(text) != limit)
                throw EPXException("Variable range Cube files are unsupported!");
    }

    void ReadColor(QStringView line) {
        // The range of the size is tested before `ColorCount` is called, which keeps the product
        // from overflowing.
        if (fRead == 0) {
            // Memory is allocated only if the file is long enough for the table.
            if (fSize < SmallestCube || fSize > LargestCube || ColorCount() * ShortestLine > fFileSize)
                throw EPXException(InvalidFile);
            fTable = TPX3DLutArray(fSize);
        }
        // Red changes fastest: with a size of 2, colour number 5 goes to red 1, green 0, blue 1.
        // The braces guarantee that the three numbers are taken from left to right.
        fTable.At(fRead % fSize, fRead / fSize % fSize,
                  fRead / fSize / fSize) = {TakeNumber(line), TakeNumber(line), TakeNumber(line)};
        ++fRead;
    }

    int ColorCount() const { return fSize * fSize * fSize; }
    // Nothing read is never complete, not even with a size of 0. The first test also keeps a size
    // that hasn't been checked yet out of the multiplication.
    bool IsComplete() const { return fRead > 0 && fRead == ColorCount(); }

    int64_t fFileSize;
    int fSize = 0;
    int fRead = 0; // colours
    TPX3DLutArray fTable;
};

}

TPX3DLutArray LoadCubeFile(const QString& fileName) {
    TFileStream file(fileName, fmOpenRead);
    const QString text = QTextStream(file.ReadBytes(file.Size())).readAll(); // heeds a byte-order mark
    TCubeReader reader(text.size());
    for (auto begin = text.begin(); begin != text.end();) {
        // Either character ends a line, so a pair of both gives an empty line in between, which
        // the reader ignores.
        const auto end = std::find_if(begin, text.end(), [](QChar c) { return c == u'\n' || c == u'\r'; });
        reader.ReadLine(QStringView(begin, end).trimmed());
        // The last line may lack a line end, and then there is no character to step over.
        begin = end == text.end() ? end : end + 1;
    }
    return reader.TakeTable();
}

}
