// A tab of the effect editor. By default it has a control for each parameter in the effect's table row.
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
    // Called when the user has changed the effect.
    virtual void Edited() = 0;
    virtual TPXCaptions& Captions() = 0;
    // Shows the picture that the current effect works on, in px24RGB or px48RGB.
    virtual TPixolanView& SourceView() = 0;
    // A reduced copy of that picture.
    virtual const TPXBitmap& ReducedSource() = 0;
    virtual QString& FiltersFolder() = 0;
};

class TEffectPage : public QWidget {
public:
    TEffectPage(IEffectPageOwner& owner, const TEffectRow& row);

    // Called when this page becomes the current one.
    virtual void Enter() {}
    // Updates the controls from the effect.
    void Fill();

    // Whether the page uses the left mouse button on the source. The points passed below are in pixels of the
    // source, and may lie outside it.
    virtual bool TakesMouse() const { return false; }
    virtual void Press(TPoint at) { Drag(at); }
    virtual void Drag(TPoint /*to*/) {}
    // Draws onto the view of the source.
    virtual void DrawMarks(TCanvas& /*canvas*/) {}
    // Returns a widget that replaces the source, or null. The form takes ownership.
    virtual QWidget* Stage() { return nullptr; }

    const TEffectRow& Row;

protected:
    TPXImageEffect& Effect() const { return fOwner.EditedEffect(); }
    const TPXBitmap& Source() const;
    TSize SourceSize() const { return {Source().Width(), Source().Height()}; }
    // Changes the effect on behalf of the user. It does nothing while `Fill` runs, so controls may report any
    // change.
    void Edit(const std::function<void(TPXImageEffect&)>& change);
    // Adds a function that `Fill` calls.
    void OnFill(std::function<void()> show) { fShow.push_back(std::move(show)); }
    // Adds a widget below the controls of the table.
    void AddBelow(QWidget* widget);
    // Adds a button that asks for a settings file, beginning in the folder of the last one. Exceptions from
    // `use` are shown to the user.
    void AddFileButton(TMsgLanguageWords caption, QFileDialog::AcceptMode mode, TMsgLanguageWords kind,
                       const char* extension, const std::function<void(const QString&)>& use);

    IEffectPageOwner& fOwner;
    QHBoxLayout* fColumns; // the last one has the table's controls

private:
    // Returns an empty name if the user cancels.
    QString AskForFile(QFileDialog::AcceptMode mode, TMsgLanguageWords kind, const char* extension);
    void AddParameter(const TEffectParameter& parameter);
    std::vector<QWidget*> NewNumberControls(const TEffectParameter& parameter);

    QGridLayout* fGrid;
    std::vector<std::function<void()>> fShow;
    bool fFilling = false;
};

// These create pages with additional controls, for the effects that need them (color_pages.cpp,
// filter_pages.cpp, geometry_pages.cpp). They return null for all others.
TEffectPage* NewColorPage(IEffectPageOwner& owner, const TEffectRow& row);
TEffectPage* NewFilterPage(IEffectPageOwner& owner, const TEffectRow& row);
TEffectPage* NewGeometryPage(IEffectPageOwner& owner, const TEffectRow& row);

}
