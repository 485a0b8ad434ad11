/*
 * Joins the cells of a disc to one seekable stream and takes notes about menus, cells and
 * subpictures on the way. AddCell turns each cell into extents, which map sectors of the stream to
 * sectors of the files. Read gets its data through Load, which passes a newly read sector to one
 * of the two note functions, so notes exist only for what was read. All cells are to be added
 * before the first read, as AddCell uses the same sector buffer.
 */
#include "platform/disc/cell_stream.h"

#include <algorithm>
#include <cstring>

namespace pixolan {

// A sector that begins a group of pictures holds two packets of navigation: one for the buttons, one for
// searching.
static constexpr int ButtonsPacket = 0x2D, SearchPacket = 0x407;
// More than the notes of any stretch that is read ahead of the picture.
static constexpr size_t MostNotes = 2048;

static bool IsNavigation(std::span<const uint8_t> sector) {
    return DiscNumber(sector, 0x26, 4) == 0x1BF && DiscNumber(sector, 0x400, 4) == 0x1BF;
}

static TMediaTime TimeOfTicks(uint64_t ticks) {
    // Multiplying first keeps the fractions of a second: 45000 ticks are half a MediaSecond.
    return TMediaTime(ticks) * MediaSecond / 90000;
}

TCellStream::TCellStream(const QStringList& files, int subpictureStream, TCellNotes& notes)
    : fSubpictureStream(subpictureStream), fNotes(notes) {
    // Sector numbers run on from file to file, so the list ends at the first file that can't be
    // opened. A later one would stand at the wrong place.
    try {
        for (const QString& name : files) {
            auto file = std::make_unique<TFileStream>(name, fmOpenRead);
            const int64_t sectors = file->Size() / SectorSize;
            fFiles.emplace_back(std::move(file), sectors);
            fSectorsInFiles += sectors;
        }
    } catch (const EFileError&) {
    }
}

void TCellStream::AddExtent(int cell, int64_t first, int64_t last) {
    last = std::min(last, fSectorsInFiles - 1);
    if (first > last)
        return;
    // The offset is the length so far. This keeps the extents sorted, as the search in Load needs.
    fExtents.push_back({fSectors, first, cell});
    fSectors += last - first + 1;
}

void TCellStream::AddCell(int index, const TDiscCell& cell) {
    if (!cell.IsInterleaved)
        return AddExtent(index, cell.FirstSector, cell.LastSector);
    // Groups of other angles or versions lie in between. Each group says how long it is, and where the next
    // one of this cell begins.
    for (int64_t sector = cell.FirstSector;
         sector <= cell.LastSector && ReadFromFiles(sector) && IsNavigation(fSector);) {
        // The field holds the distance to the group's last sector, hence the 1.
        const int64_t length = int64_t(DiscNumber(fSector, SearchPacket + 8, 4)) + 1;
        const int64_t step = DiscNumber(fSector, SearchPacket + 0x13A, 4) & 0x3FFFFFFF;
        AddExtent(index, sector, sector + length - 1);
        // The length is at least 1, so the loop advances even when the step is 0. From sector
        // 1000, a length of 200 and a step of 600 give the extent 1000 to 1199 and go on at 1600.
        sector += std::max(step, length);
    }
}

bool TCellStream::ReadFromFiles(int64_t sector) {
    for (const auto& [file, sectors] : fFiles) {
        // With files of 500 and 300 sectors, sector 620 is number 120 of the second file.
        if (sector < sectors) {
            file->SetPosition(sector * SectorSize);
            return file->Read(fSector.data(), SectorSize) == SectorSize;
        }
        sector -= sectors;
    }
    return false;
}

bool TCellStream::Load(int64_t sector) {
    if (sector == fLoaded)
        return true;
    // After a jump, the rest of a half-read subpicture won't follow, so it is given up.
    if (sector != fLoaded + 1)
        fSubpictureTime.reset();
    // The buffer is about to be overwritten and counts as empty until everything has succeeded.
    fLoaded = -1;
    // The extent before the first one that begins later contains the sector: with offsets 0, 100
    // and 250, sector 120 lies in the second. Read has checked that the sector is within the
    // stream.
    const TExtent& extent = *std::prev(std::ranges::upper_bound(fExtents, sector, {}, &TExtent::Offset));
    if (!ReadFromFiles(extent.First + sector - extent.Offset))
        return false;
    if (IsNavigation(fSector))
        NoteNavigation(extent.Cell);
    else
        NotePacket();
    if (fNotes.IsEncrypted)
        return false;
    fLoaded = sector;
    return true;
}

int64_t TCellStream::Read(void* buffer, int64_t count) {
    int64_t done = 0;
    while (done < count && fPosition >= 0 && fPosition < Size() && Load(fPosition / SectorSize)) {
        const int64_t offset = fPosition % SectorSize, length = std::min(count - done, SectorSize - offset);
        std::memcpy(static_cast<char*>(buffer) + done, fSector.data() + offset, size_t(length));
        done += length;
        fPosition += length;
    }
    return done;
}

void TCellStream::NoteNavigation(int cell) {
    auto number = [&](int offset, int count) { return DiscNumber(fSector, ButtonsPacket + offset, count); };
    if (fNotes.Cells.size() >= MostNotes * 16)
        return;
    const TMediaTime time = TimeOfTicks(number(0x0C, 4));
    fNotes.Cells[time] = cell;
    // A menu without buttons is noted too.
    TDiscMenu& menu = fNotes.Menus[time] = {};
    if ((number(0x60, 2) & 3) == 0)
        return;
    menu.Start = TimeOfTicks(number(0x62, 4));
    menu.End = TimeOfTicks(number(0x66, 4));
    menu.FirstSelected = int(number(0x74, 1) & 63);
    // The count could be up to 63, but 36 entries of 18 bytes end at byte 835, before the search
    // packet.
    for (int i = 0; i < std::min(int(number(0x71, 1) & 63), 36); ++i) {
        const int at = 0x8E + 18 * i, across = int(number(at, 3)), down = int(number(at + 3, 3));
        // Each three bytes hold two bits of flags, then the first and the last pixel with 10 bits
        // each. The last is included, so 100 to 199 becomes 100 to 200. Colors 1 to 3 select an
        // entry of 8 bytes; 0 means none.
        const int colors = across >> 22;
        menu.Buttons.push_back(
            {{across >> 12 & 1023, down >> 12 & 1023, (across & 1023) + 1, (down & 1023) + 1},
             colors ? uint32_t(number(0x76 + 8 * (colors - 1), 4)) : 0,
             down >> 22 != 0,
             number(at + 10, 8)});
    }
}

void TCellStream::NotePacket() {
    // The pack header has 14 bytes and up to 7 bytes of stuffing.
    const int start = 14 + (fSector[13] & 7);
    auto number = [&](int offset, int count) { return int64_t(DiscNumber(fSector, start + offset, count)); };
    const int64_t code = number(0, 4);
    if (DiscNumber(fSector, 0, 4) != 0x1BA || (code != 0x1E0 && code != 0x1BD))
        return;
    if (number(6, 1) & 0x30)
        fNotes.IsEncrypted = true;
    // The packet's length counts from its seventh byte and is cut at the sector's end. The byte at
    // `first` is the number of the substream, so the data begins one later.
    const int64_t first = start + 9 + number(8, 1),
                  end = std::min<int64_t>(start + 6 + number(4, 2), SectorSize);
    if (code != 0x1BD || first >= end || fSector[size_t(first)] != 0x20 + fSubpictureStream)
        return;
    // Only the first packet of a subpicture has a time: 33 bits in three pieces, with a marker bit after
    // each.
    if (number(7, 1) & 0x80) {
        // The bytes 21 00 03 00 05 give 1 * 32768 + 2 = 32770 ticks.
        fSubpictureTime = TimeOfTicks(
            uint64_t((number(9, 1) >> 1 & 7) << 30 | number(10, 2) >> 1 << 15 | number(12, 2) >> 1));
        fSubpicture.clear();
    }
    if (!fSubpictureTime)
        return;
    fSubpicture.append(reinterpret_cast<const char*>(fSector.data()) + first + 1, end - first - 1);
    // A subpicture begins with its own size in two bytes and is complete when that many have
    // arrived.
    if (fSubpicture.size() >= 2 &&
        fSubpicture.size() >= (uint8_t(fSubpicture[0]) << 8 | uint8_t(fSubpicture[1]))) {
        if (fNotes.Subpictures.size() < MostNotes)
            fNotes.Subpictures[*fSubpictureTime] = fSubpicture;
        fSubpictureTime.reset();
    }
}

}
