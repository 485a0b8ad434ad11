// The extended sequential process with samples of 12 bits (T.81 annex F).
#include <cmath>
#include <numbers>

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg_medical.h"
#include "codecs/jpeg/jpeg_scans.h"
#include "codecs/row_progress.h"

namespace pixolan {

namespace {

// Decodes sequential JPEG frames with samples of 12 bits, of one or three components.
// DecodeExtendedJpeg checks the frame before it creates a decoder, whose constructor prepares a
// plane for each component. Each scan then fills blocks in the planes, which keep their contents
// from scan to scan, while the bit reader and the DC predictions start anew with each restart
// interval. Store comes last: it enlarges the subsampled planes and converts the colours. Samples
// stay in the range 0 to 4095 throughout, in 16-bit pixels.
constexpr float Middle = 2048, Largest = 4095;

// Gives row * 8 + column for the position of a coefficient in the stream: the one at index 2 has
// the value 8, so row 1, column 0.
constexpr uint8_t Zigzag[64] = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                                12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                                35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                                58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

using TEight = std::array<float, 8>;

// The limit comes before the rounding, so 4095 + 0.5 is still cut to 4095, and a negative value
// can't wrap around to a large sample.
uint16_t ToSample(float value) {
    return uint16_t(std::min(std::max(value, 0.0f), Largest) + 0.5f);
}

// For values from 0 and divisors from 1: 17 pixels need (17 + 7) / 8 = 3 blocks.
int DivideUp(int value, int divisor) {
    return (value + divisor - 1) / divisor;
}

void AddScaled(TEight& sum, const TEight& wave, float factor) {
    // A local copy can't overlap `sum`, so the compiler may handle several elements at once
    // without a check for that.
    const TEight copy = wave;
    for (int i = 0; i < 8; ++i)
        sum[i] += copy[i] * factor;
}

// The samples of one component, at its own resolution.
struct TPlane {
    TPXBitmap Samples; // px16g, whole blocks
    // The part that belongs to the picture. The bitmap can be larger, as its last blocks are
    // padded.
    int Width = 0;
    int Height = 0;
};

class TExtendedDecoder {
public:
    // Members are initialised in the order of their declaration, so fFrame has to stand before
    // fPlanes, whose size comes from it. The references require that `scans` and `progress`
    // outlive the decoder.
    TExtendedDecoder(TJpegScans& scans, TProgressRec& progress)
        : fScans(scans), fFrame(scans.Frame()), fProgress(progress), fPlanes(fFrame.Components.size()) {
        // The scale for frequency 0 is applied once across and once down, which gives 0.125. A
        // block with nothing but a DC of 800 thus becomes 100 above the middle everywhere.
        for (int u = 0; u < 8; ++u)
            for (int x = 0; x < 8; ++x)
                fWaves[u][x] =
                    float(std::cos((2 * x + 1) * u * std::numbers::pi / 16) * (u ? 0.5 : std::sqrt(0.125)));
        // The largest factors must be known before the sizes below, since UnitsAcross and
        // UnitsDown use them.
        for (const TJpegFrame::TComponent& component : fFrame.Components) {
            fAcross = std::max(fAcross, component.Across);
            fDown = std::max(fDown, component.Down);
        }
        for (size_t i = 0; i < fPlanes.size(); ++i) {
            const TJpegFrame::TComponent& component = fFrame.Components[i];
            fPlanes[i].Width = DivideUp(fFrame.Width * component.Across, fAcross);
            fPlanes[i].Height = DivideUp(fFrame.Height * component.Down, fDown);
            // Planes cover whole units, so DecodeBlock can write all 64 samples without a check of
            // the edges. With a width of 17 and factors 2 and 1, there are 2 units: the planes are
            // 32 and 16 samples wide.
            AllocateImage(fPlanes[i].Samples, "JPEG", UnitsAcross() * component.Across * 8,
                          UnitsDown() * component.Down * 8, px16g, {scans.DataSize(), 0, ExpansionJPEG}, 0);
        }
    }

    // Returns false when the caller wants to stop.
    bool DecodeScan(const TJpegScan& scan) {
        // A scan of one component consists of single blocks. Otherwise each unit has some blocks of every
        // component.
        const bool isAlone = scan.Components.size() == 1;
        const TPlane& first = fPlanes[scan.Components[0].Index];
        // A lone component leaves out the blocks that merely fill up a unit: 17 samples make 3
        // columns here, though the plane has room for 4.
        const int columns = isAlone ? DivideUp(first.Width, 8) : UnitsAcross();
        const int rows = isAlone ? DivideUp(first.Height, 8) : UnitsDown();
        TRowProgress progress(fProgress, rows);
        int64_t unitsLeft = 0;
        for (int row = 0; row < rows; ++row) {
            for (int column = 0; column < columns; ++column, --unitsLeft) {
                // Starting from 0 makes the first unit fetch the first interval. The count runs on
                // across rows. Without restarts it starts so high that it doesn't reach 0 again.
                if (unitsLeft == 0) {
                    fBits = fScans.NextInterval();
                    fLastDC = {};
                    unitsLeft = scan.RestartInterval > 0 ? scan.RestartInterval : INT64_MAX;
                }
                for (const TJpegScan::TComponent& component : scan.Components) {
                    const int across = isAlone ? 1 : fFrame.Components[component.Index].Across;
                    const int down = isAlone ? 1 : fFrame.Components[component.Index].Down;
                    // Blocks of a unit go from left to right, then down. With factors of 2 by 2,
                    // block 3 is at column * 2 + 1 and row * 2 + 1.
                    for (int i = 0; i < across * down; ++i)
                        DecodeBlock(component, (column * across + i % across) * 8,
                                    (row * down + i / across) * 8);
                }
                if (fBits.HasEndedEarly())
                    throw EImageDataError("JPEG", "the data ends before the picture does");
            }
            if (!progress.Advance())
                return false;
        }
        return true;
    }

    // Also called after a data error, with planes that are filled in part.
    void Store(TPXBitmap& bitmap, bool isYCbCr) const {
        std::array<std::vector<float>, 3> rows;
        for (int y = 0; y < fFrame.Height; ++y) {
            if (fPlanes.size() == 1) {
                std::copy_n(fPlanes[0].Samples.Row<uint16_t>(y), fFrame.Width, bitmap.Row<uint16_t>(y));
                continue;
            }
            for (int i = 0; i < 3; ++i)
                EnlargeRow(i, y, rows[i]);
            TRGB48* pixel = bitmap.Row<TRGB48>(y);
            for (int x = 0; x < fFrame.Width; ++x) {
                // Chroma is centred on 2048. Luma 2048 with a cr sample of 3048 gives red 3450,
                // green 1334 and blue 2048.
                const float luma = rows[0][x], cb = rows[1][x] - Middle, cr = rows[2][x] - Middle;
                pixel[x] = isYCbCr ? TRGB48{ToSample(luma + 1.402f * cr),
                                            ToSample(luma - 0.34414f * cb - 0.71414f * cr),
                                            ToSample(luma + 1.772f * cb)}
                                   : TRGB48{ToSample(rows[0][x]), ToSample(rows[1][x]), ToSample(rows[2][x])};
            }
        }
    }

private:
    int UnitsAcross() const { return DivideUp(fFrame.Width, fAcross * 8); }
    int UnitsDown() const { return DivideUp(fFrame.Height, fDown * 8); }

    // Few coefficients differ from 0, so each is transformed horizontally as it is read, and only the rows
    // that have one are transformed vertically.
    void DecodeBlock(const TJpegScan::TComponent& component, int left, int top) {
        // The steps are in stream order like the coefficients, hence indexed by k and not by
        // Zigzag[k].
        const auto& steps = fScans.Quantization(fFrame.Components[component.Index].Quantization);
        int16_t& dc = fLastDC[component.Index];
        // The stream has the difference from the previous block of this component. The sum is kept
        // before it is multiplied by the step.
        dc = int16_t(dc + component.DC->ReadDifference(fBits));
        std::array<TEight, 8> rows = {};
        AddScaled(rows[0], fWaves[0], float(dc) * steps[0]);
        int usedRows = 1;
        for (int k = 1; k < 64; ++k) {
            // One look is enough for a code of up to 16 bits and the number of up to 15 bits
            // behind it.
            const uint32_t next = fBits.Peek();
            const TJpegHuffmanTable::TCode code = component.AC->Decode(next);
            const int zeros = code.Symbol >> 4, size = code.Symbol & 15;
            fBits.Skip(code.Length + size);
            // Symbol 0x23 at k = 5 skips two zeros, so its number of 3 bits belongs to k = 7,
            // which is row 1, column 2.
            k += zeros;
            // Size 0 ends the block, except after 15 zeros: that means sixteen, the last one
            // counted by the loop. The check of k keeps damaged data from reading past the tables.
            if ((size == 0 && zeros != 15) || k > 63)
                break;
            const int v = Zigzag[k] / 8, u = Zigzag[k] % 8;
            AddScaled(rows[v], fWaves[u],
                      float(TJpegHuffmanTable::SignedNumber(next << code.Length, size)) * steps[k]);
            usedRows = std::max(usedRows, v + 1);
        }
        for (int y = 0; y < 8; ++y) {
            TEight sum = {};
            for (int v = 0; v < usedRows; ++v)
                AddScaled(sum, rows[v], fWaves[v][y]);
            uint16_t* target = fPlanes[component.Index].Samples.Row<uint16_t>(top + y) + left;
            for (int x = 0; x < 8; ++x)
                target[x] = ToSample(sum[x] + Middle);
        }
    }

    // A sample of a subsampled component lies in the middle of the pixels that share it.
    void EnlargeRow(int component, int y, std::vector<float>& row) const {
        struct TBetween {
            int First, Second;
            float Share; // of the second sample
        };
        const auto place = [](int pixel, float scale, int count) {
            // Compares the centres of pixels. At scale 0.5, pixel 1 lies at 0.25, so it takes
            // three quarters of sample 0 and one quarter of sample 1. Pixel 0 would lie at -0.25
            // and is moved to 0.
            const float at = std::clamp((pixel + 0.5f) * scale - 0.5f, 0.0f, float(count - 1));
            return TBetween{int(at), std::min(int(at) + 1, count - 1), at - int(at)};
        };
        const TPlane& plane = fPlanes[component];
        const TBetween down = place(y, float(fFrame.Components[component].Down) / fDown, plane.Height);
        const uint16_t *upper = plane.Samples.Row<uint16_t>(down.First),
                       *lower = plane.Samples.Row<uint16_t>(down.Second);
        const auto column = [&](int x) { return upper[x] + (lower[x] - upper[x]) * down.Share; };
        const float scale = float(fFrame.Components[component].Across) / fAcross;
        row.resize(fFrame.Width);
        for (int x = 0; x < fFrame.Width; ++x) {
            const TBetween across = place(x, scale, plane.Width);
            row[x] = column(across.First) * (1 - across.Share) + column(across.Second) * across.Share;
        }
    }

    TJpegScans& fScans;
    const TJpegFrame& fFrame;
    TProgressRec& fProgress;
    std::vector<TPlane> fPlanes;
    std::array<TEight, 8> fWaves; // by frequency
    int fAcross = 1, fDown = 1;   // the largest sampling factors
    TJpegBits fBits{nullptr, 0};
    // Three are enough, because DecodeExtendedJpeg admits no other frames than those with one or
    // three components.
    std::array<int16_t, 3> fLastDC = {};
};

}

// Returns the height, or 0 when the caller stopped it. The bitmap gets what was decoded in either
// case.
int DecodeExtendedJpeg(TJpegScans& scans, bool isYCbCr, TPXBitmap& bitmap, TProgressRec& progress) {
    const TJpegFrame& frame = scans.Frame();
    const size_t channels = frame.Components.size();
    if (frame.Process != TJpegFrame::Sequential || frame.Precision != 12 || (channels != 1 && channels != 3))
        throw EImageDataError("JPEG",
                              "only sequential 12-bit frames with grey or three colours are supported");
    TExtendedDecoder decoder(scans, progress);
    AllocateImage(bitmap, "JPEG", frame.Width, frame.Height, channels == 1 ? px16g : px48RGB,
                  {scans.DataSize(), 0, ExpansionJPEG});

    bool isWanted = true;
    try {
        // isWanted is tested first, so that no further scan is looked for after a stop.
        for (std::optional<TJpegScan> scan; isWanted && (scan = scans.NextScan());)
            isWanted = decoder.DecodeScan(*scan);
    } catch (const EImageDataError&) {
        // Keeps what was decoded before the error, so the caller can still show it, and then
        // passes the error on.
        decoder.Store(bitmap, isYCbCr);
        throw;
    }
    decoder.Store(bitmap, isYCbCr);
    return isWanted ? frame.Height : 0;
}

}
