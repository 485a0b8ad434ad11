/*
 * Keeps the image description of a TIFF page in agreement with the page itself, by editing its
 * text. FitDescription reads the description and the sides from the tags and drops the text if it
 * gives other sides. Otherwise it only cuts out the plane count of ImageJ, as ForgetPlanes does
 * without looking at the sides. These and ForgetStack store their result through
 * ReplaceDescription, where an empty text means that the tag goes. OmeDescriptionAfter works on
 * the text alone and replaces attribute values in place.
 */
#include "codecs/tiff/tiff_sides.h"

#include <algorithm>

#include <QRegularExpression>

#include "bitmap/pixels/turns.h"
#include "codecs/tiff/tiff_tree.h"

namespace pixolan {

static constexpr uint16_t Description = 270;

// Compares text, not numbers: a page 640 wide and 480 high with 3 samples must read "480,640,3"
// once the spaces are gone. A stack's "5, 480, 640, 3" therefore counts as other sides, while an
// object without a shape is left alone.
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
    // The search starts behind the line break that opens the line, so it finds the one that ends
    // it. That one stays: "ImageJ=x\nimages=5\nslices=5" becomes "ImageJ=x\nslices=5".
    return start < 0 ? description : description.remove(start, description.indexOf('\n', start + 1) - start);
}

QByteArray FittingDescription(const QByteArray& description, TSize page, int samplesPerPixel) {
    return DescribesOtherSides(description, page, samplesPerPixel) ? QByteArray()
                                                                   : WithoutPlanes(description);
}

QByteArray OmeDescriptionAfter(QByteArray description, const TPXTurns& turns, TSize page) {
    const auto place = [&](const char* name) { // of an attribute's value, without its quotation marks
        // The space keeps SizeX from matching inside PhysicalSizeX, and the `="` keeps
        // PhysicalSizeX from matching PhysicalSizeXUnit.
        const QByteArray start = QByteArray(" ") + name + "=\"";
        const qsizetype from = description.indexOf(start) + start.size();
        // A missing attribute leaves `from` one short of the length of `start`. The end is then -1
        // and the length negative, which `get` and `set` take as absent.
        const qsizetype end = from < start.size() ? -1 : description.indexOf('"', from);
        return std::pair(from, end - from);
    };
    const auto get = [&](const char* name) {
        const auto [from, length] = place(name);
        return length > 0 ? description.mid(from, length) : QByteArray();
    };
    // Looks the place up anew at each call, since an earlier replacement may have shifted the
    // text. Attributes are never added.
    const auto set = [&](const char* name, const QByteArray& value) {
        if (const auto [from, length] = place(name); length > 0 && !value.isEmpty())
            description.replace(from, length, value);
    };
    // Several pictures would need an adaptation each.
    if (!description.trimmed().endsWith("OME>") || description.count("<Pixels ") != 1)
        return description;
    QByteArray x = get("PhysicalSizeX"), y = get("PhysicalSizeY");
    if (turns.Quarters % 2 != 0 && !x.isEmpty() && !y.isEmpty()) {
        std::swap(x, y);
        // Both units are read before either is set, or the second would get back its own value.
        const QByteArray unitX = get("PhysicalSizeXUnit"), unitY = get("PhysicalSizeYUnit");
        set("PhysicalSizeXUnit", unitY);
        set("PhysicalSizeYUnit", unitX);
    }
    // More pixels over the same length make each one smaller: 0.5 at a growth of 2 becomes 0.25.
    // At a growth of 1 the text stays as written, without rounding to 12 digits.
    const auto shrunk = [](const QByteArray& size, double growth) {
        return growth == 1 || size.isEmpty() ? size : QByteArray::number(size.toDouble() / growth, 'g', 12);
    };
    set("PhysicalSizeX", shrunk(x, turns.Growth.X));
    set("PhysicalSizeY", shrunk(y, turns.Growth.Y));
    set("SizeX", QByteArray::number(page.Width));
    set("SizeY", QByteArray::number(page.Height));
    return description;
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
        // A copy, as the entry belongs to the directory that is about to change.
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

void ForgetStack(TTIFFDirectory& page) {
    const TTIFFEntry* const entry = page.Find(Description);
    if (!entry || !entry->Values.startsWith("ImageJ="))
        return;
    const QByteArray before = entry->Values;
    const qsizetype end = before.indexOf('\n');
    // Cuts off the first line. If there is no other, nothing remains and the tag is removed.
    ReplaceDescription(page, before, end < 0 ? QByteArray() : before.mid(end + 1));
}

}
