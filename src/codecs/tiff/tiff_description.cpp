/*
 * Changes the descriptions of TIFF pages to suit the pages that a file has now, after some were
 * left out, reordered, turned or resized. Each text is first sorted by its marks: "ImageJ=" at the
 * start, the end tag of OME, or a shape from tifffile. The functions for pages read the text
 * through DescriptionOf, and most store the result through SetDescription, while those between
 * only turn one text into another. Where a text can't be adapted, WithoutStack removes the mark of
 * the stack. Nothing is kept between calls but the compiled patterns.
 */
#include "codecs/tiff/tiff_description.h"

#include <algorithm>
#include <ranges>

#include <QRegularExpression>

#include "bitmap/pixels/turns.h"
#include "codecs/tiff/tiff_imagej.h"
#include "codecs/tiff/tiff_stack.h"
#include "codecs/tiff/tiff_tree.h"
#include "params/tiff/imagej_unit.h"

namespace pixolan {

static constexpr uint16_t ResolutionX = 282, ResolutionY = 283, ResolutionUnit = 296;

static bool DescribesOtherSides(const QByteArray& description, TSize page, int samplesPerPixel) {
    // As Python's tifffile writes them: among other keys in an object, or alone in old files.
    static const QRegularExpression Sides(QStringLiteral("(?:^shape=\\(|\"shape\": *\\[)([\\d, ]*)"));
    if (!description.startsWith('{') && !description.startsWith("shape=("))
        return false;
    // A page 640 wide and 512 high with 3 samples has "512,640,3" as its own sides. The text
    // "shape=(512, 640, 3)" gives the same without its spaces, but "10,512,640,3" for a stack of
    // ten differs. A text without a shape counts as fitting.
    const QRegularExpressionMatch found = Sides.match(QString::fromLatin1(description));
    QString own = QStringLiteral("%1,%2").arg(page.Height).arg(page.Width);
    if (samplesPerPixel > 1)
        own += QStringLiteral(",%1").arg(samplesPerPixel);
    return found.hasMatch() && found.captured(1).remove(u' ') != own;
}

static QByteArray WithoutPlanes(QByteArray description) {
    const qsizetype start = DescribesStackOfImageJ(description) ? description.indexOf("\nimages=") : -1;
    // The line break before the number goes and the one after it stays, so the neighbouring lines
    // remain separate.
    return start < 0 ? description : description.remove(start, description.indexOf('\n', start + 1) - start);
}

// Removes the dimensions of an ImageJ stack that has another number of planes now.
static QByteArray WithFittingDimensions(const QByteArray& description, int planes) {
    static const QRegularExpression Dimension(QStringLiteral("\n(?:channels|slices|frames)=(\\d+)")),
        Dimensions(QStringLiteral("\n(?:channels|slices|frames|hyperstack)=[^\n]*"));
    QString text = QString::fromLatin1(description); // any bytes stay as they are
    // The product tells how many planes the text expects: channels=2 and slices=5 make 10. It
    // stays 1 if no dimension is named, and there is nothing to remove then. As a double it can't
    // overflow.
    double described = 1;
    for (auto found = Dimension.globalMatch(text); found.hasNext();)
        described *= found.next().captured(1).toDouble();
    // The dimensions go together with "hyperstack", because nothing tells which of them lost
    // planes.
    return described != 1 && described != planes ? text.remove(Dimensions).toLatin1() : description;
}

// The text ends with "</OME>" or, for example, "</ome:OME>". White space and a zero may follow.
static bool IsOfOme(const QByteArray& description) {
    // last() must not get more than the size, so shorter texts are searched whole.
    const QByteArray end = description.last(std::min<qsizetype>(description.size(), 10));
    return end.contains("/OME>") || end.contains(":OME>");
}

namespace {

// The attributes of the only picture that the XML text of an OME file describes
class TOmePixels {
public:
    // Set changes the caller's text in place, so that text must outlive this object.
    explicit TOmePixels(QByteArray& description) : fText(description) {}

    // Several pictures would need an adaptation each.
    bool IsOne() const { return IsOfOme(fText) && fText.count("<Pixels ") == 1; }
    QByteArray Get(const char* name) const {
        const auto [from, length] = Place(name);
        return length > 0 ? fText.mid(from, length) : QByteArray();
    }
    // Leaves the text alone if the attribute is missing or the value empty. Callers can therefore
    // pass on what Get returned without testing it.
    void Set(const char* name, const QByteArray& value) {
        if (const auto [from, length] = Place(name); length > 0 && !value.isEmpty())
            fText.replace(from, length, value);
    }

private:
    // Returns the place of the value without its quotation marks, and its length.
    std::pair<qsizetype, qsizetype> Place(const char* name) const {
        // The space keeps "SizeX" from matching the end of "PhysicalSizeX", and the equals sign
        // keeps "PhysicalSizeX" from matching "PhysicalSizeXUnit".
        const QByteArray start = QByteArray(" ") + name + "=\"";
        const qsizetype from = fText.indexOf(start, fText.indexOf("<Pixels ")) + start.size();
        // A search without success gives -1, so `from` is one less than the length of `start`. The
        // end is then -1 and the length negative, which Get and Set take as missing.
        const qsizetype end = from < start.size() ? -1 : fText.indexOf('"', from);
        return {from, end - from};
    }

    QByteArray& fText;
};

}

// Adds a line after the end of an OME description, or removes the sign by which programs recognise a stack of
// ImageJ. ImageJ itself reads the unit of the resolution without that sign.
QByteArray WithoutStack(QByteArray description) {
    // The added line pushes the end tag out of the last ten bytes, so IsOfOme no longer accepts
    // the text, and a second call adds nothing.
    if (IsOfOme(description))
        return description.insert(description.lastIndexOf('>') + 1, "\nThe pages differ.");
    // Replaces the equals sign: "ImageJ=1.53" becomes "ImageJ 1.53". The length and all other
    // lines stay.
    return DescribesStackOfImageJ(description) ? description.replace(6, 1, " ") : description;
}

// Whether the text names more than one file. Many programs name the only one.
static bool IsOfSeveralFiles(const QByteArray& omeDescription) {
    constexpr char Name[] = " FileName=\"";
    const qsizetype first = omeDescription.indexOf(Name);
    // The size of the array includes the final null, hence the -1; the search begins right after
    // the opening quotation mark.
    const qsizetype end = first < 0 ? -1 : omeDescription.indexOf('"', first + std::size(Name) - 1);
    // Compares the number of all names with that of names equal to the first, both quotation marks
    // included. Three names of which two are "a.tif" give 3 and 2, so there are several files.
    return end >= 0 &&
           omeDescription.count(Name) != omeDescription.count(omeDescription.sliced(first, end - first + 1));
}

// Adapts the description of an OME file that has lost some of its planes, or has them in another order. Which
// channels and positions they are isn't known.
static QByteArray WithOtherPlanes(QByteArray description, const TTIFFWrittenParts& file,
                                  int samplesPerPixel) {
    if (!IsOfOme(description))
        return description;
    const std::vector<int> places = file.OldPlaces ? file.OldPlaces() : std::vector<int>();
    // An empty list also counts as being in order.
    const bool areInOrder = std::ranges::equal(places, std::views::iota(0, int(places.size())));
    TOmePixels pixels(description);
    const bool hasOtherScales = std::ranges::count(places, -1) > 0; // of pages from other files
    // The counts can't be rewritten in these cases. The text stays if it is still true, and
    // otherwise loses its mark.
    if (!pixels.IsOne() || IsOfSeveralFiles(description) || hasOtherScales)
        return areInOrder && !NamesMorePages(description, file.PagesInAll) ? description
                                                                           : WithoutStack(description);
    // SizeC counts samples, not channels: a page of RGB with SizeC 3 and 3 samples has one
    // channel. The caller makes sure that the divisor is at least 1.
    const int planes = file.PagesInAll, depth = pixels.Get("SizeZ").toInt(),
              times = pixels.Get("SizeT").toInt(), channels = pixels.Get("SizeC").toInt() / samplesPerPixel;
    // With 5 depths, 1 time and 2 channels the text needs 10 planes. It stays if there are 10 or
    // more, and is rewritten if only 6 are left.
    if (areInOrder && int64_t(depth) * times * channels <= planes)
        return description;
    // All planes go into a single dimension: time if the file was a pure time series, otherwise
    // depth.
    const bool isInTime = depth == 1 && times > 1;
    pixels.Set("SizeZ", QByteArray::number(isInTime ? 1 : planes));
    pixels.Set("SizeT", QByteArray::number(isInTime ? planes : 1));
    pixels.Set("SizeC", QByteArray::number(samplesPerPixel));
    // Matches elements that close themselves as well as those with content, which may span several
    // lines; the back reference finds the end tag of the same name. The places of single planes
    // are no longer true. Channels are only removed if there were several, as one still fits.
    const QRegularExpression parts(
        QString("<(TiffData|Plane%1)\\b[^>]*?(/>|>.*?</\\1>)").arg(channels > 1 ? "|Channel" : ""),
        QRegularExpression::DotMatchesEverythingOption);
    // One element assigns all planes to the pages in their order, beginning with the first.
    const QByteArray place = "<TiffData IFD=\"0\" PlaneCount=\"" + QByteArray::number(planes) + "\"/>";
    return QString::fromLatin1(description) // any bytes stay as they are
        .remove(parts)
        .toLatin1()
        .replace("</Pixels>", place + "</Pixels>");
}

QByteArray FittingDescription(const QByteArray& description, TSize page, int samplesPerPixel,
                              const TTIFFWrittenParts& file) {
    if (DescribesOtherSides(description, page, samplesPerPixel))
        return {};
    const bool isOfImageJ = DescribesStackOfImageJ(description);
    // PagesInAll isn't consulted in this case: only ImageJ's number of planes goes, and its
    // dimensions and any OME text stay.
    if (file.BytesToCome > 0)
        return isOfImageJ ? WithoutPlanes(description) : description;
    return isOfImageJ ? WithFittingDimensions(WithoutPlanes(description), file.PagesInAll)
                      : WithOtherPlanes(description, file, std::max(samplesPerPixel, 1));
}

QByteArray OmeDescriptionAfter(QByteArray description, const TPXTurns& turns, TSize page) {
    TOmePixels pixels(description);
    if (!pixels.IsOne())
        return description;
    // Both sizes are read before anything is set, as the lines below overwrite them.
    QByteArray x = pixels.Get("PhysicalSizeX"), y = pixels.Get("PhysicalSizeY");
    // After one or three quarter turns the old vertical scale is the horizontal one. The units
    // have to move along, since they may differ.
    if (turns.Quarters % 2 != 0 && !x.isEmpty() && !y.isEmpty()) {
        std::swap(x, y);
        const QByteArray unitX = pixels.Get("PhysicalSizeXUnit"), unitY = pixels.Get("PhysicalSizeYUnit");
        pixels.Set("PhysicalSizeXUnit", unitY);
        pixels.Set("PhysicalSizeYUnit", unitX);
    }
    const auto shrunk = [](const QByteArray& size, double growth) {
        // A pixel of 0.5 becomes 0.25 when the picture grows to twice its width. Without growth
        // the digits stay exactly as written.
        return growth == 1 || size.isEmpty() ? size : QByteArray::number(size.toDouble() / growth, 'g', 12);
    };
    // Growth is applied after the exchange, so it refers to the axes of the turned picture.
    pixels.Set("PhysicalSizeX", shrunk(x, turns.Growth.X));
    pixels.Set("PhysicalSizeY", shrunk(y, turns.Growth.Y));
    pixels.Set("SizeX", QByteArray::number(page.Width));
    pixels.Set("SizeY", QByteArray::number(page.Height));
    return description;
}

static QByteArray DescriptionOf(const TTIFFDirectory& page) {
    const TTIFFEntry* const entry = page.Find(DescriptionTag);
    return entry ? entry->Values : QByteArray();
}

// An empty text removes the tag, and an equal one leaves the entry untouched.
static void SetDescription(TTIFFDirectory& page, const QByteArray& text) {
    if (text.isEmpty())
        page.Remove(DescriptionTag);
    else if (text != DescriptionOf(page))
        page.Put({DescriptionTag, tdAscii, text});
}

static TSize SidesOf(const TTIFFDirectory& page, bool littleEndian) {
    constexpr uint16_t Width = 256, Height = 257;
    return {int(page.Integer(Width, littleEndian)), int(page.Integer(Height, littleEndian))};
}

void FitDescription(TTIFFDirectory& page, bool littleEndian, const TTIFFWrittenParts& file) {
    constexpr uint16_t SamplesPerPixel = 277;
    SetDescription(page, FittingDescription(DescriptionOf(page), SidesOf(page, littleEndian),
                                            int(page.Integer(SamplesPerPixel, littleEndian)), file));
}

bool DescribesStack(const QByteArray& description) {
    // The second test also accepts texts without the mark of a stack, as long as they still give a
    // unit.
    return DescribesStackOfImageJ(description) || ImageJUnitsPerInch(description) > 0 || IsOfOme(description);
}

void DivideUnlikePages(TTIFFTree& file) {
    const QByteArray before = DescriptionOf(file.Pages[0]), divided = WithoutStack(before);
    // Only a text with the mark of a stack differs from its divided form, so the pages aren't
    // compared for others.
    if (divided != before && !DescribesPages(before, file))
        SetDescription(file.Pages[0], divided);
}

void TakeDescriptionOfStack(TTIFFDirectory& page, const TTIFFDirectory& first, bool isFirstNow) {
    const QByteArray text = DescriptionOf(first);
    if (page.Find(DescriptionTag) || !DescribesStack(text))
        return;
    const auto hasSame = [&](uint16_t tag) {
        const TTIFFEntry *const own = page.Find(tag), *const ofFirst = first.Find(tag);
        // Two missing tags count as the same, and one missing tag as a difference. Values are
        // compared as bytes, so both pages need the same byte order.
        return own && ofFirst ? own->Values == ofFirst->Values : own == ofFirst;
    };
    if (IsOfOme(text) ? isFirstNow : hasSame(ResolutionX) && hasSame(ResolutionUnit))
        page.Put(*first.Find(DescriptionTag));
}

void KeepDescriptionOfStack(TTIFFDirectory& turned, const TTIFFDirectory& page, const TPXTurns& turns) {
    // The sides come from the turned page, so its tags for width and height must be set before.
    if (const QByteArray text = DescriptionOf(page); DescribesStack(text))
        SetDescription(turned, OmeDescriptionAfter(text, turns, SidesOf(turned, true)));
}

bool DescribesStackOfImageJ(const QByteArray& description) {
    return description.startsWith("ImageJ=");
}

bool IsOfStackOfImageJ(const TTIFFDirectory& page) {
    return DescribesStackOfImageJ(DescriptionOf(page));
}

void CountPlanes(TTIFFTree& file) {
    constexpr uint16_t BitsPerSample = 258, Compression = 259, StripOffsets = 273;
    TTIFFDirectory& first = file.Pages.at(0);
    const QByteArray text = DescriptionOf(first);
    const TTIFFEntry* const strips = first.Find(StripOffsets);
    // The number is only written for uncompressed files with at least two pages.
    if (!text.contains("\nmode=") || !strips || file.Pages.size() < 2 ||
        first.Integer(Compression, file.LittleEndian) > 1)
        return;
    int64_t size = 0;
    for (const TTIFFPiece& strip : strips->Pieces)
        size += strip.Size;
    const TSize sides = SidesOf(first, file.LittleEndian);
    const int64_t bytes = first.Integer(BitsPerSample, file.LittleEndian) / 8;
    // The strips must hold exactly one plane: 512 by 512 pixels of 16 bits need 524288 bytes. More
    // samples per pixel or padding would give another sum. Fewer than 8 bits count as 0 bytes. An
    // old number is removed first, so there is never a second one.
    if (size == int64_t(sides.Width) * sides.Height * bytes && DescribesPages(text, file))
        SetDescription(first, WithoutPlanes(text).insert(
                                  text.indexOf('\n'), "\nimages=" + QByteArray::number(file.Pages.size())));
}

// Returns pixels per inch; 0 if the page doesn't tell.
static double ResolutionOf(const TTIFFDirectory& page, bool littleEndian) {
    const TTIFFEntry* const pixels = page.Find(ResolutionX);
    if (!pixels || pixels->Type != tdRational || pixels->Count() != 1)
        return 0;
    const double ofImageJ = ImageJUnitsPerInch(DescriptionOf(page));
    const int64_t unit = page.Integer(ResolutionUnit, littleEndian);
    // Centimetres in the tag take precedence over the unit in the text: 100 pixels per centimetre
    // are 254 per inch. Otherwise the unit of ImageJ counts, then the inch. Without any of them
    // the result is 0.
    const double perInch = unit == ruCentimetre ? 2.54 : ofImageJ > 0 ? ofImageJ : unit == ruInch ? 1 : 0;
    const char* const value = pixels->Values.constData();
    return perInch * TiffNumber<uint32_t>(value, littleEndian) /
           std::max(TiffNumber<uint32_t>(value + 4, littleEndian), 1u);
}

// Whether the page has a scale for measuring that isn't the one of the stack. A resolution for paper doesn't
// count, as many programs write one by default.
static bool HasOtherScale(const TTIFFDirectory& page, const TTIFFDirectory& stack, bool littleEndian) {
    constexpr double MostOfScanners = 10'000, Rounding = 1e-3;
    const double own = ResolutionOf(page, littleEndian);
    // 300 pixels per inch on a page without ImageJ's mark are ignored, but any scale counts on a
    // page with it. The first test also keeps `own` from being 0 in the division. A stack without
    // a scale gives a ratio of 0, and so counts as different.
    return own > (IsOfStackOfImageJ(page) ? 0 : MostOfScanners) &&
           std::abs(ResolutionOf(stack, littleEndian) / own - 1) > Rounding;
}

void LeadStackOfImageJ(TTIFFTree& file) {
    TTIFFDirectory& first = file.Pages.at(0);
    // The search begins at the second page. The first may have the mark too, and its text is then
    // replaced.
    const auto stack = std::find_if(file.Pages.begin() + 1, file.Pages.end(), IsOfStackOfImageJ);
    if (stack == file.Pages.end() || !DescribesPages({}, file) ||
        HasOtherScale(first, *stack, file.LittleEndian))
        return;
    QByteArray text = DescriptionOf(*stack);
    if (const QByteArray own = DescriptionOf(first);
        !own.isEmpty() && !IsOfStackOfImageJ(first) && own != WithoutStack(text))
        text = QByteArray(text.constData()).trimmed() + '\n' + own;
    SetDescription(first, text);
    // The three tags move together, even if the stack lacks some, as a resolution is wrong with
    // the unit of another page.
    for (const uint16_t tag : {ResolutionX, ResolutionY, ResolutionUnit}) {
        first.Remove(tag);
        if (const TTIFFEntry* const entry = stack->Find(tag))
            first.Put(*entry);
    }
    if (!stack->Find(ImageJItemsTag))
        return; // the first page may have them already
    // The old items go first so that they don't mix with those of the stack, which loses its own
    // only after they were taken over.
    RemoveImageJItems(first);
    TakeImageJItems(first, *stack);
    RemoveImageJItems(*stack);
}

void ForgetPlanes(TTIFFDirectory& page) {
    SetDescription(page, WithoutPlanes(DescriptionOf(page)));
}

}
