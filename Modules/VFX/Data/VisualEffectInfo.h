#pragma once

#include "Modules/VFX/Data/VFXExpression.h"
#include "Modules/VFX/Data/VFXPropertySheetSerializedBase.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Shaders/SerializeFastPropertyName.h"

// The parts of a compiled visual effect. Names are numbers in memory, so that they are compared as such.

/// Leads from a name to an expression, a buffer, or a plain number.
struct VFXMapping
{
    static const char* GetTypeString() { return "VFXMapping"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(name, "nameId");
        auto storedIndex = int32_t(index);
        transfer.Transfer(storedIndex, "index");
        index = uint32_t(storedIndex);
    }

    FastPropertyName name;
    uint32_t index = kVFXNoIndex;
};

/// Finds the first mapping with the name. Returns null when there is none.
inline const VFXMapping* FindMapping(const dynamic_array<VFXMapping>& mappings, FastPropertyName name)
{
    for (const VFXMapping& mapping : mappings)
        if (mapping.name == name)
            return &mapping;
    return nullptr;
}
/// Finds the index behind a name, or kVFXNoIndex when there is none.
inline uint32_t FindMappedIndex(const dynamic_array<VFXMapping>& mappings, FastPropertyName name)
{
    const VFXMapping* mapping = FindMapping(mappings, name);
    return mapping ? mapping->index : kVFXNoIndex;
}

/// A temporary buffer as it was some frames ago.
struct VFXMappingTemporary
{
    static const char* GetTypeString() { return "VFXMappingTemporary"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(mapping, "mapping");
        transfer.Transfer(pastFrameIndex, "pastFrameIndex");
        transfer.Transfer(perCameraBuffer, "perCameraBuffer");
        transfer.Align();
    }

    VFXMapping mapping;
    uint32_t pastFrameIndex = 0;
    bool perCameraBuffer = false;
};

/// The place of a value in a record. Buffers for the graphics card keep their records in buckets, one after the other
/// for all records; others have the element alone, in words.
struct VFXLayoutOffset
{
    static const char* GetTypeString() { return "VFXLayoutOffset"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(bucket, "bucket");
        transfer.Transfer(structure, "structure");
        transfer.Transfer(element, "element");
    }

    uint32_t bucket = 0;
    uint32_t structure = 0;
    uint32_t element = 0;
};

struct VFXLayoutElementDesc
{
    static const char* GetTypeString() { return "VFXLayoutElementDesc"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(name, "name");
        transfer.Transfer(type, "type");
        transfer.Transfer(offset, "offset");
    }

    FastPropertyName name;
    int32_t type = kVFXValueNone;
    VFXLayoutOffset offset;
};

struct VFXGPUBufferDesc
{
    static const char* GetTypeString() { return "VFXGPUBufferDesc"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(type, "type");
        transfer.Transfer(size, "size");
        transfer.Transfer(layout, "layout");
        transfer.Transfer(capacity, "capacity");
        transfer.Transfer(stride, "stride");
    }

    /// The number of elements of one effect. Some assets tell it in records, which are no smaller than elements.
    uint64_t GetElementCount() const { return size > capacity ? size : capacity; }

    int32_t type = 0;  ///< the bits by which scripts tell kinds of buffers
    uint32_t size = 0; ///< of one effect, in elements
    dynamic_array<VFXLayoutElementDesc> layout;
    uint32_t capacity = 0; ///< records of one effect
    uint32_t stride = 0;   ///< in bytes
};

/// A buffer that shaders may also read as it was in earlier frames.
struct VFXTemporaryGPUBufferDesc
{
    static const char* GetTypeString() { return "VFXTemporaryGPUBufferDesc"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(desc, "desc");
        transfer.Transfer(frameCount, "frameCount");
    }

    VFXGPUBufferDesc desc;
    uint32_t frameCount = 0;
};

struct VFXCPUBufferData
{
    static const char* GetTypeString() { return "VFXCPUBufferData"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(data, "data");
    }

    dynamic_array<uint32_t> data;
};

struct VFXCPUBufferDesc
{
    static const char* GetTypeString() { return "VFXCPUBufferDesc"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(capacity, "capacity");
        transfer.Transfer(stride, "stride");
        transfer.Transfer(layout, "layout");
        transfer.Transfer(initialData, "initialData");
    }

    uint32_t capacity = 0; ///< records of one effect
    uint32_t stride = 0;   ///< in words of 4 bytes
    dynamic_array<VFXLayoutElementDesc> layout;
    VFXCPUBufferData initialData; ///< none: all zero
};

/// An event, with the indices of the systems that hear it.
struct VFXEventDesc
{
    static const char* GetTypeString() { return "VFXEventDesc"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(name, "name");
        transfer.Transfer(playSystems, "playSystems");
        transfer.Transfer(stopSystems, "stopSystems");
        transfer.Transfer(initSystems, "initSystems");
    }

    FastPropertyName name;
    dynamic_array<uint32_t> playSystems;
    dynamic_array<uint32_t> stopSystems;
    dynamic_array<uint32_t> initSystems;
};

/// The values of a task that differ between effects which share a batch: expressions, in ascending order.
struct VFXInstanceSplitDesc
{
    static const char* GetTypeString() { return "VFXInstanceSplitDesc"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(values, "values");
    }

    dynamic_array<uint32_t> values;
};

/// The kinds of tasks. Bits 28 to 30 tell the category.
enum VFXTaskType : uint32_t
{
    kVFXTaskCategoryMask = 0x70000000,

    kVFXSpawnerTaskCategory = 0x10000000,
    kVFXTaskConstantRate = 0x10000000,
    kVFXTaskSingleShot,
    kVFXTaskPeriodicShots,
    kVFXTaskVariableRate,
    kVFXTaskScriptCallback,
    kVFXTaskSetAttribute,
    kVFXTaskEvaluateExpressions,

    kVFXInitializeTaskCategory = 0x20000000,
    kVFXTaskInitialize = 0x20000000,

    kVFXUpdateTaskCategory = 0x30000000,
    kVFXTaskUpdate = 0x30000000,
    kVFXTaskCameraUpdate = 0x30000002,
    kVFXTaskSort = 0x30000003,
    kVFXTaskCameraSort = 0x30000004,
    kVFXTaskComputeSort = 0x30000005, ///< a compute shader first, then the sort

    kVFXOutputTaskCategory = 0x40000000,
    kVFXTaskPointOutput = 0x40000000,
    kVFXTaskLineOutput,
    kVFXTaskQuadOutput,
    kVFXTaskHexahedronOutput,
    kVFXTaskMeshOutput,
    kVFXTaskTriangleOutput,
    kVFXTaskOctagonOutput,
};

/// A step of a system: a part of a spawner, a compute shader, or something drawn.
struct VFXTaskDesc
{
    static const char* GetTypeString() { return "VFXTaskDesc"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(type, "type");
        transfer.Transfer(buffers, "buffers");
        transfer.Transfer(temporaryBuffers, "temporaryBuffers");
        transfer.Transfer(values, "values");
        transfer.Transfer(params, "params");
        transfer.Transfer(processor, "processor");
        transfer.Transfer(instanceSplitIndex, "instanceSplitIndex");
        if constexpr (TransferFunction::kIsReading)
            cachedProcessor = nullptr;
    }

    uint32_t GetCategory() const { return uint32_t(type) & kVFXTaskCategoryMask; }

    int32_t type = 0;                  ///< a VFXTaskType
    dynamic_array<VFXMapping> buffers; ///< among those of the asset for the graphics card
    dynamic_array<VFXMappingTemporary> temporaryBuffers;
    dynamic_array<VFXMapping> values;          ///< expressions
    dynamic_array<VFXMapping> params;          ///< expressions, or plain numbers
    PPtr<NamedObject> processor;               ///< a material, a shader, a compute shader or a script
    uint32_t instanceSplitIndex = 0;           ///< among those of the system
    mutable Object* cachedProcessor = nullptr; ///< for the present frame: see VisualEffectAsset::ResetTaskCaches
};

enum VFXSystemType : uint32_t
{
    kVFXSystemSpawner,
    kVFXSystemParticle,
    kVFXSystemMesh,
    kVFXSystemOutputEvent,
    kVFXSystemTypeCount
};

/// The flags of particle systems.
enum VFXParticleFlags : int32_t
{
    kVFXParticlesDie = 1,      ///< free places are kept in a list
    kVFXIndirectDraws = 2,     ///< the graphics device counts what is drawn
    kVFXReceivesGPUEvents = 4, ///< events of another system spawn its particles
    kVFXHasStrips = 8,
    kVFXComputesBounds = 16,        ///< the graphics device computes the bounds
    kVFXAutomaticBounds = 32,       ///< the computed bounds become the system's
    kVFXWorldSpace = 64,            ///< particles are in world space, and in old assets the bounds, too
    kVFXReadsEventAttributes = 128, ///< new particles read attributes of the event
    kVFXNeedsAttributeBuffer = 256,
};

struct VFXSystemDesc
{
    static const char* GetTypeString() { return "VFXSystemDesc"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(type, "type");
        transfer.Transfer(flags, "flags");
        transfer.Transfer(capacity, "capacity");
        transfer.Transfer(layer, "layer");
        transfer.Transfer(name, "name");
        transfer.Transfer(buffers, "buffers");
        transfer.Transfer(values, "values");
        transfer.Transfer(tasks, "tasks");
        transfer.Transfer(instanceSplitDescs, "instanceSplitDescs");
    }

    /// The layer of the system. It is 0 for particles without one, and kVFXNoIndex for others.
    uint32_t GetLayer() const { return layer == kVFXNoIndex && type == kVFXSystemParticle ? 0 : layer; }

    int32_t type = kVFXSystemSpawner;
    int32_t flags = 0;
    uint32_t capacity = 0;        ///< particles of one effect
    uint32_t layer = kVFXNoIndex; ///< systems wait for those of lower layers
    FastPropertyName name;
    dynamic_array<VFXMapping> buffers; ///< of spawners and output events, among those that the CPU has
    dynamic_array<VFXMapping> values;  ///< expressions
    dynamic_array<VFXTaskDesc> tasks;
    dynamic_array<VFXInstanceSplitDesc> instanceSplitDescs;
};

/// The settings that the effect's renderer takes over.
struct VFXRendererSettings
{
    static const char* GetTypeString() { return "VFXRendererSettings"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(motionVectorGenerationMode, "motionVectorGenerationMode");
        transfer.Transfer(shadowCastingMode, "shadowCastingMode");
        transfer.Transfer(receiveShadows, "receiveShadows");
        transfer.Align();
        transfer.Transfer(reflectionProbeUsage, "reflectionProbeUsage");
        transfer.Transfer(lightProbeUsage, "lightProbeUsage");
    }

    int32_t motionVectorGenerationMode = 0;
    int32_t shadowCastingMode = 0;
    bool receiveShadows = false;
    int32_t reflectionProbeUsage = 0;
    int32_t lightProbeUsage = 0;
};

template <class T>
struct VFXEntryExpressionValue
{
    static const char* GetTypeString() { return "VFXEntryExpressionValue"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(expressionIndex, "m_ExpressionIndex");
        transfer.Transfer(value, "m_Value");
        transfer.Align();
    }

    T value = T();
    uint32_t expressionIndex = kVFXNoIndex;
};

/// The values with which effects of an asset begin.
using VFXAssetPropertySheet = VFXPropertySheetSerializedBase<VFXEntryExpressionValue>;

enum VFXCullingFlags : int32_t
{
    kVFXCullSimulation = 1, ///< unseen effects stand still
    kVFXCullBoundsUpdate = 2
};

enum VFXUpdateMode : int32_t
{
    kVFXDeltaTime = 1, ///< a step each frame; otherwise fixed steps
    kVFXIgnoreTimeScale = 2,
    kVFXExactFixedTimeStep = 4 ///< each fixed step by itself; otherwise those of a frame in one
};

enum VFXInstancingMode : int32_t
{
    kVFXInstancingDisabled = -1,
    kVFXInstancingAutomatic = 0,
    kVFXInstancingCustomCapacity = 1
};

/// A compiled visual effect but for its systems.
struct VisualEffectInfo
{
    static const char* GetTypeString() { return "VisualEffectInfo"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    FastPropertyName initialEventName = FastPropertyName("OnPlay");
    VFXRendererSettings rendererSettings;
    int32_t cullingFlags = kVFXCullSimulation | kVFXCullBoundsUpdate;
    int32_t updateMode = 0;
    float preWarmDeltaTime = 0.05F; ///< never negative
    uint32_t preWarmStepCount = 0;
    int32_t instancingMode = kVFXInstancingAutomatic;
    uint32_t instancingCapacity = 64;
    dynamic_array<VFXCPUBufferDesc> cpuBuffers; ///< the first describes the attributes of events
    dynamic_array<VFXGPUBufferDesc> buffers;
    dynamic_array<VFXTemporaryGPUBufferDesc> temporaryBuffers;
    dynamic_array<VFXEventDesc> events;
    dynamic_array<VFXMapping> exposedExpressions;
    VFXExpressionContainer expressions;
    VFXAssetPropertySheet propertySheet;
    int32_t instancingDisabledReason = 0; ///< 0: effects may share batches
    uint32_t runtimeVersion = 0;
    uint32_t compilationVersion = 0;

    // The compilations from which on something holds
    static constexpr uint32_t kVersionWithMaterials = 3; ///< before, outputs had shaders alone
    static constexpr uint32_t kVersionWithLocalBounds = 4;
    static constexpr uint32_t kVersionWithAttributeFlag = 5; ///< kVFXNeedsAttributeBuffer is told
};
