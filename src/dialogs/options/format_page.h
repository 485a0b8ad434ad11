// A page with the save options of one format.
#pragma once

#include <span>

#include <QWidget>

#include "dialogs/forms/captions.h"
#include "io/component/io_types.h"
#include "params/io_params.h"

class QFormLayout;
class QLineEdit;
class QSpinBox;

namespace pixolan {

class TPXColorButton;

class IFormatPageOwner {
public:
    virtual TIOParams& EditedParams() = 0;
    virtual TPXPixelFormat SourceFormat() = 0;
    // `changesResult` means that the pixels or the size of the file may have changed.
    virtual void Edited(bool changesResult) = 0;
    // Called when the chosen colours require this pixel format.
    virtual void Imply(TPXPixelFormat format) = 0;
    // Returns the palette of the picture as it would be saved; empty if it has none.
    virtual std::span<const TRGB> ResultPalette() = 0;

protected:
    ~IFormatPageOwner() = default;
};

// An entry of a list of colour depths.
struct TColorDepth {
    int BitsPerSample;
    int SamplesPerPixel;
    TPXPixelFormat Format;
};

// Each control writes only its own parameter, and only when the user changes it, so values that a control
// can't show are kept.
class TFormatPage : public QWidget {
public:
    const QString Title;
    const TPreviewParam Kind;
    const TIOFileType FileType;

    // Shows the parameters in the controls.
    void Fill();
    void SetSimplified(bool simplified);

protected:
    TFormatPage(IFormatPageOwner& owner, TPXCaptions& captions, const QString& title, TPreviewParam kind,
                TIOFileType fileType);

    template <typename T>
    struct TAccess {
        std::function<T()> Get;
        std::function<void(T)> Set;
    };
    // Returns access to a simple parameter as a number, a bool or a text.
    template <typename T, typename Field>
    static TAccess<T> As(Field& field) {
        return {[&field] { return T(field); }, [&field](T value) { field = Field(value); }};
    }
    static TAccess<QString> AsText(QByteArray& ansi);

    // These begin a new column or group for the controls that are added next. A simplified page hides the
    // group.
    void BeginColumn();
    void BeginAdvancedGroup(TMsgLanguageWords title = PXMsg_Advanced);
    // Hides the row of the control on a simplified page.
    template <typename Control>
    Control* Advanced(Control* control) {
        fAdvancedRows.emplace_back(fRows, control);
        return control;
    }
    // `name` is the control's object name. A list shows nothing if the index is out of range.
    QComboBox* AddList(const char* name, TMsgLanguageWords label, const std::vector<TPXWording>& items,
                       TAccess<int> access);
    QCheckBox* AddCheckBox(const char* name, TMsgLanguageWords label, TAccess<bool> access);
    QLineEdit* AddText(const char* name, TMsgLanguageWords label, TAccess<QString> access);
    TPXColorButton* AddColor(const char* name, TMsgLanguageWords label, TRGB& color);
    // Adds a number with a slider beside it.
    void AddTrack(const char* name, TMsgLanguageWords label, int maximum, TAccess<int> access);
    QSpinBox* NewNumber(const char* name, int minimum, int maximum, TAccess<int> access,
                        bool changesResult = true);
    // Adds several controls side by side.
    QWidget* AddRow(TMsgLanguageWords label, std::initializer_list<QWidget*> controls);

    // Call this when a control sends its signal. It does nothing while the page is being filled.
    void Store(const std::function<void()>& store, bool changesResult = true);
    void OnFill(std::function<void()> fill) { fFills.push_back(std::move(fill)); }
    void SetDepth(const TColorDepth& depth);

    IFormatPageOwner& fOwner;
    TIOParams& fParams;
    TPXCaptions& fCaptions;

private:
    QFormLayout* fRows = nullptr;
    std::vector<std::function<void()>> fFills;
    std::vector<std::pair<QFormLayout*, QWidget*>> fAdvancedRows;
    std::vector<QWidget*> fAdvancedGroups;
    std::vector<TRGB> fPalette;
    bool fFilling = false;
};

}
