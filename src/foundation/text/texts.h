// Texts: trimming, shortening, searching, addresses, positions on the earth, identifiers.
#pragma once

#include <optional>

#include <QString>
#include <QStringList>
#include <QUuid>

#include "foundation/definitions/records.h"

namespace pixolan {

class TCanvas;

// Removes the characters below 32 and character 127.
QString RemoveControlChars(const QString& text);
// Removes the given characters from both ends.
QString TrimChars(const QString& text, const QString& characters);
// Adds the separator only when neither text is empty.
QString JoinWithSeparator(const QString& a, const QString& b, const QString& separator);
// Returns the first lines for a message that has to fit the screen, and dots for the others.
QString JoinFirstLines(const QStringList& lines);

enum TPXUrlProtocol : uint8_t { pxurlNone, pxurlHttp, pxurlHttps, pxurlFtp };
TPXUrlProtocol GetURLProtocol(const QString& text);

// The side of a text that "..." replaces.
enum TPXShortenSide : uint8_t { pxshEnd, pxshStart };
// Shortens a text until it is no wider than `maxWidth` pixels in the canvas's font, or next to nothing is
// left.
QString ShortenTextToWidth(const QString& text, TPXShortenSide side, TCanvas& canvas, int maxWidth);

// A search text as the user types it, compared without regard to case: "text" and "*text*" match anywhere,
// "text*" at the beginning, "*text" at the end, and a text in double quotes must be the whole text. "*" and
// an empty text match everything.
class TPXSearchFilter {
public:
    explicit TPXSearchFilter(const QString& text);
    bool Matches(const QString& text) const;

private:
    enum TMode : uint8_t { Contains, StartsWith, EndsWith, Equals };
    QString fPattern;
    TMode fMode = Contains;
};

// Positions on the earth

struct TPXGPSCoordinate {
    double Degrees = 0;
    double Minutes = 0;
    double Seconds = 0;
    QString Ref; // N, S, E or W
};
// Returns a text such as "48° 12' 30.5" N", or an empty one without degrees and reference. Decimals of the
// minutes are shown as seconds, as some cameras store no seconds.
QString FormatGPSCoordinate(const TPXGPSCoordinate& coordinate);
// Returns a negative value in the west and south.
double GPSToDecimalDegrees(const TPXGPSCoordinate& coordinate);
// `refs` has the letter for negative values first: "SN" or "WE".
TPXGPSCoordinate DecimalDegreesToGPS(double value, const QString& refs);

// Returns the message for a picture that can't be opened, with the reason, or at least the picture's name,
// below it.
QString NotLoadedText(const QString& reason = {});

// Identifiers

// Returns `open`, the groups joined by `separator` in lower case, and `close`.
QString GUIDToAnsiStr(const QUuid& guid, const QString& open, const QString& separator, const QString& close);
// Understands only "{00000000-0000-0000-0000-000000000000}", and returns nothing for any other text.
std::optional<QUuid> TextToGUID(const QString& text);

}
