/*
 * Checks how a list of DICOM tags stores values, decodes and encodes texts, nests items in
 * sequences and travels through streams. The tests fill a list, then compare its raw bytes, its
 * decoded texts or a one-line outline of the whole tree. Texts depend on shared state: the
 * character set belongs to the outermost list, holds for the items inside it, and may change when
 * a new text doesn't fit.
 */
#include "bitmap/metadata/dicom_tags.h"

#include <gtest/gtest.h>

#include "foundation/definitions/errors.h"
#include "platform/files/streams.h"
#include "support/printing.h"

using namespace pixolan;

// Writes each tag as its number in hex without leading zeros, its type and its bytes, followed by
// its items in brackets. Patient name "X" gives "100010PN=5820 ", as the value is padded with a
// space.
static QString Outline(const TPXDicomTags& tags) {
    QString text;
    for (const TPXDicomTag& tag : tags) {
        text += QString::number(tag.Number(), 16) + GetDicomVRCode(tag.DataType) + '=' + tag.Data.toHex();
        for (const TPXDicomTags& item : tag.Children)
            text += '[' + Outline(item) + ']';
        text += ' ';
    }
    return text;
}

static TPXDicomTags WithSequence() {
    TPXDicomItems items(2);
    items[0].SetTagString(0x0008, 0x0060, "CT");
    items[1].SetTagString(0x0028, 0x1050, "40");
    TPXDicomTags tags;
    // The sequence is added before the tag with the lower number, so the order in the list has to
    // come from sorting.
    tags.AddTag(0x0028, 0x3110, dvSQ, {}, items);
    tags.SetTagString(0x0010, 0x0010, "Doe");
    return tags;
}

TEST(DicomTags, StoreValuesInOrderAndInTheDictionarysType) {
    TPXDicomTags tags;
    tags.SetTagString(0x0020, 0x000D, "1.2");
    tags.SetTagNumeric(0x0028, 0x0106, -5);
    tags.SetTagString(0x0008, 0x0060, "old");
    tags.SetTagString(0x0008, 0x0060, "again", false);
    tags.SetTagString(0x0008, 0x0060, "ABC");
    tags.SetTagNumeric(0x6002, 0x0010, 258.9);
    tags.SetTagByteBuffer(0x0009, 0x1001, "x");
    // The dictionary decides the type: 0008,0060 holds text and refuses a number, and 0028,0106
    // holds a number and refuses text.
    EXPECT_THROW(tags.SetTagNumeric(0x0008, 0x0060, 1), EPXException);
    EXPECT_THROW(tags.SetTagString(0x0028, 0x0106, "1"), EPXException);
    // Values are little-endian and padded to an even length: 258.9 is cut to 258 = 0x0102 and
    // stored as 0201, "ABC" gets a space, and the identifier "1.2" and the byte "x" get a zero.
    // Three writes to 0008,0060 leave one tag.
    EXPECT_EQ(Outline(tags),
              "80060CS=41424320 91001OB=7800 20000dUI=312e3200 280106SS=fbff 60020010US=0201 ");
}

TEST(DicomTags, NumbersAreReadWithinTheirValue) {
    TPXDicomTags tags;
    EXPECT_EQ(tags.GetTagString(tags.AddTag(1, 1, dvUSorSS, "\xFB\xFF")), "-5");
    EXPECT_EQ(tags.GetTagString(tags.AddTag(1, 2, dvUL, "\xFF\xFF\xFF\xFF")), "4294967295");
    // A dvFD value takes eight bytes and has four here, so the text is empty and the caller's
    // default of 7 comes back.
    const int tooShort = tags.AddTag(1, 3, dvFD, "abcd");
    EXPECT_EQ(tags.GetTagString(tooShort), "");
    EXPECT_EQ(tags.GetTagNumeric(tooShort, 7), 7);
}

TEST(DicomTags, TextIsWrittenInTheCharacterSet) {
    // In Latin-1 the name has six bytes and needs no padding. In UTF-8 the ü takes two, so a space
    // fills the seven bytes up to eight.
    for (const auto& [characterSet, bytes] :
         {std::pair("ISO_IR 100", "M\xFCller"), {"ISO_IR 192", "Müller "}}) {
        TPXDicomTags tags;
        tags.SetCharacterSet(characterSet);
        tags.SetTagString(0x0010, 0x0010, "Müller");
        EXPECT_EQ(tags.GetTag(0x0010, 0x0010)->Data, bytes);
        EXPECT_EQ(tags.GetTagString(0x0010, 0x0010).trimmed(), "Müller");
    }
}

TEST(DicomTags, ReadsTheStandardsCharacterSets) {
    constexpr const char* Name = "Иванов";
    // An empty first value, as in "\\ISO 2022 IR 87", stands for the default set, and escape
    // sequences switch to the others. The caret between name parts switches back to the first set:
    // in "Иван^Müller" the byte FC is read as Latin-1 again without another escape.
    const std::tuple<const char*, QByteArray, const char*> cases[] = {
        {"ISO_IR 144", "\xB8\xD2\xD0\xDD\xDE\xD2", Name},
        {"ISO_IR 101", "Dvo\xF8\xE1k ", "Dvořák"},
        {"\\ISO 2022 IR 87", "\x1B$B;3ED\x1B(B", "山田"},
        {"\\ISO 2022 IR 149", "\x1B$)C\xB1\xE8", "김"},
        {"ISO_IR 13", "\xD4\xCF\xC0\xDE", "ﾔﾏﾀﾞ"},
        {"ISO 2022 IR 13\\ISO 2022 IR 87", "\xD4\xCF\xC0\xDE^\xC0\xDB\xB3=\x1B$B;3ED\x1B(J^\x1B$BB@O:\x1B(J",
         "ﾔﾏﾀﾞ^ﾀﾛｳ=山田^太郎"},
        {"ISO 2022 IR 100\\ISO 2022 IR 144", "M\xFCller^\x1B-L\xB8\xD2\xD0\xDD", "Müller^Иван"},
        {"ISO 2022 IR 100\\ISO 2022 IR 144", "\x1B-L\xB8\xD2\xD0\xDD^M\xFCller", "Иван^Müller"},
        {"GB18030", "\xCD\xF5", "王"}};
    for (const auto& [characterSet, bytes, text] : cases) {
        TPXDicomTags tags;
        tags.SetCharacterSet(characterSet);
        tags.AddTag(0x0010, 0x0010, dvPN, bytes);
        EXPECT_EQ(tags.GetTagString(0x0010, 0x0010).trimmed(), text) << characterSet;
    }
    // A name that doesn't fit the character set changes the set for all texts.
    TPXDicomTags tags;
    tags.SetCharacterSet("ISO_IR 100");
    tags.SetTagString(0x0010, 0x4000, "Müller");
    // Cyrillic doesn't fit Latin-1, so the set becomes UTF-8 and the text stored before has to be
    // encoded anew. Otherwise its ü would no longer be readable.
    tags.SetTagString(0x0010, 0x0010, Name);
    EXPECT_EQ(tags.CharacterSet(), "ISO_IR 192");
    EXPECT_EQ(tags.GetTag(0x0010, 0x0010)->Data, QByteArray(Name));
    EXPECT_EQ(tags.GetTagString(0x0010, 0x4000).trimmed(), "Müller");

    TPXDicomTags withoutSet;
    withoutSet.SetTagString(0x0010, 0x0010, "Muller");
    EXPECT_EQ(withoutSet.CharacterSet(), "");
    withoutSet.SetTagString(0x0010, 0x0010, "Müller");
    EXPECT_EQ(withoutSet.CharacterSet(), "ISO_IR 192") << "other programs would refuse the name";
    EXPECT_EQ(withoutSet.GetTagString(0x0010, 0x0010).trimmed(), "Müller");
}

TEST(DicomTags, TextsOfItemsFollowTheListAroundThem) {
    // A reader creates the innermost list first, too.
    TPXDicomTags inner, item, tags;
    inner.AddTag(0x0010, 0x0010, dvPN, "\xB8\xD2\xD0\xDD"); // in the Cyrillic character set
    item.AddTag(0x0040, 0x0275, dvSQ, {}, {inner});
    // The set is given after the inner lists were filled and has to reach them through two levels,
    // since they name none themselves.
    tags.SetCharacterSet("ISO_IR 144");
    tags.AddTag(0x0040, 0x0275, dvSQ, {}, {item});
    auto found = [](TPXDicomTags& list) {
        const auto [owner, index] = list.FindNestedTag(0x0010, 0x0010);
        return owner->GetTagString(index);
    };
    EXPECT_EQ(found(tags), "Иван");
    TMemoryStream stream;
    tags.SaveToStream(stream);
    stream.SetPosition(0);
    TPXDicomTags loaded;
    loaded.LoadFromStream(stream);
    EXPECT_EQ(found(loaded), "Иван");
    tags.SetTagString(0x0010, 0x4000, "日本");
    EXPECT_EQ(tags.CharacterSet(), "ISO_IR 192");
    EXPECT_EQ(found(tags), "Иван");
    // Group 0008 holds the character set. Without it the bytes B8 D2 D0 DD stay as they are but
    // are read as Latin-1.
    loaded.DeleteGroup(0x0008);
    EXPECT_EQ(found(loaded), "¸ÒÐÝ") << "nobody tells the set any more";
}

TEST(DicomTags, SequencesAreSearchedAndAnonymized) {
    TPXDicomTags tags = WithSequence();
    // The pointers are compared, so the search has to return the item inside the list and not a
    // copy.
    EXPECT_EQ(tags.FindNestedTag(0x0028, 0x1050).Tags, &tags.GetTagChildren(0x0028, 0x3110)->back());
    tags.AnonymizeTag(0x0028, 0x3110, "X");
    tags.AnonymizeTag(0x0010, 0x0010, "X");
    EXPECT_EQ(Outline(tags), "100010PN=5820 ");
}

TEST(DicomTags, ComeBackFromAStreamThatIsWhole) {
    TMemoryStream stream;
    WithSequence().SaveToStream(stream);
    TPXDicomTags loaded;
    // Each shorter piece of the stream has to raise an exception, and the same list must still
    // load the whole stream afterwards.
    for (int size = 0; size < stream.Size(); ++size) {
        TMemoryStream cut(stream.Bytes().left(size));
        EXPECT_ANY_THROW(loaded.LoadFromStream(cut));
    }
    stream.SetPosition(0);
    loaded.LoadFromStream(stream);
    EXPECT_EQ(Outline(loaded), Outline(WithSequence()));

    // The 29 bytes open one item and end there, so each repetition lies inside the one before. A
    // reader that follows 100000 levels would run out of stack, so it has to stop with its own
    // exception.
    const QByteArray oneTagWithOneItem = QByteArray::fromHex("0301000000" + QByteArray(40, '0') + "01000000");
    TMemoryStream endless(oneTagWithOneItem.repeated(100000));
    EXPECT_THROW(loaded.LoadFromStream(endless), EPXException);
}
