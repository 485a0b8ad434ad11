// Fetching files from the network.
#pragma once

#include <functional>
#include <optional>

#include <QString>

#include "platform/engines/engine.h"

namespace pixolan {

class TStream;

struct TDownloadOptions {
    QString ProxyAddress; // empty: none
    QString ProxyUser;
    QString ProxyPassword;
    // Percent, 0 while the size isn't known. False stops the download.
    std::function<bool(int percent)> TellProgress;
};

class IDownloadEngine : public IEngine {
public:
    static constexpr TEngineName cName{"download", "libcurl4"};

    virtual std::optional<QString> Download(const QString& url, TStream& destination,
                                            const TDownloadOptions& options) = 0;
};

// Writes what an http, https or ftp address has to give to `destination`. Certificates are verified, and a
// redirection leads to no other kind of address. The result is the file extension that belongs to it, letters
// and digits without a dot, empty when the server doesn't say; nothing when the download failed or was
// stopped. Raises EEngineMissing.
inline std::optional<QString> DownloadURLToStream(const QString& url, TStream& destination,
                                                  const TDownloadOptions& options) {
    return Engine<IDownloadEngine>().Download(url, destination, options);
}

}
