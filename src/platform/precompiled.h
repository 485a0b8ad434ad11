// Headers that nearly every source file needs, precompiled for all folders. No file relies on this one: each
// includes what it uses. Headers that only some files need stay out, as loading them costs time too. Each
// change here recompiles every file.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <thread>
#include <unordered_map>
#include <utility>
#include <vector>

#include <QByteArray>
#include <QColor>
#include <QImage>
#include <QString>
#include <QStringList>
