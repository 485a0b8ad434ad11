// Transfers the stack of layers from and to Photoshop documents.
#pragma once

namespace pixolan {

// Lets the IO component reach the stack of a viewer control. Called by the start of the viewer.
void OfferLayersToPSD();

}
