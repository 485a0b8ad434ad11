// A tab of the effect editor. By itself it has a control for each parameter in the effect's row of the table.
#pragma once

#include <QFileDialog>
#include <QWidget>

#include "dialogs/forms/captions.h"
#include "effects/effect_table.h"

class QGridLayout;
class QHBoxLayout;

namespace pixolan {

class TCanvas;
class TPixolanView;

class IEffectPageOwner {
public:
    virtual ~IEffectPageOwner() = default;
    virtual TPXImageEffect& EditedEffect() = 0;
    // The user has changed it.
    virtual void Edited() = 0;
    virtual TPXCaptions& Captions() = 0;
    // Shows what the effect in front works on, in px24RGB.
    virtual TPixolanView& SourceView() = 0;
    // A reduced copy of that.
    virtual const TPXBitmap& ReducedSource() = 0;
    virtual QString& FiltersFolder() = 0;
};

class TEffectPage : public QWidget {
public:
    TEffectPage(IEffectPageOwner& owner, const TEffectRow& row);

    // The page has come to the front.
    virtual void Enter() {}
    // Brings the controls in line with the record.
    void Fill();

    // The left mouse button on the source, in its pixels; these may lie beside it.
    virtual bool TakesMouse() const { return false; }
    virtual void Press(TPoint at) { Drag(at); }
    virtual void Drag(TPoint /*to*/) {}
    // Onto the source's view.
    virtual void DrawMarks(TCanvas& /*canvas*/) {}
    // Stands in place of the source; null for none. The form takes it over.
    virtual QWidget* Stage() { return nullptr; }

    const TEffectRow& Row;

protected:
    TPXImageEffect& Effect() const { return fOwner.EditedEffect(); }
    const TPXBitmap& Source() const;
    TSize SourceSize() const { return {Source().Width(), Source().Height()}; }
    // Changes the record for the user. While `Fill` runs nothing happens, so controls may tell of any change.
    void Edit(const std::function<void(TPXImageEffect&)>& change);
    // For `Fill` to call.
    void OnFill(std::function<void()> show) { fShow.push_back(std::move(show)); }
    // Below the table's controls.
    void AddBelow(QWidget* widget);
    // A button that asks for a file of settings, in the folder of the last one. The user is told what `use`
    // raises.
    void AddFileButton(TMsgLanguageWords caption, QFileDialog::AcceptMode mode, TMsgLanguageWords kind,
                       const char* extension, const std::function<void(const QString&)>& use);

    IEffectPageOwner& fOwner;
    QHBoxLayout* fColumns; // the last one has the table's controls

private:
    // Empty when the user cancels.
    QString AskForFile(QFileDialog::AcceptMode mode, TMsgLanguageWords kind, const char* extension);
    void AddParameter(const TEffectParameter& parameter);
    std::vector<QWidget*> NewNumberControls(const TEffectParameter& parameter);

    QGridLayout* fGrid;
    std::vector<std::function<void()>> fShow;
    bool fFilling = false;
};

// With the controls that are made by hand, for the effects that have such (color_pages.cpp,
// filter_pages.cpp, geometry_pages.cpp). Null for the others.
TEffectPage* NewColorPage(IEffectPageOwner& owner, const TEffectRow& row);
TEffectPage* NewFilterPage(IEffectPageOwner& owner, const TEffectRow& row);
TEffectPage* NewGeometryPage(IEffectPageOwner& owner, const TEffectRow& row);

}
