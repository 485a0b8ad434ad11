// The component through which a program loads, saves, captures, acquires and prints single pictures.
//
// The subjects and their files, which are in component/ unless another folder is named:
//   attaching a bitmap or a view            attachment.cpp
//   outcome and frame of an operation       operation.cpp, picture/picture_loading.cpp
//   notifications, progress                 notifications.cpp
//   other threads                           background/
//   making pixels square                    picture/square_pixels.cpp
//   loading whatever it is                  load_dispatch.cpp
//   saving by type or extension             save_dispatch.cpp
//   a picture as text                       text_forms.cpp
//   steps through a file                    seek.cpp, doors/gif_loading.cpp
//   loading and saving by format            doors/, by the frame of codec_frame.cpp
//   archives, PostScript page by page       archives/io_archives.cpp, doors/postscript_pages.cpp
//   the layers file                         viewer/services/io_layers_file.cpp
//   PDF                                     pdf/files/io_pdf.cpp
//   the desktop's thumbnail of a file       desktop_thumbnail.cpp
//   parameters alone, injecting metadata    params_reading.cpp, editing/metadata_injection.cpp
//   films, frame by frame                   video/avi_files.cpp, video/media_files.cpp
//   player and source reader                acquisition/video/io_video_objects.cpp
//   screen capture                          screen_capture.cpp
//   printing                                printing/picture_printing.cpp, viewer/services/io_printing.cpp
//   scanners and cameras                    acquired_images.cpp, acquisition/front/io_acquisition.cpp
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include <QString>

#include "foundation/desktop/file_stamp.h"
#include "foundation/pxxDefs.h"
#include "io/component/acquisition_link.h"
#include "io/component/attached_view.h"
#include "io/component/io_types.h"
#include "io/printing/preview_params.h"
#include "io/printing/printing_types.h"
#include "params/io_params.h"
#include "platform/events.h"
#include "platform/geometry.h"
#include "platform/graphics/graphics.h"

namespace pixolan {

class IPXVideoPlayer;
class TBitmap;
class TCanvas;
class TFilmFrames;
class TImage;
class TMetafile;
class TPrinter;
class TPXAcquireParams;
class TPXAcquisition;
class TPXBitmap;
class TPXDcimAcquire;
class TPXDirectShow;
class TPXHandOver;
class TPXIOQueue;
class TPXMediaFoundationSourceReader;
class TPXMetafile;
class TPXIOOperation;
class TPXTwainParams;
class TPXWia;
class TStream;
enum TPXAcquireApi : uint8_t;
enum TPXDitherMethod : uint8_t;
enum TPXResourceType : uint8_t;
struct TArchiveCache;
struct TArchiveSource;
struct TCodecLoad;
struct TFileOfInks;
struct TGIFComposition;
struct TGIFFrames;
struct TPSFile;
struct TPdfOutput;
struct TPXAcquireSource;
struct TPXIONotice;
struct TPXVideoState;

// Works on one bitmap: its own, or that of the view or the bitmap attached to it.
//
// `Aborting` tells after each operation whether it failed; methods that return a bool return the opposite.
// Errors of readers and writers are reported this way, too. Wrong use, such as saving without a bitmap,
// raises EPXException, and a file that can't be opened raises EFileError.
//
// With `AsyncMode` and an attached view or bitmap, the methods that load, save, capture and acquire only
// queue the work and return at once, with True, or with -1 where they return a count. (`LoadFromFile` then
// returns False for TIFF and GIF files, and `LoadFromAVI` always.) The component has one thread, which does
// the work in order and sends a notice at the end of each. Until then, the streams that are passed to these
// methods and the attached bitmap must exist. A view shows its old picture until the new one is handed over.
//
// A load that yields no pixels changes nothing: picture, parameters and `Modified` stay as they were.
class TPixolanIO : public TIOParamsOwner, public TEventSource {
public:
    TPixolanIO();
    // Attaches the bitmap, which the caller still owns.
    explicit TPixolanIO(TPXBitmap& bitmap);
    explicit TPixolanIO(TBitmap& bitmap);
    // Waits for the queued work.
    virtual ~TPixolanIO();
    TPixolanIO(const TPixolanIO&) = delete;
    TPixolanIO& operator=(const TPixolanIO&) = delete;

    // Attaching a bitmap or a view. At most one is attached; nullptr detaches it.

    // Makes the component work on the view's current bitmap and follow its changes. Without a view the
    // component gets an empty bitmap of its own. Raises when the view has no bitmap.
    TPXAttachedView* AttachedPixolan() const { return fPixolanView; }
    // Detaching a view waits for the end of the component's work in the background. No notice follows, but
    // `Aborting` tells the result.
    void SetAttachedPixolan(TPXAttachedView* view);
    // While a view is attached, nullptr doesn't detach the view, but the component no longer follows the
    // changes of its bitmap.
    TPXBitmap* AttachedPXBitmap() const { return fPXBitmap; }
    void SetAttachedPXBitmap(TPXBitmap* bitmap);
    TBitmap* AttachedBitmap() const { return fBitmap; }
    void SetAttachedBitmap(TBitmap* bitmap);
    // Makes the component work on the control's bitmap, and repaint the control after a load.
    TImage* AttachedTImage() const { return fTImage; }
    void SetAttachedTImage(TImage* image);

    // The bitmap that the component works on; the component doesn't own it. Setting it leaves attachments as
    // they are. Queued work for a view gets a bitmap of its own from `PXBitmap`.
    TPXBitmap* PXBitmap() const;
    void SetPXBitmap(TPXBitmap* bitmap);
    virtual TBitmap* GetBitmap();
    void SetBitmap(TBitmap* bitmap);

    // Returns the bitmap's own parameters if it has them enabled, else the component's. Readers fill them,
    // writers obey them. Waits for the queued work, which uses them.
    TIOParams& Params() { return GetCurrentParams(); }
    TIOParams& GetCurrentParams();
    // Returns the parameters of a picture of the view, which may have been turned. Null while work is queued,
    // which may bring another picture.
    TIOParams* ParamsOf(TPXBitmap& picture);
    void AssignParams(TPixolanIO& source);
    void AssignParams(const TIOParams& source);

    // Settings

    TColor Background();
    // Changes the background of an attached view only when `ChangeBackground` is on.
    void SetBackground(TColor color);
    bool ChangeBackground = false;
    bool NativePixelFormat();
    void SetNativePixelFormat(bool value);
    TPXDitherMethod DefaultDitherMethod() const { return fDefaultDitherMethod; }
    void SetDefaultDitherMethod(TPXDitherMethod method);
    // Whether each JPEG, TIFF and PCX image in a stream has a header before it, so that several can follow
    // one another.
    bool StreamHeaders = false;
    // Whether pixels are made square after a load, and whether a resampling filter is used for that
    bool AutoAdjustDPI = false;
    bool FilteredAdjustDPI = false;
    // Whether JPEG and PNG are read through the system's decoders, which here are those that the library uses
    // anyway
    bool WicFastLoading = false;
    TPXGIFFrameCaching GIFFrameCaching = pxfcAuto;
    // After a failed save in the background `Modified` stays True, even if all changes are undone.
    bool AsyncMode = false;
    static QString PixolanVersion();
    // The unit is the same for the whole program.
    static TPXDialogsMeasureUnit DialogsMeasureUnit();
    static void SetDialogsMeasureUnit(TPXDialogsMeasureUnit unit);

    // Notifications, progress, refreshing

    // Whether the last operation failed; in a finish handler, the operation that it reports. While an
    // operation runs on another thread: whether it was asked to stop.
    bool Aborting() const;
    // True cancels the first operation whose end hasn't been reported yet. It stops at its next step, unless
    // it is already done.
    void SetAborting(bool value);
    // Returns why the last operation failed, with the file's name, as written to the log. Empty when the
    // reason isn't known.
    QString FailureText() const;
    TPXTask ProgressTask() const { return fProgressTask; }
    // With a view, both events are fired on the GUI thread. A handler cancels the work with
    // `SetAborting(true)`. Exceptions of a handler are ignored, and the work goes on. Drawing on a picture
    // while it is being saved changes the file.
    TPXProgressEvent OnProgress;
    TNotifyEvent OnFinishWork;
    // Tells the view or the bitmap's owner that the picture has changed.
    void Update();
    // Tells them that a picture was loaded. Whether it counts as modified must have been set before, by
    // `SetLoadedModified` or in the view.
    void ShowLoaded();
    // Sets whether the loaded picture counts as modified. A view with several layers always does: a picture
    // that was loaded into one of them changes the document.
    void SetLoadedModified(bool modified);
    void ClearModified(bool allLayers);
    // Makes the picture's pixels square by enlarging it.
    void AdjustDPI();
    void AdjustDPI(TPXBitmap& picture);

    virtual void DoStartWork(TPXIOWorkType workType);
    virtual void DoFinishWork(TPXIOWorkType workType);
    virtual void DoProgress(void* sender, int percent);

    // Working on another thread

    // Waits until no work is running or queued. With `abortAll` the running work is asked to stop at its next
    // step, and the queued work is dropped. Meanwhile the user may be asked for a password that the work
    // needs. When the handler of that question calls this method, it returns at once.
    void WaitThreads(bool abortAll);
    // Holds the running work at its next progress report, and keeps queued work from starting.
    void SuspendThreads();
    void ResumeThreads();
    // Returns the number of jobs that are running or queued.
    int ThreadsCount();
    int AsyncRunning() { return ThreadsCount(); }
    // Whether work is running or queued, so that `Params` would have to wait for it.
    bool HasWorkInLine() const;
    bool CalledFromWorkerThread() const;
    // Runs `start` and reports the outcome of the work that it does or queues for the attached view, whatever
    // else is queued. `ended` is called after the handlers of that work's end, and can ask `FailureText` for
    // the reason. Returns False when the work has ended without success. An exception of those handlers is
    // passed on after `ended`.
    bool FollowWork(const std::function<void()>& start, std::function<void(TPXWorkOutcome)> ended);

    // Loading files of any type. A name may end in "::" and the number of the picture in the file. The
    // readable part of a damaged file is loaded, and the result is False. There are exceptions: a damaged
    // JPEG, or a TIFF page that lacks less than half of its rows, returns True, and
    // `Params().JPEG_WarningTot` is above 0. A DICOM file without a picture (a report) returns True as well;
    // the bitmap is empty then, and `Params().DICOM_ContainsImage` is False.

    virtual bool LoadFromFile(const QString& fileName, TIOFileType fileFormat); // 0: the content decides
    // Chooses the reader by the extension. With `checkUnknown` the content decides when the extension is
    // unknown or the file turns out to be of another type.
    virtual bool LoadFromFile(const QString& fileName, bool checkUnknown);
    // Loads the file in place of everything that the attached view shows, including other layers, undo steps
    // and the selection. Also returns True for the readable part of a damaged file. The viewer's
    // `OpenPicture` does the same for every kind of file.
    bool LoadDocument(const QString& fileName, int index = 0);
    // Chooses the reader by the content, or by the extension when the content isn't recognised.
    virtual bool LoadFromFileAuto(const QString& fileName);
    virtual bool LoadFromFileFormat(const QString& fileName, TIOFileType fileFormat);
    virtual bool LoadFromStream(TStream& stream, TIOFileType fileFormat);
    virtual bool LoadFromStreamFormat(TStream& stream, TIOFileType fileFormat);
    // Never queued, as the caller owns the memory.
    virtual bool LoadFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format);
    bool LoadFromURL(const QString& url);
    // Loads a resource that is built into this program, such as ":/pictures/logo".
    bool LoadFromResource(const QString& name, TIOFileType format);
    // Loads a resource of a program or library made for Windows.
    bool LoadFromResource(const QString& modulePath, const QString& resourceType, const QString& resourceName,
                          TIOFileType format);
    bool LoadFromResource(const QString& modulePath, TPXResourceType resourceType, int resourceIndex,
                          TIOFileType format);
    // Loads the thumbnail that the desktop keeps of a file.
    bool LoadThumbnailFromExplorer(const QString& fileName, int desiredWidth, int desiredHeight);

    // Saving by type or extension. An existing file is replaced only when the new one is complete.

    // With type 0 the extension decides, then the type that was loaded, then JPEG is used.
    virtual void SaveToFile(const QString& fileName, TIOFileType imageFormat);
    // Catches calls such as `SaveToFile(name, true)`, since `LoadFromFile` accepts a bool there.
    template <std::same_as<bool> NoType>
    void SaveToFile(const QString& fileName, NoType) = delete;
    virtual void SaveToStream(TStream& stream, TIOFileType fileType);

    // A picture as text

    virtual void SaveToText(const QString& fileName, TIOFileType imageFormat, TPXTextFormat textFormat);
    virtual void SaveToText(TStream& stream, TIOFileType imageFormat, TPXTextFormat textFormat);
    // Reads Base64 only, also as a data URI.
    bool LoadFromText(const QString& fileName, TPXTextFormat textFormat);
    bool LoadFromText(TStream& stream, TPXTextFormat textFormat);

    // Steps through a file

    // Returns the index of the loaded picture, or -1 on failure. An empty name means the file that was loaded
    // last.
    int Seek(TPXIOSeekDestination destination, const QString& fileName = {});
    int Seek(TPXIOSeekDestination destination, TStream& stream, TIOFileType fileFormat);

    // Loading and saving by format

    bool LoadFromFileBMP(const QString& fileName);
    bool LoadFromStreamBMP(TStream& stream);
    void SaveToFileBMP(const QString& fileName);
    void SaveToStreamBMP(TStream& stream);
    bool LoadFromFileCUR(const QString& fileName);
    bool LoadFromStreamCUR(TStream& stream);
    bool LoadFromFileDCX(const QString& fileName);
    bool LoadFromStreamDCX(TStream& stream);
    void SaveToFileDCX(const QString& fileName);
    void SaveToStreamDCX(TStream& stream);
    bool LoadFromFileDICOM(const QString& fileName);
    bool LoadFromStreamDICOM(TStream& stream);
    void SaveToFileDICOM(const QString& fileName);
    void SaveToStreamDICOM(TStream& stream);
    // Returns the number of frames, or -1 on failure.
    int LoadFromFileGIF(const QString& fileName);
    int LoadFromStreamGIF(TStream& stream);
    void SaveToFileGIF(const QString& fileName);
    void SaveToStreamGIF(TStream& stream);
    bool LoadFromFileICO(const QString& fileName);
    bool LoadFromStreamICO(TStream& stream);
    void SaveToFileICO(const QString& fileName);
    void SaveToStreamICO(TStream& stream);
    bool LoadFromFileJ2K(const QString& fileName);
    bool LoadFromStreamJ2K(TStream& stream);
    void SaveToFileJ2K(const QString& fileName);
    void SaveToStreamJ2K(TStream& stream);
    bool LoadFromFileJP2(const QString& fileName);
    bool LoadFromStreamJP2(TStream& stream);
    void SaveToFileJP2(const QString& fileName);
    void SaveToStreamJP2(TStream& stream);
    bool LoadFromFileJpeg(const QString& fileName);
    bool LoadFromStreamJpeg(TStream& stream);
    void SaveToFileJpeg(const QString& fileName);
    void SaveToStreamJpeg(TStream& stream);
    bool LoadFromFilePCX(const QString& fileName);
    bool LoadFromStreamPCX(TStream& stream);
    void SaveToFilePCX(const QString& fileName);
    void SaveToStreamPCX(TStream& stream);
    bool LoadFromFilePNG(const QString& fileName);
    bool LoadFromStreamPNG(TStream& stream);
    void SaveToFilePNG(const QString& fileName);
    void SaveToStreamPNG(TStream& stream);
    void SaveToFilePS(const QString& fileName);
    void SaveToStreamPS(TStream& stream);
    bool LoadFromFilePXM(const QString& fileName);
    bool LoadFromStreamPXM(TStream& stream);
    void SaveToFilePXM(const QString& fileName);
    void SaveToStreamPXM(TStream& stream);
    bool LoadFromFileTGA(const QString& fileName);
    bool LoadFromStreamTGA(TStream& stream);
    void SaveToFileTGA(const QString& fileName);
    void SaveToStreamTGA(TStream& stream);
    // Returns the number of pages, or -1 on failure.
    int LoadFromFileTIFF(const QString& fileName);
    int LoadFromStreamTIFF(TStream& stream);
    void SaveToFileTIFF(const QString& fileName);
    void SaveToStreamTIFF(TStream& stream);
    bool LoadFromFileWBMP(const QString& fileName);
    bool LoadFromStreamWBMP(TStream& stream);
    void SaveToFileWBMP(const QString& fileName);
    void SaveToStreamWBMP(TStream& stream);
    bool LoadFromFileWebP(const QString& fileName);
    bool LoadFromStreamWebP(TStream& stream);
    void SaveToFileWebP(const QString& fileName);
    void SaveToStreamWebP(TStream& stream);
    void ParamsFromStreamWebP(TStream& stream);

    // Formats of the system's decoders
    bool LoadFromFileWIC(const QString& fileName, TIOFileType fileFormat);
    bool LoadFromStreamWIC(TStream& stream, TIOFileType fileFormat);
    void SaveToFileWIC(const QString& fileName, TIOFileType fileFormat);
    void SaveToStreamWIC(TStream& stream, TIOFileType fileFormat);
    bool LoadFromFileHDP(const QString& fileName);
    bool LoadFromStreamHDP(TStream& stream);
    void SaveToFileHDP(const QString& fileName);
    void SaveToStreamHDP(TStream& stream);

    // Inserting and replacing pages of an existing file. The parameters say which page. Methods that return
    // an int return the number of pages afterwards.

    int InsertToFileGIF(const QString& fileName);
    int ReplaceFileGIF(const QString& fileName);
    int InsertToFileTIFF(const QString& fileName);
    int InsertToStreamTIFF(TStream& stream);
    // Also removes the reduced copies that follow the page, unless the new picture has the same pixels. With
    // `newName` the old file stays unchanged.
    int ReplaceFileTIFF(const QString& fileName, const QString& newName = {});
    int ReplaceStreamTIFF(TStream& stream);
    void InsertToFileDCX(const QString& fileName);

    // Metafiles. A width or height of 0 means the picture's own size, but MergeMetafile then draws nothing. A
    // negative one is derived from the other.

    bool ImportMetafile(TMetafile& metafile, int width, int height, bool withAlpha, TColor backgroundFill,
                        bool maintainAR);
    bool ImportMetafile(TPXMetafile& metafile, int width, int height, bool withAlpha, TColor backgroundFill,
                        bool maintainAR);
    bool ImportMetafile(const QString& fileName, int width, int height, bool withAlpha, TColor backgroundFill,
                        bool maintainAR);
    bool ImportMetafile(TStream& stream, int width, int height, bool withAlpha, TColor backgroundFill,
                        bool maintainAR);
    bool ImportMetafile(const QString& fileName, int width, int height, bool maintainAR);
    void MergeMetafile(const QString& fileName, int x, int y, int width, int height);

    // Raw pixels, described by the parameters alone, and camera RAW

    bool LoadFromFileBMPRAW(const QString& fileName);
    bool LoadFromStreamBMPRAW(TStream& stream);
    void SaveToFileBMPRAW(const QString& fileName);
    void SaveToStreamBMPRAW(TStream& stream);
    bool LoadFromFileRAW(const QString& fileName);
    bool LoadFromStreamRAW(TStream& stream);
    bool LoadJpegFromFileCRW(const QString& fileName);

    // Reading parameters without the picture. Films have none. The bitmap stays as it is, and the work is
    // never queued.

    virtual bool ParamsFromFile(const QString& fileName, TIOFileType format);
    // Decides by the extension alone, or by the content.
    virtual bool ParamsFromFile(const QString& fileName, bool useExtension);
    virtual bool ParamsFromStream(TStream& stream, TIOFileType format);
    virtual bool ParamsFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format);

    // Writing metadata into a file without touching its pixels. The metadata of the parameters replaces all
    // that the file has, so call `ParamsFromFile` first to keep the file's own. EXIF data are written
    // together with the XMP packet and the IPTC records, unless those were read from another file. Input and
    // output may be the same file.
    bool InjectJpegIPTC(const QString& inputFileName, const QString& outputFileName);
    bool InjectJpegIPTC(const QString& fileName);
    bool InjectJpegIPTC(TStream& input, TStream& output);
    bool InjectJpegEXIF(const QString& inputFileName, const QString& outputFileName);
    bool InjectJpegEXIF(const QString& fileName);
    bool InjectJpegEXIF(TStream& input, TStream& output);
    bool InjectTIFFEXIF(const QString& fileName, int pageIndex);
    bool InjectTIFFEXIF(const QString& inputFileName, const QString& outputFileName, int pageIndex);
    bool InjectTIFFEXIF(TStream& input, TStream& output, int pageIndex);
    bool InjectDICOMTags(const QString& fileName);
    bool InjectDICOMTags(const QString& inputFileName, const QString& outputFileName);
    bool InjectDICOMTags(TStream& input, TStream& output);

    // Screen capture

    // `window` is a window of the display or the index of a monitor, and is only used by sources that need
    // one. When the capture fails, the picture stays as it is and `CaptureError` says why.
    bool CaptureFromScreen(TPXCSSource source, bool withMouseCursor = false, uint32_t window = 0);
    QString CaptureError() const { return fCaptureError; }

    // Layers file, SVG, PSD with layers

    bool LoadFromFileQZN(const QString& fileName, bool append);
    bool LoadFromStreamQZN(TStream& stream, bool append);
    // With `selectedOnly`, saves a copy of the selected layers; the document still belongs to its own file.
    void SaveToFileQZN(const QString& fileName, bool selectedOnly);
    void SaveToStreamQZN(TStream& stream, bool selectedOnly);
    bool ImportFromFileSVG(const QString& fileName, int width, int height, bool maintainAR);
    bool ImportFromStreamSVG(TStream& stream, int width, int height, bool maintainAR);
    void SaveToFileSVG(const QString& fileName);
    void SaveToStreamSVG(TStream& stream);
    bool LoadFromFilePSD(const QString& fileName);
    bool LoadFromStreamPSD(TStream& stream);
    void SaveToFilePSD(const QString& fileName);
    void SaveToStreamPSD(TStream& stream);

    // PDF. Width and height are the wanted size of the page in pixels; with -1 or 0 the engine chooses it.

    bool LoadFromFilePDF(const QString& fileName, int width, int height, const QString& password);
    bool LoadFromStreamPDF(TStream& stream, int width, int height, const QString& password);
    void SaveToFilePDF(const QString& fileName);
    void SaveToStreamPDF(TStream& stream);
    // A document of many pages: create, save each page, close.
    void CreatePDFFile(const QString& fileName);
    void SaveToPDF();
    void ClosePDFFile();

    // A PostScript document of many pages: create, save each page, close. Closing replaces the old file,
    // unless there are no pages or one has failed.

    void CreatePSFile(const QString& fileName);
    void SaveToPS();
    void ClosePSFile();

    // Archives. A name may include the path of a member: "album.zip/2020/a.jpg". Otherwise, with member -1,
    // loading takes the member that `ImageIndex` names (for 0, the first picture), and extracting takes all
    // of them. A file that is no archive raises EPX7zException.

    bool LoadFromFileZIP(const QString& fileName, int fileIndex = -1, const QString& password = {});
    bool LoadFromStreamZIP(TStream& stream, int fileIndex = -1, const QString& password = {});
    bool ExtractFromFileZIP(const QString& fileName, int fileIndex, const QString& destFolder,
                            bool useFullPath, const QString& password = {});
    bool ExtractFromFileZIP(const QString& fileName, const std::vector<uint32_t>& fileIndexes,
                            const QString& destFolder, bool useFullPath, const QString& password = {});
    bool ExtractFromStreamZIP(TStream& stream, int fileIndex, const QString& destFolder, bool useFullPath,
                              const QString& password = {});
    bool ExtractFromStreamZIP(TStream& stream, const std::vector<uint32_t>& fileIndexes,
                              const QString& destFolder, bool useFullPath, const QString& password = {});

    // Videos: AVI files frame by frame, and single frames of other videos. Opening returns the number of
    // frames.

    // Only one AVI file can be open at a time, for reading or for writing.
    int OpenAVIFile(const QString& fileName);
    bool LoadFromAVI(int frameIndex);
    bool IsOpenAVI();
    // `codec` is a code of four letters; "DIB " means no compression. When it is empty the user is asked, or
    // a program without windows compresses nothing. The first picture decides the size. An existing file
    // stays until `CloseAVIFile` has completed the new one. If the disk fills up, the incomplete film is kept
    // beside it, as "name (2).avi".
    TPXCreateAVIFileResult CreateAVIFile(const QString& fileName, double framesPerSecond,
                                         const QByteArray& codec, const QString& wavFileName);
    void SaveToAVI();
    void CloseAVIFile();
    int OpenMediaFile(const QString& fileName);
    bool LoadFromMediaFile(int frameIndex);
    bool IsOpenMediaFile();
    void CloseMediaFile();
    // Both objects are created on first use, and report to the attached view.
    TPXDirectShow& DShowParams();
    TPXMediaFoundationSourceReader& MediaFoundationSourceReader();
    // Called by the view when its number for messages has changed.
    void UpdateMediaNotifyTarget();
    // Returns the part of `DShowParams` that a view needs, or nullptr if `DShowParams` was never called.
    IPXVideoPlayer* VideoPlayerOpt() const;

    // Scanners and cameras

    // Acquires one picture from the selected source. The old picture stays when none is acquired. With the
    // source's own dialog the work is never queued, as the dialog keeps the program responsive.
    bool Acquire(bool resetParams);
    bool SelectAcquireSource(TSet<TPXAcquireApi, uint8_t> apis, int deviceGlyphHue);
    // Selects a source by name or by index; -1 is the default source.
    bool SetAcquireSource(TPXAcquireApi api, const QString& location);
    bool SetAcquireSource(TPXAcquireApi api, int location = -1);
    TPXAcquireSource SelectedAcquireSource(); // acquisition/front/acquire_types.h
    // Opens the scanner's dialog, which stays open beside the program. Each scanned page replaces the picture
    // unless `OnAcquireBitmap` handles it. Returns False without a view, and when the dialog is already open.
    bool TwainAcquireOpen();
    void TwainAcquireClose();
    TPXAcquireParams& AcquireParams();
    TPXTwainParams& TwainParams();
    TPXDcimAcquire& DCIMParams();
    TPXWia& WIAParams();
    TPXAcquireBitmapEvent OnAcquireBitmap;
    TNotifyEvent OnAcquireClose;
    virtual void DoAcquireBitmap(TPXBitmap& bitmap, TIOParams*& params, int dpiX, int dpiY);
    virtual void DoAcquireClose();

    // Printing. Without a canvas the pages go to the printer, as a separate job unless one is already being
    // printed. A layout that leaves no room for the picture raises EPXException before anything is printed.

    // Returns the number of pages. `autoOrient` turns the picture to suit the paper.
    int PrintImage(TCanvas* canvas, const TPXPrintLayout& layout, TPXPrintContent content = {},
                   const TPXPrintHeading& heading = {}, bool autoOrient = false,
                   const std::function<bool(int percent)>& goesOn = {}); // see PrintImageEx
    // Prints on the printer, fitted to the page within the same margin on all sides.
    int PrintImage(double margins, TPXVerticalPos verticalPos, TPXHorizontalPos horizontalPos,
                   const TPXPrintHeading& heading = {}, bool autoOrient = false);
    void PrintImagePos(TCanvas* canvas, const TPXPrintRectangle& place, double gammaCorrection = 1,
                       TPXPrintContent content = {});
    // With `printing` each tile of a poster begins a new page. `previewPage` is the only tile to draw; -1
    // draws all. `goesOn` is called after each printed page. If it returns False, nothing more is printed, a
    // job that was begun here is aborted, and the result is 0.
    int PrintImageEx(const TPXPrintPicture& picture, TCanvas* canvas, const TPXPrintPage& page,
                     const TPXPrintLayout& layout, const TPXPrintHeading& heading = {}, bool printing = true,
                     int previewPage = -1, bool autoOrient = false,
                     const std::function<bool(int percent)>& goesOn = {});
    void PrintImagePosEx(const TPXBitmap& bitmap, TCanvas& canvas, double dpiX, double dpiY,
                         const TPXPrintRectangle& place, double gammaCorrection, bool maintainAR);
    // Draws one page as `printer` would print it, reduced to fit `maximum`; nullptr stands for the program's
    // printer. Returns the number of pages, or 0 and an empty page when the layout leaves no room.
    int PreviewPrintImage(TBitmap& destination, TSize maximum, TPrinter* printer,
                          const TPXPrintLayout& layout, TPXPrintContent content = {},
                          const TPXPrintHeading& heading = {}, int previewPage = 0);
    int PreviewPrintImageEx(const TPXPrintPicture& picture, TBitmap& destination, TSize maximum,
                            TPrinter* printer, const TPXPrintLayout& layout,
                            const TPXPrintHeading& heading = {}, int previewPage = 0);
    // Returns the component's bitmap itself, which it still owns, or a copy with the layers merged and the
    // annotations drawn. Nothing when there is no bitmap or the operation was cancelled.
    std::optional<TPXPrintPicture> PreparePrintBitmap(TPXPrintContent content);
    TIOPrintPreviewParams& PrintPreviewParams() { return fPrintPreviewParams; }
    // The log file is shared by the whole program. Setting its name clears the file.
    static QString PrintLogFile();
    static void SetPrintLogFile(const QString& fileName);
    TResampleFilter PrintingFilterOnSubsampling = rfWICCubicHQ; // also for enlarging
    bool PrintingMaintainAR = true;
    bool ResetPrinter = true;
    TPXPrintPageEvent OnPrintPage;
    int PrintIndex = 0; // passed to `OnPrintPage` as the picture's index

    // Dialogs

    // Returns whether the user confirmed. `merged` is the picture to be saved, if not the component's own.
    bool DoPreviews(TPreviewParams pages, const TPXBitmap* merged = nullptr);
    bool DoPrintPreviewDialog(TPXDialogType dialogType = pxdtDialog, const QString& taskName = {},
                              bool printAnnotations = false, const QString& caption = {},
                              bool printLayers = false);
    // The dialogs return the chosen file, or an empty name when the user cancelled.
    struct TFileDialogOptions {
        QString InitialDir;
        QString InitialFileName;
        QString Title;
        QString Filter;          // replaces the filter that is built from the formats
        QString ExtendedFilters; // added to that filter
        int FilterIndex = 0;
        TIOFileType DefaultFileType = 0;
        TIOFileType LimitToFileType = 0;
        TPXShowFormats ShowFormats = pxsfImagesAndVideos;
        bool AlwaysAnimate = false;
        bool OverwritePrompt = true; // only for saving
    };
    QString ExecuteOpenDialog(const TFileDialogOptions& options);
    QString ExecuteSaveDialog(const TFileDialogOptions& options);
    TIOPreviewsParams PreviewsParams;
    bool SimplifiedParamsDialogs = true;
    TFont PreviewFont;
    bool PreviewFontEnabled = false;
    TPXDoPreviewsEvent OnDoPreviews;
    TPXIOPreviewEvent OnIOPreview;

    // For the implementation of this class, and for other folders of the library

    // Where the last loaded picture came from. Unlike the parameters, this is never changed by a dialog or a
    // caller.
    struct TPictureSource {
        QString FileName = {};
        int ImageIndex = 0;
        // A file that holds another picture, though `Params().Filename` may name it
        QString OtherFile = {};
        // The file that holds the picture, as it was when last read or written
        TFileStamp Holder = {};
        int HeldPicture = 0;    // `ShownPicture` when `Holder` was read or written
        size_t HeldLook = 0;    // `HashOfLook` at that time; 0: unknown
        bool IsReduced = false; // the picture in the file has more pixels
        bool IsFlat = false;    // the file has layers or a drawing, which were merged into one picture
        // Number of warnings while decoding; empty when unknown
        std::optional<int> Warnings = {};
        // Kept because the file may be gone when the picture is saved
        TFineness Fineness = {};
        std::shared_ptr<TFileOfInks> Inks = {};
        // The file for which the user has agreed that the layers are merged, or can't be edited again
        QString MergedFile = {};
        // The file for which the user has agreed to lose transparency or pixels
        QString LesserFile = {};
    } PictureSource;
    // Returns the PictureNumber of the view's background or of the bitmap. It changes when the picture is
    // turned, and when another one is pasted in its place.
    int ShownPicture();
    // Whether the picture was to be saved and hasn't been, because that failed or was cancelled. The owner of
    // a view checks this before it shows another picture.
    std::atomic<bool> AwaitsSave = false;
    // Records that the file now holds the picture, and that the picture has the file's name.
    void TakeNameOfSaved(const QString& fileName, TIOFileType fileType);
    // Raises when there is nothing to load into, or nothing to save.
    void CheckBitmapAvailable(bool forSave);
    // Returns False when there is no bitmap, or when it can't be converted to one of the allowed pixel
    // formats. An empty set allows any format.
    bool PrepareBitmap(bool forSave, TPXPixelFormats allowedFormats, bool syncAlpha);
    // Queues the work and returns True, or returns False when the caller is to do it now.
    bool Queued(std::function<void()> work);
    // Does the same for work that reads the picture: when its turn comes, `PXBitmap` is the picture to save.
    // The save fails when the load queued before it has failed and that failure hasn't been reported yet.
    bool QueuedSave(std::function<void()> work);
    // Runs `body` now, as one operation: nothing that it calls is queued, and however many jobs it runs,
    // there is one notice of their start and one of their end. What its handlers do isn't part of it. Returns
    // False when the operation ends with `Aborting`.
    bool RunOperation(const std::function<void()>& body);
    // Runs an operation between the notices of its start and its end, if there is a bitmap to work on.
    bool RunWork(TPXIOWorkType workType, const std::function<void()>& body);
    // Runs a job that saves what the attached view shows, whatever the component's bitmap is. Meanwhile,
    // handlers can't open another file in the view.
    bool SaveView(const std::function<void()>& save);
    // Runs a job that loads. `read` fills an empty bitmap and `Params`, whose metadata is reset before. If it
    // yields pixels, they become the component's picture; otherwise the load has failed and changes nothing.
    bool LoadPicture(const QString& fileName, TIOFileType fileType,
                     const std::function<void(TPXBitmap& picture)>& read);
    // Does the same within another kind of work, but leaves the parameters to `make`. Returns False when
    // there are no pixels.
    bool ReplacePicture(const std::function<void(TPXBitmap& picture)>& make);
    // Sets the notice that is sent at the end of the running operation.
    void FinishWith(TPXIOWorkType workType);
    // Reports an operation that can't begin, with `Aborting` and the notice pxftAborted. Returns False.
    bool RefuseWork(const QString& reason = {});
    // Clears a failure before another try within the operation. A request to stop stays.
    void ClearAborting();
    // Reads a GIF frame as the animation shows it.
    void LoadGIFComposed(TCodecLoad& load);
    TProgressRec ProgressRecord();
    // Returns the record for work on the layers of the attached view. The work ends when the view is
    // destroyed.
    TProgressRec ProgressOnView();
    void SetProgressTask(TPXTask task);
    virtual void FireAcquireBitmap(TPXBitmap& bitmap, int dpiX, int dpiY, bool& handled);

private:
    std::shared_ptr<TPXAcquisition> Acquisition();
    bool WiaProgress(int percent);
    void OwnNewBitmap();
    void WrapBitmap();
    void StopFollowingView();
    void RefuseLoads();
    void ViewBitmapChanged(bool destroying);
    void Refresh(bool isLoaded);
    void LetGoOfPicture();
    void ForgetTImage();
    [[nodiscard]] TControlScope CallingHandlers();
    void TellView(uint32_t message, intptr_t wParam = 0, intptr_t lParam = 0);
    void DeliverNotice(const TPXIONotice& notice);
    void DeliverFinish(TPXIOWorkType workType);

    bool WorksInBackground() const;
    bool IsInsideWork() const;
    TPXHandOver& HandOver();
    bool FinishLine(bool abortAll);
    std::optional<QString> AskForWork(const std::function<std::optional<QString>()>& question);
    bool PutInLine(std::function<void()> work, std::function<void(bool done)> then = {});
    bool LoadLater(std::function<void()> load, bool opensDocument = false);
    bool TakeLoadedPicture();
    void TakeOver(TPXBitmap& picture, bool asDocument);
    std::shared_ptr<const TPXICC> ProfileBelow() const;

    TPXBitmap* CurrentBitmap() override { return PXBitmap(); }
    std::optional<TPdfPage> PdfPage() const override;
    void SetPdfPageIndex(int index) override;
    TPXAttachedPdfViewer* PagedDocument() const;
    bool LoadPDF(const QString& fileName, TStream* stream, TSize size, const QString& password);

    bool LoadIndexed(const QString& fileName, std::optional<int> index, const std::function<void()>& load);
    void LoadAs(const QString& fileName, TIOFileType fileFormat);
    void LoadVideoFrame(const QString& fileName, TIOFileType fileType);
    TPXVideoState& VideoState();
    std::unique_ptr<TFilmFrames> OpenFrames(const QString& fileName,
                                            const std::function<std::unique_ptr<TFilmFrames>()>& open);
    bool LoadFromDevice(const QString& path, std::optional<int> index, TIOFileType fileFormat,
                        bool checkContent);
    void Download(const QString& url);
    bool LoadModuleResource(const void* bytes, int64_t size, TIOFileType format);
    bool ReadParams(TStream& stream, TIOFileType format, const QString& fileName);
    void ComposeGIF(TCodecLoad& load);
    void TakeKeptGIFFrame(TCodecLoad& load);
    bool LoadFromArchive(const TArchiveSource& source, int fileIndex);
    bool LoadLayers(const QString& fileName, const std::function<bool()>& load, bool append);

    std::shared_ptr<TIOParams> fParams;    // shared, as an operation may outlive the component
    std::unique_ptr<TPXBitmap> fOwnBitmap; // null while another bitmap is used
    TPXBitmap* fPXBitmap = nullptr;
    // Replaces `fPXBitmap` in queued work for a view; only used by the worker thread
    TPXBitmap* fWorkerBitmap = nullptr;
    TBitmap* fBitmap = nullptr;
    TImage* fTImage = nullptr;
    TPXAttachedView* fPixolanView = nullptr;
    void* fViewSubscription = nullptr;
    TColor fBackground = clBlack;
    std::atomic<TColor> fViewBackground = clBlack; // as it was when the work was queued
    TPXDitherMethod fDefaultDitherMethod{};

    std::shared_ptr<TPXIOOperation> fOperation;
    std::atomic<TPXTask> fProgressTask = pxtUnknown;
    std::unique_ptr<TPXHandOver> fHandOver; // created when work for a view is first queued
    // Whether the last queued load has failed. Null once its end has been reported.
    std::shared_ptr<std::atomic<bool>> fLoadInLine;
    std::shared_ptr<TPXIOQueue> fQueue;

    std::shared_ptr<TPXVideoState> fVideoState; // created on first use

    bool fTakingOver = false; // the GUI thread is putting in a loaded picture
    bool fSeeking = false;
    bool fLoading = false; // the image index belongs to the file being read, not to the view's document
    std::shared_ptr<TPdfOutput> fPDFOutput;
    std::unique_ptr<TGIFComposition> fGIFComposition; // of the last frame shown
    std::shared_ptr<TGIFFrames> fGIFFrames;           // all frames of the file, for pxfcAllFrames
    std::shared_ptr<TArchiveCache> fArchiveCache;
    std::shared_ptr<TPSFile> fPSFile;

    QString fCaptureError;
    TIOPrintPreviewParams fPrintPreviewParams;
    TPXAcquisitionLink fAcquisition;
};

}
