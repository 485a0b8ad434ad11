// A control for each kind of option that a scanner has.
#pragma once

#include <functional>

#include "platform/engines/scanner_engine.h"

class QWidget;

namespace pixolan {

struct TOptionEditor {
    QWidget* Control = nullptr; // the caller gives it a parent
    // Shows the option's value and limits without calling `onChange`.
    std::function<void(const TScanOption& option)> Show;
};

// `onChange` is called with each value that the user enters.
TOptionEditor MakeOptionEditor(const TScanOption& option,
                               const std::function<void(const QVariant&)>& onChange);

}
