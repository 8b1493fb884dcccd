#include "Modules/Audio/VideoTextures/CameraCaptureController.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace
{
/// The rates to ask for when a camera does not tell what it can do.
constexpr Host::CameraFormat::Rates kAnyRate = {0, INFINITY};
constexpr std::pair<int32_t, int32_t> kUsualSizes[] = {{192, 144}, {320, 240}, {480, 360},
                                                       {640, 480}, {960, 540}, {1280, 720}};

/// The first of those that are nearest.
template <class List, class Distance>
auto FindNearest(const List& list, Distance distance)
{
    return std::min_element(std::begin(list), std::end(list),
                            [&](const auto& a, const auto& b) { return distance(a) < distance(b); });
}

double ClampRate(const Host::CameraFormat::Rates& rates, double rate)
{
    return std::min(std::max(rate, rates.lowest), rates.highest);
}

double ChooseRate(const std::vector<Host::CameraFormat::Rates>& rates, double wanted)
{
    const auto nearest =
        FindNearest(rates, [wanted](const auto& rates) { return std::abs(ClampRate(rates, wanted) - wanted); });
    return ClampRate(nearest != rates.end() ? *nearest : kAnyRate, wanted);
}
} // namespace

bool CameraCaptureController::Initialize(size_t device, int32_t width, int32_t height, double rate)
{
    std::vector<std::unique_ptr<Host::Camera>> cameras = Host::Camera::FindAll();
    if (device >= cameras.size())
        return false;
    m_Camera = std::move(cameras[device]);
    const std::vector<Host::CameraFormat> formats = m_Camera->GetFormats();
    const auto format = FindNearest(formats, [pixelCount = int64_t(width) * height](const Host::CameraFormat& format)
                                    { return std::abs(int64_t(format.width) * format.height - pixelCount); });
    if (format != formats.end())
    {
        width = format->width;
        height = format->height;
        rate = ChooseRate(format->rates, rate);
    }
    else
    {
        std::tie(width, height) =
            *FindNearest(kUsualSizes, [width](const auto& size) { return std::abs(int64_t(size.first) - width); });
    }
    return m_Camera->Open(width, height, rate, [this](const Host::CameraPicture& picture) { OnPicture(picture); });
}

void CameraCaptureController::Start()
{
    if (m_Camera)
        m_Camera->Start();
}

void CameraCaptureController::Pause()
{
    if (m_Camera)
        m_Camera->Stop();
}

bool CameraCaptureController::TakeUpdate(int32_t& width, int32_t& height)
{
    width = m_Width;
    height = m_Height;
    return std::exchange(m_IsUpdated, false);
}

void CameraCaptureController::OnPicture(const Host::CameraPicture& picture)
{
    const Mutex::AutoLock lock(m_Mutex);
    m_Width = picture.width;
    m_Height = picture.height;
    m_IsUpdated = true;
    if (!m_Target || m_Target->GetWidth() != m_Width || m_Target->GetHeight() != m_Height)
        return;
    const size_t rowSize = size_t(m_Width) * 4;
    for (int32_t y = 0; y < m_Height; ++y)
        std::memcpy(m_Target->GetRowPtr(m_Height - 1 - y), picture.pixels + size_t(y) * rowSize, rowSize);
}

// --- Devices ---

dynamic_array<CaptureDevice> EnumerateCaptureDevices()
{
    dynamic_array<CaptureDevice> devices;
    for (const std::unique_ptr<Host::Camera>& camera : Host::Camera::FindAll())
    {
        core::string name = camera->GetName().c_str();
        const auto isKnown = [&]
        {
            return std::any_of(devices.begin(), devices.end(),
                               [&](const CaptureDevice& device) { return device.name == name; });
        };
        for (int i = 1; isKnown(); ++i)
            name += core::Format(" %d", i);
        devices.push_back({name, !camera->IsAtBack()});
    }
    return devices;
}

int32_t FindCaptureDevice(const core::string& name)
{
    const dynamic_array<CaptureDevice> devices = EnumerateCaptureDevices();
    if (name.empty())
    {
        if (!devices.empty())
            return 0;
        LogError("No available webcams are found. Either there is no webcam connected, or they are all in use by other "
                 "applications (like Skype).");
        return -1;
    }
    for (size_t i = 0; i < devices.size(); ++i)
        if (devices[i].name == name)
            return int32_t(i);
    LogError("Cannot find webcam device %s.", name.c_str());
    return -1;
}
