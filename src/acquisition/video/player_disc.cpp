// The commands for a DVD.
#include "acquisition/pxds.h"
#include "platform/disc/navigator.h"

namespace pixolan {

void TPXDirectShow::ConnectDisc() {
    // Both flags are set before the disc is opened, so they stay on even if opening fails and the
    // method returns early.
    fHasRenderer = RenderVideo = true;
    const QString path = DVDInputPath.toLower() == "default" ? TDiscTables::FindMounted() : DVDInputPath;
    std::unique_ptr<TDiscNavigator> disc = TDiscNavigator::Open(path);
    if (!disc)
        return;
    // fDisc is a plain pointer to the object that fSource owns from the next line on. It is taken
    // before the move, which empties the unique_ptr.
    fDisc = disc.get();
    fSource = std::move(disc);
    if (const int pictures = fDisc->FirstStream(TStreamKind::Pictures); pictures >= 0)
        fPictureFormat = fDisc->Streams()[size_t(pictures)].Format;
    fChainText += "Disc: " + path;
    StartPlayer(true);
}

// Runs a command on the disc from within the player's Interrupt, and does nothing without a disc.
// The lambdas capture by reference, so they must not be kept after Interrupt returns.
void TPXDirectShow::CommandDisc(const std::function<bool(TDiscNavigator&)>& command) {
    if (fDisc)
        fPlayer->Interrupt([&] { return command(*fDisc); });
}

void TPXDirectShow::DVDSelectAt(int x, int y) {
    TRect source, dest;
    GetVideoRenderRect(source, dest);
    TPoint point{x, y};
    if (!dest.IsEmpty()) {
        if (!dest.Contains(point))
            return;
        // Scales from the drawn area to the source picture. With a left edge of 100, a drawn width
        // of 400 and a source width of 720 from 0, x = 300 gives 200 * 720 / 400 = 360. The
        // product is taken in 64 bits and before the division, so it neither overflows nor loses
        // the fraction early.
        point = {source.Left + int(int64_t(x - dest.Left) * source.Width() / dest.Width()),
                 source.Top + int(int64_t(y - dest.Top) * source.Height() / dest.Height())};
    }
    CommandDisc([&](TDiscNavigator& disc) { return disc.SelectAt(point); });
}

void TPXDirectShow::DVDActivateButton() {
    CommandDisc(&TDiscNavigator::ActivateButton);
}

void TPXDirectShow::DVDPlayAt(int title, int chapter) {
    CommandDisc([&](TDiscNavigator& disc) { return disc.PlayChapter(title, chapter); });
}

void TPXDirectShow::DVDPlayAt(int title, int hours, int minutes, int seconds, int frames) {
    // Each part is taken modulo 256. 1 hour, 2 minutes and 3 seconds give (60 + 2) * 60 + 3 = 3723
    // seconds.
    const int time = (uint8_t(hours) * 60 + uint8_t(minutes)) * 60 + uint8_t(seconds);
    CommandDisc([&](TDiscNavigator& disc) { return disc.PlayTime(title, time, uint8_t(frames)); });
}

void TPXDirectShow::DVDPlayAdvanced(bool playForward, double speed) {
    // Reverse play is a negative rate, which goes straight to the player because the class's own
    // SetRate refuses it.
    if (fDisc && speed > 0)
        fPlayer->SetRate(playForward ? speed : -speed);
}

void TPXDirectShow::DVDShowMenu(TPXDVDMenu menu) {
    CommandDisc([&](TDiscNavigator& disc) { return disc.ShowMenu(menu + 2); });
}

static QByteArray TimeCode(TMediaTime time, TMediaTime frameTime) {
    // The times of cells and pictures are rounded down, so their sum may be slightly before the frame's own
    // time.
    time += MediaMillisecond;
    const TMediaTime second = TimeOfCode(1, 0, frameTime);
    // A frame time of 0 means that it is unknown; the frame field is then 0 instead of a division
    // by zero.
    const int64_t seconds = time / second, frames = frameTime ? time % second / frameTime : 0;
    QByteArrayList fields;
    // 3725 seconds and 12 frames become "01: 02: 05: 12".
    for (int64_t field : {seconds / 3600, seconds / 60 % 60, seconds % 60, frames})
        fields += QByteArray::number(qlonglong(field)).rightJustified(2, '0');
    return fields.join(": ");
}

QByteArray TPXDirectShow::DVDGetProperty(const QByteArray& prop, const QByteArray& subProp) {
    if (!fDisc)
        return {};
    const QByteArray name = prop.toUpper();
    const TDiscTables& tables = fDisc->Tables();
    const TDiscLocation location = fDisc->Location();
    const std::pair<const char*, int> numbers[] = {
        {"NUMOFVOLUMES", tables.Volumes},           {"VOLUME", tables.Volume}, {"SIDE", tables.Side},
        {"NUMOFTITLES", int(tables.Titles.size())}, {"TITLE", location.Title}, {"CHAPTER", location.Chapter}};
    for (const auto& [known, number] : numbers)
        if (name == known)
            return QByteArray::number(number);
    if (name == "DISCID")
        return QByteArray::number(qulonglong(tables.Identifier()), 16).toUpper().rightJustified(16, '0');
    if (name == "NUMOFCHAPTERS" && !subProp.isEmpty()) {
        bool isNumber = false;
        const int given = subProp.toInt(&isNumber);
        // Text that is no number counts as title 1. Title 0 wraps around to the largest size_t,
        // fails the comparison below and so has 0 chapters.
        const size_t title = size_t(isNumber ? given : 1) - 1;
        return QByteArray::number(title < tables.Titles.size() ? tables.Titles[title].Chapters : 0);
    }
    // Position() counts in fTimeFormat, so it is turned back into time first. If that format is
    // frames, the result is the start of the current frame.
    if (name == "TIME")
        return TimeCode(ConvertTimeFormat(Position(), fTimeFormat, tfTime), location.FrameTime);
    return name == "TOTALTITLETIME" ? TimeCode(location.TotalTime, location.FrameTime) : "Invalid Property";
}

}
