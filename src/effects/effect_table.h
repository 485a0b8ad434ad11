// The table of effects. It has a row for each effect, with its name, its parameters and its function. The
// record takes its defaults and its description from here, and the editor its controls.
#pragma once

#include <functional>
#include <span>

#include "effects/pxxProcEffects.h"
#include "foundation/pxwords.h"

namespace pixolan {

class TPixolanProc;
class TStream;

struct TEffectChoice {
    TMsgLanguageWords Word;
    int Value;
};

enum class TParameterKind : uint8_t {
    Number,
    Percent,
    Level,  // a grey level, 0 to 255
    Length, // in pixels, and scaled with a reduced copy
    Across, // a length up to the picture's width
    Down,   // a length up to its height
    Switch,
    Choice,
    Color,
    ByHand // has no standard control
};

struct TEffectParameter {
    TMsgLanguageWords Word;
    TParameterKind Kind;
    double Minimum = 0;
    double Maximum = 0; // for a choice: its last value, even if the editor doesn't offer it
    int Decimals = 0;
    std::vector<TEffectChoice> Choices = {};
    TMsgLanguageWords Heading = PXMsg_Count; // of a group that begins with this parameter
    uint32_t Methods = ~0u; // a bit for each value of the row's first parameter with which this one is used

    // `Get` and `Set` are empty for a parameter that isn't a number, `Write` and `Read` for one that is.
    std::function<double(const TPXImageEffect&)> Get = {};
    std::function<void(TPXImageEffect&, double)> Set = {};
    std::function<void(const TPXImageEffect&, TStream&)> Write = {};
    std::function<void(TPXImageEffect&, TStream&)> Read = {}; // raises for bytes that no `Write` has written
    std::function<void(const TPXImageEffect& from, TPXImageEffect& to)> Copy = {};
    std::function<void(TPXImageEffect&)> SetDefault = {};
    std::function<QString(const TPXImageEffect&)> Text = {}; // only for ByHand

    bool IsLength() const { return Kind >= TParameterKind::Length && Kind <= TParameterKind::Down; }
};

// What an effect is applied to.
struct TEffectTarget {
    TPixolanProc& Proc;
    TPXBitmap& Bitmap;
    // If the bitmap is a reduced copy for a preview, the size of the original picture; otherwise empty. The
    // lengths in the record have already been scaled to the bitmap.
    TSize StandsFor;
    double Scale; // of the bitmap, relative to that picture
};

struct TEffectRow {
    TPreviewEffect Operation;
    TMsgLanguageWords Word;
    std::vector<TEffectParameter> Parameters;
    void (*Call)(const TEffectTarget& target, const TPXImageEffect& effect);

    // Returns false for a parameter that belongs to another method than the chosen one.
    bool Uses(const TEffectParameter& parameter, const TPXImageEffect& effect) const;
};

// Returns the rows in the order in which people look for them.
std::span<const TEffectRow> EffectTable();
// Returns null for peAll.
const TEffectRow* FindEffectRow(TPreviewEffect operation);

// Whether the effect changes the picture's size, and therefore ignores a selection.
constexpr bool TakesWholePicture(TPreviewEffect operation) {
    return operation == peRotate || operation == peResize || operation == peCrop || operation == peSoftShadow;
}

// Returns what peCrop leaves of a picture, at least one pixel. Right and bottom are exclusive.
TRect CroppedRect(const TPXImageEffect& effect, TSize picture);
// Returns the size that peResize gives the picture.
TSize ResizedSize(const TPXImageEffect& effect, TSize picture);

// Does the same as ApplyImageEffect, but only within `region` and, if there is a mask, within the mask, whose
// box must be `region`. With `standsFor` the bitmap is a reduced copy, and looks like a region of that size
// would.
bool ApplyImageEffectWithin(TPXBitmap& bitmap, const TRect& region, const TPXMask* mask,
                            const TPXImageEffect& effect, const TProgressRec& progress, TSize standsFor = {});

}
