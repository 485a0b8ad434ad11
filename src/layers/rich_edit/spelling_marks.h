// Wavy lines under the words that the dictionary of the user's language lacks. They are no part of the
// document.
#pragma once

#include <memory>

#include <QSyntaxHighlighter>

#include "platform/engines/spelling_engine.h"

namespace pixolan {

class TPXSpellingMarks : public QSyntaxHighlighter {
public:
    // Null without a dictionary.
    static std::unique_ptr<TPXSpellingMarks> Create(QTextDocument& document);
    explicit TPXSpellingMarks(std::unique_ptr<IDictionary> dictionary);

    // None for a word that is right.
    QStringList Suggestions(const QString& word);

protected:
    void highlightBlock(const QString& text) override;

private:
    std::unique_ptr<IDictionary> fDictionary;
};

}
