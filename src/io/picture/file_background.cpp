/*
 * Separates the background that a file brings from the one shown before it. ShowFileBackground
 * saves the former colour once, so several files in a row don't replace it. LoadOnFormerBackground
 * clears both records, restores that colour for the load, and puts everything back if the load
 * returns false. In these records, clNone means that no colour is held.
 */
#include "io/picture/file_background.h"

#include "io/pixolanio.h"
#include "params/io_params.h"

namespace pixolan {

void ShowFileBackground(TPixolanIO& io, TColor color) {
    TIOParams& params = io.Params();
    if (params.FileBackground == clNone)
        params.FormerBackground = io.Background();
    params.FileBackground = color;
    io.SetBackground(color);
}

bool LoadOnFormerBackground(TPixolanIO& io, const std::function<bool()>& load) {
    TIOParams& params = io.Params();
    const TColor shown = io.Background(), ofFile = std::exchange(params.FileBackground, clNone),
                 former = std::exchange(params.FormerBackground, clNone);
    // A different colour was set by the user or the program since then, and stays.
    if (ofFile == clNone || ofFile != shown)
        return load();
    io.SetBackground(former);
    if (load())
        return true;
    io.SetBackground(shown);
    io.Params().FileBackground = ofFile;
    io.Params().FormerBackground = former;
    return false;
}

}
