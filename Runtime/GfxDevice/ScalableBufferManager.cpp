/*
 * Keeps all registered render surfaces at one common pair of scale factors. ResizeBuffers lets the
 * device adjust a request, passes changed factors on to the surfaces, then adds them to a ring of
 * three records, of which the device gets the newest by pointer. A surface that registers later is
 * scaled at once, so that it matches the others.
 */
#include "Runtime/GfxDevice/ScalableBufferManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Player/Settings/QualitySettings.h"

#include <algorithm>
#include <cmath>

ScalableBufferManager::ScalableBufferManager() : m_Surfaces(kMemManager)
{
    // Gives a device that exists by now a record with factors of 1, before any resize.
    AddToHistory();
}

void ScalableBufferManager::ResizeBuffers(float widthScale, float heightScale)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (!GetGraphicsCaps().m_HasDynamicResolution || !device || std::isnan(widthScale) || std::isnan(heightScale))
        return;
    constexpr float kLeast = 0.000001F;
    device->AdjustDynamicResolutionScale(&widthScale, &heightScale, std::clamp(widthScale, kLeast, 1.0F),
                                         std::clamp(heightScale, kLeast, 1.0F));
    // Compared after the device's adjustment, so a request that ends at the current factors
    // rescales nothing and uses up no record.
    if (widthScale == m_WidthScaleFactor && heightScale == m_HeightScaleFactor)
        return;
    m_WidthScaleFactor = widthScale;
    m_HeightScaleFactor = heightScale;
    for (RenderSurfaceBase* surface : m_Surfaces)
        device->ScaleRenderSurface(surface, widthScale, heightScale);
    AddToHistory();
}

void ScalableBufferManager::AddToHistory()
{
    const QualitySettings* quality = GetQualitySettingsPtr();
    DynamicResolutionScale& entry = m_History[m_HistoryNext];
    entry = {m_WidthScaleFactor, m_HeightScaleFactor, quality ? uint32_t(quality->GetCurrent().vSyncCount) : 0};
    // Runs 0, 1, 2, 0: a record is overwritten by the third addition after it.
    m_HistoryNext = (m_HistoryNext + 1) % 3;
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->SetDynamicResolutionScale(&entry);
}

void ScalableBufferManager::RegisterRenderSurface(RenderSurfaceBase* surface)
{
    // The order by address allows a binary search here and on removal, and shows whether the
    // surface is in already.
    RenderSurfaceBase** place = std::lower_bound(m_Surfaces.begin(), m_Surfaces.end(), surface);
    if (place == m_Surfaces.end() || *place != surface)
        m_Surfaces.insert(place, surface);
    if (IsScaled())
        GetUncheckedGfxDevice()->ScaleRenderSurface(surface, m_WidthScaleFactor, m_HeightScaleFactor);
}

void ScalableBufferManager::UnregisterRenderSurface(RenderSurfaceBase* surface, bool reset)
{
    if (reset && IsScaled())
        GetUncheckedGfxDevice()->ScaleRenderSurface(surface, 1.0F, 1.0F);
    RenderSurfaceBase** place = std::lower_bound(m_Surfaces.begin(), m_Surfaces.end(), surface);
    if (place != m_Surfaces.end() && *place == surface)
        m_Surfaces.erase(place);
}

namespace
{
ScalableBufferManager* s_Manager;

InitializeCleanupRecord s_Record(nullptr,
                                 [](void*)
                                 {
                                     DeleteWithLabel(s_Manager, kMemManager);
                                     // Without this, the next GetScalableBufferManager would
                                     // return the deleted manager.
                                     s_Manager = nullptr;
                                 });
} // namespace

ScalableBufferManager& GetScalableBufferManager()
{
    if (!s_Manager)
        s_Manager = NewWithLabel<ScalableBufferManager>(kMemManager);
    return *s_Manager;
}
