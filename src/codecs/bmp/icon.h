// Windows icons and cursors.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include <QByteArray>
#include <QString>

#include "platform/geometry.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXMask;
class TStream;
struct TProgressRec;

bool IsICOStream(TStream& stream);
bool IsCURStream(TStream& stream);
int GetICOImageCount(TStream& stream);
int GetCURImageCount(TStream& stream); // -1 when the stream is no cursor

// Read the image that ICO_ImageIndex and CUR_ImageIndex name.
void IcoReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   std::unique_ptr<TPXMask>* alphaMask = nullptr);
void CurReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   std::unique_ptr<TPXMask>* alphaMask = nullptr);

// Loads the icon that the desktop shows for a file. Returns false when there is none.
bool LoadShellIconToBitmap(const QString& fileName, TPXBitmap& bitmap);

// Whether the image has to be written with 32 bits a pixel. Otherwise a mask tells which pixels are clear. It
// would turn everything that isn't quite opaque into holes, and Qt ignores it in images with 24 bits.
bool NeedsIconWithAlpha(const TPXBitmap& image, const TIOParams& params);

// Writes the bitmap once for each size, with the colour depth of the same index.
void IcoWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, std::span<const int> bitCounts,
                    std::span<const TSize> sizes, TProgressRec& progress);

// Scales down a picture that is larger than an icon can be.
void FitToIcon(TPXBitmap& image);

// Returns the bytes of an image in an icon file. Returns none when the file ends before them.
QByteArrayView StoredIconImage(const QByteArray& file, int index);

struct TIconImage {
    TPXBitmap* Bitmap = nullptr;
    TIOParams* Params = nullptr;
    // The image is copied from this icon file, if there is one. Images that share their bytes there also
    // share them in the new file.
    std::shared_ptr<const QByteArray> File = {};
    int Index = 0;
};
void IcoWriteMultiStream(TStream& stream, const std::vector<TIconImage>& images, TProgressRec& progress);

}
