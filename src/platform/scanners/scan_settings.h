// Settings that different drivers have under different names: colours, resolution, area and paper. Setters
// return false when the scanner lacks the setting.
#pragma once

#include <QRectF>

#include "platform/scanners/scanner.h"

namespace pixolan {

enum class TScanColors : uint8_t { Bilevel, Gray, Color };
std::vector<TScanColors> OfferedColors(const TScanOptions& options);
TScanColors CurrentColors(const TScanOptions& options);
bool SetColors(TScanner& scanner, TScanColors colors);

// Bits per sample. A bilevel scan only has 1.
std::vector<int> OfferedDepths(const TScanOptions& options);
int CurrentDepth(const TScanOptions& options);
bool SetDepth(TScanner& scanner, int depth);

// Most scanners have one option for both directions. Without any, the option is null and the resolution 0
// dots per inch.
const TScanOption* ResolutionOption(const TScanOptions& options, Qt::Orientation direction);
double CurrentResolution(const TScanOptions& options, Qt::Orientation direction);
bool SetResolution(TScanner& scanner, Qt::Orientation direction, double dpi);

// In inches from the corner of the bed. Empty when the scanner has no area to choose.
QSizeF BedSize(const TScanOptions& options);
QRectF CurrentArea(const TScanOptions& options);
// Cuts off what lies beyond the bed.
bool SetArea(TScanner& scanner, const QRectF& area);

// A size of paper, with its number in each of the two standards; -1 where a standard lacks it.
struct TPaperSize {
    int Twain;
    int Wia;
    QSizeF Inches;
};
// Returns the sizes that fit on the bed.
std::vector<TPaperSize> OfferedPapers(const TScanOptions& options);
// Returns the size of paper that the area covers from the corner of the bed; nothing for any other area.
std::optional<TPaperSize> CurrentPaper(const TScanOptions& options);

struct TPaperHandling {
    bool HasFlatbed = false;
    bool HasFeeder = false;
    bool HasDuplex = false;
    bool UsesFeeder = false;
    bool UsesDuplex = false;
};
TPaperHandling PaperHandling(const TScanOptions& options);
bool SetFeeder(TScanner& scanner, bool on);
bool SetDuplex(TScanner& scanner, bool on);

// Returns all values as a JSON object, by the names of the options.
QByteArray SaveScanSettings(const TScanOptions& options);
// Skips values that don't fit this scanner. Returns false when the text is not a JSON object.
bool RestoreScanSettings(TScanner& scanner, const QByteArray& json);

}
