// Font, pen and brush of a canvas. They are values, which the canvas reads at each drawing call.
#pragma once

#include <functional>

#include <QFont>
#include <QString>

#include "platform/graphics/colors.h"
#include "platform/set.h"

namespace pixolan {

class TBitmap;

enum TFontStyle : uint8_t { fsBold, fsItalic, fsUnderline, fsStrikeOut };
using TFontStyles = TSet<TFontStyle, uint8_t>;
enum TFontPitch : uint8_t { fpDefault, fpVariable, fpFixed };
using TFontCharset = uint8_t; // 1 is the default one

class TFont {
public:
    TFont() = default;
    // Copies take the values, never the handler.
    TFont(const TFont& other);
    TFont& operator=(const TFont& other);

    const QString& Name() const { return fName; }
    void SetName(const QString& name);
    // In pixels. Negative: the em size; positive: the height of a line (ascent and descent).
    int Height() const { return fHeight; }
    void SetHeight(int height);
    // In points at 96 dots per inch; sets a negative height.
    int Size() const;
    void SetSize(int points);
    TFontStyles Style() const { return fStyle; }
    void SetStyle(TFontStyles style);
    TColor Color() const { return fColor; }
    void SetColor(TColor color);
    TFontCharset Charset() const { return fCharset; }
    void SetCharset(TFontCharset charset);
    TFontPitch Pitch() const { return fPitch; }
    void SetPitch(TFontPitch pitch);

    // Called after a value has changed.
    std::function<void()> OnChange;

    friend bool operator==(const TFont& a, const TFont& b);

private:
    template <typename T>
    void Set(T& field, const T& value);

    QString fName = QStringLiteral("Tahoma");
    int fHeight = -11;
    TColor fColor = clWindowText;
    TFontStyles fStyle;
    TFontCharset fCharset = 1;
    TFontPitch fPitch = fpDefault;
};

// Returns the font with which the library measures and draws: in pixels, without hinting. Families that are
// not installed are replaced by ones with the same metrics.
QFont ToQFont(const TFont& font, bool smooth = true);

enum TPenStyle : uint8_t {
    psSolid,
    psDash,
    psDot,
    psDashDot,
    psDashDotDot,
    psClear,
    psInsideFrame,
    psUserStyle,
    psAlternate
};

// How a drawn pixel is combined with the one below it.
enum TPenMode : uint8_t {
    pmBlack,
    pmWhite,
    pmNop,
    pmNot,
    pmCopy,
    pmNotCopy,
    pmMergePenNot,
    pmMaskPenNot,
    pmMergeNotPen,
    pmMaskNotPen,
    pmMerge,
    pmNotMerge,
    pmMask,
    pmNotMask,
    pmXor,
    pmNotXor
};

class TPen {
public:
    TColor Color() const { return fColor; }
    void SetColor(TColor color) { fColor = color; }
    // In pixels; below 1 counts as 1.
    int Width() const { return fWidth; }
    void SetWidth(int width) { fWidth = width; }
    TPenStyle Style() const { return fStyle; }
    void SetStyle(TPenStyle style) { fStyle = style; }
    TPenMode Mode() const { return fMode; }
    void SetMode(TPenMode mode) { fMode = mode; }

    friend bool operator==(const TPen&, const TPen&) = default;

private:
    TColor fColor = clBlack;
    int fWidth = 1;
    TPenStyle fStyle = psSolid;
    TPenMode fMode = pmCopy;
};

enum TBrushStyle : uint8_t {
    bsSolid,
    bsClear,
    bsHorizontal,
    bsVertical,
    bsFDiagonal,
    bsBDiagonal,
    bsCross,
    bsDiagCross
};

class TBrush {
public:
    TColor Color() const { return fColor; }
    // Makes a clear brush solid.
    void SetColor(TColor color);
    TBrushStyle Style() const { return fStyle; }
    void SetStyle(TBrushStyle style) { fStyle = style; }
    // A pattern that fills in place of the colour; null for none. The caller owns it.
    const TBitmap* Bitmap() const { return fBitmap; }
    void SetBitmap(const TBitmap* bitmap) { fBitmap = bitmap; }

    friend bool operator==(const TBrush&, const TBrush&) = default;

private:
    TColor fColor = clWhite;
    TBrushStyle fStyle = bsSolid;
    const TBitmap* fBitmap = nullptr;
};

}
