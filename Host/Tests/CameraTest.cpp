#include "Host/Camera.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <cstdarg>
#include <cstring>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <jpeglib.h>
#include <linux/videodev2.h>
#include <mutex>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace
{
/// A driver for "/dev/video0". It has 16 by 8 pixels at 30 pictures a second, and packed ones of 32 by 8 at up to 60.
struct Driver
{
    static constexpr uint32_t kBufferSize = 4096;

    int Answer(unsigned long request, void* argument)
    {
        const std::lock_guard lock(mutex);
        switch (request)
        {
        case VIDIOC_QUERYCAP:
        {
            auto& capability = *static_cast<v4l2_capability*>(argument);
            strcpy(reinterpret_cast<char*>(capability.card), "Eye");
            capability.device_caps = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
            return 0;
        }
        case VIDIOC_ENUM_FRAMESIZES:
        {
            auto& size = *static_cast<v4l2_frmsizeenum*>(argument);
            size.type = V4L2_FRMSIZE_TYPE_DISCRETE;
            size.discrete = {size.pixel_format == V4L2_PIX_FMT_MJPEG ? 32U : 16U, 8};
            return size.index == 0 ? 0 : Fail(EINVAL);
        }
        case VIDIOC_ENUM_FRAMEINTERVALS:
        {
            auto& interval = *static_cast<v4l2_frmivalenum*>(argument);
            const bool isPacked = interval.pixel_format == V4L2_PIX_FMT_MJPEG;
            interval.type = isPacked ? V4L2_FRMIVAL_TYPE_STEPWISE : V4L2_FRMIVAL_TYPE_DISCRETE;
            if (isPacked)
                interval.stepwise = {{1, 60}, {1, 5}, {1, 60}};
            else
                interval.discrete = {1, 30};
            return interval.index == 0 && interval.width == (isPacked ? 32U : 16U) ? 0 : Fail(EINVAL);
        }
        case VIDIOC_S_FMT:
            format = static_cast<v4l2_format*>(argument)->fmt.pix;
            return 0;
        case VIDIOC_S_PARM:
            interval = static_cast<v4l2_streamparm*>(argument)->parm.capture.timeperframe;
            return 0;
        case VIDIOC_REQBUFS:
            static_cast<v4l2_requestbuffers*>(argument)->count =
                std::min(static_cast<v4l2_requestbuffers*>(argument)->count, 2U);
            return 0;
        case VIDIOC_QUERYBUF:
            static_cast<v4l2_buffer*>(argument)->length = kBufferSize;
            static_cast<v4l2_buffer*>(argument)->m.offset = static_cast<v4l2_buffer*>(argument)->index * kBufferSize;
            return 0;
        case VIDIOC_QBUF:
            queued.push_back(static_cast<v4l2_buffer*>(argument)->index);
            return 0;
        case VIDIOC_DQBUF:
        {
            if (!isStreaming || picture.empty() || queued.empty())
                return Fail(EAGAIN);
            auto& buffer = *static_cast<v4l2_buffer*>(argument);
            buffer.index = queued.front();
            buffer.bytesused = uint32_t(picture.size());
            queued.erase(queued.begin());
            pwrite(file, picture.data(), picture.size(), buffer.index * kBufferSize);
            picture.clear();
            return 0;
        }
        case VIDIOC_STREAMON:
        case VIDIOC_STREAMOFF:
            isStreaming = request == VIDIOC_STREAMON;
            queued.clear();
            if (isStreaming)
                queued = {0, 1};
            return 0;
        default:
            return Fail(ENOTTY);
        }
    }
    static int Fail(int error)
    {
        errno = error;
        return -1;
    }

    std::mutex mutex;
    int file = -1;
    v4l2_pix_format format = {};
    v4l2_fract interval = {};
    std::vector<uint32_t> queued;
    bool isStreaming = false;
    std::string picture;
};
Driver* s_Driver;

std::string MakeJPG(int width, int height, uint8_t grey)
{
    jpeg_compress_struct jpg;
    jpeg_error_mgr errors;
    jpg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpg);
    unsigned char* data = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&jpg, &data, &size);
    jpg.image_width = JDIMENSION(width);
    jpg.image_height = JDIMENSION(height);
    jpg.input_components = 1;
    jpg.in_color_space = JCS_GRAYSCALE;
    jpeg_set_defaults(&jpg);
    jpeg_start_compress(&jpg, TRUE);
    std::vector<uint8_t> pixels(size_t(width), grey);
    for (uint8_t* row = pixels.data(); jpg.next_scanline < jpg.image_height;)
        jpeg_write_scanlines(&jpg, &row, 1);
    jpeg_finish_compress(&jpg);
    jpeg_destroy_compress(&jpg);
    const std::string bytes(reinterpret_cast<char*>(data), size);
    free(data);
    return bytes;
}

struct CameraTest : testing::Test
{
    CameraTest()
    {
        driver.file = memfd_create("camera", 0);
        ftruncate(driver.file, 2 * Driver::kBufferSize);
        s_Driver = &driver;
    }
    ~CameraTest() override
    {
        s_Driver = nullptr;
        close(driver.file);
    }

    /// Has the driver bring a picture, and returns what the camera hands on of it.
    std::vector<int> Film(const std::string& picture)
    {
        {
            const std::lock_guard lock(driver.mutex);
            driver.picture = picture;
        }
        std::unique_lock lock(mutex);
        arrived.wait(lock, [this] { return !pixels.empty(); });
        return std::exchange(pixels, {});
    }

    Driver driver;
    std::mutex mutex;
    std::condition_variable arrived;
    std::vector<int> pixels; // the first and the last of a picture
};
} // namespace

// The system's calls: what concerns the camera goes to the driver above.

extern "C" int ioctl(int file, unsigned long request, ...) noexcept
{
    va_list arguments;
    va_start(arguments, request);
    void* const argument = va_arg(arguments, void*);
    va_end(arguments);
    struct stat asked, camera;
    const bool isCamera = s_Driver && fstat(file, &asked) == 0 && fstat(s_Driver->file, &camera) == 0 &&
                          asked.st_ino == camera.st_ino && asked.st_dev == camera.st_dev;
    return isCamera ? s_Driver->Answer(request, argument) : int(syscall(SYS_ioctl, file, request, argument));
}

extern "C" int open(const char* path, int flags, ...)
{
    va_list arguments;
    va_start(arguments, flags);
    const int mode = flags & O_CREAT ? va_arg(arguments, int) : 0;
    va_end(arguments);
    if (s_Driver && strcmp(path, "/dev/video0") == 0)
        return dup(s_Driver->file);
    return int(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

TEST_F(CameraTest, DeliversPicturesOfEachKind)
{
    const auto cameras = Host::Camera::FindAll();
    ASSERT_EQ(cameras.size(), 1U);
    Host::Camera& camera = *cameras[0];
    EXPECT_EQ(camera.GetName(), "Eye");
    const std::vector<Host::CameraFormat> formats = camera.GetFormats();
    ASSERT_EQ(formats.size(), 2U);
    EXPECT_EQ(formats[0].width, 16);
    EXPECT_EQ(formats[0].rates[0].highest, 30);
    EXPECT_EQ(formats[1].width, 32);
    EXPECT_EQ(formats[1].rates[0].lowest, 5);

    const auto onPicture = [&](const Host::CameraPicture& picture)
    {
        const std::lock_guard lock(mutex);
        const size_t last = size_t(picture.width * picture.height - 1) * 4;
        pixels.assign(picture.pixels, picture.pixels + 4);
        pixels.insert(pixels.end(), picture.pixels + last, picture.pixels + last + 4);
        arrived.notify_one();
    };
    ASSERT_TRUE(camera.Open(16, 8, 30, onPicture));
    EXPECT_EQ(driver.format.pixelformat, V4L2_PIX_FMT_YUYV);
    EXPECT_EQ(driver.interval.denominator, 30 * driver.interval.numerator);
    camera.Start();
    std::string picture;
    for (int i = 0; i < 64; ++i)
        picture.append({char(126), char(i < 32 ? 128 : 90), char(235), char(i < 32 ? 128 : 240)});
    EXPECT_THAT(Film(picture), testing::ElementsAre(128, 128, 128, 255, 178, 179, 255, 255));
    EXPECT_FALSE(Film(picture).empty());
    camera.Stop();

    ASSERT_TRUE(camera.Open(32, 8, 60, onPicture));
    EXPECT_EQ(driver.format.pixelformat, V4L2_PIX_FMT_MJPEG);
    camera.Start();
    EXPECT_THAT(Film(MakeJPG(32, 8, 100)), testing::ElementsAre(100, 100, 100, 255, 100, 100, 100, 255));
}
