/*
 * Keeps the real-time lights for global illumination up to date by asking scripts about those that
 * have changed. An added or changed light is merely marked in the transform dispatch, whereas a
 * removed one is dropped at once. UpdateChangedLights collects the marked lights, has scripts fill
 * in a LightDataGI for each, and stores these by instance ID. GetLights builds the hashed set from
 * them when something has changed, so it shows the state of the last update.
 */
#include "Modules/GlobalIllumination/Inputs/GILightSet.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Export/InternalCallArguments.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <cmath>
#include <numbers>

AreaLightSize GetAreaLightSize(const LightDataGI& light)
{
    const auto [first, second] = light.shape;
    switch (light.type)
    {
    case LightDataGI::kRectangle:
    case LightDataGI::kSpotBox:
        return {first, second, first * second};
    case LightDataGI::kDisc:
        // The width is the radius here, and the height stays 0: a radius of 2 gives an area of
        // about 12.57.
        return {first, 0, std::numbers::pi_v<float> * first * first};
    case LightDataGI::kSpotPyramid:
    {
        // The size of the lit rectangle at a distance of 1. The angle belongs to the shorter side:
        // 90 degrees make it 2, so a ratio of 2 gives 4 by 2, and a ratio of 0.5 gives 2 by 4. The
        // ratio must not be 0.
        const float side = 2 * std::tan(light.coneAngle / 2);
        const float width = first >= 1 ? first * side : side;
        const float height = first >= 1 ? side : side / first;
        return {width, height, width * height};
    }
    default:
        return {};
    }
}

GILightSet::GILightSet(core::string_ref name)
    : m_TransformSystem(TransformChangeDispatch::Get().RegisterSystem(
          core::Format("%s.%s", core::string(name).c_str(), "m_TCSHandle"),
          kInterestGlobalTRS | kInterestPhysicsUpdate))
{
}

GILightSet::~GILightSet()
{
    TransformChangeDispatch::Get().UnregisterSystem(m_TransformSystem);
}

// --- What the light manager tells ---

static TransformAccess GetTransform(const Light& light)
{
    return light.GetTransform().GetTransformAccess();
}

void GILightSet::OnLightAdded(Light& light)
{
    // Has to come before OnLightChanged, which ignores lights in which the system takes no
    // interest.
    TransformChangeDispatch::Get().SetSystemInterested(GetTransform(light), m_TransformSystem, true);
    OnLightChanged(light);
}

void GILightSet::OnLightRemoved(Light& light)
{
    TransformChangeDispatch::Get().SetSystemInterested(GetTransform(light), m_TransformSystem, false);
    Remove(light.GetInstanceID());
}

/// Treats the light as if it had moved.
void GILightSet::OnLightChanged(Light& light)
{
    const TransformAccess transform = GetTransform(light);
    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    if (!light.GetGameObject().IsActive() || !dispatch.IsSystemInterested(transform, m_TransformSystem))
        return;
    // Sets this system's bit by hand and then queues the hierarchy, so that GetChangedTransforms
    // reports the light although it hasn't moved.
    transform.hierarchy->MarkSubtreeChanged(transform.index, GetSystemBit(m_TransformSystem), 0);
    dispatch.QueueHierarchy(*transform.hierarchy);
}

// --- What scripts tell ---

/// Returns false when they raise an exception, which is logged.
static bool RequestLights(const dynamic_array<Light*>& lights, dynamic_array<LightDataGI>& data)
{
    ScriptingInvocation invocation(GetCoreScriptingClasses().Lightmapping_RequestLights);
    const ScriptingArrayPtr array =
        scripting_array_new(GetScriptingClassForNativeType(Light::GetClassType()), lights.size());
    CopyToScriptingArray<Light>(array, lights.data(), lights.size());
    invocation.AddArray(array);
    // Scripts write their answers straight through this pointer. `data` therefore needs an entry
    // for each light, in the same order, and must keep its size during the call.
    invocation.AddIntPtr(data.data());
    invocation.AddInt(int32_t(data.size()));
    ScriptingExceptionPtr exception = nullptr;
    invocation.Invoke(&exception);
    return !exception;
}

void GILightSet::UpdateChangedLights()
{
    dynamic_array<TransformAccess> changed(kMemTempAlloc);
    // The method is looked up first, so that without it no changes are fetched from the dispatch.
    if (!GetCoreScriptingClasses().Lightmapping_RequestLights ||
        TransformChangeDispatch::Get().GetChangedTransforms(m_TransformSystem, changed) == 0)
        return;
    dynamic_array<Light*> lights(kMemTempAlloc);
    for (const TransformAccess& transform : changed)
        if (Light* light =
                transform.hierarchy->transformPointers[transform.index]->GetGameObject().GetComponent<Light>())
            lights.push_back(light);
    // Looked up again after the call, because a plain pointer to a destroyed light would dangle.
    dynamic_array<PPtr<Light>> references(kMemTempAlloc);
    references.assign(lights.begin(), lights.end());
    dynamic_array<LightDataGI> data(lights.size(), LightDataGI(), kMemTempAlloc);
    const bool isTold = RequestLights(lights, data);
    // On success data[i] describes lights[i]. On failure OnLightChanged marks the light anew,
    // which is how the next update comes to ask about it again.
    for (size_t i = 0; i < data.size(); ++i)
        if (Light* light = references[i]) // scripts may have destroyed it
            isTold ? Update(data[i]) : OnLightChanged(*light);
}

void GILightSet::Update(LightDataGI& data)
{
    // Also catches a light that was real-time until now: its old entry goes, and the set becomes
    // dirty.
    if (data.mode == LightDataGI::kMixed || data.mode == LightDataGI::kBaked || data.mode == LightDataGI::kUnknown)
        return Remove(data.instanceID);
    data.cookieID = 0; // the solver knows no cookies
    data.cookieScale = 1;
    // An insert leaves an entry that is already there as it was, so `found` still holds the old
    // description for the comparison. If the hashes agree, the set needn't be rebuilt.
    const auto [found, isNew] = m_LightsByID.insert(data.instanceID, data);
    if (!isNew && ComputeLightDataHash(found->second) == ComputeLightDataHash(data))
        return;
    found->second = data;
    m_IsDirty = true;
}

const SortedHashSet<LightDataGI>& GILightSet::GetLights()
{
    if (std::exchange(m_IsDirty, false))
    {
        // Built anew instead of patched, since lights that look the same share one entry: taking
        // out one of them must not lose the other.
        m_Lights.Clear();
        for (const auto& [lightID, light] : m_LightsByID)
            m_Lights.Add(light);
    }
    return m_Lights;
}
