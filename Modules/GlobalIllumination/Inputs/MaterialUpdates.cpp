/*
 * Keeps track of which systems need new materials, has them captured and passes the results to the
 * solver. A system goes from m_Scheduled, through m_Captures if the device works in the
 * background, to m_Drawn, from where ApplyMaterials takes it. SetEmissive skips the drawing and
 * puts a system straight into m_Drawn. The slow steps get a number of milliseconds and leave the
 * rest of their queue for the next call.
 */
#include "Modules/GlobalIllumination/Inputs/MaterialUpdates.h"

#include "Modules/GlobalIllumination/Data/RadiosityDataManager.h"
#include "Modules/GlobalIllumination/HLRTManager.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <cmath>

static ProfilerMarker s_UpdateMaterials("EnlightenRuntimeManager.UpdateMaterialsScheduled", kProfilerLighting);
static ProfilerMarker s_UpdateMaterialsAsync("EnlightenRuntimeManager.UpdateMaterialsScheduledAsync",
                                             kProfilerLighting);
static ProfilerMarker s_UpdateEmissive("EnlightenRuntimeManager.FastUpdateEmissive", kProfilerLighting);
static ProfilerMarker s_UpdateAlbedo("EnlightenRuntimeManager.UpdateAlbedo", kProfilerLighting);

namespace
{
/// Tells when a share of the frame is over.
class TimeSlice
{
public:
    explicit TimeSlice(int32_t milliseconds) : m_Milliseconds(milliseconds), m_Start(GetTimeSinceStartup()) {}

    // Rounded to whole milliseconds: a share of 8 is over after 7.5. With a share of 0 the first
    // question already gets true, so loops that ask after their work still do one step.
    bool IsOver() const { return std::lround((GetTimeSinceStartup() - m_Start) * 1000) >= m_Milliseconds; }

private:
    const int32_t m_Milliseconds;
    const double m_Start;
};
} // namespace

// --- What is to be drawn ---

void MaterialUpdates::Schedule(const Hash128& system)
{
    // Scheduling twice has no further effect. But a capture already under way shows the old
    // materials, so the system is marked to be drawn once more when that capture ends.
    m_Scheduled.insert(system);
    if (m_Captures.contains(system))
        m_ChangedSince.insert(system);
}

bool MaterialUpdates::ScheduleTerrain(int32_t terrainID, const Rectf& part, const EnlightenSceneMapping& mapping)
{
    const EnlightenTerrainChunksInformation* const chunks = mapping.FindTerrainChunksOfRenderer(terrainID);
    if (!chunks)
        return false;
    // Gives the chunks that the part touches, without the end: rounded down at the start, up at
    // the end, and kept within 0 and count. With 8 chunks, a start of 0.3 and a size of 0.25 give
    // floor(2.4) = 2 and ceil(4.4) = 5, thus chunks 2 to 4.
    const auto getRange = [](float begin, float size, int32_t count)
    {
        const auto clamp = [count](float value) { return int32_t(std::fmin(std::fmax(value, 0), float(count))); };
        return std::pair(clamp(std::floor(begin * float(count))), clamp(std::ceil((begin + size) * float(count))));
    };
    const auto [left, right] = getRange(part.x, part.width, chunks->numChunksInX);
    const auto [bottom, top] = getRange(part.y, part.height, chunks->numChunksInY);
    for (int32_t row = bottom; row < top; ++row)
        for (int32_t column = left; column < right; ++column)
        {
            // A terrain's systems follow one another row by row. With a first one of 10 and 4
            // chunks in x, row 2 and column 1 mean system 10 + 8 + 1 = 19. A negative number
            // becomes huge as size_t and fails the check below.
            const auto system = size_t(chunks->firstSystemId + chunks->numChunksInX * row + column);
            if (system < mapping.m_Systems.size())
                Schedule(mapping.m_Systems[system].inputSystemHash);
        }
    return true;
}

// --- Drawing ---

bool MaterialUpdates::UpdateScheduledMaterials(int32_t milliseconds, const EnlightenSceneMapping& mapping,
                                               const HLRTManager& manager)
{
    if (m_IsAsync && GetGraphicsCaps().m_HasAsyncGPUReadback)
        return DrawLater(milliseconds, mapping, manager);
    // Captures left over from asynchronous drawing are dropped, and their textures returned.
    // Nothing gets lost, as DrawLater keeps a system in m_Scheduled until its capture is done.
    m_Captures.clear();
    m_ChangedSince.clear();
    return DrawAndWait(milliseconds, mapping, manager);
}

bool MaterialUpdates::DrawAndWait(int32_t milliseconds, const EnlightenSceneMapping& mapping,
                                  const HLRTManager& manager)
{
    const ProfilerMarker::AutoSample sample(s_UpdateMaterials);
    const TimeSlice time(milliseconds);
    while (!m_Scheduled.empty())
    {
        // A copy, because the erase below destroys the element itself.
        const Hash128 system = *m_Scheduled.begin();
        RadiosityData* const data = m_Data.FindRadiosityData(manager.GetSystemCoreHash(system));
        // A system that has no data or can't be captured leaves the queue all the same. Otherwise
        // it would come first again and block those behind it.
        if (data && CaptureSystemMaterials(system, mapping, GetLightingSettings()->GetRealtimeGI(), *data))
            m_Drawn.insert(system);
        m_Scheduled.erase(system);
        // Asked after the work, so that even a tiny share makes progress. It may return false with
        // the queue just emptied; the next call then returns true at once.
        if (time.IsOver())
            return false;
    }
    return true;
}

/// Starts what is new, and takes over what has come back.
bool MaterialUpdates::DrawLater(int32_t milliseconds, const EnlightenSceneMapping& mapping, const HLRTManager& manager)
{
    const ProfilerMarker::AutoSample sample(s_UpdateMaterialsAsync);
    const TimeSlice time(milliseconds);
    for (auto system = m_Scheduled.begin(); system != m_Scheduled.end();)
    {
        // True means that the capture is still on its way, so the system stays scheduled and its
        // turn comes again next frame.
        if (Continue(*system, mapping, manager))
            ++system;
        else if (m_Captures.erase(*system); m_ChangedSince.erase(*system) > 0)
            ++system; // the next frame draws it again
        else
        {
            system = m_Scheduled.erase(system);
            if (system == m_Scheduled.end())
                return false; // the next frame hands it over
        }
        if (time.IsOver())
            return false;
    }
    // Reached with captures still pending, too, so the caller can hand over what is drawn while
    // others wait. AreDone stays false meanwhile, since those systems are still scheduled.
    return true;
}

/// Returns false when that system is done.
bool MaterialUpdates::Continue(const Hash128& system, const EnlightenSceneMapping& mapping, const HLRTManager& manager)
{
    RadiosityData* const data = m_Data.FindRadiosityData(manager.GetSystemCoreHash(system));
    if (!data)
        return false;
    // The capture is built in place in the map and stays there until DrawLater erases it. If Start
    // fails, the false result leads to that erasure at once.
    const auto [capture, isNew] = m_Captures.try_emplace(system);
    if (isNew)
        return capture->second.Start(system, mapping, GetLightingSettings()->GetRealtimeGI(), *data);
    if (capture->second.IsPending())
        return true;
    if (capture->second.Finish(*data))
        m_Drawn.insert(system);
    return false;
}

// --- Glowing ---

static bool UpdateEmissiveColour(RadiosityData& data, const Hash128& surface, const ColorRGBAf& color)
{
    uint32_t width = 0, height = 0;
    if (!data.GetDynamicMaterialWorkspace() || !data.GetAlbedoTextureSize(width, height))
        return false;
    // The colour arrives in gamma space, and the solver gets it linear.
    const ColorRGBAf linear = GammaToLinearSpace(color);
    // The colour is first set for this one surface in the workspace, then the whole emissive
    // buffer is built again from the texture, which isn't drawn anew. The second step needs the
    // first, or the buffer would keep the old colour.
    return Enlighten::SetMaterialEmissiveColour(data.GetDynamicMaterialWorkspace(), data.materialData,
                                                ToGeoGuid(surface), {linear.r, linear.g, linear.b, linear.a}) &&
           Enlighten::InitialiseEmissiveBufferFromTexture(data.GetDynamicMaterialWorkspace(), data.materialData,
                                                          {data.GetEmissiveTextureData(), width, height, width * 8},
                                                          data.GetEmissiveBuffer());
}

bool MaterialUpdates::SetEmissive(const Renderer* renderer, const ColorRGBAf& color, EnlightenSceneMapping& mapping)
{
    const ProfilerMarker::AutoSample sample(s_UpdateEmissive);
    const int32_t rendererID = Object::PointerToID(renderer);
    const EnlightenRendererInformation* const information = mapping.FindRendererInformation(rendererID);
    // An unchanged colour ends here, which spares the rebuild when callers set it every frame. A
    // negative systemId turns into a huge size_t and is refused by the same comparison as one
    // beyond the end.
    if (!information || information->emissive == color || size_t(information->systemId) >= mapping.m_Systems.size())
        return false;
    const EnlightenSystemInformation& system = mapping.m_Systems[size_t(information->systemId)];
    RadiosityData* const data = m_Data.FindRadiosityData(system.radiositySystemHash);
    if (!data || !UpdateEmissiveColour(*data, information->instanceHash, color))
        return false;
    // Stored after success, and in gamma space as it came, because the comparison above uses it.
    // After a failure, the same call can thus be tried again.
    mapping.SetRendererEmissive(rendererID, color);
    m_Drawn.insert(system.inputSystemHash);
    return true;
}

// --- To the solver ---

bool MaterialUpdates::ApplyMaterials(int32_t milliseconds, HLRTManager& manager)
{
    const ProfilerMarker::AutoSample sample(s_UpdateAlbedo);
    if (m_Drawn.empty())
        return false;
    const TimeSlice time(milliseconds);
    // The system is taken out of the set before it is applied, so one that fails is logged once
    // and not tried again until it is drawn anew.
    do
        ApplyAlbedo(m_Drawn.extract(m_Drawn.begin()).value(), manager);
    while (!m_Drawn.empty() && !time.IsOver());
    // Waits for the last system, so that a queue spread over several frames refreshes the probe
    // sets once.
    if (m_Drawn.empty())
        manager.RefreshProbeSets();
    return true;
}

void MaterialUpdates::ApplyAlbedo(const Hash128& system, HLRTManager& manager)
{
    // The set holds input hashes, while the data are found by the hash of the system's core.
    const Hash128 dataHash = manager.GetSystemCoreHash(system);
    RadiosityData* const data = m_Data.FindRadiosityData(dataHash);
    if (!data)
        return LogError("Failed to apply albedo. SystemCoreData %s not found.", Hash128ToString(dataHash).c_str());
    const Enlighten::AlbedoBuffer* const albedo = data->GetAlbedoBuffer();
    const Enlighten::EmissiveBuffer* const emissive = data->GetEmissiveBuffer();
    if (!albedo || !emissive)
        return LogError("ApplyAlbedo: missing buffer... albedo:%p emissive:%p materialWS:%p materialData:%p.",
                        static_cast<const void*>(albedo), static_cast<const void*>(emissive),
                        static_cast<const void*>(data->GetDynamicMaterialWorkspace()),
                        static_cast<const void*>(data->materialData));
    // Hands over pointers to the buffers in RadiosityData; nothing is copied here. Both are
    // needed, even if just one of them has changed.
    manager.EnqueueSystemCommand(system, &Enlighten::CpuSystem::SetMaterialInput, albedo, emissive);
}

void MaterialUpdates::ForgetRemovedSystems(const HLRTManager& manager)
{
    // The scheduled ones aren't touched here: drawing drops a system by itself when no data are
    // found for it.
    std::erase_if(m_Drawn, [&](const Hash128& system) { return !manager.FindSystem(system); });
}
