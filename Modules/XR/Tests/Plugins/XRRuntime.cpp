// What an XR runtime has the engine load before there is a graphics device.

#include <cstdint>

namespace
{
// Matched by position: the function has to come third.
struct EngineInterfaces
{
    void* others[2];
    void* (*getInterfaceByHalves)(uint64_t high, uint64_t low);
};

struct Provider
{
    // Comes back as the first argument of getFlags, which reads the flags through it.
    void* userData;
    bool (*getFlags)(void* userData, uint64_t* flags);
    void* queries[3];
};

struct PreInitInterface
{
    void (*registerPreInitProvider)(const Provider* provider);
};

// Static, so the address given as userData stays valid after XRSDKPreInit has returned.
uint64_t s_Flags = 0x60;
} // namespace

extern "C" __attribute__((visibility("default"))) void XRSDKPreInit(const EngineInterfaces* engine)
{
    const auto& preInit =
        *static_cast<const PreInitInterface*>(engine->getInterfaceByHalves(0x4e5eb567159f4848, 0x9969601f505a455e));
    // The lambda captures nothing, so it converts to a plain function pointer. The queries stay
    // null.
    const Provider provider = {&s_Flags, [](void* userData, uint64_t* flags)
                               {
                                   *flags = *static_cast<uint64_t*>(userData);
                                   return true;
                               }};
    preInit.registerPreInitProvider(&provider);
}
