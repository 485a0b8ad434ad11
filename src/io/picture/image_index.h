// Names such as "scan.tif::3", which stand for one picture of a file.
#pragma once

#include <optional>

#include <QString>

namespace pixolan {

class TIOParams;

struct TIndexedFileName {
    QString Name;
    std::optional<int> Index; // empty when the name has no such ending
};

// Splits the text, unless a file has all of it as its name. An ending that isn't a number counts as 0, or
// stays part of a URL or of a path into an archive.
TIndexedFileName SplitFileNameAndIndex(const QString& text);

// Reads the parameters of the picture without its pixels. `params` say how to read, and keep values that the
// file doesn't give. Returns false when this fails, and for films.
bool ReadParamsOfPicture(const QString& name, TIOParams& params);

// Returns an address without its user and password, for showing or storing it. File names are returned
// unchanged.
QString WithoutLogin(const QString& name);

}
