// The vocabulary that every part of the library shares.
#pragma once

#include "foundation/enumerations.h"
#include "foundation/errors.h"
#include "foundation/filetypes.h"
#include "foundation/records.h"
#include "foundation/settingstypes.h"
#include "foundation/softshadow.h"
