// The user chooses the box of an upright caption, which also determines where its lines end. The box of a
// rotated caption follows the text instead, and the lines end at LongestLine. Meanwhile the upright box is
// kept in the layer's user data, which files contain, too.
#include "workbench/turned_captions.h"

#include <cmath>
#include <cstdio>
#include <optional>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "layers/kinds/text_layer.h"
#include "layers/rich_text/formatted_text.h"
#include "viewer/layers/layer_turning.h"
#include "viewer/layers/word_room.h"

namespace pixolan {

namespace {

constexpr int Edges = 4; // the room beside a line, which only formatted text has

void StoreUprightBox(TPXTextLayer& caption, TSize box) {
    const QByteArray old = caption.UserData();
    if (old.isEmpty() || old.startsWith("upright")) // any other data belongs to another program
        caption.SetUserData(QStringLiteral("upright %1 %2 %3")
                                .arg(box.Width)
                                .arg(box.Height)
                                .arg(caption.LongestLine())
                                .toLatin1());
}

bool IsTurned(const TPXTextLayer& caption) {
    return caption.AutoSize() && caption.KeepsLines() && caption.LongestLine() > 0;
}

// Returns the stored box. It is scaled with the lines, as the picture may have been enlarged or the lines
// made longer. A copy has no such data, so its box gets the width of the lines.
std::optional<TSize> UprightBox(const TPXTextLayer& caption) {
    int width = 0, height = 0, lineWidth = 0;
    std::sscanf(caption.UserData().constData(), "upright %5d %5d %5d", &width, &height, &lineWidth);
    if (lineWidth < 1) {
        const TSize oneLine{caption.LongestLine() + (caption.IsFormatted() ? Edges : 0), 1};
        return IsTurned(caption) ? std::optional(oneLine) : std::nullopt;
    }
    const double factor = double(caption.LongestLine()) / lineWidth;
    return TSize{RoundCoordinate(width * factor), RoundCoordinate(height * factor)};
}

TSize TurnedBox(TPXTextLayer& caption) {
    TSize box = caption.SizeOfText();
    if (const std::optional<TSize> upright = UprightBox(caption); upright && caption.HasFrame())
        box = {std::max(box.Width, upright->Width), std::max(box.Height, upright->Height)};
    return box;
}

// The command "Size to Fit" has made the box as large as the text. From now on the frame follows the text.
void TakeFittedFrame(TPXTextLayer& caption) {
    const TSize text = caption.SizeOfText(), framed = TurnedBox(caption);
    if (text != framed && text == TSize{caption.Width(), caption.Height()})
        StoreUprightBox(caption, {1, 1});
}

// Lengthens the lines by as much as the user has lengthened the box in their direction.
void LengthenLines(TPXTextLayer& caption) {
    const double angle = DegreesToRadians(caption.Rotate());
    const auto length = [angle](TSize box) {
        return std::abs(box.Width * std::cos(angle)) + std::abs(box.Height * std::sin(angle));
    };
    const double factor = length({caption.Width(), caption.Height()}) / length(TurnedBox(caption));
    caption.SetMaxWidth(std::max(RoundCoordinate(caption.LongestLine() * factor), 1));
}

// Returns the middle that the caption is to keep.
TDPoint LeaveUprightBox(TPXTextLayer& caption) {
    const double angle = caption.Rotate();
    caption.SetRotate(0);
    const TDPoint middle = MiddleOfCaption(caption);
    const int lineWidth = caption.WordWrap()
                              ? caption.FormattedTextRoom([](int) { return TSize(); }).WrapWidth
                              : caption.Width();
    const int textWidth = lineWidth + (caption.IsFormatted() ? 0 : Edges);
    caption.SetLongestLine(std::max({textWidth, caption.LineLimit(), 1}));
    caption.SetKeepsLines(true);
    StoreUprightBox(caption, {caption.Width(), caption.Height()});
    caption.SetRotate(angle);
    return middle;
}

void ReturnToUprightBox(TPXTextLayer& caption, TSize box) {
    const TDPoint middle = MiddleOfBox(caption);
    caption.SetAutoSize(false);
    caption.SetKeepsLines(false);
    caption.SetUserData({});
    // A box that is wide enough already limits the lines.
    const int longest = caption.LongestLine();
    caption.SetLineLimit(longest <= box.Width + Edges ? 0 : longest);
    caption.SetBounds(caption.PosXD(), caption.PosYD(), std::max(box.Width, caption.Width()), box.Height);
    caption.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
    const TDPoint now = MiddleOfCaption(caption);
    caption.MoveTo(caption.PosXD() + middle.X - now.X, caption.PosYD() + middle.Y - now.Y);
}

void TakeBox(TPXTextLayer& caption) {
    if (caption.AutoSize() && caption.Rotate() != 0)
        return caption.SetMaxWidth(caption.ShownLines().Size.Width + Edges);
    caption.SetAutoSize(false);
    caption.SetMaxWidth(-1);
    caption.SetKeepsLines(false);
}

}

void KeepLines(TPXTextLayer& caption, TPXLayerEvent event) {
    const bool isResized = event == pxlResizing || event == pxlResized;
    if (isResized && caption.AutoSize() == caption.KeepsLines() && !UprightBox(caption) &&
        caption.GroupIndex() == 0) // a group scales the letters
        TakeBox(caption);
    // A copy is created by dragging the original. Its frame keeps the size that is visible.
    if (event == pxlMoved && IsTurned(caption) && caption.HasFrame() && caption.UserData().isEmpty())
        StoreUprightBox(caption, {caption.Width(), caption.Height()});
    if (event == pxlResized)
        TakeFittedFrame(caption);
    const bool mayTurn = event == pxlRotating || event == pxlRotated || event == pxlEditedProps;
    if (!mayTurn && event != pxlResized && event != pxlEdited)
        return;
    TDPoint middle = MiddleOfBox(caption);
    if (const std::optional<TSize> upright = UprightBox(caption)) {
        if (caption.Rotate() == 0)
            return ReturnToUprightBox(caption, *upright);
        if (event == pxlResized)
            LengthenLines(caption);
    } else {
        if (!mayTurn || caption.Rotate() == 0 || caption.AutoSize())
            return;
        middle = LeaveUprightBox(caption);
    }
    caption.SetAutoSize(true);
    const auto fitAround = [&](TDPoint point) {
        const TSize box = TurnedBox(caption);
        caption.SetBounds(point.X - box.Width / 2.0, point.Y - box.Height / 2.0, box.Width, box.Height);
    };
    fitAround(middle);
    if (event == pxlEditedProps || event == pxlEdited) {
        MakeRoomForWords(caption);
        fitAround(MiddleOfBox(caption));
    }
}

}
