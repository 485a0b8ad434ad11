// How figures look: the enumerations of the smooth canvas, and the small records that the drawing engine
// takes instead of long lists of arguments.
#pragma once

#include <functional>
#include <optional>

#include <QString>

#include "foundation/pxxDefs.h"
#include "platform/graphics/graphics.h"

namespace pixolan {

class TPXDPointsList;

enum TPXCanvasPenLineJoin : uint8_t { pxljMiter, pxljBevel, pxljRound, pxljMiterClipped };

// Outline and filling of styled text. The font's colour is the first colour of the filling.
class TPXCanvasTextStyling {
public:
    TPXCanvasTextStyling() = default;
    // Copies take the values, but not the listener.
    TPXCanvasTextStyling(const TPXCanvasTextStyling& source) { Assign(source); }
    TPXCanvasTextStyling& operator=(const TPXCanvasTextStyling& source);

    void Reset();
    void Assign(const TPXCanvasTextStyling& source);

    // Whether the letters have an outline, a gradient or transparent parts.
    bool IsStyled() const {
        return (fBorderWidth > 0 && BorderColor != clNone) || FillGradient != gpgNone ||
               FillTransparency1 < 255;
    }

    // In pixels, 0 for no outline.
    int BorderWidth() const { return fBorderWidth; }
    void SetBorderWidth(int width);

    // Called when BorderWidth changes, because that changes the size of the text.
    std::function<void()> OnSizeChange;
    TColor BorderColor = clBlack; // clNone for no outline
    TPXCanvasPenLineJoin BorderLineJoin = pxljMiter;
    int FillTransparency1 = 255; // 0 invisible to 255 opaque
    int FillTransparency2 = 255;
    TColor FillColor2 = clRed;
    TPXGDIPlusGradient FillGradient = gpgNone;

private:
    int fBorderWidth = 0;
};

// A line, or the border of a figure. It isn't drawn when the colour is clNone or the width below 1.
struct TPXLineStyle {
    TColor Color = clBlack;
    int Width = 1;
    TPXGPPenStyle Style = pxgpSolid;
    double Opacity = 1;
    bool ScaleWidth = true; // whether the width follows the zoom
};

// clNone means no filling. A gradient runs from Color to Color2.
struct TPXFillStyle {
    TColor Color = clNone;
    TColor Color2 = clNone;
    TPXGDIPlusGradient Gradient = gpgNone;
    double Opacity = 1;
};

// A shape with its border and filling. Also the frame around a text.
struct TPXFrameStyle {
    TPXShape Shape = pxsRectangle;
    int ShapeModifier = 0;  // the sweep of an ellipse segment, the count of a custom shape; see CornerRadius
    int Angle = 0;          // degrees
    double AspectRatio = 0; // width / height to keep while turning, 0 to fill the box
    TPXLineStyle Border{.Width = 0};
    TPXFillStyle Fill;
    int Curving = 0; // 0 to 100

    bool HasBorder() const { return Border.Color != clNone && Border.Width >= 1; }
    bool IsVisible() const { return HasBorder() || Fill.Color != clNone; }
    // The radius of a rounded rectangle's corners, in pixels. Only a modifier below 0 sets it; others are
    // left over from other shapes.
    int CornerRadius() const { return ShapeModifier < 0 ? -ShapeModifier : 10; }
};

struct TPXPolylineStyle {
    bool Closed = false;
    TPXLineStyle Line;
    TPXFillStyle Fill;
    int Angle = 0;
    double AspectRatio = 0;
    int Curving = 0;
    bool MitredCorners = false; // paths always have them
};

struct TPXTextStyle {
    const TFont* Font = nullptr; // borrowed; null keeps the canvas's font
    bool ScaleFont = true;       // whether the size follows the zoom
    TPXAlignment Align = pxjCenter;
    TPXLayout Layout = pxlCenter;
    int Angle = 0; // degrees
    TPXTextOverflow Overflow = pxoTruncate;
    int ShrinkShift = 0; // how a shrunk text moves: 0 not at all, 1 down, 2 up from its line
    bool WordWrap = false;
    int MaxLineWidth = 0; // 0: from the box
    int WrapWidth = 0;    // while a label is measured; 0: none
    int LineWidth = 0;    // where wrapped lines end at every angle; 0: where the box ends them
    bool AutoSize = false;
    bool AutoHeight = false; // the box keeps its width and takes the height of the text
    double HorzMargin = 0;   // fractions of the box
    double VertMargin = 0;
    double OffsetX = 0;
    double OffsetY = 0;
    TPXCanvasTextStyling Styling;
};

struct TPXLineEnds {
    TPXLineEndShape Starting = pxesNone; // drawn at the second point
    TPXLineEndShape Ending = pxesNone;   // drawn at the first point
    int Size = 0;
    TColor FillColor = clWhite;
};

struct TPXLabelStyle {
    TPXLineLabelPos Position = pxlpHide;
    QString Text;
    const TFont* Font = nullptr; // borrowed; null keeps the canvas's font
    bool ScaleFont = true;
    TPXAlignment Align = pxjCenter;
    TPXTextOverflow Overflow = pxoShrink;
    TPXFrameStyle Frame;
    double HorzMargin = 0;
    double VertMargin = 0;
    TPXCanvasTextStyling Styling;
};

// A line that is labelled with its own length.
struct TPXRulerStyle {
    TPXUnits Units = pxuPixels;
    double DpiX = 1;
    double DpiY = 1;
    std::optional<double> Length; // in these units; for lines whose exact ends lie between pixels
};

struct TPXAngleStyle {
    TPXLineStyle Line;
    TPXAngleMode Mode = pxaNormal;
    QString LabelText; // the first "%s" stands for the number
    int DecimalPlaces = 0;
    const TFont* Font = nullptr; // borrowed
    bool ScaleFont = true;
    TPXCanvasTextStyling Styling;
};

enum TPXDrawingMode : uint8_t {
    pxdmDrawAndKeep,  // draws and fills the drawn points at any zoom
    pxdmDraw,         // fills the drawn points at zoom 1 only
    pxdmMeasureLabel, // the room that a line's label takes
    pxdmCalculate     // the geometry only
};

// The conditions under which a figure is painted.
struct TPXDrawing {
    double ZoomX = 1;
    double ZoomY = 1;
    bool AntiAlias = true;
    bool AntiAliasText = true;
    TPXDrawingMode Mode = pxdmDraw;
    // Both are borrowed, and null when the caller doesn't keep them. CachedPoints receives the shape's
    // outline when it is empty. DrawnPoints receives the final points, unzoomed, for hit tests.
    TPXDPointsList* CachedPoints = nullptr;
    TPXDPointsList* DrawnPoints = nullptr;

    bool Draws() const { return Mode == pxdmDrawAndKeep || Mode == pxdmDraw; }
    bool KeepsPoints() const { return Mode != pxdmDraw || (ZoomX == 1 && ZoomY == 1); }
};

}
