// What must be known of a file before a picture is written over it, or into it.
#pragma once

#include <cstdint>
#include <optional>

#include <QString>

#include "foundation/definitions/file_types.h"
#include "platform/geometry.h"

namespace pixolan {

class TPixolanIO;

// How the picture can go back into its file without harm to what else is there.
enum class TWayBack : uint8_t { None, WholeFile, TiffPage, GifFrame };
// `fileName` is where the component's picture came from, or was saved to last.
TWayBack WayBackInto(const QString& fileName, TPixolanIO& io);
// What a save would do harm to when there is none, for people; a part of a sentence. May be empty.
QString WhyNoWayBack(const QString& fileName, TPixolanIO& io);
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
// A part of the picture is missing, and the rest is shown. The file may still be on its way. `warnings` is
// how many the reader had for it, where that is known.
bool IsDamaged(const QString& fileName, std::optional<int> warnings);
// A TIFF page or DICOM file with measured values, which the reader changes so that they can be seen, or with
// channels beside the colours, which it leaves: a save would replace them. `stretchesFloats` is the reader's
// TIFF_Normalize32fImages.
bool HoldsOtherSamples(const QString& fileName, int index, bool stretchesFloats);
// A photograph with the short film that a phone has taken with it, with the one for the other eye, or with
// the one from before it was blurred. Turns of the file itself keep them, a save would not.
bool HasCompanions(const QString& fileName);

// What is transparent in the component's picture would become white in a file of that name.
bool LosesTransparency(const QString& fileName, TPixolanIO& io);
// Or only what is translucent, such as shadows. Smooth edges don't count.
bool LosesTranslucentParts(const QString& fileName, TPixolanIO& io);
// A picture of that size would become smaller there, though nobody has chosen a size for it.
bool LosesPixels(const QString& fileName, TPixolanIO& io, TSize picture);
// The type of a new file for the component's picture, as long as nobody has chosen one. Its own, unless that
// can only be read or loses what is transparent; then only what a camera took becomes a JPEG. 0: not known.
TIOFileType TypeToPropose(TPixolanIO& io);

}
