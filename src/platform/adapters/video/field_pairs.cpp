#include "platform/adapters/video/field_pairs.h"

#include <utility>

namespace pixolan {

TFieldPairs::TFieldPairs(const AVStream& stream)
    : fStream(stream.index), fCodec(avcodec_alloc_context3(nullptr)) {
    if (stream.codecpar->codec_id != AV_CODEC_ID_H264 || !fCodec ||
        avcodec_parameters_to_context(fCodec.get(), stream.codecpar) < 0)
        return;
    fParser.reset(av_parser_init(AV_CODEC_ID_H264));
    if (fParser)
        fParser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
}

TFieldPairs::TPart TFieldPairs::PartOf(const AVPacket& packet) {
    uint8_t* data = nullptr;
    int size = 0;
    fParser->picture_structure = AV_PICTURE_STRUCTURE_UNKNOWN; // a damaged packet doesn't change it
    av_parser_parse2(fParser.get(), fCodec.get(), &data, &size, packet.data, packet.size, packet.pts,
                     packet.dts, packet.pos);
    if (fParser->picture_structure != AV_PICTURE_STRUCTURE_TOP_FIELD &&
        fParser->picture_structure != AV_PICTURE_STRUCTURE_BOTTOM_FIELD)
        return TPart::Picture;
    // The parser only knows the order of fields that may belong together.
    return fLast == TPart::FirstField && fParser->field_order > AV_FIELD_PROGRESSIVE ? TPart::SecondField
                                                                                     : TPart::FirstField;
}

TOwned<AVPacket> TFieldPairs::Join(TOwned<AVPacket> packet) {
    if (!fParser || packet->stream_index != fStream || packet->size == 0)
        return packet;
    fLast = PartOf(*packet);
    TOwned<AVPacket> first = std::move(fFirst);
    if (fLast == TPart::SecondField) {
        fHasAny = true;
        return first;
    }
    // Other films have both fields in one packet, and only the first one is seen here.
    if (fLast == TPart::Picture || !fHasAny)
        return packet;
    fFirst = std::move(packet);
    return nullptr;
}

}
