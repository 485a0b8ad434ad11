// The record of an effect, and how it is applied.
#include <QLocale>

#include "bitmap/mask/mask.h"
#include "effects/effect_table.h"
#include "foundation/colors/color_spaces.h"
#include "processing/component/selection_box.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// Returns an empty text when there is nothing to describe.
QString Describe(const TEffectParameter& parameter, const TPXImageEffect& effect) {
    // A parameter without `Get` has no number, and its text must come from `Text`. The value 0 is
    // then only a filler.
    const QString word = LookupMsgWord(parameter.Word);
    const double value = parameter.Get ? parameter.Get(effect) : 0;
    QString text;
    switch (parameter.Kind) {
    case TParameterKind::Switch:
        return value != 0 ? word : QString();
    case TParameterKind::Choice:
        for (const TEffectChoice& choice : parameter.Choices)
            if (choice.Value == value)
                return LookupMsgWord(choice.Word);
        // Reached when no choice has this value, as with a last value that the editor doesn't
        // offer. The bare number still shows what the record holds.
        text = QString::number(value);
        break;
    case TParameterKind::Color:
        text = ColorToHtml(TColor(value), true);
        break;
    case TParameterKind::ByHand:
        text = parameter.Text(effect);
        break;
    default:
        QLocale locale;
        // In a German locale 1234.5 with one decimal gives "1234,5", not "1.234,5".
        locale.setNumberOptions(QLocale::OmitGroupSeparator);
        text = locale.toString(value, 'f', parameter.Decimals);
        if (parameter.Kind == TParameterKind::Percent)
            text += QLatin1Char('%');
    }
    return text.isEmpty() ? text : word + QStringLiteral(": ") + text;
}

// Takes the effect by value because its lengths may be scaled below, which must not reach the
// caller's record. False means that the row's function was not called.
bool Apply(TPXBitmap& bitmap, TPXImageEffect effect, const TProgressRec& progress, TSize standsFor) {
    const TEffectRow* row = FindEffectRow(effect.Operation);
    if (!row || !effect.Enabled || bitmap.IsEmpty() || (progress.Aborting && *progress.Aborting))
        return false;
    double scale = 1;
    if (standsFor.Width > 0) {
        // Compares the longer sides: a copy of 400 x 300 that stands for 4000 x 3000 gives 400 /
        // 4000 = 0.1, and a length of 20 is set to 2.
        scale =
            double(std::max(bitmap.Width(), bitmap.Height())) / std::max(standsFor.Width, standsFor.Height);
        for (const TEffectParameter& parameter : row->Parameters)
            if (parameter.IsLength())
                parameter.Set(effect, parameter.Get(effect) * scale);
    }
    TPixolanProc proc(bitmap);
    if (progress.OnProgress)
        proc.OnProgress = [&](void*, int percent) {
            // The handler gets the caller's sender, not the temporary `proc`.
            CallHandler(progress.OnProgress, progress.Sender, percent);
        };
    row->Call({proc, bitmap, standsFor, scale}, effect);
    return true;
}

}

// Goes through all rows, not just that of `operation`, so the record also holds defaults for the
// other effects if `Operation` is changed later.
TPXImageEffect::TPXImageEffect(TPreviewEffect operation) : Operation(operation) {
    for (const TEffectRow& row : EffectTable())
        for (const TEffectParameter& parameter : row.Parameters)
            parameter.SetDefault(*this);
}

QString TPXImageEffect::Description(bool loggingStr) const {
    const TEffectRow* row = FindEffectRow(Operation);
    if (!row)
        return {};
    const TPXImageEffect usual;
    QStringList parts;
    for (const TEffectParameter& parameter : row->Parameters) {
        const QString text = Describe(parameter, *this);
        // The texts are compared, not the values, so a difference that the shown decimals hide
        // doesn't count. The method is named even if it is the usual one.
        const bool matters =
            loggingStr || parameter.Word == PXMsg_Method || text != Describe(parameter, usual);
        if (!text.isEmpty() && matters && row->Uses(parameter, *this))
            parts << text;
    }
    const QString name = LookupMsgWord(row->Word);
    return parts.isEmpty() ? name : QStringLiteral("%1 (%2)").arg(name, parts.join(QStringLiteral("; ")));
}

bool ApplyImageEffect(TPXBitmap& bitmap, const TPXImageEffect& effect, const TProgressRec& progress) {
    return Apply(bitmap, effect, progress, {});
}

bool ApplyImageEffectWithin(TPXBitmap& bitmap, const TRect& region, const TPXMask* mask,
                            const TPXImageEffect& effect, const TProgressRec& progress, TSize standsFor) {
    const TRect box = ClipToBitmap(region, bitmap);
    const bool masked = mask && !mask->IsEmpty();
    // A changed size wouldn't fit back into the box, and an unmasked box that covers the bitmap
    // needs no detour through a piece.
    if (TakesWholePicture(effect.Operation) || (!masked && box == WholeBitmap(bitmap)))
        return Apply(bitmap, effect, progress, standsFor);
    // Tested only now, so that a region outside the bitmap doesn't stop an effect that ignores it.
    if (box.IsEmpty())
        return false;
    TPXMask rectangle;
    if (!masked) {
        rectangle.AllocateBits(bitmap.Width(), bitmap.Height(), 1, 255);
        // The mask's box includes its last column and row, while `box` excludes them: 10 to 20
        // becomes 10 to 19.
        rectangle.SetBox({box.Left, box.Top, box.Right - 1, box.Bottom - 1});
    }
    const std::unique_ptr<TPXBitmap> piece = TakeOutBox(bitmap, box);
    // The effect works on the piece alone. If it returns false or throws, nothing is put back.
    if (!Apply(*piece, effect, progress, standsFor))
        return false;
    PutBoxBack(*piece, bitmap, masked ? *mask : rectangle, true);
    return true;
}

}
