/*
 * Gives the renderers of visible trees the shader properties that make them sway. A tree joins a
 * list when it comes into sight, and after culling each tree in the list is computed once a frame.
 * Without a wind asset it gets a single vector with the force of the wind; with one, it goes
 * through the SpeedTree simulation. There, the trees of an LOD group that have the same asset
 * share the clocks, local wind and properties of one source tree, so that the levels of detail
 * move as one.
 */
#include "Modules/Terrain/Wind/Tree.h"

#include "Modules/Terrain/Wind/SpeedTreeWindAsset.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Billboards/BillboardRenderer.h"
#include "Runtime/Graphics/LOD/LODGroup.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Modules/WindModuleInterface.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#include <utility>

static FastPropertyName s_Wind("_Wind");
static FastPropertyName s_WindQuality("_WindQuality");

static IntrusiveList<Tree> s_VisibleTrees; // from the one that came into sight first on

template <class TransferFunction>
void Tree::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_SpeedTreeWindAsset, "m_SpeedTreeWindAsset");
}
IMPLEMENT_OBJECT_TRANSFER(Tree)
REGISTER_NATIVE_CLASS(Tree, "Terrain", {.initialize = &Tree::InitializeClass, .cleanup = &Tree::CleanupClass})

void Tree::InitializeClass()
{
    GetMessageHandler().Register<Tree, &Tree::OnBecameVisible>(kOnBecameVisible);
    GetMessageHandler().Register<Tree, &Tree::OnBecameInvisible>(kOnBecameInvisible);
    GlobalCallbacks::Get().sceneCullingFinished.Register(&UpdateVisibleTrees);
}

void Tree::CleanupClass()
{
    GlobalCallbacks::Get().sceneCullingFinished.Unregister(&UpdateVisibleTrees);
}

void Tree::WillDestroyComponent()
{
    // The list of visible trees and the pool of the manager both outlive the tree, so it has to
    // leave the one and return its slot to the other.
    m_VisibleNode.Unlink();
    if (auto* const renderer = GetGameObject().GetComponent<MeshRenderer>())
    {
        renderer->SetPropertyBlock(nullptr);
        renderer->SetHasSpeedTreeWind(false);
    }
    SpeedTreeWindManager::Get().ReleaseLocalWind(m_LocalWind);
    Super::WillDestroyComponent();
}

// --- Once a frame, however many cameras see it ---

void Tree::OnBecameVisible()
{
    s_VisibleTrees.PushBack(m_VisibleNode);
    // The clocks of a tree out of sight have stood still, so they are taken from the wind again.
    m_WindTimes.syncsFromWind = true;
    ComputeWindProperties();
    // Marks this frame as done, so that UpdateVisibleTrees doesn't compute the tree a second time.
    m_LastWindFrame = GetTimeManager().GetRenderFrameCount();
}

void Tree::UpdateVisibleTrees(CullResults&)
{
    const int32_t frame = GetTimeManager().GetRenderFrameCount();
    for (Tree& tree : s_VisibleTrees)
        if (std::exchange(tree.m_LastWindFrame, frame) != frame)
            tree.ComputeWindProperties();
}

void Tree::ComputeWindProperties()
{
    auto* const renderer = GetGameObject().GetComponent<Renderer>();
    if (!renderer)
        return;
    SpeedTreeWindAsset* const asset = m_SpeedTreeWindAsset;
    const bool hasSpeedTreeWind = asset && ComputeSpeedTreeWind(*renderer, *asset);
    // Depends on the asset and not on the result: a SpeedTree that stands still doesn't fall back
    // to the simple wind.
    if (!asset)
        ComputeSimpleWind(*renderer);
    if (auto* const meshRenderer = dynamic_object_cast<MeshRenderer>(renderer))
        meshRenderer->SetHasSpeedTreeWind(hasSpeedTreeWind);
}

void Tree::ComputeSimpleWind(Renderer& renderer) const
{
    const WindModuleInterface* const module = GetWindModuleInterface();
    Vector4f wind = module ? module->ComputeWindForce(renderer.GetWorldAABB()) : Vector4f::kZero;
    // Only the direction is turned into the space of the tree; w is passed on as it came.
    const Vector3f local = GetTransform().InverseTransformDirection({wind.x, wind.y, wind.z});
    wind = {local.x, local.y, local.z, wind.w};
    ShaderPropertySheet& properties = renderer.GetWritableCustomProperties();
    properties.Clear();
    properties.SetVector(s_Wind, wind);
    properties.ComputeHashes();
}

// --- SpeedTree ---

namespace
{
/// Calls the function with each renderer of the group beside which a tree with the asset is, until it returns true.
template <class Function>
void ForEachTree(const LODGroup* group, PPtr<SpeedTreeWindAsset> asset, Function function)
{
    if (!group)
        return;
    for (const LOD& lod : group->GetLODs())
        for (Renderer* const renderer : lod.renderers)
        {
            // Levels may have empty places for renderers, and renderers without a tree are passed
            // over as well.
            Tree* const tree = renderer ? renderer->GetGameObject().GetComponent<Tree>() : nullptr;
            if (tree && tree->GetSpeedTreeWindAsset() == asset && function(*tree, *renderer))
                return;
        }
}

bool IsBillboard(const Renderer& renderer)
{
    if (renderer.Is<BillboardRenderer>())
        return true;
    const LODGroup* const group = renderer.GetLODGroup();
    if (!group || !group->GetLastLODIsBillboard())
        return false;
    uint8_t levels;
    group->GetLODGroupIndexAndMask(renderer, levels);
    // Each level has a bit, and the renderer must belong to the last one alone. With four levels
    // that is 8; a renderer in the last two has 12 and counts as a mesh.
    return levels == 1U << (group->GetLODs().size() - 1);
}

WindPropertyLayout GetLayout(const Renderer& renderer)
{
    return {.isBillboard = IsBillboard(renderer),
            .hasHistory = renderer.GetRendererData().flags.motionVectorMode == kMotionVectorsObject};
}

bool WantsWind(const Renderer& renderer)
{
    // Only the first material decides. A missing material, a missing property or a quality of 0
    // all mean no wind.
    const Material* const material = renderer.GetMaterialCount() > 0 ? renderer.FindMaterial(0) : nullptr;
    return material && material->HasProperty(s_WindQuality) && material->GetFloat(s_WindQuality) != 0;
}
} // namespace

bool Tree::ComputeSpeedTreeWind(Renderer& renderer, SpeedTreeWindAsset& asset)
{
    if (!WantsWind(renderer))
    {
        // Forgetting the time makes the tree tick at once when its material wants wind again, even
        // within the same frame.
        m_LastWindTime = kNever;
        renderer.SetPropertyBlock(nullptr);
        return false;
    }
    Tree* source = this;
    Renderer* sourceRenderer = &renderer;
    ForEachTree(renderer.GetLODGroup(), m_SpeedTreeWindAsset,
                [&](Tree& tree, Renderer& other)
                {
                    // Compares the exact type, so that classes derived from MeshRenderer don't
                    // count. The first match in the order of the levels becomes the source; if
                    // there is none, the tree is its own source.
                    if (&other.GetType() != &MeshRenderer::GetClassType())
                        return false;
                    source = &tree;
                    sourceRenderer = &other;
                    return true;
                });
    const double time = GetTimeManager().GetCurTime();
    // Whichever tree of the group comes first does the work for the source, and the others find
    // its time up to date. The second check matters because the sheet is dereferenced below.
    if (source->m_LastWindTime != time || !sourceRenderer->GetCustomProperties()) // scripts may have taken them away
    {
        TickSpeedTreeWind(renderer, *source, *sourceRenderer, asset);
        source->m_LastWindTime = time;
    }

    const WindPropertyLayout layout = GetLayout(renderer);
    const ShaderPropertySheet& sourceProperties = *sourceRenderer->GetCustomProperties();
    // A billboard gets a small sheet of its own, filled from that of the mesh, while other meshes
    // take the sheet of the source as it is.
    if (source != this && layout.isBillboard)
    {
        ShaderPropertySheet& properties = renderer.GetWritableCustomProperties();
        if (!HasWindProperties(properties, layout))
            InitWindProperties(properties, layout);
        CopyWindProperties(properties, layout, sourceProperties);
    }
    else if (source != this)
        renderer.SetPropertyBlock(&sourceProperties);

    // A BillboardRenderer is handed the first clock directly. A mesh that serves as a billboard
    // reads it from its sheet instead.
    if (auto* const billboard = dynamic_object_cast<BillboardRenderer>(&renderer))
        billboard->SetWindTime(SpeedTreeWindConstants::ReadClock(source->m_WindTimes.times[0]));
    else if (layout.isBillboard)
        SetGlobalWindTimes(renderer.GetWritableCustomProperties(), layout, source->m_WindTimes);
    return IsWindEnabled(sourceRenderer->GetCustomProperties());
}

void Tree::TickSpeedTreeWind(Renderer& renderer, Tree& source, Renderer& sourceRenderer, SpeedTreeWindAsset& asset)
{
    MinMaxAABB bounds;
    ForEachTree(renderer.GetLODGroup(), m_SpeedTreeWindAsset,
                [&bounds](Tree&, Renderer& other)
                {
                    // All trees of the group count, so that the wind is found for the same box
                    // whichever of them ticks. Returning false keeps the loop going.
                    bounds.Encapsulate(MinMaxAABB(other.GetWorldAABB()));
                    return false;
                });
    if (bounds.IsEmpty())
        bounds.Encapsulate(MinMaxAABB(renderer.GetWorldAABB()));

    WindPropertyLayout layout = GetLayout(renderer);
    // The short layout is only for a billboard that is its own source. Otherwise the sheet belongs
    // to a mesh, which needs all the vectors.
    layout.isBillboard = layout.isBillboard && &source == this;
    ShaderPropertySheet& properties = sourceRenderer.GetWritableCustomProperties();
    if (!HasWindProperties(properties, layout))
        InitWindProperties(properties, layout);

    SpeedTreeWindManager& manager = SpeedTreeWindManager::Get();
    // The clocks that move are those of the source, but it is this tree that may have just come
    // into sight, so its wish to sync is handed over.
    source.m_WindTimes.syncsFromWind = m_WindTimes.syncsFromWind;
    if (const SpeedTreeWind* const wind = manager.GetLocalWind(bounds.ToAABB(), source.m_LocalWind, asset.m_Wind))
    {
        // The clocks have to move first, since the properties are set from them.
        manager.AdvanceWindState(source.m_WindTimes, *wind, layout.hasHistory);
        SetWindProperties(properties, layout, *wind, source.m_WindTimes);
    }
    else
        ClearWindProperties(properties, layout);
}
