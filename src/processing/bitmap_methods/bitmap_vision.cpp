// TPXBitmap: exchange of images with the vision library.
#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxvision.h"
#include "params/io_params.h"
#include "platform/engines/vision.h"
#include "processing/rows/allocation.h"

namespace pixolan {

namespace {

TVisionLayout VisionLayoutOf(const TPXBitmap& bitmap) {
    const TPXVisionType type = PixelFormatToVisionType(bitmap.PixelFormat());
    return {bitmap.Width(), bitmap.Height(), TVisionDepth(type.Depth), type.Channels};
}

// An empty source leaves the target unallocated, which `AssignPXVisionImage` later detects with
// `IsEmpty`.
void CopyRows(const TPXVisionImage& source, TPXBitmap& target) {
    const TVisionLayout layout = source.Layout();
    const TPXPixelFormat format = VisionTypeToPixelFormat({layout.Depth, layout.Channels});
    if (format == pxNull)
        throw EPXException(FormatPXError(pxerUnsupportedPixelFormat));
    if (layout.Width < 1 || layout.Height < 1)
        return;
    AllocateBitmap(target, layout.Width, layout.Height, format);
    // The two sides may pad their rows differently, so the shorter length limits the copy.
    for (int y = 0; y < layout.Height; ++y)
        std::copy_n(source.Row(y), std::min(source.RowLen(), target.RowLen()), target.Scanline(y));
}

}

std::shared_ptr<TPXVisionImage> TPXBitmap::GetPXVisionImage(bool clone) {
    PXVisionAvailable(false, true);
    IVisionEngine& engine = Engine<IVisionEngine>();
    if (IsEmpty())
        return nullptr;
    // A clone gets its own rows and leaves this bitmap as it is. Without `clone` the image lies
    // over this bitmap's memory, so it must not be used after those pixels are freed.
    if (clone) {
        auto image = engine.CreateImage(VisionLayoutOf(*this));
        for (int y = 0; y < Height(); ++y)
            std::copy_n(Scanline(y), image->RowLen(), image->Row(y));
        return image;
    }

    // Sharing converts this bitmap itself: palette indexes become RGB values, and the top row
    // comes first.
    if (PixelFormat() == px8p)
        SetPixelFormat(px24RGB);
    SetOrigin(pxboTOPLEFT);
    // The engine gets one start address and one row length, which can't describe scattered rows.
    if (!Memory())
        throw EPXException("The pixels of this image do not lie in one block");
    fFull = false; // the library may write to them
    auto image = engine.CreateImageOver(VisionLayoutOf(*this), Memory(), RowLen());
    image->Resolution = ParamsEnabled() ? Params().DpiX() : fOwner ? fOwner->ImageDpi() : 0;
    return image;
}

// The source may use the memory of this bitmap's own rows, so they are freed last.
void TPXBitmap::AssignPXVisionImage(const TPXVisionImage& source) {
    // Everything is copied into locals first, so an unsupported format throws while this bitmap
    // still has its old pixels.
    TPXBitmap pixels;
    pixels.fMinFileSize = fMinFileSize;
    CopyRows(source, pixels);
    std::unique_ptr<TPXBitmap> alpha;
    if (source.AlphaChannel && !fIsAlpha) {
        alpha = CreateAsAlphaChannel(0, 0);
        CopyRows(*source.AlphaChannel, *alpha);
    }

    // A bitmap that encapsulates a `TBitmap` is not freed before it takes new pixels, but an empty
    // source frees it too.
    if (pixels.IsEmpty() || !fEncapsulatedFromTBitmap)
        FreeImage();
    if (!fEncapsulatedFromTBitmap)
        fBitAlignment = pixels.fBitAlignment;
    if (!pixels.IsEmpty()) {
        TakePixels(pixels);
        fAlphaChannel = std::move(alpha);
    }
    if (fAlphaChannel)
        SyncAlphaChannel();
    Changed();
    UpdateOwner(pxurImageEdited);
}

}
