// Texts: trimming, shortening, searching, addresses, positions on the earth, identifiers.
#pragma once

#include <optional>

#include <QString>
#include <QUuid>

#include "foundation/definitions/records.h"

namespace pixolan {

class TCanvas;

// Without characters below 32 and without character 127.
QString RemoveControlChars(const QString& text);
// Removes these characters from both ends.
QString TrimChars(const QString& text, const QString& characters);
// The separator stands between the texts only when both have something in them.
QString JoinWithSeparator(const QString& a, const QString& b, const QString& separator);

enum TPXUrlProtocol : uint8_t { pxurlNone, pxurlHttp, pxurlHttps, pxurlFtp };
TPXUrlProtocol GetURLProtocol(const QString& text);

// Which side of a text gives way to "...".
enum TPXShortenSide : uint8_t { pxshEnd, pxshStart };
// Shortened until it is no wider than `maxWidth` pixels in the canvas's font, or next to nothing is left.
QString ShortenTextToWidth(const QString& text, TPXShortenSide side, TCanvas& canvas, int maxWidth);

// What a user types to search by, without regard to case: "text" or "*text*" occurs somewhere, "text*" stands
// at the beginning, "*text" at the end; in double quotes it is the whole text. "*" and nothing find
// everything.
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
// "48° 12' 30.5" N"; empty when there is neither a number nor a reference. Cameras that write no seconds put
// them into the decimals of the minutes.
QString FormatGPSCoordinate(const TPXGPSCoordinate& coordinate);
// Negative in the west and south.
double GPSToDecimalDegrees(const TPXGPSCoordinate& coordinate);
// `refs` has the letter for negative values first: "SN" or "WE".
TPXGPSCoordinate DecimalDegreesToGPS(double value, const QString& refs);

// What the user is told of a picture that can't be opened; with the reason, or at least its name, below.
QString NotLoadedText(const QString& reason = {});

// Identifiers

// `open`, the groups joined by `separator` in lower case, `close`.
QString GUIDToAnsiStr(const QUuid& guid, const QString& open, const QString& separator, const QString& close);
// "{00000000-0000-0000-0000-000000000000}"; nothing for any other text.
std::optional<QUuid> TextToGUID(const QString& text);

}
