// Scanners through libsane. Some of its drivers end the program when an assertion fails, but they only read
// from devices that are plugged in, not from files.
#include <algorithm>
#include <cmath>

#include <sane/sane.h>

#include "platform/engines/scanner_engine.h"

namespace pixolan {

namespace {

// Finds scanners through SANE, opens one, and passes on its options and picture data. The engine
// starts the library before it searches or opens. The opened device holds one handle until it is
// destroyed, and its calls all go through that. A scan begins with Start, which gives the layout
// of a frame, and Read is then repeated until it returns 0. Failures mostly go through Check,
// which throws; but SetOption returns false, and an option whose value can't be read is listed
// without one.
void Check(SANE_Status status) {
    if (status == SANE_STATUS_GOOD)
        return;
    static constexpr std::pair<SANE_Status, TScanFault> Faults[] = {
        {SANE_STATUS_UNSUPPORTED, TScanFault::Unsupported},
        {SANE_STATUS_CANCELLED, TScanFault::Cancelled},
        {SANE_STATUS_DEVICE_BUSY, TScanFault::Busy},
        {SANE_STATUS_INVAL, TScanFault::Invalid},
        {SANE_STATUS_JAMMED, TScanFault::Jammed},
        {SANE_STATUS_NO_DOCS, TScanFault::NoPaper},
        {SANE_STATUS_COVER_OPEN, TScanFault::CoverOpen},
        {SANE_STATUS_NO_MEM, TScanFault::NoMemory},
        {SANE_STATUS_ACCESS_DENIED, TScanFault::AccessDenied}};
    // A status that isn't in the table, such as an input or output error, counts as a device
    // error. The library's own text goes along in either case.
    TScanFault fault = TScanFault::DeviceError;
    for (const auto& [known, meaning] : Faults)
        if (known == status)
            fault = meaning;
    throw EScanError(fault, QString::fromUtf8(sane_strstatus(status)));
}

// Fixed-point words have 16 bits after the point, so 98304 is read as 1.5. Words of the other
// types are whole numbers.
double NumberOf(const SANE_Option_Descriptor& option, SANE_Word word) {
    return option.type == SANE_TYPE_FIXED ? SANE_UNFIX(word) : word;
}

// The reverse of NumberOf: 1.5 becomes 98304 for a fixed-point option, and 2 for a whole one. The
// number is clamped before the cast, as casting a double that doesn't fit is undefined. Clamping
// doesn't remove a NaN, so that is turned into 0 separately.
SANE_Word WordOf(const SANE_Option_Descriptor& option, double number) {
    const double scaled = option.type == SANE_TYPE_FIXED ? number * (1 << SANE_FIXED_SCALE_SHIFT) : number;
    return std::isnan(scaled) ? 0
                              : SANE_Word(std::nearbyint(std::clamp<double>(scaled, INT32_MIN, INT32_MAX)));
}

void ReadConstraint(const SANE_Option_Descriptor& source, TScanOption& option) {
    if (source.constraint_type == SANE_CONSTRAINT_RANGE && source.constraint.range) {
        option.HasRange = true;
        option.Minimum = NumberOf(source, source.constraint.range->min);
        // A range is never reversed: if a driver gives 10 to 5, it becomes 10 to 10.
        option.Maximum = std::max(option.Minimum, NumberOf(source, source.constraint.range->max));
        option.Step = NumberOf(source, source.constraint.range->quant);
    } else if (source.constraint_type == SANE_CONSTRAINT_WORD_LIST && source.constraint.word_list) {
        // The list begins with its length.
        for (int item = 1; item <= source.constraint.word_list[0]; ++item)
            option.Choices << NumberOf(source, source.constraint.word_list[item]);
    } else if (source.constraint_type == SANE_CONSTRAINT_STRING_LIST) {
        // Unlike the list of words, this one has no length and ends with a null pointer.
        for (const SANE_String_Const* item = source.constraint.string_list; item && *item; ++item)
            option.Choices << QString::fromUtf8(*item);
    }
}

class TSaneDevice : public IScannerDevice {
public:
    // When opening fails, Check throws out of the constructor. The destructor then doesn't run, so
    // a handle that was never opened isn't closed.
    explicit TSaneDevice(const QString& id) { Check(sane_open(id.toUtf8().constData(), &fHandle)); }
    ~TSaneDevice() override { sane_close(fHandle); }

    TScanOptions Options() override {
        // Types and units are cast from SANE's numbers further down, so the build must stop if the
        // two sides differ.
        static_assert(int(TScanOptionType::Button) == SANE_TYPE_BUTTON);
        static_assert(int(TScanUnit::Microsecond) == SANE_UNIT_MICROSECOND);
        TScanOptions options;
        QString group;
        // Option 0 is the number of options. Some drivers require that its description is read before its
        // value.
        SANE_Int count = 0;
        sane_get_option_descriptor(fHandle, 0);
        Check(sane_control_option(fHandle, 0, SANE_ACTION_GET_VALUE, &count, nullptr));
        for (int index = 1; index < count; ++index) {
            const SANE_Option_Descriptor* source = sane_get_option_descriptor(fHandle, index);
            if (!source)
                break;
            // A group is an entry in the same list, and its title holds for the options that
            // follow until the next group. The entry itself is skipped below, as its type comes
            // after that of a button.
            if (source->type == SANE_TYPE_GROUP)
                group = QString::fromUtf8(source->title);
            // The types before the string take one word for each value. Another size means an
            // array, such as a gamma table, which a single value can't represent.
            const bool isTable = source->type < SANE_TYPE_STRING && source->size != sizeof(SANE_Word);
            if (source->type > SANE_TYPE_BUTTON || isTable || !SANE_OPTION_IS_SETTABLE(source->cap))
                continue;
            // The index is the library's own and not the position in the result, which has gaps
            // where entries were skipped. SetOption needs the former.
            TScanOption option{.Index = index,
                               .Name = QString::fromUtf8(source->name),
                               .Title = QString::fromUtf8(source->title),
                               .Description = QString::fromUtf8(source->desc),
                               .Group = group,
                               .Type = TScanOptionType(source->type),
                               .Unit = TScanUnit(source->unit),
                               .IsActive = SANE_OPTION_IS_ACTIVE(source->cap),
                               .IsAdvanced = (source->cap & SANE_CAP_ADVANCED) != 0};
            ReadConstraint(*source, option);
            // An inactive option has no value to ask for. It is still listed, with an empty value.
            if (option.IsActive)
                option.Value = ValueOf(index, *source);
            options.push_back(std::move(option));
        }
        return options;
    }

    // What the driver reports in `changes` isn't passed on. After a success, the caller has to get
    // the options again to see a rounded value or other options that changed along.
    bool SetOption(int index, const QVariant& value) override {
        const SANE_Option_Descriptor* option = sane_get_option_descriptor(fHandle, index);
        if (!option)
            return false;
        SANE_Word word = WordOf(*option, value.toDouble());
        QByteArray text = value.toString().toUtf8();
        const bool isText = option->type == SANE_TYPE_STRING;
        // The size of the field includes the final zero, so a field of 8 bytes takes at most 7
        // bytes of UTF-8, which may be fewer than 7 characters.
        if (isText && text.size() >= option->size)
            return false;
        // The driver may use the whole field to return the value that it has taken.
        text.append(std::max<qsizetype>(option->size - text.size(), 0), '\0');
        SANE_Int changes = 0;
        return sane_control_option(fHandle, index, SANE_ACTION_SET_VALUE,
                                   isText ? static_cast<void*>(text.data()) : &word,
                                   &changes) == SANE_STATUS_GOOD;
    }

    TScanFrame Start() override {
        static_assert(int(TScanChannels::Blue) == SANE_FRAME_BLUE);
        Check(sane_start(fHandle));
        // The parameters are only certain once the scan has started; before that they are an
        // estimate.
        SANE_Parameters frame{};
        Check(sane_get_parameters(fHandle, &frame));
        // The cast to unsigned also catches negative formats. As the status passed on isn't a good
        // one, Check throws here.
        if (unsigned(frame.format) > SANE_FRAME_BLUE)
            Check(SANE_STATUS_UNSUPPORTED);
        return {TScanChannels(frame.format),
                frame.last_frame != 0,
                frame.pixels_per_line,
                frame.lines,
                frame.depth,
                frame.bytes_per_line};
    }

    // The buffer must have room for at least one byte, as the loop only ends with data, the end of
    // the frame or an error. One call returns at most a megabyte, which also keeps the size within
    // a SANE_Int.
    int64_t Read(std::span<uint8_t> buffer) override {
        const SANE_Int room = SANE_Int(std::min<size_t>(buffer.size(), 1 << 20));
        SANE_Int count = 0;
        // A driver may report success without any data. Returning that 0 would look like the end
        // of the frame, so it is asked again.
        while (count <= 0) {
            const SANE_Status status = sane_read(fHandle, buffer.data(), room, &count);
            if (status == SANE_STATUS_EOF)
                return 0;
            Check(status);
        }
        return std::min(count, room);
    }

    // SANE expects this call after a complete scan too, not only to break one off. A read that is
    // broken off can report the cancelled status, which Read throws.
    void Cancel() override { sane_cancel(fHandle); }

private:
    QVariant ValueOf(int index, const SANE_Option_Descriptor& option) {
        if (option.type == SANE_TYPE_BUTTON || option.size < 1)
            return {};
        // Words keep the field aligned for numbers. The spare ones stay zero and so end a text
        // that fills its field: a size of 10 gives 10 / 4 + 2 = 4 words, which are 16 bytes.
        std::vector<SANE_Word> field(size_t(option.size) / sizeof(SANE_Word) + 2);
        if (sane_control_option(fHandle, index, SANE_ACTION_GET_VALUE, field.data(), nullptr) !=
            SANE_STATUS_GOOD)
            return {};
        if (option.type == SANE_TYPE_STRING)
            return QString::fromUtf8(reinterpret_cast<const char*>(field.data()));
        return option.type == SANE_TYPE_BOOL ? QVariant(field[0] != 0) : QVariant(NumberOf(option, field[0]));
    }

    SANE_Handle fHandle = nullptr;
};

class TSaneEngine : public IScannerEngine {
public:
    // Gives 0.0.0 until the first search or opening has started the library.
    QString Version() const override {
        return QStringLiteral("%1.%2.%3")
            .arg(SANE_VERSION_MAJOR(fVersion))
            .arg(SANE_VERSION_MINOR(fVersion))
            .arg(SANE_VERSION_BUILD(fVersion));
    }

    std::vector<TScannerInfo> Search() override {
        Start();
        const SANE_Device** devices = nullptr;
        // SANE_FALSE asks for scanners in the network too. The list belongs to the library and
        // ends with a null pointer, so its texts are copied.
        Check(sane_get_devices(&devices, SANE_FALSE));
        std::vector<TScannerInfo> scanners;
        for (; devices && *devices; ++devices)
            scanners.push_back({QString::fromUtf8((*devices)->name), QString::fromUtf8((*devices)->vendor),
                                QString::fromUtf8((*devices)->model)});
        return scanners;
    }

    std::unique_ptr<IScannerDevice> Open(const QString& id) override {
        Start();
        return std::make_unique<TSaneDevice>(id);
    }

private:
    // Starts the library on first use, as the constructor may run in any thread.
    void Start() {
        // If this throws, the flag below stays false, and the next call tries again.
        if (!fIsStarted)
            Check(sane_init(&fVersion, nullptr));
        fIsStarted = true;
    }

    SANE_Int fVersion = 0;
    bool fIsStarted = false;
};

}

}

PIXOLAN_ENGINE(pixolan::TSaneEngine)
