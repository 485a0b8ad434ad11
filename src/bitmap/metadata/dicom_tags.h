// The data elements of a DICOM file, with the sequences that nest in them.
#pragma once

#include <cstdint>
#include <vector>

#include <QByteArray>
#include <QList>
#include <QString>

#include "bitmap/metadata/dicom_dictionary.h"

namespace pixolan {

class TPXDicomTags;
class TStream;

// How deep sequences may be nested. Files and streams with deeper ones are refused.
constexpr int MaxDicomNesting = 32;

using TPXDicomItems = std::vector<TPXDicomTags>;

struct TPXDicomTag {
    uint16_t Group = 0;
    uint16_t Element = 0;
    TPXDicomTagType DataType = dvUnknown;
    QByteArray Data;        // numbers are little-endian whatever the file had, texts padded to an even length
    TPXDicomItems Children; // the items of a sequence

    int DataLen() const { return int(Data.size()); }
    // Group and element as one number. The tags of a file are in the order of these numbers.
    uint32_t Number() const { return uint32_t(Group) << 16 | Element; }
};

// Copies share the tags until one is changed, so each frame of a film can have a copy. Pointers to tags and
// items are valid until their list is changed or copied. An index out of range and a missing tag give
// nullptr, an empty text or the default, and change nothing.
class TPXDicomTags {
public:
    // Whether new tags are placed by group and element instead of at the end.
    bool Sorted() const { return fSorted; }
    void SetSorted(bool value) { fSorted = value; }
    // Sorts the present tags by group and element.
    void Sort();

    void Clear() { fTags.clear(); }
    void Assign(const TPXDicomTags& source) { fTags = QList(source.fTags); }
    int Count() const { return int(fTags.size()); }
    auto begin() const { return fTags.begin(); }
    auto end() const { return fTags.end(); }

    // ---- Reading ----
    int IndexOf(uint16_t group, uint16_t element) const; // the first one, -1 when there is none
    const TPXDicomTag* GetTag(int index) const;
    const TPXDicomTag* GetTag(uint16_t group, uint16_t element) const;
    // These return nullptr for a tag without items.
    TPXDicomItems* GetTagChildren(int index);
    TPXDicomItems* GetTagChildren(uint16_t group, uint16_t element);
    // These return the first of several numbers. Texts keep the blank that pads them.
    QString GetTagString(int index) const;
    QString GetTagString(uint16_t group, uint16_t element) const;
    // These read binary numbers only, and return the default for numbers that are stored as text (DS, IS).
    double GetTagNumeric(int index, double byDefault = 0) const;
    double GetTagNumeric(uint16_t group, uint16_t element, double byDefault) const;

    struct TFound {
        TPXDicomTags* Tags = nullptr; // the list that holds the tag
        int Index = -1;
    };
    bool HasNestedTag(uint16_t group, uint16_t element) const;
    // Searches depth first: the items of a sequence come before the tags that follow it.
    TFound FindNestedTag(uint16_t group, uint16_t element);
    static TFound FindNestedTag(uint16_t group, uint16_t element, TPXDicomItems& startFrom);

    // ---- Changing ----
    //
    // Keeps tags with the same number. Returns the index of the new tag.
    int AddTag(uint16_t group, uint16_t element, TPXDicomTagType dataType, const QByteArray& data,
               TPXDicomItems children = {});
    // These use the type from the dictionary, and raise EPXException when it can't hold such a value.
    void SetTagNumeric(uint16_t group, uint16_t element, double value, bool replaceIfExist = true);
    void SetTagString(uint16_t group, uint16_t element, const QString& value, bool replaceIfExist = true);
    void SetTagByteBuffer(uint16_t group, uint16_t element, const QByteArray& bytes,
                          bool replaceIfExist = true);
    // These replace the tag in this list. A source tag without value and items deletes it.
    void CopyTag(const TPXDicomTags& sourceTags, int index);
    void CopyTag(const TPXDicomTags& sourceTags, uint16_t group, uint16_t element);
    // Numbers become 0, texts `anonymizeStr`, and anything else is deleted. Tags that the dictionary lacks
    // stay.
    void AnonymizeTag(uint16_t group, uint16_t element, const QString& anonymizeStr);
    void DeleteTag(int index);
    void DeleteTag(uint16_t group, uint16_t element, bool deleteAllInstances = false);
    void DeleteGroup(uint16_t group);

    // Tag (0008,0005), the character set in which texts are read and written. An item without this tag uses
    // the set of the list around it. A text that doesn't fit the set converts all texts to UTF-8, which is
    // "ISO_IR 192".
    QString CharacterSet() const;
    void SetCharacterSet(const QString& value);

    // ---- The form inside stored parameters ----
    void SaveToStream(TStream& stream) const;
    // Appends the tags. A damaged stream raises, and leaves the list unchanged.
    void LoadFromStream(TStream& stream);

private:
    int Insert(TPXDicomTag tag, bool replaceIfExist);
    void UseUtf8(const QString& set); // `set` is the present character set of the texts
    QString SetOfTexts() const;
    static void PassOnSetOfTexts(TPXDicomItems& items, const QString& set);
    void PassOnSetOfTexts(); // to all items
    void Load(TStream& stream, int depth);

    QList<TPXDicomTag> fTags;
    QString fOuterSet; // the character set of the list around this item
    bool fSorted = true;
};

}
