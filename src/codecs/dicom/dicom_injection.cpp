// Replaces the tags of a DICOM file whose pixel data stays as it is.
#include "codecs/dicom/dicom.h"
#include "codecs/dicom/dicom_reader.h"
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
    TPXDicomTags& written = params.DICOM_Tags();
    written.Assign(tags ? *tags : old.DICOM_Tags());
    written.Sort();
    written.SetTagNumeric(0x0002, 0x0000, 0);
    written.SetTagByteBuffer(0x0002, 0x0001, QByteArray("\0\1", 2));
    for (uint32_t tag : PixelDescription)
        written.CopyTag(old.DICOM_Tags(), tag >> 16, tag & 0xFFFF);
    written.DeleteTag(DicomPixelDataTag >> 16, DicomPixelDataTag & 0xFFFF, true);
    const QString& syntax = reader.Image().TransferSyntax;
    if (syntax.isEmpty() || FindDicomCompression(syntax) == pxdcUncompressed_Implicit)
        params.SetDICOM_Compression(pixels && pixels->IsBigEndian ? pxdcUncompressed_BE : pxdcUncompressed);
    if (!pixels && !written.GetTag(0x0040, 0xA730))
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

}
