/*
 * Finds the text of a word in the current language and carries out a change of language. Texts
 * come from the built-in English table, from word files that are read as a plug-in at the first
 * need, and from words that the program customizes; the last two share one store behind a
 * reader-writer lock. A lookup settles the language, has the files loaded, picks a text under the
 * lock and then lets the event handlers change it. A new language also switches Qt's own
 * translation before the windows update.
 */
#include "foundation/pxwords.h"

#include <array>
#include <map>
#include <mutex>
#include <shared_mutex>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QGuiApplication>
#include <QHash>
#include <QLibraryInfo>
#include <QLocale>
#include <QPointer>
#include <QStandardPaths>
#include <QTranslator>

#include "foundation/pxsettings.h"
#include "foundation/pxvision.h"
#include "platform/events.h"
#include "platform/text/charsets.h"
#include "platform/text/questions.h"

namespace pixolan {

namespace {

constexpr const char16_t* EnglishWords[] = {
#define PX_WORD(name, text) text,
#include "foundation/text/words.inc"
#undef PX_WORD
};
// Both arrays come from the same list and are indexed by word number. This catches a wrong number
// of entries, but not a wrong order.
static_assert(std::size(EnglishWords) == PXMsg_Count);

constexpr const char* WordNames[] = {
#define PX_WORD(name, text) #name,
#include "foundation/text/words.inc"
#undef PX_WORD
};

struct TLanguageInfo {
    const char* Code; // as in the name of its word file
    QLocale::Language Locale;
    const char* CodePage;
};
// Indexed by TMsgLanguage, so the rows must keep the order of that enumeration. Chinese has two
// rows with the same Locale, which CurrentMsgLanguage tells apart by script.
constexpr TLanguageInfo Languages[] = {
    {"", QLocale::AnyLanguage, "CP1252"},       {"en", QLocale::English, "CP1252"},
    {"it", QLocale::Italian, "CP1252"},         {"de", QLocale::German, "CP1252"},
    {"es", QLocale::Spanish, "CP1252"},         {"fr", QLocale::French, "CP1252"},
    {"pt", QLocale::Portuguese, "CP1252"},      {"el", QLocale::Greek, "CP1253"},
    {"ru", QLocale::Russian, "CP1251"},         {"nl", QLocale::Dutch, "CP1252"},
    {"sv", QLocale::Swedish, "CP1252"},         {"pl", QLocale::Polish, "CP1250"},
    {"ja", QLocale::Japanese, "CP932"},         {"cs", QLocale::Czech, "CP1250"},
    {"fi", QLocale::Finnish, "CP1252"},         {"fa", QLocale::Persian, "CP1256"},
    {"zh", QLocale::Chinese, "CP936"},          {"zh_TW", QLocale::Chinese, "CP950"},
    {"da", QLocale::Danish, "CP1252"},          {"tr", QLocale::Turkish, "CP1254"},
    {"ko", QLocale::Korean, "CP949"},           {"hu", QLocale::Hungarian, "CP1250"},
    {"ar", QLocale::Arabic, "CP1256"},          {"sr", QLocale::Serbian, "CP1250"},
    {"nb", QLocale::NorwegianBokmal, "CP1252"}, {"sl", QLocale::Slovenian, "CP1250"},
    {"user", QLocale::AnyLanguage, "CP1252"},
};
static_assert(std::size(Languages) == msUser + 1);

using TWords = std::map<TMsgLanguageWords, QString>;

// The words. They are looked up on any thread, also while a file is loaded or a word is changed.
struct TWordStore {
    // Guards both maps. It is not recursive: code that holds it must not call a function that
    // locks it again.
    std::shared_mutex Lock;
    std::map<TMsgLanguage, TWords> FromFiles;
    std::map<TMsgLanguage, TWords> Customized;
};

TWordStore& Store() {
    static TWordStore store;
    return store;
}

// The result points into the map, so the caller must hold the store's lock until the text is
// copied.
const QString* FindWord(const std::map<TMsgLanguage, TWords>& words, TMsgLanguage language,
                        TMsgLanguageWords word) {
    const auto table = words.find(language);
    if (table == words.end())
        return nullptr;
    const auto found = table->second.find(word);
    return found == table->second.end() ? nullptr : &found->second;
}

TWords ReadWordFile(const QString& fileName) {
    static const QHash<QByteArray, int> numbers = [] {
        QHash<QByteArray, int> result;
        for (int i = 0; i < PXMsg_Count; ++i)
            result.insert(WordNames[i], i);
        return result;
    }();
    TWords words;
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly | QIODevice::Text))
        return words;
    while (!file.atEnd()) {
        QByteArray line = file.readLine();
        if (line.endsWith('\n'))
            line.chop(1);
        // Only the first sign separates: "N=a=b" gives the word N the text "a=b". Spaces around
        // the name are dropped, those in the text are kept.
        const qsizetype sign = line.indexOf('=');
        const int number = sign < 0 ? -1 : numbers.value(line.left(sign).trimmed(), -1);
        // Unknown names and empty texts are skipped, so that such a word falls back to English
        // instead of showing nothing. If a name occurs twice, the later line counts.
        if (number >= 0 && sign + 1 < line.size())
            words[TMsgLanguageWords(number)] = QString::fromUtf8(line.mid(sign + 1));
    }
    return words;
}

// Returns the language of a word file, or msSystem for a file with another name.
TMsgLanguage LanguageOfFile(const QFileInfo& file) {
    // "pxlang.de.txt" has the parts "pxlang", "de" and "txt" and yields the language with the code
    // "de". Case matters except in the extension: "pxlang.DE.txt" yields msSystem, and the caller
    // skips it.
    const QStringList parts = file.fileName().split('.');
    if (parts.size() == 3 && parts[0] == QStringLiteral("pxlang") &&
        parts[2].compare("txt", Qt::CaseInsensitive) == 0)
        for (int i = msEnglish; i <= msUser; ++i)
            if (parts[1] == QLatin1String(Languages[i].Code))
                return TMsgLanguage(i);
    return msSystem;
}

QFileInfoList WordFiles(const QString& folderOrFile) {
    const QFileInfo given(folderOrFile);
    if (!folderOrFile.isEmpty() && given.isFile())
        return {given};
    // The order of search is the given folder, the program's folder, then the shared data folders
    // of the system.
    QStringList folders = QStandardPaths::standardLocations(QStandardPaths::GenericDataLocation);
    for (QString& folder : folders)
        folder += QStringLiteral("/pixolan");
    folders.prepend(QCoreApplication::applicationDirPath());
    if (!folderOrFile.isEmpty())
        folders.prepend(folderOrFile);
    // The first folder with a word file supplies all of them; files from several folders are not
    // mixed.
    for (const QString& folder : folders) {
        const QFileInfoList files = QDir(folder).entryInfoList({QStringLiteral("pxlang.*.txt")}, QDir::Files);
        if (!files.isEmpty())
            return files;
    }
    return {};
}

bool IsUserEnglish() {
    // The C locale, which names no real language, counts as English.
    const QLocale::Language language = QLocale::system().language();
    return language == QLocale::English || language == QLocale::C;
}

// Makes Qt use the current language where Qt has a translation: on the buttons of questions and in its
// dialogs for files, colours and fonts. In Arabic and Hebrew, windows are mirrored.
void FollowLanguageInQt() {
    // The translator belongs to the application, which may delete it first; the QPointer is null
    // then. Deleting it here also removes it from the application, so the old language is gone
    // even if nothing replaces it.
    static QPointer<QTranslator> current;
    delete current;
    const TMsgLanguage language = PXGlobalSettings().CurrentMsgLanguage();
    // The lock is held only for this test. Installing a translator sends events to the windows,
    // and these may look up words and need the lock themselves.
    const bool hasWords = [language, &store = Store()] {
        std::shared_lock lock(store.Lock);
        return store.FromFiles.contains(language);
    }();
    // The code "user" names no locale, so the user's own language takes that of the system.
    const QLocale locale = language == msUser ? QLocale::system() : QLocale(Languages[language].Code);
    static bool isMirrored = false; // by this function; the program may mirror its windows itself
    const bool isRightToLeft = hasWords && locale.textDirection() == Qt::RightToLeft;
    // Touches the direction only when this function's own wish changes: from German to Arabic it
    // is set, from Arabic to Persian it stays, and back to German it becomes automatic again.
    if (std::exchange(isMirrored, isRightToLeft) != isRightToLeft)
        QGuiApplication::setLayoutDirection(isRightToLeft ? Qt::RightToLeft : Qt::LayoutDirectionAuto);
    // Without words from a file, Qt gets no translation either, so its dialogs do not switch to a
    // language that the files lack.
    if (!hasWords)
        return;
    auto words = std::make_unique<QTranslator>(QCoreApplication::instance());
    // Once loaded, the translator is left to the application as its parent; if loading fails, the
    // unique_ptr deletes it.
    if (words->load(locale, "qtbase", "_", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(current = words.release());
}
}

QString LookupMsgWord(TMsgLanguageWords word) {
    if (word >= PXMsg_Count)
        return {};
    const TMsgLanguage language = PXGlobalSettings().CurrentMsgLanguage();
    // Must come before the lock below, because loading the word files locks the store exclusively.
    // English needs no files.
    if (language != msEnglish)
        PXGlobalSettings().PlugInAvailable({pxpiLanguages});

    QString text;
    {
        TWordStore& store = Store();
        std::shared_lock lock(store.Lock);
        // The program's own word comes first, then the one from a file, then the program's English
        // word, then the built-in one. A German word without any translation thus still shows a
        // customized English text.
        if (const QString* own = FindWord(store.Customized, language, word))
            text = *own;
        else if (const QString* translated = FindWord(store.FromFiles, language, word))
            text = *translated;
        else if (const QString* english = FindWord(store.Customized, msEnglish, word))
            text = *english;
        else
            text = QString::fromUtf16(EnglishWords[word]);
    }
    // The handlers run after the lock is released, so they may look up or customize words
    // themselves. Each works on the same text, in turn.
    for (const TPXGetLanguageWordEvent& change :
         TPXGlobalSettings::HandlersOf(&TPXGlobalSettings::OnGetLanguageWord))
        CallHandler(change, word, text);
    return text;
}

QString TranslateText(const QString& english) {
    // Built from the built-in English texts, so customized English is not recognized. Where two
    // words share a text, the later one is found.
    static const QHash<QString, TMsgLanguageWords> numbers = [] {
        QHash<QString, TMsgLanguageWords> result;
        for (int i = 0; i < PXMsg_Count; ++i)
            result.insert(QString::fromUtf16(EnglishWords[i]), TMsgLanguageWords(i));
        return result;
    }();
    const auto found = numbers.constFind(english);
    return found == numbers.cend() ? english : LookupMsgWord(*found);
}

QString TranslatedQuestion(TQuestion question) {
    // Indexed by TQuestion, so the words must keep the order of its values.
    constexpr TMsgLanguageWords words[quCount] = {PXMsg_ReplaceExistingFileX,
                                                  PXMsg_MoveXToTheWastebasket,
                                                  PXMsg_DeleteXForGood,
                                                  PXMsg_XFiles,
                                                  PXMsg_XFolders,
                                                  PXMsg_XFilesAndFolders,
                                                  PXMsg_PrintSetup};
    return LookupMsgWord(words[question]);
}

void SetCustomizedWord(TMsgLanguage language, TMsgLanguageWords word, const QString& text) {
    // An empty English text is refused, since it would blank the word in other languages that fall
    // back to it. In another language an empty text is stored and hides the word there.
    if (word >= PXMsg_Count || (language == msEnglish && text.isEmpty()))
        return;
    TWordStore& store = Store();
    std::unique_lock lock(store.Lock);
    store.Customized[language][word] = text;
}

void SetCustomizedWordA(TMsgLanguage language, TMsgLanguageWords word, const QByteArray& ansiText) {
    const char* codePage = Languages[language <= msUser ? language : 0].CodePage;
    // Bytes that cannot be decoded with the language's code page are taken as Latin-1, which has a
    // character for each byte value.
    SetCustomizedWord(language, word,
                      DecodeAnyText(ansiText, codePage).value_or(QString::fromLatin1(ansiText)));
}

void ClearCustomizedWords() {
    TWordStore& store = Store();
    std::unique_lock lock(store.Lock);
    store.Customized.clear();
}

void InitLanguagePlugIn(const QString& folderOrFile, bool reload) {
    // Has to happen before the lock is taken here, as FreeLanguagePlugIn takes it too.
    if (reload)
        FreeLanguagePlugIn();
    TWordStore& store = Store();
    // Held while the files are read: a second thread that asks meanwhile waits, then finds the
    // words and returns without reading them again.
    std::unique_lock lock(store.Lock);
    if (!store.FromFiles.empty())
        return;
    const TPXGlobalSettings& settings = PXGlobalSettings();
    settings.AppendDLLLoadingLog(QStringLiteral("PXLANG INITIALIZATION..."), true);
    for (const QFileInfo& file : WordFiles(folderOrFile)) {
        const TMsgLanguage language = LanguageOfFile(file);
        if (language == msSystem)
            continue;
        TWords words = ReadWordFile(file.filePath());
        settings.AppendDLLLoadingLog(QStringLiteral("%1: %2 words").arg(file.filePath()).arg(words.size()));
        // A file without usable words leaves no entry, so a filled map means that at least one
        // word was read.
        if (!words.empty())
            store.FromFiles[language] = std::move(words);
    }
    const bool hasWords = !store.FromFiles.empty();
    // FollowLanguageInQt locks the store as well and runs directly when this is the GUI thread;
    // with the lock still held it would wait for itself.
    lock.unlock();
    // On the GUI thread this happens at once, as some widgets take their texts from Qt only when they are
    // made. Any other thread that asks for a word leaves it to the GUI thread.
    if (hasWords)
        QMetaObject::invokeMethod(QCoreApplication::instance(), FollowLanguageInQt);
}

void FreeLanguagePlugIn() {
    TWordStore& store = Store();
    std::unique_lock lock(store.Lock);
    // Customized words stay. The empty map makes the next InitLanguagePlugIn read the files again.
    store.FromFiles.clear();
}

bool LoadLanguagePlugIn(const QString& folder, bool raiseError) {
    // Returns at once when words are there already; `folder` has no effect then.
    InitLanguagePlugIn(folder, false);
    TWordStore& store = Store();
    std::shared_lock lock(store.Lock);
    if (store.FromFiles.empty() && raiseError)
        throw EPXException(QStringLiteral("A library file (%1) required for language support was not found")
                               .arg(QStringLiteral("pxlang.*.txt")));
    // True when there are words for at least one language, which need not be the current one.
    return !store.FromFiles.empty();
}

bool LanguagePlugInAvailable(bool useExeFolder, bool raiseError) {
    return LoadPlugIn(pxpiLanguages, PlugInFolder(useExeFolder), raiseError);
}

void TPXGlobalSettings::SetMsgLanguage(TMsgLanguage language) {
    if (language == MsgLanguage())
        return;
    // Raised before anything is changed, so a missing word file leaves the old language in force.
    // On a system that is not English no exception is asked for, and words without a translation
    // appear in English.
    if (language != msEnglish && language != msSystem && IsUserEnglish())
        PlugInAvailable({pxpiLanguages}, true);
    // The order matters: FollowLanguageInQt reads the new value, and the windows should find Qt's
    // new translation when they update.
    Values().MsgLanguage = language;
    FollowLanguageInQt();
    UpdateLanguage();
}

TMsgLanguage TPXGlobalSettings::CurrentMsgLanguage() const {
    if (MsgLanguage() != msSystem)
        return MsgLanguage();
    const QLocale locale = QLocale::system();
    // The loop below would find the first Chinese row for both scripts, and Nynorsk has no row of
    // its own, so these are decided beforehand.
    if (locale.language() == QLocale::Chinese)
        return locale.script() == QLocale::TraditionalHanScript ? msChineseTraditional : msChinese;
    if (locale.language() == QLocale::NorwegianNynorsk)
        return msNorwegian;
    // Stops before msUser, which matches no system language. A system set to Hebrew finds no row
    // and gets English.
    for (int i = msEnglish; i < msUser; ++i)
        if (Languages[i].Locale == locale.language())
            return TMsgLanguage(i);
    return msEnglish;
}

bool TPXGlobalSettings::MsgLanguage_IsEnglish() const {
    // Differs from comparing CurrentMsgLanguage with msEnglish: on a Hebrew system that one falls
    // back to English, while this returns false.
    return MsgLanguage() == msEnglish || (MsgLanguage() == msSystem && IsUserEnglish());
}

QString TPXGlobalSettings::MsgLanguage_IfEnglish(const QString& english, const QString& other) const {
    return MsgLanguage_IsEnglish() ? english : other;
}

TMsgLanguages TPXGlobalSettings::GetLanguages() const {
    // msUser is not among them; a program that uses it has to set it itself.
    return {msSystem,   msEnglish, msArabic,    msChinese,   msChineseTraditional,
            msCzech,    msDanish,  msDutch,     msFarsi,     msFinnish,
            msFrench,   msGerman,  msGreek,     msHungarian, msItalian,
            msJapanese, msKorean,  msNorwegian, msPolish,    msPortuguese,
            msRussian,  msSerbian, msSlovenian, msSpanish,   msSwedish,
            msTurkish};
}

QString TPXGlobalSettings::MeasureUnits(TPXUnits unit) const {
    static_assert(PXMsg_UnitMiles - PXMsg_UnitPixels == pxuMiles, "the words have the order of the units");
    const QString own = Read(Values().MeasureUnits.at(unit));
    // Null means that no name was set, while a text that is empty but not null counts as the
    // program's own. Otherwise the unit is added to the first unit word: pxuMiles leads to
    // PXMsg_UnitMiles.
    return own.isNull() ? LookupMsgWord(TMsgLanguageWords(PXMsg_UnitPixels + int(unit))) : own;
}

QString TPXGlobalSettings::GetLanguageWord(TMsgLanguageWords msg) const {
    return LookupMsgWord(msg);
}

void TPXGlobalSettings::SetLanguageWord(TMsgLanguage language, TMsgLanguageWords msg,
                                        const QString& translation) {
    SetCustomizedWord(language, msg, translation);
}

void TPXGlobalSettings::SetLanguageWordA(TMsgLanguage language, TMsgLanguageWords msg,
                                         const QByteArray& translation) {
    SetCustomizedWordA(language, msg, translation);
}

}
