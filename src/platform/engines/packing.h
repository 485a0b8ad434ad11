// The format of questions and answers between a program and the process that reads for it.
#pragma once

#include <cstring>

#include <QByteArray>
#include <QDataStream>
#include <QIODevice>

#include "platform/errors.h"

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

// Copies a record as it lies in memory.
template <typename T>
QByteArray BytesOf(const T& value) {
    return QByteArray(reinterpret_cast<const char*>(&value), sizeof value);
}

template <typename T>
T ValueIn(const QByteArray& bytes) {
    T value;
    if (bytes.size() < qsizetype(sizeof value))
        throw EPlatformError(QStringLiteral("The data can't be decoded"));
    std::memcpy(&value, bytes.constData(), sizeof value);
    return value;
}

}
