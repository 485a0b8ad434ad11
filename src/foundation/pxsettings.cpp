#include "foundation/pxsettings.h"

#include <algorithm>
#include <mutex>

#include <QApplication>
#include <QClipboard>
#include <QDate>
#include <QLocale>
#include <QPointer>
#include <QWidget>

#include "foundation/desktop/passwords.h"
#include "platform/events.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

TPXGlobalSettings* gSettings = nullptr;

std::mutex gInstancesLock;

std::vector<TPXGlobalSettings*>& InstanceList() {
    static std::vector<TPXGlobalSettings*> list;
    return list;
}

std::vector<IPXAutomaticToolbar*>& ToolbarList() {
    static std::vector<IPXAutomaticToolbar*> list;
    return list;
}

const QString& BuiltinCustomColors() {
    static const QString colors =
        QStringLiteral("ColorA=D670DA\r\nColorB=8B3D48\r\nColorC=FF901E\r\nColorD=ED9564\r\nColorE="
                       "EBCE87\r\nColorF=908070\r\n"
                       "ColorG=4F4F2F\r\nColorH=2F6B55\r\nColorI=008080\r\nColorJ=7FFF00\r\nColorK="
                       "00FC7C\r\nColorL=32CD9A\r\n"
                       "ColorM=B9DAFF\r\nColorN=00D7FF\r\nColorO=20A5DA\r\nColorP=1E69D2");
    return colors;
}

// Removes blanks and control characters at the end.
QString TrimRight(const QString& text) {
    qsizetype length = text.size();
    while (length > 0 && text[length - 1].unicode() < 33)
        --length;
    return text.left(length);
}

}

TPXGlobalSettings::TPXGlobalSettings() {
    std::lock_guard lock(gInstancesLock);
    InstanceList().push_back(this);
}

TPXGlobalSettings::~TPXGlobalSettings() {
    std::lock_guard lock(gInstancesLock);
    std::erase(InstanceList(), this);
}

void TPXGlobalSettings::ForEachInstance(const std::function<void(const TPXGlobalSettings&)>& look) {
    std::lock_guard lock(gInstancesLock);
    for (const TPXGlobalSettings* instance : InstanceList())
        look(*instance);
}

TPXGlobalSettings::TValues& TPXGlobalSettings::DefaultValues() {
    static TValues defaults;
    return defaults;
}

TPXGlobalSettings& PXGlobalSettings() {
    if (gSettings)
        return *gSettings;
    static TPXGlobalSettings outside;
    return outside;
}

void CreateGlobalSettings() {
    if (gSettings)
        return;
    TPXGlobalSettings::gValues = new TPXGlobalSettings::TValues;
    TPXGlobalSettings::gValues->ReadSystemFacts();
    gSettings = new TPXGlobalSettings;
}

void FreeGlobalSettings() {
    delete std::exchange(gSettings, nullptr);
    delete std::exchange(TPXGlobalSettings::gValues, nullptr);
}

TPXGlobalSettings::TValues::TValues()
    : AttributionStr(QStringLiteral("Created with Pixolan ") + TPXVersion().VersionStr()),
      KeyboardShortcuts{
          scCtrl | 'L',   scCtrl | 'E',  scCtrl | 'R',
          scCtrl | 'J',                                // align left, centre, right, justify
          scCtrl | 'C',   scCtrl | 'X',  scCtrl | 'V', // copy, cut, paste
          scCtrl | 'D',   scCtrl | 'B',  scCtrl | 'I',
          scCtrl | 'U',                                 // font, bold, italic, underline
          scCtrl | 'G',   scCtrl | 0xBE, scCtrl | 0xBC, // back colour, larger, smaller font
          scCtrl | 0x20,  scCtrl | 'A',  scAlt | 0x0D,
          0x2E,                                        // clear formatting, select all, properties, delete
          scCtrl | 'Z',   scCtrl | 'Y',                // undo, redo
          scCtrl | 0xBB,  scCtrl | 0xBD, scCtrl | '0', // zoom in, out, reset
          scCtrl | 0xDB,  scCtrl | 0xDD, 0x71,         // send backward, bring forward, edit text
          scCtrl | 0xBE,  scCtrl | 0xBC, scAlt | 0x26,
          scAlt | 0x28, // border and curve, more and less
          scAlt | 'I',    scCtrl | 'F',  scShift | 0x73,
          scCtrl | 'H', // invert angle, find, find next, replace
          0x71,           0x74,          scAlt | 0x25,
          scShift | 0x79, 0x0D, // rename, refresh, parent, menu, open
      },
      ViewToolbars{
          TPixolanViewToolbarParams{{ivbImageOpen, ivbImageSave, ivbImageSeek, ivbImagePrint, ivbImageZoom,
                                     ivbMouseZoomAndScroll, ivbMouseMeasure},
                                    pxpBottom,
                                    taCenter},
          TPixolanViewToolbarParams{{ivbImageOpen, ivbImageSave, ivbImageZoom, ivbImageClipboard,
                                     ivbMouseZoomAndScroll, ivbMouseSelect, ivbImageEditRotate,
                                     ivbImageEditFlip, ivbImageEditOther, ivbImageEditDialogPreview,
                                     ivbImageEditColors, ivbImageEditColorPreview, ivbImageEditTools,
                                     ivbImageEditUndo},
                                    pxpBottom,
                                    taCenter},
          TPixolanViewToolbarParams{{ivbImageClipboard, ivbImageEditOther, ivbImageEditDialogPreview,
                                     ivbImageEditColors, ivbImageEditColorPreview},
                                    pxpAboveSelection,
                                    taCenter},
          TPixolanViewToolbarParams{{ivbImageZoom, ivbImageClipboard, ivbMouseZoomAndScroll,
                                     ivbMouseLayerEditing, ivbImageEditUndo, ivbLayersOpenSave, ivbLayersEdit,
                                     ivbLayersEditCurrent, ivbLayersGroup, ivbLayersStyle, ivbLayersRotate,
                                     ivbLayersSize, ivbLayersFont, ivbLayersFontStyle, ivbLayersFontAlignment,
                                     ivbLayersProps, ivbLayersPropsDlg, ivbLayersMoveAndAlign},
                                    pxpBottom,
                                    taCenter},
          TPixolanViewToolbarParams{{ivbLayersStyle, ivbLayersRotate, ivbLayersSize, ivbLayersFont,
                                     ivbLayersFontStyle, ivbLayersProps, ivbLayersPropsDlg},
                                    pxpAboveSelection,
                                    taCenter},
          TPixolanViewToolbarParams{{ivbImageOpen, ivbImageSeek, ivbImagePrint, ivbImageZoom,
                                     ivbMouseZoomAndScroll, ivbMouseSelect},
                                    pxpBottom,
                                    taCenter},
          TPixolanViewToolbarParams{{ivbImageOpen, ivbImageSave, ivbImageSeek, ivbImagePrint, ivbImageZoom,
                                     ivbImageClipboard, ivbMouseZoomAndScroll, ivbMouseSelect,
                                     ivbImageEditRotate, ivbImageEditOther},
                                    pxpBottom,
                                    taCenter},
      },
      RichEditorToolbar({irbRichEditFont, irbRichEditFontStyle, irbRichEditAlignment, irbRichEditBullets,
                         irbRichEditSpellChecking},
                        pxpAbove, taLeftJustify) {
    GridPen.SetMode(pmNot);
}

// Colour

TPXGlobalSettings::TGrayCoefficients TPXGlobalSettings::GetColorToGrayCoefficients() const {
    const TValues& values = Values();
    return {values.RedToGrayCoef, values.GreenToGrayCoef, values.BlueToGrayCoef};
}

int TPXGlobalSettings::RGBToGray(TRGB color) const {
    const TGrayCoefficients c = GetColorToGrayCoefficients();
    return (c.Red * color.r + c.Green * color.g + c.Blue * color.b) / 100;
}

QString TPXGlobalSettings::ColorDialogCustomColors() const {
    const QString stored = Read(Values().ColorDialogCustomColors);
    return stored.isEmpty() ? BuiltinCustomColors() : stored;
}

// Formats

int TPXGlobalSettings::FileFormatCount() const {
    const TPXFileFormatList* formats = Values().FileFormats;
    return formats ? int(formats->size()) : 0;
}

TPXFileFormatInfo* TPXGlobalSettings::GetFileFormat(int index) const {
    if (index < 0 || index >= FileFormatCount())
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, index));
    return (*Values().FileFormats)[size_t(index)].get();
}

// Texts

QString TPXGlobalSettings::AttributionStr() const {
    const QString text = TrimRight(Read(Values().AttributionStr));
    const auto first = std::find_if(text.begin(), text.end(), [](QChar c) { return c.unicode() >= 33; });
    return text.mid(first - text.begin());
}

void TPXGlobalSettings::UpdateLanguage() {
    // A handler may close windows, so each object is looked up again before it is called.
    QList<QPointer<QObject>> objects;
    auto collect = [&objects](auto&& self, QObject* object) -> void {
        objects.append(object);
        for (QObject* child : object->children())
            self(self, child);
    };
    if (!qApp)
        return;
    collect(collect, qApp);
    for (QWidget* window : QApplication::topLevelWidgets())
        if (!window->parent())
            collect(collect, window);
    for (const QPointer<QObject>& object : objects)
        if (auto* updatable = dynamic_cast<IPXLanguageUpdatable*>(object.data()))
            updatable->UpdateLanguage();
}

std::optional<QString> TPXGlobalSettings::RequestDocumentPassword(void* sender, const QString& fileName,
                                                                  TIOFileType fileType) {
    return AskForPassword(sender, fileName, fileType, false);
}

void TPXGlobalSettings::CopyPXStatusToClipboard(bool status, bool plugInLog) const {
    QString text = status ? PixolanVersion().Status() : QString();
    if (plugInLog && DLLLoadingLogEnabled()) {
        if (!text.isEmpty())
            text += QStringLiteral("\r\n\r\n");
        text += DLLLoadingLog();
    }
    text.replace(QStringLiteral("\r\n"), QStringLiteral("\n"));
    QApplication::clipboard()->setText(text);
}

QString TPXVersion::DateStr() const {
    return QLocale().toString(QDate(Year, Month, Day), QLocale::ShortFormat);
}

QString TPXVersion::Status() const {
    QString text;
    for (int i = 0; i <= 12; ++i) {
        if (i == 1 || i == 7)
            text += QStringLiteral("\r\n");
        text += PXGlobalSettings().GetDebugStr(i) + QStringLiteral("\r\n");
    }
    return TrimRight(text);
}

// Toolbars

void TPXGlobalSettings::RegisterToolbar(IPXAutomaticToolbar& toolbar) {
    ToolbarList().push_back(&toolbar);
}

void TPXGlobalSettings::UnregisterToolbar(IPXAutomaticToolbar& toolbar) {
    std::erase(ToolbarList(), &toolbar);
}

void TPXGlobalSettings::UpdateToolbars(bool fullUpdate) {
    // Updating a toolbar may register or remove others, so this works on a copy.
    const std::vector<IPXAutomaticToolbar*> toolbars = ToolbarList();
    for (IPXAutomaticToolbar* toolbar : toolbars)
        if (std::count(ToolbarList().begin(), ToolbarList().end(), toolbar) && toolbar->IsToolbarVisible())
            toolbar->UpdateToolbar(fullUpdate);
}

void TPXCustomToolbarParams::UpdateToolbars() {
    PXGlobalSettings().UpdateToolbars(true);
}

void TPXCustomToolbarParams::SetImageHue(int hue) {
    if (std::exchange(fImageHue, hue) != hue)
        UpdateToolbars();
}

void TPXCustomToolbarParams::SetWideToolbar(bool wide) {
    if (std::exchange(fWideToolbar, wide) != wide)
        UpdateToolbars();
}

}
