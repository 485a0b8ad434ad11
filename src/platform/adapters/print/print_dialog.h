// Qt's print dialog with what it lacks. Only this dialog knows how Qt's is made up.
#pragma once

#include <vector>

#include <QPointer>
#include <QPrintDialog>

#include "platform/engines/print_engine.h"

class QComboBox;

namespace pixolan {

// Returns the name of the printer, or nothing for a file.
QString OutputOf(const QPrinter& printer);
QString OutputOf(const TPrinterSettings& settings);
// Whether the margins are as small as the paper allows.
bool IsToEdge(const QPageLayout& page);

class TPrintDialog final : public QPrintDialog {
public:
    // `settings` are those that were chosen before. `file` is proposed as the name for printing to a file.
    TPrintDialog(QPrinter& printer, const TPrinterSettings& settings, const QString& file, QWidget* parent);

    // One of these is called before `Run`. Pages are counted from 0, and `currentPage` is -1 if there is
    // none.
    void OfferSetup(const QString& title);
    void OfferPages(int pageCount, int currentPage);

    // Returns false when the user cancels.
    bool Run();
    const std::vector<int>& ChosenPages() const { return fChosenPages; }
    // Whether the user has confirmed the properties of the chosen printer. Otherwise the printer now has its
    // defaults in place of what was chosen before.
    bool HasConfirmedProperties() const { return !fConfirmed.isNull(); }

    void accept() override;

private:
    void PrepareProperties();
    void KeepMarginsSmall(const QDialog& properties, const QComboBox& papers) const;

    const TPrinterSettings& fSettings;
    QPointer<QDialog> fConfirmed; // Qt deletes the properties when the printer changes
    int fCurrentPage = -1;
    std::vector<int> fChosenPages; // at first all
};

}
