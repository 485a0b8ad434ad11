// The words of the user interface, each looked up by its number in the language of the settings.
//
// English is built in. Another language is a plain text file, pxlang.<code>.txt (pxlang.de.txt), with lines
// such as `PXMsg_Cancel=Abbrechen` in UTF-8. Words that it leaves out stay English.
#pragma once

#include <QString>

#include "foundation/definitions/enumerations.h"

namespace pixolan {

enum TMsgLanguageWords : uint16_t {
#define PX_WORD(name, text) name,
#include "foundation/text/words.inc"
#undef PX_WORD
    PXMsg_Count
};
static_assert(PXMsg_EffectOrigin == 950, "the numbers of words are fixed: new ones go to the end");

// Returns the word in the current language. Callable from any thread.
QString LookupMsgWord(TMsgLanguageWords word);

// Translates a text that the code names in English, such as the reason of a failure. Texts that aren't among
// the words come back unchanged.
QString TranslateText(const QString& english);

// Returns the text of a question that the platform asks the user (SetQuestionTexts).
enum TQuestion : uint8_t;
QString TranslatedQuestion(TQuestion question);

// Overrides a word in one language. An empty text changes nothing in English; in other languages it makes the
// word empty.
void SetCustomizedWord(TMsgLanguage language, TMsgLanguageWords word, const QString& text);
// Does the same with text in the language's old code page.
void SetCustomizedWordA(TMsgLanguage language, TMsgLanguageWords word, const QByteArray& ansiText);
// Called when the library shuts down.
void ClearCustomizedWords();

// Loads the word files of a folder, or one word file, unless words have been loaded already. `reload` forgets
// those first.
void InitLanguagePlugIn(const QString& folderOrFile, bool reload);
void FreeLanguagePlugIn();
// Returns false when no word file is found; with `raiseError` that raises EPXException.
bool LoadLanguagePlugIn(const QString& folder, bool raiseError);
bool LanguagePlugInAvailable(bool useExeFolder, bool raiseError);

}
