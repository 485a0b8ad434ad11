// What must be known of a file before a picture is written over it, or into it.
#pragma once

#include <cstdint>

#include <QString>

#include "foundation/definitions/file_types.h"
#include "platform/geometry.h"

namespace pixolan {

class TPixolanIO;

// A document whose file may be signed electronically, which holds for the file's bytes alone.
class TSignable {
public:
    virtual ~TSignable() = default;
    // The file is signed, and what would be saved now isn't.
    virtual bool LosesSignature() = 0;
};

// How the picture can go back into its file without harm to what else is there.
// `TurnedFile`: its pixels are those of the file, or have only been turned. So is the file, with all that
// lies beside the picture, and it gets what else was set.
enum class TWayBack : uint8_t { None, WholeFile, TurnedFile, TiffPage, GifFrame };
struct TFoundWayBack {
    TWayBack Way = TWayBack::None;
    // What a save would do harm to when there is none, for people; a part of a sentence. May be empty.
    const char* Obstacle = "";

    operator TWayBack() const { return Way; }
};
// One picture is all that the file holds afterwards.
constexpr bool TakesWholeFile(TWayBack way) {
    return way == TWayBack::WholeFile || way == TWayBack::TurnedFile;
}
// `fileName` is where the component's picture came from, or was saved to last.
TFoundWayBack WayBackInto(const QString& fileName, TPixolanIO& io);
// Nothing can ever be saved into files of that type.
bool CanOnlyBeRead(TIOFileType type);
// For a file that isn't one picture alone.
const char* ObstacleOfMore(const QString& fileName);
// The type that the component's picture gets in a file of that name: its own, where the name tells none.
TIOFileType TypeToWrite(const QString& fileName, TPixolanIO& io);
// What would be lost when the component's picture became all that the file holds, whether or not it has been
// a part of it. A sentence for people; empty when it only takes the place of another picture.
QString LossByReplacing(const QString& fileName, TPixolanIO& io);

// By its name, a type that is more than the one picture that can be made of it.
bool HoldsLayers(const QString& fileName);
// What such a file keeps of layers: nothing, what they look like (as a page or a drawing does), the pictures
// but not texts and figures, or all.
enum class TKeptLayers : uint8_t { None, Look, Pictures, All };
TKeptLayers LayersKeptIn(const QString& fileName);
// One picture is all that the file holds: no layers, pages or frames.
bool HoldsOnePictureAlone(const QString& fileName);

// What is transparent in the component's picture would become white in a file of that name.
bool LosesTransparency(const QString& fileName, TPixolanIO& io);
// Or only what is translucent, such as shadows. Smooth edges don't count.
bool LosesTranslucentParts(const QString& fileName, TPixolanIO& io);
// A picture of that size would become smaller there, though nobody has chosen a size for it.
bool LosesPixels(const QString& fileName, TPixolanIO& io, TSize picture);
// The type of a new file for the component's picture, as long as nobody has chosen one. Its own, unless that
// can only be read, loses what is transparent or is meant for drawings; then only what a camera took becomes
// a JPEG. 0: not known.
TIOFileType TypeToPropose(TPixolanIO& io);

}
