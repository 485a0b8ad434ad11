// How a program and the process that reads for it write their questions and answers.
#pragma once

#include <QByteArray>
#include <QDataStream>
#include <QIODevice>

namespace pixolan {

template <typename... Values>
QByteArray Pack(const Values&... values) {
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    (stream << ... << values);
    return bytes;
}

template <typename T>
T Unpack(QDataStream& stream) {
    T value{};
    stream >> value;
    return value;
}

template <typename T>
T Unpack(const QByteArray& bytes) {
    QDataStream stream(bytes);
    return Unpack<T>(stream);
}

}
