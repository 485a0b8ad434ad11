// Pages from a scanner, converted to one form whatever the driver sends.
#pragma once

#include "platform/files/streams.h"
#include "platform/scanners/scanner.h"

namespace pixolan {

// Rows go from top to bottom, without padding. Colours are red, green, blue; samples of 16 bits have the
// machine's byte order; in a bilevel row the highest bit is the leftmost pixel, and 1 is white.
struct TScanPage {
    int Width = 0;
    int Height = 0; // -1 until a page of unknown length has ended; other pages may be shorter or longer too
    int Samples = 1;
    int Depth = 8;
    double DpiX = 0;
    double DpiY = 0;

    int64_t BytesPerRow() const { return (int64_t(Width) * Samples * Depth + 7) / 8; }
};

// Scans one page, or the pages of a feeder. The scanner is free again when the object is destroyed. Methods
// raise EScanError, after which the job is over.
class TScanJob {
public:
    TScanJob(TScanner& scanner, TShouldStop shouldStop);
    ~TScanJob() { fScanner.End(); }

    void StartPage();
    // Draws in the next sheet. Returns false for an empty feeder, and for a flatbed, which would scan the
    // same page for ever.
    bool StartNextPage();
    const TScanPage& Page() const { return fPage; }
    bool HasPageEnded() const { return fHasEnded; }
    int RowsRead() const { return fRowsRead; }
    // Returns -1 while the length is unknown.
    int Percent() const;

    // The size in bytes of the smallest buffer that `ReadRows` can work with.
    int64_t SmallestBuffer() const { return std::max<int64_t>(fRowStep, fPage.BytesPerRow()); }
    // Returns the number of rows that were read; 0 only when the page has ended.
    int ReadRows(std::span<uint8_t> buffer);
    // Reads the whole page as a packed DIB of 1, 8 or 24 bits.
    QByteArray ReadDIB();

private:
    TScanFrame StartFrame();
    void CollectColors(TScanFrame frame);

    TScanner& fScanner;
    TShouldStop fShouldStop;
    TScanPage fPage;
    int64_t fRowStep = 0; // bytes from one arriving row to the next
    int fRowsRead = 0;
    bool fHasEnded = true;
    std::optional<TMemoryStream> fCollected; // only for a page that must be complete before it is passed on
};

// Returns the header of a packed DIB, with a grey palette for up to 8 bits.
QByteArray DIBHeader(int width, int height, int bits, double dpiX, double dpiY);
// Returns the header that turns a packed DIB into a BMP file.
QByteArray BmpFileHeaderFor(const QByteArray& dib);

}
