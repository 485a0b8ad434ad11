// Colour profiles: their bytes and what they say about themselves.
#include "bitmap/color_profile/icc.h"

#include <QStringDecoder>
#include <QtEndian>

#include "platform/engines/color_management.h"
#include "platform/files/files.h"
#include "platform/files/streams.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// The header is followed by a 32-bit count of tags and then by the entries of the tag table.
constexpr qsizetype HeaderSize = 128;
constexpr qsizetype TagSize = 12;
constexpr uint32_t MostTags = 1000;
constexpr uint32_t LongestText = 1000;

// Reads a big-endian number, or returns 0 where the bytes end too early, so callers may read
// before they check ranges.
uint32_t Number(const QByteArray& bytes, qsizetype at) {
    return at >= 0 && at + 4 <= bytes.size() ? qFromBigEndian<uint32_t>(bytes.constData() + at) : 0;
}

// Returns a text of one of the two kinds that profiles have; `plainOffset` is where a plain text begins.
QString TagText(const QByteArray& tag, qsizetype plainOffset) {
    // A plain text ends at its first zero byte, or with the tag if there is none.
    if (!tag.startsWith("mluc")) {
        QByteArray text = tag.mid(plainOffset);
        qsizetype end = text.indexOf('\0');
        return AnsiToText(end < 0 ? text : text.left(end));
    }
    // These belong to the first translation in the tag, whatever its language; the offset counts
    // from the start of the tag.
    uint32_t length = Number(tag, 20), offset = Number(tag, 24);
    // UTF-16 needs an even number of bytes. The sum is taken in 64 bits because in 32 an offset of
    // 0xFFFFFFFF plus a length of 2 would wrap to 1 and pass.
    if (length % 2 != 0 || uint64_t(offset) + length > uint64_t(tag.size()))
        return {};
    return QStringDecoder(QStringDecoder::Utf16BE)(tag.mid(offset, length));
}

}

TPXICC::TPXICC() = default;
TPXICC::~TPXICC() = default;

void TPXICC::Clear() {
    fRaw.clear();
    fApplied = false;
    Open();
}

// The copy also counts as applied, because it doesn't describe converted pixels either.
void TPXICC::Assign(const TPXICC& source) {
    // Assigning a profile to itself must not reset the members it would copy from; it just drops
    // the transform, as any assignment does.
    if (&source == this)
        return fTransform.reset();
    fRaw = source.fRaw;
    fProfile = source.fProfile; // shared, because opening it again takes time and memory
    fWithColors.reset();
    // The companion has a single owner, so the copy needs its own.
    if (source.fWithColors) {
        fWithColors = std::make_unique<TPXICC>();
        fWithColors->Assign(*source.fWithColors);
    }
    fTransform.reset();
    fApplied = source.fApplied;
    fCopyright = source.fCopyright;
    fDescription = source.fDescription;
    fInputColorSpace = source.fInputColorSpace;
    fOutputColorSpace = source.fOutputColorSpace;
}

void TPXICC::LoadFromBuffer(const QByteArray& bytes) {
    fRaw = bytes;
    fApplied = false;
    Open();
}

void TPXICC::LoadFromStream(TStream& stream, bool standardICC) {
    Clear();
    // Measured before the length is read, so it includes those 4 bytes: with 104 bytes left, a
    // length of up to 100 is accepted.
    int64_t left = stream.Size() - stream.Position();
    int64_t length = left;
    if (!standardICC) {
        length = stream.ReadValue<int32_t>();
        if (length < 0 || length > left - 4)
            throw EPXException(FormatPXError(pxerStreamCorrupt));
    }
    LoadFromBuffer(stream.ReadBytes(length));
}

void TPXICC::SaveToStream(TStream& stream, bool standardICC) const {
    if (!standardICC)
        stream.WriteValue(int32_t(fRaw.size()));
    stream.WriteBytes(fRaw);
}

void TPXICC::LoadFromFile(const QString& fileName) {
    TFileStream stream(fileName, fmOpenRead);
    LoadFromStream(stream, true);
}

void TPXICC::SaveToFile(const QString& fileName) const {
    // The commit comes last, so an error while writing leaves before it.
    TFileReplacement file(fileName);
    SaveToStream(file.Stream(), true);
    file.Commit();
}

void TPXICC::Assign_sRGBProfile() {
    LoadFromBuffer(SRGBProfile());
}

void TPXICC::Assign_AdobeRGB1998() {
    LoadFromBuffer(AdobeRGBProfile());
}

void TPXICC::Assign_CMYKProfile() {
    LoadFromBuffer(PressProfile());
}

bool TPXICC::IsValid() const {
    return fProfile != nullptr;
}

// Grey profiles are compared through their companions with colours. Two equal profiles that aren't
// sRGB give false.
bool TPXICC::LooksLike(const TPXICC& other) const {
    return IsValid() && other.IsValid() && IsSRGB(*WithColors().fProfile) &&
           IsSRGB(*other.WithColors().fProfile);
}

// Derives everything from fRaw. All old results are dropped first, because each early return below
// must leave nothing of the previous profile.
void TPXICC::Open() {
    fTransform.reset();
    fWithColors.reset();
    fProfile = OpenColorProfile(fRaw);
    fCopyright.clear();
    fDescription.clear();
    fInputColorSpace.clear();
    fOutputColorSpace.clear();
    if (fRaw.size() <= HeaderSize)
        return;
    // The header names the two colour spaces at bytes 16 and 20. They are set even if the profile
    // couldn't be opened.
    fInputColorSpace = fRaw.mid(16, 4);
    fOutputColorSpace = fRaw.mid(20, 4);
    if (fProfile && fInputColorSpace == "GRAY")
        if (const QByteArray colors = RGBProfileWithGreysOf(*fProfile); !colors.isEmpty()) {
            // Loading calls Open again for the companion, which goes deeper only if its own input
            // space is grey.
            fWithColors = std::make_unique<TPXICC>();
            fWithColors->LoadFromBuffer(colors);
        }
    uint32_t count = Number(fRaw, HeaderSize);
    // A damaged count could otherwise keep the loop busy for long.
    if (count > MostTags)
        return;
    for (uint32_t i = 0; i < count; ++i) {
        // The second entry, for example, begins at 128 + 4 + 12 = 144. Each holds a signature, an
        // offset and a size of 4 bytes.
        qsizetype entry = HeaderSize + 4 + i * TagSize;
        uint32_t offset = Number(fRaw, entry + 4), size = Number(fRaw, entry + 8);
        // A bad entry ends the search, but texts found before it are kept.
        if (entry + TagSize > fRaw.size() || uint64_t(offset) + size > uint64_t(fRaw.size()))
            return;
        if (size >= LongestText)
            continue;
        QByteArray signature = fRaw.mid(entry, 4);
        if (signature == "cprt")
            fCopyright = TagText(fRaw.mid(offset, size), 8);
        else if (signature == "desc")
            fDescription = TagText(fRaw.mid(offset, size), 12);
    }
}

}
