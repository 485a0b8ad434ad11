#include "platform/graphics/emoji_fonts.h"

#include <QFont>
#include <QFontDatabase>
#include <QFontInfo>
#include <QGuiApplication>
#include <QThread>

namespace pixolan {

void KeepEmojiInReach() {
    constexpr int reachableFonts = 250; // a text may name a few of its own
    const auto* program = qobject_cast<QGuiApplication*>(QCoreApplication::instance());
    if (!program || program->thread() != QThread::currentThread())
        return;
    const QStringList families = QFontDatabase::families();
    if (families.size() <= reachableFonts)
        return;
    // The first two are what the system itself replaces most letters and symbols with.
    const QStringList replacements{QFontInfo(QFont("Sans Serif")).family(), "DejaVu Sans",
                                   "Noto Color Emoji"};
    for (const QString& family : families)
        if (family != "Serif" && family != "Monospace") // Qt would take the replacement for the font itself
            QFont::insertSubstitutions(family, replacements);
}

}
