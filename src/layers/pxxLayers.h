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

// Positions and sizes are pixels of the picture, angles degrees counter-clockwise. A layer without an owner
// works too; what needs the view then does nothing or answers 0.
//
// Setters tell the view that it has to be painted again; the layer never paints by itself.
class TPXLayer {
public:
    explicit TPXLayer(TPXLayerHost* owner);
    virtual ~TPXLayer();
    TPXLayer(const TPXLayer&) = delete;
    TPXLayer& operator=(const TPXLayer&) = delete;

    void SetDefaults();

    // ---- What each kind does its own way ------------------------------------------------------------------

    // The layer's picture. Kinds without a bitmap render it: use it before the next layer renders.
    virtual TPXBitmap* GetBitmap();
    TPXBitmap* Bitmap() { return GetBitmap(); }
    // A width or height below 1 means the layer's own. `dest` is made when it is empty.
    virtual void RenderLayer(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool fastDrawing,
                             bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode) = 0;
    virtual QString GetAsSVG() = 0;
    virtual void SetAsSVG(const QString& element);
    virtual void LoadFromSVGTag(const TPXSVGTag& tag, const TSVGContext& context) = 0;
    virtual void CopyToBitmap(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool enableAlpha,
                              bool useDisplayAR) = 0;
    // Into the view's back buffer. Needs an owner.
    virtual void PaintTo(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& painting);
    // One record (see records/layer_record.h). A damaged one raises EPXException and changes nothing.
    virtual void LoadFromStream(TStream& stream);
    // `metaOnly`, `compressionFormat` and `jpegQuality` (the setting, unless given) are about the bitmap of
    // an image layer. A version below 9010 stands for the newest.
    virtual void SaveToStream(TStream& stream, bool metaOnly, TIOFileType compressionFormat, int version,
                              std::optional<int> jpegQuality = {});
    // False when there is nothing to add, or no view that says where the layer lies on the page.
    virtual bool AddToPDF(TPXPDFCanvas& dest) = 0;
    // Brings geometry up to date that was left pending.
    virtual void Update(bool forceUpdate) = 0;
    // The figure as it is drawn, turned and flipped: the middle of its line, in pixels of the picture.
    virtual TPXLayerOutline Outline() = 0;

    // ---- Identity -----------------------------------------------------------------------------------------

    TPXLayerKind Kind() const { return fKind; }
    TPXLayerHost* Owner() const { return fOwner; }
    void SetOwner(TPXLayerHost* owner) { fOwner = owner; } // for views that hand their stack over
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
    // A block of the user's own, owned by the layer.
    const QByteArray& UserData() const { return fUserData; }
    int UserDataLen() const { return int(fUserData.size()); }
    void SetUserData(const QByteArray& data);

    // ---- Position, size, rotation -------------------------------------------------------------------------

    // From this value on, PosX and PosY align the layer with layer 0: at its left or top, centred, at its
    // right or bottom.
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
    TRect LayerRect() const; // without right and bottom
    void SetLayerRect(const TRect& rect);
    void SetBounds(double posX, double posY, double width, double height);
    virtual bool IsOriginalSize() const { return true; }
    // How large the layer shows a pixel of its own; 1 when it wasn't resized.
    TDPoint Stretch() const;
    // Others lie on it or below it, or it shows its pixels resized, turned or mirrored.
    bool LiesAmongLayers() const;

    virtual double Rotate() const { return fRotate; }
    void SetRotate(double degrees);
    // The box stays where it is, and the turned figure is fitted into it.
    virtual bool TurnsInsideBox() const { return false; }
    // Fractions of the layer's size.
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
    void UpdateOriginalAspectRatio();                         // from the size that it has now
    virtual double PreferredAspectRatio() const { return 0; } // 0: none
    void RestoreAspectRatio(bool preferredOnly);

    // ---- Look ---------------------------------------------------------------------------------------------

    bool Visible() const { return fVisible; }
    void SetVisible(bool visible);
    bool VisibleBox() const { return fVisibleBox; }
    void SetVisibleBox(bool visible);
    int Transparency() const { return fTransparency; } // 0 invisible, 255 opaque
    void SetTransparency(int transparency);
    double Opacity() const { return fOpacity; } // 0 to 1, times the transparency
    void SetOpacity(double opacity);
    double CombinedOpacity() const { return fTransparency / 255.0 * fOpacity; }
    TPXRenderOperation Operation() const { return fOperation; }
    void SetOperation(TPXRenderOperation operation);
    int AlphaEdgeFeathering() const { return fAlphaEdgeFeathering; } // pixels
    void SetAlphaEdgeFeathering(int depth);
    // Of a line layer: the line's colour and width, and the filling of its end shapes.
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
    bool DrawOuter() const { return fDrawOuter; } // what lies outside is darkened
    void SetDrawOuter(bool drawOuter);
    TPXVSoftShadow SoftShadow;
    TPXVSoftShadow InnerGlow;
    // Kinds with text only; null for others.
    TFont* Font() const { return fFont.get(); }
    TPXCanvasTextStyling& TextStyling();

    // ---- Selecting, grouping, masks -----------------------------------------------------------------------

    bool Selected() const;
    void SetSelected(bool selected);
    // The flag itself, without telling anybody.
    void StoreSelected(bool selected) { fSelected = selected; }
    bool Selectable() const { return fSelectable; }
    void SetSelectable(bool selectable);
    bool Locked() const { return fLocked; }
    void SetLocked(bool locked);
    int GroupIndex() const { return fGroupIndex; } // 0: in no group
    void SetGroupIndex(int index);
    // The number itself, whatever is selected.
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

    TRect ClientAreaBox() { return UpdateClientAreaBox(true); } // without right and bottom
    void SetClientAreaBox(const TRect& box);
    // As it was when the layer was painted last, unless it wasn't painted in the usual way or `force` is set.
    TRect UpdateClientAreaBox(bool force);
    // Everything that the layer paints lies in here, with its shadow.
    TRect PaintedArea() const;
    const TPXDrawingInfo& DrawingInfo() const { return fDrawingInfo; }
    // The layer's own bitmap and the client area, through the layer's size, rotation and mirroring. A pixel
    // reaches from its own coordinates to the next ones, and points lie between pixels. Whole ones go by what
    // is painted, to the first screen pixel of a pixel and back.
    TPoint PixelAt(TPoint client) const; // the one that is seen there
    TPoint ScreenToBitmap(TPoint point) const;
    TPoint BitmapToScreen(TPoint point) const;
    TDPoint ExactScreenToBitmap(TDPoint point) const;
    TDPoint ExactBitmapToScreen(TDPoint point) const;
    TDPoint BitmapToPicture(TDPoint point) const;
    QTransform OntoPicture() const;
    // One axis by itself, which says nothing of a layer that is turned.
    int ConvXScr2Bmp(int x) const;
    int ConvYScr2Bmp(int y) const;
    int ConvXBmp2Scr(int x) const;
    int ConvYBmp2Scr(int y) const;
    virtual bool PointOverLayer(int x, int y, bool canSelectAlpha, int tolerance);
    int DrawnPointCount() const;
    TPoint GetDrawnPoints(int index);
    int GetBoxMarginX() const { return BoxMargin().Width; }
    int GetBoxMarginY() const { return BoxMargin().Height; }
    // A visible, turned image layer.
    virtual bool IsRotatedImageLayer() const { return false; }
    void DrawToCanvas(TCanvas& dest, int width, int height, bool useDisplayAR);

    // ---- Turning with the mouse ---------------------------------------------------------------------------

    void StoreUnrotatedSize();
    // As one sees it: a layer is mirrored after it is turned. `alternate`: the first arm of an angle in place
    // of the second; a text together with its border.
    virtual double GetRotationForInteraction(bool /*alternate*/) const {
        return fFlip == fdNone ? Rotate() : -Rotate();
    }
    void RotateByDelta(bool alternate, double delta);

    // ---- Copying ------------------------------------------------------------------------------------------

    // Also across kinds. Identity, tag and owner stay; user data goes.
    void Assign(TPXLayer& source);
    // Layers of the same kind; raises EPXException for others.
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
    // Of `RulerValue`: pixels where the picture's resolution isn't known.
    TPXUnits MeasuredUnits() const { return MeasuringDpi().X > 0 ? fRulerUnits : pxuPixels; }
    void SetRulerUnits(TPXUnits units);
    virtual double RulerValue(TPXRulerAspect aspect); // in RulerUnits, or degrees
    QString FormatRulerValue(double value, bool isArea) const;
    virtual QString RulerHint();
    // The view replaces this layer by a new one: this one is gone afterwards.
    void ConvertToImageLayer(double qualityFactor, bool cropAlpha);
    void ConvertToPolylineLayer(bool makePolygon);

    // ---- Properties by name, which layers/model/property_names.h lists ------------------------------------

    void GetProperties(QStringList& lines);
    void SetProperties(const QStringList& lines);
    // A malformed value leaves the layer as it was.
    void SetProperties(const QString& name, const QString& value);

    // ---- Merging ------------------------------------------------------------------------------------------

    // Lays `upper`, seen through `mask` when there is one, over this layer, both with their effects. No layer
    // is changed. The result is where `dest` lies in the picture: shadows make it larger than the layers.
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
    // Counts the changes of all that the layer shows, and of its place.
    unsigned Changes() const { return fChanges; }
    // The figure of a kind without a bitmap, upright in its box and without effects: of all its pixels, those
    // in `part`.
    TPlacedBitmap Drawn(TSize size, const TRect& part, const TLookOptions& how);
    TColor EdgeSmoothingColor() const;

protected:
    // Ends every change of a stored property. `invalidate`: the rendering is no longer good.
    void LayerChanged(bool invalidate, bool setModified);
    virtual void SetKindDefaults() = 0;
    // The bitmap that the layer shows, if it keeps one.
    virtual TPXBitmap* OwnBitmap() const { return nullptr; }
    // Kinds whose box follows their content note here that something has changed, and bring the box up to
    // date when it is next asked for.
    virtual void ContentChanged() {}
    virtual void Settle() {}
    const TPXLayer& Settled() const;
    // Of a point as `fDrawnPoints` has them.
    TPoint DrawnOnScreen(TDPoint point);
    // Called when the box has got its new values, with the change.
    virtual void Moved(double /*dx*/, double /*dy*/) {}
    virtual void Resized(double /*dw*/, double /*dh*/) {}
    virtual void Rotated() {}
    virtual void TurnBy(bool /*alternate*/, double delta) {
        SetRotate(Rotate() + (fFlip == fdNone ? delta : -delta));
    }
    // The angle of a figure that keeps its proportions while it turns in its box.
    virtual double ProportionsAngle() const { return 0; }
    virtual bool CanShowMeasure() const { return false; }
    virtual bool IsElliptical() const { return false; }
    // A number that is cut short says another one.
    TPXTextOverflow OverflowOfText(TPXTextOverflow chosen) const {
        return IsRuler() && chosen == pxoTruncate ? pxoShrink : chosen;
    }
    // `name` with what the layer shows; empty when there is nothing to say.
    virtual QString DescribedName(const QString& /*name*/) const { return {}; }
    // The kind's own part of its record.
    virtual void TransferFields(TPXLayerRecord& record) = 0;
    virtual void AssignKind(TPXLayer& /*source*/) {}
    virtual void SwapKind(TPXLayer& /*other*/) {}
    // Around the box, for hits and grips.
    virtual TSize BoxMargin() const { return {2, 2}; }
    virtual TColor KindEdgeSmoothingColor() const { return clNone; }
    void InitLayerFont(int size);
    virtual void ResizeTo(double width, double height);
    void FitToAspectRatio(TSize proportions);
    void DoBeforeDrawLayer(TPXBitmap& dest);
    // Where a point of the rendering comes to lie when the layer is flipped.
    TDPoint Flipped(TDPoint point) const;
    TDPoint MeasuringDpi() const;
    bool DiffersFromAspectRatio(double ratio) const;
    // Whether the layer is visible there or right beside it; up to `tolerance` away only between what is.
    bool IsSeenAt(TPoint client, int tolerance);
    QTransform OntoScreen() const;
    // It is painted by the tables of the view, as a picture alone is, or looks the same.
    bool FollowsTables() const;
    // The point of the picture, so far `within` its pixel.
    TDPoint PaintedAt(TPoint client, double within) const;

    void TransferBaseFields(TPXLayerRecord& record);
    void ReadRecord(TPXLayerRecord& record);
    TPXPDFPlacement GetPDFPlacement() const;
    bool AddLookToPDF(TPXPDFCanvas& dest);

    // Paints what the layer looks like: the kept look, or a new one that is kept when it may be.
    void PaintLook(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& asked, bool mayKeep);
    // `painting` without what fast drawing leaves out. FastDrawing stays set when that makes a difference.
    virtual TPXLayerPainting InHaste(const TPXLayerPainting& painting) const;
    TLookOptions LookOptionsFor(const TPXBitmap& dest, int layerIndex,
                                const TPXLayerPainting& painting) const;
    TLookOrigin LookOriginOf(const TPXBitmap& dest, int layerIndex, const TPXLayerPainting& painting);
    virtual bool CanDrawPart() const;
    std::optional<TDRect> PartInSight(const TPXBitmap& dest) const;
    // Pixels to work with for each one of the picture.
    virtual TDPoint WorkingScale(const TPXBitmap& dest, const TLookOptions& how);
    void LayDown(TPXBitmap& dest, const TPlacedBitmap& look, const TPXLayerPainting& painting);
    // Stored: where `place` of the picture lies on the screen, and which part of a bitmap of this size is
    // seen there.
    void ComputeDrawingInfo(const TRect& place, TSize bitmap);
    TRect ScreenBox(const TRect& place) const;
    // For the whole of `shown`, over `place`.
    TPXRenderOptions RenderOptions(const TPXLayerPainting& painting, const TPXBitmap& shown,
                                   const TPXRectangle& place) const;
    bool CanCache(int layerIndex, TPXLayerCacheMethod forImages, TPXLayerCacheMethod forOthers) const;
    bool IsBeingChanged(int layerIndex) const;
    bool MayKeepLooks(int layerIndex) const;
    // A hash of what changes without a word: pixels, some styles, and settings that all layers are drawn by.
    size_t SilentState() const;
    void FollowSilentChanges();
    void ForgetDrawings();
    // Leaves what may stay, of which the first one was painted last.
    void LimitKeptLooks(int layerIndex);
    void RenderGeometryOnly();

    // Points of a layer whose rectangle the caller gives.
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
    TRect fDrawnPart; // of the rendering that is being made; empty for all of it
    // What the layer looks like with its effects. There may be several while it is dragged: under some zooms
    // it is a pixel wider here than there.
    std::vector<TKeptLook> fKeptLooks;
    size_t fSilentState = 0; // that all of these were made of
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
    // 0 for an image layer stands for its bitmap's size.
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
    // Shared pointers: they remember how to delete what is declared further up.
    std::shared_ptr<TPXDPointsList> fCachedShapePoints;
    std::shared_ptr<TPXDPointsList> fDrawnPoints; // screen pixels from the box's corner, at zoom 100
    std::shared_ptr<TPXCanvasTextStyling> fTextStyling;
    std::unique_ptr<TFont> fFont;
    TRect fClientAreaBox;
    TPXDrawingInfo fDrawingInfo;

    friend class TPXImageLayer;
    friend class TPXLayerVocabulary;
};

// A new layer with its defaults. Raises "File stream is corrupt" for a number that is no kind.
std::unique_ptr<TPXLayer> CreateLayer(TPXLayerKind kind, TPXLayerHost* owner);

// Widens `mask`, an image layer, to cover `other` too, and opens it wherever one of the two is open.
void MergeMaskBitmaps(TPXLayer& mask, TPXLayer& other);

// A colour's name or number; "-1" is any colour and "-2" any light one. Raises for other texts.
TColor StrToLayerColor(const QString& text);

// By more than the eye would notice.
bool AspectRatiosDiffer(double a, double b);

// The bitmap that layers without a bitmap of their own render into. One for all of them.
void FreeLayerWorkBitmap();

// Shows a bitmap. Layer 0 of a view is always one of these.
class TPXImageLayer : public TPXLayer {
public:
    // An empty bitmap, or one of the template's size and format; no pixels are copied.
    explicit TPXImageLayer(TPXLayerHost* owner, const TPXBitmap* templateBitmap = nullptr);
    // Shows this very bitmap.
    TPXImageLayer(TPXLayerHost* owner, std::unique_ptr<TPXBitmap> bitmap);
    TPXImageLayer(TPXLayerHost* owner, int width, int height);
    // Turns any layer into an image layer.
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
    // One layer of a file from before version 6400. Needs an owner.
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
    void SetMaskInverted(bool inverted) override; // of masks only; the bitmap itself is inverted
    bool SupportsFeature(TPXLayerFeatures feature) override;
    QString GetDescription() override;

    // Used where the bitmap is rendered at another size.
    TResampleFilter ResampleFilter() const { return fResampleFilter; }
    void SetResampleFilter(TResampleFilter filter);
    // Painting obeys the layer's filter in place of the view's.
    bool UseResampleFilter() const { return fUseResampleFilter; }
    void SetUseResampleFilter(bool use);
    TPXLayerMagnification Magnify{false, 2, pxmRectangle, pxmCanvas};
    // The colour that the edges are smoothed with: that of the layer that this one was made of, or clNone.
    TColor ApplySmoothing() const { return fApplySmoothing; }
    void SetApplySmoothing(TColor color) { fApplySmoothing = color; }

    void SetBitmapEx(const TPXBitmap& source); // copies the image
    void ReplaceBitmap(std::unique_ptr<TPXBitmap> bitmap);
    // Shows a bitmap that stays the caller's, and lives for as long as the layer has it.
    void BorrowBitmap(TPXBitmap& bitmap);
    void Clear(TColor fillColor, int width, int height);
    // False when everything is transparent.
    bool CropAlpha();
    void RestoreSize();
    bool ExecuteOpenDialog();
    // The corners on the screen, clockwise, from the one that is the top left before the layer is turned.
    std::array<TPoint, 4> RotatedClientAreaPts() const;
    // As it is seen: a mirrored layer turns the other way.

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
    std::array<TDPoint, 4> Corners() const; // of the bitmap, in the order in which they are seen
    bool IsPictureAlone(int layerIndex) const;
    void PaintDirectly(TPXBitmap& dest, const TPXLayerPainting& painting);
    void FillMagnifier(TPXBitmap& dest, TResampleFilter filter);

    std::shared_ptr<TPXBitmap> fOwnedBitmap;
    TPXBitmap* fBitmap; // that one, or one that is borrowed
    TResampleFilter fResampleFilter = rfFastLinear;
    bool fUseResampleFilter = false;
    TColor fApplySmoothing = clNone;
};

}
