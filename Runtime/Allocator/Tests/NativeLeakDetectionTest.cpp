/*
 * Checks the record of native allocations: what it counts in which mode, how it reports leaks, and
 * how an option selects the mode. Mode and records are static and so outlast a test; both tests
 * end with detection disabled.
 */
#include "Runtime/Allocator/NativeLeakDetection.h"

#include "Runtime/Core/BootConfigData.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

TEST(NativeLeakDetection, ReportsWhatIsLeftOnce)
{
    using Detection = NativeLeakDetection;
    CapturedLog log;
    int a = 0, b = 0;
    Detection::Record(&a, Detection::kPersistent);
    EXPECT_EQ(Detection::CheckForLeaks(), 0); // it is off

    Detection::SetMode(Detection::kEnabled);
    // Nothing was recorded for this address while detection was off, so this must have no effect.
    Detection::Erase(&a, Detection::kTempJob); // from before
    Detection::Record(&a, Detection::kTempJob);
    for (int* address : {&a, &b, &a})
        Detection::Record(address, Detection::kPersistent);
    Detection::Erase(&a, Detection::kPersistent);
    Detection::Erase(&a, Detection::kTempJob);
    Detection::Record(nullptr, Detection::kPersistent);
    // This is no real category, so it adds nothing: both leaks counted below are Persistent.
    Detection::Record(&a, Detection::kCategoryCount);
    EXPECT_EQ(Detection::CheckForLeaks(), 2);
    EXPECT_EQ(log.TakeText(),
              "Leak Detected : Persistent allocates 2 individual allocations. To find out more, run with "
              "the command line argument '-native-leak-detection EnabledWithStackTrace' and reproduce "
              "the leak again.\n");
    // Reported leaks are forgotten, so a second check finds none.
    EXPECT_EQ(Detection::CheckForLeaks(), 0);
    Detection::Record(&a, Detection::kMalloc);
    // Returns how many records it dropped, but logs nothing.
    EXPECT_EQ(Detection::ForgiveLeaks(), 1);
    EXPECT_EQ(log.GetText(), "");
    // A number that is no mode turns detection off.
    Detection::SetMode(7);
    EXPECT_EQ(Detection::GetMode(), Detection::kDisabled);
}

TEST(NativeLeakDetection, ObeysItsOption)
{
    const auto getMode = [](const char* value)
    {
        BootConfig::GetGlobalData()->Set("native-leak-detection", value);
        NativeLeakDetection::ApplyOption();
        return NativeLeakDetection::GetMode();
    };
    CapturedLog log;
    // Upper and lower case make no difference.
    EXPECT_EQ(getMode("enabledwithstacktrace"), NativeLeakDetection::kEnabledWithStackTrace);
    EXPECT_EQ(getMode("Disabled"), NativeLeakDetection::kDisabled);
    EXPECT_EQ(log.GetText(), "");
    EXPECT_EQ(getMode("Full"), NativeLeakDetection::kDisabled);
    EXPECT_EQ(log.GetText(),
              "Invalid argument passed with native-leak-detection <mode>. Mode must be Disabled, Enabled, "
              "EnabledWithStackTrace.\n");
}
