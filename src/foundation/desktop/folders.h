// The user's folders, and files as the desktop knows them.
#pragma once

#include <QString>

namespace pixolan {

// Returns the folder that a token such as "PXF_MYPICTURES_FOLDER" stands for, without regard to case. Any
// other text is returned unchanged.
QString ResolveFolderToken(const QString& folder);
// These end in a delimiter.
QString GetMyDocumentsFolderPath();
QString GetMyPicturesFolderPath();
QString GetDesktopFolderPath();

// Returns a description such as "PNG image". With `useDefault`, unknown types are described by their
// extension, as in "XYZ File".
QString GetShellFileTypeName(const QString& fileName, bool useDefault);
// Returns the name of a file or folder for display: invalid bytes are shown as U+FFFD.
QString GetShellDisplayName(const QString& fileName);
QString GetThisPCDisplayName();

enum TShellExecuteVerb : uint8_t { sevDefault, sevEdit, sevExplore, sevOpen, sevPrint, sevProperties };
// Opens the file in the program that the desktop has for it; `sevExplore` shows its folder. Printing
// and properties open the library's own dialogs (own_verbs.h). Raises EPXException when it fails.
void ShellExecuteFile(const QString& fileName, TShellExecuteVerb verb);

// Marks the file as read now and ignores errors.
void TouchFileAccessTime(const QString& fileName);

}
