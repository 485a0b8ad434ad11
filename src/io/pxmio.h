// The component through which a program loads, saves, acquires and prints lists of images.
//
// The subjects and their files, which are in multi/ unless another folder is named:
//   attaching, the list, the frame of operations    mio.cpp
//   the pages that its images come from             entry_pages.h
//   films                                           mio_films.cpp
//   loading and saving by type or extension         mio_dispatch.cpp
//   readers and writers by format                   mio_readers.cpp, mio_writers.cpp, mio_tiff.cpp
//   archives                                        archives/mio_archives.cpp
//   PDF                                             pdf/files/mio_pdf.cpp
//   scanners and cameras                            acquisition/front/mio_acquisition.cpp
//   printing one image per page                     viewer/services/mio_printing.cpp
//   contact sheets                                  printing/contact_sheets.cpp
//   the dialogs for both                            dialogs/printing/opening.cpp
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "io/multi/attached_mview.h"
#include "io/multi/contact_sheet.h"
#include "io/multi/multi_formats.h"
#include "io/pixolanio.h"
#include "params/multi_params.h"
#include "platform/events.h"

namespace pixolan {

class TEntryPages;

// Used instead of the index of an image
inline constexpr int AllImages = -7;
inline constexpr int SelectedImages = -9; // or the frame that a view of single images shows

using TPXAfterAcquireBitmapEvent = std::function<void(void* Sender, int index)>;

// An image that is being read from a file into the list
struct TPXImageRead {
    int Index;         // in the file
    TPXBitmap& Bitmap; // new and empty; if it stays empty, nothing is added unless `Pending` is set
    TIOParams& Params; // new, and only say how to read
    TProgressRec& Progress;
    int Count; // number of images in the file; the reader may learn it while it reads
    std::optional<double> DelayTime = {}; // milliseconds
    std::optional<TColor> Background = {};
    // Called with the entry's index once it is in the list
    std::function<void(int idx)> Describe = {};
    // Set instead of the bitmap, or in addition if the picture can be made again: see TPXImageInfo. The
    // parameters give its size.
    TPXPictureMaker Pending = {};
    bool IsPartial = false; // the rest of the image is damaged in the file
    // The images before this one already have as many pixels as the file may fill at once. This one can only
    // be added with `Pending` alone.
    bool IsTooMuch = false;
};

// An image of the list before it is decoded for a TPXImageWrite
struct TPXImageCopy {
    int Index; // in the file that is being written
    TIOParams& Params;
    TProgressRec& Progress;
    const TPXPictureMaker& Pending; // makes the picture as it was read; null if it was changed since
    // Called during longer work. Returns False when the user has called off the operation.
    std::function<bool()> GoesOn = {};
};

// An image that is being written from the list into a file
struct TPXImageWrite {
    int Index; // in the file
    int Count;
    int Source;        // in the list
    TPXBitmap& Bitmap; // a copy at full resolution
    TIOParams& Params; // the image's own
    TProgressRec& Progress;
    double DelayTime; // milliseconds
};

// Works on one list: its own, one that is attached, or that of the attached view. When that view is
// destroyed, there is no list any more and every operation fails.
//
// Everything runs on the caller's thread. `Aborting` tells after each operation whether it failed, and there
// is one OnFinishWork; methods that return a bool return the opposite of `Aborting`. A file that can't be
// opened raises EFileError.
//
// Loading adds images after the view's selected one, or at the end of the list. If it fails, the images read
// before stay. Saving replaces a file only when the new one is complete.
class TPixolanMIO : public TEventSource {
public:
    TPixolanMIO();
    // Attaches the list, which the caller still owns.
    explicit TPixolanMIO(TPXCustomMultiBitmap& list);
    virtual ~TPixolanMIO();
    TPixolanMIO(const TPixolanMIO&) = delete;
    TPixolanMIO& operator=(const TPixolanMIO&) = delete;

    // Attaching a list or a view

    // Without a view, the component gets an empty list of its own.
    TPXAttachedMView* AttachedMView() const { return fMView; }
    void SetAttachedMView(TPXAttachedMView* view);
    // While a view is attached, nullptr changes nothing.
    TPXCustomMultiBitmap* AttachedPXMBitmap() const { return fPXMBitmap; }
    void SetAttachedPXMBitmap(TPXCustomMultiBitmap* list);
    // The list that the component works on; the component doesn't own it. An attached view stays attached,
    // and its list takes precedence.
    TPXCustomMultiBitmap* PXMBitmap() const;
    void SetPXMBitmap(TPXCustomMultiBitmap* list);

    // Parameters of the images. Null and 0 without a list.

    TIOParams* Params(int idx);
    int ParamsCount();
    TIOMultiParams* ParamsList();
    void DuplicateCompressionInfo(bool includePDFInfo = true);
    // Read the parameters of all images of a file, without adding any image.
    bool ParamsFromFile(const QString& fileName, TIOFileType format);
    bool ParamsFromFile(const QString& fileName, bool useExtension);
    bool ParamsFromStream(TStream& stream, TIOFileType format);
    bool ParamsFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format);

    // Settings

    // Whether pixels are made square after a load, and whether a resampling filter is used for that
    bool AutoAdjustDPI = false;
    bool FilteredAdjustDPI = false;
    bool NativePixelFormat = false;
    // Whether a TIFF page that can't be decoded is kept as far as it was read, so that the other pages can be
    // loaded
    bool AllowMalformedPages = false;
    TPXDitherMethod DefaultDitherMethod = pxThreshold;
    const QString& LastFilename() const { return fLastFilename; } // the last file read
    static QString PixolanVersion() { return TPixolanIO::PixolanVersion(); }
    static TPXDialogsMeasureUnit DialogsMeasureUnit() { return TPixolanIO::DialogsMeasureUnit(); }
    static void SetDialogsMeasureUnit(TPXDialogsMeasureUnit unit) { TPixolanIO::SetDialogsMeasureUnit(unit); }

    // Notifications, progress

    bool Aborting() const { return fAborting; }
    // True stops the running operation at its next step.
    void SetAborting(bool value);
    TPXTask ProgressTask() const { return fProgressTask; }
    TPXProgressEvent OnProgress;
    TNotifyEvent OnFinishWork;
    // Tells the view that the list has changed.
    void Update();
    virtual void DoFinishWork();

    // Loading files of any type

    // Chooses the reader by the extension. With `checkUnknown` the content decides when that fails.
    bool LoadFromFile(const QString& fileName, bool checkUnknown = false);
    // With type 0 the content decides.
    bool LoadFromFile(const QString& fileName, TIOFileType fileFormat);
    bool LoadFromFileFormat(const QString& fileName, TIOFileType fileFormat);
    // Chooses the reader by the content, or by the extension when the content isn't recognised.
    bool LoadFromFileAuto(const QString& fileName);
    bool LoadFromStream(TStream& stream, TIOFileType fileFormat = 0);
    bool LoadFromStreamFormat(TStream& stream, TIOFileType fileFormat);
    bool LoadFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format = 0);
    bool LoadFromURL(const QString& url);
    // `fileNames` are separated by vertical bars. Files that can't be read are left out; `Aborting` is set at
    // the end, and TFailureReasons (codecs/failure_reasons.h) has their names. With `loadWhenViewed` a view
    // only gets the names, and loads the files when it shows them.
    void LoadFromFiles(const QString& fileNames, bool autoDetect = false, bool loadWhenViewed = false);

    // Saving by type or extension. `selectedOnly` is ignored without a view.

    // With type 0 the extension decides, then the type that was loaded, then TIFF is used.
    void SaveToFile(const QString& fileName, TIOFileType fileFormat, bool selectedOnly = false);
    void SaveToFile(const QString& fileName, bool selectedOnly = false);
    void SaveToStream(TStream& stream, TIOFileType fileFormat, bool selectedOnly = false);

    // Loading and saving by format

    bool LoadFromFileCUR(const QString& fileName);
    bool LoadFromStreamCUR(TStream& stream);
    bool LoadFromFileDCX(const QString& fileName);
    bool LoadFromStreamDCX(TStream& stream);
    void SaveToFileDCX(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamDCX(TStream& stream, bool selectedOnly = false);
    bool LoadFromFileDICOM(const QString& fileName);
    bool LoadFromStreamDICOM(TStream& stream);
    // Frames of different sizes, pixel formats or pixel spacings raise EPXException.
    void SaveToFileDICOM(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamDICOM(TStream& stream, bool selectedOnly = false);
    // Loads each frame as the animation shows it.
    bool LoadFromFileGIF(const QString& fileName);
    bool LoadFromStreamGIF(TStream& stream);
    // An animation that has no loop count repeats for ever when saved to a file, and isn't repeated when
    // saved to a stream.
    void SaveToFileGIF(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamGIF(TStream& stream, bool selectedOnly = false);
    bool LoadFromFileICO(const QString& fileName);
    bool LoadFromStreamICO(TStream& stream);
    void SaveToFileICO(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamICO(TStream& stream, bool selectedOnly = false);
    void SaveToFilePS(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamPS(TStream& stream, bool selectedOnly = false);
    bool LoadFromFileTIFF(const QString& fileName);
    bool LoadFromStreamTIFF(TStream& stream);
    void SaveToFileTIFF(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamTIFF(TStream& stream, bool selectedOnly = false);

    // PDF. Width and height are the wanted size of a page in pixels; with -1 or 0 the engine chooses it.

    bool LoadFromFilePDF(const QString& fileName, int width = -1, int height = -1,
                         const QString& password = {});
    bool LoadFromStreamPDF(TStream& stream, int width = -1, int height = -1, const QString& password = {});
    void SaveToFilePDF(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamPDF(TStream& stream, bool selectedOnly = false);

    // Archives. The members that are pictures are loaded. In a view, the tag of each image is the index of
    // its member.

    bool LoadFromFileZIP(const QString& fileName, const QString& password = {});
    bool LoadFromStreamZIP(TStream& stream, const QString& password = {});
    // If the name includes the path of a member, that member is extracted.
    bool ExtractFromFileZIP(const QString& fileName, int fileIndex, const QString& destFolder,
                            bool useFullPath, const QString& password = {});
    bool ExtractFromFileZIP(const QString& fileName, const std::vector<uint32_t>& fileIndexes,
                            const QString& destFolder, bool useFullPath, const QString& password = {});
    // Extracts the members whose images are selected in the view, or all.
    bool ExtractFromFileZIP(const QString& fileName, bool selectedOnly, const QString& destFolder,
                            bool useFullPath, const QString& password = {});
    bool ExtractFromStreamZIP(TStream& stream, int fileIndex, const QString& destFolder, bool useFullPath,
                              const QString& password = {});
    bool ExtractFromStreamZIP(TStream& stream, const std::vector<uint32_t>& fileIndexes,
                              const QString& destFolder, bool useFullPath, const QString& password = {});
    bool ExtractFromStreamZIP(TStream& stream, bool selectedOnly, const QString& destFolder, bool useFullPath,
                              const QString& password = {});

    // Videos. If an AVI file is saved without a codec, also by `SaveToFile`, the user is asked for one. "DIB
    // " means no compression.

    bool LoadFromFileAVI(const QString& fileName);
    void SaveToFileAVI(const QString& fileName, const QByteArray& codec = {}, bool selectedOnly = false,
                       const QString& wavFileName = {});
    bool LoadFromMediaFile(const QString& fileName);

    // Scanners and cameras

    // Adds the new images at the end, or before the view's selected one.
    bool Acquire(bool appendAtEnd = true);
    bool SelectAcquireSource(TSet<TPXAcquireApi, uint8_t> apis, int deviceGlyphHue);
    // Selects a source by name or by index; -1 is the default source.
    bool SetAcquireSource(TPXAcquireApi api, const QString& location);
    bool SetAcquireSource(TPXAcquireApi api, int location = -1);
    TPXAcquireSource SelectedAcquireSource();
    bool TwainAcquireOpen();
    void TwainAcquireClose();
    TPXAcquireParams& AcquireParams();
    TPXTwainParams& TwainParams();
    TPXDcimAcquire& DCIMParams();
    TPXWia& WIAParams();
    // Takes an acquired page into the list. Returns its parameters there, or null when a handler has taken
    // the page.
    virtual TIOParams* DoAcquireBitmap(TPXBitmap& bitmap, int dpiX, int dpiY);
    virtual void DoAcquireClose();
    TPXAcquireBitmapEvent OnAcquireBitmap;
    TPXAfterAcquireBitmapEvent OnAfterAcquireBitmap;
    TNotifyEvent OnAcquireClose;

    // Printing. Without a canvas the pages go to the printer.

    // Print one image per page. The index may be AllImages or SelectedImages. `goesOn` is called after each
    // printed page. If it returns False, nothing more is printed, and the result is False.
    bool PrintImage(int imageIndex, TCanvas* canvas, const TPXPrintLayout& layout,
                    bool printAnnotations = false, const TPXPrintHeading& heading = {},
                    bool autoOrient = false, const std::function<bool(int percent)>& goesOn = {});
    void PrintImagePos(int imageIndex, TCanvas* canvas, const TPXPrintRectangle& place,
                       double gammaCorrection = 1, bool printAnnotations = false);
    // See TPixolanIO::PreviewPrintImage.
    int PreviewPrintImage(int imageIndex, TBitmap& destination, TSize maximum, TPrinter* printer,
                          const TPXPrintLayout& layout, bool printAnnotations = false, int previewPage = 0);
    // Contact sheets, with lengths in inches. If a layout leaves no room for the images, printing and saving
    // raise EPXException before anything is printed or saved, and the methods that only draw return 0 sheets.
    // The latter may use a view's thumbnails instead of the images.
    void PrintImages(TCanvas* canvas, const TPXContactSheet& sheet);
    int PreviewPrintImages(TBitmap& destination, TSize maximum, TPrinter* printer,
                           const TPXContactSheet& sheet, int pageNo);
    // Draws a contact sheet with lengths in pixels. Returns the number of sheets, also without a bitmap.
    int PrintImagesToBitmap(TPXBitmap* destination, TSize size, const TPXContactSheet& sheet, int pageNo);
    // A negative page number saves all sheets, under the names that ContactSheetFileName returns.
    void PrintImagesToFile(const QString& fileName, int jpegQuality, TSize size, const TPXContactSheet& sheet,
                           int pageNo);
    // Only the values of `coding` that say how a file is coded are used.
    void PrintImagesToFile(const QString& fileName, const TIOParams& coding, TSize size,
                           const TPXContactSheet& sheet, int pageNo);
    TIOPrintPreviewParams& PrintPreviewParams() { return fPrintPreviewParams; }
    TResampleFilter PrintingFilterOnSubsampling = rfWICCubicHQ; // also for enlarging
    bool PrintingMaintainAR = true;
    bool ResetPrinter = true;
    TPXPrintPageEvent OnPrintPage;

    // Dialogs

    // Return whether the user confirmed. The index may be AllImages or SelectedImages.
    bool DoPreviews(int idx, TPreviewParams pages);
    bool DoPrintPreviewDialog(const QString& taskName = {}, bool printAnnotations = false,
                              const QString& caption = {}, bool thumbnailPrinting = false);
    bool DoSavePreviewDialog(const QString& caption = {}, const QString& heading = {});
    // Return the chosen files, or nothing when the user cancelled.
    QStringList ExecuteOpenDialog(const TPixolanIO::TFileDialogOptions& options, bool multiSelect = false);
    QString ExecuteSaveDialog(const TPixolanIO::TFileDialogOptions& options);
    TIOPreviewsParams PreviewsParams;
    bool SimplifiedParamsDialogs = true;
    TFont PreviewFont;
    bool PreviewFontEnabled = false;
    TPXDoPreviewsEvent OnDoPreviews;

    // For the methods that load and save, and for other folders (see multi/multi_formats.h)

    // Runs `body` as one operation if there is a list. `Aborting` is cleared before, and set when `body`
    // raises. Nested operations share one OnFinishWork.
    bool RunOperation(TPXTask task, const std::function<void()>& body);
    // Runs an operation that adds images. `read` is called for each, until `Aborting` is set. An image that
    // comes with `Aborting` is dropped unless it is marked as partial. With type 0, `read` must set the type
    // and the name in the parameters itself. `fileSize` limits the number of pixels.
    bool LoadImages(TIOFileType fileType, int count, const std::function<void(TPXImageRead&)>& read,
                    int64_t fileSize = INT64_MAX);
    // Runs an operation that passes one image after the other to `write`, then calls `close` unless
    // `Aborting` is set. Fails when there are no images. If `copy` returns True, it has copied the image as
    // it is in its old file. `repeat` is called first when the image will become the same as the last one,
    // since small files can refer to the same picture a thousand times.
    void SaveImages(TIOFileType fileType, bool selectedOnly, const std::function<void(TPXImageWrite&)>& write,
                    const std::function<void()>& close = {},
                    const std::function<bool(const TPXImageCopy&)>& copy = {},
                    const std::function<bool(const TPXImageCopy&)>& repeat = {});
    // Used around the two methods above: they open the file or replace it safely, and remember its name.
    bool LoadFile(const QString& fileName, const std::function<void(TStream&)>& load);
    bool LoadNamed(const QString& fileName, const std::function<void()>& load); // `load` opens the file
    void SaveFile(const QString& fileName, const std::function<void(TStream&)>& save);
    std::vector<int> ImagesToWrite(bool selectedOnly) const;
    TEntryPages& Pages() { return *fPages; }
    TProgressRec ProgressRecord();
    bool DoProgress(int percent); // returns False to stop
    void SetProgressTask(TPXTask task);

    // Access to the list, through the view if there is one
    bool HasImageList() const { return PXMBitmap() != nullptr; }
    TPXCustomMultiBitmap& List() const; // raises EPXException when there is none
    int InsertionIndex() const;
    void InsertImageAt(int idx);
    void DeleteImageAt(int idx);
    void StoreImageBitmap(int idx, const TPXBitmap& bitmap);
    void CopyImageToBitmap(int idx, TPXBitmap& bitmap); // at full resolution
    // Returns null for a file that can't be read. Raises EPXException when there is too little memory for
    // it, so that a job doesn't go on without this image.
    TPXBitmap* AccessImageBitmap(int idx, bool fullResolution);
    void ReleaseImageBitmap(int idx, bool saveChanges);
    void NotifyImageLoaded(int idx);

private:
    std::shared_ptr<TPXAcquisition> Acquisition();
    void BeginAcquiring(bool appendAtEnd);
    bool WiaProgressMIO(int percent);
    void LeaveView();
    bool Refuse();
    void WithViewLocked(const std::function<void()>& work);
    bool AddingImages(const std::function<void()>& add);
    bool InsertAndFill(int idx, const std::function<bool()>& fill);
    int IndexAfterAdding(int idx, int countBefore) const;
    void AddImage(int idx, const TPXImageRead& image);
    bool ReadParams(const std::function<bool(TIOMultiParams&)>& read);
    bool LoadOneByOne(int count, const std::function<bool(int idx, int sourceIndex)>& load);
    bool LoadOneOfFiles(const QString& fileName, bool autoDetect, bool loadWhenViewed);
    TIOFileType TypeForSaving();
    void CheckImageIsWhole(int idx);
    void RefuseToLoseValues();
    void SaveThese(TIOFileType fileType, const std::vector<int>& sources,
                   const std::function<void(TPXImageWrite&)>& write, const std::function<void()>& close,
                   const std::function<bool(const TPXImageCopy&)>& copy = {},
                   const std::function<bool(const TPXImageCopy&)>& repeat = {});
    void WritePrepared(TIOFileType fileType, const TPXImageWrite& image,
                       const std::function<void(TPXImageWrite&)>& write);
    void NoteSaved(const QString& fileName);

    TPXAttachedMView* fMView = nullptr;
    void* fMViewChangeHandle = nullptr;
    std::unique_ptr<TPXMultiBitmap> fOwnList; // null while another list is used
    TPXCustomMultiBitmap* fPXMBitmap = nullptr;
    std::weak_ptr<const void> fListLife; // a handler may destroy the list

    std::atomic<bool> fAborting = false;
    bool fHasWrittenAll = false; // the last save has written all images of the list
    bool fStopRequested = false; // by a handler of OnProgress; unlike a failure, it also stops the next files
    TPXTask fProgressTask = pxtUnknown;
    int fOperationDepth = 0;
    int fPercent = 0; // last progress reported by the running operation
    const std::unique_ptr<TEntryPages> fPages;
    QString fReplacedFile; // by the running save; empty once it was looked at
    QString fLoadingFileName;
    QString fLastFilename;
    TIOPrintPreviewParams fPrintPreviewParams;

    int fTwainNextToInsert = 0; // where the next acquired image goes
    TPXAcquisitionLink fAcquisition;
};

}
