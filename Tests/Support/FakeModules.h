/*
 * Lets engine code that talks to its audio, GUI, physics, VR and physics query modules run in a
 * test without the real ones. Each constructor passes the object to the setter of its interface,
 * and each destructor passes nullptr. No fake remembers what it is told, so setters have no effect
 * on getters, and results are mostly zero, false or null. Use one object of a kind at a time,
 * because the end of either of two would unregister the other as well.
 */
#pragma once

#include "Runtime/Graphics/Image.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Modules/IMGUIModuleInterface.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Modules/VRDeviceInterface.h"

// Modules that are there as long as the object lives, and do nothing. A test overrides what it wants to see called.

struct FakeAudio : AudioModuleInterface
{
    // Runs before the constructor of a derived test class. Until that has started, a call through
    // the interface reaches the bodies here and not the overrides.
    FakeAudio() { SetAudioModuleInterface(this); }
    // Sets nullptr and not the module that was there before, so a test that replaces a module has
    // to put it back itself.
    ~FakeAudio() { SetAudioModuleInterface(nullptr); }

    void SetListenerPause(bool paused) override {}
    void SetPaused(bool paused) override {}
    void FixedUpdate() override {}
    void Update() override {}
    uint64_t GetDSPClock() override { return 0; }
    int32_t GetOutputSampleRate() override { return 0; }
    // Zero, like the sample rate above. Code under test that divides by either needs an override.
    uint32_t GetDSPBufferSize() override { return 0; }
    // Hands the given time back, so that a caller which steps by the result still moves on: 0.02
    // gives 0.02.
    float GetDSPDeltaTime(float realSeconds) override { return realSeconds; }
    void PlayerQuits() override {}
    void UpdateVideoTextures() override {}
    void ScenesAreReplaced() override {}
    AudioClip* CreateAudioClip(IWWWStream&, core::string_ref url, const WebAudioClipOptions&) override
    {
        return nullptr;
    }
    bool IsKnownNonMPEGType(core::string_ref path) override { return false; }
    AudioCustomFilter* CreateCustomFilter(MonoBehaviour& script) override { return nullptr; }
    void DestroyCustomFilter(AudioCustomFilter* filter) override {}
    SoundKit::DSP* GetCustomFilterDSP(AudioCustomFilter& filter, Object& owner) override { return nullptr; }
    SoundKit::DSP* FindCustomFilterDSP(AudioCustomFilter& filter, Object& owner) override { return nullptr; }
    SoundKit::DSP* FindAnyCustomFilterDSP(AudioCustomFilter& filter) override { return nullptr; }
    void SetCustomFilterBypass(MonoBehaviour& script, bool isBypassed) override {}
    void ReapplySettings(AwakeFromLoadMode mode) override {}
    bool SelectOutputDriver(const GUID* device) override { return false; }
    void SetDefaultRecordingDevice(const GUID* device) override {}
    // Together with IsAudioDisabled below, this presents audio as available, although no clip,
    // filter or provider can be had from here.
    bool HasDevice() override { return true; }
    bool IsAudioDisabled() override { return false; }
    // Fits SampleProviderExists, which knows no id. A test that overrides one of them should
    // override the other too.
    AudioSampleProvider* AcquireSampleProvider(uint32_t id) override { return nullptr; }
    void ReleaseSampleProvider(AudioSampleProvider& provider) override {}
    bool SampleProviderExists(uint32_t id) override { return false; }
    void RemoveSampleProvider(uint32_t id) override {}
    void SetSampleProviderUsed(AudioSampleProvider& provider, bool isUsed) override {}
    // Zero frames, and `samples` is left unwritten: the caller must go by the count and not by the
    // buffer.
    uint32_t ConsumeSampleFrames(AudioSampleProvider&, float* samples, uint32_t sampleCount) override { return 0; }
    uint16_t GetSampleProviderChannelCount(AudioSampleProvider& provider) override { return 0; }
    uint32_t GetSampleProviderSampleRate(AudioSampleProvider& provider) override { return 0; }
    bool CanMix() override { return false; }
};

struct FakeGUI : IMGUIModuleInterface
{
    FakeGUI() { SetIMGUIModuleInterface(this); }
    ~FakeGUI() { SetIMGUIModuleInterface(nullptr); }

    bool DoOnGUI(int32_t, ObjectGUIState&, int32_t, int32_t, ScriptingMethodPtr, int32_t) override { return false; }
    // The node isn't put into a list, so the script stays unknown to this module.
    void AddGUIObject(ListNode<MonoBehaviour>& node) override {}
    uint32_t GetGUITargetDisplayMask(ScriptingClassPtr scriptClass) override { return 0; }
    void RepaintDisplay(int32_t display) override {}
    void ClearDeveloperConsole() override {}
    // The value is dropped: IsDeveloperConsoleEnabled is still false after true was set here, and
    // visibility below works the same way.
    void SetDeveloperConsoleEnabled(bool) override {}
    bool IsDeveloperConsoleEnabled() override { return false; }
    void SetDeveloperConsoleVisible(bool) override {}
    bool IsDeveloperConsoleVisible() override { return false; }
};

// A physics module with a single scene, 0, and without bodies or colliders to report.
struct FakePhysics : PhysicsModuleInterface
{
    FakePhysics() { SetPhysicsModuleInterface(this); }
    ~FakePhysics() { SetPhysicsModuleInterface(nullptr); }

    // Gives the default scene's handle each time, so IsDefaultPhysicsScene holds for a created
    // scene too. A test that must tell scenes apart has to override the scene methods together.
    uint32_t CreatePhysicsScene() override { return 0; }
    void ReleasePhysicsScene(uint32_t handle) override {}
    uint32_t GetDefaultPhysicsScene() const override { return 0; }
    bool IsDefaultPhysicsScene(uint32_t handle) const override { return handle == 0; }
    uint32_t GetPhysicsSceneOfGameObject(const GameObject&) const override { return 0; }
    Vector3f GetGravity() const override { return Vector3f::kZero; }
    void SyncTransformsIfAutomatic() override {}
    bool GetAutoSyncTransforms() const override { return false; }
    void SetAutoSyncTransforms(bool automatic, bool report) override {}

    // The visitor isn't called, which means that nothing overlaps the box.
    void OverlapBoxVisit(uint32_t, const Vector3f&, const Vector3f&, const Quaternionf&, uint32_t,
                         QueryTriggerInteraction, ColliderVisitor&) override
    {
    }
    // False comes with an unfilled description, so callers may read it only after true.
    bool DescribeCollider(const Component&, bool skipTriggers, ColliderDescription&) override { return false; }
    // Neither clears the array nor adds to it: entries from before the call remain.
    void GetCollidersInChildren(const GameObject&, bool, bool, dynamic_array<Collider*>&) override {}
    int32_t GetColliderMaterial(const Collider&) const override { return 0; }
    int32_t GetMeshColliderMesh(const Component&) const override { return 0; }
    void SetMeshColliderMesh(Component& meshCollider, Mesh* mesh) override {}
    void SetCapsuleColliderHeight(Component& collider, float height) override {}

    void SetBodyState(Rigidbody&, const RigidbodyState&) override {}
    // A value-initialized state, whatever SetBodyState was given.
    RigidbodyState GetBodyState(const Rigidbody&) const override { return {}; }
    Vector3f GetBodyVelocity(const Rigidbody&) const override { return Vector3f::kZero; }
    bool IsKinematic(const Rigidbody&) const override { return false; }
    // Leaves `velocity` as the caller set it and says so with false, while GetBodyVelocity above
    // has no such result and gives zero.
    bool GetRigidbodyVelocity(const GameObject&, Vector3f& velocity) const override { return false; }

    // Cooking makes no mesh here or in CookTriangles, so the release methods below have nothing to
    // free.
    CollisionMesh* CookCollisionMesh(const Mesh&, bool convex, uint32_t options, const Matrix4x4f&, uint32_t) override
    {
        return nullptr;
    }
    // `bytes` stays as it was; a caller that expects baked data finds none added.
    void BakeCollisionMesh(const Mesh&, bool convex, uint32_t options, dynamic_array<uint8_t>& bytes) override {}
    CollisionMesh* CookTriangles(std::span<const Vector3f>, const void*, size_t, bool has32BitIndices) override
    {
        return nullptr;
    }
    void ReleaseConvexCollisionMesh(CollisionMesh* mesh) override {}
    void ReleaseTriangleCollisionMesh(CollisionMesh* mesh) override {}
    physx::PxHeightField* CreateHeightField(const physx::PxHeightFieldDesc&) override { return nullptr; }
    void ReleasePhysicsObject(physx::PxBase&) override {}
};

/// A head-mounted display that nobody wears.
struct FakeVRDevice : VRDeviceInterface
{
    FakeVRDevice() { SetVRDeviceInterface(this); }
    ~FakeVRDevice() { SetVRDeviceInterface(nullptr); }

    bool RendersStereo() override { return false; }
    // One and not 0, so that a loop over the passes still runs once without stereo.
    int32_t GetRenderPassCount() override { return 1; }
};

// A world where no ray or particle hits anything. It is registered apart from FakePhysics: a test
// that needs both modules creates both objects.
struct FakePhysicsQueries : PhysicsQueryInterface
{
    FakePhysicsQueries() { SetPhysicsQueryInterface(this); }
    ~FakePhysicsQueries() { SetPhysicsQueryInterface(nullptr); }

    // Adds neither collisions nor forces to the arrays, so ApplyColliderForces gets nothing that
    // stems from here.
    void CollideParticlesWithWorld(uint32_t, const float (&)[4], std::span<const ParticleSweeps>, int32_t,
                                   const ParticleCollisionSettings&, dynamic_array<ParticleCollision>&,
                                   dynamic_array<ParticleForce>&) override
    {
    }
    void ApplyColliderForces(std::span<const ParticleForce>) override {}
    void CollideParticlesWithColliders(std::span<ParticleTriggerSweeps>, std::span<Collider* const>,
                                       ParticleTriggerMode) override
    {
    }
    // The hit is left unwritten and has meaning only after true.
    bool Raycast(uint32_t, const Ray&, uint32_t, QueryTriggerInteraction, RaycastHit&, float) override { return false; }
    void RaycastAll(uint32_t, const Ray&, uint32_t, QueryTriggerInteraction, dynamic_array<RaycastHit>&, float) override
    {
    }
    GameObject* GetColliderGameObject(int32_t colliderID) override { return nullptr; }
};
