// Joins the packets of a film that hold the two fields of one picture.
#pragma once

#include "platform/adapters/video/ffmpeg.h"

namespace pixolan {

// Camcorders and broadcasters may store any picture of an H.264 film as two fields. In many containers these
// are packets of their own.
class TFieldPairs {
public:
    explicit TFieldPairs(const AVStream& stream);

    // Takes the packets in the order of the film. Returns the first field once the second has come, as the
    // picture has its time, and null until then. All other packets are returned at once.
    TOwned<AVPacket> Join(TOwned<AVPacket> packet);
    // Whether there were two fields of one picture so far.
    bool HasAny() const { return fHasAny; }

private:
    enum class TPart : uint8_t { Picture, FirstField, SecondField };

    TPart PartOf(const AVPacket& packet);

    int fStream;
    TOwned<AVCodecContext> fCodec;
    TOwned<AVCodecParserContext> fParser; // null if the film's codec has no such packets
    TPart fLast = TPart::Picture;
    bool fHasAny = false;
    TOwned<AVPacket> fFirst;
};

}
