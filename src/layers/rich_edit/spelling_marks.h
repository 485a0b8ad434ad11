// Marks words that aren't in the dictionary of the user's language with wavy lines. These aren't part of the
// document.
#pragma once

#include <memory>

#include <QSyntaxHighlighter>

#include "platform/engines/spelling_engine.h"

namespace pixolan {

class TPXSpellingMarks : public QSyntaxHighlighter {
public:
    // Returns null if there is no dictionary.
    static std::unique_ptr<TPXSpellingMarks> Create(QTextDocument& document);
    explicit TPXSpellingMarks(std::unique_ptr<IDictionary> dictionary);

    // Empty for a correct word.
    QStringList Suggestions(const QString& word);

protected:
    void highlightBlock(const QString& text) override;

private:
    std::unique_ptr<IDictionary> fDictionary;
};

}
