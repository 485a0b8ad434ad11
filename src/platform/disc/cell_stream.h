// The cells of a DVD, joined to one MPEG stream.
#pragma once

#include "platform/disc/disc_tables.h"
#include "platform/files/streams.h"

namespace pixolan {

struct TDiscButton {
    TRect Area;
    uint32_t Colors; // when selected: four palette indexes, then four opacities, half a byte each
    bool ActsWhenSelected;
    uint64_t Command;
};

struct TDiscMenu {
    std::vector<TDiscButton> Buttons;
    TMediaTime Start = 0;
    TMediaTime End = INT64_MAX;
    int FirstSelected = 0; // from 1; 0: the selection stays
};

// What the sectors contain besides the film, noted as they are read. The keys are times on the stream's own
// clock.
struct TCellNotes {
    std::map<TMediaTime, int> Cells;
    std::map<TMediaTime, TDiscMenu> Menus;
    std::map<TMediaTime, QByteArray> Subpictures;
    bool IsEncrypted = false;
};

class TCellStream final : public TStream {
public:
    // `notes` must outlive the stream. Of the subpictures, only those of `subpictureStream` are noted.
    TCellStream(const QStringList& files, int subpictureStream, TCellNotes& notes);

    void AddCell(int index, const TDiscCell& cell);

    int64_t Read(void* buffer, int64_t count) override;
    int64_t Write(const void*, int64_t) override { return 0; }
    int64_t Position() const override { return fPosition; }
    void SetPosition(int64_t position) override { fPosition = position; }
    int64_t Size() const override { return fSectors * SectorSize; }

private:
    struct TExtent {
        int64_t Offset; // in sectors of this stream
        int64_t First;  // in sectors of the files
        int Cell;
    };

    void AddExtent(int cell, int64_t first, int64_t last);
    bool ReadFromFiles(int64_t sector);
    bool Load(int64_t sector);
    void NoteNavigation(int cell);
    void NotePacket();

    std::vector<std::pair<std::unique_ptr<TFileStream>, int64_t>> fFiles; // each with its number of sectors
    int64_t fSectorsInFiles = 0;
    std::vector<TExtent> fExtents;
    int64_t fSectors = 0;
    int64_t fPosition = 0;
    std::array<uint8_t, SectorSize> fSector = {};
    int64_t fLoaded = -1;

    int fSubpictureStream;
    TCellNotes& fNotes;
    QByteArray fSubpicture; // the part that was read so far
    std::optional<TMediaTime> fSubpictureTime;
};

}
