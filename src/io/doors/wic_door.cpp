// The formats of the system's codecs. A format that only the library supports has a door of its own.
#include "codecs/guard.h"
#include "codecs/system/shared_codecs.h"
#include "codecs/system/wic_formats.h"
#include "io/doors/door.h"
#include "io/doors/jpeg_metadata.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "params/format_table.h"

namespace pixolan {

// True for formats of the system's codecs and for those shared with the library; ReadOther leaves
// these to the system's reader.
static bool IsWICType(TIOFileType fileType) {
    return FormatRow(fileType).Is(ftSystemCodec) || IsSharedCodec(fileType);
}

// The settings can assign any extension to this type.
static void ReadOther(TCodecLoad& load) {
    const TIOFileType found = DetectStreamFormat(load.Stream);
    const std::optional<TCodecFormat> own = IsWICType(found) ? std::nullopt : FindCodecFormat(found);
    if (own && own->Read) {
        // The type must be set before the call, so that the reader finds the detected format in
        // the parameters and not the one assigned to the extension.
        load.Params.FileType = found;
        own->Read(load);
    } else {
        // A shared codec is read under its detected type, anything else as ioOtherWIC. This is
        // also the way out for a detected format that has no reader of its own.
        WicReadStream(load.Stream, IsSharedCodec(found) ? found : ioOtherWIC, load.Bitmap, load.Params,
                      load.Progress);
    }
}

// Builds a format whose callbacks hold copies of `fileType` and `coding`, so they stay valid after
// this function returns. Without a bitmap, only the parameters are wanted and the type is passed
// as 0.
static TCodecFormat FormatOf(TIOFileType fileType, THEIFCoding coding = hcHEVC) {
    return {
        .FileType = fileType,
        .Read =
            [=](TCodecLoad& load) {
                // The parameters can be read whatever extension the file has.
                WicReadStream(load.Stream, load.Bitmap ? fileType : 0, load.Bitmap, load.Params,
                              load.Progress);
            },
        .Write =
            [=](TCodecSave& save) {
                // For JPEG the markers are brought up to date first, under the guard of RunCodec.
                // If that fails, nothing is written; other types skip this step.
                if (fileType != ioJPEG || RunCodec(save.Progress, [&] { UpdateJpegMarkers(save.Params); }))
                    WicWriteStream(save.Stream, fileType, save.Bitmap, save.Params, save.Progress, coding);
            },
        .HeaderUse = fileType == ioJPEG ? shReadAlways : shNone,
        .HeaderTag = "JFIF",
    };
}

static const TCodecFormat HDPFormat = FormatOf(ioHDP), DDSFormat = FormatOf(ioDDS),
                          HEIFFormat = FormatOf(ioHEIF);
// Has no Write on purpose of the checks elsewhere: FormatToSave then builds a system format, and
// OpenWICDoors clears the listed write function.
static const TCodecFormat OtherFormat = {.FileType = ioOtherWIC, .Read = ReadOther};

static TCodecFormat FormatToLoad(TIOFileType fileType) {
    if (IsSharedCodec(fileType))
        return FormatOf(fileType);
    // A type without a registered reader falls back to OtherFormat, which goes by the content of
    // the stream instead of the type asked for.
    const std::optional<TCodecFormat> format = FindCodecFormat(fileType);
    return format && format->Read ? *format : OtherFormat;
}

// A format that the library can't write fails in the system's writer.
static TCodecFormat FormatToSave(TIOFileType fileType) {
    const std::optional<TCodecFormat> format = FindCodecFormat(fileType);
    // A registered writer is used only if the type has no shared writer; otherwise the system's
    // writer gets the file.
    return format && format->Write && !HasSharedWriter(fileType) ? *format : FormatOf(fileType);
}

bool TPixolanIO::LoadFromFileWIC(const QString& fileName, TIOFileType fileFormat) {
    return LoadCodecFile(*this, FormatToLoad(fileFormat), fileName).value_or(0) >= 0;
}

bool TPixolanIO::LoadFromStreamWIC(TStream& stream, TIOFileType fileFormat) {
    return LoadCodecStream(*this, FormatToLoad(fileFormat), stream).value_or(0) >= 0;
}

void TPixolanIO::SaveToFileWIC(const QString& fileName, TIOFileType fileFormat) {
    // The general type says nothing about how to write, so the name decides. From here on
    // `fileFormat` may be any type that the extension stands for.
    if (fileFormat == ioOtherWIC)
        fileFormat = GetBuiltinFileTypeByExtension(fileName, elWithRegistry | elWithoutWICList);
    // The coding of a HEIF file depends on its name, so a format is built for this one call. The
    // registered HEIFFormat has the default coding, hcHEVC.
    if (fileFormat == ioHEIF || fileFormat == ioPlugInHEIF)
        SaveCodecFile(*this, FormatOf(ioHEIF, HEIFCodingOfName(fileName)), fileName);
    else
        SaveCodecFile(*this, FormatToSave(fileFormat), fileName);
}

void TPixolanIO::SaveToStreamWIC(TStream& stream, TIOFileType fileFormat) {
    // A stream has no name to go by: ioHEIF gets the default coding, and ioOtherWIC is not
    // resolved to another type.
    SaveCodecStream(*this, FormatToSave(fileFormat), stream);
}

PX_LOAD_METHODS(HDP)
PX_SAVE_METHODS(HDP)

void OpenWICDoors() {
    for (const TCodecFormat* format : {&HDPFormat, &DDSFormat, &HEIFFormat, &OtherFormat}) {
        RegisterCodecFormat(*format);
        // This is a copy, so the change below takes effect only when the methods are registered
        // again. The lookup is dereferenced unchecked: the type must have its methods by now.
        TPXFormatMethods methods = *FindFormatMethods(format->FileType);
        // The name of the file influences how it is written.
        methods.SaveToFile = [fileType = format->FileType](TPixolanIO& io, const QString& fileName) {
            io.SaveToFileWIC(fileName, fileType);
        };
        RegisterFormatMethods(format->FileType, methods);
        // A reference to the listed entry, unlike the copy above, so these assignments change the
        // list directly.
        TPXFileFormatInfo& listed = *GetFileFormatInfoByType(format->FileType);
        listed.CountFunction = GetWICFrameCount;
        if (!format->Write)
            listed.WriteFunction = nullptr;
    }
}

}
