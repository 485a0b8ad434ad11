// Colours by name.
#pragma once

#include <optional>

#include <QStringView>

#include "platform/graphics/colors.h"

namespace pixolan {

// The colour that a name stands for: first the names of the constants in colors.h without their "cl" ("Red",
// "BtnFace"), then those of web pages ("Tomato"). Letters match in either case.
std::optional<TColor> ColorByName(QStringView name);
// "clRed" for a colour that has a constant, else "$" and eight hexadecimal digits.
QString ColorToString(TColor color);

}
