/*
 * Keeps the state of keys, mouse and joysticks and turns it into named axes that scripts ask for.
 * The setters fill shared key sets and positions; ProcessInput then merges the joysticks and lets
 * each InputAxis update itself from the manager. Queries by name combine all axes of that name.
 * InputEndFrame drops what belongs to one frame, so it has to come after the queries.
 */
#include "Runtime/Input/InputManager.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <cmath>

REGISTER_NATIVE_CLASS(InputManager, "Core")

InputManager::InputManager(MemLabelId label, ObjectCreationMode mode) : Super(label, mode)
{
    m_JoystickPos.resize(1 + kJoystickCount);
    for (dynamic_array<float>& axes : m_JoystickPos)
        axes.resize(kJoystickAxisCount);
}

template <class TransferFunction>
void InputManager::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_Axes, "m_Axes");
    // Data up to version 1 gets the Submit and Cancel axes added. This has to follow the transfer
    // of m_Axes, which would otherwise overwrite them.
    if (transfer.IsVersionSmallerOrEqual(1))
        AddSubmitCancelAxes(m_Axes);
    transfer.Transfer(m_UsePhysicalKeys, "m_UsePhysicalKeys");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(InputManager)

template <class TransferFunction>
void InputManager::TransferSnapshot(TransferFunction& transfer)
{
    // Axes stay where they are, since their values are not sent: each node moves its own.
    int32_t axisCount = m_Axes.size();
    transfer.Transfer(axisCount, "axisCount");
    if constexpr (TransferFunction::kIsReading)
    {
        // A count that the reader rejects becomes 0, which empties the axes instead of sizing them
        // by a bad number.
        if (!transfer.GetReader().CheckCount(axisCount, sizeof(int32_t)))
            axisCount = 0;
        m_Axes.resize(axisCount);
    }
    for (InputAxis& axis : m_Axes)
        axis.Transfer(transfer);

    // Reading may leave other sizes than the constructor gave, so code that uses m_JoystickPos
    // must check its bounds.
    transfer.Transfer(m_JoystickPos, "m_JoystickPos");
    m_CurrentKeyState.TransferSnapshot(transfer);
    m_ThisFrameKeyDown.TransferSnapshot(transfer);
    m_ThisFrameKeyUp.TransferSnapshot(transfer);
    transfer.Transfer(m_MouseDelta, "m_MouseDelta");
    transfer.Transfer(m_MouseScrollDelta, "m_MouseScrollDelta");
    transfer.Transfer(m_MousePosition, "m_MousePosition");
    transfer.Transfer(m_ReservedWords[0], "m_ReservedWords[0]");
    transfer.Transfer(m_ReservedWords[1], "m_ReservedWords[1]");
}
// The template's body is only in this file, so each transfer type used elsewhere needs its
// instantiation here.
template void InputManager::TransferSnapshot(StreamedBinaryWrite&);
template void InputManager::TransferSnapshot(StreamedBinaryRead&);

void InputManager::Reset()
{
    // MakeDefault only appends, so without this the defaults would pile up on the old axes.
    m_Axes.clear_dealloc();
    m_CompositionString.clear();
    MakeDefault();
}

namespace
{
struct DefaultAxis
{
    const char* name;
    const char* positive;
    const char* negative;
    const char* altPositive;
    const char* altNegative;
};

InputAxis MakeKeyAxis(const DefaultAxis& keys, float speed, bool snap)
{
    InputAxis axis(keys.name);
    axis.positiveButton = StringToKey(keys.positive);
    axis.negativeButton = StringToKey(keys.negative);
    axis.altPositiveButton = StringToKey(keys.altPositive);
    axis.altNegativeButton = StringToKey(keys.altNegative);
    axis.gravity = axis.sensitivity = speed;
    axis.snap = snap;
    return axis;
}

void AddButtons(dynamic_array<InputAxis>& axes, std::initializer_list<DefaultAxis> buttons)
{
    constexpr float kAtOnce = 1000;
    for (const DefaultAxis& button : buttons)
        axes.push_back(MakeKeyAxis(button, kAtOnce, false));
}
} // namespace

// Horizontal, Vertical, Fire1 to Fire3 and Jump are each added twice, for keyboard or mouse and
// for joysticks. Queries look at all axes of a name, so either device works.
void InputManager::MakeDefault()
{
    m_Axes.push_back(MakeKeyAxis({"Horizontal", "right", "left", "d", "a"}, 3, true));
    m_Axes.push_back(MakeKeyAxis({"Vertical", "up", "down", "w", "s"}, 3, true));
    AddButtons(m_Axes, {{"Fire1", "left ctrl", "", "mouse 0", ""},
                        {"Fire2", "left alt", "", "mouse 1", ""},
                        {"Fire3", "left shift", "", "mouse 2", ""},
                        {"Jump", "space", "", "", ""}});
    int32_t number = 0;
    for (const char* name : {"Mouse X", "Mouse Y", "Mouse ScrollWheel"})
    {
        InputAxis& axis = m_Axes.emplace_back(name);
        axis.type = kMouseMovement;
        axis.axis = number++;
        axis.dead = 0;
    }
    number = 0;
    for (const char* name : {"Horizontal", "Vertical"})
    {
        InputAxis& axis = m_Axes.emplace_back(name);
        axis.type = kJoystickAxis;
        axis.axis = number++;
        axis.invert = axis.axis == 1;
        axis.dead = 0.19F;
        axis.sensitivity = 1;
    }
    AddButtons(m_Axes, {{"Fire1", "joystick button 0", "", "", ""},
                        {"Fire2", "joystick button 1", "", "", ""},
                        {"Fire3", "joystick button 2", "", "", ""},
                        {"Jump", "joystick button 3", "", "", ""}});
    AddSubmitCancelAxes(m_Axes);
}

// Shared by MakeDefault and by the upgrade of old data in Transfer. An axis has two positive keys,
// so Submit takes two axes to cover return, enter, space and a joystick button.
void InputManager::AddSubmitCancelAxes(dynamic_array<InputAxis>& axes)
{
    AddButtons(axes, {{"Submit", "return", "", "joystick button 0", ""},
                      {"Submit", "enter", "", "space", ""},
                      {"Cancel", "escape", "", "joystick button 1", ""}});
}

void InputManager::ProcessInput(float deltaTime)
{
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    if (settings && !settings->UsesInputManager())
        return;
    // Comes first, or axes that read joystick 0 would lag a frame behind.
    CombineJoysticks();
    for (InputAxis& axis : m_Axes)
        axis.Update(*this, deltaTime);
}

// Compares magnitudes but keeps the sign: 0.3 on joystick 1 and -0.8 on joystick 2 give -0.8. On a
// tie the lower joystick number wins.
void InputManager::CombineJoysticks()
{
    if (m_JoystickPos.empty())
        return;
    dynamic_array<float>& combined = m_JoystickPos[0];
    std::fill(combined.begin(), combined.end(), 0.0F);
    for (size_t joystick = 1; joystick < m_JoystickPos.size(); ++joystick)
    {
        const dynamic_array<float>& axes = m_JoystickPos[joystick];
        for (size_t i = 0; i < std::min(combined.size(), axes.size()); ++i)
            if (std::abs(axes[i]) > std::abs(combined[i]))
                combined[i] = axes[i];
    }
}

void InputManager::InputEndFrame()
{
    m_ThisFrameKeyDown.Clear();
    m_ThisFrameKeyUp.Clear();
    m_MouseDelta = m_MouseScrollDelta = {0, 0};
    m_InputString.clear();
}

void InputManager::ResetInputAxes()
{
    for (InputAxis& axis : m_Axes)
        axis.m_Value = axis.m_RawValue = 0;
    // A key still held counts as up from here, so its later release adds nothing to
    // m_ThisFrameKeyUp.
    m_CurrentKeyState.Clear();
    m_ThisFrameKeyDown.Clear();
    m_ThisFrameKeyUp.Clear();
    for (dynamic_array<float>& axes : m_JoystickPos)
        std::fill(axes.begin(), axes.end(), 0.0F);
    m_MouseDelta = m_MouseScrollDelta = {0, 0};
}

// With physical keys, the codes 309 to 312 are recorded in mirrored pairs: 309 (right cmd) also
// sets 312 (right super), and 310 (left cmd) also sets 311 (left super). Both go through
// RecordKeyState, since calling SetKeyState for the partner would bounce back without end.
void InputManager::SetKeyState(int32_t key, bool down, bool isRepeat)
{
    RecordKeyState(key, down, isRepeat);
    // Keyboards have one pair of keys for both names.
    if (m_UsePhysicalKeys && key >= kKeyRightCommand && key <= kKeyRightSuper)
        RecordKeyState(kKeyRightCommand + kKeyRightSuper - key, down, isRepeat);
}

// Records changes only: a press of a held key or a release of a free one does nothing. A release
// leaves m_ThisFrameKeyDown alone, so a tap within one frame is in both of the frame's sets.
void InputManager::RecordKeyState(int32_t key, bool down, bool isRepeat)
{
    const bool wasDown = m_CurrentKeyState.Contains(key);
    if (down && !wasDown)
    {
        if (!isRepeat)
            m_ThisFrameKeyDown.Add(key);
        m_CurrentKeyState.Add(key);
    }
    else if (!down && wasDown)
    {
        m_ThisFrameKeyUp.Add(key);
        m_CurrentKeyState.Remove(key);
    }
}

// Hashes the name once for the whole loop. An unknown name means that the function is not called,
// so callers start from 0 or false.
template <class Function>
void InputManager::ForEachAxis(core::string_ref name, Function function) const
{
    const uint32_t hash = core::HashFnv1a(name);
    for (const InputAxis& axis : m_Axes)
        if (axis.HasName(name, hash))
            function(axis);
}

float InputManager::GetAxis(core::string_ref name) const
{
    float strongest = 0;
    ForEachAxis(name,
                [&](const InputAxis& axis)
                {
                    if (std::abs(axis.m_Value) > std::abs(strongest))
                        strongest = axis.m_Value;
                });
    return strongest;
}

float InputManager::GetAxisRaw(core::string_ref name) const
{
    float strongest = 0;
    ForEachAxis(name,
                [&](const InputAxis& axis)
                {
                    // m_RawValue counts for key axes only; mouse and joystick axes give the same
                    // value as in GetAxis.
                    const float value = axis.type == kKeyOrMouseButton ? axis.m_RawValue : axis.m_Value;
                    if (std::abs(value) > std::abs(strongest))
                        strongest = value;
                });
    return strongest;
}

template <class Test>
bool InputManager::IsAnyButton(core::string_ref name, bool onlyKeyAxes, Test test) const
{
    bool result = false;
    ForEachAxis(name,
                [&](const InputAxis& axis)
                {
                    // An unused slot holds kKeyNone, which a KeySet never reports, so its test
                    // fails. Negative keys count as well: holding "left" makes
                    // GetButton("Horizontal") true.
                    if (!onlyKeyAxes || axis.type == kKeyOrMouseButton)
                        result = result || test(axis.positiveButton) || test(axis.negativeButton) ||
                                 test(axis.altPositiveButton) || test(axis.altNegativeButton);
                });
    return result;
}

bool InputManager::GetButton(core::string_ref name) const
{
    return IsAnyButton(name, false, [this](int32_t key) { return GetKey(key); });
}

bool InputManager::GetButtonDown(core::string_ref name) const
{
    return IsAnyButton(name, true, [this](int32_t key) { return GetKeyDown(key); });
}

bool InputManager::GetButtonUp(core::string_ref name) const
{
    return IsAnyButton(name, true, [this](int32_t key) { return GetKeyUp(key); });
}

void InputManager::SetAnyJoystickButton(int32_t button, bool isDown)
{
    // Runs on a release only. If joysticks 1 and 2 hold button 0 and joystick 1 lets go, code 370
    // of joystick 2 is still in the set, so code 330 stays down.
    for (int32_t joystick = 1; joystick <= kJoystickCount && !isDown; ++joystick)
        isDown = m_CurrentKeyState.Contains(GetJoystickButtonKeyCode(joystick, button));
    SetKeyState(GetJoystickButtonKeyCode(0, button), isDown);
}

void InputManager::SetJoystickPosition(int32_t joystick, int32_t axis, float position)
{
    // The casts turn negative numbers into huge ones, so one comparison rejects both ends.
    if (size_t(joystick) < m_JoystickPos.size() && size_t(axis) < m_JoystickPos[joystick].size())
        m_JoystickPos[joystick][axis] = position;
}

float InputManager::GetJoystickPosition(int32_t joystick, int32_t axis) const
{
    const bool exists = size_t(joystick) < m_JoystickPos.size() && size_t(axis) < m_JoystickPos[joystick].size();
    return exists ? m_JoystickPos[joystick][axis] : 0;
}

bool InputManager::IsIMECompositionEnabled() const
{
    // A mode other than auto and on counts as off, and SetIMECompositionMode stores numbers
    // unchecked.
    return m_IMECompositionMode == kIMECompositionAuto ? m_TextFieldInput || m_IsIMEWanted
                                                       : m_IMECompositionMode == kIMECompositionOn;
}

void InputManager::RequestQuit(int32_t exitCode)
{
    m_QuitRequested = m_ShouldQuit = true;
    m_ExitCode = exitCode;
}

void InputManager::CancelQuit()
{
    m_QuitRequested = m_ShouldQuit = false;
    m_ExitCode = 0;
}
