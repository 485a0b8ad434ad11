#include "codecs/tiff/tiff_sides.h"

#include <algorithm>

#include <QRegularExpression>

#include "codecs/tiff/tiff_tree.h"

namespace pixolan {

bool DescribesOtherSides(const QByteArray& description, TSize page, int samplesPerPixel) {
    // As Python's tifffile writes them: among other keys in an object, or alone in old files.
    static const QRegularExpression Sides(QStringLiteral("(?:^shape=\\(|\"shape\": *\\[)([\\d, ]*)"));
    if (!description.startsWith('{') && !description.startsWith("shape=("))
        return false;
    const QRegularExpressionMatch found = Sides.match(QString::fromLatin1(description));
    QString own = QStringLiteral("%1,%2").arg(page.Height).arg(page.Width);
    if (samplesPerPixel > 1)
        own += QStringLiteral(",%1").arg(samplesPerPixel);
    return found.hasMatch() && found.captured(1).remove(u' ') != own;
}

void ForgetOtherSides(TTIFFDirectory& page, bool littleEndian) {
    constexpr uint16_t Width = 256, Height = 257, Description = 270, SamplesPerPixel = 277;
    const auto value = [&](uint16_t tag) {
        const TTIFFEntry* entry = page.Find(tag);
        return entry ? int(entry->Integer(0, littleEndian)) : 0;
    };
    if (const TTIFFEntry* description = page.Find(Description);
        description && DescribesOtherSides(description->Values, {value(Width), value(Height)},
                                           std::max(value(SamplesPerPixel), 1)))
        page.Remove(Description);
}

}
