// The controls that the open and the save dialog add to Qt's, and the loading of the selected file into them.
#pragma once

#include <array>

#include <QElapsedTimer>

#include "dialogs/forms/captions.h"
#include "foundation/definitions/file_types.h"

class QProgressBar;
class QToolButton;

namespace pixolan {

class TIOParams;
class TOpenPixolanDialog;
class TPixolanMView;
class TPixolanView;

class TPXFilePreview {
public:
    // Follows the properties of the dialog, whose window must take ownership of the two panels.
    explicit TPXFilePreview(TOpenPixolanDialog& dialog);

    // Called before each run. Without `showPicture`, only the texts of the lower panel are shown.
    void Prepare(bool showPicture);
    // If the file is no picture, the preview stays empty without a message. Events are handled while a file
    // is read, and showing another file replaces it.
    void Show(const QString& fileName);
    void Clear();

    QWidget* PicturePanel;
    QWidget* InfoPanel;
    QCheckBox* PreviewCheck;
    QPushButton* AdvancedButton; // hidden until the save dialog wants it

private:
    void MakePicturePanel();
    void MakeThumbnails();
    void MakeInfoPanel();
    void ApplyBackground();

    void Leave();
    void Empty();
    void Load(bool loadImage, bool fullSize);
    void LoadPreview(bool loadImage, bool fullSize);
    bool LoadParams();
    bool LoadPicture(bool fullSize, TIOFileType type, int frames);
    bool LoadFrames();
    void ShowFrameInfo(int frame);
    void Play(bool playing);
    void ShowLabels(const TIOParams* params);
    void ShowProgress(int percent);

    int Zoom() const; // percent; -1 fits
    void UpdatePreviewZoom();
    void ShowPreviewWindow();

    TOpenPixolanDialog& fDialog;
    TPXCaptions fCaptions;
    QComboBox* fZoomComboBox;
    QToolButton* fPreviewButton;
    QToolButton* fPlayButton;
    TPixolanView* fPixolanView;
    TPixolanMView* fPixolanMView;
    QProgressBar* fProgressBar;
    std::array<QLabel*, 3> fPicLabels;
    std::array<QLabel*, 2> fInfoLabels;

    bool fShowPicture = true;
    QString fFileName;
    int64_t fFileSize = 0;
    int fFrames = 0;
    bool fPreviewIsFullSize = true;
    bool fLoading = false;
    bool fLeft = false; // the file that is being read is no longer wanted
    QElapsedTimer fLoadingTime;
};

}
