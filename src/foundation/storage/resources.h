// Pictures and other resources inside programs and libraries made for Windows (PE files).
#pragma once

#include <optional>
#include <span>
#include <vector>

#include <QByteArray>
#include <QString>

namespace pixolan {

enum TPXResourceType : uint8_t {
    pxtrAccelerator,
    pxtrAniCursor,
    pxtrAniIcon,
    pxtrBitmap,
    pxtrCursor,
    pxtrDialog,
    pxtrDlgInclude,
    pxtrFont,
    pxtrFontDir,
    pxtrGroupCursor,
    pxtrGroupIcon,
    pxtrHTML,
    pxtrIcon,
    pxtrManifest,
    pxtrMenu,
    pxtrMessageTable,
    pxtrPlugPlay,
    pxtrRCData,
    pxtrString,
    pxtrVersion,
    pxtrVXD,
    pxtrOther
};

// The place of a resource. FrameIndex -1 means the whole resource.
struct TPXResourceBookmark {
    int TypeIndex = -1;
    int NameIndex = -1;
    int FrameIndex = -1;

    friend bool operator==(const TPXResourceBookmark&, const TPXResourceBookmark&) = default;
};

// One picture of an icon or cursor group.
struct TPXGroupFrame {
    int Width = 0;
    int Height = 0;
    int Depth = 0; // bits per pixel
    QString Name;  // of the icon or cursor resource that holds the pixels
};

// Types and names are numbers or texts in the file; a number is returned as "INTRESOURCE:" and its digits.
// Nothing in the file is trusted: data outside of it count as missing, and a file that is no program is not
// valid and has no types.
class TPXResourceExtractor {
public:
    // A buffer is valid as long as the extractor lives. Its data are null when there is no such resource.
    using TBuffer = std::span<const uint8_t>;

    explicit TPXResourceExtractor(const QString& fileName);

    bool IsValid() const { return fIsValid; }
    int TypesCount() const { return int(fTypes.size()); }
    int GetNamesCount(int typeIndex) const;
    // Both raise EPXException "Invalid type index" or "Invalid name index".
    const QString& GetTypes(int typeIndex) const;
    const QString& GetNames(int typeIndex, int nameIndex) const;
    TPXResourceType GetResourceTypes(int typeIndex) const;
    // Returns "Icon" or "Bitmap", for example, or the type's own text when it is none of the standard ones.
    QString GetFriendlyTypes(int typeIndex) const;

    // These return -1 when there is none. A type is found by its text and by its friendly name.
    int IndexOfType(const QString& typeName, bool caseSensitive = false) const;
    int IndexOfType(TPXResourceType type) const;
    int IndexOfName(int typeIndex, const QString& name) const;

    TBuffer GetBuffer(int typeIndex, int nameIndex) const;
    TBuffer GetBuffer(const QString& type, const QString& name) const;
    TBuffer GetBuffer(TPXResourceType type, const QString& name) const;
    TBuffer GetBuffer(TPXResourceType type, int index) const;
    TBuffer GetBuffer(const TPXResourceBookmark& bookmark) const;

    bool GetIsGroup(int typeIndex) const;
    bool GetIsGrouped(int typeIndex) const;
    // Returns nothing for a type that is no group.
    std::vector<TPXGroupFrame> GetGroupFrames(int typeIndex, int nameIndex) const;
    TBuffer GetFrameBuffer(int typeIndex, int nameIndex, int frameIndex) const;
    // Returns the group and frame that an icon or cursor resource belongs to.
    std::optional<TPXResourceBookmark> GetGroupAndFrame(int typeIndex, int nameIndex) const;

private:
    struct TName {
        QString Text;
        uint32_t Offset; // where its data begin in the section
        uint32_t Size;
    };
    struct TType {
        QString Text;
        TPXResourceType Type;
        std::vector<TName> Names;
    };
    bool LoadSection(const QString& fileName);
    void ReadTypes();
    const TType* Type(int typeIndex) const;

    bool fIsValid = false;
    QByteArray fSection;
    uint32_t fSectionAddress = 0; // the section's address in the memory of the program
    uint32_t fRoot = 0;           // where the directory begins in the section
    std::vector<TType> fTypes;
};

}
