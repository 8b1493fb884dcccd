#pragma once

#include "Host/Window.h"

/// A view to type in. The immediate-mode GUI gets each key, and then each character on its own.
///
/// An input method makes its text of several keys. What it has made so far is marked: it is the input manager's
/// composition string, for the game to show, and is replaced until the user is content with it. Then it counts as
/// typed.
class UnicodeInputView : public Host::View
{
public:
    /// Switches input methods on and off. Call it once a frame: one that nobody wants is in the way of the keys, until
    /// there is a text field again.
    void UpdateInputMethods();

protected:
    /// Takes keys, and text that is being composed. A click gives that text up.
    void HandleEvent(const Host::Event& event) override;
    /// Takes the marked text as typed.
    void FocusLost() override;

private:
    void HandleKey(const Host::Event& event);
    void HandleComposedText(const std::u16string& text);
    void SetMarkedText(const std::u16string& text);
    void AbandonMarkedText();
    void SetInputMethodsEnabled(bool isEnabled);

    std::u16string m_MarkedText;
    bool m_HasInputMethods = true;
};
