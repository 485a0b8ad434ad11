// What a file has left in the parameters must not spoil the picture after it.
#include "params/io_params.h"

namespace pixolan {

// Readers report in them what writers then obey.
auto TIOParams::ColorSpaces() {
    return std::tie(JPEG_ColorSpace, J2000_ColorSpace, TIFF_PhotometInterpret, TIFF_JPEGColorSpace,
                    TGA_GrayLevel);
}

void TIOParams::ForgetLastFile(const QString& nextFileName) {
    ResetInfo({});
    DICOM_ContainsImage = true;
    if (fIndexedFile && (nextFileName.isEmpty() || nextFileName != *fIndexedFile))
        SetImageIndex(0);
    // One that differs from what the reader left has been set by the caller since.
    auto restore = [](auto& value, auto before, auto after) {
        if (value == after)
            value = before;
    };
    [&]<size_t... I>(std::index_sequence<I...>) {
        (restore(std::get<I>(ColorSpaces()), std::get<I>(fColorSpacesBeforeRead),
                 std::get<I>(fColorSpacesAfterRead)),
         ...);
    }
    (std::make_index_sequence<std::tuple_size_v<TColorSpaces>>());
    fColorSpacesBeforeRead = fColorSpacesAfterRead = ColorSpaces();
}

void TIOParams::ReadFrom(const QString& fileName, TIOFileType fileType, const std::function<void()>& read) {
    ForgetLastFile(fileName);
    const std::optional<QString> indexedFile = fIndexedFile;
    Filename = fileName;
    FileType = fileType;
    read();
    // Readers set these for their own ends.
    fIndexedFile = indexedFile;
    Filename = fileName;
    // That one stands for many, and its reader says which it was.
    if (fileType != ioOtherWIC)
        FileType = fileType;
    fColorSpacesAfterRead = ColorSpaces();
}

}
