// Prints through a CUPS scheduler of its own, whose printers keep their jobs.
#include "platform/desktop/printer.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QDir>
#include <QFile>
#include <QLibrary>
#include <QProcess>
#include <QPushButton>
#include <QSpinBox>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <QTimer>

#include "support/waiting.h"

namespace pixolan {

namespace {

// Runs a cupsd whose settings, socket and jobs lie in a temporary folder. The constructor writes
// the settings, points the client library to the socket and starts the program, in this order,
// because Start waits until printers can be seen through that socket. The destructor points the
// library to /dev/null, so that it doesn't go on asking a scheduler that is gone.
class TScheduler {
public:
    TScheduler() {
        const QByteArray folder = fFolder.path().toUtf8();
        // With DirtyCleanInterval 0, jobs are written to disk at once, where Print waits for them.
        // The policy lets anybody do anything without a login.
        Write("cupsd.conf", "Listen " + folder +
                                "/socket\nDirtyCleanInterval 0\n"
                                "<Policy default>\n<Limit All>\nOrder deny,allow\n</Limit>\n</Policy>\n");
        QByteArray folders = "TempDir " + folder + "/temporary\n"; // is emptied at each start
        // The brackets matter: name + ' ' would add a number to a pointer, whereas ' ' + folder is
        // a QByteArray already.
        for (const char* name : {"ServerRoot", "StateDir", "CacheDir", "RequestRoot"})
            folders += name + (' ' + folder) + '\n';
        for (const char* name : {"AccessLog", "ErrorLog", "PageLog"})
            folders += name + (' ' + folder) + "/log\n";
        Write("cups-files.conf", folders);
        // The printers are stopped but accept jobs, so a job stays in the queue and its file can
        // be read. "first" and "second" have no PPD file, unlike "gray" and "label".
        Write("printers.conf",
              "<DefaultPrinter first>\nDeviceURI file:/dev/null\nState Stopped\nAccepting Yes\n"
              "</DefaultPrinter>\n<Printer second>\nDeviceURI file:/dev/null\nState Stopped\nAccepting Yes\n"
              "</Printer>\n<Printer gray>\nDeviceURI file:/dev/null\nState Stopped\nAccepting Yes\n"
              "</Printer>\n<Printer label>\nDeviceURI file:/dev/null\nState Stopped\nAccepting Yes\n"
              "</Printer>\n");
        QDir(fFolder.path()).mkdir("ppd");
        // Both papers measure 79 x 252 points. The default one has a margin of 36 points at the
        // bottom and the other has none, which only the printable area tells.
        Write("ppd/label.ppd", R"(*PPD-Adobe: "4.3"
*LanguageEncoding: ISOLatin1
*OpenUI *PageSize: PickOne
*DefaultPageSize: w79h252
*PageSize w79h252: ""
*PageSize Borderless: ""
*CloseUI: *PageSize
*ImageableArea w79h252: "0 36 79 252"
*ImageableArea Borderless: "0 0 79 252"
*PaperDimension w79h252: "79 252"
*PaperDimension Borderless: "79 252"
)");
        // This printer has no color, and its own paper is Letter although it knows A4.
        Write("ppd/gray.ppd", R"(*PPD-Adobe: "4.3"
*LanguageEncoding: ISOLatin1
*ColorDevice: False
*OpenUI *PageSize: PickOne
*DefaultPageSize: Letter
*PageSize A4: ""
*PageSize Letter: ""
*CloseUI: *PageSize
*ImageableArea A4: "0 0 595 842"
*ImageableArea Letter: "0 0 612 792"
*PaperDimension A4: "595 842"
*PaperDimension Letter: "612 792"
)");
        QDir(fFolder.path()).mkdir("temporary");
        UseServer(folder + "/socket");
        Start();
    }
    ~TScheduler() {
        Stop();
        UseServer("/dev/null");
    }

    static QString Program() { return QStandardPaths::findExecutable("cupsd", {"/usr/sbin", "/usr/bin"}); }

    // The option -f keeps cupsd in the foreground, so that fProcess stays in charge of it and Stop
    // can end it.
    void Start() {
        fProcess.start(Program(), {"-f", "-c", Path("cupsd.conf"), "-s", Path("cups-files.conf")});
        // The socket appears a moment before the scheduler answers.
        EXPECT_TRUE(WaitUntil([] { return !TPrinter::Printers().isEmpty(); }));
    }
    // A test may stop the scheduler and start it again. The settings and jobs stay in the folder
    // meanwhile.
    void Stop() {
        fProcess.terminate();
        fProcess.waitForFinished(-1);
        QFile::remove(Path("socket"));
    }

    // Prints two pages, and returns what the scheduler stores about the job.
    QByteArray Print() {
        Printer().BeginDoc();
        Printer().NewPage();
        Printer().EndDoc();
        // The scheduler names the files after the job's number, so the first is c00001. The count
        // goes on after a restart and must match the scheduler's: a job that goes to a file or
        // fails to start isn't counted, and one sent without Print would upset it.
        QFile job(Path(QString("c%1").arg(++fJobs, 5, 10, QChar('0'))));
        EXPECT_TRUE(WaitUntil([&] { return job.exists(); }));
        return job.open(QFile::ReadOnly) ? job.readAll() : QByteArray();
    }

private:
    QString Path(const QString& name) const { return fFolder.filePath(name); }
    void Write(const QString& name, const QByteArray& text) const {
        QFile file(Path(name));
        EXPECT_TRUE(file.open(QFile::WriteOnly) && file.write(text) == text.size());
    }
    // The client library reads the environment only once.
    static void UseServer(const QByteArray& server) {
        // The function is looked up at run time, so no CUPS header is needed.
        const auto use =
            reinterpret_cast<void (*)(const char*)>(QLibrary::resolve("cups", 2, "cupsSetServer"));
        ASSERT_TRUE(use);
        use(server);
    }

    QTemporaryDir fFolder;
    QProcess fProcess;
    int fJobs = 0;
};

// Opens the print setup. The user chooses two pages per sheet, two copies and the last page first, or
// cancels.
bool ChooseInSetup(bool cancels) {
    // The timer keeps firing inside the event loops of the dialogs, which block
    // ExecuteSetupDialog. Each time, it looks at the window in front and does what is due there:
    // first the setup, then the properties that open above it.
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [&] {
        auto* open = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!open || !open->isActiveWindow()) // users can't type into a window before it is active
            return;
        if (cancels)
            return open->reject();
        auto* reverse = open->findChild<QCheckBox*>("reverse");
        if (!reverse) { // the properties
            open->findChild<QComboBox*>("pagesPerSheetCombo")->setCurrentIndex(1);
            return open->accept();
        }
        // The check mark tells that the setup was filled in and the click below is on its way. It
        // has to be off when the dialog opens, or nobody would ever close it. The callers see to
        // that with ResetDeviceMode.
        if (reverse->isChecked())
            return;
        reverse->setChecked(true);
        open->findChild<QSpinBox*>("copies")->setValue(2);
        // The click doesn't return until the properties are closed. Qt doesn't let a timer fire
        // again while its handler is running, so the click has to come from another event, or
        // nothing could close the properties.
        QTimer::singleShot(0, open, [open] {
            open->findChild<QPushButton*>("properties")->click();
            open->accept();
        });
    });
    user.start(10);
    return Printer().ExecuteSetupDialog(nullptr);
}

}

TEST(Printers, KeepTheirOwnOptionsWhateverIsPrintedElsewhere) {
    if (TScheduler::Program().isEmpty())
        GTEST_SKIP() << "CUPS isn't installed";
    TScheduler scheduler;
    Printer().ResetDeviceMode();
    ASSERT_TRUE(ChooseInSetup(false));
    const QTemporaryDir folder;
    // The cases build on each other: each takes a step from where the one before ended and then
    // prints. The two copies from the setup are for the next job only, so the case after it
    // expects one again, while the options stay with the printer.
    const struct {
        const char* Road;
        std::function<void()> Take;
        const char* Name;
        bool HasOptions;
        char Copies = 1;
    } cases[] = {
        {"after the setup", [] {}, "first", true, 2},
        {"after a file",
         [&] {
             Printer().SetOutputFile(folder.filePath("a.pdf"));
             Printer().BeginDoc();
             Printer().EndDoc();
             Printer().SetOutputFile({});
         },
         "first", true},
        {"on another printer", [] { Printer().SetPrinterName("second"); }, "second", false},
        {"after a setup that was cancelled while CUPS was stopped",
         [&] {
             // Without a scheduler, the setup can still be opened and cancelled, but printing must
             // fail. Neither may change the printer or its options.
             scheduler.Stop();
             EXPECT_FALSE(ChooseInSetup(true));
             EXPECT_THROW(Printer().BeginDoc(), EPrinterError);
             scheduler.Start();
         },
         "second", false},
        {"on the first printer again", [] { Printer().SetPrinterName("first"); }, "first", true},
        {"after a reset",
         [] {
             // The reset drops the options but not the number of copies, which was set by the
             // program.
             Printer().SetCopies(3);
             Printer().ResetDeviceMode();
         },
         "first", false, 3},
        {"after a setup whose job was cancelled",
         [] {
             EXPECT_TRUE(ChooseInSetup(false));
             // The setup asked for two copies. Giving up its job brings back the three from before
             // but keeps the options.
             Printer().GiveUpChosenJob();
         },
         "first", true, 3},
    };
    for (const auto& [road, take, name, hasOptions, copies] : cases) {
        SCOPED_TRACE(road);
        take();
        const QByteArray job = scheduler.Print();
        EXPECT_TRUE(job.contains(QByteArray("/printers/") + name));
        const qsizetype sent = job.indexOf("copies"); // Qt sends the number only if it isn't 1
        // In the stored job, the 6 letters of "copies" are followed by 2 bytes for the length and
        // 4 for the number, highest byte first. The lowest one is therefore at 6 + 2 + 3 = 11,
        // which is enough for small numbers.
        EXPECT_EQ(sent < 0 ? 1 : job[sent + 11], copies);
        EXPECT_EQ(job.contains("number-up"), hasOptions);
        EXPECT_EQ(job.contains("outputorder"), hasOptions);
    }
}

TEST(Printers, HaveTheirOwnPaperUntilAnotherIsChosen) {
    if (TScheduler::Program().isEmpty())
        GTEST_SKIP() << "CUPS isn't installed";
    const TScheduler scheduler;
    TPrinter printer;
    // Lasts through the changes of printer below, so the width is the long side of the paper
    // throughout.
    printer.SetOrientation(poLandscape);
    printer.SetPrinterName("gray");
    // Letter is the paper of this printer: 11 x 300 = 3300.
    EXPECT_EQ(printer.Paper().Width(), 3300) << "11 inches";
    printer.SetPrinterName("first");
    // Here it is A4: 297 / 25.4 x 300 is 3508 when rounded.
    EXPECT_EQ(printer.Paper().Width(), 3508) << "297 mm";
    // From now on the paper is chosen and no longer the printer's own. It stays A4 on "gray" until
    // the reset.
    printer.SetPaper(QPageSize(QPageSize::A4));
    printer.SetPrinterName("gray");
    EXPECT_EQ(printer.Paper().Width(), 3508);
    printer.ResetDeviceMode();
    EXPECT_EQ(printer.Paper().Width(), 3300);
}

TEST(Printers, LeaveColorsAndPageOrderAsTheyAreWhenTheUserChoosesAFile) {
    if (TScheduler::Program().isEmpty())
        GTEST_SKIP() << "CUPS isn't installed";
    const TScheduler scheduler;
    Printer().SetPrinterName("gray");
    bool wasGray = false, isInColor = false, isReversed = false;
    QTimer user;
    // Serves two setups in a row. The first finds the box for the reverse order empty, ticks it
    // and accepts. The second finds it ticked, which is how the handler knows that it is its turn
    // to switch to a file, and cancels after a look at the buttons.
    QObject::connect(&user, &QTimer::timeout, [&] {
        auto* open = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!open || !open->isActiveWindow())
            return;
        auto* reverse = open->findChild<QCheckBox*>("reverse");
        if (!reverse->isChecked()) {
            reverse->setChecked(true);
            return open->accept();
        }
        const auto* color = open->findChild<QAbstractButton*>("color");
        wasGray = !color->isChecked();
        auto* outputs = open->findChild<QComboBox*>("printers");
        // The last entry stands for printing to a file. The color button is read before and after,
        // since the choice of color should come back once the gray printer is left.
        outputs->setCurrentIndex(outputs->count() - 1);
        isInColor = color->isChecked();
        isReversed = reverse->isChecked();
        open->reject();
    });
    user.start(10);
    EXPECT_TRUE(Printer().ExecuteSetupDialog(nullptr));
    EXPECT_FALSE(Printer().ExecuteSetupDialog(nullptr));
    EXPECT_TRUE(wasGray);
    EXPECT_TRUE(isInColor);
    EXPECT_TRUE(isReversed);
}

TEST(Printers, BeginWithTheirOwnPaperWhenTheUserChoosesThem) {
    if (TScheduler::Program().isEmpty())
        GTEST_SKIP() << "CUPS isn't installed";
    const TScheduler scheduler;
    const struct {
        const char *Before, *Chosen; // no name: a file
        // Letter is 11 inches high, which gives 3300. A file gets A4, 3508. The label has 252
        // points: 252 / 72 x 300 = 1050.
        int Height;                  // of the paper, in 1/300 inches
    } cases[] = {{"first", "gray", 3300}, {"label", "", 3508}, {"label", "label", 1050}};
    // The result must be the same whether or not the properties were opened in between, as they
    // have a paper setting too.
    for (const bool opensProperties : {false, true})
        for (const auto& [before, chosen, height] : cases) {
            TPrinter printer;
            printer.SetPrinterName(before);
            QTimer user;
            QObject::connect(&user, &QTimer::timeout, [&] {
                auto* open = qobject_cast<QDialog*>(QApplication::activeModalWidget());
                if (!open || !open->isActiveWindow())
                    return;
                auto* outputs = open->findChild<QComboBox*>("printers");
                if (!outputs) // the properties
                    return open->accept();
                outputs->setCurrentIndex(*chosen ? outputs->findText(chosen) : outputs->count() - 1);
                // Runs after the handler has returned, so it takes copies of the handler's
                // variables. The handler must be free to close the properties while the click is
                // waiting for them.
                QTimer::singleShot(0, open, [=] {
                    if (opensProperties)
                        open->findChild<QPushButton*>("properties")->click();
                    open->accept();
                });
            });
            user.start(10);
            EXPECT_TRUE(printer.ExecuteSetupDialog(nullptr));
            EXPECT_EQ(printer.Paper().Height(), height) << before << " -> " << chosen;
        }
}

TEST(Printers, ReachTheEdgesThatTheChosenPaperLetsThemReach) {
    if (TScheduler::Program().isEmpty())
        GTEST_SKIP() << "CUPS isn't installed";
    const TScheduler scheduler;
    TPrinter printer;
    printer.SetPrinterName("label");
    printer.SetOrientation(poLandscape);
    // The margin of 36 points is 36 / 72 x 300 = 150. It is at the bottom of the upright paper and
    // ends up on the left or the right when the page is turned. Both sides keep the distance, so
    // nothing is lost either way.
    EXPECT_EQ(-printer.Paper().Left, 150) << "half an inch, if CUPS turns the page to the left";
    EXPECT_EQ(printer.Paper().Right - printer.PageWidth(), 150) << "or to the right";
    // The user chooses the other paper, then cancels the properties and confirms them.
    for (const int openings : {1, 2}) {
        // Counts the times that the properties are still to be opened. In the first round they are
        // opened once, the second paper is chosen and accepted. In the second round they are
        // cancelled at 2 and accepted at 1, with the paper left as it is.
        int left = openings;
        QTimer user;
        QObject::connect(&user, &QTimer::timeout, [&] {
            auto* open = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            if (!open || !open->isActiveWindow())
                return;
            if (!open->findChild<QComboBox*>("printers")) { // the properties
                if (openings == 1)
                    open->findChild<QComboBox*>("pageSizeCombo")->setCurrentIndex(1);
                return left == 1 ? open->accept() : open->reject();
            }
            QTimer::singleShot(0, open, [&, open] {
                // The count goes down only after the click has returned, so the handler still sees
                // the right number while the properties are open. It is captured by reference for
                // that reason.
                for (; left > 0; --left)
                    open->findChild<QPushButton*>("properties")->click();
                open->accept();
            });
        });
        user.start(10);
        EXPECT_TRUE(printer.ExecuteSetupDialog(nullptr));
        // Equal heights mean that the page has no margin at the top or bottom.
        EXPECT_EQ(printer.PageHeight(), printer.Paper().Height()) << openings;
    }
}

}
