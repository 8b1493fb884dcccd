#include "Runtime/Core/UnicodeConversion.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Profiler/ProfilerManager.h"
#include "Stavlex/Timer.h"

#include <algorithm>

namespace
{
ProfilerManager& GetProfiler()
{
    return *ProfilerManager::Get();
}

// Besides strings, names come as UTF-8 with a number of bytes, and as UTF-16 with a number of units.

core::string ToName(const uint8_t* bytes, int32_t count)
{
    return core::string(core::string_ref(reinterpret_cast<const char*>(bytes), size_t(std::max(count, 0))));
}

core::string ToName(const uint16_t* units, int32_t count)
{
    core::string name;
    core::ConvertUTF16ToUTF8String(units, size_t(std::max(count, 0)), name);
    return name;
}

// --- Categories ---

/// A category as scripts see it.
struct CategoryDescription
{
    uint16_t id;
    uint16_t flags;
    uint32_t color;
    int32_t reserved;
    int32_t nameLength;
    const char* name;
};
static_assert(sizeof(CategoryDescription) == 24);

uint16_t CreateCategory(const core::string& name, uint16_t color)
{
    return GetProfiler().CreateCategory(name.c_str(), color, 0).id;
}

CategoryDescription DescribeCategory(uint16_t id)
{
    const ProfilerCategory& category = GetProfiler().GetCategory(id);
    return {id,
            category.flags,
            ProfilerManager::GetCategoryColor(category.colorIndex),
            0,
            int32_t(strlen(category.name)),
            category.name};
}

void BindCategoryCalls()
{
    BindInternalCall<&CreateCategory>("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::CreateCategory");
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::CreateCategory__Unmanaged",
                     [](const uint8_t* name, int32_t length, uint16_t color)
                     { return CreateCategory(ToName(name, length), color); });
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::CreateCategory_Unsafe",
                     [](const uint16_t* name, int32_t length, uint16_t color)
                     { return CreateCategory(ToName(name, length), color); });
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::GetCategoryByName_Unsafe",
                     [](const uint16_t* name, int32_t length)
                     { return GetProfiler().GetCategoryByName(ToName(name, length).c_str()); });
    BindInternalCall<&DescribeCategory>(
        "Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::GetCategoryDescription_Injected");
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::GetCategoryColor_Injected",
                     [](uint16_t id, uint32_t& color)
                     { color = ProfilerManager::GetCategoryColor(GetProfiler().GetCategory(id).colorIndex); });
}

// --- Markers. Scripts hold their addresses; null stands for a marker of its own. ---

ProfilerMarker& OrUninitialized(ProfilerMarker* marker)
{
    return marker ? *marker : g_UninitializedProfilerMarker;
}

ProfilerMarker* CreateMarker(const core::string& name, uint16_t category, uint16_t flags, int32_t metadataCount)
{
    if (!(flags & kMarkerInPlayer))
        return nullptr;
    return &GetProfiler().GetOrCreateMarker(category, name.c_str(), flags | kMarkerFromScript);
}

ProfilerMarker* FindMarker(const char* name)
{
    ProfilerMarker* marker = GetProfiler().FindMarker(ProfilerManager::kAnyCategory, name);
    return marker && !(marker->GetFlags() & kMarkerPlaceholder) ? marker : nullptr;
}

void SetMarkerMetadata(ProfilerMarker* marker, int32_t index, const core::string& name, uint8_t type, uint8_t unit)
{
    GetProfiler().SetMarkerMetadata(OrUninitialized(marker), index, name.c_str(), type, unit);
}

bool IsMeasuredOnDevice(ProfilerMarker& marker)
{
    return (marker.GetFlags() & kMarkerGpu) && marker.HasListeners(ProfilerMarker::kGpuSamples);
}

void BeginSample(ProfilerMarker* marker)
{
    OrUninitialized(marker).BeginSample();
    if (marker && IsMeasuredOnDevice(*marker))
        GetGfxDevice()->BeginProfileEvent(marker, 0);
}

void EndSample(ProfilerMarker* marker)
{
    OrUninitialized(marker).EndSample();
    if (marker && IsMeasuredOnDevice(*marker))
        GetGfxDevice()->EndProfileEvent(marker);
}

template <ProfilerEvent kEvent>
void EmitWithMetadata(ProfilerMarker* marker, int32_t count, const ProfilerMetadataValue* data)
{
    OrUninitialized(marker).Emit(kEvent, uint16_t(std::max(count, 0)), data);
}

void BindMarkerCalls()
{
    BindInternalCall<&CreateMarker>("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::CreateMarker");
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::CreateMarker__Unmanaged",
                     [](const uint8_t* name, int32_t length, uint16_t category, uint16_t flags, int32_t metadataCount)
                     { return CreateMarker(ToName(name, length), category, flags, metadataCount); });
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::CreateMarker_Unsafe",
                     [](const uint16_t* name, int32_t length, uint16_t category, uint16_t flags, int32_t metadataCount)
                     { return CreateMarker(ToName(name, length), category, flags, metadataCount); });
    BindInternalCall<&FindMarker>("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::GetMarker");
    BindInternalCall<&SetMarkerMetadata>("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::SetMarkerMetadata");
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::SetMarkerMetadata__Unmanaged",
                     [](ProfilerMarker* marker, int32_t index, const uint8_t* name, int32_t length, uint8_t type,
                        uint8_t unit) { SetMarkerMetadata(marker, index, ToName(name, length), type, unit); });
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::SetMarkerMetadata_Unsafe",
                     [](ProfilerMarker* marker, int32_t index, const uint16_t* name, int32_t length, uint8_t type,
                        uint8_t unit) { SetMarkerMetadata(marker, index, ToName(name, length), type, unit); });

    BindInternalCall<&BeginSample>("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::BeginSample");
    BindInternalCall<&EndSample>("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::EndSample");
    BindInternalCall<&EmitWithMetadata<kProfilerBegin>>(
        "Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::BeginSampleWithMetadata");
    BindInternalCall<&EmitWithMetadata<kProfilerSingle>>(
        "Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::SingleSampleWithMetadata");
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::Internal_BeginWithObject",
                     [](ProfilerMarker* marker, const Object* context) { OrUninitialized(marker).BeginSample(); });
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::Internal_GetName",
                     [](ProfilerMarker*) { return ""; });

    // Only a recording would show how samples of several threads belong together.
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::CreateFlow", [](uint16_t) { return 0u; });
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::FlowEvent", [](uint32_t, int32_t) {});

    BindInternalCall<&Stavlex_Timer_GetHighPrecisionTimerTicks>(
        "Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::get_Timestamp");
    BindInternalCall<&Stavlex_Timer_GetTicksToNanosecondsConversionRatio>(
        "Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::get_TimestampToNanosecondsConversionRatio_Injected");
}

// --- Counters. Scripts write into the value, with which the counter begins. ---

ProfilerCounter* CreateCounter(ProfilerCounter*& result, const core::string& name, uint16_t category, uint16_t flags,
                               uint8_t dataType, uint8_t unit, int32_t valueSize, uint16_t options)
{
    static_assert(offsetof(ProfilerCounter, value) == 0);
    constexpr uint16_t kKnownOptions = kCounterFlushEachFrame | kCounterResetWhenFlushed | kCounterInlineValue;
    result = GetProfiler().GetCounters().Create({.name = name.c_str(),
                                                 .category = category,
                                                 .markerFlags = uint16_t(flags | kMarkerFromScript),
                                                 .dataType = dataType,
                                                 .unit = unit,
                                                 .valueSize = uint32_t(valueSize),
                                                 .flags = uint16_t(options & kKnownOptions)});
    return result;
}

ProfilerCounter* CreateUnmanagedCounter(ProfilerCounter*& result, const uint8_t* name, int32_t length,
                                        uint16_t category, uint16_t flags, uint8_t dataType, uint8_t unit,
                                        int32_t valueSize, uint16_t options)
{
    return CreateCounter(result, ToName(name, length), category, flags, dataType, unit, valueSize, options);
}

ProfilerCounter* CreateUnsafeCounter(ProfilerCounter*& result, const uint16_t* name, int32_t length, uint16_t category,
                                     uint16_t flags, uint8_t dataType, uint8_t unit, int32_t valueSize,
                                     uint16_t options)
{
    return CreateCounter(result, ToName(name, length), category, flags, dataType, unit, valueSize, options);
}

void FlushCounterValue(ProfilerCounter* counter)
{
    if (counter)
        counter->Flush();
}

void BindCounterCalls()
{
    BindInternalCall<&CreateCounter>("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::CreateCounterValue");
    BindInternalCall<&CreateUnmanagedCounter>(
        "Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::CreateCounterValue__Unmanaged");
    BindInternalCall<&CreateUnsafeCounter>(
        "Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::CreateCounterValue_Unsafe");
    BindInternalCall<&FlushCounterValue>("Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility::FlushCounterValue");
}

// --- What recorders can record: markers, and among them those of counters ---

ProfilerMarker* const kNoMarker = reinterpret_cast<ProfilerMarker*>(-1);

/// A marker as scripts see it.
struct MarkerDescription
{
    uint16_t category;
    uint16_t flags;
    uint8_t dataType;
    uint8_t unit;
    int32_t reserved;
    int32_t nameLength;
    const char* name;
};
static_assert(sizeof(MarkerDescription) == 24);

MarkerDescription DescribeMarker(ProfilerMarker* const& handle)
{
    const ProfilerMarker& marker = OrUninitialized(handle != kNoMarker ? handle : nullptr);
    return {marker.GetCategory(),
            marker.GetFlags(),
            marker.GetDataType(),
            marker.GetUnit(),
            0,
            int32_t(strlen(marker.GetName())),
            marker.GetName()};
}

void GetAvailableMarkers(ScriptingObjectPtr list, ScriptingExceptionPtr* exception)
{
    if (!list)
    {
        *exception = CreateArgumentNullException("outRecorderHandleList");
        return;
    }
    dynamic_array<ProfilerMarker*> markers = GetProfiler().GetMarkers();
    erase_if(markers, [](const ProfilerMarker* marker)
             { return (marker->GetFlags() & (kMarkerInPlayer | kMarkerPlaceholder)) != kMarkerInPlayer; });
    const ScriptingArrayPtr handles = ResizeScriptingList(list, uint32_t(markers.size()));
    std::copy(markers.begin(), markers.end(), GetScriptingArrayElements<ProfilerMarker*>(handles));
}

/// A recorder may wait for what does not exist yet.
ProfilerMarker* GetMarkerToRecord(uint16_t category, const core::string& name)
{
    return &GetProfiler().GetOrCreateMarker(category, name.c_str(), kMarkerPlaceholder);
}

void BindRecorderHandleCalls()
{
    BindInternalCall<&GetAvailableMarkers>("Quarn.Profiling.LowLevel.Unsafe.ProfilerRecorderHandle::GetAvailable");
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerRecorderHandle::GetByName_Injected",
                     [](uint16_t category, const core::string& name, ProfilerMarker*& handle)
                     { handle = GetMarkerToRecord(category, name); });
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerRecorderHandle::GetByName__Unmanaged_Injected",
                     [](uint16_t category, const uint8_t* name, int32_t length, ProfilerMarker*& handle)
                     { handle = GetMarkerToRecord(category, ToName(name, length)); });
    BindInternalCall("Quarn.Profiling.LowLevel.Unsafe.ProfilerRecorderHandle::GetByName_Unsafe_Injected",
                     [](uint16_t category, const uint16_t* name, int32_t length, ProfilerMarker*& handle)
                     { handle = GetMarkerToRecord(category, ToName(name, length)); });
    BindInternalCall<&DescribeMarker>(
        "Quarn.Profiling.LowLevel.Unsafe.ProfilerRecorderHandle::GetDescriptionInternal_Injected");
}

// --- Recorders. Scripts hold their addresses, and may ask one that was never made. ---

using RecorderHandle = ProfilerRecorder* const;

template <auto kMethod>
auto Ask(RecorderHandle& recorder)
{
    using Answer = std::invoke_result_t<decltype(kMethod), ProfilerRecorder&>;
    return recorder ? (recorder->*kMethod)() : Answer();
}

void CreateRecorder(ProfilerMarker* const& marker, int32_t capacity, uint32_t options, ProfilerRecorder*& recorder,
                    ScriptingExceptionPtr* exception)
{
    recorder = nullptr;
    if (marker == kNoMarker)
        return;
    recorder = GetProfiler().GetRecorders().Create(marker, capacity, options);
    if (!recorder)
        *exception = CreateNotSupportedException(ProfilerRecorders::kNotSupported);
}

void ControlRecorder(RecorderHandle& recorder, int32_t operation)
{
    enum Operation
    {
        kStart = 0,
        kStop = 1,
        kStopAndReset = 2,
        kRelease = 4,
        kOnlyThisThread = 5,
        kAllThreads = 6,
    };
    if (!recorder)
        return;
    switch (operation)
    {
    case kStart:
        return recorder->Start();
    case kStop:
        return recorder->Stop();
    case kStopAndReset:
        recorder->Stop();
        return recorder->Reset();
    case kRelease:
        return recorder->Release();
    case kOnlyThisThread:
    case kAllThreads:
        return recorder->SetThreadFilter(operation == kOnlyThisThread);
    }
}

int64_t GetRecorderCount(RecorderHandle& recorder, int32_t kind)
{
    enum Kind
    {
        kSamples = 0,
        kCapacity = 1,
    };
    if (!recorder || kind > kCapacity || kind < kSamples)
        return 0;
    return int64_t(kind == kSamples ? recorder->GetCount() : recorder->GetCapacity());
}

ProfilerRecorder::Value GetSample(RecorderHandle& recorder, int32_t index, ScriptingExceptionPtr* exception)
{
    const int32_t capacity = recorder ? int32_t(recorder->GetCapacity()) : 0;
    const int32_t count = recorder ? int32_t(recorder->GetCount()) : 0;
    if (index < 0 || index >= capacity)
        *exception =
            CreateIndexOutOfRangeException("index %d must be in range from 0 to %d (Capacity)", index, capacity);
    else if (index >= count)
        *exception = CreateIndexOutOfRangeException("index %d must be in range from 0 to %d (Count)", index, count);
    return *exception ? ProfilerRecorder::Value() : recorder->GetSample(uint64_t(index));
}

int32_t CopySamplesToList(RecorderHandle& recorder, Required<ScriptingObjectPtr> list, bool reset)
{
    const uint64_t count = recorder ? recorder->GetCount() : 0;
    const ScriptingArrayPtr samples = ResizeScriptingList(list, uint32_t(count));
    return recorder ? int32_t(recorder->CopySamples(GetScriptingArrayElements<ProfilerRecorder::Value>(samples), count,
                                                    reset))
                    : 0;
}

int32_t CopySamples(RecorderHandle& recorder, ProfilerRecorder::Value* samples, int32_t count, bool reset)
{
    return recorder ? int32_t(recorder->CopySamples(samples, uint64_t(std::max(count, 0)), reset)) : 0;
}

void BindRecorderCalls()
{
    BindInternalCall<&CreateRecorder>("Quarn.Profiling.ProfilerRecorder::Create_Injected");
    BindInternalCall<&ControlRecorder>("Quarn.Profiling.ProfilerRecorder::Control_Injected");
    BindInternalCall<&Ask<&ProfilerRecorder::GetUnit>>("Quarn.Profiling.ProfilerRecorder::GetValueUnitType_Injected");
    BindInternalCall<&Ask<&ProfilerRecorder::GetDataType>>(
        "Quarn.Profiling.ProfilerRecorder::GetValueDataType_Injected");
    BindInternalCall<&Ask<&ProfilerRecorder::GetCurrentValue>>(
        "Quarn.Profiling.ProfilerRecorder::GetCurrentValue_Injected");
    BindInternalCall<&Ask<&ProfilerRecorder::GetCurrentValueAsDouble>>(
        "Quarn.Profiling.ProfilerRecorder::GetCurrentValueAsDouble_Injected");
    BindInternalCall<&Ask<&ProfilerRecorder::GetLastValue>>("Quarn.Profiling.ProfilerRecorder::GetLastValue_Injected");
    BindInternalCall<&Ask<&ProfilerRecorder::GetLastValueAsDouble>>(
        "Quarn.Profiling.ProfilerRecorder::GetLastValueAsDouble_Injected");
    BindInternalCall<&GetRecorderCount>("Quarn.Profiling.ProfilerRecorder::GetCount_Injected");
    BindInternalCall<&Ask<&ProfilerRecorder::IsValid>>("Quarn.Profiling.ProfilerRecorder::GetValid_Injected");
    BindInternalCall<&Ask<&ProfilerRecorder::HasWrapped>>("Quarn.Profiling.ProfilerRecorder::GetWrapped_Injected");
    BindInternalCall<&Ask<&ProfilerRecorder::IsRunning>>("Quarn.Profiling.ProfilerRecorder::GetRunning_Injected");
    BindInternalCall<&GetSample>("Quarn.Profiling.ProfilerRecorder::GetSampleInternal_Injected");
    BindInternalCall<&CopySamplesToList>("Quarn.Profiling.ProfilerRecorder::CopyTo_List_Injected");
    BindInternalCall<&CopySamples>("Quarn.Profiling.ProfilerRecorder::CopyTo_Pointer_Injected");
}

const CoreInternalCalls s_Calls(
    []
    {
        BindCategoryCalls();
        BindMarkerCalls();
        BindCounterCalls();
        BindRecorderHandleCalls();
        BindRecorderCalls();
        BindInternalCall("Quarn.Profiling.Memory.MemoryProfiler::StartOperation", [] {});
    });
} // namespace
