/*
 * Runs the open and save dialogs for the components that read and write pictures, and returns the
 * chosen names, or nothing if the user cancels. The options of the caller are completed first, for
 * a single picture with the folder and name of its file, and are then copied to the dialog
 * together with settings of the component. A dialog handles events while it is open, so the
 * component may be destroyed meanwhile, and the code must check this before using it again.
 */
#include <QObject>

#include "dialogs/pxopensavedlg.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "io/archives/archive_paths.h"
#include "io/editing/way_back.h"
#include "io/formats/file_formats.h"
#include "io/formats/video_masks.h"
#include "io/picture/image_index.h"
#include "io/pxmio.h"
#include "platform/desktop/dialog_filter.h"
#include "platform/files/free_file_name.h"

namespace pixolan {

namespace {

// A template, because TPixolanIO and TPixolanMIO are both passed here and only need to have the
// two DPI members in common.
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

// Unless the caller specifies a place, the dialog opens in the folder of the picture's file, or of the
// archive that contains it.
TPixolanIO::TFileDialogOptions BesidePicture(TPixolanIO& io, TPixolanIO::TFileDialogOptions options) {
    // The stored name may carry the index of a page, which is no part of the path and is removed
    // first.
    const QString name = SplitFileNameAndIndex(io.Params().Filename).Name,
                  folder = ExtractFilePath(GetArchiveFileOfPath(name, true));
    // A name given by the caller counts as a place, too. If the picture's folder no longer exists,
    // the options stay unchanged.
    if (options.InitialDir.isEmpty() && options.InitialFileName.isEmpty() && IsDirectoryPath(folder))
        options.InitialDir = folder;
    return options;
}

// Returns the picture's name with the extension of the offered type.
QString NameToPropose(const QString& pictureName, TIOFileType offered) {
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(offered);
    if (!format || GetFileTypeByFileName(pictureName) == offered)
        return ExtractFileName(pictureName);
    const QString name = ExtractFileName(pictureName);
    // Only a known extension is replaced. With "jpg" as the new one, "beach.png" becomes
    // "beach.jpg", but "Letter v1.2" becomes "Letter v1.2.jpg", as ".2" is no picture type.
    const QString masks = GetFileFormatMasks(true, true, true) + ';' + UnlistedFilmMasks;
    return name.chopped(ExtensionInFilter(name, masks).size()) + QLatin1Char('.') +
           format->SuitableExtension();
}

template <typename Component>
QString AskWhereToSave(Component& component, const QObject* view,
                       const TPixolanIO::TFileDialogOptions& options) {
    TSavePixolanDialog dialog;
    Prepare(dialog, component, options);
    if (options.OverwritePrompt)
        dialog.Options.Include(ofOverwritePrompt);
    dialog.SetAttachedPixolanIO(&component);
    // If the view is closed meanwhile, its component is destroyed, too.
    const QObject whileOpen;
    // The connection ends with whileOpen, which is declared after the dialog and so destroyed
    // before it. The handler therefore can't reach a dialog that is gone. Without a view there is
    // nothing to watch.
    if (view)
        QObject::connect(view, &QObject::destroyed, &whileOpen,
                         [&] { dialog.SetAttachedPixolanIO(nullptr); });
    return dialog.Execute() ? dialog.FileName() : QString();
}

}

QString TPixolanIO::ExecuteOpenDialog(const TFileDialogOptions& options) {
    TOpenPixolanDialog dialog;
    Prepare(dialog, *this, BesidePicture(*this, options));
    // Expires if this object is destroyed while the dialog is open. After that, no member may be
    // used.
    const std::weak_ptr<const void> life = Life();
    if (!dialog.Execute() || life.expired())
        return {};
    Params().SetImageIndex(dialog.SelectedFrame);
    Params().TieImageIndexTo(dialog.FileName());
    return dialog.FileName();
}

QString TPixolanIO::ExecuteSaveDialog(const TFileDialogOptions& options) {
    TFileDialogOptions place = BesidePicture(*this, options);
    // The name is proposed even if the picture's folder no longer exists and the dialog opens elsewhere.
    if (options.InitialDir.isEmpty() && options.InitialFileName.isEmpty() && !Params().Filename.isEmpty()) {
        // The type must be settled before the name, whose extension follows from it.
        if (place.DefaultFileType <= 0)
            place.DefaultFileType = TypeToPropose(*this);
        place.InitialFileName = NameToPropose(Params().Filename, place.DefaultFileType);
        // If the file contains more than this picture, such as other pages, pressing Enter once too often
        // must not replace it.
        if (!TakesWholeFile(WayBackInto(Params().Filename, *this)))
            place.InitialFileName = ExtractFileName(FreeFileName(place.InitialDir + place.InitialFileName));
    }
    AwaitsSave = true; // the user may cancel
    // The cast gives null if no view is attached, and the dialog then runs without watching one.
    return AskWhereToSave(*this, dynamic_cast<QObject*>(AttachedPixolan()), place);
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
