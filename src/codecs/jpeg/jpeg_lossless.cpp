// The lossless process (T.81 annex H): each sample is a prediction from its neighbours plus a coded
// difference.
#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg_medical.h"
#include "codecs/jpeg/jpeg_scans.h"
#include "codecs/row_progress.h"

namespace pixolan {

namespace {

// The predictor is a template argument, so the switch is settled at compile time. Sums are made in
// int and may leave the 16-bit range, as 0 + 5 - 9 = -4 does with predictor 4; AddPredictions cuts
// them back.
template <int Predictor>
int Predict(int left, int above, int aboveLeft) {
    switch (Predictor) {
    case 2:
        return above;
    case 3:
        return aboveLeft;
    case 4:
        return left + above - aboveLeft;
    case 5:
        // The shift rounds a negative difference down: -3 >> 1 is -2, where a division would give
        // -1.
        return left + ((above - aboveLeft) >> 1);
    case 6:
        return above + ((left - aboveLeft) >> 1);
    case 7:
        return (left + above) >> 1;
    default:
        return left;
    }
}

// Turns the differences from `first` up to `end` into samples, modulo 65536. `step` is the size of a pixel.
template <int Predictor>
void AddPredictions(uint16_t* row, const uint16_t* above, int first, int end, int step) {
    // Works in place, one component after the other. `first` must lie at least one pixel into the
    // row, as the pixel before it supplies `left`. With predictor 4, left 100, above 110, above
    // left 104 and a difference of 3 give 106 + 3 = 109.
    for (int component = first; component < first + step; ++component) {
        uint16_t left = row[component - step];
        for (int i = component; i < end; i += step)
            row[i] = left = uint16_t(row[i] + Predict<Predictor>(left, above[i], above[i - step]));
    }
}

// Decodes one scan. The bit position, the pixels left in the interval and the last two rows carry
// over between calls, so DecodeRow must run once for each row from the top; StoreRow copies the
// row decoded last.
class TLosslessScan {
public:
    TLosslessScan(TJpegScans& scans, const TJpegScan& scan)
        : fScans(scans), fScan(scan), fWidth(scans.Frame().Width), fStep(int(scan.Components.size())),
          fMask(uint16_t((1 << scans.Frame().Precision) - 1)), fRow(fWidth * fStep), fAbove(fRow) {
        if (scan.PointTransform >= scans.Frame().Precision)
            throw EImageDataError("JPEG", "the point transform leaves no bit of a sample");
        // Half the range of the coded samples: 12 bits without a point transform give 1 << 11 =
        // 2048. The check above keeps the shift from being negative.
        fFirstPrediction = 1 << (scans.Frame().Precision - scan.PointTransform - 1);
    }

    void DecodeRow() {
        fRow.swap(fAbove);
        bool hasRowAbove = true; // in the restart interval
        for (int x = 0; x < fWidth;) {
            if (fPixelsLeft == 0) {
                fBits = fScans.NextInterval();
                fPixelsLeft = fScan.RestartInterval > 0 ? fScan.RestartInterval : INT64_MAX;
                hasRowAbove = false;
            }
            // A run ends with the row or the restart interval, whichever comes first, so a second
            // run in the same row starts a new interval.
            const int pixels = int(std::min<int64_t>(fWidth - x, fPixelsLeft));
            const int first = x * fStep, end = first + pixels * fStep;
            ReadDifferences(first, end);
            for (int i = first; i < first + fStep; ++i)
                fRow[i] += hasRowAbove ? fAbove[i] : fFirstPrediction;
            static constexpr std::array predictors = {AddPredictions<1>, AddPredictions<1>, AddPredictions<2>,
                                                      AddPredictions<3>, AddPredictions<4>, AddPredictions<5>,
                                                      AddPredictions<6>, AddPredictions<7>};
            // The first row of an interval is predicted from the left, whatever the scan's
            // predictor. Numbers 0 and above 7 are treated alike.
            predictors[hasRowAbove && fScan.Predictor <= 7 ? fScan.Predictor : 1](fRow.data(), fAbove.data(),
                                                                                  first + fStep, end, fStep);
            x += pixels;
            fPixelsLeft -= pixels;
        }
    }

    // Bitmaps store colours of 8 bits in the order blue, green, red, but those of 16 bits as red, green,
    // blue.
    template <typename TSample>
    void StoreRow(TSample* target, int channels) const {
        // The mask is applied after the shift and drops what the sums modulo 65536 left above the
        // precision: with 12 bits, 4097 becomes 1.
        const int shift = fScan.PointTransform, mask = fMask;
        for (int c = 0; c < fStep; ++c) {
            const int index = fScan.Components[c].Index;
            TSample* sample = target + (sizeof(TSample) == 1 ? channels - 1 - index : index);
            const uint16_t* source = fRow.data() + c;
            for (int x = 0, width = fWidth, step = fStep; x < width; ++x)
                sample[x * channels] = TSample(source[x * step] << shift & mask);
        }
    }

private:
    void ReadDifferences(int first, int end) {
        TJpegBits bits = fBits;
        for (uint16_t *next = fRow.data() + first, *last = fRow.data() + end; next < last;)
            for (const TJpegScan::TComponent& component : fScan.Components)
                *next++ = uint16_t(component.DC->ReadDifference(bits));
        // Checked once for a run, before its samples are stored, so the bitmap keeps only rows
        // from complete data.
        if (bits.HasEndedEarly())
            throw EImageDataError("JPEG", "the data ends before the picture does");
        fBits = bits;
    }

    TJpegScans& fScans;
    const TJpegScan& fScan;
    int fWidth;
    int fStep;
    uint16_t fMask;
    int fFirstPrediction = 0;
    // Must be declared after fWidth and fStep, which give fRow its size; fAbove starts as a copy
    // of it.
    std::vector<uint16_t> fRow, fAbove;
    TJpegBits fBits{nullptr, 0};
    int64_t fPixelsLeft = 0; // until the next restart
};

}

int DicomDecodeLosslessJpeg(TJpegScans& scans, TPXBitmap& bitmap, TProgressRec& progress) {
    const TJpegFrame& frame = scans.Frame();
    const int channels = int(frame.Components.size());
    if (frame.Process != TJpegFrame::Lossless || (channels != 1 && channels != 3))
        throw EImageDataError("JPEG", "only lossless frames with grey or three colours are supported");
    for (const TJpegFrame::TComponent& component : frame.Components)
        if (component.Across != 1 || component.Down != 1)
            throw EImageDataError("JPEG", "lossless frames with subsampled colours are not supported");

    const bool hasBytes = frame.Precision <= 8;
    const TPXPixelFormat format = channels == 1 ? (hasBytes ? px8g : px16g) : (hasBytes ? px24RGB : px48RGB);
    constexpr int64_t Expansion = 16; // one bit for a sample of two bytes
    AllocateImage(bitmap, "JPEG", frame.Width, frame.Height, format, {scans.DataSize(), 0, Expansion}, 0);

    // Counts rows of single components, as a scan may hold one or several: 100 rows in three
    // colours make 300 steps, either as three scans of 100 or as one that advances by 3.
    TRowProgress rows(progress, int64_t(frame.Height) * channels);
    while (const std::optional<TJpegScan> scan = scans.NextScan()) {
        TLosslessScan decoder(scans, *scan);
        for (int y = 0; y < frame.Height; ++y) {
            decoder.DecodeRow();
            if (hasBytes)
                decoder.StoreRow(bitmap.Row<uint8_t>(y), channels);
            else
                decoder.StoreRow(bitmap.Row<uint16_t>(y), channels);
            if (!rows.Advance(scan->Components.size()))
                return 0;
        }
    }
    return frame.Height;
}

}
