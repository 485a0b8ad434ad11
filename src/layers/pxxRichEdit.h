// The editor for formatted text. Its sources are in rich_edit/:
//
//   The control and its look    rich_edit.cpp         Find and replace        rich_edit_find.cpp
//   Text, selection, undo       rich_edit_text.cpp    Files and printing      rich_edit_files.cpp
//   Clipboard                   rich_edit_paste.cpp   Pictures and objects    rich_edit_objects.cpp
//   Keys, toolbar, menu         rich_edit_input.cpp   Links and tables        rich_edit_tables.cpp
//   Painting and measuring      rich_edit_paint.cpp   Formats                 text_attributes.cpp
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>

#include <QGraphicsView>
#include <QPointer>

#include "bitmap/pxxBitmaps.h"
#include "foundation/desktop/file_stamp.h"
#include "layers/rich_edit/rich_edit_types.h"
#include "layers/rich_edit/text_attributes.h"
#include "platform/controls/application.h"
#include "platform/controls/control_types.h"
#include "platform/controls/input.h"
#include "platform/events.h"

class QTextDocument;

namespace pixolan {

class TFindDialog;
class TReplaceDialog;
class TPXRichText;
class TPXSpellingMarks;
class TPXTextArea;
struct TPXTextObject;

// An editor that scales an ordinary text field, so that lines break in the same places as in a text layer at
// every zoom. Positions count from 0; a paragraph ends in one character, LF. Points and sizes are in pixels
// of the widget, including the zoom. GUI thread only. A handler that wants to delete the editor calls
// deleteLater.
class TPXRichEdit : public QGraphicsView, public TEventSource {
public:
    explicit TPXRichEdit(QWidget* parent = nullptr);
    ~TPXRichEdit() override;

    // ---- The control and its look -------------------------------------------------------------------------

    bool ReadOnly() const;
    void SetReadOnly(bool readOnly);
    const TFont& Font() const { return fFont; }
    void SetFont(const TFont& font); // also sets DefAttributes
    TColor Color() const { return fColor; }
    void SetColor(TColor color);
    int Zoom() const { return fZoom; } // per cent
    void SetZoom(int zoom);            // 0 stands for 100
    bool WordWrap() const { return fWordWrap; }
    void SetWordWrap(bool wrap);
    // For an editor that replaces text painted elsewhere: sets where the text begins, and the width of its
    // lines (0: that of the control), in pixels at 100 %. `scale` is the size of such a pixel in the widget.
    // `edge` is more room at the left and top, in pixels of the widget, for letters that reach out of the
    // text.
    void SetTextPlace(TPoint origin, int lineWidth, double scale = 1, TPoint edge = {});
    TScrollStyle ScrollBars() const { return fScrollBars; }
    void SetScrollBars(TScrollStyle bars);
    bool HideScrollBars() const { return fHideScrollBars; } // while they aren't needed
    void SetHideScrollBars(bool hide);
    bool HideSelection() const { return fHideSelection; } // without the focus
    void SetHideSelection(bool hide);
    bool AllowGutterSelection() const { return fGutterSelection; } // a strip at the left that selects lines
    void SetAllowGutterSelection(bool allow);
    TBiDiMode BiDiMode() const { return fBiDiMode; }
    void SetBiDiMode(TBiDiMode mode);
    TAlignment Alignment() const { return fAlignment; }
    void SetAlignment(TAlignment alignment); // of the paragraph at the caret
    bool SpellChecking() const { return fSpellingMarks != nullptr; }
    void SetSpellChecking(bool on); // stays off without a dictionary for the user's language
    // Only rlSpellChecking has an effect; the other options are just stored.
    TPXLanguageOptions LanguageOptions() const;
    void SetLanguageOptions(TPXLanguageOptions options);
    int RichEditVersion() const { return 8; }

    bool AdvancedTypography() const { return fAdvancedTypography; } // has no effect: the layout always has it
    void SetAdvancedTypography(bool on) { fAdvancedTypography = on; }
    bool AllowInPlace() const { return fAllowInPlace; } // has no effect: no program edits objects in place
    void SetAllowInPlace(bool on) { fAllowInPlace = on; }
    bool AllowObjects() const { return fAllowObjects; } // whether pictures and files can be inserted
    void SetAllowObjects(bool on) { fAllowObjects = on; }
    bool AutoURLDetect() const { return fAutoURLDetect; }
    void SetAutoURLDetect(bool on) { fAutoURLDetect = on; }
    bool KeyboardShortcuts() const { return fKeyboardShortcuts; }
    void SetKeyboardShortcuts(bool on) { fKeyboardShortcuts = on; }
    int MaxLength() const { return fMaxLength; } // characters; 0: no limit
    void SetMaxLength(int length) { fMaxLength = length; }
    bool OLEDragDrop() const { return fOLEDragDrop; }
    void SetOLEDragDrop(bool on) { fOLEDragDrop = on; }
    bool PlainText() const { return fPlainText; } // ignores formats in files and on the clipboard
    void SetPlainText(bool on) { fPlainText = on; }
    bool PopupMenuAuto() const { return fPopupMenuAuto; }
    void SetPopupMenuAuto(bool on) { fPopupMenuAuto = on; }
    bool UndoOnReplace() const { return fUndoOnReplace; } // whether SetSelText can be undone
    void SetUndoOnReplace(bool on) { fUndoOnReplace = on; }
    bool WantReturns() const { return fWantReturns; }
    void SetWantReturns(bool on) { fWantReturns = on; }
    // Whether Tab is typed. Otherwise it moves on to the next control, as in a dialog.
    bool WantTabs() const { return fWantTabs; }
    void SetWantTabs(bool on) { fWantTabs = on; }
    bool WordSelection() const { return fWordSelection; } // a drag beyond a word selects whole words
    void SetWordSelection(bool on) { fWordSelection = on; }

    // ---- Text, selection, undo ----------------------------------------------------------------------------

    QString Text() const;
    void SetText(const QString& text, TPXParaAlignment alignment = paLeftJustify);
    QString RTFText() const;
    void SetRTFText(const QString& rtf);
    void Clear();
    bool Modified() const;
    void SetModified(bool modified);
    int GetTextLengthEx() const;
    QString GetTextRange(int startPos, int endPos) const;
    QString WordAtCursor() const;

    TCharRange GetSelection() const;
    void SetSelection(int startPos, int endPos, bool scrollCaret); // an `endPos` of -1 is the end of the text
    int SelStart() const { return GetSelection().cpMin; }
    void SetSelStart(int start) { SetSelection(start, start, false); }
    int SelLength() const { return GetSelection().cpMax - SelStart(); }
    void SetSelLength(int length);
    void SelectAll(bool lineOnly = false);
    TPXSelectionTypes SelectionTypes() const;
    TPXSelectionTypes SelectionType() const { return SelectionTypes(); }
    QString SelText() const;
    void SetSelText(const QString& text); // moves the caret behind the text
    QString SelRTFText() const;
    void SetSelRTFText(const QString& rtf);

    // Lines are counted as they are wrapped on the screen.
    int LineFromChar(int charIndex) const;
    int GetLineIndex(int lineNo) const; // -1 after the last line
    int GetLineLength(int charIndex) const;
    int CharFromPos(int x, int y) const;
    TPoint GetCharPos(int charIndex) const;

    // A negative `index` replaces the selection. Otherwise the same text stays selected.
    void InsertFormattedText(int index, const QString& newText, const TFont* font);
    void InsertFormattedText(int index, const QString& newText, TFontStyles fontStyle,
                             const QString& fontName = {}, TColor fontColor = clDefault, int fontHeight = 0);
    void AddFormattedText(const QString& newText, const TFont* font);
    void AddFormattedText(const QString& newText, TFontStyles fontStyle, const QString& fontName = {},
                          TColor fontColor = clDefault, int fontHeight = 0);
    void AddLine(const QString& newText);

    TPXTextAttributes& DefAttributes() { return fDefAttributes; }
    TPXTextAttributes& SelAttributes() { return fSelAttributes; }
    TPXTextAttributes& WordAttributes() { return fWordAttributes; }
    TPXParaAttributes& Paragraph() { return fParagraph; }
    void RemoveCurrentFormatting();
    // These show a dialog at a point of the screen. For (0, 0), the system chooses the place.
    bool PromptForFont(int posX = 0, int posY = 0);
    bool PromptForColor(int posX = 0, int posY = 0);

    bool CanUndo() const;
    bool CanRedo() const;
    void Undo();
    void Redo();
    void ClearUndo();
    TPXUndoName UndoName() const;
    TPXUndoName RedoName() const;
    int UndoLimit() const { return fUndoLimit; }
    void SetUndoLimit(int limit);

    // ---- Clipboard ----------------------------------------------------------------------------------------

    void CutToClipboard();
    void CopyToClipboard();
    // Whether the data contains text, plain or formatted.
    static bool HasWords(const QMimeData& data);
    bool CanPaste() const;
    void PasteFromClipboard();
    void PasteAsPlainText();
    bool PasteSpecialDialog();

    // ---- Toolbar and menu ---------------------------------------------------------------------------------

    bool AutoToolbar() const { return fAutoToolbar; }
    void SetAutoToolbar(bool on);
    QWidget* Toolbar() const { return fToolbar; } // null while there is none
    void UpdateAutoToolbar();
    QMenu* PopupMenu = nullptr; // borrowed; shown instead of the automatic one

    // ---- Painting and measuring ---------------------------------------------------------------------------
    //
    // An empty rectangle is extended to the bottom right corner of the control for a canvas, and otherwise to
    // that of the bitmap.

    void PaintTo(TCanvas& dest, const TRect& rect, TPXHAlign hAlign, TPXVAlign vAlign, double scaleX,
                 double scaleY, bool allowWrapping) const;
    void PaintTo(TBitmap& bitmap, const TRect& rect, TPXHAlign hAlign, TPXVAlign vAlign, bool paintBackground,
                 double scaleX, double scaleY, bool allowWrapping) const;
    void PaintTo(TBitmap& bitmap, int margin, TPXHAlign hAlign, TPXVAlign vAlign, bool paintBackground,
                 double scaleX, double scaleY, bool allowWrapping) const;
    // With `enableAlpha` and without `paintBackground`, the bitmap contains nothing but the text afterwards.
    void PaintTo(TPXBitmap& bitmap, const TRect& rect, TPXHAlign hAlign, TPXVAlign vAlign,
                 bool paintBackground, bool enableAlpha, double scaleX, double scaleY,
                 bool allowWrapping) const;
    void PaintTo(TPXBitmap& bitmap, int margin, TPXHAlign hAlign, TPXVAlign vAlign, bool paintBackground,
                 bool enableAlpha, double scaleX, double scaleY, bool allowWrapping) const;
    // A `maxWidth` of 0 or less doesn't wrap.
    TSize TextSize(int maxWidth, bool allowWrapping) const;
    int TextWidth(bool maximizeWidth = false) const; // of the longest paragraph, whatever the control's width
    int TextHeight(int width) const;
    TPXRichText UnzoomedText() const; // a copy, for measuring at 100 %

    // ---- Find and replace ---------------------------------------------------------------------------------

    TFindDialog& FindDialog(const QString& searchStr = {});
    TReplaceDialog& ReplaceDialog(const QString& searchStr = {}, const QString& replaceStr = {});
    bool CanFindNext() const;
    bool FindNext();
    // Searches the `length` characters after `startPos`, or before it with stBackward. Returns -1 if they
    // don't contain the text.
    int FindText(const QString& searchStr, int startPos, int length, TPXSearchTypes options);

    // ---- Files and printing -------------------------------------------------------------------------------

    const QString& Filename() const { return fFile.Name; }
    void SetFilename(const QString& fileName) {
        if (fileName == fFile.Name)
            return;
        fFile = {.Name = fileName};
        fFileHolds = TFileContent::Formats;
    }
    // Whether saving has to ask for a file name: there is none, the file was changed by others, or saving
    // would lose content of the file or formats of the text.
    bool NeedsFilename() const;
    // These read and write RTF or plain text. LoadFromStream raises for damaged RTF and then changes nothing.
    void LoadFromStream(TStream& stream);
    void SaveToStream(TStream& stream) const;
    // The extension selects the format. If these return false, text, name and file are unchanged.
    bool OpenFromFile(const QString& fileName);
    bool SaveToFile(QString fileName = {});
    bool PromptToOpen(QString caption = {}, bool allowImport = true);
    bool PromptToSave(QString caption = {}, bool allowExport = true);
    bool CanImportExport();
    bool ImportFromWord(const QString& fileName);
    bool ExportToWord(const QString& fileName);
    void Print(const QString& title) const; // on the current printer

    // ---- Pictures and objects. Without AllowObjects nothing is inserted -----------------------------------

    void InsertImage(const QImage& graphic, bool sizeable);
    void InsertImage(const TPXBitmap& bitmap, bool sizeable);
    void InsertImage(const QString& fileName, bool sizeable);
    // These raise EOleError. InsertObject always does, as no other program provides objects.
    void InsertObject(const QString& oleClassName, bool iconic);
    void InsertObjectFromFile(const QString& fileName, bool iconic);
    void InsertLinkToFile(const QString& fileName, bool iconic);
    void InsertObjectFromInfo(const TCreateInfo& info);
    bool InsertObjectDialog();
    bool ObjectPropertiesDialog();
    void CloseActiveObject() {} // see AllowInPlace
    bool SaveSelectedImage(TPXBitmap& dest) const;
    bool SaveSelectedImage(const QString& fileName) const;

    // ---- Links and tables ---------------------------------------------------------------------------------

    void InsertLink(QString linkURL, QString linkText = {});
    void SetSelectionAsLink(const QString& linkURL);
    bool InsertTable(const TPXTableProperties& table);
    // These apply to the table around the caret. GetTableProperties returns the look of its first cell.
    bool SetTableProperties(const TPXTableProperties& table);
    bool GetTableProperties(TPXTableProperties& table) const;

    // ---- Events -------------------------------------------------------------------------------------------

    std::function<void(TPXRichEdit&)> OnChange;
    std::function<void(TPXRichEdit&)> OnSelectionChange;
    std::function<void(TPXRichEdit&)> OnClick;
    std::function<void(TPXRichEdit&, uint16_t& key, TShiftState)> OnKeyDown; // `key` 0: handled
    // The application has to open the address; the editor never does.
    std::function<void(TPXRichEdit&, const QString& url, TMouseButton)> OnURLClick;
    std::function<void(TPXRichEdit&, const QString& url)> OnURLHover;
    std::function<void(TPXRichEdit&, const QString& searchText)> OnTextNotFound;
    std::function<void(TPXRichEdit&, TFindDialog&)> OnCloseFindDialog;
    std::function<void(TPXRichEdit&, QWidget* toolbar, TPXHoverToolbarEventType)> OnHoverToolbar;
    using TDragEvent = std::function<void(TPXRichEdit&, TShiftState, TPXDropEffects&, bool& handled)>;
    TDragEvent OnDragAllowed;
    TDragEvent OnGetDragDropEffect;
    // `really` is false if the editor only asks whether it could insert the data. With `handled`, it doesn't
    // insert it.
    std::function<void(TPXRichEdit&, const QMimeData&, bool really, bool& handled)> OnQueryAcceptData;

    QSize sizeHint() const override { return {185, 89}; }

protected:
    virtual void DoTextNotFound(TFindDialog& dialog);
    virtual void DoCloseFindDialog(TFindDialog& dialog);
    virtual void DoURLClick(const QString& url, TMouseButton button);
    virtual void DoURLHover(const QString& url);
    // These return whether the event was handled.
    virtual bool DoDragAllowed(TShiftState shift, TPXDropEffects& effects);
    virtual bool DoGetDragDropEffect(TShiftState shift, TPXDropEffects& effects);
    virtual bool DoQueryAcceptData(const QMimeData& data, bool really);

    bool event(QEvent* event) override;
    void drawForeground(QPainter* painter, const QRectF& rect) override;
    void resizeEvent(QResizeEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    friend class TPXTextArea;
    friend class TSpokenText;
    friend class TPXTextAttributes;
    friend class TPXParaAttributes;

    struct TUndoStep {
        int End; // the number of undo steps in the document after this one
        TPXUndoName Name;
    };

    enum class TFileContent : uint8_t {
        Formats,
        Text,
        TextByChoice, // the user has saved formatted text as plain text
        More          // a document of which the editor has only the text
    };

    // Exceptions must not pass through Qt's text control.
    template <typename Handler, typename... Arguments>
    void Fire(const Handler handler, Arguments&&... arguments) {
        try {
            if (handler)
                handler(*this, std::forward<Arguments>(arguments)...);
        } catch (...) {
            ReportCaughtException();
        }
    }

    QTextDocument& Document() const;
    QTextCursor Selection() const;
    double Scale() const { return fZoom / 100.0 * fBaseScale; }
    void Arrange();
    int RoomForMarks() const;
    void UpdateColors();
    void Quietly(const std::function<void()>& change);
    void TextChanged();
    void SelectionChanged();

    // Changes the text as one undo step. `edit` gets the selection, and leaves the new selection in the
    // cursor.
    void Edit(TPXUndoName name, const std::function<void(QTextCursor&)>& edit);
    // Replaces the selection, and cuts what exceeds MaxLength.
    void Replace(TPXUndoName name, const std::function<void(QTextCursor&)>& insert);
    void ReplaceAllText(const std::function<void()>& load);
    TPXCharStyle TypingStyle(const QTextCursor& cursor) const;
    // Letters that the user types in place of the selection.
    struct TTyped {
        QString Text;
        int LettersBefore = 0; // how many letters before the selection they replace, too
        bool IsComposed = false;
    };
    // Composes letters and marks. A mark behind a letter replaces it by one that has the mark.
    TTyped Typed(const QString& text) const;
    bool HasRoomFor(const TTyped& typed) const;
    void Type(const TTyped& typed);
    void PrepareTyping();
    void MarkAddresses(int from, int to) const;
    bool LosesFormats() const; // if it is saved to the same file
    void InsertPlain(QTextCursor& cursor, const QString& text) const;
    void UndoStepAdded();
    bool UserMayChange(const QTextCursor& range) const;

    QMimeData* SelectionAsData() const;
    bool AcceptsData(const QMimeData* data) const;
    void InsertData(QTextCursor& cursor, const QMimeData& data, const QString& format) const;
    void Paste(const QMimeData* data, const QString& format = {});

    std::function<void()> CommandOf(const QKeyEvent& event);
    void Type(QKeyEvent& event);
    void TypeParagraphEnd();
    void GoToCell(bool next);
    void SelectLinesTo(int y);
    void AddSpellingSuggestions(QMenu& menu, int position);
    bool WantsToolbar() const;

    void ShowDialog(TFindDialog& dialog, const TFindDialog* other, const QString& searchStr);
    bool SearchFromDialog(TFindDialog& dialog, bool moveDialog, bool report);
    void ReplaceFromDialog(TReplaceDialog& dialog, bool all);
    void PositionFindDialog(TFindDialog& dialog) const;

    void InsertTextObject(const TPXTextObject& object);
    std::optional<TPXTextObject> SelectedObject() const;
    void ActivateSelectedObject();

    std::unique_ptr<TPXRichText> fText;
    TPXTextArea* fArea = nullptr; // owned by the scene
    QScrollBar* fHorzBar = nullptr;
    QScrollBar* fVertBar = nullptr;
    std::unique_ptr<TPXSpellingMarks> fSpellingMarks;
    TPXTextAttributes fDefAttributes{*this, atDefaultText};
    TPXTextAttributes fSelAttributes{*this, atSelected};
    TPXTextAttributes fWordAttributes{*this, atWord};
    TPXParaAttributes fParagraph{*this};

    TFont fFont;
    TColor fColor = clWindow;
    int fZoom = 100;
    double fBaseScale = 1;
    TPoint fTextOrigin{1, 1};
    TPoint fTextEdge;
    int fLineWidth = 0;
    TScrollStyle fScrollBars = ssBoth;
    TBiDiMode fBiDiMode = bdLeftToRight;
    TAlignment fAlignment = taLeftJustify;
    TPXLanguageOptions fLanguageOptions{rlAutoFont};
    int fMaxLength = 0;
    bool fAdvancedTypography = true;
    bool fAllowInPlace = true;
    bool fAllowObjects = false;
    bool fAutoToolbar = false;
    bool fAutoURLDetect = true;
    bool fGutterSelection = true;
    bool fHideScrollBars = true;
    bool fHideSelection = true;
    bool fKeyboardShortcuts = true;
    bool fOLEDragDrop = true;
    bool fPlainText = false;
    bool fPopupMenuAuto = true;
    bool fUndoOnReplace = true;
    bool fWantReturns = true;
    bool fWantTabs = true;
    bool fWordSelection = true;
    bool fWordWrap = true;

    int fUndoLimit = 100;
    std::deque<TUndoStep> fUndoSteps;
    int fUndoFloor = 0; // the number of steps at which Undo ends
    int fUndoState = 0;
    TPXUndoName fNextUndoName = unTyping;
    bool fJoinsUndoStep = false;
    bool fQuiet = false; // events wait until an edit is complete
    bool fChangedQuietly = false;
    bool fHasNewContent = false;
    bool fArranging = false;
    bool fUpdatingToolbar = false;
    int fGutterAnchor = -1; // while lines are being selected
    TCharRange fReportedSelection{0, 0};

    QPointer<QWidget> fToolbar;
    TFindDialog* fFindDialog = nullptr; // children, made on first use
    TReplaceDialog* fReplaceDialog = nullptr;
    TFindDialog* fLastFind = nullptr;
    TFileStamp fFile; // as it was read or written
    TFileContent fFileHolds = TFileContent::Formats;
    std::optional<bool> fWordAvailable;
};

}
