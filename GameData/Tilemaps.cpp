/*
 * Lists the fields of a grid, a tilemap and a tilemap's renderer, with the values of new objects.
 * Small helpers make the shapes that recur: cells of three integers, maps keyed by cells, and
 * lists of counted values. The maps and lists are empty, and the fields handed to them serve as
 * patterns for their elements. TypeTree derives a layout from the order, types, names and flags of
 * fields, so changing any of these changes the layout.
 */
#include "GameData/Tilemaps.h"

#include "GameData/EngineValues.h"
#include "GameData/SceneComponents.h"

namespace GameData
{

namespace
{
// Meta flags, to be joined with |. kMap is kSetting with the lowest bit added. TypeTree::Add hands
// a field's flags on to all fields inside it.
constexpr uint32_t kMap = 0x800001, kSetting = 0x800000, kVector = 0x200000;

Field Cell(std::string name, std::array<int32_t, 3> value, uint32_t metaFlags = 0)
{
    return Struct(std::move(name), "int3_storage", {Int("x", value[0]), Int("y", value[1]), Int("z", value[2])},
                  metaFlags | kVector);
}

// Makes an empty map from cells to values. The name that the value comes with is replaced, so
// callers may pass any.
Field CellMap(std::string name, Field value)
{
    value.name = "second";
    Field pair = Struct("data", "pair", {Cell("first", {}), std::move(value)});
    Field map = Sequence(std::move(name), "map", std::move(pair), {}, kMap);
    // An aligned child would get 0x4000 in its type tree node, and the nodes above it 0x8000.
    map.children[0].aligned = false;
    return map;
}

// Makes an empty list whose elements pair a value with a count of its uses. As in CellMap, the
// value's own name is replaced.
Field SharedValues(std::string name, Field value)
{
    value.name = "m_Data";
    return Sequence(std::move(name), "vector",
                    Struct("data", "TilemapRefCountedData", {UInt("m_RefCount", 0, 0x10), std::move(value)}), {}, kMap);
}

// The ones lie at 0, 5, 10 and 15, so it reads the same by rows and by columns.
const std::array<float, 16> kIdentity = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
} // namespace

StoredObject Grid()
{
    return {.classID = 156049354,
            .className = "Grid",
            .fields = {Vector3("m_CellSize", {1, 1, 1}, kSetting | kVector),
                       Vector3("m_CellGap", {0, 0, 0}, kSetting | kVector), Int("m_CellLayout", 0, kSetting),
                       Int("m_CellSwizzle", 0, kSetting)}};
}

StoredObject Tilemap()
{
    // A tile holds numbers instead of the things themselves. The three 16-bit indices and
    // dummyAlignment fill 8 bytes, so m_AllTileFlags starts at byte 16, a multiple of 4.
    const Field tile = Struct("", "Tile",
                              {UInt("m_TileIndex", 0), UInt("m_TileSpriteIndex", 0), UInt16("m_TileMatrixIndex", 0),
                               UInt16("m_TileColorIndex", 0), UInt16("m_TileObjectToInstantiateIndex", 0),
                               UInt16("dummyAlignment", 0), UInt("m_AllTileFlags", 0)})
                           .Version(2);
    const Field animation = Struct("", "TileAnimationData",
                                   {References("m_AnimatedSprites", "Sprite", {}), Float("m_AnimationSpeed", 0),
                                    Float("m_AnimationTimeOffset", 0), UInt("m_Flags", 0).Align()})
                                .Version(2);
    Field orientation = Matrix4x4("m_TileOrientationMatrix", kIdentity);
    // The matrix is made without flags, so they are set here, replacing any it had.
    orientation.metaFlags = kSetting;
    // A size of 0 by 0 by 1 covers no cells, in keeping with the empty m_Tiles.
    return {.classID = 1839735485,
            .className = "Tilemap",
            .fields = {CellMap("m_Tiles", tile), CellMap("m_AnimatedTiles", animation),
                       SharedValues("m_TileAssetArray", Reference("", "Object", {})),
                       SharedValues("m_TileSpriteArray", Reference("", "Sprite", {})),
                       SharedValues("m_TileMatrixArray", Matrix4x4("", kIdentity)),
                       SharedValues("m_TileColorArray", Color("", {})),
                       SharedValues("m_TileObjectToInstantiateArray", Reference("", "GameObject", {})),
                       Float("m_AnimationFrameRate", 1, kSetting), Color("m_Color", {1, 1, 1, 1}),
                       Cell("m_Origin", {0, 0, 0}, kSetting), Cell("m_Size", {0, 0, 1}, kSetting),
                       Vector3("m_TileAnchor", {0.5F, 0.5F, 0}, kSetting | kVector),
                       Int("m_TileOrientation", 0, kSetting).Align(), orientation}};
}

StoredObject TilemapRenderer(ObjectRef material)
{
    StoredObject renderer = {
        .classID = 483693784, .className = "TilemapRenderer", .fields = RendererFields({material})};
    // These four are among the fields from RendererFields. They are changed by name, which leaves
    // their order alone.
    for (const char* name : {"m_CastShadows", "m_ReceiveShadows", "m_LightProbeUsage", "m_ReflectionProbeUsage"})
        renderer[name] = 0;
    const std::vector<Field> own = {Cell("m_ChunkSize", {32, 32, 32}, kSetting),
                                    Vector3("m_ChunkCullingBounds", {0, 0, 0}, kSetting | kVector),
                                    UInt("m_MaxChunkCount", 16, kSetting),
                                    UInt("m_MaxFrameAge", 16, kSetting),
                                    Int("m_SortOrder", 0, kSetting),
                                    Int("m_Mode", 0, kSetting),
                                    Int("m_DetectChunkCullingBounds", 0, kSetting),
                                    Int("m_MaskInteraction", 0, kSetting).Align()};
    // The renderer's own fields must follow the shared ones, as their order is part of the layout.
    renderer.fields.insert(renderer.fields.end(), own.begin(), own.end());
    return renderer;
}

} // namespace GameData
