// The parameters that travel with an image between files, codecs and components: a reader fills them with
// what it found in the file, and a writer takes from them what to write. Each IO component, each image of a
// list and each bitmap with parameters has its own.
//
//   general values, size, resolution, aliases      io_params.cpp
//   defaults and copies                            io_params_assign.cpp
//   how a file holds its picture                   file_form.h
//   values of single formats                       format_groups.h, format_groups.cpp
//   EXIF and GPS fields and their texts            exif_fields.h, exif_fields.cpp, exif_texts.cpp
//   IPTC, XMP, dictionary, colour profiles         io_params_metadata.cpp
//   DICOM tags, compression and frame time         io_params_dicom.cpp
//   the EXIF thumbnail                             processing/resample/exif_thumbnail.cpp
//   resets and tests of metadata by kind           io_params_info.cpp
//   forgetting what the last file left             io_params_last_file.cpp
//   the stream form                                io/params/params_stream.cpp
//   texts of the format, reading from files        io/formats/io_params_formats.cpp
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include <QSizeF>

#include "bitmap/metadata/xmp_frames.h"
#include "bitmap/pixels/turns.h"
#include "params/exif/exif_fields.h"
#include "params/file_form.h"
#include "params/format_groups.h"
#include "params/tiff/tiff_container.h"
#include <functional>

namespace pixolan {

class TPixolanIO;
class TPXBitmap;
class TPXDicomTags;
class TPXDictionary;
class TPXICC;
class TPXImagingAnnot;
class TPXIPTCInfoList;
class TPXMarkerList;
class TPXPixolanAnnot;
class TPXTagsHandler;
struct TFramesInTurn;
struct TMetadataTexts;

// What the parameters need from the IO component that owns them.
class TIOParamsOwner {
public:
    struct TPdfPage {
        int Index;
        int Count;
    };

    virtual TPXBitmap* CurrentBitmap() = 0; // nullptr when there is none
    // The page that an open PDF viewer shows; empty without a viewer.
    virtual std::optional<TPdfPage> PdfPage() const { return std::nullopt; }
    virtual void SetPdfPageIndex(int) {}

protected:
    ~TIOParamsOwner() = default;
};

class TIOParams : public TIOFileForm,
                  public TIOExifFields,
                  public TIOTIFFGroup,
                  public TIOGIFGroup,
                  public TIOJPEGGroup,
                  public TIOJ2000Group,
                  public TIOIconGroup,
                  public TIOPNGGroup,
                  public TIODICOMGroup,
                  public TIOPSDGroup,
                  public TIOTGAGroup,
                  public TIOPXMGroup,
                  public TIOPSGroup,
                  public TIOPDFGroup,
                  public TIORAWGroup,
                  public TIOBMPRAWGroup,
                  public TIOQZNGroup,
                  public TIOSVGGroup,
                  public TIOWICGroup {
public:
    // The parameters don't take ownership of `owner`, which must outlive them.
    TIOParams();
    explicit TIOParams(TIOParamsOwner* owner);
    explicit TIOParams(TPXBitmap* owner);
    ~TIOParams();
    TIOParams(const TIOParams&) = delete;
    TIOParams& operator=(const TIOParams&) = delete;

    // Resets the parameters to their defaults. Width and Height become those of the owner's image.
    void SetDefaultParams();
    // Copies all values and metadata except the owner and the warnings of the last decode: a damaged picture
    // doesn't become whole when it gets the metadata of another.
    void Assign(const TIOParams& source);
    // Copies the warnings too, for callers that also copy the picture.
    void AssignWithPicture(const TIOParams& source);
    // Copies only the values that govern how a page is encoded. The page keeps its orientation.
    void AssignCompressionInfo(const TIOParams& source, bool includePDFInfo);

    // ---- General ----
    QString Filename;
    TIOFileType FileType = {}; // of the last read or write; 0: none
    int Width = 0;
    int Height = 0;
    int OriginalWidth = 0; // in the file, before any scaling while loading
    int OriginalHeight = 0;
    // Returns the original size, upright if readers turn the picture. It may not have been loaded yet.
    TSize UprightSize() const;
    bool AutoScaleImport = false; // readers scale towards LoadToWidth x LoadToHeight
    int LoadToWidth = 0;
    int LoadToHeight = 0;
    bool NativePixelFormat = false; // readers keep the file's pixel format instead of giving 24 bits
    bool GetMetaData = true;
    bool IsResource = false; // the data has no file header
    // The background colour that the last file gave the view, and the view's colour before that. Both are
    // clNone if the file had none.
    TColor FileBackground = clNone;
    TColor FormerBackground = clNone;
    bool Lossless = false;

    QString FileTypeStr() const;
    QString ImageInfoStr() const;
    // PixolanIO returns the component that owns these parameters. PXBitmap returns its current bitmap, or the
    // bitmap that owns them. Either may be nullptr.
    TPixolanIO* PixolanIO() const;
    TPXBitmap* PXBitmap() const;

    // ---- Resolution in dots per inch; setting it keeps the EXIF resolution in step ----
    int DpiX() const { return fDpiX; }
    int DpiY() const { return fDpiY; }
    int Dpi() const { return fDpiX; }
    // The resolution with the decimals that the file gave it.
    double ExactDpiX() const;
    double ExactDpiY() const;
    void SetExactDpi(double xRes, double yRes); // both at least 2
    // Returns how many pixels show an inch of the depicted object, for measuring. Returns 0, which stands for
    // measuring in pixels, if the picture has no resolution and the program has set no `scale`.
    TDPoint MeasuringDpi(TDPoint scale) const;
    void SetDpiX(int value) { UpdateDpi(value, -1); }
    void SetDpiY(int value) { UpdateDpi(-1, value); }
    void SetDpi(int value) { UpdateDpi(value, value); }
    // A value of -1 leaves its axis unchanged. Resolutions below 2 become the default.
    void UpdateDpi(double xRes, double yRes);
    void UpdateDpi(TPXDpiAction action);
    // Sets the resolution that a file gives outside its EXIF data, 0 if it gives none. The EXIF data may have
    // another resolution, which stays unchanged and is used if there is no other.
    void SetFileDpi(double xRes, double yRes);
    // Copies the picture's resolution into the EXIF fields, for files that have no other place for it.
    void PutDpiIntoExif();
    // Whether the resolution, before any resizing, was higher than any scanner's. It is then the scale of the
    // depicted object, and says nothing about the size on paper.
    bool IsOfMicroscope() const;
    // Returns the size of `pixels` on paper. Pixels needn't be square: those of a fax are higher than wide.
    QSizeF InchesOf(TSize pixels) const;
    double PixelHeight() const; // relative to the width; 1 if the resolutions differ implausibly
    // Converts a size to square pixels, which gives the true shape of the picture.
    TSize ShapeOf(TSize pixels) const;
    // On the screen, pixels count as square unless their sides differ by at least this factor.
    static constexpr double NoticedPixelHeight = 1.05;
    double PixelHeightOnScreen() const;
    TSize ShapeOnScreen(TSize pixels) const;
    // Follows a quarter turn of the picture.
    void SwapResolutions();
    // Adapts resolution and frames to a picture that was turned upright from `orientation`, which may differ
    // from EXIF_Orientation. `before` is its size before the turn.
    void FollowOrientation(int orientation, TSize before);
    // Adapts the parameters to what was done to the picture since the last call. A quarter turn swaps the
    // resolutions. A resize changes them for X-rays, microscope pictures and pictures in which something was
    // measured, whose pixels have a real size. The marks of ImagingAnnot and the frames of faces in the XMP
    // packet stay on their part of the picture.
    void FollowTurns(const TPXBitmap& picture);
    void FollowTurns(const TPXTurns& now, TSize size);
    // Declares that the resolutions fit the picture as it is now. FollowTurns counts from here.
    void TieResolutions(const TPXBitmap& picture);
    void TieResolutions(const TPXTurns& turns, TSize size);
    double EXIF_XResolution() const { return fXResolution; }
    void SetEXIF_XResolution(double value);
    double EXIF_YResolution() const { return fYResolution; }
    void SetEXIF_YResolution(double value);
    QString EXIF_XResolution2() const;
    void SetEXIF_XResolution2(const QString& text);
    QString EXIF_YResolution2() const;
    void SetEXIF_YResolution2(const QString& text);

    // ---- Page or frame: one number under the name of each format; a setter sets all ----
    int ImageIndex() const;
    void SetImageIndex(int value);
    int TIFF_ImageIndex() const { return fIndexes.TIFF; }
    void SetTIFF_ImageIndex(int value) { SetImageIndex(value); }
    int GIF_ImageIndex() const { return fIndexes.GIF; }
    void SetGIF_ImageIndex(int value) { SetImageIndex(value); }
    int ICO_ImageIndex() const { return fIndexes.ICO; }
    void SetICO_ImageIndex(int value) { SetImageIndex(value); }
    int CUR_ImageIndex() const { return fIndexes.CUR; }
    void SetCUR_ImageIndex(int value) { SetImageIndex(value); }

    int ImageCount() const;
    void SetImageCount(int value);
    int TIFF_ImageCount() const { return fCounts.TIFF; }
    void SetTIFF_ImageCount(int value) { SetImageCount(value); }
    int GIF_ImageCount() const { return fCounts.GIF; }
    void SetGIF_ImageCount(int value) { SetImageCount(value); }
    int AVI_FrameCount() const { return fCounts.AVI; }
    void SetAVI_FrameCount(int value) { SetImageCount(value); }
    int MEDIAFILE_FrameCount() const { return fCounts.MediaFile; }
    void SetMEDIAFILE_FrameCount(int value) { SetImageCount(value); }

    // How long the frame is shown, in milliseconds; 0 for still pictures. The value is stored in the unit of
    // the current file type.
    int ImageDelayTime();
    void SetImageDelayTime(int value);
    double AVI_FrameDelayTime = 0;       // milliseconds
    double MEDIAFILE_FrameDelayTime = 0; // milliseconds

    // ---- Values whose setters change others too ----
    bool GetThumbnail() const { return fGetThumbnail; }
    void SetGetThumbnail(bool value);
    bool JPEG_GetExifThumbnail() const { return fJPEGGetExifThumbnail; }
    void SetJPEG_GetExifThumbnail(bool value);
    bool EnableAdjustOrientation() const { return fEnableAdjustOrientation; } // readers turn pictures upright
    void SetEnableAdjustOrientation(bool value);
    int TIFF_Orientation() const { return fTIFFOrientation; }
    void SetTIFF_Orientation(int value);
    int EXIF_Orientation() const { return fOrientation; }
    void SetEXIF_Orientation(int value) { SetTIFF_Orientation(value); }
    double ImageQuality() const { return fImageQuality; } // 0 to 1
    void SetImageQuality(double value);

    // ---- Aliases ----
    int& JPEG_OriginalWidth() { return OriginalWidth; }
    int& JPEG_OriginalHeight() { return OriginalHeight; }
    double& HDP_ImageQuality() { return fImageQuality; }
    bool& HDP_Lossless() { return Lossless; }
    QByteArray& TIFF_ImageDescription() { return EXIF_ImageDescription; }

    // ---- Pixel format ----
    void UpdateBitDepth(TPXPixelFormat pixelFormat, TIOFileType outputFileType);
    void SetBitDepthFromPixelFormat(TPXPixelFormat pixelFormat);
    // The palette of the last indexed image that was read.
    const TRGB* ColorMap() const { return fColorMap.empty() ? nullptr : fColorMap.data(); }
    int ColorMapCount() const { return int(fColorMap.size()); }
    void InitColorMap(int count, const TRGB* source); // all black if `source` is nullptr
    void FreeColorMap() { fColorMap.clear(); }

    // Prepares a load for a display of this size; 0 x 0 asks for the whole picture.
    void OptimizeLoadingParams(int displayWidth, int displayHeight, bool allowThumbnails);

    // ---- Single formats ----
    // The pages of the file that was read last; neither reset nor stored.
    TTIFFPageTable TIFF_Pages;
    // Set while all frames of a file are read one after the other; never copied.
    std::shared_ptr<TFramesInTurn> FramesInTurn;
    // Photoshop's layer data, nullptr when there is none.
    TStream* TIFF_PhotoshopImageSourceData() const { return fPhotoshopImageSourceData.get(); }
    void SetTIFF_PhotoshopImageSourceData(std::unique_ptr<TStream> data);
    // Warnings of the last decode. Damaged TIFF pages and PSD layers count too.
    int JPEG_WarningTot = 0;
    int JPEG_WarningCode = 0;
    TPXMarkerList& JPEG_MarkerList() const { return *fMarkerList; }
    int QZN_LayerCount() const { return fLayerCount; }
    int QZN_Version() const { return fLayersVersion; }
    void SetLayersFileInfo(int version, int layerCount);
    TPXDicomCompression DICOM_Compression() const;
    void SetDICOM_Compression(TPXDicomCompression value);
    // Sets a new SOP Instance UID, unless the caller has set one since the last file was read or written.
    // This is for pixels that are coded again, which archives treat as another image.
    void RenewDICOM_Instance();
    double DICOM_FrameTime(); // milliseconds
    bool HasDICOM_PixelSpacing() const;
    void SetDICOM_FrameTime(double value);

    // ---- Metadata ----
    TPXMetaInfoItems ContainsInfo() const;
    TPXMetaInfoItems SupportsInfo() const;  // what the current file type can carry
    void ResetInfo(TPXMetaInfoItems items); // an empty set resets all kinds

    void ResetEXIF();
    // The thumbnail, upright whatever EXIF_Orientation says; nullptr when there is none.
    TPXBitmap* EXIF_Bitmap() const { return fExifBitmap.get(); }
    void SetEXIF_Bitmap(std::unique_ptr<TPXBitmap> thumbnail);
    void UpdateEXIFThumbnail(int width, int height, TResampleFilter filter, bool maintainAspectRatio);
    TPXTagsHandler& EXIF_MakerNote() const { return *fMakerNote; }

    TPXIPTCInfoList& IPTC_Info() const { return *fIPTCInfo; }
    // The texts of one dataset. In a single text, keywords (2, 25) are separated by commas.
    QString ReadIPTCField(int record, int dataset) const;
    QStringList ReadIPTCFieldList(int record, int dataset) const;
    void WriteIPTCField(int record, int dataset, const QString& value);
    void WriteIPTCField(int record, int dataset, const QStringList& values);
    void ClearIPTCField(int record, int dataset);
    QString IPTC_Photoshop(int dataset) const { return ReadIPTCField(2, dataset); }
    void SetIPTC_Photoshop(int dataset, const QString& value) { WriteIPTCField(2, dataset, value); }

    const QByteArray& XMP_Info() const { return fXMPInfo; }
    // Frames around faces must be changed before the picture is cropped: a packet that is set later loses the
    // frames of the faces that were cut off, even if the crop is undone.
    void SetXMP_Info(const QByteArray& packet);
    // Moves the frames around named faces along with the picture.
    void MoveFrames(const TPXPath& before, const TPXPath& now);
    // Notes that a file holds the picture as it is now.
    void TieFramesToFile();
    // Notes that a file holds the picture that was merged from layers. `merged` are its parameters.
    void TieFramesToFileOf(const TIOParams& merged) { fPictureInFile = merged.fPictureInFile; }
    // Places the frames on the faces in `file`, whose pixels stay unchanged. Frames that the program hasn't
    // changed keep their digits.
    void FitFramesTo(const TIOParams& file);
    TMetadataTexts MetadataTexts() const;
    // The texts of the file that was read or written last; nullptr if only its EXIF data had any.
    const TMetadataTexts* TextsOfFile() const { return fTextsOfFile.get(); }
    void TakeTextsOfFile();

    // Free-form metadata, with the parsed XMP packet under "XMP".
    TPXDictionary& Dict();

    // The profiles are created on first use, the output profile as sRGB. Without an input profile, a file
    // gets the profile of the bitmap; with an empty one, it gets none.
    TPXICC& InputICCProfile();
    TPXICC& OutputICCProfile();
    TPXICC& DefaultICCProfile();
    bool InputICCProfile_Assigned() const { return fInputICCProfile != nullptr; }
    bool OutputICCProfile_Assigned() const { return fOutputICCProfile != nullptr; }
    bool DefaultICCProfile_Assigned() const { return fDefaultICCProfile != nullptr; }

    TPXImagingAnnot& ImagingAnnot() const { return *fImagingAnnot; }
    TPXPixolanAnnot& PixolanAnnot() const { return *fPixolanAnnot; }
    // The tags are created on first use, with the transfer syntax of DICOM_Compression.
    TPXDicomTags& DICOM_Tags();

    // ---- From one file to the next (io_params_last_file.cpp) ----
    // Forgets the name, the type, the metadata, form values that only a reader has set, and an image index
    // that was tied to another file.
    void ForgetLastFile(const QString& nextFileName);
    // Calls ForgetLastFile, sets name and type, and runs `read`. Code that loads a picture without the IO
    // component sets its form in `read` too.
    void ReadFrom(const QString& fileName, TIOFileType fileType, const std::function<void()>& read);
    // Completes parameters that came from the file's header or with a reduced picture. `loaded` came with the
    // whole picture; only what depends on that is copied, as the caller may have set the other values.
    void TakePictureFacts(const TIOParams& loaded);
    // Marks the present form as set by a reader.
    void TakeFormAsRead();
    // The type of the file that the picture came from, 0 for none. Dialogs and saves set FileType to the type
    // that is written, but leave this one.
    TIOFileType FileTypeAsRead() const { return fFileTypeAsRead; }
    void TakeCodingAsRead(const TIOPixelCoding& coding);
    // Makes files get this depth, even if a reader has just reported the same.
    void AskForDepth(int bitsPerSample, int samplesPerPixel);
    // The colours that a dialog asks for are meant for one file. Colors returns the present values for
    // keeping, and GiveBackColors restores them unless another file has been read meanwhile.
    struct TColors {
        TIOPixelCoding Present, AfterRead;
    };
    TColors Colors() const { return {*this, fFormAfterRead}; }
    void GiveBackColors(TColors before);
    // Takes the compression of the file that the picture goes back into, unless the caller has chosen
    // another.
    void TakeCompressionAsRead(TIOTIFFCompression ofFile);
    // Whether the caller has set a depth since the last read. Otherwise a file gets the depth that its
    // picture needs.
    bool IsDepthSetByCaller() const {
        return BitsPerSample != fFormAfterRead.BitsPerSample ||
               SamplesPerPixel != fFormAfterRead.SamplesPerPixel;
    }
    // Returns the caller's value of a form field, whatever the last file had there.
    template <typename T, typename TForm>
    const T& WantedByCaller(T TForm::*field) const {
        return this->*field == fFormAfterRead.*field ? fFormBeforeRead.*field : this->*field;
    }
    // Limits the present image index to this file, until another index is set. With an empty name, the next
    // file resets it.
    void TieImageIndexTo(const QString& fileName) { fIndexedFile = fileName; }

    // ---- Files ----
    // Read the parameters of a file without its pixels. The present options (ImageIndex, GetMetaData ...)
    // apply.
    bool Read(const QString& fileName, TIOFileType format);
    bool Read(const QString& fileName, bool useExtension);
    bool Read(TStream& stream, TIOFileType format);
    bool Read(const void* buffer, int64_t size, TIOFileType format);
    void SaveToFile(const QString& fileName);
    void LoadFromFile(const QString& fileName, bool checkMagicString);
    void SaveToStream(TStream& stream);
    void LoadFromStream(TStream& stream, bool checkMagicString);

private:
    friend class TIOParamsRecord;

    struct TIndexes {
        int Image = 0;
        int TIFF = 0;
        int GIF = 0;
        int ICO = 0;
        int CUR = 0;
    };
    struct TCounts {
        int Image = 0;
        int TIFF = 0;
        int GIF = 0;
        int AVI = 0;
        int MediaFile = 0;
    };

    TIOParamsOwner* fOwner = nullptr;
    TPXBitmap* fOwnerBitmap = nullptr;

    int fDpiX = 0;
    int fDpiY = 0;
    std::optional<TPXTurns> fPictureOfDpi; // turns of the picture when the resolutions were set; empty before
    TSize fPictureSize;                    // size of the picture at that time
    double fFollowedGrowth = 1;            // factor by which FollowTurns has changed fDpiX
    TIndexes fIndexes;
    TCounts fCounts;
    std::optional<QString> fIndexedFile;
    TIOFileForm fFormBeforeRead; // values that the caller has set
    TIOFileForm fFormAfterRead;
    TIOFileType fFileTypeAsRead = {};
    bool fGetThumbnail = false;
    bool fJPEGGetExifThumbnail = false;
    bool fEnableAdjustOrientation = false;
    int fTIFFOrientation = 1;
    double fImageQuality = 0.8;
    std::vector<TRGB> fColorMap;
    std::unique_ptr<TStream> fPhotoshopImageSourceData;
    TPXDicomCompression fDicomCompression = pxdcUncompressed;
    int fLayerCount = 0;
    int fLayersVersion = 0;

    QString DicomInstance() const;
    std::unique_ptr<TPXDicomTags> fDicomTags;
    QString fDicomInstance; // of the last file
    std::unique_ptr<TPXMarkerList> fMarkerList;
    std::unique_ptr<TPXBitmap> fExifBitmap;
    std::unique_ptr<TPXTagsHandler> fMakerNote;
    std::unique_ptr<TPXIPTCInfoList> fIPTCInfo;
    std::unique_ptr<TPXImagingAnnot> fImagingAnnot;
    std::unique_ptr<TPXPixolanAnnot> fPixolanAnnot;
    QByteArray fXMPInfo;
    bool fXMPWaits = false; // not merged into the dictionary yet
    TXmpFrames fXmpFrames;
    TPXPath fPictureInFile; // empty: no file has the picture
    std::shared_ptr<const TMetadataTexts> fTextsOfFile;
    std::unique_ptr<TPXDictionary> fDict;
    std::unique_ptr<TPXICC> fInputICCProfile;
    std::unique_ptr<TPXICC> fOutputICCProfile;
    std::unique_ptr<TPXICC> fDefaultICCProfile;
};

// Convert between a compression and the UID that names it in DICOM files.
const char* DicomTransferSyntax(TPXDicomCompression compression);
std::optional<TPXDicomCompression> FindDicomCompression(const QString& transferSyntax);

// Copies all EXIF, GPS and interoperability fields, with the list of present tags and the maker note.
void CopyExifFields(const TIOParams& source, TIOParams& destination, bool withThumbnail);

}
