/*
 * Turns a series of pictures, and optionally the sound of a WAV file, into a film. The free
 * functions first check the caller's codec, rate and sound file name; the writer then takes its
 * size and pixel layout from the first picture and fits later ones to them. fFrames counts the
 * frames asked for and fWritten those dealt with, so their difference is a repetition still to be
 * ended, which happens before the next picture and on closing. Sound is written along with the
 * pictures, up to the end of each frame written. Once fFailed is set, it stays set and no more
 * frames are written.
 */
#include "io/video/avi_writer.h"

#include <QtEndian>

#include "bitmap/pxxBitmaps.h"
#include "codecs/picture_form.h"
#include "foundation/desktop/file_names.h"
#include "foundation/text/numbers.h"
#include "params/io_params.h"
#include "platform/desktop/dialogs.h"
#include "platform/video/film_files.h"
#include "processing/convert/color_reduction.h"
#include "processing/transitions/transitions.h"

namespace pixolan {

static std::optional<uint32_t> FindAVICoding(const QByteArray& codec) {
    // Pads or cuts the name to four characters, so "rgb" is compared as "RGB ".
    const QByteArray name = codec.toUpper().leftJustified(4, ' ', true);
    IVideoEngine* engine = VideoEngineOpt();
    if (!engine)
        return std::nullopt;
    if (name == "DIB " || name == "RGB " || name == "RAW " || name == QByteArray(4, 0))
        return 0;
    const bool isMPEG4 = name == "XVID" || name == "DIVX" || name == "DX50" || name == "MP4V";
    // The first character becomes the lowest byte: "MJPG" gives 0x47504A4D. The four MPEG-4 names
    // share one coding.
    const uint32_t coding = isMPEG4 ? FourCC("FMP4") : qFromLittleEndian<uint32_t>(name.constData());
    return std::ranges::count(engine->Encoders(), coding, &TCodecName::Coding) ? std::optional(coding)
                                                                               : std::nullopt;
}

// Returns 0 for uncompressed pictures, also where no dialog can be shown, and nullopt without an
// engine or a choice.
static std::optional<uint32_t> AskForAVICoding() {
    IVideoEngine* engine = VideoEngineOpt();
    if (!engine)
        return std::nullopt;
    if (!CanShowDialogs())
        return 0;
    QStringList names{"Full Frames (Uncompressed)"};
    // Runs parallel to `names`, as the index chosen in the dialog is used for both.
    std::vector<uint32_t> codings{0};
    for (const TCodecName& codec : engine->Encoders())
        if (codec.Kind == TStreamKind::Pictures) {
            names += codec.Name;
            codings.push_back(codec.Coding);
        }
    const std::optional<int> chosen = ExecuteChoiceDialog("Video Compression", "Compressor:", names);
    return chosen ? std::optional(codings[size_t(*chosen)]) : std::nullopt;
}

std::optional<uint32_t> ChooseAVICoding(const QByteArray& codec) {
    return codec.isEmpty() ? AskForAVICoding() : FindAVICoding(codec);
}

std::optional<TRatio> AVIRate(double framesPerSecond) {
    // Written as a negated range so that NaN, for which each comparison is false, is refused too.
    if (!(framesPerSecond >= 1e-5 && framesPerSecond <= 1e6))
        return std::nullopt;
    const TPXFraction rate = FloatToFraction(framesPerSecond, 5e-9);
    return TRatio{rate.Numerator, rate.Denominator};
}

void CheckAVISound(const QString& wavFileName) {
    if (!wavFileName.isEmpty() && GetFileExtLower(wavFileName, true) != ".wav")
        throw EPXException("Only WAV supported for AVI audio");
}

bool WantsPaletteFilm(const TIOParams& params) {
    return params.IsDepthSetByCaller() && params.BitsPerSample == 8 && params.SamplesPerPixel == 1;
}

static TVideoPicture CopyRows(const TPXBitmap& picture, TPixelLayout layout, const uint32_t* palette) {
    auto* const top = const_cast<uint8_t*>(picture.Scanline(0)); // the picture is only read
    // The distance from one row to the next is negative if the rows are stored from the bottom up.
    // A single row has no next one, so its length is taken.
    const int64_t step = picture.Height() > 1 ? picture.Scanline(1) - top : picture.RowLen();
    return Engine<IVideoEngine>().CopyPicture(
        {layout, {picture.Width(), picture.Height()}, top, int(step), palette});
}

static TVideoPicture PictureOf(const TPXBitmap& bitmap, TPixelLayout layout) {
    // Only rows that lie in memory in one piece can be passed on as they are; everything else is
    // converted in a copy.
    if (layout == TPixelLayout::BGR24 && bitmap.PixelFormat() == px24RGB && bitmap.Location() == pxMemory &&
        bitmap.FragmentsCount() == 0 && !bitmap.HasAlphaChannel())
        return CopyRows(bitmap, layout, nullptr);
    TPXBitmap copy(bitmap);
    copy.SetLocation(pxMemory);
    std::array<uint32_t, 256> palette{};
    // A palette picture for a palette film keeps its own colours. All others pass through 24 bits,
    // from which the palette is made below.
    if (copy.PixelFormat() != px8p || layout != TPixelLayout::Palette8)
        copy.SetPixelFormat(px24RGB);
    // Players ignore the alpha channel.
    if (copy.HasAlphaChannel())
        LayOverWhite(copy);
    if (layout == TPixelLayout::Palette8) {
        copy.SetPixelFormat(px8p);
        const TPXBaseBitmap& indexed = copy;
        for (int i = 0; i < std::min(indexed.GetPaletteLen(), 256); ++i) {
            const auto [blue, green, red] = indexed.GetPalette(i);
            palette[size_t(i)] = qRgb(red, green, blue);
        }
    }
    if (layout != TPixelLayout::BGR32)
        return CopyRows(copy, layout, palette.data());
    const TSize size{copy.Width(), copy.Height()};
    const int step = TightStep(layout, size.Width);
    std::vector<uint8_t> rows(size_t(step) * size_t(size.Height));
    // Taken from the original bitmap, as the copy has been laid over white by now.
    const std::shared_ptr<const TPXBitmap> alpha = bitmap.FittedAlphaChannel();
    for (int y = 0; y < size.Height; ++y) {
        uint8_t* row = rows.data() + int64_t(y) * step;
        for (int x = 0; x < size.Width; ++x) {
            // Widens three bytes to four: pixel 2 moves from bytes 6 to 8 to bytes 8 to 10, and
            // byte 11 gets its alpha value, or 255 without an alpha channel.
            std::memcpy(row + 4 * x, copy.Scanline(y) + 3 * x, 3);
            row[4 * x + 3] = alpha ? alpha->Scanline(y)[x] : 255;
        }
    }
    return Engine<IVideoEngine>().CopyPicture({layout, size, rows.data(), step, palette.data()});
}

TAVIWriter::TAVIWriter(const QString& fileName, TRatio rate, uint32_t coding, const QString& wavFileName)
    : fFile(fileName), fSetup{.FrameRate = rate, .PictureCoding = coding},
      fWantsSound(!wavFileName.isEmpty()) {
    if (fWantsSound)
        OpenSound(wavFileName);
}

// Doesn't raise when the sound can't be used. The film goes on without it, and Close reports the
// text kept in fSoundError.
void TAVIWriter::OpenSound(const QString& wavFileName) {
    fSound = OpenFilmFile(wavFileName, TContainers::Wave);
    const int stream = fSound ? fSound->FirstStream(TStreamKind::Sound) : -1;
    if (stream >= 0 && fSound->Use(stream, TStreamUse::Decoded)) {
        fSetup.Sound = fSound->Streams()[size_t(stream)].Format.Sound;
        return;
    }
    fSoundError = fSound ? "Unable to get audio stream" : "Unable to open WAV file";
    fSound.reset();
}

bool TAVIWriter::WriteSoundUpTo(TMediaTime time) {
    for (TMediaSample sample;
         fSound && fSoundWritten < time && fSound->Read(sample) == TReadResult::Sample;) {
        if (!fFile.WriteSound(sample.Bytes))
            return false;
        fSoundWritten += sample.Sound.TimeOf(sample.Bytes.size());
    }
    return true;
}

bool TAVIWriter::AddFrame(const TPXBitmap& bitmap, bool withPalette) {
    // A width of 0 means that the film hasn't begun.
    if (fSetup.Size.Width == 0) {
        fSetup.Size = {bitmap.Width(), bitmap.Height()};
        fSetup.Layout = withPalette                ? TPixelLayout::Palette8
                        : bitmap.HasAlphaChannel() ? TPixelLayout::BGR32
                                                   : TPixelLayout::BGR24;
        fFailed = !fFile.Begin(fSetup);
    }
    // Pending repetitions belong before this picture. This also returns after an earlier failure,
    // so the assignment to fFailed below can't clear it.
    if (!EndRepetition())
        return false;
    // A picture of another shape gets bars, as stretching would make people slim or broad.
    std::unique_ptr<TPXBitmap> framed;
    if (TSize{bitmap.Width(), bitmap.Height()} != fSetup.Size) {
        TPXBitmap flat(bitmap);
        LayOverWhite(flat);
        framed = PictureInFrame(flat, fSetup.Size, clBlack, /*canStretch=*/true, rfWICCubicHQ);
    }
    const TVideoPicture picture = PictureOf(framed ? *framed : bitmap, fSetup.Layout);
    // fFrames is still the index of this picture, so the sound is written up to the end of its
    // frame.
    fFailed = !picture || !fFile.WritePicture(*picture, fFrames) ||
              !WriteSoundUpTo((fFrames + 1) * fSetup.FrameRate.Period());
    fWritten = ++fFrames;
    return !fFailed;
}

void TAVIWriter::RepeatFrame() {
    // Repeated frames can be left out, which makes a gap. Some readers don't fill gaps, and those that jump
    // within a film with sound count the frames of a gap twice. So there are only gaps where writing all
    // frames would take much time and space. An AVI file can't have gaps of more than 60,000 frames, and
    // MPEG-4 none of an hour.
    constexpr int64_t AlwaysWhole = 100'000'000; // in the whole film
    constexpr TMediaTime LongestPause = 600 * MediaSecond;
    // Counts the pixels of the film as if all frames were written. At 640 x 480, gaps are possible
    // from frame 326 on; at 25 frames per second, 600 s would be 15,000 frames, which is limited
    // to 1000.
    const int64_t pixels = ++fFrames * fSetup.Size.Width * fSetup.Size.Height;
    const int64_t longestGap = fWantsSound || pixels <= AlwaysWhole
                                   ? 1
                                   : std::clamp<int64_t>(LongestPause / fSetup.FrameRate.Period(), 1, 1000);
    if (fFrames - fWritten >= longestGap)
        EndRepetition();
}

// Ends a gap, during which the picture before it stays. Some programs end a gap one frame too early, and
// count one at the end of a film twice. So two frames are written after each gap.
bool TAVIWriter::EndRepetition() {
    constexpr int64_t AtEnd = 2;
    // With 10 frames written of 50, frames 10 to 47 are left out and 48 and 49 are written. A
    // single pending frame is simply written.
    for (int64_t frame = std::max(fWritten, fFrames - AtEnd); frame < fFrames && !fFailed; ++frame)
        fFailed = !fFile.RepeatPicture(frame) || !WriteSoundUpTo((frame + 1) * fSetup.FrameRate.Period());
    fWritten = fFrames;
    return !fFailed;
}

bool TAVIWriter::Close() {
    EndRepetition();
    // Finish is called even after a failure, but then with False. Otherwise the rest of the sound
    // is written first, even if it lasts longer than the pictures.
    const bool isWhole = fFile.Finish(!fFailed && fSoundError.isEmpty() && WriteSoundUpTo(INT64_MAX));
    if (!fSoundError.isEmpty())
        throw EPXException(fSoundError);
    // Without sound, a failure is only returned.
    if (!isWhole && fWantsSound)
        throw EPXException("Unable to write output file: " + QString::number(fFile.Error()));
    return isWhole;
}

}
