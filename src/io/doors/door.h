// A format's door into the IO component is a file in this folder. Like dicom_door.cpp, it contains
//
//   static const TCodecFormat DICOMFormat = {.FileType = ioDICOM, .Read = ..., .Write = ...};
//   PX_LOAD_METHODS(DICOM)
//   PX_SAVE_METHODS(DICOM)
//   void OpenDICOMDoor() { RegisterCodecFormat(DICOMFormat); }
//
// and `RegisterCodecFormats` calls the last function. The methods, such as `LoadFromFileDICOM`, are declared
// in io/pixolanio.h. The frame in codec_frame.h takes care of queueing, notices, stream headers, the safe
// replacement of files, and reading parameters without the picture.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "io/component/codec_frame.h"
#include "io/formats/format_methods.h"
#include "io/pixolanio.h"

namespace pixolan {

void OpenCameraRawDoor();
void OpenDICOMDoor();
void OpenJpeg2000Doors();
void OpenTIFFDoor();
void OpenWICDoors();
void OpenMetafileDoor();
void OpenSVGDoor();
void OpenWebPDoor();
void OpenMagickDoor();
void OpenPSDDoor();
void OpenRawPixelsDoor();
void OpenSimpleDoors();

// Such loads are never queued.
bool KeepsAllGIFFrames(TPixolanIO& io);

}

#define PX_LOAD_METHODS(Name)                                                                                \
    bool TPixolanIO::LoadFromFile##Name(const QString& fileName) {                                           \
        return LoadCodecFile(*this, Name##Format, fileName).value_or(0) >= 0;                                \
    }                                                                                                        \
    bool TPixolanIO::LoadFromStream##Name(TStream& stream) {                                                 \
        return LoadCodecStream(*this, Name##Format, stream).value_or(0) >= 0;                                \
    }

// For methods that return the number of pages
#define PX_COUNTING_LOAD_METHODS(Name)                                                                       \
    int TPixolanIO::LoadFromFile##Name(const QString& fileName) {                                            \
        return LoadCodecFile(*this, Name##Format, fileName).value_or(-1);                                    \
    }                                                                                                        \
    int TPixolanIO::LoadFromStream##Name(TStream& stream) {                                                  \
        return LoadCodecStream(*this, Name##Format, stream).value_or(-1);                                    \
    }

#define PX_SAVE_METHODS(Name)                                                                                \
    void TPixolanIO::SaveToFile##Name(const QString& fileName) {                                             \
        SaveCodecFile(*this, Name##Format, fileName);                                                        \
    }                                                                                                        \
    void TPixolanIO::SaveToStream##Name(TStream& stream) {                                                   \
        SaveCodecStream(*this, Name##Format, stream);                                                        \
    }
