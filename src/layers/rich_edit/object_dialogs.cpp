/*
 * Asks the user about objects through modal forms that live on the stack of each function. The
 * functions add rows to a TFieldsDialog, call its Execute, which appends the buttons and waits,
 * and read the widgets afterwards while the dialog still exists.
 */
#include "layers/rich_edit/object_dialogs.h"

#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QLocale>
#include <QPushButton>
#include <QSpinBox>

#include "foundation/pxwords.h"
#include "platform/desktop/dialogs.h"
#include "platform/desktop/windows.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Rows of fields above OK and Cancel.
class TFieldsDialog : public QDialog {
public:
    TFieldsDialog(QWidget* parent, const QString& title) : QDialog(parent) { setWindowTitle(title); }

    // Returns the field with its own type, so that callers can go on setting it up. The dialog
    // owns it through the layout, and nobody has to delete it.
    template <typename TField>
    TField* Add(TMsgLanguageWords caption, TField* field) {
        fRows->addRow(LookupMsgWord(caption) + u':', field);
        return field;
    }
    template <typename TField>
    TField* Add(TField* field) {
        fRows->addRow(field);
        return field;
    }
    void AddFact(TMsgLanguageWords caption, const QString& text) {
        // The text may come from the object, such as a file name. Characters like < are shown and
        // not taken for markup.
        Add(caption, new QLabel(text))->setTextFormat(Qt::PlainText);
    }

    // To be called once and after the other rows were added, as it appends the buttons at the
    // bottom.
    bool Execute() {
        auto* buttons = Add(new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel));
        buttons->button(QDialogButtonBox::Ok)->setText(LookupMsgWord(PXMsg_OK));
        buttons->button(QDialogButtonBox::Cancel)->setText(LookupMsgWord(PXMsg_Cancel));
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
        return ExecuteModal(*this);
    }

private:
    QFormLayout* fRows = new QFormLayout(this);
};

}

std::optional<TCreateInfo> ChooseObjectFile(QWidget* parent) {
    TFieldsDialog dialog(parent, LookupMsgWord(PXMsg_InsertObject));
    auto* row = dialog.Add(PXMsg_File, new QHBoxLayout);
    auto* name = new QLineEdit;
    auto* browse = new QPushButton(QStringLiteral("..."));
    name->setMinimumWidth(280);
    // Buttons in a dialog are automatic defaults, so Enter in the name field could open the file
    // dialog instead of pressing OK.
    browse->setAutoDefault(false);
    row->addWidget(name);
    row->addWidget(browse);
    QObject::connect(browse, &QPushButton::clicked, name, [name] {
        if (const QString chosen = ExecuteOpenDialog({.Filter = "All Files|*.*", .FileName = name->text()});
            !chosen.isEmpty())
            name->setText(chosen);
    });
    const auto* link = dialog.Add(new QCheckBox(QStringLiteral("Link")));
    const auto* icon = dialog.Add(new QCheckBox(QStringLiteral("Display as icon")));
    // OK without a name counts as a cancel.
    if (!dialog.Execute() || name->text().isEmpty())
        return std::nullopt;
    return TCreateInfo{.CreateType = link->isChecked() ? ctLinkToFile : ctFromFile,
                       .ShowAsIcon = icon->isChecked(),
                       .FileName = name->text()};
}

std::optional<QString> ChoosePasteFormat(QWidget* parent, const QStringList& formats) {
    TFieldsDialog dialog(parent, LookupMsgWord(PXMsg_PasteSpecial));
    auto* list = dialog.Add(new QListWidget);
    list->addItems(formats);
    // Selects the first format, so that OK works at once. If the list is empty the row is -1, and
    // value() then gives an empty string.
    list->setCurrentRow(0);
    QObject::connect(list, &QListWidget::itemDoubleClicked, &dialog, &QDialog::accept);
    return dialog.Execute() ? std::optional(formats.value(list->currentRow())) : std::nullopt;
}

std::optional<TSize> ShowObjectProperties(QWidget* parent, const TPXTextObject& object) {
    const QString type = object.Kind == TPXObjectKind::Picture ? QStringLiteral("Picture") : object.Class;
    TFieldsDialog dialog(parent, FormatText(QStringLiteral("%s Properties"), type));
    const std::optional<TPXPackedFile> file = UnpackFile(object);
    dialog.AddFact(PXMsg_Type, type);
    if (file)
        dialog.AddFact(PXMsg_File, file->Name);
    // A linked object gets no size row. A packed file counts with its content alone, other objects
    // with their data and picture together.
    if (object.Kind != TPXObjectKind::Linked)
        dialog.AddFact(PXMsg_Size,
                       QLocale().formattedDataSize(file ? file->Content.size()
                                                        : object.Data.size() + object.Picture.size()));
    // Returns a function that reads the field after the dialog has closed. An untouched field
    // gives back the exact twips, since pixels round them: with 15 twips per pixel, 1000 twips
    // show as 66, which would come back as 990. Changed to 67, the field gives 1005.
    const auto addSide = [&](TMsgLanguageWords caption, int twips) {
        auto* field = dialog.Add(caption, new QSpinBox);
        field->setRange(1, LongestTwips / TwipsPerPixel);
        field->setValue(twips / TwipsPerPixel);
        field->setEnabled(!object.FixedSize);
        return [field, twips] {
            return field->value() == twips / TwipsPerPixel ? twips : field->value() * TwipsPerPixel;
        };
    };
    const auto width = addSide(PXMsg_Width, object.Size.Width),
               height = addSide(PXMsg_Height, object.Size.Height);
    return dialog.Execute() ? std::optional(TSize{width(), height()}) : std::nullopt;
}

}
