// Layers that hide a part of the picture. If a file keeps such layers, others can uncover that part.
#pragma once

#include <QString>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;
class TPixolanView;
enum class TKeptLayers : uint8_t;

// The user's answers about what a save keeps and changes. They apply until another document is opened.
struct TAboutLayers {
    QString FlatFile;    // can hold layers, but is to get one merged picture
    QString CoveredFile; // may show covered parts to others, or was opened with them
    // Whether the picture is a frame that came while an animation was playing, so that nobody has chosen it
    bool IsOfPlaying = false;
};
TAboutLayers& AboutLayers(TPixolanView& view);

// Returns what a save of the view keeps of its layers in that file.
TKeptLayers LayersSavedIn(const QString& fileName, TPixolanView& view);

// Whether a figure, a thick line or a pasted picture hides something of the picture below it.
bool HidesPartOfPicture(TPixolanView& view);
// The same for any picture that lies below the layers above layer 0, at `place`.
bool HidesPartOf(const TPXBitmap& picture, const TRect& place, TPixolanView& view);

}
