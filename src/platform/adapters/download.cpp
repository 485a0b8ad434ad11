// libcurl has no assertions.
#include "platform/engines/download.h"

#include <exception>
#include <memory>

#include <QUrl>

#include <curl/curl.h>

#include "platform/files/streams.h"

namespace pixolan {

namespace {

constexpr int MaxExtensionLength = 8;

struct TTransfer {
    TStream& Destination;
    const TDownloadOptions& Options;
    int64_t Received = 0;
    std::exception_ptr Error;
};

// No exception may pass through the library's C code, so it is kept and raised afterwards.
size_t Receive(char* data, size_t, size_t count, void* transfer) {
    auto& state = *static_cast<TTransfer*>(transfer);
    if (int64_t(count) > state.Options.LargestReply - state.Received)
        return 0;
    try {
        state.Destination.WriteBuffer(data, int64_t(count));
    } catch (...) {
        state.Error = std::current_exception();
        return 0;
    }
    state.Received += int64_t(count);
    return count;
}

int ReportProgress(void* transfer, curl_off_t total, curl_off_t received, curl_off_t, curl_off_t) {
    auto& state = *static_cast<TTransfer*>(transfer);
    try {
        int percent = total > 0 ? int(received * 100 / total) : 0;
        return !state.Options.TellProgress || state.Options.TellProgress(percent) ? 0 : 1;
    } catch (...) {
        state.Error = std::current_exception();
        return 1;
    }
}

// "image/svg+xml; charset=..." gives "svg". Only letters and digits of the server's text are used.
QString ExtensionOfReply(CURL* request, const QString& url) {
    const char* contentType = nullptr;
    curl_easy_getinfo(request, CURLINFO_CONTENT_TYPE, &contentType);
    QString source =
        contentType ? QString::fromLatin1(contentType).section('/', 1).section(';', 0, 0).section('+', 0, 0)
                    : QUrl(url).path().section('/', -1).section('.', 1).section('.', -1);
    QString extension;
    for (QChar c : source.toLower())
        if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'))
            extension += c;
    return extension.left(MaxExtensionLength);
}

class TCurlEngine final : public IDownloadEngine {
public:
    QString Version() const override {
        return QString::fromLatin1(curl_version_info(CURLVERSION_NOW)->version);
    }
    std::optional<QString> Download(const QString& url, TStream& destination,
                                    const TDownloadOptions& options) override;

private:
    const bool fReady = curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
};

std::optional<QString> TCurlEngine::Download(const QString& url, TStream& destination,
                                             const TDownloadOptions& options) {
    std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> request(fReady ? curl_easy_init() : nullptr,
                                                                curl_easy_cleanup);
    if (!request)
        return std::nullopt;

    TTransfer transfer{destination, options};
    auto set = [&](CURLoption option, auto value) { curl_easy_setopt(request.get(), option, value); };
    const QByteArray address = QUrl(url).toEncoded();
    set(CURLOPT_URL, address.constData());
    set(CURLOPT_PROTOCOLS_STR, "http,https,ftp");
    set(CURLOPT_REDIR_PROTOCOLS_STR, address.startsWith("https:") ? "https" : "http,https");
    set(CURLOPT_FOLLOWLOCATION, 1L);
    // Limits the announced length. `Receive` counts the bytes when none was announced.
    set(CURLOPT_MAXFILESIZE_LARGE, curl_off_t(options.LargestReply));
    // The text of an error page must not be taken for a picture.
    set(CURLOPT_FAILONERROR, 1L);
    set(CURLOPT_MAXREDIRS, 10L);
    set(CURLOPT_CONNECTTIMEOUT, 30L);
    // Gives up when the server sends less than a byte per second for a minute.
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, 60L);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_USERAGENT, "Mozilla/4.*");
    set(CURLOPT_WRITEFUNCTION, &Receive);
    set(CURLOPT_WRITEDATA, &transfer);
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFOFUNCTION, &ReportProgress);
    set(CURLOPT_XFERINFODATA, &transfer);
    // Passwords are only sent to servers that ask for them, in the safest form that the server supports.
    set(CURLOPT_HTTPAUTH, CURLAUTH_ANY);
    set(CURLOPT_PROXYAUTH, CURLAUTH_ANY);
    const QByteArray proxy = options.ProxyAddress.toUtf8();
    const QByteArray user = options.ProxyUser.toUtf8();
    const QByteArray password = options.ProxyPassword.toUtf8();
    if (!proxy.isEmpty())
        set(CURLOPT_PROXY, proxy.constData());
    if (!proxy.isEmpty() && !user.isEmpty()) {
        set(CURLOPT_PROXYUSERNAME, user.constData());
        set(CURLOPT_PROXYPASSWORD, password.constData());
    }

    CURLcode result = curl_easy_perform(request.get());
    if (transfer.Error)
        std::rethrow_exception(transfer.Error);
    if (result != CURLE_OK || transfer.Received == 0)
        return std::nullopt;
    return ExtensionOfReply(request.get(), url);
}

}

}

PIXOLAN_ENGINE(pixolan::TCurlEngine)
