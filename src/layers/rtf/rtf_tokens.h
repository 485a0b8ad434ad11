// The syntax of RTF: groups, control words, and the bytes between them.
#pragma once

#include <string_view>

#include <QByteArrayView>

namespace pixolan {

struct TRtfToken {
    enum TKind : uint8_t { End, Open, Close, Word, Text, Byte, Binary };

    TKind Kind = End;
    std::string_view Chars; // a word's name (that of "\~" is "~"), or the bytes
    bool HasNumber = false;
    int Number = 0; // of a word; the value of a byte

    bool IsOn() const { return !HasNumber || Number != 0; }
};

class TRtfTokens {
public:
    explicit TRtfTokens(QByteArrayView bytes) : fRest(bytes.data(), size_t(bytes.size())) {}

    TRtfToken Next();
    // Skips the rest of the open group, including its closing brace.
    void SkipGroup();

private:
    TRtfToken Control();
    std::string_view Take(size_t count);

    std::string_view fRest;
};

}
