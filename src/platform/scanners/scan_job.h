// Pages from a scanner, in one form whatever the driver sends.
#pragma once

#include "platform/files/streams.h"
#include "platform/scanners/scanner.h"

namespace pixolan {

// Rows go from the top, without padding. Colours are red, green, blue; 16 bits are in the machine's order; a
// bilevel row has its highest bit left and 1 for white.
struct TScanPage {
    int Width = 0;
    int Height = 0; // -1 until a page of unknown length has ended; others may also end early or late
    int Samples = 1;
    int Depth = 8;
    double DpiX = 0;
    double DpiY = 0;

    int64_t BytesPerRow() const { return (int64_t(Width) * Samples * Depth + 7) / 8; }
};

// One page, or the pages of a feeder. The scanner is free again when the object goes. Methods raise
// EScanError, after which the job is over.
class TScanJob {
public:
    TScanJob(TScanner& scanner, TShouldStop shouldStop);
    ~TScanJob() { fScanner.End(); }

    void StartPage();
    // Draws in the next sheet. False for a flatbed, which would start again for ever, and an empty feeder.
    bool StartNextPage();
    const TScanPage& Page() const { return fPage; }
    bool HasPageEnded() const { return fHasEnded; }
    int RowsRead() const { return fRowsRead; }
    // -1 while the length is unknown.
    int Percent() const;

    // The least that `ReadRows` can work with.
    int64_t SmallestBuffer() const { return std::max<int64_t>(fRowStep, fPage.BytesPerRow()); }
    // The number of rows that came; 0 only when the page has ended.
    int ReadRows(std::span<uint8_t> buffer);
    // The whole page as a packed DIB of 1, 8 or 24 bits.
    QByteArray ReadDIB();

private:
    TScanFrame StartFrame();
    void CollectColors(TScanFrame frame);

    TScanner& fScanner;
    TShouldStop fShouldStop;
    TScanPage fPage;
    int64_t fRowStep = 0; // as the rows arrive
    int fRowsRead = 0;
    bool fHasEnded = true;
    std::optional<TMemoryStream> fCollected; // a page that can't be passed on as it comes
};

// What goes before the rows of a packed DIB; up to 8 bits it has a grey palette.
QByteArray DIBHeader(int width, int height, int bits, double dpiX, double dpiY);
// What goes before a packed DIB to make it a BMP file.
QByteArray BmpFileHeaderFor(const QByteArray& dib);

}
