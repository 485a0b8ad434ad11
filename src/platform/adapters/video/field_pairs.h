// Joins the packets of a film that hold the two fields of one picture.
#pragma once

#include "platform/adapters/video/ffmpeg.h"

namespace pixolan {

// Camcorders and broadcasters may store any picture of an H.264 film as two fields. In many containers these
// are packets of their own.
class TFieldPairs {
public:
    explicit TFieldPairs(const AVStream& stream);

    // Takes the packets in the order of the film, and returns one for each picture. Of two fields this is the
    // first, which has the picture's time; the other call returns null. Packets of other streams are returned
    // as they are.
    TOwned<AVPacket> Join(TOwned<AVPacket> packet);
    // Whether any picture consisted of two fields so far.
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
