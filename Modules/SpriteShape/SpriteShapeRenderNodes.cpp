// How sprite shapes are drawn.

#include "Modules/SpriteShape/SpriteShapeRenderer.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueuePrepareContext.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/Renderers/UpdateRendererTransforms.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Sprites/Rendering/SpriteDraw.h"

#include <algorithm>
#include <set>

// The job variant defers each renderer that needs a rebuild or whose materials fail their check.
// The main thread variant rebuilds the render data itself before it makes a node.
void SpriteShapeRenderer::InitializeClass()
{
    RegisterRendererType(kRendererSpriteShape, {.update = &UpdateRendererTransforms<SpriteShapeRenderer>,
                                                .buildOnMainThread = &BuildNodes<false>,
                                                .buildOnJob = &BuildNodes<true>});
}

// --- New geometry ---

void SpriteShapeRenderData::ReleaseProperties()
{
    // The array owns one reference to each sheet. It must be empty afterwards, since the
    // destructor comes here too and would release them again.
    for (ShaderPropertySheet* sheet : properties)
        sheet->Release();
    properties.clear();
}

/// Whether textures were destroyed. Those that were only unloaded can be loaded again.
bool SpriteShapeRenderer::HasLostTextures() const
{
    // The sheets also hold textures that came from the materials, so losing one of those counts as
    // well. Without render data the answer is no.
    return m_RenderData && std::ranges::any_of(m_RenderData->properties, [](const ShaderPropertySheet* properties)
                                               { return HasDestroyedTexture(*properties); });
}

/// Shapes without normals are lit like sprites: as if they faced forward.
static void AddMissingNormals(SharedMeshData& mesh)
{
    // Only absent channels are written, so normals and tangents that scripts supplied stay as they
    // are.
    const uint32_t count = mesh.vertices.GetVertexCount();
    if (!mesh.vertices.HasChannel(kChannelNormal))
        WriteSpriteChannel(mesh, kChannelNormal, dynamic_array<Vector3f>(count, Vector3f(0, 0, -1)).data());
    if (!mesh.vertices.HasChannel(kChannelTangent))
        WriteSpriteChannel(mesh, kChannelTangent, dynamic_array<Vector4f>(count, Vector4f(1, 0, 0, -1)).data());
}

void SpriteShapeRenderer::RebuildRenderData()
{
    // With nothing new, the triangles stay and at most the textures are bound again. Geometry from
    // scripts is packed into a new object here. Geometry from the builder is already in
    // m_RenderData once its job is done, so it skips the packing and shares the steps at the end.
    if (m_NewGeometry == kNothingNew)
    {
        if (HasLostTextures())
        {
            GetGfxDevice()->SyncRenderJobs(); // render jobs may still use the old entries
            UpdateDrawEntries(*m_RenderData);
        }
        return;
    }
    // Until this fence has passed, a job may still write the scripted shape, m_LocalAABB or the
    // render data, all of which are used below.
    SyncFence(m_GeometryFence);
    if (m_NewGeometry == kFromScripts)
    {
        // One entry for each sprite, null ones included, so that the numbers of the parts fit both
        // this list and m_Sprites.
        dynamic_array<const void*> textures(kMemTempAlloc);
        for (const Sprite* sprite : m_Sprites)
            textures.push_back(sprite ? static_cast<Texture2D*>(sprite->GetRenderData().texture) : nullptr);
        const Texture2D* const shapeTexture = m_ShapeTexture;
        // A new object, because nodes made earlier may still hold the old one and draw it.
        m_RenderData = Adopt(NewWithLabel<SpriteShapeRenderData>(kMemSprites));
        SpriteShapeRenderData& data = *m_RenderData;
        const dynamic_array<int32_t> parts =
            m_ScriptedShape.Pack(data.triangles.UnshareMeshData(), shapeTexture, textures);
        // The cast lets one comparison catch both ends: with 3 sprites, part 2 gets m_Sprites[2],
        // while 3 and -1, which turns into a huge number, get a null sprite.
        for (const int32_t sprite : parts)
            data.sprites.push_back(size_t(sprite) < m_Sprites.size() ? m_Sprites[sprite] : PPtr<Sprite>());
        // A negative number in first place marks the inside. Without a shape texture that part
        // counts as an edge and is drawn with the second material.
        data.hasFill = shapeTexture && !parts.empty() && parts[0] < 0;
        data.bounds = m_LocalAABB;
    }
    m_NewGeometry = kNothingNew;
    if (!m_RenderData)
        return;
    UpdateDrawEntries(*m_RenderData);
    // This has to come before the upload below, or the buffers would lack the added channels.
    AddMissingNormals(m_RenderData->triangles.UnshareMeshData());
    m_RenderData->triangles.SetDirty();
    m_RenderData->triangles.UpdateGPUBuffers();
    // For the builder's geometry the box is known only now that its job is done. For that of
    // scripts this gives back the value stored above.
    m_LocalAABB = m_RenderData->bounds;
    UpdateLocalBounds();
}

/// Each part may have a texture of its own, and secondary ones. Since parts and shapes are drawn one after the other
/// without a new pass, all parts set the same textures: those that a sprite lacks come from the material.
void SpriteShapeRenderer::UpdateDrawEntries(SpriteShapeRenderData& data) const
{
    static const FastPropertyName s_MainTex("_MainTex"), s_BaseMap("_BaseMap");
    data.ReleaseProperties();
    // Two passes are needed: the first makes a sheet for each part and collects the names of all
    // textures, and only then can the second fill the gaps. If one sprite alone has a secondary
    // texture, all other parts get a binding of that name too.
    std::set<FastPropertyName> names = {s_MainTex, s_BaseMap};
    for (size_t i = 0; i < data.sprites.size(); ++i)
    {
        auto* const sheet = NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader);
        data.properties.push_back(sheet);
        const Sprite* const sprite = data.sprites[i];
        if (sprite)
            SetSecondarySpriteTextures(*sheet, sprite->GetRenderData());
        for (uint32_t k = 0; k < sheet->GetPropertyCount(kShaderPropTexture); ++k)
            names.insert(sheet->GetProperty(k, kShaderPropTexture).name);

        const bool isFill = i == 0 && data.hasFill;
        const Texture2D* const texture = isFill   ? static_cast<Texture2D*>(m_ShapeTexture)
                                         : sprite ? static_cast<Texture2D*>(sprite->GetRenderData().texture)
                                                  : nullptr;
        SetSpriteTexture(*sheet, texture);
        sheet->SetTextureBinding(s_BaseMap, texture ? texture->GetTextureID() : TextureID(), kTexDim2D);
    }
    for (size_t i = 0; i < data.properties.size(); ++i)
    {
        // The same split as in DrawShapeNode: with an inside, parts 0, 1 and 2 take materials 0, 1
        // and 1; without one, all take material 1.
        const size_t slot = i == 0 && data.hasFill ? 0 : 1;
        const Material* const material =
            slot < GetMaterialArray().size() ? static_cast<Material*>(GetMaterialArray()[slot]) : nullptr;
        for (const FastPropertyName name : names)
        {
            // What the part has set itself wins over the material, and white is the last resort. A
            // name left unset could show the texture of the part drawn before.
            if (data.properties[i]->GetTexture(name))
                continue;
            const Texture* own = material ? material->GetProperties().GetTexture(name) : nullptr;
            if (!own)
                own = GetBuiltinWhiteTexture();
            data.properties[i]->SetTextureBinding(name, own ? own->GetTextureID() : TextureID(), kTexDim2D);
        }
        // Only after the last binding, since FinishNode reads the layout hash.
        data.properties[i]->ComputeHashes();
    }
}

// --- Nodes ---

namespace
{
/// The draw data of a node.
struct ShapeDraw
{
    SpriteShapeRenderData* data; // a reference
    ColorRGBAf color;
    SpriteMaskInteraction maskInteraction;
};

/// The first material draws the inside, the second one all else.
void DrawShapeNode(const RenderNodeQueue& queue, const RenderItem& item, uint32_t channels)
{
    static const FastPropertyName s_RendererColor("_RendererColor");
    GfxDevice& device = *GetGfxDevice();
    const RenderNode& node = queue.GetNode(item.node);
    const auto& draw = *static_cast<const ShapeDraw*>(node.drawData);
    const DrawMeshData mesh = draw.data->triangles.GetDrawData();
    if (!mesh.CanBeDrawn() || !mesh.indexBuffer)
        return;
    SetMaskInteractionStencilState(device, draw.maskInteraction);
    // The colour is rounded to 8 bits per channel and then brought back to the range from 0 to 1:
    // 128 becomes 128 / 255, about 0.502.
    const ColorRGBA32 color = ToActiveColorSpaceRGBA32(draw.color);
    ShaderPropertySheet colorSheet(kMemTempAlloc);
    colorSheet.SetVector(s_RendererColor, Vector4f(color.r, color.g, color.b, color.a) / 255);
    // Copied, because this sheet ends with the function. The sheets of the parts can be shared
    // below, as the node's memory holds the data that owns them.
    device.SetShaderPropertiesCopied(colorSheet);

    const DrawVertexBuffers buffers(device, mesh, channels);
    const uint32_t fillCount = draw.data->hasFill, partCount = uint32_t(draw.data->properties.size());
    const bool drawsFill = item.subMesh == 0;
    // With an inside and 4 parts in total, item 0 draws part 0 and the other item draws parts 1 to
    // 3. Without an inside, item 0 draws nothing and the other one starts at part 0.
    for (uint32_t i = drawsFill ? 0 : fillCount; i < (drawsFill ? fillCount : partCount); ++i)
    {
        device.SetShaderPropertiesShared(*draw.data->properties[i]);
        ApplyRenderNodeProperties(device, node, item.subMesh);
        // Takes the number of the part. The item's subMesh stands for the material slot, and one
        // slot can cover many parts.
        const DrawBuffersRange range = PrepareSubMeshDraw(device, mesh, i);
        buffers.Draw(&range, 1);
    }
}
} // namespace

void SpriteShapeRenderer::FinishNode(RenderNode& node, RenderNodeMemory& memory) const
{
    void* const block = memory.Allocate(sizeof(ShapeDraw));
    if (!block)
        return;
    // The draw data has a bare pointer. This hold keeps the object alive when the renderer moves
    // on to new geometry before the node is drawn.
    memory.Hold(*m_RenderData);
    RestoreDepthOfSprites(node);
    node.drawData = new (block) ShapeDraw{m_RenderData.Get(), m_Color, m_MaskInteraction};
    node.draw = &DrawShapeNode;
    node.geometryFlags = uint32_t(m_MaskInteraction);
    // The factor 4 leaves the two lowest bits to the mask interaction: layout hash 5 and
    // interaction 1 give 21. The first sheet can speak for all, because UpdateDrawEntries gives
    // each part the same texture names.
    if (!m_RenderData->properties.empty()) // shapes that set other textures aren't drawn together
        node.geometryFlags += 4 * m_RenderData->properties[0]->GetLayoutHash();
    node.ClearLightingData();
    if (m_SpriteSortPoint != kSpriteSortsByPivot)
        return;
    // The whole shape lies in it, so that lamps and what overlaps are found. Its centre is the pivot.
    const Vector3f center = m_LocalAABB.GetCenter();
    // The larger of the centre and its negative is the distance from the pivot on each axis. A box
    // from 2 to 4 has centre 3 and extent 1, so the new one reaches from -4 to 4.
    node.localBounds = AABB(Vector3f::kZero, Max(center, -center) + m_LocalAABB.GetExtent());
    node.worldBounds = TransformAABB(node.localBounds, node.worldMatrix);
}

int32_t SpriteShapeRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    // Comes first, because it makes the data that FinishNode needs and may change the bounds that
    // the node gets.
    RebuildRenderData();
    if (!m_RenderData)
        return kNoNode;
    const int32_t index = Super::AddAsRenderNode(queue, args);
    FinishNode(queue.GetNode(uint32_t(index)), args.memory);
    return index;
}

template <bool kOnJob>
void SpriteShapeRenderer::BuildNodes(RenderNodeQueuePrepareContext& context)
{
    context.ForEachInRun<SpriteShapeRenderer>(
        [&](SpriteShapeRenderer& renderer, const SceneNode& sceneNode)
        {
            // A job can't do the rebuild itself, which waits for fences, changes the renderer and
            // updates GPU buffers.
            if (kOnJob &&
                (renderer.m_NewGeometry != kNothingNew || renderer.HasLostTextures() || !CheckAllMaterials(renderer)))
                return context.Defer();
            if constexpr (!kOnJob)
                renderer.RebuildRenderData();
            if (!renderer.m_RenderData)
                return;
            // Added only once there is something to draw. FinishNode has to follow FillRenderNode,
            // as it replaces the bounds when the shape sorts by its pivot.
            RenderNode& node = context.AddNode();
            renderer.FillRenderNode(node, context.GetLODFade(sceneNode), sceneNode.lodMask, context.memory,
                                    context.GetLightProbes(), kOnJob);
            renderer.FinishNode(node, context.memory);
        });
}
