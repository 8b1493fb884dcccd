#pragma once

#include "Modules/Analytics/Identity/DeviceInfo.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <memory>
#include <optional>

class JSONWrite;

struct CrashReportFrame
{
    void Transfer(JSONWrite& writer);

    core::string imageUUID;
    core::string imageName;
    uint64_t imageBase = 0;
    bool isUserImage = false; ///< the program's own
    uint64_t absolutePC = 0;
    uint64_t relativePC = 0; ///< in the image
    bool isManaged = false;
    core::string managedDescription;
};

struct CrashReportThread
{
    static constexpr size_t kMaxFrameCount = 2048;

    void Transfer(JSONWrite& writer);
    /// Returns false when there are too many.
    bool AddFrame(CrashReportFrame frame);

    uint32_t number = 0;
    bool hasCrashed = false;
    dynamic_array<CrashReportFrame> frames;
};

/// An exception that no script has caught.
struct CrashReportException
{
    static constexpr size_t kMaxMessageSize = 1024;
    static constexpr size_t kMaxStackTraceSize = 65535;

    CrashReportException(core::string_ref type, core::string_ref message, core::string_ref stackTrace);
    void Transfer(JSONWrite& writer);

    core::string type;
    core::string message;
    core::string stackTrace;
    CrashReportThread nativeThread;
};

/// Tells how the player ended.
struct CrashReportNativeCrash
{
    static constexpr size_t kMaxThreadCount = 1024;

    void Transfer(JSONWrite& writer);
    /// Returns false when there are too many.
    bool AddThread(CrashReportThread thread);

    core::string signalName;
    core::string signalCode;
    uint64_t signalAddress = 0;
    uint64_t signalPC = 0;
    dynamic_array<CrashReportThread> threads;
};

struct CrashReportLogMessage
{
    static constexpr size_t kMaxTextSize = 1024;

    void Transfer(JSONWrite& writer);

    core::string text;
    uint64_t timeStamp = 0; ///< milliseconds since 1970
    uint32_t frameCount = 0;
    int16_t type = 0; ///< of LogType
};

struct CrashReportMetadataEntry
{
    void Transfer(JSONWrite& writer);

    core::string key;
    core::string value;
};

/// The part of a report that stays the same while the game runs: many reports share it.
struct CrashReportGame
{
    static std::shared_ptr<const CrashReportGame> Gather(); ///< main thread; null without a project's settings

    core::string buildNumber;
    core::string version;
    core::string buildGuid;
    dynamic_array<core::string> buildTags;
    core::string userId;
    core::string localProjectId;
    core::string cloudProjectId;
    bool isHolographicRemote = false;

    core::string operatingSystem;
    DeviceInfo device;
    core::string gpu;
    core::string gpuVendor;
    core::string gpuDriver;
    uint32_t gpuDeviceId = 0;
    uint32_t gpuVendorId = 0;
    uint32_t gpuCopyTextureSupport = 0;
    uint32_t gpuMaxCubemapSize = 0;
    uint32_t gpuMaxTextureSize = 0;
    uint32_t gpuRenderTargetCount = 0;
};

/// How the game is shown.
struct CrashReportScreen
{
    int32_t refreshRate = 0;
    bool isFullscreen = false;
    int32_t orientation = 0;
    core::string vrDeviceName;
    core::string vrDeviceModel;
};

/// A report for the developers about an exception, or a crash of an earlier run: one object in JSON.
struct CrashReport
{
    CrashReport();

    core::string ToJson() const;

    core::string clientReportId; ///< 32 digits of its own
    uint64_t clientTimeStamp = 0;
    uint64_t sessionId = 0;
    core::string installationId;
    std::shared_ptr<const CrashReportGame> game; ///< null: all of it is empty
    CrashReportScreen screen;
    uint32_t counter = 1; ///< how often the exception has come since the last report

    std::optional<CrashReportException> managedException;
    std::optional<CrashReportNativeCrash> nativeCrash;
    dynamic_array<CrashReportLogMessage> log; ///< the oldest first
    dynamic_array<CrashReportMetadataEntry> metadata;
};
