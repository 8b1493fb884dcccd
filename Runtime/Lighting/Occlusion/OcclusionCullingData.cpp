/*
 * Holds baked occlusion data and the table of scenes that were baked into them. Reading hands the
 * stored bytes to the occlusion module and keeps the handle it returns; writing asks the module
 * for the bytes again. SetBakedData is the one place that changes the handle, so loading,
 * replacing and cleanup share its order of steps.
 */
#include "Runtime/Lighting/Occlusion/OcclusionCullingData.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/Culling/OcclusionCullingInterface.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(OcclusionCullingData, "Core")

template <class TransferFunction>
void OcclusionScene::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(indexRenderers, "indexRenderers");
    transfer.Transfer(sizeRenderers, "sizeRenderers");
    transfer.Transfer(indexPortals, "indexPortals");
    transfer.Transfer(sizePortals, "sizePortals");
    transfer.Transfer(scene, "scene");
}

template <class TransferFunction>
void OcclusionCullingData::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    dynamic_array<uint8_t> bytes(kMemTempAlloc);
    // A handle exists only if the module was there to load it, so the interface isn't tested again
    // here.
    if (!TransferFunction::kIsReading && m_BakedData)
    {
        const std::span<const std::byte> baked = GetOcclusionCullingInterface()->GetOcclusionDataBytes(*m_BakedData);
        const auto* const first = reinterpret_cast<const uint8_t*>(baked.data());
        bytes.assign(first, first + baked.size());
    }
    transfer.Transfer(bytes, "m_PVSData");
    // If the field wasn't read, the data loaded earlier stay. A field that was read but is empty
    // unloads them.
    if constexpr (TransferFunction::kIsReading)
        if (transfer.DidReadLastField())
            SetBakedData(bytes);
    transfer.Align();
    transfer.Transfer(m_Scenes, "m_Scenes");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(OcclusionCullingData)

void OcclusionCullingData::MainThreadCleanup()
{
    SetBakedData({});
    Super::MainThreadCleanup();
}

void OcclusionCullingData::SetBakedData(const dynamic_array<uint8_t>& bytes)
{
    OcclusionCullingInterface* const occlusion = GetOcclusionCullingInterface();
    if (!occlusion)
        return;
    if (m_BakedData)
    {
        // The renderer scene may still use this handle, so it's told to bind anew before the data
        // are unloaded.
        if (GetRendererScene().GetOcclusionData() == m_BakedData)
            GetRendererScene().MarkOcclusionDirty();
        occlusion->UnloadOcclusionData(m_BakedData);
    }
    m_BakedData = bytes.empty() ? nullptr : occlusion->LoadOcclusionData(std::as_bytes(std::span(bytes)));
}

const OcclusionScene* OcclusionCullingData::FindScene(const GUID& scene) const
{
    const auto found = std::find_if(m_Scenes.begin(), m_Scenes.end(),
                                    [&scene](const OcclusionScene& other) { return other.scene == scene; });
    return found != m_Scenes.end() ? &*found : nullptr;
}

uint32_t OcclusionCullingData::GetStaticRendererCount() const
{
    // The sum is also the number of the first portal: scenes with 2 and 3 static renderers give 5.
    uint32_t count = 0;
    for (const OcclusionScene& scene : m_Scenes)
        count += uint32_t(scene.sizeRenderers);
    return count;
}
