// Stand-ins for the letters that are written from right to left: see `StandInFor`.
#pragma once

#include "platform/adapters/pdf_structure/pdf_objects.h"

namespace pixolan {

// Uses stand-ins in all that the pages of a document share, and returns the contents of these pages with
// them. Where the letters of a line stand at different heights, they are put on one height. The same contents
// with the true heights then follow behind all others.
std::vector<QByteArray> UseStandIns(QPDF& document, const TObject& fonts,
                                    const std::vector<QByteArray>& contents);

}
