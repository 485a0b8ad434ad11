// What the options of different drivers mean: colours, resolution, area and paper, whatever they are called.
// Setters answer False when the scanner has no such thing.
#pragma once

#include <QRectF>

#include "platform/scanners/scanner.h"

namespace pixolan {

enum class TScanColors : uint8_t { Bilevel, Gray, Color };
std::vector<TScanColors> OfferedColors(const TScanOptions& options);
TScanColors CurrentColors(const TScanOptions& options);
bool SetColors(TScanner& scanner, TScanColors colors);

// Bits per sample. A bilevel scan takes no other than 1.
std::vector<int> OfferedDepths(const TScanOptions& options);
int CurrentDepth(const TScanOptions& options);
bool SetDepth(TScanner& scanner, int depth);

// Most scanners have one option for both directions. Null, and 0 dots per inch, without any.
const TScanOption* ResolutionOption(const TScanOptions& options, Qt::Orientation direction);
double CurrentResolution(const TScanOptions& options, Qt::Orientation direction);
bool SetResolution(TScanner& scanner, Qt::Orientation direction, double dpi);

// In inches from the corner of the bed. Empty when the scanner has no area to choose.
QSizeF BedSize(const TScanOptions& options);
QRectF CurrentArea(const TScanOptions& options);
// What lies beyond the bed is cut off.
bool SetArea(TScanner& scanner, const QRectF& area);

// A size of paper, by its number in each of the two standards; -1 where one lacks it.
struct TPaperSize {
    int Twain;
    int Wia;
    QSizeF Inches;
};
// Those that fit on the bed.
std::vector<TPaperSize> OfferedPapers(const TScanOptions& options);
// The one that the area has, from the corner of the bed on; nothing for any other area.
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

// All values as a JSON object by the names of the options.
QByteArray SaveScanSettings(const TScanOptions& options);
// What doesn't fit this scanner is passed over. False when the text is no such object.
bool RestoreScanSettings(TScanner& scanner, const QByteArray& json);

}
