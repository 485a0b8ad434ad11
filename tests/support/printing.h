// Makes a failed comparison of Qt texts print them as text.
#pragma once

#include <ostream>

#include <QString>
#include <QStringList>

inline void PrintTo(const QString& text, std::ostream* out) {
    *out << '"' << text.toStdString() << '"';
}

inline void PrintTo(const QByteArray& bytes, std::ostream* out) {
    *out << '"' << bytes.toPercentEncoding(" !#$&'()*+,/:;=?@[]{}").toStdString() << '"';
}

inline void PrintTo(const QStringList& list, std::ostream* out) {
    PrintTo(list.join("\", \""), out);
}
