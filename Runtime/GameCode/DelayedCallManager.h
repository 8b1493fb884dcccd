#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/IntrusiveList.h"

#include <array>
#include <map>

enum DelayedCallMode : uint32_t
{
    kRunFixedFrameRate = 1,   ///< due in fixed steps
    kRunDynamicFrameRate = 2, ///< due in frames
    kRunStartupFrame = 4,     ///< due before a frame's first update
    kWaitForNextFrame = 8,    ///< never in the frame in which it was asked for
    kAfterSceneLoad = 16,
    kEndOfFrame = 32,
    kRunOnClearAll = 64, ///< once more when the engine stops
};

/// Calls functions for objects at a later time:
///
///     GetDelayedCallManager().CallDelayed(&Explode, bomb->GetInstanceID(), nullptr, nullptr, kRunDynamicFrameRate, 3);
///
/// Calls that are due at the same time run in the order in which they were asked for. When the object is gone, its
/// calls are dropped. Main thread only; callbacks may add and cancel calls.
class DelayedCallManager : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(DelayedCallManager, GlobalGameManager, 98)

public:
    /// Returns 1 when the cleanup should run after a call that does not repeat.
    using Callback = int32_t (*)(Object* object, void* userData);
    using Cleanup = void (*)(void* userData);
    using Predicate = bool (*)(void* userData, void* predicateData);

    using GlobalGameManager::GlobalGameManager;

    void MainThreadCleanup() override;

    /// Runs what is due in one of the modes.
    virtual void Update(uint32_t modeMask);

    /// A call with a repeat rate goes on until it is cancelled. Times are in seconds.
    void CallDelayed(Callback callback, int32_t instanceID, void* userData, Cleanup cleanup, uint32_t mode, float delay,
                     float repeatRate = 0);

    // A null predicate holds for every call.
    void CancelCallDelayed(int32_t instanceID, Callback callback, Predicate predicate = nullptr,
                           void* predicateData = nullptr);
    /// Cancels the calls with this data. Quick, however many calls the object has.
    void CancelCallWith(void* userData, int32_t instanceID, Callback callback);
    void CancelCallDelayed2(int32_t instanceID, Callback callback, Callback otherCallback);
    bool HasDelayedCall(int32_t instanceID, Callback callback, Predicate predicate = nullptr,
                        void* predicateData = nullptr);
    void ClearAll();

private:
    struct DelayedCall
    {
        int64_t frame; // not before this one
        float repeatRate;
        bool repeats;
        void* userData;
        Callback callback;
        Cleanup cleanup;
        int32_t instanceID;
        uint32_t mode;
        uint32_t stamp; // the pass in which it was asked for

        void CleanUp() const
        {
            if (cleanup)
                cleanup(userData);
        }
    };
    struct ScheduledCall;
    using Calls = std::multimap<double, ScheduledCall>; // by time; equal times keep their order

    struct ScheduledCall : DelayedCall
    {
        explicit ScheduledCall(const DelayedCall& call) : DelayedCall(call) {}

        Calls::iterator place;
        ListNode<ScheduledCall> node{this};     // in m_CallsByObject
        ListNode<ScheduledCall> dataNode{this}; // in m_CallsByData
    };
    using CallLists = std::array<IntrusiveList<ScheduledCall>, 4096>;

    /// One call of Update. A callback may load a scene, which runs another pass inside of this one.
    struct Pass
    {
        uint32_t number;
        Calls::iterator next;
        Pass* outer;
    };

    IntrusiveList<ScheduledCall>& GetCallsNear(int32_t instanceID);
    IntrusiveList<ScheduledCall>& GetCallsNear(const void* userData);
    void Add(double time, const DelayedCall& call);
    void StepOver(Calls::iterator call);
    void Remove(Calls::iterator call);
    void Run(Calls::iterator call, Object* object, int64_t frame);
    template <class Matches>
    void CancelMatching(const IntrusiveList<ScheduledCall>& calls, int32_t instanceID, Matches matches);

    Calls m_Calls;
    CallLists m_CallsByObject; // each list is for several instance IDs
    CallLists m_CallsByData;
    Pass* m_InnermostPass = nullptr; // of those that run
    uint32_t m_LastPass = 0;
};

inline DelayedCallManager& GetDelayedCallManager()
{
    return *static_cast<DelayedCallManager*>(GetManagerFromContext(kDelayedCallManager));
}
