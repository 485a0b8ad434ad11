// Layers that hide a part of the picture. In a file that keeps them, others can uncover it.
#pragma once

#include <QString>

namespace pixolan {

class TPixolanView;
enum class TKeptLayers : uint8_t;

// What the user has said about files that can hold the view's layers, until another document is opened.
struct TAboutLayers {
    QString FlatFile;       // is to have one picture all the same
    QString CoveredFile;    // may give back what is covered, or has been opened with it
    bool AreWanted = false; // whatever file is chosen next
};
TAboutLayers& AboutLayers(TPixolanView& view);

// What a save of the view keeps of its layers in that file.
TKeptLayers LayersSavedIn(const QString& fileName, TPixolanView& view);

// A figure, a thick line or a pasted picture lets nothing of the picture below it through.
bool HidesPartOfPicture(TPixolanView& view);

}
