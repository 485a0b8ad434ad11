// TPixolanProc: hidden data and scrambling. Both take the whole image, whatever is selected.

#include "foundation/pxwords.h"
#include "processing/effects/hidden_data.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// ---- Hidden data ----

// False when the format is refused or `size` bytes don't fit.
bool TPixolanProc::ChangeHiddenData(qsizetype size, const std::function<void(TPXBitmap&)>& change) {
    CheckActiveLayerBitmap();
    if (size > CalcHiddenDataSpace({fPXBitmap->Width(), fPXBitmap->Height()}))
        return false;
    TOperation operation =
        BeginWholeImageProcessing({px24RGB}, LookupMsgWord(PXMsg_WriteHiddenData), pxopWriteHiddenData);
    if (!operation)
        return false;
    change(operation.Bitmap());
    operation.Commit();
    return true;
}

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
        WriteHiddenBytes(bitmap, QByteArray(CalcHiddenDataSpace({bitmap.Width(), bitmap.Height()}), 0));
        WriteHiddenBytes(bitmap, {});
    });
}

int TPixolanProc::ReadHiddenData(std::span<char> buffer) {
    TOperation operation = BeginWholeImageAnalysis({px24RGB});
    if (!operation)
        return 0;
    const int length = ReadHiddenBytes(operation.Bitmap(), buffer);
    operation.Commit();
    return length;
}

QByteArray TPixolanProc::ReadHiddenData() {
    if (!PrepareProcBitmap({px24RGB}))
        return {};
    QByteArray data(ReadHiddenBytes(*fPXBitmap, {}), 0);
    ReadHiddenData(data);
    return data;
}

int TPixolanProc::GetHiddenDataSpace() {
    return PrepareProcBitmap({px24RGB})
               ? std::max(CalcHiddenDataSpace({fPXBitmap->Width(), fPXBitmap->Height()}), 0)
               : 0;
}

// ---- Scrambling ----

static void Scramble(TPixolanProc& proc, const TScramblingKey& key, TPXEncryptionAlgorithm algorithm) {
    TPixolanProc::TOperation operation =
        proc.BeginWholeImageProcessing({}, LookupMsgWord(PXMsg_Encrypt), pxopEncrypt);
    if (!operation)
        return;
    ScrambleBitmap(operation.Bitmap(), key, algorithm, proc.OnPercent());
    operation.Commit();
}

static void Unscramble(TPixolanProc& proc, const TScramblingKey& key, TPXEncryptionAlgorithm algorithm) {
    TPixolanProc::TOperation operation =
        proc.BeginWholeImageProcessing({}, LookupMsgWord(PXMsg_Decrypt), pxopDecrypt);
    if (!operation)
        return;
    UnscrambleBitmap(operation.Bitmap(), key, algorithm, proc.OnPercent());
    operation.Commit();
}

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
