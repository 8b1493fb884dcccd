#include "Host/Camera.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <fcntl.h>
#include <jpeglib.h>
#include <linux/videodev2.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace
{
using Host::CameraFormat;
using Rates = CameraFormat::Rates;

/// Pictures as cameras give them. The first is the quickest to read.
constexpr uint32_t kPixelFormats[] = {V4L2_PIX_FMT_YUYV, V4L2_PIX_FMT_MJPEG};

// --- Pixels ---

/// Two pixels have four bytes: the brightness of each, and a colour for both.
void ConvertYUYV(const uint8_t* source, size_t pixelCount, uint8_t* out)
{
    const auto toByte = [](int value) { return uint8_t(std::clamp(value >> 8, 0, 255)); };
    for (size_t i = 0; i < pixelCount; ++i)
    {
        const uint8_t* const pair = source + i / 2 * 4;
        const int light = 298 * (pair[i % 2 * 2] - 16) + 128;
        const int u = pair[1] - 128, v = pair[3] - 128;
        out[i * 4] = toByte(light + 516 * u);
        out[i * 4 + 1] = toByte(light - 100 * u - 208 * v);
        out[i * 4 + 2] = toByte(light + 409 * v);
        out[i * 4 + 3] = 255;
    }
}

struct JPGErrors
{
    jpeg_error_mgr manager; // the library knows only this, and so the address
    jmp_buf jump;
};

/// Returns false when the picture is damaged, or has another size. The library may leave it by a long jump: nothing
/// here may need a destructor.
bool DecodeJPG(const uint8_t* data, size_t size, int32_t width, int32_t height, uint8_t* out)
{
    JPGErrors errors;
    jpeg_decompress_struct jpg;
    jpg.err = jpeg_std_error(&errors.manager);
    errors.manager.output_message = [](j_common_ptr) {};
    errors.manager.error_exit = [](j_common_ptr jpg) { longjmp(reinterpret_cast<JPGErrors*>(jpg->err)->jump, 1); };
    jpeg_create_decompress(&jpg);
    volatile bool isDone = false;
    if (setjmp(errors.jump) == 0)
    {
        jpeg_mem_src(&jpg, data, size);
        jpeg_read_header(&jpg, TRUE);
        jpg.out_color_space = JCS_EXT_BGRA;
        if (jpg.image_width == uint32_t(width) && jpg.image_height == uint32_t(height))
        {
            jpeg_start_decompress(&jpg);
            while (jpg.output_scanline < jpg.output_height)
            {
                uint8_t* row = out + size_t(jpg.output_scanline) * size_t(width) * 4;
                jpeg_read_scanlines(&jpg, &row, 1);
            }
            isDone = true;
        }
    }
    jpeg_destroy_decompress(&jpg);
    return isDone;
}

// --- The device ---

template <class T>
bool Ask(int device, unsigned long request, T& answer)
{
    return ioctl(device, request, &answer) == 0;
}

double GetRate(const v4l2_fract& interval)
{
    return interval.numerator != 0 ? double(interval.denominator) / interval.numerator : 0;
}

double GetDistance(const Rates& rates, double rate)
{
    return std::abs(std::clamp(rate, rates.lowest, std::max(rates.lowest, rates.highest)) - rate);
}

class VideoDevice final : public Host::Camera
{
public:
    VideoDevice(int device, std::string name) : m_Device(device), m_Name(std::move(name)) {}
    ~VideoDevice() override
    {
        Stop();
        Close();
        close(m_Device);
    }

    std::string GetName() const override { return m_Name; }
    std::vector<CameraFormat> GetFormats() const override;
    bool Open(int32_t width, int32_t height, double rate, PictureCallback onPicture) override;
    void Start() override;
    void Stop() override;

private:
    struct Buffer
    {
        void* data;
        size_t size;
    };

    std::vector<std::pair<int32_t, int32_t>> GetSizes(uint32_t pixelFormat) const;
    std::vector<Rates> GetRates(uint32_t pixelFormat, int32_t width, int32_t height) const;
    uint32_t ChoosePixelFormat(int32_t width, int32_t height, double rate) const;
    bool MapBuffers();
    void Close();
    void Capture();
    void Deliver(const Buffer& buffer, size_t size);

    const int m_Device;
    const std::string m_Name;
    PictureCallback m_OnPicture;
    v4l2_pix_format m_Format = {};
    std::vector<Buffer> m_Buffers;
    std::vector<uint8_t> m_Pixels;
    std::thread m_Thread;
    std::atomic<bool> m_IsRunning{false};
};

std::vector<std::pair<int32_t, int32_t>> VideoDevice::GetSizes(uint32_t pixelFormat) const
{
    std::vector<std::pair<int32_t, int32_t>> sizes;
    v4l2_frmsizeenum size = {.pixel_format = pixelFormat};
    for (; Ask(m_Device, VIDIOC_ENUM_FRAMESIZES, size); ++size.index)
    {
        if (size.type == V4L2_FRMSIZE_TYPE_DISCRETE)
        {
            sizes.emplace_back(size.discrete.width, size.discrete.height);
            continue;
        }
        // Any size between two: the usual ones
        const v4l2_frmsize_stepwise& range = size.stepwise;
        for (const auto& [width, height] : {std::pair{320U, 240U}, {640U, 480U}, {1280U, 720U}, {1920U, 1080U}})
            if (width >= range.min_width && width <= range.max_width && height >= range.min_height &&
                height <= range.max_height)
                sizes.emplace_back(width, height);
        break;
    }
    return sizes;
}

std::vector<Rates> VideoDevice::GetRates(uint32_t pixelFormat, int32_t width, int32_t height) const
{
    std::vector<Rates> rates;
    v4l2_frmivalenum interval = {.pixel_format = pixelFormat, .width = uint32_t(width), .height = uint32_t(height)};
    for (; Ask(m_Device, VIDIOC_ENUM_FRAMEINTERVALS, interval); ++interval.index)
    {
        if (interval.type == V4L2_FRMIVAL_TYPE_DISCRETE)
        {
            rates.push_back({GetRate(interval.discrete), GetRate(interval.discrete)});
            continue;
        }
        rates.push_back({GetRate(interval.stepwise.max), GetRate(interval.stepwise.min)});
        break;
    }
    return rates;
}

std::vector<CameraFormat> VideoDevice::GetFormats() const
{
    std::vector<CameraFormat> formats;
    for (const uint32_t pixelFormat : kPixelFormats)
        for (const auto& [width, height] : GetSizes(pixelFormat))
        {
            auto format = std::find_if(formats.begin(), formats.end(),
                                       [width = width, height = height](const CameraFormat& format)
                                       { return format.width == width && format.height == height; });
            if (format == formats.end())
                format = formats.insert(format, {width, height, {}});
            const std::vector<Rates> rates = GetRates(pixelFormat, width, height);
            format->rates.insert(format->rates.end(), rates.begin(), rates.end());
        }
    return formats;
}

/// Small pictures come as they are, but only packed ones come quickly when they are large.
uint32_t VideoDevice::ChoosePixelFormat(int32_t width, int32_t height, double rate) const
{
    uint32_t best = kPixelFormats[0];
    double bestDistance = INFINITY;
    for (const uint32_t pixelFormat : kPixelFormats)
        for (const Rates& rates : GetRates(pixelFormat, width, height))
            if (const double distance = GetDistance(rates, rate); distance < bestDistance)
            {
                bestDistance = distance;
                best = pixelFormat;
            }
    return best;
}

bool VideoDevice::Open(int32_t width, int32_t height, double rate, PictureCallback onPicture)
{
    Stop();
    Close();
    v4l2_format format = {.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    format.fmt.pix.width = uint32_t(width);
    format.fmt.pix.height = uint32_t(height);
    format.fmt.pix.pixelformat = ChoosePixelFormat(width, height, rate);
    format.fmt.pix.field = V4L2_FIELD_ANY;
    if (!Ask(m_Device, VIDIOC_S_FMT, format)) // the driver has filled in what it can do
        return false;
    m_Format = format.fmt.pix;
    const auto* const known = std::find(std::begin(kPixelFormats), std::end(kPixelFormats), m_Format.pixelformat);
    if (known == std::end(kPixelFormats) || m_Format.width == 0 || m_Format.height == 0)
        return false;

    v4l2_streamparm parameters = {.type = V4L2_BUF_TYPE_VIDEO_CAPTURE};
    parameters.parm.capture.timeperframe = {1000, uint32_t(std::max(std::lround(rate * 1000), 1L))};
    Ask(m_Device, VIDIOC_S_PARM, parameters); // not all can be told
    m_Pixels.resize(size_t(m_Format.width) * m_Format.height * 4);
    m_OnPicture = std::move(onPicture);
    return MapBuffers();
}

bool VideoDevice::MapBuffers()
{
    v4l2_requestbuffers request = {.count = 4, .type = V4L2_BUF_TYPE_VIDEO_CAPTURE, .memory = V4L2_MEMORY_MMAP};
    if (!Ask(m_Device, VIDIOC_REQBUFS, request))
        return false;
    for (uint32_t i = 0; i < request.count; ++i)
    {
        v4l2_buffer buffer = {.index = i, .type = V4L2_BUF_TYPE_VIDEO_CAPTURE, .memory = V4L2_MEMORY_MMAP};
        if (!Ask(m_Device, VIDIOC_QUERYBUF, buffer))
            return false;
        void* const data = mmap(nullptr, buffer.length, PROT_READ, MAP_SHARED, m_Device, buffer.m.offset);
        if (data == MAP_FAILED)
            return false;
        m_Buffers.push_back({data, buffer.length});
    }
    return !m_Buffers.empty();
}

void VideoDevice::Close()
{
    for (const Buffer& buffer : m_Buffers)
        munmap(buffer.data, buffer.size);
    m_Buffers.clear();
    v4l2_requestbuffers none = {.type = V4L2_BUF_TYPE_VIDEO_CAPTURE, .memory = V4L2_MEMORY_MMAP};
    Ask(m_Device, VIDIOC_REQBUFS, none); // others may use it again
}

void VideoDevice::Start()
{
    if (m_Buffers.empty() || m_IsRunning.exchange(true))
        return;
    for (uint32_t i = 0; i < m_Buffers.size(); ++i)
    {
        v4l2_buffer buffer = {.index = i, .type = V4L2_BUF_TYPE_VIDEO_CAPTURE, .memory = V4L2_MEMORY_MMAP};
        Ask(m_Device, VIDIOC_QBUF, buffer);
    }
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    Ask(m_Device, VIDIOC_STREAMON, type);
    m_Thread = std::thread(&VideoDevice::Capture, this);
}

void VideoDevice::Stop()
{
    if (!m_IsRunning.exchange(false))
        return;
    m_Thread.join();
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    Ask(m_Device, VIDIOC_STREAMOFF, type); // takes all buffers back
}

void VideoDevice::Capture()
{
    constexpr int kMilliseconds = 100; // after which it may have been stopped
    while (m_IsRunning)
    {
        pollfd wait = {m_Device, POLLIN, 0};
        if (poll(&wait, 1, kMilliseconds) <= 0)
            continue;
        v4l2_buffer buffer = {.type = V4L2_BUF_TYPE_VIDEO_CAPTURE, .memory = V4L2_MEMORY_MMAP};
        if (!Ask(m_Device, VIDIOC_DQBUF, buffer))
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(1)); // it may have been unplugged
            continue;
        }
        if (buffer.index < m_Buffers.size())
            Deliver(m_Buffers[buffer.index], buffer.bytesused);
        Ask(m_Device, VIDIOC_QBUF, buffer);
    }
}

void VideoDevice::Deliver(const Buffer& buffer, size_t size)
{
    const auto width = int32_t(m_Format.width), height = int32_t(m_Format.height);
    const auto* const data = static_cast<const uint8_t*>(buffer.data);
    size = std::min(size, buffer.size);
    if (m_Format.pixelformat == V4L2_PIX_FMT_MJPEG)
    {
        if (!DecodeJPG(data, size, width, height, m_Pixels.data()))
            return;
    }
    else
    {
        const size_t rowSize = std::max<size_t>(m_Format.bytesperline, size_t(width + 1) / 2 * 4);
        if (rowSize * size_t(height) > size)
            return;
        for (int32_t y = 0; y < height; ++y)
            ConvertYUYV(data + rowSize * size_t(y), size_t(width), m_Pixels.data() + size_t(y) * size_t(width) * 4);
    }
    m_OnPicture({width, height, m_Pixels.data()});
}

std::function<std::vector<std::unique_ptr<Host::Camera>>()> s_Override;
} // namespace

void Host::Camera::Override(std::function<std::vector<std::unique_ptr<Camera>>()> findAll)
{
    s_Override = std::move(findAll);
}

std::vector<std::unique_ptr<Host::Camera>> Host::Camera::FindAll()
{
    if (s_Override)
        return s_Override();
    constexpr int kMaxDeviceCount = 64;
    std::vector<std::unique_ptr<Camera>> cameras;
    for (int i = 0; i < kMaxDeviceCount; ++i)
    {
        const int device = open(("/dev/video" + std::to_string(i)).c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
        if (device < 0)
            continue;
        constexpr uint32_t kNeeded = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
        v4l2_capability capability = {};
        if (Ask(device, VIDIOC_QUERYCAP, capability) && (capability.device_caps & kNeeded) == kNeeded)
            cameras.push_back(std::make_unique<VideoDevice>(device, reinterpret_cast<const char*>(capability.card)));
        else
            close(device);
    }
    return cameras;
}
