// Reads the packets of a film from its container.
#pragma once

#include <deque>

#include "platform/adapters/video/steady_clock.h"

namespace pixolan {

constexpr int ChunkHeader = 8; // bytes before each picture of an AVI film

class TPacketReader {
public:
    // A place where decoding can begin, and the state of the clock before it.
    struct TPlace {
        int64_t Position; // in the file
        TSteadyClock Clock;
    };

    explicit TPacketReader(TContainers containers) : fContainers(containers) {}
    TPacketReader(const TPacketReader&) = delete;
    ~TPacketReader() { Close(); }

    // Reads only the header. The bytes must stay until the container is closed.
    bool OpenHeader(AVIOContext& bytes, const AVIOInterruptCB& interrupt = {}, int flags = 0);
    // Also reads what the first packets tell about the streams. `looksAtEnd` lets the library read the film's
    // end for the duration, if the container doesn't tell it.
    bool Open(AVIOContext& bytes, const AVIOInterruptCB& interrupt = {}, bool looksAtEnd = true);
    void Close() { avformat_close_input(&fContainer); }

    TContainers Containers() const { return fContainers; }
    AVFormatContext* Container() const { return fContainer; } // null while it is closed
    bool Is(const char* format) const;
    // Whether the film may consist of several recordings. Discs have a clock of their own.
    bool MayConsistOfSeveral() const;

    // Keeps the index that the library has made for an AVI film without one, as later calls of Open would
    // lose it. Must be called after reading from the beginning to the end.
    void KeepIndex();
    // Whether packets may be marked as key pictures although they aren't.
    bool HasDoubtfulKeys() const;

    // Chooses the pictures that set the clock. -1: there are none.
    void FollowPictures(int stream) { fPictures = stream; }
    // Chooses the same ones as another reader of the film, which has read some of them.
    void FollowPictures(const TPacketReader& other) {
        fPictures = other.fPictures;
        fIsCopied = other.fIsCopied;
    }
    AVStream& Pictures() const { return *fContainer->streams[fPictures]; }

    // Whether the packets of the pictures only tell when these are decoded, but not when they are shown.
    bool TellsOnlyDecoding() const;

    // Returns null at the end, or when the bytes can't be read.
    TOwned<AVPacket> Next();
    const TSteadyClock& Clock() const { return fClock; }
    // Jumps to a place before a time of a stream, as far as the container knows.
    bool JumpTo(int stream, int64_t time);
    bool JumpTo(const TPlace& place);

private:
    void RestoreIndex();
    int Read(AVPacket& packet) const;
    TOwned<AVPacket> NextAsStored();
    void ReadAhead();
    // Must be called before reading at another place.
    void GoOnWith(const TSteadyClock& clock, std::optional<int64_t> awaitsKeyFrom);
    void TakeTimeFromIndex(AVPacket& packet) const;

    TContainers fContainers;
    AVFormatContext* fContainer = nullptr;
    int fPictures = -1;
    std::vector<std::pair<unsigned, AVIndexEntry>> fKeptIndex; // entries and their streams
    std::deque<TOwned<AVPacket>> fAhead;
    TSteadyClock fClock;
    bool fIsCopied = false; // from a film that doesn't tell when pictures are shown
    // A jump may land inside a picture, whose rest gets the time of the next one. If it leads to where
    // reading has stopped, the library still returns the picture before. So pictures are left out until a key
    // picture comes that is stored at this position or later.
    std::optional<int64_t> fAwaitsKeyFrom;
};

}
