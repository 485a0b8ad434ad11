// Replaces the component's picture. The new one is read into a bitmap of its own, and put in only if the load
// has succeeded.
#include <algorithm>
#include <optional>

#include <QFileInfo>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/failure_reasons.h"
#include "codecs/guard.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/tasks/progress.h"
#include "io/background/hand_over.h"
#include "io/component/operation.h"
#include "io/editing/fineness.h"
#include "io/formats/detection.h"
#include "io/picture/inks_of_file.h"
#include "io/picture/picture_facts.h"
#include "io/picture/picture_metadata.h"
#include "io/pixolanio.h"
#include "params/format_table.h"

namespace pixolan {

// A TBitmap can't hold the deeper pixel formats.
static bool FitsSurface(TPXPixelFormat format) {
    return TPXPixelFormats{px1g, px8p, px8g, px24RGB, px32RGB}.Has(format);
}

// The bitmap keeps its kind of storage and its layout. Everything that describes the pixels, or how they are
// shown, comes from the picture.
void TPixolanIO::TakeOver(TPXBitmap& picture, bool asDocument) {
    const TControlScope taking = Temporarily(fTakingOver, true);
    const bool modified = picture.Modified(); // before it is taken apart
    // An open document would hide the picture behind its pages.
    TPXAttachedPdfViewer* document = fPixolanView ? fPixolanView->AttachedPdfViewer() : nullptr;
    if (document)
        document->Close();
    if (fPixolanView)
        asDocument || document ? fPixolanView->BeginDocument() : fPixolanView->BeginPicture();
    TPXBitmap& bitmap = *fPXBitmap;
    if (IPXEffectsChain* chain = bitmap.EnabledEffectsChain())
        chain->Reset(true);
    if (bitmap.EncapsulatedFromTBitmap() && !FitsSurface(picture.PixelFormat()))
        picture.SetPixelFormat(picture.PixelFormat() == px16g ? px8g : px24RGB);
    if (bitmap.Location() != pxTBitmap) {
        picture.SetOrigin(bitmap.Origin());
        picture.SetBitAlignment(bitmap.BitAlignment());
    }
    std::unique_ptr<TPXBitmap> alpha = picture.DetachAlphaChannel();
    const TPXAlphaLocation alphaLocation = picture.AlphaLocation();
    const bool isCallersMemory = bitmap.EncapsulatedFromMemory() && picture.PixelFormat() != px8p &&
                                 bitmap.IsSize(picture.Width(), picture.Height(), picture.PixelFormat());
    bitmap.ReplaceAlphaChannel(nullptr);
    if (isCallersMemory)
        picture.CopyRectTo(bitmap, 0, 0, 0, 0, picture.Width(), picture.Height());
    else
        bitmap.TakePixels(picture);
    bitmap.SetAlphaLocation(alphaLocation);
    bitmap.SetPaletteUsed(picture.PaletteUsed());
    bitmap.SwapSettings(picture);
    bitmap.SetTurns({});
    if (picture.ColorProfileOpt() || bitmap.ColorProfileOpt())
        bitmap.ColorProfile().Assign(picture.ColorProfile());
    bitmap.ReplaceAlphaChannel(fBitmap ? nullptr : std::move(alpha));
    SetLoadedModified(modified);
}

// Called on the GUI thread. Returns null when the view has no layers below the one that files are read into.
std::shared_ptr<const TPXICC> TPixolanIO::ProfileBelow() const {
    const TPXBitmap* const background = fPixolanView ? fPixolanView->BackgroundBelowFile() : nullptr;
    if (!background)
        return nullptr;
    const auto profile = std::make_shared<TPXICC>();
    if (const TPXICC* const own = background->ColorProfileOpt())
        profile->Assign(*own);
    return profile;
}

std::unique_ptr<TPXBitmap> RoomForPicture(const TPixolanIO& io) {
    const TPXBitmap& bitmap = *io.PXBitmap(); // for queued work, the bitmap that was created for it
    const TPXAttachedView* const view = io.AttachedPixolan();
    auto room = std::make_unique<TPXBitmap>();
    room->SetMinFileSize(bitmap.MinFileSize());
    // A surface that was only created for drawing on the bitmap isn't kept, as a deeper picture wouldn't fit.
    if (bitmap.Location() == pxTBitmap &&
        (bitmap.EncapsulatedFromTBitmap() || (view && (io.CalledFromWorkerThread() || view->LegacyBitmap()))))
        room->SetLocation(pxTBitmap);
    return room;
}

bool TPixolanIO::ReplacePicture(const std::function<void(TPXBitmap& picture)>& make) {
    const bool forView = CalledFromWorkerThread() && fPixolanView;
    const bool onGui = IsGuiThread();
    const TControlScope loading = AtEnd([this, onGui, was = onGui && fLoading] {
        if (onGui)
            fLoading = was;
    });
    if (onGui)
        fLoading = true;
    const std::weak_ptr<const void> life = Life();
    const TControlScope letGo = AtEnd([this] { LetGoOfPicture(); });
    if (!CalledFromWorkerThread()) {
        fOperation->ComponentUse = Occupy(this);
        fOperation->PictureUse = Occupy(fPXBitmap);
    }
    TIOParams& params = Params();
    TPictureFacts before(*this);
    PictureSource = {.MergedFile = PictureSource.MergedFile};
    fOperation->ShownFilm.reset();
    std::unique_ptr<TPXBitmap> picture = RoomForPicture(*this);
    try {
        const TTemporarily worked(fWorkerBitmap, picture.get(), forView);
        make(*picture);
        if (!life.expired() && !Aborting()) {
            TProgressRec progress = ProgressRecord();
            NotifyProgress(progress, 100); // the last chance to cancel
        }
        if (life.expired())
            throw EControlDestroyed();
    } catch (const EControlDestroyed&) {
        throw;
    } catch (...) {
        before.GiveTo(*this);
        throw;
    }
    // A medical report has tags and no pixels.
    const bool isReport = params.FileType == ioDICOM && !params.DICOM_ContainsImage && !Aborting();
    // A document is only replaced by a picture that can be shown. The first rows of a cancelled load aren't
    // wanted. The layer that the picture was for may have been removed.
    const bool isRefused = fOperation->Run.OpensDocument && Aborting();
    if ((picture->IsEmpty() && !isReport) || isRefused || fOperation->StopRequested() ||
        IsAbandoned(PXBitmap())) {
        before.GiveTo(*this);
        SetAborting(true);
        return false;
    }
    const bool isPartial = Aborting();
    // The parameters describe all layers, so they keep the document's colour profile and the picture is
    // converted to it.
    const auto profileBelow = forView ? fOperation->ViewThen.ProfileBelow : ProfileBelow();
    if (profileBelow && !fOperation->Run.OpensDocument) {
        before.GiveColorProfileTo(params);
        BringFromElsewhere(*picture, ProfileForDocument(&params, profileBelow.get()));
    }
    // The handlers that are told of the new picture may work on it at once.
    LetGoOfPicture();
    if (forView)
        fHandOver->PostPicture(
            {std::move(picture), fOperation->Run.OpensDocument, !params.Filename.isEmpty(), this});
    else
        try {
            TakeOver(*picture, fOperation->Run.OpensDocument);
        } catch (const EControlDestroyed&) {
            throw;
        } catch (...) { // raised by a handler: the old picture stays, and must not get the new one's name
            before.GiveTo(*this);
            throw;
        }
    // A frame of an animation has its own position.
    if (params.FileType == ioGIF && params.GIF_RAWLoad && fPixolanView)
        TellView(PXM_IO_MOVELAYER, params.GIF_XPos, params.GIF_YPos);
    ShowLoaded();
    if (isPartial)
        SetAborting(true);
    return true;
}

// Whether the picture has fewer pixels than in the file, for example because it was loaded for a small
// window. It may have been turned, so its sides can't be compared.
static bool IsReduced(const TPXBitmap& picture, const TIOParams& params) {
    return int64_t(picture.Width()) * picture.Height() <
           int64_t(params.OriginalWidth) * params.OriginalHeight;
}

// Whether the readable part of a damaged file may replace a document. It may not if it is blank, nor if the
// content is of another type, whose reader may find a complete picture.
static bool IsWorthShowing(const TPXBitmap& rest, const QString& fileName, TIOFileType fileType) {
    if (rest.IsBlank())
        return false;
    const TIOFileType content = DetectFileFormat(fileName, dmContent);
    return content == 0 || content == fileType;
}

bool TPixolanIO::LoadPicture(const QString& fileName, TIOFileType fileType,
                             const std::function<void(TPXBitmap& picture)>& read) {
    return RunWork(pxftBeforeLoad, [&] {
        if (!fileName.isEmpty())
            fOperation->Run.FileName = fileName;
        bool isDamaged = false;
        const bool replaced = ReplacePicture([&](TPXBitmap& picture) {
            PictureSource.Holder = StampOf(fileName);
            const bool opensDocument = fOperation->Run.OpensDocument;
            {
                // Errors of the device must be raised, since the data isn't missing in the file.
                std::optional<TInsideCodec> raisesThat;
                if (opensDocument)
                    raisesThat.emplace();
                Params().ReadFrom(fileName, fileType, [&] { read(picture); });
            }
            if (fOperation->StopRequested()) // what was read so far is discarded
                return;
            TurnUprightAsWanted(Params(), picture);
            PictureSource.HeldLook = TieMetadataToPicture(Params(), picture);
            picture.SetModified(false);
            isDamaged = (fileType == ioJPEG || fileType == ioTIFF) && Params().JPEG_WarningTot > 0;
            PictureSource.FileName = fileName;
            PictureSource.Inks = FileOfInks(fileName, picture, Params());
            if (PictureSource.MergedFile != fileName) // it may be another page of the same file
                PictureSource.MergedFile.clear();
            PictureSource.ImageIndex = Params().ImageIndex();
            PictureSource.IsFlat = FormatRow(fileType).Is(ftLayers);
            PictureSource.Warnings = std::max(Params().JPEG_WarningTot, int(Aborting()));
            if (fPixolanView)
                PictureSource.Fineness = FinenessOfFile(fileName, Params().ImageIndex());
            // The readable part of a damaged picture counts as reduced, too.
            PictureSource.IsReduced |= Aborting() || IsReduced(picture, Params());
            if (opensDocument && Aborting() && IsWorthShowing(picture, fileName, fileType)) {
                isDamaged = true;
                ClearAborting();
            }
            // For a file without a picture, such as a medical report, the user must learn why the window is
            // empty.
            if (opensDocument && !Aborting() && picture.IsEmpty()) {
                ReportFailureReason("There is no picture in the file");
                SetAborting(true);
            }
        });
        if (replaced && isDamaged && !FormatRow(fileType).Is(ftTellsDamage))
            ReportFailureReason("The data is damaged, and a part of the picture may be missing");
        if (const QFileInfo file(fileName); !replaced && file.isFile() && file.size() == 0)
            ReportFailureReason("The file is empty");
    });
}

}
