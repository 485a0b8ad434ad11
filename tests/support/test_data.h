// Locates the tests' pictures and other files.
#pragma once

#include <QString>

// Returns the full path of a file below tests/data/.
QString TestData(const QString& name);
