#pragma once

#include "Modules/VFX/Batches/VFXSystem.h"
#include "Modules/VFX/Data/VFXCPUBuffer.h"

/// The settings with which an output is drawn.
struct VFXOutputSettings
{
    uint32_t indirectBuffer = kVFXNoIndex; ///< with the numbers of what is drawn. None: they are known.
    bool isPerCamera = false;              ///< each camera has its own
    bool drawsStrips = false;
};

/// The data that all effects of an asset share for a system of particles. They tell which of the asset's buffers and
/// expressions serve for what. kVFXNoIndex stands for what the system doesn't have.
struct VFXParticleBatchSystemInfo final : VFXBatchSystemInfo
{
    VFXParticleBatchSystemInfo(const VisualEffectAsset& asset, uint32_t systemIndex);

    /// Finds out whether the description is wrong. Returns a text for the log, which is empty for faults that nobody
    /// needs to know in detail, or null when there is none.
    static const char* FindFault(const VisualEffectAsset& asset, const VFXSystemDesc& desc);

    bool CanDie() const { return (desc.flags & kVFXParticlesDie) != 0; }
    bool ReceivesEvents() const { return (desc.flags & kVFXReceivesGPUEvents) != 0; }
    bool HasStrips() const { return (desc.flags & kVFXHasStrips) != 0; }
    bool ComputesBounds() const { return (desc.flags & kVFXComputesBounds) != 0; }
    /// Whether only the device knows how many particles there are.
    bool IsCountedByDevice() const { return CanDie() || ReceivesEvents(); }
    uint32_t GetFirstOutput() const { return initializeTaskCount + updateTaskCount; } ///< task

    const bool isValid;
    const uint32_t layerCount;
    uint32_t initializeTaskCount = 0; ///< they come in this order
    uint32_t updateTaskCount = 0;

    // Indices of buffers
    uint32_t attributeBuffer, sourceAttributeBuffer, stripDataBuffer, boundsBuffer;
    uint32_t graphValuesBuffer, instancingContextData, batchedInitParams;
    uint32_t sortBufferA, sortBufferB;
    uint32_t deadList, deadListCount, deadListCountCopy;
    uint32_t eventList;
    uint32_t eventCountPrefixSum, spawnCountPrefixSum, instancingPrefixSum;
    uint32_t instancingIndirect, instancingActiveIndirect;
    dynamic_array<uint32_t> indirectBuffers;          ///< with the numbers of what is drawn
    dynamic_array<uint32_t> indirectBuffersPerCamera; ///< the same
    dynamic_array<uint32_t> eventOutputs;             ///< for other systems

    uint32_t boundsCenter, boundsSize, boundsPadding; ///< places among the values of an effect

    // Plain numbers from the asset
    uint32_t firstGraphValue = kVFXNoIndex; ///< among the system's values
    uint32_t graphValueWords = 0;           ///< of one effect
    uint32_t parentSystem = kVFXNoIndex;
    uint32_t stripCount = 0;
    uint32_t particlesPerStrip = 0;

    struct SpawnerInput
    {
        uint32_t cpuBuffer;
        VFXGPURemapper remapper;
    };
    dynamic_array<SpawnerInput> spawnerInputs;
    VFXGPURemapper eventRemapper;
    uint32_t sourceRecordWords = 0; ///< from the attributes of one request to the next

    dynamic_array<VFXOutputSettings> outputs;
    /// The values of each task that differ between the effects of a batch.
    dynamic_array<dynamic_array<VFXMapping>> splitValues;

private:
    void FindBuffers();
    void ReadNumbers(const VisualEffectAsset& asset);
    void FindAttributeSources(const VisualEffectAsset& asset);
    void AddTask(const VisualEffectAsset& asset, const VFXTaskDesc& task);
    void AddOutput(const VisualEffectAsset& asset, const VFXTaskDesc& task);
};
