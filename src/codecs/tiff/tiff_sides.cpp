#include "codecs/tiff/tiff_sides.h"

#include <algorithm>

#include <QRegularExpression>

#include "codecs/tiff/tiff_tree.h"

namespace pixolan {

static constexpr uint16_t Description = 270;

static bool DescribesOtherSides(const QByteArray& description, TSize page, int samplesPerPixel) {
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

static QByteArray WithoutPlanes(QByteArray description) {
    const qsizetype start = description.startsWith("ImageJ=") ? description.indexOf("\nimages=") : -1;
    return start < 0 ? description : description.remove(start, description.indexOf('\n', start + 1) - start);
}

QByteArray FittingDescription(const QByteArray& description, TSize page, int samplesPerPixel) {
    return DescribesOtherSides(description, page, samplesPerPixel) ? QByteArray()
                                                                   : WithoutPlanes(description);
}

static void ReplaceDescription(TTIFFDirectory& page, const QByteArray& before, const QByteArray& now) {
    if (now.isEmpty())
        page.Remove(Description);
    else if (now != before)
        page.Put({Description, tdAscii, now});
}

void FitDescription(TTIFFDirectory& page, bool littleEndian) {
    constexpr uint16_t Width = 256, Height = 257, SamplesPerPixel = 277;
    const auto value = [&](uint16_t tag) {
        const TTIFFEntry* entry = page.Find(tag);
        return entry ? int(entry->Integer(0, littleEndian)) : 0;
    };
    if (const TTIFFEntry* const entry = page.Find(Description)) {
        const QByteArray before = entry->Values;
        ReplaceDescription(
            page, before,
            FittingDescription(before, {value(Width), value(Height)}, std::max(value(SamplesPerPixel), 1)));
    }
}

void ForgetPlanes(TTIFFDirectory& page) {
    if (const TTIFFEntry* const entry = page.Find(Description)) {
        const QByteArray before = entry->Values;
        ReplaceDescription(page, before, WithoutPlanes(before));
    }
}
}
