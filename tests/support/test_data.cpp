/*
 * Puts the data folder, a string literal set by a macro, before a name.
 */
#include "support/test_data.h"

QString TestData(const QString& name) {
    return QStringLiteral(PIXOLAN_TEST_DATA "/") + name;
}
