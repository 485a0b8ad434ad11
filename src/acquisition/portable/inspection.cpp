// The full properties of an object, and the capabilities of a device.
#include "acquisition/portable/object_records.h"
#include "acquisition/pxxWPD.h"

namespace pixolan {

// Compares whole MIME types, case-sensitively, so parameters or capitals in the text prevent a
// match. "application/octet-stream" is listed and gives UNSPECIFIED, whereas an unlisted type such
// as "application/pdf" gives UNKNOWN.
static TWPDObjectFormat FormatOf(const QString& mimeType) {
    static constexpr std::pair<const char*, TWPDObjectFormat> Formats[] = {
        {"application/msword", _WPD_OBJECT_FORMAT_MICROSOFT_WORD},
        {"application/octet-stream", _WPD_OBJECT_FORMAT_UNSPECIFIED},
        {"application/pkix-cert", _WPD_OBJECT_FORMAT_X509V3CERTIFICATE},
        {"application/vnd.ms-asf", _WPD_OBJECT_FORMAT_ASF},
        {"application/vnd.ms-excel", _WPD_OBJECT_FORMAT_MICROSOFT_EXCEL},
        {"application/vnd.ms-powerpoint", _WPD_OBJECT_FORMAT_MICROSOFT_POWERPOINT},
        {"application/vnd.ms-wpl", _WPD_OBJECT_FORMAT_WPLPLAYLIST},
        {"application/x-mimearchive", _WPD_OBJECT_FORMAT_MHT_COMPILED_HTML},
        {"application/x-ms-dos-executable", _WPD_OBJECT_FORMAT_EXECUTABLE},
        {"application/x-ms-wim", _WPD_OBJECT_FORMAT_WINDOWSIMAGEFORMAT},
        {"application/x-shellscript", _WPD_OBJECT_FORMAT_SCRIPT},
        {"application/x-x509-ca-cert", _WPD_OBJECT_FORMAT_X509V3CERTIFICATE},
        {"application/xml", _WPD_OBJECT_FORMAT_XML},
        {"audio/aac", _WPD_OBJECT_FORMAT_AAC},
        {"audio/flac", _WPD_OBJECT_FORMAT_FLAC},
        {"audio/mp2", _WPD_OBJECT_FORMAT_MP2},
        {"audio/mp4", _WPD_OBJECT_FORMAT_M4A},
        {"audio/mpeg", _WPD_OBJECT_FORMAT_MP3},
        {"audio/ogg", _WPD_OBJECT_FORMAT_OGG},
        {"audio/x-aiff", _WPD_OBJECT_FORMAT_AIFF},
        {"audio/x-mpegurl", _WPD_OBJECT_FORMAT_M3UPLAYLIST},
        {"audio/x-ms-asx", _WPD_OBJECT_FORMAT_ASXPLAYLIST},
        {"audio/x-ms-wma", _WPD_OBJECT_FORMAT_WMA},
        {"audio/x-pn-audibleaudio", _WPD_OBJECT_FORMAT_AUDIBLE},
        {"audio/x-scpls", _WPD_OBJECT_FORMAT_PLSPLAYLIST},
        {"audio/x-wav", _WPD_OBJECT_FORMAT_WAVE},
        {"image/bmp", _WPD_OBJECT_FORMAT_BMP},
        {"image/gif", _WPD_OBJECT_FORMAT_GIF},
        {"image/jp2", _WPD_OBJECT_FORMAT_JP2},
        {"image/jpeg", _WPD_OBJECT_FORMAT_EXIF},
        {"image/jpx", _WPD_OBJECT_FORMAT_JPX},
        {"image/png", _WPD_OBJECT_FORMAT_PNG},
        {"image/tiff", _WPD_OBJECT_FORMAT_TIFF},
        {"image/vnd.microsoft.icon", _WPD_OBJECT_FORMAT_ICON},
        {"image/x-canon-crw", _WPD_OBJECT_FORMAT_CIFF},
        {"image/x-photo-cd", _WPD_OBJECT_FORMAT_PCD},
        {"image/x-pict", _WPD_OBJECT_FORMAT_PICT},
        {"text/calendar", _WPD_OBJECT_FORMAT_ICALENDAR},
        {"text/html", _WPD_OBJECT_FORMAT_HTML},
        {"text/plain", _WPD_OBJECT_FORMAT_TEXT},
        {"text/vcard", _WPD_OBJECT_FORMAT_VCARD3},
        {"video/3gpp", _WPD_OBJECT_FORMAT_3GP},
        {"video/mp4", _WPD_OBJECT_FORMAT_MP4},
        {"video/mpeg", _WPD_OBJECT_FORMAT_MPEG},
        {"video/x-ms-wmv", _WPD_OBJECT_FORMAT_WMV},
        {"video/x-msvideo", _WPD_OBJECT_FORMAT_AVI},
    };
    for (const auto& [name, format] : Formats)
        if (mimeType == QLatin1String(name))
            return format;
    return _WPD_OBJECT_FORMAT_UNKNOWN;
}

namespace {

// One row serves two purposes: `ContentOf` matches files by the prefixes, and
// `EnumDeviceProperties` lists the names. A row without prefixes, like FOLDER, is therefore listed
// but never matched.
struct TContentKind {
    TWPDContentType Type;
    const char* Name;
    // Unused places are null, which `ContentOf` has to skip. PLAYLIST fills all four, so a fifth
    // prefix needs a larger array.
    std::array<const char*, 4> MimePrefixes;
};

// Makes the first two members of a row from one word, so that value and name can't diverge: IMAGE
// gives _WPD_CONTENT_TYPE_IMAGE and "WPD_CONTENT_TYPE_IMAGE".
#define PX_CONTENT(kind) _WPD_CONTENT_TYPE_##kind, "WPD_CONTENT_TYPE_" #kind
// The first kind that matches a file is used.
constexpr TContentKind ContentKinds[] = {
    {PX_CONTENT(FOLDER), {}},
    {PX_CONTENT(PLAYLIST), {"audio/x-mpegurl", "audio/x-scpls", "audio/x-ms-asx", "application/vnd.ms-wpl"}},
    {PX_CONTENT(CALENDAR), {"text/calendar"}},
    {PX_CONTENT(CONTACT), {"text/vcard"}},
    {PX_CONTENT(CERTIFICATE), {"application/pkix-cert", "application/x-x509"}},
    {PX_CONTENT(EMAIL), {"message/"}},
    {PX_CONTENT(PROGRAM), {"application/x-ms-dos-executable", "application/x-shellscript"}},
    {PX_CONTENT(IMAGE), {"image/"}},
    {PX_CONTENT(VIDEO), {"video/", "application/vnd.ms-asf"}},
    {PX_CONTENT(AUDIO), {"audio/"}},
    {PX_CONTENT(DOCUMENT), {"text/", "application/pdf", "application/msword", "application/vnd."}},
    {PX_CONTENT(GENERIC_FILE), {}},
};
#undef PX_CONTENT

}

// Special rows must stay above general ones. "audio/x-mpegurl" is a PLAYLIST only because that row
// precedes "audio/", and "application/vnd.ms-asf" is a VIDEO only because that row precedes
// DOCUMENT with its "application/vnd.".
static TWPDContentType ContentOf(const QString& mimeType) {
    for (const TContentKind& kind : ContentKinds)
        for (const char* prefix : kind.MimePrefixes)
            if (prefix && mimeType.startsWith(QLatin1String(prefix)))
                return kind.Type;
    return _WPD_CONTENT_TYPE_GENERIC_FILE;
}

// Resets `props` before trying the device, so an empty device ID returns false and leaves default
// values, not those of an earlier object.
bool TPXPortableDevices::GetObjectAdvancedProps(const QString& deviceID, const QString& objectID,
                                                TPXWPDObjectAdvancedProps& props) {
    const QString id = objectID; // may be a member of `props`
    props = {};
    return !deviceID.isEmpty() && WithDevice(deviceID, [&](IPortableDevice& device) {
        const TDeviceObject object = device.Object(id);
        // Sets only the fields that all records share; the IDs, format and content type are added
        // below.
        FillObjectRecord(props, object);
        // The object's ID also serves as its persistent one.
        props.ObjectID = props.PersistentUniqueID = id;
        props.ParentID = object.ParentId;
        if (object.Kind == TDeviceObjectKind::File) {
            // The type is derived from the name alone; the file's content is not read. For
            // "image/jpeg", the two lookups give the format EXIF and the content type IMAGE.
            const QString mimeType = MimeTypeOfName(object.Name);
            props.ObjectFormat = FormatOf(mimeType);
            props.ContentType = ContentOf(mimeType);
        } else {
            // Folders and all kinds other than files have properties but no data format. Of these,
            // only a folder gets the FOLDER type; the rest count as functional objects.
            props.ObjectFormat = _WPD_OBJECT_FORMAT_PROPERTIES_ONLY;
            props.ContentType = object.Kind == TDeviceObjectKind::Folder
                                    ? _WPD_CONTENT_TYPE_FOLDER
                                    : _WPD_CONTENT_TYPE_FUNCTIONAL_OBJECT;
        }
    });
}

// Without an active device, the ID passed on is empty, and the result is false.
bool TPXPortableDevices::GetObjectAdvancedProps(const QString& objectID, TPXWPDObjectAdvancedProps& props) {
    return GetObjectAdvancedProps(fActiveDeviceID, objectID, props);
}

// Only the ID is taken from the list entry; the properties are read from the active device again.
bool TPXPortableDevices::GetObjectAdvancedProps(int index, TPXWPDObjectAdvancedProps& props) {
    return GetObjectAdvancedProps(GetObjects(index).ID, props);
}

// Has a lasting side effect: a device ID that is given becomes the active device, and later calls
// without a device ID use it. An empty one keeps the current device.
QString TPXPortableDevices::LookupObjectFriendlyName(const QString& deviceID, const QString& objectID) {
    // The copy keeps its value even if the argument refers to a string that `SetActiveDeviceID`
    // changes.
    const QString id = objectID;
    if (!deviceID.isEmpty())
        SetActiveDeviceID(deviceID);
    TPXWPDObjectAdvancedProps props;
    // The result is not checked, because after a failure `props` still holds a default name to
    // return.
    GetObjectAdvancedProps(id, props);
    return props.FriendlyName;
}

QString TPXPortableDevices::LookupObjectFriendlyName(const QString& objectID) {
    return LookupObjectFriendlyName({}, objectID);
}

// Returns the category of each command that the device supports.
static QStringList CommandCategories(const TDeviceAbilities& abilities) {
    // Has one row per command, not per category, so names repeat on purpose. A device that writes
    // and deletes yields OBJECT_MANAGEMENT three times; with pictures as well, the list has 9
    // names.
    const std::pair<const char*, bool> commands[] = {
        {"WPD_CATEGORY_COMMON", true}, // cancel
        {"WPD_CATEGORY_CAPABILITIES", true},
        {"WPD_CATEGORY_OBJECT_ENUMERATION", true},
        {"WPD_CATEGORY_OBJECT_PROPERTIES", true},
        {"WPD_CATEGORY_OBJECT_RESOURCES", true},
        {"WPD_CATEGORY_OBJECT_MANAGEMENT", abilities.Writes}, // a file
        {"WPD_CATEGORY_OBJECT_MANAGEMENT", abilities.Writes}, // a folder
        {"WPD_CATEGORY_OBJECT_MANAGEMENT", abilities.Deletes},
        {"WPD_CATEGORY_STILL_IMAGE_CAPTURE", abilities.TakesPictures},
    };
    QStringList names;
    for (const auto& [name, isSupported] : commands)
        if (isSupported)
            names << name;
    return names;
}

// Collects everything from the device first and only then writes the lines. As the list is cleared
// before the device is opened, no lines of an earlier call remain after a failure.
bool TPXPortableDevices::EnumDeviceProperties(const QString& deviceID, QStringList& lines) {
    lines.clear();
    return WithDevice(deviceID, [&](IPortableDevice& device) {
        struct TCategory {
            QString Name;
            QStringList Objects;
            QStringList ContentTypes;
        };
        const QString root = DeviceObjectId.toString();
        const TDeviceAbilities abilities = device.Abilities();
        TCategory storages{"WPD_FUNCTIONAL_CATEGORY_STORAGE"};
        // Every direct child of the device's root object is reported as a storage.
        for (const TDeviceObject& storage : device.Children(root))
            storages.Objects << storage.Id;
        for (const TContentKind& kind : ContentKinds)
            storages.ContentTypes << kind.Name;
        // `storages` is copied here, so it must be complete by now. The DEVICE category has no
        // content types, which leaves its "Content types: " line without names.
        std::vector<TCategory> categories{{"WPD_FUNCTIONAL_CATEGORY_DEVICE", {root}}, storages};
        if (abilities.TakesPictures)
            categories.push_back(
                {"WPD_FUNCTIONAL_CATEGORY_STILL_IMAGE_CAPTURE", {root}, {"WPD_CONTENT_TYPE_IMAGE"}});

        lines << QStringLiteral("Category Count: %1").arg(categories.size());
        // Numbers count from 1, and those of the objects restart in each category. A camera that
        // takes pictures and has two storages gives "Category Count: 3", with the storages as
        // objects 1 and 2 of category 2.
        for (int number = 1; const TCategory& category : categories) {
            lines << QStringLiteral("Category %1: ").arg(number++) + category.Name;
            lines << QStringLiteral("Category Objects Count: %1").arg(category.Objects.size());
            for (int objectNumber = 1; const QString& id : category.Objects)
                lines << QStringLiteral("Category Object %1: ").arg(objectNumber++) + id;
            lines << "Content types: " + category.ContentTypes.join(u',');
        }
        lines << "Supported Commands: " + CommandCategories(abilities).join(u',');
    });
}

}
