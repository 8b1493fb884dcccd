/*
 * Binds the names by which scripts call batch renderer groups to native functions. The object
 * s_Calls takes a function that makes the bindings: most are small lambdas that forward what a
 * script passes to the group, and new IDs go back through a reference at the end of the
 * parameters. Calls from objects come with a Group receiver, those from jobs with a bare pointer;
 * both add batches through AddBatch.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/BatchRendererGroup/BatchRendererGroup.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Shaders/Material.h"

// String literals side by side become one, so GROUP "Create" is bound as
// QuarnEngine.Rendering.BatchRendererGroup::Create. The prefix has to end with the two colons.
#define GROUP "QuarnEngine.Rendering.BatchRendererGroup::"
#define THREADED_CONTEXT "QuarnEngine.Rendering.ThreadedBatchContext::"

namespace
{
using Group = NativeReceiver<BatchRendererGroup>;

// Makes a span of the pointer and count that scripts pass. The result becomes 0 when the group
// refuses the batch.
void AddBatch(BatchRendererGroup& group, const BRGMetadataValue* metadata, int32_t count, const GfxBufferID& buffer,
              uint32_t offset, uint32_t windowSize, uint32_t& result)
{
    // A null pointer gives an empty span whatever the count says, and a negative count becomes 0:
    // as a size_t, -1 would be a huge length.
    const std::span values(metadata, metadata ? size_t(std::max(count, 0)) : 0);
    result = group.AddDrawCommandBatch(values, {buffer, offset, windowSize});
}

// The role is a template argument because scripts pass only the material: each role gets a
// function of its own that can be bound to a name.
template <BatchRendererGroup::Role kRole>
void SetRoleMaterial(Group self, Material* material)
{
    self->SetRoleMaterial(kRole, material);
}

const CoreInternalCalls s_Calls(
    []
    {
        // These two are bound without a receiver: Create has no group yet, and Destroy takes the
        // bare pointer that Create returned.
        BindInternalCall<&BatchRendererGroup::Create>(GROUP "Create");
        BindInternalCall<&BatchRendererGroup::Destroy>(GROUP "Destroy");

        BindInternalCall(GROUP "AddDrawCommandBatch_Injected",
                         [](Group self, const BRGMetadataValue* metadata, int32_t count, const GfxBufferID& buffer,
                            uint32_t offset, uint32_t windowSize, uint32_t& result)
                         { AddBatch(*self, metadata, count, buffer, offset, windowSize, result); });
        BindInternalCall(GROUP "RemoveDrawCommandBatch_Injected",
                         [](Group self, const uint32_t& batch) { self->RemoveDrawCommandBatch(batch); });
        BindInternalCall(GROUP "SetDrawCommandBatchBuffer_Injected",
                         [](Group self, const uint32_t& batch, const GfxBufferID& buffer)
                         { self->SetDrawCommandBatchBuffer(batch, buffer); });

        // Meshes and materials are for the main thread, so they have no counterpart among the
        // calls for jobs below.
        BindInternalCall(GROUP "RegisterMaterial_Injected", [](Group self, Material* material, uint32_t& result)
                         { result = self->RegisterMaterial(material); });
        BindInternalCall(GROUP "UnregisterMaterial_Injected",
                         [](Group self, const uint32_t& material) { self->UnregisterMaterial(material); });
        // Null when the number names nothing, or when its object isn't loaded.
        BindInternalCall(GROUP "GetRegisteredMaterial_Injected",
                         [](Group self, const uint32_t& material) { return self->GetRegisteredMaterial(material); });
        BindInternalCall(GROUP "RegisterMesh_Injected",
                         [](Group self, Mesh* mesh, uint32_t& result) { result = self->RegisterMesh(mesh); });
        BindInternalCall(GROUP "UnregisterMesh_Injected",
                         [](Group self, const uint32_t& mesh) { self->UnregisterMesh(mesh); });
        BindInternalCall(GROUP "GetRegisteredMesh_Injected",
                         [](Group self, const uint32_t& mesh) { return self->GetRegisteredMesh(mesh); });

        BindInternalCall(GROUP "SetGlobalBounds_Injected",
                         [](Group self, const AABB& bounds) { self->SetGlobalBounds(bounds); });
        BindInternalCall<&SetRoleMaterial<BatchRendererGroup::kPickingMaterial>>(GROUP "SetPickingMaterial");
        BindInternalCall<&SetRoleMaterial<BatchRendererGroup::kErrorMaterial>>(GROUP "SetErrorMaterial");
        BindInternalCall<&SetRoleMaterial<BatchRendererGroup::kLoadingMaterial>>(GROUP "SetLoadingMaterial");
        BindInternalCall(GROUP "SetEnabledViewTypes",
                         [](Group self, std::span<const uint32_t> types) { self->SetEnabledViewTypes(types); });

        BindInternalCall(GROUP "GetBufferTarget", [] { return int32_t(BatchRendererGroup::GetBufferTarget()); });
        BindInternalCall(GROUP "GetConstantBufferMaxWindowSize",
                         [] { return BatchRendererGroup::kConstantBufferWindowSize; });
        // Depends on the device, unlike the window size above, and is read when the script asks,
        // not when the call is bound.
        BindInternalCall(GROUP "GetConstantBufferOffsetAlignment",
                         [] { return int32_t(GetGraphicsCaps().m_MinConstantBufferOffsetAlignment); });

        // From jobs, which have no objects
        BindInternalCall(THREADED_CONTEXT "AddDrawCommandBatch_Injected",
                         [](BatchRendererGroup* group, const BRGMetadataValue* metadata, int32_t count,
                            const GfxBufferID& buffer, uint32_t offset, uint32_t windowSize, uint32_t& result)
                         { AddBatch(*group, metadata, count, buffer, offset, windowSize, result); });
        // Jobs get just the three methods that the group allows on any thread.
        BindInternalCall(THREADED_CONTEXT "SetDrawCommandBatchBuffer_Injected",
                         [](BatchRendererGroup* group, const uint32_t& batch, const GfxBufferID& buffer)
                         { group->SetDrawCommandBatchBuffer(batch, buffer); });
        BindInternalCall(THREADED_CONTEXT "RemoveDrawCommandBatch_Injected",
                         [](BatchRendererGroup* group, const uint32_t& batch)
                         { group->RemoveDrawCommandBatch(batch); });
    });
} // namespace
