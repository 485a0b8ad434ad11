// The diagnostic log of all TWAIN runs of the program. Callable from any thread.
#pragma once

#include <QString>

namespace pixolan {

// Begins a new log in the file; an empty name ends logging. Raises EFileError when the file can't be made.
void SetTwainLogFile(const QString& fileName);
QString TwainLogFile();
bool IsTwainLogOn();

// Writes "date time : tag : text". The line is not buffered in the program, as drivers may crash it.
void TwainLogWrite(const char* tag, const QString& text);
// Writes "Ok" or "FAILED!", and returns `ok`.
bool TwainLogResult(const char* tag, bool ok);

}
