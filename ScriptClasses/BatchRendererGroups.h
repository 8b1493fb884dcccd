#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/Materials.h"
#include "ScriptClasses/Meshes.h"

namespace QuarnEngine
{

/// A buffer on the graphics device, with numbers for shaders.
struct GraphicsBuffer : System::Object
{
    enum Target : uint32_t
    {
        kRaw = 32,
        kConstant = 512
    };
    GraphicsBuffer(Target target, int32_t count, int32_t stride)
        : m_Ptr(CallEngine<"QuarnEngine.GraphicsBuffer::InitBuffer", void*>(target, int32_t(0), count, stride))
    {
    }
    void Dispose() { CallEngine<"QuarnEngine.GraphicsBuffer::DestroyBuffer">(this); }

    template <class T>
    void SetData(Array<T>* data)
    {
        constexpr int32_t kFirst = 0;
        CallEngine<"QuarnEngine.GraphicsBuffer::InternalSetData">(this, data, kFirst, kFirst, int32_t(data->Length()),
                                                                  int32_t(sizeof(T)));
    }
    /// Reads the buffer. This waits for the graphics card.
    template <class T>
    void GetData(Array<T>* data)
    {
        constexpr int32_t kFirst = 0;
        CallEngine<"QuarnEngine.GraphicsBuffer::InternalGetData">(this, data, kFirst, kFirst, int32_t(data->Length()),
                                                                  int32_t(sizeof(T)));
    }
    uint32_t GetHandle()
    {
        uint32_t handle = 0;
        CallEngine<"QuarnEngine.GraphicsBuffer::get_bufferHandle_Injected">(this, &handle);
        return handle;
    }

    void* m_Ptr;
};

namespace Rendering
{

/// Instances of one mesh that are drawn together.
struct BatchDrawCommand
{
    uint32_t firstInstance; ///< counts only visible ones
    uint32_t instanceCount;
    uint32_t batch;
    uint32_t material;
    uint32_t mesh;
    uint16_t subMesh;
    uint16_t splitMask;
    uint32_t flags;
    float sortKey;
};

struct BatchDrawRange
{
    uint32_t firstCommand;
    uint32_t commandCount;
    uint32_t renderingLayerMask;
    uint8_t layer;
    uint8_t motionMode;
    uint8_t shadowCastingMode;
    uint8_t receivesShadows;
    uint32_t reserved;
};

/// What a group draws in a view. The player frees the arrays.
struct BatchCullingOutput
{
    template <class T>
    static T* Allocate(int32_t count)
    {
        constexpr int32_t kAlignment = 16, kTempJob = 3;
        return static_cast<T*>(CallEngine<"Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::Malloc", void*>(
            int64_t(sizeof(T)) * count, kAlignment, kTempJob));
    }

    BatchDrawCommand* commands;
    int32_t* visibleInstances;
    BatchDrawRange* ranges;
    float* sortingPositions;
    int32_t* pickingIDs;
    uint32_t commandCount;
    uint32_t visibleInstanceCount;
    uint32_t rangeCount;
    uint32_t sortingFloatCount;
};

/// A view for which groups say what they draw.
struct BatchCullingContext
{
    uint64_t fence[2];
    Matrix4x4 localToWorld;
    const float (*planes)[4];
    int32_t planeCount;
    uint32_t firstReceiverPlane;
    uint32_t receiverPlaneCount;
    const void* splits;
    int32_t splitCount;
    uint32_t viewType;
    uint32_t projection;
    uint32_t flags;
    uint64_t viewID;
    uint32_t layerMask;
    uint64_t sceneCullingMask;
    BatchCullingOutput* output;
    uint32_t group;
};
static_assert(sizeof(BatchCullingContext) == 168);

/// Tells where a property of the instances lies in their buffer.
struct MetadataValue
{
    int32_t nameID;
    uint32_t value;
};

/// Draws many instances without game objects: see the player's BatchRendererGroup.
///
///     auto* group = New<BatchRendererGroup>();
///     group->onPerformCulling = [](BatchRendererGroup* group, BatchCullingContext& context) { ... };
///     const uint32_t mesh = group->Register(cube), material = group->Register(stone);
///     const uint32_t batch = group->AddBatch(metadata, count, buffer->GetHandle(), 0, windowSize);
///     ...
///     group->Dispose();
struct BatchRendererGroup : System::Object
{
#define GROUP "QuarnEngine.Rendering.BatchRendererGroup::"
    BatchRendererGroup() : m_Ptr(CallEngine<GROUP "Create", void*>(this, uint64_t(0))) {}
    void Dispose()
    {
        CallEngine<GROUP "Destroy">(m_Ptr);
        m_Ptr = nullptr;
    }

    /// Returns whether the device wants raw buffers for batches, whose windows have no size. Otherwise, shaders see
    /// constants.
    static bool TakesRawBuffers()
    {
        constexpr int32_t kRawBuffer = 1;
        return CallEngine<GROUP "GetBufferTarget", int32_t>() == kRawBuffer;
    }

    uint32_t Register(Mesh* mesh)
    {
        uint32_t id = 0;
        CallEngine<GROUP "RegisterMesh_Injected">(this, mesh, &id);
        return id;
    }
    uint32_t Register(Material* material)
    {
        uint32_t id = 0;
        CallEngine<GROUP "RegisterMaterial_Injected">(this, material, &id);
        return id;
    }
    Mesh* GetMesh(uint32_t id)
    {
        return CallEngine<GROUP "GetRegisteredMesh_Injected", Mesh*>(this, &id);
    }
    void UnregisterMesh(uint32_t id)
    {
        CallEngine<GROUP "UnregisterMesh_Injected">(this, &id);
    }

    uint32_t AddBatch(const MetadataValue* metadata, int32_t count, uint32_t buffer, uint32_t offset, uint32_t size)
    {
        uint32_t id = 0;
        CallEngine<GROUP "AddDrawCommandBatch_Injected">(this, metadata, count, &buffer, offset, size, &id);
        return id;
    }
    void RemoveBatch(uint32_t id)
    {
        CallEngine<GROUP "RemoveDrawCommandBatch_Injected">(this, &id);
    }
    void SetGlobalBounds(const Bounds& bounds)
    {
        CallEngine<GROUP "SetGlobalBounds_Injected">(this, bounds);
    }
#undef GROUP

    void* m_Ptr;
    void (*onPerformCulling)(BatchRendererGroup* group, BatchCullingContext& context) = nullptr;
};

} // namespace Rendering
} // namespace QuarnEngine
