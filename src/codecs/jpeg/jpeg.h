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

// Whether the header can hold the resolution. Otherwise only the EXIF data contains it, as for microscopes,
// whose values are too large, and for files whose colours are stored as red, green and blue, which have no
// such header.
bool JpegHeaderTellsDpi(const TIOParams& params);

// CMYK samples are inverted in JPEG files, but plain inside TIFF files.
enum TJpegInk : uint8_t { jiInverted, jiPlain };
void JpegWriteStreamEx(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                       TJpegInk inkForm);

// Returns 1, 2, 4 or 8: what `JPEG_Scale` asks for a picture of the parameters' original size.
int JpegScaleDivisor(const TIOParams& params);

// Options for JPEG data, also when it is a part of another format.
struct TJpegReadOptions {
    bool NativePixelFormat = false; // grey as px8g and CMYK as pxCMYK, else px24RGB
    int LongestSide = 0;            // larger pictures are refused; 0 for any size
    bool ReadICC = false;
    bool FinishCMS = false; // drop the profile's markers after a colour-managed decode
    bool ReadMetadata = false;
    bool RawYCbCr = false;       // the samples are red, green, blue, although the data says YCbCr
    bool WhateverEngine = false; // reads even if the settings have switched JPEG off
    bool MakesThumbnail = true;  // a small picture replaces a thumbnail that is wanted and missing
};
// Returns the number of rows that were read.
int JpegReadStreamEx(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                     const TJpegReadOptions& options);

// Returns the position of the first FF D8 FF, at the stream's position or up to 149 bytes after it, or -1.
int64_t FindJpegStart(TStream& stream);
// Returns the number of bytes up to and including the end marker.
int64_t GetJpegStreamLength(TStream& stream);

// What three components mean when the datastream doesn't tell: usually YCbCr.
enum TJpegColors : uint8_t { jcAsUsual, jcRGBUnlessMarked };

// Read frames of medical images, which may also be lossless. Samples of more than 8 bits stay unscaled in
// px16g and px48RGB. Return the number of rows that were read.
int Jpeg8ReadStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, bool nativePixelFormat,
                    TProgressRec& progress, TJpegColors colors = jcAsUsual);
int Jpeg12ReadStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, bool nativePixelFormat,
                     TProgressRec& progress, TJpegColors colors = jcAsUsual);

// ---- Changes without decoding ----

// When this fails, the output may hold a part of the result. See also io/editing/jpeg_transforms.h.
bool TransformJpegCoefficients(TStream& input, TStream& output, const TJpegTransformOptions& options,
                               TProgressRec& progress);
// These functions copy the file with the segment replaced. They return false, and write nothing, for a file
// that is damaged or has no place for the segment, and for data that is too long for one. Input and output
// may be the same stream.
bool InjectIPTCIntoJpeg(TStream& input, TStream& output, const TPXIPTCInfoList& iptc, TProgressRec& progress);
bool InjectEXIFIntoJpeg(TStream& input, TStream& output, TIOParams& params, TProgressRec& progress);
bool InjectXMPIntoJpeg(TStream& input, TStream& output, const TIOParams& params, TProgressRec& progress);
bool InjectMetadataIntoJpeg(TStream& input, TStream& output, TIOParams& params, const TBesideEXIF& beside,
                            TProgressRec& progress);
// Does the same with all metadata of another file, except what depends on its pixels. Both pictures must have
// the same colours.
bool ReplaceJpegHeader(TStream& input, TStream& output, const QByteArray& other, TProgressRec& progress);
// Removes the thumbnail that image editors keep beside the one in the EXIF data.
bool DropEditorsThumbnail(TStream& input, TStream& output, TProgressRec& progress);
// Removes the previews from all application segments.
bool DropPreviews(TStream& input, TStream& output, TProgressRec& progress);

// Returns the changed picture with all that follows the original in its file: films, and further pictures,
// whose index is kept. `change` gets each of these pictures and returns its replacement, which can't be
// longer.
QByteArray WithWhatFollowsJpeg(const QByteArray& original, const QByteArray& changed,
                               const std::function<QByteArray(const QByteArray& picture)>& change);
// Whether other pictures follow that are as important as the first one, unlike previews: the one for the
// other eye, or the next part of a panorama.
bool HasFurtherJpegViews(const QByteArray& jpeg);

}
