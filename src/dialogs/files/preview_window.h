// A picture at full size in a window of its own, until the user closes that.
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
    // Of the client area; 0 takes the picture's. At least 200 pixels, at most four fifths of the monitor.
    int Width = 0;
    int Height = 0;
    bool Maximized = false;
    bool ShowButtons = false; // for zooming, and for stepping through a list
};

// Null raises EPXException.
void ShowBitmapPreviewForm(const TPXBitmap* bitmap, const TPXPreviewFormOptions& options = {});
// The view's current image; its selection follows when the user steps to another.
void ShowMViewPreviewForm(TPixolanMView* view, const TPXPreviewFormOptions& options = {});

// Gives a view the background that the settings have for previews.
void UsePreviewBackground(TPXView& view);

}
