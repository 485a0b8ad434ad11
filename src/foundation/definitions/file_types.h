// The identifiers of file formats.
#pragma once

#include <cstdint>

namespace pixolan {

// Identifies a file format in the registry, the parameters and the layers file. 0 means unknown, or "detect
// it"; formats that are registered at run time begin at 4096.
using TIOFileType = int32_t;

inline constexpr TIOFileType ioTIFF = 1;
inline constexpr TIOFileType ioGIF = 2;
inline constexpr TIOFileType ioJPEG = 3;
inline constexpr TIOFileType ioPCX = 4;
inline constexpr TIOFileType ioBMP = 5;
inline constexpr TIOFileType ioICO = 6;
inline constexpr TIOFileType ioCUR = 7;
inline constexpr TIOFileType ioPNG = 8;
inline constexpr TIOFileType ioWMF = 9;
inline constexpr TIOFileType ioEMF = 10;
inline constexpr TIOFileType ioTGA = 11;
inline constexpr TIOFileType ioPXM = 12; // portable bitmap, graymap and pixmap
inline constexpr TIOFileType ioJP2 = 13;
inline constexpr TIOFileType ioJ2K = 14; // JPEG 2000 code stream without the file boxes
inline constexpr TIOFileType ioAVI = 15;
inline constexpr TIOFileType ioWBMP = 16;
inline constexpr TIOFileType ioPS = 17;
inline constexpr TIOFileType ioPDF = 18;
inline constexpr TIOFileType ioDCX = 19;
inline constexpr TIOFileType ioRAW = 20;    // camera RAW
inline constexpr TIOFileType ioBMPRAW = 21; // pixels without any header
inline constexpr TIOFileType ioWMV = 22;
inline constexpr TIOFileType ioMPEG = 23; // MPEG and other video containers
inline constexpr TIOFileType ioPSD = 24;
inline constexpr TIOFileType ioPXV = 25; // vector objects
inline constexpr TIOFileType ioPXN = 26; // the library's layers file
inline constexpr TIOFileType ioALL = 27; // layers and vector objects
inline constexpr TIOFileType ioDICOM = 28;
inline constexpr TIOFileType ioHDP = 29;
inline constexpr TIOFileType ioSVG = 31;
inline constexpr TIOFileType ioDDS = 32;
inline constexpr TIOFileType ioHEIF = 33;
inline constexpr TIOFileType ioWEBP = 34;
inline constexpr TIOFileType ioOtherWIC = 99; // whatever else the system's decoders read

// Formats that plug-ins register.
inline constexpr TIOFileType ioPlugInPDF = 8196;
inline constexpr TIOFileType ioPlugInWebP = 8202;
inline constexpr TIOFileType ioPlugInArchive = 8292;
inline constexpr TIOFileType ioPlugInPDFReader = 9222;

}
