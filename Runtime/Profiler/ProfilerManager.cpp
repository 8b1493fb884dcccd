/*
 * Holds the registry of profiler categories and markers, and drives the profiler's work at the
 * start and end of a frame. Static markers link themselves into a list as they are constructed;
 * the manager's constructor creates the built-in categories, then registers that list and
 * publishes itself, after which new markers register at once. Records made at run time come from a
 * pool that is freed only with the manager, so pointers to them stay good until then. Callback
 * mutexes are taken before the locks of the lists, and callbacks run without a list lock, so that
 * they may look things up or create more.
 */
#include "Runtime/Profiler/ProfilerManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Math/Rounding.h"
#include "Stavlex/Timer.h"

#include <iterator>

namespace
{
// Head of the list of static markers, newest first. It is null before constructors in other source
// files run, so they can link themselves in whatever order they come.
ProfilerMarker* s_NewestStaticMarker;

ProfilerMarker s_MainThread("Main Thread", kProfilerInternal, kMarkerInPlayer);

/// Tools look for them by name, and must find them. They have no samples.
[[maybe_unused]] ProfilerMarker s_FurtherMarkers[] = {
    {"Profiler.SerializeStats", kProfilerOverhead},    {"Profiler.CollectLegacyStats", kProfilerOverhead},
    {"Profiler.CollectAudioStats", kProfilerOverhead}, {"CollectGPUSamples", kProfilerOverhead},
    {"Profiler.Callstack", kProfilerInternal},         {"Profiler.WriteBuffer", kProfilerInternal},
};

constexpr uint32_t Color(uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha = 255)
{
    // Red goes into the lowest byte and alpha into the highest: Color(123, 158, 5) gives
    // 0xFF059E7B.
    return red | green << 8 | blue << 16 | alpha << 24;
}

constexpr uint32_t kColors[] = {
    Color(123, 158, 5),  Color(52, 136, 167), Color(46, 204, 113), Color(122, 123, 30),       Color(204, 112, 0),
    Color(90, 178, 188), Color(80, 160, 93),  Color(113, 66, 183), Color(162, 66, 183),       Color(136, 40, 7),
    Color(114, 104, 12), Color(197, 162, 6),  Color(178, 25, 76),  Color(100, 100, 100, 191), Color(97, 73, 133),
    Color(78, 201, 176), Color(78, 201, 240),
};

struct BuiltInCategory
{
    const char* name;
    uint16_t flags;
    // An index into kColors, which has entries 0 to 16.
    uint16_t colorIndex;
};

// The position becomes the category's id, because CreateCategory numbers them by the size of its
// list: "Render" gets 0, "Scripts" 1. Entries must therefore stand in the order of the built-in
// category constants, and a repeated name would shift the ids after it.
constexpr BuiltInCategory kBuiltInCategories[] = {
    {"Render", 3, 0},
    {"Scripts", 1, 1},
    {"Managed Jobs", 1, 1},
    {"Krall Jobs", 1, 2},
    {"Gui", 1, 3},
    {"Physics", 3, 4},
    {"Animation", 1, 5},
    {"Ai", 1, 3},
    {"Audio", 3, 6},
    {"Audio Job", 3, 7},
    {"Audio Update Job", 3, 8},
    {"Video", 3, 3},
    {"Particles", 1, 3},
    {"Lighting", 3, 9},
    {"Network", 3, 3},
    {"Loading", 1, 3},
    {"Other", 1, 3},
    {"GC", 1, 10},
    {"VSync", 1, 11},
    {"Overhead", 1, 3},
    {"PlayerLoop", 1, 3},
    {"Director", 1, 3},
    {"Vr", 1, 3},
    {"Memory", 3, 12},
    {"Internal", 1, 13},
    {"FileIO", 1, 3},
    {"UI Layout", 3, 14},
    {"UI Render", 3, 14},
    {"VFX", 1, 0},
    {"Build Interface", 1, 15},
    {"Input", 1, 16},
    {"Virtual Texturing", 3, 3},
    {"GPU", 1, 3},
    {"Physics2D", 3, 3},
    {"Network Operations", 3, 3},
    {"UI Details", 3, 3},
    {"Debug", 3, 3},
    {"Jobs", 3, 3},
};
// Catches a missing or extra entry, but not two that are swapped.
static_assert(std::size(kBuiltInCategories) == kProfilerBuiltInCategoryCount);

void StopRecordersOfScripts(void* manager)
{
    static_cast<ProfilerManager*>(manager)->GetRecorders().StopForUnloading();
}

// Before the start-up steps of everyone who creates markers or listens to them.
constexpr int32_t kProfilerOrder = -200;
// The new manager's address isn't kept here: its constructor stores it in s_Instance, where the
// cleanup step finds it again.
const InitializeCleanupRecord s_Record([](void*) { NewWithLabel<ProfilerManager>(kMemProfiler); },
                                       [](void*) { DeleteWithLabel(ProfilerManager::Get(), kMemProfiler); },
                                       kProfilerOrder);
} // namespace

ProfilerManager* ProfilerManager::s_Instance;

ProfilerMarker g_UninitializedProfilerMarker("<Uninitialized ProfilerMarker>", kProfilerInternal, kMarkerInPlayer);

// Works before and after the manager exists. Before, the marker only joins the list and waits for
// the manager's constructor; after, it is registered right away. The old head goes into
// m_NextStatic before this marker becomes the head, so the chain stays whole.
ProfilerMarker::ProfilerMarker(const char* name, uint16_t category, uint16_t flags)
    : m_Flags(flags), m_Category(category), m_Name(name), m_NextStatic(s_NewestStaticMarker)
{
    s_NewestStaticMarker = this;
    if (ProfilerManager* manager = ProfilerManager::Get())
        manager->RegisterMarker(*this);
}

ProfilerManager::ProfilerManager()
{
    for (const BuiltInCategory& category : kBuiltInCategories)
        CreateCategory(category.name, category.colorIndex, category.flags);
    for (ProfilerMarker* marker = s_NewestStaticMarker; marker; marker = marker->m_NextStatic)
    {
        // Forgets an id left from an earlier manager. InsertMarker numbers and lists only markers
        // without an id, so a stale one would keep the marker out of m_Markers.
        marker->m_Id = ProfilerMarker::kNoId;
        RegisterMarker(*marker);
    }
    s_Instance = this;
    GlobalCallbacks::Get().scriptingRuntimeStopping.Register(&StopRecordersOfScripts, this);
}

ProfilerManager::~ProfilerManager()
{
    // Must go before the manager does, or the stopping script runtime would call back with a dead
    // pointer.
    GlobalCallbacks::Get().scriptingRuntimeStopping.Unregister(&StopRecordersOfScripts, this);
    s_Instance = nullptr;
    // Static markers outlive the manager, so their pointers into its memory have to be cleared;
    // otherwise a later manager would start with dangling ones.
    for (ProfilerMarker* marker = s_NewestStaticMarker; marker; marker = marker->m_NextStatic)
    {
        // They lie in the pool.
        marker->m_Metadata = nullptr;
        marker->m_Counter = nullptr;
    }
}

// --- Categories ---

const ProfilerCategory& ProfilerManager::CreateCategory(const char* name, uint16_t colorIndex, uint16_t flags)
{
    ProfilerCategory* category;
    {
        ReadWriteLock::AutoWriteLock lock(m_CategoriesLock);
        // A name that is already known keeps its id, and no callback is made. Colour and flags
        // change only if the category was a placeholder, which then loses that flag; a second real
        // description has no effect.
        if (const auto found = m_CategoriesByName.find(name); found != m_CategoriesByName.end())
        {
            category = found->second;
            if (category->flags & kCategoryPlaceholder)
            {
                category->colorIndex = colorIndex;
                category->flags = (category->flags | flags) & ~kCategoryPlaceholder;
            }
            return *category;
        }
        category = new (m_Pool.Allocate(sizeof(ProfilerCategory)))
            ProfilerCategory{uint16_t(m_Categories.size()), flags, colorIndex, m_Pool.CopyName(name)};
        m_Categories.push_back(category);
        // The key is the pooled copy of the name, so the caller's string may go away afterwards.
        m_CategoriesByName.insert(category->name, category);
    }
    // Taken only after the list's lock has been released. AddCategoryCallback takes the two in the
    // opposite order, so holding both here could deadlock.
    Mutex::AutoLock lock(m_CategoryCallbacksMutex);
    m_CategoryCallbacks.Invoke(*category);
    return *category;
}

uint16_t ProfilerManager::GetCategoryByName(const char* name)
{
    ReadWriteLock::AutoReadLock lock(m_CategoriesLock);
    const auto found = m_CategoriesByName.find(name);
    // An unknown name falls back to the scripts category, as an unknown id does in GetCategory, so
    // callers needn't handle a failure.
    return found != m_CategoriesByName.end() ? found->second->id : uint16_t(kProfilerScripts);
}

const ProfilerCategory& ProfilerManager::GetCategory(uint16_t id)
{
    ReadWriteLock::AutoReadLock lock(m_CategoriesLock);
    return *m_Categories[id < m_Categories.size() ? id : uint16_t(kProfilerScripts)];
}

uint32_t ProfilerManager::GetCategoryColor(uint16_t colorIndex)
{
    // An index past the table gives the first colour: 17 is treated as 0.
    return kColors[colorIndex < std::size(kColors) ? colorIndex : 0];
}

// --- Markers ---

/// Returns the marker that already has this name and category, if there is one.
ProfilerMarker& ProfilerManager::InsertMarker(ProfilerMarker& marker)
{
    ReadWriteLock::AutoWriteLock lock(m_MarkersLock);
    // An existing entry is left alone and returned, so the caller learns which marker won by
    // comparing addresses. The key holds the marker's own name pointer, which must stay valid as
    // long as the map.
    const auto [entry, isNew] = m_MarkersByName.insert(MarkerKey{marker.m_Name, marker.GetCategory()}, &marker);
    if (isNew)
    {
        if (marker.GetId() == ProfilerMarker::kNoId) // else it is a placeholder that has found its category
        {
            // The id is the marker's index in m_Markers: with three markers listed, the next one
            // gets 3.
            marker.m_Id = int32_t(m_Markers.size());
            m_Markers.push_back(&marker);
        }
    }
    return *entry->second;
}

// Don't call this while holding m_MarkersLock: AddMarkerCallback takes the callback mutex first
// and the list lock second. Placeholders stay unannounced until GetOrCreateMarker gives them a
// real category. Listeners can hear of the same marker again, since SetMarkerMetadata also ends
// here.
void ProfilerManager::TellOfMarker(ProfilerMarker& marker)
{
    if (marker.GetFlags() & kMarkerPlaceholder)
        return;
    Mutex::AutoLock lock(m_MarkerCallbacksMutex);
    m_MarkerCallbacks.Invoke(marker);
}

void ProfilerManager::RegisterMarker(ProfilerMarker& marker)
{
    const ProfilerMarker& known = InsertMarker(marker);
    if (&known == &marker)
        TellOfMarker(marker);
    else
        marker.m_Id = known.GetId();
}

ProfilerMarker* ProfilerManager::FindMarker(uint16_t category, const char* name)
{
    ReadWriteLock::AutoReadLock lock(m_MarkersLock);
    if (category != kAnyCategory)
    {
        const auto found = m_MarkersByName.find(MarkerKey{name, category});
        return found != m_MarkersByName.end() ? found->second : nullptr;
    }
    // Without a category there is no full key, so the list is searched from the start, and the
    // oldest marker of that name wins.
    for (ProfilerMarker* marker : m_Markers)
        if (strcmp(marker->m_Name, name) == 0)
            return marker;
    return nullptr;
}

// Looks for the exact category first, then for the name alone, which is how a placeholder under
// another category is found. If "Load" exists as a real marker in one category and is requested in
// another, both searches end without a usable match and a second "Load" is created.
ProfilerMarker& ProfilerManager::GetOrCreateMarker(uint16_t category, const char* name, uint16_t flags)
{
    ProfilerMarker* found = FindMarker(category, name);
    if (!found)
        found = FindMarker(kAnyCategory, name);

    // A caller that doesn't know the category either is content with whatever marker has the name.
    if (found && (flags & kMarkerPlaceholder))
        return *found;
    if (found && (found->GetFlags() & kMarkerPlaceholder))
    {
        Mutex::AutoLock lock(m_MarkerCallbacksMutex);
        // Tested again under the mutex, since another thread may have completed the placeholder in
        // the meantime. The mutex stays locked until the callbacks have run, so AddMarkerCallback
        // sees the marker either as a placeholder or finished, not in between.
        if (found->GetFlags() & kMarkerPlaceholder)
        {
            found->m_Category = category;
            found->m_Flags = flags;
            // Enters the marker under its new category. It already has an id, so it keeps its
            // place in m_Markers.
            InsertMarker(*found);
            // Invoked directly because the mutex that TellOfMarker would take is already held.
            m_MarkerCallbacks.Invoke(*found);
        }
        return *found;
    }
    if (found && found->GetCategory() == category)
    {
        // The GPU flag follows the latest caller; the other flags stay as the first one set them.
        found->m_Flags = (found->GetFlags() & ~kMarkerGpu) | (flags & kMarkerGpu);
        return *found;
    }

    // The record is made before it is known to be needed. If another thread inserts the same key
    // first, this one stays unused in the pool until the manager goes, as single records can't be
    // given back.
    ProfilerMarker& marker = *new (m_Pool.Allocate(sizeof(ProfilerMarker))) ProfilerMarker(
        ProfilerMarker::OwnedByManager(), m_Pool.CopyName(name), category, flags);
    ProfilerMarker& known = InsertMarker(marker);
    if (&known == &marker)
        TellOfMarker(marker);
    return known; // another thread may have been quicker
}

// Describes the value at position index in the marker's samples. Descriptors form a linked list,
// and a negative index is ignored. Listeners are told afterwards, so they can pick up the new
// description.
void ProfilerManager::SetMarkerMetadata(ProfilerMarker& marker, int32_t index, const char* name, uint8_t type,
                                        uint8_t unit)
{
    if (index < 0)
        return;
    const auto create = [this]
    { return new (m_Pool.Allocate(sizeof(ProfilerMetadataDescriptor))) ProfilerMetadataDescriptor; };
    {
        ReadWriteLock::AutoWriteLock lock(m_MarkersLock);
        std::atomic<ProfilerMetadataDescriptor*>* link = &marker.m_Metadata;
        for (; index > 0; --index)
        {
            // Fills gaps on the way: index 2 on an empty list first creates records for 0 and 1,
            // which later calls can replace.
            if (!link->load())
                link->store(create());
            link = &link->load()->next;
        }
        // Takes the place of one that is there, which isn't changed itself: listeners may be reading it.
        ProfilerMetadataDescriptor* descriptor = create();
        // Takes over the rest of the chain. Replacing 1 in 0, 1, 2 makes the new record point to 2
        // before 0 is linked to it, so a reader sees either the old chain or the new one, both
        // complete. The old record stays in the pool for those still reading it.
        if (const ProfilerMetadataDescriptor* previous = link->load())
            descriptor->next = previous->next.load();
        descriptor->type = type;
        descriptor->unit = unit;
        descriptor->name = m_Pool.CopyName(name);
        link->store(descriptor);
    }
    TellOfMarker(marker);
}

// Returns a copy, so the caller can walk it without the lock while other threads add markers. The
// markers themselves are shared, not copied.
dynamic_array<ProfilerMarker*> ProfilerManager::GetMarkers()
{
    ReadWriteLock::AutoReadLock lock(m_MarkersLock);
    return m_Markers;
}

// --- Callbacks ---

void ProfilerManager::AddCategoryCallback(CategoryCallback callback, void* userData)
{
    // Held while registering and while telling of the existing categories, so none is missed: one
    // added after the copy is announced by CreateCategory once this mutex is free. One that was
    // added just before may be reported twice.
    Mutex::AutoLock lock(m_CategoryCallbacksMutex);
    m_CategoryCallbacks.Register(callback, userData);
    dynamic_array<ProfilerCategory*> categories;
    {
        // The list is copied under the lock and walked without it, because a callback that creates
        // a category needs the write lock.
        ReadWriteLock::AutoReadLock categoriesLock(m_CategoriesLock);
        categories = m_Categories;
    }
    for (const ProfilerCategory* category : categories)
        callback(userData, *category);
}

// Waits for callbacks running on another thread, since they hold the same mutex. After it returns
// they no longer use userData, so the caller may destroy it.
void ProfilerManager::RemoveCategoryCallback(CategoryCallback callback, void* userData)
{
    Mutex::AutoLock lock(m_CategoryCallbacksMutex);
    m_CategoryCallbacks.Unregister(callback, userData);
}

void ProfilerManager::AddMarkerCallback(MarkerCallback callback, void* userData)
{
    Mutex::AutoLock lock(m_MarkerCallbacksMutex);
    m_MarkerCallbacks.Register(callback, userData);
    // Walks a copy from GetMarkers, so a callback may create markers. Placeholders are skipped;
    // they are announced when they get their category.
    for (ProfilerMarker* marker : GetMarkers())
        if (!(marker->GetFlags() & kMarkerPlaceholder))
            callback(userData, *marker);
}

void ProfilerManager::RemoveMarkerCallback(MarkerCallback callback, void* userData)
{
    Mutex::AutoLock lock(m_MarkerCallbacksMutex);
    m_MarkerCallbacks.Unregister(callback, userData);
}

// Nothing is reported at once, unlike with categories and markers: the first call comes with the
// next StartFrame.
void ProfilerManager::AddFrameCallback(FrameCallback callback, void* userData)
{
    Mutex::AutoLock lock(m_FrameCallbacksMutex);
    m_FrameCallbacks.Register(callback, userData);
}

void ProfilerManager::RemoveFrameCallback(FrameCallback callback, void* userData)
{
    Mutex::AutoLock lock(m_FrameCallbacksMutex);
    m_FrameCallbacks.Unregister(callback, userData);
}

void ProfilerManager::StartFrame()
{
    // The recorders close the finished frame before the frame callbacks run, so a callback that
    // reads a recorder does so after the change of frame.
    m_Recorders.CloseFrame(ProfilerRecorders::kCpuFrame, Stavlex_Timer_GetHighPrecisionTimerTicks());
    m_Recorders.DeleteReleased();
    Mutex::AutoLock lock(m_FrameCallbacksMutex);
    m_FrameCallbacks.Invoke();
}

void StartProfilerFrame()
{
    if (ProfilerManager* manager = ProfilerManager::Get())
        manager->StartFrame();
    // The main thread's sample spans from one call of this function to the next, which covers the
    // whole frame. This works without a manager too, because the marker is a static object.
    s_MainThread.EndSample();
    s_MainThread.BeginSample();
}

// Has to run before the next StartProfilerFrame, which closes the recorders' frame: the counter
// values emitted here belong to the frame that is ending.
void EndProfilerFrame()
{
    if (ProfilerManager* manager = ProfilerManager::Get())
        manager->GetCounters().Flush();
}

// --- The pool ---

ProfilerManager::RecordPool::~RecordPool()
{
    // Frees the memory without running destructors for the records in it, so a type placed in the
    // pool must not own anything that needs releasing.
    for (char* block : m_Blocks)
        FreeWithLabel(block, kMemProfiler);
}

// Hands out pieces of large blocks from front to back; m_BlockEnd - m_Free is the next free place.
// Sizes are rounded up to 8, so 13 bytes take 16 and each place is aligned to 8 bytes, which is
// the most a record may require.
void* ProfilerManager::RecordPool::Allocate(size_t size)
{
    size = RoundUp(size, 8);
    Mutex::AutoLock lock(m_Mutex);
    // What is left of the old block is given up: with 24 bytes free, a request for 30 is rounded
    // to 32 and starts a new block. A request larger than kBlockSize gets a block of exactly its
    // size.
    if (size > m_Free)
    {
        m_Free = std::max(size, kBlockSize);
        m_BlockEnd = static_cast<char*>(AllocateWithLabel(m_Free, 16, kMemProfiler)) + m_Free;
        m_Blocks.push_back(m_BlockEnd - m_Free);
    }
    char* const place = m_BlockEnd - m_Free;
    m_Free -= size;
    return place;
}

const char* ProfilerManager::RecordPool::CopyName(const char* name)
{
    // One more byte for the terminating zero: "GC" needs 3 bytes and takes 8 in the pool. The name
    // must not be null.
    const size_t size = strlen(name) + 1;
    return static_cast<const char*>(memcpy(Allocate(size), name, size));
}
