/*
 * Translates the options of a scanner's driver, found by names such as "mode" or "br-x", into
 * general settings for colours, depth, resolution, area and paper source, and back. Reading needs
 * only a list of options, while setting goes through TScanner::SetOption. As one change can alter
 * other options, most setters read the options again at their end and report whether the wanted
 * state was reached, not whether each step succeeded. Saving and restoring work on the raw options
 * instead, without this translation.
 */
#include "platform/scanners/scan_settings.h"

#include <QJsonDocument>
#include <QJsonObject>

namespace pixolan {

// Looks for parts of words without regard to case, so "mono" also matches "Monochrome". A missing
// value becomes an empty text, which matches none of the words.
static bool Mentions(const QVariant& value, std::initializer_list<const char*> words) {
    return std::ranges::any_of(words, [text = value.toString()](const char* word) {
        return text.contains(QLatin1String(word), Qt::CaseInsensitive);
    });
}

static QVariant ValueOf(const TScanOptions& options, QStringView name) {
    const TScanOption* option = FindOption(options, name);
    return option ? option->Value : QVariant();
}

// Unlike ValueOf, this also finds an option that is inactive at the moment. What a scanner offers
// therefore doesn't shrink because another setting has switched an option off.
static QVariantList ChoicesOf(const TScanOptions& options, QStringView name) {
    const auto option = std::ranges::find(options, name, &TScanOption::Name);
    return option == options.end() ? QVariantList() : option->Choices;
}

// Keeps the value when it passes the test, else takes the first choice that does.
static bool Choose(TScanner& scanner, const QString& name, const std::function<bool(const QVariant&)>& test) {
    const TScanOption* option = FindOption(scanner.Options(), name);
    // True means that the option exists and already fits, so nothing is sent to the driver. False
    // means that there is no active option to choose from.
    if (!option || test(option->Value))
        return option != nullptr;
    const auto choice = std::ranges::find_if(option->Choices, test);
    // Passes a copy of the choice, because SetOption replaces the list of options that the choice
    // lives in.
    return choice != option->Choices.end() && scanner.SetOption(name, QVariant(*choice));
}

// Colours

static TScanColors ColorsOfMode(const QVariant& mode) {
    // One maker has "Gray[Error Diffusion]" for a dithered picture.
    if (Mentions(mode, {"lineart", "binary", "black", "halftone", "diffusion", "mono", "bw", "text"}))
        return Mentions(mode, {"color"}) ? TScanColors::Color : TScanColors::Bilevel;
    // The test for bilevel words comes first, so a mode with both "gray" and "diffusion" is
    // bilevel. "Color Halftone" stays colour through the inner test. A mode without any known
    // word, or no mode at all, counts as colour.
    return Mentions(mode, {"gray", "grey"}) ? TScanColors::Gray : TScanColors::Color;
}

static bool HasMode(const TScanOptions& options, TScanColors colors) {
    return std::ranges::count(ChoicesOf(options, u"mode"), colors, ColorsOfMode) > 0;
}

std::vector<TScanColors> OfferedColors(const TScanOptions& options) {
    // A gray mode with 1 bit per sample is a bilevel scan, even when no mode has a bilevel name.
    // SetColors takes the same way to get there.
    const bool hasGrayOfOneBit =
        HasMode(options, TScanColors::Gray) && ChoicesOf(options, u"depth").contains(1.0);
    std::vector<TScanColors> offered;
    // The current colours are listed even when the driver gives no choices, so the list is not
    // empty and contains what CurrentColors returns. Modes "Gray" and "Color" with depths 1 and 8
    // give all three, in the order of the enumeration.
    for (const TScanColors colors : {TScanColors::Bilevel, TScanColors::Gray, TScanColors::Color})
        if (HasMode(options, colors) || colors == CurrentColors(options) ||
            (colors == TScanColors::Bilevel && hasGrayOfOneBit))
            offered.push_back(colors);
    return offered;
}

TScanColors CurrentColors(const TScanOptions& options) {
    const TScanColors colors = ColorsOfMode(ValueOf(options, u"mode"));
    return colors == TScanColors::Gray && ValueOf(options, u"depth").toInt() == 1 ? TScanColors::Bilevel
                                                                                  : colors;
}

bool SetColors(TScanner& scanner, TScanColors colors) {
    if (CurrentColors(scanner.Options()) == colors)
        return true;
    // Checked before any change, so that a request for colours that aren't offered leaves the
    // scanner as it was.
    if (std::ranges::count(OfferedColors(scanner.Options()), colors) == 0)
        return false;
    // True only for Bilevel on a scanner that has it as gray of 1 bit: other colours without a
    // mode of their own are offered only while they are current, and then the function has already
    // returned.
    const bool byDepth = !HasMode(scanner.Options(), colors);
    const TScanColors mode = byDepth ? TScanColors::Gray : colors;
    // The mode goes first, and the depth is then judged by the options that the new mode has. The
    // result is ignored, as the last line checks what was reached. Example: with mode "Gray" and
    // depth 1, a request for Gray keeps the mode and raises the depth to 8. Without that step the
    // scan would still count as bilevel.
    Choose(scanner, "mode", [&](const QVariant& choice) { return ColorsOfMode(choice) == mode; });
    if (byDepth)
        scanner.SetOption("depth", 1);
    else if (colors != TScanColors::Bilevel && ValueOf(scanner.Options(), u"depth").toInt() == 1)
        scanner.SetOption("depth", 8);
    return CurrentColors(scanner.Options()) == colors;
}

std::vector<int> OfferedDepths(const TScanOptions& options) {
    const QVariantList choices = ChoicesOf(options, u"depth");
    std::vector<int> depths;
    if (choices.contains(1.0) || HasMode(options, TScanColors::Bilevel))
        depths.push_back(1);
    // Listed without a look at the choices, because CurrentDepth returns 8 for a gray or colour
    // scan whose driver has no depth option.
    depths.push_back(8);
    if (choices.contains(16.0))
        depths.push_back(16);
    return depths;
}

int CurrentDepth(const TScanOptions& options) {
    if (CurrentColors(options) == TScanColors::Bilevel)
        return 1;
    // Samples of 12 and 14 bits come in words of 16 bits.
    return ValueOf(options, u"depth").toInt() > 8 ? 16 : 8;
}

// A depth of 1 means the same as bilevel colours, so it is reached through SetColors, but only
// from gray or bilevel. In the other direction, 8 or 16 is not a way out of bilevel: the depth
// remains 1 and the result is false.
bool SetDepth(TScanner& scanner, int depth) {
    const TScanColors colors = CurrentColors(scanner.Options());
    if (depth == 1)
        return colors != TScanColors::Color && SetColors(scanner, TScanColors::Bilevel);
    if (colors != TScanColors::Bilevel && std::ranges::count(OfferedDepths(scanner.Options()), depth) > 0)
        scanner.SetOption("depth", depth);
    // Compares the state instead of trusting SetOption. A scanner without a depth option refuses
    // the 8, yet has it already, and the result is true.
    return CurrentDepth(scanner.Options()) == depth;
}

// Resolution and area

const TScanOption* ResolutionOption(const TScanOptions& options, Qt::Orientation direction) {
    // An option for the one direction wins over the common one. With only "resolution", both
    // directions lead to the same option, so setting one also changes the other.
    const TScanOption* own =
        FindOption(options, direction == Qt::Horizontal ? u"x-resolution" : u"y-resolution");
    return own ? own : FindOption(options, u"resolution");
}

double CurrentResolution(const TScanOptions& options, Qt::Orientation direction) {
    const TScanOption* option = ResolutionOption(options, direction);
    return option ? option->Value.toDouble() : 0;
}

bool SetResolution(TScanner& scanner, Qt::Orientation direction, double dpi) {
    const TScanOption* option = ResolutionOption(scanner.Options(), direction);
    // The name is copied, as SetOption replaces the options that own it while it is still at work.
    return option && scanner.SetOption(QString(option->Name), dpi);
}

namespace {

// One edge of the area.
struct TEdge {
    // Finds the option of one edge and the number of its units in an inch: the current resolution
    // for pixels, else 25.4 as for millimetres. The option is dropped when it has no range or the
    // resolution is unknown, which also prevents a division by zero. Position and Limit then
    // return 0.
    TEdge(const TScanOptions& options, const QString& name) : Option(FindOption(options, name)) {
        const bool inPixels = Option && Option->Unit == TScanUnit::Pixel;
        PerInch =
            inPixels ? CurrentResolution(options, name.endsWith(u'x') ? Qt::Horizontal : Qt::Vertical) : 25.4;
        if (Option && (!Option->HasRange || PerInch <= 0))
            Option = nullptr;
    }

    // Both results are inches counted from the option's minimum, not from the driver's zero. A
    // range of 0 to 2550 pixels at 300 dots per inch gives a limit of 8.5, as does 0 to 215.9
    // millimetres.
    double Position() const { return Option ? (Option->Value.toDouble() - Option->Minimum) / PerInch : 0; }
    double Limit() const { return Option ? (Option->Maximum - Option->Minimum) / PerInch : 0; }

    // Points into the options it was made from, so an edge must not be used after the next change
    // of an option.
    const TScanOption* Option;
    double PerInch;
};

}

// Makes a new TEdge at each call, since the previous call has replaced the options. Inches outside
// the bed are moved to its border: 9 inches on a bed of 8.5 at 300 dots per inch become the
// minimum plus 2550.
static bool SetEdge(TScanner& scanner, const QString& name, double inches) {
    const TEdge edge(scanner.Options(), name);
    return edge.Option && scanner.SetOption(name, edge.Option->Minimum +
                                                      std::clamp(inches, 0.0, edge.Limit()) * edge.PerInch);
}

// The range of the lower right corner gives the size, wherever the corner is now.
QSizeF BedSize(const TScanOptions& options) {
    return {TEdge(options, "br-x").Limit(), TEdge(options, "br-y").Limit()};
}

QRectF CurrentArea(const TScanOptions& options) {
    const auto at = [&](const char* name) { return TEdge(options, name).Position(); };
    return QRectF(QPointF(at("tl-x"), at("tl-y")), QPointF(at("br-x"), at("br-y"))).normalized();
}

bool SetArea(TScanner& scanner, const QRectF& area) {
    // An area wholly off the bed, or a scanner without edges to set, leaves nothing here, and the
    // current area stays untouched.
    const QRectF inside = area & QRectF({}, BedSize(scanner.Options()));
    if (inside.isEmpty())
        return false;
    // The upper left corner first goes out of the way, as drivers refuse corners that cross each other.
    SetEdge(scanner, "tl-x", 0);
    SetEdge(scanner, "tl-y", 0);
    // The lower right corner moves before the upper left one gets its place. When the area goes
    // from 0 to 2 inches to 5 to 7, the left edge would otherwise pass the old right edge at 2.
    return SetEdge(scanner, "br-x", inside.right()) && SetEdge(scanner, "br-y", inside.bottom()) &&
           SetEdge(scanner, "tl-x", inside.left()) && SetEdge(scanner, "tl-y", inside.top());
}

// Paper

// In millimetres, upright.
static constexpr struct {
    // The sizes keep the order of this table in OfferedPapers, and CurrentPaper returns the first
    // that fits.
    int8_t Twain, Wia;
    double Width, Height;
} PaperSizes[] = {{1, 0, 210, 297},       {2, 44, 182, 257},   {3, 1, 215.9, 279.4},  {4, 3, 215.9, 355.6},
                  {5, 11, 148, 210},      {6, 21, 250, 353},   {7, 23, 125, 176},     {9, 4, 279.4, 431.8},
                  {10, -1, 184.2, 266.7}, {11, 10, 297, 420},  {12, 20, 353, 500},    {13, 12, 105, 148},
                  {14, 32, 229, 324},     {15, 33, 162, 229},  {16, 34, 114, 162},    {17, -1, 1682, 2378},
                  {18, -1, 1189, 1682},   {19, 7, 841, 1189},  {20, 8, 594, 841},     {21, 9, 420, 594},
                  {22, 13, 74, 105},      {23, 14, 52, 74},    {24, 15, 37, 52},      {25, 16, 26, 37},
                  {26, 17, 1000, 1414},   {27, 18, 707, 1000}, {28, 19, 500, 707},    {29, 22, 176, 250},
                  {30, 24, 88, 125},      {31, 25, 62, 88},    {32, 26, 44, 62},      {33, 27, 31, 44},
                  {34, 39, 1030, 1456},   {35, 40, 728, 1030}, {36, 41, 515, 728},    {37, 42, 364, 515},
                  {38, 43, 257, 364},     {39, 45, 128, 182},  {40, 46, 91, 128},     {41, 47, 64, 91},
                  {42, 48, 45, 64},       {43, 49, 32, 45},    {44, 28, 917, 1297},   {45, 29, 648, 917},
                  {46, 30, 458, 648},     {47, 31, 324, 458},  {48, 35, 81, 114},     {49, 36, 57, 81},
                  {50, 37, 40, 57},       {51, 38, 28, 40},    {52, 5, 139.7, 215.9}, {53, 6, 90, 55}};

std::vector<TPaperSize> OfferedPapers(const TScanOptions& options) {
    // Some beds are up to a centimetre shorter than the paper that they are made for.
    constexpr double Tolerance = 0.4;
    const QSizeF bed = BedSize(options);
    std::vector<TPaperSize> papers;
    // A bed of 8.5 by 11.3 inches still offers 210 by 297 millimetres, as 297 / 25.4 is 11.69 and
    // the limit is 11.7.
    for (const auto& [twain, wia, width, height] : PaperSizes)
        if (const QSizeF inches(width / 25.4, height / 25.4);
            inches.width() <= bed.width() + Tolerance && inches.height() <= bed.height() + Tolerance)
            papers.push_back({twain, wia, inches});
    return papers;
}

std::optional<TPaperSize> CurrentPaper(const TScanOptions& options) {
    constexpr double Tolerance = 0.05; // scanners round to whole millimetres
    const QRectF area = CurrentArea(options);
    const QSizeF bed = BedSize(options);
    if (area.left() > Tolerance || area.top() > Tolerance)
        return std::nullopt;
    // The paper is first cut to the bed, as SetArea does the same. On a bed 11.3 inches high, a
    // paper of 11.69 gives an area of 11.3 and is still recognised. The tolerance is 1.27
    // millimetres, so a side that is off by 1 millimetre fits and one off by 2 doesn't.
    const auto fits = [&](const TPaperSize& paper) {
        const QSizeF inside = paper.Inches.boundedTo(bed);
        return std::abs(inside.width() - area.width()) < Tolerance &&
               std::abs(inside.height() - area.height()) < Tolerance;
    };
    const std::vector<TPaperSize> papers = OfferedPapers(options);
    const auto found = std::ranges::find_if(papers, fits);
    return found != papers.end() ? std::optional(*found) : std::nullopt;
}

static bool IsDuplex(const QVariant& value) {
    return Mentions(value, {"duplex"});
}

// "Duplex" counts as a feeder too, because a source may have no other word for it in its name.
static bool IsFeeder(const QVariant& source) {
    return Mentions(source, {"adf", "feeder", "duplex"});
}

TPaperHandling PaperHandling(const TScanOptions& options) {
    const QVariantList sources = ChoicesOf(options, u"source");
    const QVariant source = ValueOf(options, u"source");
    // Without a list of sources the scanner is taken for a flatbed. Two sides can be offered by a
    // source such as "ADF Duplex" or by "adf-mode". The latter counts as used only while the
    // source is a feeder, since its value may stay at duplex when the flatbed is chosen.
    return {.HasFlatbed = sources.isEmpty() || !std::ranges::all_of(sources, IsFeeder),
            .HasFeeder = std::ranges::any_of(sources, IsFeeder),
            .HasDuplex = std::ranges::any_of(sources + ChoicesOf(options, u"adf-mode"), IsDuplex),
            .UsesFeeder = IsFeeder(source),
            .UsesDuplex = IsDuplex(source) || (IsFeeder(source) && IsDuplex(ValueOf(options, u"adf-mode")))};
}

bool SetFeeder(TScanner& scanner, bool on) {
    Choose(scanner, "source", [&](const QVariant& source) { return IsFeeder(source) == on; });
    // Without a source option, switching the feeder off succeeds, as it isn't used anyway, and
    // switching it on fails.
    return PaperHandling(scanner.Options()).UsesFeeder == on;
}

bool SetDuplex(TScanner& scanner, bool on) {
    // The test serves both ways to choose: first "adf-mode", then, where that option is missing or
    // has no fitting choice, a feeder source. With only the sources "ADF" and "ADF Duplex",
    // switching duplex off selects "ADF".
    const auto fits = [&](const QVariant& value) { return IsDuplex(value) == on; };
    // Only a feeder scans both sides, so this setting must not switch from the flatbed to the feeder.
    if (PaperHandling(scanner.Options()).UsesFeeder && !Choose(scanner, "adf-mode", fits))
        Choose(scanner, "source", [&](const QVariant& source) { return IsFeeder(source) && fits(source); });
    return PaperHandling(scanner.Options()).UsesDuplex == on;
}

// Stored settings

QByteArray SaveScanSettings(const TScanOptions& options) {
    // The object sorts its names, so the driver's order is lost here, and RestoreScanSettings
    // takes it from the scanner instead.
    QJsonObject values;
    for (const TScanOption& option : options)
        if (option.Value.isValid() && !option.Name.isEmpty())
            values[option.Name] = QJsonValue::fromVariant(option.Value);
    return QJsonDocument(values).toJson(QJsonDocument::Compact);
}

bool RestoreScanSettings(TScanner& scanner, const QByteArray& json) {
    const QJsonDocument document = QJsonDocument::fromJson(json);
    const QVariantMap values = document.object().toVariantMap();
    // Sets the options in the driver's order, and twice, as an option may activate or limit an earlier one.
    for (int pass = 0; pass < 2; ++pass)
        for (size_t index = 0; index < scanner.Options().size(); ++index) {
            // A copy, because SetOption replaces the list. The loop also asks for its size each
            // time, as a change may add or remove options.
            const TScanOption option = scanner.Options()[index];
            const QVariant value = values.value(option.Name);
            // Sends only what differs, so the second pass repeats just the values that were
            // refused, adjusted or undone in the first.
            if (value.isValid() && option.Value.isValid() && value != option.Value)
                scanner.SetOption(option.Name, value);
        }
    // Refused values don't make the result false. Text that can't be parsed gives an empty map, so
    // nothing was set in that case.
    return document.isObject();
}

}
