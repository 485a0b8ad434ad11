// Small dialogs for objects in a text. They return nothing if the user cancels.
#pragma once

#include <optional>

#include <QStringList>

#include "layers/rich_edit/rich_edit_types.h"
#include "layers/rich_text/text_objects.h"

namespace pixolan {

std::optional<TCreateInfo> ChooseObjectFile(QWidget* parent);
std::optional<QString> ChoosePasteFormat(QWidget* parent, const QStringList& formats);
// Returns the new size of the object in twips.
std::optional<TSize> ShowObjectProperties(QWidget* parent, const TPXTextObject& object);

}
