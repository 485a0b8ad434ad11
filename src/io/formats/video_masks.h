// Films aren't in the registry of formats. They are only recognised by their names.
#pragma once

#include "foundation/definitions/file_types.h"
#include "foundation/desktop/file_names.h"

namespace pixolan {

inline constexpr char AVIMasks[] = "*.AVI";
// Phones and cameras write MOV, 3GP and MTS files, browsers and screen recorders WebM and FLV files.
inline constexpr char MPEGMasks[] = "*.MPEG;*.MPG;*.MPE;*.M2V;*.MP4;*.M4V;*.MKV;*.MOV;*.QT;"
                                    "*.3GP;*.3GPP;*.3G2;*.WEBM;*.MTS;*.M2TS;*.M2T;*.MOD;"
                                    "*.VOB;*.LRV;*.FLV;*.F4V;*.OGV;*.OGM;*.DIVX";
inline constexpr char WMVMasks[] = "*.ASF;*.WMV";
// Neither folders nor dialogs list these films. Files named TS may also be translations or TypeScript
// sources. Of the other films, at most the first picture can be read, but every program would take a picture
// with such a name for a film.
inline constexpr char UnlistedFilmMasks[] = "*.TS;*.MJPG;*.MJPEG;"
                                            "*.MXF;*.GXF;*.DV;*.HEVC;*.H265;*.H264;*.AVC;*.IVF;*.OBU;*.Y4M;"
                                            "*.M1V;*.M2P;*.MPV;*.M4S;*.TP;*.TRP;*.TOD;*.VRO;*.EVO;*.WTV;"
                                            "*.DVR-MS;*.RM;*.RMVB;*.NUT;*.INSV;*.AMV;*.NSV;*.BRAW;*.R3D";

inline QString VideoMasks() {
    return QStringList{QLatin1String(AVIMasks), QLatin1String(MPEGMasks), QLatin1String(WMVMasks)}.join(u';');
}

// Returns ioMPEG, ioWMV or 0. The extension includes its dot.
inline TIOFileType MediaTypeOfExtension(const QString& extension) {
    const auto matches = [&](const char* masks) { return ExtMatchesMask(extension, QLatin1String(masks)); };
    return matches(MPEGMasks) || matches(UnlistedFilmMasks) ? ioMPEG : matches(WMVMasks) ? ioWMV : 0;
}

inline TIOFileType MediaTypeOfFileName(const QString& fileName) {
    return MediaTypeOfExtension(GetFileExtLower(fileName, true));
}

inline bool IsFilmName(const QString& fileName) {
    return MediaTypeOfFileName(fileName) != 0 || FileNameMatchesExtMask(fileName, QLatin1String(AVIMasks));
}

}
