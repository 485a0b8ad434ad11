// The engine that knows how words are spelled.
#pragma once

#include <memory>

#include <QStringList>

#include "platform/engines/engine.h"

namespace pixolan {

class IDictionary {
public:
    virtual ~IDictionary() = default;

    virtual bool Knows(const QString& word) = 0;
    virtual QStringList Suggestions(const QString& word) = 0; // the likeliest first
};

class ISpellingEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"spelling", "libhunspell-dev"};

    virtual std::unique_ptr<IDictionary> Open(const QString& affixFile, const QString& wordFile) = 0;
};

}
