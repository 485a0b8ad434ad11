// What the settings know about the screen and the machine.
#include <set>
#include <utility>

#include <sched.h>

#include <QApplication>
#include <QFile>
#include <QInputDevice>
#include <QScreen>
#include <QStyle>
#include <QThread>

#include "foundation/pxsettings.h"

namespace pixolan {

namespace {

// Whether another machine shows the display: "host:10.0", or "localhost:10.0" when a secure shell forwards
// it.
bool IsDisplayForwarded() {
    // A set WAYLAND_DISPLAY counts as a local session. ":0" has its colon at index 0 and a missing
    // DISPLAY gives -1, so neither passes the test for a host name. A socket path and "unix:0"
    // have a later colon and are ruled out by their beginning.
    const QByteArray display = qgetenv("DISPLAY");
    const qsizetype colon = display.indexOf(':');
    return qgetenv("WAYLAND_DISPLAY").isEmpty() && colon > 0 && !display.startsWith('/') &&
           !display.startsWith("unix:");
}

// Returns -1 when the file can't be opened or holds no plain integer, so that a failure stays
// distinct from the valid id 0.
int ReadNumber(const QString& fileName) {
    QFile file(fileName);
    bool ok = false;
    const int number = file.open(QIODevice::ReadOnly) ? file.readAll().trimmed().toInt(&ok) : 0;
    return ok ? number : -1;
}

// Counts the cores that the program may run on. The threads of one core count once.
int CountCores() {
    cpu_set_t allowed;
    std::set<std::pair<int, int>> cores;
    // When the call fails, the set stays empty and the thread count below takes its place.
    if (sched_getaffinity(0, sizeof allowed, &allowed) == 0)
        for (int cpu = 0; cpu < CPU_SETSIZE; ++cpu) {
            if (!CPU_ISSET(cpu, &allowed))
                continue;
            const QString topology = QStringLiteral("/sys/devices/system/cpu/cpu%1/topology/").arg(cpu);
            const int core = ReadNumber(topology + QStringLiteral("core_id"));
            // Core ids repeat in different packages, so the pair is the key. Two CPUs with package
            // 0 and core 0 add one entry; core 0 of package 1 adds another.
            if (core >= 0)
                cores.emplace(ReadNumber(topology + QStringLiteral("physical_package_id")), core);
        }
    return cores.empty() ? std::max(1, QThread::idealThreadCount()) : int(cores.size());
}

}

void TPXGlobalSettings::TValues::ReadSystemFacts() {
    IsRemoteSession = IsDisplayForwarded();
    const bool hasScreens = qobject_cast<QGuiApplication*>(QCoreApplication::instance());
    const QScreen* screen = hasScreens ? QGuiApplication::primaryScreen() : nullptr;
    // Without a screen the colours, resolution and scroll bar size keep their earlier values; only
    // IsRemoteSession has been set.
    if (!screen)
        return;
    SystemColors = screen->depth();
    SystemDpiX = qRound(screen->logicalDotsPerInchX());
    SystemDpiY = qRound(screen->logicalDotsPerInchY());
    PdfViewerDefaults.DPI = SystemDpiX > 1 ? SystemDpiX : 72;
    // Styles belong to the widgets, so a plain QGuiApplication has none to ask.
    if (qobject_cast<QApplication*>(QCoreApplication::instance()))
        ScrollBarSize = QApplication::style()->pixelMetric(QStyle::PM_ScrollBarExtent);
}

int TPXGlobalSettings::CoreCount() const {
    std::atomic<int>& count = Values().DefaultCoresCount;
    // -1 means not yet counted. The result is kept, so a later change of the CPU affinity goes
    // unnoticed. Threads that arrive together may both count.
    if (count == -1)
        count = CountCores();
    return count;
}

int TPXGlobalSettings::PointerDeviceCount() const {
    int count = 0;
    // Touch screens and styluses count; a mouse alone gives 0.
    for (const QInputDevice* device : QInputDevice::devices())
        if (device->type() == QInputDevice::DeviceType::TouchScreen ||
            device->type() == QInputDevice::DeviceType::Stylus)
            ++count;
    return count;
}

}
