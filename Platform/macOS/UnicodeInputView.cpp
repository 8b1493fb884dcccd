/*
 * Turns a window's key, composition and mouse events into GUI events, text input and the input
 * manager's composition string. HandleEvent sends each kind to its own method, and changes to
 * m_MarkedText go through SetMarkedText, which tells the input manager and the GUI as well. Text
 * that is still marked when the focus goes is sent back through HandleEvent as a key press without
 * a key, so it takes the same path as typed text.
 */
#include "Platform/macOS/UnicodeInputView.h"

#include "Platform/macOS/EventTranslation.h"
#include "Platform/macOS/InputSystemProvider.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Input/GUIEventManager.h"
#include "Runtime/Input/InputManager.h"

#include <utility>

void UnicodeInputView::HandleEvent(const Host::Event& event)
{
    switch (event.type)
    {
    case Host::kKeyDown:
    case Host::kKeyUp:
        return HandleKey(event);
    case Host::kTextComposed:
        return HandleComposedText(event.characters);
    case Host::kLeftMouseDown:
    case Host::kRightMouseDown:
    case Host::kOtherMouseDown:
        return AbandonMarkedText();
    default:
        return;
    }
}

// --- Keys ---

/// A key that types something gives an event with the key, and then one with each character. What an input method has
/// made comes without a key, and may be long.
static void QueueKeyEvent(InputEvent event, const std::u16string& characters)
{
    GUIEventManager& queue = GetGUIEventManager();
    const uint16_t first = std::exchange(event.character, 0);
    // With Command held a key is a shortcut and types nothing. The A key gives two events, the key
    // without a character and then "a" without a key; Command with C gives the key alone; three
    // characters without a key give three events.
    const bool isTyping = first != 0 && (event.keyCode == 0 || !(event.modifiers & InputEvent::kCommand));
    if (event.keyCode != 0 || !isTyping)
        queue.QueueEvent(event);
    if (!isTyping)
        return;
    event.keyCode = 0;
    event.character = first;
    queue.QueueEvent(event);
    for (size_t i = 1; i < characters.size(); ++i)
    {
        event.character = characters[i];
        queue.QueueEvent(event);
    }
}

void UnicodeInputView::HandleKey(const Host::Event& event)
{
    InputEvent inputEvent = CreateInputEventFromEvent(event, this, false);
    if (event.type == Host::kKeyDown)
    {
        const bool isAgainstMarkedText = inputEvent.keyCode == kKeyEscape || inputEvent.keyCode == kKeyBackspace;
        if (isAgainstMarkedText && !m_MarkedText.empty())
        {
            AbandonMarkedText();
            // Escape or Backspace was spent on the marked text, so the GUI must not get it as a
            // key too.
            inputEvent.keyCode = 0;
        }
        else if (inputEvent.character != 0)
        {
            // What is typed takes the place of the marked text. Only a real key shows that no
            // input method is at work, since finished text comes with kNoKeyCode.
            SetMarkedText({});
            if (event.keyCode != Host::kNoKeyCode)
                GetInputManager().SetIMEIsSelected(false);
        }
        QueueTextInput(event.characters, event.ticks);
    }
    QueueKeyEvent(inputEvent, event.characters);
}

// --- Text that is being composed ---

static void PlaceSuggestions(const Host::Window& window)
{
    // The cursor is in pixels but the window counts in points: at a scale of 2, (200, 100) becomes
    // (100, 50).
    const double scale = GetBackingScaleFactor(ScreenManagerOSXStandalone::Get()->GetDisplayID(), &window);
    const Vector2f& cursor = GetInputManager().GetCompositionCursorPos();
    Host::Desktop::Get().SetComposedTextLocation(window.ConvertToScreen({cursor.x / scale, cursor.y / scale}));
}

void UnicodeInputView::HandleComposedText(const std::u16string& text)
{
    InputManager& input = GetInputManager();
    if (text.empty())
        return SetMarkedText(text);
    input.SetIMEIsSelected(true); // the desktop does not tell it otherwise
    if (!input.IsIMECompositionEnabled())
    {
        SetMarkedText({});
        return SetInputMethodsEnabled(false);
    }
    SetMarkedText(text);
    PlaceSuggestions(*GetWindow());
}

void UnicodeInputView::SetMarkedText(const std::u16string& text)
{
    if (text == m_MarkedText)
        return;
    m_MarkedText = text;
    GetInputManager().SetCompositionString(ToUTF8(text));
    QueueIMECompositionForEvent(text);
    // A key press with nothing else filled in gives the GUI a reason to run again and show the new
    // text.
    InputEvent redraw;
    redraw.type = InputEvent::kKeyDown;
    GetGUIEventManager().QueueEvent(redraw);
}

void UnicodeInputView::SetInputMethodsEnabled(bool isEnabled)
{
    m_HasInputMethods = isEnabled;
    Host::Desktop::Get().SetInputMethodsEnabled(isEnabled);
}

void UnicodeInputView::UpdateInputMethods()
{
    const bool isEnabled = GetInputManager().IsIMECompositionEnabled();
    if (isEnabled && !m_HasInputMethods)
        SetInputMethodsEnabled(true);
    // With nothing marked, input methods stay on even if nobody wants them. HandleComposedText
    // switches them off at the first text they make.
    if (isEnabled || m_MarkedText.empty())
        return;
    SetMarkedText({}); // its text field is gone
    SetInputMethodsEnabled(false);
}

void UnicodeInputView::AbandonMarkedText()
{
    if (m_MarkedText.empty())
        return;
    SetMarkedText({});
    // Switching off and on makes the input method drop the text it is still working on.
    SetInputMethodsEnabled(false);
    SetInputMethodsEnabled(true);
}

void UnicodeInputView::FocusLost()
{
    if (m_MarkedText.empty())
        return;
    Host::Event typed;
    typed.type = Host::kKeyDown;
    typed.window = GetWindow();
    typed.keyCode = Host::kNoKeyCode;
    // This must be a copy, because HandleKey empties m_MarkedText before it passes the characters
    // on.
    typed.characters = m_MarkedText;
    HandleEvent(typed);
}
