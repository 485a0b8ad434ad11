#pragma once

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXTextLayer;

// The point of a text that stays in its place when the size of the text changes. In an upright box it is the
// edge, corner or middle to which the text is aligned. The box of turned lines has its corners elsewhere, so
// their point is the beginning, middle or end of the lines, or the middle of their frame.
class TTextPlace {
public:
    explicit TTextPlace(TPXTextLayer& text);
    // To be called before `Restore` when the alignment may have changed: the text stays where it is now.
    void TakeAlignment(TPXTextLayer& text);
    void Restore(TPXTextLayer& text) const;

private:
    TPXAlignment fAlignment;
    TDPoint fPoint;
};

}
