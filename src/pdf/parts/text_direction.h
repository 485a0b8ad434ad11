// Which way the text of a PDF page runs.
#pragma once

namespace pixolan {

class IPdfStructure;

// Returns how far most texts of the page are turned in the file, in quarters counter-clockwise.
int TextQuarters(IPdfStructure& document, int page);

}
