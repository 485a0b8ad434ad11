// A list of images as it is, in a stream:
//   signature, version, check value, whether the rest is compressed
//   count, whether there are parameters, the store of pixels, then each record with its parameters
#include <unordered_set>

#include "bitmap/lists/multi_bitmap.h"
#include "foundation/storage/stored_text.h"
#include "foundation/storage/zlib_streams.h"
#include "foundation/tasks/occupancy.h"
#include "params/buffered_streams.h"
#include "params/multi_params.h"
#include "platform/files/files.h"

namespace pixolan {

static constexpr QByteArrayView Signature = "MULTIBMPSNAPSHOT";
static constexpr int32_t CheckValue = 102;
static constexpr int LastVersionWithoutCheck = 92;

void TPXCustomMultiBitmap::SaveSnapshot(TStream& stream, TPXSaveSnapshotOptions options) {
    for (int idx = 0; idx < Count(); ++idx) {
        if (GetImageInfo(idx)->HasPixels() && !EnsureImageLoaded(idx))
            RaiseUnavailable();
        // The store is written as a whole, so no picture may be dropped before.
        GetImageInfo(idx)->Make = nullptr;
    }
    StreamWriteAnsiString(stream, Signature.toByteArray());
    stream.WriteValue(TPXImageInfo::StreamVersion);
    stream.WriteValue(CheckValue);
    stream.WriteValue<uint8_t>(options.Has(pxssoCompressed));

    std::optional<TDeflatingStream> compressor;
    TStream& body = options.Has(pxssoCompressed) ? compressor.emplace(stream) : stream;
    const bool withParams = options.Has(pxssoSaveIOParams) && fParamsEnabled;
    body.WriteValue<int32_t>(Count());
    body.WriteValue<uint8_t>(withParams);
    {
        const TPXUse use = Occupy(this); // keeps the entries as they were counted
        fImageList->SaveToStream(body, Firing(OnProgress), this);
    }
    for (int idx = 0; idx < Count(); ++idx) {
        TMemoryStream record;
        GetImageInfo(idx)->SaveToStream(record, *fImageList);
        if (withParams)
            Params(idx)->SaveToStream(record);
        body.WriteBytes(record.Bytes());
    }
    if (compressor)
        compressor->Finish();
}

void TPXCustomMultiBitmap::SaveSnapshot(const QString& fileName, TPXSaveSnapshotOptions options) {
    TFileReplacement file(fileName);
    SaveSnapshot(file.Stream(), options);
    file.Commit();
}

// Everything is read into new objects first. The number of records grows with the data that is really there,
// whatever the count says.
bool TPXCustomMultiBitmap::ReadSnapshot(TStream& stream, int version,
                                        const std::function<bool()>& isComplete) {
    const int count = stream.ReadValue<int32_t>();
    const bool withParams = stream.ReadValue<uint8_t>() != 0;
    std::shared_ptr<TPXVirtualImageList> images = NewImageList();
    if (count < 0 || !images->LoadFromStream(stream, Firing(OnProgress), this))
        return false;

    std::vector<std::unique_ptr<TPXImageInfo>> records;
    TIOMultiParams params;
    std::unordered_set<TPXVirtualImageList::THandle> owned;
    for (int idx = 0; idx < count; ++idx) {
        records.push_back(TPXImageInfo::CreateFromStream(this, stream, version, *images));
        if (records.back()->image && !owned.insert(records.back()->image).second)
            return false;
        params.Allocate(idx + 1);
        if (withParams) {
            params.GetParams(idx)->LoadFromStream(stream, true);
            const TIOParams& stored = *params.GetParams(idx);
            params.GetParams(idx)->TakeFormAsRead();
            // The program may have set the resolution, so it is kept when the file is read.
            constexpr int Other = -1;
            const bool isRead = stored.OriginalWidth > 0;
            records.back()->ParamsAsRead = {isRead ? Other : 0, Other, stored.EXIF_Orientation()};
        }
    }
    if (int(owned.size()) != images->ImageCount() || !isComplete())
        return false;

    fIsVirtual = false;
    Clear();
    fImageList = std::move(images);
    fImageInfo = std::move(records);
    *fParamsList = std::move(params);
    fParamsEnabled = fParamsEnabled || withParams;
    TellParams(pxpuAllocate, 0, count);
    DoImageChanged(-1);
    return true;
}

bool TPXCustomMultiBitmap::LoadSnapshot(TStream& stream) {
    try {
        if (stream.ReadValue<int32_t>() != Signature.size() ||
            stream.ReadBytes(Signature.size()) != Signature)
            return false;
        const int version = stream.ReadValue<uint8_t>();
        if (version > LastVersionWithoutCheck && stream.ReadValue<int32_t>() != CheckValue)
            return false;
        if (stream.ReadValue<uint8_t>() == 0)
            return ReadSnapshot(stream, version, [] { return true; });
        TInflatingStream body(stream, stream.Size() - stream.Position());
        return ReadSnapshot(body, version, [&] { return body.Finish(); });
    } catch (const EPlatformError&) {
        return false;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

bool TPXCustomMultiBitmap::LoadSnapshot(const QString& fileName) {
    TFileStream file(fileName, fmOpenRead);
    TPXBufferedReadStream buffered(file, 65536, false);
    return LoadSnapshot(buffered);
}

}
