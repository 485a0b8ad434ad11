// The small formats: PCX and DCX, Targa, portable maps, wireless bitmaps, PostScript.
#include "codecs/rewriting.h"
#include "codecs/simple/pcx.h"
#include "codecs/simple/pnm.h"
#include "codecs/simple/postscript.h"
#include "codecs/simple/tga.h"
#include "codecs/simple/wbmp.h"
#include "foundation/pxsettings.h"
#include "io/doors/door.h"

namespace pixolan {

// For codecs that take nothing but the usual.
static auto Reader(void (*read)(TStream&, TPXBitmap*, TIOParams&, TProgressRec&)) {
    return [read](TCodecLoad& load) { read(load.Stream, load.Bitmap, load.Params, load.Progress); };
}

static auto Writer(void (*write)(TStream&, TPXBitmap&, TIOParams&, TProgressRec&)) {
    return [write](TCodecSave& save) { write(save.Stream, save.Bitmap, save.Params, save.Progress); };
}

// PCX and DCX

static const TCodecFormat PCXFormat = {
    .FileType = ioPCX,
    .Read =
        [](TCodecLoad& load) {
            PcxReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, load.Length);
        },
    .Write = Writer(PcxWriteStream),
    .WrittenFormats = {px1g, px24RGB},
    .HeaderUse = shWhenAsked,
    .HeaderTag = "PCX2",
};
PX_LOAD_METHODS(PCX)
PX_SAVE_METHODS(PCX)

static const TCodecFormat DCXFormat = {
    .FileType = ioDCX,
    .Read = Reader(DcxReadPage),
    .Write = Writer(DcxWritePage),
    .WrittenFormats = {px1g, px24RGB},
};
PX_LOAD_METHODS(DCX)

void TPixolanIO::SaveToFileDCX(const QString& fileName) {
    SaveCodecFile(*this, DCXFormat, fileName);
}

void TPixolanIO::SaveToStreamDCX(TStream& stream) {
    TCodecFormat replacing = DCXFormat;
    replacing.Write = [&stream](TCodecSave& save) {
        stream.SetSize(0);
        stream.SetPosition(0);
        DCXFormat.Write(save);
    };
    SaveCodecStream(*this, replacing, stream);
}

void TPixolanIO::InsertToFileDCX(const QString& fileName) {
    CheckBitmapAvailable(true);
    if (QueuedSave([=, this] { InsertToFileDCX(fileName); }))
        return;
    RunWork(pxftBeforeOther, [&] {
        TPXBitmap& bitmap = *PXBitmap();
        if (PXGlobalSettings().AutoSetBitDepth())
            Params().UpdateBitDepth(bitmap.PixelFormat() == px1g ? px1g : px24RGB, ioDCX);
        if (!RewriteFile(fileName, [&](TStream& source, TStream& target) {
                TMemoryStream container(source.ReadBytes(source.Size()));
                TProgressRec progress = ProgressRecord();
                DcxWritePage(container, bitmap, Params(), progress);
                target.WriteBytes(container.Bytes());
                return !Aborting();
            }))
            SetAborting(true);
    });
}

// Targa

static const TCodecFormat TGAFormat = {
    .FileType = ioTGA,
    .Read =
        [](TCodecLoad& load) {
            TgaReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, &load.AlphaMask);
        },
    .Write =
        [](TCodecSave& save) {
            TPXBitmap& bitmap = save.Bitmap;
            TPXMask alpha;
            if (bitmap.HasAlphaChannel())
                bitmap.FittedAlphaChannel()->CopyToTPXMask(alpha);
            TgaWriteStream(save.Stream, bitmap, save.Params, save.Progress,
                           bitmap.HasAlphaChannel() ? &alpha : nullptr);
        },
    .WrittenFormats = {px1g, px24RGB},
};
PX_LOAD_METHODS(TGA)
PX_SAVE_METHODS(TGA)

// Portable maps: only a file gets samples of 16 bits.

static const TCodecFormat PXMFormat = {
    .FileType = ioPXM,
    .Read = Reader(PxmReadStream),
    .Write = Writer(PxmWriteStream),
    .WrittenFormats = {px1g, px24RGB, px48RGB},
};
PX_LOAD_METHODS(PXM)

void TPixolanIO::SaveToFilePXM(const QString& fileName) {
    SaveCodecFile(*this, PXMFormat, fileName);
}

void TPixolanIO::SaveToStreamPXM(TStream& stream) {
    TCodecFormat narrow = PXMFormat;
    narrow.WrittenFormats = {px1g, px24RGB};
    SaveCodecStream(*this, narrow, stream);
}

// Wireless bitmaps

static const TCodecFormat WBMPFormat = {
    .FileType = ioWBMP,
    .Read = Reader(WbmpReadStream),
    .Write = Writer(WbmpWriteStream),
    .WrittenFormats = {px1g, px24RGB},
    .HasResolution = false,
};
PX_LOAD_METHODS(WBMP)
PX_SAVE_METHODS(WBMP)

// PostScript

static const TCodecFormat PSFormat = {
    .FileType = ioPS,
    .Write = Writer(PsWriteStream),
    .WrittenFormats = {px1g, px24RGB},
};
PX_SAVE_METHODS(PS)

static void RegisterWithStreamSave(const TCodecFormat& format, void (TPixolanIO::*saveToStream)(TStream&)) {
    TPXFormatMethods methods = MethodsThroughFrame(format);
    methods.SaveToStream = saveToStream;
    methods.Codec = &format;
    RegisterFormatMethods(format.FileType, methods);
}

void OpenSimpleDoors() {
    for (const TCodecFormat* format : {&PCXFormat, &TGAFormat, &WBMPFormat, &PSFormat})
        RegisterCodecFormat(*format);
    RegisterWithStreamSave(DCXFormat, &TPixolanIO::SaveToStreamDCX);
    RegisterWithStreamSave(PXMFormat, &TPixolanIO::SaveToStreamPXM);
}

}
