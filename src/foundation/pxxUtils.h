// The library's general routines. Include the part that you need where compile time matters.
#pragma once

#include "foundation/bits.h"
#include "foundation/encoders.h"
#include "foundation/filebuffer.h"
#include "foundation/filenames.h"
#include "foundation/lists.h"
#include "foundation/memoryblocks.h"
#include "foundation/numbers.h"
#include "foundation/palettes.h"
#include "foundation/sorting.h"
#include "foundation/storedtext.h"
#include "foundation/system.h"
#include "foundation/texts.h"
#include "foundation/threadpool.h"
