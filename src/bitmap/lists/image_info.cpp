/*
 * Stores an entry as a run of untagged fields and rebuilds it by reading them in the same order,
 * so a change to the writer needs a matching version branch in the reader. Pixels stay in the
 * image lists, and the record holds only their indices, which is why those lists must be filled
 * before entries are read. The version isn't part of the record and comes from the caller. A
 * failed check raises before the entry is handed over.
 */
#include "bitmap/lists/image_info.h"

#include <cmath>

#include "foundation/storage/stored_text.h"
#include "foundation/text/texts.h"
#include "platform/text/text.h"

namespace pixolan {

bool TPXImageInfo::HasLoadableFile() const {
    // A URL is refused only with LocalOnly set; an archive member is refused either way.
    return !Filename.isEmpty() && !IsArchiveMember && !(LocalOnly && GetURLProtocol(Filename) != pxurlNone);
}

void TPXImageInfo::SaveToStream(TStream& stream, TPXVirtualImageList& images,
                                TPXVirtualImageList* caches) const {
    stream.WriteValue<int32_t>(image ? images.FindImageIndex(image) : -1);
    // Nothing in the record tells whether this index is present, so reading must pass `caches`
    // exactly when saving did.
    if (caches)
        stream.WriteValue<int32_t>(caches->FindImageIndex(cacheImage));
    stream.WriteValue(int32_t(Background));
    StreamWriteString(stream, Filename);
    stream.WriteValue<int32_t>(ID);
    stream.WriteValue(DTime);
    stream.WriteValue<int64_t>(Tag);
    for (const QString& text : {TopText, InfoText, BottomText})
        StreamWriteString(stream, text);
    stream.WriteValue<uint8_t>(Checked);
    StreamWriteString(stream, userDict ? userDict->Dump(pxplJSON) : QString());
}

static void CheckRecord(bool isSound) {
    if (!isSound)
        throw EPXException(FormatPXError(pxerStreamCorrupt));
}

static TPXVirtualImageList::THandle ReadHandle(TStream& stream, TPXVirtualImageList& list) {
    const int index = stream.ReadValue<int32_t>();
    // With 3 images, -1 to 2 pass; -1 then gives a null handle.
    CheckRecord(index >= -1 && index < list.ImageCount());
    return list.GetImageFromIndex(index);
}

// Up to version 7, each text was stored with a style, a font and colours of its own.
static QString ReadStyledText(TStream& stream) {
    // The styling is read only to move the stream to the next field.
    stream.ReadValue<uint8_t>();
    const QString text = StreamReadString(stream);
    stream.ReadValue<std::array<uint8_t, 9>>();
    StreamReadAnsiString(stream);
    stream.ReadValue<std::array<uint8_t, 9>>();
    return text;
}

std::unique_ptr<TPXImageInfo> TPXImageInfo::CreateFromStream(TPXCustomMultiBitmap* owner, TStream& stream,
                                                             int version, TPXVirtualImageList& images,
                                                             TPXVirtualImageList* caches) {
    auto info = std::make_unique<TPXImageInfo>(owner);
    info->image = ReadHandle(stream, images);
    if (caches)
        info->cacheImage = ReadHandle(stream, *caches);
    info->Background = TColor(stream.ReadValue<int32_t>());
    info->Filename = version == 1 ? AnsiToText(StreamReadAnsiString(stream)) : StreamReadString(stream);
    info->LocalOnly = true;
    // Must follow the handle and the name, as both decide it.
    info->OnDemand = !info->image && info->Filename.contains("::");
    info->ID = stream.ReadValue<int32_t>();
    info->DTime = version < 5 ? stream.ReadValue<int32_t>() : stream.ReadValue<double>();
    // Eight arbitrary bytes can form a NaN or an infinity.
    CheckRecord(std::isfinite(info->DTime));
    // Version 133 takes eight bytes, 132 takes four, and 5 has no tag and keeps 0.
    if (version > 132)
        info->Tag = int32_t(stream.ReadValue<int64_t>());
    else if (version >= 6)
        info->Tag = stream.ReadValue<int32_t>();
    for (QString* text : {&info->TopText, &info->InfoText, &info->BottomText})
        *text = version <= 7 ? ReadStyledText(stream) : StreamReadString(stream);
    if (version > 6)
        info->Checked = stream.ReadValue<uint8_t>() != 0;
    // Without text, userDict stays null, just as saving writes an empty text for null.
    if (const QString json = version > 8 ? StreamReadString(stream) : QString(); !json.isEmpty()) {
        info->userDict = std::make_unique<TPXDictionary>();
        CheckRecord(info->userDict->Parse(json));
    }
    return info;
}

}
