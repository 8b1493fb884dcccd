/*
 * Merges what plug-ins ask for into one shared set of shader keywords and two bit masks.
 * Registration has the plug-in fill a local config first, and then adds this to the shared one
 * under the mutex. The queries read the shared config under the same mutex.
 */
#include "Runtime/Mono/Plugins/ShaderCompilerExtensions.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Threads/Mutex.h"

namespace
{
/// Plug-ins call its functions through the object: their order is fixed, and the destructor comes first.
class ShaderCompilerExtConfig
{
public:
    virtual ~ShaderCompilerExtConfig() = default;

    virtual void AddKeyword(const char* keyword)
    {
        // Keeps the first mention and ignores repeats: INK, PAPER, INK leaves INK, PAPER.
        if (!contains(keywords, core::string_ref(keyword)))
            keywords.emplace_back(keyword);
    }
    virtual void AddGpuProgramTypeMask(uint32_t mask) { gpuProgramTypes |= mask; }
    virtual void AddProgramKindMask(uint32_t mask) { programKinds |= mask; }

    dynamic_array<core::string> keywords{kMemDynamicArray};
    uint32_t gpuProgramTypes = 0;
    uint32_t programKinds = 0;
};

struct Extensions
{
    Mutex mutex;
    ShaderCompilerExtConfig all;
};
LazyStaticObject<Extensions> s_Extensions(kMemManager, "Managers", "ShaderCompilerExtensions");

// The index wraps at 32, so 35 tests bit 3, just as 3 does.
bool HasBit(uint32_t ShaderCompilerExtConfig::*mask, uint32_t index)
{
    Mutex::AutoLock lock(s_Extensions->mutex);
    return s_Extensions->all.*mask >> (index % 32) & 1;
}
} // namespace

void RegisterShaderCompilerExtension(ShaderCompilerExtEvent function)
{
    constexpr int32_t kConfigure = 4;
    ShaderCompilerExtConfig config;
    // The plug-in's code runs before the lock is taken and gets the local object, not the shared
    // one.
    function(kConfigure, &config);
    // Masks set without a keyword are dropped here too.
    if (config.keywords.empty())
        return;

    Mutex::AutoLock lock(s_Extensions->mutex);
    for (const core::string& keyword : config.keywords)
        s_Extensions->all.AddKeyword(keyword.c_str());
    s_Extensions->all.AddGpuProgramTypeMask(config.gpuProgramTypes);
    s_Extensions->all.AddProgramKindMask(config.programKinds);
}

dynamic_array<core::string> GetShaderCompilerExtensionKeywords()
{
    Mutex::AutoLock lock(s_Extensions->mutex);
    // The copy is made while the lock is still held; later registrations don't change it.
    return s_Extensions->all.keywords;
}

bool HasShaderCompilerExtensionKeywords()
{
    Mutex::AutoLock lock(s_Extensions->mutex);
    return !s_Extensions->all.keywords.empty();
}

bool ShaderCompilerExtensionHandlesGpuProgramType(uint32_t type)
{
    return HasBit(&ShaderCompilerExtConfig::gpuProgramTypes, type);
}

bool ShaderCompilerExtensionHandlesProgramKind(uint32_t kind)
{
    return HasBit(&ShaderCompilerExtConfig::programKinds, kind);
}
