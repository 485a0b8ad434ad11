// Headers that every test needs, compiled once for all test programs.
#pragma once

#include "platform/precompiled.h"

#include <gtest/gtest.h>
