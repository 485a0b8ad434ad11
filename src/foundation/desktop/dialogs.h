// The system's dialogs and fonts, used with the library's settings.
#pragma once

#include "platform/desktop/dialogs.h"

class QWidget;

namespace pixolan {

// Offers the custom colours of the settings, and stores the user's changes there.
bool ExecuteColorDialog(TColor& color, const TDialogPlace& place = {});
// Opens the dialog below the control that asks for the colour, if there is one.
bool ExecuteColorDialogBelow(TColor& color, const QWidget* control);

// Starts in `directory` or, if there is no such folder, in `root`, and puts the chosen folder into
// `directory`. Both may be tokens (see folders.h). An empty caption gives the standard one. Returns false
// when the user cancels.
bool BrowseForFolder(QString caption, QString& directory, const QString& root = {},
                     bool allowNewFolder = true);

// Calls the settings' DefDialogCenter instead when the program has set one.
void CenterWindowOnActiveMonitor(QWidget& window);

// Returns how many pixels of the control correspond to one pixel of a screen with 96 dots per inch; 1 without
// a control and when AutoScale is pxdsDisabledInternalEx.
double GetControlDPIScale(const QWidget* control);
// Returns the font for text that the library itself draws on the control.
TFont GetScaledDialogFont(const QWidget* control);

}
