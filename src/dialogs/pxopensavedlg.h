// The dialogs that ask for a picture to open or for a name to save under, with a preview of the selected
// file.
//
//   the window, its list and its places        files/common_dialog.cpp
//   filter, running, the chosen names          files/open_dialog.cpp
//   the preview                                files/file_preview.cpp
//   saving, with the options of the format     files/save_dialog.cpp
//   the methods of the IO components           files/io_file_dialogs.cpp
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include <QPointer>
#include <QStringList>

#include "foundation/pxxDefs.h"
#include "io/component/io_types.h"
#include "platform/events.h"

class QCheckBox;
class QComboBox;
class QFileDialog;
class QLineEdit;
class QWidget;

namespace pixolan {

class TIOParams;
class TOpenPixolanDialog;
class TPixolanIO;
class TPixolanMIO;
class TPXFilePreview;
class TPXView;

// clang-format off
enum TPXCommonDialogView : uint8_t {
    pxdvDefault, pxdvSmallIcons, pxdvMediumIcons, pxdvLargeIcons, pxdvExtraLargeIcons, pxdvTiles, pxdvList,
    pxdvDetails
};

// Only the options in the first two lines have an effect; the others are just stored.
enum TOpenOption : uint8_t {
    ofOverwritePrompt, ofAllowMultiSelect, ofCreatePrompt, ofNoReadOnlyReturn, ofNoDereferenceLinks,
    ofEnableSizing, ofForceShowHidden, ofExtensionDifferent,
    ofReadOnly, ofHideReadOnly, ofNoChangeDir, ofShowHelp, ofNoValidate, ofPathMustExist, ofFileMustExist,
    ofShareAware, ofNoTestFileCreate, ofNoNetworkButton, ofNoLongNames, ofOldStyleDialog, ofEnableIncludeNotify,
    ofDontAddToRecent
};
// clang-format on
using TOpenOptions = TSet<TOpenOption>;

enum TFileEditStyle : uint8_t { fsEdit, fsComboBox };
enum TPXDBorderStyle : uint8_t { pxpsDefault, pxpsCropped, pxpsCropShadow, pxpsSoftShadow };
enum TPXPreviewSize : uint8_t { pxspDefault, pxspTall, pxspLarge };

enum TPXSaveDlgOption : uint8_t { sdShowPreview, sdShowAdvanced };
using TPXSaveDlgOpt = TSet<TPXSaveDlgOption, uint8_t>;

// Loads the file into the viewer in place of the dialog. With `paramsOnly`, only fills the parameters of the
// viewer's IO component.
using TPXFileDlgPreviewEvent = std::function<void(TOpenPixolanDialog& sender, TPXView& viewer,
                                                  const QString& fileName, bool paramsOnly)>;

// Owns the window, which is kept from one run to the next.
class TPXCommonDialog : public TEventSource {
public:
    virtual ~TPXCommonDialog();
    TPXCommonDialog(const TPXCommonDialog&) = delete;
    TPXCommonDialog& operator=(const TPXCommonDialog&) = delete;

    // Returns when the user has decided: true if a file was chosen.
    virtual bool Execute() = 0;
    // The window while it is open, else null.
    QFileDialog* Handle() const { return fRunning ? fWindow.get() : nullptr; }

    bool ShowPlacesBar = true;
    TPXCommonDialogView FileView = pxdvDefault;
    // Whether there is a row below the list, and texts below the preview.
    bool ExtendedDialog = true;
    bool Ctl3D = false;  // stored without effect
    int HelpContext = 0; // stored without effect

    TNotifyEvent OnShow;
    TNotifyEvent OnClose;

protected:
    TPXCommonDialog();

    // Runs the window above the active one. Returns true if it was accepted.
    bool TaskModalDialog();
    virtual void DoShow();
    virtual void DoClose();
    // Called when the user has confirmed, before Qt checks the name and asks whether to replace a file.
    virtual void CompleteName() = 0;
    // Called with the complete name. If the result is false, the dialog stays open, and Qt asks nothing.
    virtual bool AcceptsName() { return true; }
    // Called after Qt's questions.
    virtual bool DoCanClose() = 0;

    QFileDialog& Window() const { return *fWindow; }
    QLineEdit& NameEdit() const;
    QComboBox& TypeList() const;
    void Notify(const TNotifyEvent& event);

private:
    class TWindow;

    void ApplyFileView();

    std::unique_ptr<QFileDialog> fWindow;
    bool fRunning = false;
};

// Only regular files are shown and accepted: reading a pipe or a device may never end.
class TOpenPixolanDialog : public TPXCommonDialog {
public:
    TOpenPixolanDialog();
    ~TOpenPixolanDialog() override;

    bool Execute() override;

    // ---- Names --------------------------------------------------------------------------------------------

    // Before the dialog opens, the preselected name; while it is open, the one that is currently selected;
    // afterwards, the chosen one.
    QString FileName() const;
    void SetFileName(const QString& fileName) { fFileName = fileName; }
    QString FileNameW() const { return FileName(); }
    const QStringList& Files() const { return fFiles; }
    const QStringList& FilesW() const { return fFiles; }
    // The frame of the file that the user selected among its thumbnails.
    int SelectedFrame = 0;
    const QString& InitialDir() const { return fInitialDir; }
    void SetInitialDir(const QString& folder);
    // The extension for names without one, until the user chooses another type. If empty, it is that of the
    // type.
    QString DefaultExt;
    QString Title;
    QStringList HistoryList; // folders
    TOpenOptions Options{ofHideReadOnly, ofEnableSizing};
    TFileEditStyle FileEditStyle = fsEdit; // stored without effect
    // Uses the desktop's own dialog, which has no preview and sends no events.
    bool ModernDialog = false;

    // ---- Types (see platform/desktop/dialog_filter.h) -----------------------------------------------------

    QString Filter() const { return AutoSetFilter() ? DefaultFilter() : fFilter; }
    // An empty filter switches `AutoSetFilter` on, any other switches it off.
    void SetFilter(const QString& filter);
    bool AutoSetFilter() const { return fAutoSetFilter; }
    void SetAutoSetFilter(bool automatic);
    // Built from the registered formats and the next three members.
    virtual QString DefaultFilter() const;
    TPXShowFormats ShowFormats = pxsfImagesAndVideos;
    TIOFileType AutoSetFilterFileType = -1; // above 0: this format alone
    QString ExtendedFilters;
    // The selected entry, counted from 1. When the dialog opens, the file name and `FilterDefault` take
    // precedence.
    int FilterIndex() const;
    void SetFilterIndex(int index) { fFilterIndex = index; }
    TIOFileType FilterDefault = -1;

    // ---- Preview ------------------------------------------------------------------------------------------

    TPXPreviewSize PreviewSize = pxspDefault;
    TPXDBorderStyle PreviewBorderStyle = pxpsDefault;
    TResampleFilter ZoomFilter;
    bool ShowAllFrames = true;
    bool AlwaysAnimate = false;
    bool GetExifThumbnail = false;
    bool AutoAdjustDPI = false;
    bool FilteredAdjustDPI = false;
    // Panels to which programs can add controls.
    QWidget& PicturePanel() const;
    QWidget& InfoPanel() const;
    QCheckBox& PreviewCheck() const;

    // ---- Events -------------------------------------------------------------------------------------------

    TNotifyEvent OnSelectionChange;
    TNotifyEvent OnFolderChange;
    TNotifyEvent OnTypeChange;
    std::function<void(void* Sender, bool& canClose)> OnCanClose;
    TNotifyEvent OnCreateCustomControls;
    TNotifyEvent OnDestroyCustomControls;
    TPXFileDlgPreviewEvent OnPreviewFile;

protected:
    virtual bool IsSaveDialog() const { return false; }
    // Called between the two events for custom controls.
    virtual bool Run();
    // `usualExtension` selects the type when `FilterDefault` doesn't.
    bool RunWindow(bool showPreview, const QString& usualExtension);
    void DoShow() override;
    void CompleteName() override;
    bool DoCanClose() override;
    virtual void DoSelectionChange();
    virtual void DoTypeChange();
    virtual void DoFolderChange();

    QString BuildFilter(TPXShowFormats formats) const;
    // Returns the extension with its dot, in lower case. Empty if the name doesn't end in that of a known
    // type.
    QString ExtensionOf(const QString& fileName) const;
    // Returns the extension that the selected name has or would be given.
    QString CurrentExtension() const;
    TPXFilePreview& Preview() const { return *fPreview; }

private:
    bool RunModern();
    int InitialFilterIndex(const QString& usualExtension) const;
    bool MayReturn(const QString& fileName);

    std::unique_ptr<TPXFilePreview> fPreview;
    QString fFileName;
    QStringList fFiles;
    QString fInitialDir;
    QString fFilter;
    bool fAutoSetFilter = true;
    int fFilterIndex = 1;
    // Valid while the dialog is open
    QString fShownFilter;
    QString fMissingExtension; // with its dot
    QString fLastSelection;
};

// The Advanced button edits the save parameters of the attached component. Cancelling the dialog restores
// them.
class TSavePixolanDialog : public TOpenPixolanDialog {
public:
    TSavePixolanDialog();
    ~TSavePixolanDialog() override;

    // Not owned. A component must exist until it is detached or the dialog is destroyed; a view, of one image
    // or of many, may be destroyed at any time. If a list has no images, `Execute` returns false at once.
    void SetAttachedPixolanIO(TPixolanIO* io);
    void SetAttachedPixolanIO(TPixolanMIO* mio);
    void SetAttachedPixolanIO(TPXView* view);
    void SetAttachedPixolanIO(std::nullptr_t);
    // These return what is attached, or the component of the attached view. At most one of them is not null.
    TPixolanIO* AttachedPixolanIO() const;
    TPixolanMIO* AttachedPixolanMIO() const;

    TPXSaveDlgOpt ExOptions{sdShowPreview, sdShowAdvanced};
    // Whether a list of images is only offered formats that hold several.
    bool AutoMultiOnly = true;
    QString DefaultFilter() const override;

protected:
    bool IsSaveDialog() const override { return true; }
    bool Run() override;
    void DoShow() override;
    bool AcceptsName() override;
    bool DoCanClose() override;
    void DoSelectionChange() override;
    void DoTypeChange() override;
    virtual void AdjustNameToType();

private:
    struct TAdvancedPages {
        TPreviewParams Pages;
        TIOFileType FileType = 0;
    };
    TAdvancedPages AdvancedPagesOfName() const;
    void UpdateAdvancedButton();
    void ShowAdvanced();
    // Returns null if there is no such image.
    TIOParams* WorkingParams(int image) const;
    void RememberParams(int images);
    void RestoreParams();

    TPixolanIO* fIO = nullptr;
    TPixolanMIO* fMIO = nullptr;
    QPointer<QObject> fView;
    std::vector<std::unique_ptr<TIOParams>> fSnapshot; // by image
    QString fNameBeforeTypeChange;
};

}
