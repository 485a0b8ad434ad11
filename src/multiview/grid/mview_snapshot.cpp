// The format of a thumbnail view's snapshot:
//   signature, version, the length of what comes before the snapshot of the list
//   the first visible cell, the selected image, how many are selected, and their indexes
//   for each entry, facts that the list's own records don't hold, as far as the length goes
//   the snapshot of the list
#include <algorithm>
#include <climits>
#include <cmath>

#include "foundation/storage/stored_text.h"
#include "multiview/pxmview.h"
#include "params/buffered_streams.h"
#include "platform/files/files.h"

namespace pixolan {

namespace {

constexpr QByteArrayView Signature = "MVIEWSNAPSHOT";
constexpr uint8_t Version = 1;

struct TStoredFacts {
    int64_t FileSize;
    double CreateDate;
    double EditDate;
    int32_t OriginalWidth;
    int32_t OriginalHeight;
    int32_t SourceType;
    int16_t IsArchiveMember;
    int16_t IsArchive;
};
static_assert(sizeof(TStoredFacts) == 40);

TStoredFacts FactsOf(const TPXImageInfo& info) {
    return {info.FileSize,
            info.CreateDate,
            info.EditDate,
            info.ImageOriginalWidth,
            info.ImageOriginalHeight,
            info.SourceType,
            info.IsArchiveMember,
            info.IsArchive};
}

void SetFacts(TPXImageInfo& info, const TStoredFacts& facts) {
    const auto date = [](double days) { return std::isfinite(days) ? days : 0; };
    info.FileSize = std::max<int64_t>(facts.FileSize, 0);
    info.CreateDate = date(facts.CreateDate);
    info.EditDate = date(facts.EditDate);
    info.ImageOriginalWidth = std::max(facts.OriginalWidth, 0);
    info.ImageOriginalHeight = std::max(facts.OriginalHeight, 0);
    info.SourceType = TPXSourceType(std::clamp<int>(facts.SourceType, pxstDefault, pxstCustomImage));
    info.IsArchiveMember = facts.IsArchiveMember != 0;
    info.IsArchive = facts.IsArchive != 0;
}

}

void TPXCustomMView::SaveSnapshot(TStream& stream, TPXSaveSnapshotOptions options) {
    TMemoryStream state;
    state.WriteValue<int32_t>(CellsInSight().first);
    state.WriteValue<int32_t>(SelectedImage());
    const std::vector<int> selected = MultiSelectedImagesList();
    state.WriteValue(int32_t(selected.size()));
    for (const int idx : selected)
        state.WriteValue<int32_t>(idx);
    for (int idx = 0; idx < ImageCount(); ++idx)
        state.WriteValue(FactsOf(*fList->GetImageInfo(idx)));

    StreamWriteAnsiString(stream, Signature.toByteArray());
    stream.WriteValue(Version);
    StreamWriteAnsiString(stream, state.Bytes());
    fList->SaveSnapshot(stream, options);
}

void TPXCustomMView::SaveSnapshot(const QString& fileName, TPXSaveSnapshotOptions options) {
    TFileReplacement file(fileName);
    SaveSnapshot(file.Stream(), options);
    file.Commit();
}

// Indexes and facts for which the list has no entry are ignored.
bool TPXCustomMView::LoadSnapshot(TStream& stream) try {
    if (StreamReadAnsiString(stream) != Signature || stream.ReadValue<uint8_t>() != Version)
        return false;
    TMemoryStream state(StreamReadAnsiString(stream));
    const int first = state.ReadValue<int32_t>(), current = state.ReadValue<int32_t>();
    std::vector<int> selected;
    for (int left = state.ReadValue<int32_t>(); left > 0; --left)
        selected.push_back(state.ReadValue<int32_t>());
    std::vector<TStoredFacts> facts;
    while (state.Position() < state.Size())
        facts.push_back(state.ReadValue<TStoredFacts>());

    {
        const QPointer<QObject> alive(this);
        const TControlScope lock = LockedUpdate();
        if (!fList->LoadSnapshot(stream))
            return false;
        if (!alive)
            throw EControlDestroyed();
        for (int idx = 0; idx < std::min(ImageCount(), int(facts.size())); ++idx)
            SetFacts(*fList->GetImageInfo(idx), facts[size_t(idx)]);
        Select(selected, current);
        SetVisibleFrame(first);
    }
    // Scrolls back from the end, so that this cell becomes the first visible one again.
    SetViewXY(INT_MAX, INT_MAX);
    ScrollIntoView(first);
    return true;
} catch (const EPlatformError&) {
    return false;
}

bool TPXCustomMView::LoadSnapshot(const QString& fileName) {
    TFileStream file(fileName, fmOpenRead);
    TPXBufferedReadStream buffered(file, 65536, false);
    return LoadSnapshot(buffered);
}

}
