// Names of files on cameras, phones and cards: "WPD:device\storage\folder\file", also with "/".
#pragma once

#include <memory>

#include <QString>

namespace pixolan {

class TMemoryStream;

// Whether the path begins with "WPD:", or with "\\?\…" and no drive letter, and isn't the name of an existing
// file or folder
bool IsPortableDevicePath(const QString& path);

// Reads a file from a device. Returns null when the file doesn't exist or didn't arrive completely. "WPD:"
// may be left out.
std::unique_ptr<TMemoryStream> LoadPortableDeviceFile(const QString& path);

// Set at the start of the library by the code that can reach devices. Until then no file is found.
using TDeviceFileLoader = std::unique_ptr<TMemoryStream> (*)(const QString& path);
void SetDeviceFileLoader(TDeviceFileLoader loader);

}
