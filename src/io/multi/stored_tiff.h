// A copy of a TIFF file, whose pages are decoded when they are needed, whatever happens to the file
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "bitmap/metadata/meta_lists.h"
#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff_tree.h"
#include "io/multi/multi_formats.h"
#include "params/io_params.h"
#include "params/tiff/tiff_container.h"
#include "platform/files/file_copy.h"

namespace pixolan {

class TPXBitmap;
struct TStoredTIFFPage;

// Lists that have pages of the same file share the copy, and may be used by different threads.
class TStoredTIFF {
public:
    // Copies the rest of the stream. Raises EStreamError when there is no space for it.
    explicit TStoredTIFF(TStream& stream) : fBytes(std::make_shared<TFileCopy>(stream)) {}
    // Returns null when there is no space.
    static std::shared_ptr<TStoredTIFF> CopyOf(TStream& stream);

    // Reads the parameters of the page that `page` names. Returns False, and reads nothing, when some of them
    // depend on the pixels, and when the page is damaged, which must be reported now.
    bool CanDecodeLater(TIOParams& page);
    // Decodes the page that `page` names, in the pixel format that it asks for. For a damaged page, returns
    // the readable part with `allowMalformed`, and otherwise null.
    std::unique_ptr<TPXBitmap> Decode(TIOParams& page, bool allowMalformed);
    struct TChanges {
        bool EXIF = false;
        TBesideEXIF Beside;
        int TurnedFrom = 1; // the page's orientation in the file, from which the list's picture was turned
    };
    // Returns which metadata of the page have to change to match `params`. Returns nothing when `params` ask
    // for another form of the page.
    std::optional<TChanges> ChangesFor(const TStoredTIFFPage& page, const TIOParams& params);
    // Returns the page for `TiffCopyPage`, which reads the copy and must be called under `Lock`. Returns
    // nothing for a damaged page, for a file that is too large for a classic one, and for a big-endian page
    // that can't be converted.
    std::optional<TTIFFDirectory> PageToCopy(int page);
    std::vector<TTIFFPlaneForm> FormsBeside(int page); // see FormsOfTIFFPages
    std::vector<TDPoint> SmallerCopiesOf(int page);    // see TPicturesBelow
    // See HoldsOtherSamples in way_back.h.
    bool HoldsOtherSamples(int page, bool stretchesFloats);
    // Whether the tags of two pages are equal, including the positions of their pixels
    bool AreSame(int page, int other);
    int64_t Size() const { return fBytes->Size(); }

    std::recursive_mutex Lock;

private:
    const TTIFFDirectory* Find(int page); // null for a damaged page
    bool Read(TIOParams& page, TPXBitmap* bitmap);

    const std::shared_ptr<TFileCopy> fBytes;
    TTIFFPageTable fPages;
    std::optional<TTIFFTree> fTree; // read on first use
    TTIFFTurnedValues fTurned;      // converted values of a big-endian file
};

// Returns the cost of decoding the page, in ordinary pixels.
int64_t WorkOfTIFFPage(const TPXBitmap& page);

// Copies EXIF data, XMP packet and IPTC records.
void TakeMetadata(const TIOParams& source, TIOParams& page);

// Writes the metadata that have changed into a copied page.
void PutMetadataIntoPage(TTIFFDirectory& page, const TIOParams& params, const TStoredTIFF::TChanges& changes);

// The method `PagesOf` of TPXMultiFormatMethods for TIFF
TPXPagesOfFile TiffPagesOf(TPixolanMIO& io, const QString& fileName);

// Makes the picture of a list's entry.
struct TStoredTIFFPage {
    std::shared_ptr<TStoredTIFF> File;
    int Index;
    bool NativePixelFormat;
    bool AllowMalformed;
    bool IsUpright; // whether the picture is turned upright from the orientation in the file

    std::unique_ptr<TPXBitmap> operator()(TIOParams& read) const {
        read.SetImageIndex(Index);
        read.NativePixelFormat = NativePixelFormat;
        read.TIFF_EnableAdjustOrientation = IsUpright;
        read.GetMetaData = false; // the entry already has it
        return File->Decode(read, AllowMalformed);
    }
};

// Returns the same page in the pixel format of its file. Null when `maker` makes no such page.
TPXPictureMaker InNativeFormat(const TPXPictureMaker& maker);

// What decides how a page is written, besides its pixels
struct TTIFFPageForm {
    QByteArray Values, XMP;
    TPXIPTCInfoList IPTC;
    bool TellsDpi;

    friend bool operator==(const TTIFFPageForm& one, const TTIFFPageForm& other) {
        return one.Values == other.Values && one.XMP == other.XMP && one.IPTC.HasItemsOf(other.IPTC) &&
               one.TellsDpi == other.TellsDpi;
    }
};

// A stored page together with what it is to become in a new file of any type
class TWantedTIFFPage {
public:
    // Without `params`, the page stays as it is stored.
    TWantedTIFFPage(const TStoredTIFFPage& stored, const TIOParams* params, double delayTime);
    bool IsSameAs(const TWantedTIFFPage& other) const;

private:
    TStoredTIFFPage fStored;
    double fDelayTime;
    bool fHasCallersDepth;
    std::optional<TTIFFPageForm> fForm;
};

}
