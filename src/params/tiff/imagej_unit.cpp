/*
 * Looks for the unit line in a description that begins with "ImageJ" and translates its value
 * through a table into units per inch. The result is 0 when the beginning, the line or a known
 * unit is missing.
 */
#include "params/tiff/imagej_unit.h"

#include <utility>

namespace pixolan {

double ImageJUnitsPerInch(const QByteArray& description) {
    constexpr double Micrometres = 25'400;
    // ImageJ writes the sign for "micro" as "\u00B5".
    static constexpr std::pair<QByteArrayView, double> Units[] = {{"\\u00B5m", Micrometres},
                                                                  {"um", Micrometres},
                                                                  {"\xB5m", Micrometres},
                                                                  {"\xC2\xB5m", Micrometres},
                                                                  {"micron", Micrometres},
                                                                  {"nm", 25'400'000.0},
                                                                  {"mm", 25.4},
                                                                  {"cm", 2.54},
                                                                  {"m", 0.0254},
                                                                  {"inch", 1}};
    // The leading line break ties the key to the start of a line, so that "yunit=" doesn't match.
    constexpr QByteArrayView Key = "\nunit=";
    const qsizetype start = description.startsWith("ImageJ") ? description.indexOf(Key) : -1;
    if (start < 0)
        return 0;
    // In "ImageJ\nunit=mm\n" the value runs from 12 to 14 and gives 25.4. Without a closing line
    // break, `end` is -1 and the rest of the text is taken.
    const qsizetype from = start + Key.size(), end = description.indexOf('\n', from);
    // The values of a tag end with a zero.
    const QByteArray name =
        QByteArray(description.mid(from, end < 0 ? -1 : end - from).constData()).trimmed();
    // The comparison is exact, including case, so "pixel" or "MM" gives 0.
    for (const auto& [unit, perInch] : Units)
        if (name == unit)
            return perInch;
    return 0;
}

}
