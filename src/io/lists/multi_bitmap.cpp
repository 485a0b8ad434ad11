// The list of images: its settings, the properties of its entries, lending, and notices of changes
#include "bitmap/lists/multi_bitmap.h"

#include "codecs/color_conversion.h"
#include "codecs/failure_reasons.h"
#include "foundation/pxsettings.h"
#include "foundation/storage/no_room.h"
#include "foundation/tasks/occupancy.h"
#include "io/picture/image_index.h"
#include "io/picture/picture_metadata.h"
#include "params/multi_params.h"
#include "platform/graphics/bitmap.h"
#include "platform/memory.h"

namespace pixolan {

// NewImageList reads fImageCacheUseDisk and fImageCacheSize. Members are initialised in the order
// of their declaration, so both must be declared before fImageList.
TPXCustomMultiBitmap::TPXCustomMultiBitmap(bool cacheToDisk)
    : fImageCacheUseDisk(cacheToDisk), fParamsList(std::make_unique<TIOMultiParams>()),
      fImageList(NewImageList()) {}

TPXCustomMultiBitmap::~TPXCustomMultiBitmap() = default;

// ---- The list ----

std::shared_ptr<TPXVirtualImageList> TPXCustomMultiBitmap::NewImageList() const {
    // The store is shared because a TPXLentImage holds on to it, so a lent bitmap can outlast the
    // replacement of the store by Clear.
    auto images = std::make_shared<TPXVirtualImageList>("ILIST", fImageCacheUseDisk);
    images->SetMaxImagesInMemory(fImageCacheSize);
    return images;
}

std::unique_ptr<TPXImageInfo> TPXCustomMultiBitmap::NewImageInfo() {
    auto info = std::make_unique<TPXImageInfo>(this);
    info->Background = fBackground;
    return info;
}

void TPXCustomMultiBitmap::Clear() {
    // This check comes before the first change, so the list is still whole if it throws.
    CheckFree(this);
    fVirtualCount = 0;
    fImageInfo.clear();
    GiveFreeMemoryBackSoon();
    fDocument = {};
    TellParams(pxpuClear, 0);
    // The store is replaced, not emptied. TPXLentImage compares the stores to see that its picture
    // no longer belongs to the list.
    fImageList = NewImageList();
    DoImageChanged(-1);
}

void TPXCustomMultiBitmap::SetImageCacheSize(int value) {
    fImageCacheSize = value;
    fImageList->SetMaxImagesInMemory(value);
}

void TPXCustomMultiBitmap::SetImageCacheUseDisk(bool value) {
    // Whether the disk is used is settled when a store is created, so a new value needs a new
    // store, and the pictures of the old one are lost. Setting the same value again keeps them.
    if (std::exchange(fImageCacheUseDisk, value) != value)
        Clear();
}

void TPXCustomMultiBitmap::PrepareSpaceFor(int width, int height, int bitCount, int imageCount) {
    fImageList->PrepareSpaceFor(width, height, bitCount, imageCount);
}

void TPXCustomMultiBitmap::DuplicateCompressionInfo(bool includePDFInfo) {
    if (!fParamsEnabled || fIsVirtual)
        return;
    // Params reads the header of an entry whose parameters aren't known yet. Without this pass,
    // such entries would take part with values that don't come from their files.
    for (int idx = 0; idx < Count(); ++idx)
        Params(idx);
    fParamsList->DuplicateCompressionInfo(includePDFInfo);
}

void TPXCustomMultiBitmap::SetModified(bool value) {
    // Setting the flag runs the full notice of a change, including OnChanged. Clearing it tells
    // nobody.
    if (value)
        DoImageChanged(-1);
    else
        fModified = false;
}

void TPXCustomMultiBitmap::CheckIndex(int idx) const {
    if (!HasIndex(idx))
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, idx));
}

// ---- Virtual lists ----

void TPXCustomMultiBitmap::SetIsVirtual(bool value) {
    if (std::exchange(fIsVirtual, value) != value)
        ResizeVirtual(fVirtualCount);
}

void TPXCustomMultiBitmap::SetVirtualCount(int value) {
    // A negative count becomes 0. While the list isn't virtual, the count is only remembered, and
    // SetIsVirtual applies it later unless Clear has reset it.
    value = std::max(value, 0);
    if (fIsVirtual && value != fVirtualCount)
        ResizeVirtual(value);
    fVirtualCount = value;
}

// The count must be passed by value: Clear sets fVirtualCount to 0, and SetIsVirtual passes that
// very member. The new entries are null until GetImageInfo creates them.
void TPXCustomMultiBitmap::ResizeVirtual(int count) {
    Clear();
    fVirtualCount = count;
    if (fIsVirtual)
        fImageInfo.resize(size_t(count));
    if (fOwner)
        fOwner->Update();
}

void TPXCustomMultiBitmap::RefuseVirtual() const {
    if (fIsVirtual)
        throw EPXException("Unsupported operation for virtual multi-bitmap");
}

// The same event supplies the size, the pixels and the parameters. A null pointer tells the
// handler which of them isn't wanted, and the size stays 0 x 0 if the handler doesn't set it.
TSize TPXCustomMultiBitmap::AskVirtual(int idx, TPXBitmap* image, TIOParams* params) {
    TSize size{0, 0};
    Fire(OnGetVirtual, this, idx, size.Width, size.Height, image, params);
    return size;
}

TPXBitmap& TPXCustomMultiBitmap::FetchVirtualImage(int idx) {
    // Only one virtual picture is held. The previous one goes to FreeAfterUse instead of being
    // destroyed here, since a caller may still be working with it.
    FreeAfterUse(std::exchange(fVirtualImage, std::make_shared<TPXBitmap>()));
    AskVirtual(idx, fVirtualImage.get(), nullptr);
    return *fVirtualImage;
}

// ---- One entry ----

TPXImageInfo* TPXCustomMultiBitmap::GetImageInfo(int idx) {
    // Returns null only for an index out of range. Missing entries are created on first access, so
    // a caller needs no second check after HasIndex.
    if (!HasIndex(idx))
        return nullptr;
    std::unique_ptr<TPXImageInfo>& info = fImageInfo[size_t(idx)];
    if (!info)
        info = NewImageInfo();
    return info.get();
}

TIOParams* TPXCustomMultiBitmap::Params(int idx) {
    // Reads the header only if the entry has neither pixels nor parameters from an earlier
    // reading. With an owner, the owner does the reading. KnownParams, in contrast, returns what
    // is there and reads nothing.
    const TPXImageInfo* info = fParamsEnabled && !fIsVirtual ? GetImageInfo(idx) : nullptr;
    if (info && !info->HasPixels() && !info->ParamsAsRead)
        fOwner ? void(fOwner->ObtainImageNow(idx, true, true)) : ReadHeader(idx);
    return KnownParams(idx);
}

TIOParams* TPXCustomMultiBitmap::KnownParams(int idx) {
    if (fIsVirtual) {
        // Each call replaces the object, so a pointer from an earlier call becomes invalid, even
        // one for the same index.
        fVirtualParams = std::make_unique<TIOParams>();
        AskVirtual(idx, nullptr, fVirtualParams.get());
        return fVirtualParams.get();
    }
    // The program may have emptied the parameter list.
    fParamsList->Allocate(Count());
    return fParamsList->GetParams(idx);
}

void TPXCustomMultiBitmap::TakeParamsOfFile(int idx, const TIOParams& read) {
    if (!fParamsEnabled || !HasIndex(idx))
        return;
    // Merges newly read parameters with changes the program made since the last reading. A value
    // counts as changed if it differs from the one in ParamsAsRead. If the file had 300 dpi and
    // the program set 150, then 150 survives reading the file again.
    TIOParams& params = *KnownParams(idx);
    const TFileStamp file = StampOf(SplitFileNameAndIndex(ImageFileName(idx)).Name);
    std::optional<TPXParamsAsRead>& before = GetImageInfo(idx)->ParamsAsRead;
    if (before && before->DpiX != 0) {
        // These values must be saved before the assignment below overwrites them.
        const int dpiX = params.DpiX(), dpiY = params.DpiY(), orientation = params.EXIF_Orientation();
        // Without a valid time from the earlier reading, the file can't be told apart and counts
        // as the same. The same file only renews the facts about its picture, while another one
        // replaces the parameters.
        const bool isOtherFile = before->File.Modified.isValid() &&
                                 (before->File.Size != file.Size || before->File.Modified != file.Modified);
        isOtherFile ? params.AssignWithPicture(read) : params.TakePictureFacts(read);
        if (dpiX != before->DpiX || dpiY != before->DpiY)
            params.UpdateDpi(dpiX, dpiY);
        // The orientation is only kept if the picture hasn't been turned upright.
        if (read.EXIF_Orientation() == before->Orientation && orientation != before->Orientation)
            params.SetEXIF_Orientation(orientation);
    } else {
        params.AssignWithPicture(read);
    }
    // Stores the values of the file, not the merged ones. Otherwise a change by the program would
    // look like a value of the file at the next reading, and would be lost.
    before = {read.DpiX(), read.DpiY(), read.EXIF_Orientation(), file};
}

TSize TPXCustomMultiBitmap::PixelSize(int idx) {
    if (fIsVirtual && HasIndex(idx))
        return AskVirtual(idx, nullptr, nullptr);
    // A picture that was made once and then dropped from the store still has its size here, so it
    // needn't be made again just to be measured.
    if (const TPXImageInfo* info = GetImageInfo(idx);
        info && !info->image && info->Make && info->MadeSize.Width > 0)
        return info->MadeSize;
    const auto image = EnsureImageLoaded(idx);
    return image ? TSize{fImageList->GetImageWidth(image), fImageList->GetImageHeight(image)} : TSize{};
}

int TPXCustomMultiBitmap::ImageWidth(int idx) {
    return PixelSize(idx).Width;
}

int TPXCustomMultiBitmap::ImageHeight(int idx) {
    return PixelSize(idx).Height;
}

int TPXCustomMultiBitmap::ImageBitCount(int idx) {
    const auto image = EnsureImageLoaded(idx);
    return image ? fImageList->GetImageBitCount(image) : 0;
}

int TPXCustomMultiBitmap::ImageOriginalWidth(int idx) {
    // Loading comes first because StorePixels sets the original size. A value of 0 means that none
    // is known, and the present width is returned instead.
    EnsureImageLoaded(idx);
    const TPXImageInfo* info = GetImageInfo(idx);
    return info && info->ImageOriginalWidth != 0 ? info->ImageOriginalWidth : ImageWidth(idx);
}

void TPXCustomMultiBitmap::SetImageOriginalWidth(int idx, int value) {
    if (TPXImageInfo* info = GetImageInfo(idx))
        info->ImageOriginalWidth = value;
}

int TPXCustomMultiBitmap::ImageOriginalHeight(int idx) {
    EnsureImageLoaded(idx);
    const TPXImageInfo* info = GetImageInfo(idx);
    return info && info->ImageOriginalHeight != 0 ? info->ImageOriginalHeight : ImageHeight(idx);
}

void TPXCustomMultiBitmap::SetImageOriginalHeight(int idx, int value) {
    if (TPXImageInfo* info = GetImageInfo(idx))
        info->ImageOriginalHeight = value;
}

int TPXCustomMultiBitmap::ImageTag(int idx) {
    return HasIndex(idx) ? GetImageInfo(idx)->Tag : -1;
}

void TPXCustomMultiBitmap::SetImageTag(int idx, int value) {
    if (TPXImageInfo* info = GetImageInfo(idx))
        info->Tag = value;
}

QString TPXCustomMultiBitmap::ImageFileName(int idx) {
    return HasIndex(idx) ? GetImageInfo(idx)->Filename : QString();
}

void TPXCustomMultiBitmap::SetImageFileName(int idx, const QString& value) {
    if (TPXImageInfo* info = GetImageInfo(idx)) {
        // Pixels that are already loaded stay; only the name and what depends on it change. A name
        // with "::" marks the entry as one to be loaded on demand.
        info->Filename = value;
        info->ID = -1;
        if (!fOwner) // a view finds out itself whether it is another file
            info->ParamsAsRead.reset();
        info->OnDemand = value.contains("::");
        info->LocalOnly = info->IsArchiveMember = false;
    }
}

void* TPXCustomMultiBitmap::ImageUserPointer(int idx) {
    return HasIndex(idx) ? GetImageInfo(idx)->userPointer : nullptr;
}

void TPXCustomMultiBitmap::SetImageUserPointer(int idx, void* value) {
    if (TPXImageInfo* info = GetImageInfo(idx))
        info->userPointer = value;
}

TColor TPXCustomMultiBitmap::ImageBackground(int idx) {
    return HasIndex(idx) ? GetImageInfo(idx)->Background : clBlack;
}

void TPXCustomMultiBitmap::SetImageBackground(int idx, TColor value) {
    if (TPXImageInfo* info = GetImageInfo(idx))
        info->Background = value;
    // The pixels haven't changed, so the hash and the function that can make the picture again
    // stay valid.
    DoImageChanged(idx, false);
}

// Returns the exact time of a film's frame. `TIOParams::ImageDelayTime` rounds it to milliseconds, which
// would make the film run at another speed than its sound.
static double DelayInFile(TIOParams& params) {
    switch (params.FileType) {
    case ioAVI:
        return params.AVI_FrameDelayTime;
    case ioWMV:
    case ioMPEG:
        return params.MEDIAFILE_FrameDelayTime;
    case ioDICOM:
        return params.DICOM_FrameTime();
    default:
        return params.ImageDelayTime();
    }
}

static void SetDelayInFile(TIOParams& params, double value) {
    if (params.FileType == ioAVI) {
        params.AVI_FrameDelayTime = value;
        // The GIF delay counts hundredths of a second, so 40 ms become 4, and 33.4 ms become 3 as
        // the fraction is cut off. The limit is the largest value of its 16 bits.
        params.GIF_DelayTime = int(std::clamp(value / 10, 0.0, 65535.0));
    } else if (params.FileType == ioWMV || params.FileType == ioMPEG) {
        params.MEDIAFILE_FrameDelayTime = value;
    } else {
        params.SetImageDelayTime(RoundCoordinate(value));
    }
}

double TPXCustomMultiBitmap::ImageDelayTime(int idx) {
    if (!HasIndex(idx))
        return 0;
    // The handler of a virtual list isn't asked for a delay. There, and where the file gives 0,
    // the value kept in the entry counts.
    const double fromFile = fIsVirtual ? 0 : DelayInFile(*Params(idx));
    return fromFile != 0 ? fromFile : GetImageInfo(idx)->DTime;
}

void TPXCustomMultiBitmap::SetImageDelayTime(int idx, double value) {
    if (!HasIndex(idx))
        return;
    GetImageInfo(idx)->DTime = value;
    if (!fIsVirtual)
        SetDelayInFile(*Params(idx), value);
    DoImageChanged(idx, false);
}

TPXDictionary* TPXCustomMultiBitmap::ImageDictionary(int idx) {
    TPXImageInfo* info = GetImageInfo(idx);
    if (info && !info->userDict)
        info->userDict = std::make_unique<TPXDictionary>();
    return info ? info->userDict.get() : nullptr;
}

QByteArray TPXCustomMultiBitmap::ImageHash(int idx) {
    const auto image = EnsureImageLoaded(idx);
    if (!image)
        return {};
    // An empty hash means that it isn't known. It is computed once from a borrowed bitmap, which
    // goes back without saving, and it is cleared when the pixels change.
    QByteArray& hash = GetImageInfo(idx)->Hash;
    if (TPXBitmap* bitmap = hash.isEmpty() ? fImageList->GetBitmap(image) : nullptr) {
        hash = bitmap->GetHash();
        fImageList->ReleaseBitmap(bitmap, false);
    }
    return hash;
}

// ---- Pixels ----

TPXVirtualImageList::THandle TPXCustomMultiBitmap::EnsureImageLoaded(int idx) {
    fLoadFailure.clear();
    if (fIsVirtual || !HasIndex(idx))
        return nullptr;
    if (!GetImageInfo(idx)->image) {
        // Making or loading may run handlers of the program, which may destroy this list. The weak
        // pointer shows that afterwards, and the exception keeps the code below from touching
        // members that are gone.
        const std::weak_ptr<const void> life = Life();
        try {
            if (GetImageInfo(idx)->Make)
                MakeImage(idx);
            else if (fOwner)
                fOwner->ObtainImageNow(idx, false, false);
            else
                LoadOnDemand(idx);
        } catch (const ENoRoomOnDisk& error) {
            fLoadFailure = QString::fromUtf8(error.what());
            ReportFailureReason(fLoadFailure);
        } catch (const std::exception&) {
            // The entry stays without pixels, and its getters report that.
        }
        if (life.expired())
            throw EControlDestroyed();
        DropSpareImages(idx);
    }
    // The entry is looked up again, as a handler may have removed or moved it during the loading.
    return HasIndex(idx) ? GetImageInfo(idx)->image : nullptr;
}

std::unique_ptr<TPXBitmap> TPXCustomMultiBitmap::MakePicture(int idx) {
    const TPXImageInfo* info = GetImageInfo(idx);
    if (!info || info->image || !info->Make)
        return nullptr;
    const std::weak_ptr<const void> life = Life();
    std::unique_ptr<TPXBitmap> made;
    TIOParams read;
    try {
        made = TPXPictureMaker(info->Make)(read); // a copy: a handler may change the list
    } catch (const std::exception&) {
    }
    if (life.expired())
        throw EControlDestroyed();
    // A handler may have changed the list meanwhile. If another entry is at this index now, the
    // picture doesn't belong there and is discarded.
    if (GetImageInfo(idx) != info)
        return nullptr;
    if (made && fParamsEnabled) {
        FollowProfile(read, *Params(idx));
        // MadeSize is still 0 when the picture is made for the first time. Later on the metadata
        // is left alone, as it may have been changed since.
        if (info->MadeSize.Width == 0)
            TieMetadataToPicture(*Params(idx), *made);
    }
    return made;
}

void TPXCustomMultiBitmap::MakeImage(int idx) {
    const std::unique_ptr<TPXBitmap> made = MakePicture(idx);
    if (!made)
        return;
    TPXImageInfo& info = *GetImageInfo(idx);
    if (info.MadeSize.Width > 0) {
        ReplacePixels(info, *made); // everything else is known, or was changed since
    } else {
        // StorePixels clears Make, because it is also used for pixels that can't be made again.
        // Putting it back lets DropSpareImages remove this picture later.
        const auto make = info.Make;
        StorePixels(info, *made);
        info.Make = make;
        info.MadeSize = {made->Width(), made->Height()};
    }
}

// When a program goes through the list, pictures that can be made or loaded again must not fill the store.
// Those nearest to the one that was just loaded stay.
void TPXCustomMultiBitmap::DropSpareImages(int idx) {
    constexpr int64_t mostPixels = 100'000'000;
    // For small pictures it is enough to go through the list now and then.
    constexpr int interval = 64;
    const auto pixelsOf = [&](TPXVirtualImageList::THandle image) {
        return int64_t(fImageList->GetImageWidth(image)) * fImageList->GetImageHeight(image);
    };
    const TPXImageInfo* loaded = GetImageInfo(idx);
    // The limit is 1,562,500 pixels, so 64 pictures below it stay under mostPixels together. A
    // picture of 1000 x 1000 starts the search only when the number of stored images is a multiple
    // of 64.
    if (loaded && loaded->image && pixelsOf(loaded->image) < mostPixels / interval &&
        fImageList->ImageCount() % interval != 0)
        return;
    int64_t pixels = 0;
    // Goes outwards from the loaded picture, which isn't counted itself; indexes beyond either end
    // give null. With neighbours of 20 million pixels each, five reach exactly 100 million and
    // stay, and from the sixth on they are dropped if they can be obtained again. Lent pictures
    // are neither counted nor dropped.
    for (int distance = 1; distance < Count(); ++distance)
        for (const int other : {idx - distance, idx + distance}) {
            TPXImageInfo* info = GetImageInfo(other);
            if (!info || !info->image || fImageList->IsLent(info->image))
                continue;
            pixels += pixelsOf(info->image);
            if (pixels > mostPixels && (info->Make || (fOwner && fOwner->IsSpare(other))))
                fImageList->Delete(std::exchange(info->image, nullptr));
        }
}

void TPXCustomMultiBitmap::StorePixels(TPXImageInfo& info, const TPXBaseBitmap& bitmap) {
    // The bitmap may be a loan that ends with the old pixels.
    const TSize size{bitmap.Width(), bitmap.Height()};
    // This comes before the other fields are set, so the entry is unchanged if there is no room
    // and it throws.
    ReplacePixels(info, bitmap);
    info.ImageOriginalWidth = size.Width;
    info.ImageOriginalHeight = size.Height;
    info.Hash.clear();
    info.IsPartial = false;
    info.Make = nullptr;
}

// The old pixels are deleted last, as there may be no room for the new ones.
void TPXCustomMultiBitmap::ReplacePixels(TPXImageInfo& info, const TPXBaseBitmap& bitmap) {
    CheckFree(this);
    auto& pixels = const_cast<TPXBaseBitmap&>(bitmap);
    auto image = fImageList->AddPXBitmap(pixels);
    if (!image) {
        // The disk is full. Pictures that can be made again give way.
        for (const auto& other : fImageInfo)
            if (other && other.get() != &info && other->image && other->Make &&
                !fImageList->IsLent(other->image))
                fImageList->Delete(std::exchange(other->image, nullptr));
        // Tries once more after the others gave way. Their Make is kept, so they return when they
        // are needed.
        image = fImageList->AddPXBitmap(pixels);
    }
    // The entry still has its old pixels at this point, so a failure leaves it usable.
    if (!image)
        RaiseNoRoom(fImageCacheUseDisk);
    if (const auto old = std::exchange(info.image, image))
        fImageList->Delete(old);
}

void TPXCustomMultiBitmap::KeepParams(int idx, const TIOParams& params) {
    TakeParamsOfFile(idx, params);
    // The date of the photograph becomes that of the entry only if the settings ask for it and the
    // file has one.
    if (PXGlobalSettings().UseEXIFDateTime() && params.EXIF_DateTimeOriginal2() > 0)
        GetImageInfo(idx)->CreateDate = params.EXIF_DateTimeOriginal2();
}

void TPXCustomMultiBitmap::KeepLoadedImage(int idx, const TPXBitmap& bitmap, const TIOParams* params) {
    if (fIsVirtual || !HasIndex(idx))
        return;
    // Loading isn't a change by the user, so this stores the pixels without calling
    // DoImageChanged.
    StorePixels(*GetImageInfo(idx), bitmap);
    GetImageInfo(idx)->SourceType = pxstDefault;
    GetImageInfo(idx)->Source.reset();
    if (params)
        KeepParams(idx, *params);
}

void TPXCustomMultiBitmap::DropPixels(int idx) {
    TPXImageInfo* info = GetImageInfo(idx);
    if (!info)
        return;
    // Unlike DropSpareImages, this also forgets how to make the picture, so a later access has to
    // go to the owner or the file. The name and the parameters stay.
    info->Make = info->MakeOriginal = nullptr;
    info->Source.reset();
    if (info->image)
        fImageList->Delete(std::exchange(info->image, nullptr));
    info->Hash.clear();
}

// Lends the bitmap of an entry, or returns null if it can't be obtained. Each loan must end with
// ReleaseBitmap; TPXLentImage does that by itself.
TPXBitmap* TPXCustomMultiBitmap::GetTPXBitmap(int idx) {
    if (fIsVirtual && HasIndex(idx))
        return &FetchVirtualImage(idx);
    const auto image = EnsureImageLoaded(idx);
    TPXBitmap* bitmap = image ? fImageList->GetBitmap(image) : nullptr;
    if (bitmap && fParamsEnabled)
        bitmap->Params().AssignWithPicture(*Params(idx));
    return bitmap;
}

TBitmap* TPXCustomMultiBitmap::GetBitmap(int idx) {
    TPXBitmap* bitmap = GetTPXBitmap(idx);
    return bitmap ? &bitmap->VclBitmap() : nullptr;
}

void TPXCustomMultiBitmap::ReleaseBitmap(int idx, bool saveChanges) {
    // A virtual list has no store to save into, so saveChanges has no effect here.
    if (fIsVirtual)
        return FreeAfterUse(std::exchange(fVirtualImage, nullptr));
    CheckIndex(idx);
    if (const auto image = GetImageInfo(idx)->image)
        fImageList->ReleaseBitmapByImage(image, saveChanges);
    if (saveChanges)
        DoImageChanged(idx);
}

bool TPXCustomMultiBitmap::IsLent(int idx) const {
    // Looks into the array directly: GetImageInfo could create an entry, which a const method
    // mustn't do.
    const TPXImageInfo* info = HasIndex(idx) ? fImageInfo[size_t(idx)].get() : nullptr;
    return info && info->image && fImageList->IsLent(info->image);
}

void TPXCustomMultiBitmap::CopyToPXBitmap(int idx, TPXBitmap& bitmap) {
    CheckIndex(idx);
    if (fIsVirtual)
        return bitmap.Assign(FetchVirtualImage(idx));
    const auto image = EnsureImageLoaded(idx);
    if (!image)
        RaiseUnavailable();
    fImageList->CopyToPXBitmap(image, bitmap);
}

void TPXCustomMultiBitmap::RaiseUnavailable() {
    // The text was left by EnsureImageLoaded when the disk was full. Other failures get the
    // general message.
    const QString failure = std::exchange(fLoadFailure, {}); // the next one may have another reason
    throw EPXException(failure.isEmpty() ? FormatPXError(pxerBitmapUnavailable) : failure);
}

TPXLentImage::TPXLentImage(TPXCustomMultiBitmap& list, int idx)
    : fList(list), fListLife(list.Life()), fIndex(idx), fBitmap(list.GetTPXBitmap(idx)) {
    if (!fBitmap)
        list.RaiseUnavailable();
    // Taken only after the bitmap was obtained, since loading may run handlers that replace the
    // store. If the constructor throws above, the destructor doesn't run and nothing is given
    // back.
    fStore = list.fImageList;
    fKept = Keep(fBitmap);
}

TPXLentImage::~TPXLentImage() {
    // A loan that wasn't ended by SaveChanges is given back without saving.
    if (fBitmap)
        GiveBack(false);
}

void TPXLentImage::SaveChanges() {
    GiveBack(true);
}

// The entry may have moved since, or may have been destroyed with the list.
void TPXLentImage::GiveBack(bool saveChanges) {
    // Clearing the pointer first makes a second call harmless to the destructor, which then has
    // nothing to give back. The life of the list must be tested before fList is used, as that is
    // only a reference.
    const TPXBitmap* bitmap = std::exchange(fBitmap, nullptr);
    if (fListLife.expired() || fList.fImageList != fStore)
        return;
    if (fList.IsVirtual())
        return fList.ReleaseBitmap(fIndex, saveChanges);
    const auto image = fStore->FindLentImage(bitmap);
    if (!image)
        return;
    // Searches by the image, not by fIndex, so that the release and its notice reach the entry at
    // its present position.
    for (int idx = 0; idx < fList.Count(); ++idx)
        if (fList.GetImageInfo(idx)->image == image)
            return fList.ReleaseBitmap(idx, saveChanges);
}

// ---- Notices ----

int TPXCustomMultiBitmap::UnlockUpdate() {
    // Locks may be nested: after two calls of LockUpdate, only the second unlock updates the
    // owner. The counter doesn't go below 0.
    if (fLockUpdate > 0)
        --fLockUpdate;
    if (fLockUpdate == 0 && fOwner)
        fOwner->Update();
    return fLockUpdate;
}

void TPXCustomMultiBitmap::UpdateOnceAfter(const std::function<void()>& work) {
    LockUpdate();
    // The scope unlocks even if the work throws, which would otherwise leave the owner without
    // updates.
    const TControlScope unlock = AtEnd([this] { UnlockUpdate(); });
    work();
}

void TPXCustomMultiBitmap::UpdateEx(bool) {
    if (fLockUpdate == 0 && fOwner)
        fOwner->Update();
}

void TPXCustomMultiBitmap::TellParams(TPXUpdateParamsOp operation, int index, int paramEx) {
    // The entries of a virtual list have no stored parameters, so every operation is passed on as
    // a clearing.
    fParamsList->UpdateEx(fIsVirtual ? pxpuClear : operation, index, paramEx);
}

// The owner is told first, so that a handler of OnChanged finds the owner's selection up to date, and may
// change the list again.
void TPXCustomMultiBitmap::DoImageChanged(int idx, bool pixels) {
    fModified = true;
    ++fChangeCount;
    fTempBitmapKey = {}; // the caller who has the copy keeps it, but it isn't returned again
    // An index of -1 stands for the list as a whole and gives null here, so no entry loses its
    // hash or its maker.
    if (TPXImageInfo* info = GetImageInfo(idx); info && pixels) {
        info->Hash.clear();
        if (info->Source)
            info->Source->IsChanged = true;
        if (info->image)
            info->Make = nullptr; // it would make the picture as it was before the change
    }
    const TIOMultiParams::TUpdate last = fParamsList->GetLastOperation(true);
    try {
        if (fOwner && last.Operation != pxpuNone)
            fOwner->DoChangedEx(last.Operation, last.Index, last.ParamEx);
        if (fOwner)
            fOwner->DoEntryChanged(pixels ? idx : -1);
    } catch (const std::exception&) {
        // The list has changed even if a listener fails.
    }
    // During a filling, the owner has been told of each change above, but OnChanged waits until
    // the end.
    if (fFilling == 0)
        TellChanged(idx);
    else
        fHasUntoldChange = true;
}

void TPXCustomMultiBitmap::TellChanged(int idx) {
    try {
        Fire(OnChanged, this, idx);
    } catch (const std::exception&) {
        // The list has changed even if the handler fails.
    }
}

TControlScope TPXCustomMultiBitmap::Filling() {
    ++fFilling;
    return AtEnd([this] {
        // Only the end of the outermost filling fires, and only if something changed. A hundred
        // added pictures thus cause one OnChanged, with -1 for the whole list.
        if (--fFilling == 0 && std::exchange(fHasUntoldChange, false))
            TellChanged(-1);
    });
}

void TPXCustomMultiBitmap::DoProgress(int position, int count) {
    // The multiplication needs 64 bits, as a position above 21,474,836 times 100 exceeds an int.
    // The count must not be 0.
    Fire(OnProgress, this, int(int64_t(position) * 100 / count));
}

}
