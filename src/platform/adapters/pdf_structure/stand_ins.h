// Stand-ins for the letters that are written from right to left: see `StandInFor`.
#pragma once

#include "platform/adapters/pdf_structure/pdf_objects.h"

namespace pixolan {

void UseStandIns(QPDF& document);

}
