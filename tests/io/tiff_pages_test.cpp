// Tests inserting pages into TIFF files and removing them, and EXIF data in repeated saves.
#include <set>

#include <sys/resource.h>

#include <QLoggingCategory>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "bitmap/lists/multi_bitmap.h"
#include "bitmap/pixels/turns.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_imagej.h"
#include "codecs/tiff/tiff_tree.h"
#include "io/editing/unopened_files.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "params/exif/maker_note.h"
#include "params/io_params.h"
#include "params/tiff/tiff_bytes.h"
#include "processing/pixolanproc.h"
#include "support/full_disk.h"
#include "support/read_file.h"
#include "support/shell.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// GoogleTest makes a new object for each test, so each has its own folder and component. Within a
// test, the settings in fIO stay from one save to the next unless they are changed.
class TiffPages : public testing::Test {
protected:
    // The rules hold for the whole process, so the destructor has to take them back for the tests
    // that follow.
    TiffPages() { QLoggingCategory::setFilterRules("pixolan.codecs=false"); }
    ~TiffPages() override { QLoggingCategory::setFilterRules({}); }

    // The width distinguishes the pages.
    TPixolanIO& Page(int width, int index) {
        // This replaces the picture and the page index but no other setting. EXIF data or a
        // compression set earlier goes into the following pages too.
        fIO.PXBitmap()->Allocate(width, 8, clBlue);
        fIO.Params().SetImageIndex(index);
        return fIO;
    }

    // Saves the component's picture, followed by a reduced copy.
    void SaveWithCopy(const TPXBitmap& copy) {
        fIO.SaveToFileTIFF(fFile);
        TPixolanIO io;
        io.PXBitmap()->Assign(copy);
        // The value 1 marks the page as a reduced copy of another one. Replacing the first page
        // later depends on this mark.
        io.Params().TIFF_NewSubfileType = 1;
        io.Params().SetImageIndex(1);
        ASSERT_EQ(io.InsertToFileTIFF(fFile), 2);
    }

    // The result is taken without a check, so the file must be readable as TIFF when a test calls
    // this.
    TTIFFTree Tree() { return *ReadTIFFTree(std::make_shared<TFileStream>(fFile, fmOpenRead)); }

    // Makes a stack of ImageJ that has a label for each of its three slices.
    void MakeStackWithLabels(const char* description) {
        // The description stands in $'...' of the shell, which turns \n into a line break. Callers
        // therefore write \\n in C++.
        Shell(fFolder.path(),
              QString("convert -size 10x8 -density 4 -units Undefined \\( xc:red -set comment "
                      "$'%1' \\) xc:lime xc:blue -depth 8 -compress none pages.tif")
                  .arg(description));
        TTIFFTree file = Tree();
        // A label has two bytes for a letter, here the letter and the zero that ends the literal.
        // Hence the length 2.
        PutImageJItems(file.Pages[0],
                       {.Items = {{LabelsKind, {"A", 2}}, {LabelsKind, {"B", 2}}, {LabelsKind, {"C", 2}}}});
        // fmCreate empties the file, so the new content is complete in memory before the file is
        // opened for writing.
        TMemoryStream labelled;
        WriteTIFFTree(labelled, file, file.Pages);
        TFileStream(fFile, fmCreate).WriteBytes(labelled.Bytes());
    }

    // Gives the first letter of each label and a dash for an empty one, such as "-BC" for a first
    // page without a label. A page without such data gives an empty text.
    std::string LabelsIn(int page) {
        std::string found;
        if (const std::optional<TImageJItems> items = ReadImageJItems(Tree().Pages[size_t(page)]))
            for (const auto& [kind, label] : items->Items)
                found += label.isEmpty() ? '-' : label[0];
        return found;
    }

    // A failure to read is reported here but doesn't end the test, and the description is then
    // compared as it is.
    QByteArray FirstDescription() {
        TPixolanIO io;
        EXPECT_TRUE(io.ParamsFromFile(fFile, true));
        return io.Params().EXIF_ImageDescription;
    }

    std::vector<int> Widths() {
        std::vector<int> widths;
        TPixolanIO io;
        // The number of pages is known only after the first load, so the loop begins as if there
        // were one. A load that fails returns no positive number and ends it.
        for (int pages = 1; int(widths.size()) < pages; widths.push_back(io.PXBitmap()->Width())) {
            io.Params().SetImageIndex(int(widths.size()));
            pages = io.LoadFromFileTIFF(fFile);
            EXPECT_GT(pages, 0);
        }
        return widths;
    }

    static constexpr uint32_t LabelsKind = 0x6C61626C;
    // Members are initialized in the order of their declaration, so the folder must stand before
    // the file name that is made from it.
    QTemporaryDir fFolder;
    const QString fFile = fFolder.filePath("pages.tif");
    TPixolanIO fIO;
};

}

// An index behind the end appends. The widths go from 10, 20 over 10, 30, 20 to 40, 10, 30, 20.
// Replacing index 1 and deleting the first page leaves 50, 30, 20, and 60 and 70 are appended.
TEST_F(TiffPages, AreInsertedReplacedAndDeleted) {
    Page(10, 0).SaveToFileTIFF(fFile);
    EXPECT_EQ(Page(20, 99).InsertToFileTIFF(fFile), 2);
    // These settings stay in the component, so the page of width 30 and those stored after it get
    // them, but not the pages 10 and 20.
    fIO.Params().TIFF_Compression = ioTIFF_OLDJPEG;
    fIO.Params().EXIF_HasEXIFData = true;
    fIO.Params().SetEXIF_FNumber(2.8);
    fIO.Params().SetEXIF_GPSLatitude(-33.5);
    EXPECT_EQ(Page(30, 1).InsertToFileTIFF(fFile), 3);
    EXPECT_EQ(Page(40, 0).InsertToFileTIFF(fFile), 4);
    EXPECT_EQ(Widths(), (std::vector{40, 10, 30, 20}));
    const auto expectOrder = [&] {
        const std::optional<TTIFFTree> tree = ReadTIFFTree(std::make_shared<TFileStream>(fFile, fmOpenRead));
        // A failed assertion only leaves the lambda, but that is enough to keep the loop from
        // using a missing tree.
        ASSERT_TRUE(tree);
        int64_t last = 0;
        for (const TTIFFDirectory& page : tree->Pages) {
            const int64_t pixels = page.Find(273)->Pieces.at(0).Offset;
            // The exchange hands over the offset of the page before and stores the present one for
            // the next round, so the offsets must rise strictly.
            EXPECT_GT(pixels, std::exchange(last, pixels)) << "ImageJ only reads forwards";
        }
    };
    expectOrder();
    EXPECT_EQ(Page(50, 1).ReplaceFileTIFF(fFile), 4);
    expectOrder();
    EXPECT_TRUE(DeleteTIFFPageFromFile(fFile, 0));
    EXPECT_EQ(Page(60, 99).InsertToFileTIFF(fFile), 4);
    EXPECT_EQ(Page(70, 99).InsertToFileTIFF(fFile), 5);
    EXPECT_EQ(Widths(), (std::vector{50, 30, 20, 60, 70}));

    // The data that belongs to a page has moved with it.
    TPixolanIO io;
    io.Params().SetImageIndex(1);
    io.LoadFromFileTIFF(fFile);
    // The page was stored as JPEG, which is lossy, so its blue needn't be exactly 255.
    EXPECT_GT(io.PXBitmap()->Pixels(3, 3).b, 240);
    EXPECT_DOUBLE_EQ(io.Params().EXIF_FNumber(), 2.8);
    EXPECT_DOUBLE_EQ(io.Params().EXIF_GPSLatitude(), -33.5);
}

// Python's tifffile decodes all pages of a stack like the first one.
TEST_F(TiffPages, AreNoStackOnceTheyDiffer) {
    // The new page is 8 high and in colours of 8 bits. It differs from the stack by its width of
    // 50, or at equal width by the planes or the 16 bits that Form gives the file. The lost equals
    // sign or the text behind the end tag keeps the description from announcing a stack.
    const struct {
        const char* Description;
        int Width;
        const char *Expected, *Form = "";
    } cases[] = {
        {"ImageJ=1.52i\\nimages=2\\nunit=um", 10, "ImageJ=1.52i\nunit=um"},
        {"ImageJ=1.52i\\nimages=2\\nunit=um", 50, "ImageJ 1.52i\nunit=um"},
        {"<OME><Pixels SizeZ=\"2\"/></OME>", 10, "<OME><Pixels SizeZ=\"2\"/></OME>"},
        {"<OME><Pixels SizeZ=\"2\"/></OME>", 50, "<OME><Pixels SizeZ=\"2\"/></OME>\nThe pages differ."},
        {"<OME><Pixels SizeZ=\"2\"/></OME>", 10, "<OME><Pixels SizeZ=\"2\"/></OME>\nThe pages differ.",
         "-interlace plane"},
        {"<OME><Pixels SizeZ=\"2\"/></OME>", 10, "<OME><Pixels SizeZ=\"2\"/></OME>\nThe pages differ.",
         "-depth 16"}};
    // A page can be changed through a list or directly in the file. Both ways have to leave the
    // same description.
    for (const auto& [description, width, expected, form] : cases)
        for (const bool inList : {false, true}) {
            Shell(fFolder.path(), QString(R"(convert -size 10x8 \( xc:red -set comment $'%1' \) xc:blue \
                -depth 8 -compress none %2 pages.tif)")
                                      .arg(description, form));
            if (inList) {
                TPXMultiBitmap list(fFile);
                list.SetImage(1, TPXBitmap(width, 8, clRed));
                ASSERT_TRUE(list.SaveToFile(fFile));
            } else {
                ASSERT_EQ(Page(width, 1).ReplaceFileTIFF(fFile), 2);
            }
            EXPECT_EQ(FirstDescription(), expected) << inList;
        }
    // This file has one page and no number of images in its description. A second page of another
    // size must still undo the mark of a stack.
    Shell(fFolder.path(), "convert -size 10x8 xc:red -set comment $'ImageJ=1.52i\\nunit=um' pages.tif");
    ASSERT_EQ(Page(50, 99).InsertToFileTIFF(fFile), 2);
    EXPECT_EQ(FirstDescription(), "ImageJ 1.52i\nunit=um");

    Shell(fFolder.path(),
          "convert -size 10x8 \\( xc:gray10 -set comment '<OME><Pixels SizeZ=\"2\"/></OME>' \\) "
          "xc:gray20 -depth 8 -compress none pages.tif");
    TPixolanIO io;
    io.Params().SetImageIndex(1);
    ASSERT_TRUE(io.LoadFromFile(fFile, true));
    // Green runs from 0 to 79 over the 80 pixels, so each pixel has its own colour, and all of
    // them fit into a palette of 256.
    io.PXBitmap()->Assign(TPXBitmap(10, 8, clBlue));
    for (int y = 0; y < 8; ++y) // colours for a palette of 8 bits
        for (int x = 0; x < 10; ++x)
            io.PXBitmap()->Row<TRGB>(y)[x].g = uint8_t(10 * y + x);
    ASSERT_EQ(io.ReplaceFileTIFF(fFile), 2);
    EXPECT_FALSE(FirstDescription().endsWith("</OME>")) << "the numbers of a palette aren't greys";
}

// Python finds the pages of an OME file only where the description says.
TEST_F(TiffPages, OfAnOMEFileKeepItsDescriptionWhileItIsTrue) {
    // The placeholders needn't come in order: each call of arg fills the lowest number left, so
    // the page goes to %1 in the last element and the size to %2 and %3.
    const auto picture = [](int page, int width, int height) {
        return QString(R"(<Image><Pixels SizeX="%2" SizeY="%3" SizeZ="1" SizeC="1" SizeT="1" Type="uint8">)"
                       R"(<Channel SamplesPerPixel="1"/><TiffData IFD="%1"/></Pixels></Image>)")
            .arg(page)
            .arg(width)
            .arg(height);
    };
    // The first picture lies in page 1 and the second in page 0. Whoever checks the sizes against
    // the pages has to follow the IFD numbers instead of the order of the elements.
    const QString description =
        "<OME>" + picture(1, 10, 8) + picture(0, 8, 10) + picture(2, 10, 8) + "</OME>";
    // Page 1 is described as 10 x 8 with samples of 8 bits. The first bitmap fits that, the second
    // one contradicts the size and the third one the type.
    const TPXBitmap lying(10, 8, px8g, 50), standing(8, 10, px8g, 50), deep(10, 8, px16g, 50000);
    // Each edit comes once for a list and once for the file. The last pair differs: the list
    // exchanges two pages of equal size, so the numbers point to the wrong pictures, while the
    // file is turned, so the sizes become wrong.
    const struct {
        const char* Name;
        std::function<void(TPXMultiBitmap& list)> InList;
        std::function<void(TPixolanIO& io)> InFile;
        bool StaysTrue = false;
    } edits[] = {
        {"nothing", [](auto&) {}, [](auto&) {}, true},
        {"painted", [&](auto& list) { list.SetImage(1, lying); },
         [&](auto& io) { io.PXBitmap()->Assign(lying), io.ReplaceFileTIFF(fFile); }, true},
        {"turned", [&](auto& list) { list.SetImage(1, standing); },
         [&](auto& io) { io.PXBitmap()->Assign(standing), io.ReplaceFileTIFF(fFile); }},
        {"deeper", [&](auto& list) { list.SetImage(1, deep); },
         [&](auto& io) { io.PXBitmap()->Assign(deep), io.ReplaceFileTIFF(fFile); }},
        {"deleted", [](auto& list) { list.DeleteImage(2); },
         [&](auto&) { DeleteTIFFPageFromFile(fFile, 2); }},
        {"added", [&](auto& list) { list.AppendImage(lying); },
         [&](auto& io) { io.Params().SetImageIndex(9), io.InsertToFileTIFF(fFile); }},
        {"moved", [](auto& list) { list.MoveImage(1, 2); },
         [&](auto&) { TurnFile(fFile, {.Quarters = 1}, true); }},
    };
    for (const auto& edit : edits)
        for (const bool inList : {false, true}) {
            Shell(fFolder.path(), QString("convert \\( -size 8x10 xc:gray10 -set comment '%1' \\) -size 10x8 "
                                          "xc:gray20 xc:gray30 -depth 8 -compress none pages.tif")
                                      .arg(description));
            // Checks that the shell and convert have passed the text on unchanged. Otherwise a
            // missing end tag below would prove nothing.
            ASSERT_EQ(FirstDescription(), description.toLatin1());
            if (inList) {
                TPXMultiBitmap list(fFile);
                edit.InList(list);
                ASSERT_TRUE(list.SaveToFile(fFile));
            } else {
                TPixolanIO io;
                // The grey page has to stay grey in memory. The pixels that the edit called
                // "added" inserts are the loaded ones, and it should fail for the number of pages
                // alone.
                io.SetNativePixelFormat(true);
                io.Params().SetImageIndex(1);
                ASSERT_TRUE(io.LoadFromFile(fFile, true));
                edit.InFile(io);
            }
            EXPECT_EQ(FirstDescription().endsWith("</OME>"), edit.StaysTrue) << edit.Name << inList;
        }
}

// Only the first page tells the scale of a stack, and how its planes lie.
TEST_F(TiffPages, GoOnDescribingTheirStackWhenOneOfThemIsDeleted) {
    // Each file has three pages and loses the first. A number of two slices fits what is left and
    // stays, other counts of ImageJ are dropped, and SizeT goes from 3 to 2 with the planes listed
    // anew. "Invoice" is no stack, so its text goes with its page.
    const std::pair<const char*, const char*> cases[] = {
        {"ImageJ=1.52i\nslices=2\nunit=um", "ImageJ=1.52i\nslices=2\nunit=um"},
        {"ImageJ=1.52i\nchannels=1\nslices=3\nhyperstack=true\nunit=um", "ImageJ=1.52i\nunit=um"},
        {R"(<OME><Pixels SizeZ="1" SizeC="1" SizeT="3" PhysicalSizeX="2"><TiffData/></Pixels></OME>)",
         R"(<OME><Pixels SizeZ="1" SizeC="1" SizeT="2" PhysicalSizeX="2">)"
         R"(<TiffData IFD="0" PlaneCount="2"/></Pixels></OME>)"},
        {"Invoice", ""}};
    for (const auto& [description, expected] : cases)
        for (const bool inList : {false, true}) {
            // Here the line breaks are already real ones in C++, so plain quotes are enough for
            // the shell.
            Shell(fFolder.path(),
                  QString(R"(convert -size 10x8 \( xc:gray10 -set comment '%1' \) xc:gray20 xc:gray30 \
                -compress none pages.tif)")
                      .arg(description));
            ASSERT_EQ(FirstDescription(), description);
            if (inList) {
                TPXMultiBitmap list(fFile);
                list.DeleteImage(0);
                ASSERT_TRUE(list.SaveToFile(fFile));
            } else {
                ASSERT_TRUE(DeleteTIFFPageFromFile(fFile, 0));
            }
            EXPECT_EQ(FirstDescription(), expected) << inList;
        }
    // Pages of another file may have another scale.
    const QString joined = R"(-size 10x8 xc:gray10 -set comment '<OME><Pixels SizeZ="1" PhysicalSizeX="%1">)"
                           R"(<TiffData/></Pixels></OME>' -compress none %2)";
    // Both files describe one plane, but with the sizes 2 and 9 for a pixel. One description can't
    // be true for both pages once they are joined.
    Shell(fFolder.path(),
          "convert " + joined.arg("2", "pages.tif") + " && convert " + joined.arg("9", "more.tif"));
    TPXMultiBitmap list(fFile);
    ASSERT_GT(list.AppendImage(fFolder.filePath("more.tif")), 0);
    ASSERT_TRUE(list.SaveToFile(fFile));
    EXPECT_FALSE(FirstDescription().endsWith("</OME>"));
}

TEST_F(TiffPages, AreCountedAnewWhenAStackOfImageJGetsOneMore) {
    // The place 99 lies behind the end. At place 0 the new page, which has no description, comes
    // first, so the text and the resolution of the stack have to move to it.
    for (const int place : {0, 1, 99})
        for (const bool inList : {false, true}) {
            Shell(fFolder.path(), "convert -density 4 -size 10x8 \\( xc:gray10 -set comment "
                                  "$'ImageJ=1.52i\\nimages=2\\nslices=2\\nunit=um' \\) "
                                  "xc:gray20 -depth 8 -compress none pages.tif");
            const TPXBitmap added(10, 8, px8g, 50);
            if (inList) {
                TPXMultiBitmap list(fFile);
                // The list can append and move. The new page gets index 2 and moves to 0 or 1, or
                // stays where it is for 99.
                list.MoveImage(list.AppendImage(added), std::min(place, 2));
                ASSERT_TRUE(list.SaveToFile(fFile));
            } else {
                fIO.PXBitmap()->Assign(added);
                fIO.Params().SetImageIndex(place);
                ASSERT_EQ(fIO.InsertToFileTIFF(fFile), 3);
            }
            // With the old numbers the third page would be lost. Both lines go, instead of being
            // raised to 3.
            EXPECT_EQ(FirstDescription(), "ImageJ=1.52i\nunit=um") << place << inList;
            // The output has one number for each page, so its beginning belongs to the first one.
            // It must be 4, also when that page is the new one.
            EXPECT_EQ(Shell(fFolder.path(), "identify -format '%x ' pages.tif").left(2), "4 ")
                << place << inList;
        }
}

// ImageJ reads the resolution in the unit that the description names.
TEST_F(TiffPages, KeepTheScaleOfImageJ) {
    // Density counts pixels for each unit. Four for a micrometre make 4 x 25400 = 101600 for an
    // inch, 50 for a millimetre make 1270, and 40 for a centimetre make 101.6.
    const struct {
        const char* Unit;
        int Density;
        double Dpi;
        const char* Extra = "";
    } cases[] = {{"\\\\\\\\u00B5m", 4, 101'600},
                 {"mm", 50, 1270},
                 {"cm", 40, 101.6},
                 {"cm", 40, 101.6, "&& tiffset -s 316 computer pages.tif"}, // with EXIF data
                 {"inch", 100, 100}};
    for (const auto& [unit, density, dpi, extra] : cases) {
        // The clone loses the comment, so the second page has a resolution but no unit. Loading it
        // has to look at the first page.
        Shell(fFolder.path(),
              QString("convert -size 20x10 xc:gray -density %1 -units Undefined "
                      "-set comment $'ImageJ=1.53t\\nunit=%2' \\( +clone +set comment \\) pages.tif %3")
                  .arg(density)
                  .arg(unit, extra));
        const auto stored = [&] {
            return Shell(fFolder.path(), "identify -format '%x ' pages.tif").toDouble();
        };
        const auto expectScale = [&](int page) {
            TPixolanIO io;
            io.Params().SetImageIndex(page);
            ASSERT_TRUE(io.LoadFromFile(fFile, true));
            EXPECT_NEAR(io.Params().MeasuringDpi({1, 1}).X, dpi, dpi / 1e6) << unit << page;
        };
        // The second page is read first, so it can't profit from an earlier look at the first one.
        expectScale(1);
        expectScale(0);
        ASSERT_EQ(Page(30, 1).ReplaceFileTIFF(fFile), 2);
        expectScale(0); // also without a stack, as the pages differ in size now
        TPixolanIO io;
        ASSERT_TRUE(io.LoadFromFile(fFile, true));
        // Half the pixels now cover the same length, so the stored density must halve, for example
        // from 4 to 2 for a micrometre.
        TPixolanProc(*io.PXBitmap()).Resample(10, 5, rfTriangle);
        io.SaveToFile(fFile, 0);
        EXPECT_NEAR(stored(), density / 2.0, 1e-6) << unit << extra;
        io.Params().SetDpi(300);
        io.SaveToFile(fFile, 0);
        // The new resolution has to be stored in the unit of the description: 300 for an inch
        // become 4 x 300 / 101600, or about 0.0118 for a micrometre.
        EXPECT_NEAR(stored(), density * 300 / dpi, 1e-6) << unit << extra;
        // The description would make ImageJ take the inches of other formats for its own unit.
        io.SaveToFile(fFolder.filePath("copy.png"), 0);
        EXPECT_EQ(Shell(fFolder.path(), "exiftool -s3 -ImageDescription copy.png"), "") << unit;
    }
}

// Like Python's tifffile, this only describes the first page of the stack.
TEST_F(TiffPages, KeepTheirOwnScaleBesideAStackOfImageJ) {
    // Four pixels for a micrometre, as the stack below is made with, converted to inches.
    constexpr int OfStack = 101'600;
    const struct {
        const char* Picture;
        // Own is the scale that the page shows behind the first one. InFront is its scale as the
        // first page, where a usual default or no scale at all gives way to that of the stack.
        int Own, InFront;
    } cases[] = {{"-density 300 -units PixelsPerInch", 300, OfStack}, // many programs write it by default
                 {"-density 1 -units Undefined", 0, OfStack},         // so does Python
                 {"-density 300 -units PixelsPerInch -extent 20x8", 300, 300},
                 {"-density 20000 -units PixelsPerCentimeter", 50'800, 50'800},
                 {"-density 500 -units Undefined -set comment $'ImageJ=1.53t\\nunit=mm'", 12'700, 12'700}};
    // Reads the scale of each page in turn. As in Widths, the number of pages comes from the load
    // itself, and rounding makes the results comparable as integers.
    const auto scales = [&] {
        std::vector<int> found;
        TPixolanIO io;
        for (int pages = 1; int(found.size()) < pages;
             found.push_back(int(std::lround(io.Params().MeasuringDpi({1, 1}).X)))) {
            io.Params().SetImageIndex(int(found.size()));
            pages = io.LoadFromFileTIFF(fFile);
        }
        return found;
    };
    for (const auto& [picture, own, inFront] : cases)
        for (const int place : {0, 1}) {
            Shell(
                fFolder.path(),
                QString(
                    "convert -size 10x8 -depth 8 -compress none xc:gray10 %1 own.tif && "
                    "convert -size 10x8 -depth 8 -compress none -density 4 -units Undefined "
                    "\\( xc:gray20 -set comment $'ImageJ=1.53t\\nunit=um' \\) xc:gray30 xc:gray40 pages.tif")
                    .arg(picture));
            TPixolanIO io;
            // The parameters come with the picture, so the page brings its own resolution and
            // description into the stack.
            ASSERT_TRUE(io.LoadFromFile(fFolder.filePath("own.tif"), true));
            io.Params().SetImageIndex(place);
            ASSERT_EQ(io.InsertToFileTIFF(fFile), 4);
            // At place 0 the page counts as the first one, at place 1 it keeps its own scale. A
            // page with 300 shows 101600 in front and 300 behind.
            EXPECT_EQ(scales(), place == 0 ? (std::vector{inFront, OfStack, OfStack, OfStack})
                                           : (std::vector{OfStack, own, OfStack, OfStack}))
                << picture;
            ASSERT_TRUE(DeleteTIFFPageFromFile(fFile, 0));
            // Deleting the first page removes the new one again if it was put in front. Otherwise
            // the new one moves to the front and is judged as the first page from then on.
            EXPECT_EQ(scales(), (std::vector{place == 0 ? OfStack : inFront, OfStack, OfStack})) << picture;
        }
}

// ImageJ and Python only look for the labels in the first page.
TEST_F(TiffPages, OfAStackKeepTheirLabelsWhileOthersComeAndGo) {
    // In the second case the new page makes A-BC, and without its first page -BC is left. In the
    // third, two pages in front make --ABC, and the last label goes with page 4. In the last case
    // AB-C becomes B-C.
    const struct {
        struct TNew {
            int Place, Width, Dpi;
        };
        std::vector<TNew> New;
        int Deleted;
        std::string Labels;
        // In the first case the page of another width is deleted again. The description must then
        // announce a stack once more, as if the page had never been there.
        const char* Description = "ImageJ=1.53t\nunit=um";
    } cases[] = {{{{1, 50, 300}}, 1, "ABC"},
                 {{{1, 10, 300}}, 0, "-BC"},
                 {{{0, 10, 50'800}, {0, 10, 300}}, 4, "--AB"},
                 {{{2, 50, 300}}, 0, "B-C", "ImageJ 1.53t\nunit=um"}}; // Python would decode all pages alike
    for (const auto& [added, deleted, labels, description] : cases)
        for (const bool inList : {false, true}) {
            MakeStackWithLabels("ImageJ=1.53t\\nunit=um");
            for (const auto& page : added) {
                // The resolution stays in the component, so it is set anew for each page. It
                // differs from that of the stack, which mustn't cost the pages their labels.
                fIO.Params().SetDpi(page.Dpi);
                ASSERT_GT(Page(page.Width, page.Place).InsertToFileTIFF(fFile), 3);
            }
            if (inList) {
                TPXMultiBitmap list(fFile);
                list.DeleteImage(deleted);
                ASSERT_TRUE(list.SaveToFile(fFile));
            } else {
                ASSERT_TRUE(DeleteTIFFPageFromFile(fFile, deleted));
            }
            EXPECT_EQ(LabelsIn(0), labels) << inList;
            EXPECT_EQ(FirstDescription(), description) << labels << inList;
        }
}

// The first slice tells the number of all slices, and their labels. Python would leave out pages, and ImageJ
// would show the labels with others.
TEST_F(TiffPages, StayAsTheyAreBesideASingleSlice) {
    for (const int place : {0, 1, 3}) {
        MakeStackWithLabels("ImageJ=1.53t\\nslices=3\\nunit=um");
        TPixolanIO io;
        // The loaded slice carries the description and the labels of the whole stack in its
        // parameters. The file is then replaced by one that has nothing to do with it.
        ASSERT_TRUE(io.LoadFromFile(fFile, true));
        Shell(fFolder.path(),
              "convert -size 10x8 -density 300 xc:red xc:lime xc:blue -depth 8 -compress none pages.tif");
        io.Params().SetImageIndex(place);
        ASSERT_EQ(io.InsertToFileTIFF(fFile), 4);
        // In front, the slice may bring its own label but not those of the two slices left behind.
        // In another place it brings none.
        EXPECT_EQ(LabelsIn(place), place == 0 ? "A" : "");
        // Index 2 is one of the plain pages for all three places, so the slice itself stays in the
        // file.
        ASSERT_TRUE(DeleteTIFFPageFromFile(fFile, 2));
        EXPECT_EQ(FirstDescription(), place == 0 ? "ImageJ=1.53t\nunit=um" : "") << place;
    }
}

// Python leaves out pages whose compression or strips differ from those of the first one.
TEST_F(TiffPages, StayInTheirStackWhenALargeOneIsChanged) {
    constexpr uint16_t Compression = 259, RowsPerStrip = 278;
    const QByteArray description = "ImageJ=1.53t\nunit=um";
    // One strip for the whole page, strips of 300 rows, and compressed strips of 48 rows. A writer
    // that chose its own strips couldn't match all three.
    for (const char* form : {"none -define tiff:rows-per-strip=1000", "none -define tiff:rows-per-strip=300",
                             "zip -define tiff:predictor=1 -define tiff:rows-per-strip=48"}) {
        Shell(
            fFolder.path(),
            QString("convert -size 1500x1000 -depth 8 -compress %1 "
                    "\\( xc:gray10 -set comment $'ImageJ=1.53t\\nunit=um' \\) xc:gray20 xc:gray30 pages.tif")
                .arg(form));
        TPixolanIO io;
        io.Params().SetImageIndex(1);
        ASSERT_TRUE(io.LoadFromFile(fFile, true));
        TPixolanProc(*io.PXBitmap()).Negative();
        ASSERT_EQ(io.ReplaceFileTIFF(fFile), 3);
        EXPECT_EQ(FirstDescription(), description) << form;
        // The same picture goes in at index 1 again, which moves the replaced page to 2 and the
        // untouched one to 3.
        ASSERT_EQ(io.InsertToFileTIFF(fFile), 4);
        EXPECT_EQ(FirstDescription(), description) << form;
        // Returns what has to agree among the pages of a stack: the compression and the rows in a
        // strip.
        const auto formOf = [&](int page) {
            TFileStream file(fFile, fmOpenRead);
            TPXTIFFIFDReader tags;
            int pages = 0;
            EXPECT_TRUE(OpenTIFFPageIFD(file, pages, page, tags));
            return std::pair(tags.ReadInteger(Compression, 0, 0), tags.ReadInteger(RowsPerStrip, 0, 0));
        };
        for (const int page : {1, 2, 3})
            EXPECT_EQ(formOf(page), formOf(0)) << form << ", page " << page;
    }
}

// A page of another kind has strips of its own: with single rows, a scan of text would need several times the
// bytes.
TEST_F(TiffPages, AreStoredLikeTheFirstWhenTheyAreAppendedOrChangedInAList) {
    // Strips of a single row are unusual enough to show whether a new page follows the first one
    // or a default.
    Shell(fFolder.path(), "convert -size 1500x1000 -depth 8 -compress zip -define tiff:rows-per-strip=1 "
                          "gradient: gradient: pages.tif");
    const auto rowsPerStrip = [&] {
        return Shell(fFolder.path(), "identify -format '%[tiff:rows-per-strip] ' pages.tif");
    };
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(fFile, true));
    io.Params().SetImageIndex(2);
    ASSERT_EQ(io.InsertToFileTIFF(fFile), 3);
    EXPECT_EQ(rowsPerStrip(), "1 1 1 ");

    TPXMultiBitmap list;
    ASSERT_TRUE(list.LoadFromFile(fFile));
    // The picture is only lent by the list. Without SaveChanges the negative wouldn't go back into
    // it before the list is saved.
    TPXLentImage page(list, 1);
    TPixolanProc(*page).Negative();
    page.SaveChanges();
    ASSERT_TRUE(list.SaveToFile(fFile));
    EXPECT_EQ(rowsPerStrip(), "1 1 1 ");

    // A page in black and white with fax coding no longer is of the same kind as the first page.
    // It gets one strip for all its 1000 rows, while its neighbours keep theirs.
    io.PXBitmap()->SetPixelFormat(px1g);
    io.Params().TIFF_Compression = ioTIFF_G4FAX;
    io.Params().SetImageIndex(1);
    ASSERT_EQ(io.ReplaceFileTIFF(fFile), 3);
    EXPECT_EQ(rowsPerStrip(), "1 1000 1 ");
}

TEST_F(TiffPages, TakeOnEveryFormOfTheirStack) {
    // The metric counts the pixels that differ by more than the given share, and compare prints it
    // to the error output, which is why that is redirected. JPEG gets 12% as it changes pixels
    // slightly each time.
    const auto pixelsLikeBefore = [&](int page, int before, bool isLossy) {
        return Shell(fFolder.path(),
                     QString("compare -fuzz %3% -metric AE before.tif[%1] pages.tif[%2] null: 2>&1")
                         .arg(before)
                         .arg(page)
                         .arg(isLossy ? 12 : 0));
    };
    // The forms vary the depth, the kind of samples, the compression, and strips or tiles. A new
    // page has to meet them all, also the polarity of black and white.
    for (const char* form :
         {"-depth 8 -compress zip", "-depth 16 -compress lzw", "-alpha set -depth 8 -compress zip",
          "-colorspace gray -depth 32 -define quantum:format=floating-point -compress zip",
          "-depth 8 -compress none -define tiff:tile-geometry=64x32",
          "-depth 16 -compress zip -define tiff:tile-geometry=64x32",
          "-colors 200 -depth 8 -type palette -compress lzw -define tiff:tile-geometry=64x32",
          "-monochrome -compress group4 -define tiff:tile-geometry=64x32",
          "-monochrome -compress group4 -define quantum:polarity=min-is-black",
          "-depth 8 -compress jpeg -quality 95 -define tiff:rows-per-strip=16",
          "-depth 8 -compress jpeg -quality 95 -define tiff:tile-geometry=64x32"}) {
        SCOPED_TRACE(form);
        // The fixed seed gives the same pictures in each run. The copy is needed because pages.tif
        // is overwritten by the edits.
        Shell(fFolder.path(), QString("convert -size 150x100 -seed 1 plasma:tomato-navy plasma:red-lime "
                                      "plasma:white-black %1 pages.tif && cp pages.tif before.tif")
                                  .arg(form));
        TPixolanMIO list;
        list.NativePixelFormat = true;
        ASSERT_TRUE(list.LoadFromFile(fFile));
        TPXLentImage first(list.List(), 0);
        // Two negatives give back the pixels of before, so the page goes through the list as an
        // edited one and can still be compared with the old file.
        TPixolanProc(*first).Negative();
        TPixolanProc(*first).Negative();
        first.SaveChanges();
        list.SaveToFile(fFile);
        // The save above is judged by this flag, as its result isn't looked at.
        ASSERT_FALSE(list.Aborting());

        fIO.SetNativePixelFormat(true);
        // Page 1 is replaced by its own picture and then appended as page 3. That is why page 3 is
        // compared with the old page 1 below.
        fIO.Params().SetImageIndex(1);
        ASSERT_TRUE(fIO.LoadFromFile(fFile, true));
        ASSERT_EQ(fIO.ReplaceFileTIFF(fFile), 3);
        fIO.Params().SetImageIndex(3);
        ASSERT_EQ(fIO.InsertToFileTIFF(fFile), 4);

        TFileStream old(fFolder.filePath("before.tif"), fmOpenRead), file(fFile, fmOpenRead);
        TTIFFPageTable oldPages, pages;
        const TTIFFPlaneForm wanted = FormsOfTIFFPages(old, 0, oldPages).at(0);
        // Each pair names a page of the new file and the old page whose pixels it must show. Page
        // 2 was left alone and has to stay as it was.
        for (const auto& [page, before] : {std::pair(0, 0), {1, 1}, {2, 2}, {3, 1}}) {
            EXPECT_EQ(FormsOfTIFFPages(file, page, pages).back(), wanted) << "page " << page;
            EXPECT_EQ(pixelsLikeBefore(page, before, QByteArray(form).contains("jpeg")), "0")
                << "page " << page;
        }
    }
}

// ImageJ can store the labels of all slices with the first one. They may be longer than its pixels.
TEST_F(TiffPages, OfAStackAreTurnedAlthoughTheFirstOneHasLongTexts) {
    // The picture takes 80 bytes and the text in tag 305 takes 500, so most of what belongs to the
    // first page isn't pixels.
    Shell(fFolder.path(), "convert -size 10x8 \\( xc:gray10 "
                          "-set comment $'ImageJ=1.52i\\nimages=2\\nchannels=2\\nmode=composite\\n' \\) "
                          "xc:gray20 -depth 8 -compress none pages.tif && "
                          "tiffset -s 305 $(printf '%0500d' 0) pages.tif");
    TurnFile(fFile, {.Quarters = 1}, true);
    // Turning pictures of 10 x 8 by a quarter makes both 8 wide.
    EXPECT_EQ(Widths(), (std::vector{8, 8}));
    EXPECT_EQ(FirstDescription(), "ImageJ=1.52i\nimages=2\nchannels=2\nmode=composite\n")
        << "without the number, ImageJ shows the channels in grey";
}

TEST_F(TiffPages, TellTheScaleOfTheirStackInAFileOfTheirOwn) {
    Shell(fFolder.path(),
          R"(convert -size 10x8 \( xc:gray10 -set comment $'ImageJ=1.52i\nimages=2\nunit=um' \) \
        xc:gray20 -compress none pages.tif)");
    TPixolanIO io;
    io.Params().SetImageIndex(1);
    // The second page has no description of its own. Loading it must fetch the unit from the first
    // page, because saving it alone removes that page.
    ASSERT_TRUE(io.LoadFromFile(fFile, true));
    io.SaveToFile(fFile, 0);
    // The unit stays, but the number of two images is gone, as the file has one picture now.
    EXPECT_EQ(FirstDescription(), "ImageJ=1.52i\nunit=um");
}

// Reduced copies, as in a pyramid, would go on showing what was painted over.
TEST_F(TiffPages, TakeTheirReducedCopiesAlongOnceTheyShowSomethingElse) {
    constexpr int Whole = 0, Reduced = 1, Mask = 4;
    // Behind the second page follow its mask and two copies in its proportions, as 101 x 67 halves
    // to 50 x 33 and 25 x 16. The square one of 26 x 26 can't show the same picture. The page of
    // 40 x 30 looks like a copy but isn't marked as one.
    const struct {
        TSize Size;
        int Type;
    } pages[] = {{{90, 60}, Whole},   {{101, 67}, Whole},  {{102, 67}, Mask},
                 {{50, 33}, Reduced}, {{25, 16}, Reduced}, {{26, 26}, Reduced},
                 {{80, 60}, Whole},   {{40, 30}, Whole},   {{20, 15}, Reduced}};
    // A first page is needed to insert the others behind it. It is deleted once they are all
    // there, so the indexes below count from the page of width 90.
    Page(10, 0).SaveToFileTIFF(fFile);
    for (const auto& page : pages) {
        fIO.PXBitmap()->Allocate(page.Size.Width, page.Size.Height, clBlue);
        fIO.Params().TIFF_NewSubfileType = page.Type;
        fIO.Params().SetImageIndex(99);
        ASSERT_GT(fIO.InsertToFileTIFF(fFile), 1);
    }
    ASSERT_TRUE(DeleteTIFFPageFromFile(fFile, 0));
    // Loads a page, paints over its corner if asked to, and puts it back. Returns the widths that
    // are left, and checks that both the result and the parameters tell the new number of pages.
    const auto replace = [&](int index, bool isChanged) {
        TPixolanIO io;
        io.Params().SetImageIndex(index);
        EXPECT_EQ(io.LoadFromFileTIFF(fFile), int(Widths().size()));
        if (isChanged)
            io.PXBitmap()->FillRect(0, 0, 9, 9, clRed);
        const int count = io.ReplaceFileTIFF(fFile);
        EXPECT_EQ(count, int(Widths().size()));
        EXPECT_EQ(io.Params().ImageCount(), count);
        return Widths();
    };
    const std::vector<int> all{90, 101, 102, 50, 25, 26, 80, 40, 20};
    // Replacing a page by the same pixels isn't a change, so the copies are still true and stay.
    EXPECT_EQ(replace(1, false), all);
    EXPECT_EQ(replace(0, true), all);
    EXPECT_EQ(replace(3, true), all) << "those behind it were made of the whole page";
    EXPECT_EQ(replace(6, true), all) << "what isn't marked stays, and so does what belongs to that";
    // The copies 50 and 25 go. The mask between them and their page stays and doesn't hide them,
    // and 26 stays as its proportions are different.
    EXPECT_EQ(replace(1, true), (std::vector{90, 101, 102, 26, 80, 40, 20})) << "one is of something else";
}

TEST_F(TiffPages, KeepTheirReducedCopiesInAllDepthsWhenNothingIsChanged) {
    for (const TPXPixelFormat format : {px1g, px8g, px24RGB, px16g, px48RGB}) {
        fIO.PXBitmap()->Allocate(80, 60, px48RGB);
        // The grey values rise in steps of 700 up to 55300, which fits into 16 bits. They lose
        // precision in the lower depths.
        for (int x = 0; x < 80; ++x)
            fIO.PXBitmap()->Row<TRGB48>(9)[x] = {uint16_t(700 * x), uint16_t(700 * x), uint16_t(700 * x)};
        fIO.PXBitmap()->SetPixelFormat(format);
        SaveWithCopy(TPXBitmap(40, 30, format));
        // Without the native format a page may be loaded in another depth than it has in the file.
        // That conversion mustn't count as a change, or the copy would be removed.
        for (const bool isNative : {false, true}) {
            TPixolanIO io;
            io.SetNativePixelFormat(isNative);
            io.LoadFromFileTIFF(fFile);
            EXPECT_EQ(io.ReplaceFileTIFF(fFile), 2) << int(format) << isNative;
        }
    }
}

TEST_F(TiffPages, OfLargePlansWithASmallCopyAreReplacedInLittleMemory) {
    // ru_maxrss is the highest use so far, in kilobytes on Linux, and doesn't fall again. It is
    // therefore read after the load, and the difference shows what the replacement needs beyond
    // that.
    const auto peak = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss / 1024; // megabytes
    };
    fIO.Params().TIFF_Compression = ioTIFF_G4FAX;
    // With one bit for a pixel this takes 50 MB, with three bytes 1200 MB. Comparing the old
    // picture with the new one mustn't expand them to colours.
    fIO.PXBitmap()->Allocate(20000, 20000, px1g, 1);
    SaveWithCopy(TPXBitmap(100, 100, px1g));
    fIO.LoadFromFileTIFF(fFile);
    ASSERT_EQ(fIO.PXBitmap()->PixelFormat(), px1g);
    const auto before = peak();
    EXPECT_EQ(fIO.ReplaceFileTIFF(fFile), 2);
    EXPECT_LT(peak() - before, 400) << "in colour it would take 1200";
}

TEST_F(TiffPages, LoseTheirColouredCopiesWhenTheyBecomeGrey) {
    for (const TPXPixelFormat format : {px1g, px8g, px16g}) {
        fIO.PXBitmap()->Allocate(80, 60, clBlue);
        SaveWithCopy(TPXBitmap(40, 30, clBlue));
        TPixolanIO io;
        io.LoadFromFileTIFF(fFile);
        io.PXBitmap()->SetPixelFormat(format);
        // One page is left: the copy still shows colours that the picture no longer has.
        EXPECT_EQ(io.ReplaceFileTIFF(fFile), 1) << int(format);
    }
}

TEST_F(TiffPages, OfABigEndianFileAreReplacedAndInserted) {
    // Combines the number of pages with a checksum of the third one in 16 bits. It is comparable
    // only while the number stays the same, so it is used for the replacement and not for
    // inserting.
    const auto judged = [&] {
        return Shell(fFolder.path(), "tiffinfo pages.tif | grep -c 'Image Width' && convert 'pages.tif[2]' "
                                     "-depth 16 rgb:- | md5sum");
    };
    const auto makeFile = [&] {
        // The last command prints the first two bytes of the file, and MM means big-endian. This
        // makes sure that the test has the byte order it is about.
        return Shell(fFolder.path(), "convert -size 40x30 -seed 1 plasma: -depth 16 deep.tif && "
                                     "tiffcp -B deep.tif deep.tif deep.tif pages.tif && head -c 2 pages.tif");
    };
    ASSERT_EQ(makeFile(), "MM");
    const QString before = judged();
    EXPECT_EQ(Page(10, 1).ReplaceFileTIFF(fFile), 3) << fIO.FailureText().toStdString();
    EXPECT_EQ(Widths(), (std::vector{40, 10, 40}));
    EXPECT_EQ(judged(), before) << "the others keep their samples";

    makeFile();
    EXPECT_EQ(Page(10, 3).InsertToFileTIFF(fFile), 4);
    EXPECT_EQ(Widths(), (std::vector{40, 40, 40, 10}));
    makeFile();
    TMemoryStream stream(ReadFile(fFile));
    // Both calls work on the same stream one after the other, and no position is set in between.
    EXPECT_EQ(Page(10, 0).InsertToStreamTIFF(stream), 4);
    EXPECT_EQ(Page(20, 1).ReplaceStreamTIFF(stream), 4);
}

// ImageJ usually writes big-endian files.
TEST_F(TiffPages, KeepTheNotesAndFiguresOfImageJ) {
    constexpr uint16_t Lengths = 50838, Items = 50839;
    const auto tree = [&] { return *ReadTIFFTree(std::make_shared<TFileStream>(fFile, fmOpenRead)); };
    // Builds a big-endian file with the given pictures, then adds the data of ImageJ through the
    // tree, as the tools called here only set the description.
    const auto makeFile = [&](const char* pages) {
        Shell(fFolder.path(),
              QString("convert -size 10x8 %1 -depth 8 some.tif && tiffcp -B some.tif pages.tif && "
                      "tiffset -s 270 ImageJ=1.53t pages.tif")
                  .arg(pages));
        TTIFFTree file = tree();
        file.Pages[0].Put({Lengths, tdLong, QByteArray::fromHex("00000014 00000002 00000002 00000004")});
        file.Pages[0].Put({Items, tdByte,
                           QByteArray::fromHex("494A494A 6C61626C00000002 6F76657200000001"
                                               "0041 0042 496F7574")});
        TMemoryStream joined;
        WriteTIFFTree(joined, file, file.Pages);
        TFileStream(fFile, fmCreate).WriteBytes(joined.Bytes());
    };
    const auto items = [&] {
        // Without the entry this returns an empty text, which is unlike each of the expected
        // values, so lost data makes the comparison fail.
        const TTIFFTree file = tree();
        const TTIFFEntry* const found = file.Pages[0].Find(Items);
        return found ? found->Values.toHex().toStdString() : std::string();
    };
    // Compared with what makeFile stores, each number of four bytes and each letter of two is
    // turned round, such as 00000002 to 02000000 and 0041 to 4100. The last four bytes belong to
    // other data and stay.
    const std::string littleEndian = "4a494a496c62616c02000000"
                                     "7265766f0100000041004200"
                                     "496f7574";
    // ImageJ only shows the labels of pages whose pixels lie one directly behind the other.
    const auto areTogether = [&] {
        const TTIFFTree file = tree();
        const TTIFFPiece &first = file.Pages[0].Find(273)->Pieces[0],
                         &next = file.Pages[1].Find(273)->Pieces[0];
        return first.Offset + first.Size == next.Offset;
    };
    makeFile("xc:red xc:blue");
    EXPECT_EQ(Page(10, 1).ReplaceFileTIFF(fFile), 2);
    EXPECT_EQ(items(), littleEndian);
    EXPECT_TRUE(areTogether());
    // The list has to copy the data although nothing was changed, and to keep the pixels of both
    // pages side by side.
    ASSERT_TRUE(TPXMultiBitmap(fFile).SaveToFile(fFolder.filePath("copy.tif")));
    Shell(fFolder.path(), "mv copy.tif pages.tif");
    EXPECT_EQ(items(), littleEndian);
    EXPECT_TRUE(areTogether());
    Shell(fFolder.path(), "convert -size 10x8 xc:red -set comment ImageJ=1.53t -compress none pages.tif");
    TPXMultiBitmap twice;
    // The same page goes in twice. The list could store its pixels once for both, but then the
    // second page wouldn't lie behind the first.
    ASSERT_TRUE(twice.InsertImage(0, fFile) && twice.InsertImage(0, fFile));
    ASSERT_TRUE(twice.SaveToFile(fFolder.filePath("copy.tif")));
    Shell(fFolder.path(), "mv copy.tif pages.tif");
    EXPECT_TRUE(areTogether()) << "ImageJ shows no page that shares its pixels with the one before";
    makeFile("xc:red xc:blue");
    EXPECT_EQ(Page(20, 1).ReplaceFileTIFF(fFile), 2);
    EXPECT_FALSE(areTogether()) << "ImageJ would read the second page with the size of the first one";
    makeFile("xc:red xc:blue");
    EXPECT_EQ(Page(10, 1).InsertToFileTIFF(fFile), 3);
    // The lengths 2 and 2 of the labels now have a 0 between them for the new page. Below it
    // stands in front of both, since the page does.
    EXPECT_EQ(tree().Pages[0].Find(Lengths)->Values.toHex(), "1400000002000000000000000200000004000000")
        << "the new page has no label";
    makeFile("xc:red xc:blue");
    EXPECT_EQ(Page(10, 0).InsertToFileTIFF(fFile), 3);
    EXPECT_EQ(tree().Pages[0].Find(Lengths)->Values.toHex(), "1400000000000000020000000200000004000000")
        << "ImageJ only looks for labels in the first page";
    makeFile("xc:red xc:blue");
    ASSERT_TRUE(DeleteTIFFPageFromFile(fFile, 0));
    // Deleting a page leaves the file big-endian, unlike replacing one, so the numbers aren't
    // turned round here. Saving the list further down gives the little-endian form of the same
    // data.
    EXPECT_EQ(items(), "494a494a6c61626c000000016f7665720000000100"
                       "42496f7574")
        << "the label of the other";
    makeFile("xc:red xc:blue");
    TPXMultiBitmap list(fFile);
    list.DeleteImage(0);
    ASSERT_TRUE(list.SaveToFile(fFolder.filePath("rest.tif")));
    Shell(fFolder.path(), "mv rest.tif pages.tif");
    EXPECT_EQ(items(), "4a494a496c62616c010000007265766f010000004200"
                       "496f7574");

    // The file has one page but two labels. Turning it is refused, and the file must keep every
    // byte.
    makeFile("xc:red");
    const QByteArray before = ReadFile(fFile);
    EXPECT_THROW(TurnFile(fFile, {.Quarters = 1}, true), EPXException);
    EXPECT_EQ(ReadFile(fFile), before);
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(fFile, true));
    io.PXBitmap()->FillRect(0, 0, 1, 1, clBlue);
    io.SaveToFile(fFile, 0);
    // Saving the edited picture by itself keeps the data whole, with both labels, though there is
    // one page.
    EXPECT_EQ(items(), littleEndian);
}

TEST_F(TiffPages, InAnUnknownCodingLeaveThePictureBefore) {
    Shell(fFolder.path(), "convert -size 40x30 plasma: plain.tif && tiffcp -c zstd plain.tif pages.tif");
    // The size 20 differs from that of the file, so it shows that the failed load hasn't touched
    // the picture.
    fIO.PXBitmap()->Allocate(20, 20, clBlue);
    EXPECT_FALSE(fIO.LoadFromFile(fFile, true));
    EXPECT_EQ(fIO.PXBitmap()->Width(), 20);
    EXPECT_FALSE(fIO.ParamsFromFile(fFile, true));
    EXPECT_TRUE(fIO.FailureText().contains("compression")) << fIO.FailureText().toStdString();
}

TEST_F(TiffPages, OfWhichLittleIsLeftAreShownUprightLikeWholeOnes) {
    fIO.PXBitmap()->Assign(TPXBitmap(90, 60, clRed));
    // Without compression, the rows that are left in a shortened file can still be shown.
    fIO.Params().TIFF_Compression = ioTIFF_UNCOMPRESSED;
    // This orientation asks for a quarter turn, so the picture of 90 x 60 is 60 wide once it is
    // upright.
    fIO.Params().SetEXIF_Orientation(6);
    fIO.SaveToFile(fFile, 0);
    fIO.Params().SetEnableAdjustOrientation(true);
    for (const bool isWhole : {true, false}) {
        EXPECT_EQ(fIO.LoadFromFile(fFile, false), isWhole);
        EXPECT_EQ(fIO.PXBitmap()->Width(), 60);
        EXPECT_EQ(fIO.Params().EXIF_Orientation(), 1) << "or it is turned once more after the next save";
        // The second round reads a third of the file. The load reports a failure then, but the
        // picture and its orientation must be the same as for the whole file.
        QFile::resize(fFile, QFileInfo(fFile).size() / 3);
    }
}

TEST_F(TiffPages, TellInTheirPacketThatTheyWereTurnedUpright) {
    fIO.PXBitmap()->Assign(TPXBitmap(90, 60, clRed));
    fIO.SaveToFile(fFile, 0);
    Shell(fFolder.path(),
          "exiftool -q -overwrite_original -n -IFD0:Orientation=6 -XMP-tiff:Orientation=6 " + fFile);
    fIO.Params().SetEnableAdjustOrientation(true);
    ASSERT_TRUE(fIO.LoadFromFile(fFile, false));
    ASSERT_EQ(fIO.PXBitmap()->Width(), 60);
    fIO.SaveToFile(fFile, 0);
    EXPECT_EQ(Shell(fFolder.path(), "exiftool -n -s3 -XMP-tiff:Orientation " + fFile), "1\n");
}

TEST_F(TiffPages, OfABigTiffGoIntoAClassicFileWhenOneIsChangedAddedOrDeleted) {
    // Each edit begins with a fresh BigTIFF, so none of them works on a file that an earlier one
    // has rewritten.
    const auto make = [&] { Shell(fFolder.path(), "convert -size 16x8 xc:red xc:blue TIFF64:pages.tif"); };
    make();
    EXPECT_EQ(Page(10, 1).ReplaceFileTIFF(fFile), 2);
    EXPECT_EQ(Widths(), (std::vector{16, 10}));
    make();
    EXPECT_EQ(Page(10, 2).InsertToFileTIFF(fFile), 3);
    EXPECT_EQ(Widths(), (std::vector{16, 16, 10}));
    make();
    EXPECT_TRUE(DeleteTIFFPageFromFile(fFile, 0));
    EXPECT_EQ(Widths(), (std::vector{16}));
}

TEST_F(TiffPages, OfABigTiffKeepNumbersOfEightBytes) {
    // The text has seven digits and a zero, which fill the eight bytes inside a BigTIFF entry. Its
    // end is the zero of the literal, hence the length 20. The \000 needs all three digits, or the
    // escape would take in the 7 that follows.
    const QByteArray text("\x0E\x01\x02\0\x08\0\0\0\0\0\0\0007654321", 20),
        entry("\xE8\xFD\x10\0\x01\0\0\0\0\0\0\0", 12);
    for (const qint64 number : {qint64(7), qint64(1) << 40}) {
        Shell(fFolder.path(), "convert -size 16x8 xc:red xc:blue -set comment 7654321 TIFF64:pages.tif");
        QByteArray bytes = ReadFile(fFile);
        // Both pages must have the entry, as one of them is copied and the other one is coded
        // anew, and each way has to keep the number.
        ASSERT_EQ(bytes.count(text), 2);
        TFileStream(fFile, fmCreate).WriteBytes(bytes.replace(text, entry + TiffBytes(number, true)));
        fIO.Params().SetImageIndex(1);
        ASSERT_TRUE(fIO.LoadFromFile(fFile, true));
        ASSERT_EQ(fIO.ReplaceFileTIFF(fFile), 2);
        for (const TTIFFDirectory& page : Tree().Pages) {
            const TTIFFEntry* const kept = page.Find(65000);
            ASSERT_TRUE(kept);
            EXPECT_EQ(kept->Integer(0, true), number);
            // 7 fits into four bytes and is stored as an ordinary number. 2 to the power of 40
            // doesn't, so it keeps the type of eight bytes instead of being cut off.
            EXPECT_EQ(kept->Type, number == 7 ? tdLong : tdLong8);
        }
    }
}

// Programs for maps don't store them.
TEST_F(TiffPages, KeepTheirEmptyStripsWhenAnotherOneIsChanged) {
    constexpr uint16_t StripOffsets = 273, StripSizes = 279;
    Shell(fFolder.path(), "convert -size 16x8 xc:red xc:blue -depth 8 -compress none pages.tif");
    TTIFFTree file = Tree();
    // An offset and a size of 0 mark a strip that isn't stored. Rewriting the file mustn't take
    // them for a place to copy from.
    file.Pages[0].Put({StripOffsets, tdLong, QByteArray(4, '\0')});
    file.Pages[0].Put({StripSizes, tdLong, QByteArray(4, '\0')});
    TMemoryStream sparse;
    WriteTIFFTree(sparse, file, file.Pages);
    TFileStream(fFile, fmCreate).WriteBytes(sparse.Bytes());
    ASSERT_EQ(Page(16, 1).ReplaceFileTIFF(fFile), 2);
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(fFile, true));
    // The page was red before its strip was emptied, so a red of 0 shows that the old pixels are
    // gone and the page can still be read.
    EXPECT_EQ(io.PXBitmap()->Pixels(0, 0).r, 0);
}

// Python's tifffile refuses a pyramid whose smaller copies differ from page to page.
TEST_F(TiffPages, OfAPyramidAreStoredLikeTheOthersInAllSizes) {
    constexpr uint16_t Compression = 259, PageNumber = 297, SubImages = 330;
    TTIFFTree file = *ReadTIFFTree(std::make_shared<TFileStream>(TestData("tiff/pyramid.tif"), fmOpenRead));
    // The test file has one page. Adding it twice makes a file in which both pages have smaller
    // copies below them.
    file.Pages.push_back(file.Pages[0]);
    TMemoryStream pyramids;
    WriteTIFFTree(pyramids, file, file.Pages);
    TFileStream(fFile, fmCreate).WriteBytes(pyramids.Bytes());
    fIO.Params().SetImageIndex(1);
    ASSERT_TRUE(fIO.LoadFromFile(fFile, true));
    ASSERT_EQ(fIO.ReplaceFileTIFF(fFile), 2);
    const auto expectAlike = [&] {
        const TTIFFTree changed = Tree();
        // Gives the compression of the first copy below a page, which is the first directory of
        // the first chain in its entry.
        const auto compression = [&](size_t page) {
            const TTIFFEntry* const copies = changed.Pages[page].Find(SubImages);
            return copies ? copies->Chains.at(0).at(0).Find(Compression)->Values : QByteArray();
        };
        EXPECT_EQ(compression(1), compression(0));
        EXPECT_FALSE(changed.Pages[1].Find(PageNumber)) << "no page had a number";
    };
    expectAlike();

    TPixolanMIO list;
    ASSERT_TRUE(list.LoadFromFile(fFile));
    TPXBitmap page;
    // The bitmap is a copy, so the red corner reaches the list only with StoreImageBitmap.
    list.CopyImageToBitmap(1, page);
    page.FillRect(0, 0, 9, 9, clRed);
    list.StoreImageBitmap(1, page);
    list.SaveToFile(fFile, ioTIFF);
    expectAlike();
}

TEST_F(TiffPages, GetSmallerCopiesOfTheSameSizeAndResolutionInEachSave) {
    TFileStream(fFile, fmCreate).WriteBytes(ReadFile(TestData("tiff/pyramid.tif")));
    ASSERT_TRUE(fIO.LoadFromFile(fFile, true));
    fIO.Params().SetDpi(450);
    // The rotated picture is 40 x 45, so the copies must be made anew from it, with its
    // proportions and the changed resolution.
    TPixolanProc(*fIO.PXBitmap()).Rotate(90);
    for (int save = 1; save <= 2; ++save) {
        ASSERT_EQ(fIO.ReplaceFileTIFF(fFile), 1);
        TPXBitmap copy;
        TIOParams params;
        params.TIFF_SubIndex = 0;
        ASSERT_TRUE(copy.Read(fFile, &params));
        // The second save finds the copy of the first one. It must start from the page again, or
        // the copy would shrink with each save.
        EXPECT_TRUE(copy.IsSize(10, 12)) << "save " << save; // of 40 x 45
        // The copy has 12 rows for 45 and covers the same length, so its resolution is 450 x 12 /
        // 45 = 120.
        EXPECT_EQ(params.DpiY(), 120) << "save " << save;
    }
}

// Some viewers of slides open no others.
TEST_F(TiffPages, KeepTheirTilesWhenTheyAreAloneInTheirFile) {
    constexpr uint16_t TileWidth = 322;
    TFileStream(fFile, fmCreate).WriteBytes(ReadFile(TestData("tiff/pyramid.tif")));
    ASSERT_TRUE(fIO.LoadFromFile(fFile, true));
    // This writes a new file instead of replacing a page, so there is no other page to take the
    // form from. The size of the tiles has to come from the loaded parameters.
    fIO.SaveToFileTIFF(fFile);
    const TTIFFTree saved = Tree();
    const TTIFFEntry* const width = saved.Pages[0].Find(TileWidth);
    ASSERT_TRUE(width);
    EXPECT_EQ(width->Integer(0, true), 32);
}

TEST_F(TiffPages, StayWhenTheNewOneCannotBePutIn) {
    const QByteArray pyramid = ReadFile(TestData("tiff/pyramid.tif"));
    // Without its last 30 bytes the file can't be copied whole. Replacing a page must fail with -1
    // and leave the file and the stream as they are, instead of dropping what couldn't be read.
    const QByteArray damaged = pyramid.chopped(30);
    TFileStream(fFile, fmCreate).WriteBytes(damaged);
    TMemoryStream file(damaged);
    EXPECT_EQ(Page(10, 1).ReplaceFileTIFF(fFile), -1);
    EXPECT_TRUE(fIO.Aborting());
    EXPECT_EQ(Page(10, 1).ReplaceStreamTIFF(file), -1);
    EXPECT_EQ(ReadFile(fFile), damaged);
    EXPECT_EQ(file.Bytes(), damaged);

    TMemoryStream stream(pyramid);
    // The new page pushes the pyramid to index 1, and then the new page is replaced. The pyramid
    // is copied twice and must still find its smaller picture.
    EXPECT_EQ(Page(10, 0).InsertToStreamTIFF(stream), 2);
    EXPECT_EQ(Page(20, 0).ReplaceStreamTIFF(stream), 2);
    fIO.Params().SetImageIndex(1);
    fIO.Params().TIFF_SubIndex = 0;
    stream.SetPosition(0);
    EXPECT_EQ(fIO.LoadFromStreamTIFF(stream), 2);
    EXPECT_EQ(fIO.PXBitmap()->Width(), 12) << "the sub-image has moved too";
}

TEST_F(TiffPages, StayOnAFullDisk) {
    Page(10, 0).SaveToFileTIFF(fFile);
    ASSERT_EQ(Page(20, 1).InsertToFileTIFF(fFile), 2);
    const QByteArray old = ReadFile(fFile);
    // There is no space for a copy of the file, or just enough for one.
    for (const rlim_t room : {rlim_t(100), rlim_t(old.size())}) {
        // The limit holds until the end of the round, so all edits below run with it, also the one
        // on an open stream.
        const TFullDisk disk(room);
        // Inserting tells a failure with 0 and replacing with -1, and the pages that were there
        // before have to survive both.
        EXPECT_EQ(Page(90, 0).InsertToFileTIFF(fFile), 0);
        EXPECT_TRUE(fIO.Aborting());
        EXPECT_EQ(Page(90, 0).ReplaceFileTIFF(fFile), -1);
        TFileStream stream(fFile, fmOpenReadWrite);
        EXPECT_EQ(Page(90, 0).ReplaceStreamTIFF(stream), -1);
        // A file without its first page is smaller than the old one and might fit into the larger
        // room. Deleting is therefore tried with 100 bytes only, where it has to fail.
        EXPECT_TRUE(room > 100 || !DeleteTIFFPageFromFile(fFile, 0));
        EXPECT_EQ(ReadFile(fFile), old);
    }
}

// Other programs that change a single page refuse a file whose pages share more data than necessary.
TEST_F(TiffPages, ShareAfterATurnWhatTheySharedBefore) {
    constexpr int XMP = 700, count = 20;
    for (const bool isShared : {true, false}) {
        // The packet of 100000 bytes is much larger than the pages, so storing it once or twenty
        // times matters.
        fIO.Params().SetXMP_Info(QByteArray(100'000, 'x'));
        for (int i = 0; i < count; ++i)
            i == 0 ? Page(16, i).SaveToFileTIFF(fFile) : void(Page(16 + i, i).InsertToFileTIFF(fFile));
        const auto pages = [&] { return *ReadTIFFTree(std::make_shared<TFileStream>(fFile, fmOpenRead)); };
        TTIFFTree tree = pages();
        // For the shared case all pages get the very entry of the first one, and writing the tree
        // then stores its value once. In the other case the packets are equal but lie in twenty
        // places.
        for (TTIFFDirectory& page : tree.Pages)
            if (isShared)
                page.Put(*tree.Pages[0].Find(XMP));
        TMemoryStream joined;
        WriteTIFFTree(joined, tree, tree.Pages);
        TFileStream(fFile, fmCreate).WriteBytes(joined.Bytes());
        TurnFile(fFile, {.Quarters = 1}, true);
        std::set<int64_t> places;
        for (const TTIFFDirectory& page : pages().Pages)
            places.insert(page.Find(XMP)->OldPosition);
        // Turning must neither multiply a shared packet nor join separate ones, even though their
        // bytes are the same.
        EXPECT_EQ(places.size(), isShared ? 1 : count);
        // The widths run from 16 to 35, but all pages are 8 high, so a quarter turn makes them
        // equally wide.
        EXPECT_EQ(Widths(), std::vector(count, 8));
    }
}

// The first save copies the page, and the second one codes it anew.
TEST_F(TiffPages, TellTheNewTextOfTheirEntryInEachSave) {
    const auto packet = [](const QByteArray& text) {
        return R"(<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">)"
               R"(<rdf:Description xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:description>)" +
               text + "</dc:description></rdf:Description></rdf:RDF></x:xmpmeta>";
    };
    fIO.Params().SetXMP_Info(packet("old"));
    Page(16, 0).SaveToFileTIFF(fFile);
    TPXMultiBitmap list;
    ASSERT_TRUE(list.LoadFromFile(fFile));
    // The reference stays in use over several saves, so each of them has to see the edits made
    // since the last one.
    TIOParams& entry = *list.Params(0);
    const auto savedPacket = [&] {
        EXPECT_TRUE(list.SaveToFile(fFile));
        TIOParams page;
        EXPECT_TRUE(page.Read(fFile, false));
        return page.XMP_Info();
    };
    // Only the description is set, while the packet still says "old". The save has to put the new
    // text into the packet too.
    entry.EXIF_ImageDescription = "new";
    EXPECT_TRUE(savedPacket().contains("new"));
    entry.TIFF_Compression = ioTIFF_LZW;
    EXPECT_TRUE(savedPacket().contains("new"));
    entry.EXIF_ImageDescription = "newer";
    // With a new packet and a new description at once, the packet that was set itself wins.
    entry.SetXMP_Info(packet("own"));
    EXPECT_TRUE(savedPacket().contains("own"));

    // Removing a new text doesn't bring back the old one.
    Page(16, 0).SaveToFileTIFF(fFile);
    // The file was written anew, so the list has to load it again. From here on the entry is
    // fetched from the list for each change.
    list.Clear();
    ASSERT_TRUE(list.LoadFromFile(fFile));
    // The second round sets an empty text. The packet must lose "new" then, and the check behind
    // the loop makes sure that "old" hasn't come back.
    for (const char* text : {"new", ""}) {
        list.Params(0)->EXIF_ImageDescription = text;
        EXPECT_EQ(savedPacket().contains("new"), *text != 0);
    }
    EXPECT_FALSE(savedPacket().contains("old"));

    // Pages of a BigTIFF file are always coded anew.
    Shell(fFolder.path(), "convert -size 8x8 xc:red small.tif && tiffcp -8 small.tif big.tif");
    list.Clear();
    ASSERT_TRUE(list.LoadFromFile(fFolder.filePath("big.tif")));
    list.Params(0)->SetXMP_Info(packet("own"));
    EXPECT_TRUE(savedPacket().contains("own"));
}

TEST_F(TiffPages, BecomeJpegFilesWithoutAMakerNoteThatIsTooLong) {
    constexpr uint32_t Length = 64000, Offset = 18;
    // The single entry says that 64000 bytes follow at offset 18, which is the length of the
    // directory: 2 for the count, 12 for the entry and 4 for the link.
    TMemoryStream note(QByteArray::fromHex("0100 0100 0700") + TiffBytes(Length, true) +
                       TiffBytes(Offset, true) + QByteArray(4 + Length, '\0'));
    TIOParams& params = Page(16, 0).Params();
    params.EXIF_HasEXIFData = true;
    // A segment of a JPEG file holds less than 65536 bytes. The note alone would fit, but not
    // together with these 2000.
    params.EXIF_Artist = QByteArray(2000, 'x');
    params.EXIF_MakerNote().ReadFromStream(note, note.Size(), true, 0, true);
    // The TIFF file has to come first: the note is loaded back from it and is then left out of the
    // JPEG file, while the artist stays in both.
    for (const QString& fileName : {fFile, fFolder.filePath("photo.jpg")}) {
        fIO.SaveToFile(fileName, 0);
        ASSERT_TRUE(fIO.LoadFromFile(fileName, false));
        EXPECT_EQ(params.EXIF_Artist.size(), 2000);
        EXPECT_EQ(params.EXIF_MakerNote().TagExists(1), fileName == fFile);
    }
}

TEST_F(TiffPages, FollowOneAnotherBehindStreamHeaders) {
    TMemoryStream stream;
    // The headers let the reader find the end of each file in the stream, so the second load goes
    // on where the first one stopped.
    fIO.StreamHeaders = true;
    for (int width : {11, 22})
        Page(width, 0).SaveToStreamTIFF(stream);
    stream.SetPosition(0);
    for (int width : {11, 22}) {
        EXPECT_EQ(fIO.LoadFromStreamTIFF(stream), 1);
        EXPECT_EQ(fIO.PXBitmap()->Width(), width);
    }
}

TEST_F(TiffPages, CarryEditedExifToJpegAndBack) {
    TIOParams& params = Page(16, 0).Params();
    params.EXIF_HasEXIFData = true;
    params.EXIF_UserComment = QString::fromUtf8("Grüße ☺");
    params.SetEXIF_ExposureBiasValue(-2.0 / 3);
    params.SetEXIF_Orientation(6);
    params.SetEXIF_GPSLatitude(48 + 51 / 60.0);
    const QString jpeg = fFolder.filePath("photo.jpg");
    // The component loads what it has just saved, so the JPEG file gets the values that have gone
    // through TIFF, and the checks below see both ways.
    for (const QString& fileName : {fFile, jpeg}) {
        fIO.SaveToFile(fileName, 0);
        ASSERT_TRUE(fIO.LoadFromFile(fileName, false));
    }
    EXPECT_EQ(params.EXIF_UserComment, QString::fromUtf8("Grüße ☺"));
    EXPECT_DOUBLE_EQ(params.EXIF_ExposureBiasValue(), -2.0 / 3);
    EXPECT_EQ(params.EXIF_Orientation(), 6);

    // This is 48 over 1 and the beginning of 51 over 1 in little-endian order. The latitude must
    // be stored as whole degrees and minutes, not as one rounded fraction.
    const QByteArray degreesAndMinutes = QByteArray::fromHex("30000000 01000000 33000000");
    EXPECT_TRUE(ReadFile(jpeg).contains(degreesAndMinutes));
    // From now on loading turns the picture of 16 x 8 upright, so it becomes 8 wide, and the next
    // save has to store it without the old orientation.
    params.SetEnableAdjustOrientation(true);
    ASSERT_TRUE(fIO.LoadFromFile(jpeg, false));
    params.SetEXIF_GPSLatitude(0);
    fIO.SaveToFile(jpeg, 0);
    // The old position mustn't stay anywhere in the file, for example in a block of EXIF data that
    // was copied along.
    EXPECT_FALSE(ReadFile(jpeg).contains(degreesAndMinutes));
    ASSERT_TRUE(fIO.LoadFromFile(jpeg, false));
    EXPECT_EQ(fIO.PXBitmap()->Width(), 8) << "turned once, not again";
}
