#include "io/component/fetching.h"

#include "foundation/pxsettings.h"
#include "platform/engines/download.h"
#include "platform/files/streams.h"
#include "platform/memory.h"

namespace pixolan {

std::optional<TFetchedFile> FetchFile(const QString& url,
                                      const std::function<bool(int percent)>& tellProgress) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    TMemoryStream file;
    const std::optional<QString> extension = DownloadURLToStream(url, file,
                                                                 {.ProxyAddress = settings.ProxyAddress(),
                                                                  .ProxyUser = settings.ProxyUser(),
                                                                  .ProxyPassword = settings.ProxyPassword(),
                                                                  .LargestReply = AvailableMemory() / 2,
                                                                  .TellProgress = tellProgress});
    if (!extension)
        return std::nullopt;
    return TFetchedFile{file.Bytes(), *extension};
}

}
