// The order in which several things stand in a row.
#pragma once

#include <cstdint>

class QWidget;

namespace pixolan {

// Returns 1 if the key leads to the next thing in the row, -1 if it leads to the previous one, and 0 for all
// keys but Left and Right. In a window that runs from right to left, Left leads to the next one.
int StepInRow(uint32_t key, const QWidget& window);

}
