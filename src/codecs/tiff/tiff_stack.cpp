/*
 * Reduces TIFF pages to the properties that must agree within a stack, and checks descriptions
 * against them. PlaneFormOf builds such a form from any source of tags: FormsOfTIFFPages feeds it
 * from a stream, DescribesPages from a tree in memory. PicturesOfOme parses the XML and assigns
 * page numbers to each picture it describes. DescribesPages then has each picture compare itself
 * with the forms of its pages, whereas NamesMorePages only asks whether a picture reaches beyond
 * the last page.
 */
#include "codecs/tiff/tiff_stack.h"

#include <algorithm>
#include <bit>
#include <map>
#include <ranges>

#include <QXmlStreamReader>

#include "codecs/guard.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_tree.h"
#include "params/shifted_stream.h"

namespace pixolan {

namespace {

// A picture that the text of an OME file describes. Numbers that it doesn't tell are 0.
struct TOmePicture {
    int64_t Width = 0, Height = 0;
    int64_t Planes = 0; // if each had a single sample
    QString Type;
    int64_t Samples = 0;
    // Indices into the list of page forms, counted from 0. PicturesOfOme gives no page to two
    // pictures.
    std::vector<size_t> Pages = {}; // its planes in this file
    bool IsInThisFile = false, IsInOtherFiles = false;
    bool LacksPages = false; // some of its planes should follow the last page

    bool IsMadeOf(const std::vector<TTIFFPlaneForm>& pages) const;
};

}

// `number` returns the value of a tag, or its second parameter where the page has no such tag.
template <typename F>
static TTIFFPlaneForm PlaneFormOf(F&& number) {
    // Absent tags get their usual values, so a page that leaves out a default equals one that
    // spells it out. RowsPerStrip is limited to the height for the same reason: any larger number
    // also means a single strip. The arrangement of planes counts only with several samples, as it
    // changes nothing for one.
    const int64_t height = number(257, 0), samples = number(277, 1);
    return {.Width = number(256, 0),
            .Height = height,
            .Samples = samples,
            .Bits = number(258, 1),
            .SampleFormat = number(339, 1),
            .Photometric = number(262, 1),
            .FillOrder = number(266, 1),
            .Compression = number(259, 1),
            .Predictor = number(317, 1),
            .RowsPerStrip = std::min(number(278, height), height),
            .TileWidth = number(322, 0),
            .TileLength = number(323, 0),
            .HasPlanes = samples > 1 && number(284, 1) != 1};
}

static constexpr uint16_t SubImages = 330;
// Bounds the work for a page whose tag lists a great many copies.
static constexpr int MostOfPyramid = 32;

std::vector<TTIFFPlaneForm> FormsOfTIFFPages(TStream& stream, int index, TTIFFPageTable& pages) {
    std::vector<TTIFFPlaneForm> forms;
    PeekStream(stream, false, [&] {
        TShiftedStream file(stream, stream.Position());
        // If `index` is 0 or 1, that page's forms appear twice, which doesn't matter to a search
        // among them. A page that can't be opened adds nothing.
        for (const int page : {0, 1, index}) {
            int count = 0;
            TPXTIFFIFDReader tags;
            file.SetPosition(0);
            if (!OpenTIFFPageIFD(file, count, page, tags, &pages))
                continue;
            // Reads whichever directory `tags` holds at the moment, so it serves the page and,
            // after LoadIFD, each copy.
            const auto add = [&] {
                forms.push_back(PlaneFormOf(
                    [&](uint16_t tag, int64_t usual) { return tags.ReadInteger(tag, 0, usual); }));
            };
            add();
            for (const int64_t copy : tags.ReadArrayIntegers(SubImages) | std::views::take(MostOfPyramid))
                if (tags.LoadIFD(copy))
                    add();
        }
        return true;
    });
    return forms;
}

// A type that isn't in the table, or none at all, counts as fitting.
static bool IsOfType(const TTIFFPlaneForm& page, const QString& type) {
    enum : uint8_t { Unsigned = 1, Signed, Float, Complex = 6 };
    static const std::map<QString, std::pair<int, int>> Types = {{"bit", {8, Unsigned}},
                                                                 {"uint8", {8, Unsigned}},
                                                                 {"uint16", {16, Unsigned}},
                                                                 {"uint32", {32, Unsigned}},
                                                                 {"int8", {8, Signed}},
                                                                 {"int16", {16, Signed}},
                                                                 {"int32", {32, Signed}},
                                                                 {"float", {32, Float}},
                                                                 {"double", {64, Float}},
                                                                 {"complex", {64, Complex}},
                                                                 {"double-complex", {128, Complex}}};
    const auto found = Types.find(type);
    // Samples are compared by the size they are unpacked to: 12 bits become 16 and fit "uint16",
    // and 1 bit becomes 8 and fits "bit".
    const int bits = int(std::bit_ceil(uint32_t(std::clamp<int64_t>(page.Bits, 8, 128)))); // in memory
    return found == Types.end() || found->second == std::pair(bits, int(page.SampleFormat));
}

// Checks the text against the first page only, and then that the other pages equal this one. An
// RGB page with SizeC 3 passes, as 3 planes are 1 page times 3 samples. When some planes are in
// other files, their number can't be compared with the pages here.
bool TOmePicture::IsMadeOf(const std::vector<TTIFFPlaneForm>& pages) const {
    const auto isTrue = [](int64_t told, int64_t real) { return told == 0 || told == real; };
    if (Pages.empty() || LacksPages)
        return false;
    const TTIFFPlaneForm& first = pages[Pages[0]];
    return isTrue(Width, first.Width) && isTrue(Height, first.Height) && isTrue(Samples, first.Samples) &&
           IsOfType(first, Type) &&
           (IsInOtherFiles || Planes == std::ssize(Pages) * std::max<int64_t>(first.Samples, 1)) &&
           std::ranges::all_of(Pages, [&](size_t page) { return pages[page] == first; });
}

// Returns the pictures that have planes in this file.
static std::vector<TOmePicture> PicturesOfOme(const QByteArray& description, size_t pages) {
    std::vector<TOmePicture> pictures;
    std::vector<bool> isTaken(pages);
    QString thisFile;
    QXmlStreamReader xml(description);
    // Broken XML also ends the loop, and the pictures found up to there are kept.
    while (!xml.atEnd()) {
        if (xml.readNext() != QXmlStreamReader::StartElement)
            continue;
        const QXmlStreamAttributes values = xml.attributes();
        const auto number = [&](const char* name, int64_t missing) {
            const QStringView text = values.value(QLatin1String(name));
            // Text that is no number becomes 0. The upper limit keeps the product of three sizes
            // at 10^18 at most, which still fits into 64 bits.
            return text.isEmpty() ? missing : std::clamp<int64_t>(text.toLongLong(), 0, 1'000'000);
        };
        if (xml.name() == u"OME") {
            thisFile = values.value("UUID").toString();
        } else if (xml.name() == u"Pixels") {
            pictures.push_back({.Width = number("SizeX", 0),
                                .Height = number("SizeY", 0),
                                .Planes = number("SizeZ", 1) * number("SizeC", 1) * number("SizeT", 1),
                                .Type = values.value("Type").toString()});
        } else if (xml.name() == u"Channel" && !pictures.empty()) {
            pictures.back().Samples = number("SamplesPerPixel", 0);
        } else if (xml.name() == u"TiffData" && !pictures.empty()) {
            TOmePicture& picture = pictures.back();
            // A block that names only its first page stands for that page alone. One that names
            // neither a page nor a count stands for all pages.
            const int64_t usual = values.hasAttribute("IFD") ? 1 : int64_t(pages);
            const size_t first = size_t(number("IFD", 0)),
                         count = size_t(number("PlaneCount", number("NumPlanes", usual))); // by its old name
            // The file is named by the text of a child element. Without a child, the planes are in
            // this file. This moves the reader on, so the attributes are read before.
            const QString file = xml.readNextStartElement() ? xml.readElementText() : thisFile;
            // Where the root gives no UUID, the first file named is taken for this one.
            if (thisFile.isEmpty())
                thisFile = file;
            if (file != thisFile) {
                picture.IsInOtherFiles = true;
                continue;
            }
            picture.IsInThisFile = true;
            // With 10 pages, a block of 3 planes from page 8 on would end at 11, so one is
            // lacking.
            picture.LacksPages |= first + count > pages;
            // Stops at the first page that already belongs to a picture, so that none is counted
            // twice.
            for (size_t page = first; page < std::min(first + count, pages) && !isTaken[page]; ++page) {
                isTaken[page] = true;
                picture.Pages.push_back(page);
            }
        }
    }
    // Pictures without any planes assigned to this file drop out, also those that have no TiffData
    // at all.
    std::erase_if(pictures, [](const TOmePicture& picture) { return !picture.IsInThisFile; });
    return pictures;
}

bool NamesMorePages(const QByteArray& omeDescription, int pages) {
    return std::ranges::any_of(PicturesOfOme(omeDescription, size_t(pages)), &TOmePicture::LacksPages);
}

bool DescribesPages(const QByteArray& description, const TTIFFTree& file) {
    std::vector<TTIFFPlaneForm> pages;
    for (const TTIFFDirectory& page : file.Pages)
        pages.push_back(PlaneFormOf(
            [&](uint16_t tag, int64_t usual) { return page.Integer(tag, file.LittleEndian, usual); }));
    const std::vector<TOmePicture> pictures = PicturesOfOme(description, pages.size());
    // Without pages, the comparison never runs, so pages[0] isn't touched.
    if (pictures.empty()) // ImageJ writes no XML
        return std::ranges::all_of(pages, [&](const TTIFFPlaneForm& page) { return page == pages[0]; });
    size_t described = 0;
    for (const TOmePicture& picture : pictures)
        described += picture.Pages.size();
    // As no page is taken twice, equal numbers mean that each page belongs to exactly one picture.
    return described == pages.size() &&
           std::ranges::all_of(pictures, [&](const TOmePicture& picture) { return picture.IsMadeOf(pages); });
}

}
