#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/BaseClasses/ScriptingGCHandleOwner.h"

#include <atomic>

class Object;

/// Work in the background that scripts can wait for: loading a scene, a bundle, a web request.
///
/// It is counted by references and starts with one. The code that drives the operation keeps one, and so does the
/// wrapper that scripts see: either may release it first.
///
///     auto* operation = NewWithLabel<LoadSceneOperation>(kMemFile, kMemFile, scene, sceneFile, options);
///     operation->SetCompletionCallback(&ContinueCoroutine, behaviour, coroutine, &ReleaseCoroutine);
///     ...
///     operation->InvokeCompletionEvent();
///     operation->Release();
///
/// Callbacks belong to the main thread; references to any.
class AsyncOperation : public ScriptingGCHandleOwner
{
public:
    using CompletionCallback = void (*)(Object* object, void* userData);
    using Cleanup = void (*)(void* userData);

    /// The label under which the operation itself was allocated.
    explicit AsyncOperation(MemLabelId label) : m_MemLabel(label) {}

    void Retain() { m_RefCount.fetch_add(1, std::memory_order_relaxed); }
    void Release(); ///< the last one destroys the operation
    MemLabelId GetMemLabel() const { return m_MemLabel; }

    // The order of the virtual operations is part of the engine's interface.
protected:
    virtual ~AsyncOperation() { ClearCompletionCallback(); }

public:
    virtual bool IsDone() const = 0;
    virtual float GetProgress() const = 0;
    virtual int32_t GetPriority() const { return 0; }
    virtual void SetPriority(int32_t priority) {}
    virtual bool GetAllowSceneActivation() const { return true; }
    virtual void SetAllowSceneActivation(bool allow) {}

    /// Tells everyone who waits; called once, when the operation is done.
    virtual void InvokeCompletionEvent();

    /// The callback is bound to an object: without one, or once it is gone, only the cleanup runs. The cleanup runs in
    /// any case, exactly once.
    void SetCompletionCallback(CompletionCallback callback, const Object* object, void* userData, Cleanup cleanup);
    void SetCallbackObject(const Object* object);
    bool HasCompletionCallback() const { return m_Completion.callback != nullptr; }
    /// Call it when nobody waits any more.
    void ClearCompletionCallback();

private:
    struct Completion
    {
        CompletionCallback callback = nullptr; // null: nobody waits
        Cleanup cleanup = nullptr;
        void* userData = nullptr;
        int32_t objectID = 0;
    };

    MemLabelId m_MemLabel;
    std::atomic<int32_t> m_RefCount{1};
    Completion m_Completion;
};
