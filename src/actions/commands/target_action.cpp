/*
 * Builds a command's label from translated words and fixed texts, and settles what happens to a
 * target of unknown type.
 */
#include "actions/commands/target_action.h"

#include "foundation/pxsettings.h"

namespace pixolan {

QString TPhrase::Text() const {
    QString text;
    for (const TPiece& piece : fPieces) {
        // Unused pieces have neither word nor text and add nothing.
        if (piece.Word != PXMsg_Count)
            text += LookupMsgWord(piece.Word);
        else if (piece.Text && (!piece.EnglishOnly || PXGlobalSettings().MsgLanguage_IsEnglish()))
            text += QString::fromUtf8(piece.Text);
    }
    return text;
}

void RefuseActionTarget() {
    throw EPXException("Invalid class typecast");
}

bool TakesOwnViewForUnknownTarget() {
    return PXGlobalSettings().EnableDLLMode();
}

}
