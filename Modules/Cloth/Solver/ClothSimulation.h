#pragma once

#include "Modules/Cloth/Solver/ClothCapsule.h"
#include "Modules/Cloth/Solver/ClothFabric.h"
#include "Modules/Cloth/Solver/ClothSettings.h"
#include "Modules/Cloth/Solver/NearPairs.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/Quaternionf.h"

#include <span>

/// A point of a triangle. It collides as particles do.
struct ClothVirtualParticle
{
    uint32_t corners[3];
    Vector3f weights; ///< their sum is 1
};

/// One piece of cloth: particles, and what holds them together and apart. All places are those in its frame, which
/// moves through the world:
///
///     ClothSimulation cloth(particles, triangles);
///     cloth.SetGravity({0, -9.81F, 0});
///     cloth.MoveFrame(position, rotation);             // at each frame
///     cloth.Simulate(0.02F);
///     draw(cloth.GetParticles());
///
/// One thread at a time.
class ClothSimulation
{
public:
    ClothSimulation(const dynamic_array<Float4>& particles, const dynamic_array<uint32_t>& triangles);

    void SetSettings(const ClothSettings& settings);
    // Both are along the axes of the world.
    void SetGravity(const Vector3f& gravity);
    void SetAcceleration(const Vector3f& acceleration); ///< is added to gravity

    // --- What it bumps into ---

    /// Spheres are a centre and a radius. With `haveMoved`, they move from their old places during the simulation.
    /// Otherwise they are new.
    void SetSpheres(std::span<const Float4> spheres, bool haveMoved);
    struct SpherePair
    {
        bool operator==(const SpherePair&) const = default;

        uint32_t first, second;
    };
    /// A capsule is everything between two spheres. Indices of spheres that don't exist do nothing.
    void SetCapsules(std::span<const SpherePair> capsules);
    /// Particles with corners that don't exist are left out.
    void SetVirtualParticles(std::span<const ClothVirtualParticle> particles);
    /// Only these particles collide with each other and with other cloths. An empty list stands for all.
    void SetCollidingParticles(std::span<const uint32_t> particles);

    // --- Its frame ---

    /// Tells where the cloth's frame will be when the next simulation is done.
    void MoveFrame(const Vector3f& position, const Quaternionf& rotation);
    /// Takes the cloth along to another place. It feels nothing of the way, nor of how fast the frame moves right after
    /// it.
    void TeleportFrame(const Vector3f& position, const Quaternionf& rotation);

    // --- Its particles ---

    uint32_t GetParticleCount() const { return m_ParticleCount; }
    /// Returns positions with their inverse masses.
    std::span<const Float4> GetParticles() const { return {m_Particles.data(), m_ParticleCount}; }
    /// Puts the particles at these places, at rest.
    void PlaceParticles(std::span<const Float4> positions);
    /// Spheres that particles must not leave, or must not enter. There is one for each particle.
    class Constraints
    {
    public:
        /// Returns the new values, all of which have to be written. They take effect bit by bit, until the next
        /// simulation is done.
        std::span<Float4> Edit(uint32_t count);
        void Clear();
        bool IsEmpty() const { return m_To.empty(); }
        Float4 operator[](size_t particle) const { return m_To[particle]; }

    private:
        friend class ClothSimulation;
        Float4 GetAt(size_t particle, float progress) const;
        bool HaveChanged() const;

        dynamic_array<Float4> m_From{kMemPhysics};
        dynamic_array<Float4> m_To{kMemPhysics};
    };
    Constraints motion;
    Constraints separation;

    void* owner = nullptr; ///< belongs to the cloth's maker

    /// Cloths sleep when all of their particles have been slow for a while, and nothing changes.
    void WakeUp() { m_RestTime = 0; }

    void Simulate(float time);

    // --- Meeting others ---

    Float4 ToWorld(Float4 place) const;
    Float4 FromWorld(Float4 place) const;
    /// Copies the particles that collide with those of any cloth.
    void GetCollidingParticles(dynamic_array<Float4>& particles) const;
    /// Takes these particles back with new positions, in the same order.
    void MoveCollidingParticles(std::span<const Float4> particles);

private:
    struct Frame
    {
        bool operator==(const Frame&) const = default;

        Vector3f position = Vector3f::kZero;
        Quaternionf rotation = Quaternionf::kIdentity;
    };

    bool IsDisturbed() const;
    void Settle();
    float GetLongestWay(const dynamic_array<Float4>& before) const;
    /// Returns how much of a value from 0 to 1 takes effect in such a time.
    float GetShare(float value, float time) const;

    void Step(int step, int count, const dynamic_array<Float4>& before);
    void MoveFreely();
    void SolveLinks(const dynamic_array<ClothLinks>& links, float share);
    void PullTethers(float stretch);
    void KeepInside(uint32_t particle);
    void KeepOutside();
    void FindCapsules();
    void Collide(const dynamic_array<Float4>& before);
    void CollideWithItself();
    void MarkTouching(uint32_t particle);

    const uint32_t m_ParticleCount;
    ClothFabric m_Fabric;
    ClothSettings m_Settings;
    Vector3f m_Gravity = Vector3f::kZero;
    Vector3f m_Acceleration = Vector3f::kZero;

    dynamic_array<Float4> m_MeshPlaces{kMemPhysics}; // where the particles lay when the cloth was made
    dynamic_array<Float4> m_Particles{kMemPhysics};  // the last one isn't moved by any link
    dynamic_array<Float4> m_Previous{kMemPhysics};
    dynamic_array<float> m_InverseMasses{kMemPhysics}; // those in m_Particles are less during a touch

    dynamic_array<Float4> m_Spheres{kMemPhysics};
    dynamic_array<Float4> m_PreviousSpheres{kMemPhysics};
    dynamic_array<SpherePair> m_Capsules{kMemPhysics};
    dynamic_array<ClothCapsule> m_Obstacles{kMemPhysics}; // capsules of this step
    dynamic_array<ClothVirtualParticle> m_VirtualParticles{kMemPhysics};
    dynamic_array<uint32_t> m_CollidingParticles{kMemPhysics};
    NearPairs m_NearPairs;

    // The cloth's frame goes from the first of these to the second. The third is where it is now.
    Frame m_From;
    Frame m_To;
    Frame m_Frame;
    Vector3f m_FrameVelocity = Vector3f::kZero;
    Quaternionf m_FrameTurn = Quaternionf::kIdentity; // how far the frame turned in the last step
    int m_TimesUntilSpeedIsKnown = 0; // simulations that are still to come before it, after a jump of the frame

    float m_Step = 0;           // the length of the present one, in seconds
    float m_LastStep = 0;       // that of the one before, or 0 if there was none
    float m_Begin = 0;          // where the step begins in the time that is simulated at once, from 0 to 1
    float m_End = 1;            // where it ends there
    bool m_IsSpeedKnown = true; // whether it is known how fast the frame was before this step

    float m_RestTime = 0;
    bool m_HasNewSettings = true;
};
