/*
 * Exercises the renderer base class through TestRenderer: how matrices and bounds follow
 * transforms, how render nodes hold materials and properties, how sorting keys are put together,
 * how properties are animated and how the fields are stored. The fixture stands in for the
 * animation module, gathers the bindings that classes register and looks them up by index. It also
 * owns one render node queue, into which AddNode puts renderers so that a test can look at the
 * node made from them. Scene, log and worker threads come from RendererSystem.
 */
#include "Runtime/Graphics/Renderer.h"
#include "GameData/SceneComponents.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Lines/TrailRenderer.h"
#include "Runtime/Graphics/Renderers/Tests/TestRenderer.h"
#include "Runtime/Modules/AnimationModuleInterface.h"
#include "Tests/Support/StoredObjects.h"

#include <map>
#include <random>

namespace
{
/// Collects the bindings that classes register.
struct FakeAnimation : AnimationModuleInterface
{
    // As a base listed before RendererSystem, this is constructed first and destroyed last, so the
    // interface is set for as long as RendererSystem and its bases live.
    FakeAnimation() { SetAnimationModuleInterface(this); }
    ~FakeAnimation() { SetAnimationModuleInterface(nullptr); }

    void RegisterCustomBinding(const NativeTypeRecord&, uint32_t index,
                               const AnimationBindingInterface& binding) override
    {
        // Only the address is kept, so a binding has to outlive the test. A second registration
        // under the same index replaces the first.
        bindings[index] = &binding;
    }

    std::map<uint32_t, const AnimationBindingInterface*> bindings;
};

struct RendererTest : testing::Test, FakeAnimation, RendererSystem
{
    RendererTest() { SetManagerPtrInContext(kTagManager, MakeObject<TagManager>()); }

    /// The node that the renderer makes.
    const RenderNode& AddNode(TestRenderer& renderer)
    {
        // The result refers to the last node in the queue. Tests that add further nodes afterwards
        // keep a copy of the earlier ones.
        RenderNodeMemory memory(queue);
        queue.AddRenderer(renderer, memory, LightProbeContext());
        return queue.GetNode(queue.GetNodeCount() - 1);
    }

    /// What an animated property is after it was set. An empty text when it can't be bound.
    std::string Animate(Renderer& renderer, uint32_t bindingIndex, const char* attribute, float value)
    {
        // An index that no class registered makes at() throw, which fails the test instead of
        // yielding the empty text.
        const AnimationBindingInterface& binding = *bindings.at(bindingIndex);
        GenericBinding generic = {};
        BoundCurve curve = {0, &renderer};
        // The name is first parsed into the generic binding, then tied to this renderer. Either
        // step may refuse, and the curve is used only when both succeed.
        if (!binding.GenerateBinding(attribute, false, generic) ||
            !binding.BindValue(renderer, generic, curve.propertyIndex))
            return "";
        binding.SetFloatValue(curve, value);
        // Six decimals are cut, not rounded, to four characters: 0.5 gives "0.500000" and then
        // "0.50", while -1 gives "-1.0".
        return std::to_string(binding.GetFloatValue(curve)).substr(0, 4);
    }

    RenderNodeQueue queue{kMemRenderer};
};

} // namespace

TEST_F(RendererTest, FollowsItsTransform)
{
    TestRenderer& parent = Add("parent");
    TestRenderer& child = Add("child");
    TestRenderer& off = Add("off");
    // A disabled renderer is kept for the end of the test, where its bounds are asked for without
    // an update.
    off.SetEnabled(false);
    Transform& root = parent.GetTransform();
    Transform& leaf = child.GetTransform();
    leaf.SetParent(&root);
    RendererUpdateManager& manager = GetRendererUpdateManager();
    // The first update consumes the changes left by creation and parenting. The second then has
    // nothing to do, which the count of 0 shows.
    manager.UpdateAll(scene);
    TestRenderer::s_UpdateCount = 0;
    manager.UpdateAll(scene);
    EXPECT_EQ(TestRenderer::s_UpdateCount, 0u);

    // The fixed seed repeats the same moves on each run. Coordinates lie between 0 and 9.9, and
    // adding 1 keeps the scale factor from becoming zero.
    std::mt19937 random(3);
    const auto coordinate = [&] { return float(random() % 100) / 10; };
    for (int round = 0; round < 20; ++round)
    {
        // This has to be a copy taken before the frame advances, because the update overwrites the
        // matrix. It is compared with previousWorldMatrix at the end of the round.
        const Matrix4x4f before = child.GetRendererData().worldMatrix;
        manager.AdvanceFrameCount();
        root.SetLocalPosition(Vector3f(coordinate(), coordinate(), coordinate()));
        root.SetLocalScale(Vector3f(1, 2, 1) * (coordinate() + 1));
        if (random() % 2) // one at a time leaves the others their changes
        {
            // Only the root was moved, so the child has to notice a change further up the
            // hierarchy, even before UpdateAll has run.
            EXPECT_EQ(child.GetWorldMatrix(), leaf.GetLocalToWorldMatrix());
        }
        manager.UpdateAll(scene);
        for (TestRenderer* renderer : {&parent, &child})
        {
            const Matrix4x4f matrix = renderer->GetTransform().GetLocalToWorldMatrix();
            EXPECT_EQ(renderer->GetRendererData().worldMatrix, matrix);
            // The scene keeps world bounds in an array of its own, indexed by scene handle, so it
            // is checked apart from the renderer's data.
            EXPECT_EQ(scene.GetBoundsArray()[renderer->GetSceneHandle()],
                      TransformAABB(renderer->GetRendererData().localBounds, matrix));
        }
        // In some rounds the matrix is asked for before UpdateAll as well. The previous matrix
        // must still be that of the last frame, not one from earlier in this frame.
        EXPECT_EQ(child.GetRendererData().previousWorldMatrix, before);
    }

    TestRenderer::s_UpdateCount = 0;
    // Nothing has moved since the last UpdateAll, so asking for the bounds must not run the type's
    // update.
    child.GetWorldAABB();
    EXPECT_EQ(TestRenderer::s_UpdateCount, 0u);
    off.GetTransform().SetPosition(Vector3f(5, 0, 0));
    // No UpdateAll comes in between: the local box is centred on the origin, so moving the
    // transform to (5, 0, 0) puts the centre there.
    EXPECT_EQ(off.GetWorldAABB().GetCenter(), Vector3f(5, 0, 0));

    const AABB own(Vector3f(9, 9, 9), Vector3f(1, 1, 1));
    // Bounds set by hand win over the transform, both when asked for directly and in the scene's
    // array, until ResetBounds. The leaf is moved to the origin so that the centre tells the two
    // apart: (9, 9, 9) before the reset and zero after it.
    child.SetWorldBounds(own);
    leaf.SetParent(nullptr);
    leaf.SetPosition(Vector3f::kZero);
    EXPECT_EQ(child.GetWorldAABB(), own);
    manager.UpdateAll(scene);
    EXPECT_EQ(scene.GetBoundsArray()[child.GetSceneHandle()], own);
    child.ResetBounds();
    EXPECT_EQ(child.GetWorldAABB().GetCenter(), Vector3f::kZero);
}

TEST_F(RendererTest, KeepsItsNodesAsTheyWere)
{
    static const FastPropertyName s_Glow("_Glow");
    // Gives -1 both when the node has no sheet for the submesh and when the sheet lacks the
    // property. The values set below are all positive, so they can't be mistaken for it.
    const auto glowOf = [](const RenderNode& node, uint32_t subMesh)
    {
        uint32_t count;
        const ShaderPropertySheet* sheet = node.GetProperties(subMesh);
        const void* glow = sheet ? sheet->Find(s_Glow, kShaderPropFloat, count) : nullptr;
        return glow ? *static_cast<const float*>(glow) : -1;
    };
    TestRenderer& renderer = Add("a");
    // A new renderer has one material slot with nothing in it, which the node shows as a render
    // queue of -1.
    const RenderNode plain = AddNode(renderer);
    EXPECT_EQ(glowOf(plain, 0), -1);
    EXPECT_EQ(plain.propertiesKey, 0u);
    EXPECT_EQ(plain.materialCount, 1u);
    EXPECT_EQ(plain.materials[0].renderQueue, -1);

    renderer.SetMaterialCount(3);
    renderer.GetWritableCustomProperties().SetFloat(s_Glow, 1);
    const RenderNode one = AddNode(renderer);
    // The first node still refers to the properties it was made with, so writing here must leave
    // its value at 1.
    renderer.GetWritableCustomProperties().SetFloat(s_Glow, 2);
    renderer.GetWritablePropertiesForMaterial(1).SetFloat(s_Glow, 3);
    const RenderNode several = AddNode(renderer);
    renderer.GetWritablePropertiesForMaterial(1).SetFloat(s_Glow, 4);
    // Submesh 1 had no properties of its own when the first node was made, so it gets the
    // renderer's value, 1. In the second node it has its own 3, and the 4 written later doesn't
    // reach it.
    EXPECT_EQ(glowOf(one, 1), 1);
    EXPECT_EQ(glowOf(several, 0), 2);
    EXPECT_EQ(glowOf(several, 1), 3);

    // Null takes the block away. It was the only one for a single material, so the renderer then
    // reports none.
    renderer.SetPropertyBlockForMaterial(1, nullptr);
    EXPECT_FALSE(renderer.HasPropertyBlockPerMaterial());
    renderer.SetPropertyBlock(nullptr);
    renderer.SetMaterialCount(0);
    const RenderNode& empty = AddNode(renderer);
    EXPECT_EQ(empty.materials, nullptr);
    EXPECT_EQ(glowOf(empty, 0), -1);
    queue.Clear(); // the memory check sees whether all references are gone
}

TEST_F(RendererTest, SortsByLayerThenOrder)
{
    TestRenderer& renderer = Add("a");
    const auto key = [&](int16_t order)
    {
        renderer.SetSortingOrder(order);
        return renderer.GetRendererData().sortingKey;
    };
    // The lower half is the order plus 32768, so that unsigned comparison sorts negative orders
    // first: -32768 gives 0x0000, 0 gives 0x8000 and 32767 gives 0xFFFF. The upper half is 0x8000
    // for the layer of a new renderer.
    EXPECT_EQ(key(-32768), 0x80000000);
    EXPECT_EQ(key(0), 0x80008000);
    EXPECT_EQ(key(32767), 0x8000FFFF);
    renderer.SetSortingLayerID(99);
    EXPECT_EQ(log.TakeText(), "Invalid layer id. Please use the unique id of the layer (which is not the same as its "
                              "index in the list).\n");
    // Unlike an unknown ID, an unknown name leaves no message, since the next check of the log
    // finds only the one about lightmaps.
    renderer.SetSortingLayerName("nowhere");
    EXPECT_EQ(renderer.GetSortingLayerID(), 0);

    // Both 65535 and 70000 read back as -1, meaning no lightmap, but the four calls together leave
    // only one message.
    for (const auto& [index, stored] : {std::pair(4, 4), {-1, -1}, {65535, -1}, {70000, -1}})
    {
        renderer.SetLightmapIndex(index, kStaticLightmap);
        EXPECT_EQ(renderer.GetLightmapIndex(kStaticLightmap), stored);
    }
    EXPECT_EQ(log.TakeText(), "Lightmap index must be less than 65535\n");
}

TEST_F(RendererTest, IsAnimated)
{
    TestRenderer& renderer = Add("a");
    static const FastPropertyName s_Color("_Tint"), s_Glow("_Glow"); // names that some shader has
    // All rows act on the same renderer, one after the other. The sorting order rounds halves
    // upwards, so -1.5 becomes -1 and 2.5 becomes 3. A colour needs exactly one known component
    // letter, which is why "rg" and "q" can't be bound.
    const struct
    {
        uint32_t binding;
        const char* attribute;
        float value;
        const char* expected;
    } cases[] = {
        {26, "m_ReceiveShadows", 0.0005F, "0.00"},
        {26, "m_ReceiveShadows", -1, "1.00"},
        {26, "m_SortingOrder", -1.5F, "-1.0"},
        {26, "m_SortingOrder", 2.5F, "3.00"},
        {26, "m_CastShadows", 1, ""},
        {22, "material._Tint.g", 0.5F, "0.50"},
        {22, "material._Tint.w", 0.25F, "0.25"},
        {22, "material._Glow", 2, "2.00"},
        {22, "material._Tint.rg", 1, ""},
        {22, "material._Tint.q", 1, ""},
        {22, "materials._Tint.r", 1, ""},
    };
    for (const auto& [binding, attribute, value, expected] : cases)
        EXPECT_EQ(Animate(renderer, binding, attribute, value), expected) << attribute << value;
    uint32_t count;
    // The rows for "g" and "w" wrote into one vector, at its second and fourth place. The
    // components that nobody animated are 0.
    EXPECT_EQ(*static_cast<const Vector4f*>(renderer.GetCustomProperties()->Find(s_Color, kShaderPropVector, count)),
              Vector4f(0, 0.5F, 0, 0.25F));

    const AnimationBindingInterface& materials = *bindings.at(21);
    renderer.SetMaterialCount(2);
    // Index 3 is well formed and can be bound, but there are only two materials, so setting it has
    // no effect and 0 is read. The text without a number is refused at once.
    for (const auto& [attribute, index] :
         {std::pair("m_Materials.Array.data[1]", 1), {"m_Materials.Array.data[3]", 3}, {"m_Materials.Array.data[", -1}})
    {
        GenericBinding generic = {};
        ASSERT_EQ(materials.GenerateBinding(attribute, true, generic), index >= 0);
        if (index < 0)
            continue;
        BoundCurve curve = {0, &renderer};
        materials.BindValue(renderer, generic, curve.propertyIndex);
        materials.SetPPtrValue(curve, 8);
        EXPECT_EQ(materials.GetPPtrValue(curve), index == 1 ? 8 : 0);
    }
}

TEST_F(RendererTest, WidthsOfLinesAndTrailsAreAnimated)
{
    constexpr char kWidth[] = "m_Parameters.widthMultiplier";
    // Each class registers its width under an index of its own, and the object needs no game
    // object for it.
    EXPECT_EQ(Animate(*MakeObject<LineRenderer>(), 29, kWidth, 2.5F), "2.50");
    EXPECT_EQ(Animate(*MakeObject<TrailRenderer>(), 30, kWidth, 0.5F), "0.50");
}

TEST_F(RendererTest, IsStored)
{
    GameData::StoredObject stored =
        GameData::AsComponent({.classID = 5501, .className = "Renderer", .fields = GameData::RendererFields()});
    TestRenderer& renderer = *MakeObject<TestRenderer>();
    EXPECT_EQ(DescribeLayout(renderer), DescribeLayout(stored));

    // With distinct values, two fields read in the wrong order show up in the written bytes.
    FillWithDistinctValues(stored);
    // The renderer was made without a game object, so this reference has to be empty for the bytes
    // to match.
    stored["m_GameObject"] = GameData::ObjectRef();
    for (const auto& [name, value] : {std::pair("m_CastShadows", 2),
                                      {"m_MotionVectors", 3},
                                      {"m_LightProbeUsage", 4},
                                      {"m_ReflectionProbeUsage", 3},
                                      {"m_RayTracingMode", 1},
                                      {"m_ReceiveShadows", 0},
                                      {"m_DynamicOccludee", 0},
                                      {"m_StaticShadowCaster", 1},
                                      {"m_RayTraceProcedural", 1}})
        stored[name] = value;
    ReadStored(renderer, stored);
    EXPECT_EQ(WriteStored(renderer), StoredBytes(stored));
    TestRenderer& other = *MakeObject<TestRenderer>();
    // Reading by type tree from big-endian data is a separate path, and it has to end in the same
    // object and so the same bytes.
    ReadStoredWithTypeTree(other, stored, GameData::ByteOrder::Big);
    EXPECT_EQ(WriteStored(other), StoredBytes(stored));

    stored["m_LightProbeUsage"] = 9; // more than there is room for
    stored["m_CastShadows"] = 6;
    ReadStored(renderer, stored);
    // The results are what the low bits leave: 9 is binary 1001, whose lower three bits give 1,
    // and 6 is 110, whose lower two give 2.
    EXPECT_EQ(renderer.GetRendererData().flags.lightProbeUsage, 1u);
    EXPECT_EQ(renderer.GetRendererData().flags.shadowCastingMode, 2u);
}
