// An ordered list of images: the pages of a file, the frames of an animation, the pictures of a folder.
//
// The methods by subject, with their files in io/lists/:
//   settings, entries, lending, notices       multi_bitmap.cpp
//   adding, replacing, moving, deleting       multi_bitmap_editing.cpp
//   single images from and to files, folders  multi_bitmap_images.cpp
//   the whole list from and to files          multi_bitmap_files.cpp
//   snapshots                                 multi_bitmap_snapshot.cpp
//   processing, comparing, weeding out        multi_bitmap_operations.cpp
//   transition frames                         multi_bitmap_transitions.cpp
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include <QStringList>

#include "bitmap/lists/image_info.h"
#include "platform/events.h"
#include "platform/set.h"

namespace pixolan {

class TImage;
class TIOMultiParams;
class TPXMultiBitmap;
class TPXTransitionParams;
enum TPXTransitionTiming : uint8_t;
enum TPXTransitionType : uint8_t;
enum TPXUpdateParamsOp : uint8_t;

enum TPXSaveSnapshotOption : uint8_t { pxssoCompressed, pxssoSaveIOParams };
using TPXSaveSnapshotOptions = TSet<TPXSaveSnapshotOption, uint8_t>;

// The index is -1 when all images are meant.
using TPXImageNotifyEvent = std::function<void(void* Sender, int idx)>;
// Called for one thing at a time: the size (`image` and `params` are null), the image, or its parameters.
using TPXMBitmapGetVirtualEvent =
    std::function<void(void* Sender, int idx, int& width, int& height, TPXBitmap* image, TIOParams* params)>;

// The view that shows a list. It removes itself from the list before it is destroyed.
class IPXMultiBitmapOwner {
public:
    virtual ~IPXMultiBitmapOwner() = default;

    virtual TPXCustomMultiBitmap& PXMBitmap() = 0;
    // Called when an entry without pixels is needed. The owner loads it, not the list.
    virtual bool ObtainImageNow(int idx, bool fullResolution, bool paramsOnly) = 0;
    // Whether the owner could load the entry again, so that the list may drop its pixels.
    virtual bool IsSpare(int /*idx*/) { return false; }
    // Whether the list has the only copy of the picture, as far as the owner knows.
    virtual bool IsEdited(int /*idx*/) const { return true; }
    // Whether the picture, edited or not, came from the file that the entry names, and nothing has written to
    // that file since.
    virtual bool IsFromItsFile(int /*idx*/) { return false; }
    // Receives what the file says about the entry, for an owner that hasn't read the file yet.
    virtual void TakeHeader(int /*idx*/, const TIOParams& /*params*/) {}
    virtual void Update() = 0;
    // Called when entries were added, removed or moved. The values are those of TIOMultiParams::UpdateEx.
    virtual void DoChangedEx(TPXUpdateParamsOp operation, int index, int paramEx) = 0;
    // Called after DoChangedEx, and after every other change. The index is -1 when all images are meant.
    virtual void DoEntryChanged(int /*idx*/) {}
};

// The pixels are in one store, by default a temporary file. An entry that has only a file name gets its
// pixels when they or their size are first needed; when that fails, it has none. A virtual list holds no
// pixels at all and asks its program for them.
//
// A list takes no lock, so only one thread at a time may use it. Storing pixels raises std::bad_alloc when
// there is no room, and leaves the list unchanged.
class TPXCustomMultiBitmap : public TEventSource {
public:
    explicit TPXCustomMultiBitmap(bool cacheToDisk = true);
    virtual ~TPXCustomMultiBitmap();
    TPXCustomMultiBitmap(const TPXCustomMultiBitmap&) = delete;
    TPXCustomMultiBitmap& operator=(const TPXCustomMultiBitmap&) = delete;

    // ---- The list -----------------------------------------------------------------------------------------

    int Count() const { return int(fImageInfo.size()); }
    bool HasIndex(int idx) const { return idx >= 0 && idx < Count(); }
    void Clear();
    int ImageCacheSize() const { return fImageCacheSize; }
    void SetImageCacheSize(int value);
    bool ImageCacheUseDisk() const { return fImageCacheUseDisk; }
    void SetImageCacheUseDisk(bool value); // a change empties the list
    void PrepareSpaceFor(int width, int height, int bitCount, int imageCount);
    // Whether parameters are read and stored together with the images.
    bool ParamsEnabled() const { return fParamsEnabled; }
    void SetParamsEnabled(bool value) { fParamsEnabled = value; }
    TIOMultiParams& ParamsList() { return *fParamsList; }
    void DuplicateCompressionInfo(bool includePDFInfo);
    bool Modified() const { return fModified; }
    // Grows with each change, so that callers can find out whether there was one.
    uint64_t ChangeCount() const { return fChangeCount; }
    void SetModified(bool value);
    const QString& Filename() const { return fFilename; }
    void SetFilename(const QString& value) { fFilename = value; }
    // The file that the whole list was last read from or saved to, as it was then. The name is empty when
    // there is none.
    const TFileStamp& Document() const { return fDocument; }
    void SetDocument(const TFileStamp& file) { fDocument = file; }
    TColor Background() const { return fBackground; } // for new entries
    void SetBackground(TColor value) { fBackground = value; }

    TPXImageNotifyEvent OnChanged; // exceptions of the handler are ignored
    TPXImageNotifyEvent OnImageLoaded;
    TPXProgressEvent OnProgress;

    // ---- One entry ----------------------------------------------------------------------------------------
    //
    // For an index outside the list, the getters return 0, null or nothing, and the setters do nothing.

    TPXImageInfo* GetImageInfo(int idx);
    // Reads the header of the entry's file first if the entry isn't loaded yet, as the file would otherwise
    // replace what the caller sets. The parameters of a virtual list are valid until the next call.
    TIOParams* Params(int idx);
    // Returns what is known of the parameters without reading a file.
    TIOParams* KnownParams(int idx);
    int ImageWidth(int idx);
    int ImageHeight(int idx);
    int ImageBitCount(int idx);
    int ImageOriginalWidth(int idx);
    void SetImageOriginalWidth(int idx, int value);
    int ImageOriginalHeight(int idx);
    void SetImageOriginalHeight(int idx, int value);
    int ImageTag(int idx); // -1 outside the list
    void SetImageTag(int idx, int value);
    QString ImageFileName(int idx);
    void SetImageFileName(int idx, const QString& value);
    void* ImageUserPointer(int idx);
    void SetImageUserPointer(int idx, void* value);
    TColor ImageBackground(int idx);
    void SetImageBackground(int idx, TColor value);
    double ImageDelayTime(int idx); // milliseconds
    void SetImageDelayTime(int idx, double value);
    TPXDictionary* ImageDictionary(int idx);
    QByteArray ImageHash(int idx); // MD5 of the pixels, as text

    // ---- Lending pixels -----------------------------------------------------------------------------------
    //
    // Lent bitmaps are returned with ReleaseBitmap; TPXLentImage does both. These functions return null for
    // an entry without pixels.

    TPXBitmap* GetTPXBitmap(int idx);
    TBitmap* GetBitmap(int idx);
    // Call this after one of these functions has returned null. Raises EPXException, and names a full disk if
    // that is the reason.
    [[noreturn]] void RaiseUnavailable();
    virtual void ReleaseBitmap(int idx, bool saveChanges = true);
    bool IsLent(int idx) const;
    // Raises EPXException for a bad index and for an entry without pixels.
    void CopyToPXBitmap(int idx, TPXBitmap& bitmap);
    // Returns a copy for display that belongs to the list. It stays the same as long as index, `id` and the
    // largest size do.
    TBitmap* GetAsTempBitmap(int imageIndex, int id, int maxWidth, int maxHeight, double scale = 1);

    // ---- Adding -------------------------------------------------------------------------------------------
    //
    // An index past the end appends, a negative one raises EPXException. Images that can't be read leave no
    // entry. A virtual list supports only the first form, and grows at its end.

    virtual void InsertImage(int idx);
    void InsertImage(int idx, const TPXBitmap& bitmap);
    void InsertImage(int idx, const TPXBitmap& bitmap, const TRect& rect); // right and bottom included
    void InsertImage(int idx, TPXCustomMultiBitmap& list);
    void InsertImage(int idx, TPXCustomMultiBitmap& list, int source); // one of its images
    void InsertImage(int idx, TBitmap& bitmap);
    void InsertImage(int idx, const QImage& graphic);
    void InsertImage(int idx, const TPXMetafile& graphic);
    void InsertImage(int idx, int width, int height, TPXPixelFormat format = px24RGB); // black
    bool InsertImage(int idx, const QString& fileName);
    bool InsertImage(int idx, const QString& fileName, int frameIndex);
    bool InsertImage(int idx, TStream& stream, TIOFileType fileFormat = 0);
    bool InsertImage(int idx, const void* buffer, int64_t bufferSize, TIOFileType fileType, bool isResource);

    // Takes the arguments of any InsertImage. Returns the index of the first new entry, or -1 when the image
    // can't be read.
    template <typename... Source>
    int AppendImage(Source&&... source) {
        const int idx = Count();
        if constexpr (std::is_void_v<decltype(InsertImage(idx, source...))>)
            InsertImage(idx, source...);
        else if (!InsertImage(idx, source...))
            return -1;
        return std::min(idx, Count() - 1); // OnChanged may have deleted entries before it
    }
    // Cuts a picture into cells, row by row, and returns their number; at most `maxCount` when that is above
    // 0.
    int AppendSplit(const TPXBitmap& sourceGrid, int cellWidth, int cellHeight, int maxCount = 0);
    // Files that can't be read are skipped.
    void FillFromList(const QStringList& files, const QString& directory = {});
    struct TDirectoryOptions {
        int Limit = -1; // the most images to add; negative: no limit
        bool AllowUnknownFormats = false;
        QString ExcludeExtensions = {}; // "jpg,png"
        bool DetectFileFormat = false;  // also by the content
        QString FilterMask = {};        // "jpg,png"; empty for all
        bool GetHiddenFiles = false;
    };
    void FillFromDirectory(const QString& directory);
    void FillFromDirectory(const QString& directory, const TDirectoryOptions& options);

    // ---- Replacing, moving, deleting ----------------------------------------------------------------------

    void SetImage(int idx, const TPXBaseBitmap& bitmap);
    // Gives the entry a picture of this size that is made when it is needed (see TPXImageInfo::Make).
    void SetPendingImage(int idx, TSize size, TPXPictureMaker make);
    // `make` can make the entry's present picture again, so its pixels may be dropped.
    void SetImageMaker(int idx, TPXPictureMaker make);
    // Makes a missing picture for a single use, without storing it. Returns null for an entry that has its
    // picture or can't make it.
    std::unique_ptr<TPXBitmap> MakePicture(int idx);
    void SetImage(int idx, TBitmap& bitmap);
    void SetImage(int idx, int width, int height, TPXPixelFormat format); // white
    bool SetImage(int idx, const QString& fileName, int sourceImageIndex = 0, TIOFileType fileFormat = 0);
    bool SetImage(int idx, TStream& stream, int sourceImageIndex = 0, TIOFileType fileFormat = 0);
    // Reads from the stream or, without one, from the file or address.
    virtual bool SetImageFromFile(int idx, TStream* stream, TIOFileType fileFormat, int sourceImageIndex,
                                  const QString& fileName);
    // The corners are included.
    void SetImageRect(int idx, TBitmap& source, int x1, int y1, int x2, int y2);
    void SetImageRect(int idx, const TPXBitmap& source, int x1, int y1, int x2, int y2);
    virtual void DeleteImage(int idx);
    void MoveImage(int idx, int destination);
    void SwapImages(int idx1, int idx2);

    // ---- Processing, comparing ----------------------------------------------------------------------------
    //
    // These raise EPXException for an entry without pixels.

    void Flip(int idx, TFlipDir direction);
    void Rotate(int idx, double angle, TPXAntialiasMode antialiasMode = pxrFast,
                TColor backgroundColor = clWhite);
    void Resample(int idx, double scaleBy, TResampleFilter filter);
    void Resample(int idx, int newWidth, int newHeight, TResampleFilter filter,
                  bool maintainAspectRatio = false, bool shrinkOnly = false);
    void FlipAll(TFlipDir direction);
    void RotateAll(double angle, TPXAntialiasMode antialiasMode = pxrFast, TColor backgroundColor = clWhite);
    void ResampleAll(double scaleBy, TResampleFilter filter);
    void ResampleAll(int newWidth, int newHeight, TResampleFilter filter, bool maintainAspectRatio = false,
                     bool shrinkOnly = false);

    // These return -1 when no image has that ImageHash.
    int IndexOf(const QByteArray& hash);
    int IndexOf(const TPXBitmap& bitmap);
    bool Equals(TPXCustomMultiBitmap& list);
    // Deletes blank pages and returns their number. A page is blank when no more than `tolerance` (0 to 1) of
    // it differs from its main colour. Without `complete` the search ends at the first page that isn't blank.
    int RemoveBlankPages(double tolerance = 0, bool complete = true, bool leftToRight = true);

    // ---- Transition frames --------------------------------------------------------------------------------

    struct TTransitionFrames {
        TRect StartRect = {}; // for a pan and zoom
        TRect EndRect = {};
        bool RectMaintainAspectRatio = true;
        int Width = -1; // of the frames; negative: the size of the images
        int Height = -1;
        bool StretchSmall = false;
        TColor BackgroundColor = clBlack;
        TResampleFilter ResamplingFilter = rfFastLinear;
    };
    // Inserts frames that lead from the image before `idx` to the one at `idx`. Before the first image and
    // after the last one, the background is used.
    void InsertTransitionFrames(int idx, int frameCount, TPXTransitionType effect,
                                const TTransitionFrames& frames, const TPXTransitionParams* params = nullptr);
    void InsertTransitionFrames(int idx, int frameCount, TPXTransitionType effect,
                                const TTransitionFrames& frames, int smoothing, TPXTransitionTiming timing);

    // ---- Single images to files and the clipboard ---------------------------------------------------------
    //
    // Without `params` the image's own parameters are used. These return false when nothing was written.

    bool GetImageToFile(int idx, const QString& fileName, const TIOParams* params = nullptr);
    bool GetImageToStream(int idx, TStream& stream, TIOFileType imageFormat,
                          const TIOParams* params = nullptr);
    bool CopyToClipboard(int idx, bool includePNGFormat = true, int dpiX = 0, int dpiY = 0);

    // ---- Snapshots: the list as it is, in a format of the library's own -----------------------------------

    void SaveSnapshot(TStream& stream, TPXSaveSnapshotOptions options = {pxssoCompressed});
    void SaveSnapshot(const QString& fileName, TPXSaveSnapshotOptions options = {pxssoCompressed});
    // Returns false, with the list unchanged, for data that are no complete snapshot.
    bool LoadSnapshot(TStream& stream);
    bool LoadSnapshot(const QString& fileName);

    // ---- The view that shows the list ---------------------------------------------------------------------

    IPXMultiBitmapOwner* Owner() const { return fOwner; }
    void SetOwner(IPXMultiBitmapOwner* owner) { fOwner = owner; } // borrowed
    void LockUpdate() { ++fLockUpdate; }
    int UnlockUpdate(); // returns the number of locks that are left
    int LockUpdateCount() const { return fLockUpdate; }
    virtual void Update() { UpdateEx(true); }
    virtual void UpdateEx(bool fullUpdate);

    // Replaces the pixels of an entry with the pixels that were loaded for it. This doesn't count as a change
    // of the list: no event is called, and `Modified` stays.
    void KeepLoadedImage(int idx, const TPXBitmap& bitmap, const TIOParams* params);
    // Takes the parameters that were read from the entry's file. Those that the program has set since the
    // first time stay.
    void TakeParamsOfFile(int idx, const TIOParams& read);
    // Drops the pixels of an entry, which is loaded again when it is needed.
    void DropPixels(int idx);
    // Entry i becomes the one that was at order[i]. `order` contains every index once. Only OnChanged is
    // called.
    void Reorder(std::span<const int> order);
    // Without `pixels`, only the description of the picture has changed.
    void DoImageChanged(int idx, bool pixels = true);
    // For an entry that is made in steps: OnChanged is called once for all changes, at the end of the scope.
    [[nodiscard]] TControlScope Filling();

    bool IsVirtual() const { return fIsVirtual; }

protected:
    // A derived list may fetch the entries that have an ID from elsewhere. Returns null when that fails.
    virtual bool FetchesImagesByID() { return false; }
    virtual std::unique_ptr<TPXBitmap> FetchImageByID(int idx, TIOParams* params, int id);

    void SetIsVirtual(bool value);
    int VirtualCount() const { return fVirtualCount; }
    void SetVirtualCount(int value);
    TPXMBitmapGetVirtualEvent OnGetVirtual;

    void RefuseVirtual() const;
    // Runs `work` with the updates locked.
    void UpdateOnceAfter(const std::function<void()>& work);

private:
    friend class TPXLentImage;
    void CheckIndex(int idx) const;
    std::shared_ptr<TPXVirtualImageList> NewImageList() const;
    std::unique_ptr<TPXImageInfo> NewImageInfo();
    void ResizeVirtual(int count);
    TSize AskVirtual(int idx, TPXBitmap* image, TIOParams* params);
    TPXBitmap& FetchVirtualImage(int idx);
    void TellChanged(int idx);
    void TellParams(TPXUpdateParamsOp operation, int index, int paramEx = 0);
    void DoProgress(int position, int count);

    // Returns the handle of the entry's pixels, which are loaded when they are missing, or null when there
    // are none.
    TPXVirtualImageList::THandle EnsureImageLoaded(int idx);
    void LoadOnDemand(int idx);
    void ReadHeader(int idx);
    // Returns the page of a file that the entry's pixels were loaded from.
    std::optional<TPXPixelSource> SourceOfPixels(int idx);
    void MakeImage(int idx);
    void DropSpareImages(int idx);
    TSize PixelSize(int idx);
    void StorePixels(TPXImageInfo& info, const TPXBaseBitmap& bitmap);
    void ReplacePixels(TPXImageInfo& info, const TPXBaseBitmap& bitmap);
    void KeepParams(int idx, const TIOParams& params);
    bool InsertAndFill(int idx, const std::function<bool(int idx)>& fill);
    bool ReadSnapshot(TStream& stream, int version, const std::function<bool()>& isComplete);
    void ChangeImage(int idx, const std::function<void(TPXBitmap&)>& change);
    void ChangeAll(const std::function<void(int idx)>& change);

    int fImageCacheSize = 100;
    bool fImageCacheUseDisk;
    std::unique_ptr<TIOMultiParams> fParamsList;
    bool fParamsEnabled = true;
    int fLockUpdate = 0;
    int fFilling = 0;
    bool fHasUntoldChange = false;
    bool fModified = false;
    uint64_t fChangeCount = 0;
    QString fLoadFailure; // why the entry that was needed last has no pixels, if that is known
    QString fFilename;
    TFileStamp fDocument;
    TColor fBackground = clWindow;
    IPXMultiBitmapOwner* fOwner = nullptr;
    std::shared_ptr<TPXVirtualImageList> fImageList;       // shared with work on lent images
    std::vector<std::unique_ptr<TPXImageInfo>> fImageInfo; // null in a virtual list until they are needed

    bool fIsVirtual = false;
    int fVirtualCount = 0;
    std::shared_ptr<TPXBitmap> fVirtualImage;
    std::unique_ptr<TIOParams> fVirtualParams;

    std::unique_ptr<TBitmap> fTempBitmap;
    std::tuple<int, int, int64_t> fTempBitmapKey; // index, ID, largest size
};

// An image of a list, lent for as long as the object lives, whatever happens to its entry in the meantime.
// Raises EPXException when the entry has no pixels.
class TPXLentImage {
public:
    TPXLentImage(TPXCustomMultiBitmap& list, int idx);
    ~TPXLentImage();
    TPXLentImage(const TPXLentImage&) = delete;
    TPXLentImage& operator=(const TPXLentImage&) = delete;

    TPXBitmap& operator*() const { return *fBitmap; }
    TPXBitmap* operator->() const { return fBitmap; }
    // Gives the image back now, with its changes. The changes are lost when the entry has been deleted.
    void SaveChanges();

private:
    void GiveBack(bool saveChanges);

    TPXCustomMultiBitmap& fList;
    std::weak_ptr<const void> fListLife;
    std::shared_ptr<TPXVirtualImageList> fStore;
    int fIndex;
    TPXBitmap* fBitmap;
    std::shared_ptr<const void> fKept;
};

class TPXMultiBitmap : public TPXCustomMultiBitmap {
public:
    TPXMultiBitmap() = default;
    template <std::same_as<bool> Truth> // otherwise a text would be accepted
    explicit TPXMultiBitmap(Truth cacheToDisk) : TPXCustomMultiBitmap(cacheToDisk) {}
    TPXMultiBitmap(int imageWidth, int imageHeight, int pageCount, TPXPixelFormat format = px24RGB);
    explicit TPXMultiBitmap(TPXCustomMultiBitmap& list);
    explicit TPXMultiBitmap(TPXMultiBitmap& list)
        : TPXMultiBitmap(static_cast<TPXCustomMultiBitmap&>(list)) {}
    explicit TPXMultiBitmap(const QString& fileName);

    // These replace the contents of the list with the source's images.
    void Assign(const TPXBitmap& source, bool copyParams = true);
    void Assign(TBitmap& source);
    void Assign(TImage& source);
    void Assign(const QImage& source);
    void Assign(const TPXMetafile& source);
    void Assign(const std::vector<QImage>& source);
    void Assign(TPXCustomMultiBitmap& source, bool copyParams = true);
    void Assign(IPXMultiBitmapOwner& source, bool copyParams = true);
    // These replace the contents of the destination with one image of this list. They raise as CopyToPXBitmap
    // does.
    void AssignTo(int idx, TPXMultiBitmap& dest);
    void AssignTo(int idx, IPXMultiBitmapOwner& dest);
    void AssignTo(int idx, TPXBitmap& dest);
    void AssignTo(int idx, TBitmap& dest);

    // ---- All images of a file -----------------------------------------------------------------------------
    //
    // Reading adds to the list; `params` receives the parameters of all its images. With `onDemand` the
    // entries only get their names, and are placed before the present ones. These return false when they
    // fail. A failed save leaves the old file.

    bool Read(const QString& fileName, TIOMultiParams* params = nullptr, bool checkUnknown = false,
              bool onDemand = false);
    bool Read(TStream& stream, TIOFileType fileType = 0, TIOMultiParams* params = nullptr);
    bool Read(const void* buffer, int64_t bufferSize, TIOFileType fileType, TIOMultiParams* params = nullptr);
    bool LoadFromFile(const QString& fileName, bool checkUnknown = false, bool onDemand = false);
    bool LoadFromStream(TStream& stream, TIOFileType imageFormat = 0);
    bool LoadFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType imageFormat = 0);
    bool Write(const QString& fileName, TIOFileType fileType, TIOMultiParams* params = nullptr);
    bool Write(const QString& fileName, TIOMultiParams* params = nullptr);
    bool Write(TStream& stream, TIOFileType fileType, TIOMultiParams* params = nullptr);
    bool SaveToFile(const QString& fileName, TIOFileType imageFormat = 0);
    bool SaveToStream(TStream& stream, TIOFileType imageFormat);

    // Deletes every image that equals an earlier one in size, format, pixels, palette and alpha. Returns the
    // number of deleted images.
    int RemoveDuplicates();

    // ---- A list without pixels of its own -----------------------------------------------------------------

    using TPXCustomMultiBitmap::OnGetVirtual;
    using TPXCustomMultiBitmap::SetIsVirtual; // a change empties the list
    // A change discards all pictures, so that they are requested again. To add or delete one and keep the
    // others, call `AppendImage` or `DeleteImage`.
    using TPXCustomMultiBitmap::SetVirtualCount;
    using TPXCustomMultiBitmap::VirtualCount;
};

}
