// Frames that are decoded and encoded in a process of their own (reader_process.h), for libraries that stop
// the program when damaged data isn't what they expect, and can't be stopped themselves.
#pragma once

#include "platform/engines/frame_engines.h"
#include "platform/engines/reader_process.h"

namespace pixolan {

// In the program. `reader` has a class derived from TFrameReader.
std::unique_ptr<IFrameDecoder> OpenFramesApart(TEngineName reader, const QByteArray& file);
QByteArray EncodeFrameApart(TEngineName reader, const QImage& pixels, const TFrameFacts& facts,
                            const TFrameEncoding& encoding, const std::function<bool()>& goesOn);

// Lives in the other process.
class TFrameReader : public IReader {
public:
    QByteArray Answer(const QByteArray& request) override;
    bool Forget() override;

protected:
    virtual std::unique_ptr<IFrameDecoder> Open(const QByteArray& file) = 0;
    virtual QByteArray Encode(const QImage& pixels, const TFrameFacts& facts,
                              const TFrameEncoding& encoding) = 0;

private:
    QByteArray EncodeFrame(const QByteArray& request);

    QByteArray fFile;
    std::unique_ptr<IFrameDecoder> fDecoder;
    bool fIsSound = true; // what damaged data leaves behind, nobody knows
};

}
