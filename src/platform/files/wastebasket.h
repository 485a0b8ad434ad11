// The desktop's wastebasket, in the form that freedesktop.org defines.
#pragma once

#include <filesystem>

namespace pixolan {

// Moves a file or folder with an absolute path into the wastebasket of its own disk. Raises EFileError when
// there is no wastebasket and none can be made; the file then stays.
void MoveToWastebasket(const std::filesystem::path& path);

}
