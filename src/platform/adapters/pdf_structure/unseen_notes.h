// Notes that other programs wrote without a picture of them.
#pragma once

#include "platform/adapters/pdf_structure/pdf_objects.h"

namespace pixolan {

// Whether it is to be seen, and the engine for showing pages leaves it out.
bool IsUnseenNote(const TObject& annotation);
TPdfUnseenNote UnseenNote(const TObject& annotation, const TPdfAnnotationData& data);
// Of an annotation's frame.
double LineWidthOf(const TObject& annotation);

}
