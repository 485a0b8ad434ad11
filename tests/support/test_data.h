// Where the tests' pictures and other files lie.
#pragma once

#include <QString>

// The full path of a file below tests/data/.
QString TestData(const QString& name);
