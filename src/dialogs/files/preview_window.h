// Shows a picture at full size in a window of its own until the user closes it.
#pragma once

#include <QString>

namespace pixolan {

class TPixolanMView;
class TPXBitmap;
class TPXView;

struct TPXPreviewFormOptions {
    QString Caption; // empty: the bitmap's file name, or "Preview"
    bool AutoShrink = true;
    bool AutoStretch = false;
    // The size of the client area, at least 200 pixels and at most four fifths of the monitor. 0 stands for
    // the size of the picture.
    int Width = 0;
    int Height = 0;
    bool Maximized = false;
    bool ShowButtons = false; // for zooming, and for stepping through a list
};

// Raises EPXException if `bitmap` is null.
void ShowBitmapPreviewForm(const TPXBitmap* bitmap, const TPXPreviewFormOptions& options = {});
// Shows the current image of the view, whose selection follows when the user steps to another image.
void ShowMViewPreviewForm(TPixolanMView* view, const TPXPreviewFormOptions& options = {});

// Gives a view the background that the settings have for previews.
void UsePreviewBackground(TPXView& view);

}
