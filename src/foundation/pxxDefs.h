// The vocabulary that every part of the library shares.
#pragma once

#include "foundation/definitions/enumerations.h"
#include "foundation/definitions/errors.h"
#include "foundation/definitions/file_types.h"
#include "foundation/definitions/records.h"
#include "foundation/definitions/soft_shadow.h"
#include "foundation/settings/settings_types.h"
