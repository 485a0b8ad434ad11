// Stand-ins for the letters that are written from right to left: see `StandInFor`.
#pragma once

#include "platform/adapters/pdf_structure/pdf_objects.h"

namespace pixolan {

QByteArray ContentWithStandIns(const QByteArray& content); // of a page or a part of one
void UseStandIns(QPDF& document);                          // in all that its pages share

}
