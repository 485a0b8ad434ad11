// The small formats: PCX and DCX, Targa, portable maps, wireless bitmaps, PostScript.
#include "codecs/rewriting.h"
#include "codecs/simple/pcx.h"
#include "codecs/simple/pnm.h"
#include "codecs/simple/postscript.h"
#include "codecs/simple/tga.h"
#include "codecs/simple/wbmp.h"
#include "io/doors/door.h"
#include "io/picture/written_picture.h"

namespace pixolan {

// For codecs that only take the usual arguments
static auto Reader(void (*read)(TStream&, TPXBitmap*, TIOParams&, TProgressRec&)) {
    // Holds a copy of the function pointer, so the result can outlive this call. The length and
    // the alpha mask are not passed on, which is why PCX and Targa have readers of their own.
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
    .HeaderUse = shWhenAsked,
    .HeaderTag = "PCX2",
};
PX_LOAD_METHODS(PCX)
PX_SAVE_METHODS(PCX)

static const TCodecFormat DCXFormat = {
    .FileType = ioDCX,
    .Read = Reader(DcxReadPage),
    .Write = Writer(DcxWritePage),
};
// Only the load methods come from the macro. The saves are written out below, because DcxWritePage
// adds a page to what its stream already holds.
PX_LOAD_METHODS(DCX)

void TPixolanIO::SaveToFileDCX(const QString& fileName) {
    SaveCodecFile(*this, DCXFormat, fileName);
}

void TPixolanIO::SaveToStreamDCX(TStream& stream) {
    TCodecFormat replacing = DCXFormat;
    // Empties the stream first, or the picture would become a further page: a stream with 3 pages
    // would end up with 4 instead of 1. This happens in the writer, so the old pages stay until
    // the codec frame gets to writing.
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
        TWrittenPicture picture(*PXBitmap(), Params(), ioDCX);
        SetAborting(!RewriteFile(fileName, [&](TStream& source, TStream& target) {
            // The new page is added to a copy of the whole file in memory, and the target then
            // receives the result in one piece. Returning false after an abort makes the rewrite
            // fail.
            TMemoryStream container(source.ReadBytes(source.Size()));
            TProgressRec progress = ProgressRecord();
            DcxWritePage(container, picture.Bitmap(), picture.Params(), progress);
            target.WriteBytes(container.Bytes());
            return !Aborting();
        }));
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
            const std::shared_ptr<const TPXBitmap> channel = save.Bitmap.FittedAlphaChannel();
            TPXMask alpha;
            if (channel)
                channel->CopyToTPXMask(alpha);
            // A mask that is full everywhere marks nothing as transparent, so it is left out as if
            // there were no channel.
            const bool isTransparent = channel && !alpha.SyncFull();
            TgaWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress,
                           isTransparent ? &alpha : nullptr);
        },
};
PX_LOAD_METHODS(TGA)
PX_SAVE_METHODS(TGA)

// Portable maps

static const TCodecFormat PXMFormat = {
    .FileType = ioPXM,
    .Read = Reader(PxmReadStream),
    .Write = Writer(PxmWriteStream),
};
PX_LOAD_METHODS(PXM)
PX_SAVE_METHODS(PXM)

// Wireless bitmaps

static const TCodecFormat WBMPFormat = {
    .FileType = ioWBMP,
    .Read = Reader(WbmpReadStream),
    .Write = Writer(WbmpWriteStream),
    .HasResolution = false,
};
PX_LOAD_METHODS(WBMP)
PX_SAVE_METHODS(WBMP)

// PostScript

static const TCodecFormat PSFormat = {
    .FileType = ioPS,
    .Write = Writer(PsWriteStream),
};
// PSFormat has no reader, so there are only save methods.
PX_SAVE_METHODS(PS)

void OpenSimpleDoors() {
    for (const TCodecFormat* format :
         {&PCXFormat, &DCXFormat, &TGAFormat, &PXMFormat, &WBMPFormat, &PSFormat})
        RegisterCodecFormat(*format);
    // Must follow the loop, which creates the entry that is copied here. The registered stream
    // save would add a page to the stream, so it is replaced by the method that empties it first.
    // The other DCX methods stay as they are.
    TPXFormatMethods dcx = *FindFormatMethods(ioDCX);
    dcx.SaveToStream = &TPixolanIO::SaveToStreamDCX;
    RegisterFormatMethods(ioDCX, dcx);
}

}
