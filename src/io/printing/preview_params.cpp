/*
 * Stores the settings of the print dialogs in a stream or file and gives access to them by name.
 * One table of names and member pointers drives all of this: loading and saving walk through it in
 * order, while the properties look up a single entry. std::visit then picks the conversion that
 * suits the member's type. The order of the table is therefore also the layout of the stream, and
 * moving an entry would make stored settings unreadable.
 */
#include "io/printing/preview_params.h"

#include <algorithm>
#include <span>
#include <variant>

#include "foundation/colors/color_spaces.h"
#include "foundation/storage/stored_text.h"
#include "foundation/text/numbers.h"
#include "foundation/text/texts.h"
#include "platform/files/files.h"
#include "platform/graphics/color_names.h"

namespace pixolan {

namespace {

using TParams = TIOPrintPreviewParams;

// The alternative that `Member` holds decides how a value is read, written and turned into text. A
// member of a further type needs an alternative here and a suitable branch in ToText and FromText.
struct TField {
    const char* Name;
    std::variant<double TParams::*, int TParams::*, bool TParams::*, TColor TParams::*,
                 TIOPrintPreviewPosition TParams::*, TIOPrintPreviewSize TParams::*,
                 TIOPrintPreviewThumbnailStyle TParams::*>
        Member;
    int Fallback = 0; // value of a whole number when the text is invalid
};

// In the order of the stream.
const TField Fields[] = {
    {"MarginTop", &TParams::MarginTop},
    {"MarginLeft", &TParams::MarginLeft},
    {"MarginRight", &TParams::MarginRight},
    {"MarginBottom", &TParams::MarginBottom},
    {"Position", &TParams::Position},
    {"Size", &TParams::Size},
    {"Width", &TParams::Width},
    {"Height", &TParams::Height},
    {"Gamma", &TParams::Gamma},
    {"PrintThumbnails", &TParams::PrintThumbnails},
    {"ThumbnailColumns", &TParams::ThumbnailColumns, 4},
    {"ThumbnailRows", &TParams::ThumbnailRows, 5},
    {"ThumbnailSpacing", &TParams::ThumbnailSpacing},
    {"ThumbnailStyle", &TParams::ThumbnailStyle},
    {"ThumbnailShowText", &TParams::ThumbnailShowText},
    {"DlgWidth", &TParams::DlgWidth},
    {"DlgHeight", &TParams::DlgHeight},
    {"PrintSelected", &TParams::PrintSelected},
    {"ContactSheetWidth", &TParams::ContactSheetWidth, 12},
    {"ContactSheetHeight", &TParams::ContactSheetHeight, 800},
    {"ContactSheetMargins", &TParams::ContactSheetMargins, 6},
    {"ContactSheetSpacing", &TParams::ContactSheetSpacing, 12},
    {"HeadingSize", &TParams::HeadingSize, 5},
    {"HeadingColor", &TParams::HeadingColor},
    {"DlgMaximized", &TParams::DlgMaximized},
    {"MaxiDlgWidth", &TParams::MaxiDlgWidth},
    {"MaxiDlgHeight", &TParams::MaxiDlgHeight},
    {"MaxiDlgMaximized", &TParams::MaxiDlgMaximized},
};
constexpr char StreamTag[] = "PXPP";
constexpr int32_t StreamVersion = 81;
// The entries from MarginTop to PrintSelected. Streams with a lower version or without a tag end
// there, so new entries must not be inserted among them.
constexpr size_t FieldsBeforeThatVersion = 18;

// These overloads are chosen by the type alone; the value isn't used. They must follow when an
// enumeration gets a new last value.
constexpr int LastOf(TIOPrintPreviewPosition) {
    return ppBottomRight;
}
constexpr int LastOf(TIOPrintPreviewSize) {
    return psMultiplePages;
}
constexpr int LastOf(TIOPrintPreviewThumbnailStyle) {
    return ptCellBorder;
}

// The dialogs use enumerations as list indexes, so numbers that aren't one of the values are ignored.
template <typename T>
void Store(T& field, int number) {
    // The range is checked before the conversion, because the enumerations have one byte: 256
    // would become 0 and pass as the first value.
    if constexpr (std::is_enum_v<T>)
        if (number < 0 || number > LastOf(field))
            return;
    field = T(number);
}

// Enumerations and bools are read as a plain byte first, since a stored byte may be no valid value
// of their type. Store then ignores it or converts it.
template <typename T>
void Read(TStream& stream, T& field) {
    if constexpr (sizeof(T) > 1)
        (void)stream.TryReadValue(field);
    else if (uint8_t byte; stream.TryReadValue(byte))
        Store(field, byte);
}

template <typename T>
QString ToText(T value) {
    if constexpr (std::is_same_v<T, double>)
        return FloatToStrDot(value);
    else if constexpr (std::is_same_v<T, bool>)
        return BoolToText(value, false);
    else if constexpr (std::is_same_v<T, TColor>)
        return ColorToString(value);
    else
        return QString::number(int(value));
}

// Text that can't be read gives 0, False, black or the fallback, depending on the type. A readable
// number outside an enumeration changes nothing: for Position, "9" is ignored, but "abc" stores 0,
// which is ppTopLeft.
template <typename T>
void FromText(T& field, const QString& text, int fallback) {
    if constexpr (std::is_same_v<T, double>) {
        field = StrToFloatAnySepDef(text, 0);
    } else if constexpr (std::is_same_v<T, bool>) {
        field = TextToBoolDef(text, false);
    } else if constexpr (std::is_same_v<T, TColor>) {
        field = StringToColorDef(text, clBlack);
    } else {
        bool isNumber = false;
        const int number = text.toInt(&isNumber);
        Store(field, isNumber ? number : fallback);
    }
}

const TField* FindField(const QString& name) {
    const QString wanted = RemoveControlChars(name);
    for (const TField& field : Fields)
        if (wanted.compare(QLatin1String(field.Name), Qt::CaseInsensitive) == 0)
            return &field;
    return nullptr;
}

// Returns 0 for the form without a tag, which begins at the stream's position.
int32_t ReadVersion(TStream& stream) {
    // The older form starts directly with MarginTop. For a margin of 1.0 the first four bytes are
    // 0 on a little-endian machine, not the tag's length of 4, so the position is set back and
    // they are read again as part of the number. Checking the length first also avoids reading a
    // block of some random size.
    const int64_t start = stream.Position();
    int32_t length = 0, version = 0;
    if (stream.TryReadValue(length) && length == 4 && stream.ReadBytes(length) == StreamTag)
        (void)stream.TryReadValue(version);
    else
        stream.SetPosition(start);
    return version;
}

}

void TIOPrintPreviewParams::LoadFromStream(TStream& stream) {
    // Streams of a later version are read with the fields known here.
    const size_t count = ReadVersion(stream) >= StreamVersion ? std::size(Fields) : FieldsBeforeThatVersion;
    for (const TField& field : std::span(Fields, count))
        std::visit([&](auto member) { Read(stream, this->*member); }, field.Member);
}

// The tag must be written as its length and its characters, which is what ReadVersion expects.
// Each value takes the size of its member, so one byte for enumerations and bools, as in Read.
void TIOPrintPreviewParams::SaveToStream(TStream& stream) const {
    StreamWriteAnsiString(stream, StreamTag);
    stream.WriteValue(StreamVersion);
    for (const TField& field : Fields)
        std::visit([&](auto member) { stream.WriteValue(this->*member); }, field.Member);
}

void TIOPrintPreviewParams::LoadFromFile(const QString& fileName) {
    TFileStream file(fileName, fmOpenRead);
    LoadFromStream(file);
}

void TIOPrintPreviewParams::SaveToFile(const QString& fileName) const {
    TFileReplacement file(fileName);
    SaveToStream(file.Stream());
    // Comes last, so that an exception during writing skips it.
    file.Commit();
}

QString TIOPrintPreviewParams::GetProperty(const QString& name) const {
    const TField* field = FindField(name);
    return field ? std::visit([&](auto member) { return ToText(this->*member); }, field->Member) : QString();
}

void TIOPrintPreviewParams::SetProperty(const QString& name, const QString& value) {
    if (const TField* field = FindField(name))
        std::visit([&](auto member) { FromText(this->*member, RemoveControlChars(value), field->Fallback); },
                   field->Member);
}

}
