#pragma once

#include "Modules/Cloth/ClothMesh.h"
#include "Modules/Cloth/Solver/ClothSimulation.h"
#include "Runtime/Core/StrideIterator.h"
#include "Runtime/Math/AABB.h"

#include <memory>

class Cloth;
struct ClothConstrainCoefficients;
class SkinnedMeshRenderer;
class Transform;
struct SkinMeshInfo;
struct XorshiftRandom;

/// How an attempt to make cloth has ended. The log tells what went wrong.
enum class ClothResult
{
    kWorks,
    kWaits, ///< there is no cloth until the mesh or the settings change
    kLeaves ///< it can't be simulated, unless it awakes again
};

/// A Cloth while it is simulated, or could be. Its particles lie in the space of the renderer's root bone, without that
/// bone's scale. In each frame they get to know where the bones would have them, move on, and take the vertices of the
/// renderer with them.
///
/// Belongs to the ClothManager. Main thread only, but for Skin and ReadBack.
class SimulatedCloth
{
public:
    SimulatedCloth(Cloth& cloth, int32_t slot);
    SimulatedCloth(const SimulatedCloth&) = delete;
    ~SimulatedCloth();

    // --- For the component ---

    Mesh* GetMesh() const; ///< the mesh of which the cloth is made
    // These return the particles as they are now.
    const dynamic_array<Vector3f>& GetPositions() const;
    const dynamic_array<Vector3f>& GetNormals() const;

    void Start();
    void Stop();
    void Fade(bool enabled, float duration);
    void StopFading();
    /// Called when settings have changed. With `rebuild`, the cloth is made anew, as its bones have it.
    void SettingsChanged(bool rebuild);
    /// Called when the root has been put elsewhere, and the cloth is not to feel it.
    void ClearTransformMotion();
    /// Looks whether the renderer has got another mesh.
    ClothResult UpdateMesh();

    // --- For the manager, in the order of a frame ---

    /// Called at the end of each fixed step.
    void EndStep();
    /// Starts, stops and fades the cloth by the time of the simulation.
    void AdvanceTime(float time);
    ClothResult ApplyChanges(const Vector3f& gravity);
    /// Returns false if nobody sees the cloth, or its bones are gone. `endOfSteps` tells how much of the frame had
    /// passed when its last fixed step ended, from 0 to 1.
    bool PrepareFrame(XorshiftRandom& random, float endOfSteps);
    void Skin();
    void ReadBack();
    void FinishFrame();
    /// Gives the renderer what ReadBack has written. Returns false if there is nothing.
    bool Upload();

    Cloth& GetCloth() const { return m_Cloth; }
    int32_t GetSlot() const { return m_Slot; }

private:
    struct Fading
    {
        bool isActive = false;
        float weight = 0; // how much the simulation counts
        float target = 1;
        float duration = 0.1F;
    };
    struct MeshState
    {
        bool operator==(const MeshState&) const = default;

        uint32_t version = 0;
        uint32_t vertexCount = 0;
        bool hasSize = false; // its root isn't scaled to nothing
    };

    SkinnedMeshRenderer* FindRenderer() const;
    MeshState GetMeshState() const;
    ClothResult Build(SkinnedMeshRenderer& renderer);
    void SetSimulation(std::unique_ptr<ClothSimulation> simulation);
    void SetRunning(bool running);
    ClothConstrainCoefficients GetCoefficients(uint32_t particle) const;
    void ApplySettings();
    void UpdateColliders(const Transform& root);
    void UpdateAcceleration(XorshiftRandom& random);
    void FindVertices(const SkinMeshInfo& info);
    void FeedConstraints();
    bool IsMirrored() const { return m_RootScale.x * m_RootScale.y * m_RootScale.z < 0; }

    Cloth& m_Cloth;
    const int32_t m_Slot;
    const int32_t m_RendererID;                      // an ID, as the renderer may be destroyed first
    std::unique_ptr<ClothSimulation> m_Simulation;   // belongs to the solver while it runs
    dynamic_array<int32_t> m_Colliders{kMemPhysics}; // the instance ID of each sphere's collider

    ClothMesh m_Mesh;
    MeshState m_MeshState; // as the mesh was when it was last looked at
    bool m_HasFailed = false;
    bool m_MustRebuild = true;
    bool m_HasNewSettings = true;
    bool m_MustReset = true;  // the cloth goes back to the pose of the bones at the next chance
    bool m_HasJumped = false; // it jumped or was hidden, and doesn't know where its root has gone
    bool m_IsWanted = false;
    bool m_IsRunning = false;
    Fading m_Fade;

    // These belong to the present frame.
    SkinMeshInfo* m_Skin = nullptr;
    Vector3f m_RootPosition = Vector3f::kZero;
    Quaternionf m_RootRotation = Quaternionf::kIdentity;
    Vector3f m_RootScale;
    Vector3f m_EndPosition; // where the root was when the last fixed step ended
    Quaternionf m_EndRotation;
    float m_MeshSize; // half of the mesh's diagonal
    StrideIterator<Vector3f> m_VertexPositions;
    StrideIterator<Vector3f> m_VertexNormals; // null if the mesh has none
    AABB m_LocalBounds = {Vector3f::kZero, Vector3f::kZero};
};
