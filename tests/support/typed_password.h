// Answers the question for the password of a protected file.
#pragma once

#include <functional>
#include <utility>

#include "foundation/definitions/temporarily.h"
#include "foundation/pxsettings.h"

namespace pixolan {

// While the object lives, the user types what `answer` returns. An empty text cancels the question.
class TTypedPassword {
public:
    explicit TTypedPassword(std::function<QString()> answer)
        : fAsking(PXGlobalSettings().OnPassword,
                  [answer = std::move(answer)](void*, const QString&, TIOFileType, QString& password,
                                               bool& handled) {
                      password = answer();
                      handled = true;
                  }) {}

private:
    const TTemporarily<decltype(TPXGlobalSettings::OnPassword)> fAsking;
};

}
