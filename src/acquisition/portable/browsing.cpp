// The list of devices, the objects of a folder, searches, and paths.
#include "acquisition/portable/object_records.h"
#include "acquisition/pxxWPD.h"

namespace pixolan {

// The types for listings made without a choice by the caller, such as the one that `EnsureObjects`
// makes on first access.
static constexpr TPXWPDObjectTypes FilesAndFolders{pxwFile, pxwFolder};
// A search result of 4999 objects is still sorted; one of 5000 or more stays in the order in which
// the folders were walked.
static constexpr size_t UnsortedFrom = 5000;

static bool SameText(const QString& a, const QString& b) {
    return a.compare(b, Qt::CaseInsensitive) == 0;
}

// Returns the position of the first match or -1. `ItemOrEmpty` accepts that -1, so the two can be
// chained without a check in between.
template <typename T, typename TTest>
static int IndexWhere(const std::vector<T>& items, TTest test) {
    const auto found = std::ranges::find_if(items, test);
    return found == items.end() ? -1 : int(found - items.begin());
}

// The cast turns a negative index into a huge number, so the one comparison rejects -1 as well as
// an index past the end. The result is a copy and stays valid when the list is rebuilt.
template <typename T>
static T ItemOrEmpty(const std::vector<T>& items, int index) {
    return size_t(index) < items.size() ? items[size_t(index)] : T{};
}

static QString WithBackslashes(QString path) {
    return path.replace(u'/', u'\\');
}

// An empty path stays empty so that names at the top level get no leading backslash: "" and "Card"
// give "Card", and then "Card" and "DCIM" give "Card\DCIM".
static QString WithTrailingBackslash(const QString& path) {
    return path.isEmpty() || path.endsWith(u'\\') ? path : path + u'\\';
}

// Stars count only at the two ends of the mask. "img*" matches names that begin with "img", "*img"
// and "*img*" match names that contain it, and "img" must be the whole name. Case is ignored
// throughout. A mask without text besides its stars matches nothing.
static bool NameMatches(const QString& name, QString mask) {
    const bool anywhere = mask.startsWith(u'*');
    // The flag serves as the number of characters to remove, 0 or 1. The leading star must go
    // before the end is tested, or a lone "*" would be counted at both ends.
    mask.remove(0, anywhere);
    const bool beginning = mask.endsWith(u'*');
    mask.chop(beginning);
    if (mask.isEmpty())
        return false;
    if (anywhere)
        return name.contains(mask, Qt::CaseInsensitive);
    return beginning ? name.startsWith(mask, Qt::CaseInsensitive) : SameText(name, mask);
}

// What a listing keeps and how deep it goes. The filters decide which objects are recorded, not
// which folders are entered, so files are also found below folders that are themselves left out.
struct TPXPortableDevices::TSearch {
    TPXWPDObjectTypes Types;
    // 0 lists the folder itself, 1 also its direct sub-folders, and -1 goes down to
    // `MaxDeviceFolderDepth`.
    int MaxDepth = 0;
    QString Extensions; // empty: all
    // Without a value, names aren't tested. An empty mask is something else: it matches no name.
    std::optional<QString> NameMask;

    bool Keeps(const TPXWPDObject& object) const {
        // The mask is compared with the name that is shown for a folder, but with the file name of
        // a file. The extensions are compared with `Filename` for both.
        const QString& name = object.ObjectType == pxwFolder ? object.FriendlyName : object.Filename;
        return Types.Has(object.ObjectType) &&
               (Extensions.isEmpty() || FileNameMatchesExtMask(object.Filename, Extensions)) &&
               (!NameMask || NameMatches(name, *NameMask));
    }
};

// The result of `SplitPath`. An empty `DeviceID` with `IsDeviceMissing` unset means that the path
// names no device, so callers stay with the active one.
struct TPXPortableDevices::TPathParts {
    QString DeviceID;
    QString Folder;
    bool IsDeviceMissing = false; // the path names a device that isn't there
};

void TPXPortableDevices::Log(const QString& message) {
    Fire(OnLog, this, message);
}

// Turns an `EDeviceError` into a null result, with the reason in `fLastError`; other exceptions
// pass through. Some callers keep the returned pointer without using it, so that this connection
// stays alive while the methods they call open the device again.
std::shared_ptr<IPortableDevice> TPXPortableDevices::OpenDevice(const QString& deviceID) {
    Log("Connecting to: " + deviceID);
    Log("DeviceValues: Valid");
    try {
        std::shared_ptr<IPortableDevice> device = OpenPortableDevice(deviceID);
        Log("Connected to: " + deviceID);
        return device;
    } catch (const EDeviceError& error) {
        Log(QStringLiteral("PortableDev.Open Failure: %1").arg(error.Code));
        fLastError = OpenFailureText(error);
        fHasDeviceFailed = true;
        return nullptr;
    }
}

// Opens the device for one piece of work and turns a standard exception from it into a false
// result. Success leaves `fLastError` and `fHasDeviceFailed` untouched, so callers clear the error
// text beforehand, and the flag tells something only after a failure.
bool TPXPortableDevices::WithDevice(const QString& deviceID,
                                    const std::function<void(IPortableDevice&)>& work) {
    const std::shared_ptr<IPortableDevice> device = OpenDevice(deviceID);
    if (!device)
        return false;
    try {
        work(*device);
        return true;
    } catch (const std::exception& error) {
        fLastError = QString::fromUtf8(error.what());
        // Separates a failure of the device from one on this side, such as a file that can't be
        // written. `CopyIntoFolder` relies on this to decide whether the next file is worth
        // trying.
        fHasDeviceFailed = dynamic_cast<const EDeviceError*>(&error) != nullptr;
        return false;
    }
}

// Devices

bool TPXPortableDevices::RefreshDevices() {
    // The objects go along with the devices. The IDs of the active device and folder stay,
    // however, so the next access to an object lists that folder again.
    fLastError.clear();
    fDevices.clear();
    fObjects.clear();
    fObjectsInitialized = false;
    try {
        const std::vector<TDeviceInfo> devices = ListPortableDevices();
        Log(QStringLiteral("Device count: %1").arg(devices.size()));
        if (!devices.empty())
            Log("Enumerate devices");
        for (const TDeviceInfo& info : devices) {
            Log("Device ID: " + info.Id);
            bool isHidden = false;
            // Each device is opened as a test, and one that fails is left out of the list. That
            // doesn't make the refresh fail: the result is still true, and the reason remains in
            // `fLastError`, where `InitDcimSources` picks it up.
            const bool opens = WithDevice(info.Id, [&](IPortableDevice& device) {
                isHidden = HideEmptyDevices && device.Children(DeviceObjectId.toString()).empty();
            });
            // The cast of `info.Kind` below needs the same numbering on both sides. This checks
            // the value for phones at compile time.
            static_assert(int(TDeviceKind::Phone) == WPD_DEVICE_TYPE_PHONE);
            if (opens && !isHidden)
                fDevices.push_back({info.Id, info.Name.isEmpty() ? info.Model.trimmed() : info.Name,
                                    info.Model.trimmed(), info.Manufacturer.trimmed(),
                                    TWPDDeviceTypes(info.Kind), info.Kind == TDeviceKind::Drive});
        }
        return true;
    } catch (const std::exception& error) {
        fLastError = QString::fromUtf8(error.what());
        Log("Exception: (" + fLastError + ")");
        return false;
    }
}

// An empty list counts as not yet read, so while no device is connected, each access enumerates
// again. Such a refresh also drops the listed objects.
void TPXPortableDevices::EnsureDevices() {
    if (fDevices.empty())
        RefreshDevices();
}

int TPXPortableDevices::DeviceCount() {
    EnsureDevices();
    return int(fDevices.size());
}

TPXPortableDevice TPXPortableDevices::GetDevices(int index) {
    EnsureDevices();
    return ItemOrEmpty(fDevices, index);
}

// IDs are compared exactly, with case, unlike the names in `LookupDeviceID`.
int TPXPortableDevices::DeviceIDToIndex(const QString& deviceID) {
    EnsureDevices();
    return IndexWhere(fDevices, [&](const TPXPortableDevice& device) { return device.ID == deviceID; });
}

// An unknown ID gives index -1, hence an empty record and an empty name.
QString TPXPortableDevices::LookupDeviceFriendlyName(const QString& deviceID) {
    return ItemOrEmpty(fDevices, DeviceIDToIndex(deviceID)).FriendlyName;
}

// Refreshes the list first, so that a device connected a moment ago is found. As a side effect,
// the listed objects are dropped.
QString TPXPortableDevices::LookupDeviceID(const QString& friendlyName) {
    if (friendlyName.isEmpty() || !RefreshDevices())
        return {};
    // The friendly names of all devices are tried before any description. If the first device has
    // the description "Camera" and the second the friendly name "Camera", the second is returned.
    for (const auto text : {&TPXPortableDevice::FriendlyName, &TPXPortableDevice::Description})
        for (const TPXPortableDevice& device : fDevices)
            if (SameText(device.*text, friendlyName))
                return device.ID;
    return {};
}

// Objects

void TPXPortableDevices::SetActiveDeviceID(const QString& deviceID) {
    if (deviceID == fActiveDeviceID)
        return;
    fActiveDeviceID = deviceID;
    // The folder ID belongs to the former device, so a change of device starts at the top level.
    // Callers that want a certain folder must therefore set it after the device.
    fActiveFolderID.clear();
    fObjectsInitialized = false;
}

// Reads nothing from the device. The next access to an object does the listing, through
// `EnsureObjects`.
void TPXPortableDevices::SetActiveFolderID(const QString& folderID) {
    if (folderID != fActiveFolderID)
        fObjectsInitialized = false;
    fActiveFolderID = folderID;
}

// Lists the active folder if nothing has been listed since the last change. `List` sets the flag
// even if the device can't be opened, so a failure leaves an empty list and isn't repeated on each
// access.
void TPXPortableDevices::EnsureObjects() {
    if (!fObjectsInitialized)
        NavigateToFolderID({}, QString(fActiveFolderID), false, FilesAndFolders);
}

int TPXPortableDevices::ObjectCount() {
    EnsureObjects();
    return int(fObjects.size());
}

TPXWPDObject TPXPortableDevices::GetObjects(int index) {
    EnsureObjects();
    return ItemOrEmpty(fObjects, index);
}

int TPXPortableDevices::ObjectIDToIndex(const QString& objectID) {
    EnsureObjects();
    return IndexWhere(fObjects, [&](const TPXWPDObject& object) { return object.ID == objectID; });
}

// A device may have both "A.JPG" and "a.jpg". The exact name is looked for in the whole list
// first, and only then one that differs in case.
int TPXPortableDevices::FilenameToIndex(const QString& fileName) {
    EnsureObjects();
    const int exact = IndexWhere(fObjects, [&](const auto& object) { return object.Filename == fileName; });
    if (exact >= 0)
        return exact;
    return IndexWhere(fObjects, [&](const auto& object) { return SameText(object.Filename, fileName); });
}

// Walks the tree depth first and appends to `fObjects`, each folder before its contents. The
// result tells whether `folderID` itself could be read. `prefix` is the path of that folder and is
// put before the names of its children.
bool TPXPortableDevices::Enumerate(IPortableDevice& device, const QString& folderID, const TSearch& search,
                                   int depth, const QString& prefix) {
    std::vector<TDeviceObject> children;
    try {
        children = device.Children(folderID);
    } catch (const EDeviceError& error) {
        Log(QStringLiteral("EnumObjects Failure: %1").arg(error.Code));
        // This text stays even if the folder is a sub-folder and the listing as a whole succeeds.
        // `AcquireEx` recognizes an incomplete listing by it.
        fLastError = QStringLiteral("Unable to enumerate objects (%1)").arg(error.Code);
        return false;
    }
    Log("Enumerate Folder: " + folderID);
    for (const TDeviceObject& child : children) {
        // Whatever isn't a file is treated as a folder, including the storages at the top level,
        // so the walk enters them too.
        TPXWPDObject object{.ID = child.Id,
                            .Path = WithTrailingBackslash(prefix) + child.Name,
                            .ObjectType = child.Kind == TDeviceObjectKind::File ? pxwFile : pxwFolder};
        FillObjectRecord(object, child);
        // The ID stands in for a blank name, so that the object can still be matched, shown and
        // copied under some name.
        if (object.Filename.trimmed().isEmpty())
            object.Filename = child.Id;
        if (search.Keeps(object))
            fObjects.push_back(object);
        // With `MaxDepth` 1, the folders found at depth 0 are entered because 0 < 1, and those
        // found at depth 1 are not. The smaller of the two limits is used, so a caller can't ask
        // for a deeper recursion than `MaxDeviceFolderDepth`.
        const int limit = search.MaxDepth == -1 ? MaxDeviceFolderDepth : search.MaxDepth;
        if (object.ObjectType == pxwFolder && depth < std::min(limit, MaxDeviceFolderDepth)) {
            Log(QStringLiteral("Process sub-folder at depth %1").arg(depth + 1));
            // A folder that can't be read doesn't stop the others.
            Enumerate(device, child.Id, search, depth + 1, object.Path);
        }
    }
    return true;
}

// Folders come first, then names without regard to case. The sort is stable, so objects with equal
// names keep the order in which the device delivered them.
void TPXPortableDevices::SortObjects() {
    std::ranges::stable_sort(fObjects, [](const TPXWPDObject& a, const TPXWPDObject& b) {
        return a.ObjectType != b.ObjectType ? a.ObjectType == pxwFolder
                                            : a.FriendlyName.compare(b.FriendlyName, Qt::CaseInsensitive) < 0;
    });
}

// Navigation and searches both end here. The active device and folder are set and the old objects
// dropped before the device is opened, so a failure leaves the new place active with an empty
// list.
bool TPXPortableDevices::List(const QString& deviceID, const QString& folderID, const TSearch& search) {
    const QString folder = folderID; // the argument may be the active one, which is about to change
    fLastError.clear();
    if (!deviceID.isEmpty())
        SetActiveDeviceID(deviceID);
    // This must follow `SetActiveDeviceID`, which clears the folder when the device changes.
    fActiveFolderID = folder;
    fObjects.clear();
    fObjectsInitialized = true;
    const std::shared_ptr<IPortableDevice> device = OpenDevice(fActiveDeviceID);
    // An empty folder ID stands for the root of the device. The walk begins at depth 0, with the
    // folder's ID as the start of the objects' paths.
    return device &&
           Enumerate(*device, folder.isEmpty() ? DeviceObjectId.toString() : folder, search, 0, folder);
}

// An empty `deviceID` means the active device. A listing with sub-folders isn't sorted, because
// that would tear the contents away from their folders.
bool TPXPortableDevices::NavigateToFolderID(const QString& deviceID, const QString& folderID,
                                            bool includeSubFolders, TPXWPDObjectTypes types) {
    const bool listed = List(deviceID, folderID, {types, includeSubFolders ? -1 : 0});
    if (Sorted && !includeSubFolders)
        SortObjects();
    return listed;
}

// With an active folder, the ID is looked for on the active device. Otherwise the devices are
// tried one after the other until one of them can list it. The ID of a device itself stands for
// its root.
bool TPXPortableDevices::NavigateToFolderID(const QString& folderID, bool includeSubFolders,
                                            TPXWPDObjectTypes types) {
    const QString folder = folderID;
    if (!fActiveFolderID.isEmpty())
        return NavigateToFolderID({}, folder, includeSubFolders, types);
    if (!RefreshDevices())
        return false;
    for (const TPXPortableDevice& device : fDevices)
        if (NavigateToFolderID(device.ID, device.ID == folder ? QString() : folder, includeSubFolders, types))
            return true;
    // Each failed attempt has made its folder the active one. Without this reset, the next call
    // would ask the last device alone instead of trying them all.
    SetActiveFolderID({});
    return false;
}

// Both an empty ID and `DeviceObjectId` stand for the root, which has no parent. The device isn't
// asked.
bool TPXPortableDevices::CanNavigateToParent() const {
    return !fActiveFolderID.isEmpty() && fActiveFolderID != DeviceObjectId;
}

// The parent isn't remembered but read from the device, so this also works for a folder that was
// reached directly by its ID.
bool TPXPortableDevices::NavigateToParent() {
    TPXWPDObjectAdvancedProps folder;
    return !fActiveFolderID.isEmpty() && GetObjectAdvancedProps(fActiveFolderID, folder) &&
           NavigateToFolderID({}, folder.ParentID, false, FilesAndFolders);
}

// Searches

bool TPXPortableDevices::Find(const QString& deviceID, const QString& folderID, const TSearch& search) {
    if (deviceID.isEmpty() && fActiveDeviceID.isEmpty())
        return false;
    const bool listed = List(deviceID, folderID, search);
    // The size is that of the result after filtering, not the number of objects visited.
    if (Sorted && fObjects.size() < UnsortedFrom)
        SortObjects();
    return listed;
}

bool TPXPortableDevices::FindFilesOfType(const QString& deviceID, const QString& folderID,
                                         const QString& fileExtensions, int maxDepth) {
    // Folders aren't kept but are still searched down to `maxDepth`. Empty extensions accept each
    // file.
    return Find(deviceID, folderID, {{pxwFile}, maxDepth, fileExtensions});
}

bool TPXPortableDevices::FindFilesOfType(const QString& folderID, const QString& fileExtensions,
                                         int maxDepth) {
    return FindFilesOfType({}, folderID, fileExtensions, maxDepth);
}

bool TPXPortableDevices::FindFilesByName(const QString& deviceID, const QString& folderID,
                                         const QString& searchText, TPXWPDObjectTypes types, int maxDepth) {
    // The mask is set even if `searchText` is empty, in which case nothing is found.
    return Find(deviceID, folderID, {.Types = types, .MaxDepth = maxDepth, .NameMask = searchText});
}

bool TPXPortableDevices::FindFilesByName(const QString& folderID, const QString& searchText,
                                         TPXWPDObjectTypes types, int maxDepth) {
    return FindFilesByName({}, folderID, searchText, types, maxDepth);
}

// Paths

TPXPortableDevices::TPathParts TPXPortableDevices::SplitPath(const QString& deviceID, const QString& path) {
    // Without a device in the path, the arguments are passed on as they are. Otherwise
    // "WPD:Camera\Card\DCIM" is split at the first separator after the device, index 6 of the
    // rest, into "Camera" and "Card\DCIM". The name "Camera" is then replaced by the ID of that
    // device.
    TPathParts parts{deviceID, path};
    if (IsPortableDevicePath(path)) {
        const QString rest = path.startsWith(u"WPD:") ? path.mid(4) : path;
        // A device ID is searched for its end only after its prefix, so that a separator within
        // the prefix isn't taken for the end of the ID.
        const qsizetype from = rest.startsWith(DeviceIdPrefix) ? DeviceIdPrefix.size() : 0;
        // The replacement keeps the length, so the index also fits `rest`, whichever separator was
        // used there.
        const qsizetype end = WithBackslashes(rest).indexOf(u'\\', from);
        // Without a separator `end` is -1. Then `left` returns the whole text as the device, and
        // the folder is empty.
        parts = {rest.left(end), end < 0 ? QString() : rest.mid(end + 1)};
    }
    // What doesn't look like an ID is taken for a name. Looking it up refreshes the devices and
    // drops the listed objects.
    if (!parts.DeviceID.isEmpty() && !parts.DeviceID.startsWith(DeviceIdPrefix)) {
        parts.DeviceID = LookupDeviceID(parts.DeviceID);
        parts.IsDeviceMissing = parts.DeviceID.isEmpty();
    }
    return parts;
}

// `rest` has backslashes as separators and at its end.
QString TPXPortableDevices::FindFolder(IPortableDevice& device, const QString& folderID,
                                       const QString& rest) {
    // Goes down one level per call and returns the ID of the last folder of the path, or an empty
    // text. A folder that can't be read counts as one without children.
    std::vector<TDeviceObject> children;
    try {
        children = device.Children(folderID);
    } catch (const EDeviceError& error) {
        Log(QStringLiteral("EnumObjects Failure: %1").arg(error.Code));
    }
    // If the names of two folders differ only in case, the exact match comes first.
    std::stable_partition(children.begin(), children.end(),
                          [&](const auto& child) { return rest.startsWith(child.Name); });
    for (const TDeviceObject& child : children) {
        // Whole names are compared rather than pieces of the path, so a name that itself has a
        // separator can match too. The backslash at the end keeps "DC" from matching "DCIM\". For
        // "DCIM\100\", the child "DCIM" matches, and the search goes on with "100\".
        const QString name = WithBackslashes(child.Name) + u'\\';
        if (child.Kind == TDeviceObjectKind::File || !rest.startsWith(name, Qt::CaseInsensitive))
            continue;
        if (name.size() == rest.size())
            return child.Id;
        Log("Process sub-folder...");
        // If the rest of the path isn't found here, the loop goes on, as a sibling whose name
        // differs only in case may have it.
        if (const QString found = FindFolder(device, child.Id, rest.mid(name.size())); !found.isEmpty())
            return found;
    }
    return {};
}

// `path` starts at the root of the device and must not name the device; the other overload splits
// that off. A given device becomes the active one even if the path isn't found.
QString TPXPortableDevices::PathToFolderID(const QString& deviceID, const QString& path) {
    if (path.isEmpty())
        return {};
    fLastError.clear();
    if (!deviceID.isEmpty())
        SetActiveDeviceID(deviceID);
    const std::shared_ptr<IPortableDevice> device = OpenDevice(fActiveDeviceID);
    if (!device)
        return {};
    const QString id =
        FindFolder(*device, DeviceObjectId.toString(), WithTrailingBackslash(WithBackslashes(path)));
    if (id.isEmpty())
        fLastError = "Unable to locate path: " + path;
    return id;
}

QString TPXPortableDevices::PathToFolderID(const QString& path) {
    const TPathParts parts = SplitPath({}, path);
    if (!parts.IsDeviceMissing)
        return PathToFolderID(parts.DeviceID, parts.Folder);
    fLastError = "Unable to locate path: " + path;
    return {};
}

bool TPXPortableDevices::NavigateToFolderPath(const QString& deviceID, const QString& path,
                                              bool includeSubFolders, TPXWPDObjectTypes types) {
    const TPathParts parts = SplitPath(deviceID, path);
    // The active device must not be searched instead, although it may have a folder of the same name.
    if (parts.IsDeviceMissing) {
        // If the refresh during the lookup left an error, that explains more than the general
        // text, so it is kept.
        if (fLastError.isEmpty())
            fLastError = "Unable to locate path: " + path;
        return false;
    }
    fLastError.clear();
    // A path that names just the device leads to its root. Without a device there is nothing to
    // list.
    if (parts.Folder.isEmpty())
        return !parts.DeviceID.isEmpty() &&
               NavigateToFolderID(parts.DeviceID, {}, includeSubFolders, FilesAndFolders);
    if (!parts.DeviceID.isEmpty())
        SetActiveDeviceID(parts.DeviceID);
    // Held until the end, while `PathToFolderID` and the listing open the device for themselves.
    const std::shared_ptr<IPortableDevice> connection = OpenDevice(fActiveDeviceID);
    const QString folderID = connection ? PathToFolderID({}, parts.Folder) : QString();
    return !folderID.isEmpty() && NavigateToFolderID({}, folderID, includeSubFolders, types);
}

bool TPXPortableDevices::NavigateToFolderPath(const QString& path, bool includeSubFolders,
                                              TPXWPDObjectTypes types) {
    return NavigateToFolderPath({}, path, includeSubFolders, types);
}

}
