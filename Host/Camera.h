#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace Host
{
struct CameraFormat
{
    /// Pictures a second.
    struct Rates
    {
        double lowest;
        double highest;
    };

    int32_t width;
    int32_t height;
    std::vector<Rates> rates;
};

/// Blue, green, red and alpha, a byte each. The top row comes first, and there are no gaps between rows.
struct CameraPicture
{
    int32_t width;
    int32_t height;
    const uint8_t* pixels;
};

/// A camera that is plugged in.
///
///     for (const std::unique_ptr<Host::Camera>& camera : Host::Camera::FindAll())
///         if (camera->Open(640, 480, 30, [](const Host::CameraPicture& picture) { ... }))
///             camera->Start();
///
/// Only one thread may use a camera at a time.
class Camera
{
public:
    virtual ~Camera() = default;

    /// All cameras of the machine, in the order of their numbers.
    static std::vector<std::unique_ptr<Camera>> FindAll();
    /// Tests use this to pretend that there are other cameras. An empty function ends that.
    static void Override(std::function<std::vector<std::unique_ptr<Camera>>()> findAll);

    virtual std::string GetName() const = 0;
    /// Whether it is the camera at the back of a phone or tablet, which looks away from the user.
    virtual bool IsAtBack() const { return false; }
    virtual std::vector<CameraFormat> GetFormats() const = 0; ///< empty when the camera doesn't tell

    /// Opens the camera with the size and rate that come nearest. Pictures arrive on a thread of their own, one at a
    /// time. Returns false when the camera can't be used, for example because another program has it.
    using PictureCallback = std::function<void(const CameraPicture& picture)>;
    virtual bool Open(int32_t width, int32_t height, double rate, PictureCallback onPicture) = 0;
    virtual void Start() = 0;
    virtual void Stop() = 0; ///< returns after the last picture has arrived. Start may follow
};
} // namespace Host
