// The table of effects: a row for each, with its word, its parameters and its call. The record takes its
// defaults and its description from here, the editor its controls.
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
    Level,  // of grey, 0 to 255
    Length, // pixels: shrinks with a reduced copy
    Across, // a length that ends at the picture's width
    Down,   // or at its height
    Switch,
    Choice,
    Color,
    ByHand // has no plain control
};

struct TEffectParameter {
    TMsgLanguageWords Word;
    TParameterKind Kind;
    double Minimum = 0;
    double Maximum = 0; // of a choice: the last ordinal, which may be one that the editor doesn't offer
    int Decimals = 0;
    std::vector<TEffectChoice> Choices = {};
    TMsgLanguageWords Heading = PXMsg_Count; // of a group that begins here
    uint32_t Methods = ~0u; // a bit for each value of the row's first parameter that it serves

    // The first two are empty for what is no number, the next two for what is one.
    std::function<double(const TPXImageEffect&)> Get = {};
    std::function<void(TPXImageEffect&, double)> Set = {};
    std::function<void(const TPXImageEffect&, TStream&)> Write = {};
    std::function<void(TPXImageEffect&, TStream&)> Read = {}; // raises for bytes that no `Write` has written
    std::function<void(const TPXImageEffect& from, TPXImageEffect& to)> Copy = {};
    std::function<void(TPXImageEffect&)> SetDefault = {};
    std::function<QString(const TPXImageEffect&)> Text = {}; // for ByHand

    bool IsLength() const { return Kind >= TParameterKind::Length && Kind <= TParameterKind::Down; }
};

// What an effect is called on.
struct TEffectTarget {
    TPixolanProc& Proc;
    TPXBitmap& Bitmap;
    // Of the picture that the bitmap is a copy of, if it only serves a preview; else empty. The lengths in
    // the record are the bitmap's by now.
    TSize StandsFor;
    double Scale; // of the bitmap to that picture
};

struct TEffectRow {
    TPreviewEffect Operation;
    TMsgLanguageWords Word;
    std::vector<TEffectParameter> Parameters;
    void (*Call)(const TEffectTarget& target, const TPXImageEffect& effect);

    // False for a parameter of another method than the chosen one.
    bool Uses(const TEffectParameter& parameter, const TPXImageEffect& effect) const;
};

// In the order in which people look for them.
std::span<const TEffectRow> EffectTable();
// Null for peAll.
const TEffectRow* FindEffectRow(TPreviewEffect operation);

// These change the picture's size, and so pass over a selection.
constexpr bool TakesWholePicture(TPreviewEffect operation) {
    return operation == peRotate || operation == peResize || operation == peCrop || operation == peSoftShadow;
}

// What peCrop leaves of a picture, without right and bottom: a pixel at least.
TRect CroppedRect(const TPXImageEffect& effect, TSize picture);
// What peResize makes of it.
TSize ResizedSize(const TPXImageEffect& effect, TSize picture);

// As ApplyImageEffect, but only within `region` and, if there is one, within `mask`, whose box that is. With
// `standsFor` the bitmap is a reduced copy, and gets the look that a region of this size would get.
bool ApplyImageEffectWithin(TPXBitmap& bitmap, const TRect& region, const TPXMask* mask,
                            const TPXImageEffect& effect, const TProgressRec& progress, TSize standsFor = {});

}
