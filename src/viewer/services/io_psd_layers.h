// The stack of layers on its way from and to a Photoshop document.
#pragma once

namespace pixolan {

// Lets the IO component reach the stack of a viewer control. Called by the start of the viewer.
void OfferLayersToPSD();

}
