#include "Runtime/Input/VirtualJoysticks.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Input/HIDInput.h"

#include <algorithm>

namespace
{
struct VirtualJoystick
{
    core::string name;
    bool isConnected;
};

struct VirtualJoystickRegistry
{
    VirtualJoystick* Find(core::string_ref name)
    {
        return std::find_if(joysticks.begin(), joysticks.end(),
                            [=](const VirtualJoystick& joystick) { return joystick.name == name; });
    }

    dynamic_array<VirtualJoystick> joysticks;
};
LazyStaticObject<VirtualJoystickRegistry> s_Registry(kMemManager, "", "");
} // namespace

int32_t FindVirtualJoystick(const char* name, bool create)
{
    if (!name)
        return -1;
    VirtualJoystickRegistry& registry = *s_Registry;
    VirtualJoystick* joystick = registry.Find(name);
    const bool isNew = joystick == registry.joysticks.end();
    if (isNew && !create)
        return -1;
    if (isNew)
        joystick = &registry.joysticks.emplace_back(VirtualJoystick{core::string(name), true});
    return int32_t(joystick - registry.joysticks.begin()) + GetJoystickCount();
}

void SetVirtualJoystickConnected(core::string_ref name, bool connected)
{
    VirtualJoystickRegistry& registry = *s_Registry;
    if (VirtualJoystick* joystick = registry.Find(name); joystick != registry.joysticks.end())
        joystick->isConnected = connected;
}

void GetVirtualJoystickNames(dynamic_array<core::string>& names)
{
    names.clear();
    for (const VirtualJoystick& joystick : s_Registry->joysticks)
        names.push_back(joystick.isConnected ? joystick.name : core::string());
}
