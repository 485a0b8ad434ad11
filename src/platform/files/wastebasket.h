// The desktop's wastebasket, as freedesktop.org lays it down.
#pragma once

#include <filesystem>

namespace pixolan {

// Moves a file or folder, named from the root on, into the wastebasket of its own disk. Raises EFileError
// when there is none and none can be made; the file then stays.
void MoveToWastebasket(const std::filesystem::path& path);

}
