#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/VFXCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Modules/VFXModuleInterface.h"

namespace
{
class VFXModule final : public VFXModuleInterface
{
public:
    void ForgetCull(const CullResults& cull) override
    {
        if (VFXManager* manager = GetVFXManager())
            manager->ForgetCull(cull);
    }
};

void Initialize()
{
    static VFXModule s_Module;
    SetVFXModuleInterface(&s_Module);
}

void Cleanup()
{
    SetVFXModuleInterface(nullptr);
}

void BindCalls()
{
    BindVFXEventAttributeCalls();
    BindVFXManagerCalls();
    BindVFXSpawnerCalls();
    BindVisualEffectAssetCalls();
    BindVisualEffectCalls();
}
} // namespace

void RegisterModule_VFX()
{
    static constexpr ComponentRequirement kRequirements[] = {{"VisualEffect", "Transform"},
                                                             {"VFXRenderer", "Transform"}};
    static Module module{.registerInternalCalls = &BindCalls,
                         .initialize = &Initialize,
                         .cleanup = &Cleanup,
                         .requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);
}
