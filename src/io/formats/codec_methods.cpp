// Creates the methods of codecs and plug-ins from the common frame.
#include "io/component/codec_frame.h"
#include "io/formats/file_formats.h"
#include "io/formats/format_methods.h"
#include "params/io_params.h"

namespace pixolan {

// Wraps the read and write functions of a codec into methods for files and streams, which run
// through the common frame. Built-in codecs are wrapped once and registered, while those of
// plug-ins are wrapped at each request from their entry in the list of formats. Lookups consult
// that list first and use the registered methods for internal formats. The methods hold copies of
// the codec, and a missing read or write function leaves the matching methods empty.
TPXFormatMethods MethodsThroughFrame(const TCodecFormat& format) {
    TPXFormatMethods methods;
    if (format.Read) {
        methods.LoadFromFile = [format](TPixolanIO& io, const QString& fileName, TSize) {
            // No value counts as success, like 0. Only a negative result gives false.
            return LoadCodecFile(io, format, fileName).value_or(0) >= 0;
        };
        methods.LoadFromStream = [format](TPixolanIO& io, TStream& stream, TSize) {
            return LoadCodecStream(io, format, stream).value_or(0) >= 0;
        };
    }
    if (format.Write) {
        methods.SaveToFile = [format](TPixolanIO& io, const QString& fileName) {
            SaveCodecFile(io, format, fileName);
        };
        methods.SaveToStream = [format](TPixolanIO& io, TStream& stream) {
            SaveCodecStream(io, format, stream);
        };
    }
    return methods;
}

void RegisterCodecFormat(const TCodecFormat& format) {
    TPXFormatMethods methods = MethodsThroughFrame(format);
    // Keeps the address, not a copy, so the format must live as long as its registration.
    methods.Codec = &format;
    RegisterFormatMethods(format.FileType, methods);
}

static TCodecFormat PlugInCodec(const TPXFileFormatInfo& info) {
    TCodecFormat format{.FileType = info.FileType};
    // Copies the function, so that the codec doesn't depend on the entry in the list.
    if (info.ReadFunction)
        format.Read = [read = info.ReadFunction](TCodecLoad& load) {
            read(load.Stream, load.Bitmap, load.Params, load.Progress);
        };
    if (info.WriteFunction)
        format.Write = [write = info.WriteFunction, type = info.FileType](TCodecSave& save) {
            // A plug-in may use one function for several types.
            save.Params.FileType = type;
            write(save.Stream, save.Bitmap, save.Params, save.Progress);
        };
    return format;
}

std::optional<TCodecFormat> FindCodecFormat(TIOFileType fileType) {
    const TPXFileFormatInfo* info = GetFileFormatInfoByType(fileType);
    if (info && !info->InternalFormat)
        return PlugInCodec(*info);
    // Formats registered without a codec have methods but give no result here.
    const TPXFormatMethods* methods = FindFormatMethods(fileType);
    return methods && methods->Codec ? std::optional(*methods->Codec) : std::nullopt;
}

TPXFormatMethods MethodsOf(TIOFileType fileType) {
    const TIOFileType served = ServingType(fileType);
    const TPXFileFormatInfo* info = GetFileFormatInfoByType(fileType);
    // A plug-in's type that is served by another one skips this and gets the methods of that type.
    if (info && !info->InternalFormat && served == fileType)
        return MethodsThroughFrame(PlugInCodec(*info));
    const bool isPlugInPDF = fileType == ioPlugInPDF || fileType == ioPlugInPDFReader;
    const TPXFormatMethods* methods = FindFormatMethods(isPlugInPDF ? ioPDF : served);
    // Registered methods alone aren't enough: the type must also be listed or served in another
    // row, or else all methods are empty.
    return methods && (info || IsServedInAnotherRow(fileType)) ? *methods : TPXFormatMethods();
}

}
