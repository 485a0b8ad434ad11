// Bits are numbered from 63, the highest of the first byte, down to 0.
#include "platform/disc/disc_commands.h"

#include <algorithm>

#include <QRandomGenerator>

namespace pixolan {

// The registers describe a player in English, of every region, without a parental lock.
TDiscMachine::TDiscMachine() {
    // Two letters share a register, the first in the high byte.
    System[0] = System[16] = System[18] = 'e' << 8 | 'n';
    System[SoundStream] = 15;
    System[SubpictureStream] = 62;
    System[Angle] = System[TitleNumber] = System[TitleInSet] = System[ChapterNumber] = 1;
    System[12] = 'U' << 8 | 'S';
    System[ParentalLevel] = 15;
    System[14] = 0x0C00;
    System[15] = 0x7CFC;
    System[20] = 1;
    SelectButton(1);
}

uint16_t TDiscMachine::General(int index) const {
    const std::optional<TMediaTime>& since = fCountsSince[size_t(index)];
    // A counting register stores only its start: set to 10, it reads 13 after 3.5 seconds.
    return uint16_t(fGeneral[size_t(index)] + (since ? (SystemMediaTime() - *since) / MediaSecond : 0));
}

void TDiscMachine::SetGeneral(int index, int64_t value) {
    // Results stop at the limits instead of wrapping: 5 - 7 gives 0, and 65535 + 1 stays 65535. A
    // counting register goes on counting from the new value.
    fGeneral[size_t(index)] = uint16_t(std::clamp<int64_t>(value, 0, 0xFFFF));
    if (fCountsSince[size_t(index)])
        fCountsSince[size_t(index)] = SystemMediaTime();
}

uint16_t TDiscMachine::Register(int code) const {
    // Codes with the top bit mean system registers: 0x88 is Button, while 0x03 is general register
    // 3. Indexes 24 to 31 don't exist and read as 0.
    if (!(code & 0x80))
        return General(code & 15);
    return size_t(code & 31) < System.size() ? System[size_t(code & 31)] : 0;
}

// An operand has two bytes. It is a number, or the second byte is the code of a register.
uint16_t TDiscMachine::Operand(bool immediate, int highestBit) const {
    return immediate ? uint16_t(Field(highestBit, 16)) : Register(Field(highestBit - 8, 8));
}

bool TDiscMachine::Compare(int left, int right) const {
    // Three bits choose the comparison; 0 stands for no condition and holds at once.
    const bool results[] = {true,          (left & right) != 0, left == right, left != right,
                            left >= right, left > right,        left <= right, left < right};
    return results[Field(54, 3)];
}

void TDiscMachine::Calculate(int target, int highestBit) {
    // Both operands are read before anything is written, which the exchange relies on: the source
    // gets the old target here, and the target gets b at the end.
    const int64_t a = General(target), b = Operand(Field(60, 1), highestBit);
    const int operation = Field(59, 4);
    if (operation == 2) // exchange
        SetGeneral(Field(highestBit - 12, 4), a);
    // The range is 1 to b. bounded() needs a positive limit, so a b of 0 gives 1.
    const int64_t random = operation == 8 && b > 0 ? QRandomGenerator::global()->bounded(int(b)) + 1 : 1;
    // The index is the operation's number. 64 bits hold even 65535 * 65535, which SetGeneral then
    // limits. Operations 0 and 12 to 15 change nothing.
    const int64_t results[] = {
        a, b, b, a + b, a - b, a * b, b ? a / b : 0xFFFF, b ? a % b : 0xFFFF, random, a & b, a | b, a ^ b};
    if (operation > 0 && size_t(operation) < std::size(results))
        SetGeneral(target, results[operation]);
}

void TDiscMachine::SetSystem() {
    const bool immediate = Field(60, 1);
    switch (Field(59, 4)) {
    case 1: // a byte each for sound, subpicture and angle, whose top bit says whether it is set
        // The loop index is also the register's: SoundStream, SubpictureStream, Angle. A byte of
        // 0x82 sets the number 2, or copies general register 2 when the command isn't immediate.
        for (int i = 1; i <= 3; ++i)
            if (const int byte = Field(47 - 8 * i, 8); byte & 0x80)
                System[size_t(i)] = immediate ? byte & 0x7F : General(byte & 15);
        break;
    case 2:
        System[9] = Operand(immediate, 47);
        System[10] = uint16_t(Field(30, 15));
        break;
    case 3:
        // This bypasses SetGeneral, as the next line decides anew whether the register counts.
        fGeneral[size_t(Field(19, 4))] = Operand(immediate, 47);
        fCountsSince[size_t(Field(19, 4))] = Field(23, 1) ? std::optional(SystemMediaTime()) : std::nullopt;
        break;
    case 6:
        // The operand already has the register's form, with the button in the upper six bits: 2048
        // is button 2.
        System[Button] = Operand(immediate, 31);
        break;
    }
}

std::optional<TDiscJump> TDiscMachine::LinkNearby() {
    // Button 0 leaves the selection as it is.
    if (Field(15, 6))
        SelectButton(Field(15, 6));
    const int kind = Field(4, 5);
    const bool known = kind == TDiscJump::Resume || (kind <= TDiscJump::TailOfChain && kind % 4 != 0);
    return known ? std::optional(TDiscJump{TDiscJump::TKind(kind)}) : std::nullopt;
}

std::optional<TDiscJump> TDiscMachine::Link() {
    const int kind = Field(51, 4);
    // Only these kinds have a button in bits 15 to 10. In kind 4 these bits belong to the chain's
    // number, and kind 1 leaves the button to LinkNearby.
    if (kind >= 5 && kind <= 7 && Field(15, 6))
        SelectButton(Field(15, 6));
    switch (kind) {
    case 1:
        return LinkNearby();
    case 4:
        return TDiscJump{TDiscJump::Chain, Field(14, 15)};
    case 5:
        return TDiscJump{TDiscJump::Chapter, Field(9, 10)};
    case 6:
        return TDiscJump{TDiscJump::Program, Field(6, 7)};
    case 7:
        return TDiscJump{TDiscJump::Cell, Field(7, 8)};
    default:
        return std::nullopt;
    }
}

std::optional<TDiscJump> TDiscMachine::Jump() const {
    const int kind = Field(51, 4);
    switch (kind) {
    case 1:
        return TDiscJump{TDiscJump::Exit};
    case 2:
        return TDiscJump{TDiscJump::Title, Field(22, 7)};
    case 3:
    case 5:
        return TDiscJump{.Kind = TDiscJump::TitleInSet,
                         .Number = Field(22, 7),
                         .AtChapter = kind == 5 ? Field(41, 10) : 0};
    case 6:
    case 8: {
        // The two bits count on from FirstPlay, so the order of the last four kinds in the enum
        // matters: 2 gives SetMenu.
        TDiscJump jump{TDiscJump::TKind(TDiscJump::FirstPlay + Field(23, 2))};
        jump.Number = jump.Kind == TDiscJump::DiscChain ? Field(46, 15) : Field(19, 4);
        // Kind 8 names a cell to come back to. It leaves Set at 0, the current set.
        if (kind == 8) {
            jump.ResumeCell = Field(31, 8);
        } else {
            jump.Set = Field(31, 8);
            jump.InSet = Field(39, 8);
        }
        return jump;
    }
    default:
        return std::nullopt;
    }
}

// The condition stands at another place in each kind of command, where the other fields leave room.
std::optional<TDiscJump> TDiscMachine::Execute(size_t& nextLine) {
    const bool immediate = Field(55, 1);
    auto holdsInMiddle = [&](int code) { return Compare(Register(code), Operand(immediate, 31)); };
    auto holdsAtEnd = [&] { return Compare(Register(Field(15, 8)), Register(Field(7, 8))); };
    switch (const int kind = Field(63, 3)) {
    case 0: // go to a line, break, or raise the parental level and go to a line
        if (const int what = Field(51, 4); what >= 1 && what <= 3 && holdsInMiddle(Field(39, 8))) {
            if (what == 3)
                System[ParentalLevel] = uint16_t(Field(11, 4));
            nextLine = what == 2 ? SIZE_MAX : size_t(Field(7, 8)) - 1;
        }
        return std::nullopt;
    case 1:
        // Bit 60 tells jumps to other titles or menus from links within the chain.
        if (Field(60, 1))
            return holdsAtEnd() ? Jump() : std::nullopt;
        return holdsInMiddle(Field(39, 8)) ? Link() : std::nullopt;
    case 2:
        if (!holdsAtEnd())
            return std::nullopt;
        // The registers are set before the link, so a button in the link wins over one set here.
        SetSystem();
        return Link();
    case 3:
        if (!Compare(Register(Field(47, 8)), Operand(immediate, 15)))
            return std::nullopt;
        // The number to calculate with sits in bits 31 to 16, as the condition takes the lowest
        // 16.
        Calculate(Field(35, 4), 31);
        return Link();
    case 4:
        // The calculation comes first, and the condition tests its result: a register of 1 that is
        // lowered by 1 is compared as 0.
        Calculate(Field(51, 4), 47);
        return holdsInMiddle(Field(51, 4)) ? LinkNearby() : std::nullopt;
    case 5:
    case 6: {
        // An immediate number for the calculation fills bits 47 to 32, so the registers to compare
        // move down to bits 31 to 16.
        const bool holds = Field(60, 1) ? Compare(Register(Field(31, 8)), Register(Field(23, 8)))
                                        : holdsInMiddle(Field(47, 8));
        if (holds)
            Calculate(Field(51, 4), 47);
        // The condition governs the calculation in both kinds, but the link only in kind 5.
        return holds || kind == 6 ? LinkNearby() : std::nullopt;
    }
    default:
        return std::nullopt;
    }
}

std::optional<TDiscJump> TDiscMachine::Run(std::span<const uint64_t> commands, int& steps) {
    for (size_t line = 0; line < commands.size();) {
        // Commands can go back to earlier lines and loop forever; the count ends that. It belongs
        // to the caller, so several runs can share one limit.
        if (--steps < 0)
            return TDiscJump{TDiscJump::Exit};
        // The line advances before the command runs, so that Execute can replace it with another
        // target.
        fCommand = commands[line++];
        if (const std::optional<TDiscJump> jump = Execute(line))
            return jump;
    }
    return std::nullopt;
}

}
