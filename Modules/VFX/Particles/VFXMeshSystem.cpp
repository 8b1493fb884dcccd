/*
 * Draws a mesh that belongs to an effect, with a separate material for each output task.
 * CreateMeshSystem checks the description, then the constructor makes the materials and finds
 * where the mesh, matrix and submesh mask lie among the effect's values. Each step queues commands
 * that bring the materials up to date. PrepareDraw copies what drawing needs into a record, and
 * Draw reads that copy instead of the system. The values themselves are read anew at each use, so
 * a changed mesh or matrix needs no new system.
 */
#include "Modules/VFX/Batches/VFXSystemKinds.h"
#include "Modules/VFX/Batches/VFXSystemMarkers.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Gpu/VFXDeviceSample.h"
#include "Modules/VFX/Particles/VFXOutputMesh.h"
#include "Modules/VFX/Particles/VFXTaskValues.h"
#include "Modules/VFX/Renderer/VFXTaskProperties.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderTags.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>
#include <utility>

namespace
{
const FastPropertyName s_Mesh("mesh");
const FastPropertyName s_Transform("transform");
const FastPropertyName s_SubMeshMask("subMeshMask");
const FastPropertyName s_CastShadows("castShadows");

struct VFXMeshDrawData final : VFXDrawData
{
    // The output must have a mesh, which PrepareDraw makes sure of. A reference is taken only when
    // the draw data could be had, and canBeDrawn remembers this so that the destructor releases
    // just what was taken.
    VFXMeshDrawData(const VFXOutputMesh& output, const Matrix4x4f& inTransform)
        : subMeshMask(output.subMeshMask), transform(inTransform)
    {
        canBeDrawn = output.mesh->GetDrawData(mesh);
        if (canBeDrawn)
            mesh.AddRef();
    }
    ~VFXMeshDrawData() override
    {
        if (canBeDrawn)
            mesh.ReleaseSharedMeshData();
    }

    DrawMeshData mesh;
    uint32_t subMeshMask;
    Matrix4x4f transform;
    bool canBeDrawn;
};

void SetWorldMatrix(GfxDevice& device, const Matrix4x4f& matrix)
{
    // A negative determinant means that the matrix mirrors and so reverses the winding of
    // triangles. Scaling by (-1, 1, 1) gives -1 and is mirrored, while (-1, -1, 1) gives 1 and is
    // not.
    const bool isMirrored = matrix.GetDeterminant() < 0;
    device.SetWorldMatrixAndType(matrix, isMirrored ? kTransformTypeNegativeScale : kTransformTypeNonUniformScale,
                                 nullptr);
}

void Draw(const VFXDrawData& drawData, uint32_t channels)
{
    const auto& data = static_cast<const VFXMeshDrawData&>(drawData);
    if (!data.canBeDrawn)
        return;
    const VFXDeviceSample sample(g_VFXRenderMeshSystem);
    GfxDevice& device = *GetGfxDevice();
    const Matrix4x4f world = device.GetWorldMatrix();
    // The mesh's own matrix applies first, then the world matrix that the device already had.
    SetWorldMatrix(device, world * data.transform);
    const DrawVertexBuffers buffers(device, data.mesh, channels);
    // Goes through the set bits from the lowest up, clearing one each time. For 0b1010 it draws
    // submesh 1, goes on with 0b1000, draws submesh 3 and ends at 0.
    for (uint32_t mask = data.subMeshMask; mask != 0; mask &= mask - 1)
    {
        const DrawBuffersRange range = PrepareSubMeshDraw(device, data.mesh, uint32_t(std::countr_zero(mask)));
        buffers.Draw(&range, 1);
    }
    // Without this the mesh's transform would also apply to whatever is drawn next with the
    // device's matrix.
    SetWorldMatrix(device, world);
}

/// A mesh that is a part of the effect. Each task draws it with a material of its own.
class VFXMeshSystem final : public VFXSystem
{
public:
    VFXMeshSystem(VisualEffect& owner, uint32_t systemIndex);
    ~VFXMeshSystem() override
    {
        for (const PPtr<Material>& material : m_Materials)
            DeleteObjectInternal(Object::IDToPointer(material.GetInstanceID()));
    }
    static bool IsValidDesc(const VisualEffectAsset& asset, const VFXSystemDesc& desc);

    void Reset() override {}
    void Update(VFXStepParameters& step, VFXUpdateContext& context) override
    {
        if (step.drawsNothing)
            return;
        constexpr uint32_t kKey = 100;
        // The command carries an index, so ApplyValues looks the material up when it runs and
        // skips one that is gone. The system must outlive its queued commands.
        for (uint32_t i = 0; i < m_Materials.size(); ++i)
            context.slot.updateCommands.Add<&VFXMeshSystem::ApplyValues>(kKey, {this, i});
    }
    void CollectOutputs(dynamic_array<VFXOutputEntry>& outputs) override
    {
        for (uint32_t i = 0; i < m_Materials.size(); ++i)
            outputs.emplace_back(*this, i, m_Materials[i]);
    }
    // Has to name the same type that PrepareDraw constructs in the record's memory.
    size_t GetDrawDataSize(uint32_t) const override { return sizeof(VFXMeshDrawData); }
    void PrepareDraw(VFXDrawRecord& record, uint32_t, ShaderPropertySheet&) override
    {
        // Keeps the address of the memory while it resets the record. Without a mesh the record
        // stays in that default state and gets no draw function.
        void* const place = std::exchange(record, {}).data;
        if (const VFXOutputMesh mesh = GetMesh(); mesh.mesh)
        {
            record.data = new (place) VFXMeshDrawData(mesh, GetTransform());
            record.draw = &Draw;
        }
    }
    void AddBounds(MinMaxAABB& bounds) const override;

private:
    struct Task
    {
        VFXMeshSystem* system;
        uint32_t index;
    };
    static void ApplyValues(const Task& task)
    {
        if (Material* material = task.system->m_Materials[task.index])
            PrepareTaskMaterial(task.system->m_Owner, *material, task.system->GetDesc().tasks[task.index], false);
    }

    Material* CreateMaterial(const VFXTaskDesc& task) const;
    /// Finds the value of that name and type. Returns kVFXNoIndex when there is none.
    uint32_t FindValue(FastPropertyName name, VFXValueType type) const
    {
        // The mapping turns the name into an index, and the typed search turns that into a place
        // among the values. Only members of the base class are used, so the constructor can call
        // this in its initializers.
        return FindTypedValue(*m_Owner.GetAssetData(), FindMappedIndex(GetDesc().values, name), type);
    }
    Matrix4x4f GetTransform() const
    {
        // Identity also serves when the name is mapped but its value is not a matrix, because
        // IsValidDesc looks for the name alone.
        return m_Transform != kVFXNoIndex ? GetValueStore().Get<Matrix4x4f>(m_Transform) : Matrix4x4f::identity;
    }
    VFXOutputMesh GetMesh() const
    {
        constexpr uint32_t kAll = 0xFFFFFFFF;
        Object* const mesh = m_Mesh != kVFXNoIndex ? GetValueStore().GetObjectEntry(m_Mesh).object : nullptr;
        return {dynamic_object_cast<Mesh>(mesh),
                m_SubMeshMask != kVFXNoIndex ? GetValueStore().Get<uint32_t>(m_SubMeshMask) : kAll};
    }

    dynamic_array<PPtr<Material>> m_Materials; // by task. They may go first when the game ends.
    // Places among the effect's values
    const uint32_t m_Mesh;
    const uint32_t m_Transform;
    const uint32_t m_SubMeshMask;
};

bool VFXMeshSystem::IsValidDesc(const VisualEffectAsset& asset, const VFXSystemDesc& desc)
{
    // A task's processor is a material from kVersionWithMaterials on and a shader before it.
    // CreateMaterial divides at the same version, so the two must change together.
    const auto isValidTask = [&](const VFXTaskDesc& task)
    {
        return task.type & kVFXOutputTaskCategory &&
               (asset.GetInfo().compilationVersion >= VisualEffectInfo::kVersionWithMaterials
                    ? GetTaskProcessor<Material>(task) != nullptr
                    : GetTaskProcessor<Shader>(task) != nullptr);
    };
    return !desc.tasks.empty() && std::all_of(desc.tasks.begin(), desc.tasks.end(), isValidTask) &&
           FindMappedIndex(desc.values, s_Transform) != kVFXNoIndex;
}

VFXMeshSystem::VFXMeshSystem(VisualEffect& owner, uint32_t systemIndex)
    : VFXSystem(owner, systemIndex)
    , m_Materials(owner.GetMemoryLabel())
    , m_Mesh(FindValue(s_Mesh, kVFXValueMesh))
    , m_Transform(FindValue(s_Transform, kVFXValueMatrix4x4))
    , m_SubMeshMask(FindValue(s_SubMeshMask, kVFXValueUint32))
{
    static const int32_t s_ShadowCaster = GetShaderTagID("SHADOWCASTER");
    static const int32_t s_MotionVectors = GetShaderTagID("MOTIONVECTORS");
    for (const VFXTaskDesc& task : GetDesc().tasks)
    {
        Material* const material = CreateMaterial(task);
        const VFXMapping* const castsShadows = FindMapping(task.params, s_CastShadows);
        // The mapping's index is a plain number here: 0 turns shadows off, while another number or
        // a missing parameter leaves them on.
        material->SetShaderPassEnabled(s_ShadowCaster, !castsShadows || castsShadows->index != 0);
        material->SetShaderPassEnabled(s_MotionVectors, false);
        material->SetEnableInstancingVariants(false); // instances have the effect's place, without the transform
        m_Materials.emplace_back(material);
    }
}

/// Old assets have shaders, with keywords and numbers among the parameters.
Material* VFXMeshSystem::CreateMaterial(const VFXTaskDesc& task) const
{
    Material* const material = CreateTaskMaterial(task);
    if (m_Owner.GetAssetData()->GetInfo().compilationVersion >= VisualEffectInfo::kVersionWithMaterials)
        return material;
    constexpr uint32_t kIsKeywords = 0x5A93713B;
    // An index equal to kIsKeywords means that the parameter's name holds the keywords. Any other
    // index leads to a value, which is copied once, and only if it is a float and the material has
    // a float property of that name.
    for (const VFXMapping& parameter : task.params)
    {
        if (parameter.index == kIsKeywords)
            material->SetShaderKeywordsString(parameter.name.GetName());
        else if (const uint32_t value = FindTypedValue(*m_Owner.GetAssetData(), parameter.index, kVFXValueFloat);
                 value != kVFXNoIndex && material->HasProperty(parameter.name, kShaderPropFloat))
            material->SetFloat(parameter.name, GetValueStore().Get<float>(value));
    }
    return material;
}

void VFXMeshSystem::AddBounds(MinMaxAABB& bounds) const
{
    Object* const object = m_Mesh != kVFXNoIndex ? GetValueStore().GetObjectEntry(m_Mesh).object : nullptr;
    // Uses the whole mesh even if the mask selects a few submeshes. The box around the transformed
    // corners can also grow: a unit cube turned by 45 degrees about one axis gets sides of about
    // 1.41, 1.41 and 1.
    if (const Mesh* mesh = dynamic_object_cast<Mesh>(object))
        bounds.Encapsulate(TransformMinMaxAABBCorners(MinMaxAABB(mesh->GetLocalBounds()), GetTransform()));
}
} // namespace

VFXSystem* CreateMeshSystem(VisualEffect& effect, uint32_t systemIndex)
{
    const VisualEffectAsset& asset = *effect.GetAssetData();
    // The constructor relies on what is checked here, so a description that fails yields null
    // before anything is allocated.
    if (!VFXMeshSystem::IsValidDesc(asset, asset.GetSystems()[systemIndex]))
        return nullptr;
    return NewWithLabel<VFXMeshSystem>(effect.GetMemoryLabel(), effect, systemIndex);
}
