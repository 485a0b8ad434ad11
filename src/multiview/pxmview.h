// Grids of thumbnails: the pages of a file, the frames of an animation, any list of pictures.
//
// By subject, and the file of each in grid/ where no other folder is named:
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

// Fills the menu that a right click brings up. Set by the start of the commands.
using TPXMViewMenuBuilder = void (*)(QMenu& menu, TPXCustomMView& view, TPXMViewMenu kind);
void SetMViewMenuBuilder(TPXMViewMenuBuilder builder);

// Shows a list of images. An entry that has only a file name gets its thumbnail from a worker thread when it
// comes into sight.
//
// A thumbnail never stands in for its picture: the list holds whole pictures or none, and thumbnails are the
// view's own. Lengths are pixels of the client area. An index outside the list reads as nothing and changes
// nothing, unless said otherwise.
class TPXCustomMView : public TPXView, public IPXMultiBitmapOwner, public TPXAttachedMView {
public:
    explicit TPXCustomMView(QWidget* parent = nullptr);
    ~TPXCustomMView() override;

    // ---- The list -----------------------------------------------------------------------------------------

    TPXCustomMultiBitmap& PXMBitmap() override { return *fList; }
    TPXCustomMultiBitmap& GetPXMBitmap() { return *fList; }
    // Shows a list that stays the caller's, and must live until nullptr has brought the view's own back.
    void SetExternalMBitmap(TPXCustomMultiBitmap* list);
    int ImageCount() const { return fList->Count(); }
    int GetImageCount() const { return ImageCount(); }
    void Clear() { fList->Clear(); }
    // An empty entry, or one with what the list's `AppendImage` takes. Its index; -1 when it can't be read.
    template <typename... Source>
    int AppendImage(Source&&... source) {
        return Added(fList->AppendImage(std::forward<Source>(source)...));
    }
    void InsertImage(int idx) { InsertImageEx(idx, SelectsOnAdd()); }
    void InsertImageEx(int idx, bool select) override;
    void DeleteImage(int idx) override;
    TPixolanMIO& MIO();
    TPixolanMIO& GetMIO() { return MIO(); }
    // The list with the pictures that it holds, and which entries are selected and in sight. Loading answers
    // false for what is no snapshot or a damaged one, and then changes nothing.
    void SaveSnapshot(TStream& stream, TPXSaveSnapshotOptions options = {pxssoCompressed});
    void SaveSnapshot(const QString& fileName, TPXSaveSnapshotOptions options = {pxssoCompressed});
    bool LoadSnapshot(TStream& stream);
    bool LoadSnapshot(const QString& fileName);

    // ---- One entry ----------------------------------------------------------------------------------------

    QString ImageFileName(int idx) { return fList->ImageFileName(idx); }
    // "scan.tif::3" names a page. An entry without pixels is loaded from there.
    void SetImageFileName(int idx, const QString& fileName) override;
    TPXFolderImageType GetImageType(int idx);
    // Of the picture, not of its thumbnail. No more than a file's header is read for them.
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
    // Without `fullResolution` a view that stores thumbnails may answer one, and ignores changes to it.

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
    // Others have written to the entry's file since the view has read or saved it. A save would undo that.
    // All pages of a document answer the same.
    bool HasFileChanged(int idx);
    // The edited picture has been written to the entry's file, which stands for it again from now on.
    virtual void ImageSaved(int idx);
    // Loads the picture into the list; or only its parameters, for which `fullResolution` lets it load the
    // picture where no header can be read alone: in archives and some films. That is tried once.
    bool ObtainImageNow(int idx, bool fullResolution, bool paramsOnly) override;
    bool IsSpare(int idx) override;

    // True while a cell in sight waits for its thumbnail.
    bool IsLoading();
    TResampleFilter ThumbnailResampleFilter = rfFastLinear;                   // makes a thumbnail
    TResampleFilter ThumbnailDisplayFilter() const { return fDisplayFilter; } // fits it into another cell
    void SetThumbnailDisplayFilter(TResampleFilter filter) { SetLook(fDisplayFilter, filter); }
    TPXMViewImageNotifyEvent OnImageLoaded;
    std::function<void(TPXCustomMView&)> OnAllDisplayed; // the last cell in sight has got its thumbnail
    TPXProgressEvent OnProgress;                         // of the cells in sight, and of the components
    TPXTask ProgressTask() const { return fProgressTask; }

    // ---- Selection ----------------------------------------------------------------------------------------
    //
    // It stays with its entries when they change places. The selected image is the one that keys move from.

    int SelectedImage() const override;
    void SetSelectedImage(int idx); // it alone; -1: none
    bool IsSelected(int idx);
    bool EnableMultiSelect() const { return fEnableMultiSelect; }
    void SetEnableMultiSelect(bool enable);
    TPXMultiSelectionOptions MultiSelectionOptions;
    void SelectImage(int idx); // besides the others, where that is enabled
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
    // As the user's keys do.
    void SelectSeek(TPXSeek destination);
    // Scrolls to what the program selects, too, and keeps it in sight when the view changes its size.
    bool SelectedImageAlwaysVisible = false;
    // By the user, before the attached viewer goes on to it: here a program asks whether to save what was
    // changed there. To stay, it selects the viewer's entry again.
    TPXMViewImageNotifyEvent OnImageSelect;

    // ---- Style and layout ---------------------------------------------------------------------------------

    TPXMStyle Style() const { return fStyle; }
    void SetStyle(TPXMStyle style);
    // Setting the style also chooses default texts and a grid width that suit it.
    bool AutoAdjustStyle = false;
    TPXMDisplayMode DisplayMode() const { return fDisplayMode; }
    void SetDisplayMode(TPXMDisplayMode mode);
    int VisibleFrame() const; // what mdSingle shows; -1 for an empty list
    void SetVisibleFrame(int idx);
    // Of a cell at a zoom of 100 %, with its texts; in pxmsFlatAndWide, without them.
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
    // Flat cells without a fill on a plain background. A size of 0 stays as it is.
    void SetModernStyling(bool autoGridWidth = true, int thumbWidth = 0, int thumbHeight = 0,
                          bool softShadow = true, bool darkColors = false);

    int CalcGridWidth() const;
    int CalcGridHeight() const;
    TRect ImageRect(int idx) const;     // of its cell
    int ImageAtPos(int x, int y) const; // -1 beside the cells
    void ScrollIntoView(int idx);
    double Zoom() const override { return fZoom; }
    void SetZoom(double percent) override;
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
    TPXVSoftShadow SoftShadow; // shows at the next update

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

    // Folders come first, equals stand by their names, and with pxsNaturalSorting numbers in names count by
    // their value. Reads headers at most.
    virtual void Sort(TPXPixolanMViewSortBy orderBy, bool ascending = true, bool caseSensitive = false);
    // Those of the last call.
    TPXPixolanMViewSortBy SortOrder() const { return fSortOrder; }
    TPXMSortOptions SortOptions() const { return fSortOptions; }

    // ---- Mouse, keys, menus -------------------------------------------------------------------------------

    TPXMMouseInteract MouseInteract{mmiSelect};
    TPXMKeyInteract KeyInteract{mkiMoveSelected};
    QMenu* PopupMenu = nullptr; // of the owner, borrowed; shown in place of the library's
    TPXMViewMenus PopupMenus;

    // ---- The attached viewer ------------------------------------------------------------------------------

    // It shows a copy of the selected image, and its previous and next buttons move the selection. What isn't
    // saved there when it comes stays until the next selection. `Modified` says there what was changed in the
    // viewer; what was changed in this view is saved from here. Borrowed; either may go first.
    TPixolanView* AttachedPixolanView() const;
    void SetAttachedPixolanView(TPixolanView* viewer); // for lists; a folder's files come by OpenPicture
    // Another one takes its place while `work` runs. It keeps what it shows.
    void WithPixolanView(TPixolanView& viewer, const std::function<void()>& work);
    // Without `force` only when it shows something else. What was changed there since it was saved stays
    // until the user or the program selects another entry; and once more when it was to be saved before that,
    // in whatever way, and hasn't been.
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
    // What a view of other things than files and pixels does its own way.

    // A picture for an entry that has neither; it may be larger than the box.
    virtual std::unique_ptr<TPXBitmap> DrawEntry(int /*idx*/, TSize /*box*/) { return nullptr; }
    virtual QString DescribeEntry(int idx, TPXPixolanMViewDefaultText kind);
    // Top, info and bottom.
    virtual std::array<TPXPixolanMViewDefaultText, 3> TextsForStyle(TPXMStyle style) const;
    virtual void SelectionChanged();
    // Whether a click on the selected picture selects it once more, and everyone hears of it.
    virtual bool SelectsAnew();
    // Takes hold of the viewer that was just attached, and lets it go.
    virtual void ConnectViewer(TPixolanView& viewer);
    virtual void DisconnectViewer(TPixolanView& viewer);
    // The left button is held, and has left the place where it went down on an entry.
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
    // What the view keeps for an entry of the list.
    const std::shared_ptr<TPXCell>& CellAt(int idx) const;
    int IndexOf(const TCellRef& cell) const; // -1 when its entry is gone
    bool HasPixels(int idx) const;
    // The entry is drawn anew; until then it shows what it has.
    void InvalidateThumbnail(int idx);
    // Forgets all that was read from the entry's file, unless the entry was edited.
    void ForgetFile(int idx);
    // The same when others, or the viewer, have written there since it was read.
    void FollowFile(int idx);
    bool IsThumbnailReady(int idx);
    bool IsOnItsWay(int idx) const;
    TRect TextRect(int idx, TPXTextPos position);
    void Select(const std::vector<int>& indexes, int current, bool byItself = false);
    // For `byItself`: the view, and not the user or the program, has chosen. Then nobody could ask whether to
    // save what is in the viewer, and that stays until one of them chooses.
    static constexpr bool ByItself = true;
    // In vain without a viewer.
    void WorkOnViewer(const std::function<void(TPixolanView&)>& work);
    // The component of the attached viewer, which has done all that it was asked for: a file that it is still
    // saving would come back where it was. Null without a viewer.
    TPixolanIO* ViewerAtRest();
    // Runs `change`, and then has the first cell in sight where it was.
    void KeepingPlace(const std::function<void()>& change);
    // Descendants that have components call it first when they are destroyed.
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
    int KeyImage() const; // where the keys are: the selected one, until Ctrl and an arrow leave it
    void PruneSelection() const;
    void ClickHeader(int x);

    std::unique_ptr<TPXCustomMultiBitmap> fOwnList;
    TPXCustomMultiBitmap* fList;
    std::shared_ptr<TPixolanMIO> fMIO; // made on first use
    TPXStoreType fStoreType = pxtNormal;
    TPXTask fProgressTask = pxtUnknown;
    bool fShut = false;

    std::shared_ptr<TEntryReader> fReader; // for this thread
    std::unique_ptr<TThumbnailLoader> fLoader;
    std::map<uint64_t, TCellRef> fRequested; // by the serial number that the loader knows
    std::vector<TCellRef> fWithThumbnail;
    int64_t fThumbnailBytes = 0; // of those, or more
    uint64_t fPaintCount = 0;
    TTimer fWorkTimer; // for thumbnails that no worker can make
    bool fAllDisplayed = true;
    std::pair<int, int> fLastInSight;
    TTimer fRestTimer; // ends when the same cells have been in sight for a while
    bool fIsResting = false;
    std::map<std::pair<QString, int>, std::unique_ptr<TPXBitmap>> fIcons;

    mutable std::vector<TCellRef> fSelection;
    mutable bool fMayHaveLostSelected = false;
    TCellRef fSelected;
    bool fHasSelected = false;      // still true when its entry has just gone
    bool fSelectedByItself = false; // nobody has heard of it yet, unless by a viewer that follows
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
    TSize fLaidOutFor; // the client area that fView was last meant for
    bool fUpdating = false;

    bool fFillThumbnail = false;
    TColor fCellColor = clWindow;
    TColor fSelectedColor = 0xFFE8CC;
    TColor fCellBorderColor = clNone;
    TResampleFilter fDisplayFilter = rfFastLinear;
    bool fStretchSmall = false;
    bool fEnableAlpha = true;
    bool fAnnotationsVisible = false;

    std::array<TPXPixolanMViewDefaultText, 3> fDefaultText{}; // these three by TPXTextPos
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
    QMenu* fOwnMenu = nullptr; // the last one that was shown, a child

    QPointer<TPXView> fViewer;
    TCellRef fViewerCell;
    uint64_t fViewerShows = 0; // its serial number
    uint64_t fViewerTook = 0;  // the one that it had when the viewer got its picture; 0: there was none
    void* fViewerSubscription = nullptr;
    TTimer fViewerTimer;
    bool fViewerWaits = false; // for a handler that hears of the selection
    bool fViewerKeeps = false; // what isn't saved there: see ByItself
};

// The grid for pictures and their files.
class TPixolanMView : public TPXCustomMView {
public:
    explicit TPixolanMView(QWidget* parent = nullptr);
    ~TPixolanMView() override;

    // An entry for each image of the file, loaded when it is needed. False when the file can't be read.
    bool LoadFromFileOnDemand(const QString& fileName, bool append = false);

    // Appends `frameCount` - 1 pictures on the way from one view's picture to the other's. Their layers mark
    // what belongs together: each line, or the diagonal of another layer, moves to the one with the same
    // index.
    void CreateMorphingSequence(TPixolanView& source, TPixolanView& target, int frameCount);

    // Works on the selected image at full resolution. Its undo steps end when another one is selected, or
    // when all images are saved into the file that they come from.
    TPixolanProc& Proc();
    TPixolanProc& GetProc() { return Proc(); }
    // A copy of the selected image, which `Proc` puts back; nullptr when there is none.
    TPXBitmap* GetPXBitmap() override;
    // How that was when it was last taken from its file, or written there.
    struct TPictureInFile {
        size_t Look = 0; // `HashOfLook`; 0: not known
        int Number = 0;  // `PictureNumber`: how it lay
    };
    TPictureInFile PictureInFile() const;
    void ImageSaved(int idx) override;
    void DoEntryChanged(int idx) override;
    // Runs `change`, and has `save` write to the entry's file what becomes of the selected image, before the
    // view takes that. Where it raises, all is as if nobody had begun.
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
    bool fIsUntold = false; // what was edited, to the list
    bool fIsSaved = false;  // that is in its file already

    TTimer fPlayTimer;
    TPXMDisplayMode fModeBeforePlaying = mdGrid;
};

}
