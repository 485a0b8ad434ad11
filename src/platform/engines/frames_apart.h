// Decodes and encodes frames in a separate process (reader_process.h). This is for libraries that end the
// program when damaged data isn't what they expect, and that can't be interrupted.
#pragma once

#include "platform/engines/frame_engines.h"
#include "platform/engines/reader_process.h"

namespace pixolan {

// For the program. `reader` names the shared object with a class derived from TFrameReader.
std::unique_ptr<IFrameDecoder> OpenFramesApart(TEngineName reader, const QByteArray& file);
QByteArray EncodeFrameApart(TEngineName reader, const QImage& pixels, const TFrameFacts& facts,
                            const TFrameEncoding& encoding, const std::function<bool()>& goesOn);

// Runs in the other process.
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
    bool fIsSound = true; // false after a failure, as damaged data may leave anything behind
};

}
