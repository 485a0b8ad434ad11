/*
 * Downloads a file into memory with the proxy settings of the library and returns its bytes with
 * the extension that the server gave. A failure leaves a reason behind, unless the caller stopped
 * the download.
 */
#include "io/component/fetching.h"

#include <new>

#include "codecs/failure_reasons.h"
#include "foundation/pxsettings.h"
#include "io/picture/image_index.h"
#include "platform/engines/download.h"
#include "platform/files/streams.h"
#include "platform/memory.h"

namespace pixolan {

std::optional<TFetchedFile> FetchFile(const QString& url,
                                      const std::function<bool(int percent)>& tellProgress) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    TMemoryStream file;
    std::optional<QString> extension;
    bool goesOn = true;
    // Keeps the last answer, so that a stop by the caller can be told from a failure below.
    const auto report = [&](int percent) { return goesOn = !tellProgress || tellProgress(percent); };
    try {
        extension = DownloadURLToStream(url, file,
                                        {.ProxyAddress = settings.ProxyAddress(),
                                         .ProxyUser = settings.ProxyUser(),
                                         .ProxyPassword = settings.ProxyPassword(),
                                         .LargestReply = AvailableMemory() / 2,
                                         .TellProgress = report});
    } catch (const std::bad_alloc&) {
        // Some servers never stop sending.
    }
    // An empty extension is still a success; the test is whether the optional holds a value.
    if (extension)
        return TFetchedFile{file.Bytes(), *extension};
    // The reason shows the URL without user name and password.
    if (goesOn)
        ReportFailureReason(QStringLiteral("%1 can't be downloaded").arg(WithoutLogin(url)));
    return std::nullopt;
}

}
