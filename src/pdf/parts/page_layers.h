// The texts and pictures of a page as layers of a view.
#pragma once

namespace pixolan {

// To the import of layers: see viewer/layers/page_layers.h.
void OfferPagesAsLayers();

}
