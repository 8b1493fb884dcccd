#pragma once

#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Profiler/ProfilerCounter.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/ProfilerRecorder.h"
#include "Runtime/Threads/Mutex.h"
#include "Runtime/Threads/ReadWriteLock.h"

enum ProfilerCategoryFlags : uint16_t
{
    kCategoryPlaceholder = 0x4, ///< looked up before it was created
};

struct ProfilerCategory
{
    uint16_t id;
    uint16_t flags;
    uint16_t colorIndex;
    const char* name;
};

/// Numbers every profiler marker and category and finds them by name, so that profilers can listen to them:
///
///     if (ProfilerManager* profiler = ProfilerManager::Get())
///         if (ProfilerMarker* marker = profiler->FindMarker(kProfilerLoading, "Loading.ReadObject"))
///             marker->AddListener(listener);
///
/// It lives from one of the engine's first start-up steps to one of its last. Numbers never change in between. From any
/// thread.
class ProfilerManager
{
public:
    /// Returns null before it is created and after it is destroyed.
    static ProfilerManager* Get() { return s_Instance; }

    ProfilerManager();
    ProfilerManager(const ProfilerManager&) = delete;
    ~ProfilerManager();

    /// Returns the category of that name, or makes one.
    const ProfilerCategory& CreateCategory(const char* name, uint16_t colorIndex, uint16_t flags);
    /// `kProfilerScripts` when there is none.
    uint16_t GetCategoryByName(const char* name);
    /// An unknown ID answers as `kProfilerScripts` does.
    const ProfilerCategory& GetCategory(uint16_t id);
    /// The bytes in memory are red, green, blue and alpha.
    static uint32_t GetCategoryColor(uint16_t colorIndex);

    static constexpr uint16_t kAnyCategory = 0xFFFF;

    /// Returns null when there is none. With kAnyCategory, it finds the first of that name that was registered.
    ProfilerMarker* FindMarker(uint16_t category, const char* name);
    /// With `kMarkerPlaceholder` among the flags, the marker may be looked up before anybody has created it; it is the
    /// same later.
    ProfilerMarker& GetOrCreateMarker(uint16_t category, const char* name, uint16_t flags);
    /// Static markers register themselves. If another marker has the same name and category, they share its number.
    void RegisterMarker(ProfilerMarker& marker);
    /// Describes the value at `index` of the marker's samples.
    void SetMarkerMetadata(ProfilerMarker& marker, int32_t index, const char* name, uint8_t type, uint8_t unit);
    dynamic_array<ProfilerMarker*> GetMarkers();

    // These callbacks hear at once of all that there is, and later of what is new. They may look things up, and must
    // not change the list that calls them.
    using CategoryCallback = void (*)(void* userData, const ProfilerCategory& category);
    using MarkerCallback = void (*)(void* userData, ProfilerMarker& marker);
    using FrameCallback = void (*)(void* userData);
    void AddCategoryCallback(CategoryCallback callback, void* userData);
    void RemoveCategoryCallback(CategoryCallback callback, void* userData);
    void AddMarkerCallback(MarkerCallback callback, void* userData); ///< also called when metadata changes
    void RemoveMarkerCallback(MarkerCallback callback, void* userData);
    void AddFrameCallback(FrameCallback callback, void* userData); ///< at the start of every frame
    void RemoveFrameCallback(FrameCallback callback, void* userData);

    ProfilerCounters& GetCounters() { return m_Counters; }
    ProfilerRecorders& GetRecorders() { return m_Recorders; }

    /// Gives memory for what must last as long as the manager.
    void* AllocateRecord(size_t size) { return m_Pool.Allocate(size); }

    void StartFrame();

private:
    /// Keeps small records and names until the manager is destroyed.
    class RecordPool
    {
    public:
        ~RecordPool();
        void* Allocate(size_t size);
        const char* CopyName(const char* name);

    private:
        static constexpr size_t kBlockSize = 16 * 1024;
        Mutex m_Mutex;
        dynamic_array<char*> m_Blocks{kMemProfiler};
        char* m_BlockEnd = nullptr; // the end of the last block
        size_t m_Free = 0;          // how many bytes before m_BlockEnd are free
    };

    struct MarkerKey
    {
        const char* name;
        uint16_t category;
        bool operator==(const MarkerKey& other) const
        {
            return category == other.category && strcmp(name, other.name) == 0;
        }
    };
    struct MarkerKeyHash
    {
        uint32_t operator()(const MarkerKey& key) const { return core::HashFnv1a(key.name) + key.category; }
    };

    ProfilerMarker& InsertMarker(ProfilerMarker& marker);
    void TellOfMarker(ProfilerMarker& marker);

    static ProfilerManager* s_Instance;

    RecordPool m_Pool;

    ReadWriteLock m_CategoriesLock;
    dynamic_array<ProfilerCategory*> m_Categories{kMemProfiler}; // by ID
    core::hash_map<const char*, ProfilerCategory*> m_CategoriesByName{kMemProfiler};

    ReadWriteLock m_MarkersLock;
    dynamic_array<ProfilerMarker*> m_Markers{kMemProfiler}; // by ID
    core::hash_map<MarkerKey, ProfilerMarker*, MarkerKeyHash> m_MarkersByName{kMemProfiler};

    Mutex m_CategoryCallbacksMutex;
    CallbackArray<const ProfilerCategory&> m_CategoryCallbacks{};
    Mutex m_MarkerCallbacksMutex;
    CallbackArray<ProfilerMarker&> m_MarkerCallbacks{};
    Mutex m_FrameCallbacksMutex;
    CallbackArray<> m_FrameCallbacks{};

    ProfilerCounters m_Counters{*this};
    ProfilerRecorders m_Recorders;
};

/// Stands in for null where scripts hand over a marker.
extern ProfilerMarker g_UninitializedProfilerMarker;

// These are called at the start and at the end of every frame of the player loop.
void StartProfilerFrame();
void EndProfilerFrame();
