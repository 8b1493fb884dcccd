#pragma once

#include <cstdint>

/// Counts the native memory that scripts have allocated and not freed, for each kind of owner, and tells what is left
/// when scripts ask, and at the end of the game. It is off unless scripts or "-native-leak-detection Enabled" turn it
/// on.
class NativeLeakDetection
{
public:
    /// Scripts know the numbers.
    enum Mode : int32_t
    {
        kDisabled = 1,
        kEnabled = 2,
        kEnabledWithStackTrace = 3, ///< as kEnabled, without the advice to use this
    };

    /// Scripts know the numbers.
    enum Category : int32_t
    {
        kInvalid,
        kMalloc,
        kTempJob,
        kPersistent,
        kLightProbesQuery,
        kNativeTest,
        kMeshDataArray,
        kTransformAccessArray,
        kNavMeshQuery,
        kCategoryCount
    };

    static Mode GetMode() { return s_Mode; }
    /// Forgets what was counted, unless the detection was on and stays on. Unknown modes turn it off.
    static void SetMode(int32_t mode);
    /// Call it at start-up, once the boot configuration is complete.
    static void ApplyOption();

    // Any thread may call these two. They do nothing while the detection is off, and for null and unknown categories.
    static void Record(const void* address, int32_t category);
    static void Erase(const void* address, int32_t category);

    /// Reports what is left and forgets it. Returns how many allocations that were.
    static int32_t CheckForLeaks();
    /// Does the same without a report.
    static int32_t ForgiveLeaks();

private:
    static Mode s_Mode;
};
