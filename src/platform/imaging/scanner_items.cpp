// A scanner as an imaging device: the device's item, and below it one item that scans.
#include <QPointer>

#include "platform/controls/messages.h"
#include "platform/imaging/imaging_devices.h"
#include "platform/scanners/scan_dialog.h"
#include "platform/scanners/scan_job.h"
#include "platform/scanners/scan_settings.h"

namespace pixolan {

namespace {

// Maps WIA properties to scanner options and back. The Add functions turn a snapshot of the
// options into property values, and WriteSetting turns a written number into a change on the open
// scanner. The device item and the scanning item hold no settings of their own: they forward to
// one shared TScannerState. Whatever needs the scanner goes through its Use function, which opens
// the scanner, restores the last snapshot, does the work and takes a new snapshot. Later reads are
// answered from that snapshot without opening the scanner again, except for the connection status.
constexpr uint32_t Writable = WIA_PROP_READ | WIA_PROP_WRITE;
// Indexed by TScanColors.
constexpr int DataTypes[] = {WIA_DATA_THRESHOLD, WIA_DATA_GRAYSCALE, WIA_DATA_COLOR};
// In the same order as DataTypes, since both are indexed by the color mode. A new mode needs an
// entry in each.
constexpr int Intents[] = {WIA_INTENT_TEXT, WIA_INTENT_GRAYSCALE, WIA_INTENT_COLOR};
// Options whose number is passed on without conversion. AddPixelValues reads this table and
// WriteSetting writes by it, so one entry serves both directions.
constexpr std::pair<uint32_t, const char16_t*> PlainOptions[] = {{WIA_IPS_BRIGHTNESS, u"brightness"},
                                                                 {WIA_IPS_CONTRAST, u"contrast"},
                                                                 {WIA_IPS_THRESHOLD, u"threshold"},
                                                                 {WIA_IPS_AUTO_DESKEW, u"swdeskew"}};

// The clamp keeps the result within the range of int, as converting a larger double would be
// undefined. Halves go to the even neighbor in the default rounding mode: 2.5 becomes 2.
int Whole(double value) {
    return int(std::nearbyint(std::clamp(value, -1e9, 1e9)));
}

// The list has the order that WIA expects of a range: minimum, nominal value, maximum, step. The
// current value serves as the nominal one. A step below 1, such as 0.1, would round to 0 and is
// raised to 1.
TImagingValue WritableRange(double value, double least, double most, double step = 1) {
    return {Whole(value),
            Writable | WIA_PROP_RANGE,
            {Whole(least), Whole(value), Whole(most), std::max(Whole(step), 1)}};
}

// A range takes precedence over a list of choices. An option with neither is writable without a
// hint about its valid values.
TImagingValue ValueOfOption(const TScanOption& option) {
    const double value = option.Value.toDouble();
    if (option.HasRange)
        return WritableRange(value, option.Minimum, option.Maximum, option.Step);
    std::vector<int> choices;
    for (const QVariant& choice : option.Choices)
        choices.push_back(Whole(choice.toDouble()));
    return choices.empty() ? TImagingValue{Whole(value), Writable | WIA_PROP_NONE}
                           : WritableList(Whole(value), choices);
}

int HandlingBits(bool feeder, bool flatbed, bool duplex) {
    return (feeder ? WIA_FEEDER : 0) | (flatbed ? WIA_FLATBED : 0) | (duplex ? WIA_DUPLEX : 0);
}

// Offered for each scanner with a known bed, and reported when the current area matches no paper
// that has a WIA number.
constexpr int CustomPaper = 2;

void AddPaperValues(const TScanOptions& options, TImagingValues& values) {
    if (const QSizeF bed = BedSize(options); !bed.isEmpty()) {
        // The bed is measured in inches and WIA wants thousandths of an inch: 8.5 inches become
        // 8500.
        values[WIA_DPS_HORIZONTAL_BED_SIZE] = {Whole(bed.width() * 1000)};
        values[WIA_DPS_VERTICAL_BED_SIZE] = {Whole(bed.height() * 1000)};
        std::vector<int> sizes{CustomPaper};
        // A negative number marks a paper that WIA has no constant for. It can't be offered here.
        for (const TPaperSize& paper : OfferedPapers(options))
            if (paper.Wia >= 0)
                sizes.push_back(paper.Wia);
        const std::optional<TPaperSize> current = CurrentPaper(options);
        values[WIA_DPS_PAGE_SIZE] =
            WritableList(current && current->Wia >= 0 ? current->Wia : CustomPaper, sizes);
    }
    const TPaperHandling paper = PaperHandling(options);
    const int all = HandlingBits(paper.HasFeeder, paper.HasFlatbed, paper.HasDuplex);
    // A page comes from one source at a time, so the flatbed bit is set exactly when the feeder
    // bit is not.
    const int used = HandlingBits(paper.UsesFeeder, !paper.UsesFeeder, paper.UsesDuplex);
    values[WIA_DPS_DOCUMENT_HANDLING_CAPABILITIES] = {all};
    // A feeder reports that it is empty only when a page is started.
    values[WIA_DPS_DOCUMENT_HANDLING_STATUS] = {all};
    // For a flag property the second number in the list is the mask of valid bits, here all that
    // the scanner can do.
    values[WIA_DPS_DOCUMENT_HANDLING_SELECT] = {used, Writable | WIA_PROP_FLAG, {used, all}};
}

// A page is sent as a DIB, which has at most 8 bits per channel.
constexpr int MostBits = 8;

void AddPixelValues(const TScanOptions& options, TImagingValues& values) {
    const TScanColors colors = CurrentColors(options);
    const int channels = colors == TScanColors::Color ? 3 : 1;
    // A scanner that is set to 16 bits is reported with 8, matching the page that is sent.
    const int bits = std::min(CurrentDepth(options), MostBits);
    std::vector<int> depths = OfferedDepths(options);
    std::erase_if(depths, [](int depth) { return depth > MostBits; });
    std::vector<int> types;
    for (const TScanColors offered : OfferedColors(options))
        types.push_back(DataTypes[int(offered)]);
    // WIA counts the bits of a whole pixel here. With depths of 1 and 8 the list is 1 for bilevel,
    // 8 for gray and 24 for color. A depth of 1 belongs to bilevel alone, so the list depends on
    // the current color mode.
    std::vector<int> pixelDepths;
    for (const int depth : depths)
        if ((depth == 1) == (colors == TScanColors::Bilevel))
            pixelDepths.push_back(depth * channels);
    values[WIA_IPA_DATATYPE] = WritableList(DataTypes[int(colors)], types);
    values[WIA_IPS_CUR_INTENT] = {Intents[int(colors)], Writable | WIA_PROP_FLAG, {Intents[int(colors)], 7}};
    values[WIA_IPA_DEPTH] = WritableList(bits * channels, pixelDepths);
    values[WIA_IPA_CHANNELS_PER_PIXEL] = WritableList(channels, {1, 3});
    values[WIA_IPA_BITS_PER_CHANNEL] = WritableList(bits, depths);
    // An option that the scanner lacks adds no value.
    for (const auto& [property, name] : PlainOptions)
        if (const TScanOption* option = FindOption(options, name))
            values[property] = ValueOfOption(*option);
}

// Each property for the horizontal direction is followed by its vertical one.
void AddAreaValues(const TScanOptions& options, TImagingValues& values) {
    const QRectF area = CurrentArea(options);
    const QSizeF bed = BedSize(options);
    // Adding `down` to a horizontal property gives its vertical partner, so one pass of the loop
    // serves each direction with its own resolution.
    for (const uint32_t down : {0, 1}) {
        const TScanOption* resolution = ResolutionOption(options, down ? Qt::Vertical : Qt::Horizontal);
        if (!resolution)
            continue;
        values[WIA_IPS_XRES + down] = ValueOfOption(*resolution);
        const double dpi = resolution->Value.toDouble();
        // Areas are in inches and WIA counts pixels: an edge at 1 inch is pixel 300 at 300 dpi.
        const double start = (down ? area.top() : area.left()) * dpi;
        const double limit = (down ? bed.height() : bed.width()) * dpi;
        // Without a bed size there is no upper limit for the area, so just the resolution is
        // reported.
        if (bed.isEmpty())
            continue;
        // A bed of 8.5 inches at 300 dpi has 2550 pixels, so the start can be 0 to 2549. With a
        // start of 300, the extent can be 1 to 2250.
        values[WIA_IPS_XPOS + down] = WritableRange(start, 0, limit - 1);
        values[WIA_IPS_XEXTENT + down] =
            WritableRange((down ? area.height() : area.width()) * dpi, 1, limit - start);
    }
}

// Converts pixels to inches with the current resolution of that direction: 600 pixels are 2 inches
// at 300 dpi, but 1 inch at 600 dpi. A program therefore has to write the resolution before the
// area.
bool WriteArea(TScanner& scanner, uint32_t property, int pixels) {
    const bool down = property == WIA_IPS_YPOS || property == WIA_IPS_YEXTENT;
    const double dpi = CurrentResolution(scanner.Options(), down ? Qt::Vertical : Qt::Horizontal);
    // An unknown resolution would make the divisions below meaningless.
    if (dpi <= 0 || pixels < 0)
        return false;
    QRectF area = CurrentArea(scanner.Options());
    // Moving keeps the size and resizing keeps the top left corner, so each property changes its
    // own part of the area.
    if (property == WIA_IPS_XPOS || property == WIA_IPS_YPOS)
        down ? area.moveTop(pixels / dpi) : area.moveLeft(pixels / dpi);
    else
        down ? area.setHeight(pixels / dpi) : area.setWidth(pixels / dpi);
    return SetArea(scanner, area);
}

// Runs inside Use with the scanner open, after Write has checked that the property is writable.
// Returns false for a value that can't be applied.
bool WriteSetting(TScanner& scanner, uint32_t property, int value) {
    const TScanColors colors = CurrentColors(scanner.Options());
    // The intent "grey" is also met by a bilevel scan.
    const auto setColor = [&](bool color) {
        // Does nothing when the scan already is in color or already isn't. Writing one channel
        // thus leaves a bilevel scan bilevel, while a color scan becomes gray.
        return color == (colors == TScanColors::Color) ||
               SetColors(scanner, color ? TScanColors::Color : TScanColors::Gray);
    };
    switch (property) {
    case WIA_DPS_PAGE_SIZE: {
        const std::vector<TPaperSize> papers = OfferedPapers(scanner.Options());
        const auto paper = std::ranges::find(papers, value, &TPaperSize::Wia);
        // Custom paper is accepted without a change, as the area itself is written through
        // position and extent. The check for negative numbers is needed because papers without a
        // WIA number would otherwise be found. A known paper is placed at the top left corner of
        // the bed.
        return value == CustomPaper ||
               (value >= 0 && paper != papers.end() && SetArea(scanner, QRectF({}, paper->Inches)));
    }
    case WIA_DPS_DOCUMENT_HANDLING_SELECT:
        return SetFeeder(scanner, value & WIA_FEEDER) && SetDuplex(scanner, value & WIA_DUPLEX);
    case WIA_IPA_DATATYPE: {
        const int* type = std::ranges::find(DataTypes, value);
        // The position in DataTypes is the color mode, the reverse of the lookup in
        // AddPixelValues.
        return type != std::end(DataTypes) && SetColors(scanner, TScanColors(type - DataTypes));
    }
    case WIA_IPS_CUR_INTENT:
        // Text wins when several bits are set, then color, then gray. A value with none of the
        // three is accepted and changes nothing.
        if (value & WIA_INTENT_TEXT)
            return SetColors(scanner, TScanColors::Bilevel);
        return !(value & (WIA_INTENT_COLOR | WIA_INTENT_GRAYSCALE)) || setColor(value & WIA_INTENT_COLOR);
    case WIA_IPA_CHANNELS_PER_PIXEL:
        return (value == 1 || value == 3) && setColor(value == 3);
    case WIA_IPA_BITS_PER_CHANNEL:
        return value <= MostBits && SetDepth(scanner, value);
    case WIA_IPA_DEPTH: {
        const int channels = colors == TScanColors::Color ? 3 : 1;
        // The value is for the whole pixel: in color, 24 sets a depth of 8, while 8 is refused as
        // it isn't divisible by 3. The data type must therefore be written before this depth.
        return value <= MostBits * channels && value % channels == 0 && SetDepth(scanner, value / channels);
    }
    case WIA_IPS_XRES:
    case WIA_IPS_YRES:
        return SetResolution(scanner, property == WIA_IPS_XRES ? Qt::Horizontal : Qt::Vertical, value);
    case WIA_IPS_XPOS:
    case WIA_IPS_YPOS:
    case WIA_IPS_XEXTENT:
    case WIA_IPS_YEXTENT:
        return WriteArea(scanner, property, value);
    }
    for (const auto& [number, name] : PlainOptions)
        if (number == property)
            return scanner.SetOption(QString::fromUtf16(name), value);
    return false;
}

// The state that the two items share. Both items have all properties, as some programs ask the one for them
// and some the other.
class TScannerState {
public:
    TScannerState(const TScannerInfo& scanner, const TImagingDeviceInfo& info)
        : fScanner(scanner), fInfo(info) {}
    // Options exist once the scanner has been used successfully. `this` is the same key under
    // which Use opens it.
    ~TScannerState() {
        if (fOptions)
            TScanner::CloseKept(this);
    }
    TScannerState(const TScannerState&) = delete;
    TScannerState& operator=(const TScannerState&) = delete;

    // Works in two stages, so that values that don't depend on the scanner's options are returned
    // without opening it. The others need a snapshot; when there is none, the connection test
    // below also creates it.
    std::optional<TImagingValue> Read(uint32_t property) {
        TImagingValues values = DeviceValues(fInfo);
        values[WIA_IPA_FORMAT] = WritableFormat(WiaImgFmt_MEMORYBMP);
        values[WIA_IPA_TYMED] = WritableList(fMedium, {TYMED_CALLBACK, TYMED_MULTIPAGE_CALLBACK});
        values[WIA_DPS_PAGES] = WritableRange(fPages, 0, INT16_MAX);
        if (values.contains(property))
            return values[property];
        // The connection status is tested anew at each request, by opening the scanner for work
        // that does nothing. When this fails and there is no snapshot yet, the status is 0 and the
        // paper, pixel and area values are absent.
        if (!fOptions || property == WIA_DPA_CONNECT_STATUS)
            values[WIA_DPA_CONNECT_STATUS] = {int(Use([](TScanner&) { return true; }))};
        if (fOptions)
            for (const auto add : {AddPaperValues, AddPixelValues, AddAreaValues})
                add(*fOptions, values);
        return ValueIn(values, property);
    }

    bool Write(uint32_t property, const QVariant& value) {
        // The format is an identifier and not a number, so it is handled before the conversion
        // below.
        if (property == WIA_IPA_FORMAT)
            return value == QVariant(WiaImgFmt_MEMORYBMP);
        bool isNumber = false;
        const int number = Whole(value.toDouble(&isNumber));
        // Reading first tells whether this scanner has the property and lets it be written. This
        // may open the scanner.
        const std::optional<TImagingValue> old = Read(property);
        if (!isNumber || !old || !(old->Access & WIA_PROP_WRITE))
            return false;
        // The number of pages and the medium are kept here and used by Transfer; writing them
        // makes no change on the scanner. A negative number of pages becomes 0, which means all.
        if (property == WIA_DPS_PAGES)
            fPages = std::max(number, 0);
        else if (property != WIA_IPA_TYMED)
            return Use([&](TScanner& scanner) { return WriteSetting(scanner, property, number); });
        else if (number == TYMED_CALLBACK || number == TYMED_MULTIPAGE_CALLBACK)
            fMedium = number;
        else
            return false;
        return true;
    }

    bool Transfer(const TImagingCallback& callback) {
        return Use([&](TScanner& scanner) {
            // The job asks whether to stop, while the callback tells whether to go on, hence the
            // negation.
            scanner.DontKeep();
            // The page is sent when it is complete. Until then the callback only gets the progress.
            TScanJob job(scanner, [&] { return !callback({IT_MSG_STATUS, job.Percent()}); });
            job.StartPage();
            // Pages count from 1, so an fPages of 0 is never reached and the loop runs until no
            // further page starts. With 2, it sends a page, announces a new one, sends that and
            // terminates.
            for (int page = 1;; ++page) {
                if (!SendDIB(job.ReadDIB(), callback))
                    return false;
                // A medium for single pages ends after the first page, whatever fPages says.
                if (fMedium != TYMED_MULTIPAGE_CALLBACK || page == fPages)
                    return callback({IT_MSG_TERMINATION, 100});
                // Hands the page over before the next one can jam.
                if (!callback({IT_MSG_NEW_PAGE, 100}))
                    return false;
                // Running out of pages is the normal end of a transfer and not a failure.
                if (!job.StartNextPage())
                    return callback({IT_MSG_TERMINATION, 100});
            }
        });
    }

    QString FailureText() const { return fFailureText; }

    bool ShowDialog(const QWidget* parent) {
        // The parent may be destroyed meanwhile, as opening the scanner processes events.
        const auto ask = [&, owner = QPointer<const QWidget>(parent)](TScanner& scanner) {
            if (parent && !owner)
                return false;
            // Use takes its snapshot even when the work returns false, so the changes of a
            // cancelled dialog must be undone on the scanner itself. Accepted changes stay and
            // apply to the next transfer.
            const QByteArray before = SaveScanSettings(scanner.Options());
            if (TScanDialog(scanner, TScanDialog::TPurpose::Scan, parent).exec() == QDialog::Accepted)
                return true;
            RestoreScanSettings(scanner, before);
            return false;
        };
        return IsGuiThread() && Use(ask);
    }

private:
    // Opens the scanner with its last settings. It stays open for a moment afterwards, as programs change one
    // setting after the other and then scan.
    bool Use(const std::function<bool(TScanner&)>& work) {
        // Cleared first, so that the text belongs to the latest use. A value that is refused
        // without an exception leaves it empty.
        fFailureText.clear();
        try {
            TScanner scanner(fScanner, this);
            // The scanner may have been closed since the last use, so the settings written until
            // then are applied again.
            if (fOptions)
                RestoreScanSettings(scanner, SaveScanSettings(*fOptions));
            const bool isDone = work(scanner);
            // Also done when the work returned false, as part of it may have taken effect, such as
            // the feeder without duplex. After an exception the old snapshot remains.
            fScanner = scanner.Info();
            fOptions = scanner.Options();
            return isDone;
        } catch (const EScanError& error) {
            fFailureText = error.Text();
            return false;
        }
    }

    QString fFailureText;
    TScannerInfo fScanner;
    TImagingDeviceInfo fInfo;
    // Empty until the scanner has been used successfully for the first time.
    std::optional<TScanOptions> fOptions;
    int fMedium = TYMED_CALLBACK;
    int fPages = 0; // 0: all
};

// One class for both levels: fIsDevice decides about the type, the children, the name, and whether
// the item transfers or shows the dialog.
class TScannerItem : public TImagingItem {
public:
    TScannerItem(std::shared_ptr<TScannerState> state, bool isDevice)
        : fState(std::move(state)), fIsDevice(isDevice) {}

    uint32_t ItemType() override {
        return fIsDevice ? WiaItemTypeRoot | WiaItemTypeDevice | WiaItemTypeFolder
                         : WiaItemTypeImage | WiaItemTypeFile | WiaItemTypeDevice | WiaItemTypeTransfer;
    }
    // Each call makes a new item, but they all share the state, so a setting written through one
    // holds for the others.
    TImagingItems Children() override {
        return fIsDevice ? TImagingItems{std::make_shared<TScannerItem>(fState, false)} : TImagingItems();
    }
    std::optional<TImagingValue> Read(uint32_t property) override {
        return !fIsDevice && property == WIA_IPA_ITEM_NAME ? TImagingValue{"Scan"} : fState->Read(property);
    }
    bool Write(uint32_t property, const QVariant& value) override { return fState->Write(property, value); }
    // The device item refuses, as a page comes from the item below it.
    bool Transfer(const TImagingCallback& callback) override {
        return !fIsDevice && fState->Transfer(callback);
    }
    QString FailureText() const override { return fState->FailureText(); }
    // After the dialog is accepted, the returned item scans with the settings chosen there. An
    // empty list means that it was cancelled or failed.
    TImagingItems ShowDialog(const QWidget* parent) override {
        return fIsDevice && fState->ShowDialog(parent) ? Children() : TImagingItems();
    }

private:
    // Shared because a child may outlive the device item. The state goes with the last of them.
    std::shared_ptr<TScannerState> fState;
    bool fIsDevice;
};

}

// Doesn't open the scanner; that waits for the first property or transfer that needs it.
std::shared_ptr<TImagingItem> CreateScannerItem(const TScannerInfo& scanner, const TImagingDeviceInfo& info) {
    return std::make_shared<TScannerItem>(std::make_shared<TScannerState>(scanner, info), true);
}

}
