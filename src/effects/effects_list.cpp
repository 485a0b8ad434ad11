// The list of effects, and the chain that it makes for a bitmap.
#include "effects/pxxProcEffects.h"

#include <algorithm>

#include "bitmap/pixels/pixel_hash.h"

namespace pixolan {

namespace {

std::unique_ptr<TPXBitmap> CopyOf(const TPXBitmap& bitmap) {
    auto copy = std::make_unique<TPXBitmap>();
    copy->AssignEx(bitmap, false);
    if (copy->IsEmpty())
        throw std::bad_alloc();
    return copy;
}

}

size_t TPXImageEffectsList::Checked(int index, int count) {
    if (index < 0 || index >= count)
        throw EPXException(QStringLiteral("Index out of bounds (%1)").arg(index));
    return size_t(index);
}

int TPXImageEffectsList::Add(const TPXImageEffect& effect) {
    fEffects.push_back(effect);
    return Count() - 1;
}

void TPXImageEffectsList::Insert(int index, const TPXImageEffect& effect) {
    fEffects.insert(fEffects.begin() + ptrdiff_t(Checked(index, Count() + 1)), effect);
}

void TPXImageEffectsList::Delete(int index) {
    fEffects.erase(fEffects.begin() + ptrdiff_t(Checked(index, Count())));
}

void TPXImageEffectsList::SetEnabled(bool value) {
    if (!value)
        Reset(true);
    fEnabled = value;
}

// After other things were edited or undone, the bitmap still holds what the chain shows, and nothing has to
// be reset.
void TPXImageEffectsList::Reset(bool newPicture) {
    if (!fEnabled || (!newPicture && fOriginal && HashOfPicture(*fOwner) == fShownDigest))
        return;
    fEffects.clear();
    fShown.clear();
    fOriginal.reset();
}

void TPXImageEffectsList::Update() {
    if (!fEnabled || !fOwner || fOwner->IsEmpty() || fEffects == fShown)
        return;
    if (fOriginal && HashOfPicture(*fOwner) != fShownDigest)
        ForgetShown();
    if (!fOriginal) {
        fOriginal = CopyOf(*fOwner);
        fShownDigest = HashOfPicture(*fOwner);
    }
    // Set even if an effect fails: the picture then stays as it was, and the next update doesn't fail again.
    fShown = fEffects;
    const std::unique_ptr<TPXBitmap> result = CopyOf(*fOriginal);
    for (const TPXImageEffect& effect : fShown)
        ApplyImageEffect(*result, effect);

    // The chain doesn't change how the owner is rendered.
    fOwner->RemoveAlphaChannel();
    const TPXAlphaLocation alphaLocation = result->AlphaLocation();
    result->SetAlphaLocation(iaAlphaChannel);
    fOwner->AssignImage(*result);
    fOwner->SetTurns(result->Turns());
    if (std::unique_ptr<TPXBitmap> alpha = result->DetachAlphaChannel())
        fOwner->ReplaceAlphaChannel(std::move(alpha));
    fOwner->SetAlphaLocation(alphaLocation);
    fShownDigest = HashOfPicture(*fOwner);
    fOwner->Changed();
    fOwner->UpdateOwner(pxurImageEdited);
}

// Called when the picture was drawn on or replaced without notice. The effects that it shows are now a part
// of it, and effects that were added since are applied to this picture.
void TPXImageEffectsList::ForgetShown() {
    const auto differing = std::mismatch(fEffects.begin(), fEffects.end(), fShown.begin(), fShown.end());
    fEffects.erase(fEffects.begin(), differing.first);
    fShown.clear();
    fOriginal.reset();
}

TPXImageEffectsList& TPXBitmap::EffectsChain() {
    if (!fEffectsChain)
        fEffectsChain = std::make_unique<TPXImageEffectsList>(this);
    return static_cast<TPXImageEffectsList&>(*fEffectsChain);
}

void TPXBitmap::SetEffectsChain_Enabled(bool value) {
    if (value != EffectsChain_Enabled())
        EffectsChain().SetEnabled(value);
}

}
