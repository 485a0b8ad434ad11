/*
 * Tests how the words of the user interface are found: built-in English, word files for other
 * languages, customised words and finally an event. A test writes word files into a temporary
 * folder, registers that folder and then selects the language; the lookups and Qt's own texts have
 * to follow. Language, plug-ins and words are global state, so the fixture starts the library
 * afresh after each test.
 */
#include <thread>

#include <QCoreApplication>
#include <QFile>
#include <QGuiApplication>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <QWidget>

#include <gtest/gtest.h>

#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "foundation/startup.h"
#include "platform/files/streams.h"
#include "platform/text/questions.h"

namespace pixolan {
namespace {

class Words : public testing::Test {
protected:
    // Shutting the library down and starting it again drops the languages, words and plug-ins of
    // this test, which the next one would otherwise find. The temporary folder still exists
    // meanwhile, as members are destroyed after this body.
    ~Words() override {
        LibraryStaticFinalize();
        LibraryStaticInitialize();
    }
    // The file is closed on return, so its text is on disk before anything reads it. A failed
    // assertion leaves only this function, and the calling test goes on.
    void WriteFile(const QString& name, const QByteArray& text) {
        QFile file(fFolder.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text);
    }
    QTemporaryDir fFolder;
    TPXGlobalSettings& fSettings = PXGlobalSettings();
};

// The numbers are fixed. A word inserted in the middle would shift all later ones, which samples
// spread over the range bring to light. The space at the start of 624 belongs to the text.
TEST_F(Words, EnglishTextsStandAtTheirNumbers) {
    const std::pair<int, const char*> cases[] = {
        {0, "Preview"},
        {3, "OK"},
        {5, "Live Preview"},
        {156, "Page %d of %d"},
        {302, "\"%s\" is not a valid folder"},
        {440, "Rotate 180°"},
        {475, "Display image at full size (100% zoom)"},
        {624, " Align selected layers to the edge of the left-most layer"},
        {918, "Specify Password for %s File"},
        {950, "Effect Origin"},
    };
    for (const auto& [number, text] : cases)
        EXPECT_EQ(LookupMsgWord(TMsgLanguageWords(number)), text) << number;
}

TEST_F(Words, QtSpeaksTheSameLanguage) {
    WriteFile("pxlang.de.txt", "PXMsg_Cancel=Abbrechen\n");
    WriteFile("pxlang.ar.txt", "PXMsg_Cancel=إلغاء\n");
    fSettings.RegisterPlugIns(fFolder.path(), {pxpiLanguages});
    // Asks Qt anew at each call, so the answer follows the language set last.
    const auto no = [] { return QCoreApplication::translate("QPlatformTheme", "&No"); };
    const std::tuple<TMsgLanguage, const char*, Qt::LayoutDirection> cases[] = {
        {msGerman, "&Nein", Qt::LeftToRight},
        {msArabic, "&لا", Qt::RightToLeft},
        {msFrench, "&No", Qt::LeftToRight}, // without our words in that language, Qt's aren't used either
        {msGerman, "&Nein", Qt::LeftToRight},
        {msEnglish, "&No", Qt::LeftToRight}};
    for (const auto& [language, expected, direction] : cases) {
        fSettings.SetMsgLanguage(language);
        EXPECT_EQ(no(), expected);
        EXPECT_EQ(QGuiApplication::layoutDirection(), direction) << language;
    }
}

TEST_F(Words, QtSpeaksItBeforeTheFirstPanelIsMade) {
    // Arabic is never selected here. Its file gives RegisterPlugIns() something to find while the
    // German one is still missing.
    WriteFile("pxlang.ar.txt", "PXMsg_Cancel=إلغاء\n");
    fSettings.RegisterPlugIns(fFolder.path(), {pxpiLanguages});
    fSettings.SetMsgLanguage(msGerman);
    const auto close = [] { return QCoreApplication::translate("QPlatformTheme", "Close"); };
    EXPECT_EQ(close(), "Close");
    WriteFile("pxlang.de.txt", "PXMsg_Cancel=Abbrechen\n");
    // German was selected before its file existed. Loading the folder again makes that choice take
    // effect without another SetMsgLanguage().
    InitLanguagePlugIn(fFolder.path(), true);
    EXPECT_EQ(close(), "Schließen");
}

TEST_F(Words, FileErrorsSpeakTheUsersLanguage) {
    WriteFile("pxlang.de.txt", "PXMsg_CannotOpenX=„%s“ lässt sich nicht öffnen\n");
    fSettings.RegisterPlugIns(fFolder.path(), {pxpiLanguages});
    fSettings.SetMsgLanguage(msGerman);
    try {
        // The file name holds a %s itself. It must come out unchanged, so the finished message may
        // not be used as a format again.
        TFileStream("/100%s", fmOpenRead);
        FAIL();
    } catch (const EFileError& error) {
        EXPECT_TRUE(error.Text().startsWith("„/100%s“ lässt sich nicht öffnen: "))
            << qPrintable(error.Text());
    }
}

TEST_F(Words, AWordFileTranslatesWhatItHolds) {
    // A line is split at its first equals sign, so the value of PXMsg_Size keeps its own one and
    // the space at the end. An empty value leaves the English word in place, and unknown names and
    // lines without an equals sign are passed over.
    WriteFile(QStringLiteral("pxlang.de.txt"),
              "# German\nPXMsg_Cancel=Abbrechen\r\nPXMsg_Size=Größe = \nPXMsg_OK=\n"
              "PXMsg_NoSuchWord=x\nnonsense\n");
    WriteFile(QStringLiteral("pxlang.xx.txt"), "PXMsg_Cancel=x\n");
    // No folder has been registered yet, so there is no German to select.
    EXPECT_THROW(fSettings.SetMsgLanguage(msGerman), EPXException);
    EXPECT_EQ(fSettings.RegisterPlugIns(fFolder.path(), {pxpiLanguages}).Has(pxpiLanguages), true);
    fSettings.SetMsgLanguage(msGerman);
    EXPECT_EQ(LookupMsgWord(PXMsg_Cancel), "Abbrechen");
    EXPECT_EQ(LookupMsgWord(PXMsg_Size), "Größe = ");
    EXPECT_EQ(LookupMsgWord(PXMsg_OK), "OK");
    EXPECT_EQ(LookupMsgWord(PXMsg_Save), "Save");
    fSettings.SetMsgLanguage(msEnglish);
    EXPECT_EQ(LookupMsgWord(PXMsg_Cancel), "Cancel");
}

TEST_F(Words, AWordFileLiesBesideTheProgram) {
    QFile file(QCoreApplication::applicationDirPath() + "/pxlang.sl.txt");
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    // The program's folder is shared with other tests, so the file has to go even if an assertion
    // leaves early.
    const QScopeGuard gone([&] { file.remove(); });
    file.write("PXMsg_ReplaceExistingFileX=%s?\n");
    file.close();
    fSettings.SetMsgLanguage(msSlovenian);
    EXPECT_EQ(QuestionText(quReplaceFile), "%s?");
}

TEST_F(Words, CustomisedWordsWinAndTheEventHasTheLastSay) {
    SetCustomizedWord(msEnglish, PXMsg_Save, QStringLiteral("Keep"));
    // An empty word doesn't take back the one set before.
    SetCustomizedWord(msEnglish, PXMsg_Save, {});
    // The bytes are read in the code page of the given language: in Greek they are the capitals
    // alpha and beta expected below.
    SetCustomizedWordA(msGreek, PXMsg_Save, "\xC1\xC2");
    EXPECT_EQ(LookupMsgWord(PXMsg_Save), "Keep");
    // Handlers of each settings object are asked, not only those of the global one. They get the
    // word after customising and may change it.
    TPXGlobalSettings other;
    other.OnGetLanguageWord = [](TMsgLanguageWords msg, QString& word) {
        if (msg == PXMsg_Save)
            word += '!';
    };
    EXPECT_EQ(LookupMsgWord(PXMsg_Save), "Keep!");
    WriteFile(QStringLiteral("pxlang.el.txt"), "PXMsg_Cancel=x\n");
    fSettings.RegisterPlugIns(fFolder.path(), {pxpiLanguages});
    fSettings.SetMsgLanguage(msGreek);
    EXPECT_EQ(LookupMsgWord(PXMsg_Save), "ΑΒ!");
}

TEST_F(Words, ManyThreadsLookUpWhileOneChanges) {
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; ++t)
        threads.emplace_back([this, t] {
            for (int i = 0; i < 300; ++i) {
                // The writer sets the same word again and again, so each reader must see "Cancel"
                // at any moment. Anything else means that a lookup met a half-finished change.
                if (t == 0)
                    SetCustomizedWord(msEnglish, PXMsg_Cancel, QStringLiteral("Cancel"));
                EXPECT_EQ(LookupMsgWord(PXMsg_Cancel), "Cancel");
                EXPECT_EQ(fSettings.ActiveJPEGEngine(i % 2), pxenDLL);
                fSettings.AppendDLLLoadingLog(QStringLiteral("x"));
            }
        });
    // The threads use the fixture and its settings, so they have to end before the test does.
    for (std::thread& thread : threads)
        thread.join();
}

struct TLabel : QObject, IPXLanguageUpdatable {
    explicit TLabel(QObject* parent) : QObject(parent) {}
    void UpdateLanguage() override { ++Updates; }
    int Updates = 0;
};

TEST_F(Words, AChangedLanguageReachesWhatLiesDeepInsideWindows) {
    QWidget window;
    auto* page = new QWidget(&window);
    // A plain QObject lies between the label and the page, so a search through widgets alone would
    // miss the label. The window owns them all and deletes them.
    TLabel* label = new TLabel(new QObject(page));
    fSettings.SetMsgLanguage(msEnglish);
    // Selecting the same language again is no change and must not update the label a second time.
    fSettings.SetMsgLanguage(msEnglish);
    EXPECT_EQ(label->Updates, 1);
}

}

}
