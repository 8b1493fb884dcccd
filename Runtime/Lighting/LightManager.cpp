/*
 * Keeps the list of lights that shine, a second list of those not purely baked, and the listeners
 * that follow them. Lights enter and leave through AddLight and RemoveLight, which also switch the
 * tracking of their transforms on and off. In both, the lists are brought up to date before the
 * listeners are called, so a listener that looks at the manager sees the new state.
 */
#include "Runtime/Lighting/LightManager.h"

#include "Runtime/Core/StaticObject.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

static StaticObject<LightManager> s_Manager(kMemManager, 1); // after the transforms

LightManager& GetLightManager()
{
    return *s_Manager;
}

// The transform dispatch must exist before the manager and outlive it, as the destructor
// unregisters the system there.
LightManager::LightManager()
    : m_TransformSystem(TransformChangeDispatch::Get().RegisterSystem("LightManager::kSystemTRS", kInterestGlobalTRS))
{
}

LightManager::~LightManager()
{
    TransformChangeDispatch::Get().UnregisterSystem(m_TransformSystem);
}

dynamic_array<Light*> LightManager::GetLights(int32_t type, uint32_t layer) const
{
    dynamic_array<Light*> result(kMemTempAlloc);
    std::copy_if(m_Lights.begin(), m_Lights.end(), std::back_inserter(result),
                 [&](const Light* light)
                 {
                     const SharedLightData& data = light->GetData();
                     // The layer is taken modulo 32, since a shift by 32 or more is undefined; 33
                     // tests bit 1.
                     return data.m_Type == type && (data.m_CullingMask.m_Bits >> (layer & 31) & 1) != 0;
                 });
    return result;
}

void LightManager::AddLight(Light& light)
{
    AssertMainThread();
    // A light that is added twice is taken out first, so it is never listed twice. It moves to the
    // end, and listeners hear of a removal and then of an addition.
    RemoveLight(light);
    // Must be set before UpdateBakedState, which ignores lights that aren't in the manager.
    light.m_IsInManager = true;
    m_Lights.push_back(&light);
    UpdateBakedState(light);
    TransformChangeDispatch::Get().SetSystemInterested(
        light.GetGameObject().GetComponent<Transform>()->GetTransformAccess(), m_TransformSystem, true);
    for (LightListener* listener : m_Listeners)
        listener->OnLightAdded(light);
}

void LightManager::RemoveLight(Light& light)
{
    AssertMainThread();
    // The flag is cleared and tested in one step, so a light that isn't in the manager causes no
    // calls to listeners.
    if (!std::exchange(light.m_IsInManager, false))
        return;
    erase(m_Lights, &light);
    erase(m_RealtimeLights, &light);
    TransformChangeDispatch::Get().SetSystemInterested(
        light.GetGameObject().GetComponent<Transform>()->GetTransformAccess(), m_TransformSystem, false);
    for (LightListener* listener : m_Listeners)
        listener->OnLightRemoved(light);
}

void LightManager::OnLightChanged(Light& light)
{
    UpdateBakedState(light);
    for (LightListener* listener : m_Listeners)
        listener->OnLightChanged(light);
}

void LightManager::UpdateBakedState(Light& light)
{
    if (!light.m_IsInManager)
        return;
    const bool isListed = contains(m_RealtimeLights, &light);
    const bool isRealtime = GetLightRuntimeRole(light.GetData()) != kLightRoleBaked;
    // The list is touched only when the role has changed. A light that stops being baked goes to
    // the end.
    if (isListed && !isRealtime)
        erase(m_RealtimeLights, &light);
    else if (!isListed && isRealtime)
        m_RealtimeLights.push_back(&light);
}

void LightManager::UpdateChangedTransforms()
{
    dynamic_array<TransformAccess> changed(kMemTempAlloc);
    TransformChangeDispatch::Get().GetChangedTransforms(m_TransformSystem, changed);
    for (const TransformAccess& transform : changed)
        if (Light* const light =
                transform.hierarchy->transformPointers[transform.index]->GetGameObject().GetComponent<Light>())
            light->OnTransformChanged();
}

bool LightManager::IsTransformUpToDate(const Light& light) const
{
    // The system isn't interested in the transform of such a light, so its changed bit would say
    // nothing.
    if (!light.m_IsInManager)
        return false;
    const TransformAccess transform = light.GetGameObject().GetComponent<Transform>()->GetTransformAccess();
    return (transform.hierarchy->changedMask[transform.index] >> m_TransformSystem & 1) == 0;
}

void LightManager::ForgetDestroyedCookies()
{
    // Two cases count: the cookie is gone, or it exists but the binding still holds a texture ID
    // that was freed.
    for (Light* light : m_Lights)
        if (const SharedLightData& data = light->GetData();
            data.hasCookie && (!light->GetCookie() || IsFreedTextureID(data.cookieBinding.textureID)))
            light->UpdateCookie(); // one that was only unloaded is there again
}

void LightManager::AddListener(LightListener& listener)
{
    if (contains(m_Listeners, &listener))
        return;
    m_Listeners.push_back(&listener);
    // The loop walks m_Lights itself, so a listener must not switch lights on or off in this call.
    for (Light* light : m_Lights)
        listener.OnLightAdded(*light);
}

void LightManager::RemoveListener(LightListener& listener)
{
    const auto place = std::find(m_Listeners.begin(), m_Listeners.end(), &listener);
    if (place == m_Listeners.end())
        return;
    // The iterator found above is used after these calls, so a listener must not add or remove
    // listeners from within them.
    for (Light* light : m_Lights)
        listener.OnLightRemoved(*light);
    m_Listeners.erase(place);
}
