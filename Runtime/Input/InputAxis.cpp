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
    nameHash = core::HashFnv1a(m_Name);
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
    transfer.Align();
    transfer.Transfer(type, "type");
    transfer.Transfer(axis, "axis");
    transfer.Transfer(joyNum, "joyNum");
}
template void InputAxis::Transfer(StreamedBinaryWrite&);
template void InputAxis::Transfer(StreamedBinaryRead&);
template void InputAxis::Transfer(PPtrRemapTransfer&);
template void InputAxis::Transfer(TypeTreeGenerator&);
template void InputAxis::Transfer(SafeBinaryRead&);

void InputAxis::Update(const InputManager& input, float deltaTime)
{
    if (invert) // the smoothing goes on from the value before its inversion
        value = -value;

    if (type == kKeyOrMouseButton)
        UpdateFromKeys(input, deltaTime);
    else if (type == kMouseMovement)
        UpdateFromMouse(input);
    else if (type == kJoystickAxis)
        UpdateFromJoystick(input);

    if (invert)
    {
        value = -value;
        rawValue = -rawValue;
    }
}

void InputAxis::UpdateFromKeys(const InputManager& input, float deltaTime)
{
    const bool positive = input.GetKey(positiveButton) || input.GetKey(altPositiveButton);
    const bool negative = input.GetKey(negativeButton) || input.GetKey(altNegativeButton);
    rawValue = float(positive) - float(negative);
    if (positive && negative)
        return;

    const float fall = gravity * deltaTime;
    if (!positive && !negative)
    {
        value = value > 0 ? std::max(value - fall, 0.0F) : std::min(value + fall, 0.0F);
        return;
    }

    // Seen from the side that is pressed, so that both go up.
    float strength = value * rawValue;
    if (snap && strength < 0)
    {
        strength = 0;
    }
    else
    {
        strength += sensitivity * deltaTime;
        if (strength < 0)
            strength += fall;
    }
    value = std::min(strength, 1.0F) * rawValue + 0.0F; // scripts would print -0
}

void InputAxis::UpdateFromMouse(const InputManager& input)
{
    switch (axis)
    {
    case 0:
        rawValue = input.GetMouseDelta().x;
        break;
    case 1:
        rawValue = input.GetMouseDelta().y;
        break;
    case 3:
        rawValue = input.GetMouseScrollDelta().x;
        break;
    default:
        rawValue = input.GetMouseScrollDelta().y;
    }
    value = rawValue * sensitivity;
}

void InputAxis::UpdateFromJoystick(const InputManager& input)
{
    rawValue = input.GetJoystickPosition(joyNum, axis);
    const float position = std::clamp(rawValue * sensitivity, -1.0F, 1.0F);
    const float strength = std::abs(position);
    // What lies outside the dead zone is stretched to the whole range.
    value = strength < dead || dead == 1 ? 0 : std::copysign((strength - dead) / (1 - dead), position);
}
