// The component through which a program loads, saves, acquires and prints lists of images.
//
// By subject, and the file of each in multi/ where no other folder is named:
//   attaching, the list, the frame of operations    mio.cpp
//   films                                           mio_films.cpp
//   loading and saving by type or extension         mio_dispatch.cpp
//   readers and writers by format                   mio_readers.cpp, mio_writers.cpp
//   archives                                        archives/mio_archives.cpp
//   PDF                                             pdf/files/mio_pdf.cpp
//   scanners and cameras                            acquisition/front/mio_acquisition.cpp
//   an image to a page                              viewer/services/mio_printing.cpp
//   contact sheets                                  printing/contact_sheets.cpp
//   the forms for both                              dialogs/printing/opening.cpp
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

// In place of the index of an image.
inline constexpr int AllImages = -7;
inline constexpr int SelectedImages = -9; // or the frame that a view of single images shows

using TPXAfterAcquireBitmapEvent = std::function<void(void* Sender, int index)>;

// One image on its way from a file into the list.
struct TPXImageRead {
    int Index;         // in the file
    TPXBitmap& Bitmap; // a new, empty one; left empty, it adds nothing, unless `Pending` is set
    TIOParams& Params; // new ones, which only say what to read
    TProgressRec& Progress;
    int Count;                            // of the file's images: the reader may learn it while it reads
    std::optional<double> DelayTime = {}; // milliseconds
    std::optional<TColor> Background = {};
    // Called with the entry's index once it stands in the list.
    std::function<void(int idx)> Describe = {};
    // In place of a bitmap, or beside it when it can be made again: see TPXImageInfo. The parameters tell its
    // size.
    TPXPictureMaker Pending = {};
    bool IsPartial = false; // the rest is damaged in the file
    // Those before it are as many pixels as the file may fill at once: it comes with `Pending` alone, or not
    // at all.
    bool IsTooMuch = false;
};

// One that nobody has changed since it came from a file, before it is decoded for a TPXImageWrite.
struct TPXImageCopy {
    int Index; // in the file that is written
    TIOParams& Params;
    TProgressRec& Progress;
    const TPXPictureMaker& Pending; // as it was read
};

// One image on its way from the list into a file.
struct TPXImageWrite {
    int Index; // in the file
    int Count;
    int Source;        // in the list
    TPXBitmap& Bitmap; // a copy at full resolution
    TIOParams& Params; // the image's own
    TProgressRec& Progress;
    double DelayTime; // milliseconds
};

// Works on one list: its own, one that is attached, or that of the attached view. After that view has gone
// there is none, and nothing succeeds.
//
// Everything runs on the caller's thread. An operation ends with `Aborting` telling whether it failed, and
// with one OnFinishWork; methods that answer a Boolean answer the opposite of `Aborting`. A file that can't
// be opened raises EFileError.
//
// Loading adds images behind the view's selected one, else at the end; those read before a failure stay.
// Saving replaces a file when the new one is complete, and not before.
class TPixolanMIO : public TEventSource {
public:
    TPixolanMIO();
    // Attached to the list, which stays the caller's.
    explicit TPixolanMIO(TPXCustomMultiBitmap& list);
    virtual ~TPixolanMIO();
    TPixolanMIO(const TPixolanMIO&) = delete;
    TPixolanMIO& operator=(const TPixolanMIO&) = delete;

    // Attaching a list or a view

    // Without a view the component gets an empty list of its own.
    TPXAttachedMView* AttachedMView() const { return fMView; }
    void SetAttachedMView(TPXAttachedMView* view);
    // nullptr while a view is attached changes nothing.
    TPXCustomMultiBitmap* AttachedPXMBitmap() const { return fPXMBitmap; }
    void SetAttachedPXMBitmap(TPXCustomMultiBitmap* list);
    // The list that is worked on, borrowed. A view that is attached stays so, and its list comes first.
    TPXCustomMultiBitmap* PXMBitmap() const;
    void SetPXMBitmap(TPXCustomMultiBitmap* list);

    // Parameters of the images; null and 0 without a list.

    TIOParams* Params(int idx);
    int ParamsCount();
    TIOMultiParams* ParamsList();
    void DuplicateCompressionInfo(bool includePDFInfo = true);
    // Those of all images of a file, without adding any image.
    bool ParamsFromFile(const QString& fileName, TIOFileType format);
    bool ParamsFromFile(const QString& fileName, bool useExtension);
    bool ParamsFromStream(TStream& stream, TIOFileType format);
    bool ParamsFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format);

    // Settings

    // Make the pixels square after a load, with or without a filter.
    bool AutoAdjustDPI = false;
    bool FilteredAdjustDPI = false;
    bool NativePixelFormat = false;
    // A TIFF page that can't be decoded stays, as far as it came, and the others are read.
    bool AllowMalformedPages = false;
    TPXDitherMethod DefaultDitherMethod = pxThreshold;
    const QString& LastFilename() const { return fLastFilename; } // of the last file read
    static QString PixolanVersion() { return TPixolanIO::PixolanVersion(); }
    static TPXDialogsMeasureUnit DialogsMeasureUnit() { return TPixolanIO::DialogsMeasureUnit(); }
    static void SetDialogsMeasureUnit(TPXDialogsMeasureUnit unit) { TPixolanIO::SetDialogsMeasureUnit(unit); }

    // Notifications, progress

    bool Aborting() const { return fAborting; }
    // True stops the operation that is running at its next step.
    void SetAborting(bool value);
    TPXTask ProgressTask() const { return fProgressTask; }
    TPXProgressEvent OnProgress;
    TNotifyEvent OnFinishWork;
    // Shows the view that the list has changed.
    void Update();
    virtual void DoFinishWork();

    // Loading whatever it is

    // By the extension. With `checkUnknown` the content has the last word.
    bool LoadFromFile(const QString& fileName, bool checkUnknown = false);
    // 0 means that the content decides.
    bool LoadFromFile(const QString& fileName, TIOFileType fileFormat);
    bool LoadFromFileFormat(const QString& fileName, TIOFileType fileFormat);
    // By the content; the extension decides where that says nothing.
    bool LoadFromFileAuto(const QString& fileName);
    bool LoadFromStream(TStream& stream, TIOFileType fileFormat = 0);
    bool LoadFromStreamFormat(TStream& stream, TIOFileType fileFormat);
    bool LoadFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format = 0);
    bool LoadFromURL(const QString& url);
    // Names separated by vertical bars. A file that can't be read is left out: `Aborting` tells so
    // afterwards, and TFailureReasons (codecs/failure_reasons.h) has its name. With `loadWhenViewed` a view
    // only gets the names.
    void LoadFromFiles(const QString& fileNames, bool autoDetect = false, bool loadWhenViewed = false);

    // Saving by type or extension. `selectedOnly` counts with a view.

    // 0: the extension decides, then the type that was loaded, then TIFF.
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
    // Frames of different sizes or pixel formats raise EPXException.
    void SaveToFileDICOM(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamDICOM(TStream& stream, bool selectedOnly = false);
    // Each frame whole, as the animation shows it.
    bool LoadFromFileGIF(const QString& fileName);
    bool LoadFromStreamGIF(TStream& stream);
    // The file repeats for ever; the stream gets the frames alone.
    void SaveToFileGIF(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamGIF(TStream& stream, bool selectedOnly = false);
    bool LoadFromFileICO(const QString& fileName);
    bool LoadFromStreamICO(TStream& stream);
    // The first 32 images.
    void SaveToFileICO(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamICO(TStream& stream, bool selectedOnly = false);
    void SaveToFilePS(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamPS(TStream& stream, bool selectedOnly = false);
    bool LoadFromFileTIFF(const QString& fileName);
    bool LoadFromStreamTIFF(TStream& stream);
    void SaveToFileTIFF(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamTIFF(TStream& stream, bool selectedOnly = false);

    // PDF. Width and height are the wanted size of a page in pixels; -1 or 0 leave it to the engine.

    bool LoadFromFilePDF(const QString& fileName, int width = -1, int height = -1,
                         const QString& password = {});
    bool LoadFromStreamPDF(TStream& stream, int width = -1, int height = -1, const QString& password = {});
    void SaveToFilePDF(const QString& fileName, bool selectedOnly = false);
    void SaveToStreamPDF(TStream& stream, bool selectedOnly = false);

    // Archives. Loading takes the members that are pictures; in a view the tag of each is the member's index.

    bool LoadFromFileZIP(const QString& fileName, const QString& password = {});
    bool LoadFromStreamZIP(TStream& stream, const QString& password = {});
    // A name that goes on into the archive stands for that member.
    bool ExtractFromFileZIP(const QString& fileName, int fileIndex, const QString& destFolder,
                            bool useFullPath, const QString& password = {});
    bool ExtractFromFileZIP(const QString& fileName, const std::vector<uint32_t>& fileIndexes,
                            const QString& destFolder, bool useFullPath, const QString& password = {});
    // The members whose images are selected in the view, or all.
    bool ExtractFromFileZIP(const QString& fileName, bool selectedOnly, const QString& destFolder,
                            bool useFullPath, const QString& password = {});
    bool ExtractFromStreamZIP(TStream& stream, int fileIndex, const QString& destFolder, bool useFullPath,
                              const QString& password = {});
    bool ExtractFromStreamZIP(TStream& stream, const std::vector<uint32_t>& fileIndexes,
                              const QString& destFolder, bool useFullPath, const QString& password = {});
    bool ExtractFromStreamZIP(TStream& stream, bool selectedOnly, const QString& destFolder, bool useFullPath,
                              const QString& password = {});

    // Videos. For an AVI file without a codec the user is asked for one, also by SaveToFile; "DIB " is none.

    bool LoadFromFileAVI(const QString& fileName);
    void SaveToFileAVI(const QString& fileName, const QByteArray& codec = {}, bool selectedOnly = false,
                       const QString& wavFileName = {});
    bool LoadFromMediaFile(const QString& fileName);

    // Scanners and cameras

    // New images go before the view's selected one, or to the end.
    bool Acquire(bool appendAtEnd = true);
    bool SelectAcquireSource(TSet<TPXAcquireApi, uint8_t> apis, int deviceGlyphHue);
    // By name, or by index; -1 is the default source.
    bool SetAcquireSource(TPXAcquireApi api, const QString& location);
    bool SetAcquireSource(TPXAcquireApi api, int location = -1);
    TPXAcquireSource SelectedAcquireSource();
    bool TwainAcquireOpen();
    void TwainAcquireClose();
    TPXAcquireParams& AcquireParams();
    TPXTwainParams& TwainParams();
    TPXDcimAcquire& DCIMParams();
    TPXWia& WIAParams();
    // Takes one acquired page into the list. Its parameters there; null when a handler has taken it instead.
    virtual TIOParams* DoAcquireBitmap(TPXBitmap& bitmap, int dpiX, int dpiY);
    virtual void DoAcquireClose();
    TPXAcquireBitmapEvent OnAcquireBitmap;
    TPXAfterAcquireBitmapEvent OnAfterAcquireBitmap;
    TNotifyEvent OnAcquireClose;

    // Printing. Without a canvas the printer is used.

    // An image to a page; the index may be AllImages or SelectedImages.
    void PrintImage(int imageIndex, TCanvas* canvas, const TPXPrintLayout& layout,
                    bool printAnnotations = false, const TPXPrintHeading& heading = {},
                    bool autoOrient = false);
    void PrintImagePos(int imageIndex, TCanvas* canvas, const TPXPrintRectangle& place,
                       double gammaCorrection = 1, bool printAnnotations = false);
    // As TPixolanIO::PreviewPrintImage.
    int PreviewPrintImage(int imageIndex, TBitmap& destination, TSize maximum, TPrinter* printer,
                          const TPXPrintLayout& layout, bool printAnnotations = false, int previewPage = 0);
    // Contact sheets, with lengths in inches. A layout that leaves no room for the images raises EPXException
    // before anything is printed or saved; the methods that only draw answer 0 sheets for it. Those two may
    // take a view's thumbnails for the images.
    void PrintImages(TCanvas* canvas, const TPXContactSheet& sheet);
    int PreviewPrintImages(TBitmap& destination, TSize maximum, TPrinter* printer,
                           const TPXContactSheet& sheet, int pageNo);
    // The same with lengths in pixels. The number of sheets comes also without a bitmap.
    int PrintImagesToBitmap(TPXBitmap* destination, TSize size, const TPXContactSheet& sheet, int pageNo);
    // A negative page stands for all, under the names of ContactSheetFileName.
    void PrintImagesToFile(const QString& fileName, int jpegQuality, TSize size, const TPXContactSheet& sheet,
                           int pageNo);
    // The parameters say how the files are coded; nothing else in them counts.
    void PrintImagesToFile(const QString& fileName, const TIOParams& coding, TSize size,
                           const TPXContactSheet& sheet, int pageNo);
    TIOPrintPreviewParams& PrintPreviewParams() { return fPrintPreviewParams; }
    TResampleFilter PrintingFilterOnSubsampling = rfWICCubicHQ; // and where a picture is enlarged
    bool PrintingMaintainAR = true;
    bool ResetPrinter = true;
    TPXPrintPageEvent OnPrintPage;

    // Dialogs

    // True when the user confirmed. The index may be AllImages or SelectedImages.
    bool DoPreviews(int idx, TPreviewParams pages);
    bool DoPrintPreviewDialog(const QString& taskName = {}, bool printAnnotations = false,
                              const QString& caption = {}, bool thumbnailPrinting = false);
    bool DoSavePreviewDialog(const QString& caption = {}, const QString& heading = {});
    // The chosen files; none when the user cancelled.
    QStringList ExecuteOpenDialog(const TPixolanIO::TFileDialogOptions& options, bool multiSelect = false);
    QString ExecuteSaveDialog(const TPixolanIO::TFileDialogOptions& options);
    TIOPreviewsParams PreviewsParams;
    bool SimplifiedParamsDialogs = true;
    TFont PreviewFont;
    bool PreviewFontEnabled = false;
    TPXDoPreviewsEvent OnDoPreviews;

    // For the methods that load and save, and for those of other folders (see multi/multi_formats.h).

    // Runs `body` as one operation, when there is a list: `Aborting` is cleared before, and set when `body`
    // raises. However many of them run within each other, there is one OnFinishWork.
    bool RunOperation(TPXTask task, const std::function<void()>& body);
    // An operation that adds images: `read` is called for each, until `Aborting` is set. An image that comes
    // with `Aborting` is dropped, unless it is known to be partial. A type of 0 leaves the type and the name
    // in the parameters to `read`. The size of the file tells how many pixels it may fill.
    bool LoadImages(TIOFileType fileType, int count, const std::function<void(TPXImageRead&)>& read,
                    int64_t fileSize = INT64_MAX);
    // An operation that hands `write` one image after the other, then calls `close` unless `Aborting` is set.
    // Without any image it fails. Where `copy` answers true, it has taken the image as its old file has it.
    // `repeat` is asked before, where the image is known to become what the last one has become: small files
    // can name the same picture a thousand times.
    void SaveImages(TIOFileType fileType, bool selectedOnly, const std::function<void(TPXImageWrite&)>& write,
                    const std::function<void()>& close = {},
                    const std::function<bool(const TPXImageCopy&)>& copy = {},
                    const std::function<bool(const TPXImageCopy&)>& repeat = {});
    // Around the two above: the file is opened or safely replaced, and its name is kept.
    bool LoadFile(const QString& fileName, const std::function<void(TStream&)>& load);
    bool LoadNamed(const QString& fileName, const std::function<void()>& load); // opens it itself
    void SaveFile(const QString& fileName, const std::function<void(TStream&)>& save);
    std::vector<int> ImagesToWrite(bool selectedOnly) const;
    // For an entry that is loaded on demand: the page that it names, whatever was done to the picture since.
    // Null when the file has changed since, or is of another type.
    TPXPictureMaker PageInFile(int idx, TIOFileType fileType);
    TProgressRec ProgressRecord();
    bool DoProgress(int percent); // false: stop
    void SetProgressTask(TPXTask task);

    // The list, through the view when there is one.
    bool HasImageList() const { return PXMBitmap() != nullptr; }
    int InsertionIndex() const;
    void InsertImageAt(int idx);
    void DeleteImageAt(int idx);
    void StoreImageBitmap(int idx, const TPXBitmap& bitmap);
    void CopyImageToBitmap(int idx, TPXBitmap& bitmap); // at full resolution
    TPXBitmap* AccessImageBitmap(int idx, bool fullResolution);
    void ReleaseImageBitmap(int idx, bool saveChanges);
    void NotifyImageLoaded(int idx);

private:
    std::shared_ptr<TPXAcquisition> Acquisition();
    void BeginAcquiring(bool appendAtEnd);
    bool WiaProgressMIO(int percent);
    void LeaveView();
    TPXCustomMultiBitmap& List() const;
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
    TPXPictureMaker UnchangedPage(int idx, TIOFileType fileType);
    void SaveThese(TIOFileType fileType, const std::vector<int>& sources,
                   const std::function<void(TPXImageWrite&)>& write, const std::function<void()>& close,
                   const std::function<bool(const TPXImageCopy&)>& copy = {},
                   const std::function<bool(const TPXImageCopy&)>& repeat = {});
    void FreeEntriesFrom(const QString& fileName);
    void NoteSaved(const QString& fileName);

    TPXAttachedMView* fMView = nullptr;
    void* fMViewChangeHandle = nullptr;
    std::unique_ptr<TPXMultiBitmap> fOwnList; // empty while another list is worked on
    TPXCustomMultiBitmap* fPXMBitmap = nullptr;
    std::weak_ptr<const void> fListLife; // the list may go in a handler

    std::atomic<bool> fAborting = false;
    bool fHasWrittenAll = false; // the list's images, by the last save
    bool fStopRequested = false; // by a handler of OnProgress, which is more than one file's failure
    TPXTask fProgressTask = pxtUnknown;
    int fOperationDepth = 0;
    int fPercent = 0; // that the running operation has told last
    // The files that it has opened for their pages.
    std::map<QString, TPXPagesOfFile> fPagesOfFiles;
    QString fLoadingFileName;
    QString fLastFilename;
    TIOPrintPreviewParams fPrintPreviewParams;

    int fTwainNextToInsert = 0; // where the next acquired image goes
    TPXAcquisitionLink fAcquisition;
};

}
