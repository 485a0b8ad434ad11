#include "platform/graphics/font_joints.h"

#include <utility>
#include <vector>

#include <QFontDatabase>
#include <QGuiApplication>
#include <QRawFont>
#include <QRegularExpression>
#include <QThread>
#include <QtEndian>

namespace pixolan {

namespace {

// A table of an OpenType font. What lies outside reads as 0.
class TFontTable {
public:
    explicit TFontTable(QByteArray bytes) : fBytes(std::move(bytes)) {}

    const QByteArray& Bytes() const { return fBytes; }
    int Short(int64_t at) const { return Has(at, 2) ? qFromBigEndian<quint16>(fBytes.constData() + at) : 0; }
    int64_t Long(int64_t at) const {
        return Has(at, 4) ? qFromBigEndian<quint32>(fBytes.constData() + at) : 0;
    }
    void SetShort(int64_t at, quint16 value) {
        if (Has(at, 2))
            qToBigEndian(value, fBytes.data() + at);
    }

private:
    bool Has(int64_t at, int length) const { return at >= 0 && at + length <= fBytes.size(); }

    QByteArray fBytes;
};

// Takes the points of the outlines out of `count` joints of a table. `list` has the place of a joint in each
// `step` bytes. A joint in format 2 is one in format 1 with the number of a point behind it. Returns whether
// there were any.
bool MendJoints(TFontTable& positions, int64_t table, int64_t list, int64_t count, int step = 2) {
    bool isMended = false;
    for (int64_t i = 0; i < count; ++i)
        if (const int joint = positions.Short(list + step * i);
            joint > 0 && positions.Short(table + joint) == 2) {
            positions.SetShort(table + joint, 1);
            isMended = true;
        }
    return isMended;
}

// Each letter has a joint for each of the `classes` of accents.
bool MendAccents(TFontTable& positions, int64_t table) {
    const int64_t classes = positions.Short(table + 6);
    const int64_t accents = table + positions.Short(table + 8), letters = table + positions.Short(table + 10);
    const bool isMended = MendJoints(positions, accents, accents + 4, positions.Short(accents), 4);
    return MendJoints(positions, letters, letters + 2, classes * positions.Short(letters)) || isMended;
}

bool MendJoints(TFontTable& positions) {
    constexpr int Joints = 3, Accents = 4, Far = 9; // kinds of lookups; the last leads to a table of any kind
    bool isMended = false;
    const int64_t lookups = positions.Short(8);
    for (int i = 0; i < positions.Short(lookups); ++i) {
        const int64_t lookup = lookups + positions.Short(lookups + 2 + 2 * i);
        for (int j = 0; j < positions.Short(lookup + 4); ++j) {
            int64_t table = lookup + positions.Short(lookup + 6 + 2 * j);
            int kind = positions.Short(lookup);
            if (kind == Far) {
                kind = positions.Short(table + 2);
                table += positions.Long(table + 4);
            }
            if (kind == Joints)
                isMended |= MendJoints(positions, table, table + 6, 2 * positions.Short(table + 4));
            if (kind == Accents)
                isMended |= MendAccents(positions, table);
        }
    }
    return isMended;
}

// Returns a font file with the tables of `font`.
QByteArray FileOf(const QRawFont& font, const QByteArray& positions) {
    constexpr int HeaderSize = 12, EntrySize = 16;
    constexpr quint32 TrueType = 0x00010000;
    QByteArray directory, tables;
    std::vector<std::pair<const char*, QByteArray>> parts;
    for (const char* const tag : {"GDEF", "GPOS", "GSUB", "OS/2", "cmap", "cvt ", "fpgm", "gasp", "glyf",
                                  "head", "hhea", "hmtx", "loca", "maxp", "name", "post", "prep"})
        if (QByteArray bytes = tag == QByteArrayView("GPOS") ? positions : font.fontTable(tag);
            !bytes.isEmpty())
            parts.emplace_back(tag, std::move(bytes));
    const auto append = [](QByteArray& bytes, auto number) {
        const auto bigEndian = qToBigEndian(number);
        bytes.append(reinterpret_cast<const char*>(&bigEndian), sizeof bigEndian);
    };
    append(directory, TrueType);
    append(directory, quint16(parts.size()));
    append(directory, quint16(0)); // three numbers that help to search the directory
    append(directory, quint16(0));
    append(directory, quint16(0));
    const qsizetype start = HeaderSize + EntrySize * qsizetype(parts.size());
    for (const auto& [tag, bytes] : parts) {
        directory.append(tag, 4);
        append(directory, quint32(0)); // the checksum, which nobody checks
        append(directory, quint32(start + tables.size()));
        append(directory, quint32(bytes.size()));
        tables += bytes;
        tables.append((4 - tables.size() % 4) % 4, '\0');
    }
    return directory + tables;
}

}

void MendFontJoints() {
    const auto* program = qobject_cast<QGuiApplication*>(QCoreApplication::instance());
    if (!program || program->thread() != QThread::currentThread())
        return;
    static bool isDone = false; // set first, as texts are laid out again when fonts change
    if (std::exchange(isDone, true))
        return;
    for (const QString& family : QFontDatabase::families().filter(QRegularExpression("Nasta|DejaVu")))
        for (const QString& style : QFontDatabase::styles(family)) {
            const QRawFont font = QRawFont::fromFont(QFontDatabase::font(family, style, 12));
            TFontTable positions(font.fontTable("GPOS"));
            if (!font.fontTable("glyf").isEmpty() && MendJoints(positions))
                QFontDatabase::addApplicationFontFromData(FileOf(font, positions.Bytes()));
        }
}

}
