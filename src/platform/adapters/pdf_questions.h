// How the program (pdf_display.cpp) asks the process that reads (pdf_reader.cpp). A question begins with its
// kind and the page.
#pragma once

#include <QByteArray>
#include <QDataStream>
#include <QIODevice>

namespace pixolan {

enum class TQuestion : uint8_t { Open, PageSize, Render, Text, LettersBefore };
enum class TOpened : uint8_t { Well, WrongPassword, Damaged };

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

}
