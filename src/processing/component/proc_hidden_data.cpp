// TPixolanProc: hidden data and scrambling. Both take the whole image, whatever is selected.

#include "foundation/pxwords.h"
#include "processing/effects/hidden_data.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// ---- Hidden data ----

// Returns false if the pixel format is refused or `size` bytes don't fit.
bool TPixolanProc::ChangeHiddenData(qsizetype size, const std::function<void(TPXBitmap&)>& change) {
    CheckActiveLayerBitmap();
    // The space is compared as calculated. Should it come out below 0, even a size of 0 is
    // refused, which also keeps ClearHiddenText from asking for an array of negative length.
    if (size > CalcHiddenDataSpace({fPXBitmap->Width(), fPXBitmap->Height()}))
        return false;
    return ProcessWholeImage({px24RGB}, PXMsg_WriteHiddenData, pxopWriteHiddenData, change);
}

// All or nothing: the result is the full size or 0. Empty data gives 0 as well, so 0 alone doesn't
// prove a failure.
int TPixolanProc::WriteHiddenData(const QByteArray& data) {
    return ChangeHiddenData(data.size(), [&](TPXBitmap& bitmap) { WriteHiddenBytes(bitmap, data); })
               ? int(data.size())
               : 0;
}

void TPixolanProc::InvalidateHiddenData() {
    ChangeHiddenData(0, InvalidateHiddenBytes);
}

void TPixolanProc::ClearHiddenText() {
    ChangeHiddenData(0, [](TPXBitmap& bitmap) {
        // Zeros over the whole space overwrite the earlier data, and the empty write after it
        // records that nothing is stored. In the reverse order the zeros themselves would count as
        // data.
        WriteHiddenBytes(bitmap, QByteArray(CalcHiddenDataSpace({bitmap.Width(), bitmap.Height()}), 0));
        WriteHiddenBytes(bitmap, {});
    });
}

int TPixolanProc::ReadHiddenData(std::span<char> buffer) {
    TAnalysis analysis = BeginWholeImageAnalysis({px24RGB});
    if (!analysis)
        return 0;
    const int length = ReadHiddenBytes(analysis.Bitmap(), buffer);
    analysis.Commit();
    return length;
}

QByteArray TPixolanProc::ReadHiddenData() {
    TAnalysis analysis = BeginWholeImageAnalysis({px24RGB});
    if (!analysis)
        return {};
    // Reads twice: with an empty buffer just to learn the length, then into an array of that
    // length. Both reads come before Commit, while the analysed bitmap is in use.
    QByteArray data(ReadHiddenBytes(analysis.Bitmap(), {}), 0);
    ReadHiddenBytes(analysis.Bitmap(), data);
    analysis.Commit();
    return data;
}

int TPixolanProc::GetHiddenDataSpace() {
    CheckActiveLayerBitmap();
    // A format that isn't accepted has no space, and a negative result is raised to 0 for the
    // caller.
    return AcceptsFormat({px24RGB})
               ? std::max(CalcHiddenDataSpace({fPXBitmap->Width(), fPXBitmap->Height()}), 0)
               : 0;
}

// ---- Scrambling ----

static void Scramble(TPixolanProc& proc, const TScramblingKey& key, TPXEncryptionAlgorithm algorithm) {
    // The key is a temporary of the calling method; it lasts until this call returns, so the
    // lambda may refer to it.
    proc.ProcessWholeImage({}, PXMsg_Encrypt, pxopEncrypt, [&](TPXBitmap& bitmap) {
        ScrambleBitmap(bitmap, key, algorithm, proc.OnPercent());
    });
}

static void Unscramble(TPixolanProc& proc, const TScramblingKey& key, TPXEncryptionAlgorithm algorithm) {
    proc.ProcessWholeImage({}, PXMsg_Decrypt, pxopDecrypt, [&](TPXBitmap& bitmap) {
        UnscrambleBitmap(bitmap, key, algorithm, proc.OnPercent());
    });
}

// This overload and the next differ in how the key is made. Decrypt has the same pair, and a
// picture needs the counterpart of the overload and the algorithm it was encrypted with.
void TPixolanProc::Encrypt(std::span<const uint8_t> key, TPXEncryptionAlgorithm algorithm) {
    Scramble(*this, KeyFromBytes(key), algorithm);
}

void TPixolanProc::Encrypt(const QByteArray& passphrase, TPXEncryptionAlgorithm algorithm) {
    Scramble(*this, KeyFromPassphrase(passphrase), algorithm);
}

void TPixolanProc::Decrypt(std::span<const uint8_t> key, TPXEncryptionAlgorithm algorithm) {
    Unscramble(*this, KeyFromBytes(key), algorithm);
}

void TPixolanProc::Decrypt(const QByteArray& passphrase, TPXEncryptionAlgorithm algorithm) {
    Unscramble(*this, KeyFromPassphrase(passphrase), algorithm);
}

}
