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

// Where a resource stands; FrameIndex -1 means all of it.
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
    QString Name;  // that of the icon or cursor resource with its pixels
};

// Types and names are numbers or texts in the file; a number reads as "INTRESOURCE:" and its digits. Nothing
// in the file is trusted: what lies outside of it is missing, and a file that is no program is not valid and
// has no types.
class TPXResourceExtractor {
public:
    // The buffers live as long as the extractor. Null data: there is no such resource.
    using TBuffer = std::span<const uint8_t>;

    explicit TPXResourceExtractor(const QString& fileName);

    bool IsValid() const { return fIsValid; }
    int TypesCount() const { return int(fTypes.size()); }
    int GetNamesCount(int typeIndex) const;
    // Both raise EPXException "Invalid type index" or "Invalid name index".
    const QString& GetTypes(int typeIndex) const;
    const QString& GetNames(int typeIndex, int nameIndex) const;
    TPXResourceType GetResourceTypes(int typeIndex) const;
    // "Icon", "Bitmap"; the type's own text when it is none of the standard ones.
    QString GetFriendlyTypes(int typeIndex) const;

    // -1 when there is none. Names may be the type's text or the friendly one.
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
    // Empty for anything but a group.
    std::vector<TPXGroupFrame> GetGroupFrames(int typeIndex, int nameIndex) const;
    TBuffer GetFrameBuffer(int typeIndex, int nameIndex, int frameIndex) const;
    // The group and frame that an icon or cursor resource belongs to.
    std::optional<TPXResourceBookmark> GetGroupAndFrame(int typeIndex, int nameIndex) const;

private:
    struct TName {
        QString Text;
        uint32_t Offset; // of its data, in the section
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
    uint32_t fSectionAddress = 0; // where the program has the section in memory
    uint32_t fRoot = 0;           // of the directory, in the section
    std::vector<TType> fTypes;
};

}
