// Compares the pictures in tests/data/<format>/ with the references beside them, which other programs have
// made. The reference of `name.tif` is `name.tif.png`, that of its page 2 (counted from 0) is
// `name.tif.2.png`. Files in tests/data/<format>/bad/ must give an error or a partial picture, which may have
// a reference as well. Files in refused/ must give an error quickly. The files in blank/ are large, valid and
// nearly without data.
#include <functional>

#include <QDirIterator>
#include <QFile>
#include <QImage>
#include <QLoggingCategory>
#include <QRegularExpression>

#include <gtest/gtest.h>

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/bmp.h"
#include "codecs/bmp/icon.h"
#include "codecs/bridges/webp.h"
#include "codecs/camera_raw/camera_raw.h"
#include "codecs/dicom/dicom.h"
#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg2000/jpeg2000.h"
#include "codecs/png/png.h"
#include "codecs/psd/psd.h"
#include "codecs/simple/pcx.h"
#include "codecs/simple/pnm.h"
#include "codecs/simple/tga.h"
#include "codecs/simple/wbmp.h"
#include "codecs/tiff/tiff.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "layers/pxxLayers.h"
#include "params/io_params.h"
#include "platform/files/streams.h"
#include "support/processor_time.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// The atomic member makes this type neither copyable nor movable, so a test creates it in place
// and hands it on by reference. It must outlive the progress record that is tied to Aborting.
struct TDecoded {
    TPXBitmap Bitmap;
    // Stays null for the formats whose row below does not pass it to the reader. Their alpha, if
    // there is some, is in the bitmap's own channel.
    std::unique_ptr<TPXMask> Alpha;
    // The tests read this after decoding: true means that the reader gave up or met an error.
    std::atomic<bool> Aborting = false;
};

struct TFormat {
    const char* Folder;
    // Applies to each channel separately, alpha included. With 2, a level of 12 passes for a
    // wanted 10 and 13 does not.
    int Tolerance; // in levels
    std::function<void(TStream&, TIOParams&, TProgressRec&, TDecoded&)> Read;
};

// A row here puts a format through all four tests below. Its folder must hold at least one picture
// with a reference, or the comparison test fails.
const TFormat Formats[] = {
    {"bmp", 0,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         BmpReadStream(stream, &result.Bitmap, params, progress, &result.Alpha);
     }},
    {"camera_raw", 0,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         CameraRawReadStream(stream, &result.Bitmap, params, progress);
     }},
    {"cur", 0,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         CurReadStream(stream, &result.Bitmap, params, progress, &result.Alpha);
     }},
    {"dicom", 1,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         DicomReadStream(stream, &result.Bitmap, params, progress);
     }},
    {"dcx", 0,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         DcxReadPage(stream, &result.Bitmap, params, progress);
     }},
    {"gif", 0,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         int frames = 0;
         GifReadStream(stream, &result.Bitmap, params, progress, frames, &result.Alpha);
     }},
    {"ico", 0,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         IcoReadStream(stream, &result.Bitmap, params, progress, &result.Alpha);
     }},
    {"jpeg", 2,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         JpegReadStream(stream, &result.Bitmap, params, progress);
     }},
    {"jpeg2000", 1,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         J2kReadStream(stream, &result.Bitmap, params, progress);
     }},
    {"pcx", 0,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         PcxReadStream(stream, &result.Bitmap, params, progress, stream.Size());
     }},
    {"png", 0,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         PngReadStream(stream, &result.Bitmap, params, progress);
     }},
    {"pnm", 1,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         PxmReadStream(stream, &result.Bitmap, params, progress);
     }},
    {"psd", 2,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         // Takes two steps: reading fills the layers, and the picture is then completed from them.
         // The order cannot be swapped, and both steps report to the same progress record.
         TPsdLayers layers;
         PsdReadStream(stream, &result.Bitmap, params, progress, &layers, false);
         RunCodec(progress, [&] {
             CompletePsdPicture(result.Bitmap, {params.Width, params.Height}, layers);
         });
     }},
    {"tga", 0,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         TgaReadStream(stream, &result.Bitmap, params, progress, &result.Alpha);
     }},
    {"wbmp", 0,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         WbmpReadStream(stream, &result.Bitmap, params, progress);
     }},
    {"tiff", 1,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         int pages = 0;
         TiffReadStream(stream, &result.Bitmap, params, progress, pages, &result.Alpha);
     }},
    {"webp", 0,
     [](TStream& stream, TIOParams& params, TProgressRec& progress, TDecoded& result) {
         WebPReadStream(stream, &result.Bitmap, params, progress);
     }},
};

// A file with several pages has one entry per reference, so the same FileName may occur more than
// once.
struct TPicture {
    QString FileName;
    int Page;
    QString Reference;
};

// Goes from the references to the pictures, not the other way round, so a picture without a
// reference is not compared. Subdirectories are searched too, which brings in the partial pictures
// of bad/.
std::vector<TPicture> FindPictures(const TFormat& format) {
    static const QRegularExpression pageNumber("\\.(\\d+)$");
    std::vector<TPicture> pictures;
    QDirIterator references(TestData(format.Folder), {"*.png"}, QDir::Files, QDirIterator::Subdirectories);
    while (references.hasNext()) {
        const QString reference = references.next();
        // Cuts off ".png", so `name.tif.2.png` becomes `name.tif.2`.
        QString fileName = reference.chopped(4);
        int page = 0;
        // A number at the end is a page only if no file has the full name. For `name.tif.2`
        // without such a file, the page is 2 and the match, dot included, is cut off to leave
        // `name.tif`. A picture really called `scan.2` keeps its name and page 0.
        if (auto match = pageNumber.match(fileName); match.hasMatch() && !QFile::exists(fileName)) {
            page = match.captured(1).toInt();
            fileName.chop(match.capturedLength());
        }
        if (QFile::exists(fileName))
            pictures.push_back({fileName, page, reference});
    }
    return pictures;
}

// Decodes one page from a file. Nothing is returned: the pixels and the failure flag are both left
// in `result`, which should be fresh, as a flag set by an earlier read would look like a new
// failure.
void Read(const TFormat& format, const QString& fileName, int page, TDecoded& result, bool isNative = false) {
    TFileStream stream(fileName, fmOpenRead);
    TIOParams params;
    params.SetImageIndex(page);
    params.NativePixelFormat = isNative;
    TProgressRec progress = InitProgressRecNoEvent(result.Aborting, true);
    format.Read(stream, params, progress, result);
}

// A separate mask goes before the bitmap's own channel, and a picture with neither counts as
// opaque.
int AlphaAt(TDecoded& decoded, int x, int y) {
    if (decoded.Alpha)
        return decoded.Alpha->GetPixel(x, y);
    return decoded.Bitmap.HasAlphaChannel() ? *(decoded.Bitmap.AlphaChannel()->Scanline(y) + x) : 255;
}

// Describes the first pixel whose visible colour or alpha differs by more than `tolerance`. The text is empty
// if there is none.
QString Difference(TDecoded& decoded, const QImage& reference, int tolerance) {
    // This converts the caller's bitmap for good, so whoever needs its original pixel format must
    // look at it before calling.
    decoded.Bitmap.SetPixelFormat(px24RGB);
    // A reference that Qt cannot load is 0 x 0, so it shows up here as a difference from a decoded
    // picture that has pixels.
    if (decoded.Bitmap.Width() != reference.width() || decoded.Bitmap.Height() != reference.height())
        return QString("%1 x %2 pixels").arg(decoded.Bitmap.Width()).arg(decoded.Bitmap.Height());
    for (int y = 0; y < reference.height(); ++y)
        for (int x = 0; x < reference.width(); ++x) {
            const QRgb wanted = reference.pixel(x, y);
            const TRGB found = decoded.Bitmap.Row<TRGB>(y)[x];
            const int alpha = AlphaAt(decoded, x, y);
            const int worst = std::max({std::abs(qRed(wanted) - found.r), std::abs(qGreen(wanted) - found.g),
                                        std::abs(qBlue(wanted) - found.b)});
            // Colour is ignored where the decoded alpha is 0, since nobody can see it, but alpha
            // itself is compared everywhere. With a tolerance of 1, a found alpha of 0 passes for
            // a wanted 1, whatever the colours are.
            if (std::abs(qAlpha(wanted) - alpha) > tolerance || (alpha > 0 && worst > tolerance))
                return QString("(%1, %2) is %3 %4 %5 %6, not %7 %8 %9 %10")
                    .arg(x)
                    .arg(y)
                    .arg(found.r)
                    .arg(found.g)
                    .arg(found.b)
                    .arg(alpha)
                    .arg(qRed(wanted))
                    .arg(qGreen(wanted))
                    .arg(qBlue(wanted))
                    .arg(qAlpha(wanted));
        }
    return {};
}

}

class Pictures : public testing::Test {
protected:
    void SetUp() override {
        // The references were made without the profile of a press.
        PXGlobalSettings().SetUseCMYKProfile(false);
        // Mutes the log of the codecs while a test runs; TearDown clears the rule again.
        QLoggingCategory::setFilterRules("pixolan.codecs=false");
    }
    void TearDown() override { QLoggingCategory::setFilterRules({}); }
};

// Reads each page twice, with and without its native pixel format. Both results must look like the
// same reference.
TEST_F(Pictures, LookLikeTheirReferences) {
    for (const TFormat& format : Formats) {
        const std::vector<TPicture> pictures = FindPictures(format);
        // Without this, a missing or empty folder would pass, as the loop below would have nothing
        // to compare.
        EXPECT_FALSE(pictures.empty()) << format.Folder;
        for (const TPicture& picture : pictures)
            for (bool isNative : {false, true}) {
                SCOPED_TRACE(isNative ? "in its own pixel format" : "in 24 bits");
                TDecoded decoded;
                Read(format, picture.FileName, picture.Page, decoded, isNative);
                // A file from bad/ that has a reference must do both: report the failure and still
                // deliver the partial picture. Other files must not report one.
                EXPECT_EQ(decoded.Aborting, picture.FileName.contains("/bad/"))
                    << qPrintable(picture.Reference);
                // A BMP that is kept in 1 bit per pixel is black and white, whatever its palette says.
                if (isNative && decoded.Bitmap.PixelFormat() == px1g && picture.FileName.endsWith(".bmp"))
                    continue;
                const QString difference = Difference(decoded, QImage(picture.Reference), format.Tolerance);
                EXPECT_TRUE(difference.isEmpty())
                    << qPrintable(picture.Reference) << ": " << qPrintable(difference);
            }
    }
}

TEST_F(Pictures, SurviveBadFiles) {
    for (const TFormat& format : Formats) {
        // References in bad/ are files as well, so they also go through the reader of this format.
        // A format without such a folder is passed over.
        QDirIterator files(TestData(QString(format.Folder) + "/bad"), QDir::Files);
        while (files.hasNext()) {
            const QString fileName = files.next();
            TDecoded decoded;
            Read(format, fileName, 0, decoded);
            // Fails when a reader claims success but leaves an empty bitmap. A partial picture
            // with or without an error is accepted.
            EXPECT_TRUE(decoded.Aborting || !decoded.Bitmap.IsEmpty()) << qPrintable(fileName);
        }
    }
}

// Both folders share one loop: files in blank/ must be read without an error, and those in
// refused/ must fail.
TEST_F(Pictures, AreJudgedByWhatTheirCodingCanHold) {
    for (const TFormat& format : Formats)
        for (bool isValid : {true, false}) {
            QDirIterator files(TestData(QString(format.Folder) + (isValid ? "/blank" : "/refused")),
                               QDir::Files);
            while (files.hasNext()) {
                const QString fileName = files.next();
                TDecoded decoded;
                // Created right before the reading, so that finding the files is not counted.
                const TProcessorTime taken;
                Read(format, fileName, 0, decoded);
                // The two flags must be opposite: a valid file wants Aborting false, a refused one
                // wants it true.
                EXPECT_NE(decoded.Aborting, isValid) << qPrintable(fileName);
                // The limit of 2 seconds holds for refused files alone, as valid large ones may
                // take longer.
                EXPECT_TRUE(isValid || taken.Seconds() < 2) << qPrintable(fileName);
            }
        }
}

// Reading must end however a file is cut off or damaged. Run this test with the address sanitizer as well.
TEST_F(Pictures, SurviveDamage) {
    // The fixed seed makes the damage repeatable, but one sequence runs through all formats and
    // files. Adding a picture therefore changes the damage done to those after it.
    unsigned random = 1;
    auto next = [&](qsizetype below) {
        // The low bits of such a generator repeat after a few steps, so the lowest 8 are dropped.
        // The result is from 0 to below - 1, and the maximum with 1 avoids a division by zero when
        // `below` is 0.
        random = random * 1103515245 + 12345;
        return qsizetype(random >> 8) % std::max<qsizetype>(below, 1);
    };
    for (const TFormat& format : Formats)
        for (const TPicture& picture : FindPictures(format)) {
            const QByteArray whole = TFileStream(picture.FileName, fmOpenRead).ReadBytes(INT64_MAX);
            for (int i = 0; i < 30; ++i) {
                // Cuts the file off, damages its headers, or damages it anywhere.
                QByteArray damaged = whole;
                // The new length is below the old one, so a file that is not empty loses at least
                // its last byte.
                if (i % 3 == 0)
                    damaged.truncate(next(damaged.size()));
                // Headers are taken to be within the first 400 bytes, or in the whole file if it
                // is shorter.
                const qsizetype range = i % 3 == 1 ? std::min<qsizetype>(whole.size(), 400) : whole.size();
                // Files that were cut off skip this loop. The others get four writes, which may
                // hit the same byte twice or write the value it had.
                for (int flip = 0; i % 3 > 0 && flip < 4; ++flip)
                    damaged[next(range)] = char(next(256));
                TMemoryStream stream(damaged);
                TDecoded decoded;
                TIOParams params;
                params.SetImageIndex(picture.Page);
                // Parity and the remainder by 3 are independent, so each of the three kinds of
                // damage is tried five times with the native format and five times without.
                params.NativePixelFormat = i % 2;
                TProgressRec progress = InitProgressRecNoEvent(decoded.Aborting, true);
                // Nothing is expected of the result, since damaged data may still be valid. The
                // test passes if the call comes back.
                format.Read(stream, params, progress, decoded);
            }
        }
}
