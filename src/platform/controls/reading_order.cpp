/*
 * Subtracts two key comparisons to get a direction, and negates it in right-to-left windows.
 */
#include "platform/controls/reading_order.h"

#include <QWidget>

#include "platform/controls/input.h"

namespace pixolan {

int StepInRow(uint32_t key, const QWidget& window) {
    const int right = (key == VK_RIGHT) - (key == VK_LEFT);
    return window.isRightToLeft() ? -right : right;
}

}
