/*
 * Checks a dictionary that maps text keys to numbers, texts, lists and further dictionaries, and
 * its reading and writing as JSON, XML and a structure listing. Entries sit in chains chosen by a
 * hash, and walking them goes chain by chain, so some tests set the number of chains or the hash
 * to get a known order. Parsing tests compare a dump with an expected one, or read a dump back and
 * look up its values.
 */
#include <cmath>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/containers/dictionary.h"
#include "foundation/definitions/errors.h"

namespace pixolan {
namespace {

using testing::ElementsAre;

std::vector<std::string> Keys(const TPXDictionary& dictionary) {
    std::vector<std::string> keys;
    dictionary.ForEach(
        [&](const QString& key, const TPXDictionaryValue&) { keys.push_back(key.toStdString()); });
    return keys;
}

// Takes the place of the usual hash to make the chain predictable: with 101 chains, 'f' (102) goes
// to chain 1. The key must not be empty, since its first character is read.
int FirstUnit(const QString& key, int buckets) {
    return key[0].unicode() % buckets;
}

TEST(Dictionary, KeysMatchInAnyCaseAndKeepTheirPlace) {
    TPXDictionary d;
    d.Insert("Key", 1);
    // A key that differs only in case replaces the value but keeps the first spelling, so Key
    // remains listed.
    d.Insert("kEY", 2);
    EXPECT_EQ(d.Count(), 1);
    EXPECT_EQ(d.GetInteger("KEY"), 2);
    EXPECT_THAT(Keys(d), ElementsAre("Key"));
    EXPECT_TRUE(d.Erase("key"));
    EXPECT_FALSE(d.Erase("key"));
    EXPECT_TRUE(d.IsEmpty());
    TPXDictionary exact(103, true);
    exact.Insert("a", 1);
    EXPECT_FALSE(exact.HasKey("A"));
}

TEST(Dictionary, EntriesComeInTheOrderOfTheirChains) {
    // 100 chains become 101, so 'd' (100) is the last one and 'e' (101) the first.
    TPXDictionary d(100, true, FirstUnit);
    for (const char* key : {"d2", "d1", "f", "e"})
        d.Insert(key, 0);
    EXPECT_THAT(Keys(d), ElementsAre("e", "f", "d2", "d1"));
    TPXDictionary ownChains(1);
    // Assign carries over the order of the source and its exact matching of case, although
    // ownChains was made without it.
    ownChains.Assign(d);
    EXPECT_THAT(Keys(ownChains), ElementsAre("e", "f", "d2", "d1"));
    EXPECT_FALSE(ownChains.HasKey("E"));
}

TEST(Dictionary, PublishedHashesOfTexts) {
    // The hash that ELF uses for symbol names
    EXPECT_EQ(ElfHashString("printf", INT32_MAX), 0x077905A6);
    EXPECT_EQ(MurmurHashString({}, 0), 0u);
    // Different keys may share a hash, as these two do, so a hash can't replace comparing the
    // keys.
    EXPECT_EQ(MurmurHashString("page0001", 0x9747B28C), MurmurHashString("page0002", 0x9747B28C));
    EXPECT_NE(MurmurHashString("page1", 0x9747B28C), MurmurHashString("page2", 0x9747B28C));
}

TEST(Dictionary, GettersConvert) {
    TPXDictionary inner;
    inner.Insert("#text", "7");
    TPXDictionary d;
    d.Insert("text", "12");
    d.Insert("comma", "2,5");
    d.Insert("int", -3);
    d.Insert("double", -2.75);
    d.Insert("huge", 1e300);
    d.Insert("bool", true);
    d.Insert("element", inner);
    d.Insert("word", "abc");
    EXPECT_EQ(d.GetInteger("text"), 12);
    EXPECT_EQ(d.GetDouble("comma"), 2.5);
    EXPECT_EQ(d.GetString("int"), "-3");
    // Fractions are cut towards zero, and values out of range are held at the limit. A nested
    // element answers with its #text entry.
    EXPECT_EQ(d.GetInteger("double"), -2);
    EXPECT_EQ(d.GetInteger("huge"), INT32_MAX);
    EXPECT_EQ(d.GetString("bool"), "true");
    EXPECT_EQ(d.GetInteger("element"), 7);
    EXPECT_TRUE(d.GetBoolean("int"));
    EXPECT_EQ(d.GetInteger("missing", 5), 5);
    EXPECT_TRUE(d.GetBoolean("missing", true));
    EXPECT_THROW(d.GetInteger("bool"), EPXException);
}

TEST(Dictionary, AMissingKeyIsNamed) {
    try {
        TPXDictionary().GetInteger("width");
        FAIL();
    } catch (const EPXException& e) {
        EXPECT_EQ(e.Text(), "Key \"width\" not found");
    }
}

TEST(Dictionary, RecursiveSearchEntersLists) {
    TPXDictionary d;
    ASSERT_TRUE(d.Parse(R"({"list":[1,{"deep":{"wanted":4}}],"other":{"x":1}})"));
    EXPECT_FALSE(d.HasKey("wanted"));
    EXPECT_EQ(d.GetInteger("wanted", TPXKeySearch::Recursive), 4);
}

TEST(DictionaryJSON, WhatIsReadAndHowItIsWritten) {
    // A repeated key gathers its values in a list, so "a" given twice becomes [1,2], and null is
    // read as 0. Numbers and texts stay apart: 1.5 and "1.5" are dumped differently.
    const struct {
        const char* Text;
        const char* Dump;
    } cases[] = {
        {R"({})", R"({})"},
        {R"({"a":1,"a":2})", R"({"a":[1,2]})"},
        {R"({"a":null})", R"({"a":0})"},
        {R"({'a':'b'})", R"({"a":0})"},
        {"{\n\t\"a\"\t:\r\n [ 1.5 , true,\"1.5\" ] }", R"({"a":[1.5,true,"1.5"]})"},
        {R"({"a":[]})", R"({"a":[]})"},
        {R"({"a":"say \"hi\"\n"})", R"({"a":"say \"hi\"\n"})"},
        {R"({"a":{"b":{}}})", R"({"a":{"b":{}}})"},
    };
    for (const auto& c : cases) {
        TPXDictionary d;
        EXPECT_TRUE(d.Parse(c.Text)) << c.Text;
        EXPECT_EQ(d.Dump(pxplJSON), c.Dump) << c.Text;
    }
    for (const char* bad : {"", "[1]", "{", "{\"a\"", "{\"a\":1", "{\"a\":1 2}", "{a:1}", "{\"a\":[1}"})
        EXPECT_FALSE(TPXDictionary().Parse(bad)) << bad;
}

TEST(DictionaryJSON, ValuesSurviveTheTextForm) {
    for (const char* text : {"C:\\Pictures\\", "\\", "\"", "\\\"", "a\\\"\\", "Größe 日本", "line\nline"}) {
        TPXDictionary d;
        d.Insert("path", text);
        d.Insert("next", 1);
        TPXDictionary back;
        ASSERT_TRUE(back.Parse(d.Dump(pxplJSON))) << text;
        EXPECT_EQ(back.GetString("path"), text);
        EXPECT_EQ(back.GetInteger("next"), 1) << text;
    }
    // 5e9 and 1e20 don't fit a 32-bit integer, so they must return as doubles with no loss.
    for (const double number : {1e-5, 1e20, 5e9, 2.5, -3.0}) {
        TPXDictionary d;
        d.Insert("n", number);
        TPXDictionary back;
        ASSERT_TRUE(back.Parse(d.Dump(pxplJSON)));
        EXPECT_EQ(back.GetDouble("n"), number) << d.Dump(pxplJSON).toStdString();
    }
}

TEST(DictionaryXML, ElementsAttributesAndText) {
    // Attributes become entries of their element, while its text and children go under #content
    // when both kinds occur. Entities are decoded once, so &amp;lt; ends as &lt; and not as <, and
    // an unknown one such as &nix; stays.
    const struct {
        const char* Text;
        const char* Dump;
    } cases[] = {
        {"<a x='1'>hi<b/></a>", R"({"a":{"x":"1","#content":{"b":{},"#text":"hi"}}})"},
        {"<?xml version=\"1.0\"?><a/><a/>", R"({"xml":{"version":"1.0"},"a":[{},{}]})"},
        {"<a p='D:\\' q=\"&lt;&#x41;&#66;&amp;lt;&nix;\"/>", R"({"a":{"p":"D:\u005c","q":"<AB&lt;&nix;"}})"},
        {"<a><!-- > </a> --> x &amp; y <![CDATA[<&amp;>]]></a>",
         R"({"a":{"#content":{"#text":"x & y <&amp;>"}}})"},
        {"<!DOCTYPE a><a>1</b>2</a>", R"({"a":{"#content":{"#text":"1"}},"#text":">2"})"},
    };
    for (const auto& c : cases) {
        // One chain keeps entries in the order of insertion, whatever the hash, so both dumps can
        // be compared as text.
        TPXDictionary d(1);
        EXPECT_TRUE(d.Parse(c.Text)) << c.Text;
        TPXDictionary expected(1);
        EXPECT_TRUE(expected.Parse(c.Dump));
        EXPECT_EQ(d.Dump(pxplStructure), expected.Dump(pxplStructure)) << d.Dump(pxplJSON).toStdString();
    }
    EXPECT_FALSE(TPXDictionary().Parse("<a b>"));
    EXPECT_FALSE(TPXDictionary().Parse("<a b=c/>"));
}

TEST(DictionaryParser, HostileTextsEndSoonAndWithoutHarm) {
    for (const char* piece : {"{\"a\":", "<a>", "["}) {
        // A list isn't accepted at the top level, so the brackets are put inside an object to
        // reach the nesting itself.
        const QString text = (piece[0] == '[' ? "{\"a\":" : "") + QString(piece).repeated(100000);
        EXPECT_FALSE(TPXDictionary().Parse(text)) << piece;
    }
    TPXDictionary blanks;
    EXPECT_TRUE(blanks.Parse("<a>" + QString(300000, ' ') + "x" + QString(300000, '\n') + "</a>"));
    EXPECT_EQ(blanks.GetString("a"), "x");
}

TEST(Dictionary, ALongChainIsSearchedQuickly) {
    TPXDictionary dictionary(1);
    for (int i = 0; i < 100000; ++i)
        dictionary.Insert(QString("key%1").arg(i), i);
    // Taking an entry out of the middle must leave its neighbours within reach: 4 + 6 - 1 = 9.
    EXPECT_TRUE(dictionary.Erase("KEY5"));
    dictionary.Insert("new", -1);
    EXPECT_FALSE(dictionary.HasKey("key5"));
    EXPECT_EQ(dictionary.GetInteger("Key4") + dictionary.GetInteger("Key6") + dictionary.GetInteger("NEW"),
              9);
}

TEST(DictionaryJSON, ABackslashAtTheEndIsNotItsCode) {
    // The second text holds the six characters of an escape itself, so decoding may happen only
    // once; a second pass would turn them into a single backslash.
    for (const char* text : {"a\\", "a\\u005c", "a\\u005cu005c", "au005c"}) {
        TPXDictionary written, read;
        written.Insert("key", text);
        ASSERT_TRUE(read.Parse(written.Dump(pxplJSON)));
        EXPECT_EQ(read.GetString("key"), text);
    }
}

TEST(Dictionary, StructureListing) {
    TPXDictionary d;
    d.Parse(R"({"a":[1,{"b":"x"}]})");
    EXPECT_EQ(d.Dump(pxplStructure), "\"a\":\r\n  TObjectList(\r\n    TPXDictionaryValueInteger(1)\r\n"
                                     "    TPXDictionary(\r\n      \"b\":\r\n"
                                     "        TPXDictionaryValueWideString(\"x\")\r\n    )\r\n  )\r\n");
}

}

}
