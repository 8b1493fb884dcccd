#pragma once

#include "Modules/Terrain/Details/DetailInstanceData.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Instancing/InstanceWriters.h"
#include "Runtime/Threads/Mutex.h"

/// What each instance of a group has of its own, in constant buffers that are written once, not for every draw:
///
///     cache.BuildMissing(instances, group, renderingLayerMask);        // each frame, on the main thread
///     const auto buffers = cache.LookupOrAdd(layout, light);           // the draws, on any thread
///
/// Draws ask for what they need. It is there when they have asked for the same in two frames: light that changes all
/// the time isn't kept.
class DetailInstanceCBCache final : public SharedObject
{
public:
    DetailInstanceCBCache() : SharedObject(kMemTerrain) {}

    /// One or more batches, each of as many instances as a draw can have.
    struct Buffer
    {
        uint32_t index; ///< in the layout
        GfxBufferID id;
        uint32_t batchSize; ///< in bytes
    };
    /// Finds the buffers for a layout. `light` is what all instances share; it may be null.
    dynamic_array<Buffer> LookupOrAdd(const InstancingLayout& layout, const InstanceLightProbe* light);
    void BuildMissing(const DetailInstanceData& data, uint32_t group, uint32_t renderingLayerMask);

    /// Whether the device can draw with such buffers.
    static bool IsSupported();

private:
    struct Entry
    {
        uint32_t key;
        InstancedAttributeLayout attributes;
        InstanceLightProbe light;
        uint32_t instancesPerBatch;
        uint32_t batchSize;
        uint32_t frameCount = 0; // how many frames in a row draws have asked for it
        bool isWanted = true;    // whether a draw has asked for it since the last frame
        SharedObjectRef<GraphicsBuffer> buffer;
    };
    struct FillJob;

    static void Build(Entry& entry, const DetailInstanceData& data, uint32_t group, uint32_t renderingLayerMask);

    Mutex m_Lock;
    dynamic_array<Entry> m_Entries{kMemTerrain};
};
