// Notes that other programs wrote without an appearance.
#pragma once

#include "platform/adapters/pdf_structure/pdf_objects.h"

namespace pixolan {

// Whether the annotation should be visible, but is left out by the engine that shows pages.
bool IsUnseenNote(const TObject& annotation);
TPdfUnseenNote UnseenNote(const TObject& annotation, const TPdfAnnotationData& data);
// Returns the width of the annotation's frame.
double LineWidthOf(const TObject& annotation);

}
