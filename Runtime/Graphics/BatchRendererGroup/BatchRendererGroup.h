#pragma once

#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/Graphics/BatchRendererGroup/BatchRendererCulling.h"
#include "Runtime/Graphics/BatchRendererGroup/BatchResources.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeBlending.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Threads/ReadWriteLock.h"

class Shader;
class ShaderPropertySheet;

/// Where a property lies in the buffer of a batch: the number means something to the shader.
struct BRGMetadataValue
{
    FastPropertyName name;
    uint32_t value;
};

/// Tells each shader where the properties lie, in the constant buffers that it has for this.
class BRGMetadata final : public SharedObject
{
public:
    explicit BRGMetadata(std::span<const BRGMetadataValue> values);

    /// Three constant buffers; null for those that the shader doesn't have. Main thread only.
    GfxBuffer* const* GetBuffers(const Shader& shader) const;

private:
    struct ShaderBuffers
    {
        int32_t shaderID;
        GfxBuffer* buffers[3];
    };

    ~BRGMetadata() override;

    dynamic_array<BRGMetadataValue> m_Values{kMemRenderer}; // by name
    mutable dynamic_array<ShaderBuffers*> m_Buffers{kMemRenderer};
};

/// A part of a buffer with the properties of many instances. It never changes, and draws hold it.
class BRGBatch final : public SharedObject
{
public:
    struct Window
    {
        GfxBufferID buffer = kNoGfxBufferID;
        uint32_t offset = 0;
        uint32_t size = 0; ///< 0: shaders see the whole buffer
    };
    BRGBatch(const SharedObjectRef<const BRGMetadata>& metadata, const Window& window)
        : SharedObject(kMemRenderer), metadata(metadata), window(window)
    {
    }

    const SharedObjectRef<const BRGMetadata> metadata;
    const Window window;
};

/// Renderers without game objects: a script keeps the properties of many instances in buffers, and tells for each view
/// which of them are drawn, with which mesh and material. Only render pipelines with batches draw them.
///
///     BatchRendererGroup* group = BatchRendererGroup::Create(scriptObject, 0);
///     const uint32_t mesh = group->RegisterMesh(&cube), material = group->RegisterMaterial(&stone);
///     const uint32_t batch = group->AddDrawCommandBatch(metadata, {buffer, 0, windowSize});
///     ...                                    // the script's culling callback names them in its BatchDrawCommands
///     BatchRendererGroup::Destroy(group);
///
/// Main thread, except where something else is said.
class BatchRendererGroup
{
public:
    static BatchRendererGroup* Create(ScriptingObjectPtr scriptObject, uint64_t userContext);
    static void Destroy(BatchRendererGroup* group);
    /// Frees what was removed in the frame that has ended.
    static void FlushAll();

    /// The kind of buffer that batches have on this device.
    enum BufferTarget : int32_t
    {
        kNoBuffers = -1,
        kRawBuffer = 1,
        kConstantBuffer = 2 ///< of which shaders see a window
    };
    static BufferTarget GetBufferTarget();
    static constexpr int32_t kConstantBufferWindowSize = 16384;

    // Batches. An ID of 0 means failure: the log tells why. Any thread may call these three.

    uint32_t AddDrawCommandBatch(std::span<const BRGMetadataValue> metadata, const BRGBatch::Window& window);
    void RemoveDrawCommandBatch(uint32_t batch);
    void SetDrawCommandBatchBuffer(uint32_t batch, GfxBufferID buffer);

    // Meshes and materials

    uint32_t RegisterMesh(Mesh* mesh);
    void UnregisterMesh(uint32_t id);
    Mesh* GetRegisteredMesh(uint32_t id) const { return m_Meshes.FindObject(id); }
    uint32_t RegisterMaterial(Material* material);
    void UnregisterMaterial(uint32_t id);
    Material* GetRegisteredMaterial(uint32_t id) const { return m_Materials.FindObject(id); }

    enum Role
    {
        kPickingMaterial,
        kErrorMaterial,
        kLoadingMaterial,
        kRoleCount
    };
    void SetRoleMaterial(Role role, Material* material);

    void SetGlobalBounds(const AABB& bounds) { m_GlobalBounds = bounds; }
    const AABB& GetGlobalBounds() const { return m_GlobalBounds; }
    /// See BatchCullingView::viewType.
    void SetEnabledViewTypes(std::span<const uint32_t> types);
    bool IsEnabledFor(uint32_t viewType) const
    {
        return viewType != 0 && (m_ViewTypes >> (viewType - 1) % 32 & 1) != 0;
    }

    /// Asks the script, and takes up what has changed meanwhile. The group may be gone afterwards.
    static void OnPerformCulling(uint32_t group, BatchCullingContext& context, const LODParameters* lodParameters);

    // For those who draw

    /// While it lives, groups and what they have registered stay as they are. Any thread may have one.
    class ReadScope
    {
    public:
        ReadScope() : m_Lock(s_Lock) {}

        /// Returns null when the group has gone.
        const BatchRendererGroup* Find(uint32_t group, uint32_t serialNumber) const;

    private:
        const ReadWriteLock::AutoReadLock m_Lock;
    };
    const BRGMeshRecord* GetMeshRecord(uint32_t id) const { return m_Meshes.Find(id); }
    const BRGMaterialRecord* GetMaterialRecord(uint32_t id) const { return m_Materials.Find(id); }
    const BRGBatch* FindBatch(uint32_t id) const;
    uint32_t GetSerialNumber() const { return m_SerialNumber; }

    static std::span<BatchRendererGroup* const> GetSlots() { return s_Groups; }

    /// Made by Create.
    BatchRendererGroup(ScriptingObjectPtr scriptObject, uint64_t userContext);
    BatchRendererGroup(const BatchRendererGroup&) = delete;
    ~BatchRendererGroup();

private:
    void ProcessResourceChanges();
    void FlushPendingDeletions();

    static inline ReadWriteLock s_Lock; ///< guards all groups against ReadScopes, and the batches of each
    static dynamic_array<BatchRendererGroup*> s_Groups; ///< null: the place is free
    static inline uint32_t s_LastSerialNumber = 0;

    const uint32_t m_SerialNumber;
    ScriptingGCHandle m_ScriptObject;
    const uint64_t m_UserContext;
    const uint32_t m_ChangeListener;
    AABB m_GlobalBounds = AABB::kZero;
    uint32_t m_ViewTypes = 3;

    BatchResources<BRGMeshRecord, Mesh> m_Meshes;
    BatchResources<BRGMaterialRecord, Material> m_Materials;
    uint32_t m_RoleMaterials[kRoleCount] = {};
    bool m_HasBatchData = false; ///< the material records hold data for the SRP batcher

    SlotAllocator m_BatchSlots;
    dynamic_array<const BRGBatch*> m_Batches{kMemRenderer}; ///< by number; null: none
    dynamic_array<uint32_t> m_RemovedBatches{kMemRenderer};
};

/// Sets the light that instances get where no probe says otherwise, for the shaders that draw them.
void SetBatchRendererGroupGlobalValues(ShaderPropertySheet& sheet, const ReflectionProbeBlendData& reflection,
                                       const SphericalHarmonicsL2& ambientProbe);
