// Finds out what must be known about a file before a picture is written over it or into it.
#pragma once

#include <cstdint>

#include <QString>

#include "foundation/definitions/file_types.h"
#include "platform/geometry.h"

namespace pixolan {

class TPixolanIO;
class TStream;

// A document whose file may have an electronic signature, which is only valid for the file as it is
class TSignable {
public:
    virtual ~TSignable() = default;
    // Whether the file is signed, and saving the document now would lose the signature
    virtual bool LosesSignature() = 0;
};

// How the picture can go back into its file without harm to anything else in it. `TurnedFile` means that the
// picture has the pixels of the file, or that they have only been turned. Then the file is turned, with
// everything else in it, and gets the other changes.
enum class TWayBack : uint8_t { None, WholeFile, TurnedFile, TiffPage, GifFrame };
struct TFoundWayBack {
    TWayBack Way = TWayBack::None;
    // If there is no way: what a save would harm, as a part of a sentence for the user. May be empty.
    const char* Obstacle = "";

    operator TWayBack() const { return Way; }
};
// Whether the file holds nothing but the picture afterwards
constexpr bool TakesWholeFile(TWayBack way) {
    return way == TWayBack::WholeFile || way == TWayBack::TurnedFile;
}
// `fileName` is where the component's picture came from, or where it was saved last.
TFoundWayBack WayBackInto(const QString& fileName, TPixolanIO& io);
// Whether files of that type can never be written
bool CanOnlyBeRead(TIOFileType type);
// Whether the reader of DICOM files changes the samples of this file to make them visible. It doesn't if the
// window covers all integers, so that the picture has the samples of the file.
bool IsSeenThroughWindow(TStream& dicom);
// Whether a TIFF page or DICOM file has measured values, which the reader changes to make them visible, or
// channels or pictures beside the colours, which it leaves out. `stretchesFloats` is the parameter
// TIFF_Normalize32fImages.
bool HoldsOtherSamples(const QString& fileName, int index, bool stretchesFloats);
bool HoldsOtherSamples(TStream& tiff, int index, bool stretchesFloats);
// Returns the obstacle for a file that holds more than one picture.
const char* ObstacleOfMore(const QString& fileName);
// Returns the type that the component's picture gets in a file of that name. If the name doesn't tell, this
// is the picture's own type.
TIOFileType TypeToWrite(const QString& fileName, TPixolanIO& io);
// Returns what would be lost if the component's picture replaced the whole content of the file, whether or
// not it was a part of it. This is a sentence for the user, or an empty text if only another picture would be
// replaced.
QString LossByReplacing(const QString& fileName, TPixolanIO& io);

// Whether a file of that name has layers or pages, so that it holds more than the picture made of them
bool HoldsLayers(const QString& fileName);
// What a file of that name keeps of layers: nothing, their look (in a page or a drawing), the pictures
// without texts and figures, or everything
enum class TKeptLayers : uint8_t { None, Look, Pictures, All };
TKeptLayers LayersKeptIn(const QString& fileName);
// Whether the file holds one picture and nothing else, such as layers, pages or frames
bool HoldsOnePictureAlone(const QString& fileName);

// Whether transparent parts of the component's picture would become white in a file of that name
bool LosesTransparency(const QString& fileName, TPixolanIO& io);
// Whether translucent parts, such as shadows, would be lost there. Smooth edges don't count.
bool LosesTranslucentParts(const QString& fileName, TPixolanIO& io);
// Whether a picture of that size would become smaller there, although the program hasn't chosen a size for it
bool LosesPixels(const QString& fileName, TPixolanIO& io, TSize picture);
// Returns the type to propose for a new file with the component's picture. This is its own type, unless that
// can only be read, loses transparency or is meant for drawings. Then it is JPEG for photographs from a
// camera and for frames of films, and PNG for the rest. 0: not known.
TIOFileType TypeToPropose(TPixolanIO& io);

}
