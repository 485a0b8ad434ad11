// The scale of a picture whose file doesn't contain it, such as one from a microscope. The user measures a
// line whose length is known, for example a scale bar.
#pragma once

#include <optional>
#include <utility>

#include <QString>

#include "bitmap/pixels/turns.h"
#include "foundation/definitions/records.h"

class QWidget;

namespace pixolan {

class TPXLayer;
class TPixolanView;

class TPictureScale {
public:
    explicit TPictureScale(TPixolanView& view) : fView(view) {}

    // To be called when another picture has been opened. A layers file has its own scale. Otherwise, the last
    // scale also applies to pictures in the same folder that have the same size and resolution, as they are
    // probably from the same camera. Other pictures have none.
    void TakePicture();
    // Lets the scale follow the picture when that is resized or turned.
    void Follow();
    // Puts the scale into the description that layers files have. To be called before the picture is saved.
    void Store();
    // Returns the name of the picture on which the scale was set, if that isn't the shown one.
    QString Origin() const { return fOrigin; }

    // Remembers a line that has been measured.
    void TakeMeasure(TPXLayer& ruler);
    void ForgetLine() { fLine.reset(); }
    // Whether a line has been measured, or a drawn one is selected.
    bool HasLine() const { return Line().has_value(); }
    // Asks how long the line is. Returns a text with the new scale, or an empty one if the user has
    // cancelled.
    QString Ask(QWidget& window);

private:
    using TLine = std::pair<TDPoint, TDPoint>;
    struct TPicture {
        QString File;
        TSize Size; // as loaded
        TDPoint Dpi;
        std::optional<TDPoint> PerInch; // pixels of the loaded picture per inch of the object
    };

    std::optional<TLine> Line() const;
    std::optional<TDPoint> PerInch() const; // of the picture as it is now
    const TPXTurns& Turns() const;

    TPixolanView& fView;
    TPicture fPicture; // the shown one
    TPicture fScaled;  // the last picture on which the scale was set
    QString fOrigin;
    std::optional<TLine> fLine;
    TPXTurns fTurnsOfLine;
};

}
