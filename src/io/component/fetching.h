// Pictures from the network.
#pragma once

#include <functional>
#include <optional>

#include <QByteArray>
#include <QString>

namespace pixolan {

struct TFetchedFile {
    QByteArray Bytes;
    QString Extension; // as the server names it, without a dot; may be empty
};

// By way of the settings' proxy. Nothing when the download failed, was stopped by `tellProgress`, or is more
// than the memory can hold beside its picture.
std::optional<TFetchedFile> FetchFile(const QString& url,
                                      const std::function<bool(int percent)>& tellProgress);

}
