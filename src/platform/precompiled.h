// Headers that nearly every source file needs, compiled once for all folders. No file relies on it: each
// includes what it uses. Loading it costs time too, so what only some files need stays out. Each change here
// compiles every file anew.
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
