// Grids of thumbnails: the pages of a file, the frames of an animation, any list of pictures.
//
// Members by subject, with their source files in grid/ unless another folder is named:
//   the list, its entries                   mview_entries.cpp
//   pixels at full size                     loading/mview_pixels.cpp
//   thumbnails                              loading/mview_thumbnails.cpp
//   style, sizes, scrolling, zoom           mview_layout.cpp
//   painting                                mview_painting.cpp
//   texts                                   mview_texts.cpp
//   selection                               mview_selection.cpp
//   mouse, keys, menus                      mview_input.cpp
//   sorting                                 mview_sorting.cpp
//   snapshots                               mview_snapshot.cpp
//   the attached viewer, the IO component   mview_companions.cpp
//   TPixolanMView: files, editing, playing  pxmview.cpp
//   its morphing                            morphing_sequence.cpp
#pragma once

#include <array>
#include <map>
#include <memory>
#include <vector>

#include <QPointer>

#include "foundation/definitions/soft_shadow.h"
#include "io/multi/attached_mview.h"
#include "multiview/mview_types.h"
#include "platform/controls/timer.h"
#include "viewer/pxview.h"

class QMenu;

namespace pixolan {

class TEntryReader;
class TPixolanIO;
class TPixolanMIO;
class TPixolanProc;
class TPXCustomMView;
class TThumbnailLoader;
struct TCellParts;
struct TEntryRead;
struct TEntryRequest;
struct TGridLayout;
struct TPXCell;

using TPXMViewImageNotifyEvent = std::function<void(TPXCustomMView& sender, int idx)>;

// Fills the context menu. Set when the commands are started.
using TPXMViewMenuBuilder = void (*)(QMenu& menu, TPXCustomMView& view, TPXMViewMenu kind);
void SetMViewMenuBuilder(TPXMViewMenuBuilder builder);

// Shows a list of images. An entry that has only a file name gets its thumbnail from a worker thread when it
// becomes visible.
//
// The list holds whole pictures or none, never thumbnails: those are kept by the view. Lengths are in pixels
// of the client area. Unless stated otherwise, getters return nothing for an index outside the list, and
// setters ignore it.
class TPXCustomMView : public TPXView, public IPXMultiBitmapOwner, public TPXAttachedMView {
public:
    explicit TPXCustomMView(QWidget* parent = nullptr);
    ~TPXCustomMView() override;

    // ---- The list -----------------------------------------------------------------------------------------

    TPXCustomMultiBitmap& PXMBitmap() override { return *fList; }
    TPXCustomMultiBitmap& GetPXMBitmap() { return *fList; }
    // Shows a list that the caller owns. It must exist until nullptr has restored the view's own list.
    void SetExternalMBitmap(TPXCustomMultiBitmap* list);
    int ImageCount() const { return fList->Count(); }
    int GetImageCount() const { return ImageCount(); }
    void Clear() { fList->Clear(); }
    // Appends an empty entry, or one from a source that the list's `AppendImage` accepts. Returns its index,
    // or -1 if the source can't be read.
    template <typename... Source>
    int AppendImage(Source&&... source) {
        return Added(fList->AppendImage(std::forward<Source>(source)...));
    }
    void InsertImage(int idx) { InsertImageEx(idx, SelectsOnAdd()); }
    void InsertImageEx(int idx, bool select) override;
    void DeleteImage(int idx) override;
    TPixolanMIO& MIO();
    TPixolanMIO& GetMIO() { return MIO(); }
    // A snapshot holds the list with its pictures, and which entries are selected and visible. Loading
    // returns false for an invalid or damaged snapshot, and then changes nothing.
    void SaveSnapshot(TStream& stream, TPXSaveSnapshotOptions options = {pxssoCompressed});
    void SaveSnapshot(const QString& fileName, TPXSaveSnapshotOptions options = {pxssoCompressed});
    bool LoadSnapshot(TStream& stream);
    bool LoadSnapshot(const QString& fileName);

    // ---- One entry ----------------------------------------------------------------------------------------

    QString ImageFileName(int idx) { return fList->ImageFileName(idx); }
    // A name such as "scan.tif::3" stands for a page. An entry without pixels is loaded from this file.
    void SetImageFileName(int idx, const QString& fileName) override;
    TPXFolderImageType GetImageType(int idx);
    // The size of the picture, not of its thumbnail. At most the header of the file is read.
    int ImageWidth(int idx) { return ImageSize(idx).Width; }
    int ImageHeight(int idx) { return ImageSize(idx).Height; }
    int ImageBitCount(int idx);
    int64_t ImageFileSize(int idx);
    void SetImageFileSize(int idx, int64_t size);
    double ImageCreateDate(int idx); // days since 1899-12-30
    void SetImageCreateDate(int idx, double date);
    double ImageEditDate(int idx);
    void SetImageEditDate(int idx, double date);
    int ImageTag(int idx) { return fList->ImageTag(idx); }
    void SetImageTag(int idx, int tag) { fList->SetImageTag(idx, tag); }
    double ImageDelayTime(int idx) { return fList->ImageDelayTime(idx); }
    void SetImageDelayTime(int idx, double milliseconds) { fList->SetImageDelayTime(idx, milliseconds); }

    // ---- Pixels -------------------------------------------------------------------------------------------
    //
    // Without `fullResolution`, a view that stores thumbnails may return one, and ignores changes to it.

    TPXStoreType StoreType() const { return fStoreType; }
    void SetStoreType(TPXStoreType type) { fStoreType = type; }
    void SetPXBitmapEx(int idx, const TPXBitmap& bitmap) override;
    bool SetImageFromFile(int idx, const QString& fileName, int sourceImageIndex = 0,
                          TIOFileType fileFormat = 0) override;
    bool SetImageFromStream(int idx, TStream& stream, int sourceImageIndex = 0,
                            TIOFileType fileFormat = 0) override;
    void CopyToPXBitmap(int idx, TPXBitmap& bitmap, bool fullResolution = true) override;
    TPXBitmap* GetTPXBitmap(int idx, bool fullResolution = false) override;
    void ReleaseBitmap(int idx, bool saveChanges = false) override;
    bool IsEdited(int idx) const override;
    bool IsFromItsFile(int idx) override;
    void TakeHeader(int idx, const TIOParams& params) override;
    // Whether others have changed the entry's file since the view has read or saved it, so that a save would
    // undo their changes. The result is the same for all pages of a document.
    bool HasFileChanged(int idx);
    // Called when the edited picture has been written to the entry's file, from which it can be read again.
    virtual void ImageSaved(int idx);
    // Loads the picture into the list, or only its parameters. If the header can't be read alone, as in
    // archives and some films, `fullResolution` allows loading the picture for the parameters, once.
    bool ObtainImageNow(int idx, bool fullResolution, bool paramsOnly) override;
    bool IsSpare(int idx) override;

    // True while a visible cell waits for its thumbnail.
    bool IsLoading();
    TResampleFilter ThumbnailResampleFilter = rfWICCubicHQ;                   // makes a thumbnail
    TResampleFilter ThumbnailDisplayFilter() const { return fDisplayFilter; } // fits it into another cell
    void SetThumbnailDisplayFilter(TResampleFilter filter) { SetLook(fDisplayFilter, filter); }
    TPXMViewImageNotifyEvent OnImageLoaded;
    std::function<void(TPXCustomMView&)> OnAllDisplayed; // all visible cells have their thumbnails
    TPXProgressEvent OnProgress;                         // of the visible cells, and of the components
    TPXTask ProgressTask() const { return fProgressTask; }

    // ---- Selection ----------------------------------------------------------------------------------------
    //
    // Entries stay selected when they change places. The arrow keys start from the selected image.

    int SelectedImage() const override;
    void SetSelectedImage(int idx); // selects only this one; -1: none
    bool IsSelected(int idx);
    bool EnableMultiSelect() const { return fEnableMultiSelect; }
    void SetEnableMultiSelect(bool enable);
    TPXMultiSelectionOptions MultiSelectionOptions;
    void SelectImage(int idx); // adds to the selection if that is enabled
    void UnSelectImage(int idx);
    void SelectAll();
    void Deselect() { SetSelectedImage(-1); }
    int MultiSelectedImagesCount() const;
    int MultiSelectedImages(int k) const; // in the order of selecting
    std::vector<int> MultiSelectedImagesList() const override;
    void SetMultiSelectedImagesList(const std::vector<int>& indexes);
    void MultiSelectSortList();
    void CopySelection(const TPXCustomMView& source) {
        SetMultiSelectedImagesList(source.MultiSelectedImagesList());
    }
    // Moves the selection as the user's keys do.
    void SelectSeek(TPXSeek destination);
    // Whether the view also scrolls to an image that the program selects, and keeps it visible when the size
    // of the view changes.
    bool SelectedImageAlwaysVisible = false;
    // Called when the user has selected an image, before the attached viewer shows it. Here a program can ask
    // whether to save changes in the viewer. To stay there, it selects the viewer's entry again.
    TPXMViewImageNotifyEvent OnImageSelect;

    // ---- Style and layout ---------------------------------------------------------------------------------

    TPXMStyle Style() const { return fStyle; }
    void SetStyle(TPXMStyle style);
    // Whether setting the style also sets default texts and a grid width that suit it.
    bool AutoAdjustStyle = false;
    TPXMDisplayMode DisplayMode() const { return fDisplayMode; }
    void SetDisplayMode(TPXMDisplayMode mode);
    int VisibleFrame() const; // what mdSingle shows; -1 for an empty list
    void SetVisibleFrame(int idx);
    // The size of a cell with its texts at a zoom of 100 %; in pxmsFlatAndWide, without the texts.
    int ThumbWidth() const override { return fThumbSize.Width; }
    void SetThumbWidth(int width) { SetLook(fThumbSize.Width, std::clamp(width, 1, MaxThumbSide)); }
    int ThumbHeight() const override { return fThumbSize.Height; }
    void SetThumbHeight(int height) { SetLook(fThumbSize.Height, std::clamp(height, 1, MaxThumbSide)); }
    // Cells in a row. -1: as many as fit; 0: all in one row.
    int GridWidth() const { return fGridWidth; }
    void SetGridWidth(int columns) { SetLook(fGridWidth, columns); }
    // Between cells
    int HorizBorder() const { return fBorders.Width; }
    void SetHorizBorder(int width) { SetLook(fBorders.Width, std::max(width, 0)); }
    int VertBorder() const { return fBorders.Height; }
    void SetVertBorder(int height) { SetLook(fBorders.Height, std::max(height, 0)); }
    // Inside a cell
    int LeftGap() const { return fGaps.Left; }
    void SetLeftGap(int gap) { SetLook(fGaps.Left, gap); }
    int RightGap() const { return fGaps.Right; }
    void SetRightGap(int gap) { SetLook(fGaps.Right, gap); }
    int UpperGap() const { return fGaps.Top; }
    void SetUpperGap(int gap) { SetLook(fGaps.Top, gap); }
    int BottomGap() const { return fGaps.Bottom; }
    void SetBottomGap(int gap) { SetLook(fGaps.Bottom, gap); }
    int TextMargin() const { return fTextMargin; } // between picture and text
    void SetTextMargin(int margin) { SetLook(fTextMargin, margin); }
    // Sets flat cells without a fill on a plain background. A size of 0 keeps the current one.
    void SetModernStyling(bool autoGridWidth = true, int thumbWidth = 0, int thumbHeight = 0,
                          bool softShadow = true, bool darkColors = false);

    int CalcGridWidth() const;
    int CalcGridHeight() const;
    TRect ImageRect(int idx) const;     // of its cell
    int ImageAtPos(int x, int y) const; // -1 beside the cells
    void ScrollIntoView(int idx);
    double Zoom() const override { return fZoom; }
    void SetZoom(double percent) override;
    // How far the view is scrolled: across from the side where the rows begin, which is the right one in
    // Arabic and Hebrew windows.
    int ViewX() const override { return fView.X; }
    int ViewY() const override { return fView.Y; }
    void SetViewX(int x) override { SetViewXY(x, fView.Y); }
    void SetViewY(int y) override { SetViewXY(fView.X, y); }
    void SetViewXY(int x, int y);
    void MouseWheelScroll(int direction, int x, int y) override;
    void Update() override;

    // ---- Look ---------------------------------------------------------------------------------------------

    void SetBackground(TColor color) override { SetLook(fBackground, color); }
    bool FillThumbnail() const { return fFillThumbnail; } // with ThumbnailsBackground
    void SetFillThumbnail(bool fill) { SetLook(fFillThumbnail, fill); }
    TColor ThumbnailsBackground() const { return fCellColor; }
    void SetThumbnailsBackground(TColor color) { SetLook(fCellColor, color); }
    TColor ThumbnailsSelectedBackground() const { return fSelectedColor; }
    void SetThumbnailsSelectedBackground(TColor color) { SetLook(fSelectedColor, color); }
    TColor ThumbnailsBorderColor() const { return fCellBorderColor; } // clNone: no frame
    void SetThumbnailsBorderColor(TColor color) { SetLook(fCellBorderColor, color); }
    bool StretchSmallImages() const { return fStretchSmall; }
    void SetStretchSmallImages(bool stretch) { SetLook(fStretchSmall, stretch); }
    bool EnableAlphaChannel() const { return fEnableAlpha; }
    void SetEnableAlphaChannel(bool enable) { SetLook(fEnableAlpha, enable); }
    bool AnnotationsVisible() const { return fAnnotationsVisible; }
    void SetAnnotationsVisible(bool visible);
    TPXVSoftShadow SoftShadow; // takes effect at the next update

    // ---- Texts --------------------------------------------------------------------------------------------

    QString ImageTopText(int idx) { return ImageText(idx, pxtpTop); }
    void SetImageTopText(int idx, const QString& text) { SetImageText(idx, pxtpTop, text); }
    QString ImageInfoText(int idx) { return ImageText(idx, pxtpInfo); }
    void SetImageInfoText(int idx, const QString& text) { SetImageText(idx, pxtpInfo, text); }
    QString ImageBottomText(int idx) { return ImageText(idx, pxtpBottom); }
    void SetImageBottomText(int idx, const QString& text) { SetImageText(idx, pxtpBottom, text); }
    TPXPixolanMViewDefaultText DefaultTopText() const { return fDefaultText[pxtpTop]; }
    void SetDefaultTopText(TPXPixolanMViewDefaultText text) { SetLook(fDefaultText[pxtpTop], text); }
    TPXPixolanMViewDefaultText DefaultInfoText() const { return fDefaultText[pxtpInfo]; }
    void SetDefaultInfoText(TPXPixolanMViewDefaultText text) { SetLook(fDefaultText[pxtpInfo], text); }
    TPXPixolanMViewDefaultText DefaultBottomText() const { return fDefaultText[pxtpBottom]; }
    void SetDefaultBottomText(TPXPixolanMViewDefaultText text) { SetLook(fDefaultText[pxtpBottom], text); }
    QString GetDefaultText(int idx, TPXTextPos position) override;
    std::function<void(TPXCustomMView&, int idx, TPXTextPos, QString& text)> OnGetText;
    TFont& TopTextFont() { return fFonts[pxtpTop]; }
    TFont& InfoTextFont() { return fFonts[pxtpInfo]; }
    TFont& BottomTextFont() { return fFonts[pxtpBottom]; }
    const TFont& TextFont(TPXTextPos position) const override { return fFonts[position]; }
    TPXShortenSide TextTruncSide() const override { return fTruncSide; }
    void SetTextTruncSide(TPXShortenSide side) { SetLook(fTruncSide, side); }
    bool ShowText() const { return fShowText; } // in the flat styles; the others always do
    void SetShowText(bool show) { SetLook(fShowText, show); }

    // ---- Sorting ------------------------------------------------------------------------------------------

    // Folders come first, and equal entries are sorted by name. With pxsNaturalSorting, numbers in names are
    // compared by their value. At most the headers of files are read.
    virtual void Sort(TPXPixolanMViewSortBy orderBy, bool ascending = true, bool caseSensitive = false);
    // The order and options of the last call.
    TPXPixolanMViewSortBy SortOrder() const { return fSortOrder; }
    TPXMSortOptions SortOptions() const { return fSortOptions; }

    // ---- Mouse, keys, menus -------------------------------------------------------------------------------

    TPXMMouseInteract MouseInteract{mmiSelect};
    TPXMKeyInteract KeyInteract{mkiMoveSelected};
    QMenu* PopupMenu = nullptr; // not owned; replaces the library's menu
    TPXMViewMenus PopupMenus;

    // ---- The attached viewer ------------------------------------------------------------------------------

    // The viewer shows a copy of the selected image, and its previous and next buttons move the selection. If
    // it has unsaved changes when it is attached, they are kept until the next selection. Its `Modified` only
    // tells of changes in the viewer; changes in this view are saved from here. Not owned; view and viewer
    // may be destroyed in any order.
    TPixolanView* AttachedPixolanView() const;
    void SetAttachedPixolanView(TPixolanView* viewer); // for lists; use OpenPicture for files in a folder
    // Attaches another viewer while `work` runs. The current one keeps its contents.
    void WithPixolanView(TPixolanView& viewer, const std::function<void()>& work);
    // Without `force`, updates the viewer only if it shows something else. Unsaved changes in the viewer are
    // kept until the user or the program selects another entry, and once more if a save was requested before
    // that but hasn't happened.
    virtual void UpdateAttachedPixolanView(bool force);

    // ---- For the list and the IO component ----------------------------------------------------------------

    void DoChangedEx(TPXUpdateParamsOp operation, int index, int paramEx) override;
    void DoEntryChanged(int idx) override;
    void* SubscribeDestroying(std::function<void()> handler) override;
    void UnsubscribeDestroying(void* subscription) override { RemoveBitmapChangeEvent(subscription); }
    int SingleVisibleFrame() const override { return fDisplayMode == mdSingle ? VisibleFrame() : -1; }
    bool SelectsOnAdd() const override { return !MultiSelectionOptions.Has(pxmoDontSelectOnAdd); }
    void LockPaint() override { TPXView::LockPaint(); }
    int UnlockPaint() override { return TPXView::UnlockPaint(); }
    void SetProgressTask(TPXTask task) override { fProgressTask = task; }
    void DoImageLoaded(int idx) override { Fire(OnImageLoaded, *this, idx); }
    void UpdateAfterIO() override;
    void ImageChange(int changeSource) override;

protected:
    // Overridden by views that show other things than files and pixels.

    // Returns a picture for an entry without a file or pixels. It may be larger than the box.
    virtual std::unique_ptr<TPXBitmap> DrawEntry(int /*idx*/, TSize /*box*/) { return nullptr; }
    virtual QString DescribeEntry(int idx, TPXPixolanMViewDefaultText kind);
    // Returns the default texts for top, info and bottom.
    virtual std::array<TPXPixolanMViewDefaultText, 3> TextsForStyle(TPXMStyle style) const;
    virtual void SelectionChanged();
    // Whether a click on the selected picture selects it again, and calls the handlers again.
    virtual bool SelectsAnew();
    // Connect to a viewer that has just been attached, and disconnect from it.
    virtual void ConnectViewer(TPixolanView& viewer);
    virtual void DisconnectViewer(TPixolanView& viewer);
    // Called when the left button drags a selected entry.
    virtual void DragSelection() {}

    void InitializeView() override { Update(); }
    QStringList DebugLines(bool forOverlay) override;
    void WndProc(const TMessage& message) override;
    void Paint() override;
    void Resized() override;
    void FocusChanged(bool focused) override;
    void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
    void MouseMove(TShiftState shift, int x, int y) override;
    void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
    void KeyDown(uint16_t& key, uint32_t keyData, TShiftState shift) override;
    bool ContextPopup(TPoint mousePos) override;
    void ScrollBarMoved(TScrollBarKind kind, TScrollCode code, int position) override;
    bool event(QEvent* event) override;

    using TCellRef = std::weak_ptr<TPXCell>;
    // Returns what the view keeps for an entry of the list.
    const std::shared_ptr<TPXCell>& CellAt(int idx) const;
    int IndexOf(const TCellRef& cell) const; // -1 if its entry no longer exists
    bool HasPixels(int idx) const;
    // Has a new thumbnail made. Until then, the cell shows the old one.
    void InvalidateThumbnail(int idx);
    // Forgets everything that was read from the entry's file, unless the entry was edited.
    void ForgetFile(int idx);
    // Does the same as `ForgetFile`, but only if the viewer or another program has changed the file since it
    // was read.
    void FollowFile(int idx);
    bool IsThumbnailReady(int idx);
    bool IsOnItsWay(int idx) const;
    TRect TextRect(int idx, TPXTextPos position);
    void Select(const std::vector<int>& indexes, int current, bool byItself = false);
    // Passed as `byItself` if the selection was changed by the view, not by the user or the program. As
    // nobody could ask whether to save changes in the viewer, they are kept until the user or the program
    // selects an entry.
    static constexpr bool ByItself = true;
    // Does nothing without a viewer.
    void WorkOnViewer(const std::function<void(TPixolanView&)>& work);
    // Waits until the attached viewer has finished its work, and returns its component, or null without a
    // viewer. Otherwise a file that is still being saved would reappear in its old place.
    TPixolanIO* ViewerAtRest();
    // Runs `change`, and then scrolls a cell that was visible back to its old place: the first one, or the
    // same as the last time if the view hasn't been scrolled since.
    void KeepingPlace(const std::function<void()>& change);
    // Derived classes with components must call this first when they are destroyed.
    void Shut();

    TPXPixolanMViewSortBy fSortOrder = pxsbNone;
    TPXMSortOptions fSortOptions{pxsNaturalSorting};

private:
    friend class TSpokenCell;
    friend class TSpokenGrid;

    static constexpr int MaxThumbSide = 16384;

    template <typename T>
    void SetLook(T& member, T value) {
        if (std::exchange(member, value) != value)
            Update();
    }

    void LetListGo();
    bool IsViewerModified() const;
    bool IsFileOfViewer(const QString& fileName);
    void FindEntryOfViewer();
    bool ViewerHasSelected() const;
    bool ViewerHasOtherFile();
    bool IsViewerEmptied();
    bool ViewerHasSavedEdits(int idx) const;
    void TakeWhatViewerSaved();
    int Added(int idx);
    TPXImageInfo* InfoWithFileFacts(int idx);
    TSize ImageSize(int idx);

    std::optional<TEntryRequest> RequestFor(int idx, TSize box);
    void TakeFacts(int idx, TEntryRead& read);
    void TakeSavedParams(int idx);

    std::pair<int, int> CellsInSight() const;
    bool NeedsThumbnail(int idx, TSize box);
    void RequestThumbnails();
    void TakeThumbnails();
    void MakeThumbnailsHere();
    void MakeThumbnail(int idx, TSize box);
    void KeepThumbnail(int idx, std::unique_ptr<TPXBitmap> thumbnail, TSize box, bool isWhole);
    void DropOldThumbnails();
    void ThumbnailsArrived();

    TGridLayout LayoutFor(TSize client) const;
    TGridLayout Layout() const;
    // The layout counts from the side where the rows begin. These turn its places into those of the client
    // area, and back.
    int Mirrored(int x) const;
    TRect Mirrored(const TRect& place) const;
    TCellParts PartsOf(int idx, const TGridLayout& layout);
    void ChangeCells(const std::function<void()>& change);
    void FontsChanged();
    void UpdateScrollBars();
    TPoint ViewAfterReflow() const;

    void PaintCell(int idx, const TGridLayout& layout);
    void PaintPicture(int idx, const TRect& box);
    void PaintText(const QString& text, const TRect& box, const TFont& font, TColor below, bool centered);
    void PaintHeader(const TGridLayout& layout);
    static bool IsPlainFolder(const TPXImageInfo& info);
    TPXBitmap& IconOf(int idx, int side);

    QString ImageText(int idx, TPXTextPos position);
    void SetImageText(int idx, TPXTextPos position, const QString& text);

    void SelectByUser(int idx, TShiftState shift, bool scroll = false);
    int SeekTarget(TPXSeek destination) const;
    int KeyImage() const; // where keys start: at the selected image, unless Ctrl and an arrow have left it
    void PruneSelection() const;
    void ClickHeader(int x);

    std::unique_ptr<TPXCustomMultiBitmap> fOwnList;
    TPXCustomMultiBitmap* fList;
    std::shared_ptr<TPixolanMIO> fMIO; // made on first use
    TPXStoreType fStoreType = pxtNormal;
    TPXTask fProgressTask = pxtUnknown;
    bool fShut = false;

    std::shared_ptr<TEntryReader> fReader; // for the GUI thread
    std::unique_ptr<TThumbnailLoader> fLoader;
    std::map<uint64_t, TCellRef> fRequested; // by the serial number that the loader knows
    std::vector<TCellRef> fWithThumbnail;
    int64_t fThumbnailBytes = 0; // upper limit for fWithThumbnail
    uint64_t fPaintCount = 0;
    TTimer fWorkTimer; // for thumbnails that no worker can make
    bool fAllDisplayed = true;
    std::pair<int, int> fLastInSight;
    TTimer fRestTimer; // ends when the same cells have been visible for a while
    bool fIsResting = false;
    std::map<std::pair<QString, int>, std::unique_ptr<TPXBitmap>> fIcons;

    mutable std::vector<TCellRef> fSelection;
    mutable bool fMayHaveLostSelected = false;
    TCellRef fSelected;
    bool fHasSelected = false;      // still true just after its entry was deleted
    bool fSelectedByItself = false; // not reported yet, except to an attached viewer
    TCellRef fAnchor;               // where a range by Shift begins
    TCellRef fKeyCell;              // see KeyImage
    TCellRef fVisibleFrame;
    bool fEnableMultiSelect = false;

    TPXMStyle fStyle = pxmsFlat;
    TPXMDisplayMode fDisplayMode = mdGrid;
    TSize fThumbSize{128, 128};
    TSize fBorders{4, 4};
    TRect fGaps{4, 4, 4, 4};
    int fTextMargin = 2;
    int fGridWidth = -1;
    double fZoom = 100;
    TPoint fView;
    TCellRef fKeptCell; // by KeepingPlace, which then left the view at fKeptView
    TPoint fKeptView;
    TSize fLaidOutFor; // the client area for which fView was last set
    bool fUpdating = false;

    bool fFillThumbnail = false;
    TColor fCellColor = clWindow;
    TColor fSelectedColor = 0xFFE8CC;
    TColor fCellBorderColor = clNone;
    TResampleFilter fDisplayFilter = rfWICCubicHQ;
    bool fStretchSmall = false;
    bool fEnableAlpha = true;
    bool fAnnotationsVisible = false;

    std::array<TPXPixolanMViewDefaultText, 3> fDefaultText{}; // these three are indexed by TPXTextPos
    std::array<TFont, 3> fFonts;
    std::array<int, 3> fLineHeights{};
    TPXShortenSide fTruncSide = pxshEnd;
    bool fShowText = true;

    struct TPress {
        TPoint Place;
        TPoint View;
        TCellRef Cell;
        bool SelectsAtRelease = false;
        bool HasMoved = false;
    };
    std::optional<TPress> fPress;
    QMenu* fOwnMenu = nullptr; // the last one that was shown; a child

    QPointer<TPXView> fViewer;
    TCellRef fViewerCell;
    uint64_t fViewerShows = 0; // the serial number of its entry
    uint64_t fViewerTook = 0;  // the serial number when the viewer got its picture; 0: there was none
    void* fViewerSubscription = nullptr;
    TTimer fViewerTimer;
    bool fViewerWaits = false; // while a handler is called for a selection
    bool fViewerKeeps = false; // its unsaved changes: see ByItself
};

// The grid for pictures and their files.
class TPixolanMView : public TPXCustomMView {
public:
    explicit TPixolanMView(QWidget* parent = nullptr);
    ~TPixolanMView() override;

    // Adds an entry for each image of the file, which is loaded when it is needed. Returns False if the file
    // can't be read.
    bool LoadFromFileOnDemand(const QString& fileName, bool append = false);

    // Appends `frameCount` - 1 pictures that lead from one view's picture to the other's. The layers of both
    // views mark corresponding places: each line, or the diagonal of another layer, moves to the one with the
    // same index.
    void CreateMorphingSequence(TPixolanView& source, TPixolanView& target, int frameCount);

    // Works on the selected image at full resolution. Its undo steps are discarded when another image is
    // selected, or when all images are saved to the file from which they were loaded.
    TPixolanProc& Proc();
    TPixolanProc& GetProc() { return Proc(); }
    // Returns a copy of the selected image, which `Proc` edits and writes back, or null if there is none.
    TPXBitmap* GetPXBitmap() override;
    // The state of that image when it was last read from its file or written there.
    struct TPictureInFile {
        size_t Look = 0; // `HashOfLook`; 0: not known
        int Number = 0;  // `PictureNumber`: its orientation
    };
    TPictureInFile PictureInFile() const;
    void ImageSaved(int idx) override;
    void DoEntryChanged(int idx) override;
    // Runs `change`, and calls `save` to write the changed image to the entry's file before the view takes
    // it. If `save` raises, nothing changes.
    using TSaver = std::function<void(int idx, const TPXBitmap& changed)>;
    void SaveChanges(const std::function<void()>& change, const TSaver& save);

    // Shows the entries one after another, each for its ImageDelayTime, in the mode mdSingle.
    bool Playing() const { return fPlayTimer.Enabled(); }
    void SetPlaying(bool playing);
    bool PlayLoop = true;

protected:
    void SelectionChanged() override;

private:
    class TEditedImage;

    bool LoadAtOnce(const QString& fileName, bool append);
    void DropEdited();
    void TakeEdited();
    void TakeChange();
    void TellEdited();
    void NotePictureInFile();
    void PlayNext();
    void WaitForFrame();

    std::shared_ptr<TPixolanProc> fProc; // made on first use
    std::shared_ptr<TPXBitmap> fEdited = std::make_shared<TPXBitmap>();
    TCellRef fEditedCell;
    uint64_t fEditedSerial = 0;
    TSaver fSave;
    bool fIsUntold = false; // the list doesn't know of the edit yet
    bool fIsSaved = false;  // the edited image is in its file already

    TTimer fPlayTimer;
    TPXMDisplayMode fModeBeforePlaying = mdGrid;
};

}
