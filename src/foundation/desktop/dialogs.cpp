/*
 * Opens the colour and folder dialogs, centres windows and picks fonts, each time with values from
 * PXGlobalSettings. The custom colours are parsed from a settings text before the colour dialog
 * opens and written back after it closes. Folder tokens are resolved to paths before the folder
 * dialog sees them. The dialog font and its unscaled height are filled into the settings on first
 * use, and later calls scale from that height by the control's factor.
 */
#include "foundation/desktop/dialogs.h"

#include <QFontInfo>
#include <QGuiApplication>

#include "foundation/desktop/file_names.h"
#include "foundation/desktop/folders.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "platform/desktop/windows.h"

namespace pixolan {

namespace {

constexpr int CustomColorCount = 16;

// Reads lines of the form ColorA=BBGGRR.
std::vector<TColor> ParseCustomColors(const QString& text) {
    // Slots that no valid line names stay white, so there are 16 entries whatever the text holds.
    std::vector<TColor> colors(CustomColorCount, clWhite);
    for (const QString& line : text.split(QLatin1Char('\n'))) {
        const int index =
            line.startsWith(QLatin1String("Color")) && line.size() > 5 ? line[5].unicode() - 'A' : -1;
        // The letter after "Color" selects the slot: "ColorC=0000FF" sets index 2 to 0x0000FF,
        // which is red. Trimming also removes the "\r" that is left when the text is split at
        // "\n".
        bool ok = false;
        const TColor color = line.section(QLatin1Char('='), 1).trimmed().toUInt(&ok, 16);
        if (ok && index >= 0 && index < CustomColorCount)
            colors[size_t(index)] = color & 0xFFFFFF;
    }
    return colors;
}

QString CustomColorsText(const std::vector<TColor>& colors) {
    QStringList lines;
    for (size_t i = 0; i < colors.size(); ++i)
        lines << QStringLiteral("Color%1=%2")
                     .arg(QChar(char16_t(u'A' + i)),
                          QString::number(colors[i], 16).toUpper().rightJustified(6, '0'));
    return lines.join(QLatin1String("\r\n"));
}

}

bool ExecuteColorDialog(TColor& color, const TDialogPlace& place) {
    std::vector<TColor> customColors = ParseCustomColors(PXGlobalSettings().ColorDialogCustomColors());
    const bool accepted = ExecuteColorDialog(color, customColors, place);
    // Runs whatever the dialog returned, so storing the custom colours doesn't depend on a colour
    // being accepted.
    PXGlobalSettings().SetColorDialogCustomColors(CustomColorsText(customColors));
    return accepted;
}

bool ExecuteColorDialogBelow(TColor& color, const QWidget* control) {
    return ExecuteColorDialog(color, control ? TDialogPlace(GetPointBelowControl(*control)) : std::nullopt);
}

bool BrowseForFolder(QString caption, QString& directory, const QString& root, bool allowNewFolder) {
    if (caption.isEmpty())
        caption = LookupMsgWord(PXMsg_SelectAFolderToOpen);
    QString start = ResolveFolderToken(directory);
    // `root` counts only when `directory` doesn't lead to an existing folder. `directory` itself
    // stays untouched until a folder has been chosen.
    if (!IsDirectoryPath(start))
        start = ResolveFolderToken(root);
    const QString chosen = ExecuteFolderDialog(caption, start, allowNewFolder);
    if (chosen.isEmpty())
        return false;
    directory = chosen;
    return true;
}

void CenterWindowOnActiveMonitor(QWidget& window) {
    if (const TPXDialogCenter center = PXGlobalSettings().DefDialogCenter())
        center(window);
    else
        CenterWindowInRect(window, GetMonitorArea());
}

double GetControlDPIScale(const QWidget* control) {
    return control && PXGlobalSettings().AutoScale() != pxdsDisabledInternalEx ? GetControlScale(*control)
                                                                               : 1;
}

TFont GetScaledDialogFont(const QWidget* control) {
    TPXGlobalSettings& settings = PXGlobalSettings();
    std::optional<TFont> font = settings.DefaultDialogFont();
    if (!font) {
        const QFontInfo system(QGuiApplication::font());
        font.emplace();
        font->SetName(system.family());
        // A font needs a positive size, so anything smaller becomes 1.
        font->SetSize(std::max(system.pointSize(), 1));
        settings.SetDefaultDialogFont(font);
        settings.SetDefaultDialogFont_Height(font->Height());
    }
    // Scaling starts from the stored height and not from a scaled result, so repeated calls don't
    // multiply the factor. A height of 12 at a scale of 1.5 gives 18; fractions are cut off. With
    // other AutoScale values, or a stored height of 0, the font keeps its own height.
    if (const double height = settings.DefaultDialogFont_Height();
        height != 0 && (settings.AutoScale() == pxdsDisabled || settings.AutoScale() == pxdsEnabled))
        font->SetHeight(int(GetControlDPIScale(control) * height));
    return *font;
}

}
