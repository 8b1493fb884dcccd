/*
 * Keeps track of one shown object and draws its box and texture whenever a camera renders.
 * Stepping collects a fresh list of instances and moves m_Index through it, which sets m_ShownID
 * and m_System. OnCameraRender() takes the automatic step when it is due, has UpdateDebugTexture()
 * renew the texture if its key changed, and then draws. The list isn't kept between calls, so the
 * index can be out of date and is wrapped before use.
 */
#include "Modules/GlobalIllumination/Debug/GIDebugVisualisation.h"

#include "Modules/GlobalIllumination/Debug/GIDebugDrawing.h"
#include "Modules/GlobalIllumination/Debug/GIDebugTexture.h"
#include "Modules/GlobalIllumination/EnlightenRuntimeManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>

GIDebugVisualisation* GetGIDebugVisualisationPtr()
{
    EnlightenRuntimeManager* const manager = GetEnlightenRuntimeManager();
    return manager ? &manager->GetDebugVisualisation() : nullptr;
}

// In seconds, like GetTimeSinceStartup().
static constexpr double kInterval = 2;

// --- Which object ---

/// A terrain has many systems, and counts once.
dynamic_array<GIDebugVisualisation::Instance> GIDebugVisualisation::CollectInstances()
{
    dynamic_array<Instance> instances(kMemTempAlloc);
    const LightmapSettings* const settings = GetLightmapSettingsIfExists();
    if (!settings)
        return instances;
    const EnlightenSceneMapping& mapping = settings->GetEnlightenSceneMapping();
    for (const EnlightenRendererInformation& information : mapping.m_Renderers)
    {
        const int32_t id = information.renderer.GetInstanceID();
        const EnlightenTerrainChunksInformation* const terrain = mapping.FindTerrainChunksOfRenderer(id);
        // Of a terrain's entries, only the one that belongs to its first system is kept, as
        // CreateGIDebugTexture() wants that one.
        if (terrain && &information != mapping.GetRendererOfSystem(terrain->firstSystemId))
            continue;
        // A negative ID turns into a huge number, so the one comparison below rejects it too.
        // Destroyed objects stay in the list with ID 0, which keeps the indices of the others in
        // place.
        const auto system = size_t(information.systemId);
        instances.push_back({Object::FindLoaded(id) ? id : 0, system < mapping.m_Systems.size()
                                                                  ? mapping.m_Systems[system].inputSystemHash
                                                                  : Hash128()});
    }
    return instances;
}

/// Steps beyond an end go on at the other.
static int32_t Wrap(int32_t index, int32_t count)
{
    // Goes round once at most, and the clamp catches what is still outside. With a count of 5,
    // index 5 becomes 0, -1 becomes 4, and 12 becomes 7 and then 4. The count must be above 0.
    index += index >= count ? -count : index < 0 ? count : 0;
    return std::clamp(index, 0, count - 1);
}

// The list must not be empty. If the object is gone, the index still moves on, while the previous
// object stays shown.
void GIDebugVisualisation::Show(const dynamic_array<Instance>& instances, int32_t index)
{
    m_Index = Wrap(index, int32_t(instances.size()));
    const Instance& instance = instances[size_t(m_Index)];
    if (instance.objectID == 0)
        return;
    m_ShownID = instance.objectID;
    m_System = instance.system;
}

void GIDebugVisualisation::SetCycleMode(bool isOn)
{
    // A real change forgets the shown object and its texture; setting the same mode again keeps
    // them.
    if (m_IsCycling != isOn)
    {
        m_Index = m_ShownID = 0;
        m_System.Reset();
        ResetDebugTexture();
    }
    m_IsCycling = isOn;
    if (!isOn)
        return;
    m_NextStepTime = GetTimeSinceStartup() + kInterval;
    if (const dynamic_array<Instance> instances = CollectInstances(); !instances.empty())
        Show(instances, m_Index);
}

void GIDebugVisualisation::CycleSkipInstances(int32_t count)
{
    // The remainder keeps the step within one round, which is as much as Wrap() can undo. With 5
    // instances, -7 becomes -2, so index 1 goes to -1 and then to 4.
    if (const dynamic_array<Instance> instances = CollectInstances(); !instances.empty())
        Show(instances, m_Index + count % int32_t(instances.size()));
}

void GIDebugVisualisation::CycleSkipSystems(int32_t count)
{
    const dynamic_array<Instance> instances = CollectInstances();
    const auto instanceCount = int32_t(instances.size());
    if (instanceCount == 0)
        return;
    const int32_t step = count < 0 ? -1 : 1;
    // Remembers where the system last changed. Coming back there without meeting another system
    // ends the search, which would otherwise never stop.
    int32_t index = Wrap(m_Index, instanceCount), last = index;
    while (count != 0)
    {
        index = Wrap(index + step, instanceCount);
        const Instance& instance = instances[size_t(index)];
        if (instance.system != m_System)
        {
            m_Index = last = index;
            m_ShownID = instance.objectID;
            m_System = instance.system;
            count -= step;
        }
        else if (index == last)
            return; // there is no other
    }
}

// --- Its picture ---

void GIDebugVisualisation::ResetDebugTexture()
{
    // With the old key left in place, UpdateDebugTexture() would see no change and not make the
    // texture again.
    m_TextureKey.Reset();
    DestroyObjectHighLevel(Object::FindLoaded(m_Texture.GetInstanceID()));
    m_Texture = {};
}

void GIDebugVisualisation::UpdateDebugTexture()
{
    Hash128 key = m_System;
    key.Append(textureType);
    key.Append(m_Manager.GetTextureVersion(textureType));
    if (key == m_TextureKey)
        return;
    ResetDebugTexture();
    m_Texture = CreateGIDebugTexture(m_Manager, m_System, textureType);
    // Set after the reset, which clears it. It is also kept when no texture could be made, so the
    // next try waits for another system, type or version.
    m_TextureKey = key;
}

void GIDebugVisualisation::OnCameraRender()
{
    if (!IsPlaying())
        return;
    if (m_IsCycling && !isPaused && GetTimeSinceStartup() > m_NextStepTime)
    {
        // Moving the time on first means that further cameras in the same frame don't step again.
        m_NextStepTime = GetTimeSinceStartup() + kInterval;
        if (const dynamic_array<Instance> instances = CollectInstances(); !instances.empty())
            Show(instances, m_Index + 1);
    }
    Object* const shown = Object::FindLoaded(m_ShownID);
    if (!shown)
        return;
    UpdateDebugTexture();
    Texture2D* const texture = m_Texture;
    if (!texture)
        return;
    // Point filtering keeps single texels visible when the texture is enlarged.
    texture->SetFilterMode(kTexFilterPoint);
    DrawGIDebugWireBox(*shown);
    DrawGIDebugTexture(*texture, *shown, textureType, 1);
}
