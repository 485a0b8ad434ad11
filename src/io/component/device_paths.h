// Names of files on cameras, phones and cards: "WPD:device\storage\folder\file", also with "/".
#pragma once

#include <memory>

#include <QString>

namespace pixolan {

class TMemoryStream;

// True for "WPD:…", and for "\\?\…" without a drive letter, unless a file or folder of that name exists.
bool IsPortableDevicePath(const QString& path);

// The bytes of the file; null when it isn't there or did not arrive whole. "WPD:" may be left out.
std::unique_ptr<TMemoryStream> LoadPortableDeviceFile(const QString& path);

// Who reaches the devices says so when the library starts. Until then no file is found.
using TDeviceFileLoader = std::unique_ptr<TMemoryStream> (*)(const QString& path);
void SetDeviceFileLoader(TDeviceFileLoader loader);

}
