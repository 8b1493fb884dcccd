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

/// Blue, green, red and alpha, a byte each. The uppermost row comes first, and no gaps lie between them.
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
/// One thread at a time.
class Camera
{
public:
    virtual ~Camera() = default;

    /// All cameras of the machine, in the order of their numbers.
    static std::vector<std::unique_ptr<Camera>> FindAll();
    /// Tests use this to pretend that there are other cameras. An empty function ends that.
    static void Override(std::function<std::vector<std::unique_ptr<Camera>>()> findAll);

    virtual std::string GetName() const = 0;
    virtual bool IsAtBack() const { return false; }           ///< of a machine that one holds in front of oneself
    virtual std::vector<CameraFormat> GetFormats() const = 0; ///< none when it does not tell

    /// Takes the size and the rate that are nearest. Pictures come on a thread of their own, one at a time. False when
    /// somebody else uses it.
    using PictureCallback = std::function<void(const CameraPicture& picture)>;
    virtual bool Open(int32_t width, int32_t height, double rate, PictureCallback onPicture) = 0;
    virtual void Start() = 0;
    virtual void Stop() = 0; ///< returns when the last picture has come. It may start again
};
} // namespace Host
