// Headers and Huffman-coded scans of a JPEG datastream (ITU-T T.81), for the two processes that medical
// images use and the JPEG library lacks: the lossless one, and the sequential one with 12 bits. Data that
// can't be decoded raises EImageDataError.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include <QByteArray>
#include <QtEndian>

namespace pixolan {

// The bits between two markers, highest first, followed by zeros.
class TJpegBits {
public:
    // Eight bytes must be readable after the data.
    TJpegBits(const uint8_t* data, int64_t size) : fData(data), fSize(size) {}

    // Returns the next 32 bits, which hold any code together with the number that follows it.
    uint32_t Peek() const {
        const auto window = qFromBigEndian<uint64_t>(fData + std::min(fPosition >> 3, fSize));
        return uint32_t(window << (fPosition & 7) >> 32);
    }
    void Skip(int count) { fPosition += count; }
    // Some encoders drop their last bits, so up to two missing bytes are accepted.
    bool HasEndedEarly() const { return fPosition > (fSize + 2) * 8; }

private:
    const uint8_t* fData;
    int64_t fSize;
    int64_t fPosition = 0;
};

class TJpegHuffmanTable {
public:
    // `counts` tells how many codes have 1 to 16 bits.
    TJpegHuffmanTable(QByteArrayView counts, QByteArrayView symbols);

    struct TCode {
        uint8_t Symbol = 0;
        uint8_t Length = 0;
    };
    // Returns the code at the top of the bits. A code that the table lacks counts as its last one.
    TCode Decode(uint32_t bits) const {
        const TCode code = fShortCodes[bits >> (32 - ShortBits)];
        return code.Length ? code : DecodeLong(bits);
    }

    // Reads a code that gives a number of bits, and the signed number in these bits.
    int ReadDifference(TJpegBits& bits) const {
        const uint32_t next = bits.Peek();
        const TCode code = Decode(next);
        if (code.Symbol >= 16) [[unlikely]] {
            bits.Skip(code.Length);
            return 32768;
        }
        bits.Skip(code.Length + code.Symbol);
        return SignedNumber(next << code.Length, code.Symbol);
    }

    // Returns the number in the top `count` bits (0 to 15). It is negative if its first bit is 0.
    static int SignedNumber(uint32_t bits, int count) {
        return int(uint64_t(bits) << count >> 32) - (((1 << count) - 1) & ~(int32_t(bits) >> 31));
    }

private:
    static constexpr int ShortBits = 10;
    TCode DecodeLong(uint32_t bits) const;

    std::array<TCode, 1 << ShortBits> fShortCodes;
    std::array<uint32_t, 17> fEndCode = {}; // by length: the first code word that is longer
    std::array<int, 17> fSymbolOffset = {}; // by length: from a code word to its symbol's index
    QByteArray fSymbols;
};

struct TJpegFrame {
    enum TProcess : uint8_t { Sequential, Lossless, Other };
    struct TComponent {
        uint8_t Id;
        int Across, Down; // sampling factors
        int Quantization; // number of the table
    };

    TProcess Process = Other;
    int Precision = 0; // bits per sample
    int Width = 0;
    int Height = 0;
    std::vector<TComponent> Components;
    bool HasJFIF = false;
    double DpiX = 0, DpiY = 0; // 0 if not given
    std::optional<int> AdobeTransform;

    // Whether there are three components of brightness and colour differences. `usually` is the answer when
    // nothing in the datastream tells.
    bool IsYCbCr(bool usually) const;
};

struct TJpegScan {
    struct TComponent {
        int Index; // in the frame
        const TJpegHuffmanTable* DC;
        const TJpegHuffmanTable* AC; // nullptr in a lossless scan
    };

    std::vector<TComponent> Components;
    int Predictor = 1;
    int PointTransform = 0;
    int RestartInterval = 0; // in units (a pixel, or its blocks); 0: none
};

class TJpegScans {
public:
    // Reads the headers up to the first scan. The data must outlive this object.
    explicit TJpegScans(QByteArrayView data);

    const TJpegFrame& Frame() const { return fFrame; }
    int64_t DataSize() const { return fData.size(); }
    // Returns the table in the zigzag order of the coefficients.
    const std::array<uint16_t, 64>& Quantization(int table) const { return fQuantization[table]; }

    // Returns nothing when every component has had its scan. The tables stay valid until the next call.
    std::optional<TJpegScan> NextScan();
    // Returns the scan's bits up to the next restart marker. They stay valid until the next call.
    TJpegBits NextInterval();

private:
    void ReadToScan();
    void ReadFrame(uint8_t marker, QByteArrayView segment);
    void ReadHuffmanTables(QByteArrayView segment);
    void ReadQuantization(QByteArrayView segment);
    const TJpegHuffmanTable* Table(int tableClass, int number) const;

    QByteArrayView fData;
    int64_t fPosition = 2;
    TJpegFrame fFrame;
    QByteArrayView fScanHeader;
    std::array<std::optional<TJpegHuffmanTable>, 8> fTables; // four for DC and lossless, four for AC
    std::array<std::array<uint16_t, 64>, 4> fQuantization = {};
    int fRestartInterval = 0;
    unsigned fScanned = 0; // a bit for each component
    std::vector<uint8_t> fInterval;
};

}
