// Ties each control of the layer frame to the property that it stands for.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include <QStringList>

#include "dialogs/properties/layer_frame.h"
#include "dialogs/properties/layer_snapshot.h"
#include "layers/model/layer_types.h"

namespace pixolan {

class TPXTextLayer;

class TLayerFields {
public:
    // Called when the user has changed a control. `isTyped` means that more input is likely to follow.
    using TEditEvent = std::function<void(bool isTyped)>;

    TLayerFields(TPXBaseLayerPropsFrame& frame, TEditEvent onEdit);

    // Fills the controls, and discards pending edits. Null stands for no layer.
    void Load(TPXLayer* layer);
    bool IsLoading() const { return fLoading; }
    bool HasEdits() const;
    void DropEdits();
    // Writes only what the user has changed.
    void Store(TPXLayer& layer);
    // Shows what else the edits have changed. Call this after `Store`, when the view is up to date.
    void ShowConsequences(TPXLayer& layer);
    // Writes those lines of the Advanced tab that the user has changed.
    void StorePropertyLines(TPXLayer& layer);

private:
    using TStep = std::function<void(TPXLayer&)>;
    using TKinds = TSet<TPXLayerKind>;

    struct TField {
        const QWidget* Control;
        TKinds Kinds;
        TStep Load;
        TStep Store;
        bool IsEdited = false;
        bool WasJustStored = false;
        bool FollowsOthers = false;
    };

    // `Layer` is the class of the layers that have the property. Fields are loaded and stored in the order in
    // which they were added.
    template <typename Layer = TPXLayer, typename Loader, typename Storer>
    TField& Add(QWidget* control, Loader load, Storer store);
    // Adds a control that shows one value of the layer without conversion.
    template <typename Layer = TPXLayer, typename Control, typename Getter, typename Setter>
    TField& Tie(Control* control, Getter get, Setter set);
    // Adds a control that is loaded together with `box`, and stored only while that is ticked.
    template <typename Control, typename Setter>
    void TieDetail(const QCheckBox* box, Control* control, Setter set);
    void Watch(QWidget* control);
    void Edited(const QWidget* control, bool isTyped);
    // Adds a rule by which the user's edit of a control changes other controls at once.
    template <typename Control, typename Signal>
    void Rule(Control* control, Signal signal, std::function<void()> rule);

    void AddGeneral();
    void AddPlace();
    void AddStyle();
    void AddEffects();
    void AddFont(TKinds kinds, QSpinBox* size, TPXColorButton* color, QCheckBox* bold, QCheckBox* italic);
    void AddShape();
    void AddLine();
    void AddText();
    void AddAngle();
    void StoreSize(TPXLayer& layer, const QSpinBox* side);
    void LoadFormattedText(TPXTextLayer& layer);
    void LoadPropertyLines(TPXLayer& layer);

    TPXBaseLayerPropsFrame& fFrame;
    const TEditEvent fTellEdit;
    std::vector<TField> fFields;
    std::vector<const QWidget*> fWatched;
    QStringList fPropertyLines;
    TPXLayerKind fKind = pxlkImage;
    bool fLoading = false;
    const QSpinBox* fResizedBy = nullptr;        // the field that a size is being typed into
    std::unique_ptr<TLayerSnapshot> fBeforeSize; // the layer before that
    std::array<double, 4> fSizedTo{};            // size and place after the last step
};

}
