// Colours by name.
#pragma once

#include <optional>

#include <QStringView>

#include "platform/graphics/colors.h"

namespace pixolan {

// Returns the colour of a name. The names of the constants in colors.h without their "cl" ("Red", "BtnFace")
// come first, then those of web pages ("Tomato"). Case is ignored.
std::optional<TColor> ColorByName(QStringView name);
// Returns "clRed" for a colour that has a constant, else "$" and eight hexadecimal digits.
QString ColorToString(TColor color);

}
