// Layers: what can be stacked in a view.
//
// TPXLayer by subject, and the file of each (in model/):
//   creation, defaults, change notification ... layer.cpp
//   plain properties, groups, selection ....... layer_properties.cpp
//   position, size, aspect ratio, rotation .... layer_geometry.cpp
//   screen and picture coordinates, hits ...... layer_mapping.cpp
//   copying and exchanging .................... layer_assign.cpp
//   what it looks like ........................ layer_look.h
//   painting and caches ....................... layer_paint.cpp, layer_caches.cpp
//   properties by name ........................ layer_vocabulary.cpp
//   features, text adjustments, converting .... layer_features.cpp
//   names and measuring ....................... layer_names.cpp, layer_measuring.cpp
//   merging ................................... layer_merge.cpp
// The kinds (in kinds/). TPXImageLayer is declared here, the others in headers of their own:
//   a bitmap .................................. image_layer.cpp, image_layer_paint.cpp
//   drawn figures ............................. shape_layer.h, line_layer.h, polyline_layer.h, angle_layer.h
//   text ...................................... text_layer.h
// All kinds in streams: records/. In documents: svg/, pdf/.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include <QDateTime>
#include <QString>
#include <QStringList>
#include <QUuid>

#include "foundation/pxxDefs.h"
#include "layers/model/layer_host.h"
#include "layers/model/layer_types.h"
#include "platform/graphics/graphics.h"

class QTransform;

namespace pixolan {

class TCanvas;
class TPXBitmap;
class TPXCanvasTextStyling;
class TPXDPointsList;
class TPXLayerRecord;
class TPXPDFCanvas;
class TPlacedBitmap;
struct TPXSVGTag;
struct TSVGContext;
class TStream;
struct TKeptLook;
struct TLookOptions;
struct TLookOrigin;
struct TPXPDFPlacement;
struct TPXRenderOptions;

// The base of all layers. Positions and sizes are in pixels of the picture, angles in degrees
// counter-clockwise. A layer works without an owner, but functions that need the view then do nothing or
// return 0.
//
// Setters tell the view that the picture has changed; the layer never paints by itself.
class TPXLayer {
public:
    explicit TPXLayer(TPXLayerHost* owner);
    virtual ~TPXLayer();
    TPXLayer(const TPXLayer&) = delete;
    TPXLayer& operator=(const TPXLayer&) = delete;

    void SetDefaults();

    // ---- What each kind does its own way ------------------------------------------------------------------

    // Returns the layer's picture. Kinds without a bitmap render it into one that all layers share: use it
    // before the next layer renders.
    virtual TPXBitmap* GetBitmap();
    TPXBitmap* Bitmap() { return GetBitmap(); }
    // Returns what a drawn layer lets through as a mask, in px8g, with `scale` pixels for each of the
    // picture.
    std::unique_ptr<TPXBitmap> DrawnMask(double scale = 1);
    // Whether a part of the layer can be drawn without the rest. Handlers need the whole figure.
    virtual bool CanDrawPart() const;
    // A `width` or `height` below 1 stands for the layer's own. Creates `dest` if it is null.
    virtual void RenderLayer(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool fastDrawing,
                             bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode) = 0;
    virtual QString GetAsSVG() = 0;
    virtual void SetAsSVG(const QString& element);
    virtual void LoadFromSVGTag(const TPXSVGTag& tag, const TSVGContext& context) = 0;
    virtual void CopyToBitmap(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool enableAlpha,
                              bool useDisplayAR) = 0;
    // Paints the layer into the view's back buffer. Needs an owner.
    virtual void PaintTo(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& painting);
    // Reads one record (see records/layer_record.h). A damaged record raises EPXException and changes
    // nothing.
    virtual void LoadFromStream(TStream& stream);
    // `metaOnly`, `compressionFormat` and `jpegQuality` (that of the settings by default) apply to the bitmap
    // of an image layer. A `version` below 9010 stands for the newest.
    virtual void SaveToStream(TStream& stream, bool metaOnly, TIOFileType compressionFormat, int version,
                              std::optional<int> jpegQuality = {});
    // Returns false if there is nothing to add, or no view that knows where the layer lies on the page.
    virtual bool AddToPDF(TPXPDFCanvas& dest) = 0;
    // Applies pending changes of the geometry.
    virtual void Update(bool forceUpdate) = 0;
    // Returns the figure as it is drawn, rotated and flipped: the middle of its line, in pixels of the
    // picture.
    virtual TPXLayerOutline Outline() = 0;

    // ---- Identity -----------------------------------------------------------------------------------------

    TPXLayerKind Kind() const { return fKind; }
    TPXLayerHost* Owner() const { return fOwner; }
    void SetOwner(TPXLayerHost* owner) { fOwner = owner; } // for a view that hands over its stack
    int LayerIndex() const;                                // -1 without an owner
    void SetLayerIndex(int index);
    const QUuid& Guid() const { return fGuid; }
    void SetGuid(const QUuid& guid);
    int Tag() const { return fTag; }
    void SetTag(int tag);
    const QString& Name() const { return fName; }
    void SetName(const QString& name);
    const QString& Hint() const { return fHint; }
    void SetHint(const QString& hint);
    const QString& URL() const { return fURL; }
    void SetURL(const QString& url);
    bool Modified();
    void SetModified(bool modified);
    const QDateTime& ModifiedDate() const { return fModifiedDate; }
    void SetModifiedDate(const QDateTime& date) { fModifiedDate = date; }
    // Data of the application, stored with the layer.
    const QByteArray& UserData() const { return fUserData; }
    int UserDataLen() const { return int(fUserData.size()); }
    void SetUserData(const QByteArray& data);

    // ---- Position, size, rotation -------------------------------------------------------------------------

    // Values for SetPosX and SetPosY that align the layer with layer 0: at its left or top, centred, or at
    // its right or bottom.
    static constexpr int AlignNear = 0x7FFFFFF4;
    static constexpr int AlignCentered = 0x7FFFFFF5;
    static constexpr int AlignFar = 0x7FFFFFF6;

    int PosX() const;
    int PosY() const;
    void SetPosX(int x);
    void SetPosY(int y);
    double PosXD() const { return Settled().fPosX; }
    double PosYD() const { return Settled().fPosY; }
    void SetPosXD(double x);
    void SetPosYD(double y);
    void MoveTo(double x, double y);
    int Width() const; // at least 1
    int Height() const;
    void SetWidth(int width) { SetWidthD(width); }
    void SetHeight(int height) { SetHeightD(height); }
    virtual double WidthD() const { return Settled().fResizedWidth; }
    virtual double HeightD() const { return Settled().fResizedHeight; }
    void SetWidthD(double width);
    void SetHeightD(double height);
    virtual int OriginalWidth() const { return Width(); }
    virtual int OriginalHeight() const { return Height(); }
    TRect LayerRect() const; // right and bottom are exclusive
    void SetLayerRect(const TRect& rect);
    void SetBounds(double posX, double posY, double width, double height);
    virtual bool IsOriginalSize() const { return true; }
    // The size at which the picture shows one of the layer's own pixels; 1 unless the layer was resized.
    TDPoint Stretch() const;
    // Whether there are other layers, or this one is resized, rotated or flipped.
    bool LiesAmongLayers() const;

    virtual double Rotate() const { return fRotate; }
    // A shape fills the box that it had before: a long rectangle becomes a narrow rhombus at 45 degrees. A
    // path with locked proportions shrinks within its box.
    void SetRotate(double degrees);
    // Whether a rotated figure is fitted into the box, which stays as it is.
    virtual bool TurnsInsideBox() const { return false; }
    // The centre of rotation, as fractions of the layer's size.
    double RotateCenterX() const { return fRotateCenterX; }
    double RotateCenterY() const { return fRotateCenterY; }
    void SetRotateCenterX(double x);
    void SetRotateCenterY(double y);
    TFlipDir Flip() const { return fFlip; }
    void SetFlip(TFlipDir flip);

    bool AspectRatioLocked() const { return fAspectRatioLocked; }
    void SetAspectRatioLocked(bool locked);
    double OriginalAspectRatio() const { return fOriginalAspectRatio; }
    void SetOriginalAspectRatio(double ratio) { fOriginalAspectRatio = ratio; }
    void UpdateOriginalAspectRatio();                         // from the current size
    virtual double PreferredAspectRatio() const { return 0; } // 0: none
    void RestoreAspectRatio(bool preferredOnly);

    // ---- Look ---------------------------------------------------------------------------------------------

    bool Visible() const { return fVisible; }
    void SetVisible(bool visible);
    bool VisibleBox() const { return fVisibleBox; }
    void SetVisibleBox(bool visible);
    int Transparency() const { return fTransparency; } // 0 invisible, 255 opaque
    void SetTransparency(int transparency);
    double Opacity() const { return fOpacity; } // 0 to 1, multiplied by the transparency
    void SetOpacity(double opacity);
    double CombinedOpacity() const { return fTransparency / 255.0 * fOpacity; }
    TPXRenderOperation Operation() const { return fOperation; }
    void SetOperation(TPXRenderOperation operation);
    int AlphaEdgeFeathering() const { return fAlphaEdgeFeathering; } // pixels
    void SetAlphaEdgeFeathering(int depth);
    // For a line layer, these are the colour and width of the line and the fill colour of its end shapes.
    virtual TColor BorderColor() const { return fBorderColor; }
    virtual void SetBorderColor(TColor color);
    virtual int BorderWidth() const { return fBorderWidth; }
    virtual void SetBorderWidth(int width);
    virtual int ScaledBorderWidth(double factor) const; // 0 when the border has no colour
    virtual TColor FillColor() const { return fFillColor; }
    virtual void SetFillColor(TColor color);
    TColor FillColor2() const { return fFillColor2; }
    void SetFillColor2(TColor color);
    TPXGDIPlusGradient FillGradient() const { return fFillGradient; }
    void SetFillGradient(TPXGDIPlusGradient gradient);
    double FillOpacity() const { return fFillOpacity; }
    void SetFillOpacity(double opacity);
    bool AntiAlias() const { return fAntiAlias; }
    void SetAntiAlias(bool antiAlias) { fAntiAlias = antiAlias; }
    TPXScaleLocking ScaleLocking() const { return fScaleLocking; }
    void SetScaleLocking(TPXScaleLocking locking);
    bool Cropped() const { return fCropped; } // to layer 0
    void SetCropped(bool cropped);
    bool DrawOuter() const { return fDrawOuter; } // whether the view darkens what lies outside
    void SetDrawOuter(bool drawOuter);
    TPXVSoftShadow SoftShadow;
    TPXVSoftShadow InnerGlow;
    // Null for kinds without text.
    TFont* Font() const { return fFont.get(); }
    TPXCanvasTextStyling& TextStyling();

    // ---- Selecting, grouping, masks -----------------------------------------------------------------------

    bool Selected() const;
    void SetSelected(bool selected);
    // Sets only the flag, without telling the view.
    void StoreSelected(bool selected) { fSelected = selected; }
    bool Selectable() const { return fSelectable; }
    void SetSelectable(bool selectable);
    bool Locked() const { return fLocked; }
    void SetLocked(bool locked);
    int GroupIndex() const { return fGroupIndex; } // 0: in no group
    void SetGroupIndex(int index);
    // Sets only the number, without changing the selection.
    void StoreGroupIndex(int index) { fGroupIndex = index; }
    // A mask shapes the layer directly below it.
    bool IsMask() const { return fIsMask; }
    void SetIsMask(bool isMask);
    bool MaskInverted() const { return fMaskInverted; }
    virtual void SetMaskInverted(bool inverted);
    bool MaskIsTemporary() const { return fMaskIsTemporary; }
    void SetMaskIsTemporary(bool temporary) { fMaskIsTemporary = temporary; }
    TPXLayer* GetLayerMask() const;
    int GetLayerMaskIndex() const; // -1: none

    // ---- On the screen ------------------------------------------------------------------------------------

    TRect ClientAreaBox() { return UpdateClientAreaBox(true); } // right and bottom are exclusive
    void SetClientAreaBox(const TRect& box);
    // Returns the box of the last painting. Computes a new one if `force` is set or the view doesn't paint
    // the layer in the usual way.
    TRect UpdateClientAreaBox(bool force);
    // Returns the area that the layer can paint on, including its shadow.
    TRect PaintedArea();
    const TPXDrawingInfo& DrawingInfo() const { return fDrawingInfo; }
    // These convert between the layer's own bitmap and the client area or the picture, with the layer's size,
    // rotation and flip. Points lie between pixels: a pixel reaches from its own coordinates to the next
    // ones. The functions for whole points follow what is painted: BitmapToScreen returns the first screen
    // pixel that shows the given one.
    TPoint PixelAt(TPoint client) const; // the pixel that is seen at `client`
    TPoint ScreenToBitmap(TPoint point) const;
    TPoint BitmapToScreen(TPoint point) const;
    TDPoint ExactScreenToBitmap(TDPoint point) const;
    TDPoint ExactBitmapToScreen(TDPoint point) const;
    TDPoint BitmapToPicture(TDPoint point) const;
    QTransform OntoPicture() const;
    // These convert a single coordinate, and are of no use for a rotated layer.
    int ConvXScr2Bmp(int x) const;
    int ConvYScr2Bmp(int y) const;
    int ConvXBmp2Scr(int x) const;
    int ConvYBmp2Scr(int y) const;
    virtual bool PointOverLayer(int x, int y, bool canSelectAlpha, int tolerance);
    int DrawnPointCount() const;
    TPoint GetDrawnPoints(int index);
    int GetBoxMarginX() const { return BoxMargin().Width; }
    int GetBoxMarginY() const { return BoxMargin().Height; }
    // Whether this is an image layer that is visible and rotated.
    virtual bool IsRotatedImageLayer() const { return false; }
    void DrawToCanvas(TCanvas& dest, int width, int height, bool useDisplayAR);

    // ---- Turning with the mouse ---------------------------------------------------------------------------

    void StoreUnrotatedSize();
    // Returns the angle that the user sees: a layer is flipped after it is rotated. `alternate` stands for
    // the first arm of an angle instead of the second, and for a text together with its border.
    virtual double GetRotationForInteraction(bool /*alternate*/) const {
        return fFlip == fdNone ? Rotate() : -Rotate();
    }
    void RotateByDelta(bool alternate, double delta);

    // ---- Copying ------------------------------------------------------------------------------------------

    // Copies the properties of a layer of any kind. This layer keeps its identity, tag and owner, and loses
    // its user data.
    void Assign(TPXLayer& source);
    // Exchanges all properties with a layer of the same kind; raises EPXException for other kinds.
    void Swap(TPXLayer& other);

    // ---- Features, names, measuring -----------------------------------------------------------------------

    virtual bool SupportsFeature(TPXLayerFeatures feature) = 0;
    virtual void SetTextProperties(TPXTextAdjustment adjust, int value);
    QString KindStr() const;
    QString GetDefaultName(bool mergeDescription, bool appendKind);
    virtual QString GetDescription() = 0;
    TPXRulerMode RulerMode() const { return fRulerMode; }
    virtual void SetRulerMode(TPXRulerMode mode);
    bool IsRuler() const { return fRulerMode == pxrmLabel; }
    void SetIsRuler(bool isRuler);
    TPXUnits RulerUnits() const { return fRulerUnits; }
    // The units of `RulerValue`: pixels if the picture's resolution isn't known.
    TPXUnits MeasuredUnits() const { return MeasuringDpi().X > 0 ? fRulerUnits : pxuPixels; }
    void SetRulerUnits(TPXUnits units);
    // For a layer without an owner, which otherwise measures in pixels.
    void SetMeasuringDpi(TDPoint dpi) { fMeasuringDpi = dpi; }
    virtual double RulerValue(TPXRulerAspect aspect); // in MeasuredUnits, or in degrees
    QString FormatRulerValue(double value, bool isArea) const;
    virtual QString RulerHint();
    // The view replaces this layer by a new one. Don't use this one afterwards.
    void ConvertToImageLayer(double qualityFactor, bool cropAlpha);
    void ConvertToPolylineLayer(bool makePolygon);

    // ---- Properties by name, which layers/model/property_names.h lists ------------------------------------

    void GetProperties(QStringList& lines);
    void SetProperties(const QStringList& lines);
    // A malformed value changes nothing.
    void SetProperties(const QString& name, const QString& value);

    // ---- Merging ------------------------------------------------------------------------------------------

    // Merges `upper`, seen through `mask` if there is one, with this layer into `dest`, both with their
    // effects. Changes no layer. Returns the place of `dest` in the picture; shadows make it larger than the
    // layers.
    TRect MergeWithLayer(TPXLayer& upper, TPXLayer* mask, bool cropToLower, bool lowerIsNotBackground,
                         TColor backgroundColor, TResampleFilter filter, TPXBitmap& dest);

    // ---- Caches -------------------------------------------------------------------------------------------

    void InvalidateCache();
    bool ForceLayerCaching() const { return fForceLayerCaching; }
    void SetForceLayerCaching(bool force) { fForceLayerCaching = force; }
    bool CanCacheContent(int layerIndex) const;
    bool CanCacheRendering(int layerIndex) const;
    bool ContentCacheValid(int layerIndex, int width, int height) const;
    bool DrawCacheValid(int layerIndex, int width, int height) const;
    // A counter that grows with each change of the layer's look or place.
    unsigned Changes() const { return fChanges; }
    // Returns where the figure of a layer without a bitmap is drawn, from the corner of the layer and before
    // it is flipped. This is the layer's box, enlarged by letters that reach out of it.
    virtual TRect DrawnBox() { return Bounds(0, 0, Width(), Height()); }
    // Draws the figure of a layer without a bitmap, upright in its box and without effects. `size` is that of
    // the box. Only the pixels in `part` are needed, which may reach beyond the box.
    TPlacedBitmap Drawn(TSize size, const TRect& part, const TLookOptions& how);
    TColor EdgeSmoothingColor() const;

protected:
    // Every setter calls this after it has changed a property. `invalidate` discards the cached renderings.
    void LayerChanged(bool invalidate, bool setModified);
    virtual void SetKindDefaults() = 0;
    // The bitmap that the layer shows; null for kinds that keep none.
    virtual TPXBitmap* OwnBitmap() const { return nullptr; }
    // For kinds whose box follows their content: ContentChanged notes a change, and Settle updates the box
    // when it is next needed.
    virtual void ContentChanged() {}
    virtual void Settle() {}
    const TPXLayer& Settled() const;
    // Converts a point of `fDrawnPoints` to the client area.
    TPoint DrawnOnScreen(TDPoint point);
    // Called after the box has been moved or resized, with the differences.
    virtual void Moved(double /*dx*/, double /*dy*/) {}
    virtual void Resized(double /*dw*/, double /*dh*/) {}
    virtual void Rotated() {}
    virtual void TurnBy(bool /*alternate*/, double delta) {
        SetRotate(Rotate() + (fFlip == fdNone ? delta : -delta));
    }
    // The rotation of a figure that keeps its proportions inside its box.
    virtual double ProportionsAngle() const { return 0; }
    virtual bool CanShowMeasure() const { return false; }
    virtual bool IsElliptical() const { return false; }
    // A ruler's text is shrunk instead of truncated, as a truncated number would be wrong.
    TPXTextOverflow OverflowOfText(TPXTextOverflow chosen) const {
        return IsRuler() && chosen == pxoTruncate ? pxoShrink : chosen;
    }
    // Returns `name` with a description of what the layer shows, or an empty text if there is none.
    virtual QString DescribedName(const QString& /*name*/) const { return {}; }
    // Reads or writes the part of the record that belongs to the kind.
    virtual void TransferFields(TPXLayerRecord& record) = 0;
    virtual void AssignKind(TPXLayer& /*source*/) {}
    virtual void SwapKind(TPXLayer& /*other*/) {}
    // The margin around the box for hit tests and grips.
    virtual TSize BoxMargin() const { return {2, 2}; }
    virtual TColor KindEdgeSmoothingColor() const { return clNone; }
    void InitLayerFont(int size);
    virtual void ResizeTo(double width, double height);
    void FitToAspectRatio(TSize proportions);
    void DoBeforeDrawLayer(TPXBitmap& dest);
    // Mirrors a point of the picture inside the layer's box if the layer is flipped.
    TDPoint Flipped(TDPoint point) const;
    TDPoint MeasuringDpi() const;
    bool DiffersFromAspectRatio(double ratio) const;
    // Whether the layer has a visible pixel at `client` or right beside it. A pixel up to `tolerance` away
    // counts only if visible pixels surround `client`.
    bool IsSeenAt(TPoint client, int tolerance);
    QTransform OntoScreen() const;
    // Whether the layer is painted with the view's tables, as a single picture is, or looks as if it were.
    bool FollowsTables() const;
    // Returns the point of the picture that is painted at `client`. `within` is its place in the pixel: 0 for
    // the corner, 0.5 for the middle.
    TDPoint PaintedAt(TPoint client, double within) const;

    void TransferBaseFields(TPXLayerRecord& record);
    void ReadRecord(TPXLayerRecord& record);
    TPXPDFPlacement GetPDFPlacement() const;
    bool AddLookToPDF(TPXPDFCanvas& dest);

    // Paints the layer with its effects, from a kept look or from a new one. `mayKeep` allows keeping the new
    // one.
    void PaintLook(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& asked, bool mayKeep);
    // Returns `painting` without what fast drawing leaves out. FastDrawing stays set if that makes a
    // difference.
    virtual TPXLayerPainting InHaste(const TPXLayerPainting& painting) const;
    TLookOptions LookOptionsFor(const TPXBitmap& dest, int layerIndex,
                                const TPXLayerPainting& painting) const;
    TLookOrigin LookOriginOf(const TPXBitmap& dest, int layerIndex, const TPXLayerPainting& painting);
    std::optional<TDRect> PartInSight(const TPXBitmap& dest, int layerIndex) const;
    // The number of pixels that the layer is drawn with for each pixel of the picture.
    virtual TDPoint WorkingScale(const TPXBitmap& dest, const TLookOptions& how);
    void LayDown(TPXBitmap& dest, const TPlacedBitmap& look, const TPXLayerPainting& painting);
    // Stores in `fDrawingInfo` where `place` of the picture lies on the screen, and which part of a bitmap of
    // this size is seen there.
    void ComputeDrawingInfo(const TRect& place, TSize bitmap);
    TRect ScreenBox(const TRect& place) const;
    // Returns the options for painting all of `shown` over `place`.
    TPXRenderOptions RenderOptions(const TPXLayerPainting& painting, const TPXBitmap& shown,
                                   const TPXRectangle& place) const;
    bool CanCache(int layerIndex, TPXLayerCacheMethod forImages, TPXLayerCacheMethod forOthers) const;
    bool IsBeingChanged(int layerIndex) const;
    bool MayKeepLooks(int layerIndex) const;
    // A hash of everything that changes without a notification: pixels, some styles, and global settings.
    size_t SilentState() const;
    void FollowSilentChanges();
    void ForgetDrawings();
    // The pixels that all pictures, or all drawn layers, may keep for their next painting.
    double MostKeptPixels() const;
    // Returns how many there would be if this layer kept a look with so many pixels.
    double KeptPixelsWith(double look, int layerIndex) const;
    // Discards kept looks that would take too much memory. The first one must be the one that was painted
    // last.
    void LimitKeptLooks(int layerIndex);
    void RenderGeometryOnly();

    // Converts a point of a layer that lies at `layer` in the picture.
    void ConvertPointBase(double& x, double& y, const TDRect& layer, TPXPointBase from,
                          TPXPointBase to) const;
    void SnapPointToRotateStep(double& x, double& y, TSize size, const TDPoint& center) const;

    TPXLayerHost* fOwner;
    TPXLayerKind fKind = pxlkImage;
    bool fUpdating = false;

    // The figure of the layer at its zoomed size.
    std::unique_ptr<TPXBitmap> fCachedLayerBitmap;
    bool fCachedLayerBitmapValid = false;
    bool fCachedLayerBitmapFastDrawn = false;
    TRect fDrawnPart; // the part of the figure that is being rendered; empty for all of it
    // The layer with its effects. There may be several looks while it is dragged: at some zooms its width on
    // the screen changes by a pixel with its position.
    std::vector<TKeptLook> fKeptLooks;
    size_t fSilentState = 0; // from which the cached bitmaps were made
    unsigned fChanges = 0;
    bool fForceLayerCaching = false;

    bool fIsMask = false;
    bool fMaskInverted = false;
    bool fMaskIsTemporary = false;
    double fRotate = 0;
    double fRotateCenterX = 0.5;
    double fRotateCenterY = 0.5;
    TFlipDir fFlip = fdNone;
    bool fAntiAlias = true;
    double fPosX = 0;
    double fPosY = 0;
    // For an image layer, 0 stands for the size of its bitmap.
    double fResizedWidth = 0;
    double fResizedHeight = 0;
    bool fAspectRatioLocked = false;
    double fOriginalAspectRatio = 0;
    TSize fUnrotatedSize;
    TColor fBorderColor = clNone;
    int fBorderWidth = 1;
    TColor fFillColor = clNone;
    TColor fFillColor2 = clNone;
    TPXGDIPlusGradient fFillGradient = gpgNone;
    double fFillOpacity = 1;
    TPXScaleLocking fScaleLocking;
    int fLayerSize = 0; // bytes of the record read last
    bool fModified = false;
    QDateTime fModifiedDate;
    QString fName;
    QString fHint;
    QString fURL;
    QUuid fGuid;
    int fTag = 0;
    QByteArray fUserData;
    bool fDrawOuter = false;
    bool fVisible = true;
    bool fVisibleBox = true;
    int fTransparency = 255;
    double fOpacity = 1;
    int fAlphaEdgeFeathering = 0;
    bool fCropped = false;
    bool fLocked = false;
    bool fSelectable = true;
    bool fSelected = false;
    int fGroupIndex = 0;
    TPXRenderOperation fOperation = pxlNormal;
    TPXRulerMode fRulerMode = pxrmNone;
    TPXUnits fRulerUnits = pxuPixels;
    TDPoint fMeasuringDpi;
    // Shared pointers, as these can delete types that are only declared in this header.
    std::shared_ptr<TPXDPointsList> fCachedShapePoints;
    std::shared_ptr<TPXDPointsList> fDrawnPoints; // screen pixels from the box's corner, at zoom 100
    std::shared_ptr<TPXCanvasTextStyling> fTextStyling;
    std::unique_ptr<TFont> fFont;
    TRect fClientAreaBox;
    TPXDrawingInfo fDrawingInfo;

    friend class TPXImageLayer;
    friend class TPXLayerVocabulary;
};

// Creates a layer with its defaults. Raises "File stream is corrupt" if `kind` is out of range.
std::unique_ptr<TPXLayer> CreateLayer(TPXLayerKind kind, TPXLayerHost* owner);

// Enlarges `mask`, which must be an image layer, to cover `other` too. It then shows what either of the two
// showed.
void MergeMaskBitmaps(TPXLayer& mask, TPXLayer& other);

// Converts a colour's name or number. "-1" gives a random colour, "-2" a random light one. Raises for other
// texts.
TColor StrToLayerColor(const QString& text);

// Whether the difference would be visible.
bool AspectRatiosDiffer(double a, double b);

// Frees the bitmap that is shared by all layers without a bitmap of their own.
void FreeLayerWorkBitmap();

// A layer that shows a bitmap. Layer 0 of a view is always an image layer.
class TPXImageLayer : public TPXLayer {
public:
    // Creates an empty bitmap, or one of the template's size and format, without its pixels.
    explicit TPXImageLayer(TPXLayerHost* owner, const TPXBitmap* templateBitmap = nullptr);
    // Shows `bitmap` itself, not a copy.
    TPXImageLayer(TPXLayerHost* owner, std::unique_ptr<TPXBitmap> bitmap);
    TPXImageLayer(TPXLayerHost* owner, int width, int height);
    // Creates an image layer from a layer of any kind.
    TPXImageLayer(TPXLayerHost* owner, TPXLayer& source, double qualityFactor, bool cropAlpha);
    ~TPXImageLayer() override;

    TPXBitmap* GetBitmap() override { return fBitmap; }
    void RenderLayer(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool fastDrawing,
                     bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode) override;
    QString GetAsSVG() override;
    void LoadFromSVGTag(const TPXSVGTag& tag, const TSVGContext& context) override;
    void CopyToBitmap(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool enableAlpha,
                      bool useDisplayAR) override;
    void PaintTo(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& painting) override;
    void LoadFromStream(TStream& stream) override;
    void SaveToStream(TStream& stream, bool metaOnly, TIOFileType compressionFormat, int version,
                      std::optional<int> jpegQuality = {}) override;
    // Reads one layer of a file from before version 6400. Needs an owner.
    void LoadFromStreamLegacy(TStream& stream, int version, TIOFileType compressionFormat);
    bool AddToPDF(TPXPDFCanvas& dest) override; // raises without an owner
    void Update(bool forceUpdate) override;
    TPXLayerOutline Outline() override;

    double WidthD() const override;
    double HeightD() const override;
    int OriginalWidth() const override;
    int OriginalHeight() const override;
    double PreferredAspectRatio() const override;
    bool IsOriginalSize() const override { return fResizedWidth == 0 && fResizedHeight == 0; }
    bool IsRotatedImageLayer() const override;
    bool PointOverLayer(int x, int y, bool canSelectAlpha, int tolerance) override;
    void SetMaskInverted(bool inverted) override; // for masks only; inverts the bitmap itself
    bool SupportsFeature(TPXLayerFeatures feature) override;
    QString GetDescription() override;

    // The filter for rendering the bitmap at another size.
    TResampleFilter ResampleFilter() const { return fResampleFilter; }
    void SetResampleFilter(TResampleFilter filter);
    // Whether painting uses the layer's filter instead of the view's.
    bool UseResampleFilter() const { return fUseResampleFilter; }
    void SetUseResampleFilter(bool use);
    TPXLayerMagnification Magnify{false, 2, pxmRectangle, pxmCanvas};
    // The colour for smoothing the edges, taken from the layer that this one was made from; otherwise clNone.
    TColor ApplySmoothing() const { return fApplySmoothing; }
    void SetApplySmoothing(TColor color) { fApplySmoothing = color; }

    void SetBitmapEx(const TPXBitmap& source); // copies the image
    void ReplaceBitmap(std::unique_ptr<TPXBitmap> bitmap);
    // Shows a bitmap that belongs to the caller and must live as long as the layer shows it.
    void BorrowBitmap(TPXBitmap& bitmap);
    void Clear(TColor fillColor, int width, int height);
    // Removes transparent margins. Returns false if everything is transparent.
    bool CropAlpha();
    void RestoreSize();
    bool ExecuteOpenDialog();
    // Returns the corners on the screen, clockwise, starting with the one that is at the top left before
    // rotation.
    std::array<TPoint, 4> RotatedClientAreaPts() const;

protected:
    void SetKindDefaults() override;
    void AssignKind(TPXLayer& source) override;
    void SwapKind(TPXLayer& other) override;
    TPXBitmap* OwnBitmap() const override { return fBitmap; }
    TColor KindEdgeSmoothingColor() const override { return fApplySmoothing; }
    TDPoint WorkingScale(const TPXBitmap& dest, const TLookOptions& how) override;
    TPXLayerPainting InHaste(const TPXLayerPainting& painting) const override;
    void TransferFields(TPXLayerRecord& record) override;

private:
    friend class TPXLayerVocabulary;
    std::array<TDPoint, 4> Corners() const; // of the bitmap, clockwise as they are seen before rotation
    bool IsPictureAlone(int layerIndex) const;
    void PaintDirectly(TPXBitmap& dest, const TPXLayerPainting& painting);
    void FillMagnifier(TPXBitmap& dest, TResampleFilter filter);

    std::shared_ptr<TPXBitmap> fOwnedBitmap;
    TPXBitmap* fBitmap; // `fOwnedBitmap`, or a borrowed one
    TResampleFilter fResampleFilter = rfFastLinear;
    bool fUseResampleFilter = false;
    TColor fApplySmoothing = clNone;
};

}
