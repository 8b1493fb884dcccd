#pragma once

#include "Modules/Subsystems/SubsystemInstance.h"
#include "Modules/XR/Input/XRInputManager.h"
#include "Modules/XR/Input/XRInputPluginSDK.h"
#include "Runtime/Threads/AtomicValueQueue.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>
#include <memory>

/// Input devices that a plug-in brings. The plug-in reports on any thread what has changed. That is heeded early in the
/// next frame; then the plug-in writes each device's values into its state, as it does once more before rendering.
///
/// All else is for the main thread only.
class XRInputSubsystem : public SubsystemInstance, public XRInputSubsystemInterface
{
public:
    XRInputSubsystem();
    ~XRInputSubsystem();

    int32_t Initialize() override;
    int32_t Start() override;
    void Stop() override;
    void Shutdown() override;
    ScriptingClassPtr GetScriptingClass() const override;

    void Update(uint32_t updateType) override;
    bool IsActive() override { return m_ProviderRunning && !m_Suspended; }
    /// Sets whether the player is paused. The devices stay connected meanwhile.
    void SetSuspended(bool isSuspended) override;
    XRResult HandleEvent(uint32_t code, uint32_t localDeviceId, void* buffer, uint32_t size) override;
    XRInputDevice* GetDevice(uint64_t deviceId) override;
    dynamic_array<uint64_t> GetDeviceIds() override;
    XRInputDevice* FindDevice(uint32_t localDeviceId) override;
    const char* GetId() override { return GetDescriptor().id.c_str(); }
    XRResult QueryDeviceStateAtTime(uint64_t deviceId, int64_t time) override;

    // --- For scripts ---

    uint32_t GetIndex() const { return m_ManagerIndex; }
    bool TryRecenter();
    bool TrySetTrackingOriginMode(uint32_t mode);
    uint32_t GetTrackingOriginMode(); ///< 0 when the plug-in doesn't tell
    uint32_t GetSupportedTrackingOriginModes();
    /// The border of the area in which the player may walk.
    dynamic_array<Vector3f> GetBoundaryPoints() const;

    // --- For the plug-in. See XRInputPluginSDK ---

    XRResult RegisterInputProvider(const XRInputProviderCallbacks* provider);
    XRResult ReportDeviceConnected(uint32_t localDeviceId);
    XRResult ReportDeviceDisconnected(uint32_t localDeviceId);
    XRResult ReportDeviceCharacteristicsChanged(uint32_t localDeviceId);
    XRResult ReportTrackingOriginChanged();
    XRResult SetTrackingBoundary(const Vector3f* points, uint32_t count);

private:
    struct XRInputEvent
    {
        enum Kind : uint32_t
        {
            kConnected,
            kDisconnected,
            kCharacteristicsChanged,
            kTrackingOriginChanged,
            kBoundaryChanged
        };

        uint32_t localDeviceId;
        Kind kind;
    };

    XRResult Report(uint32_t localDeviceId, XRInputEvent::Kind kind);
    void HandleReports();
    void Connect(uint32_t localDeviceId);
    void Disconnect(uint32_t localDeviceId);
    void RefreshCharacteristics(uint32_t localDeviceId);
    void EnableLegacyInput(bool isEnabled) const;

    template <class... Parameters, class... Arguments>
    XRResult Call(XRResult (*XRInputProviderCallbacks::*function)(void*, void*, Parameters...), Arguments... arguments)
    {
        return (m_Provider.*function)(static_cast<SubsystemInstance*>(this), m_Provider.userData, arguments...);
    }

    XRInputProviderCallbacks m_Provider; // complete
    uint32_t m_ManagerIndex = XRInputManager::kInvalidSlot;
    dynamic_array<std::unique_ptr<XRInputDevice>> m_Devices{kMemVR}; // in the order of their connection
    bool m_Suspended = false;
    std::atomic<bool> m_ProviderRunning{false};

    mutable Mutex m_BoundaryMutex;
    dynamic_array<Vector3f> m_BoundaryPoints{kMemVR};

    bool m_TrackingOriginChanged = false; // scripts don't know it yet
    bool m_BoundaryChanged = false;       // the same
    AtomicValueQueue<XRInputEvent> m_Events{kMemVR};
};
