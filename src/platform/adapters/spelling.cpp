// Hunspell has no assertions.
#include <QFile>
#include <QStringDecoder>
#include <QStringEncoder>

#include <hunspell.hxx>

#include "platform/engines/spelling_engine.h"

namespace pixolan {

namespace {

// Each dictionary has an encoding of its own.
class THunspellDictionary final : public IDictionary {
public:
    THunspellDictionary(const QString& affixFile, const QString& wordFile)
        : fWords(QFile::encodeName(affixFile).constData(), QFile::encodeName(wordFile).constData()),
          fEncoder(fWords.get_dict_encoding().c_str()), fDecoder(fWords.get_dict_encoding().c_str()) {}

    // If Qt doesn't know the dictionary's encoding, every word counts as known, so that correct
    // text isn't reported as misspelt. Suggestions then gives an empty list.
    bool Knows(const QString& word) override { return !fEncoder.isValid() || fWords.spell(Encoded(word)); }

    QStringList Suggestions(const QString& word) override {
        QStringList suggestions;
        if (fEncoder.isValid())
            for (const std::string& suggestion : fWords.suggest(Encoded(word)))
                suggestions << fDecoder.decode(QByteArrayView(suggestion));
        return suggestions;
    }

private:
    // Hunspell compares bytes in the dictionary's encoding, so words are converted on the way in,
    // and suggestions are converted back by fDecoder.
    std::string Encoded(const QString& word) { return QByteArray(fEncoder.encode(word)).toStdString(); }

    // Must stay before the two converters: members are initialised in the order of their
    // declaration, and both ask the loaded dictionary for its encoding.
    Hunspell fWords;
    QStringEncoder fEncoder;
    QStringDecoder fDecoder;
};

class THunspellEngine final : public ISpellingEngine {
public:
    QString Version() const override { return QStringLiteral("1.7"); } // the library doesn't tell more

    std::unique_ptr<IDictionary> Open(const QString& affixFile, const QString& wordFile) override {
        return std::make_unique<THunspellDictionary>(affixFile, wordFile);
    }
};

}

}

PIXOLAN_ENGINE(pixolan::THunspellEngine)
