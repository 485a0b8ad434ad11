// The capabilities of a source, and the scanner's options behind them.
#include "platform/scanners/scan_settings.h"
#include "platform/scanners/source_manager.h"

namespace pixolan {

// What FindCapability knows of one capability: its value at that moment and the way to change it.
// The value doesn't follow a change, so it must be looked up again after Set. Set refers to the
// scanner or the manager and must not outlive them.
struct TSourceManager::TCapabilityAccess {
    TTwainCapability Value;
    std::function<bool(double value)> Set; // empty when the value can only be read
};

static TTwainCapability OneValue(TTwainItemType type, double value) {
    return {type, TTwainOneValue{value}};
}

// Makes a list with the current item marked. Items 1, 8 and 16 with a current 8 give the index 1,
// the size of the list just before 8 is added. If the current value isn't among the items, the
// index keeps its default.
template <typename T>
static TTwainCapability OneOf(TTwainItemType type, const std::vector<T>& items, T current) {
    TTwainEnumeration list;
    for (const T item : items) {
        if (item == current)
            list.CurrentIndex = int(list.Items.size());
        list.Items.push_back(double(item));
    }
    return {type, list};
}

// A range is passed on as such, choices become a list, and an option with neither has just its
// value.
static TTwainCapability NumbersOf(const TScanOption& option) {
    const double value = option.Value.toDouble();
    if (option.HasRange)
        return {TWTY_FIX32, TTwainRange{option.Minimum, option.Maximum, option.Step, value}};
    std::vector<double> items;
    for (const QVariant& choice : option.Choices)
        items.push_back(choice.toDouble());
    return items.empty() ? OneValue(TWTY_FIX32, value) : OneOf(TWTY_FIX32, items, value);
}

// Reduces any container to the one value that counts. An array has none.
static std::optional<double> CurrentOf(const TTwainCapability& capability) {
    if (const auto* one = std::get_if<TTwainOneValue>(&capability.Container))
        return one->Item;
    if (const auto* range = std::get_if<TTwainRange>(&capability.Container))
        return range->CurrentValue;
    const auto* list = std::get_if<TTwainEnumeration>(&capability.Container);
    // A negative index becomes a huge number in size_t, so this one comparison refuses both ends,
    // and an empty list as well.
    if (list && size_t(list->CurrentIndex) < list->Items.size())
        return list->Items[size_t(list->CurrentIndex)];
    return std::nullopt;
}

// The single place that decides whether a capability is supported, what its value is and how it is
// set. Nothing is returned for what this scanner lacks, so the same code also serves the list of
// supported capabilities. A new case is picked up by GetCapability and SetCapability without
// further changes there.
std::optional<TSourceManager::TCapabilityAccess> TSourceManager::FindCapability(uint16_t code) {
    using TResult = std::optional<TCapabilityAccess>;
    TScanner& scanner = *fScanner;
    const TScanOptions& options = scanner.Options();
    // For values that can only be read: without Set, SetCapability answers TWCC_CAPBADOPERATION.
    const auto fact = [](TTwainItemType type, double value) {
        return TResult(TCapabilityAccess{OneValue(type, value)});
    };
    // For settings with one possible value. An application may set that value, which changes
    // nothing, and gets an error for any other.
    const auto only = [](int value) {
        return TResult(
            TCapabilityAccess{OneValue(TWTY_UINT16, value), [=](double wanted) { return wanted == value; }});
    };
    // Exposes an option of the driver directly, as a switch or as numbers. Text has no form here
    // and counts as unsupported.
    const auto ofOption = [&](const TScanOption* option) -> TResult {
        if (!option || !option->Value.isValid() || option->Type == TScanOptionType::Text)
            return std::nullopt;
        const bool isSwitch = option->Type == TScanOptionType::Switch;
        // Keeps a copy of the name, not the pointer to the option, which SetOption makes invalid.
        return TResult(TCapabilityAccess{
            isSwitch ? OneValue(TWTY_BOOL, option->Value.toBool()) : NumbersOf(*option),
            [&scanner, name = option->Name](double value) { return scanner.SetOption(name, value); }});
    };
    // For the two switches of the feeder. They are unsupported, rather than off, when the scanner
    // lacks the part.
    const auto paper = [&](bool isThere, bool isOn, bool (*set)(TScanner&, bool)) -> TResult {
        if (!isThere)
            return std::nullopt;
        return TResult(TCapabilityAccess{OneValue(TWTY_BOOL, isOn),
                                         [&scanner, set](double on) { return set(scanner, on != 0); }});
    };

    switch (code) {
    case CAP_XFERCOUNT:
        // Accepts any number, and takes everything outside 1 to 32767 as -1. For a wanted 0,
        // SetCapability reads back -1 and answers TWRC_CHECKSTATUS.
        return TResult(TCapabilityAccess{OneValue(TWTY_INT16, fTransferCount), [this](double count) {
                                             fTransferCount =
                                                 count >= 1 && count <= INT16_MAX ? int(count) : -1;
                                             return true;
                                         }});
    case CAP_UICONTROLLABLE:
    case CAP_DEVICEONLINE:
    case CAP_ENABLEDSUIONLY:
    case CAP_CUSTOMDSDATA:
        return fact(TWTY_BOOL, true);
    case CAP_FEEDERENABLED:
        return paper(PaperHandling(options).HasFeeder, PaperHandling(options).UsesFeeder, SetFeeder);
    case CAP_DUPLEXENABLED:
        return paper(PaperHandling(options).HasDuplex, PaperHandling(options).UsesDuplex, SetDuplex);
    case CAP_DUPLEX:
        // Gives 0 or 1, so it doesn't tell whether the scanner needs one pass or two for both
        // sides.
        return fact(TWTY_UINT16, PaperHandling(options).HasDuplex);
    case ICAP_COMPRESSION:
        return only(TWCP_NONE);
    case ICAP_UNITS:
        return only(TWUN_INCHES);
    case ICAP_PIXELFLAVOR:
        return only(TWPF_CHOCOLATE);
    case ICAP_PLANARCHUNKY:
        return only(TWPC_CHUNKY);
    case ICAP_UNDEFINEDIMAGESIZE:
        // Can be confirmed but not switched off.
        return TResult(TCapabilityAccess{OneValue(TWTY_BOOL, true), [](double on) { return on != 0; }});
    case ICAP_XFERMECH:
        return TResult(TCapabilityAccess{
            OneOf(TWTY_UINT16, {TWSX_NATIVE, TWSX_FILE, TWSX_MEMORY}, fMechanism), [this](double value) {
                // An unknown mechanism is refused and the current one stays.
                const bool isKnown = value >= TWSX_NATIVE && value <= TWSX_MEMORY;
                fMechanism = isKnown ? int(value) : fMechanism;
                return isKnown;
            }});
    case ICAP_PIXELTYPE:
        // The values of TScanColors are used as pixel types in both directions without a table. As
        // they count up from 0, a match of the last one shows that none was added or removed
        // before it.
        static_assert(int(TScanColors::Color) == TWPT_RGB);
        return TResult(TCapabilityAccess{
            OneOf(TWTY_UINT16, OfferedColors(options), CurrentColors(options)), [&scanner](double type) {
                // The limits are tested before the cast, because the number comes from the
                // application and a double that doesn't fit an int has no defined result.
                return type >= TWPT_BW && type <= TWPT_RGB && SetColors(scanner, TScanColors(int(type)));
            }});
    case ICAP_BITDEPTH:
        return TResult(TCapabilityAccess{
            OneOf(TWTY_UINT16, OfferedDepths(options), CurrentDepth(options)),
            [&scanner](double depth) { return depth >= 1 && depth <= 16 && SetDepth(scanner, int(depth)); }});
    case ICAP_XRESOLUTION:
        return ofOption(ResolutionOption(options, Qt::Horizontal));
    case ICAP_YRESOLUTION:
        return ofOption(ResolutionOption(options, Qt::Vertical));
    case ICAP_PHYSICALWIDTH:
    case ICAP_PHYSICALHEIGHT:
        // Without edges that can be set, the size of the bed is unknown, and both capabilities are
        // unsupported.
        if (const QSizeF bed = BedSize(options); !bed.isEmpty())
            return fact(TWTY_FIX32, code == ICAP_PHYSICALWIDTH ? bed.width() : bed.height());
        return std::nullopt;
    case ICAP_SUPPORTEDSIZES: {
        constexpr int None = 0; // the area has no size of paper
        const std::vector<TPaperSize> papers = OfferedPapers(options);
        if (papers.empty())
            return std::nullopt;
        const std::optional<TPaperSize> current = CurrentPaper(options);
        // None stands first, so OneOf finds an item to mark also when the area matches no paper.
        std::vector<int> sizes{None};
        std::ranges::transform(papers, std::back_inserter(sizes), &TPaperSize::Twain);
        return TResult(TCapabilityAccess{
            OneOf(TWTY_UINT16, sizes, current ? current->Twain : None), [&scanner, papers](double wanted) {
                // Looks in a copy of the papers offered when the access was made. None leaves the
                // area as it is: if that still matches paper 1, the value read back is 1 and not
                // 0, and SetCapability answers TWRC_CHECKSTATUS.
                const auto paper = std::ranges::find(papers, wanted, &TPaperSize::Twain);
                return wanted == None ||
                       (paper != papers.end() && SetArea(scanner, QRectF({}, paper->Inches)));
            }});
    }
    case ICAP_BRIGHTNESS:
        return ofOption(FindOption(options, u"brightness"));
    case ICAP_CONTRAST:
        return ofOption(FindOption(options, u"contrast"));
    case ICAP_THRESHOLD:
        return ofOption(FindOption(options, u"threshold"));
    case ICAP_AUTOMATICDESKEW:
        return ofOption(FindOption(options, u"swdeskew"));
    case ICAP_AUTOMATICBORDERDETECTION:
        return ofOption(FindOption(options, u"swcrop"));
    case ICAP_AUTODISCARDBLANKPAGES:
        // The driver's value is the percentage of dark pixels below which a page counts as blank.
        if (const TScanOption* skip = FindOption(options, u"swskip"))
            return TResult(TCapabilityAccess{
                OneValue(TWTY_INT32, skip->Value.toDouble() > 0 ? TWBP_AUTO : TWBP_DISABLE),
                [&scanner, percent = skip->Value.toDouble()](double value) {
                    // Switching off writes 0. Any other value switches on, and keeps the
                    // percentage that was set, or takes 1 when it was 0. A percentage of 5 thus
                    // survives being switched on again.
                    return scanner.SetOption("swskip", value == TWBP_DISABLE ? 0 : percent > 0 ? percent : 1);
                }});
        return std::nullopt;
    default:
        return std::nullopt;
    }
}

TTwainResult TSourceManager::GetCapability(uint16_t code, TTwainCapability& capability) {
    return InState(4, 7, [&] {
        if (code == CAP_SUPPORTEDCAPS) {
            TTwainArray codes;
            // Tries each code in the range, so the list follows the options that are active now.
            // CAP_SUPPORTEDCAPS is added by hand, as FindCapability doesn't know it. A capability
            // with a code above the last one here would work but not be listed.
            for (uint16_t other = CAP_XFERCOUNT; other <= ICAP_AUTOMATICCOLORENABLED; ++other)
                if (other == code || FindCapability(other))
                    codes.Items.push_back(other);
            capability = {TWTY_UINT16, codes};
            return TWRC_SUCCESS;
        }
        const std::optional<TCapabilityAccess> access = FindCapability(code);
        if (!access)
            return Fail(TWCC_CAPUNSUPPORTED);
        capability = access->Value;
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::SetCapability(uint16_t code, const TTwainCapability& capability) {
    return InState(4, 4, [&] {
        const std::optional<TCapabilityAccess> before = FindCapability(code);
        // CAP_SUPPORTEDCAPS exists but can't be set, so it passes this test and gets the error for
        // a wrong operation below.
        if (!before && code != CAP_SUPPORTEDCAPS)
            return Fail(TWCC_CAPUNSUPPORTED);
        if (!before || !before->Set)
            return Fail(TWCC_CAPBADOPERATION);
        // Only the current value of a list or a range is used, as the dialog offers all that the scanner can
        // do.
        const std::optional<double> wanted = CurrentOf(capability);
        if (!wanted || !before->Set(*wanted))
            return Fail(TWCC_BADVALUE);
        // Looked up again, because a driver may take a value and adjust it, and `before` still has
        // the old one. When 310 dots per inch are wanted and the driver sets 300, the answer is
        // TWRC_CHECKSTATUS. The same happens when the capability is gone after the change.
        const std::optional<TCapabilityAccess> after = FindCapability(code);
        return after && CurrentOf(after->Value) == wanted ? TWRC_SUCCESS : TWRC_CHECKSTATUS;
    });
}

TTwainResult TSourceManager::GetImageLayout(QRectF& frame) {
    return InState(4, 6, [&] {
        frame = CurrentArea(fScanner->Options());
        // The frame is null, with no width and no height, when the scanner has no edges to read.
        return frame.isNull() ? Fail(TWCC_BADPROTOCOL) : TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::SetImageLayout(const QRectF& frame) {
    // A frame that reaches beyond the bed is cut and still succeeds, so GetImageLayout may then
    // return a smaller one. The error is for a frame with nothing on the bed, or for edges that
    // the driver refuses.
    return InState(4, 4, [&] { return SetArea(*fScanner, frame) ? TWRC_SUCCESS : Fail(TWCC_BADVALUE); });
}

TTwainResult TSourceManager::GetCustomData(QByteArray& data) {
    return InState(4, 4, [&] {
        // The data holds the options under the driver's own names, not capabilities, so it also
        // covers options that no capability gives access to.
        data = SaveScanSettings(fScanner->Options());
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::SetCustomData(const QByteArray& data) {
    // Only data that isn't a JSON object is an error. Single values that the scanner refuses are
    // passed over, and the answer is still TWRC_SUCCESS.
    return InState(4, 4,
                   [&] { return RestoreScanSettings(*fScanner, data) ? TWRC_SUCCESS : Fail(TWCC_BADVALUE); });
}

}
