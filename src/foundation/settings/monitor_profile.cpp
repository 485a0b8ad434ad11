// The colour profile of the monitor.
#include <QCryptographicHash>
#include <QDir>
#include <QGuiApplication>
#include <QStandardPaths>
#include <QWindow>

#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "platform/desktop/screen_capture.h"
#include "platform/files/files.h"

namespace pixolan {

// The desktop publishes the contents of the profile, not a file name, so they are written to a file in the
// user's cache.
QString TPXGlobalSettings::CurrentMonitorProfile() const {
    const QWindow* window = QGuiApplication::focusWindow();
    const int monitor = window ? int(QGuiApplication::screens().indexOf(window->screen())) : 0;
    try {
        const QByteArray profile = TScreenReader().MonitorProfile(std::max(monitor, 0));
        if (profile.isEmpty())
            return {};
        const QString folder =
            QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation) + "/pixolan";
        const QString name = folder + "/monitor-" +
                             QCryptographicHash::hash(profile, QCryptographicHash::Md5).toHex() + ".icc";
        if (!CheckFileExists(name)) {
            QDir().mkpath(folder);
            TFileReplacement file(name);
            file.Stream().WriteBytes(profile);
            file.Commit();
        }
        return name;
    } catch (const EPlatformError&) {
        return {};
    }
}

}
