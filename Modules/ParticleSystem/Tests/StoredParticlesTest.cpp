#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Tests/Support/GameData/Particles.h"
#include "Tests/Support/GameData/SceneComponents.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using GameData::AsBehaviour;
using GameData::AsComponent;
using GameData::Field;
using GameData::StoredObject;

namespace
{
struct StoredParticlesTest : testing::Test, GameObjectSystem
{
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
        T& object = Make<T>();
        EXPECT_EQ(DescribeLayout(object), DescribeLayout(stored));
        EXPECT_EQ(WriteStored(object), StoredBytes(stored)) << stored.className;
    }

    /// Every number tells its place, and lies within what is allowed. All curves and gradients are in use.
    static void FillWithAllowedValues(Field& field, int& place)
    {
        if (field.name == "minMaxState")
            field = field.bits ? 2 : field.bits;
        if (field.type == "float")
            field = 0.06f + 0.0001f * float(++place);
        if (field.type == "MinMaxCurve" || field.type == "MinMaxGradient")
        {
            field["minMaxState"] = field.type == "MinMaxCurve" ? 2 : 3;
            for (const char* curve : {"maxCurve", "minCurve"})
                if (field.type == "MinMaxCurve")
                {
                    field[curve]["m_Curve"].Clear();
                    field[curve]["m_Curve"].Append()["time"] = 0.0f;
                }
        }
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
    ExpectDefaults<ParticleSystemRenderer>(AsComponent(GameData::ParticleSystemRenderer()));
    ExpectDefaults<ParticleSystemForceField>(AsBehaviour(GameData::ParticleSystemForceField()));

    StoredObject stored = AsComponent(GameData::ParticleSystem());
    int place = 0;
    for (Field& field : stored.fields)
        FillWithAllowedValues(field, place);
    stored["NoiseModule"]["octaveScale"] = 2.5f;
    ParticleSystem& system = Make<ParticleSystem>();
    ReadStored(system, stored);
    EXPECT_EQ(WriteStored(system), StoredBytes(stored));
}

TEST_F(StoredParticlesTest, ValuesAreBroughtIntoRange)
{
    StoredObject stored = AsComponent(GameData::ParticleSystem());
    stored["lengthInSec"] = 0.0f;
    stored["stopAction"] = 7;
    stored["ShapeModule"]["type"] = 25;
    stored["EmissionModule"]["m_BurstCount"] = 12;
    for (int i = 0; i < 12; ++i)
        stored["EmissionModule"]["m_Bursts"].Append()["countCurve"]["scalar"] = float(i);
    stored["NoiseModule"]["strength"]["scalar"] = 2e6f;
    stored["CollisionModule"]["m_Bounce"]["minScalar"] = -3.0f;
    ParticleSystem& system = Make<ParticleSystem>();
    ReadStored(system, stored);
    EXPECT_EQ(system.GetMainSettings().lengthInSec, 0.05f);
    EXPECT_EQ(system.GetMainSettings().stopAction, ParticleSystemStopAction::kCallback);
    ParticleSystemModules& modules = system.GetModules();
    EXPECT_EQ(modules.shape.type, ParticleShapeType::kSpriteRenderer);
    EXPECT_EQ(modules.emission.burstCount, 8);
    EXPECT_EQ(modules.emission.bursts[7].countCurve.GetScalar(), 7);
    EXPECT_EQ(modules.noise.strength.GetScalar(), 100000);
    EXPECT_EQ(modules.collision.bounce.GetMinScalar(), 0);
}
