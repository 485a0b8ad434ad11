// What a folder holds.
#pragma once

#include <QFileInfoList>

#include "platform/set.h"

namespace pixolan {

enum TPXDirItem : uint8_t {
    pxdiFiles,
    pxdiFolders,
    pxdiHidden // without it neither names with a leading dot nor pipes, sockets, devices and dangling links
               // are listed
};
using TPXDirItems = TSet<TPXDirItem, uint8_t>;

// The entries of a folder that match a path mask such as "/home/me/*.jpg", sorted by name without regard to
// case. Links count as what they point to.
QFileInfoList GetDirContent(const QString& pathMask, TPXDirItems wanted);

// The full name of the first of them; empty when there is none.
QString FindFirstMatchingFile(const QString& pathMask, TPXDirItems wanted = {pxdiFiles});

// Masks know "*" and "?" only and match any case; "*.*" takes every name.
bool FileNameMatchesMask(const QString& name, const QString& mask);

}
