#include "io/pxmio.h"

#include <numeric>
#include <thread>

#include <QDirIterator>
#include <QProcess>
#include <QTemporaryDir>
#include <gmock/gmock.h>

#include "bitmap/metadata/dicom_tags.h"
#include "codecs/failure_reasons.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/pxsettings.h"
#include "io/fake_mview.h"
#include "io/fake_view.h"
#include "io/formats/file_formats.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/full_disk.h"
#include "support/numbered_pictures.h"
#include "support/read_file.h"
#include "support/shell.h"
#include "support/test_data.h"
#include "support/test_server.h"

using namespace pixolan;
using testing::ElementsAre;

namespace {

class MultiIO : public testing::Test {
protected:
    QString Saved(const QString& name, const std::vector<int>& numbers) {
        TPXMultiBitmap list;
        for (int number : numbers) {
            // With black and white in the picture, the window of a medical picture changes nothing.
            TPXBitmap picture = NumberedPicture(number);
            picture.SetPixels(4, 3, {0, 0, 0});
            picture.SetPixels(5, 3, {255, 255, 255});
            list.AppendImage(picture);
        }
        EXPECT_TRUE(list.SaveToFile(fFolder.filePath(name)));
        return fFolder.filePath(name);
    }
    static std::vector<int> NumbersIn(const QString& fileName) {
        TPXMultiBitmap list(fileName);
        return NumbersOf(list);
    }

    QTemporaryDir fFolder;
};

}

TEST_F(MultiIO, UnsavedChangesStayUnsavedUntilAllIsWritten) {
    const QString file = Saved("a.tif", {10, 20});
    TPixolanMIO io;
    TPXCustomMultiBitmap& list = *io.PXMBitmap();
    ASSERT_TRUE(io.LoadFromFile(file));
    list.DeleteImage(0);
    ASSERT_TRUE(io.LoadFromFile(file));
    EXPECT_TRUE(list.Modified());
    io.SaveToFileTIFF(file, false);
    EXPECT_FALSE(list.Modified());
    list.Clear();
    ASSERT_TRUE(io.LoadFromFile(file));
    EXPECT_FALSE(list.Modified());
}

TEST_F(MultiIO, WhatAHandlerEditsDuringASaveStaysUnsaved) {
    for (const int at : {0, 50, 100}) {
        SCOPED_TRACE(at);
        const QString file = Saved("a.tif", {10, 20});
        TPixolanMIO io;
        TPXCustomMultiBitmap& list = *io.PXMBitmap();
        ASSERT_TRUE(io.LoadFromFile(file));
        io.OnProgress = [&](void*, int percent) {
            if (percent == at)
                list.SetImage(0, NumberedPicture(30));
        };
        io.SaveToFile(file);
        EXPECT_TRUE(list.Modified());
        EXPECT_THAT(NumbersIn(file), ElementsAre(10, 20));
        io.OnProgress = nullptr;
        io.SaveToFile(file);
        EXPECT_FALSE(list.Modified());
        EXPECT_THAT(NumbersIn(file), ElementsAre(30, 20));
    }
}

TEST_F(MultiIO, EveryFormatBringsItsImagesBackAlsoFromTheMiddleOfAStream) {
    for (const auto& [name, type] : {std::pair("a.tif", ioTIFF),
                                     {"a.gif", ioGIF},
                                     {"a.dcx", ioDCX},
                                     {"a.ico", ioICO},
                                     {"a.dcm", ioDICOM}}) {
        SCOPED_TRACE(name);
        const QString file = Saved(name, {10, 200, 30});
        TPixolanMIO io;
        int finishes = 0;
        io.OnFinishWork = [&](void*) { ++finishes; };
        ASSERT_TRUE(io.LoadFromFile(file));
        EXPECT_THAT(NumbersOf(*io.PXMBitmap()), ElementsAre(10, 200, 30));
        EXPECT_EQ(finishes, 1);
        EXPECT_EQ(io.Params(2)->FileType, type);
        EXPECT_EQ(io.Params(2)->Filename, file);
        EXPECT_FALSE(io.PXMBitmap()->Modified());

        TMemoryStream stream("head");
        stream.SetPosition(4);
        io.SaveToStream(stream, type);
        stream.SetPosition(4);
        EXPECT_TRUE(io.LoadFromStream(stream, type));
        EXPECT_THAT(NumbersOf(*io.PXMBitmap()), ElementsAre(10, 200, 30, 10, 200, 30));

        TMemoryStream nonsense(QByteArray(300, '\1'));
        EXPECT_FALSE(io.LoadFromStream(nonsense, type));
        EXPECT_EQ(io.PXMBitmap()->Count(), 6);
    }
    EXPECT_TRUE(ReadFile(Saved("a.ps", {1, 2, 3})).contains("%%Page: 3"));
    EXPECT_EQ(GetFileImageCount(Saved("many.ico", std::vector(40, 5))), 40);
}

// Other tests compare the frames of the single loader with those of other programs.
TEST_F(MultiIO, FramesOfAnimationsAreWholeAndSurviveSaving) {
    const auto markHoles = [](TPXBitmap& picture) {
        picture.SetColorFromAlpha(0, 0, TRGB{1, 2, 3});
        picture.RemoveAlphaChannel();
    };
    int animations = 0;
    for (QDirIterator files(TestData(""), {"*.gif"}, QDir::Files, QDirIterator::Subdirectories);
         files.hasNext();) {
        const QString file = files.next();
        if (file.contains("/bad/") || GetFileImageCount(file) < 2)
            continue;
        SCOPED_TRACE(qPrintable(file));
        ++animations;
        TPXMultiBitmap frames(file);
        ASSERT_EQ(frames.Count(), GetFileImageCount(file));
        ASSERT_TRUE(frames.SaveToFile(fFolder.filePath("again.gif")));
        TPXMultiBitmap again(fFolder.filePath("again.gif"));
        for (int idx = 0; idx < frames.Count(); ++idx) {
            TPXBitmap expected(file + "::" + QString::number(idx));
            markHoles(expected);
            for (TPXMultiBitmap* list : {&frames, &again}) {
                TPXBitmap frame;
                list->CopyToPXBitmap(idx, frame);
                markHoles(frame);
                EXPECT_TRUE(frame.Equals(expected)) << idx;
            }
            EXPECT_EQ(again.ImageDelayTime(idx), frames.ImageDelayTime(idx));
        }
    }
    EXPECT_GT(animations, 0);
}

TEST_F(MultiIO, AnAnimationHasRoomForItsLargestFrameAndKeepsTheDelays) {
    TPXMultiBitmap list;
    list.AppendImage(NumberedPicture(1));
    list.AppendImage(NumberedPicture(2, 30, 20));
    list.AppendImage(NumberedPicture(3));
    list.SetImageDelayTime(1, 50);
    list.SetImageDelayTime(2, 0);
    ASSERT_TRUE(list.SaveToFile(fFolder.filePath("a.gif")));
    TPXMultiBitmap frames(fFolder.filePath("a.gif"));
    EXPECT_EQ(frames.ImageWidth(1), 30);
    // Upright and wide photographs have the same middle.
    TPXBitmap small;
    frames.CopyToPXBitmap(2, small);
    const TSize beside{(30 - list.ImageWidth(2)) / 2, (20 - list.ImageHeight(2)) / 2};
    for (const auto& [x, y, alpha] : {std::tuple(beside.Width - 1, 10, 0),
                                      {beside.Width, 10, 255},
                                      {15, beside.Height - 1, 0},
                                      {15, beside.Height, 255}})
        EXPECT_EQ(small.Alpha(x, y), alpha) << x << ' ' << y;
    EXPECT_EQ(frames.ImageDelayTime(0), 100);
    EXPECT_EQ(frames.ImageDelayTime(2), 50);
    EXPECT_EQ(frames.Params(2)->GIF_DelayTime, 0) << "and so it is saved";
}

TEST_F(MultiIO, PagesThatNobodyChangedAreSavedAsTheyWere) {
    const QString file = fFolder.filePath("pages.tif");
    const std::function<void(TPXMultiBitmap&)> loadings[] = {
        [&](TPXMultiBitmap& list) { list.LoadFromFile(file); },
        [&](TPXMultiBitmap& list) { list.LoadFromFile(file, false, true); },
        [&](TPXMultiBitmap& list) {
            for (const int page : {0, 1})
                list.SetImage(list.AppendImage(1, 1, px24RGB), file, page);
        },
    };
    for (const auto& load : loadings)
        for (const bool isLookedAt : {false, true}) {
            QProcess::execute("convert", {"-size", "40x30", "xc:red", "gradient:", "-depth", "16", file});
            TPXMultiBitmap list;
            load(list);
            ASSERT_EQ(list.Count(), 2);
            for (const TColor color : {clBlue, clLime}) {
                TPXLentImage first(list, 0);
                first->FillRect(0, 0, 9, 9, color);
                first.SaveChanges();
                if (isLookedAt) {
                    EXPECT_EQ(list.ImageWidth(1), 40);
                }
                ASSERT_TRUE(list.SaveToFile(file));
                TPXBitmap changed;
                TIOParams params;
                params.SetImageIndex(1);
                params.NativePixelFormat = true;
                ASSERT_TRUE(changed.Read(file));
                EXPECT_EQ(changed.Pixels(5, 5).ToColor(), color);
                ASSERT_TRUE(changed.Read(file, &params));
                EXPECT_EQ(changed.PixelFormat(), px16g) << "with all its bits";
            }
        }
}

TEST_F(MultiIO, PagesThatAreShownUprightStayAsTheyLieInTheirFile) {
    const TTemporarily setting(PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation, true);
    // `plain` writes all pages in one coding, so that equal ones have equal bytes.
    const QString plain = "plain() { tiffcp -L -s -c none $1.tif $1-plain.tif; }\n";
    Shell(fFolder.path(), plain + R"(
        for form in '-colorspace Gray -depth 8' '-colorspace Gray -depth 16' '-depth 16' \
            '-colorspace CMYK -depth 16'; do
            convert -size 40x30 plasma: $form -density 300x150 -units PixelsPerInch page.tif
            for orientation in 1 2 3 4 5 6 7 8; do
                tiffset -s 274 $orientation page.tif
                tiffcp $append -c zip page.tif pages.tif
                append=-a
            done
        done
        tiffcp pages.tif,$(seq -s , 0 30) rest.tif
        plain rest
        tiffset -d 21 -s 315 Ann rest.tif
        mv rest-plain.tif rest-before.tif
        plain rest)");
    const int lying = 21; // a page of 16 bits that lies on its side
    for (const bool onDemand : {false, true}) {
        TPXMultiBitmap list;
        ASSERT_TRUE(list.LoadFromFile(fFolder.filePath("pages.tif"), false, onDemand));
        list.DeleteImage(31);
        ASSERT_TRUE(list.SaveToFile(fFolder.filePath("saved.tif")));
        EXPECT_EQ(
            Shell(fFolder.path(), plain + "plain saved; cmp rest-before.tif saved-plain.tif 2>&1 || true"),
            "");
        EXPECT_EQ(list.ImageWidth(lying), 30);
        EXPECT_EQ(list.Params(lying)->DpiX(), 150);
        list.Params(lying)->EXIF_Artist = "Ann";
        ASSERT_TRUE(list.SaveToFile(fFolder.filePath("saved.tif")));
        EXPECT_EQ(
            Shell(fFolder.path(), plain + "plain saved; cmp rest-plain.tif saved-plain.tif 2>&1 || true"),
            "");
        TPXLentImage page(list, lying);
        page->FillRect(0, 0, 9, 9, clRed);
        page.SaveChanges();
        ASSERT_TRUE(list.SaveToFile(fFolder.filePath("saved.tif")));
        EXPECT_EQ(Shell(fFolder.path(), "identify -format '%wx%h %z %[orientation] ' saved.tif[20-22]"),
                  "40x30 16 LeftTop 30x40 8 TopLeft 40x30 16 RightBottom ");
    }
}

TEST_F(MultiIO, APageWhoseChangeWasUndoneKeepsItsDepth) {
    Shell(fFolder.path(), "convert -size 40x30 plasma: plasma: plasma: -depth 16 scans.tif");
    for (const bool onDemand : {false, true}) {
        TPXMultiBitmap list;
        ASSERT_TRUE(list.LoadFromFile(fFolder.filePath("scans.tif"), false, onDemand));
        const auto negate = [&](int page) {
            TPXLentImage scan(list, page);
            TPixolanProc(*scan).Negative();
            scan.SaveChanges();
        };
        for (const int page : {0, 0, 1})
            negate(page);
        ASSERT_TRUE(list.SaveToFile(fFolder.filePath("saved.tif")));
        EXPECT_EQ(Shell(fFolder.path(), R"(
            identify -format '%z ' saved.tif
            compare -metric AE scans.tif[0] saved.tif[0] null: 2>&1)"),
                  "16 8 16 0");
    }
}

TEST_F(MultiIO, PagesKeepTheirDepthInAnotherList) {
    Shell(fFolder.path(), "convert -size 40x30 plasma: plasma: plasma: -depth 16 before.tif");
    for (const bool onDemand : {false, true}) {
        Shell(fFolder.path(), "cp before.tif scans.tif");
        auto scans = std::make_unique<TPXMultiBitmap>();
        ASSERT_TRUE(scans->LoadFromFile(fFolder.filePath("scans.tif"), false, onDemand));
        scans->Flip(0, fdVertical);
        scans->Params(2)->SetDpi(150);
        TPXMultiBitmap all(*scans), one, list;
        scans->AssignTo(1, one);
        list.InsertImage(0, *scans, 2);
        list.InsertImage(0, one);
        list.InsertImage(2, list, 0);
        scans->DeleteImage(0);
        ASSERT_TRUE(scans->SaveToFile(fFolder.filePath("scans.tif")));
        scans.reset();
        ASSERT_TRUE(all.SaveToFile(fFolder.filePath("all.tif")));
        ASSERT_TRUE(list.SaveToFile(fFolder.filePath("some.tif")));
        EXPECT_EQ(Shell(fFolder.path(), R"(
            identify -format '%z %x ' all.tif some.tif
            compare -metric AE before.tif[2] all.tif[2] null: 2>&1
            compare -metric AE before.tif[1] some.tif[2] null: 2>&1)"),
                  "8 72 16 72 16 150 16 72 16 150 16 72 00")
            << onDemand;
    }
}

TEST_F(MultiIO, HundredsOfScansKeepTheirDepthInOneFile) {
    constexpr int count = 1100;
    Shell(fFolder.path(), QString("convert -size 4x3 plasma: -depth 16 0.tif; mkdir scans;"
                                  "for i in {1..%1}; do cp 0.tif scans/$i.tif; done")
                              .arg(count));
    TPXMultiBitmap list;
    list.FillFromDirectory(fFolder.filePath("scans"));
    TPXMultiBitmap copy(list);
    ASSERT_TRUE(copy.SaveToFile(fFolder.filePath("all.tif")));
    EXPECT_EQ(Shell(fFolder.path(), "tiffinfo all.tif 2>/dev/null | grep -c 'Bits/Sample: 16'"),
              QByteArray::number(count) + "\n");
}

TEST_F(MultiIO, ListsWithTheSamePagesCanBeSavedAtTheSameTime) {
    Shell(fFolder.path(), "convert -size 400x300 plasma:red plasma:lime -size 200x150 plasma: plasma: "
                          "-depth 16 -compress Zip few.tif; tiffcp $(yes few.tif | head -n 25) scans.tif");
    TPXMultiBitmap scans(fFolder.filePath("scans.tif")), others(scans);
    scans.Reorder([&] {
        std::vector<int> order(size_t(scans.Count()));
        std::iota(order.rbegin(), order.rend(), 0);
        return order;
    }());
    std::thread other([&] { others.SaveToFile(fFolder.filePath("same.tif")); });
    scans.SaveToFile(fFolder.filePath("reversed.tif"));
    other.join();
    EXPECT_EQ(Shell(fFolder.path(), R"(
        identify -format '%#\n' scans.tif > scans
        identify -format '%#\n' same.tif | cmp - scans
        identify -format '%#\n' reversed.tif | tac | cmp - scans && wc -l < scans)"),
              "100\n");
}

TEST_F(MultiIO, AnotherCompressionKeepsDepthAndColors) {
    Shell(fFolder.path(), "convert '(' -size 40x30 plasma: gradient: -depth 16 ')'"
                          " '(' plasma: -colorspace CMYK -depth 8 ')' -compress none scans.tif");
    for (const bool onDemand : {false, true}) {
        TPXMultiBitmap list;
        ASSERT_TRUE(list.LoadFromFile(fFolder.filePath("scans.tif"), false, onDemand));
        for (int page = 0; page < list.Count(); ++page) {
            EXPECT_EQ(list.ImageWidth(page), 40);
            list.Params(page)->TIFF_Compression = ioTIFF_LZW;
        }
        ASSERT_TRUE(list.SaveToFile(fFolder.filePath("saved.tif")));
        EXPECT_EQ(Shell(fFolder.path(), R"(
            identify -format '%C %z %[colorspace] ' saved.tif
            for page in 0 1 2; do compare -metric AE scans.tif[$page] saved.tif[$page] null: 2>&1; done)"),
                  "LZW 16 sRGB LZW 16 Gray LZW 8 CMYK 000");
    }
}

TEST_F(MultiIO, MeasuredValuesAreNotReplacedByWhatAWindowShows) {
    const QString file = fFolder.filePath("scan.dcm");
    QFile::copy(TestData("dicom/signed16.dcm"), file);
    const QByteArray before = ReadFile(file);
    for (const auto& [range, onDemand] :
         {std::pair(pxdrAdjust, false), {pxdrAdjust, true}, {pxdrSetBlackWhite, false}}) {
        const TTemporarily setting(PXGlobalSettings().IOParamDefaults().DICOM_Range, range);
        TPXMultiBitmap list;
        ASSERT_TRUE(list.LoadFromFile(file, false, onDemand));
        ASSERT_EQ(list.Count(), 2);
        const QString copy = fFolder.filePath("copy.dcm");
        list.Flip(0, fdHorizontal);
        EXPECT_THROW(list.SaveToFile(file), EPXException);
        EXPECT_THROW(list.SaveToFile(copy), EPXException) << "the other frame wasn't changed";
        list.Flip(1, fdHorizontal);
        EXPECT_THROW(list.SaveToFile(file), EPXException);
        EXPECT_EQ(ReadFile(file), before);
        EXPECT_TRUE(list.SaveToFile(copy));
    }
}

// The mouse moves the window of greys that were loaded with their measured values.
TEST_F(MultiIO, ADicomFileShowsTheWindowThatTheUserHasSet) {
    const TTemporarily measured(PXGlobalSettings().IOParamDefaults().DICOM_Range, pxdrSetBlackWhite);
    TPXMultiBitmap list(TestData("dicom/signed16.dcm"));
    for (const int frame : {0, 1}) {
        TPXBitmap picture;
        list.CopyToPXBitmap(frame, picture);
        picture.SetWhiteValue(picture.WhiteValue() / 2);
        list.SetImage(frame, picture);
    }
    ASSERT_TRUE(list.SaveToFile(fFolder.filePath("copy.dcm")));
    EXPECT_EQ(Shell(fFolder.path(), "dcmdump +P 0028,1051 copy.dcm | grep -o '\\[.*\\]'"), "[65536]\n");
}

TEST_F(MultiIO, PlanesOfAVolumeAndUnusualNumbersAreNotLost) {
    Shell(fFolder.path(), R"(
        convert -size 16x16 gradient: -depth 8 volume.tif && tiffset -s 32997 3 volume.tif
        convert -size 16x16 gradient: gradient: -depth 16 -define quantum:format=signed signed.tif
        convert -size 16x16 plasma: -depth 32 -define quantum:format=unsigned colors.tif
        convert -size 16x16 gradient: -depth 8 plain.tif && tiffcp plain.tif signed.tif mixed.tif)");
    for (const auto& [name, page] :
         {std::pair("volume.tif", 0), {"signed.tif", 0}, {"mixed.tif", 1}, {"colors.tif", 0}}) {
        const QString file = fFolder.filePath(name);
        const QByteArray before = ReadFile(file);
        TPXMultiBitmap list(file);
        list.Flip(page, fdVertical);
        EXPECT_THROW(list.SaveToFile(file), EPXException) << name;
        EXPECT_EQ(ReadFile(file), before) << name;
        EXPECT_TRUE(list.SaveToFile(fFolder.filePath("copy.tif"))) << name;
    }
    const QString mixed = fFolder.filePath("mixed.tif");
    TPXMultiBitmap changed(mixed);
    changed.Flip(0, fdVertical);
    EXPECT_TRUE(changed.SaveToFile(mixed)) << "the negative numbers of the other page stay";
    changed.Flip(0, fdVertical);
    EXPECT_TRUE(changed.SaveToFile(mixed)) << "again";
    TPXMultiBitmap list(mixed);
    list.MoveImage(0, 1);
    EXPECT_TRUE(list.SaveToFile(mixed));
    list.Flip(0, fdVertical);
    EXPECT_THROW(list.SaveToFile(mixed), EPXException) << "they are on the first page now";
}

// Python's tifffile writes such stacks, and ImageJ when they are large.
TEST_F(MultiIO, PlanesWithoutAPageAreNotLost) {
    Shell(fFolder.path(), R"(convert -size 16x16 xc:gray -depth 8 -compress none \
        -set comment '{"shape": [3, 16, 16], "truncated": true}' stack.tif; head -c 512 /dev/zero >> stack.tif)");
    const QString file = fFolder.filePath("stack.tif");
    const QByteArray before = ReadFile(file);
    TPXMultiBitmap list(file);
    ASSERT_EQ(list.Count(), 1);
    EXPECT_THROW(list.SaveToFile(file), EPXException);
    EXPECT_EQ(ReadFile(file), before);
    EXPECT_TRUE(list.SaveToFile(fFolder.filePath("copy.tif")));
}

TEST_F(MultiIO, ALargeFileOfOnePageKeepsItsDepth) {
    Shell(fFolder.path(), "convert -size 40x30 plasma: -depth 16 scan.tif; truncate -s 33M scan.tif");
    TPXMultiBitmap list(fFolder.filePath("scan.tif"));
    ASSERT_TRUE(list.SaveToFile(fFolder.filePath("saved.tif")));
    EXPECT_EQ(Shell(fFolder.path(), "identify -format %z saved.tif"), "16");
}

TEST_F(MultiIO, FramesOfADicomFileKeepTheirMeasuredValuesWhenOthersAreDeleted) {
    // DCMTK writes the samples of all frames into one file.
    const QString samples = "samples() { rm -rf raw; mkdir raw; dcmdump +W raw $1 >/dev/null; cat raw/*; }\n";
    Shell(fFolder.path(), QString("cp %1 plain.dcm; dcmodify -nb -i PixelSpacing='1\\2' plain.dcm; "
                                  "dcmconv +ti plain.dcm implicit.dcm; "
                                  "dcmconv +tb plain.dcm big.dcm; dcmcrle plain.dcm packed.dcm")
                              .arg(TestData("dicom/signed16.dcm")));
    for (const char* name : {"plain.dcm", "implicit.dcm", "big.dcm", "packed.dcm"})
        for (const bool onDemand : {false, true}) {
            const QString file = fFolder.filePath("scan.dcm");
            QFile::remove(file);
            QFile::copy(fFolder.filePath(name), file);
            TPXMultiBitmap list;
            ASSERT_TRUE(list.LoadFromFile(file, false, onDemand));
            list.Params(1)->DICOM_Tags().SetTagString(0x0010, 0x0010, "Roe");
            list.DeleteImage(0);
            list.Rotate(0, 90);
            list.Params(0)->FollowTurns(*TPXLentImage(list, 0)); // as in a grid
            list.Rotate(0, -90);
            ASSERT_TRUE(list.SaveToFile(file)) << name;
            EXPECT_EQ(Shell(fFolder.path(), samples + R"(
                dcmconv +te scan.dcm now.dcm 2>/dev/null || dcmdrle scan.dcm now.dcm
                samples plain.dcm >all; samples now.dcm >last
                tail -c $(stat -c %s last) all | cmp - last && dcmdump +P 0028,0008 +P 0010,0010 now.dcm |
                    grep -o '\[.*\]')"),
                      "[1]\n[Roe]\n")
                << name << onDemand;
        }
}

TEST_F(MultiIO, SlicesFromSeveralDicomFilesKeepTheirMeasuredValuesInOne) {
    // Two slices with 12 bits, each with a place and a window of its own
    Shell(fFolder.path(), QString(R"(
        mkdir raw; dcmdump +W raw %1 >/dev/null; size=$(($(cat raw/* | wc -c) / 2))
        head -c $size raw/* >a.raw; tail -c $size raw/* >b.raw; cat b.raw a.raw >both.raw
        for slice in a b; do
            cp %1 $slice.dcm; place=$((place + 5))
            dcmodify -nb -gin -mf PixelData=$slice.raw -m NumberOfFrames=1 -i RescaleIntercept=-1024 \
                -i RescaleSlope=1 -i ImagePositionPatient="0\\0\\$place" -i SliceLocation=$place \
                -i WindowCenter=$place -i WindowWidth=400 -i PixelPaddingValue=63536 $slice.dcm
            dcmcjpeg $slice.dcm $slice.jpeg.dcm; dcmcrle $slice.dcm $slice.rle.dcm
            dcmconv +ti $slice.dcm $slice.implicit.dcm
        done
        for tag in RescaleSlope=2 FrameTimeVector=0 DoseUnits=GY 6000,0040=G; do
            cp a.dcm $tag.dcm; dcmodify -nb -i $tag $tag.dcm
        done
        cp a.dcm a.same.dcm; dcmodify -nb -m RescaleSlope=1.0 a.same.dcm)")
                              .arg(TestData("dicom/grey12.dcm")));
    const auto join = [&](const QString& first, const QString& second) {
        TPixolanMIO list;
        list.LoadFromFiles(fFolder.filePath(first) + '|' + fFolder.filePath(second));
        list.SaveToFile(fFolder.filePath("joined.dcm"));
        return !list.Aborting();
    };
    for (const auto& [first, second] : {std::pair{"b.dcm", "a.dcm"},
                                        {"b.jpeg.dcm", "a.jpeg.dcm"},
                                        {"b.rle.dcm", "a.rle.dcm"},
                                        {"b.dcm", "a.same.dcm"},
                                        {"b.implicit.dcm", "a.dcm"},
                                        {"b.dcm", "a.implicit.dcm"}}) {
        ASSERT_TRUE(join(first, second));
        EXPECT_EQ(Shell(fFolder.path(), R"(
            dcmdjpeg joined.dcm plain.dcm 2>/dev/null && dcmdrle plain.dcm now.dcm; rm raw/*
            dcmdump +W raw now.dcm >/dev/null; cat raw/* | cmp - both.raw
            dcmdump +P 0028,0008 +P 0028,0120 +P 0028,1052 +P 0020,0032 +P 0020,1041 now.dcm |
                grep -oE '\[.*\]|US 63536')"),
                  "[2]\nUS 63536\n[-1024]\n")
            << first << ' ' << second;
    }
    // A program can't have all of many files open.
    const QString others = "b.dcm" + ('|' + fFolder.filePath("b.dcm")).repeated(600);
    ASSERT_TRUE(join("a.dcm", others));
    EXPECT_EQ(Shell(fFolder.path(), "dcmdump +P 0028,0008 +P 0028,0101 joined.dcm | grep -oE '602|US 12'"),
              "602\nUS 12\n");
    const QByteArray before = ReadFile(fFolder.filePath("joined.dcm"));
    for (const char* other :
         {"RescaleSlope=2.dcm", "FrameTimeVector=0.dcm", "DoseUnits=GY.dcm", "6000,0040=G.dcm", "b.rle.dcm"})
        EXPECT_THROW(join("b.dcm", other), EPXException) << other;
    EXPECT_EQ(ReadFile(fFolder.filePath("joined.dcm")), before);
    // Finished pictures have no measured values to lose.
    NumberedPicture(1).SaveToFile(fFolder.filePath("one.dcm"));
    Shell(fFolder.path(), "cp one.dcm other.dcm; dcmodify -nb -i DoseUnits=GY other.dcm");
    EXPECT_TRUE(join("one.dcm", "other.dcm"));
    Shell(fFolder.path(), "dcmodify -nb -i PixelSpacing='1\\2' other.dcm");
    EXPECT_THROW(join("one.dcm", "other.dcm"), EPXException);
    EXPECT_THROW(join("other.dcm", "one.dcm"), EPXException);
    // Each format rounds a resolution in its own way.
    Shell(fFolder.path(),
          "convert -size 40x30 plasma: -density 72 -units PixelsPerInch a.jpg; convert a.jpg a.png");
    TPixolanIO photograph;
    ASSERT_TRUE(photograph.LoadFromFile(fFolder.filePath("a.jpg"), true));
    photograph.SaveToFile(fFolder.filePath("photograph.dcm"), 0);
    EXPECT_TRUE(join("photograph.dcm", "a.jpg"));
    EXPECT_TRUE(join("a.png", "photograph.dcm"));
    Shell(fFolder.path(), "dcmodify -nb -i 6000,0040=G one.dcm");
    EXPECT_THROW(join("one.dcm", "other.dcm"), EPXException) << "its overlay would lie on both";

    Shell(fFolder.path(), "convert a.png -colorspace Gray -auto-level grey.png");
    photograph.SetNativePixelFormat(true);
    ASSERT_TRUE(photograph.LoadFromFile(fFolder.filePath("grey.png"), true));
    photograph.SaveToFile(fFolder.filePath("grey.dcm"), 0);
    Shell(fFolder.path(), R"(
        dcmodify -nb -ea WindowCenter -ea WindowWidth grey.dcm; cp grey.dcm table.dcm; cp grey.dcm unit.dcm
        dcmodify -nb -i "(0028,3000)[0].(0028,3004)=HU" table.dcm; dcmodify -nb -i RescaleType=HU unit.dcm)");
    for (const char* other : {"table.dcm", "unit.dcm"})
        EXPECT_THROW(join("grey.dcm", other), EPXException) << other << " tells measured values";
    Shell(fFolder.path(), R"(
        cp grey.dcm other.dcm
        dcmodify -nb -i PixelSpacing='0.5\0.5' grey.dcm; dcmodify -nb -i PixelSpacing='0.5002\0.5002' other.dcm)");
    EXPECT_THROW(join("grey.dcm", "other.dcm"), EPXException) << "their greys would be stretched";
    Shell(fFolder.path(), R"(
        cp photograph.dcm other.dcm; dcmodify -nb -m PixelSpacing='0.106666667\0.106666667' photograph.dcm
        dcmodify -nb -m PixelSpacing='0.10666666667\0.10666666667' other.dcm)");
    EXPECT_TRUE(join("photograph.dcm", "other.dcm")) << "a new spacing is saved with nine digits";
}

TEST_F(MultiIO, WhatIsSetForAPageBeforeItIsLoadedStays) {
    Shell(fFolder.path(), R"(
        convert -size 40x30 plasma: plasma: -depth 16 -compress None pages.tif
        convert -size 40x30 -delay 7 xc:red -delay 9 xc:blue frames.gif)");
    TPXMultiBitmap pages, frames;
    ASSERT_TRUE(pages.LoadFromFile(fFolder.filePath("pages.tif"), false, true));
    ASSERT_TRUE(frames.LoadFromFile(fFolder.filePath("frames.gif"), false, true));
    EXPECT_EQ(frames.ImageDelayTime(1), 90);
    frames.SetImageDelayTime(1, 250);
    pages.Params(1)->TIFF_Compression = ioTIFF_LZW;
    pages.Params(1)->SetDpi(150);
    pages.Params(1)->EXIF_Artist = "Ann";
    for (const bool isLoaded : {false, true}) {
        if (isLoaded) {
            EXPECT_EQ(pages.ImageWidth(1) + frames.ImageWidth(1), 80);
        }
        ASSERT_TRUE(pages.SaveToFile(fFolder.filePath("saved.tif")));
        ASSERT_TRUE(frames.SaveToFile(fFolder.filePath("saved.gif")));
        EXPECT_EQ(Shell(fFolder.path(), "identify -format '%C %z %x %[tiff:artist] %T ' saved.tif[1]; "
                                        "identify -format '%T ' saved.gif"),
                  "LZW 16 150 Ann 0 7 25 ");
    }
}

TEST_F(MultiIO, AResolutionThatWasSetEarlyIsStillThereBehindASnapshot) {
    Shell(fFolder.path(), "convert -size 40x30 plasma: plasma: -density 72 -units PixelsPerInch pages.tif");
    TPXMultiBitmap list;
    ASSERT_TRUE(list.LoadFromFile(fFolder.filePath("pages.tif"), false, true));
    list.Params(1)->SetDpi(150);
    TMemoryStream snapshot;
    list.SaveSnapshot(snapshot, {pxssoSaveIOParams});
    snapshot.SetPosition(0);
    ASSERT_TRUE(list.LoadSnapshot(snapshot));
    EXPECT_EQ(list.ImageWidth(0) + list.ImageWidth(1), 80);
    EXPECT_EQ(list.Params(0)->DpiX(), 72);
    EXPECT_EQ(list.Params(1)->DpiX(), 150);
}

TEST_F(MultiIO, APictureThatIsReplacedBeforeItIsLoadedBringsItsOwnMetadata) {
    Shell(fFolder.path(), "convert -size 40x30 xc:red a.tif; tiffset -s 315 Ann a.tif");
    TPXMultiBitmap list;
    list.InsertImage(0);
    list.SetImageFileName(0, fFolder.filePath("a.tif"));
    EXPECT_EQ(list.Params(0)->EXIF_Artist, "Ann");
    Shell(fFolder.path(), "convert -size 50x30 xc:red a.tif; tiffset -s 315 Bob a.tif");
    EXPECT_EQ(list.ImageWidth(0), 50);
    EXPECT_EQ(list.Params(0)->EXIF_Artist, "Bob");
}

TEST_F(MultiIO, AMissingFileIsOnlyAskedForItsParametersOnce) {
    const QString file = fFolder.filePath("late.tif");
    TPXMultiBitmap list;
    list.InsertImage(0);
    list.SetImageFileName(0, file);
    TFailureReasons first;
    EXPECT_EQ(list.Params(0)->EXIF_Artist, "");
    EXPECT_FALSE(first.Texts.isEmpty());
    TFailureReasons second;
    list.Params(0);
    EXPECT_TRUE(second.Texts.isEmpty());
    Shell(fFolder.path(), "convert -size 40x30 xc:red late.tif; tiffset -s 315 Ann late.tif");
    EXPECT_EQ(list.ImageWidth(0), 40);
    EXPECT_EQ(list.Params(0)->EXIF_Artist, "Ann");
}

TEST_F(MultiIO, PagesThatCanBeReadAgainMakeRoomOnAFullDisk) {
    Shell(fFolder.path(),
          "convert -size 1000x400 xc:red xc:lime xc:blue xc:red xc:lime xc:blue -type TrueColor "
          "-compress Zip pages.tif");
    TPXMultiBitmap list(fFolder.filePath("pages.tif"));
    const TFullDisk disk(3'000'000); // two or three pages
    for (int idx = 0; idx < 6; ++idx) {
        TPXBitmap page;
        list.CopyToPXBitmap(idx, page);
        EXPECT_EQ(page.Width(), 1000) << idx;
    }
}

TEST_F(MultiIO, AFullDiskIsNotCalledALackOfMemory) {
    NumberedPicture(1).SaveToFile(fFolder.filePath("a.png"));
    Shell(fFolder.path(), "convert a.png -scale 2000x2000! a.png; convert a.png a.tif");
    TPXMultiBitmap list(100, 100, 1);
    list.SetImageFileName(list.AppendImage(), fFolder.filePath("a.png"));
    TPXMultiBitmap file(fFolder.filePath("a.tif")), pages;
    pages.InsertImage(0, file); // it is read when it is needed
    TMemoryStream snapshot;
    const TFullDisk disk(2'000'000);
    const std::function<void()> changes[] = {
        [&] { pages.SaveSnapshot(snapshot, {}); }, [&] { list.AppendImage(2000, 2000); },
        [&] { list.Resample(0, 2000, 2000, rfNone); }, [&] { list.Rotate(1, 90); }};
    for (const auto& change : changes)
        try {
            change();
            ADD_FAILURE();
        } catch (const std::exception& error) {
            EXPECT_THAT(error.what(), testing::HasSubstr("No space left"));
        }
    const TFailureReasons reasons;
    EXPECT_EQ(list.ImageWidth(1), 0);
    EXPECT_THAT(reasons.Texts.join('\n').toStdString(), testing::HasSubstr("No space left"));
}

TEST_F(MultiIO, UntouchedPagesOfABigTiffAreCopied) {
    EXPECT_EQ(Shell(fFolder.path(), R"(
        convert -size 40x30 gradient: -depth 32 -define quantum:format=floating-point -evaluate multiply 7 \
            -compress Zip float.tif
        convert -size 40x30 plasma: -compress JPEG -quality 50 photo.tif
        tiffcp -8 float.tif photo.tif photo.tif pages.tif
        tiffcp -8 -B float.tif other.tif
        tiffcp -a -8 photo.tif other.tif
        tiffinfo pages.tif | grep -c 'Directory at offset')"),
              "3\n");
    for (const char* name : {"pages", "other"}) {
        TPXMultiBitmap list(fFolder.filePath(QString(name) + ".tif"));
        list.DeleteImage(list.Count() - 1);
        ASSERT_TRUE(list.SaveToFile(fFolder.filePath("saved.tif")));
        EXPECT_EQ(Shell(fFolder.path(), QString(R"(
            for page in $(seq 0 %2); do compare -metric AE %1.tif[$page] saved.tif[$page] null: 2>&1; done)")
                                            .arg(name)
                                            .arg(list.Count() - 1)),
                  QString(list.Count(), '0'));
    }
}

TEST_F(MultiIO, APageGetsTheResolutionThatReadersAssumeWhenItIsSet) {
    Shell(fFolder.path(), "convert -size 40x30 plasma: page.ppm; ppm2tiff page.ppm page.tif");
    TPXMultiBitmap list(fFolder.filePath("page.tif"));
    list.Params(0)->SetDpi(list.Params(0)->Dpi());
    ASSERT_TRUE(list.SaveToFile(fFolder.filePath("saved.tif")));
    EXPECT_EQ(Shell(fFolder.path(), "tiffinfo saved.tif | grep -c 'Resolution: 300, 300 pixels/inch'"),
              "1\n");
}

TEST_F(MultiIO, OneFileOfManyHasTheirDepthsAndColorsWhereItIsAskedTo) {
    Shell(fFolder.path(), R"(
        convert -size 40x30 gradient: -depth 16 grey.png
        convert -size 40x30 plasma: -depth 16 deep.psd
        convert -size 40x30 plasma: -colorspace CMYK inks.jpg)");
    const QStringList names = {"grey.png", "deep.psd", "inks.jpg"};
    const auto saved = [&](TPixolanMIO& io) {
        io.SaveToFile(fFolder.filePath("all.tif"));
        return Shell(fFolder.path(), "identify -format '%z %[colorspace] ' all.tif");
    };
    TPixolanMIO files, streams;
    files.NativePixelFormat = streams.NativePixelFormat = true;
    files.LoadFromFiles(fFolder.filePath(names.join("|" + fFolder.path() + "/")));
    for (const QString& name : names) {
        TFileStream file(fFolder.filePath(name), fmOpenRead);
        ASSERT_TRUE(streams.LoadFromStream(file, 0));
    }
    EXPECT_EQ(saved(files), "16 Gray 16 sRGB 8 CMYK ");
    EXPECT_EQ(saved(streams), "16 Gray 16 sRGB 8 CMYK ");
}

// The page's number in its file doesn't matter, nor what has happened to that file.
TEST_F(MultiIO, ATurnedScanKeepsItsInksAlsoBehindOthers) {
    Shell(fFolder.path(),
          "convert -size 40x30 plasma: plasma: plasma: -colorspace CMYK -depth 8 scans.tif;"
          "convert scans.tif[0] one.tif; convert scans.tif[1] '(' scans.tif[2] -orient RightTop ')' two.tif");
    TPixolanMIO io;
    io.LoadFromFiles(fFolder.filePath("one.tif") + '|' + fFolder.filePath("two.tif"));
    for (const int page : {1, 2}) {
        TPXLentImage scan(*io.PXMBitmap(), page);
        TPixolanProc(*scan).Rotate(90);
        scan.SaveChanges();
    }
    for (const char* name : {"all.tif", "two.tif", "again.tif"}) {
        io.SaveToFile(fFolder.filePath(name));
        EXPECT_EQ(Shell(fFolder.path(), QString("identify -format '%wx%h %[colorspace] ' ") + name),
                  "40x30 CMYK 30x40 CMYK 30x40 CMYK ");
        for (const QString page : {"[1]", "[2]"})
            EXPECT_EQ(Shell(fFolder.path(), "convert scans.tif" + page + " -rotate -90 turned.miff; " +
                                                "compare -metric AE turned.miff " + name + page +
                                                " null: 2>&1"),
                      "0");
    }
    // A single page gets another number in the new file.
    TPXMultiBitmap list(fFolder.filePath("one.tif"));
    ASSERT_EQ(list.AppendImage(fFolder.filePath("scans.tif"), 2), 1);
    {
        TPXLentImage scan(list, 1);
        TPixolanProc(*scan).Rotate(90);
        scan.SaveChanges();
    }
    for (const char* name : {"first.tif", "second.tif"}) {
        ASSERT_TRUE(list.SaveToFile(fFolder.filePath(name)));
        EXPECT_EQ(Shell(fFolder.path(), QString("identify -format '%[colorspace] ' ") + name), "CMYK CMYK ");
    }
}

TEST_F(MultiIO, APageThatGetsAnotherAuthorKeepsItsPixels) {
    const QString file = fFolder.filePath("pages.tif");
    for (const char* byteOrder : {"tiff:endian=lsb", "tiff:endian=msb"}) {
        QProcess::execute(
            "convert", {"-size", "40x30", "xc:red", "gradient:", "-depth", "16", "-define", byteOrder, file});
        TPXMultiBitmap list(file);
        for (const char* author : {"Bob", "Eve", ""}) {
            list.Params(1)->EXIF_Artist = author;
            ASSERT_TRUE(list.SaveToFile(file));
            TPXBitmap saved;
            TIOParams other, params;
            params.SetImageIndex(1);
            params.NativePixelFormat = true;
            ASSERT_TRUE(saved.Read(file, &params));
            EXPECT_EQ(saved.PixelFormat(), px16g) << byteOrder;
            EXPECT_EQ(params.EXIF_Artist, author) << byteOrder;
            ASSERT_TRUE(other.Read(file, ioTIFF));
            EXPECT_EQ(other.EXIF_Artist, "") << byteOrder;
        }
    }
}

// No pixel format can hold these samples.
TEST_F(MultiIO, DeepPagesOfABigEndianFileKeepTheirSamples) {
    EXPECT_EQ(Shell(fFolder.path(), R"(
        picture='-size 40x30 -seed 1 plasma:'
        convert $picture -colorspace CMYK -depth 16 cmyk.tif
        convert $picture -colorspace Lab -depth 16 lab.tif
        convert $picture -colorspace Gray -depth 32 -define quantum:format=floating-point -compress Zip \
            float.tif
        tiffcp -B -c none cmyk.tif pages.tif
        for coding in lzw:1 lzw:2 zip:2; do
            for name in cmyk lab float; do tiffcp -a -c $coding $name.tif pages.tif; done
        done
        tiffcp -a -c zip:3 float.tif pages.tif
        tiffcp -a -c packbits lab.tif pages.tif
        tiffcp -a -t -w 16 -l 16 -c lzw:2 lab.tif pages.tif
        # Different ones of the same length.
        for seed in 2 3 4; do
            convert -size 40x30 -seed $seed plasma: -depth 16 rgb.tif
            tiffcp -a -c none rgb.tif pages.tif
        done
        head -c 2 pages.tif)"),
              "MM");
    TPXMultiBitmap list(fFolder.filePath("pages.tif"));
    ASSERT_TRUE(list.SaveToFile(fFolder.filePath("saved.tif")));
    EXPECT_EQ(Shell(fFolder.path(), R"(
        for name in pages saved; do tiffcp -L -s -c none $name.tif $name-plain.tif; done
        cmp pages-plain.tif saved-plain.tif 2>&1 || true
        tiffinfo saved.tif | grep -c 'Bits/Sample: \(16\|32\)')"),
              "16\n");
}

TEST_F(MultiIO, AnAnimationRepeatsAsItDidBehindANewTitle) {
    const QString film = fFolder.filePath("film.gif");
    TPXMultiBitmap list;
    for (int number : {1, 2})
        list.Params(list.AppendImage(NumberedPicture(number)))->GIF_LoopCount = 3;
    ASSERT_TRUE(list.SaveToFile(film));
    TPXMultiBitmap frames(film);
    frames.InsertImage(0, NumberedPicture(3));
    ASSERT_TRUE(frames.SaveToFile(film));
    TIOParams saved;
    ASSERT_TRUE(saved.Read(film, ioGIF));
    EXPECT_EQ(saved.ImageCount(), 3);
    EXPECT_EQ(saved.GIF_LoopCount, 3);
}

TEST_F(MultiIO, AListIsSavedOverTheFileThatItsEntriesLoadFrom) {
    const QString file = Saved("a.tif", {1, 2, 3});
    TFakeMView view;
    ASSERT_TRUE(view.List.LoadFromFile(file, false, true));
    TPixolanMIO io;
    io.SetAttachedMView(&view);
    view.Selection = {2, 0};
    io.SaveToFile(file, true);
    EXPECT_THAT(NumbersIn(file), ElementsAre(3, 1));
    EXPECT_THAT(NumbersOf(view.List), ElementsAre(1, 2, 3));
}

TEST_F(MultiIO, ASaveThatFailsOrIsStoppedLeavesTheOldFile) {
    const QString tiff = Saved("a.tif", {7}), dicom = Saved("a.dcm", {7});
    TPixolanMIO io;
    io.SaveToFile(tiff);
    EXPECT_TRUE(io.Aborting()) << "nothing to write";

    AppendNumbered(*io.PXMBitmap(), {1, 2});
    io.PXMBitmap()->AppendImage(6, 4, px8g);
    EXPECT_THROW(io.SaveToFile(dicom), EPXException);
    io.SaveToFile(fFolder.filePath("a.jpg"));
    EXPECT_TRUE(io.Aborting());
    for (const int at : {33, 100}) {
        io.OnProgress = [&](void*, int percent) { io.SetAborting(io.Aborting() || percent == at); };
        io.SaveToFile(tiff);
        EXPECT_TRUE(io.Aborting()) << at;
        EXPECT_TRUE(io.PXMBitmap()->Modified()) << at;
        EXPECT_THAT(NumbersIn(tiff), ElementsAre(7)) << at;
    }
    EXPECT_THAT(NumbersIn(dicom), ElementsAre(7));
    EXPECT_EQ(QDir(fFolder.path()).entryList(QDir::Files | QDir::Hidden).size(), 2);
}

TEST_F(MultiIO, AMalformedPageEndsTheLoadUnlessItIsAllowed) {
    QByteArray bytes = ReadFile(Saved("a.tif", {1, 2, 3}));
    const QByteArray compressionTag("\3\1\3\0\1\0\0\0", 8);
    bytes[bytes.indexOf(compressionTag, bytes.indexOf(compressionTag) + 1) + 8] = 99;
    for (bool allowed : {false, true}) {
        TPixolanMIO io;
        io.AllowMalformedPages = allowed;
        EXPECT_EQ(io.LoadFromBuffer(bytes.constData(), bytes.size()), allowed);
        EXPECT_EQ(io.PXMBitmap()->Count(), allowed ? 3 : 1);
        EXPECT_EQ(NumbersOf(*io.PXMBitmap()).back(), allowed ? 3 : 1);
    }
}

TEST_F(MultiIO, ImagesGoBehindTheSelectedOneAndNowhereOnceTheViewIsGone) {
    const QString pages = Saved("a.tif", {4, 5}), single = fFolder.filePath("b.png");
    NumberedPicture(6).SaveToFile(single);
    QFile::rename(Saved("c.gif", {7}), fFolder.filePath("c.dat"));
    TPixolanMIO io;
    {
        TFakeMView view;
        AppendNumbered(view.List, {1, 2});
        view.Selection = {0};
        io.SetAttachedMView(&view);
        io.LoadFromFiles(pages + " | " + single + "|");
        EXPECT_FALSE(io.Aborting());
        EXPECT_FALSE(io.LoadFromFile(fFolder.filePath("c.dat")));
        EXPECT_TRUE(io.LoadFromFile(fFolder.filePath("c.dat"), true));
        EXPECT_THAT(NumbersOf(view.List), ElementsAre(1, 4, 5, 6, 7, 2));
        EXPECT_EQ(view.List.GetImageInfo(3)->BottomText, "b.png");
        EXPECT_EQ(view.PaintLocks, 0);
    }
    EXPECT_EQ(io.PXMBitmap(), nullptr);
    EXPECT_FALSE(io.LoadFromFile(pages));
    EXPECT_FALSE(io.LoadFromFile(single));
}

TEST_F(MultiIO, OfManyFilesThoseThatAreLeftOutAreNamed) {
    QStringList names;
    for (const char* name : {"cut.tif", "notes.txt", "gone.tif", "gone.gif", "gone.dcm", "gone.dcx",
                             "gone.zip", "gone.jpg", "gone.png"})
        names += fFolder.filePath(name);
    const QString good = Saved("good.tif", {1});
    Shell(fFolder.path(), "head -c 5 good.tif > cut.tif; echo hello > notes.txt");
    TPixolanMIO io;
    TFailureReasons reasons;
    io.LoadFromFiles((names + QStringList{good}).join('|'));
    EXPECT_TRUE(io.Aborting());
    EXPECT_THAT(NumbersOf(*io.PXMBitmap()), ElementsAre(1));
    ASSERT_EQ(reasons.Texts.size(), names.size()) << reasons.Texts.join('\n').toStdString();
    for (int i = 0; i < names.size(); ++i)
        EXPECT_EQ(reasons.Texts[i].count(names[i]), 1) << reasons.Texts[i].toStdString();
}

TEST_F(MultiIO, AnAddressBringsAllPagesAndLeavesNoLoginBehind) {
    TServer server({{"/a", "HTTP/1.0 200 OK\r\n\r\n" + ReadFile(Saved("a.tif", {1, 2}))}});
    TPixolanMIO io;
    ASSERT_TRUE(io.LoadFromFile(server.Url("/a").replace("//", "//me:secret@")));
    EXPECT_THAT(NumbersOf(*io.PXMBitmap()), ElementsAre(1, 2));
    EXPECT_EQ(io.Params(1)->Filename, server.Url("/a"));
    EXPECT_EQ(io.PXMBitmap()->Filename(), server.Url("/a"));
}

TEST_F(MultiIO, APostScriptFileOfSinglePagesReplacesTheOldOneWhenItIsClosed) {
    const QString file = Saved("a.ps", {1});
    TPXBitmap page(6, 4, px8g, 9);
    TPixolanIO io(page);
    io.CreatePSFile(file);
    io.ClosePSFile();
    EXPECT_TRUE(io.Aborting());
    io.CreatePSFile(file);
    io.SaveToPS();
    io.SaveToPS();
    EXPECT_FALSE(ReadFile(file).contains("%%Page: 2"));
    io.ClosePSFile();
    EXPECT_TRUE(ReadFile(file).contains("%%Page: 2"));
    EXPECT_EQ(page.PixelFormat(), px8g);
}

TEST_F(MultiIO, FramesThatAViewKeepsAreDroppedWhenTheFileChanges) {
    const QString file = Saved("a.gif", {1, 2, 3});
    TFakeView view;
    TPixolanIO io;
    io.SetAttachedPixolan(&view);
    io.GIFFrameCaching = pxfcAllFrames;
    io.AsyncMode = true;
    io.Params().SetImageIndex(2);
    EXPECT_EQ(io.LoadFromFileGIF(file), 3);
    EXPECT_EQ(view.Bitmap.Pixels(0, 0).g, 3);
    EXPECT_EQ(io.Seek(pxioSeekPrior), 1);
    io.WaitThreads(false);
    EXPECT_EQ(view.Bitmap.Pixels(0, 0).g, 2);
    EXPECT_EQ(io.LoadFromFileGIF(Saved("a.gif", {7, 8})), 2);
    EXPECT_EQ(view.Bitmap.Pixels(0, 0).g, 8);
}
