/*
 * Checks how a probe is stored, how it repairs its settings, and how probes are chosen and
 * weighted for a renderer. The choice is made in two ways, by GetClosestProbes from the probes and
 * by BlendReflectionProbes from the records that RebuildProbeData makes, and the table of cases
 * holds both to the same result. Describe turns a choice into text, so that order and weights are
 * compared at once. The probes are registered in a shared place, so a case has to destroy its own
 * before the next one starts.
 */
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"

#include "GameData/SceneComponents.h"
#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Culling/VisibleReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeAnchorManager.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct ReflectionProbeTest : testing::Test, GameObjectSystem
{
    // The importance goes through its setter, which limits it, while the box is written straight
    // into the field.
    ReflectionProbe& AddProbe(const Vector3f& position, const Vector3f& size, int32_t importance = 1)
    {
        GameObject& object = MakeGameObject("probe", position);
        ReflectionProbe& probe = Add<ReflectionProbe>(object);
        probe.m_BoxSize = size;
        probe.SetImportance(importance);
        return probe;
    }

    CapturedLog log;
};

/// The choice, as "2 0.75, 0 0.25": the probes' numbers and weights.
std::string Describe(const dynamic_array<ReflectionProbeBlendEntry>& closest,
                     const std::vector<const ReflectionProbe*>& probes)
{
    std::string text;
    for (const ReflectionProbeBlendEntry& entry : closest)
    {
        // A probe that isn't in the list gets the list's length as its number, so an unexpected
        // choice shows up in the text instead of being lost.
        const auto number = std::find(probes.begin(), probes.end(), entry.probe) - probes.begin();
        // The format keeps six significant digits and drops trailing zeros: two thirds become
        // 0.666667 and a whole weight becomes 1.
        text += core::Format("%s%i %g", text.empty() ? "" : ", ", int(number), entry.weight).c_str();
    }
    return text;
}
} // namespace

TEST_F(ReflectionProbeTest, IsStored)
{
    ReflectionProbe& probe = *MakeObject<ReflectionProbe>();
    GameData::StoredObject stored = GameData::ReflectionProbe();
    // With a different value in each field, two fields that are swapped on reading or writing
    // can't go unnoticed.
    FillWithDistinctValues(stored);
    stored = GameData::AsBehaviour(stored);
    EXPECT_EQ(DescribeLayout(probe), DescribeLayout(stored));
    ReadStored(probe, stored);
    EXPECT_EQ(WriteStored(probe), StoredBytes(stored));

    stored = GameData::AsBehaviour(GameData::ReflectionProbe());
    // Data of version 1 has its intensity converted while it is read, so this part can't be
    // checked by writing it back and comparing bytes.
    stored.version = 1;
    stored["m_IntensityMultiplier"] = 0.5F;
    ReadStoredWithTypeTree(probe, stored);
    // This is 0.5 taken through the sRGB curve: 1.055 * 0.5^(1 / 2.4) - 0.055 = 0.7354.
    EXPECT_NEAR(probe.m_IntensityMultiplier, 0.7354F, 1e-4F);
}

TEST_F(ReflectionProbeTest, RepairsItsSettings)
{
    ReflectionProbe& probe = AddProbe({}, {});
    // As a signed 16-bit number 40000 is -25536, which is negative and therefore becomes 0 with a
    // message.
    probe.SetImportance(40000); // 16 bits are kept
    EXPECT_EQ(probe.m_Importance, 0);
    EXPECT_EQ(log.TakeText(), "Reflection Probe importance should be positive. The new value will be 0.\n");
    // Written straight into the field, past any setter, so that CheckConsistency is what has to
    // move the far plane to just beyond the near one.
    probe.m_FarClip = 0.2F;
    probe.SetMode(kReflectionProbeCustom);
    // A flat texture is no cube, so it is turned down with a message and the probe is left without
    // a texture.
    probe.SetCustomBakedTexture(MakeObject<Texture2D>());
    probe.CheckConsistency();
    EXPECT_FLOAT_EQ(probe.m_FarClip, 0.30001F);
    EXPECT_EQ(probe.GetTexture(), nullptr);
    EXPECT_NE(log.TakeText().find("must be \"Cube\"."), std::string::npos);
}

TEST_F(ReflectionProbeTest, TheClosestAreBlended)
{
    // The size is that of the whole box, while a renderer's extent is half of its size. A box at x
    // = 1 with size 2 reaches from 0 to 2 and covers half of a renderer that reaches from -1 to 1.
    struct Box
    {
        Vector3f center, size;
        int32_t importance = 1;
    };
    // The weights follow from how much of the renderer a box covers. One half-covering probe is
    // scaled up to 1, unless the sky may fill the rest, when it keeps 0.5. A more important probe
    // comes first with its 0.5 and leaves the other 0.5. A small box inside a large one also keeps
    // its 0.5, though the large one is listed first. Equal boxes share in proportion: the coin
    // lies wholly in one and half in the other, so 1 / 1.5 and 0.5 / 1.5.
    const struct
    {
        const char* name;
        std::vector<Box> boxes;
        uint32_t usage;
        const char* expected;
        float extent = 1; ///< of a renderer at the origin
    } kCases[] = {
        {"none", {{{5, 0, 0}, {2, 2, 2}}}, kReflectionProbesBlend, ""},
        {"one", {{{1, 0, 0}, {2, 2, 2}}}, kReflectionProbesBlend, "0 1"},
        {"one and the sky", {{{1, 0, 0}, {2, 2, 2}}}, kReflectionProbesBlendAndSkybox, "0 0.5"},
        {"side by side", {{{1, 0, 0}, {2, 2, 2}}, {{-1, 0, 0}, {2, 2, 2}}}, kReflectionProbesBlend, "0 0.5, 1 0.5"},
        {"more important", {{{0, 0, 0}, {9, 9, 9}}, {{1, 0, 0}, {2, 2, 2}, 2}}, kReflectionProbesBlend, "1 0.5, 0 0.5"},
        {"a small one in a large one",
         {{{1, 0, 0}, {2, 2, 2}}, {{0, 0, 0}, {9, 9, 9}}},
         kReflectionProbesBlend,
         "1 0.5, 0 0.5"},
        {"a coin that lies half in the second",
         {{{0, 0, 0}, {2, 2, 2}}, {{1, 0, 0}, {2, 2, 2}}},
         kReflectionProbesBlend,
         "0 0.666667, 1 0.333333",
         0x1p-7F},
        {"the best alone", {{{1, 0, 0}, {2, 2, 2}}, {{0, 0, 0}, {9, 9, 9}}}, kReflectionProbesSimple, "1 1, 0 0"},
    };
    for (const auto& each : kCases)
    {
        SCOPED_TRACE(each.name);
        const AABB renderer(Vector3f::kZero, Vector3f::kOne * each.extent);
        std::vector<const ReflectionProbe*> probes;
        for (const Box& box : each.boxes)
            probes.push_back(&AddProbe(box.center, box.size, box.importance));
        dynamic_array<ReflectionProbeBlendEntry> closest;
        // This comes before RebuildProbeData, so the choice must not depend on the records being
        // up to date.
        GetReflectionProbes().GetClosestProbes(renderer, nullptr, each.usage, closest);
        EXPECT_EQ(Describe(closest, probes), each.expected);

        // What is drawn follows the same rules.
        GetReflectionProbes().RebuildProbeData();
        dynamic_array<VisibleReflectionProbe> visible;
        dynamic_array<uint32_t> indices;
        for (const ReflectionProbeRecord& record : GetReflectionProbes().records)
        {
            // Taken before the entry is added, so it is the index that the entry is about to get,
            // 0 for the first.
            indices.push_back(uint32_t(visible.size()));
            visible.push_back({record, visible.size(), true});
        }
        RenderNode node = {};
        // There is no anchor here, so both bounds are the renderer's own.
        node.worldBounds = node.probeAnchorBounds = renderer;
        node.flags.reflectionProbeUsage = each.usage;
        const ReflectionProbeBlendData& defaults = GetReflectionProbes().defaultReflection;
        const ReflectionProbeBlendData drawn = BlendReflectionProbes(defaults, visible, indices, node, true);
        if (closest.empty())
        {
            EXPECT_EQ(drawn, defaults);
        }
        else
        {
            EXPECT_EQ(drawn.weight, closest[0].weight);
            EXPECT_EQ(drawn.samples[0].position, closest[0].probe->GetWorldCenter());
            // The second sample stays at its default exactly when one probe was chosen. A second
            // probe of weight 0, as in the last case, still fills it.
            EXPECT_EQ(drawn.samples[1] == defaults.samples[1], closest.size() == 1);
        }
        // Probes left over would take part in the next case, whose numbers count only its own.
        for (const ReflectionProbe* probe : probes)
            DestroyObjectHighLevel(&probe->GetGameObject());
    }
}

/// A door between two rooms goes on reflecting the same one when a third is closed.
TEST_F(ReflectionProbeTest, EqualProbesKeepTheirOrder)
{
    // Added first and destroyed before the choice. If the last probe were moved into the gap, the
    // order would become room 1, room 0, and the equal overlaps would then give "1 1, 0 0".
    ReflectionProbe& third = AddProbe({50, 0, 0}, {2, 2, 2});
    // A braced list is evaluated from left to right, so room 0 is sure to be added before room 1.
    const std::vector<const ReflectionProbe*> rooms = {&AddProbe({-1, 0, 0}, {2, 2, 2}),
                                                       &AddProbe({1, 0, 0}, {2, 2, 2})};
    DestroyObjectHighLevel(&third.GetGameObject());
    dynamic_array<ReflectionProbeBlendEntry> closest;
    GetReflectionProbes().GetClosestProbes({Vector3f::kZero, Vector3f::kOne}, nullptr, kReflectionProbesSimple,
                                           closest);
    EXPECT_EQ(Describe(closest, rooms), "0 1, 1 0");
}

TEST_F(ReflectionProbeTest, AnchorsDecideAboutThePlace)
{
    const AABB renderer(Vector3f::kZero, Vector3f::kOne);
    GameObject& parent = MakeGameObject("parent", {1, 0, 0});
    GameObject& anchor = MakeGameObject("anchor", {2, 0, 0});
    Transform& transform = *anchor.GetTransform();
    transform.SetParent(parent.GetTransform());
    const auto getCenter = [&]
    {
        // The manager has to be updated before it is asked, or a move of the parent might not be
        // seen yet.
        ReflectionProbeAnchorManager::Update();
        return ReflectionProbeAnchorManager::GetSamplingBounds(&transform, renderer).bounds.m_Center;
    };
    const int32_t id = transform.GetInstanceID();
    // Added twice and removed once, the anchor must still be followed, so the registrations have
    // to be counted.
    ReflectionProbeAnchorManager::AddAnchor(id);
    ReflectionProbeAnchorManager::AddAnchor(id);
    ReflectionProbeAnchorManager::RemoveAnchor(id);
    EXPECT_EQ(getCenter(), Vector3f(2, 0, 0));
    // The anchor keeps its place in the world when it gets its parent at x = 1, which leaves it an
    // offset of 1. With the parent at (5, 1, 0) it is therefore at (6, 1, 0).
    parent.GetTransform()->SetPosition({5, 1, 0});
    EXPECT_EQ(getCenter(), Vector3f(6, 1, 0));

    ReflectionProbe& own = Add<ReflectionProbe>(anchor);
    GetReflectionProbes().RebuildProbeData();
    EXPECT_TRUE(GetReflectionProbes().records[0].isAnchor);
    EXPECT_EQ(ReflectionProbeAnchorManager::GetSamplingBounds(&transform, renderer).probe, &own);
    const Transform& lost = *MakeObject<Transform>(); // which a damaged file has left without a game object
    EXPECT_EQ(ReflectionProbeAnchorManager::GetSamplingBounds(&lost, renderer).probe, nullptr);
    dynamic_array<ReflectionProbeBlendEntry> closest;
    // This box surrounds the whole renderer and would be chosen by place, but a probe on the
    // anchor itself wins alone with weight 1. If the big one were chosen, it would be described
    // with the number 1.
    AddProbe({}, {9, 9, 9});
    GetReflectionProbes().GetClosestProbes(renderer, &transform, kReflectionProbesBlend, closest);
    EXPECT_EQ(Describe(closest, {&own}), "0 1");

    // One registration is still left when the anchor dies. Update has to cope with that, and so
    // does the removal, which goes by the ID kept from before because the transform is gone.
    DestroyObjectHighLevel(&anchor);
    ReflectionProbeAnchorManager::Update();
    ReflectionProbeAnchorManager::RemoveAnchor(id);
}
