#include "GameData/Sprite.h"

#include "GameData/EngineValues.h"
#include "GameData/Mesh.h"

namespace GameData
{

static Field SecondaryTextures()
{
    return Sequence(
        "secondaryTextures", "vector",
        Struct("data", "SecondarySpriteTexture", {Reference("texture", "Texture2D", {}), String("name", "")}), {});
}

static Field RenderData(const SpriteDescription& sprite)
{
    const auto [x, y, width, height] = sprite.rect;
    const std::array<float, 2> pivot = {width * sprite.pivot[0], height * sprite.pivot[1]};
    ByteWriter indices, vertices;
    for (uint16_t index : {0, 1, 2, 2, 1, 3})
        indices.U16(index);
    const auto add = [&](float value) { vertices.U32(std::bit_cast<uint32_t>(value)); };
    for (int corner = 0; corner < 4; ++corner)
    {
        add(((corner & 1 ? width : 0) - pivot[0]) / sprite.pixelsToUnits);
        add(((corner & 2 ? 0 : height) - pivot[1]) / sprite.pixelsToUnits);
        add(0);
    }
    for (int i = 0; i < 8; ++i)
        add(0); // texture coordinates, which the engine makes

    const auto hidden = [](Field field)
    {
        field.metaFlags |= 1;
        return field;
    };
    const Field bounds = Bounds("localAABB", {0, 0, 0}, {0, 0, 0});
    return Struct("m_RD", "SpriteRenderData",
                  {Reference("texture", "Texture2D", sprite.texture), Reference("alphaTexture", "Texture2D", {}),
                   SecondaryTextures(),
                   hidden(Sequence("m_SubMeshes", "vector", StoredSubMesh(0, 0, 0, 0, bounds),
                                   {StoredSubMesh(0, 6, 0, 4, bounds)})),
                   hidden(Bytes("m_IndexBuffer", indices.Bytes())),
                   hidden(StoredVertices(4, {{0, 0, 0, 3}, {}, {}, {}, {1, 0, 0, 2}}, vertices.Bytes())),
                   hidden(Sequence("m_Bindpose", "vector", Matrix4x4("data", {}), {})),
                   Rect("textureRect", sprite.rect), Vector2("textureRectOffset", {0, 0}),
                   Vector2("atlasRectOffset", {-1, -1}), UInt("settingsRaw", 0),
                   Vector4("uvTransform", {sprite.pixelsToUnits, x + pivot[0], sprite.pixelsToUnits, y + pivot[1]}),
                   Float("downscaleMultiplier", 1)})
        .Version(3)
        .Align();
}

static Field SpriteKey(std::string name, const Hash128& key)
{
    return Struct(std::move(name), "pair", {Guid("first", key), SInt64("second", 21300000)});
}

StoredObject Sprite(const SpriteDescription& sprite)
{
    const auto describePoint = [](const std::array<float, 2>& point) { return Vector2("data", point); };
    const auto describeShape = [&](const std::vector<std::array<float, 2>>& shape)
    { return Vector("data", shape, describePoint); };
    const Field noBone =
        Struct("data", "SpriteBone",
               {String("name", ""), String("guid", ""), Vector3("position", {}), Quaternion("rotation", {}),
                Float("length", 0), Int("parentId", 0), Struct("color", "ColorRGBA", {UInt("rgba", 0, 1)}).Version(2)});
    return {.classID = 213,
            .className = "Sprite",
            .fields = {String("m_Name", sprite.name, 0x80001), Rect("m_Rect", sprite.rect),
                       Vector2("m_Offset",
                               {(sprite.pivot[0] - 0.5F) * sprite.rect[2], (sprite.pivot[1] - 0.5F) * sprite.rect[3]}),
                       Vector4("m_Border", sprite.border), Float("m_PixelsToUnits", sprite.pixelsToUnits),
                       Vector2("m_Pivot", sprite.pivot), UInt("m_Extrude", 0), Bool("m_IsPolygon", false).Align(),
                       SpriteKey("m_RenderDataKey", sprite.renderDataKey), Strings("m_AtlasTags", sprite.atlasTags),
                       Reference("m_SpriteAtlas", "SpriteAtlas", sprite.atlas).Align(), RenderData(sprite),
                       Vector("m_PhysicsShape", sprite.physicsShapes, describeShape),
                       Sequence("m_Bones", "vector", noBone, {})}};
}

StoredObject SpriteAtlas(std::string name, std::string tag, const std::vector<PackedSprite>& sprites)
{
    std::vector<ObjectRef> references;
    std::vector<std::string> names;
    std::vector<std::pair<Hash128, PackedSprite>> records;
    for (const PackedSprite& sprite : sprites)
    {
        references.push_back(sprite.sprite);
        names.push_back(sprite.name);
        records.emplace_back(sprite.renderDataKey, sprite);
    }
    const auto describe = [](const PackedSprite& sprite)
    {
        constexpr uint32_t kPacked = 1;
        return Struct("second", "SpriteAtlasData",
                      {Reference("texture", "Texture2D", sprite.texture), Reference("alphaTexture", "Texture2D", {}),
                       Rect("textureRect", sprite.textureRect), Vector2("textureRectOffset", {0, 0}),
                       Vector2("atlasRectOffset", {0, 0}), Vector4("uvTransform", sprite.uvTransform),
                       Float("downscaleMultiplier", 1), UInt("settingsRaw", kPacked), SecondaryTextures()});
    };
    return {.classID = 687078895,
            .className = "SpriteAtlas",
            .fields = {
                String("m_Name", std::move(name), 0x80001), References("m_PackedSprites", "Sprite", references),
                Strings("m_PackedSpriteNamesToIndex", names),
                Map(
                    "m_RenderDataMap", records, [](const Hash128& key) { return SpriteKey("first", key); }, describe),
                String("m_Tag", std::move(tag)), Bool("m_IsVariant", false).Align()}};
}

} // namespace GameData
