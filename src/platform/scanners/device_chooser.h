// Dialogs in which the user chooses one of the devices, or some of the pictures on one.
#pragma once

#include <functional>
#include <vector>

#include <QImage>
#include <QStringList>

class QWidget;

namespace pixolan {

void ShowDeviceFault(const QString& title, const QString& text, const QWidget* owner);

// Returns the index of the chosen name; -1 when the user cancels.
int ChooseDevice(const QStringList& names, int preselected, const QWidget* owner);

// Returns the indexes of the chosen pictures; none when the user cancels. While the dialog is open, it asks
// for one thumbnail after the other, for the pictures that are in sight.
std::vector<int> ChoosePictures(const QString& title, const QStringList& names,
                                const std::function<QImage(int index, int size)>& thumbnail,
                                const QWidget* owner);

}
