// The control words that stand for the values of an enumeration, in its order.
#pragma once

#include <algorithm>
#include <optional>
#include <span>
#include <string_view>

namespace pixolan {

inline constexpr std::string_view RtfUnderlines[] = {"ulnone", "ul",      "ulw",      "uldb",   "uld",
                                                     "uldash", "uldashd", "uldashdd", "ulwave", "ulth"};
inline constexpr std::string_view RtfSubscripts[] = {"nosupersub", "sub", "super"};
inline constexpr std::string_view RtfAlignments[] = {"ql", "qr", "qc", "qj"};
inline constexpr std::string_view RtfRowAlignments[] = {"trql", "trqr", "trqc"};
inline constexpr std::string_view RtfTabAlignments[] = {"tql", "tqc", "tqr", "tqdec"};
inline constexpr std::string_view RtfTabLeaders[] = {"", "tldot", "tlhyph", "tlul", "tlth", "tleq"};
inline constexpr std::string_view RtfCellAlignments[] = {"clvertalt", "clvertalc", "clvertalb"};
inline constexpr std::string_view RtfCellSides[] = {"clbrdrt", "clbrdrl", "clbrdrb", "clbrdrr"};
inline constexpr std::string_view RtfPictureKinds[] = {"pngblip", "jpegblip", "emfblip", "wmetafile",
                                                       "dibitmap"};
// The number formats of a list's level, by TPXNumbering.
inline constexpr int RtfNumberFormats[] = {255, 23, 0, 4, 3, 2, 1};

inline std::optional<int> IndexOfWord(std::span<const std::string_view> words, std::string_view word) {
    const auto found = std::find(words.begin(), words.end(), word);
    return found == words.end() ? std::nullopt : std::optional(int(found - words.begin()));
}

}
