#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/LOD/LODGroupManager.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

#include <algorithm>

#define GROUP "QuarnEngine.LODGroup"

namespace
{
struct ScriptingLOD
{
    float screenRelativeTransitionHeight;
    float fadeTransitionWidth;
    ScriptingArrayPtr renderers;
};
static_assert(sizeof(ScriptingLOD) == 16);

ScriptingArrayPtr GetLODs(LODGroup& self)
{
    const dynamic_array<LOD>& lods = self.GetLODs();
    const ScriptingArrayPtr array = scripting_array_new(GetCoreScriptingClasses().LOD, lods.size());
    for (size_t i = 0; i < lods.size(); ++i)
    {
        const dynamic_array<PPtr<Renderer>>& renderers = lods[i].renderers;
        const ScriptingArrayPtr wrappers =
            scripting_array_new(GetScriptingClassForNativeType(Renderer::GetClassType()), renderers.size());
        CopyToScriptingArray<Renderer>(wrappers, renderers.data(), renderers.size());
        ScriptingLOD& lod = GetScriptingArrayElements<ScriptingLOD>(array)[i];
        lod.screenRelativeTransitionHeight = lods[i].screenRelativeHeight;
        lod.fadeTransitionWidth = lods[i].fadeTransitionWidth;
        StoreScriptingReference(&lod.renderers, wrappers);
    }
    return array;
}

void SetLODs(LODGroup& self, std::span<const ScriptingLOD> values)
{
    if (values.size() > kLODGroupMaxLODs)
    {
        LogWarning("SetLODs: Attempting to set more than the maximum number of LODS (%i) clamping",
                   int(kLODGroupMaxLODs));
        values = values.first(kLODGroupMaxLODs);
    }
    const auto clamp = [](float value) { return std::clamp(value, 0.0F, 1.0F); };
    dynamic_array<LOD> lods;
    for (const ScriptingLOD& value : values)
    {
        LOD lod = {.screenRelativeHeight = clamp(value.screenRelativeTransitionHeight),
                   .fadeTransitionWidth = clamp(value.fadeTransitionWidth)};
        if (!lods.empty() && lod.screenRelativeHeight >= lods.back().screenRelativeHeight)
        {
            LogError("SetLODs: Attempting to set LOD where the screen relative size is greater then or equal to a "
                     "higher detail LOD level.");
            return;
        }
        dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
        ScriptingObjectArrayToInstanceIDs(instanceIDs, value.renderers);
        for (const int32_t instanceID : instanceIDs)
            lod.renderers.emplace_back(instanceID);
        lods.push_back(std::move(lod));
    }
    self.SetLODs(std::move(lods));
}

const CoreInternalCalls s_Calls(
    []
    {
        BindProperty<&LODGroup::GetLocalReferencePoint, &LODGroup::SetLocalReferencePoint>(GROUP,
                                                                                           "localReferencePoint");
        BindInternalCall<&LODGroup::GetWorldReferencePoint>(GROUP "::get_worldReferencePoint_Injected");
        BindProperty<&LODGroup::GetSize, &LODGroup::SetSize>(GROUP, "size");
        BindInternalCall(GROUP "::get_lodCount", [](LODGroup& self) { return int32_t(self.GetLODs().size()); });
        BindProperty<&LODGroup::GetFadeMode, &LODGroup::SetFadeMode>(GROUP, "fadeMode");
        BindProperty<&LODGroup::GetAnimateCrossFading, &LODGroup::SetAnimateCrossFading>(GROUP, "animateCrossFading");
        BindProperty<&LODGroup::GetLastLODIsBillboard, &LODGroup::SetLastLODIsBillboard>(GROUP, "lastLODBillboard");
        BindProperty<&LODGroup::GetEnabled, &LODGroup::SetEnabled>(GROUP, "enabled");
        BindInternalCall<&LODGroup::RecalculateBounds>(GROUP "::RecalculateBounds");
        BindInternalCall<&GetLODs>(GROUP "::GetLODs");
        BindInternalCall<&SetLODs>(GROUP "::SetLODs");
        BindInternalCall<&LODGroup::ForceLOD>(GROUP "::ForceLOD");
        BindInternalCall(GROUP "::get_crossFadeAnimationDuration",
                         [] { return GetLODGroupManagerPtr()->crossFadeAnimationDuration; });
        BindInternalCall(GROUP "::set_crossFadeAnimationDuration",
                         [](float seconds) { GetLODGroupManagerPtr()->crossFadeAnimationDuration = seconds; });
    });
} // namespace
