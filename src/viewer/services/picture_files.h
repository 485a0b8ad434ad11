// The one way to open a file in a view, and the one way to save what the view shows. Programs, commands,
// dropped files and grids all come here; `IO().LoadFromFile` and `SaveToFile` are about one layer's picture.
#pragma once

#include <functional>

#include <QString>

#include "io/component/io_types.h"

namespace pixolan {

class TIOParams;
class TPixolanIO;
class TPixolanView;
class TPXBitmap;
struct TFileStamp;
enum class TWayBack : uint8_t;

// Called on the GUI thread when the work is done: before the function returns, unless the view works in the
// background. Never for a view that is gone. What a handler of the work's end raises reaches the caller of
// the function afterwards, and the work stays done.
using TFileWorkEnded = std::function<void(TPXWorkOutcome)>;

struct TPictureToOpen {
    QString FileName;      // may end in "::" and the number of the picture in the file
    int Index = 0;         // that number, where the name has none
    bool AsLayers = false; // drawings, pages and Photoshop files become layers; otherwise one picture
};
// Until the new picture is there, nothing changes. Then it takes the place of all that the view shows:
// layers, selection, undo steps, name. What is left of a damaged picture opens, too; only saving differs
// then. False when it has failed, or was called off, before this returns.
bool OpenPicture(TPixolanView& view, const TPictureToOpen& picture, TFileWorkEnded ended = {});

// The same with a picture that is at hand, such as one of a list. Its pixels move into the view, which an
// empty one leaves without a picture. `readFrom` is its file as it was when it was read there, and
// `isPartial` when that was damaged.
void ShowPicture(TPixolanView& view, TPXBitmap& picture, const TIOParams& params, const TFileStamp& readFrom,
                 bool isPartial);

// A file, or a folder with all that is in it, has another name now; an empty one: it has been deleted. The
// picture that came from there goes back to the new name, or counts as not saved. One whose own file had the
// new name before isn't saved over the other unasked.
void FollowMovedFile(TPixolanView& view, const QString& oldName, const QString& newName);
// The new name of a file that had the old one itself, or stands in a folder that had it; any other as it is.
QString NameAfterMove(const QString& fileName, const QString& oldName, const QString& newName);

// For loads that others ask the view's component for: undo would bring the picture before back under the new
// file's name. Without such a name the steps stay.
void ForgetStepsToOtherFile(TPixolanView& view);

// The new file holds what the view shows and nothing else: one page of a document goes back into it by
// `SavePictureBack`.
//
// What is being typed or drawn is taken over first. Files that hold layers get them; in others stands what
// the view shows, whichever layer is the current one. `Modified` is cleared when all of it has been written.
// The view keeps its document's name when the new file holds less, as any other does beside a layers file.
// Without `mergeLayers` those other files get the current layer's picture alone. A view without a picture
// can only be saved as layers.
bool SavePicture(TPixolanView& view, const QString& fileName, bool mergeLayers = true,
                 TFileWorkEnded ended = {});

// The same into the picture's own file, by the way that `WayBackInto` has found there. A TIFF page can take
// all others with it into a new file, which is the picture's own then.
bool SavePictureBack(TPixolanView& view, TWayBack way, bool mergeLayers = true, TFileWorkEnded ended = {},
                     const QString& newName = {});

// For what empties a picture: raises in a handler of the load or save that works on it. One that is only
// painted may go.
void CheckNotWritten(const TPixolanIO* io, const TPXBitmap* picture);

// Has the writer compress no harder than the picture's file is compressed now, until the result is called.
std::function<void()> KeepQualityOfPicture(TPixolanView& view);

}
