// The user's folders, and files as the desktop knows them.
#pragma once

#include <QString>

namespace pixolan {

// The folder of a token such as "PXF_MYPICTURES_FOLDER", in any case; any other text comes back as it is.
QString ResolveFolderToken(const QString& folder);
// With a delimiter at the end; empty when the system has none.
QString GetMyDocumentsFolderPath();
QString GetMyPicturesFolderPath();
QString GetDesktopFolderPath();

// "PNG image". Files of an unknown type are named by their extension with `useDefault`, as in "XYZ File".
QString GetShellFileTypeName(const QString& fileName, bool useDefault);
// The name of a file or folder for people: bytes that are no characters show as U+FFFD.
QString GetShellDisplayName(const QString& fileName);
QString GetThisPCDisplayName();

enum TShellExecuteVerb : uint8_t { sevDefault, sevEdit, sevExplore, sevOpen, sevPrint, sevProperties };
// Opens the file in the program that the desktop has for it; `sevExplore` shows its folder. Printing
// and properties open the library's own dialogs (own_verbs.h). Raises EPXException when it fails.
void ShellExecuteFile(const QString& fileName, TShellExecuteVerb verb);

// Marks the file as read now; it doesn't matter when that fails.
void TouchFileAccessTime(const QString& fileName);

}
