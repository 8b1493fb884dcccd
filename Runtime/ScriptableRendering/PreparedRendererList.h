#pragma once

#include "Runtime/Camera/RenderLoops/DrawOrder.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/ScriptableRendering/Batches/GroupCommands.h"
#include "Runtime/ScriptableRendering/RendererListSettings.h"
#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"

class SharedMaterialData;
class SharedRendererScene;
struct RenderNode;

/// Objects that a render pipeline wants drawn. A job finds and sorts them, while others are prepared; then the device's
/// jobs draw them:
///
///     auto* list = NewWithLabel<PreparedRendererList>(kMemTempJobAlloc, description);
///     ...
///     list->Draw();
///     GetGfxDevice()->ReleaseSharedObject(list);
///
/// Made and drawn on the main thread.
class PreparedRendererList final : public SharedObject
{
public:
    /// The description must have cull results. Nothing that it points to is needed after this call.
    explicit PreparedRendererList(const RendererListDescription& description);

    bool HasItems() const;
    void Draw();

private:
    struct Item
    {
        uint32_t node;
        uint32_t subMesh;
        uint32_t slot; ///< of the material
        const SharedMaterialData* material;
        Shader* shader;
        ShaderPass* pass;
        int32_t subShader;
        int32_t passIndex;
        bool isBatched;            ///< by the SRPBatcher
        int32_t groupCommand = -1; ///< of a batch renderer group; -1: it is an object
        DrawOrderKey order;
    };
    struct MaterialOverride
    {
        SharedObjectRef<const SharedMaterialData> material;
        int32_t pass = 0;
    };
    struct Place
    {
        float distance;
        uint32_t sortingKey;
        uint32_t sortingGroup; ///< see SortingGroupRecord::GetPlace
    };
    struct Job;

    ~PreparedRendererList() override;

    MaterialOverride FindMaterial(int32_t materialID, int32_t pass) const;

    // These run on a job
    void CollectItems();
    void SortItems();
    void CollectNode(uint32_t nodeIndex);
    void CollectMaterial(uint32_t nodeIndex, uint32_t slot, const Place& place, bool hasOwnMotion);
    void CollectGroup(uint32_t nodeIndex);
    void CollectCommand(uint32_t nodeIndex, int32_t commandIndex);
    void FindPasses(const SharedMaterialData& material, bool hasOwnMotion, dynamic_array<int32_t>& passes) const;
    Place GetPlace(const RenderNode& node) const;
    Place GetPlace(const BatchDrawCommand& command, const BatchCullingOutput& output) const;
    float GetDistance(const Vector3f& place, float bias) const;
    DrawOrderKey GetOrder(const Item& item, uint32_t position, const Place& place, int32_t queue) const;

    const RenderStateOverride* FindStates(const Item& item) const;
    MaterialPass GetPass(const Item& item) const;

    const SharedObjectRef<SharedRendererScene> m_Scene;
    const RendererDrawingSettings m_Drawing;
    const RendererFilterSettings m_Filter;
    const Matrix4x4f m_WorldToClip;
    const uint32_t m_Frame; ///< see RendererUpdateManager::GetFrameCount
    const int32_t m_StateTag;
    const bool m_IsPassTag;
    dynamic_array<int32_t> m_StateTagValues{kMemTempJobAlloc};
    dynamic_array<RenderStateBlock> m_StateBlocks{kMemTempJobAlloc};
    dynamic_array<RenderStateOverride> m_States{kMemTempJobAlloc};
    MaterialOverride m_OverrideMaterial;
    MaterialOverride m_FallbackMaterial;
    Shader* m_OverrideShader = nullptr;
    bool m_DrawsMotion = false;
    const bool m_UsesBatcher;

    mutable JobFence m_Prepared;
    dynamic_array<Item> m_Items{kMemTempJobAlloc};                 ///< after the fence
    dynamic_array<GroupCommand> m_GroupCommands{kMemTempJobAlloc}; ///< likewise
};
