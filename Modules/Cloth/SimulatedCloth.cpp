#include "Modules/Cloth/SimulatedCloth.h"

#include "Modules/Cloth/Cloth.h"
#include "Modules/Cloth/ClothManager.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinMeshInfo.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/XorshiftRandom.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

// What is done on the main thread, before the jobs of a frame. These are in ClothVertices.cpp.

static int32_t FindRendererID(const Cloth& cloth)
{
    return Object::PointerToID(cloth.GetGameObject().GetComponent<SkinnedMeshRenderer>());
}

SimulatedCloth::SimulatedCloth(Cloth& cloth, int32_t slot)
    : m_Cloth(cloth), m_Slot(slot), m_RendererID(FindRendererID(cloth))
{
}

SimulatedCloth::~SimulatedCloth()
{
    Stop();
    SetRunning(false);
}

SkinnedMeshRenderer* SimulatedCloth::FindRenderer() const
{
    return static_cast<SkinnedMeshRenderer*>(Object::FindLoaded(m_RendererID));
}

Mesh* SimulatedCloth::GetMesh() const
{
    const SkinnedMeshRenderer* renderer = FindRenderer();
    return renderer ? static_cast<Mesh*>(renderer->GetMesh()) : nullptr;
}

const dynamic_array<Vector3f>& SimulatedCloth::GetPositions() const
{
    GetClothManager()->WaitForJobs();
    return m_Mesh.positions;
}

const dynamic_array<Vector3f>& SimulatedCloth::GetNormals() const
{
    GetClothManager()->WaitForJobs();
    return m_Mesh.normals;
}

// --- When it runs ---

void SimulatedCloth::Start()
{
    GetClothManager()->WaitForJobs();
    m_IsWanted = m_MustReset = true;
}

void SimulatedCloth::Stop()
{
    GetClothManager()->WaitForJobs();
    m_IsWanted = false;
    if (SkinnedMeshRenderer* renderer = FindRenderer())
        renderer->SetClothSlot(SkinnedMeshRenderer::kNoCloth);
}

void SimulatedCloth::SetRunning(bool running)
{
    if (m_IsRunning == running)
        return;
    m_IsRunning = running;
    if (m_Simulation && running)
        GetClothManager()->GetSolver().Add(*m_Simulation);
    else if (m_Simulation)
        GetClothManager()->GetSolver().Remove(*m_Simulation);
}

void SimulatedCloth::SetSimulation(std::unique_ptr<ClothSimulation> simulation)
{
    if (m_Simulation && m_IsRunning)
        GetClothManager()->GetSolver().Remove(*m_Simulation);
    m_Simulation = std::move(simulation);
    m_Colliders.clear(); // this one has met nothing yet
    if (m_Simulation && m_IsRunning)
        GetClothManager()->GetSolver().Add(*m_Simulation);
}

void SimulatedCloth::StopFading()
{
    GetClothManager()->WaitForJobs();
    m_Fade = {};
}

void SimulatedCloth::Fade(bool enabled, float duration)
{
    GetClothManager()->WaitForJobs();
    m_Fade = {.isActive = true, .weight = enabled ? 0.0F : 1.0F, .target = enabled ? 1.0F : 0.0F, .duration = duration};
}

void SimulatedCloth::AdvanceTime(float time)
{
    if (m_Fade.isActive && m_Fade.weight != m_Fade.target)
    {
        const float step = m_Fade.duration > 0 ? time / m_Fade.duration : 1;
        m_Fade.weight = std::clamp(m_Fade.weight + (m_Fade.target > 0 ? step : -step), 0.0F, 1.0F);
    }
    else if (m_Fade.isActive)
    {
        m_Fade.isActive = false;
        if (m_Fade.target == 0)
            m_Cloth.SetEnabled(false);
    }
    SetRunning(m_IsWanted);
}

void SimulatedCloth::ClearTransformMotion()
{
    GetClothManager()->WaitForJobs();
    m_HasJumped = true;
}

// --- What it is made of ---

SimulatedCloth::MeshState SimulatedCloth::GetMeshState() const
{
    const SkinnedMeshRenderer* renderer = FindRenderer();
    const Mesh* mesh = renderer ? static_cast<Mesh*>(renderer->GetMesh()) : nullptr;
    if (!mesh)
        return {};
    const Vector3f scale = renderer->GetActualRootBone().GetWorldScaleLossy();
    const float smallest = std::min({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
    return {.version = renderer->GetMeshVersion(),
            .vertexCount = mesh->GetVertexCount(),
            .hasSize = smallest >= std::numeric_limits<float>::epsilon()};
}

ClothResult SimulatedCloth::UpdateMesh()
{
    const MeshState state = GetMeshState();
    if (state == m_MeshState && !m_Mesh.positions.empty())
        return ClothResult::kWorks;
    GetClothManager()->WaitForJobs();
    m_MeshState = state;
    m_Mesh = {};
    m_MustRebuild = m_HasFailed = true;
    const Mesh* mesh = GetMesh();
    if (!mesh)
        return ClothResult::kWaits;
    if (!state.hasSize)
    {
        LogWarningObject(m_Cloth.GetInstanceID(), "Cannot initialise Cloth: All scale components must be non-zero.");
        return ClothResult::kWaits;
    }
    if (!m_Mesh.Extract(*mesh))
    {
        LogErrorObject(m_Cloth.GetInstanceID(), "Cannot initialize Cloth: Unable to extract collision mesh.");
        return ClothResult::kLeaves;
    }
    m_Cloth.m_Coefficients.resize(m_Mesh.positions.size(), {});
    m_HasFailed = false;
    return ClothResult::kWorks;
}

ClothResult SimulatedCloth::ApplyChanges(const Vector3f& gravity)
{
    SkinnedMeshRenderer* renderer = FindRenderer();
    const bool isOn = m_IsWanted && m_IsRunning; // it starts and stops only when time passes
    if (!isOn || !renderer || (m_HasFailed && GetMeshState() == m_MeshState))
        return ClothResult::kWaits;
    renderer->ResolveMesh();
    renderer->SetClothSlot(m_Slot); // from now on it skins for us
    ClothResult result = UpdateMesh();
    if (result == ClothResult::kWorks && m_MustRebuild)
        result = Build(*renderer);
    m_HasFailed = result != ClothResult::kWorks;
    if (m_HasFailed)
    {
        SetSimulation(nullptr);
        renderer->SetClothSlot(SkinnedMeshRenderer::kNoCloth);
        return result;
    }
    if (std::exchange(m_HasNewSettings, false))
        ApplySettings();
    m_Simulation->SetGravity(m_Cloth.GetUseGravity() ? gravity : Vector3f::kZero);
    UpdateColliders(renderer->GetActualRootBone());
    return ClothResult::kWorks;
}

void SimulatedCloth::SettingsChanged(bool rebuild)
{
    GetClothManager()->WaitForJobs();
    m_HasNewSettings = true;
    m_MustRebuild |= rebuild;
    m_HasFailed = false; // it may work now
}

/// Builds the simulation from the pose of the bones.
ClothResult SimulatedCloth::Build(SkinnedMeshRenderer& renderer)
{
    SkinMeshInfo* skin = renderer.PrepareSkinInMemory();
    if (!skin)
    {
        LogErrorObject(
            m_Cloth.GetInstanceID(),
            "Unable skin the associated mesh with bone count: %d, Cloth component disabled. Please check that "
            "at least one of the bones is assigned.",
            int(renderer.GetBones().size()));
        return ClothResult::kLeaves;
    }
    DeformSkinnedMesh(*skin);
    FindVertices(*skin);
    ReleaseSkinMeshInfo(skin);

    dynamic_array<Float4> particles(m_Mesh.positions.size(), kMemTempAlloc);
    bool areAllFixed = true;
    for (size_t vertex = 0; vertex < m_Mesh.particles.size(); ++vertex)
    {
        const uint32_t particle = m_Mesh.particles[vertex];
        const Vector3f& place = m_Mesh.positions[particle] = m_VertexPositions[vertex];
        const bool isFixed = GetCoefficients(particle).maxDistance <= 0;
        particles[particle] = Float4{place.x, place.y, place.z, isFixed ? 0.0F : 1.0F};
        areAllFixed = areAllFixed && isFixed;
    }
    if (areAllFixed)
    {
        LogWarningObject(m_Cloth.GetInstanceID(), "Cannot bake Cloth: : All cloth particles are fixed.");
        return ClothResult::kWaits;
    }
    SetSimulation(std::make_unique<ClothSimulation>(particles, m_Mesh.triangles));
    m_Simulation->owner = this;
    m_MustRebuild = false;
    m_HasNewSettings = m_MustReset = true;
    return ClothResult::kWorks;
}

ClothConstrainCoefficients SimulatedCloth::GetCoefficients(uint32_t particle) const
{
    const auto& coefficients = m_Cloth.GetCoefficients();
    return particle < coefficients.size() ? coefficients[particle] : ClothConstrainCoefficients();
}

void SimulatedCloth::ApplySettings()
{
    m_Simulation->SetSettings(m_Cloth.GetSettings());
    const auto& colliding = m_Cloth.GetSelfAndInterCollisionIndices();
    m_Simulation->SetCollidingParticles(colliding);

    dynamic_array<ClothVirtualParticle> points(kMemTempAlloc);
    if (m_Cloth.GetUseVirtualParticles())
    {
        constexpr float kThird = 1.0F / 3;
        const auto& weights = m_Cloth.GetVirtualParticleWeights();
        const Vector3f place = weights.empty() ? Vector3f(kThird, kThird, kThird) : weights[0];
        const auto& own = m_Cloth.GetVirtualParticleIndices();
        const dynamic_array<uint32_t>& corners = own.size() < 3 ? m_Mesh.triangles : own;
        for (size_t i = 0; i + 2 < corners.size(); i += 3)
            points.push_back({{corners[i], corners[i + 1], corners[i + 2]}, place});
    }
    m_Simulation->SetVirtualParticles(points);
}

// --- What it meets ---

void SimulatedCloth::UpdateColliders(const Transform& root)
{
    const Vector3f position = root.GetPosition();
    const Quaternionf toRoot = Conjugate(root.GetRotation());
    dynamic_array<Float4> spheres(kMemTempAlloc);
    dynamic_array<ClothSimulation::SpherePair> capsules(kMemTempAlloc);
    dynamic_array<int32_t> colliders(kMemTempAlloc); // those of the spheres
    const auto add = [&](const Collider& collider, const Vector3f& center, float radius)
    {
        const Vector3f place = RotateVectorByQuat(toRoot, center - position);
        spheres.push_back(Float4{place.x, place.y, place.z, radius});
        colliders.push_back(collider.GetInstanceID());
        return uint32_t(spheres.size() - 1);
    };
    const auto findOrAdd = [&](const SphereCollider& sphere)
    {
        const auto known = std::find(colliders.begin(), colliders.end(), sphere.GetInstanceID());
        return known != colliders.end() ? uint32_t(known - colliders.begin())
                                        : add(sphere, sphere.GetWorldCenter(), sphere.GetWorldRadius());
    };

    for (const ClothSphereColliderPair& pair : m_Cloth.GetSphereColliders())
    {
        const SphereCollider *first = pair.first, *second = pair.second;
        first = first && first->GetGameObjectPtr() ? first : nullptr; // damaged files have colliders without one
        second = second && second->GetGameObjectPtr() ? second : nullptr;
        const uint32_t firstIndex = first ? findOrAdd(*first) : 0, secondIndex = second ? findOrAdd(*second) : 0;
        if (first && second && first != second)
            capsules.push_back({firstIndex, secondIndex});
    }
    for (const CapsuleCollider* capsule : m_Cloth.GetCapsuleColliders())
    {
        if (!capsule || !capsule->GetGameObjectPtr())
            continue;
        const CapsuleExtents extents = capsule->GetGlobalExtents();
        const Matrix4x4f place = capsule->CalculateTransform(); // along x
        const auto addEnd = [&](float x) { return add(*capsule, place.MultiplyPoint3({x, 0, 0}), extents.radius); };
        const uint32_t end = addEnd(extents.height / 2);
        capsules.push_back({end, addEnd(-extents.height / 2)});
    }

    const bool areSame = std::equal(colliders.begin(), colliders.end(), m_Colliders.begin(), m_Colliders.end());
    m_Colliders = colliders;
    m_Simulation->SetCapsules(capsules);
    m_Simulation->SetSpheres(spheres, areSame);
}

void SimulatedCloth::UpdateAcceleration(XorshiftRandom& random)
{
    Vector3f acceleration = m_Cloth.GetExternalAcceleration();
    const Vector3f& most = m_Cloth.GetRandomAcceleration();
    for (int axis = 0; axis < 3; ++axis)
        acceleration[axis] += random.RangeFloat(-most[axis], most[axis]);
    m_Simulation->SetAcceleration(acceleration);
}

// --- Vertices ---

/// Remembers where the root is as a step of the physics ends. PrepareFrame then counts only what moves it afterwards,
/// in the course of the frame.
void SimulatedCloth::EndStep()
{
    const SkinnedMeshRenderer* renderer = FindRenderer();
    if (!m_IsRunning || !renderer)
        return;
    const Transform& root = renderer->GetActualRootBone();
    const auto* body =
        static_cast<const Rigidbody*>(GetComponentInParent(root.GetGameObject(), Rigidbody::GetClassType()));
    if (body && body->GetInterpolation() != kDontInterpolate)
        return; // the root is shown on its way between two steps
    m_RootPosition = root.GetPosition();
    m_RootRotation = root.GetRotation();
}

bool SimulatedCloth::PrepareFrame(XorshiftRandom& random, float endOfSteps)
{
    SkinnedMeshRenderer& renderer = *FindRenderer();
    const bool isSeen = renderer.IsVisibleInScene() || renderer.GetUpdateWhenOffscreen();
    m_Skin = isSeen ? renderer.PrepareSkinInMemory() : nullptr;
    if (!m_Skin)
    {
        m_HasJumped = true;
        return false;
    }
    UpdateAcceleration(random);
    const Transform& root = renderer.GetActualRootBone();
    // The simulation ends with the last step, somewhere in the frame, and takes the root to where it was then. If it
    // went all the way each time, it would seem to speed up and slow down.
    const Vector3f positionBefore = std::exchange(m_RootPosition, root.GetPosition());
    const Quaternionf rotationBefore = std::exchange(m_RootRotation, root.GetRotation());
    const bool hasMoved = positionBefore != m_RootPosition || rotationBefore != m_RootRotation;
    m_EndPosition = hasMoved ? Lerp(positionBefore, m_RootPosition, endOfSteps) : m_RootPosition;
    m_EndRotation = hasMoved ? Slerp(rotationBefore, m_RootRotation, endOfSteps) : m_RootRotation;
    m_RootScale = root.GetWorldScaleLossy();
    m_MeshSize = Magnitude(GetMesh()->GetLocalBounds().m_Extent);
    return true;
}

void SimulatedCloth::FinishFrame()
{
    if (m_IsWanted && Upload())
        FindRenderer()->SetLocalAABB(m_LocalBounds);
}

bool SimulatedCloth::Upload()
{
    SkinnedMeshRenderer* renderer = FindRenderer();
    return renderer && renderer->UploadSkinnedVertices();
}
