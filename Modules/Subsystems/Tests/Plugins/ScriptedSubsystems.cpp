// A plug-in as games bring them along: it runs subsystems that are written in scripts, and is strict about what it
// gets.

#include <cstdint>
#include <cstring>

namespace
{
struct EngineInterfaces
{
    void* others[2];
    void* (*getInterfaceByHalves)(uint64_t high, uint64_t low);
};

struct Context
{
    void* userData;
    char pluginPath[256];
    char id[256];
};

struct LifecycleProvider
{
    void* userData;
    int32_t (*callbacks[4])(void* handle, void* context);
};

struct SubsystemInterface
{
    uint8_t (*registerLifecycleProvider)(const char* pluginName, const char* id, const LifecycleProvider* provider);
};

char s_UserData;

int32_t CheckContext(void*, void* argument)
{
    const auto& context = *static_cast<const Context*>(argument);
    return context.userData == &s_UserData && strcmp(context.id, "scripted") == 0 &&
                   strstr(context.pluginPath, "/a/QuarnSubsystemsManifest.json")
               ? 0
               : 3;
}
} // namespace

extern "C" __attribute__((visibility("default"))) void QuarnPluginLoad(const EngineInterfaces* engine)
{
    const auto& examples =
        *static_cast<const SubsystemInterface*>(engine->getInterfaceByHalves(0xab695a1c94804266, 0xbdb5a1b347ac54b8));
    const LifecycleProvider provider = {&s_UserData, {&CheckContext, &CheckContext, &CheckContext, &CheckContext}};
    examples.registerLifecycleProvider("Support", "any", &provider);
}
