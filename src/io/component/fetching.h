// Downloading pictures
#pragma once

#include <functional>
#include <optional>

#include <QByteArray>
#include <QString>

namespace pixolan {

struct TFetchedFile {
    QByteArray Bytes;
    QString Extension; // as given by the server, without a dot; may be empty
};

// Downloads a file through the proxy of the settings. Returns nothing when the download failed, was stopped
// by `tellProgress`, or would leave no memory for the picture.
std::optional<TFetchedFile> FetchFile(const QString& url,
                                      const std::function<bool(int percent)>& tellProgress);

}
