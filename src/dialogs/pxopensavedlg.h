// The dialogs that ask for a picture to open or for a name to save under, and show the file that is selected.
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

// Those of the first two lines take effect here; the others are only kept.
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

// Fills the viewer, or with `paramsOnly` just the parameters of its IO component, in the dialog's place.
using TPXFileDlgPreviewEvent = std::function<void(TOpenPixolanDialog& sender, TPXView& viewer,
                                                  const QString& fileName, bool paramsOnly)>;

// Owns the window, which lasts from one run to the next.
class TPXCommonDialog : public TEventSource {
public:
    virtual ~TPXCommonDialog();
    TPXCommonDialog(const TPXCommonDialog&) = delete;
    TPXCommonDialog& operator=(const TPXCommonDialog&) = delete;

    // Returns when the user has decided. True when a file was chosen.
    virtual bool Execute() = 0;
    // The window while it is open, else null.
    QFileDialog* Handle() const { return fRunning ? fWindow.get() : nullptr; }

    bool ShowPlacesBar = true;
    TPXCommonDialogView FileView = pxdvDefault;
    // With the row below the list and the texts below the preview.
    bool ExtendedDialog = true;
    bool Ctl3D = false;  // only kept
    int HelpContext = 0; // only kept

    TNotifyEvent OnShow;
    TNotifyEvent OnClose;

protected:
    TPXCommonDialog();

    // Above the active window. True when it was accepted.
    bool TaskModalDialog();
    virtual void DoShow();
    virtual void DoClose();
    // The user has confirmed; Qt has yet to check the name and to ask before replacing a file.
    virtual void CompleteName() = 0;
    // After Qt's questions.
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

    // Preselected before, chosen afterwards, and selected at this moment while the dialog is open.
    QString FileName() const;
    void SetFileName(const QString& fileName) { fFileName = fileName; }
    QString FileNameW() const { return FileName(); }
    const QStringList& Files() const { return fFiles; }
    const QStringList& FilesW() const { return fFiles; }
    // The frame of the file that the user selected among its thumbnails.
    int SelectedFrame = 0;
    const QString& InitialDir() const { return fInitialDir; }
    void SetInitialDir(const QString& folder);
    // For a name without one, until the user chooses another type. Empty: that of the type.
    QString DefaultExt;
    QString Title;
    QStringList HistoryList; // folders
    TOpenOptions Options{ofHideReadOnly, ofEnableSizing};
    TFileEditStyle FileEditStyle = fsEdit; // only kept
    // The desktop's own dialog, without preview and events.
    bool ModernDialog = false;

    // ---- Types (see platform/desktop/dialog_filter.h) -----------------------------------------------------

    QString Filter() const { return AutoSetFilter() ? DefaultFilter() : fFilter; }
    // An empty one switches `AutoSetFilter` on, any other off.
    void SetFilter(const QString& filter);
    bool AutoSetFilter() const { return fAutoSetFilter; }
    void SetAutoSetFilter(bool automatic);
    // Made of the registered formats and the next three.
    virtual QString DefaultFilter() const;
    TPXShowFormats ShowFormats = pxsfImagesAndVideos;
    TIOFileType AutoSetFilterFileType = -1; // above 0: this format alone
    QString ExtendedFilters;
    // The entry that is selected, from 1. At the start the file name and `FilterDefault` go before it.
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
    // For controls of one's own.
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
    // Between the two events for custom controls.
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
    // With its dot, in lower case; empty for a name that ends in no known type's.
    QString ExtensionOf(const QString& fileName) const;
    // What the selected name ends in, or would be given.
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
    // While it is open
    QString fShownFilter;
    QString fMissingExtension; // with its dot
    QString fLastSelection;
};

// Its Advanced button edits the save parameters of the attached component. Cancelling takes that back.
class TSavePixolanDialog : public TOpenPixolanDialog {
public:
    TSavePixolanDialog();
    ~TSavePixolanDialog() override;

    // Borrowed. A component must last until it is detached or the dialog goes; a view, of one image or of
    // many, may go at any time. A list without images makes `Execute` answer False at once.
    void SetAttachedPixolanIO(TPixolanIO* io);
    void SetAttachedPixolanIO(TPixolanMIO* mio);
    void SetAttachedPixolanIO(TPXView* view);
    void SetAttachedPixolanIO(std::nullptr_t);
    // What is attached, or the component of the attached view. One of them at most.
    TPixolanIO* AttachedPixolanIO() const;
    TPixolanMIO* AttachedPixolanMIO() const;

    TPXSaveDlgOpt ExOptions{sdShowPreview, sdShowAdvanced};
    // For a list of images only formats that hold several.
    bool AutoMultiOnly = true;
    QString DefaultFilter() const override;

protected:
    bool IsSaveDialog() const override { return true; }
    bool Run() override;
    void DoShow() override;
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
    // Null for an image that there isn't.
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
