/*
 * Binds the functions with which scripts deform sprites to two script classes, one for sprites and
 * one for sprite renderers. Vertices, indices and bind poses pass as bare addresses and go on to
 * the functions of SpriteDataAccess. Bones hold strings, so they are converted element by element
 * between the script struct and SpriteBone. A whole batch of renderers can be deformed in one
 * call.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Sprites/SpriteDataAccess.h"
#include "Runtime/Sprites/SpriteRenderer.h"

// How scripts deform sprites. They get and give the addresses of buffers, and see to it that these are large enough.

#define SPRITE_DATA "QuarnEngine.Q2D.SpriteDataAccessExtensions"
#define RENDERER_DATA "QuarnEngine.Q2D.SpriteRendererDataAccessExtensions"

namespace
{
using TheSprite = Required<Sprite, "sprite">;
using TheRenderer = Required<SpriteRenderer, "renderer">;
using TheSpriteRenderer = Required<SpriteRenderer, "spriteRenderer">;

// --- Bones ---

/// Scripts' SpriteBone.
struct SpriteBoneData
{
    // The order and types mirror the script struct, whose arrays are read and written directly.
    ScriptingStringPtr name;
    ScriptingStringPtr guid;
    Vector3f position;
    Quaternionf rotation;
    float length;
    int32_t parentId;
    ColorRGBA32 color;
};
// Two references of 8 bytes, 12 for the position, 16 for the rotation and three times 4 make 56,
// without padding.
static_assert(sizeof(SpriteBoneData) == 56);

ScriptingArrayPtr GetBoneInfo(TheSprite sprite)
{
    const dynamic_array<SpriteBone>& bones = sprite->GetBones();
    // A sprite without bones gives an empty array, not null. There is one element for each bone,
    // so data can step along with the loop.
    const ScriptingArrayPtr array = scripting_array_new(GetCoreScriptingClasses().SpriteBone, bones.size());
    SpriteBoneData* data = GetScriptingArrayElements<SpriteBoneData>(array);
    for (const SpriteBone& bone : bones)
    {
        StoreScriptingReference(&data->name, scripting_string_new(bone.name));
        StoreScriptingReference(&data->guid, scripting_string_new(bone.guid));
        data->position = bone.position;
        data->rotation = bone.rotation;
        data->length = bone.length;
        data->parentId = bone.parentId;
        data->color = bone.color;
        ++data;
    }
    return array;
}

void SetBoneData(TheSprite sprite, std::span<const SpriteBoneData> elements)
{
    // The list is complete before the sprite gets it, so the sprite never holds just a part of the
    // new bones.
    dynamic_array<SpriteBone> bones(kMemTempAlloc);
    bones.reserve(elements.size());
    for (const SpriteBoneData& data : elements)
        bones.push_back({ScriptingStringToCppString(data.name), ScriptingStringToCppString(data.guid), data.position,
                         data.rotation, data.length, data.parentId, data.color});
    sprite->SetBones(bones);
}

// --- Deformation ---

void DeformSprites(std::span<const ScriptingObjectPtr> renderers, const void* const* buffers, const int32_t* sizes,
                   const AABB* bounds, int32_t count)
{
    // The smaller count wins: 5 with three renderers handles 3, a negative one none. Buffers,
    // sizes and bounds carry no length of their own, so each must have at least that many entries.
    // An element whose renderer is null is left out by DeformSprite.
    for (int32_t i = 0; i < std::min(count, int32_t(renderers.size())); ++i)
        DeformSprite({static_cast<SpriteRenderer*>(GetCachedPtrFromScriptingWrapper(renderers[i])), buffers[i],
                      sizes[i], bounds[i]});
}

bool HasVertexAttribute(TheSprite sprite, int32_t channel)
{
    // The range is tested first, so HasChannel never sees a number that is no channel; -1 becomes
    // huge as unsigned and gives false.
    return uint32_t(channel) < kShaderChannelCount &&
           sprite->GetRenderData().GetMeshData().vertices.HasChannel(uint32_t(channel));
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&HasVertexAttribute>(SPRITE_DATA "::HasVertexAttribute");
        // The lambdas here turn the Required wrapper into the plain sprite that the inner
        // functions work on.
        BindInternalCall(SPRITE_DATA "::GetVertexCount", [](TheSprite sprite)
                         { return int32_t(sprite->GetRenderData().GetMeshData().vertices.GetVertexCount()); });
        BindInternalCall(SPRITE_DATA "::GetPrimaryVertexStreamSize",
                         [](TheSprite sprite) { return int32_t(GetSpritePrimaryVertexStreamSize(sprite)); });
        BindInternalCall(SPRITE_DATA "::SetVertexCount",
                         [](TheSprite sprite, int32_t count) { SetSpriteVertexCount(sprite, count); });
        BindInternalCall(SPRITE_DATA "::GetChannelInfo_Injected",
                         [](TheSprite sprite, int32_t channel) { return GetSpriteChannelInfo(sprite, channel); });
        // One element is read for each vertex, so the vertex count has to be set before the
        // channels are written.
        BindInternalCall(SPRITE_DATA "::SetChannelData", [](TheSprite sprite, int32_t channel, const void* elements)
                         { SetSpriteChannelData(sprite, channel, elements); });
        BindInternalCall(SPRITE_DATA "::GetIndicesInfo_Injected",
                         [](TheSprite sprite) { return GetSpriteIndicesInfo(sprite); });
        BindInternalCall(SPRITE_DATA "::SetIndicesData", [](TheSprite sprite, const uint16_t* indices, int32_t count)
                         { SetSpriteIndicesData(sprite, indices, count); });
        BindInternalCall(SPRITE_DATA "::GetBindPoseInfo_Injected",
                         [](TheSprite sprite) { return GetSpriteBindPoseInfo(sprite); });
        BindInternalCall(SPRITE_DATA "::SetBindPoseData", [](TheSprite sprite, const Matrix4x4f* poses, int32_t count)
                         { SetSpriteBindPoseData(sprite, poses, count); });
        BindInternalCall<&GetBoneInfo>(SPRITE_DATA "::GetBoneInfo");
        BindInternalCall<&SetBoneData>(SPRITE_DATA "::SetBoneData");

        BindInternalCall(RENDERER_DATA "::SetDeformableBuffer",
                         [](TheSpriteRenderer renderer, const void* vertices, int32_t count)
                         { renderer->SetDeformableBuffer(vertices); });
        // Compares addresses, not contents, so a copy of the vertices elsewhere counts as another
        // buffer.
        BindInternalCall(RENDERER_DATA "::IsUsingDeformableBuffer", [](TheSpriteRenderer renderer, const void* vertices)
                         { return renderer->GetDeformableBuffer() == vertices; });
        BindInternalCall(RENDERER_DATA "::DeactivateDeformableBuffer",
                         [](TheRenderer renderer) { renderer->DeactivateDeformableBuffer(); });
        // The same function as in the batch call, so a flipped renderer gets the same box either
        // way.
        BindInternalCall(RENDERER_DATA "::SetLocalAABB_Injected",
                         [](TheRenderer renderer, const AABB& bounds) { SetDeformedSpriteBounds(renderer, bounds); });
        BindInternalCall<&DeformSprites>(RENDERER_DATA "::SetBatchDeformableBufferAndLocalAABBArray");
    });
} // namespace
