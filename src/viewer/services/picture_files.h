// Opening a file in a view, and saving what the view shows. All programs, commands, dropped files and grids
// use these functions; `IO().LoadFromFile` and `SaveToFile` only handle the picture of one layer.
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
// background. It isn't called for a view that was destroyed. If a handler of the work's end raises, the
// function's caller gets the exception afterwards, and the work stays done.
using TFileWorkEnded = std::function<void(TPXWorkOutcome)>;

struct TPictureToOpen {
    QString FileName;      // may end in "::" and the number of the picture in the file
    int Index = 0;         // the number, if the name has none
    bool AsLayers = false; // drawings, pages and Photoshop files become layers; otherwise one picture
};
// Opens a picture in place of everything that the view shows: layers, selection, undo steps and name. Nothing
// changes before the new picture is ready. A damaged picture is opened as far as it can be read; only saving
// differs then. Returns false when opening has failed or was called off before this function returns.
bool OpenPicture(TPixolanView& view, const TPictureToOpen& picture, TFileWorkEnded ended = {});

// Does the same with a picture in memory, such as one of a list. Its pixels move into the view. An empty
// picture leaves the view without one. `readFrom` is the picture's file as it was when it was read, and
// `isPartial` means that it was damaged.
void ShowPicture(TPixolanView& view, TPXBitmap& picture, const TIOParams& params, const TFileStamp& readFrom,
                 bool isPartial);

// To be called when a file, or a folder with all its content, was renamed, or deleted, for which `newName` is
// empty. The view's picture from there will be saved to the new name, or counts as not saved. If its own file
// had the new name before, it isn't saved over the other one without a question.
void FollowMovedFile(TPixolanView& view, const QString& oldName, const QString& newName);
// Returns the new name of a file that was renamed itself or with its folder, and other names unchanged.
QString NameAfterMove(const QString& fileName, const QString& oldName, const QString& newName);

// For loads by the view's component itself: undo would bring the previous picture back under the new file's
// name. If the new picture has no file name, the steps stay.
void ForgetStepsToOtherFile(TPixolanView& view);

// Saves what the view shows, and nothing else, into a new file. To put one page back into its document, use
// `SavePictureBack`.
//
// Typing and drawing are ended first. Files that can hold layers get them; others get what the view shows,
// whichever layer is the current one. `Modified` is cleared when everything has been written. The view keeps
// the name of its document when the new file holds less, as a picture does compared with a layers file.
// Without `mergeLayers`, files that can't hold layers only get the current layer's picture. A view without a
// picture can only be saved as layers.
bool SavePicture(TPixolanView& view, const QString& fileName, bool mergeLayers = true,
                 TFileWorkEnded ended = {});

// Saves into the picture's own file, in the way that `WayBackInto` has found for it. With `newName`, a TIFF
// page takes all others with it into a new file, which becomes the picture's own.
bool SavePictureBack(TPixolanView& view, TWayBack way, bool mergeLayers = true, TFileWorkEnded ended = {},
                     const QString& newName = {});

// To be called before a picture is emptied. Raises in a handler of a load or save that works on the picture,
// but not while it is only painted.
void CheckNotWritten(const TPixolanIO* io, const TPXBitmap* picture);

// Makes the writer compress no harder than the picture's file is compressed now, until the result is called.
std::function<void()> KeepQualityOfPicture(TPixolanView& view);

}
