#pragma once

#include "Host/Camera.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Threads/Mutex.h"

/// Has a camera deliver pictures into an image, on a thread of the camera's own.
///
///     CameraCaptureController controller;
///     if (controller.Initialize(device, 640, 480, 30))
///         controller.Start();
///     ...                                                // once a frame
///     const auto lock = controller.Lock();               // no picture comes meanwhile
///     if (controller.TakeUpdate(width, height) && !controller.HasTarget())
///         controller.SetTarget(image);                   // of that size
class CameraCaptureController
{
public:
    CameraCaptureController() = default;
    CameraCaptureController(const CameraCaptureController&) = delete;
    ~CameraCaptureController() { Pause(); }

    /// Chooses the camera's format whose size and rate are nearest. Returns false when the camera can't be used.
    bool Initialize(size_t device, int32_t width, int32_t height, double rate);
    void Start();
    void Pause(); ///< no picture comes after it

    [[nodiscard]] Mutex::AutoLock Lock() { return Mutex::AutoLock(m_Mutex); }
    // These need the lock.
    bool HasTarget() const { return m_Target != nullptr; }
    /// Sets the image that gets the pictures. Those of other sizes are left out, and without an image, all of them are.
    void SetTarget(const ImageReference* target) { m_Target = target; }
    /// Returns whether a picture has come since the last call, and tells its size.
    bool TakeUpdate(int32_t& width, int32_t& height);

private:
    void OnPicture(const Host::CameraPicture& picture);

    std::unique_ptr<Host::Camera> m_Camera;

    Mutex m_Mutex; // guards all below
    const ImageReference* m_Target = nullptr;
    int32_t m_Width = 0;
    int32_t m_Height = 0;
    bool m_IsUpdated = false;
};

/// A camera in the form that scripts see.
struct CaptureDevice
{
    core::string name; ///< different from all other names
    bool isFrontFacing;
};
dynamic_array<CaptureDevice> EnumerateCaptureDevices();
/// Finds a camera by its name. Returns -1, and logs an error, when there is none. An empty name stands for the first
/// camera.
int32_t FindCaptureDevice(const core::string& name);
