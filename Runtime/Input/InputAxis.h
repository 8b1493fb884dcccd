#pragma once

#include "Runtime/Core/Hash.h"
#include "Runtime/Core/String.h"
#include "Runtime/Input/KeyCodes.h"

class InputManager;

enum AxisType : int32_t
{
    kKeyOrMouseButton = 0,
    kMouseMovement = 1,
    kJoystickAxis = 2,
};

/// A control that the game knows by name, between -1 and 1. Several may share a name: then the strongest counts.
struct InputAxis
{
    InputAxis() = default;
    explicit InputAxis(core::string_ref name) : m_Name(name), m_NameHash(core::HashFnv1a(name)) {}

    bool HasName(core::string_ref name, uint32_t hash) const { return m_NameHash == hash && m_Name == name; }

    /// Call it once a frame.
    void Update(const InputManager& input, float deltaTime);

    static const char* GetTypeString() { return "InputAxis"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    core::string m_Name;
    uint32_t m_NameHash = core::HashFnv1a("");
    core::string descriptiveName;
    core::string descriptiveNegativeName;

    // Keys, which are stored by their names.
    int32_t positiveButton = kKeyNone;
    int32_t negativeButton = kKeyNone;
    int32_t altPositiveButton = kKeyNone;
    int32_t altNegativeButton = kKeyNone;

    int32_t joyNum = 0; ///< 0: all joysticks together
    int32_t type = kKeyOrMouseButton;
    float m_Value = 0;
    float m_RawValue = 0; ///< of this frame, not smoothed
    int32_t axis = 0;     ///< of the mouse or joystick
    float gravity = 0;    ///< how fast released keys let the value fall to 0, in units a second
    float dead = 0.001F;
    float sensitivity = 0.1F; ///< the same for pressed keys; a factor for the mouse and joysticks
    bool snap = false;        ///< the opposite key first sets the value to 0
    bool invert = false;

private:
    void UpdateFromKeys(const InputManager& input, float deltaTime);
    void UpdateFromMouse(const InputManager& input);
    void UpdateFromJoystick(const InputManager& input);
};
