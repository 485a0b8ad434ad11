/*
 * Reads the resources of a Windows executable and gives access to them by type, name or index. The
 * constructor loads the section that holds the resource directory and turns the directory tree
 * into a list of types with their names, offsets and sizes. Lookups then work on that list, and
 * the buffers they return point into the loaded section, so they must not outlive the extractor.
 * Icons and cursors are stored as single pictures plus groups that refer to them by number; the
 * group methods follow these references in both directions. Offsets from the file are checked
 * against the section before bytes are read.
 */
#include "foundation/storage/resources.h"

#include <algorithm>

#include <QtEndian>

#include "foundation/definitions/errors.h"
#include "platform/files/streams.h"

namespace pixolan {

// Marks a resource that has a number instead of a text: 3 becomes "INTRESOURCE:3". Group frames
// build their names in the same way, so that the two can be compared.
static constexpr char NumberPrefix[] = "INTRESOURCE:";

struct TStandardType {
    TPXResourceType Type;
    int Number;
    const char* Name;
};
static constexpr TStandardType StandardTypes[] = {
    {pxtrCursor, 1, "Cursor"},
    {pxtrBitmap, 2, "Bitmap"},
    {pxtrIcon, 3, "Icon"},
    {pxtrMenu, 4, "Menu"},
    {pxtrDialog, 5, "Dialog"},
    {pxtrString, 6, "String"},
    {pxtrFontDir, 7, "FontDir"},
    {pxtrFont, 8, "Font"},
    {pxtrAccelerator, 9, "Accelerator"},
    {pxtrRCData, 10, "RCData"},
    {pxtrMessageTable, 11, "MessageTable"},
    {pxtrGroupCursor, 12, "GroupCursor"},
    {pxtrGroupIcon, 14, "GroupIcon"},
    {pxtrVersion, 16, "Version"},
    {pxtrDlgInclude, 17, "DlgInclude"},
    {pxtrPlugPlay, 19, "PlugPlay"},
    {pxtrVXD, 20, "VXD"},
    {pxtrAniCursor, 21, "AniCursor"},
    {pxtrAniIcon, 22, "AniIcon"},
    {pxtrHTML, 23, "HTML"},
    {pxtrManifest, 24, "Manifest"},
};

// Reads a little-endian number; one outside of the bytes is 0.
template <typename T>
static T NumberAt(QByteArrayView bytes, uint64_t offset) {
    // Offsets are 64 bits wide, so adding up 32-bit values from the file can't wrap round and pass
    // this check.
    if (offset + sizeof(T) > uint64_t(bytes.size()))
        return 0;
    return qFromLittleEndian<T>(bytes.data() + offset);
}

// Finds the section with the resource directory and reads only that.
bool TPXResourceExtractor::LoadSection(const QString& fileName) {
    TFileStream file(fileName, fmOpenRead);
    // The headers are at the beginning. Even those of 65,535 sections fit into this size.
    QByteArray headers = file.ReadBytes(4 << 20);
    uint32_t start = NumberAt<uint32_t>(headers, 0x3C);
    // The signature contains zero bytes, hence the explicit length. In a file too short for the
    // field at 0x3C, start is 0 and the comparison fails at "MZ".
    if (!headers.startsWith("MZ") || headers.mid(start, 4) != QByteArrayView("PE\0\0", 4))
        return false;
    // The signature takes 4 bytes and the file header 20. The optional header follows, and behind
    // it, at the size stored in the file header, the section table.
    uint64_t options = uint64_t(start) + 24;
    uint16_t sectionCount = NumberAt<uint16_t>(headers, start + 6ull);
    uint64_t sections = options + NumberAt<uint16_t>(headers, start + 20ull);
    constexpr uint16_t For64Bit = 0x20B;
    // The 64-bit optional header has wider fields, so its table of directories begins 16 bytes
    // later.
    uint64_t directories = options + (NumberAt<uint16_t>(headers, options) == For64Bit ? 112 : 96);
    constexpr uint64_t ResourceDirectory = 2 * 8;
    // A short optional header may end before this entry. What follows would be section data, so
    // the address is taken as 0.
    uint32_t address = directories + ResourceDirectory < sections
                           ? NumberAt<uint32_t>(headers, directories + ResourceDirectory)
                           : 0;

    for (uint64_t i = 0; i < sectionCount; ++i) {
        uint64_t section = sections + i * 40;
        uint32_t sectionAddress = NumberAt<uint32_t>(headers, section + 12);
        uint32_t size = NumberAt<uint32_t>(headers, section + 16);
        // The first test keeps the subtraction from wrapping. A section at 0x3000 with 0x800 bytes
        // holds the addresses 0x3000 to 0x37FF.
        if (address < sectionAddress || address - sectionAddress >= size)
            continue;
        file.SetPosition(NumberAt<uint32_t>(headers, section + 20));
        fSection = file.ReadBytes(size);
        fSectionAddress = sectionAddress;
        // Directory offsets count from the root, while data addresses count from the start of the
        // image. Both this offset and the section's address are needed to convert them.
        fRoot = address - sectionAddress;
        break;
    }
    // An executable without resources is valid too; its section just stays empty.
    return true;
}

struct TDirectoryEntry {
    uint32_t Name;
    uint32_t Target;
};
static constexpr uint32_t HighBit = 0x80000000; // in a name it stands for a text, in a target for a directory

// Returns the entries of a directory that lie inside the section, but no more than `most`.
static std::vector<TDirectoryEntry> ReadDirectory(QByteArrayView section, uint64_t offset,
                                                  uint64_t most = UINT64_MAX) {
    std::vector<TDirectoryEntry> entries;
    // The header has 16 bytes and counts named and numbered entries separately. With 2 and 3 of
    // them, five entries of 8 bytes follow, up to offset + 56.
    uint64_t count = NumberAt<uint16_t>(section, offset + 12) + NumberAt<uint16_t>(section, offset + 14);
    count = std::min(count, most);
    for (uint64_t at = offset + 16; count > 0 && at + 8 <= uint64_t(section.size()); --count, at += 8)
        entries.push_back({NumberAt<uint32_t>(section, at), NumberAt<uint32_t>(section, at + 4)});
    return entries;
}

static QString EntryText(QByteArrayView section, uint32_t root, uint32_t name) {
    if (!(name & HighBit))
        return NumberPrefix + QString::number(name);
    // The lower 31 bits give the offset of the text from the root: a 16-bit length, then that many
    // UTF-16 units. A text that runs past the section is cut off there.
    uint64_t offset = uint64_t(root) + (name & ~HighBit);
    QString text;
    for (uint64_t left = NumberAt<uint16_t>(section, offset), at = offset + 2;
         left > 0 && at + 2 <= uint64_t(section.size()); --left, at += 2)
        text += QChar(NumberAt<uint16_t>(section, at));
    return text;
}

void TPXResourceExtractor::ReadTypes() {
    // Damaged directories may refer to each other endlessly. An intact section can't have more entries than
    // fit into it.
    int64_t entriesLeft = fSection.size() / 8;
    // All entries of a damaged file may also share one long name.
    int64_t charactersLeft = fSection.size();
    auto nameOf = [&](const TDirectoryEntry& entry) {
        const QString text = EntryText(fSection, fRoot, entry.Name);
        // Numbers aren't charged, since their text is short whatever the file contains.
        charactersLeft -= entry.Name & HighBit ? text.size() : 0;
        return text;
    };
    for (const TDirectoryEntry& typeEntry : ReadDirectory(fSection, fRoot)) {
        if (charactersLeft < 0)
            return;
        // On this level a target must be another directory; anything else is skipped.
        if (!(typeEntry.Target & HighBit))
            continue;
        TType type{nameOf(typeEntry), pxtrOther, {}};
        // A type named by a text has the high bit set and so matches no number here; it stays
        // pxtrOther.
        for (const TStandardType& standard : StandardTypes)
            if (typeEntry.Name == uint32_t(standard.Number))
                type.Type = standard.Type;
        for (const TDirectoryEntry& nameEntry :
             ReadDirectory(fSection, uint64_t(fRoot) + (typeEntry.Target & ~HighBit))) {
            // Running out of either budget drops the type in progress and keeps those already
            // finished.
            if (--entriesLeft < 0 || charactersLeft < 0)
                return;
            // A name has one entry for each language; the first one is used.
            uint32_t target = nameEntry.Target;
            if (target & HighBit) {
                auto languages = ReadDirectory(fSection, uint64_t(fRoot) + (target & ~HighBit), 1);
                if (languages.empty())
                    continue;
                target = languages.front().Target;
            }
            uint64_t data = uint64_t(fRoot) + target;
            // The data entry holds an image address and a size. With a section at 0x3000, address
            // 0x3450 becomes offset 0x450. An address below the section wraps to a huge offset,
            // which the range check in GetBuffer normally refuses.
            type.Names.push_back({nameOf(nameEntry), NumberAt<uint32_t>(fSection, data) - fSectionAddress,
                                  NumberAt<uint32_t>(fSection, data + 4)});
        }
        fTypes.push_back(std::move(type));
    }
}

TPXResourceExtractor::TPXResourceExtractor(const QString& fileName) {
    try {
        // An EFileError ends in the handler below, so the caller gets an object without types
        // instead of an exception.
        fIsValid = LoadSection(fileName);
    } catch (const EFileError&) {
        return;
    }
    if (!fSection.isEmpty())
        ReadTypes();
}

// Gives null for an index out of range, including the -1 of a failed search, so callers can pass
// search results on unchecked.
const TPXResourceExtractor::TType* TPXResourceExtractor::Type(int typeIndex) const {
    return typeIndex >= 0 && typeIndex < TypesCount() ? &fTypes[size_t(typeIndex)] : nullptr;
}

int TPXResourceExtractor::GetNamesCount(int typeIndex) const {
    const TType* type = Type(typeIndex);
    return type ? int(type->Names.size()) : 0;
}

const QString& TPXResourceExtractor::GetTypes(int typeIndex) const {
    if (const TType* type = Type(typeIndex))
        return type->Text;
    throw EPXException("Invalid type index");
}

const QString& TPXResourceExtractor::GetNames(int typeIndex, int nameIndex) const {
    // Called for its exception when the type index is invalid.
    GetTypes(typeIndex);
    if (nameIndex < 0 || nameIndex >= GetNamesCount(typeIndex))
        throw EPXException("Invalid name index");
    return fTypes[size_t(typeIndex)].Names[size_t(nameIndex)].Text;
}

TPXResourceType TPXResourceExtractor::GetResourceTypes(int typeIndex) const {
    const TType* type = Type(typeIndex);
    return type ? type->Type : pxtrOther;
}

// Types outside the table keep their stored text, so number 15 gives "INTRESOURCE:15". An invalid
// index raises in GetTypes.
QString TPXResourceExtractor::GetFriendlyTypes(int typeIndex) const {
    for (const TStandardType& standard : StandardTypes)
        if (standard.Type == GetResourceTypes(typeIndex))
            return standard.Name;
    return GetTypes(typeIndex);
}

int TPXResourceExtractor::IndexOfType(const QString& typeName, bool caseSensitive) const {
    // Stored texts are compared first and ignore case whatever caseSensitive says; it affects just
    // the friendly names. A type stored as the text "ICON" is therefore found before the standard
    // icon type.
    for (int i = 0; i < TypesCount(); ++i)
        if (GetTypes(i).compare(typeName, Qt::CaseInsensitive) == 0)
            return i;
    for (int i = 0; i < TypesCount(); ++i)
        if (GetFriendlyTypes(i).compare(typeName, caseSensitive ? Qt::CaseSensitive : Qt::CaseInsensitive) ==
            0)
            return i;
    return -1;
}

int TPXResourceExtractor::IndexOfType(TPXResourceType type) const {
    auto found = std::find_if(fTypes.begin(), fTypes.end(), [=](const TType& t) { return t.Type == type; });
    return found == fTypes.end() ? -1 : int(found - fTypes.begin());
}

// An invalid type index has no names, so the result is -1 rather than an exception.
int TPXResourceExtractor::IndexOfName(int typeIndex, const QString& name) const {
    for (int i = 0; i < GetNamesCount(typeIndex); ++i)
        if (GetNames(typeIndex, i).compare(name, Qt::CaseInsensitive) == 0)
            return i;
    return -1;
}

TPXResourceExtractor::TBuffer TPXResourceExtractor::GetBuffer(int typeIndex, int nameIndex) const {
    if (nameIndex < 0 || nameIndex >= GetNamesCount(typeIndex))
        return {};
    const TName& name = fTypes[size_t(typeIndex)].Names[size_t(nameIndex)];
    // The sum is formed in 64 bits, so a large offset and size can't wrap round to a small end.
    // Data reaching past the section gives an empty buffer.
    if (uint64_t(name.Offset) + name.Size > uint64_t(fSection.size()))
        return {};
    return {reinterpret_cast<const uint8_t*>(fSection.constData()) + name.Offset, name.Size};
}

TPXResourceExtractor::TBuffer TPXResourceExtractor::GetBuffer(const QString& type,
                                                              const QString& name) const {
    int typeIndex = IndexOfType(type);
    // A failed search gives -1 here, which ends as an empty buffer.
    return GetBuffer(typeIndex, IndexOfName(typeIndex, name));
}

TPXResourceExtractor::TBuffer TPXResourceExtractor::GetBuffer(TPXResourceType type,
                                                              const QString& name) const {
    int typeIndex = IndexOfType(type);
    return GetBuffer(typeIndex, IndexOfName(typeIndex, name));
}

TPXResourceExtractor::TBuffer TPXResourceExtractor::GetBuffer(TPXResourceType type, int index) const {
    return GetBuffer(IndexOfType(type), index);
}

// With a negative FrameIndex the bookmark means the resource itself; otherwise it names a group
// and a frame in it.
TPXResourceExtractor::TBuffer TPXResourceExtractor::GetBuffer(const TPXResourceBookmark& bookmark) const {
    return bookmark.FrameIndex < 0
               ? GetBuffer(bookmark.TypeIndex, bookmark.NameIndex)
               : GetFrameBuffer(bookmark.TypeIndex, bookmark.NameIndex, bookmark.FrameIndex);
}

bool TPXResourceExtractor::GetIsGroup(int typeIndex) const {
    TPXResourceType type = GetResourceTypes(typeIndex);
    return type == pxtrGroupIcon || type == pxtrGroupCursor;
}

bool TPXResourceExtractor::GetIsGrouped(int typeIndex) const {
    TPXResourceType type = GetResourceTypes(typeIndex);
    return type == pxtrIcon || type == pxtrCursor;
}

std::vector<TPXGroupFrame> TPXResourceExtractor::GetGroupFrames(int typeIndex, int nameIndex) const {
    std::vector<TPXGroupFrame> frames;
    if (!GetIsGroup(typeIndex))
        return frames;
    bool isIcon = GetResourceTypes(typeIndex) == pxtrGroupIcon;
    TBuffer buffer = GetBuffer(typeIndex, nameIndex);
    QByteArrayView group(buffer.data(), qsizetype(buffer.size()));
    // The header is a zero, the kind (1 for icons, 2 for cursors) and the count. An empty or
    // truncated buffer reads as kind 0 and gives no frames.
    if (NumberAt<uint16_t>(group, 0) != 0 || NumberAt<uint16_t>(group, 2) != (isIcon ? 1 : 2))
        return frames;
    constexpr uint64_t HeaderSize = 6, EntrySize = 14;
    int count = NumberAt<uint16_t>(group, 4);
    // The count isn't relied on alone: a group of 40 bytes has room for 2 whole entries, so no
    // more are read even if it claims 10.
    for (uint64_t at = HeaderSize; count > 0 && at + EntrySize <= buffer.size(); --count, at += EntrySize) {
        TPXGroupFrame frame;
        if (isIcon) {
            // A byte can't hold 256, so 0 stands for it.
            frame.Width = buffer[at] == 0 ? 256 : buffer[at];
            frame.Height = buffer[at + 1] == 0 ? 256 : buffer[at + 1];
        } else {
            // The stored height includes the mask below the picture.
            frame.Width = NumberAt<uint16_t>(group, at);
            frame.Height = NumberAt<uint16_t>(group, at + 2) / 2;
        }
        frame.Depth = NumberAt<uint16_t>(group, at + 6);
        // The last two bytes of an entry are the number of the single picture's resource.
        frame.Name = NumberPrefix + QString::number(NumberAt<uint16_t>(group, at + 12));
        frames.push_back(frame);
    }
    return frames;
}

TPXResourceExtractor::TBuffer TPXResourceExtractor::GetFrameBuffer(int typeIndex, int nameIndex,
                                                                   int frameIndex) const {
    std::vector<TPXGroupFrame> frames = GetGroupFrames(typeIndex, nameIndex);
    if (frameIndex < 0 || size_t(frameIndex) >= frames.size())
        return {};
    // The picture lies under the single type that belongs to the group's type, and is looked up
    // there by name.
    return GetBuffer(GetResourceTypes(typeIndex) == pxtrGroupIcon ? pxtrIcon : pxtrCursor,
                     frames[size_t(frameIndex)].Name);
}

// Searches the groups in order and returns the first frame that refers to the picture. Types other
// than single icons and cursors give no result, but for these two an invalid nameIndex raises in
// GetNames.
std::optional<TPXResourceBookmark> TPXResourceExtractor::GetGroupAndFrame(int typeIndex,
                                                                          int nameIndex) const {
    if (!GetIsGrouped(typeIndex))
        return std::nullopt;
    const QString& name = GetNames(typeIndex, nameIndex);
    // If the file has no such groups, this is -1 and the loop below doesn't run.
    int groupType = IndexOfType(GetResourceTypes(typeIndex) == pxtrIcon ? pxtrGroupIcon : pxtrGroupCursor);
    for (int group = 0; group < GetNamesCount(groupType); ++group) {
        std::vector<TPXGroupFrame> frames = GetGroupFrames(groupType, group);
        for (size_t frame = 0; frame < frames.size(); ++frame)
            if (frames[frame].Name == name)
                return TPXResourceBookmark{groupType, group, int(frame)};
    }
    return std::nullopt;
}

}
