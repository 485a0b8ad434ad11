/*
 * Checks that a TIOParams object keeps its many linked values consistent. One value can be reached
 * under several names or in several units, so the tests write it through one setter and read it
 * back through another. Others fill an object with metadata, then copy or reset it and look at
 * what is left. The texts, dates, positions and paper sizes are checked with odd input too, which
 * has to give an empty value, a default or an EPXException.
 */
#include "params/io_params.h"

#include <cmath>
#include <numbers>

#include <gtest/gtest.h>

#include "bitmap/metadata/dicom_tags.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/containers/dictionary.h"
#include "foundation/definitions/errors.h"
#include "foundation/pxsettings.h"

using namespace pixolan;

TEST(IOParams, ResolutionAndExifKeepInStep) {
    const int byDefault = PXGlobalSettings().DefaultDpiX();
    TIOParams params;
    EXPECT_EQ(params.DpiX(), byDefault);
    // A resolution of 1 is treated as no resolution at all, so the default is still reported.
    params.SetDpiX(1);
    EXPECT_EQ(params.DpiX(), byDefault);
    params.SetDpiX(150);
    EXPECT_EQ(params.EXIF_XResolution(), 150.0);
    // The vertical resolution is independent: setting the horizontal one leaves it at the default.
    EXPECT_EQ(params.DpiY(), byDefault);

    // Resetting the EXIF fields keeps the resolution, and a check copies it back to them.
    params.ResetEXIF();
    EXPECT_EQ(params.EXIF_XResolution(), 0);
    params.UpdateDpi(dpiCheckValidity);
    EXPECT_EQ(params.DpiX(), 150);
    EXPECT_EQ(params.EXIF_XResolution(), 150.0);

    // The text needs the form "1/number". The EXIF field keeps the fraction 72.5 while the
    // whole-number resolution becomes 72, and "300" without "1/" is refused.
    params.SetEXIF_XResolution2("1/72.5 inch");
    EXPECT_EQ(params.EXIF_XResolution(), 72.5);
    EXPECT_EQ(params.DpiX(), 72);
    EXPECT_THROW(params.SetEXIF_XResolution2("300"), EPXException);
    // Neither value fits an int, so both have to be sorted out before the conversion, and the
    // default takes their place.
    params.UpdateDpi(1e300, NAN);
    EXPECT_EQ(params.DpiX(), byDefault);
}

TEST(IOParams, OneValueUnderSeveralNames) {
    TIOParams params;
    params.SetImageIndex(3);
    // Each of the four names has to give 3, which makes 12.
    EXPECT_EQ(params.TIFF_ImageIndex() + params.GIF_ImageIndex() + params.ICO_ImageIndex() +
                  params.CUR_ImageIndex(),
              12);
    params.SetGIF_ImageCount(5);
    EXPECT_EQ(params.ImageCount(), 5);
    // The quality is a fraction here, and the formats keep it as a percentage: 0.9 becomes 90 for
    // both.
    params.SetImageQuality(0.9);
    EXPECT_EQ(params.JPEG_Quality, 90);
    EXPECT_EQ(params.TIFF_JPEGQuality, 90);
    params.SetEXIF_Orientation(6);
    EXPECT_EQ(params.TIFF_Orientation(), 6);
    // The file type has to be set first, because it decides which delay field is used. GIF counts
    // in hundredths of a second, so 95 milliseconds become 9 units and are read back as 90.
    params.FileType = ioGIF;
    params.SetImageDelayTime(95);
    EXPECT_EQ(params.ImageDelayTime(), 90);
}

TEST(IOParams, PrepareForADisplay) {
    TIOParams params;
    params.OptimizeLoadingParams(100, 100, true);
    EXPECT_TRUE(params.GetThumbnail() && params.RAW_HalfSize && params.AutoScaleImport);
    EXPECT_EQ(params.J2000_Reduce, -1);
    // A size of 0 by 0 has to undo the earlier call, or a later full load would still give a
    // reduced picture.
    params.OptimizeLoadingParams(0, 0, true);
    EXPECT_FALSE(params.GetThumbnail() || params.AutoScaleImport);
    EXPECT_EQ(params.J2000_Reduce, 0);
}

TEST(IOParams, CopiesOwnWhatTheyHold) {
    TIOParams copy;
    {
        // The source is destroyed at the end of this block, before the copy is examined. A pointer
        // that was only shared would dangle by then.
        TIOParams source;
        const TRGB map[] = {{1, 2, 3}, {4, 5, 6}};
        source.InitColorMap(2, map);
        source.JPEG_MarkerList().AddMarker(0xFE, "comment");
        source.Dict().Insert("key", "value");
        // The XMP text is JSON here, and it is read back below as the dictionary "XMP" inside
        // Dict().
        source.SetXMP_Info(R"({"a": "b"})");
        source.SetEXIF_ExposureTime(0.004);
        source.SetEXIF_Bitmap(std::make_unique<TPXBitmap>(2, 1, px24RGB, 0));
        source.GIF_Comments = QStringList{"hello"};
        source.MEDIAFILE_FrameDelayTime = 40;
        copy.Assign(source);
    }
    ASSERT_EQ(copy.ColorMapCount(), 2);
    EXPECT_EQ(copy.ColorMap()[1], (TRGB{4, 5, 6}));
    EXPECT_EQ(copy.JPEG_MarkerList().GetMarkerData(0), "comment");
    EXPECT_EQ(copy.Dict().GetString("key"), "value");
    EXPECT_EQ(copy.Dict().GetDictionary("XMP").GetString("a"), "b");
    EXPECT_EQ(copy.EXIF_ExposureTime(), 0.004);
    // Only the field that was set is listed; 0x829A is the EXIF tag of the exposure time.
    EXPECT_EQ(copy.EXIF_Tags(), std::vector<uint16_t>{0x829A});
    EXPECT_EQ(copy.EXIF_Bitmap()->Width(), 2);
    EXPECT_EQ(copy.GIF_Comments, QStringList{"hello"});
    EXPECT_EQ(copy.MEDIAFILE_FrameDelayTime, 40);

    // An empty text removes the XMP entry instead of storing an empty one.
    copy.SetXMP_Info({});
    EXPECT_TRUE(copy.Dict().GetDictionary("XMP").IsEmpty());
    copy.SetDefaultParams();
    EXPECT_EQ(copy.ColorMapCount(), 0);
    EXPECT_EQ(copy.EXIF_Bitmap(), nullptr);
    EXPECT_TRUE(copy.ContainsInfo().IsEmpty());
}

TEST(IOParams, MetadataGoByKind) {
    TIOParams params;
    // Fills one example of each kind anew, since the resets below remove them. The length of 9 is
    // given because the data has two zero bytes in it, where a plain C string would end after
    // "Exif".
    auto fill = [&] {
        params.JPEG_MarkerList().Clear();
        params.JPEG_MarkerList().AddMarker(0xE1, QByteArray("Exif\0\0one", 9));
        params.JPEG_MarkerList().AddMarker(0xE1, QByteArray("Exif\0\0two", 9));
        params.JPEG_MarkerList().AddMarker(0xE2, "profile");
        params.WriteIPTCField(2, 5, "title");
        params.SetXMP_Info("<x/>");
        params.TIFF_PageName = "page";
        params.SVG_Title = "logo";
    };
    fill();
    EXPECT_EQ(params.ContainsInfo(), (TPXMetaInfoItems{pxrJPEGMarkers, pxrIPTC, pxrXMP, pxrOtherTextMeta}));
    params.ResetInfo({pxrJPEGMarkers});
    ASSERT_EQ(params.JPEG_MarkerList().Count(), 1);
    EXPECT_EQ(params.JPEG_MarkerList().GetMarkerType(0), 0xE2) << "chunks of the colour profile stay";
    fill();
    // Only the first Exif marker belongs to the EXIF fields, so the second one moves up to index
    // 0.
    params.ResetEXIF();
    EXPECT_EQ(params.JPEG_MarkerList().GetMarkerData(0), QByteArray("Exif\0\0two", 9));
    // An empty set stands for all kinds, not for none.
    params.ResetInfo({});
    EXPECT_TRUE(params.ContainsInfo().IsEmpty());
    EXPECT_EQ(params.SVG_Title, "");
}

TEST(IOParams, ThumbnailOfTheOwnersPicture) {
    TPXBitmap picture(40, 20, px24RGB, 0x80);
    TIOParams params(&picture);
    EXPECT_EQ(params.Width, 40);
    // The thumbnail keeps the proportions of the picture: 40 by 20 fitted into 10 by 10 gives 10
    // by 5.
    params.UpdateEXIFThumbnail(10, 10, rfNone, true);
    ASSERT_NE(params.EXIF_Bitmap(), nullptr);
    EXPECT_EQ(params.EXIF_Bitmap()->Width(), 10);
    EXPECT_EQ(params.EXIF_Bitmap()->Height(), 5);
}

TEST(IOParams, IptcFields) {
    TIOParams params;
    // Field 2:25 holds keywords, one entry each. The text is split at its commas, blanks around
    // the words are cut and the empty piece after the last comma is dropped, which leaves 3
    // entries. Reading joins them with a comma and a blank.
    params.WriteIPTCField(2, 25, "red, green ,blue,");
    EXPECT_EQ(params.IPTC_Info().Count(), 3);
    EXPECT_EQ(params.ReadIPTCField(2, 25), "red, green, blue");
    params.SetIPTC_Photoshop(5, "first");
    // A second value replaces the first, and an empty one below removes the entry, so that the
    // count returns to the 3 keywords.
    params.SetIPTC_Photoshop(5, "second");
    EXPECT_EQ(params.IPTC_Photoshop(5), "second");
    params.SetIPTC_Photoshop(5, "");
    EXPECT_EQ(params.IPTC_Info().Count(), 3);
}

TEST(IOParams, ExifTexts) {
    TIOParams params;
    // Pairs of setter and getter with the text that goes in and the text that has to come out. The
    // pointers belong to TIOExifFields because the members are declared in that base class.
    struct {
        QString (TIOExifFields::*read)() const;
        void (TIOExifFields::*write)(const QString&);
        const char* written;
        const char* read_;
    } cases[] = {
        {&TIOParams::EXIF_ExposureTime2, &TIOParams::SetEXIF_ExposureTime2, "1/250 Second", "1/250"},
        {&TIOParams::EXIF_ExposureTime2, &TIOParams::SetEXIF_ExposureTime2, "30 seconds", "30"},
        {&TIOParams::EXIF_FNumber2, &TIOParams::SetEXIF_FNumber2, "F/2.8", "f/2.8"},
        {&TIOParams::EXIF_FNumber2, &TIOParams::SetEXIF_FNumber2, "none", ""},
        {&TIOParams::EXIF_ShutterSpeedValue2, &TIOParams::SetEXIF_ShutterSpeedValue2, "1/250", "1/250"},
        {&TIOParams::EXIF_ShutterSpeedValue2, &TIOParams::SetEXIF_ShutterSpeedValue2, "4 seconds", "4"},
        {&TIOParams::EXIF_ApertureValue2, &TIOParams::SetEXIF_ApertureValue2, "F/2.8", "f/2.8"},
        {&TIOParams::EXIF_MaxApertureValue2, &TIOParams::SetEXIF_MaxApertureValue2, "5.6", "f/5.6"},
    };
    // All cases write to the same object, so "none" also shows that an f-number set just before is
    // cleared.
    for (auto& test : cases) {
        (params.*test.write)(test.written);
        EXPECT_EQ((params.*test.read)(), test.read_) << test.written;
    }
    // The aperture value is a logarithm: the f-number is 2 to the power of 3 / 2 = 2.83, shown as
    // 2.8.
    params.SetEXIF_ApertureValue(3);
    EXPECT_EQ(params.EXIF_ApertureValue2(), "f/2.8");
    // The shutter speed is stored as a logarithm as well, and 0 has none.
    EXPECT_THROW(params.SetEXIF_ShutterSpeedValue2("0"), EPXException);
    EXPECT_THROW(params.SetEXIF_ExposureTime2("long"), EPXException);

    // A negative time is put in on purpose: after the reset it must not show up in any of the
    // texts.
    params.SetEXIF_ExposureTime(-1);
    params.ResetEXIF();
    EXPECT_EQ(params.EXIF_ExposureTime2() + params.EXIF_FNumber2() + params.EXIF_ShutterSpeedValue2() +
                  params.EXIF_ApertureValue2() + params.EXIF_MaxApertureValue2() + params.EXIF_XResolution2(),
              "");
}

TEST(IOParams, PositionsAndDates) {
    TIOParams params;
    // A sign becomes a letter and the fraction becomes minutes: -33.5 is 33 degrees and 30 minutes
    // south. The version of the GPS data is filled in along with it, and the longitude stays
    // empty.
    params.SetEXIF_GPSLatitude(-33.5);
    EXPECT_EQ(params.EXIF_GPSLatitudeRef, "S");
    EXPECT_EQ(params.EXIF_GPSLatitudeMinutes, 30);
    EXPECT_EQ(params.EXIF_GPSVersionID, "2.2.0.0");
    EXPECT_EQ(params.EXIF_GPSLatitude(), -33.5);
    EXPECT_EQ(params.EXIF_GPSLongitude_Str(), "");
    params.EXIF_GPSLongitudeDegrees = 10;
    // 75 minutes are one degree too many, so 10 degrees and 75 minutes become 11 degrees and 15
    // minutes. The missing letter is filled in as well.
    params.EXIF_GPSLongitudeMinutes = 75;
    params.AdjustGPSCoordinates();
    EXPECT_EQ(params.EXIF_GPSLongitudeDegrees, 11);
    EXPECT_NEAR(params.EXIF_GPSLongitudeMinutes, 15, 1e-9);
    EXPECT_EQ(params.EXIF_GPSLongitudeRef, "E");

    params.EXIF_DateTime = "2020:02:29 12:00:00";
    // Dates are days since 30 December 1899, with the time as a fraction: 43890 is 29 February
    // 2020 and .5 is noon.
    EXPECT_EQ(params.EXIF_DateTime2(), 43890.5);
    params.SetEXIF_DateTimeOriginal2(43890.5);
    EXPECT_EQ(params.EXIF_DateTimeOriginal, "2020:02:29 12:00:00");
    for (const char* none : {"", "   ", "0000:00:00 00:00:00", "2020:13:01 00:00:00", "2020:02:29 ab:cd:ef"})
        EXPECT_EQ(ExifStrToDateTime(none), 0) << none;
    // 0 means no date in both directions.
    EXPECT_EQ(DateTimeToExifStr(0), "");
    // This hour was skipped when daylight saving time began.
    qputenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3");
    // The clocks went from 2:00 to 3:00 that night, so a detour through local time would turn 2:30
    // into another hour. The zone is set by hand to make the test independent of the machine.
    EXPECT_EQ(DateTimeToExifStr(ExifStrToDateTime("2021:03:28 02:30:00")), "2021:03:28 02:30:00");
    qunsetenv("TZ");

    // The white point has two values, so index 2 is the first one out of range.
    EXPECT_THROW(params.EXIF_WhitePoint[2], EPXException);
}

TEST(IOParams, PaperSizes) {
    TIOParams params;
    // A4 is 595 by 842 points, and it is recognised on its side as well. A new size keeps the
    // layout: A5 is 421 by 595, so its width in landscape is 595 until portrait is set.
    params.PDF_PaperWidth = 842;
    params.PDF_PaperHeight = 595;
    EXPECT_EQ(params.PDF_PaperSize(), pxpA4);
    params.SetPDF_PaperSize(pxpA5);
    EXPECT_EQ(params.PDF_PaperWidth, 595);
    params.SetPDF_PaperLayout(pxlPortrait);
    EXPECT_EQ(params.PDF_PaperWidth, 421);

    // Both orientations are separate paper sizes, so the layout never changes.
    params.SetPDF_PaperSize(pxpLedger);
    params.SetPDF_PaperLayout(pxlLandscape);
    EXPECT_EQ(params.PDF_PaperWidth, 1224);
    EXPECT_EQ(params.PDF_PaperLayout(), pxlPortrait);
    EXPECT_EQ(params.PDF_PaperSize(), pxpLedger);
    params.SetPDF_PaperSize(pxpAuto);
    EXPECT_EQ(params.PDF_PaperSize(), pxpAuto);
    // Without a size the answer is unknown, which is not the same as the automatic size set above.
    params.PS_PaperWidth = params.PS_PaperHeight = 0;
    EXPECT_EQ(params.PS_PaperSize(), pxpUnknown);
}

TEST(IOParams, DicomValuesLiveInTheTags) {
    TIOParams params;
    // The compression has no field of its own: it is written as the transfer syntax in tag
    // (0002,0010) and read back from there. That tag alone doesn't count as DICOM metadata.
    params.SetDICOM_Compression(pxdcRLE);
    EXPECT_EQ(params.DICOM_Tags().GetTagString(0x0002, 0x0010), "1.2.840.10008.1.2.5");
    EXPECT_FALSE(params.ContainsInfo().Has(pxrDicomTags));
    params.DICOM_Tags().SetTagString(0x0002, 0x0010, "1.2.840.10008.1.2.4.50");
    // The tag holds a rate of 25 frames per second, and the frame time is derived from it: 1000 /
    // 25 = 40 milliseconds.
    params.DICOM_Tags().SetTagString(0x0018, 0x0040, "25");

    TIOParams copy;
    copy.Assign(params);
    // The reset comes after the copy, so it also shows that the two don't share their tags.
    params.ResetInfo({pxrDicomTags});
    EXPECT_EQ(params.DICOM_FrameTime(), 0);
    EXPECT_EQ(copy.DICOM_Compression(), pxdcJPEG);
    EXPECT_EQ(copy.DICOM_FrameTime(), 40);
    // Once a time is set it wins over the rate of 25, and neither 0 nor a fraction may be lost.
    for (double time : {200.0, 0.0, 12.5}) {
        copy.SetDICOM_FrameTime(time);
        EXPECT_EQ(copy.DICOM_FrameTime(), time);
    }
}
