// Films aren't in the registry of formats. They are only recognised by their names.
#pragma once

#include "foundation/definitions/file_types.h"
#include "foundation/desktop/file_names.h"

namespace pixolan {

inline constexpr char AVIMasks[] = "*.AVI";
inline constexpr char MPEGMasks[] = "*.MPEG;*.MPG;*.MP4;*.MKV";
inline constexpr char WMVMasks[] = "*.WMV";

inline QString VideoMasks() {
    return QStringList{QLatin1String(AVIMasks), QLatin1String(MPEGMasks), QLatin1String(WMVMasks)}.join(u';');
}

// Returns ioMPEG, ioWMV or 0. The extension includes its dot.
inline TIOFileType MediaTypeOfExtension(const QString& extension) {
    return ExtMatchesMask(extension, QLatin1String(MPEGMasks))  ? ioMPEG
           : ExtMatchesMask(extension, QLatin1String(WMVMasks)) ? ioWMV
                                                                : 0;
}

inline TIOFileType MediaTypeOfFileName(const QString& fileName) {
    return MediaTypeOfExtension(GetFileExtLower(fileName, true));
}

}
