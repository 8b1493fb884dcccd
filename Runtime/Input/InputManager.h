#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Input/InputAxis.h"
#include "Runtime/Input/KeySet.h"
#include "Runtime/Math/Vector2f.h"

enum IMECompositionMode : int32_t
{
    kIMECompositionAuto = 0, ///< while a text field has the focus
    kIMECompositionOn = 1,
    kIMECompositionOff = 2,
};

/// The state of keyboard, mouse and joysticks, as the game's scripts see it in a frame.
///
/// Between frames the platform reports what happened; a frame begins with ProcessInput, which moves the axes, and ends
/// with InputEndFrame:
///
///     input.SetKeyState(kKeySpace, true);
///     input.ProcessInput(deltaTime);
///     if (input.GetButtonDown("Jump")) ...
///     input.InputEndFrame();
///
/// Main thread only.
class InputManager : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(InputManager, GlobalGameManager, 13)
    DECLARE_OBJECT_TRANSFER()

public:
    InputManager(MemLabelId label, ObjectCreationMode mode);

    void CheckConsistency() override { ResetInputAxes(); }
    void Reset() override; ///< gives the axes of a new project

    void ProcessInput(float deltaTime);
    void InputEndFrame();
    /// Makes everything count as let go. What is still held must be pressed again.
    void ResetInputAxes();

    // --- Keys, mouse buttons and joystick buttons ---

    /// A repeated key counts as held, but not as pressed just now, even if ResetInputAxes has let go of it meanwhile.
    void SetKeyState(int32_t key, bool down, bool isRepeat = false);
    /// A key that was pressed and released within the frame was held, too.
    bool GetKey(int32_t key) const { return m_CurrentKeyState.Contains(key) || m_ThisFrameKeyDown.Contains(key); }
    bool GetKeyDown(int32_t key) const { return m_ThisFrameKeyDown.Contains(key); }
    bool GetKeyUp(int32_t key) const { return m_ThisFrameKeyUp.Contains(key); }
    bool GetAnyKey() const { return !m_CurrentKeyState.IsEmpty() || !m_ThisFrameKeyDown.IsEmpty(); }
    bool GetAnyKeyThisFrame() const { return !m_ThisFrameKeyDown.IsEmpty(); }

    bool GetUsePhysicalKeys() const { return m_UsePhysicalKeys; }

    // --- Axes, by name. An unknown name gives 0 or false. ---

    float GetAxis(core::string_ref name) const;
    float GetAxisRaw(core::string_ref name) const; ///< keys give -1, 0 or 1
    bool GetButton(core::string_ref name) const;
    bool GetButtonDown(core::string_ref name) const;
    bool GetButtonUp(core::string_ref name) const;
    const dynamic_array<InputAxis>& GetAxes() const { return m_Axes; }

    // --- Joysticks are numbered from 1. Number 0 holds, for each axis, the strongest of all. ---

    /// Call it after setting one joystick's key: it releases "joystick button N" only when no other joystick holds it.
    void SetAnyJoystickButton(int32_t button, bool isDown);
    void SetJoystickPosition(int32_t joystick, int32_t axis, float position);
    float GetJoystickPosition(int32_t joystick, int32_t axis) const;

    // --- Mouse ---

    const Vector2f& GetMouseDelta() const { return m_MouseDelta; }
    void SetMouseDelta(const Vector2f& delta) { m_MouseDelta = delta; }
    const Vector2f& GetMouseScrollDelta() const { return m_MouseScrollDelta; }
    void SetMouseScrollDelta(const Vector2f& delta) { m_MouseScrollDelta = delta; }
    const Vector2f& GetMousePosition() const { return m_MousePosition; } ///< in pixels
    void SetMousePosition(const Vector2f& position) { m_MousePosition = position; }
    bool GetSimulateMouseWithTouches() const { return m_SimulateMouseWithTouches; }
    void SetSimulateMouseWithTouches(bool simulate) { m_SimulateMouseWithTouches = simulate; }

    // --- Text ---

    const core::string& GetInputString() const { return m_InputString; } ///< typed this frame
    void AppendInputString(core::string_ref text) { m_InputString += text; }
    const core::string& GetCompositionString() const { return m_CompositionString; }
    void SetCompositionString(core::string_ref text) { m_CompositionString = text; }
    const Vector2f& GetCompositionCursorPos() const { return m_CompositionCursorPos; }
    void SetCompositionCursorPos(const Vector2f& position) { m_CompositionCursorPos = position; }
    bool GetTextFieldInput() const { return m_TextFieldInput; } ///< a text field has the focus
    void SetTextFieldInput(bool hasFocus) { m_TextFieldInput = hasFocus; }
    /// Whether keys that go into a text field are not reported as pressed.
    bool GetEatKeyPressOnTextFieldFocus() const { return m_EatKeyPressOnTextFieldFocus; }
    void SetEatKeyPressOnTextFieldFocus(bool eat) { m_EatKeyPressOnTextFieldFocus = eat; }
    int32_t GetIMECompositionMode() const { return m_IMECompositionMode; }
    void SetIMECompositionMode(int32_t mode) { m_IMECompositionMode = mode; }
    /// Called by text fields. The immediate-mode GUI needn't call it: it tells of its text fields in each frame.
    void SetIMEWanted(bool wanted) { m_IsIMEWanted = wanted; }
    bool IsIMECompositionEnabled() const;
    bool GetIMEIsSelected() const { return m_IMEIsSelected; } ///< the user's keyboard is an input method
    void SetIMEIsSelected(bool selected) { m_IMEIsSelected = selected; }

    // --- The end of the player. The main loop asks for it after each frame. ---

    void RequestQuit(int32_t exitCode);
    void CancelQuit();
    bool IsQuitRequested() const { return m_QuitRequested; }
    bool ShouldQuit() const { return m_ShouldQuit; }
    int32_t GetExitCode() const { return m_ExitCode; }

    /// Transfers all that changes from frame to frame, for the other nodes of a cluster.
    template <class TransferFunction>
    void TransferSnapshot(TransferFunction& transfer);

private:
    void MakeDefault();
    static void AddSubmitCancelAxes(dynamic_array<InputAxis>& axes);
    void RecordKeyState(int32_t key, bool down, bool isRepeat);
    void CombineJoysticks();
    template <class Function>
    void ForEachAxis(core::string_ref name, Function function) const;
    template <class Test>
    bool IsAnyButton(core::string_ref name, bool onlyKeyAxes, Test test) const;

    dynamic_array<InputAxis> m_Axes;
    bool m_UsePhysicalKeys = false;

    KeySet m_CurrentKeyState;
    KeySet m_ThisFrameKeyDown;
    KeySet m_ThisFrameKeyUp;
    Vector2f m_MouseDelta = {0, 0};
    Vector2f m_MouseScrollDelta = {0, 0};
    Vector2f m_MousePosition = {0, 0};
    dynamic_array<dynamic_array<float>> m_JoystickPos; // by joystick and axis
    core::string m_InputString;
    core::string m_CompositionString;
    Vector2f m_CompositionCursorPos = {0, 0};
    bool m_TextFieldInput = false;
    bool m_EatKeyPressOnTextFieldFocus = true;
    int32_t m_IMECompositionMode = kIMECompositionAuto;
    bool m_IsIMEWanted = false;
    bool m_IMEIsSelected = false;
    uint32_t m_ReservedWords[2] = {}; // part of the snapshot
    bool m_QuitRequested = false;
    bool m_ShouldQuit = false;
    int32_t m_ExitCode = 0;
    bool m_SimulateMouseWithTouches = true;
};

/// Returns null until the global managers are loaded.
inline InputManager* GetInputManagerPtr()
{
    return static_cast<InputManager*>(GetManagerFromContext(kInputManager));
}
inline InputManager& GetInputManager()
{
    return *GetInputManagerPtr();
}

/// Whether keys are told by their place on the keyboard, not by what is printed on them.
inline bool IsUsingPhysicalKeys()
{
    const InputManager* input = GetInputManagerPtr();
    return input && input->GetUsePhysicalKeys();
}

/// The character that a frame's text gets for a UTF-16 unit of a key press: line feeds and backspaces, whatever the key
/// sent.
constexpr uint16_t NormalizeInputCharacter(uint16_t unit)
{
    return unit == 3 || unit == 13 ? 10 : unit == 127 ? 8 : unit;
}
