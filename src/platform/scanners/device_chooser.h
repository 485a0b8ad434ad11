// Asking the user for one of the devices, or for some of the pictures on one.
#pragma once

#include <functional>
#include <vector>

#include <QImage>
#include <QStringList>

class QWidget;

namespace pixolan {

void ShowDeviceFault(const QString& title, const QString& text, const QWidget* owner);

// The index of the chosen name; -1 when the user cancels.
int ChooseDevice(const QStringList& names, int preselected, const QWidget* owner);

// The indexes of the chosen pictures; none when the user cancels. Thumbnails are asked for one by one, for
// the pictures that are in sight, while the dialog is open.
std::vector<int> ChoosePictures(const QString& title, const QStringList& names,
                                const std::function<QImage(int index, int size)>& thumbnail,
                                const QWidget* owner);

}
