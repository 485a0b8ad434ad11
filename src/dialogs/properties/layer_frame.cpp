/*
 * Builds the controls of the layer properties panel: a heading above seven tab pages. The
 * constructor creates the pages from left to right, and each page function lays out its controls
 * in a grid and keeps pointers to them in members, through which other classes such as
 * `TLayerFields` reach them. Words that depend on the language go through `fCaptions`, which
 * `UpdateLanguage` refreshes. The drawing callbacks for shapes, gradients and line ends read
 * `fLook` when they paint, so `SetListLook` can swap it without binding them again.
 * `CreateRichEditor` is a separate step, to be taken after construction.
 */
#include "dialogs/properties/layer_frame.h"

#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QSlider>
#include <QSpinBox>
#include <QTabWidget>

#include "bitmap/pxgdiplus.h"
#include "dialogs/forms/list_items.h"
#include "dialogs/properties/control_grid.h"
#include "dialogs/pxxColorButton.h"
#include "layers/pxxRichEdit.h"

namespace pixolan {

namespace {

// Serves as the width of an item too when the shapes are shown without names, which makes the
// cells 40 by 40.
constexpr int ShapeItemHeight = 40;

// In the order of TPXRenderOperation.
std::vector<TPXWording> OperationNames() {
    // An entry is identified by its position alone, so a new one must go where its enumerator
    // stands; one put in the middle shifts the index of those after it. Counting from 0,
    // `PXMsg_BlendAdditive` is 1 and `PXMsg_Overlay` is 14.
    return {PXMsg_Normal,
            PXMsg_BlendAdditive,
            PXMsg_BlendDifference,
            PXMsg_BlendDivide,
            PXMsg_BlendMultiply,
            PXMsg_BlendOr,
            PXMsg_BlendAnd,
            PXMsg_BlendXOr,
            PXMsg_BlendLighten,
            PXMsg_BlendDarken,
            PXMsg_BlendAverage,
            PXMsg_BlendScreen,
            PXMsg_BlendNegation,
            PXMsg_BlendExclusion,
            PXMsg_Overlay,
            PXMsg_BlendHardLight,
            PXMsg_BlendSoftLight,
            PXMsg_BlendXFader,
            PXMsg_BlendColorEdge,
            PXMsg_BlendColorBurn,
            PXMsg_BlendInverseColorDodge,
            PXMsg_BlendInverseColorBurn,
            PXMsg_BlendSoftDodge,
            PXMsg_BlendSoftBurn,
            PXMsg_BlendReflect,
            PXMsg_BlendGlow,
            PXMsg_BlendFreeze,
            PXMsg_BlendEat,
            PXMsg_BlendSubtractive,
            PXMsg_BlendInterpolation,
            PXMsg_BlendStamp,
            PXMsg_Red,
            PXMsg_Green,
            PXMsg_Blue,
            PXMsg_Hue,
            PXMsg_Saturation,
            PXMsg_Color,
            PXMsg_Luminosity,
            PXMsg_BlendStereoBlackAndWhite,
            PXMsg_BlendStereoColor,
            PXMsg_BlendStereoColorDubois,
            PXMsg_BlendStereoEven,
            PXMsg_BlendStereoOdd,
            PXMsg_BlendLuminosity2,
            PXMsg_BlendStereoRedGreen};
}

// Shared by the Text and Angle tabs, so that both label the font size in the same words.
TPXWording FontSizeLabel() {
    return TPXWording::InEnglish("Font Size:", {PXMsg_Font, ":"});
}

TPXWording FontColorLabel() {
    return TPXWording::InEnglish("Font Color:", "");
}

// The list shows lines, and screen readers read these names.
std::vector<TPXWording> LineStyleNames() {
    const auto name = [](const char* english, const char* number) {
        return TPXWording::InEnglish(english, {PXMsg_Style, number});
    };
    // `DrawLineStyle` casts the list index to `TPXGPPenStyle`, so the order must match that type.
    // The numbers in the names count from 1 and the index from 0: "Dots" has number 3 and index 2.
    return {name("Solid", " 1"),      name("Dashes", " 2"),         name("Dots", " 3"),
            name("Dash, dot", " 4"),  name("Dash, dot, dot", " 5"), name("Narrow dashes", " 6"),
            name("Wide dashes", " 7")};
}

// Paints one row of the line style list: it fills the background first, then draws a sample line
// over it, 2 wide and 6 short of either side. A disabled row gets grey instead of the font colour
// of the canvas.
void DrawLineStyle(TCanvas& canvas, const TRect& rect, int index, bool enabled) {
    canvas.FillRect(rect);
    // The vertical middle of the row: with a top of 10 and a height of 21, integer division gives
    // 10 + 10 = 20.
    const int y = rect.Top + rect.Height() / 2;
    TPXCanvas(canvas).AdvancedDrawLine(
        {rect.Left + 6, y}, {rect.Right - 6, y},
        {.Color = enabled ? canvas.Font().Color() : clGrayText, .Width = 2, .Style = TPXGPPenStyle(index)});
}

}

// The memo

TPXMemo::TPXMemo() {
    // By default the Tab key would insert a tab character here, and keyboard users could not leave
    // the memo with it.
    setTabChangesFocus(true);
}

// Returns the text with CR LF between lines. Soft line breaks are first turned into paragraph
// separators, and then all the separators into CR LF, so a line break and a paragraph break give
// the same result: "a", soft break, "b", paragraph, "c" becomes three lines.
QString TPXMemo::Text() const {
    // Unlike the plain text, the raw one keeps non-breaking spaces.
    return document()
        ->toRawText()
        .replace(QChar::LineSeparator, QChar::ParagraphSeparator)
        .replace(QChar::ParagraphSeparator, QLatin1String("\r\n"));
}

// `setPlainText` clears the undo history and moves the cursor to the start, so it is skipped when
// the text is already there. The comparison uses the CR LF form that `Text` returns; text with
// bare LF line ends therefore counts as different and is set again.
void TPXMemo::SetText(const QString& text) {
    if (text != Text())
        setPlainText(text);
}

// Without `WantReturns`, Return and the Enter key of the keypad are left unhandled. Qt then offers
// the event to the parent widget, so that a dialog can react to it, for instance with its default
// button. Other keys are edited as usual.
void TPXMemo::keyPressEvent(QKeyEvent* event) {
    if (!WantReturns && (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter))
        event->ignore();
    else
        QPlainTextEdit::keyPressEvent(event);
}

// The frame

TPXBaseLayerPropsFrame::TPXBaseLayerPropsFrame(QWidget* parent) : QWidget(parent) {
    // Created without a parent. Adding it to the layout below makes the frame its parent, which
    // then also deletes it.
    pgcLayers = new QTabWidget;
    lblSelectedLayer = fCaptions.NewHeading({});
    // The explicit minimum width lets the heading become narrower than its text, so a long one
    // can't force the whole panel to be wide. It is 1 because Qt takes 0 as "not set" and would go
    // back to the width of the text.
    lblSelectedLayer->setMinimumSize(1, 30);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(lblSelectedLayer);
    // The stretch factor gives the spare height to the tabs, while the heading keeps its own.
    column->addWidget(pgcLayers, 1);
    // A page function sets the members for its own controls as it runs. While an early page is
    // being built, the controls and pages of later tabs don't exist yet, so code that needs them
    // has to wait until it is called, as the link on the Line tab does.
    fCaptions.AddTab(pgcLayers, tabGeneral = NewGeneralTab(), PXMsg_General);
    fCaptions.AddTab(pgcLayers, tabStyle = NewStyleTab(), PXMsg_Style);
    fCaptions.AddTab(pgcLayers, tabShape = NewShapeTab(), PXMsg_Shape);
    fCaptions.AddTab(pgcLayers, tabLine = NewLineTab(), PXMsg_Line);
    fCaptions.AddTab(pgcLayers, tabText = NewTextTab(), PXMsg_Text);
    fCaptions.AddTab(pgcLayers, tabAngle = NewAngleTab(), PXMsg_Angle);
    fCaptions.AddTab(pgcLayers, tabAdvanced = NewAdvancedTab(), PXMsg_Advanced);
}

void TPXBaseLayerPropsFrame::UpdateLanguage() {
    // The constructor fills this list from `OperationNames`, so it must have entries by now. The
    // check comes before the update, so that no caption has been changed when the exception is
    // thrown.
    if (cmbOperation->count() == 0)
        throw EPXException(FormatPXError(pxerUnexpected, 11023));
    fCaptions.Update();
}

// Takes over new colours and the choice between shapes with and without names. Colours need only a
// repaint, since the callbacks read them from `fLook`; the arrangement of the lists is redone just
// when `ShowText` changes.
void TPXBaseLayerPropsFrame::SetListLook(const TListLook& look) {
    // Must be worked out before `fLook` is overwritten, or the two values would always be equal.
    const bool layoutChanges = look.ShowText != fLook.ShowText;
    fLook = look;
    update();
    if (!layoutChanges)
        return;
    // Without their names, the shapes are arranged in as many columns as fit.
    lbxShape->setFlow(look.ShowText ? QListView::TopToBottom : QListView::LeftToRight);
    // Wrapping goes with the flow from left to right: without it, the shapes would form a single
    // long row.
    lbxShape->setWrapping(!look.ShowText);
    // The item size is passed along with the drawing function, so both are set again. With names,
    // the width is 0 and the height 40; without them, the cells are 40 by 40, and a list 200 wide
    // has room for about five columns.
    SetOwnerDraw(*lbxShape, {look.ShowText ? 0 : ShapeItemHeight, ShapeItemHeight},
                 std::bind_front(&TPXBaseLayerPropsFrame::DrawShape, this));
    // Without names, a wide box would be mostly empty, so its width is limited to four times its
    // preferred height: 100 for a height of 25. `QWIDGETSIZE_MAX` lifts that limit again when the
    // names return.
    for (QComboBox* list : {cmbStartShape, cmbEndShape})
        list->setMaximumWidth(look.ShowText ? QWIDGETSIZE_MAX : 4 * list->sizeHint().height());
}

// Draws an item for both the shape list and the text shape box. The index is cast to `TPXShape`,
// so `ShapeNames`, which fills both, must follow the order of that type.
void TPXBaseLayerPropsFrame::DrawShape(TCanvas& canvas, const TRect& rect, int index, bool enabled) const {
    DrawShapeComboItem(canvas, rect, enabled, fLook.ShowText, fLook.ShapeColor, TPXShape(index));
}

// Adds the rich text editor to the Text tab, below the plain memo. It relies on `fTextPlace` and
// `memText`, which `NewTextTab` sets, and is meant to be called once: another call would put a
// further editor into the layout.
void TPXBaseLayerPropsFrame::CreateRichEditor() {
    RichEditor = new TPXRichEdit;
    RichEditor->SetWantTabs(false);
    RichEditor->SetColor(clWhite); // on a dark desktop, too, as the letters have the colours of the picture
    // Set through the captions, as the word depends on the current language.
    fCaptions.Add([this] { RichEditor->setAccessibleName(LookupMsgWord(PXMsg_Text)); });
    fTextPlace->addWidget(RichEditor);
    // A widget that joins a window late goes to the end of its tab order, so the editor is moved
    // to follow the memo. This has to come after `addWidget`, because Qt can only order widgets of
    // the same window.
    setTabOrder(memText, RichEditor);
}

// The tabs

QWidget* TPXBaseLayerPropsFrame::NewGeneralTab() {
    TPXCaptions& words = fCaptions;
    TControlGrid grid(words, 5);
    lblName = words.NewLabel(TPXWording::InEnglish("Layer Name:", {PXMsg_Name, ":"}));
    edtName = words.Hint(new QLineEdit, PXMsg_SpecifyDisplayNameForLayer);
    chkLayerVisible = words.NewCheckBox(PXMsg_Visible, PXMsg_ShowThisLayer);
    chkLayerVisible->setChecked(true);
    chkLayerCropped = words.NewCheckBox(PXMsg_CropLayerToBackground,
                                        PXMsg_HideAnyPartOfTheSelectedLayerLyingOutsideTheBackground);
    chkIsMask = words.NewCheckBox(PXMsg_UseAsMask, PXMsg_UseLayerToMaskContentOfLayerBelow);
    chkMaskInverted = words.NewCheckBox(PXMsg_Inverted);
    // An explicit `hide` still holds when the page itself is shown, so the box stays away until it
    // is made visible by a call of its own. Meanwhile it takes no room in the row.
    chkMaskInverted->hide();
    chkPolylineClosed =
        words.NewCheckBox(PXMsg_PolylineClosed, PXMsg_JoinTheFirstAndLastPointsOfThePolylineToCreateAPolygon);
    chkLayerLocked = words.NewCheckBox(PXMsg_LockPosition, PXMsg_PreventMovementOfTheSelectedLayer);
    chkAspectRatio = words.NewCheckBox(PXMsg_LockAspectRatio,
                                       PXMsg_PreventResizingFromAffectingTheAspectRatioOfTheSelectedLayer);
    btnResetAR =
        words.NewButton(PXMsg_RestoreAspectRatio, PXMsg_RestoreTheOriginalAspectRatioOfTheSelectedLayer);
    btnRestoreSize = words.NewButton(PXMsg_ResetSize, PXMsg_RestoreTheOriginalSizeOfTheSelectedLayer);

    // The number after a control is the count of columns that it spans: one for the label and 4
    // for the edit field fill the 5 columns of this grid.
    grid.Row({lblName, {edtName, 4}});
    grid.Row({{chkLayerVisible, 5}});
    grid.Row({{chkLayerCropped, 5}});
    grid.Row({{SideBySide({chkIsMask, chkMaskInverted, nullptr}), 5}});
    grid.Row({{chkPolylineClosed, 5}});
    lblPosition = grid.Heading(PXMsg_Position);
    grid.Row({{chkLayerLocked, 5}});
    // Positions may be negative, as a layer can begin to the left of the background or above it.
    // Width and height, in the next row, start at 1, so that an empty size can't be entered.
    grid.Row({lblPosX = grid.Label(PXMsg_Left), updPosX = grid.Number(-50000, 50000, 0),
              lblPosY = grid.Label(PXMsg_Top), updPosY = grid.Number(-50000, 50000, 0)});
    grid.Row({lblWidth = grid.Label(PXMsg_Width), updWidth = grid.Number(1, 50000, 1),
              lblHeight = grid.Label(PXMsg_Height), updHeight = grid.Number(1, 50000, 1)});
    // The range goes beyond a full turn in both directions, so an angle such as 450 can be typed
    // as it is.
    grid.Row({lblRotate = grid.Label(PXMsg_Rotation),
              updRotate = grid.Number(-1000, 1000, 0, PXMsg_SetTheRotationOfTheLayer),
              {SideBySide({nullptr, btnRestoreSize}), 3}});
    grid.Row({{SideBySide({chkAspectRatio, nullptr, btnResetAR}), 5}});
    return grid.Page();
}

QWidget* TPXBaseLayerPropsFrame::NewStyleTab() {
    TPXCaptions& words = fCaptions;
    TControlGrid grid(words, 4);
    grid.Row({chkBorder = words.NewCheckBox({PXMsg_Border, ":"}, PXMsg_AddAColoredBorder),
              btnBorderColor = grid.Color(PXMsg_ClickToSetTheBorderColor, clBlack),
              lblBorderWidth = grid.Label(PXMsg_BorderThickness),
              updBorderWidth = grid.Number(1, 100, 1, PXMsg_SpecifyWidthOfBorder)});
    grid.Row({chkFill = words.NewCheckBox({PXMsg_Fill, ":"}, PXMsg_FillWithColor),
              btnFillColor = grid.Color(PXMsg_ClickToSetTheFillColor),
              lblFillOpacity = words.NewLabel(TPXWording::InEnglish("Fill Opacity:", {PXMsg_Opacity, ":"})),
              trkFillOpacity = grid.Track(0, 100, 100, PXMsg_OpacityOfColorFill)});
    grid.Row({lblGradient = grid.Label(PXMsg_Gradient),
              {cmbGradient = grid.DrawnList(GradientNames(), PXMsg_Gradient), 2},
              btnFillColor2 = grid.Color(PXMsg_ClickToSetTheGradientColor, clBlue)});
    // The index is cast to `TPXGDIPlusGradient`, so `GradientNames` must follow the order of that
    // type. The name is fetched from the list during painting, so the callback holds no copy of it
    // that could become outdated.
    cmbGradient->OnDrawItem = [this](TCanvas& canvas, const TRect& rect, int index, bool enabled) {
        DrawGradientComboItem(canvas, rect, enabled, cmbGradient->itemText(index), fLook.GradientColor2,
                              fLook.GradientColor1, TPXGDIPlusGradient(index));
    };
    grid.Row({lblOperation = grid.Label(PXMsg_Operation),
              {cmbOperation = words.NewList(OperationNames(), PXMsg_ApplyABlendingOperation), 2}});
    grid.Row({lblOpacity = grid.Label(PXMsg_Opacity),
              {trkOpacity = grid.Track(0, 100, 100, PXMsg_OpacityOfLayer), 3}});

    lblEffects = grid.Heading(PXMsg_Effects);
    // The four effects share the upper limit, the starting value of 10 and the hint. Their lower
    // limit differs: the shadow goes down to -100, the glows and the feathering to 0.
    const auto size = [&](int minimum) {
        return grid.Number(minimum, 100, 10, PXMsg_SpecifySizeOfTheEffect);
    };
    grid.Row({chkInnerGlow = words.NewCheckBox({PXMsg_Inner_Glow, ":"}, PXMsg_AddInnerGlowToTheSelectedLayer),
              updInnerGlow = size(0), lblInnerGlowColor = words.NewLabel(PXMsg_Color),
              btnInnerGlowColor = grid.Color(PXMsg_SpecifyColorOfTheEffect)});
    grid.Row({chkOuterGlow = words.NewCheckBox({PXMsg_Outer_Glow, ":"}, PXMsg_AddOuterGlowToTheSelectedLayer),
              updOuterGlow = size(0), lblOuterGlowColor = words.NewLabel(PXMsg_Color),
              btnOuterGlowColor = grid.Color(PXMsg_SpecifyColorOfTheEffect)});
    grid.Row(
        {chkSoftShadow = words.NewCheckBox({PXMsg_SoftShadow, ":"}, PXMsg_AddASoftShadowToTheSelectedLayer),
         updSoftShadow = size(-100), lblSSIntensity = grid.Label(PXMsg_Intensity),
         updSSIntensity = grid.Number(0, 100, 50, PXMsg_SpecifyTheIntensityOfTheShadowColor)});
    grid.Row({chkFeather = words.NewCheckBox({PXMsg_FeatherEdges, ":"},
                                             PXMsg_SoftenTheEdgesOfTheLayerWithTransparentFeathering),
              updEdgeFeather = size(0)});
    // Has to follow the rows above, which create these controls and set the pointers.
    KeepRoomFor({lblFillOpacity, trkFillOpacity, btnFillColor2, btnInnerGlowColor, btnOuterGlowColor,
                 lblSSIntensity, updSSIntensity});
    return grid.Page();
}

QWidget* TPXBaseLayerPropsFrame::NewShapeTab() {
    TControlGrid grid(fCaptions, 2);
    lbxShape = new QListWidget;
    for (const TPXWording& name : ShapeNames())
        lbxShape->addItem(name.Text());
    // Lets Qt measure one item instead of all of them, which is valid because the items are given
    // the same size.
    lbxShape->setUniformItemSizes(true);
    // Arranges the items again when the list is resized, so that the number of columns follows the
    // width while the names are off.
    lbxShape->setResizeMode(QListView::Adjust);
    // The same item size that `SetListLook` sets when names are shown.
    SetOwnerDraw(*lbxShape, {0, ShapeItemHeight}, std::bind_front(&TPXBaseLayerPropsFrame::DrawShape, this));
    grid.Row({lblShape = grid.Label(PXMsg_Shape), lbxShape}, true);
    // Keeps the label level with the top of the tall list; by default its text would be centred
    // vertically.
    lblShape->setAlignment(Qt::AlignTop);
    grid.Row({lblModifier = grid.Label(PXMsg_Points),
              updModifier = grid.Number(0, 360, 0, PXMsg_CustomizeTheShape)});
    grid.Row({lblAutoCurving = grid.Label(PXMsg_Curving),
              trkAutoCurving = grid.Track(0, 100, 0, PXMsg_AdjustTheCurvatureOfTheShape)});
    return grid.Page();
}

QWidget* TPXBaseLayerPropsFrame::NewLineTab() {
    TPXCaptions& words = fCaptions;
    TControlGrid grid(words, 2);
    lblLineLabel = grid.Heading(PXMsg_LineLabel);
    grid.Row({lblLabelPosition = grid.Label(PXMsg_Position),
              cmbLabelPosition = words.NewList({PXMsg_Hide, PXMsg_AtStart, PXMsg_AtEnd, PXMsg_Above,
                                                PXMsg_Below, PXMsg_AutoAbove, PXMsg_AutoBelow})});
    chkRulerMode = words.NewCheckBox(PXMsg_RulerMode, PXMsg_CaptionDisplaysLengthAreaOfLayer);
    // The link is put together anew whenever the wording is asked for, so it follows the language.
    // The translated word is escaped because it becomes part of HTML, where an ampersand or an
    // angle bracket in it would be read as markup.
    lnkEditText = words.Caption(new QLabel, TPXWording([] {
                                    return QStringLiteral("<a href='text'>%1</a>")
                                        .arg(LookupMsgWord(PXMsg_EditLayerText).toHtmlEscaped());
                                }));
    // The keyboard flag lets the link be reached and opened without a mouse.
    lnkEditText->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
    // `tabText` is read at the click, through `this`. Its value can't be captured here, since the
    // Text tab is built after this one.
    connect(lnkEditText, &QLabel::linkActivated, this, [this] { pgcLayers->setCurrentWidget(tabText); });
    grid.Row({{}, SideBySide({chkRulerMode, nullptr, lnkEditText})});

    lblLineShapes = grid.Heading(PXMsg_EndShapes);
    const auto endShapes = [&](bool atStart, const TPXWording& hint) {
        TPXOwnerDrawComboBox* list = grid.DrawnList(LineEndNames(), hint);
        // The callback outlives this function, so `atStart` is captured by value; `grid`, which
        // the outer lambda holds by reference, must not be used in here. The index is cast to
        // `TPXLineEndShape`, whose order `LineEndNames` must follow.
        list->OnDrawItem = [this, atStart](TCanvas& canvas, const TRect& rect, int index, bool enabled) {
            // Passed for both colours, so that the shape is drawn in the text colour of the row
            // instead of a colour from `fLook`.
            const TColor color = canvas.Font().Color();
            DrawLineEndComboItem(canvas, rect, enabled, atStart, fLook.ShowText, color, color,
                                 TPXLineEndShape(index));
        };
        return list;
    };
    grid.Row({lblStartShape = grid.Label(PXMsg_AtStart), cmbStartShape = endShapes(true, {})});
    grid.Row({lblEndShape = grid.Label(PXMsg_AtEnd),
              cmbEndShape = endShapes(false, PXMsg_SpecifyTheEndingShapeForTheLine)});
    grid.Row({lblShapeSize = grid.Label(PXMsg_Size), updShapeSize = grid.Number(1, 100, 1)});

    lblLineOther = grid.Heading(PXMsg_Other);
    grid.Row({lblLineStyle = words.NewLabel(TPXWording::InEnglish("Line Style:", {PXMsg_Style, ":"})),
              cmbLineStyle = grid.DrawnList(LineStyleNames(), PXMsg_Style)});
    // A plain function is enough, as the line samples don't depend on `fLook`.
    cmbLineStyle->OnDrawItem = DrawLineStyle;
    grid.Row({chkLineCurve = words.NewCheckBox({PXMsg_Curve, ":"}),
              trkLineCurve = grid.Track(-50, 50, 0, PXMsg_AdjustTheCurvatureOfTheLine)});
    // Page Up, Page Down and clicks beside the handle move by 5, which makes 20 steps from -50 to
    // 50.
    trkLineCurve->setPageStep(5);
    return grid.Page();
}

QWidget* TPXBaseLayerPropsFrame::NewTextTab() {
    TPXCaptions& words = fCaptions;
    TControlGrid grid(words, 2);
    // The cell holds a layout instead of the memo itself, so that `CreateRichEditor` can later add
    // its editor to the same place.
    fTextPlace = new QVBoxLayout;
    fTextPlace->addWidget(memText = new TPXMemo);
    grid.Row({lblText = grid.Label(PXMsg_Text), fTextPlace}, true);
    lblText->setAlignment(Qt::AlignTop);
    grid.Row({lblFontSize = words.NewLabel(FontSizeLabel()),
              SideBySide({updFontSize = grid.Number(1, 2000, 1, PXMsg_FontSize),
                          chkFontBold = words.NewCheckBox(PXMsg_Bold),
                          chkFontItalics = words.NewCheckBox(PXMsg_Italic), nullptr})});
    grid.Row({lblFontColor = words.NewLabel(FontColorLabel()),
              SideBySide({btnFontColor = grid.Color(PXMsg_FontColor, clBlack), nullptr,
                          btnSetFont = words.NewButton(PXMsg_SelectFont, PXMsg_SelectANewFontForLayer)})});
    // This border has no check box to turn it off, so its width may be 0, whereas the one on the
    // Style tab starts at 1.
    grid.Row({lblTextBorder = words.NewLabel(TPXWording::InEnglish("Text Border:", {PXMsg_Border, ":"})),
              SideBySide({updTextBorder = grid.Number(0, 2000, 0, PXMsg_SpecifyWidthOfBorder),
                          btnTextBorder = grid.Color(PXMsg_ClickToSetTheBorderColor, clBlack), nullptr})});
    // The entries are told apart by position, and the centre comes after both sides, at index 2.
    // The same goes for the vertical layout in the next row, so don't sort either list by how it
    // looks on screen.
    grid.Row({lblAlignment = grid.Label(PXMsg_Alignment),
              cmbAlignment = words.NewList({PXMsg_Left, PXMsg_Right, PXMsg_Center, PXMsg_Justify})});
    grid.Row({lblTextLayout = grid.Label(PXMsg_Layout),
              cmbTextLayout = words.NewList({PXMsg_Top, PXMsg_Bottom, PXMsg_Center})});
    grid.Row({lblTextShape = grid.Label(PXMsg_Shape),
              cmbTextShape = grid.DrawnList(ShapeNames(), PXMsg_SelectTheShapeOfTheLayer)});
    cmbTextShape->OnDrawItem = std::bind_front(&TPXBaseLayerPropsFrame::DrawShape, this);
    chkReadOnly = words.NewCheckBox(PXMsg_ReadOnly, PXMsg_PreventEditingOfTheText);
    chkAutoSize = words.NewCheckBox(PXMsg_AutoSize, PXMsg_AutomaticallySizeTheLayerToFitTheContent);
    chkWordWrap = words.NewCheckBox(PXMsg_Wordwrap, PXMsg_AllowMultilineText);
    btnRemoveFormatting = words.NewButton(PXMsg_RemoveFormatting, PXMsg_RemoveRichTextFormattingFromLayer);
    grid.Row({{}, SideBySide({chkReadOnly, chkAutoSize, chkWordWrap, nullptr})});
    grid.Row({{}, SideBySide({nullptr, btnRemoveFormatting})});
    // Hidden from the start, in the same way as `chkMaskInverted`.
    btnRemoveFormatting->hide();
    return grid.Page();
}

QWidget* TPXBaseLayerPropsFrame::NewAngleTab() {
    TPXCaptions& words = fCaptions;
    TControlGrid grid(words, 2);
    btnInvertAngle = words.NewButton(PXMsg_InvertAngle, PXMsg_ReverseTheDirectionOfTheAngle);
    btnSetAngleFont = words.NewButton(PXMsg_SelectFont, PXMsg_SelectANewFontForLayer);
    grid.Row({lblStartAngle = grid.Label(PXMsg_StartAngle),
              updStartAngle = grid.Number(-1000, 1000, 0, PXMsg_SpecifyTheAngleOfTheStartLine)});
    updSweepAngle = grid.Number(-1000, 1000, 0, PXMsg_SpecifyTheSweepBetweenTheStartAndEndLine);
    grid.Row({lblSweepAngle = grid.Label(PXMsg_Angle), SideBySide({updSweepAngle, nullptr, btnInvertAngle})});
    // The angle has font controls of its own, apart from those of the Text tab. They are of the
    // same kinds, so `TLayerFields::AddFont` can take either set as its arguments.
    grid.Row({lblAngleFontSize = words.NewLabel(FontSizeLabel()),
              SideBySide({updAngleFontSize = grid.Number(1, 2000, 12, PXMsg_FontSize),
                          chkAngleFontBold = words.NewCheckBox(PXMsg_Bold),
                          chkAngleFontItalics = words.NewCheckBox(PXMsg_Italic), nullptr})});
    grid.Row(
        {lblAngleFontColor = words.NewLabel(FontColorLabel()),
         SideBySide({btnAngleFontColor = grid.Color(PXMsg_FontColor, clBlack), nullptr, btnSetAngleFont})});
    return grid.Page();
}

QWidget* TPXBaseLayerPropsFrame::NewAdvancedTab() {
    TControlGrid grid(fCaptions, 1);
    grid.Row({memProps = new TPXMemo}, true);
    // The memo has no label beside it on this page, so screen readers need a name for it.
    fCaptions.Add([this] { memProps->setAccessibleName(LookupMsgWord(PXMsg_Advanced)); });
    // The properties are edited line by line, so a long line must stay one line on the screen and
    // scroll sideways instead.
    memProps->setLineWrapMode(QPlainTextEdit::NoWrap);
    grid.Row({SideBySide({nullptr, btnUpdateProps = fCaptions.NewButton(PXMsg_Update)})});
    return grid.Page();
}

}
