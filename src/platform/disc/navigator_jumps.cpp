// Follows jumps to the next cell that can be played.
#include "platform/disc/navigator.h"

#include <algorithm>

namespace pixolan {

// Returned where a number leads nowhere. Follow ends at it and stops the navigator.
static constexpr TDiscJump Exit{TDiscJump::Exit};

const std::vector<TProgramChain>& TDiscNavigator::Chains() {
    const TTitleSet& set = fTables.Set(fPlace.Set);
    return fPlace.Domain == TDomain::Titles ? set.Chains : set.Menus;
}

// Returns an empty chain when the place has none, so callers can read its cells or length without
// a test. The chain is looked up from fPlace at each call, so a reference taken before a jump
// still means the old one.
const TProgramChain& TDiscNavigator::Chain() {
    static const TProgramChain none;
    if (fPlace.Domain == TDomain::FirstPlay)
        return fTables.FirstPlay;
    const bool exists =
        fPlace.Domain != TDomain::Stopped && fPlace.Chain >= 1 && fPlace.Chain <= int(Chains().size());
    return exists ? Chains()[size_t(fPlace.Chain - 1)] : none;
}

// A cell with angle 3 at index 6 belongs to a block that begins at 4. A cell outside any block is
// its own first, and an index behind the list comes back unchanged.
int TDiscNavigator::FirstOfBlock(int cell) {
    const std::vector<TDiscCell>& cells = Chain().Cells;
    return size_t(cell) < cells.size() ? std::max(cell - std::max(cells[size_t(cell)].Angle - 1, 0), 0)
                                       : cell;
}

// Moves on by at least one cell. An angle of 1 begins a new block, so two blocks in a row stay
// apart.
int TDiscNavigator::BehindBlock(int cell) {
    const std::vector<TDiscCell>& cells = Chain().Cells;
    do
        ++cell;
    while (size_t(cell) < cells.size() && cells[size_t(cell)].Angle > 1);
    return cell;
}

// Returns the first cell of the block when it has no such angle.
int TDiscNavigator::CellOfAngle(int cell) {
    // The register counts from 1: angle 2 in a block that begins at 4 means cell 5. For a plain
    // cell, the limit is the very next cell, which leaves the cell itself.
    const int first = FirstOfBlock(cell), chosen = first + fMachine.System[TDiscMachine::Angle] - 1;
    return chosen > first && chosen < BehindBlock(first) ? chosen : first;
}

TMediaTime TDiscNavigator::StartOf(int cell) {
    TMediaTime start = 0;
    // Adds one cell for each block, as the other angles are not played. A cell of 10 seconds and a
    // block with two angles of 20 seconds put the next cell at 30, not at 50.
    for (int i = 0; i < FirstOfBlock(cell); i = BehindBlock(i))
        start += Chain().Cells[size_t(CellOfAngle(i))].Length;
    return start;
}

int TDiscNavigator::CurrentProgram() {
    // With programs that begin at cells 0, 3 and 7, cell 4 is in program 2. The count is right
    // only if the first cells ascend, and it is 0 for a chain without programs.
    return int(std::ranges::count_if(Chain().Programs, [&](int first) { return first <= fPlace.Cell; }));
}

int TDiscNavigator::CurrentChapter() {
    const auto& titles = fTables.Set(fPlace.Set).Titles;
    // A register of 0 wraps to the largest number, which the loop rejects, so the answer is then
    // 1.
    const size_t title = size_t(fMachine.System[TDiscMachine::TitleInSet]) - 1;
    int found = 1;
    // The last match wins: if chapters begin at programs 1, 4 and 6 of this chain, program 5 lies
    // in the second of them.
    for (size_t i = 0; title < titles.size() && i < titles[title].size(); ++i)
        if (titles[title][i].Chain == fPlace.Chain && titles[title][i].Program <= CurrentProgram())
            found = int(i) + 1;
    return found;
}

// Returns the number of the menu's chain; 0 when there is none.
int TDiscNavigator::FindMenu(int set, int kind) {
    const std::vector<TProgramChain>& menus = fTables.Set(set).Menus;
    // Chains that are no entry hold -1 and so cannot match a kind of menu.
    const auto found = std::ranges::find(menus, kind, &TProgramChain::Entry);
    return found != menus.end() ? int(found - menus.begin()) + 1 : 0;
}

// Returns false when the disc has come to its end, or its commands go round in circles.
bool TDiscNavigator::Follow(TNext jump) {
    // Take carries out one jump and returns the one that results from it, until a cell can be
    // played. The same allowance of steps is handed to the commands.
    while (jump && jump->Kind != TDiscJump::Exit && --fSteps >= 0)
        jump = Take(*jump);
    // A jump that is left over is either Exit or one for which no steps remained.
    if (jump)
        fPlace.Domain = TDomain::Stopped;
    // Needed after a stop as well, to drop the film and menu of the old place.
    OpenPiece();
    return !jump;
}

TDiscNavigator::TNext TDiscNavigator::Take(const TDiscJump& jump) {
    // The point must be saved before the place and the registers change. Jumps from one menu to
    // another do not replace it, so the way back to the title is kept.
    if (jump.ResumeCell && fPlace.Domain == TDomain::Titles) {
        fResume = {fPlace, fMachine.System};
        // A cell of 0 means the exact place and time of leaving. Any other is a number from 1, and
        // its time is left at 0, so that Resume begins at the cell's start.
        if (*jump.ResumeCell > 0)
            fResume->Place = {TDomain::Titles, fPlace.Set, fPlace.Chain, *jump.ResumeCell - 1};
    }
    switch (jump.Kind) {
    case TDiscJump::TopCell:
        return EnterCell(fPlace.Cell);
    case TDiscJump::NextCell:
        // Behind the last cell, EnterCell turns this into the tail of the chain.
        return EnterCell(BehindBlock(fPlace.Cell));
    case TDiscJump::PreviousCell:
        // The cell before a block may be the last angle of another block; EnterCell brings it back
        // to the chosen angle. In the first cell, the jump starts that cell again.
        return EnterCell(std::max(FirstOfBlock(fPlace.Cell) - 1, 0));
    case TDiscJump::Cell:
        return EnterCell(jump.Number - 1);
    case TDiscJump::TopProgram:
        return EnterProgram(CurrentProgram());
    case TDiscJump::NextProgram:
        return EnterProgram(CurrentProgram() + 1);
    case TDiscJump::PreviousProgram:
        return EnterProgram(std::max(CurrentProgram() - 1, 1));
    case TDiscJump::Program:
        return EnterProgram(jump.Number);
    case TDiscJump::TopChain:
        return EnterChain(fPlace.Chain);
    case TDiscJump::NextChain:
        return EnterChain(Chain().Next);
    case TDiscJump::PreviousChain:
        return EnterChain(Chain().Previous);
    case TDiscJump::ChainAbove:
        return EnterChain(Chain().Above);
    case TDiscJump::Chain:
        return EnterChain(jump.Number);
    case TDiscJump::TailOfChain:
        return LeaveChain();
    case TDiscJump::Resume:
        return Resume();
    case TDiscJump::Chapter:
        // The chain's opening commands are skipped here, unlike for a jump to a title.
        return EnterTitle(fPlace.Set, fMachine.System[TDiscMachine::TitleInSet], jump.Number, false);
    case TDiscJump::Title:
        if (jump.Number < 1 || jump.Number > int(fTables.Titles.size()))
            return Exit;
        return EnterTitle(fTables.Titles[size_t(jump.Number - 1)].Set,
                          fTables.Titles[size_t(jump.Number - 1)].NumberInSet, 1, true);
    case TDiscJump::TitleInSet:
        return EnterTitle(fPlace.Set, jump.Number, std::max(jump.AtChapter, 1), true);
    case TDiscJump::FirstPlay:
        // The place comes first, as Chain depends on it. If the commands give no jump, or there
        // are none, the first title is played.
        fPlace = {TDomain::FirstPlay};
        return fMachine.Run(Chain().Before, fSteps).value_or(TDiscJump{TDiscJump::Title, 1});
    case TDiscJump::DiscMenu:
        return EnterMenu(0, FindMenu(0, jump.Number));
    case TDiscJump::DiscChain:
        return EnterMenu(0, jump.Number);
    case TDiscJump::SetMenu: {
        // A set of 0 in the jump stands for the current one.
        const int set = jump.Set ? jump.Set : fPlace.Set;
        // Must be set before EnterMenu, whose commands may ask for the title.
        if (jump.InSet)
            fMachine.System[TDiscMachine::TitleInSet] = uint16_t(jump.InSet);
        return EnterMenu(set, FindMenu(set, jump.Number));
    }
    default:
        return Exit;
    }
}

TDiscNavigator::TNext TDiscNavigator::EnterChain(int number, int program) {
    // The first-play chain has no list of its own. Its place has set 0, so the number is looked up
    // among the disc's menus.
    if (fPlace.Domain == TDomain::FirstPlay)
        fPlace.Domain = TDomain::Menus;
    if (number < 1 || number > int(Chains().size()))
        return Exit;
    // The place must be complete before the commands run, since Chain reads it to find them.
    fPlace.Chain = number;
    fPlace.Cell = 0;
    fPlace.Time = 0;
    if (fPlace.Domain == TDomain::Titles)
        fMachine.System[TDiscMachine::ChainNumber] = uint16_t(number);
    // A jump from these commands replaces the requested program, which is then forgotten.
    if (TNext jump = fMachine.Run(Chain().Before, fSteps))
        return jump;
    return EnterProgram(program);
}

TDiscNavigator::TNext TDiscNavigator::EnterProgram(int program) {
    const std::vector<int>& programs = Chain().Programs;
    // The -1 is no cell of any chain, so EnterCell goes to the chain's tail. This is how the next
    // program after the last one leaves the chain.
    return EnterCell(program >= 1 && program <= int(programs.size()) ? programs[size_t(program - 1)] : -1);
}

TDiscNavigator::TNext TDiscNavigator::EnterCell(int cell) {
    const std::vector<TDiscCell>& cells = Chain().Cells;
    // The test also catches negative numbers, which become huge as size_t. The place is left as it
    // was.
    if (size_t(cell) >= cells.size())
        return TDiscJump{TDiscJump::TailOfChain};
    fPlace.Cell = CellOfAngle(cell);
    fPlace.Time = StartOf(cell);
    return std::nullopt;
}

TDiscNavigator::TNext TDiscNavigator::EnterTitle(int set, int numberInSet, int chapter, bool runCommands) {
    const auto& titles = fTables.Set(set).Titles;
    // A number of 0 wraps and fails the test too, before anything has changed.
    if (size_t(numberInSet - 1) >= titles.size() ||
        size_t(chapter - 1) >= titles[size_t(numberInSet - 1)].size())
        return Exit;
    const TDiscChapter start = titles[size_t(numberInSet - 1)][size_t(chapter - 1)];
    fPlace = {TDomain::Titles, set, start.Chain};
    // Jumps within a set know only the number in that set, so the title's number on the disc is
    // searched for.
    for (size_t i = 0; i < fTables.Titles.size(); ++i)
        if (fTables.Titles[i].Set == set && fTables.Titles[i].NumberInSet == numberInSet)
            fMachine.System[TDiscMachine::TitleNumber] = uint16_t(i + 1);
    fMachine.System[TDiscMachine::TitleInSet] = uint16_t(numberInSet);
    fMachine.System[TDiscMachine::ChainNumber] = uint16_t(start.Chain);
    fMachine.System[TDiscMachine::ChapterNumber] = uint16_t(chapter);
    // The registers are set by now, so the chain's commands see the new title and chapter.
    return runCommands ? EnterChain(start.Chain, start.Program) : EnterProgram(start.Program);
}

TDiscNavigator::TNext TDiscNavigator::EnterMenu(int set, int chain) {
    fPlace = {TDomain::Menus, set};
    // FindMenu gives 0 for a missing menu, which EnterChain answers with Exit.
    return EnterChain(chain);
}

TDiscNavigator::TNext TDiscNavigator::LeaveChain() {
    // Without a jump from the closing commands, the next chain follows. If that is 0, EnterChain
    // ends the playback.
    return fMachine.Run(Chain().After, fSteps).value_or(TDiscJump{TDiscJump::NextChain});
}

TDiscNavigator::TNext TDiscNavigator::Resume() {
    if (!fResume)
        return Exit;
    // Registers outside this range keep what was set in the menu.
    for (size_t i = TDiscMachine::TitleNumber; i <= TDiscMachine::Button; ++i)
        fMachine.System[i] = fResume->Registers[i];
    fPlace = fResume->Place;
    const TNext next = EnterCell(fPlace.Cell);
    // EnterCell sets the time to the cell's start. The later of the two restores the moment of
    // leaving, or keeps the cell's start when the stored time is 0.
    fPlace.Time = std::max(fPlace.Time, fResume->Place.Time);
    return next;
}

// The user's commands

bool TDiscNavigator::PlayChapter(int title, int chapter) {
    if (title < 1 || title > int(fTables.Titles.size()) || chapter < 1 ||
        chapter > fTables.Titles[size_t(title - 1)].Chapters)
        return false;
    fSteps = StepsWithoutPicture;
    const TDiscTitle& wanted = fTables.Titles[size_t(title - 1)];
    // Skips the chain's opening commands, which could lead away from the chapter that the user
    // chose.
    Follow(EnterTitle(wanted.Set, wanted.NumberInSet, chapter, false));
    return true;
}

bool TDiscNavigator::PlayTime(int title, int seconds, int frames) {
    if (!PlayChapter(title, 1))
        return false;
    // PlayChapter must come first: the frame rate of the chain it enters decides how the time is
    // converted, and Seek works within that chain.
    Seek(TimeOfCode(seconds, frames, Chain().FrameTime));
    return true;
}

bool TDiscNavigator::ShowMenu(int kind) {
    constexpr int TitleMenu = 2;
    int set = kind == TitleMenu ? 0 : fPlace.Set;
    // In the disc's own menus there is no current title set, so the one that was left for the menu
    // is used, or else the first.
    if (kind != TitleMenu && set == 0)
        set = fResume ? fResume->Place.Set : 1;
    // Tested beforehand, because a jump to a missing menu would stop the playback.
    if (FindMenu(set, kind) == 0)
        return false;
    fSteps = StepsWithoutPicture;
    // The 0 for ResumeCell keeps the exact place in a title, so that the menu can lead back to it.
    Follow(TDiscJump{.Kind = kind == TitleMenu ? TDiscJump::DiscMenu : TDiscJump::SetMenu,
                     .Number = kind,
                     .Set = set,
                     .ResumeCell = 0});
    return true;
}

}
