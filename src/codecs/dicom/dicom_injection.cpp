// Writes DICOM files whose frames stay as they were stored: with other tags, or in other files.
#include <algorithm>
#include <set>

#include "codecs/dicom/dicom.h"
#include "codecs/dicom/dicom_reader.h"
#include "codecs/dicom/frame_tags.h"
#include "codecs/guard.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "platform/files/file_copy.h"

namespace pixolan {

// These tags must stay as they are in the file, as its pixels can't be understood without them.
static constexpr uint32_t PixelDescription[] = {
    0x00020010, 0x00080016, 0x00280002, 0x00280004, 0x00280006, 0x00280008, 0x00280010,
    0x00280011, 0x00280100, 0x00280101, 0x00280102, 0x00280103, 0x00281050, 0x00281051,
    0x00281052, 0x00281053, 0x00281101, 0x00281102, 0x00281103, 0x00281201, 0x00281202,
    0x00281203, 0x00281221, 0x00281222, 0x00281223, 0x00282110, 0x52009229, 0x52009230};

namespace {

// A file whose tags have been read
struct TSourceFile {
    // Reads all tags at once. A failure may show only in Progress.HasFailed, so callers check it
    // before they use the tags.
    explicit TSourceFile(TStream& stream) : Reader(stream, Progress) {
        Reader.ReadHeader();
        Reader.ReadTags(Params);
    }

    // Must be declared before Reader, whose constructor receives it.
    TSilentProgress Progress;
    TIOParams Params;
    TDicomReadContext Reader;
};

// Finds the files of frames. Only one is open at a time, as a patient may have hundreds of slices.
class TFilesOfFrames {
public:
    // The result is valid until a frame of another file is asked for. Frames that are grouped by
    // file open each file once; the order A, B, A opens A twice.
    TSourceFile& operator()(const TDicomStoredFrame& frame) {
        if (frame.File != fFile) {
            // The reader works on the old stream, so it has to go before the stream is replaced.
            fSource.reset();
            fStream = frame.File->OpenAgain();
            fSource.emplace(*fStream);
            fFile = frame.File;
        }
        return *fSource;
    }

private:
    // Holding the file keeps its address from being reused, so comparing pointers is enough to
    // recognize it. The order of these members also matters: the reader is destroyed before its
    // stream.
    std::shared_ptr<const TFileCopy> fFile;
    std::unique_ptr<TStream> fStream;
    std::optional<TSourceFile> fSource;
};

}

// The writer only uses explicit types, so the pixel data of an implicit file gets a new header, and so do the
// elements after it.
static void CopyImplicitPixels(TDicomReadContext& reader, TStream& destination) {
    TStream& source = reader.Stream();
    const TDicomElementHeader& pixels = *reader.Pixels();
    // Pixel data without a length consists of fragments up to an end mark. It is then copied
    // together with all that follows, which leaves nothing for the second half of this function.
    const bool hasEndMark = pixels.Length == DicomUndefinedLength;
    TDicomElementWriter header(pixels.IsBigEndian);
    header.AddHeader(DicomPixelDataTag, hasEndMark ? dvOB : dvOW, pixels.Length);
    destination.WriteBytes(header.Bytes());
    source.SetPosition(reader.ImagePos());
    destination.CopyFrom(source,
                         std::min<int64_t>(hasEndMark ? INT64_MAX : pixels.Length, BytesLeft(source)));

    TPXDicomTags rest;
    // Keeps the elements in the order of the file.
    rest.SetSorted(false);
    // Starts where the copy has stopped, just behind the pixels. These elements can't be copied as
    // bytes because their headers lack the types.
    TDicomElementReader(source).ReadUpToPixels(rest);
    TDicomElementWriter elements(pixels.IsBigEndian);
    elements.AddTags(rest);
    destination.WriteBytes(elements.Bytes());
}

// Completes the tags for the pixels of the file.
static void KeepPixelDescription(TSourceFile& file, TIOParams& params) {
    // Overwrites what the caller has set for these tags: a changed width or bit depth would no
    // longer fit the pixels, which are copied without being decoded.
    TPXDicomTags& written = params.DICOM_Tags();
    written.Sort();
    written.SetTagNumeric(0x0002, 0x0000, 0);
    // The length is given because the text starts with a zero byte, which would otherwise end it.
    written.SetTagByteBuffer(0x0002, 0x0001, QByteArray("\0\1", 2));
    for (uint32_t tag : PixelDescription)
        written.CopyTag(file.Params.DICOM_Tags(), tag >> 16, tag & 0xFFFF);
    // The pixels are copied from the source after the tags, so they mustn't be among the tags too.
    written.DeleteTag(DicomPixelDataTag >> 16, DicomPixelDataTag & 0xFFFF, true);
    const std::optional<TDicomElementHeader>& pixels = file.Reader.Pixels();
    const QString& syntax = file.Reader.Image().TransferSyntax;
    // An implicit file, or one that doesn't name its syntax, is written with explicit types, so
    // its old syntax can't be kept. The order of bytes stays, as the samples aren't swapped.
    if (syntax.isEmpty() || FindDicomCompression(syntax) == pxdcUncompressed_Implicit)
        params.SetDICOM_Compression(pixels && pixels->IsBigEndian ? pxdcUncompressed_BE : pxdcUncompressed);
}

// Without `tags`, the file keeps its own. Returns False if the source can't be read, and raises an
// exception if its pixels or the sequence required in their absence are missing.
bool DicomInjectTags(TStream& source, const TPXDicomTags* tags, TStream& destination) {
    TSourceFile file(source);
    TDicomReadContext& reader = file.Reader;
    if (file.Progress.HasFailed)
        return false;
    const std::optional<TDicomElementHeader>& pixels = reader.Pixels();
    // The header announces pixels, but the file ends before them.
    if (pixels && pixels->Length > 0 && reader.ImagePos() >= reader.Stream().Size())
        throw EPXException("Image content could not be read");

    TIOParams params;
    params.DICOM_Tags().Assign(tags ? *tags : file.Params.DICOM_Tags());
    KeepPixelDescription(file, params);
    if (!pixels && !params.DICOM_Tags().GetTag(0x0040, 0xA730))
        throw EPXException("Tag-only Dicom files require \"Content Sequence\" attribute");

    // Writes just the tags. The destination is then at the place where the element of the pixels
    // belongs.
    EndDicomWrite(BeginDicomWrite(destination, params, 0, false, file.Progress));
    if (pixels && pixels->IsExplicit) {
        // This is the position of the element's header, not of its data, so the header, the pixels
        // and all elements after them are copied in one go.
        reader.Stream().SetPosition(pixels->Position);
        destination.CopyFrom(reader.Stream(), BytesLeft(reader.Stream()));
    } else if (pixels) {
        CopyImplicitPixels(reader, destination);
    }
    return true;
}

static void CheckPixelLength(int64_t bytes) {
    // The greatest 32-bit value is excluded as well, because it stands for an undefined length.
    if (bytes >= DicomUndefinedLength)
        throw EPXException("DICOM saving: the pixel data has more than 4 GB");
}

// Writes the frames one after another into a single element. Its header comes first, so the size
// is calculated from the description of the first file, which must hold for the frames of all
// files. If `goesOn` returns False, the element remains incomplete.
static void CopyNativeFrames(TDicomReadContext& first, std::span<const TDicomStoredFrame> frames,
                             TStream& destination, const std::function<bool()>& goesOn) {
    const TDicomElementHeader& pixels = *first.Pixels();
    // The length of an element must be even. Three frames of 25 bytes make 75, so `rest` is 1 and
    // the header says 76.
    const int64_t size = DicomNativeFrameBits(first.Image()) / 8 * std::ssize(frames), rest = size % 2;
    CheckPixelLength(size + rest);
    TDicomElementWriter header(pixels.IsBigEndian);
    header.AddHeader(DicomPixelDataTag, pixels.IsExplicit ? pixels.DataType : dvOW, uint32_t(size + rest));
    destination.WriteBytes(header.Bytes());
    TFilesOfFrames fileOf;
    for (const TDicomStoredFrame& frame : frames) {
        if (goesOn && !goesOn())
            return;
        fileOf(frame).Reader.CopyFrame(frame.Index, destination);
    }
    destination.WriteBytes(QByteArray(rest, '\0'));
}

// Writes each frame as one fragment, after a table of their offsets.
static void CopyFragments(std::span<const TDicomStoredFrame> frames, TStream& destination,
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
    // Offsets count from the header of the first fragment, which follows the table.
    // TDicomFragments adds them to the same place.
    const int64_t table = destination.Position(), first = table + tableSize;
    // Reserves the table with zeros, since the offsets are known only after the frames have been
    // written. The destination must therefore be able to seek.
    destination.WriteBytes(QByteArray(tableSize, '\0'));
    TFilesOfFrames fileOf;
    for (const TDicomStoredFrame& frame : frames) {
        if (goesOn && !goesOn())
            return;
        // The first offset is 0. A frame of 101 bytes takes 8 for its header and 1 to become even,
        // so the next offset is 110.
        const int64_t offset = destination.Position() - first;
        CheckPixelLength(offset);
        offsets.push_back(uint32_t(offset));
        // The header with the length precedes the data, so the frame is collected in memory first.
        TMemoryStream bytes;
        fileOf(frame).Reader.CopyFrame(frame.Index, bytes);
        const int64_t rest = bytes.Size() % 2;
        writeHeader(DicomItemTag, uint32_t(bytes.Size() + rest));
        destination.WriteBytes(bytes.Bytes() + QByteArray(rest, '\0'));
    }
    writeHeader(DicomSequenceEndTag, 0);
    const int64_t end = destination.Position();
    // Fills in the reserved table and then returns to the end, so that the caller can go on
    // writing there.
    destination.SetPosition(table);
    for (const uint32_t offset : offsets)
        destination.WriteValue(offset);
    destination.SetPosition(end);
}

// A missing tag and an empty one give the same result, so files that both lack a tag count as
// equal in it.
static QByteArray DataOf(const TPXDicomTags& tags, uint32_t number) {
    const TPXDicomTag* const tag = tags.GetTag(uint16_t(number >> 16), uint16_t(number));
    return tag ? tag->Data : QByteArray();
}

// Returns the tags that must be equal in files whose frames come into one.
static TPXDicomTags MeaningOfPixels(const TPXDicomTags& tags, bool areCompressed) {
    // Count of frames and window; the transfer syntax, which also tells how the tags are written
    const uint32_t ofEachFile[] = {0x00280008, 0x00281050, 0x00281051, areCompressed ? 0U : 0x00020010U};
    // Spacing and shape of the pixels, unused samples, the units and the tables of measured values, and what
    // has been done to these
    constexpr uint32_t alsoEqual[] = {0x00181164, 0x00182010, 0x00280030, 0x00280034, 0x00280120, 0x00280121,
                                      0x00281054, 0x00283000, 0x00409096, 0x00541001, 0x00541006, 0x00541102,
                                      0x20500020, 0x30040002, 0x30040004, 0x3004000E};
    // Uncompressed files may differ in their transfer syntax, as only the samples are copied. For
    // compressed ones, the 0 in the list above matches no tag, so the syntax is compared.
    TPXDicomTags meaning;
    for (const std::span<const uint32_t> numbers : {std::span<const uint32_t>(PixelDescription), {alsoEqual}})
        for (const uint32_t number : numbers)
            if (std::ranges::find(ofEachFile, number) == std::end(ofEachFile))
                meaning.CopyTag(tags, uint16_t(number >> 16), uint16_t(number));
    for (const TPXDicomTag& tag : tags)
        if (IsDicomOverlay(tag)) // it lies on all frames
            meaning.CopyTag(tags, tag.Group, tag.Element);
    return meaning;
}

// "1.0" is the same as "1".
static bool AreEqualNumbers(const QByteArray& some, const QByteArray& others) {
    // Text that isn't a number becomes NaN, which differs even from itself. Such values are equal
    // only if their bytes are, which HaveEqualValues checks first.
    const auto toNumber = [](const QByteArray& text) {
        return DicomParseMultiValue(QString::fromLatin1(text), std::numeric_limits<double>::quiet_NaN());
    };
    // "1.0\2" equals "1\2.00", but not "1", as the counts differ.
    return std::ranges::equal(some.split('\\'), others.split('\\'), {}, toNumber, toNumber);
}

// Files may name the types of the same tags differently.
static bool HaveEqualValues(const TPXDicomTags& some, const TPXDicomTags& others) {
    // Compares the tags pair by pair, so both lists must have the same order; MeaningOfPixels
    // builds them alike. Sequences are compared item by item through recursion.
    return std::ranges::equal(some, others, [](const TPXDicomTag& tag, const TPXDicomTag& other) {
        return tag.Number() == other.Number() &&
               (tag.Data == other.Data || (tag.DataType == dvDS && AreEqualNumbers(tag.Data, other.Data))) &&
               std::ranges::equal(tag.Children, other.Children, HaveEqualValues);
    });
}

// Makes the tags of the first file describe the frames of all. Returns False when they can't.
static bool JoinTags(TPXDicomTags& tags, TSourceFile& first, std::span<const TDicomStoredFrame> frames) {
    // The place of a slice in the patient, and its least and greatest sample
    constexpr uint32_t ofSlice[] = {0x00200032, 0x00200037, 0x00201041, 0x00280106, 0x00280107};
    // The caller has made sure that the first file has pixels. On failure some tags may already be
    // deleted, which does no harm as the caller passes a copy.
    const TDicomElementHeader& pixels = *first.Reader.Pixels();
    const bool areCompressed = !first.Reader.IsNative();
    const TPXDicomTags meaning = MeaningOfPixels(first.Params.DICOM_Tags(), areCompressed);
    TFilesOfFrames fileOf;
    std::set<std::shared_ptr<const TFileCopy>> known;
    for (const TDicomStoredFrame& frame : frames) {
        // Each file is checked once, however many of its frames are used. The first file goes
        // through the same checks.
        if (!known.insert(frame.File).second)
            continue;
        TSourceFile& file = fileOf(frame);
        const TPXDicomTags& others = file.Params.DICOM_Tags();
        const std::optional<TDicomElementHeader>& otherPixels = file.Reader.Pixels();
        // In a big-endian file, the type tells the order of the bytes.
        if (file.Progress.HasFailed || !otherPixels || otherPixels->IsBigEndian != pixels.IsBigEndian ||
            (pixels.IsBigEndian && otherPixels->DataType != pixels.DataType) ||
            file.Reader.IsNative() == areCompressed || !file.Reader.HasSeparateFrames() ||
            !HaveEqualValues(MeaningOfPixels(others, areCompressed), meaning) || HasValuesOfFrames(others))
            return false;
        for (const uint32_t number : ofSlice)
            if (DataOf(others, number) != DataOf(tags, number))
                tags.DeleteTag(uint16_t(number >> 16), uint16_t(number));
    }
    SetFrameCount(tags, std::ssize(frames));
    return true;
}

// Needs at least one frame. Without a destination it only tells whether the frames can be copied
// as they are. False means that they can't, and nothing has been written by then unless copying
// the whole file has failed.
bool DicomCopyFrames(std::span<const TDicomStoredFrame> frames, TIOParams& params, TStream* destination,
                     const std::function<bool()>& goesOn) {
    const std::unique_ptr<TStream> stream = frames.front().File->OpenAgain();
    TSourceFile first(*stream);
    if (first.Progress.HasFailed || !first.Reader.Pixels())
        return false;
    const int count = first.Reader.Image().FrameCount;
    std::vector<int> ofFirst;
    for (const TDicomStoredFrame& frame : frames)
        if (frame.File == frames.front().File)
            ofFirst.push_back(frame.Index);
    const bool isOneFile = ofFirst.size() == frames.size();
    int next = 0;
    // If all frames of one file are wanted in their stored order, the file is copied as a whole
    // with the new tags. Of three frames, 0, 1, 2 take this way, but 0, 2, 1 don't.
    if (isOneFile && std::ssize(frames) == count &&
        std::ranges::all_of(ofFirst, [&](int frame) { return frame == next++; })) {
        // Reading the tags has moved the stream.
        stream->SetPosition(0);
        return !destination || DicomInjectTags(*stream, &params.DICOM_Tags(), *destination);
    }
    TIOParams written;
    // The changes below are for the new file alone, so the caller's parameters stay as they are.
    written.Assign(params);
    KeepPixelDescription(first, written);
    TPXDicomTags& tags = written.DICOM_Tags();
    // Comes before the check for a destination, so that a mere question gets the same answer as
    // the real copy.
    if (!first.Reader.HasSeparateFrames() ||
        !(isOneFile ? FitTagsToFrames(tags, ofFirst, count) : JoinTags(tags, first, frames)))
        return false;
    if (!destination)
        return true;
    tags.DeleteGroup(DicomPixelDataTag >> 16); // offsets of the old frames
    written.RenewDICOM_Instance();
    EndDicomWrite(BeginDicomWrite(*destination, written, 0, false, first.Progress));
    if (first.Reader.IsNative())
        CopyNativeFrames(first.Reader, frames, *destination, goesOn);
    else
        CopyFragments(frames, *destination, goesOn);
    return true;
}

}
