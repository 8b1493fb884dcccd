/*
 * Checks a single camera: its stored form, the correction of bad values, the mathematics of its
 * lens, copying, its scene, its image filters and picking by ray. Most tests set values on a
 * camera with a game object and read the members or derived results back. The storage tests use a
 * bare camera and compare it with a description of the stored data, byte by byte or through a type
 * tree. The picking test replaces physics with a fake that records what it is asked.
 */
#include "GameData/SceneComponents.h"
#include "Runtime/Camera/CameraRaycastHelper.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/Tests/CameraSystem.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/StoredObjects.h"

namespace
{
struct CameraTest : testing::Test, CameraSystem
{
};
} // namespace

TEST_F(CameraTest, IsStored)
{
    GameData::StoredObject stored = GameData::AsBehaviour(GameData::Camera());
    Camera& camera = *MakeObject<Camera>();
    camera.Reset();
    EXPECT_EQ(DescribeLayout(camera), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(camera), StoredBytes(stored));

    // Distinct values reveal fields that are swapped or skipped, which equal defaults would hide.
    FillWithDistinctValues(stored);
    // Emptied after the filling, which would otherwise leave a reference to a made-up owner.
    stored["m_GameObject"] = GameData::ObjectRef();
    ReadStored(camera, stored);
    EXPECT_EQ(WriteStored(camera), StoredBytes(stored));
}

TEST_F(CameraTest, ReadsOldData)
{
    GameData::StoredObject stored = GameData::AsBehaviour(GameData::Camera());
    stored["orthographic"] = true;
    // Only the name in the data changes; the reader has to match the old name with m_Orthographic.
    stored["orthographic"].name = "is ortho graphic";
    // For a mask of version 1 the reader sets the upper sixteen bits: 32 is 0x20 and becomes
    // 0xFFFF0020.
    stored["m_CullingMask"].version = 1;
    stored["m_CullingMask"]["m_Bits"] = 32;
    Camera& camera = *MakeObject<Camera>();
    ReadStoredWithTypeTree(camera, stored);
    EXPECT_TRUE(camera.m_Orthographic);
    EXPECT_EQ(camera.m_CullingMask.m_Bits, 0xFFFF0020);
}

TEST_F(CameraTest, RepairsWhatItIsTold)
{
    Camera& camera = Add();
    // Writing to the state directly goes past the setters, so bad values really are in place when
    // CheckConsistency runs.
    CameraState& state = camera;
    state.m_RenderingPath = kRenderPathLegacyDeferred;
    // Near is raised to 0.01 and far to 0.02, so that far stays behind near even if both were the
    // same.
    state.m_NearClip = state.m_FarClip = -5;
    state.m_SensorSize = Vector2f(0, 0);
    state.m_FieldOfView = 0;
    // One component is too small and one too large, which shows both limits: 0 becomes 0.7 and 40
    // becomes 32.
    state.m_Curvature = Vector2f(0, 40);
    camera.CheckConsistency();
    EXPECT_EQ(state.m_RenderingPath, kRenderPathForward);
    EXPECT_FLOAT_EQ(state.m_NearClip, 0.01F);
    EXPECT_FLOAT_EQ(state.m_FarClip, 0.02F);
    EXPECT_EQ(state.m_SensorSize, Vector2f(0.1F, 0.1F));
    EXPECT_EQ(state.m_FieldOfView, 0.00001F);
    EXPECT_EQ(state.m_Curvature, Vector2f(0.7F, 32));

    state.m_Orthographic = true;
    // An orthographic camera can't keep the physical projection, so the mode falls back to the
    // implicit one.
    state.m_projectionMatrixMode = kProjectionPhysical;
    state.m_NearClip = -5;
    camera.CheckConsistency();
    EXPECT_EQ(state.m_projectionMatrixMode, kProjectionImplicit);
    EXPECT_EQ(state.m_NearClip, -5); // it may see what lies behind it

    // A zero vector has no direction to sort along and is replaced by the z axis.
    camera.SetTransparencySortAxis(Vector3f::kZero);
    EXPECT_EQ(state.m_TransparencySortAxis, Vector3f::kZAxis);
    // Motion vectors need depth, so its flag is added to the one asked for.
    camera.SetDepthTextureMode(kDepthTextureMotionVectors);
    EXPECT_EQ(state.m_DepthTextureMode, kDepthTextureMotionVectors | kDepthTextureDepth);
    const float distances[] = {1, 2};
    state.m_LayerCullDistances[2] = 7;
    // Only the two layers given are written; layer 2 keeps its 7.
    camera.SetLayerCullDistances(distances, 2);
    EXPECT_EQ(state.m_LayerCullDistances[1], 2);
    EXPECT_EQ(state.m_LayerCullDistances[2], 7);
}

TEST_F(CameraTest, SeesWhatItsLensShows)
{
    Camera& camera = Add();
    camera.SetAspect(1.5F);
    camera.SetLensShift(Vector2f(0.1F, 0.1F));
    camera.SetUsePhysicalProperties(true);
    // The numbers fit a sensor of 36 by 24 mm and a focal length of 50 mm: 2 * atan(12 / 50) is
    // 26.99 degrees. The aspect of 1.5 equals the sensor's, so fitting changes nothing yet.
    EXPECT_NEAR(camera.m_FieldOfView, 26.99F, 0.01F);
    EXPECT_NEAR(camera.GetGateFittedFieldOfView(), 26.99F, 0.01F);

    camera.SetAspect(2);
    // At an aspect of 2 the full width of 36 mm leaves a height of 36 / 2 = 18 mm, and 2 * atan(9
    // / 50) is 20.41 degrees.
    constexpr float kCropped = 20.41F; // of 18 mm
    // Indexed by the mode's value, so the entries must follow the enum. The picture is wider than
    // the sensor, hence fill crops like horizontal and overscan keeps the height like vertical.
    constexpr float kFitted[] = {26.99F, 26.99F, kCropped, kCropped, 26.99F};
    for (const GateFitMode mode : {kGateFitNone, kGateFitVertical, kGateFitHorizontal, kGateFitFill, kGateFitOverscan})
    {
        camera.SetGateFitMode(mode);
        EXPECT_NEAR(camera.GetGateFittedFieldOfView(), kFitted[mode], 0.01F) << mode;
    }
    camera.SetGateFitMode(kGateFitFill);
    // The shift is a share of the sensor's size. The height used drops from 24 to 18 mm, so 0.1
    // becomes 0.1 * 24 / 18 = 0.1333, while the width stays.
    EXPECT_NEAR(camera.GetGateFittedLensShift().y, 0.1333F, 0.0001F);
    EXPECT_NEAR(camera.GetGateFittedLensShift().x, 0.1F, 0.0001F);

    camera.SetFov(60);
    // With physical properties on, the angle sets the focal length: 12 / tan(30 degrees) is 20.785
    // mm.
    EXPECT_NEAR(camera.m_FocalLength, 20.785F, 0.001F);
    // Zero would open the view to 180 degrees, so the length is kept above zero and the angle ends
    // at 179.
    camera.SetFocalLength(0);
    EXPECT_NEAR(camera.m_FieldOfView, 179, 0.01F);
    EXPECT_GT(camera.m_FocalLength, 0);

    // Orthographic and physical exclude each other, and whichever is set last switches the other
    // off.
    camera.SetOrthographic(true);
    EXPECT_FALSE(camera.GetUsePhysicalProperties());
    camera.SetUsePhysicalProperties(true);
    EXPECT_FALSE(camera.m_Orthographic);
}

TEST_F(CameraTest, TakesOverFromAnother)
{
    Camera& camera = Add();
    Camera& other = Add();
    other.GetTransform().SetPosition(Vector3f(1, 2, 3));
    other.GetGameObject().SetLayer(4);
    other.SetFov(40);
    other.SetAspect(3);
    // The tag is copied even though there is no shader to go with it.
    other.SetReplacementShader(nullptr, "Kind");
    camera.CopyFrom(other);
    EXPECT_EQ(camera.GetPosition(), Vector3f(1, 2, 3));
    EXPECT_EQ(camera.GetGameObject().GetLayer(), 4);
    EXPECT_EQ(camera.GetProjectionMatrix(), other.GetProjectionMatrix());
    EXPECT_EQ(camera.m_ReplacementTag, "Kind");

    other.SetUsePhysicalProperties(true);
    other.SetSensorSize(Vector2f(10, 30));
    other.SetTargetTexture(&AddTexture(16, 16));
    camera.CopyFrom(other);
    EXPECT_EQ(camera.GetGateFittedFieldOfView(), other.GetGateFittedFieldOfView());
    // The target is copied too, which moves the copying camera to the offscreen list beside the
    // other.
    EXPECT_EQ(GetRenderManager().GetOffscreenCameras().size(), 2U);
}

TEST_F(CameraTest, SeesAllScenesOnceItsOwnIsGone)
{
    PlayerSceneManager& scenes = GetSceneManager();
    scenes.CreateScene(0);
    RuntimeScene* scene = scenes.CreateScene(0);
    Camera& camera = Add();
    camera.SetScene(scene);
    EXPECT_EQ(camera.GetScene(), scene);
    EXPECT_EQ(camera.GetSceneCullingMask(), scene->GetCullingMask());
    scenes.UnloadScene(scene);
    // Unloading has to clear the camera's pointer, or the mask would next be read from a scene
    // that is gone.
    EXPECT_EQ(camera.GetScene(), nullptr);
    EXPECT_EQ(camera.GetSceneCullingMask(), 0x8000000000000000);
}

TEST_F(CameraTest, ImageFiltersRunInTheOrderOfTheirComponents)
{
    Camera& camera = Add();
    GameObject& gameObject = camera.GetGameObject();
    const auto draw = [](Object&, RenderTexture*, RenderTexture*) {};
    ImageFilters& filters = camera.GetRenderLoop().imageFilters;
    const auto add = [&](Object* component, ImageFilter::Queue queue, bool usesCommandBuffer = false) {
        camera.AddImageFilter({component, draw, false, usesCommandBuffer, queue});
    };
    const auto getComponents = [](const dynamic_array<ImageFilter>& list)
    {
        std::vector<Object*> components;
        for (const ImageFilter& filter : list)
            components.push_back(filter.component);
        return components;
    };

    Transform* first = gameObject.GetTransform();
    add(&camera, ImageFilter::kNormal);
    add(first, ImageFilter::kAfterScaling);
    add(first, ImageFilter::kNormal); // in the place of the one before
    // The camera's filter was added first, yet the transform's comes first, as the transform is
    // the earlier component. The two filters of the transform count once.
    EXPECT_EQ(getComponents(filters.GetAfterEverything()), (std::vector<Object*>{first, &camera}));

    // A component has one filter across both lists, so this one leaves the list after everything.
    add(&camera, ImageFilter::kAfterOpaqueGeometry, true);
    EXPECT_EQ(getComponents(filters.GetAfterOpaque()), std::vector<Object*>{&camera});
    EXPECT_EQ(getComponents(filters.GetAfterEverything()), std::vector<Object*>{first});
    EXPECT_TRUE(filters.UsesCommandBuffers());
    // This was the only filter with a command buffer, so the answer has to turn false with its
    // removal.
    camera.RemoveImageFilter(filters.GetAfterOpaque()[0]);
    EXPECT_FALSE(filters.UsesCommandBuffers());
}

TEST_F(CameraTest, PicksWhatLiesOnARay)
{
    // Reports a hit for whatever ray it gets and records the mask and direction, so a null result
    // means that the helper didn't ask or dropped the hit.
    struct Wall : FakePhysicsQueries
    {
        bool Raycast(uint32_t, const Ray& ray, uint32_t mask, QueryTriggerInteraction, RaycastHit& hit, float) override
        {
            layers = mask;
            direction = ray.direction;
            hit.colliderID = 7;
            return true;
        }
        GameObject* GetColliderGameObject(int32_t colliderID) override { return colliderID == 7 ? wall : nullptr; }

        GameObject* wall = nullptr;
        uint32_t layers = 0;
        Vector3f direction;
    } physics;
    Camera& camera = Add();
    PlayerSceneManager::MoveRootToScene(camera.GetTransform(), *GetSceneManager().CreateScene(0));
    physics.wall = &camera.GetGameObject();
    camera.SetCullingMask(0xFF);
    camera.SetEventMask(0x3C);
    const Ray ray = {Vector3f::kZero, Vector3f(0, 0, 5)};
    EXPECT_EQ(CameraRaycastHelper::RaycastTry(camera, ray, 10), physics.wall);
    // The camera's masks are combined: 0xFF & 0x3C is 0x3C, and without layer 2 (0x04) that leaves
    // 0x38.
    EXPECT_EQ(physics.layers, 0x38u); // without the layer that rays ignore
    // The direction of length 5 has to be normalized before physics gets it.
    EXPECT_EQ(physics.direction, Vector3f::kZAxis);
    // Neither a distance of zero nor a ray without direction may find the wall, though the fake
    // would report it.
    EXPECT_EQ(CameraRaycastHelper::RaycastTry(camera, ray, 0), nullptr);
    EXPECT_EQ(CameraRaycastHelper::RaycastTry(camera, {}, 10), nullptr);
    EXPECT_EQ(CameraRaycastHelper::RaycastTry2D(camera, ray, 10), nullptr);
}
