// Plays a DVD as the disc's own commands say, and carries out commands of the user.
//
//   following the disc's jumps       navigator_jumps.cpp
//   playing, buttons                 navigator.cpp
#pragma once

#include "platform/disc/disc_commands.h"
#include "platform/disc/subpicture.h"
#include "platform/video/player.h"

namespace pixolan {

struct TDiscLocation {
    int Title = 0; // 0 in a menu
    int Chapter = 0;
    TMediaTime TotalTime = 0;
    TMediaTime FrameTime = 0;
};

// A piece is a row of cells without a break between them. Times count from the beginning of the chain.
class TDiscNavigator final : public IProgramme {
public:
    // Returns null when there is no disc at the path. The navigator begins with what the disc shows first.
    static std::unique_ptr<TDiscNavigator> Open(const QString& path);

    // While another thread plays, only the location and the parts of the tables that never change may be
    // read.
    const TDiscTables& Tables() const { return fTables; }
    TDiscLocation Location() const;

    // Commands of the user. They return whether something else is played now. Numbers count from 1.
    bool PlayChapter(int title, int chapter);
    bool PlayTime(int title, int seconds, int frames);
    // `kind` is 2 for the disc's titles, 3 root, 4 subpictures, 5 sound, 6 angles, 7 chapters.
    bool ShowMenu(int kind);
    bool SelectAt(TPoint point);
    bool ActivateButton();

    const std::vector<TMediaStream>& Streams() const override;
    // The disc chooses its streams itself.
    bool Use(int, TStreamUse) override { return false; }
    TReadResult Read(TMediaSample& sample) override;
    // Fails for an encrypted disc.
    TStartResult Start() override;
    TMediaTime Duration() override { return Chain().Length; }
    bool Seek(TMediaTime time) override;
    TMediaTime StillTime() override;
    bool Continue() override;
    TVideoPicture Show(const TMediaSample& sample) override;

private:
    enum class TDomain : uint8_t { Stopped, FirstPlay, Menus, Titles };
    struct TPlace {
        TDomain Domain = TDomain::Stopped;
        int Set = 0;
        int Chain = 0; // from 1
        int Cell = 0;  // from 0
        TMediaTime Time = 0;
    };
    struct TResumePoint {
        TPlace Place;
        std::array<uint16_t, 24> Registers;
    };
    // A jump that must still be followed; nothing when the current place can be played.
    using TNext = std::optional<TDiscJump>;

    explicit TDiscNavigator(TDiscTables tables) : fTables(std::move(tables)) {}

    const std::vector<TProgramChain>& Chains();
    const TProgramChain& Chain();
    // In a block of angles, only the cell of the chosen angle is played.
    int FirstOfBlock(int cell);
    int BehindBlock(int cell);
    int CellOfAngle(int cell);
    // Returns where a cell begins within its chain.
    TMediaTime StartOf(int cell);
    int CurrentProgram();
    int CurrentChapter();
    int FindMenu(int set, int kind);

    bool Follow(TNext jump);
    TNext Take(const TDiscJump& jump);
    TNext EnterChain(int number, int program = 1);
    TNext EnterProgram(int program);
    TNext EnterCell(int cell);
    TNext EnterTitle(int set, int numberInSet, int chapter, bool runCommands);
    TNext EnterMenu(int set, int chain);
    TNext LeaveChain();
    TNext Resume();

    void OpenPiece();
    void ChooseStreams();
    int SubpictureStream();
    bool IsEncrypted();
    void UpdateLocation();
    void FollowNotes(TMediaTime clock);
    const TDiscButton* SelectedButton() const;

    static constexpr int StepsWithoutPicture = 1000;

    TDiscTables fTables;
    TDiscMachine fMachine;
    TPlace fPlace;
    std::optional<TResumePoint> fResume;
    int fSteps = StepsWithoutPicture;
    std::optional<bool> fIsEncrypted;

    TCellNotes fNotes;
    std::unique_ptr<IFilm> fFilm; // the current piece
    TMediaTime fPieceStart = 0;
    int fLastCell = 0;
    TDiscMenu fMenu;
    std::shared_ptr<const TSubpicture> fSubpicture;
    TMediaTime fSubpictureTime = 0;

    mutable std::mutex fLocationLock;
    TDiscLocation fLocation;
};

}
