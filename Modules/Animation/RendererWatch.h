#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Core/DynamicArray.h"

class Renderer;
class Transform;

/// The renderers on a game object and below it, for a component that need only move what is seen. Those that are added
/// later are found when they come into sight or are put there in sight, or when none of the others is seen any more.
class RendererWatch
{
public:
    /// Hears of each renderer that comes into sight, gets out of it, or is destroyed.
    using Callback = void (*)(void* owner, ObjectEvent event);

    RendererWatch(Callback callback, void* owner) : m_Callback(callback), m_Owner(owner) {}
    RendererWatch(const RendererWatch&) = delete;
    ~RendererWatch() { Stop(); }

    /// Starts over with the renderers that are there now.
    void Start(const Transform& root);
    void Stop();
    bool IsAnyVisible() const;
    /// Called when a renderer below the root has come into sight: it may be a new one.
    void Notice(Renderer& renderer);
    static bool IsAnyStarted() { return s_StartedCount > 0; }

private:
    static void OnRendererEvent(void* watch, Object* renderer, int32_t event);
    /// Adds the renderers that aren't watched yet.
    void Collect(const Transform& transform, const Object* ignored = nullptr);

    static inline uint32_t s_StartedCount = 0;

    const Callback m_Callback;
    void* const m_Owner;
    int32_t m_Root = 0; // instance ID of the transform; 0: it was not started
    dynamic_array<int32_t> m_Renderers{kMemAnimation};
};
