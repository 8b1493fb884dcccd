#include "Modules/Cloth/Solver/ClothSolver.h"
#include "Runtime/Math/QuaternionMath.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <gtest/gtest.h>

namespace
{
/// 2 units wide and deep, and as many particles each way. `isFixed` asks about x and z, from -1 to 1.
struct Sheet
{
    explicit Sheet(uint32_t size, const std::function<bool(float, float)>& isFixed, float height = 0) : size(size)
    {
        for (uint32_t i = 0; i < size * size; ++i)
        {
            const float x = float(i % size) * GetSpacing() - 1, z = float(i / size) * GetSpacing() - 1;
            particles.push_back(Float4{x, height, z, isFixed(x, z) ? 0.0F : 1.0F});
            if (i % size + 1 < size && i / size + 1 < size)
                for (const uint32_t corner : {0u, size, 1u, 1u, size, size + 1})
                    triangles.push_back(i + corner);
        }
    }
    float GetSpacing() const { return 2.0F / float(size - 1); }

    uint32_t size;
    dynamic_array<Float4> particles;
    dynamic_array<uint32_t> triangles;
};

bool IsFree(float, float)
{
    return false;
}
bool IsAtCorner(float x, float z)
{
    return z == -1 && std::abs(x) == 1;
}

float GetDistance(Float4 a, Float4 b)
{
    const Float4 way = a - b;
    return std::sqrt(way[0] * way[0] + way[1] * way[1] + way[2] * way[2]);
}

float GetLeastDistance(const ClothSimulation& cloth, Float4 place)
{
    float least = 1000;
    for (const Float4 particle : cloth.GetParticles())
        least = std::min(least, GetDistance(particle, place));
    return least;
}

void Simulate(ClothSimulation& cloth, int frames)
{
    for (int i = 0; i < frames; ++i)
        cloth.Simulate(0.02F);
}

/// Gives the cloth weight, and enough damping to come to rest soon.
void SetCalm(ClothSimulation& cloth)
{
    cloth.SetGravity({0, -10, 0});
    ClothSettings settings;
    settings.damping = 0.3F;
    cloth.SetSettings(settings);
}
} // namespace

TEST(ClothSolverTest, SheetsHangHoldTogetherAndSleep)
{
    const Sheet sheet(16, IsAtCorner);
    ClothSimulation cloth(sheet.particles, sheet.triangles);
    SetCalm(cloth);
    Simulate(cloth, 500);
    const std::span<const Float4> particles = cloth.GetParticles();
    EXPECT_EQ(GetDistance(particles[0], sheet.particles[0]), 0);
    EXPECT_NEAR(particles[255][1], -2, 0.1F); // straight down, below its corner
    for (uint32_t i = 0; i + 16 < 256; ++i)
        EXPECT_NEAR(GetDistance(particles[i], particles[i + 16]) / sheet.GetSpacing(), 1, 0.15F) << i;

    const std::vector<Float4> asleep(particles.begin(), particles.end());
    Simulate(cloth, 10);
    for (int i = 0; i < 256; ++i)
        EXPECT_EQ(GetDistance(asleep[i], particles[i]), 0);
    cloth.SetAcceleration({0, 0, 3});
    Simulate(cloth, 10);
    EXPECT_GT(particles[255][2], asleep[255][2] + 0.01F);

    Simulate(cloth, 500);
    const Float4 farAway[] = {{0, 90, 0, 0.3F}}, inside[] = {{asleep[120][0], asleep[120][1], asleep[120][2], 0.3F}};
    cloth.SetSpheres(farAway, false);
    Simulate(cloth, 500);
    cloth.SetSpheres(inside, true);
    Simulate(cloth, 1);
    EXPECT_GT(GetLeastDistance(cloth, inside[0]), 0.1F);
}

TEST(ClothSolverTest, SheetsSleepOnWhatTheyLieOn)
{
    const Sheet sheet(16, IsAtCorner);
    ClothSimulation cloth(sheet.particles, sheet.triangles);
    SetCalm(cloth);
    const Float4 ball[] = {{0, -0.6F, 0, 0.5F}};
    cloth.SetSpheres(ball, false);
    Simulate(cloth, 500);
    const std::vector<Float4> asleep(cloth.GetParticles().begin(), cloth.GetParticles().end());
    Simulate(cloth, 10);
    for (int i = 0; i < 256; ++i)
        EXPECT_EQ(GetDistance(asleep[i], cloth.GetParticles()[i]), 0);
}

TEST(ClothSolverTest, SheetsFallAsFastInUnevenFrames)
{
    const Sheet sheet(4, IsFree);
    ClothSimulation cloth(sheet.particles, sheet.triangles);
    cloth.SetGravity({0, -10, 0});
    for (int i = 0; i < 50; ++i)
        for (const float frame : {0.004F, 0.016F})
            cloth.Simulate(frame);
    EXPECT_NEAR(cloth.GetParticles()[5][1], -5, 0.2F);
}

TEST(ClothSolverTest, FramesThatMoveLeaveTheClothWhereItIs)
{
    const Sheet sheet(4, IsFree);
    for (const float inertia : {1.0F, 0.0F})
    {
        ClothSimulation cloth(sheet.particles, sheet.triangles);
        ClothSettings settings;
        settings.inertia = inertia;
        settings.sleepThreshold = 0;
        cloth.SetSettings(settings);
        Simulate(cloth, 1);
        for (int i = 1; i <= 50; ++i)
        {
            cloth.MoveFrame({0.001F * float(i * i), 0, 0}, EulerToQuaternion({0, 0.04F * float(i), 0}));
            Simulate(cloth, 1);
        }
        for (size_t i = 0; i < 16; ++i)
        {
            const Float4 place = inertia == 1 ? cloth.ToWorld(cloth.GetParticles()[i]) : cloth.GetParticles()[i];
            EXPECT_LT(GetDistance(place, sheet.particles[i]), 0.01F) << i;
        }
    }
}

TEST(ClothSolverTest, FliersWhoJumpKeepTheirClothAsItIs)
{
    const Sheet sheet(8, IsAtCorner);
    ClothSimulation resting(sheet.particles, sheet.triangles), flying(sheet.particles, sheet.triangles);
    resting.SetGravity({0, -10, 0});
    flying.SetGravity({0, -10, 0});
    for (int i = 0; i < 100; ++i)
    {
        const auto getPlace = [](float time) { return Vector3f(0.4F * time - (time < 50 ? 0 : 1024), 0, 0); };
        const Quaternionf direction = EulerToQuaternion({0, i < 50 ? 0 : 3.0F, 0});
        if (i % 50 == 0) // a while after the last simulation
            flying.TeleportFrame(getPlace(float(i) + 0.4F), direction);
        else
            flying.MoveFrame(getPlace(float(i)), direction);
        Simulate(resting, 1);
        Simulate(flying, 1);
    }
    for (size_t i = 0; i < 64; ++i)
        EXPECT_LT(GetDistance(resting.GetParticles()[i], flying.GetParticles()[i]), 0.05F) << i;
}

TEST(ClothSolverTest, NothingGoesThroughSpheresAndCapsules)
{
    // It goes much further in a step than it is large.
    const Sheet sheet(12, [](float x, float z) { return std::abs(x) == 1 && std::abs(z) == 1; });
    ClothSimulation cloth(sheet.particles, sheet.triangles);
    cloth.SetGravity({0, -10, 0});
    const Float4 above[] = {{-0.2F, 3, 0, 0.2F}, {0.2F, 3, 0, 0.2F}};
    const Float4 below[] = {{-0.2F, -0.1F, 0, 0.2F}, {0.2F, -0.1F, 0, 0.2F}};
    const ClothSimulation::SpherePair pairs[] = {{0, 1}, {1, 7}}; // there is no sphere 7
    cloth.SetCapsules(pairs);
    cloth.SetSpheres(above, false);
    Simulate(cloth, 50);
    cloth.SetSpheres(below, true);
    Simulate(cloth, 50);
    EXPECT_GT(GetLeastDistance(cloth, Float4{0, -0.1F, 0, 0}), 0.195F);
    const auto isAbove = [](Float4 p) { return std::abs(p[0]) < 0.2F && std::abs(p[2]) < 0.1F && p[1] > -0.1F; };
    EXPECT_TRUE(std::none_of(cloth.GetParticles().begin(), cloth.GetParticles().end(), isAbove));
}

/// A ball flies through the middle of it, and far beyond. Returns how far particles have got from where they began.
float GetLongestWayWithBall(ClothSimulation& cloth, const Sheet& sheet, float speed)
{
    float longest = 0;
    for (float height = -1; height < 8; height += speed)
    {
        const Float4 ball[] = {{0.05F, height, 0.1F, 0.2F}};
        cloth.SetSpheres(ball, height > -1);
        Simulate(cloth, 1);
        for (uint32_t i = 0; i < cloth.GetParticles().size(); ++i)
            longest = std::max(longest, GetDistance(cloth.GetParticles()[i], sheet.particles[i]));
    }
    return longest;
}

TEST(ClothSolverTest, BallsThatFlyOnDontTakeClothAlong)
{
    const Sheet net(13, [](float, float z) { return z == -1; });
    for (const float speed : {0.05F, 0.15F, 0.6F}) // the last one is a hard shot
    {
        ClothSimulation hanging(net.particles, net.triangles);
        const float ofNet = GetLongestWayWithBall(hanging, net, speed);
        EXPECT_TRUE(ofNet > 0.5F && ofNet < 4.6F) << speed << ": " << ofNet;
    }
}

TEST(ClothSolverTest, ParticlesStayWithinTheirLimits)
{
    const Sheet sheet(8, IsFree);
    ClothSimulation cloth(sheet.particles, sheet.triangles);
    cloth.SetGravity({0, -10, 0});
    const std::span<Float4> motion = cloth.motion.Edit(64), separation = cloth.separation.Edit(64);
    for (int i = 0; i < 64; ++i)
    {
        motion[i] = sheet.particles[i];
        motion[i][3] = 0.5F;
        separation[i] = sheet.particles[i] - Float4{0, 1, 0, 0};
        separation[i][3] = i % 8 < 4 ? 0.8F : 0;
    }
    Simulate(cloth, 100);
    for (int i = 0; i < 64; ++i)
    {
        EXPECT_LT(GetDistance(cloth.GetParticles()[i], motion[i]), 0.501F + (separation[i][3] > 0 ? 0.1F : 0));
        EXPECT_GT(GetDistance(cloth.GetParticles()[i], separation[i]), separation[i][3] - 0.001F);
    }
    EXPECT_NEAR(cloth.GetParticles()[63][1], -0.5F, 0.02F);
}

TEST(ClothSolverTest, ParticlesKeepTheirDistance)
{
    const Sheet lower(8, [](float, float) { return true; }), upper(8, IsFree, 0.3F);
    static bool s_MayCollide;
    ClothSolver solver([](const ClothSimulation&, const ClothSimulation&) { return s_MayCollide; });
    solver.interCollisionDistance = 0.25F;
    solver.interCollisionStiffness = 1;
    for (const bool mayCollide : {true, false})
    {
        s_MayCollide = mayCollide;
        ClothSimulation floor(lower.particles, lower.triangles), sheet(upper.particles, upper.triangles);
        sheet.SetGravity({0, -1, 0});
        sheet.TeleportFrame({0, 0, 0}, EulerToQuaternion({0, 1.57079633F, 0}));
        solver.Add(floor);
        solver.Add(sheet);
        for (int i = 0; i < 100; ++i)
        {
            solver.Simulate(0, 0.02F);
            solver.Simulate(1, 0.02F);
            solver.CollideCloths();
        }
        solver.Remove(floor);
        solver.Remove(sheet);
        EXPECT_EQ(sheet.GetParticles()[20][1] > 0.1F, mayCollide) << sheet.GetParticles()[20][1];
    }

    // Folded in the middle, until both halves would lie on each other.
    Sheet folded(12, IsFree);
    ClothSimulation cloth(folded.particles, folded.triangles);
    for (Float4& particle : folded.particles)
        particle = Float4{std::abs(particle[0]), particle[0] > 0 ? 0.02F : 0, particle[2], 1};
    cloth.PlaceParticles(folded.particles);
    ClothSettings settings;
    settings.selfCollisionDistance = 0.1F;
    settings.selfCollisionStiffness = 1;
    cloth.SetSettings(settings);
    Simulate(cloth, 20);
    EXPECT_GT(GetDistance(cloth.GetParticles()[0], cloth.GetParticles()[11]), 0.095F);

    // Asked for more room than the mesh gives, neighbours stay where they are.
    const Sheet sheet(12, IsFree);
    ClothSimulation dense(sheet.particles, sheet.triangles);
    settings.selfCollisionDistance = sheet.GetSpacing() * 3;
    dense.SetSettings(settings);
    Simulate(dense, 50);
    EXPECT_NEAR(GetDistance(dense.GetParticles()[0], dense.GetParticles()[1]), sheet.GetSpacing(), 0.01F);
}

TEST(ClothFabricTest, LinksOfAGroupHaveNoParticleInCommon)
{
    // A fan: more links meet in its middle than there are groups open at once.
    dynamic_array<Float4> particles;
    dynamic_array<uint32_t> triangles;
    constexpr uint32_t kSpokes = 100;
    particles.push_back(Float4{0, 0, 0, 0});
    for (uint32_t i = 0; i < kSpokes; ++i)
    {
        const float angle = float(i) * 0.5F; // several times round
        particles.push_back(Float4{std::cos(angle), std::sin(angle), float(i) * 0.001F, 1});
        if (i > 0)
            for (const uint32_t corner : {0u, i, i + 1})
                triangles.push_back(corner);
    }
    const ClothFabric fabric(particles, triangles);
    size_t stretching = 0;
    for (const auto& links : fabric.links)
        for (const ClothLinks& group : links)
            for (int i = 0; i < 4; ++i)
            {
                if (group.first[i] == particles.size())
                    continue;
                stretching += &links == &fabric.links[kClothStretching];
                for (int j = 0; j < i; ++j)
                    for (const uint32_t other : {group.first[j], group.second[j]})
                        EXPECT_TRUE(other != group.first[i] && other != group.second[i]);
            }
    EXPECT_EQ(stretching, kSpokes + kSpokes - 1);
    EXPECT_EQ(fabric.tethers.size(), kSpokes / 4);
}
