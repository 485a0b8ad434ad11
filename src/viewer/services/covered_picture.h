// Layers that hide a part of the picture, or of which a part was cropped away. If a file keeps such layers,
// others can uncover that part.
#pragma once

#include <optional>
#include <vector>

#include <QString>
#include <QUuid>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;
class TPixolanView;
enum class TKeptLayers : uint8_t;

struct THidingLayer {
    QUuid Layer;
    bool IsPicture = false;
    TSize CroppedBy; // the size of the picture whose edge cuts it off, as a crop may hide more of it
    bool operator==(const THidingLayer&) const = default;
};
using THidingLayers = std::vector<THidingLayer>;

// The user's answers about what a save keeps and changes. They apply until another document is opened.
struct TAboutLayers {
    QString FlatFile;    // can hold layers, but is to get one merged picture
    QString CoveredFile; // may show hidden parts to others, or was opened with them
    THidingLayers Known; // those that hid these parts
    // Whether the picture was opened or saved with layers, other than in the program's own layers file
    bool KeepsLayers = false;
    // The size of the whole picture when the user chose to keep what its layers hide. The user isn't asked
    // about further layers then, except figures in a PDF document, which may be there to hide a name.
    std::optional<TSize> Collage;
    // Whether the picture is a frame that came while an animation was playing, so that nobody has chosen it
    bool IsOfPlaying = false;
};
TAboutLayers& AboutLayers(TPixolanView& view);

// Returns what a save of the view keeps of its layers in that file.
TKeptLayers LayersSavedIn(const QString& fileName, TPixolanView& view);

// Returns the figures, thick lines and pasted pictures that hide something of the picture, a text or another
// pasted picture below them, and the texts and pictures that reach beyond the edge of the picture.
THidingLayers HidingLayers(TPixolanView& view);
// The same for any picture that lies below the layers above layer 0, at `place`.
THidingLayers HidingLayers(const TPXBitmap& picture, const TRect& place, TPixolanView& view);
// Whether there are layers in `hiding` about which the user hasn't been asked yet.
bool HidesMore(const THidingLayers& hiding, const TAboutLayers& about);

}
