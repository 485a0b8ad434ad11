#include "foundation/text/texts.h"

#include <cmath>

#include "foundation/pxwords.h"
#include "foundation/text/numbers.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

QString RemoveControlChars(const QString& text) {
    QString result;
    for (QChar character : text)
        if (character >= ' ' && character != QChar(127))
            result += character;
    return result;
}

QString TrimChars(const QString& text, const QString& characters) {
    qsizetype first = 0, end = text.size();
    while (first < end && characters.contains(text[first]))
        ++first;
    while (end > first && characters.contains(text[end - 1]))
        --end;
    return text.mid(first, end - first);
}

QString JoinWithSeparator(const QString& a, const QString& b, const QString& separator) {
    return a.isEmpty() || b.isEmpty() ? a + b : a + separator + b;
}

QString JoinFirstLines(const QStringList& lines) {
    constexpr int most = 10; // each may take two lines on the screen
    return lines.mid(0, most).join('\n') + (lines.size() > most ? "\n..." : "");
}

TPXUrlProtocol GetURLProtocol(const QString& text) {
    if (text.startsWith("http://", Qt::CaseInsensitive))
        return pxurlHttp;
    if (text.startsWith("https://", Qt::CaseInsensitive))
        return pxurlHttps;
    return text.startsWith("ftp://", Qt::CaseInsensitive) ? pxurlFtp : pxurlNone;
}

QString ShortenTextToWidth(const QString& text, TPXShortenSide side, TCanvas& canvas, int maxWidth) {
    if (text.size() < 2 || canvas.TextWidth(text) <= maxWidth)
        return text;
    // Both halves of a character outside the basic plane are kept or dropped together.
    auto shortened = [&](qsizetype kept) {
        if (side == pxshEnd)
            return text.left(text[kept - 1].isHighSurrogate() ? kept - 1 : kept).trimmed() + "...";
        qsizetype from = text.size() - kept;
        return "..." + text.mid(text[from].isLowSurrogate() ? from + 1 : from).trimmed();
    };
    qsizetype fits = 1, tooLong = text.size();
    while (tooLong - fits > 1) {
        qsizetype middle = (fits + tooLong) / 2;
        (canvas.TextWidth(shortened(middle)) <= maxWidth ? fits : tooLong) = middle;
    }
    return shortened(fits);
}

TPXSearchFilter::TPXSearchFilter(const QString& text) : fPattern(text.toUpper()) {
    if (fPattern.size() < 2) {
        fPattern.remove('*');
        return;
    }
    bool starts = fPattern.startsWith('*'), ends = fPattern.endsWith('*');
    if (fPattern.startsWith('"') && fPattern.endsWith('"')) {
        fMode = Equals;
        fPattern = fPattern.mid(1).chopped(1);
        return;
    }
    fMode = starts == ends ? Contains : ends ? StartsWith : EndsWith;
    fPattern = fPattern.mid(starts).chopped(ends);
}

bool TPXSearchFilter::Matches(const QString& text) const {
    if (fPattern.isEmpty())
        return true;
    QString upper = text.toUpper();
    switch (fMode) {
    case Contains:
        return upper.contains(fPattern);
    case StartsWith:
        return upper.startsWith(fPattern);
    case EndsWith:
        return upper.endsWith(fPattern);
    case Equals:
        return upper == fPattern;
    }
    return true;
}

// Splits seconds of arc into degrees, minutes and seconds. Anything below 1e-7 seconds, some micrometres on
// the ground, is noise of the calculation.
static TPXGPSCoordinate SplitSeconds(double total, const QString& ref) {
    total = std::nearbyint(total * 1e7) / 1e7;
    double degrees = std::floor(total / 3600);
    double minutes = std::floor((total - degrees * 3600) / 60);
    double seconds = std::nearbyint((total - degrees * 3600 - minutes * 60) * 1e7) / 1e7;
    return {degrees, minutes, seconds, ref};
}

QString FormatGPSCoordinate(const TPXGPSCoordinate& coordinate) {
    QString ref = TrimChars(coordinate.Ref, QString(QChar(0)) + ' ').toUpper();
    if (coordinate.Degrees == 0 && ref.isEmpty())
        return {};
    TPXGPSCoordinate shown = coordinate;
    if (std::trunc(shown.Degrees) != shown.Degrees || std::trunc(shown.Minutes) != shown.Minutes)
        shown = SplitSeconds(shown.Degrees * 3600 + shown.Minutes * 60 + shown.Seconds, ref);
    return QString("%1° %2' %3\" %4")
        .arg(shown.Degrees, 0, 'f', 0)
        .arg(shown.Minutes, 0, 'f', 0)
        .arg(FormatFloatPlaces(shown.Seconds, 2, true), ref);
}

double GPSToDecimalDegrees(const TPXGPSCoordinate& coordinate) {
    double value = coordinate.Degrees + coordinate.Minutes / 60 + coordinate.Seconds / 3600;
    return coordinate.Ref == "W" || coordinate.Ref == "S" ? -value : value;
}

TPXGPSCoordinate DecimalDegreesToGPS(double value, const QString& refs) {
    return SplitSeconds(std::abs(value) * 3600, refs.mid(value < 0 ? 0 : 1, 1));
}

QString NotLoadedText(const QString& reason) {
    const QString text = LookupMsgWord(PXMsg_TheImageCouldNotBeLoaded);
    return reason.isEmpty() ? text : text + QLatin1String("\n\n") + reason;
}

QString GUIDToAnsiStr(const QUuid& guid, const QString& open, const QString& separator,
                      const QString& close) {
    return open + guid.toString(QUuid::WithoutBraces).replace("-", separator) + close;
}

std::optional<QUuid> TextToGUID(const QString& text) {
    QUuid guid = QUuid::fromString(text);
    return guid.toString() == text.toLower() ? std::optional(guid) : std::nullopt;
}

}
