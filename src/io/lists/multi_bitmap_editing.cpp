// Adding, replacing, moving and deleting the images of a list.
#include <algorithm>

#include <QImage>
#include <QScopeGuard>

#include "bitmap/lists/multi_bitmap.h"
#include "foundation/desktop/file_names.h"
#include "foundation/tasks/occupancy.h"
#include "io/formats/detection.h"
#include "io/multi/entry_pages.h"
#include "io/pxmio.h"
#include "params/multi_params.h"
#include "platform/controls/image_control.h"

namespace pixolan {

// ---- Adding ----

void TPXCustomMultiBitmap::InsertImage(int idx) {
    // A negative index goes to CheckIndex, while one past the end is accepted and means append. A
    // virtual list clamps at both ends: with 3 entries, -1 becomes 0 and 9 becomes 3.
    if (!fIsVirtual && idx < 0)
        CheckIndex(idx);
    CheckFree(this);
    if (fIsVirtual) {
        // emplace without a value puts a null pointer there, so code that looks up an entry of a
        // virtual list must expect to find none.
        fImageInfo.emplace(fImageInfo.begin() + std::clamp(idx, 0, Count()));
        ++fVirtualCount;
        // -1 stands for the list as a whole, because the entries behind the new one have other
        // indexes now.
        return DoImageChanged(-1);
    }
    idx = std::min(idx, Count());
    // This must come before the insertion, while Count() is still the old count: the parameter
    // list is brought level with the entries first, and TellParams then opens the gap at the same
    // index.
    fParamsList->Allocate(Count());
    fImageInfo.insert(fImageInfo.begin() + idx, NewImageInfo());
    TellParams(pxpuInsert, idx);
    DoImageChanged(-1);
}

// The new entry only stays if `fill` succeeds. Handlers are told of it when it is complete.
bool TPXCustomMultiBitmap::InsertAndFill(int idx, const std::function<bool(int idx)>& fill) {
    // A virtual list keeps no pictures of its own, so `fill` isn't even called.
    if (fIsVirtual)
        return false;
    // InsertImage clamps too, but GetImageInfo and `fill` need the index at which the entry really
    // ends up: with 3 entries, 10 becomes 3.
    idx = std::min(idx, Count());
    // Declared before takeBack and therefore destroyed after it, so that a failed entry is deleted
    // while this scope still holds.
    const TControlScope filling = Filling();
    InsertImage(idx);
    // A handler that is asked for a password may empty the list and fill it again.
    QScopeGuard takeBack([&, life = Life(), images = fImageList, entry = GetImageInfo(idx)] {
        // The entry is looked for by its address, since a handler may have moved it to another
        // index. life is tested first because the other conditions read members of the list. If
        // the store was replaced, the entry went with the old contents and nothing is deleted.
        for (int at = 0; !life.expired() && fImageList == images && at < Count(); ++at)
            if (GetImageInfo(at) == entry)
                return DeleteImage(at);
    });
    // takeBack runs on this return, and also when `fill` throws.
    if (!fill(idx))
        return false;
    takeBack.dismiss();
    return true;
}

void TPXCustomMultiBitmap::InsertImage(int idx, const TPXBitmap& bitmap) {
    InsertAndFill(idx, [&](int at) {
        // The parameters go in before the pixels, so that both are in place when SetImage reports
        // the change. They are left out if either side has its parameters disabled.
        if (fParamsEnabled && bitmap.ParamsEnabled())
            Params(at)->AssignWithPicture(const_cast<TPXBitmap&>(bitmap).Params());
        SetImage(at, bitmap);
        return true;
    });
}

void TPXCustomMultiBitmap::InsertImage(int idx, const TPXBitmap& bitmap, const TRect& rect) {
    InsertImage(idx, TPXBitmap(bitmap, rect));
}

void TPXCustomMultiBitmap::InsertImage(int idx, TPXCustomMultiBitmap& list) {
    if (fIsVirtual)
        return;
    // Inserting into the list that is being read would raise the Count() that ends the loop below
    // and shift the entries still to be read, so a copy serves as the source.
    if (&list == this) {
        TPXMultiBitmap copy(list);
        return InsertImage(idx, copy);
    }
    const TControlScope filling = Filling();
    // The loop raises idx along with the source index, so the order is kept: three images inserted
    // at 5 land at 5, 6 and 7. Without the clamp, a start past the end would drift away from where
    // the entries land.
    idx = std::min(idx, Count());
    for (int source = 0; source < list.Count(); ++source, ++idx)
        InsertImage(idx, list, source);
}

// Returns what makes the entry's picture from its page. Null when it has none, or was changed since.
static TPXPictureMaker UnchangedPage(TPXCustomMultiBitmap& list, int idx) {
    if (list.IsVirtual() || list.IsLent(idx))
        return nullptr;
    // Reading the file can run a handler that destroys the list, so its life is watched from
    // before the read.
    const std::weak_ptr<const void> life = list.Life();
    TPXPictureMaker page;
    try {
        TPixolanMIO io(list);
        const QString file = io.Pages().NameOf(idx).Name;
        // A file that isn't there gives type 0. Such an entry then gets as far as Unchanged only
        // if it already has a Make.
        const TIOFileType type = CheckFileExists(file) ? DetectFileFormat(file, dmContentThenExtension) : 0;
        // For other types, the file would be copied again for each frame.
        if (list.GetImageInfo(idx)->Make || type == ioTIFF || type == ioPDF)
            page = io.Pages().Unchanged(idx, type);
    } catch (const std::exception&) {
        // The file can't be read now.
    }
    // Placed after the catch block so that it is checked both when the read succeeded and when it
    // threw.
    if (life.expired())
        throw EControlDestroyed();
    return page;
}

// An unchanged page isn't copied as a picture: both lists then have it with all its bits.
void TPXCustomMultiBitmap::InsertImage(int idx, TPXCustomMultiBitmap& list, int source) {
    // Checked before the test for a virtual list, so a wrong source index is reported whatever
    // kind of list this is.
    list.CheckIndex(source);
    if (fIsVirtual)
        return;
    // The insertion could shift the source entry, so it first goes alone into a temporary list.
    // That call has two different lists and takes the normal path below.
    if (&list == this) {
        TPXMultiBitmap copy;
        copy.InsertImage(0, list, source);
        return InsertImage(idx, copy, 0);
    }
    const TControlScope filling = Filling();
    const bool isLent = list.IsLent(source); // and may have changed
    // If this number differs after the loading, `source` may stand for another entry, and the
    // insertion is refused before this list is touched.
    const uint64_t changes = list.ChangeCount();
    const std::weak_ptr<const void> life = Life();
    // One of three ways is chosen here: take over the page (`make`), copy the pixels (`picture`),
    // or, when neither can be had, take over the file name alone.
    const TPXPictureMaker make = UnchangedPage(list, source);
    std::optional<TPXLentImage> picture;
    if (!make && (list.fIsVirtual || list.EnsureImageLoaded(source)))
        picture.emplace(list, source);
    // A handler that was asked for a password may have changed or destroyed the lists.
    if (life.expired())
        throw EControlDestroyed();
    if (list.ChangeCount() != changes)
        throw EPXException(FormatPXError(pxerInvalidSource));
    // Clamped after the loading, during which handlers may have changed the count. The lines after
    // the three branches use the same idx to find the new entry.
    idx = std::min(idx, Count());
    if (make) {
        InsertAndFill(idx, [&](int at) {
            const TPXImageInfo& from = *list.GetImageInfo(source);
            const TIOParams& params = *list.Params(source);
            // The original size is preferred, and the size in the parameters is used when it isn't
            // known: an ImageOriginalWidth of 0 with parameters of 800 x 600 gives 800 x 600.
            const TSize size = from.ImageOriginalWidth > 0
                                   ? TSize{from.ImageOriginalWidth, from.ImageOriginalHeight}
                                   : TSize{params.Width, params.Height};
            const TSize madeSize = from.Make ? from.MadeSize : TSize();
            if (fParamsEnabled && list.fParamsEnabled)
                KnownParams(at)->AssignWithPicture(params);
            // SetPendingImage clears MadeSize, so the size taken from the source has to be set
            // after it.
            SetPendingImage(at, size, make);
            GetImageInfo(at)->MadeSize = madeSize;
            return true;
        });
    } else if (picture) {
        const std::optional<TPXPixelSource> pixels = list.SourceOfPixels(source);
        InsertImage(idx, **picture);
        TPXImageInfo& info = *GetImageInfo(idx);
        // Make stays unset, unlike in the branch above: this entry has its pixels already, and
        // MakeOriginal just keeps the way back to the page.
        info.MakeOriginal = list.GetImageInfo(source)->MakeOriginal;
        info.Source = pixels;
        // An existing mark is kept, and a picture that was on loan at the start is marked as well,
        // because its holder may have altered it.
        if (info.Source)
            info.Source->IsChanged |= isLent;
    } else {
        // The entry can't be loaded now, but its file may be readable later.
        InsertAndFill(idx, [&](int at) {
            const TPXImageInfo& from = *list.GetImageInfo(source);
            // Just what is needed to find the file later is taken over: its name and the two flags
            // that go with it.
            SetImageFileName(at, from.Filename);
            GetImageInfo(at)->LocalOnly = from.LocalOnly;
            GetImageInfo(at)->IsArchiveMember = from.IsArchiveMember;
            return true;
        });
    }
    // All three branches have created the entry at idx by now, so what they have in common is
    // copied here.
    const TPXImageInfo& from = *list.GetImageInfo(source);
    GetImageInfo(idx)->DTime = from.DTime;
    GetImageInfo(idx)->IsPartial = from.IsPartial;
    // ImageDictionary is called on the new entry only if the source has a dictionary, so that none
    // is asked for without need.
    if (from.userDict)
        ImageDictionary(idx)->Assign(*from.userDict);
}

void TPXCustomMultiBitmap::InsertImage(int idx, TBitmap& bitmap) {
    InsertAndFill(idx, [&](int at) {
        SetImage(at, bitmap);
        return true;
    });
}

void TPXCustomMultiBitmap::InsertImage(int idx, const QImage& graphic) {
    TPXBitmap bitmap;
    // Drawn before anything is inserted: if the drawing throws, the list is unchanged.
    DrawGraphicToBitmap(graphic, bitmap);
    InsertImage(idx, bitmap);
}

void TPXCustomMultiBitmap::InsertImage(int idx, const TPXMetafile& graphic) {
    TPXBitmap bitmap;
    DrawGraphicToBitmap(graphic, bitmap);
    InsertImage(idx, bitmap);
}

void TPXCustomMultiBitmap::InsertImage(int idx, int width, int height, TPXPixelFormat format) {
    // The new page is filled with 0, whereas SetImage with a width and height fills with 0xFFFFFF.
    InsertImage(idx, TPXBitmap(width, height, format, 0));
}

int TPXCustomMultiBitmap::AppendSplit(const TPXBitmap& sourceGrid, int cellWidth, int cellHeight,
                                      int maxCount) {
    // A cell size below 1 would keep the loops from advancing.
    if (cellWidth < 1 || cellHeight < 1 || fIsVirtual)
        return 0;
    int added = 0;
    // Cells are taken row by row, from left to right. A grid 250 wide with cells of 100 gives
    // starts at 0, 100 and 200, so a narrower rest at the edge gets an entry too. The counters
    // have 64 bits so that the last step past the edge can't overflow.
    for (int64_t y = 0; y < sourceGrid.Height(); y += cellHeight)
        for (int64_t x = 0; x < sourceGrid.Width(); x += cellWidth) {
            InsertAndFill(Count(), [&](int at) {
                SetImageRect(at, sourceGrid, int(x), int(y), int(x + cellWidth - 1), int(y + cellHeight - 1));
                return true;
            });
            // The count is raised before it is compared, so a maxCount of 2 stops after the second
            // cell. 0 or a negative number is never met and therefore sets no limit.
            if (++added == maxCount)
                return added;
        }
    return added;
}

// ---- Replacing ----

void TPXCustomMultiBitmap::SetImage(int idx, const TPXBaseBitmap& bitmap) {
    // A wrong index is ignored here, whereas DeleteImage and SwapImages hand it to CheckIndex.
    if (fIsVirtual || !HasIndex(idx))
        return;
    StorePixels(*GetImageInfo(idx), bitmap);
    DoImageChanged(idx);
}

void TPXCustomMultiBitmap::SetPendingImage(int idx, TSize size, TPXPictureMaker make) {
    if (fIsVirtual || !HasIndex(idx))
        return;
    // The old pixels have to go first, so that the entry isn't left with a picture that its new
    // maker didn't make.
    DropPixels(idx);
    TPXImageInfo& info = *GetImageInfo(idx);
    info.Make = info.MakeOriginal = std::move(make);
    // No picture has been made yet, so there is no size to record. SetImageMaker, in contrast, is
    // for pixels that are already stored and measures them.
    info.MadeSize = {};
    info.ImageOriginalWidth = size.Width;
    info.ImageOriginalHeight = size.Height;
    DoImageChanged(idx);
}

void TPXCustomMultiBitmap::SetImageMaker(int idx, TPXPictureMaker make) {
    TPXImageInfo* info = GetImageInfo(idx);
    // An entry without stored pixels is left alone, because MadeSize is taken from them.
    if (!info || !info->image)
        return;
    info->Make = info->MakeOriginal = std::move(make);
    info->MadeSize = {fImageList->GetImageWidth(info->image), fImageList->GetImageHeight(info->image)};
}

void TPXCustomMultiBitmap::SetImage(int idx, TBitmap& bitmap) {
    TPXBitmap wrapped;
    wrapped.EncapsulateTBitmap(&bitmap);
    SetImage(idx, wrapped);
}

void TPXCustomMultiBitmap::SetImage(int idx, int width, int height, TPXPixelFormat format) {
    SetImage(idx, TPXBitmap(width, height, format, 0xFFFFFF));
}

void TPXCustomMultiBitmap::SetImageRect(int idx, TBitmap& source, int x1, int y1, int x2, int y2) {
    if (fIsVirtual || !HasIndex(idx))
        return;
    const auto [lastX, lastY] = TPoint{source.Width() - 1, source.Height() - 1};
    // The corners are inclusive, so they are limited to the last column and row, and 1 is added to
    // the width and height below. With a source 100 wide, x1 = 10 and x2 = 150 become 10 and 99,
    // which is 90 columns.
    const TRect rect{std::min(x1, lastX), std::min(y1, lastY), std::min(x2, lastX), std::min(y2, lastY)};
    const auto image =
        fImageList->AddBitmapRect(source, rect.Left, rect.Top, rect.Width() + 1, rect.Height() + 1);
    // The new picture is stored before the old one is dropped, so a failure leaves the entry as it
    // was.
    if (!image)
        return;
    DropPixels(idx);
    TPXImageInfo& info = *GetImageInfo(idx);
    info.image = image;
    // The original size is that of the whole source, not of the rectangle.
    info.ImageOriginalWidth = source.Width();
    info.ImageOriginalHeight = source.Height();
    DoImageChanged(idx);
}

void TPXCustomMultiBitmap::SetImageRect(int idx, const TPXBitmap& source, int x1, int y1, int x2, int y2) {
    SetImage(idx, TPXBitmap(source, TRect{x1, y1, x2, y2}));
}

// ---- Moving and deleting ----

void TPXCustomMultiBitmap::DeleteImage(int idx) {
    CheckIndex(idx);
    CheckFree(this);
    // The pixels must be dropped while the entry still exists, since they are found through its
    // index.
    DropPixels(idx);
    fImageInfo.erase(fImageInfo.begin() + idx);
    if (fIsVirtual)
        --fVirtualCount;
    // A virtual list has no parameters, but its view must know which entry is gone.
    fParamsList->UpdateEx(pxpuDelete, idx, 0);
    DoImageChanged(-1);
}

void TPXCustomMultiBitmap::MoveImage(int idx, int destination) {
    if (fIsVirtual)
        throw EPXException("Not available for virtual multi-bitmaps");
    if (!HasIndex(idx) || destination < 0 || idx == destination)
        return;
    CheckFree(this);
    // The destination counts in the list as it is after the removal. Moving 0 to 2 in A B C D
    // gives B C D and then B C A D. A destination past the end means the last place.
    destination = std::min(destination, Count() - 1);
    std::unique_ptr<TPXImageInfo> info = std::move(fImageInfo[size_t(idx)]);
    fImageInfo.erase(fImageInfo.begin() + idx);
    fImageInfo.insert(fImageInfo.begin() + destination, std::move(info));
    // Both indexes must exist in the parameter list before it is told of the move.
    fParamsList->Allocate(Count());
    TellParams(pxpuMove, idx, destination);
    DoImageChanged(-1);
}

void TPXCustomMultiBitmap::SwapImages(int idx1, int idx2) {
    CheckIndex(idx1);
    CheckIndex(idx2);
    CheckFree(this);
    // Just the pointers change places. An entry keeps its address, which InsertAndFill relies on
    // to find its entry again.
    fImageInfo[size_t(idx1)].swap(fImageInfo[size_t(idx2)]);
    fParamsList->Allocate(Count());
    TellParams(pxpuSwap, idx1, idx2);
    DoImageChanged(-1);
}

// Swaps entries along each cycle of the order. This doesn't create parameters that nobody has asked for.
void TPXCustomMultiBitmap::Reorder(std::span<const int> order) {
    RefuseVirtual();
    CheckFree(this);
    std::vector<bool> isPending(fImageInfo.size(), false);
    // Count() is one past the last index, so this call is there to raise the usual index error
    // when the order has the wrong length.
    if (order.size() != isPending.size())
        CheckIndex(Count());
    for (int index : order) {
        CheckIndex(index);
        // An index that occurs twice is refused. With the length check, this proves that the order
        // names each entry once, and it is proved before the first swap, so a bad order changes
        // nothing.
        if (isPending[size_t(index)])
            throw EPXException(FormatPXError(pxerInvalidSource));
        isPending[size_t(index)] = true;
    }
    fParamsList->Allocate(Count());
    // order[at] is the old index of the entry that belongs at `at`. With A B C and the order 2, 0,
    // 1, swapping 0 and 2 gives C B A, and swapping 2 and 1 gives C A B. Then order[1] is 0, where
    // the cycle began, so no swap is needed. The flags keep a finished cycle from being run again.
    for (size_t first = 0; first < order.size(); ++first)
        for (size_t at = first; isPending[at]; at = size_t(order[at])) {
            isPending[at] = false;
            if (size_t(order[at]) != first) {
                fImageInfo[at].swap(fImageInfo[size_t(order[at])]);
                TellParams(pxpuSwap, int(at), order[at]);
            }
        }
    TellParams(pxpuNone, 0);
    DoImageChanged(-1);
}

// ---- Making and assigning ----

TPXMultiBitmap::TPXMultiBitmap(int imageWidth, int imageHeight, int pageCount, TPXPixelFormat format) {
    for (int page = 0; page < pageCount; ++page)
        AppendImage(imageWidth, imageHeight, format);
    // Appending counts as a change, but a newly made list should start as unmodified.
    SetModified(false);
}

TPXMultiBitmap::TPXMultiBitmap(TPXCustomMultiBitmap& list) {
    Assign(list);
    SetModified(false);
}

template <typename Source>
static void Become(TPXCustomMultiBitmap& list, Source& source, bool copyParams = true) {
    // `was` is captured here, before the next line changes the setting, and is put back on
    // leaving, also after an exception. Disabling the parameters is how copyParams works:
    // InsertImage then leaves them out.
    const TControlScope restore = list.AtEnd([&, was = list.ParamsEnabled()] { list.SetParamsEnabled(was); });
    list.SetParamsEnabled(copyParams);
    // The list is emptied before the source is read, so callers must not pass a source that lives
    // in this list.
    list.Clear();
    list.AppendImage(source);
}

void TPXMultiBitmap::Assign(const TPXBitmap& source, bool copyParams) {
    const TPXBitmap copy(source); // the source may be a loan of this list
    Become(*this, copy, copyParams);
}

void TPXMultiBitmap::Assign(TBitmap& source) {
    Assign(TPXBitmap(source));
}

void TPXMultiBitmap::Assign(TImage& source) {
    Assign(source.Bitmap());
}

void TPXMultiBitmap::Assign(const QImage& source) {
    Become(*this, source);
}

void TPXMultiBitmap::Assign(const TPXMetafile& source) {
    Become(*this, source);
}

void TPXMultiBitmap::Assign(const std::vector<QImage>& source) {
    // An empty vector leaves the list empty.
    Clear();
    for (const QImage& image : source)
        AppendImage(image);
}

void TPXMultiBitmap::Assign(TPXCustomMultiBitmap& source, bool copyParams) {
    // Become would clear the list before reading it, so assigning a list to itself does nothing.
    if (&source != this)
        Become(*this, source, copyParams);
}

void TPXMultiBitmap::Assign(IPXMultiBitmapOwner& source, bool copyParams) {
    Assign(source.PXMBitmap(), copyParams);
}

// The destination may be the same list.
static void AssignImage(TPXCustomMultiBitmap& dest, TPXCustomMultiBitmap& source, int idx) {
    const std::weak_ptr<const void> life = dest.Life();
    TPXMultiBitmap image;
    // The image goes into a list of its own first, because Become empties dest, which may also be
    // the source.
    image.InsertImage(0, source, idx);
    TPXLentImage(image, 0); // raises if there is no picture
    // Loading may have run a handler that destroyed dest. Up to here dest hasn't been cleared, so
    // a failure above costs it nothing.
    if (life.expired())
        throw EControlDestroyed();
    Become(dest, image);
}

void TPXMultiBitmap::AssignTo(int idx, TPXMultiBitmap& dest) {
    AssignImage(dest, *this, idx);
}

void TPXMultiBitmap::AssignTo(int idx, IPXMultiBitmapOwner& dest) {
    AssignImage(dest.PXMBitmap(), *this, idx);
    dest.Update();
}

void TPXMultiBitmap::AssignTo(int idx, TPXBitmap& dest) {
    CopyToPXBitmap(idx, dest);
}

void TPXMultiBitmap::AssignTo(int idx, TBitmap& dest) {
    TPXBitmap image;
    CopyToPXBitmap(idx, image);
    image.AssignTo(dest);
}

}
