// Devices, their trees of items, and the properties of both.
#include <QTreeWidget>

#include "acquisition/pxwia.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/errors.h"
#include "foundation/storage/bits.h"
#include "foundation/text/texts.h"
#include "platform/scanners/scanner.h"

namespace pixolan {

// The flags have the order of the enumeration, starting with witImage.
static TPXWiaItemType ItemTypeOf(TImagingItem& item) {
    const uint32_t flags = item.ItemType();
    // Shifting by one makes room for the kind at position 0, which has no flag. The folder flag 4
    // becomes 8, bit 3, which is witFolder. The removed flag is the highest of the 32 bits and
    // would be shifted out, so it is masked off here and added below.
    auto type = TPXWiaItemType::FromBits((flags & WiaItemTypeMask & ~WiaItemTypeRemoved) << 1);
    if (flags & WiaItemTypeRemoved)
        type.Include(witRemoved);
    if (flags & WiaItemTypeMask)
        type.Include(witMask);
    return type;
}

// Devices

void TPXWia::ListDevices() {
    // A filled list is reused until Refresh clears it. An empty one isn't remembered as a result,
    // so with no devices the search runs again on each call.
    if (!fDevicesInfo.empty())
        return;
    std::vector<TPXWiaDeviceInfo> devices;
    for (const TImagingDeviceInfo& device : ListImagingDevices())
        devices.push_back({device.Name, device.Id, TPXWiaDeviceType(int(device.Kind) - 1),
                           device.DriverVersion, device.Port, device.Server, device.Vendor});
    // The list is replaced in one step at the end, so an exception during the search leaves it
    // empty and not half filled.
    fDevicesInfo = std::move(devices);
}

int TPXWia::DevicesInfoCount() {
    // The result is ignored on purpose: the devices are counted even if the first one can't be
    // connected.
    CheckConnected();
    ListDevices();
    return int(fDevicesInfo.size());
}

// A negative index throws, while one past the end gives nullptr, which Connect takes as a failure.
const TPXWiaDeviceInfo* TPXWia::GetDevicesInfo(int index) {
    if (index < 0)
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, index));
    ListDevices();
    return size_t(index) < fDevicesInfo.size() ? &fDevicesInfo[size_t(index)] : nullptr;
}

// Ignores case and returns the first match, so of two devices with the same name the second can be
// reached only by its index.
int TPXWia::SourceNameToIndex(const QString& name) {
    ListDevices();
    for (size_t index = 0; index < fDevicesInfo.size(); ++index)
        if (fDevicesInfo[index].Name.compare(name, Qt::CaseInsensitive) == 0)
            return int(index);
    return -1;
}

// Lists the devices anew but keeps the open connection. Clearing the list is what makes
// ListDevices search again. If the connected device has moved from index 0 to 1, fCurrentIndex
// follows it by its ID; if it is no longer listed, the index stays as it was.
void TPXWia::Refresh() {
    ForgetScanners();
    fDevicesInfo.clear();
    DevicesInfoCount();
    // The index of the connected device may have changed.
    const auto connected =
        std::ranges::find(fDevicesInfo, GetDeviceProperty(WIA_DIP_DEV_ID).toString(), &TPXWiaDeviceInfo::ID);
    if (connected != fDevicesInfo.end())
        fCurrentIndex = int(connected - fDevicesInfo.begin());
}

bool TPXWia::Connect(int index) {
    // The former connection is given up first, so after a failure nothing is connected, although
    // fCurrentIndex already holds the new index.
    fRoot.reset();
    fCurrentIndex = index;
    const TPXWiaDeviceInfo* info = index < 0 ? nullptr : GetDevicesInfo(index);
    if (!info)
        return false;
    fIsCamera = info->DeviceType == pxwDigitalCamera;
    const bool isScanner = info->DeviceType == pxwScanner;
    // Scanners are kept by ID and used again when the program returns to them, while a camera gets
    // a new object on each connection.
    std::shared_ptr<TImagingItem> device = isScanner ? fScanners[info->ID] : nullptr;
    if (!device)
        device = CreateImagingDevice(QString(info->ID), [this](TImagingEvent event) { NoteEvent(event); });
    if (!device)
        return false;
    if (isScanner)
        fScanners[info->ID] = device;
    fRoot = std::make_unique<TPXWiaItem>();
    fRoot->This = device;
    fRoot->ItemType = ItemTypeOf(*device);
    // Off for a camera, so that Transfer fetches a stored picture until the program asks for a new
    // one.
    TakePicture = !fIsCamera;
    UpdateItems();
    return true;
}

// Connects to the first device if there is no connection. Most methods start with this, so reading
// a property can open a device.
bool TPXWia::CheckConnected() {
    return fRoot || Connect(0);
}

bool TPXWia::ConnectTo(int index) {
    if (!Connect(index))
        return false;
    // The owner is told here and not in Connect, so the silent connection made by CheckConnected
    // doesn't change the selected API.
    if (fOwner)
        fOwner->SelectApi(pxaWIA);
    return true;
}

bool TPXWia::ConnectTo(const QString& name) {
    const int index = SourceNameToIndex(name);
    return index >= 0 && ConnectTo(index);
}

// The tree

void TPXWia::AddChildren(TPXWiaItem& parent, const TImagingItems& children) {
    for (const std::shared_ptr<TImagingItem>& child : children) {
        // The items are allocated one by one, so their addresses hold while the vector grows. The
        // recursion below and the tree view depend on that.
        TPXWiaItem& item = *parent.Children.emplace_back(std::make_unique<TPXWiaItem>());
        item.This = child;
        item.ItemType = ItemTypeOf(*child);
        if (item.ItemType.Has(witFolder))
            AddChildren(item, child->Children());
    }
}

// Reads the whole tree again over one connection that is held open. This destroys the former
// items, so pointers to them, including those in a filled tree view, must not be used afterwards.
void TPXWia::UpdateItems() {
    if (!fRoot)
        return;
    const std::shared_ptr<void> connection = fRoot->This->KeepOpen();
    fRoot->Children.clear();
    AddChildren(*fRoot, fRoot->This->Children());
}

// Searches depth first: a picture in the first folder comes before a picture that follows that
// folder.
static TPXWiaItem* FirstImage(TPXWiaItem& parent) {
    for (const std::unique_ptr<TPXWiaItem>& child : parent.Children)
        if (TPXWiaItem* image = child->ItemType.Has(witImage) ? child.get() : FirstImage(*child))
            return image;
    return nullptr;
}

// Turns a null item into the first image, connecting if needed. The result is null if there is no
// device or no image, and callers must check for it.
TPXWiaItem* TPXWia::Resolve(TPXWiaItem* item) {
    return item || !CheckConnected() ? item : FirstImage(*fRoot);
}

static QString DescriptionOf(TPXWiaItemType type) {
    // The position of a word is its TPXWiaItemKind. The empty word at 18 holds its place so that
    // Removed stays at 19. An item that is both image and file gives " (  Image File )".
    static constexpr const char* Words[] = {
        " Free",     " Image",     " File",           " Folder",    " Root",      " Analyze", " Audio",
        " Device",   " Deleted",   " Disconnected",   " HPanorama", " VPanorama", " Burst",   " Storage",
        " Transfer", " Generated", " HasAttachments", " Video",     "",           " Removed"};
    QString text = " ( ";
    for (size_t kind = 0; kind < std::size(Words); ++kind)
        if (type.Has(TPXWiaItemKind(kind)))
            text += Words[kind];
    return text + " )";
}

static QTreeWidgetItem* NodeOf(TPXWia& wia, TPXWiaItem& item, bool describe) {
    auto* node = new QTreeWidgetItem;
    node->setText(0, wia.GetItemProperty(WIA_IPA_ITEM_NAME, &item).toString() +
                         (describe ? DescriptionOf(item.ItemType) : QString()));
    // The node holds the bare address of the item, which is valid until the children are next
    // cleared.
    node->setData(0, Qt::UserRole, QVariant::fromValue<void*>(&item));
    for (const std::unique_ptr<TPXWiaItem>& child : item.Children)
        if (!wia.IsItemDeleted(*child))
            node->addChild(NodeOf(wia, *child, describe));
    return node;
}

void TPXWia::FillTreeView(QTreeWidget& tree, bool includeDescription) {
    if (CheckConnected())
        tree.addTopLevelItem(NodeOf(*this, *fRoot, includeDescription));
}

bool TPXWia::GetItemThumbnail(TPXWiaItem* item, TPXBitmap& bitmap) {
    const QByteArray rows = GetItemProperty(WIA_IPC_THUMBNAIL, item).toByteArray();
    const int width = GetItemProperty(WIA_IPC_THUMB_WIDTH, item).toInt();
    const int height = GetItemProperty(WIA_IPC_THUMB_HEIGHT, item).toInt();
    const int64_t step = CalcRowLength(width, 24);
    // The width is tested before the division, as a row length of 0 would otherwise divide by
    // zero.
    if (width < 1 || height < 1 || rows.size() / step < height || !bitmap.Allocate(width, height, px24RGB))
        return false;
    // The rows arrive bottom up, so with a height of 3, row 0 goes to scanline 2. For a width of
    // 5, 15 bytes are copied and the padding up to step is left behind.
    for (int row = 0; row < height; ++row)
        std::memcpy(bitmap.Scanline(height - 1 - row), rows.constData() + row * step, size_t(width) * 3);
    return true;
}

void TPXWia::DeleteItem(TPXWiaItem& item) {
    // Copies the pointer, as the event for the deletion may cause the tree to be read again.
    std::shared_ptr(item.This)->Delete();
}

bool TPXWia::IsItemDeleted(TPXWiaItem& item) {
    // Asks the device again, since the stored ItemType dates from when the tree was read.
    return ItemTypeOf(*item.This).Has(witDeleted);
}

void TPXWia::NoteEvent(TImagingEvent event) {
    static_assert(int(TImagingEvent::ItemDeleted) + 1 == pxeItemDeleted);
    // The program's events are numbered one higher than those of the device, which the assertion
    // checks for ItemDeleted.
    fLastEvent = TPXWiaEvent(int(event) + 1);
    Fire(OnItemsTreeUpdated, this);
}

// Properties

static QVariant ForProgram(const QVariant& value) {
    // GUIDs reach the program as text in braces. SetItemPropertyVariant does the reverse.
    return value.typeId() == QMetaType::QUuid ? GUIDToAnsiStr(value.toUuid(), "{", "-", "}") : value;
}

QVariant TPXWia::GetItemProperty(uint32_t property, TPXWiaItem* item) {
    item = Resolve(item);
    const std::optional<TImagingValue> value = item ? item->This->Read(property) : std::nullopt;
    return value ? ForProgram(value->Value) : QVariant();
}

bool TPXWia::SetItemPropertyVariant(uint32_t property, const QVariant& value, TPXWiaItem* item) {
    const std::optional<QUuid> guid =
        value.typeId() == QMetaType::QString ? TextToGUID(value.toString().left(38)) : std::nullopt;
    item = Resolve(item);
    return item && item->This->Write(property, guid ? QVariant(*guid) : value);
}

QVariant TPXWia::GetDeviceProperty(uint32_t property) {
    // The connection is checked first because a null Device() would be resolved to the first image
    // and not to the device.
    return CheckConnected() ? GetItemProperty(property, Device()) : QVariant();
}

bool TPXWia::SetDevicePropertyVariant(uint32_t property, const QVariant& value) {
    return CheckConnected() && SetItemPropertyVariant(property, value, Device());
}

void TPXWia::GetItemPropertyAttrib(uint32_t property, TPXWiaItem* item, TPXWiaAttrib& attrib,
                                   TPXWiaValues& values) {
    values = {};
    item = Resolve(item);
    if (!item)
        return;
    // A property that can't be read counts as having no access flags, which clears attrib. Without
    // an item, the return above leaves attrib untouched.
    const TImagingValue value = item->This->Read(property).value_or(TImagingValue{.Access = 0});
    attrib = TPXWiaAttrib::FromBits(uint8_t(value.Access & 0x7F));
    if (value.Access & WIA_PROP_CACHEABLE)
        attrib.Include(pxwaCacheable);
    const QVariantList& valid = value.Valid;
    // WIA gives a range as minimum, nominal, maximum and step, and the middle two change places
    // here: 50, 300, 600, 1 becomes 50, 600, 300, 1. Missing entries become 0.
    if (attrib.Has(pxwaRange))
        values = {valid.value(0, 0), valid.value(2, 0), valid.value(1, 0), valid.value(3, 0)};
    if (attrib.Has(pxwaList) && valid.value(0).typeId() == QMetaType::QUuid) {
        std::ranges::transform(valid, std::back_inserter(values.Values), ForProgram);
    } else if (attrib.Has(pxwaList)) {
        // Other lists start with their count and the nominal value, so 3, 200, 100, 200, 300 gives
        // normal 200 and the values 100, 200 and 300. A list of GUIDs has no such head and is
        // taken whole above.
        values.normal = valid.value(1, 0);
        values.Values = valid.mid(2, valid.value(0).toInt());
    }
    if (attrib.Has(pxwaFlag))
        values.normal = valid.value(0, 0);
}

TPXDocumentCapabilities TPXWia::DocumentCapabilities() {
    constexpr TPXDocumentCapability ByBit[] = {pxdcFeeder,        pxdcFlatbed,          pxdcDuplexer,
                                               pxdcDetectFlatbed, pxdcDetectByScanning, pxdcDetectFeeder};
    const int bits = GetDeviceProperty(WIA_DPS_DOCUMENT_HANDLING_CAPABILITIES).toInt();
    TPXDocumentCapabilities capabilities;
    for (size_t bit = 0; bit < std::size(ByBit); ++bit)
        if (bits >> bit & 1)
            capabilities.Include(ByBit[bit]);
    return capabilities;
}

TPXDocumentStatus TPXWia::DocumentStatus() {
    return TPXDocumentStatus::FromBits(
        uint8_t(GetDeviceProperty(WIA_DPS_DOCUMENT_HANDLING_STATUS).toInt() & 0x3F));
}

// Odd sides are vertical, and the number of a vertical property is that of the horizontal one plus 1.
double TPXWia::AcquireFrame(int side) {
    if (side < 0 || side > 3)
        return 0;
    const uint32_t down = side % 2;
    const double dpi = GetItemProperty(WIA_IPS_XRES + down).toDouble();
    // Sides 0 and 1 are the position itself, and 2 and 3 add the extent. At 300 dpi, with a
    // position of 150 and an extent of 600, side 0 is 0.5 inches and side 2 is 2.5.
    const double extent = side < 2 ? 0 : GetItemProperty(WIA_IPS_XEXTENT + down).toDouble();
    return dpi == 0 ? 0 : (GetItemProperty(WIA_IPS_XPOS + down).toDouble() + extent) / dpi;
}

void TPXWia::SetAcquireFrame(int side, double inches) {
    if (side < 0 || side > 3 || !std::isfinite(inches))
        return;
    const uint32_t down = side % 2;
    // Clamped because converting a double that doesn't fit into an int is undefined.
    const double pixels = std::clamp(inches * GetItemProperty(WIA_IPS_XRES + down).toDouble(), -1e9, 1e9);
    // Setting side 0 or 1 moves the frame and keeps its extent. The extent for side 2 or 3 is
    // measured from the current position, so set the position first: at 300 dpi and position 150,
    // 2.5 inches gives 750 - 150 = 600.
    if (side < 2)
        SetItemProperty(WIA_IPS_XPOS + down, int(pixels));
    else
        SetItemProperty(WIA_IPS_XEXTENT + down,
                        std::abs(int(pixels - GetItemProperty(WIA_IPS_XPOS + down).toInt())));
}

}
