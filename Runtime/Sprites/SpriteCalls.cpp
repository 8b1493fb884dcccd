/*
 * Gives scripts their Sprite class: functions that make sprites, read what they show and replace
 * their triangles or physics shapes. The static object at the end binds each function to the name
 * that scripts call it by. Simple values come straight from Sprite and its render data, while the
 * functions written out here convert strings, textures and arrays between the two sides. An
 * argument that is refused with an exception leaves the sprite untouched.
 */
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Sprites/Sprite.h"

#define SPRITE "QuarnEngine.Sprite"

namespace
{
/// Scripts' SecondarySpriteTexture.
struct SecondaryTextureData
{
    // The fields must lie as in the script struct, because whole arrays are read and written in
    // place.
    ScriptingStringPtr name;
    ScriptingObjectPtr texture;
};

// --- Making it ---

Sprite* CreateSprite(PPtr<Texture2D> texture, const Rectf& rect, const Vector2f& pivot, float pixelsPerUnit,
                     uint32_t extrude, int32_t meshType, const Vector4f& border, bool generatesPhysicsShape,
                     std::span<const SecondaryTextureData> secondaryTextures, ScriptingExceptionPtr* exception)
{
    // A reference that leads to no texture gives scripts null instead of an exception.
    if (!static_cast<Texture2D*>(texture))
        return nullptr;
    // All names are converted and checked before the sprite is created, so a refused one leaves no
    // half-made object behind.
    dynamic_array<SecondarySpriteTexture> secondary(kMemTempAlloc);
    for (const SecondaryTextureData& data : secondaryTextures)
    {
        secondary.push_back(
            {ScriptingStringToCppString(data.name), PPtr<Texture2D>(GetInstanceIDFromScriptingWrapper(data.texture))});
        if (secondary.back().name.empty())
        {
            *exception = CreateArgumentException("Empty secondary texture name provided.");
            return nullptr;
        }
    }
    // Scripts pass their mesh type as a number; one other than this, unknown ones included, gives
    // the whole rectangle.
    constexpr int32_t kTight = 1;
    auto* const sprite = CreateEngineObject<Sprite>();
    sprite->Initialize({.texture = texture,
                        .rect = rect,
                        .pivot = pivot,
                        .pixelsToUnits = pixelsPerUnit,
                        .extrude = extrude,
                        .hasTightMesh = meshType == kTight,
                        .border = border,
                        .generatesPhysicsShape = generatesPhysicsShape,
                        .secondaryTextures = &secondary});
    sprite->AwakeFromLoad(kAwakeInstantiated);
    return sprite;
}

Sprite* CreateSpriteWithoutTexture(const Rectf& rect, const Vector2f& pivot, float pixelsPerUnit,
                                   PPtr<Texture2D> texture)
{
    auto* const sprite = CreateEngineObject<Sprite>();
    sprite->InitializeWithoutTexture(rect, pivot, texture, pixelsPerUnit);
    return sprite;
}

// --- What it shows ---

template <auto kMember>
void BindRenderData(const char* name)
{
    // std::invoke takes pointers to fields and to methods alike, so texture and IsPacked can share
    // this template. The lambda returns by value, so scripts get a copy of a field rather than a
    // reference into the render data.
    BindInternalCall<[](const Sprite& self) { return std::invoke(kMember, self.GetRenderData()); }>(name);
}

PPtr<Texture2D> GetSecondaryTexture(const Sprite& self, int32_t index)
{
    const auto& textures = self.GetRenderData().secondaryTextures;
    // As unsigned, -1 becomes 4294967295 and fails the same test as an index past the end; both
    // give a null reference.
    return uint32_t(index) < textures.size() ? textures[index].texture : PPtr<Texture2D>();
}

int32_t GetSecondaryTextures(const Sprite& self, Results<SecondaryTextureData, "secondaryTexture"> results)
{
    const auto& textures = self.GetRenderData().secondaryTextures;
    // Neither side may be overrun: three textures and room for two give two, and the returned
    // count tells scripts how many elements were filled.
    const size_t count = std::min(results.GetCapacity(), textures.size());
    auto* const elements = GetScriptingArrayElements<SecondaryTextureData>(results.array);
    for (size_t i = 0; i < count; ++i)
    {
        StoreScriptingReference(&elements[i].name, scripting_string_new(textures[i].name));
        StoreScriptingReference(&elements[i].texture,
                                GetOrCreateScriptingWrapper(static_cast<Texture2D*>(textures[i].texture)));
    }
    return int32_t(count);
}

// --- Its triangles ---

/// The first two numbers of each vertex; zeros if the sprite lacks the channel.
dynamic_array<Vector2f> GetPoints(const Sprite& self, ShaderChannel channel)
{
    const VertexData& vertices = self.GetRenderData().GetMeshData().vertices;
    dynamic_array<Vector2f> points(vertices.GetVertexCount(), Vector2f::kZero, kMemTempAlloc);
    // Indexed by vertex; a position of (3, 4, 0) is read as (3, 4).
    if (const auto found = vertices.GetChannelData<const Vector2f>(channel))
        for (size_t i = 0; i < points.size(); ++i)
            points[i] = found[i];
    return points;
}

dynamic_array<Vector2f> GetUVs(Sprite& self)
{
    // Must come first, as it may rewrite the coordinates that are copied next.
    self.RefreshRenderData(Sprite::kUploadBuffers);
    dynamic_array<Vector2f> uvs = GetPoints(self, kChannelTexCoord0);
    const SpriteRenderData& data = self.GetRenderData();
    const Texture2D* const texture = data.texture;
    // The copied coordinates are the answer when there is no texture or a script has written its
    // own. Otherwise they are overwritten in the array, computed from the positions; the mesh
    // keeps the ones it draws with.
    if (texture && !data.HasOwnUVs()) // exactly at the edges: those that are drawn are not
        GenerateSpriteUVs({*texture, data, self.GetPivot(), self.GetRect()},
                          data.GetMeshData().vertices.GetChannelData<const Vector3f>(kChannelPosition),
                          {uvs.data(), sizeof(uvs[0])}, uvs.size());
    return uvs;
}

ScriptingArrayPtr GetTriangles(const Sprite& self)
{
    const SharedMeshData& mesh = self.GetRenderData().GetMeshData();
    // The count is of 16-bit indices, not bytes: two triangles give an array of 6.
    return StructArrayToScripting(reinterpret_cast<const uint16_t*>(mesh.indices.data()), mesh.GetIndexCount(),
                                  GetScriptingClassOf<uint16_t>());
}

void OverrideGeometry(Sprite& self, Required<std::span<const Vector2f>, "vertices"> vertices,
                      Required<std::span<const uint16_t>, "triangles"> triangles)
{
    self.OverrideGeometry(vertices.data(), vertices.size(), triangles.data(), triangles.size());
}

// --- Its physics shape ---

void GetPhysicsShape(const Sprite& self, int32_t index, ListResults<Vector2f, "physicsShape"> results,
                     ScriptingExceptionPtr* exception)
{
    const PathList2D& shapes = self.GetPhysicsShapes();
    // With two shapes, index 2 is reported as out of bounds (0-1), and so is -1, which the cast
    // makes too large.
    if (uint32_t(index) < shapes.size())
        results.Fill(shapes[index]);
    else
        *exception =
            CreateIndexOutOfRangeException("Index (%d) is out of bounds (0-%d)", index, int(shapes.size()) - 1);
}

void OverridePhysicsShape(Sprite& self, std::span<const Vector2f> points, int32_t index,
                          ScriptingExceptionPtr* exception)
{
    // Fewer than three points enclose no area, so they are refused and the shape stays as it was.
    if (points.size() >= 3)
        self.SetPhysicsShape(points.data(), points.size(), index);
    else
        *exception =
            CreateArgumentException("Physics Shape at %d has less than 3 vertices (%d).", index, int(points.size()));
}

const CoreInternalCalls s_Calls(
    []
    {
        // The strings have to match the names declared on the script side, character by character.
        BindInternalCall<&CreateSprite>(SPRITE "::CreateSprite_Injected");
        BindInternalCall<&CreateSpriteWithoutTexture>(SPRITE "::CreateSpriteWithoutTextureScripting_Injected");

        BindProperty<&Sprite::GetRect>(SPRITE, "rect");
        // Scripts' pivot is the one in pixels, not the GetPivot that GetUVs hands on.
        BindProperty<&Sprite::GetPivotInPixels>(SPRITE, "pivot");
        BindProperty<&Sprite::GetBorder>(SPRITE, "border");
        BindProperty<&Sprite::GetPixelsToUnits>(SPRITE, "pixelsPerUnit");
        BindProperty<[](const Sprite& self) { return self.GetBounds(); }>(SPRITE, "bounds");
        BindInternalCall<&Sprite::GetInnerUVs>(SPRITE "::GetInnerUVs_Injected");
        BindInternalCall<&Sprite::GetOuterUVs>(SPRITE "::GetOuterUVs_Injected");
        BindInternalCall<&Sprite::GetPadding>(SPRITE "::GetPadding_Injected");

        BindRenderData<&SpriteRenderData::texture>(SPRITE "::get_texture");
        BindRenderData<&SpriteRenderData::alphaTexture>(SPRITE "::get_associatedAlphaSplitTexture");
        BindRenderData<&SpriteRenderData::textureRect>(SPRITE "::GetTextureRect_Injected");
        BindRenderData<&SpriteRenderData::textureRectOffset>(SPRITE "::GetTextureRectOffset_Injected");
        BindRenderData<&SpriteRenderData::downscaleMultiplier>(SPRITE "::get_spriteAtlasTextureScale");
        // These three take settingsRaw apart: 13, binary 1101, means packed, mode 0 and rotation
        // 3, a turn by 180 degrees.
        BindRenderData<&SpriteRenderData::IsPacked>(SPRITE "::GetPacked");
        BindRenderData<&SpriteRenderData::GetPackingMode>(SPRITE "::GetPackingMode");
        BindRenderData<&SpriteRenderData::GetPackingRotation>(SPRITE "::GetPackingRotation");
        BindInternalCall<&GetSecondaryTexture>(SPRITE "::GetSecondaryTexture");
        BindInternalCall<&GetSecondaryTextures>(SPRITE "::GetSecondaryTextures");
        BindInternalCall(SPRITE "::GetSecondaryTextureCount",
                         [](const Sprite& self) { return int32_t(self.GetRenderData().secondaryTextures.size()); });

        BindProperty<[](const Sprite& self) { return GetPoints(self, kChannelPosition); }>(SPRITE, "vertices");
        BindProperty<&GetUVs>(SPRITE, "uv");
        BindProperty<&GetTriangles>(SPRITE, "triangles");
        BindInternalCall<&OverrideGeometry>(SPRITE "::OverrideGeometry");

        BindInternalCall(SPRITE "::GetPhysicsShapeCount",
                         [](const Sprite& self) { return int32_t(self.GetPhysicsShapes().size()); });
        BindInternalCall<&Sprite::GetPhysicsShapePointCount>(SPRITE "::Internal_GetPhysicsShapePointCount");
        BindInternalCall<&GetPhysicsShape>(SPRITE "::GetPhysicsShapeImpl");
        // The number of shapes and the points of each are set by separate calls, the latter one
        // index at a time.
        BindInternalCall<&Sprite::SetPhysicsShapeCount>(SPRITE "::OverridePhysicsShapeCount");
        BindInternalCall<&OverridePhysicsShape>(SPRITE "::OverridePhysicsShape");
    });
} // namespace
