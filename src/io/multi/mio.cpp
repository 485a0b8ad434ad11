// The multi-image IO component: what it is attached to, and the frame in which its operations run
#include <numeric>

#include <QScopeGuard>

#include "bitmap/metadata/meta_lists.h"
#include "codecs/failure_reasons.h"
#include "codecs/repeated_texts.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/tasks/occupancy.h"
#include "foundation/tasks/progress.h"
#include "foundation/tasks/questions.h"
#include "io/multi/entry_pages.h"
#include "io/multi/shared_metadata.h"
#include "io/multi/stored_tiff.h"
#include "io/picture/image_index.h"
#include "io/picture/picture_metadata.h"
#include "io/picture/square_pixels.h"
#include "io/picture/written_picture.h"
#include "io/pxmio.h"
#include "params/buffered_streams.h"
#include "platform/budget.h"
#include "platform/files/files.h"
#include "platform/memory.h"

namespace pixolan {

// Runs loading, saving and parameter operations on a list of images, which belongs to an attached
// view, to the caller or to the component itself. Operations run inside RunOperation, which tracks
// nesting and sends the closing notice once, from the outermost one. Loading goes through
// LoadNamed and LoadImages to AddImage, saving through SaveFile and SaveThese to WritePrepared.
// They share `fAborting`, which means both "called off" and "failed" and from which the result is
// taken, while `fStopRequested` remembers that a progress handler called the work off. Handlers
// may change or destroy the list, so its existence, count and indices are looked up again after
// they ran.
TPixolanMIO::TPixolanMIO() : fPages(std::make_unique<TEntryPages>(*this)) {
    SetAttachedMView(nullptr);
}

TPixolanMIO::TPixolanMIO(TPXCustomMultiBitmap& list) : fPages(std::make_unique<TEntryPages>(*this)) {
    SetPXMBitmap(&list);
}

TPixolanMIO::~TPixolanMIO() {
    LeaveView();
}

// ---- Attaching ----

void TPixolanMIO::LeaveView() {
    // The pointer is cleared before the view is told, so nothing that runs during the call finds
    // the old view attached.
    if (fMView)
        std::exchange(fMView, nullptr)->UnsubscribeDestroying(fMViewChangeHandle);
}

void TPixolanMIO::SetAttachedMView(TPXAttachedMView* view) {
    LeaveView();
    // Has to be set before SetPXMBitmap, which frees the own list unless it is the one passed in.
    // With a view both are null, and PXMBitmap asks the view instead.
    fOwnList = view ? nullptr : std::make_unique<TPXMultiBitmap>();
    SetPXMBitmap(fOwnList.get());
    fMView = view;
    // Once the view is gone there is neither a view nor a list, as the own list was given up
    // above. List then raises an error until something is attached again.
    if (view)
        fMViewChangeHandle = view->SubscribeDestroying([this] { fMView = nullptr; });
}

void TPixolanMIO::SetAttachedPXMBitmap(TPXCustomMultiBitmap* list) {
    // Null doesn't detach a view. Without a view it leaves the component with no list at all, not
    // even one of its own.
    if (!list && fMView)
        return;
    LeaveView();
    SetPXMBitmap(list);
}

TPXCustomMultiBitmap* TPixolanMIO::PXMBitmap() const {
    if (fMView)
        return &fMView->PXMBitmap();
    // The list isn't owned here and may die first. Its life token has then expired, so null is
    // returned and not a dangling pointer. With no list set the token is empty, which also counts
    // as expired.
    return fListLife.expired() ? nullptr : fPXMBitmap;
}

void TPixolanMIO::SetPXMBitmap(TPXCustomMultiBitmap* list) {
    if (list != fOwnList.get())
        fOwnList.reset();
    fPXMBitmap = list;
    fListLife = list ? list->Life() : std::weak_ptr<const void>();
}

// ---- The list ----

// A handler may have destroyed the view during an operation.
TPXCustomMultiBitmap& TPixolanMIO::List() const {
    if (!HasImageList())
        throw EPXException(FormatPXError(pxerBitmapUnavailable));
    return *PXMBitmap();
}

int TPixolanMIO::InsertionIndex() const {
    // New images go behind the selected one: with image 2 selected the index is 3. Without a view
    // or a selection (-1) they go to the end.
    return fMView && fMView->SelectedImage() >= 0 ? fMView->SelectedImage() + 1 : List().Count();
}

void TPixolanMIO::InsertImageAt(int idx) {
    fMView ? fMView->InsertImageEx(idx, fMView->SelectsOnAdd()) : List().InsertImage(idx);
}

void TPixolanMIO::DeleteImageAt(int idx) {
    fMView ? fMView->DeleteImage(idx) : List().DeleteImage(idx);
}

void TPixolanMIO::StoreImageBitmap(int idx, const TPXBitmap& bitmap) {
    fMView ? fMView->SetPXBitmapEx(idx, bitmap) : List().SetImage(idx, bitmap);
}

// Damage to a page may only be noticed now. The error names the image.
void TPixolanMIO::CopyImageToBitmap(int idx, TPXBitmap& bitmap) {
    try {
        // A picture that the list can make anew is handed over directly. Only when there is none
        // is the entry itself copied.
        if (const std::unique_ptr<TPXBitmap> made = List().MakePicture(idx))
            return made->SwitchTo(bitmap);
        fMView ? fMView->CopyToPXBitmap(idx, bitmap, true) : List().CopyToPXBitmap(idx, bitmap);
    } catch (const EPXException& error) {
        throw EPXException(QStringLiteral("Image %1: %2").arg(idx + 1).arg(error.what()));
    }
}

// A partial picture would be saved as if it were complete.
void TPixolanMIO::CheckImageIsWhole(int idx) {
    const TPXImageInfo* info = List().GetImageInfo(idx);
    // An entry without info passes, and so does a partial one when the caller allows malformed
    // pages.
    if (!AllowMalformedPages && info && info->IsPartial)
        throw EPXException(QStringLiteral("Image %1: %2").arg(idx + 1).arg("The file is damaged."));
}

TPXBitmap* TPixolanMIO::AccessImageBitmap(int idx, bool fullResolution) {
    TPXBitmap* const bitmap = fMView ? fMView->GetTPXBitmap(idx, fullResolution) : List().GetTPXBitmap(idx);
    // Looked up again because fetching the bitmap may have run a handler that destroyed the view.
    const TPXImageInfo* const info = HasImageList() ? List().GetImageInfo(idx) : nullptr;
    constexpr int64_t mostBytesPerPixel = 16; // while a file is read
    // A missing bitmap alone doesn't tell why. So as much memory as reading could need is
    // requested as a test: 10000 x 10000 pixels make 1.6 billion bytes. If that is refused, the
    // error says so, otherwise the caller just gets null. The 64-bit factor comes first, so the
    // product doesn't overflow an int.
    if (!bitmap && fullResolution && info &&
        !TMemory(TakeMemory(mostBytesPerPixel * info->ImageOriginalWidth * info->ImageOriginalHeight, false)))
        throw EPXException(JoinWithSeparator(info->Filename, "Out of memory", ": "));
    return bitmap;
}

void TPixolanMIO::ReleaseImageBitmap(int idx, bool saveChanges) {
    if (fMView)
        fMView->ReleaseBitmap(idx, saveChanges);
    else if (HasImageList())
        List().ReleaseBitmap(idx, false);
}

void TPixolanMIO::NotifyImageLoaded(int idx) {
    if (fMView)
        fMView->DoImageLoaded(idx);
    else
        List().Fire(List().OnImageLoaded, &List(), idx);
}

void TPixolanMIO::Update() {
    if (fMView)
        fMView->UpdateAfterIO();
}

// ---- Parameters ----

TIOParams* TPixolanMIO::Params(int idx) {
    return HasImageList() ? List().Params(idx) : nullptr;
}

TIOMultiParams* TPixolanMIO::ParamsList() {
    return HasImageList() ? &List().ParamsList() : nullptr;
}

int TPixolanMIO::ParamsCount() {
    return HasImageList() ? ParamsList()->Count() : 0;
}

void TPixolanMIO::DuplicateCompressionInfo(bool includePDFInfo) {
    if (HasImageList())
        List().DuplicateCompressionInfo(includePDFInfo);
}

bool TPixolanMIO::ReadParams(const std::function<bool(TIOMultiParams&)>& read) {
    TIOMultiParams found;
    // Set before anything is read, so that a missing list or a failed read leaves the component in
    // the failed state. RunOperation clears it again once reading has succeeded, and until then
    // the list's own parameters aren't touched.
    SetAborting(true);
    if (!HasImageList() || !read(found))
        return false;
    return RunOperation(pxtLoading, [&] {
        if (ParamsCount() == 0) { // those of a long list take much time and memory to copy
            *ParamsList() = std::move(found);
            return;
        }
        // The entries exist already, so they are kept and filled one by one.
        ParamsList()->Allocate(found.Count());
        for (int idx = 0; idx < found.Count(); ++idx)
            ParamsList()->GetParams(idx)->Assign(*found.GetParams(idx));
    });
}

bool TPixolanMIO::ParamsFromFile(const QString& fileName, TIOFileType format) {
    return ReadParams([&](TIOMultiParams& found) { return found.Read(fileName, format); });
}

bool TPixolanMIO::ParamsFromFile(const QString& fileName, bool useExtension) {
    return ReadParams([&](TIOMultiParams& found) { return found.Read(fileName, useExtension); });
}

bool TPixolanMIO::ParamsFromStream(TStream& stream, TIOFileType format) {
    // Parameters are read from the start of the stream, wherever the caller left it.
    stream.SetPosition(0);
    return ReadParams([&](TIOMultiParams& found) { return found.Read(stream, format); });
}

bool TPixolanMIO::ParamsFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format) {
    return ReadParams([&](TIOMultiParams& found) {
        return buffer && bufferSize > 0 && found.Read(buffer, bufferSize, format);
    });
}

// ---- Operations ----

void TPixolanMIO::SetAborting(bool value) {
    fAborting = value;
    fAcquisition.SetAborting(value);
}

void TPixolanMIO::SetProgressTask(TPXTask task) {
    fProgressTask = task;
    if (fMView)
        fMView->SetProgressTask(task);
}

TProgressRec TPixolanMIO::ProgressRecord() {
    TProgressRec progress = InitProgressRecNoEvent(fAborting, false);
    progress.Sender = this;
    // Percentages from a codec take the same way as those of the component, so a handler that
    // calls off the work there is noticed in DoProgress too.
    progress.OnProgress = [this](void*, int percent) { DoProgress(percent); };
    return progress;
}

bool TPixolanMIO::DoProgress(int percent) {
    const bool hadFailed = fAborting;
    fPercent = percent;
    try {
        Fire(OnProgress, this, percent);
    } catch (const std::exception&) {
        // A failing handler must not stop the work that it watches.
    }
    // Only a flag that went up while the handler ran is a request to stop. If it was up before,
    // something had failed, and LoadFromFiles may still go on with the next file.
    fStopRequested = fStopRequested || (fAborting && !hadFailed);
    return !fAborting;
}

void TPixolanMIO::DoFinishWork() {
    // The outcome is settled before the last handlers run. The one for 100 percent could still
    // raise the flag, so the flag is put back before OnFinishWork, whose handler thus sees the
    // true result.
    const bool hasFailed = fAborting;
    // Loops report the share done before each image, so four images end at 75 and the 100 is sent
    // here. SaveThese has already sent it, and it isn't repeated.
    if (fPercent < 100)
        DoProgress(100);
    SetAborting(hasFailed); // it is too late to cancel
    Fire(OnFinishWork, this);
    SetProgressTask(pxtUnknown);
}

// A handler may destroy the component, or the view that owns it. The operation then ends without a notice.
bool TPixolanMIO::RunOperation(TPXTask task, const std::function<void()>& body) {
    // Tells after the body whether the component still exists. Members may only be touched while
    // this hasn't expired.
    const std::weak_ptr<const void> life = Life();
    const TPXUse kept = Keep(this);
    const bool isOutermost = fOperationDepth == 0;
    // An outermost operation forgets an earlier request to stop. A nested one keeps it, starts as
    // aborted on the next line and returns without running its body.
    fStopRequested = fStopRequested && !isOutermost;
    SetAborting(!HasImageList() || fStopRequested);
    if (fAborting)
        return false;
    SetProgressTask(task);
    if (isOutermost)
        fPercent = 0;
    std::exception_ptr error;
    try {
        // The depth is back to its old value when the try block ends. An operation that is started
        // by a handler of OnFinishWork therefore counts as outermost again.
        const TControlScope inside = Temporarily(fOperationDepth, fOperationDepth + 1);
        const TQuestionsFor questions(*this);
        body();
    } catch (const EControlDestroyed&) {
        // The outermost operation decides what to do, as the nested ones can't finish properly
        // either.
        if (!isOutermost)
            throw;
        if (life.expired())
            return false;
        // Only the view or its list is gone. That ends the work as aborted, not with an error.
        SetAborting(true);
    } catch (...) {
        SetAborting(true);
        // Kept until the closing notice was sent, then raised again, so handlers hear of the end
        // of a failed operation as well.
        error = std::current_exception();
    }
    // Read now, because a handler of OnFinishWork may start another operation, which changes the
    // flag.
    const bool isDone = !fAborting;
    if (isOutermost)
        fPages->Close();
    try {
        if (isOutermost)
            DoFinishWork();
    } catch (const EControlDestroyed&) {
        // The component went away during the notice. An error kept from the body is dropped with
        // it.
        if (life.expired())
            return false;
    }
    if (error)
        std::rethrow_exception(error);
    return isDone;
}

bool TPixolanMIO::Refuse() {
    // Fails through a whole operation, so that handlers get the same closing notice as after any
    // other failure.
    return RunOperation(pxtLoading, [this] { SetAborting(true); });
}

// ---- Adding images ----

void TPixolanMIO::WithViewLocked(const std::function<void()>& work) {
    // The view is remembered, because the work may destroy it or attach another one. Only the view
    // that was locked, and is still attached, is unlocked.
    TPXAttachedMView* const view = fMView;
    if (view)
        view->LockPaint();
    const TControlScope unlock = AtEnd([this, view] {
        if (view && view == fMView)
            view->UnlockPaint();
    });
    work();
}

bool TPixolanMIO::AddingImages(const std::function<void()>& add) {
    return RunOperation(pxtLoading, [&] {
        WithViewLocked([&] {
            const bool wasModified = List().Modified();
            // Needed below to tell a list filled from nothing. An unmodified list of 3 images
            // stays unmodified when 2 are added, and a modified one stays modified. But a modified
            // list with 0 images that receives 4 counts as freshly loaded.
            const int countBefore = List().Count();
            const TControlScope settle = AtEnd([=, this] {
                Update();
                // A list with unsaved changes must not look saved after images were added.
                if (HasImageList() && (!wasModified || (countBefore == 0 && List().Count() > 0)))
                    List().SetModified(false);
            });
            add();
        });
    });
}

bool TPixolanMIO::InsertAndFill(int idx, const std::function<bool()>& fill) {
    // Declared before `takeBack`, so it still holds while that one deletes the entry: scopes end
    // in reverse order.
    const TControlScope filling = List().Filling();
    bool isFilled = false;
    // The entry comes first, since `fill` works on the entry at `idx`. If `fill` returns False or
    // throws, the entry is taken out again, unless a handler has already left the list without
    // that index.
    InsertImageAt(idx);
    const TControlScope takeBack = AtEnd([this, idx, &isFilled] {
        if (!isFilled && HasImageList() && List().HasIndex(idx))
            DeleteImageAt(idx);
    });
    isFilled = fill();
    return isFilled;
}

// Returns the index for the next image. A handler may have removed images.
int TPixolanMIO::IndexAfterAdding(int idx, int countBefore) const {
    // Moves the index by as much as the list grew: from 2, with 5 images before and 6 now, to 3.
    // If a handler emptied the list, 2 + 0 - 5 gives -3, which is clamped to 0.
    return HasImageList() ? std::clamp(idx + List().Count() - countBefore, 0, List().Count()) : 0;
}

void TPixolanMIO::AddImage(int idx, const TPXImageRead& image) {
    image.Params.SetImageIndex(idx);
    if (!image.Bitmap.IsEmpty())
        TieMetadataToPicture(image.Params, image.Bitmap);
    InsertAndFill(idx, [&] {
        // Comes before `Describe`, so that nothing set there is overwritten.
        Params(idx)->AssignWithPicture(image.Params);
        if (image.Describe)
            image.Describe(idx);
        if (image.Bitmap.IsEmpty()) {
            // Without pixels the entry only gets its size and the function that makes the picture
            // later. That is why LoadImages accepts an empty bitmap only together with `Pending`.
            List().SetPendingImage(idx, {image.Params.Width, image.Params.Height}, image.Pending);
        } else {
            StoreImageBitmap(idx, image.Bitmap);
            if (image.Pending)
                List().SetImageMaker(idx, image.Pending);
            if (TPXImageInfo* info = List().GetImageInfo(idx))
                info->IsPartial = image.IsPartial;
        }
        if (image.Background)
            List().SetImageBackground(idx, *image.Background);
        if (image.DelayTime)
            List().SetImageDelayTime(idx, *image.DelayTime);
        return true;
    });
    // Sent when the entry is complete and InsertAndFill has finished, so a handler may remove the
    // image without the entry being taken back a second time.
    NotifyImageLoaded(idx);
}

// Each image is read into a bitmap of its own, so that a failed one never appears in the list, nor changes a
// view's selection.
bool TPixolanMIO::LoadImages(TIOFileType fileType, int count, const std::function<void(TPXImageRead&)>& read,
                             int64_t fileSize) {
    return AddingImages([&] {
        // What the images may take together depends on the size of the file, so a small file can't
        // fill the memory with huge pictures.
        TBudget pixels(DecodedPixels, fileSize);
        TSharedMetadata metadata(fileSize);
        TProgressRec silent = InitProgressRecNoEvent(fAborting, false);
        int idx = InsertionIndex(), known = List().Count();
        // A handler may have removed images.
        const auto follow = [&] {
            // Called before an image is added, for what handlers did during the reading, and after
            // it, for the new image itself: with `idx` 3 and `known` 5, a list of 6 gives 4 and 6.
            idx = IndexAfterAdding(idx, known);
            known = HasImageList() ? List().Count() : 0;
        };
        bool hasCome = false;
        for (int index = 0; index < count && !fAborting; ++index) {
            TPXBitmap bitmap;
            TIOParams params;
            params.SetImageIndex(index);
            params.NativePixelFormat = NativePixelFormat;
            TPXImageRead image{index, bitmap, params, silent, count};
            // Told before the reading, so that the reader can deliver a pending or partial image
            // instead. A whole bitmap that comes nevertheless ends the load below, and the images
            // added so far stay.
            image.IsTooMuch = pixels.IsSpent();
            read(image);
            if (image.IsTooMuch && !bitmap.IsEmpty() && !image.IsPartial) {
                ReportFailureReason(QStringLiteral("Image %1: the images before it take more memory than a "
                                                   "file of this size may use")
                                        .arg(index + 1));
                return SetAborting(true);
            }
            // Counted as pixels of 24 bits: dozens of blank faxes take no more memory than one photograph.
            if (!bitmap.IsEmpty())
                pixels.Take(std::max(int64_t(bitmap.Width()) * bitmap.Height() * bitmap.BitCount() / 24,
                                     PixelsOfAnEntry));
            if (fileType != 0) {
                params.FileType = fileType;
                params.Filename = fLoadingFileName;
            }
            if (!metadata.Share(params, &bitmap)) {
                ReportFailureReason(
                    QStringLiteral(
                        "Image %1: those before it have more metadata than a file of this size may")
                        .arg(index + 1));
                return SetAborting(true);
            }
            params.TakeFormAsRead();
            // A partial image is still added although the reading was aborted. The loop then ends,
            // and the operation returns False with that image in the list.
            if (fAborting && !image.IsPartial)
                return;
            // The reader may have found another number of images than was announced, and the loop
            // follows it.
            count = image.Count;
            if (AutoAdjustDPI && fileType != ioICO)
                MakeSquarePixels(bitmap, params, FilteredAdjustDPI);
            // An image with neither pixels nor a maker is skipped without an error. Only if none
            // came at all does the load fail, after the loop.
            if (!bitmap.IsEmpty() || image.Pending) {
                hasCome = true;
                follow();
                AddImage(idx, image);
                follow();
            }
            // The count may have become 0 through the reader, hence the lower limit of 1 for the
            // division.
            if (!DoProgress(int(int64_t(index) * 100 / std::max(count, 1))) || !HasImageList())
                SetAborting(true);
        }
        if (!hasCome)
            SetAborting(true);
    });
}

// Adds the name of the file to the failure reasons, as a list may come from many files.
static void NamingFailures(const QString& fileName, const std::function<void()>& load) {
    // The three locals end in reverse order: `keep` saves the texts, `collected` stops collecting,
    // and only then does `tell` report them under the file's name. Reported earlier, they would
    // land in `collected` again. This also works when `load` throws.
    QStringList reasons;
    const QScopeGuard tell([&] {
        reasons.removeDuplicates();
        for (const QString& reason : std::as_const(reasons))
            ReportFailureReason(fileName, reason);
    });
    const TFailureReasons collected;
    const QScopeGuard keep([&] { reasons = collected.Texts; });
    load();
}

bool TPixolanMIO::LoadNamed(const QString& fileName, const std::function<void()>& load) {
    return RunOperation(pxtLoading, [&] {
        // The address that a temporary file was downloaded from takes precedence over its name.
        const TControlScope loading =
            Temporarily(fLoadingFileName, fLoadingFileName.isEmpty() ? fileName : fLoadingFileName);
        // Taken before the reading, so it describes the file as it was when the load began.
        const TFileStamp file = StampOf(fLoadingFileName);
        const bool wasEmpty = List().Count() == 0;
        NamingFailures(QString(fLoadingFileName), load); // a copy, as a handler may destroy the component
        // TypeForSaving uses this name later. A load that throws doesn't get here, but one that
        // merely aborts does.
        fLastFilename = fLoadingFileName;
        if (!HasImageList())
            return;
        List().SetFilename(fLoadingFileName);
        // Only a file loaded into an empty list becomes its document. A second file that is added
        // to it leaves the document as it is.
        if (wasEmpty)
            List().SetDocument(file);
    });
}

bool TPixolanMIO::LoadFile(const QString& fileName, const std::function<void(TStream&)>& load) {
    return LoadNamed(fileName, [&] {
        TFileStream file(fileName, fmOpenRead);
        TPXBufferedReadStream buffered(file, 65536, false);
        load(buffered);
    });
}

TIOParams* TPixolanMIO::DoAcquireBitmap(TPXBitmap& bitmap, int dpiX, int dpiY) {
    bool handled = false;
    Fire(OnAcquireBitmap, this, bitmap, dpiX, dpiY, handled);
    // The handler may take the page for itself, and then it isn't added. It may also have
    // destroyed the view.
    if (handled || !HasImageList())
        return nullptr;
    // Handlers may have removed images since the page before, so the remembered place may lie
    // behind the end.
    const int idx = std::clamp(fTwainNextToInsert, 0, List().Count());
    InsertAndFill(idx, [&] {
        TIOParams& params = *Params(idx);
        params.Width = bitmap.Width();
        params.Height = bitmap.Height();
        if (dpiX != 0 && dpiY != 0)
            params.UpdateDpi(dpiX, dpiY);
        if (AutoAdjustDPI)
            MakeSquarePixels(bitmap, params, FilteredAdjustDPI);
        StoreImageBitmap(idx, bitmap);
        return true;
    });
    fTwainNextToInsert = idx + 1;
    const int count = List().Count();
    Fire(OnAfterAcquireBitmap, this, idx);
    // If a handler has saved the page and removed it, another image is in its place.
    return !HasImageList() || List().Count() < count ? nullptr : Params(idx);
}

void TPixolanMIO::DoAcquireClose() {
    Fire(OnAcquireClose, this);
}

// ---- Writing images ----

std::vector<int> TPixolanMIO::ImagesToWrite(bool selectedOnly) const {
    if (selectedOnly && fMView)
        return fMView->MultiSelectedImagesList();
    // Without a view there is no selection, and all images are written: three give 0, 1, 2.
    std::vector<int> all(size_t(HasImageList() ? List().Count() : 0));
    std::iota(all.begin(), all.end(), 0);
    return all;
}

void TPixolanMIO::SaveImages(TIOFileType fileType, bool selectedOnly,
                             const std::function<void(TPXImageWrite&)>& write,
                             const std::function<void()>& close,
                             const std::function<bool(const TPXImageCopy&)>& copy,
                             const std::function<bool(const TPXImageCopy&)>& repeat) {
    SaveThese(fileType, ImagesToWrite(selectedOnly), write, close, copy, repeat);
}

// Tries the cheapest way first for each image: repeat the page just written, copy the stored page
// as it is, and only then decode the picture and pass it to `write`. Several steps may run
// handlers, so the entry is checked again and again.
void TPixolanMIO::SaveThese(TIOFileType fileType, const std::vector<int>& sources,
                            const std::function<void(TPXImageWrite&)>& write,
                            const std::function<void()>& close,
                            const std::function<bool(const TPXImageCopy&)>& copy,
                            const std::function<bool(const TPXImageCopy&)>& repeat) {
    RunOperation(pxtSaving, [&] {
        TProgressRec silent = InitProgressRecNoEvent(fAborting, false);
        const int count = int(sources.size());
        // Compared at the end. Only if nothing changed and as many images were written as the list
        // has may NoteSaved call the list saved.
        const uint64_t changes = List().ChangeCount();
        std::vector<const TPXImageInfo*> entries;
        for (const int source : sources)
            entries.push_back(List().GetImageInfo(source));
        std::optional<TWantedTIFFPage> last;
        TSharedMetadata metadata;
        // Saving nothing is a failure, and `close` isn't called then.
        SetAborting(count == 0);
        for (int index = 0; index < count && !fAborting; ++index) {
            const int source = sources[size_t(index)];
            // A handler that watches the progress, or is asked for a password, may change the list.
            const auto checkEntry = [&] {
                if (List().GetImageInfo(source) != entries[size_t(index)])
                    throw EPXException("The list was changed while it was being saved");
            };
            checkEntry();
            const bool isFrame = IsFileOfFrames(fileType) && !entries[size_t(index)]->HasPixels();
            TPXPictureMaker page = copy || repeat || isFrame ? fPages->Unchanged(source, fileType) : nullptr;
            if (!page && fileType == ioTIFF)
                page = fPages->Undone(source, fileType);
            checkEntry();
            RepeatTexts(*Params(source)); // also needed when the page is copied without decoding it
            metadata.Share(*Params(source));
            // Only neighbours are compared. For pages A, A, B the second is a repeat, and B is
            // compared with the second A. A page that isn't a stored TIFF page breaks the chain.
            const auto before = std::exchange(last, std::nullopt);
            if (const auto* stored = page.target<TStoredTIFFPage>(); stored && repeat)
                last.emplace(*stored, fPages->HasParamsOfPage(source) ? nullptr : Params(source),
                             List().ImageDelayTime(source));
            const bool isRepeated = before && last && last->IsSameAs(*before);
            const auto goesOn = [&] {
                const bool isWanted = DoProgress(int(int64_t(index) * 100 / count));
                if (isWanted)
                    checkEntry();
                return isWanted;
            };
            // No picture is decoded up to here, and `page` may be empty. `goesOn` lets a long copy
            // report progress and stop.
            const TPXImageCopy unopened{index, *Params(source), silent, page, goesOn};
            if ((isRepeated && repeat(unopened)) || (copy && copy(unopened))) {
                goesOn();
                continue;
            }
            // The copy may have returned False because it was called off. The picture must not be
            // coded then.
            if (fAborting)
                break;
            RefuseToLoseValues();
            TPXBitmap bitmap;
            TIOParams read;
            // An unchanged page that only gets another compression, for example, keeps the depth of its file.
            const bool keepsDepth = fileType == ioTIFF && !Params(source)->IsDepthSetByCaller();
            // A null maker, or one that makes nothing, leads to the copy from the list below.
            const TPXPictureMaker make = isFrame ? page : keepsDepth ? InNativeFormat(page) : nullptr;
            if (const std::unique_ptr<TPXBitmap> unchanged = make ? make(read) : nullptr)
                unchanged->SwitchTo(bitmap);
            else
                CopyImageToBitmap(source, bitmap);
            checkEntry();
            // Has to follow the decoding, which may be what finds the damage.
            CheckImageIsWhole(source);
            bitmap.SetDefaultDitherMethod(DefaultDitherMethod);
            const double delayTime = List().ImageDelayTime(source);
            WritePrepared(fileType, {index, count, source, bitmap, *Params(source), silent, delayTime},
                          write);
            DoProgress(int(int64_t(index) * 100 / count));
        }
        // An aborted file isn't completed, and SaveFile doesn't put it in place either.
        if (close && !fAborting)
            close();
        if (!fAborting)
            DoProgress(100); // the last chance to cancel
        // A handler may have edited images that were already written.
        fHasWrittenAll = !fAborting && count == List().Count() && List().ChangeCount() == changes;
    });
}

// Passes the image to `write` as the format can hold it.
void TPixolanMIO::WritePrepared(TIOFileType fileType, const TPXImageWrite& image,
                                const std::function<void(TPXImageWrite&)>& write) {
    // An earlier save has set the index to the place in another file.
    if (const TIndexedFileName read = fPages->NameOf(image.Source); read.Name == image.Params.Filename)
        image.Params.SetImageIndex(read.Index.value_or(0));
    const TPXImageInfo* entry = List().GetImageInfo(image.Source);
    TWrittenPicture picture(image.Bitmap, image.Params, fileType,
                            InNativeFormat(entry ? entry->MakeOriginal : nullptr));
    // Both get the new place, as the picture to write may have parameters other than those of the
    // list.
    for (TIOParams* params : {&image.Params, &picture.Params()})
        params->SetImageIndex(image.Index);
    // Refers to `picture`, which therefore has to live until `write` returns.
    TPXImageWrite prepared{image.Index,      image.Count,    image.Source,   picture.Bitmap(),
                           picture.Params(), image.Progress, image.DelayTime};
    write(prepared);
}

void TPixolanMIO::NoteSaved(const QString& fileName) {
    List().SetFilename(fileName);
    // Single pages may be saved into a file of their own.
    if (fHasWrittenAll || List().Document().Name == fileName)
        List().SetDocument(StampOfNew(fileName));
    // Saving 2 of 5 images leaves the list modified, as the other 3 may have unsaved changes.
    if (fHasWrittenAll)
        List().SetModified(false);
}

// Called before a picture is coded again. A list has only what a window shows of measured values.
void TPixolanMIO::RefuseToLoseValues() {
    if (const QString replaced = std::exchange(fReplacedFile, {});
        !replaced.isEmpty() && fPages->LackValuesOf(replaced))
        throw EPXException(
            "The measured values of the file would be lost. Save the frames under another name");
}

void TPixolanMIO::SaveFile(const QString& fileName, const std::function<void(TStream&)>& save) {
    RunOperation(pxtSaving, [&] {
        // Tells RefuseToLoseValues which file is at stake. That method empties the name, so the
        // check runs once per save, at the first picture to be coded again. Saving to a stream
        // sets no name and skips it.
        const TControlScope replacing = Temporarily(fReplacedFile, fileName);
        TFileReplacement file(fileName);
        save(file.Stream());
        // Without Commit the new contents don't take the place of the old file.
        if (fAborting)
            return;
        // Entries may still depend on the file that is about to be replaced, so they are freed
        // from it before Commit.
        WithViewLocked([&] { fPages->FreeFrom(fileName); }); // it would be updated for each entry
        file.Commit();
        // Must follow Commit, since the stamp is taken from the new file under this name.
        NoteSaved(fileName);
    });
}

}
