// Defines a single list of values for both writing and reading the record of the parameters.
#pragma once

#include <concepts>

#include "foundation/definitions/errors.h"
#include "foundation/storage/stored_text.h"
#include "platform/text/text.h"

namespace pixolan {

// An enumeration, stored as a byte, with its last value. A stream with a higher value is refused.
template <typename E>
struct TChoice {
    E& Value;
    E Last;
};
template <typename E>
TChoice<E> Choice(E& value, std::type_identity_t<E> last) {
    return {value, last};
}

// `form(a, b)` writes the values, or reads them.
class TIOParamsForm {
public:
    static constexpr int CurrentVersion = 13200;

    enum TDirection : uint8_t { Writing, Reading };
    TIOParamsForm(TStream& stream, TDirection direction) : Stream(stream), IsReading(direction == Reading) {}

    TStream& Stream;
    const bool IsReading;
    int Version = CurrentVersion;

    template <typename... Values>
    void operator()(Values&&... values) {
        (Exchange(values), ...);
    }
    // Values that records have from this version on
    template <typename... Values>
    void From(int version, Values&&... values) {
        if (Version >= version)
            (*this)(values...);
    }
    // Reads a value that older records store as another type.
    template <typename Stored, typename T>
    void Older(T& value) {
        Stored stored{};
        Exchange(stored);
        if constexpr (std::same_as<T, QString>)
            value = AnsiToText(stored);
        else
            value = stored;
    }
    void Skip(int bytes) { Stream.SetPosition(Stream.Position() + bytes); }

    [[noreturn]] static void Refuse() { throw EPXException(FormatPXError(pxerStreamCorrupt)); }

private:
    // Numbers, colours and arrays of them, as they lie in memory.
    template <typename T>
    requires std::is_trivially_copyable_v<T> &&(!std::is_enum_v<T>)void Exchange(T& value) {
        if (IsReading)
            value = Stream.ReadValue<T>();
        else
            Stream.WriteValue(value);
    }
    void Exchange(bool& value) {
        uint8_t byte = value;
        Exchange(byte);
        value = byte != 0;
    }
    template <typename E>
    void Exchange(TChoice<E>& choice) {
        uint8_t byte = choice.Value;
        Exchange(byte);
        if (IsReading && byte > choice.Last)
            Refuse();
        choice.Value = E(byte);
    }
    void Exchange(QByteArray& bytes) { Exchange(bytes, StreamReadAnsiString, StreamWriteAnsiString); }
    void Exchange(QString& text) { Exchange(text, StreamReadString, StreamWriteString); }
    void Exchange(QStringList& lines) { Exchange(lines, StreamReadStringList, StreamWriteStringList); }
    template <typename T>
    void Exchange(T& value, T (*read)(TStream&), void (*write)(TStream&, const T&)) {
        if (IsReading)
            value = read(Stream);
        else
            write(Stream, value);
    }
    // Objects that have stream methods of their own. Some return False when the data is damaged, the others
    // raise.
    template <typename T>
    requires requires(T& object, TStream& stream) { object.LoadFromStream(stream); }
    void Exchange(T& object) {
        if (!IsReading)
            return object.SaveToStream(Stream);
        object.Clear();
        if constexpr (std::is_void_v<decltype(object.LoadFromStream(Stream))>)
            object.LoadFromStream(Stream);
        else if (!object.LoadFromStream(Stream))
            Refuse();
    }
};

}
