// Names such as "scan.tif::3", which stand for one picture of a file.
#pragma once

#include <optional>

#include <QString>

namespace pixolan {

struct TIndexedFileName {
    QString Name;
    std::optional<int> Index; // empty when the name has no such ending
};

// Splits the text, unless a file has all of it as its name. An ending that isn't a number counts as 0, or
// stays part of a URL or of a path into an archive.
TIndexedFileName SplitFileNameAndIndex(const QString& text);

// Returns an address without its user and password, for showing or storing it. File names are returned
// unchanged.
QString WithoutLogin(const QString& name);

}
