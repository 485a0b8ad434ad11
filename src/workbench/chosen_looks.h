#pragma once

#include <map>

#include <QDateTime>
#include <QStringList>
#include <QUuid>

#include "platform/graphics/graphics.h"

namespace pixolan {

class TPXLayer;

// Gives new figures the look that the user has last chosen for their kind. The look of a figure from a file
// doesn't count until the user changes it.
class TChosenLooks {
public:
    // To be called whenever the user may have changed the selected layer. `unit` is 1/200 of the picture's
    // longest side.
    void Follow(TPXLayer& selected, int unit);
    void Dress(TPXLayer& layer, int unit) const;
    void ForgetLayers() { fSeen.clear(); } // a file may contain the same ones again, unchanged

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

    std::map<QUuid, TSeen> fSeen; // of all layers that have been selected, as an undo may lead to any of them
    std::map<int, TChosen> fChosen; // by the kinds of layers
};

}
