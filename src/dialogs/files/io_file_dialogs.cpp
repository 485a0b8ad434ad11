#include <QObject>

#include "dialogs/pxopensavedlg.h"
#include "foundation/pxsettings.h"
#include "io/pxmio.h"

namespace pixolan {

namespace {

template <typename Component>
void Prepare(TOpenPixolanDialog& dialog, const Component& component,
             const TPixolanIO::TFileDialogOptions& options) {
    dialog.ModernDialog = PXGlobalSettings().UseWindowsOpenSaveDialogs();
    dialog.SetInitialDir(options.InitialDir);
    dialog.SetFileName(options.InitialFileName);
    dialog.Title = options.Title;
    dialog.SetFilter(options.Filter);
    dialog.ExtendedFilters = options.ExtendedFilters;
    dialog.SetFilterIndex(options.FilterIndex);
    dialog.FilterDefault = options.DefaultFileType;
    dialog.AutoSetFilterFileType = options.LimitToFileType;
    dialog.ShowFormats = options.ShowFormats;
    dialog.AlwaysAnimate = options.AlwaysAnimate;
    dialog.AutoAdjustDPI = component.AutoAdjustDPI;
    dialog.FilteredAdjustDPI = component.FilteredAdjustDPI;
}

template <typename Component>
QString AskWhereToSave(Component& component, const QObject* view,
                       const TPixolanIO::TFileDialogOptions& options) {
    TSavePixolanDialog dialog;
    Prepare(dialog, component, options);
    if (options.OverwritePrompt)
        dialog.Options.Include(ofOverwritePrompt);
    dialog.SetAttachedPixolanIO(&component);
    // A view that is closed meanwhile takes its component with it.
    const QObject whileOpen;
    if (view)
        QObject::connect(view, &QObject::destroyed, &whileOpen,
                         [&] { dialog.SetAttachedPixolanIO(nullptr); });
    return dialog.Execute() ? dialog.FileName() : QString();
}

}

QString TPixolanIO::ExecuteOpenDialog(const TFileDialogOptions& options) {
    TOpenPixolanDialog dialog;
    Prepare(dialog, *this, options);
    if (!dialog.Execute())
        return {};
    Params().SetImageIndex(dialog.SelectedFrame);
    Params().TieImageIndexTo(dialog.FileName());
    return dialog.FileName();
}

QString TPixolanIO::ExecuteSaveDialog(const TFileDialogOptions& options) {
    return AskWhereToSave(*this, dynamic_cast<QObject*>(AttachedPixolan()), options);
}

QStringList TPixolanMIO::ExecuteOpenDialog(const TPixolanIO::TFileDialogOptions& options, bool multiSelect) {
    TOpenPixolanDialog dialog;
    Prepare(dialog, *this, options);
    if (multiSelect)
        dialog.Options.Include(ofAllowMultiSelect);
    dialog.Execute();
    return dialog.Files();
}

QString TPixolanMIO::ExecuteSaveDialog(const TPixolanIO::TFileDialogOptions& options) {
    return AskWhereToSave(*this, dynamic_cast<QObject*>(AttachedMView()), options);
}

}
