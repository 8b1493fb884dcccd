/*
 * Passes the profiler's news of categories, markers, marker events and frames on to callbacks that
 * plug-ins register through a table of C functions. Category and marker callbacks occupy a place
 * in a small fixed array, whose address the profiler hands back to an adapter. Marker events have
 * a listener of their own per subscription, and removed ones are kept until a later frame's end.
 * Frame callbacks go straight to the profiler.
 */
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Profiler/ProfilerManager.h"

#include <algorithm>
#include <utility>

// How native plug-ins listen to the profiler. The second version has two functions more, which do nothing. 0 is
// success, -1 failure.

namespace
{
constexpr int32_t kSuccess = 0, kFailure = -1;

/// A category as plug-ins see it.
struct CategoryDescription
{
    uint16_t id;
    uint16_t flags;
    uint32_t color;
    const char* name;
};

using CategoryCallback = void (*)(const CategoryDescription* category, void* userData);
using MarkerCallback = void (*)(ProfilerMarker* marker, void* userData);
using EventCallback = decltype(ProfilerMarker::Listener::callback);
using FrameCallback = void (*)(void* userData);
using ThreadCallback = void (*)(const void* thread, void* userData);

/// A few subscribers of one kind. Each keeps its place, whose address the profiler knows.
template <class Callback>
class Subscribers
{
public:
    struct Subscriber
    {
        Callback callback;
        void* userData;
        enum State
        {
            // Must stay zero: m_Places is zero-initialized, which is what makes all places free at
            // the start.
            kFree,
            kSubscribed,
            kLeaving ///< may still be called
        } state;
    };

    /// Returns null when all places are taken.
    Subscriber* Add(Callback callback, void* userData)
    {
        Mutex::AutoLock lock(m_Mutex);
        // A place in state kLeaving is passed over, because the profiler may still call through it
        // and would otherwise find a new subscriber's callback with the old registration.
        Subscriber* place = Find([](const Subscriber& subscriber) { return subscriber.state == Subscriber::kFree; });
        // Filled under the lock and before the caller passes the address to the profiler, so the
        // adapter finds a complete subscriber on its first call.
        if (place)
            *place = {callback, userData, Subscriber::kSubscribed};
        return place;
    }

    /// Calls `end` with the subscriber before its place is free. Returns false when there is none.
    bool Remove(Callback callback, void* userData, void (*end)(void* subscriber))
    {
        // Both callback and user data must be equal, and null user data is no wildcard here. A
        // pair that was added twice has to be removed twice.
        return RemoveFirst([&](const Subscriber& subscriber)
                           { return subscriber.callback == callback && subscriber.userData == userData; },
                           end);
    }

    void RemoveAll(void (*end)(void* subscriber))
    {
        // Each round moves one subscriber out of kSubscribed, so the loop ends when none is left
        // in that state.
        while (RemoveFirst([](const Subscriber&) { return true; }, end))
            ;
    }

private:
    template <class Condition>
    Subscriber* Find(Condition condition)
    {
        Subscriber* found = std::find_if(std::begin(m_Places), std::end(m_Places), condition);
        return found != std::end(m_Places) ? found : nullptr;
    }

    /// The profiler is called without the lock: subscribers that it calls may come and go themselves.
    template <class Condition>
    bool RemoveFirst(Condition condition, void (*end)(void* subscriber))
    {
        Subscriber* leaving;
        {
            Mutex::AutoLock lock(m_Mutex);
            // Looking for kSubscribed and changing it to kLeaving under one lock lets just one of
            // two threads that remove the same subscriber go on to end it; the other gets false.
            leaving = Find([&](const Subscriber& subscriber)
                           { return subscriber.state == Subscriber::kSubscribed && condition(subscriber); });
            if (!leaving)
                return false;
            leaving->state = Subscriber::kLeaving;
        }
        // The callback and user data stay in the place until this returns, since the adapters read
        // them from there.
        end(leaving);
        Mutex::AutoLock lock(m_Mutex);
        // Only now may Add reuse the place, as the profiler has been told to drop its address.
        leaving->state = Subscriber::kFree;
        return true;
    }

    Mutex m_Mutex;
    // The places are part of the object and never move, unlike elements of a growing array. A
    // fifth subscriber of the same kind gets null from Add.
    Subscriber m_Places[4] = {};
};

void TellOfCategory(void* subscriber, const ProfilerCategory& category)
{
    const auto& told = *static_cast<Subscribers<CategoryCallback>::Subscriber*>(subscriber);
    // The description is on the stack and lasts for this one call, so a plug-in must copy the
    // fields it wants to keep. Flags are passed as 0, and the colour is looked up from the
    // category's index.
    const CategoryDescription description = {category.id, 0, ProfilerManager::GetCategoryColor(category.colorIndex),
                                             category.name};
    told.callback(&description, told.userData);
}

void TellOfMarker(void* subscriber, ProfilerMarker& marker)
{
    // The cast must name the same Subscribers type as the list the address came from: here
    // markers, above categories.
    const auto& told = *static_cast<Subscribers<MarkerCallback>::Subscriber*>(subscriber);
    told.callback(&marker, told.userData);
}

void EndCategorySubscription(void* subscriber)
{
    // The function and the address together must be the pair that was given to
    // AddCategoryCallback.
    ProfilerManager::Get()->RemoveCategoryCallback(&TellOfCategory, subscriber);
}

void EndMarkerSubscription(void* subscriber)
{
    ProfilerManager::Get()->RemoveMarkerCallback(&TellOfMarker, subscriber);
}

/// The plug-ins that listen to markers.
class EventSubscriptions
{
public:
    ~EventSubscriptions();

    void Add(ProfilerMarker& marker, EventCallback callback, void* userData);
    /// Null matches every marker and all user data. Returns false when there was none.
    bool Remove(ProfilerMarker* marker, EventCallback callback, void* userData);

    /// Another thread may be calling one that has just been removed: it goes at the end of the next frame.
    void DeleteRemoved();

private:
    // Each is an allocation of its own, so the listener's address holds while pointers to it move
    // between the three lists.
    struct Subscription
    {
        ProfilerMarker::Listener listener;
        ProfilerMarker* marker;
    };
    using List = dynamic_array<Subscription*>;

    static void DeleteAll(List& list);

    Mutex m_Mutex;
    List m_Subscriptions{kMemProfiler};
    List m_Removed{kMemProfiler};       // since the last frame's end
    List m_RemovedBefore{kMemProfiler}; // in the frame before
};

void EventSubscriptions::Add(ProfilerMarker& marker, EventCallback callback, void* userData)
{
    auto* subscription = NewWithLabel<Subscription>(kMemProfiler);
    // The listener is completed before AddListener below, because another thread may emit the
    // marker as soon as it is attached.
    subscription->listener.callback = callback;
    subscription->listener.userData = userData;
    subscription->marker = &marker;
    Mutex::AutoLock lock(m_Mutex);
    m_Subscriptions.push_back(subscription);
    marker.AddListener(subscription->listener);
}

bool EventSubscriptions::Remove(ProfilerMarker* marker, EventCallback callback, void* userData)
{
    Mutex::AutoLock lock(m_Mutex);
    const size_t countBefore = m_Subscriptions.size();
    for (size_t i = 0; i < m_Subscriptions.size();)
    {
        Subscription* subscription = m_Subscriptions[i];
        const ProfilerMarker::Listener& listener = subscription->listener;
        // User data is compared only when the caller gives some. With marker null and user data
        // null, everything registered with this callback goes; the callback itself always has to
        // match.
        if ((marker && subscription->marker != marker) || listener.callback != callback ||
            (userData && listener.userData != userData))
        {
            ++i;
            continue;
        }
        // Detached first, so that no new event reaches it, and then parked instead of deleted, as
        // a call that has already begun may still be using it.
        subscription->marker->RemoveListener(subscription->listener);
        m_Removed.push_back(subscription);
        // The last element takes the freed position, so i stays where it is. With A, B, C and A
        // removed, the list becomes C, B and index 0 is looked at again for C.
        m_Subscriptions.erase_swap_back(&m_Subscriptions[i]);
        // With a marker given, one call removes one subscription; duplicates need further calls.
        // Without one, the loop runs to the end.
        if (marker)
            break;
    }
    return m_Subscriptions.size() < countBefore;
}

void EventSubscriptions::DeleteRemoved()
{
    Mutex::AutoLock lock(m_Mutex);
    // What is removed during frame 5 is moved to m_RemovedBefore at the end of frame 5 and deleted
    // at the end of frame 6, so it outlives its removal by one whole frame.
    DeleteAll(m_RemovedBefore);
    // DeleteAll has just emptied m_RemovedBefore, so the swap also gives m_Removed an empty list
    // for the next frame.
    std::swap(m_Removed, m_RemovedBefore);
}

void EventSubscriptions::DeleteAll(List& list)
{
    for (Subscription* subscription : list)
        DeleteWithLabel(subscription, kMemProfiler);
    list.clear();
}

EventSubscriptions::~EventSubscriptions()
{
    // Markers may outlive the subscriptions, so the listeners are detached before their memory
    // goes. Those in the other two lists were detached in Remove.
    for (Subscription* subscription : m_Subscriptions)
        subscription->marker->RemoveListener(subscription->listener);
    for (List* list : {&m_Subscriptions, &m_Removed, &m_RemovedBefore})
        DeleteAll(*list);
}

// Owns all subscriptions and drives the delayed deletion by a frame callback of its own. The
// profiler must exist both when this is made and when it is destroyed, which is why the functions
// below check for it before they use s_Subscriptions.
struct ProfilerSubscriptions
{
    ProfilerSubscriptions() { ProfilerManager::Get()->AddFrameCallback(&OnFrame, this); }
    ~ProfilerSubscriptions()
    {
        // Goes first, so that OnFrame is no longer registered while the rest is taken down. The
        // event subscriptions follow last, in their member's destructor.
        ProfilerManager::Get()->RemoveFrameCallback(&OnFrame, this);
        categories.RemoveAll(&EndCategorySubscription);
        markers.RemoveAll(&EndMarkerSubscription);
    }
    static void OnFrame(void* self) { static_cast<ProfilerSubscriptions*>(self)->events.DeleteRemoved(); }

    Subscribers<CategoryCallback> categories;
    Subscribers<MarkerCallback> markers;
    EventSubscriptions events;
};
LazyStaticObject<ProfilerSubscriptions> s_Subscriptions(kMemProfiler, "Profiler", "PluginSubscriptions");

struct ProfilerCallbacksInterface
{
    int32_t (*registerCreateCategoryCallback)(CategoryCallback callback, void* userData);
    int32_t (*unregisterCreateCategoryCallback)(CategoryCallback callback, void* userData);
    int32_t (*registerCreateMarkerCallback)(MarkerCallback callback, void* userData);
    int32_t (*unregisterCreateMarkerCallback)(MarkerCallback callback, void* userData);
    int32_t (*registerMarkerEventCallback)(ProfilerMarker* marker, EventCallback callback, void* userData);
    int32_t (*unregisterMarkerEventCallback)(ProfilerMarker* marker, EventCallback callback, void* userData);
    int32_t (*registerFrameCallback)(FrameCallback callback, void* userData);
    int32_t (*unregisterFrameCallback)(FrameCallback callback, void* userData);
    int32_t (*registerCreateThreadCallback)(ThreadCallback callback, void* userData);
    int32_t (*unregisterCreateThreadCallback)(ThreadCallback callback, void* userData);
    // They stand at the end, so one table serves both versions: the functions before them have the
    // same positions in each.
    int32_t (*unused[2])(); // only in the second version
};

int32_t RegisterCreateCategoryCallback(CategoryCallback callback, void* userData)
{
    ProfilerManager* profiler = ProfilerManager::Get();
    // The null checks come first, so s_Subscriptions is not touched without a profiler. Failure
    // also means that all four places are taken.
    void* subscriber = profiler && callback ? s_Subscriptions->categories.Add(callback, userData) : nullptr;
    if (!subscriber)
        return kFailure;
    profiler->AddCategoryCallback(&TellOfCategory, subscriber);
    return kSuccess;
}

int32_t UnregisterCreateCategoryCallback(CategoryCallback callback, void* userData)
{
    return ProfilerManager::Get() && s_Subscriptions->categories.Remove(callback, userData, &EndCategorySubscription)
               ? kSuccess
               : kFailure;
}

int32_t RegisterCreateMarkerCallback(MarkerCallback callback, void* userData)
{
    ProfilerManager* profiler = ProfilerManager::Get();
    void* subscriber = profiler && callback ? s_Subscriptions->markers.Add(callback, userData) : nullptr;
    if (!subscriber)
        return kFailure;
    profiler->AddMarkerCallback(&TellOfMarker, subscriber);
    return kSuccess;
}

int32_t UnregisterCreateMarkerCallback(MarkerCallback callback, void* userData)
{
    if (!ProfilerManager::Get())
        return kFailure;
    // The result is not passed on: success says that there is a profiler, not that such a
    // subscriber was found. The category function above does report it.
    s_Subscriptions->markers.Remove(callback, userData, &EndMarkerSubscription);
    return kSuccess;
}

int32_t RegisterMarkerEventCallback(ProfilerMarker* marker, EventCallback callback, void* userData)
{
    // A marker is required here, whereas null means every marker when unregistering.
    if (!ProfilerManager::Get() || !marker || !callback)
        return kFailure;
    s_Subscriptions->events.Add(*marker, callback, userData);
    return kSuccess;
}

int32_t UnregisterMarkerEventCallback(ProfilerMarker* marker, EventCallback callback, void* userData)
{
    return ProfilerManager::Get() && s_Subscriptions->events.Remove(marker, callback, userData) ? kSuccess : kFailure;
}

int32_t RegisterFrameCallback(FrameCallback callback, void* userData)
{
    ProfilerManager* profiler = ProfilerManager::Get();
    if (!profiler || !callback)
        return kFailure;
    // The plug-in's function already has the form the profiler calls, so it needs no adapter and
    // no place, and the limit of four does not apply.
    profiler->AddFrameCallback(callback, userData);
    return kSuccess;
}

int32_t UnregisterFrameCallback(FrameCallback callback, void* userData)
{
    ProfilerManager* profiler = ProfilerManager::Get();
    if (!profiler)
        return kFailure;
    // As with markers, success does not tell whether the callback was registered.
    profiler->RemoveFrameCallback(callback, userData);
    return kSuccess;
}

/// The profiler keeps no list of threads.
int32_t RefuseThreadCallback(ThreadCallback, void*)
{
    return kFailure;
}

int32_t DoNothing()
{
    return kSuccess;
}

ProfilerCallbacksInterface s_Interface = {
    &RegisterCreateCategoryCallback, &UnregisterCreateCategoryCallback, &RegisterCreateMarkerCallback,
    &UnregisterCreateMarkerCallback, &RegisterMarkerEventCallback,      &UnregisterMarkerEventCallback,
    &RegisterFrameCallback,          &UnregisterFrameCallback,          &RefuseThreadCallback,
    &RefuseThreadCallback,           {&DoNothing, &DoNothing}};
// Both GUIDs lead to the same table, so a subscription made through one version can be ended
// through the other.
const PluginInterfaceRegistration s_Registration1({0x572FDB38CE3C4B1F, 0xA6071A9A7C4F52D8}, &s_Interface);
const PluginInterfaceRegistration s_Registration2({0x5DEB59E88F2D4571, 0x81E8583069A5E33C}, &s_Interface);
} // namespace
