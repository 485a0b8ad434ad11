/*
 * Plays the current place of a DVD in pieces, joining cells into one film up to the first that
 * needs a pause, a command or a new clock. Read and Show deliver the piece, StillTime tells how
 * long its end is held, and Continue runs the last cell's command and lets Follow find the next
 * place. While the film is read, the cell stream fills fNotes with cells, menus and subpictures,
 * which Show takes up when their time comes. Callers see times that count from the start of the
 * chain, whereas the film counts from the start of the piece, and fPieceStart converts between
 * them.
 */
#include "platform/disc/navigator.h"

#include <algorithm>

namespace pixolan {

static constexpr int StillForEver = 255;

std::unique_ptr<TDiscNavigator> TDiscNavigator::Open(const QString& path) {
    std::optional<TDiscTables> tables = TDiscTables::Read(path);
    if (!tables || !VideoEngineOpt())
        return nullptr;
    // The constructor is private, so std::make_unique could not call it.
    std::unique_ptr<TDiscNavigator> disc(new TDiscNavigator(std::move(*tables)));
    disc->Follow(TDiscJump{TDiscJump::FirstPlay});
    return disc;
}

TDiscLocation TDiscNavigator::Location() const {
    const std::lock_guard lock(fLocationLock);
    return fLocation;
}

void TDiscNavigator::UpdateLocation() {
    // A stopped navigator has no chain to describe, so the last location remains.
    if (fPlace.Domain == TDomain::Stopped)
        return;
    TDiscLocation location{0, 0, Chain().Length, Chain().FrameTime};
    if (fPlace.Domain == TDomain::Titles) {
        location.Title = fMachine.System[TDiscMachine::TitleNumber];
        // The register is set along with the location, so that the disc's commands see the chapter
        // being played.
        location.Chapter = fMachine.System[TDiscMachine::ChapterNumber] = uint16_t(CurrentChapter());
    }
    const std::lock_guard lock(fLocationLock);
    fLocation = location;
}

// Pieces

void TDiscNavigator::OpenPiece() {
    // The film goes first, because its stream refers to fNotes, which is replaced next.
    fFilm.reset();
    fNotes = {};
    fMenu = {};
    fSubpicture.reset();
    UpdateLocation();
    const std::vector<TDiscCell>& cells = Chain().Cells;
    // Without a cell there is no film, and Read then reports the end at once. This is also the
    // state after Follow has stopped.
    if (size_t(fPlace.Cell) >= cells.size())
        return;
    auto stream = std::make_unique<TCellStream>(
        fTables.FilmFiles(fPlace.Set, fPlace.Domain != TDomain::Titles), SubpictureStream(), fNotes);
    // The step skips the other angles of a block and picks the chosen one in the next. With angle
    // 2, a plain cell 0, a block of cells 1 to 3 and a plain cell 4 are played as 0, 2, 4.
    for (int i = fPlace.Cell; i < int(cells.size()); i = CellOfAngle(BehindBlock(i))) {
        const TDiscCell& cell = cells[size_t(i)];
        // A clock that starts anew within a film would upset its times. At the first cell it does
        // no harm, as the film begins there.
        if (i > fPlace.Cell && cell.RestartsClock)
            break;
        stream->AddCell(i, cell);
        fLastCell = i;
        // Stills and commands are handled between pieces, by StillTime and Continue, so such a
        // cell must be the last of its piece.
        if (cell.StillSeconds || cell.Command)
            break;
    }
    fPieceStart = StartOf(fPlace.Cell);
    fFilm = Engine<IVideoEngine>().OpenFilm(std::move(stream), TContainers::ProgramStream);
    if (!fFilm)
        return;
    ChooseStreams();
    if (fPlace.Time > fPieceStart)
        fFilm->Seek(fPlace.Time - fPieceStart);
}

// A chain maps the streams that the registers name to those in its files.
void TDiscNavigator::ChooseStreams() {
    const size_t wanted = fMachine.System[TDiscMachine::SoundStream];
    // The top bit marks a stream that the chain offers. A register of 8 or more, or one that names
    // a stream not offered, falls back to the first entry. An entry of 0x8200 then asks for the
    // sound stream whose Id ends in 2.
    const uint16_t mapped =
        Chain().SoundStreams[wanted < 8 && (Chain().SoundStreams[wanted] & 0x8000) ? wanted : 0];
    int sound = fFilm->FirstStream(TStreamKind::Sound);
    for (size_t i = 0; i < Streams().size(); ++i)
        if (Streams()[i].Kind == TStreamKind::Sound && (Streams()[i].Id & 7) == (mapped >> 8 & 7))
            sound = int(i);
    for (int stream : {fFilm->FirstStream(TStreamKind::Pictures), sound})
        fFilm->Use(stream, TStreamUse::Decoded);
}

int TDiscNavigator::SubpictureStream() {
    const bool inTitle = fPlace.Domain == TDomain::Titles;
    // The low six bits are the stream's number; the next bit, 64, tells whether it is shown and is
    // tested in Show.
    const size_t wanted = fMachine.System[TDiscMachine::SubpictureStream] & 63;
    const uint32_t mapped = Chain().SubpictureStreams[inTitle && wanted < 32 ? wanted : 0];
    const TTitleSet& set = fTables.Set(fPlace.Set);
    // An entry holds one stream number for each picture shape: 0x03020100 gives 2 for wide
    // pictures and 3 for others.
    return int(mapped >> ((inTitle ? set.HasWideTitles : set.HasWideMenus) ? 16 : 24) & 31);
}

// Looks into several titles, as menus and the first sectors of a title are often not encrypted.
bool TDiscNavigator::IsEncrypted() {
    // The condition asks whether an answer exists, not whether it is false, so the titles are
    // probed once at most. The loop ends at the first encrypted one.
    for (size_t i = 0; !fIsEncrypted && i < std::min<size_t>(fTables.Titles.size(), 4); ++i) {
        TCellNotes notes;
        TCellStream beginning(fTables.FilmFiles(fTables.Titles[i].Set, false), 0, notes);
        beginning.AddCell(0, {.FirstSector = 0, .LastSector = 500});
        beginning.ReadBytes(beginning.Size());
        if (notes.IsEncrypted)
            fIsEncrypted = true;
    }
    fIsEncrypted = fIsEncrypted.value_or(false);
    // The notes are asked anew each time, as the current piece may turn out to be encrypted later.
    return *fIsEncrypted || fNotes.IsEncrypted;
}

TStartResult TDiscNavigator::Start() {
    return IsEncrypted() ? TStartResult::Failed : TStartResult::Started;
}

const std::vector<TMediaStream>& TDiscNavigator::Streams() const {
    static const std::vector<TMediaStream> none;
    return fFilm ? fFilm->Streams() : none;
}

TReadResult TDiscNavigator::Read(TMediaSample& sample) {
    const TReadResult result = fFilm ? fFilm->Read(sample) : TReadResult::End;
    sample.Time += fPieceStart;
    return fNotes.IsEncrypted ? TReadResult::Error : result;
}

bool TDiscNavigator::Seek(TMediaTime time) {
    const std::vector<TDiscCell>& cells = Chain().Cells;
    if (cells.empty())
        return false;
    // The latest possible time is one frame before the end, so that there is still a picture to
    // show. Taking the maximum last gives 0 for a chain without length.
    fPlace.Time = time = std::max<TMediaTime>(std::min(time, Chain().Length - Chain().FrameTime), 0);
    TMediaTime start = 0;
    // With cells of 10, 20 and 30 seconds and a time of 15, the sums are 10 and 30, and the loop
    // ends with the second cell.
    for (int i = 0; i < int(cells.size()) && start <= time; i = BehindBlock(i)) {
        fPlace.Cell = CellOfAngle(i);
        start += cells[size_t(fPlace.Cell)].Length;
    }
    OpenPiece();
    return true;
}

TMediaTime TDiscNavigator::StillTime() {
    const std::vector<TDiscCell>& cells = Chain().Cells;
    if (size_t(fLastCell) >= cells.size() || !fFilm)
        return 0;
    const int own = cells[size_t(fLastCell)].StillSeconds;
    const bool isLast = BehindBlock(fLastCell) == int(cells.size());
    // The chain's own still applies behind its last cell only, and only if that cell has none.
    const int seconds = own == 0 && isLast ? Chain().StillSeconds : own;
    return seconds == StillForEver ? ForEver : seconds * MediaSecond;
}

bool TDiscNavigator::Continue() {
    const TProgramChain& chain = Chain();
    if (size_t(fLastCell) >= chain.Cells.size())
        return false;
    const TDiscCell& cell = chain.Cells[size_t(fLastCell)];
    // NextCell counts from the current place, which may still be an earlier cell of the piece.
    fPlace.Cell = fLastCell;
    TNext jump;
    if (cell.Command >= 1 && cell.Command <= int(chain.CellCommands.size()))
        jump = fMachine.Run({&chain.CellCommands[size_t(cell.Command - 1)], 1}, fSteps);
    // The steps are not refilled here, so cells that lead to each other without showing a picture
    // use them up, and Follow stops.
    return Follow(jump.value_or(TDiscJump{TDiscJump::NextCell}));
}

// Overlays

// Removes the notes whose time has come, and returns the last of them.
template <typename T>
static std::optional<std::pair<TMediaTime, T>> TakeDue(std::map<TMediaTime, T>& notes, TMediaTime clock) {
    // A note at exactly this time is due as well: with notes at 10, 20 and 30 and a clock of 20,
    // the one at 20 is returned and the one at 30 stays.
    const auto end = notes.upper_bound(clock);
    if (end == notes.begin())
        return std::nullopt;
    std::pair<TMediaTime, T> last = std::move(*std::prev(end));
    notes.erase(notes.begin(), end);
    return last;
}

void TDiscNavigator::FollowNotes(TMediaTime clock) {
    if (const auto cell = TakeDue(fNotes.Cells, clock); cell && cell->second > fPlace.Cell) {
        fPlace.Cell = cell->second;
        UpdateLocation();
    }
    if (const auto unit = TakeDue(fNotes.Subpictures, clock)) {
        fSubpictureTime = unit->first;
        fSubpicture = DecodeSubpicture(unit->second);
    }
    if (auto menu = TakeDue(fNotes.Menus, clock)) {
        // A menu may be noted repeatedly while it is shown. Only one with another start sets its
        // first button, or the user's selection would be lost.
        if (menu->second.FirstSelected && (fMenu.Buttons.empty() || fMenu.Start != menu->second.Start))
            fMachine.SelectButton(menu->second.FirstSelected);
        fMenu = std::move(menu->second);
        // The register may name a button that this menu does not have.
        if (!fMenu.Buttons.empty() && !SelectedButton())
            fMachine.SelectButton(1);
    }
    if (clock - Chain().FrameTime > fMenu.End)
        fMenu = {};
}

TVideoPicture TDiscNavigator::Show(const TMediaSample& sample) {
    if (!fFilm)
        return sample.Picture;
    // A picture proves that the disc is not going round in circles, so the allowance begins anew.
    fSteps = StepsWithoutPicture;
    fPlace.Time = sample.Time;
    // Notes carry the film's own clock, so the chain's time is converted back. Half a frame more
    // lets a note stamped slightly later go with this picture.
    const TMediaTime clock = fFilm->Origin() + sample.Time - fPieceStart + Chain().FrameTime / 2;
    FollowNotes(clock);
    const bool wanted =
        fPlace.Domain != TDomain::Titles || (fMachine.System[TDiscMachine::SubpictureStream] & 64);
    if (!fSubpicture || !(wanted || fSubpicture->IsForced) || clock - fSubpictureTime < fSubpicture->Start ||
        clock - fSubpictureTime >= fSubpicture->End)
        return sample.Picture;
    return LaySubpictureOver(sample.Picture, fSubpicture, Chain().Palette, SelectedButton());
}

// Buttons

const TDiscButton* TDiscNavigator::SelectedButton() const {
    // If no button is selected, 0 - 1 becomes a huge index, which fails the test and gives null.
    const size_t index = size_t(fMachine.SelectedButton() - 1);
    return index < fMenu.Buttons.size() ? &fMenu.Buttons[index] : nullptr;
}

bool TDiscNavigator::SelectAt(TPoint point) {
    for (size_t i = 0; i < fMenu.Buttons.size(); ++i)
        if (fMenu.Buttons[i].Area.Contains(point)) {
            // Where areas overlap, the first button wins. Merely selecting it returns false, since
            // the same piece goes on.
            fMachine.SelectButton(int(i) + 1);
            return fMenu.Buttons[i].ActsWhenSelected && ActivateButton();
        }
    return false;
}

bool TDiscNavigator::ActivateButton() {
    const TDiscButton* button = SelectedButton();
    fSteps = StepsWithoutPicture;
    // The button lies in fMenu, which Follow empties, so it must not be used after the jump. A
    // command that gives no jump leaves the piece playing.
    const TNext jump = button ? fMachine.Run({&button->Command, 1}, fSteps) : std::nullopt;
    if (jump)
        Follow(jump);
    return jump.has_value();
}

}
