// A copy of a TIFF file, whose pages are decoded when they are needed, whatever becomes of the file.
#pragma once

#include <memory>
#include <optional>

#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff_tree.h"
#include "io/multi/multi_formats.h"
#include "params/io_params.h"
#include "params/tiff/tiff_container.h"
#include "platform/files/files.h"

namespace pixolan {

class TPXBitmap;

class TStoredTIFF {
public:
    // Of what follows in the stream; null when there is no room for it, or too many are open.
    static std::shared_ptr<TStoredTIFF> CopyOf(TStream& stream);

    // Reads what the file says of the page that `page` names. False, and nothing read, when it takes the
    // pixels to know the rest, and for a damaged page, which is to fail now.
    bool CanDecodeLater(TIOParams& page);
    // The page that `page` names, in the pixel format that it asks for. Null for a damaged page, unless that
    // is allowed: then what can be read of it.
    std::unique_ptr<TPXBitmap> Decode(TIOParams& page, bool allowMalformed);
    struct TChanges {
        bool EXIF = false;
        TBesideEXIF Beside;
    };
    // What `params` want other metadata in than the page has. Nothing when they want the page in another
    // form.
    std::optional<TChanges> ChangesFor(int page, const TIOParams& params);
    // For `TiffCopyPage`. Nothing for a damaged page, in a BigTIFF, and for a big-endian page that can't be
    // turned.
    std::optional<TTIFFDirectory> PageToCopy(int page);
    // Whether all that they say is the same, down to the place of the pixels.
    bool AreSame(int page, int other);

private:
    const TTIFFDirectory* Find(int page); // null for a damaged one, and in a BigTIFF
    bool Read(TIOParams& page, TPXBitmap* bitmap);

    const std::shared_ptr<TTemporaryFile> fBytes = std::make_shared<TTemporaryFile>();
    TTIFFPageTable fPages;
    std::optional<TTIFFTree> fTree; // once it was asked for
    TTIFFTurnedValues fTurned;      // of a big-endian one
};

// EXIF data, XMP packet and IPTC records.
void TakeMetadata(const TIOParams& source, TIOParams& page);

// For TPXMultiFormatMethods.
TPXPagesOfFile TiffPagesOf(TPixolanMIO& io, const QString& fileName);

// How an entry of a list makes its picture.
struct TStoredTIFFPage {
    std::shared_ptr<TStoredTIFF> File;
    int Index;
    bool NativePixelFormat;
    bool AllowMalformed;

    std::unique_ptr<TPXBitmap> operator()(TIOParams& read) const {
        read.SetImageIndex(Index);
        read.NativePixelFormat = NativePixelFormat;
        read.GetMetaData = false; // which the entry has
        return File->Decode(read, AllowMalformed);
    }
};

// Such a page, and what it is to become in a new file of whatever type.
class TWantedTIFFPage {
public:
    TWantedTIFFPage(const TStoredTIFFPage& stored, const TIOParams& params, double delayTime);
    bool IsSameAs(const TWantedTIFFPage& other) const;

private:
    TStoredTIFFPage fStored;
    double fDelayTime;
    bool fHasCallersDepth;
    std::pair<QByteArray, QByteArray> fForm;
};

}
