/*
 * Keeps the bytes of an icon file in memory and reads single images from them, either the
 * parameters alone or the pixels as well. IconPagesOf loads the file once. The TStoredIcon that
 * its function returns for an image shares those bytes, so the picture can be decoded later
 * without opening the file again.
 */
#include "io/multi/stored_icon.h"

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/icon.h"
#include "foundation/tasks/progress.h"
#include "io/pxmio.h"
#include "params/io_params.h"
#include "platform/files/streams.h"

namespace pixolan {

// Without a bitmap, only reads the parameters. Returns False for a damaged image.
static bool ReadIcon(const TStoredIcon& icon, TPXBitmap* bitmap, TIOParams& params) {
    TSilentProgress progress;
    TMemoryStream file(*icon.File);
    std::unique_ptr<TPXMask> alphaMask;
    params.SetImageIndex(icon.Index);
    params.NativePixelFormat = icon.NativePixelFormat;
    IcoReadStream(file, bitmap, params, progress, &alphaMask);
    if (alphaMask && !bitmap->IsEmpty())
        bitmap->AlphaChannel()->CopyFromTPXMask(alphaMask.get());
    return !progress.HasFailed;
}

std::unique_ptr<TPXBitmap> TStoredIcon::operator()(TIOParams& read) const {
    auto bitmap = std::make_unique<TPXBitmap>();
    // An image that is read without a failure but has no pixels also gives null.
    return ReadIcon(*this, bitmap.get(), read) && !bitmap->IsEmpty() ? std::move(bitmap) : nullptr;
}

bool TStoredIcon::IsMeantBy(const TIOParams& params) const {
    TIOParams read;
    return !params.IsDepthSetByCaller() && !StoredIconImage(*File, Index).isEmpty() &&
           ReadIcon(*this, nullptr, read) && read.DpiX() == params.DpiX() && read.DpiY() == params.DpiY();
}

TPXPagesOfFile IconPagesOf(TPixolanMIO& io, const QString& fileName) {
    TFileStream stream(fileName, fmOpenRead);
    const auto file = std::make_shared<const QByteArray>(stream.ReadBytes(stream.Size()));
    // The pixel format is copied here, so the function doesn't need `io` once this call has ended.
    return [=, native = io.NativePixelFormat](TIOParams& image) {
        const TStoredIcon icon{file, image.ImageIndex(), native};
        return ReadIcon(icon, nullptr, image) ? icon : TPXPictureMaker();
    };
}

}
