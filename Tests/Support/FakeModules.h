#pragma once

#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Modules/PhysicsScenes.h"

// Modules that are there as long as the object lives, and do nothing. A test overrides what it wants to see called.

struct FakeAudio : AudioModuleInterface
{
    FakeAudio() { SetAudioModuleInterface(this); }
    ~FakeAudio() { SetAudioModuleInterface(nullptr); }

    void SetPaused(bool paused) override {}
    void PlayerQuits() override {}
    void ScenesAreReplaced() override {}
    bool HasDevice() override { return true; }
    AudioCustomFilter* CreateCustomFilter(MonoBehaviour& script) override { return nullptr; }
    void DestroyCustomFilter(AudioCustomFilter* filter) override {}
    AudioFilterDSP* GetCustomFilterDSP(AudioCustomFilter& filter, Object& owner) override { return nullptr; }
    void SetCustomFilterBypass(MonoBehaviour& script, bool isBypassed) override {}
};

struct FakePhysics : PhysicsModuleInterface
{
    FakePhysics() { SetPhysicsModuleInterface(this); }
    ~FakePhysics() { SetPhysicsModuleInterface(nullptr); }

    uint32_t CreatePhysicsScene() override { return 0; }
    void ReleasePhysicsScene(uint32_t handle) override {}
    uint32_t GetDefaultPhysicsScene() const override { return 0; }
    CollisionMesh* CookCollisionMesh(const Mesh&, bool convex, uint32_t options, const Matrix4x4f&, uint32_t) override
    {
        return nullptr;
    }
    CollisionMesh* CreateCookedMesh(bool convex, const void* bytes, size_t size) override { return nullptr; }
    void ReleaseConvexCollisionMesh(CollisionMesh* mesh) override {}
    void ReleaseTriangleCollisionMesh(CollisionMesh* mesh) override {}
    void SetCapsuleColliderHeight(Component& collider, float height) override {}
};
