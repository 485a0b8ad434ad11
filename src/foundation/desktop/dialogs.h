// The system's dialogs and fonts as the settings want them.
#pragma once

#include "platform/desktop/dialogs.h"

class QWidget;

namespace pixolan {

// With the custom colours of the settings, which keep what the user makes of them.
bool ExecuteColorDialog(TColor& color, const TDialogPlace& place = {});
// Below the control that asked for the colour, if there is one.
bool ExecuteColorDialogBelow(TColor& color, const QWidget* control);

// Starts in `directory`, else in `root`, and puts the chosen folder there. Both may be tokens (see
// folders.h). An empty caption gives the standard one. False when the user cancels.
bool BrowseForFolder(QString caption, QString& directory, const QString& root = {},
                     bool allowNewFolder = true);

// By the settings' own routine when the program has set one.
void CenterWindowOnActiveMonitor(QWidget& window);

// Pixels of the control for each pixel of a screen with 96 dots per inch; 1 without a control and when the
// settings switch scaling off.
double GetControlDPIScale(const QWidget* control);
// For text that the library draws itself on the control.
TFont GetScaledDialogFont(const QWidget* control);

}
