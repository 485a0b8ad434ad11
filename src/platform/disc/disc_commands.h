// The small language in which a DVD says what is played next. Its commands have 8 bytes and work on 16
// general registers and 24 of the system.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "platform/video/media.h"

namespace pixolan {

// The target of a jump.
struct TDiscJump {
    // clang-format off
    enum TKind : uint8_t {
        // Within the chain or its table. The kinds up to `Resume` have the numbers that commands use.
        TopCell = 1, NextCell, PreviousCell, TopProgram = 5, NextProgram, PreviousProgram,
        TopChain = 9, NextChain, PreviousChain, ChainAbove, TailOfChain, Resume = 16,
        Chain, Chapter, Program, Cell,
        // To another title or menu
        Exit, Title, TitleInSet, FirstPlay, DiscMenu, SetMenu, DiscChain
    };
    // clang-format on

    TKind Kind;
    int Number = 0;                     // of the cell, chapter, title or menu that the kind names
    int Set = 0;                        // SetMenu: the set of titles; 0: the current one
    int InSet = 0;                      // SetMenu: the title that becomes current; 0: no change
    int AtChapter = 0;                  // TitleInSet: the chapter to begin with; 0: the first
    std::optional<int> ResumeCell = {}; // the cell to which the disc can return later; 0: the current place
};

class TDiscMachine {
public:
    // Indexes of the system's registers.
    // clang-format off
    enum : uint8_t {
        SoundStream = 1, SubpictureStream, Angle, TitleNumber, TitleInSet, ChainNumber, ChapterNumber, Button,
        ParentalLevel = 13
    };
    // clang-format on

    TDiscMachine();

    // Returns the first jump, or nothing when the commands end without one. Each command takes one of the
    // `steps`; when none is left, the jump is an Exit.
    std::optional<TDiscJump> Run(std::span<const uint64_t> commands, int& steps);

    uint16_t General(int index) const;
    int SelectedButton() const { return System[Button] >> 10; }
    void SelectButton(int number) { System[Button] = uint16_t(number << 10); }

    std::array<uint16_t, 24> System = {};

private:
    int Field(int highestBit, int count) const {
        return int(fCommand >> (highestBit + 1 - count) & ((1u << count) - 1));
    }
    uint16_t Register(int code) const;
    uint16_t Operand(bool immediate, int highestBit) const;
    bool Compare(int left, int right) const;
    void SetGeneral(int index, int64_t value);
    void Calculate(int target, int highestBit);
    void SetSystem();
    std::optional<TDiscJump> Execute(size_t& nextLine);
    std::optional<TDiscJump> Link();
    std::optional<TDiscJump> LinkNearby();
    std::optional<TDiscJump> Jump() const;

    uint64_t fCommand = 0;
    std::array<uint16_t, 16> fGeneral = {};
    std::array<std::optional<TMediaTime>, 16> fCountsSince; // only of registers that count seconds
};

}
