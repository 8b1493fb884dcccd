/*
 * Computes the value of a named control once a frame from keys, the mouse or a joystick, and
 * stores its settings. Update picks the source by type and wraps it in the inversion. Keys move
 * m_Value gradually, so it carries over from frame to frame, while mouse and joystick values are
 * computed anew. m_RawValue holds the input before sensitivity and smoothing.
 */
#include "Runtime/Input/InputAxis.h"

#include "Runtime/Input/InputManager.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <algorithm>
#include <cmath>

namespace
{
template <class TransferFunction>
void TransferKey(int32_t& key, const char* name, TransferFunction& transfer)
{
    // Writing stores this name. Reading replaces it and then looks up the key, so key numbers
    // never reach the data.
    core::string keyName(KeyToString(key), kMemTempAlloc);
    transfer.Transfer(keyName, name);
    if constexpr (TransferFunction::kIsReading)
        key = StringToKey(keyName);
}
} // namespace

template <class TransferFunction>
void InputAxis::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(3);
    transfer.Transfer(m_Name, "m_Name");
    // The hash is not stored. HasName compares it, so it has to follow each change of the name.
    m_NameHash = core::HashFnv1a(m_Name);
    transfer.Transfer(descriptiveName, "descriptiveName");
    transfer.Transfer(descriptiveNegativeName, "descriptiveNegativeName");
    TransferKey(negativeButton, "negativeButton", transfer);
    TransferKey(positiveButton, "positiveButton", transfer);
    TransferKey(altNegativeButton, "altNegativeButton", transfer);
    TransferKey(altPositiveButton, "altPositiveButton", transfer);
    transfer.Transfer(gravity, "gravity");
    transfer.Transfer(dead, "dead");
    transfer.Transfer(sensitivity, "sensitivity");
    transfer.Transfer(snap, "snap");
    transfer.Transfer(invert, "invert");
    // The two flags before this take a byte each, so the numbers after them need the padding.
    transfer.Align();
    transfer.Transfer(type, "type");
    transfer.Transfer(axis, "axis");
    transfer.Transfer(joyNum, "joyNum");
}
// The template's body is only visible here, so another kind of transfer needs its own line.
template void InputAxis::Transfer(StreamedBinaryWrite&);
template void InputAxis::Transfer(StreamedBinaryRead&);
template void InputAxis::Transfer(PPtrRemapTransfer&);
template void InputAxis::Transfer(TypeTreeGenerator&);
template void InputAxis::Transfer(SafeBinaryRead&);

void InputAxis::Update(const InputManager& input, float deltaTime)
{
    if (invert) // the smoothing goes on from the value before its inversion
        m_Value = -m_Value;

    if (type == kKeyOrMouseButton)
        UpdateFromKeys(input, deltaTime);
    else if (type == kMouseMovement)
        UpdateFromMouse(input);
    else if (type == kJoystickAxis)
        UpdateFromJoystick(input);

    if (invert)
    {
        m_Value = -m_Value;
        m_RawValue = -m_RawValue;
    }
}

void InputAxis::UpdateFromKeys(const InputManager& input, float deltaTime)
{
    const bool positive = input.GetKey(positiveButton) || input.GetKey(altPositiveButton);
    const bool negative = input.GetKey(negativeButton) || input.GetKey(altNegativeButton);
    m_RawValue = float(positive) - float(negative);
    // With both sides pressed the value stays where it is, although the raw value is 0. Below, the
    // raw value is therefore 1 or -1.
    if (positive && negative)
        return;

    const float fall = gravity * deltaTime;
    if (!positive && !negative)
    {
        // The limits keep the value from running past 0: 0.05 with a fall of 0.1 ends at 0.
        m_Value = m_Value > 0 ? std::max(m_Value - fall, 0.0F) : std::min(m_Value + fall, 0.0F);
        return;
    }

    // Seen from the side that is pressed, so that both go up.
    float strength = m_Value * m_RawValue;
    // Snapping uses up this frame; the value starts to grow in the next one.
    if (snap && strength < 0)
    {
        strength = 0;
    }
    else
    {
        // Until the value has left the opposite side, gravity helps, but only as far as 0. From
        // -0.5 with steps of 0.3 each, it goes to -0.2 and then to 0, not 0.1.
        strength += sensitivity * deltaTime;
        if (strength < 0)
            strength = std::min(strength + fall, 0.0F);
    }
    m_Value = std::min(strength, 1.0F) * m_RawValue + 0.0F; // scripts would print -0
}

void InputAxis::UpdateFromMouse(const InputManager& input)
{
    switch (axis)
    {
    case 0:
        m_RawValue = input.GetMouseDelta().x;
        break;
    case 1:
        m_RawValue = input.GetMouseDelta().y;
        break;
    case 3:
        m_RawValue = input.GetMouseScrollDelta().x;
        break;
    default:
        m_RawValue = input.GetMouseScrollDelta().y;
    }
    // Movement is neither smoothed nor limited to the range from -1 to 1.
    m_Value = m_RawValue * sensitivity;
}

void InputAxis::UpdateFromJoystick(const InputManager& input)
{
    m_RawValue = input.GetJoystickPosition(joyNum, axis);
    const float position = m_RawValue * sensitivity;
    // With dead = 0.2, a position of -0.6 gives (0.6 - 0.2) / 0.8 = 0.5, and its sign makes it
    // -0.5. Strengths below dead give 0, so the division is not reached when dead is 1.
    const float strength = std::abs(position);
    // Values outside the dead zone are stretched to the whole range.
    m_Value = std::copysign(strength >= 1 ? 1 : strength < dead ? 0 : (strength - dead) / (1 - dead), position) + 0.0F;
}
