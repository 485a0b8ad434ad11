// The file types that the program offers to open.
#pragma once

#include <QStringList>

namespace pixolan {

// Descriptions with their patterns in brackets, as file dialogs take them.
QStringList OpenPictureFilters();
// The one that stands first when the dialog opens.
inline constexpr int PreselectedFilter = 8;

}
