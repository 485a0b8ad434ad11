// The texts and pictures of a page as layers of a view.
#pragma once

namespace pixolan {

// Makes the import of layers accept pages: see viewer/layers/page_layers.h.
void OfferPagesAsLayers();

}
