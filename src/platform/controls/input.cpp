/*
 * Translates the keys, modifiers and mouse buttons of Qt into virtual keys and shift states.
 * VirtualKeyOf goes from the special case to the general one: keypad, letters and digits, function
 * keys, then the table of characters weighed against the position of the key. The order matters,
 * since the same Qt key can mean different virtual keys. Nothing is stored here; CurrentShiftState
 * asks Qt at each call and IsKeyDown builds on it.
 */
#include "platform/controls/input.h"

#include <algorithm>
#include <iterator>

#include "platform/errors.h"
#include <QGuiApplication>
#include <QKeyEvent>

namespace pixolan {

namespace {

struct TKeyPair {
    int Qt;
    uint16_t Virtual;
};

// Characters are listed as they are on a US keyboard, with and without Shift.
constexpr TKeyPair Keys[] = {
    {Qt::Key_Backspace, VK_BACK},
    {Qt::Key_Tab, VK_TAB},
    {Qt::Key_Backtab, VK_TAB},
    {Qt::Key_Return, VK_RETURN},
    {Qt::Key_Enter, VK_RETURN},
    {Qt::Key_Shift, VK_SHIFT},
    {Qt::Key_Control, VK_CONTROL},
    {Qt::Key_Alt, VK_MENU},
    {Qt::Key_AltGr, VK_MENU},
    {Qt::Key_Pause, VK_PAUSE},
    {Qt::Key_CapsLock, VK_CAPITAL},
    {Qt::Key_Escape, VK_ESCAPE},
    {Qt::Key_Space, VK_SPACE},
    {Qt::Key_PageUp, VK_PRIOR},
    {Qt::Key_PageDown, VK_NEXT},
    {Qt::Key_End, VK_END},
    {Qt::Key_Home, VK_HOME},
    {Qt::Key_Left, VK_LEFT},
    {Qt::Key_Up, VK_UP},
    {Qt::Key_Right, VK_RIGHT},
    {Qt::Key_Down, VK_DOWN},
    {Qt::Key_Print, VK_SNAPSHOT},
    {Qt::Key_Insert, VK_INSERT},
    {Qt::Key_Delete, VK_DELETE},
    {Qt::Key_Menu, VK_APPS},
    {Qt::Key_Semicolon, VK_OEM_1},
    {Qt::Key_Colon, VK_OEM_1},
    {Qt::Key_Equal, VK_OEM_PLUS},
    {Qt::Key_Plus, VK_OEM_PLUS},
    {Qt::Key_Comma, VK_OEM_COMMA},
    {Qt::Key_Less, VK_OEM_COMMA},
    {Qt::Key_Minus, VK_OEM_MINUS},
    {Qt::Key_Period, VK_OEM_PERIOD},
    {Qt::Key_Greater, VK_OEM_PERIOD},
    {Qt::Key_Underscore, VK_OEM_MINUS},
    {Qt::Key_Slash, VK_OEM_2},
    {Qt::Key_Question, VK_OEM_2},
    {Qt::Key_QuoteLeft, VK_OEM_3},
    {Qt::Key_AsciiTilde, VK_OEM_3},
    {Qt::Key_BracketLeft, VK_OEM_4},
    {Qt::Key_BraceLeft, VK_OEM_4},
    {Qt::Key_Backslash, VK_OEM_5},
    {Qt::Key_Bar, VK_OEM_5},
    {Qt::Key_BracketRight, VK_OEM_6},
    {Qt::Key_BraceRight, VK_OEM_6},
    {Qt::Key_Apostrophe, VK_OEM_7},
    {Qt::Key_QuoteDbl, VK_OEM_7},
    {Qt::Key_Exclam, '1'},
    {Qt::Key_At, '2'},
    {Qt::Key_NumberSign, '3'},
    {Qt::Key_Dollar, '4'},
    {Qt::Key_Percent, '5'},
    {Qt::Key_AsciiCircum, '6'},
    {Qt::Key_Ampersand, '7'},
    {Qt::Key_Asterisk, '8'},
    {Qt::Key_ParenLeft, '9'},
    {Qt::Key_ParenRight, '0'},
};

// Searched before Keys for events of the keypad: an asterisk is VK_MULTIPLY here but the key '8'
// there. Period and comma are both the decimal key, as its character depends on the layout.
constexpr TKeyPair KeypadKeys[] = {
    {Qt::Key_Asterisk, VK_MULTIPLY}, {Qt::Key_Plus, VK_ADD},      {Qt::Key_Minus, VK_SUBTRACT},
    {Qt::Key_Period, VK_DECIMAL},    {Qt::Key_Comma, VK_DECIMAL}, {Qt::Key_Slash, VK_DIVIDE},
};

// Returns 0 for a key that isn't in the table, so 0 must not be used as a virtual key in either
// table.
template <size_t N>
uint16_t Find(const TKeyPair (&keys)[N], int key) {
    auto found =
        std::find_if(std::begin(keys), std::end(keys), [key](const TKeyPair& k) { return k.Qt == key; });
    return found == std::end(keys) ? 0 : found->Virtual;
}

}

TShiftState ShiftStateOf(Qt::KeyboardModifiers modifiers, Qt::MouseButtons buttons) {
    TShiftState state;
    if (modifiers & Qt::ShiftModifier)
        state.Include(ssShift);
    if (modifiers & Qt::AltModifier)
        state.Include(ssAlt);
    if (modifiers & Qt::ControlModifier)
        state.Include(ssCtrl);
    if (buttons & Qt::LeftButton)
        state.Include(ssLeft);
    if (buttons & Qt::RightButton)
        state.Include(ssRight);
    if (buttons & Qt::MiddleButton)
        state.Include(ssMiddle);
    return state;
}

TShiftState CurrentShiftState() {
    return ShiftStateOf(QGuiApplication::keyboardModifiers(), QGuiApplication::mouseButtons());
}

bool IsKeyDown(TVirtualKey key) {
    // ShiftStateOf covers these three keys. Any other raises an error instead of seeming to be up.
    if (key != VK_SHIFT && key != VK_CONTROL && key != VK_MENU)
        throw EPlatformError(QStringLiteral("The state of key %1 is not known").arg(int(key)));
    return CurrentShiftState().Has(key == VK_SHIFT ? ssShift : key == VK_CONTROL ? ssCtrl : ssAlt);
}

// Returns the digit of a key above the letters, also on keyboards where digits need Shift; 0 for other keys.
static uint16_t DigitOfKey(const QKeyEvent& event) {
    constexpr quint32 one = 10, zero = 19; // X11 and Wayland count from the same keys
    const quint32 code = event.nativeScanCode();
    // Code 10 gives '1' and 18 gives '9'. Code 19 is handled apart, because the 0 key follows the
    // 9 on the keyboard while '0' comes before '1' in the character set.
    return code == zero ? '0' : code >= one && code < zero ? uint16_t('1' + code - one) : 0;
}

uint16_t VirtualKeyOf(const QKeyEvent& event) {
    const int key = event.key();
    // With Num Lock off the keypad sends keys such as Key_Home. They match nothing in this block
    // and are found in Keys below, as is the Enter of the keypad.
    if (event.modifiers() & Qt::KeypadModifier) {
        if (key >= Qt::Key_0 && key <= Qt::Key_9)
            return uint16_t(VK_NUMPAD0 + key - Qt::Key_0);
        if (uint16_t found = Find(KeypadKeys, key))
            return found;
    }
    // For these ranges the codes of Qt equal the virtual keys: both are the ASCII digit or capital
    // letter, whether Shift is held or not.
    if ((key >= Qt::Key_0 && key <= Qt::Key_9) || (key >= Qt::Key_A && key <= Qt::Key_Z))
        return uint16_t(key);
    // Both number the function keys in sequence, so Key_F5 becomes VK_F1 + 4.
    if (key >= Qt::Key_F1 && key <= Qt::Key_F24)
        return uint16_t(VK_F1 + key - Qt::Key_F1);
    // The position of a digit key wins over its character. On a French keyboard the key with code
    // 10 sends an ampersand, which Keys takes for '7', but the result is '1'. Where that key gives
    // a plus with Shift, the result is VK_OEM_PLUS. A key that neither way recognises gives 0.
    const uint16_t found = Find(Keys, key), digit = DigitOfKey(event);
    // Plus and minus are recognised by the character, as users who zoom look for the sign.
    return digit == 0 || found == VK_OEM_PLUS || found == VK_OEM_MINUS ? found : digit;
}

}
