/*
 * Writes new metadata into existing JPEG, TIFF, WebP, HEIF and DICOM files without coding their
 * pictures again. Methods that take file names go through `InjectIntoFile`, which replaces the
 * output only after success and sets the abort flag otherwise; those that take streams call the
 * same injection directly. EXIF data pass through `InjectFitted`: it reads what the file holds,
 * fits a copy of the component's parameters to it, and hands the copy to a function for the
 * format. IPTC records alone and DICOM tags are written without this fitting.
 */
#include "io/editing/metadata_injection.h"

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pixels/pixel_hash.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/bridges/webp.h"
#include "codecs/dicom/dicom.h"
#include "codecs/exif/exif_block.h"
#include "codecs/failure_reasons.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/metadata_blocks.h"
#include "codecs/repeated_texts.h"
#include "codecs/system/heif_table.h"
#include "codecs/tiff/tiff.h"
#include "foundation/desktop/file_names.h"
#include "foundation/tasks/progress.h"
#include "io/doors/jpeg_metadata.h"
#include "io/formats/detection.h"
#include "io/picture/picture_facts.h"
#include "io/pixolanio.h"
#include "platform/files/disk_answers.h"
#include "platform/files/files.h"

namespace pixolan {

using TInjection = std::function<bool(TStream& input, TStream& output)>;

// The result is written to a separate file first, so both names may be the same.
static bool InjectIntoFile(TPixolanIO& io, const QString& inputFileName, const QString& outputFileName,
                           const TInjection& inject) {
    return io.RunOperation([&] {
        TFileStream input(inputFileName, fmOpenRead);
        bool isDone = false;
        try {
            TFileReplacement output(outputFileName);
            isDone = inject(input, output.Stream());
            if (isDone)
                output.Commit();
        } catch (const EPlatformError& error) {
            // `inject` may have succeeded and `Commit` failed, so `isDone` can still be true here.
            isDone = false;
            ReportFailureReason(error.Text());
        }
        io.SetAborting(!isDone);
        if (isDone && inputFileName == outputFileName)
            NoteOwnChange(io, outputFileName);
    });
}

// Tells whether the XMP packet and the IPTC records are written with the EXIF data, as they may repeat the
// same place, title and author. They are written if they were read from this file, or if the program has
// created them. A stream has no name to compare, so it counts as the file that was read.
static TBesideEXIF WhatGoesAlong(const TIOParams& params, const QString& inputFileName) {
    // Parameters that were read without metadata count as made by the program. For example, data
    // read from a.jpg and written into b.jpg take neither XMP nor IPTC along. If nothing was read
    // and the program has set only an XMP packet, XMP goes along and IPTC doesn't.
    const bool isRead = params.FileType != 0 && params.GetMetaData;
    const bool isOfFile = isRead && (inputFileName.isEmpty() || IsSameFile(inputFileName, params.Filename));
    return {.XMP = isOfFile || (!isRead && !params.XMP_Info().isEmpty()),
            .IPTC = isOfFile || (!isRead && params.IPTC_Info().Count() > 0)};
}

// The pixels stay as they are in the file. So do their orientation, which the XMP packet may repeat, their
// thumbnail and their size, unless the program has set others.
static void KeepPictureOf(const TIOParams& file, const TIOParams& params, TIOParams& written) {
    // An open orientation means that the parameters don't settle it, so the tag in the file
    // counts.
    const bool isOpen = params.EXIF_OrientationIsOpen;
    const int orientation = isOpen ? file.EXIF_Orientation() : params.EXIF_Orientation();
    // The packet needs the orientation if it isn't the file's own or if the tag changes. If both
    // sides leave the orientation open, there is nothing to repeat.
    if ((params.XMP_Info() != file.XMP_Info() || orientation != file.EXIF_Orientation()) &&
        !(isOpen && file.EXIF_OrientationIsOpen)) {
        QByteArray packet = written.XMP_Info();
        SetXmpOrientation(packet, orientation);
        written.SetXMP_Info(packet);
    }
    written.FitFramesTo(file);
    written.SetEXIF_Orientation(orientation);

    TIOParams asRead; // as they were read, or as they were last saved with another picture
    // `EXIF_Block` holds the data in their raw form. Parsing it again gives the earlier values,
    // and a field that still equals its earlier value wasn't set by the program.
    if (!params.EXIF_Block.isEmpty())
        ParseExifBlock(params.EXIF_Block, asRead, IsExifMarker(params.EXIF_Block));
    // The thumbnails are compared by their pixels, as they are separate objects. An unchanged one
    // gives way to a copy of the file's thumbnail, while one that the program has set is written.
    if (file.EXIF_Bitmap() && asRead.EXIF_Bitmap() && params.EXIF_Bitmap() &&
        HashOfPixels(*asRead.EXIF_Bitmap()) == HashOfPixels(*params.EXIF_Bitmap()))
        written.SetEXIF_Bitmap(std::make_unique<TPXBitmap>(*file.EXIF_Bitmap()));
    // If the file says 4000 x 3000 and the parameters were read from a version of 2000 x 1500, the
    // file keeps 4000 x 3000. If the program has since set a width of 1000, the parameters' size
    // is written.
    if (file.EXIF_ExifImageWidth() > 0 && asRead.EXIF_ExifImageWidth() == params.EXIF_ExifImageWidth() &&
        asRead.EXIF_ExifImageHeight() == params.EXIF_ExifImageHeight()) {
        written.SetEXIF_ExifImageWidth(file.EXIF_ExifImageWidth());
        written.SetEXIF_ExifImageHeight(file.EXIF_ExifImageHeight());
    }
}

// `inject` gets the metadata to write. Afterwards, `params` still describe the component's own picture.
static bool InjectFitted(TStream& input, TIOFileType format, int page, TIOParams& params, TBesideEXIF beside,
                         const std::function<bool(TIOParams& written, const TBesideEXIF& beside)>& inject) {
    TIOParams file, written;
    // The page has to be chosen before reading, or `file` would describe another page of a TIFF.
    file.SetImageIndex(page);
    // `inject` reads the same stream afterwards, so this may not move its position.
    PeekStream(input, false, [&] { return file.Read(input, format); });
    // This changes `params` themselves and has to happen before they are copied to `written`.
    if (beside.XMP || beside.IPTC) // the next call starts from these texts
        RepeatTexts(params);
    written.Assign(params);
    // The cast replaces only the EXIF fields of `written`. Its XMP packet, IPTC records and other
    // settings stay as copied.
    if (params.FileTypeAsRead() != format)
        static_cast<TIOExifFields&>(written) = ExifForOtherFormat(params);
    KeepPictureOf(file, params, written);
    // An XMP packet and IPTC records that stay in the file get the texts of its new EXIF data.
    TIOParams own;
    // `own` starts as what the file holds and receives the new texts. Comparing it with `file`
    // then shows whether they made a difference.
    own.Assign(file);
    RepeatTextsOf(params, own);
    if (!beside.XMP) {
        written.SetXMP_Info(own.XMP_Info());
        written.JPEG_MarkerList().Assign(own.JPEG_MarkerList()); // they hold the rest of the packet
        // The file's packet is rewritten only if a text in it has changed. If its title was "A"
        // and the new EXIF title is "B", this becomes true; if the packet repeats nothing that
        // changed, it stays false.
        beside.XMP = own.XMP_Info() != file.XMP_Info();
    }
    if (!beside.IPTC) {
        written.IPTC_Info().Assign(own.IPTC_Info());
        // The records are compared in the form in which they are saved, so equal contents count as
        // unchanged.
        beside.IPTC =
            own.IPTC_Info().SaveToStandardBuffer(false) != file.IPTC_Info().SaveToStandardBuffer(false);
    }
    // On failure `EXIF_Block` stays as it was. `KeepPictureOf` relies on it to tell which fields
    // the program has set.
    if (!inject(written, beside))
        return false;
    if (params.EXIF_Block.isEmpty()) { // so that the written data can be removed later
        params.EXIF_Block = written.EXIF_Block;
        params.EXIF_HasEXIFData = written.EXIF_HasEXIFData;
    }
    return true;
}

// JPEG

static bool InjectIPTC(TPixolanIO& io, TStream& input, TStream& output, TProgressRec& progress) {
    // The records replace those in the file as they are, without regard to texts that the EXIF
    // data repeat.
    return IsJpegItself(input) && InjectIPTCIntoJpeg(input, output, io.Params().IPTC_Info(), progress);
}

static bool InjectIntoJpeg(TPixolanIO& io, TStream& input, TStream& output, TProgressRec& progress,
                           const QString& inputFileName = {}) {
    if (!IsJpegItself(input))
        return false;
    // A JPEG counts as page 0. Without a file name, as with streams, the metadata are treated as
    // those of the file that was read.
    return InjectFitted(input, ioJPEG, 0, io.Params(), WhatGoesAlong(io.Params(), inputFileName),
                        [&](TIOParams& written, const TBesideEXIF& beside) {
                            return InjectMetadataIntoJpeg(input, output, written, beside, progress);
                        });
}

static bool InjectIntoJpegFile(TPixolanIO& io, const QString& inputFileName, const QString& outputFileName,
                               const TInjection& inject) {
    return io.RunOperation([&] {
        io.FinishWith(pxftAfterOther);
        io.DoStartWork(pxftBeforeOther);
        // The result isn't passed on from here. A failure remains visible in the abort flag, which
        // `InjectIntoFile` has set.
        InjectIntoFile(io, inputFileName, outputFileName, inject);
    });
}

bool TPixolanIO::InjectJpegIPTC(const QString& inputFileName, const QString& outputFileName) {
    return InjectIntoJpegFile(*this, inputFileName, outputFileName, [this](TStream& input, TStream& output) {
        TProgressRec progress = ProgressRecord();
        return InjectIPTC(*this, input, output, progress);
    });
}

bool TPixolanIO::InjectJpegIPTC(const QString& fileName) {
    return InjectJpegIPTC(fileName, fileName);
}

bool TPixolanIO::InjectJpegIPTC(TStream& input, TStream& output) {
    // The version for streams reports to no one but its caller: it starts no operation and leaves
    // the abort flag alone, so only the returned value tells of a failure.
    TProgressRec progress;
    return InjectIPTC(*this, input, output, progress);
}

bool TPixolanIO::InjectJpegEXIF(const QString& inputFileName, const QString& outputFileName) {
    return InjectIntoJpegFile(*this, inputFileName, outputFileName, [&](TStream& input, TStream& output) {
        TProgressRec progress = ProgressRecord();
        return InjectIntoJpeg(*this, input, output, progress, inputFileName);
    });
}

bool TPixolanIO::InjectJpegEXIF(const QString& fileName) {
    return InjectJpegEXIF(fileName, fileName);
}

bool TPixolanIO::InjectJpegEXIF(TStream& input, TStream& output) {
    TProgressRec progress;
    return InjectIntoJpeg(*this, input, output, progress);
}

static bool InjectAllIntoJpeg(TStream& input, TStream& output, TIOParams& written) {
    TIOParams file;
    PeekStream(input, false, [&] { return file.Read(input, ioJPEG); });
    written.EXIF_IsOffMap = !HasSameTags(written, file.EXIF_Block, IsMapPosition);
    written.EXIF_IsOffScale = !HasSameTags(written, file.EXIF_Block, IsMicroscopeScale);
    written.SetXMP_Info(WithAnnouncementsOf(file.XMP_Info(), written.XMP_Info()));
    // The new header will stand before data that were coded in the file's colour space, so it has
    // to announce the same one.
    written.JPEG_ColorSpace = file.JPEG_ColorSpace;
    TSilentProgress progress;
    // This has to follow the changes to `written` above, as the header is written from its
    // markers.
    UpdateJpegMarkers(written);
    TMemoryStream header;
    // Coding a single pixel is a way to get a complete header with all markers.
    // `ReplaceJpegHeader` then joins it to the file's own coded picture, and the pixel itself
    // isn't used.
    TPXBitmap speck(1, 1, px24RGB);
    JpegWriteStream(header, speck, written, progress);
    return !progress.HasFailed && ReplaceJpegHeader(input, output, header.Bytes(), progress);
}

bool InjectAll(TStream& input, TStream& output, TIOFileType fileType, const TIOParams& params) {
    // `InjectFitted` changes the parameters it gets, by repeating texts and perhaps filling
    // `EXIF_Block`. The copy keeps the caller's unchanged.
    TIOParams own;
    own.Assign(params);
    own.TieFramesToFile();
    // With both set to true, the packet and the records come from `params` and not from the file,
    // so the function below needn't look at the second argument.
    return InjectFitted(
        input, fileType, 0, own, {.XMP = true, .IPTC = true}, [&](TIOParams& written, const TBesideEXIF&) {
            if (fileType == ioJPEG)
                return InjectAllIntoJpeg(input, output, written);
            if (fileType == ioWEBP) {
                WebPCopyWithTexts(input, output, written);
                return true;
            }
            // Everything that is neither JPEG nor WebP is handled as HEIF here, so callers may
            // pass no other type. The rest of the input is held in memory as a whole.
            const TMetadataBlocks blocks = MetadataWithoutIptc(written, "RGB ");
            output.WriteBytes(WithHeifMetadata(input.ReadBytes(BytesLeft(input)), blocks.Exif, blocks.Xmp));
            return true;
        });
}

// TIFF

static bool InjectIntoPage(TPixolanIO& io, TStream& input, TStream& output, int page,
                           const QString& inputFileName = {}) {
    TIOParams& params = io.Params();
    const bool isRead = params.FileType != 0, isOfPage = page == params.TIFF_ImageIndex();
    // Texts that were read from one page don't belong to another. If page 2 was read and page 0 is
    // written, its XMP packet and IPTC records stay behind. If nothing was read, the page makes no
    // difference.
    const TBesideEXIF beside = isRead && !isOfPage ? TBesideEXIF() : WhatGoesAlong(params, inputFileName);
    return InjectFitted(input, ioTIFF, page, params, beside,
                        [&](TIOParams& written, const TBesideEXIF& along) {
                            return InjectMetadataIntoTIFF(input, output, written, along, page);
                        });
}

bool TPixolanIO::InjectTIFFEXIF(const QString& inputFileName, const QString& outputFileName, int pageIndex) {
    // Checked first, so that a missing file is refused with a reason before any stream is opened.
    if (!CheckFileExists(inputFileName))
        return RefuseWork(inputFileName + " isn't there");
    return InjectIntoFile(*this, inputFileName, outputFileName, [=, this](TStream& input, TStream& output) {
        return InjectIntoPage(*this, input, output, pageIndex, inputFileName);
    });
}

bool TPixolanIO::InjectTIFFEXIF(const QString& fileName, int pageIndex) {
    return InjectTIFFEXIF(fileName, fileName, pageIndex);
}

bool TPixolanIO::InjectTIFFEXIF(TStream& input, TStream& output, int pageIndex) {
    return InjectIntoPage(*this, input, output, pageIndex);
}

// DICOM

bool TPixolanIO::InjectDICOMTags(const QString& inputFileName, const QString& outputFileName) {
    // An empty file raises an exception instead of returning False, unlike a failed injection. The
    // stream is a temporary and is closed again before the file is opened for the work.
    if (TFileStream(inputFileName, fmOpenRead).Size() == 0)
        throw EPXException(FormatPXError(pxerRead));
    return InjectIntoFile(*this, inputFileName, outputFileName,
                          [this](TStream& input, TStream& output) { return InjectDICOMTags(input, output); });
}

bool TPixolanIO::InjectDICOMTags(const QString& fileName) {
    return InjectDICOMTags(fileName, fileName);
}

bool TPixolanIO::InjectDICOMTags(TStream& input, TStream& output) {
    TIOParams& params = Params();
    // Without DICOM tags among the parameters a null pointer is passed in place of a list.
    return DicomInjectTags(input, params.ContainsInfo().Has(pxrDicomTags) ? &params.DICOM_Tags() : nullptr,
                           output);
}

}
