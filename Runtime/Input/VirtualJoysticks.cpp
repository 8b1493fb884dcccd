#include "Runtime/Input/VirtualJoysticks.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Input/HIDInput.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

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
    /// Asking the machine takes time: once a second must do.
    int32_t GetSystemJoystickCount()
    {
        const double now = GetTimeSinceStartup();
        if (now - lastRefreshTime > 1)
        {
            dynamic_array<core::string> names;
            GetJoystickNames(names);
            systemJoystickCount = int32_t(names.size());
            lastRefreshTime = now;
        }
        return systemJoystickCount;
    }

    VirtualJoystick* Find(core::string_ref name)
    {
        return std::find_if(joysticks.begin(), joysticks.end(),
                            [=](const VirtualJoystick& joystick) { return joystick.name == name; });
    }

    dynamic_array<VirtualJoystick> joysticks;
    double lastRefreshTime = -2;
    int32_t systemJoystickCount = 0;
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
    return int32_t(joystick - registry.joysticks.begin()) + registry.GetSystemJoystickCount();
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
