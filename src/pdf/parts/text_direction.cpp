#include "pdf/parts/text_direction.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "pdf/parts/content_state.h"

namespace pixolan {

int TextQuarters(IPdfStructure& document, int page) {
    std::array<int, 4> counts{};
    TPdfContentState state;
    std::vector<QTransform> saved;
    const auto onlyIfQuick = [] { return false; }; // a large plan takes seconds
    const TPdfContent content = document.Content(page, onlyIfQuick);
    for (const TPdfOperation& operation : content.Operations) {
        if (operation.Operator == "q") {
            saved.push_back(state.ToUser);
        } else if (operation.Operator == "Q" && !saved.empty()) {
            state.ToUser = saved.back();
            saved.pop_back();
        }
        state.Take(operation);
        QPointF up;
        if (ShowsText(operation)) {
            const QTransform letters = state.Line * state.ToUser;
            up = {letters.m21(), letters.m22()};
        } else if (operation.Operator == "Do" && !document.IsImage(page, operation.Name)) {
            up = {-state.ToUser.m12(), state.ToUser.m11()}; // a form may have texts
        }
        if (!up.isNull())
            ++counts[std::abs(up.x()) > std::abs(up.y()) ? (up.x() < 0 ? 1 : 3) : (up.y() < 0 ? 2 : 0)];
    }
    // Most pages are turned to make their text upright.
    const auto most = std::ranges::max_element(counts);
    return *most > 0 ? int(most - counts.begin()) : document.Frame(page).Quarters;
}

}
