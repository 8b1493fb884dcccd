/*
 * Tests billboards from the asset to the picture. The first two tests render a scene with a small
 * shader that spreads the outline along the camera's tangent and shows the chosen image as a
 * shade; they check the look of several trees and the winding of mirrored ones. The last one needs
 * no picture: it compares bounds and checks what a renderer does when its asset changes, is
 * destroyed or is replaced.
 */
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Billboards/BillboardRenderer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"

namespace
{
/// As games have it, but that the image only gives a shade.
constexpr char kShader[] = R"(#pragma shader Tree
#pragma property _Color color 1 1 1 1
#pragma pass
#pragma state culling Off
#pragma vertex
uniform mat4 quarn_MatrixVP;
uniform vec4 quarn_BillboardTangent;
uniform vec4 quarn_BillboardSize;
uniform vec4 quarn_BillboardInfo;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
in vec4 in_TEXCOORD1;
out float shade;
void main()
{
    vec2 place = (in_TEXCOORD0 - vec2(0.5, 0)) * quarn_BillboardSize.xy + vec2(0, quarn_BillboardSize.z);
    place *= in_TEXCOORD1.xy;
    gl_Position = quarn_MatrixVP * vec4(in_POSITION0 + quarn_BillboardTangent.xyz * place.x + vec3(0, place.y, 0), 1);
    shade = 1 - floor(in_TEXCOORD1.z * quarn_BillboardInfo.y) * 0.25;
}
#pragma fragment
uniform vec4 _Color;
in float shade;
out vec4 color;
void main() { color = vec4(_Color.rgb * shade, 1); }
)";

struct BillboardTest : testing::Test, RenderingSystem
{
    BillboardTest() : RenderingSystem(128, 128) {}

    static BillboardAsset& MakeAsset(float width, float height)
    {
        const NativeTypeRecord& type = BillboardAsset::GetClassType();
        auto& asset =
            static_cast<BillboardAsset&>(*Object::Produce(type, type, 0, kMemBaseObject, kCreateObjectDefault));
        asset.Reset();
        asset.SetWidth(width);
        asset.SetHeight(height);
        return asset;
    }
    static BillboardRenderer& AddTree(BillboardAsset& asset, const Vector3f& position, const Vector3f& angles,
                                      float scale)
    {
        auto& renderer = Add<BillboardRenderer>(MakeGameObject("Tree", position));
        Transform& transform = renderer.GetTransform();
        transform.SetLocalEulerAngles(angles);
        // Height is scaled twice as much as width, so a mix-up of the two shows. A scale of 0.5
        // gives (0.5, 1, 0.5).
        transform.SetLocalScale(Vector3f(1, 2, 1) * scale);
        renderer.SetBillboard(&asset);
        return renderer;
    }
};
} // namespace

TEST_F(BillboardTest, TreesTurnToTheCamera)
{
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 0, -10}}), GameData::Camera());
    LoadScene(scene);
    Shader& shader = AddShader(GameData::ReadShaderSource(kShader));
    const auto paint = [&](BillboardAsset& asset, const ColorRGBAf& color)
    {
        Material* const material = Material::CreateMaterial(shader, 0);
        material->SetColor(FastPropertyName("_Color"), color);
        asset.SetMaterial(material);
        // The rectangles may all be equal, since the shader reads no texture. What counts is that
        // there are four: it draws image 0 at full brightness and each later one a quarter darker,
        // so image 1 has a shade of 0.75.
        const Vector4f images[] = {{0, 0, 1, 1}, {0, 0, 1, 1}, {0, 0, 1, 1}, {0, 0, 1, 1}};
        asset.SetImageTexCoords(images);
    };
    BillboardAsset& fir = MakeAsset(2, 2);
    paint(fir, {0, 1, 0, 1});
    const Vector2f triangle[] = {{0, 0}, {0.5F, 1}, {1, 0}};
    const uint16_t corners[] = {0, 1, 2};
    fir.SetVertices(triangle);
    fir.SetIndices(corners);
    BillboardAsset& crate = MakeAsset(1.5F, 0.5F);
    paint(crate, {1, 0, 0, 1});
    // Puts the crate below the pivot: its outline runs from -1 to -0.5, which the height scale of
    // 2 stretches to -2 to -1. The fir at the same place begins at 0, so the two don't overlap.
    crate.SetBottom(-1);
    const Vector2f square[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
    // Four vertices hold the index 99 at 3, so the second triangle becomes 0, 2, 3 and completes
    // the square.
    const uint16_t two[] = {0, 1, 2, 0, 2, 99}; // a damaged file: the last corner
    crate.SetVertices(square);
    crate.SetIndices(two);

    AddTree(fir, {-3, 0, 0}, {0, 0, 0}, 1);
    AddTree(crate, {-3, 0, 0}, {0, 0, 0}, 1);
    // This yaw and the next, -100 degrees, which is wrapped to 260, ask for other images than the
    // trees at 0.
    AddTree(fir, {0, 0, 0}, {0, 100, 0}, 1);
    AddTree(fir, {3, 0, 0}, {0, -100, 0}, 0.5F);
    AddTree(crate, {3, -2, 0}, {0, 0, 0}, 1);
    AddTree(fir, {0, -4, 0}, {0, 0, 0}, 0); // too small to be seen
    RenderFrame();
    EXPECT_TRUE(window.Shows("Billboards"));
}

TEST_F(BillboardTest, MirroredTreesShowTheirFrontTheOtherWayRound)
{
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 0, -10}}), GameData::Camera());
    LoadScene(scene);
    std::string oneSided = kShader;
    // The 11 is the length of "culling Off". With back faces culled, a mirrored billboard would
    // vanish if its indices weren't reversed.
    oneSided.replace(oneSided.find("culling Off"), 11, "culling Back");
    Material* const material = Material::CreateMaterial(AddShader(GameData::ReadShaderSource(oneSided)), 0);
    const auto makeSail = [&](float top)
    {
        BillboardAsset& sail = MakeAsset(3, 2);
        sail.SetMaterial(material);
        // A top of 0 puts the peak over the left corner, a top of 1 over the right one, so the two
        // outlines mirror each other.
        const Vector2f triangle[] = {{0, 0}, {top, 1}, {1, 0}};
        const uint16_t corners[] = {0, 1, 2};
        sail.SetVertices(triangle);
        sail.SetIndices(corners);
        return &sail;
    };
    BillboardRenderer& tree = AddTree(*makeSail(0), {0, 0, 0}, {0, 0, 0}, 1);
    RenderFrame();
    const Picture expected = window.GetPicture();
    // Makes sure that there is a sail at all; two empty pictures would look alike as well.
    EXPECT_EQ(window.GetPixel(64, 70), (OffscreenDevice::Pixel{255, 255, 255, 255}));
    tree.SetBillboard(makeSail(1));
    // A width scale of -1 takes the peak from x = 1.5 to -1.5, where the first sail had it. The
    // picture must therefore be the same.
    tree.GetTransform().SetLocalScale({-1, 2, 1});
    RenderFrame();
    EXPECT_TRUE(expected.LooksLike(window.GetPicture()));
}

TEST_F(BillboardTest, RenderersFollowTheirAsset)
{
    BillboardAsset& asset = MakeAsset(2, 4);
    BillboardRenderer& renderer = AddTree(asset, {1, 0, 0}, {0, 90, 0}, 2);
    asset.SetBottom(1);
    // A height of 4 above a bottom of 1 spans 1 to 5: centre 3, half height 2. Depth equals the
    // width, which leaves room for turning.
    EXPECT_EQ(renderer.GetLocalAABB(), AABB({0, 3, 0}, {1, 2, 1}));
    // AddTree() makes a scale of (2, 4, 2) from 2. The centre rises to 3 * 4 = 12, and the half
    // width of 1 grows to 2.
    EXPECT_EQ(renderer.GetWorldAABB().GetCenter(), Vector3f(1, 12, 0)); // scaled, but not turned
    EXPECT_FLOAT_EQ(renderer.GetWorldAABB().GetExtent().x, 2);

    // A draw still sees what it has begun with.
    const SharedObjectRef<const BillboardData> drawn(&asset.GetData());
    // The reference taken above forces the asset to copy its data before the change. The old copy
    // keeps its width of 2, while the renderer already has the new half width of 3.
    asset.SetWidth(6);
    EXPECT_EQ(drawn->width, 2);
    EXPECT_EQ(renderer.GetLocalAABB().GetExtent().x, 3);

    DestroyObjectImmediate(&asset, true);
    // Destroying the asset has called the renderer, which now has empty bounds and no material,
    // although it still keeps the reference.
    EXPECT_EQ(renderer.GetLocalAABB(), AABB::kZero);
    EXPECT_EQ(renderer.GetMaterialCount(), 0);
    renderer.SetBillboard(&MakeAsset(1, 1));
    EXPECT_EQ(renderer.GetLocalAABB().GetExtent().x, 0.5F);
}
