// Makes the drivers offer only their two simulated scanners.
#pragma once

#include <QJsonDocument>
#include <QJsonObject>

#include "acquisition/pxtwain.h"
#include "acquisition/pxxAcquire.h"
#include "test_card.h"

namespace pixolan {

inline const QString FirstScanner = "Noname frontend-tester";
inline const QString SecondScanner = "Noname frontend-tester (2)";

// Must be called before the drivers are first used.
inline void UseSimulatedScanners() {
    static const QTemporaryDir folder;
    PutFile(folder.filePath("dll.conf"), "test\n");
    PutFile(folder.filePath("test.conf"), "resolution 50.0\ntest-picture \"Color pattern\"\n");
    qputenv("SANE_CONFIG_DIR", folder.path().toUtf8());
}

// Prepares a scan without the dialog. A simulated scanner remembers its options while the program runs, so
// this sets all that a test may have changed.
inline void SetUpScanner(TPXTwainParams& twain, const QJsonObject& changes = {}) {
    QJsonObject options{{"mode", "Gray"},      {"depth", 8},
                        {"resolution", 50},    {"hand-scanner", false},
                        {"three-pass", false}, {"source", "Flatbed"},
                        {"ppl-loss", 0},       {"test-picture", "Color pattern"},
                        {"read-delay", false}, {"read-return-value", "Default"},
                        {"tl-x", 0},           {"tl-y", 0},
                        {"br-x", 80},          {"br-y", 100}};
    for (const QString& name : changes.keys())
        options[name] = changes[name];
    twain.VisibleDialog = false;
    twain.SourceSettings().Clear();
    twain.SourceSettings().WriteBytes(QJsonDocument(options).toJson());
    twain.GetFromScanner();
}

}
