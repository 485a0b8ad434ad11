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

// Sequences inside sequences; files and streams with more are refused.
constexpr int MaxDicomNesting = 32;

using TPXDicomItems = std::vector<TPXDicomTags>;

struct TPXDicomTag {
    uint16_t Group = 0;
    uint16_t Element = 0;
    TPXDicomTagType DataType = dvUnknown;
    QByteArray Data;        // numbers little-endian whatever the file had, texts padded to an even length
    TPXDicomItems Children; // the items of a sequence

    int DataLen() const { return int(Data.size()); }
    // Group and element as one number, in whose order the tags of a file stand.
    uint32_t Number() const { return uint32_t(Group) << 16 | Element; }
};

// A value: each frame of a film has a copy, and they share the tags until one is changed. Pointers to tags
// and items are valid until their list is changed or copied. An index out of range, like a tag that isn't
// there, gives nullptr, an empty text or the default, and changes nothing.
class TPXDicomTags {
public:
    // New tags go to their place by group and element; else to the end.
    bool Sorted() const { return fSorted; }
    void SetSorted(bool value) { fSorted = value; }
    // Brings the tags that are there into that order.
    void Sort();

    void Clear() { fTags.clear(); }
    void Assign(const TPXDicomTags& source) { fTags = QList(source.fTags); }
    int Count() const { return int(fTags.size()); }
    auto begin() const { return fTags.begin(); }
    auto end() const { return fTags.end(); }

    // ---- Reading ----
    int IndexOf(uint16_t group, uint16_t element) const; // of the first, -1 when there is none
    const TPXDicomTag* GetTag(int index) const;
    const TPXDicomTag* GetTag(uint16_t group, uint16_t element) const;
    // nullptr for a tag without items.
    TPXDicomItems* GetTagChildren(int index);
    TPXDicomItems* GetTagChildren(uint16_t group, uint16_t element);
    // Of several numbers the first. Texts keep their padding blank.
    QString GetTagString(int index) const;
    QString GetTagString(uint16_t group, uint16_t element) const;
    // Binary numbers only; numbers that are stored as text (DS, IS) give the default.
    double GetTagNumeric(int index, double byDefault = 0) const;
    double GetTagNumeric(uint16_t group, uint16_t element, double byDefault) const;

    struct TFound {
        TPXDicomTags* Tags = nullptr; // the list that holds the tag
        int Index = -1;
    };
    bool HasNestedTag(uint16_t group, uint16_t element) const;
    // Depth first: the items of a sequence are searched before the tags that follow it.
    TFound FindNestedTag(uint16_t group, uint16_t element);
    static TFound FindNestedTag(uint16_t group, uint16_t element, TPXDicomItems& startFrom);

    // ---- Changing ----
    // Keeps tags of the same number. The result is the index.
    int AddTag(uint16_t group, uint16_t element, TPXDicomTagType dataType, const QByteArray& data,
               TPXDicomItems children = {});
    // The type is the dictionary's; EPXException is raised when it can't hold such a value.
    void SetTagNumeric(uint16_t group, uint16_t element, double value, bool replaceIfExist = true);
    void SetTagString(uint16_t group, uint16_t element, const QString& value, bool replaceIfExist = true);
    void SetTagByteBuffer(uint16_t group, uint16_t element, const QByteArray& bytes,
                          bool replaceIfExist = true);
    // Replaces ours; a source tag without value and items deletes ours.
    void CopyTag(const TPXDicomTags& sourceTags, int index);
    void CopyTag(const TPXDicomTags& sourceTags, uint16_t group, uint16_t element);
    // Numbers become 0, texts `anonymizeStr`, anything else is deleted. Tags that the dictionary lacks stay.
    void AnonymizeTag(uint16_t group, uint16_t element, const QString& anonymizeStr);
    void DeleteTag(int index);
    void DeleteTag(uint16_t group, uint16_t element, bool deleteAllInstances = false);
    void DeleteGroup(uint16_t group);

    // Tag (0008,0005). Texts are read and written in it; those of an item without one in that of the list
    // around it. A text that doesn't fit makes UTF-8 of them all, which is "ISO_IR 192".
    QString CharacterSet() const;
    void SetCharacterSet(const QString& value);

    // ---- The form inside stored parameters ----
    void SaveToStream(TStream& stream) const;
    // Appends. A stream that is damaged raises, and leaves the list as it was.
    void LoadFromStream(TStream& stream);

private:
    int Insert(TPXDicomTag tag, bool replaceIfExist);
    void UseUtf8(const QString& set); // of the texts as they are
    QString SetOfTexts() const;
    static void PassOnSetOfTexts(TPXDicomItems& items, const QString& set);
    void PassOnSetOfTexts(); // to all items
    void Load(TStream& stream, int depth);

    QList<TPXDicomTag> fTags;
    QString fOuterSet; // the character set of the list around this item
    bool fSorted = true;
};

}
