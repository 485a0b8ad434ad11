// The small language in which a DVD says what is played next: commands of 8 bytes over 16 + 24 registers.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "platform/video/media.h"

namespace pixolan {

// Where a command wants to go.
struct TDiscJump {
    // clang-format off
    enum TKind : uint8_t {
        // Within the chain or its table. These have the numbers that commands use.
        TopCell = 1, NextCell, PreviousCell, TopProgram = 5, NextProgram, PreviousProgram,
        TopChain = 9, NextChain, PreviousChain, ChainAbove, TailOfChain, Resume = 16,
        Chain, Chapter, Program, Cell,
        // To another title or menu
        Exit, Title, TitleInSet, FirstPlay, DiscMenu, SetMenu, DiscChain
    };
    // clang-format on

    TKind Kind;
    int Number = 0;                     // of what the kind names
    int Set = 0;                        // SetMenu; 0: the current one
    int InSet = 0;                      // SetMenu: the title that becomes current; 0: it stays
    int AtChapter = 0;                  // TitleInSet; 0: from its beginning
    std::optional<int> ResumeCell = {}; // makes it a call; 0: where it is now
};

class TDiscMachine {
public:
    // Of the system's registers.
    // clang-format off
    enum : uint8_t {
        SoundStream = 1, SubpictureStream, Angle, TitleNumber, TitleInSet, ChainNumber, ChapterNumber, Button,
        ParentalLevel = 13
    };
    // clang-format on

    TDiscMachine();

    // Nothing when the commands end without a jump. Each takes one of the `steps`; without any it is an Exit.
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
    std::array<std::optional<TMediaTime>, 16> fCountsSince; // of those that count seconds
};

}
