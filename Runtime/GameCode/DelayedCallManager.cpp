/*
 * Keeps callbacks that are due at a later time and runs them from Update. The calls are sorted by
 * time, and each one is also linked into two hashed lists, by instance ID and by user data, so
 * that cancelling need not search them all. Callbacks may add or cancel calls, or even start
 * another Update: each pass under way records its next call, and whatever takes a call out of
 * m_Calls first moves on the passes that point to it.
 */
#include "Runtime/GameCode/DelayedCallManager.h"

#include "Runtime/Allocator/ManagedTempMemory.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Threads/CurrentThread.h"

#include <cmath>
#include <limits>

REGISTER_NATIVE_CLASS(DelayedCallManager, "Core")

void DelayedCallManager::MainThreadCleanup()
{
    ClearAll();
    Super::MainThreadCleanup();
}

/// A call that waits for fixed steps and frames alike counts from the clock that is behind.
static double GetBaseTime(uint32_t mode)
{
    // With fixed time at 1.00 and dynamic time at 1.01, a call for both counts from 1.00.
    const TimeManager& time = GetTimeManager();
    double base = std::numeric_limits<double>::max();
    if (mode & kRunFixedFrameRate)
        base = time.GetFixedTime().m_CurFrameTime;
    if (mode & kRunDynamicFrameRate)
        base = std::min(base, time.GetDynamicTime().m_CurFrameTime);
    return mode & (kRunFixedFrameRate | kRunDynamicFrameRate) ? base : time.GetCurTime();
}

/// Without this, one call with an odd delay would upset the order of all.
static double NeverIfNaN(double time)
{
    // Infinity sorts behind every finite time and is not reached by Update, so the call waits
    // until it is cancelled or cleared.
    return std::isnan(time) ? std::numeric_limits<double>::infinity() : time;
}

void DelayedCallManager::CallDelayed(Callback callback, int32_t instanceID, void* userData, Cleanup cleanup,
                                     uint32_t mode, float delay, float repeatRate)
{
    const double time = NeverIfNaN(GetBaseTime(mode) + delay);
    // Asked for in frame 10, such a call has to wait for frame 11; -1 holds nothing back.
    const int64_t frame = mode & kWaitForNextFrame ? GetTimeManager().GetFrameCount() + 1 : -1;
    Add(time, {.frame = frame,
               .repeatRate = repeatRate,
               .repeats = repeatRate != 0,
               .userData = userData,
               .callback = callback,
               .cleanup = cleanup,
               .instanceID = instanceID,
               .mode = mode,
               .stamp = m_LastPass});
}

/// The calls of the object and of a few others. Scripts that end cancel their calls, however many there are in all.
IntrusiveList<DelayedCallManager::ScheduledCall>& DelayedCallManager::GetCallsNear(int32_t instanceID)
{
    return m_CallsByObject[uint32_t(instanceID) / 2 % m_CallsByObject.size()]; // most instance IDs are even
}

IntrusiveList<DelayedCallManager::ScheduledCall>& DelayedCallManager::GetCallsNear(const void* userData)
{
    return m_CallsByData[reinterpret_cast<uintptr_t>(userData) / 16 % m_CallsByData.size()];
}

// The call stores its own place, so that a cancel that comes from either list can take it out of
// m_Calls without a search.
void DelayedCallManager::Add(double time, const DelayedCall& call)
{
    AssertMainThread();
    const auto place = m_Calls.emplace(time, call);
    place->second.place = place;
    GetCallsNear(call.instanceID).PushBack(place->second.node);
    GetCallsNear(call.userData).PushBack(place->second.dataNode);
}

/// Called before the call leaves its place.
void DelayedCallManager::StepOver(Calls::iterator call)
{
    for (Pass* pass = m_InnermostPass; pass; pass = pass->outer)
        if (pass->next == call)
            ++pass->next;
}

void DelayedCallManager::Remove(Calls::iterator call)
{
    StepOver(call);
    m_Calls.erase(call);
}

void DelayedCallManager::Update(uint32_t modeMask)
{
    AssertMainThread();
    ManagedTempMemScope scope;
    constexpr double kRounding = 1e-6; // five frames of 0.02 seconds are a hair less than 0.1
    const double time = GetTimeManager().GetCurTime() + kRounding;
    const int64_t frame = GetTimeManager().GetFrameCount();
    Pass pass = {++m_LastPass, m_Calls.end(), m_InnermostPass};
    m_InnermostPass = &pass;
    for (auto call = m_Calls.begin(); call != m_Calls.end() && call->first <= time; call = pass.next)
    {
        pass.next = std::next(call);
        const DelayedCall& due = call->second;
        // What CallDelayed adds during pass 5, or during a pass nested in it, carries stamp 5 or
        // more and waits; what it added before carries at most 4.
        const bool isNew = int32_t(due.stamp - pass.number) >= 0;
        if (!(due.mode & modeMask) || isNew || due.frame > frame)
            continue;
        if (Object* object = Object::FindLoaded(due.instanceID))
        {
            Run(call, object, frame);
            continue;
        }
        // Copied and removed before the cleanup, which may itself change m_Calls.
        const DelayedCall dropped = due;
        Remove(call);
        dropped.CleanUp();
    }
    m_InnermostPass = pass.outer;
}

// Works on a copy and takes the call out before running it, as the callback may change m_Calls. A
// repeat is put back first, which lets the callback cancel it.
void DelayedCallManager::Run(Calls::iterator call, Object* object, int64_t frame)
{
    const double time = call->first;
    DelayedCall due = call->second;
    Remove(call);
    if (due.repeats)
    {
        if (due.mode & kWaitForNextFrame)
            due.frame = frame + 1;
        // Counts from when the call was due, not from now: due at 1.0 with a rate of 0.5 and run
        // at 1.03, it comes again at 1.5.
        Add(NeverIfNaN(time + due.repeatRate), due);
    }
    // User data is cleaned up here only if the callback answers 1 and the call does not repeat.
    if (due.callback(object, due.userData) == 1 && !due.repeats)
        due.CleanUp();
}

template <class Matches>
void DelayedCallManager::CancelMatching(const IntrusiveList<ScheduledCall>& calls, int32_t instanceID, Matches matches)
{
    Calls cancelled; // cleanups may cancel others
    for (auto next = calls.begin(); next != calls.end();)
    {
        ScheduledCall& call = *next;
        ++next;
        if (call.instanceID != instanceID || !matches(call))
            continue;
        StepOver(call.place);
        // Extracting keeps the call alive, so it must leave both lists by hand; otherwise a
        // cleanup that cancels could meet it again.
        call.node.Unlink();
        call.dataNode.Unlink();
        cancelled.insert(m_Calls.extract(call.place));
    }
    for (const auto& [time, call] : cancelled)
        call.CleanUp();
}

void DelayedCallManager::CancelCallDelayed(int32_t instanceID, Callback callback, Predicate predicate,
                                           void* predicateData)
{
    CancelMatching(GetCallsNear(instanceID), instanceID,
                   [&](const DelayedCall& call)
                   { return call.callback == callback && (!predicate || predicate(call.userData, predicateData)); });
}

void DelayedCallManager::CancelCallWith(void* userData, int32_t instanceID, Callback callback)
{
    CancelMatching(GetCallsNear(userData), instanceID,
                   [&](const DelayedCall& call) { return call.callback == callback && call.userData == userData; });
}

void DelayedCallManager::CancelCallDelayed2(int32_t instanceID, Callback callback, Callback otherCallback)
{
    CancelMatching(GetCallsNear(instanceID), instanceID,
                   [&](const DelayedCall& call)
                   { return call.callback == callback || call.callback == otherCallback; });
}

bool DelayedCallManager::HasDelayedCall(int32_t instanceID, Callback callback, Predicate predicate, void* predicateData)
{
    // Several objects may share a list, so the ID is compared as well.
    for (const ScheduledCall& call : GetCallsNear(instanceID))
        if (call.instanceID == instanceID && call.callback == callback &&
            (!predicate || predicate(call.userData, predicateData)))
            return true;
    return false;
}

// Time and frame do not count here. Calls with kRunOnClearAll run if their object is loaded, and
// each call gets its cleanup, whatever the callback answers; repeats are not put back.
void DelayedCallManager::ClearAll()
{
    while (!m_Calls.empty()) // callbacks may ask for more
    {
        const DelayedCall call = m_Calls.begin()->second;
        Remove(m_Calls.begin());
        Object* object = call.mode & kRunOnClearAll ? Object::FindLoaded(call.instanceID) : nullptr;
        if (object)
            call.callback(object, call.userData);
        call.CleanUp();
    }
}
