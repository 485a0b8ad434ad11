// Replaces the tags of a DICOM file whose frames stay as they are stored.
#include <algorithm>

#include "codecs/dicom/dicom.h"
#include "codecs/dicom/dicom_reader.h"
#include "codecs/dicom/frame_tags.h"
#include "codecs/guard.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"

namespace pixolan {

// These tags must stay as they are in the file, as its pixels can't be understood without them.
static constexpr uint32_t PixelDescription[] = {
    0x00020010, 0x00080016, 0x00280002, 0x00280004, 0x00280006, 0x00280008, 0x00280010,
    0x00280011, 0x00280100, 0x00280101, 0x00280102, 0x00280103, 0x00281050, 0x00281051,
    0x00281052, 0x00281053, 0x00281101, 0x00281102, 0x00281103, 0x00281201, 0x00281202,
    0x00281203, 0x00281221, 0x00281222, 0x00281223, 0x00282110, 0x52009229, 0x52009230};

// The writer only uses explicit types, so the pixel data of an implicit file gets a new header, and so do the
// elements behind it.
static void CopyImplicitPixels(TDicomReadContext& reader, TStream& destination) {
    TStream& source = reader.Stream();
    const TDicomElementHeader& pixels = *reader.Pixels();
    const bool hasEndMark = pixels.Length == DicomUndefinedLength;
    TDicomElementWriter header(pixels.IsBigEndian);
    header.AddHeader(DicomPixelDataTag, hasEndMark ? dvOB : dvOW, pixels.Length);
    destination.WriteBytes(header.Bytes());
    source.SetPosition(reader.ImagePos());
    destination.CopyFrom(source,
                         std::min<int64_t>(hasEndMark ? INT64_MAX : pixels.Length, BytesLeft(source)));

    TPXDicomTags rest;
    rest.SetSorted(false);
    TDicomElementReader(source).ReadUpToPixels(rest);
    TDicomElementWriter elements(pixels.IsBigEndian);
    elements.AddTags(rest);
    destination.WriteBytes(elements.Bytes());
}

// Completes the tags for the pixels that were read with `old`.
static void KeepPixelDescription(TDicomReadContext& reader, TIOParams& old, TIOParams& params) {
    TPXDicomTags& written = params.DICOM_Tags();
    written.Sort();
    written.SetTagNumeric(0x0002, 0x0000, 0);
    written.SetTagByteBuffer(0x0002, 0x0001, QByteArray("\0\1", 2));
    for (uint32_t tag : PixelDescription)
        written.CopyTag(old.DICOM_Tags(), tag >> 16, tag & 0xFFFF);
    written.DeleteTag(DicomPixelDataTag >> 16, DicomPixelDataTag & 0xFFFF, true);
    const std::optional<TDicomElementHeader>& pixels = reader.Pixels();
    const QString& syntax = reader.Image().TransferSyntax;
    if (syntax.isEmpty() || FindDicomCompression(syntax) == pxdcUncompressed_Implicit)
        params.SetDICOM_Compression(pixels && pixels->IsBigEndian ? pxdcUncompressed_BE : pxdcUncompressed);
}

bool DicomInjectTags(TStream& source, const TPXDicomTags* tags, TStream& destination) {
    std::atomic<bool> aborting;
    TProgressRec progress = InitProgressRecNoEvent(aborting, true);
    TIOParams old;
    TDicomReadContext reader(source, progress);
    reader.ReadHeader();
    reader.ReadTags(old);
    if (aborting)
        return false;
    const std::optional<TDicomElementHeader>& pixels = reader.Pixels();
    if (pixels && pixels->Length > 0 && reader.ImagePos() >= reader.Stream().Size())
        throw EPXException("Image content could not be read");

    TIOParams params;
    params.DICOM_Tags().Assign(tags ? *tags : old.DICOM_Tags());
    KeepPixelDescription(reader, old, params);
    if (!pixels && !params.DICOM_Tags().GetTag(0x0040, 0xA730))
        throw EPXException("Tag-only Dicom files require \"Content Sequence\" attribute");

    EndDicomWrite(BeginDicomWrite(destination, params, 0, false, progress));
    if (pixels && pixels->IsExplicit) {
        reader.Stream().SetPosition(pixels->Position);
        destination.CopyFrom(reader.Stream(), BytesLeft(reader.Stream()));
    } else if (pixels) {
        CopyImplicitPixels(reader, destination);
    }
    return true;
}

static void CheckPixelLength(int64_t bytes) {
    if (bytes >= DicomUndefinedLength)
        throw EPXException("DICOM saving: the pixel data has more than 4 GB");
}

static void CopyNativeFrames(TDicomReadContext& reader, std::span<const int> frames, TStream& destination,
                             const std::function<bool()>& goesOn) {
    const TDicomElementHeader& pixels = *reader.Pixels();
    const int64_t size = DicomNativeFrameBits(reader.Image()) / 8 * std::ssize(frames), rest = size % 2;
    CheckPixelLength(size + rest);
    TDicomElementWriter header(pixels.IsBigEndian);
    header.AddHeader(DicomPixelDataTag, pixels.IsExplicit ? pixels.DataType : dvOW, uint32_t(size + rest));
    destination.WriteBytes(header.Bytes());
    for (const int frame : frames) {
        if (goesOn && !goesOn())
            return;
        reader.CopyFrame(frame, destination);
    }
    destination.WriteBytes(QByteArray(rest, '\0'));
}

// Writes each frame as one fragment, behind a table of their offsets.
static void CopyFragments(TDicomReadContext& reader, std::span<const int> frames, TStream& destination,
                          const std::function<bool()>& goesOn) {
    const auto writeHeader = [&](uint32_t tag, uint32_t length) {
        TDicomElementWriter header(false);
        header.AddHeader(tag, dvOB, length);
        destination.WriteBytes(header.Bytes());
    };
    std::vector<uint32_t> offsets;
    const auto tableSize = uint32_t(frames.size() * sizeof(uint32_t));
    writeHeader(DicomPixelDataTag, DicomUndefinedLength);
    writeHeader(DicomItemTag, tableSize);
    const int64_t table = destination.Position(), first = table + tableSize;
    destination.WriteBytes(QByteArray(tableSize, '\0'));
    for (const int frame : frames) {
        if (goesOn && !goesOn())
            return;
        const int64_t offset = destination.Position() - first;
        CheckPixelLength(offset);
        offsets.push_back(uint32_t(offset));
        TMemoryStream bytes;
        reader.CopyFrame(frame, bytes);
        const int64_t rest = bytes.Size() % 2;
        writeHeader(DicomItemTag, uint32_t(bytes.Size() + rest));
        destination.WriteBytes(bytes.Bytes() + QByteArray(rest, '\0'));
    }
    writeHeader(DicomSequenceEndTag, 0);
    const int64_t end = destination.Position();
    destination.SetPosition(table);
    for (const uint32_t offset : offsets)
        destination.WriteValue(offset);
    destination.SetPosition(end);
}

bool DicomCopyFrames(TStream& source, TIOParams& params, std::span<const int> frames, TStream* destination,
                     const std::function<bool()>& goesOn) {
    const int64_t start = source.Position();
    std::atomic<bool> aborting;
    TProgressRec progress = InitProgressRecNoEvent(aborting, true);
    TIOParams old, written;
    TDicomReadContext reader(source, progress);
    reader.ReadHeader();
    reader.ReadTags(old);
    if (aborting || !reader.Pixels())
        return false;
    const int count = reader.Image().FrameCount;
    int next = 0;
    if (std::ssize(frames) == count &&
        std::ranges::all_of(frames, [&](int frame) { return frame == next++; })) {
        source.SetPosition(start);
        return !destination || DicomInjectTags(source, &params.DICOM_Tags(), *destination);
    }
    written.Assign(params);
    KeepPixelDescription(reader, old, written);
    if (!reader.HasSeparateFrames() || !FitTagsToFrames(written.DICOM_Tags(), frames, count))
        return false;
    if (!destination)
        return true;
    written.DICOM_Tags().DeleteGroup(DicomPixelDataTag >> 16); // offsets of the old frames
    written.RenewDICOM_Instance();
    EndDicomWrite(BeginDicomWrite(*destination, written, 0, false, progress));
    const auto copy = reader.IsNative() ? CopyNativeFrames : CopyFragments;
    copy(reader, frames, *destination, goesOn);
    return true;
}

}
