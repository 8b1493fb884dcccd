/*
 * Checks sprites from end to end: how they are stored, how old or damaged data is read, how a
 * rectangle of a texture becomes vertices, and who may still see a mesh while it changes. Most
 * tests make objects through the fixture, change them and read the mesh back as plain vectors of
 * positions, texture coordinates and indices. Texture coordinates are refreshed on demand, so
 * their helper must do that before it reads them. Messages are caught by the fixture and compared
 * as text. Listeners write into one shared string, which has to be emptied between rounds.
 */
#include "GameData/Sprite.h"
#include "GameData/EngineValues.h"
#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "Modules/SpriteMask/SpriteMask.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Sprites/Sorting/SortingGroup.h"
#include "Runtime/Sprites/SpriteAtlas.h"
#include "Runtime/Sprites/SpriteDataAccess.h"
#include "Runtime/Sprites/SpriteRenderer.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <cstring>
#include <functional>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{
struct SpriteTest : testing::Test, GameObjectSystem
{
    // Tests don't free what they create; it all goes here, while the log member still exists, as
    // members are destroyed after this body.
    ~SpriteTest() override { DestroyAllObjects(); }

    // Drops z. The vertices keep the order of the mesh, which the tests rely on when they compare
    // them with ElementsAre.
    static std::vector<Vector2f> GetPositions(const Sprite& sprite)
    {
        const VertexData& vertices = sprite.GetRenderData().GetMeshData().vertices;
        const auto positions = vertices.GetChannelData<const Vector3f>(kChannelPosition);
        std::vector<Vector2f> result;
        for (uint32_t i = 0; i < vertices.GetVertexCount(); ++i)
            result.push_back({positions[i].x, positions[i].y});
        return result;
    }
    // Takes a sprite that isn't const, because the coordinates may be out of date after
    // SetRenderDataDirty or new geometry and are brought up to date first.
    static std::vector<Vector2f> GetUVs(Sprite& sprite)
    {
        EXPECT_TRUE(sprite.RefreshRenderData());
        const VertexData& vertices = sprite.GetRenderData().GetMeshData().vertices;
        const auto uvs = vertices.GetChannelData<const Vector2f>(kChannelTexCoord0);
        std::vector<Vector2f> result;
        // Rounds to steps of 1/1024, so that small insets vanish: 0.5002 * 1024 is 512.2, which
        // becomes 512 and so 0.5.
        const auto round = [](float value) { return std::round(value * 1024) / 1024; }; // they stay off the edges
        for (uint32_t i = 0; i < vertices.GetVertexCount(); ++i)
            result.emplace_back(round(uvs[i].x), round(uvs[i].y));
        return result;
    }
    static std::vector<uint32_t> GetIndices(const Sprite& sprite)
    {
        const MeshIndices indices = sprite.GetRenderData().GetMeshData().GetIndices();
        std::vector<uint32_t> result;
        for (size_t i = 0; i < indices.GetCount(); ++i)
            result.push_back(indices[i]);
        return result;
    }
    static Texture2D& AddTexture(int width, int height)
    {
        Texture2D& texture = *Texture2D::Create();
        texture.InitTexture(width, height, kTextureFormatRGBA32);
        return texture;
    }

    // Collects what is logged during a test, so that both the exact messages and their absence can
    // be checked.
    CapturedLog log;
};

TEST_F(SpriteTest, IsStoredAsFilesHaveIt)
{
    // Goes both ways: the layouts must agree first, then the object reads the stored bytes and
    // must write the very same ones. A field that is read but not kept shows up in the last
    // comparison.
    const auto check = []<class T>(T& object, GameData::StoredObject stored)
    {
        EXPECT_EQ(DescribeLayout(object), DescribeLayout(stored));
        ReadStored(object, stored);
        EXPECT_EQ(WriteStored(object), StoredBytes(stored));
    };
    // Differing numbers in each field reveal swapped members. The second physics shape is empty
    // and has to survive the round trip as well.
    check(*MakeObject<Sprite>(), GameData::Sprite({.name = "Moon",
                                                   .rect = {8, 16, 32, 64},
                                                   .pivot = {0, 1},
                                                   .border = {1, 2, 3, 4},
                                                   .physicsShapes = {{{0, 0}, {1, 0}, {0, 1}}, {}},
                                                   .renderDataKey = {1, 2, 3, 4},
                                                   .atlasTags = {"sky", "night"}}));
    check(*MakeObject<SpriteAtlas>(), GameData::SpriteAtlas("Sky", "sky", {{.name = "Moon"}}));
    GameData::StoredObject group = GameData::SortingGroup();
    FillWithDistinctValues(group);
    check(*MakeObject<SortingGroup>(), GameData::AsBehaviour(group));

    const auto checkRenderer = [&]<class T>(T& renderer, GameData::StoredObject stored)
    {
        const std::vector<GameData::Field> common = GameData::RendererFields({});
        FillWithDistinctValues(stored);
        // Comes after the filling, as it puts the common renderer fields back over the first ones.
        // The order of fields matters here: the common ones must lead, and there must be at least
        // as many fields as are copied.
        std::ranges::copy(common, stored.fields.begin());
        check(renderer, GameData::AsComponent(stored));
    };
    checkRenderer(*MakeObject<SpriteRenderer>(), GameData::SpriteRenderer());
    checkRenderer(*MakeObject<SpriteMask>(), GameData::SpriteMask());
}

TEST_F(SpriteTest, FromOldFilesAndDamagedOnes)
{
    const GameData::StoredObject present = GameData::Sprite({.name = "Old", .rect = {0, 0, 100, 100}});

    // Vertices one by one, before there were channels.
    GameData::StoredObject first = present;
    // Turns the current layout into the old one in place: the version goes down, the newer fields
    // go, and separate lists of vertices and indices are added.
    GameData::Field& data = first["m_RD"];
    data.version = 1;
    std::erase_if(data.children,
                  [](const GameData::Field& field)
                  {
                      return field.name == "m_SubMeshes" || field.name == "m_IndexBuffer" ||
                             field.name == "m_VertexData" || field.name == "m_Bindpose";
                  });
    const auto vertex = [](std::array<float, 3> position)
    {
        return GameData::Struct("data", "SpriteVertex",
                                {GameData::Vector3("pos", position), GameData::Vector2("uv", {0.5F, 0.5F})});
    };
    const std::vector<std::array<float, 3>> corners = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    data.children.push_back(GameData::Vector("vertices", corners, vertex));
    data.children.push_back(GameData::Vector("indices", std::vector<uint16_t>{0, 2, 1},
                                             [](uint16_t index) { return GameData::UInt16("data", index); }));
    Sprite& old = *MakeObject<Sprite>();
    // The fields no longer match the current layout, so the data is read along with its type tree.
    // Three vertices and the indices 0, 2, 1 must become one mesh with a single submesh of three
    // indices.
    ReadStoredWithTypeTree(old, first);
    EXPECT_THAT(GetPositions(old), ElementsAre(Vector2f(0, 0), Vector2f(1, 0), Vector2f(0, 1)));
    EXPECT_THAT(GetIndices(old), ElementsAre(0, 2, 1));
    ASSERT_EQ(old.GetRenderData().GetMeshData().subMeshes.size(), 1);
    EXPECT_EQ(old.GetRenderData().GetMeshData().subMeshes[0].indexCount, 3);

    GameData::StoredObject leadingNowhere = present;
    // The length is given because the bytes contain zeros, at which a plain literal would end.
    leadingNowhere["m_RD"]["m_IndexBuffer"] = std::string("\0\0\1\0\4\0", 6);
    Sprite& damaged = *MakeObject<Sprite>();
    ReadStored(damaged, leadingNowhere);
    // Damaged triangles are dropped as a whole, and the message names the sprite.
    EXPECT_THAT(GetIndices(damaged), ElementsAre());
    EXPECT_THAT(log.GetText(), testing::HasSubstr("The stored triangles of sprite 'Old' are damaged"));

    GameData::StoredObject bare = present; // positions alone
    GameData::Field& vertices = bare["m_RD"]["m_VertexData"];
    // Without a stream and a dimension the channel counts as absent. The data shrinks to match: 48
    // bytes are four positions of three floats with 4 bytes each.
    for (const char* const number : {"stream", "dimension"})
        vertices["m_Channels"][4][number] = 0;
    vertices["m_DataSize"] = std::string(48, '\0');
    Sprite& completed = *MakeObject<Sprite>();
    ReadStored(completed, bare);
    // Reading has to add the missing channel, since texture coordinates are written into it later.
    EXPECT_TRUE(completed.GetRenderData().GetMeshData().vertices.HasChannel(kChannelTexCoord0));
}

TEST_F(SpriteTest, IsCutOutOfATexture)
{
    Sprite& sprite = *CreateEngineObject<Sprite>();
    sprite.Initialize({.texture = &AddTexture(200, 100), .rect = Rectf(100, 0, 100, 50), .pivot = Vector2f(0, 0)});
    // From the middle of the rectangle to the pivot, in pixels: (0 - 0.5) * 100 is -50 and (0 -
    // 0.5) * 50 is -25.
    EXPECT_EQ(sprite.GetOffset(), Vector2f(-50, -25));
    // The upper row comes first, from left to right. 100 pixels make one unit here, so the
    // rectangle is 1 by 0.5 units.
    EXPECT_THAT(GetPositions(sprite),
                ElementsAre(Vector2f(0, 0.5F), Vector2f(1, 0.5F), Vector2f(0, 0), Vector2f(1, 0)));
    EXPECT_THAT(GetIndices(sprite), ElementsAre(0, 1, 2, 2, 1, 3));
    const std::vector<Vector2f> uvs = GetUVs(sprite);
    // The rectangle covers x from 100 to 200 of 200 pixels, so 0.5 to 1, and y from 0 to 50 of
    // 100, so 0 to 0.5.
    EXPECT_THAT(uvs, ElementsAre(Vector2f(0.5F, 0.5F), Vector2f(1, 0.5F), Vector2f(0.5F, 0), Vector2f(1, 0)));
    EXPECT_TRUE(CompareApproximately(sprite.GetOuterUVs(), Vector4f(0.5F, 0, 1, 0.5F), 0.0003F));

    // Mirrored in an atlas
    SpriteRenderData& data = sprite.GetRenderDataForWriting();
    // Writes the packed settings directly, so the sprite has to be told that its texture
    // coordinates are stale. Positions stay; left and right corners trade their coordinates.
    data.settingsRaw = kSpriteFlippedHorizontally << 2;
    sprite.SetRenderDataDirty();
    EXPECT_THAT(GetUVs(sprite), ElementsAre(uvs[1], uvs[0], uvs[3], uvs[2]));

    EXPECT_EQ(sprite.GetBounds(), AABB({0.5F, 0.25F, 0}, {0.5F, 0.25F, 0.1F}));
    // Flips turn the box around the pivot, not around its own middle: x from 0 to 1 becomes -1 to
    // 0, with its center at -0.5.
    EXPECT_EQ(sprite.GetBounds(true, false).GetCenter(), Vector3f(-0.5F, 0.25F, 0));
    // With the third flag the box is centered on the pivot and twice as large, so that it holds
    // the sprite and its mirror images.
    EXPECT_EQ(sprite.GetBounds(true, true, true), AABB({0, 0, 0}, {1, 0.5F, 0.1F}));
}

TEST_F(SpriteTest, ChangesLeaveWhatOthersDraw)
{
    Sprite& sprite = *CreateEngineObject<Sprite>();
    sprite.Initialize({.texture = &AddTexture(64, 64), .rect = Rectf(0, 0, 64, 64), .pixelsToUnits = 64});
    const SharedObjectRef<SharedMeshData> held(sprite.GetRenderData().AcquireSharedMeshData());
    // Acquiring has added a reference and the SharedObjectRef adds its own, so one of the two is
    // given back.
    held->Release();
    // Copied before the coordinates are refreshed, so that the comparison below covers the refresh
    // as well as the new geometry.
    const std::string bytes(reinterpret_cast<const char*>(held->vertices.GetData()), held->vertices.GetDataSize());

    const Vector2f triangle[] = {{0, 0}, {64, 0}, {32, 64}};
    const uint16_t indices[] = {0, 2, 1};
    GetUVs(sprite);
    EXPECT_TRUE(sprite.OverrideGeometry(triangle, 3, indices, 3));
    // Geometry is given in pixels from the corner of the rectangle. The pivot is in the middle, so
    // x = 64 becomes (64 - 32) / 64 = 0.5.
    EXPECT_THAT(GetPositions(sprite), ElementsAre(Vector2f(-0.5F, -0.5F), Vector2f(0.5F, -0.5F), Vector2f(0, 0.5F)));
    EXPECT_THAT(GetUVs(sprite), ElementsAre(Vector2f(0, 0), Vector2f(1, 0), Vector2f(0.5F, 1)));
    EXPECT_EQ(memcmp(bytes.data(), held->vertices.GetData(), bytes.size()), 0);
    EXPECT_EQ(held->vertices.GetVertexCount(), 4);

    // Index 3 is one too far for three vertices. The call before it fails for another reason: 2
    // indices don't make whole triangles.
    const uint16_t outside[] = {0, 3, 1};
    EXPECT_FALSE(sprite.OverrideGeometry(triangle, 3, indices, 2));
    EXPECT_FALSE(sprite.OverrideGeometry(triangle, 3, outside, 3));
    EXPECT_EQ(log.GetText(),
              "Invalid triangle index count. The number of supplied triangle indices must be a multiple of 3.\n"
              "Invalid triangle index array. Some indices are referencing out of bounds vertices. IndexCount: 3, "
              "VertexCount: 3.\n");
}

TEST_F(SpriteTest, ScriptsKeepTheAddressOfVerticesWhenTheTextureChanges)
{
    Sprite& sprite = *CreateEngineObject<Sprite>();
    sprite.Initialize({.texture = &AddTexture(64, 64), .rect = Rectf(0, 0, 64, 64)});
    const SpriteDataBufferInfo positions = GetSpriteChannelInfo(sprite, kChannelPosition);
    // A second reference stands in for a reader on another thread. With it, any change that needs
    // a mesh of its own would show as a new address or a lost reference.
    SharedObjectRef<const SharedMeshData> drawn(&sprite.GetRenderData().GetMeshData()); // by a render thread
    sprite.SetRenderDataDirty();
    GetSpriteChannelInfo(sprite, kChannelTexCoord0);
    WriteStored(sprite); // for a clone
    EXPECT_EQ(drawn->vertices.GetData(), positions.buffer);
    // The sprite must still use the same mesh: neither the refresh nor the writing may have
    // replaced it.
    EXPECT_FALSE(drawn->IsOnlyReference());

    // Another vertex count needs other memory, so the sprite moves on to a new mesh and leaves
    // this one to its last holder.
    SetSpriteVertexCount(sprite, 3);
    EXPECT_TRUE(drawn->IsOnlyReference());
}

// Notes its name for each change and may then run one action, with which tests disturb a
// notification while it is under way.
struct Listener : SpriteListener
{
    void OnSpriteDestroyed() override { heard += "gone "; }
    void OnSpriteChanged() override
    {
        heard += name;
        if (onChanged)
            std::exchange(onChanged, nullptr)();
    }
    const char* name;
    std::function<void()> onChanged;
    static inline std::string heard;

    explicit Listener(const char* inName) : name(inName) {}
    ~Listener() { LeaveSprite(); }
};

TEST_F(SpriteTest, TellsListenersWhateverTheyDo)
{
    Sprite* sprite = CreateEngineObject<Sprite>();
    Sprite* other = CreateEngineObject<Sprite>();
    Listener::heard.clear();
    Listener a("a "), b("b "), c("c ");
    for (Listener* listener : {&a, &b, &c})
        sprite->AddListener(*listener);
    // A listener belongs to one sprite at a time, so b leaves the first one before its turn and
    // isn't heard.
    a.onChanged = [&] { other->AddListener(b); };
    sprite->NotifyListeners();
    EXPECT_EQ(std::exchange(Listener::heard, ""), "a c ");
    a.onChanged = [&] { sprite->NotifyListeners(); };
    sprite->NotifyListeners();
    // The inner round starts again at a, whose action is used up by now. Between the two rounds, c
    // is told once.
    EXPECT_EQ(std::exchange(Listener::heard, ""), "a a c ");
    a.onChanged = [&] { DestroyObjectImmediate(sprite); };
    sprite->NotifyListeners();
    // Destroying the sprite tells a and c that it is gone and ends the round, so c hears of no
    // change. By now b belongs to the other sprite.
    EXPECT_EQ(std::exchange(Listener::heard, ""), "a gone gone ");
}

TEST_F(SpriteTest, FollowsWhatThePixelsShow)
{
    // A diamond, whose corners are 20 pixels from the middle of the sprite.
    Texture2D& texture = AddTexture(64, 100);
    dynamic_array<ColorRGBA32> pixels(64 * 100, ColorRGBA32(255, 255, 255, 0));
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x)
            pixels[size_t(y + 30) * 64 + x].a = std::abs(x - 32) + std::abs(y - 32) < 20 ? 255 : 0;
    texture.SetAllPixels32(0, pixels.data(), pixels.size());
    const SpriteDescription description = {.texture = &texture,
                                           .rect = Rectf(0, 30, 64, 64),
                                           .pixelsToUnits = 10,
                                           .hasTightMesh = true,
                                           .generatesPhysicsShape = true};
    Sprite& sprite = *CreateEngineObject<Sprite>();
    sprite.Initialize(description);
    // Mesh and physics shape must both go around the diamond. At 10 pixels per unit its corners
    // are 2 units from the middle, so no point may cut into it or stray more than half a unit.
    for (const std::vector<Vector2f>& points :
         {GetPositions(sprite), std::vector(sprite.GetPhysicsShapes()[0].begin(), sprite.GetPhysicsShapes()[0].end())})
    {
        EXPECT_GE(points.size(), 4);
        for (const Vector2f& point : points)
        {
            const float distance = std::abs(point.x) + std::abs(point.y);
            EXPECT_GE(distance, 2);
            EXPECT_LE(distance, 2.5F);
        }
    }
    // The leftmost opaque pixel has x = 13, as 32 - 13 = 19 is still less than 20. The used
    // rectangle may keep a margin around it, but not the whole empty side.
    EXPECT_GT(sprite.GetRenderData().textureRect.x, 8);
    const std::vector<Vector2f> uvs = GetUVs(sprite), positions = GetPositions(sprite);
    for (size_t i = 0; i < uvs.size(); ++i)
    {
        // Goes back from units to texels: the middle of the sprite is at 32 across and at 30 + 32
        // = 62 up. A point at y = -2 so gets (-20 + 62) / 100 = 0.42.
        EXPECT_NEAR(uvs[i].x, (positions[i].x * 10 + 32) / 64, 3e-4F);
        EXPECT_NEAR(uvs[i].y, (positions[i].y * 10 + 62) / 100, 3e-4F);
    }

    // What is not there has no outline.
    SpriteDescription outside = description;
    outside.rect = Rectf(40, 0, -10, 50);
    Sprite& strange = *CreateEngineObject<Sprite>();
    strange.Initialize(outside);
    EXPECT_TRUE(strange.GetPhysicsShapes().empty());
    EXPECT_EQ(log.GetText(), "");

    // A polygon's shape is the edge of its mesh.
    const PathList2D triangle = {{{-10, -10}, {10, -10}, {0, 10}}};
    SpriteDescription polygon = description;
    polygon.isPolygon = true;
    // The outline is passed by address and has to live until Initialize returns. Its points are
    // pixels around the middle, so 10 becomes 1 unit.
    polygon.outline = &triangle;
    // Initializing once more replaces the earlier shapes, hence a single one afterwards.
    sprite.Initialize(polygon);
    ASSERT_EQ(sprite.GetPhysicsShapes().size(), 1);
    EXPECT_THAT(sprite.GetPhysicsShapes()[0],
                testing::UnorderedElementsAre(Vector2f(-1, -1), Vector2f(1, -1), Vector2f(0, 1)));
}
} // namespace
