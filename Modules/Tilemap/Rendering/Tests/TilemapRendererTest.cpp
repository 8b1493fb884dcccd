#include "Modules/Tilemap/Rendering/TilemapRenderer.h"

#include "Modules/Tilemap/Tilemap.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Sprites/Sorting/SortingGroupManager.h"
#include "Runtime/Sprites/Tests/SpriteScene.h"

#include <algorithm>

namespace
{
struct TilemapRendererTest : testing::Test, SpriteScene
{
    TilemapRendererTest()
    {
        constexpr Vector2f kOutside(100, 100);
        Show(tree, kOutside).GetGameObject().SetName("tree");
        Show(rock, kOutside).GetGameObject().SetName("rock");
        RunScript("Game.TilemapCalls", "PaintMaps");
        for (TilemapRenderer* renderer : FindAllObjectsInOrder<TilemapRenderer>())
            renderers.push_back(renderer);
    }

    Sprite& tree = AddSprite({.texture = &AddTexture(4, " gg "
                                                        "ggkg"
                                                        "kggg"
                                                        "gggk"
                                                        " gg "
                                                        " rr "
                                                        " rr "
                                                        " rr "),
                              .rect = Rectf(0, 0, 4, 8),
                              .pivot = Vector2f(0.5F, 0.25F),
                              .pixelsToUnits = 14});
    Sprite& rock = AddSprite({.texture = &AddTexture(2, "wkbw"), .rect = Rectf(0, 0, 2, 2), .pixelsToUnits = 8});
    dynamic_array<TilemapRenderer*> renderers;
};

TEST_F(TilemapRendererTest, MapsOfAllKinds)
{
    RenderFrame();
    EXPECT_TRUE(window.Shows("Maps"));
    for (TilemapRenderer* renderer : renderers)
    {
        TilemapRendererSettings settings = renderer->GetSettings();
        settings.mode = kTilemapDrawsTiles;
        renderer->SetSettings(settings);
    }
    RenderFrame();
    EXPECT_TRUE(window.Shows("MapsOfSprites"));
    EXPECT_EQ(log.GetText(), "");
}

/// They look as if each tile were a sprite. Lamps shine on the side that is seen, and know how the picture lies.
TEST_F(TilemapRendererTest, TurnedAndMirroredTilesFaceWhereTheyLook)
{
    Shader& shader = AddShader(GameData::ReadShaderSource(R"(#pragma shader Faces
#pragma pass
#pragma state culling Off zWrite Off zTest Always srcBlend One destBlend One
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_WorldToObject, quarn_MatrixVP;
uniform vec4 quarn_WorldTransformParams;
in vec3 in_POSITION0, in_NORMAL0;
in vec4 in_TANGENT0;
out vec3 normal, up;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    normal = in_NORMAL0 * mat3(quarn_WorldToObject);
    up = cross(normal, mat3(quarn_ObjectToWorld) * in_TANGENT0.xyz) * in_TANGENT0.w * quarn_WorldTransformParams.w;
}
#pragma fragment
in vec3 normal, up;
out vec4 color;
void main() { color = vec4((gl_FrontFacing ? -normal.z : normal.x) + 1.0, up.xy + 1.0, 0) * 0.1; }
)"));
    const Material* const material = Material::CreateMaterial(shader, 0);
    camera->SetBackgroundColor({0, 0, 0, 1});
    for (TilemapRenderer* renderer : renderers)
    {
        renderer->SetMaterial(material->GetInstanceID(), 0);
        auto& map = *renderer->GetGameObject().GetComponent<Tilemap>();
        const auto turn = [&](const int3_storage& cell, const Vector3f& angles, const Vector3f& scale)
        {
            Matrix4x4f matrix;
            matrix.SetTRS(Vector3f::kZero, EulerToQuaternion(angles), scale);
            map.SetTileMatrix(cell, matrix);
        };
        turn({0, 0, 0}, {0.6F, 1, 0}, {1, 1, 1});
        turn({2, 1, 0}, {0, 0, 0}, {-1, 1, 0}); // by a script that gives two numbers
        turn({3, 1, 0}, {0, 0, 0}, {1, -1, 1});
    }
    Transform& mirrored = renderers[1]->GetTransform();
    mirrored.SetLocalScale({-1, 1, 0});
    RenderFrame();
    const Picture flat = window.GetPicture();
    mirrored.SetLocalScale({1, 1, 0});
    mirrored.SetLocalRotation(EulerToQuaternion({0, kPi, 0}));
    RenderFrame();
    const Picture turned = window.GetPicture();
    mirrored.SetLocalScale({-1, 1, 1});
    mirrored.SetLocalRotation(Quaternionf::kIdentity);
    RenderFrame();
    const Picture map = window.GetPicture();
    EXPECT_TRUE(flat.LooksLike(map));
    EXPECT_TRUE(turned.LooksLike(map));
    for (TilemapRenderer* renderer : renderers)
    {
        TilemapRendererSettings settings = renderer->GetSettings();
        settings.mode = kTilemapDrawsTiles;
        renderer->SetSettings(settings);
    }
    RenderFrame();
    EXPECT_TRUE(window.GetPicture().LooksLike(map));
}

TEST_F(TilemapRendererTest, MeasuresHowFarTilesReachOnceScriptsNoLongerSayIt)
{
    RenderFrame();
    TilemapRenderer& renderer = *renderers.back();
    TilemapRendererSettings settings = renderer.GetSettings();
    const Vector3f measured = settings.chunkCullingBounds;
    constexpr Vector3f kSaid(3, 3, 3);
    settings.chunkCullingBounds = kSaid;
    settings.detectChunkCullingBounds = 1;
    renderer.SetSettings(settings);
    RenderFrame();
    EXPECT_EQ(renderer.GetSettings().chunkCullingBounds, kSaid);

    settings.detectChunkCullingBounds = 0;
    renderer.SetSettings(settings);
    RenderFrame();
    EXPECT_EQ(renderer.GetSettings().chunkCullingBounds, measured);
}

TEST_F(TilemapRendererTest, RaisedTilesCoverThoseBelowInAllSortOrders)
{
    TilemapRenderer& renderer = *renderers[0];
    Tilemap& map = *renderer.GetGameObject().GetComponent<Tilemap>();
    const PPtr<Object> treeTile = map.GetTiles().GetAsset(map.GetTiles().Find({0, 0, 0}));
    const PPtr<Object> rockTile = map.GetTiles().GetAsset(map.GetTiles().Find({3, 0, 0}));
    const_cast<Grid*>(map.GetGrid())->SetCellLayout(kIsometricZAsYCells);
    map.ClearAllTiles();
    map.SetTileAsset({1, 1, 0}, treeTile);
    map.SetTileAsset({1, 1, 1}, rockTile);
    RenderFrame();
    const Picture seen = window.GetPicture();
    for (int order = 1; order < 4; ++order)
    {
        TilemapRendererSettings settings = renderer.GetSettings();
        settings.sortOrder = TilemapSortOrder(order);
        renderer.SetSettings(settings);
        RenderFrame();
        EXPECT_EQ(seen.CountDifferences(window.GetPicture()), 0u) << order;
    }
}

/// What lies behind them would else flash through the gaps as the map scrolls.
TEST_F(TilemapRendererTest, TilesOfAnySizeTouchFarFromTheOrigin)
{
    constexpr float kCell = 0.48F;
    constexpr int32_t kFirst = 1000, kCount = 20;
    rock.Initialize({.texture = &AddTexture(1, "w"), .rect = Rectf(0, 0, 1, 1), .pixelsToUnits = 1 / kCell});
    Tilemap& map = *renderers[0]->GetGameObject().GetComponent<Tilemap>();
    const PPtr<Object> rockTile = map.GetTiles().GetAsset(map.GetTiles().Find({3, 0, 0}));
    auto& grid = *const_cast<Grid*>(map.GetGrid());
    grid.SetCellLayout(kRectangleCells);
    grid.SetCellSize({kCell, kCell, 0});
    map.GetTransform().SetPosition(Vector3f::kZero);
    for (int32_t i = 0; i < kCount; ++i)
        map.SetTileAsset({kFirst + i, 0, 0}, rockTile);

    camera->SetOrthographicSize(0.001F); // a gap is some pixels wide
    for (int32_t i = 1; i < kCount; ++i)
    {
        camera->GetTransform().SetPosition({float(kFirst + i) * kCell, kCell / 2, -5});
        RenderFrame();
        const Picture seen = window.GetPicture();
        EXPECT_EQ(std::ranges::count(seen.rows, 255), seen.rows.size()) << i;
    }
}

/// They don't lie in the order of their textures.
TEST_F(TilemapRendererTest, TilesOfASortingGroupLieInTheOrderOfTheirMap)
{
    TilemapRenderer& renderer = *renderers[0];
    Tilemap& map = *renderer.GetGameObject().GetComponent<Tilemap>();
    const_cast<Grid*>(map.GetGrid())->SetCellSize({0.1F, 0.1F, 1});
    map.SetOrigin({2, 0, 0});
    map.SetSize({2, 1, 1});
    map.ResizeBounds(); // a tree and a rock
    AddComponentByName(renderer.GetGameObject(), "SortingGroup");
    GetSortingGroupManager().Update();
    Picture seen[2];
    for (const TilemapSortOrder order : {kTilesFromBottomLeft, kTilesFromBottomRight})
    {
        TilemapRendererSettings settings = renderer.GetSettings();
        settings.mode = kTilemapDrawsTiles;
        settings.sortOrder = order;
        renderer.SetSettings(settings);
        RenderFrame();
        seen[order] = window.GetPicture();
    }
    EXPECT_GT(seen[0].CountDifferences(seen[1]), 0u);
}

/// For all other tiles, shaders read the material's own textures.
TEST_F(TilemapRendererTest, FurtherTexturesAreForTheirOwnTiles)
{
    const int32_t material = MakeGlowMaterial().GetInstanceID();
    const dynamic_array<SecondarySpriteTexture> glow = {{"_Glow", &AddTexture(1, "r")}};
    const auto initialize = [](Sprite& sprite, const dynamic_array<SecondarySpriteTexture>* further)
    {
        sprite.Initialize({.texture = sprite.GetRenderData().texture,
                           .rect = Rectf(0, 0, 2, 2),
                           .pixelsToUnits = 8,
                           .secondaryTextures = further});
    };
    initialize(tree, nullptr);
    initialize(rock, &glow);
    for (size_t i = 0; i < renderers.size(); i += 2) // every other map has trees alone
    {
        Tilemap& map = *renderers[i]->GetGameObject().GetComponent<Tilemap>();
        const auto getTile = [&](int x) { return map.GetTiles().GetAsset(map.GetTiles().Find({x, 0, 0})); };
        map.SwapTileAsset(getTile(3), getTile(0));
    }
    Picture seen[2];
    for (const TilemapRendererMode mode : {kTilemapDrawsChunks, kTilemapDrawsTiles})
    {
        for (TilemapRenderer* renderer : renderers)
        {
            TilemapRendererSettings settings = renderer->GetSettings();
            settings.mode = mode;
            renderer->SetSettings(settings);
            renderer->SetMaterial(material, 0);
            renderer->AwakeFromLoad(kAwakeDefault);
        }
        RenderFrame();
        seen[mode] = window.GetPicture();
    }
    EXPECT_TRUE(seen[kTilemapDrawsChunks].LooksLike(seen[kTilemapDrawsTiles]));
}

/// The maps show the same as after they were switched off and on again.
TEST_F(TilemapRendererTest, DestroyedSpritesAndTexturesAreGoneAtOnce)
{
    const auto lookAnew = [&]
    {
        for (const bool isEnabled : {false, true})
            for (TilemapRenderer* renderer : renderers)
                renderer->SetEnabled(isEnabled);
        RenderFrame();
        return window.GetPicture();
    };
    Picture before = lookAnew();
    for (Object* const victim : {static_cast<Object*>(&rock), static_cast<Object*>(tree.GetRenderData().texture)})
    {
        DestroyObjectHighLevel(victim);
        RenderFrame();
        const Picture seen = window.GetPicture();
        EXPECT_GT(seen.CountDifferences(std::exchange(before, seen)), 0u);
        EXPECT_EQ(seen.CountDifferences(lookAnew()), 0u);
    }
}

/// The destructors of maps run on another thread, and assert that the main thread has forgotten them.
TEST_F(TilemapRendererTest, MapsMayGoInTheFrameThatChangesThem)
{
    for (TilemapRenderer* renderer : renderers)
    {
        renderer->GetGameObject().GetComponent<Tilemap>()->ClearAllTiles();
        DestroyObjectHighLevel(&renderer->GetGameObject());
    }
    RenderFrame();
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(TilemapRendererTest, UnloadedAndReplacedAssetsAreSeen)
{
    SpriteDescription coin = {.texture = GetStoredTexture(folder), .rect = {0, 0, 2, 2}, .pixelsToUnits = 8};
    rock.Initialize(coin);
    RenderFrame();
    const Picture seen = window.GetPicture();
    UnloadAsset(GetStoredTexture(folder));
    RenderFrame();
    EXPECT_EQ(seen.CountDifferences(window.GetPicture()), 0u);

    coin.pixelsToUnits = 16;
    rock.Initialize(coin);
    for (TilemapRenderer* renderer : renderers)
        renderer->AwakeFromLoad(kAwakeDefault); // as after a patch
    RenderFrame();
    EXPECT_GT(seen.CountDifferences(window.GetPicture()), 0u);
}

/// A map of 10,000 chunks, of which the camera sees a few.
TEST_F(TilemapRendererTest, OnlyWhatIsSeenIsBuilt)
{
    TilemapRenderer& renderer = *renderers.back(); // of rectangles
    Tilemap& map = *renderer.GetGameObject().GetComponent<Tilemap>();
    const PPtr<Object> tile = map.GetTiles().GetAsset(map.GetTiles().Find({1, 1, 0}));
    map.BoxFill({100, 100, 0}, tile, 100, 100, 299, 299);
    Transform& camera = FindAllObjects<Camera>()[0]->GetTransform();
    double time = 0;
    const auto renderFrames = [&](int count)
    {
        for (int i = 0; i < count; ++i)
        {
            GetTimeManager().Update(time += 0.02);
            RenderFrame();
        }
    };
    renderFrames(1);
    const OffscreenDevice::Pixel background = window.GetPixel(0, 0);
    EXPECT_EQ(renderer.GetBuiltChunkCount(), 4u);
    const Vector3f place = map.CellToWorld({200, 200, 0});
    camera.SetPosition({place.x, place.y, -5});
    renderFrames(1);
    const size_t seen = renderer.GetBuiltChunkCount() - 4;
    EXPECT_GE(seen, 8u * 6);
    EXPECT_LE(seen, 10u * 8);
    EXPECT_NE(window.GetPixel(106, 66), background);
    map.BoxFill({200, 200, 0}, {}, 100, 100, 299, 299);
    renderFrames(1);
    EXPECT_EQ(window.GetPixel(106, 66), background);
    EXPECT_EQ(renderer.GetBuiltChunkCount(), 4u);

    map.BoxFill({100, 100, 0}, tile, 100, 100, 299, 299);
    renderFrames(1);
    camera.SetPosition({0, 0, -5});
    renderFrames(16);
    EXPECT_EQ(renderer.GetBuiltChunkCount(), 4u + seen);
    renderFrames(1);
    EXPECT_EQ(renderer.GetBuiltChunkCount(), 16u);
}
} // namespace
