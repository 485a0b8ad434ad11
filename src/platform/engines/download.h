// Fetching files from the network.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include <QString>

#include "platform/engines/engine.h"

namespace pixolan {

class TStream;

struct TDownloadOptions {
    QString ProxyAddress; // empty: that of the variable http_proxy and its kind, if any
    QString ProxyUser;    // empty: the proxy asks for no login
    QString ProxyPassword;
    int64_t LargestReply = INT64_MAX; // bytes
    // Percent, 0 while the size isn't known. False stops the download.
    std::function<bool(int percent)> TellProgress;
};

class IDownloadEngine : public IEngine {
public:
    static constexpr TEngineName cName{"download", "libcurl4-openssl-dev"};

    virtual std::optional<QString> Download(const QString& url, TStream& destination,
                                            const TDownloadOptions& options) = 0;
};

// Writes what an http, https or ftp address has to give to `destination`. Certificates are verified, and a
// redirection leads to no other kind of address, and never from a safe connection to an open one. The result
// is the file extension that belongs to it, letters and digits without a dot, empty when the server doesn't
// say; nothing when the download failed, was stopped or is too long. Raises EEngineMissing.
inline std::optional<QString> DownloadURLToStream(const QString& url, TStream& destination,
                                                  const TDownloadOptions& options) {
    return Engine<IDownloadEngine>().Download(url, destination, options);
}

}
