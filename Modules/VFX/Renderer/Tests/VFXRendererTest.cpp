/*
 * Tests how a VFXRenderer draws the outputs of its effect: their order, sleeping systems, culling,
 * instancing, lifetime, and the values that reach shaders. LampSystem hands the renderer three
 * outputs, whose draw callbacks append a letter or a count to s_Drawn. The fixture loads a scene
 * with a camera and makes one effect; Draw() updates and renders a frame and returns what was
 * appended. Tests that keep systems on the stack clear the render entries before these go, since
 * the entries refer to them.
 */
#include "Modules/VFX/Renderer/VFXRenderer.h"

#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/StoredEffect.h"
#include "Modules/VFX/Renderer/VFXTaskProperties.h"
#include "Modules/VFX/Tests/EffectSystem.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"

using GameData::StoredEffect;

namespace
{
/// The output that was drawn: its place among those of all systems, and that of the effect in its batch.
std::string s_Drawn;
// Counts the LampDraw objects that are alive, to show that their destructors run although nothing
// deletes them one by one.
int s_LiveDraws = 0;

struct LampDraw final : VFXDrawData
{
    explicit LampDraw(char inName) : name(inName) { ++s_LiveDraws; }
    ~LampDraw() override { --s_LiveDraws; }

    char name;
};

/// Draws its tasks with the priorities 1, -1, 0.
class LampSystem final : public VFXSystem
{
public:
    LampSystem(VisualEffect& owner, char name, Material& material)
        : VFXSystem(owner, 0), m_Name(name), m_Material(material)
    {
    }

    void Reset() override {}
    void Update(VFXStepParameters&, VFXUpdateContext&) override {}
    bool IsSleeping() const override { return isSleeping; }
    void CollectOutputs(dynamic_array<VFXOutputEntry>& outputs) override
    {
        for (const int priority : {1, -1, 0})
        {
            // The task index is the priority plus one, so tasks 2, 0 and 1 are handed over in this
            // order, and sorting must bring them to 0, 1, 2.
            outputs.emplace_back(*this, uint32_t(priority + 1), &m_Material);
            outputs.back().sortPriority = priority;
        }
    }
    size_t GetDrawDataSize(uint32_t) const override { return sizeof(LampDraw); }
    void PrepareDraw(VFXDrawRecord& record, uint32_t taskIndex, ShaderPropertySheet&) override
    {
        // Builds the object in the memory that was reserved by GetDrawDataSize; the renderer has
        // its destructor called later. The letter tells the task: system 'a' with task 2 draws
        // 'c'.
        record.data = new (record.data) LampDraw(char(m_Name + int(taskIndex)));
        record.draw = [](const VFXDrawData& data, uint32_t) { s_Drawn += static_cast<const LampDraw&>(data).name; };
        if (drawsTogether)
            record.drawInstanced = [](const VFXDrawData&, const RenderNodeQueue&, const RenderBatch& batch, uint32_t)
            { s_Drawn += std::to_string(batch.count); };
    }

    bool isSleeping = false;
    bool drawsTogether = false;

private:
    const char m_Name;
    Material& m_Material;
};

struct VFXRendererTest : testing::Test, EffectSystem
{
    VFXRendererTest()
    {
        GameData::SerializedFile scene;
        AddBehaviour(scene, AddGameObject(scene, "Eye", {.position = {0, 0, -5}}), GameData::Camera());
        LoadScene(scene);
        GameData::StoredObject stored = GameData::VisualEffectAsset("Lanterns");
        stored["m_Systems"].Append()["type"] = int(kVFXSystemMesh);
        // Three tasks, for the task indices 0 to 2 that LampSystem gives out.
        for (int i = 0; i < 3; ++i)
            stored["m_Systems"][0]["tasks"].Append();
        stored["m_Infos"]["m_InstancingMode"] = int(kVFXInstancingCustomCapacity);
        // Gives the batch room for two effects, as the renderer sets up instanced drawing only for
        // a capacity above 1.
        stored["m_Infos"]["m_InstancingCapacity"] = 2;
        effect = &MakeEffect(MakeAsset(stored));
        renderer = effect->GetRenderer();
    }

    // The update has to come before the rendering, since a renderer that wasn't simulated in the
    // current frame draws nothing.
    std::string Draw()
    {
        s_Drawn.clear();
        Frame(0);
        RenderFrame();
        return s_Drawn;
    }

    Material& material = *Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
    VisualEffect* effect;
    VFXRenderer* renderer;
};
} // namespace

TEST_F(VFXRendererTest, DrawsOutputsByTheirPriority)
{
    LampSystem first(*effect, 'a', material), second(*effect, 'A', material);
    dynamic_array<VFXSystem*> systems;
    systems.push_back(&first);
    systems.push_back(&second);
    EXPECT_EQ(renderer->GetMaterialCount(), 0);
    renderer->SetRenderEntries(systems);
    EXPECT_EQ(renderer->GetMaterialCount(), 6);
    // Priorities -1, 0 and 1 give a, b and c. On a tie the first system stays ahead, because the
    // sort is stable.
    EXPECT_EQ(Draw(), "aAbBcC");
    first.isSleeping = true;
    EXPECT_EQ(Draw(), "ABC");
    EXPECT_EQ(renderer->GetMaterialCount(), 3);
    // Three outputs now fill the places 0 to 2, so 5 is a place that the last frame did not use.
    EXPECT_EQ(renderer->GetPropertyBlockForMaterial(5)->GetRefCount(), 1) << "no frame holds what isn't drawn";
    second.isSleeping = true;
    EXPECT_EQ(Draw(), "");
    EXPECT_EQ(renderer->GetMaterialCount(), 0);
    EXPECT_EQ(s_LiveDraws, 0);

    renderer->SetStaticBatchInfo(256, 3); // damaged, or by a script; only meshes are in such batches
    first.isSleeping = second.isSleeping = false;
    EXPECT_EQ(Draw(), "aAbBcC");

    // Nothing is drawn that was not updated before.
    s_Drawn.clear();
    renderer->lastSimulatedFrame = VFXRenderer::kNever;
    RenderFrame();
    EXPECT_EQ(s_Drawn, "");
    // Being seen is noted before the renderer checks for an update, so the frame counts as visible
    // though nothing was drawn.
    EXPECT_EQ(renderer->lastVisibleFrame, manager.GetFrameIndex());

    renderer->SetMaterialCount(2); // by a script
    // Two materials are left for six outputs, so just the first two in sorted order are drawn.
    EXPECT_EQ(Draw(), "aA");
    renderer->ClearRenderEntries();
    EXPECT_EQ(Draw(), "");
}

TEST_F(VFXRendererTest, ShowsItsEffectAsSoonAsACameraCutsToIt)
{
    LampSystem system(*effect, 'a', material);
    dynamic_array<VFXSystem*> systems;
    systems.push_back(&system);
    renderer->SetRenderEntries(systems);
    EXPECT_EQ(Draw(), "abc");
    const PPtr<Camera> camera(GetRenderManager().GetOnscreenCameras()[0]);
    Transform& eye = camera->GetTransform();
    // The camera isn't turned, so from z = 5 it looks away from the effect, which it faced from z
    // = -5.
    eye.SetLocalPosition({0, 0, 5});
    EXPECT_EQ(Draw() + Draw(), "");
    EXPECT_TRUE(effect->IsCulled());
    eye.SetLocalPosition({0, 0, -5});
    EXPECT_EQ(Draw(), "abc");

    // Or as soon as it is switched on, whoever ran meanwhile.
    MakeEffect(*static_cast<VisualEffectAsset*>(effect->GetVisualEffectAsset()));
    effect->SetEnabled(false);
    EXPECT_EQ(Draw() + Draw(), "");
    effect->SetEnabled(true);
    renderer->SetRenderEntries(systems);
    EXPECT_EQ(Draw(), "abc");

    // One that something hides stands still, though cameras look there.
    renderer->SetEnabled(false);
    EXPECT_EQ(Draw() + Draw(), "");
    EXPECT_TRUE(effect->IsCulled());
    renderer->ClearRenderEntries();
}

TEST_F(VFXRendererTest, DrawsEffectsOfABatchTogether)
{
    material.SetEnableInstancingVariants(true);
    VisualEffect& other = MakeEffect(*static_cast<VisualEffectAsset*>(effect->GetVisualEffectAsset()));
    ASSERT_EQ(other.GetInstance().batch, effect->GetInstance().batch);
    LampSystem first(*effect, 'a', material), second(other, 'a', material);
    dynamic_array<VFXSystem*> systems;
    systems.push_back(&first);
    renderer->SetRenderEntries(systems);
    // The renderer has taken the outputs into its own entries, so the array can be used again for
    // the other effect.
    systems[0] = &second;
    other.GetRenderer()->SetRenderEntries(systems);
    EXPECT_EQ(Draw().size(), 6u); // one by one, with the values of their instances
    first.drawsTogether = second.drawsTogether = true;
    // Two effects with three outputs make one batch of six, and a single call writes its count.
    // Three batches of two would give "222".
    EXPECT_EQ(Draw(), "6");
    effect->GetRenderer()->ClearRenderEntries();
    other.GetRenderer()->ClearRenderEntries();
}

TEST_F(VFXRendererTest, LeavesItsEffectAlone)
{
    DestroyObjectImmediate(renderer);
    EXPECT_EQ(effect->GetRenderer(), nullptr);
    EXPECT_EQ(Draw(), "");
    // The fixture's own pointer is stale since the renderer was destroyed, so the new renderer is
    // asked of the effect.
    effect->RecreateData(); // makes another one
    EXPECT_TRUE(effect->GetRenderer());
}

TEST_F(VFXRendererTest, IsStoredWithoutMaterials)
{
    const std::string layout = DescribeLayout(*renderer);
    EXPECT_EQ(layout.find("m_Materials"), std::string::npos);
    // Finding a field that is stored shows that the layout isn't empty, which the check above
    // would also accept.
    EXPECT_NE(layout.find("m_SortingOrder"), std::string::npos);
}

TEST_F(VFXRendererTest, HandsTheValuesOfTasksToShaders)
{
    StoredEffect stored;
    const FastPropertyName rate("Rate"), count("Count"), range("Range"), on("On"), baked("bakedTexture");
    GameData::Field& task = StoredEffect::AddTask(stored.AddSystem(kVFXSystemMesh, "Lamps"), kVFXTaskQuadOutput);
    StoredEffect::Map(task["values"], "Rate", stored.AddFloat(20));
    StoredEffect::Map(task["values"], "Count", stored.AddInt(3));
    StoredEffect::Map(task["values"], "Range", stored.AddRange(1, 2));
    StoredEffect::Map(task["values"], "On", stored.AddBool(true));
    VisualEffect& lamps = MakeEffect(MakeAsset(stored.stored));
    PrepareTaskMaterial(lamps, material, lamps.GetAssetData()->GetSystems()[0].tasks[0], false);
    const ShaderPropertySheet& properties = material.GetProperties();
    EXPECT_EQ(properties.FindProperty(rate, kShaderPropFloat).GetFloat(), 20);
    // Whole numbers and booleans keep their bits in a float property: 3 is stored as the float
    // whose bits are 3, not as 3.0. Hence the cast back.
    EXPECT_EQ(std::bit_cast<uint32_t>(properties.FindProperty(count, kShaderPropFloat).GetFloat()), 3u);
    EXPECT_EQ(std::bit_cast<uint32_t>(properties.FindProperty(on, kShaderPropFloat).GetFloat()), 1u);
    EXPECT_EQ(properties.FindProperty(range, kShaderPropVector).GetVector(), Vector4f(1, 2, 0, 0));
    EXPECT_TRUE(properties.HasProperty(baked));
}
