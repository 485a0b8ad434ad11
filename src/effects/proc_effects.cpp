// The methods of TPixolanProc that apply effects.
#include "effects/pxxProcEffects.h"
#include "foundation/pxwords.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// Creates the record at the first call and returns the same one afterwards, so changes made
// through the reference are still there at the next call.
TPXImageEffect& TPixolanProc::IPDialogParams() {
    if (!fIPDialogParams)
        fIPDialogParams = std::make_shared<TPXImageEffect>();
    return *fIPDialogParams;
}

// Runs `apply` as a single change, however many effects it applies. `apply` returns their
// descriptions, or an empty text if none was applied.
QString TPixolanProc::ApplyAsOneStep(TPXBitmap& target, const std::function<QString()>& apply) {
    const bool isOwn = &target == CurrentBitmap();
    const QString caption = LookupMsgWord(PXMsg_ImageEffects);
    // Only the processor's own bitmap gets an undo step. If `apply` throws, `Commit` is not
    // reached.
    TUnfinished change = isOwn ? BeginImageChange(caption, 0) : TUnfinished();
    SetProgressTask(pxtProcessing);
    const TControlScope task = TEventSource::AtEnd([this] { SetProgressTask(pxtUnknown); });
    const TPXUse kept = Keep(this);
    TPXUse use = Occupy(this), imageUse = Occupy(&target);
    const QString applied = apply();
    change.Commit();
    // Both are released before the notifications below, whose handlers may want to use the
    // processor or the picture. `kept` lasts until the end.
    use.reset();
    imageUse.reset();
    // The descriptions are known only after the work, so the step begins with a general caption.
    // Comparing it first avoids renaming an older step.
    if (isOwn && fAutoUndo && !applied.isEmpty() && UndoCaptions(0) == caption)
        SetUndoCaptions(0, applied);
    if (isOwn)
        TellEdited();
    else
        target.UpdateOwner(pxurImageEdited);
    DoFinishWork();
    return applied;
}

QString TPixolanProc::ApplyPreviews(TPXBitmap& target, const TPXImageEffect& effect) {
    // A copy: the effect may be one of the target's own chain, which an edit empties.
    return ApplyAsOneStep(target, [this, &target, effect] {
        return ApplyImageEffect(target, effect, {OwnProgress(), this}) ? effect.Description(true) : QString();
    });
}

QString TPixolanProc::ApplyPreviews(TPXBitmap& target, const TPXImageEffectsList& effects, int minIndex,
                                    int maxIndex) {
    const int count = effects.Count(), first = std::max(minIndex, 0);
    std::vector<TPXImageEffect> chosen;
    // A negative `maxIndex` means up to the end. With five effects, -1 and 2 choose the indexes 0,
    // 1 and 2.
    for (int i = first; i < count && (maxIndex < 0 || i <= maxIndex); ++i)
        chosen.push_back(effects.Items(i));
    return ApplyAsOneStep(target, [&] {
        TPXBitmap before;
        // A single effect has none before it to undo, which saves the copy.
        if (chosen.size() > 1)
            before.AssignEx(target, false);
        QStringList applied;
        int index = first;
        try {
            for (const TPXImageEffect& effect : chosen) {
                // Counts by position in the whole list: with four effects and a start at index 2,
                // it reports 50 and then 75.
                if (OnProgress)
                    ReportProgress(RoundCoordinate(100.0 * index++ / count));
                if (ApplyImageEffect(target, effect))
                    applied << effect.Description(true);
            }
        } catch (const std::exception&) {
            // If an effect fails, those before it are undone as well.
            if (chosen.size() > 1)
                target.AssignEx(before, false);
            // Passed on so that `ApplyAsOneStep` doesn't commit the change either.
            throw;
        }
        return applied.join(QStringLiteral(", "));
    });
}

}
