// The component through which a program loads, saves, captures, acquires and prints single pictures.
//
// By subject, and the file of each in component/ where no other folder is named:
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
// Every operation ends with `Aborting` telling whether it failed. Methods that answer a Boolean answer the
// opposite of it. Errors of readers and writers arrive there too; wrong use, such as saving without a bitmap,
// raises EPXException, and a file that can't be opened raises EFileError.
//
// With `AsyncMode` and an attached view or bitmap, the methods that load, save, capture and acquire only put
// the work in line and return at once: with True, or -1 where they answer a count. (`LoadFromFile` answers
// False then for TIFF and GIF files, and LoadFromAVI always.) One thread of the component does it in order,
// and each work ends with a notice. Streams handed over must live until then. A view goes on showing its old
// picture until the GUI thread has taken the new one over.
//
// A load that brings no pixels changes nothing: picture, parameters and `Modified` stay as they were.
class TPixolanIO : public TIOParamsOwner, public TEventSource {
public:
    TPixolanIO();
    // Attached to the bitmap, which stays the caller's.
    explicit TPixolanIO(TPXBitmap& bitmap);
    explicit TPixolanIO(TBitmap& bitmap);
    // Waits for the work in line.
    virtual ~TPixolanIO();
    TPixolanIO(const TPixolanIO&) = delete;
    TPixolanIO& operator=(const TPixolanIO&) = delete;

    // Attaching a bitmap or a view. At most one is attached; nullptr ends it.

    // The component works on the view's current bitmap and follows its changes. Without a view it gets an
    // empty bitmap of its own. Raises when the view has no bitmap.
    TPXAttachedView* AttachedPixolan() const { return fPixolanView; }
    void SetAttachedPixolan(TPXAttachedView* view);
    // nullptr while a view is attached leaves the view, but no longer follows its bitmap.
    TPXBitmap* AttachedPXBitmap() const { return fPXBitmap; }
    void SetAttachedPXBitmap(TPXBitmap* bitmap);
    TBitmap* AttachedBitmap() const { return fBitmap; }
    void SetAttachedBitmap(TBitmap* bitmap);
    // Works on the control's bitmap, and has it painted after a load.
    TImage* AttachedTImage() const { return fTImage; }
    void SetAttachedTImage(TImage* image);

    // The bitmap that is worked on, borrowed. Setting it leaves attachments as they are.
    // Work in line for a view gets a picture of its own here.
    TPXBitmap* PXBitmap() const;
    void SetPXBitmap(TPXBitmap* bitmap);
    virtual TBitmap* GetBitmap();
    void SetBitmap(TBitmap* bitmap);

    // The bitmap's own parameters when it has them switched on, else the component's. Readers fill them,
    // writers obey them. Waits for the work in line, which uses them.
    TIOParams& Params() { return GetCurrentParams(); }
    TIOParams& GetCurrentParams();
    // What is known of a picture of the view, which may have been turned. Null while another one is on its
    // way.
    TIOParams* ParamsOf(TPXBitmap& picture);
    void AssignParams(TPixolanIO& source);
    void AssignParams(const TIOParams& source);

    // Settings

    TColor Background();
    // With a view attached it is changed only when `ChangeBackground` is on.
    void SetBackground(TColor color);
    bool ChangeBackground = false;
    bool NativePixelFormat();
    void SetNativePixelFormat(bool value);
    TPXDitherMethod DefaultDitherMethod() const { return fDefaultDitherMethod; }
    void SetDefaultDitherMethod(TPXDitherMethod method);
    // Write and expect a header before each JPEG, TIFF and PCX image in a stream, so that several can follow
    // one another.
    bool StreamHeaders = false;
    // Make the pixels square after a load, with or without a filter.
    bool AutoAdjustDPI = false;
    bool FilteredAdjustDPI = false;
    // Read JPEG and PNG through the system's decoders. Here those are the ones that the library uses anyway.
    bool WicFastLoading = false;
    TPXGIFFrameCaching GIFFrameCaching = pxfcAuto;
    bool AsyncMode = false;
    static QString PixolanVersion();
    // One for the whole program.
    static TPXDialogsMeasureUnit DialogsMeasureUnit();
    static void SetDialogsMeasureUnit(TPXDialogsMeasureUnit unit);

    // Notifications, progress, refreshing

    // Whether the last operation failed; in a finish handler, the one that it is called for. While one runs
    // on another thread: whether it was asked to stop.
    bool Aborting() const;
    // True calls off the first operation whose end wasn't told yet. It stops at its next step, or is done.
    void SetAborting(bool value);
    // Why the last one failed, with the file's name, as it stands in the log. Empty when that isn't known.
    QString FailureText() const;
    TPXTask ProgressTask() const { return fProgressTask; }
    // With a view, both come on the GUI thread. A handler calls the work off by `SetAborting(true)`; what it
    // raises is ignored, and the work goes on. Drawing on a picture that is being saved changes the file.
    TPXProgressEvent OnProgress;
    TNotifyEvent OnFinishWork;
    // Shows the view or the bitmap's owner that the picture is a new one, which counts as a change.
    void Update();
    // The same for what was loaded. Whether it counts as changed has been said before: by
    // `SetLoadedModified`, or to the view.
    void ShowLoaded();
    // A picture that came into one of several layers changes their document.
    void SetLoadedModified(bool modified);
    void ClearModified(bool allLayers);
    // Makes the picture's pixels square by enlarging it.
    void AdjustDPI();
    void AdjustDPI(TPXBitmap& picture);

    virtual void DoStartWork(TPXIOWorkType workType);
    virtual void DoFinishWork(TPXIOWorkType workType);
    virtual void DoProgress(void* sender, int percent);

    // Working on another thread

    // Returns when nothing is running or in line. With `abortAll` what runs is stopped at its next step, and
    // what waits is dropped. A work that needs a password has it asked for meanwhile; the handler may call
    // this, too, which then returns at once.
    void WaitThreads(bool abortAll);
    // What runs is held at its next progress report, what waits does not begin.
    void SuspendThreads();
    void ResumeThreads();
    // Works that run or wait.
    int ThreadsCount();
    int AsyncRunning() { return ThreadsCount(); }
    // The parameters are at work, so that `Params` would wait.
    bool HasWorkInLine() const;
    bool CalledFromWorkerThread() const;
    // For one who needs the outcome of a work of his own for the attached view, whatever else is in line:
    // `ended` is called after the handlers of that work's end, and `FailureText` tells of it there. False
    // when it isn't done, and no longer in line. What those handlers raise comes after `ended`.
    bool FollowWork(const std::function<void()>& start, std::function<void(TPXWorkOutcome)> ended);

    // Loading whatever it is. A name may end in "::" and the number of the picture in the file. Of a damaged
    // file comes what is there, with False. Only a JPEG, or a TIFF page that lacks less than half of its
    // rows, comes with True: `Params().JPEG_WarningTot` tells it from a whole one. So does a DICOM file
    // without a picture, a report: the bitmap is empty, and `Params().DICOM_ContainsImage` False.

    virtual bool LoadFromFile(const QString& fileName, TIOFileType fileFormat); // 0: the content decides
    // By the extension. With `checkUnknown` the content has the last word: where the extension says nothing,
    // or the file turns out to be something else.
    virtual bool LoadFromFile(const QString& fileName, bool checkUnknown);
    // The same in place of all that the attached view shows: its other layers, undo steps and selection. True
    // also for what is left of a damaged file. `OpenPicture` of the viewer does it for every kind of file.
    bool LoadDocument(const QString& fileName, int index = 0);
    // By the content; the extension decides where that says nothing.
    virtual bool LoadFromFileAuto(const QString& fileName);
    virtual bool LoadFromFileFormat(const QString& fileName, TIOFileType fileFormat);
    virtual bool LoadFromStream(TStream& stream, TIOFileType fileFormat);
    virtual bool LoadFromStreamFormat(TStream& stream, TIOFileType fileFormat);
    // Always at once: the memory is the caller's.
    virtual bool LoadFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format);
    bool LoadFromURL(const QString& url);
    // A resource that is built into this program, such as ":/pictures/logo".
    bool LoadFromResource(const QString& name, TIOFileType format);
    // A resource of a program or library made for Windows.
    bool LoadFromResource(const QString& modulePath, const QString& resourceType, const QString& resourceName,
                          TIOFileType format);
    bool LoadFromResource(const QString& modulePath, TPXResourceType resourceType, int resourceIndex,
                          TIOFileType format);
    // The thumbnail that the desktop keeps of a file.
    bool LoadThumbnailFromExplorer(const QString& fileName, int desiredWidth, int desiredHeight);

    // Saving by type or extension. An existing file is replaced when the new one is complete, and not before.

    // 0: the extension decides, then the type that was loaded, then JPEG.
    virtual void SaveToFile(const QString& fileName, TIOFileType imageFormat);
    // True isn't a type, as it would be in `LoadFromFile`.
    template <std::same_as<bool> NoType>
    void SaveToFile(const QString& fileName, NoType) = delete;
    virtual void SaveToStream(TStream& stream, TIOFileType fileType);

    // A picture as text

    virtual void SaveToText(const QString& fileName, TIOFileType imageFormat, TPXTextFormat textFormat);
    virtual void SaveToText(TStream& stream, TIOFileType imageFormat, TPXTextFormat textFormat);
    // Base64 only, also as a data URI.
    bool LoadFromText(const QString& fileName, TPXTextFormat textFormat);
    bool LoadFromText(TStream& stream, TPXTextFormat textFormat);

    // Steps through a file

    // The index of the picture loaded, -1 when that failed. An empty name means the file loaded last.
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
    // The number of frames; -1 when it failed.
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
    // The number of pages; -1 when it failed.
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

    // The formats of the system's decoders.
    bool LoadFromFileWIC(const QString& fileName, TIOFileType fileFormat);
    bool LoadFromStreamWIC(TStream& stream, TIOFileType fileFormat);
    void SaveToFileWIC(const QString& fileName, TIOFileType fileFormat);
    void SaveToStreamWIC(TStream& stream, TIOFileType fileFormat);
    bool LoadFromFileHDP(const QString& fileName);
    bool LoadFromStreamHDP(TStream& stream);
    void SaveToFileHDP(const QString& fileName);
    void SaveToStreamHDP(TStream& stream);

    // Inserting and replacing pages of an existing file. Which one, the parameters say; the answer is the
    // number of pages afterwards.

    int InsertToFileGIF(const QString& fileName);
    int ReplaceFileGIF(const QString& fileName);
    int InsertToFileTIFF(const QString& fileName);
    int InsertToStreamTIFF(TStream& stream);
    // The reduced copies behind a page go with it, unless it still has its pixels. With a new name the old
    // file stays as it was.
    int ReplaceFileTIFF(const QString& fileName, const QString& newName = {});
    int ReplaceStreamTIFF(TStream& stream);
    void InsertToFileDCX(const QString& fileName);

    // Metafiles. Width and height 0 mean the picture's own, a negative one is derived from the other.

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

    // Parameters without the picture, which films don't tell. The bitmap stays as it is; never put in line.

    virtual bool ParamsFromFile(const QString& fileName, TIOFileType format);
    virtual bool ParamsFromFile(const QString& fileName, bool useExtension); // by that alone, or the content
    virtual bool ParamsFromStream(TStream& stream, TIOFileType format);
    virtual bool ParamsFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format);

    // Writing metadata into a file without touching its pixels. That of the parameters takes the place of all
    // that the file has: `ParamsFromFile` reads it before. EXIF data take XMP packet and IPTC records along,
    // but into no other file than was read. Input and output may be the same file.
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

    // `window` is a window of the display, or the index of a monitor; only the sources that name one look at
    // it. The picture stays as it is when the capture fails; `CaptureError` then says why.
    bool CaptureFromScreen(TPXCSSource source, bool withMouseCursor = false, uint32_t window = 0);
    QString CaptureError() const { return fCaptureError; }

    // Layers file, SVG, PSD with layers

    bool LoadFromFileQZN(const QString& fileName, bool append);
    bool LoadFromStreamQZN(TStream& stream, bool append);
    // `selectedOnly`: a copy of those layers; the document stays that of its own file.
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

    // PDF. Width and height are the wanted size of the page in pixels; -1 or 0 leave it to the engine.

    bool LoadFromFilePDF(const QString& fileName, int width, int height, const QString& password);
    bool LoadFromStreamPDF(TStream& stream, int width, int height, const QString& password);
    void SaveToFilePDF(const QString& fileName);
    void SaveToStreamPDF(TStream& stream);
    // A document of many pages: create, save each page, close.
    void CreatePDFFile(const QString& fileName);
    void SaveToPDF();
    void ClosePDFFile();

    // A PostScript document of many pages: create, save each page, close. Closing replaces the old file,
    // unless there is no page or one has failed.

    void CreatePSFile(const QString& fileName);
    void SaveToPS();
    void ClosePSFile();

    // Archives. A name may go on to a member: "album.zip/2020/a.jpg". Otherwise the member -1 is, for
    // loading, the one that `ImageIndex` names or for 0 the first picture, and for extracting all of them.
    // What is no archive raises EPX7zException.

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

    // Videos: AVI files frame by frame, and single frames of other videos. The answers are numbers of frames.

    // One AVI file at a time is open, for reading or for writing.
    int OpenAVIFile(const QString& fileName);
    bool LoadFromAVI(int frameIndex);
    bool IsOpenAVI();
    // `codec` is four letters, "DIB " for no compression. Without one the user is asked; a program without
    // windows compresses nothing. The first picture decides the size. An older file stays until
    // `CloseAVIFile` has completed the new one; what a full disk has cut short is kept beside it, as
    // "name (2).avi".
    TPXCreateAVIFileResult CreateAVIFile(const QString& fileName, double framesPerSecond,
                                         const QByteArray& codec, const QString& wavFileName);
    void SaveToAVI();
    void CloseAVIFile();
    int OpenMediaFile(const QString& fileName);
    bool LoadFromMediaFile(int frameIndex);
    bool IsOpenMediaFile();
    void CloseMediaFile();
    // Both are made on first use, and report to the attached view.
    TPXDirectShow& DShowParams();
    TPXMediaFoundationSourceReader& MediaFoundationSourceReader();
    // The view calls it when its number for messages has changed.
    void UpdateMediaNotifyTarget();
    // What a view needs of `DShowParams`; nullptr while nobody has asked for those.
    IPXVideoPlayer* VideoPlayerOpt() const;

    // Scanners and cameras

    // One picture from the selected source. The old one stays when none comes. With the source's dialog it is
    // never put in line: the dialog keeps the program alive.
    bool Acquire(bool resetParams);
    bool SelectAcquireSource(TSet<TPXAcquireApi, uint8_t> apis, int deviceGlyphHue);
    // By name, or by index; -1 is the default source.
    bool SetAcquireSource(TPXAcquireApi api, const QString& location);
    bool SetAcquireSource(TPXAcquireApi api, int location = -1);
    TPXAcquireSource SelectedAcquireSource(); // acquisition/front/acquire_types.h
    // The scanner's dialog stays open beside the program, and each page takes the place of the picture unless
    // `OnAcquireBitmap` handles it. False without a view, and while it is open already.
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

    // Printing. Without a canvas the printer is used, in a job of its own unless it is printing already. A
    // layout that leaves no room for the picture raises EPXException before anything is printed.

    // The answer is the number of pages. `autoOrient` turns the picture to suit the paper.
    int PrintImage(TCanvas* canvas, const TPXPrintLayout& layout, TPXPrintContent content = {},
                   const TPXPrintHeading& heading = {}, bool autoOrient = false);
    // On the printer, fitted within the same margin on all sides.
    int PrintImage(double margins, TPXVerticalPos verticalPos, TPXHorizontalPos horizontalPos,
                   const TPXPrintHeading& heading = {}, bool autoOrient = false);
    void PrintImagePos(TCanvas* canvas, const TPXPrintRectangle& place, double gammaCorrection = 1,
                       TPXPrintContent content = {});
    // With `printing` each tile of a poster begins a new page. `previewPage` draws that tile alone, -1 all.
    int PrintImageEx(const TPXBitmap& bitmap, TCanvas* canvas, const TPXPrintPage& page,
                     const TPXPrintLayout& layout, const TPXPrintHeading& heading = {}, bool printing = true,
                     int previewPage = -1, bool autoOrient = false);
    void PrintImagePosEx(const TPXBitmap& bitmap, TCanvas& canvas, double dpiX, double dpiY,
                         const TPXPrintRectangle& place, double gammaCorrection, bool maintainAR);
    // One page as `printer` (nullptr: the program's) would print it, reduced to fit `maximum`. The answer is
    // the number of pages; 0, and an empty page, when the layout leaves no room.
    int PreviewPrintImage(TBitmap& destination, TSize maximum, TPrinter* printer,
                          const TPXPrintLayout& layout, TPXPrintContent content = {},
                          const TPXPrintHeading& heading = {}, int previewPage = 0);
    int PreviewPrintImageEx(const TPXBitmap& bitmap, TBitmap& destination, TSize maximum, TPrinter* printer,
                            const TPXPrintLayout& layout, const TPXPrintHeading& heading = {},
                            int previewPage = 0);
    // The component's bitmap itself, borrowed, or a copy with the layers merged and the annotations drawn.
    // Empty when there is no bitmap, or when it was called off.
    std::shared_ptr<const TPXBitmap> PreparePrintBitmap(TPXPrintContent content);
    TIOPrintPreviewParams& PrintPreviewParams() { return fPrintPreviewParams; }
    // One for the whole program; setting it begins the file anew.
    static QString PrintLogFile();
    static void SetPrintLogFile(const QString& fileName);
    TResampleFilter PrintingFilterOnSubsampling = rfWICCubicHQ; // and where a picture is enlarged
    bool PrintingMaintainAR = true;
    bool ResetPrinter = true;
    TPXPrintPageEvent OnPrintPage;
    int PrintIndex = 0; // what that event is told as the picture's index

    // Dialogs

    // True when the user confirmed. `merged`: what is to be saved is this picture, and not the component's.
    bool DoPreviews(TPreviewParams pages, const TPXBitmap* merged = nullptr);
    bool DoPrintPreviewDialog(TPXDialogType dialogType = pxdtDialog, const QString& taskName = {},
                              bool printAnnotations = false, const QString& caption = {},
                              bool printLayers = false);
    // The chosen file, empty when the user cancelled.
    struct TFileDialogOptions {
        QString InitialDir;
        QString InitialFileName;
        QString Title;
        QString Filter;          // in place of the one that is built from the formats
        QString ExtendedFilters; // besides it
        int FilterIndex = 0;
        TIOFileType DefaultFileType = 0;
        TIOFileType LimitToFileType = 0;
        TPXShowFormats ShowFormats = pxsfImagesAndVideos;
        bool AlwaysAnimate = false;
        bool OverwritePrompt = true; // when saving
    };
    QString ExecuteOpenDialog(const TFileDialogOptions& options);
    QString ExecuteSaveDialog(const TFileDialogOptions& options);
    TIOPreviewsParams PreviewsParams;
    bool SimplifiedParamsDialogs = true;
    TFont PreviewFont;
    bool PreviewFontEnabled = false;
    TPXDoPreviewsEvent OnDoPreviews;
    TPXIOPreviewEvent OnIOPreview;

    // For the methods that load and save, and for those of other folders.

    // Where the last loaded picture came from. Unlike the parameters, no dialog and no caller changes it.
    struct TPictureSource {
        QString FileName = {};
        int ImageIndex = 0;
        // The parameters may have the name of this file, too, which holds another picture.
        QString OtherFile = {};
        // That holds the picture, as it was when it was read or written last.
        TFileStamp Holder = {};
        int HeldPicture = 0;    // there: what `ShownPicture` was then
        size_t HeldLook = 0;    // and `HashOfLook`; 0: not known
        bool IsReduced = false; // the file's picture has more pixels
        bool IsFlat = false;    // what the file has as layers, or as a drawing, is one picture here
        // Of its decode; none: not known.
        std::optional<int> Warnings = {};
        // The file may be gone when the picture is saved.
        TFineness Fineness = {};
        std::shared_ptr<TFileOfInks> Inks = {};
        // The user has agreed that the layers become one picture there, or can't be edited again.
        QString MergedFile = {};
        // The user wants what is transparent to be white there, or the picture to be smaller.
        QString LesserFile = {};
    } PictureSource;
    // Tells a picture from what is pasted in its place: see TPXTurns::Picture.
    int ShownPicture();
    // It was to be saved, and hasn't been: that has failed, or was called off. Before another picture takes
    // its place, a view's owner asks here.
    std::atomic<bool> AwaitsSave = false;
    // The file has the picture now, and the picture its name.
    void TakeNameOfSaved(const QString& fileName, TIOFileType fileType);
    // Raises when there is nothing to load into, or nothing to save.
    void CheckBitmapAvailable(bool forSave);
    // False when there is no bitmap, or it can't get one of the allowed pixel formats (none: any will do).
    bool PrepareBitmap(bool forSave, TPXPixelFormats allowedFormats, bool syncAlpha);
    // Puts the work in line and answers True when it is not to be done now.
    bool Queued(std::function<void()> work);
    // The same for work that reads the picture: at its turn `PXBitmap` is what it is to save. It fails when
    // the load before it has failed, and nobody had heard of that yet.
    bool QueuedSave(std::function<void()> work);
    // Runs `body` now, as one operation: what it calls is not put in line, and however many works it runs,
    // there is one notice of their start and one of their end. What its handlers do is no part of it. False
    // when it ends with `Aborting`.
    bool RunOperation(const std::function<void()>& body);
    // An operation between the notices of a work, when there is a bitmap to work on.
    bool RunWork(TPXIOWorkType workType, const std::function<void()>& body);
    // A work that saves what the attached view shows, whatever the component's bitmap is. Handlers can't open
    // another file there meanwhile.
    bool SaveView(const std::function<void()>& save);
    // A work that loads. `read` fills an empty bitmap and `Params`, whose metadata is reset. When it leaves
    // pixels there, they become the component's picture; otherwise the load has failed and changed nothing.
    bool LoadPicture(const QString& fileName, TIOFileType fileType,
                     const std::function<void(TPXBitmap& picture)>& read);
    // The same within another kind of work; the parameters are left to `make`. False when no pixels came.
    bool ReplacePicture(const std::function<void(TPXBitmap& picture)>& make);
    // The notice with which the running operation will end.
    void FinishWith(TPXIOWorkType workType);
    // An operation that can't begin: `Aborting` and the notice pxftAborted. Answers False.
    bool RefuseWork(const QString& reason = {});
    // For another try within an operation. A request to stop stays.
    void ClearAborting();
    // Reads a GIF picture as an animation shows it.
    void LoadGIFComposed(TCodecLoad& load);
    TProgressRec ProgressRecord();
    // For work on the layers of the attached view, which ends with that.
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

    std::shared_ptr<TIOParams> fParams;    // an operation may outlive the component
    std::unique_ptr<TPXBitmap> fOwnBitmap; // empty while another bitmap is worked on
    TPXBitmap* fPXBitmap = nullptr;
    TPXBitmap* fWorkerBitmap = nullptr; // what stands for it in work for a view; the worker's alone
    TBitmap* fBitmap = nullptr;
    TImage* fTImage = nullptr;
    TPXAttachedView* fPixolanView = nullptr;
    void* fViewSubscription = nullptr;
    TColor fBackground = clBlack;
    std::atomic<TColor> fViewBackground = clBlack; // as it was when work was put in line
    TPXDitherMethod fDefaultDitherMethod{};

    std::shared_ptr<TPXIOOperation> fOperation;
    std::atomic<TPXTask> fProgressTask = pxtUnknown;
    std::unique_ptr<TPXHandOver> fHandOver; // made when work for a view is first put in line
    // Of the last work in line that brings a picture: whether it has failed. None when its end was heard of.
    std::shared_ptr<std::atomic<bool>> fLoadInLine;
    std::shared_ptr<TPXIOQueue> fQueue;

    std::shared_ptr<TPXVideoState> fVideoState; // made on first use

    bool fTakingOver = false; // the GUI thread puts a loaded picture in
    bool fSeeking = false;
    bool fLoading = false; // the image index is that of the file being read, not of the view's document
    std::shared_ptr<TPdfOutput> fPDFOutput;
    std::unique_ptr<TGIFComposition> fGIFComposition; // of the frame shown last
    std::shared_ptr<TGIFFrames> fGIFFrames;           // all of the file, for pxfcAllFrames
    std::shared_ptr<TArchiveCache> fArchiveCache;
    std::shared_ptr<TPSFile> fPSFile;

    QString fCaptureError;
    TIOPrintPreviewParams fPrintPreviewParams;
    TPXAcquisitionLink fAcquisition;
};

}
