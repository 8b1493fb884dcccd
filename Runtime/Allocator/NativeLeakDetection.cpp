/*
 * Keeps a number of live allocations per category, not a list of addresses, so it can tell how
 * many are left but not which. Record and Erase find a counter from the address and the category,
 * and must be given the same pair for a block. CheckForLeaks, ForgiveLeaks and SetMode empty the
 * counters through TakeCount. The counters are atomic and take no lock; the mode is a plain
 * variable that gates all of this.
 */
#include "Runtime/Allocator/NativeLeakDetection.h"

#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Logging/LogEntry.h"

#include <atomic>
#include <utility>

// Constant initialization makes the mode valid even for calls from constructors of static objects.
constinit NativeLeakDetection::Mode NativeLeakDetection::s_Mode = kDisabled;

namespace
{
BootConfigParameter<const char*> s_Option("native-leak-detection", nullptr);

// Indexed by Category. The assertion below catches a missing name but not a wrong order.
constexpr const char* kCategoryNames[] = {"Invalid",          "Malloc",     "TempJob",       "Persistent",
                                          "LightProbesQuery", "NativeTest", "MeshDataArray", "TransformAccessArray",
                                          "NavMeshQuery"};
static_assert(std::size(kCategoryNames) == NativeLeakDetection::kCategoryCount);

/// An address always uses the same one of a category's counters, so that threads seldom meet.
struct alignas(64) Counter
{
    std::atomic<int32_t> value;
};
constexpr uint32_t kCountersOfCategory = 16;
constinit Counter s_Counters[NativeLeakDetection::kCategoryCount][kCountersOfCategory] = {};

// Returns null when there is nothing to count. The cast to unsigned turns a negative category into
// a huge one, so one comparison covers both ends.
std::atomic<int32_t>* FindCounter(const void* address, int32_t category)
{
    if (NativeLeakDetection::GetMode() == NativeLeakDetection::kDisabled || !address ||
        uint32_t(category) >= NativeLeakDetection::kCategoryCount)
        return nullptr;
    // Aligned addresses have equal low bits, so the product's top bits choose instead. Shifting by
    // 60 leaves four bits, 0 to 15, which must match kCountersOfCategory.
    const uint64_t mixed = reinterpret_cast<uint64_t>(address) * 0x9E3779B97F4A7C15;
    return &s_Counters[category][mixed >> 60].value;
}

// The exchange reads and clears in one step, so a count recorded meanwhile is either included or
// kept for the next call.
int32_t TakeCount(int32_t category)
{
    int32_t count = 0;
    for (Counter& counter : s_Counters[category])
        count += counter.value.exchange(0);
    return count;
}
} // namespace

void NativeLeakDetection::SetMode(int32_t mode)
{
    const bool isOn = mode == kEnabled || mode == kEnabledWithStackTrace;
    // Going from kEnabled to kEnabledWithStackTrace keeps the counts; turning the detection on or
    // off starts from zero.
    if (!isOn || s_Mode == kDisabled)
        for (int32_t category = 0; category < kCategoryCount; ++category)
            TakeCount(category);
    s_Mode = isOn ? Mode(mode) : kDisabled;
}

void NativeLeakDetection::ApplyOption()
{
    constexpr std::pair<const char*, Mode> kModes[] = {
        {"Disabled", kDisabled}, {"Enabled", kEnabled}, {"EnabledWithStackTrace", kEnabledWithStackTrace}};
    const char* value = s_Option.Get();
    // Stays in force if the option is absent or matches no name.
    SetMode(kDisabled);
    if (!value)
        return;
    for (const auto& [name, mode] : kModes)
        if (core::EqualsIgnoringCase(value, name))
            return SetMode(mode);
    LogWarning("Invalid argument passed with %s <mode>. Mode must be Disabled, Enabled, EnabledWithStackTrace.",
               s_Option.GetKey());
}

void NativeLeakDetection::Record(const void* address, int32_t category)
{
    if (std::atomic<int32_t>* counter = FindCounter(address, category))
        ++*counter;
}

void NativeLeakDetection::Erase(const void* address, int32_t category)
{
    std::atomic<int32_t>* counter = FindCounter(address, category);
    if (!counter)
        return;
    // Memory that was allocated before the detection was on is not counted.
    int32_t count = counter->load();
    // A failed exchange reloads count, and the loop tests it again, so two threads that erase at a
    // count of 1 can't bring it to -1.
    while (count > 0 && !counter->compare_exchange_weak(count, count - 1))
        ;
}

int32_t NativeLeakDetection::CheckForLeaks()
{
    int32_t total = 0;
    for (int32_t category = 0; s_Mode != kDisabled && category < kCategoryCount; ++category)
    {
        const int32_t count = TakeCount(category);
        total += count;
        if (count > 0)
            LogMessage("Leak Detected : %s allocates %d individual allocations.%s", kCategoryNames[category], count,
                       s_Mode == kEnabled
                           ? " To find out more, run with the command line argument "
                             "'-native-leak-detection EnabledWithStackTrace' and reproduce the leak again."
                           : "");
    }
    return total;
}

// Returns 0 while the detection is off, as CheckForLeaks does.
int32_t NativeLeakDetection::ForgiveLeaks()
{
    int32_t total = 0;
    for (int32_t category = 0; s_Mode != kDisabled && category < kCategoryCount; ++category)
        total += TakeCount(category);
    return total;
}
