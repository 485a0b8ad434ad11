// JPEG files, and the JPEG data inside TIFF, PSD, DICOM and camera files.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include <QByteArray>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXIPTCInfoList;
class TStream;
struct TBesideEXIF;
struct TJpegTransformOptions;
struct TProgressRec;

void JpegReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
void JpegWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

// Otherwise the resolution stands in the EXIF data alone: a microscope's is more than the header holds, and
// files whose colours are stored as red, green and blue have none.
bool JpegHeaderTellsDpi(const TIOParams& params);

// How CMYK samples are stored: inverted in JPEG files, as they are inside TIFF files.
enum TJpegInk : uint8_t { jiInverted, jiPlain };
void JpegWriteStreamEx(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                       TJpegInk inkForm);

// 1, 2, 4 or 8: what `JPEG_Scale` asks for a picture of the parameters' original size.
int JpegScaleDivisor(const TIOParams& params);

// How a part of another format wants its JPEG data decoded.
struct TJpegReadOptions {
    bool NativePixelFormat = false; // grey as px8g and CMYK as pxCMYK, else px24RGB
    int LongestSide = 0;            // a larger picture is refused; 0: any size
    bool ReadICC = false;
    bool FinishCMS = false; // drop the profile's markers after a colour-managed decode
    bool ReadMetadata = false;
    bool RawYCbCr = false;       // the samples are red, green, blue, although the data says YCbCr
    bool WhateverEngine = false; // also when the settings have switched JPEG off
    bool MakesThumbnail = true;  // a small picture stands in for a thumbnail that is wanted and missing
};
// Returns the number of rows that were read.
int JpegReadStreamEx(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                     const TJpegReadOptions& options);

// The first FF D8 FF at the position or up to 149 bytes behind it, -1 when there is none.
int64_t FindJpegStart(TStream& stream);
// Bytes up to and including the end marker.
int64_t GetJpegStreamLength(TStream& stream);

// What three components are when the datastream doesn't tell: usually YCbCr.
enum TJpegColors : uint8_t { jcAsUsual, jcRGBUnlessMarked };

// Frames of medical images, which may also be lossless. Samples of more than 8 bits stay unscaled in px16g
// and px48RGB. The result is the number of rows that were read.
int Jpeg8ReadStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, bool nativePixelFormat,
                    TProgressRec& progress, TJpegColors colors = jcAsUsual);
int Jpeg12ReadStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, bool nativePixelFormat,
                     TProgressRec& progress, TJpegColors colors = jcAsUsual);

// ---- Changes without decoding ----

// The stream gets what there is of the result also when it fails. io/editing/jpeg_transforms.h has more.
bool TransformJpegCoefficients(TStream& input, TStream& output, const TJpegTransformOptions& options,
                               TProgressRec& progress);
// They copy the file with the segment replaced. False, and nothing written, for a file that is damaged or has
// no place for it, and for data that no segment holds. Input and output may be one stream.
bool InjectIPTCIntoJpeg(TStream& input, TStream& output, const TPXIPTCInfoList& iptc, TProgressRec& progress);
bool InjectEXIFIntoJpeg(TStream& input, TStream& output, TIOParams& params, TProgressRec& progress);
bool InjectXMPIntoJpeg(TStream& input, TStream& output, const TIOParams& params, TProgressRec& progress);
bool InjectMetadataIntoJpeg(TStream& input, TStream& output, TIOParams& params, const TBesideEXIF& beside,
                            TProgressRec& progress);
// The same with all that another file says of its picture, which is to be one in the same colors.
bool ReplaceJpegHeader(TStream& input, TStream& output, const QByteArray& other, TProgressRec& progress);
// The one that image editors keep beside that of the EXIF data.
bool DropEditorsThumbnail(TStream& input, TStream& output, TProgressRec& progress);
// Those in markers of their own.
bool DropPreviews(TStream& input, TStream& output, TProgressRec& progress);

// The changed picture with all that follows the original in its file: films, and further pictures, whose
// index goes along. `change` gets each of these, and returns what takes its place; that can't be longer.
QByteArray WithWhatFollowsJpeg(const QByteArray& original, const QByteArray& changed,
                               const std::function<QByteArray(const QByteArray& picture)>& change);
// Behind the picture stand others that count as much, and no previews: the one for the other eye, or the next
// part of a panorama.
bool HasFurtherJpegViews(const QByteArray& jpeg);

}
