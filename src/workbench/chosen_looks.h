#pragma once

#include <map>

#include <QDateTime>
#include <QStringList>
#include <QUuid>

#include "platform/graphics/graphics.h"

namespace pixolan {

class TPXLayer;

// Whoever draws one arrow after the other chooses their heads once. What a file has brought lends its look to
// nothing else, until the user changes that, too.
class TChosenLooks {
public:
    // Whenever the user may have changed the selected layer. The longest side of the picture has 200 units.
    void Follow(TPXLayer& selected, int unit);
    void Dress(TPXLayer& layer, int unit) const;
    void ForgetLayers() { fSeen.clear(); } // a file may bring the same ones once more, as they were

private:
    struct TLook {
        QStringList Properties;
        TFont Font;

        friend bool operator==(const TLook&, const TLook&) = default;
    };
    struct TChosen {
        TLook Look;
        int Unit;
    };
    struct TSeen {
        QDateTime Date; // of the layer's last change
        TLook Look;
    };
    static TLook LookOf(TPXLayer& layer);

    std::map<QUuid, TSeen> fSeen;   // of all layers that have been selected: an undo may lead to any
    std::map<int, TChosen> fChosen; // by the kinds of layers
};

}
