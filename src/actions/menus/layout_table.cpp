/*
 * Works out which groups and facts apply to a view, so that a static list of entries can be
 * matched to its state, and helps to set up dialogs for documents and to collect custom buttons.
 */
#include "actions/menus/layout_table.h"

#include <set>

#include "actions/pxxActions.h"
#include "layers/kinds/text_layer.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr TPixolanViewButtons DocumentGroups{
    ivbImageOpen,      ivbImageSave,          ivbImageSeek,   ivbImagePrint,      ivbImageZoom,
    ivbImageClipboard, ivbMouseZoomAndScroll, ivbMouseSelect, ivbImageEditRotate, ivbImageEditOther};

// KindOf casts a layer's kind straight to a fact, so the two enumerations must keep the same
// numbers.
static_assert(int(ifImageLayer) == pxlkImage && int(ifText) == pxlkText && int(ifAngle) == pxlkAngle);

TFacts KindOf(const TPXLayer& layer) {
    const auto* text = dynamic_cast<const TPXTextLayer*>(&layer);
    return text && !text->IsFormatted() ? TFacts{ifText, ifPlainText} : TFacts{TFact(layer.Kind())};
}

}

// Without a view, the facts are those of a picture with multiple selection and no layer kind.
TLayout LayoutForView(std::span<const TEntry> entries, TPixolanView* view, TPixolanViewButtons buttons) {
    const bool pdf = view && view->IsPdfViewerEnabled();
    if (pdf)
        buttons = buttons * DocumentGroups;
    TFacts facts = view ? KindOf(view->FirstSelectedLayer()) : TFacts{};
    facts.Include(pdf ? ifPdf : ifPicture);
    // A document without the rotation group turns just its view.
    facts.Include(pdf && !buttons.Has(ivbImageEditRotate) ? ifTurnsView : ifTurnsPicture);
    if (!view || view->LayerOptions().Has(loAllowMultiSelect))
        facts.Include(ifMultiSelect);
    if (!buttons.Has(ivbImageOpen))
        facts.Include(ifNoImageOpen);
    if (!buttons.Has(ivbImageSave))
        facts.Include(ifNoImageSave);
    return {entries, buttons, facts};
}

void PreferDocuments(TPXAction& action) {
    if (auto* save = dynamic_cast<TPixolanViewPromptToSave*>(&action))
        save->DefaultFilter = ioPDF;
    else if (auto* open = dynamic_cast<TPixolanViewPromptToOpen*>(&action))
        open->LimitToFileType = ioPDF;
}

std::vector<TPXCustomButton> CustomButtonsBefore(int id,
                                                 const std::function<void(int, TPXCustomButton&)>& ask) {
    std::vector<TPXCustomButton> buttons;
    // Each answer becomes the next question. If 1000 yields 9001, 9001 yields 9002 and 9002 yields
    // 9001 again, the repeated number ends the loop with two buttons.
    for (std::set<int> seen;;) {
        TPXCustomButton button;
        ask(id, button);
        if (!button.AddButton || !seen.insert(button.ID).second)
            return buttons;
        id = button.ID;
        buttons.push_back(button);
    }
}

}
