// The wildcard masks of file dialogs
#include "foundation/pxsettings.h"
#include "io/formats/file_formats.h"
#include "io/formats/video_masks.h"
#include "platform/desktop/dialog_filter.h"

namespace pixolan {

QString GetFileFormatExtensionMasks(TIOFileType fileType) {
    // Videos have fixed masks, as the registry has no rows from which to derive them.
    switch (fileType) {
    case ioAVI:
        return AVIMasks;
    case ioWMV:
        return WMVMasks;
    case ioMPEG:
        return MPEGMasks;
    }
    // Extensions "TIF;TIFF" become "*.tif;*.tiff". A type that isn't registered has a count of 0
    // and gives an empty text.
    QStringList masks;
    for (int i = 0; i < GetFileFormatExtensionCount(fileType); ++i)
        masks << "*." + GetFileFormatExtension(fileType, i).toLower();
    return masks.join(';');
}

QString GetFileFormatMasks(bool forRead, bool forWrite, bool includeVideo) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    QStringList masks;
    for (int i = 0; i < settings.FileFormatCount(); ++i) {
        const TPXFileFormatInfo& format = *settings.GetFileFormat(i);
        // With both `forRead` and `forWrite`, a format qualifies when it can do either of the two.
        if (!format.Extensions.isEmpty() &&
            ((forWrite && format.WriteFunction) || (forRead && format.ReadFunction)))
            masks << GetFileFormatExtensionMasks(format.FileType);
    }
    // Without reading, AVI is the only video type included.
    if (includeVideo)
        masks << (forRead ? VideoMasks() : AVIMasks);
    return masks.join(';');
}

int FindFilterIndexOfFileType(const QString& filter, TIOFileType fileType, bool ownEntry) {
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(fileType);
    // The entry is searched by the preferred extension alone, so "TIF;TIFF" is looked up as
    // ".tif".
    const QString extension = format ? format->SuitableExtension() : QString();
    return extension.isEmpty() ? 0 : FindFilterIndexOfExt(filter, "." + extension, ownEntry);
}

}
