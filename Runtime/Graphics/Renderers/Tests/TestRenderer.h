/*
 * Provides a minimal renderer type for tests, and the base fixture that creates such renderers in
 * a scene. The type registers an update callback that passes transform changes on to the renderers
 * and counts them, and it notes visibility changes in a trace. Trace and count are static, shared
 * by all instances, so the fixture resets them before each test.
 */
#pragma once

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"

#include <functional>
#include <gtest/gtest.h>
#include <string>

/// A box of 2 units. Writes down when it is seen, and may interfere then.
class TestRenderer : public Renderer
{
    DECLARE_NATIVE_CLASS(TestRenderer, Renderer, 5501)

public:
    static constexpr RendererType kType = kRendererUnknown; // no other class has it

    TestRenderer(MemLabelId label, ObjectCreationMode mode) : Renderer(label, mode, kType)
    {
        // Centre and extent: the box reaches from -1 to 1 on each axis.
        m_Data.localBounds = AABB(Vector3f::kZero, Vector3f(1, 1, 1));
    }

    void BecameVisible() override
    {
        // The base class goes first, so onSeen runs when the renderer has already handled the
        // change.
        Renderer::BecameVisible();
        Note("+");
    }
    void BecameInvisible() override
    {
        Renderer::BecameInvisible();
        Note("-");
    }

    static void InitializeClass() { RegisterRendererType(kType, {.update = &Update}); }

    static inline std::string s_Trace;
    static inline uint32_t s_UpdateCount;
    std::function<void()> onSeen;

private:
    void Note(const char* event)
    {
        // Entries end in a space: a renderer named "a" that appears and disappears leaves "+a -a
        // ".
        s_Trace += event + std::string(GetName()) + " ";
        if (onSeen)
            onSeen();
    }

    // Each change names a hierarchy and an index in it. The renderer is found from there through
    // the transform's game object, which therefore must have a TestRenderer.
    static void Update(void* record, uint32_t, const TransformChangeRecord* changes, uint32_t count)
    {
        for (uint32_t i = 0; i < count; ++i)
        {
            const TransformAccess transform = {changes[i].hierarchy, changes[i].index};
            const GameObject& gameObject = transform.hierarchy->transformPointers[transform.index]->GetGameObject();
            UpdateRendererTransform(*gameObject.GetComponent<TestRenderer>(), transform.GetLocalToWorldMatrix(),
                                    transform.hierarchy->GetCombinedTransformType(transform.index),
                                    *static_cast<RendererUpdateRecord*>(record));
            // The increment is atomic so that updates on several threads don't lose counts.
            std::atomic_ref(s_UpdateCount) += 1;
        }
    }
};

// The job threads are the first base, so they start before the game objects' system and end after
// it.
struct RendererSystem : JobThreads, GameObjectSystem
{
    RendererSystem()
    {
        TestRenderer::s_Trace.clear();
        TestRenderer::s_UpdateCount = 0;
    }

    static TestRenderer& Add(const char* name)
    {
        return *CreateActiveGameObjectWithComponents(name, {"Transform", "TestRenderer"})->GetComponent<TestRenderer>();
    }
    // Returns the trace and empties it, so the next call gives only what happened since.
    static std::string TakeTrace() { return std::exchange(TestRenderer::s_Trace, ""); }

    RendererScene& scene = GetRendererScene();
    CapturedLog log;
};
