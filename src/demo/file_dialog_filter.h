// The file types that the program offers to open.
#pragma once

#include <QStringList>

namespace pixolan {

// Descriptions with their patterns in brackets, as file dialogs expect them.
QStringList OpenPictureFilters();
// The filter that is selected when the dialog opens.
inline constexpr int PreselectedFilter = 8;

}
