/*
 * Checks that particle components read and write their stored form without loss, bring bad values
 * into range and understand older layouts. A test describes a component as a StoredObject, a tree
 * of named fields, edits it and reads it into an object from Make. It then looks at the object's
 * settings, or writes the object out again and compares bytes. Since a byte offset says little,
 * the fixture also turns a mismatch back into the name of a field.
 */
#include "GameData/Particles.h"
#include "GameData/SceneComponents.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

#include <algorithm>

using GameData::AsBehaviour;
using GameData::AsComponent;
using GameData::Field;
using GameData::StoredObject;

namespace
{
struct StoredParticlesTest : testing::Test, GameObjectSystem
{
    // Reset follows creation at once, so that tests start from the default values that
    // ExpectDefaults relies on.
    template <class T>
    static T& Make()
    {
        T& object = *MakeObject<T>();
        object.Reset();
        return object;
    }

    template <class T>
    static void ExpectDefaults(const StoredObject& stored)
    {
        // Layout and bytes are compared separately, because equal bytes could still come from
        // fields with other names or types.
        T& object = Make<T>();
        EXPECT_EQ(DescribeLayout(object), DescribeLayout(stored));
        EXPECT_EQ(WriteStored(object), StoredBytes(stored)) << stored.className;
    }

    /// Names the first field that differs.
    static void ExpectSame(const std::string& written, StoredObject& stored)
    {
        const std::string expected = StoredBytes(stored);
        // Both ends are passed, so a shorter or longer result counts as a difference too and
        // nothing is read past the end.
        const auto [a, b] = std::mismatch(written.begin(), written.end(), expected.begin(), expected.end());
        if (a == written.end() && b == expected.end())
            return;
        const auto place = size_t(b - expected.begin());
        // Finds the number that owns the differing byte by trial: it flips the bits of one number,
        // writes the whole object again and sees whether that byte changed. The lambda takes
        // itself as a parameter because it has no name to call itself by.
        const auto find = [&](auto find, Field& field, const std::string& path) -> bool
        {
            for (Field& child : field.children)
                if (field.kind == Field::Kind::Struct && find(find, child, path + "." + child.name))
                    return true;
            if (field.kind != Field::Kind::Number)
                return false;
            const uint64_t bits = std::exchange(field.bits, ~field.bits);
            const std::string changed = StoredBytes(stored);
            // The bits are put back before any return, so the search leaves stored as it was.
            field.bits = bits;
            // If the length changed, the bytes no longer line up and the trial says nothing. The
            // size test also has to come first to keep the index valid.
            if (changed.size() != expected.size() || changed[place] == expected[place])
                return false;
            ADD_FAILURE() << path << " differs";
            return true;
        };
        for (Field& field : stored.fields)
            if (find(find, field, field.name))
                return;
        // Reached when no number in nested structs owns the byte, for instance when the written
        // bytes merely go on past the expected end.
        ADD_FAILURE() << "They differ at " << place << " of " << expected.size() << ", " << written.size();
    }

    /// Every number tells its place, and lies within what is allowed. All curves and gradients are in use.
    static void FillWithAllowedValues(Field& field, int& place)
    {
        // The first float becomes 0.0601 and the next 0.0602, so two fields swapped in reading or
        // writing show up. The start of 0.06 also stays above 0.05, the least that lengthInSec may
        // be.
        if (field.type == "float")
            field = 0.06F + 0.0001F * float(++place);
        if (field.type == "MinMaxCurve" || field.type == "MinMaxGradient")
        {
            // The recursion below writes only floats, so the mode chosen here stays.
            field["minMaxState"] = field.type == "MinMaxCurve" ? 2 : 3;
            for (const char* curve : {"maxCurve", "minCurve"})
                if (field.type == "MinMaxCurve")
                {
                    field[curve]["m_Curve"].Clear();
                    field[curve]["m_Curve"].Append()["time"] = 0.0F;
                }
        }
        // Within a gradient only the colours are filled; its other fields keep their defaults.
        const bool isGradient = field.type == "Gradient";
        for (Field& child : field.children)
            if (field.kind == Field::Kind::Struct && !(isGradient && child.type != "ColorRGBA"))
                FillWithAllowedValues(child, place);
    }
};
} // namespace

TEST_F(StoredParticlesTest, EveryFieldIsStored)
{
    ExpectDefaults<ParticleSystem>(AsComponent(GameData::ParticleSystem()));
    StoredObject renderer = AsComponent(GameData::ParticleSystemRenderer());
    // The material list is emptied to match a renderer that has just been reset.
    renderer["m_Materials"].Clear();
    ExpectDefaults<ParticleSystemRenderer>(renderer);
    ExpectDefaults<ParticleSystemForceField>(AsBehaviour(GameData::ParticleSystemForceField()));

    StoredObject stored = AsComponent(GameData::ParticleSystem());
    int place = 0;
    for (Field& field : stored.fields)
        FillWithAllowedValues(field, place);
    // Set after the fill, which would otherwise overwrite it.
    stored["NoiseModule"]["octaveScale"] = 2.5F;
    ParticleSystem& system = Make<ParticleSystem>();
    // A round trip: a field that is skipped in reading falls back to its default, which then
    // differs from the filled value in the output.
    ReadStored(system, stored);
    ExpectSame(WriteStored(system), stored);
}

TEST_F(StoredParticlesTest, ValuesAreBroughtIntoRange)
{
    StoredObject stored = AsComponent(GameData::ParticleSystem());
    stored["lengthInSec"] = 0.0F;
    stored["stopAction"] = 7;
    stored["ShapeModule"]["type"] = 25;
    // Twelve bursts are stored but eight are kept. They are the first eight, so the last one has
    // scalar 7.
    stored["EmissionModule"]["m_BurstCount"] = 12;
    for (int i = 0; i < 12; ++i)
        stored["EmissionModule"]["m_Bursts"].Append()["countCurve"]["scalar"] = float(i);
    stored["NoiseModule"]["strength"]["scalar"] = 2e6F;
    stored["CollisionModule"]["m_Bounce"]["minScalar"] = -3.0F;
    ParticleSystem& system = Make<ParticleSystem>();
    ReadStored(system, stored);
    EXPECT_EQ(system.GetMainSettings().lengthInSec, 0.05F);
    EXPECT_EQ(system.GetMainSettings().stopAction, ParticleSystemStopAction::kCallback);
    ParticleSystemModules& modules = system.GetModules();
    EXPECT_EQ(modules.shape.type, ParticleShapeType::kSpriteRenderer);
    EXPECT_EQ(modules.emission.burstCount, 8);
    EXPECT_EQ(modules.emission.bursts[7].countCurve.GetScalar(), 7);
    EXPECT_EQ(modules.noise.strength.GetScalar(), 100000);
    EXPECT_EQ(modules.collision.bounce.GetMinScalar(), 0);
}

TEST_F(StoredParticlesTest, OldLayoutsAreUnderstood)
{
    StoredObject stored = AsComponent(GameData::ParticleSystem());
    stored.version = 3;
    // These fields are taken out so that the reader has to supply their values itself:
    // autoRandomSeed comes out false and the velocity mode kTransform.
    std::erase_if(stored.fields, [](const Field& field)
                  { return field.name == "autoRandomSeed" || field.name == "emitterVelocityMode"; });
    stored["randomSeed"] = 1234;
    // The older flag takes the place of the present field; false has to be read as world space.
    stored["moveWithTransform"] = GameData::Bool("moveWithTransform", false).Align();

    // Two constants were the first keys of two curves, times the scalar.
    Field rate = stored["EmissionModule"]["rateOverTime"];
    rate.name = "rate";
    rate.version = 1;
    rate["minMaxState"] = 3;
    rate["scalar"] = 3.0F;
    rate["minCurve"]["m_Curve"].Append()["value"] = 0.5F;
    rate["maxCurve"]["m_Curve"].Append()["value"] = 2.0F;
    stored["EmissionModule"].version = 2;
    // With m_Type 1 the single rate belongs to distance, so the rate over time must become 0. Its
    // constants are 3 * 0.5 = 1.5 and 3 * 2 = 6. No bursts are stored, so their count must be 0.
    stored["EmissionModule"].children = {GameData::Bool("enabled", true).Align(), GameData::Int("m_Type", 1), rate};

    Field& gradient = stored["ColorModule"]["gradient"];
    gradient.version = 1;
    gradient["minMaxState"] = 2;
    // The colour is packed into one integer with a byte per channel, where 0xFF is read as 1 and
    // 0x00 as 0.
    gradient["minColor"] = GameData::Struct("minColor", "ColorRGBA", {GameData::UInt("rgba", 0xFF0000FF)}).Version(2);

    ParticleSystem& system = Make<ParticleSystem>();
    // The stored layout differs from the present one, so it is read with its type tree, by which
    // fields can be matched.
    ReadStoredWithTypeTree(system, stored);
    const ParticleSystemMainSettings& settings = system.GetMainSettings();
    EXPECT_TRUE(settings.IsInWorldSpace());
    EXPECT_EQ(settings.emitterVelocityMode, ParticleSystemEmitterVelocityMode::kTransform);
    EXPECT_FALSE(settings.autoRandomSeed);
    EXPECT_EQ(settings.randomSeed, 1234u);
    const EmissionModule& emission = system.GetModules().emission;
    EXPECT_EQ(emission.rateOverTime.GetScalar(), 0);
    EXPECT_EQ(emission.rateOverDistance.GetMinScalar(), 1.5F);
    EXPECT_EQ(emission.rateOverDistance.GetScalar(), 6);
    EXPECT_EQ(emission.burstCount, 0);
    EXPECT_EQ(system.GetModules().color.gradient.minColor, ColorRGBAf(1, 0, 0, 1));
}
