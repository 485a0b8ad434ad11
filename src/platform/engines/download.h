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
    QString ProxyAddress; // empty: the one of the environment, such as http_proxy
    QString ProxyUser;    // empty: the proxy asks for no login
    QString ProxyPassword;
    int64_t LargestReply = INT64_MAX; // bytes
    // `percent` is 0 while the size isn't known. Returns false to stop the download.
    std::function<bool(int percent)> TellProgress;
};

class IDownloadEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"download", "libcurl4-openssl-dev"};

    virtual std::optional<QString> Download(const QString& url, TStream& destination,
                                            const TDownloadOptions& options) = 0;
};

// Writes the content of an http, https or ftp address to `destination`. Certificates are verified.
// Redirections only lead to http and https, and never from https to http.
//
// Returns the file extension of the content in letters and digits, without a dot; it is empty when the server
// doesn't tell the type. Returns nothing when the download failed, was stopped or is too long. Raises
// EEngineMissing.
inline std::optional<QString> DownloadURLToStream(const QString& url, TStream& destination,
                                                  const TDownloadOptions& options) {
    return Engine<IDownloadEngine>().Download(url, destination, options);
}

}
