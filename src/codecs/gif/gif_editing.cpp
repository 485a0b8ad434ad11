// Inserts and removes frames of a file, with the others left as they are.
#include <algorithm>
#include <functional>

#include <QtEndian>

#include "bitmap/pxxBitmaps.h"
#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/metadata_blocks.h"
#include "codecs/rewriting.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

constexpr char ImageMark = 0x2C, ExtensionMark = 0x21, TrailerMark = 0x3B;
constexpr QByteArrayView GraphicControlStart("\x21\xF9", 2),
    LoopStart("\x21\xFF\x0B"
              "NETSCAPE2.0",
              14),
    CommentStart("\x21\xFE"), XmpStart("\x21\xFF\x0BXMP DataXMP");

// Returns the bits of the global colour table, which is for all frames without a table.
int ColorBits(const QByteArray& screen) {
    // The low three bits hold one less than the number: 7 means 8 bits, which is 256 colours.
    return (screen[10] & 7) + 1;
}

// The screen is 6 bytes of signature and version and 7 of description. A control is 8 bytes with
// its closing zero.
constexpr int ScreenSize = 13, DescriptorSize = 10, ControlSize = 8;

// `flags` precede a colour table. Returns 0 when there is none.
qsizetype TableSize(char flags) {
    // Each colour takes three bytes. Flags of 0x87 give 3 << 8 = 768 bytes for 256 colours.
    return flags & 0x80 ? 3 << ((flags & 7) + 1) : 0;
}

// The view points into `screen`, which must outlive it and hold the whole table. Bytes after the
// table don't matter, so a complete file will do too.
QByteArrayView TableOf(const QByteArray& screen) {
    return QByteArrayView(screen).sliced(ScreenSize, TableSize(screen[10]));
}

// Gives the frame the colour table of its file, unless it has one of its own.
void TakeTable(QByteArray& image, const QByteArray& screen) {
    // The flags are the last byte of the descriptor, and the table belongs right behind them.
    char& flags = image.data()[DescriptorSize - 1];
    if (TableSize(flags) > 0)
        return;
    // Takes over the table's presence and size and keeps the other bits, such as interlacing: 0x40
    // with a screen of 0xF7 becomes 0xC7. This must precede the insertion, which may move the
    // bytes that `flags` refers to.
    flags = char((flags & ~7) | (screen[10] & 0x87));
    image.insert(DescriptorSize, TableOf(screen));
}

// A file as the bytes of its blocks.
class TGifBlocks {
public:
    // Reads from the stream's position on. Returns false when it is no GIF.
    bool Read(TStream& stream);
    void Write(TStream& stream) const;

    const QByteArray& Screen() const { return fScreen; }
    // Leaves the colour table to other frames.
    void SetScreen(const QByteArray& screen) {
        // Frames that relied on the old global table get a copy of it first. Otherwise they would
        // be shown in the colours of the new one.
        for (TFrame& frame : fFrames)
            TakeTable(frame.Shown.Image, fScreen);
        fScreen = screen;
    }
    int FrameCount() const { return int(fFrames.size()); }
    // 0 tells EncodeGIFFrame that its frame will be alone.
    int BitsOfFrames() const { return fFrames.empty() ? 0 : ColorBits(fScreen); }
    const TGifFrameBlocks& Frame(int index) const { return fFrames[size_t(index)].Shown; }
    // Whether writing the file would lose something.
    bool IsDamaged() const { return fIsCutOff || fHasLostTrack; }
    void InsertFrame(int index, const TGifFrameBlocks& frame);
    void ReplaceFrame(int index, const TGifFrameBlocks& frame);
    void DeleteFrame(int index);
    void SetAction(int index, TPXGIFAction action);
    TSize LeastScreen() const;
    void EnlargeScreen(int minWidth, int minHeight);
    void SetLoop(int loopCount);
    // Replaces all blocks that begin with `start`.
    void SetBlock(QByteArrayView start, const QByteArray& block);
    // A loop block read after the last image lies in fRest, any other in front of a frame, so both
    // places are searched.
    bool HasLoop() const {
        return std::ranges::any_of(fRest, IsLoop) || std::ranges::any_of(fFrames, [](const TFrame& frame) {
                   return std::ranges::any_of(frame.Before, IsLoop);
               });
    }

private:
    using TBlocks = std::vector<QByteArray>;
    struct TFrame {
        TBlocks Before; // comments and the like
        TGifFrameBlocks Shown;
    };

    static bool IsLoop(const QByteArray& block) { return block.startsWith(LoopStart); }
    bool HasFrame(int index) const { return index >= 0 && index < FrameCount(); }
    void RemoveBlocks(QByteArrayView start);
    // The blocks in front of the first image. The reference may dangle once frames are inserted or
    // erased.
    TBlocks& FirstBlocks() { return fFrames.empty() ? fRest : fFrames.front().Before; }

    QByteArray fScreen; // the header and the global colour table
    std::vector<TFrame> fFrames;
    // What follows the last image. While reading, it holds the blocks that wait for the next
    // image.
    TBlocks fRest;
    bool fIsCutOff = false; // inside the last block
    bool fHasLostTrack = false;
};

// Splits everything up to the trailer into blocks and hands each image the blocks and the control
// that came before it. Frames are appended, so the object must be new. A missing trailer doesn't
// count as damage, since Write adds one.
bool TGifBlocks::Read(TStream& stream) {
    fScreen = stream.ReadBytes(ScreenSize);
    if (fScreen.size() < ScreenSize || !fScreen.startsWith("GIF"))
        return false;
    fScreen += stream.ReadBytes(TableSize(fScreen[10]));
    if (fScreen.size() < ScreenSize + TableSize(fScreen[10]))
        return false;
    // Control, comment and application blocks belong to version 89a, and Write gives each frame a
    // control.
    fScreen.replace(3, 3, "89a");

    // Some programs show a frame without a control by that of the frame before, so each frame gets its own.
    const QByteArray plainControl = GraphicControlStart.toByteArray() + '\4' + QByteArray(5, 0);
    // The control for the next image. The plain one sets no flags and no delay.
    QByteArray control = plainControl;
    const QByteArray rest = stream.ReadBytes(BytesLeft(stream));
    qsizetype at = 0, strayBytes = 0;
    while (at < rest.size() && rest[at] != TrailerMark) {
        const qsizetype start = at;
        if (rest[at] == ExtensionMark) {
            // Skips the mark and the label, so that `at` stands on the first length byte.
            at += 2;
        } else if (rest[at] == ImageMark) {
            at += DescriptorSize;
            // The flags end the descriptor, so they are at `at - 1`, unless the file ends before
            // them.
            at += (at <= rest.size() ? TableSize(rest[at - 1]) : 0) + 1; // and the size of the first codes
        } else {
            // Bytes that belong to no block are dropped. Zeros aren't counted, as they may be mere
            // padding.
            strayBytes += rest[at++] != 0;
            continue;
        }
        // Each part is a length and that many bytes, and a length of 0 ends the block. With 3, a,
        // b, c, 0 the position moves by 4 and stops at the zero. The cast keeps lengths above 127
        // from becoming negative.
        while (at < rest.size() && rest[at] != 0)
            at += 1 + uint8_t(rest[at]);
        // Steps over the closing zero. If there was none, `at` is now past the end, which also
        // ends the loop, so only the last block can be cut off.
        fIsCutOff = ++at > rest.size();
        const QByteArray block = rest.mid(start, at - start);
        // An image uses up the waiting blocks and the control. A control separated from its image
        // by a comment therefore moves behind that comment, and one that no image follows is
        // dropped.
        if (rest[start] == ImageMark)
            fFrames.push_back({std::exchange(fRest, {}), {std::exchange(control, plainControl), block}});
        else if (block.startsWith(GraphicControlStart) && block.size() >= ControlSize)
            control = block;
        else
            fRest.push_back(block);
    }
    // Some writers leave a few bytes between blocks. If there are more, they are pixels after a wrong length,
    // where anything may look like a block or the trailer.
    constexpr int FewBytes = 8;
    // Data behind the trailer suggests that the trailer was only a pixel, so then a single stray
    // byte is too many. With 3 stray bytes a file passes if the trailer is its last byte, but not
    // if more follows.
    fHasLostTrack = strayBytes > (at + 1 < rest.size() ? 0 : FewBytes);
    return true;
}

void TGifBlocks::Write(TStream& stream) const {
    // Small blocks are joined, but a large file would need its memory twice.
    constexpr qsizetype Piece = 1 << 20;
    QByteArray piece = fScreen;
    // Collects blocks until they reach 1 MiB and then writes them at once. What is left goes out
    // together with the trailer.
    const auto append = [&](const QByteArray& block) {
        piece += block;
        if (piece.size() >= Piece)
            stream.WriteBytes(std::exchange(piece, {}));
    };
    for (const TFrame& frame : fFrames) {
        std::ranges::for_each(frame.Before, append);
        // The control comes directly before its image, as it applies to the next image in the
        // file.
        append(frame.Shown.Control);
        append(frame.Shown.Image);
    }
    std::ranges::for_each(fRest, append);
    stream.WriteBytes(piece + TrailerMark);
}

// An index outside the range is moved to the nearest end: -1 inserts in front, and 9 in a file of
// 3 frames appends.
void TGifBlocks::InsertFrame(int index, const TGifFrameBlocks& frame) {
    const int place = std::clamp(index, 0, FrameCount());
    // The loop extension must stay in front.
    TBlocks before = place == 0 ? std::exchange(FirstBlocks(), {}) : TBlocks();
    fFrames.insert(fFrames.begin() + place, {std::move(before), frame});
}

// The comments and other blocks in front of the old frame stay. An index without a frame is
// ignored.
void TGifBlocks::ReplaceFrame(int index, const TGifFrameBlocks& frame) {
    if (HasFrame(index))
        fFrames[size_t(index)].Shown = frame;
}

// Removes only the control and the image. The blocks in front of them go to the next frame, or to
// fRest after the last one, so a loop extension or a comment survives.
void TGifBlocks::DeleteFrame(int index) {
    if (!HasFrame(index))
        return;
    const auto frame = fFrames.begin() + index;
    const bool isLast = index == FrameCount() - 1;
    // If the file breaks off inside the image that is removed, the rest of it is whole. This must
    // be asked before fRest receives the blocks of the frame.
    fIsCutOff &= !isLast || !fRest.empty();
    TBlocks& next = isLast ? fRest : frame[1].Before;
    next.insert(next.begin(), frame->Before.begin(), frame->Before.end());
    fFrames.erase(frame);
}

void TGifBlocks::SetAction(int index, TPXGIFAction action) {
    if (!HasFrame(index))
        return;
    constexpr int FlagsAt = 3, ActionBits = 0x1C;
    char& flags = fFrames[size_t(index)].Shown.Control.data()[FlagsAt];
    // The action takes bits 2 to 4, and the others stay. Flags of 0x05 with an action of value 2
    // become 0x01 | 0x08 = 0x09, which keeps the transparency bit. The control must have at least
    // four bytes.
    flags = char((flags & ~ActionBits) | action << 2);
}

TSize TGifBlocks::LeastScreen() const {
    const auto sizeAt = [](const QByteArray& block, int at) {
        return TSize{qFromLittleEndian<uint16_t>(block.constData() + at),
                     qFromLittleEndian<uint16_t>(block.constData() + at + 2)};
    };
    // Width and height are at bytes 6 and 8 of the screen, but at 5 and 7 of an image descriptor,
    // which is why an image needs more than 8 bytes to be measured.
    TSize screen = sizeAt(fScreen, 6);
    for (const TFrame& frame : fFrames)
        if (frame.Shown.Image.size() > 8) {
            const TSize size = sizeAt(frame.Shown.Image, 5);
            screen = {std::max(screen.Width, size.Width), std::max(screen.Height, size.Height)};
        }
    return screen;
}

void TGifBlocks::EnlargeScreen(int minWidth, int minHeight) {
    for (const auto& [at, least] : {std::pair(6, minWidth), std::pair(8, minHeight)}) {
        const int side = qFromLittleEndian<uint16_t>(fScreen.constData() + at);
        // The screen never shrinks: with a side of 100, a least size of 320 gives 320 and one of
        // 50 gives 100. 0 thus means no change. The field has 16 bits, hence the upper limit.
        qToLittleEndian(uint16_t(std::clamp(least, side, 0xFFFF)), fScreen.data() + at);
    }
}

void TGifBlocks::RemoveBlocks(QByteArrayView start) {
    const auto isMeant = [&](const QByteArray& block) { return block.startsWith(start); };
    std::erase_if(fRest, isMeant);
    for (TFrame& frame : fFrames)
        std::erase_if(frame.Before, isMeant);
}

// An empty `block` just removes the old ones, as it adds no bytes to the file. The new block goes
// behind the others, so a loop extension stays in front.
void TGifBlocks::SetBlock(QByteArrayView start, const QByteArray& block) {
    RemoveBlocks(start);
    FirstBlocks().push_back(block); // some programs ignore it after the last frame
}

void TGifBlocks::SetLoop(int loopCount) {
    RemoveBlocks(LoopStart);
    // The file has two bytes for the count, low byte first: 300 is stored as 0x2C, 0x01.
    const int count = std::clamp(loopCount, 0, 0xFFFF);
    TBlocks& first = FirstBlocks();
    // The block goes before all others. Its data are a length of 3, the number 1 and the count,
    // and a zero closes it.
    first.insert(first.begin(), LoopStart.toByteArray() + "\3\1" + char(count) + char(count >> 8) + '\0');
}

// Returns the number of frames afterwards; 0, with the abort flag set, when it can't be done.
int CopyWithFrame(TStream& source, TStream& target, TPXBitmap& bitmap, TIOParams& params,
                  TProgressRec& progress) {
    TGifBlocks file;
    const bool isDone = RunCodec(progress, [&] {
        if (!NotifyProgress(progress, 0))
            return;
        // Nothing has been written to `target` at this point, nor at the later exits up to Write.
        if (!file.Read(source) || file.IsDamaged())
            throw EImageDataError("GIF", "frames can only be put into a whole GIF file");
        if (!NotifyProgress(progress, 30))
            return;
        // The bits must be asked for before the frame is inserted, because they are 0 only while
        // the file has no frames.
        const TGifFrameBlocks frame = EncodeGIFFrame(bitmap, params, file.BitsOfFrames());
        if (!NotifyProgress(progress, 70))
            return;
        file.InsertFrame(params.GIF_ImageIndex(), frame);
        file.Write(target);
        NotifyProgress(progress, 100);
    });
    return isDone ? file.FrameCount() : 0;
}

// `rewrite` opens the file or stream that is to be changed.
int InsertFrame(const std::function<bool(const TRewrite&)>& rewrite, TPXBitmap& bitmap, TIOParams& params,
                TProgressRec& progress) {
    int frames = 0;
    const bool isDone = rewrite([&](TStream& source, TStream& target) {
        frames = CopyWithFrame(source, target, bitmap, params, progress);
        return frames > 0;
    });
    // The rewriting can fail even after the frame was inserted. The flag is set here too, so that
    // callers see every failure in the same way.
    if (!isDone && progress.Aborting)
        *progress.Aborting = true;
    return isDone ? frames : 0;
}

}

void TGifAnimation::Add(TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress, bool hasOthers) {
    // Keeps the furthest right and lower edges: a frame 100 wide at position 10 needs 110. Write
    // enlarges the screen to them at the end.
    fWidth = std::max(fWidth, params.GIF_XPos + bitmap.Width());
    fHeight = std::max(fHeight, params.GIF_YPos + bitmap.Height());
    if (fFirst.isEmpty()) {
        TMemoryStream file;
        (hasOthers ? GifWriteFirstFrame : GifWriteStream)(file, bitmap, params, progress);
        fFirst = file.Bytes();
        return;
    }
    RunCodec(progress, [&] {
        // The first frame's file begins with the screen, so ColorBits can read the flags from it
        // directly.
        fLast = EncodeGIFFrame(bitmap, params, ColorBits(fFirst));
        fOthers += fLast.Control + fLast.Image;
    });
}

// The first frame brings its file's screen and table along, and the comments and XMP packet of
// `params`. Later frames add only a control and an image. Their tables need care, since the new
// file has just one global table.
void TGifAnimation::Copy(const TGifContent& source, int index, const TIOParams& params) {
    constexpr int TimeAt = 4;
    TGifFrameBlocks frame = source.Frames[size_t(index)];
    const bool needsTable = TableSize(frame.Image[DescriptorSize - 1]) == 0;
    fWidth = std::max(fWidth, source.LeastScreen.Width);
    fHeight = std::max(fHeight, source.LeastScreen.Height);
    // The delay is a 16-bit number after the mark, label, length and flags of the control.
    qToLittleEndian(uint16_t(params.GIF_DelayTime), frame.Control.data() + TimeAt);
    if (fFirst.isEmpty()) {
        fFirst = source.Screen + frame.Control + frame.Image + EncodeGIFComments(params.GIF_Comments) +
                 EncodeGIFXmp(WholeXmpPacket(params)) + TrailerMark;
        // If the first frame has a table of its own, the global one is unused and a later frame
        // may replace it.
        fIsTableTaken = needsTable;
        return;
    }
    if (needsTable) {
        // Only the first frame that needs the global table may put its own file's table there.
        // SetScreen gives the frames in fFirst a copy of the old one.
        if (!std::exchange(fIsTableTaken, true)) {
            TMemoryStream old(fFirst), first;
            TGifBlocks file;
            file.Read(old);
            file.SetScreen(source.Screen);
            file.Write(first);
            fFirst = first.Bytes();
        }
        // Frames from files with equal tables share the global one. Any other takes its table
        // along.
        if (TableOf(fFirst) != TableOf(source.Screen))
            TakeTable(frame.Image, source.Screen);
    }
    fOthers += frame.Control + frame.Image;
    fLast = std::move(frame);
}

void TGifAnimation::RepeatLast() {
    if (fOthers.isEmpty()) { // the first frame has no table of its own, as its colours are the global one
        TMemoryStream first(fFirst);
        TGifBlocks file;
        // fLast is only set from the second frame on, so the first is read back from its file. At
        // least one frame must have been added before.
        file.Read(first);
        fLast = file.Frame(0);
    }
    fOthers += fLast.Control + fLast.Image;
}

void TGifAnimation::Write(TStream& stream, std::optional<int> loopCount) const {
    // Without its last byte, the trailer, the first file runs on into the other frames, and all of
    // it can be read as one file.
    TMemoryStream frames(fFirst.chopped(sizeof TrailerMark) + fOthers);
    TGifBlocks file;
    file.Read(frames);
    file.EnlargeScreen(fWidth, fHeight);
    // Without a count, a loop extension that came with a copied frame stays as it is.
    if (loopCount)
        file.SetLoop(*loopCount);
    file.Write(stream);
}

int GifInsertFrameFile(const QString& fileName, TPXBitmap& bitmap, TIOParams& params,
                       TProgressRec& progress) {
    return InsertFrame([&](const TRewrite& copy) { return RewriteFile(fileName, copy); }, bitmap, params,
                       progress);
}

int GifInsertFrameStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    return InsertFrame([&](const TRewrite& copy) { return RewriteStream(stream, copy); }, bitmap, params,
                       progress);
}

std::optional<TGifContent> ReadGIFContent(TStream& stream) {
    TGifBlocks file;
    if (!file.Read(stream) || file.IsDamaged())
        return {};
    TGifContent content{file.Screen(), file.LeastScreen(), {}};
    for (int index = 0; index < file.FrameCount(); ++index) {
        content.Frames.push_back(file.Frame(index));
        // The frame has neither a table of its own nor a global one to fall back on.
        if (TableSize(file.Frame(index).Image[DescriptorSize - 1]) == 0 && TableOf(file.Screen()).isEmpty())
            return {};
    }
    return content;
}

TSize LeastGIFScreen(TStream& stream) {
    TGifBlocks file;
    // Damage doesn't matter here: the frames found are measured. A size of TSize() means that it
    // is no GIF.
    return file.Read(stream) ? file.LeastScreen() : TSize();
}

std::optional<int> CopyGIFWithoutFrame(TStream& source, TStream& target, int index) {
    TGifBlocks file;
    if (!file.Read(source))
        return {};
    file.DeleteFrame(index);
    // Asked only after the deletion, so a file that breaks off in its last frame can be repaired
    // by removing that frame.
    if (file.IsDamaged())
        return {};
    file.Write(target);
    return file.FrameCount();
}

int DeleteGIFFrame(const QString& fileName, int index, bool save) {
    if (save) {
        std::optional<int> frames;
        const bool isDone = RewriteFile(fileName, [&](TStream& source, TStream& target) {
            frames = CopyGIFWithoutFrame(source, target, index);
            // Refuses to remove the only frame, as a file without pictures would be left.
            return frames.value_or(0) > 0;
        });
        return isDone ? *frames : 0;
    }
    TFileStream source(fileName, fmOpenRead);
    TGifBlocks file;
    if (!file.Read(source))
        return 0;
    // Goes through the same steps without writing, so the number is the one that saving would
    // give.
    file.DeleteFrame(index);
    return file.IsDamaged() ? 0 : file.FrameCount();
}

bool CopyGIFWithChanges(TStream& source, TStream& target, const std::vector<TGifFrameChange>& changes) {
    TGifBlocks file;
    if (!file.Read(source) || file.IsDamaged())
        return false;
    for (const TGifFrameChange& change : changes) {
        if (!change.Frame.Image.isEmpty())
            file.ReplaceFrame(change.Index, change.Frame);
        // Must follow the replacement, which brings its own control. The action is also set for
        // frames that are kept, so each change has to state it.
        file.SetAction(change.Index, change.Action);
    }
    file.Write(target);
    return true;
}

// The common path of changes to the whole file. `target` receives nothing unless the source is
// whole.
static bool CopyGIF(TStream& source, TStream& target, int minWidth, int minHeight,
                    const std::function<void(TGifBlocks&)>& change) {
    TGifBlocks file;
    if (!file.Read(source) || file.IsDamaged())
        return false;
    file.EnlargeScreen(minWidth, minHeight);
    change(file);
    file.Write(target);
    return true;
}

bool CopyGIFWithTexts(TStream& source, TStream& target, const TIOParams& old, const TIOParams& params) {
    // The sizes of 0 leave the screen as it is.
    return CopyGIF(source, target, 0, 0, [&](TGifBlocks& file) {
        if (params.GIF_Comments != old.GIF_Comments)
            file.SetBlock(CommentStart, EncodeGIFComments(params.GIF_Comments));
        if (const QByteArray packet = WholeXmpPacket(params); packet != old.XMP_Info())
            file.SetBlock(XmpStart, EncodeGIFXmp(packet));
    });
}

bool WriteGIFLoopExtension(const QString& fileName, int loopCount, int minWidth, int minHeight) {
    return RewriteFile(fileName, [&](TStream& source, TStream& target) {
        return CopyGIF(source, target, minWidth, minHeight,
                       [=](TGifBlocks& file) { file.SetLoop(loopCount); });
    });
}

bool CopyGIFWithRoom(TStream& source, TStream& target, int minWidth, int minHeight, bool wasPicture) {
    return CopyGIF(source, target, minWidth, minHeight, [=](TGifBlocks& file) {
        // An animation that has no loop extension doesn't get one, as that would change how often
        // it plays.
        if (constexpr int ForEver = 0; wasPicture && !file.HasLoop())
            file.SetLoop(ForEver);
    });
}

}
