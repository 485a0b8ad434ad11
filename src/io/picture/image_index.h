// Names such as "scan.tif::3", which stand for one picture of a file.
#pragma once

#include <optional>

#include <QString>

namespace pixolan {

struct TIndexedFileName {
    QString Name;
    std::optional<int> Index; // none when the name has no such ending
};

// A file that has the whole text as its name wins. An ending that is no number counts as 0, or as a part of a
// URL or of a path in an archive.
TIndexedFileName SplitFileNameAndIndex(const QString& text);

// An address without its user and password, for where names are shown or stored. A file's name stays.
QString WithoutLogin(const QString& name);

}
